#include "nyxfilesdk/fileio/field_zlib.h"

#include "nyxfilesdk/base/allocation.h"
#include "nyxfilesdk/fileio/chained_file.h"

#include <algorithm>
#include <cstring>

#include <zlib.h>

namespace nyxsdk_cm_infra
{
namespace
{

// Smaller items are gathered, so that zlib is not called for each.
constexpr size_t kLargeItem = 1024;

/// Failures are negative also when nothing was done before.
long Failure(long done) { return -std::max(done, 1L); }

} // namespace

/// One run of zlib with the room for its output.
struct KNyxFieldZlib::KNyxCookie
{
    KNyxCookie()
    {
        mStream.zalloc = [](void*, unsigned count, unsigned size) {
            return NyxSdkMalloc(size_t(count) * size);
        };
        mStream.zfree = [](void*, void* block) { NyxSdkFree(block); };
    }

    /// Lets zlib work on the input until it has no more to give. The step returns zlib's answer.
    template <class Step>
    long Run(KNyxFieldZlibConsumer& consumer, const void* data, size_t size, Step step)
    {
        mStream.next_in = static_cast<Bytef*>(const_cast<void*>(data));
        mStream.avail_in = uInt(size);
        long taken = 0;
        do {
            mStream.next_out = mOutput;
            mStream.avail_out = sizeof(mOutput);
            mResult = step(mStream);
            if (mResult != Z_OK && mResult != Z_STREAM_END && mResult != Z_BUF_ERROR)
                return Failure(taken);
            int produced = int(sizeof(mOutput) - mStream.avail_out);
            int accepted = produced ? consumer.Write(mOutput, produced) : 0;
            taken += accepted;
            if (accepted < produced)
                return Failure(taken);
        } while (mStream.avail_out == 0);
        return taken;
    }

    long Deflate(KNyxFieldZlibConsumer& consumer, const void* data, size_t size, int flush)
    {
        return Run(consumer, data, size, [flush](z_stream& stream) { return deflate(&stream, flush); });
    }

    z_stream mStream{};
    int mResult = Z_OK;
    Bytef mOutput[65536];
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
    auto cookie = std::make_unique<KNyxCookie>();
    if (inflateInit(&cookie->mStream) != Z_OK)
        return Failure(0);
    long taken = cookie->Run(consumer, data, size_t(size),
                             [](z_stream& stream) { return inflate(&stream, Z_NO_FLUSH); });
    long used = size - long(cookie->mStream.avail_in);
    inflateEnd(&cookie->mStream);
    return taken >= 0 && cookie->mResult == Z_STREAM_END ? used : Failure(used);
}

} // namespace nyxsdk_cm_infra
