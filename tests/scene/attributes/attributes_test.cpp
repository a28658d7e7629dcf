/*
 * Checks the attributes that hang on nodes: lights, markers, skeletons, nulls, level-of-detail
 * groups and camera switchers, with cameras and optical references in the common table. The tests
 * create attributes through mManager of the fixture, change them by setters or by their public
 * properties, and then look at clones, assigned copies and the state after a reset. Clones are
 * usually taken before the source is reset or changed, so that a copy that still leans on its
 * source shows up.
 */
#include "nyxfilesdk/geometry/procedural_geometry.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/lod_group.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/optical_reference.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using AttributesTest = ManagerTest;

// One table holds what the classes answer about themselves, so a new attribute class needs just
// one more row. All the objects are created while the table is built, in one manager and under the
// same name "a", so equal names have to be allowed.
TEST_F(AttributesTest, SayWhatTheyAre)
{
    const struct
    {
        KNyxNodeAttribute* attribute;
        int type;
        const char* typeName;
        // A "~" joins several flags: a new skeleton answers "Null~Skeleton~Root". An empty text
        // means that the class sets no flag, as the camera switcher does.
        const char* typeFlags;
        const char* firstProperty;
        // Markers, skeletons and optical references lose their name when they are cloned, the
        // others keep "a". Code that finds copies by name can't rely on it for these three.
        const char* nameOfCopy;
    } cases[] = {
        {KNyxNull::Create(mManager, "a"), 1, "Null", "Null", "Color", "a"},
        {KNyxMarker::Create(mManager, "a"), 2, "Marker", "Marker", "Color", ""},
        {KNyxSkeleton::Create(mManager, "a"), 3, "Root", "Null~Skeleton~Root", "Color", ""},
        {KNyxCamera::Create(mManager, "a"), 7, "Camera", "Camera", "Position", "a"},
        {KNyxCameraSwitcher::Create(mManager, "a"), 8, "CameraSwitcher", "", "Color", "a"},
        {KNyxLight::Create(mManager, "a"), 9, "Light", "Light", "Color", "a"},
        {KNyxOpticalReference::Create(mManager, "a"), 10, "Optical", "Marker", "Color", ""},
        {KNyxLodGroup::Create(mManager, "a"), 17, "LodGroup", "LodGroup", "Color", "a"},
        {KNyxProceduralGeometry::Create(mManager, "a"), 0, "NodeAttribute", "", "Color", "a"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.attribute->GetAttributeType(), c.type);
        EXPECT_EQ(c.attribute->GetTypeName(), c.typeName);
        KString flags;
        c.attribute->GetTypeFlags().GetText(flags);
        EXPECT_EQ(flags, c.typeFlags);
        // GetName gives plain characters here, which EXPECT_EQ would compare by address, so the
        // text needs EXPECT_STREQ.
        EXPECT_STREQ(c.attribute->GetFirstProperty().GetName(), c.firstProperty);

        // A container of its own for each row keeps GetSrcObject without an index unambiguous: the
        // first source can only be the clone just made.
        KNyxObject* container = Make("container");
        KNyxObject* copy = c.attribute->Clone(container, KNyxObject::eCloneCopy);
        EXPECT_EQ(container->GetSrcObject(), copy);
        EXPECT_STREQ(copy->GetName(), c.nameOfCopy) << c.typeName;
        EXPECT_EQ(copy->GetClassId(), c.attribute->GetClassId());
        // A clone type of 0 is neither copy nor instance, and Clone answers it with null instead
        // of falling back to one of them.
        EXPECT_EQ(c.attribute->Clone(container, KNyxObject::ECloneType(0)), nullptr);
    }
}

