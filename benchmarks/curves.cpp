#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/curve.h"

#include <algorithm>
#include <random>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 1'000'000;
constexpr int64_t kPeriod = KTime::kTicksPerSecond / 30;

float ValueAt(int key) { return float(key % 1000) * 0.25f; }

/// Keys in a flat array, with the same smooth tangents.
struct KFlatCurve
{
    struct KFlatKey
    {
        int64_t time;
        float value;
    };

    double GetSlope(size_t first, size_t last) const
    {
        return (double(keys[last].value) - keys[first].value) /
               (double(keys[last].time - keys[first].time) / kTicks);
    }
    double GetSmoothSlope(size_t key) const
    {
        size_t before = key > 0 ? key - 1 : key, after = key + 1 < keys.size() ? key + 1 : key;
        double toLeft = before < key ? GetSlope(before, key) : GetSlope(key, after);
        return (toLeft + (key < after ? GetSlope(key, after) : toLeft)) / 2;
    }
    float Evaluate(int64_t time) const
    {
        auto next = std::upper_bound(keys.begin(), keys.end(), time,
                                     [](int64_t time, const KFlatKey& key) { return time < key.time; });
        if (next == keys.begin() || next == keys.end())
            return next == keys.begin() ? next->value : keys.back().value;
        size_t key = size_t(next - keys.begin()) - 1;
        double length = double(next->time - keys[key].time);
        double u = double(time - keys[key].time) / length;
        double third = length / kTicks / 3;
        double p0 = keys[key].value, p3 = next->value;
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

} // namespace

NYX_BENCHMARK(CurveAppend, AppendToCurve, AppendToVector);
NYX_BENCHMARK(CurveEvaluateRising, EvaluateCurve<false>, EvaluateFlatCurve<false>);
NYX_BENCHMARK(CurveEvaluateRandom, EvaluateCurve<true>, EvaluateFlatCurve<true>);
