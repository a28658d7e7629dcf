/*
 * Checks pages of properties that inherit from each other. The fixture builds a chain of class,
 * object and instance, in which a page stores just its differences and looks up the rest in the
 * pages before it. The tests follow values, flags, names and links along that chain, and cut pages
 * out of it to see what the later ones take over. Properties are addressed by ids that hold for
 * all pages of a class, with 0 for the root and -1 for none.
 */
#include "nyxfilesdk/objects/properties/property_page.h"

#include "nyxfilesdk/objects/values/uri.h"
#include "tests/objects/values/symbol_table.h"

#include <memory>
#include <string>

using namespace nyxsdk_cm_infra;

namespace
{

// Pages end by their own Destroy and not by delete, so the smart pointer needs this.
struct DestroyPage
{
    void operator()(KNyxPropertyPage* page) const { page->Destroy(); }
};
using Page = std::unique_ptr<KNyxPropertyPage, DestroyPage>;

template <class T>
T Get(const KNyxPropertyPage& page, int id)
{
    T value{};
    EXPECT_TRUE(page.Get(id, &value, GetValueType<T>()));
    return value;
}
// With the check on, a value equal to the inherited one isn't stored. The type passed on is that
// of T, so a plain 7 reaches a number property as an integer.
template <class T>
bool Set(KNyxPropertyPage& page, int id, const T& value, bool check = true)
{
    return page.Set(id, &value, GetValueType<T>(), check);
}

/// A class with some properties, an object of it and an instance of that object.
class PropertyPage : public SymbolTableTest
{
protected:
    // Each page is created from the one before it. The class alone gets a value and a flag, so
    // whatever the other two show at first is inherited.
    PropertyPage()
    {
        mClass.reset(KNyxPropertyPage::Create("Light", eUndefined));
        mIntensity = mClass->Add(0, "Intensity", eNumber);
        mMode = mClass->Add(0, "Mode", eEnum);
        Set(*mClass, mIntensity, 7.4);
        mClass->ModifyFlags(mIntensity, eFlagAnimatable, true, false);
        mObject.reset(KNyxPropertyPage::Create(mClass.get()));
        mInstance.reset(KNyxPropertyPage::Create(mObject.get()));
    }

    /// Whether the page holds anything of the property itself.
    static bool Holds(const Page& page, int id)
    {
        // The lookup goes along the chain and reports the page where it found the entry. Only if
        // that is the page asked does it hold something itself.
        const KNyxPropertyPage* holder = nullptr;
        page->GetPropertyEntry(id, &holder);
        return holder == page.get();
    }

    Page mClass;
    Page mObject;
    Page mInstance;
    int mIntensity;
    int mMode;
};

} // namespace

TEST_F(PropertyPage, HoldsOnlyWhatDiffersFromItsClass)
{
    EXPECT_STREQ(mInstance->GetName(mIntensity), "Intensity");
    EXPECT_EQ(Get<double>(*mInstance, mIntensity), 7.4);
    // The root counts as well, beside the two properties.
    EXPECT_EQ(mInstance->GetPropertyEntryCount(), 3);

    // Equal to the class's value, so no entry is made. The 2.0 that follows differs and is stored.
    EXPECT_TRUE(Set(*mObject, mIntensity, 7.4));
    EXPECT_FALSE(Holds(mObject, mIntensity));
    EXPECT_TRUE(Set(*mObject, mIntensity, 2.0));
    EXPECT_EQ(Get<double>(*mInstance, mIntensity), 2.0);
    EXPECT_EQ(Get<double>(*mClass, mIntensity), 7.4);
    // False asks about the instance alone, which holds nothing. True looks further up and meets
    // the object's 2.0.
    EXPECT_EQ(mInstance->GetValueInherit(mIntensity, false), eInherit);
    EXPECT_EQ(mInstance->GetValueInherit(mIntensity, true), eOverride); // not the class's value
    double value = 0;
    // The default is the class's 7.4, even though the object in between says 2.0.
    EXPECT_TRUE(mInstance->GetDefaultValue(mIntensity, &value, eNumber));
    EXPECT_EQ(value, 7.4);

    EXPECT_TRUE(Set(*mObject, mIntensity, 7.4)); // inherits again
    EXPECT_FALSE(Holds(mObject, mIntensity));
    // Without the check, an equal value is stored all the same and has to be given up explicitly.
    EXPECT_TRUE(Set(*mObject, mIntensity, 7.4, false));
    EXPECT_TRUE(Holds(mObject, mIntensity));
    EXPECT_TRUE(mObject->SetValueInherit(mIntensity, eInherit));
    EXPECT_FALSE(Holds(mObject, mIntensity));

    // What can't be inherited stays, unless it is given up.
    EXPECT_FALSE(mClass->SetValueInherit(mIntensity, eInherit));
    EXPECT_FALSE(mObject->SetValueInherit(mIntensity, eDeleted));
    EXPECT_EQ(Get<double>(*mObject, mIntensity), 7.4);
    // Once the class's value is deleted, the property can't be set in the object either, just like
    // an unknown id.
    mClass->ChangePropertyValueState(mIntensity, eDeleted);
    EXPECT_FALSE(Set(*mObject, mIntensity, 1.0));
    EXPECT_FALSE(Set(*mObject, 99, 1.0));
}

