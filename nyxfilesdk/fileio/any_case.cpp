/*
 * Finds a file whose path is right but for the case of its letters: Find picks the deepest folder
 * shared with the path, and FindBelow goes down from there name by name, listing each folder only
 * once.
 */
#include "nyxfilesdk/fileio/any_case.h"

#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KString KAnyCaseFiles::Find(const KString& folder, const KString& path)
{
    const std::string_view whole = path;
    const KString own = folder + "/";
    // The folder "/a/b" and the path "/a/MAPS/x.png" share "/a/", so the search for "MAPS/x.png"
    // begins in "/a". The slash added to the folder lets a file right inside it begin there.
    const size_t top =
        whole.substr(0, size_t(std::ranges::mismatch(whole, own.View()).in1 - whole.begin())).rfind('/');
    return top != whole.npos && top > 0 ? FindBelow(KString(whole.substr(0, top)), whole.substr(top + 1))
                                        : KString();
}

KString KAnyCaseFiles::FindBelow(const KString& folder, std::string_view name)
{
    const auto [place, isNew] = mFolders.try_emplace(folder);
    if (std::vector<platform::KFolderEntry> entries; isNew && platform::ListFolder(folder, entries)) {
        for (const platform::KFolderEntry& entry : entries)
            place->second.emplace(entry.mName.View());
    }
    const size_t separator = name.find_first_of("/\\");
    const auto [first, last] = place->second.equal_range(std::string(name.substr(0, separator)));
    // Names that differ in case alone are tried in turn. The recursion may add folders to the map,
    // but that doesn't move the set behind this range.
    for (auto entry = first; entry != last; ++entry) {
        const KString path = MakeFullPathNoClean(folder, entry->c_str());
        platform::KFileStatus status;
        if (separator == name.npos && platform::GetStatus(path, status) && status.mIsFile)
            return path;
        if (separator == name.npos)
            continue;
        if (KString found = FindBelow(path, name.substr(separator + 1)); !found.IsEmpty())
            return found;
    }
    return {};
}

} // namespace nyxsdk_cm_infra
