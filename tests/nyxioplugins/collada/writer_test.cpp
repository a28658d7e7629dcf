#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/nyxioplugins/collada/common.h"
#include "nyxfilesdk/nyxioplugins/collada/writer.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "tests/nyxioplugins/collada/scene_test.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/whole_scene.h"

using namespace nyxsdk_cm_infra;
using std::string;
using testing::HasSubstr;
using testing::Not;

namespace
{

using Element = KNyxLayerElement;
constexpr auto kSource = KNyxNode::eSourceSet;
constexpr int64_t kSecond = KTime::kTicksPerSecond;

TEST_F(ColladaWriter, WritesAnEmptySceneAndEscapesTexts)
{
    mScene->SetDocumentInfo(KNyxDocumentInfo::Create(mManager, ""));
    mScene->GetSceneInfo()->mTitle = "a<b & \1c";
    mScene->GetGlobalLightSettings().SetAmbientColor({0, 0, 0, 1});
    ASSERT_TRUE(Export());
    EXPECT_EQ(Text(), R"(<?xml version="1.0" encoding="utf-8"?>
<COLLADA xmlns="http://www.collada.org/2005/11/COLLADASchema" version="1.4.0">
  <asset>
    <contributor>
      <author/>
      <authoring_tool>NYX COLLADA exporter</authoring_tool>
      <comments/>
    </contributor>
    <keywords/>
    <revision/>
    <subject/>
    <title>a&lt;b &amp; c</title>
    <unit meter="0.010000"/>
    <up_axis>Y_UP</up_axis>
  </asset>
  <scene/>
</COLLADA>
)");
}

TEST_F(ColladaWriter, WritesAWholeSceneThatOthersTakeAndLeavesItAsItWas)
{
    mScene = MakeWholeScene(*mManager, mFolder / "");
    const KDescription before = Describe(*mScene);
    auto countObjects = [this] {
        return KNyxGetManagerSrcCount<KNyxNode>(mManager) + KNyxGetManagerSrcCount<KNyxCluster>(mManager) +
               KNyxGetManagerSrcCount<KNyxSurfaceMaterial>(mManager);
    };
    const int objectCount = countObjects();
    for (const bool on : {true, false}) {
        SetOption("SingleMatrix", on);
        SetOption("Triangulate", on);
        ASSERT_TRUE(Export()) << mError;
        EXPECT_TRUE(OthersTakeIt());
        const string first = Text();
        ASSERT_TRUE(Export());
        EXPECT_TRUE(Text() == first);
    }
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), {{"each export notes its file", "DocumentUrl"}}), "");
    EXPECT_EQ(countObjects(), objectCount);
    Import();
}

TEST_F(ColladaWriter, GivesEachNodeItsPlaceAtEachFrame)
{
    std::vector<string> names;
    auto add = [&](const string& name, KNyxNode* parent = nullptr, KNyxNodeAttribute* attribute = nullptr) {
        KNyxNode* node = Add(names.emplace_back(name).c_str(), parent, attribute);
        node->SetDefaultT({1, 2, 3});
        node->SetDefaultR({10, 0, 30});
        Animate(node->LclRotation, "Y", {0, 50}, eInterpolationCubic);
        return node;
    };
    for (int order = eEulerXYZ; order <= eEulerZYX; ++order) {
        KNyxNode* node = add("order" + std::to_string(order));
        node->SetRotationActive(true);
        node->SetRotationOrder(kSource, ERotationOrder(order));
        node->SetPreRotation(kSource, {5, 15, 25});
        node->SetPostRotation(kSource, {35, 45, 55});
        node->SetRotationPivot(kSource, {1, 0, 0});
        node->SetScalingOffset(kSource, {0, 2, 0});
        node->SetDefaultS({1, 2, 3});
    }
    add("inactive")->SetPreRotation(kSource, {5, 15, 25});
    KNyxNode* limited = add("limited");
    Animate(limited->LclTranslation, "X", {1, 9});
    limited->TranslationActive.Set(true);
    limited->TranslationMax.Set({4, 0, 0});
    limited->TranslationMaxX.Set(true);
    limited->UpdatePivotsAndLimitsFromProperties();
    KNyxNode* growing = add("growing");
    for (const char* axis : {"X", "Y", "Z"})
        Animate(growing->LclScaling, axis, {1, 3});
    Add(names.emplace_back("unscaled").c_str(), growing)->SetTransformationInheritType(eRrs);
    KNyxNode* uneven = add("uneven"); // scales what is below along the axes of that
    uneven->SetDefaultS({1, 2, -3});
    KNyxNode* turned = add("turned", uneven);
    turned->SetDefaultR({0, 0, 0});
    turned->SetDefaultS({1, 1, 2});
    add("turnedAgain", turned);
    KNyxNode* large = Add("large");
    large->SetDefaultS({2, 2, 2.00001});
    for (const auto& [scaled, type, name] :
         {std::tuple(uneven, eRSrs, "held"), {turned, eRrs, "heldByJoint"}, {large, eRSrs, "heldAlike"}}) {
        KNyxNode* arm = Add("arm", scaled);
        arm->SetTransformationInheritType(type);
        Animate(arm->LclRotation, "Y", {0, 50});
        Add(name, arm); // below an uneven scaling it lies otherwise in the arm at each frame
    }
    add("turnedCamera", uneven, KNyxCamera::Create(mScene, ""));
    KNyxNode* camera = add("camera", nullptr, KNyxCamera::Create(mScene, ""));
    camera->SetRotationActive(true);
    camera->SetPostRotation(kSource, {10, 20, 30});
    KNyxLight* spot = KNyxLight::Create(mScene, "");
    spot->SetLightType(KNyxLight::eSpot);
    add("spot", nullptr, spot);
    add("carried", add("carrier", nullptr, KNyxCamera::Create(mScene, "")));
    KNyxNode* offset = add("offset");
    offset->SetGeometricRotation(kSource, {10, 20, 30});
    offset->SetGeometricTranslation(kSource, {1, 0, 0});
    offset->UpdatePropertiesFromPivotsAndLimits();

    auto expectSame = [&](KNyxScene& expected) {
        ASSERT_TRUE(Export());
        KNyxNode& read = *Import()->GetRootNode();
        for (int64_t frame = 0; frame <= 30; frame += 5) {
            const KTime time = frame * kSecond / 30;
            auto place = [&](KNyxNode& root, const string& name) {
                return root.FindChild(name.c_str())->GetGlobalFromCurrentTake(time);
            };
            KNyxNode& root = *expected.GetRootNode();
            for (const string& name : names)
                EXPECT_TRUE(KColladaIsSameMatrix(place(root, name), place(read, name), 1e-4))
                    << name << frame;
            EXPECT_TRUE(read.FindChild("carrier")->GetCamera());
            const KNyxNode& moved = *read.FindChild("offset");
            EXPECT_EQ(moved.GetGeometricTranslation(kSource), KNyxVector4(1, 0, 0));
            EXPECT_LT(moved.GetGeometricRotation(kSource).Distance({10, 20, 30}), 1e-3);
        }
    };
    expectSame(*mScene);
    EXPECT_THAT(Text(), Not(HasSubstr("heldAlike/matrix")));
    SetOption("SingleMatrix", false);
    expectSame(*mScene);
    ExpectInFile({"'order3/rotateY.ANGLE'", "'camera/rotateY.ANGLE'", "'spot/rotateY.ANGLE'",
                  "'limited/matrix'", "'unscaled/matrix'", "'held/matrix'", "'heldByJoint/matrix'",
                  "<rotate sid='post-rotationX'>-1 0 0 35.000000</rotate>",
                  "<rotate>0 1 0 -90.000000</rotate><instance_camera url='#carrier-lib'/>"});

    // With stacks alone, and a root that is turned.
    for (int i = 0; KNyxNode* node = mScene->GetRootNode()->GetChild(i); ++i)
        node->UpdatePropertiesFromPivotsAndLimits();
    ASSERT_TRUE(Export("NYX 7.0 binary (*.nyx)", "a.nyx"));
    KNyxScene* withTakes = std::exchange(mScene, Import("a.nyx"));
    for (KNyxScene* scene : {withTakes, mScene})
        scene->GetRootNode()->SetDefaultR({-90, 0, 0});
    expectSame(*withTakes);
}

