/*
 * Builds small scenes, saves them in the NYX 6 form and reads them back, checking that names,
 * instances, shared objects, textures, keys and constraints survive. The helpers fill the current
 * scene, the fixture's Export and Import go through one path, and ThereAndBack gives the scene
 * that was read. Other tests write the file by hand, to pin down how the reader takes foreign,
 * truncated or absurd text. Format, target version and current scene are fixture state: a test
 * that assigns them changes every later save, and pointers taken from an earlier scene must be
 * fetched again.
 */
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/nyxsdk.h"
#include "tests/manager/plugin_library.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <fstream>
#include <sstream>

namespace fs = std::filesystem;
using KVector = nyxVectorTemplate3<double>;

class Nyx6 : public Nyx7Test
{
protected:
    // Nodes are appended to the root, so child indices follow the order of the calls, which
    // several tests rely on. The node lands in whatever scene mScene points to at that moment.
    KNyxNode* AddNode(const char* name, KNyxNodeAttribute* attribute = nullptr)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        mScene->GetRootNode()->AddChild(node);
        node->SetNodeAttribute(attribute);
        return node;
    }

    /// Two triangles with one material.
    KNyxMesh* MakeMesh(const char* name)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, name);
        mesh->InitControlPoints(4);
        // The complement of an index marks the last corner of a polygon: ~2 is -3 and ~3 is -4, so
        // this makes the triangles 0,1,2 and 2,1,3, which share the edge from 1 to 2. The
        // positions of the four points are not set.
        mesh->SetPolygons(std::vector{0, 1, ~2, 2, 1, ~3});
        auto* materials = KNyxLayerElementMaterial::Create(mesh, "");
        materials->SetMappingMode(KNyxLayerElement::eAllSame);
        materials->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
        materials->GetIndexArray().Add(0);
        // CreateLayer returns the index of the layer it makes, so the element goes into layer 0
        // whether or not the mesh already had one.
        mesh->GetLayer(mesh->GetLayerCount() > 0 ? 0 : mesh->CreateLayer())->SetMaterials(materials);
        return mesh;
    }

    static std::string ReadFile(const std::string& path)
    {
        // The temporary ifstream lives until the end of the whole expression, so its buffer is
        // still valid while it is copied. Binary mode keeps the bytes as they are on disk, which
        // the comparison of whole files needs. A file that can't be opened gives an empty string.
        return (std::ostringstream() << std::ifstream(path, std::ios::binary).rdbuf()).str();
    }

    /// A file as another program may have written it. Each of these types is defined.
    KNyxScene* ImportText(const std::string& objects, const std::string& connections = "")
    {
        // Both arguments go into their sections unaltered, so the caller answers for balanced
        // braces. The file replaces whatever an earlier export left at the same path.
        std::ofstream file(mPath);
        file << "; NYX 6.1.0 project file\nNYXHeaderExtension: { NYXVersion: 6100 }\nDefinitions: {\n";
        for (const char* type :
             {"Model", "Material", "Texture", "Pose", "Deformer", "Document", "Geometry", "Constraint"})
            file << "ObjectType: \"" << type << "\"\n";
        file << "}\nObjects: {\n"
             << objects << "\n}\nConnections: {\n"
             << connections << "\n}\n"
             << std::flush;
        // The stream is still open while Import runs, as it is destroyed only after the return
        // value is made. The flush above is what puts the text within the reader's reach.
        return Import();
    }
};
// Each test of this suite runs once for every entry of kNyx6Formats.
INSTANTIATE_TEST_SUITE_P(Forms, Nyx6, testing::ValuesIn(kNyx6Formats));
// An instantiation applies to all tests of the suite it names, so a class of its own is what lets
// these tests run for the value 1 alone. They look into the file as text or write it by hand.
class Nyx6Text : public Nyx6
{};
INSTANTIATE_TEST_SUITE_P(Form, Nyx6Text, testing::Values(1));
// Tests here run with the value 0 alone. Where one needs another form, it changes mFormat itself.
class Nyx6Once : public Nyx6
{};
INSTANTIATE_TEST_SUITE_P(Binary, Nyx6Once, testing::Values(0));

TEST_P(Nyx6, BringsBackEveryName)
{
    // Objects are told apart in the file by type and name, so equal names need a suffix there that
    // reading takes off again. The list holds duplicates, empty names, names that already end like
    // such a suffix, the name under which the root is written, and one with the separator between
    // type and name.
    const char* names[] = {"Chair", "Chair", "Chair(2)", "Chair_ncl1_1", "Chair_ncl2_lu1", "_ncl1_1",
                           "Scene", "",      "",         "a::b"};
    for (const char* name : names) {
        // Each name is given to a node, its light and a generic object, so it collides across
        // types as well as among the nodes.
        KNyxNode* node = AddNode(name, KNyxLight::Create(mScene, name));
        node->ConnectSrcObject(KNyxGenericNode::Create(mScene, name));
    }
    KNyxNode* root = ThereAndBack()->GetRootNode();
    ASSERT_EQ(root->GetChildCount(), int(std::size(names)));
    // Children are matched by position, since a search by name can't tell the duplicates apart.
    for (int i = 0; const char* name : names) {
        KNyxNode* node = root->GetChild(i++);
        EXPECT_STREQ(node->GetName(), name);
        EXPECT_STREQ(node->GetLight()->GetName(), name);
        ASSERT_EQ(node->GetSrcObjectCount<KNyxGenericNode>(), 1);
        EXPECT_STREQ(node->GetSrcObject<KNyxGenericNode>()->GetName(), name);
    }
}

