#pragma once

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_tangents.h"

#include <cmath>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Slopes of automatic tangents that lie far from those of the segments around the key, as a slope of 0 at an
/// end of the curve does. Their parameters don't follow when values or times are scaled.
class KFarSlopes
{
public:
    static constexpr double kFar = 500;

    /// Whether a side has an automatic parameter.
    static bool IsAuto(const KFCurve& curve, int key, bool isLeft)
    {
        const auto isCubic = [&](int other) {
            return other >= 0 && curve.KeyGetInterpolation(other) == eInterpolationCubic;
        };
        // Where the key itself begins no cubic segment, the key before it tells.
        const int holder = isLeft && !isCubic(key) ? key - 1 : key;
        return isCubic(holder) && (curve.KeyGetTangeantMode(holder) & eTangentAuto) &&
               (!isLeft || isCubic(key - 1)) && (isLeft || key + 1 < curve.KeyGetCount());
    }
    static bool IsFar(const KFCurve& curve, int key, bool isLeft)
    {
        return IsAuto(curve, key, isLeft) &&
               std::abs(isLeft ? curve.KeyGetLeftAuto(key) : curve.KeyGetRightAuto(key)) > kFar;
    }

    template <class Test>
    KFarSlopes(const KFCurve& curve, Test isScaled)
    {
        for (int key = 0; key < curve.KeyGetCount(); ++key) {
            if (!isScaled(key))
                continue;
            if (const double left = IsAuto(curve, key, true) ? curve.KeyGetLeftAuto(key) : 0;
                std::abs(left) > kFar) {
                KFCURVE_ComputeLeftBezierFromAutoForKey(mSides.emplace_back(KSide{key, true}).slope, left,
                                                        &curve, key);
            }
            if (const double right = IsAuto(curve, key, false) ? curve.KeyGetRightAuto(key) : 0;
                std::abs(right) > kFar) {
                KFCURVE_ComputeRightBezierFromAutoForKey(mSides.emplace_back(KSide{key, false}).slope, right,
                                                         &curve, key);
            }
        }
    }

    /// Once all values and times are scaled.
    void PutBack(KFCurve& curve, double factor) const
    {
        for (const auto& [key, isLeft, slope] : mSides) {
            double parameter, scaled = slope * factor;
            if (isLeft) {
                KFCURVE_ComputeLeftAutoFromBezierForKey(parameter, scaled, &curve, key);
                curve.KeySetLeftAuto(key, float(parameter));
            } else {
                KFCURVE_ComputeRightAutoFromBezierForKey(parameter, scaled, &curve, key);
                curve.KeySetRightAuto(key, float(parameter));
            }
        }
    }

private:
    struct KSide
    {
        int key;
        bool isLeft;
        double slope = 0;
    };

    std::vector<KSide> mSides;
};

} // namespace nyxsdk_cm_infra
