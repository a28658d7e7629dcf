#include "nyxfilesdk/manager/sdk_manager.h"

#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/objects/object_meta_data.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

/// Opens Clear, as a host's own manager may.
class HostManager : public KNyxSdkManager
{
public:
    using KNyxSdkManager::Clear;
};

/// Stands in for objects of any class: each keeps the class that was wanted when it was made.
class StandIn : public KNyxObject
{
public:
    static inline kNyxClassId ClassId;
    kNyxClassId GetClassId() const override { return mClassId; }

protected:
    using KNyxObject::KNyxObject;

private:
    // The pattern creates the objects, and the constructors are protected.
    friend class nyxsdk_cm_infra::KNyxClassPattern;
    // Copied when the object is made, so later calls of Make do not change the class of earlier
    // objects.
    kNyxClassId mClassId = ClassId;
};

class SdkManager : public testing::Test
{
protected:
    ~SdkManager() override { mManager->Destroy(); }

    // The order matters: the class ID is set before CreateClass, because the new object copies it
    // while it is constructed.
    KNyxObject* Make(const char* className)
    {
        StandIn::ClassId = mManager->FindClass(className);
        mManager->OverrideNyxClass<StandIn>(StandIn::ClassId);
        return static_cast<KNyxObject*>(mManager->CreateClass(StandIn::ClassId, className));
    }
    template <class T>
    int Count() const
    {
        return KNyxGetManagerSrcCount<T>(mManager);
    }

    HostManager* mManager = new HostManager;
};

} // namespace

TEST_F(SdkManager, FilesObjectsByKind)
{
    // The manager's libraries are documents too, so the counts below are relative to this one.
    const int libraries = Count<KNyxDocument>(); // the manager's own
    KNyxObject* scene = Make("KNyxScene");
    Make("KNyxDocument");
    Make("KNyxLayeredTexture");
    Make("KNyxMesh");
    // The scene is filed as a document and as a scene, which with the plain document makes two
    // more. The layered texture counts as a texture.
    EXPECT_TRUE(Count<KNyxDocument>() == libraries + 2 && Count<KNyxScene>() == 1 &&
                Count<KNyxTexture>() == 1);
    EXPECT_TRUE(Count<KNyxNode>() == 0 && Count<KNyxCluster>() == 0);
    EXPECT_EQ(KNyxGetManagerSrcCount<KNyxNode>(nullptr), 0);

    // Registering an object again adds a second entry, and a null pointer adds none.
    mManager->RegisterObject(scene);
    mManager->RegisterObject(nullptr);
    EXPECT_TRUE(Count<KNyxDocument>() == libraries + 3 && Count<KNyxScene>() == 2);
    // Takes away one entry, not all that the object has.
    mManager->UnregisterObject(scene);
    EXPECT_TRUE(Count<KNyxDocument>() == libraries + 2 && Count<KNyxScene>() == 1);
    mManager->RegisterObject(scene);
    // The scene has two entries again, and both must go with it, which leaves the plain document.
    scene->Destroy();
    EXPECT_TRUE(Count<KNyxDocument>() == libraries + 1 && Count<KNyxScene>() == 0)
        << "no entry outlives its object";
}

TEST_F(SdkManager, KnowsWhatEndsWithAnObject)
{
    // The first result is for the flags false and true, the second for true and false. A child
    // node, for instance, goes with its parent in the second call alone, a mesh in both, and a
    // material in neither.
    const struct
    {
        const char *object, *source;
        bool isDestroyed, isDestroyedRecursively;
    } cases[] = {
        {"KNyxNode", "KNyxNode", false, true},
        {"KNyxNode", "KNyxMesh", true, true},
        {"KNyxNode", "KNyxConstraintAim", true, true},
        {"KNyxNode", "KNyxSkin", true, true},
        {"KNyxNode", "KNyxSurfacePhong", false, false},
        {"KNyxMesh", "KNyxSkin", true, true},
        {"KNyxMesh", "KNyxGeometryWeightedMap", true, true},
        {"KNyxMesh", "KNyxNode", false, false},
        {"KNyxCamera", "KNyxSkin", false, false},
        {"KNyxSkin", "KNyxCluster", true, true},
        {"KNyxSkin", "KNyxNode", false, false},
        {"KNyxVertexCacheDeformer", "KNyxCluster", false, false},
        {"KNyxScene", "KNyxSurfacePhong", true, true},
        {"KNyxLibrary", "KNyxNode", true, true},
        {"KNyxCollection", "KNyxNode", false, false},
    };
    // The pairs are never connected, so their classes alone decide.
    for (auto& row : cases) {
        KNyxObject* object = Make(row.object);
        KNyxObject* source = Make(row.source);
        EXPECT_EQ(mManager->CanDestroyNyxSrcObject(object, source, false, true), row.isDestroyed)
            << row.object << " " << row.source;
        EXPECT_EQ(mManager->CanDestroyNyxSrcObject(object, source, true, false), row.isDestroyedRecursively)
            << row.object << " " << row.source;
    }

    // A mesh that a second node also uses must survive the end of the first.
    KNyxObject* shared = Make("KNyxMesh");
    KNyxObject* nodes[] = {Make("KNyxNode"), Make("KNyxNode")};
    for (KNyxObject* node : nodes)
        node->ConnectSrcObject(shared);
    EXPECT_FALSE(mManager->CanDestroyNyxSrcObject(nodes[0], shared, true, true));
    EXPECT_FALSE(mManager->CanDestroyNyxSrcObject(nodes[0], nullptr, true, true));
}

