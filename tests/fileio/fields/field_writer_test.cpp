/*
 * Drives the field writer on memory files and compares the exact bytes it leaves, as text, as
 * binary and as binary with swapped byte order. A record is opened by name, takes values or a
 * block, and is closed; closing fills in the end offset, value count and value length that the
 * binary form stores ahead of the name. Errors are sticky: after a refused call, further writes
 * leave no bytes until the error is cleared. Most tests go through a helper that sets the writer's
 * internal state directly, so that offsets count from zero.
 */
#include "nyxfilesdk/fileio/fields/field_writer.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/fileio/fields/field_zlib.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <climits>
#include <functional>

using namespace nyxsdk_cm_infra;

namespace
{

enum EForm { eText, eBinary, eSwappedBinary };

/// A field file that writes into memory from the first byte on, without headers.
class KBareFile : public KNyx
{
public:
    // Nothing is written here, so the first record starts at offset 0 and the end offsets in the
    // expected bytes can be worked out by hand.
    explicit KBareFile(EForm form)
    {
        mState.mStream = std::make_unique<KChainedFile>();
        mState.mStream->Open(nullptr, 0, true);
        mState.mOpenMode = KNyxImpl::eCreated;
        mState.mIsBinary = form != eText;
        mState.mIsSwapped = form == eSwappedBinary;
        Nyx7Support(true);
    }
    // The memory behind the stream is released here, so a view taken from GetBytes must not
    // outlive the object.
    ~KBareFile() { NyxSdkFree(const_cast<char*>(GetBytes().data())); }

    std::string_view GetBytes() const
    {
        unsigned long size = 0;
        const void* bytes = GetMemoryFileInfo(size);
        return {static_cast<const char*>(bytes), size};
    }
    /// The bytes of a record's values. The name has one letter.
    std::string_view GetValues() const { return GetBytes().size() < 14 ? "" : GetBytes().substr(14); }

    // A reference into the KNyx base object, not a copy: what the tests change here, such as the
    // stream or the open mode, acts on the writer itself.
    KNyxImpl& mState = KNyxImpl::Of(*this);
};

// Gives two lowercase digits for each byte, high half first, so 0x2f becomes "2f". The unsigned
// loop variable keeps bytes from 0x80 on from turning into negative indexes.
std::string Hex(std::string_view bytes)
{
    std::string text;
    for (unsigned char byte : bytes)
        for (int digit : {byte >> 4, byte & 15})
            text += "0123456789abcdef"[digit];
    return text;
}

} // namespace

