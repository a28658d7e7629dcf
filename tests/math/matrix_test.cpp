/*
 * Builds matrices from translation, rotation and scaling, changes or multiplies them, and compares
 * the outcome with a matrix built directly or with values worked out by hand. KNyxXMatrix is
 * treated as affine, so its upper fourth column is left out of copies and comparisons, while
 * KNyxMatrix uses all 16 elements, including a projective column. Products apply their right
 * operand first, and the inverses fall back to the identity when there is nothing to invert.
 */
#include "nyxfilesdk/math/exact_angles.h"
#include "nyxfilesdk/math/scaled_inverse.h"

#include <gmock/gmock.h>

#include <vector>

using namespace nyxsdk_cm_infra;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace
{

std::vector<double> Values(const double* values, int count = 4) { return {values, values + count}; }
auto Near(std::vector<double> expected) { return Pointwise(DoubleNear(1e-9), expected); }

// The three scales differ from each other and from 1, so swapped axes or a lost scaling can't go
// unnoticed.
const KNyxVector4 kT(5, 6, 7), kR(10, 20, 30), kS(2, 3, 4);

} // namespace

TEST(XMatrix, SetsEachPartAndKeepsTheOthers)
{
    const KNyxXMatrix m(kT, kR, kS);
    EXPECT_THAT(Values(m.GetT()), ElementsAre(5, 6, 7, 0));
    EXPECT_THAT(Values(m.GetR()), Near({10, 20, 30, 0}));
    EXPECT_THAT(Values(m.GetS()), Near({2, 3, 4, 0}));

    KNyxXMatrix built;
    // Each setter has to preserve what the earlier ones stored; the scaling goes in first and must
    // survive the rotation.
    built.SetS(kS);
    built.SetR(kR);
    built.SetT(kT);
    EXPECT_EQ(built, m);
    built.SetTQS(kT, m.GetQ(), kS);
    EXPECT_EQ(built, m);
    // This quaternion is not of unit length, yet it must act as a plain 90 degree turn about z and
    // leave the scaling alone.
    built.SetQ(KNyxQuaternion(0, 0, 2, 2));
    EXPECT_EQ(built, KNyxXMatrix(kT, {0, 0, 90}, kS));

    // A mirror shows in all three lengths.
    EXPECT_THAT(Values(KNyxXMatrix(kT, kR, {-1, 1, 1}).GetS()), Near({-1, -1, -1, 0}));
    // At and near 90 degrees ordinary angle extraction may snap to the pole, so the angles are
    // read with GetExactR. Together with the scaling of -1, -1, -1 they have to rebuild the
    // mirrored matrix.
    for (const double y : {-90.0, -89.999, 12.0, 89.95, 90.0}) {
        const KNyxXMatrix turned({}, {10, y, 20}, {-1, 1, 1});
        EXPECT_EQ(KNyxXMatrix({}, GetExactR(turned), turned.GetS()), turned) << y;
        built.SetTQS({}, turned.GetQ(), turned.GetS());
        EXPECT_EQ(built, turned) << y;
        built.SetT(kT);
        EXPECT_EQ(built, KNyxXMatrix(kT, {10, y, 20}, {-1, 1, 1})) << y;
    }
    // Flat nodes keep their rotation when they move.
    const KNyxVector4 turned(89.95, 10, 85);
    for (const KNyxVector4& scaling : {KNyxVector4(2, 0, 4), KNyxVector4(0, 3, 0), KNyxVector4(0, 0, 4)}) {
        KNyxXMatrix flat(kT, turned, scaling);
        flat.SetT({1, 2, 3});
        EXPECT_EQ(flat, KNyxXMatrix({1, 2, 3}, turned, scaling));
    }
}

