// What is easily lost on the way into a file.

#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/meshes/subdiv.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/objects/object_meta_data.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/constraints/constraint_channel.h"
#include "nyxfilesdk/scene/constraints/constraint_parent.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

// Each test builds a scene with something that has no obvious place in a file, sends it through
// the fixture's export and import, and checks what was read. The names of the tests tell what must
// survive.
class Nyx7Losses : public Nyx7Test
{
protected:
    // The node is made in the manager and enters the scene through its root. Tests find nodes
    // again by child index, so the order of the calls matters.
    KNyxNode* AddNode(KNyxScene* scene, const char* name)
    {
        KNyxNode* node = KNyxNode::Create(mManager, name);
        scene->GetRootNode()->AddChild(node);
        return node;
    }
};
// The suite runs with one format, binary version 7; tests that also concern version 6 assign
// mFormat themselves.
INSTANTIATE_TEST_SUITE_P(Binary, Nyx7Losses, testing::Values(kNyx7Formats[0]));

TEST_P(Nyx7Losses, WritesWhatIsConnectedButInNoDocument)
{
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "red");
    // Texture, tag and shader are made in the manager and not in the scene, so the exporter can
    // reach them through their connections alone: the tag hangs on the texture, and the texture on
    // a property of the material.
    KNyxTexture* texture = KNyxTexture::Create(mManager, "grain");
    texture->ConnectSrcObject(KNyxObjectMetaData::Create(mManager, "tag"));
    material->GetDiffuseColor().ConnectSrcObject(texture);
    material->AddImplementation(KNyxImplementation::Create(mManager, "shader"));
    // Counted before the export, to show at the end that writing these objects has not made them
    // members of the open scene.
    const int memberCount = mScene->GetMemberCount();

    const KNyxSurfaceMaterial* copy = ThereAndBack()->GetMaterial("red");
    const auto* readTexture = copy->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>();
    ASSERT_TRUE(readTexture);
    EXPECT_TRUE(readTexture->GetSrcObject<KNyxObjectMetaData>());
    EXPECT_EQ(copy->GetImplementationCount(), 1);
    EXPECT_EQ(texture->GetDocument(), nullptr);
    EXPECT_EQ(mScene->GetMemberCount(), memberCount);
}

// One mesh hangs on three nodes, and each node has a material of its own. Whatever is done to the
// mesh before the export, its material index has to lead to the right material on each node after
// the import.
TEST_P(Nyx7Losses, LeavesTheNodesOfAMeshTheirOwnMaterials)
{
    TempFilePeripheral peripheral;
    KNyxScene* scene = nullptr;
    KNyxMesh* mesh = nullptr;
    auto getElement = [](const KNyxNode* node) { return node->GetMesh()->GetLayer(0)->GetMaterials(); };
    // Captures scene by reference, so the same helper serves the scene that is built and later the
    // one that is read.
    auto getNode = [&](int index) { return scene->GetRootNode()->GetChild(index); };
    const std::pair<const char*, std::function<void()>> uses[] = {
        {"a look", [&] { EXPECT_TRUE(getElement(getNode(0))->GetDirectArray()[0]); }},
        {"another first node",
         [&] {
             // The look at the array comes first, while the old material is still there. Then that
             // material is destroyed and the node gets a new one of the same name before it takes
             // the mesh back, so a pointer kept from the first look would be stale.
             getElement(getNode(0))->GetDirectArray().GetCount();
             KNyxNode* first = getNode(0);
             first->GetMaterial(0)->Destroy();
             first->SetNodeAttribute(nullptr);
             first->AddMaterial(KNyxSurfacePhong::Create(scene, "red"));
             first->SetNodeAttribute(mesh);
         }},
        {"storing away", [&] { EXPECT_TRUE(mesh->ContentUnload() && mesh->ContentLoad()); }},
        {"triangles for the second", [&] { KNyxGeometryConverter(mManager).TriangulateInPlace(getNode(1)); }},
        {"triangles for the first", [&] { KNyxGeometryConverter(mManager).TriangulateInPlace(getNode(0)); }},
    };
    const char* const names[] = {"red", "green", "blue"};
    for (const auto& [use, function] : uses) {
        SCOPED_TRACE(use);
        scene = KNyxScene::Create(mManager, "");
        scene->SetPeripheral(&peripheral);
        mesh = KNyxMesh::Create(scene, "");
        mesh->InitControlPoints(4);
        // The complement marks the last corner of a polygon: ~3 is -4 and ends one quad over the
        // points 0 to 3, which leaves the triangulating cases something to split.
        mesh->SetPolygons(std::vector{0, 1, 2, ~3});
        mesh->InitMaterialIndices(KNyxLayerElement::eAllSame);
        for (const char* name : names) {
            KNyxNode* node = AddNode(scene, name);
            node->SetNodeAttribute(mesh);
            node->AddMaterial(KNyxSurfacePhong::Create(scene, name));
        }
        // Has to run between building and exporting: the cases work on scene and mesh as they
        // stand now.
        function();
        Export(scene);
        // Destroyed before the import, so that the checks below rest on the file alone. It also
        // ends the scene's use of the local peripheral, which the manager would outlive.
        scene->Destroy();

        scene = Import();
        for (int i = 0; i < 3; ++i) {
            // With one mapping for the whole mesh, entry 0 holds the index for all polygons. It
            // counts within the materials of the node, which is why it is looked up on the same
            // node.
            const int index = getElement(getNode(i))->GetIndexArray().GetAt(0);
            EXPECT_STREQ(getNode(i)->GetMaterial(index)->GetName(), names[i]);
        }
    }
}

