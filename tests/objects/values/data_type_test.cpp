/*
 * Checks the table of data types: lookup by name, index and value type, registration of a further
 * type, and the names used in files. The fixture sets up the global symbol map and the types
 * before a test and takes them down in reverse order. The global type constants are therefore
 * valid only between SetUp and TearDown.
 */
#include "nyxfilesdk/objects/values/data_type.h"

#include "nyxfilesdk/objects/values/string_symbol.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

class DataType : public testing::Test
{
protected:
    void SetUp() override
    {
        KNyxStringSymbol::AllocateGlobalStringSymbolMap();
        EXPECT_TRUE(KNyxTypesInit(nullptr));
    }
    void TearDown() override
    {
        KNyxTypesRelease(nullptr);
        // The global constants must become invalid on release, and lookups then answer DTNone
        // instead of finding an old entry.
        EXPECT_FALSE(DTBool.Valid());
        EXPECT_EQ(GetNyxDataTypeCount(), 0);
        EXPECT_EQ(FindNyxDataType("Bool"), DTNone);
        KNyxStringSymbol::FreeGlobalStringSymbolMap();
    }
};

} // namespace

TEST_F(DataType, AreFoundByNameAndValue)
{
    EXPECT_EQ(GetNyxDataTypeCount(), 109);
    EXPECT_STREQ(DTLocalTranslation.GetName(), "Lcl Translation");
    EXPECT_EQ(DTLocalTranslation.GetType(), eVector);
    EXPECT_NE(DTReference, DTReferenceProperty);

    EXPECT_EQ(FindNyxDataType("Reference"), DTReference);
    EXPECT_EQ(FindNyxDataType("Visibility"), DTLayerElementVisibility);
    EXPECT_EQ(FindNyxDataType("Url"), DTUri);
    EXPECT_EQ(FindNyxDataType("bool"), DTNone);
    EXPECT_EQ(GetNyxDataTypeAt(108).GetType(), eKString);

    for (int type = eByte; type <= eIntegerList; ++type)
        EXPECT_EQ(GetNyxDataType(ENyxType(type)).GetType(), type);
    EXPECT_EQ(GetNyxDataType(eKString), DTString);
    EXPECT_EQ(GetNyxDataType(eUndefined), DTNone);

    // The reference is held while another type is registered, so adding an entry must not move the
    // existing ones.
    const KNyxDataType& first = GetNyxDataTypeAt(0);
    KNyxDataType own = RegisterNyxDataType("My type", eFloat);
    EXPECT_EQ(FindNyxDataType("My type"), own);
    EXPECT_EQ(first, DTByte);
}

TEST_F(DataType, HaveNamesInFiles)
{
    const std::pair<const KNyxDataType&, const char*> cases[] = {
        {DTBool, "bool"},           {DTAction, "Action"},          {DTLayerElementVisibility, "Action"},
        {DTDouble3, "Vector3D"},    {DTLocalRotation, "ColorRGB"}, {DTQuaternion, "ColorRGBA"},
        {DTReference, "Reference"}, {DTDouble44, "matrix4x4"},     {DTNone, "event"},
    };
    for (const auto& [type, name] : cases)
        EXPECT_STREQ(NyxDataTypeToFormatPropertyType(type), name) << type.GetName();

    // Reading is not the inverse of writing: DTReference is written as "Reference", but that name
    // reads back as DTReferenceProperty. Case matters too, as "bool" is the written name and
    // "Bool" finds nothing.
    EXPECT_EQ(FormatPropertyTypeToNyxDataType("Reference"), DTReferenceProperty);
    EXPECT_EQ(FormatPropertyTypeToNyxDataType("object"), DTReferenceObject);
    EXPECT_EQ(FormatPropertyTypeToNyxDataType("Bool"), DTNone);
    EXPECT_EQ(FormatPropertyTypeToNyxDataType(nullptr), DTNone);
}
