#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"

namespace nyxsdk_cm_infra
{

/// Adds the polyface meshes and 3-D faces of a DXF drawing in the text form to a scene: a node for each
/// layer, for each entity or for all of them, and one for each instance of a block.
class KNyxReaderDxf : public KNyxReader
{
public:
    using KNyxReader::KNyxReader;

    using KNyxReader::FileOpen;
    bool FileOpen(const char* name) override;
    bool FileClose() override { return mLines.Close(); }
    bool IsFileOpen() override { return mLines.IsOpen(); }
    /// Null: the options stand in the IO settings.
    KNyxStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;

private:
    bool LoadScene(KNyxScene& scene);
    bool Fail(EError error);

    KLineReader mLines;
};

} // namespace nyxsdk_cm_infra
