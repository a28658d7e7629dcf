#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>

// Blocks of properties: one record for each, with its name, types, flags and value. Writers leave out what
// the reader begins with anyway, the values of the class or of the original. Readers take records in any
// order, and in older files a node's block holds its attribute's properties too.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr unsigned kSavedObjectFlags = 0xFFFFF;

/// The flags that files keep, in the order of their letters.
struct KFlagLetter
{
    eNyxPropertyFlags flag;
    char letter;
};
constexpr KFlagLetter kFlagLetters[] = {
    {eFlagAnimatable, 'A'}, {eFlagAnimated, '+'}, {eFlagUserDefined, 'U'},
    {eFlagBit13, 'P'},      {eFlagBit14, 'L'},
};

// One value of each type: Write adds it to the open record, Read takes it from there. Read is false when the
// property is to keep what it has.

template <class T>
void Write(KRecordWriter& out, const T& value)
{
    out.Add(value);
}
template <class T>
bool Read(KRecordReader& in, T& value)
{
    in.Next(value);
    return true;
}

void Write(KRecordWriter&, KNyxReferenceValue) {}
bool Read(KRecordReader&, KNyxReferenceValue&) { return false; }

void Write(KRecordWriter& out, nyxHalfFloat value) { out.Add(value.value()); }
bool Read(KRecordReader& in, nyxHalfFloat& value)
{
    value = in.Next<float>();
    return true;
}

using KMatrixValue = nyxVectorTemplate4<nyxVectorTemplate4<double>>;
void Write(KRecordWriter& out, const KMatrixValue& value)
{
    for (int row = 0; row < 4; ++row)
        out.Add(value[row]);
}
bool Read(KRecordReader& in, KMatrixValue& value)
{
    for (int row = 0; row < 4; ++row)
        in.Next(value[row]);
    return true;
}

void Write(KRecordWriter& out, const nyxBlob& value)
{
    std::span<const char> rest(static_cast<const char*>(value.Access()), size_t(value.Size()));
    out.AddBytes(value.Size(), [&](int maximum) {
        std::span<const char> bytes = rest.first(std::min(rest.size(), size_t(maximum)));
        rest = rest.subspan(bytes.size());
        return bytes;
    });
}
bool Read(KRecordReader& in, nyxBlob& value)
{
    std::vector<char> bytes; // grows with what the file really has
    bool isComplete = in.NextBytes([&](std::span<const char> piece) {
        bytes.insert(bytes.end(), piece.begin(), piece.end());
        return true;
    });
    value = nyxBlob(bytes.data(), int(bytes.size()));
    return isComplete;
}

void Write(KRecordWriter& out, const nyxDistance& value)
{
    out.Add(float(value.value()));
    out.Add(value.unitName());
}
bool Read(KRecordReader& in, nyxDistance& value)
{
    const float length = in.Next<float>();
    value = nyxDistance(length, in.Next<KString>());
    return true;
}

void Write(KRecordWriter& out, const nyxDateTime& value) { out.Add(value.toString()); }
bool Read(KRecordReader& in, nyxDateTime& value) { return value.fromString(in.Next<KString>()); }

void Write(KRecordWriter& out, const nyxURI& value)
{
    out.Add(KString(value.GetNumberOfURIs()));
    for (const KString& uri : value.GetURIs())
        out.Add(uri);
}
/// The first text is the count, or a single file name: "2nd.tif" is one.
bool Read(KRecordReader& in, nyxURI& value)
{
    const KString first = in.Next<KString>();
    long long count = 0;
    const bool isCount = ParseNumber(first, count) == first.GetLen() && count >= 0 &&
                         count <= in.GetFile().FieldReadGetRemain();
    if (!isCount)
        value.SetByFileName(first);
    for (; isCount && count > 0; --count)
        value.AddURI(in.Next<KString>());
    return true;
}

template <class Item>
void Write(KRecordWriter& out, const KNyxValueList<Item>& value)
{
    using Stored = std::conditional_t<std::is_same_v<Item, double>, float, const Item&>;
    out.Add(unsigned(value.Size()));
    for (const Item& item : value)
        out.Add(Stored(item));
}
template <class Item>
bool Read(KRecordReader& in, KNyxValueList<Item>& value)
{
    using Stored = std::conditional_t<std::is_same_v<Item, double>, float, Item>;
    const unsigned count = in.Next<unsigned>();
    for (unsigned i = 0; i < count && in.GetFile().FieldReadGetRemain() > 0; ++i)
        value.Add(in.Next<Stored>());
    return true;
}

// Limits stand behind the value, in its own type.

template <class T>
concept KHasLimits = std::is_arithmetic_v<T> && !std::is_same_v<T, bool>;
/// Those of small floats are doubles.
template <class T>
using KLimit = std::conditional_t<std::is_same_v<T, nyxHalfFloat> || std::is_same_v<T, float>, double, T>;

