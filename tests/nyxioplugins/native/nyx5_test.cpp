/*
 * Checks that scenes survive the older text and binary layouts, and that hand-written records of
 * those layouts are understood. A test either builds nodes in mScene and sends them through
 * ThereAndBack, or Export and then Import, or it hands text to ReadText, which writes it to mPath
 * and imports it. Fixture members steer each trip and have to be set before it: mFormat picks the
 * format and mExportVersion the layout. Many tests assign the scene they got back to mScene and
 * send it again, so pointers into the earlier scene must be fetched anew. Several also compare the
 * source scene before and after, since writing must not change it.
 */
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

#include <fstream>
#include <sstream>

namespace
{

using KVector = nyxVectorTemplate3<double>;

class Nyx5 : public Nyx7Test
{
protected:
    // The version goes into the header line, and the reader's choice of layout depends on it:
    // 5.0.0 has models that hold everything, 5.9.0 has objects joined by connections. A failed
    // import is reported but the scene is still returned.
    KNyxScene* ReadText(const std::string& records, const char* version = "5.0.0")
    {
        // The stream is a temporary that closes at the end of this statement, so the whole text is
        // on disk before Import opens it.
        std::ofstream(mPath) << "; NYX " << version << " project file\n" << records << "\n";
        KNyxScene* scene = Import();
        EXPECT_TRUE(mIsRead) << mError;
        return scene;
    }

    // Without a parent the node goes below the root. In a nested call the inner AddNode runs
    // first, so a parent is already in the scene when its child is added.
    KNyxNode* AddNode(const char* name, KNyxNode* parent = nullptr, KNyxNodeAttribute* attribute = nullptr)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        node->SetNodeAttribute(attribute);
        (parent ? parent : mScene->GetRootNode())->AddChild(node);
        return node;
    }

    /// "a(b c) d"
    static std::string Tree(const KNyxNode* parent)
    {
        std::string text;
        // GetChild gives null past the last child, which ends the loop. A node without a name adds
        // nothing but its brackets, so a nameless node with child x reads "(x)".
        for (int i = 0; const KNyxNode* child = parent->GetChild(i); ++i)
            text += (i ? " " : "") + std::string(child->GetName()) +
                    (child->GetChildCount() ? "(" + Tree(child) + ")" : "");
        return text;
    }
};

} // namespace

// Runs the suite with the first format alone; a test that needs the others sets mFormat itself.
INSTANTIATE_TEST_SUITE_P(Once, Nyx5, testing::Values(kNyx5Formats[0]));

TEST_P(Nyx5, KeepsNodesWhoseNamesAreTheSameOrNone)
{
    // These names are awkward for a layout that refers to nodes by name: two are "twin", one has
    // none, one is "Scene" and one ends in a number in brackets.
    KNyxNode* twin = AddNode("twin", AddNode("z"));
    AddNode("Chair(2)", AddNode("", twin))->SetTarget(AddNode("twin", AddNode("Scene")));
    twin->LclTranslation.Set({0.1, 2, 3});
    KNyxProperty mass = KNyxProperty::Create(twin, "Mass", DTDouble, "In kg");
    mass.ModifyFlag(eFlagUserDefined, true);
    mass.Set(7.5);
    mass.SetMaxLimit(9);
    // Makes a user property as a host would, with the flag that marks it as the user's, and checks
    // that the value fits the type.
    const auto add = [&](const char* name, const KNyxDataType& type, const auto& value) {
        KNyxProperty property = KNyxProperty::Create(twin, name, type);
        property.ModifyFlag(eFlagUserDefined, true);
        EXPECT_TRUE(property.Set(value));
    };
    add("Count", DTInteger, 3);
    add("IsOpen", DTBool, true);
    add("Way", DTDouble3, KVector(1, 2, 3));
    add("Tint", DTColor3, KVector(0.25, 0.5, 1));
    // The second format gets the scene that the first one returned, so names and suffixes must
    // also hold steady over repeated trips.
    for (int format : kNyx5Formats) { // and what came back goes there again
        mFormat = format;
        mScene = ThereAndBack();
        // Siblings come back in another order: z was made before Scene. The double bracket is the
        // nameless node between twin and the chair.
        EXPECT_EQ(Tree(mScene->GetRootNode()), "Scene(twin) z(twin((Chair(2))))");
        // The target must be the twin below Scene and not the one below z, though both have the
        // same name.
        EXPECT_STREQ(mScene->FindNodeByName("Chair(2)")->GetTarget()->GetParent()->GetName(), "Scene");
        twin = mScene->FindNodeByName("z")->GetChild(0);
        EXPECT_EQ(twin->LclTranslation.Get(), KVector(0.1, 2, 3));
        // Most of these properties come back with their type in brackets after the name; "Way" has
        // no suffix. The suffix must not be added once more on the next trip.
        mass = twin->FindProperty("Mass (Number)");
        EXPECT_EQ(mass.Get<double>(), 7.5);
        EXPECT_EQ(mass.GetMaxLimit(), 9);
        EXPECT_STREQ(mass.GetLabel(), "In kg");
        EXPECT_EQ(twin->FindProperty("Count (Integer)").Get<int>(), 3);
        EXPECT_TRUE(twin->FindProperty("IsOpen (Bool)").Get<bool>());
        EXPECT_EQ(twin->FindProperty("Way").Get<KVector>(), KVector(1, 2, 3));
        EXPECT_EQ(twin->FindProperty("Tint (Color)").Get<KVector>(), KVector(0.25, 0.5, 1));
    }
}

TEST_P(Nyx5, FindsThePictureBehindAnOldCamera)
{
    // The camera's background texture says "none", and the picture is named by its video clip
    // texture instead. That texture belongs to another model, so the lookup has to go through the
    // whole scene.
    KNyxScene* scene = ReadText(R"text(
Model: "dome" {
    Texture: "sky" { Version: 202 }
    Vertices: 0,0,0
}
Model: "eye" {
    Type: "Camera"
    Version: 150
    BackgroundTexture: "none"
    VideoClipTexture: "sky"
})text");
    const KNyxCamera& camera = *scene->FindNodeByName("eye")->GetCamera();
    const auto* sky = camera.BackgroundTexture.GetSrcObject<KNyxTexture>();
    ASSERT_TRUE(sky);
    EXPECT_STREQ(sky->GetName(), "sky");
}

