/*
 * Tests the toolkit's files, chunk trees and name lists through bytes made by the builders in
 * vts_bytes. The usual path is that Load turns bytes into a database, toolkit calls search or
 * change it, and Save or Reload sends it through a file, after which bytes, names or counts are
 * compared. Errors gather in a list that belongs to no database, so a test that provokes one takes
 * it out before it goes on. The harder cases are damaged files, a full disk, memory that runs out
 * and node numbers at their limit.
 */
#include "tests/fault_injection.h"
#include "tests/nyxioplugins/vts/vtsftk/toolkit_fixture.h"
#include "tests/nyxioplugins/vts/vtsftk/toolkit_host.h"

using namespace vts_bytes;
using testing::ElementsAre;

TEST_F(VtsToolkit, KeepsNineteenErrorsAndCountsTheRest)
{
    // The code -1 is pushed first, so it heads the list, and having no text of its own it gets the
    // one for unknown codes. Of the 21 pushed, 19 can be taken.
    for (int i = 0; i < 21; ++i)
        PushErrorvts(i ? ERR_NO_MEM : -1);
    EXPECT_STREQ(GetErrorListvts()->text, "Unknown error code was encountered");
    EXPECT_EQ(errorlistvts[20].code, N_ERRORS);
    EXPECT_EQ(TakeErrors().size(), 19u);
}

TEST_F(VtsToolkit, WritesAndReadsValues)
{
    // Flags 5 select tension and bias only. The values of 9 belong to fields whose flags are not
    // set, so they must not reach the file.
    const keyheadervts key = {12, 5, 0.5f, 9, -1, 9, 9};
    SetCurrentFilevts(OpenFilevts(mPath.c_str(), "wb"));
    WriteHeadervts(0x1234, 0);
    WriteFixedStringvts("Five5");
    WriteKeyHeadervts(&key);
    WriteStringvts("ABCDEFGHIJK");
    // The header was written with length 0, and the real one is filled in at the end: 6 for the
    // header, 11 for the fixed string, 14 for the key and 12 for the last string make 43.
    FinishHeadervts(0, GetFilePositionvts());
    SetCurrentFilevts(OpenFilevts(mPath.c_str(), "rb")); // closes the other
    EXPECT_EQ(Stored(), Chunk(0x1234, "Five5" + string(6, 0) + Long(12) + Words(5) + Floats(0.5, -1) +
                                          Name("ABCDEFGHIJK")));

    char name[11];
    keyheadervts read;
    // Steps over the chunk header, so that the reads below meet the values in the order they were
    // written.
    SkipBytesvts(6);
    ReadFixedStringvts(name);
    ReadKeyHeadervts(&read);
    EXPECT_STREQ(name, "Five5");
    EXPECT_THAT((std::vector{read.tension, read.continuity, read.bias}), ElementsAre(0.5f, 0, -1));
    // Eleven letters and their closing zero need 12 bytes, one more than the buffer has, so the
    // read must fail and not write past the end.
    ReadStringvts(name, 11);
    EXPECT_EQ(TakeFirstError(), ERR_READING_FILE);
    facevts face;
    // Too few bytes are left for a face. The record still gets usable vertex numbers, as the
    // default face is 0, 1, 2.
    ReadFacevts(&face);
    EXPECT_EQ(face.vert2, 2);
    EXPECT_EQ(TakeFirstError(), ERR_READING_FILE);
    CloseFilevts(GetCurrentFilevts());
    WriteBytevts(1);
    EXPECT_EQ(TakeFirstError(), ERR_WRITING_FILE);
}

