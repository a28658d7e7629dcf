#include "nyxfilesdk/animation/curves/curve_tangents.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr double kTolerance = 1e-5;
constexpr double kTCBTolerance = 1e-10;

// Both sides of a key follow one rule between the slope of their own segment and that of the other one.
// Beyond 500 percent a square term is added, which grows away from the other slope. Sides differ in which way
// it grows between equal slopes.

double SlopeFromAuto(double parameter, double own, double other, bool rises)
{
    if (std::abs(parameter - 100) < kTolerance)
        return own;
    if (std::abs(parameter + 100) < kTolerance)
        return other;
    double slope = ((100 + parameter) * own + (100 - parameter) * other) / 200;
    double beyond = parameter > 500    ? (parameter - 500) / 500
                    : parameter < -500 ? (parameter + 500) / 500
                                       : 0;
    return slope + (rises ? 1000 : -1000) * beyond * std::abs(beyond);
}

double AutoFromSlope(double& slope, double own, double other, bool rises)
{
    auto snap = [](double value) { return std::abs(value) < kTolerance ? 0 : value; };
    slope = snap(slope);
    double atPlus500 = snap(3 * own - 2 * other);
    double atMinus500 = snap(3 * other - 2 * own);

    // How far the slope lies beyond the range, on the side where the parameter is positive or negative
    double above = rises ? slope - atPlus500 : atPlus500 - slope;
    double below = rises ? atMinus500 - slope : slope - atMinus500;
    if (above <= 0 && below <= 0)
        return std::abs(own - other) < kTolerance ? 0 : (200 * slope - 100 * (own + other)) / (own - other);

    // The positive root of 1000 x^2 + linear x = distance, with x counted in 500 percent
    double distance = above > 0 ? above : below;
    double linear = 2.5 * std::abs(own - other);
    double x = 2 * distance / (linear + std::sqrt(linear * linear + 4000 * distance));
    return above > 0 ? 500 + 500 * x : -500 - 500 * x;
}

/// Whether a segment begins at the key that tangents can follow. The way along a jump is steep without end,
/// so its sides are like ends of the curve.
bool BeginsWay(const KFCurve& curve, int keyIndex)
{
    return keyIndex >= 0 && keyIndex + 1 < curve.KeyGetCount() &&
           !IsJump(curve.KeyGetTime(keyIndex), curve.KeyGetTime(keyIndex + 1));
}

/// In single precision. Where keys stand in a line, the last digit of their slopes decides which way the
/// square term grows: stored parameters mean what they did only as long as it is rounded alike.
float GetRoundedSegmentSlope(const KFCurve& curve, int keyIndex)
{
    float seconds = float(GetSecondsBetween(curve.KeyGetTime(keyIndex), curve.KeyGetTime(keyIndex + 1)));
    return (curve.KeyGetValue(keyIndex + 1) - curve.KeyGetValue(keyIndex)) / seconds;
}

/// Calls a conversion with the slopes around a key.
template <class Conversion, class Value>
void ConvertForKey(Conversion conversion, double& result, Value&& value, const KFCurve* curve, int keyIndex)
{
    result = 0;
    if (curve->KeyGetCount() == 0)
        return;
    double toLeft, toRight;
    KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, curve, keyIndex);
    conversion(result, value, toLeft, toRight);
}

} // namespace

void KFCURVE_ComputeLeftBezierFromAuto(double& left, double leftAuto, double toLeft, double toRight)
{
    left = SlopeFromAuto(leftAuto, toLeft, toRight, toLeft > toRight);
}

void KFCURVE_ComputeRightBezierFromAuto(double& right, double rightAuto, double toLeft, double toRight)
{
    right = SlopeFromAuto(rightAuto, toRight, toLeft, toRight >= toLeft);
}

void KFCURVE_ComputeLeftAutoFromBezier(double& leftAuto, double& left, double toLeft, double toRight)
{
    leftAuto = AutoFromSlope(left, toLeft, toRight, toLeft > toRight);
}

void KFCURVE_ComputeRightAutoFromBezier(double& rightAuto, double& right, double toLeft, double toRight)
{
    rightAuto = AutoFromSlope(right, toRight, toLeft, toRight >= toLeft);
}

void KFCURVE_ComputeBezierFromAuto(double& left, double& right, double leftAuto, double rightAuto,
                                   double toLeft, double toRight)
{
    KFCURVE_ComputeLeftBezierFromAuto(left, leftAuto, toLeft, toRight);
    KFCURVE_ComputeRightBezierFromAuto(right, rightAuto, toLeft, toRight);
}

void KFCURVE_ComputeAutoFromBezier(double& leftAuto, double& rightAuto, double& left, double& right,
                                   double toLeft, double toRight)
{
    KFCURVE_ComputeLeftAutoFromBezier(leftAuto, left, toLeft, toRight);
    KFCURVE_ComputeRightAutoFromBezier(rightAuto, right, toLeft, toRight);
}