/// Values of a user come with their limits. Those that can be animated always have some in files: twice the
/// value stands for none, and the end of the type's range for one that is missing.
template <class T>
void WriteLimits(KRecordWriter& out, const KNyxProperty& property)
{
    const bool isLimited = (property.HasMinLimit() && property.GetMinLimit() != -HUGE_VAL) ||
                           (property.HasMaxLimit() && property.GetMaxLimit() != HUGE_VAL);
    constexpr T kLowest = std::numeric_limits<T>::lowest(), kHighest = std::numeric_limits<T>::max();
    T limits[2] = {kLowest, kHighest};
    if (isLimited) {
        property.GetPropertyHandle().GetMin(&limits[0], GetValueType<T>());
        property.GetPropertyHandle().GetMax(&limits[1], GetValueType<T>());
        for (T& limit : limits) // a small float has an endless one where there was none
            limit = std::clamp(limit, kLowest, kHighest);
    } else if (property.GetFlag(eFlagAnimatable)) {
        limits[0] = limits[1] = property.Get<T>();
    } else {
        return;
    }
    out.Add(limits[0]);
    out.Add(limits[1]);
}

/// Other writers give every limit as a double.
template <class T>
void ReadLimits(KRecordReader& in, KNyxProperty& property)
{
    KNyx& file = in.GetFile();
    if (file.FieldReadGetRemain() < 2)
        return;
    const bool areDoubles = file.IsBinary() ? file.FieldReadGetType() == 'D' : sizeof(T) < sizeof(double);
    auto set = [&]<class Limit>(Limit min, Limit max) {
        if (min == max && property.GetFlag(eFlagAnimatable))
            return; // no limits
        KNyxPropertyHandle handle = property.GetPropertyHandle();
        // Not all whole numbers convert to each type, but real ones do.
        if (!handle.SetMin(&min, GetValueType<Limit>()) || !handle.SetMax(&max, GetValueType<Limit>()))
            property.SetLimits(double(min), double(max));
    };
    if (areDoubles) {
        const double min = in.Next<double>();
        set(min, in.Next<double>());
    } else {
        const T min = in.Next<T>();
        set(min, in.Next<T>());
    }
}

/// Whether the value of an enumeration, or of a list of such values, is that item.
template <class Value>
bool IsNamed(int item, const Value& value)
{
    if constexpr (std::is_convertible_v<Value, int>)
        return int(value) == item;
    else if constexpr (std::is_same_v<Value, KNyxValueList<int>>)
        return std::ranges::find(value, item) != value.end();
    return false;
}

/// The items of an enumeration, joined by "~".
void WriteItems(KRecordWriter& out, const KNyxProperty& property)
{
    KString items;
    for (int i = 0; i < property.GetEnumCount(); ++i) {
        if (i > 0)
            items += '~';
        const std::string_view item = property.GetEnumValue(i);
        if (item.find('~') != item.npos && property.GetNyxObject())
            WarnOfLoss(*property.GetNyxObject(), "files take \"~\" in an item of an enumeration for its end");
        items += KString(item);
    }
    out.Add(items);
}

/// Values count the items, so empty and repeated ones keep their places. An instance has those of its
/// original.
template <class Value>
void ReadItems(KRecordReader& in, KNyxProperty& property, const Value& value)
{
    const KString text = in.Next<KString>();
    std::vector<std::string_view> items;
    for (std::string_view rest = text.View(); !rest.empty();) {
        items.push_back(rest.substr(0, rest.find('~')));
        rest.remove_prefix(std::min(items.back().size() + 1, rest.size()));
    }
    // Behind the last "~" stands an empty item, or nothing: other programs end the text so.
    if (text.View().ends_with('~') && IsNamed(int(items.size()), value))
        items.push_back("");

    std::unordered_set<std::string_view> missing(items.begin(), items.end());
    for (int i = 0; i < property.GetEnumCount() && !missing.empty(); ++i)
        missing.erase(property.GetEnumValue(i));
    for (std::string_view item : items) {
        if (missing.contains(item))
            property.InsertEnumValue(property.GetEnumCount(), KString(item));
    }
}

bool HasItems(ENyxType type) { return type == eEnum || type == eIntegerList; }

/// Relative names that an instance inherits, or that an original elsewhere has, count from the place of that,
/// which readers may not have.
nyxURI GetSeenFromHere(const KRecordWriter& out, const KNyxProperty& property)
{
    nyxURI uri = property.Get<nyxURI>();
    const KNyxObject* object = property.GetNyxObject();
    if (object && (out.mIsOutside || KNyxXRefManager::GetHome(property) != object->GetDocument())) {
        const KNyxXRefManager& xrefs = object->GetNyxSdkManager()->GetXRefManager();
        for (size_t i = 0; i < uri.GetNumberOfURIs(); ++i) {
            if (KString path; xrefs.GetResolvedUrl(property, int(i), path))
                uri.SetURI(path, i);
        }
    }
    return uri;
}

