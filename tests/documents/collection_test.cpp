/*
 * Checks that a collection groups objects by connection without owning them. An object may belong
 * to several collections, and it outlives them. Selection is stored on the object, so a change
 * made through one collection shows in the others.
 */
#include "nyxfilesdk/documents/collection.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

using Collection = ManagerTest;

} // namespace

TEST_F(Collection, GroupsObjectsWithoutOwningThem)
{
    KNyxCollection* collection = KNyxCollection::Create(mManager, "lamps");
    KNyxCollection* other = KNyxCollection::Create(mManager, "all");
    KNyxObject* a = Make("a");
    KNyxObject* b = Make("b");
    collection->AddMember(a);
    collection->AddMember(b);
    // Null is ignored by adding, removing and selecting alike, and the member list stays "a b".
    collection->AddMember(nullptr);
    other->AddMember(b);
    EXPECT_EQ(SourceNames(*collection), "a b");
    EXPECT_EQ(collection->GetMember(1), b);
    // Members can be counted by class. Neither member is itself a collection, so the result is 0.
    EXPECT_EQ(collection->GetMemberCount(KNyxCollection::ClassId), 0);
    EXPECT_TRUE(collection->IsMember(a));
    EXPECT_FALSE(collection->IsMember(other) || collection->IsMember(nullptr));

    collection->SetSelectedAll(true);
    EXPECT_TRUE(a->GetSelected());
    EXPECT_TRUE(other->GetSelected(b)) << "selected in all collections";
    collection->SetSelected(a, false);
    collection->SetSelected(nullptr, true);
    EXPECT_FALSE(collection->GetSelected(a) || collection->GetSelected(nullptr));

    collection->RemoveMember(a);
    collection->RemoveMember(nullptr);
    EXPECT_EQ(SourceNames(*collection), "b");
    // Destroying the collection ends its connections only; b lives on as a member of the other
    // one.
    collection->Destroy();
    EXPECT_EQ(SourceNames(*other), "b");
}

TEST_F(Collection, ClonesAreEmptyMembersOfTheirContainer)
{
    KNyxCollection* collection = KNyxCollection::Create(mManager, "lamps");
    KNyxCollection* container = KNyxCollection::Create(mManager, "container");
    collection->AddMember(Make("a"));
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxCollection* clone = collection->TypedClone(container, type);
        EXPECT_STREQ(clone->GetName(), "lamps");
        EXPECT_EQ(clone->GetMemberCount(), 0);
        EXPECT_TRUE(container->IsMember(clone));
    }
    // Zero is neither of the two clone types, so no clone is made.
    EXPECT_EQ(collection->Clone(container, KNyxObject::ECloneType(0)), nullptr);
}
