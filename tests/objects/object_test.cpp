/*
 * Checks the life of objects: how they are named, numbered and cloned, and what goes with them
 * when they end. A fixture gives each test its own manager, and destroying that manager clears up,
 * so the tests leave their objects behind. Clones are followed through the loss of their original,
 * and a class that counts its ends shows that recursive destruction reaches each object once. The
 * last test lets memory run out at one request after another while an object is made.
 */
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

#include "tests/fault_injection.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

class Object : public testing::Test
{
protected:
    ~Object() override { mManager->Destroy(); }
    KNyxObjectMetaData* Make(const char* name) { return KNyxObjectMetaData::Create(mManager, name); }

    KNyxSdkManager* mManager = KNyxSdkManager::Create();
};

} // namespace

TEST_F(Object, FirstSliceFromManagerToManager)
{
    KNyxObjectMetaData* original = Make("original");
    KNyxObjectMetaData* container = Make("container");
    KNyxTypedProperty<double> weight;
    weight.Create(original, "Weight", DTDouble, 1.5, false, eFlagAnimatable);
    EXPECT_TRUE(container->ConnectSrcObject(original));

    // The clone is made inside the container, where it becomes the second source beside the
    // original.
    KNyxObject* clone = original->Clone(container, KNyxObject::eCloneInstance);
    EXPECT_EQ(clone->GetReferenceTo(), original);
    EXPECT_EQ(original->GetReferencedBy(0), clone);
    EXPECT_EQ(container->GetSrcObjectCount(), 2);
    // Set after cloning, so the clone can only show 2.5 by reading through to its original.
    weight.Set(2.5);
    EXPECT_EQ(clone->FindProperty("Weight").Get<double>(), 2.5) << "the clone inherits";

    // The clone has to take over value and flag before the original goes, since it has stored
    // neither itself.
    original->Destroy();
    EXPECT_EQ(container->GetSrcObject(), clone);
    EXPECT_FALSE(clone->IsAReferenceTo());
    EXPECT_EQ(clone->FindProperty("Weight").Get<double>(), 2.5) << "the clone stands on its own";
    EXPECT_TRUE(clone->FindProperty("Weight").GetFlag(eFlagAnimatable));
}

TEST_F(Object, CloneTypes)
{
    KNyxObjectMetaData* tag = Make("Tag");
    // Renaming leaves the initial name alone, and clones carry both names on.
    tag->SetName("Renamed");
    KNyxProperty::Create(tag, "Note", DTString).Set(KString("x"));
    EXPECT_STREQ(tag->GetNameWithNameSpacePrefix(), "ObjectMetaData::Renamed");
    EXPECT_EQ(tag->GetTypeName(), "ObjectMetaData");

    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxObjectMetaData* clone = tag->TypedClone(nullptr, type);
        EXPECT_STREQ(clone->GetInitialName(), "Tag");
        EXPECT_STREQ(clone->GetName(), "Renamed");
        // The note was added to this one object. An instance sees it through its reference, while
        // a copy comes without it.
        EXPECT_EQ(clone->FindProperty("Note").IsValid(), type == KNyxObject::eCloneInstance);
        EXPECT_EQ(clone->IsAReferenceTo(), type == KNyxObject::eCloneInstance);
    }
    // A clone type that is neither of the two gives null, and so does an object of the base class
    // itself.
    EXPECT_EQ(tag->Clone(nullptr, KNyxObject::ECloneType(0)), nullptr);
    EXPECT_EQ(KNyxObject::Create(mManager, "plain")->TypedClone(), nullptr);
}

TEST_F(Object, Names)
{
    KNyxObjectMetaData* object = Make(nullptr);
    EXPECT_STREQ(object->GetName(), "");
    // The name is cut only where the whole namespace is followed by a colon. "ns" alone and
    // "HLVRAssetReferences..." merely begin with the namespace and stay whole, as does "Tür",
    // whose next byte after the T isn't ASCII.
    const char* cases[][3] = {// namespace, name, name without it
                              {"ns", "ns:Leg", "Leg"},
                              {"", "ns:Leg", "ns:Leg"},
                              {"xx", "ns:Leg", "ns:Leg"},
                              {"ns", "ns", "ns"},
                              {"HLVRAsset", "HLVRAssetReferencesVersion3.0", "HLVRAssetReferencesVersion3.0"},
                              {"T", "Tür", "Tür"},
                              {"a:b", "a:b:Leg", "Leg"}};
    for (auto [nameSpace, name, expected] : cases) {
        object->SetNameSpace(nameSpace);
        object->SetName(name);
        EXPECT_STREQ(object->GetNameOnly(), expected) << name;
    }
    // The last case is still set here. The root property bears the full name, while the initial
    // name stays empty because the object was made without one.
    EXPECT_STREQ(object->GetRootProperty().GetName(), "a:b:Leg");
    EXPECT_STREQ(object->GetInitialName(), "");
    // StripPrefix cuts after the first "::" and keeps the later ones. RemovePrefix cuts after the
    // last colon.
    EXPECT_STREQ(KNyxObject::StripPrefix("Model::Arm::Hand"), "Arm::Hand");
    EXPECT_STREQ(KNyxObject::StripPrefix("Leg"), "Leg");
    EXPECT_STREQ(KNyxObject::RemovePrefix("a:b:c"), "c");
}

