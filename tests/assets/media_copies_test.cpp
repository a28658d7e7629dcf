/*
 * Checks that pictures and shaders follow their libraries and scenes when these are copied,
 * imported, written or packed. The tests put small files into a temporary folder, each with a text
 * that tells it from the others, and name them in urls of objects. Then they write, often delete
 * or edit the originals, read the result with a new reader and compare the texts that the urls
 * lead to. Many files share a name on purpose, so that a url which leads to the wrong one shows up
 * as a wrong text. Options, the current folder and the manager outlast a single call, so tests
 * that change them either restore or replace them.
 */
#include "nyxfilesdk/assets/asset_reader.h"
#include "nyxfilesdk/assets/asset_writer.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "nyxfilesdk/utilities/shader_dependency.h"
#include "nyxfilesdk/utilities/xref_copy.h"
#include "tests/fault_injection.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

namespace
{

// Offers the helpers that make files, libraries and assets below mFolder. Names are given relative
// to that folder and turned into full paths, so tests don't depend on the current folder.
class MediaCopies : public ManagerTest
{
protected:
    KString Path(const std::string& name) const { return (mFolder / name).c_str(); }
    // Makes missing parent folders, replaces former content and returns the full path, so a call
    // can stand where a url is needed. Some tests call it only to get a folder, as writers are
    // given paths in folders that exist. The stream is a temporary, so the file is closed before
    // the path is returned.
    KString Put(const std::string& name, const std::string& content) const
    {
        fs::create_directories(fs::path(mFolder / name).parent_path());
        std::ofstream(mFolder / name) << content;
        return Path(name);
    }
    // "?" stands for a file that can't be read, which keeps it apart from an empty one, whose
    // content is "".
    static std::string Read(const KString& path)
    {
        std::string content;
        return platform::ReadFile(path, content) ? content : "?";
    }
    // Only sets the urls and writes no file. They give the library a folder, against which
    // relative urls such as "a.png" are resolved.
    KNyxLibrary* MakeLibrary(const char* file)
    {
        KNyxLibrary* library = KNyxLibrary::Create(mManager, "");
        library->GetDocumentInfo()->DocumentUrl.Set(nyxURI(Path(file)));
        library->GetDocumentInfo()->SrcDocumentUrl.Set(nyxURI(Path(file)));
        return library;
    }
    // The urls are separated by "|". All these objects are called "asset", so tests with more than
    // one tell them apart by index or by the returned property.
    static KNyxProperty AddAsset(KNyxLibrary* library, const KString& urls)
    {
        KNyxProperty map =
            KNyxProperty::Create(KNyxObjectMetaData::Create(library, "asset"), "map", DTXRefUri);
        map.Set(urls);
        return map;
    }
    /// What the files of the property hold.
    std::string Contents(const KNyxProperty& property) const
    {
        std::string contents;
        // Joins the texts in the order of the urls: "a.png|b.png" gives "ab", or "a?" if the
        // second can't be resolved or read.
        for (int i = 0; i < KNyxXRefManager::GetUrlCount(property); ++i) {
            KString path;
            contents += mManager->GetXRefManager().GetResolvedUrl(property, i, path) ? Read(path) : "?";
        }
        return contents;
    }
    // Resolves the name from the texture's document, so it also works for relative names. Tests
    // that pass GetFileName to Read directly ask for more: a name that can be opened as it is.
    std::string Find(const KNyxTexture* texture) const
    {
        KString path;
        return mManager->GetXRefManager().GetResolvedUrl(texture->GetFileName(), texture->GetDocument(), path)
                   ? Read(path)
                   : "?";
    }
    // The script first changes to the temporary folder, so it can use plain file names. A failed
    // assert or an exception gives an exit code other than 0, and so false.
    bool RunPython(const std::string& code) const
    {
        Put("run.py", "import os, zipfile\nos.chdir(os.path.dirname(__file__))\n" + code);
        return std::system("python3 " + Path("run.py")) == 0;
    }

    // GoogleTest makes a new fixture for each test, so each one starts with a folder of its own.
    KTemporaryFolder mFolder;
};

// Copies five urls of one property into a folder where a wood.png already lies, which another
// asset names. The copies must not replace it or each other.
TEST_F(MediaCopies, EqualNamesStayApartAndVariantsFollow)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    Put("in/maps/2/m.png", "2"), Put("in/maps/1/m.png", "1"), Put("in/maps/10/m.png", "X"), Put("up.png", "");
    // The indices used below are 0 and 1 for the two wood.png, 2 for the numbered picture, 3 for
    // the one above the library's folder and 4 for the missing one.
    const KNyxProperty map = AddAsset(library, Put("a/wood.png", "a") + "|" + Put("b/wood.png", "b") +
                                                   "|maps/2/m.png|../up.png|no.png");
    const KString before = map.Get<KString>();
    AddAsset(library, Put("out/wood.png", "old"));
    auto* copier = KNyxProcessorXRefCopy::Create(mManager, "");
    copier->OutputDirectory.Set(Path("out"));
    // Has to be set before the collection is processed, as RevertPropertyChanges below needs the
    // recorded values.
    copier->TrackUpdatedProperties.Set(true);
    ASSERT_TRUE(copier->ProcessCollection(library));

    // The existing wood.png stays, so a and b go to 0000 and 0001. Of the numbered folders, 2 is
    // named and 10 comes along as its variant, but 1, which lies before it, doesn't. The picture
    // from above the library lands directly in the output folder.
    const std::pair<const char*, const char*> files[] = {
        {"wood.png", "old"},   {"0000/wood.png", "a"}, {"0001/wood.png", "b"}, {"maps/1/m.png", "?"},
        {"maps/2/m.png", "2"}, {"maps/10/m.png", "X"}, {"up.png", ""}};
    for (auto [name, content] : files)
        EXPECT_EQ(Read(Path("out/") + name), content) << name;
    EXPECT_STREQ(KNyxXRefManager::GetUrl(map, 1), "0001\\wood.png");
    // A url whose file doesn't exist is left alone.
    EXPECT_STREQ(KNyxXRefManager::GetUrl(map, 4), "no.png");
    // One member goes away between the copy and the revert, which must cope with that and still
    // restore the map.
    library->GetMember(1)->Destroy();
    copier->RevertPropertyChanges();
    EXPECT_STREQ(map.Get<KString>(), before);
}

