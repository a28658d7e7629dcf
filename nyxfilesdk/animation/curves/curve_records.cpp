/*
 * Writes a curve as named fields, with its keys as one flat row of values, and reads such rows
 * back from several versions. Since each key also holds the left tangent of the key after it,
 * writing looks at neighbours and reading often corrects the previous key. NyxStore first turns
 * keys that other readers would misread into equivalent ones, on a copy. NyxInternalRetrieve takes
 * the fields in the order they were written; ReadKeys appends the keys that are good and in time
 * order, then repairs old tangents and frees far ones. The letters and numbers of the write
 * functions and of KKeyReader must match one by one.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_tangents.h"
#include "nyxfilesdk/animation/curves/far_slopes.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/fields/field_file.h"

#include <algorithm>
#include <cmath>
#include <memory>

// Curves in files. Keys stand in one record as a row of values, and each tells by a letter what follows. The
// older version knows fewer kinds of keys, which then become others with the same slopes.

namespace nyxsdk_cm_infra
{

namespace
{

constexpr int kKeyVersion = 4005;
constexpr int kOlderKeyVersion = 4004; // has no letters for automatic tangents with parameters

constexpr char kExtrapolationLetters[] = {'0', 'C', 'R', 'M', 'K'}; // by mode

void WriteExtrapolation(KNyx& file, const char* name, unsigned mode, unsigned count)
{
    // A field that is left out makes ReadExtrapolation return false and leave mode and count
    // untouched.
    if (mode == 0 || (mode == eExtrapolationConstant && count == 0))
        return;
    file.FieldWriteBegin(name);
    file.FieldWriteBlockBegin();
    file.FieldWriteCH("Type", kExtrapolationLetters[mode <= eExtrapolationKeepSlope ? mode : 0]);
    file.FieldWriteI("Repetition", int(count));
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
}

bool ReadExtrapolation(KNyx& file, const char* name, unsigned& mode, unsigned& count)
{
    if (!file.FieldReadBegin(name))
        return false;
    bool isBlock = file.FieldReadBlockBegin();
    if (isBlock) {
        char letter = file.FieldReadCH("Type", '0');
        // The position in the table is the mode. An unknown letter gives the table's length, 5,
        // which the next check turns into mode 0.
        mode =
            unsigned(std::find(std::begin(kExtrapolationLetters), std::end(kExtrapolationLetters), letter) -
                     std::begin(kExtrapolationLetters));
        mode = mode <= eExtrapolationKeepSlope ? mode : 0;
        count = unsigned(file.FieldReadI("Repetition"));
        file.FieldReadBlockEnd();
    }
    file.FieldReadEnd();
    return isBlock;
}

// ---- Writing keys

void WriteWeights(KNyx& file, const KFCurveKey& key)
{
    bool right = key.GetTangeantWeightMode() & eWeightedRight;
    bool nextLeft = key.GetTangeantWeightMode() & eWeightedNextLeft;
    // The letter announces the numbers behind it: 'a' both weights with the right one first, 'r'
    // or 'l' one of them, 'n' none. ReadWeights relies on this order.
    file.FieldWriteCH(right && nextLeft ? 'a' : right ? 'r' : nextLeft ? 'l' : 'n');
    if (right)
        file.FieldWriteD(key.GetDataDouble(eDataRightWeight));
    if (nextLeft)
        file.FieldWriteD(key.GetDataDouble(eDataNextLeftWeight));
}

void WriteSlopes(KNyx& file, char letter, float right, float nextLeft, const KFCurveKey& key)
{
    file.FieldWriteCH(letter);
    file.FieldWriteD(right);
    file.FieldWriteD(nextLeft);
    WriteWeights(file, key);
}

/// Whether an automatic key lacks what the letters 'a' and 'd' deny it: a right parameter and a left weight.
bool IsPlainAuto(const KFCurve& curve, int index)
{
    // The left weight stands in the key before, and reading 'a' or 'd' resets it there through
    // DropNextLeftWeight. A key with such a weight must therefore be written with another letter.
    return curve.KeyGetDataFloat(index, eDataRightSlope) == 0 &&
           !(curve.KeyIsLeftTangeantWeighted(index) && curve.KeyGet(index - 1).IsCubic());
}

void WriteAutoKey(KNyx& file, const KFCurve& curve, int index, const KFCurveKey& key)
{
    if (IsPlainAuto(curve, index) && key.GetDataFloat(eDataNextLeftSlope) == 0 &&
        !key.GetTangeantWeightMode() && !key.GetBreak())
        file.FieldWriteCH('a');
    else
        WriteSlopes(file, key.GetBreak() ? 'q' : 'p', key.GetDataFloat(eDataRightSlope),
                    key.GetDataFloat(eDataNextLeftSlope), key);
    // Follows the weights, or the bare 'a', in every automatic key of the newer version.
    // ReadTangents expects it from 4005 on, so the older form must not have it.
    file.FieldWriteCH(key.GetTangeantMode(true) & eTangentClamp ? 'c' : 'n');
}

// The older version knows parameters only for the left side of the next key, and no clamp. Other automatic
// keys become user keys with the same slopes.

bool BecomesUser(const KFCurve& curve, int index)
{
    // Keys that are not automatic keep their kind, so a TCB, linear or constant key gives false
    // here.
    KFCurveKey key = curve.KeyGet(index);
    if (!key.IsAuto())
        return key.IsUser();
    bool isClamped = key.GetTangeantMode(true) & eTangentClamp;
    return isClamped || !IsPlainAuto(curve, index) ||
           (index > 0 && !curve.KeyGet(index - 1).IsTCB() && // which has its continuity there
            curve.KeyGetDataFloat(index - 1, eDataNextLeftSlope) != 0);
}

void WriteOlderKey(KNyx& file, const KFCurve& curve, int index, const KFCurveKey& key)
{
    // The next key's left side takes the form that this one and the next are read back in.
    bool isUser = BecomesUser(curve, index);
    int next = index + 1;
    bool hasNext = next < curve.KeyGetCount();
    float nextLeft = key.IsUser() ? key.GetDataFloat(eDataNextLeftSlope) : 0;
    if (hasNext) {
        // One slot serves for slopes and parameters, and the key after it decides which, if that
        // is cubic; otherwise this key decides. An automatic key before a user key thus stores the
        // user key's left slope, not a parameter.
        bool isSlope = curve.KeyGet(next).IsCubic() ? BecomesUser(curve, next) : isUser;
        nextLeft = isSlope ? curve.KeyGetLeftDerivative(next) : key.GetDataFloat(eDataNextLeftSlope);
    }
    if (isUser) {
        float right = key.IsUser() ? key.GetDataFloat(eDataRightSlope) : curve.KeyGetRightDerivative(index);
        WriteSlopes(file, key.GetBreak() ? 'b' : 's', right, nextLeft, key);
    } else if (nextLeft != 0 || key.GetTangeantWeightMode() || (hasNext && curve.KeyGet(next).IsUser())) {
        file.FieldWriteCH('d');
        file.FieldWriteD(nextLeft);
        WriteWeights(file, key);
    } else {
        file.FieldWriteCH('a');
    }
}

/// A TCB key has no room for the slope that the next key has on its left: with all up to there, it becomes a
/// user key.
void FreeTCBs(KFCurve& curve, int last)
{
    const auto isTCB = [&](int key) { return key >= 0 && curve.KeyGet(key).IsTCB(); };
    // With TCB keys at 2 and 3 and last = 3, the search stops at 2 and both are converted in
    // rising order. Each key's left slope needs a place in the key before, which must have stopped
    // being TCB by then.
    int first = last;
    while (isTCB(first - 1))
        --first;
    for (; first <= last; ++first) {
        if (isTCB(first))
            FixSlopes(curve, first, eTangentUserBreak);
    }
}

/// Whether a key becomes a user key in the older version, but not the TCB key before it.
bool LosesLeftSlope(const KFCurve& curve, int index)
{
    return index > 0 && curve.KeyGet(index - 1).IsTCB() && curve.KeyGet(index).IsAuto() &&
           BecomesUser(curve, index);
}

/// Other readers let automatic tangents turn towards a jump too, whose way is steep without end. Parameters
/// that lead along the key's own segment alone mean the same to all, and far ones become slopes. So do
/// TCB tangents.
void SettleJumps(KFCurve& curve)
{
    for (int key = 0; key + 1 < curve.KeyGetCount(); ++key) {
        if (!IsJump(curve.KeyGetTime(key), curve.KeyGetTime(key + 1)))
            continue;
        // Comes first, because the settings below need the slots that TCB keys fill with
        // continuity and bias.
        FreeTCBs(curve, key);
        FreeTCBs(curve, key + 1);
        // Handles the two sides that face away from the jump: the left of the key before it and
        // the right of the key after it.
        for (const bool isLeft : {true, false}) {
            const int side = isLeft ? key : key + 1;
            if (!KFarSlopes::IsAuto(curve, side, isLeft))
                continue;
            if (std::abs(isLeft ? curve.KeyGetLeftAuto(side) : curve.KeyGetRightAuto(side)) >
                KFarSlopes::kFar) {
                FixSlopes(curve, side, eTangentUserBreak);
                if (isLeft)
                    curve.KeySetDataFloat(side, eDataRightSlope, 0);
            } else {
                // Opposite signs turn both sides of the key towards one segment: 100 and -100 to
                // the segment on the left, -100 and 100 to the one on the right. Their sum of 0 is
                // also what ReadTangents takes for an unbroken key.
                curve.KeySetLeftAuto(side, isLeft ? 100 : -100);
                curve.KeySetRightAuto(side, isLeft ? -100 : 100);
            }
        }
    }
}

void WriteKey(KNyx& file, const KFCurve& curve, int index, bool olderKeyVersion)
{
    KFCurveKey key = curve.KeyGet(index);
    // Readers drop the second of two keys at one time, with which hosts make a jump.
    const bool isJump = index + 1 < curve.KeyGetCount() && curve.KeyGetTime(index + 1) == key.GetTime();
    // Two keys at tick 1000 are written at 999 and 1000, as ReadKey accepts only times that rise
    // strictly.
    file.FieldWriteT(isJump ? AddTimes(key.GetTime(), -1) : key.GetTime());
    file.FieldWriteD(key.GetValue());
    switch (key.GetInterpolation()) {
    default: // also a key that was given no interpolation: without a letter it is lost, in a text with all
             // after it
        file.FieldWriteCH('C');
        file.FieldWriteCH(key.GetConstantMode() ? 'n' : 's');
        break;
    case eInterpolationLinear:
        file.FieldWriteCH('L');
        break;
    case eInterpolationCubic:
        file.FieldWriteCH('U');
        // Tested before the version, since both write TCB keys alike: three whole words and
        // neither weights nor a clamp letter.
        if (key.IsTCB()) {
            file.FieldWriteCH('t');
            for (int i = 0; i < 3; ++i)
                file.FieldWriteD(key.GetDataFloat(EKFCurveDataIndex(i)));
        } else if (olderKeyVersion) {
            WriteOlderKey(file, curve, index, key);
        } else if (key.IsUser()) {
            WriteSlopes(file, key.GetBreak() ? 'b' : 's', key.GetDataFloat(eDataRightSlope),
                        key.GetDataFloat(eDataNextLeftSlope), key);
        } else {
            WriteAutoKey(file, curve, index, key);
        }
    }
}

// ---- Reading keys

/// Files may hold slopes far from the segments around their key as automatic parameters, and edits would turn
/// them away.
void FreeFarTangents(KFCurve& curve)
{
    for (int key = 0; key < curve.KeyGetCount(); ++key) {
        if (key > 0 && curve.KeyGet(key - 1).IsTCB()) // has no room for the slope on the left
            continue;
        // The left tangent of a key that is not cubic belongs to the segment of the key before, so
        // that one is converted instead.
        if (KFarSlopes::IsFar(curve, key, true) || KFarSlopes::IsFar(curve, key, false))
            FixSlopes(curve, curve.KeyGet(key).IsCubic() ? key : key - 1, eTangentUserBreak);
    }
}

void DropNextLeftWeight(KFCurveKey* key)
{
    // In a TCB key the default weight would overwrite half of the bias.
    if (!key || key->IsTCB() || !(key->GetTangeantWeightMode() & eWeightedNextLeft))
        return;
    key->SetTangeantWeightMode(0, eWeightedNextLeft);
    key->SetDataDouble(eDataNextLeftWeight, KFCurveKey::kDefaultWeight);
}

/// Reads keys one after the other from the open record.
class KKeyReader
{
public:
    // The record must be open with nothing read from it yet, as the type of its first value serves
    // as the mark by which ReadKey finds the start of a key again.
    KKeyReader(KNyx& file, int version)
        : mFile(file), mVersion(version), mIsBinary(file.IsBinary()), mFirstType(file.FieldReadGetType())
    {
        // Gives every key read the default weights of one third; a key that is merely constructed
        // has zeros in their place.
        mBlankKey.Set(0, 0, 0, 0);
    }

    /// False for a damaged key. The key before it, if any, holds its left tangent.
    bool Read(KFCurveKey& key, KFCurveKey* previous)
    {
        char letter = 0;
        bool isGood = ReadKey(key, previous, letter);
        // A dropped key leaves the letter alone, so that it keeps describing the key that is
        // passed as previous.
        if (isGood)
            mPreviousLetter = letter;
        return isGood;
    }

private:
    // Only binary records tell types. For text this is always true, so a missing value cannot be
    // noticed and the letter is read as it comes.
    bool HasNext(char type) const { return !mIsBinary || mFile.FieldReadGetType() == type; }
    char ReadLetter(char missing) { return HasNext('C') ? mFile.FieldReadCH() : missing; }
    void ReadNumbers(KFCurveKey& key, int count)
    {
        for (int i = 0; i < count; ++i)
            key.SetDataFloat(EKFCurveDataIndex(i), float(mFile.FieldReadD()));
    }
    void ReadWeights(KFCurveKey& key);
    bool ReadKey(KFCurveKey& key, KFCurveKey* previous, char& letter);
    bool ReadTangents(KFCurveKey& key, KFCurveKey* previous);
    void ReadOldestTangents(KFCurveKey& key, KFCurveKey* previous, char letter);

    KNyx& mFile;
    int mVersion;
    bool mIsBinary;
    char mFirstType;
    KFCurveKey mBlankKey;
    char mPreviousLetter = 0;
};

bool KKeyReader::ReadKey(KFCurveKey& key, KFCurveKey* previous, char& letter)
{
    // Behind a damaged key, the next one begins where the type of the record's first value comes again.
    while (!HasNext(mFirstType) && mFile.FieldReadGetRemain() > 0) {
        if (HasNext('L'))
            mFile.FieldReadLL();
        else
            mFile.FieldReadD();
    }
    KTime time = mFile.FieldReadT();
    // A key out of order is still read to its end, so that the next one starts at the right value;
    // only then is false returned.
    bool isInOrder = time >= KTIME_MINUS_INFINITY && (!previous || time > previous->GetTime());
    if (!isInOrder)
        previous = nullptr; // must not change for a key that is dropped
    // The key is left as the caller made it, neither user nor automatic, so ReadKeys takes nothing
    // over from it.
    if (!HasNext('D') && !HasNext('F'))
        return false;
    key = mBlankKey;
    key.SetTime(time);
    key.SetValue(float(mFile.FieldReadD()));

    letter = ReadLetter(0);
    switch (letter) {
    case 'A':
    case 'C':
    case 'Z':
        key.SetInterpolation(eInterpolationConstant);
        if (mVersion >= 4004 && ReadLetter(0) == 'n')
            key.SetConstantMode(eConstantNext);
        break;
    case 'L':
        key.SetInterpolation(eInterpolationLinear);
        break;
    case 'U':
        key.SetInterpolation(eInterpolationCubic);
        // The tangents are on the left of the condition because they must be consumed even when
        // the key is dropped for its time.
        return ReadTangents(key, previous) && isInOrder;
    case 'B':
    case 'H':
    case 'I':
    case 'O':
    case 'R':
    case 'T':
        key.SetInterpolation(eInterpolationCubic);
        ReadOldestTangents(key, previous, letter);
        return isInOrder;
    default:
        return false;
    }
    // Only constant and linear keys get here. Before 4004 the automatic tangent that runs into
    // such a key has no parameter of its own, and 100 turns it along the segment.
    if (mVersion < 4004 && previous && previous->IsAuto())
        previous->SetDataFloat(eDataNextLeftSlope, 100);
    return isInOrder;
}

bool KKeyReader::ReadTangents(KFCurveKey& key, KFCurveKey* previous)
{
    char letter = ToAsciiLower(ReadLetter('a'));
    // Weights came with 4002, but the letters 'p' and 'q' bring them in any version.
    bool hasWeights = mVersion >= 4002 || letter == 'p' || letter == 'q';
    switch (letter) {
    case 'a':
        key.SetTangeantMode(eTangentAuto);
        hasWeights = false;
        if (mVersion >= 4002)
            DropNextLeftWeight(previous);
        if (mVersion == 4000)
            key.SetDataFloat(eDataNextLeftSlope, float(mFile.FieldReadD()));
        if (mVersion < 4004 && previous) {
            // Turns the right side along the straight segment before the key, as the counterpart
            // of 100 on a left side.
            if (previous->GetInterpolation() == eInterpolationLinear)
                key.SetDataFloat(eDataRightSlope, -100);
            // Before an automatic key this slot counts as a parameter, so a slope read with the
            // user key would be misunderstood.
            if (previous->IsUser())
                previous->SetDataFloat(eDataNextLeftSlope, 0);
        }
        break;
    case 'd':
        key.SetTangeantMode(eTangentAuto);
        key.SetDataFloat(eDataNextLeftSlope, float(mFile.FieldReadD()));
        if (mVersion >= 4002)
            DropNextLeftWeight(previous);
        break;
    case 'p':
    case 'q':
        key.SetTangeantMode(letter == 'p' ? eTangentAuto : eTangentAutoBreak);
        ReadNumbers(key, 2);
        break;
    case 's':
    case 'b':
        key.SetTangeantMode(letter == 's' ? eTangentUser : eTangentUserBreak);
        ReadNumbers(key, 2);
        // The slot now belongs to a user key and needs a slope. The key's own right slope is
        // taken, as if both sides were equal.
        if (mVersion < 4000 && previous && previous->IsAuto() && !previous->GetBreak())
            previous->SetDataFloat(eDataNextLeftSlope, key.GetDataFloat(eDataRightSlope));
        break;
    case 't':
        key.SetTangeantMode(eTangentTCB);
        ReadNumbers(key, 3);
        // Leaves before the weights: none are written for TCB keys, and the bias fills their
        // place.
        return true;
    default:
        return false;
    }

    if (hasWeights)
        ReadWeights(key);
    // The order of the conditions matters, since ReadLetter consumes a value: only automatic keys
    // have this letter.
    if (mVersion >= 4005 && key.IsAuto() && ReadLetter('n') == 'c')
        key.SetTangeantMode(key.GetTangeantMode() | eTangentClamp);
    if (letter != 'p' || !previous || previous->IsTCB() || (key.GetTangeantMode(true) & eTangentClamp))
        return true;

    // Sides that differ count as broken. A clamped key would change its shape with that.
    float left = 0;
    if (previous->IsCubic())
        left = previous->GetDataFloat(eDataNextLeftSlope);
    else if (previous->GetInterpolation() == eInterpolationLinear)
        left = 100;
    // Smooth sides are opposite numbers. After a linear key the left counts as 100, so a right of
    // -100 gives 0 and stays smooth, while a right of 0 gives 100 and is broken.
    key.SetBreak(std::abs(left + key.GetDataFloat(eDataRightSlope)) > 0.001f);
    return true;
}

void KKeyReader::ReadWeights(KFCurveKey& key)
{
    char letter = ReadLetter('n');
    if (letter == 'a' || letter == 'r') {
        key.SetTangeantWeightMode(eWeightedRight, eWeightedRight);
        key.SetDataDouble(eDataRightWeight, float(mFile.FieldReadD()));
    }
    if (letter == 'a' || letter == 'l') {
        key.SetTangeantWeightMode(eWeightedNextLeft, eWeightedNextLeft);
        key.SetDataDouble(eDataNextLeftWeight, float(mFile.FieldReadD()));
    }
}

void KKeyReader::ReadOldestTangents(KFCurveKey& key, KFCurveKey* previous, char letter)
{
    if (letter == 'T') {
        key.SetTangeantMode(eTangentTCB);
        ReadNumbers(key, 3);
    } else if (char kind = ToAsciiLower(ReadLetter(0)); kind == 'a') {
        key.SetTangeantMode(eTangentAuto);
    } else {
        key.SetTangeantMode(kind == 'b' ? eTangentUserBreak : eTangentUser);
        // A broken key has two numbers, the left slope first; otherwise one number serves both
        // sides. The left one goes to the key before, unless that is TCB and keeps its continuity
        // there.
        float left = float(mFile.FieldReadD());
        key.SetDataFloat(eDataRightSlope, kind == 'b' ? float(mFile.FieldReadD()) : left);
        if (previous && !previous->IsTCB())
            previous->SetDataFloat(eDataNextLeftSlope, left);
    }

    // Some keys hold the values at the ends of their tangents in place of slopes.
    if (mPreviousLetter != 'B' || !previous || !previous->IsUser())
        return;
    // Done only now, as the length of the segment is known once the next key is read. A tangent
    // spans a third of it: with a value of 2, an end at 5 and 1.5 seconds, the slope is (5 - 2) *
    // 3 / 1.5 = 6. The previous key is null for a key out of order, so no segment is converted
    // twice.
    double seconds = GetSecondsBetween(previous->GetTime(), key.GetTime());
    float right = previous->GetDataFloat(eDataRightSlope) - previous->GetValue();
    float left = letter == 'B' ? previous->GetDataFloat(eDataNextLeftSlope) - key.GetValue() : 0;
    previous->SetDataFloat(eDataRightSlope, float(right * 3 / seconds));
    previous->SetDataFloat(eDataNextLeftSlope, float(left * -3 / seconds));
}

} // namespace

bool KFCurve::NyxStore(KNyx* file, bool onlyDefaults, bool withColor, bool olderKeyVersion)
{
    // Always written and always first, because reading a curve starts by finding this field.
    file->FieldWriteD("Default", mValue);
    if (onlyDefaults)
        return true;
    if (int count = KeyGetCount(); count > 0) {
        file->FieldWriteI("KeyVer", olderKeyVersion ? kOlderKeyVersion : kKeyVersion);
        file->FieldWriteI("KeyCount", count);
        file->FieldWriteBegin("Key");
        KFCurve settled;
        // The copy is made at the first pair of keys that needs it, and its keys then end the
        // loop. Without such a pair it stays empty and the steps below do nothing.
        for (int i = 0; i + 1 < count && settled.KeyGetCount() == 0; ++i) {
            if (IsJump(KeyGetTime(i), KeyGetTime(i + 1)) || (olderKeyVersion && LosesLeftSlope(*this, i + 1)))
                settled.CopyFrom(*this);
        }
        SettleJumps(settled);
        // Runs after the jumps are settled, as that may change which keys turn into user keys.
        for (int i = 1; olderKeyVersion && i < settled.KeyGetCount(); ++i) {
            if (LosesLeftSlope(settled, i))
                FreeTCBs(settled, i);
        }
        // If copying did not bring all keys, the counts differ and the curve's own keys are
        // written as they are.
        for (int i = 0; i < count; ++i)
            WriteKey(*file, settled.KeyGetCount() == count ? settled : *this, i, olderKeyVersion);
        file->FieldWriteEnd();
        WriteExtrapolation(*file, "Pre-Extrapolation", mPre.mMode, mPre.mCount);
        WriteExtrapolation(*file, "Post-Extrapolation", mPost.mMode, mPost.mCount);
    }
    if (withColor) {
        double color[] = {mColor[0], mColor[1], mColor[2]};
        file->FieldWrite3D("Color", color);
    }
    return true;
}

KFCurve* KFCurveCreate(KNyx* file, KFCurve* curve, bool onlyDefaults, bool withColor)
{
    // Without this field nothing is created or changed. A curve passed in is filled and returned;
    // otherwise the caller gets a new one to own.
    if (!file->FieldReadBegin("Default"))
        return nullptr;
    std::unique_ptr<KFCurve> created(curve ? nullptr : new KFCurve);
    (curve ? curve : created.get())->NyxInternalRetrieve(file, onlyDefaults, withColor);
    return curve ? curve : created.release();
}

KFCurve* KFCurveCreate(KNyx* file, bool onlyDefaults, bool withColor)
{
    return KFCurveCreate(file, nullptr, onlyDefaults, withColor);
}

bool KFCurve::NyxRetrieve(KNyx* file, bool onlyDefaults, bool withColor)
{
    return file->FieldReadBegin("Default") && NyxInternalRetrieve(file, onlyDefaults, withColor);
}

bool KFCurve::NyxInternalRetrieve(KNyx* file, bool onlyDefaults, bool withColor)
{
    // The caller must have opened the "Default" field; it is read and closed here.
    KeyClear();
    SetValue(float(file->FieldReadD()));
    file->FieldReadEnd();
    if (onlyDefaults)
        return true;

    int version = file->FieldReadI("KeyVer");
    int count = file->FieldReadI("KeyCount");
    if (count > 0) {
        if (file->FieldReadBegin("Key")) {
            ReadKeys(*file, version, count);
            file->FieldReadEnd();
        }
        if (ReadExtrapolation(*file, "Pre-Extrapolation", mPre.mMode, mPre.mCount))
            KeyChanged(eEventEditOther, -1);
        if (ReadExtrapolation(*file, "Post-Extrapolation", mPost.mMode, mPost.mCount))
            KeyChanged(eEventEditOther, -1);
    }
    if (withColor && file->FieldReadBegin("Color")) {
        for (float& part : mColor)
            part = float(file->FieldReadD());
        file->FieldReadEnd();
    }
    return true;
}

void KFCurve::ReadKeys(KNyx& file, int version, int count)
{
    KFCurveModification modification(*this);
    // The count comes from the file: a key has at least three values.
    mKeys.Reserve(std::min(count, file.FieldReadGetRemain() / 3));
    KKeyReader reader(file, version);
    for (int read = 0; read < count && file.FieldReadGetRemain() > 0; ++read) {
        KFCurveKey key;
        // Taken anew in each round: dropped keys do not advance it, and OpenGap may move the keys,
        // which would leave an older pointer to the previous key dangling.
        int index = KeyGetCount();
        KFCurveKey* previous = index > 0 ? &mKeys[index - 1] : nullptr;
        if (reader.Read(key, previous)) {
            if (!mKeys.OpenGap(index, 1))
                break;
            // Assigned as a whole, since the gap holds whatever was there before.
            mKeys[index] = key;
        } else if (previous && (previous->IsUser() || previous->IsAuto()) && (key.IsUser() || key.IsAuto())) {
            // Dropped for its time: what it holds of the next key goes to the key that takes its place.
            previous->SetDataFloat(eDataNextLeftSlope, key.GetDataFloat(eDataNextLeftSlope));
            previous->SetDataDouble(eDataNextLeftWeight, key.GetDataDouble(eDataNextLeftWeight));
            previous->SetTangeantWeightMode(key.GetTangeantWeightMode(), eWeightedNextLeft);
        }
    }
    if (version < 4000 && KeyGetCount() > 0)
        RepairOldTangents();
    FreeFarTangents(*this);
    // The keys went straight into the storage, so one event reports them all, after the repairs.
    if (KeyGetCount() > 0)
        AddEvent(eEventKeyAdd | eEventKey, 0, KeyGetCount() - 1, KeyGetCount());
}

/// The first versions left out tangents that the neighbours told.
void KFCurve::RepairOldTangents()
{
    // Needs at least one key, which ReadKeys checks. Three passes follow, and the direction of
    // each decides how far a change spreads.
    int last = KeyGetCount() - 1;
    auto setUser = [&](int index, float right, float nextLeft, unsigned mode = eTangentUser) {
        mKeys[index].SetInterpolation(eInterpolationCubic);
        mKeys[index].SetTangeantMode(mode);
        mKeys[index].SetDataFloat(eDataRightSlope, right);
        mKeys[index].SetDataFloat(eDataNextLeftSlope, nextLeft);
    };
    auto isSmoothAuto = [&](int index) { return mKeys[index].IsAuto() && !KeyGetBreak(index); };

    mKeys[last].SetInterpolation(eInterpolationCubic);
    mKeys[last].SetTangeantMode(eTangentAuto);
    // Going backwards, each key sees the one before it as it was read and the one behind it
    // already repaired.
    for (int i = last; i > 0; --i) {
        KFCurveKey& key = mKeys[i];
        const KFCurveKey& previous = mKeys[i - 1];
        if (previous.IsTCB() && key.IsUser()) {
            key.SetBreak(true);
        } else if (previous.IsTCB() && key.GetInterpolation() == eInterpolationLinear) {
            // With the segment's slope at both ends the cubic segment stays straight, and the
            // break lets the left side keep the TCB slope.
            float slope = KeyGetRightDerivative(i);
            setUser(i, slope, slope, eTangentUserBreak);
        } else if (isSmoothAuto(i)) {
            // With last = 5, key 5 gets 0, key 4 the slope of its own segment, and key 3 the
            // repaired right slope of key 4.
            float next = i == last       ? 0
                         : i == last - 1 ? float(GetSegmentSlope(*this, i))
                                         : KeyGetRightDerivative(i + 1);
            if (previous.IsUser()) {
                setUser(i, previous.GetDataFloat(eDataNextLeftSlope), next);
            } else if (previous.IsTCB()) {
                // Takes the previous key's TCB parameters so that KeyGetLeftDerivative works out a
                // TCB slope. Any key but the last then becomes a user key with that slope on its
                // right.
                key.SetTCB(key.GetTime(), key.GetValue(), previous.GetDataFloat(eDataTCBTension),
                           previous.GetDataFloat(eDataTCBContinuity), previous.GetDataFloat(eDataTCBBias));
                if (i < last)
                    setUser(i, KeyGetLeftDerivative(i), next);
            } else if (previous.GetInterpolation() == eInterpolationConstant) {
                setUser(i, 0, next);
            }
        }
    }
    // Fixes only the last automatic key of each run: in automatic, automatic, user it is the
    // second. Going backwards, each converted key would make the one before it qualify too.
    for (int i = 1; i <= last; ++i) {
        if (isSmoothAuto(i - 1) && !isSmoothAuto(i))
            setUser(i - 1, KeyGetRightDerivative(i - 1), KeyGetRightDerivative(i));
    }
    // Backwards again, so that of several TCB keys behind a user key only the first is converted.
    // Forwards, each new user key would draw in the next.
    for (int i = last; i > 0; --i) {
        // A copy, which keeps the TCB parameters at hand for the next key's slope, whatever
        // happens to the stored key.
        KFCurveKey key = mKeys[i];
        if (!key.IsTCB() || !mKeys[i - 1].IsUser())
            continue;
        float next = i == last              ? 0
                     : mKeys[i + 1].IsTCB() ? KeyGetLeftDerivative(i + 1)
                                            : GetLeftTCBSlope(*this, i + 1, key);
        setUser(i, KeyGetRightDerivative(i), next, eTangentUserBreak);
    }
}

} // namespace nyxsdk_cm_infra
