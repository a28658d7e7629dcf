#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"

namespace nyxsdk_cm_infra
{

/// Media that the document misses come back out of the files that hold them, into their media folders, and
/// its objects name them there. Returns those that are still missing: see FindMediaInFiles.
KMediaInFiles UnpackMissingMedia(KNyxDocument& document, bool isEmbedding);

} // namespace nyxsdk_cm_infra
