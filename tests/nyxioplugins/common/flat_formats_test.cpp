/*
 * Runs scenes through OBJ, DXF and VTS files and compares what comes back, and checks how a
 * picture named in a file is found on disk. The FlatFormats tests fill mScene through AddSquare,
 * and ForEachFormat then calls a lambda once for each extension, always starting from that same
 * scene. The lambda exports, reads mMessage for what the writer reported, and may import again,
 * after which mScene, Node and Mesh show the result. Where DAE takes part, the test selects it by
 * hand.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

using testing::HasSubstr;
using testing::Not;

namespace
{

TEST(NamedFiles, AreFoundWhereTheyAreNow)
{
    const KTemporaryFolder folder;
    // Wood.png and wood.PNG differ in case alone, so they are two files only where the file system
    // tells case apart. Each file holds its own name.
    for (const char* name : {"scene/maps/brick.png", "scene/maps/Wood.png", "scene/maps/wood.PNG",
                             "scene/top.png", "Textures/Sky.png", "Textures/top.png", "outside.png",
                             "film/maps/brick.png", "scene/maps/Grün.png"}) {
        std::filesystem::create_directories(std::filesystem::path(folder / name).parent_path());
        std::ofstream(folder / name) << name;
    }
    // Each name is looked up from the folder "scene", and the second value is the path expected
    // below the temporary folder, or null when nothing may be found. For
    // "/studio/film/maps/brick.png" both scene/maps and film/maps have a match, and the one within
    // the scene's folder wins. "/studio/project/outside.png" stays unfound although outside.png
    // lies beside that folder, because there only the bare file name agrees, while
    // Textures/Sky.png agrees in its folder too.
    const std::pair<const char*, const char*> cases[] = {
        {"top.png", "scene/top.png"},
        {"C:\\work\\maps\\brick.png", "scene/maps/brick.png"},
        {"TOP.PNG", "scene/top.png"},
        {"MAPS/BRICK.PNG", "scene/maps/brick.png"},
        {"C:\\work\\MAPS\\Brick.png", "scene/maps/brick.png"},
        {"maps/wood.png", "scene/maps/Wood.png"}, // the first by name
        {"../TEXTURES/SKY.PNG", "Textures/Sky.png"},
        {"/studio/project/Textures/Sky.png", "Textures/Sky.png"}, // the whole project was moved
        {"C:\\work\\Textures\\top.png", "scene/top.png"},         // sent with the scene
        {"/studio/film/maps/brick.png", "scene/maps/brick.png"},
        {"/studio/project/scene/top.png", "scene/top.png"},
        {"/studio/project/outside.png", nullptr}, // may be any other
        {"project/Textures/Sky.png", nullptr},
        {"maps\\gr\xFCn.png", "scene/maps/Grün.png"}, // as older Windows programs write it
        {"none.png", nullptr},
        {"", nullptr},
    };
    // One object serves all cases, so a later search must also be right after whatever the earlier
    // ones left in it.
    KNamedFiles files;
    for (const auto& [name, wanted] : cases) {
        const KString found = files.Find((folder / "scene").c_str(), name);
        // A name that is not found has to come back unchanged, the empty one included.
        EXPECT_EQ(found.View(), wanted ? folder / wanted : name) << name;
    }
}

// Expects a test to finish its scene before it calls ForEachFormat, since the scene held by mScene
// at that moment is the one exported in each round.
class FlatFormats : public ObjTest
{
protected:
    // Gives the node a unit square in the plane z = 0, made of two triangles. A node that is
    // passed in gets the mesh itself, and the name is then not used; this is how a test puts a
    // mesh on the root node.
    KNyxNode* AddSquare(const char* name, KNyxNode* node = nullptr)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        // The points run around the square: i = 0 to 3 gives (0,0), (1,0), (1,1) and (0,1), as i /
        // 2 is an integer division.
        for (int i = 0; i < 4; ++i)
            mesh->SetControlPointAt({double(i == 1 || i == 2), double(i / 2), 0}, i);
        // An inverted index ends a polygon, so this makes the triangles 0, 1, 2 and 0, 2, 3. Only
        // the second one uses point 3.
        mesh->SetPolygons(std::vector{0, 1, ~2, 0, 2, ~3});
        node = node ? node : Make(name, mScene->GetRootNode());
        node->SetNodeAttribute(mesh);
        return node;
    }
    /// Calls the function with the extension of each format.
    template <class Function>
    void ForEachFormat(Function function)
    {
        TurnOff("Import|AdvOptGrp|Dxf|ReferenceNode");
        // Kept because an import leaves another scene in mScene. Without going back to this one,
        // DXF would export what OBJ had read.
        KNyxScene* const scene = mScene;
        for (const char* extension : {"obj", "dxf", "vts"}) {
            SCOPED_TRACE(extension);
            mScene = scene;
            mExtension = extension;
            // An ASSERT that fails within the function leaves only that function, so the remaining
            // formats are still tried.
            function(std::string("out.") + extension);
        }
    }
};

// A polygon with an unusable point is dropped and its node named, while the rest of the mesh
// stays, and a mesh on the root node is written as well.
TEST_F(FlatFormats, LeaveOutOnlyWhatHasNoPlace)
{
    // Point 3 belongs to the second triangle alone, so one of the two polygons of "square" must
    // remain.
    AddSquare("square")->GetMesh()->SetControlPointAt({NAN, 1, 0}, 3);
    // The root node itself gets this mesh and moves by 7 along z. Its child "square" moves along,
    // which is why both meshes are expected at z = 7 below.
    AddSquare("", mScene->GetRootNode())->SetDefaultT({0, 0, 7});
    ForEachFormat([&](const std::string& name) {
        ASSERT_TRUE(Export(name)) << mError;
        EXPECT_THAT(mMessage, HasSubstr("\"square\""));
        EXPECT_THAT(Get(name), Not(HasSubstr("nan")));
        ASSERT_TRUE(Import(name)) << mError;
        std::vector<std::pair<int, double>> meshes;
        for (int i = 0; KNyxNode* node = mScene->GetNode(i); ++i) {
            if (const KNyxMesh* mesh = node->GetMesh())
                meshes.emplace_back(mesh->GetPolygonCount(),
                                    node->GetGlobalFromDefaultTake().MultT(mesh->GetControlPoints()[0])[2]);
        }
        // The polygon counts tell the two meshes apart: 1 for the damaged square and 2 for the
        // whole one. Their order does not matter.
        EXPECT_THAT(meshes, testing::UnorderedElementsAre(testing::Pair(1, testing::DoubleNear(7, 1e-5)),
                                                          testing::Pair(2, testing::DoubleNear(7, 1e-5))));
    });
}

// Six decimals would not do here: 1.2345e-6 would become 0.000001, which is off by about 2.3e-7
// where 1e-12 is allowed.
TEST_F(FlatFormats, KeepTheShapeOfSmallMeshes)
{
    AddSquare("chip")->SetDefaultS({1.2345e-6, 3.4567e-5, 1});
    ForEachFormat([&](const std::string& name) {
        ASSERT_TRUE(Export(name) && Import(name)) << mError;
        // Point 2 is the corner (1,1), so its global position equals the two scale factors,
        // whether a format keeps the scale on the node or works it into the points.
        const KNyxVector4 corner =
            Node("chip")->GetGlobalFromDefaultTake().MultT(Mesh("chip")->GetControlPoints()[2]);
        EXPECT_NEAR(corner[0], 1.2345e-6, 1e-12);
        EXPECT_NEAR(corner[1], 3.4567e-5, 1e-11);
    });
}

TEST_F(FlatFormats, OneMaterialHoldsForAllWhereNobodyHasMappedIt)
{
    KNyxNode* flag = AddSquare("flag");
    auto* red = KNyxSurfaceLambert::Create(mScene, "red");
    red->GetDiffuseColor().Set({1, 0, 0});
    red->GetDiffuseFactor().Set(1);
    flag->AddMaterial(red);
    KNyxMesh* mesh = flag->GetMesh();
    // Drops the two triangles of AddSquare, so that the only polygon is the one added by hand with
    // material index 0.
    mesh->SetPolygons({});
    mesh->BeginPolygon(0); // without InitMaterialIndices before
    for (int point : {0, 1, 2})
        mesh->AddPolygon(point);
    KNyxScene* const scene = mScene;
    // DAE is tried here too, hence a loop of its own that sets mScene and mExtension as
    // ForEachFormat does.
    for (const char* extension : {"obj", "dxf", "vts", "dae"}) {
        mScene = scene;
        mExtension = extension;
        const std::string name = std::string("out.") + extension;
        ASSERT_TRUE(Export(name) && Import(name)) << mError;
        const KNyxLayerElementMaterial* element = Mesh("flag")->GetLayer(0)->GetMaterials();
        // Goes from the first index of the material element to the material of the node, so both
        // the element and the link between node and material have to survive.
        const KNyxSurfaceMaterial* shown = Node("flag")->GetMaterial(element->GetIndexArray().GetAt(0));
        ASSERT_TRUE(shown) << extension;
        EXPECT_EQ(shown->FindProperty(KNyxSurfaceMaterial::sDiffuse).Get<nyxVectorTemplate3<double>>(),
                  (nyxVectorTemplate3<double>(1, 0, 0)))
            << extension;
    }
}

// Puts things into one scene that some format cannot hold, and checks that each export reports
// them by kind, number and name.
TEST_F(FlatFormats, TellWhatTheyLack)
{
    // The motion keyed below belongs to this take, and formats without motion report it under the
    // name "walk".
    mScene->SetCurrentTake("walk");
    KNyxNode* square = AddSquare("square");
    // The curve node has to exist before its X curve can be asked for.
    square->LclTranslation.GetKFCurveNode(true);
    KFCurve* curve = square->LclTranslation.GetKFCurve("X");
    curve->InitBuffers(2);
    curve->KeySet(0, KTime(0), 0);
    curve->KeySet(1, KTime::kTicksPerSecond, 1);
    // VTS does not report the motion itself as lost, but it must report this repetition beyond the
    // last key.
    curve->SetPostExtrapolation(eExtrapolationRepetition);
    for (const char* name : {"eye", "spy"})
        Make(name, mScene->GetRootNode())->SetNodeAttribute(KNyxCamera::Create(mManager, ""));
    KNyxLight* light = KNyxLight::Create(mManager, "");
    light->LightType.Set(KNyxLight::eSpot);
    light->FileName.Set("window.png");
    Make("lamp", mScene->GetRootNode())->SetNodeAttribute(light);
    // VTS must report the keys of Intensity and stay silent about those of Color.
    for (KNyxProperty property : {KNyxProperty(light->Intensity), KNyxProperty(light->Color)})
        property.GetKFCurveNode(true)->KeyAppend(0, std::array{1.0, 0.0, 0.0}.data());
    auto* paint = KNyxSurfacePhong::Create(mScene, "paint");
    // The channel serves both as the name of the texture and as the property it is connected to,
    // so a message with "Bump" names the texture on that channel.
    for (const char* channel : {KNyxSurfaceMaterial::sDiffuse, KNyxSurfaceMaterial::sBump}) {
        Put("a.png", "picture");
        auto* texture = KNyxTexture::Create(mScene, channel);
        texture->SetFileName((mFolder / "a.png").c_str());
        paint->FindProperty(channel).ConnectSrcObject(texture);
    }
    square->AddMaterial(paint);
    // A second attribute on the same node, for which the export has to say that only the default
    // one is written.
    square->AddNodeAttribute(KNyxMesh::Create(mScene, "further"));
    // Two layers carry both kinds of element, yet the messages count the node "square" once for
    // each kind.
    for (int i = 0; i < 2; ++i) {
        KNyxLayer* layer = square->GetMesh()->GetLayer(square->GetMesh()->CreateLayer());
        layer->CreateLayerElementOfType(KNyxLayerElement::eUVs);
        layer->CreateLayerElementOfType(KNyxLayerElement::eVertexColors);
    }
    AddSquare("spare")->SetVisibility(false);
    AddSquare("Tür");
    mScene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::ZarnZUp);
    mScene->GetGlobalSettings().SetSystemUnit({100, 1});
    ForEachFormat([&](const std::string& name) {
        ASSERT_TRUE(Export(name)) << mError;
        EXPECT_THAT(mMessage, HasSubstr("default attribute alone: nodes (1): \"square\"\n"));
        // Compares two truth values: the line must be missing for DXF and present for the other
        // formats. The check for "Not turned: " works the same way.
        EXPECT_EQ(mMessage.find("nodes that are hidden (1): \"spare\"\n") == mMessage.npos,
                  name.ends_with("dxf")); // which hides them
        EXPECT_THAT(mMessage, HasSubstr("Not written: vertex colors (1): \"square\"\n"
                                        "Not written: further texture coordinates (1): \"square\"\n"));
        EXPECT_THAT(mMessage, HasSubstr("(1): \"Tür\"\n"));
        EXPECT_EQ(mMessage.find("Not turned: ") == mMessage.npos, name.ends_with("dxf")); // which has z up
        EXPECT_THAT(mMessage, HasSubstr("which is 100 cm\n"));
        EXPECT_THAT(mMessage,
                    HasSubstr(name.ends_with("obj") ? "no place (1): \"Bump\"\n" : "no place (2): "));
        if (name.ends_with("vts")) {
            EXPECT_THAT(mMessage, HasSubstr("Not written: keys of Intensity (1): \"lamp\"\n"));
            EXPECT_THAT(mMessage, Not(HasSubstr("keys of Color")));
            EXPECT_THAT(mMessage, HasSubstr("how curves go on outside their keys (1): \"square\"\n"));
        } else {
            // One string spans three lines, so their order and the absence of other lines between
            // them are checked as well.
            EXPECT_THAT(mMessage, HasSubstr("Not written: cameras (2): \"eye\", \"spy\"\n"
                                            "Not written: lights (1): \"lamp\"\n"
                                            "Not written: motion (1): \"walk\"\n"));
        }
    });
}

// Materials with nothing but an emission must keep their look: the red one its color, the other
// its texture wherever the format has room for textures.
TEST_F(FlatFormats, ShowUnlitMaterialsInTheirOwnColor)
{
    Put("a.png", "picture");
    // Effect "e" emits plain red and effect "f" the picture. Nodes "a" and "b" share the one
    // triangle of geometry "g" and bind its symbol "m" to different materials, so the material has
    // to be taken from the node and not from the mesh.
    Put("in.dae", R"(<COLLADA xmlns="http://www.collada.org/2005/11/COLLADASchema" version="1.4.1">
<asset><created>2020-01-01T00:00:00Z</created><modified>2020-01-01T00:00:00Z</modified></asset>
<library_images><image id="i"><init_from>a.png</init_from></image></library_images>
<library_effects>
<effect id="e"><profile_COMMON><technique sid="t"><constant><emission><color>1 0 0 1</color></emission></constant></technique></profile_COMMON></effect>
<effect id="f"><profile_COMMON>
<newparam sid="s"><surface type="2D"><init_from>i</init_from></surface></newparam>
<newparam sid="p"><sampler2D><source>s</source></sampler2D></newparam>
<technique sid="t"><constant><emission><texture texture="p" texcoord="uv"/></emission></constant></technique></profile_COMMON></effect>
</library_effects>
<library_materials><material id="red"><instance_effect url="#e"/></material>
<material id="sign"><instance_effect url="#f"/></material></library_materials>
<library_geometries><geometry id="g"><mesh>
<source id="p0"><float_array id="a" count="9">0 0 0 1 0 0 0 1 0</float_array><technique_common>
<accessor source="#a" count="3" stride="3"><param name="X" type="float"/><param name="Y" type="float"/><param name="Z" type="float"/></accessor></technique_common></source>
<vertices id="v"><input semantic="POSITION" source="#p0"/></vertices>
<triangles material="m" count="1"><input semantic="VERTEX" source="#v" offset="0"/><p>0 1 2</p></triangles>
</mesh></geometry></library_geometries>
<library_visual_scenes><visual_scene id="scene">
<node id="a"><instance_geometry url="#g"><bind_material><technique_common><instance_material symbol="m" target="#red"/></technique_common></bind_material></instance_geometry></node>
<node id="b"><instance_geometry url="#g"><bind_material><technique_common><instance_material symbol="m" target="#sign"/></technique_common></bind_material></instance_geometry></node>
</visual_scene></library_visual_scenes>
<scene><instance_visual_scene url="#scene"/></scene></COLLADA>)");
    mExtension = "dae";
    // Has to come before ForEachFormat, which takes the scene found in mScene at its start as the
    // one to export.
    ASSERT_TRUE(Import("in.dae")) << mError;
    ForEachFormat([&](const std::string& name) {
        ASSERT_TRUE(Export(name) && Import(name)) << mError;
        ASSERT_TRUE(Node("a")->GetMaterial(0) && Node("b")->GetMaterial(0));
        EXPECT_EQ(FindMainColor(*Node("a")->GetMaterial(0)), KNyxSurfaceMaterial::KColorValue(1, 0, 0));
        // For DXF a texture must be absent, for OBJ and VTS it must be there.
        EXPECT_EQ(TextureOf(Node("b")->GetMaterial(0)) != nullptr, !name.ends_with("dxf"));
    });
}

} // namespace
