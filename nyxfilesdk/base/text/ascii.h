#pragma once

#include <algorithm>
#include <string_view>

namespace nyxsdk_cm_infra
{

/// Editors put it before a text in UTF-8. It says nothing.
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Letters and blanks of ASCII alone: the C library's functions follow the user's locale.

constexpr char ToAsciiLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }
constexpr char ToAsciiUpper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }
constexpr bool IsAsciiSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool IsAsciiDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsAsciiLetter(char c) { return ToAsciiLower(c) >= 'a' && ToAsciiLower(c) <= 'z'; }

/// Below 0, 0 or above 0, by the bytes with letters in lower case.
constexpr int CompareNoCase(std::string_view a, std::string_view b)
{
    size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
        if (a[i] == b[i])
            continue;
        int difference = int((unsigned char)ToAsciiLower(a[i])) - int((unsigned char)ToAsciiLower(b[i]));
        if (difference)
            return difference;
    }
    return a.size() < b.size() ? -1 : a.size() > b.size();
}

constexpr bool EqualNoCase(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && CompareNoCase(a, b) == 0;
}

/// Sorts the names of a standard container without regard to case.
struct KNoCaseOrder
{
    using is_transparent = void;
    constexpr bool operator()(std::string_view a, std::string_view b) const
    {
        return CompareNoCase(a, b) < 0;
    }
};

/// The text without white space at its ends.
constexpr std::string_view Trimmed(std::string_view text)
{
    while (!text.empty() && IsAsciiSpace(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && IsAsciiSpace(text.back()))
        text.remove_suffix(1);
    return text;
}

/// Walks the tokens of a text: its longest runs of bytes that are no separator.
class KTokenWalker
{
public:
    constexpr KTokenWalker(std::string_view text, std::string_view separators)
        : mRest(text), mSeparators(separators)
    {}

    constexpr bool Next(std::string_view& token)
    {
        mRest.remove_prefix(std::min(mRest.find_first_not_of(mSeparators), mRest.size()));
        token = mRest.substr(0, mRest.find_first_of(mSeparators));
        mRest.remove_prefix(token.size());
        return !token.empty();
    }

private:
    std::string_view mRest;
    std::string_view mSeparators;
};

} // namespace nyxsdk_cm_infra
