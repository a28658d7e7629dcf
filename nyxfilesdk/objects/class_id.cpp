#include "nyxfilesdk/objects/class_id.h"

#include "nyxfilesdk/objects/properties/property_handle.h"
#include "nyxfilesdk/platform/library.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// The text of the class or, when it is empty, of the nearest ancestor that has one; else the root class's.
const char* FindText(const KNyxClassIdInfo* info, KString KNyxClassIdInfo::*text)
{
    while (info && (info->*text).IsEmpty() && info->mParent)
        info = info->mParent;
    return info ? (info->*text).Buffer() : "";
}

/// A class is there until the process ends, and its objects may outlive the plug-in that brought it.
void KeepCode(KNyxCreateFunction create) { platform::KeepLibraryOf(reinterpret_cast<const void*>(create)); }

} // namespace

KNyxClassIdInfo::KNyxClassIdInfo(const char* className, KNyxClassIdInfo* parent, KNyxCreateFunction create,
                                 const char* fileTypeName, const char* fileSubTypeName)
    : mClassName(className), mParent(parent), mCreate(create), mFileTypeName(fileTypeName),
      mFileSubTypeName(fileSubTypeName), mDefaultProperty(std::make_unique<KNyxPropertyHandle>()),
      mKinds(parent ? parent->mKinds : 0)
{}

KNyxClassIdInfo::~KNyxClassIdInfo() = default;

kNyxClassId::kNyxClassId(const char* className, const kNyxClassId& parent, KNyxCreateFunction create,
                         const char* fileTypeName, const char* fileSubTypeName)
    : mInfo(new KNyxClassIdInfo(className, parent.mInfo, create, fileTypeName, fileSubTypeName))
{
    KeepCode(create);
}

void kNyxClassId::Destroy()
{
    delete mInfo;
    mInfo = nullptr;
}

const char* kNyxClassId::GetName() const { return mInfo ? mInfo->mClassName.Buffer() : ""; }
kNyxClassId kNyxClassId::GetParent() const { return kNyxClassId(mInfo ? mInfo->mParent : nullptr); }

KNyxPlug* kNyxClassId::Create(KNyxSdkManager& manager, const char* name, const KNyxPlug* from) const
{
    const KNyxClassIdInfo* info = mInfo;
    while (info && !info->mCreate)
        info = info->mParent;
    return info ? info->mCreate(manager, name, from, info->mFileTypeName, info->mFileSubTypeName) : nullptr;
}

bool kNyxClassId::Override(KNyxCreateFunction create)
{
    KeepCode(create);
    if (mInfo)
        mInfo->mCreate = create;
    return mInfo;
}

const char* kNyxClassId::GetObjectTypePrefix() const
{
    return FindText(mInfo, &KNyxClassIdInfo::mObjectTypePrefix);
}

void kNyxClassId::SetObjectTypePrefix(const char* prefix)
{
    if (mInfo)
        mInfo->mObjectTypePrefix = prefix;
}

const char* kNyxClassId::GetNyxFileTypeName(bool askParent) const
{
    if (askParent)
        return FindText(mInfo, &KNyxClassIdInfo::mFileTypeName);
    return mInfo ? mInfo->mFileTypeName.Buffer() : "";
}

const char* kNyxClassId::GetNyxFileSubTypeName() const
{
    return mInfo ? mInfo->mFileSubTypeName.Buffer() : "";
}

KNyxPropertyHandle* kNyxClassId::GetRootClassDefaultPropertyHandle() const
{
    return mInfo ? mInfo->mDefaultProperty.get() : nullptr;
}

int kNyxClassId::ClassInstanceIncRef() { return mInfo ? ++mInfo->mInstanceCount : 0; }
int kNyxClassId::ClassInstanceDecRef() { return mInfo ? --mInfo->mInstanceCount : 0; }
int kNyxClassId::GetInstanceRef() const { return mInfo ? mInfo->mInstanceCount : 0; }

bool kNyxClassId::SetNyxFileTypeName(const char* name)
{
    if (mInfo)
        mInfo->mFileTypeName = name;
    return mInfo;
}

bool kNyxClassId::SetNyxFileSubTypeName(const char* name)
{
    if (mInfo)
        mInfo->mFileSubTypeName = name;
    return mInfo;
}

const KNyxClassRegistration* KNyxClassRegistration::sFirst = nullptr;

KNyxClassRegistration::KNyxClassRegistration(const char* className, kNyxClassId& classId,
                                             KNyxCreateFunction create)
    : mClassName(className), mClassId(classId), mCreate(create), mNext(sFirst)
{
    platform::KeepLibraryOf(this);
    sFirst = this;
}

KNyxClassRegistration::KNyxClassRegistration(const char* className, kNyxClassId& classId,
                                             const KNyxCreateFunction* create)
    : mClassName(className), mClassId(classId), mCreateVariable(create), mNext(sFirst)
{
    platform::KeepLibraryOf(this);
    sFirst = this;
}

} // namespace nyxsdk_cm_infra
