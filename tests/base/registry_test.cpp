/*
 * Tests a registry of keys and values that is kept in a text file under the user's configuration
 * folder. Each test points that folder to a temporary one before it connects. Values are written
 * through one object and read through another or from the file itself, which shows that they were
 * really stored. Damaged files must be refused and left as they are.
 */
#include "nyxfilesdk/base/registry.h"

#include "nyxfilesdk/base/system_info.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// Keeps the settings of each test in a folder of its own.
class Registry : public testing::Test
{
protected:
    // Members are set up before this body runs, so the folder already has its path.
    Registry() { setenv("XDG_CONFIG_HOME", (mFolder / "config").c_str(), 1); }
    ~Registry() override { unsetenv("XDG_CONFIG_HOME"); }

    std::string File() { return mFolder / "config/nyxsdk/HKEY_CURRENT_USER.txt"; }
    static bool Connect(KRegistry& registry, const char* key, bool isCreated = false)
    {
        return registry.Connect(key, nullptr, false, isCreated, false);
    }

    KTemporaryFolder mFolder;
};

} // namespace

TEST_F(Registry, KeepsValuesForTheNextRun)
{
    // Holds characters that the file's own form uses, such as '=', line ends, brackets and '%',
    // and a letter beyond ASCII.
    const char* text = "a=b\n[c]%\\ \xC3\xA4";
    KRegistry registry;
    // Connecting to a key that isn't there fails unless creation is asked for.
    EXPECT_FALSE(Connect(registry, "Software\\Company"));
    EXPECT_TRUE(Connect(registry, "Software\\Company", true));
    EXPECT_TRUE(registry.WriteInt("Sub", "=Number", -5));
    EXPECT_TRUE(registry.WriteFloat("sub", "Float", 1.5f));
    EXPECT_TRUE(registry.WriteString("", "[Text]", text));
    EXPECT_FALSE(registry.WriteString("", "Text", nullptr));
    EXPECT_FALSE(registry.WriteString("", nullptr, "text"));

    KRegistry later;
    KString read;
    // Case, doubled backslashes and one at the end make no difference to a path.
    ASSERT_TRUE(Connect(later, "software\\\\COMPANY\\"));
    EXPECT_EQ(later.ReadInt("SUB", "=number", 0), -5);
    EXPECT_EQ(later.ReadFloat("Sub", "Float", 0), 1.5f);
    // A float read as an integer gives its bits: 1.5 is 0x3FC00000. Text read as a number gives
    // the default instead.
    EXPECT_EQ(later.ReadInt("Sub", "Float", 0), 0x3FC00000);
    EXPECT_STREQ(later.ReadString(nullptr, "[Text]", "", read), text);
    EXPECT_EQ(later.ReadInt("", "[Text]", 7), 7);
    EXPECT_STREQ(later.ReadString("Missing", "Text", "default", read), "default");
    EXPECT_STREQ(later.ReadString("", nullptr, nullptr, read), "");

    char buffer[64];
    EXPECT_STREQ(later.ReadLargeString("", "[Text]", "", buffer, sizeof(buffer), read), text);
    // The text needs 13 bytes and the buffer has 5, so the default is returned, although it
    // wouldn't fit either.
    EXPECT_STREQ(later.ReadLargeString("", "[Text]", "too long", buffer, 5, read), "too long");
    EXPECT_TRUE(later.Close());
    EXPECT_EQ(later.ReadInt("Sub", "=Number", 7), 7);
}

TEST_F(Registry, ListsNamesAsTheyWereSpeltFirst)
{
    KRegistry registry;
    Connect(registry, "Top", true);
    KStringList names;
    EXPECT_FALSE(registry.ReadValueNames(names));
    registry.WriteInt("B\\Deep", "x", 1);
    registry.WriteInt("a", "x", 1);
    // Finds the key made as "B" in the line for "B\Deep", which keeps its first spelling.
    registry.WriteInt("b", "x", 1);
    registry.WriteInt("", "Value", 1);
    registry.WriteInt("", "VALUE", 2);
    // Begins with the same letters as "Top" but is no key below it, so it must not be listed
    // there.
    Connect(registry, "Topmost", true);
    Connect(registry, "Top");
    EXPECT_TRUE(registry.ReadKeyNames(names));
    // Adds to the names already in the list, so the values follow the keys.
    EXPECT_TRUE(registry.ReadValueNames(names));
    KString text;
    names.GetText(text);
    EXPECT_STREQ(text, "a~B~Value");

    // The tree's own top has keys, too.
    names.Clear();
    text.Empty();
    EXPECT_TRUE(Connect(registry, ""));
    EXPECT_TRUE(registry.ReadKeyNames(names));
    names.GetText(text);
    EXPECT_STREQ(text, "Top~Topmost");
}

TEST_F(Registry, IsPrivateAndNeverReplacesADamagedFile)
{
    namespace fs = std::filesystem;
    KRegistry registry;
    ASSERT_TRUE(Connect(registry, "Key", true));
    EXPECT_EQ(fs::status(File()).permissions(), fs::perms(0600));
    EXPECT_EQ(fs::status(fs::path(File()).parent_path()).permissions(), fs::perms(0700));

    const std::string start = "nyx settings 1\n[Key]\n";
    // Each text breaks the form in its own way, such as a wrong first line, an escape cut short or
    // a line without '='.
    for (const std::string& damaged :
         {std::string("other"), start + "a=4:%0", start + "a=4:%0\n", start + "a=x:\n", start + "a\n"}) {
        // The temporary stream closes at the end of the statement, so the text is in the file
        // before WriteInt reads it.
        std::ofstream(File(), std::ios::binary) << damaged;
        EXPECT_FALSE(registry.WriteInt("", "b", 1)) << damaged;
        std::ifstream file(File(), std::ios::binary);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), damaged);
    }
    std::ofstream(File(), std::ios::binary) << "";
    EXPECT_TRUE(registry.WriteInt("", "b", 1)) << "an empty file has nothing to lose";
}

TEST_F(Registry, HoldsTheToolTipSetting)
{
    bool isEnabled = false;
    EXPECT_FALSE(KLib_GetToolTipsEnabled(isEnabled));
    // Setting the value does not create the missing key, so both calls fail until the test has
    // made it.
    EXPECT_FALSE(KLib_SetToolTipsEnabled(true));
    KRegistry registry;
    Connect(registry, "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Advanced", true);
    registry.WriteInt("", "ShowInfoTip", 1);
    EXPECT_TRUE(KLib_GetToolTipsEnabled(isEnabled));
    EXPECT_TRUE(isEnabled);
    EXPECT_TRUE(KLib_SetToolTipsEnabled(false));
    EXPECT_TRUE(KLib_GetToolTipsEnabled(isEnabled));
    EXPECT_FALSE(isEnabled);
}
