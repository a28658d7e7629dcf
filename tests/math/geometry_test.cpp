/*
 * Checks the geometry functions with inputs whose results can be worked out by hand: vectors, view
 * and axis frames, rotations, box fitting, triangulation and rays on spheres. Several tests share
 * HasRows, which compares the axes of a matrix. Exact comparisons are used where the arithmetic
 * leaves no rounding, and small tolerances elsewhere. Degenerate input, such as parallel axes or
 * zero directions, is covered along with the plain cases.
 */
#include "nyxfilesdk/math/geometry.h"

#include <gmock/gmock.h>

#include <vector>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace
{

// A row has four numbers, so the rows begin at 0, 4 and 8.
bool HasRows(const double* m, const KgeTVector& row0, const KgeTVector& row1, const KgeTVector& row2)
{
    return KgeTVector(m) == row0 && KgeTVector(m + 4) == row1 && KgeTVector(m + 8) == row2;
}

} // namespace

TEST(Geometry, VectorsKeepTheirW)
{
    // Copy construction sets w to 1, while assignment takes over the 7.
    KgVector v(1, 2, 3, 7), copy(v), assigned;
    assigned = v;
    EXPECT_EQ(copy.w, 1);
    EXPECT_EQ(assigned.w, 7);
    // This is the cross product: (1, 2, 3) x (0, 0, 1) = (2, -1, 0). It leaves w alone.
    assigned *= KgVector(0, 0, 1);
    EXPECT_TRUE(assigned == KgVector(2, -1, 0));
    EXPECT_EQ(assigned.w, 7);
    KgVector zero(0, 0, 0, 5);
    // A vector without length cannot be scaled to 1 and must come back as zeros, not as NaN.
    zero.Normalize();
    EXPECT_EQ(zero.w, 5);
    EXPECT_THAT(zero.GetNormalizedVector().Vector4(), ElementsAre(0, 0, 0, 1));
}

TEST(Geometry, LooksAtTargets)
{
    KgeAMatrix m;
    KLookAtRoll2Transformation(m, {}, KgeTVector(0, 0, -10), 0, KgeTVector(0, 1, 0));
    // The rows are the view direction, the up direction and their cross product: (0, 0, -1) x (0,
    // 1, 0) = (1, 0, 0).
    EXPECT_TRUE(HasRows(m, {0, 0, -1}, {0, 1, 0}, {1, 0, 0}));

    KLookAtRoll2Transformation(m, KgeTVector(1, 2, 3), KgeTVector(5, 2, 3), 30, KgeTVector(0, 1, 0));
    KgeTVector position, target;
    double roll;
    KTransformation2LookAtRoll(target, &roll, position, m);
    EXPECT_EQ(position, KgeTVector(1, 2, 3));
    // A matrix does not hold the distance to the target, which was 4, so the target comes back one
    // unit ahead.
    EXPECT_EQ(target, KgeTVector(2, 2, 3));
    EXPECT_NEAR(roll, 30, 1e-12);
}

TEST(Geometry, BuildsFrames)
{
    KgeRMatrix r;
    // Returns the length of the first vector, which becomes the first row. The second vector gives
    // the third row.
    EXPECT_EQ(ComputeAxisRM(r, KgeTVector(2, 0, 0), KgeTVector(0, 1, 0)), 2);
    EXPECT_TRUE(HasRows(r, {1, 0, 0}, {0, 0, -1}, {0, 1, 0}));
    // Parallel vectors span no frame, so the matrix becomes the identity, but the length is still
    // returned.
    EXPECT_EQ(ComputeAxisRM(r, KgeTVector(2, 0, 0), KgeTVector(1, 0, 0)), 2);
    EXPECT_EQ(KgeMatrixCompare(r, KgeRMatrix(), 0), 0);

    const double skewed[4][4] = {{2, 0, 0}, {1, 3, 0}, {1, 1, 1}};
    r = skewed;
    Orthogonalize(r);
    // Row 0 keeps its direction. Row 1 loses its part along x, so (1, 3, 0) becomes (0, 3, 0) and
    // then (0, 1, 0). Row 2 keeps what is left, the z axis.
    EXPECT_TRUE(HasRows(r, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}));

    KgeAMatrix m;
    double area2, sine;
    ThreePointsTransform(m, area2, sine, {}, KgeTVector(3, 0, 0), KgeTVector(0, 3, 0));
    // Twice the area is 3 * 3 = 9, and divided by both side lengths this gives a sine of 1. The
    // frame sits at the mean of the points, (1, 1, 0), with the normal as first row.
    EXPECT_EQ(area2, 9);
    EXPECT_EQ(sine, 1);
    EXPECT_TRUE(HasRows(m, {0, 0, 1}, {M_SQRT1_2, M_SQRT1_2, 0}, {-M_SQRT1_2, M_SQRT1_2, 0}));
    EXPECT_EQ(KgeTVector(m), KgeTVector(1, 1, 0));
}

