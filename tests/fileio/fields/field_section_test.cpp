/*
 * Checks whole files, on disk and in memory: the header, the main section, the extension sections
 * behind it and the password, enciphered or not. The tests write through a KNyx object, close it,
 * open the result again and compare records or bytes. A file is opened first, then one section,
 * then fields are read or written, and the section is closed before another is opened. An error
 * stays until the next open, so one failed call can make those after it fail.
 */
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_header.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/streams/crc_file.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/fault_injection.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

using namespace nyxsdk_cm_infra;

namespace
{

std::string ReadBytes(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// A file from before the headers and footers of sections: one record "Old".
void WriteOldFile(const std::string& path)
{
    // Writes the parts of the file one by one and in their order: header, extended header, then
    // the record. A failed assertion leaves this helper alone, and the test that called it goes
    // on.
    KNyx file;
    ASSERT_TRUE(file.ProjectCreateEmpty(path.c_str(), nullptr, 5800, true, false));
    file.ProjectWrite_BeginFileHeader();
    file.ProjectWrite_BeginExtendedHeader();
    file.ProjectWrite_WriteExtendedHeader(nullptr);
    file.ProjectWrite_EndExtendedHeader();
    file.FieldWriteI("Old", 1);
    file.ProjectClose();
}

} // namespace

TEST(FieldSection, AddsOverwritesAndRemovesExtensions)
{
    KTemporaryFolder folder;
    const std::string path = folder / "a.nyx";
    KNyx file;
    ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, false));
    file.FieldWriteI("Index", 0);
    EXPECT_FALSE(file.ProjectCreateExtensionSection(false)); // one is open
    file.ProjectCloseSection();
    ASSERT_TRUE(file.ProjectCreateExtensionSection(false));
    file.FieldWriteI("Index", 1);
    file.ProjectClose();
    EXPECT_EQ(ReadBytes(path).size() % 16, 0u);

    // The last false leaves the main section closed. Otherwise it would be open already, and no
    // extension could be created beside it.
    auto addSection = [&](int index, bool overwriteLast) {
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
        ASSERT_TRUE(file.ProjectCreateExtensionSection(overwriteLast));
        file.FieldWriteI("Index", index);
        file.ProjectClose();
    };
    auto getIndices = [&] {
        std::vector<int> indices;
        EXPECT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false)) << file.GetLastErrorString();
        // Section 0 is the main one and the extensions follow from 1, so the count itself is still
        // a valid number. ProjectOpenExtensionSection counts the extensions alone, from 0.
        for (int i = 0; i <= file.ProjectGetExtensionSectionCount(); ++i) {
            EXPECT_TRUE(file.ProjectOpenSection(i));
            EXPECT_FALSE(file.ProjectOpenSection(i));
            EXPECT_EQ(file.ProjectGetCurrentSection(), i);
            EXPECT_EQ(file.ProjectGetCurrentSectionVersion(), 6100);
            indices.push_back(file.FieldReadI("Index"));
            file.FieldWriteI("Index", 9); // it is open for reading
            file.ProjectCloseSection();
        }
        return indices;
    };
    addSection(2, false);
    EXPECT_EQ(getIndices(), (std::vector{0, 1, 2}));
    std::ofstream(path, std::ios::binary | std::ios::app) << std::string(4096, '\0'); // to whole blocks
    EXPECT_EQ(getIndices(), (std::vector{0, 1, 2}));
    addSection(3, true);
    EXPECT_EQ(getIndices(), (std::vector{0, 1, 3}));
    // There are two extensions, 0 and 1. The error from asking for a third stays and makes the
    // next call fail too, until getIndices opens the file anew.
    EXPECT_FALSE(file.ProjectOpenExtensionSection(2));
    EXPECT_FALSE(file.ProjectCreateExtensionSection(true)); // there is an error
    EXPECT_EQ(getIndices(), (std::vector{0, 1, 3}));
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    EXPECT_EQ(getIndices(), (std::vector{0, 1}));
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    EXPECT_FALSE(file.ProjectRemoveLastExtensionSection());
    EXPECT_FALSE(file.ProjectOpenExtensionSection(0));
    EXPECT_STREQ(file.GetLastErrorString(), "Section does not exist");
    addSection(4, true); // there is none to overwrite
    EXPECT_EQ(getIndices(), (std::vector{0, 4}));
}

