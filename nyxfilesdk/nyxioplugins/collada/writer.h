#pragma once

#include "nyxfilesdk/io/writer.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KTextWriter;

/// Writes scenes as COLLADA 1.4 files, with the animation of the current take. The scene stays as it is, and
/// so does an old file until the new one is whole. The message tells what the file lacks; so does the
/// manager's user notification, if there is one.
class NYXSDK_API KNyxWriterCollada : public KNyxWriter
{
public:
    KNyxWriterCollada(KNyxSdkManager& manager, int pluginId);
    ~KNyxWriterCollada() override;

    using KNyxWriter::FileCreate;
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }

    /// The options stand in the settings, under "Export|AdvOptGrp|Collada".
    KNyxStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    bool PreprocessScene(KNyxScene&) override { return true; }
    bool PostprocessScene(KNyxScene&) override { return false; }

    // Each adds a line to the message, and a detail to the notification's entry for reading and writing.
    void AddNotificationError(KString message);
    void AddNotificationWarning(KString message);

private:
    std::unique_ptr<KTextWriter> mFile;
};

} // namespace nyxsdk_cm_infra
