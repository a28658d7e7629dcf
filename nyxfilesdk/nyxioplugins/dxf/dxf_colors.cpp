/*
 * Converts between palette indices and RGB triples without keeping any state. Both directions rely
 * on one layout: named colours below index 10, then ten shades for each hue, then greys from 250.
 * Towards RGB, values are looked up and multiplied; back from it, the proportions of the channels
 * are compared with bounds that lie between the palette's own values.
 */
#include "nyxfilesdk/nyxioplugins/dxf/dxf_colors.h"

#include "nyxfilesdk/nyxioplugins/dxf/dxf_reader.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_writer.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr int kFirstHue = 10, kFirstGrey = 250;
constexpr int kHuesPerChannel = 8, kHueCount = 3 * kHuesPerChannel, kShadesPerHue = 10;

// clang-format off
constexpr double kNamed[][3] = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 1, 1}, {0, 0, 1}, {1, 0, 1}, {1, 1, 1},
                                {0.502, 0.502, 0.502}, {0.753, 0.753, 0.753}};
/// In quarters, on the way from one channel's hue to the next one's.
constexpr int kRamps[3][kHuesPerChannel] = {{4, 4, 4, 4, 4, 3, 2, 1},
                                            {0, 1, 2, 3, 4, 4, 4, 4},
                                            {0, 0, 0, 0, 0, 0, 0, 0}};
constexpr double kBrightnesses[]     = {1, 0.65, 0.5, 0.3, 0.15};
constexpr double kBrightnessBounds[] = {0.85, 0.6, 0.4, 0.2};
constexpr double kGreyBounds[]       = {0.4, 0.53, 0.66, 0.8, 0.93};
// clang-format on

} // namespace

void KNyxReaderDxf::TranslateColor(int index, KDxfColor& color)
{
    if (!IsInDxfPalette(index))
        return;
    for (int channel = 0; channel < 3; ++channel) {
        if (index < kFirstHue) {
            color[channel] = kNamed[index - 1][channel];
        } else if (index >= kFirstGrey) {
            color[channel] = 0.33 + 0.134 * (index - kFirstGrey);
        } else {
            const int hue = (index - kFirstHue) / kShadesPerHue, shade = index % kShadesPerHue;
            // Index 33 is hue 2, shade 3: red gets step 4, green 2, blue 0. The odd shade moves
            // each halfway to white, giving 1, 0.75 and 0.5, and brightness 0.65 turns these into
            // 0.65, 0.4875 and 0.325.
            const int step = kRamps[(channel + 3 - hue / kHuesPerChannel) % 3][hue % kHuesPerChannel];
            color[channel] = (step * 0.25 + (shade % 2 ? (4 - step) * 0.125 : 0)) * kBrightnesses[shade / 2];
        }
    }
}

int KNyxWriterDxf::GetACIFromColor(const KDxfColor& color)
{
    const double rgb[] = {color[0], color[1], color[2]};
    const auto [red, green, blue] = rgb;
    for (int index = 1; index < kFirstHue; ++index) {
        if (std::ranges::equal(rgb, kNamed[index - 1]))
            return index;
    }
    // Has to precede the division by the largest channel, which is 0 here.
    if (red == 0 && green == 0 && blue == 0)
        return kFirstGrey;

    // Of equal channels the earlier one ranks higher.
    const int largest = red >= green && red >= blue ? 0 : green >= blue ? 1 : 2;
    const int first = largest == 0 ? 1 : 0, second = 3 - largest - first;
    const int middle = rgb[first] >= rgb[second] ? first : second;
    const double white = rgb[3 - largest - middle] / rgb[largest];
    if (white > 0.8) {
        const double mean = (red + green + blue) / 3;
        return kFirstGrey + int(std::ranges::count_if(kGreyBounds, [&](double at) { return mean >= at; }));
    }

    // Adding kHueCount keeps the sum positive when a red leans towards blue. For (0.65, 0.4875,
    // 0.325), white is 0.5 and the middle ratio 0.75 passes two of the four bounds, so hue 26
    // wraps to 2; with one brightness bound met and white above 0.2, the result is 10 + 20 + 2 + 1
    // = 33.
    int hue = largest * kHuesPerChannel + kHueCount;
    for (int eighths : {1, 3, 5, 7}) {
        if (rgb[middle] / rgb[largest] > white + (1 - white) * eighths / 8)
            hue += middle == (largest + 1) % 3 ? 1 : -1;
    }
    const auto darkness =
        std::ranges::count_if(kBrightnessBounds, [&](double at) { return rgb[largest] <= at; });
    return kFirstHue + hue % kHueCount * kShadesPerHue + 2 * int(darkness) + (white > 0.2);
}

} // namespace nyxsdk_cm_infra
