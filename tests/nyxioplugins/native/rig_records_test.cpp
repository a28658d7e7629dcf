/*
 * Checks the records of rigs in two ways. RigRecords builds a scene in mScene, sends it through
 * ThereAndBack and looks for the counterparts in the scene it gets back, once for each format in
 * kNyx7Formats. RigRecordsOfOthers gives ReadText blocks with missing, short or older values and
 * checks what the readers make of them; ReadText uses the layout in mLayout and leaves its notices
 * in mNotices.
 */
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/constraints/constraint_parent.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/record_fixture.h"

class RigRecords : public Nyx7Test
{
protected:
    // The node is created in the manager, so hanging it below the root is what makes it part of
    // the scene that gets written.
    KNyxNode* AddNode(const char* name)
    {
        KNyxNode* node = KNyxNode::Create(mManager, name);
        mScene->GetRootNode()->AddChild(node);
        return node;
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, RigRecords, testing::ValuesIn(kNyx7Formats));

TEST_P(RigRecords, BringBackSkins)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "arm");
    mesh->InitControlPoints(4);
    AddNode("body")->SetNodeAttribute(mesh);
    KNyxNode* bone = AddNode("bone");
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
    // The skin and its cluster are made in the manager too and are reached from the scene through
    // the node: body, mesh, skin, cluster.
    mesh->AddDeformer(skin);
    skin->AddCluster(cluster);
    skin->SetDeformAccuracy(75);
    cluster->SetLink(bone);
    cluster->SetLinkMode(KNyxCluster::eTotal1);
    cluster->AddControlPointIndex(3, 0.25);
    cluster->SetUserData("id", "data");
    KNyxXMatrix link, geometry;
    link.SetTRS({1, 2, 3}, {10, 20, 30}, {1e-4, 2e-4, 1e-4}); // too small for the matrix's own Inverse
    geometry.SetTRS({4, 5, 6}, {0, 0, 90}, {1, 1, 1});
    cluster->SetTransformLinkMatrix(link);
    cluster->SetTransformMatrix(geometry);

    KNyxScene* scene = ThereAndBack();
    const auto* readMesh = KNyxCast<KNyxMesh>(scene->FindNodeByName("body")->GetNodeAttribute());
    ASSERT_TRUE(readMesh);
    auto* readSkin = KNyxCast<KNyxSkin>(readMesh->GetDeformer(0));
    ASSERT_TRUE(readSkin);
    EXPECT_EQ(readSkin->GetDeformAccuracy(), 75);
    ASSERT_EQ(readSkin->GetClusterCount(), 1);
    const KNyxCluster* read = readSkin->GetCluster(0);
    EXPECT_EQ(read->GetLink(), scene->FindNodeByName("bone"));
    EXPECT_EQ(read->GetLinkMode(), KNyxCluster::eTotal1);
    ASSERT_EQ(read->GetControlPointIndicesCount(), 1);
    EXPECT_EQ(read->GetControlPointIndices()[0], 3);
    EXPECT_EQ(read->GetControlPointWeights()[0], 0.25);
    EXPECT_STREQ(read->GetUserData("id"), "data");
    KNyxXMatrix matrix;
    // i / 4 is the row and i % 4 the column. Rounding is allowed for, but 1e-9 stays far below the
    // link's scales of about 1e-4, so losing them would be noticed.
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(read->GetTransformMatrix(matrix).Get(i / 4, i % 4), geometry.Get(i / 4, i % 4), 1e-9);
        EXPECT_NEAR(read->GetTransformLinkMatrix(matrix).Get(i / 4, i % 4), link.Get(i / 4, i % 4), 1e-9);
    }
}

TEST_P(RigRecords, BringBackConstraints)
{
    KNyxConstraintParent* constraint = KNyxConstraintParent::Create(mManager, "hold");
    KNyxNode *copy = AddNode("copy"), *cup = AddNode("cup"); // whose constraint leads to copies as well
    constraint->SetConstrainedObject(cup);
    // The property now leads to two nodes. cup was connected first and has to be the one returned
    // after reading.
    constraint->ConstrainedObject.ConnectDstObject(copy);
    // The values of a source are named after it, whatever it was called before.
    KNyxNode* hand = AddNode("first");
    hand->SetName("second");
    constraint->AddConstraintSource(hand, 60);
    constraint->SetTranslationOffset(hand, {1, 2, 3});
    // The constraint is not below the root node, so it joins the scene explicitly; GetSrcObject
    // finds its counterpart there.
    mScene->AddMember(constraint);
    // The source was called second when it was added, so its weight is found under that name. The
    // file has to use the name given afterwards: the property that is read is |arm|hand.Weight,
    // and it still leads to driver.
    constraint->FindProperty("second.Weight").ConnectSrcObject(AddNode("driver"));
    hand->SetName("|arm|hand");

    KNyxScene* scene = ThereAndBack();
    auto* read = scene->GetSrcObject<KNyxConstraintParent>();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetConstrainedObject(), scene->FindNodeByName("cup"));
    KNyxNode* readHand = scene->FindNodeByName("|arm|hand");
    ASSERT_EQ(read->GetConstraintSource(0), readHand);
    EXPECT_EQ(read->GetSourceWeight(readHand), 60);
    EXPECT_EQ(read->GetTranslationOffset(readHand)[2], 3);
    EXPECT_EQ(read->FindProperty("|arm|hand.Weight").GetSrcObject(), scene->FindNodeByName("driver"));
}

