#include "nyxfilesdk/base/text/number_text.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <cmath>
#include <cstdint>

namespace nyxsdk_cm_infra
{
namespace
{

/// Passes blanks and a "+"; from_chars takes neither.
std::string_view SkipToNumber(std::string_view text)
{
    while (!text.empty() && IsAsciiSpace(text.front()))
        text.remove_prefix(1);
    if (text.size() > 1 && text[0] == '+' && text[1] != '-')
        text.remove_prefix(1);
    return text;
}

/// Whether a decimal number that no double holds is too large, not too small.
bool IsTooLarge(std::string_view number)
{
    int64_t exponent = 0;
    size_t mark = number.find_first_of("eE");
    if (mark != std::string_view::npos) {
        std::string_view digits = number.substr(mark + 1);
        bool isNegative = digits.starts_with('-');
        if (isNegative || digits.starts_with('+'))
            digits.remove_prefix(1);
        for (char digit : digits) {
            if (exponent < INT32_MAX)
                exponent = exponent * 10 + (digit - '0');
        }
        if (isNegative)
            exponent = -exponent;
        number = number.substr(0, mark);
    }
    size_t point = std::min(number.find('.'), number.size());
    size_t first = number.find_first_of("123456789");
    if (first == std::string_view::npos)
        return false;
    return exponent + int64_t(point) - int64_t(first) > 0;
}

/// Most numbers in files have no exponent and at most 15 digits. The digits and the power of ten are then
/// both exact as doubles, and so their quotient is the nearest one. Returns 0 for all others.
size_t ParsePlainDecimal(std::string_view text, double& value)
{
    static constexpr double kPowers[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                         1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
    const char* next = text.data();
    const char* const end = next + text.size();
    while (next != end && *next == ' ')
        ++next;
    const bool isNegative = next != end && *next == '-';
    next += isNegative;
    uint64_t digits = 0;
    auto takeDigits = [&] {
        const char* const first = next;
        for (; next != end && IsAsciiDigit(*next); ++next)
            digits = digits * 10 + uint64_t(*next - '0');
        return next - first;
    };
    const ptrdiff_t whole = takeDigits();
    ptrdiff_t fraction = 0;
    if (next != end && *next == '.') {
        ++next;
        fraction = takeDigits();
    }
    if (whole + fraction == 0 || whole + fraction > 15 ||
        (next != end && (ToAsciiLower(*next) == 'e' || *next == '#')))
        return 0;
    value = std::copysign(double(int64_t(digits)) / kPowers[fraction], -int(isNegative));
    return size_t(next - text.data());
}

/// Older programs of Windows write "1.#INF00", "-1.#IND00" and "1.#QNAN". Takes what follows the point off
/// the text, and gives the number that it stands for; 0 for none.
double TakeSpecialNumber(std::string_view& rest)
{
    for (const std::string_view mark : {"#INF", "#IND", "#QNAN", "#SNAN"}) {
        if (!rest.starts_with(mark))
            continue;
        rest.remove_prefix(mark.size());
        while (!rest.empty() && IsAsciiDigit(rest.front()))
            rest.remove_prefix(1);
        return mark == "#INF" ? INFINITY : NAN;
    }
    return 0;
}

template <class Float>
size_t ParseFloat(std::string_view text, Float& value)
{
    std::string_view number = SkipToNumber(text);
    auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    if (error == std::errc::invalid_argument)
        return 0;
    if (error == std::errc::result_out_of_range) {
        value =
            IsTooLarge(number.substr(0, end - number.data())) ? std::numeric_limits<Float>::infinity() : 0;
        if (number.front() == '-')
            value = -value;
    }
    std::string_view rest = text.substr(size_t(end - text.data()));
    if (rest.starts_with('#') && end[-1] == '.') {
        if (const double special = TakeSpecialNumber(rest); special != 0)
            value = std::copysign(Float(special), value);
    }
    return text.size() - rest.size();
}

template <class Integer>
size_t ParseInteger(std::string_view text, Integer& value, int base)
{
    std::string_view number = SkipToNumber(text);
    auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value, base);
    if (error == std::errc::invalid_argument)
        return 0;
    if (error == std::errc::result_out_of_range) {
        using Limits = std::numeric_limits<Integer>;
        value = number.front() == '-' ? Limits::min() : Limits::max();
    }
    return size_t(end - text.data());
}

} // namespace

size_t ParseNumber(std::string_view text, double& value)
{
    const size_t length = ParsePlainDecimal(text, value);
    return length ? length : ParseFloat(text, value);
}
size_t ParseNumber(std::string_view text, float& value) { return ParseFloat(text, value); }
size_t ParseNumber(std::string_view text, long long& value, int base)
{
    return ParseInteger(text, value, base);
}
size_t ParseNumber(std::string_view text, unsigned long long& value, int base)
{
    return ParseInteger(text, value, base);
}

} // namespace nyxsdk_cm_infra
