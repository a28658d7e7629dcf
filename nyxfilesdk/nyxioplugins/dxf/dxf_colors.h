#pragma once

#include "nyxfilesdk/math/value_templates.h"

// The palette of DXF: nine named colours, 24 hues in five brightnesses, each full and pale, and six greys.

namespace nyxsdk_cm_infra
{

using KDxfColor = nyxVectorTemplate3<double>;

constexpr int kDxfPaletteSize = 256;
constexpr bool IsInDxfPalette(int index) { return index > 0 && index < kDxfPaletteSize; }

/// Leaves the colour as it is for an index outside the palette.
void TranslateColor(int index, KDxfColor& color);
/// The index of a colour that is near.
int GetACIFromColor(const KDxfColor& color);

} // namespace nyxsdk_cm_infra
