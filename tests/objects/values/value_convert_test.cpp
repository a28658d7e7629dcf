/*
 * Checks conversion, comparison, creation and destruction of values whose type is known only by an
 * ENyxType. Convert derives both type numbers from the C++ types and returns an empty optional
 * when nyxConvertValue refuses. Text and the tests build on it, so an unsupported pair of types
 * shows up as no value. Some tests pass a start value to see which parts of the target a
 * conversion leaves alone.
 */
#include "nyxfilesdk/objects/values/value_convert.h"

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>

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

/// Empty when there is no such conversion.
template <class To, class From>
std::optional<To> Convert(const From& from, To to = To())
{
    // A refused conversion must leave its target untouched, which the comparison below verifies.
    To before = to;
    if (nyxConvertValue(&to, GetValueType<To>(), &from, GetValueType<From>()))
        return to;
    EXPECT_EQ(to, before);
    return std::nullopt;
}

// The start text "before" would show up if a conversion reported success without writing anything;
// "none" stands for a refusal.
KString Text(const auto& value) { return Convert<KString>(value, "before").value_or("none"); }

nyxStringList List(std::initializer_list<const char*> texts)
{
    nyxStringList list;
    for (const char* text : texts)
        list.Add(text);
    return list;
}

using Two = nyxVectorTemplate2<double>;
using Three = nyxVectorTemplate3<double>;
using Four = nyxVectorTemplate4<double>;
using Matrix = nyxVectorTemplate4<Four>;
using Byte = signed char;
using ULongLong = unsigned long long;

} // namespace

