/*
 * Checks that cameras, lights, markers, joints and some node settings come back from a file as
 * they were set, and that older record layouts still give the right attributes. The first two
 * tests fill mScene, pass it through ThereAndBack and compare the scene they get with what they
 * put in. The other two write records by hand and give them straight to the body reader of one
 * subtype, with no scene around them.
 */
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/record_fixture.h"

class NodeAttributeFiles : public Nyx7Test
{};
// Runs each NodeAttributeFiles test once for every entry of kNyx7Formats.
INSTANTIATE_TEST_SUITE_P(Forms, NodeAttributeFiles, testing::ValuesIn(kNyx7Formats));

/// What kind of marker or joint it is.
static int GetKind(const KNyxNodeAttribute* attribute)
{
    // At most one of the casts is expected to fit. A camera or a light fits neither and gives 0,
    // so for those the comparison adds nothing to the check of the class id.
    const auto* marker = KNyxCast<KNyxMarker>(attribute);
    const auto* joint = KNyxCast<KNyxSkeleton>(attribute);
    return marker ? marker->GetType() : joint ? int(joint->GetSkeletonType()) : 0;
}

TEST_P(NodeAttributeFiles, BringBackAllKindsWithTheirTypes)
{
    std::vector<KNyxNodeAttribute*> attributes;
    // The type_identity argument carries no data; it only lets the compiler deduce T, so that one
    // lambda can create any attribute class.
    auto add = [&]<class T>(std::type_identity<T>) {
        // Taken before the push_back, so the name equals the index: the camera is "0", the light
        // "1", the first marker "2".
        const std::string name = std::to_string(attributes.size());
        KNyxNode* node = KNyxNode::Create(mManager, name.c_str());
        mScene->GetRootNode()->AddChild(node);
        T* attribute = T::Create(mManager, name.c_str());
        node->SetNodeAttribute(attribute);
        // Each call adds one child and one entry, in the same order. The loop at the end relies on
        // this to pair child i with attributes[i].
        attributes.push_back(attribute);
        return attribute;
    };
    KNyxCamera* camera = add(std::type_identity<KNyxCamera>());
    camera->Position.Set({1, 2, 3});
    camera->OrthoZoom.Set(4);
    camera->ShowInfoOnMoving.Set(false);
    KNyxLight* light = add(std::type_identity<KNyxLight>());
    light->LightType.Set(KNyxLight::eSpot);
    light->CastLight.Set(false);
    light->Fog.Set(12);
    for (auto type :
         {KNyxMarker::eStandard, KNyxMarker::eOptical, KNyxMarker::eEffectorFK, KNyxMarker::eEffectorIK}) {
        KNyxMarker* marker = add(std::type_identity<KNyxMarker>());
        marker->SetType(type);
        marker->Look.Set(KNyxMarker::eSphere);
        marker->Color.Set(camera->Color.Get()); // that of the class; new ones are red
        marker->SetDefaultIKReachTranslation(30);
    }
    for (auto type :
         {KNyxSkeleton::eRoot, KNyxSkeleton::eLimb, KNyxSkeleton::eLimbNode, KNyxSkeleton::eEffector}) {
        KNyxSkeleton* joint = add(std::type_identity<KNyxSkeleton>());
        joint->SetSkeletonType(type);
        joint->Size.Set(5);
        joint->SetLimbLength(0.5);
        joint->SetLimbNodeColor({0.1, 0.2, 0.3, 1});
    }
    const KNyxScene* scene = ThereAndBack();
    // Has to stop the test on a mismatch, as the loop takes its child indices from the size of
    // attributes.
    ASSERT_EQ(scene->GetRootNode()->GetChildCount(), int(attributes.size()));
    for (size_t i = 0; i < attributes.size(); ++i) {
        const KNyxNodeAttribute* copy = scene->GetRootNode()->GetChild(int(i))->GetNodeAttribute();
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->GetClassId(), attributes[i]->GetClassId());
        ExpectSameProperties(*attributes[i], *copy);
        EXPECT_EQ(GetKind(copy), GetKind(attributes[i]));
    }
}

TEST_P(NodeAttributeFiles, BringBackWhatNodesTellBesideTheirProperties)
{
    KNyxNode* ghost = KNyxNode::Create(mScene, "ghost");
    // Show is left alone, so the node must come back invisible with Show still true; a reader that
    // mixed up the two would fail here.
    ghost->SetDefaultVisibility(0);
    ghost->SetPostTargetRotation({0, 0, 90});
    ghost->SetTargetUpVector({1, 0, 0});
    // Made without a name in another document and then cloned into mScene. Only the clone is
    // called "mist", so the lookup below can't mean the source.
    KNyxNode* mist = KNyxNode::Create(KNyxDocument::Create(mManager, "shop"), "");
    mist->SetDefaultVisibility(0.5);
    mist->TypedClone(mScene)->SetName("mist");

    const KNyxScene* scene = ThereAndBack();
    const auto* readGhost = KNyxCast<KNyxNode>(scene->FindSrcObject(KNyxNode::ClassId, "ghost"));
    const auto* readMist = KNyxCast<KNyxNode>(scene->FindSrcObject(KNyxNode::ClassId, "mist"));
    ASSERT_TRUE(readGhost && readMist);
    EXPECT_FALSE(readGhost->GetVisibility());
    EXPECT_TRUE(readGhost->Show.Get());
    EXPECT_EQ(readGhost->GetPostTargetRotation()[2], 90);
    EXPECT_EQ(readGhost->GetTargetUpVector()[0], 1);
    EXPECT_EQ(readMist->GetDefaultVisibility(), 0.5);
}

