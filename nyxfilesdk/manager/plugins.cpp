#include "nyxfilesdk/manager/plugin_loading.h"
#include "nyxfilesdk/manager/plugin_walk.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/manager/sdk_manager_impl.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Keeps the strategy whatever comes of it: it holds the libraries.
auto LoadWith(std::unique_ptr<KNyxLoadingStrategy> strategy, KNyxSdkManager& manager,
              std::vector<std::unique_ptr<KNyxLoadingStrategy>>& strategies)
{
    KNyxPluginData data{.mManager = &manager};
    const auto state = strategy->Load(data);
    strategies.push_back(std::move(strategy));
    return state;
}

} // namespace

bool KNyxSdkManager::LoadPluginsDirectory(const char* directory, const char* extension)
{
    const auto state = LoadWith(std::make_unique<KNyxScopedLoadingDirectory>(directory, extension), *this,
                                mMember->mPluginStrategies);
    return state == KNyxLoadingStrategy::eAllInitialized || state == KNyxLoadingStrategy::eSomeInitialized;
}

bool KNyxSdkManager::LoadPlugin(const char* fileName)
{
    return LoadWith(std::make_unique<KNyxScopedLoadingFileName>(fileName), *this,
                    mMember->mPluginStrategies) == KNyxLoadingStrategy::eAllInitialized;
}

bool KNyxSdkManager::UnloadPlugins()
{
    std::vector<std::unique_ptr<KNyxLoadingStrategy>>& strategies = mMember->mPluginStrategies;
    while (!strategies.empty()) {
        // Off the list first: a plug-in may ask for the others while it ends.
        const std::unique_ptr<KNyxLoadingStrategy> strategy = std::move(strategies.front());
        strategies.erase(strategies.begin());
    }
    return true;
}

bool KNyxSdkManager::EmitPluginsEvent(const knyxevents::KNyxEventBase& event)
{
    for (size_t i = 0; i < mMember->mPluginStrategies.size(); ++i) // a handler may load others
        mMember->mPluginStrategies[i]->Emit(event);
    return true;
}

void KNyxSdkManager::ForEachPlugin(const std::function<void(KNyxPlugin&)>& visit) const
{
    for (size_t i = 0; i < mMember->mPluginStrategies.size(); ++i)
        nyxsdk_cm_infra::ForEachPlugin(mMember->mPluginStrategies[i]->GetPlugins(), visit);
}

KArrayTemplate<const KNyxPlugin*> KNyxSdkManager::GetPlugins() const
{
    KArrayTemplate<const KNyxPlugin*> plugins;
    ForEachPlugin([&](KNyxPlugin& plugin) { plugins.Add(&plugin); });
    return plugins;
}

int KNyxSdkManager::GetPluginCount() const
{
    int count = 0;
    ForEachPlugin([&](KNyxPlugin&) { ++count; });
    return count;
}

KNyxPlugin* KNyxSdkManager::FindPlugin(const char* name, const char* version) const
{
    KNyxPlugin* found = nullptr;
    ForEachPlugin([&](KNyxPlugin& plugin) {
        if (!found && plugin.GetDefinition().mName == name && plugin.GetDefinition().mVersion == version)
            found = &plugin;
    });
    return found;
}

} // namespace nyxsdk_cm_infra
