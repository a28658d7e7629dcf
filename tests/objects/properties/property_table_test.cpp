/*
 * Declares a small object class whose properties come from a table, and checks defaults, cloning
 * and assignment on it. When an object is made, ConstructProperties hands the table to
 * ConstructFromTable, and Reset uses the same table to go back to the defaults. Both tests
 * register the class with a new manager before they create objects of it. The first follows values
 * between objects, clones and the class default; the second assigns one object to another whose
 * property list differs.
 */
#include "nyxfilesdk/objects/properties/property_table.h"

#include "nyxfilesdk/manager/sdk_manager.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

// The order must match the items "Low|High" in the table, because the enumerators serve as item
// indexes: eHigh is 1, and item 1 is "High".
enum EUrgency { eLow, eHigh };

/// A class with properties, as the library's own are written.
class Remark : public KNyxObject
{
    NYX_OBJECT_CLASS(Remark, KNyxObject)

public:
    KNyxProperty Author;
    KNyxTypedProperty<KString> AuthorName;
    KNyxTypedProperty<double> Size;
    KNyxTypedProperty<EUrgency> Urgency;
    KNyxTypedProperty<nyxVectorTemplate3<double>> Color;

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override
    {
        return CloneObject(*this, container, type);
    }
    void Reset();

    Remark& operator=(const Remark& other)
    {
        // The property members are not assigned here one by one. CopyPropertiesFrom works on the
        // whole property list, so properties added at run time, such as "Group", are carried over
        // too.
        KNyxObject::operator=(other);
        CopyPropertiesFrom(other);
        return *this;
    }
    bool ConstructProperties(bool forceSet) override;
};

NYX_REGISTER_CLASS(Remark)

// clang-format off
static constexpr KNyxPropertyRow kRemarkProperties[] = {
    {PropertyMember<&Remark::Author>,     "Author",  &DTCompound},
    {PropertyMember<&Remark::AuthorName>, "Name",    &DTString,   "nobody",        eFlagNone,       nullptr,    {},     PropertyMember<&Remark::Author>},
    {PropertyMember<&Remark::Size>,       "Size",    &DTDouble,   10,              eFlagNone,       nullptr,    {1, 99}},
    {PropertyMember<&Remark::Urgency>,    "Urgency", &DTEnum,     eHigh,           eFlagAnimatable, "Low|High"},
    {PropertyMember<&Remark::Color>,      "Color",   &DTColor3,   {0.8, 0.8, 0.8}},
    {nullptr,                             "Time",    &DTTime},
};
// clang-format on

bool Remark::ConstructProperties(bool forceSet)
{
    // A row gives the member, name, type, default, flags, items, limits and parent. The row of
    // "Author" stands before "Name", which uses it as parent. A row with a null member still makes
    // a property, to be found by name or by walking the list.
    return ConstructFromTable(*this, kRemarkProperties, forceSet);
}
void Remark::Reset() { ResetFromTable(*this, kRemarkProperties); }

