#pragma once

#include "nyxfilesdk/animation/curves/curve_callbacks.h"
#include "nyxfilesdk/animation/curves/curve_event.h"
#include "nyxfilesdk/animation/curves/curve_key.h"
#include "nyxfilesdk/animation/curves/curve_key_storage.h"
#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/base/memory/small_blocks.h"

namespace nyxsdk_cm_infra
{

class KFCurve;
class KNyx;

/// How a curve goes on before its first and after its last key.
enum KFCurveExtrapolationMode : unsigned {
    eExtrapolationConstant = 1,
    eExtrapolationRepetition = 2,       // the keys again, count times
    eExtrapolationMirrorRepetition = 3, // the keys again, count times, each second time backwards
    eExtrapolationKeepSlope = 4,        // a straight line, for count times the time of the keys
};
/// As the count of eExtrapolationKeepSlope: the line never ends.
inline constexpr unsigned kExtrapolationWithoutEnd = 0xFFFFFFFF;

/// What the tangents of a new key are to be; see KFCurve::CandidateKey.
enum KFCurveContinuity : int {
    eContinuitySmooth = 0,
    eContinuityFlat = 0x100000,
    eContinuityBroken = 0x200000,
    eContinuityInsert = 0x400000, // such that the curve keeps its shape
};

/// Where a time lies among the keys.
struct KFCurvePosition
{
    int mKey = -1;        // the last key that is not after the time; -1 before the first one
    bool mExact = false;  // that key stands at the time itself
    double mFraction = 0; // of the way to the next key; 0 where there is none

    int FirstNotBefore() const { return mExact ? mKey : mKey + 1; }
};

/// The event lives until all callbacks have run.
using KFCurveCallback = KCurveCallbacks<KFCurve, KFCurveEvent>::Function;

/// A value over time: keys ordered by strictly rising time, and a value of its own for when it has none.
///
/// Operations on a single key trust the index they get. Slopes are in units of the value per second. Where a
/// search hint may be given, hand in the same variable, 0 at first, for times close to each other; without
/// one the curve uses its own.
class NYXSDK_API KFCurve : public KSmallBlock
{
public:
    KFCurve();
    virtual ~KFCurve();
    KFCurve(const KFCurve&) = delete; // CopyFrom copies
    KFCurve& operator=(const KFCurve&) = delete;
    /// Deletes a curve made with new; may be called on null.
    void Destroy();

    // ---- The curve as a whole

    /// Red, green and blue.
    float* GetColor() { return mColor; }
    const float* GetColor() const { return mColor; }
    void SetColor(const float* rgb);
    /// The value of a curve without keys.
    float GetValue() const { return mValue; }
    void SetValue(float value)
    {
        mValue = value;
        RaiseEditStamp();
    }
    /// Whether the curve, or one that it is a copy of, had keys and has none left: then files hold none for
    /// it.
    bool HasLostKeys() const { return mHasLostKeys && KeyGetCount() == 0; }

    unsigned GetPreExtrapolation() const { return mPre.mMode; }
    void SetPreExtrapolation(unsigned mode) { SetSetting(mPre.mMode, mode); }
    unsigned GetPreExtrapolationCount() const { return mPre.mCount; }
    void SetPreExtrapolationCount(unsigned count) { SetSetting(mPre.mCount, count); }
    unsigned GetPostExtrapolation() const { return mPost.mMode; }
    void SetPostExtrapolation(unsigned mode) { SetSetting(mPost.mMode, mode); }
    unsigned GetPostExtrapolationCount() const { return mPost.mCount; }
    void SetPostExtrapolationCount(unsigned count) { SetSetting(mPost.mCount, count); }

    /// Copies all but callbacks and update id. Without keys, this curve ends up without any.
    void CopyFrom(const KFCurve& source, bool withKeys = true);
    /// A new curve. It has keys only when the range reaches from minus to plus infinity.
    KFCurve* Copy(KTime start = KTIME_MINUS_INFINITY, KTime stop = KTIME_PLUS_INFINITY) const;

    // ---- Key storage

