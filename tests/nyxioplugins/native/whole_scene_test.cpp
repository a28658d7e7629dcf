/*
 * Sends one scene through Nyx files of versions 5, 6 and 7 and compares text descriptions of it
 * from before and after. What a format can't keep is listed as known losses, pairs of a reason and
 * a regular expression, which go to FindSurprises. It returns an empty string if the differences
 * and the list agree, and it also reports a loss that did not occur, so the lists have to be exact
 * in both directions. The WholeScene fixture builds the scene in its constructor, and Send
 * replaces it by what was read. The fixture for version 5 leaves building to its tests and names
 * the objects itself.
 */
#include "tests/nyxioplugins/native/whole_scene.h"

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <fstream>

namespace
{

using KLosses = std::vector<KKnownLoss>;

// Takes the left list by value, so the named constants stay as they are and sums can be chained.
// Duplicates are not removed.
KLosses operator+(KLosses a, const KLosses& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// clang-format off
const KLosses kOfEachSave = {
    {"the matrices of clusters are stored as seen from their links",         "matrices: .* ~> "},
};
// Stands alone because the tests need it in different sums: after the first save, after the second
// one in version 6, and on the way back from version 7.
const KKnownLoss kMembersByKind =
    {"documents keep their members by kind, instances last",                 "^(Scene|Library|Document) \\w+ \\| order of sources"};
// Expected of the first save only. What was read already has its users in the order of the
// members, so a second save must not change them again.
const KKnownLoss kUsersInOrder =
    {"what is used twice learns of its users in the order of the members",   "order of users"};
// Writing alone brings this about, so it is also expected where a scene is only exported and never
// read back.
const KKnownLoss kKnowsItsFile =
    {"a document knows its file",                                            "^Scene whole \\| info \\| property (Src)?DocumentUrl"};
// Applies to versions 6 and 7 alike. Version 5 has its own, wider entry for the mesh "grouped".
const KKnownLoss kGroupsInLayer =
    {"files have the groups of polygons in an element",                      "^Mesh grouped \\| layer 0 element"};
// The first pattern ends in "=> none": the take was described before and is gone afterwards. The
// second has "none =>", for things that are new after reading.
const KLosses kOfVersion7 = {
    {"takes come back as stacks",                                            "take \"jump\".*=> none"},
    {"what the scene needs of other documents comes back in copies of them", "^(Document (Externals|shop) .*|Scene whole \\| source <Document Externals>): none =>"},
};
// Also used for the way from version 7 to 6 and back, so what only a save that starts in version 6
// shows doesn't belong here. The names with #1 are those of the scene inside, whose settings and
// root node share kind and name with the outer ones.
const KLosses kOfVersion6 = {
    {"the scene's own properties",                                           "^Scene whole \\| property budget"},
    {"a node's attribute is its first source",                               "^Node .* \\| order of sources"},
    {"textures move from layers to materials, with a copy for each UV set",  "^(Mesh layered \\| layer|Node layered \\| source <Texture|Texture decal )|^SurfaceLambert (front|back) .*: none =>|source <Texture decal"},
    {"the scene inside is a plain document",                                 "(Scene|Document) room|^GlobalSettings GlobalSettings #1"},
    {"what is not animatable has the format's type for its values",          "property (endless|vector|vector4|ramp|Original_\\w+) \\| value"},
};
// Kept out of kOfVersion6 because the test that starts from version 7 uses that list without it,
// and an entry that matches nothing is reported.
const KKnownLoss kKeysInTakes =
    {"keys go from stacks to takes",                                         "^AnimCurveKFCurve .* \\| keys|take \"walk\".*: none =>"};
// The mark ~> stands between values that are almost equal, while => stands between values that
// really differ. So this entry forgives rounding in text files, but no other change of a number.
const KKnownLoss kOfText =
    {"numbers have 15 digits",                                               " ~> "};

// Kinds are matched as whole words: the blank after the group keeps "Cache" from matching a longer
// kind that begins with it. Entries with \w take in a family of kinds. The macro is a plain string
// literal, so that it can be joined with others both at the start of a line and after "source <".
#define NOT_IN_5 "(Anim\\w+|Binding\\w+|Boundary|Cache|Collection|Constraint\\w+|Container\\w*|Document|ExposureControl|GenericNode|" \
    "GeometryWeightedMap|Implementation|LayeredTexture|Library|LodGroup|Nurbs\\w+|ObjectMetaData|ProceduralGeometry|SceneEffect|" \
    "Subdiv|SurfaceMaterial|Thumbnail|TrimNurbsSurface|VertexCacheDeformer|Video) "
// The first use adds " \\||" to it: an escaped bar that ends the object's name in the description,
// then a bare bar that begins the next alternative.
#define OUTSIDE "(Scene room|GlobalSettings GlobalSettings #1|Node RootNode #1|\\w+ (chair|lens|in no hierarchy))"
// Materials and textures that no geometry uses, listed by name. One of these that gets connected
// to a mesh has to leave this list, or its changes would go unnoticed.
#define UNUSED "(Surface\\w+ (red|blue|dull|shiny)|Texture (cloth|dirt|grain|placed|wood))"
// A bare bar outside parentheses splits the whole pattern, so a leading ^ holds for the first
// alternative only. The part after it, such as "source <...>", may match anywhere in a line. This
// is how an entry covers both an object's own lines and the places where others refer to it.
const KLosses kOfVersion5 = {
    {"kinds that it does not have",                 "^" NOT_IN_5 "|source <" NOT_IN_5},
    {"nulls take the place of such attributes",     "^(Node|Null) (curve|levels|on surface|procedural|subdivided|trimmed) |source <Null (curve|levels|on surface|procedural|subdivided|trimmed)>"},
    {"what is not below the root",                  "^" OUTSIDE " \\||(source|instance of:) <" OUTSIDE ">"},
    {"each node has one attribute of its own",      "^(Node null|Null null|OpticalReference optical) \\||source <(Null null|OpticalReference optical)>"},
    {"materials and textures of no geometry",       "^" UNUSED "|source <" UNUSED},
    {"all materials have highlights",               "Surface\\w+ (front|back)"},
    {"transparency has a factor alone",             "^SurfacePhong mirror \\| property (ShadingModel|TransparentColor)"},
    {"the picture behind a camera is a file",       "^Texture sky \\| (file|media)"},
    {"materials and groups stand in elements",      "^Mesh grouped \\| layer"},
    {"layers have few kinds, without names",        "^Mesh layered \\| (edges|layer)|^Texture decal \\| property UVSet|^Node layered \\| source <Texture"},
    {"the order of connections",                    "order of (sources|users)"},
    {"keys go from stacks to takes",                "take \"walk\".*: none =>"},
    {"the older keys have no clamped tangents",     "^Node jumper \\| take \"jump\" Transform T Y"},
    {"axes, units, the time line, own properties",  "^GlobalSettings GlobalSettings \\| property|^Scene whole \\| (time:|property budget|info \\| (property|thumbnail))"},
    {"the switcher learns its cameras",             "^CameraSwitcher .* \\| cameras"},
    {"locks, axes and spaces of a character",       "^Character hero \\| (controls|link 0|property Lock)|UseAxis"},
    {"the accuracy of skins",                       "^Skin skin \\| accuracy"},
    {"the matrices of clusters are rounded",        "^Cluster .* matrices: .* ~> "},
};
// Expected only if the block is written with the mark. The negative lookahead leaves out
// properties whose names begin with the listed words: a change of "property Visibility" is still a
// surprise, one of "property Color" is not.
const KKnownLoss kWithTheMark =
    {"properties without a record of their own",    "^(Camera (camera|eye)|Light light|Marker marker .|Mesh layered|Node arm|Null shares its null|Skeleton joint .) \\| "
                                                    "(pivots|property (?!Lcl|Visibility|Position|FieldOfView|Focal|NearPlane|Intensity|Size))"};
// clang-format on

} // namespace

// Runs its tests on a freshly built scene whose media lie in the folder of the test. mScene is
// what the next export writes, so a test that sends the scene twice starts the second time from
// what it read the first time.
class WholeScene : public Nyx7Test
{
protected:
    WholeScene()
    {
        mScene = MakeWholeScene(*mManager, mFolder / ".");
        // Must follow the making of the scene, which it changes. The other forms keep nodes
        // without attributes and empty names, so there the scene stays as it was made.
        if (IsVersion6())
            AddNullsAndNames();
    }

