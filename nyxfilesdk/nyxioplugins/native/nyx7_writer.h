#pragma once

#include "nyxfilesdk/io/writer.h"

#include <memory>

namespace nyxsdk_cm_infra
{

/// Writes any document as a native file of version 7. The new file takes the place of an older one of that
/// name when it is complete.
class KNyxWriterNyx7 : public KNyxWriter
{
public:
    enum ESubFormat { eBinary, eText, eEncrypted };

    KNyxWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, ESubFormat subFormat, int pluginId);
    KNyxWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, int pluginId)
        : KNyxWriterNyx7(manager, exporter, eBinary, pluginId)
    {}
    ~KNyxWriterNyx7() override;

    bool FileCreate(const char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }
    /// Also sets the switches that such files are written with.
    KNyxStreamOptions* GetWriteOptions() override;
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

    /// As GetWriteOptions, but leaves the switches alone.
    virtual KNyxStreamOptions* CreateWriteOptions();
    /// The file alone, without events and without the preparation of a scene. A field file of the caller gets
    /// the records of the main section, which stays open; null stands for the writer's own.
    virtual bool WriteToFieldFile(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file);

private:
    bool Fail(EError error);
    bool FailAs(const KNyx& file);
    bool WriteHeader(KNyx& file, KNyxDocument& document);
    bool CompleteFile(KNyxDocument& document);

    std::unique_ptr<KNyx> mFile;
    ESubFormat mSubFormat;
};

} // namespace nyxsdk_cm_infra
