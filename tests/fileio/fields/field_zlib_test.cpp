/*
 * Runs data through the compressor and back, and checks what is reported when a consumer is full
 * or the input ends early. Packed bytes go to a consumer in pieces, and a consumer that takes
 * fewer than offered makes the operation fail with a negative result.
 */
#include "nyxfilesdk/fileio/fields/field_zlib.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

class KCollector : public KNyxFieldZlibConsumer
{
public:
    int Write(const void* data, int size) override
    {
        // Takes what still fits below the limit and returns that amount, which is how the caller
        // learns that the consumer is full.
        size = std::min(size, mLimit - int(mBytes.size()));
        mBytes.append(static_cast<const char*>(data), size_t(size));
        return size;
    }
    std::string mBytes;
    int mLimit = INT_MAX;
};

} // namespace

TEST(FieldZlib, PacksItemsWithGaps)
{
    // Items of 3, 2000 and 40000 values stand a few bytes apart; inflated, they follow each other.
    for (int size : {3, 2000, 40000}) {
        constexpr int kCount = 7;
        // The stride is in bytes: for 3 values it is 24, of which 12 are a gap filled with 'x'
        // that must not reach the packed data.
        int stride = size * 4 + 12;
        std::vector<char> memory(size_t(stride * kCount), 'x');
        std::string expected;
        unsigned value = 0;
        for (int i = 0; i < kCount; ++i) {
            // The value runs on across items, so no two are equal and a swapped or repeated piece
            // shows up.
            for (int j = 0; j < size; ++j, value += 7919)
                std::memcpy(&memory[size_t(i * stride + j * 4)], &value, 4);
            expected.append(&memory[size_t(i * stride)], size_t(size) * 4);
        }
        KNyxFieldZlib zlib;
        KCollector packed;
        long taken = zlib.CompressBuffer(packed, memory.data(), kCount, size, stride, 4);
        ASSERT_EQ(taken, long(packed.mBytes.size()));

        std::string unpacked(expected.size(), 0);
        KNyxFieldZlibBufferConsumer buffer(unpacked.data(), int(unpacked.size()));
        EXPECT_EQ(zlib.DecompressBuffer(buffer, packed.mBytes.data(), int(packed.mBytes.size())),
                  long(packed.mBytes.size()));
        EXPECT_TRUE(unpacked == expected);

        // One byte too little, either of room or of packed input, must give an error and not a
        // short result.
        KNyxFieldZlibBufferConsumer small(unpacked.data(), int(unpacked.size()) - 1);
        EXPECT_LT(zlib.DecompressBuffer(small, packed.mBytes.data(), int(packed.mBytes.size())), 0);
        KNyxFieldZlibBufferConsumer again(unpacked.data(), int(unpacked.size()));
        EXPECT_LT(zlib.DecompressBuffer(again, packed.mBytes.data(), int(packed.mBytes.size()) - 1), 0);
    }
}

TEST(FieldZlib, RunsOneCompressionAtATime)
{
    KNyxFieldZlib zlib;
    // 255 values of 4 bytes are 1020, just below the limit of 1024 that 256 values reach.
    EXPECT_FALSE(zlib.IsCompressionRecommended(nullptr, 255, 1, 0, 4));
    EXPECT_TRUE(zlib.IsCompressionRecommended(nullptr, 256, 1, 0, 4));

    KNyxFieldZlib::KNyxCookie* cookie = zlib.StartCompressBuffer();
    ASSERT_NE(cookie, nullptr);
    // A second start gives null until the first is ended.
    EXPECT_EQ(zlib.StartCompressBuffer(), nullptr);
    KCollector full;
    full.mLimit = 0;
    const double values[4] = {1, 2, 3, 4};
    EXPECT_LT(zlib.CompressBufferChunk(cookie, full, values, 4), 0);
    EXPECT_EQ(zlib.CompressBufferChunk(nullptr, full, values, 4), 0);
    zlib.EndCompressBuffer(cookie);
    EXPECT_NE(zlib.StartCompressBuffer(), nullptr); // ended with the object
}
