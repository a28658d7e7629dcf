#include "nyxfilesdk/math/exact_angles.h"

namespace nyxsdk_cm_infra
{

KNyxVector4 GetExactR(const KNyxXMatrix& matrix)
{
    constexpr double kRounding = 1e-6; // of a quarter turn in single precision
    KNyxVector4 angles = matrix.GetR();
    KNyxXMatrix m;
    KgeMatrixDivideRows(m, matrix, matrix.GetS());
    const double cosine = std::hypot(m[0][0], m[0][1]);
    if (std::fabs(angles[1]) == 90 && cosine > kRounding) {
        // So near to it the angle about X is rough. That about Z makes up for it.
        double cosX;
        angles[0] = Atan2Deg(m[1][2], m[2][2]);
        const double sinX = SinCosDeg(angles[0], cosX);
        angles[1] = Atan2Deg(-m[0][2], cosine);
        angles[2] = Atan2Deg(sinX * m[2][0] - cosX * m[1][0], cosX * m[1][1] - sinX * m[2][1]);
    }
    return angles;
}

} // namespace nyxsdk_cm_infra
