#include "nyxfilesdk/manager/plugin_loading.h"

#include "nyxfilesdk/base/dynamic_library.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/plugin_walk.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Loads a library and lets it register its plug-ins. Null when it is none.
void* LoadPluginLibrary(const KString& path, KNyxPluginContainer& container)
{
    using Registration = void (*)(KNyxPluginContainer & container, void* library);
    void* library = KLibraryOpen(path);
    auto registration = reinterpret_cast<Registration>(KLibraryGetProc(library, "NYXPluginRegistration"));
    if (!registration) {
        KLibraryClose(library);
        return nullptr;
    }
    registration(container, library);
    return library;
}

/// Takes the plug-in out of its container before it ends.
void Dispose(KNyxPlugin& plugin)
{
    plugin.GetListNode(0).Unlink();
    plugin.Destroy();
}

} // namespace

KNyxPlugin::~KNyxPlugin()
{
    if (mSettings)
        mSettings->Destroy();
}

bool KNyxPlugin::Initialize(const KNyxPluginData& data)
{
    if (mIsInitialized)
        return true;
    mData = data;
    if (mSettings)
        mSettings->Destroy();
    mSettings = KNyxObject::Create(data.mManager, "PluginSettings");
    mIsInitialized = SpecificInitialize();
    return mIsInitialized;
}

bool KNyxPlugin::Terminate()
{
    if (!mIsInitialized)
        return false;
    const bool isDone = SpecificTerminate();
    mSettings = nullptr; // the manager keeps them
    mIsInitialized = false;
    return isDone;
}

KNyxPluginContainer::~KNyxPluginContainer()
{
    while (KNyxPlugin* plugin = mPlugins.GetFirst())
        Dispose(*plugin);
}

void KNyxPluginContainer::Register(KNyxPlugin& plugin)
{
    plugin.GetListNode(0).Unlink();
    mPlugins.Add(plugin);
}

void KNyxPluginContainer::Unregister(KNyxPlugin& plugin)
{
    for (const KNyxPlugin& registered : mPlugins) {
        if (&registered == &plugin) {
            plugin.GetListNode(0).Unlink();
            return;
        }
    }
}

KNyxLoadingStrategy::kPluginsLoadedState KNyxLoadingStrategy::Load(KNyxPluginData& data)
{
    mState = eNoPlugin;
    mData = data;
    if (!mData.mContainer)
        mData.mContainer = this;
    if (!mData.mEmitter)
        mData.mEmitter = this;
    SpecificLoad(mData);

    int count = 0;
    std::vector<KNyxPlugin*> failed;
    ForEachPlugin(mData.mContainer->GetPlugins(), [&](KNyxPlugin& plugin) {
        ++count;
        if (!plugin.Initialize(mData))
            failed.push_back(&plugin);
    });
    if (count > 0)
        mState = failed.empty()               ? eAllInitialized
                 : int(failed.size()) < count ? eSomeInitialized
                                              : eNoneInitialized;
    for (KNyxPlugin* plugin : failed)
        Dispose(*plugin);
    return mState;
}

void KNyxLoadingStrategy::Unload()
{
    if (mState == eNoneInitialized)
        return;
    if (KNyxPluginContainer* container = mData.mContainer) {
        ForEachPlugin(container->GetPlugins(), [](KNyxPlugin& plugin) { plugin.Terminate(); });
        while (KNyxPlugin* plugin = container->GetPlugins().GetFirst())
            Dispose(*plugin);
    }
    SpecificUnload();
    mState = eNoPlugin;
    mData = {};
}

KNyxScopedLoadingDirectory::KNyxScopedLoadingDirectory(const char* folder, const char* extension)
    : mFolder(folder), mExtension(extension)
{}

KNyxScopedLoadingDirectory::~KNyxScopedLoadingDirectory() { Unload(); }

bool KNyxScopedLoadingDirectory::SpecificLoad(KNyxPluginData& data)
{
    const size_t countBefore = mLibraries.size();
    KDir folder;
    for (bool isEntry = folder.Open(mFolder); isEntry; isEntry = folder.Next()) {
        if (mExtension != folder.GetExt())
            continue;
        const KString path = KFullPath(mFolder) + "/" + folder.Name();
        if (void* library = LoadPluginLibrary(path, *data.mContainer))
            mLibraries.push_back(library);
    }
    return mLibraries.size() > countBefore;
}

void KNyxScopedLoadingDirectory::SpecificUnload()
{
    for (void* library : mLibraries)
        KLibraryClose(library);
    mLibraries.clear();
}

KNyxScopedLoadingFileName::KNyxScopedLoadingFileName(const char* fileName) : mFileName(fileName) {}
KNyxScopedLoadingFileName::~KNyxScopedLoadingFileName() { Unload(); }

bool KNyxScopedLoadingFileName::SpecificLoad(KNyxPluginData& data)
{
    if (mLibrary || mFileName.IsEmpty())
        return false;
    // A bare name would be looked for in the folders of the system alone.
    mLibrary = LoadPluginLibrary(KFullPath(mFileName), *data.mContainer);
    return mLibrary;
}

void KNyxScopedLoadingFileName::SpecificUnload()
{
    if (KLibraryClose(mLibrary))
        mLibrary = nullptr;
}

} // namespace nyxsdk_cm_infra
