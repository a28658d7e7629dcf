#include "nyxfilesdk/objects/clone_manager.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

using Manager = KNyxCloneManager;

/// "mesh" and "outside" are sources of "model", which is a source of "scene". "mesh" also stands in the
/// model's property "Slot", beside the property "Size" of "mesh".
class CloneManager : public ManagerTest
{
protected:
    CloneManager()
    {
        mModel->ConnectSrcObject(mMesh);
        mModel->ConnectSrcObject(mOutside);
        mScene->ConnectSrcObject(mModel);
        mSlot.ConnectSrcObject(mMesh);
        mSlot.ConnectSrc(KNyxProperty::Create(mMesh, "Size", DTDouble));
    }

    KNyxObject* mMesh = Make("mesh");
    KNyxObject* mOutside = Make("outside");
    KNyxObject* mModel = Make("model");
    KNyxObject* mScene = Make("scene");
    KNyxProperty mSlot =
        KNyxProperty::Create(KNyxProperty::Create(mModel, "Group", DTCompound), "Slot", DTReferenceObject);
    KNyxCloneManager mCloner;
};

} // namespace

TEST_F(CloneManager, PoliciesSayWhatClonesAreConnectedTo)
{
    struct Case
    {
        int srcPolicy;
        int dstPolicy;
        const char* sources; // a clone shows as "+"
        const char* slot;
        int destinations;
    };
    const int original = Manager::sConnectToOriginal;
    const int clone = Manager::sConnectToClone;
    const Case cases[] = {
        {0, 0, "", "", 0},
        {original, original, "mesh outside ", "mesh Size ", 1},
        {clone, 0, "+ ", "+ Size ", 0},
        {clone | original, clone, "+ outside ", "+ Size ", 0},
    };
    for (const Case& expected : cases) {
        Manager::CloneSet set;
        set.Insert(mMesh, Manager::CloneSetElement());
        set.Insert(mModel, Manager::CloneSetElement(expected.srcPolicy, expected.dstPolicy));
        ASSERT_TRUE(mCloner.Clone(set, nullptr));
        KNyxObject* meshClone = set[mMesh].mObjectClone;
        KNyxObject* modelClone = set[mModel].mObjectClone;

        auto show = [&](const KNyxProperty& property) {
            KString names;
            for (int i = 0; i < property.GetSrcCount(); ++i) {
                KNyxProperty source = property.GetSrc(i);
                names += source == meshClone->GetRootProperty() ? "+" : source.GetName();
                names += " ";
            }
            return names;
        };
        EXPECT_EQ(show(modelClone->GetRootProperty()), expected.sources);
        EXPECT_EQ(show(modelClone->FindPropertyHierarchical("Group|Slot")), expected.slot);
        EXPECT_EQ(modelClone->GetDstObjectCount(), expected.destinations);
        EXPECT_EQ(meshClone->GetDstObjectCount(), expected.srcPolicy & clone ? 1 : 0);
    }
}

TEST_F(CloneManager, ClonesInTheContainerOfTheirOriginalsAreThereOnce)
{
    Manager::CloneSet set;
    set.Insert(mModel, Manager::CloneSetElement(0, Manager::sConnectToOriginal));
    EXPECT_TRUE(mCloner.Clone(set, mScene));
    EXPECT_EQ(SourceNames(*mScene), "model model");
}

TEST_F(CloneManager, ReportsWhatHasNoClone)
{
    Manager::CloneSet set;
    set.Insert(mMesh, Manager::CloneSetElement(0, 0, KNyxObject::ECloneType(0)));
    set.Insert(mModel, Manager::CloneSetElement(Manager::sConnectToClone | Manager::sConnectToOriginal));
    EXPECT_FALSE(mCloner.Clone(set, nullptr));
    EXPECT_EQ(SourceNames(*set[mModel].mObjectClone), "mesh outside") << "the originals instead";
}

TEST_F(CloneManager, FindsDependentsToADepth)
{
    KNyxObject* deep = Make("deep");
    mMesh->ConnectSrcObject(deep);
    deep->ConnectSrcObject(mModel); // a ring
    const std::pair<int, int> cases[] = {{0, 0}, {1, 2}, {2, 3}, {3, 4}, {255, 4}, {256, 0}};
    for (auto [depth, count] : cases) {
        KSet2<KNyxObject*> set;
        EXPECT_EQ(KNyxDependenciesHelper().AddDependents(set, mModel, KNyxObject::ClassId, depth), count)
            << depth;
        EXPECT_EQ(set.GetSize(), count);
        EXPECT_EQ(set.Find(mModel) != nullptr, count == 4);
    }

    // The owner of a source property counts as well, if it meets the criteria.
    KSet2<KNyxObject*> owners;
    KNyxDependenciesHelper helper;
    mSlot.DisconnectSrcObject(mMesh);
    mModel->DisconnectAllSrcObject();
    EXPECT_EQ(helper.AddDependents(owners, mModel, !KNyxCriteria(KNyxObject::ClassId), 1), 0);
    EXPECT_EQ(helper.AddDependents(owners, mModel, {}, 1), 1);

    Manager::CloneSet set;
    set.Insert(mMesh, Manager::CloneSetElement(1, 1));
    mCloner.AddDependents(set, mModel, Manager::CloneSetElement(2, 0), {}, 255);
    EXPECT_EQ(set[mMesh].mSrcPolicy, 1) << "what is in the set stays as it is";
    EXPECT_EQ(set[deep].mSrcPolicy, 2);
}
