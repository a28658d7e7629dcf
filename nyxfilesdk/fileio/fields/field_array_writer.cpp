#include "nyxfilesdk/fileio/fields/field_array_writer.h"

#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_value.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr uint64_t kMaximumCount = 1 << 30;
constexpr size_t kLineWidth = 2048;
constexpr const char* kCompressionError = "Error writing compressed array data";

/// Fills the piece with items, without their gaps.
void Gather(std::span<char> piece, const char* items, auto itemSize, long stride)
{
    for (size_t i = 0; i * itemSize < piece.size(); ++i)
        std::memcpy(&piece[i * itemSize], items + long(i) * stride, itemSize);
}

/// The code and the header.
template <class T>
std::array<char, 1 + KFieldArrayHeader::kSize> MakeHead(const KFieldArrayHeader& header, bool isSwapped)
{
    std::array<char, 1 + KFieldArrayHeader::kSize> head = {KFieldType<T>::kArrayCode};
    header.Store(&head[1], isSwapped);
    return head;
}

} // namespace

template <class T>
KFieldArrayWriter<T>::KFieldArrayWriter(KNyx& file, int count, int size, bool hasItems)
    : mFile(KNyxImpl::Of(file)), mRecords(mFile.mRecords), mSize(size_t(size)),
      mTotal(uint64_t(count) * mSize)
{
    if (!mRecords.CanWriteValue())
        return;
    const char* error = nullptr;
    if (count < 0)
        error = "Write Array Count : negative count";
    else if (count > 0 && !hasItems)
        error = "Write Field Error : NULL pointer received";
    else if (!mFile.mNyx7Support)
        error = "Write field error : Arrays are not supported in NYX files versions prior to 7.0";
    else if (size < 1)
        error = "Write Array Error : Size must be at least one.";
    else if (mTotal > kMaximumCount || mTotal * sizeof(T) > mFile.mMostBytesOfArray)
        error = kTooManyEntriesText;
    if (error)
        mFile.SetError(KNyx::eInvalidData, error);
    else if (mFile.mIsBinary)
        BeginBinary();
    else
        BeginText();
}

template <class T>
void KFieldArrayWriter<T>::Add(const T* items, int count, int stride)
{
    if (!mIsOpen || count == 0)
        return;
    const long step = stride ? stride : long(mSize * sizeof(T));
    if (mFile.mIsBinary)
        AddBinary(reinterpret_cast<const char*>(items), size_t(count), step);
    else
        AddText(reinterpret_cast<const char*>(items), size_t(count), step);
}

template <class T>
void KFieldArrayWriter<T>::End()
{
    if (!std::exchange(mIsOpen, false))
        return;
    if (mFile.mIsBinary)
        EndBinary();
    else
        EndText();
}

// The binary form

template <class T>
void KFieldArrayWriter<T>::BeginBinary()
{
    const int length = int(mTotal * sizeof(T));
    if (mFile.mCompressArrays && length >= mFile.mCompressMinimumSize &&
        mZlib.IsCompressionRecommended(nullptr, int(mTotal), 1, 0, sizeof(T))) {
        mZlib.CompressionLevel(mFile.mCompressLevel);
        mCompression = mZlib.StartCompressBuffer();
        if (!mCompression)
            return mFile.SetError(KNyx::eNoSpaceLeft, mFile.mIsSwapped
                                                          ? "Unable to initialize array compressor"
                                                          : kCompressionError);
    }
    mStart = mFile.mStream->GetPosition();
    const auto head =
        MakeHead<T>({uint32_t(mTotal), KFieldArrayHeader::eRaw, uint32_t(length)}, mFile.mIsSwapped);
    mRecords.Put(head.data(), head.size());
    mIsOpen = true;
}