TEST_F(PropertyPage, InheritsOnlyTheVerySameValue)
{
    Set(*mObject, mIntensity, 1.0);
    // Compared as integers, 7.4 would become 7 and look equal. The object would then inherit 7.4
    // in place of the 7 it was given.
    EXPECT_TRUE(Set(*mObject, mIntensity, 7)); // the class has 7.4
    EXPECT_EQ(Get<double>(*mObject, mIntensity), 7.0);
    Set(*mClass, mIntensity, 7.0);
    // Now the class has exactly 7.0, so the integer 7 is the same value and the object's entry
    // goes.
    EXPECT_TRUE(Set(*mObject, mIntensity, 7));
    EXPECT_FALSE(Holds(mObject, mIntensity));

    // A blob can't be read from a file name, so it is no reason to inherit one.
    int file = mClass->Add(0, "File", eBaseURI);
    EXPECT_FALSE(Set(*mObject, file, nyxBlob()));
    Set(*mClass, file, nyxURI("Tree.png"));
    // A difference in case is a difference, so the object keeps its own spelling.
    EXPECT_TRUE(Set(*mObject, file, nyxURI("tree.png")));
    EXPECT_STREQ(Get<nyxURI>(*mObject, file).GetURI(0), "tree.png");
}

TEST_F(PropertyPage, MergesFlagsAlongTheInstances)
{
    Set(*mObject, mIntensity, 2.0); // an entry without flags hides none
    EXPECT_EQ(mInstance->GetFlags(mIntensity), eFlagAnimatable);
    // The flag is on already by inheritance, so there is nothing to store.
    EXPECT_TRUE(mInstance->ModifyFlags(mIntensity, eFlagAnimatable, true, true));
    EXPECT_FALSE(Holds(mInstance, mIntensity));

    // Switching it off differs from the inherited state and needs an entry, which goes again when
    // the flag is switched back on.
    EXPECT_TRUE(mInstance->ModifyFlags(mIntensity, eFlagAnimatable, false, true));
    EXPECT_EQ(mInstance->GetFlags(mIntensity), eFlagNone);
    EXPECT_EQ(mInstance->GetFlagsInheritType(eFlagAnimatable, false, mIntensity), eOverride);
    EXPECT_TRUE(mInstance->ModifyFlags(mIntensity, eFlagAnimatable, true, true));
    EXPECT_FALSE(Holds(mInstance, mIntensity));

    // Overriding makes the present state the object's own without changing it. The instance still
    // inherits by itself, but finds an override further up.
    EXPECT_TRUE(mObject->SetFlagsInheritType(eOverride, eFlagAnimatable, mIntensity));
    EXPECT_EQ(mObject->GetFlags(mIntensity), eFlagAnimatable);
    EXPECT_EQ(mInstance->GetFlagsInheritType(eFlagAnimatable, false, mIntensity), eInherit);
    EXPECT_EQ(mInstance->GetFlagsInheritType(eFlagAnimatable, true, mIntensity), eOverride);

    // Taking over one flag leaves another one off.
    mInstance->ModifyFlags(mIntensity, eFlagAnimatable, false, true);
    EXPECT_TRUE(mInstance->SetFlagsInheritType(eOverride, eFlagNotSaved, mIntensity));
    EXPECT_EQ(mInstance->GetFlags(mIntensity), eFlagNone);
    // Giving up all flags also drops the one switched off above, so the class's flag shows again.
    EXPECT_TRUE(mInstance->SetFlagsInheritType(eInherit, eFlagAll, mIntensity));
    EXPECT_EQ(mInstance->GetFlags(mIntensity), eFlagAnimatable);

    EXPECT_FALSE(mInstance->SetFlagsInheritType(eDeleted, eFlagAll, mIntensity));
    // The class has no page before it whose flags it could take over.
    EXPECT_FALSE(mClass->SetFlagsInheritType(eOverride, eFlagAll, mIntensity));
    EXPECT_FALSE(mClass->ModifyFlags(99, eFlagAll, true, true));
}

