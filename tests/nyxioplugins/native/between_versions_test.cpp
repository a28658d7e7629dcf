// What scenes keep on their way from one version to another, and what the log tells of the rest.

#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <fstream>

namespace
{

using KVector = nyxVectorTemplate3<double>;
using Element = KNyxLayerElement;

// The tests put these into mFormat to choose what the next export writes, and compare against them
// where a version needs its own treatment.
constexpr int kText5 = kNyx5Formats[1], kText6 = kNyx6Formats[1], kText7 = kNyx7Formats[1];

// Builds small scenes in mScene, or reads them from text, and sends them through files of versions
// 5, 6 and 7. A test sets mFormat, then takes what ThereAndBack returns as its new mScene, so that
// each trip starts from the result of the one before and losses or repeated conversions add up
// until a check sees them.
class BetweenVersions : public Nyx7Test
{
protected:
    // The node goes right below the root; a test that wants it deeper adds it to another parent
    // afterwards. Without an attribute it is a plain node.
    KNyxNode* AddNode(const char* name, KNyxNodeAttribute* attribute = nullptr)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        node->SetNodeAttribute(attribute);
        mScene->GetRootNode()->AddChild(node);
        return node;
    }

    // The triangles share three control points, since only their number and groups matter here. A
    // negative corner ends a polygon: ~2 is -3 and stands for corner 2, so a count of 2 gives 0,
    // 1, -3, 0, 1, -3.
    KNyxMesh* AddTriangles(const char* name, int count)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, name);
        mesh->InitControlPoints(3);
        std::vector<int> corners;
        for (int i = 0; i < count; ++i)
            corners.insert(corners.end(), {0, 1, ~2});
        mesh->SetPolygons(corners);
        AddNode(name, mesh);
        return mesh;
    }

    // Puts the version into the header line and the records below it, then replaces mScene with
    // what is read. The temporary stream has closed the file by the time Import opens it.
    void ReadText(const char* version, const std::string& records)
    {
        std::ofstream(mPath) << "; NYX " << version << " project file\n" << records << "\n";
        mScene = Import();
        EXPECT_TRUE(mIsRead) << mError;
    }

    /// What the log says while the scene is written.
    std::string ExportWithLog()
    {
        // The callback can't capture anything, so it reaches this string through the data pointer.
        // The listener is local and has to be removed before it goes out of scope. An empty result
        // means that nothing was logged.
        std::string log;
        KNyxLogCallback listener;
        listener.SetCallback(
            [](KNyxMessage* message, void* data) {
                char text[500] = "";
                static_cast<KNyxLogMsg*>(message)->Format(text, sizeof text, nullptr);
                *static_cast<std::string*>(data) += std::string(text) + "\n";
            },
            &log);
        mManager->GetMessageEmitter().AddListener(listener);
        Export(mScene);
        mManager->GetMessageEmitter().RemoveListener(listener);
        return log;
    }
};

} // namespace

// A single value makes each test run once; those that compare versions go through the formats
// themselves.
INSTANTIATE_TEST_SUITE_P(Once, BetweenVersions, testing::Values(kText5));

