#include "nyxfilesdk/fileio/media_file.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"

#include <algorithm>
#include <span>

namespace nyxsdk_cm_infra
{
namespace
{

/// The folders of a name and then its file; none when it leads out of its folder or to no file.
std::vector<KString> SplitName(KString name)
{
    name.ReplaceAll('\\', '/');
    const std::string_view text = name.View();
    if (!GetIsRelativePath(name) || text.ends_with('/') || text.ends_with("/.") ||
        text.find('\0') != text.npos)
        return {};
    std::vector<KString> steps;
    KTokenWalker walker(name, "/");
    for (std::string_view step; walker.Next(step);) {
        if (step == "..")
            return {};
        if (step != ".")
            steps.emplace_back(step);
    }
    return steps;
}

bool IsTaken(const char* path)
{
    platform::KFileStatus status;
    return platform::GetStatus(path, status) || platform::IsLink(path);
}

/// Links lead to files of others, whatever these hold now.
bool IsCopy(const char* path, const char* file)
{
    return !platform::IsLink(path) && HaveSameContent(path, file);
}

/// The name itself if it will do, else the first of "a_1.png", "a_2.png" and so on. Beside "a.png" those are
/// also the others for "a_1.png": names must not grow with each file that goes to and fro.
template <class IsUnfit>
KString FindFreeName(const KString& folder, const KString& name, IsUnfit isUnfit)
{
    KString stem = ChangeFileExtension(name, "");
    const KString ending = name.Mid(stem.GetLen());
    const size_t mark = stem.View().find_last_not_of("0123456789");
    const bool isNumbered = mark != std::string_view::npos && mark + 1 < stem.GetLen() && stem[mark] == '_' &&
                            IsTaken(folder + stem.Left(mark) + ending);
    if (isNumbered)
        stem = stem.Left(mark);
    KString free = name;
    for (int number = isNumbered ? 0 : 1; isUnfit(folder + free); ++number)
        free = (number > 0 ? stem + "_" + number : stem) + ending;
    return free;
}

/// Makes each folder inside the one before, past links and files, until one can't be made. Gives their names,
/// each with "/" at its end.
KString MakeFolders(const KString& top, std::span<const KString> steps)
{
    auto isNoFolder = [](const KString& path) { return platform::IsLink(path) || FileExist(path); };
    KString names;
    for (const KString& step : steps) {
        names += FindFreeName(top + names, step, isNoFolder) + "/";
        if (!platform::MakeFolder(top + names) && !KDirectoryExist(top + names))
            break; // no file gets there either
    }
    return names;
}

/// Reads a regular file from its beginning to its end.
class KBlockReader
{
public:
    explicit KBlockReader(const char* name, int64_t mostBytes = 1 << 20)
    {
        if (platform::GetStatus(name, mStatus) && mStatus.mIsFile &&
            mFile.Open(name, platform::KDiskFile::eRead))
            mBlock.resize(size_t(std::clamp<int64_t>(mStatus.mSize, 4 << 10, mostBytes)));
    }

