/*
 * Applies edits to random curves and measures how far the result strays from a copy taken
 * beforehand. The seed decides the keys and tangents, so a failure can be repeated from the number
 * it reports. A table pairs each edit with the kinds of keys whose shape it keeps; the edit itself
 * returns the span over which that holds. The test draws curves of those kinds, runs the edit once
 * on each and compares both curves at evenly spaced times within the span.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "tests/fileio/fields/memory_field_file.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <random>

using namespace nyxsdk_cm_infra;

// Whatever is done to a curve, what the animator sees stays as it is where it is not meant to change. Random
// curves bring together kinds of keys that store each other's tangents in different forms.

namespace
{

enum KKinds : unsigned { eSteps = 1, eLines = 2, eAutos = 4, eUsers = 8, eTCBs = 16 };

// Keys are added first and tangents set in a second pass, since a left tangent is kept with the
// key before and automatic slopes depend on both neighbours. The copy is taken last. Start, stop
// and distances refer to it, so they hold still while an edit adds, moves or removes keys.
class KRandomCurve : public KFCurve
{
public:
    KRandomCurve(int seed, unsigned kinds, bool isWeighted) : mRandom(seed)
    {
        // Gives three to eight keys. Edits that choose an inner key with Pick(count - 2) need at
        // least three, because Pick divides by its argument.
        int count = 3 + Pick(6);
        for (int i = 0; i < count; ++i)
            AddRandomKey(kinds);
        for (int i = 0; i < count; ++i)
            SetRandomTangents(i, isWeighted);
        mOriginal.reset(Copy());
    }

    int Pick(int count) { return int(mRandom() % unsigned(count)); }
    float PickNumber(float low, float high) { return low + (high - low) * float(Pick(10'000)) / 10'000; }
    KTime GetStart() const { return mOriginal->KeyGetTime(0); }
    KTime GetStop() const { return mOriginal->KeyGetTime(mOriginal->KeyGetCount() - 1); }
    KTime PickTime()
    {
        // PickNumber stops short of its upper end, so the result can be the time of the first key
        // but not that of the last.
        return GetStart() + KTime(int64_t(double((GetStop() - GetStart()).Get()) * PickNumber(0, 1)));
    }

    /// The largest distance from the original curve over a span.
    float GetChange(KTime start, KTime stop) const
    {
        float change = 0;
        // Takes no sample and returns 0 when stop lies before start, as when a value is held from
        // the very first key on. Dividing before multiplying leaves the last sample up to 99 ticks
        // short of stop.
        for (int i = 0; i <= 100 && start <= stop; ++i) {
            KTime time = start + KTime((stop - start).Get() / 100 * i);
            float distance = std::abs(Evaluate(time) - mOriginal->Evaluate(time));
            change = distance <= change ? change : distance; // takes what is no number, too
        }
        return change;
    }

    std::unique_ptr<KFCurve> mOriginal;

private:
    void AddRandomKey(unsigned kinds)
    {
        int index = KeyGetCount();
        // Steps of 0.1 to 2 seconds keep the times strictly rising, so a random curve starts
        // without jumps at one time.
        mTime += KTime::kTicksPerSecond / 10 * (1 + Pick(20));
        float value = index > 0 && Pick(4) == 0 ? KeyGetValue(index - 1) : PickNumber(-10, 10);
        unsigned kind;
        // Draws again until the kind is allowed. At least one of the five bits must be set in
        // kinds, or the loop never ends.
        do
            kind = 1u << Pick(5);
        while (!(kind & kinds));
        unsigned broken = eTangentBreak * unsigned(Pick(2));
        unsigned clamp = eTangentClamp * unsigned(Pick(2));
        if (kind == eSteps)
            KeySet(index, mTime, value, eInterpolationConstant, eConstantNext * unsigned(Pick(2)));
        else if (kind == eLines)
            KeySet(index, mTime, value, eInterpolationLinear, 0);
        else if (kind == eTCBs)
            KeySetTCB(index, mTime, value, PickNumber(-1, 1), PickNumber(-1, 1), PickNumber(-1, 1));
        else
            KeySet(index, mTime, value, eInterpolationCubic,
                   (kind == eAutos ? eTangentAuto | clamp : +eTangentUser) | broken);
    }

    void SetRandomTangents(int index, bool isWeighted)
    {
        bool isAuto = KeyGet(index).IsAuto() && Pick(2);
        float left = isAuto ? PickNumber(-120, 120) : PickNumber(-20, 20);
        // Opposite parameters make one straight tangent: between sides with slopes of 3 and 7, 50
        // on the left gives 5 - 1, and -50 on the right gives 5 - 1 as well. Slopes are simply
        // equal on both sides.
        float right = KeyGetBreak(index) ? PickNumber(-20, 20) : isAuto ? -left : left;
        if (isAuto) {
            KeySetLeftAuto(index, left);
            KeySetRightAuto(index, right);
        } else if (KeyGet(index).IsUser() || KeyGet(index).IsAuto()) {
            KeySetLeftDerivative(index, left);
            KeySetRightDerivative(index, right);
        }
        // Longer ones cannot be divided: the parts would need weights above the limit.
        if (isWeighted && Pick(2))
            KeySetLeftTangeantWeight(index, PickNumber(0.01f, 0.5f));
        if (isWeighted && Pick(2))
            KeySetRightTangeantWeight(index, PickNumber(0.01f, 0.5f));
    }

    std::mt19937 mRandom;
    KTime mTime;
};

struct KEdit
{
    const char* name;
    unsigned kinds;                               // of keys with which it keeps the shape
    std::function<KTimeSpan(KRandomCurve&)> edit; // returns the span that must not change
};

constexpr unsigned kAll = eSteps | eLines | eAutos | eUsers | eTCBs;

template <bool isBinary, bool olderKeyVersion>
KTimeSpan SaveAndLoad(KRandomCurve& curve)
{
    KMemoryFieldFile file(isBinary,
                          [&](KNyx& file) { curve.NyxStore(&file, false, false, olderKeyVersion); });
    curve.NyxRetrieve(&file);
    return {curve.GetStart(), curve.GetStop()};
}

const KEdit kEdits[] = {
    {"save and load", kAll, SaveAndLoad<true, false>},
    {"save and load text", kAll, SaveAndLoad<false, false>},
    {"save and load older keys", eSteps | eLines | eAutos | eUsers, SaveAndLoad<true, true>},
    {"insert a key", eSteps | eLines | eUsers,
     [](KRandomCurve& curve) {
         KTime time = curve.PickTime();
         int index = curve.KeyInsert(time);
         EXPECT_EQ(curve.KeyGetTime(index), time);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"insert a key among TCB keys", eTCBs,
     [](KRandomCurve& curve) {
         curve.KeyInsert(curve.PickTime());
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"divide a segment", eSteps | eLines | eAutos | eUsers,
     [](KRandomCurve& curve) {
         KTime time = curve.PickTime();
         int before = curve.Locate(time).mKey;
         // CandidateKey is given no time; it relies on the one evaluated here, so the two calls
         // must stay together and in this order.
         curve.CandidateEvaluate(time);
         curve.CandidateKey(nullptr, curve.KeyGetInterpolation(before), curve.KeyGetTangeantMode(before),
                            eContinuityInsert);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"move a key there and back", eAutos | eUsers,
     [](KRandomCurve& curve) {
         int index = 1 + curve.Pick(curve.KeyGetCount() - 2);
         KTime time = curve.KeyGetTime(index);
         // The inner move lands 1000 ticks behind the last key but one, past any inner neighbours
         // and still before the final key, which is at least a tenth of a second further on. It
         // returns the new index, which the outer move needs to bring the key back.
         curve.KeyMove(curve.KeyMove(index, curve.KeyGetTime(curve.KeyGetCount() - 2) + 1000), time);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"turn all tangents into slopes", eLines | eAutos | eUsers | eTCBs,
     [](KRandomCurve& curve) {
         curve.KeyTangeantSetMode(false, eTangentUserBreak);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"replace a part by itself", kAll,
     [](KRandomCurve& curve) {
         int first = curve.Pick(curve.KeyGetCount());
         int last = first + curve.Pick(curve.KeyGetCount() - first);
         // Source and target are one object, so Replace must not read keys that it has already
         // overwritten.
         curve.Replace(&curve, curve.KeyGetTime(first), curve.KeyGetTime(last), true);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"replace a part by a curve of its own", eLines | eUsers,
     [](KRandomCurve& curve) {
         KFCurve part;
         int first = 1 + curve.Pick(curve.KeyGetCount() - 2);
         part.KeyAppend(curve.KeyGetTime(first), &curve, first);
         part.KeySetTangeantWeightMode(0, 0);
         curve.Replace(&part);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"take a part out and insert it again", eAutos | eUsers,
     [](KRandomCurve& curve) {
         KFCurve part;
         int first = 1 + curve.Pick(curve.KeyGetCount() - 2);
         part.KeyAppend(curve.KeyGetTime(first), &curve, first);
         part.KeyAppend(curve.KeyGetTime(first + 1), &curve, first + 1);
         // Has to be read before Delete: the left tangent is stored with the key in front, so the
         // copied keys do not bring it along.
         KFCurveTangeantInfo left = curve.KeyGetLeftDerivativeInfo(first);
         curve.Delete(first, first + 1);
         curve.Insert(&part, part.KeyGetTime(0), left);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
    {"hold a value from a time on", eSteps | eLines | eAutos | eUsers,
     [](KRandomCurve& curve) {
         KTime time = curve.PickTime();
         // The temporary curve lives until the whole call is done. It has no keys and so gives 0,
         // and the span ends one tick before the held value begins.
         curve.Replace(std::make_unique<KFCurve>().get(), time, KTIME_PLUS_INFINITY, true);
         EXPECT_EQ(curve.Evaluate(time + 5), 0);
         return KTimeSpan(curve.GetStart(), time - 1);
     }},
    {"remove a key behind", eUsers,
     [](KRandomCurve& curve) {
         int index = 1 + curve.Pick(curve.KeyGetCount() - 1);
         KTime before = curve.KeyGetTime(index - 1);
         curve.KeyRemove(index);
         return KTimeSpan(curve.GetStart(), before);
     }},
    {"remove a key in front", eUsers,
     [](KRandomCurve& curve) {
         int index = curve.Pick(curve.KeyGetCount() - 1);
         KTime after = curve.KeyGetTime(index + 1);
         curve.KeyRemove(index);
         return KTimeSpan(after, curve.GetStop());
     }},
    {"scale and scale back", kAll,
     [](KRandomCurve& curve) {
         // A negative factor also turns the slopes round. Multiplying by -0.01 afterwards leads
         // back to the original size, as -100 * -0.01 is 1.
         curve.KeyScaleValueAndTangeant(false, -100);
         const KTime time = curve.PickTime();
         EXPECT_NEAR(curve.Evaluate(time) / -100, curve.mOriginal->Evaluate(time), 1e-3);
         curve.KeyScaleValueAndTangeant(false, -0.01f);
         return KTimeSpan(curve.GetStart(), curve.GetStop());
     }},
};

} // namespace

TEST(CurveShape, StaysThroughEdits)
{
    for (const KEdit& edit : kEdits) {
        for (int seed = 0; seed < 400; ++seed) {
            bool isWeighted = seed % 2;
            // Every other pair of curves has keys of one kind alone.
            unsigned kinds = seed % 4 < 2 ? edit.kinds : edit.kinds & (1u << seed / 4 % 5);
            // Seeds that leave 2 or 3 when divided by 4 keep a single kind, chosen by seed / 4 %
            // 5: seed 6 gives 1u << 1, the linear keys. If the edit does not allow that kind,
            // nothing is left and AddRandomKey could not finish.
            if (kinds == 0)
                continue;
            KRandomCurve curve(seed, kinds, isWeighted);
            KTimeSpan span = edit.edit(curve);
            // Weights have four digits.
            EXPECT_TRUE(curve.CheckCurve());
            if (float change = curve.GetChange(span.GetStart(), span.GetStop());
                !(change < (isWeighted ? 0.01f : 1e-4f))) {
                ADD_FAILURE() << "To " << edit.name << " changes the curve with seed " << seed << " by "
                              << change;
                // One bad seed is enough for an edit; the remaining edits still run.
                break;
            }
        }
    }
}
