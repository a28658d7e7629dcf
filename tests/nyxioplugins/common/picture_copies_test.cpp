/*
 * Checks how pictures are copied next to an exported file: the names the copies get, what happens
 * when another program writes to the same folder meanwhile, and which file a texture stands for
 * once its project has moved. The naming tests call KPictureCopies directly. The others build a
 * small text project with MakeProject and send it through Import and Export, so that a picture
 * must be found again after several changes of folder and format.
 */
#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"

#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/fault_injection.h"
#include "tests/scene/scene_fixture.h"
#include "tests/temporary_folder.h"

#include <fstream>

namespace
{

// Import and Export use EXPECT, since ASSERT cannot be used in a function that returns a value; a
// failure is recorded and the test goes on.
class PictureCopies : public SceneTest
{
protected:
    // Takes the format from the file found at the path, so one function reads native, OBJ, VTS and
    // DAE files. Each call fills a new scene.
    KNyxScene* Import(const std::string& path)
    {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        int format = -1;
        mManager->GetIOPluginRegistry()->DetectFileFormat(path.c_str(), format);
        importer->SetFileFormat(format);
        EXPECT_TRUE(importer->Initialize(path.c_str()) && importer->Import(scene)) << path;
        return scene;
    }

    // Picks the writer by its description because the extension is not enough: two of the native
    // writers used below share "nyx".
    void Export(KNyxScene* scene, const std::string& path, const char* writer)
    {
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByDescription(writer));
        EXPECT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(scene)) << writer;
    }
};

TEST_F(PictureCopies, NamesAreShortUniqueAndNeverThoseOfOtherFiles)
{
    const KTemporaryFolder from, to;
    // The link leads to a file that does not exist. Writing to link.png would create "victim" in
    // the other folder, which is checked further down.
    std::filesystem::create_symlink(from / "victim", to / "link.png");
    KString message;
    KPictureCopies copies((to / "").c_str(), KPictureCopies::eShortNames, message);
    // Makes the name taken without a file being there, and in any case of letters: out.vts further
    // down has to become out1.vts.
    copies.Reserve("OUT.vts");
    // Short names have at most 12 bytes with their extension. "long.picture.png" is cut to
    // "long.pic.png"; "long.picnic.png" would give the same, so a digit replaces its last letter;
    // "LONG.PIC.PNG" clashes with both when case is ignored and gets a 2. A source that comes
    // again keeps its first name. In "sieben_öl.png" the cut would fall within the two bytes of
    // "ö", so the whole letter goes. The order of the rows matters, as each relies on the names
    // given before.
    const std::pair<const char*, const char*> cases[] = {{"ninechars.tg", "ninechars.tg"},
                                                         {"long.picture.png", "long.pic.png"},
                                                         {"long.picnic.png", "long.pi1.png"},
                                                         {"LONG.PIC.PNG", "LONG.PI2.PNG"},
                                                         {"long.picture.png", "long.pic.png"},
                                                         {"a_long_one.tiff", "a_long_.tiff"},
                                                         {"sieben_öl.png", "sieben_.png"},
                                                         {"link.png", "link1.png"},
                                                         {"out.vts", "out1.vts"}};
    for (const auto& [source, name] : cases) {
        std::ofstream(from / source) << source;
        KNyxTexture* texture = KNyxTexture::Create(mManager, "");
        texture->SetFileName((from / source).c_str());
        EXPECT_STREQ(copies.Add(*texture), name);
        // Each source holds its own name, which has no spaces, so reading one word shows whose
        // content the copy has.
        std::string content;
        std::ifstream(to / name) >> content;
        EXPECT_EQ(content, source);
    }
    EXPECT_STREQ(message, "");
    // That there is a file of its name tells nothing of whose it is.
    EXPECT_STREQ(copies.Add(KString(from / "lost.png")), "lost.png");
    // Another's file already has the wanted name, but the source is missing, so the message must
    // still report it.
    std::ofstream(to / "kept.png") << "another";
    EXPECT_STREQ(copies.Add(KString(from / "kept.png")), "kept.png");
    EXPECT_EQ(KString::ViewOf(message), "Unable to locate texture file \"" + from / "lost.png" + "\".\n" +
                                            "Unable to locate texture file \"" + from / "kept.png" + "\".\n");
    EXPECT_FALSE(std::filesystem::exists(from / "victim"));
    // The folder may be the home of a user.
    for (const char* hidden : {".profile", ".wood.png"}) {
        // Both files start like a Radiance picture, so the content alone does not decide: .profile
        // must stay behind and .wood.png be copied.
        std::ofstream(from / hidden) << "#?RGBE\n";
        copies.Add(KString(from / hidden));
    }
    EXPECT_FALSE(std::filesystem::exists(to / ".profile"));
    EXPECT_TRUE(std::filesystem::exists(to / ".wood.png"));
}

