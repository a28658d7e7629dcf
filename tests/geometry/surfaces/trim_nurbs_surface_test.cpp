/*
 * Checks surfaces trimmed by boundaries: how boundaries fall into regions, when they are valid,
 * what lies inside them, and how the trimmed surface passes points and shapes on to the surface
 * under it. A boundary is a chain of 2D curves, here of order 2, so that they run straight from
 * one control point to the next. The first boundary of a region is its outer one, marked by a flag
 * from which the regions can be rebuilt. Copies share the surface under the original.
 */
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using Points = std::vector<std::pair<double, double>>;

class TrimTest : public ManagerTest
{
protected:
    KNyxNurbsCurve* MakeCurve(const Points& points, KNyxNurbsCurve::EType type = KNyxNurbsCurve::eClosed)
    {
        auto* curve = KNyxNurbsCurve::Create(mManager, "");
        curve->SetOrder(2);
        curve->SetDimension(KNyxNurbsCurve::e2D);
        // This has to come before the pointer is taken, as the loop below writes points.size()
        // points through it.
        curve->InitControlPoints(int(points.size()), type);
        KNyxVector4* point = curve->GetControlPoints();
        for (auto [x, y] : points)
            *point++ = {x, y, 0};
        return curve;
    }
    KNyxBoundary* MakeBoundary(const Points& points)
    {
        auto* boundary = KNyxBoundary::Create(mManager, "");
        boundary->AddCurve(MakeCurve(points));
        return boundary;
    }

    KNyxTrimNurbsSurface* mTrimmed = KNyxTrimNurbsSurface::Create(mManager, "trimmed");
    KNyxNurbsSurface* mSurface = KNyxNurbsSurface::Create(mManager, "surface");
    const Points kSquare = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
};

TEST_F(TrimTest, GroupsBoundariesIntoRegions)
{
    EXPECT_FALSE(mTrimmed->AddBoundary(nullptr));
    EXPECT_EQ(mTrimmed->GetBoundaryCount(0), -1);
    KNyxBoundary* boundaries[3];
    for (int i = 0; i < 3; ++i) {
        // The first boundary opens a region by itself. This call makes the next one start a second
        // region.
        if (i == 2)
            mTrimmed->BeginTrimRegion();
        EXPECT_TRUE(mTrimmed->AddBoundary(boundaries[i] = MakeBoundary(kSquare)));
        EXPECT_EQ(boundaries[i]->OuterBoundary.Get(), i != 1);
    }
    auto check = [](const KNyxTrimNurbsSurface& trimmed, std::vector<int> counts) {
        EXPECT_EQ(trimmed.GetTrimRegionCount(), int(counts.size()));
        for (size_t i = 0; i < counts.size(); ++i)
            EXPECT_EQ(trimmed.GetBoundaryCount(int(i)), counts[i]) << i;
    };
    check(*mTrimmed, {2, 1});
    EXPECT_EQ(mTrimmed->GetBoundary(0, 1), boundaries[2]);
    EXPECT_EQ(mTrimmed->GetBoundary(1, 1), nullptr);

    // A copy that goes through a file finds its regions again.
    mTrimmed->SetNurbsSurface(mSurface);
    KNyxTrimNurbsSurface* copy = mTrimmed->TypedClone(nullptr, KNyxObject::eCloneCopy);
    check(*copy, {2, 1});
    copy->RebuildRegions();
    check(*copy, {2, 1});
    EXPECT_EQ(copy->GetNurbsSurface(), mSurface);
    EXPECT_EQ(copy->GetBoundary(0)->GetCurveCount(), 1);

    // The flags now read false, true, false. The first boundary has to start a region whatever its
    // flag says, and gets the flag set. The second starts the next region and the third joins it,
    // which gives {1, 2}.
    for (int i = 0; i < 3; ++i)
        boundaries[i]->OuterBoundary.Set(i == 1);
    mTrimmed->RebuildRegions();
    check(*mTrimmed, {1, 2});
    EXPECT_TRUE(boundaries[0]->OuterBoundary.Get());

    // The boundaries are appended to the same list they are read from, so the copying has to end
    // with the three that were there at the start.
    copy->CopyBoundaries(*copy);
    check(*copy, {2, 1, 2, 1});
    copy->ClearBoundaries();
    check(*copy, {});
    EXPECT_TRUE(copy->AddBoundary(MakeBoundary(kSquare)));
    check(*copy, {1});
    // The weak pointer shows that assignment destroys the curves of the boundaries it replaces.
    const KNyxWeakPointer<KNyxNurbsCurve> replaced(copy->GetBoundary(0)->GetCurve(0));
    *copy = *mTrimmed;
    EXPECT_FALSE(replaced);
}

