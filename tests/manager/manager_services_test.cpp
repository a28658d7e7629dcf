/*
 * Checks two services that objects reach through their manager: the lookup of translated texts in
 * several localizations, and the delivery of messages to listeners when the emitter is exchanged.
 */
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/messages/log_output.h"

#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <memory>

using namespace nyxsdk_cm_infra;

using ManagerServices = ManagerTest;

TEST_F(ManagerServices, LocalizesThroughAllItsLocalizations)
{
    KTemporaryFolder folder;
    KNyxLocalizationManager localizations[2];
    const char* const prefixes[] = {"first", "second"};
    // Each table has one id in common and one of its own, so an answer tells which localization
    // gave it.
    for (int i = 0; i < 2; ++i) {
        localizations[i].SetLocalizationRepositoryFolder((folder / "").c_str());
        localizations[i].SetLocalizationBaseNamePrefix(prefixes[i]);
        std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create("fra"));
        table->AddLocalizedMessage("both", "", prefixes[i]);
        table->AddLocalizedMessage(prefixes[i], "", "only here");
        ASSERT_TRUE(SaveXLIFF(table.get(), localizations[i].GetLocalizationFileName("fra")));
    }

    // A locale is accepted only if some localization has it: none is registered yet here, and none
    // has "deu" further down.
    EXPECT_FALSE(mManager->SetLocale("fra"));
    mManager->AddLocalization(nullptr);
    mManager->AddLocalization(&localizations[0]);
    mManager->AddLocalization(&localizations[1]);
    EXPECT_STREQ(mManager->Localize("both"), "both"); // still in English
    EXPECT_FALSE(mManager->SetLocale("deu"));
    EXPECT_TRUE(mManager->SetLocale("fra"));
    // The localization added first wins; the next is asked only for what the first lacks, and the
    // default comes last.
    EXPECT_STREQ(mManager->Localize("both"), "first");
    EXPECT_STREQ(mManager->Localize("second", "default"), "only here");
    EXPECT_STREQ(mManager->Localize("none", "default"), "default");
    EXPECT_STREQ(mManager->Localize(""), "");
    EXPECT_EQ(mManager->Localize(nullptr), nullptr);
    EXPECT_STREQ(Make("object")->Localize("both"), "first");

    mManager->RemoveLocalization(&localizations[0]);
    EXPECT_STREQ(mManager->Localize("both"), "second");
}

TEST_F(ManagerServices, MovesTheListenersToANewEmitter)
{
    // Declared before the callbacks, which hold its address and so must not outlive it.
    KString heard;
    KNyxLogCallback a, b;
    a.SetCallback([](KNyxMessage*, void* text) { *static_cast<KString*>(text) += "a"; }, &heard);
    b.SetCallback([](KNyxMessage*, void* text) { *static_cast<KString*>(text) += "b"; }, &heard);
    mManager->GetMessageEmitter().AddListener(a);
    mManager->GetMessageEmitter().AddListener(b);

    auto* emitter = new KNyxMessageEmitter;
    // Setting the emitter that is already in place succeeds and must not connect the listeners a
    // second time.
    EXPECT_TRUE(mManager->SetMessageEmitter(emitter) && mManager->SetMessageEmitter(emitter));
    EXPECT_EQ(&mManager->GetMessageEmitter(), emitter);
    Make("object")->EmitMessage(KNyxMessage::Create("message"));
    // Null does not leave the manager without an emitter: another takes over, along with the
    // listeners.
    EXPECT_TRUE(mManager->SetMessageEmitter(nullptr));
    mManager->GetMessageEmitter().LogMessage(KNyxMessage::Create("message"));
    // Two messages, each heard once by both listeners in the order in which they were added.
    EXPECT_STREQ(heard, "abab");
}
