#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/objects/manager_test.h"
#include "tests/objects/test_peripheral.h"

using namespace nyxsdk_cm_infra;

namespace
{

class ObjectDocument : public ManagerTest
{
protected:
    KNyxDocument* mA = KNyxDocument::Create(mManager, "A");
    KNyxDocument* mB = KNyxDocument::Create(mManager, "B");
};

} // namespace

/// Lets no member go.
class Vault : public KNyxDocument
{
    NYX_OBJECT_CLASS(Vault, KNyxDocument)

public:
    bool ConnecNotify(const KNyxConnectEvent& event) override
    {
        return event.GetType() != eDisconnectRequest && KNyxDocument::ConnecNotify(event);
    }
};

NYX_REGISTER_CLASS(Vault)

/// Refuses every change of a value, also for an object that it animates.
class Frozen : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(Frozen, KNyxTakeNodeContainer)

public:
    bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty*) override
    {
        return kind != ePropertySetRequest;
    }
};

NYX_REGISTER_CLASS(Frozen)

class Animated : public KNyxObject
{
    NYX_OBJECT_CLASS(Animated, KNyxObject)

public:
    KNyxTakeNodeContainer* GetTakeNodeContainer() override { return mContainer; }

    KNyxTakeNodeContainer* mContainer = nullptr;
};

NYX_REGISTER_CLASS(Animated)

TEST_F(ObjectDocument, TakeContainerAnswersForItsObject)
{
    mManager->RegisterNyxClass<Frozen>("Frozen", KNyxTakeNodeContainer::ClassId);
    mManager->RegisterNyxClass<Animated>("Animated", KNyxObject::ClassId);
    Animated* object = Animated::Create(mManager, "object");
    KNyxProperty size = KNyxProperty::Create(object, "Size", DTDouble);
    EXPECT_TRUE(size.Set(1.0));
    object->mContainer = Frozen::Create(mManager, "container");
    EXPECT_FALSE(size.Set(2.0));
    EXPECT_EQ(size.Get<double>(), 1.0);
}

TEST_F(ObjectDocument, DependentsFollowIntoAnotherDocument)
{
    // "model" has the source "mesh" with "skin", and "look" as a source of its property.
    KNyxObject* model = Make("model");
    KNyxObject* mesh = Make("mesh");
    KNyxObject* skin = Make("skin");
    KNyxObject* look = Make("look");
    mesh->ConnectSrcObject(skin);
    model->ConnectSrcObject(mesh);
    KNyxProperty slot = KNyxProperty::Create(model, "Look", DTReferenceObject);
    slot.ConnectSrcObject(look);
    model->ConnectSrcObject(Make("last"));

    mA->ConnectSrcObject(model);
    EXPECT_EQ(SourceNames(*mA), "model") << "the first document takes the object alone";
    mB->ConnectSrcObject(model);
    EXPECT_EQ(SourceNames(*mB), "model mesh skin last look");
    EXPECT_EQ(mA->GetMemberCount(), 0);

    // Connecting to an object in a document joins the document; to a property of the object, it doesn't.
    KNyxObject* texture = Make("texture");
    slot.ConnectSrcObject(texture);
    EXPECT_EQ(texture->GetDocument(), nullptr);
    skin->ConnectSrcObject(texture);
    EXPECT_EQ(texture->GetDocument(), mB);

    model->SetDocument(nullptr);
    EXPECT_EQ(model->GetDocument(), nullptr);
    EXPECT_EQ(SourceNames(*mB), "mesh skin last look texture") << "the dependents stay";
}

TEST_F(ObjectDocument, StaysWhereItIsNotLetGo)
{
    mManager->RegisterNyxClass<Vault>("Vault", KNyxDocument::ClassId);
    Vault* vault = Vault::Create(mManager, "vault");
    KNyxObject* a = Make("a");
    KNyxObject* b = Make("b");
    a->ConnectSrcObject(b);
    b->ConnectSrcObject(a);
    a->SetDocument(vault);
    a->SetDocument(mA);
    EXPECT_EQ(SourceNames(*vault), "a b");
    EXPECT_EQ(mA->GetMemberCount(), 0);
}

TEST_F(ObjectDocument, FindsTheSceneAmongItsDocuments)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxObject* object = Make("object");
    object->ConnectDstObject(mA);
    EXPECT_EQ(object->GetScene(), nullptr);
    object->ConnectDstObject(scene);
    EXPECT_EQ(object->GetDocument(), mA);
    EXPECT_EQ(object->GetScene(), scene);
    EXPECT_EQ(object->GetParentLibrary(), nullptr);
}

TEST_F(ObjectDocument, MovesChainsOfAnyLength)
{
    KNyxObject* first = Make("");
    KNyxObject* last = first;
    for (int i = 0; i < 100000; ++i) {
        KNyxObject* next = Make("");
        last->ConnectSrcObject(next);
        last = next;
    }
    last->ConnectSrcObject(first); // a ring, even
    first->SetDocument(mA);
    EXPECT_EQ(mA->GetMemberCount(), 100001);
    EXPECT_EQ(mA->GetMember(100000), last);
}

TEST_F(ObjectDocument, RootDocumentIsTheOutermost)
{
    KNyxObject* object = Make("object");
    EXPECT_EQ(object->GetRootDocument(), nullptr);
    EXPECT_EQ(mA->GetRootDocument(), mA);
    mA->AddMember(mB);
    mB->AddMember(object);
    EXPECT_EQ(object->GetRootDocument(), mA);
}

TEST_F(ObjectDocument, ContentIsUnloadedWithTheLastLock)
{
    enum { eFailed, eDone, eNothingToDo };
    TestPeripheral peripheral;
    KNyxObject* object = Make("object");
    EXPECT_EQ(object->ContentUnload(), eFailed) << "no document";
    mA->AddMember(object);
    EXPECT_EQ(object->ContentLoad(), eFailed) << "no peripheral";
    mA->SetPeripheral(&peripheral);
    EXPECT_EQ(object->GetPeripheral(), &peripheral);

    object->ContentIncrementLockCount();
    EXPECT_EQ(object->ContentUnload(), eFailed) << "still locked";
    EXPECT_EQ(object->ContentUnload(), eDone);
    EXPECT_FALSE(object->ContentIsLoaded());
    EXPECT_EQ(object->ContentUnload(), eNothingToDo);

    peripheral.mRestores = false;
    EXPECT_EQ(object->ContentLoad(), eFailed);
    EXPECT_FALSE(object->ContentIsLoaded() || object->ContentIsLocked());
    peripheral.mRestores = true;
    EXPECT_EQ(object->ContentLoad(), eDone);
    EXPECT_EQ(object->ContentLoad(), eNothingToDo);

    peripheral.mStores = false;
    EXPECT_EQ(object->ContentUnload(), eFailed) << "locked twice";
    EXPECT_EQ(object->ContentUnload(), eFailed) << "not stored";
    EXPECT_TRUE(object->ContentIsLoaded());
    EXPECT_FALSE(object->ContentIsLocked());
}