TEST_F(PropertyPage, WalksTheTreeByIds)
{
    // Objects of one class share their ids, so each sees gaps.
    Page other(KNyxPropertyPage::Create(mClass.get()));
    int parent = mObject->Add(0, "Parent", eUndefined);
    other->Add(0, "Other", eNumber);
    int sibling = mObject->Add(0, "Sibling", eNumber);
    other->Add(0, "Other", eNumber);
    int child = mObject->Add(parent, "Child", eNumber);
    int grandchild = mObject->Add(child, "Grandchild", eNumber);
    // What the objects add stays with them: the class still has its root and two properties.
    EXPECT_EQ(mClass->GetPropertyEntryCount(), 3);

    // Collects first letters until the given step function answers -1, so one helper serves
    // siblings and descendants.
    auto walk = [&](int id, auto next) {
        std::string names;
        for (; id != -1; id = next(id))
            names += mObject->GetName(id)[0];
        return names;
    };
    auto nextSibling = [&](int id) { return mObject->GetSibling(id); };
    EXPECT_EQ(walk(mObject->GetChild(0), nextSibling), "IMPS");
    EXPECT_EQ(walk(mObject->GetChild(parent), nextSibling), "C");
    // The root is captured by value, because the parameter is gone when the returned function is
    // called.
    auto nextBelow = [&](int root) {
        return [&, root](int id) { return mObject->GetNextDescendent(root, id); };
    };
    // Descendants come level by level: all children of the root first, then "Child", then
    // "Grandchild".
    EXPECT_EQ(walk(mObject->GetFirstDescendent(0), nextBelow(0)), "IMPSCG");
    EXPECT_EQ(walk(mObject->GetFirstDescendent(parent), nextBelow(parent)), "CG");
    EXPECT_EQ(mObject->GetChild(sibling), -1);
    EXPECT_EQ(mObject->GetSibling(0), -1);
    EXPECT_EQ(mObject->GetChild(-1), -1);
    EXPECT_TRUE(mObject->IsDescendentOf(grandchild, parent));
    EXPECT_FALSE(mObject->IsDescendentOf(sibling, parent));
    // Everything counts as below the root, even an id that doesn't exist.
    EXPECT_TRUE(mObject->IsDescendentOf(99, 0));
    // The grandchild was added last, so the next free id follows its own.
    EXPECT_EQ(mObject->GetMinimumPropertyId(grandchild, true), grandchild + 1);
}

TEST_F(PropertyPage, FindsPropertiesByName)
{
    auto find = [&](int parent, const char* name) { return mObject->FastFind(parent, name, nullptr, false); };
    EXPECT_EQ(find(0, "Mode"), mMode);
    EXPECT_EQ(find(0, "mode"), -1);
    // Only properties directly below the given parent are searched, and a property isn't below
    // itself.
    EXPECT_EQ(find(mMode, "Mode"), -1);

    // With few properties and with many, the first of a name is found, and the next one when it is gone.
    for (int count : {2, 50}) {
        for (int i = 0; i < count; ++i)
            mObject->Add(0, ("Number " + std::to_string(i)).c_str(), eNumber);
        int first = mObject->Add(0, "Twin", eNumber);
        EXPECT_EQ(find(0, "Twin"), first);
        int second = mObject->Add(0, "Twin", eNumber);
        // A third one of the same name, but one level down, which a search at the root must pass
        // over.
        int below = mObject->Add(first, "Twin", eNumber);
        EXPECT_EQ(find(0, "Twin"), first);
        // The last argument lists the characters that split a path. The empty part between two
        // dots matches nothing.
        EXPECT_EQ(mObject->Find(0, "Twin.Twin", nullptr, true, "./"), below);
        EXPECT_EQ(mObject->Find(0, "Twin..Twin", nullptr, true, "./"), -1);
        mObject->ChangePropertyEntryState(first, eDeleted);
        EXPECT_EQ(find(0, "Twin"), second);
        mObject->ChangePropertyEntryState(second, eDeleted);
        EXPECT_EQ(find(0, "Twin"), -1);
        // Deleting the first twin doesn't take its child along: the child is still found below the
        // old id.
        EXPECT_EQ(find(first, "Twin"), below);
    }

    // A value of its own hides no name.
    Set(*mInstance, mMode, 1);
    EXPECT_EQ(mInstance->FastFind(0, "Mode", nullptr, true), mMode);
}

