/*
 * Edits the key list of an animation curve and reports each kind of change to the curve's
 * callbacks. Setters write one record in mKeys and then report it, while insertions and deletions
 * first make or close room and then repair the tangents around it. Events gather in mEvent; they
 * go out at once when callbacks are enabled, or on re-enabling when KeyModifyBegin has held them
 * back. Most code relies on key times rising strictly with the index, but only some of the methods
 * check it.
 */
#include "nyxfilesdk/animation/curves/curve.h"

#include <algorithm>
#include <memory>

// The keys of a curve and their changes. The tangent on a key's left is stored in the key before it: code
// that adds or removes keys must hand the left tangents of their neighbours on, as Splice does. Changes end
// in AddEvent, and callbacks hear of those within a KFCurveModification together.

namespace nyxsdk_cm_infra
{

namespace
{

// A whole record was replaced without comparing old and new, so every aspect is reported as
// changed.
constexpr int kKeyRewritten = eEventEditValue | eEventEditTime | eEventEditOther;

// A key made by Set with its default arguments, built on first use. KeyAppendFast copies it and
// then changes only time and value.
const KFCurveKey& AutomaticKey()
{
    static const KFCurveKey key = [] {
        KFCurveKey key;
        key.Set(0, 0);
        return key;
    }();
    return key;
}

} // namespace

KFCurve::KFCurve() { mEvent.Clear(); }

KFCurve::~KFCurve()
{
    // The order matters to listeners: the loss of the keys is reported first, events still held by
    // an open KeyModifyBegin are then let out, and the destruction comes last.
    KeyClear();
    CallbackEnable(true);
    CallbackAddEvent(eEventDestroy, -1);
}

// A null object is tested through a volatile copy: compilers take it for granted that "this" is not null.
__attribute__((no_sanitize("undefined"))) void KFCurve::Destroy()
{
    KFCurve* volatile self = this;
    if (self)
        delete self;
}

// The caller owns the curve and ends it with Destroy, whose delete matches this new.
KFCurve* KFCurveCreate() { return new KFCurve; }

void KFCurve::SetColor(const float* rgb)
{
    if (rgb)
        std::copy_n(rgb, 3, mColor);
}

void KFCurve::SetSetting(unsigned& setting, unsigned value)
{
    // The reference lets several settings share one way to store and report. The report is made
    // even when the value stays the same.
    setting = value;
    KeyChanged(eEventEditOther, -1);
}

void KFCurve::CopyFrom(const KFCurve& source, bool withKeys)
{
    // Without this, copying a curve onto itself without keys would clear its own keys.
    if (this == &source)
        return;
    KFCurveModification modification(*this);
    // Must come before the keys are replaced, since it asks whether this curve has any now. Once
    // set, the flag is not reset here.
    mHasLostKeys |= source.HasLostKeys() || KeyGetCount() > 0;
    SetValue(source.mValue);
    if (!withKeys) {
        KeyClear();
    } else if (int oldCount = KeyGetCount(); mKeys.CopyFrom(source.mKeys)) {
        // A replacement is reported as a removal and an addition: 3 keys replaced by 5 give a
        // removal of 0 to 2 and an addition of 0 to 4.
        AddEvent(eEventKeyRemove | eEventKey, 0, oldCount - 1, 2);
        if (KeyGetCount() > 0)
            AddEvent(eEventKeyAdd | eEventKey, 0, KeyGetCount() - 1, 2);
    }
    std::copy_n(source.mColor, 3, mColor);
    mWasData = source.mWasData;
    mCandidateTime = source.mCandidateTime;
    mCandidateValue = source.mCandidateValue;
    mPre = source.mPre;
    mPost = source.mPost;
    KeyChanged(eEventEditOther, -1);
}

KFCurve* KFCurve::Copy(KTime start, KTime stop) const
{
    // The unique_ptr frees the copy if copying throws; release then hands ownership to the caller.
    auto copy = std::make_unique<KFCurve>();
    if (start <= KTIME_MINUS_INFINITY && stop == KTIME_PLUS_INFINITY) {
        copy->CopyFrom(*this);
    } else {
        copy->mValue = mValue;
        copy->mWasData = mWasData;
        copy->mCandidateTime = mCandidateTime;
        copy->mCandidateValue = mCandidateValue;
        copy->mUpdateId = mUpdateId;
    }
    return copy.release();
}

int KFCurve::KeyGetCountAll() const
{
    unsigned count = unsigned(KeyGetCount());
    // Each unit of the two extrapolation counts adds one key less than the curve has. With 4 keys
    // and counts of 1 and 2 this gives 4 + 3 * 3 = 13.
    return int(count + (count - 1) * (mPre.mCount + mPost.mCount));
}

bool KFCurve::InitBuffers(int keyCount)
{
    CandidateClear();
    return mKeys.Reserve(keyCount);
}

void KFCurve::KeyClear()
{
    KFCurveModification modification(*this);
    CandidateClear();
    // Taken before Clear, as both the flag and the event need the old count.
    int oldCount = KeyGetCount();
    mHasLostKeys |= oldCount > 0;
    mKeys.Clear();
    AddEvent(eEventKeyRemove | eEventKey, 0, oldCount, 2);
}

void KFCurve::KeyModifyBegin()
{
    // Calls nest, so each needs its own KeyModifyEnd. Changes made in between still raise the
    // update id.
    ++mModifyDepth;
    mCallbacksEnabled = false;
}

void KFCurve::KeyModifyEnd()
{
    // An end without a begin is ignored, and inner ends only lower the depth. The outermost end
    // turns callbacks on, even if they were off before the first begin.
    if (mModifyDepth == 0 || --mModifyDepth > 0)
        return;
    CandidateClear();
    CallbackEnable(true);
}

// ---- Single keys

/// Stores the record whatever its time.
bool KFCurve::PutKey(int index, const KFCurveKey& key)
{
    int count = KeyGetCount();
    if (index < count) {
        mKeys[index] = key;
        KeyChanged(kKeyRewritten, index);
        return true;
    }
    // An index past the end extends the curve, with default keys in between. With 2 keys and index
    // 4, three places open at 2, keys 2 and 3 are fillers, and the event covers 2 to 4.
    if (!mKeys.OpenGap(count, index + 1 - count))
        return false;
    for (int i = count; i < index; ++i)
        mKeys[i] = KFCurveKey();
    mKeys[index] = key;
    AddEvent(eEventKeyAdd | eEventKey, count, index, 2);
    return true;
}

bool KFCurve::KeySet(int index, const KFCurveKey& key)
{
    CandidateClear();
    // Refuses a time that would not lie strictly between the neighbours: with keys at 10, 20 and
    // 30, key 1 may move to 29 but not to 30. Beyond the count there is no real key before the
    // index, so nothing is compared.
    int count = KeyGetCount();
    if (index > 0 && index <= count && key.GetTime() <= KeyGetTime(index - 1))
        return false;
    if (index < count - 1 && key.GetTime() >= KeyGetTime(index + 1))
        return false;
    return PutKey(index, key);
}

bool KFCurve::KeySet(int index, const KFCurve* source, int sourceIndex)
{
    return KeySet(index, source->KeyGet(sourceIndex));
}

void KFCurve::KeySet(int index, KTime time, float value, unsigned interpolation, unsigned tangentMode,
                     float data0, float data1, unsigned weightMode, float weight0, float weight1,
                     float velocity0, float velocity1)
{
    // Starts from the existing key, so whatever Set does not write survives. Unlike the overload
    // that takes a key, this one does not compare the time with the neighbours; the caller must
    // keep the order.
    KFCurveKey key = index < KeyGetCount() ? KeyGet(index) : KFCurveKey();
    key.Set(time, value, interpolation, tangentMode, data0, data1, weightMode, weight0, weight1, velocity0,
            velocity1);
    PutKey(index, key);
}

void KFCurve::KeySetTCB(int index, KTime time, float value, float tension, float continuity, float bias)
{
    KFCurveKey key = index < KeyGetCount() ? KeyGet(index) : KFCurveKey();
    key.SetTCB(time, value, tension, continuity, bias);
    PutKey(index, key);
}

int KFCurve::KeyAdd(KTime time, const KFCurveKey& key, int* last)
{
    KFCurveKey copy = key; // the key may be one of this curve
    copy.SetTime(time);
    CandidateClear();
    KFCurvePosition position = Locate(time, last);
    int index = position.FirstNotBefore();
    // A key already at this time is replaced, which keeps times unique.
    if (position.mExact) {
        PutKey(index, copy);
        return index;
    }
    if (!mKeys.OpenGap(index, 1))
        return -1;
    mKeys[index] = copy;
    if (last)
        *last = index;
    KeyChanged(eEventKeyAdd, index);
    return index;
}

int KFCurve::KeyAdd(KTime time, const KFCurve* source, int sourceIndex, int* last)
{
    return KeyAdd(time, source->KeyGet(sourceIndex), last);
}

int KFCurve::KeyAdd(KTime time, int* last)
{
    KFCurveKey key;
    // The value comes from the curve as it is before the insertion, so the curve still passes
    // through the same point at this time.
    key.Set(time, Evaluate(time, last));
    // The left tangent of the following key must be read now: it is stored in the key before, and
    // that will be the new one. Inserting between keys 0 and 1 makes the new key 1, and the old
    // key 1 gets its tangent back as index + 1.
    int next = Locate(time, last).mKey + 1;
    KFCurveTangeantInfo nextLeft;
    if (next < KeyGetCount())
        nextLeft = KeyGetLeftDerivativeInfo(next);

    KFCurveModification modification(*this);
    int index = KeyAdd(time, key, last);
    if (index >= 0) {
        PutTangent(index, eLeft, {});
        PutTangent(index + 1, eLeft, nextLeft);
    }
    return index;
}

int KFCurve::KeyAppend(KTime time, const KFCurve* source, int sourceIndex)
{
    KFCurveKey key = source->KeyGet(sourceIndex);
    key.SetTime(time);
    CandidateClear();
    // The time is not checked, so it must lie after the last key's.
    int index = KeyGetCount();
    if (!mKeys.OpenGap(index, 1))
        return -1;
    mKeys[index] = key;
    KeyChanged(eEventKeyAdd, index);
    return index;
}

int KFCurve::KeyAppendFast(KTime time, float value)
{
    int index = KeyGetCount();
    if (!mKeys.OpenGap(index, 1))
        return -1;
    KFCurveKey& key = mKeys[index];
    key = AutomaticKey();
    key.SetTime(time);
    key.SetValue(value);
    CandidateClear();
    // No event is recorded here, so callbacks do not hear of the key; the update id and the edit
    // stamp are what show the change.
    ++mUpdateId;
    RaiseEditStamp();
    return index;
}

/// Puts keys of another curve, moved by the offset, in place of some of this one's, or between them. The new
/// keys and the one after them keep their left tangents, though another key holds these now.
bool KFCurve::Splice(int first, int removed, const KFCurve& source, int sourceFirst, int count, KTime offset)
{
    KFCurveModification modification(*this);
    CandidateClear();
    // Both tangents are saved before any record moves, because moving or overwriting the keys
    // before them would lose them.
    int next = first + removed;
    KFCurveTangeantInfo nextLeft, firstLeft;
    if (next < KeyGetCount())
        nextLeft = KeyGetLeftDerivativeInfo(next);
    if (count > 0)
        firstLeft = source.KeyGetLeftDerivativeInfo(sourceFirst);
    // When all keys go, the first key's value becomes the curve's own value, so it must be read
    // while that key still exists.
    if (removed == KeyGetCount() && removed > 0) {
        SetValue(KeyGetValue(0));
        mHasLostKeys = true;
    }

    // Only the difference in count is moved. With first 2, removing 1 and adding 3 opens two
    // places at 3; removing 3 and adding 1 closes two places at 3.
    if (count > removed && !mKeys.OpenGap(next, count - removed))
        return false;
    if (count < removed)
        mKeys.CloseGap(first + count, removed - count);
    for (int i = 0; i < count; ++i) {
        mKeys[first + i] = source.mKeys[sourceFirst + i];
        mKeys[first + i].SetTime(AddTimes(source.KeyGetTime(sourceFirst + i), offset));
    }
    if (count > 0)
        PutTangent(first, eLeft, firstLeft);
    PutTangent(first + count, eLeft, nextLeft);

    // The removal is given in the old indexes and the addition in the new ones, so the removal has
    // to be reported first.
    if (removed > 0)
        AddEvent(eEventKeyRemove | eEventKey, first, next - 1, removed);
    if (count > 0)
        AddEvent(eEventKeyAdd | eEventKey, first, first + count - 1, count);
    return true;
}

bool KFCurve::KeyRemove(int index)
{
    // With a count of zero nothing is read from the source, which is why the curve can pass
    // itself.
    return index >= 0 && index < KeyGetCount() && Splice(index, 1, *this, 0, 0, 0);
}

bool KFCurve::Delete(int first, int last)
{
    if (KeyGetCount() == 0)
        return false;
    // An empty range succeeds without touching anything, but an empty curve has already returned
    // false.
    return first > last ||
           (first >= 0 && last < KeyGetCount() && Splice(first, last - first + 1, *this, 0, 0, 0));
}

bool KFCurve::Delete(KTime start, KTime stop)
{
    // A key exactly at stop stays, since FirstNotBefore gives that key and the range ends one
    // before it.
    return Delete(Locate(start).mKey + 1, Locate(stop).FirstNotBefore() - 1);
}

void KFCurve::KeySetInterpolation(int index, unsigned interpolation)
{
    // This setter and those below use the index unchecked, so it must name an existing key. Each
    // writes first and reports afterwards, so that callbacks see the new state.
    mKeys[index].SetInterpolation(interpolation);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetConstantMode(int index, unsigned mode)
{
    mKeys[index].SetConstantMode(mode);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetTangeantMode(int index, unsigned mode)
{
    mKeys[index].SetTangeantMode(mode);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetTangeantWeightMode(int index, unsigned mode, unsigned mask)
{
    mKeys[index].SetTangeantWeightMode(mode, mask);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetTangeantVelocityMode(int index, unsigned mode, unsigned mask)
{
    mKeys[index].SetTangeantVelocityMode(mode, mask);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetDataDouble(int index, EKFCurveDataIndex data, float value)
{
    mKeys[index].SetDataDouble(data, value);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetDataFloat(int index, EKFCurveDataIndex data, float value)
{
    mKeys[index].SetDataFloat(data, value);
    KeyChanged(eEventEditOther, index);
}

void KFCurve::KeySetValue(int index, float value)
{
    mKeys[index].SetValue(value);
    KeyChanged(eEventEditValue, index);
}

void KFCurve::KeyIncValue(int index, float value)
{
    mKeys[index].IncValue(value);
    KeyChanged(eEventEditValue, index);
}

void KFCurve::KeyMultValue(int index, float factor)
{
    mKeys[index].MultValue(factor);
    KeyChanged(eEventEditValue, index);
}

void KFCurve::KeySetTime(int index, KTime time)
{
    // The neighbours are not consulted; the caller must keep the times rising.
    mKeys[index].SetTime(time);
    KeyChanged(eEventEditTime, index);
}

void KFCurve::KeyIncTime(int index, KTime time)
{
    mKeys[index].IncTime(time);
    KeyChanged(eEventEditTime, index);
}

void KFCurve::KeySetSelected(int index, bool selected)
{
    mKeys[index].SetSelected(selected);
    // Selecting alters no key data that shapes the curve, so it is reported as a selection and not
    // through KeyChanged.
    CallbackAddEvent(eEventSelection, index);
}

void KFCurve::KeySetTangeantVisibility(int index, unsigned visibility)
{
    mKeys[index].SetTangeantVisibility(visibility);
    // Shares the selection event, so a listener cannot tell the two apart by type.
    CallbackAddEvent(eEventSelection, index);
}

void KFCurve::KeySetBreak(int index, bool broken)
{
    mKeys[index].SetBreak(broken);
    KeyChanged(eEventEditOther, index);
}

int KFCurve::KeyGetSelectionCount() const
{
    int selected = 0;
    for (int i = 0; i < KeyGetCount(); ++i)
        selected += KeyGetSelected(i);
    return selected;
}

void KFCurve::KeySelectAll() { SelectAll(true); }

void KFCurve::KeyUnselectAll() { SelectAll(false); }

void KFCurve::SelectAll(bool selected)
{
    KFCurveModification modification(*this);
    for (int i = KeyGetCount() - 1; i >= 0; --i) {
        // Keys already in the wanted state are skipped and cause no event.
        if (KeyGetSelected(i) != selected)
            KeySetSelected(i, selected);
    }
}

void KFCurve::ExtractKeysIndex(KArrayTemplate<int>& indexes, int first, int last, double minValue,
                               double maxValue) const
{
    // Both ranges include their ends, and indexes are clamped: -5 to 99 on 4 keys looks at 0 to 3.
    // Results are added to what the array already holds.
    for (int i = std::max(first, 0); i <= std::min(last, KeyGetCount() - 1); ++i) {
        if (KeyGetValue(i) >= minValue && KeyGetValue(i) <= maxValue)
            indexes.Add(i);
    }
}

// ---- Changes

void KFCurve::AddEvent(int type, int first, int last, int count)
{
    RaiseEditStamp();
    mEvent.Add(type, first, last, count);
    // Selection counts go into the bits from 16 up: selecting one key adds 65536, while an edit
    // with count 2 adds 2. The low 16 bits thus stay unchanged when only the selection changes.
    mUpdateId += type & eEventSelection ? unsigned(count) << 16 : unsigned(count);
    // With callbacks off the event stays in mEvent, where later ones join it.
    if (mCallbacksEnabled)
        RunCallbacks();
}

void KFCurve::RunCallbacks()
{
    mCallbacks.Run(this, &mEvent);
    // Emptied after delivery, so that the next run does not repeat these events.
    mEvent.Clear();
}

void KFCurve::CallbackEnable(bool enable)
{
    // Held events go out only on the change from off to on; while callbacks are on, AddEvent
    // delivers at once and nothing waits.
    if (enable && !mCallbacksEnabled && mEvent.GetEventCount() > 0)
        RunCallbacks();
    mCallbacksEnabled = enable;
}

} // namespace nyxsdk_cm_infra