    /// Version 6 gives these, and the description would know nothing again that has a new name.
    void AddNullsAndNames()
    {
        mScene->ForEachHeld<KNyxDocument>([&](KNyxObject& object) {
            auto* node = KNyxCast<KNyxNode>(&object);
            // The root node stays without an attribute, and objects that are no nodes fall out
            // here and in the loop below.
            if (node && node != mScene->GetRootNode() && !node->GetNodeAttribute()) {
                // Made in the document of the node, which need not be the scene itself. Its name
                // is empty at first, and the loop below then gives it that of the node.
                node->AddNodeAttribute(KNyxNull::Create(node->GetDocument(), ""));
                node->SetDefaultNodeAttributeIndex(0);
            }
            for (int i = 0; node && i < node->GetNodeAttributeCount(); ++i) {
                // Only empty names are filled. An attribute that two nodes share therefore keeps
                // the name of the node that is visited first.
                if (!*node->GetNodeAttributeByIndex(i)->GetName())
                    node->GetNodeAttributeByIndex(i)->SetInitialName(node->GetName());
            }
        });
    }

    /// What differs after a way through the file. What comes back is the scene from then on.
    std::string Send(const KLosses& losses)
    {
        // The description has to be taken before mScene is replaced. For version 7 the comma runs
        // KTakesAsStacks first, and a temporary that it makes lasts to the end of the statement,
        // so it is still there while Describe runs.
        const KDescription before =
            IsVersion6() ? Describe(*mScene) : (KTakesAsStacks(*mScene), Describe(*mScene));
        mScene = ThereAndBack();
        return FindSurprises(before, Describe(*mScene), losses);
    }

