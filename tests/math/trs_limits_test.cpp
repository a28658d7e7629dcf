/*
 * Feeds translations, scales and rotations through KTRSLimits and checks the clamped results
 * against hand-worked numbers. Limits apply in a space of their own, reached through an offset, a
 * reference scale or pre- and post-rotations, and results are carried back out of it. The
 * remaining tests cover quaternion helpers, whose results need not have unit length, and the
 * iterative IKSolve.
 */
#include "nyxfilesdk/math/trs_limits.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;

TEST(TRSLimits, ClampsInTheirOwnSpace)
{
    KTRSLimits limits;
    KgeTVector t;
    KgeSVector s;
    limits.ClampT(t, KgeTVector(5, -5, 0));
    EXPECT_EQ(t, KgeTVector());
    limits.mOffsetT = KgeTVector(10, 0, 0);
    limits.mMinT = KgeTVector(-1, 3, 0);
    limits.mMaxT = KgeTVector(1, 2, 0);
    // In x, 12 - 10 = 2 is clamped to 1 and returned as 1 + 10 = 11.
    limits.ConstraintT(t, KgeTVector(12, 0, 0));
    EXPECT_EQ(t, KgeTVector(11, 2, 0)); // the maximum wins over a minimum above it
    limits.mReferenceS = KgeSVector(2, 2, 2);
    limits.mMinS = KgeSVector(0.5, 1, 1);
    // Scales are limited relative to the reference: in y, 1 / 2 = 0.5 is raised to the minimum 1
    // and returned as 1 · 2 = 2.
    limits.ConstraintS(s, KgeSVector(4, 1, 1));
    EXPECT_EQ(s, KgeSVector(2, 2, 2));
}

TEST(TRSLimits, RotationsComeBackInBothModes)
{
    for (int mode : {KTRSLimits::eSpherical, KTRSLimits::eEuler}) {
        KTRSLimits limits;
        limits.mRotationMode = mode;
        limits.mPostR = KgeRMatrix(5, 6, 7);
        limits.mPreR = KgeRMatrix(70, 80, 90);
        // The inverse is a separate field that has to be kept in step with mPreR by hand; for a
        // pure rotation the transpose is the inverse.
        KgeRMatrixTranspose(limits.mInversePreR, limits.mPreR);
        KgeRMatrix m;
        KgeRVector r;
        limits.SetR(m, KgeRVector(10, 20, 30));
        limits.GetR(r, m);
        EXPECT_EQ(r, KgeRVector(10, 20, 30)) << mode;

        // Half turns about y sit at the edge, where rounding leaves the sines no room.
        limits = KTRSLimits();
        limits.mRotationMode = mode;
        limits.GetR(r, KgeRMatrix(0, 180, 0));
        EXPECT_EQ(r, KgeRVector(180, mode == KTRSLimits::eSpherical ? 180 : 0, 180)) << mode;
    }
}

TEST(TRSLimits, PullSwingsOntoAnEllipse)
{
    KTRSLimits limits;
    limits.mSwingLimit = 1;
    limits.mMinR = KgeRVector(0, -10, -20);
    limits.mMaxR = KgeRVector(0, 10, 20);
    KgeRVector r;
    // Clamping each axis alone would give 10 and 15. The swing limit couples both, so z shrinks
    // too, although 20 would be allowed there.
    limits.ClampR(r, KgeRVector(0, 15, 15));
    EXPECT_NEAR(r.y, 9.7300851, 1e-7);
    EXPECT_NEAR(r.z, 14.5951277, 1e-7);
    limits.ClampR(r, KgeRVector(0, 5, 5));
    EXPECT_EQ(r, KgeRVector(0, 5, 5));
}

TEST(TRSLimits, AimsAndHoldsBackRotations)
{
    KgeQuaternion q, projected;
    GetQuaternionFromPositionToPosition(q, KgeTVector(1, 0, 0), KgeTVector(0, 2, 0));
    // The result is left unnormalised: z is the cross product, 1 · 2 = 2, and w is the dot product
    // plus the product of the lengths, 0 + 2 = 2.
    EXPECT_EQ(KgeCompare(q, KgeQuaternion(0, 0, 2, 2), 4, 0), 0);
    GetQuaternionFromPositionToPosition(q, KgeVertex(1, 0, 0, 1), KgeVertex(0, 2, 0, 1));
    EXPECT_EQ(KgeCompare(q, KgeQuaternion(0, 0, 2, 2), 4, 0), 0);
    // With three points the first is the pivot; subtracting it gives the same two directions as
    // before.
    GetQuaternionFromPositionToPosition(q, KgeTVector(1, 1, 1), KgeTVector(2, 1, 1), KgeTVector(1, 3, 1));
    EXPECT_EQ(KgeCompare(q, KgeQuaternion(0, 0, 2, 2), 4, 0), 0);

    q = KgeQuaternion(1, 0, 0, 0);
    ConstraintQuaternion(q, 90);
    // The half turn is cut to 90 degrees, so the half angle is 45. The comparison goes by
    // component, so the negative w matters even though -q is the same rotation.
    EXPECT_EQ(KgeCompare(q, KgeQuaternion(M_SQRT1_2, 0, 0, -M_SQRT1_2), 4, 1e-12), 0);
    ConstraintQuaternion(q, 100);
    EXPECT_EQ(KgeCompare(q, KgeQuaternion(M_SQRT1_2, 0, 0, -M_SQRT1_2), 4, 1e-12), 0);

    KgeTVector axis(1, 1, 1);
    KgeVectorNormalize(axis, axis);
    QuaternionFromAngularDisplacement(q, axis, M_PI);
    ProjectQuaternionOnAxis(projected, axis, q);
    EXPECT_EQ(KgeCompare(projected, q, 4, 1e-7), 0);
}

TEST(IKSolve, BendsTheChainTowardsTheTarget)
{
    KgeTVector chain[] = {KgeTVector(0, 0, 0), KgeTVector(1, 0, 0), KgeTVector(2, 0, 0)};
    const KgeTVector target(0, 2, 0);
    // An end index of 0, an index beyond the count, or no iterations leaves the end of the chain
    // where it was.
    IKSolve(chain, 3, 0, target, 5);
    IKSolve(chain, 1, 2, target, 5);
    IKSolve(chain, 3, 2, target, 0);
    EXPECT_EQ(chain[2], KgeTVector(2, 0, 0));
    IKSolve(chain, 3, 2, target, 1);
    // Both links keep their length of 1. The target is 2 away, the chain's full reach, so one
    // iteration only gets near it.
    EXPECT_EQ(KgeVectorCompare(chain[1], KgeTVector(0.4973357, 0.8675582, 0), 1e-7), 0);
    EXPECT_EQ(KgeVectorCompare(chain[2], KgeTVector(0.2516288, 1.8369023, 0), 1e-7), 0);
}
