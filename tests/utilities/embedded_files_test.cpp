/*
 * Collects the files that the objects of a document name in their properties, together with the
 * users of each file. The fixture puts two real files and a folder on disk and gives the document
 * a URL beside them, which lets relative names be found. Tests add videos and other objects, run
 * an accumulator over the document and compare its map in the short form that Describe gives.
 */
#include "nyxfilesdk/utilities/embedded_files.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

using namespace nyxsdk_cm_infra;

class EmbeddedFiles : public ManagerTest
{
protected:
    EmbeddedFiles()
    {
        for (const char* name : {"oak.png", "pine.png"})
            std::ofstream(mFolder / name) << "wood";
        std::filesystem::create_directory(mFolder / "folder");
        // Relative names such as "oak.png" are looked up from the folder of this URL. The scene
        // file itself is never written.
        mDocument->GetDocumentInfo()->DocumentUrl.Set(nyxURI((mFolder / "scene.nyx").c_str()));
    }

    KNyxVideo* AddVideo(KNyxCollection* collection, const char* name, const char* urls)
    {
        KNyxVideo* video = KNyxVideo::Create(collection, name);
        // One property can hold several names, separated by "|".
        video->Path.Set(nyxURI(urls));
        return video;
    }

    /// The files and their users: "oak.png: first Path 0, second Path 1; ".
    static std::string Describe(const KNyxEmbeddedFilesAccumulator& files)
    {
        std::string text;
        for (const auto& file : files.mFiles) {
            // The keys are full paths in a temporary folder, so only the file name can be compared
            // with a fixed text.
            text += std::filesystem::path(file.GetKey().Buffer()).filename().string() + ":";
            std::vector<std::string> users;
            for (const auto& user : file.GetValue().mUsers) {
                std::string uses = std::string(" ") + user.GetKey()->GetName();
                for (const auto& use : user.GetValue())
                    uses += " " + std::to_string(use.GetValue().mUrlIndex);
                users.push_back(uses);
            }
            std::sort(users.begin(), users.end()); // they stand in the order of their addresses
            for (const std::string& user : users)
                text += user;
            text += "; ";
        }
        return text;
    }

    KTemporaryFolder mFolder;
    KNyxDocument* mDocument = KNyxDocument::Create(mManager, "scene");
};

TEST_F(EmbeddedFiles, AreFoundWithTheirUsers)
{
    KNyxCollection* inner = KNyxCollection::Create(mDocument, "inner");
    inner->AddMember(inner); // must not go on for ever
    // The missing file is left out but still counts as a place in the list, so "oak.png" is used
    // at 0 and 2.
    AddVideo(mDocument, "a", "oak.png|missing.png|oak.png");
    // The way through "folder" leads to the same "oak.png" and must not make a second entry. The
    // folder is not a file and is left out, which leaves "pine.png" at 2.
    AddVideo(mDocument, "b", "folder/../oak.png|folder|pine.png");
    AddVideo(inner, "c", (mFolder / "pine.png").c_str());
    KNyxObject* other = Make("other");
    mDocument->AddMember(other);
    KNyxProperty::Create(other, "Picture", DTXRefUri).Set(nyxURI("oak.png"));
    // A property of this type is not searched, so "other" is missing among the users of
    // "pine.png".
    KNyxProperty::Create(other, "Home", DTUri).Set(nyxURI("pine.png"));

    KSet2<KString> skipped;
    KNyxEmbeddedFilesAccumulator files(*mManager, "", skipped);
    EXPECT_TRUE(files.ProcessCollection(mDocument));
    EXPECT_EQ(Describe(files), "oak.png: a 0 2 b 0 other 0; pine.png: b 2 c 0; ");
    const KString path = (mFolder / "pine.png").c_str();
    ASSERT_TRUE(files.mFiles.Find(path));
    EXPECT_EQ(files.mFiles.Find(path)->GetValue().mUrl, path) << "as the last user names it";

    // Properties are skipped by name. Without "Path" no video counts, and only "Picture" of
    // "other" remains.
    skipped.Insert("Path");
    KNyxEmbeddedFilesAccumulator fewer(*mManager, "", skipped);
    fewer.ProcessCollection(mDocument);
    EXPECT_EQ(Describe(fewer), "oak.png: other 0; ");
    fewer = files;
    EXPECT_EQ(Describe(fewer), Describe(files));
    // The document handed over as a single object adds nothing, neither for itself nor for its
    // members.
    fewer.ProcessObject(mDocument);
    EXPECT_EQ(Describe(fewer), Describe(files));
}

TEST_F(EmbeddedFiles, ClonesOfTheProcessorArePlainOnes)
{
    // Built directly rather than by Create, yet both ways of cloning must give a processor with
    // its name.
    const KNyxEmbeddedFilesAccumulator files(*mManager, "files", {});
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        const KNyxObject* clone = files.Clone(nullptr, type);
        ASSERT_TRUE(clone);
        EXPECT_STREQ(clone->GetName(), "files");
        EXPECT_TRUE(clone->Is(KNyxProcessor::ClassId));
    }
}
