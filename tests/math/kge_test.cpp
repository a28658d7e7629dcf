/*
 * Checks rotations mostly by going round: angles become a matrix or quaternion and are read back,
 * or a matrix is rebuilt from single-axis turns and compared. Angles are in degrees, matrices keep
 * their axes in rows with the translation at elements 12 to 14, and the compare functions return 0
 * for a match within the given tolerance. Later tests cover outputs that overwrite operands,
 * elements that copying and assignment leave out, and the pivots of an LU decomposition. The tests
 * share no state and can run in any order.
 */
#include "nyxfilesdk/math/kge.h"

#include <gmock/gmock.h>

#include <vector>

using namespace nyxsdk_cm_infra;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace
{

// The math types arrive here through their conversion to a double pointer, so count must not
// exceed the doubles the object holds.
std::vector<double> Values(const double* values, int count) { return {values, values + count}; }

/// Every element of a 4x4 array is its own number.
struct NumberedArray
{
    // Element [r][c] holds 4r + c + 1, so [3][0] is 13, and a list of expected values shows which
    // source element ended up where.
    double m[4][4];
    NumberedArray()
    {
        for (int i = 0; i < 16; ++i)
            m[i / 4][i % 4] = i + 1;
    }
};

} // namespace

// Callers wrap the braced list in parentheses, since the preprocessor would otherwise split it at
// its commas; the parentheses then become those of the vector's constructor call.
#define EXPECT_DOUBLES(values, expected)                                                                     \
    EXPECT_THAT(values, Pointwise(DoubleNear(1e-9), std::vector<double> expected))

TEST(Kge, EveryRotationOrderTurnsAboutItsAxesAndComesBack)
{
    // clang-format off
    const struct { int code; int axes[3]; } orders[] = {
        {0, {0, 1, 2}}, {1, {0, 1, 0}}, {2, {0, 2, 1}}, {3, {0, 2, 0}}, {4, {1, 2, 0}},  {5, {1, 2, 1}},
        {6, {1, 0, 2}}, {7, {1, 0, 1}}, {8, {2, 0, 1}}, {9, {2, 0, 2}}, {10, {2, 1, 0}}, {11, {2, 1, 2}}};
    // clang-format on
    for (const auto& [code, axes] : orders) {
        SCOPED_TRACE(code);
        // The repeated orders return the middle angle above 0, those of odd permutations below it.
        const double angles[] = {-170, code == 3 || code == 7 || code == 11 ? -40.0 : 40.0, 110};
        // The reference is built without any rotation code: each single-axis turn is multiplied on
        // from the left and so acts after the earlier ones. Code 4, for example, turns about y,
        // then z, then x. The output is also the right operand, which the multiplication has to
        // allow.
        KgeRMatrix expected;
        for (int i = 0; i < 3; ++i) {
            KgeRVector turn;
            turn[axes[i]] = angles[i];
            KgeRMatrixMult(expected, KgeRMatrix(turn), expected);
        }
        KgeRMatrix m(KgeRVector(angles), code);
        EXPECT_EQ(KgeMatrixCompare(m, expected, 1e-12), 0);
        EXPECT_DOUBLES(Values(KgeRVector(m, code), 3), ({angles[0], angles[1], angles[2]}));
        EXPECT_DOUBLES(Values(KgeRVector(KgeQuaternion(KgeRVector(angles), code), code), 3),
                       ({angles[0], angles[1], angles[2]}));
    }
    // Codes outside 0 to 11 give the same matrix as leaving the code out.
    EXPECT_EQ(KgeMatrixCompare(KgeRMatrix(10, 20, 30, 12), KgeRMatrix(10, 20, 30), 1e-12), 0);
    EXPECT_EQ(KgeMatrixCompare(KgeRMatrix(10, 20, 30, -1), KgeRMatrix(10, 20, 30), 1e-12), 0);
}

