/*
 * Takes scenes with classes derived by a host through files, and through programs that don't know
 * these classes, and checks that values, links and classes return. StartAnew plays a new program
 * by replacing the manager, after which a test registers classes again, or leaves that out.
 * FillScene and ExpectContent are a pair: one builds an object for each entry of kNames, the other
 * checks them by name. Further classes destroy objects, add clips or refuse edits when they are
 * notified, to try how reading, saving and moving bear it. Globals steer the classes, so tests set
 * them back.
 */
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/messages/message.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/constraints/constraint_parent.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <fstream>

// Classes as a studio derives them. Each has an amount, whose default tells versions of the plug-in apart.

static double gDefaultAmount = 1.5;

// Amount gets its value only when forceSet is given, and gDefaultAmount is read at that moment. A
// test that plays another release therefore changes the global before it registers the classes.
#define HOST_CLASS(Class, Base, typeName)                                                                    \
    class Class : public Base                                                                                \
    {                                                                                                        \
        NYX_OBJECT_CLASS(Class, Base)                                                                        \
    public:                                                                                                  \
        KString GetTypeName() const override { return typeName; }                                            \
                                                                                                             \
    protected:                                                                                               \
        bool ConstructProperties(bool forceSet) override                                                     \
        {                                                                                                    \
            Base::ConstructProperties(forceSet);                                                             \
            KNyxProperty amount = KNyxProperty::Create(this, "Amount", DTDouble);                            \
            if (forceSet)                                                                                    \
                amount.Set(gDefaultAmount);                                                                  \
            return true;                                                                                     \
        }                                                                                                    \
    };                                                                                                       \
    NYX_REGISTER_CLASS(Class)

// The last argument is pasted into the body of GetTypeName. Where it is a call such as
// KNyxNode::GetTypeName(), the qualified name calls the base directly and does not come back to
// the override.
HOST_CLASS(HostMesh, KNyxMesh, "Terrain")
HOST_CLASS(HostSurface, KNyxNurbsSurface, "Sail")
HOST_CLASS(HostPatch, KNyxPatch, "Canopy")
HOST_CLASS(HostCurve, KNyxNurbsCurve, "Rope")
HOST_CLASS(HostCluster, KNyxCluster, "Muscle")
HOST_CLASS(HostSkin, KNyxSkin, "Body")
HOST_CLASS(HostMaterial, KNyxSurfaceMaterial, "Bark")
HOST_CLASS(HostAttribute, KNyxNodeAttribute, "Sensor")
HOST_CLASS(HostMarker, KNyxMarker, "Tracker")
HOST_CLASS(HostRule, KNyxConstraint, "Rule")
// These are called as those of the library.
HOST_CLASS(HostNode, KNyxNode, KNyxNode::GetTypeName())
HOST_CLASS(HostJoint, KNyxSkeleton, KNyxSkeleton::GetTypeName())
HOST_CLASS(HostLight, KNyxLight, KNyxLight::GetTypeName())
HOST_CLASS(HostPaint, KNyxSurfacePhong, KNyxSurfacePhong::GetTypeName())
HOST_CLASS(HostHinge, KNyxConstraintParent, KNyxConstraintParent::GetTypeName())
HOST_CLASS(HostShader, KNyxImplementation, KNyxImplementation::GetTypeName())
HOST_CLASS(HostRemark, KNyxObject, KNyxObject::GetTypeName())
HOST_CLASS(HostMotor, KNyxTakeNodeContainer, KNyxTakeNodeContainer::GetTypeName())
// These are registered as something else, with or without a type of their own.
HOST_CLASS(HostLamp, KNyxLight, "Fixture")
HOST_CLASS(HostMark, KNyxNodeAttribute, "Fixture")
HOST_CLASS(HostStore, KNyxLibrary, "Fixture")
HOST_CLASS(HostBinder, KNyxDocument, KNyxDocument::GetTypeName())
HOST_CLASS(HostStance, KNyxPose, "Fixture")
HOST_CLASS(HostDial, KNyxControlSetPlug, "Fixture")

/// Ends itself or its parent when one of them is told something for the last time that they all can bear.
class HostQuitter : public KNyxNode
{
    NYX_OBJECT_CLASS(HostQuitter, KNyxNode)
public:
    // The base answers first and its answer is kept in a local, since Tell may destroy this very
    // object. Nothing of the object may be used after that call.
    bool ConnecNotify(const KNyxConnectEvent& event) override
    {
        const bool isAgreed = KNyxNode::ConnecNotify(event);
        Tell();
        return isAgreed;
    }
    bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property) override
    {
        const bool isAgreed = KNyxNode::PropertyNotify(kind, property);
        Tell();
        return isAgreed;
    }

    // Shared by all quitters and counted down by each notice. Only the step from 1 to 0 strikes,
    // so a start at 0 goes on to -1 and below and is harmless, and a value still above 0 after a
    // run means that nothing was destroyed.
    static inline int sPatience = 0;
    static inline bool sTakesParent = false;

private:
    void Tell()
    {
        // A quitter without a parent ends itself even when parents are asked for. Notices that
        // come during the destruction take the count below 0 and so can't strike twice.
        KNyxNode* parent = sTakesParent ? GetParent() : nullptr;
        if (--sPatience == 0)
            (parent ? parent : this)->Destroy(true);
    }
};
NYX_REGISTER_CLASS(HostQuitter)

