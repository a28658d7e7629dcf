/*
 * Checks KFile against real files and some devices: modes, numbers, lines, random access, errors,
 * renaming and overriding by a host. Errors stay set until cleared, and reaching the end of a file
 * is not one. Written bytes may wait in the object, so tests that look at the file by other means
 * flush or close it first.
 */
#include "nyxfilesdk/fileio/streams/file.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <random>

#include <sys/mman.h>

using namespace nyxsdk_cm_infra;

TEST(File, AnswersAsWhatItIsWhenClosedOrMissing)
{
    KTemporaryFolder folder;
    KFile file;
    char byte = 7;
    EXPECT_FALSE(file.Open((folder / "missing").c_str(), "rb"));
    // The name is kept even though opening failed, so that a message can still tell it.
    EXPECT_EQ(file.GetFullFileName(), folder / "missing");
    EXPECT_FALSE(file.Open((folder / "").c_str(), "rb")) << "a folder is no file";
    EXPECT_FALSE(file.Open((folder / "a").c_str(), "x"));
    EXPECT_EQ(file.Read(&byte, 1) + file.Write(&byte, 1), 0u);
    // A size of 1 leaves room for the closing zero only, which succeeds without reading, even on a
    // closed file.
    EXPECT_EQ(file.ReadString(&byte, 1), &byte);
    EXPECT_EQ(file.ReadChar(&byte) + file.GetPosition() + file.GetError(), 0);
    EXPECT_EQ(file.Truncate(0), -1);
    EXPECT_FALSE(file.EndOfFile() || file.IsOpened());
    std::FILE* stream = nullptr;
    EXPECT_FALSE(WideCharFileOpen(&stream, (folder / "").c_str(), "rb"));
}

TEST(File, KnowsItsModeAndRefusesTheOtherDirection)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a";
    // The rows share one file and build on each other. "r+b" overwrites the first byte, so "xx"
    // keeps its length; "a+" appends although the position was set to 0; "w+t" empties the file
    // first. The sizes are compared, not the letters.
    const struct
    {
        const char* text;
        kFileMode mode;
        bool canRead, canWrite;
        const char* after; // the content once "x" was written
    } cases[] = {
        {"wb", eFileWrite, false, true, "x"},      {"rb", eFileRead, true, false, "x"},
        {"ab", eFileAppend, false, true, "xx"},    {"r+b", eFileReadWrite, true, true, "xx"},
        {"a+", eFileReadWrite, true, true, "xxx"}, {"w+t", eFileReadWrite, true, true, "x"},
    };
    for (const auto& c : cases) {
        KFile file;
        char byte;
        ASSERT_TRUE(file.Open(name.c_str(), c.text)) << c.text;
        EXPECT_EQ(file.GetFileMode(), c.mode) << c.text;
        file.Read(&byte, 1);
        // Reading in a mode that forbids it sets an error, while reading at the end of an empty
        // file does not.
        EXPECT_EQ(file.GetError() == 0, c.canRead) << c.text;
        // Otherwise an error from the read would be taken for one of the write below.
        file.ClearError();
        file.SetPosition(0);
        EXPECT_EQ(file.Write("x", 1), size_t(c.canWrite)) << c.text;
        EXPECT_EQ(file.GetError() == 0, c.canWrite) << c.text;
        file.Close();
        EXPECT_EQ(std::filesystem::file_size(name), strlen(c.after)) << c.text;
    }
    KFile file;
    // Opening by this mode value empties the file, which held one byte from the last row.
    EXPECT_TRUE(file.Open(name.c_str(), eFileReadWrite));
    EXPECT_EQ(file.GetFileMode(), eFileReadWrite);
    EXPECT_EQ(std::filesystem::file_size(name), 0u);
}

TEST(File, ReadsNumbersWholeOrNotAtAll)
{
    KTemporaryFolder folder;
    KFile file;
    ASSERT_TRUE(file.Open((folder / "a").c_str(), "w+b"));
    file.Write("\1\0\0\0\1\2\3", 7);
    file.SetPosition(0);
    int number = 0;
    unsigned short half = 0;
    EXPECT_EQ(file.ReadInt32(&number), 1);
    file.SetPosition(0);
    // The flag reads the highest byte first: 1 0 0 0 is 1 << 24 that way and 1 without it.
    EXPECT_EQ(file.ReadInt32(&number, true), 1 << 24);
    EXPECT_EQ(file.ReadUInt16(&half, true), 258);
    // One of the seven bytes is left, which is too few. The result is 0, half keeps 258 and the
    // position stays at 6, yet the end counts as reached.
    EXPECT_EQ(file.ReadUInt16(&half), 0);
    EXPECT_EQ(half, 258);
    EXPECT_EQ(file.GetPosition(), 6);
    EXPECT_TRUE(file.EndOfFile());
    file.Seek(eSeekEnd, -4);
    EXPECT_EQ(file.GetPosition(), 3);
    file.Seek(kSeekPos(7), 3);
    EXPECT_EQ(file.GetPosition(), 3);
}

