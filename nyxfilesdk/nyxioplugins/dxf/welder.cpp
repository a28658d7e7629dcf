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
constexpr double kCellsPerUnit = 65536;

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

int KWelder::Weld(std::vector<KNyxVector4>& points, const KNyxVector4& point)
{
    int first = int(points.size());
    if (IsFinite(point)) {
        CatchUp(points);
        double cells[3][2];
        int neighbours = 0; // a bit for each axis on which the reach ends in another cell
        for (int axis = 0; axis < 3; ++axis) {
            cells[axis][0] = GetCell(point[axis] - kReach);
            cells[axis][1] = GetCell(point[axis] + kReach);
            neighbours |= (cells[axis][0] != cells[axis][1]) << axis;
        }
        for (int side = 0; side <= neighbours; ++side) {
            if (side & ~neighbours)
                continue;
            for (int i = GetChain(cells[0][side & 1], cells[1][side >> 1 & 1], cells[2][side >> 2]); i >= 0;
                 i = mBefore[size_t(i)]) {
                if (i < first && points[size_t(i)] == point)
                    first = i;
            }
        }
    }
    if (first == int(points.size()))
        points.push_back(point);
    return first;
}

void KWelder::CatchUp(const std::vector<KNyxVector4>& points)
{
    if (mChains.size() <= 2 * points.size()) {
        mChains.assign(std::bit_ceil(4 * points.size() + 8), -1);
        mBefore.clear();
    }
    while (mBefore.size() < points.size()) {
        const KNyxVector4& point = points[mBefore.size()];
        int& chain = GetChain(GetCell(point[0]), GetCell(point[1]), GetCell(point[2]));
        // An exact repeat is never the first, and would only make its chain longer.
        int same = chain;
        while (same >= 0 && KgeVectorCompare(points[size_t(same)], point, 0) != 0)
            same = mBefore[size_t(same)];
        mBefore.push_back(chain);
        if (same < 0 && IsFinite(point))
            chain = int(mBefore.size() - 1);
    }
}

int& KWelder::GetChain(double cellX, double cellY, double cellZ)
{
    uint64_t hash = 0;
    for (double cell : {cellX, cellY, cellZ}) {
        hash ^= std::bit_cast<uint64_t>(cell);
        hash = (hash ^ hash >> 32) * 0x9E3779B97F4A7C15;
    }
    return mChains[size_t(hash >> (64 - std::countr_zero(mChains.size())))];
}

} // namespace nyxsdk_cm_infra
