/*
 * Packs a key's tangent numbers into four data words and keeps them in step with its flag word.
 * The flags decide what the words mean: slopes or automatic parameters in the first two, then
 * weights and velocities as 16-bit halves, or a TCB key's bias in the word of the two weights. A
 * change of interpolation or tangent mode therefore resets numbers that would be misread, and
 * setters put the flags first and the numbers after them.
 */
#include "nyxfilesdk/animation/curves/curve_key.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

namespace nyxsdk_cm_infra
{

static_assert(std::is_trivially_copyable_v<KFCurveKey>, "curves move keys as bytes");

namespace
{

constexpr float kFixedPoint = 9999.0f;
constexpr uint32_t kDefaultWeights = 0x0D050D05; // 3333 twice

/// Cuts the number to its fixed-point form. What was read from that form finds the way back to it, though the
/// quotient may have been rounded down: else weights would shrink whenever keys are edited or saved.
uint16_t ToFixed(float value)
{
    // For 0.5 this is about 4999.5, cut to 4999. Not a number fails both comparisons and gives 0,
    // since its conversion to an integer is undefined.
    double scaled = double(value) * kFixedPoint * (1 + 1e-7);
    return scaled > -0x1p31 && scaled < 0x1p31 ? uint16_t(int32_t(scaled)) : 0;
}

/// Not a number becomes the lower limit.
float LimitWeight(float weight)
{
    return weight > KFCurveKey::kMinWeight ? std::min(weight, KFCurveKey::kMaxWeight)
                                           : KFCurveKey::kMinWeight;
}

} // namespace

void KFCurveKey::Set(KTime time, float value, uint32_t interpolation, uint32_t tangentMode, float data0,
                     float data1, uint32_t weightMode, float weight0, float weight1, float velocity0,
                     float velocity1)
{
    mTime = time;
    mValue = value;
    // Has to come before the tangent mode and the data: on a key that becomes cubic it resets
    // weights and velocities and may switch automatic tangents on.
    SetInterpolation(interpolation);
    Replace(eTangentModeMaskWithClamp | eTangentVisibilityMask, tangentMode & eTangentModeMaskWithClamp);
    Replace(eWeightedMask, weightMode);
    mData[0] = data0;
    mData[1] = data1;
    SetDataDouble(eDataRightWeight, weight0);
    SetDataDouble(eDataNextLeftWeight, weight1);
    SetDataDouble(eDataRightVelocity, velocity0);
    SetDataDouble(eDataNextLeftVelocity, velocity1);
}

void KFCurveKey::SetTCB(KTime time, float value, float tension, float continuity, float bias)
{
    mTime = time;
    mValue = value;
    SetInterpolation(eInterpolationCubic);
    Replace(eTangentModeMaskWithClamp | eTangentVisibilityMask, eTangentTCB);
    mData[eDataTCBTension] = tension;
    mData[eDataTCBContinuity] = continuity;
    mData[eDataTCBBias] = bias;
}

void KFCurveKey::SetInterpolation(uint32_t interpolation)
{
    if (!IsCubic() && (interpolation & eInterpolationCubic)) {
        ResetWeights();
        Replace(eVelocityMask, 0);
        mData[3] = 0;
        if (!(mFlags & (eTangentAuto | eTangentTCB | eTangentUser))) // as in a constant key of its own value
            mFlags |= eTangentAuto;
    }
    Replace(eInterpolationMask, interpolation);
}

void KFCurveKey::SetTangeantMode(uint32_t mode)
{
    // Tested before the mode is replaced, because IsTCB reads the old mode.
    if (IsTCB() && (mode & eTangentModeMask) != eTangentTCB)
        ResetWeights();
    Replace(eTangentModeMaskWithClamp, mode);
}

void KFCurveKey::SetSelected(bool selected)
{
    mFlags &= selected ? ~0x60000u : ~0x70000u;
    if (selected)
        mFlags |= eSelected;
}

float KFCurveKey::GetDataDouble(EKFCurveDataIndex index) const
{
    if (index < eDataRightWeight)
        return mData[index];
    uint16_t halves[4];
    std::memcpy(halves, mData + 2, sizeof halves);
    // Index 3 means the second half of word 2 here, but the whole of word 3 in GetDataFloat.
    return halves[index - eDataRightWeight] / kFixedPoint;
}

void KFCurveKey::SetDataDouble(EKFCurveDataIndex index, float value)
{
    if (index < eDataRightWeight)
        mData[index] = value;
    else
        SetHalf(index, ToFixed(index < eDataRightVelocity ? LimitWeight(value) : value));
}

void KFCurveKey::SetTangentWeightAndAdjustTangent(EKFCurveDataIndex index, float weight)
{
    if (index != eDataRightWeight && index != eDataNextLeftWeight)
        return;
    weight = std::min(weight, kMaxWeight);
    // At least 1, since the slope is divided by it below. A weight of 0.00015 scales to about 1.5
    // and is stored as 1, so the slope is multiplied by about 1.5 and slope times weight stays the
    // same.
    uint16_t stored = std::max<uint16_t>(weight > 0 ? ToFixed(weight) : 0, 1);
    if (weight < 0.010001f) {
        float& slope = mData[index - eDataRightWeight];
        slope = float(double(slope) * weight * kFixedPoint / stored);
    }
    SetHalf(index, stored);
}

void KFCurveKey::MultTangeant(float factor)
{
    // Automatic keys keep parameters in these two words and TCB keys tension and continuity, which
    // must not scale with the values.
    if (!IsUser())
        return;
    mData[0] *= factor;
    mData[1] *= factor;
}

void KFCurveKey::ResetWeights()
{
    Replace(eWeightedMask, 0);
    std::memcpy(mData + 2, &kDefaultWeights, sizeof kDefaultWeights);
}

void KFCurveKey::SetHalf(EKFCurveDataIndex index, uint16_t value)
{
    std::memcpy(reinterpret_cast<char*>(mData + 2) + (index - eDataRightWeight) * sizeof value, &value,
                sizeof value);
}

} // namespace nyxsdk_cm_infra
