#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "tests/nyxioplugins/collada/scene_test.h"

using namespace nyxsdk_cm_infra;
using std::string;
using testing::HasSubstr;

namespace
{

using Element = KNyxLayerElement;
using Material = KNyxSurfaceMaterial;

/// What one sees of a scene: for each colour with its pictures the area of the polygons that have it, and the
/// sums of their places and texture coordinates. Cutting polygons does not change these.
using KView = std::map<string, std::array<double, 6>>;

string Describe(const Material* material, const KBakedMesh::KLook& look)
{
    string text;
    for (const char* name : {Material::sDiffuse, Material::sEmissive}) {
        const auto color = material ? FindValue<Material::KColorValue>(*material, name) : std::nullopt;
        const auto pictures =
            material ? GetTexturesOf(material->FindProperty(name)) : std::vector<KNyxTexture*>();
        for (int i = 0; color && pictures.empty() && i < 3; ++i)
            text += std::to_string((*color)[i]).substr(0, 4) + " ";
        for (const KNyxTexture* picture : pictures)
            text += picture->GetFileName() + KString(" ");
        text += "/ ";
    }
    if (!material && look.textures[0])
        text += look.textures[0]->GetFileName();
    return text;
}

KView View(const KNyxScene& scene)
{
    KView view;
    KString message;
    KMeshBaker baker(KMeshBaker::eDeformed, 3, message);
    for (KNyxNodeWalk walk(*scene.GetRootNode()); KNyxNode* node = walk.Next();) {
        KBakedMesh mesh;
        if (!baker.Bake(*node, node->GetGlobalFromDefaultTake(), mesh))
            continue;
        mesh.NextPolygons();
        for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
            const auto corners = mesh.GetCorners(polygon);
            auto point = [&](size_t i) { return mesh.points[size_t(corners[i].point)]; };
            const double area = (point(1) - point(0)).CrossProduct(point(2) - point(0)).Length() / 2;
            const auto& look = mesh.looks[size_t(polygon.look)];
            auto& sums = view[Describe(look.material, look)];
            sums[0] += area;
            for (size_t corner = 0; corner < 3; ++corner) {
                for (size_t axis = 0; axis < 3; ++axis)
                    sums[1 + axis] += area * point(corner)[int(axis)] / 3;
                if (const int uv = corners[corner].uv; uv >= 0) {
                    sums[4] += area * mesh.uvs[size_t(uv)][0] / 3;
                    sums[5] += area * mesh.uvs[size_t(uv)][1] / 3;
                }
            }
        }
    }
    return view;
}

void ExpectSame(const KView& given, const KView& expected)
{
    auto print = [](const KView& view) {
        string text;
        for (const auto& [look, sums] : view)
            text += look + testing::PrintToString(sums) + "\n";
        return text;
    };
    bool isSame = given.size() == expected.size();
    for (const auto& [look, sums] : expected) {
        const auto found = given.find(look);
        for (size_t i = 0; i < sums.size(); ++i)
            isSame = isSame && found != given.end() && std::abs(found->second[i] - sums[i]) < 1e-3;
    }
    EXPECT_TRUE(isSame) << print(given) << "in place of\n" << print(expected);
}

