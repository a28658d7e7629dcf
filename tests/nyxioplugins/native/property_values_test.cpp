/*
 * Writes the properties of objects as records and checks what a reader makes of them: types,
 * values, limits and the items of enums. A test puts properties on an object, writes them to a
 * file, binary or not, and reads them into another object that it compares with the first. The
 * layout, version 6 or 7, is state of the fixture and has to be set before writing. Tests that go
 * through many cases under one name destroy the property after each, so that the next file holds
 * just its own. The last test works on whole nodes, with several blocks in one file.
 */
#include "tests/nyxioplugins/native/record_fixture.h"

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"

// The object is made anew for each test, as the fixture is, so properties from one test can't
// reach the next.
class PropertyValues : public RecordTest
{
protected:
    /// The property as another object has it from the records of the layout.
    KNyxProperty ReadAgain(const KNyxProperty& property, ELayout layout, bool isBinary)
    {
        // The layout stays set after the call, so later writing in the same test uses it too.
        mLayout = layout;
        // A new object without the property: its type, flags and limits can come only from the
        // records. What is returned is invalid if the reader made none, so callers check IsValid
        // first.
        auto* copy = KNyxGenericNode::Create(mManager, "copy");
        WithFile(
            isBinary, [&](KRecordWriter& out) { WriteProperties(out, *mObject); },
            [&](KRecordReader& in) { ReadProperties(in, *copy); });
        return copy->FindProperty(property.GetName());
    }

    // The flags are added to those that the property has from its creation; eFlagNone adds
    // nothing. The result stands for the property itself, so a Set on it changes mObject.
    KNyxProperty Add(const char* name, const KNyxDataType& type, eNyxPropertyFlags flags = eFlagNone)
    {
        KNyxProperty property = KNyxProperty::Create(mObject, name, type);
        property.ModifyFlag(flags, true);
        return property;
    }

    KNyxGenericNode* mObject = KNyxGenericNode::Create(mManager, "thing");
};

TEST_F(PropertyValues, ComeBackWithAllTypes)
{
    using KVector4 = nyxVectorTemplate4<double>;
    // The casts choose the type in which Set takes the value; a plain -5 would be an int.
    Add("byte", DTByte).Set((signed char)(-5));
    Add("ubyte", DTUByte).Set((unsigned char)(200));
    Add("short", DTShort).Set(short(-3000));
    Add("ushort", DTUShort).Set((unsigned short)(60000));
    // Beyond 2147483647, so it would turn negative as a signed number of 32 bits.
    Add("uint", DTUInteger).Set(4000000000u);
    Add("long", DTLongLong).Set(-(1LL << 60));
    // The largest number of 64 bits. A double can't hold it and would round it up by one to 2 to
    // the power of 64.
    Add("ulong", DTULongLong).Set(~0ULL);
    Add("half", DTHalfFloat).Set(nyxHalfFloat(0.5f));
    Add("bool", DTBool).Set(true);
    Add("int", DTInteger).Set(-7);
    Add("float", DTFloat).Set(0.25f);
    // Has no exact form in binary, so a text needs enough digits to bring it back.
    Add("double", DTDouble).Set(0.1);
    Add("vector2", DTDouble2).Set(nyxVectorTemplate2<double>(1, 2));
    Add("vector", DTTranslation).Set(nyxVectorTemplate3<double>(1, 2, 3));
    Add("vector4", DTDouble4).Set(KVector4(1, 2, 3, 4));
    Add("matrix", DTDouble44)
        .Set(nyxVectorTemplate4<KVector4>(KVector4(1), KVector4(2), KVector4(3), KVector4(4)));
    // Colons, quotes and a line break have a meaning in the text format itself, so the writer has
    // to keep them apart from it.
    Add("text", DTString).Set(KString("a::b \"c\"\n"));
    Add("time", DTTime).Set(KTime(123456789));
    // The length is given because the first byte is zero and would end an ordinary string at once.
    Add("blob", DTBlob).Set(nyxBlob("\0\1\2", 3));
    Add("distance", DTDistance).Set(nyxDistance(2.5, "mm"));
    Add("date", DTDateTime).Set(nyxDateTime(31, 12, 2009, 23, 59, 59, 999));
    Add("uri", DTBaseURI).Set(nyxURI("2nd.tif|3rd.tif"));
    nyxStringList texts;
    texts.Add("one");
    // An empty text in the last place has to count as an item.
    texts.Add("");
    Add("texts", DTStringList).Set(texts);
    nyxColor3List colors;
    colors.Add({1, 0, 0.5});
    Add("colors", DTColor3List).Set(colors);
    nyxColor4List colors4;
    colors4.Add({1, 0, 0.5, 1});
    Add("colors4", DTColor4List).Set(colors4);
    nyxScalarList scalars;
    scalars.Add(0.5);
    Add("scalars", DTScalarList).Set(scalars);
    nyxIntegerList integers;
    integers.Add(7);
    integers.Add(-1);
    KNyxProperty list = Add("integers", DTIntegerList, eFlagUserDefined);
    list.AddEnumValue("low");
    list.Set(integers);
    KNyxProperty choice = Add("choice", DTEnum, eFlagUserDefined);
    for (const char* item : {"red", "green", "blue"})
        choice.AddEnumValue(item);
    // Items count from 0, so this chooses "blue".
    choice.Set(2);
    // This property lies inside another, which is why the loop below searches by the hierarchical
    // name.
    KNyxProperty::Create(Add("group", DTCompound), "inner", DTInteger).Set(4);

    for (bool isBinary : {true, false}) {
        SCOPED_TRACE(isBinary);
        KNyxGenericNode* copy = ReadBack(*mObject, isBinary);
        int count = 0;
        for (KNyxProperty property = mObject->GetFirstProperty(); property.IsValid();
             property = mObject->GetNextProperty(property), ++count) {
            const KString name = property.GetHierarchicalName();
            const KNyxProperty other = copy->FindPropertyHierarchical(name);
            ASSERT_TRUE(other.IsValid()) << name;
            EXPECT_TRUE(property.GetPropertyDataType() == other.GetPropertyDataType()) << name;
            // A type whose GetType() is zero passes without a comparison, as there is no value to
            // compare.
            EXPECT_TRUE(property.CompareValue(other) || !(property.GetPropertyDataType().GetType())) << name;
        }
        // 28 properties with values, the group and the one inside it. The count would show if the
        // walk left out the inner one.
        EXPECT_EQ(count, 30);
        EXPECT_STREQ(copy->FindProperty("choice").GetEnumValue(1), "green");
        EXPECT_STREQ(copy->FindProperty("integers").GetEnumValue(0), "low");
    }
}

