#pragma once

namespace nyxsdk_cm_infra
{

/// Memory that is held back while a thread does a long piece of work, so that the work can end in good order
/// when there is no other. The first request that the allocation handlers or operator new refuse gets the
/// reserve and is made again: a small one then succeeds, and so do others until the work ends at the next
/// checkpoint. Only requests whose size grows with the data can still fail, by null or by std::bad_alloc.
///
/// Reserves that are made while the thread has one share that.
class KMemoryReserve
{
public:
    /// Is spent from the start when the memory is not there.
    KMemoryReserve();
    ~KMemoryReserve();
    KMemoryReserve(const KMemoryReserve&) = delete;
    KMemoryReserve& operator=(const KMemoryReserve&) = delete;

    // All of these speak of the calling thread, and do nothing or answer false when it has no reserve.

    static bool IsSpent();
    /// Whether a request was refused for good, so that something may be missing.
    static bool HasFailed();
    /// A place between two steps, where the work may end: throws std::bad_alloc when the reserve is spent.
    static void Checkpoint();
    /// For a request that was refused. True when it is worth making again.
    static bool Spend();
};

/// While one lives, the checkpoints of its thread also end the work when the system has little memory left:
/// many systems refuse no request, and end the process instead. For work that makes things by the thousand
/// out of little, as readers do.
class KMemoryWatch
{
public:
    KMemoryWatch();
    ~KMemoryWatch();
    KMemoryWatch(const KMemoryWatch&) = delete;
    KMemoryWatch& operator=(const KMemoryWatch&) = delete;
};

} // namespace nyxsdk_cm_infra
