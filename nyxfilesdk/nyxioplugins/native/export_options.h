#pragma once

#include "nyxfilesdk/base/containers/ordered_map.h"
#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

class KNyxIOSettings;
// The IO settings that native files are written with, by their names in the group of the format.

KString GetExportOptionPath(const char* name);
/// True when the settings lack the switch.
bool IsExportOptionOn(const char* name);
/// Sets the names of the properties whose files are never embedded.
void SetSkippedProperties(KNyxIOSettings& settings);
bool IsEmbeddingOn();
/// The names of properties whose files are not embedded.
KSet2<KString> GetSkippedProperties();
/// The password to protect files with; empty for none.
KString GetExportPassword();

} // namespace nyxsdk_cm_infra
