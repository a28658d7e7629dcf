/*
 * Sends a mesh of 30,000 points and as many polygons through a file and compares it with the
 * formulas that filled it. The constructor builds the mesh and its node, so a test only sets a
 * pivot or damages the exported file before it reads.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <fstream>

/// A mesh whose arrays are written and read in several pieces.
class LargeMeshFiles : public Nyx7Test
{
protected:
    static constexpr int kCount = 30'000;

    LargeMeshFiles()
    {
        mMesh->InitControlPoints(kCount);
        mMesh->InitNormals();
        for (int i = 0; i < kCount; ++i) {
            mMesh->GetControlPoints()[i].Set(i, 0.5 * i, -i, 0);
            mMesh->GetNormals()->SetAt(i, KNyxVector4(1, i, 0.25, 0));
            mMesh->BeginPolygon();
            // Sizes run from 3 to 7, and the indices wrap: polygon 29,999 has seven corners,
            // 29,999 and then 0 to 5.
            for (int corner = 0; corner < 3 + i % 5; ++corner)
                mMesh->AddPolygon((i + corner) % kCount);
        }
        mMesh->BuildMeshEdgeArray();
        KNyxNode* node = KNyxNode::Create(mManager, "node");
        node->SetNodeAttribute(mMesh);
        mScene->GetRootNode()->AddChild(node);
    }

    // Exists before the body of the constructor runs, which fills it.
    KNyxMesh* mMesh = KNyxMesh::Create(mManager, "mesh");
};
INSTANTIATE_TEST_SUITE_P(Forms, LargeMeshFiles, testing::ValuesIn(kNyx7Formats));

TEST_P(LargeMeshFiles, BringBackEveryNumber)
{
    mMesh->SetPivot(KNyxXMatrix({8, 0, 0}, {}, {1, 1, 1}));
    const KNyxMesh& read = *ThereAndBack()->GetRootNode()->GetChild(0)->GetMesh();
    ASSERT_TRUE(read.GetControlPointsCount() == kCount && read.GetPolygonCount() == kCount);
    for (int i = 0; i < kCount; ++i) {
        // The pivot's shift of 8 has been worked into the points, while the normals below stay as
        // they were.
        ASSERT_EQ(read.GetControlPoints()[i], KNyxVector4(i + 8, 0.5 * i, -i, 0));
        ASSERT_EQ(read.GetPolygonSize(i), 3 + i % 5);
        for (int corner = 0; corner < read.GetPolygonSize(i); ++corner)
            ASSERT_EQ(read.GetPolygonVertex(i, corner), (i + corner) % kCount);
    }
    EXPECT_TRUE(std::ranges::equal(read.GetMeshEdges(), mMesh->GetMeshEdges()));
    EXPECT_TRUE(read.GetLayer(0)->GetNormals()->GetDirectArray().IsEqual(*mMesh->GetNormals()));
}

TEST_P(LargeMeshFiles, HoldNormalsThatFitThePointsBehindAPivot)
{
    mMesh->SetPivot(KNyxXMatrix({8, 0, 0}, {}, {1, 4, 1}));
    const KNyxMesh& read = *ThereAndBack()->GetRootNode()->GetChild(0)->GetMesh();
    // Stretching y by 4 divides that part of a normal by 4, so 8 becomes 2. Ratios are compared
    // because the length may change.
    const KNyxVector4 normal = read.GetLayer(0)->GetNormals()->GetDirectArray().GetAt(8); // was (1, 8, 0.25)
    EXPECT_NEAR(normal[1] / normal[0], 2, 1e-6);
    EXPECT_NEAR(normal[2] / normal[0], 0.25, 1e-6);
}

TEST_P(LargeMeshFiles, FailWithADamagedArray)
{
    Export(mScene);
    std::fstream file(mPath, std::ios::in | std::ios::out | std::ios::binary);
    // Overwrites 32 bytes in place, so the size of the file and all later positions stay the same.
    file.seekp(50'000) << "1,2,3,4,5,6,7,8,9,0,1,2,3,4,5,6," << std::flush; // among the points
    const KNyxMesh& read = *Import()->GetRootNode()->GetChild(0)->GetMesh();
    EXPECT_FALSE(mIsRead);
    // The damaged array comes back empty, not half filled, and the polygons after it are still
    // read.
    EXPECT_EQ(read.GetControlPointsCount(), 0);
    EXPECT_EQ(read.GetPolygonCount(), kCount);
}
