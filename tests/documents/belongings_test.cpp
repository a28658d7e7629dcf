/*
 * Checks what comes along, what stays behind and what is shared when nodes go from one scene into
 * another, or are copied or converted: meshes, skins, shapes, materials, rigs, motion and the
 * spans of takes. A typical test builds a scene, moves a node with AddChild, often ends a scene,
 * and then looks both at the objects in memory and at a file. For the file, InFile saves the
 * scene, reads it into a fresh one and hands a named node to a function, whose answer is compared
 * with the expected one. Ending a scene before the last look shows whether anything still hangs on
 * it.
 */
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

namespace
{

/// A group below the root with a body (mesh, skin, shape, material with a texture), its bone, and motion.
KNyxNode* AddModel(KNyxScene& scene, const KString& name)
{
    KNyxSdkManager* manager = scene.GetNyxSdkManager();
    // Names are the model's name plus the part, and the group has an empty part. So "hero" gives
    // "hero", "hero body" and "hero bone", the names by which the tests look nodes up.
    auto addNode = [&](KNyxNode* parent, const char* part) {
        KNyxNode* node = KNyxNode::Create(&scene, name + part);
        parent->AddChild(node);
        return node;
    };
    KNyxNode* group = addNode(scene.GetRootNode(), "");
    // The body has to be added before the bone, since tests reach them as GetChild(0) and
    // GetChild(1) of the group.
    KNyxNode* body = addNode(group, " body");
    KNyxNode* bone = addNode(group, " bone");
    bone->SetNodeAttribute(KNyxSkeleton::Create(&scene, name + " bone"));

    KNyxMesh* mesh = KNyxMesh::Create(&scene, name + " body");
    body->SetNodeAttribute(mesh);
    mesh->InitControlPoints(3);
    // One triangle over the three control points. ~2 is -3, so the last corner differs in sign
    // from the plain indices 0 and 1.
    mesh->SetPolygons(std::vector{0, 1, ~2});
    // Made with the manager instead of the scene, unlike the other parts, so the scene is not
    // named as its home here. It belongs to the model through the mesh that uses it.
    KNyxShape* shape = KNyxShape::Create(manager, name + " smile");
    shape->InitControlPoints(3);
    mesh->AddShape(shape, "smile");
    KNyxSkin* skin = KNyxSkin::Create(&scene, name + " skin");
    KNyxCluster* cluster = KNyxCluster::Create(&scene, name + " cluster");
    mesh->AddDeformer(skin);
    skin->AddCluster(cluster);
    cluster->SetLink(bone);
    cluster->AddControlPointIndex(1, 0.5);

    auto* paint = KNyxSurfacePhong::Create(&scene, name + " paint");
    body->AddMaterial(paint);
    paint->FindProperty(KNyxSurfaceMaterial::sDiffuse)
        .ConnectSrcObject(KNyxTexture::Create(&scene, name + " cloth"));

    // A second model in the same scene joins the stack that is there, so both share one "walk"
    // with one layer. A new stack for each would break the tests that count stacks and members.
    auto* stack = KNyxCast<KNyxAnimStack>(scene.FindSrcObject(KNyxAnimStack::ClassId, "walk"));
    if (!stack)
        KNyxAnimLayer::Create(stack = KNyxAnimStack::Create(&scene, "walk"), "base");
    auto* layer = stack->GetSrcObject<KNyxAnimLayer>();
    auto* curve = body->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true);
    // A single key is enough for Show to report motion, and its time does not matter there.
    curve->GetKFCurve().KeyInsert(1000);
    return group;
}

/// What the node shows: "3 points smile bound to hero bone | hero paint hero cloth | 1 key".
std::string Show(KNyxNode* node)
{
    // A node that was not found becomes text, so a failed lookup shows up as a readable difference
    // in the comparison.
    if (!node)
        return "no node";
    std::string text;
    if (KNyxMesh* mesh = node->GetMesh()) {
        text = std::to_string(mesh->GetControlPointsCount()) + " points";
        for (int i = 0; i < mesh->GetShapeCount(); ++i)
            text += std::string(" ") + mesh->GetShapeName(i);
        const auto* skin = mesh->GetSrcObject<KNyxSkin>();
        // Only the first cluster is looked at, which is enough for the models here, as they have
        // one. A skin without clusters or a cluster without a link adds nothing to the text.
        const KNyxNode* bone = skin && skin->GetClusterCount() > 0 ? skin->GetCluster(0)->GetLink() : nullptr;
        text += bone ? std::string(" bound to ") + bone->GetName() : "";
    }
    if (KNyxSurfaceMaterial* material = node->GetMaterial(0)) {
        text += std::string(" | ") + material->GetName();
        const auto* texture =
            material->FindProperty(KNyxSurfaceMaterial::sDiffuse).GetSrcObject<KNyxTexture>();
        text += texture ? std::string(" ") + texture->GetName() : "";
    }
    KNyxScene* scene = node->GetScene();
    // Has to be in place before the curve is asked for by the name of its take on the next line,
    // and stays until the function returns.
    KStacksAsTakes takes(*scene); // version 6 comes back as such
    const KFCurve* curve = node->LclTranslation.GetKFCurve("X", "walk");
    // The text is the same for any number of keys above zero. It tells whether there is motion,
    // not how much.
    return text + (curve && curve->KeyGetCount() > 0 ? " | 1 key" : "");
}

// Writers and readers are numbered apart, so the two constants cannot stand in for each other: the
// first goes into mFormat, the second into SetFileFormat.
constexpr int kColladaWriter = 9, kColladaReader = 4;
// What Show must give for the "hero body" of AddModel if nothing was lost: mesh and shape, the
// bone of the skin, material and texture, and the motion.
constexpr const char* kBody = "3 points smile bound to hero bone | hero paint hero cloth | 1 key";

} // namespace

class Belongings : public Nyx7Test
{
protected:
    // This scene exists before a test makes any of its own, so it is the oldest one.
    // SharedMembersOfAnEndingSceneGoToTheOldestOthers rests on that.
    Belongings() { mScene = KNyxScene::Create(mManager, "new"); }

