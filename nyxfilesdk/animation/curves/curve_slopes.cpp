#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/animation/curves/curve_tangents.h"
#include "nyxfilesdk/animation/curves/far_slopes.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"

#include <cmath>
#include <vector>

// What a key's tangents are for callers: slopes, automatic parameters, weights and velocities. A key stores
// its right side, and the left side of the next one, so that a change on the left edits the key before. The
// form of what is stored depends on the key's kind, which is why nobody else reads these words.

namespace nyxsdk_cm_infra
{

namespace
{

float GetLeftAutoSlope(const KFCurve& curve, int index, double parameter)
{
    double slope;
    KFCURVE_ComputeLeftBezierFromAutoForKey(slope, parameter, &curve, index);
    return float(slope);
}

/// The number of a side, from that of the right one.
EKFCurveDataIndex OnSide(EKFCurveDataIndex right, int side) { return EKFCurveDataIndex(right + side); }

} // namespace

// ---- Slopes

float KFCurve::KeyGetRightDerivative(int index) const
{
    int count = KeyGetCount();
    if (count < 2)
        return 0;
    if (index >= count - 1)
        return KeyGetLeftDerivative(index);

    const KFCurveKey& key = mKeys[index];
    float word = key.GetDataFloat(eDataRightSlope);
    if (key.GetInterpolation() == eInterpolationLinear)
        return float(GetSegmentSlope(*this, index));
    if (key.IsUser())
        return word;
    if (key.IsTCB())
        return float(GetTCBSlope(*this, index, word, key.GetDataFloat(eDataTCBContinuity),
                                 key.GetDataFloat(eDataTCBBias)));
    if (!key.IsAuto() || IsClamped(index, eRight))
        return 0;
    double slope;
    KFCURVE_ComputeRightBezierFromAutoForKey(slope, word, this, index);
    return float(slope);
}

float KFCurve::KeyGetLeftDerivative(int index) const
{
    int count = KeyGetCount();
    if (count < 2)
        return 0;
    if (index <= 0)
        return KeyGetRightDerivative(index);

    const KFCurveKey& key = mKeys[index];
    const KFCurveKey& previous = mKeys[index - 1];
    if (previous.GetInterpolation() == eInterpolationLinear)
        return float(GetSegmentSlope(*this, index - 1));
    if (!previous.IsCubic())
        return 0;

    bool isLast = index == count - 1;
    if (key.IsTCB())
        return KFCURVE_GetTCB4051EvalMode() && !isLast ? KeyGetRightDerivative(index)
                                                       : GetLeftTCBSlope(*this, index, key);
    if (key.IsAuto()) {
        bool hasParameter = !(isLast && previous.IsTCB()); // else there is no right side to take it from
        return IsClamped(index, eLeft)
                   ? 0
                   : GetLeftAutoSlope(*this, index, hasParameter ? KeyGetLeftAuto(index) : 0);
    }
    if (key.IsCubic() && !key.IsUser())
        return 0;

    // A user key, or one that begins a constant or linear segment
    float word = previous.GetDataFloat(eDataNextLeftSlope);
    if (!previous.IsTCB())
        return key.IsUser() || previous.IsUser() ? word
               : previous.IsAuto()               ? GetLeftAutoSlope(*this, index, word)
                                                 : 0;
    // A TCB key has no room for the left slope of the next one.
    if (key.GetInterpolation() == eInterpolationConstant)
        return 0;
    if (key.IsUser() && key.GetBreak())
        return GetLeftTCBSlope(*this, index, previous);
    return isLast ? 0 : KeyGetRightDerivative(index);
}

/// Whether the record of the previous key holds the left side of a key as an automatic parameter.
bool KFCurve::IsLeftWordAuto(int index) const
{
    const KFCurveKey& key = mKeys[index];
    return key.IsCubic() ? !key.IsUser() : mKeys[index - 1].IsAuto();
}

/// Stores a slope or an automatic parameter in the form that the key calls for. TCB keys store neither.
void KFCurve::PutWord(int index, KSide side, float value, bool isAuto)
{
    CandidateClear();
    KFCurveKey& holder = mKeys[index - side];
    if (holder.IsCubic() && !holder.IsUser() && !holder.IsAuto())
        return;
    // Non-cubic keys, and the last one, which has no segment yet, keep what they are given.
    bool wantsAuto = isAuto;
    if (holder.IsCubic() && index < KeyGetCount())
        wantsAuto = side == eRight ? holder.IsAuto() : IsLeftWordAuto(index);
    if (wantsAuto != isAuto) {
        double given = value, result;
        if (wantsAuto)
            (side == eRight ? KFCURVE_ComputeRightAutoFromBezierForKey
                            : KFCURVE_ComputeLeftAutoFromBezierForKey)(result, given, this, index);
        else
            (side == eRight ? KFCURVE_ComputeRightBezierFromAutoForKey
                            : KFCURVE_ComputeLeftBezierFromAutoForKey)(result, given, this, index);
        value = float(result);
    }
    holder.SetDataFloat(OnSide(eDataRightSlope, side), value);
    KeyChanged(eEventEditOther, index - side);
}

/// An automatic tangent can't keep a slope far from the segments around its key: their next change would turn
/// it away. So the key becomes the user's. At the end of the curve, what comes next goes on with the same
/// slope.
void KFCurve::FreeFarTangent(int index, KSide side, float slope)
{
    if (!KFarSlopes::IsAuto(*this, index, side == eLeft) || (side == eLeft && mKeys[index - 1].IsTCB()))
        return;
    double parameter, given = slope;
    (side == eRight ? KFCURVE_ComputeRightAutoFromBezierForKey
                    : KFCURVE_ComputeLeftAutoFromBezierForKey)(parameter, given, this, index);
    if (std::abs(parameter) <= KFarSlopes::kFar)
        return;
    KFCurveModification modification(*this);
    const int holder = mKeys[index].IsCubic() ? index : index - 1;
    FixSlopes(*this, holder, eTangentUserBreak);
    if (holder == KeyGetCount() - 1)
        KeySetDataFloat(holder, eDataRightSlope, slope);
}

void KFCurve::KeySetRightDerivative(int index, float slope)
{
    if (index < KeyGetCount() - 1 && mKeys[index].IsCubic()) {
        FreeFarTangent(index, eRight, slope);
        PutWord(index, eRight, slope, false);
    }
}

void KFCurve::KeySetLeftDerivative(int index, float slope)
{
    if (index < 1 || index > KeyGetCount())
        return;
    KFCurveModification modification(*this);
    if (index < KeyGetCount())
        FreeFarTangent(index, eLeft, slope);
    PutWord(index, eLeft, slope, false);
    if (index < KeyGetCount() && mKeys[index].IsUser() && !KeyGetBreak(index))
        KeySetRightDerivative(index, slope);
}

void KFCurve::KeyIncRightDerivative(int index, float slope)
{
    if (index < KeyGetCount() - 1 && mKeys[index].IsUser())
        KeySetRightDerivative(index, mKeys[index].GetDataFloat(eDataRightSlope) + slope);
}

void KFCurve::KeyIncLeftDerivative(int index, float slope)
{
    if (index < 1 || !FindHolder(index, eLeft) || IsLeftWordAuto(index))
        return;
    CandidateClear();
    KeySetDataFloat(index - 1, eDataNextLeftSlope, mKeys[index - 1].GetDataFloat(eDataNextLeftSlope) + slope);
}

void KFCurve::KeyMultDerivative(int index, float factor)
{
    if (!(KeyGetTangeantMode(index) & (eTangentUser | eTangentBreak)))
        return;
    KFCurveModification modification(*this);
    float left = KeyGetLeftDerivative(index);
    KeySetRightDerivative(index, KeyGetRightDerivative(index) * factor);
    KeySetLeftDerivative(index, left * factor);
}

/// Scales what the record holds of a side when that is a slope: automatic and TCB tangents follow the values.
void KFCurve::ScaleSlope(int index, KSide side, float factor)
{
    if (index < int(side))
        return;
    KFCurveKey& holder = mKeys[index - side];
    bool isSlope = side == eLeft && index < KeyGetCount() ? !IsLeftWordAuto(index) : holder.IsUser();
    if (isSlope && (holder.IsUser() || holder.IsAuto())) {
        auto data = OnSide(eDataRightSlope, side);
        holder.SetDataFloat(data, holder.GetDataFloat(data) * factor);
    }
}

void KFCurve::KeyMultTangeant(int index, float factor)
{
    ScaleSlope(index, eRight, factor);
    ScaleSlope(index + 1, eLeft, factor);
    KeyChanged(eEventEditOther, index);
}

// ---- Automatic parameters

/// Whether a clamped automatic tangent lies flat on a side, as the neighbour there has the same value.
/// Tangents that are not broken lie flat on both sides then, the left one only after a cubic segment.
bool KFCurve::IsClamped(int index, KSide side) const
{
    const KFCurveKey& key = mKeys[index];
    if ((key.GetTangeantMode(true) & (eTangentAuto | eTangentClamp)) != (eTangentAuto | eTangentClamp))
        return false;
    auto isLevelWith = [&](int other) { return std::abs(key.GetValue() - KeyGetValue(other)) <= 0.0001f; };
    bool cubicBefore = index > 0 && mKeys[index - 1].IsCubic();
    bool left = cubicBefore && isLevelWith(index - 1);
    bool right = index < KeyGetCount() - 1 && isLevelWith(index + 1);
    if (key.GetBreak())
        return side == eLeft ? left : right;
    return (left || right) && (side == eRight || cubicBefore);
}

float KFCurve::KeyGetRightAuto(int index, bool applyClamp) const
{
    const KFCurveKey& key = mKeys[index];
    bool clamped = applyClamp && IsClamped(index, eRight);
    if (key.IsAuto() && !clamped)
        return key.GetDataFloat(eDataRightSlope);
    if (!key.IsAuto() && index >= KeyGetCount() - 1)
        return 0;
    double parameter, slope = KeyGetRightDerivative(index);
    KFCURVE_ComputeRightAutoFromBezierForKey(parameter, slope, this, index);
    return float(parameter);
}

float KFCurve::KeyGetLeftAuto(int index, bool applyClamp) const
{
    if (index < 0)
        return 0;
    const KFCurveKey& key = mKeys[index];
    if (index == 0)
        return key.IsAuto() ? key.GetDataFloat(eDataRightSlope) : 0;
    const KFCurveKey& previous = mKeys[index - 1];
    if (!previous.IsCubic())
        return previous.GetInterpolation() == eInterpolationLinear ? 100 : 0;
    if (key.IsAuto() && !(applyClamp && IsClamped(index, eLeft))) {
        if (previous.IsTCB())
            return key.GetBreak() ? 100 : -key.GetDataFloat(eDataRightSlope);
        return previous.GetDataFloat(eDataNextLeftSlope);
    }
    double parameter, slope = KeyGetLeftDerivative(index);
    KFCURVE_ComputeLeftAutoFromBezierForKey(parameter, slope, this, index);
    return float(parameter);
}

void KFCurve::KeySetRightAuto(int index, float parameter)
{
    KFCurveModification modification(*this);
    bool isLast = index >= KeyGetCount() - 1;
    if (isLast ? mKeys[index].IsAuto() : mKeys[index].IsCubic())
        PutWord(index, eRight, parameter, true);
}

void KFCurve::KeySetLeftAuto(int index, float parameter)
{
    if (index < 1 || index > KeyGetCount())
        return;
    KFCurveModification modification(*this);
    PutWord(index, eLeft, parameter, true);
    if (index < KeyGetCount() && mKeys[index].IsUser() && !KeyGetBreak(index))
        KeySetRightAuto(index, parameter);
}

bool KFCurve::IsKeyInterpolationPureCubicAuto(int index) const
{
    return mKeys[index].IsCubic() && (KeyGetTangeantMode(index) & eTangentAuto) &&
           KeyGetLeftAuto(index) == 0 && KeyGetRightAuto(index) == 0;
}

// ---- Weights and velocities

/// The record of a side's weight and velocity; null where a side has none.
KFCurveKey* KFCurve::FindHolder(int index, KSide side) const
{
    int holder = index - side;
    if (holder < 0 || holder >= KeyGetCount() - (side == eRight))
        return nullptr;
    KFCurveKey& key = mKeys[holder];
    return key.IsCubic() && !key.IsTCB() ? &key : nullptr;
}

/// The flag is that of the right side.
bool KFCurve::HasNumber(int index, KSide side, unsigned rightFlag) const
{
    if (index < int(side) || index >= KeyGetCount() + (side == eLeft ? 1 : -1))
        return false;
    // A left side belongs to its own key: it keeps its numbers while the segment before is not cubic.
    const KFCurveKey& holder = mKeys[index - side];
    return ((holder.GetTangeantWeightMode() | holder.GetTangeantVelocityMode()) & rightFlag << side) &&
           !holder.IsTCB() && (side == eLeft || (holder.IsCubic() && holder.GetTangeantMode() != 0));
}

void KFCurve::SwitchNumber(int index, KSide side, unsigned rightFlag, bool on)
{
    KFCurveKey* holder = FindHolder(index, side);
    if (!holder)
        return;
    unsigned flag = rightFlag << side;
    holder->SetTangeantWeightMode(on ? flag : 0, flag);
    holder->SetTangeantVelocityMode(on ? flag : 0, flag);
    KeyChanged(eEventEditOther, index - side);
}

float KFCurve::GetWeight(int index, KSide side) const
{
    return HasNumber(index, side, eWeightedRight)
               ? mKeys[index - side].GetDataDouble(OnSide(eDataRightWeight, side))
               : KFCurveKey::kDefaultWeight;
}

void KFCurve::SetWeight(int index, KSide side, float weight, bool adjustTangent)
{
    KFCurveKey* holder = FindHolder(index, side);
    if (!holder)
        return;
    KFCurveModification modification(*this);
    SwitchNumber(index, side, eWeightedRight, true);
    auto data = OnSide(eDataRightWeight, side);
    if (adjustTangent)
        holder->SetTangentWeightAndAdjustTangent(data, weight);
    else
        KeySetDataDouble(index - side, data, weight);
}

float KFCurve::GetVelocity(int index, KSide side) const
{
    return HasNumber(index, side, eVelocityRight)
               ? mKeys[index - side].GetDataDouble(OnSide(eDataRightVelocity, side))
               : 0;
}

void KFCurve::SetVelocity(int index, KSide side, float velocity)
{
    if (!FindHolder(index, side))
        return;
    KFCurveModification modification(*this);
    SwitchNumber(index, side, eVelocityRight, true);
    KeySetDataDouble(index - side, OnSide(eDataRightVelocity, side), velocity);
}

// ---- Whole tangents

KFCurveTangeantInfo KFCurve::KeyGetLeftDerivativeInfo(int index) const
{
    return {KeyGetLeftDerivative(index),      KeyGetLeftTangeantWeight(index),
            KeyIsLeftTangeantWeighted(index), KeyGetLeftTangeantVelocity(index),
            KeyIsLeftTangeantVelocity(index), KeyGetLeftAuto(index)};
}

KFCurveTangeantInfo KFCurve::KeyGetRightDerivativeInfo(int index) const
{
    return {KeyGetRightDerivative(index),      KeyGetRightTangeantWeight(index),
            KeyIsRightTangeantWeighted(index), KeyGetRightTangeantVelocity(index),
            KeyIsRightTangeantVelocity(index), KeyGetRightAuto(index)};
}

/// Writes one side alone, whatever the key holds on the other one.
void KFCurve::PutTangent(int index, KSide side, const KFCurveTangeantInfo& info, bool forceDerivative)
{
    int last = KeyGetCount() - 1;
    if (index < int(side) || index > last)
        return;
    const KFCurveKey& key = mKeys[index];
    if (side == eRight && index == last ? !key.IsAuto() : side == eRight && !key.IsCubic())
        return;

    KFCurveModification modification(*this);
    if (FindHolder(index, side)) {
        SetWeight(index, side, info.mWeight, false);
        SwitchNumber(index, side, eWeightedRight, info.mWeighted);
        SetVelocity(index, side, info.mVelocity);
        SwitchNumber(index, side, eVelocityRight, info.mHasVelocity);
    }
    // Only automatic keys follow their neighbours; the last one has no segment on its right to have a slope
    // in.
    bool isAuto = key.IsAuto() && (!forceDerivative || (side == eRight && index == last));
    PutWord(index, side, isAuto ? info.mAuto : info.mDerivative, isAuto);
}

void KFCurve::KeySetLeftDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool forceDerivative)
{
    if (index < 1 || index >= KeyGetCount() || (KeyGetTangeantMode(index) & eTangentTCB))
        return;
    KFCurveModification modification(*this);
    PutTangent(index, eLeft, info, forceDerivative);
    if (!forceDerivative && !mKeys[index].IsCubic() && IsLeftWordAuto(index))
        PutWord(index, eLeft, info.mAuto, true);
    if (mKeys[index].IsUser() && !KeyGetBreak(index))
        KeySetRightDerivative(index, info.mDerivative);
}

