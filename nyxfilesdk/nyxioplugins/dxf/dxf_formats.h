#pragma once

namespace nyxsdk_cm_infra
{

class KNyxExporter;
class KNyxImporter;
class KNyxReader;
class KNyxScene;
class KNyxSdkManager;
class KNyxWriter;

// How the registry of formats makes the reader and the writer of DXF files.

KNyxReader* CreateReaderDxf(KNyxSdkManager& manager, KNyxImporter& importer, int subId, int pluginId);
KNyxWriter* CreateWriterDxf(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId);

/// Whether a scene has the axes of drawings: z points up, and they are right-handed.
bool HasDxfAxes(const KNyxScene& scene);

} // namespace nyxsdk_cm_infra
