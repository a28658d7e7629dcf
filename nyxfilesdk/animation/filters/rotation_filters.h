#pragma once

#include "nyxfilesdk/animation/filters/curve_filter.h"

// Filters for the three curves of a rotation, as an array or below a node of the layer type eLayerEuler. Keys
// behind the span turn with those before them, so that no jump appears where it ends.

namespace nyxsdk_cm_infra
{

/// Adds keys along the shortest way wherever the angles change by more than a few degrees from key to key.
/// The curves of an array have the order XYZ.
class NYXSDK_API KFCurveFilterGimbleKiller : public KFCurveFilter
{
public:
    enum EError : int { eNotThreeCurves = 2, eNotRotationNode };

    KFCurveFilterGimbleKiller();
    bool Apply(KFCurve&) override { return Fail(eNotThreeCurves); }
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override { KFCurveFilter::Reset(), mApplyKeySync = true; }

    /// Without it, curves whose keys lie at different times are refused.
    bool GetApplyKeySyncFilter() const { return mApplyKeySync; }
    void SetApplyKeySyncFilter(bool apply) { mApplyKeySync = apply; }

private:
    bool Filter(KFCurve** curves, int orderCode);

    bool mApplyKeySync;
};

/// Gives each key the angles of its rotation that are closest to those of the key before.
class NYXSDK_API KFCurveFilterUnroll : public KFCurveFilter
{
public:
    enum EError : int { eNotRotationNode = 2, eUnexpected };

    KFCurveFilterUnroll();
    bool Apply(KFCurve& curve) override;
    bool Apply(KFCurve** curves, int count) override;
    /// Takes over the node's order.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    /// Reads the settings of the process anew.
    void Reset() override;

    double GetQualityTolerance() const { return mQualityTolerance; }
    void SetQualityTolerance(double tolerance) { mQualityTolerance = tolerance; }
    /// Whether a key whose angles move far for little rotation is passed over as a reference for the next.
    bool GetTestForPath() const { return mTestForPath; }
    void SetTestForPath(bool test) { mTestForPath = test; }
    /// A code of KQZRotationOrder.
    void SetRotationOrder(int code) { mRotationOrder = code; }

private:
    double mQualityTolerance;
    bool mTestForPath;
    int mRotationOrder;
};

} // namespace nyxsdk_cm_infra
