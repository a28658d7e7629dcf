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
    for (int i = 0; const KNyxNode* node = scene.GetSrcObject<KNyxNode>(i); ++i) {
        const KString name = node->GetNameWithNameSpacePrefix();
        if (std::string_view(KNyxObject::RemovePrefix(name)) == "~nyxexport~")
            return true;
    }
    return false;
}

void WriteContentCount(KRecordWriter& out, const KNyxScene& scene)
{
    auto block = out.OpenBlock("ContentCount");
    const KNyxNode* root = scene.GetRootNode();
    out.Put("Version", "100");
    out.Put("Model", root ? root->GetChildCount(true) : 0);
    out.Put("Device", 0);
    out.Put("Character", scene.GetSrcObjectCount<KNyxCharacter>());
    out.Put("Actor", 0);
    out.Put("Constraint", scene.GetSrcObjectCount<KNyxConstraint>());
    out.Put("Media", 0);
}

/// Those that the scene knows more of than the name, and that are selected.
void WriteTakes(KRecordWriter& out, const KNyxScene& scene)
{
    auto block = out.OpenBlock("Takes");
    out.Put("Version", 101);
    out.Put("Current", scene.GetCurrentTakeName());
    KArrayTemplate<KString*> names;
    scene.FillTakeNameArray(names);
    for (const KString* name : names) {
        const KNyxTakeInfo* info = *name == "Default" ? nullptr : scene.GetTakeInfo(*name);
        if (!info || !info->mSelect)
            continue;
        auto take = out.OpenBlock("Take", info->mName);
        if (!info->mDescription.IsEmpty())
            out.Put("Comments", info->mDescription);
        out.Put("LocalTime", info->mLocalTimeSpan.GetStart(), info->mLocalTimeSpan.GetStop());
        out.Put("ReferenceTime", info->mReferenceTimeSpan.GetStart(), info->mReferenceTimeSpan.GetStop());
        WriteThumbnail(out, info->GetTakeThumbnail());
    }
    names.DeleteAndClear();
}

} // namespace

void WriteSummary(KRecordWriter& out, KNyxScene& scene)
{
    // Text files have one section only.
    if (!out.GetFile().ProjectCreateExtensionSection(false))
        return;
    {
        auto block = out.OpenBlock("Summary");
        const bool isTemplate = IsTemplate(scene);
        KNyxIOSettings::IOSettingsRef().SetBoolProp(GetExportOptionPath("Template"), isTemplate);
        out.Put("Version", 101);
        out.Put("Template", isTemplate);
        out.Put("PasswordProtection", !GetExportPassword().IsEmpty());
        WriteContentCount(out, scene);
        WriteTakes(out, scene);
    }
    out.GetFile().ProjectCloseSection();
}

} // namespace nyxsdk_cm_infra
