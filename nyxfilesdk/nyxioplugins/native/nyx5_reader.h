#pragma once

#include "nyxfilesdk/nyxioplugins/native/native_reader.h"

namespace nyxsdk_cm_infra
{

/// Reads native files before version 6, in both their layouts, into a scene.
class KNyxReaderNyx : public KNativeReader
{
public:
    using KNativeReader::KNativeReader;

    using KNativeReader::Read;
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;
    /// Puts the takes and the scene information of the options into the summary of the file. False for a file
    /// without one, and once the scene is read.
    bool RewriteSummary(const KNyxStreamOptionsNyxReader& options);

private:
    ELayout GetLayout(KNyx& file) const override;
    bool ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options) override;
};

} // namespace nyxsdk_cm_infra
