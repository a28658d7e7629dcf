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

    // Content that is stored anew takes the places of what was there before, whatever its length.
    for (int i = 0; i < 1000; ++i) {
        mMesh->InitControlPoints(500 + i / 2);
        ASSERT_TRUE(file.StoreContent(mMesh)) << i;
    }
    SetPoint(mMesh, 2);
    EXPECT_TRUE(file.StoreContent(mMesh));

    // Content that does not fit changes nothing, and leaves its place to what does.
    SetPoint(mMesh, 3);
    KNyxMesh* large = KNyxMesh::Create(mManager, "");
    large->InitControlPoints(10'000);
    EXPECT_FALSE(file.StoreContent(large));
    mMesh->InitControlPoints(10'000);
    EXPECT_FALSE(file.StoreContent(mMesh));
    EXPECT_TRUE(file.RestoreContent(mMesh));
    EXPECT_EQ(GetPoint(mMesh), 2);
    SetPoint(large, 4);
    EXPECT_TRUE(file.StoreContent(large) && file.RestoreContent(large) && file.RestoreContent(mMesh));
    EXPECT_TRUE(GetPoint(large) == 4 && GetPoint(mMesh) == 2);

    file.Reset();
    EXPECT_FALSE(file.RestoreContent(mMesh));
    EXPECT_TRUE(file.StoreContent(mMesh) && file.RestoreContent(mMesh));
    EXPECT_FALSE(file.StoreContent(nullptr));
    mDocument->SetPeripheral(nullptr);
}

TEST_F(Peripheral, KeepsWhatWasStoredWhenTheDiskIsFull)
{
    for (const bool hasRoomForBoth : {true, false}) {
        TempFilePeripheral file(hasRoomForBoth ? 100'000 : 40'000);
        for (double x : {1., 2.}) {
            SetPoint(mMesh, x);
            EXPECT_TRUE(file.StoreContent(mMesh));
        }
        SetPoint(mMesh, 3);
        EXPECT_FALSE((KFullDisk(20'000), file.StoreContent(mMesh)));
        EXPECT_EQ(GetPoint(mMesh), 3);
        EXPECT_EQ(file.RestoreContent(mMesh), hasRoomForBoth);
        EXPECT_EQ(GetPoint(mMesh), hasRoomForBoth ? 2 : 3);
        EXPECT_TRUE(file.StoreContent(mMesh) && file.RestoreContent(mMesh));
    }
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
    mDocument->LoadContent();
    EXPECT_EQ(GetPoint(mMesh), 2);
    mMesh->ContentDecrementLockCount();

    ASSERT_EQ(mMesh->ContentUnload(), 1);
    mDocument->RemoveMember(mMesh);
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
        EXPECT_FALSE(TMPFILE_PERIPHERAL->RestoreContent(mMesh));
    }
    TMPFILE_PERIPHERAL->Reset();
}

TEST_F(Peripheral, GivesThePlacesOfObjectsThatEndedToOthers)
{
    TempFilePeripheral file(100'000);
    for (int i = 0; i < 20; ++i) {
        const KNyxObjectPtr<KNyxMesh> mesh(KNyxMesh::Create(mManager, ""));
        mesh->InitControlPoints(1000);
        ASSERT_TRUE(file.StoreContent(mesh.get())) << i;
    }
}

TEST_F(Peripheral, LeavesAForkedProcessAFileOfItsOwn)
{
    TempFilePeripheral file;
    mDocument->SetPeripheral(&file);
    KNyxMesh* meshes[] = {mMesh, KNyxMesh::Create(mDocument, "")};
    for (int i : {0, 1}) {
        SetPoint(meshes[i], i + 1);
        ASSERT_EQ(meshes[i]->ContentUnload(), 1);
    }
    auto isKept = [&] { // and stored anew, in the other order
        bool isRight = true;
        for (int i : {1, 0})
            isRight &= meshes[i]->ContentLoad() && GetPoint(meshes[i]) == i + 1;
        return isRight && meshes[1]->ContentUnload() && meshes[0]->ContentUnload();
    };
    for (int i = 0; i < 2; ++i)
        EXPECT_EXIT(std::_Exit(isKept() && isKept() ? 0 : 1), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(isKept());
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
    EXPECT_STREQ(text, "ext");
    EXPECT_EQ(stream.GetState(), KNyxTempFileStream::eOpen);
    EXPECT_TRUE(stream.Discard());
    EXPECT_EQ(stream.GetState(), KNyxTempFileStream::eDiscarded);
}