void WriteValue(KRecordWriter& out, KNyxProperty& property, bool isUserDefined)
{
    const ENyxType type = property.GetPropertyHandle().GetType();
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_same_v<T, nyxURI>)
            Write(out, GetSeenFromHere(out, property));
        else
            Write(out, property.Get<T>());
        if (!isUserDefined)
            return;
        if (HasItems(type))
            WriteItems(out, property);
        else if constexpr (KHasLimits<KLimit<T>>)
            WriteLimits<KLimit<T>>(out, property);
    });
}

/// Whether setting the value would change nothing. Older files hold all values, most of them as in the class.
template <class T>
bool IsInherited(const KNyxProperty& property, const T& value, ENyxType type)
{
    if constexpr (std::is_trivially_destructible_v<T>) {
        const KNyxPropertyHandle& handle = property.GetPropertyHandle();
        const KNyxPropertyPage* holder = nullptr;
        const KNyxPropertyValue* current = handle.GetPage()->FindPropertyValue(handle.GetId(), &holder);
        return current && holder != handle.GetPage() && current->GetType() == type &&
               std::memcmp(current->GetData(), &value, sizeof value) == 0;
    }
    return false;
}

/// What a number is stored as: another type than its property's where a release of a plug-in has changed
/// that. Binary files tell how large it is, and the type in its record whether it has a sign.
ENyxType FindStoredType(const KNyx& file, ENyxType ownType, ENyxType toldType)
{
    auto getCode = [](ENyxType type) {
        return WithValueType(type, []<class T>(std::type_identity<T>) {
            if constexpr (std::is_same_v<T, nyxHalfFloat>)
                return KFieldType<float>::kCode;
            else if constexpr (std::is_same_v<T, bool>)
                return KFieldType<int>::kCode;
            else if constexpr (std::is_arithmetic_v<T>)
                return KFieldType<T>::kCode;
            return char(0);
        });
    };
    const char code = file.FieldReadGetType(), ownCode = getCode(ownType);
    if (!file.IsBinary() || !ownCode || code == ownCode)
        return ownType;
    for (ENyxType type : {eNumber, eFloat, toldType, eInteger, eLongLong, eShort, eByte}) {
        if (getCode(type) == code)
            return type;
    }
    return ownType;
}

void ReadValue(KRecordReader& in, KNyxProperty& property, ENyxType toldType, bool isUserDefined)
{
    const ENyxType ownType = property.GetPropertyHandle().GetType();
    const ENyxType type = FindStoredType(in.GetFile(), ownType, toldType);
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        T value{};
        const bool isGiven = Read(in, value);
        if (isUserDefined) {
            if (HasItems(type))
                ReadItems(in, property, value);
            else if constexpr (std::is_arithmetic_v<KLimit<T>>)
                ReadLimits<KLimit<T>>(in, property);
        }
        // An enumeration takes a value only when it has its item.
        if constexpr (!std::is_same_v<T, KNyxReferenceValue>) {
            // What was set over the value of a missing original stays, whatever that is.
            const bool mayInherit = !InheritsFromMissing(*property.GetNyxObject());
            if (isGiven && (in.Is(eVersion7) || !mayInherit || !IsInherited(property, value, type))) {
                if constexpr (std::is_integral_v<T>) {
                    if (type != ownType) { // not all whole numbers convert to each type, but real ones do
                        property.Set(double(value), mayInherit);
                        return;
                    }
                }
                property.Set(value, mayInherit);
            }
        }
    });
}

/// Creates a property under the one that the first parts of its name tell. The separators behind those are
/// part of its own name.
KNyxProperty CreateProperty(KNyxObject& object, const KString& name, const KNyxDataType& type)
{
    int patience = 10;
    for (size_t end = name.GetLen(); end > 0 && patience > 0; --patience) {
        end = name.View().rfind(*KNyxProperty::sHierarchicalSeparator, end - 1);
        if (end == std::string_view::npos)
            break;
        if (const KNyxProperty parent = object.FindPropertyHierarchical(name.Left(end)); parent.IsValid())
            return KNyxProperty::Create(parent, name.Mid(end + 1), type);
    }
    return KNyxProperty::Create(&object, name, type);
}

bool IsOwn(const KNyxPropertyPage& page, int id)
{
    const KNyxPropertyPage* holder = nullptr;
    page.GetPropertyEntry(id, &holder);
    return holder == &page;
}

/// The page of the object's class. Null when the object was made from another one, or is not the library's
/// own.
KNyxPropertyPage* FindClassPage(const KNyxObject& object)
{
    KNyxPropertyPage* basis = object.GetPropertyHandle().GetPage()->GetInstanceOf();
    return basis && !basis->GetDataPtr() && IsOfLibraryClass(object) ? basis : nullptr;
}

