#include "nyxfilesdk/objects/class_id.h"

#include "nyxfilesdk/objects/properties/property_handle.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

KString gCreated;

KNyxPlug* Create(KNyxSdkManager&, const char* name, const KNyxPlug*, const char* type, const char* subType)
{
    gCreated = KString(name) + " " + type + " " + subType;
    return reinterpret_cast<KNyxPlug*>(&gCreated);
}

} // namespace

TEST(ClassId, DoesNothingWithoutARecord)
{
    kNyxClassId id;
    KNyxSdkManager& manager = reinterpret_cast<KNyxSdkManager&>(gCreated); // never looked at
    id.Destroy();
    id.SetObjectTypePrefix("x");
    EXPECT_FALSE(id.IsValid() || id.GetParent().IsValid() || id.Is(id) || id.Is(KNyxClassKind::eObject));
    EXPECT_FALSE(id.Create(manager, "a", nullptr) || id.Override(Create) || id.GetClassIdInfo());
    EXPECT_FALSE(id.GetRootClassDefaultPropertyHandle() || id.ClassInstanceIncRef() || id.GetInstanceRef());
    for (const char* text : {id.GetName(), id.GetObjectTypePrefix(), id.GetNyxFileTypeName(true),
                             id.GetNyxFileTypeName(false), id.GetNyxFileSubTypeName()})
        EXPECT_STREQ(text, "");
}

TEST(ClassId, AsksItsAncestors)
{
    kNyxClassId root("Root", kNyxClassId(), nullptr, "Object", nullptr);
    kNyxClassId middle("Middle", root, nullptr, nullptr, "Sub");
    kNyxClassId leaf("Leaf", middle, nullptr, nullptr, nullptr);
    EXPECT_TRUE(leaf.Is(leaf) && leaf.Is(root) && leaf.GetParent() == middle);
    EXPECT_FALSE(root.Is(leaf) || leaf.Is(kNyxClassId()));

    EXPECT_STREQ(leaf.GetNyxFileTypeName(true), "Object");
    EXPECT_STREQ(leaf.GetNyxFileTypeName(false), "");
    EXPECT_STREQ(leaf.GetNyxFileSubTypeName(), "");
    EXPECT_STREQ(leaf.GetObjectTypePrefix(), "");
    middle.SetObjectTypePrefix("Pose::");
    EXPECT_STREQ(leaf.GetObjectTypePrefix(), "Pose::");

    KNyxSdkManager& manager = reinterpret_cast<KNyxSdkManager&>(gCreated); // never looked at
    EXPECT_EQ(leaf.Create(manager, "a", nullptr), nullptr);
    EXPECT_TRUE(middle.Override(Create));
    EXPECT_NE(leaf.Create(manager, "a", nullptr), nullptr);
    EXPECT_STREQ(gCreated, "a  Sub");

    EXPECT_EQ(leaf.ClassInstanceIncRef(), 1);
    EXPECT_EQ(leaf.ClassInstanceDecRef(), 0);
    EXPECT_FALSE(leaf.GetRootClassDefaultPropertyHandle()->Valid());
    for (kNyxClassId* id : {&leaf, &middle, &root})
        id->Destroy();
    EXPECT_FALSE(leaf.IsValid());
}
