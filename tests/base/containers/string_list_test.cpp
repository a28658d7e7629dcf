/*
 * Tests a list of strings with a reference number each, which can be read from and written to one
 * text with '~' between the items. Two helpers turn text into a list and back, so most results can
 * be compared as a single string.
 */
#include "nyxfilesdk/base/containers/string_list.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

std::string Joined(const KStringList& list)
{
    KString text;
    list.GetText(text);
    return text.Buffer();
}

KStringList Listed(const char* text)
{
    KStringList list;
    list.SetText(text);
    return list;
}

} // namespace

TEST(StringList, ReadsItsTextForm)
{
    // SetText returns the index of the last item, or 0 for an empty list. Empty items count at the
    // front and in the middle, but a '~' at the end adds none.
    const struct
    {
        const char* text;
        int index;
        int count;
        const char* joined;
    } cases[] = {
        {"a~~b", 2, 3, "a~~b"}, {"~a", 1, 2, "~a"}, {"a~", 0, 1, "a"}, {"", 0, 0, ""}, {nullptr, 0, 0, ""}};
    KStringList list;
    for (const auto& c : cases) {
        EXPECT_EQ(list.SetText(c.text), c.index);
        EXPECT_EQ(list.GetCount(), c.count);
        EXPECT_EQ(Joined(list), c.joined);
    }
    list.Add("b~c");
    // The argument points into the list that is being replaced, so it must be read before the old
    // items go.
    list.SetText(list.GetStringAt(0));
    EXPECT_EQ(list.GetCount(), 2);
}

TEST(StringList, FindsAndRemovesItems)
{
    KStringList list = Listed("one~two~one");
    list.SetReferenceAt(1, 7);
    // The insertion moves the others up, so reference 7 is found at index 2 instead of 1.
    EXPECT_EQ(list.InsertAt(0, "zero", 5), 0);
    EXPECT_EQ(list.FindIndex("one"), 1);
    EXPECT_EQ(list.FindIndex("One"), -1);
    EXPECT_EQ(list.FindIndex(uint64_t(7)), 2);
    EXPECT_EQ(list.FindReference("zero"), 5u);
    EXPECT_EQ(list.FindReference("none"), 0u);
    EXPECT_FALSE(list.SetStringAt(4, "x"));
    EXPECT_EQ(list.GetStringAt(4), nullptr);
    EXPECT_STREQ(list[1], "one");

    // Equal text is not enough: this overload removes an item that belongs to the list itself.
    EXPECT_FALSE(list.Remove(KStringListItem("one", 0)));
    EXPECT_TRUE(list.Remove(*list.GetItemAt(3)));
    EXPECT_TRUE(list.Remove("one"));
    list.RemoveLast();
    EXPECT_EQ(Joined(list), "zero");
    list.RemoveLast();
    // Removing from an empty list does nothing.
    list.RemoveLast();
    EXPECT_EQ(list.GetCount(), 0);
}

TEST(StringList, SortsWithoutRegardToCase)
{
    KStringList list = Listed("b~Ax~c~_x");
    EXPECT_EQ(list.FindEqual("none"), nullptr);
    list.Sort();
    EXPECT_EQ(Joined(list), "_x~Ax~b~c");
    ASSERT_NE(list.FindEqual("AX"), nullptr);
    // The result points to the list's slot, which holds the item pointer.
    EXPECT_EQ(*list.FindEqual("aX"), list.GetItemAt(1));
    EXPECT_EQ(KStringList().FindEqual(""), nullptr);
    list.SetText("B~a");
    EXPECT_EQ(list.FindCaseSensitive("A"), nullptr);
    EXPECT_NE(list.FindCaseSensitive("a"), nullptr);
}

TEST(StringList, CopiesItems)
{
    KStringList list = Listed("a~b");
    KStringList copy = list;
    copy = *&copy;
    list.Clear();
    EXPECT_EQ(Joined(copy), "a~b");
    list = std::move(copy);
    EXPECT_EQ(Joined(list), "a~b");
}
