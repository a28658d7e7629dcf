/*
 * Times building, evaluating, storing and retrieving animation curves with keys a thirtieth of a
 * second apart. KFlatCurve is the yardstick for evaluation: a flat array with a binary search and
 * the cubic worked out by hand. It takes its key values and times from the same helpers as the
 * curve, so both evaluate the same input. The file benchmarks store 1,000 curves of 1,000 keys
 * through KNyx, and their yardsticks move as many raw key records with stdio.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/fileio/fields/field_file.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 1'000'000;
constexpr int64_t kPeriod = KTime::kTicksPerSecond / 30;

// A sawtooth: it rises by 0.25 a key up to 249.75 at key 999 and falls back to 0 at key 1000.
float ValueAt(int key) { return float(key % 1000) * 0.25f; }

/// Keys in a flat array, with the same smooth tangents.
struct KFlatCurve
{
    struct KFlatKey
    {
        int64_t time;
        float value;
    };

    // The slope is in value per second; the two keys must differ in time, or this divides by zero.
    double GetSlope(size_t first, size_t last) const
    {
        return (double(keys[last].value) - keys[first].value) /
               (double(keys[last].time - keys[first].time) / kTicks);
    }
    // The mean of the slopes to both neighbours, or the one slope there is at either end. At key
    // 999 that is (7.5 - 7492.5) / 2 = -3742.5. A lone key has no neighbour, but Evaluate returns
    // before it gets here.
    double GetSmoothSlope(size_t key) const
    {
        size_t before = key > 0 ? key - 1 : key, after = key + 1 < keys.size() ? key + 1 : key;
        double toLeft = before < key ? GetSlope(before, key) : GetSlope(key, after);
        return (toLeft + (key < after ? GetSlope(key, after) : toLeft)) / 2;
    }
    float Evaluate(int64_t time) const
    {
        // next is the first key after time, so a time right on a key takes that key as the left
        // one. Before the first key and from the last key on, the end values hold. There has to be
        // at least one key.
        auto next = std::upper_bound(keys.begin(), keys.end(), time,
                                     [](int64_t time, const KFlatKey& key) { return time < key.time; });
        if (next == keys.begin() || next == keys.end())
            return next == keys.begin() ? next->value : keys.back().value;
        size_t key = size_t(next - keys.begin()) - 1;
        double length = double(next->time - keys[key].time);
        double u = double(time - keys[key].time) / length;
        double third = length / kTicks / 3;
        double p0 = keys[key].value, p3 = next->value;
        // The tangents become Bezier control points a third of the way in, and repeated mixing
        // then gives the point at u. Between keys 0 and 1 both slopes are 7.5 and third is 1/90
        // second, which gives 0, 0.083, 0.167 and 0.25, a straight line.
        double p1 = p0 + GetSmoothSlope(key) * third, p2 = p3 - GetSmoothSlope(key + 1) * third;
        auto mix = [u](double a, double b) { return a + (b - a) * u; };
        double a = mix(p0, p1), b = mix(p1, p2), c = mix(p2, p3);
        return float(mix(mix(a, b), mix(b, c)));
    }

    static constexpr double kTicks = double(KTime::kTicksPerSecond);
    std::vector<KFlatKey> keys;
};

void AppendToCurve(benchmark::State& state)
{
    for (auto _ : state) {
        KFCurve curve;
        for (int i = 0; i < kCount; ++i)
            curve.KeyAppendFast(kPeriod * i, ValueAt(i));
        benchmark::DoNotOptimize(curve.KeyGetCount());
    }
}

void AppendToVector(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<KFCurveKey> keys;
        KFCurveKey key;
        key.Set(0, 0);
        for (int i = 0; i < kCount; ++i) {
            key.SetTime(kPeriod * i);
            key.SetValue(ValueAt(i));
            keys.push_back(key);
        }
        benchmark::DoNotOptimize(keys.data());
    }
}

std::vector<int64_t> Times(bool isRandom)
{
    // The fixed seed gives the subject and the yardstick the same times.
    std::mt19937_64 random(1);
    std::vector<int64_t> times(kCount);
    for (int i = 0; i < kCount; ++i)
        times[i] = isRandom ? int64_t(random() % uint64_t(kPeriod * kCount)) : kPeriod * i + kPeriod / 3;
    return times;
}

template <bool isRandom>
void EvaluateCurve(benchmark::State& state)
{
    KFCurve curve;
    for (int i = 0; i < kCount; ++i)
        curve.KeyAppendFast(kPeriod * i, ValueAt(i));
    std::vector<int64_t> times = Times(isRandom);
    for (auto _ : state) {
        // Carried from call to call within a pass and back at 0 for the next.
        int last = 0;
        for (int64_t time : times)
            benchmark::DoNotOptimize(curve.Evaluate(time, &last));
    }
}

template <bool isRandom>
void EvaluateFlatCurve(benchmark::State& state)
{
    KFlatCurve curve;
    for (int i = 0; i < kCount; ++i)
        curve.keys.push_back({kPeriod * i, ValueAt(i)});
    std::vector<int64_t> times = Times(isRandom);
    for (auto _ : state) {
        for (int64_t time : times)
            benchmark::DoNotOptimize(curve.Evaluate(time));
    }
}

// ---- Files

constexpr int kCurves = 1000;
constexpr int kCurveKeys = 1000;

/// The name of a file that goes with the object.
struct KBenchPath
{
    // The process id keeps processes that run at the same time from using one file.
    explicit KBenchPath(const char* name)
        : text((std::filesystem::temp_directory_path() / name).string() + std::to_string(getpid()) + ".nyx")
    {}
    ~KBenchPath() { std::remove(text.c_str()); }
    operator const char*() const { return text.c_str(); }

    const std::string text;
};

void StoreCurves(const char* path)
{
    KFCurve curve;
    for (int i = 0; i < kCurveKeys; ++i)
        curve.KeyAppendFast(kPeriod * i, ValueAt(i));
    KNyx file;
    file.ProjectCreate(path, nullptr, true, false);
    for (int i = 0; i < kCurves; ++i) {
        file.FieldWriteBegin("Channel");
        file.FieldWriteBlockBegin();
        curve.NyxStore(&file);
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
    }
    file.ProjectClose();
}

void RetrieveCurves(const char* path)
{
    KNyx file;
    file.ProjectOpen(path, nullptr);
    int keys = 0;
    // Reads fields until there is no further one; the key total below shows whether all 1,000,000
    // came back.
    while (file.FieldReadBegin("Channel")) {
        file.FieldReadBlockBegin();
        std::unique_ptr<KFCurve> curve(KFCurveCreate(&file, false, false));
        keys += curve->KeyGetCount();
        file.FieldReadBlockEnd();
        file.FieldReadEnd();
    }
    if (keys != kCurves * kCurveKeys)
        std::abort();
}

void WriteRecords(const char* path)
{
    std::vector<KFCurveKey> keys(kCurveKeys);
    std::FILE* file = std::fopen(path, "wb");
    for (int i = 0; i < kCurves; ++i)
        std::fwrite(keys.data(), sizeof(KFCurveKey), keys.size(), file);
    std::fclose(file);
}

void ReadRecords(const char* path)
{
    std::FILE* file = std::fopen(path, "rb");
    for (int i = 0; i < kCurves; ++i) {
        std::vector<KFCurveKey> keys(kCurveKeys);
        benchmark::DoNotOptimize(
            std::fread(static_cast<void*>(keys.data()), sizeof(KFCurveKey), keys.size(), file));
    }
    std::fclose(file);
}

template <auto write>
void Write(benchmark::State& state)
{
    KBenchPath path("curves");
    for (auto _ : state)
        write(path);
}

template <auto write, auto read>
void Read(benchmark::State& state)
{
    KBenchPath path("curves");
    // Stored once before the timing, so that the loop has a file to read.
    write(path);
    for (auto _ : state)
        read(path);
}

} // namespace

NYX_BENCHMARK(CurveAppend, AppendToCurve, AppendToVector);
NYX_BENCHMARK(CurveEvaluateRising, EvaluateCurve<false>, EvaluateFlatCurve<false>);
NYX_BENCHMARK(CurveEvaluateRandom, EvaluateCurve<true>, EvaluateFlatCurve<true>);
NYX_BENCHMARK(CurveStore, Write<StoreCurves>, Write<WriteRecords>);
// The parentheses keep the macro from taking the comma between the template arguments as its own.
NYX_BENCHMARK(CurveRetrieve, (Read<StoreCurves, RetrieveCurves>), (Read<WriteRecords, ReadRecords>));