TEST_P(Nyx6Once, SharedCurvesReachVersion7)
{
    auto* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, "walk"), "base");
    for (int i = 1; i <= 2; ++i) {
        KNyxNode* node = AddNode(KString(i).Buffer());
        node->LclTranslation.Set({0, double(i), 0});
        // The first node makes the curve node and a key of 7 on X; the second is connected to that
        // same curve node. Their unanimated Y values, 1 and 2, differ, to show that sharing the
        // curves doesn't merge the properties.
        if (i == 1)
            node->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true)->KeySet(0, KTime(), 7);
        else
            node->LclTranslation.ConnectSrcObject(layer->GetSrcObject<KNyxAnimCurveNode>());
    }
    mScene = ThereAndBack();
    // The second trip starts from what the first one read, so an error in the sharing after the
    // first import would be carried into the other format and show below.
    mFormat = 3;
    mScene = ThereAndBack();
    // The layer must come from the scene just read, as the earlier pointer belongs to the scene
    // that was built by hand.
    layer = mScene->GetSrcObject<KNyxAnimStack>()->GetSrcObject<KNyxAnimLayer>();
    for (int i = 1; i <= 2; ++i) {
        KVectorProperty& translation = mScene->GetRootNode()->GetChild(i - 1)->LclTranslation;
        const auto* curve = translation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X");
        EXPECT_TRUE(curve && curve->KeyGetValue(0) == 7);
        EXPECT_EQ(translation.Get()[1], i);
    }
}

TEST_P(Nyx6, KeepsAllAttributesOfANodeAndSharesThem)
{
    KNyxLight* light = KNyxLight::Create(mScene, "");
    light->Color.Set({1, 0, 0});
    // The lamp gets two attributes, a camera and an unnamed light. Index 1 makes the light the
    // default one, and that choice must come back too.
    KNyxNode* lamp = AddNode("lamp", KNyxCamera::Create(mScene, "lens"));
    lamp->AddNodeAttribute(light);
    lamp->SetDefaultNodeAttributeIndex(1);
    // The node has a Color of its own, green, beside the red one of its light. Both must return to
    // their own owner although the names are equal.
    KNyxProperty::Create(lamp, "Color", DTColor3).Set(KVector(0, 1, 0));
    // One mesh hangs under two nodes that differ in their materials. It must come back as a single
    // mesh, with each node keeping its own material.
    KNyxMesh* mesh = MakeMesh("shared");
    for (const char* name : {"red", "blue"})
        AddNode(name, mesh)->AddMaterial(KNyxSurfacePhong::Create(mScene, name));
    AddNode("bare");

    // The second save starts from the result of the first, so whatever reading adds or renames
    // must itself survive a save.
    for (int save = 0; save < 2; ++save)
        mScene = ThereAndBack();
    lamp = mScene->FindNodeByName("lamp");
    ASSERT_TRUE(lamp->GetNodeAttributeCount() == 2 && lamp->GetNodeAttribute() == lamp->GetLight());
    // The light had no name, and comes back with that of its node.
    EXPECT_STREQ(lamp->GetLight()->GetName(), "lamp");
    EXPECT_EQ(lamp->GetLight()->Color.Get(), KVector(1, 0, 0));
    EXPECT_EQ(lamp->FindProperty("Color").Get<KVector>(), KVector(0, 1, 0));
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxMesh>(), 1);
    for (const char* name : {"red", "blue"}) {
        KNyxNode* node = mScene->FindNodeByName(name);
        ASSERT_TRUE(node->GetMesh() && node->GetMaterialCount() == 1);
        EXPECT_STREQ(node->GetMaterial(0)->GetName(), name);
    }
    // A node without an attribute comes back with a null attribute instead of none.
    EXPECT_TRUE(KNyxCast<KNyxNull>(mScene->FindNodeByName("bare")->GetNodeAttribute()));
}

TEST_P(Nyx6Once, GivesInstancesTheirValuesWhereverTheirOriginalsStand)
{
    // These two are added ahead of the node that holds an original, so a reader that goes through
    // the nodes in order meets the instance first.
    KNyxNode *late = AddNode("late"), *plain = AddNode("plain");
    // The light called "alone" is never put on a node, so its value of 9 can reach "plain" only if
    // the original itself or its values are saved.
    KNyxLight *inside = KNyxLight::Create(mScene, "inside"), *alone = KNyxLight::Create(mScene, "alone");
    inside->Intensity.Set(7);
    alone->Intensity.Set(9);
    late->SetNodeAttribute(inside->TypedClone(mScene));
    plain->SetNodeAttribute(alone->TypedClone(mScene));
    KNyxProperty::Create(late, "Intensity", DTDouble).Set(1.0); // not that of its light
    AddNode("first", inside);
    // It must wait for its light, and its own instance does not wait for it.
    KNyxNode* deep = AddNode("deep", late->GetLight()->TypedClone(mScene));
    // The light of this node refers to that of "late", which refers to "inside", so the intensity
    // of 7 expected below comes through two steps of reference.
    deep->LclScaling.Set({2, 2, 2});
    // The copy sets no scaling of its own and isn't put below the root. It is therefore looked up
    // among the objects of the scene, and its 2 must come from "deep".
    deep->TypedClone(mScene)->SetName("copy");

    KNyxScene* scene = ThereAndBack();
    EXPECT_EQ(scene->FindNodeByName("late")->GetLight()->GetReferenceTo(),
              scene->FindNodeByName("first")->GetLight());
    EXPECT_EQ(scene->FindNodeByName("deep")->GetLight()->Intensity.Get(), 7);
    EXPECT_EQ(scene->FindNodeByName("plain")->GetLight()->Intensity.Get(), 9);
    EXPECT_EQ(KNyxCast<KNyxNode>(scene->FindSrcObject(KNyxNode::ClassId, "copy"))->LclScaling.Get()[0], 2);
}

TEST_P(Nyx6Once, TellsTheGroupsOfANodeFromThoseOfItsAttribute)
{
    // Both owners get the same path, review|score, with different values: 1 on the camera and 2 on
    // the node. Were the two sets of properties merged, one value would replace the other.
    auto addGroup = [](KNyxObject* object, double value) {
        const KNyxProperty group = KNyxProperty::Create(object, "review", DTCompound);
        KNyxProperty::Create(group, "score", DTDouble).Set(value);
    };
    KNyxCamera* camera = KNyxCamera::Create(mScene, "camera");
    addGroup(camera, 1);
    AddNode("first", camera);
    // The attribute here is an instance, so its score of 1 must come from the original camera,
    // while the node's score of 2 is its own.
    addGroup(AddNode("eye", camera->TypedClone(mScene)), 2);
    const KNyxNode* eye = ThereAndBack()->FindNodeByName("eye");
    EXPECT_EQ(eye->GetCamera()->FindPropertyHierarchical("review|score").Get<double>(), 1);
    EXPECT_EQ(eye->FindPropertyHierarchical("review|score").Get<double>(), 2);
}

