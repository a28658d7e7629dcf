/*
 * Loads the test libraries into managers and checks what starts, what gets told, and what is left
 * after unloading. The plug-ins write into gTestPluginLog, and the tests set its switches before
 * loading and read its counters afterwards. Checks that depend on which libraries are in memory
 * run in child processes and report through their exit code. The others use the fixture's manager
 * and begin with a fresh log.
 */
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/plugin_loading.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_builder.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include "tests/manager/plugin_library.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

// The library declares this object as extern, so its plug-ins and the tests share this one
// definition.
KTestPluginLog gTestPluginLog;

namespace
{

class Plugins : public ManagerTest
{
protected:
    // The log is global and would otherwise carry counts from one test into the next.
    Plugins() { gTestPluginLog = {}; }
};

// RTLD_NOLOAD makes dlopen give a handle just when the library is already loaded, so asking does
// not load it.
bool IsInMemory(const std::string& library) { return dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD); }

/// Leaves objects of a plug-in's class in two scenes, and ends everything else first.
void OutliveAPlugin()
{
    KNyxSdkManager* managers[] = {KNyxSdkManager::Create(), KNyxSdkManager::Create()};
    KNyxScene* scenes[2];
    const std::string library = GetTestLibrary("nyxsdk_test_class.so"), other = GetTestLibrary();
    // The library with the class goes to the first manager alone, yet the loop below makes a
    // "Shelf" through both.
    bool isFine = managers[0]->LoadPlugin(library.c_str()) && managers[1]->LoadPlugin(other.c_str());
    for (int i : {0, 1}) {
        scenes[i] = KNyxScene::Create(managers[i], "");
        auto* shelf = managers[i]->CreateClass(managers[i]->FindClass("Shelf"), "shelf");
        isFine &= scenes[i]->GetRootNode()->AddChild(static_cast<KNyxNode*>(shelf));
    }
    // The shelves are still in their scenes at this point, so unloading must not take away the
    // code that they run on.
    for (KNyxSdkManager* manager : managers)
        isFine &= manager->UnloadPlugins() && manager->GetPluginCount() == 0;
    // The library whose class is in use stays loaded, while the one with mere plug-ins goes.
    isFine &= IsInMemory(library) && !IsInMemory(other);
    for (KNyxScene* scene : scenes)
        isFine &= scene->GetRootNode()->GetChild(0)->GetTypeName() == "Shelf";
    const KNyxIOPluginRegistry& formats = *managers[0]->GetIOPluginRegistry();
    // An unknown extension gives -1. The format of the unloaded library must still be found under
    // a positive ID.
    isFine &= formats.FindWriterIDByExtension("none") == -1 && formats.FindWriterIDByExtension("shelf") > 0;
    for (KNyxSdkManager* manager : managers)
        manager->Destroy();
    // Leaves without running static destructors or exit handlers, so the exit code depends on the
    // checks alone.
    std::_Exit(isFine ? 0 : 1);
}

/// Refuses a library that has a class but not what is asked for.
void RefuseALibrary()
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    const std::string library = GetTestLibrary("nyxsdk_test_class.so");
    int id, count;
    manager->GetIOPluginRegistry()->RegisterReader(library.c_str(), id, count);
    manager->Destroy();
    // No reader was registered, but the library brought a class along and therefore stays in
    // memory.
    std::_Exit(count == 0 && IsInMemory(library) ? 0 : 1);
}

} // namespace

TEST_F(Plugins, LeaveTheirClassesAndFormatsBehind)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // new processes, in which no library was loaded yet
    EXPECT_EXIT(OutliveAPlugin(), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(RefuseALibrary(), testing::ExitedWithCode(0), "");
}

TEST_F(Plugins, MayEndThemselvesWhileTheyAreTold)
{
    gTestPluginLog.mEndAfterRead = true;
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    // Both plug-ins unregister and delete themselves inside this loop, so the loop has to cope
    // with a list that shrinks. The second "read " shows that the second plug-in was not skipped.
    mManager->ForEachPlugin([&](KNyxPlugin& plugin) { plugin.ReadEnd(*scene); });
    EXPECT_EQ(gTestPluginLog.mCalls, "read read ");
    EXPECT_EQ(gTestPluginLog.mDestroyed, 2);
    EXPECT_EQ(mManager->GetPluginCount(), 0);
}

TEST_F(Plugins, SaysHowManyHaveStarted)
{
    KTemporaryFolder folder;
    std::filesystem::copy_file(GetTestLibrary(), folder / "plugin.so");
    std::filesystem::copy_file(GetOtherLibrary(), folder / "other.so");
    // The extension is compared with its case, so this copy must not be loaded as "so".
    std::filesystem::copy_file(GetTestLibrary(), folder / "ignored.SO");

    // A single file counts as loaded when none of its plug-ins refused, a folder as soon as one
    // plug-in started. With one failure the file gives false and the folder true, though one
    // plug-in stays from either.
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
        // Two plug-ins from the file and two from the folder, refusing ones included. Had
        // "ignored.SO" been loaded too, it would be 6.
        EXPECT_EQ(gTestPluginLog.mInitialized, 4);
        // Plug-ins that refuse are destroyed during loading, not at unloading.
        EXPECT_EQ(gTestPluginLog.mDestroyed, 2 * failures);

        EXPECT_TRUE(mManager->UnloadPlugins());
        EXPECT_EQ(mManager->GetPluginCount(), 0);
        // Those that refused are not terminated. With one failure, 2 are terminated here while all
        // 4 have been destroyed.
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
    // Naming a library that cannot be loaded must do no harm, neither here nor when the object
    // goes out of scope.
    KNyxScopedLoadingFileName neverLoaded("missing.so");
}

TEST_F(Plugins, FindsThemAndSendsThemEvents)
{
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    // Loading the same file again adds a second pair, so the order is 1.0, 2.0, 1.0, 2.0 and the
    // search below returns the first match, at index 1.
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str()));
    const KArrayTemplate<const KNyxPlugin*> plugins = mManager->GetPlugins();
    ASSERT_EQ(plugins.GetCount(), 4);
    EXPECT_EQ(mManager->FindPlugin("Test", "2.0"), plugins[1]);
    // Names are compared with their case, and a null version matches nothing.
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
    // The first two plug-ins to end see 2 each and the last two see 0, which makes 4.
    mManager->UnloadPlugins();
    // While the first library ended, the second one's plug-ins were there.
    EXPECT_EQ(gTestPluginLog.mSeenAtEnd, 2 * 2);
    // Nobody is left to hear this, so the count stays at 4.
    mManager->EmitPluginsEvent(event);
    EXPECT_EQ(gTestPluginLog.mEvents, 4);
}
