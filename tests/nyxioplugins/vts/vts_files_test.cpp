#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_common.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_reader.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_renaming.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_writer.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"
#include "tests/nyxioplugins/vts/vtsftk/chunk_bytes.h"

#include <numbers>

using testing::HasSubstr;
using vts::GetFrameTime;

namespace
{

#define READ_OPTION(name) "Import|AdvOptGrp|FileFormat|Pelmo_vts|" name
#define WRITE_OPTION(name) "Export|AdvOptGrp|FileFormat|Pelmo_vts|" name

template <class Vector>
std::vector<double> Three(const Vector& v)
{
    return {v[0], v[1], v[2]};
}

auto IsNear(std::vector<double> values) { return testing::Pointwise(testing::DoubleNear(1e-4), values); }

class VtsFiles : public ObjTest
{
protected:
    VtsFiles() { mExtension = "vts"; }

    KNyxNode* AddSquare(const char* name, KNyxNode* parent = nullptr)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        for (int i = 0; i < 4; ++i)
            mesh->SetControlPointAt({double(i == 1 || i == 2), double(i / 2), 0.5}, i);
        mesh->SetPolygons(std::vector{0, 1, 2, ~3});
        KNyxNode* node = Make(name, parent ? parent : mScene->GetRootNode());
        node->SetNodeAttribute(mesh);
        return node;
    }
    void AddPicture(KNyxNode* node, const std::string& file)
    {
        Put(file, file);
        KNyxTexture* texture = KNyxTexture::Create(mScene, "texture");
        texture->SetFileName((mFolder / file).c_str());
        texture->SetTranslation(0.25, 0.125);
        texture->SetRotation(0, 0, 30);
        KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "paint");
        material->GetDiffuseColor().ConnectSrcObject(texture);
        node->AddMaterial(material);
    }
    static void Animate(KNyxProperty& property, const char* channel, float last, int frame = 10)
    {
        property.GetKFCurveNode(true);
        KFCurve* curve = property.GetKFCurve(channel);
        curve->InitBuffers(2);
        curve->KeySetTCB(0, 0, 1);
        curve->KeySetTCB(1, GetFrameTime(frame), last);
    }
    void AddAll()
    {
        mScene->SetCurrentTake("walk");
        KNyxNode* arm = AddSquare("arm");
        arm->SetDefaultS({2, 2, 2});
        arm->SetRotationActive(true);
        arm->SetPreRotation(KNyxNode::eSourceSet, {10, 20, 30});
        arm->SetRotationPivot(KNyxNode::eSourceSet, {1, 2, 3});
        arm->SetScalingPivot(KNyxNode::eSourceSet, {3, 0, 1});
        Animate(arm->LclRotation, "Y", 400);
        AddPicture(arm, "a/long picture name.png");
        KNyxNode* lamp = Make("lamp", arm);
        lamp->SetNodeAttribute(KNyxLight::Create(mManager, ""));
        lamp->GetLight()->SetLightType(KNyxLight::eSpot);
        lamp->SetDefaultR({40, 0, 5});
        Animate(lamp->LclTranslation, "Z", 7);
        KNyxNode* hand = AddSquare("hand", lamp);
        hand->SetDefaultT({1, 2, 3});
        hand->SetDefaultS({1, 2, 3});
        hand->SetDefaultR({15, 25, 35});
        AddPicture(hand, "b/long picture name.png");
        KNyxNode* bulb = Make("bulb", hand);
        bulb->SetNodeAttribute(KNyxLight::Create(mManager, ""));
        bulb->SetDefaultT({3, 2, 1});
        Animate(bulb->LclTranslation, "X", 9);
        Animate(bulb->GetLight()->Color, "Y", 0.5f);
        KNyxNode* eye = Make("eye", mScene->GetRootNode());
        eye->SetNodeAttribute(KNyxCamera::Create(mManager, ""));
        eye->SetTarget(hand);
    }
    /// The points of the meshes, the lights and the camera's target in the world, at each frame.
    std::vector<double> ListPlaces() const
    {
        std::vector<double> places;
        for (int frame = 0; frame <= 10; ++frame) {
            for (KNyxNode* node :
                 {Node("arm"), Node("hand"), Node("lamp"), Node("bulb"), Node("eye")->GetTarget()}) {
                const bool hasPoints = places.size() / 12 % 5 < 2;
                for (int i = 0; i < 4; ++i) {
                    const KNyxVector4 point =
                        node->GetGlobalFromCurrentTake(GetFrameTime(frame))
                            .MultT(hasPoints ? node->GetMesh()->GetControlPoints()[i] : KNyxVector4(0, 0, 0));
                    places.insert(places.end(), {point[0], point[1], point[2]});
                }
            }
        }
        return places;
    }
    /// A file with one mesh and no keyframer.
    template <class Change>
    void PutMesh(Change change)
    {
        ClearErrorsvts();
        vts::KRecord<databasevts> db;
        vts::KRecord<meshvts> mesh;
        InitDatabasevts(db.Out());
        CreateNewDatabasevts(db);
        InitMeshvts(mesh.Out(), 3, 3, UINT16_MAX);
        std::strcpy(mesh->name, "default");
        mesh->vertexarray[0] = {1, 2, 3};
        std::fill_n(mesh->facearray, 3, facevts{0, 1, 2, 7});
        change(*mesh, db.Get());
        PutMeshvts(db, mesh);
        filevts* file = OpenOwnFilevts((mFolder / "in.vts").c_str(), "wb");
        WriteDatabasevts(file, db);
        CloseFilevts(file);
    }
    /// Gives the mesh its only group.
    static void PutWood(meshvts& mesh, databasevts* db)
    {
        materialvts material;
        std::strcpy(material.name, "wood");
        std::strcpy(material.texmap.name, "a.png");
        std::strcpy(material.tex2map.name, "b.png");
        std::strcpy(material.opacmap.name, "c.png");
        PutMaterialvts(db, &material);
        mesh.nmats = 1;
        InitMeshArraysvts(&mesh, MESH_MAT_ARRAY);
        InitMeshMatGroupvts(&mesh, 0, 1);
        mesh.matarray[0].nfaces = 1;
        std::strcpy(mesh.matarray[0].name, "wood");
    }
    static std::vector<KNyxTexture*> MapsOf(const KNyxSurfaceMaterial* material)
    {
        return GetTexturesOf(material->FindProperty(KNyxSurfaceMaterial::sDiffuse));
    }
};

