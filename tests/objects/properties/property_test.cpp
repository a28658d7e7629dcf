/*
 * Checks how properties are created, copied, read, connected and filtered, and how their owners
 * take part. Watched is an owner that logs connection events, can refuse a step or an access, and
 * can destroy itself while it is being told. The fixture makes a manager and one plain object for
 * each test. The tests on connections compare the shared log with the expected sequence, then look
 * at what is still connected. The last test runs one table of criteria before and after the source
 * list has grown long.
 */
#include "nyxfilesdk/objects/properties/property.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/query.h"
#include "nyxfilesdk/objects/object_meta_data.h"

#include <gtest/gtest.h>

#include <limits>

using namespace nyxsdk_cm_infra;

/// Writes down what it is told and refuses what it is set to refuse.
class Watched : public KNyxObject
{
    NYX_OBJECT_CLASS(Watched, KNyxObject)

public:
    bool ConnecNotify(const KNyxConnectEvent& event) override
    {
        // One entry is the name, the step and the direction. Steps 0 to 2 are request, connecting
        // and connected; 3 to 5 are the same for disconnecting. With one-letter names an entry has
        // three characters, and a test below relies on that.
        sLog += GetName() + std::to_string(event.GetType());
        sLog += event.GetDirection() == eConnectEventSrc ? 's' : 'd';
        EXPECT_TRUE(KNyxObject::ConnecNotify(event));
        // The answer is worked out before a possible Destroy, because no member may be read once
        // the object has ended itself.
        const bool isAgreed = event.GetType() != mRefusedStep;
        if (event.GetType() == mLastStep)
            Destroy();
        return isAgreed;
    }
    bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property) override
    {
        EXPECT_TRUE(KNyxObject::PropertyNotify(kind, property));
        return kind != mRefusedAccess;
    }

    // Steps start at 0, so -1 matches none and nothing is refused.
    int mRefusedStep = -1;
    int mLastStep = -1; // it ends itself when it is told of this one
    int mRefusedAccess = -1;
    // Shared by all objects, so that it shows the order in which both ends are told and outlives
    // an object that destroys itself.
    static inline std::string sLog;
};

NYX_REGISTER_CLASS(Watched)

namespace
{

class Property : public testing::Test
{
protected:
    Property() { mManager->RegisterNyxClass<Watched>("Watched", KNyxObject::ClassId); }
    ~Property() override { mManager->Destroy(); }
    // Returns the log and empties it, so that the next check sees new entries alone.
    std::string TakeLog() { return std::exchange(Watched::sLog, std::string()); }

    // Must stay in front of mObject, which is created with it; members are initialized in the
    // order of their declaration.
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxObject* mObject = KNyxObjectMetaData::Create(mManager, "object");
};

struct ChangeListener : knyxevents::KNyxListener
{
    void OnChange(const KNyxObjectPropertyChanged* event) { mName = event->mProp.GetName(); }
    std::string mName;
};

} // namespace

TEST_F(Property, IsCreatedOnceByName)
{
    // Starts as true so that the check below proves that Create writes false.
    bool wasFound = true;
    KNyxProperty first = KNyxProperty::Create(mObject, "Size", DTDouble, "The size", true, &wasFound);
    EXPECT_FALSE(wasFound);
    // With the check for duplicates on, the name decides: the existing property comes back, and
    // the other type and label are ignored.
    EXPECT_EQ(KNyxProperty::Create(mObject, "Size", DTString, "other", true, &wasFound), first);
    EXPECT_TRUE(wasFound);
    EXPECT_STREQ(first.GetLabel(), "The size");
    // Without that check a second property of the same name is added.
    KNyxProperty second = KNyxProperty::Create(mObject, "Size", DTString, "", false);
    EXPECT_NE(second, first);
    // An empty label is replaced by the name unless the caller passes false.
    EXPECT_STREQ(second.GetLabel(), "Size");
    EXPECT_STREQ(second.GetLabel(false), "");

    KNyxProperty inner = KNyxProperty::Create(KNyxProperty::Create(first, "a", DTCompound), "b", DTBool);
    EXPECT_EQ(inner.GetHierarchicalName(), "Size|a|b");
    EXPECT_EQ(mObject->FindPropertyHierarchical("Size|a|b"), inner);
    EXPECT_FALSE(KNyxProperty::Create(static_cast<KNyxObject*>(nullptr), "Size", DTDouble).IsValid());
    // Compared with a number, 0 stands for an invalid property and 1 for a valid one.
    EXPECT_TRUE(KNyxProperty() == 0 && inner != 0 && inner == 1);
    // Index 0 is the property itself; the other indexes tried give an invalid one.
    EXPECT_TRUE(inner[0] == inner && inner[1] == 0 && inner[-1] == 0);

    // The children go as well. The handle to the inner one can still be asked and then has no
    // parent, and the name now leads to the second property.
    first.DestroyRecursively();
    EXPECT_EQ(mObject->FindProperty("Size"), second);
    EXPECT_TRUE(mObject->FindPropertyHierarchical("Size|a|b") == 0 && inner.GetParent() == 0);
    mObject->GetRootProperty().Destroy();
    EXPECT_EQ(mObject->FindProperty("Size"), second) << "an object keeps its root";
}

