#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/math/value_templates.h"
#include "nyxfilesdk/objects/values/system_unit.h"

#include <cstdint>
#include <limits>
#include <type_traits>
#include <vector>

namespace nyxsdk_cm_infra
{

class KTime;
class nyxDateTime;
class nyxURI;

/// What a property's value is.
enum ENyxType {
    eUndefined, // no value: compound and event properties
    eByte,
    eUByte,
    eShort,
    eUShort,
    eUInteger,
    eLongLong,
    eULongLong,
    eHalfFloat,
    eBool,
    eInteger,
    eFloat,
    eNumber,
    eVector2,
    eVector,
    eVector4,
    eMatrix,
    eEnum,
    eKString,
    eTime,
    eReference, // no value of its own: the property refers through its connections
    eBlob,
    eDistance,
    eDateTime,
    eBaseURI,
    eStringList,
    eColor3List,
    eColor4List,
    eScalarList,
    eIntegerList,
};

/// A number in the 16 bits of an IEEE 754 binary16. Compares by the bits.
class NYXSDK_API nyxHalfFloat
{
public:
    nyxHalfFloat() = default;
    /// Cuts off the bits that do not fit: never rounds.
    nyxHalfFloat(float value) : mBits(FtoHF(value)) {}

    float value() const { return HFtoF(mBits); }
    uint16_t internal_value() const { return mBits; }
    bool operator==(const nyxHalfFloat&) const = default;

private:
    static uint16_t FtoHF(float value);
    static float HFtoF(uint16_t bits);

    uint16_t mBits = 0;
};

/// A string of bytes. Copies share the bytes until one of them is modified.
class NYXSDK_API nyxBlob
{
public:
    nyxBlob() = default;
    /// The bytes are to be filled through Modify.
    explicit nyxBlob(int size);
    nyxBlob(const void* data, int size) { Assign(data, size); }
    nyxBlob(const nyxBlob& other);
    nyxBlob(nyxBlob&& other) noexcept : mShared(std::exchange(other.mShared, nullptr)) {}
    nyxBlob& operator=(nyxBlob other) noexcept
    {
        std::swap(mShared, other.mShared);
        return *this;
    }
    ~nyxBlob();

    void Assign(const void* data, int size);
    void Clear() { *this = nyxBlob(); }

    int Size() const { return mShared ? mShared->size : 0; }
    /// Null for an empty blob.
    const void* Access() const { return mShared ? mShared + 1 : nullptr; }
    /// The bytes for writing, no longer shared. Null for an empty blob.
    void* Modify();

    NYXSDK_API friend bool operator==(const nyxBlob& a, const nyxBlob& b);

private:
    /// The bytes follow.
    struct alignas(16) Shared
    {
        uint32_t references;
        int size;
    };
    Shared* mShared = nullptr;
};

/// A length with its unit.
class NYXSDK_API nyxDistance
{
public:
    nyxDistance() = default;
    nyxDistance(double value, const KNyxSystemUnit& unit) : mValue(value), mUnit(unit) {}
    /// Takes names and abbreviations in either spelling and case, centimetres for an unknown one.
    nyxDistance(double value, const char* unitName)
        : mValue(value), mUnit(KNyxSystemUnit::FromName(KString::ViewOf(unitName)))
    {}

    double value() const { return mValue; }
    const KNyxSystemUnit& unit() const { return mUnit; }
    /// The abbreviation, such as "mm".
    KString unitName() const { return mUnit.GetScaleFactorAsString(true); }
    double valueAs(const KNyxSystemUnit& target) const
    {
        return mUnit.GetConversionFactorTo(target) * mValue;
    }
    /// The length in inches.
    double internalValue() const { return valueAs(KNyxSystemUnit::Inch); }

    bool operator==(const nyxDistance&) const = default;

private:
    double mValue = 0;
    KNyxSystemUnit mUnit = KNyxSystemUnit::cm;
};

/// A list as one value. Items out of range read as nothing: an empty text, zeros, not-a-number or -1.
template <class T>
class KNyxValueList
{
public:
    bool Add(T item)
    {
        mItems.push_back(std::move(item));
        return true;
    }
    bool Remove(size_t index)
    {
        if (index >= Size())
            return false;
        mItems.erase(mItems.begin() + ptrdiff_t(index));
        return true;
    }
    T Get(size_t index) const
    {
        if (index < Size())
            return mItems[index];
        if constexpr (std::is_same_v<T, double>)
            return std::numeric_limits<double>::quiet_NaN();
        else if constexpr (std::is_same_v<T, int>)
            return -1;
        else
            return T();
    }
    bool Set(T item, size_t index)
    {
        if (index >= Size())
            return false;
        mItems[index] = std::move(item);
        return true;
    }

    size_t Size() const { return mItems.size(); }
    /// New items are empty texts or zeros.
    void SetSize(size_t size) { mItems.resize(size); }
    void ReSize(size_t size) { SetSize(size); }