// A light names its picture itself, and ConnectVideos adds a video for the same file. Both have to
// change together, or the next save would go by an old name.
TEST_F(MediaCopies, AreNamedByTheLightsThatShowThem)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    auto* light = KNyxLight::Create(scene, "");
    KNyxNode::Create(scene, "lamp")->SetNodeAttribute(light);
    const KString gobo = Put("in/window.png", "");
    light->FileName.Set(gobo);
    scene->ConnectVideos();
    auto* copier = KNyxProcessorXRefCopy::Create(mManager, "");
    copier->OutputDirectory.Set(Path("out"));
    copier->TrackUpdatedProperties.Set(true);
    ASSERT_TRUE(copier->ProcessCollection(scene));
    EXPECT_STREQ(light->FileName.Get(), "window.png");
    scene->ConnectVideos(); // as a save does
    EXPECT_STREQ(scene->GetSrcObject<KNyxVideo>()->GetFileName(), "window.png");
    copier->RevertPropertyChanges();
    EXPECT_STREQ(light->FileName.Get(), gobo);
}

// The target already has an a.png in its media folder, so the imported one needs another place.
// The map is still valid after the import and must lead to the copies.
TEST_F(MediaCopies, ImportedAssetsBringTheirFiles)
{
    Put("from/a.png", "a"), Put("from/b.png", "b"), Put("to/lib.qmd/a.png", "own");
    KNyxLibrary* source = MakeLibrary("from/lib.nyx");
    const KNyxProperty map = AddAsset(source, "a.png|b.png");
    ASSERT_TRUE(MakeLibrary("to/lib.nyx")->ImportAssets(source));
    // With the source folder gone, "ab" can only come from files that the import copied.
    fs::remove_all(mFolder / "from");
    EXPECT_EQ(Contents(map), "ab");
    EXPECT_EQ(Read(Path("to/lib.qmd/a.png")), "own");
}

// Puts a wrong a.png into the current folder of the process. A relative url that is resolved there
// instead of beside the library yields "other".
TEST_F(MediaCopies, LieBesideTheirLibraryWhereverItsHostWorks)
{
    // Restores the current folder at the end of the test body, also after a failed ASSERT, and so
    // before the fixture removes the temporary folder.
    const KAtEnd goBack{[former = fs::current_path()] { fs::current_path(former); }};
    Put("in/a.png", "a"), Put("other/a.png", "other"), Put("from/b.png", "b");
    KNyxLibrary *library = MakeLibrary("in/lib.nyx"), *source = MakeLibrary("from/lib.nyx");
    // The source url is relative here and only makes sense together with the working folder that
    // is set next.
    library->GetDocumentInfo()->SrcDocumentUrl.Set(nyxURI("lib.nyx"));
    library->GetDocumentInfo()->SetWorkingFolder(Path("in"));
    const KNyxProperty map = AddAsset(library, "a.png");
    AddAsset(source, "b.png");
    fs::current_path(mFolder / "other");
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WritePackagedReferenceLibrary(*library, Path("lib.nyz")));
    EXPECT_EQ(Contents(map), "a");
    ASSERT_TRUE(library->ImportAssets(source));
    EXPECT_EQ(Read(Path("in/lib.qmd/b.png")), "b");
}

// The media folder of the library is a link to a folder of the user, which has a file of the same
// name as the picture. Writing must not replace that file through the link.
TEST_F(MediaCopies, ReplaceNothingWhereAMediaFolderIsALink)
{
    Put("in/authorized_keys", "of a stranger"), Put("user/authorized_keys", "mine");
    // The target of the link is relative to the folder in which the link lies, so it leads from
    // "in" to "user".
    fs::create_symlink("../user", mFolder / "in/lib.qmd");
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    AddAsset(library, "authorized_keys");
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WriteStandaloneLibrary(*library, Path("in/lib.nyx")));
    EXPECT_EQ(Read(Path("user/authorized_keys")), "mine");
    // With the original gone, the picture has to come from what the write stored, and it must be
    // the library's content, not "mine".
    fs::remove(mFolder / "in/authorized_keys");
    KNyxAssetReader reader(*mManager);
    ASSERT_TRUE(reader.ReadLibrary(Path("in/lib.nyx")));
    EXPECT_EQ(Contents(reader.GetLibrary()->GetSrcObject<KNyxObjectMetaData>()->FindProperty("map")),
              "of a stranger");
}

// The second asset already lies in the media folder under 0001, and scenes may refer to it there.
// Neither packing nor writing may move it, although another wood.png comes before it in the
// library.
TEST_F(MediaCopies, StayWhereScenesNameThem)
{
    // Two materials with pictures of that name were deleted, and a new one has come.
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    AddAsset(library, Put("new/wood.png", "teak"));
    const KNyxProperty map = AddAsset(library, Put("in/lib.qmd/0001/wood.png", "oak"));
    KNyxAssetWriter writer(*mManager);
    writer.UseNyx6Format(true);
    ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*library, Path("lib.nyz")));
    EXPECT_TRUE(KNyxAssetReader(*mManager).ReadPackagedLibrary(Path("lib.nyz"), Path("out/lib.nyx")));
    // The package is unpacked under another folder, but the place below lib.qmd is the same.
    EXPECT_EQ(Read(Path("out/lib.qmd/0001/wood.png")), "oak");
    ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("in/lib.nyx")));
    EXPECT_EQ(Contents(map), "oak");
    KNyxAssetReader reader(*mManager);
    ASSERT_TRUE(reader.ReadLibrary(Path("in/lib.nyx")));
    // Index 1 is the oak, as assets are read in the order in which they were added.
    const auto* asset = reader.GetLibrary()->GetSrcObject<KNyxObjectMetaData>(1);
    EXPECT_STREQ(asset->FindProperty("map").Get<KString>(), "0001\\wood.png");
}