TEST_F(Property, TakesOverAModel)
{
    KNyxProperty model = KNyxProperty::Create(mObject, "Mode", DTEnum, "The mode");
    model.AddEnumValue("Low");
    model.AddEnumValue("High");
    model.SetLimits(0, 1);
    model.SetUserTag(5);
    model.ModifyFlag(eFlagAnimatable | eFlagNotSaved, true);
    model.Set(1);

    KNyxObject* target = KNyxObjectMetaData::Create(mManager, "target");
    // The target already has an enumeration of this name, so the model is merged into it: Off,
    // Low, High, with "High" at index 2.
    KNyxProperty::Create(target, "Mode", DTEnum).AddEnumValue("Off");
    KNyxProperty copy = KNyxProperty::Create(target, model);
    EXPECT_STREQ(copy.GetLabel(), "The mode");
    EXPECT_STREQ(copy.GetEnumValue(2), "High") << "its own items stay in front";
    EXPECT_TRUE(copy.HasMaxLimit() && copy.GetMaxLimit() == 1 && copy.GetUserTag() == 5);
    // eFlagAnimatable is taken over from the model, eFlagNotSaved is not.
    EXPECT_TRUE(copy.GetFlag(eFlagAnimatable) && !copy.GetFlag(eFlagNotSaved));
    // The value is carried over as the plain number 1; it is not shifted for the item that stands
    // in front.
    EXPECT_EQ(copy.Get<int>(), 1);

    KNyxObject* other = KNyxObjectMetaData::Create(mManager, "other");
    KNyxProperty text = KNyxProperty::Create(other, "Mode", DTString);
    EXPECT_EQ(KNyxProperty::Create(other, model), text);
    EXPECT_STREQ(text.GetLabel(false), "") << "a value of another type stays as it is";
}

TEST_F(Property, CopiesAndComparesValues)
{
    auto make = [this, count = 0](const KNyxDataType& type, auto value) mutable {
        // The counter sets the names apart, since Create would otherwise hand back an earlier
        // property.
        KNyxProperty property = KNyxProperty::Create(mObject, KString(count++), type);
        property.Set(value);
        return property;
    };
    using Vector = nyxVectorTemplate3<double>;
    using Vector4 = nyxVectorTemplate4<double>;
    const double nan = std::numeric_limits<double>::quiet_NaN();
    struct
    {
        // Rows show that types are not interchangeable both ways: a double takes a float, but a
        // float refuses a double. After a refused copy the comparison sees the old values, so 1,
        // 2, 3 against the same color is equal although nothing was copied. NaN is copied, yet
        // never equals itself.
        KNyxProperty target, source;
        bool isCopied, isEqual; // equal after the copy
    } cases[] = {
        {make(DTDouble, 1.0), make(DTDouble, 2.0), true, true},
        {make(DTDouble, 1.0), make(DTDouble, nan), true, false},
        {make(DTDouble, 1.0), make(DTFloat, 0.1f), true, false},
        {make(DTFloat, 1.0f), make(DTDouble, 2.0), false, false},
        {make(DTEnum, 1), make(DTEnum, 2), true, true},
        {make(DTString, KString("a")), make(DTString, KString("b")), true, true},
        {make(DTString, KString("a")), make(DTCharPtr, KString("b")), false, false},
        {make(DTDouble4, Vector4(1, 2, 3, 4)), make(DTDouble3, Vector(5, 6, 7)), true, true},
        {make(DTDouble3, Vector(1, 2, 3)), make(DTColor3, Vector(1, 2, 3)), false, true},
        {make(DTDouble3, Vector(1, 2, 3)), make(DTDouble4, Vector4(5, 6, 7, 8)), true, true},
        {make(DTReference, 1), make(DTReference, 1), false, false},
        {make(DTCompound, 1), make(DTCompound, 1), true, false},
        {make(DTEvent, 1), make(DTEvent, 1), false, false},
    };
    for (auto& [target, source, isCopied, isEqual] : cases) {
        EXPECT_EQ(target.CopyValue(source), isCopied) << target.GetName();
        EXPECT_EQ(target.CompareValue(source), isEqual) << target.GetName();
    }
    // 0.1f is really about 0.1000000015. The copy stores 0.1 instead, which is why that row is
    // copied but does not compare equal to its source.
    EXPECT_EQ(cases[2].target.Get<double>(), 0.1) << "a float is taken for the number that it shows";
}

