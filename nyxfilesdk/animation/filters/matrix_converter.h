#pragma once

#include "nyxfilesdk/animation/filters/curve_filter.h"
#include "nyxfilesdk/math/kge.h"

namespace nyxsdk_cm_infra
{

/// Samples the nine curves of a transform in one setup, and gives them the values that make the same matrix
/// in another one. A setup is an order of rotation and fixed matrices around T, R and S:
///
///     M0 * M1 * T * M2 * C * M11 * M3 * R * M4 * M11^-1 * M12 * M5 * S * M6 * M12^-1 * M7
///
/// C is the translation of M3 * R * M4 * M8, where M9 and M10 stand in for an M3 and M4 that are not set.
class NYXSDK_API KFCurveFilterMatrixConverter : public KFCurveFilter
{
public:
    enum EError : int { eInvalidApply = 2, eMissingCurve };

    /// M0 to M12. Other ids are ignored.
    enum EMatrixID : int {
        eFirst,
        eBeforeTranslation,
        eAfterTranslation,
        eBeforeRotation,
        eAfterRotation,
        eBeforeScaling,
        eAfterScaling,
        eLast,
        eScalingOffset,
        eOffsetBeforeRotation,
        eOffsetAfterRotation,
        eRotationPivot,
        eScalingPivot,
        eMatrixCount,
    };

    /// The matrices of a setup. One whose flag is set counts as the identity, whatever it holds.
    struct NYXSDK_API Cell
    {
        Cell() { Reset(); }
        /// Sets the flags alone.
        void Reset();
        void InverseMatrices();

        KgeAMatrix mMatrices[eMatrixCount];
        bool mIsIdentity[eMatrixCount];
        bool mIsAllIdentity;
    };

    KFCurveFilterMatrixConverter();
    bool Apply(KFCurve& curve) override;
    /// X, Y and Z of T, R and S. This form takes the destination's matrices for the inverses of its setup,
    /// and neither unrolls nor reduces.
    bool Apply(KFCurve** curves, int count) override;
    /// Where the setups are equal the result is false, and the keys are only unrolled and reduced.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    /// The period, the orders and the force to apply stay.
    void Reset() override;

    void GetSourceMatrix(EMatrixID id, KgeAMatrix& matrix) const;
    void SetSourceMatrix(EMatrixID id, const KgeAMatrix& matrix);
    void GetDestMatrix(EMatrixID id, KgeAMatrix& matrix) const;
    void SetDestMatrix(EMatrixID id, const KgeAMatrix& matrix);
    // Codes of KQZRotationOrder.
    void SetSrcRotateOrder(int code) { mSourceOrder = code; }
    void SetDestRotateOrder(int code) { mDestOrder = code; }

    /// Curves with keys need one above 0.
    KTime GetResamplingPeriod() const { return mPeriod; }
    void SetResamplingPeriod(const KTime& period) { mPeriod = period; }
    bool GetResamplingOnFrameRateMultiple() const { return mOnFrameRateMultiple; }
    void SetResamplingOnFrameRateMultiple(bool on) { mOnFrameRateMultiple = on; }
    bool GetApplyUnroll() const { return mApplyUnroll; }
    void SetApplyUnroll(bool apply) { mApplyUnroll = apply; }
    bool GetApplyConstantKeyReducer() const { return mApplyReducer; }
    void SetApplyConstantKeyReducer(bool apply) { mApplyReducer = apply; }
    bool GetGenerateLastKeyExactlyAtEndTime() const { return mLastKeyAtEnd; }
    void SetGenerateLastKeyExactlyAtEndTime(bool on) { mLastKeyAtEnd = on; }
    /// A conversion with pivots or a scaling offset switches it on.
    bool GetResampleTranslation() const { return mResampleTranslation; }
    void SetResampleTranslation(bool on) { mResampleTranslation = on; }
    /// Whether equal setups are converted too.
    bool GetForceApply() const { return mForceApply; }
    void SetForceApply(bool force) { mForceApply = force; }

private:
    bool MatricesEquivalence() const;
    bool DoConvert(KFCurve** curves, const Cell& dest, bool isContinuous);
    void UnrollAndResample(KFCurveNode& rotation) const;
    KFCurveFilterResample MakeResample() const;

    Cell mSource;
    Cell mDest;
    KTime mPeriod;
    bool mOnFrameRateMultiple;
    bool mApplyUnroll;
    bool mApplyReducer;
    int mSourceOrder = 0;
    int mDestOrder = 0;
    bool mLastKeyAtEnd;
    bool mResampleTranslation;
    bool mForceApply = false;
};

} // namespace nyxsdk_cm_infra
