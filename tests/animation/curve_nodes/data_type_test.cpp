/*
 * Tests the channel data types, first as a registry searched by name or by place, then as
 * descriptions of raw memory that can print, parse, reset and compare a value. The values stay in
 * the caller's memory, as arrays of doubles or a KTime, and the type objects work on them through
 * pointers. The registry is shared state: the first test counts its types before it adds one of
 * its own.
 */
#include "nyxfilesdk/animation/curve_nodes/data_type.h"

#include "nyxfilesdk/base/time/time_value.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

using namespace nyxsdk_cm_infra;

TEST(ChannelDataType, IsFoundByNameAndPlace)
{
    ASSERT_EQ(KDataTypeGetCount(), 47);
    for (int i = 0; i < 47; ++i) {
        // Strict strcmp order also rules out two types of one name, which would keep the lookup by
        // name from leading back to both places.
        if (i > 0) {
            EXPECT_LT(std::strcmp(KDataTypeGet(i - 1)->GetName(), KDataTypeGet(i)->GetName()), 0);
        }
        EXPECT_EQ(KDataTypeGet(KDataTypeGet(i)->GetName()), KDataTypeGet(i));
    }
    EXPECT_EQ(KDataTypeGet(27), KDataTypeNumber::DataType);
    EXPECT_EQ(KDataTypeGet("Lcl Rotation"), KDataTypeLclRotation::DataType);
    EXPECT_EQ(KDataTypeGet("Trigger"), KDataTypeAction::DataType);
    // Names must match exactly, in case and in trailing spaces. The cast on nullptr gives the list
    // a single element type; without it the deduction fails.
    for (const char* unknown : {"trigger", "Action ", "", (const char*)nullptr})
        EXPECT_EQ(KDataTypeGet(unknown), nullptr);
    EXPECT_EQ(KDataTypeGet(47), nullptr);

    // Lookups hand back the address of this very object, so it is static and outlives the test
    // body. It also shifts places, so the checks against 47 come first.
    static KDataTypeColor own("A colour of my own");
    EXPECT_EQ(KDataTypeGet("A colour of my own"), &own);
    EXPECT_EQ(KDataTypeGet(1), KDataTypeAction::DataType);
    EXPECT_EQ(own.GetBaseDataType(), KDataTypeVector::DataType);
    EXPECT_STREQ(own.GetMemberName(1), "g");
}

TEST(ChannelDataType, DescribesItsValues)
{
    // The size is in bytes. A null name marks a type without member names, while "?" answers for a
    // place that has none, such as the third of ScalingUV despite its three members.
    struct
    {
        KDataType* type;
        int size, members;
        KDataType* base;
        const char *first, *third, *fourth;
        bool isOrdinal;
    } const cases[] = {
        {KDataTypeReal::DataType, 8, 1, KDataTypeNumber::DataType, nullptr, nullptr, nullptr, false},
        {KDataTypeEnum::DataType, 8, 1, KDataTypeNumber::DataType, nullptr, nullptr, nullptr, true},
        {KDataTypeTime::DataType, 8, 0, KDataTypeTime::DataType, "?", "?", "?", false},
        {KDataTypeVector::DataType, 24, 3, KDataTypeVector::DataType, "x", "z", "?", false},
        {KDataTypeScalingUV::DataType, 24, 3, KDataTypeVector::DataType, "U", "?", "?", false},
        {KDataTypeColorAndAlpha::DataType, 32, 4, KDataTypeVector4::DataType, "r", "b", "a", false},
        {KDataTypeMatrixRotation::DataType, 128, 16, KDataTypeMatrix::DataType, nullptr, nullptr, nullptr,
         false}};
    for (const auto& [type, size, members, base, first, third, fourth, isOrdinal] : cases) {
        EXPECT_EQ(type->SizeOf(), size) << type->GetName();
        EXPECT_EQ(type->GetMemberCount(), members) << type->GetName();
        EXPECT_EQ(type->GetBaseDataType(), base) << type->GetName();
        EXPECT_STREQ(type->GetMemberName(0), first) << type->GetName();
        EXPECT_STREQ(type->GetMemberName(2), third) << type->GetName();
        EXPECT_STREQ(type->GetMemberName(3), fourth) << type->GetName();
        EXPECT_EQ(type->IsOrdinal(), isOrdinal) << type->GetName();
    }
}

TEST(ChannelDataType, ReadsAndWritesText)
{
    // Members that parsing never reached keep the 9 they are filled with. "{1,x}" thus stores 1,
    // then 0 for the unreadable x, and leaves the third at 9. A space is accepted before a number
    // but not before a comma.
    struct
    {
        KDataType* type;
        const char* text;
        bool isRead;
        const char* written;
    } const cases[] = {{KDataTypeNumber::DataType, "123.456", true, "123.46"},
                       {KDataTypeNumber::DataType, "many", true, "0.00"},
                       {KDataTypeTranslation::DataType, "{ 1, 2.5,-3} and more", true, "{1.00,2.50,-3.00}"},
                       {KDataTypeTranslation::DataType, "{1 ,2,3}", false, "{1.00,9.00,9.00}"},
                       {KDataTypeTranslation::DataType, "{1,x}", false, "{1.00,0.00,9.00}"},
                       {KDataTypeTranslation::DataType, "{1,2,3,}", false, "{1.00,2.00,3.00}"},
                       {KDataTypeTranslation::DataType, "1,2,3", false, "{9.00,9.00,9.00}"},
                       {KDataTypeColorAndAlpha::DataType, "{1,2,3}", false, "{1.00,2.00,3.00,9.00}"}};
    for (auto [type, text, isRead, written] : cases) {
        double value[16];
        std::fill_n(value, 16, 9);
        EXPECT_EQ(type->Set(text, value), isRead) << text;
        char buffer[100];
        EXPECT_TRUE(type->Get(buffer, sizeof buffer, value));
        EXPECT_STREQ(buffer, written);
        // Room for 4 characters leaves 3 of text and the terminator.
        type->Get(buffer, 4, value);
        EXPECT_EQ(buffer, std::string(written, 3));
        type->Init(value);
        EXPECT_EQ(value[type->GetMemberCount() - 1], 0);
    }

    KTime time = KTime::kTicksPerSecond, read;
    char buffer[32];
    KDataTypeTime::DataType->Get(buffer, sizeof buffer, &time);
    KDataTypeTime::DataType->Set(buffer, &read);
    EXPECT_EQ(read, time);
}

TEST(ChannelDataType, ComparesWithinATolerance)
{
    double a[] = {0, 0, 0}, b[] = {0, 0, 0.001};
    EXPECT_TRUE(KDataTypeTranslation::DataType->IsEqual(a, b, 0.001));
    EXPECT_FALSE(KDataTypeTranslation::DataType->IsEqual(a, b, 0.0005));
    // Times one tick apart differ even under a tolerance of 100, unlike the doubles above, where a
    // difference equal to the tolerance still passes.
    KTime early = 1, late = 2;
    EXPECT_FALSE(KDataTypeTime::DataType->IsEqual(&early, &late, 100));
}