TEST_F(ColladaWriter, KeepsNamesThatXmlAllowsAndAllIdsApart)
{
    const std::pair<const char*, const char*> names[] = {{"a b", "a_b"},
                                                         {"a_b", "a_b"},
                                                         {"1st", "_1st"},
                                                         {"", "_"},
                                                         {"ns:x", "ns_x"},
                                                         {"Rad.L-2", "Rad.L-2"},
                                                         {"Stuhl-椅子", "Stuhl-椅子"},
                                                         {"\xE4rm", "_rm"}, // no UTF-8
                                                         {"skin", "skin"}};
    for (const auto& [name, read] : std::span(names).first(std::size(names) - 1))
        Add(name)->SetDefaultT({NAN, -INFINITY, 0});
    AddMesh("skin")->GetNode()->AddMaterial(KNyxSurfacePhong::Create(mScene, "skin"));
    SetOption("SingleMatrix", false);
    ASSERT_TRUE(Export());
    ExpectInFile({"id='a_b'", "id='a_b_ncl1_1'", "id='_1st'", "id='_'", "id='ns_x'",
                  "<material id='skin_ncl1_1'", "<triangles material='skin_ncl1_1' count='3'>", "NaN"});
    EXPECT_TRUE(OthersTakeIt());
    EXPECT_THAT(Details(),
                HasSubstr("names with blanks or signs, or that begin with a digit (first found on a b)"));
    KNyxNode& root = *Import()->GetRootNode();
    for (int i = 0; const auto& [name, read] : names)
        EXPECT_STREQ(root.GetChild(i++)->GetName(), read);
    EXPECT_STREQ(root.FindChild("skin")->GetMaterial(0)->GetName(), "skin");
}

TEST_F(ColladaWriter, WritesEachPolygonOnceAndEachElementByItsOwnModes)
{
    KNyxMesh* mesh = AddMesh("m");
    mesh->SetPolygons(std::array{0, 1, ~2, 2, 1, 3, ~4, 0, 1, ~9, 4, 3, ~2});
    for (const char* name : {"red", "blue"})
        mesh->GetNode()->AddMaterial(KNyxSurfaceLambert::Create(mScene, name));
    KNyxLayer &first = *mesh->GetLayer(0), &second = *mesh->GetLayer(1);
    first.SetMaterials(Fill(KNyxLayerElementMaterial::Create(mesh, ""), Element::eByPolygon,
                            std::initializer_list<KNyxSurfaceMaterial*>(), {1, 0, 0, 7}));
    first.SetNormals(Fill(KNyxLayerElementNormal::Create(mesh, ""), Element::eByControlPoint,
                          {KNyxVector4(0, 0, 1), KNyxVector4(1, 0, 0)}, {1, 0, 1, 0, 1}));
    first.SetUVs(Fill(KNyxLayerElementUV::Create(mesh, ""), Element::eByPolygonVertex, {KNyxVector2(0, 0)}));
    second.SetVertexColors(
        Fill(KNyxLayerElementVertexColor::Create(mesh, ""), Element::eAllSame, {KNyxColor(1, 0.5, 0, 1)}));
    Add("twin", nullptr, mesh)->AddMaterial(KNyxSurfaceLambert::Create(mScene, "green"));
    ASSERT_TRUE(Export());
    ExpectInFile(
        {"<triangles material='red' count='2'>"
         "<input semantic='VERTEX' offset='0' source='#m-lib-Vertex'/>"
         "<input semantic='NORMAL' offset='1' source='#m-lib-Normal0'/>"
         "<input semantic='COLOR' offset='2' set='1' source='#m-lib-VertexColors1'/>"
         "<p>2 1 0 1 0 0 3 0 0 3 0 0 4 1 0 2 1 0</p></triangles><triangles material='blue' count='1'>",
         "<p>0 1 0 1 0 0 2 1 0</p></triangles><triangles count='1'>",
         "<triangles material='green' count='2'>"});
    EXPECT_THAT(Text(), HasSubstr("count=\"4\">\n1.000000 0.500000 0.000000 1.000000\n</float_array>\n"));
    EXPECT_THAT(Details(), HasSubstr("Warning: layer element type not supported for UVs: 2\n"));
    EXPECT_THAT(Details(), HasSubstr("Could not export 1 polygon(s)"));
}