TEST_F(PropertyPage, CopiesThePropertiesOfItsType)
{
    Page type(KNyxPropertyPage::Create("Range", eNumber));
    Set(*type, type->Add(0, "From", eInteger), 3);
    // The type contains itself. Copying it in full would never end, so the inner one is added
    // without children.
    type->Add(0, "Step", type.get()); // a property of its own kind ends there
    int range = mObject->Add(0, "Frames", type.get());
    EXPECT_EQ(mObject->GetType(range), eNumber);
    EXPECT_EQ(mObject->GetTypeInfo(range), type.get());
    int from = mObject->FastFind(range, "From", nullptr, true);
    // The default value of the type's property is copied with it.
    EXPECT_EQ(Get<int>(*mObject, from), 3);
    int step = mObject->FastFind(range, "Step", nullptr, true);
    EXPECT_EQ(mObject->GetType(step), eNumber);
    EXPECT_EQ(mObject->GetChild(step), -1);
}

TEST_F(PropertyPage, FirstObjectGivesItsPropertiesToTheClass)
{
    int range = mObject->Add(0, "Range", eNumber);
    Set(*mObject, range, 5.0);
    mObject->ModifyFlags(range, eFlagNotSaved, true, true);
    Set(*mObject, mIntensity, 1.0);
    // A link to the instance, made to see that pushing leaves it with the object.
    mObject->ConnectSrc(range, mInstance.get(), mMode, 6);
    mObject->PushPropertiesToParentInstance();

    // Created after the push, so whatever it shows must come from the class.
    Page other(KNyxPropertyPage::Create(mClass.get()));
    EXPECT_EQ(other->FastFind(0, "Range", nullptr, true), range);
    EXPECT_EQ(Get<double>(*other, range), 5.0);
    EXPECT_EQ(other->GetFlags(range), eFlagNotSaved);
    EXPECT_EQ(Get<double>(*other, mIntensity), 1.0);
    EXPECT_EQ(other->GetFlags(mIntensity), eFlagAnimatable); // not touched by the new value
    // The object has given its entry away and now inherits what used to be its own.
    EXPECT_EQ(mObject->GetValueInherit(range, false), eInherit);
    EXPECT_EQ(mObject->GetSrcCount(range, nullptr), 1);
    EXPECT_EQ(mClass->GetSrcCount(range, nullptr), 0);
}

TEST_F(PropertyPage, InstanceOutlivesItsOriginal)
{
    mObject->SetLabel(mMode, "The mode");
    mObject->AddEnumValue(mMode, "Spot");
    Set(*mObject, mIntensity, 3.0);
    // Stored without the check, so the instance has an entry for the mode that holds a value but
    // neither label nor enum values.
    Set(*mInstance, mMode, 0, false);
    mInstance->ModifyFlags(mMode, eFlagNotSaved, true, true);
    int own = mObject->Add(mMode, "Own", eKString);

    // The instance takes over what it saw through the object, but isn't attached to the class in
    // its place.
    mObject = nullptr;
    EXPECT_EQ(mInstance->GetInstanceOf(), nullptr);
    EXPECT_EQ(mClass->GetInstances().GetCount(), 0);
    mClass = nullptr;
    EXPECT_STREQ(mInstance->GetName(0), "Light");
    // The value came from the object and the flag from the class, so both had to be gathered
    // before the pages went.
    EXPECT_EQ(Get<double>(*mInstance, mIntensity), 3.0);
    EXPECT_EQ(mInstance->GetFlags(mIntensity), eFlagAnimatable);
    EXPECT_EQ(mInstance->GetFlags(mMode), eFlagNotSaved);
    EXPECT_STREQ(mInstance->GetLabel(mMode), "The mode");
    EXPECT_STREQ(mInstance->GetEnumValue(mMode, 0), "Spot");
    // The property was added to the object only, yet it keeps its id in the instance.
    EXPECT_EQ(mInstance->FastFind(mMode, "Own", nullptr, true), own);
}