TEST(XMatrix, ProductsApplyTheRightOperandFirst)
{
    const KNyxXMatrix a(kT, kR, kS), b({1, 0, 0}, {90, 0, 0}, {1, 1, 2});
    const KNyxVector4 point(1, 2, 3, 9);
    EXPECT_EQ((a * b).MultT(point), a.MultT(b.MultT(point)));
    // Traced by hand: scaling makes (1, 2, 6), the 90 degree turn about x gives (1, -6, 2), and
    // the translation adds 1 to x. The point's own fourth component, 9, plays no part.
    EXPECT_EQ(b.MultT(point), KNyxVector4(2, -6, 2));
    EXPECT_EQ(a.MultT(point)[3], 0);
    EXPECT_EQ(a.Inverse().MultT(a.MultT(point)), point);
    EXPECT_EQ((a * b).Inverse() * (a * b), KNyxXMatrix());
    // A scale of 1e-11 is too flat for Inverse, which answers with the identity. InvertScaled
    // handles evenly tiny or huge scalings and gives the identity for an axis of exactly 0.
    EXPECT_EQ(KNyxXMatrix(kT, {}, {1, 1, 1e-11}).Inverse(), KNyxXMatrix());
    for (const double scaling : {1e-9, 1e-4, 1e9}) {
        const KNyxXMatrix scaled(kT, kR, {scaling, 2 * scaling, 3 * scaling});
        EXPECT_EQ(InvertScaled(scaled) * scaled, KNyxXMatrix()) << scaling;
    }
    EXPECT_EQ(InvertScaled(KNyxXMatrix(kT, kR, {1, 0, 1})), KNyxXMatrix());

    // MultR combines rotations alone, 90 + 10 = 100; the scaling of 2 doesn't distort the angle.
    EXPECT_THAT(Values(KNyxXMatrix(kT, {90, 0, 0}, {2, 2, 2}).MultR({10, 0, 0})), Near({100, 0, 0, 0}));
    EXPECT_THAT(Values(a.MultS({2, 2, 2})), Near({4, 6, 8, 0}));
    EXPECT_EQ(KNyxXMatrix({}, {90, 0, 0}, {1, 1, 1}).MultQ({0, 0, 0, 1}),
              KNyxQuaternion(M_SQRT1_2, 0, 0, M_SQRT1_2));

    // The compound operator keeps the translation, whereas the binary one returns a matrix whose
    // translation is 0.
    KNyxXMatrix scaled = a;
    scaled *= 2.0;
    EXPECT_THAT(Values(scaled.GetT()), ElementsAre(5, 6, 7, 0));
    EXPECT_THAT(Values((a * 2.0).GetT()), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(Values((a / 0.5).GetS()), Near({4, 6, 8, 0}));
}

TEST(XMatrix, TreatsTheFourthColumnApart)
{
    KNyxXMatrix m;
    for (int i = 0; i < 4; ++i)
        m[i][3] = 10 + i;
    // Copying resets the first three entries of the column to 0 and takes the 13. Assignment also
    // takes the 13 but leaves the target's own entries, here the 5.
    EXPECT_THAT(Values(KNyxXMatrix(m).GetColumn(3)), ElementsAre(0, 0, 0, 13));
    KNyxXMatrix assigned;
    assigned[0][3] = 5;
    assigned = m;
    EXPECT_THAT(Values(assigned.GetColumn(3)), ElementsAre(5, 0, 0, 13));
    EXPECT_EQ(m, KNyxXMatrix());
    EXPECT_NE(KNyxMatrix(m), KNyxXMatrix());
    EXPECT_THAT(Values(m.Transpose().GetRow(3)), ElementsAre(10, 11, 12, 13));

    // The same storage as another type.
    KgeAMatrix& shared = m;
    shared = KgeAMatrix(KgeTVector(1, 2, 3));
    EXPECT_THAT(Values(m.GetRow(3)), ElementsAre(1, 2, 3, 1));
}

TEST(XMatrix, ConvertsAnglesInEveryRotationOrder)
{
    const int axes[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}};
    for (int order = 0; order <= 7; ++order) {
        SCOPED_TRACE(order);
        KNyxXMatrix m(kT, {}, {1, 1, 1}), expected;
        // V2M replaces the whole matrix: the translation kT set before is gone, as expected has
        // none.
        KNyxXMatrix::V2M(m, kR, ERotationOrder(order));
        if (order != eSphericXYZ) {
            // The table's six rows serve orders 0 to 5, and order 7 wraps round to the first row.
            // The spherical order has no row and must not reach this loop.
            for (int axis : axes[order % 7]) {
                KNyxVector4 turn;
                turn[axis] = kR[axis];
                expected = KNyxXMatrix({}, turn, {1, 1, 1}) * expected;
            }
            EXPECT_EQ(m, expected);
        }
        KNyxVector4 r(0, 0, 0, 8);
        // The uniform scaling of 3 must not affect the angles, and the fourth component of r keeps
        // its 8.
        KNyxXMatrix::M2V(r, m * 3.0, ERotationOrder(order));
        EXPECT_THAT(Values(r), Near({10, 20, 30, 8}));
    }
}

