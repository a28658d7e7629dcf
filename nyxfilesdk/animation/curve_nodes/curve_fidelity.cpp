/*
 * Adds keys to curves until they follow a reference within a threshold, and breaks tangents at
 * keys whose slopes differ from it. Target and reference trees are walked in step, with children
 * paired by position, and a branch is skipped where the child counts differ. Refinement works on a
 * copy that takes the old keys from left to right and replaces the target's curve only at the end.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_plot.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include <cmath>
#include <deque>

namespace nyxsdk_cm_infra
{
namespace
{

// A sampling step must be longer than this, which ends the recursion. Halving an interval of one
// second goes down to steps of 1/64 s, as 1/128 s is shorter than 1/120 s.
constexpr uint64_t kShortestStep = KTime::kTicksPerSecond / 120;

bool AreAlike(const KFCurveNode* target, const KFCurveNode* reference)
{
    return target && reference && target->GetCount() == reference->GetCount();
}

void BreakTangentAtKey(int index, KFCurve& target, const KFCurve& reference, KTime offset, double threshold)
{
    if (offset <= 0)
        return;
    const KTime time = target.KeyGetTime(index);
    const double value = target.KeyGetValue(index), seconds = offset.GetSecondDouble();
    double left = 0, right = 0;
    bool differs = false;
    if (index > 0) {
        // The slope of the line to the reference, per second: a key of value 10 with the reference
        // at 8 half a second earlier gives (10 - 8) / 0.5 = 4.
        left = (value - reference.Evaluate(AddTimes(time, KTime() - offset))) / seconds;
        differs |= std::abs(left - target.KeyGetLeftDerivative(index)) > threshold;
    }
    if (index + 1 < target.KeyGetCount()) {
        right = (reference.Evaluate(AddTimes(time, offset)) - value) / seconds;
        differs |= std::abs(right - target.KeyGetRightDerivative(index)) > threshold;
    }
    // One differing side is enough to set both. The outer side of the first or last key is not
    // compared and gets slope 0.
    if (differs) {
        target.KeySetTangeantMode(index, eTangentUserBreak);
        target.KeySetLeftDerivative(index, float(left));
        target.KeySetRightDerivative(index, float(right));
    }
}

/// A curve that gains keys from left to right. Its own keys join a copy only as they are needed, so that few
/// have to move for a new one.
struct KRefinedCurve
{
    KRefinedCurve(KFCurve& target, const KFCurve& reference) : mTarget(target), mReference(reference)
    {
        mCopy.CopyFrom(target, false);
    }

    /// Lets all keys join that have a part in the shape up to the time.
    void Reach(KTime time)
    {
        constexpr int kAhead = 4;
        // Joins old keys until four lie beyond the time. With a key at each second from 0 and a
        // time of 5.5 s, the keys up to second 9 join; KTIME_MINUS_INFINITY brings in just the
        // first four.
        for (;
             mNext < mTarget.KeyGetCount() && (mNext < kAhead || mTarget.KeyGetTime(mNext - kAhead) <= time);
             ++mNext)
            mHasFailed |= mCopy.KeyAppend(mTarget.KeyGetTime(mNext), &mTarget, mNext) < 0;
    }

    void Finish()
    {
        Reach(KTIME_PLUS_INFINITY);
        // After a failed insertion or append the target stays as it was, rather than losing keys.
        if (mIsChanged && !mHasFailed)
            mTarget.CopyFrom(mCopy);
    }

    KFCurve& mTarget;
    const KFCurve& mReference;
    KFCurve mCopy;
    int mNext = 0; // of the target's keys
    bool mIsChanged = false;
    bool mHasFailed = false; // for lack of memory
};

struct KFidelity
{
    double mThreshold;
    int mSubdivisions;
    KTime mBreakOffset; // 0 when tangents are not broken
    double mBreakThreshold;
    bool mSyncSiblings;

    /// The first one is refined; the others get keys at the same times.
    using KCurves = std::deque<KRefinedCurve>;
    using KPairs = std::vector<std::pair<KFCurve*, KFCurve*>>;

    void InsertKey(KRefinedCurve& curve, KTime time) const
    {
        // The old keys around the time must be in the copy first, because Reach appends them in
        // order of time.
        curve.Reach(time);
        const int index = curve.mCopy.KeyInsert(time);
        curve.mIsChanged = true;
        curve.mHasFailed |= index < 0;
        if (index < 0)
            return;
        curve.mCopy.KeySetValue(index, curve.mReference.Evaluate(time));
        BreakTangentAtKey(index, curve.mCopy, curve.mReference, mBreakOffset, mBreakThreshold);
    }

    void RefineInterval(KCurves& curves, KTime start, KTime stop) const
    {
        // The unsigned difference can't overflow, even for times far apart. The divisor is at
        // least 2, which KFCURVE_IncreaseFidelity checks.
        const uint64_t ticks = (uint64_t(stop.Get()) - uint64_t(start.Get())) / uint64_t(mSubdivisions);
        if (start >= stop || ticks <= kShortestStep)
            return;
        const KTime step = int64_t(ticks);
        const KRefinedCurve& first = curves.front();
        for (int i = 1; i < mSubdivisions && !first.mHasFailed; ++i, start += step) {
            const KTime time = start + step;
            // The negated comparison makes a NaN difference count as close enough, so it adds no
            // key.
            if (!(std::abs(double(first.mCopy.Evaluate(time)) - first.mReference.Evaluate(time)) >
                  mThreshold))
                continue;
            for (KRefinedCurve& curve : curves)
                InsertKey(curve, time);
            // Only the piece that ends at the new key is refined here, and after the last sample
            // the piece behind it. RefineCurve's loop comes to the others: if keys at 0 s and 1 s
            // gain one at 0.25 s alone, it goes on with 0.25 s to 1 s.
            RefineInterval(curves, start, time);
            if (i + 1 == mSubdivisions)
                RefineInterval(curves, time, time + step);
        }
    }

    void RefineCurve(KFCurve& target, const KFCurve& reference, const KPairs& siblings) const
    {
        KCurves curves;
        // A deque keeps this reference valid while siblings are added behind it.
        KRefinedCurve& first = curves.emplace_back(target, reference);
        for (auto [sibling, itsReference] : siblings) {
            if (mSyncSiblings && sibling && itsReference && sibling != &target)
                curves.emplace_back(*sibling, *itsReference);
        }
        // New keys count as well.
        first.Reach(KTIME_MINUS_INFINITY);
        for (int i = 1; i < first.mCopy.KeyGetCount(); ++i) {
            first.Reach(first.mCopy.KeyGetTime(i));
            RefineInterval(curves, first.mCopy.KeyGetTime(i - 1), first.mCopy.KeyGetTime(i));
        }
        for (KRefinedCurve& curve : curves)
            curve.Finish();
    }

    void Refine(const KFCurveNode* target, const KFCurveNode* reference, const KPairs& siblings) const
    {
        if (!AreAlike(target, reference))
            return;
        if (target->FCurveGet()) {
            if (reference->FCurveGet())
                RefineCurve(*target->FCurveGet(), *reference->FCurveGet(), siblings);
            return;
        }
        KPairs children;
        // The pointers stay valid while the children are refined, since Finish copies into the
        // existing curve. A null for a child without a curve is skipped in RefineCurve.
        for (int i = 0; i < target->GetCount(); ++i)
            children.emplace_back(target->Get(i)->FCurveGet(), reference->Get(i)->FCurveGet());
        for (int i = 0; i < target->GetCount(); ++i)
            Refine(target->Get(i), reference->Get(i), children);
    }
};

} // namespace

void KFCURVE_BreakTangents(KFCurveNode* target, KFCurveNode* reference, KTime offset, double threshold)
{
    if (!AreAlike(target, reference))
        return;
    KFCurve* curve = target->FCurveGet();
    for (int i = 0; curve && reference->FCurveGet() && i < curve->KeyGetCount(); ++i)
        BreakTangentAtKey(i, *curve, *reference->FCurveGet(), offset, threshold);
    for (int i = 0; !curve && i < target->GetCount(); ++i)
        KFCURVE_BreakTangents(target->Get(i), reference->Get(i), offset, threshold);
}

void KFCURVE_IncreaseFidelity(KFCurveNode* target, KFCurveNode* reference, double threshold, int subdivisions,
                              bool breakTangents, KTime offset, double breakThreshold, bool syncSiblings,
                              KArrayTemplate<KFCurve*>* siblingTargets,
                              KArrayTemplate<KFCurve*>* siblingReferences)
{
    KFidelity::KPairs siblings;
    // These lists matter only if the target itself holds a curve; for nodes below, Refine makes
    // its own pairs.
    if (siblingTargets && siblingReferences) {
        for (int i = 0; i < std::min(siblingTargets->GetCount(), siblingReferences->GetCount()); ++i)
            siblings.emplace_back((*siblingTargets)[i], (*siblingReferences)[i]);
    }
    // An offset of 0 makes BreakTangentAtKey return at once, so new keys keep the tangents they
    // were inserted with.
    const KFidelity fidelity{threshold, subdivisions, breakTangents ? offset : KTime(), breakThreshold,
                             syncSiblings};
    if (subdivisions >= 2)
        fidelity.Refine(target, reference, siblings);
}

} // namespace nyxsdk_cm_infra
