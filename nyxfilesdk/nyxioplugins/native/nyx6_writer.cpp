/*
 * Writes a document in the version 6 layout, fitted to the export version that was chosen.
 * WriteContent looks up the target, adapts stacks and textures, and then gathers the content and
 * the stored names on which the sections draw. Both have to be complete before the first section
 * is written. Changes that must outlast the call are held in the prepared document, while mOut
 * serves plug-ins only during their own callback.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx6_writer.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/prepared_document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/embedded_files.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

// Sets the bits from eByte up to and including eHalfFloat. With 1 and 3 for the two, 16 - 2 gives
// 14, which is bits 1, 2 and 3. Each type numbered between them is included, so their order in the
// enumeration matters.
constexpr uint32_t kSizedNumbers = (2u << eHalfFloat) - (1u << eByte);
constexpr uint32_t kRecentTypes =
    kSizedNumbers | 1u << eVector2 | 1u << eBlob | 1u << eDistance | 1u << eDateTime;

// clang-format off
constexpr KExportTarget kTargets[] = {
    // identifier      left out       compounds  textures in layers  old smoothing  templates
    {"NYX60_QZ60",     kRecentTypes,  true,      true,               true},
    {"NYX200508_QZ70", kRecentTypes,  true,      true,               true},
    {"NYX200602_QZ75", kRecentTypes,  true,      true,               true},
    {"NYX200608",      kRecentTypes,  true,      true,               true},
    {"NYX200611",      kRecentTypes,  true,      true,               true},
    {"NYX200900",      kSizedNumbers, false,     true},
    {"NYX201000",      0,             false,     true},
    {"NYX200900v7",    0,             false,     false,              false,         true},
};
// clang-format on

KExportTarget FindTarget(std::string_view identifier)
{
    // The identifier must match exactly. One that is not in the table gets a default
    // KExportTarget.
    const auto found = std::ranges::find(kTargets, identifier, &KExportTarget::identifier);
    return found != std::end(kTargets) ? *found : KExportTarget();
}

} // namespace

KNyxWriter* CreateWriterNyx6(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId)
{
    // Checked before the cast, as sub-formats run from 0 to 2. With -1 or 3 there is no writer.
    if (subId < KNativeWriter::eBinary || subId > KNativeWriter::eEncrypted)
        return nullptr;
    return new KNyxWriterNyx6(manager, exporter, KNativeWriter::ESubFormat(subId), pluginId);
}

void KNyxWriterNyx6::PluginWriteParameters(KNyxObject& parameters)
{
    // Null except while ReadContent's counterpart here runs the plug-ins, so a call at another
    // time writes nothing.
    if (mOut) {
        WriteProperties(*mOut, parameters);
        WriteObjectFlags(*mOut, parameters);
    }
}

void KNyxWriterNyx6::WriteContent(KRecordWriter& out, KPreparedDocument& prepared)
{
    KNyxScene* scene = out.GetScene();
    // Comes first because the handling of textures below depends on the target.
    out.mTarget = FindTarget(mExportVersion);
    WarnOfLostProperties(out.GetDocument());
    WarnOfIncompleteStacks(prepared.stackTakes.emplace(out.GetDocument()));
    // Kept in prepared and not in a local, so that it outlives this call.
    if (scene && out.mTarget.hasTexturesInLayers)
        prepared.texturesInLayers.emplace(*scene);

    if (!out.mFolderAlong.IsEmpty()) {
        KNyxEmbeddedFilesAccumulator files(*out.GetDocument().GetNyxSdkManager(), "",
                                           out.mOptions.skippedProperties);
        FindEmbeddedFiles(out, files);
    }
    KDocumentContent content(out.GetDocument());
    // The new names of stacks must be in the content before KStoredNames is built from it, or the
    // old ones would be stored.
    for (const auto& [stack, name] : prepared.stackTakes->GetNewNames())
        content.Rename(*stack, name);
    const KStoredNames names(content);
    out.mNames = &names;
    WriteDocumentName(out);
    // The originals are only collected here. They are written after the definitions, ahead of the
    // ordinary objects.
    const std::vector<KOutsideOriginal> originals = WriteReferences(out, content);
    WriteDefinitions(out, content);
    WriteOriginals(out, originals);
    WriteObjects(out, content, [&] {
        mOut = &out;
        if (scene)
            PluginsWrite(out.GetFile());
        mOut = nullptr;
    });
    WritePassword(out);
    // Null tells WriteConnections that no textures were put into layers for this target.
    WriteConnections(out, content, prepared.texturesInLayers ? &*prepared.texturesInLayers : nullptr);
    WriteTakes(out);
    WriteVersion5Settings(out);
    // Closes the main section of the writer's own file, so whatever belongs to that section has to
    // be written before this.
    EndWithSummary(out);
    // Clears the pointer before the local names are destroyed.
    out.mNames = nullptr;
}

} // namespace nyxsdk_cm_infra