TEST_P(Nyx7Losses, KeepsLinksBetweenTheDocumentsOfAFile)
{
    KNyxDocument* paints = KNyxDocument::Create(mScene, "paints");
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mManager, "red");
    AddNode(mScene, "wall")->AddMaterial(material);
    // Moves the material into the inner document after it was connected, so the link from the wall
    // now crosses from the scene into another document.
    material->SetDocument(paints);
    mScene->AddRootMember(KNyxGenericNode::Create(mManager, "name::with colons"));

    KNyxScene* scene = ThereAndBack();
    const KNyxSurfaceMaterial* copy = scene->GetRootNode()->GetChild(0)->GetMaterial(0);
    ASSERT_TRUE(copy);
    EXPECT_STREQ(copy->GetDocument()->GetName(), "paints");
    auto* rootMember = scene->GetSrcObject<KNyxGenericNode>();
    // Being a source of the scene is not enough: the object must also be listed as a root member
    // again.
    EXPECT_TRUE(scene->IsRootMember(rootMember));
    EXPECT_STREQ(rootMember->GetName(), "name::with colons");
}

// The exported document is no scene but holds one, so the import yields an outer scene with the
// room inside. Settings, skins, animation and character links have to land in the inner one.
TEST_P(Nyx7Losses, KeepsScenesInsideADocument)
{
    KNyxDocument* shop = KNyxDocument::Create(mManager, "shop");
    KNyxScene* room = KNyxScene::Create(shop, "room");
    // The inner scene gets a scale of 100 while the outer one should read 1, so that settings put
    // into the wrong scene show up.
    room->GetGlobalSettings().SetSystemUnit(KNyxSystemUnit(100, 1));
    KNyxMesh* mesh = KNyxMesh::Create(room, "");
    mesh->AddDeformer(KNyxSkin::Create(room, "skin"));
    mesh->TypedClone(room, KNyxObject::eCloneCopy); // its skin is in no document
    KNyxGenericNode::Create(shop, "note");
    KNyxNode* node = AddNode(room, "ball");
    // The key is set through the older curve nodes and no stack is made, so the stack that the
    // copy has must come from the writing or the reading.
    node->LclTranslation.GetKFCurveNode(true, "jump");
    node->LclTranslation.GetKFCurve("Y", "jump")->KeyAdd(0);
    KNyxCharacterLink link;
    link.mNode = node;
    KNyxCharacter::Create(room, "hero")->SetCharacterLink(eCharacterHips, link);
    Export(shop);
    // The export must not leave a stack behind in the room itself.
    EXPECT_FALSE(room->GetSrcObject<KNyxAnimStack>());

    KNyxScene* outer = Import();
    const auto* copy = outer->GetSrcObject<KNyxScene>();
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->GetGlobalSettings().GetSystemUnit().GetScaleFactor(), 100);
    EXPECT_EQ(outer->GetGlobalSettings().GetSystemUnit().GetScaleFactor(), 1);
    // One is the skin made in the room, the other that of the cloned mesh.
    EXPECT_EQ(copy->GetSrcObjectCount<KNyxSkin>(), 2);
    EXPECT_TRUE(copy->GetSrcObject<KNyxAnimStack>());
    // The link is reused for the result; its old node belongs to the exported room, so the
    // comparison below fails unless it was filled anew.
    EXPECT_TRUE(copy->GetSrcObject<KNyxCharacter>()->GetCharacterLink(eCharacterHips, &link));
    EXPECT_EQ(link.mNode, copy->GetRootNode()->GetChild(0));
    EXPECT_TRUE(outer->GetSrcObject<KNyxGenericNode>());
}