/// Adds a clip to the scene whenever it is told of a change.
class HostStoryboard : public KNyxAnimStack
{
    NYX_OBJECT_CLASS(HostStoryboard, KNyxAnimStack)
public:
    bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property) override
    {
        KNyxTakeInfo clip;
        // The number is raised first, so the names are "clip 1", "clip 2" and so on. It belongs to
        // the object, not to the class.
        clip.mName = KString("clip ") + ++mClipCount;
        // There may be no scene at the time of a notice, and the info is only set for a take that
        // could be created.
        if (KNyxScene* scene = GetScene(); scene && scene->CreateTake(clip.mName))
            scene->SetTakeInfo(clip);
        return KNyxAnimStack::PropertyNotify(kind, property);
    }

private:
    int mClipCount = 0;
};
NYX_REGISTER_CLASS(HostStoryboard)

static bool gRefusesEdits = false;
// Names of the properties that the classes below did not let change, in order. The test empties it
// after each save.
static std::vector<std::string> gRefusedEdits;

// Behaves as its base until gRefusesEdits is set. From then on requests to read still pass, while
// any other notice is noted by the name of its property and answered with false.
#define HOST_AUDITOR(Class, Base)                                                                            \
    class Class : public Base                                                                                \
    {                                                                                                        \
        NYX_OBJECT_CLASS(Class, Base)                                                                        \
    public:                                                                                                  \
        bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property) override                        \
        {                                                                                                    \
            if (!gRefusesEdits || kind == ePropertyGetRequest)                                               \
                return Base::PropertyNotify(kind, property);                                                 \
            gRefusedEdits.push_back(property->GetName());                                                    \
            return false;                                                                                    \
        }                                                                                                    \
    };                                                                                                       \
    NYX_REGISTER_CLASS(Class)

HOST_AUDITOR(AuditedVideo, KNyxVideo)
HOST_AUDITOR(AuditedCache, KNyxCache)
HOST_AUDITOR(AuditedTable, KNyxBindingTable)
HOST_AUDITOR(AuditedPaint, KNyxSurfacePhong)

