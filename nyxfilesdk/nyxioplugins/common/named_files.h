#pragma once

#include "nyxfilesdk/base/text/text.h"

// The files that a scene's file names, such as pictures.

namespace nyxsdk_cm_infra
{

class KNyxTexture;

/// False also for folders, pipes and devices.
bool IsRegularFile(const char* path);
/// For readers: the full path of a file, seen from the folder of the one that names it. When it is not there,
/// one in or below that folder whose path ends alike. The name itself when there is none.
KString FindNamedFile(const KString& folder, const KString& name);
/// For writers: the texture's file name, else its relative one.
KString GetPictureName(const KNyxTexture& texture);

} // namespace nyxsdk_cm_infra
