/*
 * Copies whole scenes, their members or single nodes, and checks that the copies are complete and
 * tied to each other rather than to the originals. Add fills mScene with named parts; the copy is
 * then made either by CopyMembers, which clones the members into mCopy, or by KCloneNyxObject.
 * Several tests compare a description taken before copying with one of the result. Some destroy
 * the original first, so that the copy has to stand on its own.
 */
#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

namespace
{

using Manager = KNyxCloneManager;

class DeepCopy : public Nyx7Test
{
protected:
    void Add(std::initializer_list<std::string_view> names)
    {
        // The parts are added in the order of GetSceneParts, whatever the order of the names, and
        // a name that no part has is passed over without an error.
        for (const KScenePart& part : GetSceneParts()) {
            if (std::ranges::count(names, part.name))
                part.add(*mScene, mFolder / ".");
        }
    }

    /// Copies all but what each scene has of its own, and the shapes, which geometries copy themselves.
    void CopyMembers()
    {
        const Manager cloner;
        Manager::CloneSet set;
        cloner.AddDependents(set, mScene,
                             Manager::CloneSetElement(Manager::sConnectToClone, 0, KNyxObject::eCloneCopy),
                             !KNyxCriteria(KNyxShape::ClassId), 1);
        set.Remove(mScene->GetRootNode());
        set.Remove(&mScene->GetGlobalSettings());
        EXPECT_TRUE(cloner.Clone(set, mCopy));
        // The root node was taken out of the set, so its children's clones are put below the
        // copy's own root here, in the same order. This has to follow Clone, since it reads the
        // clones from the set.
        for (int i = 0; KNyxNode* child = mScene->GetRootNode()->GetChild(i); ++i)
            mCopy->GetRootNode()->AddChild(KNyxCast<KNyxNode>(set[child].mObjectClone));
    }

    // Tests that clone the scene object itself replace this pointer with their result.
    KNyxScene* mCopy = KNyxScene::Create(mManager, "scene");
};
INSTANTIATE_TEST_SUITE_P(Binary, DeepCopy, testing::Values(kNyx7Formats[0]));

} // namespace

TEST_P(DeepCopy, HoldsAllOfAnAnimatedSkinnedScene)
{
    Add({"nodes", "layers", "deformers", "surfaces", "stacks"});
    // Taken before copying, as it serves twice: to show that copying left the original alone, and
    // to judge the copy when the original is gone.
    const KDescription before = Describe(*mScene);
    CopyMembers();
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
    mScene->Destroy();
    // Each pair holds the reason for a difference that is accepted and a pattern for the lines it
    // may appear in. Other differences make the test fail.
    EXPECT_EQ(FindSurprises(
                  before, Describe(*mCopy),
                  {{"a set is ordered by addresses", "^Scene scene \\| order of sources|order of users"},
                   {"the shapes of a copy are in no document", "^Scene scene \\| source <Mesh face shape"}}),
              "");
}

TEST_P(DeepCopy, OfASceneStandsBelowItsRootNode)
{
    Add({"nodes", "deformers", "stacks"});
    mScene->GetGlobalCameraSettings().CreateProducerCameras();
    // The zoom of 3 and the single key in "film" are marks to look for in the copied cameras and
    // their switcher.
    mScene->GetGlobalCameraSettings().GetCameraProducerTop()->OrthoZoom.Set(3);
    KNyxCameraSwitcher& switcher = *mScene->GetGlobalCameraSettings().GetCameraSwitcher();
    mScene->CreateTake("film");
    switcher.CreateTakeNode("film");
    switcher.CameraIndex.GetKFCurveNode(true, "film")->FCurveGet()->KeyAdd(KTime(0));
    // Counted while the original exists, because it is destroyed before the copy is compared with
    // it.
    const int nodes = mScene->GetNodeCount(), children = mScene->GetRootNode()->GetChildCount();
    auto* constraint = KNyxConstraintParent::Create(mScene, "follow");
    constraint->SetConstrainedObject(mScene->GetRootNode()->GetChild(0));
    auto* chain = KNyxConstraintSingleChainIK::Create(mScene, "reach");
    chain->SetFirstJointObject(mScene->GetRootNode()->GetChild(0));
    chain->SetEndJointObject(mScene->GetRootNode()->GetChild(1));
    KNyxLibrary::Create(mScene, "paints");
    mCopy = KNyxCast<KNyxScene>(
        KCloneNyxObject(mScene, nullptr, Manager::sConnectToClone, 0, KNyxObject::eCloneCopy, {}, 255));
    // The clone of the constraint must not have tied itself to the original's property as a
    // further constrained object.
    EXPECT_EQ(constraint->ConstrainedObject.GetDstObjectCount(), 1);
    mScene->Destroy();
    EXPECT_EQ(mCopy->GetNodeCount(), nodes) << "with one root node";
    const KNyxNode& root = *mCopy->GetRootNode();
    // Compared by address with the children of the copy's root, so a constraint that still led to
    // the original's nodes would fail, even though names and order are the same.
    EXPECT_EQ(mCopy->GetSrcObject<KNyxConstraintParent>()->GetConstrainedObject(), root.GetChild(0));
    EXPECT_EQ(mCopy->GetSrcObject<KNyxConstraintSingleChainIK>()->FirstJoint.GetDstObject(),
              root.GetChild(0));
    EXPECT_EQ(mCopy->GetSrcObject<KNyxConstraintSingleChainIK>()->EndJoint.GetDstObject(), root.GetChild(1));
    EXPECT_EQ(mCopy->GetRootNode()->GetChildCount(), children);
    EXPECT_STREQ(mCopy->GetSrcObject<KNyxLibrary>()->GetName(), "paints");
    KNyxGlobalCameraSettings& cameras = mCopy->GetGlobalCameraSettings();
    EXPECT_EQ(cameras.GetCameraProducerTop()->OrthoZoom.Get(), 3);
    ASSERT_TRUE(cameras.GetCameraSwitcher());
    EXPECT_EQ(cameras.GetCameraSwitcher()->CameraIndex.GetKFCurve(nullptr, "film")->KeyGetCount(), 1);
    // ThereAndBack is given no scene, so the copy takes the place of the destroyed original in the
    // fixture before it is written and read.
    mScene = mCopy;
    EXPECT_EQ(ThereAndBack()->GetRootNode()->GetChildCount(), children);
}