namespace
{

// Scenes full of host classes, with the means to change programs. Objects are made in mScene and
// found again by name, so each name in kNames may occur only once in a scene.
class HostClasses : public Nyx7Test
{
protected:
    /// As a plug-in does.
    void RegisterClasses()
    {
        // The registrations differ on purpose: some name a type and a subtype for files, others
        // only the class and its parent. HostLamp, for one, has a type of its own but is
        // registered without any.
        mManager->RegisterNyxClass<HostMesh>("Terrain", KNyxMesh::ClassId, "Geometry", "Terrain");
        mManager->RegisterNyxClass<HostSurface>("Sail", KNyxNurbsSurface::ClassId, "Geometry", "Sail");
        mManager->RegisterNyxClass<HostPatch>("Canopy", KNyxPatch::ClassId, "Geometry", "Canopy");
        mManager->RegisterNyxClass<HostCurve>("Rope", KNyxNurbsCurve::ClassId, "Geometry", "Rope");
        mManager->RegisterNyxClass<HostCluster>("Muscle", KNyxCluster::ClassId, "Deformer", "Muscle");
        mManager->RegisterNyxClass<HostSkin>("Body", KNyxSkin::ClassId, "Deformer", "Body");
        mManager->RegisterNyxClass<HostMaterial>("Bark", KNyxSurfaceMaterial::ClassId, "Material", "Bark");
        mManager->RegisterNyxClass<HostAttribute>("Sensor", KNyxNodeAttribute::ClassId, "NodeAttribute",
                                                  "Sensor");
        mManager->RegisterNyxClass<HostMarker>("Tracker", KNyxMarker::ClassId, "NodeAttribute", "Tracker");
        mManager->RegisterNyxClass<HostNode>("Plot", KNyxNode::ClassId);
        mManager->RegisterNyxClass<HostJoint>("Spine", KNyxSkeleton::ClassId, "NodeAttribute", "Spine");
        mManager->RegisterNyxClass<HostLight>("Lantern", KNyxLight::ClassId, "NodeAttribute", "Lantern");
        mManager->RegisterNyxClass<HostPaint>("Paint", KNyxSurfacePhong::ClassId);
        mManager->RegisterNyxClass<HostHinge>("Hinge", KNyxConstraintParent::ClassId);
        mManager->RegisterNyxClass<HostShader>("Shader", KNyxImplementation::ClassId);
        mManager->RegisterNyxClass<HostRemark>("Remark", KNyxObject::ClassId);
        mManager->RegisterNyxClass<HostLamp>("Lamp", KNyxLight::ClassId);
        mManager->RegisterNyxClass<HostMark>("Mark", KNyxNodeAttribute::ClassId, "Studio", "Mark");
        mManager->RegisterNyxClass<HostStore>("Store", KNyxLibrary::ClassId, "Studio", "Store");
        mManager->RegisterNyxClass<HostBinder>("Binder", KNyxDocument::ClassId, "Document", "Binder");
        mManager->RegisterNyxClass<HostStance>("Stance", KNyxPose::ClassId);
        mManager->RegisterNyxClass<HostDial>("Dial", KNyxControlSetPlug::ClassId);
    }
    void StartAnew()
    {
        // All objects go with the manager, so no pointer from before may be used again. Registered
        // classes are gone as well, while gDefaultAmount, the files and mFormat remain. Until a
        // test imports or creates a scene, mScene is null, and Make and AddNode can't be used.
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
        mScene = nullptr;
    }
    template <class T>
    T* Make(const char* name, KNyxNode* node = nullptr)
    {
        // Creating it with the scene makes it a member, which is how Find and the export reach
        // objects that hang on no node.
        T* object = T::Create(mScene, name);
        if (node)
            node->ConnectSrcObject(object);
        return object;
    }
    KNyxNode* AddNode(const char* name)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        mScene->GetRootNode()->AddChild(node);
        return node;
    }
    static KNyxObject* Find(const KNyxScene* scene, const char* name)
    {
        // Goes on until GetMember returns null and takes the first match. Nodes and their
        // attributes are all members, hence the different names, such as "ground" for the node and
        // "terrain" for its mesh.
        for (int i = 0; KNyxObject* object = scene->GetMember(i); ++i) {
            if (KString(name) == object->GetName())
                return object;
        }
        return nullptr;
    }
    void FillScene()
    {
        // Classes of the library come first, of the same types.
        AddNode("eye")->AddNodeAttribute(Make<KNyxCamera>("camera"));
        Make<KNyxSurfaceMaterial>("plain");
        auto* mesh = Make<HostMesh>("terrain");
        mesh->InitControlPoints(3);
        mesh->SetControlPointAt({1, 2, 3}, 2);
        mesh->BeginPolygon();
        for (int i : {0, 1, 2})
            mesh->AddPolygon(i);
        mesh->EndPolygon();
        KNyxNode* node = AddNode("ground");
        node->AddNodeAttribute(mesh);
        auto* sail = Make<HostSurface>("sail");
        // Four by four points make 16, and the one at index 5 gets a y of 5, which ExpectContent
        // looks up as [5][1].
        sail->SetOrder(4, 4);
        sail->InitControlPoints(4, KNyxNurbsSurface::eOpen, 4, KNyxNurbsSurface::eOpen);
        sail->SetControlPointAt({4, 5, 6, 1}, 5);
        AddNode("mast")->AddNodeAttribute(sail);
        auto* canopy = Make<HostPatch>("canopy");
        canopy->InitControlPoints(4, KNyxPatch::eBezier, 4, KNyxPatch::eBezier);
        AddNode("tent")->AddNodeAttribute(canopy);
        auto* rope = Make<HostCurve>("rope");
        rope->SetOrder(4);
        rope->InitControlPoints(5, KNyxNurbsCurve::eOpen);
        AddNode("rigging")->AddNodeAttribute(rope);
        auto* skin = Make<HostSkin>("body");
        skin->SetDeformAccuracy(7);
        auto* cluster = Make<HostCluster>("muscle");
        // Ties the cluster to the node that also carries the mesh, so the links run in a circle
        // through skin, cluster and node.
        cluster->SetLink(node);
        cluster->AddControlPointIndex(2, 0.25);
        skin->AddCluster(cluster);
        // A cluster without indices or weights, which must still keep its second place in the skin
        // and its link mode. It is not in kNames, so its amount goes unchecked.
        auto* idle = Make<HostCluster>("without points");
        idle->SetLinkMode(KNyxCluster::eTotal1);
        skin->AddCluster(idle);
        mesh->AddDeformer(skin);
        node->AddMaterial(Make<HostMaterial>("bark"));
        AddNode("pole")->AddNodeAttribute(Make<HostAttribute>("sensor"));
        auto* marker = Make<HostMarker>("tracker");
        marker->SetType(KNyxMarker::eOptical);
        AddNode("wrist")->AddNodeAttribute(marker);
        // Is a node itself and hangs on the root without AddNode. The camera on it shows whether a
        // node of a host's class keeps its attribute.
        auto* plot = Make<HostNode>("plot");
        mScene->GetRootNode()->AddChild(plot);
        plot->AddNodeAttribute(Make<KNyxCamera>("view"));
        auto* joint = Make<HostJoint>("joint");
        joint->SetSkeletonType(KNyxSkeleton::eLimbNode);
        AddNode("back")->AddNodeAttribute(joint);
        AddNode("hook")->AddNodeAttribute(Make<HostLight>("lantern"));
        Make<HostPaint>("paint");
        Make<HostHinge>("hinge");
        Make<HostShader>("shader");
        Make<HostRemark>("remark");
        AddNode("ceiling")->AddNodeAttribute(Make<HostLamp>("lamp"));
        AddNode("corner")->AddNodeAttribute(Make<HostMark>("mark"));
        Make<HostStore>("store");
        Make<HostBinder>("binder");
        Make<HostStance>("stance");
        Make<HostDial>("dial");
        // Each name must have been made above, as the result of Find is used unchecked. Only
        // "terrain" gets 3; the others are set to the default, so that a file has to tell 1.5 from
        // whatever a later release takes for its default. Comparing pointers is enough, as both
        // come from the same array.
        for (const char* name : kNames)
            Find(mScene, name)->FindProperty("Amount").Set(name == kNames[0] ? 3.0 : gDefaultAmount);
    }
    // Reads through the classes of the library, because the host's own may not be registered when
    // this runs. A failed assertion leaves only this method, not the test.
    static void ExpectContent(const KNyxScene* scene)
    {
        for (const char* name : kNames) {
            ASSERT_TRUE(Find(scene, name)) << name;
            const KNyxProperty amount = Find(scene, name)->FindProperty("Amount");
            ASSERT_TRUE(amount.IsValid()) << name;
            // Stays at 1.5 even when gDefaultAmount is 9 by now: what counts is the value at the
            // time of the first save.
            EXPECT_EQ(amount.Get<double>(), name == kNames[0] ? 3.0 : 1.5) << name;
        }
        const auto* mesh = KNyxCast<KNyxMesh>(Find(scene, "terrain"));
        ASSERT_TRUE(mesh);
        EXPECT_EQ(mesh->GetControlPointsCount(), 3);
        EXPECT_EQ(mesh->GetPolygonCount(), 1);
        const auto* sail = KNyxCast<KNyxNurbsSurface>(Find(scene, "sail"));
        ASSERT_TRUE(sail && sail->GetControlPointsCount() == 16);
        EXPECT_EQ(sail->GetControlPoints()[5][1], 5);
        const auto* canopy = KNyxCast<KNyxPatch>(Find(scene, "canopy"));
        EXPECT_TRUE(canopy && canopy->GetControlPointsCount() == 16);
        const auto* rope = KNyxCast<KNyxNurbsCurve>(Find(scene, "rope"));
        EXPECT_TRUE(rope && rope->GetControlPointsCount() == 5);
        const auto* cluster = KNyxCast<KNyxCluster>(Find(scene, "muscle"));
        ASSERT_TRUE(cluster && cluster->GetControlPointIndicesCount() == 1);
        EXPECT_EQ(cluster->GetControlPointWeights()[0], 0.25);
        const auto* skin = KNyxCast<KNyxSkin>(Find(scene, "body"));
        ASSERT_TRUE(skin && skin->GetClusterCount() == 2);
        // The one without points. Had it been dropped or moved, the count above or this mode would
        // differ.
        EXPECT_EQ(skin->GetCluster(1)->GetLinkMode(), KNyxCluster::eTotal1);
        EXPECT_EQ(skin->GetDeformAccuracy(), 7);
        EXPECT_EQ(mesh->GetDeformerCount(), 1);
        const auto* plot = KNyxCast<KNyxNode>(Find(scene, "plot"));
        EXPECT_TRUE(plot && plot->GetCamera() && plot->GetParent() == scene->GetRootNode());
        const auto* marker = KNyxCast<KNyxMarker>(Find(scene, "tracker"));
        EXPECT_TRUE(marker && marker->GetType() == KNyxMarker::eOptical);
        const auto* joint = KNyxCast<KNyxSkeleton>(Find(scene, "joint"));
        EXPECT_TRUE(joint && joint->GetSkeletonType() == KNyxSkeleton::eLimbNode);
        const auto* ground = KNyxCast<KNyxNode>(Find(scene, "ground"));
        // The mesh must be the very object found by name, not a second one with the same content.
        EXPECT_TRUE(ground->GetNodeAttribute() == mesh && ground->GetMaterialCount() == 1);
    }