TEST(ValueConvert, ReadsNumbersFromText)
{
    // Leading space is skipped and reading stops at the first character that doesn't belong to the
    // number.
    EXPECT_EQ(Read<int>(" 12abc"), 12);
    EXPECT_EQ(Read<int>("4294967296"), 2147483647);
    EXPECT_EQ(Read<unsigned char>("300"), 44);
    EXPECT_EQ(Read<unsigned short>("-1"), 65535);
    // Too large a number stops at the maximum, while -1 wraps around to the same value.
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

TEST(ValueConvert, KeepsTheLowBitsOfIntegers)
{
    // The sign is carried into the wider type first, so -1 fills all sixteen bits.
    EXPECT_EQ(Convert<unsigned short>(Byte(-1)), 65535);
    EXPECT_EQ(Convert<ULongLong>(Byte(-1)), ~0ull);
    EXPECT_EQ(Convert<short>((unsigned char)255), 255);
    // 300 is 0x12C, whose low byte 0x2C is 44.
    EXPECT_EQ(Convert<Byte>(300), 44);
    EXPECT_EQ(Convert<int>(0x100000002ll), 2);
    // The low byte of 256 is zero, so a bool has to test the whole number instead of cutting it.
    EXPECT_EQ(Convert<bool>(256), true);
    // A double can't hold 2^64 - 1 and rounds it to 2^64.
    EXPECT_EQ(Convert<double>(~0ull), 0x1p64);

    // These pairs have no conversion at all, even though the values would fit; the optional is
    // empty.
    EXPECT_FALSE(Convert<Byte>(short(1)));
    EXPECT_FALSE(Convert<short>((unsigned short)1));
    EXPECT_FALSE(Convert<float>(1ll));
}

TEST(ValueConvert, CutsNumbersToIntegers)
{
    EXPECT_EQ(Convert<int>(-2.7), -2);
    EXPECT_EQ(Convert<unsigned int>(3e9), 3000000000u);
    EXPECT_EQ(Convert<ULongLong>(1e19), 10000000000000000000ull);
    EXPECT_EQ(Convert<ULongLong>(0x1p63), 1ull << 63);
    // NaN differs from zero and counts as true, whereas negative zero equals zero.
    EXPECT_EQ(Convert<bool>(NAN), true);
    EXPECT_EQ(Convert<bool>(-0.0), false);
    // Numbers out of range give the smallest int or long long. A byte gets 0, which is also the
    // low byte of INT32_MIN, 0x80000000.
    for (double number : {1e300, -1e300, double(NAN), double(INFINITY)}) {
        EXPECT_EQ(Convert<int>(number), INT32_MIN) << number;
        EXPECT_EQ(Convert<Byte>(number), 0) << number;
        EXPECT_EQ(Convert<long long>(number), INT64_MIN) << number;
    }
}

TEST(ValueConvert, FillsAndShortensVectors)
{
    EXPECT_EQ(Convert<Three>(7), Three(7, 7, 7));
    // Only the first three components are written, so the fourth keeps its start value of 9.
    EXPECT_EQ(Convert<Four>(Three(1, 2, 3), Four(9.0)), Four(1, 2, 3, 9));
    EXPECT_EQ(Convert<Three>(Four(1, 2, 3, 4)), Three(1, 2, 3));
    // A single number comes from the first component of the first row.
    EXPECT_EQ(Convert<double>(Matrix(Four(4, 3, 2, 1))), 4);
    EXPECT_FALSE(Convert<Two>(Four()));
    EXPECT_FALSE(Convert<Four>(1.0));
}

TEST(ValueConvert, WritesValuesAsText)
{
    EXPECT_STREQ(Text(Byte(-65)), "-65");
    EXPECT_STREQ(Text(~0ull), "18446744073709551615");
    EXPECT_STREQ(Text(true), "true");
    EXPECT_STREQ(Text(nyxHalfFloat(0.5f)), "0.500000");
    // 1e300 has 301 digits before the point, then come the point and six decimals: 301 + 1 + 6 =
    // 308.
    EXPECT_EQ(Text(1e300).GetLen(), 308u);
    EXPECT_STREQ(Text(Three(1, 2, 3)), "1.000000,2.000000,3.000000");
    // One second is written as 30, although its conversion to double further down gives 1.0.
    EXPECT_STREQ(Text(KTime(KTime::kTicksPerSecond)), "30");
    EXPECT_STREQ(Text(nyxDistance(2, "ft")), "2.000000 ft");
    EXPECT_STREQ(Text(nyxBlob("a", 1)), "<blob>");
    // A colon precedes each item rather than separating two, so an empty list gives an empty text.
    EXPECT_STREQ(Text(List({"a", "b"})), ":a:b");
    nyxColor3List colors;
    colors.Add(Three(1, 0, 0));
    EXPECT_STREQ(Text(colors), ":1.000000,0.000000,0.000000");
    EXPECT_STREQ(Text(nyxIntegerList()), "");
}

TEST(ValueConvert, ReadsValuesFromText)
{
    // Only the exact text "true" counts; starting from true proves that false was really written.
    EXPECT_EQ(Convert<bool>(KString("True"), true), false);
    // Empty items are dropped, and the earlier item "x" is replaced rather than kept in front.
    EXPECT_EQ(Convert<nyxStringList>(KString(":a::b:"), List({"x"})), List({"a", "b"}));
    // The length decides, not a terminator, so the byte after the zero is kept.
    EXPECT_EQ(Convert<nyxBlob>(KString("a\0b", 3)), nyxBlob("a\0b", 3));
    EXPECT_EQ(Convert<nyxDateTime>(KString("1/2/2009 3:04:05.006")), nyxDateTime(1, 2, 2009, 3, 4, 5, 6));
    // Text that isn't a full date counts as a refused conversion and leaves the target alone.
    EXPECT_FALSE(Convert<nyxDateTime>(KString("1/2/2009")));
    EXPECT_FALSE(Convert<float>(KString("3.5")));
    EXPECT_FALSE(Convert<Three>(KString("1,2,3")));
}

TEST(ValueConvert, TurnsOtherValuesIntoNumbersAndBytes)
{
    EXPECT_EQ(Convert<double>(KTime(KTime::kTicksPerSecond)), 1.0);
    // The number is taken in the distance's own unit: 5 inches stay 5 and don't become 12.7
    // centimetres.
    EXPECT_EQ(Convert<double>(nyxDistance(5, "in")), 5.0);
    // The bytes are copied as they lie in memory, on a little-endian machine 0x42 'B' before 0x41
    // 'A'.
    EXPECT_EQ(Convert<nyxBlob>(short(0x4142)), nyxBlob("BA", 2));
    // Sixteen doubles of eight bytes each.
    EXPECT_EQ(Convert<nyxBlob>(Matrix())->Size(), 128);
    EXPECT_EQ(Convert<nyxStringList>(nyxURI("a|b")), List({"a", "b"}));

    int reference = 0;
    EXPECT_FALSE(nyxConvertValue(&reference, eReference, &reference, eReference));
    EXPECT_FALSE(nyxConvertValue(&reference, eInteger, &reference, ENyxType(30)));
    EXPECT_TRUE(nyxConvertValue(&reference, eEnum, &reference, eEnum));
}

TEST(ValueConvert, ComparesValuesOfEachType)
{
    auto isEqual = [](const auto& a, const auto& b) {
        return nyxValueEqual(&a, &b, GetValueType<std::decay_t<decltype(a)>>());
    };
    // Half floats with different sign bits are unequal even at zero, while doubles follow the
    // usual rules for numbers.
    EXPECT_FALSE(isEqual(nyxHalfFloat(0.0f), nyxHalfFloat(-0.0f)));
    EXPECT_TRUE(isEqual(0.0, -0.0));
    EXPECT_FALSE(isEqual(double(NAN), double(NAN)));
    EXPECT_TRUE(isEqual(nyxURI("A.png"), nyxURI("a.PNG")));
    EXPECT_FALSE(isEqual(KString("A"), KString("a")));
    // References can't be compared, so even the same address is reported as unequal.
    char reference = 0;
    EXPECT_FALSE(nyxValueEqual(&reference, &reference, eReference));
}

TEST(ValueConvert, MakesAndFreesValuesOfEachType)
{
    for (int type = 0; type <= 30; ++type) {
        void* value = nyxCreate(ENyxType(type));
        // Creation, size and destruction must agree on which types have values. The result of
        // nyxDestroy depends on the type alone, so a null value gets the same answer as a real
        // one.
        bool hasValue = type > eUndefined && type <= eIntegerList;
        EXPECT_EQ(value != nullptr, hasValue) << type;
        EXPECT_EQ(GetValueSize(ENyxType(type)) > 0, hasValue) << type;
        EXPECT_EQ(nyxDestroy(ENyxType(type), value), hasValue) << type;
        EXPECT_EQ(nyxDestroy(ENyxType(type), nullptr), hasValue) << type;
    }
    double* number = static_cast<double*>(nyxCreate(eNumber));
    EXPECT_EQ(*number, 0);
    nyxDestroy(eNumber, number);
}