TEST(FieldWriter, WritesEveryValueInEveryForm)
{
    // The binary columns are hex and start with the type letter, such as 49 for I. Swapping
    // reverses the bytes of numbers and lengths but not the letter or string contents. Signed and
    // unsigned values of one width share a letter, so -2 and 254 both give 5afe. An object name
    // changes its order in binary: "M::C::D" is stored as "C::D", the bytes 0 and 1, then "M".
    const struct
    {
        std::function<void(KNyx&)> write;
        const char* binary;
        const char* swapped;
        const char* text;
    } cases[] = {
        {[](KNyx& f) { f.FieldWriteCH('x'); }, "4378", "4378", "x"},
        {[](KNyx& f) { f.FieldWriteCH('"'); }, "4322", "4322", "&quot;"},
        {[](KNyx& f) { f.FieldWriteCH('{'); }, "437b", "437b", "\"{\""},
        {[](KNyx& f) { f.FieldWriteCH(0); }, "4300", "4300", "\"\""},
        {[](KNyx& f) { f.FieldWriteByte(-2); }, "5afe", "5afe", "-2"},
        {[](KNyx& f) { f.FieldWriteUByte(254); }, "5afe", "5afe", "254"},
        {[](KNyx& f) { f.FieldWriteShort(-2); }, "59feff", "59fffe", "-2"},
        {[](KNyx& f) { f.FieldWriteUShort(65534); }, "59feff", "59fffe", "65534"},
        {[](KNyx& f) { f.FieldWriteI(1003); }, "49eb030000", "49000003eb", "1003"},
        {[](KNyx& f) { f.FieldWriteUI(4294967295u); }, "49ffffffff", "49ffffffff", "4294967295"},
        {[](KNyx& f) { f.FieldWriteB(true); }, "4901000000", "4900000001", "1"},
        {[](KNyx& f) { f.FieldWriteLL(LLONG_MIN); }, "4c0000000000000080", "4c8000000000000000",
         "-9223372036854775808"},
        {[](KNyx& f) { f.FieldWriteULL(ULLONG_MAX); }, "4cffffffffffffffff", "4cffffffffffffffff",
         "18446744073709551615"},
        {[](KNyx& f) { f.FieldWriteF(-0.5f); }, "46000000bf", "46bf000000", "-0.5"},
        {[](KNyx& f) { f.FieldWriteF(100); }, "460000c842", "4642c80000", "100"},
        {[](KNyx& f) { f.FieldWriteF(1e-7f); }, "4695bfd633", "4633d6bf95", "0"},
        {[](KNyx& f) { f.FieldWriteD(0.1); }, "449a9999999999b93f", "443fb999999999999a", "0.1"},
        {[](KNyx& f) { f.FieldWriteD(1e20); }, "44408cb5781daf1544", "444415af1d78b58c40", "1e+20"},
        {[](KNyx& f) { f.FieldWriteC("a\"b\n"); }, "53040000006122620a", "53000000046122620a",
         "\"a&quot;b&lf;\""},
        {[](KNyx& f) { f.FieldWriteS(KString("M::C::D")); }, "5307000000433a3a4400014d",
         "5300000007433a3a4400014d", "\"M::C::D\""},
        {[](KNyx& f) { f.FieldWriteS("::"); }, "53020000000001", "53000000020001", "\"::\""},
        {[](KNyx& f) { f.FieldWriteT(KTime::kTicksPerSecond); }, "44000000000000f03f", "443ff0000000000000",
         "1"},
        {[](KNyx& f) { f.FieldWriteR("ab", 2); }, "52020000006162", "52000000026162", "\"YWI=\""},
        {[](KNyx& f) {
             // The temporary vector lives until the end of the whole call expression, so its data
             // stays valid while the three values are written.
             f.FieldWrite3D(std::vector<double>{0, 0, 1}.data());
         },
         "440000000000000000440000000000000000"
         "44000000000000f03f",
         "440000000000000000440000000000000000"
         "443ff0000000000000",
         "0,0,1"},
    };
    for (const auto& c : cases) {
        // The record stays open on purpose: the comparison needs just the values. GetValues skips
        // 14 bytes for this, which are three 4-byte header fields, the name length and the
        // one-letter name.
        KBareFile text(eText), binary(eBinary), swapped(eSwappedBinary);
        for (KBareFile* file : {&text, &binary, &swapped}) {
            file->FieldWriteBegin("A");
            c.write(*file);
        }
        EXPECT_EQ(text.GetBytes(), std::string("A: ") + c.text);
        EXPECT_EQ(Hex(binary.GetValues()), c.binary) << c.text;
        EXPECT_EQ(Hex(swapped.GetValues()), c.swapped) << c.text;
        // Three files that each report -1 add up to -3.
        EXPECT_EQ(text.GetLastErrorID() + binary.GetLastErrorID() + swapped.GetLastErrorID(), -3);
    }
}

// Record A takes 14 bytes of header and name plus 5 for its value, so its end offset is 19, or
// 0x13. B starts there, its name ends at 33, and C fills 33 to 47, or 0x2f. The null record that
// closes the block takes 13 more bytes, which puts the end of B at 60, or 0x3c.
TEST(FieldWriter, CompletesTheHeadersOfRecords)
{
    KBareFile file(eBinary);
    file.FieldWriteI("A", 5);
    file.FieldWriteBegin("\"B\""); // quotes belong to the text form
    file.FieldWriteBlockBegin();
    file.FieldWriteBegin("C");
    file.FieldWriteEnd();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    // Ends the top-level list, which adds the second null record behind B.
    file.mState.mRecords.EndList();
    // A null record is 13 zero bytes: three empty 4-byte fields and a name length of 0.
    const std::string null(26, '0');
    EXPECT_EQ(Hex(file.GetBytes()), "13000000"
                                    "01000000"
                                    "05000000"
                                    "0141"
                                    "4905000000"
                                    "3c000000"
                                    "00000000"
                                    "00000000"
                                    "0142"
                                    "2f000000"
                                    "00000000"
                                    "00000000"
                                    "0143" +
                                        null + null);
}