    // Sums up what the current form loses when a scene that was made in memory is written for the
    // first time. Tests add their own losses to the result.
    KLosses GetLossesOfFirstSave() const
    {
        KLosses losses = kOfEachSave + KLosses{kMembersByKind, kUsersInOrder, kKnowsItsFile, kGroupsInLayer} +
                         (IsVersion6() ? kOfVersion6 + KLosses{kKeysInTakes} : kOfVersion7);
        if (IsText())
            losses.push_back(kOfText);
        return losses;
    }
};
// Range leaves out its end, so the parameter takes the six values 0 to 5.
INSTANTIATE_TEST_SUITE_P(Forms, WholeScene, testing::Range(0, 6));

// The first way through a file settles orders, names and digits. The second one starts from that
// result and may hardly change anything, which shows that the losses don't add up from save to
// save. Text files are an example: the digits are cut once, so kOfText is not expected again.
TEST_P(WholeScene, ComesBackTheSameTwice)
{
    EXPECT_EQ(Send(GetLossesOfFirstSave()), "");
    // Reading version 6 makes materials of the textures in layers, which are no instances.
    EXPECT_EQ(Send(IsVersion6() ? kOfEachSave + KLosses{kMembersByKind} : kOfEachSave), "");
}

// The writer has to bring the content of a mesh back before it can write it. The texture and the
// indices of materials are taken away first, so what is found after reading can only come from the
// writer's own work.
TEST_P(WholeScene, IsWrittenWholeWhileItsContentIsStoredAway)
{
    // Files have these only after the writer has connected them to the node.
    KNyxNode* node = mScene->FindNodeByName("layered");
    node->DisconnectAllSrcObject(KNyxTexture::ClassId);
    KNyxLayerElementMaterial* materials = node->GetMesh()->GetLayer(0)->GetMaterials();
    materials->SetReferenceMode(KNyxLayerElement::eDirect);
    // Emptied before the content is stored away. The two indices expected at the end can't be a
    // copy of what was stored.
    materials->GetIndexArray().Clear();
    TempFilePeripheral file;
    // Must be set before the content is unloaded, since the mesh goes there. The object has to
    // outlive the export below, which needs the content again.
    mScene->SetPeripheral(&file);
    // If nothing were unloaded, the rest would pass without testing what it is for.
    ASSERT_EQ(node->GetMesh()->ContentUnload(), 1);

    node = ThereAndBack()->FindNodeByName("layered");
    const KNyxProperty diffuse = node->GetMaterial(0)->FindProperty("DiffuseColor");
    // Version 6 moves textures from layers to the materials, so there the texture is found at the
    // diffuse property instead of at the node.
    EXPECT_EQ(
        IsVersion6() ? diffuse.GetSrcObjectCount<KNyxTexture>() : node->GetSrcObjectCount<KNyxTexture>(), 1);
    EXPECT_EQ(node->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray().GetCount(), 2);
}

TEST_P(WholeScene, StaysAsItIsWhenItIsWritten)
{
    // A mesh without a node may still get one.
    mScene->FindNodeByName("layered")->GetMesh()->TypedClone(mScene, KNyxObject::eCloneCopy)->SetName("bare");
    // Taken once, ahead of the loop, so that small changes which add up over several exports would
    // show as well.
    const KDescription before = Describe(*mScene);
    // The empty string leaves the choice of the version to the exporter. The other names are tried
    // with the forms of version 6 only, as the loop ends after the first round for the rest.
    for (const char* version : {"", "NYX201000", "NYX200900", "NYX200611", "NYX200900v7"}) {
        mExportVersion = version;
        Export(mScene);
        EXPECT_EQ(FindSurprises(before, Describe(*mScene), {kKnowsItsFile}), "") << version;
        if (!IsVersion6())
            break;
    }
}

// Moves the nodes of one scene into another and then destroys where they came from. The result
// must equal that of the same steps within one manager, both in memory and after a way through a
// file.
TEST_P(WholeScene, LivesOnInTheSceneOfAnotherManager)
{
    // Takes child 0 again and again, because a node that is added elsewhere leaves its old parent
    // and the next one moves up. With the same manager only the emptied scene is destroyed. With
    // another one the whole manager goes, so whatever the nodes need must have moved along with
    // them.
    auto merge = [&](KNyxSdkManager& manager) {
        KNyxScene* scene = KNyxScene::Create(mManager, "merged");
        KNyxScene* part = MakeWholeScene(manager, mFolder / ".");
        while (KNyxNode* node = part->GetRootNode()->GetChild(0))
            scene->GetRootNode()->AddChild(node);
        &manager == mManager ? part->Destroy() : manager.Destroy();
        return scene;
    };
    // Serves as the measure: whatever the move itself changes is in both descriptions and cancels
    // out.
    KNyxScene* expected = merge(*mManager);
    KNyxScene* merged = merge(*KNyxSdkManager::Create());
    const KLosses losses = {{"bindings are numbered", "(BindingTable root|BindingOperator sum)"},
                            {"nobody owns the thumbnail of a clip", "^AnimStack walk \\| thumbnail"}};
    EXPECT_EQ(FindSurprises(Describe(*expected), Describe(*merged), losses), "");
    EXPECT_TRUE(merged->FindNodeByName("layered")->GetMesh() && merged->GetSrcObject<KNyxTexture>());
    KDescription inFiles[2];
    // First the expected scene, then the merged one. ThereAndBack writes mScene, which is why it
    // is set here.
    for (int i : {0, 1}) {
        mScene = i ? merged : expected;
        inFiles[i] = Describe(*ThereAndBack());
    }
    EXPECT_EQ(FindSurprises(inFiles[0], inFiles[1], losses), "");
}

// Writes the scene with its media inside, deletes the original files and reads it again. The
// second round has to embed what the first import unpacked, so it fails if the media are not
// usable after reading.
TEST_P(WholeScene, CarriesItsMediaFromFileToFile)
{
    if (IsVersion6() && IsText())
        return; // holds none
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    // Gives the first line of the file that the property refers to, or an empty string if it can't
    // be opened. Backslashes become slashes, so that the path opens on other platforms than
    // Windows too.
    auto readFile = [&](const KNyxProperty& url) {
        KString path;
        mManager->GetXRefManager().GetResolvedUrl(url, 0, path);
        path.ReplaceAll('\\', '/');
        std::string text;
        std::getline(std::ifstream(path.Buffer()), text);
        return text;
    };
    for (const char* name : {"first", "second"}) {
        SCOPED_TRACE(name);
        // Nothing but the file is handed on.
        std::filesystem::create_directory(mFolder / name);
        mPath = mFolder / name + "/scene.nyx";
        Export(mScene);
        // Removes the media that MakeWholeScene made and, in the second round, the folder "first".
        // Only the folder just written to remains.
        for (const auto& entry : std::filesystem::directory_iterator(mFolder / ".")) {
            if (entry.path().filename() != name)
                std::filesystem::remove_all(entry);
        }
        mScene = Import();
        ASSERT_TRUE(mIsRead) << mError;
        const auto* wood = mScene->GetTexture("wood");
        EXPECT_EQ(readFile(wood->GetSrcObject<KNyxVideo>()->Path), "the bytes of wood.png");
        EXPECT_EQ(readFile(mScene->GetMaterial("custom")->FindProperty("ramp")),
                  IsVersion6() ? "" : "the bytes of ramp.txt");
        // In text files videos hold no pictures of their own.
        EXPECT_TRUE(IsText() || FileExist(wood->GetFileName())) << wood->GetFileName();
    }
}

// Adds to the scene what its parts leave out because files can't hold it. As losses that don't
// occur are reported, this test also tells when a file begins to keep one of them.
TEST_P(WholeScene, LosesOnlyWhatFilesHaveNoPlaceFor)
{
    KNyxNode* node = mScene->FindNodeByName("walker");
    KNyxProperty size = KNyxProperty::Create(node, "size", DTDouble, "Size");
    size.SetLimits(1, 2);
    size.ModifyFlag(eFlagUIHidden, true);
    KNyxProperty::Create(node, "kind", DTEnum).AddEnumValue("tall");
    // 0.1 has no exact value as a float, so the rounding shows. A distance of 0.5 would come back
    // unchanged and the loss would not be found.
    KNyxProperty::Create(node, "reach", DTDistance).Set(nyxDistance(0.1, "m"));
    // The last argument asks for a new curve, which gets no keys here. Version 7 drops such a
    // curve.
    node->LclScaling.GetCurve<KNyxAnimCurveKFCurve>(mScene->GetSrcObject<KNyxAnimLayer>(), "X", true);
    mScene->GetRootNode()->LclTranslation.Set({1, 2, 3});
    KNyxMesh* mesh = mScene->FindNodeByName("face")->GetMesh();
    mesh->SetMeshSmoothness(KNyxMesh::MeshSmoothness(2));
    mScene->GetSrcObject<KNyxSubdiv>()->InitSubdivLevel(1, {}, KNyxSubdiv::TessPattern(3));
    mScene->GetSrcObject<KNyxSubdiv>()->SetBaseMesh(mesh);
    KLosses losses = {
        {"labels", "property size \\| label"},
        {"flags for the screen", "property size \\| flags"},
        {"limits, but for animatable properties of the user", "property size \\| limits"},
        {"items, but for properties of the user", "property kind \\| items"},
        {"distances are floats", "property reach"},
        {"the root node has no record", "^Node RootNode \\| property Lcl Translation"},
    };
    // Version 6 takes none of the losses of the other branch. Instead the mesh becomes one more
    // attribute of the subdivision's node.
    if (IsVersion6()) {
        mScene->GetSrcObject<KNyxSubdiv>()->GetNode()->AddNodeAttribute(mesh);
    } else {
        losses.push_back({"curves without keys", "AnimCurveKFCurve .*walker.Lcl Scaling.* => none"});
        losses.push_back({"the smoothness of meshes", "smoothness"});
        losses.push_back({"the levels of subdivisions", "^Subdiv .* levels"});
    }
    if (IsText()) {
        // The value looks like an escape itself, so reading turns it into something else than what
        // was set.
        KNyxProperty::Create(node, "markup", DTString).Set(KString("&quot;"));
        losses.push_back({"texts can't hold their own escapes", "property markup"});
    }
    EXPECT_EQ(Send(GetLossesOfFirstSave() + losses), "");
}

using WholeSceneIn6 = WholeScene;
// The alias is the same class under another suite name. That lets the tests of this suite run with
// the forms of version 6 only, while tests named WholeScene still run with all six.
INSTANTIATE_TEST_SUITE_P(Forms, WholeSceneIn6, testing::ValuesIn(kNyx6Formats));

// Exports a library instead of a scene, so the writer and the reader have to manage without a
// scene's root node and settings. The scene from the constructor is not used.
TEST_P(WholeScene, IsNotNeededForCharactersAndTheirPoses)
{
    auto* heroes = KNyxLibrary::Create(mManager, "heroes");
    auto* hero = KNyxCharacter::Create(heroes, "hero");
    auto* plug = KNyxControlSetPlug::Create(heroes, "controls");
    hero->GetControlSet().SetType(KNyxControlSet::eFkIk);
    // The type must be set first, as the plug takes over the state of the control set. The type
    // expected at the end comes back by way of this plug.
    hero->GetControlSet().ToPlug(plug);
    hero->SetInput(eCharacterInputControlSet, plug);
    auto* crouch = KNyxCharacterPose::Create(heroes, "crouch");
    // The node is made in the document of the pose's own root node, not in the library, so that it
    // belongs to the pose.
    crouch->GetRootNode()->AddChild(KNyxNode::Create(crouch->GetRootNode()->GetDocument(), "hips"));
    Export(heroes);

    auto* read = KNyxLibrary::Create(mManager, "");
    const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
    ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(read));
    // Stops here if one of them is missing, since the lines below use both pointers.
    ASSERT_TRUE(read->GetSrcObject<KNyxCharacter>() && read->GetSrcObject<KNyxCharacterPose>());
    EXPECT_EQ(read->GetSrcObject<KNyxCharacter>()->GetControlSet().GetType(), KNyxControlSet::eFkIk);
    EXPECT_EQ(read->GetSrcObject<KNyxCharacterPose>()->GetRootNode()->GetChildCount(), 1);
}

