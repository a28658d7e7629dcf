/*
 * Checks the Twofish cipher by itself, the KEncryptedFile layer that stores data in 16-byte
 * blocks, and the KCrcFile layer that adds a checksum. Encrypted content starts at an offset in
 * the file below, and positions are those of that file. Since only whole blocks can be enciphered,
 * changing part of one means reading it first, and the stored length is rounded up.
 */
#include "nyxfilesdk/fileio/streams/encrypted_file.h"

#include "nyxfilesdk/fileio/streams/crc_file.h"
#include "nyxfilesdk/fileio/streams/twofish.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <random>

using namespace nyxsdk_cm_infra;

// Enciphers the text and checks on the way that deciphering gives it back. Only the address of the
// key is passed on, so the caller must supply as many bytes as the cipher reads, and the text must
// consist of whole blocks.
template <bool IsPublishedForm>
static std::string Encipher(std::string_view key, std::string text)
{
    KTwofish<IsPublishedForm> cipher(reinterpret_cast<const unsigned char*>(key.data()));
    std::string enciphered = text;
    cipher.Encrypt(enciphered.data(), enciphered.size());
    std::string back = enciphered;
    cipher.Decrypt(back.data(), back.size());
    EXPECT_EQ(back, text);
    return enciphered;
}

TEST(Twofish, GivesKnownBlocks)
{
    const std::string zeros(16, 0);
    const std::string first = "\x9F\x58\x9F\x5C\xF6\x12\x2C\x32\xB6\xBF\xEC\x2F\x2A\xE8\xC3\x5A";
    const std::string second = "\xD4\x91\xDB\x16\xE7\xB1\xC3\x9E\x86\xCB\x08\x6B\x78\x9F\x54\x19";
    const std::string third = "\x01\x9F\x98\x09\xDE\x17\x11\x85\x8F\xAA\xC3\xA3\xBA\x20\xFB\xC3";
    // Blocks are enciphered independently. Were the result of the first block mixed into the
    // second by xor, that one would turn from first into zeros and give first again, not second.
    EXPECT_EQ(Encipher<true>(zeros, zeros + first), first + second);
    EXPECT_EQ(Encipher<true>(first, second), third);

    std::string counted(32, 0);
    for (int i = 0; i < 32; ++i)
        counted[size_t(i)] = char(i);
    EXPECT_EQ(Encipher<false>(counted, counted.substr(16)),
              "\x33\x4B\x93\xA9\x7F\xEB\xE9\xAA\x16\xB6\xA5\xEB\x05\xA1\xC6\xD4");
}

TEST(EncryptedFile, StoresWholeBlocksBehindItsOffset)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a", key = "0123456789abcdef";
    // Leaves the lower file at position 5, where the encrypted part begins. The prefix fills the
    // bytes before it and stays unenciphered; for reading it is empty and nothing is written.
    auto below = [&](const char* mode, const char* prefix) {
        auto stream = new KChainedFile;
        EXPECT_TRUE(stream->Open(name.c_str(), mode));
        stream->Write(prefix, strlen(prefix));
        stream->SetPosition(5);
        return stream;
    };
    {
        KEncryptedFile file(key.data(), 5, below("w+b", "clear"), KChainedFile::eWrite, true);
        EXPECT_EQ(file.GetPosition(), 5);
        EXPECT_EQ(file.Write("0123456789", 10), 10u);
        file.Format("%s", "line\nend5"); // with its zero
        // 5 for the offset, 10 for the digits and 10 for the text with its zero.
        EXPECT_EQ(file.GetPosition(), 25);
        // Position 8 is the fourth encrypted byte, so this changes the 3 inside a block that has
        // been written already.
        file.SetPosition(8);
        file.Write("x", 1);
        char text[20];
        file.SetPosition(5);
        EXPECT_EQ(file.Read(text, 20), 20u);
        EXPECT_STREQ(text, "012x456789line\nend5");
        EXPECT_TRUE(file.Flush());
        file.Seek(eSeekEnd, 0);
        // The 20 bytes take two blocks, and 5 + 32 = 37.
        EXPECT_EQ(file.GetPosition(), 37);
        file.Close();
    }
    EXPECT_EQ(std::filesystem::file_size(name), 37u);

    KEncryptedFile file(key.data(), 5, below("rb", ""), KChainedFile::eRead, true);
    char text[40];
    EXPECT_STREQ(file.ReadString(text, 40), "012x456789line\n");
    EXPECT_STREQ(file.ReadString(text, 4), "end");
    EXPECT_FALSE(file.EndOfFile());
    EXPECT_EQ(file.ReadString(text, 40), nullptr);
    EXPECT_TRUE(file.EndOfFile());
    file.SetPosition(5);
    // The true length is not stored, so the filling of the last block is read as content: 32
    // bytes, not 20.
    EXPECT_EQ(file.Read(text, 40), 32u);
    EXPECT_EQ(file.Read(text, 40), 0u);
    file.SetPosition(2);
    EXPECT_EQ(file.Read(text, 1), 0u) << "before the offset";
}

