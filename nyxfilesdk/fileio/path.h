#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

// Paths as texts, without a look at the disk. Both "/" and "\" separate names. Absolute are "/dir", "C:\dir"
// and the network path "\\server\share". Cleaned paths hold "\", since scene files store them so; only those
// that begin with a single "/" hold "/".

/// Without repeated separators and "." and with ".." worked out. Empty when ".." climbs above the root.
NYXSDK_API KString KCleanPath(const char* path);
/// The same in UTF-16, where "//" begins no network path. The destination has room for 260 units; it becomes
/// empty when the path is longer.
NYXSDK_API void KCleanPathW(char16_t* destination, const char16_t* path);
/// The path, below the base when it is relative.
NYXSDK_API KString MakeFullPathNoClean(const char* base, const char* path);
NYXSDK_API KString MakeFullPath(const char* base, const char* path);
/// The absolute and cleaned path, from the current directory when it is relative. It leads where the system
/// would go, also with ".." behind a link; the functions above know the text alone.
NYXSDK_API KString KFullPath(const char* path);

NYXSDK_API bool GetIsRelativePath(const char* path);
/// The way to the target, with "/", from the folder that holds the reference: a reference that is a folder
/// itself ends in "/". The target's full path when they have no drive in common.
NYXSDK_API KString GetRelativePath(const char* reference, const char* target);
/// The same, cleaned.
NYXSDK_API KString GetRelativeFilePath(const char* reference, const char* path);

/// The new extension is given with its dot.
NYXSDK_API KString ChangeFileExtension(const char* path, const char* extension);
NYXSDK_API KString ExtractFileName(const char* path, bool withExtension);
/// Without its dot.
NYXSDK_API KString ExtractFileExtension(const char* path);
/// What stands before the last "/" or, when there is none, before the last "\". A bare name is returned
/// itself.
NYXSDK_API KString ExtractDirectory(const char* path);
/// The same, but a bare name gives the empty text.
NYXSDK_API KString ExtractDirectoryFromFilePath(const char* path);
/// The name that follows level + 1 separators. Level -1 gives the directory, lower ones the first name.
NYXSDK_API KString ExtractParentDirectory(const char* path, int level);
/// "C:" or "\\SERVER\SHARE", in upper case; empty without a drive.
NYXSDK_API KString ExtractDrive(const char* path);

// Extensions compare without regard to case.
NYXSDK_API bool TestFileExtension(const char* path, const char* extension);
NYXSDK_API bool TestQZFileExtension(const char* path);

/// Moves a path from the reference's folder to the new base's: "/a/b/c.txt" with "/a/x.txt" and "/y/z.txt"
/// gives "/y/b/c.txt". False, with the path as it is, for a new base without a folder.
NYXSDK_API bool KTranslateSubPath(KString& destination, const char* path, const char* reference,
                                  const char* newBase);

/// Splits "Cube(3)" into "Cube" and 3. Other texts have the index 0.
NYXSDK_API void GetNameAndIndex(const char* text, KString& name, int& index);

/// Conversions between the path forms of other systems. There are none here: all return false.
class KPathUtilities
{
public:
    static bool ConvertFromHFSToPOSIX(const char*, KString&) { return false; }
    static bool ConvertFromHFSToWindows(const char*, KString&) { return false; }
    static bool ConvertFromPOSIXToHFS(const char*, KString&) { return false; }
    static bool ConvertFromPOSIXToWindows(const char*, KString&) { return false; }
    static bool ConvertFromWindowsToHFS(const char*, KString&) { return false; }
    static bool ConvertFromWindowsToPOSIX(const char*, KString&) { return false; }
};

} // namespace nyxsdk_cm_infra