TEST_P(RigRecords, BringBackCharactersWithTheirControlSets)
{
    KNyxCharacter* character = mScene->GetCharacter(mScene->CreateCharacter("hero"));
    KNyxCharacterLink link;
    link.mNode = AddNode("pelvis");
    link.mRotationOffset = {1, 2, 3};
    link.mHasRotationSpace = true;
    link.mRotationLimits.SetLimitMinActive(true, false, true);
    link.mRotationLimits.SetLimitMin({-10, -20, -30});
    character->SetCharacterLink(eCharacterHips, link);
    // This is a reference, so the assignment below replaces the property kept in the character's
    // link. The offset then comes from that property whatever its name: link.mTranslationOffset is
    // never set here, yet its second number is 5 after reading.
    KNyxProperty& offset = character->EditCharacterLink(eCharacterHips)->mProperties.mTranslationOffset;
    offset = KNyxProperty::Create(character, "Offset of the host", DTDouble3);
    offset.Set(nyxVectorTemplate3<double>(4, 5, 6));
    // This link gets a name but no node, and must still be there after reading.
    character->EditCharacterLink(eCharacterGameModeParentLeftKnee)->mTemplateName = "knee";
    character->LockXForm.Set(true);
    KNyxControlSetPlug* plug = mScene->GetControlSetPlug(mScene->CreateControlSetPlug("controls"));
    KNyxControlSetLink control;
    control.mNode = AddNode("handle");
    // The control set gets its link before ToPlug passes it on to the plug, which then becomes the
    // character's input. After reading, the link is expected in the character's own control set
    // again.
    character->GetControlSet().SetControlSetLink(eCharacterHips, control);
    character->GetControlSet().ToPlug(plug);
    character->SetInput(eCharacterInputControlSet, plug);

    KNyxScene* scene = ThereAndBack();
    ASSERT_EQ(scene->GetCharacterCount(), 1);
    const KNyxCharacter* read = scene->GetCharacter(0);
    EXPECT_STREQ(read->GetName(), "hero");
    EXPECT_TRUE(read->LockXForm.Get());
    KNyxCharacterLink readLink;
    ASSERT_TRUE(read->GetCharacterLink(eCharacterHips, &readLink));
    EXPECT_EQ(readLink.mNode, scene->FindNodeByName("pelvis"));
    EXPECT_EQ(readLink.mRotationOffset[1], 2);
    EXPECT_EQ(readLink.mTranslationOffset[1], 5);
    EXPECT_TRUE(readLink.mHasRotationSpace);
    EXPECT_EQ(readLink.mRotationLimits.GetLimitMin()[2], -30);
    EXPECT_TRUE(read->GetCharacterLink(eCharacterGameModeParentLeftKnee));
    KNyxControlSetLink readControl;
    ASSERT_TRUE(read->GetControlSet().GetControlSetLink(eCharacterHips, &readControl));
    EXPECT_EQ(readControl.mNode, scene->FindNodeByName("handle"));
}

class RigRecordsOfOthers : public RecordTest
{};

