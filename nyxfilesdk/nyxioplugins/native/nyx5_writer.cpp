/*
 * Writes a scene in the early layout, into a file of the writer's own or into a block that a host
 * holds open. FileCreate and both forms of Write go through Run, which gives the work a memory
 * reserve and a way to close the file. WriteToFieldFile chooses the options and, for the oldest
 * export version, a copy of the scene. WriteContent then bakes and converts in place before
 * WriteVersion5Scene writes the sections, so that copy is what keeps the caller's scene unchanged.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"

#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/io/out_of_memory.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/nyxioplugins/native/writing/prepared_document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/clone_object.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// That of the scene, so that baked motion is right at each of its frames. One that only measures time, such
/// as milliseconds, would make huge files.
double GetSamplingRate(KNyxScene& scene)
{
    const double rate = scene.GetGlobalTimeSettings().GetFrameRate();
    // A rate of 24 stays 24, while 0.5 and 1000 both become 30.
    return rate >= 1 && rate <= 120 ? rate : 30;
}

void BakePivots(KNyxNode& root, double samplingRate)
{
    // The whole tree is marked first, since the one call after the loop converts it recursively
    // from the root.
    for (KNyxNodeWalk walk(root); KNyxNode* node = walk.Next();) {
        node->SetPivotState(KNyxNode::eSourceSet, KNyxNode::ePivotsUsed);
        node->SetPivotState(KNyxNode::eDestinationSet, KNyxNode::ePivotsUsed);
    }
    root.ConvertPivotAnimationRecursive(KNyxNode::eDestinationSet, samplingRate);
}

void ConvertSurfaces(KNyxScene& scene)
{
    KArrayTemplate<KNyxNode*> nodes; // all, before the first surface changes its class
    scene.FillNodeArray(nodes, KNyxNurbsSurface::ClassId, false);
    for (KNyxNode* node : nodes)
        KNyxGeometryConverter(scene.GetNyxSdkManager()).ConvertNurbsSurfaceToNurbInPlace(node);
}

} // namespace

void WriteVersion5Scene(KRecordWriter& out)
{
    // The pointer is not checked, so out must belong to a scene.
    KNyxScene& scene = *out.GetScene();
    const KTemporaryMembers members(scene); // which that of a pose, and one for a file of the host, lack yet
    if (out.mOptions.texture)
        ConnectTexturesOfNodes(scene);

    // Built once the temporary members and the textures are connected, so that the names are drawn
    // from the scene as it will be written.
    const KStoredNames names(KDocumentContent(scene), eEarly5);
    out.mNames = &names;
    if (out.mOptions.texture)
        WriteEarlyMedia(out);
    WriteSwitcherSection(out);
    WriteEarlyModels(out);
    WritePassword(out);
    if (out.mOptions.animation)
        WriteTakes(out);
    if (out.mOptions.gobo)
        WriteGobos(out);
    if (out.mOptions.character)
        WriteEarlyCharacters(out);
    WriteGenericPersistence(out);
    if (out.mOptions.character)
        WriteEarlyConstraints(out);
    if (out.mOptions.globalSettings)
        WriteSceneSettings(out, scene);
    // The names are a local object, and out must not keep a pointer to them after the return.
    out.mNames = nullptr;
}

KNyxWriterNyx::KNyxWriterNyx(KNyxSdkManager& manager, KNyxExporter* exporter, int pluginId)
    : KNativeWriter(manager, exporter, eEarly5, eBinary, pluginId)
{}

KNyxWriterNyx::~KNyxWriterNyx() = default;

void KNyxWriterNyx::SetFileMode(int mode)
{
    // Any number other than the two named modes means text, even one outside EFileMode. FileCreate
    // reads the result, so a file that is already open keeps its form.
    mSubFormat = mode == eModeBinary ? eBinary : mode == eModeEncrypted ? eEncrypted : eText;
}

template <class Work>
bool KNyxWriterNyx::Run(Work work)
{
    const KEndingGuard guard; // hosts call this writer without an exporter
    return RunWithMemoryReserve(
        mError,
        [this] {
            // Without an open file FileClose would fail with eFileNotOpened and put that over the
            // error at hand.
            if (IsFileOpen())
                FileClose();
        },
        work);
}

bool KNyxWriterNyx::FileCreate(char* name)
{
    return Run([&] { return KNativeWriter::FileCreate(name); });
}

bool KNyxWriterNyx::Write(KNyxDocument* document, KNyxStreamOptions* options)
{
    // Null passes this test and is reported by the base class as eInvalidDocumentHandle.
    if (document && !document->Is(KNyxScene::ClassId))
        return Fail(eUnsupportedDocumentType);
    return Run([&] {
        const KObjectInUse use(document);
        return KNativeWriter::Write(document, options);
    });
}

bool KNyxWriterNyx::Write(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file)
{
    // Goes past the events and the preparation that the other Write does. Null for the file leads
    // to the writer's own in the base class.
    return Run([&] { return WriteToFieldFile(document, options, file); });
}

void KNyxWriterNyx::WriteLiveVideo(KNyx& file)
{
    file.FieldWriteBegin("Video");
    file.FieldWriteC("Video input 1");
    file.FieldWriteBlockBegin();
    file.FieldWriteC("Type", "Live");
    // All five fields get 0, as the record describes an input without a picture.
    for (const char* name : {"Input", "Format", "Interleave", "Delay", "Online"})
        file.FieldWriteI(name, 0);
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
}

bool KNyxWriterNyx::WriteToFieldFile(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file,
                                     KPreparedDocument* prepared)
{
    if (!KNyxCast<KNyxScene>(document))
        return false;
    // Here options for motion switch nothing off.
    const KNyxObjectOwner<KNyxStreamOptions> plain(
        dynamic_cast<KNyxStreamOptionsMotionWriter*>(options) ? CreateWriteOptions() : nullptr);
    // Declared outside the condition, because the copy has to live until the base class has
    // written it.
    KNyxObjectOwner<KNyxObject> copy;
    if (IsForOldest()) {
        copy.Reset(KCloneNyxObject(document, nullptr, KNyxCloneManager::sConnectToClone, 0,
                                   KNyxObject::eCloneCopy, {}, KNyxCloneManager::sMaximumCloneDepth));
        auto* scene = KNyxCast<KNyxScene>(copy);
        if (scene)
            ShareMediaNotes(*document, *scene);
        // If the copy fails, this is null and the base class reports an invalid document. The
        // original is never written in its place, as WriteContent would change it.
        document = scene;
    }
    return KNativeWriter::WriteToFieldFile(document, plain ? static_cast<KNyxStreamOptions*>(plain) : options,
                                           file, prepared);
}

void KNyxWriterNyx::WriteContent(KRecordWriter& out, KPreparedDocument&)
{
    KNyxScene& scene = *out.GetScene();
    // FileCreate marks the writer's own file as before version 6, so only a caller's file can get
    // these blocks.
    out.mHasPropertyBlocks = !out.GetFile().IsBeforeVersion6();
    // Declared out here so that it lasts until the sections and the summary are written.
    std::optional<KStacksAsTakes> stackTakes;
    if (out.mOptions.animation)
        WarnOfIncompleteStacks(stackTakes.emplace(scene));
    // Has to look at the scene before the steps below bake its pivots and change its surfaces.
    WarnOfEarlyLosses(out, IsForOldest());
    if (IsForOldest() && scene.GetRootNode()) {
        // A positive mResamplingRate wins. With 0, a scene at 25 frames is baked at 25, and one at
        // 1000 is baked at 30.
        BakePivots(*scene.GetRootNode(), mResamplingRate > 0 ? mResamplingRate : GetSamplingRate(scene));
        ConvertSurfaces(scene);
    }
    WriteVersion5Scene(out);
    EndWithSummary(out);
}

} // namespace nyxsdk_cm_infra
