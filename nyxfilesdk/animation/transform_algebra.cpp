/*
 * Converts animated translation, rotation and scaling values into local and global matrices and
 * back, with pivots, limits and parent scaling taken into account. The conversions come in pairs,
 * and a round trip needs the same rotation, scaling and inherit type on both sides. The inherit
 * type steers the scaling and whole-matrix steps: the first type works on plain diagonals, the
 * other two on full 3x3 products that can hold shear. A type beyond these three leaves the output
 * of those steps untouched, with GX2GSM as the exception.
 */
#include "nyxfilesdk/animation/transform_algebra.h"

#include "nyxfilesdk/math/transform.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

void Blend(double* out, const double* a, double weightA, const double* b, double weightB)
{
    // The scaled b is kept aside before out is written, so out may be the same vector as b.
    double other[3];
    KgeVectorScale(other, b, weightB);
    KgeVectorScale(out, a, weightA);
    KgeVectorAdd(out, out, other);
}

// Tests for exactly 0, so a tiny divisor still gives a huge quotient.
double Quotient(double a, double b) { return b == 0 ? 0 : a / b; }

/// A parent's scaling as the node sees it through its own rotation r.
void TurnScaling(KgeSMatrix& out, const KgeSMatrix& scaling, const KgeRMatrix& r)
{
    // Yields r^-1 * scaling * r. With r a quarter turn about z, a parent scaling of (2, 1, 1)
    // becomes (1, 2, 1), because the node's y axis lies along the parent's x axis.
    KgeRMatrixMult(out, scaling, r);
    KgeRMatrixDiv(out, r, out);
}

/// The scaling matrix of a parent that the node takes over.
KgeSMatrix GetInherited(uint32_t inheritType, const KgeSMatrix& parent, const KgeSVector& parentScaling)
{
    KgeSMatrix result(parent);
    if (inheritType == eRrs) {
        // Multiplying by the reciprocals on the right cancels the parent's own scaling and keeps
        // what it inherited: 6 along x with an own scaling of 2 leaves 3.
        const KgeSMatrix without(Quotient(1, parentScaling.x), Quotient(1, parentScaling.y),
                                 Quotient(1, parentScaling.z));
        KgeRMatrixMult(result, parent, without);
    }
    return result;
}

/// The factors by which a parent scales the node's axes.
KgeSVector GetFactors(uint32_t inheritType, const KgeSMatrix& parent, const KgeRMatrix& r,
                      const KgeSVector& parentScaling)
{
    KgeSMatrix scaling = GetInherited(inheritType, parent, parentScaling);
    if (inheritType != eRrSs)
        TurnScaling(scaling, scaling, r);
    // Three factors cannot carry the shear that turning may have produced, so the vector forms are
    // coarser than LSM2GSM and GSM2LSM.
    return KgeSVector(scaling);
}

} // namespace

void KQZLimit::Apply(KgeTVector& out, const KgeTVector& in) const
{
    out = in;
    for (int axis = 0; axis < 3; ++axis) {
        // The order of the two clamps decides crossed bounds: with a minimum of 5 and a maximum of
        // 3, an input of 4 is raised to 5 and then lowered to 3.
        if (GetFlag(1 + axis))
            out[axis] = std::max(out[axis], mMin[axis]);
        if (GetFlag(4 + axis))
            out[axis] = std::min(out[axis], mMax[axis]);
    }
}

void KQZRotationSpace::SetPreRM(const KgeRMatrix& m)
{
    mPre = m;
    // Even an identity matrix counts as a pre-rotation here, unlike angles of zero in the other
    // overload.
    mHasPre = true;
}

void KQZRotationSpace::SetPostRM(const KgeRMatrix& m)
{
    mPost = m;
    mHasPost = true;
}

void KQZRotationSpace::SetPreRM(const KgeRVector& r)
{
    mPre = KgeRMatrix(r);
    mHasPre = r.x != 0 || r.y != 0 || r.z != 0;
}

void KQZRotationSpace::SetPostRM(const KgeRVector& r)
{
    // Stored even for zero angles, since GetAxis reads mPost without asking mHasPost.
    mPost = KgeRMatrix(r);
    mHasPost = r.x != 0 || r.y != 0 || r.z != 0;
}