/// The id of the next property of which the pages of objects hold anything; -1 for none.
int GetNextBesidesClass(const KNyxPropertyPage& page, int id)
{
    unsigned next = unsigned(-1);
    for (const KNyxPropertyPage* own = &page; own->GetDataPtr(); own = own->GetInstanceOf())
        next = std::min(next, unsigned(own->GetNextWithOwnEntry(id)));
    return int(next);
}

const char* GetRecordName(ELayout layout) { return layout == eVersion7 ? "P" : "Property"; }

/// In the block of a model it marks the properties of the attribute.
constexpr char kAttributeLetter = 'N';

/// Reads the open block of properties into an object and, for a model, into its attribute.
class KBlockReader
{
public:
    /// Of a model without an attribute of its own, the attribute's records are passed over. The records that
    /// the block goes without may be null.
    KBlockReader(KRecordReader& in, KNyxObject& object, KNyxObject* attribute, bool hasTypeNames,
                 KPassedRecords* passed)
        : mIn(in), mObject(object), mAttribute(attribute), mHasTypeNames(hasTypeNames),
          mPassed(in.GetFile().FieldGetCount() == 1 ? passed : nullptr)
    {}

    void Read(bool takesAttributeRecords)
    {
        const char* recordName = GetRecordName(mIn.GetLayout());
        std::vector<int> unclear;
        for (int place = 0; auto record = mIn.Open(recordName); ++place) {
            if (!ReadHead())
                continue;
            const bool isOfAttribute = Has(kAttributeLetter) && !mIn.Is(eVersion7);
            if (isOfAttribute && mAttribute)
                mToldNames.emplace_back(mName);
            if (isOfAttribute && !takesAttributeRecords)
                continue;
            KNyxObject& owner = isOfAttribute && mAttribute ? *mAttribute : mObject;
            const KNyxProperty property = Find(owner);
            if (!property.IsValid() && mAttribute && !isOfAttribute && !Has('U') &&
                Find(*mAttribute).IsValid())
                unclear.push_back(place);
            else
                ReadInto(owner, property);
            if (mPassed && !isOfAttribute && !Has('U') && property.IsValid() &&
                !IsOwn(*property.GetPropertyHandle().GetPage(), property.GetPropertyHandle().GetId()))
                mPassed->Add(size_t(place));
        }
        if (!mAttribute)
            return;
        // Other programs put properties of the attribute among those of the node.
        std::ranges::sort(mToldNames);
        for (int place : unclear) {
            mIn.GetFile().FieldReadBegin(recordName, place);
            ReadHead();
            KNyxObject& owner = IsTold(mName) ? mObject : *mAttribute;
            ReadInto(owner, Find(owner));
            mIn.GetFile().FieldReadEnd();
        }
        if (takesAttributeRecords)
            HandOverValues();
    }

private:
    /// False for a record of an unknown type.
    bool ReadHead()
    {
        KNyx& file = mIn.GetFile();
        mName = file.FieldReadC();
        mType = &mIn.FindDataType(file.FieldReadC());
        if (const char* ownName = mHasTypeNames ? file.FieldReadC() : ""; *ownName) {
            // Two types may have that name.
            if (const KNyxDataType& own = FindNyxDataType(ownName, mType->GetType()); own.Valid())
                mType = &own;
            else if (*mType == DTAction) // which has no value, but goes for all that are not simply bool
                mType = &DTBool;
        }
        mLetters = file.FieldReadC();
        return mType->Valid();
    }

    bool Has(char letter) const { return std::ranges::find(mLetters, letter) != mLetters.end(); }
    bool IsTold(std::string_view name) const
    {
        return std::ranges::binary_search(mToldNames, name, std::less<>());
    }

    /// Records mostly stand in the order of the properties.
    KNyxProperty Find(KNyxObject& owner)
    {
        KNyxPropertyPage* page = owner.GetPropertyHandle().GetPage();
        const int next = page->GetMinimumPropertyId(&owner == mLastOwner ? mLastId : 0, false);
        const bool isNext =
            next != -1 && std::strcmp(mName, page->GetName(next)) == 0 && page->GetParent(next) == 0;
        const KNyxProperty property =
            isNext ? KNyxProperty(KNyxPropertyHandle(page, next)) : owner.FindPropertyHierarchical(mName);
        if (isNext || property.IsValid()) {
            mLastOwner = &owner;
            mLastId = property.GetPropertyHandle().GetId();
        }
        return property;
    }

    void ReadInto(KNyxObject& owner, KNyxProperty property)
    {
        if (!property.IsValid())
            property = CreateProperty(owner, mName, *mType);
        if (!property.IsValid())
            return;
        const eNyxPropertyFlags flags = property.GetPropertyHandle().GetFlags();
        for (auto [flag, letter] : kFlagLetters) {
            if (const bool isSet = Has(letter); bool(flags & flag) != isSet)
                property.ModifyFlag(flag, isSet);
        }
        // A reference has no value in the file; the property may have one, such as a colour under a picture.
        if (mType->GetType() != eUndefined && mType->GetType() != eReference && *mType != DTAction)
            ReadValue(mIn, property, mType->GetType(), Has('U'));
    }

