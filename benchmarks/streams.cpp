/*
 * Measures the SDK's file streams against the C library's on the same amounts of data. Whole files
 * of 256 MiB are written and read in pieces of 4096 bytes, and a million small records are written
 * with a jump back to patch each one. Enciphered writing is set beside the SDK's own plain stream,
 * so the difference is the cost of the other file class. Each benchmark works in its own temporary
 * folder, and the measured functions open their files themselves.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/fileio/streams/chained_file.h"
#include "nyxfilesdk/fileio/streams/encrypted_file.h"
#include "tests/temporary_folder.h"

#include <cstdio>
#include <fstream>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr size_t kPieceSize = 4096;
// 256 MiB in pieces of 4 KiB, which makes 65,536 of them.
constexpr size_t kPieceCount = (256 << 20) / kPieceSize;
constexpr int kRecordCount = 1'000'000;
constexpr size_t kRecordSize = 74;

const std::vector<char> gPiece(kPieceSize, 'x');

void WriteStream(benchmark::State& state)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        KChainedFile file;
        file.Open((folder / "a").c_str(), "wb");
        for (size_t i = 0; i < kPieceCount; ++i)
            file.Write(gPiece.data(), kPieceSize);
        file.Close();
    });
}

void WriteStandard(benchmark::State& state)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "a").c_str(), "wb");
        for (size_t i = 0; i < kPieceCount; ++i)
            std::fwrite(gPiece.data(), 1, kPieceSize, file);
        std::fclose(file);
    });
}

void ReadStream(benchmark::State& state)
{
    KTemporaryFolder folder;
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // first read.
    std::ofstream((folder / "a")) << std::string(kPieceCount * kPieceSize, 'x');
    std::vector<char> piece(kPieceSize);
    Measure(state, [&] {
        KChainedFile file;
        file.Open((folder / "a").c_str(), "rb");
        // Ends when nothing more is read. The file is a whole number of pieces, so no short one
        // comes last.
        while (file.Read(piece.data(), kPieceSize))
            benchmark::DoNotOptimize(piece.data());
    });
}

void ReadStandard(benchmark::State& state)
{
    KTemporaryFolder folder;
    std::ofstream((folder / "a")) << std::string(kPieceCount * kPieceSize, 'x');
    std::vector<char> piece(kPieceSize);
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "a").c_str(), "rb");
        while (std::fread(piece.data(), 1, kPieceSize, file))
            benchmark::DoNotOptimize(piece.data());
        std::fclose(file);
    });
}

/// Records whose first bytes are written again once their end is known.
void PatchHeaders(benchmark::State& state)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        KChainedFile file;
        file.Open((folder / "a").c_str(), "w+b");
        for (int i = 0; i < kRecordCount; ++i) {
            // The first record starts at 0 and ends at 74; its end is written over its first bytes
            // at 0, and the next record starts at 74.
            long start = file.GetPosition();
            file.Write(gPiece.data(), kRecordSize);
            long end = file.GetPosition();
            file.SetPosition(start);
            file.Write(&end, sizeof(end));
            // Without the way back, the next record would begin right behind the patched bytes and
            // overwrite this one.
            file.SetPosition(end);
        }
        file.Close();
    });
}

// Leaves a file of the same 74,000,000 bytes as PatchHeaders, but writes straight on without going
// back.
void WriteRecordsStandard(benchmark::State& state)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "a").c_str(), "w+b");
        for (int i = 0; i < kRecordCount; ++i)
            std::fwrite(gPiece.data(), 1, kRecordSize, file);
        std::fclose(file);
    });
}

void WriteEnciphered(benchmark::State& state)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        // Made inside the measured function, as the file in WriteStream is, so that the two differ
        // only in the class of the file.
        KEncryptedFile file("0123456789abcdef", 0, nullptr, KChainedFile::eNone, true);
        file.Open((folder / "a").c_str(), "wb");
        for (size_t i = 0; i < kPieceCount; ++i)
            file.Write(gPiece.data(), kPieceSize);
        file.Close();
    });
}

} // namespace

NYX_BENCHMARK(StreamWrite, WriteStream, WriteStandard);
NYX_BENCHMARK(StreamRead, ReadStream, ReadStandard);
NYX_BENCHMARK(StreamPatchedHeaders, PatchHeaders, WriteRecordsStandard);
NYX_BENCHMARK(StreamEnciphered, WriteEnciphered, WriteStream);