TEST_P(Nyx6Once, TellsWhatAHostHasGivenANodeFromWhatItsAttributeHas)
{
    KNyxNode* group = KNyxNode::Create(mScene, "group"); // readers give it a null
    mScene->GetRootNode()->AddChild(group);
    for (KNyxNode* node : {group, AddNode("bone", KNyxSkeleton::Create(mScene, "bone"))}) {
        // The green part is 0 here, but 0.8 in the untouched Color of the attribute, so the checks
        // below can tell which of the two was read.
        KNyxProperty::Create(node, "Color", DTColor3).Set(nyxVectorTemplate3<double>(1, 0, 0));
        KNyxProperty size = KNyxProperty::Create(node, "Size", DTEnum);
        // The enum's labels are part of what must survive, not just the chosen index: entry 1 has
        // to be "large" again.
        size.AddEnumValue("small");
        size.AddEnumValue("large");
        size.Set(1);
    }
    const KNyxScene* scene = ThereAndBack();
    for (const char* name : {"group", "bone"}) {
        const KNyxNode* node = scene->FindNodeByName(name);
        EXPECT_EQ(node->FindProperty("Color").Get<nyxVectorTemplate3<double>>()[1], 0) << name;
        EXPECT_STREQ(node->FindProperty("Size").GetEnumValue(1), "large") << name;
        EXPECT_EQ(node->GetNodeAttribute()->Color.Get()[1], 0.8) << name;
    }
}

TEST_P(Nyx6Once, GivesAnInstanceOfASkinnedMeshOneSkin)
{
    KNyxMesh* body = MakeMesh("body");
    auto* skin = KNyxSkin::Create(mScene, "skin");
    auto* cluster = KNyxCluster::Create(mScene, "cluster");
    cluster->SetLink(AddNode("bone"));
    skin->AddCluster(cluster);
    body->AddDeformer(skin);
    AddNode("body", body);
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    KNyxNode* node = KNyxNode::Create(other, "twin");
    other->GetRootNode()->AddChild(node);
    // The instance lives in the other scene, while the original, its skin and its bone stay in the
    // first. Only the other scene is exported, so the saved skin has to be found across that
    // border.
    node->SetNodeAttribute(body->TypedClone(other));
    Export(other);
    KNyxScene* scene = Import();
    ASSERT_TRUE(scene->FindNodeByName("twin")->GetMesh());
    EXPECT_EQ(scene->FindNodeByName("twin")->GetMesh()->GetDeformerCount(), 1);
    // A single cluster shows that the skin wasn't saved once for the original and once more for
    // the instance.
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxCluster>(), 1);
}

TEST_P(Nyx6Once, KeepsTexturesByPolygonOutsideAScene)
{
    KNyxMesh* mesh = MakeMesh("wall");
    KNyxNode* node = AddNode("wall", mesh);
    auto* textures = KNyxLayerElementTexture::Create(mesh, "");
    textures->SetMappingMode(KNyxLayerElement::eByPolygon);
    textures->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    // The direct array holds textures "0" and "1" and the indices run 1, 0. Polygon 0 thus shows
    // "1" and polygon 1 shows "0", so a reader that ignored the indices would be caught.
    for (int i = 0; i < 2; ++i) {
        textures->GetDirectArray().Add(KNyxTexture::Create(mScene, KString(i)));
        node->ConnectSrcObject(textures->GetDirectArray().GetAt(i));
        textures->GetIndexArray().Add(1 - i);
    }
    mesh->GetLayer(0)->SetTextures(KNyxLayerElement::eDiffuseTextures, textures);
    mFormat = kNyx7Formats[0];
    Export(mScene);
    // Each pass reads the file that the previous export left and then overwrites it, first in the
    // version 7 form and then in the version 6 form. Everything passes through a plain document
    // without being read into a scene in between.
    for (int format : {kNyx7Formats[0], kNyx6Formats[0]}) {
        // As asset tools do.
        KNyxDocument* document = KNyxDocument::Create(mManager, "tool");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(document));
        // The format is switched after the import, so it affects only the export that follows.
        mFormat = format;
        Export(document);
    }
    const KNyxDocument* document = Import();
    mesh = document->GetSrcObject<KNyxMesh>();
    ASSERT_TRUE(mesh);
    // The node was given no material, so the textures must come back by way of materials: polygon,
    // material index, material, DiffuseColor, texture. The expected name is 1 - i, as the indices
    // were reversed.
    for (int i = 0; i < 2; ++i) {
        const KNyxSurfaceMaterial* material =
            mesh->GetNode()->GetMaterial(mesh->GetLayer(0)->GetMaterials()->GetIndexArray().GetAt(i));
        const auto* texture = material->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>();
        EXPECT_STREQ(texture ? texture->GetName() : "none", KString(1 - i));
    }
}

TEST_P(Nyx6Once, KeepsATextureOverItself)
{
    auto* layered = KNyxLayeredTexture::Create(mScene, "layers");
    auto* grain = KNyxTexture::Create(mScene, "grain");
    // The same texture is connected twice on purpose. Both connections count as layers, so
    // removing duplicates would lose one.
    for (int i = 0; i < 2; ++i)
        layered->ConnectSrcObject(grain);
    for (int format : {kNyx6Formats[0], kNyx7Formats[0]}) {
        mFormat = format;
        // The result replaces the scene, so the second format is fed with what the first one read.
        mScene = ThereAndBack();
        layered = mScene->GetSrcObject<KNyxLayeredTexture>();
        EXPECT_TRUE(layered && layered->GetSrcObjectCount<KNyxTexture>() == 2) << format;
    }
}

TEST_P(Nyx6Once, KeepsTheAttributeOfAnInstanceOfANode)
{
    KNyxNode* copy = AddNode("first", KNyxNurbsCurve::Create(mScene, "line"))->TypedClone(mScene);
    copy->SetName("copy");
    // The copy is an instance of a node with a curve, but has an attribute of its own in place of
    // the inherited one.
    copy->SetNodeAttribute(KNyxNurbsCurve::Create(mScene, "arc"));
    mScene->GetRootNode()->AddChild(copy);
    // The scene isn't replaced here, so both formats start from the same hand-built one.
    for (int format : {kNyx6Formats[0], kNyx7Formats[0]}) {
        mFormat = format;
        EXPECT_TRUE(ThereAndBack()->FindNodeByName("copy")->GetNodeAttribute()) << format;
    }
}