    /// The function's answer for a node as a file of the scene has it.
    template <class Function>
    auto InFile(KNyxScene* scene, const char* name, Function function)
    {
        // The importer below reads mPath, so the export has to come first. Each call writes the
        // scene anew, which lets a test change a scene and ask again.
        Export(scene);
        KNyxScene* copy = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        if (mFormat == kColladaWriter)
            importer->SetFileFormat(kColladaReader);
        // A failure is noted but does not end the test, so the function is still called. Show and
        // DescribeNode accept a null node for such cases.
        EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(copy))
            << importer->GetLastErrorString();
        importer->Destroy();
        // The answer is taken while the copy still lives, and the copy is gone when the caller
        // gets it. A function must therefore return a value such as a string or a number, not a
        // pointer into the scene.
        auto answer = function(copy->FindNodeByName(name));
        copy->Destroy();
        return answer;
    }

    // Describes a node in a form that can be compared across scenes; null gives an empty
    // description. Entries about the order of users are dropped, so a difference in that order
    // alone does not fail a comparison.
    static KDescription DescribeNode(KNyxNode* node)
    {
        KDescription description = node ? Describe(*node) : KDescription();
        std::erase_if(description, [](const auto& entry) { return entry.first.ends_with("order of users"); });
        return description;
    }
};
// Every test of this fixture runs twice, with the parameters 0 and 3. The Collada tests set
// mFormat themselves.
INSTANTIATE_TEST_SUITE_P(Forms, Belongings, testing::Values(0, 3));

TEST_P(Belongings, MergedScenesKeepAll)
{
    // The flag is used as an index: false moves the content of "b" into "a", true that of "a" into
    // "b". So each scene is once the one that stays and once the one that ends.
    for (const bool isReversed : {false, true}) {
        KNyxScene* scenes[] = {KNyxScene::Create(mManager, "a"), KNyxScene::Create(mManager, "b")};
        KDescription descriptions[2], inFiles[2];
        const char* const names[] = {"hero", "dragon"};
        for (int i : {0, 1}) {
            AddModel(*scenes[i], names[i]);
            // Both descriptions are taken before the merge. Later, file is compared with file and
            // memory with memory, so what saving alone changes does not count as a loss.
            inFiles[i] = InFile(scenes[i], names[i], DescribeNode);
            descriptions[i] = DescribeNode(scenes[i]->FindNodeByName(names[i]));
        }
        KNyxScene* scene = scenes[isReversed];
        KNyxScene* other = scenes[!isReversed];
        // AddChild takes the node away from its former parent, so child 0 is the next one each
        // time and the loop ends when the root has no more children.
        while (KNyxNode* node = other->GetRootNode()->GetChild(0))
            scene->GetRootNode()->AddChild(node);
        EXPECT_EQ(other->GetMemberCount(), 4) << "the root node, the settings and the stack with its layer";
        // The other scene ends before the comparison, so anything the moved nodes still had there
        // would now be missing.
        other->Destroy();
        for (int i : {0, 1}) {
            EXPECT_EQ(FindSurprises(descriptions[i], DescribeNode(scene->FindNodeByName(names[i]))), "");
            EXPECT_EQ(FindSurprises(inFiles[i], InFile(scene, names[i], DescribeNode)), "");
        }
        scene->Destroy();
    }
}

TEST_P(Belongings, NodesThatWereTakenOutBringAllIntoAnotherScene)
{
    // The hero's nodes go over in three ways: the group alone through AddNode, the group below the
    // new root, or each of the three nodes on its own.
    enum EWay { eAlone, eBelowRoot, eEachFromLast };
    for (const EWay way : {eAlone, eBelowRoot, eEachFromLast}) {
        KNyxScene* scene = KNyxScene::Create(mManager, "new");
        KNyxScene* old = KNyxScene::Create(mManager, "old");
        KNyxNode* hero = AddModel(*old, "hero");
        auto* pose = KNyxPose::Create(old, "pose");
        pose->Add(hero, KNyxMatrix(), false, true);
        KNyxNode* bare = KNyxNode::Create(old, "bare");
        pose->Add(bare, KNyxMatrix(), false, true);
        // The group and its body also move in a take "run", next to the stack "walk" of AddModel,
        // so motion of both kinds has to come along.
        hero->LclTranslation.GetKFCurveNode(true, "run");
        hero->GetChild(0)->LclTranslation.GetKFCurveNode(true, "run");
        KNyxTakeInfo info;
        info.mName = "run";
        info.mLocalTimeSpan = {3, 9};
        EXPECT_TRUE(old->SetTakeInfo(info));

        // Node 0 is the root, and 1 to 3 are group, body and bone. Going from 3 down to 1 keeps
        // the lower indices valid while nodes are removed; the other two ways take only node 1.
        for (int i = way == eEachFromLast ? 3 : 1; i > 0; --i) {
            KNyxNode* node = old->GetNode(i);
            old->RemoveNode(node);
            way == eBelowRoot ? scene->GetRootNode()->AddChild(node) : scene->AddNode(node);
        }
        // The pose holds the hero and this node. It is moved last, so that afterwards no node of
        // the pose is left in the old scene and the pose is expected in the new one.
        old->RemoveNode(bare);
        scene->AddNode(bare);
        EXPECT_EQ(pose->GetDocument(), scene);
        EXPECT_EQ(old->GetGeometryCount(), 0);
        EXPECT_TRUE(scene->GetTakeInfo("run") &&
                    scene->GetTakeInfo("run")->mLocalTimeSpan == info.mLocalTimeSpan);
        old->Clear();
        // The root, the three nodes of the hero and the bare one. The old scene was cleared just
        // before, and that must not reach any of them.
        EXPECT_EQ(scene->GetNodeCount(), 5);
        EXPECT_EQ(InFile(scene, "hero body", Show), kBody);
    }
}