TEST_P(Nyx5, ShowsTheNewPictureBehindACamera)
{
    // The files really exist on disk, and each holds its own name as content.
    const auto makePicture = [&](const char* name) {
        std::ofstream(mFolder / name) << name;
        return KString((mFolder / name).c_str());
    };
    const KString day = makePicture("day.png"), night = makePicture("night.png");
    auto* sky = KNyxTexture::Create(mScene, "sky");
    sky->SetFileName(day);
    KNyxCamera* camera = KNyxCamera::Create(mScene, "");
    camera->BackgroundTexture.ConnectSrcObject(sky);
    AddNode("eye", nullptr, camera);
    // Of a file that was read, a host changes the texture, or the camera as older hosts do.
    mScene = ThereAndBack();
    camera = mScene->FindNodeByName("eye")->GetCamera();
    EXPECT_STREQ(camera->GetBackgroundFileName(), day);
    // Only the texture changes here; the camera was read with the day picture, and that name must
    // not win over the new one.
    camera->BackgroundTexture.GetSrcObject<KNyxTexture>()->SetFileName(night);
    mScene = ThereAndBack();
    camera = mScene->FindNodeByName("eye")->GetCamera();
    EXPECT_STREQ(camera->GetBackgroundFileName(), night);
    // Now only the camera's own file name changes, and this time it has to win over the texture
    // that is still connected.
    camera->SetBackgroundFileName(day);
    mScene = ThereAndBack();
    camera = mScene->FindNodeByName("eye")->GetCamera();
    EXPECT_STREQ(camera->GetBackgroundFileName(), day);
    // Without a texture no file name may be left over from the last trip.
    camera->BackgroundTexture.DisconnectAllSrcObject();
    camera = ThereAndBack()->FindNodeByName("eye")->GetCamera();
    EXPECT_EQ(camera->GetBackgroundFileName(), nullptr);
}

TEST_P(Nyx5, ReadsModelsAsOtherProgramsWroteThem)
{
    // Names appear with and without "Model::" and mean the same node. The children of c and a name
    // each other, and the lists also hold an empty name and one that no model has.
    KNyxScene* scene = ReadText(R"text(
Model: "Model::c" {
    Type: "null"
    Children: "Model::a", "b", "", "d"
}
Model: "a" {
    Type: "LimbNode"
    Size: 0.25
    Children: "Model::c", "nobody"
    Hidden: "true"
    Channel: "Visibility" { Default: 1 }
    Channel: "T (old)" { Channel: "Y" { Default: 5 } }
    Limits: {
        TAuto: 0
        TEnable: 1
        SYDefault: 2
    }
    Pivots: { Package: { RotationPivot: 1,2,3 } }
    UserProperty: {
        Name: "tint"
        Type: "Color"
        Value: 1.5,-2,0.25
    }
}
Model: "b" {
    Type: "Camera"
    Version: 100
    AspectType: 2
    AspectW: 320.5
    AspectH: 200
    Aperture: 33
    LookAtModel: "Scene"
}
Model: "d" {
    Type: "Marker"
    Channel: "Color" { Channel: "Z" { Default: 0.5 } }
}
Model: "Scene" { Type: "Null" }
Model: "e" { Texture: "" { Version: 202 } }
Model: "f" {
    : "no material"
    Vertices: 0,0,0
}
CHARACTER: { BASE: { LINK: "Hips" { MODEL: "Model::a" } } }
CHARACTER: {
    INPUTOUTPUTTYPE: 1
    CHARACTERINDEX: 0
}
Settings: {
    FrameRate: "fast"
    TimeMode: 2
})text");
    // Of the two claims that form a ring, a stays above c. Node d is listed after the empty name
    // and stays at the root, and "nobody" is passed over.
    EXPECT_EQ(Tree(scene->GetRootNode()), "Scene a(c(b)) d e f");
    EXPECT_EQ(scene->FindNodeByName("f")->GetMaterialCount(), 0);
    EXPECT_FALSE(scene->FindNodeByName("c")->GetNodeAttribute());
    KNyxNode* a = scene->FindNodeByName("a");
    // The size in the file is in hundredths of the property's unit: 0.25 becomes 25.
    EXPECT_EQ(a->GetSkeleton()->Size.Get(), 25);
    // Hidden wins over the visibility channel, whose default is 1.
    EXPECT_FALSE(a->GetVisibility());
    // "T (old)" counts as the channel T, and only Y is given there.
    EXPECT_EQ(a->LclTranslation.Get(), KVector(0, 5, 0));
    // One TEnable switches on the translation limits as far as the Z maximum, and leaves rotation
    // alone.
    EXPECT_TRUE(a->TranslationActive.Get() && a->TranslationMaxZ.Get() && !a->RotationActive.Get());
    // SYDefault touches Y only; X and Z stay at 1.
    EXPECT_EQ(a->ScalingMin.Get(), KVector(1, 2, 1));
    EXPECT_EQ(a->RotationPivot.Get(), KVector(1, 2, 3));
    // Colours are brought into the range 0 to 1: 1.5 becomes 1, -2 becomes 0 and 0.25 stays.
    EXPECT_EQ(a->FindProperty("tint (Color)").Get<KVector>(), KVector(1, 0, 0.25));
    const KNyxNode* b = scene->FindNodeByName("b");
    // The model named "Scene" stands later in the text than this camera, so targets can be
    // resolved only once the models are known.
    EXPECT_EQ(b->GetTarget(), scene->FindNodeByName("Scene"));
    // The width of 320.5 loses its fraction.
    EXPECT_EQ(b->GetCamera()->AspectWidth.Get(), 320);
    EXPECT_EQ(b->GetCamera()->FieldOfView.Get(), 33);
    EXPECT_EQ(b->GetCamera()->BackgroundTexture.GetSrcObjectCount(), 0);
    EXPECT_EQ(b->GetCamera()->GetApertureFormat(), KNyxCamera::e35mmTVProjection);
    // The text gives Z alone; the other two parts of the colour are not from the file.
    EXPECT_EQ(scene->FindNodeByName("d")->GetMarker()->Color.Get(), KVector(1, 0, 0.5));
    EXPECT_EQ(scene->GetCharacter(0)->EditCharacterLink(eCharacterHips)->mNode, a);
    // A character without a name is called by its index, and its input is the character with index
    // 0.
    EXPECT_STREQ(scene->GetCharacter(1)->GetName(), "Character1");
    EXPECT_EQ(scene->GetCharacter(1)->GetInputObject(), scene->GetCharacter(0));
    // TimeMode 2 of this layout is not ETimeMode(2) but 10, and a frame rate that is no number
    // does not keep it from being read.
    EXPECT_EQ(scene->GetGlobalTimeSettings().GetTimeMode(), KTime::ETimeMode(10));
}

TEST_P(Nyx5, ShowsTheSameCameraThoughTheirOrderChanges)
{
    // Each camera hangs below a node of its own name, so a name alone does not tell which of the
    // two has the camera.
    for (const char* name : {"z", "a"}) // each below a node of its name
        AddNode(name, AddNode(name), KNyxCamera::Create(mScene, ""));
    mScene->GetGlobalCameraSettings().CreateProducerCameras();
    KNyxCameraSwitcher* switcher = mScene->GetGlobalCameraSettings().GetCameraSwitcher();
    // Camera indices count from 1, so this is z, the first one added. The trip puts a before z,
    // and the same camera is then number 2.
    switcher->SetDefaultCameraIndex(1);
    // The switcher loses its usual name and an ordinary node takes it, so the name cannot tell
    // which is the switcher.
    switcher->GetNode()->SetName("cuts");
    AddNode("Camera Switcher");
    KFCurve* cuts = switcher->CameraIndex.GetKFCurveNode(true, "walk")->FCurveGet();
    // The key shows camera 2, which is a; after the trip a is camera 1, so the key's value has to
    // change along with the default index.
    cuts->KeySetValue(cuts->KeyAdd(0), 2);

    KNyxScene* scene = ThereAndBack();
    switcher = scene->GetGlobalCameraSettings().GetCameraSwitcher();
    EXPECT_EQ(switcher->GetDefaultCameraIndex(), 2);
    cuts = switcher->CameraIndex.GetKFCurve(nullptr, "walk");
    EXPECT_TRUE(cuts && cuts->KeyGetValue(0) == 1);
    EXPECT_TRUE(scene->GetRootNode()->FindChild("Camera Switcher"));
}

