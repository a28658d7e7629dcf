/*
 * Checks how records are read from bytes in memory, in the binary and the text form. A test puts a
 * list together by hand, KBareReader parses it without a file header, and the functions inherited
 * from KNyx then walk it: FieldReadBegin chooses a record, later reads take its values in order,
 * and FieldReadBlockBegin and FieldReadBlockEnd move between levels. Parsing does not find all
 * damage. Some of it shows up later, when a value is converted or a block is entered.
 */
#include "nyxfilesdk/fileio/fields/field_list.h"

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/fileio/fields/field_array_reader.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/streams/chained_file.h"
#include "tests/fileio/fields/field_file_walk.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <cstring>
#include <vector>

using namespace nyxsdk_cm_infra;
using namespace std::string_literals;
using namespace std::string_view_literals;

namespace
{

/// Reads bytes as the records of a block, without a file around them.
class KBareReader : public KNyx
{
public:
    // Parses at once. The stream is opened on the member, since the parameter has been moved from
    // by then, and before the list that reads from it is parsed. Making that list the current
    // block lets the inherited functions start in it.
    explicit KBareReader(std::string bytes, bool isBinary, bool isSwapped = false) : mBytes(std::move(bytes))
    {
        KNyxImpl& state = KNyxImpl::Of(*this);
        state.mStream = std::make_unique<KChainedFile>();
        state.mStream->Open(mBytes.data(), mBytes.size(), false);
        state.mIsBinary = isBinary;
        state.mMainList =
            std::make_unique<KNyxFieldList>(*state.mStream, 0, long(mBytes.size()), isBinary, isSwapped);
        mIsSound = state.mMainList->Parse();
        state.mBlock = state.mMainList.get();
    }