TEST(VtsRenaming, GivesNewNamesWithinTheLimit)
{
    const std::pair<const char*, const char*> cases[] = {{"Box1", "Box1"},
                                                         {"Box", "Box"},
                                                         {"a::Box", "Box2"},
                                                         {"ABCDEFGHIJ", "ABCDEFGHIJ"},
                                                         {"ABCDEFGHIJ", "ABCDEFGHI1"},
                                                         {"LongObjectName1", "LongObject"},
                                                         {"LongObjectName2", "LongObj"},
                                                         {"LongObjectName3", "LongObj1"},
                                                         {"", ""},
                                                         {"", "1"}};
    KRenamingStrategyVTS names;
    for (auto [given, wanted] : cases) {
        KString name = given;
        names.RenameWithLimit(&name, 10);
        EXPECT_STREQ(name, wanted);
    }
}

TEST_F(VtsFiles, KeepEachPlaceAtEachFrame)
{
    TurnOff(READ_OPTION("Filter"));
    AddAll();
    KNyxNodeLimits& limits = Node("lamp")->GetLimits();
    limits.SetTranslationLimitActive(true);
    limits.mTranslationLimits.SetLimitMax({0, 0, 4});
    limits.mTranslationLimits.SetLimitMaxActive(false, false, true);
    const std::vector<double> places = ListPlaces();
    int nodeCount = 0;
    Put("two/out.nyx", "");
    for (const char* name : {"one/out.vts", "two/out.nyx", "three/out.vts"}) {
        ASSERT_TRUE(Export(name)) << mError;
        ASSERT_TRUE(Import(name)) << mError;
        if (std::string_view(name).ends_with(".nyx"))
            continue; // the scene has stacks alone now
        EXPECT_THAT(ListPlaces(), testing::Pointwise(testing::DoubleNear(1e-3), places)) << name;
        EXPECT_TRUE(Node("hand")->GetParent()->GetLight()); // and no dummy beside it
        EXPECT_EQ(mScene->GetNodeCount(), nodeCount ? nodeCount : (nodeCount = mScene->GetNodeCount()));
    }
    for (const auto& [name, content] :
         {std::pair("arm", "a/long picture name.png"), {"hand", "b/long picture name.png"}}) {
        const KNyxTexture* texture = TextureOf(Node(name)->GetMaterial(0));
        ASSERT_TRUE(texture);
        EXPECT_EQ(Get(std::string("three/") + texture->GetRelativeFileName().Buffer()), content);
        EXPECT_NEAR(texture->GetTranslationU(), 0.25, 1e-5);
        EXPECT_NEAR(texture->GetRotationW(), 30, 1e-5);
    }
}

TEST_F(VtsFiles, GoOnToTheEndOfTheMotion)
{
    mScene->SetCurrentTake("walk");
    KNyxNode* arm = AddSquare("arm");
    arm->LclTranslation.GetKFCurveNode(true, "walk");
    KFCurve* curve = arm->LclTranslation.GetKFCurve("Y");
    curve->KeySet(0, 0, 1, eInterpolationConstant, 0);
    curve->KeySet(1, KTime::kTicksPerSecond / 100 * 102, 5, eInterpolationConstant, 0);
    ASSERT_TRUE(Export("out.vts") && Import("out.vts"));
    EXPECT_NEAR(Node("arm")->GetGlobalFromCurrentTake(GetFrameTime(40)).GetT()[1], 5, 1e-4);
}

TEST_F(VtsFiles, KeepTheNamesOfGroupsOnTheWayThroughCollada)
{
    AddSquare("door", Make("house", Make("street", mScene->GetRootNode())));
    for (const char* extension : {"vts", "dae", "vts", "dae", "vts"}) {
        mExtension = extension;
        const std::string file = std::string("out.") + extension;
        ASSERT_TRUE(Export(file.c_str()) && Import(file.c_str())) << mError;
    }
    EXPECT_STREQ(Node("door")->GetParent()->GetName(), "$$$DUMMY.house");
    EXPECT_STREQ(Node("door")->GetParent()->GetParent()->GetName(), "$$$DUMMY.street");
}

TEST_F(VtsFiles, KeepTheShapeOfMeshesWhateverTheyInherit)
{
    const auto listPoints = [&] {
        std::vector<double> places;
        for (const char* name : {"a", "b", "c"}) {
            for (const KNyxVector4& point : std::span(Mesh(name)->GetControlPoints(), 4)) {
                const KNyxVector4 place = Node(name)->GetGlobalFromCurrentTake(GetFrameTime(10)).MultT(point);
                places.insert(places.end(), {place[0], place[1], place[2]});
            }
            const KNyxXMatrix matrix = Node(name)->GetGlobalFromCurrentTake(0);
            KNyxVector4 corners[3];
            for (int i = 0; i < 3; ++i)
                corners[i] = matrix.MultT(Mesh(name)->GetControlPoints()[Mesh(name)->GetPolygonVertex(0, i)]);
            KNyxVector4 front = (corners[1] - corners[0]).CrossProduct(corners[2] - corners[0]);
            front.Normalize();
            front *= KgeMatrixIsRightHanded(matrix) ? 1 : -1;
            places.insert(places.end(), {front[0], front[1], front[2]});
        }
        return places;
    };
    mScene->SetCurrentTake("walk");
    KNyxNode* wide = AddSquare("wide");
    wide->SetDefaultS({1, 2, -3});
    Animate(wide->LclTranslation, "Y", 5);
    for (KNyxNode* parent = wide; auto [name, type] : {std::pair("a", eRrs), {"b", eRSrs}, {"c", eRrSs}}) {
        parent = AddSquare(name, parent);
        parent->SetDefaultT({1, 0, 2});
        parent->SetDefaultR({10, 20, 45});
        parent->SetTransformationInheritType(type);
    }
    const std::vector<double> points = listPoints();
    ASSERT_TRUE(Export("out.vts") && Import("out.vts"));
    EXPECT_THAT(listPoints(), testing::Pointwise(testing::DoubleNear(1e-3), points));
}

