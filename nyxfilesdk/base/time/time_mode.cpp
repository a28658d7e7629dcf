/*
 * Converts between a KTime's count of ticks and hours, minutes, seconds, frames, fields and
 * hundredths of a frame, and keeps the global time mode and protocol. GetModeTicks turns a mode
 * into the ticks of its second and frame, the default mode by way of the global one; SetTime
 * builds a time from these and Split takes one apart for the getters. The custom row and the
 * global settings are shared variables without a lock, and even a lookup by name can change the
 * custom rate that later calls use.
 */
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/time_value.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Two tables know the time modes: kModeTicks by their numbers, for all arithmetic, and gModes in the order in
// which users choose from them, with their names. A second of the NTSC modes is longer than others by a
// thousandth.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int64_t kSecond = KTime::kTicksPerSecond;
// Divides evenly by 30 but not by 24, which leaves the half tick that TimeOfFrames makes up for.
constexpr int64_t kNtscSecond = 46'232'350'020;

/// How a mode divides time. A minute has 60 of its seconds.
struct ModeTicks
{
    int64_t mSecond;
    int64_t mFrame;
    bool mHasFields;
    bool mDropsFrames; // labels 0 and 1 of each minute are left out, but for every tenth minute

    // Rounded up, so that a frame never splits into more than two fields: of 1,926,347,917 ticks a
    // field takes 963,173,959. With the half rounded down, the last tick of the frame would count
    // as a third field.
    int64_t Field() const { return (mFrame + 1) / 2; }
};

// 1800 labels less two. Ten minutes have 1800 + 9 * 1798 = 17982 frames, as the first of them
// keeps all its labels.
constexpr int64_t kDropMinuteFrames = 1798;
constexpr int64_t kDropTenMinutesFrames = 17982;

// clang-format off
constexpr ModeTicks kModeTicks[] = { // by mode, from eFrames120 to eFrames23976
    {kSecond,     kSecond / 120,    false, false},
    {kSecond,     kSecond / 100,    false, false},
    {kSecond,     kSecond / 60,     false, false},
    {kSecond,     kSecond / 50,     false, false},
    {kSecond,     kSecond / 48,     false, false},
    {kSecond,     kSecond / 30,     true,  false},
    {kSecond,     kSecond / 30,     true,  true},
    {kNtscSecond, kNtscSecond / 30, true,  true},
    {kNtscSecond, kNtscSecond / 30, true,  false},
    {kSecond,     kSecond / 25,     true,  false},
    {kSecond,     kSecond / 24,     false, false},
    {kSecond,     kSecond / 1000,   false, false},
    {kNtscSecond, kNtscSecond / 24, true,  false},
};

// The custom row points here, so rewriting the buffer changes that row's rate text.
constinit char gCustomRate[20] = "";

// In the order of the list that users choose from. The last row alone ever changes.
constinit KTimeModeObject gModes[] = {
    // rate        rate text     mode                   old name          protocols
    {1000.0,       "1000",       KTime::eFrames1000,    11, "1000 fps",   3, true,  true,  kSecond / 1000},
    {120.0,        "120",        KTime::eFrames120,     8,  "120 fps",    3, true,  true,  kSecond / 120},
    {100.0,        "100",        KTime::eFrames100,     7,  "100 fps",    3, true,  true,  kSecond / 100},
    {60.0,         "60",         KTime::eFrames60,      6,  "60 fps",     3, true,  true,  0},
    {50.0,         "50",         KTime::eFrames50,      5,  "50 fps",     3, true,  true,  0},
    {48.0,         "48",         KTime::eFrames48,      3,  "48 fps",     3, true,  false, 0},
    {30.0,         "30",         KTime::eFrames30,      3,  "30 fps",     3, true,  true,  0},
    {29.97002617,  "29.97 drop", KTime::eNtscDropFrame, 4,  "NTSC Drop",  3, true,  true,  0},
    {29.97002617,  "29.97 full", KTime::eNtscFullFrame, 9,  "NTSC Full",  3, true,  true,  0},
    {25.0,         "25",         KTime::ePal,           2,  "PAL",        3, true,  true,  0},
    {24.0,         "24",         KTime::eFrames24,      1,  "24 fps",     3, true,  true,  0},
    {30.0,         "30 Drop",    KTime::eFrames30Drop,  10, "30 Drop",    0, true,  true,  0},
    {23.976020936, "23.976",     KTime::eFrames23976,   10, "23.976 fps", 3, true,  false, 0},
    {12.5,         gCustomRate,  KTime::eCustom,        10, "Custom",     3, false, false, kSecond * 2 / 25},
};
// clang-format on