TEST_F(PropertyValues, OfHostsTypesReachProgramsWithoutThese)
{
    constexpr auto kAnimated = eNyxPropertyFlags(eFlagAnimatable | eFlagUserDefined);
    // What nobody has registered is unknown to the reader. Types of hosts stay for good.
    static const KNyxDataType price = KNyxDataType::Create("Price", eNumber);
    static const KNyxDataType sold = KNyxDataType::Create("Sold", eBool);
    // Registered with the manager, unlike the two above, so the reader finds it by its name and
    // gives back the type itself. For the others it falls back on the plain type: a double for
    // "Price", a bool for "Sold".
    const KNyxDataType weight = KNyxSdkManager::CreateNyxDataType("Host weight", eNumber);
    const struct
    {
        const char* name;
        KNyxDataType type, readType;
        eNyxPropertyFlags flags;
        double value;
    } cases[] = {
        {"unknown", price, DTDouble, kAnimated, 0.25},
        {"known", weight, weight, kAnimated, 0.5},
        {"plain", weight, weight, eFlagUserDefined, 0.75},
        {"visibility", DTVisibility, DTVisibility, eFlagUserDefined, 0.25}, // a bool has that name, too
        {"faded", DTVisibility, DTVisibility, kAnimated, 0.25},
        {"sold", sold, DTBool, eFlagUserDefined, 1},
    };
    // The properties are added together, so each file below holds all six rows and ReadAgain picks
    // one by its name.
    for (const auto& row : cases)
        Add(row.name, row.type, row.flags).Set(row.value);
    for (const auto& row : cases) {
        for (ELayout layout : {eVersion7, eVersion6}) {
            for (bool isBinary : {true, false}) {
                SCOPED_TRACE(testing::Message() << row.name << layout << isBinary);
                const KNyxProperty read = ReadAgain(mObject->FindProperty(row.name), layout, isBinary);
                ASSERT_TRUE(read.IsValid());
                EXPECT_EQ(read.Get<double>(), row.value);
                // In version 6 only the value has to come back; the type is compared for version
                // 7.
                EXPECT_TRUE(layout == eVersion6 || read.GetPropertyDataType() == row.readType);
            }
        }
    }
}

