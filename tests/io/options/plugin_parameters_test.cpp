/*
 * Sends the parameters of loaded plug-ins through a file and back. Writer and Reader start the
 * calls of their base classes, which come back through an override with a parameters object; the
 * override gets no file, so both set mFile first. The test writes and reads with the plug-ins
 * loaded, then reads the same file without them and counts the warnings.
 */
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/io/host_format.h"
#include "tests/manager/plugin_library.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

namespace
{

struct Writer : host_format::Writer
{
    using host_format::Writer::Writer;

    void Write(KNyx& file, KNyxScene& scene)
    {
        mFile = &file;
        PluginsWriteBegin(scene);
        PluginsWrite(file);
        PluginsWriteEnd(scene);
    }
    void PluginWriteParameters(KNyxObject& parameters) override
    {
        mFile->FieldWriteS(parameters.GetName(), parameters.FindProperty("Kept").Get<KString>());
    }

    KNyx* mFile = nullptr;
};

struct Reader : host_format::Reader
{
    using host_format::Reader::Reader;

    void Read(KNyx& file, KNyxScene& scene)
    {
        mFile = &file;
        PluginsReadBegin(scene);
        // Each field holds a name, a version and perhaps a block with the parameters. The block
        // and the field are both closed before the next search, or the reader would stay inside
        // them.
        while (file.FieldReadBegin("PluginParameters")) {
            const KString name = file.FieldReadC(), version = file.FieldReadC();
            if (file.FieldReadBlockBegin()) {
                PluginsRead(name, version);
                file.FieldReadBlockEnd();
            }
            file.FieldReadEnd();
        }
        PluginsReadEnd(scene);
    }
    void PluginReadParameters(KNyxObject& parameters) override
    {
        KNyxProperty::Create(&parameters, "Kept", DTString)
            .Set(KString(mFile->FieldReadS(parameters.GetName())));
    }

    KNyx* mFile = nullptr;
};

using PluginParameters = ManagerTest;

} // namespace

TEST_F(PluginParameters, ComeBackToTheirPlugins)
{
    gTestPluginLog = {};
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KTemporaryFolder folder;
    KNyx file;
    ASSERT_TRUE(file.ProjectCreate((folder / "a.nyx").c_str(), nullptr, true, false));
    Writer(*mManager, 0).Write(file, *scene);
    file.ProjectClose();

    ASSERT_TRUE(file.ProjectOpen((folder / "a.nyx").c_str(), nullptr));
    Reader(*mManager, 0, 0).Read(file, *scene);
    // Two plug-ins take part, so each step appears twice; reading also logs their versions, 1.0
    // and 2.0.
    EXPECT_EQ(gTestPluginLog.mCalls, "writing writing written written reading reading 1.0 2.0 read read ");

    // A file tells that it was written with other plug-ins.
    mManager->UnloadPlugins();
    // Closing and opening again starts the reading at the beginning of the file.
    file.ProjectClose();
    ASSERT_TRUE(file.ProjectOpen((folder / "a.nyx").c_str(), nullptr));
    KNyxUserNotification* notification = KNyxUserNotification::Create(mManager, "", "");
    int warningCount = 0;
    KNyxLogCallback listener;
    listener.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &warningCount);
    mManager->GetMessageEmitter().AddListener(listener);
    Reader(*mManager, 0, 0).Read(file, *scene);
    // The listener is a local object and counts into a local variable, so it has to leave before
    // they end.
    mManager->GetMessageEmitter().RemoveListener(listener);
    AccumulatorEntry* entry = notification->GetEntry(KNyxUserNotification::eReadWriteFile);
    ASSERT_EQ(entry->GetDetailsCount(), 2);
    EXPECT_EQ(*entry->GetDetail(0), "Plug-in Test version 1.0 is missing, unexpected results might occur.");
    EXPECT_EQ(warningCount, 2);
}
