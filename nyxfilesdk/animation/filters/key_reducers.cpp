/*
 * Removes keys from animation curves in two ways. The constant key reducer walks a curve from its
 * end, collects the keys that must stay and passes them to KeepKeys. The key reducer builds cubic
 * segments in a second curve, splits them where they stray too far from the old keys, and merges
 * the result back. On a node, both change an option of their own for the time of the call and put
 * it back afterwards, so calls on one filter object must not overlap.
 */
#include "nyxfilesdk/animation/filters/key_reducers.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curve_nodes/curve_plot.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"
#include "nyxfilesdk/animation/filters/curve_utilities.h"
#include "nyxfilesdk/animation/filters/key_edits.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace nyxsdk_cm_infra
{

namespace
{

/// Writes the key that begins a segment from one key of the source to another, with their slopes.
void SetSegment(KFCurve& curve, int index, const KFCurve& source, int from, int to, unsigned tangentMode)
{
    curve.KeySet(index, source.KeyGetTime(from), source.KeyGetValue(from), eInterpolationCubic, tangentMode,
                 source.KeyGetRightDerivative(from), source.KeyGetLeftDerivative(to));
}

unsigned GetUserMode(const KFCurve& curve, int index)
{
    return curve.KeyGetLeftDerivative(index) == curve.KeyGetRightDerivative(index) ? eTangentUser
                                                                                   : eTangentUserBreak;
}

/// The key between two others that lies farthest from one segment between these; -1 when all lie within the
/// precision. A jump stays between two keys. The segment is a curve to work in.
int FindWorstKey(const KFCurve& source, int from, int to, double precision, KFCurve& segment)
{
    for (int i = from; i < to && to - from > 1; ++i) {
        // Cuts on both sides of a jump. For 0 to 5 with a jump from 2 to 3, the first cut is at 2;
        // the part 2 to 5 then meets the jump at its start and is cut at 3. Without from + 1 it
        // would be cut at its own start, again and again.
        if (IsJump(source.KeyGetTime(i), source.KeyGetTime(i + 1)))
            return std::max(i, from + 1);
    }
    SetSegment(segment, 0, source, from, to, eTangentUser);
    SetSegment(segment, 1, source, to, to, eTangentUser);
    int worst = -1;
    double largest = precision * precision;
    for (int i = from + 1; i < to; ++i) {
        const double error = double(segment.Evaluate(source.KeyGetTime(i))) - source.KeyGetValue(i);
        // A NaN would fail the comparison below and so pass as a good fit; the segment is cut here
        // instead.
        if (!std::isfinite(error))
            return i;
        if (error * error > largest)
            worst = i, largest = error * error;
    }
    return worst;
}

/// Ends the fitted keys. The last key of a curve is automatic, if such a key can end the segment alike.
void AppendLastKey(KFCurve& result, const KFCurve& source, int last)
{
    const int index = result.KeyGetCount();
    // This key also begins a segment that is not fitted, so it takes the slopes of that one, up to
    // last + 1.
    if (last < source.KeyGetCount() - 1) {
        if (source.KeyGet(last).IsCubic())
            SetSegment(result, index, source, last, last + 1, GetUserMode(source, last));
        else
            result.KeyAppend(source.KeyGetTime(last), &source, last);
        return;
    }
    const float slope = source.KeyGetLeftDerivative(last);
    result.KeySet(index, source.KeyGetTime(last), source.KeyGetValue(last));
    result.KeySetLeftDerivative(index, slope);
    // Reads the slope back to see whether the automatic key could take it. For slope 2 the limit
    // is 2e-6, for slope 0 it must match exactly, and a NaN counts as a miss.
    if (!(std::abs(result.KeyGetLeftDerivative(index) - slope) <= 1e-6f * std::abs(slope))) {
        SetSegment(result, index, source, last, last, eTangentUser);
        result.KeySetDataFloat(index - 1, eDataNextLeftSlope, slope);
    }
}

} // namespace

// ---- Constant key reducer

bool KFCurveFilterConstantKeyReducer::HasPlainTangents(const KFCurve& curve, int index) const
{
    if (!(curve.KeyGetInterpolation(index) & eInterpolationCubic))
        return true;
    return mOptions.mKeepNotPureAutoKeys
               ? curve.IsKeyInterpolationPureCubicAuto(index)
               : curve.KeyGetLeftAuto(index) == 0 && curve.KeyGetRightAuto(index) == 0;
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurve& curve)
{
    const int count = curve.KeyGetCount();
    if (count == 0)
        return Fail(eNoKey, "ConstantKeyReducer, No key to be filtered.");
    const int first = GetStartKey(curve), last = GetStopKey(curve);
    const int margin = mOptions.mKeepFirstAndLastKeys ? 1 : 0;

    // A key whose tangents are not plain lies in no band.
    std::vector<float> values(size_t(count), NAN);
    for (int i = first; i <= last; ++i) {
        if (HasPlainTangents(curve, i))
            values[i] = curve.KeyGetValue(i);
    }

    // From the last key down. The keys of a run are neighbours until it ends, and then leave the list.
    std::vector<int> kept;
    int key = count - 1;
    while (key >= 0) {
        const float low = float(values[key] - mOptions.mValueTolerance);
        const float high = float(values[key] + mOptions.mValueTolerance);
        // Indexes outside the span, even negative ones, count as fitting and are not looked up.
        // The NAN of a key whose tangents are not plain fails both comparisons, so such a key ends
        // a run.
        auto fits = [&](int i) { return i < first || i > last || (values[i] >= low && values[i] <= high); };
        auto fitsAbove = [&](size_t steps) { return kept.size() < steps || fits(kept[kept.size() - steps]); };
        const size_t beforeRun = kept.size();
        // The band stays at the value of the key that began the run, so a slow drift ends it. For
        // values 5, 5, 5, 5, 5, 9 over the whole span with margin 0, keys 5, 4 and 3 stay, because
        // 9 is within two keys of 4 and 3; keys 2, 1 and 0 form a run and go.
        while (key >= first + margin && key <= last - margin && fits(key) && fits(key - 1) && fits(key - 2) &&
               fitsAbove(1) && fitsAbove(2))
            kept.push_back(key--);
        kept.resize(beforeRun);
        if (key >= 0)
            kept.push_back(key--);
    }

    if (kept.empty() && mOptions.mKeepOneKey)
        kept.push_back(0);
    // Must come before KeepKeys, while there is still a first key to read the value from.
    if (kept.empty())
        curve.SetValue(curve.KeyGetValue(0));
    std::ranges::reverse(kept);
    KeepKeys(curve, kept);
    return true;
}

double KFCurveFilterConstantKeyReducer::GetThreshold(const KFCurveNode& node) const
{
    auto isOrIsBelow = [&](std::string_view letter, std::string_view name) {
        auto is = [&](const KFCurveNode* channel) {
            return channel && (KString::ViewOf(channel->GetName()) == letter ||
                               KString::ViewOf(channel->GetName()) == name);
        };
        // Looks at the parent as well, so that a channel X below R gets the threshold of R.
        return is(&node) || is(node.GetParent());
    };
    return isOrIsBelow("R", "Lcl Rotation")      ? mOptions.mRotationThreshold
           : isOrIsBelow("S", "Lcl Scaling")     ? mOptions.mScalingThreshold
           : isOrIsBelow("T", "Lcl Translation") ? mOptions.mTranslationThreshold
                                                 : mOptions.mDefaultThreshold;
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurveNode& node, bool recursive)
{
    if (node.GetUseQuaternion() || KFCURVE_IsAllSameInterpolation(&node, eInterpolationConstant, false))
        return false;
    const double tolerance = std::exchange(mOptions.mValueTolerance, GetThreshold(node));
    KFCurveFilter::Apply(node, recursive);
    mOptions.mValueTolerance = tolerance;
    return true;
}

// ---- Key reducer

bool KFCurveFilterKeyReducer::Apply(KFCurve& curve)
{
    constexpr const char* kUnchanged = "KeyReducer, No key were changed by filter.";
    const int count = curve.KeyGetCount();
    if (count < 2)
        return Fail(eLeftUnchanged, kUnchanged);
    const KTime start = std::max(mStart, curve.KeyGetTime(0));
    const KTime stop = std::min(mStop, curve.KeyGetTime(count - 1));
    if (stop <= start)
        return Fail(eLeftUnchanged, "KeyReducer, Invalid Time Span. No key were changed by filter.");

    KFCurve result;
    result.CopyFrom(curve, false);
    if (!Fit(curve, curve.Locate(start).mKey, curve.Locate(stop).FirstNotBefore(), result))
        return Fail(eLeftUnchanged, kUnchanged);
    KFCurveUtils::Merge(curve, result, curve);
    return true;
}

/// Splits segments at their worst keys until they fit, the left part first: so the result only grows at its
/// end.
bool KFCurveFilterKeyReducer::Fit(const KFCurve& source, int first, int last, KFCurve& result)
{
    constexpr int kReportedDepth = 10;
    struct KPart
    {
        int mFrom, mTo, mDepth;
        bool mIsDone = false; // only its report is left
    };
    std::vector<KPart> open = {{first, last, 0}};
    KFCurve segment;
    if (!segment.InitBuffers(2))
        return false;
    while (!open.empty()) {
        const auto [from, to, depth, isDone] = open.back();
        open.pop_back();
        if (isDone) {
            UpdateProgressInformation(from, to);
            continue;
        }
        // Pushed before the two halves, so it comes up again after both are done. Only depths 1 to
        // 9 report.
        if (depth > 0 && depth < kReportedDepth && to - from > 1)
            open.push_back({from, to, depth, true});
        if (const int worst = FindWorstKey(source, from, to, mPrecision, segment); worst >= 0) {
            open.push_back({worst, to, depth + 1});
            // The right part goes in first, since the last one pushed is taken next. When 0 to 8
            // is cut at 3, 0 to 3 is finished before 3 to 8 begins. The cut lies strictly inside,
            // so parts get shorter and the loop ends.
            open.push_back({from, worst, depth + 1});
            continue;
        }
        if (!result.InitBuffers(result.KeyGetCount() + 2)) // with the last key
            return false;
        if (IsJump(source.KeyGetTime(from), source.KeyGetTime(to)))
            result.KeySet(result.KeyGetCount(), source.KeyGetTime(from), source.KeyGetValue(from),
                          eInterpolationLinear);
        else
            SetSegment(result, result.KeyGetCount(), source, from, to, GetUserMode(source, from));
    }
    AppendLastKey(result, source, last);
    return true;
}

template <class Group, class Argument>
bool KFCurveFilterKeyReducer::ApplyToGroup(Group& group, Argument argument, int count)
{
    // Off while the base class works through the curves and any nested nodes, so that one sync at
    // the end covers the whole group. The base is named in the call, or it would come back to this
    // filter without end.
    const bool syncs = std::exchange(mKeySync, false);
    KFCurveFilter::Apply(group, argument);
    mKeySync = syncs;
    if (syncs && count >= 2) {
        KFCurveFilterKeySync sync;
        sync.SetStartTime(mStart);
        sync.SetStopTime(mStop);
        sync.Apply(group, argument);
    }
    // The results of the base call and of the sync are dropped, so true doesn't mean that any key
    // has changed.
    return true;
}

bool KFCurveFilterKeyReducer::Apply(KFCurve** curves, int count)
{
    return ApplyToGroup(curves, count, count);
}

bool KFCurveFilterKeyReducer::Apply(KFCurveNode& node, bool recursive)
{
    // The shortest way leads from pose to pose.
    const bool syncs = std::exchange(mKeySync, mKeySync || node.GetUseQuaternion());
    ApplyToGroup(node, recursive, node.GetCount());
    mKeySync = syncs;
    return true;
}

} // namespace nyxsdk_cm_infra