TEST_P(Nyx7Losses, WritesInstancesInFullWhoseOriginalsHaveNoRecord)
{
    // The two originals are a node outside any document and the root of the scene itself. An
    // instance cannot lean on either in the file, so the values it takes from them have to be
    // written with it.
    for (KNyxNode* original : {KNyxNode::Create(mManager, "in no document"), mScene->GetRootNode()}) {
        // Set on the original and not on the instance: the 3 and the 2 reach the file only if
        // inherited values are written.
        KNyxProperty::Create(original, "Weight", DTDouble).Set(3.0);
        original->LclScaling.Set({2, 2, 2});
        mScene->GetRootNode()->AddChild(KNyxNode::CreateForClone(mManager, "instance", original));
    }
    const KNyxNode* root = ThereAndBack()->GetRootNode();
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(root->GetChild(i)->FindProperty("Weight").Get<double>(), 3) << i;
        EXPECT_EQ(root->GetChild(i)->LclScaling.Get()[0], 2) << i;
    }
}

TEST_P(Nyx7Losses, KeepsInstancesOfDeformersThatLieInNoScene)
{
    // Inside the written scene, and outside of it
    for (KNyxDocument* home :
         {KNyxDocument::Create(mScene, "inner"), KNyxDocument::Create(mManager, "outer")}) {
        // The original stays in its document and the instance alone joins the scene. The stiffness
        // is set on the original, so the instance has it by inheritance.
        KNyxSkin* original = KNyxSkin::Create(home, "original");
        KNyxProperty::Create(original, "Stiffness", DTDouble).Set(3.0);
        mScene->AddMember(KNyxSkin::CreateForClone(mManager, "instance", original));
    }
    const KNyxScene* scene = ThereAndBack();
    // Two are the instances; neither original may turn up beside them as a source of the scene.
    ASSERT_EQ(scene->GetSrcObjectCount<KNyxSkin>(), 2);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(scene->GetSrcObject<KNyxSkin>(i)->FindProperty("Stiffness").Get<double>(), 3) << i;
}

TEST_P(Nyx7Losses, KeepsPropertiesWithSeparatorsInTheirNames)
{
    // Joined by a bar, the first pair would read a|b|c and the second d|e|f, which no longer tells
    // where the parent ends. The third has bars at the edges, where splitting would yield empty
    // parts.
    const std::pair<const char*, const char*> names[] = {{"a|b", "c"}, {"d", "e|f"}, {"|g|", "|h"}};
    KNyxNode* node = AddNode(mScene, "node");
    for (const auto& [parent, child] : names) {
        KNyxProperty property =
            KNyxProperty::Create(KNyxProperty::Create(node, parent, DTCompound), child, DTDouble);
        property.Set(7.0);
        // The connection ends at the property and not at the node, so the name has to be found
        // again for links as well as for values.
        property.ConnectSrcObject(KNyxTexture::Create(mScene, child));
    }
    const KNyxNode* copy = ThereAndBack()->FindNodeByName("node");
    for (const auto& [parent, child] : names) {
        // Goes from parent to child in two steps, so a property that came back flat under the
        // joined name would not pass.
        const KNyxProperty property = copy->FindProperty(parent).Find(child);
        EXPECT_EQ(property.Get<double>(), 7) << child;
        EXPECT_TRUE(property.GetSrcObject<KNyxTexture>()) << child;
    }
}