constexpr int kFrames30Row = 6;
// KTime_GetControlStringList also counts on the custom row being last: its name is the one written
// without a separator after it.
constinit KTimeModeObject& gCustomMode = std::end(gModes)[-1];

constinit KTimeModeObject* gsTimeObject = &gModes[kFrames30Row]; // null after an unknown mode was set
// The mode last passed to MakeGlobal, known or not. KTime_GetGlobalTimeMode answers from
// gsTimeObject instead, so the two can differ after an unknown mode.
constinit KTime::ETimeMode gsGlobalTimeMode = KTime::eFrames30;
constinit KTime::ETimeProtocol gsGlobalTimeProtocol = KTime::eFrameCount;

KTimeModeObject* FindMode(KTime::ETimeMode mode)
{
    // eDefaultMode has no row, so it gives null like an unknown mode.
    KTimeModeObject* row = std::ranges::find(gModes, mode, &KTimeModeObject::mTimeMode);
    return row == std::end(gModes) ? nullptr : row;
}

/// The ticks of a frame of this rate, 0 for a rate that gives none.
double TicksPerFrame(double frameRate)
{
    double ticks = 1000.0 / frameRate * double(KTime::kTicksPerMilliSecond);
    // A rate of 0 gives infinity, a negative one less than 1, and NaN fails the comparisons, so
    // they all end as 0. The upper limit keeps a later conversion to int64_t defined.
    return ticks >= 1 && ticks < 0x1p63 ? ticks : 0;
}

/// A frame of the custom mode. Without a rate of its own the global mode's row decides.
int64_t GetOneFrameValue(KTime::ETimeMode mode, double frameRate)
{
    if (mode != KTime::eDefaultMode) {
        if (double ticks = TicksPerFrame(frameRate))
            return int64_t(ticks);
    }
    // Few rows hold a frame of their own. With a global mode of 120 fps its kSecond / 120 is used;
    // the row for 30 fps holds 0, so the custom row's frame steps in.
    int64_t value = KTime_GetGlobalTimeModeObject()->mOneFrameValue;
    return value ? value : gCustomMode.mOneFrameValue;
}

/// False for an unknown mode.
bool GetModeTicks(KTime::ETimeMode mode, double frameRate, ModeTicks& ticks)
{
    KTime::ETimeMode used = mode == KTime::eDefaultMode ? KTime::GetGlobalTimeMode() : mode;
    // GetOneFrameValue gets mode, not used: a custom mode reached through eDefaultMode ignores
    // frameRate and takes the frame stored in its row.
    if (used == KTime::eCustom)
        ticks = {kSecond, GetOneFrameValue(mode, frameRate), false, false};
    else if (used >= KTime::eFrames120 && used <= KTime::eFrames23976)
        ticks = kModeTicks[used - 1];
    else
        return false;
    return true;
}

// The half ticks are rounded up: frames 1, 2, 3 and 4 gain 1, 1, 2 and 2 ticks, and 24 frames gain
// 12, which makes exactly kNtscSecond.
KTime TimeOfFrames(int64_t frame, const ModeTicks& ticks)
{
    // A frame of 23.976 frames per second lasts half a tick more than the table holds.
    bool hasHalfTicks = ticks.mSecond == kNtscSecond && ticks.mFrame == kNtscSecond / 24;
    return KTime(ticks.mFrame) * frame + KTime(hasHalfTicks ? (frame + 1) / 2 : 0);
}

