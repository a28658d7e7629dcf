#pragma once

#include "nyxfilesdk/platform/file_system.h"

#include <functional>
#include <optional>
#include <set>
#include <unordered_map>

// Files whose names come from another file: embedded media, entries of archives, copies of pictures.

namespace nyxsdk_cm_infra
{

/// A media folder that came as a link may lead to where new files are run or trusted: ".profile",
/// ".ssh/authorized_keys". So all but media get into a folder that nobody else looks into. It is hidden,
/// since editors run all files below the folders of their plug-ins. As it is called like a media folder, what
/// lies there keeps its name from save to save.
constexpr std::string_view kFolderBehindLink = ".files.qmd";

/// Where a file of that name goes; empty for a name that leads out of the folder or to no file.
KString GetPathInFolder(const KString& folder, const KString& name);

/// How a file is named as seen from the media folder that it lies in: "maps/a.png" for
/// "/b/scene.qmd/maps/a.png". In another media folder it keeps this place, so that no save puts it deeper.
/// Empty when it lies in none.
KString GetNameInMediaFolder(KString path);

/// Makes sub-folders as KMediaFile does, and gives the path of the last. For a name that GetPathInFolder
/// refuses that is the folder itself.
KString MakeFolderInFolder(const KString& folder, const KString& name);

/// Gives files that are to lie in one folder names of their own.
class KUniqueMediaNames
{
public:
    /// The name itself if it is free, else the first free one of "0000/a.png", "0001/a.png" and so on. What
    /// was taken once is not tried again.
    template <class IsTaken>
    KString Make(const KString& name, IsTaken isTaken)
    {
        KString result = name;
        for (int& number = mNumbers[name.Lower()]; isTaken(result); ++number) {
            char folder[16];
            std::snprintf(folder, sizeof folder, "%04d/", number);
            result = folder + name;
        }
        return result;
    }

private:
    std::unordered_map<KString, int> mNumbers;
};

/// Paths that new files must not take, since others name them.
class KFilesInUse
{
public:
    using KTest = std::function<bool(const KString& path)>;

    KFilesInUse() = default;
    explicit KFilesInUse(KTest isInUse) : mIsInUse(std::move(isInUse)) {}

    bool Contains(const KString& path) const { return mPaths.contains(path) || (mIsInUse && mIsInUse(path)); }
    void Add(const KString& path) { mPaths.insert(path); }

private:
    KTest mIsInUse;
    std::set<KString> mPaths;
};

/// A new file inside a folder, whatever its name says and whatever links lie in wait: a link in the file's
/// place is itself replaced, and one in the place of a sub-folder is passed by ("maps_1/a.png"). Folders that
/// are missing are made. A file that is there already stays until all of the new one is.
class KMediaFile
{
public:
    /// What becomes of a file that has the name. Where it is kept, the new one gets a free name: "a_1.png".
    enum EOldFile {
        eReplaceUnlessLinked, // for a folder that came with a file: as a link it may lead anywhere
        eLinked,              // for one that lies in such a link
        eReplace,             // for a folder that the host has chosen
        eKeep
    };

    /// With a name that GetPathInFolder refuses, all that follows fails.
    KMediaFile(const KString& folder, const KString& name, EOldFile oldFile = eReplaceUnlessLinked);

    bool Write(std::string_view bytes) { return mFile && mFile->Write(bytes); }
    /// False when this or any write before has failed. A file that has the same content already is left
    /// alone.
    bool Finish();
    /// Where the name is in use for another content, the new file gets a free one, or shares that of an equal
    /// file: "a_1.png".
    bool Finish(KFilesInUse& inUse);
    /// Writes all of a regular file, which may be empty, and finishes.
    bool CopyFrom(const char* source, KFilesInUse* inUse = nullptr);

    /// The name that the file gets, as seen from the folder and with "/". Empty when there is none.
    const KString& GetName() const { return mName; }
    const KString& GetPath() const { return mPath; }
    /// Whether it was finished by an older file with the same content, which others may name.
    bool WasThere() const { return mWasThere; }

private:
    KString mName;
    KString mPath;
    bool mWasThere = false;
    KString mNameBehindLink; // without a number; empty for a folder that is no link
    std::optional<platform::KReplacementFile> mFile;
};

/// The name in the folder of what KMediaFile has written before under the name or, beside another file, under
/// one with a number: the first that the test accepts. Empty without one.
KString FindMediaFile(const KString& folder, const KString& name,
                      const std::function<bool(const KString& path)>& isWanted);

/// Whether both are regular files with the same bytes.
bool HaveSameContent(const char* file, const char* other);
/// The same by their sizes and pieces from all over them, where reading all of many files would take long.
/// Films and simulations often begin alike.
bool LookAlike(const char* file, const char* other);

/// Compares a regular file with bytes that come piece by piece.
class KFileComparison
{
public:
    explicit KFileComparison(const char* file);
    void Add(std::string_view bytes);
    /// Whether the file holds all these bytes, and no more.
    bool IsSame() const { return mPosition == mSize; }

private:
    platform::KDiskFile mFile;
    int64_t mSize = -1;
    int64_t mPosition = 0; // behind the last byte; -2 from the first difference on
};

/// A new folder for this user alone, which is removed with all that it holds.
class KScratchFolder
{
public:
    explicit KScratchFolder(const KString& parent = platform::GetTemporaryFolder());
    ~KScratchFolder();
    KScratchFolder(const KScratchFolder&) = delete;
    KScratchFolder& operator=(const KScratchFolder&) = delete;

    /// Ends in "/". Empty when the folder could not be made.
    const KString& GetPath() const { return mPath; }

private:
    KString mPath;
};

} // namespace nyxsdk_cm_infra