TEST_P(Nyx6Once, KeepsTexturesAndSetsOfMaterialsForOlderTargets)
{
    mExportVersion = "NYX201000";
    KNyxMesh* shared = MakeMesh("shared");
    KNyxCollection* set = KNyxCollection::Create(mScene, "set");
    for (KString name : {"brick", "wood", "plain", "alone"}) {
        KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, name);
        // One material stays without a texture, so the mesh shared by three nodes meets a texture
        // on some and none on another.
        if (name != "plain")
            material->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(mScene, name));
        // "alone" gets a separate mesh, which covers the case of a mesh with a single user beside
        // the shared one.
        AddNode(name, name == "alone" ? MakeMesh("") : shared)->AddMaterial(material);
        set->ConnectSrcObject(material);
        material->AddImplementation(KNyxImplementation::Create(mScene, "shader"));
    }
    KNyxScene* scene = ThereAndBack();
    for (KString name : {"brick", "wood", "plain", "alone"}) {
        KNyxSurfaceMaterial* material = scene->FindNodeByName(name)->GetMaterial(0);
        const auto* texture = material->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>();
        // A missing texture is reported as "plain", the name of the one material that has none.
        // One comparison thus catches a lost texture as well as one that was added or swapped.
        EXPECT_STREQ(texture ? texture->GetName() : "plain", name);
        EXPECT_EQ(material->GetImplementationCount(), 1);
        // The set must hold the very material that the node shows, not a copy of it.
        EXPECT_TRUE(scene->FindSrcObject(KNyxCollection::ClassId, "set")->IsConnectedSrcObject(material))
            << name;
    }
}

TEST_P(Nyx6Once, KeepsTheKeysOfEachProperty)
{
    KNyxAnimLayer* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, "walk"), "base");
    // A null channel name stands for the property's own channel. The key goes in at time zero, and
    // KeyInsert tells the index under which its value is then set.
    auto addKey = [&](KNyxProperty property, float value) {
        property.ModifyFlag(eFlagAnimatable, true);
        auto* curve = property.GetCurve<KNyxAnimCurveKFCurve>(layer, nullptr, true);
        curve->KeySetValue(curve->KeyInsert(0), value);
    };
    KNyxNode* node = AddNode("old");
    KNyxConstraintPosition* constraint = KNyxConstraintPosition::Create(mScene, "follow");
    constraint->AddConstraintSource(node, 30);
    // The weight of a source is a property named after it, here old.Weight. The node is renamed
    // after the key is set, so the link must follow the node and not the text: the check looks for
    // new.Weight.
    addKey(constraint->FindProperty("old.Weight"), 5);
    node->SetName("new");
    // Channels go by names, which these two share.
    for (float value = 1; const char* group : {"left", "right"})
        addKey(KNyxProperty::Create(KNyxProperty::Create(node, group, DTCompound), "bend", DTDouble),
               value++);
    // So do these with a property of the light and with a group.
    node->SetNodeAttribute(KNyxLight::Create(mScene, ""));
    // This goes on with 3 for right|Intensity and 4 for right|left. The same order is used when
    // the keys are compared, so a path added here has to be added there.
    for (float value = 3; const char* name : {"Intensity", "left"})
        addKey(KNyxProperty::Create(node->FindProperty("right"), name, DTDouble), value++);
    // This node sits in a document within the scene, so its key tests that animation reaches
    // beyond the scene's direct members.
    addKey(KNyxNode::Create(KNyxDocument::Create(mScene, "props"), "lamp")->Visibility, 7);
    // A file with the name of the animation stack already lies in the folder when the scene is
    // saved. The keys must come back regardless.
    std::ofstream(mFolder / "walk.tak") << "Comments: \"of an earlier save\"\n";

    mScene = ThereAndBack();
    mFormat = kNyx7Formats[0];
    auto* props = mScene->GetSrcObject<KNyxDocument>();
    // The curve node is moved into the nested document, so the next save meets animation that
    // isn't owned by the scene.
    props->GetSrcObject<KNyxNode>()->Visibility.GetSrcObject<KNyxAnimCurveNode>()->SetDocument(props);
    const int memberCount = mScene->GetMemberCount() + props->GetMemberCount();
    KNyxScene* scene = ThereAndBack();
    // The sum over both documents must be as before, so an export may neither leave helper objects
    // behind nor drop any. It is taken after the move, which shifts a member from one to the
    // other.
    EXPECT_EQ(mScene->GetMemberCount() + props->GetMemberCount(), memberCount);
    // A missing curve gives 0, which no check expects, so it fails the comparison instead of
    // crashing. The last argument keeps GetCurve from making the curve it looks for.
    auto getKey = [&](KNyxProperty property) {
        auto* curve =
            property.GetCurve<KNyxAnimCurveKFCurve>(scene->GetSrcObject<KNyxAnimLayer>(), nullptr, false);
        return curve ? curve->KeyGetValue(0) : 0;
    };
    EXPECT_EQ(getKey(scene->GetSrcObject<KNyxConstraint>()->FindProperty("new.Weight")), 5);
    for (float value = 1; const char* path : {"left|bend", "right|bend", "right|Intensity", "right|left"})
        EXPECT_EQ(getKey(scene->FindNodeByName("new")->FindPropertyHierarchical(path)), value++) << path;
    EXPECT_EQ(getKey(scene->GetSrcObject<KNyxDocument>()->GetSrcObject<KNyxNode>()->Visibility), 7);
}

