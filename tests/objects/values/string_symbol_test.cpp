/*
 * Checks that equal texts share one pointer while the global table exists, and that pairs of name
 * and realm get consecutive numbers. The first test frees and allocates the table itself, because
 * it also looks at symbols made without one.
 */
#include "nyxfilesdk/objects/values/string_symbol.h"

#include <gtest/gtest.h>

#include <string>

using namespace nyxsdk_cm_infra;

TEST(StringSymbol, EqualTextsAreOnePointer)
{
    KNyxStringSymbol::FreeGlobalStringSymbolMap();
    KNyxStringSymbol early("Lcl Translation");
    EXPECT_EQ((const char*)early, nullptr);
    EXPECT_STREQ(early.GetText(), "");

    KNyxStringSymbol::AllocateGlobalStringSymbolMap();
    std::string text = "Lcl Translation";
    KNyxStringSymbol symbol(text.c_str());
    // The symbol must own a copy of its text, and its pointer must stay valid while 10000 more
    // symbols fill the table.
    text = "changed";
    for (int i = 0; i < 10000; ++i)
        KNyxStringSymbol(std::to_string(i).c_str());
    KNyxStringSymbol::AllocateGlobalStringSymbolMap(); // keeps the first table
    EXPECT_EQ(symbol, KNyxStringSymbol("Lcl Translation"));
    EXPECT_EQ(symbol, KNyxStringSymbol::Find("Lcl Translation"));
    EXPECT_STREQ(symbol, "Lcl Translation");
    EXPECT_EQ((const char*)KNyxStringSymbol::Find("lcl translation"), nullptr);

    // A symbol made from null is an empty text with a pointer, whereas assigning null leaves no
    // pointer.
    KNyxStringSymbol empty(nullptr);
    EXPECT_NE((const char*)empty, nullptr);
    EXPECT_TRUE(empty.IsEmpty());
    symbol = nullptr;
    EXPECT_EQ((const char*)symbol, nullptr);
    KNyxStringSymbol::FreeGlobalStringSymbolMap();
}

TEST(Symbol, NumbersPairsOfNameAndRealm)
{
    uint32_t id = KNyxSymbol::LookupId("UV", "UVMapName");
    EXPECT_GE(id, 1u);
    EXPECT_EQ(KNyxSymbol("UV", "UVMapName").GetID(), id);
    EXPECT_EQ(KNyxSymbol("UV", "Other").GetID(), id + 1);
    // Joined together, this name and realm read the same as the first pair, yet they need a number
    // of their own.
    EXPECT_EQ(KNyxSymbol("UVUVMapName", "").GetID(), id + 2);
    EXPECT_EQ(KNyxSymbol("UVUVMapName", nullptr).GetID(), id + 2);
}
