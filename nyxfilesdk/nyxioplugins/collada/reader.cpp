/*
 * Opens a COLLADA file by name and imports it into a scene. FileOpen keeps nothing but the name,
 * and Read hands that to an importer that fills the scene and the message. Events go out before
 * and after the import, the latter only when it succeeds.
 */
#include "nyxfilesdk/nyxioplugins/collada/reader.h"

#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/utilities/renaming/kept_names.h"
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"

#include <optional>

namespace nyxsdk_cm_infra
{

bool KNyxReaderCollada::FileOpen(char* name)
{
    // Emptied first, so that a failed attempt leaves the reader closed. The file object below is
    // only a test and ends with the if statement.
    mFileName.Empty();
    if (KFile file; !name || !file.Open(name, eFileRead))
        return Fail(eFileNotOpened);
    mFileName = name;
    return true;
}

bool KNyxReaderCollada::FileClose()
{
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    mFileName.Empty();
    return true;
}

bool KNyxReaderCollada::Read(KNyxDocument* document, KNyxStreamOptions*)
{
    KNyxScene* scene = GetSceneToRead(*this, document);
    if (!scene)
        return false;
    if (!scene->GetRootNode())
        return Fail(eInvalidDocumentHandle);

    ClearMessage();
    EmitDocumentEvent(*scene, KNyxEventPreImport(scene));
    // Lives through the import and the renaming, and ends before the last event goes out.
    std::optional<KKeptNames> formerNames(*scene); // those of what the scene holds already
    bool isRead = false, isOwnFile = false;
    {
        // The importer is gone before its results are judged, so they are copied out.
        KColladaImport import(*scene, mFileName, mMessage);
        isRead = import.Read();
        isOwnFile = import.IsOwnFile();
    }
    if (!isRead) {
        constexpr const char* kText = "Unable to parse xml/dae file\n";
        KColladaReport(mManager, mMessage).Refuse(kText);
        return Fail(eFileCorrupted, kText);
    }
    if (!isOwnFile) // whose names come from a scene
        KNyxSceneRenamer(scene).RenameFor(KNyxSceneRenamer::eLettersAndDigitsByCase);
    formerNames.reset();
    EmitDocumentEvent(*scene, KNyxEventPostImport(scene));
    return true;
}

void KNyxReaderCollada::AddNotificationError(KString message)
{
    KColladaReport(mManager, mMessage).Error(message);
}

void KNyxReaderCollada::AddNotificationWarning(KString message)
{
    KColladaReport(mManager, mMessage).Warning(message);
}

} // namespace nyxsdk_cm_infra