// Writes the same library again and again while its pictures change, in both formats. A copy has
// to be renewed in its place when its original was edited, and a new picture of the same name must
// not take that place.
TEST_F(MediaCopies, FollowPicturesThatAreEditedBetweenTwoSaves)
{
    for (const bool isOlder : {false, true}) {
        // The second round must not find the copies of the first.
        fs::remove_all(mFolder / "out");
        fs::create_directories(mFolder / "out/new");
        KNyxLibrary* library = MakeLibrary("in/lib.nyx");
        const auto add = [&](const char* name, const KString& picture) {
            KNyxTexture::Create(library, name)->SetFileName(picture);
        };
        KNyxAssetWriter writer(*mManager);
        writer.UseNyx6Format(isOlder);
        add("oak", Put("in/oak/wood.png", "oak"));
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("out/lib.nyx")));
        // Same path, new content: the next write must update lib.qmd/wood.png and not put the
        // edited picture beside it.
        Put("in/oak/wood.png", "edited");
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("out/lib.nyx")));
        EXPECT_EQ(Read(Path("out/lib.qmd/wood.png")), "edited");
        // What was unpacked from another file has no place here yet, and levels name that of the oak.
        add("elm", Put("in/elm.qmd/wood.png", "elm"));
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("out/lib.nyx")));
        EXPECT_EQ(Read(Path("out/lib.qmd/wood.png")), "edited");
        EXPECT_EQ(Read(Path("out/lib.qmd/0000/wood.png")), "elm");

        // From here on the copies of the last write are the only source, so writing to another
        // folder has to take the pictures from out/lib.qmd.
        fs::remove_all(mFolder / "in");
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("out/new/lib.nyx")));
        KNyxAssetReader reader(*mManager);
        ASSERT_TRUE(reader.ReadLibrary(Path("out/new/lib.nyx")));
        EXPECT_EQ(Find(reader.GetLibrary()->GetSrcObject<KNyxTexture>(0)), "edited");
        EXPECT_EQ(Find(reader.GetLibrary()->GetSrcObject<KNyxTexture>(1)), "elm");
    }
}

// Here the pictures in the library's own media folder are the ones that get edited. Whatever is
// written afterwards, elsewhere or over the library itself, must have the edited content and not
// that of an earlier copy or of the first original.
TEST_F(MediaCopies, OfAMasterAreAsEditedInAllThatIsWritten)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    KNyxTexture::Create(library, "oak")->SetFileName(Put("in/oak/wood.png", "oak"));
    AddAsset(library, Put("in/oak/grain.png", "oak"));
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WriteStandaloneLibrary(*library, Path("in/lib.nyx")));
    for (const char* content : {"edited", "again"}) {
        // A new manager stands for a new session, in which nothing is remembered from before. It
        // destroys the old library too, so the pointer is only used again after the reader has set
        // it.
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
        KNyxAssetWriter writer(*mManager);
        KNyxAssetReader reader(*mManager);
        ASSERT_TRUE(reader.ReadLibrary(Path("in/lib.nyx")));
        library = reader.GetLibrary();
        Put("kept/notes", "");
        // This copy is made before the edit, so an older version of both pictures exists elsewhere
        // when the next ones are written.
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("kept/lib.nyx")));
        Put("in/lib.qmd/wood.png", content), Put("in/lib.qmd/grain.png", content), Put("stick/notes", "");
        // Competes for the name wood.png, which the oak has to keep in each place.
        KNyxTexture::Create(library, "elm")->SetFileName(Put("in/elm/wood.png", "elm"));
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("stick/lib.nyx")));
        EXPECT_EQ(Read(Path("stick/lib.qmd/wood.png")), content);
        EXPECT_EQ(Read(Path("stick/lib.qmd/grain.png")), content);
        // The library must not have come to depend on the copies that were just made there.
        fs::remove_all(mFolder / "stick");
        // Writes the library over the file it was read from, where source and target of its
        // pictures are the same files.
        ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("in/lib.nyx")));
        KNyxAssetReader again(*mManager);
        ASSERT_TRUE(again.ReadLibrary(Path("in/lib.nyx")));
        EXPECT_EQ(Find(again.GetLibrary()->GetSrcObject<KNyxTexture>()), content);
        EXPECT_EQ(Read(Path("in/lib.qmd/grain.png")), content);
    }
}

// A level has copies of two textures whose files have the same name. It is saved in three formats
// and at two depths, and each file has to find the pictures once the originals are gone.
TEST_F(MediaCopies, GoAwayWithLevelsOfTheWrittenLibrary)
{
    KNyxLibrary* library = MakeLibrary("game/lib/lib.nyx");
    KNyxTexture::Create(library, "map")->SetFileName(Put("game/art/oak/wood.png", "oak"));
    KNyxTexture::Create(library, "map")->SetFileName(Put("game/art/elm/wood.png", "elm"));
    Put("game/lib/notes", ""), Put("game/levels/old/notes", "");
    KNyxScene* level = KNyxScene::Create(mManager, "");
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WriteStandaloneLibrary(*library, Path("game/lib/lib.nyx")));
    KNyxAssetReader reader(*mManager);
    // The textures are cloned from the library that was read back, so they name the written
    // pictures and not those in game/art.
    ASSERT_TRUE(reader.ReadLibrary(Path("game/lib/lib.nyx")));
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(library->CloneAsset(reader.GetLibrary()->GetSrcObject<KNyxTexture>(i), level));
    // The first file lies one folder deeper than the others, so its relative paths to the library
    // differ.
    const std::pair<const char*, const char*> files[] = {{"game/levels/old/7.nyx", "NYX 7.0 binary (*.nyx)"},
                                                         {"game/levels/7.nyx", "NYX 7.0 ascii (*.nyx)"},
                                                         {"game/levels/6.nyx", "NYX binary (*.nyx)"}};
    auto* exporter = KNyxExporter::Create(mManager, "");
    for (auto [file, format] : files) {
        exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByDescription(format));
        ASSERT_TRUE(exporter->Initialize(Path(file)) && exporter->Export(level));
    }
    fs::remove_all(mFolder / "game/art"); // which the author keeps
    // Nothing but the files may help with finding the pictures.
    mManager->Destroy();
    mManager = KNyxSdkManager::Create();
    for (auto [file, format] : files) {
        KNyxScene* sent = KNyxScene::Create(mManager, "");
        auto* importer = KNyxImporter::Create(mManager, "");
        ASSERT_TRUE(importer->Initialize(Path(file)) && importer->Import(sent));
        // "oakelm" needs both the right files and the right order; "oakoak" would mean that the
        // equal names were mixed up.
        EXPECT_EQ(Find(sent->GetSrcObject<KNyxTexture>(0)) + Find(sent->GetSrcObject<KNyxTexture>(1)),
                  "oakelm")
            << file;
    }
}

