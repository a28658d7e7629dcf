/*
 * Resizes a picture along one axis, making each new pixel a weighted mean of old ones. Resize
 * locks the source, gives the destination its new size and then locks that too. GetContributions
 * works out the weights once for each new position, and Resample applies them to all lines, in a
 * loop compiled for the channel type. The three colour channels are filtered, while alpha is set
 * to opaque.
 */
#include "nyxfilesdk/utilities/images/image.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

namespace
{

/// The pixels of the old picture that make one of the new one.
struct KContribution
{
    // The old position that weights[0] belongs to; weights[k] goes with first + k.
    int first;
    std::vector<double> weights; // with the sum 1
};

// The results need not add up to 1, as GetContributions divides by their sum. A pixel exactly at
// the support still counts: with the box filter and 0.5, one at distance 0.5 gets the full 1.
double GetKernel(KNyxImage::EScalingFilterMode mode, double distance, double support)
{
    distance = std::abs(distance);
    if (distance > support)
        return 0;
    switch (mode) {
    case KNyxImage::eBoxFilter:
        return 1;
    case KNyxImage::eTriangleFilter:
        return support - distance;
    default:
        return std::exp(-distance * distance / 2) / std::sqrt(2 * std::numbers::pi);
    }
}

// Both sizes must be at least 1. Resize refuses smaller new ones, and a buffered picture with an
// old size of 0 has no pixels to lock.
std::vector<KContribution> GetContributions(int newSize, int oldSize, KNyxImage::EScalingFilterMode mode,
                                            double filterWidth)
{
    // In the order of EScalingFilterMode. A mode outside it gets the support 1 here and the
    // Gaussian curve in GetKernel.
    constexpr double kSupports[] = {0.5, 1, 3};
    const double support = filterWidth > 0 && std::isfinite(filterWidth) ? filterWidth
                           : size_t(mode) < std::size(kSupports)         ? kSupports[mode]
                                                                         : 1;
    const double scale = double(newSize) / oldSize;
    // Shrinking widens the filter so that no old pixel is skipped: from 8 to 4 pixels the box
    // reaches 0.5 / 0.5 = 1 old pixel to either side. Enlarging leaves the width as it is.
    const double kernelScale = std::min(scale, 1.0);
    const double width = support / kernelScale;

    std::vector<KContribution> contributions(static_cast<size_t>(newSize));
    for (int i = 0; i < newSize; ++i) {
        const double centre = i / scale;
        // The limits are applied as doubles, since a very wide filter would give values that don't
        // fit an int.
        int first = int(std::max(std::floor(centre - width), 0.0));
        int last = int(std::min(std::ceil(centre + width), double(oldSize - 1)));
        // A centre between two pixels can reach one too many. Doubling 8 pixels with the triangle
        // filter gives i = 5 the centre 2.5 and the range 1 to 4, of which 4 is dropped. Both ends
        // lie beyond the kernel in such a case, so no weight is lost.
        if (last - first > 2 * std::ceil(width))
            first < std::ceil(width) ? ++first : --last;

        // From 8 to 4 pixels with the box filter, i = 1 has the centre 2 and the range 1 to 3. All
        // three weigh 0.5, which the sum 1.5 turns into a third each.
        KContribution& contribution = contributions[size_t(i)];
        double sum = 0;
        for (int j = first; j <= last; ++j) {
            contribution.weights.push_back(GetKernel(mode, (centre - j) * kernelScale, support) *
                                           kernelScale);
            sum += contribution.weights.back();
        }
        contribution.first = first;
        // Keeps the brightness at the borders, where part of the filter is cut off. A sum of 0
        // gives NaN here, which the single weight below replaces.
        for (double& weight : contribution.weights)
            weight /= sum;
        // A narrow filter may fall between two pixels.
        if (!(sum > 0))
            contribution = {std::min(int(std::lround(centre)), oldSize - 1), {1}};
    }
    return contributions;
}

/// Where a channel of a pixel lies: a line is a row when the width changes and a column when the height does.
template <class Channel>
struct KLines
{
    // Steps count channels, not bytes, as the pointer has the channel's type.
    Channel* Get(int position, int line) const
    {
        return data + size_t(position) * pixelStep + size_t(line) * lineStep;
    }