TEST_F(Property, OwnerIsAskedAndTold)
{
    Watched* owner = Watched::Create(mManager, "w");
    KNyxProperty size = KNyxProperty::Create(owner, "Size", DTInteger);
    ChangeListener listener;
    listener.Bind(*owner, &ChangeListener::OnChange);
    EXPECT_TRUE(size.Set(5));
    EXPECT_EQ(listener.mName, "Size");
    // Setting a value does not raise the update id, whether the owner agrees or refuses.
    EXPECT_EQ(owner->GetUpdateId(), 0);

    owner->mRefusedAccess = KNyxObject::ePropertySetRequest;
    EXPECT_FALSE(size.Set(6));
    EXPECT_EQ(owner->GetUpdateId(), 0);
    EXPECT_EQ(size.Get<int>(), 5);
    // One kind can be refused at a time, so this also lifts the refusal to set. The stored value
    // is still 5: the Get with a pointer reports failure and leaves the 9 alone, while the typed
    // Get cannot report and gives 0.
    owner->mRefusedAccess = KNyxObject::ePropertyGetRequest;
    int value = 9;
    EXPECT_FALSE(size.Get(&value, eInteger));
    EXPECT_TRUE(value == 9 && size.Get<int>() == 0);
}

TEST_F(Property, ConnectionsAreAnnouncedToBothEnds)
{
    Watched* a = Watched::Create(mManager, "a");
    Watched* b = Watched::Create(mManager, "b");
    EXPECT_TRUE(b->ConnectSrcObject(a));
    // At each step the source is told first, then the destination. The letter shows which kind of
    // call was made, Src or Dst, and not which end is being told.
    EXPECT_EQ(TakeLog(), "a0sb0sa1sb1sa2sb2s");
    EXPECT_TRUE(a->IsConnectedDstObject(b) && b->IsConnectedSrcObject(a) && !a->IsConnectedSrcObject(b));

    // A refused request stops everything after step 3, so the connection remains for the next call
    // to remove.
    b->mRefusedStep = eDisconnectRequest;
    EXPECT_FALSE(a->DisconnectAllDstObject());
    EXPECT_EQ(TakeLog(), "a3db3d");
    // This replaces the earlier refusal, so the disconnect that follows goes through.
    b->mRefusedStep = eConnectRequest;
    EXPECT_TRUE(a->DisconnectDstObject(b));
    EXPECT_EQ(TakeLog(), "a3db3da4db4da5db5d");
    EXPECT_FALSE(b->DisconnectSrcObject(a)) << "there is no such connection";
    EXPECT_EQ(TakeLog(), "a3sb3sa4sb4sa5sb5s") << "they are told all the same";
    EXPECT_FALSE(a->ConnectDstObject(b));
    EXPECT_FALSE(a->ConnectDstObject(nullptr));
    // The entries come from the first call: a had already been told when b refused. The null
    // object adds none.
    EXPECT_EQ(TakeLog(), "a0db0d");
}

