/*
 * Saves a small scene through an asset library that lives in memory and checks what a later load
 * brings back. Each test starts from the scene that the fixture builds, writes it to one file in a
 * temporary folder, reads that file into a new scene and compares the names of connected objects
 * in their order. Install swaps the library between these steps, so that one test can play a host
 * that has it, one that lacks it and one where it fails. The library is registered with static
 * calls, so it has to be taken out again before the fixture ends.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/assets/memory_library.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace memory_library;

namespace
{

// Builds a root with one node, whose sources are a mesh and the materials a, b and c. Of the
// materials only b has a BaseSchema, and its glow has two sources, one with a schema and one
// without, so tests can see both kinds side by side.
class EmbeddedAssets : public ManagerTest
{
protected:
    EmbeddedAssets()
    {
        Install(&mLibrary);
        KNyxNode* node = KNyxNode::Create(mScene, "node");
        mScene->GetRootNode()->AddChild(node);
        node->SetNodeAttribute(KNyxMesh::Create(mScene, "mesh"));
        // The order matters: b gets index 1, and the tests fetch it with GetMaterial(1).
        for (const char* name : {"a", "b", "c"})
            node->AddMaterial(KNyxSurfaceMaterial::Create(mScene, name));
        KNyxObject* b = node->GetMaterial(1);
        KNyxProperty::Create(b, "BaseSchema", DTString).Set(KString("materialappearance"));
        KNyxProperty glow = KNyxProperty::Create(b, "glow", DTColor4);
        // 2 and -1 lie outside the range from 0 to 1, so a round trip that clamps colors fails the
        // comparison.
        glow.Set(Double4(2, 0, -1, 1));
        KNyxTexture* texture = KNyxTexture::Create(mScene, "asset");
        KNyxProperty::Create(texture, "BaseSchema", DTString).Set(KString("texture"));
        KNyxProperty::Create(texture, "image", DTXRefUri).Set(nyxURI("hvp:?asset=/a.png"));
        glow.ConnectSrcObject(texture);
        glow.ConnectSrcObject(KNyxTexture::Create(mScene, "plain"));
    }
    // The body runs before the members are destroyed, so the library is taken out while mLibrary
    // still lives. The count of handles is checked after every test, also after one that an ASSERT
    // ended early.
    ~EmbeddedAssets() override
    {
        Install(nullptr);
        EXPECT_EQ(gHandles, 0);
    }

    template <class Entry>
    static KNyxValueList<Entry> ListOf(Entry first, Entry second)
    {
        KNyxValueList<Entry> list;
        list.Add(first), list.Add(second);
        return list;
    }
    // A null pointer stays null in the cast, so the same two calls both install and remove.
    static void Install(Library* library)
    {
        KNyxSdkManager::SetHLVRAssetLibraryManager(static_cast<IAssetLibraryManager*>(library));
        KNyxSdkManager::SetHLVRAssetLibraryRequest(library);
    }
    // The file is a.nyx each time, so a save replaces the one before and Load sees the latest. If
    // Initialize fails, Export isn't tried.
    bool Save(KNyxScene* scene)
    {
        const KNyxObjectOwner exporter(KNyxExporter::Create(mManager, ""));
        exporter->SetFileFormat(
            mManager->GetIOPluginRegistry()->FindWriterIDByDescription("NYX 7.0 binary (*.nyx)"));
        return exporter->Initialize((mFolder / "a.nyx").c_str()) && exporter->Export(scene);
    }
    // Makes a new scene on each call, so scenes loaded before stay as they are and can be
    // compared. A failed import is recorded, but the scene is still returned.
    KNyxScene* Load()
    {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        const KNyxObjectOwner importer(KNyxImporter::Create(mManager, ""));
        EXPECT_TRUE(importer->Initialize((mFolder / "a.nyx").c_str()) && importer->Import(scene));
        return scene;
    }
    // Starts with the node's attribute, then lists its materials, as in "mesh a b c".
    static KString OnNode(KNyxScene* scene) { return SourceNames(*scene->GetRootNode()->GetChild(0)); }

    KTemporaryFolder mFolder;
    Library mLibrary;
    // mManager comes from the base class, which is constructed first, so it can be used here.
    KNyxScene* mScene = KNyxScene::Create(mManager, "");
};

// Sends b through three files: one written with the library, one by a host without it, and one
// while the library fails. Only then is it loaded with a working library, and it must be the
// former b again, at its former index.
TEST_F(EmbeddedAssets, ComeBackInTheirPlacesEvenOverAHostWithoutTheLibrary)
{
    const KString members = SourceNames(*mScene);
    ASSERT_TRUE(Save(mScene));
    // A save must hand back its scene with the same members in the same order, whatever it
    // connects while it writes.
    EXPECT_STREQ(SourceNames(*mScene), members);
    EXPECT_STREQ(OnNode(mScene), "mesh a b c");

    Install(nullptr);
    KNyxScene* stranger = Load();
    // Without the library b is a proxy, but it keeps its place between a and c, so indices of
    // materials stay right.
    EXPECT_STREQ(OnNode(stranger), "mesh a ProxyObject_b c");
    ASSERT_TRUE(Save(stranger));
    Install(&mLibrary);
    mLibrary.fails = true;
    ASSERT_TRUE(Save(Load()));
    mLibrary.fails = false;

    KNyxScene* scene = Load();
    ASSERT_STREQ(OnNode(scene), "mesh a b c");
    // Find gives -1 for text that isn't there: no helper object of the earlier passes may remain
    // among the members.
    EXPECT_EQ(SourceNames(*scene).Find("HLVR"), -1);
    EXPECT_EQ(SourceNames(*scene).Find("Proxy"), -1);
    const KNyxObject* b = scene->GetRootNode()->GetChild(0)->GetMaterial(1);
    EXPECT_TRUE(b->FindProperty("glow").Get<Double4>() == Double4(2, 0, -1, 1));
    ASSERT_STREQ(SourceNames(b->FindProperty("glow")), "asset plain");
    // The fixture set another url. The name expected here is the one that stands in its place once
    // the library has been asked.
    EXPECT_STREQ(b->FindProperty("glow").GetSrcObject()->FindProperty("image").Get<KString>(), "found.png");
    // These are asset and plain. A third one would be a duplicate from one of the passes.
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxTexture>(), 2);
}

TEST_F(EmbeddedAssets, EveryKindOfValueComesBack)
{
    KNyxObject* b = mScene->GetRootNode()->GetChild(0)->GetMaterial(1);
    std::vector<KNyxProperty> properties;
    // Keeps the property of the saved scene, which stays alive, so that the loop after the load
    // can compare both sides without a second table of values.
    auto put = [&](const char* name, const KNyxDataType& type, const auto& value) {
        properties.push_back(KNyxProperty::Create(b, name, type));
        EXPECT_TRUE(properties.back().Set(value)) << name;
    };
    const Double4 four(1, 2, 3, 4);
    put("words", DTStringList, ListOf<KString>("a", "b"));
    // The length is given because of the zero in the middle: handled as a C string, the blob would
    // end after "a".
    put("bytes", DTBlob, nyxBlob("a\0b", 3));
    put("images", DTXRefUri, nyxURI("a.png|b.png"));
    put("switch", DTBool, true);
    put("number", DTInteger, 7);
    put("numbers", DTIntegerList, ListOf(4, 5));
    put("choice", DTEnum, 2);
    put("choices", DTIntegerList, ListOf(1, 3));
    put("weight", DTDouble, 0.5);
    put("weights", DTScalarList, ListOf(0.5, 1.5));
    put("depth", DTDistance, nyxDistance(3, "mm"));
    put("measure", DTDouble2, nyxVectorTemplate2<double>(3, 8206));
    put("point", DTDouble3, nyxVectorTemplate3<double>(1, 2, 3));
    put("plane", DTDouble4, four);
    // The second row differs from the others, so swapped rows or a transposed matrix are noticed.
    put("matrix", DTDouble44, nyxVectorTemplate4<Double4>(four, Double4(5, 6, 7, 8), four, four));
    put("palette", DTColor4List, ListOf(four, Double4(0, 0, -1, 1)));
    // A property below another property, which has to be found below glow again after the load.
    KNyxProperty::Create(b->FindProperty("glow"), "connectionEnabled", DTBool).Set(false);
    KNyxAnimLayer* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, "take"), "base");
    KNyxProperty weight = b->FindProperty("weight");
    // The property is made animatable before its curve is requested, and the last argument of
    // GetCurve asks for a curve to be made if there is none. The key keeps the curve from being
    // empty.
    weight.ModifyFlag(eFlagAnimatable, true);
    weight.GetCurve<KNyxAnimCurveKFCurve>(layer, nullptr, true)->KeyInsert(0);
    ASSERT_TRUE(Save(mScene));

    KNyxScene* scene = Load();
    b = scene->GetRootNode()->GetChild(0)->GetMaterial(1);
    for (const KNyxProperty& property : properties) {
        const KNyxProperty read = b->FindProperty(property.GetName());
        // The type is compared too, as a value could come back equal after a conversion.
        EXPECT_TRUE(read.GetPropertyDataType() == property.GetPropertyDataType() &&
                    read.CompareValue(property))
            << property.GetName();
    }
    // Neither this test nor the fixture creates link, so it has to come in on the way through the
    // library.
    EXPECT_TRUE(b->FindProperty("link").GetPropertyDataType() == DTReference);
    EXPECT_TRUE(b->FindProperty("glow").Find("connectionEnabled").IsValid());
    EXPECT_TRUE(
        b->FindProperty("weight").GetCurve<KNyxAnimCurveKFCurve>(scene->GetSrcObject<KNyxAnimLayer>()));
}

// Saving fills in the stored name for each path. The first loses "/assets/maps/" and becomes
// "wood\a.png", with a backslash; the second lies elsewhere and is kept whole.
TEST_F(EmbeddedAssets, PathsBelowTheRootAreStoredAsSeenFromASearchFolder)
{
    mLibrary.paths = {{"/assets/maps/wood/a.png", ""}, {"/other/a.png", ""}};
    ASSERT_TRUE(Save(mScene));
    EXPECT_STREQ(mLibrary.paths["/assets/maps/wood/a.png"], "wood\\a.png");
    EXPECT_STREQ(mLibrary.paths["/other/a.png"], "/other/a.png");
}

// Connects b to 41 nodes, the fixture's one and n0 to n39, so that an object put back at the end
// of a list instead of in its place shows up on the side of the nodes as well as on that of the
// materials.
TEST_F(EmbeddedAssets, LongListsKeepTheirOrderAtBothEnds)
{
    KNyxSurfaceMaterial* b = mScene->GetRootNode()->GetChild(0)->GetMaterial(1);
    for (int i = 0; i < 40; ++i) {
        KNyxNode* node = KNyxNode::Create(mScene, KString("n") + i);
        mScene->GetRootNode()->AddChild(node);
        node->AddMaterial(b);
        // Gives the texture a further destination after glow, on a node in the middle of the list.
        if (i == 20)
            node->ConnectSrcObject(b->FindProperty("glow").GetSrcObject());
    }
    // Writes each material followed by its nodes, in the order of the connections: "anode", then
    // "bnoden0n1" and so on up to n39, then "cnode". Both loops end at the first null.
    auto describe = [](KNyxScene* scene) {
        KString text;
        for (int i = 0; const auto* material = scene->GetSrcObject<KNyxSurfaceMaterial>(i); ++i) {
            text += material->GetName();
            for (int j = 0; const KNyxNode* node = material->GetDstObject<KNyxNode>(j); ++j)
                text += node->GetName();
        }
        return text;
    };
    const KNyxObject* texture = b->FindProperty("glow").GetSrcObject();
    const KString before = describe(mScene), members = SourceNames(*mScene);
    ASSERT_TRUE(Save(mScene));
    EXPECT_STREQ(describe(mScene), before);
    EXPECT_STREQ(SourceNames(*mScene), members);
    // Index 0 is the scene in which the texture was created, 1 is glow and 2 is n20. A save that
    // reconnected glow last would change this.
    EXPECT_TRUE(texture->GetRootProperty().GetDst(1) == b->FindProperty("glow"));
    // The file checked below is written from a loaded scene, so the order has to survive two
    // passes.
    ASSERT_TRUE(Save(Load()));
    const KNyxNode* node = Load()->FindNodeByName("n20");
    ASSERT_STREQ(SourceNames(*node), "b asset");
    EXPECT_EQ(node->GetMaterial(0)->GetDstObjectCount<KNyxNode>(), 41);
}

// Polygons refer to materials by their index on the node, so b has to return to index 1 or the
// faces change their look. The lamp shares b with the first node and has a light with a schema of
// its own.
TEST_F(EmbeddedAssets, MeshesKeepTheirMaterialsAndLightsTheirNodes)
{
    KNyxNode* node = mScene->GetRootNode()->GetChild(0);
    KNyxMesh* mesh = node->GetMesh();
    mesh->InitControlPoints(3);
    for (int material : {2, 1}) {
        mesh->BeginPolygon(material);
        mesh->AddPolygon(0), mesh->AddPolygon(1), mesh->AddPolygon(2);
        mesh->EndPolygon();
    }
    // Polygon 0 shows material 2, which is c, and polygon 1 shows material 1, which is b. The
    // indices run against the order of the materials, so a list that was merely rebuilt by
    // counting up would be wrong.
    KNyxLayerElementMaterial* element = mesh->GetLayer(0)->GetMaterials();
    element->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    element->SetMappingMode(KNyxLayerElement::eByPolygon);
    element->GetIndexArray().SetCount(2);
    element->GetIndexArray().SetAt(0, 2), element->GetIndexArray().SetAt(1, 1);
    KNyxNode* lamp = KNyxNode::Create(mScene, "lamp");
    mScene->GetRootNode()->AddChild(lamp);
    lamp->SetNodeAttribute(KNyxLight::Create(mScene, "light"));
    KNyxProperty::Create(lamp->GetLight(), "BaseSchema", DTString).Set(KString("lightappearance"));
    lamp->AddMaterial(node->GetMaterial(1));
    ASSERT_TRUE(Save(mScene));

    KNyxScene* direct = Load();
    Install(nullptr);
    KNyxScene* stranger = Load();
    // Also without the library, index 2 must still lead to c, although a proxy stands at index 1.
    const auto& seen =
        stranger->GetRootNode()->GetChild(0)->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray();
    EXPECT_STREQ(stranger->GetRootNode()->GetChild(0)->GetMaterial(seen.GetAt(0))->GetName(), "c");
    ASSERT_TRUE(Save(stranger));
    Install(&mLibrary);
    // The saved scene, one loaded directly and one that passed through a host without the library
    // must all look the same. The last Load runs after the library is back.
    for (KNyxScene* scene : {mScene, direct, Load()}) {
        node = scene->GetRootNode()->GetChild(0), lamp = scene->GetRootNode()->GetChild(1);
        ASSERT_STREQ(SourceNames(*lamp), "light b");
        ASSERT_TRUE(lamp->GetLight());
        EXPECT_EQ(lamp->GetLight()->GetNode(), lamp);
        // Both nodes must share one object; two equal copies of b wouldn't do.
        EXPECT_EQ(lamp->GetMaterial(0), node->GetMaterial(1));
        const auto& indices = node->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray();
        EXPECT_STREQ(node->GetMaterial(indices.GetAt(0))->GetName(), "c");
        EXPECT_STREQ(node->GetMaterial(indices.GetAt(1))->GetName(), "b");
    }
}

// Destroys the scene that b was loaded into while a second scene uses it, either because the whole
// node moved there or because a node there got the material too. In both cases b must pass to the
// second scene and end with it.
TEST_F(EmbeddedAssets, LiveAsLongAsTheSceneThatHasThem)
{
    ASSERT_TRUE(Save(mScene));
    for (const bool isShared : {false, true}) {
        KNyxScene *first = Load(), *second = KNyxScene::Create(mManager, "");
        KNyxNode* node = first->GetRootNode()->GetChild(0);
        // A weak pointer can still be asked after its object was destroyed, and is false then.
        const KNyxWeakPointer<KNyxSurfaceMaterial> b = node->GetMaterial(1);
        if (isShared)
            KNyxNode::Create(second->GetRootNode(), "user")->AddMaterial(b);
        else
            second->GetRootNode()->AddChild(node);
        first->Destroy();
        ASSERT_TRUE(b);
        EXPECT_EQ(b->GetDocument(), second);
        b->SetDocument(nullptr); // as the scene's asset, it still ends with that
        second->Destroy();
        EXPECT_FALSE(b);
    }
}

// Places the source without a schema between two that have one, so putting those back in a wrong
// order or twice changes the names or the count of textures.
TEST_F(EmbeddedAssets, KeepTheirSourcesOnceAndInOrder)
{
    KNyxProperty glow = mScene->GetRootNode()->GetChild(0)->GetMaterial(1)->FindProperty("glow");
    KNyxObject* plain = glow.GetSrcObject(1);
    KNyxObject* last = KNyxTexture::Create(mScene, "last");
    KNyxProperty::Create(last, "BaseSchema", DTString).Set(KString("texture"));
    glow.ConnectSrcObject(last);
    ASSERT_STREQ(SourceNames(glow), "asset plain last");
    // The second time one is refused and stays an object of the scene.
    for (const char* refused : {"none", "asset"}) {
        // No object is called "none", so the first pass refuses nothing.
        mLibrary.refused = refused;
        ASSERT_TRUE(Save(mScene));
        EXPECT_STREQ(SourceNames(glow), "asset plain last");
        KNyxScene* scene = Load();
        EXPECT_STREQ(SourceNames(scene->GetRootNode()->GetChild(0)->GetMaterial(1)->FindProperty("glow")),
                     "asset plain last");
        EXPECT_EQ(scene->GetSrcObjectCount<KNyxTexture>(), 3);
    }
    EXPECT_EQ(plain->GetDocument(), mScene);
}

// A library that only fails must not stop the save, while one that throws makes it return false.
// An exception that got out of Save would fail the test.
TEST_F(EmbeddedAssets, ALibraryThatFailsLosesNothing)
{
    mLibrary.fails = true;
    ASSERT_TRUE(Save(mScene));
    mLibrary.throws = true;
    EXPECT_FALSE(Save(mScene));
    EXPECT_STREQ(OnNode(mScene), "mesh a b c");
    // Both switches are still on during this load, and b must come out under its own name, not as
    // a proxy.
    EXPECT_STREQ(OnNode(Load()), "mesh a b c");
}

} // namespace
