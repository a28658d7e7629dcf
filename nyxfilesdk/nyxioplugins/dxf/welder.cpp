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
/// The second one takes what finds no room in the first. 27 points in a cell of it can differ from each
/// other.
constexpr KWelder::KGrid kGrids[] = {{65536, 16}, {400000, 100}};

/// Round numbers lie in the middle of their cells. Huge ones equal only themselves, and are their own cell.
double GetCell(double value, const KWelder::KGrid& grid)
{
    return std::fabs(value) > 1e12 ? value : std::floor(value * grid.cellsPerUnit + 0.5);
}

/// Other points equal none.
bool IsFinite(const KNyxVector4& p)
{
    return std::isfinite(p[0]) && std::isfinite(p[1]) && std::isfinite(p[2]);
}

} // namespace

int KWelder::Weld(KGrowingArray<KNyxVector4>& points, const KNyxVector4& point)
{
    int first = points.GetCount();
    if (IsFinite(point)) {
        CatchUp(points);
        for (const KGrid& grid : kGrids) {
            if (!Search(grid, points, point, first))
                break;
        }
    }
    if (first == points.GetCount())
        points.Add(point);
    return first;
}

/// Lowers the index to that of an equal point. Tells whether one of the cells is full.
bool KWelder::Search(const KGrid& grid, const KGrowingArray<KNyxVector4>& points, const KNyxVector4& point,
                     int& first) const
{
    double cells[3][2];
    int neighbours = 0; // a bit for each axis on which the reach ends in another cell
    for (int axis = 0; axis < 3; ++axis) {
        cells[axis][0] = GetCell(point[axis] - kReach, grid);
        cells[axis][1] = GetCell(point[axis] + kReach, grid);
        neighbours |= (cells[axis][0] != cells[axis][1]) << axis;
    }
    bool isFull = false;
    for (int side = 0; side <= neighbours; ++side) {
        if (side & ~neighbours)
            continue;
        int length = 0;
        for (int i = GetChain(grid, cells[0][side & 1], cells[1][side >> 1 & 1], cells[2][side >> 2]); i >= 0;
             i = mBefore[i], ++length) {
            if (i < first && points[i] == point)
                first = i;
        }
        isFull |= length >= grid.room;
    }
    return isFull;
}

void KWelder::CatchUp(const KGrowingArray<KNyxVector4>& points)
{
    constexpr size_t kMostChains = 1 << 30;
    const size_t count = points.View().size();
    if (size_t(mChains.GetCount()) < std::min(2 * count + 1, kMostChains)) {
        if (!mChains.Prepare(int(std::min(std::bit_ceil(4 * count + 8), kMostChains))))
            throw std::bad_alloc();
        std::ranges::fill(mChains, -1);
        mBefore.Cut(0);
    }
    while (mBefore.GetCount() < points.GetCount()) {
        const int index = mBefore.GetCount();
        const KNyxVector4& point = points[index];
        mBefore.Add(-1);
        for (const KGrid& grid : kGrids) {
            if (!IsFinite(point))
                break;
            int& chain =
                GetChain(grid, GetCell(point[0], grid), GetCell(point[1], grid), GetCell(point[2], grid));
            // An exact repeat is never the first, and would only make its chain longer.
            int same = chain, length = 0;
            for (; same >= 0 && KgeVectorCompare(points[same], point, 0) != 0; same = mBefore[same])
                ++length;
            if (same < 0 && length < grid.room)
                mBefore[index] = std::exchange(chain, index);
            if (same >= 0 || length < grid.room)
                break;
        }
    }
}

int& KWelder::GetChain(const KGrid& grid, double cellX, double cellY, double cellZ) const
{
    uint64_t hash = uint64_t(grid.cellsPerUnit);
    for (double cell : {cellX, cellY, cellZ}) {
        hash ^= std::bit_cast<uint64_t>(cell);
        hash = (hash ^ hash >> 32) * 0x9E3779B97F4A7C15;
    }
    return mChains[int(hash >> (64 - std::countr_zero(unsigned(mChains.GetCount()))))];
}

} // namespace nyxsdk_cm_infra
