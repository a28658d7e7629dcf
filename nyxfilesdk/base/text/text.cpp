#include "nyxfilesdk/base/text/text.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace nyxsdk_cm_infra
{
namespace
{

/// Parts of a text end at a zero byte inside them.
std::string_view UntilZero(std::string_view text) { return text.substr(0, text.find('\0')); }

KString Mapped(std::string_view text, char (*map)(char))
{
    KString result(UntilZero(text));
    if (!result.IsEmpty())
        std::transform(result.Buffer(), result.Buffer() + result.GetLen(), result.Buffer(), map);
    return result;
}

} // namespace

KString::KString(char character, size_t count)
{
    if (count)
        Body().assign(count, character);
}

// A null object is tested through a volatile copy: compilers take it for granted that "this" is not null.
__attribute__((no_sanitize("undefined"))) void KString::Destroy()
{
    KString* volatile self = this;
    if (self)
        delete self;
}

KString& KString::Empty()
{
    if (mText)
        mText->clear();
    return *this;
}

KString& KString::Copy(const char* text, size_t length)
{
    return text ? Assign({text, strnlen(text, length)}) : *this;
}

KString& KString::Append(const char* text, size_t length)
{
    return text ? Append(std::string_view(text, strnlen(text, length))) : *this;
}

int KString::CompareNoCase(const char* text) const
{
    return nyxsdk_cm_infra::CompareNoCase(UntilZero(View()), ViewOf(text));
}

bool KString::FindAndReplace(const char* find, const char* replace, size_t start)
{
    size_t index = View().find(ViewOf(find), start);
    if (index == std::string_view::npos)
        return false;
    Body().replace(index, ViewOf(find).size(), std::string(ViewOf(replace)));
    return true;
}

bool KString::ReplaceAll(char find, char replace)
{
    if (Find(find) < 0)
        return false;
    std::replace(mText->begin(), mText->end(), find, replace);
    return true;
}

KString KString::Mid(size_t start, size_t count) const
{
    if (start > GetLen())
        throw std::out_of_range("invalid string position");
    return KString(UntilZero(View().substr(start, count)));
}

KString KString::Left(size_t count) const { return Mid(0, count); }
KString KString::Right(size_t count) const { return Mid(GetLen() - std::min(count, GetLen())); }

KString KString::Pad(PaddingType type, size_t count, char character) const
{
    KString text = Left(count);
    size_t missing = count - text.GetLen();
    size_t left = type == eLeft ? missing : type == eBoth ? missing / 2 : 0;
    if (missing && (type == eRight || type == eLeft || type == eBoth)) {
        text.Body().insert(0, left, character);
        text.Body().append(missing - left, character);
    }
    return text;
}

KString KString::UnPad(PaddingType type) const
{
    std::string_view text = View();
    while (type != eRight && !text.empty() && IsAsciiSpace(text.front()))
        text.remove_prefix(1);
    while (type != eLeft && !text.empty() && IsAsciiSpace(text.back()))
        text.remove_suffix(1);
    return KString(text);
}

KString KString::Upper() const { return Mapped(View(), ToAsciiUpper); }
KString KString::Lower() const { return Mapped(View(), ToAsciiLower); }

int KString::GetTokenCount(const char* separators) const
{
    KTokenWalker tokens(View(), ViewOf(separators));
    std::string_view token;
    int count = 0;
    while (tokens.Next(token))
        ++count;
    return count;
}

KString KString::GetToken(int index, const char* separators) const
{
    KTokenWalker tokens(View(), ViewOf(separators));
    std::string_view token;
    while (index >= 0 && tokens.Next(token)) {
        if (index-- == 0)
            return KString(UntilZero(token));
    }
    return KString();
}

KString& KString::Assign(std::string_view text)
{
    if (mText)
        mText->assign(text); // the text may lie within this one
    else if (!text.empty())
        mText = new std::string(text);
    return *this;
}

KString& KString::Append(std::string_view text)
{
    if (!text.empty())
        Body().append(text);
    return *this;
}

std::string& KString::Body()
{
    if (!mText)
        mText = new std::string;
    return *mText;
}

} // namespace nyxsdk_cm_infra