void KFCurve::KeySetRightDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool forceDerivative)
{
    if (!(KeyGetTangeantMode(index) & eTangentTCB))
        PutTangent(index, eRight, info, forceDerivative);
}

// A constant segment has the slope 0, so its tangents end at the keys' own values.

float KFCurve::KeyGetRightBezierTangeant(int index) const
{
    int last = KeyGetCount() - 1;
    if (index >= last)
        return last < 0 ? 0 : KeyGetValue(last);
    return float(KeyGetValue(index) + KeyGetRightDerivative(index) * GetSegmentSeconds(index) / 3);
}

float KFCurve::KeyGetLeftBezierTangeant(int index) const
{
    if (index <= 0)
        return KeyGetCount() == 0 ? 0 : KeyGetValue(0);
    return float(KeyGetValue(index) - KeyGetLeftDerivative(index) * GetSegmentSeconds(index - 1) / 3);
}

void KFCurve::KeySetRightBezierTangeant(int index, float value)
{
    if (index < KeyGetCount() - 1)
        KeySetRightDerivative(index, float(3 * (value - KeyGetValue(index)) / GetSegmentSeconds(index)));
}

void KFCurve::KeySetLeftBezierTangeant(int index, float value)
{
    if (index > 0)
        KeySetLeftDerivative(index, float(3 * (KeyGetValue(index) - value) / GetSegmentSeconds(index - 1)));
}

