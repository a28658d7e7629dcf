#pragma once

#include "nyxfilesdk/math/matrix.h"

namespace nyxsdk_cm_infra
{

/// The angles that make the rotation of a matrix again, also for keys of a motion. The matrix's own function
/// sets an angle about Y within 0.08 degrees of 90 to just that: a slow turn would stop there.
KNyxVector4 GetExactR(const KNyxXMatrix& matrix);

} // namespace nyxsdk_cm_infra
