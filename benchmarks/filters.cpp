/*
 * Times two curve filters against plain evaluation of the curves they work on. Each case struct
 * offers Fill, Filter, kFrames and an array mCurves, which is all that the two templates ask of
 * it. The Filter template refills the curves through the extra step it hands to Measure, while
 * Evaluate only reads them and fills them once.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int64_t kFrame = KTime::kTicksPerSecond / 30;

/// Three curves of 100,000 keys, none of them at the time of another.
struct Interleaved
{
    void Fill()
    {
        for (int axis = 0; axis < 3; ++axis) {
            mCurves[axis].KeyClear();
            // Curve 0 has keys at frames 0, 3, 6, curve 1 at 1, 4, 7 and curve 2 at 2, 5, 8. The
            // last is 3 * 99,999 + 2 = 299,999, which gives the 300,000 frames below. Times rise
            // within a curve, as appending needs.
            for (int i = 0; i < 100'000; ++i)
                mCurves[axis].KeyAppendFast((3 * i + axis) * kFrame, float(i % 17));
        }
    }
    bool Filter()
    {
        KFCurve* curves[] = {mCurves, mCurves + 1, mCurves + 2};
        return KFCurveFilterKeySync().Apply(curves, 3);
    }
    static constexpr int kFrames = 300'000;
    KFCurve mCurves[3];
};

/// 1,000,000 keys in plateaus of ten.
struct Plateaus
{
    void Fill()
    {
        mCurves[0].KeyClear();
        for (int i = 0; i < kFrames; ++i)
            mCurves[0].KeyAppendFast(i * kFrame, float(i / 10));
    }
    bool Filter() { return KFCurveFilterConstantKeyReducer().Apply(mCurves[0]); }
    static constexpr int kFrames = 1'000'000;
    // An array of one, so that Evaluate can loop over it as it does over three curves.
    KFCurve mCurves[1];
};

template <class Case>
void Filter(benchmark::State& state)
{
    Case subject;
    subject.Fill();
    // The filter works on the curves in place, so without the refill a later run would start from
    // filtered ones.
    Measure(
        state, [&] { subject.Fill(); }, [&] { Require(subject.Filter()); });
}

template <class Case>
void Evaluate(benchmark::State& state)
{
    Case subject;
    subject.Fill();
    Measure(state, [&] {
        for (const KFCurve& curve : subject.mCurves) {
            for (int frame = 0; frame < Case::kFrames; ++frame)
                benchmark::DoNotOptimize(curve.Evaluate(frame * kFrame));
        }
    });
}

} // namespace

// Filters, beside an evaluation of each curve at every time that has a key
NYX_BENCHMARK(KeySync, Filter<Interleaved>, Evaluate<Interleaved>);
NYX_BENCHMARK(ConstantKeyReducer, Filter<Plateaus>, Evaluate<Plateaus>);
