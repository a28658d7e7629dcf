/*
 * Writes the password, the settings for version 5, the list of takes and the summary. For a binary
 * file WriteSummary gathers a KSummary from the scene, and its other overload puts that into a
 * section of its own. A text has no such section, so WriteTakesOfText writes the same list of
 * takes into the body. Both get the list from ListTakes and write it with WriteTakeList. The media
 * count comes from the writer, so the summary has to follow the step that counts media.
 */
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Whether a node has the name by which programs mark their templates.
bool IsTemplate(const KNyxScene& scene)
{
    // The name counts without its prefix and has to match as a whole; the first such node settles
    // it.
    for (int i = 0; const KNyxNode* node = scene.GetSrcObject<KNyxNode>(i); ++i) {
        const KString name = node->GetNameWithNameSpacePrefix();
        if (std::string_view(KNyxObject::RemovePrefix(name)) == "~nyxexport~")
            return true;
    }
    return false;
}

/// The scene's takes. In version 7 they are described as their stacks, and stacks without a take are added.
std::vector<KNyxTakeInfo> ListTakes(const KRecordWriter& out, const KNyxScene& scene)
{
    std::vector<KNyxTakeInfo> takes = ListTakeInfos(scene);
    if (!out.Is(eVersion7))
        return takes;
    // A take with a stack of its name is replaced by the description of that stack. One without a
    // stack stays as the scene describes it.
    for (KNyxTakeInfo& take : takes) {
        if (const KNyxObject* stack = scene.FindSrcObject(KNyxAnimStack::ClassId, take.mName))
            take = DescribeStack(*KNyxCast<KNyxAnimStack>(stack));
    }
    for (int i = 0; const auto* stack = scene.GetSrcObject<KNyxAnimStack>(i); ++i) {
        const std::string_view name = stack->GetName();
        // Nameless stacks and "Default" are left out. The search in the list also covers stacks
        // added by this loop, so two stacks of one name give one entry, that of the first.
        if (!name.empty() && name != "Default" && !scene.GetTakeInfo(KString(name)) &&
            std::ranges::find(takes, name, &KNyxTakeInfo::mName) == takes.end())
            takes.push_back(DescribeStack(*stack));
    }
    return takes;
}

void WriteContentCount(KRecordWriter& out, const KSummary& summary)
{
    auto block = out.OpenBlock("ContentCount");
    out.Put("Version", "100");
    // Name and number share an index, so both arrays of KSummary must keep the same order.
    for (size_t i = 0; i < std::size(summary.counts); ++i)
        out.Put(KSummary::kCounted[i], summary.counts[i]);
}

void WriteTakeList(KRecordWriter& out, const KSummary& summary)
{
    auto block = out.OpenBlock("Takes");
    out.Put("Version", 101);
    out.Put("Current", summary.currentTake);
    for (const KNyxTakeInfo& info : summary.takes) {
        auto take = out.OpenBlock("Take", info.mName);
        if (!info.mDescription.IsEmpty())
            out.Put("Comments", info.mDescription);
        out.Put("LocalTime", info.mLocalTimeSpan.GetStart(), info.mLocalTimeSpan.GetStop());
        out.Put("ReferenceTime", info.mReferenceTimeSpan.GetStart(), info.mReferenceTimeSpan.GetStop());
        WriteThumbnail(out, info.GetTakeThumbnail());
    }
}

} // namespace

void WritePassword(KRecordWriter& out)
{
    KNyx& file = out.GetFile();
    const KString& password = out.mOptions.password;
    // The first call does the writing, and the rest only decides whether its failure deserves a
    // warning. A binary file or a block inside another file passes without one.
    if (!password.IsEmpty() && !file.WritePassword(password) && !file.IsBinary() && !out.mOuter)
        out.WarnOnce(out.GetDocument(), "texts are not protected by a password");
}

void WriteVersion5Settings(KRecordWriter& out)
{
    if (!out.GetScene() || !out.mOptions.globalSettings)
        return;
    // A heading of three comment lines: the title, a rule of 66 dashes and an empty line.
    for (const KString& line : {KString("Version 5 settings"), KString('-', 66), KString()})
        out.GetFile().WriteComments(line);
    auto section = out.OpenBlock("Version5");
    WriteSceneSettings(out, *out.GetScene());
}

void WriteTakesOfText(KRecordWriter& out)
{
    // Binary files have their takes in the summary.
    if (!out.GetScene() || out.GetFile().IsBinary())
        return;
    KSummary summary;
    summary.currentTake = out.GetScene()->GetCurrentTakeName();
    summary.takes = ListTakes(out, *out.GetScene());
    // Without a current take and a list there is no block at all, not an empty one.
    if (summary.currentTake.IsEmpty() && summary.takes.empty())
        return;
    out.PutHeadline("Takes");
    WriteTakeList(out, summary);
}

bool WriteSummary(KRecordWriter& out, const KSummary& summary, bool replacesLastSection)
{
    // Text files have one section only.
    if (!out.GetFile().ProjectCreateExtensionSection(replacesLastSection))
        return false;
    {
        // The inner scope ends the block before the section is closed; otherwise the end of the
        // block would be written after the section.
        auto block = out.OpenBlock("Summary");
        out.Put("Version", 101);
        out.Put("Template", summary.isTemplate);
        out.Put("PasswordProtection", summary.hasPassword);
        WriteContentCount(out, summary);
        WriteSceneInfo(out, summary.sceneInfo);
        WriteTakeList(out, summary);
    }
    out.GetFile().ProjectCloseSection();
    // Errors while the blocks are written show up only in the file, so its last error decides the
    // result.
    return out.GetFile().GetLastErrorID() == KNyx::eNoError;
}

void WriteSummary(KRecordWriter& out, KNyxScene& scene, bool hasPassword)
{
    if (!out.GetFile().IsBinary())
        return;
    const KNyxNode* root = scene.GetRootNode();
    // The values follow the order of the members of KSummary, and the counts that of kCounted.
    // Models are all nodes below the root, at any depth, and 0 without a root. Devices and actors
    // are always given as 0.
    const KSummary summary = {
        IsTemplate(scene),
        hasPassword,
        {root ? root->GetChildCount(true) : 0, 0, scene.GetSrcObjectCount<KNyxCharacter>(), 0,
         out.Is(kVersion5) ? scene.GetCharacterCount() : scene.GetSrcObjectCount<KNyxConstraint>(),
         out.mMediaCount},
        out.Is(eVersion7) ? nullptr : scene.GetDocumentInfo(), // which has it in the header
        scene.GetCurrentTakeName(),
        ListTakes(out, scene)};
    // Set for false as well, so that the answer for an earlier scene does not remain.
    KNyxIOSettings::IOSettingsRef().SetBoolProp(GetExportOptionPath("Template"), summary.isTemplate);
    WriteSummary(out, summary);
}

} // namespace nyxsdk_cm_infra
