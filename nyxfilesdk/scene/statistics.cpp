/*
 * Looks up one item by its index and copies its name and count to the caller.
 */
#include "nyxfilesdk/scene/statistics.h"

namespace nyxsdk_cm_infra
{

bool KNyxStatistics::GetItemPair(int index, KString& name, int& count) const
{
    if (index < 0 || index >= GetNbItems())
        return false;
    const KItem& item = mItems[size_t(index)];
    name = item.name;
    count = item.count;
    return true;
}

} // namespace nyxsdk_cm_infra
