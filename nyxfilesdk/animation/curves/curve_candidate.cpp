#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_tangents.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Where a candidate becomes a key.
struct KPlace
{
    int index;       // of the key that takes its value, or else of the new one
    bool exists;     // that key
    double fraction; // of the way from the key before to the next one
};

KPlace FindPlace(const KFCurve& curve, KTime time, double tolerance, int* last)
{
    const KFCurvePosition position = curve.Locate(time, last);
    KPlace place = {position.FirstNotBefore(), position.mExact, position.mFraction};
    if (!place.exists && position.mKey >= 0 && place.index < curve.KeyGetCount()) {
        place.exists = std::min(position.mFraction, 1 - position.mFraction) <= tolerance;
        if (place.exists && position.mFraction < 0.5)
            --place.index;
    }
    return place;
}

/// Flat and broken keys begin with slopes of 0; automatic ones follow the segments on both sides.
bool ResetsTangents(int continuity)
{
    return continuity == eContinuityFlat || continuity == eContinuityBroken;
}

void SetKey(KFCurveKey& key, KTime time, float value, int interpolation, int tangentMode, int continuity)
{
    const bool isCubic = interpolation == eInterpolationCubic;
    if (isCubic && ResetsTangents(continuity))
        tangentMode = tangentMode & eTangentAuto ? eTangentAutoBreak : tangentMode & ~eTangentBreak;
    if (isCubic && (tangentMode & eTangentModeMask) == eTangentTCB)
        key.SetTCB(time, value, continuity == eContinuityFlat ? 1 : 0,
                   continuity == eContinuityBroken ? -1 : 0);
    else
        key.Set(time, value, interpolation, tangentMode);
}

} // namespace

KFCurve::KTangents KFCurve::GetTangents(int index) const
{
    return {KeyGetLeftDerivativeInfo(index), KeyGetRightDerivativeInfo(index)};
}

bool KFCurve::CandidateKey(int* last, int interpolation, int tangentMode, int continuity,
                           bool tangentOverride, KTime time, double tolerance)
{
    if (time != KTIME_PLUS_INFINITY)
        mCandidateTime = time;
    if (!IsCandidate())
        return false;
    time = mCandidateTime;

    const int count = KeyGetCount();
    const auto [index, exists, fraction] = FindPlace(*this, time, tolerance, last);
    if (exists && continuity == eContinuityInsert)
        return false;

    KFCurveKey key = exists ? KeyGet(index) : KFCurveKey();
    const bool isReset = ResetsTangents(continuity);
    const bool setsTangents =
        !exists || tangentOverride || (isReset && interpolation == eInterpolationCubic && key.IsCubic());
    if (!setsTangents) {
        key.SetTime(time);
        key.SetValue(mCandidateValue);
        KFCurveModification modification(*this);
        return PutKey(index, key);
    }
    SetKey(key, time, mCandidateValue, interpolation, tangentMode, continuity);

    // All tangents around the key stay as they are, though the key now holds the left one of the next.
    KTangents before, own, after;
    if (index > 0)
        before = GetTangents(index - 1);
    if (int next = index + exists; next < count)
        after = GetTangents(next);
    if (isReset)
        own.mLeft.mAuto = own.mRight.mAuto = 100;
    else if (exists)
        own = GetTangents(index);
    else
        own.mLeft.mDerivative = own.mRight.mDerivative = EvaluateLeftDerivative(time, last);

    KFCurveModification modification(*this);
    if (exists)
        PutKey(index, key);
    else if (KeyAdd(time, key, last) < 0)
        return false;
    PutTangent(index, eLeft, own.mLeft);
    PutTangent(index, eRight, own.mRight);
    PutTangent(index + 1, eLeft, after.mLeft);
    if (exists || count == 0)
        return true;
    if (index == count)
        ContinueTangent(index - 1, eRight, before.mLeft);
    if (index == 0)
        ContinueTangent(1, eLeft, after.mRight);
    if (continuity == eContinuityInsert)
        KeepShape(index, fraction, before, own, after);
    return true;
}

/// Gives the key that was the last or first one a tangent towards its new neighbour, which goes on from the
/// one on the other side.
void KFCurve::ContinueTangent(int index, KSide side, const KFCurveTangeantInfo& info)
{
    const KFCurveKey& key = mKeys[index];
    float otherAuto = side == eRight ? KeyGetLeftAuto(index) : KeyGetRightAuto(index);
    bool keepsSlope = key.IsUser() || (key.IsAuto() && otherAuto != 0);
    PutTangent(index, side, info, keepsSlope);
    if (key.IsAuto() && key.GetBreak())
        PutWord(index, side, 100, true);
    else if (keepsSlope && !key.GetBreak())
        PutTangent(index, side == eRight ? eLeft : eRight, info, true);
}

/// Lets the curve run through a key added to it as it did without: the segment's weights are divided, and
/// tangents that depend on the neighbours' values are set to give the slopes from before.
void KFCurve::KeepShape(int index, double fraction, KTangents& before, KTangents& own, KTangents& after)
{
    bool isWeighted = before.mRight.mWeighted || after.mLeft.mWeighted;
    if (index > 0 && index < KeyGetCount() - 1 && isWeighted && mKeys[index - 1].IsCubic() &&
        mKeys[index].IsCubic()) {
        double right = before.mRight.mWeight;
        double left = after.mLeft.mWeight;
        double at = FindParameter({0, right, 1 - left, 1}, fraction);
        // De Casteljau's points on the times of the segment
        double q0 = right * at;
        double q1 = right + at * (1 - left - right);
        double q2 = 1 - left + at * left;
        double r0 = q0 + at * (q1 - q0);
        double r1 = q1 + at * (q2 - q1);
        before.mRight.mWeight = float(q0 / fraction);
        own.mLeft.mWeight = float((fraction - r0) / fraction);
        own.mRight.mWeight = float((r1 - fraction) / (1 - fraction));
        after.mLeft.mWeight = float((1 - q2) / (1 - fraction));
        before.mRight.mWeighted = own.mLeft.mWeighted = own.mRight.mWeighted = after.mLeft.mWeighted = true;
    }

    const KTangents* tangents[] = {&before, &own, &after};
    for (int i = 0; i < 3; ++i) {
        int changed = index - 1 + i;
        if (changed < 0 || changed >= KeyGetCount())
            continue;
        // A neighbour's outer side depends on the new key only where it is automatic.
        if (changed >= index || (changed > 0 && IsLeftWordAuto(changed)))
            PutTangent(changed, eLeft, tangents[i]->mLeft, true);
        if (changed <= index || mKeys[changed].IsAuto())
            PutTangent(changed, eRight, tangents[i]->mRight, true);
        if (!mKeys[changed].IsTCB())
            continue;
        double tension = KeyGetDataFloat(changed, eDataTCBTension), continuity, bias;
        KFCURVE_ComputeTCBFromBezierForKey(tension, continuity, bias, tangents[i]->mLeft.mDerivative,
                                           tangents[i]->mRight.mDerivative, this, changed);
        KeySetDataFloat(changed, eDataTCBTension, float(tension));
        KeySetDataFloat(changed, eDataTCBContinuity, float(continuity));
        KeySetDataFloat(changed, eDataTCBBias, float(bias));
    }
}

} // namespace nyxsdk_cm_infra
