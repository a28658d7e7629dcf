#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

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
concept KHasLimits = std::is_arithmetic_v<T> && !std::is_same_v<T, bool> && !std::is_same_v<T, float>;

/// Animated values of a host's own always come with limits. Limits are only kept, never enforced.
void EnsureLimits(KNyxProperty& property)
{
    const bool isLimited = (property.HasMinLimit() && property.GetMinLimit() != -HUGE_VAL) ||
                           (property.HasMaxLimit() && property.GetMaxLimit() != HUGE_VAL);
    if (!isLimited)
        property.SetLimits(property.Get<double>(), property.Get<double>());
}

template <class T>
void WriteLimits(KRecordWriter& out, KNyxProperty& property)
{
    EnsureLimits(property);
    T limits[2] = {std::numeric_limits<T>::lowest(),
                   std::numeric_limits<T>::max()}; // for one that is missing
    property.GetPropertyHandle().GetMin(&limits[0], GetValueType<T>());
    property.GetPropertyHandle().GetMax(&limits[1], GetValueType<T>());
    out.Add(limits[0]);
    out.Add(limits[1]);
}

/// Other writers give every limit as a double, also for types that have none here.
template <class T>
void ReadLimits(KRecordReader& in, KNyxProperty& property)
{
    KNyx& file = in.GetFile();
    if (file.FieldReadGetRemain() < 2)
        return;
    const bool areDoubles = file.IsBinary() ? file.FieldReadGetType() == 'D' : sizeof(T) < sizeof(double);
    if (areDoubles) {
        property.SetMinLimit(in.Next<double>());
        property.SetMaxLimit(in.Next<double>());
        return;
    }
    const T limits[2] = {in.Next<T>(), in.Next<T>()};
    KNyxPropertyHandle handle = property.GetPropertyHandle();
    handle.SetMin(&limits[0], GetValueType<T>());
    handle.SetMax(&limits[1], GetValueType<T>());
}

/// The items of an enumeration, joined by "~".
void WriteItems(KRecordWriter& out, const KNyxProperty& property)
{
    KString items;
    for (int i = 0; i < property.GetEnumCount(); ++i) {
        if (i > 0)
            items += '~';
        items += property.GetEnumValue(i);
    }
    out.Add(items);
}

/// Values count the items, so empty and repeated ones keep their places. An instance has those of its
/// original.
void ReadItems(KRecordReader& in, KNyxProperty& property)
{
    std::unordered_set<KString> known;
    for (int i = 0; i < property.GetEnumCount(); ++i)
        known.insert(property.GetEnumValue(i));
    const KString items = in.Next<KString>();
    for (std::string_view rest = items.View(); !rest.empty();) {
        const KString item(rest.substr(0, rest.find('~')));
        rest.remove_prefix(std::min(item.GetLen() + 1, rest.size()));
        if (!known.contains(item))
            property.InsertEnumValue(property.GetEnumCount(), item);
    }
}

bool HasItems(ENyxType type) { return type == eEnum || type == eIntegerList; }

void WriteValue(KRecordWriter& out, KNyxProperty& property)
{
    const ENyxType type = property.GetPropertyHandle().GetType();
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        Write(out, property.Get<T>());
        if (!property.GetFlag(eFlagUserDefined))
            return;
        // A half float's limits are doubles.
        using Limit = std::conditional_t<std::is_same_v<T, nyxHalfFloat>, double, T>;
        if (HasItems(type))
            WriteItems(out, property);
        else if constexpr (KHasLimits<Limit>) {
            if (property.GetFlag(eFlagAnimatable))
                WriteLimits<Limit>(out, property);
        }
    });
}

void ReadValue(KRecordReader& in, KNyxProperty& property)
{
    const ENyxType type = property.GetPropertyHandle().GetType();
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        T value{};
        const bool isGiven = Read(in, value);
        using Limit = std::conditional_t<std::is_same_v<T, nyxHalfFloat>, double, T>;
        if (property.GetFlag(eFlagUserDefined)) {
            if (HasItems(type))
                ReadItems(in, property);
            else if constexpr (std::is_arithmetic_v<Limit>)
                ReadLimits<Limit>(in, property);
        }
        // An enumeration takes a value only when it has its item.
        if constexpr (!std::is_same_v<T, KNyxReferenceValue>) {
            if (isGiven)
                property.Set(value);
        }
    });
}

