#include "nyxfilesdk/manager/plugin_loading.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_builder.h"

#include "tests/manager/plugin_library.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

KTestPluginLog gTestPluginLog;

namespace
{

class Plugins : public ManagerTest
{
protected:
    Plugins() { gTestPluginLog = {}; }
};

} // namespace

TEST_F(Plugins, SaysHowManyHaveStarted)
{
    KTemporaryFolder folder;
    std::filesystem::copy_file(GetTestLibrary(), folder / "plugin.so");
    std::filesystem::copy_file(GetOtherLibrary(), folder / "other.so");
    std::filesystem::copy_file(GetTestLibrary(), folder / "ignored.SO");

    const struct
    {
        int failures;
        bool isFileLoaded, isFolderLoaded;
    } cases[] = {{0, true, true}, {1, false, true}, {2, false, false}};
    for (const auto& [failures, isFileLoaded, isFolderLoaded] : cases) {
        gTestPluginLog = {.mFailures = failures};
        EXPECT_EQ(mManager->LoadPlugin(GetTestLibrary().c_str()), isFileLoaded) << failures;
        EXPECT_EQ(mManager->GetPluginCount(), 2 - failures);
        EXPECT_EQ(mManager->LoadPluginsDirectory((folder / "").c_str(), "so"), isFolderLoaded) << failures;
        EXPECT_EQ(mManager->GetPluginCount(), 2 * (2 - failures));
        EXPECT_EQ(gTestPluginLog.mInitialized, 4);
        EXPECT_EQ(gTestPluginLog.mDestroyed, 2 * failures);

        EXPECT_TRUE(mManager->UnloadPlugins());
        EXPECT_EQ(mManager->GetPluginCount(), 0);
        EXPECT_EQ(gTestPluginLog.mTerminated, 2 * (2 - failures));
        EXPECT_EQ(gTestPluginLog.mDestroyed, 4);
    }
}

TEST_F(Plugins, RefusesWhatIsNoPlugin)
{
    KTemporaryFolder folder;
    for (const std::string& name : {GetOtherLibrary(), folder / "missing.so", std::string()})
        EXPECT_FALSE(mManager->LoadPlugin(name.c_str())) << name;
    EXPECT_FALSE(mManager->LoadPluginsDirectory((folder / "").c_str(), "so"));
    EXPECT_FALSE(mManager->LoadPluginsDirectory((folder / "missing").c_str(), "so"));
    EXPECT_FALSE(mManager->LoadPluginsDirectory(nullptr, nullptr));
    KNyxScopedLoadingFileName neverLoaded("missing.so");
}

TEST_F(Plugins, FindsThemAndSendsThemEvents)
{
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    const KArrayTemplate<const KNyxPlugin*> plugins = mManager->GetPlugins();
    ASSERT_EQ(plugins.GetCount(), 4);
    EXPECT_EQ(mManager->FindPlugin("Test", "2.0"), plugins[1]);
    EXPECT_EQ(mManager->FindPlugin("test", "2.0"), nullptr);
    EXPECT_EQ(mManager->FindPlugin("Test", nullptr), nullptr);
    EXPECT_STREQ(plugins[3]->GetPluginSettings()->GetName(), "PluginSettings");

    KNyxLocalization* texts = KNyxLocalization::Create("eng");
    KNyxLocalizationBuilder builder(*mManager, texts);
    EXPECT_TRUE(builder.buildLocalization(*plugins[0]));
    EXPECT_STREQ(texts->FindMessage("PluginSettings"), "PluginSettings");

    const KNyxObjectPropertyChanged event{KNyxProperty()};
    EXPECT_TRUE(mManager->EmitPluginsEvent(event));
    EXPECT_EQ(gTestPluginLog.mEvents, 4);
    mManager->UnloadPlugins();
    // While the first library ended, the second one's plug-ins were there.
    EXPECT_EQ(gTestPluginLog.mSeenAtEnd, 2 * 2);
    mManager->EmitPluginsEvent(event);
    EXPECT_EQ(gTestPluginLog.mEvents, 4);
}