TEST_F(VtsToolkit, KeepsItsTableOfFiles)
{
    EXPECT_FALSE(OpenFilevts(mPath.c_str(), "rb"));
    EXPECT_EQ(TakeFirstError(), ERR_OPENING_FILE);
    Store("old");
    filevts* file = OpenFilevts(mPath.c_str(), "rb");
    ASSERT_TRUE(file);
    // The same path opened for reading again gives the entry already in the table, even with the
    // mode spelt differently.
    EXPECT_EQ(OpenFilevts(mPath.c_str(), "r"), file);
    // Opening for writing and closing with nothing written must leave the old content alone.
    CloseFilevts(OpenFilevts(mPath.c_str(), "wb"));
    EXPECT_EQ(Stored(), "old");
    // Unlike OpenFilevts, each call takes an entry of its own; if entries were shared, this loop
    // would not end. It stops when the table is full.
    while (OpenOwnFilevts(mPath.c_str(), "rb"))
        ;
    EXPECT_TRUE(IsValidFileIndexvts(251));
    EXPECT_EQ(TakeFirstError(), ERR_TOO_MANY_FILES);

    // After the swap the file must still be readable from its first byte, and no temporary file
    // may be left in the folder once all is closed.
    SwapToTempFilevts(file);
    SetCurrentFilevts(file);
    EXPECT_EQ(ReadUBytevts(), 'o');
    CloseAll();
    EXPECT_TRUE(std::filesystem::is_empty(mFolder / ""));
}

TEST_F(VtsToolkit, SavesEveryKindOfChunkAsItWas)
{
    const string scene = WholeScene();
    databasevts* db = Load(scene);
    EXPECT_EQ(Save(db), scene);
    // A second save gives the same bytes, so saving must not change the tree or use up its data.
    EXPECT_EQ(Save(db), scene);
    databasevts* copy = Empty();
    // The copy has to stand on its own: the source database is dropped and its file closed before
    // the copy is saved.
    DisconnectDatabasevts(db);
    CopyDatabasevts(db, copy);
    mDatabases.pop_front();
    CloseFilevts(mLoaded);
    EXPECT_EQ(Save(copy), scene);
    EXPECT_EQ(GetDatabaseVersionvts(&copy), 2);

    EXPECT_EQ(Save(Create()),
              Chunk(M3DMAGIC, Chunk(M3D_VERSION, Long(3)) + Chunk(MDATA, Chunk(MESH_VERSION, Long(3))) +
                                  Chunk(KFDATA, Chunk(KFHDR, Words(5) + Name("") + Long(30)))));
}

TEST_F(VtsToolkit, RefusesDamagedFilesAndLeavesThemWhole)
{
    // Each chunk is properly formed, but 70 levels are more than the reader accepts.
    string deep;
    for (int i = 0; i < 70; ++i)
        deep = Chunk(MDATA, deep);
    // In order: a length below the 6 bytes of a header, a length one byte past the parent's end,
    // too deep a nesting, an object name of 11 letters, then counts that promise more faces,
    // points, keys or bytes than there are. In the last case five loose bytes are too few for a
    // header; they and the bytes behind the top chunk are dropped without an error.
    const std::pair<string, int> cases[] = {
        {Scene(Words(0x4321) + Long(5)), ERR_INVALID_CHUNK},
        {Scene(Words(0x4321) + Long(7)), ERR_INVALID_CHUNK},
        {Scene(deep), ERR_INVALID_CHUNK},
        {Scene(Chunk(NAMED_OBJECT, Name("ElevenChars"))), ERR_READING_FILE},
        {Scene(Chunk(FACE_ARRAY, Words(2, 0, 1, 2, 0))), ERR_READING_FILE},
        {Scene(Chunk(POINT_ARRAY, Words(2) + Floats(1, 2, 3))), ERR_READING_FILE},
        {Scene("", Chunk(POS_TRACK_TAG, string(10, 0) + Long(4000000000))), ERR_READING_FILE},
        {Words(0x4321) + Long(4000000000), ERR_READING_FILE},
        {Scene("12345") + "behind", 0}};
    for (const auto& [bytes, error] : cases) {
        // A refused file must keep its bytes even when a save is tried after the failed load.
        EXPECT_EQ(Save(Load(bytes)), error ? bytes : Scene(""));
        EXPECT_EQ(TakeFirstError(), error);
    }
    const string scene = WholeScene();
    // The top chunk's length covers the whole file, so a cut at any place, even at 0, must make
    // the load fail.
    for (size_t size = 0; size < scene.size(); size += 7) {
        Load(scene.substr(0, size));
        EXPECT_THAT(TakeErrors(), testing::Contains(ERR_CREATING_DATABASE)) << size;
        CloseAll();
    }
}

