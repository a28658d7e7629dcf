#pragma once

#include "nyxfilesdk/base/containers/string_list.h"
#include "nyxfilesdk/base/event.h"
#include "nyxfilesdk/base/memory/small_blocks.h"
#include "nyxfilesdk/objects/class_pattern.h"
#include "nyxfilesdk/objects/properties/property.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxImplementation;
class KNyxImplementationFilter;
class KNyxLibrary;
class KNyxMessage;
class KNyxPeripheral;
class KNyxScene;
class KNyxStream;
class KNyxTakeNode;
class KNyxTakeNodeContainer;
struct KNyxObjectInternal;

/// Base of everything that a manager can make: it has a class and sends events. Objects are never copied by
/// value.
class NYXSDK_API KNyxPlug : public knyxevents::KNyxEmitter, public KSmallBlock
{
public:
    /// Invalid always: classes begin at KNyxObject.
    static kNyxClassId ClassId;
    /// Null always.
    static KNyxPlug* Create(KNyxSdkManager* manager, const char* name);
    static KNyxPlug* SdkManagerCreate(KNyxSdkManager* manager, const char* name, const KNyxPlug* from);

    virtual kNyxClassId GetClassId() const { return ClassId; }
    /// The only way to end an object. A node takes its children along only if recursive is set, and else
    /// leaves them without a parent; its attributes end with it, unless other nodes use them. A document
    /// takes its members along. Materials, textures and others that are merely used live on.
    virtual void Destroy(bool recursive = false, bool dependents = false);
    virtual KNyxSdkManager* GetNyxSdkManager() const { return nullptr; }

    /// Whether the object's own class is the given one or below it.
    virtual bool Is(const kNyxClassId& classId) const { return GetClassId().Is(classId); }
    /// The same for the class by which the object was asked for: a host may register classes whose objects a
    /// built-in class makes.
    virtual bool IsRuntime(const kNyxClassId& classId) const { return GetRuntimeClassId().Is(classId); }
    virtual bool SetRuntimeClassId(const kNyxClassId&) { return false; }
    virtual kNyxClassId GetRuntimeClassId() const { return GetClassId(); }
    virtual bool IsRuntimePlug() const { return GetRuntimeClassId() != GetClassId(); }

protected:
    KNyxPlug() = default;
    KNyxPlug(const KNyxPlug&) = delete;
    KNyxPlug& operator=(const KNyxPlug&) = default;
    virtual ~KNyxPlug() = default;

    virtual void Construct(const KNyxPlug*) {}
    virtual void Destruct(bool, bool) {}
};

template <class T>
T* KNyxCast(KNyxPlug* object)
{
    return object && object->Is(T::ClassId) ? static_cast<T*>(object) : nullptr;
}
template <class T>
const T* KNyxCast(const KNyxPlug* object)
{
    return KNyxCast<T>(const_cast<KNyxPlug*>(object));
}
template <class T>
T* KNyxCheckedCast(KNyxPlug* object)
{
    return KNyxCast<T>(object);
}

/// As KNyxCast, but an object of another class is destroyed.
template <class T>
T* KNyxCastOrDestroy(KNyxPlug* object)
{
    return static_cast<T*>(KNyxClassPattern::CastOrDestroy(object, T::ClassId));
}

/// Destroys the object, with neither flag, when it lets go of it.
struct KNyxObjectDestroyer
{
    void operator()(KNyxPlug* object) const { object->Destroy(); }
};
template <class T>
using KNyxObjectPtr = std::unique_ptr<T, KNyxObjectDestroyer>;

enum eNyxConnectEventType {
    eConnectRequest, // a false answer to a request cancels the change
    eConnecting,
    eConnected,
    eDisconnectRequest,
    eDisconnecting,
    eDisconnected,
};

/// On which end a change of connections was asked for.
enum eNyxConnectEventDirection {
    eConnectEventSrc, // on the destination, for one of its sources
    eConnectEventDst, // on the source
};

/// A step in the making or ending of a connection.
class KNyxConnectEvent
{
public:
    KNyxConnectEvent(eNyxConnectEventType type, eNyxConnectEventDirection direction, KNyxProperty* source,
                     KNyxProperty* destination)
        : mType(type), mDirection(direction), mSrc(source), mDst(destination)
    {}
    eNyxConnectEventType GetType() const { return mType; }
    eNyxConnectEventDirection GetDirection() const { return mDirection; }
    KNyxProperty& GetSrc() const { return *mSrc; }
    KNyxProperty& GetDst() const { return *mDst; }

private:
    eNyxConnectEventType mType;
    eNyxConnectEventDirection mDirection;
    KNyxProperty* mSrc;
    KNyxProperty* mDst;
};

/// An object sends this after one of its properties was set.
class NYXSDK_API KNyxObjectPropertyChanged : public knyxevents::KNyxEvent<KNyxObjectPropertyChanged>
{
public:
    static const char* NyxEventName() { return "KNyxObjectPropertyChanged"; }
    explicit KNyxObjectPropertyChanged(const KNyxProperty& property) : mProp(property) {}