TEST(FieldSection, BringsOldFilesUpToDate)
{
    KTemporaryFolder folder;
    const std::string path = folder / "a.nyx";
    WriteOldFile(path);
    const std::string old = ReadBytes(path);
    KNyx file;

    // In memory nothing changes.
    std::string bytes = old;
    ASSERT_TRUE(file.ProjectOpen(bytes.data(), bytes.size(), nullptr)) << file.GetLastErrorString();
    EXPECT_EQ(file.GetFileVersionNumber(), 5800);
    file.ProjectClose();
    EXPECT_EQ(bytes, old);
    // One more zero spoils this old file, whereas a current one may be followed by 4096 of them.
    bytes += '\0';
    EXPECT_FALSE(file.ProjectOpen(bytes.data(), bytes.size(), nullptr));

    // Nor in a file that another one names.
    ASSERT_TRUE(file.ProjectOpenDirectReadOnly(path.c_str()));
    EXPECT_EQ(file.FieldReadI("Old"), 1);
    file.ProjectClose();
    EXPECT_EQ(ReadBytes(path), old);

    // Nor in one that is imported, perhaps by others as well.
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxImporter* importer = KNyxImporter::Create(manager, "");
    EXPECT_TRUE(importer->Initialize(path.c_str()) && importer->Import(KNyxScene::Create(manager, "")));
    // The importer goes with its manager, so whatever it could still write at its end would be in
    // the bytes compared next.
    manager->Destroy();
    EXPECT_EQ(ReadBytes(path), old);

    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
    EXPECT_EQ(file.FieldReadI("Old"), 1);
    // The file is brought up to date here, in closing it, and not by opening it.
    file.ProjectClose();
    const std::string current = ReadBytes(path);
    EXPECT_TRUE(current.size() > old.size() && current.size() % 16 == 0);
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr)) << file.GetLastErrorString();
    EXPECT_EQ(file.FieldReadI("Old"), 1);
    EXPECT_TRUE(file.FieldReadBegin("FileId") && file.FieldReadBegin("Creator"));
    file.ProjectClose();
    EXPECT_EQ(ReadBytes(path), current);

    // An extension section alone leaves the main one as it is, also when it has gone again.
    WriteOldFile(path);
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
    ASSERT_TRUE(file.ProjectCreateExtensionSection(false));
    file.ProjectCloseSection();
    EXPECT_TRUE(file.ProjectOpenMainSection());
    file.ProjectCloseSection();
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr)) << file.GetLastErrorString();
    EXPECT_EQ(file.FieldReadI("Old"), 1);
}

TEST(FieldSection, LeavesFilesWholeWithoutSpace)
{
    KTemporaryFolder folder;
    const std::string path = folder / "a.nyx";
    KNyx file;
    // Leaves room for 20 bytes more than the file has, so that an addition can be started but not
    // finished. The shortage ends with the scope, and the files are compared and written anew
    // without it.
    auto actWithoutSpace = [&](auto act) {
        const KFullDisk disk(ReadBytes(path).size() + 20);
        act();
    };
    auto close = [&] { file.ProjectClose(); };

    // The header that an old file gets.
    WriteOldFile(path);
    const std::string old = ReadBytes(path);
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
    // Opening has succeeded, and closing is what adds the header, so this is where the space runs
    // out. With an extension to create, the failure comes earlier, in the create call itself. The
    // old bytes must survive both.
    actWithoutSpace(close);
    EXPECT_EQ(ReadBytes(path), old);
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
    actWithoutSpace([&] { EXPECT_FALSE(file.ProjectCreateExtensionSection(false)); });
    EXPECT_EQ(ReadBytes(path), old);

    // Another section.
    file.ProjectCreate(path.c_str(), nullptr, true, false);
    file.ProjectClose();
    const std::string whole = ReadBytes(path);
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
    ASSERT_TRUE(file.ProjectCreateExtensionSection(false));
    // The section was begun while there was space, and closing cannot complete it. What has been
    // written of it must go again for the bytes to equal the whole file, and the error can still
    // be read after closing.
    actWithoutSpace(close);
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eNoSpaceLeft);
    EXPECT_EQ(ReadBytes(path), whole);
}

TEST(FieldSection, RefusesPartsOfAnotherFile)
{
    KTemporaryFolder folder;
    const std::string path = folder / "a.nyx";
    KNyx file;
    file.ProjectCreate(path.c_str(), nullptr, true, false);
    file.ProjectClose();
    const std::string bytes = ReadBytes(path);
    // "CreationTime" and a text of 23 characters; the last digit does not count.
    const size_t time = bytes.find("\x0C"
                                   "CreationTime") +
                        13 + 5;
    for (size_t digit : {0, 18, 21, 22}) {
        std::string changed = bytes;
        // Swaps the digit with its neighbour, 0 with 1 or 8 with 9, so the text still looks like a
        // time. The file is refused because its other parts do not match the changed time, not
        // because of its form. Place 22 is the last of the 23 characters.
        changed[time + digit] ^= 1;
        EXPECT_EQ(file.ProjectOpen(changed.data(), changed.size(), nullptr), digit == 22) << digit;
        EXPECT_EQ(file.GetLastErrorID(), digit == 22 ? KNyx::eNoError : KNyx::eFileCorrupted);
    }
}

