#include "nyxfilesdk/fileio/fields/field_array_reader.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/fileio/fields/field_zlib.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr uint64_t kMaximumExpansion = 1032; // that deflate can reach

// Each form has a class that hands out the elements in their order:
//   GetCount   as many as the array claims; nothing when its bytes could never hold so many
//   Read       the next ones; false when they are damaged
//   IsAtEnd    whether the array ends behind those that were read

/// Raw or deflated, in either byte order.
template <class T>
class KBinaryElements
{
public:
    KBinaryElements(KNyxFieldList& block, const KNyxFieldList::KArray& array)
        : mBlock(block), mData(array.mData), mRest(array.mRest)
    {
        if (mData.size() < KFieldArrayHeader::kSize)
            return;
        const KFieldArrayHeader header = KFieldArrayHeader::Load(mData.data(), block.IsSwapped());
        mData.remove_prefix(KFieldArrayHeader::kSize);
        mLength = mData.size() + mRest.GetSize();
        const uint64_t size = uint64_t(header.mCount) * sizeof(T);
        const bool isDeflated = header.mEncoding == KFieldArrayHeader::eDeflated;
        const bool isPossible = isDeflated ? size <= mLength * kMaximumExpansion
                                           : header.mEncoding == KFieldArrayHeader::eRaw && size == mLength;
        if (!isPossible || header.mLength != mLength)
            return;
        mCount = header.mCount;
        if (isDeflated)
            mInflater.emplace([this] { return TakeDeflated(); });
    }

    std::optional<size_t> GetCount() const { return mCount; }
    bool IsAtEnd() { return !mInflater || (mInflater->IsAtEnd() && mInflater->GetUsedSize() == mLength); }

    bool Read(std::span<T> elements)
    {
        const std::span bytes(reinterpret_cast<char*>(elements.data()), elements.size_bytes());
        if (!mInflater)
            TakeBytes(bytes);
        else if (mInflater->Read(bytes) < bytes.size())
            return false;

        if constexpr (std::is_same_v<T, bool>) {
            for (char& byte : bytes) // no other byte than 0 and 1 is a bool
                byte = byte != 0;
        } else if (mBlock.IsSwapped()) {
            for (T& element : elements)
                element = Swapped(element);
        }
        return true;
    }

private:
    // The data are all in memory or all in the file.

    void TakeBytes(std::span<char> bytes)
    {
        if (mData.empty())
            return mBlock.Load(mRest, bytes);
        mData.remove_prefix(mData.copy(bytes.data(), bytes.size()));
    }

    std::string_view TakeDeflated()
    {
        if (mRest.GetSize() == 0)
            return std::exchange(mData, {});
        mPiece.resize(std::min(mRest.GetSize(), kFieldPieceSize));
        mBlock.Load(mRest, mPiece);
        return mPiece;
    }

    KNyxFieldList& mBlock;
    std::string_view mData;
    KFieldPlace mRest;
    size_t mLength = 0; // of the data as they are stored
    std::optional<size_t> mCount;
    std::optional<KFieldInflater> mInflater;
    std::string mPiece;
};

/// Floats where doubles are wanted: some programs have no others.
class KWidenedElements : public KBinaryElements<float>
{
public:
    using KBinaryElements::KBinaryElements;

    bool Read(std::span<double> elements)
    {
        for (float piece[1024]; !elements.empty();) {
            const std::span floats = std::span(piece).first(std::min(elements.size(), std::size(piece)));
            if (!KBinaryElements::Read(floats))
                return false;
            std::ranges::copy(floats, elements.begin());
            elements = elements.subspan(floats.size());
        }
        return true;
    }
};

/// A number as the writer prints it, in a text that a zero follows. Returns its end; null for all that needs
/// ParseFieldText.
template <class T>
const char* ParsePlain(const char* text, const char* end, T& value)
{
    if constexpr (std::is_floating_point_v<T>) {
        double number = 0;
        const auto [next, error] = std::from_chars(text, end, number);
        value = FlushedTiny(T(number));
        return error == std::errc() ? next : nullptr;
    } else {
        const bool isNegative = *text == '-';
        const char* const digits = text += isNegative;
        uint64_t number = 0;
        for (; IsAsciiDigit(*text); ++text)
            number = 10 * number + uint64_t(*text - '0');
        value = T(isNegative ? 0 - number : number);
        const bool fits = text - digits <= 18 && (sizeof(T) == 8 || number <= UINT32_MAX);
        return text > digits && fits ? text : nullptr;
    }
}

/// "*3 {a: 1,2,3}"
template <class T>
class KTextElements
{
public:
    KTextElements(KNyxFieldList& block, const KNyxFieldList::KArray& array)
        : mScanner(block.Scan(array.mRest))
    {
        // Each element takes at least a digit and what stands before it.
        long long count = -1;
        ParseNumber(array.mData.substr(1), count);
        if (count >= 0 && size_t(count) <= array.mRest.GetSize() / 2)
            mCount = size_t(count);
    }

