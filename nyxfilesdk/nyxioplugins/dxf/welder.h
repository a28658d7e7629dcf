#pragma once

#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/nyxioplugins/common/growing_array.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Finds equal points in a list that only grows: those within 1e-6 of each other on each axis are one.
class KWelder
{
public:
    /// The place of the first point that equals this one, which is appended when there is none. The list is
    /// the same in every call; others may append to it too.
    int Weld(KGrowingArray<KNyxVector4>& points, const KNyxVector4& point);

private:
    /// -1 for none.
    int Find(const KGrowingArray<KNyxVector4>& points, const KNyxVector4& point) const;
    /// Takes in the next point of the list.
    void Add(const KGrowingArray<KNyxVector4>& points);
    size_t GetChain(double cellX, double cellY, double cellZ) const;

    // A hashed grid of the points that equal none before them, so that no cell ever holds many
    std::vector<int> mChains;   // the last point of each, or -1; a power of two
    KGrowingArray<int> mBefore; // for each point of the list: the one before it in its chain
};

} // namespace nyxsdk_cm_infra
