#pragma once

#include <utility>

namespace nyxsdk_cm_infra
{

/// In the place of a thread_local object with a destructor: one T for each thread and tag. It ends with the
/// thread, but a later call gets a new one, as when a host saves its scene while the program ends.
template <class T, class Tag = T>
T& GetThreadOwn()
{
    static constinit thread_local T* own = nullptr;
    static constinit thread_local bool hasEnded = false;
    struct KEnd
    {
        ~KEnd()
        {
            hasEnded = true;
            delete std::exchange(own, nullptr);
        }
    };
    if (!own) {
        own = new T;
        if (!hasEnded) {
            static thread_local KEnd end;
        }
    }
    return *own;
}

} // namespace nyxsdk_cm_infra
