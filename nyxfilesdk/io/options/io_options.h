#pragma once

namespace nyxsdk_cm_infra
{

class KNyxIOSettings;

// Each adds options to the settings: all with their defaults, also where they exist already.

/// What all formats share. It comes first: without it the others add nothing.
void AddCommonOptions(KNyxIOSettings& settings, bool isImport);
/// What hosts' motion formats share.
void AddMotionOptions(KNyxIOSettings& settings, bool isImport);

// The formats that come with the library. The native ones are left as they are when they exist.
void AddNativeReaderOptions(KNyxIOSettings& settings);
void AddNativeWriterOptions(KNyxIOSettings& settings);
void AddColladaWriterOptions(KNyxIOSettings& settings);
void AddVtsReaderOptions(KNyxIOSettings& settings);
void AddVtsWriterOptions(KNyxIOSettings& settings);
void AddObjReaderOptions(KNyxIOSettings& settings);
void AddObjWriterOptions(KNyxIOSettings& settings);
void AddDxfReaderOptions(KNyxIOSettings& settings);
void AddDxfWriterOptions(KNyxIOSettings& settings);

/// The versions that the native format of version 6 is written for, the newest first, then null.
extern const char* const kNyx6Versions[];

} // namespace nyxsdk_cm_infra