    KNyxProperty mProp;
};

/// How Compare looks at two objects; each class has its own modes.
enum eNyxCompare : int {};

/// Base of the objects of a scene and around it. An object has a name, properties below its root property,
/// and connections to other objects. Its manager owns it until Destroy. class_pattern.h shows how to write a
/// class.
///
/// A listener that hears of a change, a read or a write may destroy any object. The object ends at once, but
/// an importer or exporter at work and its document end afterwards.
class NYXSDK_API KNyxObject : public KNyxPlug, public KNyxConnections<KNyxObject>
{
public:
    enum ECloneType {
        eCloneInstance = 1, // takes every value that it does not set itself from the original
        eCloneCopy = 2,     // stands on its own. One by KCloneNyxObject also has textures, children and so on
    };
    enum eNyxUpdateIdType {
        eUpdateIdObject,
        eUpdateIdDependency, // counts what the object depends on as well
    };
    enum eNyxPropertyNotify {
        ePropertySetRequest, // a false answer to a request refuses the write or the read
        ePropertySet,
        ePropertyGetRequest,
    };
    enum EObjectFlag : unsigned {
        eContentLoaded = 0x100000,
    };

    NYX_OBJECT_CLASS(KNyxObject, KNyxPlug)

public:
    KNyxSdkManager* GetNyxSdkManager() const override;
    bool SetRuntimeClassId(const kNyxClassId& classId) override;
    kNyxClassId GetRuntimeClassId() const override;
    void Destroy(bool recursive = false, bool dependents = false) override;

    // What classes override. The answers here are those of a plain object.

    /// Makes a clone and, with a container, connects it there. Null for a class that can't be cloned.
    virtual KNyxObject* Clone(KNyxObject*, ECloneType) const { return nullptr; }
    /// A number that changes with the object.
    virtual int GetUpdateId(eNyxUpdateIdType type = eUpdateIdObject) const;
    /// Frees the content after the peripheral has stored it away.
    virtual void ContentClear() {}
    virtual KNyxPeripheral* GetPeripheral();
    virtual bool ContentWriteTo(KNyxStream&) const { return false; }
    virtual bool ContentReadFrom(const KNyxStream&) { return false; }
    virtual bool GetSelected() const;
    virtual void SetSelected(bool selected);
    /// Sets an animated property to its value at a time.
    virtual bool Evaluate(KNyxProperty& property, const KNyxEvaluationInfo* info);
    virtual const char* Localize(const char* id, const char* defaultText = nullptr) const;
    /// The property "Url" as a text.
    virtual KString GetUrl() const;
    /// False only when there is no such property.
    virtual bool SetUrl(const char* url);
    virtual bool PopulateLoadSettings(KNyxObject* /*settings*/, const char* /*fileName*/) { return false; }
    virtual bool Load(const char* /*fileName*/) { return false; }
    virtual bool PopulateSaveSettings(KNyxObject* /*settings*/, const char* /*fileName*/) { return false; }
    virtual bool Save(const char* /*fileName*/) { return false; }

protected:
    using KNyxPlug::Construct;
    /// Completes a new object. With another object, of this class or one above it, it takes its values from
    /// there.
    virtual void Construct(const KNyxObject* from);
    /// Creates the properties of the class. True when they are to become the defaults of the class, which its
    /// first object makes for all; only for that one forceSet is true.
    virtual bool ConstructProperties(bool /*forceSet*/) { return false; }

public:
    virtual bool Compare(KNyxObject*, eNyxCompare) { return false; }
    virtual KNyxTakeNodeContainer* GetTakeNodeContainer() { return nullptr; }