void KQZRotationSpace::DoF2LRM(KgeRMatrix& out, const KgeRVector& dof) const
{
    mOrder.V2M(out, dof);
    if (mHasPre)
        KgeRMatrixMult(out, mPre, out);
    if (mHasPost) {
        KgeRMatrix inverse;
        // The transpose equals the inverse just for a pure rotation, so mPost must not hold
        // scaling or shear.
        KgeRMatrixTranspose(inverse, mPost);
        KgeRMatrixMult(out, out, inverse);
    }
}

void KQZRotationSpace::LRM2DoF(KgeRVector& out, const KgeRMatrix& m) const
{
    // Solves m = pre * angles * post^-1 for the middle factor, which is why each factor is removed
    // from its own side. Whole turns are lost, as a matrix cannot tell 370 degrees from 10.
    KgeRMatrix r(m);
    if (mHasPre)
        KgeRMatrixDiv(r, mPre, r);
    if (mHasPost)
        KgeRMatrixMult(r, r, mPost);
    mOrder.M2V(out, r);
}

void KQZTransform::SumPivots(KgeTVector& out, const KgeRMatrix& r, const KgeSMatrix& s) const
{
    // Uses just the diagonal of s. Scaling by 2 about a pivot at 3 gives (1 - 2) * 3 = -3, which
    // brings the scaled pivot from 6 back to 3. The rotation pivot is subtracted before r is
    // applied and added again after it, so that it stays in place too.
    KgeTVector sum((1 - s[0]) * mSPivot.x, (1 - s[5]) * mSPivot.y, (1 - s[10]) * mSPivot.z);
    KgeVectorAdd(sum, sum, mSOffset);
    KgeVectorSub(sum, sum, mRPivot);
    KgeVectorMultMatrix(sum, sum, r);
    KgeVectorAdd(sum, sum, mRPivot);
    KgeVectorAdd(out, sum, mROffset);
}

void KQZTransform::DoF2LT(KgeTVector& out, const KgeTVector& t, const KgeRMatrix& r,
                          const KgeSMatrix& s) const
{
    KgeTVector pivots;
    SumPivots(pivots, r, s);
    KgeVectorAdd(out, t, pivots);
}

void KQZTransform::LT2DoF(KgeTVector& out, const KgeTVector& t, const KgeRMatrix& r,
                          const KgeSMatrix& s) const
{
    KgeTVector pivots;
    SumPivots(pivots, r, s);
    KgeVectorSub(out, t, pivots);
}

void KQZTransform::DoF2LRM(KgeRMatrix& out, const KgeRVector& dof, bool force) const
{
    // Without the rotation space the angles are taken in XYZ order, whatever order the space
    // holds. LRM2DoF needs the same force value to undo this.
    if (UsesRotationSpace(force))
        mRotationSpace.DoF2LRM(out, dof);
    else
        KgeEulerXYZToMatrix(out, dof.x, dof.y, dof.z);
}

void KQZTransform::LRM2DoF(KgeRVector& out, const KgeRMatrix& m, bool force) const
{
    if (UsesRotationSpace(force))
        mRotationSpace.LRM2DoF(out, m);
    else
        KgeMatrixToEulerXYZ(out, m);
}

void KQZTransform::LSM2GSM(KgeSMatrix& out, const KgeSMatrix& parent, const KgeSMatrix& local,
                           const KgeRMatrix& r, const KgeSVector& parentScaling) const
{
    if (mInheritType == eRrSs) {
        // Multiplies diagonals alone, so r, parentScaling and any shear in the inputs have no
        // effect for this type.
        KgeMatrixSetR(out, KgeSMatrix(parent[0] * local[0], parent[5] * local[5], parent[10] * local[10]));
    } else if (mInheritType <= eRrs) {
        KgeSMatrix inherited = GetInherited(mInheritType, parent, parentScaling);
        TurnScaling(inherited, inherited, r);
        KgeRMatrixMult(out, inherited, local);
    }
}