template <class T>
void KFieldArrayWriter<T>::AddBinary(const char* items, size_t count, long stride)
{
    const size_t itemSize = mSize * sizeof(T);
    if (stride == long(itemSize) && !mFile.mIsSwapped)
        return PutElements(items, count * itemSize);

    const size_t step = std::clamp<size_t>(kFieldPieceSize / itemSize, 1, count);
    char* const piece = mRecords.GetPiece(step * itemSize);
    for (size_t first = 0; first < count && !mFile.HasError(); first += step) {
        const size_t size = std::min(step, count - first) * itemSize;
        if (mSize == 3) // points and normals are worth a loop of their own
            Gather({piece, size}, items + long(first) * stride,
                   std::integral_constant<size_t, 3 * sizeof(T)>(), stride);
        else
            Gather({piece, size}, items + long(first) * stride, itemSize, stride);
        for (size_t i = 0; mFile.mIsSwapped && i < size; i += sizeof(T))
            std::reverse(piece + i, piece + i + sizeof(T));
        PutElements(piece, size);
    }
}

template <class T>
void KFieldArrayWriter<T>::PutElements(const void* elements, size_t size)
{
    KNyxFieldZlibFileConsumer stream(mFile.mStream.get());
    if (!mCompression)
        mRecords.Put(elements, size);
    else if (mZlib.CompressBufferChunk(mCompression, stream, elements, int(size), 1, 0, 1) < 0)
        mFile.SetError(KNyx::eNoSpaceLeft, kCompressionError);
}

template <class T>
void KFieldArrayWriter<T>::EndBinary()
{
    KNyxFieldZlibFileConsumer stream(mFile.mStream.get());
    const bool isWhole = !mCompression || mZlib.EndCompressBuffer(mCompression, stream) > 0;
    const size_t size = size_t(mFile.mStream->GetPosition() - mStart);
    if (mCompression) {
        const uint32_t length = uint32_t(size - 1 - KFieldArrayHeader::kSize);
        const auto head =
            MakeHead<T>({uint32_t(mTotal), KFieldArrayHeader::eDeflated, length}, mFile.mIsSwapped);
        mRecords.Patch(mStart, head.data(), head.size());
    }
    if (!isWhole)
        mFile.SetError(KNyx::eNoSpaceLeft, kCompressionError);
    mRecords.CountValue(size);
}

// The text form

template <class T>
void KFieldArrayWriter<T>::BeginText()
{
    const std::string opening = '*' + std::to_string(mTotal) + " {\na: ";
    if (mRecords.mNextValue > 1)
        mRecords.Put(",");
    mRecords.Put(opening);
    mColumn = mRecords.mColumn + opening.size();
    if (mColumn > kLineWidth) {
        mRecords.Put("\n");
        mColumn = 0;
    }
    mIsOpen = true;
}

template <class T>
void KFieldArrayWriter<T>::AddText(const char* items, size_t count, long stride)
{
    // A bool may hold any byte, and elements may lie anywhere.
    using Stored = std::conditional_t<std::is_same_v<T, bool>, unsigned char, T>;
    constexpr size_t kRoom = kLongestFieldNumber + 2; // with a comma and a line end
    const size_t pieceSize = std::min(kFieldPieceSize, count * mSize * kRoom);
    char* const piece = mRecords.GetPiece(pieceSize + kRoom);
    char* end = piece;
    for (size_t i = 0; i < count; ++i) {
        const char* item = items + long(i) * stride;
        for (size_t j = 0; j < mSize; ++j) {
            if (end >= piece + pieceSize) {
                mRecords.Put(piece, size_t(std::exchange(end, piece) - piece));
                if (mFile.HasError())
                    return;
            }
            const char* begin = end;
            end = PrintFieldText(end, LoadNumber<Stored>(item + j * sizeof(T), false));
            if (++mWritten < mTotal)
                *end++ = ',';
            mColumn += size_t(end - begin);
        }
        if (mColumn > kLineWidth) {
            *end++ = '\n';
            mColumn = 0;
        }
    }
    mRecords.Put(piece, size_t(end - piece));
}

template <class T>
void KFieldArrayWriter<T>::EndText()
{
    mRecords.Put(mColumn ? "\n} " : "} ");
    mRecords.mColumn = 2;
    ++mRecords.mNextValue;
}

#define NYX_INSTANTIATE(T) template class KFieldArrayWriter<T>;
NYX_FOR_EACH_ARRAY_TYPE(NYX_INSTANTIATE)

} // namespace nyxsdk_cm_infra