// Lets a rival file turn up at each point where the copying looks at the folder, and expects the
// returned name to hold the right content every time.
TEST_F(PictureCopies, MayMeetAnotherAtAnyMoment)
{
    const KTemporaryFolder from;
    const KString source = (from / "a.png").c_str();
    std::ofstream(source.Buffer()) << "mine";
    const struct
    {
        // A file "old" with this content is there from the start, and the rival takes the name
        // "taken". In the first case a.png is occupied, so the copy would go to a1.png, just where
        // the rival appears.
        const char *old, *content, *taken;
    } cases[] = {{"a.png", "old", "a1.png"}, {"a_1.png", "mine", "a.png"}};
    for (const auto& [old, content, taken] : cases) {
        // The look at which the rival comes moves on by one each round. The first round in which
        // it does not come at all is the last, as the copying then needed fewer looks than that.
        for (int look = 1, isLast = false; !isLast; ++look) {
            const KTemporaryFolder to;
            std::ofstream(to / old) << content;
            const KRival rival(to / taken, "other", look);
            KString message;
            const KString name =
                KPictureCopies((to / "").c_str(), KPictureCopies::eAnyLength, message).Add(source);
            EXPECT_TRUE(HaveSameContent(source, (to / name.Buffer()).c_str())) << name << " " << look;
            isLast = !rival.HasCome();
        }
    }
}

/// As other programs write it, without a record for the picture itself.
std::string MakeProject(const char* names)
{
    // The given lines become the body of texture 4, so they must be whole properties, and
    // backslashes go in as they are. The connections lead from the root 0 to the mesh node 1, its
    // geometry 2 and material 3, and the texture colors that material.
    return std::string(R"(; NYX 7.0.0 project file
NYXHeaderExtension: {
NYXHeaderVersion: 1003
NYXVersion: 7000
}
Definitions: {
ObjectType: "Model"
ObjectType: "Geometry"
ObjectType: "Material"
ObjectType: "Texture"
}
Objects: {
Model: 1, "Model::", "Mesh" {
Properties70: {
P: "DefaultAttributeIndex", "int", "Integer", "",0
}
}
Geometry: 2, "Geometry::", "Mesh" {
Vertices: 0,0,0,1,0,0,0,1,0
PolygonVertexIndex: 0,1,-3
LayerElementMaterial: 0 {
MappingInformationType: "AllSame"
ReferenceInformationType: "IndexToDirect"
Materials: 0
}
Layer: 0 {
LayerElement: {
Type: "LayerElementMaterial"
TypedIndex: 0
}
}
}
Material: 3, "Material::", "" {
}
Texture: 4, "Texture::", "" {
)") + names +
           R"(
}
}
Connections: {
C: "OO",1,0
C: "OO",2,1
C: "OO",3,1
C: "OP",4,3, "DiffuseColor"
}
)";
}

TEST_F(PictureCopies, AreThoseOfTheProjectWhereverItLies)
{
    const KTemporaryFolder project;
    std::filesystem::create_directory(project / "maps");
    std::ofstream(project / "maps/a.png") << "picture";
    // The folders under "/old" and "C:\old" are not those of the project, so the last two cases
    // depend on the relative name, once with slashes and once with backslashes.
    for (const char* names : {"FileName: \"maps/a.png\"", "RelativeFilename: \"maps/a.png\"",
                              "FileName: \"/old/maps/a.png\"\nRelativeFilename: \"maps/a.png\"",
                              "FileName: \"C:\\old\\a.png\"\nRelativeFilename: \"maps\\a.png\""}) {
        std::ofstream(project / "scene.nyx") << MakeProject(names);
        KNyxScene* scene = Import(project / "scene.nyx");
        // Straight from the project, and by way of native files in other folders.
        for (const char* native : {"", "NYX 7.0 binary (*.nyx)", "NYX binary (*.nyx)"}) {
            const KTemporaryFolder between;
            if (*native) {
                Export(scene, between / "scene.nyx", native);
                scene = Import(between / "scene.nyx");
            }
            for (const auto& [writer, name] : {std::pair("Ostra OBJ (*.obj)", "out.obj"),
                                               {"Vantor Studio VTS (*.vts)", "out.vts"},
                                               {"Collada DAE (*.dae)", "out.dae"}}) {
                const KTemporaryFolder folder;
                Export(scene, folder / name, writer);
                const auto* texture = Import(folder / name)->GetSrcObject<KNyxTexture>();
                EXPECT_TRUE(texture && IsRegularFile(texture->GetFileName()))
                    << names << ", " << native << ", " << name;
            }
        }
    }
}

// The relative name read from the project may stand in for a missing file only while the texture
// still asks for a picture of that name.
TEST_F(PictureCopies, AreNeverThoseOfAFormerPicture)
{
    const KTemporaryFolder project;
    std::ofstream(project / "a.png") << "picture";
    std::ofstream(project / "scene.nyx") << MakeProject("RelativeFilename: \"a.png\"");
    auto* texture = Import(project / "scene.nyx")->GetSrcObject<KNyxTexture>();
    // The folder is wrong but the name is still a.png, so the picture of the project is found.
    texture->SetFileName("/missing/a.png");
    EXPECT_EQ(FindPicture(*texture).path, (project / "a.png").c_str());
    // Now another picture is meant. Falling back to a.png would show the wrong one, so the missing
    // path is returned as it is.
    texture->SetFileName("/missing/b.png");
    EXPECT_EQ(FindPicture(*texture).path, "/missing/b.png");
}

} // namespace