/// Records of files from before the properties of attributes had a block.
class OldAttributeRecords : public RecordTest
{
protected:
    // Creates a T, lets write fill the file, then runs the version 7 body reader for subtype on
    // it. The caller must pick a T that suits the subtype, such as KNyxMarker for "FKEffector". A
    // failed read is reported but doesn't end the test, and the attribute is returned anyway.
    template <class T, class Write>
    T* Read(const char* subtype, Write write)
    {
        T* attribute = T::Create(mManager, "attribute");
        WithFile(false, write, [&](KRecordReader& in) {
            // The lambdas write only what belongs in the body, so the subtype is put into the head
            // by hand.
            in.mHead.subtype = subtype;
            EXPECT_TRUE(FindObjectKind("NodeAttribute", subtype, eVersion7)->body->read(in, *attribute));
        });
        return attribute;
    }
};

TEST_F(OldAttributeRecords, AreReadAheadOfTheProperties)
{
    auto* camera = Read<KNyxCamera>("Camera", [&](KRecordWriter& out) {
        out.Put("Up", 1, 0, 0);
        // The record says 2 and the property in the block says 3. Expecting 3 shows that the block
        // wins, while Up, which the block lacks, keeps its value from the record.
        out.Put("CameraOrthoZoom", 2.0);
        KNyxCamera* source = KNyxCamera::Create(mManager, "");
        source->OrthoZoom.Set(3);
        WriteProperty(out, source->OrthoZoom); // outside of a block: not seen
        auto block = out.OpenBlock(kProperties);
        WriteProperty(out, source->OrthoZoom);
    });
    EXPECT_EQ(camera->UpVector.Get()[0], 1);
    EXPECT_EQ(camera->OrthoZoom.Get(), 3);

    // The version decides what Intensity means. With 202 the 50 stays the intensity and Fog is 0;
    // with 201 the 50 ends up in Fog and the intensity is 100. The light type is read alike in
    // both.
    for (int version : {201, 202}) {
        auto* light = Read<KNyxLight>("Light", [&](KRecordWriter& out) {
            out.Put("LightTypeVersion", version);
            out.Put("Intensity", 50.0);
            out.Put("LightType", 2);
        });
        EXPECT_EQ(light->Intensity.Get(), version == 202 ? 50 : 100);
        EXPECT_EQ(light->Fog.Get(), version == 202 ? 0 : 50);
        EXPECT_EQ(light->LightType.Get(), KNyxLight::eSpot);
    }
}

TEST_F(OldAttributeRecords, KeepMarkersAndJoints)
{
    // No record tells the marker's type, so it has to come from the subtype. The red of 2 must
    // also survive without being cut to 1.
    auto* marker = Read<KNyxMarker>("FKEffector", [&](KRecordWriter& out) {
        auto properties = out.OpenBlock("Properties");
        out.Put("Look", 3);
        out.Put("Color", 2.0, 0.0, 0.0);
    });
    EXPECT_EQ(marker->GetType(), KNyxMarker::eEffectorFK);
    EXPECT_EQ(marker->Look.Get(), KNyxMarker::eSphere);
    EXPECT_EQ(marker->Color.Get()[0], 2);

    marker = Read<KNyxMarker>("IKEffector", [&](KRecordWriter& out) {
        out.Put("Channel", "Size");
        auto color = out.OpenBlock("Channel", "Channel::Color");
        // Both blocks are held until the lambda ends, so Default lies in Y within Color. Only
        // green is given: 0.5 lands in the middle, and red and blue are expected as 1 and 0.
        auto green = out.OpenBlock("Channel", "Y");
        out.Put("Default", 0.5);
    });
    EXPECT_EQ(marker->Color.Get(), (nyxVectorTemplate3<double>(1, 0.5, 0)));
    EXPECT_TRUE(marker->GetIKReachRotation());

    // The Size record is scaled by 100 on reading, so 0.5 becomes 50.
    auto* joint = Read<KNyxSkeleton>("LimbNode", [](KRecordWriter& out) { out.Put("Size", 0.5); });
    EXPECT_EQ(joint->Size.Get(), 50);
    joint = Read<KNyxSkeleton>("Limb", [](KRecordWriter& out) {
        // Unlike Size above, LimbLength is taken as it is: 7 stays 7.
        out.Put("LimbLength", 7.0);
        auto properties = out.OpenBlock("Properties");
        out.Put("Color", 1, 0, 0);
    });
    EXPECT_EQ(joint->LimbLength.Get(), 7);
    EXPECT_EQ(joint->Color.Get()[0], 1);
}