// Counts the real frames before a label. 0:01:00.02 is frame 1800, right after 0:00:59.29, and
// 0:01:01.00 is 1800 + 30 - 2 = 1828, because the first second of that minute has only 28 frames.
KTime TimeOfDropFrameLabel(int64_t hour, int64_t minute, int64_t second, int64_t frame, int64_t field,
                           const ModeTicks& ticks)
{
    int64_t minuteOfTen = minute % 10;
    int64_t frames = second * 30 + frame;
    if (minuteOfTen != 0) {
        // The labels left out name the same frame as the first one after them.
        int64_t frameOfSecond = std::max<int64_t>(0, second == 0 ? frame - 2 : frame);
        frames = (minuteOfTen - 1) * kDropMinuteFrames + 1800 + frameOfSecond +
                 (second >= 1 ? 30 * second - 2 : 0);
    }
    frames += (hour * 6 + minute / 10) * kDropTenMinutesFrames;
    return KTime(ticks.mFrame) * frames + KTime(ticks.Field()) * field;
}

// As Split fills it, only the hour can be negative. The residual is in hundredths of a frame and
// includes the field.
struct TimeParts
{
    int64_t mHour = 0, mMinute = 0, mSecond = 0, mFrame = 0, mField = 0, mResidual = 0;
};

bool Split(int64_t time, KTime::ETimeMode mode, double frameRate, TimeParts& parts)
{
    ModeTicks ticks;
    if (!GetModeTicks(mode, frameRate, ticks))
        return false;

    auto take = [&time](int64_t unit) {
        int64_t count = time / unit;
        time -= count * unit;
        return count;
    };
    int64_t frame = ticks.mFrame;
    int64_t hour = ticks.mDropsFrames ? 6 * kDropTenMinutesFrames * frame : 3600 * ticks.mSecond;
    parts.mHour = take(hour);
    // Rounds down rather than towards 0: one tick before 0 is hour -1 with 59 minutes and 59
    // seconds, so the parts below the hour never turn negative.
    if (time < 0) {
        --parts.mHour;
        time += hour;
    }
    int64_t tenMinutes = 0;
    if (ticks.mDropsFrames) {
        tenMinutes = take(kDropTenMinutesFrames * frame);
        // Puts back the two labels left out in each minute after the first of the ten, so that
        // plain division yields labels. Frame 1799 gains none and reads 00:59.29; for frame 1800,
        // (1800 - 2) / 1798 = 1 makes it 1802, which reads 01:00.02.
        time += (time - 2 * frame) / (kDropMinuteFrames * frame) * 2 * frame;
    }
    parts.mMinute = tenMinutes * 10 + take(60 * ticks.mSecond);
    parts.mSecond = take(ticks.mSecond);
    parts.mFrame = take(frame);
    parts.mField = ticks.mHasFields ? take(ticks.Field()) : 0;
    // Three quarters of a frame are field 1 and a rest of one quarter: 50 + 25 = 75.
    parts.mResidual = parts.mField * 50 + time * 100 / frame;
    return true;
}

// For an unknown mode the parts stay 0, and so do the answers of the getters that are not
// cumulative.
TimeParts Split(int64_t time, KTime::ETimeMode mode, double frameRate)
{
    TimeParts parts;
    Split(time, mode, frameRate, parts);
    return parts;
}

/// The count of whole ticks in a frame; 0 for a rate that is not valid.
int64_t GetWholeTicks(double frameRate)
{
    // Rates below 1 and NaN fail the comparison; a frame that would need a fraction of a tick is
    // refused below.
    double ticks = frameRate >= 1.0 ? TicksPerFrame(frameRate) : 0;
    return ticks == std::floor(ticks) ? int64_t(ticks) : 0;
}

bool KTime_SetCustomFrameRate(KTimeModeObject* row, double frameRate)
{
    int64_t ticks = GetWholeTicks(frameRate);
    // Other rows are refused here, so MakeGlobal may pass whichever row it found. A rate that is
    // not valid leaves the previous one in place.
    if (row->mTimeMode != KTime::eCustom || ticks == 0)
        return false;
    row->mFrameRate = frameRate;
    row->mOneFrameValue = ticks;
    // The text must fit the 20 bytes of gCustomRate with its closing zero.
    std::strcpy(gCustomRate, KNumberText::General(frameRate, 6).Buffer());
    return true;
}

