/*
 * Converts single texts between the form that callers use and the two stored forms. For binary
 * files a class prefix moves behind the name, and for text files quotes and line ends become
 * escapes. Each conversion has its way back here, and the Append functions leave what the buffer
 * already holds.
 */
#include "nyxfilesdk/fileio/fields/field_value.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kClassMark = "::";
constexpr std::string_view kStoredClassMark{"\0\1", 2};

struct KEscape
{
    char character;
    std::string_view text;
};
constexpr KEscape kEscapes[] = {{'"', "&quot;"}, {'\n', "&lf;"}, {'\r', "&cr;"}};

} // namespace

void AppendStoredText(std::string& bytes, std::string_view text)
{
    // The first mark divides the text: "Model::Cube" is stored as "Cube", the bytes 0 and 1, then
    // "Model".
    const size_t mark = text.find(kClassMark);
    if (mark == std::string_view::npos)
        bytes += text;
    else
        bytes.append(text, mark + kClassMark.size()).append(kStoredClassMark).append(text, 0, mark);
}

void RestoreText(std::string_view stored, char* text)
{
    const std::string_view name = stored.substr(0, stored.find('\0'));
    // A zero without the 1 behind it ends the text, and what follows it is dropped.
    stored.remove_prefix(name.size());
    if (stored.starts_with(kStoredClassMark)) {
        text += stored.copy(text, stored.size(), kStoredClassMark.size());
        text += kClassMark.copy(text, kClassMark.size());
    }
    text[name.copy(text, name.size())] = 0;
}

void AppendEscaped(std::string& line, std::string_view text, bool isComment)
{
    for (;;) {
        const auto special = std::ranges::find_if(
            text, [=](char c) { return c == '\n' || c == '\r' || (c == '"' && !isComment); });
        line.append(text.data(), size_t(special - text.begin()));
        if (special == text.end())
            return;
        line += std::ranges::find(kEscapes, *special, &KEscape::character)->text;
        text = {special + 1, text.end()};
    }
}

void AppendUnescaped(std::pmr::string& values, std::string_view text)
{
    // Zeros are erased from here on only, since earlier values in the buffer may contain them.
    const size_t begin = values.size();
    for (;;) {
        const size_t plain = std::min(text.find('&'), text.size());
        values += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty())
            break;
        const KEscape* escape =
            std::ranges::find_if(kEscapes, [&](const KEscape& row) { return text.starts_with(row.text); });
        const bool isEscape = escape != std::end(kEscapes);
        // An ampersand that begins no known escape stands for itself.
        values += isEscape ? escape->character : '&';
        text.remove_prefix(isEscape ? escape->text.size() : 1);
    }
    values.erase(std::remove(values.begin() + long(begin), values.end(), '\0'), values.end());
}

} // namespace nyxsdk_cm_infra
