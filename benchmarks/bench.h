#pragma once

#include <benchmark/benchmark.h>

/// Registers a subject and its yardstick; the table shows how many times the yardstick's time the subject
/// takes. Both are callables that take a benchmark::State&.
#define NYX_BENCHMARK(name, subject, yardstick)                                                              \
    static auto* const gSubject##name = benchmark::RegisterBenchmark(#name, subject);                        \
    static auto* const gYardstick##name = benchmark::RegisterBenchmark(#name ":yardstick", yardstick)