// Records made ahead of time must end up byte for byte like records written in place. As the
// header holds absolute end offsets, putting them into a block further on means moving these
// offsets to the new position.
TEST(FieldWriter, RepeatsRecordsThatWereMadeOnce)
{
    for (EForm form : {eBinary, eSwappedBinary}) {
        KBareFile written(form), repeated(form);
        std::string records;
        for (const char* text : {"one", "two"}) {
            // The record is made before the file has any content, and its bytes come back as a
            // string. The final comparison also proves that making it leaves nothing behind in the
            // file.
            records += repeated.mState.mRecords.MakeRecord([&] { repeated.FieldWriteC("Text", text); });
            // A callback that writes nothing must add nothing to the string, or the comparison
            // would fail.
            records += repeated.mState.mRecords.MakeRecord([] {});
        }
        for (KBareFile* file : {&written, &repeated}) {
            file->FieldWriteBegin("Block");
            file->FieldWriteBlockBegin();
            file->FieldWriteI("Number", 1);
            // The made records go in between two ordinary ones, so the offsets of the second
            // "Number" and of the enclosing block show whether the position was carried on
            // correctly.
            if (file == &repeated)
                repeated.mState.mRecords.PutRecords(records);
            for (const char* text : {"one", "two"}) {
                if (file == &written)
                    file->FieldWriteC("Text", text);
            }
            file->FieldWriteI("Number", 2);
            file->FieldWriteBlockEnd();
            file->FieldWriteEnd();
        }
        EXPECT_EQ(Hex(written.GetBytes()), Hex(repeated.GetBytes()));
    }
}

TEST(FieldWriter, LaysOutText)
{
    KBareFile file(eText);
    // A line break inside a comment is written as &lf;, which keeps the comment on one line. An
    // empty comment gives a blank line.
    file.WriteComments("Objects\nA: 1");
    file.WriteComments("");
    file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
    file.WriteComments("In it");
    // A name with a space is put in quotes. Quotes that the caller already passed, even a single
    // one as in "Half, are not doubled.
    file.FieldWriteBegin("Odd name");
    file.FieldWriteI(1);
    file.FieldWriteD(2.5);
    file.FieldWriteC("ab");
    file.FieldWriteCH('"');
    file.FieldWriteEnd();
    file.FieldWriteBegin("\"Half");
    // Each call becomes a base64 value of its own, here YWJj and ZA==, and the second one starts a
    // new line. The pieces are not joined before encoding.
    file.FieldWriteR("abc", 3);
    file.FieldWriteR("d", 1);
    file.FieldWriteEnd();
    file.FieldWriteBegin("\"{}\"");
    file.FieldWriteBlockBegin();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    file.FieldWriteBegin("\xC3\xA4");
    file.FieldWriteArrayD(3, std::vector<double>{1, 2.5, 3}.data());
    file.FieldWriteEnd();
    file.FieldWriteBegin("Two");
    file.FieldWriteI(7);
    // A null pointer is accepted here because the count is 0; with a count of 1 it is an error.
    file.FieldWriteArrayB(0, nullptr);
    file.FieldWriteEnd();
    file.FieldWriteObjectEnd();
    // The expected text is split around the name because escapes such as \xC3 are not interpreted
    // inside a raw string.
    EXPECT_EQ(file.GetBytes(), R"(;Objects&lf;A: 1

Model: "Model::Cube" {
    Type: "Mesh"
    ;In it
    "Odd name": 1,2.5, "ab",&quot;
    "Half": "YWJj",
 "ZA=="
    "{}":  {
    }
    ")"
                               "\xC3\xA4"
                               R"(": *3 {
a: 1,2.5,3
} 
    Two: 7,*0 {
a: 
} 
}
)");
}

