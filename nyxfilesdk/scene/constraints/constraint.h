#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

#include <functional>
#include <map>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Base of what ties objects to others: a hand to the door that it opens, or a rig to a body. Constraints are
/// stored and exchanged; it is up to the host to solve them.
class NYXSDK_API KNyxConstraint : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxConstraint, KNyxTakeNodeContainer)

public:
    enum EConstraintType : int {
        eNoConstraintType,
        ePosition,
        eRotation,
        eScale,
        eParent,
        eSingleChainIK,
        eAim,
        eCharacter,
        eCustom,
    };
    enum EError { eNoError = -1, eError };

    virtual EConstraintType GetConstraintType() const { return eNoConstraintType; }

    // The object that is driven, and those that drive it. Null for none.
    virtual KNyxObject* GetConstrainedObject() const { return nullptr; }
    virtual int GetConstraintSourceCount() const { return 0; }
    virtual KNyxObject* GetConstraintSource(int /*index*/) const { return nullptr; }
    virtual void SetOffset(KNyxVector4 /*offset*/) {}

    /// The name of the class in files, such as "Aim".
    KString GetTypeName() const override;
    /// A single empty text.
    KStringList GetTypeFlags() const override;

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxConstraint(KNyxSdkManager& manager, const char* name);
    /// Copies the properties, also those of a host, and connects them to the same objects.
    KNyxConstraint& operator=(const KNyxConstraint& other);
    /// What Clone does in the classes below: they can be copied, but have no instances.
    KNyxObject* CloneCopy(KNyxObject* container, ECloneType type) const;

    KError mError;
};

/// A constraint that a host describes by properties of its own.
class NYXSDK_API KNyxConstraintCustom : public KNyxConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintCustom, KNyxConstraint)

public:
    EConstraintType GetConstraintType() const override { return eCustom; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override
    {
        return CloneCopy(container, type);
    }
};

/// What the constraints with settings share. A source keeps the values that it got when it joined, whatever it
/// is called later. The manager knows no such class.
class NYXSDK_API KNyxWeightedConstraint : public KNyxConstraint
{
public:
    KBoolProperty Active, Lock;
    KNumberProperty Weight; // in percent

    void SetActive(bool active) { Active.Set(active); }
    bool GetActive() const { return Active.Get(); }
    void SetLock(bool lock) { Lock.Set(lock); }
    bool GetLock() const { return Lock.Get(); }
    void SetWeight(double weight) { Weight.Set(weight); }

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

    /// For writers, when sources were renamed: the names that the properties of all sources would get now. A
    /// property that sources share may get several, and a property that is in their way an empty name.
    std::vector<std::pair<KNyxProperty, KString>> FindOutdatedNames() const;
    /// For readers, once all sources are connected: gives sources that share a name values of their own.
    void KeepNamesOfFile();
    /// For a clone, once it is linked: clones of the original's sources get the values of their originals.
    void KeepNamesOf(const KNyxWeightedConstraint& original,
                     const std::function<KNyxObject*(KNyxObject*)>& findClone);

protected:
    using KNyxConstraint::KNyxConstraint;
    KNyxWeightedConstraint& operator=(const KNyxWeightedConstraint&) = delete; // would share the properties

    // The values of a source are properties of the constraint, named after it: "Arm.Weight", or "Arm#2.Weight"
    // where another source has that.

    static constexpr const char* kWeight = ".Weight";
    static constexpr const char* kTranslationOffset = ".Offset T";
    static constexpr const char* kRotationOffset = ".Offset R";

    /// Connects the object into the list, unless it is there, and sets its weight. True when it is new.
    bool AddWeighted(KNyxProperty& list, KNyxObject& object, double weight);
    /// 100 for null and for an object without a weight.
    double GetWeightOf(const KNyxObject* object) const;
    KNyxProperty FindPropertyOf(const KNyxObject& object, const char* suffix) const;
    /// Finds the property or creates it.
    KNyxProperty MakePropertyOf(const KNyxObject& object, const char* suffix, const KNyxDataType& type);

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile

    /// "Arm" for "Arm.Weight". For an object that did not join through AddWeighted, its current name.
    KString GetNameOfValues(const KNyxObject& object) const;

    std::map<uint64_t, KString> mNamesOfValues; // by the unique ids of the sources
};

/// Base of the constraints in which weighted sources drive one object.
class NYXSDK_API KNyxSourceConstraint : public KNyxWeightedConstraint
{
public:
    KNyxProperty ConstrainedObject; // the object is its destination
    KNyxProperty Sources;

    /// Null changes nothing.
    void SetConstrainedObject(KNyxObject* object);
    KNyxObject* GetConstrainedObject() const override { return ConstrainedObject.GetDstObject(); }

    /// The weight is in percent. An object that is a source already gets a new weight.
    void AddConstraintSource(KNyxObject* source, double weight);
    int GetConstraintSourceCount() const override { return Sources.GetSrcObjectCount(); }
    KNyxObject* GetConstraintSource(int index) const override { return Sources.GetSrcObject(index); }
    /// 100 for null and for an object that was never a source.
    double GetSourceWeight(KNyxObject* source) const { return GetWeightOf(source); }

protected:
    using KNyxWeightedConstraint::KNyxWeightedConstraint;

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile
};

/// Does nothing but to keep the object that it was made with.
class NYXSDK_API KNyxConstraint_internal
{
public:
    explicit KNyxConstraint_internal(KNyxObject* object) : mObject(object) {}

    KNyxObject* mObject;
};

} // namespace nyxsdk_cm_infra