TEST(FieldSection, KeepsPasswords)
{
    KTemporaryFolder folder;
    const std::string path = folder / "a.nyx";
    for (bool isEncrypted : {false, true}) {
        for (const char* password : {"secret", "", "\xb5\x8f::\x01"}) {
            KNyx file;
            ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, isEncrypted));
            EXPECT_FALSE(file.WritePassword(nullptr));
            // Inside a block a password is refused for the place alone: the same one is accepted
            // as soon as the block has ended.
            file.FieldWriteObjectBegin("Block", "");
            EXPECT_FALSE(file.WritePassword(password));
            file.FieldWriteObjectEnd();
            EXPECT_TRUE(file.WritePassword(password));
            EXPECT_FALSE(file.WritePassword(password)); // there is one
            file.ProjectClose();
            // This holds for the plain files as well, whose other contents are not enciphered.
            EXPECT_EQ(ReadBytes(path).find("secret"), std::string::npos);

            ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
            EXPECT_TRUE(file.IsPasswordProtected());
            // The wrong password has to be tried first, since after a success the check lets
            // others pass too.
            EXPECT_FALSE(file.CheckPassword("wrong"));
            EXPECT_TRUE(file.CheckPassword(password));
            EXPECT_TRUE(file.CheckPassword("wrong")); // checked before
        }
    }
}

TEST(FieldSection, EnciphersAllBehindTheHeader)
{
    KTemporaryFolder folder;
    const std::string path = folder / "a.nyx";
    KNyx file;
    ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, true));
    file.FieldWriteC("Name", "a secret");
    file.ProjectCloseSection();
    ASSERT_TRUE(file.ProjectCreateExtensionSection(false));
    file.FieldWriteC("Name", "another secret");
    file.ProjectClose();
    const std::string bytes = ReadBytes(path);
    // The name of this header record is still readable, while the values of the sections are not.
    EXPECT_NE(bytes.find("EncryptionType"), std::string::npos);
    EXPECT_EQ(bytes.find("secret"), std::string::npos);

    for (size_t padding : {512, 0}) {
        std::ofstream(path, std::ios::binary) << bytes << std::string(padding, '\0');
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr)) << file.GetLastErrorString();
        EXPECT_STREQ(file.FieldReadC("Name"), "a secret");
        file.ProjectCloseSection();
        ASSERT_TRUE(file.ProjectOpenExtensionSection(0)) << file.GetLastErrorString();
        EXPECT_STREQ(file.FieldReadC("Name"), "another secret");
        file.ProjectCloseSection();
        // No section is open here, and still none can be added: once reopened, the enciphered file
        // refuses what it accepted while it was being created.
        EXPECT_FALSE(file.ProjectCreateExtensionSection(false));
        file.ProjectClose();
    }

    for (size_t lost : {16, 160}) { // the end of the extension
        // The shortened copy is a temporary that lives until the whole expression ends, and so
        // through the call that reads its bytes.
        EXPECT_FALSE(file.ProjectOpen(std::string(bytes, 0, bytes.size() - lost).data(), bytes.size() - lost,
                                      nullptr));
        EXPECT_EQ(file.GetLastErrorID(), KNyx::eFileCorrupted) << lost;
    }
    std::ofstream(path, std::ios::binary) << bytes;

    // Other programs end such a file with a checksum.
    EXPECT_FALSE(file.ProjectOpen(path.c_str(), nullptr, true));
    EXPECT_STREQ(file.GetLastErrorString(), "CRC check failed");
    KChainedFile stream;
    stream.Open(path.c_str(), "r+b");
    // The mode r+b keeps the content and starts at its beginning. Without the seek the checksum
    // would be written over the first bytes.
    stream.Seek(eSeekEnd, 0);
    KCrcFile(0, &stream, KChainedFile::eWrite, false).Close();
    EXPECT_TRUE(file.ProjectOpen(path.c_str(), nullptr, true)) << file.GetLastErrorString();
    EXPECT_TRUE(file.CheckCRC());
    EXPECT_STREQ(file.FieldReadC("Name"), "a secret");
}

