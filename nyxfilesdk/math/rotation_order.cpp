#include "nyxfilesdk/math/rotation_order.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Moves an angle by whole turns to within half a turn of the reference.
double ClosestAngle(double angle, double reference)
{
    double turns = (reference - angle) / 360;
    double whole = std::trunc(turns);
    if (std::fabs(turns - whole) > 0.5)
        whole += std::copysign(1, turns);
    return angle + 360 * whole;
}

/// Whether the axes follow each other as x, y, z do.
bool IsEvenPermutation(const int* axes) { return (axes[0] + 1) % 3 == axes[1]; }

double Distance2(const double* a, const double* b)
{
    double difference[3];
    KgeVectorSub(difference, a, b);
    return KgeVectorLength2(difference);
}

} // namespace

void KQZRotationOrder::V2M(KgeRMatrix& out, const KgeRVector& in) const
{
    if (mOrder == 0) {
        KgeEulerXYZToMatrix(out, in.x, in.y, in.z);
    } else if (mOrder == kSpheric) {
        KgeQuaternion q;
        KgeSphericalToQuaternion(q, in);
        KgeQuaternionToMatrix(out, q);
    } else {
        const int* axes = KgeRotationAxes(mOrder);
        KgeEulerToMatrix(out, in[axes[0]], in[axes[1]], in[axes[2]], mOrder);
    }
}

void KQZRotationOrder::M2V(KgeRVector& out, const KgeRMatrix& in) const
{
    if (mOrder == 0) {
        KgeMatrixToEulerXYZ(out, in);
    } else if (mOrder == kSpheric) {
        if (in[0] <= -0.9999999999)
            out = KgeRVector(180, 180, 180);
        else
            KgeMatrixToSpherical(out, in);
    } else {
        const int* axes = KgeRotationAxes(mOrder);
        KgeRVector angles;
        KgeMatrixToEuler(angles, in, mOrder);
        for (int i = 0; i < 3; ++i)
            out[axes[i]] = angles[i];
    }
}

bool KQZRotationOrder::V2VRef(KgeRVector& out, const KgeRVector& in, const KgeRVector& reference) const
{
    if (mOrder == kSpheric) {
        out = in;
        return false;
    }
    const int* axes = KgeRotationAxes(mOrder);
    if (mOrder % 2 != 1 || mOrder > kSpheric)
        return ClosestEulerRotation(out, in, reference, axes);

    // Where the last turn is about the first axis again, the middle angle acts like one a quarter turn away.
    KgeRVector shift;
    shift[axes[1]] = IsEvenPermutation(axes) ? -90 : 90;
    KgeRVector shiftedIn, shiftedReference;
    KgeVectorAdd(shiftedIn, in, shift);
    KgeVectorAdd(shiftedReference, reference, shift);
    bool isFlipped = ClosestEulerRotation(out, shiftedIn, shiftedReference, axes);
    KgeVectorSub(out, out, shift);
    return isFlipped;
}

bool ClosestEulerRotation(double* out, const double* in, const double* reference, const int* axes)
{
    const int a = axes[0], b = axes[1], c = axes[2];
    double plain[3], flipped[3];
    for (int axis = 0; axis < 3; ++axis) {
        plain[axis] = ClosestAngle(in[axis], reference[axis]);
        flipped[axis] = ClosestAngle(axis == b ? 180 - in[b] : in[axis] + 180, reference[axis]);
    }
    bool isFlipped = Distance2(reference, flipped) <= Distance2(reference, plain);
    double* closest = isFlipped ? flipped : plain;

    // At a gimbal lock only the difference or the sum of the outer angles matters: share what they lack.
    double middle = std::fmod(std::fmod(closest[b], 360) + 360, 360);
    bool isAt90 = std::fabs(middle - 90) <= 1e-6;
    if (isAt90 || std::fabs(middle - 270) <= 1e-6) {
        double sign = isAt90 == IsEvenPermutation(axes) ? 1 : -1;
        double share = (reference[a] - closest[a] + sign * (reference[c] - closest[c])) / 2;
        closest[a] += share;
        closest[c] += sign * share;
    }
    KgeVectorSet(out, closest[0], closest[1], closest[2]);
    return isFlipped;
}

} // namespace nyxsdk_cm_infra