class ColladaLooks : public ColladaWriter
{
protected:
    /// Polygons in the plane z = 0, with as many layers of texture coordinates as there are names.
    KNyxMesh* AddPlane(const char* name, std::initializer_list<KNyxVector2> points, std::vector<int> polygons,
                       std::initializer_list<const char*> sets = {})
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, name);
        Add(name, nullptr, mesh);
        mesh->InitControlPoints(int(points.size()));
        for (int i = 0; const KNyxVector2& point : points)
            mesh->GetControlPoints()[i++].Set(point[0], point[1], 0);
        mesh->SetPolygons(polygons);
        mesh->CreateLayer();
        for (int i = 0; const char* set : sets) {
            if (!mesh->GetLayer(i))
                mesh->CreateLayer();
            auto* uvs = KNyxLayerElementUV::Create(mesh, set);
            Fill(uvs, Element::eByControlPoint, std::initializer_list<KNyxVector2>());
            for (const KNyxVector2& point : points)
                uvs->GetDirectArray().Add(KNyxVector2(point[0] + 10 * i, point[1]));
            mesh->GetLayer(i++)->SetUVs(uvs);
        }
        return mesh;
    }
    /// Two triangles.
    KNyxMesh* AddSquare(const char* name, std::initializer_list<const char*> sets = {"a"})
    {
        return AddPlane(name, {{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {0, 1, ~2, 0, 2, ~3}, sets);
    }
    Material* AddMaterial(KNyxMesh* mesh, const char* name, const char* picture = "", const char* set = "")
    {
        auto* material = KNyxSurfacePhong::Create(mScene, name);
        mesh->GetNode()->AddMaterial(material);
        if (*picture) {
            KNyxTexture* texture = MakeTexture(picture, picture);
            texture->UVSet.Set(set);
            material->GetDiffuseColor().ConnectSrcObject(texture);
        }
        return material;
    }
    void SetMaterials(KNyxMesh* mesh, std::initializer_list<int> indices)
    {
        mesh->GetLayer(0)->SetMaterials(Fill(KNyxLayerElementMaterial::Create(mesh, ""),
                                             indices.size() > 1 ? Element::eByPolygon : Element::eAllSame,
                                             std::initializer_list<Material*>(), indices));
    }
    KNyxCluster* AddCluster(KNyxMesh* mesh, KNyxNode* link, KNyxCluster::ELinkMode mode)
    {
        auto* cluster = KNyxCluster::Create(mScene, "");
        cluster->SetLinkMode(mode);
        cluster->SetLink(link);
        cluster->SetTransformMatrix(mesh->GetNode()->GetGlobalFromDefaultTake());
        cluster->SetTransformLinkMatrix(link->GetGlobalFromDefaultTake());
        auto* skin = KNyxSkin::Create(mScene, "");
        skin->AddCluster(cluster);
        mesh->AddDeformer(skin);
        return cluster;
    }
    /// Writes and reads the scene that many times.
    void ExpectToStay(int rounds = 2)
    {
        const KView before = View(*mScene);
        for (int round = 0; round < rounds; ++round) {
            SCOPED_TRACE(round);
            ASSERT_TRUE(Export()) << mError;
            EXPECT_TRUE(OthersTakeIt());
            mScene = Import();
            ExpectSame(View(*mScene), before);
        }
    }
};

TEST_F(ColladaLooks, ASceneStaysAsItIs)
{
    AddMaterial(AddPlane("floor", {{0, 0}, {3, 0}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}},
                         {0, 1, 2, 3, 4, 5, 6, ~7}),
                "grey");
    KNyxMesh* body = AddSquare("body");
    AddMaterial(body, "skin");
    body->GetNode()->SetDefaultT({10, 0, 0});
    KNyxNode* hip = Add("hip");
    KNyxCluster* cluster = AddCluster(body, hip, KNyxCluster::eNormalize);
    for (const int point : {0, 1, 2})
        cluster->AddControlPointIndex(point, 1);
    hip->SetDefaultT({0, 0, 2});

    KNyxMesh *wall = AddSquare("wall", {"bricks", "light"}), *tower = AddSquare("tower", {"light"});
    Material* stone = AddMaterial(wall, "stone", "stone.png", "light");
    tower->GetNode()->AddMaterial(stone);
    AddMaterial(wall, "moss", "moss.png", "bricks");
    SetMaterials(wall, {0, 1});

    KNyxMesh* sign = AddSquare("sign");
    auto* unlit = KNyxSurfaceMaterial::Create(mScene, "unlit");
    unlit->GetShadingModel().Set("constant");
    KNyxProperty::Create(unlit, Material::sEmissive, DTColor3).ConnectSrcObject(MakeTexture("s", "s.png"));
    sign->GetNode()->AddMaterial(unlit);

    for (KNyxNodeAttribute* surface : std::initializer_list<KNyxNodeAttribute*>{
             KNyxPatch::Create(mScene, ""), KNyxNurb::Create(mScene, ""),
             KNyxNurbsSurface::Create(mScene, "")})
        Add("empty", nullptr, surface);
    auto* camera = KNyxCamera::Create(mScene, "");
    Add("eye", nullptr, camera);
    camera->SetAspect(KNyxCamera::eFixedHeight, 16 / 9.0, 900);
    camera->SetApertureMode(KNyxCamera::eVertical);

    KNyxScene* scene = mScene;
    for (const bool on : {true, false}) {
        SetOption("SingleMatrix", on);
        mScene = scene;
        ExpectToStay(3);
        camera = mScene->GetRootNode()->FindChild("eye")->GetCamera();
        EXPECT_NEAR(camera->AspectWidth.Get() / camera->AspectHeight.Get(), 16 / 9.0, 1e-5);
    }
    EXPECT_THAT(Details(), HasSubstr("surfaces that can't be sampled (first found on empty)"));
}

