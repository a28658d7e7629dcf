#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// A property's date and time of day. All fields are 0 at first, which is no valid date.
class NYXSDK_API nyxDateTime
{
public:
    nyxDateTime() = default;
    nyxDateTime(int day, int month, int year, int hour, int minute, int second, int millisecond);
    void setDate(int day, int month, int year);
    void setTime(int hour, int minute, int second, int millisecond);
    void Clear() { *this = nyxDateTime(); }

    /// Whether each field is in its range. The day is not checked against the month.
    bool isValid() const;
    /// "31/12/2009 23:59:59.999", the day first; empty for an invalid date.
    KString toString() const;
    /// Reads what toString writes. False, with nothing changed, for a text that is no valid date.
    bool fromString(const char* text);

    static nyxDateTime currentDateTimeGMT();

    bool operator==(const nyxDateTime&) const = default;

private:
    int16_t mMillisecond = 0;
    int16_t mYear = 0;
    int8_t mMonth = 0;
    int8_t mDay = 0;
    int8_t mHour = 0;
    int8_t mMinute = 0;
    int8_t mSecond = 0;
};

} // namespace nyxsdk_cm_infra