    /// Empty at the end, and after a failure.
    std::string_view Next()
    {
        const int64_t count = IsGood() ? mFile.Read(mBlock.data(), mBlock.size(), mPosition) : -1;
        if (count < 0) {
            mFile.Close();
            return {};
        }
        mPosition += count;
        return {mBlock.data(), size_t(count)};
    }
    void MoveTo(int64_t position) { mPosition = position; }
    bool IsGood() const { return mFile.IsOpen(); }
    int64_t GetSize() const { return mStatus.mSize; }

private:
    platform::KFileStatus mStatus;
    platform::KDiskFile mFile;
    std::vector<char> mBlock;
    int64_t mPosition = 0;
};

} // namespace

KString GetPathInFolder(const KString& folder, const KString& name)
{
    return SplitName(name).empty() ? KString() : MakeFullPath(folder, name);
}

KString GetNameInMediaFolder(KString path)
{
    constexpr std::string_view kEnding = ".qmd/";
    path.ReplaceAll('\\', '/');
    const size_t ending = path.View().rfind(kEnding);
    return ending == std::string_view::npos ? KString() : path.Mid(ending + kEnding.size());
}

KString MakeFolderInFolder(const KString& folder, const KString& name)
{
    const KString top = MakeFullPathNoClean(folder, "");
    const KString path = top + MakeFolders(top, SplitName(name));
    return path.Left(path.GetLen() - 1);
}

KString FindMediaFile(const KString& folder, const KString& name,
                      const std::function<bool(const KString& path)>& isWanted)
{
    const KString top = MakeFullPathNoClean(folder, "");
    if (GetPathInFolder(folder, name).IsEmpty())
        return {};
    const KString found =
        FindFreeName(top, name, [&](const KString& path) { return IsTaken(path) && !isWanted(path); });
    return IsTaken(top + found) ? found : KString();
}

KMediaFile::KMediaFile(const KString& folder, const KString& name, EOldFile oldFile)
{
    std::vector<KString> steps = SplitName(name);
    const KString top = MakeFullPathNoClean(folder, "");
    if (steps.empty() || (!KDirectoryExist(top) && !KEnsureDirectoryExistance(top)))
        return;
    const bool isLinked = oldFile == eLinked || (oldFile == eReplaceUnlessLinked && platform::IsLink(top));
    const bool keepsOld = oldFile == eKeep || isLinked;
    if (isLinked && !IsCalledLikeMedium(steps.back()) &&
        (steps.size() == 1 || steps.front().View() != kFolderBehindLink))
        steps.emplace(steps.begin(), kFolderBehindLink);
    mName = MakeFolders(top, std::span(steps).first(steps.size() - 1));
    if (isLinked)
        mNameBehindLink = mName + steps.back();
    mName += keepsOld ? FindFreeName(top + mName, steps.back(), IsTaken) : steps.back();
    mPath = top + mName;
    using File = platform::KReplacementFile;
    mFile.emplace(mPath, keepsOld ? File::eNothing : File::eName);
}

bool KMediaFile::Finish()
{
    // Nothing is replaced behind a link, but who reads a file again gets no further copy.
    if (mFile && !mNameBehindLink.IsEmpty()) {
        const KString folder = mPath.Left(mPath.GetLen() - mName.GetLen());
        const KString name = FindFreeName(folder, mNameBehindLink, [&](const KString& path) {
            return IsTaken(path) && !IsCopy(path, mFile->GetName());
        });
        if (IsTaken(folder + name)) {
            mName = name;
            mPath = folder + name;
        }
    }
    // To replace a file means to wait for the disk.
    if (!mFile || !IsCopy(mPath, mFile->GetName()))
        return mFile && mFile->Finish();
    mFile.reset();
    return mWasThere = true;
}

bool KMediaFile::Finish(KFilesInUse& inUse)
{
    const KString written = mFile ? mFile->GetName() : "";
    if (written.IsEmpty() || !inUse.Contains(mPath))
        return Finish();
    const KString folder = mPath.Left(mPath.GetLen() - mName.GetLen());
    mName = FindFreeName(folder, mName, [&](const KString& path) {
        const bool isTaken = IsTaken(path);
        mWasThere = isTaken && IsCopy(path, written);
        return !mWasThere && (isTaken || inUse.Contains(path));
    });
    mPath = folder + mName;
    bool isFinished = mWasThere;
    if (!isFinished) {
        KMediaFile other(folder, mName);
        isFinished = other.CopyFrom(written);
        mName = other.mName;
        mPath = other.mPath;
        inUse.Add(mPath);
    }
    mFile.reset();
    return isFinished;
}

bool KMediaFile::CopyFrom(const char* source, KFilesInUse* inUse)
{
    KBlockReader input(source);
    for (std::string_view block; !(block = input.Next()).empty();) {
        if (!Write(block))
            return false;
    }
    return input.IsGood() && (inUse ? Finish(*inUse) : Finish());
}

bool HaveSameContent(const char* file, const char* other)
{
    KBlockReader first(file), second(other);
    if (first.GetSize() != second.GetSize())
        return false;
    for (std::string_view block; (block = first.Next()) == second.Next();) {
        if (block.empty())
            return first.IsGood() && second.IsGood();
    }
    return false;
}

bool LookAlike(const char* file, const char* other)
{
    constexpr int kPieces = 16, kPieceSize = 64 << 10;
    KBlockReader first(file, kPieceSize), second(other, kPieceSize);
    if (first.GetSize() != second.GetSize())
        return false;
    for (int i = 0; i < kPieces; ++i) {
        first.MoveTo(first.GetSize() / kPieces * i);
        second.MoveTo(first.GetSize() / kPieces * i);
        if (first.Next() != second.Next())
            return false;
    }
    return first.IsGood() && second.IsGood();
}

KFileComparison::KFileComparison(const char* file)
{
    platform::KFileStatus status;
    if (platform::GetStatus(file, status) && status.mIsFile && mFile.Open(file, platform::KDiskFile::eRead))
        mSize = status.mSize;
}

void KFileComparison::Add(std::string_view bytes)
{
    std::vector<char> block(std::min<size_t>(bytes.size(), 1 << 20));
    while (!bytes.empty() && mPosition >= 0) {
        const std::string_view next = bytes.substr(0, block.size());
        const bool isSame = mFile.IsOpen() &&
                            mFile.Read(block.data(), next.size(), mPosition) == int64_t(next.size()) &&
                            next == std::string_view(block.data(), next.size());
        mPosition = isSame ? mPosition + int64_t(next.size()) : -2;
        bytes.remove_prefix(next.size());
    }
}

KScratchFolder::KScratchFolder(const KString& parent) : mPath(platform::MakePrivateFolder(parent, "nyx")) {}

KScratchFolder::~KScratchFolder()
{
    if (!mPath.IsEmpty())
        KDirectoryRemove(mPath, true);
}

} // namespace nyxsdk_cm_infra