TEST_F(VtsFiles, LeaveTheSceneAsItWas)
{
    AddAll();
    const KDescription before = Describe(*mScene);
    ASSERT_TRUE(Export("a.vts") && Export("b.vts"));
    EXPECT_THAT(mMessage, HasSubstr("is too long"));
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), {{"the exporter notes the file", "DocumentUrl"}}), "");
    EXPECT_TRUE(Get("a.vts") == Get("b.vts"));
}

TEST_F(VtsFiles, KeepNodesOfOneName)
{
    for (int i = 0; i < 1000; ++i)
        AddSquare("one very long name");
    ASSERT_TRUE(Export("out.vts"));
    EXPECT_THAT(mMessage, HasSubstr("Names that had to change (1000)"));
    ASSERT_TRUE(Import("out.vts"));
    EXPECT_EQ(Node("$$$DUMMY.RootNode")->GetChildCount(), 1000);
}

TEST_F(VtsFiles, StayOpenWhenAHostClosesItsOwn)
{
    AddSquare("square");
    KNyxWriterVTS writer(*mManager, 0);
    ASSERT_TRUE(writer.FileCreate((mFolder / "out.vts").c_str()));
    CloseAllFilesvts();
    EXPECT_TRUE(writer.Write(mScene, nullptr));
    const KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(mManager, "");
    importer->SetFileFormat(mManager->GetIOPluginRegistry()->FindReaderIDByExtension("vts"));
    ASSERT_TRUE(importer->Initialize((mFolder / "out.vts").c_str()));
    CloseAllFilesvts();
    EXPECT_TRUE(importer->Import(mScene));
}

TEST_F(VtsFiles, StandWhateverListenersFailToRead)
{
    struct KListener : knyxevents::KNyxListener
    {
        void BeforeExport(const KNyxEventPreExport*) { ReadAnother(); }
        void BeforeImport(const KNyxEventPreImport*) { ReadAnother(); }
        void ReadAnother() { mFailures += !mReader.FileOpen("missing.vts"); }

        KNyxReaderVTS mReader;
        int mFailures = 0;
    } listener{{}, {*mManager, 0}};
    listener.Bind(*mScene, &KListener::BeforeExport);
    listener.Bind(*mScene, &KListener::BeforeImport);
    AddSquare("square");
    EXPECT_TRUE(Export("out.vts")) << mError;
    KNyxReaderVTS reader(*mManager, 0);
    EXPECT_TRUE(reader.FileOpen((mFolder / "out.vts").c_str()) && reader.Read(mScene, nullptr));
    EXPECT_EQ(listener.mFailures, 2);
}

