#pragma once

#include "nyxfilesdk/animation/curves/curve.h"

#include <algorithm>
#include <span>
#include <vector>

// The times at which curves are sampled.

namespace nyxsdk_cm_infra
{

/// Times a period apart, from a start on. The period must be above 0.
class KSampleTimes
{
public:
    /// The sample that follows all samples before the stop.
    enum EEnd {
        eUpToStop,  // the stop, if a period ends there
        eAtStop,    // the stop
        eAfterStop, // the end of that period
    };

    /// Samples within the margin before the stop do not count as being before it.
    KSampleTimes(KTime start, KTime stop, KTime period, EEnd end, KTime margin = 0)
        : mStart(start), mPeriod(uint64_t(period.Get())), mLast(stop)
    {
        const uint64_t ticks = GetTicks(start, AddTimes(stop, KTime() - margin));
        const uint64_t rest = ticks % mPeriod;
        mCount = std::min(ticks / mPeriod + (rest > 0), kMaxCount);
        if (end == eAfterStop)
            mLast = mCount == 0 ? start : AddTimes(GetStep(mCount - 1), period);
        if (end == eUpToStop && (rest > 0 || stop < start))
            mLast = GetStep(mCount - 1);
        else
            ++mCount;
    }

    /// The period, or a longer one if that would give more than a million samples.
    static KTime Widen(KTime start, KTime stop, KTime period)
    {
        return std::max(period, KTime(int64_t(GetTicks(start, stop) / 1'000'000 + 1)));
    }

    /// Makes room for a key at each sample, beside those that the curve has. False when it can't be had: two
    /// keys years apart ask for more samples than any memory holds.
    bool Reserve(KFCurve& curve) const
    {
        const int64_t count = int64_t(mCount) + curve.KeyGetCount();
        return count < int64_t(kMaxCount) && curve.InitBuffers(int(count));
    }

    int GetCount() const { return int(mCount); }
    KTime GetPeriod() const { return KTime(int64_t(mPeriod)); }
    KTime operator[](int index) const { return index + 1 < GetCount() ? GetStep(uint64_t(index)) : mLast; }

private:
    static constexpr uint64_t kMaxCount = 1 << 26; // keys of 2.7 GB

    static uint64_t GetTicks(KTime from, KTime to)
    {
        return to > from ? uint64_t(to.Get()) - uint64_t(from.Get()) : 0;
    }
    KTime GetStep(uint64_t index) const { return mStart + KTime(int64_t(index * mPeriod)); }

    KTime mStart;
    uint64_t mPeriod;
    KTime mLast;
    uint64_t mCount;
};

/// Two keys at one time make a jump: the first of them goes a tick back, as in files.
inline void SeparateTimes(std::vector<KTime>& times)
{
    for (size_t i = times.size(); i-- > 1;) {
        if (times[i - 1] == times[i])
            times[i - 1] = AddTimes(times[i], -1);
    }
}

/// The times from start to stop at which any of the curves has a key, in rising order.
inline std::vector<KTime> GetKeyTimes(std::span<KFCurve* const> curves, KTime start = KTIME_MINUS_INFINITY,
                                      KTime stop = KTIME_PLUS_INFINITY)
{
    std::vector<KTime> times, own, both;
    for (const KFCurve* curve : curves) {
        own.clear();
        for (int i = curve->Locate(start).FirstNotBefore(), last = curve->Locate(stop).mKey; i <= last; ++i)
            own.push_back(curve->KeyGetTime(i));
        SeparateTimes(own);
        both.resize(times.size() + own.size());
        both.erase(std::ranges::set_union(times, own, both.begin()).out, both.end());
        times.swap(both);
    }
    return times;
}

/// Adds times so that one lies on each side of every step of the curves, the margin apart. Returns the times
/// before steps.
inline std::vector<KTime> AddStepTimes(std::vector<KTime>& times, std::span<KFCurve* const> curves,
                                       KTime margin)
{
    std::vector<KTime> holds;
    for (const KFCurve* curve : curves) {
        for (int i = 0; i + 1 < curve->KeyGetCount(); ++i) {
            if (curve->KeyGetInterpolation(i) != eInterpolationConstant ||
                curve->KeyGetValue(i) == curve->KeyGetValue(i + 1))
                continue;
            const bool isAtStart = curve->KeyGetConstantMode(i) == eConstantNext;
            const KTime added = isAtStart ? AddTimes(curve->KeyGetTime(i), margin)
                                          : AddTimes(curve->KeyGetTime(i + 1), KTime() - margin);
            holds.push_back(isAtStart ? curve->KeyGetTime(i) : added);
            times.push_back(added);
        }
    }
    std::ranges::sort(holds);
    std::ranges::sort(times);
    times.erase(std::unique(times.begin(), times.end()), times.end());
    return holds;
}

} // namespace nyxsdk_cm_infra
