/*
 * Holds translation, rotation and scaling within limits, each in the same three steps: Get brings
 * the value into the frame of the limits, Clamp cuts it, and Set brings it back. Get and Set must
 * therefore stay exact opposites. The quaternion functions after that build a turn from two
 * directions or an axis, or cut one down. IKSolve uses such turns to bend a chain of points
 * towards a target.
 */
#include "nyxfilesdk/math/trs_limits.h"

#include "nyxfilesdk/math/geometry.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

/// The maximum wins over a minimum above it.
void Clamp(double* out, const double* in, const double* min, const double* max)
{
    // Each element is read before it is written, so out may be the same vector as in; the
    // Constraint functions rely on that.
    for (int i = 0; i < 3; ++i)
        out[i] = std::min(std::max(in[i], min[i]), max[i]);
}

} // namespace

void KTRSLimits::GetT(KgeTVector& out, const KgeTVector& in) const { KgeVectorSub(out, in, mOffsetT); }
void KTRSLimits::SetT(KgeTVector& out, const KgeTVector& in) const { KgeVectorAdd(out, in, mOffsetT); }
void KTRSLimits::ClampT(KgeTVector& out, const KgeTVector& in) const { Clamp(out, in, mMinT, mMaxT); }
void KTRSLimits::ConstraintT(KgeTVector& out, const KgeTVector& in) const
{
    // With an offset of 10 and a maximum of 5, an input of 18 becomes 8, then 5, and comes back as
    // 15.
    GetT(out, in);
    ClampT(out, out);
    SetT(out, out);
}

void KTRSLimits::GetS(KgeSVector& out, const KgeSVector& in) const
{
    out = KgeSVector(in.x / mReferenceS.x, in.y / mReferenceS.y, in.z / mReferenceS.z);
}
void KTRSLimits::SetS(KgeSVector& out, const KgeSVector& in) const
{
    out = KgeSVector(in.x * mReferenceS.x, in.y * mReferenceS.y, in.z * mReferenceS.z);
}
void KTRSLimits::ClampS(KgeSVector& out, const KgeSVector& in) const { Clamp(out, in, mMinS, mMaxS); }
void KTRSLimits::ConstraintS(KgeSVector& out, const KgeSVector& in) const
{
    // The limits apply to the ratio to the reference: 8 with a reference of 2 is 4, a maximum of 3
    // cuts it, and 6 comes back.
    GetS(out, in);
    ClampS(out, out);
    SetS(out, out);
}

void KTRSLimits::GetR(KgeRVector& out, const KgeRMatrix& in) const
{
    KgeRMatrix r;
    KgeRMatrixDiv(r, mPostR, in);
    // Strips the post-rotation and the pre-rotation, leaving what the angles describe.
    // mInversePreR has to match mPreR, or SetR would not undo this.
    KgeRMatrixMult(r, r, mInversePreR);
    if (mRotationMode == eEuler)
        KgeMatrixToEulerXYZ(out, r);
    else if (mRotationMode == eSpherical)
        KgeMatrixToSpherical(out, r);
}

void KTRSLimits::SetR(KgeRMatrix& out, const KgeRVector& in) const
{
    if (mRotationMode == eEuler) {
        KgeEulerXYZToMatrix(out, in.x, in.y, in.z);
    } else if (mRotationMode == eSpherical) {
        KgeQuaternion q;
        KgeSphericalToQuaternion(q, in);
        KgeQuaternionToMatrix(out, q);
    }
    KgeRMatrixMult(out, mPostR, out);
    KgeRMatrixMult(out, out, mPreR);
}

void KTRSLimits::ClampR(KgeRVector& out, const KgeRVector& in) const
{
    Clamp(out, in, mMinR, mMaxR);
    double swing = std::hypot(out.y, out.z);
    // The second test also keeps the division below away from a swing of zero.
    if (mSwingLimit != 1 || !(swing > 0))
        return;

    // Pulls (y, z) back along its direction onto the ellipse of the limits.
    double directionY = out.y / swing, directionZ = out.z / swing;
    // The sign of each direction picks the limit of its own side. With limits of 30 all round,
    // (30, 30) has a swing of 42.4 and is cut to (21.2, 21.2).
    double limit = std::hypot(directionY * (directionY < 0 ? mMinR.y : mMaxR.y),
                              directionZ * (directionZ < 0 ? mMinR.z : mMaxR.z));
    if (swing > limit) {
        out.y = directionY * limit;
        out.z = directionZ * limit;
    }
}

