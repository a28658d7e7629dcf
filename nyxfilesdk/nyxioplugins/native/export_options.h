#pragma once

#include "nyxfilesdk/base/containers/ordered_map.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/nyxioplugins/native/content_options.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxIOSettings;

/// What a native file is written with.
struct KExportOptions : KContentOptions
{
    /// As the settings are now.
    KExportOptions();

    bool embedsMedia;
    KSet2<KString> skippedProperties; // whose files are not embedded
    bool collapsesExternals;          // writes what lies in other documents with the scene
    KString password;                 // empty for none
};

/// Where the settings keep an option for writing native files.
KString GetExportOptionPath(const char* name);
/// Sets the names of the properties whose files are not embedded.
void SetSkippedProperties(KNyxIOSettings& settings, const std::vector<KString>& names = {
                                                        "thumbnail", "DescAbsoluteURL", "DescRelativeURL"});

} // namespace nyxsdk_cm_infra
