#include "nyxfilesdk/nyxioplugins/common/named_files.h"

#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{

bool IsRegularFile(const char* path)
{
    platform::KFileStatus status;
    return platform::GetStatus(path, status) && status.mIsFile;
}

KString FindNamedFile(const KString& folder, const KString& name)
{
    KString path = MakeFullPath(folder, name);
    if (IsRegularFile(path))
        return path;
    // A project that was moved, or comes from another computer, mostly has its pictures where they were as
    // seen from the file. The longest end of the name that leads to one counts.
    constexpr int kMostNames = 8;
    path = name;
    std::string_view start = name.View();
    for (int i = 0; i < kMostNames; ++i) {
        const size_t separator = start.find_last_of("/\\");
        if (separator == start.npos)
            break;
        const KString moved = GetPathInFolder(folder, name.Mid(separator + 1));
        path = IsRegularFile(moved) ? moved : path;
        start = start.substr(0, separator);
    }
    return path;
}

KString GetPictureName(const KNyxTexture& texture)
{
    const KString name = texture.GetFileName();
    return name.IsEmpty() ? KString(texture.GetRelativeFileName()) : name;
}

} // namespace nyxsdk_cm_infra