TEST_F(ColladaWriter, PolygonsOfEachSizeComeBackInTheirOrder)
{
    KNyxMesh* mesh = AddMesh("m");
    mesh->SetPolygons(std::array{0, 1, ~2, 2, 1, 3, ~4, 3, ~4, 0, 0, 0, ~0});
    for (const char* name : {"red", "unused", "green"})
        mesh->GetNode()->AddMaterial(KNyxSurfaceLambert::Create(mScene, name));
    KNyxLayer& layer = *mesh->GetLayer(0);
    layer.SetMaterials(Fill(KNyxLayerElementMaterial::Create(mesh, ""), Element::eByPolygon,
                            std::initializer_list<KNyxSurfaceMaterial*>(), {0, 2, 2, 2}));
    KNyxShape* shape = KNyxShape::Create(mScene, "");
    shape->InitControlPoints(5);
    shape->CreateLayer();
    auto addNormals = [](KNyxLayerContainer& container, double side) {
        auto* normals = KNyxLayerElementNormal::Create(&container, "");
        normals->SetMappingMode(Element::eByPolygonVertex);
        for (int corner = 0; corner < 13; ++corner)
            normals->GetDirectArray().Add(KNyxVector4(corner, side, 0));
        container.GetLayer(0)->SetNormals(normals);
    };
    addNormals(*mesh, 1);
    addNormals(*shape, 2);
    mesh->AddShape(shape, "Smile");

    // Sizes, points, and the normals of both.
    auto list = [](const KNyxMesh& given) {
        std::vector<double> numbers;
        for (const KNyxPolygonRecord& polygon : given.GetPolygons())
            numbers.push_back(polygon.mSize);
        numbers.insert(numbers.end(), given.GetPolygonVertices(),
                       given.GetPolygonVertices() + given.GetPolygonVertexCount());
        for (const KNyxLayer* layer : {given.GetLayer(0), given.GetShape(0)->GetLayer(0)}) {
            for (const KNyxVector4& normal :
                 KNyxLockedArray<const KNyxVector4>(layer->GetNormals()->GetDirectArray()))
                numbers.insert(numbers.end(), {normal[0], normal[1]});
        }
        return numbers;
    };
    SetOption("Triangulate", false);
    ASSERT_TRUE(Export());
    EXPECT_TRUE(OthersTakeIt());
    ExpectInFile({"<polylist material='red' count='1'>", "<polylist material='green' count='3'>",
                  "<vcount>4 2 4</vcount><p>2 3 1 4 3 5 4 6 3 7",
                  "</mesh><extra><technique profile='ZARN'><materials>red unused green</materials>"});
    EXPECT_THAT(Text(), Not(HasSubstr("count=\"0\""))); // would be a second, empty mesh in other programs
    const KNyxNode& read = *Import()->GetRootNode()->FindChild("m");
    for (int i = 0; const char* name : {"red", "unused", "green"})
        EXPECT_STREQ(read.GetMaterial(i++)->GetName(), name);
    ASSERT_TRUE(read.GetMesh()->GetShape(0)->GetLayer(0)) << "The shape's corners are not those of the mesh";
    EXPECT_EQ(list(*read.GetMesh()), list(*mesh));

    SetOption("Triangulate", true);
    ASSERT_TRUE(Export());
    EXPECT_TRUE(OthersTakeIt());
    ExpectInFile({"<triangles material='green' count='4'>"});
}

TEST_F(ColladaWriter, ExchangesTheCoordinatesOfTexturesThatWantIt)
{
    KNyxMesh* mesh = AddMesh("m");
    mesh->GetLayer(0)->SetUVs(
        Fill(KNyxLayerElementUV::Create(mesh, ""), Element::eAllSame, {KNyxVector2(0.25, 0.75)}));
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    mesh->GetNode()->AddMaterial(material);
    KNyxTexture* grain = MakeTexture("grain", "a.png");
    grain->SetSwapUV(true);
    material->GetDiffuseColor().ConnectSrcObject(grain);
    ASSERT_TRUE(Export());
    EXPECT_THAT(Text(), HasSubstr("0.750000 0.250000"));
    EXPECT_EQ(Details(), "");

    material->GetSpecularColor().ConnectSrcObject(MakeTexture("shine", "b.png")); // with the same coordinates
    ASSERT_TRUE(Export());
    EXPECT_THAT(Text(), HasSubstr("0.250000 0.750000"));
    EXPECT_THAT(Details(), HasSubstr("the exchange of u and v"));
}

