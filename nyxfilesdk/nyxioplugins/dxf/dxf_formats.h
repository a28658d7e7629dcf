#pragma once

namespace nyxsdk_cm_infra
{

class KNyxExporter;
class KNyxImporter;
class KNyxReader;
class KNyxSdkManager;
class KNyxWriter;

// How the registry of formats makes the reader and the writer of DXF files.

KNyxReader* CreateReaderDxf(KNyxSdkManager& manager, KNyxImporter& importer, int subId, int pluginId);
KNyxWriter* CreateWriterDxf(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId);

} // namespace nyxsdk_cm_infra