    static constexpr const char* kNames[] = {"terrain", "sail",   "canopy",  "rope",   "body",  "muscle",
                                             "bark",    "sensor", "tracker", "plot",   "joint", "lantern",
                                             "paint",   "hinge",  "shader",  "remark", "lamp",  "mark",
                                             "store",   "binder", "stance",  "dial"};
};
// Two forms of each version. Adding 3 to a format and taking the rest by 6 leads to the other
// version.
INSTANTIATE_TEST_SUITE_P(Forms, HostClasses,
                         testing::Values(kNyx7Formats[0], kNyx7Formats[1], kNyx6Formats[0], kNyx6Formats[1]));

} // namespace

TEST_P(HostClasses, ComeBackWholeFromAnyProgram)
{
    // Set here too, as FillScene writes the default into the file.
    gDefaultAmount = 1.5;
    RegisterClasses();
    FillScene();
    Export(mScene);

    // In the same program, in one with a newer plug-in, and through some without, in both versions.
    ExpectContent(Import());
    StartAnew();
    mScene = Import();
    ExpectContent(mScene);
    // The first round saves in the same format and the second in that of the other version: 0
    // stays 0 and then becomes 3, while 4 becomes 1. Each time a program without the classes reads
    // the file and writes it again.
    for (int otherVersion : {0, 3}) {
        mFormat = (mFormat + otherVersion) % 6;
        Export(mScene);
        StartAnew();
        mScene = Import();
    }
    // Differs from the 1.5 in the file, so a reader that fell back on defaults would be noticed.
    gDefaultAmount = 9;
    RegisterClasses(); // after the file was read: they take the places of what the reader has made up
    // First what the other programs wrote is read, then what this one saves after it has the
    // classes back.
    for (bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        if (isSaved)
            Export(mScene);
        mScene = Import();
        ExpectContent(mScene);
        // ExpectContent is content with classes of the library, so the host's own are asked for
        // here, one by one.
        EXPECT_TRUE(KNyxCast<HostMesh>(Find(mScene, "terrain")));
        EXPECT_TRUE(KNyxCast<HostCluster>(Find(mScene, "muscle")));
        EXPECT_TRUE(KNyxCast<HostSkin>(Find(mScene, "body")));
        EXPECT_TRUE(KNyxCast<HostAttribute>(Find(mScene, "sensor")));
        EXPECT_TRUE(KNyxCast<HostMarker>(Find(mScene, "tracker")));
        EXPECT_TRUE(KNyxCast<HostMaterial>(Find(mScene, "bark")));
        EXPECT_TRUE(KNyxCast<HostNode>(Find(mScene, "plot")));
        EXPECT_TRUE(KNyxCast<HostJoint>(Find(mScene, "joint")));
        EXPECT_TRUE(KNyxCast<HostLight>(Find(mScene, "lantern")));
        EXPECT_TRUE(KNyxCast<HostPaint>(Find(mScene, "paint")));
        EXPECT_TRUE(KNyxCast<HostHinge>(Find(mScene, "hinge")));
        EXPECT_TRUE(KNyxCast<HostShader>(Find(mScene, "shader")));
        EXPECT_TRUE(KNyxCast<HostRemark>(Find(mScene, "remark")));
        EXPECT_TRUE(KNyxCast<HostLamp>(Find(mScene, "lamp")));
        EXPECT_TRUE(KNyxCast<HostStore>(Find(mScene, "store")));
        EXPECT_TRUE(KNyxCast<HostBinder>(Find(mScene, "binder")));
        EXPECT_TRUE(KNyxCast<HostStance>(Find(mScene, "stance")));
        EXPECT_TRUE(KNyxCast<HostDial>(Find(mScene, "dial")));
        // Reached through its node, which also shows that it is still attached there.
        EXPECT_TRUE(KNyxCast<HostMark>(mScene->FindNodeByName("corner")->GetNodeAttribute()));
    }
    // The global outlives the test, and the next ones count on this value.
    gDefaultAmount = 1.5;
}

