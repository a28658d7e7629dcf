#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_tangents.h"

#include <algorithm>
#include <cmath>

// The value at a time: extrapolation leads it back between the keys, a search finds the segment there, and
// the segment gives the value. Searches begin at a hint, since most times lie close to the one before.

namespace nyxsdk_cm_infra
{

namespace
{

double Mix(double a, double b, double part) { return a + (b - a) * part; }

/// A point of the cubic Bezier curve with four control values, and the slope there by its parameter.
struct KBezierPoint
{
    KBezierPoint(const double (&control)[4], double parameter)
    {
        double a = Mix(control[0], control[1], parameter);
        double b = Mix(control[1], control[2], parameter);
        double c = Mix(control[2], control[3], parameter);
        double d = Mix(a, b, parameter);
        double e = Mix(b, c, parameter);
        mValue = Mix(d, e, parameter);
        mSlope = 3 * (e - d);
    }

    double mValue;
    double mSlope;
};

} // namespace

/// A cubic segment: the control values, and the control times as parts of the segment.
struct KFCurve::KSegment
{
    KSegment(const KFCurve& curve, int index) : mSeconds(curve.GetSegmentSeconds(index))
    {
        mWeighted = curve.KeyIsRightTangeantWeighted(index) || curve.KeyIsLeftTangeantWeighted(index + 1);
        double right = mWeighted ? curve.KeyGetRightTangeantWeight(index) : 1.0 / 3;
        double left = mWeighted ? curve.KeyGetLeftTangeantWeight(index + 1) : 1.0 / 3;
        mTime[1] = right;
        mTime[2] = 1 - left;
        mValue[0] = curve.KeyGetValue(index);
        mValue[1] = mValue[0] + curve.KeyGetRightDerivative(index) * mSeconds * right;
        mValue[3] = curve.KeyGetValue(index + 1);
        mValue[2] = mValue[3] - curve.KeyGetLeftDerivative(index + 1) * mSeconds * left;
    }

    double GetParameter(double fraction) const
    {
        return mWeighted ? FindParameter(mTime, fraction) : fraction;
    }