    /// What the node was given also holds for a property of that name that the attribute has no record for.
    void HandOverValues()
    {
        KNyxPropertyPage* page = mObject.GetPropertyHandle().GetPage();
        for (int id = page->GetNextWithOwnValue(0); id != -1; id = page->GetNextWithOwnValue(id)) {
            const KNyxProperty given = KNyxPropertyHandle(page, id);
            KNyxProperty same = mAttribute->FindProperty(given.GetName());
            if (same.IsValid() && same.GetPropertyDataType() == given.GetPropertyDataType() &&
                !given.GetFlag(eFlagUserDefined) && !IsTold(given.GetName()))
                same.CopyValue(given);
        }
    }

    KRecordReader& mIn;
    KNyxObject& mObject;
    KNyxObject* mAttribute;
    bool mHasTypeNames;
    KPassedRecords* mPassed;
    std::vector<std::string> mToldNames; // of the attribute's records
    const KNyxObject* mLastOwner = nullptr;
    int mLastId = 0;

    // Of the open record; the texts live as long as the block
    const char* mName = "";
    const KNyxDataType* mType = nullptr;
    std::string_view mLetters;
};

/// What can be left out of the block of an object that has nothing yet but what its class gives. Null for
/// others.
KPassedRecords* FindPassedRecords(KRecordReader& in, const KNyxObject& object)
{
    const KNyxPropertyPage* classPage = in.GetFile().IsBinary() ? FindClassPage(object) : nullptr;
    if (!classPage || object.GetPropertyHandle().GetPage()->GetNextWithOwnEntry(0) != -1)
        return nullptr;
    KPassedRecords& passed = in.mPassedRecords[classPage];
    passed.BeginBlock();
    return &passed;
}

void ReadBlock(KRecordReader& in, KNyxObject& object, KNyxObject* attribute, bool takesAttributeRecords)
{
    const bool isNewBlock = in.Is(eVersion7) || in.GetFile().FieldGetInstanceCount("Properties70") > 0;
    const char* name = isNewBlock ? "Properties70" : "Properties60";
    while (auto record = in.Open(name)) {
        KPassedRecords* passed = isNewBlock ? nullptr : FindPassedRecords(in, object);
        if (KNyxImpl::Of(in.GetFile()).BeginBlock(passed)) {
            const KRecordScope block(in.GetFile(), true, KRecordScope::eBlock);
            return KBlockReader(in, object, attribute, isNewBlock, passed).Read(takesAttributeRecords);
        }
        in.CheckFile(name);
    }
}

/// The properties that a reader begins the object with: those of its original or of its class. Null when the
/// file tells neither.
KNyxPropertyPage* FindBasis(KRecordWriter& out, const KNyxObject& object)
{
    if (const KNyxObject* original = out.GetOriginal(object))
        return original->GetPropertyHandle().GetPage();
    // New markers don't have the colour of their class. Only version 7 lets them see to that themselves.
    if (!out.Is(eVersion7) && object.Is(KNyxMarker::ClassId))
        return nullptr;
    KNyxPropertyPage* page = out.HasTemplate(object) ? object.GetPropertyHandle().GetPage() : nullptr;
    while (page && page->GetDataPtr())
        page = page->GetInstanceOf();
    return page;
}

/// Whether a record of the property would tell nothing new.
bool IsAsInBasis(KNyxPropertyPage& page, KNyxPropertyPage& basis, int id)
{
    const KNyxPropertyEntry* inherited = basis.GetPropertyEntry(id);
    if (page.GetPropertyEntry(id) == inherited)
        return true;
    const unsigned changedFlags = page.GetFlags(id) ^ basis.GetFlags(id);
    auto isChanged = [&](const KFlagLetter& saved) { return changedFlags & saved.flag; };
    if (!inherited || changedFlags & eFlagNotSaved || std::ranges::any_of(kFlagLetters, isChanged))
        return false;
    if (page.FindPropertyValue(id) == basis.FindPropertyValue(id))
        return true;
    // A value that was set over that of the class, or over one that is missing, is written even when it is
    // the same.
    return basis.GetDataPtr() && !InheritsFromMissing(*static_cast<const KNyxObject*>(page.GetDataPtr())) &&
           KNyxProperty(KNyxPropertyHandle(&page, id)).CompareValue(KNyxPropertyHandle(&basis, id));
}

/// Whether the object has a property of that name, below the same compound.
bool HasSame(const KNyxObject& object, KNyxPropertyPage& page, int id)
{
    if (page.GetParent(id) == 0)
        return object.FindProperty(page.GetName(id)).IsValid();
    return object.FindPropertyHierarchical(KNyxProperty(KNyxPropertyHandle(&page, id)).GetHierarchicalName())
        .IsValid();
}

