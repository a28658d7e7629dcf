#pragma once

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fstream>
#include <malloc.h>

/// Registers a subject and its yardstick; the table shows how many times the yardstick's time the subject
/// takes. Both are callables that take a benchmark::State&.
#define NYX_BENCHMARK(name, subject, yardstick)                                                              \
    static auto* const gSubject##name = benchmark::RegisterBenchmark(#name, subject);                        \
    static auto* const gYardstick##name = benchmark::RegisterBenchmark(#name ":yardstick", yardstick)

/// Runs the work once before it is measured, so that memory and disk caches are equally warm for all.
template <class Work>
void Measure(benchmark::State& state, Work work)
{
    work();
    for (auto _ : state)
        work();
}

/// As Measure, with a step before each run that does not count.
template <class Prepare, class Work>
void Measure(benchmark::State& state, Prepare prepare, Work work)
{
    work();
    for (auto _ : state) {
        state.PauseTiming();
        prepare();
        state.ResumeTiming();
        work();
    }
}

/// "VmRSS:" is what the process holds, "VmHWM:" the most since the last reset.
inline double GetProcessMegabytes(std::string_view figure)
{
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;) {
        if (word == figure)
            status >> kilobytes;
    }
    return kilobytes * 1024 / 1e6;
}

/// The most memory that the process holds during the work, beyond what it held before.
template <class Work>
double MeasurePeakMegabytes(Work work)
{
    malloc_trim(0);                                // what other benchmarks have left is no new memory
    std::ofstream("/proc/self/clear_refs") << "5"; // the reset
    const double before = GetProcessMegabytes("VmRSS:");
    work();
    return GetProcessMegabytes("VmHWM:") - before;
}

inline void Require(bool isTrue)
{
    if (!isTrue)
        std::abort();
}
