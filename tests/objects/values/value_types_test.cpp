/*
 * Checks the value types on their own: units and distances, half floats, blobs, lists, colours and
 * the mapping from C++ types to ENyxType. Most attention goes to the edges, such as unknown unit
 * names, numbers that don't fit, indices out of range and NaN. Equality differs between types, so
 * the tests state it for each case.
 */
#include "nyxfilesdk/objects/values/value_types.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

using namespace nyxsdk_cm_infra;

TEST(SystemUnit, NamesAndConvertsLengths)
{
    using Unit = KNyxSystemUnit;
    // The scale is included in the result: 2.54 * 2.0 = 5.08.
    EXPECT_EQ(Unit(2.54, 2.0).GetMultiplier(), 5.08);
    EXPECT_FALSE(Unit(2.54, 2.0) == Unit::Inch);
    // Scales are matched to names with a small tolerance, so this one still counts as a metre.
    EXPECT_STREQ(Unit(100.0000005, 1.0).GetScaleFactorAsString(true), "m");
    EXPECT_STREQ(Unit::Foot.GetScaleFactorAsString(false), "foot");
    EXPECT_STREQ(Unit::sPredefinedUnits[8].GetScaleFactorAsString_Plurial(), "Miles");
    EXPECT_STREQ(Unit(3, 1).GetScaleFactorAsString(true), "custom unit");
    EXPECT_STREQ(Unit(3, 1).GetScaleFactorAsString_Plurial(), "Custom unit");
    EXPECT_EQ(Unit::cm.GetConversionFactorTo(Unit::m), 0.01);
    EXPECT_EQ(Unit::cm.GetConversionFactorFrom(Unit::m), 100);
    // A scale of zero gives minus the double epsilon, not the plain 0 that a simple division would
    // yield.
    EXPECT_EQ(Unit(0, 1).GetConversionFactorTo(Unit::cm), -2.220446049250313e-16);
}

TEST(ValueTypes, DistancesFindTheirUnitByName)
{
    // Symbols, plurals and a second spelling are understood. An unknown or empty name falls back
    // to a scale of 1, that of a centimetre.
    const std::pair<const char*, double> cases[] = {{"M", 100},   {"Inches", 2.54},       {"\"", 2.54},
                                                    {"'", 30.48}, {"kilometres", 100000}, {"furlong", 1},
                                                    {"", 1}};
    for (auto [name, scale] : cases)
        EXPECT_EQ(nyxDistance(5, name).unit().GetScaleFactor(), scale) << name;

    nyxDistance distance(10, "mm");
    EXPECT_EQ(distance.valueAs(KNyxSystemUnit::cm), 1);
    EXPECT_STREQ(distance.unitName(), "mm");
    // Units this close are treated as the same, so the distances are equal.
    EXPECT_EQ(nyxDistance(1, KNyxSystemUnit(1.0000001, 1)), nyxDistance(1, "cm"));
    EXPECT_NE(nyxDistance(1, "mm"), nyxDistance(1, "cm"));
    EXPECT_NE(nyxDistance(NAN, "mm"), nyxDistance(NAN, "mm"));
}

TEST(ValueTypes, HalfFloatsTruncate)
{
    // Extra bits are cut off, not rounded: 65535 becomes 0x7BFF, which is 65504, and only 65536
    // reaches infinity. The smallest half is 2^-24, so 2^-15 is 512 of these steps, 0x200, and
    // 2^-25 falls to 0.
    const std::pair<float, int> cases[] = {
        {1.0f, 0x3C00},         {-0.0f, 0x8000}, {65535.0f, 0x7BFF},          {65536.0f, 0x7C00},
        {-INFINITY, 0xFC00},    {NAN, 0x7FFF},   {std::ldexp(1, -15), 0x200}, {std::ldexp(1, -24), 1},
        {std::ldexp(1, -25), 0}};
    for (auto [number, bits] : cases)
        EXPECT_EQ(nyxHalfFloat(number).internal_value(), bits) << number;

    // Every half float but the not-a-numbers comes back.
    for (int bits = 0; bits < 0x10000; ++bits) {
        nyxHalfFloat half;
        std::memcpy(static_cast<void*>(&half), &bits, sizeof(half));
        // Without the sign bit, 0x7C00 is infinity and anything above it is NaN, which can't be
        // compared by value.
        if ((bits & 0x7FFF) > 0x7C00)
            ASSERT_TRUE(std::isnan(half.value())) << bits;
        else
            ASSERT_EQ(nyxHalfFloat(half.value()), half) << bits;
    }
}

TEST(ValueTypes, BlobsShareTheirBytesUntilOneIsModified)
{
    nyxBlob blob("abcdef", 6);
    nyxBlob copy = blob;
    EXPECT_EQ(copy.Access(), blob.Access());
    // Modify must detach the copy before handing out its bytes, or the original would change as
    // well.
    static_cast<char*>(copy.Modify())[0] = 'x';
    EXPECT_EQ(blob, nyxBlob("abcdef", 6));
    EXPECT_NE(blob, copy);

    // The source lies inside the blob's own bytes, so they must be copied before the old buffer is
    // let go. Three bytes from offset 2 are "cde".
    blob.Assign(static_cast<const char*>(blob.Access()) + 2, 3);
    EXPECT_EQ(blob, nyxBlob("cde", 3));
    blob.Clear();
    EXPECT_EQ(blob, nyxBlob(-1));
    EXPECT_EQ(blob.Modify(), nullptr);
}

TEST(ValueTypes, ListsAnswerOutsideTheirRange)
{
    nyxStringList texts;
    EXPECT_TRUE(texts.Add("a"));
    EXPECT_FALSE(texts.Set("b", 1) || texts.Remove(1));
    // Growing adds an empty second item, so index 1 can now be set. Removing item 0 then moves "b"
    // to the front.
    texts.ReSize(2);
    EXPECT_TRUE(texts.Set("b", 1) && texts.Remove(0));
    EXPECT_STREQ(texts.Get(0), "b");
    EXPECT_STREQ(texts.Get(1), "");

    nyxScalarList numbers;
    // The answer for a missing item depends on the type: NaN, -1, a zero vector or an empty text.
    EXPECT_TRUE(std::isnan(numbers.Get(0)));
    EXPECT_EQ(nyxIntegerList().Get(0), -1);
    EXPECT_EQ(nyxColor3List().Get(0), nyxVectorTemplate3<double>());
    EXPECT_EQ(numbers, nyxScalarList());
    numbers.Add(NAN);
    EXPECT_NE(numbers, numbers);
}

TEST(ValueTypes, ColoursStayInTheirRange)
{
    KNyxColor color(2, -1, 0.5, NAN);
    EXPECT_FALSE(color.IsValid());
    // Writing the field directly bypasses any limit; the assignment below must bring 7 back to 1.
    color.mAlpha = 7;
    KNyxColor assigned;
    assigned = color;
    EXPECT_EQ(assigned, KNyxColor(1, 0, 0.5, 1));
    EXPECT_TRUE(assigned.IsValid());
}

TEST(ValueTypes, KnowTheTypeOfACppType)
{
    EXPECT_EQ(GetValueType<char>(), eByte);
    EXPECT_EQ(GetValueType<int>(), eInteger);
    EXPECT_EQ(GetValueType<ENyxType>(), eEnum);
    EXPECT_EQ(GetValueType<nyxDateTime>(), eDateTime);
    EXPECT_EQ(GetValueType<nyxIntegerList>(), eIntegerList);
    EXPECT_EQ(GetValueType<const char*>(), eUndefined);
}