    const T* begin() const { return mItems.data(); }
    const T* end() const { return mItems.data() + mItems.size(); }
    bool operator==(const KNyxValueList&) const = default;

private:
    std::vector<T> mItems;
};

using nyxStringList = KNyxValueList<KString>;
using nyxColor3List = KNyxValueList<nyxVectorTemplate3<double>>;
using nyxColor4List = KNyxValueList<nyxVectorTemplate4<double>>;
using nyxScalarList = KNyxValueList<double>;
using nyxIntegerList = KNyxValueList<int>;

/// Red, green, blue and alpha from 0 to 1; white at first.
class NYXSDK_API KNyxColor
{
public:
    KNyxColor() = default;
    KNyxColor(const KNyxColor&) = default;
    KNyxColor(double red, double green, double blue, double alpha) { Set(red, green, blue, alpha); }
    KNyxColor& operator=(const KNyxColor& other)
    {
        Set(other.mRed, other.mGreen, other.mBlue, other.mAlpha);
        return *this;
    }
    /// Brings each component into the range.
    void Set(double red, double green, double blue, double alpha);
    bool IsValid() const;
    bool operator==(const KNyxColor&) const = default;

    double mRed = 1.0;
    double mGreen = 1.0;
    double mBlue = 1.0;
    double mAlpha = 1.0;
};

/// Stands where a reference's value would be. Never equal to another.
struct KNyxReferenceValue
{
    friend bool operator==(KNyxReferenceValue, KNyxReferenceValue) { return false; }
};

/// Calls the function with a std::type_identity of the C++ type that holds such a value, and returns its
/// result. A type without a value gives an empty result: false, 0 or null.
template <class Function>
constexpr auto WithValueType(ENyxType type, Function&& function)
{
    using std::type_identity;
    switch (type) {
    // clang-format off
    case eByte:        return function(type_identity<signed char>());
    case eUByte:       return function(type_identity<unsigned char>());
    case eShort:       return function(type_identity<short>());
    case eUShort:      return function(type_identity<unsigned short>());
    case eUInteger:    return function(type_identity<unsigned int>());
    case eLongLong:    return function(type_identity<long long>());
    case eULongLong:   return function(type_identity<unsigned long long>());
    case eHalfFloat:   return function(type_identity<nyxHalfFloat>());
    case eBool:        return function(type_identity<bool>());
    case eInteger:     return function(type_identity<int>());
    case eFloat:       return function(type_identity<float>());
    case eNumber:      return function(type_identity<double>());
    case eVector2:     return function(type_identity<nyxVectorTemplate2<double>>());
    case eVector:      return function(type_identity<nyxVectorTemplate3<double>>());
    case eVector4:     return function(type_identity<nyxVectorTemplate4<double>>());
    case eMatrix:      return function(type_identity<nyxVectorTemplate4<nyxVectorTemplate4<double>>>());
    case eEnum:        return function(type_identity<int>());
    case eKString:     return function(type_identity<KString>());
    case eTime:        return function(type_identity<KTime>());
    case eReference:   return function(type_identity<KNyxReferenceValue>());
    case eBlob:        return function(type_identity<nyxBlob>());
    case eDistance:    return function(type_identity<nyxDistance>());
    case eDateTime:    return function(type_identity<nyxDateTime>());
    case eBaseURI:     return function(type_identity<nyxURI>());
    case eStringList:  return function(type_identity<nyxStringList>());
    case eColor3List:  return function(type_identity<nyxColor3List>());
    case eColor4List:  return function(type_identity<nyxColor4List>());
    case eScalarList:  return function(type_identity<nyxScalarList>());
    case eIntegerList: return function(type_identity<nyxIntegerList>());
    // clang-format on
    default:
        return decltype(function(type_identity<int>()))();
    }
}

/// The type whose values a C++ type holds: enumerations give eEnum, types that hold none eUndefined.
template <class T>
consteval ENyxType GetValueType()
{
    if (std::is_enum_v<T>)
        return eEnum;
    if (std::is_same_v<T, char>)
        return eByte;
    for (int type = eByte; type <= eIntegerList; ++type) {
        auto isSame = [](auto value) { return std::is_same_v<T, typename decltype(value)::type>; };
        if (WithValueType(ENyxType(type), isSame))
            return ENyxType(type);
    }
    return eUndefined;
}

/// The bytes of one value; 0 for a type without one.
NYXSDK_API size_t GetValueSize(ENyxType type);
/// A new value, zero or empty; null for a type without one.
NYXSDK_API void* nyxCreate(ENyxType type);
/// Frees what nyxCreate made for the same type. False for a type without a value.
NYXSDK_API bool nyxDestroy(ENyxType type, void* value);

} // namespace nyxsdk_cm_infra