TEST_P(Nyx7Losses, KeepsTheWeightsOfShapesWithSeparatorsInTheirNames)
{
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "face");
    mesh->InitControlPoints(1);
    AddNode(mScene, "node")->SetNodeAttribute(mesh);
    // Each of the last three names begins with the one before it, so a search that takes the bar
    // for a path could end at the wrong shape.
    for (const char* name : {"a|b", "jaw", "jaw|open", "jaw|open|wide"}) {
        KNyxShape* shape = KNyxShape::Create(mManager, "");
        shape->InitControlPoints(1);
        const int index = mesh->AddShape(shape, name);
        // Weight and key depend on the index, so that mixed up shapes show: index 2, for example,
        // has the weight 9 and the key 22.
        mesh->SetDefaultShape(index, 7 + index);
        mesh->GetShapeChannel(index, true)->KeyAppendFast(0, float(20 + index));
    }
    KNyxScene* scene = ThereAndBack();
    const KNyxMesh* copy = scene->FindNodeByName("node")->GetMesh();
    auto* layer = scene->GetSrcObject<KNyxAnimStack>()->GetSrcObject<KNyxAnimLayer>();
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(copy->GetDefaultShape(i), 7 + i);
        // The curve hangs on the property that bears the name of the shape; finding it by that
        // name is what the bars put at risk.
        auto* curve = copy->FindProperty(copy->GetShapeName(i)).GetCurve<KNyxAnimCurveKFCurve>(layer);
        ASSERT_TRUE(curve) << i;
        EXPECT_EQ(curve->KeyGetValue(0), 20 + i);
    }
}

TEST_P(Nyx7Losses, KeepsFlagsOfPropertiesThatHaveTheirDefaults)
{
    KNyxNode* node = AddNode(mScene, "original");
    // The value of the rotation is never set, so the flag is all there is to write. A writer that
    // skips properties with default values would lose it.
    node->LclRotation.ModifyFlag(eFlagBit14, true);
    KNyxNode* instance = KNyxNode::CreateForClone(mManager, "instance", node);
    mScene->GetRootNode()->AddChild(instance);
    // The instance differs from its original in this flag alone, and that it is cleared has to be
    // recorded too.
    instance->LclRotation.ModifyFlag(eFlagBit14, false);

    const KNyxNode* root = ThereAndBack()->GetRootNode();
    EXPECT_TRUE(root->GetChild(0)->LclRotation.GetFlag(eFlagBit14));
    EXPECT_FALSE(root->GetChild(1)->LclRotation.GetFlag(eFlagBit14));
}

// The door gets a pivot of 5, and four instances have none for different reasons. Each must read 0
// and must not fall back on the pivot of the door.
TEST_P(Nyx7Losses, LeavesInstancesWithoutThePivotThatTheyHaveLost)
{
    KNyxNode* original = AddNode(mScene, "door");
    auto instantiate = [&](const char* name) {
        KNyxNode* node = original->TypedClone(mScene, KNyxObject::eCloneInstance);
        node->SetName(name);
        mScene->GetRootNode()->AddChild(node);
        return node;
    };
    // Has to come before the pivot is set, as the name says; the three others are made afterwards.
    instantiate("older than the pivot");
    original->SetRotationPivot(KNyxNode::eSourceSet, {5, 0, 0});
    // Carries the pivot over into the properties, so that both forms of it agree before the next
    // instances are made.
    original->UpdatePropertiesFromPivotsAndLimits();
    instantiate("by setter")->SetRotationPivot(KNyxNode::eSourceSet, {0, 0, 0});
    KNyxNode* node = instantiate("by property");
    node->RotationPivot.Set({0, 0, 0});
    // The opposite direction: here the property was set first, and the pivot set has to follow it.
    node->UpdatePivotsAndLimitsFromProperties();
    instantiate("reset")->ResetPivotSet(KNyxNode::eSourceSet);
    for (int format : {kNyx7Formats[0], kNyx6Formats[0]}) {
        mFormat = format;
        // The second round starts from what the first has read, so version 6 is written from a
        // scene that came out of version 7.
        mScene = ThereAndBack();
        for (const char* name : {"by setter", "by property", "reset", "older than the pivot"})
            EXPECT_EQ(mScene->FindNodeByName(name)->GetRotationPivot(KNyxNode::eSourceSet)[0], 0) << name;
    }
    EXPECT_EQ(mScene->FindNodeByName("door")->GetRotationPivot(KNyxNode::eSourceSet)[0], 5);
}

