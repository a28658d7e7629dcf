#pragma once

#include "nyxfilesdk/animation/curves/sample_times.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <array>
#include <functional>

namespace nyxsdk_cm_infra
{

/// The values of a local transform, in the order of its nine curves.
struct KTransformValues
{
    double& operator[](int curve)
    {
        return curve < 3 ? mT[curve] : curve < 6 ? mR[curve - 3] : mS[curve - 6];
    }

    KgeTVector mT;
    KgeRVector mR;
    KgeSVector mS;
};

/// Gives the nine curves of a transform new keys, each of the kind of the segment that it replaces.
struct KTransformSampler
{
    /// From the first key to the last; false without keys.
    bool GetKeySpan(KTime& start, KTime& stop) const;
    // Both work on the curves that are chosen.
    /// The function gives the new values for a time. Further times, in rising order, get a key too, and take
    /// the places of samples close to them. False, with nothing changed, without room for the keys.
    bool Sample(const KSampleTimes& times, const std::function<KTransformValues(KTime)>& getValues,
                std::span<const KTime> furtherTimes = {}) const;
    void SetDefaults(KTransformValues values) const;

    std::array<KFCurve*, 9> mCurves = {};
    std::array<bool, 3> mIsChosen = {true, true, true}; // T, R and S
    KQZRotationOrder mOrder;                            // of the new angles
    bool mIsContinuous = true;                          // they take the form closest to those before
};

} // namespace nyxsdk_cm_infra