TEST_F(ColladaWriter, PutsTexturesIntoTheEffectsOfTheirMaterials)
{
    KNyxMesh* mesh = AddMesh("m");
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    mesh->GetNode()->AddMaterial(material);
    material->GetAmbientColor().Set({0.8, 0.4, 0.2});
    material->GetAmbientFactor().Set(0.5);
    material->GetDiffuseColor().ConnectSrcObject(MakeTexture("grain", "/a b/c|d.png"));
    material->GetBump().ConnectSrcObject(MakeTexture("dents", "d.png"));
    KNyxTexture* shine = MakeTexture("shine", "maps/c.png");
    shine->UseMaterial.Set(true);
    shine->SetWrapMode(KNyxTexture::eRepeat, KNyxTexture::eClamp);
    KNyxLayer& layer = *mesh->GetLayer(0);
    layer.SetMaterials(Fill(KNyxLayerElementMaterial::Create(mesh, ""), Element::eAllSame,
                            std::initializer_list<KNyxSurfaceMaterial*>(), {0}));
    layer.SetSpecularTextures(Fill(KNyxLayerElementTexture::Create(mesh, ""), Element::eAllSame, {shine}));
    layer.SetDiffuseTextures(Fill(KNyxLayerElementTexture::Create(mesh, ""), Element::eByPolygon,
                                  {MakeTexture("label", "C:\\c.png")}, {0, -1}));
    mesh->GetLayer(1)->SetUVs(
        Fill(KNyxLayerElementUV::Create(mesh, "map"), Element::eAllSame, {KNyxVector2()}));
    ASSERT_TRUE(Export());
    ExpectInFile({">file:///a%20b/c%7Cd.png<", ">file:///C:/c.png<", ">./maps/c.png<",
                  "<color sid='ambient'>0.400000  0.200000 0.100000 1.000000</color></ambient>"
                  "<diffuse><texture texture='grain-sampler' texcoord='CHANNEL1'>",
                  "<specular><texture texture='shine-sampler' texcoord='CHANNEL0'>",
                  "<source>shine-surface</source><wrap_t>CLAMP</wrap_t></sampler2D>",
                  "<transparent opaque='RGB_ZERO'>",
                  "<triangles material='label-diffuse-Material' count='1'>",
                  "<triangles material='wood' count='2'>"});
    EXPECT_EQ(Details(), "Warning: Could not export texture dents.\n");
    EXPECT_TRUE(OthersTakeIt());
    const KNyxSurfaceMaterial* read = Import()->GetRootNode()->FindChild("m")->GetMaterial(1);
    EXPECT_STREQ(read->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>()->GetFileName(),
                 "/a b/c|d.png");
}

TEST_F(ColladaWriter, APictureThatColoursASurfaceCutsItOutByItsAlpha)
{
    KNyxSurfacePhong* leaf = KNyxSurfacePhong::Create(mScene, "leaf");
    AddMesh("tree")->GetNode()->AddMaterial(leaf);
    leaf->GetDiffuseColor().ConnectSrcObject(MakeTexture("green", "/leaf.png"));
    KNyxTexture* cut = MakeTexture("cut", "/leaf.png");
    leaf->GetTransparentColor().ConnectSrcObject(cut);
    for (const auto& [picture, share, mode] :
         {std::tuple("/leaf.png", 1, "A_ONE"), {"/leaf.png", 0, "RGB_ZERO"}, {"/clear.png", 1, "RGB_ZERO"}}) {
        cut->SetFileName(picture);
        leaf->GetTransparencyFactor().Set(share);
        ASSERT_TRUE(Export());
        ExpectInFile({(std::string("<transparent opaque='") + mode + "'><texture").c_str()});
    }

    // A file may say the same of a mask.
    string text = Text();
    text.replace(text.find("RGB_ZERO"), 8, "A_ONE");
    std::ofstream(mFolder / "a.dae") << text;
    mScene = Import();
    for (const char* format : {"NYX binary (*.nyx)", "NYX 7.0 ascii (*.nyx)"}) {
        ASSERT_TRUE(Export(format, "a.nyx"));
        mScene = Import("a.nyx");
    }
    ASSERT_TRUE(Export());
    ExpectInFile({"<transparent opaque='A_ONE'><texture"});
    EXPECT_THAT(Details(), Not(HasSubstr("Not exported")));
}

TEST_F(ColladaWriter, GivesTexturesToTheMaterialsThatTheyMeet)
{
    KNyxMesh* mesh = AddMesh("m");
    for (const char* name : {"red", "blue"})
        mesh->GetNode()->AddMaterial(KNyxSurfacePhong::Create(mScene, name));
    KNyxTexture *shine = MakeTexture("shine", "a.png"), *dirt = MakeTexture("dirt", "b.png");
    for (KNyxTexture* texture : {shine, dirt})
        texture->UseMaterial.Set(true);
    KNyxLayer& layer = *mesh->GetLayer(0);
    layer.SetMaterials(Fill(KNyxLayerElementMaterial::Create(mesh, ""), Element::eByPolygon,
                            std::initializer_list<KNyxSurfaceMaterial*>(), {0, 1}));
    layer.SetSpecularTextures(
        Fill(KNyxLayerElementTexture::Create(mesh, ""), Element::eByPolygon, {shine}, {-1, 0}));
    layer.SetDiffuseTextures(Fill(KNyxLayerElementTexture::Create(mesh, ""), Element::eAllSame, {dirt}));
    auto* indexed = KNyxLayerElementTexture::Create(mesh, "");
    indexed->SetMappingMode(Element::eByPolygon);
    indexed->SetReferenceMode(Element::eIndex); // into the scene's textures
    for (int index : {1, -1})
        indexed->GetIndexArray().Add(index);
    layer.SetEmissiveTextures(indexed);
    ASSERT_TRUE(Export());
    const KNyxNode* read = Import()->GetRootNode()->FindChild("m");
    for (int i : {0, 1}) {
        const auto hasTexture = [&](const char* color) {
            return read->GetMaterial(i)->FindProperty(color).GetSrcObject<KNyxTexture>() != nullptr;
        };
        EXPECT_TRUE(hasTexture("DiffuseColor")) << i;
        EXPECT_EQ(hasTexture("SpecularColor"), i == 1);
        EXPECT_EQ(hasTexture("EmissiveColor"), i == 0);
    }
}

TEST_F(ColladaWriter, LayersOfTexturesComeBackWithTheirModesAndCoordinates)
{
    KNyxMesh* mesh = AddMesh("m");
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    mesh->GetNode()->AddMaterial(material);
    KNyxLayeredTexture* layered = KNyxLayeredTexture::Create(mScene, "");
    material->GetDiffuseColor().ConnectSrcObject(layered);
    for (int i = 0; const char* name : {"grain", "dirt"}) {
        KNyxTexture* texture = MakeTexture(name, "a.png");
        texture->UVSet.Set(name);
        layered->ConnectSrcObject(texture);
        mesh->GetLayer(i++)->SetUVs(
            Fill(KNyxLayerElementUV::Create(mesh, name), Element::eAllSame, {KNyxVector2()}));
    }
    std::ofstream(mFolder / "a.png") << "picture";
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(Export());
        ExpectInFile({"texture='grain-sampler' texcoord='CHANNEL0'", "texcoord='CHANNEL1'"});
        EXPECT_THAT(Text(), Not(HasSubstr("ADD")));
        mScene = Import();
    }
    EXPECT_EQ(Details(), "");
}

