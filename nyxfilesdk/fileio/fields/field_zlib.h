#pragma once

#include "nyxfilesdk/base/api.h"

#include <functional>
#include <memory>
#include <span>
#include <string_view>

struct z_stream_s;

namespace nyxsdk_cm_infra
{

class KChainedFile;

/// Takes what a compressor or decompressor gives out, piece by piece.
class NYXSDK_API KNyxFieldZlibConsumer
{
public:
    virtual ~KNyxFieldZlibConsumer() = default;
    /// Returns the count of bytes taken. Fewer than given end the work as a failure.
    virtual int Write(const void* data, int size) = 0;
};

/// Passes the bytes to a stream.
class NYXSDK_API KNyxFieldZlibFileConsumer : public KNyxFieldZlibConsumer
{
public:
    explicit KNyxFieldZlibFileConsumer(KChainedFile* stream) : mStream(stream) {}
    int Write(const void* data, int size) override;

private:
    KChainedFile* mStream;
};

/// Fills a buffer.
class NYXSDK_API KNyxFieldZlibBufferConsumer : public KNyxFieldZlibConsumer
{
public:
    KNyxFieldZlibBufferConsumer(char* buffer, int capacity) : mBuffer(buffer), mCapacity(capacity) {}
    int Write(const void* data, int size) override;
    int GetFill() const { return mFill; }

private:
    char* mBuffer;
    int mCapacity;
    int mFill = 0;
};

/// Inflates a block straight into the caller's memory, in as many steps as the caller likes.
class NYXSDK_API KFieldInflater
{
public:
    /// Gives the next deflated bytes, none at their end. They stay valid until the next call.
    using KSource = std::function<std::string_view()>;

    explicit KFieldInflater(KSource source);
    ~KFieldInflater();

    /// Returns the count of bytes: fewer where the block ends or is damaged.
    size_t Read(std::span<char> bytes);
    /// Whether the block ends here, with the right checksum.
    bool IsAtEnd();
    /// The count of deflated bytes so far.
    size_t GetUsedSize() const;

private:
    KSource mSource;
    std::unique_ptr<z_stream_s> mStream;
    int mResult; // zlib's last answer
};

/// Deflates and inflates the arrays of binary files.
///
/// A block to compress is count items of some values each; the stride, in bytes, leads from one item to the
/// next, and 0 stands for items without gaps. The functions return the count of bytes that the consumer took,
/// a negative number on failure, and 0 when there is nothing to do.
class NYXSDK_API KNyxFieldZlib
{
public:
    struct KNyxCookie;

    KNyxFieldZlib();
    ~KNyxFieldZlib();
    KNyxFieldZlib(const KNyxFieldZlib&) = delete;
    KNyxFieldZlib& operator=(const KNyxFieldZlib&) = delete;

    /// 0 to 9; other levels are ignored.
    void CompressionLevel(int level);
    /// Whether the block is large enough to be worth it.
    bool IsCompressionRecommended(const void* data, int count, int valuesPerItem, int stride,
                                  int valueSize) const;

    long CompressBuffer(KNyxFieldZlibConsumer& consumer, const void* data, int count, int valuesPerItem,
                        int stride, int valueSize);
    template <class T>
    long CompressBuffer(KNyxFieldZlibConsumer& consumer, const T* data, int count, int valuesPerItem,
                        int stride)
    {
        return CompressBuffer(consumer, data, count, valuesPerItem, stride, int(sizeof(T)));
    }

    // The same for a block that comes in several chunks. One compression runs at a time: the start returns
    // null while another one does.

    KNyxCookie* StartCompressBuffer();
    long CompressBufferChunk(KNyxCookie* cookie, KNyxFieldZlibConsumer& consumer, const void* data, int count,
                             int valuesPerItem, int stride, int valueSize);
    template <class T>
    long CompressBufferChunk(KNyxCookie* cookie, KNyxFieldZlibConsumer& consumer, const T* data, int count)
    {
        return CompressBufferChunk(cookie, consumer, data, count, 1, 0, int(sizeof(T)));
    }
    long EndCompressBuffer(KNyxCookie* cookie, KNyxFieldZlibConsumer& consumer);
    /// Gives up: what the compressor still holds is lost.
    void EndCompressBuffer(KNyxCookie* cookie);

    /// Inflates a whole block. Returns the count of compressed bytes used; a block without its end is a
    /// failure.
    long DecompressBuffer(KNyxFieldZlibConsumer& consumer, const void* data, int size);

private:
    std::unique_ptr<KNyxCookie> mCompression; // while one runs
    int mLevel = 3;
};

} // namespace nyxsdk_cm_infra