TEST_P(Belongings, RigsFollowTheLastOfTheirNodes)
{
    KNyxScene* old = KNyxScene::Create(mManager, "old");
    std::vector<KNyxNode*> nodes = {AddModel(*old, "hero"), AddModel(*old, "dragon")};
    auto* character = KNyxCharacter::Create(old, "character");
    auto* driver = KNyxCharacter::Create(old, "driver");
    KNyxNode* staying = KNyxNode::Create(old, "staying");
    old->GetRootNode()->AddChild(staying);
    KNyxCharacterLink link;
    link.mNode = staying;
    // The driver is tied to a node that does not move, while the character below is tied to the
    // two that do. Being the character's input must not pull the driver along.
    driver->SetCharacterLink(eCharacterHips, link);
    link.mNode = nodes[0];
    character->SetCharacterLink(eCharacterHips, link);
    link.mNode = nodes[1];
    character->SetCharacterLink(eCharacterHead, link);
    character->SetInput(eCharacterInputCharacter, driver);
    auto* aim = KNyxConstraintAim::Create(old, "aim");
    aim->SetConstrainedObject(nodes[0]);
    aim->AddConstraintSource(nodes[1], 50);
    auto* bindPose = KNyxPose::Create(old, "pose");
    auto* set = KNyxCollection::Create(old, "set");
    // The root of the old scene is in the pose too. It cannot move, so it must not hold the pose
    // back once the other two have left.
    for (KNyxNode* node : {old->GetRootNode(), nodes[0], nodes[1]})
        bindPose->Add(node, KNyxMatrix(), false, true);
    for (KNyxNode* node : nodes)
        set->AddMember(node);
    // This set has no node of its own, only the inner set, so it can follow only by way of that
    // one.
    auto* outerSet = KNyxCollection::Create(old, "set of sets");
    outerSet->AddMember(set);
    KNyxObject* const rig[] = {character, aim, bindPose, set, outerSet};
    for (KNyxNode* node : nodes) {
        // Checked before each move. In the second round the hero has left and the dragon has not,
        // so every part must still be in the old scene; only after the second move may they
        // follow.
        for (const KNyxObject* part : rig)
            EXPECT_EQ(part->GetDocument(), old) << part->GetName();
        mScene->GetRootNode()->AddChild(node);
    }
    for (const KNyxObject* part : rig)
        EXPECT_EQ(part->GetDocument(), mScene) << part->GetName();
    EXPECT_EQ(driver->GetDocument(), old) << "another character follows, but has nodes of its own";
    old->Destroy();
    // Puts four counts into the digits of one number: characters, aim constraints, poses, and the
    // sources of the constraint "aim". One of each gives 1 + 10 + 100 + 1000 = 1111, and a wrong
    // digit tells which kind is off.
    auto countRigs = [](KNyxNode* node) {
        const KNyxScene& scene = *node->GetScene();
        return scene.GetSrcObjectCount<KNyxCharacter>() + 10 * scene.GetSrcObjectCount<KNyxConstraintAim>() +
               100 * scene.GetSrcObjectCount<KNyxPose>() +
               1000 * KNyxCast<KNyxConstraintAim>(scene.FindSrcObject(KNyxConstraintAim::ClassId, "aim"))
                          ->GetConstraintSourceCount();
    };
    EXPECT_EQ(InFile(mScene, "hero", countRigs), 1111);
}

TEST_P(Belongings, SharedMembersOfAnEndingSceneGoToTheOldestOthers)
{
    KNyxScene* newer = KNyxScene::Create(mManager, "newer");
    KNyxScene* old = KNyxScene::Create(mManager, "old");
    auto* pose = KNyxPose::Create(old, "pose");
    auto* set = KNyxCollection::Create(old, "set");
    auto* material = KNyxSurfacePhong::Create(old, "shared");
    // The nodes are made in the old scene and then spread. Two stay, so the pose, the set and the
    // material have no reason to leave yet. "newer" gets its nodes first and has more of them, so
    // if mScene inherits, neither order of use nor number of users has decided it.
    for (KNyxScene* scene : {old, newer, newer, mScene, old}) {
        KNyxNode* node = KNyxNode::Create(old, "node");
        pose->Add(node, KNyxMatrix(), false, true);
        set->AddMember(node);
        node->AddMaterial(material);
        scene->GetRootNode()->AddChild(node);
    }
    old->Destroy();
    for (const KNyxObject* member : std::initializer_list<KNyxObject*>{pose, set, material})
        EXPECT_EQ(member->GetDocument(), mScene) << member->GetName();
}

TEST_P(Belongings, MergedScenesAreInOneColladaFile)
{
    mFormat = kColladaWriter;
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    AddModel(*mScene, "hero");
    AddModel(*other, "dragon");
    // Counts the kinds of parts in the whole scene of the node. The root is left out, since a
    // merged scene still has just one: three nodes then double to six, while with the root four
    // would have to become seven.
    auto count = [](KNyxNode* root) {
        const KNyxScene& scene = *root->GetScene();
        return std::vector{scene.GetNodeCount() - 1,
                           scene.GetSrcObjectCount<KNyxMesh>(),
                           scene.GetSrcObjectCount<KNyxSkin>(),
                           scene.GetMaterialCount(),
                           scene.GetTextureCount(),
                           scene.GetSrcObjectCount<KNyxSkeleton>()};
    };
    const std::vector<int> one = InFile(mScene, "RootNode", count);
    // Without this, a kind that is missing from the file would pass the comparison below, as zero
    // doubled is zero.
    EXPECT_THAT(one, testing::Each(testing::Gt(0)));
    mScene->GetRootNode()->AddChild(other->GetRootNode()->GetChild(0));
    other->Destroy();
    // The single hero as it came back from a file is the measure, not the scene in memory, so only
    // the effect of the merge is compared.
    const std::vector<int> both = InFile(mScene, "RootNode", count);
    for (size_t i = 0; i < one.size(); ++i)
        EXPECT_EQ(both[i], 2 * one[i]) << i;
}

TEST_P(Belongings, MotionOfMergedScenesIsInColladaFiles)
{
    mFormat = kColladaWriter;
    for (const char* name : {"ball", "box"}) {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxNode* node = KNyxNode::Create(scene, name);
        scene->GetRootNode()->AddChild(node);
        KFCurve& curve = *node->LclTranslation.GetKFCurveNode(true, "walk")->FindRecursive("X")->FCurveGet();
        curve.KeyInsert(0);
        // KeyInsert returns the index of the new key, which KeySetValue needs. The key lies one
        // second after the first.
        curve.KeySetValue(curve.KeyInsert(KTime::kTicksPerSecond), 5);
        scene->SetCurrentTake("walk");
        // Both scenes have a take of the same name, so the second ball or box arrives where a
        // "walk" is already known. Its own scene ends right after, before the file is written.
        mScene->GetRootNode()->AddChild(node);
        scene->Destroy();
    }
    auto hasKeys = [](KNyxNode* node) { return node->LclTranslation.GetKFCurve("X") != nullptr; };
    EXPECT_TRUE(InFile(mScene, "ball", hasKeys) && InFile(mScene, "box", hasKeys));
}