TEST_P(WholeSceneIn6, ComesFromVersion7AndGoesBackWithTheSameMotion)
{
    // Adding 3 to a form of version 6 gives its counterpart in version 7, and exchange hands back
    // the old value. The constructor has already run with version 6, so the nulls and names are in
    // the scene.
    const int older = std::exchange(mFormat, mFormat + 3);
    mScene = ThereAndBack();
    // Taken after the first way through version 7, so the losses of that version are already in it
    // and need not be listed.
    const KDescription before = Describe(*mScene);
    // The list is filled before the first round, so setting mFormat inside the loop does not
    // change it: first version 6, then version 7 again.
    for (int format : {older, mFormat}) {
        mFormat = format;
        mScene = ThereAndBack();
    }
    KLosses ofWayBack = {
        kMembersByKind,
        {"a take holds one layer of a stack", "<AnimLayer limp>.* => none"},
        {"the root of the scene inside has become a bare node",
         "Node RootNode #1|^Node  \\| |^Null  |<Null (>| in <Node >)"},
    };
    if (IsText())
        ofWayBack.push_back(kOfText);
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), kOfEachSave + kOfVersion6 + ofWayBack), "");
}

using WholeSceneOnce = WholeScene;
// One form is enough, as the tests of this suite write no files.
INSTANTIATE_TEST_SUITE_P(Binary, WholeSceneOnce, testing::Values(3));

