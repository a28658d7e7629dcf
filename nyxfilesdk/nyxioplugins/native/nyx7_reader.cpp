/*
 * Creates the version 7 reader and fills the document section by section, each step relying on
 * earlier ones. Templates from the definitions go to the references, and both go to the objects;
 * connections follow once the objects exist. Steps that need a scene are skipped for other
 * documents, and damage makes the result false.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx7_reader.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/reading/section_reader.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// The name may be that of a take or of a stack that holds its animation.
void SetCurrentTake(KNyxScene& scene, const KString& name)
{
    // A name that fits neither a take nor a stack is replaced by an empty one.
    const bool isKnown = scene.GetTakeInfo(name) || scene.FindSrcObject(KNyxAnimStack::ClassId, name);
    scene.SetCurrentTake(isKnown ? name : KString());
}

} // namespace

KNyxReader* CreateReaderNyx7(KNyxSdkManager& manager, KNyxImporter& importer, int, int pluginId)
{
    return new KNyxReaderNyx7(manager, importer, pluginId);
}

bool KNyxReaderNyx7::ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    // Before the references: other files that are loaded for them leave their own there.
    const KString currentTake = GetCurrentTake(options);
    KNyxScene* scene = in.GetScene();

    KInnerDocuments innerDocuments(*in.GetDocument());
    if (!ReadDocuments(in, innerDocuments))
        in.ReportDamage("Documents");
    if (in.IsDamaged())
        return false;
    KReadReferences references;
    references.Read(in, in.GetDocument()->GetDocumentInfo());
    const KDefinitions definitions = ReadDefinitions(in);
    // Has to wait for the definitions, whose templates it takes.
    references.ReadMissing(in, definitions.templates);
    ReadObjects(in, definitions, references);
    if (scene)
        ReadSettings(in, *scene);
    ReadConnections(in);
    innerDocuments.TakeBackHostsObjects();
    StripDocumentNames(*in.GetDocument());
    in.DoWorkAfterConnections();
    // Needs the connections: it walks from a video to its connected textures to correct their file
    // names.
    ReadEmbeddedFiles(in);
    ReadEmbeddedAssets(in);

    CompleteGeometries(*in.GetDocument());
    if (scene) {
        TakeOverProducerCameras(*scene);
        ReadSwitcher(in, *scene);
        CompleteScene(*scene);
        if (in.mOptions.animation)
            SetCurrentTake(*scene, currentTake);
    }
    // After damage the list keeps its entries until it is destroyed on return.
    if (!in.IsDamaged())
        innerDocuments.clear();
    return !in.IsDamaged();
}

} // namespace nyxsdk_cm_infra
