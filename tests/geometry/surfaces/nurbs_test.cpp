/*
 * Checks the curve, surface, patch and subdivision classes: how many knots and spans follow from
 * order, point count and form, what kind of curve the knots describe, and what survives copying,
 * resetting and a trip through a stream. Order and control points are set first, since they fix
 * the length of the knot vectors that the tests then write into. The fixture makes a new curve and
 * a new surface in the manager for each test.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/meshes/subdiv.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/geometry/memory_stream.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using testing::Each;
using testing::ElementsAre;

class NurbsTest : public ManagerTest
{
protected:
    static void SetKnots(KNyxNurbsCurve& curve, std::initializer_list<double> knots)
    {
        // Order and control points have to be set before this, as they decide the count. A
        // mismatch returns here, before the copy could run past the knot vector.
        ASSERT_EQ(curve.GetKnotCount(), int(knots.size()));
        std::ranges::copy(knots, curve.GetKnotVector());
    }

    KNyxNurbsCurve* mCurve = KNyxNurbsCurve::Create(mManager, "curve");
    KNyxNurbsSurface* mSurface = KNyxNurbsSurface::Create(mManager, "surface");
};

TEST_F(NurbsTest, CountsKnotsAndSpansByTheForm)
{
    EXPECT_EQ(mCurve->GetKnotVector(), nullptr);
    EXPECT_EQ(mCurve->GetSpanCount(), -1);
    struct Case
    {
        KNyxNurbsCurve::EType type;
        KNyxNurbsSurface::ENurbType surfaceType;
        int knots, spans;
    };
    // With order 3 and 5 points, an open form has 5 + 3 = 8 knots, a closed one 1 more and a
    // periodic one 2 more. The spans are the knots less 2 * 3 - 1, so 3, 4 and 5. Values outside
    // the enumeration count as open but are handed back unchanged.
    for (auto [type, surfaceType, knots, spans] :
         {Case{KNyxNurbsCurve::eOpen, KNyxNurbsSurface::eOpen, 8, 3},
          {KNyxNurbsCurve::eClosed, KNyxNurbsSurface::eClosed, 9, 4},
          {KNyxNurbsCurve::ePeriodic, KNyxNurbsSurface::ePeriodic, 10, 5},
          {KNyxNurbsCurve::EType(-1), KNyxNurbsSurface::ENurbType(3), 8, 3}}) {
        SCOPED_TRACE(type);
        mCurve->SetOrder(3);
        mCurve->InitControlPoints(5, type);
        EXPECT_EQ(mCurve->GetType(), type);
        EXPECT_EQ(mCurve->GetKnotCount(), knots);
        EXPECT_EQ(mCurve->GetSpanCount(), spans);
        mSurface->SetOrder(4, 3);
        mSurface->InitControlPoints(4, KNyxNurbsSurface::eOpen, 5, surfaceType);
        EXPECT_EQ(mSurface->GetNurbVType(), surfaceType);
        EXPECT_EQ(mSurface->GetUKnotCount(), 8);
        EXPECT_EQ(mSurface->GetUSpanCount(), 1);
        EXPECT_EQ(mSurface->GetVKnotCount(), knots);
        EXPECT_EQ(mSurface->GetVSpanCount(), spans);
    }

    // There are always as many knots as counted.
    mCurve->GetKnotVector()[7] = 5;
    // The count grows to 5 + 100 = 105. The knots already there keep their values and the new ones
    // are 0. The vector is fetched again because growing may move it.
    mCurve->SetOrder(100);
    EXPECT_THAT(std::span(mCurve->GetKnotVector(), 105).subspan(8), Each(0));
    EXPECT_EQ(mCurve->GetKnotVector()[7], 5);
    mCurve->Reset();
    EXPECT_EQ(mCurve->GetKnotVector(), nullptr);
    EXPECT_EQ(mCurve->GetControlPointsCount(), 5);
}

TEST_F(NurbsTest, TellsWhatKindOfCurveItIs)
{
    struct Case
    {
        int order, points;
        std::initializer_list<double> knots;
        bool isFull, isBezier;
    };
    // Full multiplicity asks that the first and the last order knots are equal. The Bezier test
    // leaves out the two outermost knots and wants the others in groups of order - 1, so {5, 0, 0,
    // 0, 1, 1, 1, 7} passes it without being full. The fifth case has a single 1 inside at order
    // 4, so it is full but no Bezier curve.
    for (const Case& c : {Case{4, 4, {0, 0, 0, 0, 1, 1, 1, 1}, true, true},
                          {4, 7, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2}, true, true},
                          {4, 4, {0, 0, 0, 0, 1, 2, 2, 3}, false, false},
                          {4, 4, {5, 0, 0, 0, 1, 1, 1, 7}, false, true},
                          {4, 5, {0, 0, 0, 0, 1, 2, 2, 2, 2}, true, false},
                          {2, 3, {0, 1, 2, 3, 4}, false, true}}) {
        SCOPED_TRACE(testing::PrintToString(std::vector(c.knots)));
        mCurve->SetOrder(c.order);
        mCurve->InitControlPoints(c.points, KNyxNurbsCurve::eOpen);
        SetKnots(*mCurve, c.knots);
        EXPECT_EQ(mCurve->FullMultiplicity(), c.isFull);
        EXPECT_EQ(mCurve->IsBezier(), c.isBezier);
        EXPECT_EQ(mCurve->IsPolyline(), c.order == 2);
    }
    // The last case left 3 points. A weight this close to 1 still counts as 1.
    for (KNyxVector4& point : std::span(mCurve->GetControlPoints(), 3))
        point[3] = 1.0000005;
    EXPECT_FALSE(mCurve->IsRational());
    mCurve->GetControlPoints()[1][3] = 0.5;
    EXPECT_TRUE(mCurve->IsRational());
}

TEST_F(NurbsTest, RefusesGridsThatAreTooLarge)
{
    // A check of the product alone would let three of these through: -2 * -3 is 6, and in 32 bits
    // 70,000 * 70,000 wraps to 605,032,704 and 65,536 * -65,535 to 65,536.
    for (auto [u, v] : {std::pair(-2, -3), {0, 5}, {70'000, 70'000}, {65'536, -65'535}}) {
        mSurface->InitControlPoints(u, KNyxNurbsSurface::eOpen, v, KNyxNurbsSurface::eOpen);
        EXPECT_EQ(mSurface->GetControlPointsCount(), 0);
        EXPECT_EQ(mSurface->GetUCount(), 0);
        EXPECT_EQ(mSurface->GetVCount(), 0);
        EXPECT_EQ(mSurface->GetUSpanCount(), -1);
    }
}

TEST_F(NurbsTest, CopiesSurfacesWithTheirCurves)
{
    mSurface->SetOrder(2, 3);
    mSurface->InitControlPoints(2, KNyxNurbsSurface::eOpen, 3, KNyxNurbsSurface::eClosed);
    mSurface->GetVKnotVector()[6] = 9;
    mSurface->SetStep(4, 5);
    mSurface->SetApplyFlipLinks(true);
    mSurface->SetFlipNormals(true);
    auto* node = KNyxNode::Create(mManager, "on it");
    node->SetNodeAttribute(mCurve);
    mCurve->SetOrder(3);
    mSurface->AddCurveOnSurface(node);
    mSurface->AddCurveOnSurface(node);
    mSurface->AddCurveOnSurface(nullptr);
    EXPECT_EQ(mSurface->GetCurveOnSurfaceCount(), 1);

    KNyxNurbsSurface* copy = mSurface->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(copy->GetVKnotVector()[6], 9);
    EXPECT_NE(copy->GetVKnotVector(), mSurface->GetVKnotVector());
    EXPECT_EQ(copy->GetControlPointsCount(), 6);
    EXPECT_EQ(copy->GetVStep(), 5);
    EXPECT_TRUE(copy->GetApplyFlip());
    EXPECT_TRUE(copy->GetFlipNormals());
    ASSERT_EQ(copy->GetCurveOnSurfaceCount(), 1);
    EXPECT_NE(copy->GetCurveOnSurface(0), node);
    EXPECT_STREQ(copy->GetCurveOnSurface(0)->GetName(), "on it");
    const KNyxNurbsCurve* curve = copy->GetCurveOnSurface(0)->GetNurbsCurve();
    EXPECT_TRUE(curve && curve != mCurve && curve->GetOrder() == 3);

    KNyxNode::Create(mManager, "user")->AddChild(node);
    for (int i = 0; i < 3; ++i)
        *mSurface = *copy; // as a program undoes edits
    EXPECT_EQ(node->GetNurbsCurve(), mCurve);
    // The four are node, its parent "user" and one clone for each surface, so the assignments
    // removed the clones of earlier rounds and left node itself alone.
    EXPECT_EQ(mManager->GetSrcObjectCount((const KNyxNode*)nullptr), 4); // one on each surface
    mSurface->AddCurveOnSurface(node);
    EXPECT_TRUE(mSurface->RemoveCurveOnSurface(node));
    EXPECT_FALSE(mSurface->RemoveCurveOnSurface(node));

    mSurface->Reset();
    // Reset empties the grid but leaves the points themselves in place, so the two counts differ.
    EXPECT_EQ(mSurface->GetControlPointsCount(), 6);
    EXPECT_EQ(mSurface->GetUCount(), 0);
    EXPECT_EQ(mSurface->GetNurbVType(), KNyxNurbsSurface::eOpen);
    EXPECT_FALSE(mSurface->GetApplyFlip());

    auto* nurb = KNyxNurb::Create(mManager, "older");
    nurb->InitControlPoints(3, KNyxNurb::eOpen, 2, KNyxNurb::eOpen);
    nurb->GetVMultiplicityVector()[1] = 4;
    KNyxNurb* nurbCopy = nurb->TypedClone();
    EXPECT_THAT(std::span(nurbCopy->GetUMultiplicityVector(), 3), Each(1));
    EXPECT_THAT(std::span(nurbCopy->GetVMultiplicityVector(), 2), ElementsAre(1, 4));
}

TEST_F(NurbsTest, UnloadsPatches)
{
    auto* patch = KNyxPatch::Create(mManager, "patch");
    EXPECT_EQ(patch->GetPatchUType(), KNyxPatch::eLinear);
    patch->InitControlPoints(3, KNyxPatch::eBezier, 5, KNyxPatch::eBSpline);
    patch->SetControlPointAt({1, 2, 3}, 14);
    patch->SetStep(6, 7);
    patch->SetClosed(true, false);
    patch->SetUCapped(true, false);
    patch->SetVCapped(false, true);
    MemoryStream stream;
    ASSERT_TRUE(patch->ContentWriteTo(stream));

    auto* other = KNyxPatch::Create(mManager, "");
    ASSERT_TRUE(other->ContentReadFrom(stream));
    EXPECT_EQ(other->GetPatchVType(), KNyxPatch::eBSpline);
    EXPECT_EQ(other->GetVCount(), 5);
    EXPECT_EQ(other->GetVStep(), 7);
    // The closed flag does not travel through the stream, but the clone below keeps it.
    EXPECT_FALSE(other->GetUClosed());
    EXPECT_TRUE(other->GetUCappedBottom());
    EXPECT_FALSE(other->GetUCappedTop());
    EXPECT_TRUE(other->GetVCappedTop());
    ASSERT_EQ(other->GetControlPointsCount(), 15);
    EXPECT_EQ(other->GetControlPoints()[14][1], 2);
    EXPECT_TRUE(patch->TypedClone()->GetUClosed());

    // The shortened stream is read again from its start. The read fails and must leave the 15
    // points from before.
    stream.mBytes.resize(24);
    stream.mPosition = 0;
    EXPECT_FALSE(other->ContentReadFrom(stream));
    EXPECT_EQ(other->GetControlPointsCount(), 15);
}

TEST_F(NurbsTest, KeepsTheMeshesOfSubdivisionLevels)
{
    auto* subdiv = KNyxSubdiv::Create(mManager, "");
    auto* base = KNyxMesh::Create(mManager, "base");
    auto* fine = KNyxMesh::Create(mManager, "fine");
    EXPECT_FALSE(subdiv->SetBaseMesh(base));
    EXPECT_EQ(subdiv->GetCurrentMesh(), nullptr);
    subdiv->InitSubdivLevel(3, KNyxSubdiv::SubdivScheme(1), KNyxSubdiv::TessPattern(3));
    subdiv->SetBaseMesh(base);
    // Three levels are numbered 0 to 2, so the calls for 3 and -1 are ignored.
    subdiv->SetSubdivLevelMesh(1, fine);
    subdiv->SetSubdivLevelMesh(3, fine);
    subdiv->SetSubdivLevelMesh(-1, fine);
    EXPECT_EQ(subdiv->GetCurrentLevel(), 1);
    EXPECT_EQ(subdiv->GetMesh(0), nullptr);
    EXPECT_EQ(subdiv->GetMesh(1), fine);
    EXPECT_EQ(subdiv->GetMesh(3), nullptr);
    // The base mesh is not level 0, whose slot stays empty, and it is current although level 1 has
    // a mesh. A finest mesh takes its place.
    EXPECT_EQ(subdiv->GetCurrentMesh(), base);
    subdiv->SetFinestMesh(fine);
    EXPECT_EQ(subdiv->GetCurrentMesh(), fine);

    KNyxSubdiv* copy = subdiv->TypedClone(nullptr, KNyxObject::eCloneCopy);
    ASSERT_NE(copy, nullptr);
    // The copy refers to the same meshes instead of cloning them, so destroying one clears the
    // pointer in the copy.
    EXPECT_EQ(copy->GetFinestMesh(), fine);
    EXPECT_EQ(copy->GetTessPattern(), 3);
    fine->Destroy();
    EXPECT_EQ(copy->GetFinestMesh(), nullptr);
    subdiv->InitSubdivLevel(2'000'000'000, {}, {}); // as damaged files have it
    EXPECT_EQ(subdiv->GetBaseMesh(), base);
}