TEST_F(RigRecordsOfOthers, FillLinksByNameOrByPlace)
{
    // Neck is found by its name although it stands in ROLL. Tail is not a known name, and its
    // place is not used instead, so eCharacterLeftLegRoll stays without a link. In SPINE the place
    // counts: the second link fills eCharacterSpine2.
    auto* character = ReadText<KNyxCharacter>("Constraint", "Character", R"(
        LOCK_PICK: 1
        ROLL: {
            LINK: "Link::Neck" {
                NAME: "neck"
                ROTATIONSPACE: {
                    MAX: 1,2
                }
            }
            LINK: "Tail" {
                NAME: "tail"
            }
        }
        SPINE: {
            LINK: ""
            LINK: "" {
                ROFFSETY: 5
            }
        })");
    EXPECT_FALSE(character->Characterize.Get());
    EXPECT_TRUE(character->LockPick.Get());
    const KNyxCharacterLink& neck = *character->EditCharacterLink(eCharacterNeck);
    EXPECT_STREQ(neck.mTemplateName, "neck");
    // The scaling is 1 without a record for it, and a MAX with two of its three numbers still
    // gives those two.
    EXPECT_EQ(neck.mScalingOffset[0], 1);
    EXPECT_EQ(neck.mRotationLimits.GetLimitMax()[1], 2);
    EXPECT_FALSE(character->GetCharacterLink(eCharacterLeftLegRoll));
    EXPECT_EQ(character->EditCharacterLink(eCharacterSpine2)->mRotationOffset[1], 5);

    // Without MAX, version 6 takes the maximum from MIN, so its third number is 3; version 7
    // leaves it at 0.
    for (auto [layout, max] : {std::pair(eVersion6, 3), std::pair(eVersion7, 0)}) {
        mLayout = layout;
        character = ReadText<KNyxCharacter>("Constraint", "Character",
                                            "REFERENCE: { ROTATIONSPACE: { MIN: 1,2,3 } }");
        EXPECT_EQ(character->EditCharacterLink(eCharacterReference)->mRotationLimits.GetLimitMax()[2], max);
    }

    EXPECT_FALSE(ReadText<KNyxCharacterPose>("Pose", "CharacterPose", "Version: 100")); // has no scene
}

TEST_F(RigRecordsOfOthers, GiveAParentConstraintItsOldOffsets)
{
    // The six numbers of Offset are the rotation 1, 2, 3 and then the translation 4, 5, 6. They
    // win over the nines in the properties.
    auto* constraint = ReadText<KNyxConstraintParent>("Constraint", "Parent-Child", R"(
        Version: 101
        Offset: 1,2,3,4,5,6
        Properties70: {
            P: "hand.Offset T", "Vector3D", "Vector", "",9,9,9
            P: "hand.Offset R", "Vector3D", "Vector", "",9,9,9
        })");
    EXPECT_EQ(constraint->FindProperty("hand.Offset R").Get<nyxVectorTemplate3<double>>()[2], 3);
    EXPECT_EQ(constraint->FindProperty("hand.Offset T").Get<nyxVectorTemplate3<double>>()[0], 4);
}

TEST_F(RigRecordsOfOthers, FillUpWhatClustersLack)
{
    // The third index has no weight and gets 0. The associate model's matrix may stop after its
    // 13th number and is relative to the link: its offset of 3 is scaled by 2 and moved by 1,
    // which makes 7.
    auto* cluster = ReadText<KNyxCluster>("Deformer", "Cluster", R"(
        Mode: "TOTAL1"
        Indexes: 4,5,6
        Weights: 0.5,0.25
        TransformLink: 2,0,0,0, 0,2,0,0, 0,0,2,0, 1,0,0,1
        AssociateModel: "Model::hand" {
            Transform: 1,0,0,0, 0,1,0,0, 0,0,1,0, 3
        })");
    EXPECT_EQ(cluster->GetLinkMode(), KNyxCluster::eTotal1);
    ASSERT_EQ(cluster->GetControlPointIndicesCount(), 3);
    EXPECT_EQ(cluster->GetControlPointWeights()[2], 0);
    KNyxXMatrix matrix;
    EXPECT_EQ(cluster->GetTransformAssociateModelMatrix(matrix).GetT()[0], 7);
    EXPECT_STREQ(cluster->mAssociateModelName, "Model::hand");
}

TEST_F(RigRecordsOfOthers, MakeWeightedMapsAsLargeAsTheirRelationsAllow)
{
    auto read = [&](int sources, int destinations, int relations) {
        // IndexMapping starts with the source 0 and the number of pairs that follow. The first
        // pair leads to -1 and does not count, so for 1000 relations 1001 pairs are announced and
        // 1000 are kept.
        std::string text = "SourceCount: " + std::to_string(sources) +
                           "\nDestinationCount: " + std::to_string(destinations) + "\nIndexMapping: 0," +
                           std::to_string(relations + 1) + ",-1,1";
        for (int i = 0; i < relations; ++i)
            text += "," + std::to_string(i) + ",0.5";
        return ReadText<KNyxGeometryWeightedMap>("GeometryWeightedMap", "", text)->GetValues();
    };
    const KNyxWeightedMapping* mapping = read(1, 1'100'000, 1000);
    ASSERT_TRUE(mapping);
    EXPECT_EQ(mapping->GetRelationCount(KNyxWeightedMapping::eSource, 0), 1000);
    // No sources mean no mapping but no notice either, while INT_MAX destinations for a single
    // relation are refused with one. mNotices belongs to the latest ReadText, so each check of it
    // has to follow its own read.
    EXPECT_FALSE(read(0, 5, 1));
    EXPECT_STREQ(mNotices, "");
    EXPECT_FALSE(read(1, INT_MAX, 1));
    EXPECT_STRNE(mNotices, "");
}