TEST_P(Nyx7Losses, LoadsTheContentOfOriginalsInOtherDocuments)
{
    TempFilePeripheral peripheral;
    KNyxDocument* shop = KNyxDocument::Create(mManager, "shop");
    shop->SetPeripheral(&peripheral);
    KNyxMesh* original = KNyxMesh::Create(shop, "original");
    // The three points are the content to look for. They are in the original, which lies in
    // another document than its clone.
    original->InitControlPoints(3);
    original->TypedClone(mScene);
    // Asserted because the rest shows nothing unless the points have really been put away before
    // the export.
    ASSERT_EQ(original->ContentUnload(), 1);

    // The clone still refers to an original after the import, so that one was written along
    // although it is outside the scene.
    const auto* copy = KNyxCast<KNyxMesh>(ThereAndBack()->GetSrcObject<KNyxMesh>()->GetReferenceTo());
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->GetControlPointsCount(), 3);
    // The shop holds the address of a local peripheral, and the manager would keep the shop beyond
    // the end of this function.
    shop->Destroy();
}

TEST_P(Nyx7Losses, KeepsTheClassesOfAHost)
{
    // The manager that registers the class also does the import, so the class is known when the
    // file is read.
    const kNyxClassId classId = mManager->RegisterRuntimeNyxClass<KNyxObjectMetaData>("Remark", "Remark");
    mScene->ConnectSrcObject(KNyxCast<KNyxObject>(mManager->CreateClass(classId, "remark")));
    // Compares the id of the registered class, since the search by C++ type would also find a
    // plain KNyxObjectMetaData.
    EXPECT_EQ(ThereAndBack()->GetSrcObject<KNyxObjectMetaData>()->GetRuntimeClassId(), classId);
}

TEST_P(Nyx7Losses, WritesThePropertiesOfWhatOnlyGoesByAClass)
{
    KNyxObject* object = KNyxObject::Create(mScene, "no skin");
    // The object claims the class of a skin but remains a plain KNyxObject, so its type cannot be
    // relied on when it is written.
    object->SetRuntimeClassId(KNyxSkin::ClassId);
    KNyxProperty weight = KNyxProperty::Create(object, "Weight", DTDouble);
    weight.ModifyFlag(eFlagAnimatable | eFlagUserDefined, true);
    // Only the lower limit is set. The missing upper one must not come back as a number that
    // restricts the value.
    weight.SetMinLimit(2);

    const KNyxScene* scene = ThereAndBack();
    // Taken as the last member and not searched for by type, as its class and its type disagree.
    const KNyxProperty copy = scene->GetMember(scene->GetMemberCount() - 1)->FindProperty("Weight");
    EXPECT_EQ(copy.GetMinLimit(), 2);
    EXPECT_GT(copy.GetMaxLimit(), 1e300); // it had none
}

TEST_P(Nyx7Losses, KeepsTheKeysOfATakeWithoutAName)
{
    KNyxNode* node = AddNode(mScene, "ball");
    // No take is named here, yet the file has to bring a stack and a layer in which the key can be
    // found.
    node->LclTranslation.GetKFCurveNode(true);
    node->LclTranslation.GetKFCurve("Y")->KeyAppendFast(7, 3);

    KNyxScene* copy = ThereAndBack();
    auto* stack = copy->GetSrcObject<KNyxAnimStack>();
    ASSERT_NE(stack, nullptr);
    auto* curve = copy->FindNodeByName("ball")->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(
        stack->GetSrcObject<KNyxAnimLayer>(), "Y");
    ASSERT_NE(curve, nullptr);
    EXPECT_EQ(curve->KeyGetValue(0), 3);
}