// An attribute can hang on several nodes at once. GetNode then gives the one connected last, and
// goes back to an earlier one when that is disconnected.
TEST_F(AttributesTest, KnowTheNodeConnectedLast)
{
    KNyxNull* attribute = KNyxNull::Create(mManager, "null");
    EXPECT_EQ(attribute->GetNode(), nullptr);
    KNyxNode* first = KNyxNode::Create(mManager, "first");
    KNyxNode* second = KNyxNode::Create(mManager, "second");
    // This destination is connected before the nodes and stays to the end. GetNode has to pass
    // over it, or the last check would not get null.
    attribute->ConnectDstObject(Make("no node"));
    for (KNyxNode* node : {first, second}) {
        node->ConnectSrcObject(attribute);
        EXPECT_EQ(attribute->GetNode(), node);
    }
    // The latest node goes first, so the answer has to fall back to the one before it and not
    // straight to null.
    second->DisconnectSrcObject(attribute);
    EXPECT_EQ(attribute->GetNode(), first);
    first->DisconnectSrcObject(attribute);
    EXPECT_EQ(attribute->GetNode(), nullptr);
}

TEST_F(AttributesTest, LightsAreWhiteAndNameTheirPicture)
{
    // The second pass makes a light after the first one was changed. It would fail if a change to
    // one light reached the values that new lights begin with.
    for (int i = 0; i < 2; ++i) {
        KNyxLight* light = KNyxLight::Create(mManager, "light");
        KNyxColor color(0, 0, 0, 0.7);
        // Only red, green and blue are overwritten. The alpha of 0.7 that was passed in comes back
        // as it was.
        EXPECT_EQ(light->GetDefaultColor(color), KNyxColor(1, 1, 1, 0.7));
        EXPECT_TRUE(light->Color.GetFlag(eFlagAnimatable));
        EXPECT_EQ(light->ConeAngle.Get(), 45);
        EXPECT_EQ(light->GetFileName(), nullptr);

        // At 5000 characters the name would be cut by a buffer of a usual path length, both in the
        // light and in its copy.
        KString longName('x', 5000);
        light->SetFileName(longName);
        light->SetDefaultColor({0.1, 0.2, 0.3, 0.5});
        KNyxLight* copy = light->TypedClone(nullptr, KNyxObject::eCloneCopy);
        // Init takes the light back to its defaults after the copy was made. The copy must still
        // have the long name and the color.
        light->Init();
        EXPECT_FALSE(light->Color.Modified() || light->FileName.Modified());
        EXPECT_STREQ(copy->GetFileName(), longName);
        // The color was set with an alpha of 0.5 but is read with 1, as the light keeps no alpha
        // in it.
        EXPECT_EQ(copy->GetColor(), KNyxColor(0.1, 0.2, 0.3, 1));

        light->SetShadowTexture(nullptr);
        EXPECT_EQ(light->GetShadowTexture(), nullptr);
        KNyxTexture* shadow = KNyxTexture::Create(mManager, "shadow");
        light->SetShadowTexture(shadow);
        EXPECT_EQ(light->GetShadowTexture(), shadow);
    }
}

// The type decides which values a joint takes. A setter answers false for a value that the type
// lacks and leaves the old one, so callers must set the type before the length or the color.
TEST_F(AttributesTest, SkeletonsTakeWhatTheirTypeHas)
{
    const struct
    {
        int type;
        const char* typeName;
        // These say whether the setters for length and color succeed, and so also what the clones
        // must report as set.
        bool hasLength, hasColor;
    } cases[] = {
        {KNyxSkeleton::eLimb, "Limb", true, true},       {KNyxSkeleton::eLimbNode, "LimbNode", false, true},
        {KNyxSkeleton::eEffector, "Root", false, false}, {7, "", false, false},
        {KNyxSkeleton::eRoot, "Root", false, false},
    };
    // The rows include two odd types: an effector that calls itself "Root", and the number 7,
    // which is stored and cloned as it is but has an empty name.
    for (const auto& c : cases) {
        KNyxSkeleton* joint = KNyxSkeleton::Create(mManager, "joint");
        // The color starts out as not saved. A successful SetLimbNodeColor clears that flag, and
        // the clones below have to take over the new state.
        EXPECT_TRUE(joint->Color.GetFlag(eFlagNotSaved));
        EXPECT_FALSE(joint->GetSkeletonTypeIsSet());
        joint->SetSkeletonType(KNyxSkeleton::ESkeletonType(c.type));
        EXPECT_EQ(joint->GetTypeName(), c.typeName);
        EXPECT_EQ(joint->SetLimbLength(5), c.hasLength);
        // A refused length leaves 1, so the value alone doesn't tell whether 5 was refused or
        // never set.
        EXPECT_EQ(joint->GetLimbLength(), c.hasLength ? 5 : 1);
        EXPECT_EQ(joint->SetLimbNodeColor({1, 0, 0, 1}), c.hasColor);
        EXPECT_EQ(joint->GetLimbNodeColor() == joint->GetLimbNodeColorDefaultValue(), !c.hasColor);
        // The size is taken by all types in the table, unlike length and color.
        joint->SetLimbNodeSize(7);

        for (auto type : {KNyxObject::eCloneCopy, KNyxObject::eCloneInstance}) {
            KNyxSkeleton* clone = joint->TypedClone(nullptr, type);
            EXPECT_STREQ(clone->GetName(), "");
            EXPECT_EQ(clone->GetSkeletonType(), c.type);
            // Clones have to carry over whether a value was set, not just the value. Otherwise a
            // default would pass for a choice.
            EXPECT_EQ(clone->GetLimbLengthIsSet(), c.hasLength);
            EXPECT_EQ(clone->GetLimbNodeColorIsSet(), c.hasColor);
            EXPECT_EQ(clone->Color.GetFlag(eFlagNotSaved), !c.hasColor);
            EXPECT_EQ(clone->GetLimbNodeColor(), joint->GetLimbNodeColor());
            EXPECT_TRUE(clone->GetLimbNodeSizeIsSet() && clone->GetLimbNodeSize() == 7);
        }
        joint->Reset();
        EXPECT_TRUE(joint->GetLimbNodeSize() == 100 && !joint->GetLimbNodeSizeIsSet());
    }
}

