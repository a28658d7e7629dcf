#pragma once

#include "nyxfilesdk/assets/asset_conversion.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;

/// Writes assets, the objects of the host's asset library, into a file of version 7, and reads them. The file
/// has a proxy for each asset, and a references object with the image of the library.
///
/// For the time of a write, each proxy takes over the links from its asset to other objects, and gets a copy
/// of those from other objects to its asset. RestoreAssetReferences gives the first back and removes the
/// copies. After a read, each asset takes over the links of its proxy for good.
///
/// Without an installed library manager nothing happens.
class KNyx7AssetContext
{
public:
    explicit KNyx7AssetContext(KNyxSdkManager& manager) : mManager(manager) {}
    ~KNyx7AssetContext() { RestoreAssetReferences(); }

    /// Puts the proxies in. No object is told of changed links. False if the asset library throws.
    bool ExportAssetReferences(KNyxDocument& document);
    void RestoreAssetReferences();

    /// False if the library doesn't load, or has no object for a proxy. Then the references objects stay.
    bool ImportAssetReferences(KNyxDocument& document, const KString& baseFolder);

private:
    /// A link that a proxy has taken over from its object, and its index there.
    struct KMovedLink
    {
        KNyxConnectionPoint* object;
        KNyxConnectionPoint* proxy;
        int index;
    };
    /// The objects that are assets, each with its proxy.
    using KProxies = std::vector<std::pair<KNyxObject*, KNyxObject*>>;

    void Export(KNyxDocument& document, assets::IAssetLibraryManager& libraries);
    KNyxObject* MakeObject(const kNyxClassId& classId, const KString& name, const char* property,
                           const KNyxDataType& type, const auto& value);
    void Swap(const KProxies& proxies);
    void AddLink(const KNyxProperty& source, const KNyxProperty& destination, kNyxConnectionType type = 0);

    bool Import(const std::vector<KNyxObject*>& proxies, assets::IAssetLibraryManager& libraries,
                const nyxBlob& image, const KString& baseFolder);

    KNyxSdkManager& mManager;
    KAssetConverter mConverter;
    std::vector<KNyxObject*> mTemporaryObjects;
    std::vector<KMovedLink> mMovedLinks;
    std::vector<std::pair<KNyxConnectionPoint*, KNyxConnectionPoint*>> mAddedLinks; // source, destination
};

} // namespace nyxsdk_cm_infra
