/*
 * Writes a patch and a mesh in both forms and compares what ReadBack returns, then reads an array
 * of floats put into the file by hand. Numbers such as 0.5 and 0.25 are exact in binary, so they
 * are compared without a tolerance.
 */
#include "tests/nyxioplugins/native/record_fixture.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"

#include <algorithm>

class RecordTables : public RecordTest
{};

TEST_F(RecordTables, WriteAndReadAPatch)
{
    KNyxPatch* patch = KNyxPatch::Create(mManager, "cloth");
    patch->InitControlPoints(2, KNyxPatch::eBSpline, 3, KNyxPatch::eCardinal);
    for (int i = 0; i < 6; ++i)
        patch->SetControlPointAt(KNyxVector4(i, 0.5, -i), i);
    patch->SetStep(4, 5);
    patch->SetClosed(true, false);
    // The arguments are bottom, then top. U and V are closed differently above, so exchanging them
    // would fail the checks.
    patch->SetVCapped(false, true);
    patch->Color.Set(nyxVectorTemplate3<double>(1, 0, 0.25));

    for (bool isBinary : {true, false}) {
        KNyxPatch* copy = ReadBack(*patch, isBinary);
        EXPECT_EQ(copy->GetUCount(), 2);
        EXPECT_EQ(copy->GetVCount(), 3);
        EXPECT_EQ(copy->GetPatchUType(), KNyxPatch::eBSpline);
        EXPECT_EQ(copy->GetPatchVType(), KNyxPatch::eCardinal);
        EXPECT_EQ(copy->GetVStep(), 5);
        EXPECT_TRUE(copy->GetUClosed() && !copy->GetVClosed());
        EXPECT_TRUE(copy->GetVCappedTop() && !copy->GetVCappedBottom());
        EXPECT_EQ(copy->GetControlPoints()[5], KNyxVector4(5, 0.5, -5));
        EXPECT_EQ(copy->Color.Get()[2], 0.25);
    }
}

TEST_F(RecordTables, WriteAndReadAMesh)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "cube");
    for (int i = 0; i < 5; ++i)
        mesh->SetControlPointAt(KNyxVector4(i, 0.5, -i), i);
    // Two polygons, each ended by the complement of its last corner: 0, 1, 2 and 2, 3, 4, 0. The
    // ~0 is -1 in the array and comes back as 0 from GetPolygonVertex(1, 3).
    mesh->SetPolygons(std::vector<int>{0, 1, ~2, 2, 3, 4, ~0});
    mesh->BuildMeshEdgeArray();
    for (bool isBinary : {true, false}) {
        KNyxMesh* copy = ReadBack(*mesh, isBinary);
        EXPECT_EQ(copy->GetControlPointsCount(), 5);
        EXPECT_EQ(copy->GetControlPoints()[4], KNyxVector4(4, 0.5, -4));
        ASSERT_EQ(copy->GetPolygonCount(), 2);
        EXPECT_EQ(copy->GetPolygonVertex(1, 3), 0);
        EXPECT_TRUE(std::ranges::equal(copy->GetMeshEdges(), mesh->GetMeshEdges()));
    }
    // The pivot is worked into the points: (4, 0.5, -4) moved by (1, 2, 3) is (5, 2.5, -1). It has
    // to be set after the loop, whose checks expect unmoved points.
    mesh->SetPivot(KNyxXMatrix(KNyxVector4(1, 2, 3), KNyxVector4(0, 0, 0), KNyxVector4(1, 1, 1)));
    EXPECT_EQ(ReadBack(*mesh)->GetControlPoints()[4], KNyxVector4(5, 2.5, -1));
}

TEST_F(RecordTables, ReadPointsOfProgramsThatStoreFloats)
{
    // 6000 floats make 2000 points of three coordinates, and the fourth becomes 0. Checking point
    // 1999 shows that the conversion reaches the end.
    auto write = [](KRecordWriter& out) {
        const std::vector<float> numbers(6000, 0.5f);
        out.GetFile().FieldWriteBegin("Vertices");
        out.GetFile().FieldWriteArrayF(int(numbers.size()), numbers.data());
        out.GetFile().FieldWriteEnd();
    };
    auto read = [&](KRecordReader& in) {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        EXPECT_TRUE(FindObjectKind(KNyxMesh::ClassId, mLayout)->body->read(in, *mesh));
        ASSERT_EQ(mesh->GetControlPointsCount(), 2000);
        EXPECT_EQ(mesh->GetControlPoints()[1999], KNyxVector4(0.5, 0.5, 0.5, 0));
    };
    WithFile(true, write, read);
}
