/*
 * Checks that the points of a mesh survive being moved out of memory and back. ContentUnload hands
 * them to the peripheral of the document and empties the mesh, and ContentLoad fetches them.
 * SetPoint marks a mesh in its last point and GetPoint reads the mark, with 0 for a mesh that is
 * empty or has another size. The tests cover limited room, a full disk, clones, objects that end
 * and forked processes; the last one covers the file stream.
 */
#include "nyxfilesdk/io/peripheral.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "tests/fault_injection.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

class Peripheral : public ManagerTest
{
protected:
    Peripheral() { mDocument->ConnectSrcObject(mMesh); }

    static void SetPoint(KNyxMesh* mesh, double x)
    {
        mesh->InitControlPoints(1000);
        mesh->SetControlPointAt({x, 0, 0, 1}, 999);
    }
    static double GetPoint(KNyxMesh* mesh)
    {
        return mesh->GetControlPointsCount() == 1000 ? mesh->GetControlPoints()[999][0] : 0;
    }

    KNyxDocument* mDocument = KNyxDocument::Create(mManager, "");
    KNyxMesh* mMesh = KNyxMesh::Create(mManager, "");
};

} // namespace

TEST_F(Peripheral, BringsStoredContentBack)
{
    // The limit leaves room for the 1000 points of SetPoint but not for the 10'000 used below.
    TempFilePeripheral file(100'000);
    mDocument->SetPeripheral(&file);
    EXPECT_FALSE(file.RestoreContent(mMesh)) << "nothing was stored";
    for (double x : {1., 2.}) {
        SetPoint(mMesh, x);
        EXPECT_EQ(mMesh->ContentUnload(), 1);
        EXPECT_EQ(GetPoint(mMesh), 0);
        EXPECT_EQ(mMesh->ContentLoad(), 1);
        EXPECT_EQ(GetPoint(mMesh), x);
        EXPECT_TRUE(file.RestoreContent(mMesh)) << "a second time";
    }

    // Content that fits takes its former place, however often.
    for (int i = 0; i < 1000; ++i) {
        // The sizes add up to 500'500 points, far more than fits, so this works only if the space
        // is used again.
        mMesh->InitControlPoints(1 + i);
        ASSERT_TRUE(file.StoreContent(mMesh)) << i;
    }

    // Content that has no room stays in memory, and nothing is stored of it.
    KNyxMesh* large = KNyxMesh::Create(mDocument, "");
    large->InitControlPoints(10'000);
    EXPECT_EQ(large->ContentUnload(), 0);
    EXPECT_EQ(large->GetControlPointsCount(), 10'000);
    SetPoint(mMesh, 3);
    EXPECT_TRUE(file.StoreContent(mMesh));
    mMesh->InitControlPoints(10'000);
    // Both calls have to fail: the content stored before, with 3, is out of date once the new one
    // finds no room, and mustn't come back.
    EXPECT_FALSE(file.StoreContent(mMesh) || file.RestoreContent(mMesh));
    EXPECT_EQ(mMesh->GetControlPointsCount(), 10'000);
    SetPoint(mMesh, 4);
    EXPECT_TRUE(file.StoreContent(mMesh) && file.RestoreContent(mMesh));

    file.Reset();
    EXPECT_FALSE(file.RestoreContent(mMesh));
    EXPECT_TRUE(file.StoreContent(mMesh) && file.RestoreContent(mMesh));
    EXPECT_FALSE(file.StoreContent(nullptr));
    mDocument->SetPeripheral(nullptr);
}

TEST_F(Peripheral, LeavesContentInMemoryWhenTheDiskIsFull)
{
    TempFilePeripheral file;
    mDocument->SetPeripheral(&file);
    for (double x : {1., 2.}) {
        SetPoint(mMesh, x);
        // The limit is a temporary that lasts for this expression, so the unload below finds room
        // again. In the second round an older version was stored before, and it mustn't be
        // restored after the failed write.
        EXPECT_EQ((KFullDisk(20'000), mMesh->ContentUnload()), 0);
        EXPECT_FALSE(file.RestoreContent(mMesh));
        EXPECT_EQ(GetPoint(mMesh), x);
        EXPECT_TRUE(mMesh->ContentUnload() && mMesh->ContentLoad());
        EXPECT_EQ(GetPoint(mMesh), x);
    }
    mDocument->SetPeripheral(nullptr);
}

TEST_F(Peripheral, LosesNothingWhenWhatIsStoredAwayIsClonedAssignedOrMoved)
{
    TempFilePeripheral file;
    mDocument->SetPeripheral(&file);
    SetPoint(mMesh, 1);
    mMesh->ContentUnload();
    KNyxMesh* instance = mMesh->TypedClone();
    EXPECT_TRUE(instance->ContentIsLoaded());
    EXPECT_EQ(GetPoint(instance), 1);

    SetPoint(instance, 2);
    *mMesh = *instance;
    // The points stored earlier had 1; loading mustn't put them over the 2 just assigned.
    mDocument->LoadContent();
    EXPECT_EQ(GetPoint(mMesh), 2);
    mMesh->ContentDecrementLockCount();

    ASSERT_EQ(mMesh->ContentUnload(), 1);
    mDocument->RemoveMember(mMesh);
    // A mesh that leaves the document leaves its peripheral too, so its content is back in memory
    // afterwards, whether it went by RemoveMember or by disconnecting.
    EXPECT_EQ(GetPoint(mMesh), 2);
    mDocument->AddMember(mMesh);
    ASSERT_EQ(mMesh->ContentUnload(), 1);
    mMesh->DisconnectDstObject(mDocument);
    EXPECT_EQ(GetPoint(mMesh), 2);
}

TEST_F(Peripheral, ForgetsObjectsThatEnded)
{
    SetPoint(mMesh, 1);
    EXPECT_TRUE(TMPFILE_PERIPHERAL->StoreContent(mMesh));
    for (int i = 0; i < 100; ++i) {
        mMesh->Destroy();
        mMesh = KNyxMesh::Create(mManager, ""); // often in the old one's place
        // A new mesh at the address of a destroyed one mustn't get its points.
        EXPECT_FALSE(TMPFILE_PERIPHERAL->RestoreContent(mMesh));
    }
    TMPFILE_PERIPHERAL->Reset();
}

TEST_F(Peripheral, LeavesItsFileAloneInAForkedProcess)
{
    auto file = std::make_unique<TempFilePeripheral>();
    mDocument->SetPeripheral(file.get());
    KNyxMesh* meshes[] = {mMesh, KNyxMesh::Create(mDocument, "")};
    for (int i : {0, 1}) {
        SetPoint(meshes[i], i + 1);
        ASSERT_EQ(meshes[i]->ContentUnload(), 1);
    }
    const auto isWhole = [&] {
        return meshes[1]->ContentLoad() && meshes[0]->ContentLoad() && GetPoint(meshes[0]) == 1 &&
               GetPoint(meshes[1]) == 2;
    };
    const auto workInFork = [&] {
        const bool wasWhole = isWhole();
        SetPoint(mMesh, 3);
        // The file belongs to the parent. A child can read from it, but its unload fails and keeps
        // the points in memory, and ending its peripheral leaves the file whole.
        const bool isStored = mMesh->ContentUnload();
        file.reset();
        std::_Exit(wasWhole && !isStored && GetPoint(mMesh) == 3 ? 0 : 1);
    };
    // Each child starts from the parent's state, still unloaded, so the second shows that the
    // first has spoiled nothing.
    for (int i = 0; i < 2; ++i)
        EXPECT_EXIT(workInFork(), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(isWhole());
    mDocument->SetPeripheral(nullptr);
}

TEST_F(Peripheral, DropsContentForGood)
{
    mDocument->SetPeripheral(NULL_PERIPHERAL);
    SetPoint(mMesh, 1);
    EXPECT_EQ(mMesh->ContentUnload(), 1);
    EXPECT_EQ(mMesh->ContentLoad(), 0);
    EXPECT_EQ(GetPoint(mMesh), 0);
}

TEST(TempFileStream, KeepsItsFileToItself)
{
    KNyxTempFileStream stream;
    char text[5] = "";
    EXPECT_EQ(stream.GetState(), KNyxTempFileStream::eNew);
    EXPECT_EQ(stream.Write("text", 4), 0u);
    EXPECT_TRUE(stream.Open() && stream.Open());
    EXPECT_EQ(stream.Write("text", 4), 4u);
    EXPECT_TRUE(stream.Seek(1));
    EXPECT_EQ(stream.Read(text, 4), 3u);
    // Reading from position 1 of "text" finds 3 of the 4 characters asked for; the array starts
    // zeroed, which ends the string.
    EXPECT_STREQ(text, "ext");
    EXPECT_EQ(stream.GetState(), KNyxTempFileStream::eOpen);
    EXPECT_TRUE(stream.Discard());
    EXPECT_EQ(stream.GetState(), KNyxTempFileStream::eDiscarded);
}
