/*
 * Checks KMemoryFile, which reads and writes a block of memory, and KChainedFile, which passes its
 * calls to a file or memory block below it. The memory tests cover growth, limits and positions;
 * the chained ones cover who closes what and how a closed layer answers. Memory taken out of a
 * growing file outlives Close and is freed by the caller.
 */
#include "nyxfilesdk/fileio/streams/chained_file.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/streams/memory_file.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(MemoryFile, GrowsOnlyWhenAllowed)
{
    KMemoryFile file;
    // There are no 5 bytes behind a null pointer, and an empty file that may not grow could never
    // hold anything.
    EXPECT_FALSE(file.Open(nullptr, 5, true));
    EXPECT_FALSE(file.Open(nullptr, 0, false));
    char fixed[8];
    ASSERT_TRUE(file.Open(fixed, 8, false));
    // A fixed block takes what fits and reports the shorter count.
    EXPECT_EQ(file.Write("0123456789ab", 12), 8u);

    ASSERT_TRUE(file.Open(nullptr, 0, true));
    EXPECT_TRUE(file.IsOpened());
    file.Format("%d", 12345);
    for (int i = 0; i < 1000; ++i)
        ASSERT_EQ(file.Write("0123456789", 10), 10u);
    unsigned long size = 0;
    void* bytes = file.GetMemoryFileInfo(size);
    EXPECT_EQ(std::string(static_cast<char*>(bytes), 17), "12345012345678901");
    EXPECT_EQ(size, 10005u);
    file.Close();
    EXPECT_FALSE(file.IsOpened());
    NyxSdkFree(bytes);
}

TEST(MemoryFile, MovesWithinItsBytes)
{
    // The file gets 9 of these 10 bytes, without the closing zero.
    char bytes[] = "ab\r\ncd\1\2\3";
    KMemoryFile file;
    ASSERT_TRUE(file.Open(bytes, 9, false));
    char line[10];
    EXPECT_STREQ(file.ReadString(line, 10), "ab\r\n");
    EXPECT_STREQ(file.ReadString(line, 3), "cd");
    unsigned short half = 0;
    int number = 5;
    EXPECT_EQ(file.ReadUInt16(&half, true), 258);
    // One byte is left after 4 + 2 + 2, too few for a number: the result is 0, the variable keeps
    // its 5 and the position stays at 8.
    EXPECT_EQ(file.ReadInt32(&number), 0);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(file.GetPosition(), 8);

    // Each row starts where the one before ended. From the end a positive offset goes backwards, 9
    // - 4 = 5, unlike in KFile; targets outside the file are held at its ends, and an unknown
    // origin leads to 0.
    const struct
    {
        kSeekPos origin;
        long offset, position;
    } cases[] = {{eSeekEnd, 4, 5},        {eSeekEnd, -4, 9},  {eSeekCurrent, -3, 6},
                 {eSeekCurrent, -100, 0}, {eSeekBegin, 3, 3}, {kSeekPos(5), 3, 0}};
    for (const auto& c : cases) {
        file.Seek(c.origin, c.offset);
        EXPECT_EQ(file.GetPosition(), c.position);
    }
    file.SetPosition(9);
    EXPECT_TRUE(file.EndOfFile());
    // Positions outside 0 to 9 are ignored, not clamped, so the 9 set before remains.
    file.SetPosition(10);
    file.SetPosition(-1);
    EXPECT_EQ(file.GetPosition(), 9);
    EXPECT_EQ(file.ReadString(line, 10), nullptr);
    EXPECT_EQ(file.Truncate(0), -1);
}

TEST(ChainedFile, PassesEverythingDownToTheFile)
{
    KTemporaryFolder folder;
    KChainedFile closed;
    char text[10];
    EXPECT_EQ(closed.Read(text, 1), 0u);
    EXPECT_EQ(closed.Truncate(0), -1);
    EXPECT_TRUE(closed.GetFullFileName().IsEmpty());

    KChainedFile top(0, new KChainedFile, KChainedFile::eNone, true);
    ASSERT_TRUE(top.Open((folder / "a").c_str(), "w+b"));
    top.Format("%s%%", "ab");
    top.SetPosition(1);
    EXPECT_STREQ(top.ReadString(text, 10), "b%");
    EXPECT_EQ(top.GetFullFileName(), folder / "a");
    EXPECT_FALSE(top.Open((folder / "none").c_str(), "rb"));
    // The failed Open has also closed the file that was open before.
    EXPECT_FALSE(top.IsOpened());

    // A file handed in stays its user's.
    KFile file;
    ASSERT_TRUE(file.Open((folder / "a").c_str(), eFileAppend));
    {
        KChainedFile layer;
        EXPECT_TRUE(layer.Open(&file));
        EXPECT_EQ(layer.Write("c", 1), 1u);
    }
    EXPECT_TRUE(file.IsOpened());
    // The three bytes "ab%" and the one written through the layer, which is gone by now.
    EXPECT_EQ(file.GetPosition(), 4);

    EXPECT_TRUE(closed.Open(text, sizeof(text), false));
    unsigned long size = 0;
    EXPECT_EQ(closed.GetMemoryFileInfo(size), text);
    EXPECT_EQ(size, sizeof(text));
    EXPECT_FALSE(closed.Open(nullptr, 0, false));
}