TEST(FieldWriter, WrapsLongLines)
{
    // A line goes on until it is too long; the next one begins with the separator of its first value.
    for (bool isNyx7 : {false, true}) {
        // The limit depends on the version setting, 256 characters with Nyx7 support and 120
        // without, so both are run on a fresh file.
        KBareFile file(eText);
        file.Nyx7Support(isNyx7);
        for (const char* name : {"A", "B"}) {
            file.FieldWriteBegin(name);
            file.FieldWriteBlockBegin();
        }
        file.FieldWriteBegin("C");
        for (int i = 0; i < 100; ++i)
            file.FieldWriteI(1234);
        std::string_view text = file.GetBytes();
        size_t first = text.find("C: ") + 3;
        size_t second = text.find('\n', first) + 1;
        // Depth 2 counts from column 8: "1234" and ",1234" as often as they fit, and once more.
        size_t width = isNyx7 ? 256 : 120;
        // With a width of 256, (256 - 12) / 5 is 48, so 4 + 240 + 5 characters and the line break
        // make 250. With 120 it is 21, which makes 115.
        EXPECT_EQ(second - first, 4 + (width - 8 - 4) / 5 * 5 + 5 + 1);
        EXPECT_EQ(text.substr(second, 13), "        ,1234");
    }

    // Items of arrays are never split.
    KBareFile file(eText);
    file.FieldWriteBegin("A");
    // Each item is three numbers of three digits with a comma each, so 12 characters.
    file.FieldWriteArrayI(1000, std::vector<int>(3000, 123).data(), 3);
    std::string_view text = file.GetBytes();
    size_t lineStart = text.find("a: ") + 3;
    size_t lineEnd = text.find('\n', lineStart);
    // A multiple of 12 means that the line holds whole items and ends with the comma of the last
    // one. In contrast to plain values, the separator stays on the old line.
    EXPECT_EQ((lineEnd - lineStart) % 12, 0u);
    EXPECT_NEAR(double(lineEnd - lineStart), 2048, 24);
    EXPECT_EQ(std::count(text.begin(), text.end(), ','), 2999);
}

TEST(FieldWriter, RefusesMisuseUntilTheErrorIsCleared)
{
    // Static, so that the lambdas can take its address without capturing it, as a conversion of
    // their empty capture lists requires.
    static const double value = 1;
    const char* notOpened = "Write field error : Field not opened";
    // The order of the checks shows in the messages: a missing record is reported before a
    // negative count, and a negative count before a null pointer. The last two cases just exceed
    // an int: 2^15 items of 2^16 values are 2^31 values, and 2^28 doubles of 8 bytes are 2^31
    // bytes. They must be refused before reading, as only one double exists.
    const struct
    {
        std::function<void(KNyx&)> write;
        const char* text;
        bool isOpen; // the record "A"
    } cases[] = {
        {[](KNyx& f) { f.FieldWriteI(1); }, notOpened, false},
        {[](KNyx& f) { f.FieldWriteR("a", 1); }, notOpened, false},
        {[](KNyx& f) { f.FieldWriteBlockBegin(); }, notOpened, false},
        {[](KNyx& f) { f.FieldWriteArrayD(-1, nullptr); }, notOpened, false},
        {[](KNyx& f) { f.FieldWriteBlockEnd(); }, "Write field error : Block not opened", false},
        {[](KNyx& f) { f.FieldWriteC(nullptr); }, "Write field error : NULL value", true},
        {[](KNyx& f) { f.FieldWriteR(nullptr, 0); }, "Write field error : NULL value", true},
        {[](KNyx& f) { f.FieldWriteR("a", -1); }, "Raw data size too large for current file mode", true},
        {[](KNyx& f) { f.FieldWriteArrayD(-1, nullptr); }, "Write Array Count : negative count", true},
        {[](KNyx& f) { f.FieldWriteArrayD(1, nullptr); }, "Write Field Error : NULL pointer received", true},
        {[](KNyx& f) {
             f.Nyx7Support(false);
             f.FieldWriteArrayD(1, &value);
         },
         "Write field error : Arrays are not supported in NYX files versions prior to 7.0", true},
        {[](KNyx& f) { f.FieldWriteArrayD(1, &value, 0); }, "Write Array Error : Size must be at least one.",
         true},
        {[](KNyx& f) { f.FieldWriteArrayD(1 << 15, &value, 1 << 16); },
         "Write Array Error : Attempt to write too many entries in the array.", true},
        {[](KNyx& f) { f.FieldWriteArrayD(1, &value, 1 << 28); },
         "Write Array Error : Attempt to write too many entries in the array.", true},
    };
    for (const auto& c : cases) {
        for (EForm form : {eText, eBinary}) {
            KBareFile file(form);
            if (c.isOpen)
                file.FieldWriteBegin("A");
            size_t size = file.GetBytes().size();
            c.write(file);
            // While the error stands, neither closing the record nor a comment may write anything
            // or replace the first message.
            file.FieldWriteEnd();
            file.WriteComments("no");
            EXPECT_EQ(file.GetLastErrorID(), KNyx::eInvalidData) << c.text;
            EXPECT_STREQ(file.GetLastErrorString(), c.text);
            EXPECT_EQ(file.GetBytes().size(), size) << c.text;
            file.GetError().ClearLastError();
            file.FieldWriteI("B", 1);
            EXPECT_GT(file.GetBytes().size(), size);
        }
    }

    KBareFile text(eText);
    EXPECT_EQ(text.GetFieldRMaxChunkSize(), 2688);
    text.Nyx7Support(false);
    text.FieldWriteR("A", text.GetBytes().data(), 763);
    EXPECT_STREQ(text.GetLastErrorString(), "Raw data size too large for current file mode");

    KBareFile binary(eBinary);
    // The binary form keeps the length of a name in one byte, so 255 is the longest that fits.
    binary.FieldWriteBegin(std::string(256, 'n').c_str());
    EXPECT_STREQ(binary.GetLastErrorString(), "Write field error : Name too long");
    binary.GetError().ClearLastError();

    KBareFile open(eText);
    open.FieldWriteBegin("A");
    // Opening a second record sets the error but still writes the name on a new line, in contrast
    // to the misuse above, which leaves no bytes.
    open.FieldWriteBegin("B");
    EXPECT_STREQ(open.GetLastErrorString(), "Begin Field error last field not closed");
    EXPECT_EQ(open.GetBytes(), "A: \nB: ");

    KNyx closed;
    // On a file that was never opened, a field write is ignored without an error, whereas a
    // comment reports one.
    closed.FieldWriteI("A", 1);
    EXPECT_EQ(closed.GetLastErrorID(), KNyx::eNoError);
    closed.WriteComments("");
    EXPECT_STREQ(closed.GetLastErrorString(), "File not opened");
}

