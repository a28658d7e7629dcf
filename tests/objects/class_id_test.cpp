#include "nyxfilesdk/nyxsdk.h"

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

/// Whether objects can be cast to the class and searched by it.
template <class T>
constexpr bool kHasClassId = requires
{
    T::ClassId;
};

} // namespace

TEST(ClassId, IsNeverThatOfTheBase)
{
    EXPECT_FALSE(kHasClassId<KNyxNurbsGrid>);
    EXPECT_FALSE(kHasClassId<KNyxWeightedConstraint>);
    EXPECT_FALSE(kHasClassId<KNyxSourceConstraint>);
    EXPECT_FALSE(kHasClassId<KNyxChannelConstraint>);
    EXPECT_FALSE(kHasClassId<KNyxBufferedImage>);
    EXPECT_FALSE(kHasClassId<KNyxNativeStreamOptions>);
    EXPECT_FALSE(kHasClassId<KNyxMotionStreamOptions>);
    EXPECT_FALSE(kHasClassId<KNyxKFCurveFilterOf<KFCurveFilterUnroll>>);
    EXPECT_TRUE(kHasClassId<KNyxNurb> && kHasClassId<KNyxConstraintAim> && kHasClassId<KNyxRawImage>);
}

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