TEST(Geometry, TurnsAboutAxes)
{
    const KgeRVector turns[] = {{70, 0, 0}, {0, 70, 0}, {0, 0, 70}};
    // The angles serve as axes here, 70 units long, so the length of an axis must not matter.
    for (const KgeRVector& turn : turns)
        EXPECT_EQ(KgeMatrixCompare(KgeMatrixRotation(70, KgeTVector(turn)), KgeRMatrix(turn), 1e-12), 0);
    // An axis without length gives no turn.
    EXPECT_EQ(KgeMatrixCompare(KgeMatrixRotation(70, {}), KgeRMatrix(), 0), 0);

    const KgVector o(1, 1, 1);
    // Seen from o the points lie along x and along y, a quarter turn about z whatever their
    // distances.
    EXPECT_EQ(KgeMatrixCompare(GetRotMatrixWith2Points(o, {3, 1, 1}, {1, 9, 1}), KgeRMatrix(0, 0, 90), 1e-12),
              0);
    // Opposite directions leave the axis open, and the result is the identity.
    EXPECT_EQ(KgeMatrixCompare(GetRotMatrixWith2Points(o, {3, 1, 1}, {-5, 1, 1}), KgeRMatrix(), 0), 0);

    // The point (4, 3, 0) is 5 away; at height 4 it comes to (3, 4, 0).
    KgeRMatrix r;
    double point[] = {4, 3, 0};
    GetRToH(r, {}, KgeTVector(point), 4);
    KgeVectorMultMatrix(point, point, r);
    EXPECT_EQ(KgeTVector(point), KgeTVector(3, 4, 0));
    // Height 9 is out of reach for a point 5 away, so it turns straight up and keeps its distance.
    GetRToH(r, {}, KgeTVector(point), 9);
    KgeVectorMultMatrix(point, point, r);
    EXPECT_EQ(KgeTVector(point), KgeTVector(0, 5, 0));
}

TEST(Geometry, BlendsRotationsTheShorterWay)
{
    KgeRMatrix r;
    // The short way from 170 to -170 is 20 degrees across 180. Averaging the angles would give 0
    // instead.
    KgeLinearInterpolation(r, KgeRMatrix(0, 0, 170), KgeRMatrix(0, 0, -170), 0.5);
    EXPECT_EQ(KgeMatrixCompare(r, KgeRMatrix(0, 0, 180), 1e-12), 0);
    // A weight above 1 stops at the second rotation.
    KgeLinearInterpolation(r, KgeRMatrix(0, 0, 10), KgeRMatrix(0, 0, 20), 2);
    EXPECT_EQ(KgeMatrixCompare(r, KgeRMatrix(0, 0, 20), 0), 0);
    KgeTVector t;
    KgeLinearInterpolation(t, KgeTVector(0, 4, 0), KgeTVector(4, 0, 0), 0.25);
    EXPECT_EQ(t, KgeTVector(1, 3, 0));
}

TEST(Geometry, FitsBoxes)
{
    // The expected numbers are x, y, width and height for a 100 by 50 box in a 200 by 200 one.
    // Fitting doubles it to 200 by 100 and centers it at y = 50. Filling takes the factor 4, so
    // the width is 400 and x is (200 - 400) / 2 = -100.
    const struct
    {
        bool center, resize, keepRatio, fill;
        std::vector<double> expected;
    } cases[] = {{true, true, true, false, {0, 50, 200, 100}},
                 {true, true, true, true, {-100, 0, 400, 200}},
                 {true, true, false, false, {0, 0, 200, 200}},
                 {false, false, true, false, {0, 0, 100, 50}}};
    for (const auto& [center, resize, keepRatio, fill, expected] : cases) {
        double box[4];
        KFitBoxInBox(100, 50, 0, 0, 200, 200, center, resize, keepRatio, fill, false, box, box + 1, box + 2,
                     box + 3);
        EXPECT_THAT(box, ElementsAreArray(expected));
    }
}

