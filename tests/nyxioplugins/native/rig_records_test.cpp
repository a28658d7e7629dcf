#include "nyxfilesdk/geometry/cluster.h"
#include "nyxfilesdk/geometry/mesh.h"
#include "nyxfilesdk/geometry/skin.h"
#include "nyxfilesdk/geometry/weighted_mapping.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/character.h"
#include "nyxfilesdk/scene/constraint_parent.h"
#include "nyxfilesdk/scene/control_set.h"
#include "nyxfilesdk/scene/control_set_plug.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

class RigRecords : public testing::TestWithParam<int>
{
protected:
    ~RigRecords() override { mManager->Destroy(); }

    KNyxScene* SendThroughFile()
    {
        const std::string path = mFolder / "scene.nyx";
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(GetParam());
        exporter->Initialize(path.c_str());
        EXPECT_TRUE(exporter->Export(mScene)) << exporter->GetLastErrorString();
        exporter->Destroy();
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        importer->Initialize(path.c_str());
        EXPECT_TRUE(importer->Import(scene)) << importer->GetLastErrorString();
        importer->Destroy();
        return scene;
    }

    KNyxNode* AddNode(const char* name)
    {
        KNyxNode* node = KNyxNode::Create(mManager, name);
        mScene->GetRootNode()->AddChild(node);
        return node;
    }

    KTemporaryFolder mFolder;
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
};

INSTANTIATE_TEST_SUITE_P(Forms, RigRecords, testing::Values(3, 4, 5));

TEST_P(RigRecords, BringBackSkins)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "arm");
    mesh->InitControlPoints(4);
    AddNode("body")->SetNodeAttribute(mesh);
    KNyxNode* bone = AddNode("bone");
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
    mesh->AddDeformer(skin);
    skin->AddCluster(cluster);
    skin->SetDeformAccuracy(75);
    cluster->SetLink(bone);
    cluster->SetLinkMode(KNyxCluster::eTotal1);
    cluster->AddControlPointIndex(3, 0.25);
    cluster->SetUserData("id", "data");
    KNyxXMatrix link, geometry;
    link.SetTRS({1, 2, 3}, {10, 20, 30}, {2, 2, 2});
    geometry.SetTRS({4, 5, 6}, {0, 0, 90}, {1, 1, 1});
    cluster->SetTransformLinkMatrix(link);
    cluster->SetTransformMatrix(geometry);

    KNyxScene* scene = SendThroughFile();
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
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(read->GetTransformMatrix(matrix).Get(i / 4, i % 4), geometry.Get(i / 4, i % 4), 1e-9);
        EXPECT_NEAR(read->GetTransformLinkMatrix(matrix).Get(i / 4, i % 4), link.Get(i / 4, i % 4), 1e-9);
    }
}

TEST_P(RigRecords, BringBackConstraints)
{
    KNyxConstraintParent* constraint = KNyxConstraintParent::Create(mManager, "hold");
    constraint->SetConstrainedObject(AddNode("cup"));
    KNyxNode* hand = AddNode("hand");
    constraint->AddConstraintSource(hand, 60);
    constraint->SetTranslationOffset(hand, {1, 2, 3});
    mScene->AddMember(constraint);

    KNyxScene* scene = SendThroughFile();
    auto* read = scene->GetSrcObject<KNyxConstraintParent>();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetConstrainedObject(), scene->FindNodeByName("cup"));
    KNyxNode* readHand = scene->FindNodeByName("hand");
    ASSERT_EQ(read->GetConstraintSource(0), readHand);
    EXPECT_EQ(read->GetSourceWeight(readHand), 60);
    EXPECT_EQ(read->GetTranslationOffset(readHand)[2], 3);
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
    character->LockXForm.Set(true);
    KNyxControlSetPlug* plug = mScene->GetControlSetPlug(mScene->CreateControlSetPlug("controls"));
    KNyxControlSetLink control;
    control.mNode = AddNode("handle");
    character->GetControlSet().SetControlSetLink(eCharacterHips, control);
    character->GetControlSet().ToPlug(plug);
    character->SetInput(eCharacterInputControlSet, plug);

    KNyxScene* scene = SendThroughFile();
    ASSERT_EQ(scene->GetCharacterCount(), 1);
    const KNyxCharacter* read = scene->GetCharacter(0);
    EXPECT_STREQ(read->GetName(), "hero");
    EXPECT_TRUE(read->LockXForm.Get());
    KNyxCharacterLink readLink;
    ASSERT_TRUE(read->GetCharacterLink(eCharacterHips, &readLink));
    EXPECT_EQ(readLink.mNode, scene->FindNodeByName("pelvis"));
    EXPECT_EQ(readLink.mRotationOffset[1], 2);
    EXPECT_TRUE(readLink.mHasRotationSpace);
    EXPECT_EQ(readLink.mRotationLimits.GetLimitMin()[2], -30);
    KNyxControlSetLink readControl;
    ASSERT_TRUE(read->GetControlSet().GetControlSetLink(eCharacterHips, &readControl));
    EXPECT_EQ(readControl.mNode, scene->FindNodeByName("handle"));
}
