#pragma once

#include "nyxfilesdk/nyxioplugins/native/native_reader.h"

namespace nyxsdk_cm_infra
{

/// Reads native files of version 6 into any document.
class KNyxReaderNyx6 : public KNativeReader
{
public:
    using KNativeReader::KNativeReader;

    void PluginReadParameters(KNyxObject& parameters) override;

private:
    ELayout GetLayout(KNyx&) const override { return eVersion6; }
    bool ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options) override;

    KRecordReader* mIn = nullptr; // while a plug-in is read
};

} // namespace nyxsdk_cm_infra
