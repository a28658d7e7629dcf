#include "nyxfilesdk/fileio/media_file.h"

#include "nyxfilesdk/base/text/ascii.h"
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

KMediaFile::KMediaFile(const KString& folder, const KString& name, EOldFile oldFile)
    : mRule(oldFile), mTop(MakeFullPathNoClean(folder, ""))
{
    const std::vector<KString> steps = SplitName(name);
    if (steps.empty() || (!KDirectoryExist(mTop) && !KEnsureDirectoryExistance(mTop)))
        return;
    mWantedName = MakeFolders(mTop, std::span(steps).first(steps.size() - 1)) + steps.back();
    mName = mRule == eKeep ? FindFreeName(mTop, mWantedName, IsTaken) : mWantedName;
    mPath = mTop + mName;
    using File = platform::KReplacementFile;
    mFile.emplace(mPath, mRule == eKeep ? File::eNothing : File::eName);
    platform::KFileStatus old;
    const KString oldPath = mTop + mWantedName;
    if (!platform::IsLink(oldPath) && platform::GetStatus(oldPath, old) && old.mIsFile)
        mOld.Open(oldPath, platform::KDiskFile::eRead);
}

bool KMediaFile::Write(std::string_view bytes)
{
    std::vector<char> piece(mOld.IsOpen() ? std::min<size_t>(bytes.size(), 1 << 20) : 0);
    while (!bytes.empty() && mOld.IsOpen()) {
        const std::string_view next = bytes.substr(0, piece.size());
        if (mOld.Read(piece.data(), next.size(), mSameSize) != int64_t(next.size()) ||
            next != std::string_view(piece.data(), next.size())) {
            if (!WriteSame())
                return false;
            break;
        }
        mSameSize += int64_t(next.size());
        bytes.remove_prefix(next.size());
    }
    return bytes.empty() || (mFile && mFile->Write(bytes));
}

/// The files differ after all: the new one gets what it has in common with the old one.
bool KMediaFile::WriteSame()
{
    std::vector<char> piece(size_t(std::min<int64_t>(mSameSize, 1 << 20)));
    bool isWritten = mFile.has_value();
    for (int64_t position = 0; isWritten && position < mSameSize;) {
        const int64_t count =
            mOld.Read(piece.data(), size_t(std::min<int64_t>(mSameSize - position, 1 << 20)), position);
        isWritten = count > 0 && mFile->Write({piece.data(), size_t(count)});
        position += count;
    }
    mOld.Close();
    return isWritten;
}

bool KMediaFile::ShareOldFile(const KString& name)
{
    mName = name;
    mPath = mTop + name;
    mFile.reset();
    return mWasThere = true;
}

bool KMediaFile::Finish()
{
    if (mOld.IsOpen() && mSameSize == mOld.GetSize())
        return ShareOldFile(mWantedName);
    if (!mFile || (mOld.IsOpen() && !WriteSame()))
        return false;
    if (mRule == eReplace)
        return mFile->Finish();
    const auto shareEqual = [&, own = KString(mFile->GetName())] {
        bool isEqual = false;
        const KString name = FindFreeName(mTop, mWantedName, [&](const KString& path) {
            return IsTaken(path) && !(isEqual = IsCopy(path, own));
        });
        return isEqual && ShareOldFile(name);
    };
    // Another process may take the name at the last moment, perhaps for the same content.
    return shareEqual() || mFile->Finish() || shareEqual();
}

bool KMediaFile::CopyFrom(const char* source)
{
    KBlockReader input(source);
    for (std::string_view block; !(block = input.Next()).empty();) {
        if (!Write(block))
            return false;
    }
    return input.IsGood() && Finish();
}

KString FindWayInside(const KString& folder, const char* path, const KString& way)
{
    const KString target = platform::GetRealFolder(ExtractDirectoryFromFilePath(path));
    const KString inside = GetRelativeFilePath(MakeFullPathNoClean(platform::GetRealFolder(folder), ""),
                                               MakeFullPathNoClean(target, ExtractFileName(path, true)));
    const KString found = ExtractDirectoryFromFilePath(MakeFullPath(folder, inside));
    const auto getClimb = [](const KString& name) { return name.View().find_first_not_of("./\\"); };
    const bool isShorter = !target.IsEmpty() && getClimb(inside) < getClimb(way);
    return isShorter && platform::GetRealFolder(found) == target ? inside : way;
}

bool IsPrivateCopy(const KString& path)
{
    return path.View().starts_with(kGetTempPath().View()) &&
           path.View().starts_with(platform::GetUsersPrivateFolder(kGetTempPath(), kPrivateFolder).View());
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

size_t DescribeContent(const char* file)
{
    constexpr int64_t kPieces = 16, kPieceSize = 64 << 10;
    KBlockReader input(file, kPieceSize);
    size_t sum = input.IsGood() ? size_t(input.GetSize()) + 1 : 0;
    const int64_t step = std::max(input.GetSize() / kPieces, kPieceSize);
    for (int64_t place = 0; place < input.GetSize() && input.IsGood(); place += step) {
        input.MoveTo(place);
        sum = sum * 31 + std::hash<std::string_view>()(input.Next());
    }
    return sum;
}

KScratchFolder::KScratchFolder(const KString& parent) : mPath(platform::MakePrivateFolder(parent, "nyx")) {}

KScratchFolder::~KScratchFolder()
{
    if (!mPath.IsEmpty())
        KDirectoryRemove(mPath, true);
}

} // namespace nyxsdk_cm_infra
