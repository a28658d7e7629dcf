#include "nyxfilesdk/nyxioplugins/common/named_files.h"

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

KString FindPicture(const KString& folder, const KString& name)
{
    const KString path = MakeFullPath(folder, name);
    return IsRegularFile(path) ? path : name;
}

KString GetPictureName(const KNyxTexture& texture)
{
    const KString name = texture.GetFileName();
    return name.IsEmpty() ? KString(texture.GetRelativeFileName()) : name;
}

} // namespace nyxsdk_cm_infra
