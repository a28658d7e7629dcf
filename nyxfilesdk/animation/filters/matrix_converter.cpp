/*
 * Converts animated translation, rotation and scaling from one setup of pivots, offsets and
 * rotation order to another. Apply checks the curves and, for a node, whether there is anything to
 * convert. DoConvert then gathers each setup into fixed factors, builds the total matrix of the
 * source at the sample times, and splits it into the values that the destination setup needs. For
 * a node, unrolling, resampling and the constant key reducer can follow. Matrices, orders and
 * switches must be set before Apply, which reads them all from the filter.
 */
#include "nyxfilesdk/animation/filters/matrix_converter.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/filters/key_edits.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/filters/rotation_filters.h"
#include "nyxfilesdk/animation/filters/transform_sampling.h"

namespace nyxsdk_cm_infra
{

namespace
{

using Cell = KFCurveFilterMatrixConverter::Cell;
using enum KFCurveFilterMatrixConverter::EMatrixID;

constexpr const char* kErrors[] = {
    "No key", "Left unchanged",
    "Invalid Apply method.  Use KFCurveFilterMatrixConverter::Apply(KFCurveNode&, bool)",
    ("Missing at least a transform KFCurve.  pCurveNode must possess T(x, y, z), R(x, y, z), S(x, y, z) "
     "KFCurves")};
constexpr const char* kUnchanged = "MatrixConverter, No key were changed by filter.";
constexpr double kTolerance = 1e-6;

bool IsMatrixID(int id) { return id >= 0 && id < eMatrixCount; }

// Goes by the flag, not by the stored matrix: resetting a cell only sets flags and leaves the old
// matrices behind them.
KgeAMatrix Get(const Cell& cell, int id) { return cell.mIsIdentity[id] ? KgeAMatrix() : cell.mMatrices[id]; }

void Set(Cell& cell, int id, const KgeAMatrix& matrix)
{
    if (!IsMatrixID(id))
        return;
    cell.mMatrices[id] = matrix;
    cell.mIsIdentity[id] = KgeAMatrixCompare(matrix, KgeAMatrix(), kTolerance) == 0;
    // Only goes from true to false here. An identity set over another matrix leaves it false,
    // which costs a loop in InverseMatrices but changes no result.
    cell.mIsAllIdentity = cell.mIsAllIdentity && cell.mIsIdentity[id];
}

/// Whether the translation depends on the rotation or the scaling through a pivot or an offset.
bool HasPivots(const Cell& cell)
{
    return !cell.mIsIdentity[eScalingOffset] || !cell.mIsIdentity[eRotationPivot] ||
           !cell.mIsIdentity[eScalingPivot];
}

template <class... Matrices>
KgeAMatrix Multiply(KgeAMatrix product, const Matrices&... factors)
{
    (KgeAMatrixMult(product, product, factors), ...);
    return product;
}

KgeAMatrix Invert(const KgeAMatrix& matrix)
{
    KgeAMatrix inverse;
    KgeAMatrixGeneralInverse(inverse, matrix);
    return inverse;
}

/// A setup with its fixed factors gathered: outer * T * afterT * C * beforeR * R * between * S * inner.
class KSetup
{
public:
    KSetup(const Cell& cell, int orderCode) : mOrder(orderCode)
    {
        auto m = [&](int id) { return Get(cell, id); };
        // Takes the matrix of the first id, or that of the other one when the first is identity.
        auto either = [&](int id, int other) { return m(cell.mIsIdentity[id] ? other : id); };
        mOuter = Multiply(m(eFirst), m(eBeforeTranslation));
        mAfterT = m(eAfterTranslation);
        mBeforeR = Multiply(m(eRotationPivot), m(eBeforeRotation));
        mBetween =
            Multiply(m(eAfterRotation), Invert(m(eRotationPivot)), m(eScalingPivot), m(eBeforeScaling));
        mInner = Multiply(m(eAfterScaling), Invert(m(eScalingPivot)), m(eLast));
        mHasOffset = !cell.mIsIdentity[eScalingOffset];
        mOffsetBeforeR = either(eBeforeRotation, eOffsetBeforeRotation);
        mOffsetAfterR = Multiply(either(eAfterRotation, eOffsetAfterRotation), m(eScalingOffset));

        mOuterInverse = Invert(mOuter);
        // Computed once, as the extraction needs it for each sample. T and the offset are left
        // out: they are translations and don't touch the 3x3 part, from which rotation and scaling
        // are taken.
        mUpToRInverse = Invert(Multiply(mOuter, mAfterT, mBeforeR));
        mInnerInverse = Invert(mInner);
        mBetweenScaling = KgeSVector(mBetween);
        KgeMatrixDivideRows(mBetweenTurnInverse, mBetween, mBetweenScaling);
        KgeRMatrixInverse(mBetweenTurnInverse, mBetweenTurnInverse);
    }

