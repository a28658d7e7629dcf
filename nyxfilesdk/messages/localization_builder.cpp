/*
 * Walks from an object through everything connected into it and enters the texts it finds into the
 * table. The buildLocalization overloads pick the start for Read, which works through a queue and
 * passes objects to AddObject; from there texts reach the table by AddName or AddText. The set of
 * known ids lasts across calls, so that cycles end and repeated calls skip what was visited
 * before.
 */
#include "nyxfilesdk/messages/localization_builder.h"

#include "nyxfilesdk/io/widgets/widget_tools.h"
#include "nyxfilesdk/manager/plugin.h"
#include "nyxfilesdk/messages/localization.h"

#include <algorithm>
#include <deque>
#include <span>

namespace nyxsdk_cm_infra
{
namespace
{

/// The flag of objects whose name no user sees.
constexpr unsigned kHasInternalName = 0x10000000;

// Describes a property to look up and how its text is told apart from others of the same object:
// with the id "size", the tooltip is filed under "size:tooltip" and the label under "size" itself.
struct KTextProperty
{
    const char* mName;
    const char* mSuffix; // of the text's id
    bool mIsList = false;
};

// clang-format off
constexpr KTextProperty kUITexts[] = {
    {"label",      ""},
    {"caption",    ":caption"},
    {"tooltip",    ":tooltip"},
    {"minlabel",   ":minlabel"},
    {"maxlabel",   ":maxlabel"},
    {"onlabel",    ":onlabel"},
    {"offlabel",   ":offlabel"},
    {"rightlabel", ":rightlabel"},
    {"keyword",    ":keyword",    true},
    {"category",   ":category",   true},
};
constexpr KTextProperty kObjectTexts[] = {
    {"keyword",     "", true},
    {"description", ""},
    {"category",    "", true},
};
// clang-format on

} // namespace

KNyxLocalizationBuilder::KNyxLocalizationBuilder(KNyxSdkManager&, KNyxLocalization* table)
    : mTable(table ? table : KNyxLocalization::Create("eng"))
{}

// Defined here because the table's type, which the owning pointer must delete, is incomplete in
// the header.
KNyxLocalizationBuilder::~KNyxLocalizationBuilder() = default;

bool KNyxLocalizationBuilder::buildLocalization(const KNyxObject& object)
{
    buildLocalization(object.GetRootProperty());
    // What a document shares with others is still missing.
    for (int i = 0; const KNyxObject* source = object.GetSrcObject(i); ++i)
        buildLocalization(source->GetRootProperty());
    return true;
}

bool KNyxLocalizationBuilder::buildLocalization(const KNyxPlugin& plugin)
{
    const KNyxObject* settings = plugin.GetPluginSettings();
    // A plug-in without settings counts as a success.
    return !settings || buildLocalization(settings->GetRootProperty());
}

bool KNyxLocalizationBuilder::buildLocalization(const KNyxProperty& property)
{
    Read(property.GetNyxObject(), property.IsRoot());
    return true;
}

void KNyxLocalizationBuilder::Read(KNyxObject* start, bool isRoot)
{
    std::deque<KNyxObject*> waiting{start};
    // The flag describes the start alone; whatever is queued behind it is read in full. The step
    // also runs after a continue, so skipped objects leave the queue.
    for (; !waiting.empty(); waiting.pop_front(), isRoot = true) {
        KNyxObject* object = waiting.front();
        if (!object || !mKnownObjects.insert(object->GetUniqueID()).second)
            continue;
        if (isRoot) {
            AddObject(*object);
            const KNyxPropertyPage* model = object->GetPropertyHandle().GetPage()->GetInstanceOf();
            // When the page is an instance of another, the object behind that one is read as well.
            // A null one is dropped by the test above.
            if (model)
                waiting.push_back(static_cast<KNyxObject*>(model->GetDataPtr()));
        }
        const bool isDocument = isRoot && object->GetClassId().Is(KNyxClassKind::eDocument);
        for (int i = 0; KNyxObject* source = object->GetSrcObject(i); ++i) {
            // Loaded before its turn comes, since its properties and its own sources are read
            // then.
            if (!source->ContentIsLoaded())
                source->ContentLoad();
            // A source is left out if it goes into two objects, say, or into any property; one
            // that goes into the document alone is followed.
            const bool isShared = source->GetDstObjectCount() > 1 || source->GetDstPropertyCount() > 0;
            if (!isDocument || !isShared)
                waiting.push_back(source);
        }
    }
}

void KNyxLocalizationBuilder::AddObject(const KNyxObject& object)
{
    const bool isUI = object.Is(KNyxUIObject::ClassId);
    // Stays empty for objects outside the user interface, so each of their texts becomes its own
    // id and the suffix goes unused.
    KString id;
    if (isUI)
        id = GetTextKey(static_cast<const KNyxUIObject&>(object));
    else if (!(object.GetObjectFlags() & kHasInternalName))
        AddName(object);

    // The explicit span gives both branches one type, as the arrays differ in length.
    for (const auto& [name, suffix, isList] :
         isUI ? std::span<const KTextProperty>(kUITexts) : kObjectTexts) {
        const KNyxProperty property = object.FindProperty(name);
        if (property.IsValid() && !isList)
            AddText(property.Get<KString>(), id, suffix);
        if (!isList)
            continue;
        // One id can't stand for several texts.
        const nyxStringList texts = property.Get<nyxStringList>();
        const auto isText = [](const KString& text) { return !text.IsEmpty(); };
        // Empty strings don't count: a list of "red" and "" keeps the object's id, while "red" and
        // "blue" each serve as their own.
        const bool isOne = std::ranges::count_if(texts, isText) == 1;
        for (const KString& text : texts) {
            if (isText(text))
                AddText(text, isOne ? id : KString(), suffix);
        }
    }
}

void KNyxLocalizationBuilder::AddName(const KNyxObject& object)
{
    const KString name = object.GetName();
    const KNyxProperty translation = object.FindProperty("LocalizedUID");
    // Without the property the name is treated like any other text. With it, its text is the
    // target; an empty one keeps the name out of the table.
    if (!translation.IsValid())
        AddText(name);
    else if (!translation.Get<KString>().IsEmpty())
        mTable->AddLocalizedMessage(name, name, translation.Get<KString>());
}

void KNyxLocalizationBuilder::AddText(const KString& source, const KString& id, const char* suffix)
{
    const KString fullId = id.IsEmpty() ? id : id + suffix;
    const char* target = mTable->FindMessage(fullId);
    // The translation under this id comes first, then one filed under the source text itself, then
    // the source unchanged. If "Size" is already translated under its own id, a new caption "Size"
    // starts out with that translation.
    mTable->AddLocalizedMessage(fullId, source,
                                target ? target : mTable->GetLocalizedMessage(source, source));
}

bool KNyxLocalizationBuilder::writeLocalization(const char* fileName) const
{
    return SaveXLIFF(mTable.get(), fileName);
}

} // namespace nyxsdk_cm_infra