    // Notifications, sent by properties and connections. A class that overrides one also calls its base's.
    virtual bool ConnecNotify(const KNyxConnectEvent& event);
    virtual int IncUpdateId(eNyxUpdateIdType type = eUpdateIdObject);
    virtual bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property);

    // The object's type and its flags in files.
    virtual KString GetTypeName() const;
    virtual KStringList GetTypeFlags() const { return {}; }

    virtual void PropertyAdded(KNyxProperty*) {}
    virtual void PropertyRemoved(KNyxProperty*) {}
    virtual void AddChannels(KNyxTakeNode*) {}
    virtual void UpdateChannelFromProperties(KNyxTakeNode* takeNode);
    /// Moves the object, and what is connected into it, to another document.
    virtual void SetDocument(KNyxDocument* document);

    // Properties. Names are compared by their bytes; the type and the flag change nothing.
    KNyxProperty& GetRootProperty() { return mRootProperty; }
    const KNyxProperty& GetRootProperty() const { return mRootProperty; }
    const KNyxPropertyHandle& GetPropertyHandle() const { return mRootProperty.GetPropertyHandle(); }
    /// The root of the default values that all objects of the class share.
    KNyxProperty GetClassRootProperty() const;
    KNyxProperty GetFirstProperty() const { return mRootProperty.GetFirstDescendent(); }
    KNyxProperty GetNextProperty(const KNyxProperty& property) const
    {
        return mRootProperty.GetNextDescendent(property);
    }
    KNyxProperty FindProperty(const char* name, bool caseSensitive = true) const
    {
        return mRootProperty.Find(name, caseSensitive);
    }
    KNyxProperty FindProperty(const char* name, const KNyxDataType& type, bool caseSensitive = true) const
    {
        return mRootProperty.Find(name, type, caseSensitive);
    }
    KNyxProperty FindPropertyHierarchical(const char* name, bool caseSensitive = true) const
    {
        return mRootProperty.FindHierarchical(name, caseSensitive);
    }
    KNyxProperty FindPropertyHierarchical(const char* name, const KNyxDataType& type,
                                          bool caseSensitive = true) const
    {
        return mRootProperty.FindHierarchical(name, type, caseSensitive);
    }
    /// Makes the other object the one that hears of this object's properties.
    void SetPageDataPtr(KNyxObject* object);

    /// Differs from that of every other object of the process.
    const uint64_t& GetUniqueID() const;

    // An object made from another one refers to it.
    bool IsAReferenceTo() const { return GetReferenceTo(); }
    KNyxObject* GetReferenceTo() const;
    bool IsReferencedBy() const { return GetReferencedByCount() > 0; }
    int GetReferencedByCount() const;
    KNyxObject* GetReferencedBy(int index) const;

    void SetObjectFlags(EObjectFlag flag, bool value);
    bool GetObjectFlags(EObjectFlag flag) const;
    void SetObjectFlags(unsigned int flags);
    unsigned int GetObjectFlags() const;

    void SetName(const char* name);
    const char* GetName() const;
    /// Sets the name as well.
    void SetInitialName(const char* name);
    const char* GetInitialName() const;
    void SetNameSpace(const KString& nameSpace);
    KString GetNameSpaceOnly() const;
    /// The parts of the namespace, the last one first. The caller deletes them.
    KArrayTemplate<KString*> GetNameSpaceArray(char separator) const;
    const char* GetNameWithoutNameSpacePrefix() const { return GetName(); }
    /// The prefix of the class, such as "Model::".
    KString GetNameSpacePrefix() const;
    KString GetNameWithNameSpacePrefix() const;
    /// "Leg" for "ns:Leg" in the namespace "ns".
    KString GetNameOnly() const;
    /// What follows the first "::", or all.
    static const char* StripPrefix(const char* name);
    static KString StripPrefix(const KString& name) { return StripPrefix(name.Buffer()); }
    /// What follows the last ":", or all.
    static const char* RemovePrefix(const char* name);

    // A host's own pointers, kept by number; without one, by the object's.
    void SetUserDataPtr(uint64_t id, void* data);
    void* GetUserDataPtr(uint64_t id) const;
    void SetUserDataPtr(void* data) { SetUserDataPtr(GetUniqueID(), data); }
    void* GetUserDataPtr() const { return GetUserDataPtr(GetUniqueID()); }

    // The first document, scene or library that the object is connected into; null for none.
    KNyxDocument* GetDocument() const;
    KNyxScene* GetScene() const;
    KNyxLibrary* GetParentLibrary() const;
    /// The outermost document around the object; for a document without one, itself.
    KNyxDocument* GetRootDocument();

    // Content that the document's peripheral stores away and brings back. Both return 0 for failure, 1 when
    // done and 2 when there was nothing to do.
    int ContentLoad();
    /// Takes one lock away and unloads when none is left. A new object has one.
    int ContentUnload();
    bool ContentIsLoaded() const { return GetObjectFlags(eContentLoaded); }
    void ContentIncrementLockCount();
    void ContentDecrementLockCount();
    bool ContentIsLocked() const;

    // Shading implementations, which the object is connected into.
    bool AddImplementation(KNyxImplementation* implementation);
    bool RemoveImplementation(KNyxImplementation* implementation);
    bool HasDefaultImplementation() const { return GetDefaultImplementation(); }
    KNyxImplementation* GetDefaultImplementation() const;
    bool SetDefaultImplementation(KNyxImplementation* implementation);
    int GetImplementationCount(const KNyxImplementationFilter* filter = nullptr) const;
    KNyxImplementation* GetImplementation(int index, const KNyxImplementationFilter* filter = nullptr) const;

    /// Hands the message over to the manager's emitter.
    void EmitMessage(KNyxMessage* message) const;

protected:
    KNyxObject(KNyxSdkManager& manager, const char* name);
    ~KNyxObject() override;
    /// Copies the names. What else a class copies it adds in its own assignment.
    KNyxObject& operator=(const KNyxObject& other);
    /// Copies the properties with their values, creating those that are missing.
    void CopyPropertiesFrom(const KNyxObject& source);
    /// Takes the object out of everything and lets go of what Construct made.
    void Destruct(bool recursive, bool dependents) override;

private:
    friend struct KNyxObjectInternal;
    friend class KNyxWeakPointerBase;

    KNyxProperty mRootProperty;
    std::unique_ptr<KNyxObjectInternal> mInternal;
};

} // namespace nyxsdk_cm_infra
