#include "nyxfilesdk/fileio/field_file.h"

namespace nyxsdk_cm_infra
{

// Not built yet: nothing is extracted.
bool KNyx::FieldReadEmbeddedFile(KString&, KString&, const char*, bool* isFileCreated)
{
    if (isFileCreated)
        *isFileCreated = false;
    return false;
}

} // namespace nyxsdk_cm_infra