    Channel* data;
    size_t pixelStep, lineStep;
};

/// Adds the weighted pixels of neighbouring lines to their sums, three channels each.
template <class Channel>
void AddPixels(std::span<double> sums, const Channel* pixels, size_t lineStep, double weight)
{
    for (size_t line = 0; 3 * line < sums.size(); ++line) {
        for (size_t channel = 0; channel < 3; ++channel)
            sums[3 * line + channel] += pixels[line * lineStep + channel] * weight;
    }
}

template <class Channel>
void StorePixels(std::span<const double> sums, Channel* pixels, size_t lineStep, bool hasAlpha)
{
    // For the unsigned types -1 becomes the greatest value, 255 or 65535.
    constexpr Channel kOpaque = std::is_floating_point_v<Channel> ? Channel(1) : Channel(-1);
    for (size_t line = 0; 3 * line < sums.size(); ++line) {
        Channel* pixel = pixels + line * lineStep;
        // The conversion cuts off the fraction: 99.7 with the 0.5 from Resample is 100.2 and
        // becomes 100. No clamping is needed, as weights that are not negative and add up to 1
        // can't exceed the old maximum: 255.5 still gives 255.
        for (size_t channel = 0; channel < 3; ++channel)
            pixel[channel] = Channel(sums[3 * line + channel]);
        if (hasAlpha)
            pixel[3] = kOpaque;
    }
}

template <class Channel>
void Resample(const KNyxImageData& source, const KNyxImageData& destination, bool isWidth,
              const std::vector<KContribution>& contributions)
{
    const size_t channels = size_t(source.mFormat.ChannelNumber());
    auto getLines = [&](const KNyxImageData& image) {
        const size_t rowStep = size_t(image.mWidth) * channels;
        return KLines<Channel>{reinterpret_cast<Channel*>(image.mData), isWidth ? channels : rowStep,
                               isWidth ? rowStep : channels};
    };
    const KLines<Channel> from = getLines(source);
    const KLines<Channel> to = getLines(destination);
    const int lineCount = isWidth ? source.mHeight : source.mWidth;
    // Either way the pixels are visited in the order in which they lie in memory.
    const int linesAtOnce = isWidth ? 1 : lineCount;

    std::vector<double> sums(3 * size_t(linesAtOnce));
    for (int firstLine = 0; firstLine < lineCount; firstLine += linesAtOnce) {
        // When the height changes, one turn makes a whole new row: the sums hold three channels
        // for each column, and one old row after another is added to them.
        for (int i = 0; i < int(contributions.size()); ++i) {
            std::ranges::fill(sums, std::is_floating_point_v<Channel> ? 0 : 0.5); // so that they are rounded
            int position = contributions[size_t(i)].first;
            for (double weight : contributions[size_t(i)].weights)
                AddPixels(sums, from.Get(position++, firstLine), from.lineStep, weight);
            StorePixels(sums, to.Get(i, firstLine), to.lineStep, channels == 4);
        }
    }
}

} // namespace

bool KNyxImage::Resize(KNyxImage& destination, bool isWidth, int size, EScalingFilterMode mode,
                       double filterWidth) const
{
    const int width = Width.Get();
    const int height = Height.Get();
    if (size < 1 || size == (isWidth ? width : height))
        return false;
    // Setting the new size would drop the very pixels that are to be read, so a copy serves as the
    // source.
    if (&destination == this) {
        const KNyxObjectPtr<KNyxImage> copy(TypedClone(nullptr, eCloneCopy));
        const bool isDone = copy && copy->Resize(destination, isWidth, size, mode, filterWidth);
        // The failed attempt may have changed size and format already; the copy brings the old
        // picture back.
        if (!isDone && copy)
            destination.Init(*copy);
        return isDone;
    }
    return ReadPixels([&](const KNyxImageData& source) {
        // Has to come before the write lock, which makes the block fit these properties.
        destination.Init(source.mFormat, isWidth ? size : width, isWidth ? height : size);
        return destination.WritePixels([&](const KNyxImageData& target) {
            // The loops trust the source's format and the wanted size, so a destination that tells
            // anything else is refused before a pixel is written.
            if (target.mFormat != source.mFormat || target.mWidth != (isWidth ? size : width) ||
                target.mHeight != (isWidth ? height : size))
                return false;
            const auto contributions = GetContributions(size, isWidth ? width : height, mode, filterWidth);
            // The order has to follow the values of ComponentEncoding, which serve as the index.
            constexpr decltype(&Resample<uint8_t>) kLoops[] = {Resample<uint8_t>, Resample<uint16_t>,
                                                               Resample<float>};
            kLoops[source.mFormat.GetComponentEncoding()](source, target, isWidth, contributions);
            return true;
        });
    });
}

bool KNyxImage::ResizeImageWidth(KNyxImage& destination, int width, EScalingFilterMode mode,
                                 double filterWidth) const
{
    return Resize(destination, true, width, mode, filterWidth);
}

bool KNyxImage::ResizeImageHeight(KNyxImage& destination, int height, EScalingFilterMode mode,
                                  double filterWidth) const
{
    return Resize(destination, false, height, mode, filterWidth);
}

// Passing the picture as its own destination makes Resize work from a clone, so for a while there
// is memory for both.
bool KNyxImage::ResizeImageWidth(int width, EScalingFilterMode mode, double filterWidth)
{
    return Resize(*this, true, width, mode, filterWidth);
}

bool KNyxImage::ResizeImageHeight(int height, EScalingFilterMode mode, double filterWidth)
{
    return Resize(*this, false, height, mode, filterWidth);
}

} // namespace nyxsdk_cm_infra