TEST_F(VtsToolkit, FailsToSaveWithoutHarm)
{
    const string scene = WholeScene();
    databasevts* db = Load(scene);
    WriteDatabasevts(mLoaded, db);
    EXPECT_EQ(TakeFirstError(), ERR_WRITING_DATABASE);
    {
        // The shortage lasts only for this block. The failed save must leave the earlier file
        // complete, not cut off or half replaced.
        const KFullDisk disk(100);
        EXPECT_EQ(Save(db), scene);
        EXPECT_EQ(TakeFirstError(), ERR_WRITING_FILE);
    }
    KOwned<backgroundvts, ReleaseBackgroundvts> background;
    InitBackgroundvts(background.Address());
    // These 13 characters are too many for a background, although a material's map accepts the 16
    // of sixteen_long.png.
    background->bitmapname = DuplicateStringvts("thirteen.long");
    PutBackgroundvts(db, background);
    EXPECT_EQ(Save(db), scene);
    EXPECT_EQ(TakeFirstError(), ERR_STRING_TOO_LONG);

    // The chunks of db still refer to the slot of the closed file. With another file in that slot,
    // the read has to fail and not return foreign bytes.
    CloseFilevts(mLoaded);
    Load(Scene("")); // in the same slot
    EXPECT_FALSE(ReadChunkDatavts(Find(db->topchunk, POINT_ARRAY)));
    EXPECT_EQ(TakeFirstError(), ERR_READING_FILE);
}

TEST_F(VtsToolkit, KeepsParentsAmongNamesakes)
{
    // The order is Twin, Twin, Arm.L, target Cam, camera Cam, Lamp. The parents are the second
    // Twin, Arm.L and the target, so names alone cannot tell which Twin or which Cam is meant.
    // Arm.L has its dot in the stored name and no INSTANCE_NAME.
    const auto nodes = [](int first, int step, int parents) {
        return Node(OBJECT_NODE_TAG, first, "Twin", -1) + Node(OBJECT_NODE_TAG, first + step, "Twin", -1) +
               Node(OBJECT_NODE_TAG, first + 2 * step, "Arm.L", parents + 1) +
               Node(TARGET_NODE_TAG, first + 3 * step, "Cam", parents + 2) +
               Node(CAMERA_NODE_TAG, first + 4 * step, "Cam", -1) +
               Node(LIGHT_NODE_TAG, first + 5 * step, "Lamp", parents + 3);
    };
    // An id of -1 with a step of 0 leaves every NODE_ID out, so parents count by place in the
    // file, and saving must not add ids.
    const string unnumbered = Scene("", nodes(-1, 0, 0));
    EXPECT_EQ(Save(Load(unnumbered)), unnumbered);

    // Deleting number 7 leaves 10 to 15. The save numbers them 0 to 5 and has to move the parents
    // along, 11 becoming 1.
    databasevts* db = Load(Scene("", Node(OBJECT_NODE_TAG, 7, "Gone", -1) + nodes(10, 1, 10)));
    DeleteObjectMotionByNamevts(db, "Gone");
    EXPECT_EQ(GetParentNodevts(db, FindNodeByNamevts(db, "Arm.L", OBJECT_NODE_TAG)),
              FindNodeByIndexvts(db, 1, OBJECT_NODE_TAG));
    EXPECT_EQ(Save(db), Scene("", nodes(0, 1, 0)));

    KOwned<kfomnivts, ReleaseOmnilightMotionvts> lamp;
    GetOmnilightMotionByIndexvts(db, 0, lamp.Address());
    const auto putAndGetParent = [&] {
        PutOmnilightMotionvts(db, lamp);
        // Reload gives back another database, so db is replaced for the calls that follow.
        db = Reload(db);
        return GetParentNodevts(db, FindNodeByNamevts(db, lamp->name, LIGHT_NODE_TAG))->tag;
    };
    // The record names its parent only as Cam, which fits two nodes. A lamp already in the tree
    // keeps its link to the target, while the new lamp below gets the camera.
    EXPECT_EQ(putAndGetParent(), TARGET_NODE_TAG);
    std::strcpy(lamp->name, "New");
    EXPECT_EQ(putAndGetParent(), CAMERA_NODE_TAG);
    std::strcpy(lamp->parent, "Arm.L");
    EXPECT_EQ(putAndGetParent(), OBJECT_NODE_TAG);
}

