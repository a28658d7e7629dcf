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
    enum EFileMode { eText, eBinary, eEncrypted };

    KNyxWriterNyx7(KNyxSdkManager& manager, int pluginId, EFileMode mode);
    ~KNyxWriterNyx7() override;

    bool FileCreate(const char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }
    /// Also sets the switches that such files are written with.
    KNyxStreamOptions* GetWriteOptions() override;
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

private:
    bool Fail(EError error);
    bool FailAsFile();
    bool UseOptions(KNyxStreamOptions* options);
    bool WriteHeader(KNyxDocument& document);
    bool WriteSections(KNyxDocument& document);

    std::unique_ptr<KNyx> mFile;
    EFileMode mMode;
};

} // namespace nyxsdk_cm_infra
