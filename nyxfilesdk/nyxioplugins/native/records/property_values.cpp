#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

// The value of one property: WriteValue adds it to the open record, and ReadValue takes it from there.

namespace nyxsdk_cm_infra
{
namespace
{

// Write and Read for each type. Read is false when the property is to keep the value that it has.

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
/// The type of the limits. Small floats have doubles.
template <class T>
using KLimit = std::conditional_t<std::is_same_v<T, nyxHalfFloat> || std::is_same_v<T, float>, double, T>;

/// An animatable property always has two limits in files: both are its value if it has no limits, and a limit
/// that is missing is the end of the type's range.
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
        for (T& limit : limits) // a missing limit of a small float is infinite here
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
        // Some whole numbers don't convert to the property's type, but doubles always do.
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

/// Whether the value of an enumeration is the item or, for a list of such values, contains it.
template <class Value>
bool HasItem(int item, const Value& value)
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

/// The value is an index, so empty and repeated items keep their places. An instance already has the items.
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
    if (text.View().ends_with('~') && HasItem(int(items.size()), value))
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

/// The file names in the property, resolved if they are relative to the file of another document, which
/// readers may not have: an instance inherits such names from its original.
nyxURI GetNamesForFile(const KRecordWriter& out, const KNyxProperty& property)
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

/// Whether the property already inherits this value from its class or its original. Older files hold all
/// values, and most of them are inherited.
template <class T>
bool InheritsValue(const KNyxProperty& property, const T& value, ENyxType type)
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

/// The type of the next number. It differs from the property's if a plug-in has changed that since the file
/// was written. Binary files tell the size of the number, and the record's type tells whether it has a sign.
ENyxType FindStoredType(const KNyx& file, ENyxType ownType, ENyxType recordType)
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
    for (ENyxType type : {eNumber, eFloat, recordType, eInteger, eLongLong, eShort, eByte}) {
        if (getCode(type) == code)
            return type;
    }
    return ownType;
}

} // namespace

const KNyxDataType& FindStoredDataType(const char* name)
{
    const KNyxDataType& type = FindNyxDataType(name);
    if (!type.Valid())
        return FormatPropertyTypeToNyxDataType(name);
    // Two types have this name. Without a further name, the record means the one for numbers.
    return type == DTLayerElementVisibility ? DTVisibility : type;
}

void WriteValue(KRecordWriter& out, const KNyxProperty& property, bool isUserDefined)
{
    const ENyxType type = property.GetPropertyHandle().GetType();
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_same_v<T, nyxURI>)
            Write(out, GetNamesForFile(out, property));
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

void ReadValue(KRecordReader& in, KNyxProperty& property, ENyxType recordType, bool isUserDefined)
{
    const ENyxType ownType = property.GetPropertyHandle().GetType();
    const ENyxType type = FindStoredType(in.GetFile(), ownType, recordType);
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        T value{};
        const bool isGiven = Read(in, value);
        if (isUserDefined) { // first, since an enumeration takes a value only when it has its item
            if (HasItems(type))
                ReadItems(in, property, value);
            else if constexpr (std::is_arithmetic_v<KLimit<T>>)
                ReadLimits<KLimit<T>>(in, property);
        }
        if constexpr (!std::is_same_v<T, KNyxReferenceValue>) {
            // Over a missing original, whose value isn't known, any value is the property's own.
            const bool mayInherit = !InheritsFromMissing(*property.GetNyxObject());
            if (isGiven && (in.Is(eVersion7) || !mayInherit || !InheritsValue(property, value, type))) {
                if constexpr (std::is_integral_v<T>) {
                    if (type != ownType) { // which not all whole numbers convert to, but doubles do
                        property.Set(double(value), mayInherit);
                        return;
                    }
                }
                property.Set(value, mayInherit);
            }
        }
    });
}

} // namespace nyxsdk_cm_infra
