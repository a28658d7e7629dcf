#pragma once

#include "nyxfilesdk/fileio/any_case.h"
#include "nyxfilesdk/fileio/path.h"

// The files that a scene's file names, such as pictures.

namespace nyxsdk_cm_infra
{

class KNyxTexture;

/// False also for folders, pipes and devices.
bool IsRegularFile(const char* path);
/// For writers: what a texture calls its picture, and the full path of the file. The same without a file.
struct KNamedPicture
{
    KString name, path;
};
KNamedPicture FindPicture(const KNyxTexture& texture);

/// For readers, each of which has one for the time of a read.
class KNamedFiles
{
public:
    /// The full path of the file that a file in this folder calls by the name, or of one whose path differs
    /// in the case of letters alone. Empty when there is none.
    KString FindAsNamed(const KString& folder, const KString& name);
    /// The same, also for a file that was moved: "C:/old/maps/tree.png" finds "maps/tree.png", or else
    /// "tree.png", in the folder. For a full path, "maps/tree.png" may also lie in one of four folders above.
    /// The name itself when there is none.
    KString Find(const KString& folder, const KString& name);
    /// Whether Find has come back with the path of a file.
    static bool IsFound(const KString& path) { return !GetIsRelativePath(path) && IsRegularFile(path); }

private:
    /// Empty when there is none.
    KString FindWhereItIsNow(const KString& folder, const KString& name);

    KAnyCaseFiles mAnyCase;
};

} // namespace nyxsdk_cm_infra