    KgeAMatrix ComputeTotalMatrix(const KTransformValues& values) const
    {
        KgeRMatrix r;
        mOrder.V2M(r, values.mR);
        // The scaling offset turns with the rotation, but only the place it ends up at counts: the
        // rotation of this product is dropped.
        const KgeTVector offset =
            mHasOffset ? KgeTVector(Multiply(mOffsetBeforeR, r, mOffsetAfterR)) : KgeTVector();
        return Multiply(mOuter, KgeAMatrix(values.mT), mAfterT, KgeAMatrix(offset), mBeforeR, r, mBetween,
                        KgeAMatrix(values.mS), mInner);
    }

    /// Rotation and scaling follow from the 3x3 part; the translation is what these leave to be done.
    KTransformValues ExtractTransforms(const KgeAMatrix& total) const
    {
        KTransformValues values;
        const KgeAMatrix core = Multiply(mUpToRInverse, total, mInnerInverse); // R * between * S
        const KgeSVector scaling(core);
        // The scaling of the core also holds that of the factors between, which is divided out: 6
        // over 2 gives 3. A zero there can't be divided out and gives 1.
        for (int i = 0; i < 3; ++i)
            values.mS[i] = mBetweenScaling[i] != 0 ? scaling[i] / mBetweenScaling[i] : 1;
        KgeRMatrix r;
        KgeMatrixDivideRows(r, core, scaling);
        KgeRMatrixMult(r, r, mBetweenTurnInverse);
        mOrder.M2V(values.mR, r);

        KgeTVector rest;
        // The translation in values must still be zero here, so the difference is what T has to
        // add: a total of 10, with 4 from pivots and offset, leaves 6. The inverse then takes off
        // the outer factors. Rotation and scaling must be found first, since what pivots and
        // offset add depends on them.
        KgeVectorSub(rest, KgeTVector(total), KgeTVector(ComputeTotalMatrix(values)));
        KgeVectorMultMatrix(values.mT, rest, mOuterInverse);
        return values;
    }

private:
    KQZRotationOrder mOrder;
    KgeAMatrix mOuter, mAfterT, mBeforeR, mBetween, mInner;
    bool mHasOffset;
    KgeAMatrix mOffsetBeforeR, mOffsetAfterR;
    KgeAMatrix mOuterInverse, mUpToRInverse, mInnerInverse;
    KgeSVector mBetweenScaling;
    KgeRMatrix mBetweenTurnInverse;
};

} // namespace

void KFCurveFilterMatrixConverter::Cell::Reset()
{
    std::ranges::fill(mIsIdentity, true);
    mIsAllIdentity = true;
}

void KFCurveFilterMatrixConverter::Cell::InverseMatrices()
{
    for (int id = 0; id < eMatrixCount && !mIsAllIdentity; ++id) {
        if (!mIsIdentity[id])
            mMatrices[id] = Invert(mMatrices[id]);
    }
}

KFCurveFilterMatrixConverter::KFCurveFilterMatrixConverter()
    : KFCurveFilter("FCurve Matrix Converter", kErrors, int(std::size(kErrors)))
{
    Reset();
}

void KFCurveFilterMatrixConverter::Reset()
{
    KFCurveFilter::Reset();
    mSource.Reset();
    mDest.Reset();
    mOnFrameRateMultiple = mApplyUnroll = mApplyReducer = mLastKeyAtEnd = mResampleTranslation = true;
}

void KFCurveFilterMatrixConverter::GetSourceMatrix(EMatrixID id, KgeAMatrix& matrix) const
{
    if (IsMatrixID(id))
        matrix = mSource.mMatrices[id];
}

void KFCurveFilterMatrixConverter::SetSourceMatrix(EMatrixID id, const KgeAMatrix& matrix)
{
    Set(mSource, id, matrix);
}

void KFCurveFilterMatrixConverter::GetDestMatrix(EMatrixID id, KgeAMatrix& matrix) const
{
    if (IsMatrixID(id))
        matrix = mDest.mMatrices[id];
}

void KFCurveFilterMatrixConverter::SetDestMatrix(EMatrixID id, const KgeAMatrix& matrix)
{
    Set(mDest, id, matrix);
}

bool KFCurveFilterMatrixConverter::Apply(KFCurve&)
{
    return Fail(eInvalidApply, "MatrixConverter, invalid apply method.");
}

bool KFCurveFilterMatrixConverter::Apply(KFCurve** curves, int count)
{
    if (count != 9)
        return Fail(eMissingCurve, "Matrix Converter, You need 9 curves.");
    // The copy is inverted, so mDest stays as set for later calls. Unlike the node version, this
    // one converts without comparing the setups, and neither unrolls nor reduces.
    Cell dest = mDest;
    dest.InverseMatrices();
    return DoConvert(curves, dest, false);
}

bool KFCurveFilterMatrixConverter::Apply(KFCurveNode& node, bool)
{
    const bool converts = mForceApply || mSourceOrder != mDestOrder || !MatricesEquivalence();
    KFCurveNode* rotation = node.FindRecursive("R");
    KFCurve* curves[9];
    if (!converts) {
        // Sets the error but goes on: unrolling and reducing still run, so the curves may change
        // although the result is false.
        Fail(eLeftUnchanged, kUnchanged);
    } else if (!node.GetTransformCurves(curves, curves + 3, curves + 6)) {
        return Fail(eMissingCurve, "MatrixConverter, Missing curve.");
    } else {
        // The curves alone don't tell the shortest way.
        if (rotation && rotation->GetUseQuaternion())
            MakeResample().Apply(*rotation);
        if (!DoConvert(curves, mDest, mApplyUnroll))
            return false;
    }

    if (rotation && mApplyUnroll)
        UnrollAndResample(*rotation);
    // A new reducer with its default thresholds, so options set on another one have no effect
    // here.
    if (mApplyReducer)
        KFCurveFilterConstantKeyReducer().Apply(node);
    node.CandidateClear(0, true);
    return converts;
}

bool KFCurveFilterMatrixConverter::MatricesEquivalence() const
{
    for (int id = 0; id < eMatrixCount; ++id) {
        // Compares matrix by matrix, so two setups that reach the same total with different
        // matrices count as different.
        if (KgeAMatrixCompare(Get(mSource, id), Get(mDest, id), kTolerance) != 0)
            return false;
    }
    return true;
}

bool KFCurveFilterMatrixConverter::DoConvert(KFCurve** curves, const Cell& dest, bool isContinuous)
{
    const KSetup from(mSource, mSourceOrder), to(dest, mDestOrder);
    auto convert = [&](auto getValue) {
        KTransformValues values;
        for (int i = 0; i < 9; ++i)
            values[i] = getValue(*curves[i]);
        return to.ExtractTransforms(from.ComputeTotalMatrix(values));
    };
    // With a pivot or offset, a change of rotation or scaling moves the translation, so it needs
    // samples of its own. The switch stays on for later calls.
    mResampleTranslation = mResampleTranslation || HasPivots(mSource) || HasPivots(dest);
    KTransformSampler sampler{
        {}, {mResampleTranslation, true, true}, KQZRotationOrder(mDestOrder), isContinuous};
    std::copy_n(curves, 9, sampler.mCurves.begin());

    if (KTime start, stop; sampler.GetKeySpan(start, stop)) {
        // Guards the divisions by the period below. Without a span of keys the whole block is
        // skipped, and only the default values are converted.
        if (mPeriod <= 0)
            return Fail(eLeftUnchanged, kUnchanged);
        stop = std::min(stop, mStop);
        start = std::max(std::min(start, stop), mStart);
        // Whole division rounds down to a multiple: 25 with period 10 begins at 20, so the first
        // sample can lie before the first key or mStart.
        if (mOnFrameRateMultiple)
            start = start / mPeriod * mPeriod;
        // No sample stands within a fortieth of a period before the last one.
        const KSampleTimes times(start, stop, mPeriod,
                                 mLastKeyAtEnd ? KSampleTimes::eAtStop : KSampleTimes::eAfterStop,
                                 mPeriod / 40);
        auto getValues = [&](KTime time) {
            return convert([&](const KFCurve& curve) { return curve.Evaluate(time); });
        };
        if (!sampler.Sample(times, getValues))
            return Fail(eLeftUnchanged, kUnchanged);
    }
    sampler.SetDefaults(convert([](const KFCurve& curve) { return curve.GetValue(); }));
    return true;
}

void KFCurveFilterMatrixConverter::UnrollAndResample(KFCurveNode& rotation) const
{
    KFCurve* curves[3];
    // Unrolling needs all three angles of an Euler layer, while the resampling below runs in any
    // case.
    if (rotation.GetLayerType() == KFCurveNode::eLayerEuler && GetAxisCurves(rotation, curves)) {
        KFCurveFilterUnroll unroll;
        unroll.SetRotationOrder(mDestOrder);
        unroll.Apply(curves, 3);
    }
    // Each curve alone: the angles may have the new order by now, and the node the old one.
    MakeResample().KFCurveFilter::Apply(rotation);
}

KFCurveFilterResample KFCurveFilterMatrixConverter::MakeResample() const
{
    // Takes over the period and the frame switch of this filter but not its start and stop, so the
    // resampling isn't held to that span.
    KFCurveFilterResample resample;
    resample.SetKeysOnFrame(mOnFrameRateMultiple);
    resample.SetPeriodTime(mPeriod);
    resample.SetIntelligentMode(true);
    return resample;
}

} // namespace nyxsdk_cm_infra
