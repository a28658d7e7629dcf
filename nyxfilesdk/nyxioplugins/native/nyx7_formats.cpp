/*
 * Supplies a factory for version 7 readers that returns null.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx7_formats.h"

namespace nyxsdk_cm_infra
{

KNyxReader* CreateReaderNyx7(KNyxSdkManager&, KNyxImporter&, int, int) { return nullptr; }

} // namespace nyxsdk_cm_infra