// Which properties a marker has follows from its type. SetType adds and removes them, and clones,
// assignment and Reset have to keep type and properties in step.
TEST_F(AttributesTest, MarkersHaveThePropertiesOfTheirType)
{
    KNyxMarker* marker = KNyxMarker::Create(mManager, "marker");
    EXPECT_EQ(marker->GetColor(), KNyxColor(1, 0, 0, 1));
    EXPECT_EQ(marker->GetOcclusion(), nullptr);
    // A new marker has no occlusion property, so this value goes nowhere. After the change to
    // optical below the default is 0, not 1.
    marker->SetDefaultOcclusion(1);

    marker->SetType(KNyxMarker::eOptical);
    EXPECT_EQ(marker->GetTypeName(), "OpticalMarker");
    EXPECT_EQ(marker->GetDefaultOcclusion(), 0);
    marker->SetDefaultOcclusion(0.5);
    marker->SetIKPivot({1, 2, 3});
    KNyxMarker* copy = marker->TypedClone(nullptr, KNyxObject::eCloneCopy);
    KNyxMarker* instance = marker->TypedClone();
    for (KNyxMarker* clone : {copy, instance}) {
        EXPECT_EQ(clone->GetType(), KNyxMarker::eOptical);
        EXPECT_EQ(clone->GetDefaultOcclusion(), 0.5);
        EXPECT_EQ(clone->GetIKPivot()[2], 3);
    }

    // The change drops the occlusion property and brings the IK reach properties, so a pointer got
    // before SetType must be asked for again.
    marker->SetType(KNyxMarker::eEffectorIK);
    EXPECT_EQ(marker->GetOcclusion(), nullptr);
    KNyxProperty* reach = marker->GetIKReachRotation();
    ASSERT_NE(reach, nullptr);
    EXPECT_TRUE(reach->GetFlag(eFlagAnimatable));
    marker->SetDefaultIKReachRotation(4);
    // The default value and the property are one store: 4 written through the setter is read
    // through the pointer.
    EXPECT_EQ(reach->Get<double>(), 4);
    *copy = *marker;
    // The copy was optical with an occlusion of 0.5. Assignment has to change its type too, not
    // only add values, so the occlusion is gone.
    EXPECT_EQ(copy->GetOcclusion(), nullptr);
    EXPECT_EQ(copy->GetDefaultIKReachRotation(), 4);

    marker->Reset();
    // The getter asks the type first. It gives 0 although the property still exists and held 4.
    EXPECT_EQ(marker->GetDefaultIKReachRotation(), 0) << "a standard marker";
    EXPECT_NE(marker->GetIKReachRotation(), nullptr) << "stays there";
}