TEST_P(BetweenVersions, LibrariesKeepTheirMotion)
{
    KNyxDocument* library = KNyxLibrary::Create(mManager, "library");
    KNyxNode* gate = KNyxNode::Create(library, "gate");
    gate->LclRotation.GetKFCurveNode(true, "open");
    // The curve node is created in the take first, so that there is a Y curve to append to. The
    // key at time 9 has the value 5, which is looked for after the trips.
    gate->LclRotation.GetKFCurve("Y", "open")->KeyAppendFast(9, 5);
    library->SetCurrentTake("open");
    for (int format : {kText6, kText6, kText7, kText6}) {
        mFormat = format;
        Export(library);
        library = KNyxLibrary::Create(mManager, "library");
        // Read by hand into a new library, since the fixture's Import gives a scene.
        const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
        EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(library));
        // After the round of version 7 the library sits within another one, so the gate of the
        // last round may be found one level down.
        KNyxLibrary* inner = static_cast<KNyxLibrary*>(library)->GetSubLibrary(0);
        ASSERT_TRUE(gate = (inner ? inner : library)->GetSrcObject<KNyxNode>());
        if (format == kText7) { // has stacks, which go into another library now
            // The library just read becomes part of an empty outer one, and the next round has to
            // write the motion of that part as version 6. The curves are not looked at in this
            // round, as the motion is in stacks here.
            KNyxDocument* part = std::exchange(library, KNyxLibrary::Create(mManager, "outer"));
            library->ConnectSrcObject(part);
            continue;
        }
        const KFCurve* curve = gate->LclRotation.GetKFCurve("Y", "open");
        EXPECT_TRUE(curve && curve->KeyGetCount() == 1 && curve->KeyGetValue(0) == 5);
        // The outer library was given no current take, so this is checked only where there is no
        // inner one.
        EXPECT_TRUE(inner || std::string_view(library->GetCurrentTakeName()) == "open");
    }
}

TEST_P(BetweenVersions, TheKeysOfMaterialsStay)
{
    // The channel of the shininess holds a hundred times the material's value: its default and
    // first key of 5000 stand for 50, and the slope of 100 for 1. The diffuse key of 0.25 is not
    // scaled.
    ReadText("5.8.0", R"(
Model: "wall" {
    Material: "paint" {
        Shininess: 50
    }
    Vertices: 0,0,0
}
Takes: { Take: "walk" { Material: "paint" {
    Channel: "Diffuse" { Channel: "X" { Default: 0
        KeyVer: 4005
        KeyCount: 1
        Key: 0,0.25,L } }
    Channel: "Shininess" { Default: 5000
        KeyVer: 4005
        KeyCount: 2
        Key: 0,5000,U,s,100,0,n,46186158000,6000,L }
} } })");
    // Looks at mScene anew on each call, so it can be used before and after a trip. A missing take
    // or curve gives "none", which fails the comparison instead of crashing.
    auto describeKeys = [&] {
        const KNyxTakeNode* take = mScene->FindNodeByName("wall")->GetMaterial(0)->FindTakeNode("walk");
        const KFCurveNode* diffuse = take ? take->FindKFCurveNode()->FindRecursive("X") : nullptr;
        const KFCurveNode* shininess = take ? take->FindKFCurveNode()->FindRecursive("Shininess") : nullptr;
        return !diffuse || !shininess ? KString("none")
                                      : KString(diffuse->FCurveGet()->KeyGetValue(0)) + " " +
                                            shininess->FCurveGet()->KeyGetValue(0) + " " +
                                            shininess->FCurveGet()->KeyGetRightDerivative(0) + " " +
                                            shininess->FCurveGet()->GetValue();
    };
    // The first round checks the text as read, the later ones what version 5 wrote. A scale
    // applied once too often or too seldom would show as 0.5 or 5000 in place of 50.
    for (int i = 0; i < 3; ++i) {
        EXPECT_STREQ(describeKeys(), "0.250000 50.000000 1.000000 50.000000");
        for (int format : {kText6, kText7}) {
            mFormat = format;
            // Versions 6 and 7 are written but not read back here: the log must have something to
            // say, and the keys of the scene in memory must be the same after the export as
            // before.
            EXPECT_NE(ExportWithLog(), "") << format;
            EXPECT_STREQ(describeKeys(), "0.250000 50.000000 1.000000 50.000000") << format;
        }
        mFormat = kText5;
        mScene = ThereAndBack();
    }
}