TEST_F(TrimTest, TellsValidBoundaries)
{
    EXPECT_TRUE(mTrimmed->IsValid());
    mTrimmed->AddBoundary(MakeBoundary(kSquare));
    EXPECT_FALSE(mTrimmed->IsValid()); // without a surface
    mTrimmed->SetNurbsSurface(mSurface);
    EXPECT_TRUE(mTrimmed->IsValid());
    mTrimmed->BeginTrimRegion();
    // An outer boundary has to run counterclockwise. Region 0 is still valid by itself, the
    // surface as a whole is not.
    mTrimmed->AddBoundary(MakeBoundary({kSquare.rbegin(), kSquare.rend()})); // clockwise
    EXPECT_TRUE(mTrimmed->IsValid(0));
    EXPECT_FALSE(mTrimmed->IsValid());

    auto* unknown = KNyxBoundary::Create(mManager, "");
    // As an open curve the square ends at (0, 1) and not where it began, so nothing closes the
    // loop.
    unknown->AddCurve(MakeCurve(kSquare, KNyxNurbsCurve::EType(-1))); // counts as open
    EXPECT_FALSE(unknown->IsValid());

    auto* boundary = KNyxBoundary::Create(mManager, "");
    EXPECT_FALSE(boundary->IsValid());
    boundary->AddCurve(MakeCurve({{0, 0}, {1, 0}, {1, 1}}, KNyxNurbsCurve::eOpen));
    EXPECT_FALSE(boundary->IsValid());
    // The gap of 0.000002 between the curves is within the normal tolerance, but not within that
    // of the strict check.
    boundary->AddCurve(MakeCurve({{1, 1.000002}, {0, 0}}, KNyxNurbsCurve::eOpen));
    EXPECT_TRUE(boundary->IsValid());
    EXPECT_FALSE(boundary->IsValid(true)); // the knots, all 0, clamp the ends
    boundary->GetCurve(1)->GetControlPoints()[0][1] = 1;
    EXPECT_TRUE(boundary->IsValid(true));
    boundary->GetCurve(0)->SetDimension(KNyxNurbsCurve::e3D);
    EXPECT_FALSE(boundary->IsValid());
}

TEST_F(TrimTest, FindsWhatIsInsideABoundary)
{
    struct Case
    {
        Points loop;
        std::pair<double, double> point;
        bool isInside;
    };
    const Points diamond = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
    const Points notched = {{0, 0}, {4, 0}, {4, 3}, {2, 1}, {0, 3}};
    // Points at x = 0 in the diamond and x = 2 in the notched shape lie in line with corners,
    // where two edges meet and must not be counted twice. At x = 3 the notched top is at y = 2, so
    // 1.5 is inside. At x = 2 it dips to 1, so 2 is outside.
    for (const Case& c : {Case{kSquare, {0.5, 0.5}, true},
                          {kSquare, {0.5, 1.5}, false},
                          {kSquare, {0.5, -0.5}, false},
                          {kSquare, {1.5, 0.5}, false},
                          {kSquare, {1, 0.5}, true}, // on a vertical edge
                          {kSquare, {0, 0.5}, true},
                          {diamond, {0, 0}, true}, // below a corner
                          {diamond, {0, -2}, false},
                          {notched, {2, 0.5}, true},
                          {notched, {2, 2}, false},
                          {notched, {3, 1.5}, true}}) {
        EXPECT_EQ(MakeBoundary(c.loop)->IsPointInControlHull({c.point.first, c.point.second, 0}), c.isInside)
            << c.point.first << ' ' << c.point.second;
    }
    for (int i = 1; i < 50; ++i) { // below a corner, however the slopes of its edges are rounded
        const double x = 0.1 * i;
        EXPECT_TRUE(MakeBoundary({{-1, 0}, {7, 0}, {x, 0.7}})->IsPointInControlHull({x, 0.1, 0})) << x;
    }
    for (const Points& loop : {kSquare, diamond, notched, Points(notched.rbegin(), notched.rend())}) {
        KNyxBoundary* boundary = MakeBoundary(loop);
        KNyxVector4 point = boundary->ComputePointInBoundary();
        EXPECT_TRUE(boundary->IsPointInControlHull(point));
        // The point is found close to the first control point, whichever way the loop runs.
        EXPECT_LT(point.Distance(*boundary->GetCurve(0)->GetControlPoints()), 0.011);
    }
    EXPECT_TRUE(MakeBoundary(notched)->IsCounterClockwise());
    EXPECT_FALSE(MakeBoundary({notched.rbegin(), notched.rend()})->IsCounterClockwise());
    EXPECT_FALSE(MakeBoundary({{1, 0}, {1, 1}, {1, 2}})->IsCounterClockwise());
    EXPECT_FALSE(KNyxBoundary::Create(mManager, "")->IsCounterClockwise());
}

