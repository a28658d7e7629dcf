#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/time/time_value.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// The bit fields of a key's flag word.
enum KFCurveKeyFlags : uint32_t {
    // How the curve runs from this key to the next
    eInterpolationMask = 0x0000000E,
    eInterpolationConstant = 0x00000002,
    eInterpolationLinear = 0x00000004,
    eInterpolationCubic = 0x00000008,

    // Constant keys: the segment holds the next key's value, not this one's. The bit is also eTangentAuto.
    eConstantNext = 0x00000100,

    // Cubic keys: what the data words hold. The broken modes let both sides of a key differ.
    eTangentModeMask = 0x00000F00,
    eTangentModeMaskWithClamp = 0x00001F00,
    eTangentAuto = 0x00000100,
    eTangentTCB = 0x00000200,
    eTangentUser = 0x00000400,
    eTangentBreak = 0x00000800,
    eTangentAutoBreak = eTangentAuto | eTangentBreak,
    eTangentUserBreak = eTangentUser | eTangentBreak,
    eTangentClamp = 0x00001000, // automatic tangents lie flat between keys of one value

    eSelected = 0x00010000,
    eMarkedForManipulation = 0x00080000,
    eTangentVisibilityMask = 0x00300000,

    eWeightedMask = 0x03000000,
    eWeightedRight = 0x01000000,
    eWeightedNextLeft = 0x02000000,
    eVelocityMask = 0x30000000,
    eVelocityRight = 0x10000000,
    eVelocityNextLeft = 0x20000000,
};

/// The numbers of a key's tangents. "Next left" is the left side of the key that follows.
enum EKFCurveDataIndex : int {
    eDataRightSlope = 0, // TCB: tension
    eDataTCBTension = 0,
    eDataNextLeftSlope = 1, // TCB: continuity
    eDataTCBContinuity = 1,
    eDataRightWeight = 2, // TCB: the bias, as a whole word
    eDataTCBBias = 2,
    eDataNextLeftWeight = 3,
    eDataRightVelocity = 4,
    eDataNextLeftVelocity = 5,
};

/// One key of a function curve: a plain record. It describes the segment that begins at the key, so its own
/// left tangent stands in the record before it.
class NYXSDK_API KFCurveKey
{
public:
    static constexpr float kDefaultWeight = 1.0f / 3.0f;
    static constexpr float kMinWeight = 0.00010001f;
    static constexpr float kMaxWeight = 0.99f;

    /// For a key that is given none: automatic tangents, and a constant key holds its own value.
    static constexpr uint32_t GetUsualMode(uint32_t interpolation)
    {
        return interpolation & eInterpolationConstant ? 0 : uint32_t(eTangentAuto);
    }

    /// Clears value, time and flags alone.
    void Init() { mValue = 0, mTime = 0, mFlags = 0; }
    void Set(const KFCurveKey& key) { *this = key; }
    void Set(KTime time, float value, uint32_t interpolation = eInterpolationCubic)
    {
        Set(time, value, interpolation, GetUsualMode(interpolation));
    }
    void Set(KTime time, float value, uint32_t interpolation, uint32_t tangentMode, float data0 = 0,
             float data1 = 0, uint32_t weightMode = 0, float weight0 = kDefaultWeight,
             float weight1 = kDefaultWeight, float velocity0 = 0, float velocity1 = 0);
    void SetTCB(KTime time, float value, float tension = 0, float continuity = 0, float bias = 0);

    float GetValue() const { return mValue; }
    void SetValue(float value) { mValue = value; }
    void IncValue(float value) { mValue += value; }
    void MultValue(float factor) { mValue *= factor; }
    KTime GetTime() const { return mTime; }
    void SetTime(KTime time) { mTime = time; }
    void IncTime(KTime time) { mTime += time; }

