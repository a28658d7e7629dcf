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

/// The node that turns what was read into the axes of the drawing, and by how many degrees about x.
constexpr const char* kDxfReferenceNode = "Nyx_Root";
constexpr double kDxfReferenceTurn = 90;

} // namespace nyxsdk_cm_infra
