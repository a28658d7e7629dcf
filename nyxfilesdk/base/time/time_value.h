#pragma once

#include "nyxfilesdk/base/api.h"

#include <compare>
#include <concepts>
#include <cstdint>

namespace nyxsdk_cm_infra
{

// The infinite times are plain tick counts: arithmetic does not treat them specially.
inline constexpr int64_t KTIME_PLUS_INFINITY = INT64_MAX;
inline constexpr int64_t KTIME_MINUS_INFINITY = -INT64_MAX;

/// A time: one signed count of ticks. Sums and products wrap.
class NYXSDK_API KTime
{
public:
    enum ETimeMode : int {
        eDefaultMode, // the global time mode
        eFrames120,
        eFrames100,
        eFrames60,
        eFrames50,
        eFrames48,
        eFrames30,
        eFrames30Drop,
        eNtscDropFrame,
        eNtscFullFrame,
        ePal,
        eFrames24,
        eFrames1000,
        eFrames23976,
        eCustom,
    };

    /// How times are written: as hours, minutes, seconds and frames, or as a count of frames.
    enum ETimeProtocol : int { eTimecode, eFrameCount, eDefaultProtocol };

    static constexpr int64_t kTicksPerSecond = 46'186'158'000;
    static constexpr int64_t kTicksPerMilliSecond = kTicksPerSecond / 1000;

    constexpr KTime(int64_t ticks = 0) : mTicks(ticks) {}
    KTime(std::floating_point auto) = delete; // ticks or seconds? SetSecondDouble takes seconds
    constexpr void Set(int64_t ticks) { mTicks = ticks; }
    constexpr int64_t Get() const { return mTicks; }

    constexpr void SetMilliSeconds(int64_t ms) { *this = KTime(kTicksPerMilliSecond) * ms; }
    constexpr int64_t GetMilliSeconds() const { return mTicks / kTicksPerMilliSecond; }
    /// For the time of a frame call SetTime: frame / 30.0 may come out a tick before it, where KeyAdd makes a
    /// second key. A time out of range becomes infinite.
    constexpr void SetSecondDouble(double seconds)
    {
        double ticks = double(kTicksPerSecond) * seconds;
        if (ticks > -0x1p63 && ticks < 0x1p63)
            mTicks = int64_t(ticks);
        else
            mTicks = ticks > 0 ? KTIME_PLUS_INFINITY : ticks < 0 ? KTIME_MINUS_INFINITY : 0;
    }
    constexpr double GetSecondDouble() const { return double(mTicks) / double(kTicksPerSecond); }

    friend constexpr auto operator<=>(const KTime& a, const KTime& b) = default;
    constexpr KTime& operator+=(KTime other) { return *this = *this + other; }
    constexpr KTime& operator-=(KTime other) { return *this = *this - other; }
    constexpr KTime& operator++() { return *this += 1; }
    constexpr KTime& operator--() { return *this -= 1; }
    constexpr KTime operator++(int) { return ++*this - 1; }
    constexpr KTime operator--(int) { return --*this + 1; }
    friend constexpr KTime operator+(KTime a, KTime b) { return int64_t(a.Wrapping() + b.Wrapping()); }
    friend constexpr KTime operator-(KTime a, KTime b) { return int64_t(a.Wrapping() - b.Wrapping()); }
    friend constexpr KTime operator*(KTime a, KTime b) { return int64_t(a.Wrapping() * b.Wrapping()); }
    friend constexpr KTime operator*(KTime a, std::integral auto n) { return a * KTime(int64_t(n)); }
    /// Rounds toward 0; a division by 0 gives 0.
    friend constexpr KTime operator/(KTime a, KTime b)
    {
        return b.mTicks == 0 ? KTime() : b.mTicks == -1 ? KTime() - a : KTime(a.mTicks / b.mTicks);
    }

