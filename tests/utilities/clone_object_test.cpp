/*
 * Clones "model" under different policies and depths and checks which sources the clone ends up
 * with. The constructor ties three objects together, and Clone always starts from mModel, so each
 * test varies only the policy, the depth and the container. A clone is told from its original by
 * GetReferenceTo, since instances refer to what they were made from.
 */
#include "nyxfilesdk/utilities/clone_object.h"

#include "nyxfilesdk/objects/clone_manager.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kOriginal = KNyxCloneManager::sConnectToOriginal;
constexpr int kClone = KNyxCloneManager::sConnectToClone;

/// "mesh" is a source of "model", of its property "Slot" and of one in a group; "skin" is a source of "mesh".
class CloneObject : public ManagerTest
{
protected:
    CloneObject()
    {
        mModel->ConnectSrcObject(mMesh);
        mMesh->ConnectSrcObject(mSkin);
        KNyxProperty::Create(mModel, "Slot", DTReferenceObject).ConnectSrcObject(mMesh);
        const KNyxProperty group = KNyxProperty::Create(mModel, "Shader", DTCompound);
        KNyxProperty::Create(group, "Color", DTColor3).ConnectSrcObject(mMesh);
    }
    KNyxObject* Clone(int srcPolicy, int depth, KNyxObject* container = nullptr, int dstPolicy = 0)
    {
        return KCloneNyxObject(mModel, container, srcPolicy, dstPolicy, KNyxObject::eCloneInstance, {},
                               depth);
    }

    // These initialisers run before the constructor's body, which connects the objects.
    KNyxObject* mModel = Make("model");
    KNyxObject* mMesh = Make("mesh");
    KNyxObject* mSkin = Make("skin");
};

} // namespace

TEST_F(CloneObject, TakesItsSourcesAlong)
{
    KNyxObject* clone = Clone(kClone, 255);
    KNyxObject* mesh = clone->GetSrcObject();
    ASSERT_TRUE(mesh && mesh->GetSrcObject());
    EXPECT_EQ(mesh->GetReferenceTo(), mMesh);
    EXPECT_EQ(mesh->GetSrcObject()->GetReferenceTo(), mSkin);
    EXPECT_EQ(clone->FindProperty("Slot").GetSrcObject(), mesh) << "one clone for all places";
    EXPECT_EQ(clone->FindPropertyHierarchical("Shader|Color").GetSrcObject(), mesh);

    // The depth counts the model itself, so 1 leaves no level for clones of its sources: the clone
    // policy alone then connects nothing, while the original can still be connected.
    EXPECT_EQ(Clone(kClone, 1)->GetSrcObjectCount(), 0);
    EXPECT_EQ(Clone(kOriginal | kClone, 1)->GetSrcObject(), mMesh);
    EXPECT_EQ(Clone(kOriginal | kClone, 2)->GetSrcObjectCount(), 2) << "both";
    // Depths outside 1 to 255 give no clone.
    EXPECT_EQ(Clone(kClone, 0), nullptr);
    EXPECT_EQ(Clone(kClone, 256), nullptr);
}

TEST_F(CloneObject, EndsWhereObjectsMeetAgain)
{
    // This closes a ring: model, mesh, skin, model. The walk through three clones must come back
    // to the first one.
    mSkin->ConnectSrcObject(mModel);
    KNyxObject* clone = Clone(kClone, 255);
    EXPECT_EQ(clone->GetSrcObject()->GetSrcObject()->GetSrcObject(), clone);

    // The container is one of the objects that are cloned.
    clone = Clone(kOriginal | kClone, 255, mMesh, kOriginal);
    EXPECT_EQ(SourceNames(*mMesh), "skin model mesh skin");
    EXPECT_EQ(SourceNames(*clone), "mesh mesh");
}

TEST_F(CloneObject, TakesAllOfALongChain)
{
    KNyxObject* last = mSkin;
    for (int i = 0; i < 300; ++i) {
        KNyxObject* joint = Make("joint");
        last->ConnectSrcObject(joint);
        last = joint;
    }
    int length = 0;
    for (KNyxObject* clone = Clone(kClone, 255); clone; clone = clone->GetSrcObject())
        ++length;
    // The model, the mesh, the skin and 300 joints make 303, so a depth of 255 must not end the
    // chain after 255 levels.
    EXPECT_EQ(length, 303);
}