TEST_F(ColladaLooks, EachLookThatPolygonsHaveIsAMaterial)
{
    // One list of pictures for both materials, and pictures that only some polygons of a material have.
    KNyxMesh *both = AddSquare("both"), *some = AddSquare("some"), *all = AddSquare("all");
    AddMaterial(both, "stone");
    AddMaterial(both, "wood");
    SetMaterials(both, {0, 1});
    Material* white = AddMaterial(some, "white");
    all->GetNode()->AddMaterial(white);
    SetMaterials(some, {0});
    SetMaterials(all, {0});
    KNyxMesh* lone = AddSquare("lone"); // has a material, and no element that says so
    AddMaterial(lone, "red");
    KNyxTexture* pictures[] = {MakeTexture("a", "a.png"), MakeTexture("b", "b.png")};
    for (KNyxTexture* picture : pictures)
        picture->UseMaterial.Set(true);
    auto lay = [&](KNyxMesh* mesh, Element::EMappingMode mapping, std::initializer_list<int> indices) {
        mesh->GetLayer(0)->SetDiffuseTextures(
            Fill(KNyxLayerElementTexture::Create(mesh, ""), mapping, {pictures[0], pictures[1]}, indices));
    };
    lay(both, Element::eAllSame, {0});
    lay(some, Element::eByPolygon, {0, 1});
    lay(all, Element::eAllSame, {1});
    lay(lone, Element::eAllSame, {0});
    KNyxMesh* twice = AddSquare("twice", {"x", "y"}); // one picture, with the coordinates of each layer
    AddMaterial(twice, "blue");
    lay(twice, Element::eAllSame, {0});
    twice->GetLayer(1)->SetDiffuseTextures(twice->GetLayer(0)->GetDiffuseTextures());
    ASSERT_TRUE(Export());
    EXPECT_TRUE(OthersTakeIt());
    ExpectInFile({"<instance_material symbol='white_ncl1_1' target='#white_ncl1_1'>"});

    const KNyxNode& root = *Import()->GetRootNode();
    auto list = [&](const char* name) {
        string text;
        const KNyxNode& node = *root.FindChild(name);
        for (int i = 0; const Material* material = node.GetMaterial(i); ++i) {
            for (const KNyxTexture* picture : GetTexturesOf(material->FindProperty(Material::sDiffuse)))
                text += picture->GetFileName();
            text += "|";
        }
        return text;
    };
    EXPECT_EQ(list("both") + " " + list("some") + " " + list("all") + " " + list("lone") + " " +
                  list("twice"),
              "a.png|a.png| a.png|b.png| b.png| a.png| a.pnga.png|");
}

TEST_F(ColladaLooks, TexturesTakeTheirSetsOnEachMesh)
{
    // Both pictures lie on the one set of the first mesh, and on different sets of the second one.
    KNyxMesh *one = AddSquare("one", {"x"}), *two = AddSquare("two", {"x", "light"});
    Material* material = AddMaterial(one, "m", "bricks.png", "x");
    KNyxTexture* glow = MakeTexture("glow", "glow.png");
    glow->UVSet.Set("light");
    material->FindProperty(Material::sEmissive).ConnectSrcObject(glow);
    two->GetNode()->AddMaterial(material);
    ASSERT_TRUE(Export());
    EXPECT_TRUE(OthersTakeIt());
    ExpectInFile(
        {"<newparam sid='bricks_png-surface'><surface type='2D'><init_from>bricks_png-image</init_from>"
         "</surface></newparam><newparam sid='bricks_png-sampler'><sampler2D><source>bricks_png-surface"
         "</source></sampler2D></newparam>",
         "<bind_vertex_input semantic='CHANNEL0' input_semantic='TEXCOORD' input_set='0'/>"
         "<bind_vertex_input semantic='CHANNEL1' input_semantic='TEXCOORD' input_set='1'/>"});
    const KNyxScene& scene = *Import();
    for (const auto& [name, glowLayer] : {std::pair("one", 0), {"two", 1}}) {
        const KNyxNode& node = *scene.GetRootNode()->FindChild(name);
        for (const auto& [property, layer] :
             {std::pair(Material::sDiffuse, 0), {Material::sEmissive, glowLayer}})
            EXPECT_EQ(GetShownLayer(*node.GetMesh(), *node.GetMaterial(0), property), layer) << name;
    }
}

