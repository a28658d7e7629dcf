#pragma once

#include "nyxfilesdk/base/api.h"

#include <atomic>
#include <cstdint>

namespace nyxsdk_cm_infra
{

/// Counts the edits in this process that a computed result may depend on. Keep the stamp with such a result:
/// as long as it is the current stamp, a new computation would give the same result.
inline NYXSDK_API std::atomic<uint64_t> gEditStamp = 1;

inline uint64_t GetEditStamp() { return gEditStamp.load(std::memory_order_relaxed); }

/// Called at the lowest level, where values are stored, so that no code above it has to.
inline void RaiseEditStamp() { gEditStamp.fetch_add(1, std::memory_order_relaxed); }

/// The same for results that only ends of objects change. Counts ended objects to which weak pointers led.
inline NYXSDK_API std::atomic<uint64_t> gEndStamp = 1;

inline uint64_t GetEndStamp() { return gEndStamp.load(std::memory_order_relaxed); }
inline void RaiseEndStamp() { gEndStamp.fetch_add(1, std::memory_order_relaxed); }

} // namespace nyxsdk_cm_infra