TEST_F(TrimTest, TellsWhetherSegmentsMeet)
{
    // The using-declaration makes the method accessible under this name.
    // &Boundary::LineSegmentIntersect still has the type of a pointer to a member of KNyxBoundary,
    // so it can be called on the plain boundary made below.
    struct Boundary : KNyxBoundary
    {
        using KNyxBoundary::LineSegmentIntersect;
    };
    struct Case
    {
        KNyxVector4 a1, a2, b1, b2;
        bool doMeet;
    };
    KNyxBoundary& boundary = *KNyxBoundary::Create(mManager, "");
    for (const Case& c : {Case{{0, 0, 0}, {2, 2, 0}, {0, 2, 0}, {2, 0, 0}, true},
                          {{0, 0, 0}, {1, 1, 0}, {1, 1, 0}, {2, 0, 0}, true},  // at their ends
                          {{0, 0, 0}, {2, 2, 0}, {1, 1, 0}, {3, 3, 0}, false}, // in one line
                          {{1, 0, 0}, {1, 2, 0}, {0, 1, 0}, {2, 1, 0}, true},
                          {{0, 1, 0}, {2, 1, 0}, {1, 0, 0}, {1, 2, 0}, true},
                          {{0, 0, 0}, {1, 0, 0}, {2, -1, 0}, {2, 1, 0}, false}}) {
        EXPECT_EQ((boundary.*&Boundary::LineSegmentIntersect)(c.a1, c.a2, c.b1, c.b2), c.doMeet)
            << c.a2[0] << c.a2[1] << ' ' << c.b2[0] << c.b2[1];
    }
}

TEST_F(TrimTest, HasThePointsAndShapesOfItsSurface)
{
    auto* shape = KNyxShape::Create(mManager, "");
    EXPECT_EQ(mTrimmed->GetControlPointsCount(), 0);
    EXPECT_EQ(mTrimmed->GetLastErrorID(), KNyxGeometry::eNoError);
    EXPECT_EQ(mTrimmed->AddShape(shape, "smile"), -1);
    EXPECT_EQ(mTrimmed->GetLastErrorID(), 10);
    EXPECT_STREQ(mTrimmed->GetLastErrorString(), "");

    mTrimmed->SetNurbsSurface(mSurface);
    // Setting point 4 of a surface without points makes it hold five, and the trimmed surface
    // counts the same five.
    mSurface->SetControlPointAt({1, 2, 3}, 4);
    EXPECT_EQ(mTrimmed->GetControlPointsCount(), 5);
    EXPECT_EQ(mTrimmed->GetControlPoints(), mSurface->GetControlPoints());
    mTrimmed->ComputeBBox();
    EXPECT_EQ(mTrimmed->BBoxMax.Get()[2], 3);
    auto* node = KNyxNode::Create(mManager, "");
    node->SetNodeAttribute(mTrimmed);
    EXPECT_EQ(mTrimmed->AddShape(shape, "smile"), 0);
    EXPECT_EQ(mSurface->GetShape(0), shape);
    // The shape itself is kept by the surface, while its property is found on the trimmed surface,
    // which is the one attached to the node.
    EXPECT_TRUE(mTrimmed->FindProperty("smile").IsValid());
    EXPECT_NE(mTrimmed->GetShapeChannel(0, false, "Default"), nullptr);

    // Both have the same surface, so the copy leaves its shapes alone.
    KNyxTrimNurbsSurface* copy = mTrimmed->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(mTrimmed->GetShape(0), shape);
    EXPECT_EQ(copy->GetShape(0), shape);
}