TEST_P(Belongings, MotionThatTwoScenesShareIsInColladaFiles)
{
    mFormat = kColladaWriter;
    KNyxScene* old = KNyxScene::Create(mManager, "old");
    KNyxLight* light = KNyxLight::Create(old, "light");
    KNyxAnimLayer* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(old, "flicker"), "Base");
    light->Intensity.GetCurve<KNyxAnimCurveKFCurve>(layer, nullptr, true)->KeyInsert(0);
    for (KNyxScene* scene : {old, mScene}) {
        KNyxNode* lamp = KNyxNode::Create(scene, "lamp");
        // One light hangs on a lamp in each scene, but its curve is in a layer of the old scene
        // only. The file of either scene still has to contain the keys.
        lamp->SetNodeAttribute(light);
        scene->GetRootNode()->AddChild(lamp);
    }
    auto countKeys = [](KNyxNode* lamp) {
        const KFCurve* curve = lamp->GetLight()->Intensity.GetKFCurve(nullptr);
        return curve ? curve->KeyGetCount() : 0;
    };
    // A stack of the same name without any layer, and with a shorter span than the 0 to 9 given to
    // the old one. Saving mScene meets both, and must neither lose the keys nor stretch this
    // stack.
    auto* shorter = KNyxAnimStack::Create(mScene, "flicker");
    shorter->SetLocalTimeSpan({0, 5});
    old->GetSrcObject<KNyxAnimStack>()->SetLocalTimeSpan({0, 9});
    for (KNyxScene* scene : {old, mScene})
        EXPECT_GT(InFile(scene, "lamp", countKeys), 0) << scene->GetName();
    EXPECT_EQ(shorter->GetLocalTimeSpan(), KTimeSpan(0, 5)) << "a save changes nothing";
}

TEST_P(Belongings, LayersStayInOrder)
{
    auto* stack = KNyxAnimStack::Create(mScene, "walk");
    KNyxAnimLayer::Create(stack, "Base");
    KNyxNode* node = KNyxNode::Create(mScene, "ball");
    // Only the upper layer moves the node; "Base" is empty. It must still come along, and come
    // first, or "Over" would become the lowest layer in the new scene.
    node->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(KNyxAnimLayer::Create(stack, "Over"), "X", true);
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    other->GetRootNode()->AddChild(node);
    EXPECT_STREQ(other->GetSrcObject<KNyxAnimStack>()->GetSrcObject<KNyxAnimLayer>()->GetName(), "Base");

    // Also where the stack is known.
    node->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(
        KNyxAnimLayer::Create(other->GetSrcObject<KNyxAnimStack>(), "Top"), "X", true);
    KNyxScene* third = KNyxScene::Create(mManager, "third");
    auto* known = KNyxAnimStack::Create(third, "walk");
    KNyxAnimLayer::Create(known, "BaseLayer");
    // Removes one of the node's two curve nodes, so one of the upper layers no longer moves it.
    // Both names are expected in the third scene all the same.
    node->LclTranslation.GetSrcObject<KNyxAnimCurveNode>(0)->Destroy(true);
    third->GetRootNode()->AddChild(node);
    std::string names;
    for (int i = 0; const auto* layer = known->GetSrcObject<KNyxAnimLayer>(i); ++i)
        names += std::string(layer->GetName()) + " ";
    // The node comes from a stack with the layers Base, Over and Top, and the known stack has
    // BaseLayer. Three names instead of four mean that the two lowest layers were taken as one in
    // spite of their names.
    EXPECT_EQ(names, "BaseLayer Over Top ");
}

TEST_P(Belongings, MotionKeepsTheWeightOfItsLayer)
{
    KNyxNode* nodes[2];
    for (KNyxNode*& node : nodes) {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        auto* stack = KNyxAnimStack::Create(scene, "walk");
        KNyxAnimLayer::Create(stack, "Base");
        auto* over = KNyxAnimLayer::Create(stack, "Over");
        over->Weight.Set(node == nodes[0] ? 0.25 : 0.5);
        node = KNyxNode::Create(scene, "ball");
        for (KNyxProperty property : {node->LclTranslation, node->LclRotation})
            property.GetCurve<KNyxAnimCurveKFCurve>(over, "X", true)->KeyInsert(0);
        mScene->GetRootNode()->AddChild(node);
        scene->Destroy();
    }
    // The base layers become one, but the two layers "Over" weigh 0.25 and 0.5 and must stay
    // apart: 1 + 2 = 3. Translation and rotation of a node share their layer, or there would be
    // more.
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxAnimLayer>(), 3);
    for (const KNyxNode* node : nodes) {
        for (const KNyxProperty property : {node->LclTranslation, node->LclRotation})
            EXPECT_EQ(property.GetSrcObject<KNyxAnimCurveNode>()->GetDstObject<KNyxAnimLayer>()->Weight.Get(),
                      node == nodes[0] ? 0.25 : 0.5);
    }
}

TEST_P(Belongings, MotionOfARemovedStackJoinsNoOther)
{
    KNyxNode* node = KNyxNode::Create(mScene, "ball");
    for (const KNyxProperty& property : {node->LclRotation, node->LclTranslation}) {
        auto* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, property.GetName()), "base");
        KNyxProperty(property).GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true)->KeyInsert(0);
    }
    // The curves for the rotation lose their stack but the node keeps its other motion. When it
    // moves, the new scene's only layer must have the one curve node of the translation; two would
    // mean that the stray motion had joined it.
    mScene->FindSrcObject(KNyxAnimStack::ClassId, node->LclRotation.GetName())->Destroy();
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    other->GetRootNode()->AddChild(node);
    const auto* left = other->GetSrcObject<KNyxAnimStack>()->GetSrcObject<KNyxAnimLayer>();
    EXPECT_EQ(left->GetSrcObjectCount<KNyxAnimCurveNode>(), 1);
}

TEST_P(Belongings, TakesKeepTheirSpans)
{
    KNyxNode* node = KNyxNode::Create(mScene, "ball");
    node->LclTranslation.GetKFCurveNode(true, "walk")->FindRecursive("X")->FCurveGet()->KeyInsert(5);
    KNyxTakeInfo info;
    info.mName = "walk";
    // The only key is at 5, so a span of 3 to 9 cannot be worked out from the keys. It has to come
    // from the take itself.
    info.mLocalTimeSpan = {3, 9};
    EXPECT_TRUE(mScene->SetTakeInfo(info));
    // The copy has to be made first, while the node is still in mScene; the second round moves the
    // node itself away.
    for (const bool isCopied : {true, false}) {
        KNyxScene* other = KNyxScene::Create(mManager, "other");
        other->GetRootNode()->AddChild(
            !isCopied ? node
                      : static_cast<KNyxNode*>(KCloneNyxObject(node, other, KNyxCloneManager::sConnectToClone,
                                                               0, KNyxObject::eCloneCopy, {}, 1)));
        ASSERT_TRUE(other->GetTakeInfo("walk"));
        EXPECT_EQ(other->GetTakeInfo("walk")->mLocalTimeSpan, KTimeSpan(3, 9));
    }
}