// The kit gets a clone of an asset while the picture is still empty. Each write of the kit has to
// fetch the present content from the original, so the copy in kit.qmd turns from "oak" into
// "edited".
TEST_F(MediaCopies, FollowTheOriginalsOfAKit)
{
    KNyxLibrary *library = MakeLibrary("in/lib.nyx"), *kit = MakeLibrary("kit/kit.nyx");
    const KNyxProperty map = AddAsset(library, Put("in/oak/wood.png", ""));
    ASSERT_TRUE(library->CloneAsset(map.GetNyxObject(), kit));
    for (const char* content : {"oak", "edited"}) {
        Put("in/oak/wood.png", content), Put("kit/notes", "");
        ASSERT_TRUE(KNyxAssetWriter(*mManager).WriteStandaloneLibrary(*kit, Path("kit/kit.nyx")));
        EXPECT_EQ(Read(Path("kit/kit.qmd/wood.png")), content);
    }
}

// Both libraries name a "wood.png" relative to their own folders. If the import kept that url, it
// would lead to the picture of the receiving library.
TEST_F(MediaCopies, ImportedTexturesKeepTheirPictures)
{
    Put("bought/wood.png", "bought"), Put("own/wood.png", "own"), Put("own/lib.qmd/oak.png", "other");
    KNyxLibrary *own = MakeLibrary("own/lib.nyx"), *bought = MakeLibrary("bought/lib.nyx");
    for (KNyxLibrary* library : {own, bought})
        KNyxTexture::Create(library, "")->SetFileName("wood.png");
    // Gives the imported texture a video as well, so the import has to deal with both.
    bought->ConnectVideos();
    const KNyxProperty map = AddAsset(bought, "wood.png");
    ASSERT_TRUE(own->ImportAssets(bought));
    fs::remove_all(mFolder / "bought");
    EXPECT_EQ(Contents(map), "bought");
    // The plain name already leads to own/wood.png, so the imported picture gets a numbered
    // folder.
    EXPECT_STREQ(map.Get<KString>(), "0000\\wood.png");
    EXPECT_EQ(Find(own->GetSrcObject<KNyxTexture>(0)) + Find(own->GetSrcObject<KNyxTexture>(1)), "ownbought");
}

TEST_F(MediaCopies, ShadersEndInOneFolder)
{
    // A shader may come from a stranger, and include any file of the machine.
    const std::string other = "#include \"" + std::string(Put("user/key", "secret")) + "\"\n";
    // Four cases in one shader: an include inside a comment, one with an absolute path, one from a
    // subfolder and one in angle brackets. The last two are different files called c.h, and the
    // first of them includes the shader in turn, so following includes has to come to an end.
    const KString shader =
        Put("s/a.fx", "// #include \"none.h\"\n" + other + "#include \"x/c.h\"\n#include <c.h>\n");
    Put("s/x/c.h", "#include <a.fx>"), Put("s/c.h", "top"), Put("work/mine", "");
    auto* table = KNyxBindingTable::Create(mManager, "");
    KNyxProperty urls = table->FindProperty("DescAbsoluteURL");
    // The first pass uses a folder that exists and holds a file of its own, the second leaves the
    // choice to the processor.
    for (const KString& folder : {Path("work/"), KString()}) {
        // Processing rewrites the urls, so each pass has to start from the shader again.
        urls.Set(shader);
        auto* processor = KNyxProcessorShaderDependency::Create(mManager, "");
        processor->RootProcessPath.Set(folder);
        ASSERT_TRUE(processor->ProcessObject(table));
        // Read only after processing, as an empty path is filled in then.
        const KString root = processor->RootProcessPath.Get();
        // The comment and the absolute include stay as they are, so the secret file isn't fetched.
        // x/c.h becomes c.h, and the other c.h becomes c1.h, both beside the shader.
        EXPECT_EQ(Read(root + "a.fx"),
                  "// #include \"none.h\"\n" + other + "#include \"c.h\"\n#include \"c1.h\"\n");
        EXPECT_EQ(Read(root + "c.h") + Read(root + "c1.h"), "#include \"a.fx\"top");
        // These are a.fx, c.h and c1.h. The absolute include isn't among them.
        EXPECT_EQ(KNyxXRefManager::GetUrlCount(urls), 3);
        processor->Destroy();
        EXPECT_EQ(Read(root + "a.fx"), "?");
        // Destroying the processor removes its copies in both passes, but the folder only if the
        // processor chose it.
        EXPECT_EQ(fs::exists(root.Buffer()), !folder.IsEmpty());
    }
}