// The stack "walk" has keys of value 3 on two layers, and the take of the same name has one of
// value 5 for the first node. In the file the take wins, but for that node alone.
TEST_P(Nyx7Losses, WritesTheKeysOfATakeInPlaceOfThoseOfItsStack)
{
    KNyxNode* nodes[] = {AddNode(mScene, "moved"), AddNode(mScene, "kept")};
    auto* stack = KNyxAnimStack::Create(mScene, "walk");
    for (const char* name : {"base", "above"}) {
        auto* layer = KNyxAnimLayer::Create(stack, name);
        auto* curve = nodes[0]->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "Y", true);
        curve->GetKFCurve().KeyAppendFast(7, 3);
        // Both nodes use the same curve nodes, so replacing the keys of the first in place would
        // change the second as well.
        nodes[1]->LclTranslation.ConnectSrcObject(nodes[0]->LclTranslation.GetCurveNode(layer)); // shared
    }
    nodes[0]->LclTranslation.GetKFCurveNode(true, "walk");
    nodes[0]->LclTranslation.GetKFCurve("Y", "walk")->KeyAppendFast(9, 5);

    auto getValues = [](KNyxScene* scene) {
        std::vector<float> values;
        auto* walk = scene->GetSrcObject<KNyxAnimStack>();
        for (const char* name : {"moved", "kept"}) {
            for (int i = 0; auto* layer = walk->GetSrcObject<KNyxAnimLayer>(i); ++i) {
                const auto* curve =
                    scene->FindNodeByName(name)->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "Y");
                // A 0 stands for a missing curve and for one without keys; no key in this test has
                // that value.
                values.push_back(curve && curve->KeyGetCount() ? curve->KeyGetValue(0) : 0);
            }
        }
        return values;
    };
    // The order is node, then layer: "moved" has 5 on the first layer and nothing on the second,
    // while "kept" still has 3 on both.
    EXPECT_EQ(getValues(ThereAndBack()), (std::vector<float>{5, 0, 3, 3}));
    EXPECT_EQ(getValues(mScene), (std::vector<float>{3, 3, 3, 3})) << "the open scene stays as it is";
}

TEST_P(Nyx7Losses, WarnsOfWhatDoesNotComeBack)
{
    KNyxNode* node = AddNode(mScene, "ball");
    node->LclTranslation.GetKFCurveNode(true, "Default");
    node->LclTranslation.GetKFCurve("Y", "Default")->KeyAdd(0);
    node->LclTranslation.GetKFCurveNode(true, "stray")
        ->GetParent()
        ->FindOrCreate("No property", true)
        ->FCurveGet()
        ->KeyAdd(0);
    mScene->GetRootNode()->LclScaling.Set({2, 2, 2});
    // Of control sets without a plug, with one that is up to date, with one that is not, and with an effector
    // that pulls, three are lost.
    for (int steps : {0, 1, 2, 3}) {
        // Every round makes another character, so the four states of a control set lie side by
        // side in one scene.
        KNyxCharacter* character = KNyxCharacter::Create(mScene, "hero");
        character->GetControlSet().SetEffector(EEffectorNodeId(0), {node});
        if (steps > 0) {
            KNyxControlSetPlug* plug = KNyxControlSetPlug::Create(mScene, "plug");
            character->GetControlSet().ToPlug(plug);
            character->ConnectSrcObject(plug);
        }
        // Runs after the plug was filled, so the plug is behind. Step 2 sets effector 1, which the
        // plug has not seen, and step 3 sets effector 0 again, this time with the last value true.
        if (steps > 1)
            character->GetControlSet().SetEffector(EEffectorNodeId(3 - steps), {node, true, steps > 2});
    }

    KNyxCamera::Create(mScene, "eye")->SetBackgroundFileName("sky.png");
    KNyxSubdiv* levels = KNyxSubdiv::Create(mScene, "levels");
    levels->InitSubdivLevel(1, {}, {});
    KNyxMesh* base = KNyxMesh::Create(mScene, "base");
    levels->SetBaseMesh(base);
    base->InitControlPoints(1);
    KNyxShape* smile = KNyxShape::Create(mScene, "smile");
    base->AddShape(smile, "smile");
    base->AddShape(KNyxShape::Create(mScene, "frown"), "frown");
    // Gives the smile and the pose a property of their own; the frown stays without one.
    for (KNyxObject* marked : {static_cast<KNyxObject*>(smile),
                               static_cast<KNyxObject*>(KNyxCharacterPose::Create(mScene, "fist"))})
        KNyxProperty::Create(marked, "Code", DTInteger).Set(12);

    int count = 0;
    KNyxLogCallback listener;
    // The callback captures nothing and reaches the counter through the pointer that is handed
    // over with it.
    listener.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &count);
    // Added after the scene is complete, so messages from building it are not counted.
    mManager->GetMessageEmitter().AddListener(listener);
    Export(mScene);
    mManager->GetMessageEmitter().RemoveListener(listener);
    // Three of the ten belong to the control sets, which leaves seven for the rest of the scene.
    // The messages are counted and not read, so a change in what is reported needs a new sum here.
    EXPECT_EQ(count, 10);
}

