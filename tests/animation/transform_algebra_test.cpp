/*
 * Checks the arithmetic of node transforms: limits, rotation orders, pivots and offsets, scaling
 * inheritance and blending. Most tests go there and back, or compare a library result with the
 * same product built step by step, so they also fix the order in which the parts are applied.
 * Rotations are mainly compared as matrices, because different angles can describe the same
 * rotation.
 */
#include "nyxfilesdk/animation/transform_algebra.h"

#include "nyxfilesdk/math/transform.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(Limit, ClampsToEnabledBounds)
{
    KQZLimit limit;
    KgeTVector v;
    limit.SetMin(10, 10, 10);
    // The X bounds cross on purpose, with minimum 10 above maximum 5, to show which one wins when
    // both are enabled.
    limit.SetMax(5, 20, 20);
    limit.Apply(v, KgeTVector(3, 3, 30));
    EXPECT_EQ(v, KgeTVector(3, 3, 30));
    limit.SetXMinEnable(true);
    EXPECT_TRUE(limit.GetSomethingEnable());
    limit.Apply(v, KgeTVector(3, 3, 30));
    EXPECT_EQ(v, KgeTVector(10, 3, 30));
    limit.SetXMaxEnable(true);
    limit.SetZMaxEnable(true);
    limit.Apply(v, KgeTVector(3, 3, 30));
    // X goes from 3 up to 10 and then down to 5, so the maximum is applied last. Y stays at 3
    // below its minimum because that bound is not enabled.
    EXPECT_EQ(v, KgeTVector(5, 3, 20));
    // The centre counts as enabled only when both bounds of the axis are; Z has just its maximum.
    EXPECT_TRUE(limit.GetXCenterEnable());
    EXPECT_FALSE(limit.GetZCenterEnable());
    limit.SetXMinEnable(false);
    EXPECT_FALSE(limit.GetXCenterEnable());
    // Enabling bounds does not make the limit active, and Apply has clamped above regardless of
    // that flag.
    EXPECT_FALSE(limit.GetActive());
}

TEST(RotationOrder, FindsTheClosestAngles)
{
    // The first row uses the twin (x + 180, 180 - y, z + 180), the second adds whole turns. At 90
    // degrees only z - x counts, so 10 and 30 both move by 10, the mean of the wanted 40 and -20.
    // At -90 only the sum 40 counts, which gives 40 and 0.
    const struct
    {
        KgeRVector angles, reference, closest;
        bool isFlipped;
    } cases[] = {{{10, 170, 10}, {190, 10, 190}, {190, 10, 190}, true},
                 {{10, 20, 30}, {730, 20, -330}, {730, 20, -330}, false},
                 {{10, 90, 30}, {50, 90, 10}, {20, 90, 40}, false},
                 {{10, -90, 30}, {50, -90, 10}, {40, -90, 0}, false}};
    for (const auto& [angles, reference, closest, isFlipped] : cases) {
        KgeRVector out;
        EXPECT_EQ(KQZRotationOrder().V2VRef(out, angles, reference), isFlipped);
        EXPECT_EQ(KgeVectorCompare(out, closest, 1e-9), 0) << out.x << ' ' << out.y << ' ' << out.z;
    }
    KgeRVector out;
    // The spheric order leaves the angles as they are and reports no flip.
    EXPECT_FALSE(KQZRotationOrder(KQZRotationOrder::kSpheric).V2VRef(out, {10, 170, 10}, {190, 10, 190}));
    EXPECT_EQ(KgeVectorCompare(out, KgeRVector(10, 170, 10), 0), 0);

    // In every order, locked or not, they stay the same rotation.
    const KgeRVector reference(300, -200, 100);
    for (int code = 0; code < 12; ++code) {
        // An order with three different axes locks at 90 and 270, one that repeats an axis at 0
        // and 180, so the list reaches the locked case of either kind.
        for (double middle : {0, 20, 90, 180, 270}) {
            const KQZRotationOrder order(code);
            KgeRVector angles(10, 50, 70);
            // The middle angle belongs to the axis that the order turns about second, which is not
            // Y in every order.
            angles[KgeRotationAxes(code)[1]] = middle;
            order.V2VRef(out, angles, reference);
            KgeRMatrix given, closest;
            order.V2M(given, angles);
            order.V2M(closest, out);
            EXPECT_EQ(KgeMatrixCompare(closest, given, 1e-12), 0) << code << ' ' << middle;
        }
    }
}

