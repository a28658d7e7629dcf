/*
 * Checks limits that work on a transform held by the caller, and limits that have a transform of
 * their own. Setters of the first kind write through to the transform, and assignment copies
 * values into the target's transform. Single limits copied out of a node's are independent of it
 * afterwards.
 */
#include "nyxfilesdk/scene/nodes/node_limits.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(NodeLimits, ViewOneTransform)
{
    KQZTransform transform;
    transform.GetRotationLimit().SetActive(true);
    transform.GetRotationLimit().SetYMinEnable(true);
    transform.GetRotationLimit().SetMin(1, 2, 3);
    KNyxNodeLimits limits(nullptr, &transform);
    // The switches set on the transform read as off through the new limits, but the bound of (1,
    // 2, 3) is still there.
    EXPECT_FALSE(limits.GetRotationLimitActive());
    EXPECT_FALSE(limits.mRotationLimits.GetLimitSomethingActive());
    EXPECT_EQ(limits.mRotationLimits.GetLimitMin(), KNyxVector4(1, 2, 3));

    limits.SetRotationLimitActive(true);
    EXPECT_TRUE(transform.IsRotationActive());
    EXPECT_FALSE(limits.mRotationLimits.GetLimitSomethingActive()) << "the active switch is no bound";
    limits.mRotationLimits.SetLimitMinActive(true, false, true);
    limits.mRotationLimits.SetLimitMax({4, 5, 6, 7});
    bool x, y, z;
    limits.mRotationLimits.GetLimitMaxActive(x, y, z);
    EXPECT_FALSE(x || y || z);
    limits.mRotationLimits.GetLimitMinActive(x, y, z);
    EXPECT_TRUE(x && !y && z);
    // A limit has three components, so the 7 given as the fourth is dropped.
    EXPECT_EQ(limits.mRotationLimits.GetLimitMax()[3], 0);
    EXPECT_FALSE(limits.GetTranslationLimitActive() || limits.GetScalingLimitActive());

    KQZTransform other;
    KNyxNodeLimits copy(nullptr, &other);
    // Both sides keep their transforms. The values go over, which is why the switch can be read
    // from the other transform.
    copy = limits;
    EXPECT_TRUE(other.IsRotationActive());
    EXPECT_EQ(copy.mRotationLimits.GetLimitMax(), KNyxVector4(4, 5, 6));
}

TEST(NodeLimits, OfAnUnknownKindAreNone)
{
    KNyxLimits limits;
    limits.SetLimitMin({1, 2, 3});
    EXPECT_EQ(limits.GetLimitMin(), KNyxVector4(1, 2, 3)) << "the limits have a transform of their own";
    limits.SetLimitedProperty(KNyxLimits::ELimitedProperty(3));
    limits.SetLimitMin({1, 2, 3});
    limits.SetLimitMinActive(true, true, true);
    // With an unknown kind the setters have no effect and the getters give zeros and false, even
    // though (1, 2, 3) was stored before.
    EXPECT_EQ(limits.GetLimitMin(), KNyxVector4(0, 0, 0));
    EXPECT_FALSE(limits.GetLimitSomethingActive());
}

TEST(NodeLimits, CopiesStandAlone)
{
    KQZTransform transform;
    KNyxNodeLimits node(nullptr, &transform);
    node.mRotationLimits.SetLimitMax({1, 2, 3});
    KNyxLimits copy = node.mRotationLimits;
    KNyxLimits other = copy;
    // Changing the source and then the second copy must leave the first copy at (1, 2, 3).
    node.mRotationLimits.SetLimitMax({0, 0, 0});
    other.SetLimitMax({7, 8, 9});
    EXPECT_EQ(copy.GetLimitMax(), KNyxVector4(1, 2, 3));

    // Limits that were never set are copied as well.
    copy = KNyxLimits();
    node.mRotationLimits = KNyxLimits();
    EXPECT_EQ(copy.GetLimitMax(), KNyxVector4(0, 0, 0));
}