TEST_P(Belongings, MotionPlaysToItsEndInAShorterTake)
{
    // The spans are 1 to 3, 1 to 9 and 1 to 5. The second scene must lengthen what the first
    // brought, and the third must not shorten it again, so 1 to 9 is left for the take "walk" as
    // well as for the stack "run".
    for (const KTime stop : {3, 9, 5}) {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxNode* node = KNyxNode::Create(scene, "ball");
        node->LclTranslation.GetKFCurveNode(true, "walk")->FindRecursive("X")->FCurveGet()->KeyInsert(stop);
        KNyxTakeInfo info;
        info.mName = "walk";
        info.mLocalTimeSpan = {1, stop};
        EXPECT_TRUE(scene->SetTakeInfo(info));
        auto* stack = KNyxAnimStack::Create(scene, "run");
        stack->SetLocalTimeSpan({1, stop});
        auto* layer = KNyxAnimLayer::Create(stack, "Base");
        node->LclRotation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true)->KeyInsert(stop);
        mScene->GetRootNode()->AddChild(node);
        scene->Destroy();
    }
    EXPECT_EQ(mScene->GetTakeInfo("walk")->mLocalTimeSpan, KTimeSpan(1, 9));
    EXPECT_EQ(mScene->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), KTimeSpan(1, 9));
}

TEST_P(Belongings, MotionOfWhichNothingIsToldIsAsLongAsItsKeys)
{
    KNyxNode* node = KNyxNode::Create(mScene, "ball");
    node->LclTranslation.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet()->KeyInsert(0);
    KNyxTakeInfo info;
    info.mName = "walk";
    info.mLocalTimeSpan = {0, 2};
    EXPECT_TRUE(mScene->SetTakeInfo(info));
    // Both scenes have a key at 9. The first says nothing about the length, so the take grows to
    // 9; the second has a stack that ends at 5, and this counts for more than the key.
    for (const KTime stop : {9, 5}) { // the second scene has trimmed its clip, by the stack
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        node = KNyxNode::Create(scene, "ball");
        node->LclTranslation.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet()->KeyInsert(9);
        if (stop == 5)
            KNyxAnimStack::Create(scene, "walk")->SetLocalTimeSpan({0, stop});
        // The round before has stretched the take to 9. Without going back to 2, the second round
        // could not show that the take grows to 5 and no further.
        mScene->GetTakeInfo("walk")->mLocalTimeSpan = {0, 2};
        mScene->GetRootNode()->AddChild(node);
        EXPECT_EQ(mScene->GetTakeInfo("walk")->mLocalTimeSpan, KTimeSpan(0, stop));
    }
}

TEST_P(Belongings, MotionPlaysToItsEndWhereTakesMeetStacks)
{
    // Makes a scene with a ball that moves from 1 to the given time in "walk", told either by a
    // take or by a stack and its layer. Both forms have their only key at the end of the span.
    auto makeScene = [&](bool hasTakes, KTime stop) {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxNode* node = KNyxNode::Create(scene, "ball");
        scene->GetRootNode()->AddChild(node);
        if (hasTakes) {
            node->LclTranslation.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet()->KeyInsert(stop);
            KNyxTakeInfo info;
            info.mName = "walk";
            info.mLocalTimeSpan = {1, stop};
            EXPECT_TRUE(scene->SetTakeInfo(info));
        } else {
            auto* stack = KNyxAnimStack::Create(scene, "walk");
            stack->SetLocalTimeSpan({1, stop});
            auto* layer = KNyxAnimLayer::Create(stack, "Base");
            node->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true)->KeyInsert(stop);
        }
        return scene;
    };
    for (const bool joinTakes : {true, false}) {
        for (const KTime stop : {3, 9}) {
            // The two scenes are of opposite kinds, and the one that stays ends at 5. Joining
            // motion that ends at 3 must leave 5, and one that ends at 9 must lead to 9.
            KNyxScene* scene = makeScene(!joinTakes, 5);
            KNyxScene* joining = makeScene(joinTakes, stop);
            scene->GetRootNode()->AddChild(joining->GetRootNode()->GetChild(0));
            joining->Destroy();
            const KTimeSpan span(1, std::max<KTime>(stop, 5));
            {
                // Each view of the scene lives in a block of its own, so the one as stacks is gone
                // before the one as takes is made.
                const KTakesAsStacks stacks(*scene);
                EXPECT_EQ(scene->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), span) << joinTakes;
            }
            {
                const KStacksAsTakes takes(*scene);
                EXPECT_EQ(scene->GetTakeInfo("walk")->mLocalTimeSpan, span) << joinTakes;
            }

            // What a stack moves goes on alone, into a scene of takes.
            KNyxScene* next = makeScene(true, stop + 1);
            // The scene's own ball is child 0 and the joined one child 1. If takes joined, the
            // scene itself had the stack, so child 0 is the one to move on; otherwise it is child
            // 1.
            next->GetRootNode()->AddChild(scene->GetRootNode()->GetChild(joinTakes ? 0 : 1));
            // With a stop of 3 this is the larger of 5 and 4, with 9 the larger of 9 and 10. If
            // the joined ball has a stack that ended at 3, the result is still 5: it brings the
            // length reached in the merged scene, not that of its own key.
            const KTimeSpan all(1, std::max(span.GetStop(), stop + 1));
            EXPECT_EQ(next->GetTakeInfo("walk")->mLocalTimeSpan, all) << joinTakes;
            const KTakesAsStacks stacks(*next);
            EXPECT_EQ(next->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), all) << joinTakes;
        }
    }
}