TEST_P(Nyx5, KeepsClosedSurfacesAndChannelsOfNoProperty)
{
    KNyxNurb* nurb = KNyxNurb::Create(mScene, "");
    nurb->SetOrder(2, 2);
    nurb->InitControlPoints(2, KNurbsKnots::eClosed, 2, KNurbsKnots::eOpen);
    std::fill_n(nurb->GetControlPoints(), 4, KNyxVector4(1, 2, 3, 0.5));
    // Closing adds a knot: 2 points and order 2 make 4 knots when open and 5 when closed, so index
    // 4 is the one that an open surface would lack.
    nurb->GetUKnotVector()[4] = 9;
    auto* material = KNyxSurfacePhong::Create(mScene, "gloss");
    material->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(mScene, "wood"));
    AddNode("tube", nullptr, nurb)->AddMaterial(material);
    KNyxLayerElementMaterial* element = KNyxLayerElementMaterial::Create(nurb, "");
    element->SetMappingMode(KNyxLayerElement::eAllSame);
    element->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    element->GetIndexArray().Add(0);
    nurb->GetLayer(nurb->CreateLayer())->SetMaterials(element);
    // The channel is made on the take node directly, without a property behind it, and has to be
    // kept all the same.
    KFCurve* curve =
        material->CreateTakeNode("walk")->GetKFCurveNode()->FindOrCreate("Shininess", true)->FCurveGet();
    curve->KeySetValue(curve->KeyAdd(0), 0.5);

    const KNyxNode* node = ThereAndBack()->FindNodeByName("tube");
    // Read from the curve that was written: export must leave its keys as they were.
    EXPECT_EQ(curve->KeyGetValue(0), 0.5);
    EXPECT_EQ(node->GetNurb()->GetNurbUType(), KNurbsKnots::eClosed);
    EXPECT_EQ(node->GetNurb()->GetUKnotVector()[4], 9);
    material = KNyxCast<KNyxSurfacePhong>(node->GetMaterial(0));
    EXPECT_TRUE(material->GetDiffuseColor().GetSrcObject<KNyxTexture>());
    EXPECT_EQ(material->FindTakeNode("walk")->GetKFCurveNode()->Get(0)->FCurveGet()->KeyGetValue(0), 0.5);
}

TEST_P(Nyx5, KeepsMeshesWithTheirShadingAndMedia)
{
    const std::string picture = mFolder / "wood.png";
    std::ofstream(picture) << "grain";
    auto* wood = KNyxTexture::Create(mScene, "wood");
    wood->SetFileName(picture.c_str());
    wood->SetCropping(1, 2, 3, 4);
    // Two materials share one name, so the polygons' indices must keep them apart.
    auto *plain = KNyxSurfaceLambert::Create(mScene, "paint"),
         *painted = KNyxSurfaceLambert::Create(mScene, "paint");
    painted->GetDiffuseColor().ConnectSrcObject(wood);
    painted->GetAmbientFactor().Set(0.5);
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "");
    mesh->InitControlPoints(4);
    // The middle polygon has no corners. It is dropped on the way, so the third polygon here is
    // the second one after reading.
    for (std::vector<int> polygon : {std::vector{0, 1, 2}, {}, {2, 3, 0}}) {
        mesh->BeginPolygon();
        for (int point : polygon)
            mesh->AddPolygon(point);
        mesh->EndPolygon();
    }
    for (const char* name : {"a", "b"}) {
        KNyxNode* node = AddNode(name, nullptr, mesh);
        node->AddMaterial(plain);
        node->AddMaterial(painted);
    }
    mesh->InitMaterialIndices(KNyxLayerElement::eByPolygon);
    // Polygon 2 gets the painted material. The checks below look for it at polygon 1, since the
    // empty polygon is gone by then.
    mesh->GetLayer(0)->GetMaterials()->GetIndexArray().SetAt(2, 1);
    mesh->InitNormals(2);
    KNyxLayerElementNormal* normals = mesh->GetLayer(0)->GetNormals();
    normals->GetDirectArray().SetAt(1, KNyxVector4(0, 0, 1));
    normals->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    // One entry for each of the 3 + 0 + 3 corners. Corner 4 alone uses normal 1, which points
    // along Z, and the file brings normals back one for each corner: entry 4 has z = 1.
    for (int index : {0, 0, 0, 0, 1, 0})
        normals->GetIndexArray().Add(index);
    mesh->InitTextureUV(3);
    mesh->GetLayer(0)->GetUVs()->SetMappingMode(KNyxLayerElement::eByPolygon);
    auto* light = KNyxLight::Create(mScene, "");
    // After reading, the light's file name is the same as the texture's, though only this medium's
    // name was given.
    light->FileName.Set("wood"); // the name of a medium
    light->SetGroundProjection(false);
    AddNode("lamp", nullptr, light);

    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    // The first export finds the picture on disk. Later ones have to take it out of the file at
    // mPath before they replace that file, because the picture and the folder of extracted media
    // are removed after each round.
    for (const char* version : {"NYX53_QZ55", "NYX53_QZ55", ""}) {
        mExportVersion = version;
        Export(mScene); // from the second on, the old file alone has the picture
        // Writing gives media names for its own use and must not leave one on the texture.
        EXPECT_EQ(wood->GetMediaName(), "");
        std::filesystem::remove(picture);
        std::filesystem::remove_all(std::filesystem::path(mPath).replace_extension(".qmd"));
    }
    KNyxScene* scene = Import();
    // Both nodes use both materials, yet each material and the texture arrive just once.
    ASSERT_EQ(scene->GetMaterialCount(), 2);
    ASSERT_EQ(scene->GetTextureCount(), 1);
    const KNyxNode* node = scene->FindNodeByName("b");
    const KNyxLayer* layer = node->GetMesh()->GetLayer(0);
    // Goes from polygon to index to the material of node b, so a wrong index shows as a wrong
    // material.
    auto getMaterial = [&](int polygon) {
        return KNyxCast<KNyxSurfacePhong>(
            node->GetMaterial(layer->GetMaterials()->GetIndexArray().GetAt(polygon)));
    };
    EXPECT_EQ(getMaterial(0)->GetDiffuseColor().GetSrcObjectCount(), 0);
    // The ambient factor of 0.5 has gone into the colour itself.
    EXPECT_EQ(getMaterial(1)->GetAmbientColor().Get(), KVector(0.1, 0.1, 0.1));
    wood = getMaterial(1)->GetDiffuseColor().GetSrcObject<KNyxTexture>();
    ASSERT_TRUE(wood);
    EXPECT_EQ(wood->GetCroppingTop(), 2);
    EXPECT_TRUE(FileExist(wood->GetFileName()));
    EXPECT_EQ(layer->GetNormals()->GetDirectArray().GetAt(4)[2], 1);
    EXPECT_EQ(node->GetMesh()->GetTextureUVIndex(1, 2), 2); // that of its polygon
    light = scene->FindNodeByName("lamp")->GetLight();
    EXPECT_EQ(light->FileName.Get(), wood->GetFileName());
    EXPECT_FALSE(light->GetGroundProjection());
}