TEST_P(Nyx7Losses, KeepsTheWeightsOfSourcesThatTakeOverNames)
{
    KNyxNode *first = AddNode(mScene, "Arm"), *second = AddNode(mScene, "Arm_new");
    auto* constraint = KNyxConstraintPosition::Create(mScene, "follow");
    constraint->AddConstraintSource(first, 30);
    constraint->AddConstraintSource(second, 70);
    // First the second source takes the name that the first has just given up, then both get new
    // names, and at last they swap them. In the swap both are called "y" for a moment.
    for (const char* names : {"Arm_old Arm", "x y", "y x"}) { // those that come from a file, too
        const std::string text = names;
        first->SetName(text.substr(0, text.find(' ')).c_str());
        second->SetName(text.substr(text.find(' ') + 1).c_str());
        // Replaces the scene, so the next round renames nodes that were read from a file;
        // constraint and sources have to be fetched anew.
        mScene = ThereAndBack();
        constraint = mScene->GetSrcObject<KNyxConstraintPosition>();
        first = KNyxCast<KNyxNode>(constraint->GetConstraintSource(0));
        second = KNyxCast<KNyxNode>(constraint->GetConstraintSource(1));
        // Source 0 must keep 30 whatever it is called, so the order of the sources has to survive
        // as well.
        EXPECT_EQ(constraint->GetSourceWeight(first), 30) << names;
        EXPECT_EQ(constraint->GetSourceWeight(second), 70) << names;
    }
}

// Weights and offsets belong to a source and not to its name. Sources share names, swap them or
// leave the constraint, and those that remain must keep their own values.
TEST_P(Nyx7Losses, KeepsWeightsOfSourcesOfOneNameAndOfThoseThatHaveLeft)
{
    enum EWay { eBothStay, eSecondIsConnected, eFirstIsRemoved };
    struct
    {
        const char *added[2], *renamed[2];
        EWay way;
        // Each is a sum: 70 and an offset of 3 give 73, 70 and 7 give 77. A removed source would
        // show as 30 and 3, that is 33; in the fourth case the remaining one even takes over its
        // name and must still give 77.
        std::vector<double> values; // the weight and the offset
    } const cases[] = {
        {{"Arm", "Arm"}, {"Arm", "Arm"}, eBothStay, {73, 77}},
        {{"Arm", "Arm"}, {"Arm", "Leg"}, eBothStay, {73, 77}},
        {{"Arm", "Leg"}, {"Arm", "Arm"}, eBothStay, {73, 77}},
        {{"Zoe", "Arm"}, {"x", "Zoe"}, eFirstIsRemoved, {77}},
        {{"Arm", "Arm"}, {"Arm", "Arm"}, eFirstIsRemoved, {77}},
    };
    // The four rounds combine two versions with two orders: 0 and 1 write version 6, 2 and 3
    // version 7, and odd rounds add the second source first.
    for (int i = 0; i < 4; ++i) {
        for (const auto& [added, renamed, way, values] : cases) {
            mFormat = i < 2 ? kNyx6Formats[0] : kNyx7Formats[0];
            mScene = KNyxScene::Create(mManager, "");
            auto* constraint = KNyxConstraintParent::Create(mScene, "follow");
            KNyxNode* sources[] = {AddNode(mScene, added[0]), AddNode(mScene, added[1])};
            for (int source : {i % 2, 1 - i % 2}) {
                if (way == eSecondIsConnected && constraint->GetConstraintSourceCount() == 1)
                    constraint->Sources.ConnectSrcObject(sources[source]);
                else
                    constraint->AddConstraintSource(sources[source],
                                                    way == eFirstIsRemoved && source == 0 ? 30 : 70);
            }
            constraint->SetRotationOffset(sources[0], {3, 3, 3});
            constraint->SetRotationOffset(sources[1], {7, 7, 7});
            if (way == eFirstIsRemoved)
                constraint->Sources.DisconnectSrcObject(sources[0]);
            // Renamed after weights and offsets were set, so these were stored under the earlier
            // names.
            for (int source : {0, 1})
                sources[source]->SetName(renamed[source]);
            mScene = ThereAndBack();
            constraint = mScene->GetSrcObject<KNyxConstraintParent>();
            auto getValues = [constraint](KNyxObject* source) {
                return constraint->GetSourceWeight(source) + constraint->GetRotationOffset(source)[0];
            };
            std::vector<double> read;
            for (int j = 0; KNyxObject* source = constraint->GetConstraintSource(j); ++j)
                read.push_back(getValues(source));
            KNyxObject* last = constraint->GetConstraintSource(int(read.size()) - 1);
            // With two sources the first one leaves, and the last must still have the value it had
            // before. A single source stays, since there would be nothing left to ask.
            if (read.size() > 1)
                constraint->Sources.DisconnectSrcObject(constraint->GetConstraintSource(0));
            EXPECT_EQ(getValues(last), read.back());
            // The order of the sources depends on the round, so it is evened out here. This must
            // follow the check above, which needs the last value in its place.
            std::ranges::sort(read);
            EXPECT_EQ(read, values) << renamed[1] << " " << i;
        }
    }
}

