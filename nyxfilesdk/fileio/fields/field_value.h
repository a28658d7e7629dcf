#pragma once

#include "nyxfilesdk/base/byte_order.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/number_text.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory_resource>
#include <string>
#include <string_view>
#include <type_traits>

// How records and their values are stored, for the writer and the reader alike.

namespace nyxsdk_cm_infra
{

/// How many lists of records may lie in each other, the topmost included.
constexpr size_t kMaximumFieldLevels = 200;

/// The bytes in which large values are converted on their way: few enough for the processor's cache, and so
/// many that streams read them without a copy.
constexpr size_t kFieldPieceSize = 256 << 10;

// The binary form

/// What stands before the values of a record. The last record of a list is all zeros.
struct KFieldRecordHeader
{
    static constexpr size_t kNumbersSize = 12; // the length of the name and the name follow
    static constexpr size_t kSize = kNumbersSize + 1;
    static constexpr size_t kMaximumName = 255;
    static constexpr size_t kMaximumSize = kSize + kMaximumName;
    static constexpr char kLast[kSize] = {};

    uint32_t mEnd; // the position behind the record and its block
    uint32_t mValueCount;
    uint32_t mValuesLength;
    std::string_view mName = {};

    bool IsLast() const { return mEnd == 0; }
    long GetSize() const { return long(kSize + mName.size()); }

    void StoreNumbers(char* bytes, bool isSwapped) const
    {
        StoreNumber(bytes, mEnd, isSwapped);
        StoreNumber(bytes + 4, mValueCount, isSwapped);
        StoreNumber(bytes + 8, mValuesLength, isSwapped);
    }
    /// False when the header is cut off. The name lives as long as the bytes.
    bool Load(std::string_view bytes, bool isSwapped)
    {
        if (bytes.size() < kSize)
            return false;
        const size_t nameSize = (unsigned char)bytes[kNumbersSize];
        mEnd = LoadNumber<uint32_t>(bytes.data(), isSwapped);
        mValueCount = LoadNumber<uint32_t>(bytes.data() + 4, isSwapped);
        mValuesLength = LoadNumber<uint32_t>(bytes.data() + 8, isSwapped);
        mName = bytes.substr(kSize, nameSize);
        return IsLast() || mName.size() == nameSize;
    }
};

/// Each value begins with a code for its type: that of a number and its array here, 'S' for a text and 'R'
/// for raw bytes. Signed and unsigned numbers share a code.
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

#define NYX_FOR_EACH_ARRAY_TYPE(Do) \
    Do(bool) Do(signed char) Do(unsigned char) Do(short) Do(unsigned short) Do(int) Do(unsigned int) \
    Do(long long) Do(unsigned long long) Do(float) Do(double)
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
    struct KHead
    {
        unsigned char size;
        bool endsWithLength; // of what follows it
    };
    static constexpr auto kHeads = [] {
        // clang-format off
        const std::pair<std::string_view, KHead> rows[] = {
            {"CZ", {2, false}}, {"Y", {3, false}}, {"IF", {5, false}}, {"LD", {9, false}},
            {"SR", {5, true}},  {"bchilfd", {1 + KFieldArrayHeader::kSize, true}}};
        // clang-format on
        std::array<KHead, 256> heads{};
        for (const auto& [codes, head] : rows) {
            for (char code : codes)
                heads[size_t(code)] = head;
        }
        return heads;
    }();
    const KHead head = kHeads[values.empty() ? 0 : (unsigned char)values[0]];
    if (!head.endsWithLength || values.size() < head.size)
        return head.size;
    return uint64_t(head.size) +
           LoadNumber<uint32_t>(values.data() + head.size - sizeof(uint32_t), isSwapped);
}

/// "Class::Name" is stored as the name, two marks and the class; any other text as it is.
void AppendStoredText(std::string& bytes, std::string_view text);
/// The way back. The text takes as many bytes, and one for its final zero.
void RestoreText(std::string_view stored, char* text);

// The text form

/// Writes line ends as escapes and, outside of comments, quotes too.
void AppendEscaped(std::string& line, std::string_view text, bool isComment = false);
/// The way back. Zeros, which would end the value, are dropped.
void AppendUnescaped(std::pmr::string& values, std::string_view text);

constexpr size_t kLongestFieldNumber = 32;

/// Returns the end of the number. A float that stands alone has another form: six digits behind the point.
template <class T>
char* PrintFieldText(char* text, T value)
{
    char* const end = text + kLongestFieldNumber;
    if constexpr (std::is_floating_point_v<T>)
        return std::to_chars(text, end, double(value), std::chars_format::general, sizeof(T) == 4 ? 7 : 15)
            .ptr;
    else
        return std::to_chars(text, end, value).ptr;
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
        if (std::isinf(value) && text.ends_with("1.79769313486232e+308"))
            value = std::copysign(std::numeric_limits<double>::max(), value);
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
