#pragma once

#include "nyxfilesdk/math/matrix.h"

namespace nyxsdk_cm_infra
{

/// Whether a transform brings all points into one plane, so that nothing leads back.
bool Flattens(const KNyxXMatrix& matrix);
/// The inverse of a transform, however much it scales: the matrix's own function gives up below a scaling of
/// about 0.0005. The identity for one that flattens.
KNyxXMatrix InvertScaled(const KNyxXMatrix& matrix);

} // namespace nyxsdk_cm_infra
