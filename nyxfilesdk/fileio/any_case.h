#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"

#include <set>
#include <string>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// Finds files by names from systems that don't tell the cases of letters apart. It remembers what folders
/// hold, so each read has one of its own.
class KAnyCaseFiles
{
public:
    /// The file whose full path differs from this one in case alone; empty when there is none. The search
    /// begins in the last folder that leads to both this folder and the file, so "../MAPS/BRICK.PNG" is
    /// found.
    KString Find(const KString& folder, const KString& path);

private:
    /// The first of its names in the folder, or empty.
    KString FindBelow(const KString& folder, std::string_view name);

    std::unordered_map<KString, std::multiset<std::string, KNoCaseOrder>> mFolders; // what they hold
};

} // namespace nyxsdk_cm_infra
