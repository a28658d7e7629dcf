/*
 * Compares the exact output of the field writing methods in text, binary and byte-swapped binary
 * form. KBareFile puts a memory stream straight into the state of a KNyx, so the output starts
 * with the record and not with a file header. The test runs each row of a table through three such
 * files and compares text directly and binary values as hexadecimal digits.
 */
#include "nyxfilesdk/fileio/field_writer.h"

#include "nyxfilesdk/base/allocation.h"
#include "nyxfilesdk/base/time_value.h"
#include "nyxfilesdk/fileio/field_file_state.h"
#include "nyxfilesdk/fileio/field_value.h"
#include "nyxfilesdk/fileio/field_zlib.h"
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
    explicit KBareFile(EForm form)
    {
        // The state is filled by hand in place of a ProjectCreate call, which would write a header
        // first.
        mState.mStream = std::make_unique<KChainedFile>();
        mState.mStream->Open(nullptr, 0, true);
        mState.mIsBinary = form != eText;
        mState.mIsSwapped = form == eSwappedBinary;
        Nyx7Support(true);
    }
    // The bytes of the memory file are released here, so a view from GetBytes or GetValues must
    // not outlive the object.
    ~KBareFile() { NyxSdkFree(const_cast<char*>(GetBytes().data())); }

    std::string_view GetBytes() const
    {
        unsigned long size = 0;
        const void* bytes = GetMemoryFileInfo(size);
        return {static_cast<const char*>(bytes), size};
    }
    /// The bytes of a record's values. The name has one letter.
    std::string_view GetValues() const { return GetBytes().size() < 14 ? "" : GetBytes().substr(14); }

    // Refers to the state inside the base class. That is complete before this member is set up,
    // and the constructor body already relies on it.
    KNyxImpl& mState = KNyxImpl::Of(*this);
};

std::string Hex(std::string_view bytes)
{
    std::string text;
    // The bytes are taken as unsigned, since a negative char would give a negative index into the
    // digits.
    for (unsigned char byte : bytes)
        for (int digit : {byte >> 4, byte & 15})
            text += "0123456789abcdef"[digit];
    return text;
}

} // namespace

TEST(FieldWriter, WritesEveryValueInEveryForm)
{
    // In both binary forms a type byte comes first and is not affected by swapping. The number
    // after it is: 1003 is 0x3eb, stored as eb 03 00 00 or as 00 00 03 eb.
    const struct
    {
        std::function<void(KNyx&)> write;
        // A name such as M::C::D is turned round in binary: C::D, the bytes 00 01, then M. Two
        // bytes replace the two colons, so the length stays 7.
        const char* binary;
        const char* swapped;
        // Text keeps less than binary does: 1e-7 becomes 0 here while its binary bytes are
        // preserved.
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
             // A vector is stored as three separate doubles, each with its own type byte and
             // without a count.
             f.FieldWrite3D(std::vector<double>{0, 0, 1}.data());
         },
         "440000000000000000440000000000000000"
         "44000000000000f03f",
         "440000000000000000440000000000000000"
         "443ff0000000000000",
         "0,0,1"},
    };
    for (const auto& c : cases) {
        KBareFile text(eText), binary(eBinary), swapped(eSwappedBinary);
        for (KBareFile* file : {&text, &binary, &swapped}) {
            // The name must have one letter, because GetValues cuts off a fixed 14 bytes. The
            // record is left open, so the comparison ends with the value.
            file->FieldWriteBegin("A");
            c.write(*file);
        }
        EXPECT_EQ(text.GetBytes(), std::string("A: ") + c.text);
        EXPECT_EQ(Hex(binary.GetValues()), c.binary) << c.text;
        EXPECT_EQ(Hex(swapped.GetValues()), c.swapped) << c.text;
        // Adds the three error numbers to check them at once; -1 from each file gives -3.
        EXPECT_EQ(text.GetLastErrorID() + binary.GetLastErrorID() + swapped.GetLastErrorID(), -3);
    }
}
