#pragma once

#include "nyxfilesdk/assets/asset_conversion.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;

/// Carries the host's asset library through one write or read of a version-7 file. In the file, proxies stand
/// for the objects that are assets, and a references object holds the image of the library. Without an
/// installed library manager nothing happens.
class KNyx7AssetContext
{
public:
    explicit KNyx7AssetContext(KNyxSdkManager& manager) : mManager(manager) {}
    ~KNyx7AssetContext() { RestoreAssetReferences(); }

    /// Puts the proxies in, and tells nobody. False when the asset library throws.
    bool ExportAssetReferences(KNyxDocument& document);
    void RestoreAssetReferences();

    /// False when the library does not load or a proxy stays. Then the references objects stay too.
    bool ImportAssetReferences(KNyxDocument& document, const KString& baseFolder);

private:
    /// A link that a proxy has taken over, and the place that it had among those of its source.
    struct KLentLink
    {
        KNyxConnectionPoint* source;
        KNyxConnectionPoint* proxy;
        int place;
    };
    /// Each object that leaves the file, with its proxy.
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
    std::vector<KLentLink> mLentLinks;
    std::vector<std::pair<KNyxConnectionPoint*, KNyxConnectionPoint*>> mAddedLinks; // source, destination
};

} // namespace nyxsdk_cm_infra