TEST(Matrix, InvertsAndMultiplies)
{
    KNyxMatrix m(kT, kR, kS);
    // The projective column makes the fourth component of a result depend on the point, so the
    // round trip works only if MultNormalize divides by it.
    m.SetColumn(3, {0.1, 0.2, -0.3, 2});
    EXPECT_EQ(m * m.Inverse(), KNyxMatrix());
    EXPECT_EQ(m.Inverse() * m, KNyxMatrix());
    const KNyxVector4 point(1, 2, 3);
    EXPECT_EQ(m.Inverse().MultNormalize(m.MultNormalize(point)), point);
    const KNyxMatrix other(KNyxVector4(1, 2, 3), KNyxQuaternion(0, 1, 0, 1), kS);
    EXPECT_EQ((m * other).MultNormalize(point), m.MultNormalize(other.MultNormalize(point)));
    EXPECT_EQ((m + other) - other, m);

    // An empty row makes the matrix singular, and the inverse is then the identity.
    m.SetRow(1, {});
    EXPECT_EQ(m.Inverse(), KNyxMatrix());
}

TEST(Matrix, SplitsIntoElements)
{
    KNyxVector4 t, shear, scale;
    KNyxQuaternion q;
    double sign = 5;
    KNyxMatrix m(kT, kR, kS);
    // Row 0 has length 2, so adding it three times puts 6 along the first axis. The shear is
    // reported relative to the y scale: 6 / 3 = 2.
    m.SetRow(1, m.GetRow(1) + m.GetRow(0) * 3);
    m.GetElements(t, q, shear, scale, sign);
    EXPECT_THAT(Values(t), ElementsAre(5, 6, 7, 1));
    EXPECT_EQ(KNyxXMatrix(kT, kR, kS).GetQ(), q);
    EXPECT_THAT(Values(scale, 3), Near({2, 3, 4}));
    EXPECT_THAT(Values(shear, 3), Near({2, 0, 0}));
    EXPECT_EQ(sign, 1);

    // Three negative scales are a mirror: the rotation stays the same and the mirror is reported
    // through sign.
    KNyxMatrix(kT, kR, {-2, -3, -4}).GetElements(t, q, shear, scale, sign);
    EXPECT_EQ(KNyxXMatrix(kT, kR, kS).GetQ(), q);
    EXPECT_EQ(sign, -1);
    KNyxMatrix(kT, kR, {2, 0, 4}).GetElements(t, q, shear, scale, sign);
    EXPECT_EQ(KNyxXMatrix(kT, kR, kS).GetQ(), q);
    // With all axes at zero sign is not written, so the caller's value remains.
    sign = 5;
    KNyxMatrix(kT, kR, {}).GetElements(t, q, shear, scale, sign);
    EXPECT_EQ(sign, 5);
}
