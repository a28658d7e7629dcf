#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/far_slopes.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace nyxsdk_cm_infra
{

namespace
{

/// How far a moved key keeps from one that stands where it should go.
constexpr int64_t kMinSpacing = KTime::kTicksPerSecond / 100'000;

/// Whether a key is the last one and has one slope for both sides. Nothing sets that of its right side, so
/// its record needs it before a segment begins there.
bool LacksRightSlope(const KFCurve& curve, int index)
{
    return index > 0 && index == curve.KeyGetCount() - 1 && curve.KeyGet(index).IsUser() &&
           !curve.KeyGetBreak(index);
}

/// The tangents with which the curve reaches and leaves a time. Only those of a key have weights.
KFCurveTangeantInfo GetTangentBefore(const KFCurve& curve, KTime time)
{
    KFCurvePosition position = curve.Locate(time);
    return position.mExact ? curve.KeyGetLeftDerivativeInfo(position.mKey)
                           : KFCurveTangeantInfo{curve.EvaluateLeftDerivative(time)};
}

KFCurveTangeantInfo GetTangentAfter(const KFCurve& curve, KTime time)
{
    KFCurvePosition position = curve.Locate(time);
    return position.mExact ? curve.KeyGetRightDerivativeInfo(position.mKey)
                           : KFCurveTangeantInfo{curve.EvaluateRightDerivative(time)};
}

} // namespace

// ---- Inserting

int KFCurve::KeyInsert(KTime time, int* last)
{
    if (KeyGetCount() == 0)
        return KeyAdd(time, last);
    KFCurvePosition position = Locate(time, last);
    int index = position.FirstNotBefore();
    if (position.mExact)
        return index;

    // Among automatic keys the new one counts as another of them: all smooth their tangents anew.
    int before = std::max(position.mKey, 0);
    bool isSmooth = mKeys[before].IsAuto() && !KeyIsRightTangeantWeighted(before) &&
                    !KeyIsLeftTangeantWeighted(before + 1);
    if (mCandidateTime != time)
        CandidateSet(time, Evaluate(time, last));
    // A TCB key has no room for the slope that another kind of key has on its left.
    bool endsTCB = mKeys[before].IsTCB() && before + 1 < KeyGetCount() && !mKeys[before + 1].IsTCB();
    bool isAdded = CandidateKey(last, KeyGetInterpolation(before),
                                endsTCB ? unsigned(eTangentUser) : KeyGetTangeantMode(before),
                                isSmooth ? eContinuitySmooth : eContinuityInsert);
    return isAdded ? index : -1;
}

void KFCurve::Insert(const KFCurve* source, KTime time, const KFCurveTangeantInfo& firstLeft)
{
    if (source == this)
        return Insert(std::unique_ptr<KFCurve>(Copy()).get(), time, firstLeft);
    int count = source->KeyGetCount();
    if (count == 0)
        return;

    KFCurveModification modification(*this);
    KTime offset = time - source->KeyGetTime(0);
    auto newTime = [&](int index) { return AddTimes(source->KeyGetTime(index), offset); };
    for (int i = 0, run = 0; i < count; i += run) {
        // As many keys at once as fit before the next one of this curve
        KFCurvePosition position = Locate(newTime(i));
        int first = position.FirstNotBefore();
        int next = position.mKey + 1;
        run = 1;
        while (i + run < count && (next == KeyGetCount() || newTime(i + run) < KeyGetTime(next)))
            ++run;
        if (!Splice(first, position.mExact, *source, i, run, offset))
            return;
        if (i == 0)
            PutTangent(first, eLeft, firstLeft);
        if (LacksRightSlope(*source, i + run - 1))
            KeySetRightDerivative(first + run - 1, source->KeyGetLeftDerivative(count - 1));
    }
}

void KFCurve::Insert(const KFCurve* source, KTime time, float firstLeftDerivative, bool firstLeftWeighted,
                     float firstLeftWeight)
{
    KFCurveTangeantInfo firstLeft;
    firstLeft.mDerivative = firstLeftDerivative;
    firstLeft.mWeighted = firstLeftWeighted;
    firstLeft.mWeight = firstLeftWeight;
    Insert(source, time, firstLeft);
}

// ---- Moving and scaling

int KFCurve::KeyMove(int index, KTime time)
{
    KFCurvePosition place = Locate(time);
    while (place.mExact && place.mKey != index) {
        if (time > KTIME_PLUS_INFINITY - kMinSpacing)
            return index;
        time += kMinSpacing;
        place = Locate(time);
    }

    KFCurveModification modification(*this);
    int next = place.mKey + 1;
    int newIndex = place.mKey < index ? next : next - 1;
    if (place.mExact || newIndex == index) {
        KeySetTime(index, time);
        return index;
    }

    KFCurveKey key = KeyGet(index);
    KFCurveTangeantInfo left = KeyGetLeftDerivativeInfo(index);
    if (LacksRightSlope(*this, index))
        key.SetDataFloat(eDataRightSlope, left.mDerivative);
    if (LacksRightSlope(*this, place.mKey))
        KeySetDataFloat(place.mKey, eDataRightSlope, KeyGetLeftDerivative(place.mKey));
    KFCurveTangeantInfo nextLeft;
    if (next > 0 && next < KeyGetCount())
        nextLeft = KeyGetLeftDerivativeInfo(next);
    else if (next == 0 && !KeyGetBreak(0)) // had no left tangent yet
        nextLeft.mDerivative = KeyGetRightDerivative(0);
    KeyRemove(index);
    KeyAdd(time, key);
    PutTangent(newIndex, eLeft, left);
    PutTangent(newIndex + 1, eLeft, nextLeft);
    return newIndex;
}

bool KFCurve::KeyMoveOf(bool selectedOnly, KTime deltaTime, float deltaValue)
{
    KFCurveModification modification(*this);
    CandidateClear();
    int count = KeyGetCount();
    if (!selectedOnly) {
        if (count == 0)
            SetValue(mValue + deltaValue);
        for (int i = 0; i < count; ++i) {
            KeySetTime(i, AddTimes(KeyGetTime(i), deltaTime));
            KeyIncValue(i, deltaValue);
        }
        return true;
    }
    // Begins with the key that is ahead, so that moved keys do not pass each other
    for (int i = 0; i < count; ++i) {
        int index = deltaTime > 0 ? count - 1 - i : i;
        if (KeyGetSelected(index))
            KeyIncValue(KeyMove(index, AddTimes(KeyGetTime(index), deltaTime)), deltaValue);
    }
    return true;
}

/// Calls the function for the keys, last one first.
template <class Function>
void KFCurve::ForKeys(bool selectedOnly, Function function)
{
    KFCurveModification modification(*this);
    for (int i = KeyGetCount() - 1; i >= 0; --i) {
        if (!selectedOnly || KeyGetSelected(i))
            function(i);
    }
}

bool KFCurve::KeyMoveValueTo(bool selectedOnly, float value)
{
    if (!selectedOnly && KeyGetCount() == 0)
        SetValue(value);
    ForKeys(selectedOnly, [&](int index) { KeySetValue(index, value); });
    return true;
}

bool KFCurve::KeyScaleValue(bool selectedOnly, float factor)
{
    if (!selectedOnly)
        SetValue(mValue * factor);
    ForKeys(selectedOnly, [&](int index) { KeyMultValue(index, factor); });
    return true;
}

bool KFCurve::KeyScaleValueAndTangeant(bool selectedOnly, float factor)
{
    KFCurveModification modification(*this);
    const KFarSlopes farSlopes(*this, [&](int key) { return !selectedOnly || KeyGetSelected(key); });
    KeyScaleValue(selectedOnly, factor);
    ForKeys(selectedOnly, [&](int index) { KeyMultTangeant(index, factor); });
    farSlopes.PutBack(*this, factor);
    return true;
}

bool KFCurve::KeyScaleTangeant(bool selectedOnly, float factor)
{
    if (!selectedOnly && KeyGetCount() > 0)
        SetValue(mValue * factor);
    ForKeys(selectedOnly, [&](int index) { KeyMultTangeant(index, factor); });
    return true;
}

// ---- Replacing

/// Replaces the keys of a span. The function changes the new keys, and perhaps those after them; it gets the
/// index of the first one, their count and the span that they cover in the source. It returns the factor for
/// the slope with which the curve goes on behind them.
template <class Adjust>
void KFCurve::ReplaceKeys(const KFCurve* source, KTime start, KTime stop, bool exactSpan, bool keysAtBounds,
                          KTime offset, bool isQuaternion, Adjust adjust)
{
    std::unique_ptr<KFCurve> copy(source == this ? Copy() : nullptr);
    if (copy)
        source = copy.get();
    KFCurveModification modification(*this);
    CandidateClear();
    int sourceCount = source->KeyGetCount();
    if (sourceCount == 0)
        return ReplaceByConstant(source->GetValue(), start, stop, keysAtBounds);

    bool startsFree = exactSpan && start <= KTIME_MINUS_INFINITY;
    bool stopsFree = exactSpan && stop == KTIME_PLUS_INFINITY;
    start = start <= KTIME_MINUS_INFINITY ? source->KeyGetTime(0) : start;
    stop = stop == KTIME_PLUS_INFINITY ? source->KeyGetTime(sourceCount - 1) : stop;
    if (start > stop)
        return;
    int first = source->Locate(start).FirstNotBefore();
    int end = source->Locate(stop).mKey + 1;
    KTime from = AddTimes(start, offset);
    KTime to = AddTimes(stop, offset);
    if (!exactSpan) {
        // Quaternions go on to the next key, to be whole up to the stop.
        if (isQuaternion && end < sourceCount && !source->Locate(stop).mExact)
            to = std::max(to, AddTimes(source->KeyGetTime(end++), offset));
        if (first < end) {
            start = source->KeyGetTime(first);
            stop = source->KeyGetTime(end - 1);
        }
    }

    KFCurveTangeantInfo before = GetTangentBefore(*this, from);
    KFCurveTangeantInfo after = GetTangentAfter(*this, to);
    int count = end - first;
    KFCurvePosition place = Locate(from);
    int index = place.FirstNotBefore();
    // A quaternion's key at the start goes only when another one takes its place.
    if (isQuaternion && place.mExact && (count == 0 || AddTimes(source->KeyGetTime(first), offset) != from))
        ++index;
    if (!Splice(index, std::max(Locate(to).mKey + 1 - index, 0), *source, first, count, offset) || count == 0)
        return;

    after.mDerivative *= adjust(index, count, start, stop);
    if (!startsFree)
        PutTangent(index, eLeft, before, true);
    if (!stopsFree && index + count < KeyGetCount())
        PutTangent(index + count - 1, eRight, after, true);
}

/// Lets the curve have one value from start to stop. Keys a tick outside hold its shape there.
void KFCurve::ReplaceByConstant(float value, KTime start, KTime stop, bool keysAtBounds)
{
    if (start > stop)
        return;
    bool starts = start > KTIME_MINUS_INFINITY;
    bool stops = stop < KTIME_PLUS_INFINITY;
    auto holdShape = [&](KTime time) {
        KFCurvePosition position = Locate(time);
        // Automatic tangents would follow the new keys.
        unsigned interpolation = eInterpolationCubic, mode = eTangentUser;
        if (const int before = std::max(position.mKey, 0);
            before < KeyGetCount() && !mKeys[before].IsCubic()) {
            interpolation = KeyGetInterpolation(before);
            mode = KeyGetTangeantMode(before);
        }
        CandidateSet(time, Evaluate(time));
        CandidateKey(nullptr, interpolation, mode, position.mExact ? eContinuitySmooth : eContinuityInsert);
    };
    if (starts && keysAtBounds)
        holdShape(start - 1);
    if (stops && keysAtBounds)
        holdShape(stop + 1);

    Delete(Locate(start).FirstNotBefore(), Locate(stop).mKey);
    if (!keysAtBounds)
        return;
    KFCurveKey key;
    key.Set(0, value, eInterpolationCubic, eTangentUser);
    if (starts)
        PutTangent(KeyAdd(start, key), eLeft, {});
    if (stops)
        PutTangent(KeyAdd(stop, key), eLeft, {});
    if (!starts && !stops)
        SetValue(value);
}

void KFCurve::Replace(const KFCurve* source, KTime start, KTime stop, bool exactSpan, bool keysAtBounds,
                      KTime offset)
{
    ReplaceKeys(source, start, stop, exactSpan, keysAtBounds, offset, false,
                [](int, int, KTime, KTime) { return 1.0f; });
}

void KFCurve::ReplaceForEulerXYZ(const KFCurve* source, KTime start, KTime stop, float valueOffsetInSpan,
                                 float valueOffsetAfter, bool mirrorInSpan, bool mirrorAfter, bool exactSpan,
                                 bool keysAtBounds, KTime offset)
{
    ReplaceKeys(source, start, stop, exactSpan, keysAtBounds, offset, false,
                [&](int first, int count, KTime, KTime) {
                    OffsetValues(first, count, valueOffsetInSpan, mirrorInSpan);
                    int next = first + count;
                    return OffsetValues(next, KeyGetCount() - next, valueOffsetAfter, mirrorAfter);
                });
}

/// Adds the offset to the values, or takes them off it. Returns the factor that this means for slopes.
float KFCurve::OffsetValues(int first, int count, float offset, bool mirror)
{
    if (count <= 0 || std::abs(offset) <= 1e-7f)
        return 1;
    float factor = mirror ? -1 : 1;
    const KFarSlopes farSlopes(*this, [&](int key) { return key >= first && key < first + count; });
    for (int i = first; i < first + count; ++i) {
        mKeys[i].SetValue(offset + factor * KeyGetValue(i));
        ScaleSlope(i, eLeft, factor);
        ScaleSlope(i, eRight, factor);
    }
    farSlopes.PutBack(*this, factor);
    AddEvent(eEventEditValue | eEventKey, first, first + count - 1, count);
    return factor;
}

void KFCurve::ReplaceForQuaternion(const KFCurve* source, KTime start, KTime stop, float scaleStart,
                                   float scaleStop, bool exactSpan, bool keysAtBounds, KTime offset)
{
    ReplaceKeys(source, start, stop, exactSpan, keysAtBounds, offset, true,
                [&](int first, int count, KTime from, KTime to) {
                    double length = GetSecondsBetween(from, to);
                    for (int i = first; i < first + count; ++i) {
                        double part =
                            length > 0 ? GetSecondsBetween(from, KeyGetTime(i) - offset) / length : 0;
                        KeyMultValue(i, float((1 - part) * scaleStart + part * scaleStop));
                    }
                    return 1.0f;
                });
}

} // namespace nyxsdk_cm_infra