/// Whether a host has given it to a node, and readers would take it for one of the attribute: its "Color",
/// say. They make a null where there is none.
bool LooksLikeOneOfAttribute(const KNyxProperty& property)
{
    const auto* node = KNyxCast<KNyxNode>(property.GetNyxObject());
    KNyxPropertyPage* page = property.GetPropertyHandle().GetPage();
    const int id = property.GetPropertyHandle().GetId();
    if (!node || !page->GetInstanceOf() || page->GetInstanceOf()->GetPropertyEntry(id))
        return false;
    if (const KNyxNodeAttribute* attribute = node->GetNodeAttribute())
        return HasSame(*attribute, *page, id);
    constexpr std::string_view kOfNull[] = {KNyxNull::sColor, KNyxNull::sSize, KNyxNull::sLook};
    return std::ranges::find(kOfNull, property.GetName()) != std::end(kOfNull);
}

bool IsUnknownTo(const KExportTarget& target, const KNyxProperty& property)
{
    return target.leftOutTypes >> property.GetPropertyHandle().GetType() & 1 ||
           (target.leavesOutCompounds &&
            KString::ViewOf(property.GetPropertyDataType().GetName()) == "Compound");
}

/// Whether the object has the property, with this value, from its class or from the object that it was made
/// from.
bool IsInherited(const KNyxProperty& property)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    KNyxPropertyPage* basis = property.GetNyxObject()->GetPropertyHandle().GetPage()->GetInstanceOf();
    return basis && basis->GetPropertyEntry(handle.GetId()) &&
           (handle.GetType() == eUndefined ||
            property.CompareValue(KNyxPropertyHandle(basis, handle.GetId())));
}

/// Calls the function for each property that needs a record, as the page has it: the object's own, or one with
/// values for the file. An attribute also needs one where the node that it stands in has a property of the
/// same name, which would be taken for its own.
template <class Function>
void ForEachToWrite(KRecordWriter& out, KNyxObject& object, KNyxPropertyPage& page, const KNyxObject* model,
                    Function function)
{
    KNyxPropertyPage* basis = FindBasis(out, object);
    const bool isLimited = out.mTarget.leftOutTypes && out.GetScene() && LiesIn(object, out.GetDocument());
    // A new instance of a node has no default attribute, whatever its original has.
    const auto* node = basis && basis->GetDataPtr() ? KNyxCast<KNyxNode>(&object) : nullptr;
    const int notInherited = node && node->DefaultAttributeIndex.Get() != -1
                                 ? node->DefaultAttributeIndex.GetPropertyHandle().GetId()
                                 : -1;
    const bool isOfClass = basis && basis == FindClassPage(object) && !model;
    for (int id = 0;
         (id = isOfClass ? GetNextBesidesClass(page, id) : page.GetMinimumPropertyId(id, false)) != -1;) {
        const bool isKnown = basis && id != notInherited && IsAsInBasis(page, *basis, id) &&
                             !(model && HasSame(*model, page, id));
        if (isKnown || page.GetFlags(id) & eFlagNotSaved)
            continue;
        if (const KNyxProperty property = KNyxPropertyHandle(&page, id);
            !isLimited || !IsUnknownTo(out.mTarget, property))
            function(property);
        else if (property.GetFlag(eFlagUserDefined) || !IsInherited(property))
            out.WarnOnce(object, "the chosen version does not have all types of its properties");
    }
}

/// Those of version 7 also tell the name of each data type.
bool HasNewBlocks(const KRecordWriter& out) { return out.Is(eVersion7) || out.mTarget.hasTemplates; }

/// Those of a class are worked out once.
const KPropertyTexts& GetTexts(KRecordWriter& out, const KNyxProperty& property, KPropertyTexts& room)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    const KNyxPropertyPage* holder = nullptr;
    const KNyxPropertyInfo* info = handle.GetPage()->FindPropertyInfo(handle.GetId(), &holder);
    if (const auto known = out.mClassTexts.find(info); known != out.mClassTexts.end())
        return known->second;
    const KNyxDataType type = property.GetPropertyDataType();
    room = {property.GetHierarchicalName(), type.GetName(), NyxDataTypeToFormatPropertyType(type),
            type.GetName()};
    if (type.GetType() == eBool && type != DTAction)
        room.formatName = "bool"; // an "Action" would lose its value
    // Programs without a host's own type read its values as those of the format's type. Where a record has
    // room for one name, the host looks for its type there.
    const bool isFound = FindStoredDataType(room.typeName) == type;
    if (!isFound || (HasNewBlocks(out) && !IsBuiltInDataType(type)))
        room.animatedName = room.formatName;
    // Told by its values alone, a "Vector3D" or a user's "Rotation" would be a colour next time.
    const bool isOther = property.GetFlag(eFlagUserDefined) && IsBuiltInDataType(type) &&
                         FindStoredDataType(room.formatName) != type;
    if (!HasNewBlocks(out) && isFound && (isOther || FormatPropertyTypeToNyxDataType(room.typeName).Valid()))
        room.formatName = room.typeName;
    if (holder && !holder->GetDataPtr())
        out.mClassTexts[info] = room;
    return room;
}