TEST_F(ColladaWriter, PicturesBesideTheFolderAreThoseOfTheProjectAfterItWasCopiedOrMoved)
{
    // The first is in use; the others are called alike.
    const char* const picture = "/film/textures/a b.png";
    for (const char* name : {picture, "/film/scenes/a b.png", "/film/scenes/textures/a b.png"}) {
        std::filesystem::create_directories(std::filesystem::path(mFolder / "old" + name).parent_path());
        std::ofstream(mFolder / "old" + name) << name;
    }
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    AddMesh("m")->GetNode()->AddMaterial(material);
    material->GetDiffuseColor().ConnectSrcObject(MakeTexture("a", (mFolder / "old" + picture).c_str()));
    ASSERT_TRUE(Export("Collada DAE (*.dae)", "old/film/scenes/a.dae"));
    std::filesystem::copy(mFolder / "old", mFolder / "copy", std::filesystem::copy_options::recursive);
    EXPECT_EQ(Import("copy/film/scenes/a.dae")->GetTexture(0)->GetFileName(), mFolder / "copy" + picture);
    std::filesystem::rename(mFolder / "old", mFolder / "new");
    EXPECT_EQ(Import("new/film/scenes/a.dae")->GetTexture(0)->GetFileName(), mFolder / "new" + picture);
    EXPECT_EQ(Details(), "");

    // A script has put a copy of the picture beside the file.
    std::string text =
        (std::ostringstream() << std::ifstream(mFolder / "new/film/scenes/a.dae").rdbuf()).str();
    for (const std::string& name : {std::string("./a%20b.png"), mFolder / "new/film/scenes/a%20b.png"}) {
        const size_t begin = text.find("<init_from>") + 11;
        text.replace(begin, text.find("</init_from>") - begin, name);
        std::ofstream(mFolder / "new/film/scenes/a.dae") << text;
        EXPECT_EQ(Import("new/film/scenes/a.dae")->GetTexture(0)->GetFileName(),
                  mFolder / "new/film/scenes/a b.png");
    }
}

TEST_F(ColladaWriter, APictureBesideTheFileIsFoundByTheNameThatCounts)
{
    for (const char* folder : {"old", "copy", "alone"})
        std::filesystem::create_directory(mFolder / folder);
    for (const char* name : {"old/wood.png", "old/new_wood.png", "copy/wood.png"})
        std::ofstream(mFolder / name) << name;
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    AddMesh("m")->GetNode()->AddMaterial(material);
    material->GetDiffuseColor().ConnectSrcObject(MakeTexture("a", (mFolder / "old/wood.png").c_str()));
    ASSERT_TRUE(Export("Collada DAE (*.dae)", "old/a.dae"));
    const string text = (std::ostringstream() << std::ifstream(mFolder / "old/a.dae").rdbuf()).str();

    const string full = "file://" + mFolder / "old/wood.png";
    // In "init_from" and in the extra. Older files have the second form.
    const std::pair<string, string> forms[] = {{"./wood.png", "<full_path>" + full + "</full_path>"},
                                               {full, "<relative_path>./wood.png</relative_path>"}};
    // Where the file lies now, what another program has made of "init_from", and the picture that shows.
    const std::tuple<const char*, string, const char*> cases[] = {
        {"old", "", "old/wood.png"},
        {"copy", "", "copy/wood.png"},
        {"alone", "", "old/wood.png"},
        {"old", "./new_wood.png", "old/new_wood.png"},
        {"old", "file://" + mFolder / "old/new_wood.png", "old/new_wood.png"},
    };
    ASSERT_THAT(text, HasSubstr("<init_from>" + forms[0].first + "<"));
    ASSERT_THAT(text, HasSubstr(forms[0].second));
    for (const auto& [name, extra] : forms) {
        for (const auto& [folder, changed, shown] : cases) {
            string now = text;
            now.replace(now.find(forms[0].second), forms[0].second.size(), extra);
            now.replace(now.find(forms[0].first), forms[0].first.size(), changed.empty() ? name : changed);
            const string file = string(folder) + "/b.dae";
            std::ofstream(mFolder / file) << now;
            EXPECT_EQ(Import(file.c_str())->GetTexture(0)->GetFileName(), mFolder / shown)
                << name << " " << folder << " " << changed;
        }
    }
    EXPECT_EQ(Details(), "");
}

TEST_F(ColladaWriter, APictureInALinkedProjectHasARelativeName)
{
    std::filesystem::create_directory(mFolder / "disk");
    std::filesystem::create_directory_symlink("disk", mFolder / "show");
    std::ofstream(mFolder / "disk/a:b.png") << "picture";
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    AddMesh("m")->GetNode()->AddMaterial(material);
    KNyxTexture* texture = MakeTexture("a", "");
    material->GetDiffuseColor().ConnectSrcObject(texture);
    for (const char* folder : {"disk", "show"}) {
        texture->SetFileName((mFolder / folder + "/a:b.png").c_str());
        for (const char* file : {"disk/a.dae", "show/a.dae", "show/new.dae"}) {
            ASSERT_TRUE(Export("Collada DAE (*.dae)", file));
            const string text = (std::ostringstream() << std::ifstream(mFolder / file).rdbuf()).str();
            EXPECT_THAT(text, HasSubstr("<init_from>./a:b.png</init_from>")) << folder << " " << file;
        }
        std::filesystem::remove(mFolder / "disk/new.dae");
    }
}

