/*
 * Reads both layouts of version 5 into a scene. GetLayout tells them apart by version and content,
 * and ReadVersion5Scene then picks the order of sections that fits, reads the takes and completes
 * the scene with steps common to both. Completion comes after the sections because it works on the
 * objects they created. RewriteSummary stands apart from this path and works only while no section
 * is open.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx5_reader.h"

#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/reading/section_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

void ReadEarlySections(KRecordReader& in, KNyxScene& scene)
{
    ReadEarlyModels(in);
    CreateSwitcher(in);
    // Nothing in this layout is read by ReadConnections, so the waiting work is due as soon as the
    // models and the switcher exist.
    in.DoWorkAfterConnections();
    ConnectNamedBackgrounds(scene);
    if (in.mOptions.gobo)
        ReadGobos(in);
    if (in.mOptions.texture)
        ReadEarlyMedia(in);
    if (in.mOptions.character)
        ReadEarlyCharacters(in);
    ReadGenericPersistence(in);
    if (in.mOptions.globalSettings)
        ReadSceneSettings(in, scene);
}

void ReadLaterSections(KRecordReader& in, KNyxScene& scene)
{
    // Made before the first object is read. TakeBackHostsObjects has its place after the
    // connections and before the work that waits for them.
    KInnerDocuments innerDocuments(scene);
    KReadReferences none;
    ReadObjects(in, ReadDefinitions(in), none);
    CreateSwitcher(in);
    if (in.mOptions.gobo)
        ReadGobos(in);
    ReadGenericPersistence(in);
    ReadSettings(in, scene);
    ReadConnections(in);
    innerDocuments.TakeBackHostsObjects();
    in.DoWorkAfterConnections();
}

} // namespace

bool ReadVersion5Scene(KRecordReader& in, const KNyxStreamOptionsNyxReader* options)
{
    KNyxScene& scene = *in.GetScene();
    in.Is(eEarly5) ? ReadEarlySections(in, scene) : ReadLaterSections(in, scene);
    KString currentTake = options ? GetCurrentTake(*options) : KString();
    const bool hasTakes = options && options->GetTakeInfoCount() > 0 && in.mOptions.animation;
    // Having no takes to read counts as success, so only a failure of ReadTakes itself makes the
    // result false.
    const bool areTakesRead = !hasTakes || ReadTakes(in, *options, currentTake);

    CompleteGeometries(scene);
    TakeOverProducerCameras(scene);
    ReadSwitcher(in, scene);
    CompleteOlderScene(scene);
    MoveTexturesToMaterials(scene);
    // A name that matches no take of the scene is replaced by an empty one.
    if (hasTakes)
        scene.SetCurrentTake(scene.GetTakeInfo(currentTake) ? currentTake : KString());
    return areTakesRead;
}

KNyxReader* CreateReaderNyx5(KNyxSdkManager& manager, KNyxImporter& importer, int, int pluginId)
{
    return new KNyxReaderNyx(manager, importer, pluginId);
}

ELayout KNyxReaderNyx::GetLayout(KNyx& file) const
{
    // Fields are counted only while a section is open, otherwise the answer is no.
    auto has = [&](const char* name) {
        return file.ProjectGetCurrentSection() >= 0 && file.FieldGetInstanceCount(name) > 0;
    };
    // For a caller's file the version is not asked. Its mark for files before version 6 decides
    // first, then the presence of either field.
    if (&file != GetOwnFile())
        return !file.IsBeforeVersion6() && (has("Definitions") || has("Objects")) ? eLater5 : eEarly5;
    const int version = file.ProjectGetSectionVersion(0);
    // Both layouts use 5800, so there Definitions decides. Above it, as with 6100, the layout is
    // the later one, and below it, as with 5000, the early one, whatever the file holds.
    return version > 5800 || (version == 5800 && has("Definitions")) ? eLater5 : eEarly5;
}

bool KNyxReaderNyx::Read(KNyxDocument* document, KNyxStreamOptions* options)
{
    if (document && !document->Is(KNyxScene::ClassId))
        return Fail(eDocumentNotSupported);
    return KNativeReader::Read(document, options);
}

bool KNyxReaderNyx::ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    if (!in.GetScene())
        return false;
    const bool isRead = ReadVersion5Scene(in, &options);
    if (const KString folder = in.GetFile().GetMediaDirectory(false); !folder.IsEmpty())
        SetEmbeddedUrl(in, folder);
    return isRead && !in.IsDamaged();
}

bool KNyxReaderNyx::RewriteSummary(const KNyxStreamOptionsNyxReader& options)
{
    KNyx* file = GetOwnFile();
    // An open section means that reading has begun, and the summary can then no longer be
    // replaced.
    if (!file || file->ProjectGetCurrentSection() >= 0)
        return false;
    KRecordReader in(*file, GetLayout(*file), mManager, nullptr, mError);
    return ReplaceSummary(in, options);
}

} // namespace nyxsdk_cm_infra
