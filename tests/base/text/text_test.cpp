/*
 * Pins down the behaviour of the text class, of the number conversions and of the error record
 * that keeps a text with an id. Texts know their length, compare as unsigned bytes and mostly cut
 * a range that reaches too far. Mid, Right and UnPad return a new text, while Copy, Append and the
 * replacing calls change the text they are called on.
 */
#include "nyxfilesdk/base/text/text.h"

#include "nyxfilesdk/base/error_record.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <clocale>
#include <cmath>

using namespace nyxsdk_cm_infra;

/// Hosts call it on null, which the language leaves undefined and the library allows.
__attribute__((no_sanitize("undefined"), noinline)) static void DestroyText(KString* text)
{
    text->Destroy();
}

TEST(Text, TakesNullAsTheEmptyText)
{
    const char* null = nullptr;
    KString text = null;
    EXPECT_TRUE(text.IsEmpty());
    EXPECT_STREQ(text, "");
    EXPECT_TRUE(text == null && text == "");
    text = "abc";
    text += null;
    text.Copy(null, 2).Append(null, 2);
    EXPECT_STREQ(text + null, "abc");
    DestroyText(nullptr);
    DestroyText(new KString("text"));
    EXPECT_EQ(KString()[0], '\0');
}

TEST(Text, KeepsZeroBytesButNotInParts)
{
    KString text("ab\0cd", 5);
    EXPECT_EQ(text.GetLen(), 5u);
    // Left stops at the first zero byte, while the length and the comparison count past it.
    EXPECT_EQ(text.Left(5).GetLen(), 2u);
    EXPECT_FALSE(text == "ab");
}

TEST(Text, AssignsAndAppends)
{
    KString text("abcdef");
    // The source lies inside the text's own buffer, which must not be freed or overwritten before
    // it is read.
    text = text.Buffer() + 2;
    EXPECT_STREQ(text, "cdef");
    text += text;
    EXPECT_STREQ(text, "cdefcdef");
    EXPECT_STREQ(text.Copy("abc", 10), "abc");
    EXPECT_STREQ(text.Append("defgh", 2), "abcde");
    EXPECT_STREQ(text + 'f' + 1 + -0.5, "abcdef1-0.500000");
    EXPECT_STREQ(KString(-7) + 1.5f, "-71.500000");
    // 301 digits, the point and six decimals.
    EXPECT_EQ(KString(1e300).GetLen(), 308u);
    EXPECT_STREQ(KString('a', 3), "aaa");
    EXPECT_STREQ(KString('a'), "a");
    KString moved = std::move(text);
    moved.Swap(text);
    EXPECT_STREQ(text, "abcde");
}

TEST(Text, Compares)
{
    EXPECT_LT(KString("B"), "a");
    EXPECT_LT(KString("ab"), KString("abc"));
    EXPECT_GT(KString("\xC3\xA4"), "z");
    EXPECT_LT(KString("a").CompareNoCase("B"), 0);
    // 95 for the underscore lies between 65 for "A" and 97 for "a", so this shows that the
    // comparison is made in lower case.
    EXPECT_LT(KString("_").CompareNoCase("A"), 0);
    EXPECT_EQ(KString("Title").CompareNoCase("tItLE"), 0);

    KString sorted[] = {"c", "a", "b"}; // sorts by text, not by address
    std::ranges::sort(sorted);
    EXPECT_STREQ(sorted[0] + sorted[1] + sorted[2], "abc");
    // KString also converts to a pointer, so std::less<> would compare addresses if the text's own
    // operators were not picked.
    EXPECT_TRUE(std::less<>()(sorted[0], "b") && !std::less<>()(sorted[2], sorted[1]));
}

TEST(Text, FindsAndReplaces)
{
    KString text("abcabc");
    EXPECT_EQ(text.Find('c'), 2);
    EXPECT_EQ(text.Find('c', 3), 5);
    EXPECT_EQ(text.Find('c', 6), -1);
    // An empty text is found up to the very end, at 6, but not beyond it.
    EXPECT_EQ(text.Find("", 6), 6);
    EXPECT_EQ(text.Find("", 7), -1);
    EXPECT_EQ(text.ReverseFind('a'), 3);
    EXPECT_EQ(text.FindOneOf("xc"), 2);
    EXPECT_EQ(text.FindOneOf(""), -1);
    EXPECT_EQ(KString().ReverseFind('a'), -1);

    text = "abcb";
    EXPECT_TRUE(text.FindAndReplace("b", "XYZ"));
    // After the first replacement the text is "aXYZcb", where the second b stands at 5.
    EXPECT_TRUE(text.FindAndReplace("b", "XYZ", 5));
    EXPECT_FALSE(text.FindAndReplace("b", "XYZ"));
    EXPECT_STREQ(text, "aXYZcXYZ");
    EXPECT_TRUE(text.ReplaceAll('X', '_'));
    EXPECT_FALSE(text.ReplaceAll('X', '_'));
    EXPECT_STREQ(text, "a_YZc_YZ");
}

