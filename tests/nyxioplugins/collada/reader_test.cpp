/*
 * Builds COLLADA documents as text, reads them through the manager's importer and checks the
 * scene, the notification and the message that come out. A text is either the puppet file with a
 * piece replaced or a small document put together by the string helpers. Read writes it to the
 * temporary folder, makes a new notification and a new scene, and calls Import, which keeps the
 * error and the message. Later questions about nodes and details go to this shared state, so a
 * test must ask them before it reads again. The expected numbers follow from those in the text, so
 * a change to one needs a change to the other.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/nyxioplugins/collada/placement.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "tests/nyxioplugins/collada/scene_test.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <gmock/gmock.h>

#include <fstream>
#include <regex>
#include <sstream>

using namespace nyxsdk_cm_infra;
using std::string;
using testing::HasSubstr;

namespace
{

// The path is relative, so the file is found only where the working folder is the one that holds
// tests/.
constexpr const char* kPuppet = "tests/nyxioplugins/collada/puppet.dae";

KTime Seconds(int seconds) { return seconds * KTime::kTicksPerSecond; }

// Replaces the first place where the text occurs and leaves later ones alone. A text that does not
// occur makes find return npos, and replace then throws, so a case whose piece has gone from the
// puppet fails instead of reading an unchanged file. Without arguments, an empty text is found at
// 0 and replaced by nothing.
string Puppet(const string& from = "", const string& to = "")
{
    std::stringstream stream;
    stream << std::ifstream(kPuppet).rdbuf();
    string text = stream.str();
    return text.replace(text.find(from), from.size(), to);
}

// The count is that of elements, not of numbers: three points have nine numbers, a count of 3 and
// a stride of 3. The id goes between the quotes as it is, which lets a caller add attributes by
// closing the quote itself, as in "a0' name='a0".
string Source(const string& id, const string& numbers, size_t count, int stride = 1)
{
    return "<source id='" + id + "'><float_array>" + numbers +
           "</float_array><technique_common><accessor count='" + std::to_string(count) + "' stride='" +
           std::to_string(stride) + "'/></technique_common></source>";
}

// Whatever the nodes are, the document has a camera 'c' and a light 'l' that they can instance,
// and its asset is empty, so that unit and axes are the reader's defaults. Libraries stand after
// the scene that refers to them, so the reader must resolve references forwards.
string File(const string& nodes, const string& libraries = "")
{
    return "<COLLADA version='1.4.1'><asset/><library_visual_scenes><visual_scene id='s'>" + nodes +
           "</visual_scene></library_visual_scenes>" + libraries +
           "<library_cameras><camera id='c'><optics><technique_common/></optics></camera></library_cameras>"
           "<library_lights><light "
           "id='l'><technique_common><spot/></technique_common></light></library_lights>"
           "<scene><instance_visual_scene url='#s'/></scene></COLLADA>";
}

// The mesh always hangs below node 'n', which is the name that tests look for.
string MeshFile(const string& content)
{
    return File("<node id='n'><instance_geometry url='#g'/></node>",
                "<library_geometries><geometry id='g'><mesh>" + content +
                    "</mesh></geometry></library_geometries>");
}

/// One channel with keys at 0, 1, 2 and so on seconds.
string Animation(const string& target, const string& values, int keys = 2, int stride = 1,
                 const string& more = "", const string& moreInputs = "")
{
    // Two keys give "0 1 ". The values must hold as many numbers as keys times stride, unless a
    // mismatch is what the test is about.
    string times;
    for (int i = 0; i < keys; ++i)
        times += std::to_string(i) + " ";
    // The additional text stands before the sampler, so it may hold sources for it as well as
    // whole samplers and channels. Additional inputs come after the usual ones: a second INPUT is
    // expected to win over the times made here.
    return "<library_animations><animation>" + Source("t", times, size_t(keys)) +
           Source("v", values, size_t(keys), stride) + more +
           "<sampler id='a'><input semantic='INPUT' source='#t'/><input semantic='OUTPUT' source='#v'/>" +
           moreInputs + "</sampler><channel source='#a' target='" + target +
           "'/></animation></library_animations>";
}

/// The numbers of the element's value at each corner.
template <class Value>
string Corners(const KNyxLayerElementTemplate<Value>* element, int numbers)
{
    // With an index array there is one text for each index, so shared values appear as often as
    // they are used. Without one, the direct array is written as it is.
    std::ostringstream text;
    const bool isIndexed = element->UsesIndexArray();
    for (int i = 0;
         i < (isIndexed ? element->GetIndexArray().GetCount() : element->GetDirectArray().GetCount()); ++i) {
        const Value value =
            element->GetDirectArray().GetAt(isIndexed ? element->GetIndexArray().GetAt(i) : i);
        // Reads the first numbers of the value as plain doubles, so a colour can be asked for 4
        // and a normal for 3. Adding 0.0 turns a negative zero into zero, which would otherwise be
        // written as "-0". Commas part the numbers and blanks the corners, as in "1,2 3,4".
        for (int j = 0; j < numbers; ++j)
            text << (j ? "," : i ? " " : "") << reinterpret_cast<const double*>(&value)[j] + 0.0;
    }
    return text.str();
}

/// What the notification says as the message does.
string WithoutKinds(const string& details)
{
    // Also drops a line break that another one follows, because Details adds a break to texts that
    // may end in one already: "a\n\nb\n" becomes "a\nb\n".
    return std::regex_replace(details, std::regex("Warning: |ERROR: |\n(?=\n)"), "");
}

// Holds what the latest import left behind. Read points mScene to a new scene without destroying
// the one before, so a test that still needs the old scene, or wants it gone, must keep its own
// pointer.
class ColladaReader : public ManagerTest
{
protected:
    // Adds the file to the given scene, which may hold nodes already. The format is detected from
    // the file, so the same method reads COLLADA and native files. Error and message are kept for
    // failed imports too, since tests compare them with the details.
    bool Import(const string& fileName, KNyxScene* scene)
    {
        // The owner destroys the importer on return, so its texts have to be copied into strings
        // before that.
        KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(mManager, "");
        int format = -1;
        mManager->GetIOPluginRegistry()->DetectFileFormat(fileName.c_str(), format);
        importer->SetFileFormat(format);
        // A file that can't be initialized is never imported, and the scene then has to stay as it
        // was.
        const bool isRead = importer->Initialize(fileName.c_str()) && importer->Import(scene);
        mError = importer->GetLastErrorString();
        KString message;
        importer->GetMessage(message);
        mMessage = message.View();
        return isRead;
    }
    /// Into a new scene.
    bool Read(const string& text)
    {
        // A new notification for each read, or Details would still list what earlier documents of
        // the same test caused.
        KNyxUserNotification::Destroy(mManager);
        KNyxUserNotification::Create(mManager, "", "");
        // The temporary stream closes at the end of this statement, so the whole text is on disk
        // before the importer opens the file.
        std::ofstream(mFolder / "in.dae") << text;
        mScene = KNyxScene::Create(mManager, "");
        return Import(mFolder / "in.dae", mScene);
    }
    // Gives one line for each detail, in the order in which they were added, or nothing where the
    // notification has no such entry. It needs a notification to exist, which Read takes care of.
    string Details(int id = KNyxUserNotification::eReadWriteFile)
    {
        string text;
        const AccumulatorEntry* entry = mManager->GetUserNotification()->GetEntry(id);
        for (int i = 0; entry && i < entry->GetDetailsCount(); ++i)
            text += string(entry->GetDetail(i)->Buffer()) + "\n";
        return text;
    }
    // Looks in the latest scene, so after a second read the same name gives another node.
    KNyxNode* Node(const char* name) { return mScene->FindNodeByName(name); }
    // Counts over the whole manager and not over one scene. This also finds objects that were made
    // but never connected to a scene, which destroying the scene would leave behind.
    int CountObjects()
    {
        return KNyxGetManagerSrcCount<KNyxNode>(mManager) + KNyxGetManagerSrcCount<KNyxTexture>(mManager) +
               KNyxGetManagerSrcCount<KNyxCluster>(mManager) +
               KNyxGetManagerSrcCount<KNyxSurfaceMaterial>(mManager);
    }

    // Files stay here until the test ends. Pictures written for one read can therefore be found by
    // the next ones, so the order of reads within a test matters.
    KTemporaryFolder mFolder;
    KNyxScene* mScene = nullptr;
    string mError, mMessage;
};

} // namespace

TEST(ColladaValues, ReadNumbersWhateverTheirForm)
{
    // A word without a number counts as 0 and still takes its place, so the ones behind it don't
    // move up. Letters after a number are ignored, and of several points the last one counts:
    // 1.2.3 gives 12.3. What no double can hold ends at 1e300, but 0e999 stays 0.
    KColladaValues numbers(
        " .5 5.\r\n-2.5e-1 1E+3 +1.5 abc 1.5abc 1.2.3 5500000.01 1e999 0e999 123456789012345678901234 ");
    EXPECT_EQ(numbers.CountWords(), 12u);
    // Those of a house on a map need all digits.
    for (double expected :
         {.5, 5., -.25, 1e3, 1.5, 0., 1.5, 12.3, 5500000.01, 1e300, 0., 123456789012345678901234.})
        EXPECT_DOUBLE_EQ(numbers.NextNumber(), expected);
    // The blank after the last number must not look like another word.
    EXPECT_TRUE(numbers.AtEnd());

    // Integers are read by other rules: points are dropped, so 1.5 gives 15, a minus inside counts
    // for the whole, so 1-2 gives -12, and a word without digits is skipped instead of read as 0.
    // This is how Weight2 gives 2. The last number is 2^32 + 1, which would wrap to 1 but stops at
    // INT_MAX.
    KColladaValues integers("12\r\n1.5 1-2 abc 5 Weight2 4294967297 \r\n");
    for (int expected : {12, 15, -12, 5, 2, INT_MAX})
        EXPECT_EQ(integers.NextInt(), expected);
    EXPECT_TRUE(integers.AtEnd());
}

TEST_F(ColladaReader, ReadsSettingsCamerasAndLights)
{
    ASSERT_TRUE(Read(Puppet())) << Details();
    // The whole text is compared, so this also shows that the puppet causes no other detail and in
    // which order these come.
    EXPECT_EQ(Details(), "Warning: Unable to locate texture file \"C:/old maps/a.png\".\n"
                         "Warning: Unable to locate texture file \"/maps/b.png\".\n"
                         "Warning: Camera top will not be imported.\n"
                         "Warning: Visual scene backstage is not in <scene> and will not be imported.\n"
                         "ERROR: could not add shape lost to mesh body;\nError code is Geometry not found\n"
                         "Warning: joint tail not found in pose rig\n");
    // The tail comes last because no node of the file has this name: the skin names it as a joint,
    // and the reader makes a node for it.
    EXPECT_EQ(SourceNames(*mScene->GetRootNode()), "body decoy hip_bone statue eye lights tail");
    EXPECT_EQ(mScene->GetSceneInfo()->mAuthor + mScene->GetSceneInfo()->mTitle, "AnnPuppet");
    EXPECT_EQ(mScene->GetGlobalSettings().GetAxisSystem(), KNyxAxisSystem::ZarnZUp);
    // Scale factors count centimetres, so this is a unit of half a metre.
    EXPECT_EQ(mScene->GetGlobalSettings().UnitScaleFactor.Get(), 50);
    EXPECT_EQ(mScene->GetGlobalLightSettings().GetAmbientColor(), KNyxColor(0.5, 1, 0, 1));
    EXPECT_EQ(mScene->GetTakeInfo("Take 001")->mLocalTimeSpan.GetStop(), Seconds(2));

    KNyxCamera* camera = Node("eye")->GetCamera();
    // Three values are packed into one vector, so that a failure prints all of them together.
    EXPECT_EQ(
        KNyxVector4(camera->FieldOfViewX.Get(), camera->FieldOfViewY.Get(), camera->FocusDistance.Get()),
        KNyxVector4(50, 30, 10));
    EXPECT_EQ(camera->GetApertureWidth(), 1.41732);
    // The focal length is derived from the horizontal angle, and turning it back into an angle
    // must give the 50 degrees again.
    EXPECT_NEAR(camera->ComputeFieldOfView(camera->FocalLength.Get()), 50, 1e-6);
    EXPECT_TRUE(std::isfinite(camera->AspectHeight.Get()));
    EXPECT_EQ(camera->FieldOfViewY.GetKFCurve()->Evaluate(Seconds(2)), 90);

    ASSERT_EQ(Node("lights")->GetChildCount(), 2);
    for (int i : {0, 1}) {
        KNyxLight* light = Node("lights")->GetChild(i)->GetLight();
        EXPECT_EQ(KNyxVector4(light->Color.Get()[0], light->ConeAngle.Get(), light->Intensity.Get()),
                  KNyxVector4(2, 20, 150));
        EXPECT_EQ(light->Intensity.GetKFCurve()->Evaluate(Seconds(1)), 50);
        // The animation drives one component of the colour. The others keep a curve without keys,
        // so their constant value stays in force.
        EXPECT_EQ(light->Color.GetKFCurveNode()->Get(0)->FCurveGet()->KeyGetCount(), 0);
        EXPECT_EQ(light->Color.GetKFCurveNode()->Get(1)->FCurveGet()->KeyGetCount(), 2);
    }
}

TEST_F(ColladaReader, LeavesACameraItsFocalLengthWhereTheAngleIsNone)
{
    // A focal length is the aperture divided by the tangent of half the angle. This is 0 for an
    // angle of 0 and also for 360, where half the angle is 180 degrees, so neither gives a usable
    // length and the one of a new camera has to stay.
    const double usual = KNyxCamera::Create(mManager, "")->FocalLength.Get();
    for (const char* angle : {"0", "360"}) {
        ASSERT_TRUE(Read(Puppet("<xfov>50<", string("<xfov>") + angle + "<")));
        EXPECT_EQ(Node("eye")->GetCamera()->FocalLength.Get(), usual) << angle;
    }
}

TEST_F(ColladaReader, LeavesWhatASceneHoldsAsItIs)
{
    mScene = KNyxScene::Create(mManager, "");
    KNyxNode* arm = KNyxNode::Create(mScene, "Arm.L");
    mScene->GetRootNode()->AddChild(arm);
    // At a scale factor of 1 this is 100 centimetres, which the places expected below are derived
    // from.
    arm->LclTranslation.Set({0, 100, 0});
    for (const char* name : {"Take 001", "wave"}) {
        mScene->CreateTake(name);
        KNyxTakeInfo take;
        take.mName = name;
        take.mLocalTimeSpan = {0, Seconds(5)};
        mScene->SetTakeInfo(take);
    }
    mScene->SetCurrentTake("wave");
    mScene->GetGlobalTimeSettings().SetTimeMode(KTime::eFrames24);
    mScene->GetGlobalTimeSettings().SetTimelineDefautTimeSpan({0, Seconds(8)});
    mScene->GetSceneInfo()->mTitle = "Level";

    // The first file is not even well formed. The second can be parsed, but its scene doesn't
    // exist, so the reader finds out later, when it may already have begun to work on the scene.
    std::ofstream(mFolder / "damaged.dae") << "<COLLADA";
    std::ofstream(mFolder / "unknown scene.dae")
        << std::regex_replace(File("<node id='Arm.L'/>"), std::regex("<instance_visual_scene url='[^']*'"),
                              "<instance_visual_scene url='#none'");
    // A failed import must not have switched the take, the unit or the place of what was there.
    // Converting the scene before the file is known to be good would break this.
    for (const char* file : {"damaged.dae", "unknown scene.dae"}) {
        EXPECT_FALSE(Import(mFolder / file, mScene));
        EXPECT_STREQ(mScene->GetCurrentTakeName(), "wave");
        EXPECT_LT(arm->GetGlobalFromDefaultTake().GetT().Distance({0, 100, 0}), 1e-9) << file;
        EXPECT_EQ(mScene->GetGlobalSettings().GetSystemUnit().GetScaleFactor(), 1);
    }

    // One metre above the ground, in the axes and the unit of each file. Only the second one moves.
    std::ofstream(mFolder / "still.dae") << File("<node id='Arm.L'/>");
    // The scene takes over the axes and the unit of each file, and its nodes are converted. The
    // still file has the default metre, so 100 centimetres become 1 along Y. The puppet has half
    // metres with Z up, so they become 2 along Z, and the third import turns them back. The puppet
    // brings an animation and makes its take current; a file without one leaves the current take
    // alone.
    for (const auto& [file, place, current] :
         {std::tuple(mFolder / "still.dae", KNyxVector4(0, 1, 0), "wave"),
          {string(kPuppet), KNyxVector4(0, 0, 2), "Take 001"},
          {mFolder / "still.dae", KNyxVector4(0, 1, 0), "Take 001"}}) {
        ASSERT_TRUE(Import(file, mScene)) << mError;
        EXPECT_STREQ(arm->GetName(), "Arm.L");
        EXPECT_LT(arm->GetGlobalFromDefaultTake().GetT().Distance(place), 1e-9) << file;
        EXPECT_STREQ(mScene->GetCurrentTakeName(), current);
        // The puppet's animation ends after 2 seconds, but a take that exists already keeps its
        // own span.
        EXPECT_EQ(mScene->GetTakeInfo("Take 001")->mLocalTimeSpan, KTimeSpan(0, Seconds(5)));
        KTimeSpan timeline;
        mScene->GetGlobalTimeSettings().GetTimelineDefautTimeSpan(timeline);
        EXPECT_EQ(timeline, KTimeSpan(0, Seconds(8)));
        EXPECT_EQ(mScene->GetGlobalTimeSettings().GetTimeMode(), KTime::eFrames24);
        EXPECT_EQ(mScene->GetSceneInfo()->mTitle, "Level");
    }
}

TEST_F(ColladaReader, GivesEachInstanceItsOwnMaterialsWithTheirTextures)
{
    ASSERT_TRUE(Read(Puppet()));
    KNyxNode *body = Node("body"), *statue = Node("statue");
    // Both nodes instance the same geometry. Since the bindings differ, each has a mesh of its
    // own: the second polygon uses material 1 on the body and material 0 on the statue.
    ASSERT_EQ(body->GetMaterialCount(), 2);
    ASSERT_EQ(statue->GetMaterialCount(), 1);
    EXPECT_EQ(body->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray().GetAt(1), 1);
    EXPECT_EQ(statue->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray().GetAt(1), 0);
    // Counts can't be negative, so a sum of 0 means that both are 0: the statue has neither the
    // skin nor the shape of the body.
    EXPECT_EQ(statue->GetMesh()->GetDeformerCount() + statue->GetMesh()->GetShapeCount(), 0);
    // The two nodes have three materials in all, but the scene holds two, so one is shared and not
    // copied.
    EXPECT_EQ(mScene->GetMaterialCount(), 2);
    EXPECT_EQ(mScene->GetTextureCount(), 4);

    auto* skin = KNyxCast<KNyxSurfacePhong>(body->GetMaterial(0));
    EXPECT_EQ(KNyxVector4(skin->GetSpecularColor().Get()), KNyxVector4(0.5, 0.25, 0));
    EXPECT_EQ(KNyxVector4(skin->GetTransparentColor().Get()), KNyxVector4(1, 1, 1));
    // The file says A_ONE with an alpha of 0.5 and a transparency of 0.5. Opacity is their
    // product, 0.25, and the factor is what is missing from 1. The colour above is white, so the
    // factor alone decides.
    EXPECT_EQ(skin->GetTransparencyFactor().Get(), 0.75);
    EXPECT_EQ(skin->GetReflectionFactor().Get(), 0);
    auto* texture = skin->GetDiffuseColor().GetSrcObject<KNyxTexture>();
    EXPECT_EQ(texture->GetFileName(), "C:\\old maps\\a.png");
    EXPECT_EQ(texture->GetWrapModeU(), KNyxTexture::eClamp);
    EXPECT_EQ(texture->UVSet.Get(), "UVSet0");
    EXPECT_STREQ(body->GetMesh()->GetLayer(0)->GetUVs()->GetName(), "UVSet0");

    auto* cloth = KNyxCast<KNyxSurfacePhong>(statue->GetMaterial(0));
    ASSERT_TRUE(cloth);
    EXPECT_EQ(cloth->GetShadingModel().Get(), "blinn");
    EXPECT_EQ(KNyxVector4(cloth->GetDiffuseColor().Get()), KNyxVector4(1, 0, 0));
    EXPECT_EQ(KNyxVector4(cloth->GetSpecularColor().Get()), KNyxVector4(0, 0, 0)); // not given
    EXPECT_EQ(cloth->GetReflectionFactor().Get(), 0);
    // A property with more than one texture gets a layered texture that holds them in the order of
    // the file.
    auto* layers = cloth->FindProperty("EmissiveColor").GetSrcObject<KNyxLayeredTexture>();
    EXPECT_EQ(layers->GetSrcObject<KNyxTexture>(1)->GetFileName(), "/maps/b.png");

    // Renaming the first ZARN takes away the clamping along U that the unchanged file has, while
    // the added standard element still clamps along V.
    string clamped = Puppet("</sampler2D>", "<wrap_t>CLAMP</wrap_t></sampler2D>");
    clamped.replace(clamped.find("ZARN"), 4, "OTHER");
    ASSERT_TRUE(Read(clamped));
    EXPECT_EQ(mScene->GetTexture("sampler")->GetWrapModeU(), KNyxTexture::eRepeat);
    EXPECT_EQ(mScene->GetTexture("sampler")->GetWrapModeV(), KNyxTexture::eClamp);

    // Materials share the textures of an effect, however these are told.
    ASSERT_TRUE(
        Read(Puppet("/><texture texture=\"rooted\"", "/></emission><emission><texture texture=\"rooted\"")));
    const KNyxProperty emission = mScene->GetMaterial("cloth")->FindProperty("EmissiveColor");
    // The one source is the layered texture, which counts as a texture itself. Two emission
    // elements with a texture each must give the same result as one element with both.
    ASSERT_EQ(emission.GetSrcObjectCount<KNyxTexture>(), 1);
    EXPECT_EQ(emission.GetSrcObject<KNyxTexture>()->GetSrcObjectCount<KNyxTexture>(), 2);

    // A picture that lies beside the document is found there, which gives the full name and the
    // relative one.
    std::ofstream(mFolder / "near.png") << "picture";
    ASSERT_TRUE(Read(Puppet("file:///maps/b.png", "./near.png")));
    EXPECT_EQ(mScene->GetTexture("rooted")->GetFileName(), (mFolder / "near.png").c_str());
    EXPECT_EQ(mScene->GetTexture("rooted")->GetRelativeFileName(), "near.png");

    // The folder named in the address doesn't exist here. The reader must decode %20 to a blank
    // and look for the end of the path, maps/wood grain.png, below the folder of the document.
    std::filesystem::create_directory(mFolder / "maps");
    std::ofstream(mFolder / "maps/wood grain.png") << "picture";
    ASSERT_TRUE(Read(Puppet("file:///maps/b.png", "file:///C:/elsewhere/maps/wood%20grain.png")));
    EXPECT_EQ(mScene->GetTexture("rooted")->GetFileName(), (mFolder / "maps/wood grain.png").c_str());
    // A file that is really called so must be found under the name as written, before or instead
    // of the decoded one.
    std::ofstream(mFolder / "oak%20floor.png") << "picture"; // downloads are called like that
    ASSERT_TRUE(Read(Puppet("file:///maps/b.png", "oak%20floor.png")));
    EXPECT_EQ(mScene->GetTexture("rooted")->GetFileName(), (mFolder / "oak%20floor.png").c_str());

    // The mesh still asks for symbol a, which no binding offers any more. This is told in another
    // entry of the notification, and the body still gets a material with the name of the symbol.
    ASSERT_TRUE(Read(Puppet("symbol=\"a\"", "symbol=\"z\"")));
    EXPECT_EQ(Details(7), "Material named z not found for node body\n");
    EXPECT_STREQ(Node("body")->GetMaterial(0)->GetName(), "a");
}

TEST_F(ColladaReader, AlphaTellsHowOpaqueSurfacesAre)
{
    // An empty mode leaves out the attribute, and an empty colour or amount leaves out the whole
    // element.
    struct Case
    {
        const char *version, *mode, *color, *amount;
        double opacity;
    };
    // With A_ONE, which is also the default of 1.4.1, opacity is alpha times amount: 0.25 times 1
    // gives 0.25. With RGB_ZERO and in version 1.4.0 the product is what shines through: 1 times
    // 0.25 leaves 0.75. A missing element counts as 1. A product of 0 without a mode is read as
    // opaque, but where the mode is written down it is believed.
    const Case cases[] = {
        {"1.4.1", "", "1 1 1 1", "1", 1},
        {"1.4.1", "", "0 0 0 1", "0.5", 0.5},
        {"1.4.1", "", "1 1 1 0.25", "1", 0.25},
        {"1.4.1", "", "1 1 1 1", "0", 1}, // nobody sends what can't be seen
        {"1.4.1", "opaque='A_ONE'", "1 1 1 1", "0", 0},
        {"1.4.1", "opaque='RGB_ZERO'", "1 1 1 1", "0.25", 0.75},
        {"1.4.0", "", "1 1 1 1", "0.25", 0.75},
        // Some files have only one of the two elements.
        {"1.4.1", "", "", "0.4", 0.4},
        {"1.4.1", "", "", "0", 1},
        {"1.4.1", "opaque='RGB_ZERO'", "0.75 0.75 0.75 1", "", 0.25},
        {"1.4.1", "", "1 1 1 0", "", 1},
    };
    for (const auto& [version, mode, color, amount, opacity] : cases) {
        string transparent;
        if (*color)
            transparent = string("<transparent ") + mode + "><color>" + color + "</color></transparent>";
        if (*amount)
            transparent += string("<transparency><float>") + amount + "</float></transparency>";
        string text = Puppet("<transparent opaque=\"A_ONE\"><color>0 0 0 0.5</color></transparent>"
                             "<transparency><float>0.5</float></transparency>",
                             transparent);
        text.replace(text.find("1.4.1"), 5, version);
        ASSERT_TRUE(Read(text));
        const auto* skin = KNyxCast<KNyxSurfacePhong>(Node("body")->GetMaterial(0));
        // Opacity is not stored. It is what colour times factor leaves of 1, so this holds however
        // the reader divides the product between the two.
        EXPECT_EQ(1 - skin->GetTransparentColor().Get()[0] * skin->GetTransparencyFactor().Get(), opacity)
            << version << transparent;
    }
    // Where a texture tells the transparency and no amount is given, the factor has to be 1, or it
    // would weaken the texture.
    ASSERT_TRUE(
        Read(Puppet("<color>0 0 0 0.5</color></transparent><transparency><float>0.5</float></transparency>",
                    "<texture texture='sampler'/></transparent>")));
    EXPECT_EQ(Node("body")->GetMaterial(0)->FindProperty("TransparencyFactor").Get<double>(), 1);
}

TEST_F(ColladaReader, FindsNamesMaterialsAndCoordinatesWhereOthersPutThem)
{
    // Makes a triangle with two sets of coordinates that are called after the geometry, such as a0
    // and a1. Its material symbol, paint, is also the id of a material.
    auto geometry = [](const string& id) {
        string mesh = Source("p", "0 0 0 1 0 0 0 1 0", 3, 3) +
                      "<vertices><input semantic='POSITION' source='#p'/></vertices>"
                      "<triangles material='paint'><input semantic='VERTEX'/>";
        string sources;
        for (const string set : {"0", "1"}) {
            // Closes the quote of the id early, so that the source gets a name as well.
            sources += Source(id + set + "' name='" + id + set, "0 0 1 0 0 1", 3, 2);
            mesh += "<input semantic='TEXCOORD' source='#" + id + set + "' set='" + set + "'/>";
        }
        return "<geometry id='" + id + "'><mesh>" + sources + mesh +
               "<p>0 1 2</p></triangles></mesh></geometry>";
    };
    // The effect calls its coordinates 'light', a word that no mesh knows. Only this binding
    // connects it with set 1 of the mesh.
    const string binding = "<bind_material><technique_common><instance_material symbol='paint' target='#lit'>"
                           "<bind_vertex_input semantic='light' input_semantic='TEXCOORD' input_set='1'/>"
                           "</instance_material></technique_common></bind_material>";
    string file = File(
        "<node name='first'><instance_geometry url='#a'>" + binding +
            "</instance_geometry></node><node id='second'><instance_geometry url='#b'>" + binding +
            "</instance_geometry></node><node id='third'><instance_geometry url='#b'/></node>",
        "<library_geometries>" + geometry("a") + geometry("b") +
            "</library_geometries><library_images><image id='i'><init_from>./i.png</init_from></image>"
            "</library_images><library_effects><effect id='e'><profile_COMMON><technique><phong><diffuse>"
            "<texture texture='i' texcoord='light'/></diffuse></phong></technique></profile_COMMON></effect>"
            "</library_effects><library_materials><material id='lit'><instance_effect url='#e'/></material>"
            "<material id='paint'><instance_effect url='#e'/></material></library_materials>");
    std::ofstream(mFolder / "i.png") << "picture";
    ASSERT_TRUE(Read(file));
    EXPECT_EQ(Details(), "");
    ASSERT_TRUE(Node("first") && Node("first")->GetMaterial(0));
    // A texture can name one set, but both meshes use the same material through set 1, which they
    // call a1 and b1. The texture takes the first name, and the set of the second mesh is renamed
    // to it, or the texture would find nothing there.
    EXPECT_EQ(mScene->GetTexture("i")->UVSet.Get(), "a1");
    EXPECT_STREQ(Node("second")->GetMesh()->GetLayer(1)->GetUVs()->GetName(), "a1");
    // This instance binds no materials, so the symbol of the triangles is itself taken for the id
    // of one.
    ASSERT_EQ(Node("third")->GetMaterialCount(), 1);
    EXPECT_STREQ(Node("third")->GetMaterial(0)->GetName(), "paint");

    // Sets without names are the same ones in both meshes, but here in another order.
    file = std::regex_replace(file, std::regex(" name='[ab][01]'"), "");
    // The last binding belongs to the second node, which now shows set 0 while the first one still
    // shows set 1.
    file.replace(file.rfind("input_set='1'"), 13, "input_set='0'");
    ASSERT_TRUE(Read(file));
    const KString& name = mScene->GetTexture("i")->UVSet.Get();
    // The name of the texture must be on the bound layer of each mesh and must be missing from the
    // other layer, or it would not be clear which of the two is shown.
    for (const auto& [node, layer] : {std::pair("first", 1), {"second", 0}}) {
        EXPECT_EQ(name, Node(node)->GetMesh()->GetLayer(layer)->GetUVs()->GetName()) << node;
        EXPECT_NE(name, Node(node)->GetMesh()->GetLayer(1 - layer)->GetUVs()->GetName()) << node;
    }
}

TEST_F(ColladaReader, TexturesShowTheSetsThatInstancesBind)
{
    const string points = Source("p", "0 0 0 1 0 0 0 1 0", 3, 3) + Source("u", "0 0 1 0 0 1", 3, 2) +
                          Source("v", "5 5 6 5 5 6", 3, 2);
    // Both effects use the same picture twice, through 'light' for the ambient colour and through
    // 'picture' for the diffuse one, so that the two can be bound to different sets.
    string libraries = "<library_images><image "
                       "id='i'><init_from>./i.png</init_from></image></library_images><library_effects>";
    for (const string effect : {"e", "f"})
        libraries +=
            "<effect id='" + effect +
            "'><profile_COMMON><technique><blinn><ambient><texture texture='i' texcoord='light'/>"
            "</ambient><diffuse><texture texture='i' texcoord='picture'/></diffuse></blinn></technique>"
            "</profile_COMMON></effect>";
    libraries +=
        "</library_effects><library_materials><material id='m'><instance_effect url='#e'/></material>"
        "<material id='n'><instance_effect url='#f'/></material></library_materials>"
        "<library_geometries>";
    // The first geometry has one set and the others have two. Each has one triangle for symbol a
    // and one for symbol b, so that a mesh can show two materials or the same one twice.
    for (const string geometry : {"one", "two", "three"}) {
        libraries +=
            "<geometry id='" + geometry + "'><mesh>" +
            std::regex_replace(points, std::regex("<source id='([uv])'"), "$& name='" + geometry + "-$1'") +
            "<vertices><input semantic='POSITION' source='#p'/></vertices>";
        for (const string symbol : {"a", "b"})
            libraries += "<triangles material='" + symbol +
                         "'><input semantic='VERTEX'/><input semantic='TEXCOORD' source='#u'/>" +
                         (geometry == "one" ? "" : "<input semantic='TEXCOORD' source='#v' set='1'/>") +
                         "<p>0 1 2</p></triangles>";
        libraries += "</mesh></geometry>";
    }
    libraries += "</library_geometries>";

    // For each mesh its count of sets and, for each triangle, the material and the sets of the light map and
    // of the picture.
    const std::vector<std::vector<string>> cases[] = {
        {{"two", "m10"}, {"one", "m00"}},
        {{"one", "m00"}, {"two", "m10"}},
        {{"two", "m10"}, {"two", "m01"}, {"one", "m00"}},
        {{"one", "m00"}, {"two", "m01"}, {"two", "m10"}},
        {{"one", "m00"}, {"two", "m11", "n00"}},
        {{"one", "m00"}, {"two", "n11", "m00"}},
        {{"one", "m00"}, {"one", "n00"}, {"two", "m10", "n10"}},
        {{"two", "m10"}, {"three", "n10"}, {"two", "m10", "n10"}},
    };
    // Sets may have names, alike in all meshes or with that of their own.
    for (const auto& [given, kept] :
         {std::pair(" name='\\w+-[uv]'", ""), {"\\w+-([uv]')", "$1"}, {"^", ""}}) {
        for (const auto& meshes : cases) {
            string nodes;
            for (size_t i = 0; i < meshes.size(); ++i) {
                nodes += "<node id='n" + std::to_string(i) + "'><instance_geometry url='#" + meshes[i][0] +
                         "'><bind_material><technique_common>";
                // Place 0 of a mesh is its geometry, so j begins at 1 and picks 'a' and then 'b'.
                // The x is a filler that is never reached.
                for (size_t j = 1; j < meshes[i].size(); ++j)
                    nodes +=
                        string("<instance_material symbol='") + "xab"[j] + "' target='#" + meshes[i][j][0] +
                        "'><bind_vertex_input semantic='light' input_semantic='TEXCOORD' input_set='" +
                        meshes[i][j][1] +
                        "'/><bind_vertex_input semantic='picture' input_semantic='TEXCOORD' input_set='" +
                        meshes[i][j][2] + "'/></instance_material>";
                nodes += "</technique_common></bind_material></instance_geometry></node>";
            }
            ASSERT_TRUE(Read(std::regex_replace(File(nodes, libraries), std::regex(given), kept)));
            for (size_t i = 0; i < meshes.size(); ++i) {
                const KNyxNode& node = *Node(("n" + std::to_string(i)).c_str());
                for (size_t j = 1; j < meshes[i].size(); ++j) {
                    // Triangle j - 1 belongs to entry j. The material is looked up through the
                    // index array, since the reader is free to order the materials of a node.
                    const KNyxSurfaceMaterial* material = node.GetMaterial(
                        node.GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray().GetAt(int(j) - 1));
                    for (const auto& [color, set] :
                         {std::pair("AmbientColor", meshes[i][j][1]), {"DiffuseColor", meshes[i][j][2]}})
                        EXPECT_EQ(GetShownLayer(*node.GetMesh(), *material, color), set - '0')
                            << testing::PrintToString(meshes) << i << meshes[i][j] << color;
                }
            }
            // Two effects with two textures each make four. Conflicts have to be solved by the
            // names of the sets, and not by a new texture for each instance.
            EXPECT_LE(mScene->GetSrcObjectCount<KNyxTexture>(), 4);
        }
    }
}

TEST_F(ColladaReader, BindsSkinsAndShapes)
{
    ASSERT_TRUE(Read(Puppet()));
    KNyxMesh* mesh = Node("body")->GetMesh();
    const std::vector<KNyxCluster*> clusters = GetClusters(*mesh);
    ASSERT_EQ(clusters.size(), 3u);
    // Clusters and pose nodes follow the order of the joints in the skin. The counter is raised in
    // the last expectation, so a line that uses it must stay above that one.
    for (size_t i = 0; const char* name : {"hip_bone", "knee", "tail"}) {
        KNyxXMatrix matrix;
        EXPECT_EQ(clusters[i]->GetLink(), Node(name));
        EXPECT_EQ(clusters[i]->GetLinkMode(), KNyxCluster::eNormalize);
        EXPECT_TRUE(clusters[i]->GetTransformLinkMatrix(matrix) == Node(name)->GetGlobalFromDefaultTake());
        EXPECT_EQ(clusters[i]->GetTransformMatrix(matrix).GetT()[0], 7);
        EXPECT_EQ(mScene->GetPose(0)->GetNode(int(i++)), Node(name));
    }
    ASSERT_EQ(clusters[0]->GetControlPointIndicesCount(), 2);
    EXPECT_EQ(clusters[0]->GetControlPointIndices()[1], 2);
    EXPECT_EQ(clusters[0]->GetControlPointWeights()[1], 0.25);

    ASSERT_EQ(mesh->GetShapeCount(), 1);
    // Relative shapes hold offsets: the point (1, 0, 0) of the mesh and the offset (0, 0, 2) give
    // (1, 0, 2). When the same numbers are read as normalized further down, they are the position
    // itself.
    EXPECT_EQ(mesh->GetShape(0)->GetControlPoints()[1], KNyxVector4(1, 0, 2));
    // Weights are kept in percent, so the 0.5 of the file becomes 50.
    EXPECT_EQ(mesh->GetDefaultShape("smile"), 50);
    EXPECT_EQ(mesh->GetShapeChannel(0)->Evaluate(Seconds(2)), 100);
    EXPECT_EQ(Node("knee")->GetGlobalFromCurrentTake(Seconds(2)).GetT(), KNyxVector4(-2, 0, 0));

    // Positions: by the method, or in the older files of this library, which give percent.
    for (auto [from, to, percent] :
         {std::tuple("RELATIVE", "NORMALIZED", 50.0),
          {"<author>", "<authoring_tool>NYX COLLADA exporter</authoring_tool><author>", 0.5}}) {
        // Here the method is one thing and the exporter's name another: that name makes the reader
        // take 0.5 as percent already, so it isn't multiplied by 100.
        ASSERT_TRUE(Read(Puppet(from, to)));
        EXPECT_EQ(Node("body")->GetMesh()->GetShape(0)->GetControlPoints()[1], KNyxVector4(0, 0, 2));
        EXPECT_EQ(Node("body")->GetMesh()->GetDefaultShape(0), percent);
    }

    // A joint that the scene had before.
    KNyxNode* tail = Node("tail");
    ASSERT_TRUE(Import(kPuppet, mScene));
    // The file has no node for the tail, so the second import finds the one that the first had to
    // make. The knee is in the file and comes as a new node.
    EXPECT_EQ(mScene->GetPose(1)->GetNode(2), tail);
    EXPECT_NE(mScene->GetPose(1)->GetNode(1), mScene->GetPose(0)->GetNode(1));
}

TEST_F(ColladaReader, MeshesArriveWhereNothingMovesTheirSkin)
{
    // Each text is put behind "count=" and closes its element's tag itself. Its second character
    // is the digit of the count, which the accessor of the matrices uses again below.
    for (const auto& [joints, matrices] :
         {std::pair("'0'>", "'0'>"), {"'1'>knee", "'16'>1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1"}}) {
        string text = Puppet(
            "<library_controllers>",
            string("<library_controllers><controller id='loose'><skin source='#shape'>") +
                "<source id='none'><float_array count='0'/></source><source id='j'><Name_array count=" +
                joints + "</Name_array></source><source id='m'><float_array count=" + matrices +
                "</float_array><technique_common><accessor stride='16' count='" + joints[1] +
                "'/></technique_common></source><joints><input semantic='JOINT' source='#j'/>"
                "<input semantic='INV_BIND_MATRIX' source='#m'/></joints><vertex_weights>"
                "<input semantic='JOINT' source='#j' offset='0'/><input semantic='WEIGHT' source='#none' "
                "offset='1'/>"
                "<vcount>0 0 0 0</vcount></vertex_weights></skin></controller>");
        // Makes the body instance the added skin. No vertex has a weight there, and in the first
        // case there isn't even a joint, so nothing but the mesh itself can be expected.
        text.replace(text.find("#rig"), 4, "#loose");
        ASSERT_TRUE(Read(text)) << Details();
        EXPECT_EQ(Node("body")->GetMesh()->GetPolygonCount(), 2);
    }
}

TEST_F(ColladaReader, AccessorsMayTakePartsOfAnyArray)
{
    // Each letter gives one parameter. A dash gives one without a name, whose number belongs to
    // the element but has to be skipped. The array is that of another source, which follows later
    // in the text.
    auto source = [](const string& id, const string& accessor, const string& parameters) {
        string text =
            "<source id='" + id + "'><technique_common><accessor source='#all' count='3' " + accessor + ">";
        for (const char name : parameters)
            text += name == '-' ? string("<param type='float'/>")
                                : string("<param name='") + name + "' type='float'/>";
        return text + "</accessor></technique_common></source>";
    };
    // Past the leading 9 there are three groups of six. Offset 1 and stride 6 give the points 0 0
    // 0, 1 0 0 and 0 1 0. Offset 4 begins at each 7, which the dash skips, and leaves 1 2, 3 4 and
    // 5 6.
    const string positions = source("p", "offset='1' stride='6'", "XYZ"),
                 all = "<source id='s'><float_array id='all' count='19'>"
                       "9 0 0 0 7 1 2 1 0 0 7 3 4 0 1 0 7 5 6</float_array></source>";
    const string rest = source("u", "offset='4' stride='6'", "-ST") +
                        "<vertices><input semantic='POSITION' source='#p'/></vertices>"
                        "<triangles><input semantic='VERTEX'/><input semantic='TEXCOORD' source='#u'/>"
                        "<p>0 1 2</p></triangles>";
    ASSERT_TRUE(Read(MeshFile(positions + all + rest))) << Details();
    const KNyxMesh& mesh = *Node("n")->GetMesh();
    EXPECT_EQ(mesh.GetControlPoints()[1], KNyxVector4(1, 0, 0));
    EXPECT_EQ(mesh.GetControlPoints()[2], KNyxVector4(0, 1, 0));
    EXPECT_EQ(Corners(mesh.GetLayer(0)->GetUVs(), 2), "1,2 3,4 5,6");

    // Each of these leaves the 19 numbers. Twice the large stride no longer fits into 32 bits, so
    // the check must not be made with a wrapped product. With offset 14 and stride 3 the first
    // point is still inside, but the third would begin at 20.
    for (const char* accessor :
         {"offset='2000000000' stride='6'", "offset='-1'", "stride='2000000000'", "offset='14' stride='3'"}) {
        EXPECT_FALSE(Read(MeshFile(source("p", accessor, "XYZ") + all + rest))) << accessor;
        EXPECT_THAT(Details(), HasSubstr("reading array in <source>: #p"));
    }

    // The times of keys are 9, 2 and 4 seconds.
    ASSERT_TRUE(Read(File("<node id='n'><translate sid='t'>0 0 0</translate></node>",
                          Animation("n/t.X", "90 20 40", 3, 1, all + source("u", "stride='6'", "T"),
                                    "<input semantic='INPUT' source='#u'/>"))));
    EXPECT_EQ(Node("n")->GetLocalTFromCurrentTake(Seconds(9))[0], 90);
    EXPECT_EQ(Node("n")->GetLocalTFromCurrentTake(Seconds(2))[0], 20);
}

TEST_F(ColladaReader, WeightsGoToTheJointsThatTheyName)
{
    // The weight always belongs to joint 0 of the first list. In the first two cases this is the
    // hip, which is number 1 in the second list, so the name decides. Where the names repeat or
    // the second list lacks the hip, names can't decide and the number is used as it is.
    const std::tuple<string, string, int> cases[] = {
        // the names beside the weights and the matrices, and the place of the joint with the weight
        {"hip knee", "knee hip", 1},
        {"hip", "knee hip", 1},
        {"hip hip", "knee hip", 0},
        {"hip knee", "knee foot", 0},
    };
    for (const auto& [weighted, bound, place] : cases) {
        SCOPED_TRACE(weighted + " / " + bound);
        // Counts the blanks and adds one, so the names must be parted by single blanks.
        auto names = [](const string& id, const string& text) {
            return "<source id='" + id + "'><Name_array count='" +
                   std::to_string(std::ranges::count(text, ' ') + 1) + "'>" + text + "</Name_array></source>";
        };
        // Ends in a blank, so that two of them in a row are two matrices.
        const string unit = "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 ";
        ASSERT_TRUE(Read(File(
            "<node id='n'><instance_controller url='#c'/></node>",
            "<library_geometries><geometry id='g'><mesh>" + Source("p", "0 0 0", 1, 3) +
                "<vertices><input semantic='POSITION' source='#p'/></vertices></mesh></geometry>"
                "</library_geometries><library_controllers><controller id='c'><skin source='#g'>" +
                names("w", weighted) + names("b", bound) + Source("m", unit + unit, 2, 16) +
                Source("k", "0.5", 1) +
                "<joints><input semantic='JOINT' source='#b'/><input semantic='INV_BIND_MATRIX' source='#m'/>"
                "</joints><vertex_weights><input semantic='JOINT' source='#w' offset='0'/>"
                "<input semantic='WEIGHT' source='#k' offset='1'/><vcount>1</vcount><v>0 "
                "0</v></vertex_weights>"
                "</skin></controller></library_controllers>")))
            << Details();
        const std::vector<KNyxCluster*> clusters = GetClusters(*Node("n")->GetMesh());
        ASSERT_EQ(clusters.size(), 2u);
        // Clusters follow the list beside the matrices, whatever the weights name. The document
        // has no nodes for these joints, so the links are nodes that the reader made.
        EXPECT_STREQ(clusters[0]->GetLink()->GetName(), "knee");
        EXPECT_EQ(clusters[size_t(place)]->GetControlPointIndicesCount(), 1);
        EXPECT_EQ(clusters[size_t(1 - place)]->GetControlPointIndicesCount(), 0);
    }
}

TEST_F(ColladaReader, SkinsKeepTheirShapeBelowAnUnevenScaling)
{
    // The binding shears, and the joints stand below a node that is twice as high.
    ASSERT_TRUE(Read(File(
        "<node id='n'><instance_controller url='#c'/></node><node><scale>1 2 1</scale><node id='knee'/>"
        "<node id='hip'><rotate>0 0 1 36.8698976458</rotate></node></node>",
        "<library_geometries><geometry id='g'><mesh>" + Source("p", "0 0 0 1 0 0 0 2 2", 3, 3) +
            Source("o", "0 -1 1", 1, 3) +
            "<vertices><input semantic='POSITION' source='#p'/></vertices><triangles><input "
            "semantic='VERTEX' offset='0'/><input semantic='NORMAL' source='#o' offset='1'/>"
            "<p>0 0 1 0 2 0</p></triangles></mesh></geometry></library_geometries><library_controllers>"
            "<controller id='c'><skin source='#g'><bind_shape_matrix>1 0.5 0 0 0 1 0 0 0 0 1 0 0 0 0 1"
            "</bind_shape_matrix><source id='j'><Name_array count='2'>knee hip</Name_array></source>" +
            Source("m", "1 0 0 0 0 0.5 0 0 0 0 1 0 0 0 0 1 0.8 0.3 0 0 -0.6 0.4 0 0 0 0 1 0 0 0 0 1", 2, 16) +
            Source("k", "0.5", 1) +
            "<joints><input semantic='JOINT' source='#j'/><input semantic='INV_BIND_MATRIX' source='#m'/>"
            "</joints><vertex_weights><input semantic='JOINT' source='#j' offset='0'/>"
            "<input semantic='WEIGHT' source='#k' offset='1'/><vcount>2 2 2</vcount>"
            "<v>0 0 1 0 0 0 1 0 0 0 1 0</v></vertex_weights></skin></controller></library_controllers>")))
        << Details();
    // The inverse matrices belong to the places where the joints stand: knee is scaled by 2 along
    // Y and has 0.5 there, and hip has the inverse of this scaling times its turn. So the skin
    // changes nothing, and what remains is the binding, which adds half of y to x: (0, 2, 2)
    // arrives at (1, 2, 2).
    KString message;
    KBakedMesh baked;
    KMeshBaker(KMeshBaker::eDeformed, 3, message)
        .Bake(*Node("n"), Node("n")->GetGlobalFromDefaultTake(), baked);
    EXPECT_THAT(baked.points,
                testing::ElementsAre(KNyxVector4(0, 0, 0), KNyxVector4(1, 0, 0), KNyxVector4(1, 2, 2)));

    // Hosts find it in the points, and native files hold the normals that belong to them.
    const KNyxMesh& mesh = *Node("n")->GetMesh();
    KNyxXMatrix pivot;
    EXPECT_TRUE(mesh.GetPivot(pivot) == KNyxXMatrix());
    // The first point is the origin, so the other two are edges of the triangle, and the normal
    // must stand upright on both. A shear needs its inverse transpose here: multiplying (0, -1, 1)
    // by the binding itself would give (-0.5, -1, 1), which is not upright on (1, 0, 0).
    const KNyxVector4 normal = mesh.GetLayer(0)->GetNormals()->GetDirectArray().GetAt(0);
    for (int i : {1, 2})
        EXPECT_NEAR(normal.DotProduct(mesh.GetControlPoints()[i]), 0, 1e-9) << i;
}

TEST_F(ColladaReader, TwoReadsAreEqualAndLeaveNothingBehind)
{
    ASSERT_TRUE(Read(Puppet()));
    KNyxScene* first = mScene;
    const KDescription description = Describe(*first);
    // The first scene is still there during this read and is destroyed before the comparison. The
    // second must neither take names or objects from it nor depend on it.
    ASSERT_TRUE(Read(Puppet()));
    first->Destroy();
    EXPECT_EQ(FindSurprises(description, Describe(*mScene)), "");
    mScene->Destroy();
    EXPECT_EQ(CountObjects(), 0);

    // A failed read may have made objects already. They must all belong to the scene, so that
    // destroying it removes them too.
    EXPECT_FALSE(Read(Puppet("#cloth", "#nothing")));
    mScene->Destroy();
    EXPECT_EQ(CountObjects(), 0);
}

TEST_F(ColladaReader, ANativeFileHoldsWhatWasRead)
{
    ASSERT_TRUE(Read(Puppet()));
    KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(mManager, "");
    exporter->SetFileFormat(
        mManager->GetIOPluginRegistry()->FindWriterIDByDescription("NYX 7.0 binary (*.nyx)"));
    ASSERT_TRUE(exporter->Initialize((mFolder / "out.nyx").c_str()) && exporter->Export(mScene));
    // Taken before mScene is replaced, to be compared with what comes back from the native file.
    const KNyxXMatrix eye = Node("eye")->GetGlobalFromDefaultTake();
    const int curveCount = 16; // nine of a matrix, an angle, a shape, a lens, two for each lamp

    mScene = KNyxScene::Create(mManager, "");
    ASSERT_TRUE(Import(mFolder / "out.nyx", mScene));
    EXPECT_TRUE(Node("eye")->GetGlobalFromDefaultTake() == eye);
    EXPECT_EQ(GetClusters(*Node("body")->GetMesh())[1]->GetLink(), Node("knee"));
    EXPECT_EQ(Node("body")->GetMesh()->GetDefaultShape("smile"), 50);
    EXPECT_TRUE(
        mScene->GetMaterial("cloth")->FindProperty("EmissiveColor").GetSrcObject<KNyxLayeredTexture>());
    int found = 0;
    // Counts the curves with exactly two keys. Those that exist without keys, like that of an
    // undriven colour component, don't count.
    for (int i = 0; auto* curve = mScene->GetSrcObject<KNyxAnimCurve>(i); ++i)
        found += curve->KeyGetCount() == 2;
    EXPECT_EQ(found, curveCount);
}

TEST_F(ColladaReader, KeepsTheValuesOfPrimitivesApart)
{
    // A comment and a CDATA section split the text of the array into several pieces. The numbers
    // must still be read as one row: four corners of a square.
    const string sources = Source("p", "0 0 0 1 0 <!-- --> 0 1 1<![CDATA[ 0]]> 0 1 0", 4, 3) +
                           Source("n", "1 0 0", 1, 3) + Source("m", "0 1 0 0 2 0 0 3 0 0 4 0", 4, 3) +
                           Source("u", "1 2 9 3 4 9", 2, 3) + Source("w", "5 6", 1, 2) +
                           Source("k", "2 -1 0.5", 1, 3);
    const string vertex = "<input semantic='VERTEX'/>";
    // The triangles name one set of coordinates twice and have normals of their own, and the
    // polygon has other coordinates and a colour. An index of -1 means that the corner has no
    // value. The second list of the polygons is blank and must not become a polygon.
    const string primitives =
        "<triangles>" + vertex +
        "<input semantic='TEXCOORD' source='#w' offset='1'/><input semantic='TEXCOORD' source='#w' "
        "offset='1'/>"
        "<input semantic='NORMAL' source='#n' offset='1'/><p>0 0 1 0 2 -1 </p></triangles><lines/>"
        "<polygons>" +
        vertex +
        "<input semantic='UV' source='#u' offset='1'/><input semantic='COLOR' source='#k' offset='2'/>"
        "<p>3 1 0 2 0 -1</p><p> </p></polygons>";
    const string points = "<vertices><input semantic='POSITION' source='#p'/>";
    const string normals = "<input semantic='NORMAL' source='#m'/>";

    ASSERT_TRUE(Read(MeshFile(sources + points + normals + "</vertices>" + primitives))) << Details();
    EXPECT_EQ(Details(), "Warning: structure lines is not supported.\n");
    KNyxMesh* mesh = Node("n")->GetMesh();
    // Polygons come before triangles in the mesh, although the file has them the other way round,
    // so 3 and 2 stand ahead of 0, 1 and 2. All expected corners below follow this order.
    EXPECT_THAT(std::vector(mesh->GetPolygonVertices(), mesh->GetPolygonVertices() + 5),
                testing::ElementsAre(3, 2, 0, 1, 2));
    EXPECT_EQ(mesh->GetPolygonCount(), 2);
    // The polygon has no normals of its own and takes those of its vertices: 3 gives (0, 4, 0) and
    // 2 gives (0, 3, 0). The triangle uses its own, and its last corner, with index -1, gets +Z.
    EXPECT_EQ(Corners(mesh->GetLayer(0)->GetNormals(), 3), "0,4,0 0,3,0 1,0,0 1,0,0 0,0,1");
    // Of three numbers for each coordinate the first two are used. The polygon's indices 1 and 0
    // give 3,4 and 1,2.
    EXPECT_EQ(Corners(mesh->GetLayer(0)->GetUVs(), 2), "3,4 1,2 5,6 5,6 0,0");
    // The second set exists only for the triangle, so the corners of the polygon are filled with
    // zeros.
    EXPECT_EQ(Corners(mesh->GetLayer(1)->GetUVs(), 2), "0,0 0,0 5,6 5,6 0,0");
    // 2 and -1 are clamped to 1 and 0, and the missing alpha is 1. Corners without a colour are
    // white.
    EXPECT_EQ(Corners(mesh->GetLayer(0)->GetVertexColors(), 4), "1,0,0.5,1 1,1,1,1 1,1,1,1 1,1,1,1 1,1,1,1");

    // A count of 0 in the middle makes no polygon and takes no index, so the second triangle still
    // begins at the fourth number.
    const string list =
        "</vertices><polylist>" + vertex + "<vcount>3 0 3</vcount><p>0 1 2 0 2 3</p></polylist>";
    // Normals of vertices are kept by control point. Where there are none they are computed, and
    // the square in the plane of X and Y looks along +Z.
    for (auto [given, expected] :
         {std::pair(normals, "0,1,0 0,2,0 0,3,0 0,4,0"), {"", "0,0,1 0,0,1 0,0,1 0,0,1"}}) {
        ASSERT_TRUE(Read(MeshFile(sources + points + given + list)));
        const KNyxLayerElementNormal* element = Node("n")->GetMesh()->GetLayer(0)->GetNormals();
        EXPECT_EQ(Node("n")->GetMesh()->GetPolygonCount(), 2);
        EXPECT_EQ(element->GetMappingMode(), KNyxLayerElement::eByControlPoint);
        EXPECT_EQ(Corners(element, 3), expected);
    }
    // The source has one colour for four points, so the other three become white.
    ASSERT_TRUE(Read(MeshFile(sources + points + "<input semantic='COLOR' source='#k'/>" + list)));
    EXPECT_EQ(Corners(Node("n")->GetMesh()->GetLayer(0)->GetVertexColors(), 4),
              "1,0,0.5,1 1,1,1,1 1,1,1,1 1,1,1,1");
}

TEST_F(ColladaReader, PolygonsMayHaveAListEach)
{
    // Each corner has two numbers, the vertex and then the coordinates, so "0 1 1 1 2 1" is the
    // triangle 0 1 2.
    const string before = Source("p", "0 0 0 1 0 0 1 1 0 0 1 0", 4, 3) +
                          "<vertices><input semantic='POSITION' source='#p'/></vertices>"
                          "<polygons><input semantic='VERTEX'/><input semantic='UV' source='#p' offset='1'/>";
    // Told apart by its address and not by its content, so a case that must fail has to use this
    // very constant.
    constexpr const char* kBroken = "";
    // Only text before the first child element of a list counts, and text between lists is
    // ignored. A list without numbers makes no polygon.
    const std::pair<const char*, const char*> cases[] = {
        {"<p>0 1 1 1 2 1</p>\n<p>2 0 3 0 0 0 1 0</p><p>3 1 1 1 0 1 </p>", "012 2301 310 "},
        {"<p/><p>0 1 1 1 2 1</p><p> </p><p/><p>2 0 3 0 0 0</p>", "012 230 "},
        {"<p>0 1 1 1 2 1</p><p id='a'>2 0 3 0 0 0</p><p>3 1 1 1 0 1</p>", "012 230 310 "},
        {"<p>0 1 1 1<!-- --> 2 1</p><p>2 0 3 0 0 0<x>1</x>2</p><p>3 1 1 1 0 1</p>", "012 230 310 "},
        {"<p>0 1 1 1 2 1</p><p><x/>2 0 3 0 0 0</p>1 1<p>3 1 1 1 0 1</p>", "012 310 "},
        {"<p>0 1 1 1 2 1</p></polygons><polygons><input semantic='VERTEX'/><p>2 3 0</p>", "012 230 "},
        // What one lacks is not taken from the next.
        {"<p>0 1 1 1 2</p><p>2 3 0 0 0 1</p>", kBroken},
        {"<p>0 1 1 1 2 1</p><p>2 0 3 0 0 x</p><p>3 1 1 1 0 1</p>", "012 230 310 "},
    };
    for (const auto& [lists, expected] : cases) {
        ASSERT_EQ(Read(MeshFile(before + lists + "</polygons>")), expected != kBroken) << lists << Details();
        string polygons;
        // After a failed read there is no node to ask, and the text stays empty as expected.
        if (const KNyxNode* node = expected != kBroken ? Node("n") : nullptr) {
            for (const KNyxPolygonRecord& polygon : node->GetMesh()->GetPolygons()) {
                for (int i = 0; i < polygon.mSize; ++i)
                    polygons += std::to_string(node->GetMesh()->GetPolygonVertices()[polygon.mIndex + i]);
                polygons += " ";
            }
        }
        EXPECT_EQ(polygons, expected) << lists;
    }
}

TEST_F(ColladaReader, NodesStandWhereTheirElementsPutThem)
{
    // Each turns about another axis by another angle, so that no wrong order can give the right
    // product by chance.
    const string x = "<rotate>1 0 0 10</rotate>", y = "<rotate>0 1 0 20</rotate>",
                 z = "<rotate>0 0 1 30</rotate>";
    const string move = "<translate>1 2 3</translate>", scale = "<scale>2 3 -4</scale>";
    const string pivots =
        move +
        "<translate sid='rotatePivot'>4 5 6</translate>"
        "<rotate sid='jointOrientY'>0 1 0 15</rotate>" +
        x + z +
        "<rotate sid='post-rotationX'>-1 0 0 5</rotate><rotate sid='post-rotationZ'>0 0 -1 25</rotate>"
        "<translate sid='rotatePivotInverse'>-4 -5 -6</translate>"
        "<translate sid='scalePivot'>1 0 2</translate>" +
        scale + "<translate sid='scalePivotInverse'>-1 0 -2</translate>";
    const KNyxVector4 none(0, 0, 0), one(1, 1, 1);
    // These build the expected products. R turns about X first, then Y, then Z, so that R(5, 0,
    // 25) is Z times X, and its inverse has both turned back in the other order.
    auto T = [&](double a, double b, double c) { return KNyxXMatrix({a, b, c}, none, one); };
    auto R = [&](double a, double b, double c) { return KNyxXMatrix(none, {a, b, c}, one); };
    const KNyxXMatrix X = R(10, 0, 0), Y = R(0, 20, 0), Z = R(0, 0, 30), M = T(1, 2, 3),
                      S(none, none, {2, 3, -4});

    struct Case
    {
        string chain;
        KNyxXMatrix product;
        ERotationOrder order = eEulerXYZ;
    };
    // The first element is the outermost factor. The order of a node names the axis applied first,
    // so Y, Z, X in the text gives eEulerXZY. In the chain of pivots (-4, -5, -6) and (1, 0, 2)
    // meet and add up to (-3, -5, -4). Post rotations about negative axes are taken as written,
    // but the pair about positive axes stands for its inverse. Axes need no unit length, and one
    // without any length turns nothing.
    const Case cases[] = {
        {move + z + y + x + scale, M * Z * Y * X * S},
        {y + z + x, Y * Z * X, eEulerXZY},
        {x + z + y, X * Z * Y, eEulerYZX},
        {z + x + y, Z * X * Y, eEulerYXZ},
        {y + x + z, Y * X * Z, eEulerZXY},
        {x + y + z, X * Y * Z, eEulerZYX},
        {pivots,
         M * T(4, 5, 6) * R(0, 15, 0) * X * Z * R(5, 0, 25).Inverse() * T(-3, -5, -4) * S * T(-1, 0, -2),
         eEulerYZX},
        {"<rotate sid='post-rotationZ'>0 0 1 25</rotate><rotate sid='post-rotationX'>1 0 0 5</rotate>",
         R(5, 0, 25).Inverse()},
        {"<rotate sid='post-rotationY'>0 -1 0 30</rotate>", R(0, -30, 0)},
        {"<rotate sid='post-rotationX'>-1 0 0 30</rotate>", R(-30, 0, 0)},
        {move + move, M * M},
        {z + move, Z * M},
        {x + y + x, X * Y * X},
        {"<rotate>0 0 -5 30</rotate><rotate>0 0 0 9</rotate>", Z.Inverse()},
        {move + "<matrix>0 -2 0 5 2 0 0 6 0 0 2 7 0 0 0 1</matrix>" + x,
         M * KNyxXMatrix({5, 6, 7}, {0, 0, 90}, {2, 2, 2}) * X},
        {"<lookat>5 0 0 0 0 0 1 1 0</lookat>", T(5, 0, 0) * R(0, 90, 0)},
    };
    for (const auto& [chain, product, order] : cases) {
        SCOPED_TRACE(chain);
        // The chain is read three times: on a node with a camera and children, on a camera below
        // it and on a light below it. So the product appears once for the first and twice for the
        // other two.
        ASSERT_TRUE(Read(File("<node id='n'>" + chain + "<instance_camera url='#c'/><node id='below'>" + y +
                              "</node><node id='eye'>" + chain +
                              "<instance_camera url='#c'/></node><node id='lamp'>" + chain +
                              "<instance_light url='#l'/></node></node>")));
        EXPECT_EQ(Details(), "");
        auto global = [&](const char* name) { return KNyxXMatrix(Node(name)->GetGlobalFromDefaultTake()); };
        // A camera has to be turned to look along its own axis, but this node has children that
        // must not turn with it. So its camera stands on a node of its own, called c, and the node
        // itself keeps the plain product.
        EXPECT_TRUE(KColladaIsSameMatrix(global("n"), product));
        EXPECT_TRUE(KColladaIsSameMatrix(global("below"), product * Y));
        EXPECT_EQ(Node("n")->RotationOrder.Get(), order);
        // +X of a camera and -Y of a light lie along -Z.
        EXPECT_TRUE(KColladaIsSameMatrix(global("c"), product * R(0, 90, 0)));
        // Nothing hangs below this camera, so its node is turned directly.
        EXPECT_TRUE(KColladaIsSameMatrix(global("eye"), product * product * R(0, 90, 0)));
        EXPECT_TRUE(KColladaIsSameMatrix(global("lamp"), product * product * R(90, 0, 0)));
    }

    // Scaling unevenly after a turn skews, which one node can't express. The node is still read,
    // with a warning.
    ASSERT_TRUE(Read(File("<node id='left'>" + scale + z + "</node>")));
    EXPECT_EQ(Details(), "Warning: transform is not supported by NYX: skew\n");
    EXPECT_TRUE(Node("left"));
}

TEST_F(ColladaReader, AnimatesNodesOnlyAsTheirChainsMove)
{
    const string turn = "<rotate sid='r'>0 0 1 0</rotate>", move = "<translate sid='t'>0 0 0</translate>";
    const string matrix = "<matrix sid='m'>1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1</matrix>";
    // Turns to the left, doubles, and moves by 2.
    const string sinceParent = "<matrix sid='parentinverse'>0 -2 0 2 2 0 0 0 0 0 2 0 0 0 0 1</matrix>";
    struct Case
    {
        string chain, target, values;
        int stride;
        string warning;
        KNyxVector4 point{1, 0, 0}; // where (1, 0, 0) is after a second
        string parent = "";
    };
    // The default point is the one that nothing moved, as for channels that can't be used. A
    // camera turns its +X to -Z before the chain applies, hence (2, 0, -2). The matrix with .3 and
    // .4 is skewed by itself, but times that of the parent it is the unit matrix, so the turn
    // alone remains. Two numbers where six are needed cause a warning but still move the point by
    // (0, 1, 0).
    const Case cases[] = {
        {move + turn, "n/t", "0 0 0 1 2 3", 3, "", {2, 2, 3}},
        {move + turn, "n/r.ANGLE", "0 90", 1, "", {0, 1, 0}},
        {"<translate sid='origin'>0 5 0</translate>" + move, "n/t.Y", "0 1", 1, "", {1, 6, 0}},
        {sinceParent + move + turn, "n/t.X", "0 3", 1, "", {2, 8, 0}},
        {sinceParent + matrix,
         "n/m",
         "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 1 0 0 3 0 1 0 0 0 0 1 0 0 0 0 1",
         16,
         "",
         {2, 8, 0}},
        {sinceParent + move + turn + "<instance_camera url='#c'/>", "n/r.ANGLE", "0 90", 1, "", {2, 0, -2}},
        {"<rotate>1 0 0 -90</rotate>" + move + turn, "n/t.Z", "0 3", 1, "", {1, 3, 0}},
        // The inverse of a parent that is turned and scaled along one axis.
        {"<matrix>.3 .4 0 0 -.8 .6 0 0 0 0 1 0 0 0 0 1</matrix>" + move + turn,
         "n/r.ANGLE",
         "0 90",
         1,
         "",
         {0, 1, 0},
         "<matrix>1.2 -.8 0 0 1.6 .6 0 0 0 0 1 0 0 0 0 1</matrix>"},
        {"<scale sid='s'>1 1 1</scale><instance_camera url='#c'/>", "n/s.Z", "1 3", 1, "", {0, 0, -3}},
        {matrix,
         "n/m",
         "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 0 -2 0 0 2 0 0 0 0 0 2 4 0 0 0 1",
         16,
         "",
         {0, 2, 4}},
        {matrix, "n/m", "1 1 0 0 0 1 0 0 0 0 1 0 0 0 0 1 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1", 16,
         "transform is not supported by NYX: skew"},
        {matrix + "<translate>0 0 0</translate>", "n/m.X", "0 1", 1, "unknown animation channel: n/m"},
        {turn + "<matrix>1 0 0 1 0 1 0 0 0 0 1 0 0 0 0 1</matrix>",
         "n/r.ANGLE",
         "0 90",
         1,
         "unknown animation channel: n/r. This animation will be lost.",
         {2, 0, 0}},
        {move, "n/t.W", "0 1", 1,
         "unknown target in animation channel: W\nWarning: could not find curve for target n/t.W"},
        {move, "n/r.ANGLE", "0 1", 1, "unknown animation channel: n/r"},
        {move, "o/t.X", "0 1", 1, "node channel not found for animation: o/t.X"},
        {move,
         "n/t",
         "0 1",
         1,
         "Number of outputs (2), in tangents (0), out tangents (0)  or interpolation (0) not the number "
         "expected (6).",
         {1, 1, 0}},
    };
    for (const auto& [chain, target, values, stride, warning, point, parent] : cases) {
        SCOPED_TRACE(chain + target);
        ASSERT_TRUE(Read(File("<node id='parent'>" + parent + "<node id='n'>" + chain + "</node></node>",
                              Animation(target, values, 2, stride))));
        EXPECT_EQ(Details(), warning.empty() ? "" : "Warning: " + warning + "\n");
        EXPECT_EQ(Node("n")->GetGlobalFromCurrentTake(Seconds(1)).MultT({1, 0, 0}), point);
    }

    // One after the other, in any order, and at the same time.
    const string late = Source("late", "2 3", 2) + "<sampler id='b'><input semantic='INPUT' source='#late'/>"
                                                   "<input semantic='OUTPUT' source='#v'/></sampler>",
                 channel = "<channel source='#b' target='n/t.X'/>";
    for (const bool isFirst : {true, false}) {
        string animation = Animation("n/t.X", "4 7", 2, 1, late);
        // Puts the second channel before or behind the first one, so the later keys also come
        // first once.
        animation.insert(isFirst ? animation.find("<channel") : animation.rfind("</animation>"), channel);
        ASSERT_TRUE(Read(File("<node id='n'>" + move + "</node>", animation)));
        EXPECT_EQ(Details(), "");
        for (const int second : {0, 1, 2, 3})
            EXPECT_EQ(Node("n")->GetLocalTFromCurrentTake(Seconds(second))[0], second % 2 ? 7 : 4);
    }
    // One begins as the other ends.
    for (const char* times : {"1 2", "-1 0"}) {
        // The second piece either begins at second 1, where the first ends, or ends at 0, where
        // the first begins. Sharing one moment is not an overlap and must not be warned about.
        const string touching = Source("w", times, 2) +
                                "<sampler id='b'><input semantic='INPUT' source='#w'/>"
                                "<input semantic='OUTPUT' source='#v'/></sampler>" +
                                channel;
        ASSERT_TRUE(
            Read(File("<node id='n'>" + move + "</node>", Animation("n/t.X", "4 7", 2, 1, touching))));
        EXPECT_EQ(Details(), "");
        const KFCurve* curve = Node("n")->LclTranslation.GetKFCurve("X");
        const KTime jump = *times == '1' ? Seconds(1) : KTime();
        // One tick before the jump the earlier piece still has its last value, 7, and at the jump
        // the later one begins with 4.
        EXPECT_EQ(curve->Evaluate(jump - 1), 7) << times;
        EXPECT_EQ(curve->Evaluate(jump), 4) << times;
    }
    // The same sampler drives the same target twice, so here the pieces really overlap.
    const string twice = Animation("n/t.X", "4 7", 2, 1, "<channel source='#a' target='n/t.X'/>");
    ASSERT_TRUE(Read(File("<node id='n'>" + move + "</node>", twice)));
    EXPECT_THAT(Details(), HasSubstr("Only the last will be read"));

    // Three quarter turns.
    ASSERT_TRUE(Read(File("<node id='n'>" + matrix + "</node>",
                          Animation("n/m",
                                    "0 -1 0 0 1 0 0 0 0 0 1 0 0 0 0 1 -1 0 0 0 0 -1 0 0 0 0 1 0 0 0 0 1 "
                                    "0 1 0 0 -1 0 0 0 0 0 1 0 0 0 0 1",
                                    3, 16))));
    // The matrices are turns by 90, 180 and 270 degrees, and the last one could as well be -90.
    // The angle must follow the key before, or the node would swing back between them.
    EXPECT_EQ(Node("n")->GetLocalRFromCurrentTake(Seconds(2)), KNyxVector4(0, 0, 270));
}

TEST_F(ColladaReader, ReadsInterpolationsAndTangentsThatFitTheKeys)
{
    auto read = [&](const string& tangents) {
        EXPECT_TRUE(Read(File(
            "<node id='n'><translate sid='t'>0 0 0</translate></node>",
            Animation(
                "n/t.X", "0 1 2 3", 4, 1,
                tangents +
                    "<source id='k'><Name_array count='4'>BEZIER BEZIER STEP LINEAR</Name_array></source>",
                "<input semantic='IN_TANGENT' source='#i'/><input semantic='OUT_TANGENT' source='#o'/>"
                "<input semantic='INTERPOLATION' source='#k'/>"))));
        return Node("n")->LclTranslation.GetKFCurve("X");
    };
    KFCurve* curve = read(Source("i", "0 1 0 0", 4) + Source("o", "2 3 0 0", 4));
    // A single number for each key is a step of the value over a third of the way to the next key.
    // With keys a second apart, the slope is three times the number: 2, 1 and 3 give 6, 3 and 9.
    EXPECT_NEAR(curve->KeyGetRightDerivative(0), 6, 1e-5);
    EXPECT_NEAR(curve->KeyGetLeftDerivative(1), 3, 1e-5);
    EXPECT_NEAR(curve->KeyGetRightDerivative(1), 9, 1e-5);
    // The slopes 3 and 9 differ on the two sides of the key, so it must be broken, or one side
    // would take over the other.
    EXPECT_TRUE(curve->KeyGetBreak(1));
    // The third key steps, so its value of 2 holds until right before the fourth.
    EXPECT_EQ(curve->Evaluate(Seconds(3) - 1000), 2);

    // Three numbers for each key on one side and one on the other fit no common form, so there is
    // a warning.
    curve = read(Source("i", "0 9 0 0 9 0 0 9 0 0 9 0", 4, 3) + Source("o", "0 0 0 0", 4));
    EXPECT_THAT(Details(), HasSubstr("in tangents (12)"));

    // Pairs of time and value, the first of which has a weight of its own and the last no length.
    curve = read(Source("i", "0 0 0.5 1 2 2 3 3", 4, 2) + Source("o", "0.6 0 1.5 9 2 2 3 3", 4, 2));
    EXPECT_EQ(Details(), "");
    // The point (0.6, 0) lies 0.6 of the way to the next key at the same height. The slope is 0
    // and the weight 0.6.
    EXPECT_EQ(curve->KeyGetRightDerivative(0), 0);
    EXPECT_NEAR(curve->KeyGetRightTangeantWeight(0), 0.6, 1e-3);
    EXPECT_EQ(curve->KeyGetLeftDerivative(1), 0);
    // From the key (1, 1) to the point (1.5, 9) it is 8 up in half a second, which makes 16. A
    // point that lies on its key has no direction, so the slope is that of the line between the
    // keys, 1.
    EXPECT_EQ(curve->KeyGetRightDerivative(1), 16);
    EXPECT_EQ(curve->KeyGetLeftDerivative(2), 1);

    // One component, and all three.
    for (const auto& [target, count] : {std::pair("n/t.X", 1), {"n/t", 3}}) {
        // Writes the numbers once for a single component, or three times for a target with all of
        // them, where each key has three pairs.
        auto repeat = [n = count](const string& numbers) {
            return numbers + (n > 1 ? numbers + numbers : "");
        };
        const string in = repeat("0 0 ") + repeat("0.666667 10 "),
                     out = repeat("0.333333 0 ") + repeat("1 10 ");
        ASSERT_TRUE(Read(
            File("<node id='n'><translate sid='t'>0 0 0</translate></node>",
                 Animation(target, repeat("0 ") + repeat("10 "), 2, count,
                           Source("i", in, 2, 2 * count) + Source("o", out, 2, 2 * count) +
                               "<source id='k'><Name_array count='2'>BEZIER BEZIER</Name_array></source>",
                           "<input semantic='IN_TANGENT' source='#i'/>"
                           "<input semantic='OUT_TANGENT' source='#o'/>"
                           "<input semantic='INTERPOLATION' source='#k'/>"))));
        EXPECT_EQ(Details(), "");
        // The points lie at a third and two thirds, level with their keys, so the value is 10 *
        // (3t² - 2t³). At a quarter of a second this is 10 * (0.1875 - 0.03125) = 1.5625, and a
        // straight line would give 2.5.
        for (int axis = 0; axis < count; ++axis)
            EXPECT_NEAR(Node("n")->GetLocalTFromCurrentTake(KTime::kTicksPerSecond / 4)[axis], 1.5625, 1e-3);
    }
}

TEST_F(ColladaReader, PutsKeysOnTheFramesThatTheirTimesStandFor)
{
    struct Case
    {
        KTime::ETimeMode rate;
        const char* times;
        std::vector<int> frames;
    };
    // Nothing in the document names the frame rate: it has to be found from the times, which are
    // rounded to a few digits. 10.04167 times 24 is 241.00008, so it stands for frame 241. The
    // rate given here serves just to compute the expected time.
    const Case cases[] = {
        {KTime::eFrames24, "0.041667 0.083333 99.958333", {1, 2, 2399}},
        {KTime::eFrames24, "10.04167 10.08333 100.0417", {241, 242, 2401}},
        {KTime::eFrames30, "0.06666667 10.06667 99.966667", {2, 302, 2999}},
        {KTime::eFrames30, "100.033 150.067 999.967", {3001, 4502, 29999}},
        {KTime::eFrames30, "500.033 500.133 500.367", {15001, 15004, 15011}},
        {KTime::ePal, "0.04 10.08 150.12", {1, 252, 3753}},
        {KTime::eFrames48, "0.020833 0.0625 0.104167", {1, 3, 5}},
        {KTime::eNtscFullFrame, "0.033367 10.043367 100.133367", {1, 301, 3001}},
        {KTime::eNtscFullFrame, "0.0333667 1000.0323667 3600.029767", {1, 29971, 107893}},
        {KTime::eFrames23976, "0.041708 0.083417 100.141708", {1, 2, 2401}},
        {KTime::eFrames23976, "150.400269 158.700228 166.666521", {3606, 3805, 3996}}, // near 30 a second
    };
    const string node = "<node id='n'><translate sid='t'>0 0 0</translate></node>";
    for (const auto& [rate, times, frames] : cases) {
        SCOPED_TRACE(times);
        ASSERT_TRUE(Read(File(node, Animation("n/t.X", "1 2 3", 3, 1, Source("u", times, 3),
                                              "<input semantic='INPUT' source='#u'/>"))));
        const KFCurve* curve = Node("n")->LclTranslation.GetKFCurve("X");
        ASSERT_EQ(curve->KeyGetCount(), 3);
        for (int key = 0; key < 3; ++key) {
            KTime time;
            time.SetTime(0, 0, 0, frames[size_t(key)], 0, rate);
            // Compared tick by tick, so a key that is merely close to its frame doesn't pass.
            EXPECT_EQ(curve->KeyGetTime(key), time) << key;
        }
    }

    // 240 frames a second
    ASSERT_TRUE(
        Read(File(node, Animation("n/t.X", "1 2 3", 3, 1, Source("u", "1200 1200.004167 1200.008333", 3),
                                  "<input semantic='INPUT' source='#u'/>"))));
    // The keys are closer together than frames of the slower rates, so moving them to one of those
    // would be seen here. The time has to stay as it was given.
    EXPECT_NEAR(Node("n")->LclTranslation.GetKFCurve("X")->KeyGetTime(1).GetSecondDouble(), 1200.004167,
                1e-6);

    // Poses end right before two steps, one of them at 23.976 frames a second.
    ASSERT_TRUE(
        Read(File(node, Animation("n/t.X", "1 2 3 4 5", 5, 1,
                                  Source("u", "150.013 150.066647 150.066667 150.400249 150.400269", 5),
                                  "<input semantic='INPUT' source='#u'/>"))));
    const KFCurve* curve = Node("n")->LclTranslation.GetKFCurve("X");
    ASSERT_EQ(curve->KeyGetCount(), 5);
    // This time is on no frame and is kept as it is, although others in the same curve are moved.
    EXPECT_NEAR(curve->KeyGetTime(0).GetSecondDouble(), 150.013, 1e-9);
    // The two times are 20 microseconds apart. Moving both to the same frame would lose the step
    // between the poses.
    EXPECT_LT(curve->KeyGetTime(1), curve->KeyGetTime(2));
    // Multiplies before it divides, so that the ticks of frame 4502 at 30 a second come out
    // exactly.
    EXPECT_EQ(curve->KeyGetTime(2), Seconds(4502) / 30);
    KTime last;
    last.SetTime(0, 0, 0, 3606, 0, KTime::eFrames23976);
    EXPECT_EQ(curve->KeyGetTime(4), last);
}

TEST_F(ColladaReader, JumpsWhereTwoKeysHaveOneTime)
{
    const string times = Source("u", "0 0 1 1 2", 5), input = "<input semantic='INPUT' source='#u'/>",
                 smooth = times + "<source id='k'><Name_array count='5'>BEZIER BEZIER BEZIER BEZIER "
                                  "BEZIER</Name_array></source>",
                 names = input + "<input semantic='INTERPOLATION' source='#k'/>";
    // Without names, with BEZIER but no tangents, and with tangents on one side alone, the curve
    // has to pass through the same places.
    const std::pair<string, string> cases[] = {
        {times, input},
        {smooth, names},
        {smooth + Source("i", "0 0 0 1 0", 5), names + "<input semantic='IN_TANGENT' source='#i'/>"},
    };
    for (const auto& [sources, inputs] : cases) {
        ASSERT_TRUE(Read(File("<node id='n'><translate sid='t'>0 0 0</translate></node>",
                              Animation("n/t.X", "7 0 5 10 12", 5, 1, sources, inputs))));
        const KFCurve* curve = Node("n")->LclTranslation.GetKFCurve("X");
        // Of the two keys at 0 the first is dropped. Moving it a tick ahead, as is done for a jump
        // later on, would begin the curve before the start.
        EXPECT_EQ(curve->KeyGetTime(0), KTime()) << "nothing leads to a jump at the beginning";
        // The first value, 7, never shows. The curve rises from 0 to 5 and is still at 5 one tick
        // before second 1, begins again there at 10 and reaches 11 halfway to 12.
        const std::pair<KTime, float> places[] = {
            {0, 0}, {Seconds(1) / 2, 2.5}, {Seconds(1) - 1, 5}, {Seconds(1), 10}, {Seconds(3) / 2, 11}};
        for (const auto& [time, place] : places)
            EXPECT_NEAR(curve->Evaluate(time), place, 1e-4) << inputs << time.GetSecondDouble();
    }

    // The jump is at second 1, so the time before it has to show the first value, which can't be
    // dropped here.
    ASSERT_TRUE(Read(File("<node id='n'><translate sid='t'>0 0 0</translate></node>",
                          Animation("n/t.X", "7 0 5", 3, 1, Source("u", "1 1 2", 3), input))));
    EXPECT_EQ(Node("n")->GetLocalTFromCurrentTake(Seconds(1) / 2)[0], 7) << "it waits elsewhere";

    // What ends in a tangent of its own keeps it, whatever follows.
    for (const string cut : {"LINEAR", "STEP", "BEZIER"}) {
        ASSERT_TRUE(Read(File("<node id='n'><translate sid='t'>0 0 0</translate></node>",
                              Animation("n/t.X", "0 100 300", 3, 1,
                                        Source("u", "0 1 1", 3) + Source("i", "0 0 0", 3) +
                                            "<source id='k'><Name_array count='3'>BEZIER " + cut +
                                            " BEZIER</Name_array></source>",
                                        names + "<input semantic='IN_TANGENT' source='#i'/>"))));
        EXPECT_EQ(Node("n")->LclTranslation.GetKFCurve("X")->KeyGetLeftDerivative(1), 0) << cut;
    }
}

TEST_F(ColladaReader, NamesWhatItLeavesOut)
{
    // Each case swaps one piece of the puppet for one that the reader doesn't support. It must
    // still read the rest and name the piece in a detail. The expected text is a part of the
    // details, because the puppet causes others by itself.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"1.4.1", "1.3.1", "Old Collada format (1.3.1)."},
        {"1.4.1", "1.5.0", "Collada format 1.5.0 newer than"},
        {"Z_UP", " Z_UP", "Unrecognized up_axis value:  Z_UP"},
        {"0.5", "0", "too small or invalid: 0. Using 1 instead."},
        {"</COLLADA>", "<extra/></COLLADA>", "unknown structure in the main structure: <extra>"},
        {"<scene>", "<library_force_fields/><scene>", "library type not supported: library_force_fields"},
        {"<scene>", "<library type='LIGHT'/><scene>", "structure library is deprecated in Collada 1.4."},
        {"<node id=\"prop\">", "<asset><unit/></asset><evaluate_scene/><node><asset/>",
         "structure unit is not supported."},
        {"<node id=\"prop\">", "<node><instance_node url='#x'/>", "Node not found: #x"},
        {"<color>1 0 0 1</color>", "<param ref='x'/>", "structure param is not supported."},
        {"<diffuse><color>1 0 0 1</color>", "<index_of_refraction/><diffuse><color>1 0 0 1</color>",
         "Material parameter not supported: index_of_refraction"},
        {"</phong>",
         "</phong><extra><technique profile='FCOLLADA'><bump><texture "
         "texture='sampler'/></bump></technique></extra>",
         "Material parameter not supported: bump"},
        {"url=\"#rough\"/>", "url='#rough'><setparam/></instance_effect>",
         "structure setparam is not supported."},
        {"texture=\"rooted\"", "texture='x'", "ERROR: Image not found: x"},
        {"semantic=\"NORMAL\"", "semantic='TEXTANGENT'", "Unknown property for polygons: TEXTANGENT"},
        {"<falloff_angle>", "<falloff_exponent/><falloff_angle>", "not supported by NYX: <falloff_exponent>"},
        {"</sampler2D>", "<wrap_t>MIRROR</wrap_t></sampler2D>", "texture parameter not supported: wrap_t"},
        {"<sampler2D>", "<sampler2D><source/>", "ERROR: Image not found: "},
        {"Weight1", "0", "Could not get shape channel for shape 0, node: body"},
        {"source=\"#move\"", "source='#x'", "could not find curve for target knee/matrix"},
        {"<library_visual_scenes>",
         "<library_geometries><geometry id='path'><spline/></geometry></library_geometries>"
         "<library_visual_scenes><visual_scene><node><instance_geometry url='#path'/></node></visual_scene>",
         "Unrecognized geometry element: spline"},
        {"<geometry id=\"smile\">", "<geometry id='smile'><convex_mesh/></geometry><geometry>",
         "could not add shape smile"},
        {"<vertices id=\"vertices\">", "<vertices id='vertices'><input semantic='TANGENT' source='#points'/>",
         "TANGENT not supported in vertices input"},
        {"<library_effects>", "<library_effects><effect id='shader'><profile_CG/></effect>",
         "no common profile found for library shader"},
        {"<instance_visual_scene url=\"#stage\"/>", "", "Visual scene stage is not in <scene>"},
    };
    for (auto [from, to, detail] : cases) {
        EXPECT_TRUE(Read(Puppet(from, to))) << to;
        EXPECT_THAT(Details(), HasSubstr(detail));
        // Users see the same texts in the message of the importer, but without the words for the
        // kind.
        EXPECT_EQ(mMessage, WithoutKinds(Details()));
    }
    // A document without any scene is still a good one.
    EXPECT_TRUE(Read("<COLLADA version='1.4.1'><asset/><library_materials/></COLLADA>"));
    // Most programs make no notification.
    KNyxUserNotification::Destroy(mManager);
    // Written and imported by hand, because Read would make a notification again. Without one the
    // message must still be collected, and Details can't be asked.
    std::ofstream(mFolder / "a.dae") << Puppet("<node id=\"prop\">", "<node><instance_node url='#x'/>");
    EXPECT_TRUE(Import(mFolder / "a.dae", mScene));
    EXPECT_THAT(mMessage, HasSubstr("Node not found: #x\n"));
}

TEST_F(ColladaReader, RefusesDamagedFilesWithADetail)
{
    // Each entity holds the one before 20 times, so the last stands for 10 * 20^9, about 5 * 10^12
    // letters. The reader has to refuse this without writing them out.
    string entities = "<!DOCTYPE COLLADA [<!ENTITY e0 'aaaaaaaaaa'>";
    for (char i = '1'; i <= '9'; ++i) {
        entities += string("<!ENTITY e") + i + " '";
        for (int j = 0; j < 20; ++j)
            entities += string("&e") + char(i - 1) + ";";
        entities += "'>";
    }
    const string source = "ERROR: reading array in <source>: ";
    // An empty detail is contained in any text, so for these cases the general error below is what
    // counts. Many of the others move one number just past its array: with 4 points, index 3 is
    // the last, so 4 fails. Counts of 2000000000 must be refused before memory is asked for or
    // sums wrap.
    const std::tuple<string, string, string> cases[] = {
        {"</scene>\n</COLLADA>", "", ""},
        {"<COLLADA", entities + "]><COLLADA a='&e9;'", ""},
        {"1.4.1", "1", "Bad syntax for version number (1)"},
        {"<asset>", "<scene/><asset>", "<asset> node not found, at node: <scene>"},
        {"</COLLADA>", "<library_lights/></COLLADA>", "extra structure at the end"},
        {"url=\"#stage\"", "url='stage'", "Scene not found: stage"},
        {"<node id=\"prop\">", "<node><wobble/>", "structure wobble unknown\n"},
        {"url=\"#rig\"", "url='#x'", "Library not found: #x"},
        {"morph source=\"#shape\"", "morph source='#rig'", "Library not found for controller target: #rig"},
        {"<node id=\"decoy\"", "<node id='knee' type='JOINT'", "link has two joints"},
        {"url=\"#rough\"", "url='#x'", "Effect not found: #x"},
        {"accessor count=\"4\"", "accessor count='2000000000'", source + "#points"},
        {"accessor count=\"2\" stride=\"2\"", "accessor count='2'", source + "#uvs"},
        {"0 0 2 0 3 0", "0 0 2 0 4 0", source + "#vertices"},
        {"0 0 2 0 3 0", "0 0 2 0 3 1", source + "#normals"},
        {"0 0 2 0 3 0", "0 0 2 0 3", source + "#vertices"},
        {"#normals\" offset=\"1", "#normals\" offset=\"2000000000", source + "#vertices"},
        {" set=\"0\"", " set='256'", source + "#uvs"},
        {"source=\"#uvs\"", "source='#x'", "source \"#x\" not found as <source> for <input>"},
        {"1 0 2 1</vcount>", "1 0 2000000000</vcount>", source + "#weights"},
        {"1 0 2 1</vcount>", "1 0 0 0 2</vcount>", source + "#face"},
        {"<v>0 0", "<v>0 3", source + "#weights"},
        {"face.weights(", "x(", "shape not found for animation: x(Weight1)"},
        {"0 90<", "0<", source + "#angle"},
    };
    for (const auto& [from, to, detail] : cases) {
        EXPECT_FALSE(Read(Puppet(from, to))) << to;
        EXPECT_THAT(Details(), HasSubstr(detail));
        EXPECT_THAT(Details(), HasSubstr("ERROR: Unable to parse xml/dae file\n"));
        // The error comes last and is not part of the message, so the two together are all the
        // details.
        EXPECT_EQ(mMessage + mError, WithoutKinds(Details()));
    }
}

TEST_F(ColladaReader, ReadsDeepTreesAndLongArrays)
{
    // A reader that calls itself once for each level would run out of stack at this depth, both
    // for nodes and for animations without any content.
    constexpr int kDepth = 100'000;
    string opened, closed, animations;
    for (int i = 0; i < kDepth; ++i) {
        opened += "<node id='n" + std::to_string(i) + "'>";
        closed += "</node>";
        animations += "<animation>";
    }
    for (int i = 0; i < kDepth; ++i)
        animations += "</animation>";
    ASSERT_TRUE(Read(File(opened + closed, "<library_animations>" + animations + "</library_animations>")));
    // Counts all levels, so a tree that was cut off somewhere would be seen.
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(true), kDepth);

    // The three numbers have 20 million blanks between them, so the text is long although the
    // array is short.
    ASSERT_TRUE(Read(MeshFile(Source("p", "1 2" + string(20'000'000, ' ') + "3", 1, 3) +
                              "<vertices><input semantic='POSITION' source='#p'/></vertices>")));
    EXPECT_EQ(Node("n")->GetMesh()->GetControlPoints()[0], KNyxVector4(1, 2, 3));
}

TEST_F(ColladaReader, EachInstanceOfAComponentHasAllThatItHolds)
{
    // Takes the puppet's scene apart by inserting tags. What stood before the hip bone becomes the
    // component puppet, the hip bone is a component itself, and what begins with the statue goes
    // into rest. The first component instances the two others, which come after it. Each insertion
    // goes to the first place where its text occurs, so their order matters.
    string text = Puppet("<library_visual_scenes>\n  <visual_scene id=\"stage\">",
                         "<library_nodes><node id='puppet'><instance_node url='#hip-bone'/>");
    auto insert = [&](const char* before, const char* inserted) { text.insert(text.find(before), inserted); };
    insert("<node id=\"hip-bone\"", "<instance_node url='#rest'/></node>");
    insert("<node id=\"statue\"", "<node id='rest'>");
    insert("</visual_scene>",
           "</node></library_nodes><library_visual_scenes><visual_scene id='stage'>"
           "<node id='left'><instance_node url='#puppet'/></node>"
           "<node id='right'><translate>10 0 0</translate><instance_node url='#puppet'/></node>");
    ASSERT_TRUE(Read(text)) << Details();
    std::vector<KNyxNode*> parts[2];
    for (int i : {0, 1}) {
        // The walk gives the starting node first and then those below in a fixed order, so equal
        // places in the two lists are the same part of each copy.
        for (KNyxNodeWalk walk(*Node(i ? "right" : "left")); KNyxNode* node = walk.Next();)
            parts[i].push_back(node);
    }
    ASSERT_EQ(parts[0].size(), 12u);
    ASSERT_EQ(parts[1].size(), 12u);
    auto getPlace = [](KNyxNode* node) { return node->GetGlobalFromCurrentTake(Seconds(2)).GetT(); };
    EXPECT_EQ(getPlace(Node("knee")), KNyxVector4(-2, 0, 0));
    int jointCount = 0;
    for (size_t i = 0; i < parts[0].size(); ++i) {
        KNyxNode *node = parts[0][i], *copy = parts[1][i];
        SCOPED_TRACE(node->GetName());
        // Compared after 2 seconds and not at rest, so the copy must have the animation as well,
        // and the 10 of the right node must apply to every part.
        EXPECT_EQ(getPlace(node) + KNyxVector4(10, 0, 0), getPlace(copy));
        EXPECT_EQ(node->GetNodeAttribute()->GetAttributeType(), copy->GetNodeAttribute()->GetAttributeType());
        ASSERT_EQ(node->GetMaterialCount(), copy->GetMaterialCount());
        for (int j = 0; j < node->GetMaterialCount(); ++j)
            EXPECT_EQ(node->GetMaterial(j), copy->GetMaterial(j));
        for (size_t j = 0; node->GetMesh() && j < GetClusters(*node->GetMesh()).size(); ++j) {
            // Finds the place of the joint in the left copy. The skin of the right copy must use
            // the joint at the same place of its own list, or it would follow the left puppet.
            const auto joint = std::ranges::find(parts[0], GetClusters(*node->GetMesh())[j]->GetLink());
            if (joint == parts[0].end()) // the one that the file lacks
                continue;
            EXPECT_EQ(GetClusters(*copy->GetMesh())[j]->GetLink(),
                      parts[1][size_t(joint - parts[0].begin())]);
            ++jointCount;
        }
    }
    // The hip bone and the knee. Without this count the loop would also pass if it found no joint
    // at all.
    EXPECT_EQ(jointCount, 2);

    // For a skin that stands beside them, all copies of a joint are one.
    EXPECT_TRUE(Read(Puppet("<node id=\"decoy\"", "<instance_node url='#knee'/><node id=\"decoy\"")))
        << Details();
}

TEST_F(ColladaReader, NodesOfComponentsStandWhereTheyAreInstanced)
{
    // Where a component is used again, its copies get a suffix. The first use keeps the name, and
    // a component that nobody uses doesn't appear. A node that holds itself, directly or through
    // another one, is expanded once and then left out with a message. An instance that isn't found
    // still leaves an empty node with its own id.
    const std::tuple<string, string, string, string> cases[] = {
        // the scene, the components, the names with a point for each node above, and the message
        {"<node id='a'><instance_node url='#b'/></node><instance_node url='#d'/>",
         "<node id='b'><node id='c'/><instance_node url='#d'/></node><node id='d'/><node id='unseen'/>",
         "a .b ..c ..d d_ncl1_1", ""},
        {"<node id='a'><node id='b'/></node><node id='c'><instance_node url='#a'/></node>", "",
         "a .b c .a_ncl1_1 ..b_ncl1_1", ""},
        {"<node id='a'><node id='b'><instance_node url='#a'/></node><node id='c'/></node>", "", "a .b .c",
         "Node a holds itself. This instance will not be imported.\n"},
        {"<node id='a'><instance_node url='#b'/></node>",
         "<node id='b'><instance_node url='#c'/></node><node id='c'><instance_node url='#b'/></node>",
         "a .b ..c", "Node b holds itself. This instance will not be imported.\n"},
        {"<node id='a'><instance_node id='b' url='#x'/><instance_node id='c' url='other.dae#d'/></node>",
         "<node id='d'/>", "a .b .c", "Node not found: #x\nNode not found: other.dae#d\n"},
        {"<node id='a'><instance_node url='#top'/></node>",
         "<node id='top'><instance_camera url='#c'/></node>", "a", "Camera top will not be imported.\n"},
    };
    for (const auto& [nodes, components, names, message] : cases) {
        ASSERT_TRUE(Read(File(nodes, "<library_nodes>" + components + "</library_nodes>"))) << Details();
        string found;
        KNyxNodeWalk walk(*mScene->GetRootNode());
        // Skips the root, which the walk gives first. Its children have depth 1 and therefore no
        // point.
        walk.Next();
        while (const KNyxNode* node = walk.Next())
            found += (found.empty() ? "" : " ") + string(size_t(walk.GetDepth() - 1), '.') + node->GetName();
        EXPECT_EQ(found, names);
        EXPECT_EQ(mMessage, message);
    }

    // Each holds the one before twice, and the first one itself. What is left out counts as well.
    string components = "<node id='n0'>";
    for (int i = 0; i < 100; ++i)
        components += "<instance_node url='#n0'/>";
    components += "</node>";
    // The last one holds 2^14 = 16384 times the first, and each of those tries to hold itself 100
    // times, which makes over 1.6 million. The nodes that would really be made are no more than
    // 32767, so a limit on those alone would not stop this.
    for (int i = 1; i <= 14; ++i) {
        const string inner = "<instance_node url='#n" + std::to_string(i - 1) + "'/>";
        components += "<node id='n" + std::to_string(i) + "'>" + inner + inner + "</node>";
    }
    EXPECT_FALSE(Read(File("<node><instance_node url='#n14'/></node>",
                           "<library_nodes>" + components + "</library_nodes>")));
    EXPECT_THAT(Details(), HasSubstr("instance_node makes more than 1000000 nodes"));
}

TEST_F(ColladaReader, AnEmptyMeshHasNoPoints)
{
    ASSERT_TRUE(Read(MeshFile(""))) << Details();
    EXPECT_EQ(Node("n")->GetMesh()->GetControlPointsCount(), 0);
    // A mesh with sources but without vertices has no positions and is refused, unlike the one
    // that has nothing at all.
    EXPECT_FALSE(Read(MeshFile(Source("p", "1 2 3", 1, 3))));
}