    std::optional<size_t> GetCount() const { return mCount; }
    bool IsAtEnd()
    {
        const KFieldScanner::EToken token = Next();
        return token == KFieldScanner::eBlockEnd || token == KFieldScanner::eEnd;
    }

    bool Read(std::span<T> elements)
    {
        while (!elements.empty()) {
            if (Next() != KFieldScanner::eValue)
                return false;
            elements[0] = ParseFieldText<T>(mText);
            elements = ReadPlain(elements.subspan(1));
        }
        return true;
    }

private:
    KFieldScanner::EToken Next()
    {
        const KFieldScanner::EToken token = mScanner.Next(mText);
        const bool isFirst = std::exchange(mIsAtBegin, false);
        return isFirst && token == KFieldScanner::eName ? mScanner.Next(mText) : token;
    }

    /// The short way for nearly all elements: numbers with nothing but a comma on either side. Returns the
    /// elements that are left.
    std::span<T> ReadPlain(std::span<T> elements)
    {
        const std::string_view text = mScanner.GetLoadedText();
        const char* comma = text.data();
        const char* const end = comma + text.size();
        if (!text.starts_with(','))
            return elements;
        size_t count = 0;
        for (; count < elements.size(); ++count) {
            const char* next = ParsePlain(comma + 1, end, elements[count]);
            if (!next || *next != ',')
                break;
            comma = next;
        }
        mScanner.Skip(size_t(comma - text.data()));
        return elements.subspan(count);
    }

    KFieldScanner mScanner;
    std::optional<size_t> mCount;
    std::string_view mText;
    bool mIsAtBegin = true;
};

/// Moves items that lie close together at the begin of their room to their places.
template <class T>
void Spread(T* items, size_t count, size_t size, size_t width)
{
    while (count-- > 0) {
        for (size_t i = width; i-- > 0;)
            items[count * width + i] = i < size ? items[count * size + i] : T();
    }
}

template <class T, class Elements>
std::optional<std::span<T>> ReadItems(KNyxFieldList& block, Elements&& elements, const KArrayRoom<T>& room)
{
    const std::optional<size_t> total = elements.GetCount();
    if (!total || *total > INT_MAX / sizeof(T))
        return std::nullopt;
    const size_t size = size_t(room.mSize), width = size_t(room.mWidth), count = *total / size;
    if (count == 0)
        return std::span<T>();
    const size_t bytes = count * width * sizeof(T);
    T* const items = !room.mMake         ? reinterpret_cast<T*>(block.Allocate(bytes, alignof(T)))
                     : KHasMemory(bytes) ? room.mMake(int(count))
                                         : nullptr;
    if (!items)
        return std::nullopt;

    // Items are spread while they are still in the cache.
    const size_t step = width == size ? count : kFieldPieceSize / (width * sizeof(T));
    for (size_t first = 0; first < count; first += step) {
        const size_t pieceCount = std::min(step, count - first);
        if (!elements.Read({items + first * width, pieceCount * size}))
            return std::nullopt;
        if (width != size)
            Spread(items + first * width, pieceCount, size, width);
    }
    for (size_t i = count * size; i < *total; ++i) {
        if (T dropped; !elements.Read({&dropped, 1}))
            return std::nullopt;
    }
    return elements.IsAtEnd() ? std::optional(std::span(items, count * width)) : std::nullopt;
}

} // namespace

template <class T>
std::optional<std::span<T>> ReadFieldArray(KNyx& file, const KArrayRoom<T>& room)
{
    KNyxImpl& state = KNyxImpl::Of(file);
    using Result = std::optional<std::span<T>>;
    const char code = file.FieldReadGetType();
    const bool isWidened = std::is_same_v<T, double> && code == KFieldType<float>::kArrayCode;
    if (!isWidened && code != (state.mIsBinary ? KFieldType<T>::kArrayCode : 'a'))
        return std::span<T>();
    return state.ReadFromBlock(Result(), [&](KNyxFieldList& block) {
        const KNyxFieldList::KArray array = block.TakeArray();
        if constexpr (std::is_same_v<T, double>) {
            if (isWidened)
                return ReadItems(block, KWidenedElements(block, array), room);
        }
        return state.mIsBinary ? ReadItems(block, KBinaryElements<T>(block, array), room)
                               : ReadItems(block, KTextElements<T>(block, array), room);
    });
}

#define NYX_INSTANTIATE(T) template std::optional<std::span<T>> ReadFieldArray(KNyx&, const KArrayRoom<T>&);
NYX_FOR_EACH_ARRAY_TYPE(NYX_INSTANTIATE)

} // namespace nyxsdk_cm_infra