TEST(File, ReadsLines)
{
    KTemporaryFolder folder;
    // A line ends after "\n", "\r\n" or a lone "\r", and the ending is kept. The size includes the
    // closing zero: with 4 there is room for "ab\r" only, and the "\n" comes as a line of its own.
    const struct
    {
        const char* text;
        int size;
        std::vector<std::string> lines;
    } cases[] = {
        {"ab\r\ncd", 10, {"ab\r\n", "cd"}},
        {"ab\rcd\n", 10, {"ab\r", "cd\n"}},
        {"ab\r\n", 4, {"ab\r", "\n"}},
        {"abcd", 3, {"ab", "cd"}},
        {"ab\r", 10, {"ab\r"}},
        {"", 10, {}},
    };
    for (const auto& c : cases) {
        KFile file;
        ASSERT_TRUE(file.Open((folder / "a").c_str(), "w+b"));
        file.Format("%s", c.text);
        // The stream opened below reads the same file by itself and needs the bytes on disk.
        // KFgets must split them just as ReadString does.
        file.Flush();
        file.SetPosition(0);
        std::FILE* stream = nullptr;
        ASSERT_TRUE(WideCharFileOpen(&stream, (folder / "a").c_str(), "rb"));
        char line[16];
        std::vector<std::string> lines, streamLines;
        while (file.ReadString(line, c.size))
            lines.push_back(line);
        while (KFgets(line, c.size, stream))
            streamLines.push_back(line);
        std::fclose(stream);
        EXPECT_EQ(lines, c.lines);
        EXPECT_EQ(streamLines, c.lines);
        EXPECT_EQ(file.ReadString(line, 0), nullptr);
    }
}

// Does the same to the file and to a string in memory and compares after each step. Positions
// never exceed the size, so no gaps arise.
TEST(File, KeepsWhatIsWrittenAnywhere)
{
    // Random transfers, small and large, against a plain copy of the bytes.
    KTemporaryFolder folder;
    KFile file;
    ASSERT_TRUE(file.Open((folder / "a").c_str(), "w+b"));
    std::string content, piece, read;
    std::mt19937 random(1);
    for (int i = 0; i < 400; ++i) {
        size_t position = random() % (content.size() + 1);
        // Up to 70000 bytes as a rule and up to 1.5 million in about one of twenty rounds.
        size_t count = random() % 20 ? random() % 70000 : random() % 1500000;
        if (random() % 4 == 0)
            position = content.size();
        file.SetPosition(long(position));
        size_t done = 0;
        if (random() % 2) {
            piece.assign(count, char(random()));
            done = file.Write(piece.data(), count);
            ASSERT_EQ(done, count);
            content.resize(std::max(content.size(), position + count));
            content.replace(position, count, piece);
        } else {
            read.resize(count);
            done = file.Read(read.data(), count);
            // substr stops at the end of the content just as the file must, so a read that ends
            // too early fails here as well.
            ASSERT_TRUE(read.substr(0, done) == content.substr(position, count)) << i;
        }
        ASSERT_EQ(file.GetPosition(), long(position + done));
    }
    file.Seek(eSeekEnd, 0);
    EXPECT_EQ(file.GetPosition(), long(content.size()));
    EXPECT_EQ(file.Truncate(10), 0);
    file.SetPosition(0);
    // Asking for more than is left gives the ten bytes that remain, without an error.
    EXPECT_EQ(file.Read(read.data(), 20), 10u);
    EXPECT_EQ(file.GetError(), 0);
}

TEST(File, TellsWhenTheDiskIsFull)
{
    KFile file;
    if (!file.Open("/dev/full", "wb"))
        GTEST_SKIP() << "no such device here";
    // The device refuses all data, but three bytes only wait in the object at first. The failure
    // shows when they are flushed, so a good result from Write alone does not mean that they are
    // stored.
    EXPECT_EQ(file.Write("abc", 3), 3u);
    EXPECT_EQ(file.GetError(), 0);
    EXPECT_FALSE(file.Flush());
    EXPECT_NE(file.GetError(), 0);
}

TEST(File, TellsWhenReadingFailsMidway)
{
    // This process's own memory, of which a part is missing.
    constexpr size_t kSize = 1 << 20;
    void* memory = mmap(nullptr, 2 * kSize, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    // Allocated before the upper half is unmapped, so that the buffer cannot come to lie in the
    // gap.
    std::vector<char> buffer(2 * kSize);
    munmap(static_cast<char*>(memory) + kSize, kSize);
    KFile file;
    if (!file.Open("/proc/self/mem", "rb"))
        GTEST_SKIP() << "no such file here";
    // In this file the position is the address in memory. The first kSize bytes can be read and
    // the next ones cannot.
    file.SetPosition(long(memory));
    // The bytes read before the failure are still counted; only GetError tells it from an ordinary
    // end.
    EXPECT_EQ(file.Read(buffer.data(), 2 * kSize), kSize);
    EXPECT_NE(file.GetError(), 0);
    munmap(memory, kSize);
}

TEST(File, RenamesWithoutReplacing)
{
    KTemporaryFolder folder;
    KString a((folder / "a").c_str()), b((folder / "b").c_str());
    KFile file;
    for (const KString& name : {a, b})
        EXPECT_TRUE(file.Open(name, eFileWrite));
    // Both files exist, and a rename must fail instead of replacing b. Once b is removed the same
    // call succeeds.
    EXPECT_EQ(KFile::Rename(a, b), -1);
    EXPECT_EQ(KFile::Remove(b), 0);
    EXPECT_EQ(KFile::Rename(a, b), 0);
    EXPECT_EQ(KFile::Remove(a), -1);
    EXPECT_EQ(KFile::Remove(KString((folder / "").c_str())), -1);
}

TEST(File, OfAHostTellsItsOwnNameAndMode)
{
    // A host may derive its own file from KFile. The calls below go through the base, so they
    // reach these overrides only while the functions stay virtual.
    struct KOwn : KFile
    {
        const KString& GetFullFileName() override { return mName; }
        kFileMode GetFileMode() const override { return eFileWrite; }
        void Format(const char* format, ...) override { mName = format; }
        KString mName;
    } own;
    KFile& file = own;
    file.Format("own.nyx");
    EXPECT_STREQ(file.GetFullFileName(), "own.nyx");
    EXPECT_EQ(file.GetFileMode(), eFileWrite);
}
