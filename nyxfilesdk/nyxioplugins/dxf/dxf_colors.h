#pragma once

#include "nyxfilesdk/math/value_templates.h"

// The palette of DXF: nine named colours, 24 hues in five brightnesses, each full and pale, and six greys.
// KNyxReaderDxf and KNyxWriterDxf translate its indices.

namespace nyxsdk_cm_infra
{

using KDxfColor = nyxVectorTemplate3<double>;

constexpr int kDxfPaletteSize = 256;
constexpr bool IsInDxfPalette(int index) { return index > 0 && index < kDxfPaletteSize; }

} // namespace nyxsdk_cm_infra