    // What Parse returned. True does not vouch for nested blocks, nor for the types of values
    // behind the first one.
    bool mIsSound;

private:
    std::string mBytes;
};

std::string Number(uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

/// A binary record "A" at the start of a list, and the end of the list.
std::string RecordOf(uint32_t count, std::string_view values)
{
    // The first number is the place where the record ends, counted from the start of the list: 14
    // bytes for three numbers, the length of the name and the name, then the values. For the two
    // bytes of "C0" it is 16. The 13 zeros are a record without end, count, length and name, which
    // closes the list.
    return Number(uint32_t(14 + values.size())) + Number(count) + Number(uint32_t(values.size())) + "\1A" +
           std::string(values) + std::string(13, '\0');
}

} // namespace

TEST(FieldReader, WalksRecordsByNameAndPlace)
{
    KBareReader file("b: 1 {x: 5}\nA: 2,3\nB: 4\nempty:", false);
    EXPECT_EQ(file.FieldGetCount(), 3);
    // Names are counted from 0, but not in the order of the text: b stands first there and has
    // number 1. Number 3 is one past the last.
    EXPECT_STREQ(file.FieldGetName(1), "b");
    EXPECT_STREQ(file.FieldGetName(3), "");
    EXPECT_EQ(file.FieldGetInstanceCount("B"), 2);

    // A named read takes the next record's first value, and 0, not the default, when it has none.
    EXPECT_EQ(file.FieldReadI("B", 7), 1);
    EXPECT_EQ(file.FieldReadI("b", 7), 4);
    EXPECT_EQ(file.FieldReadI("b", 7), 7);
    EXPECT_EQ(file.FieldReadI("Empty", 7), 0);

    EXPECT_TRUE(file.FieldReadBegin("a"));
    EXPECT_EQ(file.FieldReadI(), 2);
    EXPECT_FALSE(file.FieldReadBegin("missing")); // the old record stays
    EXPECT_EQ(file.FieldReadI(), 3);
    EXPECT_EQ(file.FieldReadI(), 0);
    EXPECT_EQ(file.FieldReadGetRemain(), 0);

    EXPECT_FALSE(file.FieldReadBegin("b", 2));
    EXPECT_TRUE(file.FieldReadBegin("b", 1));
    EXPECT_FALSE(file.FieldReadBlockBegin());
    EXPECT_TRUE(file.FieldReadBegin(1, 0));
    EXPECT_TRUE(file.FieldReadIsBlock() && file.FieldReadBlockBegin());
    // Names are looked up in the entered block alone, so the b outside is not found.
    EXPECT_EQ(file.FieldReadI("b", 7), 7);
    EXPECT_EQ(file.FieldReadI("x"), 5);
    file.FieldReadBlockEnd();
    file.FieldReadBlockEnd(); // nothing to leave
    file.FieldReadResetPosition();
    EXPECT_EQ(file.FieldReadI("b"), 1);

    // The nines show what a call leaves alone. Without defaults a missing record changes nothing,
    // with them they are copied. A record that is too short, such as a with 2 and 3, gets 0 in the
    // third place and not the default 3.
    double values[3] = {9, 9, 9};
    const double defaults[] = {1, 2, 3};
    file.FieldRead3D("missing", values);
    EXPECT_EQ(values[2], 9);
    file.FieldRead3D("missing", values, defaults);
    EXPECT_EQ(values[2], 3);
    file.FieldRead3D("a", values, defaults);
    EXPECT_TRUE(values[1] == 3 && values[2] == 0);
}

TEST(FieldReader, ConvertsValuesOfOtherTypes)
{
    // A binary value is a letter for its type and then its bytes. Integers read as a double give 0
    // there, as -2 and 257 do, while text is converted to what is asked for: 1e2 is the integer 1,
    // which ends at the e, and the number 100.
    const struct
    {
        bool isBinary;
        std::string_view value;
        long long integer;
        unsigned char byte;
        double number;
        // In a binary string the bytes 0 and 1 separate two parts that come back swapped, with two
        // colons between them: b, 0, 1, A: turns into A:::b. A 0 without the 1 ends the string.
        const char* text;
    } cases[] = {
        {true, "Z\xfe"sv, -2, 254, 0, ""},
        {true, "Y\xfe\xff"sv, -2, 254, 0, ""},
        {true, "I\1\1\0\0"sv, 257, 1, 0, ""},
        {true, "C0"sv, '0', '0', 0, ""},
        {true, "F\0\0\x20\x3f"sv, 0, 0, 0.625, ""},
        {true, "F\0\0\x80\0"sv, 0, 0, 0x1p-126, ""},
        {true, "D\0\0\0\0\0\0\x20\0"sv, 0, 0, 0x1p-1021, ""}, // smaller ones are 0
        {true, "D\0\0\0\0\0\0\x10\0"sv, 0, 0, 0, ""},
        {true, "S\5\0\0\0b\0\1A:"sv, 0, 0, 0, "A:::b"},
        {true, "S\3\0\0\0b\0A"sv, 0, 0, 0, "b"},
        {true, "S\x09\0\0\0ab"sv, 0, 0, 0, "ab"}, // cut off
        {true, "S\1"sv, 0, 0, 0, ""},
        {true, "D\0\0\0\0"sv, 0, 0, 0, ""},
        {false, "-12ab"sv, -12, 244, -12, "-12ab"},
        {false, "1e2"sv, 1, 1, 100, "1e2"},
        {false, "\"a&quot;&lf;&cr;&\""sv, 0, 0, 0, "a\"\n\r&"},
        {false, "word"sv, 0, 0, 0, "word"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.value));
        KBareReader file(c.isBinary ? RecordOf(1, c.value) : "A: " + std::string(c.value), c.isBinary);
        ASSERT_TRUE(file.mIsSound);
        // A read moves on to the next value, so the record is begun again for the next conversion.
        // The 0 picks the same instance each time.
        auto begin = [&] { return file.FieldReadBegin("A", 0); };
        EXPECT_TRUE(begin() && file.FieldReadLL() == c.integer);
        EXPECT_TRUE(begin() && file.FieldReadI() == c.integer);
        EXPECT_TRUE(begin() && file.FieldReadUByte() == c.byte);
        EXPECT_TRUE(begin() && file.FieldReadD() == c.number);
        EXPECT_TRUE(begin());
        EXPECT_STREQ(file.FieldReadC(), c.text);
    }
    KBareReader large("A: 4294967296,-1,-4294967297", false);
    EXPECT_EQ(large.FieldReadI(), -1); // the nearest in 32 bits, then its bits
    EXPECT_EQ(large.FieldReadUI(), UINT_MAX);
    // The sign does not help once the digits exceed 32 bits: this becomes -1 as well, not the
    // smallest int.
    EXPECT_EQ(large.FieldReadI(), -1);
}