// ---- All keys

void FixSlopes(KFCurve& curve, int index, unsigned tangentMode)
{
    const float left = curve.KeyGetLeftDerivative(index), right = curve.KeyGetRightDerivative(index);
    const bool hasNext = index + 1 < curve.KeyGetCount();
    const KFCurveTangeantInfo nextLeft =
        hasNext ? curve.KeyGetLeftDerivativeInfo(index + 1) : KFCurveTangeantInfo();
    curve.KeySetInterpolation(index, eInterpolationCubic);
    curve.KeySetTangeantMode(index, tangentMode);
    curve.KeySetLeftDerivative(index, left);
    curve.KeySetDataFloat(index, eDataRightSlope, right);
    if (hasNext)
        curve.KeySetDataFloat(index, eDataNextLeftSlope,
                              curve.KeyGet(index + 1).IsAuto() ? nextLeft.mAuto : nextLeft.mDerivative);
}

void KFCurve::KeyTangeantHide()
{
    KFCurveModification modification(*this);
    for (int i = KeyGetCount() - 1; i >= 0; --i) {
        if (KeyGetTangeantVisibility(i))
            KeySetTangeantVisibility(i, 0);
    }
}

/// Changes the tangents of the keys that the test picks. All slopes are put back in the form that they now
/// take.
template <class Test, class Change>
void KFCurve::ChangeTangents(bool selectedOnly, Test test, Change change)
{
    struct KSlopes
    {
        float mLeft, mRight;
        bool mChanged;
    };
    int count = KeyGetCount();
    std::vector<KSlopes> slopes(count);
    for (int i = 0; i < count; ++i)
        slopes[i] = {KeyGetLeftDerivative(i), KeyGetRightDerivative(i),
                     test(mKeys[i]) && (!selectedOnly || KeyGetSelected(i))};

    KFCurveModification modification(*this);
    for (int i = 0; i < count; ++i) {
        if (!slopes[i].mChanged)
            continue;
        KeySetDataFloat(i, eDataRightSlope, 0);
        KeySetDataFloat(i, eDataNextLeftSlope, 0);
        change(i);
        KeySetTangeantVisibility(i, 0);
        if (i + 1 < count)
            KeySetTangeantVisibility(i + 1, 0);
    }
    for (int i = 0; i < count; ++i) {
        if (slopes[i].mChanged && i + 1 < count && mKeys[i].IsCubic())
            PutWord(i, eRight, slopes[i].mRight, false);
        if (i > 0 && (slopes[i].mChanged || slopes[i - 1].mChanged))
            PutWord(i, eLeft, slopes[i].mLeft, false);
    }
}

void KFCurve::KeyTangeantSetInterpolation(bool selectedOnly, unsigned interpolation)
{
    auto change = [&](int index) {
        const bool wasConstant = KeyGetInterpolation(index) == eInterpolationConstant;
        KeySetInterpolation(index, interpolation);
        // One bit stands for automatic tangents, and in constant keys for the next key's value.
        if (interpolation == eInterpolationConstant)
            KeySetConstantMode(index, 0);
        else if (wasConstant)
            KeySetConstantMode(index,
                               KeyGetTangeantMode(index) & (eTangentUser | eTangentTCB) ? 0u : eTangentAuto);
    };
    ChangeTangents(
        selectedOnly, [&](const KFCurveKey& key) { return key.GetInterpolation() != interpolation; }, change);
}

void KFCurve::KeyTangeantSetMode(bool selectedOnly, unsigned mode)
{
    // Constant keys have no tangents: there, the bits tell whose value they hold.
    ChangeTangents(
        selectedOnly,
        [&](const KFCurveKey& key) {
            return key.GetTangeantMode() != mode && key.GetInterpolation() != eInterpolationConstant;
        },
        [&](int index) { KeySetTangeantMode(index, mode); });
}

} // namespace nyxsdk_cm_infra