TEST_P(Nyx6Text, WritesWhatTheTargetKnows)
{
    KNyxMesh* mesh = MakeMesh("");
    auto* smoothing = KNyxLayerElementSmoothing::Create(mesh, "");
    smoothing->SetMappingMode(KNyxLayerElement::eByPolygon);
    // Polygon 0 is in group 1 and polygon 1 in group 2, which gives "Smoothing: 1,2" wherever the
    // target takes smoothing by polygon.
    for (int groups : {1, 2})
        smoothing->GetDirectArray().Add(groups);
    mesh->GetLayer(0)->SetSmoothing(smoothing);
    KNyxNode* node = AddNode("wall", mesh);
    KNyxProperty::Create(node, "short", DTShort);
    KNyxProperty::Create(node, "blob", DTBlob);
    KNyxProperty::Create(node, "group", DTCompound);
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "paint");
    material->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(mScene, "bricks"));
    node->AddMaterial(material);

    const char* texts[] = {
        "\"short\"",      "\"blob\"", "\"group\"",        "TextureId: 0", "\"OP\", \"Texture::bricks\"",
        "Smoothing: 1,2", "Edges:",   "PropertyTemplate", "Properties60"};
    // Digit n tells whether text n occurs in the file. For NYX200900, 011101001 means no "short",
    // but "blob", "group", TextureId and smoothing by polygon, no OP connection, no edges, no
    // templates, and Properties60. A new text needs a digit at the same place in every case.
    const std::pair<const char*, const char*> cases[] = {
        {"", "111011001"},          {"NYX201000", "111101001"},  {"NYX200900", "011101001"},
        {"NYX200611", "000100101"}, {"NYX60_QZ60", "000100101"}, {"NYX200900v7", "111011010"}};
    for (auto [version, expected] : cases) {
        // The assignment inside the macro is what selects the target version; taking the trace
        // away would take that away too.
        SCOPED_TRACE(mExportVersion = version);
        KNyxNode* read = ThereAndBack()->FindNodeByName("wall");
        std::string found;
        // The file is read once, before the loop over the texts, and after ThereAndBack has
        // written it for this version.
        for (const std::string file = ReadFile(mPath); const char* text : texts)
            found += file.find(text) != file.npos ? '1' : '0';
        EXPECT_EQ(found, expected);
        EXPECT_TRUE(read->GetMaterial(0)->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>());
        const auto& values = read->GetMesh()->GetLayer(0)->GetSmoothing()->GetDirectArray();
        // Where edges are written, smoothing is stored for each edge: two triangles sharing one
        // have 3 + 3 - 1 = 5. Otherwise the two values by polygon remain.
        EXPECT_EQ(values.GetCount(), expected[6] == '1' ? 5 : 2);
        // Edges and texture elements made for an older target must not stay in the source mesh.
        // All cases export the same scene, so leftovers would spoil the later ones.
        EXPECT_TRUE(mesh->GetMeshEdgeCount() == 0 && !mesh->GetLayer(0)->GetDiffuseTextures());
    }
}

TEST_P(Nyx6Text, HasItsSectionsInOrder)
{
    KNyxNode* node = AddNode("wall", MakeMesh(""));
    // The skin has no name, and is expected in the file under one made from its node, "Skin wall".
    node->GetMesh()->AddDeformer(KNyxSkin::Create(mScene, ""));
    KNyxNode::Create(KNyxDocument::Create(mScene, "props"), "lamp");
    node->GetMesh()->GetLayer(0)->SetUVs(KNyxLayerElementUV::Create(node->GetMesh(), ""),
                                         KNyxLayerElement::eNormalMapTextures);
    Export(mScene);
    const std::string file = ReadFile(mPath);
    // Equal results from both ends of the file mean that the entry is there exactly once.
    const char* entry = "Type: \"LayerElementNormalMapUV\"";
    EXPECT_TRUE(file.find(entry) != file.npos && file.find(entry) == file.rfind(entry));
    // Each search starts where the previous text was found, which is what turns a list of searches
    // into a check of order. After a miss the place stays, so the later texts are still judged.
    size_t place = 0;
    for (const char* text :
         {"; NYX 6.1.0", "\nDocument:  {\n    Name: \"scene\"",
          "\nReferences:", "ObjectType: \"Model\" {\n        Count: 2",
          "\nObjects:", "Model: \"Model::wall\", \"Mesh\" {\n        Version: 232\n        Properties60:",
          "Property: \"Lcl Translation\", \"Lcl Translation\", \"A+\",0,0,0",
          "Property: \"Color\", \"ColorRGB\", \"N\",0.8,0.8,0.8", "PolygonVertexIndex: 0,1,-3,2,1,-4\n",
          "NodeAttributeName: \"Geometry::wall_ncl1_1\"", "SceneInfo: \"SceneInfo::GlobalInfo\"",
          "GlobalSettings:  {", "Connect: \"OO\", \"Model::wall\", \"Model::Scene\"",
          "Connect: \"OO\", \"Deformer::Skin wall\", \"Model::wall\"",
          "Connect: \"OD\", \"Model::props::lamp\"", "\nTakes:", "\nVersion5:"}) {
        const size_t found = file.find(text, place);
        EXPECT_NE(found, file.npos) << text;
        place = found != file.npos ? found : place;
    }
}

