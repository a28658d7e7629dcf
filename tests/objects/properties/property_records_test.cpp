/*
 * Checks the records behind properties: flags with a mask, values that hold one type, and
 * descriptions with enumeration items and limits. The fixture adds nothing to its base but a suite
 * name, while the flag test needs no fixture. Values and descriptions come from static Create
 * calls and are held in KNyxRecordPtr. The tests mostly change a record and then read it back, or
 * read a clone to see what is shared.
 */
#include "nyxfilesdk/objects/properties/property_records.h"

#include "tests/objects/values/symbol_table.h"

using namespace nyxsdk_cm_infra;

namespace
{

class PropertyRecords : public SymbolTableTest
{};

} // namespace

TEST(PropertyFlags, MarkWhatTheySet)
{
    // A flag given here is also marked in the mask. In a merge, marked bits come from this record
    // and unmarked bits from the argument.
    KNyxPropertyFlags flags(eFlagAnimatable);
    EXPECT_EQ(flags.GetMergedFlags(eFlagUserDefined), eFlagAnimatable | eFlagUserDefined);
    // Switching a flag off clears its value but leaves its mask bit, so the record still decides
    // about that flag.
    flags.ModifyFlags(eFlagAnimatable, false);
    EXPECT_EQ(flags.GetMask(), eFlagAnimatable);
    EXPECT_EQ(flags.GetMergedFlags(eFlagAnimatable), eFlagNone); // off here wins over on there
    // Equal ignores the mask here: both records have no flag on, though one of them has marked
    // eFlagAnimatable.
    EXPECT_TRUE(flags.Equal(KNyxPropertyFlags(), eFlagAll));

    KNyxPropertyFlags open;
    EXPECT_EQ(open.GetMergedFlags(eFlagAll), eFlagAll);
    EXPECT_EQ(open.GetFlagsInheritType(eFlagAll), eInherit);
    // The first argument is the mask and the second the values. A value bit outside the mask is
    // still stored, so GetFlags shows two flags while the mask has one.
    open.SetFlags(eFlagAnimatable, eFlagAnimatable | eFlagUserDefined);
    EXPECT_EQ(open.GetMask(), eFlagAnimatable);
    EXPECT_EQ(open.GetFlags(), eFlagAnimatable | eFlagUserDefined);
}

TEST_F(PropertyRecords, ValuesKeepTheirType)
{
    double number = 2.5;
    KNyxRecordPtr<KNyxPropertyValue> value(KNyxPropertyValue::Create(&number, eNumber));
    int seven = 7;
    // The value was made as a number and stays one: the integer 7 is converted to 7.0, which is
    // why the text read below has decimals.
    EXPECT_TRUE(value->Set(&seven, eInteger));
    KNyxRecordPtr<KNyxPropertyValue> copy(value->Clone());
    // Changing the original after cloning shows that the clone has its own data; it must still
    // read 7 and not 2.5.
    value->Set(&number, eNumber);
    KString text;
    EXPECT_TRUE(copy->Get(&text, eKString));
    EXPECT_STREQ(text, "7.000000");
    nyxBlob blob("x", 1);
    EXPECT_FALSE(copy->Set(&blob, eBlob));

    // For eUndefined the given number is not taken up: there is no data, and both reading and
    // writing report failure.
    KNyxRecordPtr<KNyxPropertyValue> nothing(KNyxPropertyValue::Create(&number, eUndefined));
    EXPECT_EQ(nothing->GetData(), nullptr);
    EXPECT_FALSE(nothing->Get(&number, eNumber));
    EXPECT_FALSE(nothing->Set(&number, eNumber));

    // Every type is made and freed as what it is.
    for (int type = eUndefined; type <= eIntegerList; ++type)
        KNyxRecordPtr<KNyxPropertyValue>(KNyxPropertyValue::Create(nullptr, ENyxType(type)))
            ->Clone()
            ->Destroy();
}

TEST_F(PropertyRecords, OnlyEnumerationsHaveItems)
{
    KNyxRecordPtr<KNyxPropertyInfo> info(KNyxPropertyInfo::Create("Mode", eEnum));
    EXPECT_EQ(info->AddEnumValue("Off"), 0);
    EXPECT_EQ(info->AddEnumValue("On"), 1);
    EXPECT_EQ(info->AddEnumValue("Off"), -1);
    // The list goes from Off, On to Off, Auto, On, then None, Auto, On, and the first removal
    // leaves None, Auto. Index 2 is then out of range, so the second removal changes nothing.
    info->InsertEnumValue(1, "Auto");
    info->SetEnumValue(0, "None");
    info->RemoveEnumValue(2);
    info->RemoveEnumValue(2);
    EXPECT_EQ(info->GetEnumCount(), 2);
    EXPECT_STREQ(info->GetEnumValue(0), "None");
    EXPECT_STREQ(info->GetEnumValue(1), "Auto");
    EXPECT_EQ(info->GetEnumValue(2), nullptr);
    EXPECT_EQ(info->GetEnumValue(-1), nullptr);

    KNyxRecordPtr<KNyxPropertyInfo> number(KNyxPropertyInfo::Create("Count", eInteger));
    EXPECT_EQ(number->AddEnumValue("Off"), -1);
    EXPECT_EQ(number->GetEnumCount(), 0);
}

TEST_F(PropertyRecords, LimitsAreValuesOfTheType)
{
    KNyxRecordPtr<KNyxPropertyInfo> info(KNyxPropertyInfo::Create("Name", eKString));
    // Text of this length lives outside the string object, so the limit has to be kept as a real
    // string and not as the bytes of the object.
    KString limit = "a text that is too long for a buffer within the string object";
    double number = 0;
    EXPECT_FALSE(info->GetMinMax(KNyxPropertyInfo::eValueMin, &number, eNumber));
    EXPECT_TRUE(info->SetMinMax(KNyxPropertyInfo::eValueMin, &limit, eKString));
    KString read;
    EXPECT_TRUE(info->GetMinMax(KNyxPropertyInfo::eValueMin, &read, eKString));
    EXPECT_EQ(read, limit);
    EXPECT_FALSE(info->HasMinMax(KNyxPropertyInfo::eValueMax));

    info->SetLabel("Label");
    // A clone takes the name but neither the label nor the limits.
    KNyxRecordPtr<KNyxPropertyInfo> copy(info->Clone());
    EXPECT_STREQ(copy->GetName(), "Name");
    EXPECT_STREQ(copy->GetLabel(), "");
    EXPECT_FALSE(copy->HasMinMax(KNyxPropertyInfo::eValueMin));

    KNyxRecordPtr<KNyxPropertyInfo> time(KNyxPropertyInfo::Create("Time", eTime));
    // A refused limit must leave nothing behind, or HasMinMax would report one that was never
    // given.
    EXPECT_FALSE(time->SetMinMax(KNyxPropertyInfo::eValueMin, &limit, eKString));
    EXPECT_FALSE(time->HasMinMax(KNyxPropertyInfo::eValueMin));

    // Calls add up: 2 and then 4 give 6. An empty value is the way to clear them.
    info->SetTessanePropFlags(eTessanePropertyFlags(2));
    info->SetTessanePropFlags(eTessanePropertyFlags(4));
    EXPECT_EQ(info->GetTessanePropFlags(), 6);
    info->SetTessanePropFlags({});
    EXPECT_EQ(info->GetTessanePropFlags(), 0);
}
