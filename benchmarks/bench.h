#pragma once

#include <benchmark/benchmark.h>

#include <cstdlib>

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

inline void Require(bool isTrue)
{
    if (!isTrue)
        std::abort();
}