TEST_P(DeepCopy, OfASceneHasItsSettings)
{
    Add({"settings"});
    KNyxContainer::Create(mScene, "container")->TemplateName.Set("car");
    KNyxSceneEffect::Create(mScene, "effect");
    const KDescription before = Describe(*mScene);
    for (int i = 0; i < 2; ++i) { // also a copy of a copy
        mCopy = KNyxCast<KNyxScene>(
            KCloneNyxObject(mScene, nullptr, Manager::sConnectToClone, 0, KNyxObject::eCloneCopy, {}, 255));
        // The source goes before the next round, so the second copy is made from the first alone
        // and the comparison below sees what is left after two steps.
        mScene->Destroy();
        mScene = mCopy;
    }
    // The description includes the scene's name, so the copy needs the one that the original had
    // when it was described.
    mCopy->SetName("scene");
    EXPECT_EQ(FindSurprises(before, Describe(*mCopy)), "");
}

TEST_P(DeepCopy, StandsWhereTheOriginalDoesInEachClip)
{
    KNyxNode* gate = KNyxNode::Create(mScene, "gate");
    for (const char* clip : {"open", "shut"}) {
        mScene->CreateTake(clip);
        mScene->SetCurrentTake(clip);
        gate->LclTranslation.GetKFCurveNode(true);
        // The first letter tells the clips apart: x is 5 in "open" and 7 in "shut".
        gate->LclTranslation.Set({clip[0] == 'o' ? 5. : 7., 0, 0});
    }
    for (const char* current : {"open", "shut"}) {
        // The inner loop below leaves "shut" as the current clip, so it is set anew for each copy.
        mScene->SetCurrentTake(current);
        auto* copy = KNyxCast<KNyxNode>(
            KCloneNyxObject(gate, mScene, Manager::sConnectToClone, 0, KNyxObject::eCloneCopy, {}, 255));
        // The copy has to take over the clip that was current when it was made, not the first or
        // the last one.
        EXPECT_STREQ(copy->GetCurrentTakeNodeName(), current);
        for (const char* clip : {"open", "shut"}) {
            // Both clips are checked for each copy, which shows that it holds the values of the
            // clip that was not current as well.
            mScene->SetCurrentTake(clip);
            EXPECT_EQ(copy->GetGlobalFromCurrentTake(KTime(0)).GetT()[0], clip[0] == 'o' ? 5 : 7) << current;
        }
    }
}

TEST_P(DeepCopy, LeavesEachNodeOfASharedMeshItsMaterials)
{
    Add({"layers"});
    KNyxNode* twin = KNyxNode::Create(mScene, "twin");
    // Two nodes now share one mesh, so the materials can differ only by node.
    twin->SetNodeAttribute(mScene->FindNodeByName("layered")->GetMesh());
    mScene = ThereAndBack();
    // The scene was replaced by the one read back, so the node has to be looked up again.
    twin = mScene->FindNodeByName("twin");
    twin->RemoveAllMaterials();
    twin->AddMaterial(KNyxSurfacePhong::Create(mScene, "gold"));

    CopyMembers();
    mCopy->ConnectMaterials();
    // Compared with the material in mCopy, so one that is right by name but still belongs to
    // mScene does not pass.
    EXPECT_EQ(mCopy->FindNodeByName("twin")->GetMaterial(0), mCopy->GetMaterial("gold"));
    EXPECT_EQ(mCopy->FindNodeByName("layered")->GetMaterial(0), mCopy->GetMaterial("front"));
}