TEST_P(Nyx6Text, ReadsWhatOtherProgramsWrite)
{
    // The text is irregular on purpose: empty subtypes, a surplus number, a name used twice, a
    // tangent element that its layer doesn't list, and a connection from a model that doesn't
    // exist. Reading must still succeed.
    KNyxScene* scene = ImportText(R"x(
        Model: "Model::Chair(2)", "" {
            Properties60: {
                Property: "Color", "ColorRGB", "", 0,0,1
            }
            Vertices: 0,0,0, 1,0,0, 0,1,0, 9
            PolygonVertexIndex: 0,1,-3
            LayerElementMaterial: 0 {
                MappingInformationType: "AllSame"
                ReferenceInformationType: "Index"
                Materials: 0
            }
            LayerElementTangent: 0 {
                Tangents: 1,0,0
            }
            Layer: 0 {
                LayerElement: {
                    Type: "LayerElementMaterial"
                }
            }
            Link: "bone" {
                Indexes: 2
                Weights: 0.5
            }
        }
        Model: "Model::bone", "LimbNode" {
            Size: 0.5
        }
        Model: "Model::bone", "Null" {
        }
        Model: "Model::eye", "Camera" {
        }
        Model: "Model::Producer Top", "Camera" {
            Properties60: {
                Property: "Position", "Vector", "N", 1,1,1
            }
            Position: 0,77,0
        }
        Material: "Material::old_ncl1_3", "" {
            Version: 101
            Properties60: {
                Property: "Opacity", "double", "", 0.25
            }
        }
        Texture: "Texture::sky", "" {
            FileName: "/a/../sky.png"
        }
        Pose: "Pose::rest", "RestPose" {
            NbPoseNodes: 1
            PoseNode: {
                Node: "Model::Scene"
            }
        })x",
                                  R"x(
        Connect: "OO", "Model::Chair(2)", "Model::Scene"
        Connect: "OO", "Model::bone", "Model::Scene"
        Connect: "OO", "Model::eye", "Model::Scene"
        Connect: "OO", "Material::old_ncl1_3", "Model::Chair(2)"
        Connect: "OP", "Texture::sky", "Model::eye", "Background Texture"
        Connect: "OO", "Model::nobody", "Model::Scene")x");
    ASSERT_TRUE(mIsRead) << mError;
    // The three are the chair, one bone and the eye. The second bone and the unknown model add no
    // child.
    ASSERT_EQ(scene->GetRootNode()->GetChildCount(), 3);
    KNyxNode *chair = scene->GetRootNode()->GetChild(0), *bone = scene->GetRootNode()->GetChild(1);
    EXPECT_STREQ(chair->GetName(), "Chair");
    KNyxMesh* mesh = chair->GetMesh();
    // The model's subtype is empty, so the vertices are what make it a mesh. Ten numbers give
    // three points, and the leftover 9 is dropped.
    ASSERT_TRUE(mesh && mesh->GetControlPointsCount() == 3 && mesh->GetPolygonCount() == 1);
    // In the file the Color stands in the model's record, yet it belongs to the mesh and must not
    // appear on the node as well.
    EXPECT_TRUE(mesh->Color.Get() == KVector(0, 0, 1) && !chair->FindProperty("Color").IsValid());
    EXPECT_TRUE(mesh->GetLayer(0)->GetTangents());
    EXPECT_EQ(mesh->GetLayer(0)->GetMaterials()->GetReferenceMode(), KNyxLayerElement::eIndexToDirect);
    // The Link block names its bone by name alone. Of the two models so called, it is the one that
    // stands as a child of the root.
    EXPECT_EQ(mesh->GetSrcObject<KNyxSkin>()->GetCluster(0)->GetLink(), bone);
    // The size is scaled by 100 in reading, from 0.5 to 50.
    EXPECT_EQ(bone->GetSkeleton()->Size.Get(), 50);
    EXPECT_STREQ(chair->GetMaterial(0)->GetName(), "old");
    // The file gives opacity, which is turned into its opposite: 1 - 0.25 = 0.75.
    EXPECT_EQ(KNyxCast<KNyxSurfacePhong>(chair->GetMaterial(0))->GetTransparencyFactor().Get(), 0.75);
    const auto* sky =
        scene->FindNodeByName("eye")->GetCamera()->BackgroundTexture.GetSrcObject<KNyxTexture>();
    ASSERT_TRUE(sky);
    // The step up cancels the folder before it, so /a/../sky.png becomes /sky.png.
    EXPECT_STREQ(sky->GetFileName(), "/sky.png");
    EXPECT_EQ(scene->GetPose(0)->GetNode(0), scene->GetRootNode());
    // The position is given twice. The separate Position line, with 77, wins over the property,
    // which says 1.
    EXPECT_EQ(scene->GetGlobalCameraSettings().GetCameraProducerTop()->Position.Get()[1], 77);
}

TEST_P(Nyx6Text, ShowsTheTextureOfANodeWhereAnElementTellsNone)
{
    std::ofstream(mFolder / "bricks.png") << "red";
    // The mesh has a texture element with an empty TextureId, while the texture is connected to
    // the node itself. The node's texture has to stand in for the one the element doesn't tell.
    mScene = ImportText(R"x(
        Model: "Model::wall", "Mesh" {
            Vertices: 0,0,0,1,0,0,0,1,0
            PolygonVertexIndex: 0,1,-3
            LayerElementTexture: 0 {
                MappingInformationType: "AllSame"
                ReferenceInformationType: "IndexToDirect"
                TextureId:
            }
            Layer: 0 {
                LayerElement: {
                    Type: "LayerElementTexture"
                }
            }
        }
        Texture: "Texture::bricks", "" {
            FileName: "bricks.png"
        })x",
                        R"x(
        Connect: "OO", "Model::wall", "Model::Scene"
        Connect: "OO", "Texture::bricks", "Model::wall")x");
    // The last entry is the file to search, as the OBJ export names textures in its companion .mtl
    // file and the other one in the exported file itself.
    for (auto [format, name, written] :
         {std::tuple(8, "wall.obj", "wall.mtl"), {9, "wall.dae", "wall.dae"}}) {
        mFormat = format;
        mPath = mFolder / name;
        Export(mScene);
        EXPECT_NE(ReadFile(mFolder / written).find("bricks.png"), std::string::npos) << name;
    }
}

TEST_P(Nyx6Text, GivesTheFirstSourceTheOldOffsetOfAParentConstraint)
{
    const KNyxScene* scene = ImportText(R"x(
        Model: "Model::hand", "" {
        }
        Constraint: "Constraint::hold", "Parent-Child" {
            Version: 101
            Offset: 1,2,3,4,5,6,0,0,0
            Properties60: {
                Property: "hand.Weight", "Number", "A+",30
            }
        })x",
                                        R"x(
        Connect: "OP", "Model::hand", "Constraint::hold", "Source (Parent)")x");
    auto* constraint = scene->GetSrcObject<KNyxConstraintParent>();
    ASSERT_TRUE(constraint && constraint->GetConstraintSourceCount() == 1);
    KNyxObject* hand = constraint->GetConstraintSource(0);
    // Of the nine numbers in Offset, the first three are the rotation and the next three the
    // translation. Both are kept per source, here for the only one.
    EXPECT_EQ(constraint->GetRotationOffset(hand), KNyxVector4(1, 2, 3));
    EXPECT_EQ(constraint->GetTranslationOffset(hand), KNyxVector4(4, 5, 6));
    EXPECT_EQ(constraint->GetSourceWeight(hand), 30);
}

