#pragma once

#include "nyxfilesdk/nyxioplugins/native/native_writer.h"

namespace nyxsdk_cm_infra
{

/// Writes any document as a native file of version 6, for the programs that the export version names.
class KNyxWriterNyx6 : public KNativeWriter
{
public:
    KNyxWriterNyx6(KNyxSdkManager& manager, KNyxExporter& exporter, ESubFormat subFormat, int pluginId)
        : KNativeWriter(manager, &exporter, eVersion6, subFormat, pluginId)
    {}

    void PluginWriteParameters(KNyxObject& parameters) override;

private:
    void WriteContent(KRecordWriter& out, KPreparedDocument& prepared) override;

    KRecordWriter* mOut = nullptr; // while plug-ins are written
};

} // namespace nyxsdk_cm_infra