TEST_P(BetweenVersions, MotionWithoutANamedTakeStaysTheCurrentOne)
{
    // No take is named, so the curve belongs to whichever one is current. Child 0 of the
    // translation is the curve that is asked for as "X" at the end.
    AddNode("ball")->LclTranslation.GetKFCurveNode(true)->Get(0)->FCurveGet()->KeyAppendFast(0, 7);
    // Going back and forth twice would show a take that is added on each trip, as the count below
    // would then exceed 2.
    for (int format : {kText7, kText6, kText7, kText6}) {
        mFormat = format;
        mScene = ThereAndBack();
    }
    KArrayTemplate<KString*> takes;
    mScene->FillTakeNameArray(takes);
    EXPECT_EQ(takes.GetCount(), 2) << "the default one, and that of the ball";
    // The strings in the array belong to the caller.
    takes.DeleteAndClear();
    // Again without the name of a take: the key is found only if the take that holds it is still
    // the current one.
    const KFCurve* curve = mScene->FindNodeByName("ball")->LclTranslation.GetKFCurve("X");
    ASSERT_TRUE(curve && curve->KeyGetCount() == 1);
    EXPECT_EQ(curve->KeyGetValue(0), 7);
}

TEST_P(BetweenVersions, PolygonsStayInTheirGroups)
{
    // By the polygons themselves, and by elements of each kind.
    KNyxMesh* mesh = AddTriangles("own", 3);
    // Groups 5, 6, 5, the same that the elements below express in their own ways.
    for (int i = 0; i < 3; ++i)
        mesh->SetPolygonGroup(i, i == 1 ? 6 : 5);
    for (auto [name, reference] : {std::pair("direct", Element::eDirect),
                                   std::pair("indexed", Element::eIndexToDirect),
                                   {"index", Element::eIndex}}) {
        mesh = AddTriangles(name, 3);
        auto* groups = KNyxLayerElementPolygonGroup::Create(mesh, "");
        groups->SetMappingMode(Element::eByPolygon);
        groups->SetReferenceMode(reference);
        for (int i = 0; i < 3; ++i) {
            // Direct holds 5, 6, 5 itself. Indexed holds 6, 5, 4 with the indices 1, 0, 1, which
            // again gives 5, 6, 5 and leaves the 4 unused. The third kind has no direct values,
            // and its indices are the groups.
            if (reference != Element::eIndex)
                groups->GetDirectArray().Add(reference == Element::eDirect ? 5 + i % 2 : 6 - i);
            if (reference != Element::eDirect)
                groups->GetIndexArray().Add(reference == Element::eIndex ? 5 + i % 2 : 1 - i % 2);
        }
        // Uses the first layer if the mesh has one and makes it otherwise.
        mesh->GetLayer(mesh->GetLayerCount() > 0 ? 0 : mesh->CreateLayer())->SetPolygonGroups(groups);
    }
    // Polygons without groups must not gain an element on the way, while a mesh whose polygons
    // share one group must keep it.
    AddTriangles("none", 3);
    mesh = AddTriangles("one group", 2);
    for (int i = 0; i < 2; ++i)
        mesh->SetPolygonGroup(i, 4);
    KNyxScene* original = mScene;
    for (int first : {kText5, kText6, kText7}) {
        // Each sequence starts from the scene as it was built, not from what the previous one has
        // left.
        mScene = original;
        for (int format : {first, kText7, kText6, kText5}) {
            SCOPED_TRACE(testing::Message() << first << " " << format);
            mFormat = format;
            // Counted before the export and again after it, while mScene is still the scene that
            // was written: writing must not add elements to its source.
            const int layerCount =
                mScene->FindNodeByName("own")->GetMesh()->GetLayerCount(Element::ePolygonGroups);
            KNyxScene* scene = ThereAndBack();
            EXPECT_EQ(mScene->FindNodeByName("own")->GetMesh()->GetLayerCount(Element::ePolygonGroups),
                      layerCount);
            mScene = scene;
            for (const char* name : {"own", "direct", "indexed", "index"}) {
                mesh = mScene->FindNodeByName(name)->GetMesh();
                EXPECT_TRUE(mesh->GetPolygonGroup(0) == 5 && mesh->GetPolygonGroup(1) == 6 &&
                            mesh->GetPolygonGroup(2) == 5)
                    << name;
            }
            EXPECT_EQ(mScene->FindNodeByName("none")->GetMesh()->GetLayerCount(Element::ePolygonGroups), 0);
            EXPECT_EQ(mScene->FindNodeByName("one group")->GetMesh()->GetPolygonGroup(1), 4);
        }
        // What is edited after a read, too.
        mFormat = first;
        // The edits build on each other, with a trip after each: polygon 1 moves to group 8, then
        // a polygon 3 is added in group 9, then polygon 0 gets group 4 through the element's index
        // array rather than the mesh.
        for (int i = 0; i < 3; ++i) {
            mesh = mScene->FindNodeByName("own")->GetMesh();
            if (i == 0)
                mesh->SetPolygonGroup(1, 8);
            else if (i == 1)
                mesh->BeginPolygon(-1, -1, 9);
            else
                mesh->GetLayer(0)->GetPolygonGroups()->GetIndexArray().SetAt(0, 4);
            for (int corner = 0; i == 1 && corner < 3; ++corner)
                mesh->AddPolygon(corner);
            mScene = ThereAndBack();
            mesh = mScene->FindNodeByName("own")->GetMesh();
            EXPECT_EQ(mesh->GetPolygonGroup(0), i == 2 ? 4 : 5) << first;
            EXPECT_EQ(mesh->GetPolygonGroup(1), 8) << first;
            // Before the second edit there is no polygon 3, for which -1 is expected.
            EXPECT_EQ(mesh->GetPolygonGroup(3), i == 0 ? -1 : 9) << first;
        }
    }
}

