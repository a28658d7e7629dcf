#include "nyxfilesdk/nyxioplugins/native/nyx7_reader.h"

#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/native/reading/section_reader.h"

namespace nyxsdk_cm_infra
{

KNyxReader* CreateReaderNyx7(KNyxSdkManager& manager, KNyxImporter& importer, int, int pluginId)
{
    return new KNyxReaderNyx7(manager, importer, pluginId);
}

bool KNyxReaderNyx7::ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader&) { return ReadSections(in); }

} // namespace nyxsdk_cm_infra