TEST_P(Nyx5, KeepsThePlaceOfAHeadWithShapesForSounds)
{
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "");
    mesh->InitControlPoints(1);
    KNyxNode* head = AddNode("head", nullptr, mesh);
    head->LclTranslation.Set({1, 2, 3});
    head->LclScaling.Set({4, 5, 6});
    // These shapes are named like the channels for translation and scaling, so the node's place
    // must not be mixed up with the shapes' channels, nor the other way round.
    for (const char* name : {"T", "S"}) {
        KNyxShape* shape = KNyxShape::Create(mScene, "");
        shape->InitControlPoints(1);
        shape->GetControlPoints()[0][0] = 1;
        mesh->AddShape(shape, name);
        mesh->SetDefaultShape(name, 25);
    }
    head = ThereAndBack()->FindNodeByName("head");
    EXPECT_EQ(head->LclTranslation.Get(), KVector(1, 2, 3));
    EXPECT_EQ(head->LclScaling.Get(), KVector(4, 5, 6));
    EXPECT_EQ(head->GetMesh()->GetDefaultShape("T"), 25);
}

TEST_P(Nyx5, GivesEachNodeOfASharedMeshTheTextureOfItsMaterial)
{
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "");
    mesh->InitControlPoints(3);
    for (const char* name : {"a", "b"}) {
        auto* material = KNyxSurfacePhong::Create(mScene, name);
        material->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(mScene, name));
        AddNode(name, nullptr, mesh)->AddMaterial(material);
    }
    // The changes build on each other, as the mesh keeps what the earlier ones did to it.
    const std::function<void()> changes[] = {
        [] {}, // no element for materials
        [&] { mesh->InitMaterialIndices(KNyxLayerElement::eAllSame); },
        [&] { // the second polygon has a material that neither node has
            // A complemented index ends a polygon, so these are two triangles. ~2 is -3, the form
            // seen in the PolygonVertexIndex lists.
            mesh->SetPolygons(std::vector{0, 1, ~2, 2, 1, ~0});
            mesh->InitMaterialIndices(KNyxLayerElement::eByPolygon);
            // Index 1 asks for a second material, but each node has only the one with index 0.
            mesh->GetLayer(0)->GetMaterials()->GetIndexArray().SetAt(1, 1);
        },
    };
    for (const auto& change : changes) {
        change();
        // The mesh belongs to both nodes, and any layer needed only for writing has to be gone
        // again afterwards.
        const int layerCount = mesh->GetLayerCount();
        const KNyxScene* scene = ThereAndBack();
        EXPECT_EQ(mesh->GetLayerCount(), layerCount);
        for (const char* name : {"a", "b"}) {
            const KNyxProperty diffuse =
                scene->FindNodeByName(name)->GetMaterial(0)->FindProperty("DiffuseColor");
            const auto* texture = diffuse.GetSrcObject<KNyxTexture>();
            // Each texture is named like its node, so a mix-up between the two nodes sharing the
            // mesh shows here.
            EXPECT_STREQ(texture ? texture->GetName() : "none", name);
        }
    }
}

TEST_P(Nyx5, ReadsOldGeometryAndItsTakesAndWritesThemAgain)
{
    // The text has counts of 2000000000 with only a few numbers after them, a texture id far out
    // of range, and a last polygon that no negative index ends. Reading must neither trust the
    // counts nor lose that polygon.
    mScene = ReadText(R"text(
Model: "bone" { Type: "Null"
    UserProperty: {
        Name: "Mass"
        Type: "Number"
    }
}
Model: "skin" {
    Material: "red" { Alpha: 0.75 }
    Texture: "t0" { TextureAlpha: 1.5 }
    Texture: "t1" { Texture_Mapping_Type: "Box" }
    Link: "bone" { Indexes: 1 }
    Shape: "a(1)" {
        Indexes: 2
        Vertices: 0,1,0
    }
    GeometryLayer: { LayerTextureInfo: {
        TextureMode: 6
        TextureIdCount: 2000000000
        TextureId: 1,2000000000
        UVMode: 4
        UVCount: 2000000000
        UV: 0,0,1,1
        UVId: 1,7
    } }
    Vertices: 0,0,0,1,0,0,1,1,0,0,1,0
    PolygonVertexIndex: 0,1,-3,2,3,0
    PolygonGroup: 3,4
    MaterialAssignation: "AllSame"
    VertexColorInfo: {
        MappingInformationType: "ByVertice"
        Colors: 1,0,0,1
        ColorIndex: 0,0,0,0
    }
}
Takes: {
    Current: "walk"
    Take: "walk" {
        Model: "bone" { Channel: "Mass (Number)" { Default: 0
            KeyVer: 4005
            KeyCount: 1
            Key: 0,7,L } }
        Model: "Model::skin" { Channel: "Shape 01 (Shape)" { Default: 0
            KeyVer: 4005
            KeyCount: 1
            Key: 0,50,L } }
        Texture: "t1" { Channel: "Alpha" { Default: 0
            KeyVer: 4005
            KeyCount: 1
            Key: 0,0.5,L } }
    }
})text");
    // The first pass checks the text as read. The second checks the same things after a trip under
    // a name that contains "::", which this layout also uses between a prefix and a name.
    for (const char* name : {"bone", "rig::bone"}) {
        SCOPED_TRACE(name);
        KNyxNode* bone = mScene->FindNodeByName(name);
        ASSERT_TRUE(bone);
        KNyxMesh* mesh = mScene->FindNodeByName("skin")->GetMesh();
        // The second polygon exists although its end is not marked, and it has the second group
        // number.
        EXPECT_EQ(mesh->GetPolygonGroup(1), 4);
        EXPECT_EQ(mesh->GetLayer(0)->GetVertexColors()->GetIndexArray().GetCount(), 4);
        // The shape's vertices are offsets: point 2 of the mesh is (1, 1, 0), and adding (0, 1, 0)
        // gives y = 2.
        EXPECT_EQ(mesh->GetShape(0)->GetControlPoints()[2][1], 2);
        EXPECT_EQ(mesh->GetSrcObject<KNyxSkin>()->GetCluster(0)->GetLink(), bone);
        // Two textures on one model come as a layered texture; index 1 is t1, the one with box
        // mapping.
        const auto* layered =
            mesh->GetNode()->GetMaterial(0)->FindProperty("DiffuseColor").GetSrcObject<KNyxLayeredTexture>();
        ASSERT_TRUE(layered);
        KNyxTexture* top = layered->GetSrcObject<KNyxTexture>(1);
        EXPECT_EQ(top->GetMappingType(), KNyxTexture::eBox);
        EXPECT_STREQ(mScene->GetCurrentTakeName(), "walk");
        // The take names these channels in three ways: by the property's name with its type, by
        // the shape's number, and by "Alpha" on a texture. Each must lead to one key.
        for (KNyxProperty property : {bone->FindProperty("Mass (Number)"), mesh->FindProperty("a(1)"),
                                      KNyxProperty(top->TextureAlpha)}) {
            const KFCurveNode* channel = property.GetKFCurveNode(false, "walk");
            EXPECT_TRUE(channel && channel->KeyGetCount() == 1) << property.GetName();
        }
        bone->SetName("rig::bone");
        mScene = ThereAndBack();
    }
}