TEST_P(Belongings, InstancesKeepTheirOwnBonesTargetsAndTakesInFiles)
{
    KNyxNode* hero = AddModel(*mScene, "hero");
    // The body now needs the bone twice, as the link of its skin and as its target. In the copy
    // both must lead to the copied bone.
    hero->GetChild(0)->SetTarget(hero->GetChild(1));
    hero->GetChild(0)->LclRotation.GetKFCurveNode(true, "run")->FindRecursive("X")->FCurveGet()->KeyInsert(0);
    const KNyxCloneManager::CloneSetElement element(KNyxCloneManager::sConnectToClone);
    KNyxCloneManager::CloneSet set;
    set.Insert(hero, element);
    // Adds what the hero depends on to the set, so the clones can be connected with each other
    // instead of with the originals.
    KNyxCloneManager().AddDependents(set, hero, element, {}, KNyxCloneManager::sMaximumCloneDepth);
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    EXPECT_TRUE(KNyxCloneManager().Clone(set, other));
    KNyxNode* body = other->FindNodeByName("hero body");
    // Only the copy loses this take. The original still has it, and a file of the copy must not
    // bring it back.
    EXPECT_TRUE(body->RemoveTakeNode("run"));
    auto hasOwnParts = [](KNyxNode* node) {
        const KNyxNode* bone = node->GetParent()->GetChild(1);
        return node->GetMesh()->GetSrcObject<KNyxSkin>()->GetCluster(0)->GetLink() == bone &&
               node->GetTarget() == bone && !node->FindTakeNode("run");
    };
    EXPECT_TRUE(InFile(other, "hero body", hasOwnParts));

    body->GetParent()->GetChild(1)->Destroy();
    // A skin may come back without clusters or with one that has no link; both count as boneless.
    // The skin itself has to be there.
    auto isBoneless = [](KNyxNode* node) {
        const auto* skin = node->GetMesh()->GetSrcObject<KNyxSkin>();
        return skin && (skin->GetClusterCount() == 0 || !skin->GetCluster(0)->GetLink());
    };
    EXPECT_TRUE(InFile(other, "hero body", isBoneless));

    // The same body is stripped further and saved again. Neither target nor skin may return from
    // what it had before, and the mesh must keep its three points.
    body->SetTarget(nullptr);
    body->GetMesh()->GetSrcObject<KNyxSkin>()->Destroy();
    auto isPlain = [](KNyxNode* node) {
        return !node->GetTarget() && !node->GetMesh()->GetSrcObject<KNyxSkin>() &&
               node->GetMesh()->GetControlPointsCount() == 3;
    };
    EXPECT_TRUE(InFile(other, "hero body", isPlain));
}

TEST_P(Belongings, WhatTwoScenesShareIsInBothFilesAndOutlivesEither)
{
    for (const bool endsOld : {false, true}) {
        KNyxScene* scene = KNyxScene::Create(mManager, "new");
        KNyxScene* old = KNyxScene::Create(mManager, "old");
        AddModel(*old, "hero");
        KNyxNode* body = old->FindNodeByName("hero body");
        KNyxNode* twin = KNyxNode::Create(old, "twin");
        // The twin shares mesh and material with the body but stays without motion of its own. It
        // alone moves, so both scenes use the same objects from here on.
        twin->SetNodeAttribute(body->GetMesh());
        twin->AddMaterial(body->GetMaterial(0));
        scene->GetRootNode()->AddChild(twin);

        EXPECT_EQ(InFile(old, "hero body", Show), kBody);
        // No bone and no key are expected: the bone is a node of the old scene and does not
        // follow, and the motion is that of the body, not of the twin.
        EXPECT_EQ(InFile(scene, "twin", Show), "3 points smile | hero paint hero cloth");
        (endsOld ? old : scene)->Destroy();
        // The scene that is left has to give the same answer as before the other one ended,
        // whichever of the two that was.
        if (endsOld)
            EXPECT_EQ(InFile(scene, "twin", Show), "3 points smile | hero paint hero cloth");
        else
            EXPECT_EQ(InFile(old, "hero body", Show), kBody);
        (endsOld ? scene : old)->Destroy();
    }
}

TEST_P(Belongings, WhatGeometriesHaveWithoutAConnectionOutlivesItsScene)
{
    for (const bool isCleared : {false, true}) {
        KNyxScene* old = KNyxScene::Create(mManager, "old");
        // Weak pointers become null when their object ends, so the test can ask about objects that
        // may be gone.
        const KNyxWeakPointer<KNyxShape> shape = KNyxShape::Create(old, "smile");
        const KNyxWeakPointer<KNyxTexture> texture = KNyxTexture::Create(old, "cloth");
        const KNyxWeakPointer<KNyxTexture> unused = KNyxTexture::Create(old, "old cloth");
        const KNyxWeakPointer<KNyxCache> cache = KNyxCache::Create(old, "waves");
        KNyxScene* scene = KNyxScene::Create(mManager, "new");
        for (KNyxScene* home : {old, scene}) {
            auto* mesh = KNyxMesh::Create(home, "");
            mesh->AddShape(shape, "smile");
            mesh->AT(texture, 0, KNyxLayerElement::eDiffuseTextures);
            auto* deformer = KNyxVertexCacheDeformer::Create(home, "");
            deformer->SetCache(cache);
            mesh->AddDeformer(deformer);
            // This texture is used by the old scene's mesh alone, so it must end with that scene
            // while the others live on.
            if (home == old)
                mesh->AT(unused, 0, KNyxLayerElement::eDiffuseTextures);
        }
        KNyxObject* const shared[] = {shape, texture, cache};
        // Puts the shared objects back into the old scene, wherever their use may have placed
        // them. Otherwise its end might not concern them at all.
        for (KNyxObject* object : shared)
            object->SetDocument(old);
        isCleared ? old->Clear() : old->Destroy();
        EXPECT_TRUE(shape && shape->GetDocument() == scene);
        EXPECT_TRUE(texture && texture->GetDocument() == scene);
        EXPECT_TRUE(cache && cache->GetDocument() == scene);
        EXPECT_FALSE(unused);
        scene->Destroy();
        // The last scene that used them is gone, so being handed over must not keep them alive for
        // good.
        EXPECT_FALSE(shape || texture || cache);
    }
}

TEST_P(Belongings, AssetsOfAnInnerLibraryStayForTheNodesAroundItAndEndWithThem)
{
    KNyxLibrary* library = KNyxLibrary::Create(mScene, "library");
    AddModel(*mScene, "hero");
    AddModel(*mScene, "dragon");
    const KNyxWeakPointer<KNyxSurfaceMaterial> paint = mScene->FindNodeByName("hero body")->GetMaterial(0);
    // The dragon uses the hero's material too, so that one user stays in mScene when the hero
    // leaves.
    mScene->FindNodeByName("dragon body")->AddMaterial(paint);
    paint->SetDocument(library);
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    other->GetRootNode()->AddChild(mScene->FindNodeByName("hero"));
    // The material lies in the library, and the dragon still needs it there. The hero's new scene
    // only uses it, yet its file must have it.
    EXPECT_EQ(paint->GetDocument(), library);
    EXPECT_EQ(InFile(other, "hero body", Show), kBody);
    other->Destroy();
    // The library is a member of this scene and ends with it, material included. Had the departure
    // of "other" or the clearing left something behind, the count below would exceed two.
    mScene->Clear();
    EXPECT_FALSE(paint);
    EXPECT_EQ(mScene->GetMemberCount(), 2) << "the root node and the settings";
}