TEST_P(DeepCopy, OfOneObjectTakesAlongWhatItDependsOn)
{
    Add({"layers", "deformers", "shading"});
    const KDescription before = Describe(*mScene);
    // Clones the named node of mScene into mCopy, with a depth of 255 so that what it depends on
    // comes along.
    auto clone = [&](const char* name, KNyxObject::ECloneType type = KNyxObject::eCloneInstance) {
        return KNyxCast<KNyxNode>(
            KCloneNyxObject(mScene->FindNodeByName(name), mCopy, Manager::sConnectToClone, 0, type, {}, 255));
    };

    KNyxMesh* face = clone("face")->GetMesh();
    ASSERT_TRUE(face);
    ASSERT_EQ(face->GetDeformerCount(KNyxDeformer::eSkin), 1);
    auto* skin = face->GetSrcObject<KNyxSkin>();
    ASSERT_EQ(skin->GetClusterCount(), 3);
    // The joint that a cluster follows must be a clone too, or the skin in mCopy would be moved by
    // a node of mScene.
    EXPECT_EQ(skin->GetCluster(0)->GetLink()->GetScene(), mCopy);

    KNyxNode* layered = clone("layered");
    EXPECT_EQ(layered->GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().GetAt(1),
              mCopy->GetMaterial("back"));
    EXPECT_EQ(layered->GetMaterialCount(), 2);

    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        clone("painted", type);
        // The clones of both rounds stay in mCopy. The comparison is used as an index: 0 for the
        // instance made first, 1 for the copy made after it.
        const auto* texture = mCopy->GetSrcObject<KNyxLayeredTexture>(type == KNyxObject::eCloneCopy);
        KNyxTexture::EBlendMode mode = {};
        ASSERT_TRUE(texture && texture->GetDstPropertyCount() > 0);
        EXPECT_TRUE(texture->GetTextureBlendMode(1, mode));
        EXPECT_EQ(mode, KNyxTexture::eModulate);
    }
    // Four clones were made by now, and none may have added a connection to the original scene.
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
}

TEST_P(DeepCopy, TiesConstraintsAndControlSetsToTheClones)
{
    KNyxNode* driver = KNyxNode::Create(mScene->GetRootNode(), "driver");
    KNyxNode* driven = KNyxNode::Create(mScene->GetRootNode(), "driven");
    auto* constraint = KNyxConstraintPosition::Create(mScene, "follow");
    constraint->AddConstraintSource(driver, 50);
    constraint->SetConstrainedObject(driven);
    auto* turn = KNyxConstraintRotation::Create(mScene, "turn");
    // Both sources are named "hand", so only the weights, 60 and 40, can tell them apart.
    for (double weight : {60, 40})
        turn->AddConstraintSource(KNyxNode::Create(mScene->GetRootNode(), "hand"), weight);
    KNyxCharacter* character = KNyxCharacter::Create(mScene, "hero");
    character->GetControlSet().SetEffector(EEffectorNodeId(0), {driver});

    CopyMembers();
    const auto* copy = mCopy->GetSrcObject<KNyxConstraintPosition>();
    // The same checks run on the original and on the copy. The first element spells out the pair's
    // type, which the plain braces of the second cannot provide.
    for (auto [each, scene] :
         {std::pair<const KNyxConstraintPosition*, KNyxScene*>(constraint, mScene), {copy, mCopy}}) {
        EXPECT_EQ(each->ConstrainedObject.GetDstObjectCount(), 1);
        EXPECT_EQ(each->ConstrainedObject.GetDstObject(), scene->FindNodeByName("driven"));
        EXPECT_EQ(each->Sources.GetSrcObject(), scene->FindNodeByName("driver"));
        turn = scene->GetSrcObject<KNyxConstraintRotation>();
        EXPECT_EQ(turn->GetSourceWeight(turn->GetConstraintSource(0)), 60);
        KNyxObject* second = turn->GetConstraintSource(1);
        EXPECT_EQ(turn->GetSourceWeight(second), 40);
        // This moves the second source to the first place. Its weight has to stay with the object:
        // read by position, it would now be 60.
        turn->Sources.DisconnectSrcObject(turn->GetConstraintSource(0));
        EXPECT_EQ(turn->GetSourceWeight(second), 40) << "also when the other one has left";
        KNyxEffector effector;
        scene->GetSrcObject<KNyxCharacter>()->GetControlSet().GetEffector(EEffectorNodeId(0), &effector);
        EXPECT_EQ(effector.mNode, scene->FindNodeByName("driver"));
    }
}
