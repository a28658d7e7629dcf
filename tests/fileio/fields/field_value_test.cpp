/*
 * Checks how field text turns into numbers and back, and how many bytes a stored binary value
 * claims to take. The size comes from the type letter and, for some letters, from length bytes
 * behind it, so it can point past the end of the data it was read from.
 */
#include "nyxfilesdk/fileio/fields/field_value.h"

#include <gtest/gtest.h>

#include <cfloat>

using namespace nyxsdk_cm_infra;

TEST(FieldValue, ReadsNumbersFromText)
{
    EXPECT_EQ(ParseFieldText<int>(" -5"), -5);
    EXPECT_EQ(ParseFieldText<int>("12ab"), 12);
    EXPECT_EQ(ParseFieldText<int>("ab"), 0);
    // An int keeps the low 32 bits of a wider result, so 4294967295 becomes -1. For unsigned int,
    // 4294967296 is clamped to the maximum instead of wrapping to 0.
    EXPECT_EQ(ParseFieldText<int>("4294967295"), -1);
    EXPECT_EQ(ParseFieldText<unsigned int>("4294967296"), 4294967295u);
    EXPECT_EQ(ParseFieldText<unsigned int>("-1"), 4294967295u);
    EXPECT_EQ(ParseFieldText<unsigned char>("-1"), 255);
    EXPECT_EQ(ParseFieldText<short>("65535"), -1);
    EXPECT_EQ(ParseFieldText<long long>("9223372036854775808"), INT64_MAX);
    EXPECT_EQ(ParseFieldText<unsigned long long>("18446744073709551615"), UINT64_MAX);
    EXPECT_EQ(ParseFieldText<char>(""), 0);
    EXPECT_TRUE(ParseFieldText<bool>("256"));
    EXPECT_EQ(ParseFieldText<double>("+1.5e3"), 1500);

    // Next to the smallest number of its type, a value counts as none.
    EXPECT_EQ(ParseFieldText<float>("1e-38"), 0);
    EXPECT_EQ(ParseFieldText<float>("2.4e-38"), 2.4e-38f);
    EXPECT_EQ(ParseFieldText<double>("1e-308"), 0);
    EXPECT_EQ(ParseFieldText<double>("1e-307"), 1e-307);
    EXPECT_TRUE(std::signbit(ParseFieldText<double>("-0")));

    for (double limit : {DBL_MAX, -DBL_MAX, HUGE_VAL}) {
        char text[kLongestFieldNumber];
        EXPECT_EQ(ParseFieldText<double>({text, PrintFieldText(text, limit)}), limit);
    }
}

TEST(FieldValue, KnowsHowLongStoredValuesAre)
{
    using namespace std::string_view_literals;
    // The sv suffix keeps the zero bytes inside the literals. For "d", one letter, 12 header bytes
    // and the stored length 7 make 20. An unknown letter or no data gives 0.
    const struct
    {
        std::string_view values;
        uint64_t size;
    } cases[] = {{"C1"sv, 2},
                 {"Y"sv, 3}, // runs over the end
                 {"S\1\0\0\1"sv, 5 + (1 << 24) + 1},
                 {"S\1\0\0"sv, 5}, // so does its length
                 {"d\1\0\0\0\0\0\0\0\7\0\0\0"sv, 20},
                 {"R\xff\xff\xff\xff"sv, 5 + 4294967295ull},
                 {"x123"sv, 0},
                 {""sv, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(GetStoredValueSize(c.values, false), c.size);
    EXPECT_EQ(GetStoredValueSize("R\0\0\0\2"sv, true), 7u);
}
