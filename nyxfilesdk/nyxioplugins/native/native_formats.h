#pragma once

namespace nyxsdk_cm_infra
{

class KNyxExporter;
class KNyxImporter;
class KNyxReader;
class KNyxSdkManager;
class KNyxWriter;

// How the registry of formats makes the readers and the writers of the native format.

KNyxReader* CreateReaderNyx5(KNyxSdkManager& manager, KNyxImporter& importer, int subId, int pluginId);
KNyxReader* CreateReaderNyx6(KNyxSdkManager& manager, KNyxImporter& importer, int subId, int pluginId);
KNyxReader* CreateReaderNyx7(KNyxSdkManager& manager, KNyxImporter& importer, int subId, int pluginId);
// These write a binary file for subId 0, a text file for 1 and an encrypted one for 2. Null for others.
KNyxWriter* CreateWriterNyx6(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId);
KNyxWriter* CreateWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId);

} // namespace nyxsdk_cm_infra