TEST_P(Nyx6Text, TellsWhereAProgramsTextIsCutOff)
{
    const std::string material = "Definitions: {\nObjectType: \"Material\"\nObjectType: \"Model\"\n}\n"
                                 "Objects: {\nMaterial: \"Material::red\", \"\" {\nVersion: 102\n}\n}";
    const std::string model = "Objects: {\nModel: \"Model::a\", \"\" {\nVersion: 232\n}\n}\n";
    const std::string zeros(512, '\0');
    // Each pair is a text and whether it counts as whole. A final entry without a line end is
    // refused, as its value may have been cut, but a comment may end so. An open block is refused,
    // and so is a model with no Connections section after it. A long run of zeros may end the file
    // but not be followed by text, while a single zero may.
    const std::pair<std::string, bool> cases[] = {
        {material, true},
        {material + "\nRemark: 5\n", true},
        {material + "\nRemark: 5\n  ; the end", true},
        {material + "\nRemark: 5", false},
        {material + "\nTakes: {\n", false},
        {model, false},
        {model + "Connections: {\n}", true},
        {"Definitions: {\n}\n", false},
        {material + "\n}\n", false}, // a brace too many, or the begin of a block too few
        {material + "\n" + zeros, true},
        {material + "\n" + zeros + "Remark: 5\n", false},
        {material + "\n" + zeros[0] + "Remark: 5\n", true},
    };
    for (const auto& [sections, isWhole] : cases) {
        for (const char* version : {"6.1.0", "7.0.0"}) {
            // The temporary stream is closed at the end of this statement, so the file is complete
            // before Import. The sections are a std::string, so the zeros in them are written
            // instead of ending the text.
            std::ofstream(mPath) << "; NYX " << version
                                 << " project file\nCreationTime: \"2011-02-03 04:05:06:007\"\n"
                                 << sections;
            Import();
            EXPECT_EQ(mIsRead, isWhole) << version << "\n" << sections;
        }
    }
}

TEST_P(Nyx6Text, RefusesForeignTextsThatEndTooEarlyAlone)
{
    // These texts lack the CreationTime line of the test above. Here the surplus brace is forgiven
    // if just a comment follows, but not if another section does, since that would be lost.
    const std::string sections = "Objects: {\n}\nConnections: {\n}\n}\n"; // a brace too many
    for (const auto& [rest, isWhole] : {std::pair("; the end", true), {"}\nTakes: {\n}\n", false}}) {
        std::ofstream(mPath) << "; NYX 6.1.0 project file\n" << sections << rest;
        Import();
        EXPECT_EQ(mIsRead, isWhole) << rest;
    }
}

TEST_P(Nyx6Text, AnnouncesEachDocumentThatItLists)
{
    struct KHost : knyxevents::KNyxListener
    {
        void Count(const KNyxEventReferencedDocument*) { ++count; }
        int count = 0;
    } host;
    std::ofstream(mPath) << "; NYX 6.1.0 project file\nReferences: {\nFilePathUrl: \"woods.nyx\" {\n"
                            "DocumentPath: \"woods\"\n}\n}\n";
    // The scene is made here instead of by Import, because the listener has to be bound before
    // reading starts. One listed reference must give one event.
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    host.Bind(*scene, &KHost::Count);
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(scene));
    EXPECT_EQ(host.count, 1);
}

TEST_P(Nyx6Text, TakesNoHarmFromAbsurdRecords)
{
    // The connections put two documents into each other, one into itself and the root into a
    // document. The huge level count must be refused before memory is reserved for it.
    KNyxScene* scene = ImportText(R"x(
        Document: "a", "" {
        }
        Document: "b", "" {
        }
        Geometry: "Geometry::levels", "Subdiv" {
            LevelCount: 2000000000
        })x",
                                  R"x(
        Connect: "OD", "a", "b"
        Connect: "OD", "b", "a"
        Connect: "OD", "b", "b"
        Connect: "OD", "Model::Scene", "a")x");
    EXPECT_FALSE(mIsRead);
    // The import reports failure, yet what was read before stays in the scene and must be
    // consistent.
    EXPECT_EQ(scene->GetSrcObject<KNyxSubdiv>()->GetLevelCount(), 0);
    EXPECT_EQ(scene->GetRootNode()->GetDocument(), scene);
    // "a" goes into "b" first, so the reverse connection would close a circle and is dropped. That
    // leaves "b" alone in the scene, holding "a".
    ASSERT_EQ(scene->GetSrcObjectCount<KNyxDocument>(), 1);
    EXPECT_STREQ(scene->GetSrcObject<KNyxDocument>()->GetSrcObject<KNyxDocument>()->GetName(), "a");
}

TEST_P(Nyx6Once, EmbedsTemplatesAndDescriptionsAndFindsCaches)
{
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    fs::create_directories(mFolder / "old/base");
    fs::create_directories(mFolder / "old/rooms");
    // The template extends another, and the dots in template names stand for folders: base.room is
    // base/room.template. Embedding must follow this reference, as nothing in the scene names the
    // second file.
    std::ofstream(mFolder / "old/rooms/hall.template")
        << "<templates><template><extends template='base.room'/></template></templates>";
    std::ofstream(mFolder / "old/base/room.template") << "room";
    std::ofstream(mFolder / "old/glow.fx") << "glow";
    std::ofstream(mFolder / "points.pc2") << "points";
    KNyxContainer* container = KNyxContainer::Create(mScene, "hall");
    container->TemplateName.Set("rooms.hall");
    container->TemplatePath.Set((mFolder / "old/rooms/hall.template").c_str());
    KNyxBindingTable* table = KNyxBindingTable::Create(mScene, "table");
    table->DescAbsoluteURL.Set(nyxURI((mFolder / "old/glow.fx").c_str()));
    KNyxCache* cache = KNyxCache::Create(mScene, "cache");
    cache->CacheFileName.Set("points.pc2");
    // The absolute path leads nowhere, so the cache has to be found by its relative name beside
    // the scene file.
    cache->CacheAbsoluteFileName.Set("/nowhere/points.pc2");
    Export(mScene);
    // Exporting must not write a relative address back into the source table.
    EXPECT_EQ(table->DescRelativeURL.Get().GetNumberOfURIs(), 0);
    // With the originals gone, whatever is found after the import must have come out of the scene
    // file.
    fs::remove_all(mFolder / "old");

    KNyxScene* scene = Import();
    EXPECT_EQ(scene->GetSrcObject<KNyxContainer>()->TemplatePath.Get().View(),
              mFolder / "scene.qmd/templates/rooms/hall.template");
    EXPECT_EQ(ReadFile(mFolder / "scene.qmd/templates/base/room.template"), "room");
    EXPECT_EQ(
        ReadFile(scene->GetSrcObject<KNyxBindingTable>()->DescAbsoluteURL.Get().ConvertToFileName().Buffer()),
        "glow");
    EXPECT_EQ(scene->GetSrcObject<KNyxCache>()->CacheAbsoluteFileName.Get().View(), mFolder / "points.pc2");
}