// Ending the list must close whatever is still open, even while an error stands. One run closes
// 199 blocks by hand, the other is stopped by the nesting limit, and both must leave the same
// bytes.
TEST(FieldWriter, ClosesEveryLevelAlsoAfterAnError)
{
    std::string text[2];
    for (bool isRefused : {false, true}) {
        KBareFile file(eText), binary(eBinary);
        for (KBareFile* f : {&file, &binary}) {
            for (int i = 0; i < 199; ++i) {
                f->FieldWriteBegin("A");
                f->FieldWriteBlockBegin();
            }
            f->FieldWriteBegin("A");
            EXPECT_EQ(f->GetLastErrorID(), KNyx::eNoError);
            if (isRefused) {
                // The 200th block is one too many. Its record "A" is already open and is left for
                // EndList to close, together with the 199 levels around it.
                f->FieldWriteBlockBegin();
                EXPECT_STREQ(f->GetLastErrorString(), "Write field error : Too many nested blocks");
                f->mState.mRecords.EndList();
                continue;
            }
            f->FieldWriteEnd();
            // Each call closes a block and the record that holds it, so 199 calls undo the 199
            // pairs opened above.
            for (int i = 0; i < 199; ++i)
                f->FieldWriteObjectEnd();
            f->mState.mRecords.EndList();
        }
        text[isRefused] = std::string(file.GetBytes()) + Hex(binary.GetBytes());
    }
    EXPECT_EQ(text[0], text[1]);
}

TEST(FieldWriter, StoresArrays)
{
    // The 99s stand in the gaps. With a stride of 6 bytes, or three shorts, items of two values
    // are 1, -2 and 3, 4, and no 99 may be stored. A stride of 0 means that items follow each
    // other directly, so there the first 99 is a value.
    const short items[] = {1, -2, 99, 3, 4, 99};
    const struct
    {
        EForm form;
        int count, size, stride;
        const char* values;
    } cases[] = {
        {eBinary, 2, 2, 6,
         "6804000000"
         "00000000"
         "08000000"
         "0100feff03000400"},
        {eSwappedBinary, 2, 2, 6,
         "6800000004"
         "00000000"
         "00000008"
         "0001fffe00030004"},
        {eBinary, 3, 1, 0,
         "6803000000"
         "00000000"
         "06000000"
         "0100feff6300"},
        {eBinary, 0, 1, 0,
         "6800000000"
         "00000000"
         "00000000"},
    };
    for (const auto& c : cases) {
        KBareFile file(c.form);
        file.FieldWriteBegin("A");
        file.FieldWriteArrayShort(c.count, items, c.size, c.stride);
        EXPECT_EQ(Hex(file.GetValues()), c.values);
    }
}