/// The first object of a class has them made.
const KClassRecords& GetClassRecords(KRecordWriter& out, KNyxPropertyPage& page, EPropertyOwner owner)
{
    const auto [found, isNew] = out.mClassRecords.try_emplace({&page, owner == eOfAttribute});
    KClassRecords& records = found->second;
    if (!isNew)
        return records;
    for (int id = 0; (id = page.GetMinimumPropertyId(id, false)) != -1;) {
        const KNyxProperty property = KNyxPropertyHandle(&page, id);
        if (property.GetFlag(eFlagUserDefined) || property.GetPropertyHandle().GetType() == eBlob) {
            records = {}; // these have more than values
            return records;
        }
        records.places.resize(size_t(id) + 1, records.bytes.size());
        records.bytes +=
            KNyxImpl::Of(out.GetFile()).mRecords.MakeRecord([&] { WriteProperty(out, property, owner); });
    }
    records.places.push_back(records.bytes.size());
    return records;
}

/// Writes all properties of an object of which most are as in its class. False when that needs another way.
bool WriteWithClassRecords(KRecordWriter& out, const KNyxObject& object, KNyxPropertyPage& page,
                           EPropertyOwner owner)
{
    KNyxPropertyPage* classPage = FindClassPage(object);
    if (!classPage || out.Is(eVersion7) || out.mTarget.hasTemplates || out.mTarget.leftOutTypes ||
        !out.GetFile().IsBinary() || out.HasRenamed(page))
        return false;
    const KClassRecords& records = GetClassRecords(out, *classPage, owner);
    if (records.places.empty())
        return false;
    auto find = [&](int id) { return records.places[std::min(size_t(id), records.places.size() - 1)]; };
    for (int id = 0, next = 0; id != -1; id = next) {
        if (id != 0)
            WriteProperty(out, KNyxPropertyHandle(&page, id), owner);
        next = GetNextBesidesClass(page, id);
        const size_t begin = find(id + 1), end = find(next);
        KNyxImpl::Of(out.GetFile()).mRecords.PutRecords({&records.bytes[begin], end - begin});
    }
    return true;
}

/// As the page has them: the object's own, or one with values for the file.
void WriteBlock(KRecordWriter& out, KNyxObject& object, KNyxPropertyPage& page, KNyxObject* attribute)
{
    std::optional<KRecordScope> block;
    auto openBlock = [&] {
        out.GetFile().FieldWriteBegin(GetPropertyBlockName(out));
        out.GetFile().FieldWriteBlockBegin();
        block.emplace(out.GetFile(), false, KRecordScope::eRecordWithBlock);
    };
    if (!out.Is(eVersion7)) // which leaves an empty one out
        openBlock();
    if (!WriteWithClassRecords(out, object, page, eOfObject))
        ForEachToWrite(out, object, page, nullptr, [&](const KNyxProperty& property) {
            if (!block)
                openBlock();
            WriteProperty(out, property);
        });
    if (!attribute)
        return;
    KNyxPropertyPage& attributePage = *attribute->GetPropertyHandle().GetPage();
    if (!WriteWithClassRecords(out, *attribute, attributePage, eOfAttribute))
        ForEachToWrite(out, *attribute, attributePage, &object,
                       [&](const KNyxProperty& property) { WriteProperty(out, property, eOfAttribute); });
}

// Version 5 has a record of each property's name with the bare value, if that is not animatable.

constexpr int kBareValuesVersion = 100;

bool HasBareValue(ENyxType type)
{
    constexpr ENyxType kTypes[] = {eBool,   eInteger, eFloat,   eNumber, eVector,  eVector4,
                                   eMatrix, eEnum,    eKString, eTime,   eDistance};
    return std::ranges::find(kTypes, type) != std::end(kTypes);
}

/// Those of the object, then those of the attribute of a node, that can have a record of their name.
template <class Function>
void ForEachBareValue(KNyxObject& object, KNyxObject* attribute, Function function)
{
    for (KNyxObject* owner : {&object, attribute}) {
        for (KNyxProperty property = owner ? owner->GetFirstProperty() : KNyxProperty(); property.IsValid();
             property = owner->GetNextProperty(property)) {
            const std::string_view name = property.GetName();
            if (!property.GetFlag(eFlagAnimatable) && name.size() - 1 < UCHAR_MAX &&
                name.find_first_of("\"\r\n") == name.npos)
                function(property, property.GetPropertyHandle().GetType());
        }
    }
}

void WriteBareValues(KRecordWriter& out, KNyxObject& object, KNyxObject* attribute)
{
    auto block = out.OpenBlock("Properties");
    out.Put("Version", kBareValuesVersion);
    ForEachBareValue(object, attribute, [&](const KNyxProperty& property, ENyxType type) {
        out.GetFile().FieldWriteBegin(property.GetName());
        if (HasBareValue(type))
            WithValueType(type, [&]<class T>(std::type_identity<T>) { Write(out, property.Get<T>()); });
        out.GetFile().FieldWriteEnd();
    });
}

} // namespace