bool IsJump(KTime before, KTime after) { return after <= AddTimes(before, KTime::kTicksPerSecond / 500'000); }

double GetSegmentSlope(const KFCurve& curve, int keyIndex)
{
    const KTime start = curve.KeyGetTime(keyIndex), stop = curve.KeyGetTime(keyIndex + 1);
    return IsJump(start, stop) ? 0
                               : (double(curve.KeyGetValue(keyIndex + 1)) - curve.KeyGetValue(keyIndex)) /
                                     GetSecondsBetween(start, stop);
}

double GetTCBSlope(const KFCurve& curve, int keyIndex, double tension, double continuity, double bias)
{
    const bool hasLeft = BeginsWay(curve, keyIndex - 1), hasRight = BeginsWay(curve, keyIndex);
    double toLeft = hasLeft ? GetSegmentSlope(curve, keyIndex - 1) : 0;
    double toRight = hasRight ? GetSegmentSlope(curve, keyIndex) : 0;
    return (hasLeft && hasRight ? 0.5 : 1) * (1 - tension) *
           ((1 + bias) * (1 + continuity) * toLeft + (1 - bias) * (1 - continuity) * toRight);
}

float GetLeftTCBSlope(const KFCurve& curve, int keyIndex, const KFCurveKey& key)
{
    return float(GetTCBSlope(curve, keyIndex, key.GetDataFloat(eDataTCBTension),
                             -key.GetDataFloat(eDataTCBContinuity), key.GetDataFloat(eDataTCBBias)));
}

void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve, int keyIndex)
{
    const bool hasLeft = BeginsWay(*curve, keyIndex - 1), hasRight = BeginsWay(*curve, keyIndex);
    toRight = hasRight ? GetRoundedSegmentSlope(*curve, keyIndex) : 0;
    toLeft = hasLeft ? GetRoundedSegmentSlope(*curve, keyIndex - 1) : toRight;
    if (!hasRight)
        toRight = toLeft;
}

void KFCURVE_ComputeLeftBezierFromAutoForKey(double& left, double leftAuto, const KFCurve* curve,
                                             int keyIndex)
{
    ConvertForKey(KFCURVE_ComputeLeftBezierFromAuto, left, leftAuto, curve, keyIndex);
}

void KFCURVE_ComputeRightBezierFromAutoForKey(double& right, double rightAuto, const KFCurve* curve,
                                              int keyIndex)
{
    ConvertForKey(KFCURVE_ComputeRightBezierFromAuto, right, rightAuto, curve, keyIndex);
}

void KFCURVE_ComputeLeftAutoFromBezierForKey(double& leftAuto, double& left, const KFCurve* curve,
                                             int keyIndex)
{
    ConvertForKey(KFCURVE_ComputeLeftAutoFromBezier, leftAuto, left, curve, keyIndex);
}

void KFCURVE_ComputeRightAutoFromBezierForKey(double& rightAuto, double& right, const KFCurve* curve,
                                              int keyIndex)
{
    ConvertForKey(KFCURVE_ComputeRightAutoFromBezier, rightAuto, right, curve, keyIndex);
}

void KFCURVE_ComputeBezierFromAutoForKey(double& left, double& right, double leftAuto, double rightAuto,
                                         const KFCurve* curve, int keyIndex)
{
    KFCURVE_ComputeLeftBezierFromAutoForKey(left, leftAuto, curve, keyIndex);
    KFCURVE_ComputeRightBezierFromAutoForKey(right, rightAuto, curve, keyIndex);
}

void KFCURVE_ComputeAutoFromBezierForKey(double& leftAuto, double& rightAuto, double& left, double& right,
                                         const KFCurve* curve, int keyIndex)
{
    KFCURVE_ComputeLeftAutoFromBezierForKey(leftAuto, left, curve, keyIndex);
    KFCURVE_ComputeRightAutoFromBezierForKey(rightAuto, right, curve, keyIndex);
}

void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias, double left,
                                        double right, const KFCurve* curve, int keyIndex)
{
    // An end of the curve has but one tangent, which counts in full.
    double toLeft = 0, toRight = 0;
    if (BeginsWay(*curve, keyIndex - 1))
        toLeft = GetSegmentSlope(*curve, keyIndex - 1);
    else
        left = 0, right /= 2;
    if (BeginsWay(*curve, keyIndex))
        toRight = GetSegmentSlope(*curve, keyIndex);
    else
        right = 0, left /= 2;

    double sum = left + right;
    double span = toLeft - toRight;
    bool isLine = std::abs(span) < kTCBTolerance;
    if (isLine && (sum == 0 || toLeft == 0)) {
        tension = continuity = bias = 0;
        return;
    }
    // Bias has nothing to choose from on a line: tension sets the mean of both slopes, continuity their
    // ratio. Close to one it would have to be so large that the next edit of a value throws the curve far
    // off.
    bool isSmooth = left == right;
    if (isLine || (std::abs(span) < 1e-3 * std::abs(toLeft) && (isSmooth || sum != 0))) {
        tension = 1 - sum / (toLeft + (isSmooth ? toRight : toLeft));
        continuity = isSmooth ? 0 : (right - left) / sum;
        bias = isSmooth ? 0 : 1;
        return;
    }

    if (std::abs(1 - tension) < 0.01)
        tension = 0;
    bias = (sum / (1 - tension) - (toLeft + toRight)) / span;
    double effect = (toLeft + toRight) * bias + span; // of continuity on the right slope
    double missing = 2 * right / (1 - tension) - toLeft - toRight - span * bias;
    continuity = std::abs(missing) <= kTCBTolerance || effect == 0 ? 0 : missing / effect;
}

} // namespace nyxsdk_cm_infra