void MakeGlobal(KTime::ETimeMode mode, double frameRate)
{
    gsGlobalTimeMode = mode;
    // An unknown mode leaves null here, which KTime_GetGlobalTimeModeObject replaces at the next
    // use.
    gsTimeObject = FindMode(mode);
    if (gsTimeObject)
        KTime_SetCustomFrameRate(gsTimeObject, frameRate);
}

/// The rows that a list leaves out; an unknown protocol leaves out those that none offers.
bool IsHidden(const KTimeModeObject& row, KTime::ETimeProtocol protocol)
{
    // A known protocol tests its own bit, another one tests them all. The row "30 Drop" has no bit
    // set and is therefore hidden from every list.
    bool isKnown = protocol == KTime::eTimecode || protocol == KTime::eFrameCount;
    return !(row.mProtocolMask & (isKnown ? 1u << protocol : ~0u));
}

} // namespace

void KTime::SetTime(int hour, int minute, int second, int frame, int field, ETimeMode mode, double frameRate)
{
    ModeTicks ticks;
    // An unknown mode leaves the time as it was.
    if (!GetModeTicks(mode, frameRate, ticks))
        return;
    if (ticks.mDropsFrames) {
        *this = TimeOfDropFrameLabel(hour, minute, second, frame, field, ticks);
        return;
    }
    // Widened before the multiplication, since a large hour would overflow an int.
    int64_t seconds = (int64_t(hour) * 60 + minute) * 60 + second;
    *this = KTime(ticks.mSecond) * seconds + TimeOfFrames(frame, ticks);
    if (ticks.mHasFields)
        *this += KTime(ticks.Field()) * field;
}

void KTime::SetTime(int hour, int minute, int second, int frame, int field, int residual, ETimeMode mode,
                    double frameRate)
{
    SetTime(hour, minute, second, frame, field, mode, frameRate);
    // Rounded up because Split rounds down. A quarter of 1,541,078,334 ticks is 385,269,583.5:
    // stored as 385,269,584 it reads back as 25, while 385,269,583 would read back as 24.
    if (residual) {
        KTime hundredfold;
        hundredfold.SetTime(0, 0, 0, residual, 0, mode, frameRate);
        *this += (hundredfold + 99) / 100;
    }
}

bool KTime::GetTime(int64_t& hour, int64_t& minute, int64_t& second, int64_t& frame, int64_t& field,
                    int64_t& residual, ETimeMode mode, double frameRate) const
{
    TimeParts parts;
    if (!Split(mTicks, mode, frameRate, parts))
        return false;
    hour = parts.mHour;
    minute = parts.mMinute;
    second = parts.mSecond;
    frame = parts.mFrame;
    field = parts.mField;
    residual = parts.mResidual;
    return true;
}

// The cumulative count uses clock seconds whatever the mode, and cuts towards 0. One tick before 0
// is therefore cumulative hour 0, but hour -1 when split.
int64_t KTime::GetHour(bool cumulative, ETimeMode mode, double frameRate) const
{
    return cumulative ? mTicks / (3600 * kSecond) : Split(mTicks, mode, frameRate).mHour;
}

int64_t KTime::GetMinute(bool cumulative, ETimeMode mode, double frameRate) const
{
    return cumulative ? mTicks / (60 * kSecond) : Split(mTicks, mode, frameRate).mMinute;
}

int64_t KTime::GetSecond(bool cumulative, ETimeMode mode, double frameRate) const
{
    return cumulative ? mTicks / kSecond : Split(mTicks, mode, frameRate).mSecond;
}

// Unlike hours, minutes and seconds, the cumulative count of frames depends on the mode; an
// unknown one gives 0.
int64_t KTime::GetFrame(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (!cumulative)
        return Split(mTicks, mode, frameRate).mFrame;
    ModeTicks ticks;
    return GetModeTicks(mode, frameRate, ticks) ? mTicks / ticks.mFrame : 0;
}

int64_t KTime::GetField(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (!cumulative)
        return Split(mTicks, mode, frameRate).mField;
    ModeTicks ticks;
    // A custom frame can be a single tick, whose half is 0 and must not become the divisor.
    return GetModeTicks(mode, frameRate, ticks) ? mTicks / std::max<int64_t>(1, ticks.mFrame / 2) : 0;
}