const KNyxDataType& FindStoredDataType(const char* name)
{
    const KNyxDataType& type = FindNyxDataType(name);
    if (!type.Valid())
        return FormatPropertyTypeToNyxDataType(name);
    // Two types have that name. It stands alone only with numbers.
    return type == DTLayerElementVisibility ? DTVisibility : type;
}

bool IsOfLibraryClass(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetClassId(); // the one that its defaults come from
    return classId.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eLibrary &&
           classId == object.GetRuntimeClassId();
}

const char* GetPropertyBlockName(const KRecordWriter& out)
{
    return HasNewBlocks(out) ? "Properties70" : "Properties60";
}

void WriteProperties(KRecordWriter& out, KNyxObject& object, KNyxObject* attribute)
{
    if (&object == out.mInside.attribute)
        return;
    if (out.Is(kVersion5)) {
        if (object.Is(KNyxNode::ClassId))
            WriteBareValues(out, object, attribute);
        return;
    }
    WriteBlock(out, object, *object.GetPropertyHandle().GetPage(), attribute);
}

void WriteProperties(KRecordWriter& out, KNyxObject& object, const KFileValues& values)
{
    if (!out.Is(kVersion5))
        WriteBlock(out, object, values.GetPage(), nullptr);
}

void WriteProperty(KRecordWriter& out, KNyxProperty property, EPropertyOwner owner)
{
    eNyxPropertyFlags flags = property.GetPropertyHandle().GetFlags();
    if (!property.IsValid() || flags & eFlagNotSaved)
        return;
    if (owner == eOfObject && !out.Is(eVersion7) && LooksLikeOneOfAttribute(property))
        flags = flags | eFlagUserDefined; // which the attribute's are not
    KPropertyTexts room;
    const KPropertyTexts& texts = GetTexts(out, property, room);
    const char* formatName = flags & eFlagAnimatable ? texts.animatedName : texts.formatName;
    std::string letters;
    for (auto [flag, letter] : kFlagLetters) {
        const bool isMeant = flag != eFlagAnimated || flags & eFlagAnimatable;
        if (flags & flag && isMeant)
            letters += letter;
    }
    if (owner == eOfAttribute)
        letters += kAttributeLetter;

    for (const KString& name : out.GetNames(property, texts.name)) {
        out.GetFile().FieldWriteBegin(GetRecordName(out.GetLayout()));
        out.Add(name);
        out.Add(formatName);
        if (HasNewBlocks(out))
            out.Add(EqualNoCase(texts.typeName, formatName) ? "" : texts.typeName);
        out.Add(letters.c_str());
        WriteValue(out, property, flags & eFlagUserDefined);
        out.GetFile().FieldWriteEnd();
    }
}

void WriteObjectFlags(KRecordWriter& out, const KNyxObject& object)
{
    if (&object == out.mInside.attribute || out.Is(kVersion5))
        return;
    const unsigned flags = object.GetObjectFlags() & kSavedObjectFlags;
    // An object without flags must not take those of the one that it was made from.
    const KNyxObject* original = object.GetReferenceTo();
    if (flags || (original && original->GetObjectFlags() & kSavedObjectFlags))
        out.Put("ObjectFlags", int(flags));
}

void ReadProperties(KRecordReader& in, KNyxObject& object)
{
    if (in.Is(kVersion5)) {
        if (in.Is(eLater5) && &object != in.mInside.attribute)
            ReadBareValues(in, object, nullptr);
    } else if (&object == in.mInside.attribute)
        ReadBlock(in, *in.mInside.node, &object, true);
    else
        ReadBlock(in, object, nullptr, true);
}

void ReadNodeProperties(KRecordReader& in, KNyxNode& node, KNyxObject* sharedAttribute)
{
    ReadBlock(in, node, sharedAttribute, false);
}

bool ReadBareValues(KRecordReader& in, KNyxObject& object, KNyxObject* attribute)
{
    auto block = in.OpenBlock("Properties");
    if (!block || in.GetFile().FieldReadI("Version") < kBareValuesVersion)
        return false;
    ForEachBareValue(object, attribute, [&](KNyxProperty& property, ENyxType type) {
        if (auto record = in.Open(property.GetName()); record && HasBareValue(type))
            ReadValue(in, property, type, property.GetFlag(eFlagUserDefined));
    });
    return true;
}

void ReadObjectFlags(KRecordReader& in, KNyxObject& object)
{
    unsigned flags = 0;
    if (&object != in.mInside.attribute && in.Get("ObjectFlags", flags))
        object.SetObjectFlags((object.GetObjectFlags() & ~kSavedObjectFlags) | flags);
}

} // namespace nyxsdk_cm_infra
