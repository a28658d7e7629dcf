/*
 * Wraps the POSIX calls for files and folders, and turns "\" into "/" in the names that callers
 * give. Transfers run through one loop that hides interrupted and partial calls. A replacement
 * goes to a temporary file beside the old one, which is synced, closed and only then renamed, so
 * content counts only after a Finish that succeeds; without it the destructor removes the
 * temporary file. The rest asks the system, the environment and /proc for status, places and free
 * memory.
 */
#include "nyxfilesdk/platform/file_system.h"

#include "nyxfilesdk/platform/memory.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace nyxsdk_cm_infra::platform
{
namespace
{

std::string SystemName(const char* name)
{
    std::string result(KString::ViewOf(name));
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

bool IsFolder(int descriptor)
{
    struct stat status;
    return fstat(descriptor, &status) == 0 && S_ISDIR(status.st_mode);
}

bool RenameSystemFile(const std::string& from, const std::string& to, bool mayReplace)
{
    if (mayReplace)
        return std::rename(from.c_str(), to.c_str()) == 0;
    // The system checks and renames in one step here, so a file that appears meanwhile is not
    // overwritten.
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    // These two errors mean that the flag is not supported; any other, such as EEXIST, is the
    // final answer.
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    // Network shares lack this, but a second name of a file must be free as well. FAT drives need two steps.
    if (link(from.c_str(), to.c_str()) == 0) {
        // Both names lead to the same file now, so removing the old one completes the move. If the
        // folder forbids that, the new name is taken back and nothing has changed.
        const bool mustStay = unlink(from.c_str()) != 0 && (errno == EACCES || errno == EPERM);
        if (mustStay) // in a folder of others
            unlink(to.c_str());
        return !mustStay;
    }
    struct stat status;
    // errno still comes from link, which refuses folders too, so they are renamed here. lstat also
    // finds a link that leads nowhere, so its name counts as taken.
    return errno != EEXIST && lstat(to.c_str(), &status) != 0 && std::rename(from.c_str(), to.c_str()) == 0;
}

/// Gives a new file the rights of the old one, with its owner and group as far as the system allows that.
/// Those of another group get no more than all others have.
bool TakeRights(int newFile, const struct stat& old)
{
    mode_t rights = old.st_mode & 0777;
    struct stat now;
    // Changing the owner usually needs privileges, so the second try changes the group alone. If
    // the file is still in another group, that group gets the rights of all others: 0664 becomes
    // 0644, and 0640 becomes 0600.
    if (fchown(newFile, old.st_uid, old.st_gid) != 0 && fchown(newFile, uid_t(-1), old.st_gid) != 0 &&
        (fstat(newFile, &now) != 0 || now.st_gid != old.st_gid))
        rights = (rights & ~S_IRWXG) | ((rights & S_IRWXO) << 3);
    // Network shares and FAT drives refuse, and give all files the same rights.
    return fchmod(newFile, rights) == 0 || (fstat(newFile, &now) == 0 && !(now.st_mode & 0777 & ~rights));
}

/// A name in the folder whose last letters the system is to choose.
std::string MakePattern(const char* folder, const char* prefix)
{
    std::string name = SystemName(folder);
    // An empty folder must stay empty: a "/" would move the name from the current folder to the
    // root.
    if (!name.empty() && !name.ends_with('/'))
        name += '/';
    return name.append(KString::ViewOf(prefix)).append("XXXXXX");
}

/// Repeats a transfer until all is done, nothing more comes, or it fails.
template <class Transfer>
int64_t TransferAll(size_t count, Transfer transfer)
{
    size_t done = 0;
    while (done < count) {
        ssize_t moved = transfer(done, count - done);
        if (moved < 0 && errno == EINTR)
            continue;
        // Zero is the end of the file. An error after some progress reports the bytes done: 4096
        // bytes and then a failure give 4096, a failure at once gives -1.
        if (moved <= 0)
            return done || moved == 0 ? int64_t(done) : -1;
        done += size_t(moved);
    }
    return int64_t(done);
}

} // namespace

// The mode is the index into the table, so the flags must keep the order of EOpenMode.
bool KDiskFile::Open(const char* name, EOpenMode mode)
{
    // clang-format off
    static constexpr int kFlags[] = {
        O_RDONLY,                      // eRead
        O_RDWR,                        // eUpdate
        O_WRONLY | O_CREAT | O_TRUNC,  // eCreate
        O_RDWR | O_CREAT | O_TRUNC,    // eCreateRead
        O_WRONLY | O_CREAT | O_APPEND, // eAppend
        O_RDWR | O_CREAT | O_APPEND,   // eAppendRead
    };
    // clang-format on
    Close();
    // A pipe of that name must not keep us waiting for its other end.
    mDescriptor = open(SystemName(name).c_str(), kFlags[mode] | O_CLOEXEC | O_NONBLOCK, 0666);
    // The system opens folders for reading without complaint, so they have to be sorted out
    // afterwards.
    if (IsOpen() && IsFolder(mDescriptor))
        Close();
    return IsOpen();
}

// The descriptor is forgotten before the result is known, so a failed close is not repeated on a
// number that may belong to another file by then. Closing a closed file succeeds.
bool KDiskFile::Close() { return !IsOpen() || close(std::exchange(mDescriptor, -1)) == 0; }

int64_t KDiskFile::Read(void* buffer, size_t count, int64_t position)
{
    return TransferAll(count, [&](size_t done, size_t rest) {
        return pread(mDescriptor, static_cast<char*>(buffer) + done, rest, position + int64_t(done));
    });
}

// In the append modes Linux ignores the position and writes at the end. A failure at once gives 0,
// not -1, so callers need only compare the count.
int64_t KDiskFile::Write(const void* buffer, size_t count, int64_t position)
{
    int64_t written = TransferAll(count, [&](size_t done, size_t rest) {
        return pwrite(mDescriptor, static_cast<const char*>(buffer) + done, rest, position + int64_t(done));
    });
    return std::max<int64_t>(written, 0);
}

int64_t KDiskFile::GetSize() const
{
    struct stat status;
    return fstat(mDescriptor, &status) == 0 ? status.st_size : -1;
}

bool KDiskFile::SetSize(int64_t size) { return ftruncate(mDescriptor, size) == 0; }
bool KDiskFile::Sync() { return fsync(mDescriptor) == 0; }
bool KDiskFile::Lock() { return flock(mDescriptor, LOCK_EX) == 0; }

bool ReadFile(const char* name, std::string& content)
{
    KDiskFile file;
    if (!file.Open(name, KDiskFile::eRead))
        return false;
    content.resize(size_t(std::max<int64_t>(file.GetSize(), 0)));
    // A file that shrinks after its size was taken gives a short count and so false.
    return file.Read(content.data(), content.size(), 0) == int64_t(content.size());
}

KReplacementFile::KReplacementFile(const char* name, EReplaced replaced, bool isPrivate)
    : mReplaced(replaced), mName(SystemName(name))
{
    // The name behind a link is taken, or else the rename in Finish would replace the link itself.
    // For a name that does not exist yet this fails, and the name stays as given.
    if (char* target = replaced == eTarget ? realpath(mName.c_str(), nullptr) : nullptr) {
        mName = target;
        std::free(target);
    }
    struct stat old;
    // Unless the target is wanted, a link or another special file counts as new, so its rights are
    // not copied.
    mIsNew = lstat(mName.c_str(), &old) != 0 || (replaced != eTarget && !S_ISREG(old.st_mode));
    // A rename would put a plain file in place of a pipe or device, so this is written directly.
    if (!mIsNew && !S_ISREG(old.st_mode)) {
        mFile.Open(mName.c_str(), KDiskFile::eCreate);
        return;
    }
    // The rename needs rights to the folder only and would replace a write-protected file too.
    // With the file left closed, Write and Finish fail.
    if (!mIsNew && !IsWritable(mName.c_str()))
        return;
    constexpr size_t kLongestStem = 200; // the system takes 255 letters
    // Keeps the folder whole, so that the rename stays within one file system, and at most 200
    // letters of the name. Without a "/" rfind gives npos, and adding 1 wraps to 0. "/a/b.txt" in
    // process 77 gives "/a/b.txt.77-0" at first.
    const std::string stem = mName.substr(0, mName.rfind('/') + 1 + kLongestStem);
    static std::atomic<unsigned> number;
    do {
        mTemporary = stem + '.' + std::to_string(getpid()) + '-' + std::to_string(number++);
        // O_EXCL refuses a name that is taken, and the loop tries the next number. What replaces
        // an old file starts with 0600, so nobody else can read it before TakeRights has run.
        mFile.mDescriptor = open(mTemporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC,
                                 mIsNew && !isPrivate ? 0666 : 0600);
    } while (!mFile.IsOpen() && errno == EEXIST);
    if (!mIsNew && mFile.IsOpen() && !TakeRights(mFile.mDescriptor, old))
        mFile.Close();
}

KReplacementFile::~KReplacementFile()
{
    // Empty after a successful Finish, when the new file must stay.
    if (!mTemporary.empty())
        unlink(mTemporary.c_str());
}

bool KReplacementFile::Write(std::string_view bytes)
{
    // Uses write without a position, so that calls follow one another and pipes work as well.
    const int64_t written = TransferAll(bytes.size(), [&](size_t done, size_t rest) {
        return write(mFile.mDescriptor, bytes.data() + done, rest);
    });
    // Closing makes the failure last: later writes and Finish return false, and incomplete content
    // never takes the old file's place.
    if (written != int64_t(bytes.size()))
        mFile.Close();
    return mFile.IsOpen();
}

const char* KReplacementFile::GetName() const
{
    return !mFile.IsOpen() ? "" : mTemporary.empty() ? mName.c_str() : mTemporary.c_str();
}

bool KReplacementFile::Finish()
{
    if (!mFile.IsOpen())
        return false;
    if (mTemporary.empty())
        return mFile.Close();
    // Syncing comes before the rename, or a crash could leave the name with content that never
    // reached the disk.
    if (!Sync() || !mFile.Close())
        return false;
    // The new content is whole by now, so only a failure here counts as a refusal.
    if (!RenameSystemFile(mTemporary, mName, mReplaced != eNothing)) {
        mRefusal = kRefusal;
        return false;
    }
    mTemporary.clear();
    return true;
}

std::FILE* OpenStream(const char* name, const char* mode)
{
    std::FILE* stream = std::fopen(SystemName(name).c_str(), mode);
    // fopen accepts a folder for reading, and only the first read would fail.
    if (stream && IsFolder(fileno(stream))) {
        std::fclose(stream);
        stream = nullptr;
    }
    return stream;
}

std::FILE* OpenPrivateLog(const char* name)
{
    // O_NOFOLLOW refuses a link as the last part of the name, and O_NONBLOCK keeps a pipe without
    // a reader from blocking.
    constexpr int kFlags = O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    const int descriptor = open(SystemName(name).c_str(), kFlags, 0600);
    struct stat status;
    // Asks the open descriptor and not the name, so what is checked is what will be written.
    if (descriptor >= 0 && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) &&
        status.st_uid == geteuid())
        return fdopen(descriptor, "a");
    close(descriptor);
    return nullptr;
}

bool GetStatus(const char* name, KFileStatus& status)
{
    struct stat found;
    if (stat(SystemName(name).c_str(), &found) != 0)
        return false;
    status.mIsFolder = S_ISDIR(found.st_mode);
    status.mIsFile = S_ISREG(found.st_mode);
    // Looks at the owner's bit alone, while IsWritable asks for this process: root may write into
    // a file with 0444.
    status.mIsReadOnly = !(found.st_mode & S_IWUSR);
    status.mSize = found.st_size;
    status.mModified = found.st_mtime;
    status.mDevice = found.st_dev;
    status.mIndex = found.st_ino;
    return true;
}

bool IsLink(const char* name)
{
    std::string path = SystemName(name);
    // With a "/" at the end lstat would follow the link, so "a/b/" becomes "a/b". A name of
    // slashes alone becomes empty and gives false.
    path.erase(path.find_last_not_of('/') + 1);
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

bool IsWritable(const char* name) { return access(SystemName(name).c_str(), W_OK) == 0; }

bool SetModified(const char* name, int64_t seconds)
{
    timespec times[2] = {{time_t(seconds), 0}, {time_t(seconds), 0}};
    return utimensat(AT_FDCWD, SystemName(name).c_str(), times, 0) == 0;
}

bool RemoveFile(const char* name) { return unlink(SystemName(name).c_str()) == 0; }

bool Rename(const char* name, const char* newName, bool mayReplace)
{
    return RenameSystemFile(SystemName(name), SystemName(newName), mayReplace);
}

bool MakeFolder(const char* name) { return mkdir(SystemName(name).c_str(), 0777) == 0; }
bool RemoveFolder(const char* name) { return rmdir(SystemName(name).c_str()) == 0; }

bool ListFolder(const char* name, std::vector<KFolderEntry>& entries)
{
    entries.clear();
    DIR* folder = opendir(SystemName(name).c_str());
    if (!folder)
        return false;
    struct KCloser // also without memory for the names
    {
        ~KCloser() { closedir(folder); }
        DIR* folder;
    } const closer{folder};
    while (const dirent* found = readdir(folder)) {
        if (!std::strcmp(found->d_name, ".") || !std::strcmp(found->d_name, ".."))
            continue;
        if (std::strchr(found->d_name, '\\')) // it would be taken for a path, perhaps out of the folder
            continue;
        struct stat status;
        KFolderEntry entry{found->d_name};
        if (fstatat(dirfd(folder), found->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
            entry.mIsLink = S_ISLNK(status.st_mode);
        // Follows the link this time. For one that leads nowhere this fails, and the entry stays a
        // link that is no folder.
        if (fstatat(dirfd(folder), found->d_name, &status, 0) == 0)
            entry.mIsFolder = S_ISDIR(status.st_mode);
        entries.push_back(std::move(entry));
    }
    // readdir promises no order.
    std::sort(entries.begin(), entries.end(),
              [](const KFolderEntry& a, const KFolderEntry& b) { return a.mName < b.mName; });
    return true;
}

// The added "/" makes realpath fail for anything but a folder.
KString GetRealFolder(const char* name) { return GetRealPath(KString(name) + "/"); }

KString GetRealPath(const char* name)
{
    char* path = realpath(SystemName(name).c_str(), nullptr);
    KString result(path);
    std::free(path);
    return result;
}

KString GetCurrentFolder()
{
    char* folder = getcwd(nullptr, 0);
    KString result(folder);
    std::free(folder);
    return result;
}

bool SetCurrentFolder(const char* name) { return chdir(SystemName(name).c_str()) == 0; }

KString GetTemporaryFolder()
{
    const char* setting = std::getenv("TMPDIR");
    KString folder(setting && *setting ? setting : "/tmp");
    if (!folder.View().ends_with('/'))
        folder += '/';
    return folder;
}

KString MakePrivateFolder(const char* folder, const char* prefix)
{
    std::string name = MakePattern(folder, prefix);
    return mkdtemp(name.data()) ? KString(name + '/') : KString();
}

KString GetUsersPrivateFolder(const char* folder, const char* prefix)
{
    std::string name = MakePattern(folder, prefix);
    // The user's number replaces the six X: "/tmp/pXXXXXX" becomes "/tmp/p-1000" for user 1000.
    name.replace(name.size() - 6, 6, "-" + std::to_string(geteuid()));
    // The result does not matter, since the folder may stand from an earlier run; the check below
    // decides.
    mkdir(name.c_str(), S_IRWXU);
    struct stat status;
    const bool isPrivate = lstat(name.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                           status.st_uid == geteuid() && !(status.st_mode & (S_IRWXG | S_IRWXO));
    return isPrivate ? KString(name + '/') : MakePrivateFolder(folder, prefix);
}

KString MakeTemporaryFile(const char* folder, const char* prefix, const char* extension)
{
    const std::string_view end = KString::ViewOf(extension);
    std::string name = MakePattern(folder, prefix).append(end);
    // mkstemps needs the length of the extension to find the X before it, 4 for ".txt".
    int descriptor = mkstemps(name.data(), int(end.size()));
    if (descriptor < 0)
        return KString();
    close(descriptor);
    return KString(name);
}

KString GetDocumentsFolder()
{
    const char* home = std::getenv("HOME");
    const char* configuration = std::getenv("XDG_CONFIG_HOME");
    if (!home || !*home)
        return KString();

    // The user's folders stand in lines like this one: XDG_DOCUMENTS_DIR="$HOME/Documents"
    std::ifstream folders(configuration && *configuration ? std::string(configuration) + "/user-dirs.dirs"
                                                          : std::string(home) + "/.config/user-dirs.dirs");
    constexpr std::string_view key = "XDG_DOCUMENTS_DIR=\"";
    for (std::string line; std::getline(folders, line);) {
        if (!line.starts_with(key))
            continue;
        // The key has 19 letters. In the line above the last quote is at 34, which leaves the 15
        // letters of "$HOME/Documents". Without a closing quote rfind finds the opening one at 18,
        // and the count wraps to npos, the rest of the line.
        std::string folder = line.substr(key.size(), line.rfind('"') - key.size());
        if (folder.starts_with("$HOME"))
            folder.replace(0, 5, home);
        if (folder.starts_with('/'))
            return KString(folder);
    }
    return KString(home) + "/Documents";
}

KString GetExecutablePath()
{
    char path[PATH_MAX];
    ssize_t length = readlink("/proc/self/exe", path, sizeof(path));
    // readlink adds no zero at the end, so the length is passed along; a failure gives an empty
    // text.
    return KString(path, size_t(std::max<ssize_t>(length, 0)));
}

uint64_t GetAvailableMemory()
{
    uint64_t available = 0;
    if (std::FILE* info = std::fopen("/proc/meminfo", "r")) {
        char line[128];
        while (std::fgets(line, sizeof(line), info)) {
            unsigned long long kilobytes = 0;
            // Both lines add up: 2048 kB of memory and 1024 kB of swap give 3,145,728 bytes.
            if (std::sscanf(line, "MemAvailable: %llu", &kilobytes) == 1 ||
                std::sscanf(line, "SwapFree: %llu", &kilobytes) == 1)
                available += kilobytes * 1024;
        }
        std::fclose(info);
    }
    rlimit limit;
    // No limit is the largest value, which leaves the sum as it is.
    if (getrlimit(RLIMIT_AS, &limit) == 0)
        available = std::min<uint64_t>(available, limit.rlim_cur);
    constexpr std::string_view kGroup = "0::";
    std::ifstream groups("/proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {
        // The line "0::/a" names the process's group in the unified hierarchy, and "/a" is passed
        // on.
        if (line.starts_with(kGroup))
            available = std::min(available, GetMemoryOfGroup("/sys/fs/cgroup", line.substr(kGroup.size())));
    }
    return available;
}

} // namespace nyxsdk_cm_infra::platform
