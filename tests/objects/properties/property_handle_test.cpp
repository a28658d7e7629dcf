/*
 * Checks property handles, which name one property of a page, in two situations: with no page
 * behind them, and while the things they name are destroyed. An empty handle has to answer every
 * question asked here with a harmless default. For a real one, Destroy takes away only what its
 * own page holds, so an inherited property comes back to light.
 */
#include "nyxfilesdk/objects/properties/property_handle.h"

#include "tests/objects/values/symbol_table.h"

using namespace nyxsdk_cm_infra;

namespace
{

class PropertyHandle : public SymbolTableTest
{};

} // namespace

TEST_F(PropertyHandle, AnswersNothingWithoutAPage)
{
    KNyxPropertyHandle none;
    double value = 4;
    EXPECT_FALSE(none.Valid());
    EXPECT_STREQ(none.GetName(), "");
    EXPECT_FALSE(none.Get(&value, eNumber) || none.Set(&value, eNumber, true) || none.HasMin());
    // Without a page the value counts as its own, whereas the flags count as inherited.
    EXPECT_EQ(none.GetValueInheritType(true), eOverride);
    EXPECT_EQ(none.GetFlagsInheritType(eFlagAll, true), eInherit);
    EXPECT_EQ(none.Find("Name", true), KNyxPropertyHandle());
    EXPECT_EQ(none.GetTypeInfo(), KNyxPropertyHandle());
    EXPECT_EQ(none.GetSrc(nullptr, 0), KNyxPropertyHandle());
    EXPECT_EQ(none.GetReferencedBy(0), nullptr);
    EXPECT_FALSE(none.IsChildOf(none) || none.ConnectSrc(none, 6) || none.Destroy());
}

TEST_F(PropertyHandle, DestroyRemovesWhatThePageHolds)
{
    KNyxPropertyHandle type = KNyxPropertyHandle::Create("Length", eNumber);
    KNyxPropertyHandle original = KNyxPropertyHandle::Create("Class", eUndefined);
    KNyxPropertyHandle size = original.Add("Size", type);
    EXPECT_EQ(size.GetTypeInfo(), type);
    KNyxPropertyHandle object = KNyxPropertyHandle::Create(original);
    KNyxPropertyHandle objectSize = object.Find("Size", true);
    // The property comes from the original, yet a handle belongs to the page it was found through,
    // so it is a child of the object only.
    EXPECT_TRUE(objectSize.IsChildOf(object));
    EXPECT_FALSE(objectSize.IsChildOf(original));

    // A Destroy that removes something empties the handle it is called on. Working on a copy keeps
    // objectSize usable.
    KNyxPropertyHandle inherited = objectSize;
    inherited.Destroy();
    EXPECT_EQ(inherited, objectSize); // nothing of its own to remove
    double value = 2;
    EXPECT_TRUE(objectSize.Set(&value, eNumber, true));
    inherited.Destroy();
    EXPECT_EQ(inherited, KNyxPropertyHandle());
    // The object's own 2 is gone, so the value is again the inherited 0.
    EXPECT_TRUE(objectSize.Get(&value, eNumber));
    EXPECT_EQ(value, 0);

    int owner = 0;
    EXPECT_FALSE(object.IsAReferenceTo());
    original.SetPageDataPtr(&owner);
    // A reference is reported as the data pointer of the original page, which is why there was
    // none before it was set.
    EXPECT_EQ(object.GetReferenceTo(), &owner);
    EXPECT_EQ(original.GetReferencedByCount(), 1);
    EXPECT_EQ(original.GetReferencedBy(0), nullptr); // the object's page has no owner
    object.Destroy();
    EXPECT_FALSE(object.Valid());
    EXPECT_FALSE(original.IsReferencedBy());
    original.Destroy();
    type.Destroy();
}