// Three files called n.png, one with a relative url and two with absolute ones, have to come out
// of the package apart from each other. Writing must change neither the library nor the options of
// the host.
TEST_F(MediaCopies, APackageIsReadWithoutTheOriginals)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    Put("in/x/y/n.png", "n");
    const KNyxProperty map = AddAsset(library, "x/y/n.png|" + Put("in/far/n.png", "f"));
    const KString before = map.Get<KString>();
    KNyxTexture::Create(library, "texture")->SetFileName(Put("in/t/n.png", "t"));
    KNyxAssetWriter writer(*mManager);
    // A host sets its options once.
    const ScopedIOSettings off({"COLLAPSE EXTERNALS"}, false, "Export|AdvOptGrp|Nyx|");
    // The first write makes the texture's video.
    for (const char* name : {"first", "second"}) {
        ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*library, Path(name)))
            << writer.GetLastErrorString();
        // The library still belongs to the host after the write, so its urls must be those from
        // before, not the ones in the package.
        EXPECT_STREQ(map.Get<KString>(), before);
        EXPECT_EQ(Contents(map), "nf");
        EXPECT_EQ(Read(library->GetSrcObject<KNyxTexture>()->GetFileName()), "t");
    }
    EXPECT_TRUE(KNyxIOSettings::IOSettingsRef().GetBoolProp("Export|AdvOptGrp|Nyx|Animation", false));
    EXPECT_FALSE(
        KNyxIOSettings::IOSettingsRef().GetBoolProp("Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS", true));
    EXPECT_TRUE(KExportOptions().skippedProperties.Empty()) << "Scenes go on embedding shaders";
    // testzip reads all entries and returns the name of the first damaged one, or None.
    EXPECT_TRUE(RunPython("assert zipfile.ZipFile('second.nyz').testzip() is None"));
    fs::remove_all(mFolder / "in");

    KNyxAssetReader reader(*mManager);
    // The first package is unpacked twice, the second time under another extension, and each time
    // into a new folder.
    for (auto [archive, file] :
         {std::pair{"first.nyz", "1/a.nyx"}, {"second.nyz", "2/a.nyx"}, {"first.nyz", "3/a.lib"}}) {
        ASSERT_TRUE(reader.ReadPackagedLibrary(Path(archive), Path(file)))
            << file << reader.GetLastErrorString();
        EXPECT_EQ(Contents(reader.GetLibrary()->FindSrcObject("asset")->FindProperty("map")), "nf") << file;
        EXPECT_EQ(Read(reader.GetLibrary()->GetSrcObject<KNyxTexture>()->GetFileName()), "t") << file;
    }
    const std::string archive = Read(Path("first.nyz"));
    // Packing a library that doesn't exist must fail without touching the package of that name,
    // which the content read before proves.
    EXPECT_FALSE(writer.PackageReferenceLibrary(Path("none.nyx"), Path("first")));
    EXPECT_EQ(writer.GetLastErrorID(), 1);
    EXPECT_EQ(Read(Path("first.nyz")), archive);
}

// Reads a library, packs it and then saves it over its own file. Packing must not leave the
// library with urls that make this save fail.
TEST_F(MediaCopies, ALibraryCanStillBeSavedAfterItWasPacked)
{
    KNyxAssetWriter writer(*mManager);
    KNyxAssetReader reader(*mManager);
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    AddAsset(library, Put("in/maps/a.png", "a"));
    ASSERT_TRUE(writer.WriteReferenceLibrary(*library, Path("in/lib.nyx")));
    // Now only the written library can supply the picture.
    fs::remove_all(mFolder / "in/maps");
    ASSERT_TRUE(reader.ReadLibrary(Path("in/lib.nyx")));
    ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*reader.GetLibrary(), Path("a")));
    EXPECT_TRUE(writer.WriteReferenceLibrary(*reader.GetLibrary(), Path("in/lib.nyx")))
        << writer.GetLastErrorString();
    // Takes away the media folder too, so the last read depends on what in/lib.nyx itself holds.
    fs::remove_all(mFolder / "in/lib.qmd");
    ASSERT_TRUE(reader.ReadLibrary(Path("in/lib.nyx")));
    EXPECT_EQ(Contents(reader.GetLibrary()->FindSrcObject("asset")->FindProperty("map")), "a");
}

// The same texture is given a second file after its first was packed and deleted. The second
// package must hold the new picture and not look for the old one.
TEST_F(MediaCopies, APackageHoldsThePictureThatATextureWasGivenLast)
{
    for (const bool isText : {false, true}) {
        KNyxTexture* texture = KNyxTexture::Create(MakeLibrary("in/lib.nyx"), "texture");
        KNyxAssetWriter writer(*mManager);
        writer.UseNyx6Format(isText), writer.UseASCIIFormat(isText); // which embeds nothing
        KNyxAssetReader reader(*mManager);
        for (const char* name : {"one", "two"}) {
            const KString picture = Put(std::string("in/") + name, name);
            texture->SetFileName(picture), texture->SetRelativeFileName(name);
            // The test keeps only the texture, so the library is reached through its connection.
            ASSERT_TRUE(
                writer.WritePackagedReferenceLibrary(*texture->GetDstObject<KNyxLibrary>(), Path("a")));
            // Writing the package must leave both names of the texture as the test set them.
            EXPECT_EQ(Read(texture->GetFileName()), name);
            EXPECT_STREQ(texture->GetRelativeFileName(), name);
            // Deleted before the package is read, so the original can't stand in for a picture
            // that is missing from it.
            fs::remove(picture.Buffer());
            ASSERT_TRUE(reader.ReadPackagedLibrary(Path("a.nyz"), Path("out/a.nyx")));
            EXPECT_EQ(Read(reader.GetLibrary()->GetSrcObject<KNyxTexture>()->GetFileName()), name) << isText;
        }
    }
}

// Files with the right names but other contents lie directly beside the library that is read. The
// library's own pictures have to win over them, in both formats, as text and binary, packed or
// not.
TEST_F(MediaCopies, AreFoundBesideOtherFilesOfTheirNames)
{
    for (const bool isNyx6 : {true, false}) {
        for (const bool isText : {true, false}) {
            SCOPED_TRACE(std::string(isNyx6 ? "6" : "7") + (isText ? " text" : " binary"));
            KNyxLibrary* library = MakeLibrary("in/lib.nyx");
            Put("in/map.png", "map");
            AddAsset(library, "map.png");
            if (isText) // a binary file would hold the picture
                KNyxTexture::Create(library, "texture")->SetFileName(Put("in/wood.png", "oak"));
            fs::create_directory(mFolder / "out");
            KNyxAssetWriter writer(*mManager);
            writer.UseNyx6Format(isNyx6), writer.UseASCIIFormat(isText);
            ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*library, Path("a")));
            ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("out/a.nyx")));
            // These are put there only after both writes, so the writer can't have chosen other
            // names because of them.
            Put("out/wood.png", "pine"), Put("out/map.png", "other");
            Put("unpacked/wood.png", "pine"), Put("unpacked/map.png", "other");
            KNyxAssetReader reader(*mManager);
            for (const bool isPacked : {false, true}) {
                ASSERT_TRUE(isPacked ? reader.ReadPackagedLibrary(Path("a.nyz"), Path("unpacked/a.nyx"))
                                     : reader.ReadLibrary(Path("out/a.nyx")));
                KNyxLibrary* read = reader.GetLibrary();
                if (isText) {
                    EXPECT_EQ(Read(read->GetSrcObject<KNyxTexture>()->GetFileName()), "oak") << isPacked;
                }
                EXPECT_EQ(Contents(read->FindSrcObject("asset")->FindProperty("map")), "map") << isPacked;
            }
            fs::remove_all(mFolder / "out");
            fs::remove_all(mFolder / "unpacked");
        }
    }
}

