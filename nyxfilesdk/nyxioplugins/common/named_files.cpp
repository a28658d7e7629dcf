#include "nyxfilesdk/nyxioplugins/common/named_files.h"

#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <span>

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
    if (!names[0].IsEmpty() && getEnd(names[0]) != getEnd(names[1]))
        names[1].Empty(); // that of a former picture
    // The full name comes from before the project was moved, when it leads nowhere.
    if (names[0].IsEmpty() || (!GetIsRelativePath(names[0]) && !IsRegularFile(names[0])))
        std::swap(names[0], names[1]);
    const KNyxXRefManager& xrefs = texture.GetNyxSdkManager()->GetXRefManager();
    for (const KString& name : names) {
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
        if (letter >= 0x80)
            result += char(0xC0 | letter >> 6);
        result += char(letter < 0x80 ? letter : 0x80 | (letter & 0x3F));
    }
    return result;
}

KString KNamedFiles::Find(const KString& folder, const KString& name)
{
    KString found = FindWhereItIsNow(folder, name);
    if (const KString other = FromOneByteLetters(name); found.IsEmpty() && other != name)
        found = FindWhereItIsNow(folder, other);
    return found.IsEmpty() ? name : found;
}

KString KNamedFiles::FindWhereItIsNow(const KString& folder, const KString& name)
{
    KString found = FindAsNamed(folder, name);
    if (!found.IsEmpty())
        return found;
    // A project that was moved, or comes from another computer, mostly has its pictures where they were as
    // seen from the file. The longest end of the name that leads to one counts.
    constexpr int kMostNames = 8, kMostFoldersAbove = 4;
    std::vector<KString> places = {folder}; // and those above, for pictures beside it
    while (!GetIsRelativePath(name) && !places.back().IsEmpty() && places.size() <= kMostFoldersAbove)
        places.push_back(MakeFullPath(places.back(), ".."));
    const KString ownFolder = ExtractFileName(KCleanPath(folder), true);
    std::vector<std::string_view> ends; // the longest last
    int foldersInside = -1;             // in the end of the name that leads to a file inside the folder
    std::string_view start = name.View();
    for (int i = 0; i < kMostNames; ++i) {
        const size_t separator = start.find_last_of("/\\");
        if (separator == start.npos)
            break;
        start = start.substr(0, separator);
        const std::string_view end = name.View().substr(separator + 1);
        if (GetPathInFolder(folder, KString(end)).IsEmpty())
            continue;
        ends.push_back(end);
        // What lay in this very folder was found by the shorter end.
        if (i > 0 && foldersInside == i - 1 && end.starts_with(ownFolder.View()) &&
            end.find_first_of("/\\") == ownFolder.GetLen())
            continue;
        // Outside the folder a mere name may be that of any other file. So may "textures/a.png", if there is
        // an "a.png" inside, and any name, if there is "textures/a.png": many send their pictures that way.
        const bool mayLieOutside = foldersInside < 1 && i > foldersInside + 1;
        for (const KString& place : std::span(places).first(mayLieOutside ? places.size() : 1)) {
            const KString moved = GetPathInFolder(place, KString(end));
            if (!place.IsEmpty() && IsRegularFile(moved)) {
                found = moved;
                if (&place == &places.front())
                    foldersInside = i;
                break;
            }
        }
    }
    for (auto end = ends.rbegin(); end != ends.rend() && found.IsEmpty(); ++end)
        found = mAnyCase.Find(folder, MakeFullPathNoClean(folder, KString(*end)));
    return found;
}

} // namespace nyxsdk_cm_infra
