#pragma once

#include "nyxfilesdk/nyxioplugins/common/text_formats.h"

namespace nyxsdk_cm_infra
{

/// Adds what an OBJ file holds to a scene: a node with a mesh for each group of faces, one with a NURBS for
/// each rational B-spline surface, and the materials of the file's libraries.
class NYXSDK_API KNyxReaderObj : public KTextFormatReader
{
public:
    using KTextFormatReader::KTextFormatReader;

private:
    bool LoadScene(KNyxScene& scene) override;
};

} // namespace nyxsdk_cm_infra