// Limits how large a file may get, so the pictures can't all go into the library file. The package
// still has to hold them, and unpacking has to put them below its target folder.
TEST_F(MediaCopies, APackageHoldsPicturesThatItsLibraryHasNoRoomFor)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    const std::string text(100'000, 'x');
    AddAsset(library, Put("in/maps/a.png", "map" + text));
    for (const char* name : {"a", "b", "c"})
        KNyxTexture::Create(library, name)->SetFileName(Put(std::string("in/") + name + ".png", name + text));
    KNyxAssetWriter writer(*mManager);
    for (const bool isVersion6 : {false, true}) {
        writer.UseNyx6Format(isVersion6);
        // The file is too small for all of them, or for each.
        for (const auto& [bytes, bytesOfPicture] : {std::pair(250'000, 150'000), {5'000'000, 50'000}}) {
            const KSmallFiles limits{uint64_t(bytes), uint64_t(bytesOfPicture)};
            ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*library, Path("a")))
                << writer.GetLastErrorString();
            KNyxAssetReader reader(*mManager);
            ASSERT_TRUE(reader.ReadPackagedLibrary(Path("a.nyz"), Path("out/a.nyx")));
            for (int i = 0; i < 3; ++i) {
                const auto* texture = reader.GetLibrary()->GetSrcObject<KNyxTexture>(i);
                const KString picture = texture->GetFileName();
                // The originals still exist, so the content alone proves nothing: the path has to
                // begin with the output folder.
                EXPECT_TRUE(picture.View().starts_with(Path("out/").View()) &&
                            Read(picture) == texture->GetName() + text)
                    << picture << isVersion6 << bytes;
            }
            // Compared inside EXPECT_TRUE, so a failure doesn't print 100,000 characters.
            EXPECT_TRUE(Contents(reader.GetLibrary()->FindSrcObject("asset")->FindProperty("map")) ==
                        "map" + text);
        }
    }
}

// An instance has no url of its own but takes that of its original. Writing has to leave it so, or
// a later change of the original would no longer reach it.
TEST_F(MediaCopies, InstancesGoOnInheritingTheirUrls)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    KNyxProperty map = AddAsset(library, Put("far/a.png", "far"));
    // Lies where the plain name "a.png" would lead from the library's folder, so a url that was
    // shortened too far gives "near".
    Put("in/a.png", "near");
    const KNyxObject* instance = map.GetNyxObject()->Clone(library, KNyxObject::eCloneInstance);
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WritePackagedReferenceLibrary(*library, Path("a")));
    map.Set(Put("far/b.png", "other"));
    EXPECT_EQ(Contents(instance->FindProperty("map")), "other");

    KNyxAssetReader reader(*mManager);
    ASSERT_TRUE(reader.ReadPackagedLibrary(Path("a.nyz"), Path("out/a.nyx")));
    for (int i : {0, 1})
        EXPECT_EQ(Contents(reader.GetLibrary()->GetSrcObject<KNyxObjectMetaData>(i)->FindProperty("map")),
                  "far");
}

// The user's library has an instance of a system asset, another instance with a url of its own,
// and an asset with an absolute url. By default only files that are the user's own and named
// relatively are copied.
TEST_F(MediaCopies, FilesOfSystemLibrariesStayWhereTheyAre)
{
    KNyxLibrary *system = MakeLibrary("system/lib.nyx"), *user = MakeLibrary("user/lib.nyx");
    system->SystemLibrary(true);
    Put("system/s.png", "s"), Put("user/u.png", "u");
    const KNyxObject* original = AddAsset(system, "s.png").GetNyxObject();
    const KNyxObject* instance = original->Clone(user, KNyxObject::eCloneInstance);
    original->Clone(user, KNyxObject::eCloneInstance)->FindProperty("map").Set(KString("u.png"));
    AddAsset(user, Put("absolute.png", "a"));
    auto* copier = KNyxProcessorXRefCopyUserLibrary::Create(mManager, "");
    copier->OutputDirectory.Set(Path("out"));
    copier->ProcessCollection(system), copier->ProcessCollection(user);
    auto copies = [&] {
        return Read(Path("out/s.png")) + Read(Path("out/u.png")) + Read(Path("out/absolute.png"));
    };
    // In the order s, u, absolute: only u.png was copied.
    EXPECT_EQ(copies(), "?u?");
    // The instance must not get a url of its own just because it was looked at.
    EXPECT_EQ(instance->FindProperty("map").GetValueInheritType(), eInherit);
    copier->CopyAllAssets.Set(true);
    copier->ProcessCollection(system), copier->ProcessCollection(user);
    // With CopyAllAssets the files of the system library and the absolute one come along too.
    EXPECT_EQ(copies(), "sua");
}