TEST_F(ColladaLooks, PointsStayWithTheirMeshAsFarAsNoJointTakesThem)
{
    const std::tuple<KNyxCluster::ELinkMode, double, double, double, bool> cases[] = {
        // how weights count, that of the points, the node's x, its mesh's there, whether it becomes a joint
        {KNyxCluster::eNormalize, 0.5, 10, 0, false}, {KNyxCluster::eNormalize, 0, 10, 0, true},
        {KNyxCluster::eNormalize, 0, 0, 0, false},    {KNyxCluster::eNormalize, 0, 0, 5, true},
        {KNyxCluster::eTotal1, 0.25, 10, 0, true},    {KNyxCluster::eTotal1, 0.9995, 10, 0, false},
        {KNyxCluster::eTotal1, 0.25, 0, 0, true},
    };
    for (const auto& [mode, weight, x, meshX, isJoint] : cases) {
        SCOPED_TRACE(testing::Message() << mode << " " << weight << " " << x << " " << meshX);
        mScene = KNyxScene::Create(mManager, "");
        KNyxMesh* body = AddSquare("body");
        body->GetNode()->SetDefaultT({x, 0, 0});
        body->GetNode()->SetGeometricTranslation(KNyxNode::eSourceSet, {meshX, 0, 0});
        KNyxNode* hip = Add("hip");
        KNyxCluster* cluster = AddCluster(body, hip, mode);
        for (const int point : {0, 1, 2, 3})
            cluster->AddControlPointIndex(point, point == 0 ? 1 : weight);
        hip->SetDefaultT({0, 0, 4});
        ASSERT_TRUE(Export());
        EXPECT_EQ(Flat().find("<skeleton>#body</skeleton>") != string::npos, isJoint);
        EXPECT_TRUE(OthersTakeIt());
        if (weight != 0.9995)
            ExpectSame(View(*Import()), View(*mScene));
    }
}

TEST_F(ColladaLooks, PolygonsWithoutCoordinatesStandApart)
{
    KNyxMesh* mesh = AddSquare("m", {});
    mesh->GetLayer(0)->SetUVs(Fill(KNyxLayerElementUV::Create(mesh, "a"), Element::eByPolygonVertex,
                                   {KNyxVector2(0, 0), KNyxVector2(1, 0), KNyxVector2(1, 1)},
                                   {0, 1, 2, -1, -1, -1}));
    AddMaterial(mesh, "red");
    ASSERT_TRUE(Export());
    ExpectInFile(
        {"<triangles material='red' count='1'><input semantic='VERTEX' offset='0' source='#m-lib-Vertex'/>"
         "<input semantic='TEXCOORD' offset='1' set='0' source='#m-lib-UV0'/><p>0 0 1 1 2 2</p></triangles>"
         "<triangles material='red' count='1'><input semantic='VERTEX' offset='0' "
         "source='#m-lib-Vertex'/><p>0 2 3</p></triangles>"});
    EXPECT_EQ(Details(), "");
    EXPECT_TRUE(OthersTakeIt());
}

TEST_F(ColladaLooks, ShapesAreCutAsTheirMesh)
{
    KNyxMesh* mesh = AddPlane("m", {{0, 0}, {4, 0}, {1, 1}, {0, 4}}, {1, 2, 3, ~0});
    KNyxShape* shape = KNyxShape::Create(mScene, "");
    shape->InitControlPoints(4);
    for (int i = 0; i < 4; ++i)
        shape->GetControlPoints()[i].Set(i % 2 * 4, i / 2 * 4, 0); // convex
    mesh->AddShape(shape, "square");
    ASSERT_TRUE(Export());
    const string text = Flat(),
                 triangles = text.substr(text.find("<p>"), text.find("</triangles>") - text.find("<p>"));
    EXPECT_NE(text.find(triangles, text.find("square-lib")), string::npos) << triangles;
}

TEST_F(ColladaLooks, MaterialsKeepTheColorsThatTheyHave)
{
    KNyxMesh* mesh = AddSquare("m");
    auto* plain = KNyxSurfaceMaterial::Create(mScene, "plain");
    mesh->GetNode()->AddMaterial(plain);
    KNyxMesh* sign = AddSquare("sign");
    auto* unlit = KNyxSurfaceMaterial::Create(mScene, "unlit");
    unlit->GetShadingModel().Set("constant");
    sign->GetNode()->AddMaterial(unlit);
    KNyxProperty::Create(unlit, Material::sDiffuse, DTColor3).Set(Material::KColorValue{1, 0, 0});
    unlit->FindProperty(Material::sDiffuse).ConnectSrcObject(MakeTexture("lost", "a.png"));
    ASSERT_TRUE(Export());
    ExpectInFile({"name='plain'><profile_COMMON><technique sid='standard'><phong/></technique>"});
    EXPECT_THAT(Details(), HasSubstr("Not exported: DiffuseColor of a material with constant shading"));
    EXPECT_THAT(Details(), HasSubstr("Could not export texture lost-diffuse."));
}

} // namespace
