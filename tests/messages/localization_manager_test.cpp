/*
 * Checks how the localization manager finds table files by folder and prefix, takes the locale
 * from the file's name and reads a table on demand. WriteTable() makes real tables through
 * SaveXLIFF, and GetLocales() joins the known locales in the order of their indexes. Both tests
 * set the folder and the prefix before they ask for anything; the second then changes files while
 * the manager is in use.
 */
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_manager.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <memory>

using namespace nyxsdk_cm_infra;

namespace
{

/// Writes the table of a locale with the one text "hello".
void WriteTable(const std::string& fileName, const char* locale, const char* hello)
{
    std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create(locale));
    table->AddLocalizedMessage("hello", "Hello", hello);
    // A failed assertion leaves just this helper; the calling test goes on.
    ASSERT_TRUE(SaveXLIFF(table.get(), fileName.c_str()));
}

std::string GetLocales(const KNyxLocalizationManager& manager)
{
    std::string names;
    for (int i = 0; i < manager.GetKnownLocaleCount(); ++i)
        names += manager.GetKnownLocale(i).Buffer() + std::string(" ");
    return names;
}

} // namespace

TEST(LocalizationManager, FindsTheFilesOfItsPrefix)
{
    KTemporaryFolder folder;
    // The prefix matches in either case, and "-" or "_" may follow it, but ".XLF" is refused, as
    // is a name without a locale. The two spellings of "fra" count as one locale.
    for (const char* name : {"app-fra.xlf", "APP-deu.xlf", "app-FRA.xlf", "app_jpn.xlf", "app-ita.XLF",
                             "app.xlf", "app-.xlf", "other-eng.xlf"})
        std::ofstream(folder / name);
    // A folder is no table, even if its name fits.
    std::filesystem::create_directory(folder / "app-esp.xlf");

    KNyxLocalizationManager manager;
    manager.SetLocalizationRepositoryFolder((folder / "").c_str());
    manager.SetLocalizationBaseNamePrefix("app");
    // An empty prefix is ignored: the file name asked for below still begins with "app".
    manager.SetLocalizationBaseNamePrefix("");
    EXPECT_STREQ(manager.GetLocalizationFileName("fra"), (folder / "app-fra.xlf").c_str());
    EXPECT_EQ(GetLocales(manager), "deu FRA jpn ");
    EXPECT_EQ(manager.GetCurrentLocalization(), nullptr);
    // The valid indexes are 0 to 2; beyond them the answer is an empty string, not null.
    EXPECT_STREQ(manager.GetKnownLocale(-1), "");
    EXPECT_STREQ(manager.GetKnownLocale(3), "");
}

TEST(LocalizationManager, ReadsATableWhenItIsAskedFor)
{
    KTemporaryFolder folder;
    KNyxLocalizationManager manager;
    manager.SetLocalizationRepositoryFolder((folder / "").c_str());
    manager.SetLocalizationBaseNamePrefix("app");
    WriteTable(folder / "app-eng.xlf", "eng", "Hello");
    WriteTable(folder / "App-Fra.xlf", "fra", "Bonjour");
    std::ofstream(folder / "app-deu.xlf") << "<xliff><file";

    // Nothing has been chosen yet, so "eng" is the current locale.
    const KNyxLocalization* english = manager.GetCurrentLocalization();
    ASSERT_TRUE(english);
    EXPECT_STREQ(english->FindMessage("hello"), "Hello");
    // The same pointer shows that the table is kept after the first reading and found in either
    // case.
    EXPECT_EQ(manager.GetLocalization("ENG"), english);
    EXPECT_TRUE(manager.SetCurrentLocalization("FRA")); // the case of the file's name does not matter
    EXPECT_STREQ(manager.GetCurrentLocalization()->FindMessage("hello"), "Bonjour");

    // "deu" comes twice because a table that failed to load must fail again, not turn up half
    // read. A refused choice leaves French current, as is checked further down.
    for (const char* missing : {"deu", "deu", "ita", "", static_cast<const char*>(nullptr)}) {
        EXPECT_EQ(manager.GetLocalization(missing), nullptr);
        EXPECT_FALSE(manager.SetCurrentLocalization(missing));
    }
    EXPECT_EQ(GetLocales(manager), "deu eng Fra ");
    // A failure is not remembered: once the file is whole, it loads. "ita" is found although its
    // file is newer than the list of locales.
    WriteTable(folder / "app-deu.xlf", "deu", "Hallo");
    WriteTable(folder / "app-ita.xlf", "ita", "Ciao");
    ASSERT_TRUE(manager.GetLocalization("deu") && manager.GetLocalization("ita"));
    EXPECT_STREQ(manager.GetLocalization("deu")->FindMessage("hello"), "Hallo");
    // The name is spelled as in the file's name, "App-Fra.xlf", not as in the request "FRA".
    EXPECT_STREQ(manager.GetCurrentLocalization()->GetLocaleName(), "Fra");

    // This also drops the choice of French, so the default is current again.
    manager.ResetKnownLocales();
    EXPECT_STREQ(manager.GetCurrentLocalization()->GetLocaleName(), "eng");
}
