/*
 * Checks that weak pointers become null when their object is destroyed, even after others to the
 * same object were copied, redirected or ended earlier. Pointers to a different object must stay
 * intact.
 */
#include "nyxfilesdk/objects/weak_pointer.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using WeakPointer = ManagerTest;

TEST_F(WeakPointer, IsNullFromTheEndOfItsObject)
{
    KNyxObject* a = Make("a");
    KNyxObject* b = Make("b");
    KNyxWeakPointer<KNyxObject> first = a, moved = a, copy = moved, last = a;
    {
        KNyxWeakPointer<KNyxObject> brief = a;
    }
    moved = b;
    a->Destroy();
    EXPECT_EQ(first, nullptr);
    EXPECT_EQ(copy, nullptr);
    EXPECT_EQ(last, nullptr);
    EXPECT_STREQ(moved->GetName(), "b");
    first = moved;
    b->Destroy();
    EXPECT_EQ(first, nullptr);
}