TEST_F(VtsFiles, RefuseWhatDoesNotFitAndKeepTheOldFile)
{
    Put("out.vts", "old");
    mScene->SetCurrentTake("walk");
    KNyxNode* node = AddSquare("big");
    std::vector<int> corners;
    for (int i = 0; i < 200'000; ++i)
        corners.insert(corners.end(), {0, 1, ~2});
    node->GetMesh()->SetPolygons(corners);
    EXPECT_FALSE(Export("out.vts"));
    EXPECT_THAT(mError, HasSubstr("\"big\""));
    Animate(node->LclTranslation, "X", 2, 1'000'000'000);
    EXPECT_FALSE(Export("out.vts"));
    EXPECT_THAT(mError, HasSubstr("4 GiB"));
    EXPECT_EQ(Get("out.vts"), "old");
}

TEST_F(VtsFiles, GiveAMeshWithoutANodeItsPlaceGroupsAndMaps)
{
    PutMesh([](meshvts& mesh, databasevts* db) {
        mesh.locmatrix[9] = 50;
        mesh.smootharray[0] = 1;
        mesh.ishidden = 1;
        PutWood(mesh, db);
    });
    ASSERT_TRUE(Import("in.vts")) << mError;
    EXPECT_EQ(mMessage, "Not found: pictures (2): \"a.png\", \"b.png\"\n"
                        "Shown: meshes that the file hides (1): \"default\"\n"
                        "Not read: pictures for other than the color, of materials (1): \"wood\"\n");
    ASSERT_EQ(Mesh()->GetControlPointsCount(), 9);
    EXPECT_EQ(Mesh()->GetControlPoints()[Mesh()->GetPolygonVertex(2, 0)], KNyxVector4(1, 3, -2, 0));
    const auto textures = MapsOf(Node()->GetMaterial(0));
    ASSERT_EQ(textures.size(), 2u);
    EXPECT_STREQ(textures[0]->GetName(), "a.png");
}

TEST_F(VtsFiles, TellOfDamageAndGoOn)
{
    EXPECT_FALSE(Import("missing.vts"));
    PutMesh([](meshvts& mesh, databasevts*) { mesh.facearray[1].vert2 = 3; });
    EXPECT_FALSE(Import("in.vts"));
    EXPECT_THAT(mMessage, HasSubstr("\"default\""));

    AddAll();
    ASSERT_TRUE(Export("out.vts"));
    EXPECT_TRUE(Import("out.vts"));
}

TEST_F(VtsFiles, KeepTheMapsOfMaterialsThatNoMeshHas)
{
    PutMesh([](meshvts& mesh, databasevts* db) {
        PutWood(mesh, db);
        ReleaseMeshArraysvts(&mesh, MESH_MAT_ARRAY);
    });
    ASSERT_TRUE(Import("in.vts")) << mError;
    ASSERT_EQ(mScene->GetMaterialCount(), 1);
    const auto textures = MapsOf(mScene->GetMaterial(0));
    ASSERT_EQ(textures.size(), 2u);
    EXPECT_STREQ(textures[1]->GetFileName(), "b.png");
}

TEST_F(VtsFiles, ShareAMeshAmongNodesWithTheirOwnPivots)
{
    PutMesh([](meshvts& mesh, databasevts* db) {
        PutWood(mesh, db);
        const kfmeshvts nodes[] = {{.name = "default", .pivot = {1, 0, 0}},
                                   {.name = "default", .pivot = {0, 0, 5}, .instance = "b"}};
        for (const kfmeshvts& node : nodes)
            PutObjectMotionvts(db, &node);
    });
    TurnOff(READ_OPTION("Rescaling"));
    ASSERT_TRUE(Import("in.vts") && Import("in.vts")) << mError;
    KNyxNode* second = Node("default.b");
    ASSERT_EQ(second->GetMesh(), Mesh());
    EXPECT_THAT(Three(Mesh()->GetControlPoints()[0]), IsNear({0, 3, -2}));
    EXPECT_THAT(Three(second->GetGeometricTranslation(KNyxNode::eSourceSet)), IsNear({1, -5, 0}));
    EXPECT_EQ(second->GetMaterial(0), Node()->GetMaterial(0));
    EXPECT_EQ(mScene->GetMaterialCount(), 1);

    ASSERT_TRUE(Export("out.vts") && Import("out.vts")) << mError;
    EXPECT_THAT(Three(Mesh("default_b")->GetControlPoints()[0]), IsNear({1, -2, -2}));
    const auto textures = MapsOf(Node("default_b")->GetMaterial(0));
    ASSERT_EQ(textures.size(), 2u);
    EXPECT_STREQ(textures[0]->GetFileName(), "a.png");
}

TEST_F(VtsFiles, BreakCirclesOfParents)
{
    namespace b = vts_bytes;
    ASSERT_TRUE(Read(
        b::Scene("", b::Node(OBJECT_NODE_TAG, 0, "a", 1) + b::Node(OBJECT_NODE_TAG, 1, "b", 0) +
                         b::Node(OBJECT_NODE_TAG, 2, "self", 2) + b::Node(TARGET_NODE_TAG, 3, "eye", 4) +
                         b::Node(CAMERA_NODE_TAG, 4, "eye", 3) + b::Node(OBJECT_NODE_TAG, 5, "orphan", 77))))
        << mError;
    ASSERT_EQ(Node("Nyx_Root")->GetChildCount(true), 6);
    EXPECT_EQ(Node("a")->GetParent(), Node("b"));
    EXPECT_EQ(Node("eye")->GetParent(), Node("eye")->GetTarget());
    EXPECT_TRUE(Export("out.vts")) << mError;
}

TEST_F(VtsFiles, TakeAnyKeysForOneCameraOfTwoNodes)
{
    namespace b = vts_bytes;
    const auto camera = [](int id, std::vector<std::pair<uint32_t, float>> keys) {
        std::string track = std::string(10, 0) + b::Long(uint32_t(keys.size()));
        for (const auto& [frame, value] : keys)
            track += b::Long(frame) + b::Words(0) + b::Floats(value);
        return b::Node(CAMERA_NODE_TAG, id, "eye", -1, b::Chunk(FOV_TRACK_TAG, track));
    };
    const std::string object =
        b::Chunk(NAMED_OBJECT, b::Name("eye") + b::Chunk(N_CAMERA, b::Floats(0, 0, 0, 1, 1, 1, 0, 0)));
    ASSERT_TRUE(Read(b::Scene(object, camera(0, {{0, NAN}, {1, 20}, {2, INFINITY}}) +
                                          camera(1, {{5, 30}, {5, 99}, {INT_MAX, 60}}))));
    const KFCurve* curve = Node("eye")->GetCamera()->FieldOfView.GetKFCurve();
    ASSERT_EQ(curve->KeyGetCount(), 2);
    EXPECT_EQ(curve->KeyGetValue(1), 60);
}

TEST_F(VtsFiles, GiveObjectsOfOneNameANodeEach)
{
    namespace b = vts_bytes;
    const auto camera = [](float x) {
        return b::Chunk(NAMED_OBJECT,
                        b::Name("eye") + b::Chunk(N_CAMERA, b::Floats(x, 0, 0, 1, 1, 1, 0, 48)));
    };
    const std::string node = b::Node(CAMERA_NODE_TAG, -1, "eye", -1);
    TurnOff(READ_OPTION("ReferenceNode"));
    TurnOff(READ_OPTION("Rescaling"));
    ASSERT_TRUE(Read(b::Scene(camera(5) + camera(6), node + node + node)));
    std::vector<double> places;
    for (int i = 0; const KNyxNode* child = mScene->GetRootNode()->GetChild(i); ++i) {
        if (child->GetCamera())
            places.push_back(child->LclTranslation.Get()[0]);
    }
    EXPECT_THAT(places, testing::ElementsAre(5, 6, 5));
}

TEST_F(VtsFiles, TakeTheLongNamesOfOtherPrograms)
{
    namespace b = vts_bytes;
    const std::string floats = b::Floats(0, 0, 0, 1, 0, 0, 0, 1, 0), lamp = "lamp above the table";
    std::string objects, nodes;
    for (int16_t i = 0; const std::string end : {"A", "B"}) {
        const std::string name = "polished dark wood " + end;
        Put(name + ".png", end);
        const std::string map = b::Chunk(MAT_MAPNAME, b::Name("C:\\house\\" + name + ".png"));
        objects += b::Chunk(MAT_ENTRY, b::Chunk(MAT_NAME, b::Name(name)) + b::Chunk(MAT_TEXMAP, map) +
                                           b::Chunk(MAT_BUMPMAP, map));
        const std::string group = b::Chunk(MSH_MAT_GROUP, b::Name(name) + b::Words(1, 0));
        const std::string mesh = b::Chunk(POINT_ARRAY, b::Words(3) + floats) +
                                 b::Chunk(TEX_VERTS, b::Words(3) + floats.substr(12)) +
                                 b::Chunk(FACE_ARRAY, b::Words(1, 0, 1, 2, 7) + group);
        objects +=
            b::Chunk(NAMED_OBJECT, b::Name(name) + b::Chunk(N_TRI_OBJECT, mesh) + b::Chunk(OBJ_HIDDEN));
        nodes +=
            b::Node(OBJECT_NODE_TAG, i, name, i - 1, b::Chunk(INSTANCE_NAME, b::Name("the only one " + end)));
        ++i;
    }
    const std::string spot =
        b::Chunk(DL_SPOTLIGHT,
                 b::Floats(0, 0, 0, 20, 30) + b::Chunk(DL_SPOT_PROJECTOR, b::Name("window with bars.png")));
    objects += b::Chunk(NAMED_OBJECT, b::Name(lamp) + b::Chunk(N_DIRECT_LIGHT, b::Floats(1, 2, 3) + spot));
    // The light's children have this dummy for a parent.
    const std::string place = b::Track(POS_TRACK_TAG, b::Floats(1, 2, 3));
    nodes += b::Node(OBJECT_NODE_TAG, 2, "$$$DUMMY", -1, b::Chunk(INSTANCE_NAME, b::Name(lamp)) + place) +
             b::Node(L_TARGET_NODE_TAG, 3, lamp, 0, place) + b::Node(SPOTLIGHT_NODE_TAG, 4, lamp, -1, place) +
             b::Node(OBJECT_NODE_TAG, 5, "a moth in the light", 2);
    TurnOff(READ_OPTION("ReferenceNode"));
    ASSERT_TRUE(Read(b::Scene(objects, nodes))) << mError;

    std::vector<std::string> names;
    for (KNyxNodeWalk walk(*mScene->GetRootNode()); const KNyxNode* node = walk.Next();)
        if (node->GetParent())
            names.push_back(std::string(node->GetParent()->GetName()) + "/" + node->GetName());
    EXPECT_THAT(names, testing::UnorderedElementsAre(
                           "RootNode/polished dark wood A.the only one A",
                           "polished dark wood A.the only one A/polished dark wood B.the only one B",
                           "polished dark wood A.the only one A/lamp above the table.Target",
                           "RootNode/lamp above the table", "lamp above the table/a moth in the light"));
    EXPECT_EQ(mMessage,
              "Shown: meshes that the file hides (2): \"polished dark wood A\", \"polished dark wood B\"\n"
              "Not read: pictures for other than the color, of materials (2): \"polished dark wood A\", "
              "\"polished dark wood B\"\n");
    EXPECT_STREQ(Node(lamp.c_str())->GetLight()->FileName.Get(), "window with bars.png");

    const auto listPictures = [&] {
        std::vector<std::string> pictures;
        for (KNyxNodeWalk walk(*mScene->GetRootNode()); KNyxNode* node = walk.Next();)
            if (node->GetMesh())
                for (const KNyxTexture* texture : MapsOf(node->GetMaterial(0)))
                    pictures.push_back(Get(ExtractFileName(texture->GetFileName(), true).Buffer()));
        return pictures;
    };
    EXPECT_THAT(listPictures(), testing::ElementsAre("A", "B"));
    ASSERT_TRUE(Export("out.vts") && Import("out.vts")) << mError;
    EXPECT_THAT(listPictures(), testing::ElementsAre("A", "B"));
}

TEST_F(VtsFiles, TakeNamesOfUpTo512Letters)
{
    namespace b = vts_bytes;
    const auto read = [&](const std::string& name) {
        return Read(b::Scene("", b::Node(OBJECT_NODE_TAG, 0, "a long name", -1) +
                                     b::Node(OBJECT_NODE_TAG, 1, name, -1)));
    };
    for (const std::string& name : {std::string(10, 'x'), std::string(512, 'x'), std::string("\0011")})
        EXPECT_TRUE(read(name) && Node(name.c_str()) && Node("a long name")) << name.size();
    EXPECT_FALSE(read(std::string(513, 'x')));
    EXPECT_THAT(mError, HasSubstr("corrupted"));
}

/// They have a mirrored matrix and no such scaling in the keys. Our older files have it in both.
TEST_F(VtsFiles, MirrorMeshesAsOtherProgramsDo)
{
    TurnOff(READ_OPTION("Rescaling"));
    TurnOff(WRITE_OPTION("Rescaling"));
    for (const float scaling : {1.0f, -1.0f}) {
        PutMesh([&](meshvts& mesh, databasevts* db) {
            std::ranges::copy(std::array{-1, 0, 0, 0, 1, 0, 0, 0, 1, 5, 0, 0}, mesh.locmatrix);
            keyheadervts key = {};
            pointvts place = {5, 0, 0}, size = {scaling, 1, 1};
            const kfmeshvts node = {.name = "default",
                                    .nposkeys = 1,
                                    .poskeys = &key,
                                    .positions = &place,
                                    .nsclkeys = 1,
                                    .sclkeys = &key,
                                    .scales = &size};
            PutObjectMotionvts(db, &node);
        });
        for (const char* name : {"in.vts", "out.vts"}) {
            ASSERT_TRUE(Import(name)) << mError;
            EXPECT_THAT(Three(Node()->GetGlobalFromCurrentTake(0).MultT(Mesh()->GetControlPoints()[0])),
                        IsNear({1, 3, -2}))
                << name << scaling;
            ASSERT_TRUE(Export("out.vts")) << mError;
        }
        const std::string bytes = Get("out.vts"), head = vts_bytes::Words(MESH_MATRIX) + vts_bytes::Long(54);
        float matrix[12];
        std::memcpy(matrix, bytes.data() + bytes.find(head) + head.size(), sizeof(matrix));
        EXPECT_GT(matrix[0] * matrix[4] * matrix[8], 0) << scaling;
    }
}

/// Our older files alone mean how nodes usually inherit.
TEST_F(VtsFiles, PlaceThingsByPlainMatrices)
{
    const struct
    {
        pointvts first, last; // scalings above a quarter turn
        std::vector<double> place;
        ETransformInheritType type;
        uint16_t shadowMapSize = 512;
    } cases[] = {{{1, 1, 1}, {3, 3, 3}, {-6, 9, -3}, eRrSs},
                 {{1, 2, 1}, {1, 2, 1}, {-2, 3, -2}, eRSrs},
                 {{1, 1, 1}, {1, 2, 1}, {-2, 3, -2}, eRSrs},
                 {{-1, 1, 1}, {-1, 1, 1}, {2, 3, -1}, eRrSs},
                 {{1, 2, 1}, {1, 2, 1}, {-4, 3, -1}, eRrSs, vts::kShadowMapSize}};
    TurnOff(READ_OPTION("Rescaling"));
    for (const auto& [first, last, place, type, shadowMapSize] : cases) {
        PutMesh([&](meshvts&, databasevts* db) {
            const meshsetvts settings = {.raybias = vts::kRayBias, .shadowmapsize = shadowMapSize};
            PutMeshSetvts(db, &settings);
            keyheadervts keys[2] = {};
            keys[1].frame = 10;
            pointvts scales[] = {first, last};
            kfrotkeyvts turn = {-std::numbers::pi_v<float> / 2, 0, 0, 1};
            const kfmeshvts nodes[] = {
                {.name = "group", .nsclkeys = 2, .sclkeys = keys, .scales = scales},
                {.name = "default", .parent = "group", .nrotkeys = 1, .rotkeys = keys, .rotations = &turn}};
            for (const kfmeshvts& node : nodes)
                PutObjectMotionvts(db, &node);
        });
        ASSERT_TRUE(Import("in.vts")) << mError;
        const KNyxXMatrix matrix = Node()->GetGlobalFromCurrentTake(GetFrameTime(10));
        EXPECT_THAT(Three(matrix.MultT(Mesh()->GetControlPoints()[0])), IsNear(place));
        EXPECT_EQ(Node()->InheritType.Get(), type);
    }
}

TEST_F(VtsFiles, DoublePointsOnlyAtSeams)
{
    KNyxMesh* mesh = AddSquare("default")->GetMesh();
    mesh->SetPolygons(std::vector{0, 1, ~2, 0, 2, ~3});
    mesh->InitTextureUVIndices(Element::eByPolygonVertex);
    KNyxLayerElementUV* set = mesh->GetLayer(0)->GetUVs();
    set->SetReferenceMode(Element::eDirect);
    const std::vector<double> us = {0, 1, 2, 0, 7, 3};
    for (double u : us)
        set->GetDirectArray().Add({u, 0});
    ASSERT_TRUE(Export("seam.vts"));
    TurnOff(WRITE_OPTION("TexuvbyPoly"));
    ASSERT_TRUE(Export("torn.vts") && Import("torn.vts"));
    EXPECT_EQ(Mesh()->GetControlPointsCount(), 4);

    ASSERT_TRUE(Import("seam.vts"));
    EXPECT_EQ(Mesh()->GetControlPointsCount(), 5);
    set = Mesh()->GetLayer(0)->GetUVs();
    for (int corner = 0; corner < 6; ++corner)
        EXPECT_EQ(set->GetDirectArray().GetAt(set->GetIndexArray().GetAt(corner))[0], us[size_t(corner)]);
}

TEST_F(VtsFiles, KeepLargePlanesSmall)
{
    // A strip of 100 squares: its first 15 triangles get points of their own.
    KNyxMesh* mesh = AddSquare("plane")->GetMesh();
    std::vector<int> corners;
    for (int x = 0; x <= 100; ++x) {
        mesh->SetControlPointAt({double(x), 0, 0}, 2 * x);
        mesh->SetControlPointAt({double(x), 1, 0}, 2 * x + 1);
        if (x > 0)
            corners.insert(corners.end(), {2 * x - 2, 2 * x, 2 * x + 1, ~(2 * x - 1)});
    }
    mesh->SetPolygons(corners);
    mesh->ComputeVertexNormals();
    mesh = AddSquare("corner")->GetMesh();
    mesh->SetControlPointAt({1, 0, 5}, 4);
    mesh->SetControlPointAt({1, 1, 5}, 5);
    mesh->SetPolygons(std::vector{0, 1, 2, ~3, 1, 4, 5, ~2});
    mesh->InitNormals();
    mesh->GetLayer(0)->GetNormals()->SetMappingMode(Element::eByPolygonVertex);
    mesh->GetNormals()->Clear();
    for (int corner = 0; corner < 8; ++corner)
        mesh->GetNormals()->Add(corner < 4 ? KNyxVector4(0, 0, 1, 0) : KNyxVector4(-1, 0, 0, 0));
    for (const char* round : {"one.vts", "two.vts"}) {
        ASSERT_TRUE(Export(round) && Import(round)) << mError;
        EXPECT_LE(Mesh("plane")->GetControlPointsCount(), 202 + 15 * 3) << round;
        EXPECT_EQ(Mesh("corner")->GetControlPointsCount(), 12) << round;
    }
}

TEST_F(VtsFiles, SpreadAPictureOverAMeshWithOneCoordinate)
{
    KNyxNode* square = AddSquare("square");
    AddPicture(square, "a.png");
    square->SetDefaultT({50, 60, 70});
    square->SetDefaultS({2, 2, 2});
    square->GetMesh()->InitTextureUVIndices(Element::eAllSame);
    square->GetMesh()->AddTextureUV({0.5, 0.5});
    ASSERT_TRUE(Export("out.vts") && Import("out.vts")) << mError;
    const KNyxMesh& mesh = *Mesh("square");
    const KNyxLayerElementUV& set = *mesh.GetLayer(0)->GetUVs();
    for (int corner = 0; corner < 6; ++corner) {
        const KNyxVector4& point = mesh.GetControlPoints()[mesh.GetPolygonVertices()[corner]];
        const KNyxVector2 uv = set.GetDirectArray().GetAt(set.GetIndexArray().GetAt(corner));
        EXPECT_NEAR(uv[0], point[0], 1e-5);
        EXPECT_NEAR(uv[1], point[1], 1e-5);
    }
}

TEST_F(VtsFiles, PicturesThatRepeatInOneDirectionGoOnRepeating)
{
    using enum KNyxTexture::EWrapMode;
    for (const auto& [u, v, result] :
         {std::tuple(eRepeat, eClamp, eRepeat), {eClamp, eRepeat, eRepeat}, {eClamp, eClamp, eClamp}}) {
        mScene = KNyxScene::Create(mManager, "");
        KNyxNode* road = AddSquare("road");
        AddPicture(road, "a.png");
        TextureOf(road->GetMaterial(0))->SetWrapMode(u, v);
        ASSERT_TRUE(Export("out.vts") && Import("out.vts")) << mError;
        EXPECT_EQ(TextureOf(Node("road")->GetMaterial(0))->GetWrapModeV(), result);
    }
}

TEST_F(VtsFiles, KeepLensesAndColors)
{
    AddAll();
    mScene->GetGlobalLightSettings().SetAmbientColor(KNyxColor(0.25, 2, 0, 1));
    KNyxLight* light = Node("lamp")->GetLight();
    light->Color.Set({0.1, 0.2, 0.3});
    light->Intensity.Set(250.0);
    light->CastLight.Set(false);
    Animate(light->ConeAngle, nullptr, 60);
    KNyxCamera* camera = Node("eye")->GetCamera();
    camera->ApertureMode.Set(KNyxCamera::eVertical);
    camera->FilmWidth.Set(0.816);
    camera->FilmHeight.Set(0.612);
    camera->BackgroundColor.Set({1, 0.5, 0});
    Animate(camera->FieldOfView, nullptr, 40);
    Node("eye")->SetTarget(nullptr);
    Node("eye")->SetDefaultR({-30, 0, 0});
    auto* paint = KNyxCast<KNyxSurfacePhong>(Node("arm")->GetMaterial(0));
    paint->GetDiffuseColor().Set({0.4, 0.8, 4});
    paint->GetDiffuseFactor().Set(0.5);
    paint->GetSpecularFactor().Set(1.0);
    paint->GetShininess().Set(4.0);
    TurnOff(READ_OPTION("Filter"));
    for (const int round : {1, 2}) {
        SCOPED_TRACE(round);
        ASSERT_TRUE(Export("out.vts") && Import("out.vts")) << mError;
        light = Node("lamp")->GetLight();
        KNyxLight* bulb = Node("bulb")->GetLight();
        camera = Node("eye")->GetCamera();
        paint = KNyxCast<KNyxSurfacePhong>(Node("arm")->GetMaterial(0));
        EXPECT_THAT(Three(light->Color.Get()), IsNear({0.1, 0.2, 0.3}));
        EXPECT_THAT(Three(camera->BackgroundColor.Get()), IsNear({1, 0.5, 0}));
        EXPECT_THAT(Three(paint->GetDiffuseColor().Get()), IsNear({0.2, 0.4, 1}));
        const KNyxColor ambient = mScene->GetGlobalLightSettings().GetAmbientColor();
        const std::vector<double> values = {light->Intensity.Get(),
                                            light->ConeAngle.GetKFCurve()->Evaluate(GetFrameTime(10)),
                                            camera->FieldOfView.GetKFCurve()->Evaluate(GetFrameTime(10)),
                                            camera->Roll.Get(),
                                            paint->GetSpecularFactor().Get(),
                                            paint->GetShininess().Get(),
                                            ambient.mRed,
                                            ambient.mGreen,
                                            bulb->Color.GetKFCurve("Y")->Evaluate(GetFrameTime(10))};
        EXPECT_THAT(values, IsNear({250, 60, 51.774, 30, 1, 4, 0.25, 1, 0.5}));
        EXPECT_EQ(bulb->GetLightType(), KNyxLight::ePoint);
        EXPECT_FALSE(light->CastLight.Get());
        EXPECT_TRUE(bulb->CastLight.Get());
    }
}

TEST_F(VtsFiles, LeaveOutWhatAnOptionTurnsOff)
{
    const auto isWhole = [&](std::string_view option) {
        KNyxNode *arm = Node("arm"), *lamp = Node("lamp"), *eye = Node("eye");
        const KNyxSurfaceMaterial* paint = arm ? arm->GetMaterial(0) : nullptr;
        return option == "Mesh"           ? arm && arm->GetMesh()
               : option == "Material"     ? paint != nullptr
               : option == "Texture"      ? TextureOf(paint) != nullptr
               : option == "Light"        ? lamp && lamp->GetLight()
               : option == "Camera"       ? eye && eye->GetCamera()
               : option == "AmbientLight" ? mScene->GetGlobalLightSettings().GetAmbientColor().mRed > 0
               : option == "Rescaling"    ? std::fabs(Node("Nyx_Root")->LclScaling.Get()[0] - 1) < 1e-6
               : option == "Animation"    ? arm->GetGlobalFromCurrentTake(GetFrameTime(5)).GetT() !=
                                             KNyxXMatrix(arm->GetGlobalFromCurrentTake(0)).GetT()
                                       : Node("Nyx_Root") && Node("$$$DUMMY.RootNode");
    };
    AddAll();
    mScene->GetGlobalLightSettings().SetAmbientColor(KNyxColor(1, 1, 1, 1));
    KNyxScene* const scene = mScene;
    for (const char* option : {"Mesh", "Material", "Texture", "Light", "Camera", "AmbientLight", "Rescaling",
                               "Animation", "ReferenceNode"}) {
        for (const char* group : {"", READ_OPTION(""), WRITE_OPTION("")}) {
            const KString key = KString(group) + option;
            KNyxIOSettings::IOSettingsRef().SetBoolProp(key, false);
            mScene = scene;
            const bool isDone = Export("out.vts") && Import("out.vts");
            KNyxIOSettings::IOSettingsRef().SetBoolProp(key, true);
            ASSERT_TRUE(isDone) << key.View();
            EXPECT_EQ(isWhole(option), !*group) << key.View();
        }
    }
}

TEST_F(VtsFiles, HaveOneKeyOfATargetWithoutAnimation)
{
    AddAll();
    Animate(Node("hand")->LclTranslation, "X", 5, 1 << 30);
    TurnOff(WRITE_OPTION("Animation"));
    ASSERT_TRUE(Export("out.vts")) << mError;
    EXPECT_LT(Get("out.vts").size(), 10'000u);
}

TEST_F(VtsFiles, KeepTheChildrenOfANodeThatIsNamedANamespace)
{
    AddSquare("child", AddSquare("rig::"));
    ASSERT_TRUE(Export("out.vts") && Import("out.vts"));
    EXPECT_TRUE(Node("child")->GetParent()->GetMesh());
}

TEST_F(VtsFiles, LetHostsPrepareScenesAndConvertMaterials)
{
    KNyxNode* square = AddSquare("square");
    AddSquare("square");
    AddPicture(square, "a long picture.png");
    square->GetMesh()->InitMaterialIndices(Element::eAllSame);
    KNyxWriterVTS writer(*mManager, 0);
    EXPECT_TRUE(writer.PreprocessScene(*mScene));
    EXPECT_STRNE(mScene->GetRootNode()->GetChild(0)->GetName(),
                 mScene->GetRootNode()->GetChild(1)->GetName());
    Put("out/old.vts", "");
    ASSERT_TRUE(writer.FileCreate((mFolder / "out/new.vts").c_str()));
    const vts::KRecord material(writer.ConvMaterialNYtoVTS(square->GetMesh(), 0, 0, -1));
    EXPECT_STREQ(material->name, "0.Mat0Tex0");
    EXPECT_EQ(Get(std::string("out/") + material->texmap.name), "a long picture.png");
    EXPECT_TRUE(writer.CopyTextureFile((mFolder / "a long picture.png").c_str()));
    EXPECT_FALSE(writer.CopyTextureFile((mFolder / "missing.png").c_str()));
}

TEST_F(VtsFiles, OfferTheirStepsToHosts)
{
    KNyxWriterVTS writer(*mManager, 0);
    KNyxReaderVTS reader(*mManager, 0);
    mScene->SetCurrentTake("walk");
    KNyxNode *square = AddSquare("square"), *other = Make("other", mScene->GetRootNode());
    EXPECT_FALSE(reader.UniteWithParent(other, "nobody"));
    EXPECT_TRUE(reader.UniteWithParent(other, "square") && other->GetParent() == square);

    keyheadervts keys[2] = {{0, 0, 9, 9, 9, 9, 9}, {1, 0, 9, 9, 9, 9, 9}};
    kfrotkeyvts turns[2] = {{0.5235988f, 0, 0, 1}, {0.5235988f, 0, 0, 1}};
    reader.CreateRotDataFromVTSAnim(other, 2, keys, turns);
    KFCurve* y = other->LclRotation.GetKFCurve("Y");
    EXPECT_NEAR(y->KeyGetValue(1), -60, 1e-4);
    writer.CreateVTSRotDataFromTCB(keys, turns, nullptr, y, nullptr, 2);
    EXPECT_NEAR(turns[1].angle * turns[1].z, 0.5235988, 1e-5);
    EXPECT_STREQ(vts::KRecord(writer.ConvMeshNodeNYtoVTS(other))->parent, "square");

    double angles[3];
    writer.ConvRNYtoVTS(angles, {0, 0, 30});
    EXPECT_THAT(Three(angles), IsNear({0, -30, 0}));
    KString name = "a long picture name.png";
    writer.ShortenTextureFileName(&name);
    EXPECT_STREQ(name, "a long p.png");

    KNyxMesh* mesh = square->GetMesh();
    mesh->SetPolygons(std::vector{0, 1, ~2, 0, 2, ~3});
    mesh->ComputeVertexNormals();
    const vts::KRecord record(writer.ConvMeshNYtoVTS(mesh, {1, 2, 3}, {0, 0, 0}, {1, 1, 1}, "twelve chars"));
    EXPECT_STREQ(record->name, "twelve cha");
    EXPECT_EQ(record->vertexarray[0].y, -3.5);
    EXPECT_EQ(record->smootharray[1], 1u); // no edge beside it
    KNyxMesh* split = writer.VertexToPoint(mesh);
    ASSERT_EQ(split->GetControlPointsCount(), 6);
    EXPECT_EQ(split->GetControlPoints()[4], mesh->GetControlPoints()[2]);
    EXPECT_EQ(split->GetNormals()->GetCount(), 6);
    EXPECT_EQ(split->GetTextureUVCount(), 6);
}

} // namespace
