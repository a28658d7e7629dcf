/*
 * Finds the files that names in a scene stand for, even if the project was moved or the names
 * differ in case. Writers ask FindPicture, which weighs a texture's two names against each other.
 * Readers go through KNamedFiles, which tries the name as it is, then its shorter ends in nearby
 * folders, and last those ends in any case.
 */
#include "nyxfilesdk/nyxioplugins/common/named_files.h"

#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <ranges>

namespace nyxsdk_cm_infra
{

bool IsRegularFile(const char* path)
{
    platform::KFileStatus status;
    return platform::GetStatus(path, status) && status.mIsFile;
}

KNamedPicture FindPicture(const KNyxTexture& texture)
{
    KString names[] = {texture.GetFileName(), texture.GetRelativeFileName()};
    const auto getEnd = [](const KString& name) { return ExtractFileName(KCleanPath(name), true).Lower(); };
    // With "maps/wood.png" as the full name and "stone.png" as the relative one, only the first is
    // kept.
    if (!names[0].IsEmpty() && getEnd(names[0]) != getEnd(names[1]))
        names[1].Empty(); // that of a former picture
    // The full name comes from before the project was moved, when it leads nowhere.
    if (names[0].IsEmpty() || (!GetIsRelativePath(names[0]) && !IsRegularFile(names[0])))
        std::swap(names[0], names[1]);
    const KNyxXRefManager& xrefs = texture.GetNyxSdkManager()->GetXRefManager();
    for (const KString& name : names) {
        // The first name that can be resolved wins, so the swap above decides which is preferred.
        if (KString path; xrefs.GetResolvedUrl(name, texture.GetDocument(), path))
            return {name, path};
    }
    const KString name = *texture.GetFileName() ? texture.GetFileName() : texture.GetRelativeFileName();
    return {name, name};
}

KString KNamedFiles::FindAsNamed(const KString& folder, const KString& name)
{
    const KString path = MakeFullPath(folder, name);
    return IsRegularFile(path) ? path : mAnyCase.Find(folder, path); // other systems don't tell cases apart
}

/// Files of older Windows programs have western letters as one byte each.
static KString FromOneByteLetters(const KString& name)
{
    KString result;
    for (const unsigned char letter : name.View()) {
        // Two bytes of UTF-8 for each such letter: 0xE9 becomes 0xC3 and 0xA9.
        if (letter >= 0x80)
            result += char(0xC0 | letter >> 6);
        result += char(letter < 0x80 ? letter : 0x80 | (letter & 0x3F));
    }
    return result;
}

KString KNamedFiles::Find(const KString& folder, const KString& name)
{
    KString found = FindWhereItIsNow(folder, name);
    // The name as it stands goes first, so one that is UTF-8 already isn't converted if its file
    // exists. A name of ASCII letters alone comes out the same and isn't searched for twice.
    if (const KString other = FromOneByteLetters(name); found.IsEmpty() && other != name)
        found = FindWhereItIsNow(folder, other);
    return found.IsEmpty() ? name : found;
}

KString KNamedFiles::FindWhereItIsNow(const KString& folder, const KString& name)
{
    KString found = FindAsNamed(folder, name);
    if (!found.IsEmpty())
        return found;
    constexpr size_t kMostEnds = 8;
    constexpr int kMostFoldersAbove = 4;
    std::vector<KString> ends; // the longest last
    // "C:/old/maps/tree.png" gives "tree.png", "maps/tree.png" and "old/maps/tree.png". A name
    // without a separator gives none, as it was tried above.
    for (std::string_view start = name.View(); ends.size() < kMostEnds;) {
        const size_t separator = start.find_last_of("/\\");
        if (separator == start.npos)
            break;
        start = start.substr(0, separator);
        if (const KString end(name.View().substr(separator + 1)); !GetPathInFolder(folder, end).IsEmpty())
            ends.push_back(end);
    }
    KString place = folder;
    const int foldersAbove = GetIsRelativePath(name) ? 0 : kMostFoldersAbove;
    for (int above = 0; above <= foldersAbove && !place.IsEmpty(); ++above) {
        // Longer ends go first, since they say more about which file is meant.
        for (const KString& end : ends | std::views::reverse) {
            // In a folder above, a mere file name may be that of any other file.
            const bool mayLieHere = above == 0 || end.View().find_first_of("/\\") != std::string_view::npos;
            if (const KString path = GetPathInFolder(place, end); mayLieHere && IsRegularFile(path))
                return path;
        }
        place = MakeFullPath(place, "..");
    }
    // Only after all exact matches, and only in the folder itself, do names that differ in case
    // count.
    for (auto end = ends.rbegin(); end != ends.rend() && found.IsEmpty(); ++end)
        found = mAnyCase.Find(folder, MakeFullPathNoClean(folder, *end));
    return found;
}

} // namespace nyxsdk_cm_infra
