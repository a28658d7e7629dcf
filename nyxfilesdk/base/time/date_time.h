#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/time_value.h"

#include <concepts>
#include <cstdint>

namespace nyxsdk_cm_infra
{

/// A local date from 1970 to 2036 with its time of day, a time of day alone, or a span of time. The rate is
/// the time mode in which the time of day counts; -1 stands for the value's own. Nothing fails: an operation
/// that cannot do its work says so in the last error.
class NYXSDK_API KDateTime
{
public:
    enum EType : int { DATE_TIME, TIME_SPAN, TIME_ONLY };

    /// Takes what one of the Set functions takes; nothing stands for now.
    template <class... Arguments>
    explicit(sizeof...(Arguments) > 0) KDateTime(const Arguments&... arguments)
    {
        Set(arguments...);
    }
    KDateTime(const KDateTime&) = default;
    KDateTime& operator=(const KDateTime&) = default;
    virtual ~KDateTime() = default;

    // The current time.
    void Set();
    void Set(int type, int rate);
    // A time of day.
    void Set(KTime time, int rate);
    void Set(int64_t ticks, int rate) { Set(KTime(ticks), rate); }
    void Set(std::same_as<long long> auto ticks, int rate) { Set(KTime(ticks), rate); }
    void Set(int hour, int minute, int second, int frame, int rate);
    // A date that does not exist becomes the current date and time.
    void Set(int year, int month, int day, int hour, int minute, int second, int frame, int rate);
    // A span, negative when one of the numbers is.
    void Set(int days, int hours, int minutes, int seconds, int frames, int rate);
    void Set(double seconds, int type, int rate);
    /// The date counts seconds since 1970.
    void Set(int64_t date, KTime time, int type, int rate);
    void Set(int64_t date, int64_t ticks, int type, int rate) { Set(date, KTime(ticks), type, rate); }
    /// Reads what GetDateTimeString writes.
    void Set(const char* text);
    /// Four bytes, one for hour, minute, second and frame, each of two decimal digits.
    void SetBCD(const unsigned char* bytes, int rate);

    void SetValid() { mIsValid = true; }
    void SetInvalid() { mIsValid = false; }
    void SetIn(int rate) { mRate = rate; }
    void SetInMilli() { mRate = KTime::eFrames1000; }
    void SetInFrame() { mRate = KTime::eFrames30; }
    void SetLastError(const KString& text) { mLastError = text; }
    KString GetLastError() const { return mLastError; }

    bool IsValid() const { return mIsValid; }
    bool IsInDateTime() const { return mIsValid && mType == DATE_TIME; }
    bool IsInTimeSpan() const { return mIsValid && mType == TIME_SPAN; }
    bool IsInTimeOnly() const { return mIsValid && mType == TIME_ONLY; }
    bool IsInFrame() const { return mIsValid && mRate == KTime::eFrames30; }
    bool IsInNtscDrop() const { return mIsValid && mRate == KTime::eNtscDropFrame; }
    bool IsInNtscFull() const { return mIsValid && mRate == KTime::eNtscFullFrame; }
    bool IsInPal() const { return mIsValid && mRate == KTime::ePal; }
    bool IsInMilli() const { return mIsValid && mRate == KTime::eFrames1000; }
    /// Whether a second of the rate lasts as long as one of the clock.
    bool IsSyncWithClock(int rate = -1) const;
    bool IsPositive() const { return mSign == 1; }
    bool IsNegative() const { return mSign != 1; }

    // A value that is not valid has empty parts.
    bool GetDate(int& year, int& month, int& day) const;
    int GetYear() const;
    int GetMonth() const;
    int GetDay() const;
    /// From 1, Sunday, to 7.
    int GetDayOfWeek() const;
    int GetHour() const;
    int GetMinute() const;
    int GetSecond() const;
    int GetFrame() const;
    int GetMilli() const;

    // The whole value in seconds; a date counts from 1970.
    double GetTime() const;
    double GetInMilli() const { return GetTime(); }
    /// Makes this the current date and time first.
    double GetTimeNow();
    /// The frames of the time of day or span.
    int64_t GetFrameCount() const;
    KTime GetKTime() const { return mTime * mSign; }
    int64_t GetDateOnly() const { return mIsValid && mType != TIME_ONLY ? mSign * mDate : 0; }
    int64_t GetTimeOnly() const { return mIsValid ? GetKTime().Get() : 0; }
    int64_t GetNanoTime() const { return GetTimeOnly(); }

    KString GetDateString(int unused = 0) const;
    KString GetTimeString(int rate = -1) const;
    KString GetTimeStringWithRateDesc(bool unused = false, int rate = -1) const;
    KString GetDateTimeString(int rate = -1) const;
    KString GetDateTimeStringWithRateDesc(bool unused = false, int rate = -1) const;
    /// Hours, minutes and seconds.
    KString GetNormalTimeString() const { return GetTimeString().Left(8); }
    KString GetKTimeTimeString(int detail) const;
    /// The bytes that SetBCD reads, and a zero byte.
    KString GetBCDTimeString() const;

    KDateTime operator+(const KDateTime& other) const;
    KDateTime operator-(const KDateTime& other) const;
    KDateTime operator*(int factor) const;
    KDateTime operator/(int divisor) const;
    bool operator==(const KDateTime& other) const;
    std::strong_ordering operator<=>(const KDateTime& other) const;

    // A step of a day or more in frames, seconds, minutes or hours loses its whole days.
    void IncrFrame(unsigned count);
    void IncrSec(unsigned count);
    void IncrMin(unsigned count);
    void IncrHour(unsigned count);
    void IncrDay(unsigned count);
    void DecrFrame(unsigned count);
    void DecrSec(unsigned count);
    void DecrMin(unsigned count);
    void DecrHour(unsigned count);
    void DecrDay(unsigned count);
    // These keep the day where the new month has it, else they take its last one.
    void IncrMonth();
    void DecrMonth();
    void IncrYear();
    void DecrYear();
    KDateTime operator++(int);
    KDateTime operator--(int);

    /// Sets the clock of the whole machine, which needs the right to do so.
    bool SetTheTime() const;

private:
    void Reset(int type, int rate);
    void SetToTimeNow();
    KTime AdjustDate();
    void AdjustTime();
    KDateTime Combine(const KDateTime& other, bool isSum) const;
    void Step(int hour, int minute, int second, int frame, bool isForward);
    void MoveMonth(int count);

    bool mIsValid = true;
    int mType = DATE_TIME;
    int mRate = KTime::eFrames30;
    int mSign = 1;
    KTime mTime;       // of the day, or the length of the span
    int64_t mDate = 0; // the second since 1970 at which the day starts, without daylight saving time
    mutable KString mLastError;
};

} // namespace nyxsdk_cm_infra
