/*
 * Sends nurbs curves, nurbs surfaces, patches and trimmed surfaces through files and checks what
 * comes back. NurbsFiles works on whole scenes: it hangs geometry on nodes of mScene, calls
 * ThereAndBack and compares the scene it gets with the objects still in memory, once for each of
 * kNyx7Formats. NurbsRecords works one level below: a lambda writes single fields with a
 * KRecordWriter, and the reader that FindObjectKind yields fills a fresh object from them. There
 * the fields are often inconsistent, and the checks are on errors, notices and sizes.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/record_fixture.h"

// Geometry is found again by the index of its node below the root, so the order of the AddToScene
// calls is the order that Get counts in.
class NurbsFiles : public Nyx7Test
{
protected:
    /// Gives it points that all differ and puts it on a node of its own.
    template <class T>
    T* AddToScene(T* geometry)
    {
        // Point 3, for example, becomes (3, -3, 1.5) with weight 1.25. The points must exist
        // before this call, since the loop only fills them.
        for (int i = 0; i < geometry->GetControlPointsCount(); ++i)
            geometry->GetControlPoints()[i].Set(i, -i, 0.5 * i, 1 + 0.25 * (i % 2));
        KNyxNode* node = KNyxNode::Create(mManager, "node");
        mScene->GetRootNode()->AddChild(node);
        node->SetNodeAttribute(geometry);
        return geometry;
    }

    // The root must have a child at this index. An attribute of another class gives null, which is
    // why callers assert the result before they use it.
    template <class T>
    static T* Get(const KNyxScene* scene, int node)
    {
        return KNyxCast<T>(scene->GetRootNode()->GetChild(node)->GetNodeAttribute());
    }

    static std::vector<double> GetPoints(const KNyxGeometry& geometry)
    {
        // A control point is four doubles in a row, so the points can be compared as one flat
        // list: 6 points give 24 numbers. The geometry must have points, because the first one is
        // dereferenced.
        const double* points = *geometry.GetControlPoints();
        return {points, points + 4 * geometry.GetControlPointsCount()};
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, NurbsFiles, testing::ValuesIn(kNyx7Formats));

TEST_P(NurbsFiles, BringBackCurves)
{
    std::vector<KNyxNurbsCurve*> curves;
    // The order of this list matters: the loop below expects GetType() to equal the index, so
    // open, closed and periodic have to be 0, 1 and 2.
    for (auto type : {KNyxNurbsCurve::eOpen, KNyxNurbsCurve::eClosed, KNyxNurbsCurve::ePeriodic}) {
        KNyxNurbsCurve* curve = KNyxNurbsCurve::Create(mManager, "curve");
        curve->SetOrder(4);
        curve->SetDimension(KNyxNurbsCurve::e2D);
        curve->InitControlPoints(6, type);
        // Evenly spaced knots let the last one be foretold from the count alone: the last of 10
        // knots is 4.5.
        for (int i = 0; i < curve->GetKnotCount(); ++i)
            curve->GetKnotVector()[i] = 0.5 * i;
        curve->GetLayer(curve->CreateLayer())->SetMaterials(KNyxLayerElementMaterial::Create(curve, "paint"));
        curves.push_back(AddToScene(curve));
    }
    const KNyxScene* scene = ThereAndBack();
    for (int i = 0; i < 3; ++i) {
        const auto* copy = Get<KNyxNurbsCurve>(scene, i);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->GetType(), i);
        EXPECT_EQ(copy->GetDimension(), KNyxNurbsCurve::e2D);
        EXPECT_EQ(GetPoints(*copy), GetPoints(*curves[size_t(i)]));
        // With 6 points of order 4, an open curve has 6 + 4 = 10 knots, a closed one has one more,
        // and a periodic one has order - 1 = 3 more.
        const int knotCount = std::array{10, 11, 13}[size_t(i)];
        // Has to stop the test on a mismatch, because the next line indexes the last knot.
        ASSERT_EQ(copy->GetKnotCount(), knotCount);
        EXPECT_EQ(copy->GetKnotVector()[knotCount - 1], 0.5 * (knotCount - 1));
        EXPECT_TRUE(copy->GetLayer(0) && copy->GetLayer(0)->GetMaterials());
    }
}

TEST_P(NurbsFiles, BringBackSurfacesAndPatches)
{
    // Serves both surface classes, which share these method names. U and V differ in order, step,
    // point count, form and knots, so that an exchange of the two directions shows.
    const auto fill = [&]<class T>(T* surface) {
        surface->SetOrder(2, 3);
        surface->SetStep(5, 6);
        surface->InitControlPoints(2, T::eClosed, 3, T::ePeriodic);
        surface->GetUKnotVector()[1] = 7;
        surface->GetVKnotVector()[2] = 8;
        return AddToScene(surface);
    };
    KNyxNurb* nurb = fill(KNyxNurb::Create(mManager, "nurb"));
    nurb->GetVMultiplicityVector()[2] = 4;
    KNyxNurbsSurface* surface = fill(KNyxNurbsSurface::Create(mManager, "surface"));
    // With these three flags set, the surface in the file has U and V exchanged, and the cluster's
    // indices follow the points.
    surface->SetFlipNormals(true);
    surface->SetApplyFlipUV(true);
    surface->SetApplyFlipLinks(true);
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
    // In a grid of 2 by 3 points, index 2 is u = 0, v = 1. Exchanged, that is u = 1, v = 0 in a
    // grid 3 wide, hence index 1 in the checks below.
    cluster->AddControlPointIndex(2, 1);
    skin->AddCluster(cluster);
    surface->AddDeformer(skin);
    KNyxShape* shape = KNyxShape::Create(mManager, ""); // lacks points
    // Two points against the surface's six: turning the surface over has to cope with a shape that
    // ends early.
    shape->InitControlPoints(2);
    surface->AddShape(shape, "shape");
    KNyxPatch* patch = KNyxPatch::Create(mManager, "patch");
    patch->InitControlPoints(4, KNyxPatch::eBezier, 3, KNyxPatch::eBSpline);
    patch->SetClosed(false, true);
    AddToScene(patch);

    const KNyxScene* scene = ThereAndBack();
    const auto* readNurb = Get<KNyxNurb>(scene, 0);
    ASSERT_TRUE(readNurb);
    // No flip was asked for on this one, so its points come back in the same order.
    EXPECT_EQ(GetPoints(*readNurb), GetPoints(*nurb));
    EXPECT_EQ(readNurb->GetNurbUType(), KNyxNurb::eClosed);
    EXPECT_EQ(readNurb->GetVMultiplicityVector()[2], 4);
    EXPECT_EQ(readNurb->GetUKnotVector()[1], 7);
    EXPECT_EQ(readNurb->GetVStep(), 6);

    const auto* readSurface = Get<KNyxNurbsSurface>(scene, 1);
    ASSERT_TRUE(readSurface);
    EXPECT_TRUE(readSurface->GetFlipNormals());
    // Turned over, in the file alone
    EXPECT_EQ(readSurface->GetUCount(), 3);
    EXPECT_EQ(readSurface->GetUOrder(), 3);
    EXPECT_EQ(readSurface->GetUKnotVector()[2], 8);
    EXPECT_EQ(readSurface->GetControlPoints()[1], surface->GetControlPoints()[2]);
    const auto* readSkin = static_cast<KNyxSkin*>(readSurface->GetDeformer(0));
    ASSERT_TRUE(readSkin && readSkin->GetCluster(0));
    EXPECT_EQ(readSkin->GetCluster(0)->GetControlPointIndices()[0], 1);
    // Export must leave the surface in memory as it was: still 2 points along U, with point 1 in
    // its old place and the short shape no longer than before.
    EXPECT_EQ(surface->GetUCount(), 2);
    EXPECT_EQ(surface->GetControlPoints()[1][0], 1);
    EXPECT_EQ(shape->GetControlPointsCount(), 2);

    const auto* readPatch = Get<KNyxPatch>(scene, 2);
    ASSERT_TRUE(readPatch);
    EXPECT_EQ(readPatch->GetPatchVType(), KNyxPatch::eBSpline);
    EXPECT_TRUE(readPatch->GetVClosed());
    ASSERT_EQ(readPatch->GetControlPointsCount(), 12);
    // AddToScene gave point 11 the weight 1 + 0.25 = 1.25, yet 1 is expected: a patch brings back
    // its positions but not its weights.
    EXPECT_EQ(readPatch->GetControlPoints()[11], KNyxVector4(11, -11, 5.5, 1));
}

TEST_P(NurbsFiles, BringBackTrimmedSurfaces)
{
    KNyxNurbsSurface* surface = KNyxNurbsSurface::Create(mScene, "surface");
    surface->SetOrder(2, 2);
    surface->InitControlPoints(2, KNyxNurbsSurface::eOpen, 2, KNyxNurbsSurface::eOpen);
    KNyxTrimNurbsSurface* trimmed = KNyxTrimNurbsSurface::Create(mManager, "trimmed");
    trimmed->SetNurbsSurface(surface);
    trimmed->SetFlipNormals(true);
    // Each outer boundary opens a region before it is added, so the three boundaries fall into
    // region 0 with two and region 1 with one.
    for (bool isOuter : {true, false, true}) { // a region with a hole, and another one
        KNyxBoundary* boundary = KNyxBoundary::Create(mScene, "boundary");
        boundary->OuterBoundary.Set(isOuter);
        KNyxNurbsCurve* curve = KNyxNurbsCurve::Create(mScene, "curve");
        curve->SetOrder(2);
        curve->InitControlPoints(4, KNyxNurbsCurve::eClosed);
        boundary->AddCurve(curve);
        if (isOuter)
            trimmed->BeginTrimRegion();
        trimmed->AddBoundary(boundary);
    }
    KNyxNode* node = KNyxNode::Create(mManager, "node");
    mScene->GetRootNode()->AddChild(node);
    node->SetNodeAttribute(trimmed);

    auto* copy = Get<KNyxTrimNurbsSurface>(ThereAndBack(), 0);
    ASSERT_TRUE(copy);
    EXPECT_TRUE(copy->GetFlipNormals());
    EXPECT_TRUE(copy->GetNurbsSurface());
    ASSERT_EQ(copy->GetTrimRegionCount(), 2);
    ASSERT_EQ(copy->GetBoundaryCount(0), 2);
    // The boundary's index comes first and the region's second, so this is the hole of region 0.
    EXPECT_EQ(copy->GetBoundary(1, 0)->GetCurveCount(), 1);
    EXPECT_FALSE(copy->GetBoundary(1, 0)->OuterBoundary.Get());
}

TEST_P(NurbsFiles, BringBackRegionsOutsideAScene)
{
    KNyxDocument* shop = KNyxDocument::Create(mScene, "shop");
    KNyxBoundary* boundary = KNyxBoundary::Create(mManager, "boundary");
    // The boundary is added without BeginTrimRegion and still has to count as one region after
    // reading. The surface hangs on a document inside the scene, not on a node.
    KNyxTrimNurbsSurface::Create(shop, "trimmed")->AddBoundary(boundary);
    const auto* readShop = ThereAndBack()->GetSrcObject<KNyxDocument>();
    ASSERT_TRUE(readShop && readShop->GetSrcObject<KNyxTrimNurbsSurface>());
    EXPECT_EQ(readShop->GetSrcObject<KNyxTrimNurbsSurface>()->GetTrimRegionCount(), 1);
}

class NurbsRecords : public RecordTest
{};

TEST_F(NurbsRecords, LeaveAnErrorWhereTheyDontFitTogether)
{
    // One curve record and what reading it must give. The weight fills all numbers written, so it
    // also serves as coordinates and knots; readPoints is the point count left on the curve
    // afterwards.
    struct KCase
    {
        const char* form;
        int points;
        double weight;
        int knots;
        const char* error; // null for none
        int readPoints;
    };
    // At order 2, 4 points need 4 + 2 = 6 knots when open and 7 when closed. The first row also
    // shows that the case of the form's name does not matter. An unknown form leaves no points,
    // while a bad weight or knot count reports an error but keeps all four.
    const KCase cases[] = {
        {"CLOSED", 4, 1, 7, nullptr, 4},
        {"Bent", 4, 1, 6, "Type of nurbs curve unknown (invalid data).", 0},
        {"Open", 4, 0, 6, "Weight of control point must be greater than 0 (invalid data).", 4},
        {"Open", 4, 1, 7, "Knot vector definition error (wrong number of data).", 4},
    };
    for (const KCase& row : cases) {
        SCOPED_TRACE(row.form);
        const std::vector<double> numbers(16, row.weight);
        auto write = [&](KRecordWriter& out) {
            out.Put("Order", 2);
            out.Put("Form", row.form);
            out.PutNumbers("Points", numbers.data(), size_t(row.points), 4);
            out.PutNumbers("KnotVector", numbers.data(), size_t(row.knots));
        };
        WithFile(true, write, [&](KRecordReader& in) {
            KNyxNurbsCurve* curve = KNyxNurbsCurve::Create(mManager, "");
            FindObjectKind("Geometry", "NurbsCurve", eVersion7)->body->read(in, *curve);
            EXPECT_STREQ(in.GetFile().GetLastErrorString(), row.error ? row.error : "");
            EXPECT_EQ(curve->GetControlPointsCount(), row.readPoints);
        });
    }
}

TEST_F(NurbsRecords, AreDamagedWhenPointsAreLost)
{
    // A grid of 2 by 2 needs 4 points, and order 2 needs 2 + 2 = 4 knots each way. One knot too
    // many only earns a notice; one point too few also marks the file as damaged.
    for (auto [pointCount, knotCount] : {std::pair(4, 4), std::pair(4, 5), std::pair(3, 4)}) {
        const std::vector<double> numbers(16, 1);
        auto write = [&](KRecordWriter& out) {
            out.Put("NurbsSurfaceOrder", 2, 2);
            out.Put("Dimensions", 2, 2);
            out.Put("Form", "Open", "Open");
            out.PutNumbers("Points", numbers.data(), size_t(pointCount), 4);
            for (const char* name : {"KnotVectorU", "KnotVectorV"})
                out.PutNumbers(name, numbers.data(), size_t(knotCount));
        };
        WithFile(true, write, [&](KRecordReader& in) {
            auto* surface = KNyxNurbsSurface::Create(mManager, "");
            FindObjectKind("Geometry", "NurbsSurface", eVersion7)->body->read(in, *surface);
            EXPECT_EQ(in.IsDamaged(), pointCount < 4);
            EXPECT_EQ(in.GetNotices().IsEmpty(), pointCount == 4 && knotCount == 4);
        });
    }
}

TEST_F(NurbsRecords, BearKnotsAndPointsWithoutEachOther)
{
    // Knots arrive here without points: the order is kept, but there is no knot vector.
    const auto* surface = ReadText<KNyxNurbsSurface>("Geometry", "NurbsSurface",
                                                     "NurbsSurfaceOrder: 2,2\nKnotVectorU: *2 {\na: 0,1\n}");
    EXPECT_EQ(surface->GetUOrder(), 2);
    EXPECT_EQ(surface->GetUKnotVector(), nullptr);

    KNyxNurbsCurve* curve = KNyxNurbsCurve::Create(mManager, "");
    curve->SetOrder(2);
    // The reverse case: a point is set without InitControlPoints. One point and order 2 make 1 + 2
    // = 3 knots after reading.
    curve->SetControlPointAt({1, 2, 3, 1}, 0);
    EXPECT_EQ(ReadBack(*curve)->GetKnotCount(), 3);
}

TEST_F(NurbsRecords, KnowThatClosedOnceMeantPeriodic)
{
    // The same word "Closed" reads as periodic at version 100 and as closed at 200, while "Open"
    // means the same in both.
    for (int version : {100, 200}) {
        auto write = [&](KRecordWriter& out) {
            const double points[16] = {};
            out.Put("NurbVersion", version);
            out.Put("Form", "Closed", "Open");
            out.Put("Dimensions", 2, 2);
            out.PutNumbers("Points", points, 4, 4);
        };
        WithFile(true, write, [&](KRecordReader& in) {
            KNyxNurb* nurb = KNyxNurb::Create(mManager, "");
            FindObjectKind("Geometry", "Nurb", eVersion7)->body->read(in, *nurb);
            EXPECT_EQ(nurb->GetNurbUType(), version == 100 ? KNyxNurb::ePeriodic : KNyxNurb::eClosed);
            EXPECT_EQ(nurb->GetNurbVType(), KNyxNurb::eOpen);
        });
    }
}

TEST_F(NurbsRecords, DontMakeRoomForWhatTheFileLacks)
{
    // The writer captures this by reference, so it has to be set before each WithFile.
    int size = 0;
    auto write = [&](KRecordWriter& out) {
        const double point[] = {1, 2, 3, 1};
        out.Put("NurbVersion", 100);
        // Orders beyond any usable range go along with the sizes. The patch gets these nurb fields
        // too, as one writer serves both kinds.
        out.Put("NurbOrder", INT_MAX, -1);
        out.Put("Form", "Closed", "Open");
        out.Put("Dimensions", size, size);
        out.PutNumbers("Points", point, 1, 4);
    };
    // The file claims 400 * 400 = 160000 points but holds one. 65536 * 65536 is 2 to the 32nd,
    // which comes to 0 if reduced to 32 bits, so a check on such a product would miss it.
    for (auto [subtype, damagedSize] : {std::pair("Nurb", 400), std::pair("Patch", 400),
                                        std::pair("Nurb", 65536), std::pair("Patch", 65536)}) {
        size = damagedSize;
        WithFile(true, write, [&](KRecordReader& in) {
            const KObjectKind* kind = FindObjectKind("Geometry", subtype, eVersion7);
            // The class comes from the kind's own entry, which lets one loop cover nurbs and
            // patches.
            auto* geometry =
                KNyxCast<KNyxGeometry>(mManager->CreateClass(mManager->FindClass(kind->className), ""));
            ASSERT_TRUE(geometry);
            kind->body->read(in, *geometry);
            EXPECT_EQ(geometry->GetControlPointsCount(), 0);
        });
    }
}

TEST_F(NurbsRecords, HaveNoStepsThatAskForGigabytes)
{
    KNyxPatch* patch = KNyxPatch::Create(mManager, "patch");
    patch->InitControlPoints(4, KNyxPatch::eBezier, 4, KNyxPatch::eBezier);
    // Steps up to 400 are kept, while 1000 and INT_MAX come back as 0, so the bound lies somewhere
    // between 400 and 1000.
    for (auto [given, read] : {std::pair(32, 32), {400, 400}, {1000, 0}, {INT_MAX, 0}}) {
        patch->SetStep(given, given);
        EXPECT_EQ(ReadBack(*patch)->GetVStep(), read) << given;
    }
}
