/*
 * Loads the documents that a scene refers to, through a listener bound to the scene's events, and
 * checks which files are read, how often and under which names. Each reference is emitted as an
 * event and handled before the call returns. A hook in the test reader runs while a file is being
 * read, so that references can arrive from inside a load. The hook is static and captures the
 * running test, so it is set back to nullptr before the test ends.
 */
#include "nyxfilesdk/io/external_doc_listener.h"

#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/messages/message.h"
#include "tests/io/host_format.h"
#include "tests/manager/plugin_library.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

namespace
{

class ExternalDocListener : public ManagerTest
{
protected:
    ExternalDocListener()
    {
        int id, count;
        mManager->GetIOPluginRegistry()->RegisterReader(host_format::CreateReader, host_format::GetInfo, id,
                                                        count);
        for (const char* name : {"chairs.hst", "rooms.hst"})
            std::ofstream(mFolder / name) << "stored";
        mListener.Bind(*mScene, &KNyxExternalDocRefListener::HandleEvent);
    }
    void Refer(const char* parent, const char* name, const char* file)
    {
        mScene->Emit(KNyxEventReferencedDocument({name, parent, file, "Library"}));
    }
    /// The paths of all documents but the libraries that every manager has.
    KString GetDocuments() const
    {
        KString names;
        for (int i = mFirst; i < KNyxGetManagerSrcCount<KNyxDocument>(mManager); ++i)
            names += KNyxGetManagerSrc<KNyxDocument>(mManager, i)->GetPathToRootDocument() + " ";
        return names;
    }

    KTemporaryFolder mFolder;
    // Counted before mScene is created, as members are initialised in this order. That makes the
    // scene the first document that GetDocuments lists.
    int mFirst = KNyxGetManagerSrcCount<KNyxDocument>(mManager);
    KNyxDocument* mScene = KNyxDocument::Create(mManager, "scene");
    // Relative file names are resolved against the folder of this path. The file scene.hst itself
    // need not exist for that.
    KNyxExternalDocRefListener mListener{*mManager, (mFolder / "scene.hst").c_str()};
};

struct Log : KNyxMessageListener
{
    void ReceiveLogMessage(KNyxMessage* message) override { message->Get("path", mPath); }
    KString mPath;
};

} // namespace

TEST_F(ExternalDocListener, LoadsEachDocumentOnce)
{
    // The file refers to itself.
    host_format::Reader::sDuringRead = [&] { Refer("", "Chairs", "chairs.hst"); };
    // The read started here refers to Chairs again before it is finished, so the listener has to
    // know of the document before it reads it, or the loads would nest.
    Refer("", "Chairs", "chairs.hst");
    Refer("", "Chairs", "chairs.hst");
    host_format::Reader::sDuringRead = nullptr;
    EXPECT_EQ(GetDocuments(), "scene Chairs ");
    Refer("", "Gone", "gone.png");
    EXPECT_EQ(GetDocuments(), "scene Chairs ");

    // Two wait for their parents.
    Refer("Rooms::Kitchen", "Stools", "chairs.hst");
    Refer("Rooms", "Kitchen", "rooms.hst");
    EXPECT_EQ(GetDocuments(), "scene Chairs ");
    // Rooms releases Kitchen, and Kitchen in turn releases Stools, although Stools was asked for
    // first. chairs.hst is loaded a second time for it, since documents are told apart by parent
    // and name and not by file alone.
    Refer("", "Rooms", "rooms.hst");
    EXPECT_EQ(GetDocuments(), "scene Chairs Rooms Rooms::Kitchen Rooms::Kitchen::Stools ");
    EXPECT_TRUE(mManager->GetXRefManager().HasXRefProject("Kitchen"));

    Log log;
    mManager->GetMessageEmitter().AddListener(log);
    // The parent exists, so this is tried at once. It fails, and the message carries the file name
    // as the reference gave it.
    Refer("Rooms", "Bath", "bath.png");
    EXPECT_EQ(log.mPath, "bath.png");
    mManager->GetMessageEmitter().RemoveListener(log);

    mListener.UnloadExternalDocuments();
    EXPECT_EQ(GetDocuments(), "scene ");
    EXPECT_EQ(mManager->GetXRefManager().GetXRefProjectCount(), 1) << "the media folder of the last import";
}

TEST_F(ExternalDocListener, LeavesTheUsersDocumentsOpen)
{
    Refer("", "Chairs", "chairs.hst");
    // The user has opened the same file, and goes on under another name.
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    importer->SetFileFormat(mManager->GetIOPluginRegistry()->FindReaderIDByExtension("hst"));
    KNyxLibrary* own = KNyxLibrary::Create(mManager, "");
    ASSERT_TRUE(importer->Initialize((mFolder / "chairs.hst").c_str()) && importer->Import(own));
    own->SetName("My chairs");
    KNyxWeakPointer<KNyxLibrary> left(own);

    Refer("", "Rooms", "rooms.hst");
    // The last document is Rooms, which the listener loaded. Unloading has to cope with its being
    // gone already.
    KNyxGetManagerSrc<KNyxDocument>(mManager, KNyxGetManagerSrcCount<KNyxDocument>(mManager) - 1)->Destroy();
    mListener.UnloadExternalDocuments();
    ASSERT_TRUE(left);
    EXPECT_EQ(GetDocuments(), "scene My chairs ");
}