/// The type's own name, or the one that the format has for such values.
const KNyxDataType& FindDataType(const KString& name, const KString& formatName)
{
    const KNyxDataType& type = KNyxSdkManager::GetNyxDataTypeFromName(name.IsEmpty() ? formatName : name);
    return type.Valid() ? type : FormatPropertyTypeToNyxDataType(formatName);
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

void ReadProperty(KRecordReader& in, KNyxObject& object, bool hasTypeName)
{
    const KString name = in.Next<KString>();
    const KString formatName = in.Next<KString>();
    const KString typeName = hasTypeName ? in.Next<KString>() : KString();
    const KString letters = in.Next<KString>();
    const KNyxDataType& type = FindDataType(typeName, formatName);
    if (!type.Valid())
        return;
    KNyxProperty property = object.FindPropertyHierarchical(name);
    if (!property.IsValid())
        property = CreateProperty(object, name, type);
    if (!property.IsValid())
        return;

    for (auto [flag, letter] : kFlagLetters) {
        const bool isSet = letters.Find(letter) >= 0;
        if (property.GetFlag(flag) != isSet)
            property.ModifyFlag(flag, isSet);
    }
    if (type.GetType() != eUndefined && type != DTAction)
        ReadValue(in, property);
}

/// The properties that a reader begins the object with: those of its original or of its class. Null when the
/// file tells neither.
KNyxPropertyPage* FindBasis(KRecordWriter& out, const KNyxObject& object)
{
    if (const KNyxObject* original = out.GetOriginal(object))
        return original->GetPropertyHandle().GetPage();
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
    // A value that was set over that of the class is written even when it is the same.
    return basis.GetDataPtr() &&
           KNyxProperty(KNyxPropertyHandle(&page, id)).CompareValue(KNyxPropertyHandle(&basis, id));
}

/// Calls the function for each property that needs a record.
template <class Function>
void ForEachToWrite(KRecordWriter& out, KNyxObject& object, Function function)
{
    KNyxPropertyPage& page = *object.GetPropertyHandle().GetPage();
    KNyxPropertyPage* basis = FindBasis(out, object);
    for (int id = 0; (id = page.GetMinimumPropertyId(id, false)) != -1;) {
        if (!(basis && IsAsInBasis(page, *basis, id)) && !(page.GetFlags(id) & eFlagNotSaved))
            function(KNyxPropertyHandle(&page, id));
    }
}

/// Those of version 7 also tell the name of each data type.
bool HasNewBlocks(const KRecordWriter& out) { return out.Is(eVersion7) || out.mTarget.hasTemplates; }

const char* GetRecordName(ELayout layout) { return layout == eVersion7 ? "P" : "Property"; }

} // namespace

const char* GetPropertyBlockName(const KRecordWriter& out)
{
    return HasNewBlocks(out) ? "Properties70" : "Properties60";
}

void WriteProperties(KRecordWriter& out, KNyxObject& object)
{
    std::optional<KRecordScope> block;
    auto openBlock = [&] {
        out.GetFile().FieldWriteBegin(GetPropertyBlockName(out));
        out.GetFile().FieldWriteBlockBegin();
        block.emplace(out.GetFile(), false, KRecordScope::eRecordWithBlock);
    };
    if (!out.Is(eVersion7)) // which leaves an empty one out
        openBlock();
    ForEachToWrite(out, object, [&](const KNyxProperty& property) {
        if (!block)
            openBlock();
        WriteProperty(out, property);
    });
}

void WriteProperty(KRecordWriter& out, KNyxProperty property)
{
    const eNyxPropertyFlags flags = property.GetPropertyHandle().GetFlags();
    if (!property.IsValid() || flags & eFlagNotSaved)
        return;
    const KNyxDataType type = property.GetPropertyDataType();
    const char* ownName = type.GetName();
    const char* formatName = flags & eFlagAnimatable ? ownName : NyxDataTypeToFormatPropertyType(type);
    KString letters;
    for (auto [flag, letter] : kFlagLetters) {
        const bool isMeant = flag != eFlagAnimated || flags & eFlagAnimatable;
        if (flags & flag && isMeant)
            letters += letter;
    }

    out.GetFile().FieldWriteBegin(GetRecordName(out.GetLayout()));
    out.Add(out.GetName(property));
    out.Add(formatName);
    if (HasNewBlocks(out))
        out.Add(EqualNoCase(ownName, formatName) ? "" : ownName);
    out.Add(letters);
    WriteValue(out, property);
    out.GetFile().FieldWriteEnd();
}

void WriteObjectFlags(KRecordWriter& out, const KNyxObject& object)
{
    const unsigned flags = object.GetObjectFlags() & kSavedObjectFlags;
    // An object without flags must not take those of the one that it was made from.
    const KNyxObject* original = object.GetReferenceTo();
    if (flags || (original && original->GetObjectFlags() & kSavedObjectFlags))
        out.Put("ObjectFlags", int(flags));
}

void ReadProperties(KRecordReader& in, KNyxObject& object)
{
    const bool isNewBlock = in.Is(eVersion7) || in.GetFile().FieldGetInstanceCount("Properties70") > 0;
    if (auto block = in.OpenBlock(isNewBlock ? "Properties70" : "Properties60")) {
        while (auto record = in.Open(GetRecordName(in.GetLayout())))
            ReadProperty(in, object, isNewBlock);
    }
}

void ReadObjectFlags(KRecordReader& in, KNyxObject& object)
{
    unsigned flags = 0;
    if (in.Get("ObjectFlags", flags))
        object.SetObjectFlags((object.GetObjectFlags() & ~kSavedObjectFlags) | flags);
}

} // namespace nyxsdk_cm_infra