TEST_P(Nyx6Once, IsTheDefaultAndTellsWhatItHoldsAheadOfTheImport)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    AddNode("wall");
    mScene->GetGlobalSettings().SetSystemUnit(KNyxSystemUnit::m);
    mScene->GetSceneInfo()->mTitle = "House";
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "secret");
    KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
    // No format is given, so the version checked further on is that of the default writer.
    exporter->Initialize(mPath.c_str());
    exporter->SetDefaultRenderResolution("eye", "custom", 640, 480);
    ASSERT_TRUE(exporter->Export(mScene));

    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    // This has to be set before Initialize, which is when the settings are read ahead of the
    // import.
    importer->ParseForGlobalSettings(true);
    ASSERT_TRUE(importer->Initialize(mPath.c_str()));
    int version[3];
    importer->GetFileVersion(version[0], version[1], version[2]);
    EXPECT_EQ(version[0] * 10 + version[1], 61);
    // The unit starts as centimetres, which differs from the saved metres, so a call that left it
    // alone would fail the check.
    KNyxAxisSystem axes = KNyxAxisSystem::ZarnYUp;
    KNyxSystemUnit unit = KNyxSystemUnit::cm;
    importer->GetAxisInfo(&axes, &unit);
    EXPECT_EQ(unit, KNyxSystemUnit::m);
    EXPECT_EQ(importer->GetFileHeaderInfo()->mDefaultRenderResolution.mResolutionW, 640);
    EXPECT_STREQ(importer->GetSceneInfo()->mTitle, "House");
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    // The summary could be read without a password, but the content can't. The password for
    // reading is a separate setting from that for writing, and the same importer succeeds once it
    // is set.
    EXPECT_FALSE(importer->Import(scene));
    EXPECT_EQ(importer->GetLastErrorID(), KNyxImporter::ePasswordError);
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "secret");
    EXPECT_TRUE(importer->Import(scene) && scene->FindNodeByName("wall"));
}

TEST_P(Nyx6Once, LeavesAFileAsItIsForOthersWhoReadIt)
{
    KNyxDocument* document = KNyxDocument::Create(mManager, "no scene"); // so the file has no summary
    KNyxNode::Create(document, "~nyxexport~");
    Export(document);
    const std::string written = ReadFile(mPath);
    // The document held one node; the scene it is read into adds its own root, which makes two.
    EXPECT_EQ(Import()->GetSrcObjectCount<KNyxNode>(), 2);
    EXPECT_EQ(ReadFile(mPath), written);
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    // The fallbacks, 0 and false, differ from the expected values, so a setting that the import
    // left unset would fail.
    EXPECT_EQ(settings.GetIntProp("Import|AdvOptGrp|FileFormat|Nyx|Model_Count", 0), 1);
    EXPECT_TRUE(settings.GetBoolProp("Import|AdvOptGrp|FileFormat|Nyx|Template", false));
}

TEST_P(Nyx6Once, CarriesTheParametersOfPlugins)
{
    gTestPluginLog = {};
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str())); // has two
    // Calls logged while the library was loaded are dropped, so the comparison covers just the one
    // save and load.
    gTestPluginLog.mCalls.clear();
    ThereAndBack();
    // Entries come in pairs, one for each of the two plugins, so every stage goes through both
    // before the next one starts. The order is part of the check.
    EXPECT_EQ(gTestPluginLog.mCalls,
              "KNyxEventPreExport KNyxEventPreExport writing writing written written "
              "reading reading 1.0 2.0 read read KNyxEventPostImport KNyxEventPostImport ");
}

TEST_P(Nyx6Once, ReadsWithTheOptionsThatPluginsSetAtTheBeginning)
{
    mScene->CreateTake("walk");
    mScene->SetCurrentTake("walk");
    // This trip without the plugin shows that the take normally survives, so the empty name
    // further down can be put down to the option.
    EXPECT_STREQ(ThereAndBack()->GetCurrentTakeName(), "walk");
    gTestPluginLog = {.mOption = "Import|AdvOptGrp|FileFormat|Nyx|Animation"};
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    EXPECT_STREQ(ThereAndBack()->GetCurrentTakeName(), "");
}

TEST_P(Nyx6Once, LosesWhatPluginsEndMeanwhile)
{
    gTestPluginLog = {};
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    for (const char* name : {"first", "second", "third"}) {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        mScene->GetRootNode()->AddChild(node);
        node->AddNodeAttribute(KNyxCamera::Create(mScene, ""));
        node->AddMaterial(KNyxSurfaceMaterial::Create(mScene, name));
    }
    // The file is written before the callback is set, so it holds all three nodes with their
    // cameras and materials.
    Export(mScene);
    // While parameters are read, this destroys all nodes and materials of every scene of the
    // manager, including the one being filled. Each loop asks for the first item again, because
    // destroying it moves the next one up. The import must then cope with objects that are gone.
    gTestPluginLog.mOnParameters = [&] {
        for (int i = 0; const auto* scene = KNyxGetManagerSrc<KNyxScene>(mManager, i); ++i) {
            while (KNyxNode* child = scene->GetRootNode()->GetChild(0))
                child->Destroy();
            while (auto* material = scene->GetSrcObject<KNyxSurfaceMaterial>())
                material->Destroy();
        }
    };
    KNyxScene* scene = Import();
    EXPECT_TRUE(mIsRead) << mError;
    Export(scene);
    // Clearing the log also removes the callback, so nothing is destroyed in this second import.
    // No children then means that the file just written held none.
    gTestPluginLog = {};
    EXPECT_EQ(Import()->GetRootNode()->GetChildCount(), 0);
}
