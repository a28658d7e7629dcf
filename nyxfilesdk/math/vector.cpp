/*
 * Converts rotations between directions, angles and quaternions through the Kge functions, adding
 * normalization, special cases and a change of units around them.
 */
#include "nyxfilesdk/math/vector.h"

namespace nyxsdk_cm_infra
{

void KNyxVector4::SetXYZ(const KNyxQuaternion& q) { KgeQuaternionToEulerXYZ(*this, q); }

bool KNyxVector4::AxisAlignmentInEulerAngle(const KNyxVector4& a, const KNyxVector4& b, const KNyxVector4& c,
                                            KNyxVector4& angles)
{
    constexpr double kTolerance = 0.001;
    KNyxVector4 from = b - a, to = c - a;
    from.Normalize();
    to.Normalize();
    // Unless b or c coincides with a, both have length 1 here, so the tolerance compares
    // directions alone.
    if (KgeVectorCompare(from, to, kTolerance) == 0) {
        KgeVectorSet(angles, 0, 0, 0);
    } else if (KgeVectorCompare(from, -to, kTolerance) == 0) {
        KgeVectorSet(angles, 180, 0, 0);
    } else {
        KNyxQuaternion rotation;
        rotation.GetKNyxQuaternionFromPositionToPosition(from, to);
        angles.SetXYZ(rotation);
    }
    return true;
}

void KNyxQuaternion::ComposeSphericalXYZ(const KNyxVector4& angles)
{
    KgeSphericalToQuaternion(*this, angles);
    Normalize();
}

KNyxVector4 KNyxQuaternion::DecomposeSphericalXYZ() const
{
    double rotation[12];
    KgeQuaternionToMatrix(rotation, *this);
    KNyxVector4 angles;
    KgeMatrixToSpherical(angles, rotation);
    // Degrees become radians, 90 to about 1.571, so the result can't go back into
    // ComposeSphericalXYZ as it is.
    return angles * kDegToRad;
}

} // namespace nyxsdk_cm_infra