TEST(FieldHeader, CarriesItsInformation)
{
    for (bool isBinary : {false, true}) {
        KNyxFileHeaderInfo info;
        info.mFileVersion = 6000; // becomes one that can be written
        info.mDefaultRenderResolution = {true, "Camera", "Fixed", 640, 480.5};
        KNyx file;
        ASSERT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, isBinary, false, &info));
        EXPECT_EQ(info.mFileVersion, 6100);
        void* memory = nullptr;
        unsigned long size = 0;
        // Closing hands the finished bytes to the caller, who frees them with NyxSdkFree after the
        // last open that reads them.
        file.ProjectClose(&memory, &size);

        struct KInfo : KNyxFileHeaderInfo
        {
            // Called while the file is being opened, and its answer counts: false makes
            // ProjectOpen fail, as the second open of the same bytes shows.
            bool ReadExtendedHeaderInformation(KNyx* header) override
            {
                // A named read takes the next record of that name. The one in the header has been
                // taken by then, so 0 is left.
                mHeaderVersion = header->FieldReadI("NYXHeaderVersion");
                return mIsWelcome;
            }
            int mHeaderVersion = 0;
            bool mIsWelcome = true;
        } read;
        ASSERT_TRUE(file.ProjectOpen(memory, size, nullptr, false, true, &read)) << file.GetLastErrorString();
        EXPECT_TRUE(read.mDefaultRenderResolution.mIsOK);
        EXPECT_STREQ(read.mDefaultRenderResolution.mCameraName, "Camera");
        EXPECT_EQ(read.mDefaultRenderResolution.mResolutionH, 480.5);
        EXPECT_TRUE(read.mCreationTimeStampPresent && read.mCreationTimeStamp.mYear > 2000);
        EXPECT_STREQ(read.mCreator, "NYX SDK/NYX Plugins version \"0.0.Bastil\"");
        EXPECT_EQ(read.mHeaderVersion, 0); // it was read before
        read.mIsWelcome = false;
        EXPECT_FALSE(file.ProjectOpen(memory, size, nullptr, false, true, &read));
        NyxSdkFree(memory);
    }
}

TEST(FieldHeader, KnowsTheVersionsOfTextFiles)
{
    // The first number counts thousands, the second hundreds, and the third is added as it is:
    // 5.8.3 gives 5803, and a missing third counts as 0. One program has its 2.7 read as 2001, but
    // not when its name begins with a small letter, which gives the plain 2700. A 0 here stands
    // for a text that is refused, after which the version reads 6100.
    const std::pair<const char*, int> cases[] = {{"; NYX 6.1.0 project file", 6100},
                                                 {"; Anything 5.8.3 Project FILE\n", 5803},
                                                 {"; Tavisor 2.7 project file", 2001},
                                                 {"; Tavisor 2.8 project file", 2800},
                                                 {"; tavisor 2.7 project file", 2700},
                                                 {"; NYX 6.1 project", 0},
                                                 {"; NYX 6 project file", 0},
                                                 {"; NYX 6.x.0 project file", 0},
                                                 {"# NYX 6.1.0 project file", 0},
                                                 {"", 0},
                                                 {"\xEF\xBB\xBF", 0},
                                                 {"\xEF\xBB\xBF; NYX 6.1 project file", 6100}};
    for (auto [line, version] : cases) {
        std::string text = line + std::string("\nRemark: 5\n");
        KNyx file;
        EXPECT_EQ(file.ProjectOpen(text.data(), text.size(), nullptr), version != 0) << line;
        EXPECT_EQ(file.GetFileVersionNumber(), version ? version : 6100) << line;
        EXPECT_EQ(file.FieldReadI("Remark"), version ? 5 : 0) << line;
    }
}

TEST(FieldHeader, RefusesNewerVersions)
{
    // The number in the header extension decides, not the 6.1.0 of the first line. 7000 opens if
    // Nyx7Support was switched on before, 8123 not even then. The message splits the number into
    // thousands, hundreds and the rest, so 8123 is shown as 8.1.23.
    const struct
    {
        int version;
        bool hasSupport;
        const char* error;
    } cases[] = {{6999, false, ""},
                 {7000, true, ""},
                 {7000, false, "NYX file version 7.0.0 is not supported in this product"},
                 {8123, true, "NYX file version 8.1.23 is not supported in this product"}};
    for (const auto& c : cases) {
        std::string text =
            "; NYX 6.1.0 project file\nNYXHeaderExtension: {\nNYXVersion: " + std::to_string(c.version) +
            "\n}\n";
        KNyx file;
        file.Nyx7Support(c.hasSupport);
        EXPECT_EQ(file.ProjectOpen(text.data(), text.size(), nullptr), !*c.error);
        EXPECT_STREQ(file.GetLastErrorString(), c.error);
        // The version can be asked for even when the file was refused because of it.
        EXPECT_EQ(file.ProjectGetSectionVersion(0), c.version);
    }
}