TEST_P(Nyx5, ReadsTheLaterLayout)
{
    // Here the objects stand in a flat list and the connections build the tree. The text repeats a
    // texture, has elements without usable data, and adds records of kinds or spellings that are
    // passed over.
    KNyxScene* scene = ReadText(R"text(
Definitions: {
    ObjectType: "Model"
    ObjectType: "Material"
    ObjectType: "Texture"
    ObjectType: "Deformer"
    ObjectType: "Constraint"
    ObjectType: "Collection"
}
Objects: {
    Model: "Model::bone", "Limb" { Type: "LimbNode" }
    Model: "Model::skin", "Mesh" {
        Vertices: 0,0,0,1,0,0,1,1,0
        PolygonVertexIndex: 0,1,-3
        LayerElementNormal: 5 { MappingInformationType: "ByEdge" }
        LayerElementSmoothing: 0 { MappingInformationType: "ByPolygon" }
        LayerElementMaterial: 0 {
            MappingInformationType: "AllSame"
            ReferenceInformationType: "IndexToDirect"
            Materials: 0
        }
        LayerElementTexture: 0 {
            MappingInformationType: "AllSame"
            ReferenceInformationType: "IndexToDirect"
            TextureId: 0
        }
        Layer: 0 {
            LayerElement: { Type: "LayerElementNormal" }
            LayerElement: { Type: "LayerElementSmoothing" }
            LayerElement: { Type: "LayerElementMaterial" }
            LayerElement: { Type: "LayerElementTexture" }
        }
    }
    Material: "Material::red", "" { ShadingModel: "Lambert" }
    Texture: "Texture::wood", "" { FileName: "wood.png" }
    Texture: "Texture::wood", "" { FileName: "wood.png" }
    Deformer: "Deformer::s", "Skin" { MultiLayer: 1 }
    Deformer: "SubDeformer::c", "Cluster" { Mode: "total1" }
    Deformer: "Deformer::v", "VertexCacheDeformer" { Version: 100 }
    Constraint: "Constraint::aim", "Aim" { Version: 100 }
    Constraint: "Constraint::other", "aim" { Version: 100 }
    Collection: "Collection::set", "" { Version: 100 }
}
CHARACTER: { CONSTRAINT: "of the early layout" }
Connections: {
    Connect: "OO", "Model::skin", "Model::Scene"
    Connect: "OO", "Model::bone", "Model::skin"
    Connect: "OD", "Model::bone", "Model::Scene"
    Connect: "OO", "Material::red", "Model::skin"
    Connect: "OO", "Texture::wood", "Model::skin"
    Connect: "OO", "Deformer::s", "Model::skin"
    Connect: "OO", "SubDeformer::c", "Deformer::s"
    Connect: "OO", "Model::bone", "SubDeformer::c"
}
Takes: { Take: "walk" { Model: "Model::bone" { Channel: "Visibility" { Default: 0
    KeyVer: 4005
    KeyCount: 1
    Key: 0,1,L } } } })text",
                                "5.9.0");
    // "Model::Scene" is the root. The later "OD" line for the bone must not pull it out from below
    // skin.
    ASSERT_EQ(Tree(scene->GetRootNode()), "skin(bone)");
    KNyxNode *node = scene->FindNodeByName("skin"), *bone = node->GetChild(0);
    const KNyxLayer* layer = node->GetMesh()->GetLayer(0);
    // An unsupported mapping leaves the element in place with no mapping, while the smoothing
    // element, which has no values, does not arrive.
    EXPECT_EQ(layer->GetNormals()->GetMappingMode(), KNyxLayerElement::eNoMapping);
    EXPECT_FALSE(layer->GetSmoothing());
    const auto* material = KNyxCast<KNyxSurfacePhong>(node->GetMaterial(0));
    // A Lambert material still becomes a phong object; only its shading model says "lambert", in
    // lower case.
    EXPECT_EQ(material->GetShadingModel().Get(), "lambert");
    // The text connects the texture to the model, and it ends up on the diffuse colour of the
    // model's material.
    EXPECT_EQ(material->GetDiffuseColor().GetSrcObject<KNyxTexture>()->GetFileName(), "wood.png");
    KNyxSkin* skin = node->GetMesh()->GetSrcObject<KNyxSkin>();
    EXPECT_TRUE(skin->GetMultiLayer());
    EXPECT_EQ(skin->GetCluster(0)->GetLink(), bone);
    // Two texture records of the same name make one object.
    EXPECT_EQ(scene->GetTextureCount(), 1);
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxDeformer>(), 1);
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxConstraint>(), 1);
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxCollection>() + scene->GetCharacterCount(), 0);
    // This setting counts the records in the file, both of them, though only one constraint was
    // made.
    EXPECT_EQ(
        KNyxIOSettings::IOSettingsRef().GetIntProp("Import|AdvOptGrp|FileFormat|Nyx|Constraint_Count", 0), 2);
    EXPECT_EQ(bone->Visibility.GetKFCurveNode(false, "walk")->KeyGetCount(), 1);
}

