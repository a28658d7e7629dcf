/*
 * Times reading back what the field writer stored: a million records, a plain array or a deflated
 * one. ReadFile builds both sides of most pairs, with a parser given for the library and without
 * one for a plain fread of the same file. The deflated array is set against zlib inflating equal
 * values from memory. Files and packed data are prepared once, before the timing.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/fileio/fields/field_file.h"
#include "tests/temporary_folder.h"

#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kRecordCount = 1'000'000;
constexpr int kValueCount = 10'000'000;

std::vector<double> MakeValues()
{
    std::vector<double> values(kValueCount);
    for (int i = 0; i < kValueCount; ++i)
        values[size_t(i)] = i % 1000 * 0.25;
    return values;
}

void WriteRecords(KNyx& file)
{
    for (int i = 0; i < kRecordCount; ++i) {
        file.FieldWriteBegin("Keys");
        file.FieldWriteI(i);
        for (int j = 0; j < 5; ++j)
            file.FieldWriteD(i + j);
        file.FieldWriteEnd();
    }
}

void ReadRecords(KNyx& file)
{
    // The sum uses what is read and proves that records were found: the ints alone add up to about
    // 5e11, while a loop that ends at once leaves 0 and aborts.
    double sum = 0;
    while (file.FieldReadBegin("Keys")) {
        sum += file.FieldReadI();
        for (int i = 0; i < 5; ++i)
            sum += file.FieldReadD();
        file.FieldReadEnd();
    }
    if (sum < kRecordCount)
        std::abort();
}

void WriteArray(KNyx& file)
{
    file.FieldWriteBegin("Vertices");
    // The temporary vector lives until the end of this statement, so the pointer is valid for the
    // whole call.
    file.FieldWriteArrayD(kValueCount, MakeValues().data());
    file.FieldWriteEnd();
}

void WriteDeflatedArray(KNyx& file)
{
    file.CompressArrays(true);
    WriteArray(file);
}

void ReadArray(KNyx& file)
{
    int count = 0;
    file.FieldReadBegin("Vertices");
    // The last index is 9,999,999, whose remainder 999 times 0.25 is 249.75. The order of the two
    // tests matters, because the read on the left is what fills count.
    if (file.FieldReadArrayD(count)[kValueCount - 1] != 249.75 || count != kValueCount)
        std::abort();
}

/// Opens a file that one function has written and reads it with the other; without that, reads its bytes.
auto ReadFile(void (*write)(KNyx&), void (*read)(KNyx&) = nullptr)
{
    // Captures the two function pointers by value, since the parameters are gone when the
    // benchmark runs.
    return [=](benchmark::State& state) {
        KTemporaryFolder folder;
        const std::string path = folder / "a.nyx";
        KNyx file;
        file.Nyx7Support(true);
        file.ProjectCreate(path.c_str(), nullptr, true, false);
        write(file);
        file.ProjectClose();
        Measure(state, [&] {
            if (read) {
                file.ProjectOpen(path.c_str(), nullptr);
                read(file);
                file.ProjectClose();
                return;
            }
            const size_t size = std::filesystem::file_size(path);
            // The buffer is left uninitialized, so that clearing it does not add to the time of
            // the read.
            const auto bytes = std::make_unique_for_overwrite<char[]>(size);
            std::FILE* stream = std::fopen(path.c_str(), "rb");
            benchmark::DoNotOptimize(std::fread(bytes.get(), 1, size, stream));
            std::fclose(stream);
        });
    };
}

void InflateArray(benchmark::State& state)
{
    const std::vector<double> values = MakeValues();
    uLongf size = kValueCount * sizeof(double);
    uLongf deflatedSize = compressBound(size);
    std::vector<Bytef> deflated(deflatedSize);
    compress2(deflated.data(), &deflatedSize, reinterpret_cast<const Bytef*>(values.data()), size, 3);
    // uncompress takes the room from size and writes the inflated length back. That is 80,000,000
    // bytes both times, so the variable is still right for the next run.
    Measure(state, [&] {
        const auto inflated = std::make_unique_for_overwrite<Bytef[]>(size);
        uncompress(inflated.get(), &size, deflated.data(), deflatedSize);
    });
}

} // namespace

NYX_BENCHMARK(FieldReadRecords, ReadFile(WriteRecords, ReadRecords), ReadFile(WriteRecords));
NYX_BENCHMARK(FieldReadArray, ReadFile(WriteArray, ReadArray), ReadFile(WriteArray));
NYX_BENCHMARK(FieldReadDeflatedArray, ReadFile(WriteDeflatedArray, ReadArray), InflateArray);
