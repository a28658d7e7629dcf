/*
 * Converts packed pixels between 8-bit, 16-bit and float channels, three or four to a pixel, in
 * RGB or BGR order. ConvertData checks both formats and picks a Convert by the two channel types;
 * that picks a ConvertPixels loop by the channel counts and the swap, so these choices are made
 * once per call and not per pixel. The loop hands pixels to ConvertPixel, which scales the values
 * with ConvertChannel. Both tables are indexed by enum values or channel counts, so the checks
 * must come first and the tables must keep the order of the enums.
 */
#include "nyxfilesdk/utilities/images/pixel_format.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace nyxsdk_cm_infra
{

namespace
{

/// The largest value of a channel.
template <class Channel>
constexpr float kFull = std::is_floating_point_v<Channel> ? 1.0f : float(Channel(-1));

// Maps zero to zero and full to full. A float is clamped to 0 to 1 and rounded: 0.5 becomes 0.5 *
// 255 + 0.5 = 128 in 8 bits. Eight bits widen by 257, since 255 * 257 = 65535; 16 bits are divided
// by it and rounded down, so 65534 gives 254.
template <class Destination, class Source>
Destination ConvertChannel(Source value)
{
    // Equal types pass through untouched, so float to float keeps values outside 0 to 1.
    if constexpr (std::is_same_v<Source, Destination>)
        return value;
    else if constexpr (std::is_floating_point_v<Destination>)
        return float(value) * (1.0f / kFull<Source>);
    else if constexpr (std::is_floating_point_v<Source>)
        // Not-a-number becomes 0.
        return value > 0 ? Destination(std::min(value, 1.0f) * kFull<Destination> + 0.5f) : Destination(0);
    else
        return sizeof(Source) < sizeof(Destination) ? Destination(value * 257) : Destination(value / 257);
}

template <int sourceChannels, int destinationChannels, bool isSwapped, class Source, class Destination>
void ConvertPixel(const Source* source, Destination* destination)
{
    // Exchanging the first and third channel turns RGB into BGR and BGR into RGB, so one flag
    // serves both directions.
    destination[0] = ConvertChannel<Destination>(source[isSwapped ? 2 : 0]);
    destination[1] = ConvertChannel<Destination>(source[1]);
    destination[2] = ConvertChannel<Destination>(source[isSwapped ? 0 : 2]);
    if constexpr (destinationChannels == 4)
        destination[3] = sourceChannels == 4 ? ConvertChannel<Destination>(source[3]) : Destination(0);
}

template <class Source, class Destination, int sourceChannels, int destinationChannels, bool isSwapped>
void ConvertPixels(const Source* source, Destination* destination, size_t count)
{
    constexpr auto convert =
        ConvertPixel<sourceChannels, destinationChannels, isSwapped, Source, Destination>;
    // Blocks of a fixed size, which can't overlap the source, become vector instructions.
    constexpr size_t kBlock = 64;
    // 150 pixels make two blocks and leave 22 for the loop below. A block is filled completely
    // before it is copied out.
    for (; count >= kBlock; count -= kBlock) {
        Destination block[kBlock * destinationChannels];
        for (size_t i = 0; i < kBlock; ++i)
            convert(source + i * sourceChannels, block + i * destinationChannels);
        std::memcpy(destination, block, sizeof(block));
        source += kBlock * sourceChannels;
        destination += kBlock * destinationChannels;
    }
    for (; count > 0; --count, source += sourceChannels, destination += destinationChannels)
        convert(source, destination);
}

/// Chooses the loop: one that would look at the order of the channels for each pixel takes four times as
/// long.
template <class Source, class Destination>
void Convert(const void* source, int sourceChannels, void* destination, int destinationChannels,
             bool isSwapped, size_t count)
{
    static constexpr void (*kLoops[])(const Source*, Destination*, size_t) = {
        ConvertPixels<Source, Destination, 3, 3, false>, ConvertPixels<Source, Destination, 3, 3, true>,
        ConvertPixels<Source, Destination, 3, 4, false>, ConvertPixels<Source, Destination, 3, 4, true>,
        ConvertPixels<Source, Destination, 4, 3, false>, ConvertPixels<Source, Destination, 4, 3, true>,
        ConvertPixels<Source, Destination, 4, 4, false>, ConvertPixels<Source, Destination, 4, 4, true>,
    };
    // Both channel counts must be 3 or 4. Four channels to three with a swap give 1 * 4 + 0 * 2 +
    // 1 = 5, the entry <4, 3, true>.
    kLoops[(sourceChannels - 3) * 4 + (destinationChannels - 3) * 2 + isSwapped](
        static_cast<const Source*>(source), static_cast<Destination*>(destination), count);
}

} // namespace

int KNyxImagePixelFormat::ChannelSize() const
{
    // The shift gives 1, 2 and 4 bytes for the values 0, 1 and 2. The range is tested first
    // because the enum may hold any int.
    return mComponentEncoding >= e8Bit && mComponentEncoding <= e32BitFloat ? 1 << mComponentEncoding : 0;
}

int KNyxImagePixelFormat::ChannelNumber() const
{
    if (mPixelEncoding < eRGB || mPixelEncoding > eBGRA)
        return 0;
    return mPixelEncoding == eRGB || mPixelEncoding == eBGR ? 3 : 4;
}

void KNyxImagePixelFormat::ConvertData(const void* source, const KNyxImagePixelFormat& sourceFormat,
                                       int width, int height, void* destination) const
{
    // A size of 0 marks an unknown encoding, which would index outside the tables below.
    if (sourceFormat.PixelSize() == 0 || PixelSize() == 0 || width <= 0 || height <= 0)
        return;
    static constexpr decltype(&Convert<uint8_t, uint8_t>) kConverters[3][3] = {
        {Convert<uint8_t, uint8_t>, Convert<uint8_t, uint16_t>, Convert<uint8_t, float>},
        {Convert<uint16_t, uint8_t>, Convert<uint16_t, uint16_t>, Convert<uint16_t, float>},
        {Convert<float, uint8_t>, Convert<float, uint16_t>, Convert<float, float>},
    };
    // Both BGR layouts come after the RGB ones in the enum. RGBA to BGRA differs and swaps; BGR to
    // BGRA doesn't.
    const bool isSwapped = (mPixelEncoding >= eBGR) != (sourceFormat.mPixelEncoding >= eBGR);
    // The source picks the row and the destination the column. The sides are widened before they
    // are multiplied: 50000 by 50000 pixels would overflow an int.
    kConverters[sourceFormat.mComponentEncoding][mComponentEncoding](source, sourceFormat.ChannelNumber(),
                                                                     destination, ChannelNumber(), isSwapped,
                                                                     size_t(width) * size_t(height));
}

} // namespace nyxsdk_cm_infra
