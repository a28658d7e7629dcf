#pragma once

#include "nyxfilesdk/nyxioplugins/native/native_reader.h"

namespace nyxsdk_cm_infra
{

/// Reads native files of version 7 into any document.
class KNyxReaderNyx7 : public KNativeReader
{
public:
    using KNativeReader::KNativeReader;

private:
    ELayout GetLayout(KNyx&) const override { return eVersion7; }
    bool ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options) override;
};

} // namespace nyxsdk_cm_infra
