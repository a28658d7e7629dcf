#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxCamera;
class KNyxLight;
class KNyxMesh;

namespace vts
{
struct KImport;
}

/// Reads VTS files into scenes. The options stand in the IO settings, and the message tells what is left out.
/// The option "Filter" thins out keys: curves keep to a ten-thousandth of the widest channel.
/// The toolkit's state is that of the process: one thread at a time reads or writes VTS.
class NYXSDK_API KNyxReaderVTS : public KNyxReader
{
public:
    KNyxReaderVTS(KNyxSdkManager& manager, int pluginId);
    ~KNyxReaderVTS() override;

    using KNyxReader::FileOpen;
    bool FileOpen(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }
    KNyxStreamOptions* GetReadOptions(bool) override { return nullptr; }
    /// Closes the file.
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;

    // The steps of Read
    virtual bool ImportScene(KNyxScene& scene);
    virtual bool ImportAllObjects();
    bool ImportMaterials();
    bool CreateVTSNodeToKModelLookup();
    bool ImportMeshHierarchy(KNyxScene& scene);
    bool ImportOmnilightHierarchy(KNyxScene& scene);
    bool ImportSpotlightHierarchy(KNyxScene& scene);
    bool ImportCameraHierarchy(KNyxScene& scene);
    bool ImportMeshAnim();
    bool ImportOmnilightAnim();
    bool ImportSpotlightAnim();
    bool ImportCameraAnim();
    bool CleanupRead();

    /// The mesh stays empty when the record names a vertex or a face that it lacks.
    bool ConvertMeshVTStoNY(meshvts* record, KNyxMesh* mesh);
    bool ConvertOmnilightVTStoNY(lightvts* record, KNyxLight* light);
    bool ConvertSpotlightVTStoNY(lightvts* record, KNyxLight* light);
    bool ConvertCameraVTStoNY(cameravts* record, KNyxCamera* camera);
    /// Puts the node under the manager's first node of that name.
    bool UniteWithParent(KNyxNode* node, const KString& parentName);

    // A track gives its property the first value, and curves in the current take.
    bool CreateTransDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                    const pointvts* values);
    bool CreateRotDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                  const kfrotkeyvts* values);
    bool CreateScaleDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                    const pointvts* values);
    bool CreateColorDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                    const fcolorvts* values);
    bool CreateScalarDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                     const float* values);
    bool CreateFOVDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                  const float* values);
    bool CreateRollDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                   const float* values);

private:
    bool ReadScene(KNyxScene& scene);

    filevts* mFile = nullptr;
    std::unique_ptr<vts::KImport> mImport;
};

} // namespace nyxsdk_cm_infra