TEST_P(BetweenVersions, ReflectionsAndCamerasReachVersion5AndComeBack)
{
    KNyxNode* ball = AddTriangles("ball", 1)->GetNode();
    // The order matters: the checks ask for the dull material as 0 and for the mirror as 1.
    ball->AddMaterial(KNyxSurfacePhong::Create(mScene, "dull"));
    auto* mirror = KNyxSurfacePhong::Create(mScene, "mirror");
    mirror->GetReflectionColor().Set({0.5, 0.25, 0});
    mirror->GetReflectionFactor().Set(0.5);
    ball->AddMaterial(mirror);
    KNyxCamera* camera = KNyxCamera::Create(mScene, "eye");
    camera->CameraProjectionType.Set(KNyxCamera::eOrthogonal);
    camera->OrthoZoom.Set(3);
    AddNode("eye", camera);
    auto* sky = KNyxTexture::Create(mScene, "sky");
    sky->SetFileName((mFolder / "sky.png").c_str());
    camera->BackgroundTexture.ConnectSrcObject(sky);
    std::ofstream(mFolder / "sky.png") << "clouds";
    for (int format : {kText5, kText6, kText7, kText5}) {
        // Setting the format happens within the trace, so this line can't be dropped as mere
        // output.
        SCOPED_TRACE(mFormat = format);
        mScene = ThereAndBack();
        camera = mScene->FindNodeByName("eye")->GetCamera();
        const auto* picture = camera->BackgroundTexture.GetSrcObject<KNyxTexture>();
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->GetFileName(), mFolder / "sky.png");
        // A trip that connected the picture a second time would still pass the checks above.
        EXPECT_EQ(camera->BackgroundTexture.GetSrcObjectCount(), 1);
        EXPECT_EQ(camera->OrthoZoom.Get(), 3);
        ball = mScene->FindNodeByName("ball");
        // Relies on both materials coming back as KNyxSurfacePhong.
        auto getFactor = [&](int i) {
            return KNyxCast<KNyxSurfacePhong>(ball->GetMaterial(i))->GetReflectionFactor().Get();
        };
        EXPECT_EQ(getFactor(0), 0);
        // The mean of the colour, (0.5 + 0.25 + 0) / 3 = 0.25, times the factor 0.5 gives 0.125.
        // The first trip is through version 5, and the later ones must not multiply again.
        EXPECT_EQ(getFactor(1), 0.125);
    }
}