TEST_F(PropertyPage, FollowsWhatAnyPageBeforeItGains)
{
    // A fourth page at the end of the chain. It holds nothing, so each read has to follow the
    // pages before it, and a result kept from an earlier read would show up as an old value.
    const Page last(KNyxPropertyPage::Create(mInstance.get()));
    EXPECT_EQ(Get<double>(*last, mIntensity), 7.4);
    Set(*mObject, mIntensity, 1.0);
    EXPECT_EQ(Get<double>(*last, mIntensity), 1.0);
    // The nearer page wins over the object's 1.0.
    Set(*mInstance, mIntensity, 2.0);
    EXPECT_EQ(Get<double>(*last, mIntensity), 2.0);
    const int own = mObject->Add(0, "Own", eInteger);
    Set(*mObject, own, 5);
    EXPECT_EQ(last->FastFind(0, "Own", nullptr, true), own);
    mObject->ModifyFlags(0, eFlagNotSaved, true, false);
    // Masked, since the root may have other flags too.
    EXPECT_EQ(last->GetFlags(0) & eFlagNotSaved, eFlagNotSaved);
    mObject = nullptr;
    // The 5 was the object's and has moved to the instance. The instance's own 2.0 isn't
    // overwritten by the object's 1.0.
    EXPECT_EQ(Get<int>(*last, own), 5);
    EXPECT_EQ(Get<double>(*last, mIntensity), 2.0);
}

TEST_F(PropertyPage, LinksBelongToOnePage)
{
    EXPECT_TRUE(mObject->ConnectSrc(mIntensity, mInstance.get(), mMode, 6));
    // Both ends may lie in the same page, as long as the properties differ.
    EXPECT_TRUE(mObject->ConnectDst(mIntensity, mObject.get(), mMode, 5));
    EXPECT_TRUE(mObject->IsConnectedSrc(mIntensity, mInstance.get(), mMode));
    EXPECT_TRUE(mInstance->IsConnectedDst(mMode, mObject.get(), mIntensity));
    // Links aren't inherited: neither the class before the object nor the instance after it sees
    // them.
    EXPECT_EQ(mClass->GetSrcCount(mIntensity, nullptr), 0);
    EXPECT_EQ(mInstance->GetSrcCount(mIntensity, nullptr), 0);

    KNyxPropertyPage* page = nullptr;
    int id = -1;
    EXPECT_TRUE(mObject->GetDst(mIntensity, 0, nullptr, &page, &id));
    EXPECT_EQ(page, mObject.get());
    EXPECT_EQ(id, mMode);
    // There is no second destination. The failed call leaves the page and id of the first one in
    // place.
    EXPECT_FALSE(mObject->GetDst(mIntensity, 1, nullptr, &page, &id));
    EXPECT_EQ(id, mMode);

    EXPECT_FALSE(mObject->ConnectSrc(99, mInstance.get(), mMode, 6));
    EXPECT_FALSE(mObject->ConnectSrc(mMode, nullptr, 0, 6));
    // The link belongs to the object, so it can't be undone through the class.
    EXPECT_FALSE(mClass->DisconnectSrc(mIntensity, mInstance.get(), mMode));
    EXPECT_TRUE(mObject->DisconnectDst(mIntensity, mObject.get(), mMode));
    // When a page ends, its links go from the other page as well, while the values there stay.
    mInstance = nullptr;
    EXPECT_EQ(mObject->GetSrcCount(mIntensity, nullptr), 0);
    EXPECT_EQ(Get<double>(*mObject, mIntensity), 7.4);
}
