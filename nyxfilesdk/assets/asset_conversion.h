#pragma once

#include "nyxfilesdk/assets/asset_interfaces.h"

#include <map>
#include <memory>
#include <set>
#include <vector>

namespace nyxsdk_cm_infra
{

namespace assets = halvoran::platform::assets;

class KNyxObject;
class KNyxSdkManager;

struct KReleaser
{
    void operator()(auto* handle) const { handle->Release(); }
};
template <class T>
using KReleased = std::unique_ptr<T, KReleaser>;

/// Turns objects into assets and back, each once and with all that is connected into its properties.
class KAssetConverter
{
public:
    /// Treats the object as if it were no asset.
    void LeaveOut(KNyxObject& object) { mAssets[&object] = nullptr; }
    /// Null without a "BaseSchema" that the library knows. The handle stays the converter's.
    assets::IAssetInstance* GetAssetForObject(KNyxObject& object, assets::IAssetLibraryManager& library);
    /// Null when there is no class for the asset, which must be held.
    KNyxObject* CreateObjectFromAsset(assets::IAssetInstance& asset, KNyxSdkManager& manager);
    /// Rewrites the URIs that lead into the library's file, also in the assets connected to this one.
    void ResolveAssetUris(assets::IAssetInstance& asset, assets::IAssetLibraryHandle& file,
                          const KString& baseFolder);

    /// Keeps a handle, which may be null, until the converter ends.
    assets::IAssetInstance* Hold(assets::IAssetInstance* asset);
    const std::vector<KNyxObject*>& GetObjectsMade() const { return mObjectsMade; }

private:
    std::vector<KReleased<assets::IAssetInstance>> mHandles;
    std::map<KNyxObject*, assets::IAssetInstance*> mAssets;
    std::map<assets::IAssetInstance*, KNyxObject*> mObjects;
    std::vector<KNyxObject*> mObjectsMade;
    std::set<assets::IAssetInstance*> mResolvedAssets;
    std::map<KString, KString> mResolvedUris;
};

} // namespace nyxsdk_cm_infra