TEST_F(SdkManager, ClearsAllButWhatItIsToSpare)
{
    KNyxObject* skin = Make("KNyxSkin");
    // This cluster belongs to the skin, the next one to nobody.
    skin->ConnectSrcObject(Make("KNyxCluster"));
    Make("KNyxCluster");
    Make("KNyxNode");
    Make("KNyxTexture");
    KArrayTemplate<kNyxClassId> classes;
    for (const char* name : {"KNyxCluster", "KNyxNode", "KNyxShadingNode"})
        classes.Add(mManager->FindClass(name));

    // The list spares objects of exactly these classes, but being listed does not help a node, nor
    // a cluster whose skin is destroyed.
    mManager->Clear(&classes, false);
    EXPECT_EQ(Count<KNyxCluster>(), 1) << "the other one went with its skin";
    EXPECT_EQ(Count<KNyxNode>(), 0) << "nodes always go";
    EXPECT_EQ(Count<KNyxTexture>(), 0) << "classes below a listed one are not spared";
    // Without a list the remaining cluster goes too.
    mManager->Clear(nullptr, false);
    EXPECT_EQ(Count<KNyxCluster>(), 0);
}

TEST_F(SdkManager, HasLibrariesThatStay)
{
    KNyxLibrary* root = mManager->GetRootLibrary();
    KNyxLibrary* user = mManager->GetUserLibraries();
    // Both pointers were taken before, so the checks below show that the same libraries are still
    // there.
    mManager->Clear(nullptr, false);
    EXPECT_STREQ(root->GetName(), "Nyx Libraries");
    EXPECT_EQ(root->GetSubLibrary(0), mManager->GetSystemLibraries());
    EXPECT_EQ(root->GetSubLibrary(1), user);
    // The manager must forget a library that is destroyed, not keep a dead pointer.
    user->Destroy();
    EXPECT_EQ(mManager->GetUserLibraries(), nullptr);
}

TEST_F(SdkManager, SharesClassesWithOthers)
{
    EXPECT_EQ(KNyxSdkManager::GetDefaultKNyxManager(), mManager);
    KNyxSdkManager* second = KNyxSdkManager::Create();
    // The first manager was the default one. The second does not take its place, but classes stay
    // usable through it.
    mManager->Destroy();
    EXPECT_EQ(KNyxSdkManager::GetDefaultKNyxManager(), nullptr);
    EXPECT_NE(KNyxObjectMetaData::Create(second, "object"), nullptr);
    second->Destroy();
    // The class IDs are reset when the last manager goes.
    EXPECT_EQ(KNyxObjectMetaData::ClassId, kNyxClassId());

    // A manager made afterwards becomes the default and registers the classes anew. The fixture
    // also needs it, because its destructor calls Destroy on mManager.
    mManager = new HostManager;
    EXPECT_EQ(KNyxSdkManager::GetDefaultKNyxManager(), mManager);
    EXPECT_NE(KNyxObjectMetaData::Create(mManager, "object"), nullptr);
}

TEST_F(SdkManager, NeverGivesAnObjectOfAnotherClass)
{
    KNyxObject::Create(mManager, "keeps the count above 0");
    // Points the ID at a runtime class whose objects are plain KNyxObjects. Handing one out as
    // KNyxObjectMetaData would be a wrong cast, so Create must give null.
    KNyxObjectMetaData::ClassId = mManager->RegisterRuntimeNyxClass<KNyxObject>("WithoutOwnObjects");
    EXPECT_EQ(KNyxObjectMetaData::Create(mManager, "object"), nullptr);
    // Still just the object from above, so the refused call left none behind.
    EXPECT_EQ(KNyxObject::ClassId.GetInstanceRef(), 1);
    // CreateClass promises no more than a KNyxPlug, so it may return the object that Create
    // refuses.
    KNyxPlug* plug = mManager->CreateClass(KNyxObjectMetaData::ClassId, "object");
    EXPECT_TRUE(plug->IsRuntimePlug() && plug->IsRuntime(KNyxObjectMetaData::ClassId));
    EXPECT_EQ(KNyxPlug::Create(mManager, "plug"), nullptr);
}

TEST(SdkManagerNames, PrefixIsReplaced)
{
    // What stands before the first "::" is replaced and later parts stay, so "a::b::c" becomes
    // "Model::b::c". A name without "::" gets the prefix in front, and a null prefix just strips
    // the old one.
    const char* cases[][3] = {{"Model::", "Geometry::Box", "Model::Box"},
                              {"Model::", "a::b::c", "Model::b::c"},
                              {"Model::", "Model::", ""},
                              {nullptr, "Model::Box", "Box"},
                              {"Model::", "Box", "Model::Box"},
                              {"Model::", nullptr, ""}};
    for (auto [prefix, name, expected] : cases)
        EXPECT_EQ(KNyxSdkManager::PrefixName(prefix, name), expected) << expected;
}
