/*
 * Checks that the library copes when a host destroys objects in the middle of a library call. The
 * host does so in three ways: a listener that replaces a node during conversions, objects that end
 * themselves with their last link, and a listener that ends the scene during an export. Host runs
 * the function of a test when a bound event arrives, and the classes made by LENT_CLASS call
 * Destroy from their own connect notification. The tests then look at what has to remain: the
 * nodes, the mesh or the written file.
 */
#include "nyxfilesdk/nyxsdk.h"
#include "tests/scene/scene_fixture.h"
#include "tests/temporary_folder.h"

// Classes of a host whose objects end when nobody uses them any more.
#define LENT_CLASS(Class, Base)                                                                              \
    class Class : public Base                                                                                \
    {                                                                                                        \
        NYX_OBJECT_CLASS(Class, Base)                                                                        \
    public:                                                                                                  \
        bool ConnecNotify(const KNyxConnectEvent& event) override                                            \
        {                                                                                                    \
            const bool isAgreed = Base::ConnecNotify(event);                                                 \
            if (event.GetType() == eDisconnected && GetDstObjectCount() == 0)                                \
                Destroy();                                                                                   \
            return isAgreed;                                                                                 \
        }                                                                                                    \
    };                                                                                                       \
    NYX_REGISTER_CLASS(Class)

// Such an object ends inside ConnecNotify, as soon as a lost link leaves it without a destination.
// The answer of the base is kept in a local beforehand, since no member may be used after Destroy.
LENT_CLASS(LentPicture, KNyxTexture)
LENT_CLASS(LentMesh, KNyxMesh)

namespace
{

/// What hosts do when they are told of something.
struct Host : knyxevents::KNyxListener
{
    // The event type only chooses what to bind to. The event itself isn't read.
    template <class Event>
    void On(const Event*)
    {
        if (!std::exchange(mIsBusy, true))
            mWork();
        mIsBusy = false;
    }

    // Has to be set before an event arrives, because calling an empty std::function throws.
    std::function<void()> mWork;
    bool mIsBusy = false;
};

class EndingGuard : public SceneTest
{
protected:
    KNyxNode* Add(const char* name) { return Make(name, mScene->GetRootNode()); }

    // The base class is constructed before this initialiser runs, so its manager can be used here.
    KNyxScene* mScene = KNyxScene::Create(mManager, "");
    Host mHost;
};

} // namespace

TEST_F(EndingGuard, LetsAnEditorDrawItsHelpersAnewWhileNodesAreConverted)
{
    KNyxNode* door = Add("door");
    KNyxNode* helper = Add("helper");
    int count = 0;
    // The helper is captured by reference, so each call destroys the current one and not a node
    // that is already gone. The children of the root node thus change while a conversion is under
    // way.
    mHost.mWork = [&] {
        helper->Destroy();
        helper = Add("helper");
        ++count;
    };
    mHost.Bind(*door, &Host::On<KNyxObjectPropertyChanged>);
    const std::function<void()> works[] = {
        [&] { KNyxSystemUnit::Inch.ConvertScene(mScene); },
        [&] { KNyxAxisSystem::ZarnZUp.ConvertChildren(mScene->GetRootNode(), KNyxAxisSystem::ZarnYUp); },
        [&] { mScene->GetRootNode()->ResetPivotSetAndConvertAnimation(); },
        [&] { mScene->GetRootNode()->ResetPivotSetAndConvertAnimation(30, true, true); }};
    for (const auto& work : works) {
        // Gives each conversion a translation other than zero to work on, whatever the one before
        // has left.
        door->LclTranslation.Set({1, 2, 3});
        // Setting the translation can itself call the host, so counting starts after it.
        count = 0;
        work();
        EXPECT_GT(count, 0);
        // The door and one helper: none was left over and none got lost.
        EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 2);
    }
}

TEST_F(EndingGuard, LetsHostsObjectsEndWithTheirLastUser)
{
    mManager->RegisterNyxClass<LentPicture>("LentPicture", KNyxTexture::ClassId);
    mManager->RegisterNyxClass<LentMesh>("LentMesh", KNyxMesh::ClassId);
    KNyxNode* node = Add("node");
    // The node is the only destination given to the picture, so the picture ends once that link is
    // undone, be it within AddChild below.
    node->ConnectSrcObject(LentPicture::Create(mScene, "picture"));
    auto* other = KNyxScene::Create(mManager, "");
    EXPECT_TRUE(other->GetRootNode()->AddChild(node));
    EXPECT_EQ(node->GetScene(), other);

    KNyxMesh* mesh = LentMesh::Create(other, "mesh");
    mesh->InitControlPoints(4);
    // ~3 is -4, and the negative entry closes the polygon. The four points make one quad, which
    // leaves the converter something to split.
    mesh->SetPolygons(std::vector<int>{0, 1, 2, ~3});
    node->SetNodeAttribute(mesh);
    KNyxGeometryConverter(mManager).TriangulateInPlace(node);
    // Only the node is asked. The pointer to the old mesh may be dead by now, as the mesh ends
    // when the node takes another one.
    ASSERT_TRUE(node->GetMesh());
}

TEST_F(EndingGuard, LetsHostsCloseWhatAWriterWithoutAnExporterIsAt)
{
    const KTemporaryFolder folder;
    const KString path = (folder / "scene.nyx").c_str();
    // True only if the file could be created and the scene was written. The writer gets null in
    // place of an exporter.
    const auto write = [&] {
        KNyxWriterNyx writer(*mManager, nullptr, 0);
        const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
        return writer.FileCreate(KString(path).Buffer()) && writer.Write(mScene, options.get());
    };
    // The scene is destroyed once on the event before the export and once on the one after it.
    for (const bool isBefore : {true, false}) {
        SCOPED_TRACE(isBefore);
        // Each round needs a new scene, because the listener ends the one in mScene.
        mScene = KNyxScene::Create(mManager, "");
        Add("door");
        Host host;
        host.mWork = [&] { mScene->Destroy(); };
        isBefore ? host.Bind(*mScene, &Host::On<KNyxEventPreExport>)
                 : host.Bind(*mScene, &Host::On<KNyxEventPostExport>);
        EXPECT_TRUE(write());
        auto* read = KNyxScene::Create(mManager, "");
        const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
        EXPECT_TRUE(importer->Initialize(path) && importer->Import(read));
        // The door must be in the file even if Destroy was called before anything was written.
        EXPECT_TRUE(read->FindNodeByName("door"));
    }
}
