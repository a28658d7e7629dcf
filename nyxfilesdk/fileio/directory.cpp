/*
 * Lists, tests, copies and removes files and folders through the platform layer, and keeps three
 * folder names for the whole process. KDir takes the full listing of a folder when it is opened
 * and then steps through that copy, so later changes on the disk don't show in it. The free
 * functions keep no state between calls, apart from the folder names and the process's current
 * folder.
 */
#include "nyxfilesdk/fileio/directory.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/clock.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kSeparators = "/\\";

/// "*" stands for any text and "?" for any character. Case makes no difference.
bool Matches(std::string_view name, std::string_view pattern)
{
    // Open uses this pattern for everything, so it must fit names without a dot too.
    if (pattern == "*.*")
        return true;
    size_t at = 0;
    size_t star = std::string_view::npos; // the last one passed, which takes more when the rest does not fit
    size_t starEnd = 0;
    for (size_t i = 0; i < name.size();) {
        if (at < pattern.size() && pattern[at] == '*') {
            star = at++;
            starEnd = i;
        } else if (at < pattern.size() &&
                   (pattern[at] == '?' || ToAsciiLower(pattern[at]) == ToAsciiLower(name[i]))) {
            ++at;
            ++i;
        } else if (star != std::string_view::npos) {
            // The last star takes one more character and the rest of the pattern is tried again.
            // For "abcb" and "a*b", the star first takes nothing and "b" fits, but "c" is left
            // over; it then takes "b" and at last "bc", after which the final "b" fits.
            at = star + 1;
            i = ++starEnd;
        } else {
            return false;
        }
    }
    // When the name is used up, only stars may be left: "a" fits "a*" but not "a*b".
    return pattern.find_first_not_of('*', at) == std::string_view::npos;
}

const char* OrCurrent(const char* directory) { return directory && *directory ? directory : "."; }

platform::KFileStatus GetStatus(const char* name)
{
    platform::KFileStatus status;
    platform::GetStatus(name, status);
    return status;
}

KString gMasterDirectory;
KString gHomeDirectory;
KString gConfigDirectory;

} // namespace

// While a search exists, it has at least one entry and the index lies within them. Open and Next
// keep to this, so Name and GetType need no check of the range.
struct KDir::KSearch
{
    std::vector<platform::KFolderEntry> entries;
    size_t index = 0;
};

KDir::KDir() = default;
KDir::~KDir() = default;

bool KDir::Open(const char* directory)
{
    KString folder(directory);
    KString pattern("*.*");
    if (folder.Find('*') >= 0) {
        size_t nameStart = folder.View().find_last_of(kSeparators) + 1;
        pattern = folder.Mid(nameStart);
        folder = folder.Left(nameStart);
    }

    mSearch = std::make_unique<KSearch>();
    std::vector<platform::KFolderEntry>& entries = mSearch->entries;
    if (platform::ListFolder(OrCurrent(folder), entries)) {
        // With the default pattern these two stay, so even an empty folder opens.
        entries.insert(entries.begin(), {{".", true}, {"..", true}});
        std::erase_if(entries, [&](const auto& entry) { return !Matches(entry.mName, pattern); });
    }
    if (entries.empty())
        Close();
    return IsOpen();
}

bool KDir::Create(const char* directory)
{
    // The result is not needed: a folder that is there already is opened just the same, and Open
    // reports any failure.
    platform::MakeFolder(directory);
    return Open(directory);
}

bool KDir::Next()
{
    // At the last entry the index stays where it is, so Name still gives that entry after a false
    // result.
    if (!mSearch || mSearch->index + 1 >= mSearch->entries.size())
        return false;
    ++mSearch->index;
    return true;
}

void KDir::Close() { mSearch.reset(); }

const char* KDir::Name() const { return mSearch ? mSearch->entries[mSearch->index].mName.Buffer() : ""; }

const char* KDir::GetExt() const
{
    const char* name = Name();
    // The last dot counts: "a.tar.gz" has the extension "gz".
    size_t dot = std::string_view(name).rfind('.');
    return dot != std::string_view::npos ? name + dot + 1 : "";
}

