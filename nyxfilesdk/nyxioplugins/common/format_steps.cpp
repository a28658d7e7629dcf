/*
 * Checks the document and the file before a scene is read or written, and prepares the path of a
 * new file. A failed check leaves its reason in the error of the reader or writer and gives null,
 * so callers need only test the pointer.
 */
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

KNyxScene* GetSceneToRead(KNyxReader& reader, KNyxDocument* document)
{
    auto* scene = KNyxCast<KNyxScene>(document);
    if (!scene)
        reader.GetError().SetLastErrorID(document ? KNyxReader::eDocumentNotSupported
                                                  : KNyxReader::eInvalidDocumentHandle);
    return scene;
}

KNyxScene* GetSceneToWrite(KNyxWriter& writer, KNyxDocument* document)
{
    auto* scene = KNyxCast<KNyxScene>(document);
    if (scene && writer.IsFileOpen())
        return scene;
    // A wrong document is reported before a closed file, so only a real scene can lead to the
    // error about the file.
    writer.GetError().SetLastErrorID(scene      ? KNyxWriter::eFileNotOpened
                                     : document ? KNyxWriter::eUnsupportedDocumentType
                                                : KNyxWriter::eInvalidDocumentHandle);
    return nullptr;
}

KString PrepareNewFile(const char* name)
{
    const KString path = KFullPath(name);
    KEnsureDirectoryExistance(path);
    return path;
}

} // namespace nyxsdk_cm_infra