TEST_F(PropertyValues, KeepTheLastItemWhereItIsEmpty)
{
    KNyxProperty choice = Add("choice", DTEnum, eFlagUserDefined);
    for (const char* item : {"good", "bad", ""})
        choice.AddEnumValue(item);
    // With "" chosen, value 2, the three items have to stay, or the value would point past the
    // end. With "bad" chosen, value 1, the empty item at the end is dropped and two are left.
    for (auto [value, count] : {std::pair(2, 3), {1, 2}}) {
        choice.Set(value);
        const KNyxProperty read = ReadAgain(choice, eVersion7, true);
        EXPECT_EQ(read.GetEnumCount(), count) << "other programs end their texts so";
        EXPECT_EQ(read.Get<int>(), value);
    }
}

TEST_F(PropertyValues, OfAUserKeepTheirTypes)
{
    int count = 0;
    for (int i = 0; i < GetNyxDataTypeCount(); ++i) {
        const KNyxDataType type = GetNyxDataTypeAt(i);
        // A second type of that name has no values either.
        if (!IsBuiltInDataType(type) || type == DTReferenceProperty)
            continue;
        ++count;
        for (auto flags : {eFlagUserDefined, eNyxPropertyFlags(eFlagUserDefined | eFlagAnimatable)}) {
            // The index and the flag go into the name, so types that share a name still get
            // properties with different ones.
            KNyxProperty property =
                Add(KString(type.GetName()) + " " + i + (flags & eFlagAnimatable), type, flags);
            // Not every type takes a number. Where Set refuses it, only the type is compared
            // below.
            const bool isSet = property.Set(1.0);
            for (ELayout layout : {eVersion7, eVersion6}) {
                SCOPED_TRACE(testing::Message() << type.GetName() << layout << flags);
                const KNyxProperty read = ReadAgain(property, layout, true);
                ASSERT_TRUE(read.IsValid());
                // Version 6 has one name for each type, and two types have this one.
                const bool isKept = read.GetPropertyDataType() == type ||
                                    (type == DTLayerElementVisibility && layout == eVersion6);
                EXPECT_TRUE(isKept) << read.GetPropertyDataType().GetName();
                EXPECT_TRUE(!isSet || type == DTAction || property.CompareValue(read));
            }
            // Without this each file would also hold the properties of the types before.
            property.Destroy();
        }
    }
    // Keeps the test from passing because the condition above left out nearly everything.
    EXPECT_GT(count, 100);
}

TEST_F(PropertyValues, OfAUserKeepTheLimitsThatTheyHave)
{
    constexpr auto kAnimated = eNyxPropertyFlags(eFlagAnimatable | eFlagUserDefined);
    for (const KNyxDataType& type : {DTDouble, DTInteger, DTFloat, DTHalfFloat, DTUByte}) {
        for (ELayout layout : {eVersion7, eVersion6}) {
            for (bool isBinary : {true, false}) {
                SCOPED_TRACE(testing::Message() << type.GetName() << layout << isBinary);
                KNyxProperty bend = Add("Bend", type, kAnimated);
                // 45 and the limits 0 and 90 fit into each of the types, the unsigned byte
                // included, so nothing is rounded or cut.
                bend.Set(45.0);
                KNyxProperty read = ReadAgain(bend, layout, isBinary);
                EXPECT_EQ(read.Get<double>(), 45);
                // A property without limits must not get any from the reader, such as those that
                // its type would set.
                EXPECT_FALSE(bend.HasMinLimit() || bend.HasMaxLimit());
                EXPECT_FALSE(read.HasMinLimit() || read.HasMaxLimit());
                bend.SetLimits(0, 90);
                // The limits have to come back for both kinds, animatable or not.
                for (const bool isAnimatable : {true, false}) {
                    bend.ModifyFlag(eFlagAnimatable, isAnimatable);
                    read = ReadAgain(bend, layout, isBinary);
                    EXPECT_TRUE(read.GetMinLimit() == 0 && read.GetMaxLimit() == 90) << isAnimatable;
                }
                // The next pass adds a property with the same name.
                bend.Destroy();
            }
        }
    }
}