TEST(Kge, GimbalLockPutsTheWholeTurnIntoTheFirstAngle)
{
    // With y at 90 the x and z turns share one axis and only their difference counts: 30 - 10 =
    // 20. At -90 it is their sum, 30 + 10 = 40. In both cases z is returned as 0.
    EXPECT_DOUBLES(Values(KgeRVector(KgeRMatrix(30, 90, 10)), 3), ({20, 90, 0}));
    EXPECT_DOUBLES(Values(KgeRVector(KgeRMatrix(30, -90, 10)), 3), ({40, -90, 0}));
    // An order that repeats its first axis locks at a middle angle of 0 instead, so even the
    // identity takes this path.
    EXPECT_DOUBLES(Values(KgeRVector(KgeRMatrix(), 1), 3), ({0, 0, 0}));
    // Without a rotation code, 89.95 already counts as locked: y snaps to 90 and x becomes about
    // 10 - 20 = -10. Passing code 0 explicitly, as in the last check, returns the three angles
    // unchanged.
    KgeRVector coarse(KgeRMatrix(10, 89.95, 20));
    EXPECT_EQ(coarse.y, 90);
    EXPECT_EQ(coarse.z, 0);
    EXPECT_NEAR(coarse.x, -10, 1e-3);
    EXPECT_DOUBLES(Values(KgeRVector(KgeRMatrix(10, 89.95, 20), 0), 3), ({10, 89.95, 20}));
}

// Equality also accepts the second triple that describes the same rotation, (x + 180, 180 - y, z +
// 180): 10, 20, 30 matches 190, 160, 210. Whole turns are not reduced, so 360 differs from 0. The
// tolerance lies between 5e-7 and 2e-6.
TEST(Kge, ComparesAngles)
{
    // clang-format off
    const struct { KgeRVector a, b; bool equal; } cases[] = {
        {{0, 0, 0}, {5e-7, 0, 0}, true},        {{0, 0, 0}, {180, 180, 180}, true},
        {{10, 20, 30}, {190, 160, 210}, true},  {{-170, 20, 30}, {10, 160, -150}, true},
        {{0, 0, 0}, {360, 0, 0}, false},        {{0, 0, 0}, {2e-6, 0, 0}, false}};
    // clang-format on
    for (const auto& [a, b, equal] : cases)
        EXPECT_EQ(a == b, equal) << b.x << ' ' << b.y << ' ' << b.z;
}