TEST(Geometry, TriangulatesPolygons)
{
    const std::vector<int> expected[] = {{},
                                         {0, 1, 2},
                                         {0, 1, 2, 2, 3, 0},
                                         {0, 1, 2, 2, 3, 0, 0, 3, 4},
                                         {0, 1, 2, 2, 3, 0, 0, 3, 5, 3, 4, 5},
                                         {0, 1, 2, 2, 3, 0, 0, 3, 6, 3, 4, 6, 6, 4, 5}};
    // A polygon with n corners has n - 2 triangles of three indices each, so two corners give an
    // empty list.
    for (int n = 2; n <= 7; ++n) {
        std::vector<int> indices(size_t(3 * (n - 2)));
        KTriangulation(indices.data(), n);
        EXPECT_EQ(indices, expected[n - 2]);
    }
}

TEST(Geometry, MeasuresAnglesOfTriangles)
{
    // The angle lies opposite the first side: (16 + 25 - 9) / (2 * 4 * 5) = 0.8.
    EXPECT_DOUBLE_EQ(TriangleBaseAngle(3, 4, 5), std::acos(0.8));
    // These sides form no triangle. The cosine would be -49, and it must be limited to -1 before
    // acos.
    EXPECT_DOUBLE_EQ(TriangleBaseAngle(10, 1, 1), M_PI);
}

TEST(Geometry, FindsRaysOnSpheres)
{
    const KgVector center(0, 0, 0), origin(0, 0, -5), ahead(0, 0, 1);
    KgVector hit(9, 9, 9);
    EXPECT_FALSE(IntersectRayWithSphere(hit, center, 1, origin, {0, 1, 0}, true));
    EXPECT_FALSE(IntersectRayWithSphere(hit, center, 1, origin, {0, 0, 0}, true));
    // A miss must leave the output untouched.
    EXPECT_TRUE(hit == KgVector(9, 9, 9));
    // The last argument picks the nearer point at z = -1, or with false the farther one at z = 1.
    EXPECT_TRUE(IntersectRayWithSphere(hit, center, 1, origin, ahead, true));
    EXPECT_TRUE(hit == KgVector(0, 0, -1));
    EXPECT_TRUE(IntersectRayWithSphere(hit, center, 1, origin, ahead, false));
    EXPECT_TRUE(hit == KgVector(0, 0, 1));

    // A pass at 1.5 aims at 0.5 and takes the far side; one at 3.5 comes back from the far edge on the near
    // side.
    const std::pair<double, int> passes[] = {{1.5, 1}, {3.5, -1}, {1e10, 0}};
    for (auto [pass, side] : passes) {
        ASSERT_TRUE(IntersectRayWithWrapSphere(hit, center, 1, {pass, 0, -5}, ahead)) << pass;
        EXPECT_NEAR(hit.Length(), 1, 1e-3);
        // Gives 1 on the far side, -1 on the near side, which faces the origin at z = -5, and 0
        // close to the edge.
        EXPECT_EQ((hit.z > 0.1) - (hit.z < -0.1), side) << pass;
    }
    // A sphere without radius and a ray without direction have no hit, even with wrapping.
    EXPECT_FALSE(IntersectRayWithWrapSphere(hit, center, 0, origin, ahead));
    EXPECT_FALSE(IntersectRayWithWrapSphere(hit, center, 1, origin, {0, 0, 0}));
    // Rays that only touch.
    const KgVector aside = KgVector(3, -1, 2).GetNormalizedVector(), along = aside * KgVector(1, 1, 1);
    for (int radius = 1; radius <= 50; ++radius) {
        ASSERT_TRUE(IntersectRayWithWrapSphere(hit, center, radius, aside * radius - along * 9, along));
        EXPECT_NEAR(hit.Length(), radius, 1e-6);
    }
}