int64_t KTime::GetResidual(ETimeMode mode, double frameRate) const
{
    return Split(mTicks, mode, frameRate).mResidual;
}

KTime KTime::GetFramedTime(bool round) const
{
    ModeTicks ticks;
    // This cannot fail, so ticks is set: the global mode comes from a row of gModes, and
    // GetModeTicks knows all of those.
    GetModeTicks(eDefaultMode, 0.0, ticks);
    KTime before = TimeOfFrames(mTicks / ticks.mFrame, ticks);
    KTime after = before + TimeOfFrames(1, ticks);
    // For times from 0 up, a time exactly halfway between two frames goes to the later one.
    return !round || *this - before < after - *this ? before : after;
}

// The lower end belongs to the span and the upper one does not, whichever way the span runs.
bool KTimeSpan::operator&(const KTime& time) const
{
    return GetDirection() > 0 ? mStart <= time && time < mStop : mStop <= time && time < mStart;
}

KTimeSpan KTimeSpan::operator&(const KTimeSpan& other) const
{
    if (GetDirection() != other.GetDirection())
        return {};
    // For forward spans the later start and the earlier stop count. Spans that only touch, such as
    // 0 to 5 and 5 to 9, share an empty one at 5.
    KTimeSpan shared(std::max(mStart, other.mStart), std::min(mStop, other.mStop));
    if (GetDirection() > 0)
        return shared.mStart > shared.mStop ? KTimeSpan() : shared;
    // A backward span starts at its upper end, so the roles swap: 10 to 2 and 8 to 0 share 8 to 2.
    shared.Set(std::min(mStart, other.mStart), std::max(mStop, other.mStop));
    return shared.mStart < shared.mStop ? KTimeSpan() : shared;
}

KTimeModeObject* KTime_GetGlobalTimeModeObject()
{
    // After an unknown mode this getter changes state: 30 fps becomes the global row, and a custom
    // rate set before is lost.
    if (!gsTimeObject) {
        gsTimeObject = &gModes[kFrames30Row];
        KTime_SetCustomFrameRate(&gCustomMode, 12.5);
        // Setting the rate has just written its text, which the row does not have at the start
        // either.
        gCustomRate[0] = 0;
    }
    return gsTimeObject;
}

KTime::ETimeMode KTime_GetGlobalTimeMode() { return KTime_GetGlobalTimeModeObject()->mTimeMode; }

void KTime_SetGlobalTimeMode(KTime::ETimeMode mode, double frameRate)
{
    // The custom mode goes through even when it is already set, since its rate may be a new one.
    if (mode == KTime::eCustom || mode != gsGlobalTimeMode)
        MakeGlobal(mode, frameRate);
}

KTime::ETimeMode KTime::GetGlobalTimeMode() { return KTime_GetGlobalTimeMode(); }

void KTime::SetGlobalTimeMode(ETimeMode mode, double frameRate)
{
    // Here the mode alone decides: while the custom mode is the global one, setting it again does
    // not change its rate.
    if (mode != KTime_GetGlobalTimeMode())
        MakeGlobal(mode, frameRate);
}

KTime::ETimeProtocol KTime::GetGlobalTimeProtocol() { return gsGlobalTimeProtocol; }
void KTime::SetGlobalTimeProtocol(ETimeProtocol protocol) { gsGlobalTimeProtocol = protocol; }
KTime::ETimeProtocol KTime_GetGlobalTimeFormat() { return gsGlobalTimeProtocol; }
void KTime_SetGlobalTimeFormat(KTime::ETimeProtocol protocol) { gsGlobalTimeProtocol = protocol; }

// eDefaultMode gets 30 here like an unknown mode; KTime::GetFrameRate resolves it to the global
// mode first.
double KTime_GetFrameRate(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindMode(mode);
    return row ? row->mFrameRate : 30.0;
}

double KTime::GetFrameRate(ETimeMode mode)
{
    return KTime_GetFrameRate(mode == eDefaultMode ? GetGlobalTimeMode() : mode);
}