TEST_F(ExternalDocListener, LoadsWhatLoadedFilesReferTo)
{
    // Two files in a folder of their own refer to each other.
    std::filesystem::create_directory(mFolder / "shop");
    for (const char* name : {"shop/tables.hst", "shop/legs.hst"})
        std::ofstream(mFolder / name) << name;
    host_format::Reader::sDuringRead = [&] {
        // The document being read is the newest one. Its events reach the listener only if that
        // also binds to what it loads, and their file names are relative to the shop folder, not
        // to the scene.
        int last = KNyxGetManagerSrcCount<KNyxDocument>(mManager) - 1;
        KNyxDocument* loading = KNyxGetManagerSrc<KNyxDocument>(mManager, last);
        loading->Emit(KNyxEventReferencedDocument({"Tables", "", "tables.hst", "Library"}));
        loading->Emit(KNyxEventReferencedDocument({"Legs", "", "legs.hst", "Library"}));
    };
    Refer("", "Tables", "shop/tables.hst");
    host_format::Reader::sDuringRead = nullptr;
    EXPECT_EQ(GetDocuments(), "scene Tables Legs ");
    EXPECT_EQ(host_format::Reader::sLastFile, mFolder / "shop/legs.hst");
}

TEST_F(ExternalDocListener, EndsAnEndlessRowOfFiles)
{
    constexpr int kEnough = 1000;
    int count = 0;
    // Each file writes its successor and refers to it from inside its own read, so the loads nest.
    // Without a limit in the listener the count would reach kEnough.
    host_format::Reader::sDuringRead = [&] {
        const std::string next = std::to_string(++count) + ".hst";
        std::ofstream(mFolder / next) << next;
        if (count < kEnough)
            Refer("", next.c_str(), next.c_str());
    };
    Refer("", "Chairs", "chairs.hst");
    host_format::Reader::sDuringRead = nullptr;
    EXPECT_LT(count, kEnough);
}

TEST_F(ExternalDocListener, ReadsDamagedFilesOnce)
{
    std::ofstream(mFolder / "scene.hst") << "stored";
    std::ofstream(mFolder / "broken.hst") << "error 0";
    std::ofstream(mFolder / "torn.hst") << "error 0";
    for (const char* name : {"scene", "broken", "torn"})
        std::filesystem::create_symlink(mFolder / (std::string(name) + ".hst"),
                                        mFolder / (std::string(name) + " link.hst"));
    std::string reads;
    host_format::Reader::sDuringRead = [&] {
        reads += std::filesystem::path(host_format::Reader::sLastFile).stem().string() + " ";
        for (const char* file : {"scene.hst", "scene link.hst", "broken.hst", "./broken.hst", "torn.hst",
                                 "broken link.hst", "torn link.hst"})
            Refer("", file, file);
    };
    auto import = [&] {
        reads.clear();
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        importer->SetFileFormat(mManager->GetIOPluginRegistry()->FindReaderIDByExtension("hst"));
        EXPECT_TRUE(importer->Initialize((mFolder / "scene.hst").c_str()) && importer->Import(mScene));
        return reads;
    };
    // The seven names stand for three files. The scene is being read already and is skipped under
    // both its names. broken.hst and torn.hst fail once, and their other names are not tried.
    EXPECT_EQ(import(), "scene broken torn ");
    // The user brings one of them back, and later closes what it held.
    std::ofstream(mFolder / "torn.hst") << "whole";
    // The failure of torn.hst is remembered although the file is whole by now.
    EXPECT_EQ(import(), "scene ");
    mListener.SetDocumentFilePath((mFolder / "scene.hst").c_str());
    // Setting the path forgets the failures. torn.hst now loads, and so does its link, as a
    // document with another name. broken.hst fails again, and its other names are skipped.
    EXPECT_EQ(import(), "scene broken torn torn link ");
    EXPECT_EQ(import(), "scene ");
    mListener.UnloadExternalDocuments();
    EXPECT_EQ(import(), "scene broken torn torn link ");
    host_format::Reader::sDuringRead = nullptr;
}

TEST_F(ExternalDocListener, TellsWhenAFileHasChanged)
{
    EXPECT_TRUE(mListener.AreAllExternalDocumentsStillValid());
    Refer("", "Chairs", "chairs.hst");
    EXPECT_TRUE(mListener.AreAllExternalDocumentsStillValid());
    SetFileLastDate((mFolder / "chairs.hst").c_str(), 1'000'000'000);
    EXPECT_FALSE(mListener.AreAllExternalDocumentsStillValid());
    // The call before looks at the files as they are now, this one tells what was found when they
    // were referred to. The repeated reference below makes it notice the new date.
    EXPECT_TRUE(mListener.WereAllExternalDocumentsValid());
    Refer("", "Chairs", "chairs.hst");
    EXPECT_FALSE(mListener.WereAllExternalDocumentsValid());
}

TEST_F(ExternalDocListener, LetsPluginsFillSystemLibraries)
{
    gTestPluginLog = {};
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    host_format::Reader::sDuringRead = [&] {
        int last = KNyxGetManagerSrcCount<KNyxDocument>(mManager) - 1;
        KNyxCast<KNyxLibrary>(KNyxGetManagerSrc<KNyxDocument>(mManager, last))->SystemLibrary(true);
    };
    Refer("", "Chairs", "chairs.hst");
    host_format::Reader::sDuringRead = nullptr;
    // rooms.hst is read without the hook, so its library is no system library and adds nothing to
    // the log.
    Refer("", "Rooms", "rooms.hst");
    EXPECT_EQ(gTestPluginLog.mCalls, "stored stored ") << "both hear of it, before it gets its name";
    mManager->UnloadPlugins();
}
