#include "nyxfilesdk/objects/values/value_convert.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

namespace nyxsdk_cm_infra
{
namespace
{

using Matrix = nyxVectorTemplate4<nyxVectorTemplate4<double>>;

constexpr uint32_t Set(std::same_as<ENyxType> auto... types) { return ((1u << types) | ...); }

constexpr uint32_t kText = Set(eKString);
constexpr uint32_t kData = Set(eKString, eBlob);
constexpr uint32_t kReals = Set(eHalfFloat, eFloat, eNumber, eVector2, eVector);
constexpr uint32_t kInts = Set(eUInteger, eInteger, eEnum, eLongLong, eULongLong, eBool);
constexpr uint32_t kShorts = Set(eShort, eUShort);
constexpr uint32_t kAllInts = Set(eByte, eUByte) | kShorts | kInts;

/// What a value of each type converts to.
// clang-format off
constexpr uint32_t kConversions[] = {
    /* eUndefined   */ 0,
    /* eByte        */ kAllInts | kReals | kData,
    /* eUByte       */ kAllInts | kReals | kData,
    /* eShort       */ kShorts | kInts | kReals | kData,
    /* eUShort      */ Set(eUShort) | kInts | kReals | kData,
    /* eUInteger    */ kInts | kReals | kData,
    /* eLongLong    */ kInts | (kReals & ~Set(eFloat)) | kData,
    /* eULongLong   */ kInts | (kReals & ~Set(eFloat)) | kData,
    /* eHalfFloat   */ kReals | kData,
    /* eBool        */ kAllInts | kReals | kData,
    /* eInteger     */ kAllInts | kReals | kData,
    /* eFloat       */ kAllInts | kReals | kData,
    /* eNumber      */ kAllInts | kReals | kData,
    /* eVector2     */ Set(eNumber, eVector2) | kData,
    /* eVector      */ Set(eNumber, eVector, eVector4) | kData,
    /* eVector4     */ Set(eNumber, eVector, eVector4) | kData,
    /* eMatrix      */ Set(eNumber, eMatrix) | kData,
    /* eEnum        */ kAllInts | kReals | kData,
    /* eKString     */ kAllInts | Set(eNumber, eDateTime, eBaseURI, eStringList) | kData,
    /* eTime        */ Set(eNumber, eTime) | kData,
    /* eReference   */ 0,
    /* eBlob        */ kData,
    /* eDistance    */ Set(eHalfFloat, eFloat, eNumber, eDistance) | kText,
    /* eDateTime    */ Set(eDateTime) | kText,
    /* eBaseURI     */ Set(eBaseURI, eStringList) | kText,
    /* eStringList  */ Set(eStringList) | kText,
    /* eColor3List  */ Set(eColor3List) | kText,
    /* eColor4List  */ Set(eColor4List) | kText,
    /* eScalarList  */ Set(eScalarList) | kText,
    /* eIntegerList */ Set(eIntegerList) | kText,
};
// clang-format on

template <class T>
concept Number = std::is_arithmetic_v<T> || std::same_as<T, nyxHalfFloat>;

// A value's text.

KString ToText(bool value) { return value ? "true" : "false"; }
template <class T>
requires std::is_arithmetic_v<T> KString ToText(T value) { return KString(value); }
KString ToText(nyxHalfFloat value) { return KString(value.value()); }
KString ToText(const KString& value) { return value; }
KString ToText(const nyxBlob&) { return "<blob>"; }
KString ToText(const nyxDistance& value) { return KString(value.value()) + ' ' + value.unitName(); }
KString ToText(const nyxDateTime& value) { return value.toString(); }
KString ToText(const nyxURI& value) { return value.ConvertToFileName(); }

KString ToText(KTime value)
{
    char text[32];
    return value.GetTimeString(text);
}

template <class T, int count>
KString ToText(const KVectorValue<T, count>& value)
{
    KString text = ToText(value[0]);
    for (int i = 1; i < count; ++i)
        (text += ',') += ToText(value[i]);
    return text;
}

template <class T>
KString ToText(const KNyxValueList<T>& list)
{
    KString text;
    for (const T& item : list)
        (text += ':') += ToText(item);
    return text;
}

// Reading a text, up to its first zero byte.

bool FromText(Number auto& value, const KString& text) { return nyxCopyStr(value, text); }
bool FromText(nyxDateTime& value, const KString& text) { return value.fromString(text); }

bool FromText(nyxURI& value, const KString& text)
{
    value.SetByFileName(text.Buffer());
    return true;
}

bool FromText(nyxStringList& value, const KString& text)
{
    value = nyxStringList();
    KTokenWalker items(text.Buffer(), ":");
    for (std::string_view item; items.Next(item);)
        value.Add(KString(item));
    return true;
}

/// The whole text.
bool FromText(nyxBlob& value, const KString& text)
{
    if (text.GetLen() > size_t(std::numeric_limits<int>::max()))
        return false;
    value.Assign(text.Buffer(), int(text.GetLen()));
    return true;
}

/// Rounds toward 0. Numbers out of range give the lowest integer.
template <class Integer>
Integer Truncate(double number)
{
    constexpr double kLowest = double(std::numeric_limits<Integer>::min());
    return number > kLowest - 1 && number < -kLowest ? Integer(number) : std::numeric_limits<Integer>::min();
}

template <Number To, Number From>
To ConvertNumber(From from)
{
    if constexpr (std::same_as<From, nyxHalfFloat>)
        return ConvertNumber<To>(from.value());
    else if constexpr (std::same_as<To, nyxHalfFloat>)
        return To(float(from));
    else if constexpr (!std::floating_point<From> || !std::integral<To> || std::same_as<To, bool>)
        return To(from);
    else if constexpr (std::same_as<To, unsigned long long>)
        return from > 0x1p63 ? To(Truncate<long long>(from - 0x1p63)) + (1ull << 63)
                             : To(Truncate<long long>(from));
    else if constexpr (std::signed_integral<To> && sizeof(To) <= sizeof(int))
        return To(Truncate<int>(from));
    else
        return To(Truncate<long long>(from));
}

/// Called for the conversions of the table alone.
template <class To, class From>
bool Convert(To& to, const From& from)
{
    if constexpr (std::same_as<To, From>)
        to = from;
    else if constexpr (std::same_as<To, KString>)
        to = ToText(from);
    else if constexpr (std::same_as<From, KString>)
        return FromText(to, from);
    else if constexpr (std::same_as<To, nyxBlob>)
        to.Assign(&from, sizeof(from));
    else if constexpr (std::same_as<From, nyxURI>)
        to = from.GetURIs();
    else if constexpr (std::same_as<From, nyxDistance>)
        to = ConvertNumber<To>(from.internalValue());
    else if constexpr (std::same_as<From, KTime>)
        to = from.GetSecondDouble();
    else if constexpr (Number<From> && Number<To>)
        to = ConvertNumber<To>(from);
    else if constexpr (Number<From>)
        to = ConvertNumber<double>(from); // every component
    else if constexpr (std::same_as<From, Matrix>)
        to = from[0][0];
    else if constexpr (Number<To>)
        to = from[0];
    else
        std::copy_n(&from[0], 3, &to[0]);
    return true;
}

} // namespace

bool nyxConvertValue(void* destination, ENyxType destinationType, const void* source, ENyxType sourceType,
                     size_t count)
{
    return WithValueType(sourceType, [=]<class From>(std::type_identity<From>) {
        return WithValueType(destinationType, [=]<class To>(std::type_identity<To>) {
            if constexpr (kConversions[GetValueType<From>()] >> GetValueType<To>() & 1) {
                for (size_t i = 0; i < count; ++i) {
                    if (!Convert(static_cast<To*>(destination)[i], static_cast<const From*>(source)[i]))
                        return false;
                }
                return true;
            }
            return false;
        });
    });
}

bool nyxValueEqual(const void* a, const void* b, ENyxType type)
{
    return WithValueType(type, [=]<class T>(std::type_identity<T>) {
        return *static_cast<const T*>(a) == *static_cast<const T*>(b);
    });
}

} // namespace nyxsdk_cm_infra
