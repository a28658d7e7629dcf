#include "nyxfilesdk/nyxioplugins/dxf/welder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr double kReach = 1.01e-6; // a little more than equal points may differ by
constexpr double kCellsPerUnit = 100'000;
constexpr int kNotHeld = -2;

/// Round numbers lie in the middle of their cells. Huge ones equal only themselves, and are their own cell.
double GetCell(double value)
{
    return std::fabs(value) > 1e12 ? value : std::floor(value * kCellsPerUnit + 0.5);
}

/// Other points equal none.
bool IsFinite(const KNyxVector4& p)
{
    return std::isfinite(p[0]) && std::isfinite(p[1]) && std::isfinite(p[2]);
}

} // namespace

int KWelder::Weld(KGrowingArray<KNyxVector4>& points, const KNyxVector4& point)
{
    while (mBefore.GetCount() < points.GetCount())
        Add(points);
    const int first = Find(points, point);
    if (first >= 0)
        return first;
    points.Add(point);
    return points.GetCount() - 1;
}

int KWelder::Find(const KGrowingArray<KNyxVector4>& points, const KNyxVector4& point) const
{
    if (mChains.empty() || !IsFinite(point))
        return -1;
    double cells[3][2];
    int neighbours = 0; // a bit for each axis on which the reach ends in another cell
    for (int axis = 0; axis < 3; ++axis) {
        cells[axis][0] = GetCell(point[axis] - kReach);
        cells[axis][1] = GetCell(point[axis] + kReach);
        neighbours |= (cells[axis][0] != cells[axis][1]) << axis;
    }
    int first = -1;
    for (int side = 0; side <= neighbours; ++side) {
        if (side & ~neighbours)
            continue;
        for (int i = mChains[GetChain(cells[0][side & 1], cells[1][side >> 1 & 1], cells[2][side >> 2])];
             i >= 0; i = mBefore[i]) {
            if ((first < 0 || i < first) && points[i] == point)
                first = i;
        }
    }
    return first;
}

void KWelder::Add(const KGrowingArray<KNyxVector4>& points)
{
    constexpr size_t kMostChains = 1 << 30;
    const auto hold = [&](int index) {
        const KNyxVector4& point = points[index];
        mBefore[index] =
            std::exchange(mChains[GetChain(GetCell(point[0]), GetCell(point[1]), GetCell(point[2]))], index);
    };
    const int index = mBefore.GetCount();
    const bool isHeld = IsFinite(points[index]) && Find(points, points[index]) < 0;
    mBefore.Add(kNotHeld);
    if (const size_t wanted = std::min(2 * size_t(index) + 2, kMostChains); mChains.size() < wanted) {
        mChains.assign(std::bit_ceil(2 * wanted), -1);
        for (int i = 0; i < index; ++i) {
            if (mBefore[i] != kNotHeld)
                hold(i);
        }
    }
    if (isHeld)
        hold(index);
}

size_t KWelder::GetChain(double cellX, double cellY, double cellZ) const
{
    uint64_t hash = 0;
    for (double cell : {cellX, cellY, cellZ}) {
        hash ^= std::bit_cast<uint64_t>(cell);
        hash = (hash ^ hash >> 32) * 0x9E3779B97F4A7C15;
    }
    return hash >> (64 - std::countr_zero(mChains.size()));
}

} // namespace nyxsdk_cm_infra