TEST_F(Object, NewObjectsAndTheirState)
{
    KNyxObjectMetaData* object = Make("object");
    EXPECT_EQ(Make("next")->GetUniqueID(), object->GetUniqueID() + 1);
    EXPECT_EQ(object->GetUpdateId(), -1);
    EXPECT_TRUE(object->ContentIsLoaded() && object->ContentIsLocked());
    // The two kinds of update id don't share a count: the second call gives 0, as if the first had
    // not happened.
    EXPECT_EQ(object->IncUpdateId(KNyxObject::eUpdateIdDependency), -1);
    EXPECT_EQ(object->IncUpdateId(), 0);

    int data[2];
    const uint64_t number = object->GetUniqueID() + 1; // its own is that of the pointer without a number
    object->SetUserDataPtr(number, &data[0]);
    // A second pointer under the same number replaces the first.
    object->SetUserDataPtr(number, &data[1]);
    object->SetUserDataPtr(&data[0]);
    EXPECT_EQ(object->GetUserDataPtr(number), &data[1]);
    EXPECT_EQ(object->GetUserDataPtr(), &data[0]);
    EXPECT_EQ(object->GetUserDataPtr(number + 1), nullptr);

    // The URL is kept in a property named "Url", so setting it fails until the object has one.
    EXPECT_FALSE(object->SetUrl("a.png"));
    KNyxProperty::Create(object, "Url", DTString);
    EXPECT_TRUE(object->SetUrl("a.png"));
    EXPECT_EQ(object->GetUrl(), "a.png");
    EXPECT_STREQ(object->Localize("id"), "id");
}

/// Stands in for a node, whose child nodes end with it.
class Joint : public KNyxObject
{
    NYX_OBJECT_CLASS(Joint, KNyxObject)

protected:
    // Counts on each call, so an object that ended twice would raise the total above the number of
    // joints.
    void Destruct(bool recursive, bool dependents) override
    {
        ++sEnded;
        // Ends the first child by itself, as a scene does with what it holds.
        if (KNyxObject* child = mEndsFirstChild ? GetSrcObject() : nullptr)
            child->Destroy(recursive, dependents);
        KNyxObject::Destruct(recursive, dependents);
    }

public:
    bool mEndsFirstChild = false;
    // Outlives the objects and is shared by all of them, so a test has to reset it first.
    static inline int sEnded = 0;
};

NYX_REGISTER_CLASS(Joint)

TEST_F(Object, SourcesEndWithTheirObjectOnce)
{
    // With KNyxNode as parent class, joints are found when nodes are searched for, which the last
    // check of this test needs.
    mManager->RegisterNyxClass<Joint>("Joint", mManager->FindClass("KNyxNode"));
    Joint::sEnded = 0;

    // A long chain must not fill the stack, nor a ring run for ever.
    Joint* root = Joint::Create(mManager, "root");
    Joint* last = root;
    // Each joint is made inside the one before, so the chain is 100,000 deep. Linking the root
    // into the last joint then closes the ring.
    for (int i = 1; i < 100'000; ++i)
        last = Joint::Create(last, "");
    last->ConnectSrcObject(root);
    root->Destroy(true);
    EXPECT_EQ(Joint::sEnded, 100'000);

    Joint* parent = Joint::Create(mManager, "parent");
    Joint* child = Joint::Create(parent, "child");
    // The child can now be reached three ways: by the parent's own call, as a source of the parent
    // and as a source of "other". The total still rises by just three, to 100,003.
    parent->mEndsFirstChild = true;
    Joint::Create(parent, "other")->ConnectSrcObject(child);
    parent->Destroy(true);
    EXPECT_EQ(Joint::sEnded, 100'003);
    Joint* survivor = Joint::Create(Joint::Create(mManager, "parent"), "survivor");
    // Without recursion the survivor only loses its link. It is then the single node left in the
    // manager.
    survivor->GetDstObject()->Destroy(false);
    EXPECT_EQ(survivor->GetDstObjectCount(), 0);
    EXPECT_EQ(mManager->GetSrcObjectCount((const KNyxNode*)0), 1);
}

TEST_F(Object, LeavesNothingWhenMemoryRunsOutWhileItIsMade)
{
    const kNyxClassId classId = KNyxObjectMetaData::ClassId;
    Make("first")->Destroy(); // the list of objects that end keeps its memory
    bool isMade = false;
    // Each round lets the shortage begin one request later, until an object is finished before it
    // begins.
    for (long request = 0; !isMade; ++request) {
        try {
            // Lives inside the try block, so memory is back when the count is checked.
            const KMemoryShortage shortage(request, 0, 0);
            Make("chair");
            isMade = !shortage.HasBegun();
        } catch (const std::bad_alloc&) {
        }
        // A failed attempt must leave no instance counted. An object that came through in spite of
        // the shortage would fail here too, as isMade stays false while the count is 1.
        EXPECT_EQ(classId.GetInstanceRef(), int(isMade)) << request;
    }
}
