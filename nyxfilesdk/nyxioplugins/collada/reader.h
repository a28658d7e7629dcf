#pragma once

#include "nyxfilesdk/io/reader.h"

namespace nyxsdk_cm_infra
{

/// Reads COLLADA 1.4 files into scenes. The message tells what it leaves out, and why it fails; so does the
/// manager's user notification, if there is one.
/// - A texture shows the set of coordinates that has its name, or else the first. It gets the name that the
///   first mesh has for a set at that place; on others the set that the instance binds gets this name.
/// - A time that lies on a frame of a usual rate, as near as six digits can tell, is that frame.
/// - Pivots are known by their sids.
/// - A mesh that many nodes show becomes one for each, so that a program can change one without the others.
/// - The scene gets the axes and the unit of the file. What it holds already is converted.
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