TEST_P(Nyx5, PrefersATakeInItsOwnFile)
{
    // The value is both the take's comment and the height of its key, so one number tells where
    // motion and description came from.
    auto makeTake = [](const std::string& value) {
        return "Comments: \"" + value + "\"\nModel: \"Model::a\" { Channel: \"T\" { Channel: \"X\" {\n" +
               "Default: 0\nKeyVer: 4004\nKeyCount: 1\nKey: 0," + value + ",L } } }\n";
    };
    // The file may come from another computer, and must not take the motion of another scene of this one.
    std::filesystem::create_directory(mFolder / "elsewhere");
    // The number 3 is expected nowhere below: if it turns up, the reader followed the stored path.
    std::ofstream(mFolder / "elsewhere/walk.tak") << "; NYX 5.0.0 project file\n" << makeTake("3");
    std::string records = "Model: \"a\" { Type: \"Null\" }\nTakes: {";
    for (const char* take : {"walk", "run"})
        records += "Take: \"" + std::string(take) + "\" {\nFileName: \"" + (mFolder / "elsewhere/walk.tak") +
                   "\"\n" + makeTake("1") + "}\n";
    records += "}";
    // Writes and imports the scene file afresh each time, so a take file added in between takes
    // effect.
    auto expectValue = [&](const char* take, int value) {
        KNyxScene* scene = ReadText(records);
        EXPECT_EQ(scene->FindNodeByName("a")->LclTranslation.GetKFCurve("X", take)->KeyGetValue(0), value);
        EXPECT_EQ(scene->GetTakeInfo(take)->mDescription, KString() + value);
    };
    expectValue("walk", 1);
    // A file with the take's name beside the scene wins over what the scene itself holds.
    std::ofstream(mFolder / "walk.tak") << "; NYX 5.0.0 project file\n" << makeTake("2");
    expectValue("walk", 2);
    expectValue("run", 1); // the file is that of one take

    // The oldest files hold no takes themselves.
    std::filesystem::remove(mFolder / "walk.tak");
    // ReadText would report the failed import, so the file is written by hand. For a header of
    // 1.0.0 the import fails, yet the models are there.
    std::ofstream(mPath) << "; NYX 1.0.0 project file\n" << records << "\n";
    EXPECT_TRUE(Import()->FindNodeByName("a"));
    EXPECT_FALSE(mIsRead);
}

TEST_P(Nyx5, PassesOverLiveVideo)
{
    KNyx file;
    KNyxFileHeaderInfo info;
    info.mFileVersion = 5800;
    ASSERT_TRUE(file.ProjectCreate(mPath.c_str(), nullptr, false, false, &info));
    file.FieldWriteObjectBegin("Media", "");
    file.FieldWriteObjectBegin("Video", "");
    // The file is put together field by field, so that it holds a live video record without a
    // scene behind it.
    KNyxWriterNyx::WriteLiveVideo(file);
    file.FieldWriteObjectEnd();
    file.FieldWriteObjectEnd();
    file.ProjectClose();
    // Makes sure that the record is really in the file; otherwise an import that finds nothing to
    // skip would pass too.
    EXPECT_NE((std::ostringstream() << std::ifstream(mPath).rdbuf()).str().find("Type: \"Live\""),
              std::string::npos);
    Import();
    EXPECT_TRUE(mIsRead) << mError;
    // The fallback is 1, so 0 can only come from a count that the import has stored.
    EXPECT_EQ(KNyxIOSettings::IOSettingsRef().GetIntProp("Import|AdvOptGrp|FileFormat|Nyx|Media_Count", 1),
              0);
}

TEST_P(Nyx5, KeepsTheBoundsOfActiveLimits)
{
    KNyxNodeLimits& knee = AddNode("knee")->GetLimits();
    knee.SetRotationLimitActive(true);
    knee.mRotationLimits.SetLimitMin({-10, 0, 0});
    // Z gets a maximum of 7 but its bound stays off below, and the flags read back must keep that
    // difference.
    knee.mRotationLimits.SetLimitMax({140, 0, 7});
    knee.mRotationLimits.SetLimitMinActive(true, true, false);
    knee.mRotationLimits.SetLimitMaxActive(true, true, false);
    // The limits are switched on without any active bound, and reading must not turn one on.
    AddNode("hip")->GetLimits().SetRotationLimitActive(true);
    const KNyxScene* scene = ThereAndBack();
    const KNyxLimits& read = scene->FindNodeByName("knee")->GetLimits().mRotationLimits;
    bool x, y, z;
    read.GetLimitMaxActive(x, y, z);
    EXPECT_TRUE(x && y && !z);
    EXPECT_EQ(read.GetLimitMin()[0], -10);
    EXPECT_EQ(read.GetLimitMax()[0], 140);
    EXPECT_FALSE(scene->FindNodeByName("hip")->GetLimits().mRotationLimits.GetLimitSomethingActive());
}

TEST_P(Nyx5, WarnsOfEachKindOfLoss)
{
    KNyxNode* node = AddNode("a");
    KNyxCharacter* character = KNyxCharacter::Create(mScene, "hero");
    KNyxCharacterLink link;
    link.mNode = node;
    link.mParentRotationOffset = {1, 2, 3};
    // Each step adds one more kind of loss and nothing is undone, so the number of messages grows
    // by one each time. The first step changes nothing and expects silence. Some steps need the
    // objects of earlier ones, so their order must be kept.
    const std::function<void()> changes[] = {
        [] {},
        [&] {
            node->SetRotationPivot(KNyxNode::eSourceSet, {1, 2, 3});
        },
        [&] { node->GetLimits().mTranslationLimits.SetLimitMaxActive(true, false, false); },
        [&] {
            node->SetTransformationInheritType(eRSrs); // which shows only below a node that is scaled
            AddNode("hand", node)->SetTransformationInheritType(eRSrs);
            node->LclScaling.Set({1, 2, 1});
        },
        [&] { KNyxProperty::Create(node, "note", DTString).ModifyFlag(eFlagUserDefined, true); },
        [&] { mScene->GetGlobalSettings().UnitScaleFactor.Set(100); },
        [&] { character->SetCharacterLink(eCharacterHips, link); },
        [&] { character->Weight.Set(50); },
        [&] { character->GetControlSet().SetEffectorAux(EEffectorNodeId(0), node, eLastEffectorSet); },
        [&] { node->AddMaterial(KNyxSurfacePhong::Create(mScene, "spare")); },
        [&] {
            // Uses the material that the step before has added to the node.
            KNyxProperty::Create(node->GetMaterial(0), "Price", DTDouble).ModifyFlag(eFlagUserDefined, true);
        },
        [&] {
            auto* light = KNyxLight::Create(mScene, "");
            light->CastShadows.Set(true);
            AddNode("lamp", nullptr, light);
        },
        [&] { KNyxGenericNode::Create(mScene, "notes"); },
        [&] { KNyxVideo::Create(mScene, "film"); },
        [&] { mScene->GetSrcObject<KNyxVideo>()->SetLoop(true); },
        [&] {
            // Two triangles of as many points as corners, with one of two materials.
            auto* mesh = KNyxMesh::Create(mScene, "");
            // Six points and six corners: the two counts are equal on purpose of the later step
            // that adds six normals, where only the mapping mode tells corners from points.
            mesh->InitControlPoints(6);
            mesh->SetPolygons(std::vector{0, 1, ~2, 2, 1, ~3});
            mesh->InitMaterialIndices(KNyxLayerElement::eAllSame);
            for (const char* name : {"shown", "hidden"}) {
                auto* material = KNyxSurfacePhong::Create(mScene, name);
                material->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(mScene, name));
                (mesh->GetNode() ? mesh->GetNode() : AddNode("wall", nullptr, mesh))->AddMaterial(material);
            }
        },
        [&] { mScene->GetMaterial("shown")->FindProperty(KNyxSurfaceMaterial::sBumpFactor).Set(0.5); },
        [&] {
            mScene->GetTexture("shown")->TextureScalingPivot.Set({0.5, 0.5, 0});
        },
        [&] {
            KNyxMesh* mesh = mScene->FindNodeByName("wall")->GetMesh();
            mesh->InitNormals(6);
            mesh->GetLayer(0)->GetNormals()->SetMappingMode(KNyxLayerElement::eByPolygonVertex);
        },
        [&] {
            // A pose has a scene of its own, so the new node has to be created there and not in
            // mScene.
            KNyxNode* root = mScene->GetCharacterPose(mScene->CreateCharacterPose("rest"))->GetRootNode();
            KNyxNode* hips = KNyxNode::Create(root->GetScene(), "hips");
            root->AddChild(hips);
            hips->CreateTakeNode("walk")
                ->GetKFCurveNode()
                ->FindOrCreate("Visibility", true)
                ->FCurveGet()
                ->KeyAdd(0);
        },
    };
    int count = 0;
    KNyxLogCallback listener;
    // The callback counts into a local variable, so the listener has to be removed before this
    // test ends.
    listener.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &count);
    mManager->GetMessageEmitter().AddListener(listener);
    for (int expected = 0; const auto& change : changes) {
        change();
        Export(mScene);
        // Reading the count also resets it for the next export. One message for each kind is
        // right, however many objects have lost something.
        EXPECT_EQ(std::exchange(count, 0), expected++);
    }
    mManager->GetMessageEmitter().RemoveListener(listener);
}

