/*
 * Times how fast the field writer puts out a million small records or one array of ten million
 * doubles, the array both plain and deflated. The yardsticks write as many bytes with fwrite, or
 * deflate the same values with zlib in memory. A new KBareFile is made in each run, so opening and
 * closing the file count on the library's side just as fopen and fclose do on the other.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "tests/temporary_folder.h"

#include <cstdio>
#include <cstdlib>
#include <vector>

#include <zlib.h>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kRecordCount = 1'000'000;
// The sum is 67 bytes. A double takes nine and an int five, one more than the bare value.
constexpr size_t kRecordSize = 13 + 4 + 5 * 9 + 5; // header, name, five doubles, an int
constexpr int kValueCount = 10'000'000;

/// A binary field file without headers, so that nothing but records is measured.
class KBareFile : public KNyx
{
public:
    // Sets the state by hand where ProjectCreate would otherwise do it. The reference mState is
    // bound before this body runs, and the mode "w+b" empties the file, so a run never adds to the
    // output of the last one.
    explicit KBareFile(const std::string& name)
    {
        mState.mStream = std::make_unique<KChainedFile>();
        mState.mStream->Open(name.c_str(), "w+b");
        mState.mOpenMode = KNyxImpl::eCreated;
        mState.mIsBinary = true;
        Nyx7Support(true);
    }
    // Checks the result while the stream still exists: a run that failed or wrote nothing ends the
    // program instead of showing a good time.
    ~KBareFile() override
    {
        if (mState.HasError() || mState.mStream->GetPosition() == 0)
            std::abort();
    }

    KNyxImpl& mState = KNyxImpl::Of(*this);
};

void WriteRecords(benchmark::State& state)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        KBareFile file(folder / "a");
        for (int i = 0; i < kRecordCount; ++i) {
            file.FieldWriteBegin("Keys");
            file.FieldWriteI(i);
            for (int j = 0; j < 5; ++j)
                file.FieldWriteD(i + j);
            file.FieldWriteEnd();
        }
    });
}

void WriteRecordBytes(benchmark::State& state)
{
    KTemporaryFolder folder;
    std::vector<char> record(kRecordSize, 'x');
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "a").c_str(), "w+b");
        for (int i = 0; i < kRecordCount; ++i)
            std::fwrite(record.data(), 1, kRecordSize, file);
        std::fclose(file);
    });
}

std::vector<double> MakeValues()
{
    std::vector<double> values(kValueCount);
    // Values rise from 0 to 2,499,999.75 in quarters, which a double holds exactly, and none
    // repeats.
    for (int i = 0; i < kValueCount; ++i)
        values[size_t(i)] = i * 0.25;
    return values;
}

void WriteArray(benchmark::State& state, bool isCompressed)
{
    KTemporaryFolder folder;
    const std::vector<double> values = MakeValues();
    Measure(state, [&] {
        KBareFile file(folder / "a");
        file.CompressArrays(isCompressed);
        file.FieldWriteBegin("Vertices");
        file.FieldWriteArrayD(kValueCount, values.data());
        file.FieldWriteEnd();
    });
}

void WriteArrayBytes(benchmark::State& state)
{
    KTemporaryFolder folder;
    const std::vector<double> values = MakeValues();
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "a").c_str(), "w+b");
        std::fwrite(values.data(), sizeof(double), kValueCount, file);
        std::fclose(file);
    });
}

void DeflateArray(benchmark::State& state)
{
    const std::vector<double> values = MakeValues();
    std::vector<Bytef> deflated(compressBound(kValueCount * sizeof(double)));
    Measure(state, [&] {
        // compress2 takes the room in the buffer from this variable and leaves the packed size in
        // it, so it has to be set anew in each run. compressBound made the buffer large enough for
        // the worst case.
        uLongf size = deflated.size();
        compress2(deflated.data(), &size, reinterpret_cast<const Bytef*>(values.data()),
                  kValueCount * sizeof(double), 3);
    });
}

} // namespace

NYX_BENCHMARK(FieldWriteRecords, WriteRecords, WriteRecordBytes);
NYX_BENCHMARK(
    FieldWriteArray, [](benchmark::State& state) { WriteArray(state, false); }, WriteArrayBytes);
NYX_BENCHMARK(
    FieldWriteDeflatedArray, [](benchmark::State& state) { WriteArray(state, true); }, DeflateArray);