TEST_F(VtsToolkit, PairsNamesakesWithTheirTargets)
{
    // Cameras and targets in the order of the file, and the number of each camera's target
    for (const auto& [order, wanted] : {std::pair("ctct", "13"), {"ttcc", "01"}, {"ctc", "-1"}}) {
        // Ids equal places in the file, so one digit names a target and a dash means none. The
        // wanted pairs agree with counting cameras and targets from the end: in ctc the last
        // camera gets the only target and the first gets none.
        string nodes, found;
        for (int i = 0; order[i]; ++i)
            nodes += Node(order[i] == 'c' ? CAMERA_NODE_TAG : TARGET_NODE_TAG, i, "Cam", -1);
        databasevts* db = Load(Scene("", nodes));
        for (uint32_t i : {0, 1}) {
            chunkvts* target = GetTargetNodevts(db, FindNodeByIndexvts(db, i, CAMERA_NODE_TAG));
            found += target ? char('0' + GetNodeIdvts(target)) : '-';
        }
        EXPECT_EQ(found, wanted) << order;
    }
}

TEST_F(VtsToolkit, KeepsItsListsInTheOrderOfTheTree)
{
    databasevts* db = Load(WholeScene());
    KOwned<kfomnivts, ReleaseOmnilightMotionvts> omni;
    KOwned<kfmeshvts, ReleaseObjectMotionvts> object;
    KOwned<meshvts, ReleaseMeshvts> mesh;
    InitOmnilightMotionvts(omni.Address(), 0, 0);
    InitObjectMotionvts(object.Address(), 0, 0, 0);
    InitMeshvts(mesh.Address(), 0, 0, 0);
    const auto describe = [&] {
        string text = Names(GetObjectNodeNameListvts, db) + "|" + Names(GetMeshNameListvts, db) + "|" +
                      Names(GetOmnilightNameListvts, db) + "|";
        for (uint32_t i = 0; i < db->nodelist->count; ++i)
            text += db->nodelist->list[i].name;
        return text;
    };
    for (const char* name : {"a", "Omni", "b", "a"}) {
        for (char* field : {omni->name, object->name, mesh->name})
            std::strcpy(field, name);
        PutOmnilightMotionvts(db, omni);
        PutObjectMotionvts(db, object);
        PutMeshvts(db, mesh);
        // Reading the lists after each put means the next put meets lists already built, which it
        // must keep up to date.
        describe();
    }
    const auto expectInOrder = [&](const char* part) {
        const string kept = describe();
        // Marking the lists dirty forces them to be built anew from the tree, and the result must
        // equal the lists kept up step by step.
        db->nodelistdirty = db->objlistdirty = true;
        EXPECT_EQ(describe(), kept);
        EXPECT_THAT(kept, testing::HasSubstr(part));
    };
    // Named objects share one set of names, so the mesh called Omni has replaced the light and the
    // list of omnilights is empty. The second put of a adds nothing.
    expectInOrder("|a b Box Omni||");
    DeleteMeshByNamevts(db, "b");
    DeleteObjectMotionByIndexvts(db, 0);
    PutMeshvts(db, mesh);
    std::strcpy(mesh->name, "c");
    PutMeshvts(db, mesh);
    DeleteMeshByIndexvts(db, 0);
    expectInOrder("|c Box Omni||");
}

TEST_F(VtsToolkit, FindsAndDeletesByNamesAndPlaces)
{
    databasevts* db = Load(WholeScene());
    chunkvts *node = nullptr, *object = nullptr, *material = nullptr;
    FindNodeChunkByNamevts(db, "Cam", CAMERA_NODE_TAG, &node);
    FindNamedObjectvts(db, "Box", &object);
    FindMaterialChunkByNamevts(db, "Red", &material);
    ASSERT_TRUE(node && object && material);
    EXPECT_EQ(node, FindNodeByIndexvts(db, 0, CAMERA_NODE_TAG));
    EXPECT_EQ(object, FindNamedObjectByIndexvts(db, N_TRI_OBJECT, 0));
    databasevts* other = Create();
    CopyMaterialByNamevts(other, db, "Red");
    EXPECT_EQ(GetMaterialCountvts(other), 1u);

    // Deleting the camera's node has to take its target along, so both counts below are 0.
    DeleteNodeByIndexvts(db, 0, CAMERA_NODE_TAG);
    DeleteNamedObjectvts(db, "Box");
    DeleteMaterialByNamevts(db, "Red");
    db = Reload(db);
    for (uint32_t tag : {CAMERA_NODE_TAG, TARGET_NODE_TAG})
        EXPECT_EQ(GetNodeCountByTagvts(db, tag), 0u);
    EXPECT_EQ(GetMeshCountvts(db) + GetMaterialCountvts(db), 0u);
}