TEST_P(Nyx5, GetsASummaryFromTheHostAndUpdatesIt)
{
    KNyx file;
    KNyxFileHeaderInfo info;
    info.mFileVersion = 5800;
    ASSERT_TRUE(file.ProjectCreate(mPath.c_str(), nullptr, true, false, &info));
    for (const char* name : {"Model", "Model", "CHARACTER"}) {
        file.FieldWriteObjectBegin(name, "Model::x", "Null");
        file.FieldWriteObjectEnd();
    }
    file.FieldWriteObjectBegin("Takes", "");
    file.FieldWriteC("Take", "walk");
    file.ProjectClose();

    // The empty title leaves the file alone, the first real one adds a section, and the second has
    // to replace it.
    for (std::string title : {"", "first", "second"}) {
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        ASSERT_TRUE(importer->Initialize(mPath.c_str()));
        auto* options = dynamic_cast<KNyxStreamOptionsNyxReader*>(importer->GetImportOptions());
        // The counts are available after Initialize, before anything is imported.
        EXPECT_EQ(
            KNyxIOSettings::IOSettingsRef().GetIntProp("Import|AdvOptGrp|FileFormat|Nyx|Model_Count", 0), 2);
        if (!title.empty()) {
            options->SetDocumentInfo(KNyxDocumentInfo::Create(mManager, ""));
            options->GetDocumentInfo()->mTitle = options->GetTakeInfo(0)->mDescription = title.c_str();
            EXPECT_TRUE(importer->UpdateImportOptions(options));
        }
        // The options belong to the import in progress and are not used after this, and the file
        // is opened again only once the importer is gone.
        importer->Destroy();
        ASSERT_TRUE(file.ProjectOpen(mPath.c_str(), nullptr));
        // Still one section after the second update, so updates do not pile up.
        EXPECT_EQ(file.ProjectGetExtensionSectionCount(), title.empty() ? 0 : 1);
        file.ProjectClose();
        EXPECT_STREQ(Import()->GetSceneInfo()->mTitle, title.c_str());
    }
}

TEST_P(Nyx5, CanWriteAgainAfterAFailure)
{
    AddNode("a");
    KNyxWriterNyx writer(*mManager, nullptr, 0);
    const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
    // None of these can be a file: an empty name, the current folder, the parent folder and the
    // folder itself.
    for (std::string name : {std::string(), std::string("."), mFolder / "..", mFolder / ""}) {
        EXPECT_FALSE(writer.FileCreate(name.data())) << name;
        EXPECT_EQ(writer.GetLastErrorID(), KNyxWriter::eFileNotCreated);
    }
    // After a failed FileCreate there is nothing to write to, and Write has to say so by returning
    // false.
    EXPECT_FALSE(writer.Write(mScene, options.get()));
    // One FileCreate allows one Write. The second Write fails with a message, and the next round
    // shows that a new FileCreate makes the writer usable again.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(writer.FileCreate(mPath.c_str()) && writer.Write(mScene, options.get()));
        EXPECT_TRUE(Import()->FindNodeByName("a"));
        EXPECT_FALSE(writer.Write(mScene, options.get()));
        EXPECT_STREQ(writer.GetLastErrorString(), "The file is already written");
    }
}

TEST_P(Nyx5, AsksForThePassword)
{
    AddNode("secret");
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "open");
    Export(mScene);
    // Without the password the import fails and leaves the scene empty.
    EXPECT_EQ(Import()->GetRootNode()->GetChildCount(), 0);
    EXPECT_FALSE(mIsRead);
    // The same file is read again, so only this setting makes the difference.
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "open");
    EXPECT_EQ(Import()->GetRootNode()->GetChildCount(), 1);
}

TEST_P(Nyx5, EndsWithPosesInPosesAndLongChains)
{
    KNyxCharacterPose* pose = mScene->GetCharacterPose(mScene->CreateCharacterPose("own"));
    // The pose's own scene becomes the one to write and then gets the pose as a member, which
    // makes a ring. Writing has to end in spite of it.
    mScene = KNyxCast<KNyxScene>(pose->GetRootNode()->GetDocument());
    mScene->ConnectSrcObject(pose);
    EXPECT_EQ(ThereAndBack()->GetCharacterPoseCount(), 0);
    mScene->DisconnectSrcObject(pose);

    std::string text;
    // Each round opens three braces, so 5000 rounds need the 15000 closing ones below. Only the
    // outermost pose counts in the scene that is read.
    for (int i = 0; i < 5000; ++i)
        text += "SceneGenericPersistence: {\nPose: \"p\" {\nType: \"CharacterPose\"\nPoseScene: {\n";
    EXPECT_EQ(ReadText(text + std::string(15000, '}'))->GetCharacterPoseCount(), 1);

    // Every model but the last names a child that exists, which gives one chain 100000 nodes deep.
    // Reading that used the call stack for each level would risk running out of it.
    constexpr int kLength = 100'000;
    std::ostringstream chain;
    for (int i = kLength; i > 0; --i)
        chain << "Model: \"" << i << "\" {\nType: \"\"\nChildren: \"" << i + 1 << "\"\n}\n";
    mScene = ReadText(chain.str());
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 1);
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(true), kLength);
}

TEST_P(Nyx5, GoesIntoAFileOfTheHostWithPivotsOrWithout)
{
    AddNode("arm")->SetRotationPivot(KNyxNode::eSourceSet, {1, 2, 3});
    // A marked block yields a pivot of 0, an unmarked one the y of 2 that was set.
    for (bool isMarked : {true, false})
        EXPECT_EQ(ThroughBlock(isMarked)->FindNodeByName("arm")->RotationPivot.Get()[1], isMarked ? 0 : 2);
}