TEST(Text, CutsAndPads)
{
    KString text("abcdef");
    EXPECT_STREQ(text.Mid(2, 100), "cdef");
    EXPECT_STREQ(text.Mid(6), "");
    EXPECT_THROW(text.Mid(7), std::out_of_range);
    EXPECT_STREQ(text.Right(2), "ef");
    EXPECT_STREQ(text.Right(10), "abcdef");

    // Pad also shortens: the width is the length of the result.
    EXPECT_STREQ(text.Pad(KString::eRight, 3, '*'), "abc");
    EXPECT_STREQ(KString("ab").Pad(KString::eRight, 5, '*'), "ab***");
    EXPECT_STREQ(KString("ab").Pad(KString::eLeft, 5, '*'), "***ab");
    // Of the five signs the odd one goes to the right.
    EXPECT_STREQ(KString("ab").Pad(KString::eBoth, 7, '*'), "**ab***");

    KString spaced(" \t a b \r\n");
    EXPECT_STREQ(spaced.UnPad(KString::eBoth), "a b");
    EXPECT_STREQ(spaced.UnPad(KString::eRight), " \t a b");
    EXPECT_STREQ(KString("  ").UnPad(KString::eLeft), "");
    EXPECT_STREQ(KString("\xC3\xA4 Bi").Upper(), "\xC3\xA4 BI");
    EXPECT_STREQ(KString("ABC").Lower(), "abc");
}

TEST(Text, SplitsIntoTokens)
{
    // Separators in a row or at the ends make no empty tokens.
    KString text(",a,,b,");
    EXPECT_EQ(text.GetTokenCount(","), 2);
    EXPECT_STREQ(text.GetToken(1, ","), "b");
    EXPECT_STREQ(text.GetToken(2, ","), "");
    EXPECT_STREQ(text.GetToken(-1, ","), "");
    EXPECT_EQ(KString("a b").GetTokenCount(""), 1);
    EXPECT_EQ(KString(",,,").GetTokenCount(","), 0);
}

TEST(NumberText, ReadsWhatStandsAtTheStart)
{
    // A length of 0 means that no number was read, and then the value stays at 7. Numbers out of
    // range still count as read and become infinite or zero.
    const struct
    {
        const char* text;
        double value;
        size_t length;
    } cases[] = {
        {" +1.5e3x", 1500, 7},
        {"-.5", -0.5, 3},
        {"1,5", 1, 1},
        {"1e999", INFINITY, 5},
        {"-1e999", -INFINITY, 6},
        {"1e-999", 0, 6},
        {"x1", 7, 0},
        {"", 7, 0},
        {"+-1", 7, 0},
        {"-inf", -INFINITY, 4},
        {"4.9e-324", 4.9e-324, 8},
        {"0.0001e400", INFINITY, 10},
        {"-1.#INF00 2", -INFINITY, 9},
        {"1.#5", 1, 2},
    };
    for (const auto& c : cases) {
        double value = 7;
        EXPECT_EQ(ParseNumber(c.text, value), c.length) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }

    int integer = 0;
    EXPECT_EQ(ParseNumber("99999999999", integer), 11u);
    // An int is held at its largest value although all 11 digits are read.
    EXPECT_EQ(integer, 2147483647);
    EXPECT_EQ(ParseNumber("-0x", integer), 2u);
    EXPECT_EQ(integer, 0);
    EXPECT_STREQ(KNumberText::General(0.1, 15).Buffer(), "0.1");
    // The sign and 309 digits fill the first 310 places.
    EXPECT_STREQ(KNumberText(-1.7976931348623157e308).Buffer() + 310, ".000000");
}

TEST(ErrorRecord, PairsTheIdWithATableTextOrTheCallers)
{
    const char* const table[] = {"zero", "one", nullptr};
    KError error(table, 3);
    EXPECT_EQ(error.GetLastErrorID(), -1);
    error.SetLastErrorID(1);
    EXPECT_STREQ(error.GetLastErrorString(), "one");
    error.SetLastErrorString("details");
    // Passes the record its own text, which must survive being replaced by itself.
    error.SetLastErrorString(error.GetLastErrorString());
    KError copy = error;
    error.ClearLastError();
    EXPECT_EQ(copy.GetLastErrorID(), 1);
    EXPECT_STREQ(copy.GetLastErrorString(), "details");
    // An id with a null entry, past the table or below zero is kept but has no text.
    for (int id : {2, 3, -5}) {
        error.SetLastErrorID(id);
        EXPECT_EQ(error.GetLastErrorID(), id);
        EXPECT_STREQ(error.GetLastErrorString(), "");
        EXPECT_EQ(error.GetErrorString(id), nullptr);
    }
}
