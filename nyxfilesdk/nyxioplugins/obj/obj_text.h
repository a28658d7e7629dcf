#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/number_text.h"

#include <string>

// The parts of a line in an OBJ file or a material library.

namespace nyxsdk_cm_infra
{

/// Takes the first word off the text; it is empty when there is none.
inline std::string_view TakeWord(std::string_view& text)
{
    const auto begin = std::ranges::find_if_not(text, [](char c) { return IsAsciiSpace(c); });
    const auto end = std::find_if(begin, text.end(), [](char c) { return IsAsciiSpace(c); });
    text = {end, text.end()};
    return {begin, end};
}

/// A file name without the backslashes that some programs put before blanks.
inline std::string GetPlainName(std::string_view name)
{
    std::string plain;
    for (size_t i = 0; i < name.size(); ++i) {
        if (name[i] != '\\' || i + 1 == name.size() || !IsAsciiSpace(name[i + 1]))
            plain += name[i];
    }
    return plain;
}

/// Takes the first file name off the text; it is empty when there is none. A backslash joins a blank to it.
inline std::string TakeFileName(std::string_view& text)
{
    std::string_view name = TakeWord(text);
    while (name.ends_with('\\') && !text.empty()) {
        text.remove_prefix(1);
        if (!text.empty() && !IsAsciiSpace(text[0]))
            TakeWord(text);
        name = {name.data(), size_t(text.data() - name.data())};
    }
    return GetPlainName(name);
}

/// Reads the numbers that the text begins with, and returns their count. The others stay as they are.
template <class Number, size_t capacity>
size_t ParseNumbers(std::string_view text, Number (&numbers)[capacity])
{
    size_t count = 0;
    for (size_t length; count < capacity && !text.empty() && (length = ParseNumber(text, numbers[count]));
         ++count)
        text.remove_prefix(length);
    return count;
}

} // namespace nyxsdk_cm_infra
