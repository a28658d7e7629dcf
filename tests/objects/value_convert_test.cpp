/*
 * Checks how text turns into numbers: Read starts from a zero value, expects nyxCopyStr to report
 * success and returns what it wrote. Success is expected even for text without a number, such as
 * "none", which gives 0.
 */
#include "nyxfilesdk/objects/value_convert.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

template <class T>
T Read(const char* text)
{
    T value{};
    EXPECT_TRUE(nyxCopyStr(value, text));
    return value;
}

} // namespace

TEST(ValueConvert, ReadsNumbersFromText)
{
    EXPECT_EQ(Read<int>(" 12abc"), 12);
    EXPECT_EQ(Read<int>("4294967296"), 2147483647);
    // Keeps the low eight bits, 300 - 256 = 44, whereas the int above stops at its largest value.
    EXPECT_EQ(Read<unsigned char>("300"), 44);
    EXPECT_EQ(Read<unsigned short>("-1"), 65535);
    EXPECT_EQ(Read<unsigned int>("4294967296"), 4294967295u);
    EXPECT_EQ(Read<unsigned int>("-1"), 4294967295u);
    EXPECT_EQ(Read<unsigned int>("-5000000000"), 4294967295u);
    EXPECT_EQ(Read<unsigned long long>("18446744073709551615"), 18446744073709551615ull);
    EXPECT_EQ(Read<unsigned long long>("none"), 0u);
    EXPECT_EQ(Read<double>("-2.5e3 m"), -2500);
    EXPECT_EQ(Read<nyxHalfFloat>("1"), nyxHalfFloat(1.0f));
    EXPECT_TRUE(Read<bool>("true"));
    EXPECT_FALSE(Read<bool>("True"));
}
