/*
 * Reads a version 6 file into a document, from the references through definitions, objects and
 * connections to the takes. Each stage builds on what the ones before it have created, so the
 * order in ReadContent must be kept. Scenes also get the calls to plug-ins, the settings and the
 * completion of cameras and switcher, which other documents go without. While a plug-in's object
 * is read, mIn leads PluginReadParameters back to the record reader.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx6_reader.h"

#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/reading/section_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

KString FindMediaFolderBeside(KNyx& file)
{
    // For "a/scene.nyx" this is "a/scene.qmd". The result is empty if no such folder exists.
    const KString folder = ChangeFileExtension(file.GetFullFilePath(file.GetFilename()), ".qmd");
    return KDirectoryExist(folder) ? folder : KString();
}

} // namespace

KNyxReader* CreateReaderNyx6(KNyxSdkManager& manager, KNyxImporter& importer, int, int pluginId)
{
    return new KNyxReaderNyx6(manager, importer, pluginId);
}

void KNyxReaderNyx6::PluginReadParameters(KNyxObject& parameters)
{
    // Null except during the callback in ReadContent, so a call at another time reads nothing.
    if (mIn) {
        ReadProperties(*mIn, parameters);
        ReadObjectFlags(*mIn, parameters);
    }
}

bool KNyxReaderNyx6::ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    // Before the references: other files that are loaded for them leave their own there.
    KString currentTake = GetCurrentTake(options);
    KNyxDocument& document = *in.GetDocument();
    KNyxScene* scene = in.GetScene();
    if (scene) {
        PluginsReadBegin(*scene);
        in.mOptions = KImportOptions(); // the plug-ins may have set some for this file
    }

    KInnerDocuments innerDocuments(document);
    ReadDocumentName(in);
    KReadReferences references;
    references.Read(in, options.GetDocumentInfo());
    const KDefinitions definitions = ReadDefinitions(in);
    // A second pass, because the templates it needs are known only after the definitions are read.
    references.ReadMissing(in, definitions.templates);
    ReadObjects(in, definitions, references, [&] {
        // Set for the one call only: the reader belongs to the caller of ReadContent, and a
        // pointer kept longer could outlive it.
        mIn = &in;
        PluginsRead(in.mHead.name, in.mHead.subtype);
        mIn = nullptr;
    });
    // The names are resolved on objects of the document, so those must have been read.
    if (in.mOptions.texture)
        ResolveMediaFileNames(document, in.GetFile());
    if (scene)
        ReadSettings(in, *scene);
    ReadConnections(in);
    innerDocuments.TakeBackHostsObjects();
    StripDocumentNames(document);
    in.DoWorkAfterConnections();
    const bool hasTakes = in.mOptions.animation && options.GetTakeInfoCount() > 0;
    // A file without takes, or options without animation, counts as success here.
    const bool areTakesRead = !hasTakes || ReadTakes(in, options, currentTake);

    CompleteGeometries(document);
    if (scene) {
        TakeOverProducerCameras(*scene);
        ReadSwitcher(in, *scene);
        CompleteOlderScene(*scene);
    }
    // The take chosen in the options may be absent from the document, and then the name is left
    // empty.
    if (hasTakes)
        document.SetCurrentTake(document.GetTakeInfo(currentTake) ? currentTake : KString());
    KString folder = in.GetFile().GetMediaDirectory(false);
    if (folder.IsEmpty() && document.Is(KNyxLibrary::ClassId)) // whose media may have been copied there
        folder = FindMediaFolderBeside(in.GetFile());
    if (!folder.IsEmpty())
        SetEmbeddedUrl(in, folder);
    // The end is announced last, so that plug-ins find the scene with its takes, its media folder
    // and its textures in their final place.
    if (scene) {
        MoveTexturesToMaterials(*scene);
        PluginsReadEnd(*scene);
    }
    // Damage found at any stage makes the result false, though the document keeps what was read.
    return areTakesRead && !in.IsDamaged();
}

} // namespace nyxsdk_cm_infra
