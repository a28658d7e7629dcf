#pragma once

#include "nyxfilesdk/math/value_templates.h"
#include "nyxfilesdk/nyxioplugins/common/text_formats.h"

namespace nyxsdk_cm_infra
{

/// Adds the polyface meshes and 3-D faces of a DXF drawing in the text form to a scene: a node for each
/// layer, for each entity or for all of them, and one for each instance of a block. An empty scene takes over
/// the axes of the drawing: z is up. A scene that has nodes keeps its axes, and the drawing stands as they
/// do.
class NYXSDK_API KNyxReaderDxf : public KTextFormatReader
{
public:
    using KTextFormatReader::KTextFormatReader;

    /// Leaves the colour as it is for an index outside the palette, which is 1 to 255.
    static void TranslateColor(int index, nyxVectorTemplate3<double>& color);

private:
    bool LoadScene(KNyxScene& scene) override;
};

} // namespace nyxsdk_cm_infra
