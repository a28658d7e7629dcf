#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/nyxioplugins/native/content_options.h"

namespace nyxsdk_cm_infra
{

class KNyxStreamOptionsNyxReader;
class KRecordReader;

/// What a native file is read with.
struct KImportOptions : KContentOptions
{
    /// As the settings are now.
    KImportOptions();

    bool mergesLayers; // of takes, and their time warps
};

/// Where the settings keep an option for reading native files.
KString GetImportOptionPath(const char* name);

/// The take that is to be current: that of the file, unless the host has set another one since.
KString GetCurrentTake(const KNyxStreamOptionsNyxReader& options);

/// Finds out what a file holds without reading it: its takes go into the options; counts, the current take
/// and whether it has a password go into the settings. All this stands in the summary of the file. Where that
/// is missing, the open section or else the main one is parsed, if mayParse allows it. False without either.
bool FillReadOptions(KRecordReader& in, KNyxStreamOptionsNyxReader& options, bool mayParse);
/// Puts the scene information and the takes of the options into the summary of the file, which has no open
/// section and keeps its count of takes. A file without a summary gets one. False when it takes none.
bool ReplaceSummary(KRecordReader& in, const KNyxStreamOptionsNyxReader& options);

} // namespace nyxsdk_cm_infra
