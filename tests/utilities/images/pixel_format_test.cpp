/*
 * Checks how one pixel format converts a row of another and how it reports the size of its pixels.
 * Convert passes a one-row image to ConvertData of the destination format. ConvertChannel narrows
 * this to one grey RGB pixel, so that the scaling of values is tested apart from the order of
 * channels.
 */
#include "nyxfilesdk/utilities/images/pixel_format.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <vector>

using namespace nyxsdk_cm_infra;
using Format = KNyxImagePixelFormat;

namespace
{

template <class Destination, class Source>
std::vector<Destination> Convert(const std::vector<Source>& source, Format from, Format to, int width = 1)
{
    // The filler 77 shows what was written: a source with an unknown pixel encoding must leave the
    // row as it was, which the last case of the next test expects.
    std::vector<Destination> result(size_t(width * to.ChannelNumber()), Destination(77));
    to.ConvertData(source.data(), from, width, 1, result.data());
    return result;
}

template <class Destination, class Source>
Destination ConvertChannel(Source value, Format::ComponentEncoding from, Format::ComponentEncoding to)
{
    return Convert<Destination>(std::vector<Source>(3, value), {from, Format::eRGB}, {to, Format::eRGB})[0];
}

} // namespace

TEST(PixelFormat, ConvertsTheOrderOfChannels)
{
    using Bytes = std::vector<uint8_t>;
    const struct
    {
        Format::PixelEncoding from, to;
        Bytes source, result;
    } cases[] = {
        {Format::eRGB, Format::eRGBA, {10, 20, 30}, {10, 20, 30, 0}},
        {Format::eBGRA, Format::eRGBA, {1, 2, 3, 4}, {3, 2, 1, 4}},
        {Format::eBGRA, Format::eBGR, {1, 2, 3, 4}, {1, 2, 3}},
        {Format::eRGBA, Format::eBGR, {1, 2, 3, 4}, {3, 2, 1}},
        {Format::PixelEncoding(4), Format::eRGB, {1, 2, 3, 4}, {77, 77, 77}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Convert<uint8_t>(c.source, {Format::e8Bit, c.from}, {Format::e8Bit, c.to}), c.result);

    // Many pixels take another way than single ones.
    constexpr int kCount = 200;
    std::vector<uint16_t> pixels(4 * kCount);
    // 257 * v holds the byte v in both halves of a word, so dividing by 257 gives v back exactly.
    // The largest word, 257 * 250 = 64250, still fits.
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = uint16_t(257 * (i % 251));
    const auto converted =
        Convert<uint8_t>(pixels, {Format::e16Bit, Format::eBGRA}, {Format::e8Bit, Format::eRGB}, kCount);
    // The source pixel starts at i / 3 * 4, and 2 - i % 3 swaps red and blue: i = 3 reads word 4 +
    // 2 = 6.
    for (size_t i = 0; i < converted.size(); ++i)
        ASSERT_EQ(converted[i], pixels[i / 3 * 4 + 2 - i % 3] / 257) << i;
}

TEST(PixelFormat, ConvertsChannels)
{
    // 256 / 257 is rounded down to 0, where taking the high byte would give 1.
    const std::pair<uint16_t, uint8_t> words[] = {{65535, 255}, {257, 1}, {256, 0}};
    for (auto [word, byte] : words)
        EXPECT_EQ(ConvertChannel<uint8_t>(word, Format::e16Bit, Format::e8Bit), byte);
    EXPECT_EQ(ConvertChannel<uint16_t>(uint8_t(255), Format::e8Bit, Format::e16Bit), 65535);
    EXPECT_FLOAT_EQ(ConvertChannel<float>(uint8_t(255), Format::e8Bit, Format::e32BitFloat), 1);
    EXPECT_FLOAT_EQ(ConvertChannel<float>(uint16_t(65535), Format::e16Bit, Format::e32BitFloat), 1);

    // Floats are clamped, scaled and rounded to the nearest: 0.5 * 255 = 127.5 becomes 128, and
    // 0.00001 * 65535 = 0.66 becomes 1 as a word. NaN counts as 0.
    const struct
    {
        float value;
        int byte, word;
    } floats[] = {{0.5f, 128, 32768}, {-1, 0, 0},  {2, 255, 65535},       {1, 255, 65535},
                  {0.00001f, 0, 1},   {NAN, 0, 0}, {INFINITY, 255, 65535}};
    for (const auto& c : floats) {
        EXPECT_EQ(ConvertChannel<uint8_t>(c.value, Format::e32BitFloat, Format::e8Bit), c.byte) << c.value;
        EXPECT_EQ(ConvertChannel<uint16_t>(c.value, Format::e32BitFloat, Format::e16Bit), c.word) << c.value;
    }
}

TEST(PixelFormat, KnowsTheSizeOfPixels)
{
    EXPECT_EQ(Format(Format::e16Bit, Format::eRGBA).PixelSize(), 8);
    EXPECT_EQ(Format(Format::e32BitFloat, Format::eBGR).PixelSize(), 12);
    EXPECT_EQ(Format(Format::ComponentEncoding(3), Format::eBGR).PixelSize(), 0);
    EXPECT_EQ(Format(Format::e8Bit, Format::PixelEncoding(-1)).PixelSize(), 0);
}