TEST(Kge, TurnsMatricesIntoQuaternions)
{
    // Half turns have w = 0, so the conversion can't divide by w and has to start from the largest
    // of x, y and z. The components must come back exactly.
    const double halfTurns[][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
    for (const double* q : halfTurns)
        EXPECT_THAT(Values(KgeQuaternion(KgeRMatrix(KgeQuaternion(q))), 4),
                    ElementsAre(q[0], q[1], q[2], q[3]));
    KgeQuaternion q(0.5, -0.5, 0.1, 0.7);
    KgeQuaternion unit;
    KgeQuaternionNormalize(unit, q);
    EXPECT_DOUBLES(Values(KgeQuaternion(KgeRMatrix(q)), 4), ({unit.x, unit.y, unit.z, unit.w}));
    // A quaternion of length zero has no direction to normalise; it yields exactly the identity.
    EXPECT_EQ(KgeMatrixCompare(KgeRMatrix(KgeQuaternion(0, 0, 0, 0)), KgeRMatrix(), 0), 0);

    // Close to half a turn, where w is all but nothing.
    for (const KgeRVector& angles : {KgeRVector(0, 180.001, 0.003), KgeRVector(179.9996, 0.002, 0.001),
                                     KgeRVector(0.002, 0.001, -180.0003), KgeRVector(89.9999, 180, 0.0004)}) {
        const KgeRMatrix rotation(angles);
        const KgeQuaternion quaternion(rotation);
        EXPECT_EQ(KgeMatrixCompare(KgeRMatrix(quaternion), rotation, 1e-9), 0) << angles.x;
        // q and -q are the same rotation, and the conversion returns the one whose w is not
        // negative. A turn of 180.001 degrees has a half angle of 90.0005, whose cosine is below
        // 0, so there the sign has to flip.
        EXPECT_GE(quaternion.w, 0);
    }

    // Both turn x to y: a product applies its right operand first.
    KgeQuaternion product;
    KgeQuaternion aboutZ(KgeRVector(0, 0, 90)), aboutX(KgeRVector(90, 0, 0));
    KgeQuaternionMult(product, aboutX, aboutZ);
    KgeRMatrix expected;
    KgeRMatrixMult(expected, KgeRMatrix(90, 0, 0), KgeRMatrix(0, 0, 90));
    EXPECT_EQ(KgeMatrixCompare(KgeRMatrix(product), expected, 1e-12), 0);
}

// Two remaining rows still fix the rotation, because the third is perpendicular to both. The scale
// of the flattened axis must nevertheless be read back as 0.
TEST(Kge, AxesScaledToNothingKeepTheRotation)
{
    const KgeRVector r(10, 20, 30);
    for (KgeSVector s : {KgeSVector(0, 2, 3), KgeSVector(2, 0, 3), KgeSVector(2, 3, 0)}) {
        KgeAMatrix m(KgeTVector(), r, s);
        EXPECT_DOUBLES(Values(KgeRVector(m), 3), ({10, 20, 30}));
        EXPECT_DOUBLES(Values(KgeSVector(m), 3), ({s.x, s.y, s.z}));
    }
    // One row left: the frame on it is right-handed and an unturned row gives no rotation.
    for (int axis = 0; axis < 3; ++axis) {
        KgeSVector s(0.0);
        s[axis] = 2;
        EXPECT_EQ(KgeRVector(KgeAMatrix(s)), KgeRVector());
        KgeRVector turned(KgeAMatrix(KgeTVector(), KgeRVector(170, 20, 80), s));
        KgeRMatrix expected(170, 20, 80), m(turned);
        // A single row leaves the turn about itself open, so the angles may differ from 170, 20,
        // 80; just the row that survived, four doubles per axis into the matrix, has to agree.
        EXPECT_EQ(KgeVectorCompare(m + 4 * axis, expected + 4 * axis, 1e-9), 0) << axis;
    }
    EXPECT_EQ(KgeRVector(KgeAMatrix(KgeSVector(0.0))), KgeRVector());
}

TEST(Kge, ProductsAndInversesMayWriteOverTheirOperands)
{
    const KgeAMatrix a(KgeTVector(1, 2, 3), KgeRVector(10, 20, 30), KgeSVector(2, 3, 4));
    const KgeAMatrix b(KgeTVector(-4, 5, 6), KgeRVector(70, -20, 5), KgeSVector(1, 0.5, 2));
    KgeAMatrix product, inverse, m;
    KgeAMatrixMult(product, a, b);

    // A point goes through b, then a.
    double point[] = {1, 1, 1}, expected[3];
    // The array order is the order of application: b first, then a. Each step multiplies by the
    // upper 3x3 part and then adds the translation row.
    for (const KgeAMatrix* each : {&b, &a}) {
        KgeVectorMultMatrix(point, point, *each);
        KgeVectorAdd(point, point, *each + 12);
    }
    // For the point (1, 1, 1) the transformed result is simply the sum of the first three rows
    // plus the translation row.
    KgeVectorAdd(expected, product, product + 4);
    KgeVectorAdd(expected, expected, product + 8);
    KgeVectorAdd(expected, expected, product + 12);
    EXPECT_EQ(KgeVectorCompare(point, expected, 1e-12), 0);

    KgeAMatrixInverse(inverse, a);
    KgeAMatrixMult(m, inverse, a);
    EXPECT_EQ(KgeAMatrixCompare(m, KgeAMatrix(), 1e-12), 0);
    // Div multiplies by the inverse of its first operand from the left: a⁻¹ · (a · b) = b.
    KgeAMatrixDiv(m, a, product);
    EXPECT_EQ(KgeAMatrixCompare(m, b, 1e-12), 0);
    KgeAMatrixGeneralInverse(m, product); // sheared: its rows are not at right angles
    KgeAMatrixMult(m, m, product);
    EXPECT_EQ(KgeAMatrixCompare(m, KgeAMatrix(), 1e-12), 0);

    KgeAMatrix square, general;
    KgeAMatrixMult(square, a, a);
    KgeMult(general, a, a);
    EXPECT_EQ(KgeMatrixCompare(general, square, 1e-12), 0);
    // Tolerance 0 demands the same bits of arithmetic as with a separate output; an element
    // overwritten too early would show up here.
    m = a;
    KgeAMatrixMult(m, m, m);
    EXPECT_EQ(KgeAMatrixCompare(m, square, 0), 0);
    m = a;
    KgeAMatrixInverse(m, m);
    EXPECT_EQ(KgeAMatrixCompare(m, inverse, 0), 0);
    m = a;
    KgeTranspose(m, m);
    // Transposing in place has to swap pairs: element 3 receives the old translation x from
    // element 12, which is 1.
    EXPECT_EQ(m[3], 1);
    EXPECT_EQ(m[1], a[4]);
}

TEST(Kge, MatrixKindsCopyTheirOwnElements)
{
    const NumberedArray source;
    const std::vector<double> zeros(16);
    KgeAMatrix a(source.m);
    // Elements 3, 7 and 11 are not taken from the source. Construction sets them to 0, while the
    // assignment below leaves the target's own 0.5 in place; element 15 is copied both times.
    EXPECT_THAT(Values(a, 16), ElementsAre(1, 2, 3, 0, 5, 6, 7, 0, 9, 10, 11, 0, 13, 14, 15, 16));
    std::fill_n(static_cast<double*>(a), 16, 0.5);
    a = source.m;
    EXPECT_THAT(Values(a, 16), ElementsAre(1, 2, 3, 0.5, 5, 6, 7, 0.5, 9, 10, 11, 0.5, 13, 14, 15, 16));

    KgeTMatrix t;
    t = KgeTMatrix(source.m);
    EXPECT_THAT(Values(t, 16), ElementsAre(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 13, 14, 15, 1));
    KgeRMatrix r;
    r = KgeRMatrix(source.m);
    EXPECT_THAT(Values(r, 16), ElementsAre(1, 2, 3, 0, 5, 6, 7, 0, 9, 10, 11, 0, 0, 0, 0, 1));

    KgeAMatrix scaled(KgeTVector(), KgeRVector(10, 20, 30), KgeSVector(2, 3, 4));
    double rows[4][4];
    KgeMatrixCopy(rows[0], scaled);
    // Construction from an array measures the row lengths, so a rotated matrix still gives 2, 3,
    // 4. Assignment further down picks the diagonal instead: 1, 6 and 11.
    KgeSMatrix s(rows);
    EXPECT_DOUBLES(Values(KgeSVector(s), 3), ({2, 3, 4}));
    s = source.m;
    EXPECT_THAT(Values(s, 16), ElementsAre(1, 0, 0, 0, 0, 6, 0, 0, 0, 0, 11, 0, 0, 0, 0, 1));
}

TEST(Kge, ValuesKeepAndCompareTheirOwnParts)
{
    KgeTVector t(1, 2, 3);
    // w stays out of copying, assignment, comparison and Init: a copy starts with w = 1, and the
    // assigned or reset vector keeps its 7.
    t.w = 7;
    EXPECT_EQ(KgeTVector(t).w, 1);
    t = KgeTVector(1 + 5e-7, 2, 3);
    EXPECT_EQ(t.w, 7);
    EXPECT_EQ(t, KgeTVector(1, 2, 3));
    EXPECT_NE(t, KgeTVector(1 + 2e-6, 2, 3));
    EXPECT_NE(t, KgeTVector(NAN, 2, 3));
    t.Init();
    EXPECT_THAT(Values(t, 4), ElementsAre(0, 0, 0, 7));

    // 0.0 and -0.0 are equal as numbers but differ in their bits; the RGB type tells them apart
    // and the RGBA type doesn't.
    EXPECT_NE(KgeRGBVector(0.0, 0, 0), KgeRGBVector(-0.0, 0, 0));
    EXPECT_EQ(KgeRGBAVector(0.0, 0, 0, 0), KgeRGBAVector(-0.0, 0, 0, 0));
}

TEST(Kge, FactorisesMatrices)
{
    KgeLUMatrix identity;
    EXPECT_NE(KgeLUDecompose(identity), nullptr);
    EXPECT_THAT(identity.mPivots, ElementsAre(0, 1, 2, 3));

    // Equal sizes everywhere: the order of the comparisons decides.
    double equal[20] = {1, 1, 1, 1, 1, -1, 1, -1, 1, 1, -1, -1, 1, -1, -1, 1};
    EXPECT_NE(KgeLUDecompose(equal), nullptr);
    EXPECT_THAT(Values(equal + 16, 4), ElementsAre(1, 2, 3, 0));

    // A singular matrix gives a null result, and the pivot slot must still hold its 5.
    double zeros[20] = {};
    zeros[16] = 5;
    EXPECT_EQ(KgeLUDecompose(zeros), nullptr);
    EXPECT_EQ(zeros[16], 5);
}
