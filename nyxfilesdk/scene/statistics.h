#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// How many objects of each kind a file has. Readers fill it.
class NYXSDK_API KNyxStatistics
{
public:
    virtual ~KNyxStatistics() = default;

    void Reset() { mItems.clear(); }
    int GetNbItems() const { return int(mItems.size()); }
    /// False, with both unchanged, when the index is out of range.
    bool GetItemPair(int index, KString& name, int& count) const;

protected:
    /// Readers use a class that does add it.
    virtual bool AddItem(KString& /*name*/, int /*count*/) { return false; }

    struct KItem
    {
        KString name;
        int count;
    };
    std::vector<KItem> mItems;
};

} // namespace nyxsdk_cm_infra