TEST_P(Nyx5, BakesPivotsForTheOldestProgramsAndLeavesTheScene)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    KNyxNode* face = mScene->FindNodeByName("face");
    // This offset moves the geometry but not the node. It has to end up in the mesh points, which
    // are 5 higher in z when read.
    face->SetGeometricTranslation(KNyxNode::eSourceSet, {0, 0, 5});
    for (const char* name : {"face", "walker", "jumper"}) {
        KNyxNode* node = mScene->FindNodeByName(name);
        node->SetRotationPivot(KNyxNode::eSourceSet, {1, 2, 3});
        // Pivots were set through the node's methods and have to be copied to its properties, so
        // that both agree before the scene is described.
        node->UpdatePropertiesFromPivotsAndLimits();
        node->LclRotation.Set({0, 90, 0});
    }
    AddNode("surface", nullptr, mScene->GetSrcObject<KNyxNurbsSurface>());
    KNyxNode* held = AddNode("held"); // by limits that move with its place
    // When the offset of 7 goes into the translation, the active limits have to move by as much,
    // or they would hold the node away from its place.
    held->SetRotationOffset(KNyxNode::eSourceSet, {7, 0, 0});
    KNyxLimits& limits = held->GetLimits().mTranslationLimits;
    limits.SetLimitMinActive(true, true, true);
    limits.SetLimitMaxActive(true, true, true);
    held->GetLimits().SetTranslationLimitActive(true);
    held->UpdatePropertiesFromPivotsAndLimits();
    const KDescription before = Describe(*mScene);
    mExportVersion = "NYX53_QZ55";
    // Baking may need meshes and clusters of its own, and the counts show whether they are gone
    // after the export.
    const int meshCount = KNyxMesh::ClassId.GetInstanceRef(),
              clusterCount = KNyxCluster::ClassId.GetInstanceRef();
    Export(mScene);
    // The scene is described before and after, so a pivot, point or key that baking left changed
    // in memory shows up here.
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
    EXPECT_EQ(KNyxMesh::ClassId.GetInstanceRef(), meshCount);
    EXPECT_EQ(KNyxCluster::ClassId.GetInstanceRef(), clusterCount);

    KNyxScene* scene = Import();
    KNyxNode* read = scene->FindNodeByName("face");
    EXPECT_LT(read->GetGlobalFromDefaultTake().GetT().Distance(face->GetGlobalFromDefaultTake().GetT()),
              1e-9);
    EXPECT_NEAR(read->GetMesh()->GetControlPoints()[0][2], face->GetMesh()->GetControlPoints()[0][2] + 5,
                1e-9);
    // The current take has to be set before the place is asked for, as the result depends on it.
    // Both scenes are asked at the same time.
    auto getPlace = [](KNyxScene* in) {
        in->SetCurrentTake("jump");
        return in->FindNodeByName("jumper")->GetGlobalFromCurrentTake(KTime(1000)).GetT();
    };
    EXPECT_LT(getPlace(scene).Distance(getPlace(mScene)), 1e-5);
    // A nurbs surface comes back from this layout as the older nurb class.
    EXPECT_TRUE(scene->FindNodeByName("surface")->GetNurb());
    EXPECT_EQ(scene->FindNodeByName("held")->GetGlobalFromDefaultTake().GetT(), KNyxVector4(7, 0, 0));
}

TEST_P(Nyx5, BakedPivotsLeaveInstancesWhereTheyAre)
{
    KNyxNode* door = AddNode("door");
    door->LclRotation.Set({0, 0, 90});
    door->RotationPivot.Set({5, 0, 0});
    // Here the properties were set first, so the copying goes the other way than in the test
    // above.
    door->UpdatePivotsAndLimitsFromProperties();
    // The copy is an instance that takes its values from the door. Values baked on the door must
    // not reach the copy and then be baked a second time.
    KNyxNode* copy = door->TypedClone(mScene, KNyxObject::eCloneInstance);
    copy->SetName("copy");
    mScene->GetRootNode()->AddChild(copy);
    for (KNyxNode* node : {door, copy}) {
        node->SetNodeAttribute(KNyxMesh::Create(mScene, ""));
        node->GetMesh()->InitControlPoints(1);
    }
    const KDescription before = Describe(*mScene);
    mExportVersion = "NYX53_QZ55";
    Export(mScene);
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");

    KNyxScene* scene = Import();
    for (const char* name : {"door", "copy"}) {
        KNyxNode* read = scene->FindNodeByName(name);
        ASSERT_TRUE(read->GetMesh()) << name;
        const KNyxVector4 point =
            read->GetGlobalFromDefaultTake().MultT(read->GetMesh()->GetControlPoints()[0]);
        // Turning the point (0, 0, 0) by 90 degrees about the pivot (5, 0, 0) takes its distance
        // (-5, 0, 0) to (0, -5, 0), which gives (5, -5, 0).
        EXPECT_LT(point.Distance({5, -5, 0}), 1e-6) << name;
    }
}

TEST_P(Nyx5, BakedPivotsKeepEachFrameOfTheScene)
{
    // One frame at 25 per second, which matches the time mode set on the next line; the two must
    // agree for the keys to fall on frames.
    const KTime frame = KTime::kTicksPerSecond / 25;
    mScene->GetGlobalTimeSettings().SetTimeMode(KTime::ePal);
    mScene->CreateTake("punch");
    // The curve below is made without naming a take, so the current take has to be set first.
    mScene->SetCurrentTake("punch");
    KNyxNode* arm = AddNode("arm");
    arm->SetRotationPivot(KNyxNode::eSourceSet, {0, 60, 0});
    KFCurve& curve = *arm->LclRotation.GetKFCurveNode(true)->Get(2)->FCurveGet();
    // Keys stand two frames apart, so frames 12 and 14 lie between them. At 45 degrees the pivot
    // (0, 60, 0) puts the arm at about (42.4, 17.6, 0), while a straight line from (0, 0, 0) to
    // (60, 60, 0) would give (30, 30, 0). Baking the keyed frames alone would therefore miss the
    // path.
    for (auto [at, angle] : {std::pair(11, 0.f), {13, 90.f}, {15, 0.f}})
        curve.KeySet(curve.KeyGetCount(), frame * at, angle, eInterpolationLinear);
    mExportVersion = "NYX53_QZ55";
    Export(mScene);
    KNyxScene* read = Import();
    read->SetCurrentTake("punch");
    // Compares the arm's place in both scenes at every frame from the first key to the last,
    // including those without a key.
    for (int i = 11; i <= 15; ++i)
        EXPECT_LT(read->FindNodeByName("arm")->GetGlobalFromCurrentTake(frame * i).GetT().Distance(
                      arm->GetGlobalFromCurrentTake(frame * i).GetT()),
                  1e-3)
            << i;
}