TEST_F(ColladaWriter, NamesWhatTheFileHasNoPlaceFor)
{
    KNyxMesh* mesh = AddMesh("m");
    KNyxNode* node = mesh->GetNode();
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "wood");
    node->AddMaterial(material);
    KNyxTexture* texture = MakeTexture("grain", "a.png");
    material->GetDiffuseColor().ConnectSrcObject(texture);
    KNyxLight* light = KNyxLight::Create(mScene, "");
    Add("bulb", nullptr, light);
    KNyxCamera* camera = KNyxCamera::Create(mScene, "");
    Add("eye", nullptr, camera);
    KFCurve& moves = Animate(node->LclTranslation, "X", {0, 1});
    KFCurve& dims = Animate(light->Intensity, nullptr, {0, 1}, eInterpolationConstant);
    light->Fog.Set(light->Fog.Get());
    material->GetDiffuseColor().ModifyFlag(eFlagAnimatable, true);
    KNyxLayer& layer = *mesh->GetLayer(0);

    const std::pair<const char*, std::function<void()>> cases[] = {
        {"extrapolation of curves (first found on m)",
         [&] { moves.SetPostExtrapolation(eExtrapolationRepetition); }},
        {"steps to the next key's value", [&] { dims.KeySetConstantMode(0, eConstantNext); }},
        {"keys of DiffuseColor",
         [&] {
             Animate(material->GetDiffuseColor(), "X", {0, 1});
         }},
        {"keys of Roll",
         [&] {
             Animate(camera->Roll, nullptr, {0, 1});
         }},
        {"keys of Visibility",
         [&] {
             Animate(mScene->GetRootNode()->Visibility, nullptr, {0, 1});
         }},
        {"visibility without keys", [&] { node->Visibility.Set(0); }},
        {"property Fog", [&] { light->Fog.Set(3); }},
        {"property Scaling", [&] { texture->SetScale(2, 2); }},
        {"property mass",
         [&] { KNyxProperty::Create(node, "mass", DTDouble).ModifyFlag(eFlagUserDefined, true); }},
        {"modulation", [&] { texture->SetBlendMode(KNyxTexture::eModulate); }},
        {"UV sets outside", [&] { layer.CreateLayerElementOfType(Element::eEmissiveTextures, true); }},
        {"smoothing", [&] { layer.CreateLayerElementOfType(Element::eSmoothing); }},
        {"materials that no polygons have", [&] { node->AddMaterial(KNyxSurfacePhong::Create(mScene, "")); }},
        {"texture spare", [&] { MakeTexture("spare", "b.png"); }},
        {"class KNyxPose", [&] { KNyxPose::Create(mScene, "rest"); }},
        {"attribute of the root",
         [&] { mScene->GetRootNode()->SetNodeAttribute(KNyxLight::Create(mScene, "")); }},
    };
    ASSERT_TRUE(Export());
    EXPECT_EQ(Details(), "");
    for (const auto& [warning, change] : cases) {
        EXPECT_THAT(Details(), Not(HasSubstr(warning)));
        change();
        ASSERT_TRUE(Export());
        EXPECT_THAT(Details(), HasSubstr(warning));
    }
}

TEST_F(ColladaWriter, CarriesSkinsAndShapes)
{
    KNyxMesh* mesh = AddMesh("body");
    mesh->GetNode()->SetDefaultT({5, 0, 0});
    Add("hat", mesh->GetNode());
    KNyxNode* hip = Add("hip");
    const std::pair<KNyxNode*, int> links[] = {
        {KNyxNode::Create(mScene, "stray"), 0}, {Add("knee", hip), 3}, {hip, 1}};
    for (const auto& [link, point] : links) {
        KNyxCluster* cluster = KNyxCluster::Create(mScene, "");
        cluster->SetLinkMode(KNyxCluster::eNormalize);
        cluster->SetLink(link);
        cluster->SetTransformLinkMatrix({{0, double(point), 0}, {0, 0, 0}, {1, 1, 1}});
        cluster->SetTransformMatrix({{0, 0, double(point)}, {0, 0, 0}, {1, 1, 1}});
        cluster->AddControlPointIndex(point, 0.5);
        cluster->AddControlPointIndex(4, 0.25);
        KNyxSkin* skin = KNyxSkin::Create(mScene, "");
        skin->AddCluster(cluster);
        mesh->AddDeformer(skin);
    }
    for (KNyxMesh* morphed : {mesh, AddMesh("face")}) {
        KNyxShape* shape = KNyxShape::Create(mScene, "");
        shape->InitControlPoints(1);
        shape->GetControlPoints()[0].Set(0, 0, morphed == mesh ? 7 : 8);
        morphed->SetDefaultShape(morphed->AddShape(shape, "Smile"), 50);
        Animate(morphed->FindProperty("Smile"), nullptr, {20, 80});
    }
    ASSERT_TRUE(Export());
    ExpectInFile({"<vcount>1 1 1 1 2</vcount><v>2 1 1 2 2 3 0 4 0 5 1 6</v>",
                  "target='body-lib-morph-weights(0)'",
                  "<node id='body-Skin' name='body-Skin'><instance_controller url='#bodyController'>"
                  "<skeleton>#body</skeleton><skeleton>#hip</skeleton></instance_controller>"});
    EXPECT_EQ(Details(), "Warning: Not able to export all links for mesh body\n"
                         "Warning: Not exported: nodes outside the scene's tree (first found on stray).\n");
    EXPECT_TRUE(OthersTakeIt());

    KNyxNode& root = *Import()->GetRootNode();
    EXPECT_EQ(root.FindChild("hat")->GetGlobalFromDefaultTake().GetT()[0], 5);
    const KNyxCluster& knee = *GetClusters(*root.FindChild("body-Skin")->GetMesh()).at(0);
    KNyxXMatrix matrix;
    EXPECT_STREQ(knee.GetLink()->GetName(), "knee");
    EXPECT_EQ(knee.GetTransformLinkMatrix(matrix).GetT()[1], 3);
    // The hip was bound to the mesh at another place than the knee.
    const KNyxCluster& readHip = *GetClusters(*root.FindChild("body-Skin")->GetMesh()).at(1);
    KNyxXMatrix shape;
    EXPECT_EQ((readHip.GetTransformLinkMatrix(matrix).Inverse() * readHip.GetTransformMatrix(shape)).GetT(),
              KNyxVector4(0, -1, 1));
    KNyxMesh& face = *root.FindChild("face")->GetMesh();
    EXPECT_EQ(face.GetShape(0)->GetControlPoints()[0][2], 8);
    EXPECT_EQ(face.GetShape(0)->GetControlPoints()[4][1], 16);
    EXPECT_EQ(face.GetDefaultShape(0), 50);
    EXPECT_STREQ(face.GetShapeName(0), "Smile");
    EXPECT_FLOAT_EQ(face.GetShapeChannel(0)->Evaluate(kSecond), 80);

    // A shape shows on its mesh alone. Older files also have a node for it.
    string text = Text();
    EXPECT_THAT(text, Not(HasSubstr("<instance_geometry")));
    text.insert(text.find("</visual_scene>"),
                "<node id='Smile' name='Smile'><instance_geometry url='#Smile-lib'/></node>");
    std::ofstream(mFolder / "a.dae") << text;
    EXPECT_EQ(Import()->GetRootNode()->GetChildCount(), root.GetChildCount());
}