TEST_P(Nyx7Losses, KeepsTheWeightOfASourceThatGetsTheNameOfOthers)
{
    auto* constraint = KNyxConstraintPosition::Create(mScene, "follow");
    // The weights run from 10 to 13 in the order of the names. If equal names were told apart by a
    // suffix, the third could clash with the second.
    for (double weight = 10; const char* name : {"Hand", "Hand", "Hand#2", "Glove"})
        constraint->AddConstraintSource(AddNode(mScene, name), weight++);
    mScene = ThereAndBack();
    constraint = mScene->GetSrcObject<KNyxConstraintPosition>();
    // Renamed after the import, so a third source now goes by the name that two others have, and
    // none may take the weight of another.
    mScene->FindNodeByName("Glove")->SetName("Hand");
    std::vector<double> weights;
    for (int i = 0; KNyxObject* source = constraint->GetConstraintSource(i); ++i)
        weights.push_back(constraint->GetSourceWeight(source));
    std::ranges::sort(weights);
    EXPECT_EQ(weights, (std::vector<double>{10, 11, 12, 13}));
}

/// Version 6 has the name of the document in front of that of the source.
TEST_P(Nyx7Losses, KeepsTheWeightOfASourceInsideOfADocument)
{
    for (int format : {kNyx6Formats[0], kNyx7Formats[0]}) {
        mFormat = format;
        mScene = KNyxScene::Create(mManager, "");
        auto* props = KNyxDocument::Create(mScene, "props");
        KNyxConstraintPosition::Create(props, "follow")
            ->AddConstraintSource(KNyxNode::Create(props, "lamp"), 30);
        mScene = ThereAndBack();
        const auto* constraint = mScene->GetSrcObject<KNyxDocument>()->GetSrcObject<KNyxConstraintPosition>();
        ASSERT_TRUE(constraint && constraint->GetConstraintSourceCount() == 1);
        // A new name after the import shows that the weight is tied to the source and not looked
        // up by the name in the file.
        constraint->GetConstraintSource(0)->SetName("sun");
        EXPECT_EQ(constraint->GetSourceWeight(constraint->GetConstraintSource(0)), 30);
    }
}

TEST_P(Nyx7Losses, KeepsTheAnimatedWeightOfARenamedSource)
{
    KNyxNode* source = AddNode(mScene, "n");
    auto* constraint = KNyxConstraintPosition::Create(mScene, "follow");
    constraint->AddConstraintSource(source, 50);
    KNyxAnimLayer* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, "take"), "base");
    // The curve is attached while the property is still named after "n".
    constraint->FindProperty("n.Weight").GetCurve<KNyxAnimCurveKFCurve>(layer, nullptr, true)->KeyInsert(0);
    source->SetName("z");

    KNyxScene* scene = ThereAndBack();
    // The property is looked up by the new name of the source, and the curve must have come along
    // with it.
    KNyxProperty weight = scene->GetSrcObject<KNyxConstraintPosition>()->FindProperty("z.Weight");
    EXPECT_TRUE(weight.GetCurve<KNyxAnimCurveKFCurve>(scene->GetSrcObject<KNyxAnimLayer>()));
}
