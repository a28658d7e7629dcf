#pragma once

#include "nyxfilesdk/nyxioplugins/common/text_formats.h"

namespace nyxsdk_cm_infra
{

/// Adds the polyface meshes and 3-D faces of a DXF drawing in the text form to a scene: a node for each
/// layer, for each entity or for all of them, and one for each instance of a block.
class KNyxReaderDxf : public KTextFormatReader
{
public:
    using KTextFormatReader::KTextFormatReader;

private:
    bool LoadScene(KNyxScene& scene) override;
};

} // namespace nyxsdk_cm_infra
