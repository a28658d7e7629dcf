/*
 * Transforms ten million points by one matrix, through KNyxXMatrix::MultT and by hand on a flat
 * array of doubles. Both work in place, so each pass starts from the results of the last.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/math/matrix.h"

#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr size_t kPoints = 10'000'000;

const KNyxXMatrix kMatrix({1, 2, 3}, {10, 20, 30}, {1, 1, 1});

void TransformPoints(benchmark::State& state)
{
    std::vector<KNyxVector4> points(kPoints, KNyxVector4(1, 2, 3));
    for (auto _ : state) {
        for (KNyxVector4& point : points)
            point = kMatrix.MultT(point);
        benchmark::ClobberMemory();
    }
}

void TransformFlatArray(benchmark::State& state)
{
    std::vector<double> points(4 * kPoints, 1);
    double m[16];
    KgeMatrixCopy(m, kMatrix);
    for (auto _ : state) {
        for (double *p = points.data(), *end = p + points.size(); p < end; p += 4) {
            // All three coordinates are read first because p[0] is overwritten while the next two
            // lines still need its old value.
            double x = p[0], y = p[1], z = p[2];
            p[0] = x * m[0] + y * m[4] + z * m[8] + m[12];
            p[1] = x * m[1] + y * m[5] + z * m[9] + m[13];
            p[2] = x * m[2] + y * m[6] + z * m[10] + m[14];
        }
        benchmark::ClobberMemory();
    }
}

} // namespace

NYX_BENCHMARK(TransformPoints, TransformPoints, TransformFlatArray);
