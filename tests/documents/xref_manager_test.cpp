#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

#include <sys/stat.h>

using namespace nyxsdk_cm_infra;

namespace
{

class XRefManager : public ManagerTest
{
protected:
    /// The name of a new file in the folder.
    KString MakeFile(const std::string& name)
    {
        const std::string path = mFolder / name;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        std::ofstream(path) << "x";
        return path.c_str();
    }
    KString GetPath(const std::string& name) { return (mFolder / name).c_str(); }

    KTemporaryFolder mFolder;
    KNyxXRefManager& mXRefs = mManager->GetXRefManager();
    KNyxDocument* mDocument = KNyxDocument::Create(mManager, "scene");
};

} // namespace

TEST_F(XRefManager, KeepsOneFolderForEachProject)
{
    mXRefs.AddXRefProject("a", ".png", "/maps/old/../new/");
    mXRefs.AddXRefProject("b", "/b");
    mXRefs.AddXRefProject("a", "/a");
    ASSERT_EQ(mXRefs.GetXRefProjectCount(), 2);
    EXPECT_STREQ(mXRefs.GetXRefProjectName(0), "a");
    EXPECT_STREQ(mXRefs.GetXRefProjectUrl(0), "/a");
    EXPECT_EQ(mXRefs.GetXRefProjectUrl(2), nullptr);
    EXPECT_EQ(mXRefs.GetXRefProjectName(-1), nullptr);
    EXPECT_FALSE(mXRefs.HasXRefProject("A"));
    EXPECT_TRUE(mXRefs.RemoveXRefProject("a"));
    EXPECT_FALSE(mXRefs.RemoveXRefProject("a"));

    EXPECT_FALSE(mXRefs.AddXRefProject(mDocument)) << "it lies nowhere";
    mDocument->GetDocumentInfo()->SrcDocumentUrl.Set("/scenes/chair.nyx");
    EXPECT_TRUE(mXRefs.AddXRefProject(mDocument));
    EXPECT_STREQ(mXRefs.GetXRefProjectUrl("scene"), "/scenes/chair.qmd");
    mDocument->GetDocumentInfo()->DocumentEmbeddedUrl.Set("/embedded");
    EXPECT_TRUE(mXRefs.AddXRefProject(mDocument));
    EXPECT_STREQ(mXRefs.GetXRefProjectUrl("scene"), "/embedded");
}

TEST_F(XRefManager, FindsFilesNearTheDocumentAndInProjects)
{
    const KString beside = MakeFile("scenes/a.png"), inMedia = MakeFile("scenes/chair.qmd/b.png"),
                  embedded = MakeFile("embedded/c.png"), atSource = MakeFile("source/maps/d.png"),
                  inProject = MakeFile("project/e.png");
    MakeFile("project/a.png");
    ASSERT_EQ(mkfifo(GetPath("project/pipe.png"), 0600), 0);
    mXRefs.AddXRefProject("project", GetPath("project"));
    KNyxDocumentInfo& info = *mDocument->GetDocumentInfo();
    info.DocumentUrl.Set(GetPath("scenes/chair.nyx"));
    info.SrcDocumentUrl.Set(GetPath("source/chair.nyx"));
    info.DocumentEmbeddedUrl.Set(GetPath("embedded"));

    const struct
    {
        KString url, resolved;
        bool isFound = true;
    } cases[] = {
        {"a.png", beside},
        {"b.png", inMedia},
        {"c.png", embedded},
        {"maps/d.png", atSource},
        {"e.png", inProject},
        {"old/place/e.png", inProject},
        {inProject, inProject},
        {GetPath("scenes/gone/e.png"), inProject},
        {"C:\\old\\e.png", inProject},
        {"scenes/./gone.png", "scenes\\gone.png", false},
        {"http://host/gone.png", "http://host/gone.png", false},
        {"pipe.png", "pipe.png", false},
        {"", "", false},
    };
    for (const auto& test : cases) {
        KString resolved = test.url;
        EXPECT_EQ(mXRefs.GetResolvedUrl(resolved, mDocument, resolved), test.isFound) << test.url;
        EXPECT_EQ(resolved, test.resolved);
    }

    KString resolved;
    EXPECT_TRUE(mXRefs.GetResolvedUrl("a.png", resolved));
    EXPECT_EQ(resolved, GetPath("project/a.png")) << "the document has no part in it";
    EXPECT_FALSE(mXRefs.GetResolvedUrl(nullptr, resolved));
    EXPECT_FALSE(mXRefs.GetResolvedUrl("", resolved)) << "the project's folder itself is no answer";
}

TEST_F(XRefManager, ReadsTheUrlsOfProperties)
{
    const KString texture = MakeFile("scenes/a.png");
    mDocument->GetDocumentInfo()->DocumentUrl.Set(GetPath("scenes/chair.nyx"));
    KNyxObject* object = Make("material");
    KNyxProperty property = KNyxProperty::Create(object, "Maps", DTXRefUri);
    property.Set(KString("maps/../a.png|http://host/b.png|/c.png"));
    EXPECT_EQ(KNyxXRefManager::GetUrlCount(property), 3);
    EXPECT_EQ(KNyxXRefManager::GetUrl(property, 0), "a.png");
    EXPECT_EQ(KNyxXRefManager::GetUrl(property, 1), "http://host/b.png");
    EXPECT_EQ(KNyxXRefManager::GetUrls(property),
              (std::vector<KString>{"a.png", "http://host/b.png", "/c.png"}));
    EXPECT_TRUE(KNyxXRefManager::IsRelativeUrl(property, 0));
    EXPECT_FALSE(KNyxXRefManager::IsRelativeUrl(property, 2));

    KString resolved;
    EXPECT_FALSE(mXRefs.GetResolvedUrl(property, 0, resolved));
    mDocument->AddMember(object);
    EXPECT_TRUE(mXRefs.GetResolvedUrl(property, 0, resolved));
    EXPECT_EQ(resolved, texture);
}

TEST_F(XRefManager, FindsTheFirstFileWithAPrefix)
{
    const KString text = MakeFile("scenes/chair.qmd/lang/Chair-deu.xlf"),
                  picture = MakeFile("scenes/chair.qmd/lang/Chair-a.png"), other = MakeFile("project/lang/b");
    std::filesystem::create_directory(mFolder / "scenes/chair.qmd/lang/Chair-0.xlf");
    ASSERT_EQ(mkfifo(GetPath("scenes/chair.qmd/lang/Chair-1.xlf"), 0600), 0);
    mDocument->GetDocumentInfo()->DocumentUrl.Set(GetPath("scenes/chair.nyx"));
    mXRefs.AddXRefProject("project", GetPath("project"));

    const struct
    {
        KString prefix;
        const char* extension;
        KString found;
    } cases[] = {
        {"lang/chair-", ".XLF", text},  {"lang\\chair-", nullptr, picture},     {"lang/", "", other},
        {"lang/chair-", "txt", "none"}, {GetPath("project/lang/B"), "", other}, {"chair-", nullptr, "none"},
    };
    for (const auto& test : cases) {
        KString found = "none";
        EXPECT_EQ(mXRefs.GetFirstMatchingUrl(test.prefix, test.extension, mDocument, found),
                  test.found != "none");
        EXPECT_EQ(found, test.found) << test.prefix;
    }
}