void KQZTransform::GSM2LSM(KgeSMatrix& out, const KgeSMatrix& parent, const KgeSMatrix& global,
                           const KgeRMatrix& r, const KgeSVector& parentScaling) const
{
    if (mInheritType == eRrSs) {
        KgeMatrixSetR(out, KgeSMatrix(Quotient(global[0], parent[0]), Quotient(global[5], parent[5]),
                                      Quotient(global[10], parent[10])));
    } else if (mInheritType <= eRrs) {
        KgeSMatrix inherited = GetInherited(mInheritType, parent, parentScaling);
        // Inverting before turning is equivalent to the reverse, as r^-1 * P^-1 * r is the inverse
        // of r^-1 * P * r, the factor that LSM2GSM puts on the left.
        KgeRMatrixInverse(inherited, inherited);
        TurnScaling(inherited, inherited, r);
        KgeRMatrixMult(out, inherited, global);
    }
}

void KQZTransform::LS2GS(KgeSVector& out, const KgeSMatrix& parent, const KgeSVector& local,
                         const KgeRMatrix& r, const KgeSVector& parentScaling) const
{
    if (mInheritType > eRrs)
        return;
    KgeSVector factors = GetFactors(mInheritType, parent, r, parentScaling);
    out = KgeSVector(factors.x * local.x, factors.y * local.y, factors.z * local.z);
}

void KQZTransform::GS2LS(KgeSVector& out, const KgeSMatrix& parent, const KgeSVector& global,
                         const KgeRMatrix& r, const KgeSVector& parentScaling) const
{
    if (mInheritType > eRrs)
        return;
    KgeSVector factors = GetFactors(mInheritType, parent, r, parentScaling);
    // A factor of 0 gives 0, so a local scaling that LS2GS multiplied by 0 cannot be recovered.
    out = KgeSVector(Quotient(global.x, factors.x), Quotient(global.y, factors.y),
                     Quotient(global.z, factors.z));
}

void KQZTransform::GTRSM2GX(KgeAMatrix& out, const KgeTVector& t, const KgeRMatrix& r,
                            const KgeSMatrix& s) const
{
    if (mInheritType == eRrSs) {
        KgeMatrixScaleRows(out, r, KgeSVector(s));
        KgeMatrixSetT(out, t);
    } else if (mInheritType <= eRrs) {
        // The product is built in a local matrix that already holds t, so out is not written until
        // r and s have been read.
        KgeAMatrix result(t);
        KgeRMatrixMult(result, r, s);
        KgeMatrixCopy(out, result);
    }
}

void KQZTransform::GX2GTRSM(KgeTVector& t, KgeRMatrix& r, KgeSMatrix& s, const KgeAMatrix& m) const
{
    if (mInheritType != eRrSs)
        return;
    KgeSVector scaling;
    KgeSetRightHandTRMS(t, r, scaling, m);
    KgeMatrixSetDiagonal(s, scaling);
}

void KQZTransform::GX2GSM(KgeSMatrix& out, const KgeAMatrix& m, const KgeRMatrix& r) const
{
    // As m holds r * s, dividing r out on the left leaves s with its shear. This also serves the
    // types that GX2GTRSM declines, provided the caller knows the global rotation.
    KgeRMatrixDiv(out, r, m);
}

void KQZTransform::GX2GXInv(KgeAMatrix& out, const KgeAMatrix& m) const
{
    // Rotation times a diagonal scaling keeps the axes perpendicular. Shear breaks that, so the
    // other types need the general inverse.
    if (mInheritType == eRrSs)
        KgeAMatrixInverse(out, m);
    else if (mInheritType <= eRrs)
        KgeAMatrixGeneralInverse(out, m);
}

void KQZTransform::BlendT(KgeTVector& out, const KgeTVector& a, double weightA, const KgeTVector& b,
                          double weightB) const
{
    Blend(out, a, weightA, b, weightB);
}

void KQZTransform::BlendS(KgeSVector& out, const KgeSVector& a, double weightA, const KgeSVector& b,
                          double weightB) const
{
    Blend(out, a, weightA, b, weightB);
}

void KQZTransform::BlendR(KgeRVector& out, const KgeRVector& a, double weightA, const KgeRVector& b,
                          double weightB) const
{
    // Blending angle by angle keeps whole turns: 0 and 720 degrees at half weight each give 360.
    // As quaternions both ends are the same orientation, so the turns between them vanish.
    if (IsRotationActive())
        return Blend(out, a, weightA, b, weightB);
    KgeQuaternion q;
    KgeQuaternionBlend(q, KgeQuaternion(a), weightA, KgeQuaternion(b), weightB);
    out = KgeRVector(q);
}

} // namespace nyxsdk_cm_infra
