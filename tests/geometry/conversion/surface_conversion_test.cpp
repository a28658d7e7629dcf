/*
 * Turns NURBS surfaces and patches into one another and into meshes, then compares points,
 * normals, shapes, skins and animation. The helpers build surfaces whose results are known
 * beforehand, such as a cylinder of exact radius, and give them a shape equal to the surface
 * itself. Such a shape must equal whatever is made from the surface, so one comparison covers the
 * whole mapping of points. Conversions in place work through the node; the others return a new
 * geometry and are compared with their source.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/surface_evaluator.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;
using Element = KNyxLayerElement;
using Converter = KNyxGeometryConverter;

class SurfaceConversionTest : public Nyx7Test
{
protected:
    /// Of radius 2, closed in U.
    template <class Nurbs>
    Nurbs* MakeCylinder()
    {
        // U has order 3 with 8 points and V order 2 with 2 points. The 12 knots in U are one more
        // than 8 + 3, for the first point that comes again at the seam; V needs 2 + 2.
        auto* nurbs = Nurbs::Create(mManager, "cylinder");
        nurbs->SetOrder(3, 2);
        nurbs->InitControlPoints(8, Nurbs::eClosed, 2, Nurbs::eOpen);
        std::ranges::copy(std::array{0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4}, nurbs->GetUKnotVector());
        std::ranges::copy(std::array{0, 0, 1, 1}, nurbs->GetVKnotVector());
        const double x[] = {2, 2, 0, -2, -2, -2, 0, 2};
        // The points run round a square of side 4, at its corners and the middles of its sides,
        // once at z = 0 and once at z = 1. y is x shifted by six places. The weight of sqrt(0.5)
        // at the corners makes the quadratic arcs exact circles instead of mere approximations.
        for (int i = 0; i < 16; ++i)
            nurbs->GetControlPoints()[i] = {x[i % 8], x[(i + 6) % 8], double(i / 8),
                                            i % 2 ? std::sqrt(0.5) : 1};
        return nurbs;
    }
    KNyxPatch* MakePatch(KNyxPatch::EPatchType type, int uCount, int vCount)
    {
        auto* patch = KNyxPatch::Create(mManager, "");
        patch->InitControlPoints(uCount, type, vCount, type);
        // A plain grid in x and y. The remainder gives uneven heights, so that mixed up rows or
        // columns show.
        for (int i = 0; i < uCount * vCount; ++i)
            patch->GetControlPoints()[i] = {double(i % uCount), double(i / uCount), double(i * i % 5), 0};
        return patch;
    }
    void AddEqualShape(KNyxGeometry& surface)
    {
        // Any correct conversion weighs the shape's points as it weighs those of the surface, so
        // the result and its shape must coincide.
        auto* shape = KNyxShape::Create(mManager, "");
        for (int i = 0; i < surface.GetControlPointsCount(); ++i)
            shape->SetControlPointAt(surface.GetControlPoints()[i], i);
        surface.AddShape(shape, "same");
    }
    KNyxCluster* AddSkin(KNyxGeometry& surface, int point = 0)
    {
        // One skin with one cluster, which holds a single point with full weight. The index is not
        // checked here, so tests can pass one that is out of range.
        auto* skin = KNyxSkin::Create(mManager, "");
        skin->AddCluster(KNyxCluster::Create(mManager, ""));
        skin->GetCluster(0)->AddControlPointIndex(point, 1);
        surface.AddDeformer(skin);
        return skin->GetCluster(0);
    }
    static void ExpectSamePoints(const KNyxGeometryBase* a, const KNyxGeometryBase* b)
    {
        // A failed ASSERT leaves only this helper; the calling test goes on.
        ASSERT_TRUE(a && b);
        ASSERT_EQ(a->GetControlPointsCount(), b->GetControlPointsCount());
        for (int i = 0; i < a->GetControlPointsCount(); ++i)
            ASSERT_LT(a->GetControlPoints()[i].Distance(b->GetControlPoints()[i]), 1e-9) << i;
    }

    Converter mConverter{mManager};
    KNyxNode* mNode = KNyxNode::Create(mManager, "node");
};

TEST_P(SurfaceConversionTest, ACylinderKeepsItsRadius)
{
    for (KNyxGeometry* cylinder :
         std::initializer_list<KNyxGeometry*>{MakeCylinder<KNyxNurb>(), MakeCylinder<KNyxNurbsSurface>()}) {
        mNode->SetNodeAttribute(cylinder);
        ASSERT_TRUE(mConverter.TriangulateInPlace(mNode));
        KNyxMesh* mesh = mNode->GetMesh();
        // The four spans in U have four steps each, and the closing column is not repeated: 16.
        // The one span in V has four steps and both ends: 5.
        ASSERT_EQ(mesh->GetControlPointsCount(), 16 * 5);
        for (int i = 0; i < 16 * 5; ++i) {
            const KNyxVector4 point = mesh->GetControlPoints()[i], normal = mesh->GetNormals()->GetAt(i);
            EXPECT_NEAR(std::hypot(point[0], point[1]), 2, 1e-12);
            // The point lies 2 from the axis, so the product reaches 2 * length only if the normal
            // points straight along the radius.
            EXPECT_NEAR(std::abs(normal[0] * point[0] + normal[1] * point[1]), 2 * normal.Length(), 1e-12);
        }
        mesh->BuildMeshEdgeArray();
        // 16 * 5 edges run round the rings, 16 * 4 run up and 16 * 4 are diagonals.
        EXPECT_EQ(mesh->GetMeshEdgeCount(), 16 * 5 + 2 * 16 * 4); // no edge twice at the seam
        auto at = [&](int corner) { return mesh->GetControlPoints()[mesh->GetPolygonVertex(0, corner)]; };
        // The first triangle must wind so that its own normal points the same way as the stored
        // one.
        EXPECT_GT((at(1) - at(0)).CrossProduct(at(2) - at(0)).DotProduct(mesh->GetNormals()->GetAt(0)), 0);
    }
}

TEST_P(SurfaceConversionTest, APatchAndItsNurbsLieOnOneSurface)
{
    // The third number is the step of the NURBS that matches step 2 of the patch. A Bezier piece
    // spans three intervals between points but only one between knots, hence 3 * 2 = 6; for the
    // other types the intervals match.
    for (auto [type, uCount, samples] :
         {std::tuple{KNyxPatch::eBezier, 6, 6}, {KNyxPatch::eBSpline, 5, 2}, {KNyxPatch::eLinear, 3, 2}}) {
        for (bool isClosed : {false, true}) {
            KNyxPatch* patch = MakePatch(type, uCount, 7);
            patch->SetClosed(isClosed, false);
            patch->SetStep(2, 2);
            KNyxNurb* nurb = mConverter.ConvertPatchToNurb(patch);
            nurb->SetStep(samples, samples);
            ExpectSamePoints(mConverter.TriangulatePatch(patch), mConverter.TriangulateNurb(nurb));
        }
    }
    // A cardinal patch has no NURBS counterpart, so null is returned.
    EXPECT_FALSE(mConverter.ConvertPatchToNurbsSurface(MakePatch(KNyxPatch::eCardinal, 4, 4)));
}

TEST_P(SurfaceConversionTest, APatchFacesTheSameWayWhateverItBecomes)
{
    auto convert = [&](bool (Converter::*toNurbs)(KNyxNode*)) {
        KNyxPatch* patch = MakePatch(KNyxPatch::eLinear, 2, 2);
        // Made flat, the patch has the same normal everywhere, and the first one stands for all.
        for (int i = 0; i < 4; ++i)
            patch->GetControlPoints()[i][2] = 0;
        mNode->SetNodeAttribute(patch);
        // A null pointer skips the step through a NURBS and triangulates the patch directly.
        EXPECT_TRUE(!toNurbs || (mConverter.*toNurbs)(mNode));
        EXPECT_TRUE(mConverter.TriangulateInPlace(mNode));
        return mNode->GetMesh()->GetNormals()->GetAt(0);
    };
    const KNyxVector4 normal = convert(nullptr);
    // The length rules out a zero normal, with which the two comparisons below would prove little.
    EXPECT_NEAR(normal.Length(), 1, 1e-12);
    EXPECT_EQ(convert(&Converter::ConvertPatchToNurbInPlace), normal);
    EXPECT_EQ(convert(&Converter::ConvertPatchToNurbsSurfaceInPlace), normal);
}

TEST_P(SurfaceConversionTest, WhatIsMadeFromAGeometryMovesInTheSameLayers)
{
    // The lambda returns the pointer with its own type, so the geometry can go straight to the
    // converter methods that take that type.
    auto animate = [&](auto* geometry) {
        AddEqualShape(*geometry);
        KNyxProperty::Create(geometry, "same", DTDouble)
            .ConnectSrcObject(KNyxAnimCurveNode::Create(mManager, "layered"));
        return geometry;
    };
    auto* mesh = animate(KNyxMesh::Create(mManager, ""));
    auto* patch = animate(MakePatch(KNyxPatch::eLinear, 3, 3));
    auto* nurb = animate(MakeCylinder<KNyxNurb>());
    auto* surface = animate(MakeCylinder<KNyxNurbsSurface>());
    bool isSound = true;
    for (int i = 0; KNyxGeometry * made : std::initializer_list<KNyxGeometry*>{
                        mConverter.TriangulateMesh(mesh), mConverter.TriangulateMesh2(mesh, isSound),
                        mConverter.TriangulatePatch(patch), mConverter.ConvertPatchToNurb(patch),
                        mConverter.ConvertNurbToNurbsSurface(nurb), mConverter.FlipNurb(nurb, true, true),
                        mConverter.FlipNurbsSurface(surface, true, true)})
        EXPECT_TRUE(made->FindProperty("same").GetSrcObject<KNyxAnimCurveNode>()) << i++;
}

TEST_P(SurfaceConversionTest, StitchesSeamsAndMendsPoles)
{
    KNyxPatch* patch = MakePatch(KNyxPatch::eLinear, 5, 5);
    // One step for each interval puts the mesh points on the 25 control points, which makes the
    // indices below easy to follow.
    patch->SetStep(1, 1);
    patch->SetClosed(true, true);
    // The first row shrinks to a single point, as at the pole of a sphere. The surface has no
    // direction along U there, so a plain cross product of its derivatives would give a zero
    // normal.
    std::fill_n(patch->GetControlPoints(), 5, KNyxVector4(2, -1, 0));
    KNyxMesh* mesh = mConverter.TriangulatePatch(patch);
    ASSERT_EQ(mesh->GetPolygonCount(), 50);
    // Six corners make up one cell, so corner 24 starts the fifth cell of the first row. Its right
    // side wraps round to the points 0 and 5.
    EXPECT_THAT(std::span(mesh->GetPolygonVertices() + 24, 6), ElementsAre(4, 9, 0, 0, 9, 5));
    // The last cell wraps both ways: over to column 0 and up to row 0.
    EXPECT_THAT(std::span(mesh->GetPolygonVertices() + 144, 6), ElementsAre(24, 4, 20, 20, 4, 0));
    // This corner uses point 0, yet its texture coordinate is u = 1, not the 0 of the first
    // column. Sharing it as the point is shared would run the texture backwards across the last
    // cell.
    EXPECT_EQ(mesh->GetTextureUVIndex(8, 2), 19);
    EXPECT_EQ(mesh->GetLayer(0)->GetUVs()->GetDirectArray().GetAt(19).Distance({1, 0}), 0);
    EXPECT_GT(mesh->GetNormals()->GetAt(3).Length(), 0);
    // The points of the pole coincide, so they also have to agree on their normal.
    EXPECT_EQ(mesh->GetNormals()->GetAt(3), mesh->GetNormals()->GetAt(0));
}

TEST_P(SurfaceConversionTest, ComputesBasisFunctionsOfAnyOrder)
{
    const double knots[] = {0, 0, 0, 0, 1, 2, 3, 3, 3, 3};
    // At 0.5 the first function is (1 - 0.5)^3 = 1/8. The five values add up to 1, as basis
    // functions must.
    for (int i = 0; double expected : {1. / 8, 19. / 32, 25. / 96, 1. / 48, 0.})
        EXPECT_NEAR(KNYXNURBSurfaceEvaluator::NurbsBasis(0.5, i++, 4, knots), expected, 1e-15);
    // The derivative of (1 - u)^3 is -3 * (1 - u)^2, which is -0.75 at 0.5.
    EXPECT_NEAR(KNYXNURBSurfaceEvaluator::NurbsBasisDerivative(0.5, 0, 4, knots), -0.75, 1e-15);

    // Even points in one piece of order 6 give even samples. The weights are 0, as new points have them.
    auto* nurb = KNyxNurb::Create(mManager, "");
    nurb->SetOrder(6, 6);
    nurb->InitControlPoints(6, KNyxNurb::eOpen, 6, KNyxNurb::eOpen);
    // Order 6 needs 6 + 6 = 12 knots. The last six are set to 1, and the first six stay as
    // InitControlPoints made them.
    std::fill_n(nurb->GetUKnotVector() + 6, 6, 1);
    std::fill_n(nurb->GetVKnotVector() + 6, 6, 1);
    for (int i = 0; i < 36; ++i)
        nurb->GetControlPoints()[i] = {double(i % 6), double(i / 6), 0, 0};
    AddEqualShape(*nurb);
    mNode->SetNodeAttribute(nurb);
    ASSERT_TRUE(mConverter.AddTriangulatedMeshGeometry(mNode, 1));
    // Evenly spaced points make the surface linear, x = 5u and y = 5v. The samples lie 0.25 apart
    // in rows of five, so number 8 is column 3 of row 1: 5 * 0.75 and 5 * 0.25.
    EXPECT_EQ(mNode->GetMesh()->GetControlPoints()[8], KNyxVector4(3.75, 1.25, 0));
    ExpectSamePoints(mNode->GetMesh(), mNode->GetMesh()->GetShape(0));
}

TEST_P(SurfaceConversionTest, RefusesWhatCannotBeSampled)
{
    // In turn: an order too low, one above the two points in V, one so large that sizes overflow,
    // steps whose product overflows, a missing point, a knot that falls, a knot that is no number,
    // and a V range of no length.
    void (*const damages[])(KNyxNurbsSurface&) = {
        [](auto& s) { s.SetOrder(1, 2); },
        [](auto& s) { s.SetOrder(3, 3); },
        [](auto& s) { s.SetOrder(2'000'000'000, 2); },
        [](auto& s) { s.SetStep(INT_MAX, INT_MAX); },
        [](auto& s) { s.SetControlPointCount(15); },
        [](auto& s) { s.GetUKnotVector()[4] = -1; },
        [](auto& s) { s.GetUKnotVector()[4] = NAN; },
        [](auto& s) { std::fill_n(s.GetVKnotVector(), 4, 1); },
    };
    // The first patch has a type that does not exist; the second has three points in U where a
    // Bezier piece needs four.
    std::vector<KNyxGeometry*> surfaces = {MakePatch(KNyxPatch::EPatchType(9), 4, 4),
                                           MakePatch(KNyxPatch::eBezier, 3, 4)};
    for (auto damage : damages) {
        surfaces.push_back(MakeCylinder<KNyxNurbsSurface>());
        damage(*static_cast<KNyxNurbsSurface*>(surfaces.back()));
    }
    for (KNyxGeometry* surface : surfaces) {
        AddEqualShape(*surface);
        AddSkin(*surface);
        mNode->SetNodeAttribute(surface);
        // Counted after AddSkin, so that the surface's own cluster is included. An equal count
        // afterwards shows that a refused conversion leaves no half-made skin in the manager.
        const int clusterCount = KNyxGetManagerSrcCount<KNyxCluster>(mManager);
        EXPECT_FALSE(mConverter.TriangulateInPlace(mNode));
        // The node must keep the surface when the conversion fails.
        EXPECT_EQ(mNode->GetGeometry(), surface);
        EXPECT_EQ(KNyxGetManagerSrcCount<KNyxCluster>(mManager), clusterCount);
    }
}

TEST_P(SurfaceConversionTest, AShapeThatEqualsItsSurfaceEqualsTheMesh)
{
    for (KNyxGeometry* surface :
         std::initializer_list<KNyxGeometry*>{MakeCylinder<KNyxNurb>(), MakePatch(KNyxPatch::eCardinal, 5, 4),
                                              MakePatch(KNyxPatch::eBSpline, 5, 4)}) {
        auto* node = KNyxNode::Create(mManager, "");
        node->SetNodeAttribute(surface);
        AddEqualShape(*surface);
        surface->CreateTakeNode("Walk");
        surface->GetShapeChannel(0, true, "Walk")->SetValue(30);
        AddSkin(*surface);
        ASSERT_TRUE(mConverter.AddTriangulatedMeshGeometry(node, 2));
        KNyxMesh* mesh = node->GetMesh();
        // The mesh is added beside the surface, which remains the node's geometry, while GetMesh
        // finds the mesh.
        EXPECT_EQ(node->GetGeometry(), surface);
        ExpectSamePoints(mesh, mesh->GetShape(0));
        EXPECT_EQ(mesh->GetShapeChannel(0, false, "Walk")->GetValue(), 30);
        EXPECT_FALSE(mConverter.AddAlternateGeometry(node, surface, mesh, nullptr, false));

        // The same through the texture coordinates, for all that a NURBS can express
        mesh->ClearShape();
        // With only three points left in the shape, the others count as unmoved. The result must
        // therefore still equal the mesh.
        surface->GetShape(0)->SetControlPointCount(3);
        KNyxWeightedMapping mapping(surface->GetControlPointsCount(), mesh->GetControlPointsCount());
        const auto* patch = KNyxCast<KNyxPatch>(surface);
        // With true as the last argument the call also converts the shapes onto the mesh, as it
        // had none left after ClearShape.
        const bool isMapped =
            mConverter.ComputeGeometryControlPointsWeightedMapping(surface, mesh, &mapping, true);
        ASSERT_EQ(isMapped, !patch || patch->GetPatchUType() != KNyxPatch::eCardinal);
        if (isMapped)
            ExpectSamePoints(mesh, mesh->GetShape(0));

        ASSERT_TRUE(mConverter.TriangulateInPlace(node));
        ExpectSamePoints(node->GetMesh(), node->GetMesh()->GetShape(0));
    }
}

TEST_P(SurfaceConversionTest, AnimationConvertedAgainReplacesTheFormer)
{
    KNyxNode* node = KNyxNode::Create(mManager, "");
    KNyxGeometry* surface = MakeCylinder<KNyxNurb>();
    node->SetNodeAttribute(surface);
    AddEqualShape(*surface);
    // The channel of a shape is a property with the shape's name, on the surface as well as on the
    // mesh made from it.
    KNyxProperty channel = surface->FindProperty(surface->GetShapeName(0));
    auto* former = KNyxAnimCurveNode::Create(mManager, "");
    auto* current = KNyxAnimCurveNode::Create(mManager, "");
    channel.ConnectSrcObject(former);
    ASSERT_TRUE(mConverter.AddTriangulatedMeshGeometry(node, 2));
    KNyxProperty converted = node->GetMesh()->FindProperty(surface->GetShapeName(0));
    // The mesh is driven by the very same curve node as the surface, not by a copy.
    ASSERT_EQ(converted.GetSrcObject<KNyxAnimCurveNode>(0), former);

    channel.DisconnectSrcObject(former);
    channel.ConnectSrcObject(current);
    ASSERT_TRUE(mConverter.ConvertGeometryAnimation(node, surface, node->GetMesh()));
    EXPECT_EQ(converted.GetSrcObject<KNyxAnimCurveNode>(0), current);
    // Adding the current curve node is not enough. The former one must be disconnected, or both
    // would drive the shape.
    EXPECT_EQ(converted.GetSrcObjectCount<KNyxAnimCurveNode>(), 1);
}

TEST_P(SurfaceConversionTest, FlipsPointsAndLinksApart)
{
    KNyxNurb* nurb = MakeCylinder<KNyxNurb>();
    AddEqualShape(*nurb);
    nurb->InitNormals();
    // The 7 marks the normal of point 1, so that it can be recognised after the flip.
    nurb->GetNormals()->SetAt(1, {7, 0, 0});
    for (int point : {1, 99})
        AddSkin(*nurb, point);
    for (bool swapUV : {false, true}) {
        // The second argument turns the points, the third the indices in clusters. Just one of
        // them is set at a time, to show that neither affects the other.
        KNyxNurb* copy = mConverter.FlipNurb(nurb, swapUV, !swapUV);
        // Swapping U and V turns rows of 8 into rows of 2. Point 1, at column 1 of row 0, moves to
        // column 0 of row 1, which is index 2.
        EXPECT_EQ(copy->GetControlPoints()[swapUV ? 2 : 1], nurb->GetControlPoints()[1]);
        EXPECT_EQ(copy->GetNormals()->GetAt(swapUV ? 2 : 1)[0], 7);
        ExpectSamePoints(copy, copy->GetShape(0));
        EXPECT_EQ(*GetClusters(*copy)[0]->GetControlPointIndices(), swapUV ? 1 : 2);
        // Index 99 has no point to follow and must pass through unchanged.
        EXPECT_EQ(*GetClusters(*copy)[1]->GetControlPointIndices(), 99);
    }
    const int pointCount = nurb->GetControlPointsCount();
    // First a shape with one point too many, then one with too few. The resize of the copy's shape
    // drops the surplus point before the comparison.
    for (int count : {pointCount + 1, 3}) { // the others stay where they are
        nurb->GetShape(0)->SetControlPointCount(count);
        KNyxNurb* copy = mConverter.FlipNurb(nurb, true, false);
        copy->GetShape(0)->SetControlPointCount(pointCount);
        ExpectSamePoints(copy, copy->GetShape(0));
    }
}

TEST_P(SurfaceConversionTest, FlipsTheCurvesOfASurfaceToo)
{
    auto* surface = MakeCylinder<KNyxNurbsSurface>();
    auto* curve = KNyxNurbsCurve::Create(mManager, "");
    curve->SetDimension(KNyxNurbsCurve::e2D);
    curve->InitControlPoints(2, KNyxNurbsCurve::eOpen);
    // The curve lies in the parameter plane of the surface: its x is u and its y is v. Swapping
    // the two directions must swap these as well.
    curve->GetControlPoints()[1] = {3, 0.5, 0, 1};
    auto* trim = KNyxNode::Create(mManager, "trim");
    trim->SetNodeAttribute(curve);
    surface->AddCurveOnSurface(trim);
    mNode->SetNodeAttribute(surface);
    for (bool swapUV : {false, true}) {
        KNyxNurbsSurface* copy = mConverter.FlipNurbsSurface(surface, swapUV, false);
        EXPECT_STREQ(copy->GetName(), "cylinder");
        EXPECT_EQ(copy->GetControlPoints()[swapUV ? 2 : 1], surface->GetControlPoints()[1]);
        EXPECT_EQ(copy->GetCurveOnSurface(0)->GetNurbsCurve()->GetControlPoints()[1],
                  swapUV ? KNyxVector4(0.5, 3, 0, 1) : KNyxVector4(3, 0.5, 0, 1));
        // The copy joins the same node, but the original stays its default attribute.
        EXPECT_EQ(copy->GetNode(), mNode);
        EXPECT_EQ(mNode->GetNodeAttribute(), surface);
        // Removes the copy from the node, so that the second round starts with the original alone.
        copy->Destroy();
    }
    // The copy needs a curve of its own. Had it shared this one, the swap would have changed the
    // original surface too.
    EXPECT_EQ(curve->GetControlPoints()[1], KNyxVector4(3, 0.5, 0, 1));
}

// The suite runs with the first format only. It covers the parameterised tests below this line as
// well as those above.
INSTANTIATE_TEST_SUITE_P(Forms, SurfaceConversionTest, testing::Values(kNyx7Formats[0]));

TEST_P(SurfaceConversionTest, ASurfaceFromAFileLosesNothingOnItsWayToAMesh)
{
    auto* bone = KNyxNode::Create(mManager, "bone");
    // The node is added before the bone, so it is child 0 when the scene is read back.
    mScene->GetRootNode()->AddChild(mNode);
    mScene->GetRootNode()->AddChild(bone);
    KNyxPatch* patch = MakePatch(KNyxPatch::eBezier, 4, 7);
    patch->SetName("table");
    mNode->SetNodeAttribute(patch);
    mNode->AddMaterial(KNyxSurfaceMaterial::Create(mManager, "wood"));
    patch->CreateLayer();
    patch->GetLayer(0)->CreateLayerElementOfType(Element::eMaterials)->SetMappingMode(Element::eAllSame);
    AddEqualShape(*patch);
    patch->SetDefaultShape(0, 25);
    mScene->CreateTake("Walk");
    patch->CreateTakeNode("Walk");
    patch->GetShapeChannel(0, true, "Walk")->KeyAppendFast(0, 80);
    // Point 3 is a corner of the patch, at (3, 0, 3 * 3 % 5) = (3, 0, 4).
    AddSkin(*patch, 3)->SetLink(bone);

    auto saveAndRead = [&] {
        // The scene is replaced by the one that was read. Nodes of the former scene must not be
        // used for the checks, so the node is fetched anew.
        mScene = ThereAndBack();
        return mScene->GetRootNode()->GetChild(0);
    };
    KNyxNode* node = saveAndRead();
    // The node is captured by reference, so the check follows it after the second reading.
    auto check = [&](KNyxNodeAttribute::EAttributeType type) {
        KNyxGeometry* geometry = node->GetGeometry();
        ASSERT_EQ(geometry->GetAttributeType(), type);
        EXPECT_STREQ(geometry->GetName(), "table");
        ExpectSamePoints(geometry, geometry->GetShape(0));
        EXPECT_EQ(geometry->GetDefaultShape(0), 25);
        EXPECT_TRUE(geometry->FindProperty("same").GetSrcObject<KNyxAnimCurveNode>());
        EXPECT_STREQ(geometry->GetLayer(0)->GetMaterials()->GetDirectArray().GetAt(0)->GetName(), "wood");
        const KNyxCluster* cluster = GetClusters(*geometry).at(0);
        EXPECT_STREQ(cluster->GetLink()->GetName(), "bone");
        const double* weights = cluster->GetControlPointWeights();
        // A conversion may spread one control point over several. The heaviest of them must still
        // lie at the corner where the bone held the patch.
        const auto heaviest =
            std::max_element(weights, weights + cluster->GetControlPointIndicesCount()) - weights;
        EXPECT_EQ(geometry->GetControlPoints()[cluster->GetControlPointIndices()[heaviest]],
                  KNyxVector4(3, 0, 4));
    };
    mConverter.ConvertPatchToNurbsSurfaceInPlace(node);
    check(KNyxNodeAttribute::eNurbsSurface);
    mScene->ConvertNurbsSurfaceToNurb();
    check(KNyxNodeAttribute::eNurb);
    // The added mesh must not double the material. It is destroyed again so that the next
    // conversion starts from the NURBS alone.
    ASSERT_TRUE(mConverter.AddTriangulatedMeshGeometry(node, 1));
    EXPECT_EQ(node->GetMaterialCount(), 1);
    node->GetMesh()->Destroy();
    mConverter.ConvertNurbToNurbsSurfaceInPlace(node);
    check(KNyxNodeAttribute::eNurbsSurface);
    mConverter.TriangulateInPlace(node);
    check(KNyxNodeAttribute::eMesh);
    node = saveAndRead();
    check(KNyxNodeAttribute::eMesh);
    // A skin left behind by any step of the chain would be saved along and counted here.
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxSkin>(), 1);
}

TEST_P(SurfaceConversionTest, ConvertsSurfacesThatAreStoredAway)
{
    TempFilePeripheral peripheral;
    auto* scene = KNyxScene::Create(mManager, "");
    scene->SetPeripheral(&peripheral);
    scene->GetRootNode()->AddChild(mNode);
    KNyxPatch* patch = MakePatch(KNyxPatch::eBSpline, 5, 6);
    mNode->SetNodeAttribute(patch);
    AddEqualShape(*patch);
    // Computed while the patch is still in memory, as the yardstick for the three conversions.
    const KNyxMesh* expected = mConverter.TriangulatePatch(patch);
    for (auto convert : {&Converter::ConvertPatchToNurbInPlace, &Converter::ConvertNurbToNurbsSurfaceInPlace,
                         &Converter::TriangulateInPlace}) {
        // The content is unloaded anew before each step, and the count proves that something went.
        // Every conversion thus has to fetch the points and shapes itself before it reads them.
        ASSERT_GT(scene->UnloadContent(), 0);
        ASSERT_TRUE((mConverter.*convert)(mNode));
    }
    ExpectSamePoints(mNode->GetMesh(), expected);
    ExpectSamePoints(mNode->GetMesh()->GetShape(0), expected);
    // The peripheral is a local variable, so the scene that points to it must go first.
    scene->Destroy();
}

TEST_P(SurfaceConversionTest, ProjectsOntoTheNearestTriangle)
{
    // Two tiny sheets, one above the other. The far one comes first.
    KNyxPatch* patch = MakePatch(KNyxPatch::eLinear, 2, 2);
    // The sheet is 4e-4 wide and has 5 * 5 points, 1e-4 apart. A fixed tolerance that took such
    // small triangles for empty ones would miss it.
    for (int i = 0; i < 4; ++i)
        patch->GetControlPoints()[i] = {i % 2 * 4e-4, i / 2 * 4e-4, 5};
    KNyxMesh* source = mConverter.TriangulatePatch(patch);
    // The second sheet lies at z = 5 - 6 = -1, so it is 1 away from the points to be projected and
    // the first is 5 away. Its points are numbered from 25.
    for (int i = 0; i < 25; ++i)
        source->SetControlPointAt(source->GetControlPoints()[i] - KNyxVector4(0, 0, 6), 25 + i);
    for (int i = 0; i < 32 * 3; ++i) {
        if (i % 3 == 0)
            source->BeginPolygon();
        // The 32 triangles are repeated for the second sheet. The array is fetched again for each
        // corner because it grows within the loop.
        source->AddPolygon(25 + source->GetPolygonVertices()[i]);
    }
    auto* mesh = KNyxMesh::Create(mManager, "");
    for (KNyxVector4 point : {KNyxVector4(0, 0, 0), {4e-4, 0, 0}, {-2e-4, 0, 0}, {1.5e-4, 1.5e-4, 0}})
        mesh->SetControlPointAt(point, mesh->GetControlPointsCount());
    mesh->SetPolygons(std::array{3, 1, ~0, 0, 1, ~2});
    mesh->InitNormals(6);
    // Corners 3 and 4 are left without a normal. Their points 0 and 1 have another corner with
    // one, so each point still has a direction to be projected along.
    for (int corner : {0, 1, 2, 5})
        mesh->GetNormals()->SetAt(corner, {0, 0, 1});

    KNyxWeightedMapping mapping(50, 4);
    ASSERT_TRUE(mConverter.ComputeGeometryControlPointsWeightedMapping(source, mesh, &mapping));
    // Points 0 and 1 meet corners of the near sheet. Point 2 lies beyond its edge and is given the
    // source points of its polygon's other two corners. Point 3 falls on the middle of the
    // diagonal between 32 and 36, half to each.
    const std::map<int, double> expected[] = {
        {{25, 1}}, {{29, 1}}, {{25, 0.25}, {29, 0.75}}, {{32, 0.5}, {36, 0.5}}};
    for (int point = 0; point < 4; ++point) {
        ASSERT_EQ(mapping.GetRelations(KNyxWeightedMapping::eDestination, point).size(),
                  expected[point].size());
        for (const auto& relation : mapping.GetRelations(KNyxWeightedMapping::eDestination, point))
            EXPECT_NEAR(relation.mWeight, expected[point].at(relation.mIndex), 1e-9);
    }
    // Adds a fourth corner to the last triangle. A source that has a polygon other than a triangle
    // is refused.
    source->AddPolygon(0);
    EXPECT_FALSE(mConverter.ComputeGeometryControlPointsWeightedMapping(source, mesh, &mapping));
}
