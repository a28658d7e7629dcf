#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/text/number_text.h"

#include <compare>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace nyxsdk_cm_infra
{

/// A number that a text takes as digits; a char is taken as itself.
template <class T>
concept KTextNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, char>;

/// The text of every interface: UTF-8 bytes that the object owns. A null C string stands for the empty text.
class NYXSDK_API KString
{
public:
    enum PaddingType { eRight, eLeft, eBoth };

    KString() noexcept = default;
    KString(const KString& other) { Assign(other.View()); }
    KString(KString&& other) noexcept : mText(std::exchange(other.mText, nullptr)) {}
    KString(const char* text) { Assign(ViewOf(text)); }
    KString(const char* text, size_t length) { Assign({text, text ? length : 0}); }
    explicit KString(std::string_view text) { Assign(text); }
    explicit KString(char character, size_t count = 1);
    template <KTextNumber Number>
    explicit KString(Number number)
    {
        Assign(KNumberText(number));
    }
    ~KString() { delete mText; }
    /// Deletes a text made with new; may be called on null.
    void Destroy();

    size_t GetLen() const { return mText ? mText->size() : 0; }
    bool IsEmpty() const { return GetLen() == 0; }
    KString& Empty();

    /// The zero-terminated text, valid until the next change.
    const char* Buffer() const { return mText ? mText->c_str() : ""; }
    char* Buffer() { return Body().data(); }
    operator const char*() const { return Buffer(); }
    explicit operator bool() const = delete; // would tell whether a pointer is null, which it never is
    std::string_view View() const { return mText ? std::string_view(*mText) : std::string_view(); }
    operator std::string_view() const { return View(); }
    template <class Index>
    requires std::is_integral_v<Index>
    char& operator[](Index index) { return Buffer()[index]; }
    template <class Index>
    requires std::is_integral_v<Index>
    char operator[](Index index) const { return Buffer()[index]; }

    KString& operator=(const KString& other) { return Assign(other.View()); }
    KString& operator=(KString&& other) noexcept
    {
        Swap(other);
        return *this;
    }
    KString& operator=(const char* text) { return Assign(ViewOf(text)); }
    KString& operator=(char character) { return Assign({&character, 1}); }
    KString& operator=(std::string_view text) { return Assign(text); }
    template <KTextNumber Number>
    KString& operator=(Number number)
    {
        return Assign(KNumberText(number));
    }

    KString& operator+=(const KString& other) { return Append(other.View()); }
    KString& operator+=(const char* text) { return Append(ViewOf(text)); }
    KString& operator+=(char character) { return Append({&character, 1}); }
    KString& operator+=(std::string_view text) { return Append(text); }
    template <KTextNumber Number>
    KString& operator+=(Number number)
    {
        return Append(KNumberText(number));
    }
    template <class Part>
    friend KString operator+(KString text, const Part& part) requires requires
    {
        text += part;
    }
    {
        text += part;
        return text;
    }

    /// Takes, or appends, the text's first bytes. A null text changes nothing.
    KString& Copy(const char* text, size_t length);
    KString& Append(const char* text, size_t length);
    void Swap(KString& other) noexcept { std::swap(mText, other.mText); }

    int Compare(const char* text) const { return View().compare(ViewOf(text)); }
    int CompareNoCase(const char* text) const;
    friend bool operator==(const KString& a, const KString& b) { return a.View() == b.View(); }
    friend bool operator==(const KString& a, const char* b) { return a.View() == ViewOf(b); }
    friend bool operator==(const KString& a, std::string_view b) { return a.View() == b; }
    friend std::strong_ordering operator<=>(const KString& a, const KString& b)
    {
        return a.View() <=> b.View();
    }
    friend std::strong_ordering operator<=>(const KString& a, const char* b)
    {
        return a.View() <=> ViewOf(b);
    }
    /// Without it std::less<> and std::ranges::sort take two texts for pointers and compare the addresses.
    friend bool operator<(const KString& a, const KString& b) { return a.View() < b.View(); }

    // Each returns the index found, -1 for none.
    int Find(char character, size_t start = 0) const { return int(View().find(character, start)); }
    int Find(const char* text, size_t start = 0) const { return int(View().find(ViewOf(text), start)); }
    int ReverseFind(char character) const { return int(View().rfind(character)); }
    int FindOneOf(const char* set, size_t start = 0) const
    {
        return int(View().find_first_of(ViewOf(set), start));
    }

    /// Replaces the first occurrence.
    bool FindAndReplace(const char* find, const char* replace, size_t start = 0);
    bool ReplaceAll(char find, char replace);

    /// Throws std::out_of_range when the start lies beyond the end.
    KString Mid(size_t start, size_t count = std::string_view::npos) const;
    KString Left(size_t count) const;
    KString Right(size_t count) const;
    /// Exactly the given count of bytes: cut at the right, or filled up on the given side.
    KString Pad(PaddingType type, size_t count, char character = ' ') const;
    /// Without white space on the given side.
    KString UnPad(PaddingType type) const;
    KString Upper() const;
    KString Lower() const;

    // Tokens are the runs of bytes that are no separator. To read them all, use KTokenWalker.
    int GetTokenCount(const char* separators) const;
    KString GetToken(int index, const char* separators) const;

    /// A C string's bytes; none for null.
    static std::string_view ViewOf(const char* text)
    {
        return text ? std::string_view(text) : std::string_view();
    }

private:
    KString& Assign(std::string_view text);
    KString& Append(std::string_view text);
    std::string& Body();

    std::string* mText = nullptr; // null for an empty text: arrays rely on zero bytes being a valid text
};

} // namespace nyxsdk_cm_infra

template <>
struct std::hash<nyxsdk_cm_infra::KString>
{
    size_t operator()(const nyxsdk_cm_infra::KString& text) const noexcept
    {
        return std::hash<std::string_view>()(text.View());
    }
};