TEST(QZTransform, UsesTheRotationSpaceWhileRotationIsActive)
{
    KQZTransform transform;
    transform.SetPreRM(KgeRVector(10, 20, 30));
    transform.SetPostRM(KgeRVector(40, 50, 60));
    transform.GetRotationSpace().GetRotationOrder().SetOrder(GetRotationOrderCode(eEulerZXY));
    const KgeRVector dof(5, 15, 25);
    KgeRMatrix r, expected;
    KgeRVector back;
    transform.DoF2LRM(r, dof);
    // With the rotation limit inactive, pre-rotation, post-rotation and order are ignored, so the
    // result is exactly the plain rotation.
    EXPECT_EQ(KgeMatrixCompare(r, KgeRMatrix(dof), 0), 0);

    // Out of the post-rotation, then z, x and y, then the pre-rotation.
    transform.GetRotationLimit().SetActive(true);
    transform.DoF2LRM(r, dof);
    // Dividing the identity gives the inverse of the post-rotation. Each further turn is
    // multiplied in front, so the list runs from the innermost turn to the outermost.
    KgeRMatrixDiv(expected, KgeRMatrix(40, 50, 60), KgeRMatrix());
    for (const KgeRMatrix& turn :
         {KgeRMatrix(0, 0, 25), KgeRMatrix(5, 0, 0), KgeRMatrix(0, 15, 0), KgeRMatrix(10, 20, 30)})
        KgeRMatrixMult(expected, turn, expected);
    EXPECT_EQ(KgeMatrixCompare(r, expected, 1e-12), 0);
    transform.LRM2DoF(back, r);
    EXPECT_EQ(back, dof);

    transform.SetRotationSpaceForLimitOnly(true);
    // The space now serves the limit only, so the default call returns the plain angles of r. The
    // extra true asks for the space and gets the original dof back.
    transform.LRM2DoF(back, r);
    EXPECT_EQ(back, KgeRVector(r));
    transform.LRM2DoF(back, r, true);
    EXPECT_EQ(back, dof);
    transform.SetPreRM(KgeRVector());
    EXPECT_FALSE(transform.HasPreRM());
}

TEST(QZTransform, CarriesPointsThroughPivotsAndOffsets)
{
    KQZTransform transform;
    const KgeTVector so(1, 2, 3), sp(4, 5, 6), ro(7, 8, 9), rp(-1, -2, -3), t(10, 20, 30);
    transform.SetSOffset(so);
    transform.SetSPivot(sp);
    transform.SetROffset(ro);
    transform.SetRPivot(rp);
    const KgeRMatrix r(10, 20, 30);
    const KgeSMatrix s(2, 3, 4);

    KgeTVector local, back, point(1, 1, 1), expected(point);
    // The pivots and offsets are folded into one local translation here, and LT2DoF must take them
    // out again.
    transform.DoF2LT(local, t, r, s);
    transform.LT2DoF(back, local, r, s);
    EXPECT_EQ(back, t);
    KgeAMatrix m;
    transform.GTRSM2GX(m, local, r, s);
    KgeVectorMultMatrix(point, point, m);
    KgeVectorAdd(point, point, local);

    // The same path by hand: (1, 1, 1) less the scaling pivot is (-3, -4, -5), scaled (-6, -12,
    // -20), and with pivot and offset added back (-1, -5, -11). Rotation then repeats the pattern
    // around its own pivot.
    KgeVectorSub(expected, expected, sp);
    KgeVectorMultMatrix(expected, expected, s);
    for (const KgeTVector* each : {&sp, &so})
        KgeVectorAdd(expected, expected, *each);
    KgeVectorSub(expected, expected, rp);
    KgeVectorMultMatrix(expected, expected, r);
    for (const KgeTVector* each : {&rp, &ro, &t})
        KgeVectorAdd(expected, expected, *each);
    EXPECT_EQ(point, expected);
}

