#include "nyxfilesdk/utilities/renaming/renaming_marks.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <bit>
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
    // A bit may also stand for a place 32 letters further on: the first that it can change counts.
    auto change = [&](uint32_t mask, char (*convert)(char)) {
        for (size_t i = 0; i < 32; ++i) {
            size_t place = mask >> i & 1 ? i : end;
            while (place < end && convert(decoded[place]) == decoded[place])
                place += 32;
            if (place < end)
                decoded[place] = convert(decoded[place]);
        }
    };
    change(lowered, ToAsciiLower);
    change(raised, ToAsciiUpper);
    name = decoded;
    return true;
}

void ReplaceBeforeCaseMark(std::string& name, size_t begin, size_t length, std::string_view text)
{
    name.replace(begin, length, text);
    const size_t mark = name.find(kCase);
    if (mark == name.npos || begin + length >= 32)
        return;
    const uint32_t staying = (1u << (begin + length)) - 1;
    size_t end = mark + kCase.size();
    for (const char* kind : {"ul", "lu"}) {
        if (name.compare(end, 2, kind) != 0)
            continue;
        const uint32_t places = GetMask(std::string_view(name).substr(end), kind);
        const uint32_t moved = std::rotl(places & ~staying, int(text.size()) - int(length));
        const size_t number = end + 2;
        end = std::min(name.find_first_not_of("-0123456789", number), name.size());
        const std::string newNumber = std::to_string(int((places & staying) | moved));
        name.replace(number, end - number, newNumber);
        end = number + newNumber.size();
    }
}

} // namespace nyxsdk_cm_infra