TEST_P(HostClasses, CountOnceTheirPlugInIsLoaded)
{
    // Captures the fixture and not the manager, so it registers with whichever manager is current,
    // also after StartAnew.
    auto registerMark = [&] { mManager->RegisterNyxClass<HostMark>("Mark", KNyxNodeAttribute::ClassId); };
    registerMark();
    AddNode("corner")->AddNodeAttribute(Make<HostMark>("mark"));
    Export(mScene);
    StartAnew();
    // This import, without the class, makes the reader get by on its own. That must not keep the
    // class registered next from being used for the second import of the same file.
    Import();
    registerMark();
    EXPECT_TRUE(KNyxCast<HostMark>(Import()->FindNodeByName("corner")->GetNodeAttribute()));
}

TEST_P(HostClasses, HaveInstancesThatFollowThem)
{
    RegisterClasses();
    auto* plot = Make<HostNode>("plot");
    // An instance takes from its original what it has not set itself, unlike a copy.
    auto* instance = KNyxCast<KNyxNode>(plot->Clone(mScene, KNyxObject::eCloneInstance));
    instance->SetName("instance");
    mScene->GetRootNode()->AddChild(plot);
    mScene->GetRootNode()->AddChild(instance);
    // Set on the original after the instance was made, so the 4 can reach the instance only
    // through the link between them.
    plot->FindProperty("Amount").Set(4.0);
    const auto* copy = KNyxCast<HostNode>(ThereAndBack()->FindNodeByName("instance"));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->FindProperty("Amount").Get<double>(), 4);

    // A program without the class knows its defaults from the second file on.
    StartAnew();
    // The same file is read twice by one manager, and the instance has to show 4 both times.
    for (int i : {1, 2})
        EXPECT_EQ(Import()->FindNodeByName("instance")->FindProperty("Amount").Get<double>(), 4) << i;

    // In another release of the plug-in the original's value is the default.
    StartAnew();
    // Must come before the registration to count as the default. The original's 4 then no longer
    // stands out from it, and the instance must show 4 all the same.
    gDefaultAmount = 4;
    RegisterClasses();
    EXPECT_EQ(Import()->FindNodeByName("instance")->FindProperty("Amount").Get<double>(), 4);
    gDefaultAmount = 1.5;
}

TEST_P(HostClasses, HaveInstancesThatFollowThemBesideCopies)
{
    mManager->RegisterNyxClass<HostLight>("Lantern", KNyxLight::ClassId, "Studio", "Lantern");
    KNyxObject* lantern = Make<HostLight>("lantern");
    lantern->FindProperty("Amount").Set(4.0);
    // Both start from an original with 4. They lie side by side in one file, so a reader without
    // the class has to tell which of the two follows the original.
    for (auto type : {KNyxObject::eCloneCopy, KNyxObject::eCloneInstance})
        lantern->TypedClone(mScene, type)->SetName(type == KNyxObject::eCloneCopy ? "copy" : "instance");
    Export(mScene);
    StartAnew();
    EXPECT_EQ(Find(Import(), "instance")->FindProperty("Amount").Get<double>(), 4);
}