TEST(FieldReader, ConvertsLongListsOnTheirWayFromTheFile)
{
    constexpr int kCount = 200'001; // some pieces
    std::string values;
    for (int i = 0; i < kCount; ++i)
        values += 'I' + Number(uint32_t(i));
    const struct
    {
        char code; // of a value in the middle
        bool isSound;
        int value;
    } cases[] = {{'I', true, kCount / 2}, {'F', true, 0}, {'?', false, 0}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.code);
        values[size_t(kCount / 2) * 5] = row.code;
        KBareReader file(RecordOf(kCount, values), true);
        // An unknown letter in the middle passes the parser and is found when the values are
        // converted.
        ASSERT_TRUE(file.mIsSound && file.FieldReadBegin("A"));
        EXPECT_EQ(file.FieldReadGetRemain(), kCount);
        // Two of three, the others become 0.
        std::vector<int> items(kCount, 9);
        ASSERT_EQ(ReadFieldValues(file, items.data(), kCount / 3, 2, 3), row.isSound);
        EXPECT_EQ(file.GetLastErrorID() == KNyx::eNoError, row.isSound);
        if (!row.isSound)
            continue;
        // Group g takes the values 2g and 2g + 1 to the items 3g and 3g + 1. Item 150000 belongs
        // to group 50000 and so holds value 100000, the one with the changed letter.
        EXPECT_EQ(items[kCount / 4 * 3], row.value);
        EXPECT_EQ(items[kCount - 2], kCount / 3 * 2 - 1);
        EXPECT_EQ(items[kCount - 1], 0);
        EXPECT_EQ(file.FieldReadI(), kCount / 3 * 2);
        EXPECT_EQ(file.FieldReadLL(), kCount / 3 * 2 + 1);
        ASSERT_TRUE(file.FieldReadBegin("A", 0) && ReadFieldValues(file, items.data(), 2, 1, 1));
        EXPECT_EQ(items[1], 1);
    }
}

TEST(FieldReader, RoundsSecondsToTicks)
{
    // As a double 0.7 lies just under seven tenths, so cutting off instead of rounding could lose
    // a tick. Too many seconds become infinity, and NaN becomes 0.
    const std::pair<double, KTime> cases[] = {{0.7, KTime::kTicksPerSecond / 10 * 7},
                                              {-1.5, -KTime::kTicksPerSecond / 2 * 3},
                                              {1e300, KTIME_PLUS_INFINITY},
                                              {NAN, 0}};
    for (auto [seconds, time] : cases) {
        std::string value(9, 'D');
        std::memcpy(&value[1], &seconds, sizeof seconds);
        EXPECT_EQ(KBareReader(RecordOf(1, value), true).FieldReadT("A"), time) << seconds;
    }
}

