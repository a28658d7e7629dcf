#pragma once

#include "nyxfilesdk/io/reader.h"

namespace nyxsdk_cm_infra
{

/// Reads COLLADA 1.4 files into scenes. The message tells what it leaves out, and why it fails; so does the
/// manager's user notification, if there is one.
class NYXSDK_API KNyxReaderCollada : public KNyxReader
{
public:
    KNyxReaderCollada(KNyxSdkManager& manager, int pluginId) : KNyxReader(manager, pluginId) {}

    using KNyxReader::FileOpen;
    bool FileOpen(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return !mFileName.IsEmpty(); }

    /// The format has no options.
    KNyxStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;

    // Each adds a line to the message, and a detail to the notification's entry for reading and writing.
    void AddNotificationError(KString message);
    void AddNotificationWarning(KString message);

private:
    KString mFileName; // empty while closed
};

} // namespace nyxsdk_cm_infra
