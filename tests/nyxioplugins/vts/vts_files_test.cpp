#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_common.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_renaming.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "tests/fault_injection.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

using testing::HasSubstr;
using vts::GetFrameTime;

namespace
{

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
        KNyxNode* eye = Make("eye", mScene->GetRootNode());
        eye->SetNodeAttribute(KNyxCamera::Create(mManager, ""));
        eye->SetTarget(hand);
    }
    /// The points of the meshes, the light and the camera's target in the world, at each frame.
    std::vector<double> ListPlaces() const
    {
        KNyxNode* lamp = Node("lamp") ? Node("lamp") : Node("lamp1"); // its dummy may take the name first
        std::vector<double> places;
        for (int frame = 0; frame <= 10; ++frame) {
            for (KNyxNode* node : {Node("arm"), Node("hand"), lamp, Node("eye")->GetTarget()}) {
                const bool hasPoints = places.size() / 12 % 4 < 2;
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
    TurnOff("Import|AdvOptGrp|FileFormat|Pelmo_vts|Filter");
    AddAll();
    const std::vector<double> places = ListPlaces();
    Put("two/out.nyx", "");
    for (const char* name : {"one/out.vts", "two/out.nyx", "three/out.vts"}) {
        ASSERT_TRUE(Export(name)) << mError;
        ASSERT_TRUE(Import(name)) << mError;
        if (std::string_view(name).ends_with(".nyx"))
            continue; // the scene has stacks alone now
        EXPECT_THAT(ListPlaces(), testing::Pointwise(testing::DoubleNear(1e-3), places)) << name;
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

TEST_F(VtsFiles, RefuseWhatDoesNotFitAndKeepTheOldFile)
{
    Put("out.vts", "old");
    mScene->SetCurrentTake("walk");
    KNyxNode* node = AddSquare("big");
    {
        const KFullDisk disk(100);
        EXPECT_FALSE(Export("out.vts"));
    }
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
        materialvts material;
        std::strcpy(material.name, "wood");
        std::strcpy(material.texmap.name, "a.png");
        std::strcpy(material.tex2map.name, "b.png");
        PutMaterialvts(db, &material);
        mesh.nmats = 1;
        InitMeshArraysvts(&mesh, MESH_MAT_ARRAY);
        InitMeshMatGroupvts(&mesh, 0, 1);
        mesh.matarray[0].nfaces = 1;
        std::strcpy(mesh.matarray[0].name, "wood");
    });
    ASSERT_TRUE(Import("in.vts")) << mError;
    ASSERT_EQ(Mesh()->GetControlPointsCount(), 9);
    EXPECT_EQ(Mesh()->GetControlPoints()[Mesh()->GetPolygonVertex(2, 0)], KNyxVector4(1, 3, -2, 0));
    const auto textures = GetTexturesOf(Node()->GetMaterial(0)->FindProperty(KNyxSurfaceMaterial::sDiffuse));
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
    const std::string bytes = Get("out.vts");
    for (size_t length = 0; length < bytes.size(); length += 97) {
        Put("cut.vts", bytes.substr(0, length));
        EXPECT_FALSE(Import("cut.vts")) << length;
        EXPECT_NE(mError, "");
    }
    EXPECT_TRUE(Import("out.vts"));
}

} // namespace