void KTRSLimits::ConstraintR(KgeRMatrix& out, const KgeRMatrix& in) const
{
    KgeRVector r;
    GetR(r, in);
    ClampR(r, r);
    SetR(out, r);
}

void KTRSLimits::SetTRS(KgeAMatrix& out, const KgeTVector& t, const KgeRVector& r, const KgeSVector& s) const
{
    // The inputs are values in the frame of the limits, and each passes through its own Set;
    // nothing is clamped here.
    KgeTVector translation;
    KgeRMatrix rotation;
    KgeSVector scaling;
    SetT(translation, t);
    SetR(rotation, r);
    SetS(scaling, s);
    KgeMatrixScaleRows(out, rotation, scaling);
    KgeMatrixSetT(out, translation);
}

void GetQuaternionFromPositionToPosition(KgeQuaternion& q, const KgeVertex& a, const KgeVertex& b)
{
    GetQuaternionFromUnitDirections(q, a, b);
    // Replaces the w that holds for unit vectors only. For a = (2, 0, 0) and b = (0, 3, 0) both z
    // and w are 6, a quarter turn about z of more than unit length.
    q.w = KgeVertexLength(b) * KgeVertexLength(a) + KgeVertexDot(a, b);
}

void GetQuaternionFromPositionToPosition(KgeQuaternion& q, const KgeTVector& o, const KgeTVector& a,
                                         const KgeTVector& b)
{
    KgeDirectionsToQuaternion(q, KgVector(a) - o, KgVector(b) - o);
}

void GetQuaternionFromUnitDirections(KgeQuaternion& q, const KgeVertex& a, const KgeVertex& b)
{
    // Adding 1 to the cosine gives the direction of the half angle without trigonometry. The
    // result is not normalized: its squared length is 2 + 2 * cosine.
    q = KgeQuaternion(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x,
                      float(KgeVertexDot(a, b)) + 1);
}

void ConstraintQuaternion(KgeQuaternion& q, double angle)
{
    double cosine = std::cos(angle * kDegToRad / 2);
    double norm2 = KgeQuaternionNorm2(q);
    // Squares serve both signs of w, and the norm lets q have any length. For a limit of 60
    // degrees, a turn of 90 compares 0.75 with 0.5 and is cut.
    if (!(cosine * cosine > q.w * q.w / norm2))
        return;
    // Gives the vector part the length of the sine of half the limit. It cannot be zero here,
    // since q would then have passed the test above.
    KgeVectorScale(q, q, std::sqrt((1 - cosine * cosine) / KgeVectorLength2(q)));
    q.w = q.w > 0 ? cosine : -cosine;
}

void ProjectQuaternionOnAxis(KgeQuaternion& out, const KgeTVector& axis, const KgeQuaternion& in)
{
    double part = KgeVectorDot(axis, in);
    // The axis must have length 1. The maximum guards the root against a part that rounding has
    // pushed past 1.
    out.w = std::sqrt(std::max(0.0, 1 - part * part));
    KgeVectorScale(out, axis, part);
}

void QuaternionFromAngularDisplacement(KgeQuaternion& q, const KgeTVector& axis, double angle)
{
    // SinCos returns the sine and writes the cosine to w, which the scaling of the vector part
    // must leave alone.
    KgeVectorScale(q, axis, SinCos(angle / 2, q.w));
}

void IKSolve(KgeTVector* chain, int count, double length, const KgeTVector& target, int iterations)
{
    if (!(length > 0))
        return;
    for (; iterations > 0; --iterations) {
        // Goes from the joint next to the tip back to the first point, which itself never moves.
        // With fewer than two points nothing happens.
        for (int joint = count - 2; joint >= 0; --joint) {
            const KgVector pivot(chain[joint]);
            // Read anew for each joint, because the turn of the joint before has moved the tip.
            KgVector end = KgVector(chain[count - 1]) - pivot;
            KgeQuaternion q;
            KgeDirectionsToQuaternion(q, end, KgVector(target) - pivot);
            // Weakens the turn of joints near the tip: when the tip is half of length away, the
            // vector part shrinks to a quarter.
            KgeVectorScale(q, q, (end ^ end) / (length * length));
            KgeRMatrix turn(q);
            for (int i = joint + 1; i < count; ++i) {
                KgeVectorSub(chain[i], chain[i], pivot);
                KgeVectorMultMatrix(chain[i], chain[i], turn);
                KgeVectorAdd(chain[i], chain[i], pivot);
            }
        }
    }
}

} // namespace nyxsdk_cm_infra
