/*
 * Exports a scene to a text file that FileCreate opens and FileClose lets go. Write runs the
 * export into that open file and then finishes it, with an event before the work and one after
 * success. A failure on the way ends it early, with the reason in the error.
 */
#include "nyxfilesdk/nyxioplugins/collada/writer.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"

namespace nyxsdk_cm_infra
{

KNyxWriterCollada::KNyxWriterCollada(KNyxSdkManager& manager, int pluginId) : KNyxWriter(manager, pluginId) {}
// Defined here because the unique_ptr needs the whole KTextWriter to delete it, and the header
// only declares that class.
KNyxWriterCollada::~KNyxWriterCollada() = default;

bool KNyxWriterCollada::FileCreate(char* name)
{
    if (IsFileOpen())
        FileClose();
    mFile = std::make_unique<KTextWriter>(PrepareNewFile(name));
    // A writer that can't be used is dropped, since IsFileOpen goes by the pointer alone.
    if (!mFile->IsGood())
        mFile.reset();
    return mFile || Fail(eFileNotOpened);
}

bool KNyxWriterCollada::FileClose()
{
    mFile.reset();
    return true;
}

bool KNyxWriterCollada::Write(KNyxDocument* document, KNyxStreamOptions*)
{
    KNyxScene* scene = GetSceneToWrite(*this, document);
    if (!scene)
        return false;
    EmitDocumentEvent(*scene, KNyxEventPreExport(scene));
    PreprocessScene(*scene);
    if (KColladaExport work(*scene, *mFile, mMessage); !work.Run())
        return Fail(eUnidentifiedError, work.GetFailure());
    KMemoryReserve::Checkpoint();
    if (!mFile->Finish())
        return Fail(eOutOfDiskSpace, mFile->GetRefusal());
    EmitDocumentEvent(*scene, KNyxEventPostExport(scene));
    return true;
}

void KNyxWriterCollada::AddNotificationError(KString message)
{
    KColladaReport(mManager, mMessage).Error(message);
}
void KNyxWriterCollada::AddNotificationWarning(KString message)
{
    KColladaReport(mManager, mMessage).Warning(message);
}

} // namespace nyxsdk_cm_infra