TEST_P(HostClasses, AreNotTakenForOthersOfTheSameName)
{
    // The name "Star" is used twice in this test, here for a light and further down for a node.
    auto registerLight = [&] { mManager->RegisterNyxClass<HostLight>("Star", KNyxLight::ClassId); };
    registerLight();
    AddNode("sky")->AddNodeAttribute(Make<HostLight>("sun"));
    Export(mScene);
    StartAnew();
    mManager->RegisterNyxClass<HostNode>("Star", KNyxNode::ClassId);
    mScene = KNyxScene::Create(mManager, "");
    mScene->GetRootNode()->AddChild(Make<HostNode>("actor"));
    // Puts the second file beside the first and keeps the path of the first for later.
    const std::string path = std::exchange(mPath, mFolder / "of another studio.nyx");
    Export(mScene);
    StartAnew();
    // One manager, without either class, reads the file with the node first. What it learns of
    // "Star" there must not colour the light that it reads and saves next.
    Import();
    mPath = path;
    Export(Import());
    StartAnew();
    registerLight();
    // Had the two been mixed up, the saved light would no longer fit the class registered here.
    EXPECT_TRUE(KNyxCast<HostLight>(Find(Import(), "sun")));
}

TEST_P(HostClasses, OfConstraintsKeepTheirWeightsWhenOthersRenameNodes)
{
    mManager->RegisterNyxClass<HostHinge>("Hinge", KNyxConstraintParent::ClassId, "Constraint", "Hinge");
    // The weight belongs to the pair of constraint and source, and is looked up by the source
    // again at the end.
    Make<HostHinge>("hinge")->AddConstraintSource(AddNode("door"), 25);
    Export(mScene);
    StartAnew();
    mScene = Import();
    // Renamed while the class of the constraint is unknown, so the weight of 25 must find its node
    // under the new name.
    mScene->FindNodeByName("door")->SetName("gate");
    Export(mScene);
    StartAnew();
    mManager->RegisterNyxClass<HostHinge>("Hinge", KNyxConstraintParent::ClassId, "Constraint", "Hinge");
    const auto* hinge = KNyxCast<HostHinge>(Find(Import(), "hinge"));
    ASSERT_TRUE(hinge && hinge->GetConstraintSourceCount() == 1);
    EXPECT_EQ(hinge->GetSourceWeight(hinge->GetConstraintSource(0)), 25);
}

TEST_P(HostClasses, OfConstraintsGoWithTheirNodesWhenOthersMoveThese)
{
    mManager->RegisterNyxClass<HostRule>("Rule", KNyxConstraint::ClassId, "Constraint", "Rule");
    // A link through a property of the host's own, which the library can't know the meaning of.
    KNyxProperty::Create(Make<HostRule>("rule"), "Door", DTReference).ConnectSrcObject(AddNode("door"));
    Export(mScene);
    StartAnew();
    KNyxScene* former = Import();
    mScene = KNyxScene::Create(mManager, "");
    // Only the node is moved by hand. The rule has to follow it into the new scene, or it would go
    // with the former one that is destroyed next.
    mScene->GetRootNode()->AddChild(former->FindNodeByName("door"));
    former->Destroy();
    Export(mScene);
    StartAnew();
    mManager->RegisterNyxClass<HostRule>("Rule", KNyxConstraint::ClassId, "Constraint", "Rule");
    const auto* rule = KNyxCast<HostRule>(Find(Import(), "rule"));
    ASSERT_TRUE(rule);
    // The link must have moved along too, and not only the rule.
    EXPECT_STREQ(rule->FindProperty("Door").GetSrcObject<KNyxNode>()->GetName(), "door");
}

TEST_P(HostClasses, KeepTheirMotionInProgramsWithoutThem)
{
    mManager->RegisterNyxClass<HostMotor>("Motor", KNyxTakeNodeContainer::ClassId);
    KNyxProperty amount = Make<HostMotor>("motor")->FindProperty("Amount");
    // Comes before the curve, which is made for a property that can be animated and in a take that
    // exists.
    amount.ModifyFlag(eFlagAnimatable, true);
    mScene->CreateTake("Run");
    amount.GetKFCurveNode(true, "Run")->FCurveGet()->KeySet(0, KTime(0), 5);
    Export(mScene);
    StartAnew();
    // Read and written by a program without the class, after which the curve must still be there.
    Export(Import());
    amount = Find(Import(), "motor")->FindProperty("Amount");
    // In version 6 the curve node is found by the name of the take, in the newer form by its
    // connection to the property.
    EXPECT_TRUE(IsVersion6() ? amount.GetKFCurveNode(false, "Run") != nullptr
                             : amount.GetSrcObject<KNyxAnimCurveNode>() != nullptr);
}

TEST_P(HostClasses, HaveCopiesThatComeBackAsTheyAre)
{
    RegisterClasses();
    FillScene();
    for (const char* name : {"terrain", "bark", "paint", "plot", "sensor", "hinge"}) {
        // One for each kind of parent: geometry, materials of two sorts, node, attribute and
        // constraint.
        KNyxObject* copy = Find(mScene, name)->TypedClone(mScene, KNyxObject::eCloneCopy);
        ASSERT_TRUE(copy) << name;
        copy->SetName(KString("copy of ") + name);
    }
    const KNyxScene* scene = ThereAndBack();
    for (const char* name : {"terrain", "bark", "paint", "plot", "sensor", "hinge"}) {
        const KNyxObject* copy = Find(scene, KString("copy of ") + name);
        ASSERT_TRUE(copy) << name;
        // Compared with the class of its original from the same import, so a copy that falls back
        // to the parent class is caught.
        EXPECT_EQ(copy->GetClassId(), Find(scene, name)->GetClassId()) << name;
    }
}

