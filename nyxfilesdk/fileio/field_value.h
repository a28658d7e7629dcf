#pragma once

#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/base/byte_order.h"
#include "nyxfilesdk/base/number_text.h"

#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string_view>
#include <type_traits>

namespace nyxsdk_cm_infra
{

/// How many lists of records may lie in each other, the topmost included.
constexpr size_t kMaximumFieldLevels = 200;

// How the values of a record are stored. In a binary file each begins with a code for its type: that of a
// number and its array here, 'S' for a text and 'R' for raw bytes. Signed and unsigned numbers share a code.

template <class T>
struct KFieldType;

// clang-format off
template <> struct KFieldType<bool>               { static constexpr char kCode = 0,   kArrayCode = 'b'; }; // alone: an int
template <> struct KFieldType<char>               { static constexpr char kCode = 'C', kArrayCode = 0;   };
template <> struct KFieldType<signed char>        { static constexpr char kCode = 'Z', kArrayCode = 'c'; };
template <> struct KFieldType<unsigned char>      { static constexpr char kCode = 'Z', kArrayCode = 'c'; };
template <> struct KFieldType<short>              { static constexpr char kCode = 'Y', kArrayCode = 'h'; };
template <> struct KFieldType<unsigned short>     { static constexpr char kCode = 'Y', kArrayCode = 'h'; };
template <> struct KFieldType<int>                { static constexpr char kCode = 'I', kArrayCode = 'i'; };
template <> struct KFieldType<unsigned int>       { static constexpr char kCode = 'I', kArrayCode = 'i'; };
template <> struct KFieldType<long long>          { static constexpr char kCode = 'L', kArrayCode = 'l'; };
template <> struct KFieldType<unsigned long long> { static constexpr char kCode = 'L', kArrayCode = 'l'; };
template <> struct KFieldType<float>              { static constexpr char kCode = 'F', kArrayCode = 'f'; };
template <> struct KFieldType<double>             { static constexpr char kCode = 'D', kArrayCode = 'd'; };
// clang-format on

/// What stands between the code of an array and its data.
struct KFieldArrayHeader
{
    static constexpr size_t kSize = 12;
    enum EEncoding : unsigned char { eRaw, eDeflated };

    uint32_t mCount; // of elements
    EEncoding mEncoding;
    uint32_t mLength; // of the data, in bytes

    void Store(char* bytes, bool isSwapped) const
    {
        StoreNumber(bytes, mCount, isSwapped);
        StoreNumber(bytes + 4, uint32_t(mEncoding), std::endian::native != std::endian::little);
        StoreNumber(bytes + 8, mLength, isSwapped);
    }
    /// The encoding may be one that does not exist.
    static KFieldArrayHeader Load(const char* bytes, bool isSwapped)
    {
        return {LoadNumber<uint32_t>(bytes, isSwapped), EEncoding(bytes[4]),
                LoadNumber<uint32_t>(bytes + 8, isSwapped)};
    }
};

/// The bytes that the value at the start of a record's values takes, its code included, as stored: they may
/// run over the end of the values. 0 when there is no such code.
inline uint64_t GetStoredValueSize(std::string_view values, bool isSwapped)
{
    size_t lengthOffset;
    switch (values.empty() ? 0 : values[0]) {
    case 'C':
    case 'Z':
        return 2;
    case 'Y':
        return 3;
    case 'I':
    case 'F':
        return 5;
    case 'L':
    case 'D':
        return 9;
    case 'S':
    case 'R':
        lengthOffset = 1;
        break;
    case 'b':
    case 'c':
    case 'h':
    case 'i':
    case 'l':
    case 'f':
    case 'd':
        lengthOffset = 9;
        break;
    default:
        return 0;
    }
    uint64_t begin = lengthOffset + sizeof(uint32_t);
    if (values.size() < begin)
        return begin;
    return begin + LoadNumber<uint32_t>(values.data() + lengthOffset, isSwapped);
}

/// A number in the text form. A float that stands alone has another one: six digits behind the point.
template <class T>
KNumberText FieldText(T value)
{
    if constexpr (std::is_floating_point_v<T>)
        return KNumberText::General(value, std::is_same_v<T, float> ? 7 : 15);
    else
        return KNumberText(value);
}

/// Numbers near the smallest that the type holds are read as 0. A zero keeps its sign.
template <class Float>
Float FlushedTiny(Float value)
{
    return std::abs(value) < 2 * std::numeric_limits<Float>::min() && value != 0 ? 0 : value;
}

/// Reads a number in the text form, 0 for any other text. Integers of up to 32 bits are cut to their width;
/// unsigned ones may have a sign.
template <class T>
T ParseFieldText(std::string_view text)
{
    if constexpr (std::is_floating_point_v<T>) {
        double value = 0;
        ParseNumber(text, value);
        // The largest number, which often stands for "no limit", is rounded up when it is written.
        constexpr double kLargest = std::numeric_limits<double>::max();
        if (std::isinf(value) && text.ends_with(FieldText(kLargest)))
            value = std::copysign(kLargest, value);
        return FlushedTiny(T(value));
    } else if constexpr (std::is_same_v<T, char>) {
        return text.empty() ? 0 : text[0];
    } else if constexpr (std::is_same_v<T, long long>) {
        T value = 0;
        ParseNumber(text, value);
        return value;
    } else {
        text = Trimmed(text);
        bool isNegative = text.starts_with('-');
        text.remove_prefix(isNegative);
        unsigned long long value = 0;
        ParseNumber(text, value);
        if (sizeof(T) < sizeof(value) && value > UINT32_MAX)
            return T(UINT32_MAX); // whatever the sign
        return T(isNegative ? 0 - value : value);
    }
}

} // namespace nyxsdk_cm_infra