kDirEntType KDir::GetType() const
{
    return mSearch && mSearch->entries[mSearch->index].mIsFolder ? eDirectoryEntry : eFileEntry;
}

void KDir::Delete(const char* directory) { KDirectoryRemove(directory, false); }

bool KDir::IsEmpty(const char* directory) const
{
    std::vector<platform::KFolderEntry> entries;
    platform::ListFolder(directory, entries);
    return entries.empty();
}

bool FileExist(const char* name) { return platform::KDiskFile().Open(name, platform::KDiskFile::eRead); }
bool FileIsReadOnly(const char* name) { return GetStatus(name).mIsReadOnly; }

bool IsPathHidden(const char* path)
{
    platform::KFileStatus status;
    KString name = ExtractFileName(path, true);
    // A path that is not there counts as hidden too.
    return !platform::GetStatus(path, status) ||
           (name.View().starts_with('.') && name != "." && name != "..");
}

bool KDirectoryExist(const char* directory) { return GetStatus(OrCurrent(directory)).mIsFolder; }

bool KDirectoryRename(const char* directory, const char* newName)
{
    return platform::Rename(directory, newName, false);
}

bool KDirectoryIsReadOnly(const char* directory)
{
    return !KDirectoryExist(directory) || !platform::IsWritable(OrCurrent(directory));
}

bool KDirectoryRemove(const char* directory, bool recursive)
{
    // With a separator at its end, the name of a link would stand for what the link points to.
    std::string_view name = KString::ViewOf(directory);
    // "maps//" becomes "maps". A path of separators alone becomes empty, so the root folder is
    // refused below.
    KString folder(name.substr(0, name.find_last_not_of(kSeparators) + 1));
    if (folder.IsEmpty() || !GetStatus(folder).mIsFolder)
        return false;
    if (platform::RemoveFile(folder)) // it was a link
        return true;

    std::vector<platform::KFolderEntry> entries;
    platform::ListFolder(folder, entries);
    for (const platform::KFolderEntry& entry : entries) {
        KString path = folder + '/' + entry.mName;
        // The link is tested first, so that a linked folder loses only its link and not its
        // content.
        if (entry.mIsLink || !entry.mIsFolder)
            platform::RemoveFile(path);
        else if (recursive)
            KDirectoryRemove(path, true);
    }
    // Failures above are not collected. They show here, since a folder that still holds something,
    // such as a subfolder without the recursive option, can't be removed.
    return platform::RemoveFolder(folder);
}

bool KEnsureDirectoryExistance(const char* path)
{
    KString full = MakeFullPathNoClean(platform::GetCurrentFolder(), path);
    // What follows the last separator counts as a file name: "out/maps/a.png" needs "out" and
    // "out/maps", and a folder itself must be given as "out/maps/".
    KString folder = KCleanPath(full.Left(full.View().find_last_of(kSeparators) + 1));
    if (folder.IsEmpty())
        return false;
    size_t end = ExtractDrive(folder).GetLen();
    while (end < folder.GetLen()) {
        // Each round takes one more part: "/a/b" gives "/a" and then "/a/b". Without a further
        // separator the search gives npos, which the minimum turns into the full length.
        end = std::min(folder.View().find_first_of(kSeparators, end + 1), folder.GetLen());
        KString part = folder.Left(end);
        // The second test accepts a folder that another process has made in the meantime.
        if (!KDirectoryExist(part) && !platform::MakeFolder(part) && !KDirectoryExist(part))
            return false;
    }
    return true;
}

bool KSetCurrentDirectory(const KString& directory) { return platform::SetCurrentFolder(directory); }
KString KGetCurrentDirectory() { return platform::GetCurrentFolder(); }
KString KGetCurrentDirectoryWithHostName() { return platform::GetCurrentFolder(); }

// Sizes beyond the range of int are given as INT32_MAX.
int GetFileSize(const char* name) { return int(std::min<int64_t>(GetStatus(name).mSize, INT32_MAX)); }