    // The frame rate given to these functions counts for the custom mode alone. An unknown mode changes
    // nothing.
    void SetTime(int hour, int minute, int second, int frame = 0, int field = 0,
                 ETimeMode mode = eDefaultMode, double frameRate = 0.0);
    /// The residual counts hundredths of a frame.
    void SetTime(int hour, int minute, int second, int frame, int field, int residual, ETimeMode mode,
                 double frameRate = 0.0);
    /// Splits the time. A negative time has negative hours and a positive rest.
    bool GetTime(int64_t& hour, int64_t& minute, int64_t& second, int64_t& frame, int64_t& field,
                 int64_t& residual, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;
    /// The same for those who count in long long, where that is a type of its own.
    template <std::same_as<long long> Integer>
    bool GetTime(Integer& hour, Integer& minute, Integer& second, Integer& frame, Integer& field,
                 Integer& residual, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const
    {
        int64_t parts[6];
        if (!GetTime(parts[0], parts[1], parts[2], parts[3], parts[4], parts[5], mode, frameRate))
            return false;
        hour = parts[0], minute = parts[1], second = parts[2];
        frame = parts[3], field = parts[4], residual = parts[5];
        return true;
    }

    // The count since time 0, rounded toward 0, when cumulative; else the part that GetTime gives.
    int64_t GetHour(bool cumulative = false, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;
    int64_t GetMinute(bool cumulative = false, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;
    int64_t GetSecond(bool cumulative = false, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;
    int64_t GetFrame(bool cumulative = false, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;
    int64_t GetField(bool cumulative = false, ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;
    int64_t GetResidual(ETimeMode mode = eDefaultMode, double frameRate = 0.0) const;

    /// The frame of the global mode that is nearest, or the one toward 0.
    KTime GetFramedTime(bool round = true) const;

    /// Writes the time as text and returns the buffer; 27 bytes hold every text. The detail goes from 1,
    /// hours or the frame alone, to 6, which adds the residual.
    char* GetTimeString(char* buffer, int detail = 5, ETimeMode mode = eDefaultMode,
                        ETimeProtocol protocol = eDefaultProtocol, double frameRate = 0.0) const;
    /// Reads what GetTimeString writes. Other texts, and those of more than 18 characters, change nothing.
    void SetTimeString(const char* text, ETimeMode mode = eDefaultMode,
                       ETimeProtocol protocol = eDefaultProtocol, double frameRate = 0.0);
    /// Cuts the text of a frame count where its residual begins.
    void SetTimeString(char* text, ETimeMode mode = eDefaultMode, ETimeProtocol protocol = eDefaultProtocol,
                       double frameRate = 0.0);

    /// The time since the steady clock of the system started.
    static KTime GetSystemTimer();

    static double GetFrameRate(ETimeMode mode);
    /// The first mode whose rate lies within the precision; eDefaultMode for none.
    static ETimeMode ConvertFrameRateToTimeMode(double frameRate, double precision);

    static ETimeMode GetGlobalTimeMode();
    /// Does nothing for the mode that is global already, so a custom rate set before stays.
    static void SetGlobalTimeMode(ETimeMode mode, double frameRate = 0.0);
    static ETimeProtocol GetGlobalTimeProtocol();
    static void SetGlobalTimeProtocol(ETimeProtocol protocol);

private:
    constexpr uint64_t Wrapping() const { return uint64_t(mTicks); }

    int64_t mTicks;
};

/// A start and a stop. A span whose stop lies before its start runs backwards.
class NYXSDK_API KTimeSpan
{
public:
    constexpr KTimeSpan() = default;
    constexpr KTimeSpan(KTime start, KTime stop) : mStart(start), mStop(stop) {}
    void Set(KTime start, KTime stop) { *this = KTimeSpan(start, stop); }
    void SetStart(KTime start) { mStart = start; }
    void SetStop(KTime stop) { mStop = stop; }
    KTime& GetStart() { return mStart; }
    KTime& GetStop() { return mStop; }
    const KTime& GetStart() const { return mStart; }
    const KTime& GetStop() const { return mStop; }

    KTime GetDuration() const { return mStop > mStart ? mStop - mStart : mStart - mStop; }
    KTime GetSignedDuration() const { return mStop - mStart; }
    /// 1 for a span that runs forwards or is empty, -1 for one that runs backwards.
    int GetDirection() const { return mStop >= mStart ? 1 : -1; }

    bool operator==(const KTimeSpan& other) const = default;
    /// Whether the time lies in the span; the later end does not belong to it.
    bool operator&(const KTime& time) const;
    /// What both spans share; (0, 0) when they run in different directions.
    KTimeSpan operator&(const KTimeSpan& other) const;

private:
    KTime mStart;
    KTime mStop;
};

/// A row of the table of time modes.
struct KTimeModeObject
{
    double mFrameRate;
    const char* mFrameRateString; // the rate as files store it
    KTime::ETimeMode mTimeMode;
    int mOldValue;             // the number of the mode in older files
    const char* mTimeModeName; // as shown to users
    unsigned mProtocolMask;    // bit n: the name is offered under protocol n
    bool mIsBuiltIn;
    bool mIsOldValueTarget; // the mode to read for an old value that several modes share
    int64_t mOneFrameValue; // the ticks of a frame of the custom mode while this row is global; 0: its own
};

// The time modes. Their table, the global mode and the protocol are process-wide and unguarded: change them
// from one thread.

/// The global mode's row; at first, and after an unknown mode was set, that of 30 frames per second.
NYXSDK_API KTimeModeObject* KTime_GetGlobalTimeModeObject();
NYXSDK_API KTime::ETimeMode KTime_GetGlobalTimeMode();
/// Sets the custom rate with the custom mode, also when that mode is global already.
NYXSDK_API void KTime_SetGlobalTimeMode(KTime::ETimeMode mode, double frameRate = 0.0);
NYXSDK_API KTime::ETimeProtocol KTime_GetGlobalTimeFormat();
NYXSDK_API void KTime_SetGlobalTimeFormat(KTime::ETimeProtocol protocol);

// Look-ups in the table. A mode that it lacks has the rate 30, empty texts and the old value 3.
NYXSDK_API double KTime_GetFrameRate(KTime::ETimeMode mode);
NYXSDK_API char* KTime_GetGlobalFrameRateString(KTime::ETimeMode mode);
NYXSDK_API char* KTime_GetGlobalTimeModeString(KTime::ETimeMode mode);
NYXSDK_API char* KTime_GetTimeModeName(int mode);
NYXSDK_API int KTime_GetOldTimeModeCorrespondance(KTime::ETimeMode mode);
/// eFrames30 for a value that no mode has.
NYXSDK_API KTime::ETimeMode KTime_GetTimeModeFromOldValue(int oldValue);
/// The mode with this rate text or name. Any other text is read as the custom rate and gives the custom mode.
NYXSDK_API KTime::ETimeMode KTime_GetTimeModeFromFrameRate(const char* text);

/// Writes the names offered under the protocol, joined by "~"; 128 bytes hold them.
NYXSDK_API void KTime_GetControlStringList(char* buffer, KTime::ETimeProtocol protocol);
/// The mode's place in that list under the global protocol, 0 when it has none.
NYXSDK_API int KTime_GetFrameRateStringListIndex(KTime::ETimeMode mode);

/// A custom rate is at least 1 and gives frames of whole ticks.
NYXSDK_API bool KTime_IsValidCustomFramerate(double frameRate);
/// Gives the rate itself when it is valid, else the next whole rate above that is.
NYXSDK_API bool KTime_GetNearestCustomFramerate(double frameRate, double& nearest);

} // namespace nyxsdk_cm_infra
