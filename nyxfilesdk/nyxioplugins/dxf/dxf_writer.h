#pragma once

#include "nyxfilesdk/math/value_templates.h"
#include "nyxfilesdk/nyxioplugins/common/text_formats.h"

namespace nyxsdk_cm_infra
{

/// Writes each mesh and surface of a scene as a layer and a polyface mesh of a DXF drawing, in its place in
/// the world. Scenes have z up, as drawings do, or else y, which becomes their z. The scene stays as it is.
class NYXSDK_API KNyxWriterDxf : public KTextFormatWriter
{
public:
    using KTextFormatWriter::KTextFormatWriter;

    /// The index of a colour of the palette that is near.
    static int GetACIFromColor(const nyxVectorTemplate3<double>& color);
    bool PreprocessScene(KNyxScene& scene) override;

private:
    bool WriteNodes(KNyxNode& root) override;
};

} // namespace nyxsdk_cm_infra
