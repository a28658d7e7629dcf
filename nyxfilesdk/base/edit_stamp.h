#pragma once

#include "nyxfilesdk/base/api.h"

#include <atomic>
#include <cstdint>

namespace nyxsdk_cm_infra
{

/// Counts the edits in this process that a computed result may depend on. Whoever keeps such a result keeps
/// the stamp with it: while that is the current one, the result is what a new computation would give.
inline NYXSDK_API std::atomic<uint64_t> gEditStamp = 1;

inline uint64_t GetEditStamp() { return gEditStamp.load(std::memory_order_relaxed); }

/// Called where values are stored, at the lowest level, and not by those who store them.
inline void RaiseEditStamp() { gEditStamp.fetch_add(1, std::memory_order_relaxed); }

/// The same for results that an end of an object alone may change: counts those that weak pointers led to.
inline NYXSDK_API std::atomic<uint64_t> gEndStamp = 1;

inline uint64_t GetEndStamp() { return gEndStamp.load(std::memory_order_relaxed); }
inline void RaiseEndStamp() { gEndStamp.fetch_add(1, std::memory_order_relaxed); }

} // namespace nyxsdk_cm_infra