    int KeyGetCount() const { return mKeys.GetCount(); }
    /// The count of keys with all repetitions before and after them.
    int KeyGetCountAll() const;
    /// Makes room for that many keys.
    void ResizeKeyBuffer(int keyCount) { InitBuffers(keyCount); }
    bool InitBuffers(int keyCount);
    /// Frees the room that the keys do not need.
    void KeyShrink() { mKeys.Shrink(); }
    void KeyClear();
    /// Whether the storage is in order.
    bool CheckCurve() const { return mKeys.IsConsistent(); }

    /// Until the matching end, changes are only gathered; the last end clears the candidate, lets the
    /// callbacks run again, even if they had been switched off before, and reports all changes as one.
    void KeyModifyBegin();
    void KeyModifyEnd();

    // ---- Single keys

    KFCurveKey KeyGet(int index) const { return mKeys[index]; }
    /// Fails when the time does not lie between those of the neighbours.
    bool KeySet(int index, const KFCurveKey& key);
    bool KeySet(int index, const KFCurve* source, int sourceIndex);
    // These do not look at the neighbours. An index behind the last key adds a key.
    /// With automatic tangents; a constant key holds its own value.
    void KeySet(int index, KTime time, float value, unsigned interpolation = eInterpolationCubic)
    {
        KeySet(index, time, value, interpolation, KFCurveKey::GetUsualMode(interpolation));
    }
    void KeySet(int index, KTime time, float value, unsigned interpolation, unsigned tangentMode,
                float data0 = 0, float data1 = 0, unsigned weightMode = 0,
                float weight0 = KFCurveKey::kDefaultWeight, float weight1 = KFCurveKey::kDefaultWeight,
                float velocity0 = 0, float velocity1 = 0);
    void KeySetTCB(int index, KTime time, float value, float tension = 0, float continuity = 0,
                   float bias = 0);

    // Adding replaces a key that stands at the time already. Each returns the key's index, -1 without memory.
    int KeyAdd(KTime time, const KFCurveKey& key, int* last = nullptr);
    int KeyAdd(KTime time, const KFCurve* source, int sourceIndex, int* last = nullptr);
    /// Adds an automatic key with the curve's value there. The neighbours keep their tangents.
    int KeyAdd(KTime time, int* last = nullptr);
    /// Adds a key that fits the curve where it is, unless there is one.
    int KeyInsert(KTime time, int* last = nullptr);
    // Appending does not look at the time.
    int KeyAppend(KTime time, const KFCurve* source, int sourceIndex);
    /// For readers: an automatic key, without any event.
    int KeyAppendFast(KTime time, float value);
    /// The neighbours keep their tangents. The last key leaves its value to the curve.
    bool KeyRemove(int index);

    unsigned KeyGetInterpolation(int index) const { return mKeys[index].GetInterpolation(); }
    /// An automatic key that becomes constant holds the next key's value until KeySetConstantMode(index, 0).
    void KeySetInterpolation(int index, unsigned interpolation);
    unsigned KeyGetConstantMode(int index) const { return mKeys[index].GetConstantMode(); }
    void KeySetConstantMode(int index, unsigned mode);
    unsigned KeyGetTangeantMode(int index, bool includeOverrides = false) const
    {
        return mKeys[index].GetTangeantMode(includeOverrides);
    }
    void KeySetTangeantMode(int index, unsigned mode);
    unsigned KeyGetTangeantWeightMode(int index) const { return mKeys[index].GetTangeantWeightMode(); }
    void KeySetTangeantWeightMode(int index, unsigned mode, unsigned mask = eWeightedMask);
    unsigned KeyGetTangeantVelocityMode(int index) const { return mKeys[index].GetTangeantVelocityMode(); }
    void KeySetTangeantVelocityMode(int index, unsigned mode, unsigned mask = eVelocityMask);
    float KeyGetDataDouble(int index, EKFCurveDataIndex data) const
    {
        return mKeys[index].GetDataDouble(data);
    }
    void KeySetDataDouble(int index, EKFCurveDataIndex data, float value);
    float KeyGetDataFloat(int index, EKFCurveDataIndex data) const { return mKeys[index].GetDataFloat(data); }
    void KeySetDataFloat(int index, EKFCurveDataIndex data, float value);
    const float* KeyGetDataPtr(int index) const { return mKeys[index].GetDataPtr(); }
    float KeyGetValue(int index) const { return mKeys[index].GetValue(); }
    void KeySetValue(int index, float value);
    void KeyIncValue(int index, float value);
    void KeyMultValue(int index, float factor);
    /// Scales the slopes set by the user that the key holds: its right one and the next key's left one.
    void KeyMultTangeant(int index, float factor);
    KTime KeyGetTime(int index) const { return mKeys[index].GetTime(); }
    // These two do not reorder the keys: KeyMove does.
    void KeySetTime(int index, KTime time);
    void KeyIncTime(int index, KTime time);
    bool KeyGetSelected(int index) const { return mKeys[index].GetSelected(); }
    void KeySetSelected(int index, bool selected);
    bool KeyGetMarkedForManipulation(int index) const { return mKeys[index].GetMarkedForManipulation(); }
    void KeySetMarkedForManipulation(int index, bool mark) { mKeys[index].SetMarkedForManipulation(mark); }
    unsigned KeyGetTangeantVisibility(int index) const { return mKeys[index].GetTangeantVisibility(); }
    void KeySetTangeantVisibility(int index, unsigned visibility);
    bool KeyGetBreak(int index) const { return mKeys[index].GetBreak(); }
    void KeySetBreak(int index, bool broken);