TEST_F(ColladaWriter, KeepsSkinsFlatThatWereBoundFlat)
{
    KNyxMesh* mesh = AddMesh("shadow");
    KNyxSkin* skin = KNyxSkin::Create(mScene, "");
    KNyxCluster* cluster = KNyxCluster::Create(mScene, "");
    cluster->SetLinkMode(KNyxCluster::eNormalize);
    cluster->SetLink(Add("hip"));
    cluster->SetTransformMatrix({{0, 0, 3}, {0, 0, 0}, {1, 0, 1}});
    for (int i = 0; i < 5; ++i)
        cluster->AddControlPointIndex(i, 1);
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    ASSERT_TRUE(Export());
    EXPECT_EQ(Import()->GetRootNode()->FindChild("shadow")->GetMesh()->GetControlPoints()[4],
              KNyxVector4(4, 0, 3));
}

TEST_F(ColladaWriter, CarriesCamerasLightsAndTheirCurves)
{
    KNyxCamera* camera = KNyxCamera::Create(mScene, "");
    // In files of other programs each scene has a camera of that name.
    Animate(Add("front", nullptr, camera)->Visibility, nullptr, {0});
    camera->SetApertureMode(KNyxCamera::eFocalLength);
    camera->FilmHeight.Set(1);
    Animate(camera->FocalLength, nullptr, {35, 70}, eInterpolationConstant);
    KNyxLight* light = KNyxLight::Create(mScene, "");
    Add("bulb", nullptr, light)->SetTarget(camera->GetNode());
    Animate(light->ConeAngle, nullptr, {10, 20});
    KFCurve& intensity = Animate(light->Intensity, nullptr, {150, 50, 200}, eInterpolationCubic);
    mScene->GetGlobalLightSettings().SetAmbientColor({0.5, 0, 0, 1});
    mScene->CreateTake("run");
    mScene->SetCurrentTake("run");
    Animate(light->Intensity, nullptr, {1});
    mScene->SetCurrentTake("walk");
    ASSERT_TRUE(Export());
    ExpectInFile({"target='front/visibility'", "<vertical_aperture>2.539990<", ">STEP STEP<",
                  ">1.500000 0.500000 2.000000<", "<light id='SceneAmbient-lib' name='SceneAmbientMesh'>"});
    EXPECT_THAT(Text(), Not(HasSubstr("/angle")));
    for (const char* warning :
         {"Camera Focal Length converted to Field Of View", "lose its target", "Take run"})
        EXPECT_THAT(Details(), HasSubstr(warning));
    EXPECT_TRUE(OthersTakeIt());

    KNyxNode& root = *Import()->GetRootNode();
    EXPECT_NEAR(root.FindChild("front")->GetCamera()->FieldOfView.GetKFCurve()->Evaluate(kSecond),
                camera->ComputeFieldOfView(70), 1e-4);
    EXPECT_NEAR(root.FindChild("bulb")->GetLight()->Intensity.GetKFCurve()->Evaluate(kSecond * 4 / 3),
                intensity.Evaluate(kSecond * 4 / 3), 1e-2);
}

TEST_F(ColladaWriter, ZoomsAsTheFocalLengthDoes)
{
    KNyxCamera* wide = KNyxCamera::Create(mScene, "");
    Add("wide", nullptr, wide);
    wide->SetApertureMode(KNyxCamera::eHorizontalAndVertical);
    wide->FieldOfViewX.Set(60);
    wide->FieldOfViewY.Set(30);
    KNyxCamera* camera = KNyxCamera::Create(mScene, "");
    Add("eye", nullptr, camera);
    camera->SetApertureMode(KNyxCamera::eFocalLength);
    KFCurve& lengths = Animate(camera->FocalLength, nullptr, {35, 38, 36}, eInterpolationCubic);
    for (int key = 0; key < 3; ++key) {
        lengths.KeySetTangeantMode(key, eTangentUser);
        lengths.KeySetRightDerivative(key, 3);
        lengths.KeySetLeftDerivative(key, 3);
    }
    ASSERT_TRUE(Export());
    const KNyxNode& root = *Import()->GetRootNode();
    wide = root.FindChild("wide")->GetCamera();
    EXPECT_EQ(wide->GetApertureMode(), KNyxCamera::eHorizontalAndVertical);
    EXPECT_NEAR(wide->FieldOfViewX.Get(), 60, 1e-3);
    EXPECT_NEAR(wide->FieldOfViewY.Get(), 30, 1e-3);
    const KFCurve* angles = root.FindChild("eye")->GetCamera()->FieldOfView.GetKFCurve();
    for (int64_t i = 0; i <= 8; ++i)
        EXPECT_NEAR(angles->Evaluate(i * kSecond / 4),
                    camera->ComputeFieldOfView(lengths.Evaluate(i * kSecond / 4)), 0.1)
            << i;
}

