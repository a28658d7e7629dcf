#include "nyxfilesdk/fileio/config_file.h"

#include "nyxfilesdk/base/system_info.h"
#include "nyxfilesdk/fileio/directory.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace nyxsdk_cm_infra;

class ConfigFile : public testing::Test
{
protected:
    ConfigFile() { KLib_SetConfigDirectory((mFolder / "").c_str()); }
    ~ConfigFile() override { KLib_SetConfigDirectory(""); }

    std::string Read(const char* name = "a.txt") const
    {
        std::ifstream file(mFolder / name);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
    void Write(const char* text) const { std::ofstream(mFolder / "a.txt") << text; }

    KTemporaryFolder mFolder;
};

TEST_F(ConfigFile, KeepsTheRestOfTheFileWhenItSets)
{
    KConfigFile file("a.txt");
    EXPECT_EQ(file.Get("View", "Width", nullptr), nullptr);
    EXPECT_TRUE(file.Set("View", "Width", "800", nullptr));
    EXPECT_EQ(Read(), "[View]\nWidth = 800\n\n");
    EXPECT_TRUE(file.Set("view", "Height", "600", "pixels"));
    EXPECT_EQ(Read(), "[View]\nWidth = 800\nHeight = 600 ; pixels\n");

    Write("; mine\r\n\r\n[ViewPort]\nWidth = 1 ; old\n\n[View]\nWidthMax=2\n WIDTH=3\nfile = "
          "a[1].png\n[End]\nx=1");
    EXPECT_STREQ(file.Get("View", "Width", nullptr), "3");
    EXPECT_STREQ(file.Get("View", "File", nullptr), "a[1].png");
    EXPECT_STREQ(file.Get("ViewPort", "width", "0"), "1");
    EXPECT_EQ(file.Get("View", "Wid", nullptr), nullptr);
    EXPECT_STREQ(file.Get("View", "Wid", "0"), "0");
    EXPECT_TRUE(file.Set("View", "Width", "4", "new") && file.Set("View", "Depth", "5", nullptr) &&
                file.GetOrSet("End", "x", "2", nullptr) && file.GetOrSet("Last", "y", "6", nullptr));
    EXPECT_EQ(Read(), "; mine\n\n[ViewPort]\nWidth = 1 ; old\n\n[View]\nWidthMax=2\nWidth = 4 ; new\n"
                      "file = a[1].png\nDepth = 5\n\n[End]\nx=1\n\n[Last]\ny = 6\n");
    file.ClearFile();
    EXPECT_EQ(Read(), "");
    EXPECT_FALSE(KConfigFile("a.txt", (mFolder / "missing").c_str()).Set("View", "Width", "1", nullptr));
}

TEST_F(ConfigFile, WritesWhatItHasInMemoryAtItsEnd)
{
    const char* before = "lost = 1\n[b]\nY = 2 ; comment\nx = 1\n[A]\n";
    Write(before);
    {
        KConfigFile file("a.txt", true);
        EXPECT_TRUE(file.Set("B", "y", "3", "comment") && file.Set("c", "z", "", nullptr));
        EXPECT_STREQ(file.Get("b", "Y", nullptr), "3");
        EXPECT_EQ(Read(), before);
    }
    const std::string sorted = "[A]\n\n[b]\nx = 1\ny = 3\n\n[c]\nz = \n";
    EXPECT_EQ(Read(), sorted);
    {
        KConfigFile file("a.txt", true);
        file.ClearFile();
        EXPECT_EQ(file.Get("b", "x", nullptr), nullptr);
    }
    EXPECT_EQ(Read(), sorted);

    // What cannot be read would be lost.
    std::filesystem::create_directory(mFolder / "folder");
    EXPECT_FALSE(KConfigFile("folder", true).Set("b", "x", "1", nullptr));
}

TEST_F(ConfigFile, CanBeForThisComputerAlone)
{
    EXPECT_TRUE(KConfigFile("@a.txt").Set("View", "Width", "800", nullptr));
    char computer[256];
    KLib_GetComputerName(computer, sizeof(computer));
    EXPECT_NE(Read((std::string(computer) + ".a.txt").c_str()), "");
}