TEST_F(PropertyValues, ReachReleasesThatHaveAnotherTypeOfNumber)
{
    // The first type is that of the property in the file, the second that of the property which
    // the reading object already has.
    const std::pair<KNyxDataType, KNyxDataType> cases[] = {
        {DTInteger, DTDouble},    {DTDouble, DTInteger},   {DTInteger, DTFloat},   {DTFloat, DTInteger},
        {DTBool, DTDouble},       {DTInteger, DTLongLong}, {DTLongLong, DTDouble}, {DTDouble, DTBool},
        {DTShort, DTDouble},      {DTUByte, DTInteger},    {DTLongLong, DTFloat},  {DTInteger, DTHalfFloat},
        {DTHalfFloat, DTInteger}, {DTUInteger, DTShort}};
    for (const auto& [former, type] : cases) {
        for (auto flags : {eFlagNone, eFlagUserDefined}) {
            for (bool isBinary : {true, false}) {
                SCOPED_TRACE(testing::Message() << former.GetName() << type.GetName() << flags << isBinary);
                KNyxProperty steps = Add("Steps", former, flags);
                // A bool can hold only 0 and 1. For the others 200 fits even an unsigned byte, and
                // a half float holds it exactly.
                steps.Set(former == DTBool || type == DTBool ? 1.0 : 200.0);
                // Only the last pair gets limits. 200 lies between them, and 300 is the maximum
                // that the check below expects.
                if (type == DTShort)
                    steps.SetLimits(100, 300);
                auto* copy = KNyxGenericNode::Create(mManager, "copy");
                // Made before reading, so the value has to be converted to this type and must not
                // bring its own. ReadAgain starts with an empty object and can't be used here.
                const KNyxProperty read = KNyxProperty::Create(copy, "Steps", type);
                WithFile(
                    isBinary, [&](KRecordWriter& out) { WriteProperties(out, *mObject); },
                    [&](KRecordReader& in) { ReadProperties(in, *copy); });
                EXPECT_EQ(read.Get<double>(), steps.Get<double>());
                // Limits are taken from the file only for a property of a user. Without that flag
                // the maximum stays 0.
                EXPECT_EQ(read.GetMaxLimit(), flags ? steps.GetMaxLimit() : 0);
                steps.Destroy();
            }
        }
    }
}

/// Of most properties files before version 7 only repeat the class, which readers pass over.
TEST_F(PropertyValues, OfNodesDontDependOnTheNodeBefore)
{
    mLayout = eVersion6;
    KNyxNode* plain = KNyxNode::Create(mManager, "plain");
    KNyxNode* turned = KNyxNode::Create(mManager, "turned");
    // Differs from the plain node in two properties of the class and has one of a user, so a value
    // carried over from one node to the next would be seen.
    turned->RotationActive.Set(true);
    turned->RotationOrder.Set(eEulerZYX);
    KNyxProperty::Create(turned, "mark", DTInteger).ModifyFlag(eFlagUserDefined, true);
    turned->FindProperty("mark").Set(3);
    // A block with two records for one property: the second one holds.
    auto writeTwice = [](KRecordWriter& out, KNyxNode& first, KNyxNode& second) {
        auto block = out.OpenBlock(GetPropertyBlockName(out));
        for (KNyxNode* node : {&first, &second}) {
            for (KNyxProperty property = node->GetFirstProperty(); property.IsValid();
                 property = node->GetNextProperty(property))
                WriteProperty(out, property);
        }
    };
    const auto write = [&](KRecordWriter& out) {
        // Two equal blocks come first, then one that differs, then the first kind again. A reader
        // that remembers the block before must not take the third for a repetition, nor keep its
        // values for the fourth.
        for (KNyxNode* node : {plain, plain, turned, plain})
            WriteProperties(out, *node);
        // Seven blocks in all. In this one the plain records come last and win, in the next the
        // turned ones do, which gives the false and true in fifth and sixth place below.
        writeTwice(out, *turned, *plain);
        writeTwice(out, *plain, *turned);
        WriteProperties(out, *plain);
    };
    const auto read = [&](KRecordReader& in) {
        // One entry for each block, in the order of writing; the two lists have to change
        // together.
        for (bool isTurned : {false, false, true, false, false, true, false}) {
            auto* node = KNyxNode::Create(mManager, "read");
            ReadProperties(in, *node);
            EXPECT_EQ(node->RotationActive.Get(), isTurned);
            EXPECT_EQ(node->RotationOrder.Get(), isTurned ? eEulerZYX : eEulerXYZ);
            EXPECT_TRUE(!isTurned || node->FindProperty("mark").Get<int>() == 3);
            EXPECT_EQ(node->ScalingMax.Get()[0], 1);
        }
        // An instance has more than its class.
        KNyxNode* instance = KNyxCast<KNyxNode>(turned->Clone(nullptr, KNyxObject::eCloneInstance));
        in.GetFile().FieldReadResetPosition();
        ReadProperties(in, *instance);
        EXPECT_FALSE(instance->RotationActive.Get());
    };
    ThereAndBack(write, read);
}