    int KeyGetSelectionCount() const;
    void KeySelectAll();
    void KeyUnselectAll();
    /// Appends the indexes of the keys from first to last whose value lies within the limits.
    void ExtractKeysIndex(KArrayTemplate<int>& indexes, int first, int last, double minValue,
                          double maxValue) const;

    // ---- Several keys

    /// Inserts a copy of the source with its first key at the time. The tangent given is that key's left one.
    void Insert(const KFCurve* source, KTime time, const KFCurveTangeantInfo& firstLeft);
    void Insert(const KFCurve* source, KTime time, float firstLeftDerivative, bool firstLeftWeighted = false,
                float firstLeftWeight = KFCurveKey::kDefaultWeight);

    // A moved key changes places with those it passes; all keep their tangents. Where a key stands already,
    // it goes a hundred-thousandth of a second further.
    int KeyMove(int index, KTime time);
    bool KeyMoveOf(bool selectedOnly, KTime deltaTime, float deltaValue);

    // Without keys, or for all of them, these change the curve's own value too.
    bool KeyMoveValueTo(bool selectedOnly, float value);
    bool KeyScaleValue(bool selectedOnly, float factor);
    bool KeyScaleValueAndTangeant(bool selectedOnly, float factor);
    bool KeyScaleTangeant(bool selectedOnly, float factor);

    // Deleting fails for a curve without keys.
    bool Delete(int first, int last);
    /// Deletes the keys between the times; those that stand at them stay.
    bool Delete(KTime start, KTime stop);

    /// Puts the source's keys from start to stop, moved by the offset, in place of the keys of that span.
    /// With exactSpan false the span counts from the first to the last of the source's keys in it. For a
    /// source without keys, keysAtBounds makes the span constant.
    void Replace(const KFCurve* source, KTime start = KTIME_MINUS_INFINITY, KTime stop = KTIME_PLUS_INFINITY,
                 bool exactSpan = false, bool keysAtBounds = true, KTime offset = 0);
    /// Also adds an offset to the values in and after the span. Where mirrored, the value is taken off it.
    void ReplaceForEulerXYZ(const KFCurve* source, KTime start, KTime stop, float valueOffsetInSpan,
                            float valueOffsetAfter, bool mirrorInSpan, bool mirrorAfter,
                            bool exactSpan = false, bool keysAtBounds = true, KTime offset = 0);
    /// Also scales the values, by a factor that runs from one end of the span to the other.
    void ReplaceForQuaternion(const KFCurve* source, KTime start, KTime stop, float scaleStart,
                              float scaleStop, bool exactSpan = false, bool keysAtBounds = true,
                              KTime offset = 0);

    // ---- Tangents