TEST_P(BetweenVersions, ADrivenCharacterKeepsItsControlSet)
{
    KNyxScene* original = mScene;
    // The driver is attached either by a plain connection or by SetInput, and both have to read
    // back as the same input.
    for (bool isConnected : {false, true}) {
        mScene = KNyxScene::Create(mManager, "");
        KNyxCharacter* driver = KNyxCharacter::Create(mScene, "driver");
        KNyxCharacter* driven = KNyxCharacter::Create(mScene, "driven");
        KNyxControlSetPlug* plug = KNyxControlSetPlug::Create(mScene, "controls");
        driven->GetControlSet().SetType(KNyxControlSet::eFkIk);
        driven->GetControlSet().SetControlSetLink(eCharacterHips, {AddNode("handle"), ""});
        // The type and the link are set before this, so that they are there when the set is handed
        // to the plug.
        driven->GetControlSet().ToPlug(plug);
        driven->ConnectSrcObject(plug);
        // The cast gives both branches the type void, which the conditional needs.
        isConnected ? void(driven->ConnectSrcObject(driver))
                    : driven->SetInput(eCharacterInputCharacter, driver);
        for (int format : {kText6, kText7, kText5, kText7, kText6}) {
            SCOPED_TRACE(testing::Message() << isConnected << " " << format);
            mFormat = format;
            mScene = ThereAndBack();
            auto find = [&](const char* name) {
                return KNyxCast<KNyxCharacter>(mScene->FindSrcObject(KNyxCharacter::ClassId, name));
            };
            ASSERT_TRUE(find("driven") && find("driver"));
            EXPECT_EQ(find("driven")->GetInputObject(), find("driver"));
            KNyxControlSetLink link;
            EXPECT_TRUE(find("driven")->GetControlSet().GetControlSetLink(eCharacterHips, &link));
            // The link has to lead to the handle of the scene just read.
            EXPECT_EQ(link.mNode, mScene->FindNodeByName("handle"));
        }
    }
    mScene = original;
}

TEST_P(BetweenVersions, TheSwitcherShowsTheCameraThatTheFileNames)
{
    // The attributes have no names.
    const std::string objects = R"(
Definitions: {
    ObjectType: "Model"
}
Objects: {
    Model: "Model::B", "Camera" {
    }
    Model: "Model::A", "Camera" {
    }
    Model: "Model::Camera Switcher", "CameraSwitcher" {
        CameraId: 2
        CameraIndexName: )";
    const std::string connections = R"(
    }
}
Connections: {
    Connect: "OO", "Model::B", "Model::Scene"
    Connect: "OO", "Model::A", "Model::Scene"
    Connect: "OO", "Model::Camera Switcher", "Model::Scene"
})";
    // The file's CameraId 2 means the second name of its list. With A and B that is B, camera 1 of
    // the scene. With A and C the second name fits no camera, so the 2 stays and the names are
    // those of the scene. With C and D neither fits, and the list stays as read.
    struct
    {
        const char* listed;
        int index;
        const char* read;
    } const cases[] = {
        {"\"A\", \"Model::B\"", 1, "B A"}, {"\"A\", \"C\"", 2, "B A"}, {"\"C\", \"D\"", 2, "C D"}};
    for (const auto& [listed, index, read] : cases) {
        ReadText("6.1.0", objects + listed + connections);
        const KNyxCameraSwitcher* switcher = mScene->GetGlobalCameraSettings().GetCameraSwitcher();
        ASSERT_TRUE(switcher);
        EXPECT_EQ(switcher->GetDefaultCameraIndex(), index) << listed;
        ASSERT_EQ(switcher->GetCameraNameCount(), 2u);
        EXPECT_STREQ(KString(switcher->GetCameraName(0)) + " " + switcher->GetCameraName(1), read);
    }

    // The first camera goes by the name of its node, which is that of the second one.
    mScene = KNyxScene::Create(mManager, "");
    AddNode("x", KNyxCamera::Create(mScene, ""));
    AddNode("y", KNyxCamera::Create(mScene, "x"));
    auto* switcher = KNyxCameraSwitcher::Create(mScene, "");
    AddNode("Camera Switcher", switcher);
    mScene->GetGlobalCameraSettings().SetCameraSwitcher(switcher);
    // Both entries read "x", so the name alone can't tell which camera is meant; index 1 has to
    // stay on the first.
    switcher->AddCameraName("x");
    switcher->AddCameraName("x");
    switcher->SetDefaultCameraIndex(1);
    mFormat = kText7;
    mScene = ThereAndBack();
    EXPECT_EQ(mScene->GetGlobalCameraSettings().GetCameraSwitcher()->GetDefaultCameraIndex(), 1);
}

