#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"

#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// The beginning of a text, without half a character at its end.
std::string_view Cut(std::string_view text, size_t most)
{
    constexpr int kMask = 0xC0, kWithinCharacter = 0x80;
    while (most > 0 && most < text.size() && (text[most] & kMask) == kWithinCharacter)
        --most;
    return text.substr(0, most);
}

} // namespace

KString KPictureCopies::Add(const KNyxTexture& texture)
{
    const KString path = FindPicture(texture).path;
    const auto [copy, isNew] = mCopies.try_emplace(path);
    if (isNew)
        copy->second = Copy(path, IsRegularFile(path) && MayGoAlong(texture, path));
    return copy->second;
}

KString KPictureCopies::Add(const KString& source)
{
    const auto [copy, isNew] = mCopies.try_emplace(source);
    if (isNew)
        copy->second = Copy(source, IsRegularFile(source));
    return copy->second;
}

KString KPictureCopies::Copy(const KString& source, bool isFound)
{
    KString wanted = ExtractFileName(source, true);
    wanted.ReplaceAll('\n', '_');
    wanted.ReplaceAll('\r', '_');
    if (GetPathInFolder(mFolder, wanted).IsEmpty())
        return {};
    platform::KFileStatus status;
    // A new ".profile" in the home of a user would be run, and it may begin like a picture.
    isFound &= !wanted.View().starts_with('.') || IsCalledLikeMedium(wanted);

    KNumbered& numbered = mNumbered[MakeName(wanted, 0).Lower()];
    if (isFound && numbered.next > 0) {
        auto [other, end] = numbered.others.equal_range(DescribeContent(source));
        for (; other != end; ++other) {
            if (HaveSameContent(source, MakeFullPathNoClean(mFolder, other->second))) {
                Reserve(other->second);
                return other->second;
            }
        }
    }
    for (int number = isFound ? numbered.next : 0;; number = std::max(number + 1, numbered.next)) {
        const KString name = MakeName(wanted, number), path = MakeFullPathNoClean(mFolder, name);
        const bool isThere = platform::GetStatus(path, status) || platform::IsLink(path);
        const bool isTaken = mTakenNames.contains(name.Lower());
        // A file of the very name of a picture that is lost may be that picture.
        const bool isSame = isThere && (isFound ? HaveSameContent(source, path) : number == 0 && !isTaken);
        if (!isSame && (isThere || isTaken)) {
            if (isThere && number >= numbered.next)
                numbered.others.emplace(DescribeContent(path), name);
            numbered.next = std::max(numbered.next, number + 1);
            continue;
        }
        if (isFound && !isSame && !CopyTo(name, source)) {
            --number; // another process has taken the name in the meantime, perhaps for the same picture
            continue;
        }
        Reserve(name);
        if (!isFound)
            mMessage += KString("Unable to locate texture file \"") + source + "\".\n";
        return name;
    }
}

bool KPictureCopies::CopyTo(const KString& name, const KString& source)
{
    KMediaFile copy(mFolder, name, KMediaFile::eKeep);
    if (!copy.GetName().IsEmpty() && copy.GetName() != name)
        return false;
    if (copy.CopyFrom(source))
        return copy.GetName() == name; // or an equal file, when the name has been taken meanwhile
    const KString path = MakeFullPathNoClean(mFolder, name);
    platform::KFileStatus status;
    if (platform::GetStatus(path, status))
        return false;
    const bool isReadable = platform::KDiskFile().Open(source, platform::KDiskFile::eRead);
    mMessage +=
        (isReadable ? "Error writing texture file \"" + path : "Error reading texture file \"" + source) +
        "\".\n";
    return true;
}

KString KPictureCopies::MakeName(const KString& name, int number) const
{
    constexpr size_t kShortName = 12, kShortStem = 8;
    std::string_view stem = name, extension;
    if (const size_t dot = stem.rfind('.'); dot != stem.npos && dot > 0) {
        extension = stem.substr(dot);
        stem = stem.substr(0, dot);
    }
    const KString digits = number > 0 ? KString(number) : KString();
    if (mNames == eShortNames && name.GetLen() + digits.GetLen() > kShortName) {
        extension = Cut(extension, kShortName - std::max<size_t>(digits.GetLen(), 1));
        const size_t room = std::min(kShortStem, kShortName - extension.size());
        stem = Cut(stem, room - std::min(room, digits.GetLen()));
    }
    return KString(stem) + digits + extension;
}

} // namespace nyxsdk_cm_infra