TEST_F(ColladaWriter, SamplesUpToTheLastKeyButNotWithoutEnd)
{
    KFCurve& curve = Animate(Add("slow")->LclTranslation, "X", {0, 1});
    KNyxIOSettings::IOSettingsRef().SetDoubleProp("Export|AdvOptGrp|Collada|FrameRate", 2.5);
    ASSERT_TRUE(Export());
    ExpectInFile({">0.000000 0.400000 0.800000 1.000000<"});
    KNyxIOSettings::IOSettingsRef().SetDoubleProp("Export|AdvOptGrp|Collada|FrameRate", 0);
    ASSERT_TRUE(Export());
    curve.KeySetTime(1, 400'000 * kSecond);
    EXPECT_FALSE(Export());
    EXPECT_THAT(mError, HasSubstr("node slow"));
    ExpectInFile({"input-array' count='31'"});
}

TEST_F(ColladaWriter, MotionStaysBetweenFrames)
{
    // Keys that no frame meets, and angles that are not those of their curves.
    KNyxNode* ball = Add("ball");
    KFCurve& height = Animate(ball->LclTranslation, "Y", {10, 0, 10});
    height.KeySetTime(1, kSecond * 5 / 24);
    Animate(Add("lift")->LclTranslation, "Y", {0, 50, 0}, eInterpolationConstant);
    KFCurve& jumps = Animate(Add("door")->LclTranslation, "X", {7, 0, 5, 10, 12});
    jumps.KeySetTime(1, 1);
    jumps.KeySetTime(2, 3 * kSecond - 1);
    Animate(Add("figure")->LclTranslation, "X", {-50, 0}).KeySetTime(0, kSecond - 1);
    KNyxNode* turn = Add("turn");
    turn->QuaternionInterpolate.Set(true);
    turn->UpdatePivotsAndLimitsFromProperties();
    Animate(turn->LclRotation, "X", {0, 90, 170}, eInterpolationCubic);
    Animate(turn->LclRotation, "Y", {0, 80, -60}, eInterpolationCubic);
    Animate(turn->LclRotation, "Z", {0, 0, 100}, eInterpolationCubic);
    turn->LclRotation.GetKFCurveNode()->SetUseQuaternion(true);
    KNyxNode* boom = Add("boom");
    Animate(boom->LclRotation, "Y", {89.9f, 90.1f});
    Animate(Add("lamp")->Visibility, nullptr, {1, 0, 1});
    for (const bool on : {true, false}) {
        SetOption("SingleMatrix", on);
        ASSERT_TRUE(Export());
        EXPECT_EQ(Details(), "");
        const KNyxNode& root = *Import()->GetRootNode();
        EXPECT_EQ(Details(), "");
        EXPECT_NEAR(root.FindChild("ball")->GetLocalTFromCurrentTake(kSecond * 5 / 24)[1], 0, 1e-3);
        EXPECT_NEAR(root.FindChild("lift")->GetLocalTFromCurrentTake(kSecond * 59 / 60)[1], 0, 1e-3);
        for (auto [time, place] : {std::pair(KTime(2), 0), {kSecond * 299 / 100, 5}, {kSecond * 3, 10}})
            EXPECT_NEAR(root.FindChild("door")->GetLocalTFromCurrentTake(time)[0], place, 0.05);
        for (auto [time, place] : {std::pair(kSecond / 2, -50), {kSecond, 0}})
            EXPECT_NEAR(root.FindChild("figure")->GetLocalTFromCurrentTake(time)[0], place, 1e-3);
        EXPECT_EQ(root.FindChild("lamp")->Visibility.GetKFCurve()->Evaluate(kSecond), 0);
        EXPECT_TRUE(KColladaIsSameMatrix(root.FindChild("boom")->GetGlobalFromCurrentTake(kSecond / 5),
                                         boom->GetGlobalFromCurrentTake(kSecond / 5)));
        for (int64_t frame = 0; frame <= 60; ++frame)
            EXPECT_TRUE(
                KColladaIsSameMatrix(root.FindChild("turn")->GetGlobalFromCurrentTake(frame * kSecond / 30),
                                     turn->GetGlobalFromCurrentTake(frame * kSecond / 30), 1e-3))
                << frame;
    }
}

TEST_F(ColladaWriter, CamerasKeepTheirAspectAndFilm)
{
    struct Case
    {
        KNyxCamera::ECameraAspectRatioMode mode;
        double width, height;
        const char* ratio;
    };
    const Case cases[] = {
        {KNyxCamera::eWindowSize, 320, 200, "1.333333"}, // a new camera's: the film's holds
        {KNyxCamera::eWindowSize, 640, 400, "1.600000"},   {KNyxCamera::eFixedWidth, 640, 0.5, "2.000000"},
        {KNyxCamera::eFixedHeight, 1.85, 480, "1.850000"}, {KNyxCamera::eWindowSize, 640, 0, "1.333333"},
    };
    auto* camera = KNyxCamera::Create(mScene, "");
    Add("eye", nullptr, camera);
    camera->SetApertureMode(KNyxCamera::eVertical);
    camera->FilmWidth.Set(0.98);
    camera->FilmHeight.Set(0.735);
    for (const auto& [mode, width, height, ratio] : cases) {
        camera->SetAspect(mode, width, height);
        KNyxScene* scene = mScene;
        for (int round = 0; round < 2; ++round) {
            ASSERT_TRUE(Export());
            ExpectInFile({(string("<aspect_ratio>") + ratio).c_str()});
            mScene = Import();
            EXPECT_EQ(mScene->GetRootNode()->FindChild("eye")->GetCamera()->FilmWidth.Get(), 0.98);
        }
        mScene = scene;
    }
    EXPECT_THAT(Details(), Not(HasSubstr("property AspectWidth")));
}

TEST_F(ColladaWriter, RefusesAPlaceThatIsNoneAndWhatIsNoScene)
{
    ASSERT_TRUE(Export());
    KNyxWriterCollada writer(*mManager, 0);
    EXPECT_FALSE(writer.FileCreate((mFolder / "a.dae/b.dae").c_str()));
    EXPECT_EQ(writer.GetLastErrorID(), KNyxWriter::eFileNotOpened);
    EXPECT_FALSE(writer.Write(KNyxDocument::Create(mManager, ""), nullptr));
    EXPECT_EQ(writer.GetLastErrorID(), KNyxWriter::eUnsupportedDocumentType);
}

} // namespace