TEST(FieldWriter, CompressesLargeArrays)
{
    std::vector<double> values(3000);
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = double(i);
    // 128 doubles are 1024 bytes and reach a minimum of 1024 but not one of 1025. 127 doubles, or
    // 1016 bytes, stay plain even with a minimum of 0, so the setting cannot go below a fixed
    // limit.
    const struct
    {
        int count, minimum;
        bool isOn, isDeflated;
    } cases[] = {{128, 1024, true, true},
                 {127, 0, true, false},
                 {128, 1025, true, false},
                 {3000, 0, false, false},
                 {3000, 0, true, true}};
    for (const auto& c : cases) {
        for (EForm form : {eBinary, eSwappedBinary}) {
            bool isSwapped = form == eSwappedBinary;
            KBareFile file(form);
            file.CompressArrays(c.isOn);
            file.CompressMinimumSize(c.minimum);
            file.FieldWriteBegin("A");
            file.FieldWriteArrayD(c.count, values.data());
            std::string_view stored = file.GetValues();
            KFieldArrayHeader header = KFieldArrayHeader::Load(stored.data() + 1, isSwapped);
            EXPECT_EQ(header.mCount, unsigned(c.count));
            // The letter and the 12-byte header make 13; the length counts the bytes as stored, so
            // for a deflated array it is the compressed size.
            EXPECT_EQ(header.mLength, stored.size() - 13);
            EXPECT_EQ(GetStoredValueSize(stored, isSwapped), stored.size());
            ASSERT_EQ(header.mEncoding == KFieldArrayHeader::eDeflated, c.isDeflated) << c.count;
            if (!c.isDeflated)
                continue;
            std::vector<double> inflated(size_t(c.count));
            KNyxFieldZlibBufferConsumer buffer(reinterpret_cast<char*>(inflated.data()), c.count * 8);
            ASSERT_GT(KNyxFieldZlib().DecompressBuffer(buffer, stored.data() + 13, int(header.mLength)), 0);
            // Bytes are swapped before they are compressed, so the inflated values are still in
            // the byte order of the file.
            for (int i = 0; i < c.count; ++i)
                ASSERT_EQ(LoadNumber<double>(&inflated[size_t(i)], isSwapped), i);
        }
    }
}

TEST(FieldWriter, EmbedsAFileOnce)
{
    KTemporaryFolder folder;
    KString name((folder / "a.png").c_str()), missing((folder / "b.png").c_str());
    KFile source;
    ASSERT_TRUE(source.Open(name, "wb"));
    std::string content(600000, 'x'); // more than a piece
    source.Write(content.data(), content.size());
    source.Close();

    KBareFile file(eBinary), text(eText);
    EXPECT_FALSE(file.FieldWriteEmbeddedFile(name, name)) << "no record is open";
    file.GetError().ClearLastError();
    file.FieldWriteBegin("A");
    text.FieldWriteBegin("A");
    // Neither path exists. The call fails without blocking the writer, since the next embedding
    // works with no error cleared in between.
    EXPECT_FALSE(file.FieldWriteEmbeddedFile(missing, missing));
    EXPECT_FALSE(text.FieldWriteEmbeddedFile(name, name));
    // The first path is missing, so the content comes from the second one.
    EXPECT_TRUE(file.FieldWriteEmbeddedFile(missing, name));
    // The size 600000 is 0x927C0, stored low byte first. The explicit length 5 keeps the final
    // zero byte, which would otherwise end the string.
    EXPECT_TRUE(file.GetValues() == std::string("R\xC0\x27\x09\0", 5) + content);
    size_t size = file.GetBytes().size();
    // A second embedding in the same record reports success but adds no bytes.
    EXPECT_TRUE(file.FieldWriteEmbeddedFile(missing, name));
    EXPECT_EQ(file.GetBytes().size(), size);
}

TEST(FieldWriter, StopsWhereOffsetsEnd)
{
    KTemporaryFolder folder;
    KBareFile file(eBinary);
    ASSERT_TRUE(file.mState.mStream->Open((folder / "a").c_str(), "w+b"));
    file.FieldWriteBegin("A");
    file.FieldWriteEnd();
    // The last position that fits into 32 bits. B starts there and is accepted, although its 19
    // bytes run past it; the next record is refused.
    file.mState.mStream->SetPosition((1L << 32) - 1);
    file.FieldWriteI("B", 1);
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eNoError);
    file.FieldWriteI("C", 1);
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eNoSpaceLeft);
}