// A library and the one inside it each name a p.png, and a third one from an earlier file lies in
// the media folder. The package must hold the first two and mistake none for another.
TEST_F(MediaCopies, PackagesHoldThePicturesOfAllLibrariesInside)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    library->GetDocumentInfo()->DocumentEmbeddedUrl.Set(nyxURI(Path("in/lib.qmd")));
    Put("in/lib.qmd/p.png", "of an earlier file");
    KNyxTexture::Create(library, "")->SetFileName(Put("in/outer/p.png", "outer"));
    KNyxTexture::Create(KNyxLibrary::Create(library, "sub"), "")->SetFileName(Put("in/inner/p.png", "inner"));
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WritePackagedReferenceLibrary(*library, Path("a.nyz")));
    fs::remove_all(mFolder / "in");

    KNyxAssetReader reader(*mManager);
    ASSERT_TRUE(reader.ReadPackagedLibrary(Path("a.nyz"), Path("out/lib.nyx")));
    library = reader.GetLibrary();
    EXPECT_EQ(Read(library->GetSrcObject<KNyxTexture>()->GetFileName()), "outer");
    EXPECT_EQ(Read(library->GetSubLibrary(0)->GetSrcObject<KNyxTexture>()->GetFileName()), "inner");
}

// Five different files are called p.png, and a texture, a texture of a library inside, a light and
// an asset with two urls name them. Each combination of system library and format has to keep them
// apart, in a package as well as in a folder.
TEST_F(MediaCopies, LibrariesArePackedWithAllTheirFiles)
{
    for (const bool isSystem : {false, true}) {
        for (const bool isVersion6 : {false, true}) {
            SCOPED_TRACE(std::to_string(isSystem) + std::to_string(isVersion6));
            KNyxLibrary* library = MakeLibrary("in/lib.nyx");
            library->SystemLibrary(isSystem);
            KNyxTexture::Create(library, "")->SetFileName("p.png");
            KNyxTexture::Create(KNyxLibrary::Create(library, "sub"), "")
                ->SetFileName(Put("in/sub/p.png", "sub"));
            KNyxLight::Create(library, "")->FileName.Set("gobo/p.png");
            AddAsset(library, "maps/p.png|" + Put("far/p.png", "far"));
            Put("in/p.png", "p"), Put("in/gobo/p.png", "gobo"), Put("in/maps/p.png", "map");
            fs::create_directory(mFolder / "alone");
            KNyxAssetWriter writer(*mManager);
            writer.UseNyx6Format(isVersion6);
            KNyxAssetReader reader(*mManager);
            // An ASSERT in here ends only the lambda, not the test, so the checks after a failed
            // read are skipped and the test goes on.
            auto show = [&](const char* file) {
                ASSERT_TRUE(reader.ReadLibrary(Path(file)));
                const KNyxLibrary& read = *reader.GetLibrary();
                EXPECT_EQ(Find(read.GetSrcObject<KNyxTexture>()), "p");
                EXPECT_EQ(Find(read.GetSubLibrary(0)->GetSrcObject<KNyxTexture>()), "sub");
                EXPECT_EQ(Read(read.GetSrcObject<KNyxLight>()->FileName.Get()), "gobo");
                EXPECT_EQ(Contents(read.FindSrcObject("asset")->FindProperty("map")), "mapfar");
            };
            ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*library, Path("first")));
            ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("alone/lib.nyx")));
            // The same library is packed again after it was written elsewhere, so that write must
            // not have changed where its files are looked for.
            ASSERT_TRUE(writer.WritePackagedReferenceLibrary(*library, Path("second")));
            fs::remove_all(mFolder / "in"), fs::remove_all(mFolder / "far");
            // The folder gets another name, so urls that hold the old full path fail.
            fs::rename(mFolder / "alone", mFolder / "moved");
            show("moved/lib.nyx");
            // Removed before the packages are read, so they can't borrow its files.
            fs::remove_all(mFolder / "moved");
            for (const char* archive : {"first.nyz", "second.nyz"}) {
                ASSERT_TRUE(reader.ReadPackagedLibrary(Path(archive), Path("out/lib.nyx"))) << archive;
                show("out/lib.nyx");
            }
            fs::remove_all(mFolder / "out");
        }
    }
}

// One file is missing, and the other can't be copied because a folder stands at its target. The
// write succeeds all the same, but it has to say what is lacking and leave the urls as they were.
TEST_F(MediaCopies, WhatIsNotCopiedIsReportedAndKeepsItsUrl)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    library->SystemLibrary(true);
    Put("in/a.png", "a"), Put("out.qmd/a.png/in the way", "");
    const KNyxProperty map = AddAsset(library, "none.png|a.png");
    KNyxProperty::Create(map.GetNyxObject(), "swatch", DTXRefUri).Set(KString("none.png"));
    int count = 0;
    KNyxLogCallback listener;
    // The callback gets the address of count as its data, so the listener has to be removed before
    // count goes out of scope.
    listener.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &count);
    mManager->GetMessageEmitter().AddListener(listener);
    KNyxAssetWriter writer(*mManager);
    EXPECT_TRUE(writer.WriteStandaloneLibrary(*library, Path("out.nyx")));
    mManager->GetMessageEmitter().RemoveListener(listener);
    // Three urls fail, but two of them name the same none.png, so there is one message for it and
    // one for a.png.
    EXPECT_EQ(count, 2);
    EXPECT_STREQ(map.Get<KString>(), "none.png|a.png");
}

