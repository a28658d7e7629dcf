#pragma once

#include "nyxfilesdk/objects/weak_pointer.h"

#include <deque>
#include <set>
#include <string>

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KNyxScene;

/// As long as it lives, the scene also has its takes as animation stacks, for files that know no takes: each
/// take with keys, but for the default one, as a stack of its name with one layer. A stack of that name that
/// was there before takes its place.
class KTakeStacks
{
public:
    explicit KTakeStacks(KNyxScene& scene);
    ~KTakeStacks();

    /// Whether there are keys in the default take, which no stack holds.
    bool HasDefaultKeys() const { return mHasDefaultKeys; }
    /// The other takes that the stacks don't hold whole: those with time warps, with keys in layers or in
    /// channels of no property, and those whose place a stack has taken.
    const std::set<std::string>& GetIncompleteTakes() const { return mIncompleteTakes; }

private:
    std::deque<KNyxObjectOwner<KNyxObject>> mObjects;
    bool mHasDefaultKeys = false;
    std::set<std::string> mIncompleteTakes;
};

} // namespace nyxsdk_cm_infra