    uint32_t GetInterpolation() const { return mFlags & eInterpolationMask; }
    /// A key that becomes cubic loses its weights and velocities, and has automatic tangents if it had none.
    /// Else the tangent mode stays, so an automatic key that becomes constant holds the next key's value
    /// until SetConstantMode(0).
    void SetInterpolation(uint32_t interpolation);
    uint32_t GetConstantMode() const { return mFlags & eConstantNext; }
    void SetConstantMode(uint32_t mode) { Replace(eConstantNext, mode); }
    uint32_t GetTangeantMode(bool includeOverrides = false) const
    {
        return mFlags & (includeOverrides ? eTangentModeMaskWithClamp : eTangentModeMask);
    }
    /// A TCB key that gets another mode starts with default weights: its bias stood in their place.
    void SetTangeantMode(uint32_t mode);
    uint32_t GetTangeantWeightMode() const { return mFlags & eWeightedMask; }
    void SetTangeantWeightMode(uint32_t mode, uint32_t mask = eWeightedMask)
    {
        Replace(mask & eWeightedMask, mode);
    }
    uint32_t GetTangeantVelocityMode() const { return mFlags & eVelocityMask; }
    void SetTangeantVelocityMode(uint32_t mode, uint32_t mask = eVelocityMask)
    {
        Replace(mask & eVelocityMask, mode);
    }
    uint32_t GetTangeantVisibility() const { return mFlags & eTangentVisibilityMask; }
    void SetTangeantVisibility(uint32_t visibility) { Replace(eTangentVisibilityMask, visibility); }
    bool GetBreak() const { return mFlags & eTangentBreak; }
    void SetBreak(bool broken) { Switch(eTangentBreak, broken); }
    bool GetSelected() const { return mFlags & eSelected; }
    void SetSelected(bool selected);
    bool GetMarkedForManipulation() const { return mFlags & eMarkedForManipulation; }
    void SetMarkedForManipulation(bool mark) { Switch(eMarkedForManipulation, mark); }

    bool IsCubic() const { return mFlags & eInterpolationCubic; }
    bool IsTCB() const { return IsCubic() && GetTangeantMode() == eTangentTCB; }
    /// Cubic with automatic tangents, broken or not.
    bool IsAuto() const { return IsCubic() && (mFlags & 0x700) == eTangentAuto; }
    /// Cubic with tangents set by the user, broken or not.
    bool IsUser() const { return IsCubic() && (mFlags & 0x700) == eTangentUser; }

    /// A whole data word, of the four, as it is.
    float GetDataFloat(EKFCurveDataIndex index) const { return mData[index]; }
    void SetDataFloat(EKFCurveDataIndex index, float value) { mData[index] = value; }
    const float* GetDataPtr() const { return mData; }
    /// Weights are kept within their limits; weights and velocities have four digits.
    float GetDataDouble(EKFCurveDataIndex index) const;
    void SetDataDouble(EKFCurveDataIndex index, float value);
    /// Sets a weight. For a small one the slope makes up for the digits that the weight loses.
    void SetTangentWeightAndAdjustTangent(EKFCurveDataIndex index, float weight);
    /// Scales the slopes set by the user; other keys stay as they are.
    void MultTangeant(float factor);

private:
    void Replace(uint32_t mask, uint32_t bits) { mFlags = (mFlags & ~mask) | (bits & mask); }
    void Switch(uint32_t bits, bool on) { mFlags = on ? mFlags | bits : mFlags & ~bits; }
    void ResetWeights();
    void SetHalf(EKFCurveDataIndex index, uint16_t value);

    float mValue = 0;
    uint32_t mFlags = 0; // beside the value: in any other order a key takes 40 bytes in place of 32
    KTime mTime;
    float mData[4] = {};
};

/// The sum, held back at the infinite times.
inline KTime AddTimes(KTime a, KTime b)
{
    int64_t sum;
    if (!__builtin_add_overflow(a.Get(), b.Get(), &sum))
        return sum;
    return b > 0 ? KTIME_PLUS_INFINITY : KTIME_MINUS_INFINITY;
}

/// The seconds from a time to a later one; both may be infinite.
constexpr double GetSecondsBetween(KTime from, KTime to)
{
    return double(uint64_t(to.Get()) - uint64_t(from.Get())) / double(KTime::kTicksPerSecond);
}

/// One side of a key's tangent as a whole, to carry it from key to key.
struct KFCurveTangeantInfo
{
    float mDerivative = 0;
    float mWeight = KFCurveKey::kDefaultWeight;
    bool mWeighted = false;
    float mVelocity = 0;
    bool mHasVelocity = false;
    float mAuto = 0; // the automatic parameter, in percent
};

} // namespace nyxsdk_cm_infra