TEST(EncryptedFile, KeepsWhatIsWrittenAnywhere)
{
    KTemporaryFolder folder;
    KEncryptedFile file("0123456789abcdef", 0, nullptr, KChainedFile::eNone, true);
    // Despite the append mode, data must land at the position that was set, and blocks must be
    // readable to be changed in part.
    ASSERT_TRUE(file.Open((folder / "a").c_str(), eFileAppend));
    std::string content, piece;
    std::mt19937 random(1);
    for (int i = 0; i < 80; ++i) {
        // Mostly less than 3000 bytes, but about one in twenty may reach 1.5 million, so that both
        // short and long transfers are met at uneven positions.
        size_t count = random() % (random() % 20 ? 3000 : 1500000);
        // Half of the writes go to the end, the others start within the content; none begins
        // beyond it, so no gap arises.
        size_t position = random() % 2 ? content.size() : random() % (content.size() + 1);
        piece.assign(count, char(random()));
        file.SetPosition(long(position));
        ASSERT_EQ(file.Write(piece.data(), count), count);
        // The copy must be long enough first, as replace would otherwise exchange fewer bytes than
        // were written.
        content.resize(std::max(content.size(), position + count));
        content.replace(position, count, piece);
    }
    file.Close();
    ASSERT_TRUE(file.Open((folder / "a").c_str(), "rb"));
    piece.resize(content.size() + 16);
    // The count is rounded up to whole blocks, 17 bytes giving 32 for example. The 16 spare bytes
    // requested would reveal a block too many.
    EXPECT_EQ(file.Read(piece.data(), piece.size()), (content.size() + 15) / 16 * 16);
    EXPECT_TRUE(piece.starts_with(content));
}

TEST(EncryptedFile, RefusesToLoseHalfABlock)
{
    KTemporaryFolder folder;
    auto below = new KChainedFile;
    ASSERT_TRUE(below->Open((folder / "a").c_str(), "wb")); // cannot be read
    KEncryptedFile file("0123456789abcdef", 0, below, KChainedFile::eWrite, true);
    const std::string bytes(3 << 20, 'x');
    EXPECT_EQ(file.Write(bytes.data(), bytes.size()), bytes.size());
    // 3 bytes at 0 or 35 cover part of a block, and the rest of it cannot be fetched from a file
    // opened for writing only. The write must then report 0 instead of spoiling the other 13
    // bytes. For 35 the whole block begins at 35 - 3 = 32.
    for (long position : {0, 35}) {
        file.SetPosition(position);
        EXPECT_EQ(file.Write("abc", 3), 0u);
        file.SetPosition(position - position % 16);
        EXPECT_EQ(file.Write(bytes.data(), 16), 16u) << "whole blocks need no reading";
    }
}

TEST(CrcFile, NoticesEveryChange)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a";
    KCrcFile file;
    ASSERT_TRUE(file.Open(name.c_str(), "w+b"));
    file.Write("123456789", 9);
    // While the file is still being written there is no checksum to compare; Close appends it.
    EXPECT_FALSE(file.CheckCrc());
    file.Close();

    KFile bytes;
    ASSERT_TRUE(bytes.Open(name.c_str(), "r+b"));
    char stored[14] = {};
    // Nine bytes of content and four of checksum. The fourteenth stays zero and ends the text.
    EXPECT_EQ(bytes.Read(stored, 14), 13u);
    EXPECT_STREQ(stored, "123456789\xFC\x89\x19\x18");
    // Round -1 leaves the file whole and must pass. The others flip one bit in one byte each, the
    // checksum's own bytes 9 to 12 included.
    for (int changed = -1; changed < 13; ++changed) {
        std::string content(stored, 13);
        if (changed >= 0)
            content[size_t(changed)] ^= 4;
        bytes.SetPosition(0);
        bytes.Write(content.data(), 13);
        // The checked file opens the same name separately and would not see bytes still held in
        // this object.
        bytes.Flush();
        ASSERT_TRUE(file.Open(name.c_str(), "rb"));
        // Checking reads the whole file, yet must return to the position it found.
        file.SetPosition(3);
        EXPECT_EQ(file.CheckCrc(), changed < 0);
        EXPECT_EQ(file.GetPosition(), 3);
        file.Close();
    }
    // Shorter than a checksum alone.
    EXPECT_EQ(bytes.Truncate(3), 0);
    ASSERT_TRUE(file.Open(name.c_str(), "rb"));
    EXPECT_FALSE(file.CheckCrc());
}
