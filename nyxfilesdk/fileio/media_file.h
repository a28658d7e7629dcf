#pragma once

#include "nyxfilesdk/platform/file_system.h"

#include <optional>
#include <unordered_map>

// Files whose names come from another file: embedded media, entries of archives, copies of pictures.

namespace nyxsdk_cm_infra
{

/// How the temporary folder of a user is called that holds media without a place beside their file.
constexpr const char* kPrivateFolder = "nyx";

/// Where a file of that name goes; empty for a name that leads out of the folder or to no file.
KString GetPathInFolder(const KString& folder, const KString& name);

/// Where a link leads to a project, the folder and the path may name the project differently. Then the
/// relative path inside it is returned, which survives a move of the project; else the given one.
KString FindWayInside(const KString& folder, const char* path, const KString& way);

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

/// A new file inside a folder, whatever its name says and whatever links lie in wait: a link in the file's
/// place is itself replaced, and one in the place of a sub-folder is passed by ("maps_1/a.png"). Folders that
/// are missing are made. A file that is there already stays until all of the new one is.
class KMediaFile
{
public:
    /// What becomes of a file that has the name.
    enum EOldFile {
        eKeep,   // others may name it: an equal one will do, and else the new one gets a free name: "a_1.png"
        eReplace // by the new one
    };

    /// With a name that GetPathInFolder refuses, all that follows fails.
    KMediaFile(const KString& folder, const KString& name, EOldFile oldFile = eKeep);

    /// As long as an old file has the same bytes, nothing is written.
    bool Write(std::string_view bytes);
    /// False when this or any write before has failed.
    bool Finish();
    /// Writes all of a regular file, which may be empty, and finishes.
    bool CopyFrom(const char* source);

    /// The name that the file gets, as seen from the folder and with "/". Empty when there is none. After a
    /// failure nothing has the name that a kept file was to leave free.
    const KString& GetName() const { return mName; }
    const KString& GetPath() const { return mPath; }
    /// Whether it was finished by an older file with the same content, which others may name.
    bool WasThere() const { return mWasThere; }

private:
    bool WriteSame();
    bool ShareOldFile(const KString& name);

    EOldFile mRule;
    KString mTop;
    KString mWantedName;
    KString mName;
    KString mPath;
    bool mWasThere = false;
    std::optional<platform::KReplacementFile> mFile;
    platform::KDiskFile mOld; // open as long as it has all that was written
    int64_t mSameSize = 0;    // of what was written so far, and has not got into the new file
};

/// Whether the path leads into the temporary folder of this user alone, which holds media that found no place
/// beside their file. They may be gone with the session.
bool IsPrivateCopy(const KString& path);

/// Whether both are regular files with the same bytes.
bool HaveSameContent(const char* file, const char* other);
/// A number for the size of a file and for pieces from all over it, where reading all of many files would
/// take long: pictures, films and simulations often begin alike. 0 when there is none.
size_t DescribeContent(const char* file);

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