TEST_P(Belongings, WhatTheOldSceneNeedsStaysThere)
{
    // Each entry ties a node to something of the old scene that must not be pulled along when that
    // node leaves: a target, the root, or the bones of a skin.
    const std::pair<const char*, std::function<void(KNyxScene&, KNyxNode&)>> uses[] = {
        {"a camera that looks at the hero",
         [](KNyxScene& old, KNyxNode& user) { user.SetTarget(old.FindNodeByName("hero")); }},
        {"a camera that looks at the root",
         [](KNyxScene& old, KNyxNode& user) { user.SetTarget(old.GetRootNode()); }},
        {"a copy of the skinned mesh",
         [](KNyxScene& old, KNyxNode& user) {
             user.SetNodeAttribute(
                 old.FindNodeByName("hero body")->GetMesh()->TypedClone(nullptr, KNyxObject::eCloneCopy));
         }},
        {"a skin that is bound to the root",
         [](KNyxScene& old, KNyxNode& user) {
             auto* mesh = KNyxMesh::Create(&old, "");
             mesh->AddDeformer(KNyxSkin::Create(&old, ""));
             mesh->GetSrcObject<KNyxSkin>()->AddCluster(KNyxCluster::Create(&old, ""));
             mesh->GetSrcObject<KNyxSkin>()->GetCluster(0)->SetLink(old.GetRootNode());
             user.SetNodeAttribute(mesh);
         }},
    };
    for (const auto& [use, connect] : uses) {
        SCOPED_TRACE(use);
        KNyxScene* old = KNyxScene::Create(mManager, "old");
        AddModel(*old, "hero");
        KNyxNode* user = KNyxNode::Create(old, "user");
        old->GetRootNode()->AddChild(user);
        // The tie has to exist before the move, since the move is what could drag the hero along.
        connect(*old, *user);
        mScene->GetRootNode()->AddChild(user);
        // Root, group, body and bone are still there. The new scene has its root and the user, and
        // the user is destroyed at the end of each round so that this count of two holds for the
        // next.
        EXPECT_EQ(old->GetNodeCount(), 4);
        EXPECT_EQ(mScene->GetNodeCount(), 2);
        EXPECT_EQ(InFile(old, "hero body", Show), kBody);
        user->Destroy();
        old->Destroy();
    }
}

TEST_P(Belongings, ShadersStayWithTheirMaterials)
{
    // "own: Diffuse; shared: Diffuse"
    auto showShaders = [](KNyxNode* node) {
        std::string text;
        KNyxSurfaceMaterial* material = node ? node->GetMaterial(0) : nullptr;
        for (int i = 0; material && i < material->GetImplementationCount(); ++i) {
            const KNyxImplementation* implementation = material->GetImplementation(i);
            const KNyxBindingTable* table = implementation->GetTable(0);
            text += std::string(implementation->GetName()) + ": " +
                    (table ? table->GetEntry(0).GetSource() : "no table") + "; ";
        }
        return text;
    };
    for (const bool endsOld : {false, true}) {
        KNyxScene* scene = KNyxScene::Create(mManager, "new");
        KNyxScene* old = KNyxScene::Create(mManager, "old");
        auto addShader = [&](const char* name, std::initializer_list<const char*> users) {
            KNyxImplementation* implementation = KNyxImplementation::Create(old, name);
            implementation->AddNewTable("root", "shader")->AddNewEntry().SetSource("Diffuse");
            for (const char* user : users)
                old->FindNodeByName(user)->GetMaterial(0)->AddImplementation(implementation);
            return implementation;
        };
        AddModel(*old, "hero");
        AddModel(*old, "dragon");
        addShader("own", {"hero body"});
        // "own" belongs to the hero's material alone, while "shared" is also used by the dragon,
        // which stays. So the shared one must remain in the old scene but be written into both
        // files.
        KNyxImplementation* shared = addShader("shared", {"hero body", "dragon body"});
        scene->GetRootNode()->AddChild(old->FindNodeByName("hero"));
        EXPECT_EQ(shared->GetDocument(), old);
        EXPECT_EQ(InFile(scene, "hero body", showShaders), "own: Diffuse; shared: Diffuse; ");
        EXPECT_EQ(InFile(old, "dragon body", showShaders), "shared: Diffuse; ");

        KNyxLibrary* library = KNyxLibrary::Create(mManager, "shaders");
        if (endsOld) {
            old->Destroy();
            EXPECT_EQ(shared->GetDocument(), scene);
            EXPECT_EQ(InFile(scene, "hero body", showShaders), "own: Diffuse; shared: Diffuse; ");
        }
        // A shader leaves what it shades where it is.
        library->AddMember(shared);
        // The binding table goes along with its shader, but the material that uses the shader does
        // not. After the library has ended, the hero's material must still be in its scene.
        EXPECT_EQ(shared->GetTable(0)->GetDocument(), library);
        EXPECT_EQ(InFile(scene, "hero body", Show), kBody);
        library->Destroy();
        EXPECT_EQ(scene->FindNodeByName("hero body")->GetMaterial(0)->GetDocument(), scene);
        scene->Destroy();
        if (!endsOld)
            old->Destroy();
    }
}

TEST_P(Belongings, CopiesKeepTheirMotion)
{
    AddModel(*mScene, "hero");
    KNyxNode* body = mScene->FindNodeByName("hero body");
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    KNyxAnimLayer::Create(KNyxAnimStack::Create(other, "walk"), "Base"); // as another program calls it
    for (KNyxScene* scene : {mScene, other}) {
        // Nodes are kept out of the cloning, so the bone is not copied with the body. That is why
        // the comparison below looks only at the end of the text and leaves the part about the
        // skin open.
        const KNyxCriteria noNodes = !KNyxCriteria(KNyxNode::ClassId);
        KNyxObject* copy =
            KCloneNyxObject(body, scene, KNyxCloneManager::sConnectToClone, 0, KNyxObject::eCloneCopy,
                            noNodes, KNyxCloneManager::sMaximumCloneDepth);
        copy->SetName("copy");
        scene->GetRootNode()->AddChild(static_cast<KNyxNode*>(copy));
        EXPECT_THAT(InFile(scene, "copy", Show), testing::EndsWith(" | hero paint hero cloth | 1 key"));
        // In the other scene the lowest layer is called "Base" and not "base". The copy's motion
        // must join the stack there and not bring a second "walk".
        EXPECT_EQ(scene->GetSrcObjectCount<KNyxAnimStack>(), 1);
    }
}