// Lets the disk run full just before a package and then a library are complete. Both must fail
// with an error and leave the former files whole, so new content may replace the old only once it
// is written.
TEST_F(MediaCopies, AFullDiskLeavesWhatWasThere)
{
    KNyxLibrary* library = MakeLibrary("in/lib.nyx");
    const std::string picture(100'000, 'p');
    Put("in/p.png", picture);
    AddAsset(library, "p.png");
    KNyxAssetWriter writer(*mManager);
    writer.UseNyx6Format(true);
    ASSERT_TRUE(writer.WriteStandaloneLibrary(*library, Path("a.nyx")));
    ASSERT_TRUE(writer.PackageReferenceLibrary(Path("a.nyx"), Path("a")));
    const std::string archive = Read(Path("a.nyz"));
    KNyxAssetReader reader(*mManager);
    {
        // Ten bytes less than the package needs, so nearly all of it is written before the
        // failure. The limit ends with the block.
        const KFullDisk full(archive.size() - 10);
        EXPECT_FALSE(writer.PackageReferenceLibrary(Path("a.nyx"), Path("a")));
    }
    {
        // Here the picture, with 100,000 bytes, is the one that doesn't fit into 99,990.
        const KFullDisk full(picture.size() - 10);
        EXPECT_FALSE(reader.ReadPackagedLibrary(Path("a.nyz"), Path("a.nyx")));
    }
    EXPECT_EQ(writer.GetLastErrorID(), 3);
    EXPECT_EQ(reader.GetLastErrorID(), 5);
    EXPECT_TRUE(Read(Path("a.nyz")) == archive && Read(Path("a.qmd/p.png")) == picture);
}

// Reads packages that are damaged, have nothing for the library, or name places outside its media
// folder. The bad ones must leave the library that is already there as it was, and the good one
// must write only below its target.
TEST_F(MediaCopies, ArchivesFromOutsideDoNoHarm)
{
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WriteReferenceLibrary(*MakeLibrary("l.nyx"), Path("l.nyx")));
    // "cut" loses 30 bytes, and with them the 22 bytes of the closing record that a reader starts
    // from. "checksum" gets other content under the old checksum, "stranger" has entries for
    // another library, "method" uses a compression other than deflate, and in "no library" the
    // library is just text. "good" mixes one proper entry with names that lead out of the folder.
    ASSERT_TRUE(RunPython(R"(
def pack(name, entries, library=open('l.nyx', 'rb').read(), method=0):
    with zipfile.ZipFile(name, 'w') as z:
        z.writestr('l.nyx', library)
        for entry in entries: z.writestr(entry, 'content', method)
    return open(name, 'rb').read()
good = pack('good', ['L.QMD/', 'l.qmd/a/b/c', 'l.qmd/../out', 'l.qmd\\..\\..\\out', 'l.qmd//out', 'out'])
open('cut', 'wb').write(good[:-30])
open('checksum', 'wb').write(good.replace(b'content', b'contenT'))
pack('stranger', ['other/a'])
pack('method', ['l.qmd/a'], method=zipfile.ZIP_BZIP2)
pack('no library', ['l.qmd/a'], 'text')
)"));
    Put("to/a.nyx", "old"), Put("to/a.qmd/old", "old"), Put("to/a.qmd/a/old", "old"),
        Put("to/a.qmd/a/b/c", "");
    KNyxAssetReader reader(*mManager);
    // The numbers are the error expected for each package; the last one fails without an error of
    // the packing itself.
    for (auto [archive, error] :
         {std::pair{"cut", 0}, {"stranger", 1}, {"checksum", 4}, {"method", 4}, {"no library", -1}}) {
        EXPECT_FALSE(reader.ReadPackagedLibrary(Path(archive), Path("to/a.nyx"))) << archive;
        EXPECT_EQ(reader.GetLastErrorID(), error) << archive;
        EXPECT_EQ(Read(Path("to/a.nyx")) + Read(Path("to/a.qmd/old")), "oldold") << archive;
    }
    ASSERT_TRUE(reader.ReadPackagedLibrary(Path("good"), Path("to/a.nyx")));
    // Scenes may name what the former library had.
    EXPECT_EQ(Read(Path("to/a.qmd/a/b/c")) + Read(Path("to/a.qmd/a/old")) + Read(Path("to/a.qmd/old")),
              "contentoldold");
    // Counts folders too: a.nyx, a.qmd, its old and a, then a/old, a/b and a/b/c. An eighth entry
    // would be a file from one of the other names, or a leftover of a failed read.
    EXPECT_EQ(std::distance(fs::recursive_directory_iterator(mFolder / "to"), {}), 7);
    // The name with backslashes would end here, two levels above the media folder.
    EXPECT_FALSE(fs::exists(mFolder / "out"));
}

// Covers packages whose sizes and offsets need 64 bits, then ones whose directory lies about an
// entry.
TEST_F(MediaCopies, Zip64SizesAndOffsetsAreReadAndChecked)
{
    ASSERT_TRUE(KNyxAssetWriter(*mManager).WriteReferenceLibrary(*MakeLibrary("l.nyx"), Path("l.nyx")));
    // Lowering the limit to 5 makes Python write 64-bit fields even for small entries. "good"
    // starts at 5 GiB, beyond the 4 GiB that 32 bits can express. The lies go into the last entry,
    // the deflated one, before the directory is written at the end of the block, so they
    // contradict the data. "overlapping" lists the stored entry twice, so two entries claim the
    // same bytes.
    ASSERT_TRUE(RunPython(R"(
zipfile.ZIP64_LIMIT = 5
def pack(name, start=0, copies=0, **lies):
    with open(name, 'wb') as file:
        file.seek(start) # leaves a hole, which takes no room
        with zipfile.ZipFile(file, 'w') as z:
            z.write('l.nyx')
            z.writestr('l.qmd/stored', 's' * 600000)
            z.writestr('l.qmd/deflated', 'd' * 600000, zipfile.ZIP_DEFLATED)
            for key, value in lies.items(): setattr(z.filelist[-1], key, value)
            z.filelist += [z.filelist[1]] * copies
pack('good', 5 << 30)
pack('longer', file_size=9)
pack('shorter', file_size=2**63)
pack('cut', compress_size=9)
pack('outside', header_offset=2**64 - 1)
pack('overlapping', copies=1)
)"));
    KNyxAssetReader reader(*mManager);
    ASSERT_TRUE(reader.ReadPackagedLibrary(Path("good"), Path("to/a.nyx"))) << reader.GetLastErrorString();
    EXPECT_TRUE(Read(Path("to/a.qmd/stored")) == std::string(600'000, 's'));
    EXPECT_TRUE(Read(Path("to/a.qmd/deflated")) == std::string(600'000, 'd'));
    // Each entry holds 600,000 bytes, so a stated size of 9 is too small and 2 to the power of 63
    // too large. Both have to be refused, as do offsets outside the file.
    for (const char* archive : {"longer", "shorter", "cut", "outside", "overlapping"}) {
        EXPECT_FALSE(reader.ReadPackagedLibrary(Path(archive), Path("to/a.nyx"))) << archive;
        EXPECT_EQ(reader.GetLastErrorID(), 4) << archive;
    }
}

} // namespace
