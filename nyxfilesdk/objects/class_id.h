#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/connections/criteria.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxClassIdInfo;
class KNyxPlug;
class KNyxPropertyHandle;
class KNyxSdkManager;

/// Makes an object of a class, from nothing or from another object. The last two texts name the class in
/// files.
using KNyxCreateFunction = KNyxPlug* (*)(KNyxSdkManager& manager, const char* name, const KNyxPlug* from,
                                         const char* fileTypeName, const char* fileSubTypeName);

/// Classes that the manager asks for often and without their headers.
enum class KNyxClassKind {
    // The manager keeps a list of the objects of each of these.
    eObject,
    eImageConverter,
    eNode,
    eTexture,
    eCluster,
    eDocument,
    eScene,
    eSurfaceMaterial,
    eListCount,
    eNodeAttribute = eListCount,
    eGeometry,
    eGeometryWeightedMap,
    eConstraint,
    eDeformer,
    eSkin,
    eLibrary,
    eNone,
};

/// Names a class at run time. Every class keeps its own as T::ClassId. An id without a record is invalid: its
/// texts are empty and it does nothing.
class NYXSDK_API kNyxClassId
{
public:
    constexpr kNyxClassId() = default;
    /// Makes a new record. Null texts are empty. Without a create function the nearest ancestor's serves.
    kNyxClassId(const char* className, const kNyxClassId& parent, KNyxCreateFunction create,
                const char* fileTypeName, const char* fileSubTypeName);
    /// Frees the record; copies of this id must not be used afterwards.
    void Destroy();

    bool IsValid() const { return mInfo; }
    bool operator==(const kNyxClassId&) const = default;
    KNyxClassIdInfo* GetClassIdInfo() { return mInfo; }
    const KNyxClassIdInfo* GetClassIdInfo() const { return mInfo; }

    const char* GetName() const;
    kNyxClassId GetParent() const;
    /// Whether the other class is this one or one of its ancestors.
    bool Is(kNyxClassId other) const;
    bool Is(KNyxClassKind kind) const;

    /// Makes an object, which the caller gives its run-time class and registers with the manager.
    KNyxPlug* Create(KNyxSdkManager& manager, const char* name, const KNyxPlug* from) const;
    /// Replaces the create function.
    bool Override(KNyxCreateFunction create);

    /// What stands before the names of stored objects, such as "Model::": this class's or, when it has none,
    /// its nearest ancestor's.
    const char* GetObjectTypePrefix() const;
    void SetObjectTypePrefix(const char* prefix);
    /// The name of the class in files: its own or, when asked for, the nearest ancestor's.
    const char* GetNyxFileTypeName(bool askParent) const;
    const char* GetNyxFileSubTypeName() const;

    /// Admits the objects of the class and of those below it. The class keeps it: asking often costs nothing.
    const KNyxCriteria& GetObjects() const;

    /// The root of the class's default properties, which its objects inherit from. Invalid while no object
    /// lives.
    KNyxPropertyHandle* GetRootClassDefaultPropertyHandle() const;
    // The count of living objects; each call returns the new count.
    int ClassInstanceIncRef();
    int ClassInstanceDecRef();
    int GetInstanceRef() const;

private:
    friend class KNyxSdkManager;
    const KNyxCriteria& MakeObjects() const;
    explicit kNyxClassId(KNyxClassIdInfo* info) : mInfo(info) {}
    bool SetNyxFileTypeName(const char* name);
    bool SetNyxFileSubTypeName(const char* name);

    KNyxClassIdInfo* mInfo = nullptr;
};

/// Who has registered a class.
enum class KNyxClassOrigin {
    eHost,
    eLibrary,
    eReader, // for objects of a class that nobody knew; the class itself takes its place
};

/// The record of a class. The manager makes it; everything else reads it through a kNyxClassId.
class NYXSDK_API KNyxClassIdInfo
{
public:
    KNyxClassIdInfo(const char* className, KNyxClassIdInfo* parent, KNyxCreateFunction create,
                    const char* fileTypeName, const char* fileSubTypeName);
    KNyxClassIdInfo(const KNyxClassIdInfo&) = delete;
    KNyxClassIdInfo& operator=(const KNyxClassIdInfo&) = delete;
    ~KNyxClassIdInfo();

    KString mClassName;
    KNyxClassIdInfo* mParent;
    KNyxCreateFunction mCreate;
    KString mFileTypeName;
    KString mFileSubTypeName;
    KString mObjectTypePrefix;
    std::unique_ptr<KNyxPropertyHandle> mDefaultProperty;
    int mInstanceCount = 0;
    unsigned mKinds;       // a bit for each KNyxClassKind that the class is or derives from
    KNyxCriteria mObjects; // empty until it is first asked for
    KNyxClassOrigin mOrigin = KNyxClassOrigin::eHost;
};

inline const KNyxCriteria& kNyxClassId::GetObjects() const
{
    return mInfo && mInfo->mObjects.GetQuery() ? mInfo->mObjects : MakeObjects();
}

inline bool kNyxClassId::Is(kNyxClassId other) const
{
    const KNyxClassIdInfo* info = mInfo;
    while (info && info != other.mInfo)
        info = info->mParent;
    return info;
}

inline bool kNyxClassId::Is(KNyxClassKind kind) const { return mInfo && mInfo->mKinds >> int(kind) & 1; }

/// One static object beside the code of each class: the manager takes the class's create function from here
/// when it registers the classes that it knows by name, and sets the class's id.
class NYXSDK_API KNyxClassRegistration
{
public:
    KNyxClassRegistration(const char* className, kNyxClassId& classId, KNyxCreateFunction create);
    /// For a class whose create function is a variable that hosts may set before the first manager is made.
    KNyxClassRegistration(const char* className, kNyxClassId& classId, const KNyxCreateFunction* create);

    static const KNyxClassRegistration* GetFirst() { return sFirst; }
    const KNyxClassRegistration* GetNext() const { return mNext; }
    const char* GetClassName() const { return mClassName; }
    kNyxClassId& GetClassId() const { return mClassId; }
    KNyxCreateFunction GetCreateFunction() const { return mCreateVariable ? *mCreateVariable : mCreate; }

private:
    static const KNyxClassRegistration* sFirst;

    const char* mClassName;
    kNyxClassId& mClassId;
    KNyxCreateFunction mCreate = nullptr;
    const KNyxCreateFunction* mCreateVariable = nullptr;
    const KNyxClassRegistration* mNext;
};

} // namespace nyxsdk_cm_infra