    double mSeconds;
    bool mWeighted;
    double mTime[4] = {0, 0, 0, 1};
    double mValue[4];
};

/// The parameter at which the control times reach a part of the segment. Newton's steps, halved where they
/// leave what is known: with long weights the times may hardly rise for a while.
double KFCurve::FindParameter(const double (&times)[4], double fraction)
{
    double low = 0, high = 1, parameter = fraction;
    for (int step = 0; step < 60; ++step) {
        KBezierPoint point(times, parameter);
        double error = point.mValue - fraction;
        (error < 0 ? low : high) = parameter;
        double next = parameter - error / point.mSlope;
        if (std::abs(next - parameter) < 1e-9)
            return next;
        parameter = next > low && next < high ? next : (low + high) / 2;
    }
    return parameter;
}

// ---- Search

KFCurvePosition KFCurve::Locate(KTime time, int* last) const
{
    int count = KeyGetCount();
    if (count == 0)
        return {};
    int& hint = last ? *last : mLast;

    // Low stays at a key that is not after the time, or at -1, and high at one that is after it, or at the
    // count.
    int low = -1, high = count;
    auto narrowAround = [&](int start) {
        constexpr int kMaxStep = 16;
        (KeyGetTime(start) <= time ? low : high) = start;
        bool upwards = low == start;
        for (int step = 1; step <= kMaxStep; step *= 2) {
            int probe = upwards ? low + step : high - step;
            if (probe <= low || probe >= high)
                return true;
            bool isLow = KeyGetTime(probe) <= time;
            (isLow ? low : high) = probe;
            if (isLow != upwards)
                return true;
        }
        return false;
    };
    // The search begins around the hint. Far from there it looks where the time would lie among sampled keys.
    int start = std::clamp(hint, 0, count - 1);
    bool upwards = KeyGetTime(start) <= time;
    if (!narrowAround(start) && time > KeyGetTime(0) && time < KeyGetTime(count - 1)) {
        double part =
            GetSecondsBetween(KeyGetTime(0), time) / GetSecondsBetween(KeyGetTime(0), KeyGetTime(count - 1));
        int guess = int(part * (count - 1));
        if (guess > low && guess < high)
            narrowAround(guess);
    }
    while (high - low > 1) {
        int middle = low + (high - low) / 2;
        (KeyGetTime(middle) <= time ? low : high) = middle;
    }

    KFCurvePosition position;
    position.mKey = low;
    position.mExact = low >= 0 && KeyGetTime(low) == time;
    if (!position.mExact && low >= 0 && high < count)
        position.mFraction = GetSecondsBetween(KeyGetTime(low), time) / GetSegmentSeconds(low);
    // An upward search leaves the first key that is not before the time, a downward one the key before it.
    hint = upwards ? position.FirstNotBefore() : std::max(low, 0);
    return position;
}

double KFCurve::KeyFind(KTime time, int* last) const
{
    int count = KeyGetCount();
    KFCurvePosition position = Locate(time, last);
    if (count == 0)
        return -1;
    if (!position.mExact && (position.mKey < 0 || position.mKey == count - 1))
        return position.mKey + 0.5;
    return position.mKey + position.mFraction;
}

/// Finds the time among the keys whose value extrapolation gives a time outside them.
KTime KFCurve::FoldTime(KTime time) const
{
    KTime first = KeyGetTime(0);
    KTime last = KeyGetTime(KeyGetCount() - 1);
    bool before = time < first;
    if (!before && time <= last)
        return time;

    // Unsigned: the distance from one infinite time to the other has 64 bits.
    const KExtrapolation& extrapolation = before ? mPre : mPost;
    uint64_t length = uint64_t(last.Get()) - uint64_t(first.Get());
    uint64_t distance =
        before ? uint64_t(first.Get()) - uint64_t(time.Get()) : uint64_t(time.Get()) - uint64_t(last.Get());
    bool mirrors = extrapolation.mMode == eExtrapolationMirrorRepetition;
    bool infinite = time == KTIME_PLUS_INFINITY || time <= KTIME_MINUS_INFINITY;
    if ((!mirrors && extrapolation.mMode != eExtrapolationRepetition) || infinite || length == 0 ||
        distance / length >= extrapolation.mCount)
        return before ? first : last;

    // Each repetition starts at the end that is nearer to the keys, unless it runs backwards.
    KTime rest = int64_t(distance % length);
    bool fromNearEnd = mirrors && distance / length % 2 == 0;
    return before == fromNearEnd ? first + rest : last - rest;
}

double KFCurve::KeyFindAll(KTime time, int* last) const
{
    return KeyFind(KeyGetCount() > 0 ? FoldTime(time) : time, last);
}

// ---- Values

float KFCurve::EvaluateSegment(int index, double fraction) const
{
    switch (KeyGetInterpolation(index)) {
    case eInterpolationConstant:
        return KeyGetValue(KeyGetConstantMode(index) ? index + 1 : index);
    case eInterpolationLinear:
        return float(Mix(KeyGetValue(index), KeyGetValue(index + 1), fraction));
    case eInterpolationCubic: {
        KSegment segment(*this, index);
        return float(KBezierPoint(segment.mValue, segment.GetParameter(fraction)).mValue);
    }
    }
    return 0;
}

float KFCurve::Evaluate(KTime time, int* last) const
{
    int end = KeyGetCount() - 1;
    if (end < 1)
        return end < 0 ? mValue : KeyGetValue(0);

    bool before = time < KeyGetTime(0);
    const KExtrapolation& extrapolation = before ? mPre : mPost;
    if (extrapolation.mMode == eExtrapolationKeepSlope && (before || time > KeyGetTime(end))) {
        double seconds =
            before ? GetSecondsBetween(time, KeyGetTime(0)) : GetSecondsBetween(KeyGetTime(end), time);
        if (extrapolation.mCount != kExtrapolationWithoutEnd)
            seconds =
                std::min(seconds, extrapolation.mCount * GetSecondsBetween(KeyGetTime(0), KeyGetTime(end)));
        return float(before ? KeyGetValue(0) - KeyGetRightDerivative(0) * seconds
                            : KeyGetValue(end) + KeyGetLeftDerivative(end) * seconds);
    }

    // Where the curve begins with a jump, the first of its keys holds before it.
    const KTime folded = FoldTime(time);
    if (before && folded == KeyGetTime(0))
        return KeyGetValue(0);
    // Keys that are out of order for a while may hide the time.
    KFCurvePosition position = Locate(folded, last);
    if (position.mExact || position.mKey < 0 || position.mKey == end)
        return KeyGetValue(std::max(position.mKey, 0));
    return EvaluateSegment(position.mKey, position.mFraction);
}

float KFCurve::EvaluateIndex(double index) const
{
    int end = KeyGetCount() - 1;
    if (end < 0)
        return mValue;
    index = index > 0 ? std::min(index, double(end)) : 0; // 0 also when it is not a number
    int key = int(index);
    return index == key ? KeyGetValue(key) : EvaluateSegment(key, index - key);
}

float KFCurve::EvaluateLeftDerivative(KTime time, int* last) const
{
    int count = KeyGetCount();
    KFCurvePosition position = Locate(time, last);
    int index = position.mKey;
    if (position.mExact)
        return KeyGetLeftDerivative(index);
    if (index < 0 || index == count - 1)
        return 0;
    if (KeyGetInterpolation(index) != eInterpolationCubic)
        return KeyGetRightDerivative(index);
    KSegment segment(*this, index);
    double parameter = segment.GetParameter(position.mFraction);
    return float(KBezierPoint(segment.mValue, parameter).mSlope /
                 (KBezierPoint(segment.mTime, parameter).mSlope * segment.mSeconds));
}

float KFCurve::EvaluateRightDerivative(KTime time, int* last) const
{
    KFCurvePosition position = Locate(time, last);
    return position.mExact ? KeyGetRightDerivative(position.mKey) : EvaluateLeftDerivative(time, last);
}

// ---- Analyses

int KFCurve::FindPeaks(int index, KTime& first, KTime& second) const
{
    // The roots of the slope a u^2 + b u + c, in the form that keeps its digits also where a is close to 0
    double p0 = KeyGetValue(index), p1 = KeyGetRightBezierTangeant(index);
    double p2 = KeyGetLeftBezierTangeant(index + 1), p3 = KeyGetValue(index + 1);
    double a = 3 * (p3 - p0) + 9 * (p1 - p2);
    double b = 6 * (p0 + p2) - 12 * p1;
    double c = 3 * (p1 - p0);
    double discriminant = b * b - 4 * a * c;
    if (discriminant < 0)
        return 0;
    double q = -(b + std::copysign(std::sqrt(discriminant), b)) / 2;
    double roots[] = {q / a, c / q};
    if (roots[1] < roots[0])
        std::swap(roots[0], roots[1]);

    // A flat tangent makes the key itself a root, which rounding may move into the segment.
    constexpr double kMargin = 1e-9;
    int count = 0;
    for (double root : roots) {
        if (!(root > kMargin && root < 1 - kMargin) || (count == 1 && root == roots[0]))
            continue;
        KTime time;
        time.SetSecondDouble(root * GetSegmentSeconds(index));
        time += KeyGetTime(index);
        if (time > KeyGetTime(index) && time < KeyGetTime(index + 1))
            (count++ == 0 ? first : second) = time;
    }
    return count;
}

int KFCurve::FindPeaks(int index, KTime& first, float& firstValue, KTime& second, float& secondValue) const
{
    int count = FindPeaks(index, first, second);
    if (count > 0)
        firstValue = Evaluate(first);
    if (count > 1)
        secondValue = Evaluate(second);
    return count;
}

int KFCurve::FindPeaks(int index, float& firstValue, float& secondValue) const
{
    KTime first, second;
    return FindPeaks(index, first, firstValue, second, secondValue);
}

void KFCurve::KeyGetPeriods(KTime& average, KTime& minimum, KTime& maximum) const
{
    int intervals = KeyGetCount() - 1;
    average = minimum = KTIME_PLUS_INFINITY;
    maximum = 0;
    if (intervals < 1)
        return;
    for (int i = 0; i < intervals; ++i) {
        KTime period = KeyGetTime(i + 1) - KeyGetTime(i);
        minimum = std::min(minimum, period);
        maximum = std::max(maximum, period);
    }
    average = (KeyGetTime(intervals) - KeyGetTime(0)) / intervals;
}

bool KFCurve::NormalsSeemsToComeFromAPlot() const
{
    for (int i = 1; i < KeyGetCount(); ++i) {
        const KFCurveKey& key = mKeys[i];
        if (key.IsCubic() && key.GetTangeantMode() == eTangentAuto &&
            key.GetDataFloat(eDataRightSlope) == 0 && key.GetDataFloat(eDataNextLeftSlope) == 0)
            return true;
    }
    return false;
}

int KFCurve::GuessWasData(KTime* start, KTime* period) const
{
    int count = KeyGetCount();
    if (count > 0 && start)
        *start = KeyGetTime(0);
    int guess = count < 2 ? 1 : 2;
    KTime usual;
    for (int i = 1; i < count; ++i) {
        KTime interval = KeyGetTime(i) - KeyGetTime(i - 1);
        if (i == 1) {
            usual = interval;
            if (period)
                *period = interval;
        }
        if (interval < usual - 1 || interval > usual + 1)
            guess = 1;
        const KFCurveKey& key = mKeys[i];
        if ((key.GetInterpolation() & ~KeyGetInterpolation(i - 1)) || (key.IsCubic() && !key.IsAuto()))
            return 0;
    }
    return guess;
}

// ---- The candidate

double KFCurve::CandidateEvaluate(KTime time, int* last)
{
    if (time != mCandidateTime)
        CandidateSet(time, Evaluate(time, last));
    return mCandidateValue;
}

bool KFCurve::CandidateClear() { return CandidateSet(KTIME_PLUS_INFINITY, 0); }

bool KFCurve::CandidateSet(KTime time, double value)
{
    mCandidateTime = time;
    mCandidateValue = float(value);
    return true;
}

} // namespace nyxsdk_cm_infra