// Four cameras stand at 0, 1, 2 and 3 along the first axis, and that place tells them apart where
// names repeat. The switcher's numbers count from 1, so its default 4 means the camera at 3, and
// the key's 3 the one at 2. Both must still mean the same cameras after each trip, also once the
// first camera is gone.
TEST_P(BetweenVersions, TheSwitcherFollowsTheCamerasThatAreLeft)
{
    // By the names of nodes, of cameras, of both, and of neither.
    struct KNames
    {
        const char *node, *camera;
    } const cases[][4] = {{{"A", ""}, {"B", ""}, {"C", ""}, {"D", ""}},
                          {{"a", "A"}, {"b", "B"}, {"c", "C"}, {"d", "D"}},
                          {{"x", ""}, {"y", "x"}, {"y", "z"}, {"z", "y"}},
                          {{"x", "x"}, {"x", "x"}, {"x", ""}, {"x", ""}}};
    for (const auto& names : cases) {
        for (int format : {kText5, kText6, kText7}) {
            SCOPED_TRACE(testing::Message() << names[0].node << names[1].node << " " << format);
            mFormat = format;
            mScene = KNyxScene::Create(mManager, "");
            for (int i = 0; i < 4; ++i)
                AddNode(names[i].node, KNyxCamera::Create(mScene, names[i].camera))
                    ->LclTranslation.Set({i, 0, 0});
            auto* switcher = KNyxCameraSwitcher::Create(mScene, "");
            AddNode("Camera Switcher", switcher);
            mScene->GetGlobalCameraSettings().SetCameraSwitcher(switcher);
            // A camera is listed by its own name, or by that of its node if it has none.
            for (const KNames& name : names)
                switcher->AddCameraName(*name.camera ? name.camera : name.node);
            switcher->SetDefaultCameraIndex(4);
            KFCurve* cut = switcher->CameraIndex.GetKFCurveNode(true, "cut")->FCurveGet();
            cut->KeySetValue(cut->KeyAdd(0), 3);
            for (int i = 0; i < 4; ++i) {
                mScene = ThereAndBack();
                switcher = mScene->GetGlobalCameraSettings().GetCameraSwitcher();
                cut = switcher->CameraIndex.GetKFCurve(nullptr, "cut");
                // Depending on the version read, the key sits in the curve of the take or behind
                // an animation curve node, which is tried if the first gives nothing.
                if (auto* node = switcher->CameraIndex.GetSrcObject<KNyxAnimCurveNode>(); node && !cut)
                    cut = &node->GetSrcObject<KNyxAnimCurveKFCurve>()->GetKFCurve();
                ASSERT_TRUE(cut);
                // Turns a number into the place of the camera it means, counting the cameras that
                // the scene has at the moment. A number out of range gives -1, which matches no
                // camera, rather than an access beyond the array.
                auto getPlace = [&](double number) {
                    KArrayTemplate<KNyxNode*> cameras;
                    mScene->FillNodeArrayRecursive(cameras, KNyxCamera::ClassId, mScene->GetRootNode());
                    return number >= 1 && number <= cameras.GetCount()
                               ? cameras[int(number) - 1]->LclTranslation.Get()[0]
                               : -1;
                };
                EXPECT_EQ(getPlace(switcher->GetDefaultCameraIndex()), 3) << i;
                EXPECT_EQ(getPlace(cut->KeyGetValue(0)), 2) << i;
                if (i != 1)
                    continue;
                // The first camera ends, and the host counts those that are left.
                for (int j = 0; const KNyxNode* node = mScene->GetRootNode()->GetChild(j); ++j) {
                    // Found by its place, since its name may be that of another camera as well.
                    if (node->GetCamera() && node->LclTranslation.Get()[0] == 0) {
                        mScene->GetRootNode()->GetChild(j)->Destroy();
                        // The list of children has changed, so the loop must not go on with it.
                        break;
                    }
                }
                // With one camera fewer in front, 4 becomes 3 and 3 becomes 2. The expected places
                // stay 3 and 2, and the remaining two trips have to keep them.
                switcher->SetDefaultCameraIndex(3);
                cut->KeySetValue(0, 2);
            }
        }
    }
}