TEST_F(VtsToolkit, DeletesAndCopies)
{
    const string scene = WholeScene();
    databasevts *source = Load(scene), *db = Create();
    // The second round must replace what the first one copied and not add to it. The third copies
    // the source onto itself, which has to leave it unchanged.
    for (databasevts* destination : {db, db, source}) {
        CopyMeshByNamevts(destination, source, "Box");
        CopyOmnilightByIndexvts(destination, source, 0);
        CopyMaterialByIndexvts(destination, source, 0);
        CopyCameraMotionByIndexvts(destination, source, 0);
        CopyObjectMotionByNamevts(destination, source, "Box.A");
        CopyKfSetsvts(destination, source);
    }
    EXPECT_EQ(Save(source), scene);
    db = Reload(db);
    EXPECT_EQ(Names(GetMeshNameListvts, db) + Names(GetOmnilightNameListvts, db) +
                  Names(GetMaterialNameListvts, db),
              "BoxOmniRed");
    EXPECT_EQ(GetNodeCountByTagvts(db, TARGET_NODE_TAG), 1u);
    DeleteCameraMotionByNamevts(db, "Cam");
    EXPECT_EQ(GetNodeCountByTagvts(db, TARGET_NODE_TAG), 0u);

    // While an error is waiting in the list, the delete does nothing, so the mesh is still counted
    // below.
    PushErrorvts(ERR_INVALID_ARG);
    DeleteMeshByIndexvts(source, 0);
    ClearErrorsvts();
    // Spot comes first in the file and is an N_DIRECT_LIGHT too, so index 0 must count only lights
    // without a spotlight.
    DeleteOmnilightByIndexvts(source, 0);
    source = Reload(source);
    EXPECT_THAT(
        (std::vector{GetMeshCountvts(source), GetSpotlightCountvts(source), GetOmnilightCountvts(source)}),
        ElementsAre(1, 1, 0));
}

TEST_F(VtsToolkit, ReportsMemoryThatRunsOut)
{
    const string scene = WholeScene();
    std::FILE* dumps = std::fopen("/dev/null", "w");
    // Each round lets memory run out 13 requests later, until a run gets through without meeting
    // the shortage; that run ends the loop.
    for (long request = 0;; request += 13) {
        Store(scene);
        bool isDone, hasRunOut;
        {
            // Both results are taken while the shortage lasts, but checked after the block, so
            // that the checks themselves can allocate.
            const KMemoryShortage shortage(request, 0, 0);
            isDone = KVtsToolkitHost(dumps).Run(mPath.c_str());
            hasRunOut = shortage.HasBegun();
        }
        ASSERT_NE(isDone, hasRunOut) << request;
        // A run that fails must leave the file as it was, and one that succeeds must have changed
        // it.
        ASSERT_EQ(Stored() == scene, hasRunOut) << request;
        if (isDone)
            break;
    }
    std::fclose(dumps);
}

TEST_F(VtsToolkit, NumbersAsManyNodesAsFit)
{
    string nodes;
    // Ids run from 0 to 65534. The next number, 0xFFFF, already means no parent, so 65535 nodes
    // are the limit.
    for (int i = 0; i < 65535; ++i)
        nodes += Node(OBJECT_NODE_TAG, i, "Link", i - 1);
    const string scene = Scene("", nodes);
    databasevts* db = Load(scene);
    // Compared as a truth value, so a failure does not print megabytes of bytes.
    EXPECT_TRUE(Save(db) == scene);
    // One node more cannot be numbered. The save must fail before it harms the stored file.
    AddTargetNodevts("", 0, 0, nullptr, nullptr, "More", 0, 0, 1, Find(db->topchunk, KFDATA));
    EXPECT_TRUE(Save(db) == scene);
    EXPECT_EQ(TakeFirstError(), ERR_INVALID_DATA);
}
