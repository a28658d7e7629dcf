#pragma once

#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/nyxioplugins/common/growing_array.h"

namespace nyxsdk_cm_infra
{

/// Finds equal points in a list that only grows, through a hashed grid. Where points crowd, a finer grid
/// takes over. Its cells have room for all points that differ there; only of the vertices of other entities,
/// which may lie as close as they like, some may not be found.
class KWelder
{
public:
    /// The place of the first point that equals this one, which is appended when there is none. The list is
    /// the same in every call; others may append to it too.
    int Weld(KGrowingArray<KNyxVector4>& points, const KNyxVector4& point);

    struct KGrid
    {
        double cellsPerUnit;
        int room; // of a cell, for points
    };

private:
    void CatchUp(const KGrowingArray<KNyxVector4>& points);
    bool Search(const KGrid& grid, const KGrowingArray<KNyxVector4>& points, const KNyxVector4& point,
                int& first) const;
    int& GetChain(const KGrid& grid, double cellX, double cellY, double cellZ) const;

    KArrayTemplate<int> mChains; // the last point of each, or -1; a power of two
    KGrowingArray<int> mBefore;  // for each point that was seen: the one before it in its chain
};

} // namespace nyxsdk_cm_infra