TEST(QZTransform, InheritsScalingAndGivesItBack)
{
    const KgeRMatrix r(10, 20, 30);
    const KgeSVector parentScaling(2, 3, 4), s(5, 6, 7);
    const KgeSMatrix parent(4, 6, 8), local(5, 6, 7);
    for (int type : {eRrSs, eRSrs, eRrs}) {
        SCOPED_TRACE(type);
        KQZTransform transform;
        transform.SetInheritType(uint32_t(type));
        KgeSMatrix global, back;
        KgeSVector globalVector, backVector;
        transform.LSM2GSM(global, parent, local, r, parentScaling);
        transform.GSM2LSM(back, parent, global, r, parentScaling);
        EXPECT_EQ(KgeMatrixCompare(back, local, 1e-12), 0);
        // The vector form must agree with the scaling read from the matrix form for each inherit
        // type.
        transform.LS2GS(globalVector, parent, s, r, parentScaling);
        EXPECT_EQ(globalVector, KgeSVector(global));
        transform.GS2LS(backVector, parent, globalVector, r, parentScaling);
        EXPECT_EQ(backVector, s);
        if (type == eRrs) { // the parent's own scaling is taken away, which leaves 2 on every axis
            EXPECT_EQ(globalVector, KgeSVector(10, 12, 14));
        }

        KgeAMatrix m, inverse;
        transform.GTRSM2GX(m, KgeTVector(1, 2, 3), r, global);
        transform.GX2GXInv(inverse, m);
        KgeAMatrixMult(inverse, inverse, m);
        EXPECT_EQ(KgeAMatrixCompare(inverse, KgeAMatrix(), 1e-12), 0);
        // Given the rotation, the scaling can be split off the combined matrix again.
        transform.GX2GSM(back, m, r);
        EXPECT_EQ(KgeMatrixCompare(back, global, 1e-12), 0);

        // Below a flat parent everything stays finite, and the axes that are left keep their scaling.
        const KgeSMatrix flat(0, 6, 8);
        // The parent's zero on X cannot be divided out, so the local 5 is lost and comes back as
        // 0. Without a rotation the axes do not mix, and Y and Z return as 6 and 7.
        transform.LSM2GSM(global, flat, local, KgeRMatrix(), KgeSVector(0, 3, 4));
        transform.GSM2LSM(back, flat, global, KgeRMatrix(), KgeSVector(0, 3, 4));
        EXPECT_EQ(KgeSVector(back), KgeSVector(0, 6, 7));
        transform.GS2LS(backVector, flat, KgeSVector(global), KgeRMatrix(), KgeSVector(0, 3, 4));
        EXPECT_EQ(backVector, KgeSVector(0, 6, 7));
    }
}

TEST(QZTransform, SplitsMirroredMatrices)
{
    KQZTransform transform;
    const KgeAMatrix m(KgeTVector(1, 2, 3), KgeRVector(10, 20, 30), KgeSVector(-2, 3, 4));
    KgeTVector t;
    KgeRMatrix r;
    KgeSMatrix s;
    KgeAMatrix again;
    transform.GX2GTRSM(t, r, s, m);
    transform.GTRSM2GX(again, t, r, s);
    // A mirrored matrix can be split into different rotations and signs, so only the recombined
    // matrix is compared.
    EXPECT_EQ(KgeAMatrixCompare(again, m, 1e-12), 0);
}

TEST(QZTransform, BlendsRotations)
{
    KQZTransform transform;
    KgeRVector r;
    // The blend takes the short way: from 170 to -170 is 20 degrees through 180, and half of each
    // lands on 180.
    transform.BlendR(r, KgeRVector(0, 0, 170), 0.5, KgeRVector(0, 0, -170), 0.5);
    EXPECT_EQ(r, KgeRVector(0, 0, 180));
    transform.GetRotationLimit().SetActive(true);
    // With the limit active the angles are weighted as plain numbers, 85 - 85 = 0.
    transform.BlendR(r, KgeRVector(0, 0, 170), 0.5, KgeRVector(0, 0, -170), 0.5);
    EXPECT_EQ(r, KgeRVector(0, 0, 0));
}
