#pragma once

#include <mutex>

namespace nyxsdk_cm_infra::knyxmp
{

/// A lock that its owner may take again; each Acquire needs its Release.
class KNyxMutex
{
public:
    void Acquire() { mMutex.lock(); }
    void Release() { mMutex.unlock(); }

private:
    std::recursive_mutex mMutex;
};

/// Holds a lock for the time of its own life.
class KNyxMutexHelper
{
public:
    explicit KNyxMutexHelper(KNyxMutex& mutex) : mMutex(mutex) { mMutex.Acquire(); }
    ~KNyxMutexHelper() { mMutex.Release(); }
    KNyxMutexHelper(const KNyxMutexHelper&) = delete;
    KNyxMutexHelper& operator=(const KNyxMutexHelper&) = delete;

private:
    KNyxMutex& mMutex;
};

} // namespace nyxsdk_cm_infra::knyxmp