TEST_P(HostClasses, MayEndWhileTheyAreReadOrMoved)
{
    mManager->RegisterNyxClass<HostQuitter>("Quitter", KNyxNode::ClassId);
    // Stands apart from the quitters and must outlive whatever they do.
    AddNode("steady")->AddNodeAttribute(Make<KNyxCamera>("camera"));
    auto* material = Make<KNyxSurfaceMaterial>("shared");
    KNyxNode* parent = AddNode("group");
    for (const char* name : {"a", "b", "c"}) {
        auto* node = Make<HostQuitter>(name);
        // Each node becomes the parent of the next, which gives group, a, b, c in one chain.
        // Ending an upper one thus touches those below, and all three share one material.
        parent->AddChild(node);
        node->AddNodeAttribute(Make<KNyxNull>(name));
        node->AddMaterial(material);
        node->LclTranslation.Set({1, 2, 3});
        // The values and the curve bring more notices while the file is read, and so more places
        // to end at.
        node->LclTranslation.GetKFCurveNode(true, "Walk")->Get(0)->FCurveGet()->KeySet(0, KTime(0), 5);
        parent = node;
    }
    Export(mScene);
    // Patience grows by 3: 1, 4, 7 and so on. The loop ends when the count is still above 0 after
    // a round, which means that no notice was left to strike at.
    for (int run = 0, patience = 1; HostQuitter::sPatience <= 0; ++run, patience += 3) {
        SCOPED_TRACE(patience);
        // Even runs end the quitter itself, odd ones its parent, which for "a" is the plain group.
        HostQuitter::sTakesParent = run % 2;
        HostQuitter::sPatience = patience;
        KNyxScene* scene = Import();
        EXPECT_TRUE(mIsRead) << mError;
        ASSERT_TRUE(scene->FindNodeByName("steady") && scene->FindNodeByName("steady")->GetCamera());
        auto* other = KNyxScene::Create(mManager, "");
        // Wound up again, so that moving to the other scene gets a strike of its own, whatever
        // happened in the import.
        HostQuitter::sPatience = patience;
        for (const char* name : {"group", "steady"}) {
            // The group may have gone with its quitters, which is fine; the assertion below holds
            // for "steady" alone.
            if (KNyxNode* node = scene->FindNodeByName(name))
                other->GetRootNode()->AddChild(node);
        }
        ASSERT_TRUE(other->FindNodeByName("steady") && other->FindNodeByName("steady")->GetCamera());
        scene->Destroy();
        other->Destroy();
    }
    // Four ways to walk over a whole scene while its nodes vanish: saving, saving in version 5,
    // converting units and cloning a branch. Each takes the scene afresh from the file.
    const std::function<void(KNyxScene*)> works[] = {
        [&](KNyxScene* scene) { Export(scene); },
        [&](KNyxScene* scene) {
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
            EXPECT_TRUE(WriteVersion5(writer, scene, options.get()));
        },
        [](KNyxScene* scene) { KNyxSystemUnit::Inch.ConvertScene(scene); },
        [](KNyxScene* scene) {
            KCloneNyxObject(scene->FindNodeByName("group"), scene, KNyxCloneManager::sConnectToClone, 0,
                            KNyxObject::eCloneCopy, KNyxObject::ClassId, 9);
        }};
    // From 1 to 199 in steps of 9, which makes 23 places to end at for each of the works.
    for (int patience = 1; patience < 200; patience += 9) {
        for (const auto& work : works) {
            KNyxScene* scene = Import();
            HostQuitter::sPatience = patience;
            work(scene);
            // What is left of the patience would otherwise go on counting and strike during the
            // lines that follow. From 0 it only falls.
            HostQuitter::sPatience = 0;
            scene->Destroy();
            // The first of the works has saved a damaged scene to the same path, so the full one
            // is written again for the next import.
            Export(mScene);
        }
    }
}

TEST_P(HostClasses, MayAddClipsDuringASave)
{
    mManager->RegisterNyxClass<HostStoryboard>("Storyboard", KNyxAnimStack::ClassId);
    Make<HostStoryboard>("walk");
    KNyxTakeInfo trimmed;
    trimmed.mLocalTimeSpan = {0, 5};
    for (const char* name : {"walk", "run"}) {
        // The name is set in passing and is used by SetTakeInfo right after. "walk" is also the
        // name of the storyboard made above.
        mScene->CreateTake(trimmed.mName = name);
        EXPECT_TRUE(mScene->SetTakeInfo(trimmed));
    }
    Export(mScene);
    // The stack found first must keep its span of 0 to 5, even though the storyboard may add clips
    // while the scene is being written.
    EXPECT_EQ(Import()->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), trimmed.mLocalTimeSpan);
}

