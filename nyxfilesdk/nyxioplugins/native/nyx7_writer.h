#pragma once

#include "nyxfilesdk/nyxioplugins/native/native_writer.h"

namespace nyxsdk_cm_infra
{

/// Writes any document as a native file of version 7.
class KNyxWriterNyx7 : public KNativeWriter
{
public:
    KNyxWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, ESubFormat subFormat, int pluginId)
        : KNativeWriter(manager, &exporter, eVersion7, subFormat, pluginId)
    {}
    KNyxWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, int pluginId)
        : KNyxWriterNyx7(manager, exporter, eBinary, pluginId)
    {}

    /// Also sets the switches that such files are written with.
    KNyxStreamOptions* GetWriteOptions() override;

private:
    void WriteHeader(KRecordWriter& out) override;
    void WriteContent(KRecordWriter& out, KPreparedDocument& prepared) override;
};

} // namespace nyxsdk_cm_infra
