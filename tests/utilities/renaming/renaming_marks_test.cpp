/*
 * Tests the marks that renaming writes into names and the functions that read them back. There are
 * three kinds: numbers of forbidden bytes, counters of duplicates, and bit masks for the case of
 * letters. Encoders and decoders change the string in place and return whether they did so.
 */
#include "nyxfilesdk/utilities/renaming/renaming_marks.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;
using Marks = KNyxRenamingStrategyUtilities;

TEST(RenamingMarks, WriteForbiddenBytesByTheirNumbers)
{
    const struct
    {
        const char* name;
        // Forbids a digit in the first place only. In "1abc1" the leading 1 has the code 49 and
        // becomes NYXASC049, while the last 1 stays.
        bool alphaFirst;
        // allowed lists characters that stay besides letters and digits. Bytes are coded one by
        // one, so the two bytes of a UTF-8 letter give two marks. An empty name that needs a
        // letter first becomes the mark for zero, which decodes to an empty name again.
        const char *allowed, *encoded;
    } cases[] = {
        {"1abc1", true, "_:", "NYXASC049abc1"},
        {"1abc", false, "", "1abc"},
        {"a b", true, "_:", "aNYXASC032b"},
        {"_a:b", true, "_:", "_a:b"},
        {"a.b-c", false, "_.", "a.bNYXASC045c"},
        {"\xC3\xA4", false, "", "NYXASC195NYXASC164"},
        {"", true, "_", "NYXASC000"},
        {"", false, "", ""},
    };
    for (const auto& c : cases) {
        KString name(c.name);
        const bool isChanged = KString(c.name) != c.encoded;
        EXPECT_EQ(Marks::EncodeNonAlpha(name, c.alphaFirst, c.allowed), isChanged) << c.name;
        EXPECT_EQ(name, c.encoded);
        EXPECT_EQ(Marks::DecodeNonAlpha(name), isChanged);
        EXPECT_EQ(name, c.name);
    }
}

TEST(RenamingMarks, DecodeOnlyWhatIsAMark)
{
    const struct
    {
        // Lets one table serve all three decoders, which have the same signature.
        bool (*decode)(KString&);
        const char *name, *decoded;
    } cases[] = {
        {Marks::DecodeNonAlpha, "NYXASCII_table", "NYXASCII_table"},
        {Marks::DecodeNonAlpha, "aNYXASC04", "aNYXASC04"},
        {Marks::DecodeNonAlpha, "NYXASNYXASC067032", " "},     // the first byte belongs to another escape
        {Marks::DecodeNonAlpha, "aNYXASC03NYXASC050b", "a b"}, // and here completes it
        {Marks::DecodeNonAlpha, "aNYXASC000b", "a"},
        {Marks::DecodeDuplicate, "Arm_ncl1_3", "Arm"},
        {Marks::DecodeDuplicate, "Arm(12)", "Arm"},
        {Marks::DecodeDuplicate, "Arm(1a)", "Arm(1a)"},
        {Marks::DecodeDuplicate, "Wheel(1)_left", "Wheel(1)_left"},
        {Marks::DecodeDuplicate, "Arm(12)_ncl2_ul1", "Arm_ncl2_ul1"},
        {Marks::DecodeDuplicate, "Arm_ncl1_2_ncl2_ul1", "Arm_ncl2_ul1"},
        {Marks::DecodeDuplicate, "Arm_ncl2_ul1_ncl1_2", "Arm_ncl2_ul1"},
        {Marks::DecodeDuplicate, "(12)", "(12)"},
        {Marks::DecodeDuplicate, "_ncl1_3", "_ncl1_3"},
        {Marks::DecodeCaseInsensitive, "Bone_ncl2_ul1lu14", "bONE"},
        {Marks::DecodeCaseInsensitive, "Bone_ncl2_", "Bone"},
        {Marks::DecodeCaseInsensitive, "bone_ncl2_lu-1", "BONE"}, // all bits, also those beyond the name
        {Marks::DecodeCaseInsensitive, "_ncl2_lu1", "_ncl2_lu1"},
    };
    // Decoded bytes can complete another mark: 067 is "C", which turns the rest into NYXASC032, a
    // space. A counter or mask at the very start is no mark, as no name would remain. In a mask,
    // bit 0 is the first letter: ul1 lowers the B of "Bone", and lu14, binary 1110, raises the
    // other three.
    for (const auto& c : cases) {
        KString name(c.name);
        EXPECT_EQ(c.decode(name), KString(c.name) != c.decoded) << c.name;
        EXPECT_EQ(name, c.decoded);
    }
}

TEST(RenamingMarks, LeadBackToTheCaseOfLetters)
{
    const char* names[] = {"BONE", "bone", "Bone", "bOnE"};
    for (const char* original : names) {
        KString name(original);
        // The name becomes the second argument plus a mask of the letters that differ. "BONE"
        // against "Bone" differs in letters 1 to 3.
        EXPECT_TRUE(Marks::EncodeCaseInsensitive(name, "Bone"));
        EXPECT_TRUE(Marks::DecodeCaseInsensitive(name));
        EXPECT_EQ(name, original);
    }
    // 32 letters use up all the bits of the mask. The capital is at index 31, the sign bit, hence
    // -2147483648.
    const std::string longName(32, 'a');
    KString name((longName.substr(1) + 'A').c_str()); // the last bit makes the mask negative
    EXPECT_TRUE(Marks::EncodeCaseInsensitive(name, longName.c_str()));
    EXPECT_EQ(name, (longName + "_ncl2_lu-2147483648").c_str());
    EXPECT_TRUE(Marks::DecodeCaseInsensitive(name));
    EXPECT_EQ(name, (longName.substr(1) + 'A').c_str());

    name = "Bone";
    // Names of different length, or with different letters, are no case variants and stay
    // untouched.
    EXPECT_FALSE(Marks::EncodeCaseInsensitive(name, "Bones") || Marks::EncodeCaseInsensitive(name, "Bane"));
    EXPECT_EQ(name, "Bone");
}