    float KeyGetLeftDerivative(int index) const;
    float KeyGetRightDerivative(int index) const;
    // An automatic key whose slope would lie far from the segments around it becomes a user key.
    /// Also sets the right side of a user key whose tangents are not broken.
    void KeySetLeftDerivative(int index, float slope);
    void KeySetRightDerivative(int index, float slope);
    void KeyIncLeftDerivative(int index, float slope);
    void KeyIncRightDerivative(int index, float slope);
    void KeyMultDerivative(int index, float factor);

    // The automatic parameter of a side, in percent: 100 follows the segment on that side, -100 the other
    // one.
    float KeyGetLeftAuto(int index, bool applyClamp = false) const;
    float KeyGetRightAuto(int index, bool applyClamp = false) const;
    void KeySetLeftAuto(int index, float parameter);
    void KeySetRightAuto(int index, float parameter);
    /// Whether both automatic parameters are 0.
    bool IsKeyInterpolationPureCubicAuto(int index) const;

    KFCurveTangeantInfo KeyGetLeftDerivativeInfo(int index) const;
    KFCurveTangeantInfo KeyGetRightDerivativeInfo(int index) const;
    // An automatic key takes the automatic parameter, unless the slope is forced.
    void KeySetLeftDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool forceDerivative = false);
    void KeySetRightDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool forceDerivative = false);

    // A weight is the length of a tangent in time, as a part of its segment: 1/3 without one. TCB keys have
    // neither weights nor velocities.
    bool KeyIsLeftTangeantWeighted(int index) const { return HasNumber(index, eLeft, eWeightedRight); }
    bool KeyIsRightTangeantWeighted(int index) const { return HasNumber(index, eRight, eWeightedRight); }
    bool KeyIsLeftTangeantVelocity(int index) const { return HasNumber(index, eLeft, eVelocityRight); }
    bool KeyIsRightTangeantVelocity(int index) const { return HasNumber(index, eRight, eVelocityRight); }
    void KeySetLeftTangeantWeightedMode(int index, bool on)
    {
        SwitchNumber(index, eLeft, eWeightedRight, on);
    }
    void KeySetRightTangeantWeightedMode(int index, bool on)
    {
        SwitchNumber(index, eRight, eWeightedRight, on);
    }
    void KeySetLeftTangeantVelocityMode(int index, bool on)
    {
        SwitchNumber(index, eLeft, eVelocityRight, on);
    }
    void KeySetRightTangeantVelocityMode(int index, bool on)
    {
        SwitchNumber(index, eRight, eVelocityRight, on);
    }
    float KeyGetLeftTangeantWeight(int index) const { return GetWeight(index, eLeft); }
    float KeyGetRightTangeantWeight(int index) const { return GetWeight(index, eRight); }
    float KeyGetLeftTangeantVelocity(int index) const { return GetVelocity(index, eLeft); }
    float KeyGetRightTangeantVelocity(int index) const { return GetVelocity(index, eRight); }
    // adjustTangent lets the slope make up for the digits that a small weight loses.
    void KeySetLeftTangeantWeight(int index, float weight, bool adjustTangent = false)
    {
        SetWeight(index, eLeft, weight, adjustTangent);
    }
    void KeySetRightTangeantWeight(int index, float weight, bool adjustTangent = false)
    {
        SetWeight(index, eRight, weight, adjustTangent);
    }
    void KeySetLeftTangeantVelocity(int index, float velocity) { SetVelocity(index, eLeft, velocity); }
    void KeySetRightTangeantVelocity(int index, float velocity) { SetVelocity(index, eRight, velocity); }

    // The value at the end of a tangent that reaches over a third of its segment.
    float KeyGetLeftBezierTangeant(int index) const;
    float KeyGetRightBezierTangeant(int index) const;
    void KeySetLeftBezierTangeant(int index, float value);
    void KeySetRightBezierTangeant(int index, float value);

    void KeyTangeantHide();
    // Slopes stay as far as the new kind can hold them. Keys that become constant hold their own value.
    void KeyTangeantSetInterpolation(bool selectedOnly, unsigned interpolation);
    void KeyTangeantSetMode(bool selectedOnly, unsigned mode);

    // ---- Evaluation

    KFCurvePosition Locate(KTime time, int* last = nullptr) const;
    /// The position as one number: 2.5 lies half way between keys 2 and 3, -0.5 before the first key, and -1
    /// stands for a curve without keys. Rounding may show a time close to a key as the key: Locate tells.
    double KeyFind(KTime time, int* last = nullptr) const;
    /// The position at which the curve has the value that extrapolation gives the time.
    double KeyFindAll(KTime time, int* last = nullptr) const;

    float Evaluate(KTime time, int* last = nullptr) const;
    /// Evaluates at a position as KeyFindAll gives it.
    float EvaluateIndex(double index) const;
    // The slope just before and just after a time, without extrapolation.
    float EvaluateLeftDerivative(KTime time, int* last = nullptr) const;
    float EvaluateRightDerivative(KTime time, int* last = nullptr) const;

    /// Finds the highest and lowest points between a key and the next one, as if tangents had no weights.
    /// Returns how many there are.
    int FindPeaks(int index, KTime& first, KTime& second) const;
    int FindPeaks(int index, float& firstValue, float& secondValue) const;
    int FindPeaks(int index, KTime& first, float& firstValue, KTime& second, float& secondValue) const;

    void KeyGetPeriods(KTime& average, KTime& minimum, KTime& maximum) const;
    /// Guesses whether the curve was sampled: 2 when its keys have one period, 1 when they may be samples, 0
    /// when they are not.
    int GuessWasData(KTime* start, KTime* period) const;
    bool NormalsSeemsToComeFromAPlot() const;
    void SetWasData(int wasData) { mWasData = wasData; }
    int GetWasData() const { return mWasData; }

    // ---- The candidate: a value proposed for a time, not yet a key. Any edit drops it.

    /// The candidate's value; for another time it first becomes what the curve has there.
    double CandidateEvaluate(KTime time, int* last = nullptr);
    bool CandidateClear();
    bool CandidateSet(KTime time, double value);
    bool IsCandidate() const { return mCandidateTime != KTIME_PLUS_INFINITY; }
    double CandidateGet() const { return mCandidateValue; }
    KTime CandidateGetTime() const { return mCandidateTime; }
    /// Turns the candidate into a key, or into new values of the key that stands within the tolerance,
    /// counted in key indexes. That key takes interpolation and tangents only with tangentOverride. A finite
    /// time replaces the candidate's.
    bool CandidateKey(int* last = nullptr, int interpolation = eInterpolationCubic,
                      int tangentMode = eTangentUser, int continuity = eContinuitySmooth,
                      bool tangentOverride = true, KTime time = KTIME_PLUS_INFINITY, double tolerance = 0);

    // ---- Changes

    /// Callbacks run at each change, in the order of their registration.
    void CallbackRegister(KFCurveCallback callback, void* data) { mCallbacks.Add(callback, data); }
    /// Takes back the last registration of the pair.
    void CallbackUnregister(KFCurveCallback callback, void* data) { mCallbacks.Remove(callback, data); }
    /// While switched off, changes are gathered and then reported as one.
    void CallbackEnable(bool enable);
    void CallbackClear() { mEvent.Clear(); }
    /// Reports a change made in a key's record. The index is -1 for the curve's own settings.
    void CallbackAddEvent(int type, int keyIndex) { AddEvent(type, keyIndex, keyIndex, 1); }
    int GetUpdateId() const { return int(mUpdateId); }
    /// Does not change with the selection.
    unsigned GetValuesUpdateId() const { return mUpdateId & 0xFFFF; }

    // ---- Records in the field file

    bool NyxStore(KNyx* file, bool onlyDefaults = false, bool withColor = false,
                  bool olderKeyVersion = false);
    /// Fails, with the curve as it was, when the file has no curve here.
    bool NyxRetrieve(KNyx* file, bool onlyDefaults = false, bool withColor = false);
    /// Reads on after the caller has opened the first record, "Default".
    bool NyxInternalRetrieve(KNyx* file, bool onlyDefaults = false, bool withColor = false);