// Modes are tried in the order of their numbers and the first within the precision wins, not the
// nearest. With a precision of 0.05, a rate of 29.97 gives eFrames30, which comes before the NTSC
// modes.
KTime::ETimeMode KTime::ConvertFrameRateToTimeMode(double frameRate, double precision)
{
    for (int mode = eFrames120; mode <= eCustom; ++mode) {
        double rate = KTime_GetFrameRate(ETimeMode(mode));
        if (rate - precision <= frameRate && frameRate <= rate + precision)
            return ETimeMode(mode);
    }
    return eDefaultMode;
}

// The text belongs to the table, so callers must not write to it. That of the custom mode changes
// with its rate.
char* KTime_GetGlobalFrameRateString(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindMode(mode);
    return const_cast<char*>(row ? row->mFrameRateString : "");
}

char* KTime_GetGlobalTimeModeString(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindMode(mode);
    return const_cast<char*>(row ? row->mTimeModeName : "");
}

char* KTime_GetTimeModeName(int mode) { return KTime_GetGlobalTimeModeString(KTime::ETimeMode(mode)); }

int KTime_GetOldTimeModeCorrespondance(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindMode(mode);
    return row ? row->mOldValue : 3;
}

KTime::ETimeMode KTime_GetTimeModeFromOldValue(int oldValue)
{
    for (const KTimeModeObject& row : gModes) {
        // Several modes share an old value, such as 48 and 30 fps with 3, so a flag marks the rows
        // that may answer.
        if (row.mOldValue == oldValue && row.mIsOldValueTarget)
            return row.mTimeMode;
    }
    return KTime::eFrames30;
}

static KTime::ETimeMode KTime_FindTimeModeByName(const char* text)
{
    std::string_view name = KString::ViewOf(text);
    for (const KTimeModeObject& row : gModes) {
        if (name == row.mFrameRateString || name == row.mTimeModeName)
            return row.mTimeMode;
    }
    // Text that matches no row is taken as a rate and stored in the custom row, which changes it
    // for everyone. When the rate is refused the row keeps its old one, and the answer is still
    // eCustom.
    double frameRate = 0.0;
    ParseNumber(name, frameRate);
    KTime_SetCustomFrameRate(&gCustomMode, frameRate);
    return KTime::eCustom;
}

KTime::ETimeMode KTime_GetTimeModeFromFrameRate(const char* text) { return KTime_FindTimeModeByName(text); }

// The caller's buffer must hold the whole list, names with "~" between them: 102 bytes with the
// closing zero.
void KTime_GetControlStringList(char* buffer, KTime::ETimeProtocol protocol)
{
    *buffer = 0;
    if (protocol != KTime::eTimecode && protocol != KTime::eFrameCount)
        return;
    for (const KTimeModeObject& row : gModes) {
        if (IsHidden(row, protocol))
            continue;
        buffer = stpcpy(buffer, row.mTimeModeName);
        if (&row != &gCustomMode)
            buffer = stpcpy(buffer, "~");
    }
}

// The position among the rows that the global protocol shows: 23.976 is row 12, but gets 11
// because "30 Drop" before it is hidden. A hidden or unknown mode gets 0, like the first row.
int KTime_GetFrameRateStringListIndex(KTime::ETimeMode mode)
{
    int index = 0;
    for (const KTimeModeObject& row : gModes) {
        bool isHidden = IsHidden(row, gsGlobalTimeProtocol);
        if (row.mTimeMode == mode)
            return isHidden ? 0 : index;
        index += !isHidden;
    }
    return 0;
}

bool KTime_IsValidCustomFramerate(double frameRate) { return GetWholeTicks(frameRate) != 0; }

bool KTime_GetNearestCustomFramerate(double frameRate, double& nearest)
{
    // NaN passes through this, but fails the loop's condition, so the answer is false and nearest
    // stays untouched.
    frameRate = std::max(frameRate, 1.0);
    while (frameRate < 6000.0) {
        if (KTime_IsValidCustomFramerate(frameRate)) {
            nearest = frameRate;
            return true;
        }
        // Searches upwards only, through whole rates after the first try: 29.5 is followed by 30,
        // then 31.
        frameRate = std::floor(frameRate + 1.0);
    }
    return false;
}

} // namespace nyxsdk_cm_infra