TEST_P(WholeSceneOnce, HoldsEveryKindOfObject)
{
    for (const KObjectKind& kind : GetObjectKinds()) {
        // Kinds whose scenePass is 0 count as present from the start. The rest need an object in
        // the scene, so a new kind fails here until a part of the scene has one.
        bool isThere = kind.scenePass == 0;
        mScene->ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
            isThere = isThere || object.Is(mManager->FindClass(kind.className));
        });
        EXPECT_TRUE(isThere) << kind.className;
    }
}

// Tests the comparison itself: if the description missed a change, the other tests would pass
// without noticing a loss.
TEST_P(WholeSceneOnce, ShowsEachChangeInItsDescription)
{
    KNyxNode* arm = mScene->FindNodeByName("arm");
    KNyxProperty number = mScene->GetGenericNode("values")->FindProperty("double");
    KNyxMesh* mesh = mScene->FindNodeByName("layered")->GetMesh();
    auto* curve = mScene->GetSrcObject<KNyxAnimCurveKFCurve>();
    // Pairs a text that must appear with the change that causes it. The first two show both marks:
    // the next double after 0.1, about 1.4e-17 away, gives ~>, while 0.10001 gives =>.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"double | value: \"Number\" 0.1  ~> ", [&] { number.Set(std::nextafter(0.1, 1)); }},
        {"  => \"Number\" 0.10001", [&] { number.Set(0.10001); }},
        {"double | flags", [&] { number.ModifyFlag(eFlagAnimatable, false); }},
        {"double | limits", [&] { number.SetMaxLimit(3); }},
        {"Node arm | order of sources",
         [&] {
             // Disconnecting and connecting again puts the first child behind the other sources.
             // Nothing but the order changes.
             KNyxNode* first = arm->GetChild(0);
             arm->DisconnectSrcObject(first);
             arm->ConnectSrcObject(first);
         }},
        {"Node arm | property Show | source <Mesh layered>: none", [&] { arm->Show.ConnectSrcObject(mesh); }},
        {"Mesh layered | points", [&] { mesh->GetControlPoints()[4][2] = 9; }},
        {"element 6 | indices", [&] { mesh->GetLayer(0)->GetUVs()->GetIndexArray().SetAt(6, 1); }},
        {"| keys", [&] { curve->KeySetRightDerivative(2, 7); }},
        {"Pose bound | type: \"BindPose\" => none", [&] { mScene->GetPose(0)->Destroy(); }},
    };
    KDescription before = Describe(*mScene);
    // Nothing has changed, so the listed loss did not occur and is reported. This keeps outdated
    // entries from staying in the lists.
    EXPECT_EQ(FindSurprises(before, before, {{"a loss", "nothing"}}), "No longer so: a loss\n");
    for (const auto& [expected, change] : changes) {
        change();
        KDescription after = Describe(*mScene);
        const std::string surprises = FindSurprises(before, after);
        EXPECT_NE(surprises.find(expected), surprises.npos) << expected << " is not in\n" << surprises;
        // The changes stay in the scene, so the next comparison has to start from here to show its
        // own change alone.
        before = std::move(after);
    }
}