TEST(FieldReader, FindsRecordsInAnyText)
{
    // On the right are the names, values and blocks that the walk finds. A semicolon outside
    // quotes hides the rest of its line, braces included. Values without a name form a record with
    // an empty one. A block still open at the end of the text is closed there, but a closing brace
    // too many ends the list.
    const std::pair<std::string_view, const char*> cases[] = {
        {"", ""},
        {"Lcl Translation: 1 2\r\n  ,3", "Lcl Translation 1 2 3"},
        {"A: 1\n; B: 2 {\n\n  ;\"\nC:3", "A 1 C 3"},
        {"A:1{B:2{C:3}}D:4", "A 1{B 2{C 3}} D 4"},
        {"A: \"{\",\"\", \"}\" {\n}\nB:", "A {  }{} B"},
        {"1, 2\nA: 3", " 1 2 A 3"},
        {": 1\nA: 2", " 1 A 2"},
        {"\"my name\": 5@ 6", "my name 5 6"},
        {"A: *2 {\na: 1,2\n} , *1 {b:7}", "A *2 *1{b 7}"},
        {"A: \"lost quote {\nB: 1\n}\nC: 2", "A lost quote{B 1} C 2"}, // stays on its line
        {"A: \"lost quote\nB: \"1\"", "A lost quote B 1"},
        {"A: \"two\n:lines\", \"x\" {\nB: 1\n}", "A two\n:lines x{B 1}"},
        {"A: 1 {\nB: 2", "A 1{B 2}"},
        {"A: {", "A{}"},
        {"A: { ; B: 1 }\nC: 2\n}", "A{C 2}"},
        {"A: 1\n}\nB: 2", "A 1"},
        {"\xC3\xA4: \xC3\xB6"sv, "\xC3\xA4 \xC3\xB6"},
        {"A: a\0b"sv, "A a b"},
        {"A: {\nB: 1\0}\nC: 2"sv, "A{B 1} C 2"},
    };
    for (auto [text, records] : cases) {
        KBareReader file(std::string(text), false);
        std::string found;
        WalkBlock(file, found);
        EXPECT_EQ(found, records) << text;
    }
}

TEST(FieldReader, ReadsOnlySoundArrays)
{
    // An array is its code, the count, the encoding, the length of its data and the data.
    const std::string deflated = "\x78\1\1\4\0\xfb\xff"s + Number(1) + "\0\x08\0\2"s;
    const struct
    {
        bool isBinary;
        std::string array;
        // Empty where the array is refused or has no elements. In text the number behind the star
        // must equal the count of elements, and an empty place between commas is not one: the
        // array of 8 has nine places.
        std::vector<int> elements;
    } cases[] = {
        {true, "i"s + Number(2) + Number(0) + Number(8) + Number(1) + Number(2), {1, 2}},
        {true, "i"s + Number(2) + Number(0) + Number(7) + Number(1) + Number(2), {}},
        {true, "i"s + Number(2) + Number(0) + Number(8) + Number(1), {}}, // cut off
        {true, "i"s + Number(0) + Number(0) + Number(0), {}},
        {true, "i"s + Number(1) + Number(2) + Number(4) + Number(1), {}},       // no such encoding
        {true, "i"s + Number(1 << 29) + Number(1) + Number(4) + Number(1), {}}, // a bomb
        {true, "i"s + Number(1) + Number(1) + Number(4) + Number(1), {}},       // not deflated
        {true, "i"s + Number(1) + Number(1) + Number(15) + deflated, {1}},
        {true, "i"s + Number(1) + Number(1) + Number(16) + deflated + "x", {}}, // more than one stream
        {true, "i\1", {}},
        {false, "*2 {\na: 1,2\n} ", {1, 2}},
        {false, "*2 {1 2}", {1, 2}},
        {false,
         "*8 {a: 0,-1,+2,3x,4294967294,4294967296,18446744073709551617,,5}",
         {0, -1, 2, 3, -2, -1, -1, 5}},
        {false, "*2 {a: 1,2,3}", {}},
        {false, "*3 {a: 1,2}", {}},
        {false, "*2 {a: 1 b: 2}", {}},
        {false, "*1 {a: 1 {}}", {}},
        {false, "*1000000000 {a: 1,2}", {}},
        {false, "*-1 {a: 1}", {}},
        {false, "*2", {}},
        {false, "2 {a: 1,2}", {}},
    };
    for (const auto& c : cases) {
        KBareReader file(c.isBinary ? RecordOf(1, c.array) : "A: " + c.array, c.isBinary);
        ASSERT_TRUE(file.mIsSound && file.FieldReadBegin("A"));
        int count = 0;
        const int* elements = file.FieldReadArrayI(count);
        EXPECT_EQ(std::vector(elements, elements + count), c.elements) << c.array;
    }

    // Another type is refused and stays. A second array may lie at an odd address. Any byte but 0 is true.
    KBareReader file(RecordOf(2, "b"s + Number(3) + Number(0) + Number(3) + "\0\1\7"s + cases[0].array),
                     true);
    int count = 0;
    EXPECT_TRUE(file.FieldReadBegin("A"));
    file.FieldReadArrayF(count);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(file.FieldReadGetType(), 'b');
    const bool* flags = file.FieldReadArrayB(count);
    EXPECT_TRUE(count == 3 && !flags[0] && flags[1] && flags[2]);
    // These elements begin at byte 43: 14 for the head of the record, 16 for the array of flags
    // and 13 for the head of this array.
    EXPECT_EQ(file.FieldReadArrayUI(count)[1], 2u);
}

