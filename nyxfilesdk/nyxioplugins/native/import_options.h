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
/// and whether it has a password go into the settings. The summary of the file tells all this. Without one
/// the answer is false, unless the main section, or the one that is open, may be parsed instead.
bool FillReadOptions(KRecordReader& in, KNyxStreamOptionsNyxReader& options, bool mayParse);
/// Gives the summary of a file without an open section the scene information and the takes of the options, as
/// far as it has takes. A file without a summary gets one. False when the file takes no new one.
bool ReplaceSummary(KRecordReader& in, const KNyxStreamOptionsNyxReader& options);

} // namespace nyxsdk_cm_infra
