#pragma once

#include "nyxfilesdk/base/error_record.h"

// A package is a zip archive: first the file of a library, then the files of its media folder. Each of these
// functions returns an error record, with the id -1 when all went well.

namespace nyxsdk_cm_infra
{

enum EUnpackError {
    eUnpackDone = -1,
    eCannotOpenPackage,
    eNoPackage,
    eCannotUnpack,
    eCannotCreateUnpacked,
    eCannotReadPackage,
    eCannotWriteUnpacked,
    eCannotCreateFolder
};
KError MakeUnpackError(EUnpackError id);

/// An archive that is there already stays until the new one is whole.
KError WritePackage(const char* libraryFile, const char* archive);
KError CheckPackage(const char* archive);
/// The first entry becomes the file of that name in the folder, and the media go into the other folder.
KError Unpack(const char* archive, const KString& folder, const KString& name, const KString& mediaFolder);

} // namespace nyxsdk_cm_infra
