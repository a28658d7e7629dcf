#include "nyxfilesdk/messages/localization.h"

#include <gtest/gtest.h>

#include <memory>

using namespace nyxsdk_cm_infra;

TEST(Localization, FindsTextsByTheirIds)
{
    std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create("fra"));
    table->AddLocalizedMessage("b", "Old", "Ancien");
    const char* old = table->FindMessage("b");
    table->AddLocalizedMessage("a", nullptr, "");
    table->AddLocalizedMessage("", "Open", "Ouvrir");
    table->AddLocalizedMessage("b", "New", "Nouveau");
    table->AddLocalizedMessage("c", "No target", nullptr);
    table->AddLocalizedMessage(nullptr, "", "No id");

    KString id, source, target, all;
    for (int i = 0; table->GetLocalizedMessageByIndex(i, &id, &source, &target); ++i)
        all += id + "=" + source + "=" + target + " ";
    EXPECT_STREQ(all, "Open=Open=Ouvrir a== b=New=Nouveau ");
    EXPECT_EQ(table->GetLocalizedCount(), 3);
    EXPECT_FALSE(table->GetLocalizedMessageByIndex(-1, nullptr, nullptr, nullptr));
    EXPECT_STREQ(old, "Ancien"); // who asked for a text may keep it

    EXPECT_TRUE(table->HasLocalizedMessage("a") && !table->HasLocalizedMessage("A"));
    EXPECT_FALSE(table->HasLocalizedMessage("") || table->HasLocalizedMessage(nullptr));
    EXPECT_STREQ(table->GetLocalizedMessage("a", "default"), "");
    EXPECT_STREQ(table->GetLocalizedMessage("x", "default"), "default");
    EXPECT_STREQ(table->GetLocalizedMessage("x", nullptr), "x");
    EXPECT_EQ(table->GetLocalizedMessage(nullptr, nullptr), nullptr);
}