TEST(FieldReader, RefusesDamagedRecords)
{
    const std::string last(13, '\0');
    // Takes the numbers as they are given, so that they can contradict the bytes. A record without
    // values or a block ends at 14.
    auto record = [](uint32_t end, uint32_t count, uint32_t length, const std::string& rest) {
        return Number(end) + Number(count) + Number(length) + "\1A" + rest;
    };
    const std::pair<std::string, bool> cases[] = {
        {last, true},
        {last.substr(1), false},
        {record(14, 0, 0, last), true},
        {record(14, 0, 0, ""), false},
        {record(13, 0, 0, last), false},  // ends inside itself
        {record(100, 0, 0, last), false}, // ends behind the file
        {record(16, 1, 2, "Zx" + last), true},
        {record(16, 2, 2, "Zx" + last), false},   // more values than bytes
        {record(16, 1, 2, "?x" + last), false},   // no such type
        {record(18, 2, 4, "Iabc" + last), false}, // the second value begins behind the record
        {record(14, UINT_MAX, UINT_MAX, last), false},
        {Number(26) + std::string(22, '\0') + last, true},  // without a name, around an empty block
        {Number(39) + std::string(35, '\0') + last, false}, // zeros in place of a name and all behind it
        {record(40, 0, 0, last + last + last).replace(13, 1, 1, '\0'), false},
    };
    for (const auto& [bytes, isSound] : cases)
        EXPECT_EQ(KBareReader(bytes, true).mIsSound, isSound) << testing::PrintToString(bytes);

    // A block reaches into the record that follows: its own last record would be there.
    KBareReader file(record(28, 0, 0, record(42, 0, 0, "")) + record(42, 0, 0, "") + last, true);
    // The outer record ends at 28, but the one inside it claims 42, the end of its neighbour. The
    // outer list fits together, so parsing succeeds.
    EXPECT_TRUE(file.mIsSound && file.FieldReadBegin("A", 0));
    EXPECT_FALSE(file.FieldReadBlockBegin());
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eFileCorrupted);
    EXPECT_TRUE(file.FieldReadBegin("A", 1)); // the walk goes on where it was

    // The same behind a name that is whole: seen when the block is entered.
    KBareReader hole(record(40, 0, 0, last + last) + last, true);
    // The block has 26 bytes, yet its first 13 already say that it ends.
    EXPECT_TRUE(hole.mIsSound && hole.FieldReadBegin("A"));
    EXPECT_FALSE(hole.FieldReadBlockBegin());
}

TEST(FieldReader, EntersALimitedCountOfLevels)
{
    std::string text;
    for (int i = 0; i < 300; ++i)
        text += "A:{";
    KBareReader file(text, false);
    // The outermost list counts as a level, so 199 blocks are entered. The text has 300, hence the
    // loop stops at the limit and not for want of a record.
    int levels = 1;
    while (file.FieldReadBegin("A") && file.FieldReadBlockBegin())
        ++levels;
    EXPECT_EQ(levels, 200);
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eFileCorrupted);
}
