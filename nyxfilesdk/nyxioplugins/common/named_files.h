#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"

#include <set>
#include <string>
#include <unordered_map>

// The files that a scene's file names, such as pictures.

namespace nyxsdk_cm_infra
{

class KNyxTexture;

/// False also for folders, pipes and devices.
bool IsRegularFile(const char* path);
/// For writers: what a texture calls its picture, and the full path of that. Both are the same when there is
/// none.
struct KNamedPicture
{
    KString name, path;
};
KNamedPicture FindPicture(const KNyxTexture& texture);

/// For readers, each of which has one for the time of a read.
class KNamedFiles
{
public:
    /// The full path of a file, seen from the folder of the one that names it. When it is not there, one in
    /// or below that folder whose path ends alike, or for a full name beside it; then one that differs in the
    /// case of letters alone. The name itself when there is none.
    KString Find(const KString& folder, const KString& name);

private:
    /// The first of its names in the folder, or empty.
    KString FindInAnyCase(const KString& folder, std::string_view name);

    std::unordered_map<KString, std::multiset<std::string, KNoCaseOrder>> mFolders; // what they hold
};

} // namespace nyxsdk_cm_infra