KString GetFileSizeString(const char* name, bool raw)
{
    constexpr int64_t kKilobyte = 1024;
    constexpr int64_t kMegabyte = 1024 * kKilobyte;
    constexpr int64_t kGigabyte = 1024 * kMegabyte;
    const int64_t size = GetStatus(name).mSize;
    if (raw)
        return KString(size);
    if (size < kKilobyte)
        return KString(size) + " bytes";
    // Kilobytes are rounded up, so 1025 bytes are "2 KB", while the larger units have one decimal.
    if (size < kMegabyte)
        return KString((size + kKilobyte - 1) / kKilobyte) + " KB";
    if (size < kGigabyte)
        return KString(KNumberText::Fixed(double(size) / kMegabyte, 1)) + " MB";
    return KString(KNumberText::Fixed(double(size) / kGigabyte, 1)) + " GB";
}

long GetFileLastDate(const char* name) { return GetStatus(name).mModified; }
bool SetFileLastDate(const char* name, long date) { return platform::SetModified(name, date); }

KString GetFileLastDateString(const char* name)
{
    platform::KFileStatus status;
    std::tm date;
    if (!platform::GetStatus(name, status) || !platform::GetLocalTime(status.mModified, date))
        return KString();
    char text[64];
    // The hours 0 and 12 are both shown as 12, and 15 as 3 PM.
    std::snprintf(text, sizeof(text), "%d/%d/%d %d:%02d %s", date.tm_mon + 1, date.tm_mday,
                  date.tm_year + 1900, date.tm_hour % 12 ? date.tm_hour % 12 : 12, date.tm_min,
                  date.tm_hour < 12 ? "AM" : "PM");
    return text;
}

bool KCopyFile(const char* destination, const char* source)
{
    using platform::KDiskFile;
    const platform::KFileStatus from = GetStatus(source);
    const platform::KFileStatus to = GetStatus(destination);
    KDiskFile input;
    if (!input.Open(source, KDiskFile::eRead))
        return false;
    if (from.mDevice == to.mDevice && from.mIndex == to.mIndex)
        return from.mSize > 0; // both names are one file, which would be emptied
    KDiskFile output;
    if (!output.Open(destination, KDiskFile::eCreate))
        return false;

    std::vector<char> block(1 << 20);
    int64_t position = 0;
    int64_t count;
    while ((count = input.Read(block.data(), block.size(), position)) > 0 &&
           output.Write(block.data(), size_t(count), position) == count)
        position += count;
    // The count is 0 only if the source was read to its end and each block was written in full; a
    // read error leaves it negative and a short write positive. Close comes first, so the output
    // is closed even after a failure and before it is removed.
    const bool isWritten = output.Close() && count == 0;
    if (!isWritten && GetStatus(destination).mIsFile) // a device stays
        platform::RemoveFile(destination);
    // An empty source gives false as well, though its empty copy stays.
    return isWritten && position > 0;
}

KString GetTempName(const char* directory, const char* prefix)
{
    // The file is made only to find a free name and is removed again, while GetTempNameInDir
    // leaves it in place.
    KString name = GetTempNameInDir(directory, prefix);
    platform::RemoveFile(name);
    return name;
}

KString GetTempNameInDir(const char* directory, const char* prefix)
{
    return platform::MakeTemporaryFile(directory, prefix);
}

KString kGetTempPath() { return platform::GetTemporaryFolder(); }

const char* KLib_GetMasterDirectory() { return gMasterDirectory; }
void KLib_SetMasterDirectory(const char* directory) { gMasterDirectory = directory; }
const char* KLib_GetHomeDirectory() { return gHomeDirectory; }
void KLib_SetHomeDirectory(const char* directory) { gHomeDirectory = directory; }
// A KConfigFile given no directory reads this when it is constructed, so the directory must be set
// before that.
const char* KLib_GetConfigDirectory() { return gConfigDirectory; }
void KLib_SetConfigDirectory(const char* directory) { gConfigDirectory = directory; }

} // namespace nyxsdk_cm_infra