TEST_F(AttributesTest, NullsAreCrossesOfASize)
{
    KNyxNull* null = KNyxNull::Create(mManager, "null");
    // The size of 100 counts as not set. GetSizeIsSet turns true through the property itself, as
    // the copy below shows, without a special setter.
    EXPECT_TRUE(null->Look.Get() == KNyxNull::eCross && null->Size.Get() == 100 && !null->GetSizeIsSet());
    null->Size.Set(5);
    null->Look.Set(KNyxNull::eNone);
    KNyxNull* copy = null->TypedClone(nullptr, KNyxObject::eCloneCopy);
    null->Reset();
    EXPECT_TRUE(null->Look.Get() == KNyxNull::eCross && !null->GetSizeIsSet());
    EXPECT_TRUE(copy->Look.Get() == KNyxNull::eNone && copy->Size.Get() == 5 && copy->GetSizeIsSet());
}

// The levels are child properties of Thresholds, found by counting, so levels made by a reader and
// levels made by AddThreshold form one list.
TEST_F(AttributesTest, LodGroupsCountTheirLevels)
{
    KNyxLodGroup* group = KNyxLodGroup::Create(mManager, "group");
    nyxDistance distance;
    EXPECT_FALSE(group->GetThreshold(0, distance));
    // SetThreshold changes an existing level and never adds one, so index 0 fails on an empty
    // group.
    EXPECT_FALSE(group->SetThreshold(0, distance));
    // As a file brings it
    KNyxProperty::Create(group->Thresholds, "Level0", DTDistance).Set(nyxDistance(10, "m"));
    EXPECT_TRUE(group->AddThreshold({20, "cm"}));
    // "Level0" made by hand counts as the first level, and AddThreshold goes on behind it at index
    // 1.
    EXPECT_EQ(group->GetNumThresholds(), 2);
    EXPECT_TRUE(group->GetThreshold(0, distance));
    EXPECT_EQ(distance, nyxDistance(10, "m"));
    EXPECT_FALSE(group->GetThreshold(2, distance) || group->GetThreshold(-1, distance));
    EXPECT_TRUE(group->AddDisplayLevel(KNyxLodGroup::eDisplayNever));
    group->WorldSpace.Set(true);

    KNyxLodGroup* other = KNyxLodGroup::Create(mManager, "other");
    // Three levels against the two of the group: assignment has to remove the surplus one, not
    // just overwrite. The assignment to itself afterwards must not lose any.
    for (int i = 0; i < 3; ++i)
        other->AddThreshold(distance);
    *other = *group;
    *other = *other;
    // Changing the source now shows that the other group has levels of its own: its level 1 is
    // still 20 cm.
    EXPECT_TRUE(group->SetThreshold(1, distance));
    EXPECT_EQ(other->GetNumThresholds(), 2);
    EXPECT_TRUE(other->GetThreshold(1, distance));
    EXPECT_EQ(distance, nyxDistance(20, "cm"));
    KNyxLodGroup::EDisplayLevel level;
    EXPECT_TRUE(other->GetDisplayLevel(0, level) && level == KNyxLodGroup::eDisplayNever);
    EXPECT_TRUE(other->WorldSpace.Get());
}

TEST_F(AttributesTest, CameraSwitchersKeepNamesInOrder)
{
    KNyxCameraSwitcher* switcher = KNyxCameraSwitcher::Create(mManager, "switcher");
    EXPECT_EQ(switcher->GetCameraName(0), nullptr);
    // The doubled "front" stays a separate entry, so "top" has index 2. Merging equal names would
    // shift the index of the default camera.
    for (const char* name : {"front", "front", "top"})
        switcher->AddCameraName(name);
    switcher->SetDefaultCameraIndex(2);
    for (auto type : {KNyxObject::eCloneCopy, KNyxObject::eCloneInstance}) {
        KNyxCameraSwitcher* clone = switcher->TypedClone(nullptr, type);
        EXPECT_EQ(clone->GetCameraNameCount(), 3u);
        EXPECT_STREQ(clone->GetCameraName(2), "top");
        EXPECT_EQ(clone->GetDefaultCameraIndex(), 2);
    }
    switcher->ClearCameraNames();
    EXPECT_EQ(switcher->GetCameraNameCount(), 0u);
}