TEST_P(HostClasses, HearOfNoEditsDuringASave)
{
    mManager->RegisterNyxClass<AuditedVideo>("AuditedVideo", KNyxVideo::ClassId);
    mManager->RegisterNyxClass<AuditedCache>("AuditedCache", KNyxCache::ClassId);
    mManager->RegisterNyxClass<AuditedTable>("AuditedTable", KNyxBindingTable::ClassId);
    mManager->RegisterNyxClass<AuditedPaint>("AuditedPaint", KNyxSurfacePhong::ClassId);
    const KString path = (mFolder / "media/file").c_str();
    std::filesystem::create_directory(mFolder / "media");
    std::ofstream(path.Buffer()) << "content";
    Make<AuditedVideo>("video")->SetFileName(path);
    // Only the absolute path is given; that relative to the file is what the save has to work out.
    Make<AuditedCache>("cache")->CacheAbsoluteFileName.Set(path);
    Make<AuditedTable>("table")->DescAbsoluteURL.Set(nyxURI(path));
    AddNode("wall")->AddMaterial(Make<AuditedPaint>("paint"));
    // Both ways have to do without edits, the one that writes paths and the one that takes in the
    // media.
    for (bool embeds : {false, true}) {
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", embeds);
        // Switched on around the save alone, since setting up the scene and reading it back do
        // change properties.
        gRefusesEdits = true;
        Export(mScene);
        gRefusesEdits = false;
        // Compares and empties the list in one step, so the second round starts without the names
        // of the first.
        EXPECT_EQ(std::exchange(gRefusedEdits, {}), std::vector<std::string>()) << embeds;
        // The save must not leave a property behind in the scene either, which a refused edit
        // alone would not show.
        EXPECT_FALSE(Find(mScene, "paint")->FindProperty("Opacity").IsValid());
        const KNyxScene* scene = Import();
        EXPECT_TRUE(mIsRead && Find(scene, "paint")) << mError;
        const auto* cache = KNyxCast<KNyxCache>(Find(scene, "cache"));
        ASSERT_TRUE(cache);
        // The relative path has reached the file, although the object in memory was not allowed to
        // change for it.
        EXPECT_STREQ(cache->CacheFileName.Get(), "media/file");
    }
}

TEST_P(HostClasses, LetListenersEndWhatTheyHearOf)
{
    struct Closer : knyxevents::KNyxListener
    {
        // Called when an import has finished but Import has not yet returned, so the object that
        // is destroyed is still in use further up.
        void OnRead(const KNyxEventPostImport*) { mClose(); }
        std::function<void()> mClose;
    };
    AddNode("steady");
    Export(mScene);
    for (int run = 0; run < 3; ++run) {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        // A plain pointer, as the importer may be destroyed by the listener, or go with the
        // manager.
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        // Captured by reference and called from inside Import. Afterwards the run decides what
        // still exists, so nothing below touches the scene or the importer.
        const std::function<void()> ends[] = {[&] { scene->Destroy(); }, [&] { importer->Destroy(); },
                                              [&] { mManager->Destroy(); }};
        Closer closer;
        closer.mClose = ends[run];
        // The listener is told of events of this scene, so it has to be bound before the import
        // begins.
        closer.Bind(*scene, &Closer::OnRead);
        ASSERT_TRUE(importer->Initialize(mPath.c_str()));
        importer->Import(scene);
        if (run == 0) {
            // Only the scene of the fixture is left. Just the first run can ask this: in the
            // others the new scene remains or the manager is gone.
            EXPECT_EQ(KNyxGetManagerSrcCount<KNyxScene>(mManager), 1);
        }
    }
    // The last run has destroyed the manager, and the fixture needs a living one when it ends.
    mManager = KNyxSdkManager::Create();
}

TEST_P(HostClasses, ReachOthersWithTheDefaultsOfTheHost)
{
    AddNode("eye")->AddNodeAttribute(Make<KNyxCamera>("camera"));
    KNyxLight* light = Make<KNyxLight>("lamp");
    AddNode("post")->AddNodeAttribute(light);
    // Changes the default of the class for the whole manager, not a value of this light, which has
    // none of its own.
    KNyxProperty intensity = light->GetClassRootProperty().Find("Intensity");
    intensity.Set(500.0);
    Export(mScene);
    StartAnew();
    // The new manager starts with the defaults of the library, so 500 can only come from the file.
    EXPECT_EQ(Import()->GetSrcObject<KNyxLight>()->Intensity.Get(), 500);
}

// The two older versions, each in one form, for what their files can't hold.
class OlderScenes : public Nyx7Test
{};
INSTANTIATE_TEST_SUITE_P(Forms, OlderScenes, testing::Values(kNyx6Formats[0], kNyx5Formats[0]));

TEST_P(OlderScenes, WarnOfTheirOwnProperties)
{
    int count = 0;
    KNyxLogCallback listener;
    // The callback is handed the address of count as plain data and adds one for each message,
    // whatever it says.
    listener.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &count);
    mManager->GetMessageEmitter().AddListener(listener);
    Export(mScene);
    // A scene without additions must be saved in silence; otherwise the 1 expected below would
    // prove nothing.
    EXPECT_EQ(count, 0);
    KNyxProperty::Create(mScene, "Studio", DTString).Set(KString("North"));
    Export(mScene);
    // One property gives one message, and the earlier save has added none.
    EXPECT_EQ(count, 1);
    // The listener and the counter live on the stack of this test, while the manager lives on and
    // would still call them.
    mManager->GetMessageEmitter().RemoveListener(listener);
}