TEST_P(BetweenVersions, ChildrenOfASwitcherThatGoesStayInTheScene)
{
    for (int format : {kText6, kText7}) {
        mFormat = format;
        mScene = KNyxScene::Create(mManager, "");
        KNyxNode* set = AddNode("set");
        for (const char* name : {"cuts", "more cuts"}) {
            // AddNode puts each switcher below the root, and this moves it below the set. Its own
            // child is moved below it in the same way.
            set->AddChild(AddNode(name, KNyxCameraSwitcher::Create(mScene, "")));
            mScene->FindNodeByName(name)->AddChild(AddNode(KString("child of ") + name));
        }
        mScene = ThereAndBack();
        // The first switcher doesn't come back as a node, so its child moves up to the set. The
        // second stays a node and keeps its child.
        EXPECT_FALSE(mScene->FindNodeByName("cuts"));
        EXPECT_STREQ(mScene->FindNodeByName("child of cuts")->GetParent()->GetName(), "set");
        EXPECT_STREQ(mScene->FindNodeByName("child of more cuts")->GetParent()->GetName(), "more cuts");
    }
}

TEST_P(BetweenVersions, AScenesFormerTimeLineGoesWhenVersion5IsRead)
{
    // Written before the time span is changed, so the file knows nothing of the former one.
    Export(mScene);
    const KTimeSpan former{5, 6};
    mScene->GetGlobalTimeSettings().SetTimelineDefautTimeSpan(former);
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    // Read into the same scene on purpose: a new one would have no former span that could be left
    // over.
    EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(mScene));
    KTimeSpan span, usual;
    mScene->GetGlobalTimeSettings().GetTimelineDefautTimeSpan(span);
    // A fresh scene supplies the expected span, so the test holds no number of its own.
    KNyxScene::Create(mManager, "")->GetGlobalTimeSettings().GetTimelineDefautTimeSpan(usual);
    EXPECT_EQ(span, usual);
}

TEST_P(BetweenVersions, TheLogTellsWhatOlderOnesLack)
{
    // These settings are global, so the password is switched off again further down; otherwise the
    // checks for an empty log would meet its message.
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    KNyxIOSettings::IOSettingsRef().SetStringProp("Export|AdvOptGrp|Nyx|Password", "secret");
    KNyxProperty reach = KNyxProperty::Create(AddNode("arm"), "reach", DTDistance);
    reach.ModifyFlag(eFlagUserDefined, true);
    for (int format : {kText5, kText6, kText7}) {
        mFormat = format;
        EXPECT_NE(ExportWithLog().find("password"), std::string::npos) << format;
    }
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", false);
    mFormat = kText6;
    // Plain version 6 takes the distance property without a remark, so the message after the next
    // line comes from the older export version.
    EXPECT_EQ(ExportWithLog(), "");
    mExportVersion = "NYX200611";
    EXPECT_NE(ExportWithLog().find("types"), std::string::npos);
    // With the property gone, the group of levels is the only thing left that could bring the
    // message up again.
    reach.Destroy();
    KNyxLodGroup* levels = KNyxLodGroup::Create(mScene, "levels");
    // Without thresholds the group holds no distance, and the log stays empty even for the older
    // version; the threshold of 12 m then brings the message.
    EXPECT_EQ(ExportWithLog(), "");
    levels->AddThreshold(nyxDistance(12, "m"));
    EXPECT_NE(ExportWithLog().find("types"), std::string::npos);
}