TEST_F(Property, OwnersMayEndWhileTheyAreToldOfAConnection)
{
    const struct
    {
        // The step at which one end destroys itself, and whether that is the source. Ended at
        // eConnecting, there is no connection and the call fails; ended at eDisconnectRequest, the
        // connection is gone anyway and the call succeeds. The remaining end is told of no further
        // step.
        int step;
        bool isSource;
        bool isDone;
        const char* log; // "5" is told when the connection is gone
    } cases[] = {
        {eConnected, true, true, "a0sb0sa1sb1sa2s"},
        {eConnecting, false, false, "a0sb0sa1sb1s"},
        {eDisconnected, true, true, "a3sb3sa4sb4sa5s"},
        {eDisconnectRequest, true, true, "a3s"},
    };
    for (const auto& row : cases) {
        Watched* a = Watched::Create(mManager, "a");
        Watched* b = Watched::Create(mManager, "b");
        // Relies on the disconnect steps being numbered after the connect steps.
        const bool isEnding = row.step >= eDisconnectRequest;
        if (isEnding)
            b->ConnectSrcObject(a);
        // Drops the entries of the preparation. The step to end at is set after it, so that
        // connecting is not disturbed.
        TakeLog();
        (row.isSource ? a : b)->mLastStep = row.step;
        EXPECT_EQ(isEnding ? b->DisconnectSrcObject(a) : b->ConnectSrcObject(a), row.isDone) << row.step;
        std::string log = TakeLog();
        // What the end of the object tells by itself comes in between, from the other direction.
        std::string direct;
        // Goes through the log in entries of three characters and keeps those of the call under
        // test, which carry an "s".
        for (size_t i = 0; i + 2 < log.size(); i += 3)
            direct += log[i + 2] == 's' ? log.substr(i, 3) : "";
        EXPECT_EQ(direct, row.log);
        // The other pointer is dead by now and must not be used. The survivor may hold no
        // connection to the destroyed object.
        Watched* left = row.isSource ? b : a;
        EXPECT_EQ(left->GetSrcObjectCount() + left->GetDstObjectCount(), 0);
        left->Destroy();
        TakeLog();
    }
}

TEST_F(Property, OwnersMayEndBeforeTheirLastConnection)
{
    Watched* a = Watched::Create(mManager, "a");
    for (const char* name : {"b", "c"})
        a->ConnectSrcObject(KNyxObjectMetaData::Create(mManager, name));
    // The object ends at the first of its two disconnections, while the call is still working
    // through its sources. It must finish without touching the object and still report success.
    a->mLastStep = eDisconnected;
    EXPECT_TRUE(a->DisconnectAllSrcObject());

    a = Watched::Create(mManager, "a");
    KNyxProperty property = KNyxProperty::Create(a, "Target", DTDouble);
    property.ConnectSrcObject(mObject);
    property.ConnectDstObject(mObject);
    // Set after both connections are made. If the owner ends at this step, the property goes with
    // it in the middle of its own Destroy.
    a->mLastStep = eDisconnecting;
    property.Destroy();
    EXPECT_EQ(mObject->GetSrcObjectCount() + mObject->GetDstObjectCount(), 0);
    // The log is static, so what is left in it would show up in the next test.
    TakeLog();
}

TEST_F(Property, AllOfItGoesWithTheOriginals)
{
    KNyxProperty price = KNyxProperty::Create(mObject, "Price", DTDouble);
    // The last argument is the original, so this builds a chain: the object, an instance of it,
    // and an instance of that instance.
    auto* instance = static_cast<KNyxObject*>(mManager->CreateClassFrom(mObject->GetClassId(), "b", mObject));
    auto* next = static_cast<KNyxObject*>(mManager->CreateClassFrom(mObject->GetClassId(), "c", instance));
    // A value of its own must not keep the property alive once the original's is destroyed.
    next->FindProperty("Price").Set(3.0);
    KNyxProperty::Create(next, "Own", DTDouble);
    price.Destroy();
    for (KNyxObject* object : {mObject, instance, next}) {
        // Looks for entries without a name, in case a removed property was left in a list.
        for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
             property = object->GetNextProperty(property))
            EXPECT_STRNE(property.GetName(), "") << object->GetName();
    }
    // Created on the last instance and not taken from an original, so it stays.
    EXPECT_TRUE(next->FindProperty("Own").IsValid());
}

TEST_F(Property, ConnectionTypesAreCompleted)
{
    // Given and stored type: 0 gains bits 2 and 4 and becomes 6, 1 gains 4, 8 gains 2, and 19 is
    // already complete.
    const std::pair<int, int> cases[] = {{0, 6}, {1, 5}, {8, 10}, {19, 19}};
    for (auto [given, stored] : cases) {
        KNyxObject* source = KNyxObjectMetaData::Create(mManager, "source");
        mObject->ConnectSrcObject(source, kNyxConnectionType(given));
        // The stored mask must find the connection, and its complement in five bits, 25 for 6,
        // must not.
        for (int mask : {stored, ~stored & 31}) {
            KNyxQuery* query = KNyxQueryConnectionType::Create(kNyxConnectionType(mask));
            EXPECT_EQ(mObject->GetSrcObjectCount(KNyxCriteria(query)), mask == stored) << given;
            query->Unref();
        }
        // Leaves no source behind, so that the count in the next row is again 0 or 1.
        source->Destroy();
    }
}

