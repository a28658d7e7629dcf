#include "nyxfilesdk/fileio/fields/field_zlib.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/streams/chained_file.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

#include <zlib.h>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kChunkSize = 64 << 10; // what a consumer gets at a time
// Smaller items are gathered, so that zlib is not called for each.
constexpr size_t kLargeItem = 1024;

/// Failures are negative also when nothing was done before.
long Failure(long done) { return -std::max(done, 1L); }

/// One that takes its memory from the library's handlers.
z_stream MakeStream()
{
    z_stream stream{};
    stream.zalloc = [](void*, unsigned count, unsigned size) { return NyxSdkMalloc(size_t(count) * size); };
    stream.zfree = [](void*, void* block) { NyxSdkFree(block); };
    return stream;
}

void SetInput(z_stream& stream, const void* data, size_t size)
{
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(data));
    stream.avail_in = uInt(size);
}

} // namespace

KFieldInflater::KFieldInflater(KSource source)
    : mSource(std::move(source)), mStream(std::make_unique<z_stream>(MakeStream())),
      mResult(inflateInit(mStream.get()))
{}

KFieldInflater::~KFieldInflater() { inflateEnd(mStream.get()); }

size_t KFieldInflater::Read(std::span<char> bytes)
{
    mStream->next_out = reinterpret_cast<Bytef*>(bytes.data());
    mStream->avail_out = uInt(bytes.size());
    while (mResult == Z_OK && mStream->avail_out > 0) {
        if (mStream->avail_in == 0) {
            const std::string_view input = mSource();
            SetInput(*mStream, input.data(), input.size());
        }
        mResult = inflate(mStream.get(), Z_NO_FLUSH); // an error when it can do nothing
    }
    return bytes.size() - mStream->avail_out;
}

bool KFieldInflater::IsAtEnd()
{
    char more;
    return Read({&more, 1}) == 0 && mResult == Z_STREAM_END;
}

size_t KFieldInflater::GetUsedSize() const { return mStream->total_in; }

/// A running compression with the room for its output.
struct KNyxFieldZlib::KNyxCookie
{
    KNyxCookie() : mStream(MakeStream()) {}

    /// Lets zlib work on the input until it has no more to give.
    long Deflate(KNyxFieldZlibConsumer& consumer, const void* data, size_t size, int flush)
    {
        SetInput(mStream, data, size);
        long taken = 0;
        do {
            mStream.next_out = mOutput;
            mStream.avail_out = sizeof(mOutput);
            if (deflate(&mStream, flush) == Z_STREAM_ERROR)
                return Failure(taken);
            int produced = int(sizeof(mOutput) - mStream.avail_out);
            int accepted = produced ? consumer.Write(mOutput, produced) : 0;
            taken += accepted;
            if (accepted < produced)
                return Failure(taken);
        } while (mStream.avail_out == 0);
        return taken;
    }

    z_stream mStream;
    Bytef mOutput[kChunkSize];
};

int KNyxFieldZlibFileConsumer::Write(const void* data, int size)
{
    return int(mStream->Write(data, size_t(size)));
}

int KNyxFieldZlibBufferConsumer::Write(const void* data, int size)
{
    if (!data || size < 0)
        return 0;
    size = std::min(size, mCapacity - mFill);
    std::memcpy(mBuffer + mFill, data, size_t(size));
    mFill += size;
    return size;
}

KNyxFieldZlib::KNyxFieldZlib() = default;
KNyxFieldZlib::~KNyxFieldZlib() { EndCompressBuffer(mCompression.get()); }

void KNyxFieldZlib::CompressionLevel(int level)
{
    if (level >= 0 && level <= 9)
        mLevel = level;
}

bool KNyxFieldZlib::IsCompressionRecommended(const void*, int count, int valuesPerItem, int,
                                             int valueSize) const
{
    return int64_t(count) * valuesPerItem * valueSize >= 1024;
}

long KNyxFieldZlib::CompressBuffer(KNyxFieldZlibConsumer& consumer, const void* data, int count,
                                   int valuesPerItem, int stride, int valueSize)
{
    if (!data || count < 1)
        return 0;
    KNyxCookie* cookie = StartCompressBuffer();
    long taken = CompressBufferChunk(cookie, consumer, data, count, valuesPerItem, stride, valueSize);
    if (taken < 1) {
        EndCompressBuffer(cookie);
        return taken;
    }
    long rest = EndCompressBuffer(cookie, consumer);
    return rest > 0 ? taken + rest : rest - taken;
}

KNyxFieldZlib::KNyxCookie* KNyxFieldZlib::StartCompressBuffer()
{
    if (mCompression)
        return nullptr;
    auto cookie = std::make_unique<KNyxCookie>();
    if (deflateInit(&cookie->mStream, mLevel) != Z_OK)
        return nullptr;
    mCompression = std::move(cookie);
    return mCompression.get();
}

long KNyxFieldZlib::CompressBufferChunk(KNyxCookie* cookie, KNyxFieldZlibConsumer& consumer, const void* data,
                                        int count, int valuesPerItem, int stride, int valueSize)
{
    size_t itemSize = size_t(valuesPerItem) * size_t(valueSize);
    if (!cookie || cookie != mCompression.get() || !data || count < 1 || itemSize == 0)
        return 0;
    if (stride == 0 || size_t(stride) == itemSize)
        return cookie->Deflate(consumer, data, size_t(count) * itemSize, Z_NO_FLUSH);

    const char* item = static_cast<const char*>(data);
    char gathered[4 * kLargeItem];
    size_t size = 0;
    long total = 0;
    for (int i = 0; i < count; ++i, item += stride) {
        const char* piece = item;
        if (itemSize < kLargeItem) {
            std::memcpy(gathered + size, item, itemSize);
            size += itemSize;
            if (i + 1 < count && size + itemSize <= sizeof(gathered))
                continue;
            piece = gathered;
        }
        long taken = cookie->Deflate(consumer, piece, piece == gathered ? size : itemSize, Z_NO_FLUSH);
        if (taken < 0)
            return taken - total;
        total += taken;
        size = 0;
    }
    return total;
}

long KNyxFieldZlib::EndCompressBuffer(KNyxCookie* cookie, KNyxFieldZlibConsumer& consumer)
{
    if (!cookie || cookie != mCompression.get())
        return 0;
    long taken = cookie->Deflate(consumer, nullptr, 0, Z_FINISH);
    EndCompressBuffer(cookie);
    return taken;
}

void KNyxFieldZlib::EndCompressBuffer(KNyxCookie* cookie)
{
    if (!cookie || cookie != mCompression.get())
        return;
    deflateEnd(&cookie->mStream);
    mCompression = nullptr;
}

long KNyxFieldZlib::DecompressBuffer(KNyxFieldZlibConsumer& consumer, const void* data, int size)
{
    if (!data || size < 1)
        return 0;
    std::string_view input(static_cast<const char*>(data), size_t(size));
    KFieldInflater inflater([&] { return std::exchange(input, {}); });
    std::vector<char> chunk(kChunkSize);
    while (const int produced = int(inflater.Read(chunk))) {
        if (consumer.Write(chunk.data(), produced) < produced)
            return Failure(long(inflater.GetUsedSize()));
    }
    return inflater.IsAtEnd() ? long(inflater.GetUsedSize()) : Failure(long(inflater.GetUsedSize()));
}

} // namespace nyxsdk_cm_infra
