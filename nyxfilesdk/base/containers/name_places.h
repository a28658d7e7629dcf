#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// The places of names in a list that mostly grows at its end. After any other change, make a new object.
class KNamePlaces
{
public:
    /// The first place of the name in a list of that count, or -1. getName(place) gives the name there. The
    /// caller gives another stamp once names may have changed.
    template <class GetName>
    int Find(const KString& name, size_t count, uint64_t stamp, GetName getName)
    {
        if (count < mCount || stamp != mStamp)
            *this = {};
        mStamp = stamp;
        for (; mCount < count; ++mCount)
            mPlaces.try_emplace(getName(mCount), int(mCount));
        const auto found = mPlaces.find(name);
        return found == mPlaces.end() ? -1 : found->second;
    }

private:
    std::unordered_map<KString, int> mPlaces;
    size_t mCount = 0;
    uint64_t mStamp = 0;
};

} // namespace nyxsdk_cm_infra