TEST_F(Property, ConnectionsAreFiltered)
{
    // A class made at run time below Watched. A class id as criterion accepts its objects too,
    // whereas the IsA query does not.
    mManager->RegisterRuntimeNyxClass<Watched>("Special");
    KNyxObject* plain = KNyxObjectMetaData::Create(mManager, "plain");
    KNyxObject* watched = Watched::Create(mManager, "watched");
    auto* special = KNyxCast<KNyxObject>(mManager->CreateClass(mManager->FindClass("Special"), "special"));
    KNyxProperty size = KNyxProperty::Create(plain, "size", DTDouble);
    // The order of connecting is the order of the names expected below.
    for (KNyxObject* source : {plain, watched, special})
        mObject->ConnectSrcObject(source);
    mObject->ConnectSrcProperty(size);

    KNyxCriteria ofWatched = Watched::ClassId;
    KNyxQuery* isA = KNyxQueryIsA::Create(Watched::ClassId);
    KNyxCriteria isWatched(isA);
    // The criteria keep their own reference; this gives back the one from Create.
    isA->Unref();
    // A class id accepts objects but no properties, so its negation lets "size" through. Empty
    // criteria accept everything and their negation nothing, while an invalid class id matches
    // nothing.
    const std::pair<KNyxCriteria, std::string> cases[] = {
        {{}, "plain watched special size "},
        {KNyxObject::ClassId, "plain watched special "},
        {ofWatched, "watched special "},
        {isWatched, "watched "},
        {KNyxCriteria::ForProperty(), "size "},
        {!ofWatched, "plain size "},
        {!KNyxCriteria(), ""},
        {ofWatched && KNyxCriteria::ForProperty(), ""},
        {ofWatched || KNyxCriteria::ForProperty(), "watched special size "},
        {ofWatched && !isWatched, "special "},
        {ofWatched && KNyxCriteria(), "watched special "},
        {ofWatched || KNyxCriteria(), "plain watched special size "},
        {kNyxClassId(), ""},
    };
    // The root property holds the object's connections, and its counts take in objects and
    // properties alike.
    KNyxProperty& root = mObject->GetRootProperty();
    auto expectAll = [&] {
        for (const auto& [criteria, names] : cases) {
            std::string found;
            for (int i = 0; i < root.GetSrcCount(criteria); ++i)
                found += root.GetSrc(criteria, i).GetName() + std::string(" ");
            EXPECT_EQ(found, names) << &criteria - &cases[0].first;
        }
    };
    expectAll();

    EXPECT_EQ(mObject->GetSrcObjectCount(), 3);
    EXPECT_EQ(mObject->GetSrcObjectCount(!isWatched), 2) << "objects alone";
    // Both filters must hold, and an index counts within what passes them.
    EXPECT_EQ(mObject->GetSrcObject(Watched::ClassId, !isWatched), special);
    EXPECT_EQ(mObject->GetSrcObject<Watched>(1), special);
    EXPECT_EQ(mObject->GetSrcObject(3), nullptr);
    EXPECT_EQ(mObject->FindSrcObject("special"), special);
    // The number is where the search starts. "special" stands at index 2, so a search from 3
    // misses it.
    EXPECT_EQ(mObject->FindSrcObject("special", 3), nullptr);
    EXPECT_EQ(mObject->FindSrcObject("size"), nullptr);
    EXPECT_EQ(mObject->FindSrcProperty("size"), size);

    // Long lists are answered from views that are kept; they must follow every change.
    std::vector<KNyxObject*> more;
    for (int i = 0; i < 100; ++i) {
        more.push_back(KNyxObjectMetaData::Create(mObject, "more"));
        // Asked after each addition, so a stale view would show at once: "plain" and the i + 1 new
        // objects make i + 2.
        EXPECT_EQ(mObject->GetSrcObjectCount(KNyxObjectMetaData::ClassId), i + 2);
    }
    for (KNyxObject* object : more)
        object->Destroy();
    // After the removals the same table must hold again, in the same order.
    expectAll();
    EXPECT_TRUE(mObject->DisconnectAllSrcObject());
    EXPECT_EQ(root.GetSrcCount(), 1) << "the property stays";
}
