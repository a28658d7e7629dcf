/*
 * Checks a geometry with all that hangs on it: control points, normals, shapes with their
 * animation, deformers, pivot and stored content. The fixture makes a geometry and a node but
 * leaves them apart, because shape channels depend on whether the two are joined, and tests join
 * them where needed. Points come from one small formula, so a value that is read back shows which
 * point it was. Later tests combine these parts by cloning, assigning and unloading a geometry
 * whose shapes and deformers must follow or stay behind.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/geometry/memory_stream.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using Element = KNyxLayerElement;

namespace
{

// Makes points that can be told apart: Point(2) is (2, 4, 6) with a w of 1.
KNyxVector4 Point(double x) { return {x, 2 * x, 3 * x, 1}; }

} // namespace

class GeometryTest : public ManagerTest
{
protected:
    // The shape grows as points are set in ascending order, and point i holds Point(i). Its name
    // is empty, since AddShape is given the name to use.
    KNyxShape* MakeShape(int pointCount)
    {
        KNyxShape* shape = KNyxShape::Create(mManager, "");
        for (int i = 0; i < pointCount; ++i)
            shape->SetControlPointAt(Point(i), i);
        return shape;
    }

    KNyxGeometry* mGeometry = KNyxGeometry::Create(mManager, "geometry");
    KNyxNode* mNode = KNyxNode::Create(mManager, "node");
};

TEST_F(GeometryTest, KeepsControlPointsWithTheirNormals)
{
    mGeometry->SetControlPointAt(Point(1), Point(0), 0); // without normals, not even the point
    EXPECT_EQ(mGeometry->GetControlPoints(), nullptr);
    // Setting index 2 on an empty geometry makes three points. The ones skipped over are all zero,
    // including w, and index -1 is ignored.
    mGeometry->SetControlPointAt(Point(1), 2);
    mGeometry->SetControlPointAt(Point(1), -1);
    EXPECT_EQ(mGeometry->GetControlPointsCount(), 3);
    EXPECT_EQ(mGeometry->GetControlPoints()[1][3], 0);
    // Shrinking discards the points for good, so the x of 1 once held at index 2 comes back as 0.
    mGeometry->SetControlPointCount(1);
    mGeometry->SetControlPointCount(3);
    EXPECT_EQ(mGeometry->GetControlPoints()[2][0], 0);

    mGeometry->InitNormals();
    KNyxLayerElementNormal* normals = mGeometry->GetLayer(0)->GetNormals();
    EXPECT_EQ(normals->GetMappingMode(), Element::eByControlPoint);
    EXPECT_EQ(mGeometry->GetNormals()->GetCount(), 3);
    // Passing a count switches the same element to one normal per polygon vertex, so the pointer
    // taken above stays in use.
    mGeometry->InitNormals(5);
    EXPECT_EQ(normals->GetMappingMode(), Element::eByPolygonVertex);
    // Once normals exist, this call grows points and normals together, up to 7 each for index 6.
    mGeometry->SetControlPointAt(Point(4), Point(1), 6);
    EXPECT_EQ(mGeometry->GetControlPointsCount(), 7);
    EXPECT_EQ(mGeometry->GetNormals()->GetCount(), 7);

    KNyxGeometryBase::KIndexArray* indices = nullptr;
    // Direct normals have no index array, so the call fails until the reference mode is changed.
    EXPECT_FALSE(mGeometry->GetNormalsIndices(&indices));
    normals->SetReferenceMode(Element::eIndexToDirect);
    ASSERT_TRUE(mGeometry->GetNormalsIndices(&indices));
    // With true an equal normal is looked up and reused: Point(1) already stands at 6. With false
    // it is appended as the eighth normal, at 7.
    mGeometry->SetControlPointNormalAt(Point(1), 0, true);
    EXPECT_EQ(indices->GetAt(0), 6);
    mGeometry->SetControlPointNormalAt(Point(1), 0, false);
    EXPECT_EQ(indices->GetAt(0), 7);

    auto* other = KNyxGeometry::Create(mManager, "");
    // The source has no tangents, so nothing is copied and not even a layer is created.
    other->InitTangents(mGeometry);
    EXPECT_EQ(other->GetLayerCount(), 0);
    other->InitNormals(mGeometry);
    EXPECT_EQ(other->GetNormals()->GetCount(), 8);
}

TEST_F(GeometryTest, TakesANormalFromItsOwnArrays)
{
    mGeometry->SetControlPointAt(Point(3), 0);
    mGeometry->InitNormals();
    // The normal is passed straight from the geometry's own points, while the call grows the
    // arrays from 1 to 1001 entries. Growth can move the storage, so the value has to be taken
    // before that happens.
    mGeometry->SetControlPointAt(Point(1), mGeometry->GetControlPoints()[0], 1000);
    EXPECT_EQ(mGeometry->GetNormals()->GetAt(1000), Point(3));
}

TEST_F(GeometryTest, FindsTheBoxAroundItsPoints)
{
    // Without points the box collapses to zero instead of keeping extreme starting values.
    mGeometry->ComputeBBox();
    EXPECT_EQ(mGeometry->BBoxMax.Get()[0], 0);
    mGeometry->SetControlPointAt({1, -2, 3}, 0);
    mGeometry->SetControlPointAt({-1, 5, 4}, 1);
    mGeometry->ComputeBBox();
    // Each axis is handled on its own, so a corner can mix points: the lowest x comes from the
    // second point and the lowest y from the first.
    EXPECT_EQ(mGeometry->BBoxMin.Get(), nyxVectorTemplate3<double>(-1, -2, 3));
    EXPECT_EQ(mGeometry->BBoxMax.Get(), nyxVectorTemplate3<double>(1, 5, 4));
}

TEST_F(GeometryTest, GivesItsContentAwayAndTakesItBack)
{
    mGeometry->SetControlPointAt(Point(1), 3);
    mGeometry->InitNormals();
    // This second layer stays empty, to show that it is written and restored as well.
    mGeometry->CreateLayer();
    EXPECT_GT(mGeometry->MemoryUsage(), 10 * 32 + 4 * 32);
    MemoryStream stream;
    ASSERT_TRUE(mGeometry->ContentWriteTo(stream));
    mGeometry->ContentClear();
    // Neither count can be negative, so a sum of 0 means that both are.
    EXPECT_EQ(mGeometry->GetControlPointsCount() + mGeometry->GetLayerCount(), 0);
    EXPECT_TRUE(mGeometry->ContentReadFrom(stream));
    EXPECT_EQ(mGeometry->GetControlPoints()[3], Point(1));
    EXPECT_EQ(mGeometry->GetNormals()->GetCount(), 4);
    EXPECT_EQ(mGeometry->GetLayerCount(), 2);

    // Neither a negative count nor one that the stream can't fill does harm.
    for (auto [count, isRead] : {std::pair(-5, true), {INT_MAX, false}}) {
        MemoryStream damaged;
        damaged.Write(&count, sizeof(count));
        // The stream is brought to 100 bytes, count included. That is far too little for INT_MAX
        // points, so reading has to fail, whereas a count of -5 is accepted.
        damaged.mBytes.resize(100);
        EXPECT_EQ(mGeometry->ContentReadFrom(damaged), isRead);
    }
}

TEST_F(GeometryTest, RefusesShapesWithoutANameOfTheirOwn)
{
    KNyxShape* a = MakeShape(1);
    KNyxShape* b = MakeShape(1);
    EXPECT_EQ(mGeometry->AddShape(a, "Smile"), 0);
    // A refusal returns -1, leaves its message behind and adds nothing, which is why b still gets
    // index 1 afterwards.
    const std::tuple<KNyxShape*, const char*, const char*> refused[] = {
        {nullptr, "x", "Parameter is NULL."},
        {a, "x", "Shape already added."},
        {b, nullptr, "Shape name is invalid."},
        {b, "Smile", "Shape name is already used."},
    };
    for (auto [shape, name, error] : refused) {
        EXPECT_EQ(mGeometry->AddShape(shape, name), -1);
        EXPECT_STREQ(mGeometry->GetLastErrorString(), error);
    }
    // Names are compared with regard to case, so "smile" and "Smile" can stand side by side.
    EXPECT_EQ(mGeometry->AddShape(b, "smile"), 1);
    // A destroyed shape leaves the geometry by itself; the later one moves down to index 0.
    a->Destroy();
    EXPECT_EQ(mGeometry->GetShapeCount(), 1);
    EXPECT_STREQ(mGeometry->GetShapeName(0), "smile");
    EXPECT_EQ(mGeometry->AddShape(MakeShape(1), "Smile"), 1); // free again
    // The geometry goes first and must leave b alive, because b is destroyed separately right
    // after it.
    mGeometry->Destroy();
    b->Destroy();
}

TEST_F(GeometryTest, AnimatesShapesThroughTheirChannels)
{
    mNode->CreateTakeNode("Walk");
    mGeometry->AddShape(MakeShape(1), "A");
    // Even with creation allowed there is no channel, because the geometry isn't on a node yet and
    // so has no take to put the curve in.
    EXPECT_EQ(mGeometry->GetShapeChannel(0, true, "Walk"), nullptr);
    EXPECT_EQ(mGeometry->GetLastErrorID(), KNyxGeometry::eNoShapeCurve);
    mNode->SetNodeAttribute(mGeometry);
    mGeometry->AddShape(MakeShape(1), "B");
    mGeometry->SetDefaultShape(0, 25);
    EXPECT_EQ(mGeometry->GetDefaultShape("A"), 25);
    // An index without a shape reads as 0 instead of failing.
    EXPECT_EQ(mGeometry->GetDefaultShape(7), 0);

    // "A" was added before the geometry was on its node and has no curve, while "B" was added
    // afterwards and got one without asking.
    EXPECT_EQ(mGeometry->GetShapeChannel(0, false, "Walk"), nullptr);
    KFCurve* curve = mGeometry->GetShapeChannel("B", false, "Walk");
    ASSERT_NE(curve, nullptr);
    EXPECT_EQ(curve->GetColor()[1], 1); // green, the second colour
    // Take node and geometry give access to the same curve. Index 2 lies past the two shapes and
    // yields null.
    EXPECT_EQ(mNode->GetTakeNode(1)->GetShapeChannel(mGeometry, 1), curve);
    EXPECT_EQ(mNode->GetTakeNode(1)->GetShapeChannel(mGeometry, 2), nullptr);
    curve->KeyAdd(KTime(0));
    EXPECT_TRUE(mGeometry->RemoveShapeChannel("Walk", 1));
    // Removing the channel empties the curve but doesn't delete it, so the pointer can still be
    // used here.
    EXPECT_EQ(curve->KeyGetCount(), 0);
    EXPECT_FALSE(mGeometry->RemoveShapeChannel("Run", 1));
}

TEST_F(GeometryTest, RenamesShapesForOldFiles)
{
    // Numbers start at 1 and are padded to two digits, so index 0 gives 01 and index 99 gives 100.
    EXPECT_EQ(KNyxGeometry::CreateShapeChannelName(0), "Shape 01 (Shape)");
    EXPECT_EQ(KNyxGeometry::CreateShapeChannelName(99), "Shape 100 (Shape)");
    // Trailing spaces go before the suffix is added, and a name that already has the suffix
    // doesn't get it twice.
    EXPECT_EQ(KNyxGeometry::CreateShapeChannelName(KString("Smile  ")), "Smile (Shape)");
    EXPECT_EQ(KNyxGeometry::CreateShapeChannelName(KString("Smile (Shape)")), "Smile (Shape)");

    // Every take is converted, and only then all are reverted.
    mNode->SetNodeAttribute(mGeometry);
    for (const char* take : {"Walk", "Run"})
        mNode->CreateTakeNode(take);
    mGeometry->AddShape(MakeShape(1), "A");
    KFCurveNode* run = mGeometry->FindProperty("A").GetKFCurveNode(false, "Run");
    ASSERT_NE(run, nullptr);
    run->FindOrCreate("A", true);
    // The shape's name is shared by all takes, but channels are renamed one take at a time. The
    // second call must therefore still find the channel "A", although the first has already
    // renamed the shape.
    for (const char* take : {"Walk", "Run"})
        mGeometry->ConvertShapeNamesToV5Format(take);
    EXPECT_STREQ(mGeometry->GetShapeName(0), "Shape 01");
    // Find returns the position of a channel, or -1 if there is none.
    EXPECT_EQ(run->Find("A"), -1);
    EXPECT_EQ(run->Find("Shape 01 (Shape)"), 0);
    for (const char* take : {"Walk", "Run"})
        mGeometry->RevertShapeNamesToV6Format(take);
    EXPECT_STREQ(mGeometry->GetShapeName(0), "A");
    EXPECT_EQ(run->Find("A"), 0);

    // A reader of such a file moves the curve to its place.
    run->FindOrCreate("Shape 01 (Shape)", true)->SetValue(std::array{7.0}.data());
    mGeometry->CleanShapeChannels("Run");
    // The curve under the old file's name replaces the one under "A", and its value of 7 shows
    // that the right one was kept.
    EXPECT_EQ(run->GetCount(), 1);
    EXPECT_EQ(run->Get(0)->FCurveGet()->GetValue(), 7);

    // A trimmed surface must manage the same round trip when its shapes are added through it.
    auto* trimmed = KNyxTrimNurbsSurface::Create(mManager, "");
    trimmed->SetNurbsSurface(KNyxNurbsSurface::Create(mManager, ""));
    mNode->SetNodeAttribute(trimmed);
    trimmed->AddShape(MakeShape(1), "B");
    trimmed->ConvertShapeNamesToV5Format("Run");
    EXPECT_STREQ(trimmed->GetShapeName(0), "Shape 01");
    trimmed->RevertShapeNamesToV6Format("Run");
    EXPECT_STREQ(trimmed->GetShapeName(0), "B");
}

TEST_F(GeometryTest, AppliesItsPivotToPointsShapesAndNormals)
{
    auto* other = KNyxGeometry::Create(mManager, "");
    for (int i = 0; i < 3; ++i)
        mGeometry->SetControlPointAt({1, 0, 0, 5}, i);
    mGeometry->InitNormals();
    mGeometry->SetControlPointNormalAt({1, 0, 0, 1}, 0);
    KNyxShape* shape = MakeShape(2); // fewer points than the geometry
    mGeometry->AddShape(shape, "A");
    mGeometry->SetPivot(KNyxXMatrix({10, 0, 0}, {0, 0, 90}, {2, 2, 2}));
    mGeometry->ApplyPivot();
    // The pivot scales first, then rotates and then moves: (1, 0, 0) becomes (2, 0, 0), then (0,
    // 2, 0), then (10, 2, 0). The w of 5 passes through unchanged.
    EXPECT_EQ(mGeometry->GetControlPoints()[2], KNyxVector4(10, 2, 0));
    EXPECT_EQ(mGeometry->GetControlPoints()[2][3], 5);
    // Point (1, 2, 3) is scaled to (2, 4, 6), turned to (-4, 2, 6) and moved by 10 along x.
    EXPECT_EQ(shape->GetControlPoints()[1], KNyxVector4(10 - 4, 2, 6));
    // A normal is turned only; neither the move nor the scale of 2 shows in it.
    EXPECT_EQ(mGeometry->GetNormals()->GetAt(0), KNyxVector4(0, 1, 0));
    KNyxXMatrix pivot;
    EXPECT_EQ(other->GetPivot(pivot), KNyxXMatrix());

    // A stretch with a mirror keeps normals at right angles to tangents.
    shape->InitNormals();
    shape->GetNormals()->SetAt(0, {3, 4, 0});
    auto* tangents = KNyxLayerElementTangent::Create(mGeometry, "");
    mGeometry->GetLayer(0)->SetTangents(tangents);
    tangents->GetDirectArray().Add({4, -3, 0});
    mGeometry->SetPivot(KNyxXMatrix({}, {}, {-9, 16, 1}));
    mGeometry->ApplyPivot();
    // Normals are divided by the scale: (3 / -9, 4 / 16) points along (-4, 3), and the length of 5
    // is kept. Multiplying instead would tilt the normal against the surface.
    EXPECT_EQ(shape->GetNormals()->GetAt(0), KNyxVector4(-4, 3, 0));
    // Tangents are multiplied: (-36, -48) brought back to length 5 is (-3, -4). Its product with
    // the normal (-4, 3) is 12 - 12 = 0, so the right angle holds.
    EXPECT_EQ(tangents->GetDirectArray().GetAt(0), KNyxVector4(-3, -4, 0));
}

TEST_F(GeometryTest, ClonesAllThatBelongsToIt)
{
    mNode->SetNodeAttribute(mGeometry);
    mGeometry->SetControlPointAt(Point(1), 0);
    mGeometry->InitNormals();
    mGeometry->AddShape(MakeShape(4), "A");
    mGeometry->SetDefaultShape("A", 30);
    // The take was not created on the node beforehand, so the channel is requested with creation
    // allowed.
    mGeometry->GetShapeChannel(0, true, "Walk")->KeyAdd(KTime(0));
    mGeometry->SetPivot(KNyxXMatrix({1, 2, 3}, {}, {1, 1, 1}));
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    skin->AddCluster(KNyxCluster::Create(mManager, ""));
    EXPECT_EQ(mGeometry->AddDeformer(skin), 0);

    // Both clone types must bring copies of shapes and deformers. Each clone is destroyed before
    // the next is made, so the second round also shows that the original lost nothing.
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxGeometry* clone = mGeometry->TypedClone(nullptr, type);
        ASSERT_NE(clone, nullptr);
        EXPECT_EQ(clone->GetControlPoints()[0], Point(1));
        EXPECT_EQ(clone->GetNormals()->GetCount(), 1);
        EXPECT_EQ(clone->GetShape(0)->GetControlPointsCount(), 4);
        EXPECT_NE(clone->GetShape(0), mGeometry->GetShape(0));
        EXPECT_EQ(clone->GetDefaultShape("A"), 30);
        EXPECT_EQ(clone->GetShapeChannel(0, false, "Walk")->KeyGetCount(), 1);
        KNyxXMatrix pivot;
        EXPECT_EQ(clone->GetPivot(pivot).GetT(), KNyxVector4(1, 2, 3));
        auto* copy = static_cast<KNyxSkin*>(clone->GetDeformer(0, KNyxDeformer::eSkin));
        ASSERT_NE(copy, nullptr);
        EXPECT_NE(copy, skin);
        EXPECT_EQ(copy->GetClusterCount(), 1);
        clone->Destroy();
    }
    EXPECT_EQ(mGeometry->TypedClone(nullptr, KNyxObject::ECloneType(0)), nullptr);
    // The index counts within the requested kind, so the skin at 0 is no answer to a request for a
    // vertex cache.
    EXPECT_EQ(mGeometry->GetDeformer(0, KNyxDeformer::eVertexCache), nullptr);
    EXPECT_STREQ(mGeometry->GetLastErrorString(), "Parameter out of range.");
    EXPECT_EQ(mGeometry->RemoveDeformer(0), skin);
    EXPECT_EQ(mGeometry->GetDeformerCount(), 0);
}

TEST_F(GeometryTest, LeavesOthersWhatItSharesWithThemWhenItIsAssignedTo)
{
    auto* other = KNyxGeometry::Create(mManager, "other");
    // Weak pointers turn false once their object is gone, which lets the test see what the
    // assignment destroyed.
    KNyxWeakPointer<KNyxShape> shared = MakeShape(1), own = MakeShape(1);
    KNyxWeakPointer<KNyxSkin> skin = KNyxSkin::Create(mManager, "");
    for (KNyxGeometry* geometry : {mGeometry, other}) {
        geometry->AddShape(shared, "shared");
        geometry->AddDeformer(skin);
    }
    mGeometry->AddShape(own, "own");
    *mGeometry = *other;
    // Copying from itself must not first clear the list that it is about to read.
    other->CopyShapes(other);
    other->CopyDeformers(other);
    // The shape that mGeometry alone used is destroyed, whereas those also attached to the other
    // geometry survive. Deleting all former content would leave the other with dangling shapes and
    // deformers.
    ASSERT_TRUE(shared && skin && !own);
    EXPECT_EQ(other->GetShape(0), shared);
    EXPECT_EQ(other->GetDeformer(0), skin);
    EXPECT_EQ(mGeometry->GetShapeCount(), 1);
    EXPECT_EQ(mGeometry->GetDeformerCount(), 1);
}

TEST_F(GeometryTest, ClonesContentThatIsStoredAway)
{
    TempFilePeripheral peripheral;
    KNyxDocument* document = KNyxDocument::Create(mManager, "");
    document->SetPeripheral(&peripheral);
    // The geometry has to belong to the document, whose peripheral takes the content when it is
    // unloaded.
    document->ConnectSrcObject(mGeometry);
    mGeometry->SetControlPointAt(Point(1), 2);
    mGeometry->AddShape(MakeShape(3), "A");
    ASSERT_EQ(mGeometry->ContentUnload() + mGeometry->GetShape(0)->ContentUnload(), 2);
    const KNyxGeometry* clone = mGeometry->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(clone->GetControlPointsCount(), 3);
    EXPECT_EQ(clone->GetShape(0)->GetControlPointsCount(), 3);
    // Cloning delivers the stored points without leaving the original loaded.
    EXPECT_FALSE(mGeometry->ContentIsLoaded());
    // The document holds a pointer to the local peripheral, so it is destroyed while that still
    // exists.
    document->Destroy();
}