// Works without a ready scene: its tests build one and pass it through Name. The same must be done
// to what is read, or the descriptions could not be matched.
class WholeSceneIn5 : public Nyx7Test
{
protected:
    /// Every node comes back with an attribute. Attributes, deformers and plugs lose their names, by which
    /// the description knows them.
    static KNyxScene* Name(KNyxScene* scene)
    {
        scene->SetInitialName("whole");
        // Begins with node 1 and ends at the first index without a node.
        for (int i = 1; KNyxNode* node = scene->GetNode(i); ++i) {
            if (!node->GetNodeAttribute())
                node->SetNodeAttribute(KNyxNull::Create(scene, ""));
            // Overwrites names that are there. An attribute shared by several nodes ends up with
            // the name of the last one, so this relies on the same order of nodes before and
            // after.
            node->GetNodeAttribute()->SetInitialName(node->GetName());
        }
        // Relies on each cluster having a link, whose name it takes.
        for (int i = 0; auto* cluster = scene->GetSrcObject<KNyxCluster>(i); ++i)
            cluster->SetInitialName(cluster->GetLink()->GetName());
        scene->GetSrcObject<KNyxSkin>()->SetInitialName("skin");
        // The two plugs are told apart by their order alone, and both must exist.
        scene->GetControlSetPlug(0)->SetInitialName("controls");
        scene->GetControlSetPlug(1)->SetInitialName("other controls");
        return scene;
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, WholeSceneIn5, testing::Values(kNyx5Formats[0], kNyx5Formats[1]));

// Sends the same scene through a block in memory, first with the mark and then without. The result
// goes into a variable of its own, so the second round doesn't start from the losses of the first.
TEST_P(WholeSceneIn5, ComesBackWithAndWithoutTheMark)
{
    mScene = Name(MakeWholeScene(*mManager, mFolder / "."));
    for (bool isMarked : {true, false}) {
        const KDescription before = Describe(*mScene);
        KNyxScene* scene = Name(ThroughBlock(isMarked));
        // Writing must leave the scene untouched. Here not even the URL of the document may
        // change, unlike after an export to a file.
        EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
        KLosses losses = kOfVersion5;
        if (isMarked)
            losses.push_back(kWithTheMark);
        if (IsText())
            losses.push_back(kOfText);
        EXPECT_EQ(FindSurprises(before, Describe(*scene), losses), "") << isMarked;
    }
}

TEST_P(WholeSceneIn5, IsAsWholeForTheOldestPrograms)
{
    mScene = Name(MakeWholeScene(*mManager, mFolder / "."));
    // Describes what is left after the usual version 5 file, so the list below needs only what the
    // older version loses beyond that. mScene is not replaced, and both files are written from the
    // same scene.
    const KDescription forOthers = Describe(*Name(ThereAndBack()));
    mExportVersion = "NYX53_QZ55";
    const KLosses losses = {{"pivots are baked, without limits that they turn", "^Node arm \\| property"}};
    EXPECT_EQ(FindSurprises(forOthers, Describe(*Name(ThereAndBack())), losses), "");
}
