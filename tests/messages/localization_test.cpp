/*
 * Checks a table of localized texts, first in memory and then in its XLIFF form. The first test
 * adds entries and looks them up by id, with the fallbacks for ids that are not there. ReadXLIFF()
 * writes a text to a temporary file and loads it as French, so that the cases can tell a file
 * without usable entries from one that cannot be read. The last test compares a saved file
 * character by character.
 */
#include "nyxfilesdk/messages/localization.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <memory>

using namespace nyxsdk_cm_infra;

TEST(Localization, FindsTextsByTheirIds)
{
    std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create("fra"));
    table->AddLocalizedMessage("b", "Old", "Ancien");
    const char* old = table->FindMessage("b");
    // A null source is stored as an empty one, and an empty target still makes an entry.
    table->AddLocalizedMessage("a", nullptr, "");
    // With an empty id the source becomes the id.
    table->AddLocalizedMessage("", "Open", "Ouvrir");
    // The id is in use, so source and target are replaced and the count does not grow.
    table->AddLocalizedMessage("b", "New", "Nouveau");
    // A null target adds nothing, and neither does the next call, which has no id and no source to
    // take its place. That leaves three entries.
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
    // An empty translation counts as found, so the default is not used.
    EXPECT_STREQ(table->GetLocalizedMessage("a", "default"), "");
    EXPECT_STREQ(table->GetLocalizedMessage("x", "default"), "default");
    // Without a default, the id itself is returned.
    EXPECT_STREQ(table->GetLocalizedMessage("x", nullptr), "x");
    EXPECT_EQ(table->GetLocalizedMessage(nullptr, nullptr), nullptr);
}

namespace
{

/// Reads a file with this text into a new table for French: "id=source=target" for each entry.
std::string ReadXLIFF(const std::string& text)
{
    KTemporaryFolder folder;
    std::ofstream(folder / "a.xlf") << text;
    const std::unique_ptr<KNyxLocalization> table(LoadXLIFF("fra", (folder / "a.xlf").c_str()));
    // "none" means that no table came back; an empty result means a readable file without entries.
    if (!table)
        return "none";
    KString id, source, target, all;
    for (int i = 0; table->GetLocalizedMessageByIndex(i, &id, &source, &target); ++i)
        all += id + "=" + source + "=" + target + " ";
    return all.Buffer();
}

} // namespace

TEST(Localization, ReadsXLIFF)
{
    // The codes are in capitals, yet match the table's "fra" and the source language "eng".
    const std::string file = "<xliff><file source-language='ENG' target-language='FRA'><body>";
    const std::string end = "</body></file></xliff>";
    // The cases cover a plain unit; one without an id, which takes its source as id; text in a
    // nested element, which is dropped; and units with an empty target or with neither id nor
    // source, which are skipped. With xml:lang, the French target "C" wins over the German "B",
    // and the German source is ignored. Of the three file elements, the first may lack a target
    // language, while the others fail on source "deu" and target "ita". The last two cases are cut
    // off or empty and give no table.
    const std::pair<std::string, const char*> cases[] = {
        {file + "<trans-unit id='a'><source>A</source><target>B</target></trans-unit>" + end, "a=A=B "},
        {file + "<trans-unit><SOURCE>A &amp; a</SOURCE><target>B</target></trans-unit>" + end,
         "A & a=A & a=B "},
        {file + "<trans-unit id='a'><target>B<g>C</g></target></trans-unit>" + end, "a==B "},
        {file + "<trans-unit id='a'><target/></trans-unit><trans-unit><target>B</target></trans-unit>" + end,
         ""},
        {file +
             "<trans-unit id='a'><source xml:lang='deu'>A</source><target xml:lang='deu'>B</target>"
             "<target xml:lang='Fra'>C</target></trans-unit>" +
             end,
         "a==C "},
        {"<xliff><file source-language='eng'><trans-unit id='a'><target>B</target></trans-unit></file>"
         "<file source-language='deu'><trans-unit id='b'><target>C</target></trans-unit></file>"
         "<file source-language='eng' target-language='ita'><trans-unit "
         "id='c'><target>D</target></trans-unit></file>"
         "</xliff>",
         "a==B "},
        {"<a/>", ""},
        {file, "none"},
        {"", "none"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(ReadXLIFF(text), expected) << text;
    EXPECT_EQ(LoadXLIFF("fra", "missing.xlf"), nullptr);
    // The cast picks the overload that fills an existing table; null is refused.
    EXPECT_FALSE(LoadXLIFF(static_cast<KNyxLocalization*>(nullptr), "missing.xlf"));
}

TEST(Localization, WritesXLIFF)
{
    KTemporaryFolder folder;
    std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create("fra"));
    table->AddLocalizedMessage("b", "1 < 2", "1\x01 & 2"); // a control character would spoil the whole file
    // An empty source leaves out its element, while an empty target is still written. "B" comes
    // before "b" in the file.
    table->AddLocalizedMessage("B", "", "");
    EXPECT_FALSE(SaveXLIFF(table.get(), "") || SaveXLIFF(nullptr, (folder / "a.xlf").c_str()));
    ASSERT_TRUE(SaveXLIFF(table.get(), (folder / "a.xlf").c_str()));
    std::ifstream file(folder / "a.xlf");
    // The whole text is compared, so a change of indentation or of the order of attributes fails
    // here.
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), R"(<?xml version="1.0" encoding="utf-8"?>
<xliff version="1.2" xmlns="urn:oasis:names:tc:xliff:document:1.2">
  <file source-language="eng" target-language="fra" datatype="NYX">
    <body>
      <trans-unit id="B">
        <target></target>
      </trans-unit>
      <trans-unit id="b">
        <source>1 &lt; 2</source>
        <target>1 &amp; 2</target>
      </trans-unit>
    </body>
  </file>
</xliff>
)");
}