private:
    struct KExtrapolation
    {
        unsigned mMode = eExtrapolationConstant;
        unsigned mCount = 0;
    };
    struct KSegment;
    struct KTangents
    {
        KFCurveTangeantInfo mLeft;
        KFCurveTangeantInfo mRight;
    };

    /// A side of a key, as the distance back to the record that holds it.
    enum KSide : int { eRight = 0, eLeft = 1 };

    void SetSetting(unsigned& setting, unsigned value);
    void AddEvent(int type, int first, int last, int count);
    void KeyChanged(int type, int index) { CallbackAddEvent(type | eEventKey, index); }
    void RunCallbacks();
    bool PutKey(int index, const KFCurveKey& key);
    bool Splice(int first, int removed, const KFCurve& source, int sourceFirst, int count, KTime offset);
    void SelectAll(bool selected);
    template <class Function>
    void ForKeys(bool selectedOnly, Function function);
    template <class Adjust>
    void ReplaceKeys(const KFCurve* source, KTime start, KTime stop, bool exactSpan, bool keysAtBounds,
                     KTime offset, bool isQuaternion, Adjust adjust);
    void ReplaceByConstant(float value, KTime start, KTime stop, bool keysAtBounds);
    float OffsetValues(int first, int count, float offset, bool mirror);

    void ReadKeys(KNyx& file, int version, int count);
    void RepairOldTangents();

    KFCurveKey* FindHolder(int index, KSide side) const;
    bool HasNumber(int index, KSide side, unsigned rightFlag) const;
    void SwitchNumber(int index, KSide side, unsigned rightFlag, bool on);
    float GetWeight(int index, KSide side) const;
    void SetWeight(int index, KSide side, float weight, bool adjustTangent);
    float GetVelocity(int index, KSide side) const;
    void SetVelocity(int index, KSide side, float velocity);
    bool IsClamped(int index, KSide side) const;
    bool IsLeftWordAuto(int index) const;
    void ScaleSlope(int index, KSide side, float factor);
    void PutWord(int index, KSide side, float value, bool isAuto);
    void FreeFarTangent(int index, KSide side, float slope);
    void PutTangent(int index, KSide side, const KFCurveTangeantInfo& info, bool forceDerivative = false);
    KTangents GetTangents(int index) const;
    void ContinueTangent(int index, KSide side, const KFCurveTangeantInfo& info);
    void KeepShape(int index, double fraction, KTangents& before, KTangents& own, KTangents& after);
    template <class Test, class Change>
    void ChangeTangents(bool selectedOnly, Test test, Change change);
    double GetSegmentSeconds(int index) const
    {
        return GetSecondsBetween(KeyGetTime(index), KeyGetTime(index + 1));
    }

    KTime FoldTime(KTime time) const;
    float EvaluateSegment(int index, double fraction) const;
    static double FindParameter(const double (&times)[4], double fraction);

    KFCurveKeyStorage mKeys;
    float mColor[3] = {1, 1, 1};
    float mValue = 0;
    KExtrapolation mPre;
    KExtrapolation mPost;
    int mWasData = 0;
    mutable int mLast = 0;     // the search hint
    bool mHasLostKeys = false; // set where keys go, and never reset

    KTime mCandidateTime = KTIME_PLUS_INFINITY;
    float mCandidateValue = 0;

    unsigned mUpdateId = 0; // selection changes count in the upper half
    int mModifyDepth = 0;
    bool mCallbacksEnabled = true;
    KFCurveEvent mEvent; // what the callbacks have not heard of yet
    KCurveCallbacks<KFCurve, KFCurveEvent> mCallbacks;
};

/// Gathers all changes made during its own life into one report.
class KFCurveModification
{
public:
    explicit KFCurveModification(KFCurve& curve) : mCurve(curve) { mCurve.KeyModifyBegin(); }
    ~KFCurveModification() { mCurve.KeyModifyEnd(); }
    KFCurveModification(const KFCurveModification&) = delete;
    KFCurveModification& operator=(const KFCurveModification&) = delete;

private:
    KFCurve& mCurve;
};

NYXSDK_API KFCurve* KFCurveCreate();
/// Reads a curve; null when the file has none here. The curve given, if any, takes the place of a new one.
NYXSDK_API KFCurve* KFCurveCreate(KNyx* file, KFCurve* curve, bool onlyDefaults, bool withColor);
NYXSDK_API KFCurve* KFCurveCreate(KNyx* file, bool onlyDefaults, bool withColor);

} // namespace nyxsdk_cm_infra
