#include "nyxfilesdk/utilities/renaming/renaming_marks.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <cstdint>
#include <string>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr std::string_view kEscape = "NYXASC";
constexpr std::string_view kCase = "_ncl2_";

/// Whether the text ends in an escape with its three digits.
bool EndsInEscape(std::string_view text)
{
    constexpr size_t kLength = kEscape.size() + 3;
    if (text.size() < kLength || !IsAsciiDigit(text.back()))
        return false;
    text = text.substr(text.size() - kLength);
    return text.starts_with(kEscape) && IsAsciiDigit(text[kLength - 3]) && IsAsciiDigit(text[kLength - 2]);
}

void AppendEscape(std::string& text, unsigned char byte)
{
    text += kEscape;
    for (int unit : {100, 10, 1})
        text += char('0' + byte / unit % 10);
}

/// The number after the mark in the text; 0 without one. Masks are written with a sign.
uint32_t GetMask(std::string_view text, std::string_view mark)
{
    const size_t found = text.find(mark);
    long long mask = 0;
    if (found != text.npos)
        ParseNumber(text.substr(found + mark.size()), mask);
    return uint32_t(mask);
}

} // namespace

bool KNyxRenamingStrategyUtilities::EncodeNonAlpha(KString& name, bool alphaFirst, const KString& allowed)
{
    std::string encoded;
    bool isChanged = false;
    auto append = [&](char c, bool isTaken) {
        if (isTaken || allowed.Find(c) >= 0) {
            encoded += c;
        } else {
            AppendEscape(encoded, (unsigned char)c);
            isChanged = true;
        }
    };
    std::string_view rest = name;
    if (alphaFirst) {
        const char first = rest.empty() ? '\0' : rest.front(); // an empty name has no letter in front either
        append(first, IsAsciiLetter(first));
        rest.remove_prefix(rest.empty() ? 0 : 1);
    }
    for (char c : rest)
        append(c, IsAsciiLetter(c) || IsAsciiDigit(c));
    if (isChanged)
        name = encoded;
    return isChanged;
}

bool KNyxRenamingStrategyUtilities::DecodeNonAlpha(KString& name)
{
    std::string decoded;
    bool isChanged = false;
    for (char c : name.View()) {
        decoded += c;
        // A byte that was decoded may belong to another escape, and even complete it.
        while (EndsInEscape(decoded)) {
            int byte = 0;
            ParseNumber(std::string_view(decoded).substr(decoded.size() - 3), byte);
            decoded.resize(decoded.size() - kEscape.size() - 3);
            isChanged = true;
            if (char(byte) == 0) {
                name = decoded;
                return true;
            }
            decoded += char(byte);
        }
    }
    if (isChanged)
        name = decoded;
    return isChanged;
}

bool KNyxRenamingStrategyUtilities::EncodeDuplicate(KString& name, int number)
{
    (name += kDuplicateMark) += number;
    return true;
}

size_t KNyxRenamingStrategyUtilities::FindEndWithoutNumber(std::string_view name)
{
    const size_t bracket = name.ends_with(')') ? name.rfind('(') : name.npos;
    if (bracket == name.npos)
        return name.size();
    const std::string_view number = name.substr(bracket + 1, name.size() - bracket - 2);
    return std::all_of(number.begin(), number.end(), IsAsciiDigit) ? bracket : name.npos;
}

bool KNyxRenamingStrategyUtilities::DecodeDuplicate(KString& name)
{
    const std::string_view text = name;
    const std::string_view beforeCase = text.substr(0, text.find(kCase));
    size_t end = text.find(kDuplicateMark);
    if (end == text.npos)
        end = FindEndWithoutNumber(beforeCase);
    if (end == text.npos || end == 0 || end == beforeCase.size())
        return false;
    const KString shorter(text.substr(0, end));
    name = end < beforeCase.size() ? shorter + text.substr(beforeCase.size()) : shorter;
    return true;
}

bool KNyxRenamingStrategyUtilities::EncodeCaseInsensitive(KString& name, const KString& reference)
{
    if (!EqualNoCase(name, reference))
        return false;
    uint32_t lowered = 0, raised = 0;
    for (size_t i = 0; i < name.GetLen(); ++i) {
        if (name[i] != reference[i])
            (reference[i] == ToAsciiUpper(reference[i]) ? lowered : raised) += 1u << i % 32;
    }
    name = reference + kCase;
    if (lowered)
        (name += "ul") += int(lowered);
    if (raised)
        (name += "lu") += int(raised);
    return true;
}

bool KNyxRenamingStrategyUtilities::DecodeCaseInsensitive(KString& name)
{
    const std::string_view text = name;
    const size_t end = text.find(kCase);
    if (end == text.npos || end == 0)
        return false;
    const uint32_t lowered = GetMask(text.substr(end), "ul");
    const uint32_t raised = GetMask(text.substr(end), "lu");
    KString decoded(text.substr(0, end));
    for (size_t i = 0; i < std::min<size_t>(end, 32); ++i) {
        if (lowered >> i & 1)
            decoded[i] = ToAsciiLower(decoded[i]);
        if (raised >> i & 1)
            decoded[i] = ToAsciiUpper(decoded[i]);
    }
    name = decoded;
    return true;
}

} // namespace nyxsdk_cm_infra
