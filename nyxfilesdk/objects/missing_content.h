#pragma once

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// Tells whether content that is stored away could not be brought back since this was made. What was written
/// meanwhile lacks it.
class KMissingContent
{
public:
    static constexpr const char* kText = "The content of an object is stored away and can't be brought back";

    bool IsAny() const { return gCount != mCountBefore; }
    static void Note() { ++gCount; }

private:
    static inline thread_local uint64_t gCount = 0;
    const uint64_t mCountBefore = gCount;
};

} // namespace nyxsdk_cm_infra
