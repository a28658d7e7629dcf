/*
 * Checks which texts a localization builder gathers from objects, widgets and documents, and under
 * which ids. A test makes a few objects with the fixture's helpers, hands one or more to
 * buildLocalization() and compares the outcome of Read(), which sends the builder's table through
 * an XLIFF file and back. The expected strings thus fix the order of the ids too, with capitals
 * before small letters.
 */
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/io/widgets/ui_definition.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_builder.h"

#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

namespace
{

class LocalizationBuilder : public ManagerTest
{
protected:
    KNyxObject* MakeWidget() { return KNyxUIObject::Create(mManager, "widget"); }
    static void SetText(KNyxObject* object, const char* name, const char* text)
    {
        KNyxProperty::Create(object, name, DTString).Set(KString(text));
    }

    /// All that the builder has: "id=source=target" for each text.
    std::string Read(const KNyxLocalizationBuilder& builder)
    {
        KTemporaryFolder folder;
        EXPECT_TRUE(builder.writeLocalization((folder / "a.xlf").c_str()));
        const std::unique_ptr<KNyxLocalization> table(LoadXLIFF("fra", (folder / "a.xlf").c_str()));
        KString id, source, target, all;
        for (int i = 0; table->GetLocalizedMessageByIndex(i, &id, &source, &target); ++i)
            all += id + "=" + source + "=" + target + " ";
        return all.Buffer();
    }
};

} // namespace

TEST_F(LocalizationBuilder, ReadsNamesAndDescriptions)
{
    KNyxObject* cube = Make("Cube");
    KNyxObject* part = Make("Part");
    KNyxObject* model = Make("Model");
    KNyxObject* hidden = Make("hidden");
    cube->ConnectSrcObject(part);
    // Unless the builder remembers the objects it has visited, this walk would not end.
    part->ConnectSrcObject(cube); // a circle
    part->ConnectSrcObject(hidden);
    // With this flag the name "hidden" stays out of the table, while the description "Text" still
    // goes in.
    hidden->SetObjectFlags(KNyxObject::EObjectFlag(0x10000000), true);
    SetText(hidden, "description", "Text");
    SetText(part, "LocalizedUID", "Partie");
    // An empty LocalizedUID keeps the object out: no entry for Model is expected.
    SetText(model, "LocalizedUID", "");
    nyxStringList words;
    // Index 0 stays empty and must add no entry; "Word" at index 1 does.
    words.SetSize(2);
    words.Set("Word", 1);
    KNyxProperty::Create(cube, "keyword", DTStringList).Set(words);

    KNyxLocalization* table = KNyxLocalization::Create("fra");
    // This translation must survive, while its empty source is filled from the object:
    // Cube=Cube=Le cube.
    table->AddLocalizedMessage("Cube", "", "Le cube");
    KNyxLocalizationBuilder builder(*mManager, table);
    EXPECT_TRUE(builder.buildLocalization(*cube) && builder.buildLocalization(*model) &&
                builder.buildLocalization(KNyxProperty()));
    const char* texts = "Cube=Cube=Le cube Part=Part=Partie Text=Text=Text Word=Word=Word ";
    EXPECT_EQ(Read(builder), texts);
    // Cube has been read already, so its new name adds nothing on the second call.
    cube->SetName("Other");
    builder.buildLocalization(*cube);
    EXPECT_EQ(Read(builder), texts);
}

TEST_F(LocalizationBuilder, ReadsWidgetsByTheirIds)
{
    KNyxObject* widget = MakeWidget();
    SetText(widget, "id", "unused");
    // The labelid goes before the id: the label is stored as "open" and the caption as
    // "open:caption".
    SetText(widget, "labelid", "open");
    SetText(widget, "label", "Open");
    SetText(widget, "caption", "Open file");
    SetText(widget, "description", "unused");
    KNyxObject* plain = MakeWidget();
    // Without an id, the text serves as its own id.
    SetText(plain, "tooltip", "Closes");

    KNyxLocalization* table = KNyxLocalization::Create("fra");
    // The source "Old" gives way to the widget's present caption, but the target "Ouvrir" is kept.
    table->AddLocalizedMessage("open:caption", "Old", "Ouvrir");
    KNyxLocalizationBuilder builder(*mManager, table);
    builder.buildLocalization(*widget);
    builder.buildLocalization(*plain);
    EXPECT_EQ(Read(builder), "Closes=Closes=Closes open=Open=Open open:caption=Open file=Ouvrir ");
}

TEST_F(LocalizationBuilder, KeepsTheKeywordsOfAWidgetApart)
{
    KNyxLocalizationBuilder builder(*mManager, KNyxLocalization::Create("fra"));
    for (const char* id : {"one", "two"}) {
        nyxStringList words;
        words.Add("red");
        if (id == std::string("two"))
            words.Add("blue");
        KNyxObject* widget = MakeWidget();
        SetText(widget, "id", id);
        // A single keyword is stored under the widget's id, as "one:keyword". One id cannot hold
        // two words, so "red" and "blue" of the second widget are stored under their own texts.
        KNyxProperty::Create(widget, "keyword", DTStringList).Set(words);
        builder.buildLocalization(*widget);
    }
    EXPECT_EQ(Read(builder), "blue=blue=blue one:keyword=red=red red=red=red ");
}

TEST_F(LocalizationBuilder, LeavesOutWhatADocumentShares)
{
    KNyxObject* folder = Make("Folder");
    KNyxDocument* document = KNyxDocument::Create(mManager, "Document");
    KNyxObject* shared = Make("Shared");
    folder->ConnectSrcObject(document);
    document->ConnectSrcObject(Make("Own"));
    document->ConnectSrcObject(shared);
    // Shared now also feeds an object outside the document, so it is left out when the document is
    // reached through Folder.
    Make("Other")->ConnectSrcObject(shared);

    KNyxLocalizationBuilder builder(*mManager, KNyxLocalization::Create("fra"));
    builder.buildLocalization(*folder);
    EXPECT_EQ(Read(builder), "Document=Document=Document Folder=Folder=Folder Own=Own=Own ");
    builder.buildLocalization(*document); // asked for itself, it is read whole
    EXPECT_TRUE(Read(builder).ends_with("Shared=Shared=Shared "));
}
