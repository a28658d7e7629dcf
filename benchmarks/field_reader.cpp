#include "benchmarks/bench.h"

#include "nyxfilesdk/base/allocation.h"
#include "nyxfilesdk/fileio/field_file.h"

#include <unistd.h>
#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kRecords = 1'000'000;
constexpr int kDoubles = 10'000'000;

std::string GetPath(const char* name)
{
    return (std::filesystem::temp_directory_path() / name).string() + std::to_string(getpid()) + ".nyx";
}

/// A file with what the function writes, removed at the end.
class KBenchFile
{
public:
    template <class Write>
    explicit KBenchFile(const char* name, Write write) : mPath(GetPath(name))
    {
        KNyx file;
        file.Nyx7Support(true);
        file.ProjectCreate(mPath.c_str(), nullptr, true, false);
        write(file);
        file.ProjectClose();
    }
    ~KBenchFile() { std::remove(mPath.c_str()); }

    void ReadBytes() const
    {
        std::unique_ptr<std::FILE, decltype(&std::fclose)> file(std::fopen(mPath.c_str(), "rb"), std::fclose);
        std::vector<char> bytes(std::filesystem::file_size(mPath));
        benchmark::DoNotOptimize(std::fread(bytes.data(), 1, bytes.size(), file.get()));
    }

    const std::string mPath;
};

void WriteRecords(KNyx& file)
{
    for (int i = 0; i < kRecords; ++i) {
        file.FieldWriteBegin("P");
        file.FieldWriteI(i);
        file.FieldWriteI(7);
        file.FieldWriteD(i * 0.5);
        file.FieldWriteD(1);
        file.FieldWriteD(2);
        file.FieldWriteD(3);
        file.FieldWriteEnd();
    }
}

void ReadRecords(benchmark::State& state)
{
    KBenchFile source("records", WriteRecords);
    for (auto _ : state) {
        KNyx file;
        file.ProjectOpen(source.mPath.c_str(), nullptr);
        double sum = 0;
        while (file.FieldReadBegin("P")) {
            sum += file.FieldReadI() + file.FieldReadI();
            sum += file.FieldReadD() + file.FieldReadD() + file.FieldReadD() + file.FieldReadD();
            file.FieldReadEnd();
        }
        if (sum < kRecords)
            std::abort();
    }
}

void ReadRecordBytes(benchmark::State& state)
{
    KBenchFile source("records", WriteRecords);
    for (auto _ : state)
        source.ReadBytes();
}

void WriteDoubles(KNyx& file)
{
    std::vector<double> values(kDoubles);
    for (int i = 0; i < kDoubles; ++i)
        values[size_t(i)] = i % 1000 * 0.25;
    file.FieldWriteBegin("Vertices");
    file.FieldWriteArrayD(kDoubles, values.data());
    file.FieldWriteEnd();
}

void WriteDeflatedDoubles(KNyx& file)
{
    file.CompressArrays(true);
    WriteDoubles(file);
}

template <void (*Write)(KNyx&)>
void ReadDoubles(benchmark::State& state)
{
    KBenchFile source("doubles", Write);
    for (auto _ : state) {
        KNyx file;
        file.ProjectOpen(source.mPath.c_str(), nullptr);
        int count = 0;
        file.FieldReadBegin("Vertices");
        if (file.FieldReadArrayD(count)[kDoubles - 1] != 249.75 || count != kDoubles)
            std::abort();
    }
}

void ReadDoubleBytes(benchmark::State& state)
{
    KBenchFile source("doubles", WriteDoubles);
    for (auto _ : state)
        source.ReadBytes();
}

void Inflate(benchmark::State& state)
{
    std::vector<double> values(kDoubles);
    for (int i = 0; i < kDoubles; ++i)
        values[size_t(i)] = i % 1000 * 0.25;
    uLongf size = kDoubles * sizeof(double);
    uLongf deflatedSize = compressBound(size);
    std::vector<Bytef> deflated(deflatedSize);
    compress2(deflated.data(), &deflatedSize, reinterpret_cast<Bytef*>(values.data()), size, 3);
    for (auto _ : state) {
        std::vector<double> inflated(kDoubles);
        uncompress(reinterpret_cast<Bytef*>(inflated.data()), &size, deflated.data(), deflatedSize);
    }
}

} // namespace

NYX_BENCHMARK(FieldReadRecords, ReadRecords, ReadRecordBytes);
NYX_BENCHMARK(FieldReadArray, ReadDoubles<WriteDoubles>, ReadDoubleBytes);
NYX_BENCHMARK(FieldReadDeflatedArray, ReadDoubles<WriteDeflatedDoubles>, Inflate);
