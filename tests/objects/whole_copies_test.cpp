/*
 * Checks that copies are complete or don't come about at all, and that copied instances keep their
 * own properties. TryWithoutMemory repeats a piece of work while memory runs out at a later
 * request each time, and passes its result to a check. The check compares sizes with the source
 * and looks for objects left in the manager. Bit sets are tested the same way, without a manager.
 */
#include "nyxfilesdk/base/containers/bit_set.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/fault_injection.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

// An array of 50,000 four-byte integers takes 200,000 bytes, which is above kLarge.
constexpr int kCount = 50'000;
constexpr size_t kLarge = 100'000;

/// Calls work again and again, and each time memory runs out one request later. It must be done, or fail with
/// std::bad_alloc.
template <class Work, class Check>
void TryWithoutMemory(Work work, Check check)
{
    int failures = 0;
    // The flag starts as true so that the first round runs. The loop ends after a round in which
    // the shortage never began, meaning that the work had all the memory it asked for.
    for (long request = 0, hasBegun = true; hasBegun; ++request) {
        // If the work throws, this stays null or 0, and the check relies on that.
        decltype(work()) result{};
        bool isDone = true;
        {
            // The shortage ends with this block, so the check can allocate and destroy freely.
            const KMemoryShortage shortage(request, kLarge, kLarge);
            try {
                result = work();
            } catch (const std::bad_alloc&) {
                isDone = false;
                ++failures;
            }
            hasBegun = shortage.HasBegun();
        }
        check(result, isDone);
    }
    // Without a failure the loop would have proved nothing about running out of memory.
    EXPECT_GT(failures, 0);
}

} // namespace

using WholeCopies = ManagerTest;

TEST_F(WholeCopies, OfObjectsOrNone)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    mesh->InitControlPoints(kCount);
    mesh->BeginPolygon();
    for (int i = 0; i < kCount; ++i)
        mesh->AddPolygon(i);
    mesh->EndPolygon();
    mesh->InitNormals();
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
    for (int i = 0; i < kCount; ++i)
        cluster->AddControlPointIndex(i, 0.5);
    KNyxNode* node = KNyxNode::Create(mManager, "node");
    node->AddNodeAttribute(mesh);

    auto getSize = [](const KNyxObject* object) {
        if (auto* other = KNyxCast<KNyxCluster>(object))
            return other->GetControlPointIndicesCount();
        auto* other = KNyxCast<KNyxMesh>(object);
        return other ? other->GetControlPointsCount() + other->GetPolygonVertexCount() : 0;
    };
    // After a failed copy, or once a finished one is destroyed, the manager must be back at this
    // count, so no half-made object stays behind.
    const int before = CountObjects(*mManager);
    for (const KNyxObject* source : {static_cast<KNyxObject*>(mesh), static_cast<KNyxObject*>(cluster)}) {
        SCOPED_TRACE(source->GetName());
        TryWithoutMemory([&] { return source->Clone(nullptr, KNyxObject::eCloneCopy); },
                         [&](KNyxObject* clone, bool isDone) {
                             ASSERT_EQ(isDone, clone != nullptr);
                             if (clone) {
                                 EXPECT_EQ(getSize(clone), getSize(source));
                                 clone->Destroy();
                             }
                             EXPECT_EQ(CountObjects(*mManager), before);
                         });
    }
}

TEST(WholeBitSets, CanBeChanged)
{
    KBitSet bits;
    // Bit 1 is no multiple of 5, so setting it in the copy adds exactly one. The bits up to
    // 1,600,000 take about 200,000 bytes, again above kLarge.
    for (int i = 0; i < 32 * kCount; i += 5)
        bits.SetBit(i);
    TryWithoutMemory(
        [&] {
            KBitSet copy(bits);
            copy.SetBit(1);
            return copy.GetBitsCount();
        },
        [&](int count, bool isDone) { EXPECT_EQ(count, isDone ? bits.GetBitsCount() + 1 : 0); });
}

TEST_F(WholeCopies, OfInstancesHaveTheirOwnPropertiesAndNotLaterOnesOfTheOriginal)
{
    KNyxNode* original = KNyxNode::Create(mManager, "chair");
    KNyxObject* instance = original->Clone(nullptr, KNyxObject::eCloneInstance);
    // The value goes up only after both properties are set, so the instance gets 1 twice and the
    // original gets 2 twice under the same names.
    for (double value = 1; auto* object : std::initializer_list<KNyxObject*>{instance, original}) {
        KNyxProperty::Create(object, "Price", DTDouble).Set(value);
        KNyxProperty::Create(KNyxProperty::Create(object, "Stock", DTCompound), "Count", DTDouble)
            .Set(value++);
    }
    // The first round copies while the instance still refers to its original, whose properties of
    // the same names hold 2. The original is then destroyed, and the second round copies the
    // instance alone. Both copies must find 1.
    for (const char* when : {"as an instance", "on its own"}) {
        const KNyxObject* copy = instance->Clone(nullptr, KNyxObject::eCloneCopy);
        for (const char* name : {"Price", "Stock|Count"})
            EXPECT_EQ(copy->FindPropertyHierarchical(name).Get<double>(), 1) << name << " " << when;
        // False once the original is gone, which keeps the second round from destroying it again.
        if (instance->IsAReferenceTo())
            original->Destroy();
    }
}
