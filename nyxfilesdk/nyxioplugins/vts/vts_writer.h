#pragma once

#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KFCurve;
class KNyxCamera;
class KNyxLight;
class KNyxMesh;

namespace vts
{
struct KExport;
}

/// Writes scenes as VTS files, with the current take sampled at 30 frames a second and copies of the pictures
/// beside the file. The target of a light or camera is the node that the scene calls its target. The scene
/// stays as it is, and so does an old file until the new one is whole. The options stand in the IO settings;
/// the message tells what had to change. One thread at a time reads or writes VTS.
class NYXSDK_API KNyxWriterVTS : public KNyxWriter
{
public:
    KNyxWriterVTS(KNyxSdkManager& manager, int pluginId);
    ~KNyxWriterVTS() override;

    using KNyxWriter::FileCreate;
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }
    KNyxStreamOptions* GetWriteOptions() override { return nullptr; }
    /// Closes the file.
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    /// For hosts: makes names unique and moves textures into layers, for good. Write needs neither.
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

    // The steps of Write
    bool InitWrite();
    /// With all nodes below it.
    void ExportNyxNode(KNyxNode* node);
    bool CleanupWrite();

    // The records belong to the caller. Null where there is nothing to write, or it does not fit.
    meshvts* ConvMeshNYtoVTS(KNyxMesh* mesh, KNyxVector4 t, KNyxVector4 r, KNyxVector4 s, const char* name);
    /// The indices are those of the node's materials and of the first layer's diffuse textures.
    materialvts* ConvMaterialNYtoVTS(KNyxMesh* mesh, int material, int firstTexture, int secondTexture);
    lightvts* ConvOmnilightNYtoVTS(KNyxLight* light, KNyxVector4 t, const char* name);
    lightvts* ConvSpotlightNYtoVTS(KNyxLight* light, KNyxVector4 t, KNyxVector4 r, const char* name);
    cameravts* ConvCameraNYtoVTS(KNyxCamera* camera, KNyxVector4 t, const char* name);
    kfmeshvts* ConvMeshNodeNYtoVTS(KNyxNode* node);
    kfomnivts* ConvOmnilightNodeNYtoVTS(KNyxNode* node);
    kfspotvts* ConvSpotlightNodeNYtoVTS(KNyxNode* node);
    kfcameravts* ConvCameraNodeNYtoVTS(KNyxNode* node);

    // From the axes of the scene to those of the file, into three numbers
    void ConvTNYtoVTS(double* out, KNyxVector4 t);
    void ConvRNYtoVTS(double* out, KNyxVector4 r);
    void ConvSNYtoVTS(double* out, KNyxVector4 s);

    // Each samples its curves at the frames from 0.
    bool CreateVTSTransDataFromTCB(keyheadervts* keys, pointvts* values, KFCurve* x, KFCurve* y, KFCurve* z,
                                   uint32_t count);
    bool CreateVTSRotDataFromTCB(keyheadervts* keys, kfrotkeyvts* values, KFCurve* x, KFCurve* y, KFCurve* z,
                                 uint32_t count);
    bool CreateVTSScaleDataFromTCB(keyheadervts* keys, pointvts* values, KFCurve* x, KFCurve* y, KFCurve* z,
                                   uint32_t count);
    bool CreateVTSColorDataFromTCB(keyheadervts* keys, fcolorvts* values, KFCurve* r, KFCurve* g, KFCurve* b,
                                   uint32_t count);
    bool CreateVTSScalarDataFromTCB(keyheadervts* keys, float* values, KFCurve* curve, uint32_t count);

    /// A copy on the mesh's node, in which each corner has a control point of its own.
    KNyxMesh* VertexToPoint(KNyxMesh* mesh);
    /// True when the picture lies beside the file afterwards.
    bool CopyTextureFile(const char* path);
    static void ShortenTextureFileName(KString* name);

    // For hosts: the file holds meshes without deformation.
    void ComputeShapeDeformation(KNyxNode* node, KNyxMesh* mesh, KNyxVector4* points);
    void ComputeLinkDeformation(KNyxXMatrix& global, KNyxMesh* mesh, KNyxVector4* points);
    void MatrixScale(KNyxXMatrix& matrix, double factor);
    void MatrixAddToDiagonal(KNyxXMatrix& matrix, double value);
    void MatrixAdd(KNyxXMatrix& destination, KNyxXMatrix& source);
    // From translation, rotation and scaling alone: without pivots, rotation order and limits
    KNyxXMatrix GetLocalPosition(KNyxNode* node);
    KNyxXMatrix GetGlobalPosition(KNyxNode* node);

private:
    bool WriteScene(KNyxScene& scene);
    /// False, with an error, when a step has failed.
    bool Check();

    filevts* mFile = nullptr;
    std::unique_ptr<vts::KExport> mExport;
};

} // namespace nyxsdk_cm_infra
