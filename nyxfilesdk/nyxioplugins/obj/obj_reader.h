#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"

namespace nyxsdk_cm_infra
{

/// Adds what an OBJ file holds to a scene: a node with a mesh for each group of faces, one with a NURBS for
/// each rational B-spline surface, and the materials of the file's libraries.
class KNyxReaderObj : public KNyxReader
{
public:
    using KNyxReader::KNyxReader;

    using KNyxReader::FileOpen;
    bool FileOpen(const char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mLines.IsOpen(); }
    /// Null: the one option stands in the IO settings.
    KNyxStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;

private:
    bool LoadScene(KNyxScene& scene);
    bool Fail(EError error);

    KLineReader mLines;
    KString mFileName;
};

} // namespace nyxsdk_cm_infra
