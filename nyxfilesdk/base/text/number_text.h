#pragma once

#include "nyxfilesdk/base/api.h"

#include <charconv>
#include <concepts>
#include <cstddef>
#include <limits>
#include <string_view>
#include <type_traits>

namespace nyxsdk_cm_infra
{

/// A number as text, on the stack. Always in the "C" form, whatever the user's locale.
class KNumberText
{
public:
    /// As "%d" for integers and "%f" for the others.
    template <class Number>
    requires std::is_arithmetic_v<Number>
    explicit KNumberText(Number value)
    {
        if constexpr (std::is_same_v<Number, bool>)
            Finish(std::to_chars(mText, End(), int(value)));
        else if constexpr (std::is_integral_v<Number>)
            Finish(std::to_chars(mText, End(), value));
        else
            Finish(std::to_chars(mText, End(), double(value), std::chars_format::fixed, 6));
    }

    /// As "%.*f"; up to 20 digits.
    static KNumberText Fixed(double value, int digits) { return {value, std::chars_format::fixed, digits}; }
    /// As "%.*g".
    static KNumberText General(double value, int digits)
    {
        return {value, std::chars_format::general, digits};
    }

    const char* Buffer() const { return mText; }
    size_t GetLen() const { return size_t(mEnd - mText); }
    operator std::string_view() const { return {mText, GetLen()}; }

    KNumberText(const KNumberText&) = delete;
    KNumberText& operator=(const KNumberText&) = delete;

private:
    KNumberText(double value, std::chars_format format, int digits)
    {
        Finish(std::to_chars(mText, End(), value, format, digits));
    }
    char* End() { return mText + sizeof(mText) - 1; }
    void Finish(std::to_chars_result result)
    {
        mEnd = result.ptr;
        *mEnd = 0;
    }

    char* mEnd;
    char mText[336]; // the largest double has 309 digits before its point
};

/// Reads the number that a text begins with, after blanks and a sign, in the "C" form. Returns the count of
/// characters read; 0, with the value unchanged, when there is no number. A number out of range becomes
/// infinity or 0, an integer the nearest that fits.
NYXSDK_API size_t ParseNumber(std::string_view text, double& value);
NYXSDK_API size_t ParseNumber(std::string_view text, float& value);
NYXSDK_API size_t ParseNumber(std::string_view text, long long& value, int base = 10);
NYXSDK_API size_t ParseNumber(std::string_view text, unsigned long long& value, int base = 10);

template <std::integral Integer>
size_t ParseNumber(std::string_view text, Integer& value, int base = 10)
{
    std::conditional_t<std::is_signed_v<Integer>, long long, unsigned long long> wide = 0;
    size_t length = ParseNumber(text, wide, base);
    if (length == 0)
        return 0;
    using Limits = std::numeric_limits<Integer>;
    value = wide < Limits::min() ? Limits::min() : wide > Limits::max() ? Limits::max() : Integer(wide);
    return length;
}

} // namespace nyxsdk_cm_infra
