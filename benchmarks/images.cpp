/*
 * Times two image tasks on a square of 8192 pixels a side: swapping the channel order, against a
 * memcpy of the same 268,435,456 bytes, and loading a TIFF file, against the TIFF library called
 * directly. ReadPicture makes and saves the picture once and then times the reader it is given, so
 * both readers get the same content.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/utilities/images/image.h"
#include "tests/temporary_folder.h"

#include <cstring>
#include <vector>

#include <tiffio.h>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kSide = 8192;

void ConvertOrder(benchmark::State& state)
{
    using Format = KNyxImagePixelFormat;
    const std::vector<char> source(4 * kSide * kSide, 'x');
    std::vector<char> target(source.size());
    Measure(state, [&] {
        Format(Format::e8Bit, Format::eRGBA)
            .ConvertData(source.data(), {Format::e8Bit, Format::eBGRA}, kSide, kSide, target.data());
        // Makes the compiler treat the target as read, so it cannot drop the writes.
        benchmark::ClobberMemory();
    });
}

void CopyPixels(benchmark::State& state)
{
    const std::vector<char> source(4 * kSide * kSide, 'x');
    std::vector<char> target(source.size());
    Measure(state, [&] {
        std::memcpy(target.data(), source.data(), source.size());
        benchmark::ClobberMemory();
    });
}

/// Measures how long it takes to read a large picture with the function, which gets its name.
template <class Read>
void ReadPicture(benchmark::State& state, Read read)
{
    KTemporaryFolder folder;
    const std::string name = folder / "large.tif";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxRawImage* image = KNyxRawImage::Create(manager, "");
    image->Init({}, kSide, kSide);
    unsigned char* pixels = image->WriteLock(0, 0)->mData;
    // Eight neighbouring bytes share a value, and the sequence shifts after 1024 bytes: bytes 0 to
    // 7 are 0, 8 to 15 are 1, and 1024 to 1031 are 128 ^ 1 = 129.
    for (size_t i = 0; i < 4 * kSide * kSide; ++i)
        pixels[i] = (unsigned char)((i >> 10) ^ (i >> 3)); // packs to about a quarter
    image->Save(name.c_str());
    image->Destroy();
    Measure(state, [&] { read(manager, name.c_str()); });
    manager->Destroy();
}

void LoadImage(benchmark::State& state)
{
    ReadPicture(state, [&](KNyxSdkManager* manager, const char* name) {
        KNyxRawImage* image = KNyxRawImage::Create(manager, "");
        if (!image->Load(name))
            state.SkipWithError("not loaded");
        image->Destroy();
    });
}

void ReadWithTiffLibrary(benchmark::State& state)
{
    ReadPicture(state, [](KNyxSdkManager*, const char* name) {
        TIFF* tiff = TIFFOpen(name, "r");
        auto* pixels = static_cast<uint32_t*>(std::calloc(kSide * kSide, 4));
        // Without the orientation the library would put the bottom row first. The last argument
        // makes it stop at the first error. Allocating and freeing the pixels is timed here, as
        // creating and destroying the image is in LoadImage.
        TIFFReadRGBAImageOriented(tiff, kSide, kSide, pixels, ORIENTATION_TOPLEFT, true);
        std::free(pixels);
        TIFFClose(tiff);
    });
}

} // namespace

NYX_BENCHMARK(PixelOrder, ConvertOrder, CopyPixels);
NYX_BENCHMARK(LoadTiff, LoadImage, ReadWithTiffLibrary);