TEST(PropertyTable, ClassesShareTheirDefaults)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    kNyxClassId classId = manager->RegisterNyxClass<Remark>("Remark", KNyxObject::ClassId, "Remark");
    Remark* first = Remark::Create(manager, "first");
    // Giving an object instead of the manager also connects the new object to it as a source.
    Remark* second = Remark::Create(first, "second");
    EXPECT_EQ(first->GetSrcObject<Remark>(), second);

    EXPECT_EQ(second->AuthorName.Get(), "nobody");
    EXPECT_EQ(second->AuthorName.GetHierarchicalName(), "Author|Name");
    EXPECT_EQ(second->Urgency.Get(), eHigh);
    EXPECT_STREQ(second->Urgency.GetEnumValue(1), "High");
    EXPECT_EQ(second->Urgency.GetEnumCount(), 2);
    EXPECT_EQ(second->Size.GetMaxLimit(), 99);
    EXPECT_EQ(second->Color.Get()[1], 0.8);
    EXPECT_FALSE(first->Size.Modified() || second->Size.Modified());
    int count = 0;
    // The walk goes into compounds as well: the six are the table's six rows, including "Name"
    // below "Author" and the memberless "Time".
    for (KNyxProperty p = second->GetFirstProperty(); p.IsValid(); p = second->GetNextProperty(p))
        ++count;
    EXPECT_EQ(count, 6);

    second->Size.Set(20);
    // Setting a value equal to the default does not count as a modification, whereas 20 differs
    // from the default 10 and does. Neither call may reach the other object.
    second->Color.Set({0.8, 0.8, 0.8});
    EXPECT_EQ(first->Size.Get(), 10);
    EXPECT_TRUE(second->Size.Modified() && !second->Color.Modified());

    // A copy keeps the value of this moment, 20. An instance goes on reading from its original, so
    // it follows the later change to 30.
    Remark* copy = second->TypedClone(first, KNyxObject::eCloneCopy);
    Remark* instance = second->TypedClone(nullptr, KNyxObject::eCloneInstance);
    second->Size.Set(30);
    EXPECT_TRUE(copy->Size.Get() == 20 && copy->Size.GetNyxObject() == copy);
    EXPECT_EQ(instance->Size.Get(), 30);
    // The instance was never set itself, but the value it reads, 30, is not the class default 10.
    EXPECT_FALSE(KNyxProperty::HasDefaultValue(instance->Size));
    EXPECT_TRUE(KNyxProperty::HasDefaultValue(instance->Urgency));
    second->Reset();
    EXPECT_FALSE(second->Size.Modified());

    // The class default lives as long as objects of the class do. Once all four are gone the
    // handle is invalid, and the next Create has to build the default anew.
    for (Remark* remark : {first, second, copy, instance})
        remark->Destroy();
    EXPECT_FALSE(classId.GetRootClassDefaultPropertyHandle()->Valid()) << "goes with the last object";
    EXPECT_EQ(Remark::Create(manager, "again")->Size.Get(), 10);
    manager->Destroy();
}

TEST(PropertyTable, AssignmentCopiesAllThatDiffers)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    manager->RegisterNyxClass<Remark>("Remark", KNyxObject::ClassId, "Remark");
    Remark* source = Remark::Create(manager, "source");
    source->AuthorName.Set("somebody");
    KNyxProperty target = KNyxProperty::Create(source, "Target", DTReferenceObject);
    // A child of a reference property is not part of the source's own data, so the assignment must
    // pass it over while still creating "Target".
    KNyxProperty::Create(target, "Hidden", DTDouble);
    KNyxProperty group = KNyxProperty::Create(source, "Group", DTCompound);
    KNyxProperty::Create(group, "Size", DTDouble).Set(7.0);
    KNyxProperty kind = KNyxProperty::Create(source, "Kind", DTEnum);
    kind.ModifyFlag(eFlagUserDefined, true);
    kind.AddEnumValue("tall");
    kind.AddEnumValue("wide");

    // Its own properties stand in another order, and one has a value that the source leaves at its default.
    Remark* copy = Remark::Create(manager, "copy");
    copy->Size.Set(50);
    // This group has no child yet; the assignment has to add "Size" inside a compound that already
    // exists.
    KNyxProperty::Create(copy, "Group", DTCompound);
    KNyxProperty::Create(copy, "Own", DTDouble).Set(3.0);
    // The items are replaced and not joined: "wide" gives way to "tall", "wide", so the count is
    // 2.
    KNyxProperty::Create(copy, "Kind", DTEnum).AddEnumValue("wide");
    *copy = *source;
    EXPECT_STREQ(copy->FindProperty("Kind").GetEnumValue(0), "tall");
    EXPECT_EQ(copy->FindProperty("Kind").GetEnumCount(), 2);
    EXPECT_EQ(copy->AuthorName.Get(), "somebody");
    // The source never changed its size, yet its default 10 must overwrite the 50 set above.
    EXPECT_EQ(copy->Size.Get(), 10);
    EXPECT_EQ(copy->FindPropertyHierarchical("Group|Size").Get<double>(), 7);
    EXPECT_TRUE(copy->FindProperty("Target").IsValid());
    EXPECT_FALSE(copy->FindPropertyHierarchical("Target|Hidden").IsValid()) << "belongs to the reference";
    // A property that the source lacks is neither removed nor changed.
    EXPECT_EQ(copy->FindProperty("Own").Get<double>(), 3);
    manager->Destroy();
}
