#include "nyxfilesdk/manager/sdk_manager.h"

#include "nyxfilesdk/base/threads/start_up.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_options.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/plugin_loading.h"
#include "nyxfilesdk/manager/sdk_manager_impl.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/values/string_symbol.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/utilities/previews/preview_manager.h"

namespace nyxsdk_cm_infra
{

namespace
{

KNyxSdkManager* gDefaultManager = nullptr;
std::vector<KNyxSdkManager*> gManagers;

} // namespace

KNyxSdkManager* KNyxSdkManager::Create() { return new (std::nothrow) KNyxSdkManager; }

void KNyxSdkManager::Destroy()
{
    if (KEndingGuard::IsActive()) // a listener's doing
        KEndingGuard::DestroyLater(*this);
    else
        delete this;
}

KNyxSdkManager* KNyxSdkManager::GetDefaultKNyxManager() { return gDefaultManager; }

bool KNyxSdkManager::SetMemoryAllocator(const KNyxMemoryAllocator* allocator)
{
    return nyxsdk_cm_infra::SetMemoryAllocator(allocator);
}

KNyxSdkManager::KNyxSdkManager() : mMember(std::make_unique<KNyxSdkManagerImpl>())
{
    gManagers.push_back(this);
    if (gManagers.size() == 1) {
        gDefaultManager = this;
        KBaseLib_Init();
        KNyxStringSymbol::AllocateGlobalStringSymbolMap();
        ClassInit();
        KNyxTypesInit(this);
    }
    KTime_GetGlobalTimeModeObject();
    mMember->mPreviewManager = std::make_unique<KNyxPreviewManager>(*this);
    mMember->mXRefManager = std::make_unique<KNyxXRefManager>();
    mMember->mIOPluginRegistry = std::make_unique<KNyxIOPluginRegistry>();
    if (!KNyxIOSettings::IsIOSettingsAllocated()) {
        KNyxIOSettings::AllocateIOSettings(*this);
        KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
        FillCommonIOSettings(settings, true);
        FillCommonIOSettings(settings, false);
        FillIOSettingsForReadersRegistered(settings);
        FillIOSettingsForWritersRegistered(settings);
    }

    KNyxLibrary* root = KNyxLibrary::Create(this, "Nyx Libraries");
    mMember->mRootLibrary = root;
    mMember->mSystemLibraries = KNyxLibrary::Create(root, "Nyx System Libraries");
    mMember->mUserLibraries = KNyxLibrary::Create(root, "Nyx User   Libraries");

    // Whatever the manager made for itself so far stays when its objects are cleared.
    for (KNyxObject* object : mMember->GetList(KNyxClassKind::eObject))
        AddSystemObject(object);
}

KNyxSdkManager::~KNyxSdkManager()
{
    UnloadPlugins();
    if (gDefaultManager == this)
        gDefaultManager = nullptr;
    std::erase(gManagers, this);
    LetGoOfIOSettings();
    mMember->mSystemObjects.clear();
    Clear(nullptr, true);

    if (gManagers.empty()) {
        KNyxTypesRelease(this);
        ClassRelease();
        KNyxStringSymbol::FreeGlobalStringSymbolMap();
        KBaseLib_Terminate();
    }
}

void KNyxSdkManager::AddSystemObject(KNyxObject* object)
{
    KNyxObjectInternal::Of(*object).mIsKept = true;
    mMember->mSystemObjects.push_back(object);
}

void KNyxSdkManager::LetGoOfIOSettings()
{
    if (gManagers.empty())
        KNyxIOSettings::FreeIOSettings();
    if (!KNyxIOSettings::IsIOSettingsAllocated())
        return;
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    if (settings.GetNyxSdkManager() != this)
        return;
    ForgetObject(&settings);
    KNyxSdkManager* next = gManagers.front();
    KNyxObjectInternal::Of(settings).mManager = next;
    next->RegisterObject(&settings);
    next->AddSystemObject(&settings);
}

void KNyxSdkManager::DestroyObjects(KNyxClassKind kind, bool recursive)
{
    while (KNyxObject* object = GetObject(kind, 0))
        object->Destroy(recursive, false);
}

void KNyxSdkManager::Clear(const KArrayTemplate<kNyxClassId>* classesToSpare, bool deleteUserNotification)
{
    std::vector<KNyxObject*>& system = mMember->mSystemObjects;
    std::vector<KNyxObject*>& spared = mMember->mSparedObjects;
    DestroyObjects(KNyxClassKind::eScene, true);
    DestroyObjects(KNyxClassKind::eNode, true);
    for (KNyxObject* object : system)
        UnregisterObject(object);
    DestroyObjects(KNyxClassKind::eDocument, true);

    for (int i = 0; classesToSpare && i < classesToSpare->GetCount(); ++i) {
        size_t begin = spared.size();
        for (KNyxObject* object : mMember->GetList(KNyxClassKind::eObject)) {
            if (object->GetRuntimeClassId() == (*classesToSpare)[i])
                spared.push_back(object);
        }
        for (size_t j = begin; j < spared.size(); ++j) {
            KNyxObjectInternal::Of(*spared[j]).mIsKept = true;
            UnregisterObject(spared[j]);
        }
    }
    DestroyObjects(KNyxClassKind::eObject, false);

    for (KNyxObject* object : spared) {
        KNyxObjectInternal::Of(*object).mIsKept = false;
        RegisterObject(object);
    }
    spared.clear();
    for (KNyxObject* object : system)
        RegisterObject(object);
    if (deleteUserNotification)
        KNyxUserNotification::Destroy(this);
}

KNyxPlug* KNyxSdkManager::CreateClass(const kNyxClassId& classId, const char* name, const char*, const char*)
{
    return CreateClassFrom(classId, name, nullptr);
}

KNyxPlug* KNyxSdkManager::CreateClass(KNyxObject* container, const kNyxClassId& classId, const char* name,
                                      const char*, const char*)
{
    KNyxPlug* plug = CreateClass(classId, name);
    if (container)
        container->ConnectSrcObject(KNyxCast<KNyxObject>(plug));
    return plug;
}

KNyxPlug* KNyxSdkManager::CreateClassFrom(const kNyxClassId& classId, const char* name,
                                          const KNyxObject* from, const char*, const char*)
{
    const KEndingGuard guard; // one of a host may end itself while it is made
    KNyxObjectPtr<KNyxPlug> plug(classId.Create(*this, name, from));
    if (plug) {
        plug->SetRuntimeClassId(from ? from->GetRuntimeClassId() : classId);
        RegisterObject(plug.get());
    }
    // For whoever has a guard, too, it is an object that has ended.
    if (guard.IsLast() && KEndingGuard::HasEnded(KNyxCast<KNyxObject>(plug.get())))
        plug.release();
    return plug.release();
}

void KNyxSdkManager::RegisterObject(const KNyxPlug* plug) { ChangeLists(plug, 1); }
void KNyxSdkManager::UnregisterObject(const KNyxPlug* plug) { ChangeLists(plug, -1); }

void KNyxSdkManager::ChangeLists(const KNyxPlug* plug, int change)
{
    auto* object = const_cast<KNyxObject*>(KNyxCast<KNyxObject>(plug));
    if (!object || object->GetNyxSdkManager() != this || KEndingGuard::HasEnded(object))
        return;
    KNyxObjectInternal& internal = KNyxObjectInternal::Of(*object);
    if (internal.mEntryCount + change < 0)
        return;
    internal.mEntryCount += change;
    const kNyxClassId classId = object->GetClassId();
    for (int kind = 0; kind < int(KNyxClassKind::eListCount); ++kind) {
        if (!classId.Is(KNyxClassKind(kind)))
            continue;
        if (change > 0)
            mMember->mObjects[kind].Add(object);
        else
            mMember->mObjects[kind].Remove(object);
    }
}

void KNyxSdkManager::ForgetObject(KNyxObject* object)
{
    KNyxObjectInternal& internal = KNyxObjectInternal::Of(*object);
    while (internal.mEntryCount > 0)
        UnregisterObject(object);
    if (internal.mIsKept) {
        std::erase(mMember->mSystemObjects, object);
        std::erase(mMember->mSparedObjects, object);
    }
}

int KNyxSdkManager::GetObjectCount(KNyxClassKind kind) const { return mMember->GetList(kind).GetCount(); }

KNyxObject* KNyxSdkManager::GetObject(KNyxClassKind kind, int index) const
{
    return mMember->GetList(kind)[index];
}

bool KNyxSdkManager::CanDestroyNyxSrcObject(KNyxObject* object, KNyxObject* source, bool recursive,
                                            bool) const
{
    using enum KNyxClassKind;
    if (!object || !source)
        return false;
    kNyxClassId classId = object->GetClassId();
    kNyxClassId sourceClass = source->GetClassId();
    if (classId.Is(eNode)) {
        if (sourceClass.Is(eNode))
            return recursive;
        if (sourceClass.Is(eNodeAttribute)) // several nodes may share it
            return source->GetDstObjectCount<KNyxNode>() <= 1;
        return sourceClass.Is(eConstraint) || sourceClass.Is(eDeformer);
    }
    if (classId.Is(eGeometry))
        return sourceClass.Is(eDeformer) || sourceClass.Is(eGeometryWeightedMap);
    if (classId.Is(eSkin))
        return sourceClass.Is(eCluster);
    return classId.Is(eDocument);
}

KNyxDataType KNyxSdkManager::CreateNyxDataType(const char* name, ENyxType type)
{
    return RegisterNyxDataType(name, type);
}

const KNyxDataType& KNyxSdkManager::GetNyxDataTypeFromName(const char* name) { return FindNyxDataType(name); }
int KNyxSdkManager::GetNyxDataTypeCount() { return nyxsdk_cm_infra::GetNyxDataTypeCount(); }
const KNyxDataType& KNyxSdkManager::GetNyxDataType(int index) { return GetNyxDataTypeAt(index); }

KNyxPreviewManager& KNyxSdkManager::GetPreviewManager() { return *mMember->mPreviewManager; }
KNyxXRefManager& KNyxSdkManager::GetXRefManager() { return *mMember->mXRefManager; }
KNyxLibrary* KNyxSdkManager::GetRootLibrary() const { return mMember->mRootLibrary; }
KNyxLibrary* KNyxSdkManager::GetSystemLibraries() const { return mMember->mSystemLibraries; }
KNyxLibrary* KNyxSdkManager::GetUserLibraries() const { return mMember->mUserLibraries; }

KString KNyxSdkManager::PrefixName(const char* prefix, const char* name)
{
    KString rest = KNyxObject::StripPrefix(name);
    return rest.IsEmpty() ? rest : KString(prefix) + rest;
}

KNyxIOPluginRegistry* KNyxSdkManager::GetIOPluginRegistry() const { return mMember->mIOPluginRegistry.get(); }

void KNyxSdkManager::FillCommonIOSettings(KNyxIOSettings& settings, bool isImport)
{
    AddCommonOptions(settings, isImport);
}

void KNyxSdkManager::FillIOSettingsForReadersRegistered(KNyxIOSettings& settings)
{
    mMember->mIOPluginRegistry->FillIOSettingsForReadersRegistered(settings);
}

void KNyxSdkManager::FillIOSettingsForWritersRegistered(KNyxIOSettings& settings)
{
    mMember->mIOPluginRegistry->FillIOSettingsForWritersRegistered(settings);
}

void KNyxSdkManager::Fill_Motion_Base_ReaderIOSettings(KNyxIOSettings& settings)
{
    AddMotionOptions(settings, true);
}

void KNyxSdkManager::Fill_Motion_Base_WriterIOSettings(KNyxIOSettings& settings)
{
    AddMotionOptions(settings, false);
}

KError& KNyxSdkManager::GetError() { return mMember->mError; }

KNyxSdkManager::EError KNyxSdkManager::GetLastErrorID() const
{
    return EError(mMember->mError.GetLastErrorID());
}

const char* KNyxSdkManager::GetLastErrorString() const { return mMember->mError.GetLastErrorString(); }

} // namespace nyxsdk_cm_infra
