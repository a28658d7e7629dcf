/*
 * Shows where KNyxVector4 uses four components and where just three: arithmetic includes the last
 * one, while equality, distance and normalising leave it out. The quaternion tests compose
 * spherical angles and take them apart again, with composing done in degrees and decomposing in
 * radians.
 */
#include "nyxfilesdk/math/vector.h"

#include "nyxfilesdk/base/containers/array.h"

#include <gmock/gmock.h>

#include <vector>

using namespace nyxsdk_cm_infra;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace
{

std::vector<double> Values(const KNyxVector4& v) { return {v[0], v[1], v[2], v[3]}; }
std::vector<double> Values(const KNyxQuaternion& q) { return {q[0], q[1], q[2], q[3]}; }
auto Near(std::vector<double> expected) { return Pointwise(DoubleNear(1e-12), expected); }

} // namespace

TEST(Vector, ArithmeticTakesAllComponents)
{
    const KNyxVector4 a(1, 2, 3, 4), b(2, 4, 8, 16);
    EXPECT_THAT(Values(a + b), ElementsAre(3, 6, 11, 20));
    EXPECT_THAT(Values(b - a), ElementsAre(1, 2, 5, 12));
    EXPECT_THAT(Values(a * b), ElementsAre(2, 8, 24, 64));
    EXPECT_THAT(Values(b / a), ElementsAre(2, 2, 8 / 3.0, 4));
    EXPECT_THAT(Values(-(a + 1) * 2), ElementsAre(-4, -6, -8, -10));
    EXPECT_THAT(Values((a - 1) / 2), ElementsAre(0, 0.5, 1, 1.5));
    KNyxVector4 c = a;
    // The divisor is an element of the vector being changed. Read again after c[1] had become 1,
    // it would leave 3 instead of 1.5 in the third component.
    c /= c[1];
    EXPECT_THAT(Values(c), ElementsAre(0.5, 1, 1.5, 2));
    // This operator multiplies component by component and doesn't chain rotations.
    EXPECT_THAT(Values(KNyxQuaternion(1, 2, 3, 4) * KNyxQuaternion(2, 2, 2, 2)), ElementsAre(2, 4, 6, 8));
}

TEST(Vector, GeometryTakesThree)
{
    EXPECT_THAT(Values(KNyxVector4()), ElementsAre(0, 0, 0, 0));
    // A three-component source gets a fourth component of 1, unlike the default constructor's 0;
    // the cross product also returns 1 there.
    EXPECT_THAT(Values(KNyxVector4(nyxVectorTemplate3<double>(1, 2, 3))), ElementsAre(1, 2, 3, 1));
    EXPECT_THAT(Values(KNyxVector4(1, 0, 0, 5).CrossProduct({0, 1, 0, 5})), ElementsAre(0, 0, 1, 1));
    // The four-component type compares with a tolerance between 5e-7 and 2e-6, while KNyxVector2
    // already notices a difference of 1e-7.
    EXPECT_EQ(KNyxVector4(1, 2, 3, 4), KNyxVector4(1, 2 + 5e-7, 3, 9));
    EXPECT_NE(KNyxVector4(1, 2, 3, 4), KNyxVector4(1, 2 + 2e-6, 3, 4));
    EXPECT_NE(KNyxVector2(1, 2), KNyxVector2(1, 2.0000001));
    EXPECT_EQ(KNyxVector4(1, 2, 3, 100).Distance({1, 5, 7, 0}), 5);
    EXPECT_EQ(KNyxVector2(1, 2).Distance({4, 6}), 5);

    KNyxVector4 v(3, 4, 0, 7), zero(0, 0, 0, 5);
    v.Normalize();
    // A vector of length zero is left as it is instead of being divided by 0.
    zero.Normalize();
    EXPECT_THAT(Values(v), Near({0.6, 0.8, 0, 7}));
    EXPECT_THAT(Values(zero), ElementsAre(0, 0, 0, 5));

    KArrayTemplate<KNyxVector4> array;
    array.Add({1, 2, 3, 4});
    // Find goes by the vector's own equality, so a slightly different z and another fourth
    // component still match index 0.
    EXPECT_EQ(array.Find({1, 2, 3 + 5e-7, 0}), 0);
}

TEST(Vector, AlignsDirections)
{
    // Directions run from the first point to b and to c: in the third case (2, 0, 0) and (0, 4,
    // 0), which are 90 degrees apart about z. In the last case b equals the first point and gives
    // no direction, yet the call succeeds with zero angles. The fourth component stays 7.
    const struct
    {
        KNyxVector4 b, c;
        std::vector<double> angles;
    } cases[] = {{{3, 1, 1}, {9, 1, 1}, {0, 0, 0, 7}},
                 {{3, 1, 1}, {-4, 1, 1}, {180, 0, 0, 7}},
                 {{3, 1, 1}, {1, 5, 1}, {0, 0, 90, 7}},
                 {{1, 1, 1}, {1, 5, 1}, {0, 0, 0, 7}}};
    for (const auto& [b, c, expected] : cases) {
        KNyxVector4 angles(1, 2, 3, 7);
        EXPECT_TRUE(KNyxVector4::AxisAlignmentInEulerAngle({1, 1, 1}, b, c, angles));
        EXPECT_THAT(Values(angles), Near(expected));
    }
}

TEST(Quaternion, TakesSphericalAnglesApart)
{
    // The last ones have a small swing about one axis, and sines that rounding carries beyond 1.
    const KNyxVector4 cases[] = {{0, 0, 0},      {30, 20, 10}, {-170, -80, 60},
                                 {10, 1e-4, 90}, {90, 180, 0}, {0, 0, 180}};
    for (const KNyxVector4& angles : cases) {
        KNyxQuaternion q;
        q.ComposeSphericalXYZ(angles);
        EXPECT_NEAR(KgeQuaternionNorm2(q), 1, 1e-15);
        // With y or z at 180 different angles describe the same rotation, so the input can't be
        // recovered and a fixed answer of π for all three is expected.
        if (angles[1] < 180 && angles[2] < 180) {
            EXPECT_THAT(Values(q.DecomposeSphericalXYZ() / kDegToRad),
                        Near({angles[0], angles[1], angles[2], 0}));
        } else {
            // The x axis lies on its opposite: no swing can be told.
            EXPECT_THAT(Values(q.DecomposeSphericalXYZ()), Near({M_PI, M_PI, M_PI, 0}));
        }
    }
    // A length of 2 must not matter: this is still a half turn about x.
    EXPECT_THAT(Values(KNyxQuaternion(2, 0, 0, 0).DecomposeSphericalXYZ()), Near({M_PI, 0, 0, 0}));
}
