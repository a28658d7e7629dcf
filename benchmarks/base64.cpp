/*
 * Times a Base64 round trip of 96 MiB in memory against two plain copies of the same bytes.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/base/text/base64.h"

#include <cstring>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kSize = 96 << 20;

void EncodeAndDecode(benchmark::State& state)
{
    // Three bytes become four characters: 100,663,296 bytes divide evenly by 3 and give
    // 134,217,728 characters, and 4 more are left as room.
    std::vector<char> bytes(kSize, 'x'), text(kSize / 3 * 4 + 4);
    for (auto _ : state) {
        int length = KNyxBase64Encoder().Encode(bytes.data(), kSize, text.data(), int(text.size()));
        KNyxBase64Decoder().Decode(text.data(), length, bytes.data(), kSize);
    }
}

void CopyBothWays(benchmark::State& state)
{
    std::vector<char> bytes(kSize, 'x'), copy(kSize);
    for (auto _ : state) {
        std::memcpy(copy.data(), bytes.data(), kSize);
        benchmark::ClobberMemory();
        std::memcpy(bytes.data(), copy.data(), kSize);
        benchmark::ClobberMemory();
    }
}

} // namespace

NYX_BENCHMARK(Base64, EncodeAndDecode, CopyBothWays);
