#pragma once

#include "nyxfilesdk/nyxioplugins/native/native_writer.h"

namespace nyxsdk_cm_infra
{

/// Writes a scene in the early layout of version 5. No format of the registry leads here: exporters use it
/// for a field file that the host holds open, and hosts themselves for a file of its own.
///
/// For the export version "NYX53_QZ55" it writes a copy of the scene, with pivots baked into the motion and
/// NURBS surfaces of the older class.
class NYXSDK_API KNyxWriterNyx : public KNativeWriter
{
public:
    /// The header of a file comes from the exporter, which may be null.
    KNyxWriterNyx(KNyxSdkManager& manager, KNyxExporter* exporter, int pluginId);
    ~KNyxWriterNyx() override;

    enum EFileMode : int { eModeText, eModeBinary, eModeEncrypted };
    /// For the next file. At first it is binary.
    void SetFileMode(int mode);

    using KNativeWriter::GetWriteOptions;
    KNyxStreamOptions* GetWriteOptions(KNyx*) { return GetWriteOptions(); }
    using KNativeWriter::FileCreate;
    bool FileCreate(char* name) override;
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    /// Into the open block of the file, without header and summary, or for null into the writer's own. Unless
    /// the file is marked with SetIsBeforeVersion6, models have blocks with their properties.
    bool Write(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file);
    /// The record of a video input without a picture, into the open block. No scene has one.
    static void WriteLiveVideo(KNyx& file);

    bool PreprocessScene(KNyxScene&) override { return false; }
    bool PostprocessScene(KNyxScene&) override { return IsForOldest(); }

private:
    bool WriteToFieldFile(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file,
                          KPreparedDocument* prepared = nullptr) override;
    void WriteContent(KRecordWriter& out, KPreparedDocument& prepared) override;

    bool IsForOldest() const { return mExportVersion == "NYX53_QZ55"; }

    /// Hosts call the writer without an exporter, which would see to a lack of memory.
    template <class Work>
    bool Run(Work work);
};

} // namespace nyxsdk_cm_infra