TEST_P(Belongings, CurvesWithoutAPropertyAreLeftOut)
{
    KNyxNode* hero = AddModel(*mScene, "hero");
    AddModel(*mScene, "dragon");
    // Kept so that the test can connect this curve node again later. It outlasts the hero, but has
    // no property any more.
    auto* curves = mScene->FindNodeByName("hero body")->LclTranslation.GetSrcObject<KNyxAnimCurveNode>();
    hero->Destroy(true);
    int warningCount = 0;
    KNyxLogCallback listener;
    listener.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &warningCount);
    mManager->GetMessageEmitter().AddListener(listener);
    // Adds one if the node itself shows a key. A dragon with its single curve gives 1 + 1 = 2, and
    // leftover curves of the hero in the file would raise this.
    auto countCurves = [](KNyxNode* node) {
        return node->GetScene()->GetSrcObjectCount<KNyxAnimCurve>() + int(Show(node).ends_with("1 key"));
    };
    // The same goes for those of a copy that a program keeps aside.
    KNyxNode* body = mScene->FindNodeByName("dragon body");
    KCloneNyxObject(body, nullptr, KNyxCloneManager::sConnectToClone, 0, KNyxObject::eCloneCopy, {},
                    KNyxCloneManager::sMaximumCloneDepth);
    EXPECT_EQ(InFile(mScene, "dragon body", countCurves), 2);
    // What still moves keeps those that it shares with them.
    auto* shared = body->LclTranslation.GetSrcObject<KNyxAnimCurveNode>()->GetCurve("X");
    // The stray curve node now uses the dragon's curve as well. The curve must still be written,
    // as the dragon needs it, and be counted once.
    curves->ConnectSrcObject(shared);
    EXPECT_EQ(InFile(mScene, "dragon body", countCurves), 2);
    curves->DisconnectSrcObject(shared);
    // With a property again, the hero's former curve counts: two curves in the file, and one for
    // the key that the group "dragon" now shows, make 3.
    mScene->FindNodeByName("dragon")->LclTranslation.ConnectSrcObject(curves);
    EXPECT_EQ(InFile(mScene, "dragon", countCurves), 3);
    // Taken out before the listener and the counter it writes to go out of scope.
    mManager->GetMessageEmitter().RemoveListener(listener);
    EXPECT_EQ(warningCount, 0);
}

TEST_P(Belongings, ShapesOfCopiesEndWithThem)
{
    AddModel(*mScene, "hero");
    KNyxNode* body = mScene->FindNodeByName("hero body");
    KNyxGeometryConverter converter(mManager);
    // Both copies have shapes of their own, which must end with them. The body's own shape must
    // not, as the steps after the loop still use it.
    for (KNyxMesh* copy : {converter.TriangulateMesh(body->GetMesh()),
                           body->GetMesh()->TypedClone(mScene, KNyxObject::eCloneCopy)}) {
        const KNyxWeakPointer<KNyxShape> shape = copy->GetShape(0);
        copy->Destroy();
        EXPECT_FALSE(shape);
    }

    // A conversion in place ends those of the former geometry, unless another one has them too.
    KNyxWeakPointer<KNyxShape> shape = body->GetMesh()->GetShape(0);
    EXPECT_TRUE(converter.TriangulateInPlace(body));
    EXPECT_FALSE(shape);
    // The conversion gave the body a new mesh, so its shape has to be fetched again. The mesh made
    // on the next line uses it too, and so it must outlive the second conversion.
    shape = body->GetMesh()->GetShape(0);
    KNyxMesh::Create(mScene, "")->AddShape(shape, "smile");
    EXPECT_TRUE(converter.TriangulateInPlace(body));
    EXPECT_TRUE(shape);
    EXPECT_EQ(body->GetMesh()->GetShapeCount(), 1);
}

TEST_P(Belongings, EachSceneKeepsItsCurrentTakeAndFrameRate)
{
    struct KFile
    {
        const char* take;
        double rate;
        std::string path;
        KNyxImporter* importer = nullptr;
    } files[] = {
        {"walk", 15, mFolder / "a.nyx"}, {"run", 12.5, mFolder / "b.nyx"}, {"fall", 24, mFolder / "c.nyx"}};
    for (KFile& file : files) {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxNode* node = KNyxNode::Create(scene, "ball");
        scene->GetRootNode()->AddChild(node);
        // All three files have the same takes and differ only in the current one and the rate, so
        // a value taken from the wrong file is noticed.
        for (const char* take : {"walk", "run", "fall"})
            node->LclTranslation.GetKFCurveNode(true, take)->FindRecursive("X")->FCurveGet()->KeyInsert(0);
        scene->SetCurrentTake(file.take);
        // 15 and 12.5 are stored as custom rates and 24 as a time mode, so both ways of giving a
        // rate are covered.
        if (file.rate != 24)
            scene->GetGlobalTimeSettings().SetCustomFrameRate(file.rate);
        else
            scene->GetGlobalTimeSettings().SetTimeMode(KTime::eFrames24);
        mPath = file.path;
        Export(scene);
        scene->Destroy();
    }
    // The first round writes the scenes back to their files, so the second reads what the first
    // has saved.
    for (int round = 0; round < 2; ++round) {
        KNyxScene* scenes[3];
        // All importers are opened and asked for their takes before any of them imports. What one
        // has read must not replace what another keeps for its own scene.
        for (KFile& file : files) {
            file.importer = KNyxImporter::Create(mManager, "");
            EXPECT_TRUE(file.importer->Initialize(file.path.c_str()));
            file.importer->GetTakeCount();
        }
        // Another order than that of opening, so the importer that was opened last is not the
        // first to import. All three scenes are then alive together when they are checked.
        for (int i : {1, 0, 2}) {
            scenes[i] = KNyxScene::Create(mManager, "");
            EXPECT_TRUE(files[i].importer->Import(scenes[i]));
            files[i].importer->Destroy();
        }
        for (int i = 0; i < 3; ++i) {
            EXPECT_STREQ(scenes[i]->GetCurrentTakeName(), files[i].take);
            EXPECT_EQ(scenes[i]->GetGlobalTimeSettings().GetFrameRate(), files[i].rate);
            mPath = files[i].path;
            Export(scenes[i]);
            scenes[i]->Destroy();
        }
    }
}
