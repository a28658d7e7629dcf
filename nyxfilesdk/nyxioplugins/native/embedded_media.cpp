#include "nyxfilesdk/nyxioplugins/native/embedded_media.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/utilities/image_converter.h"
#include "nyxfilesdk/utilities/tiff_file.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Offers the picture to the converters, one after the other.
bool Convert(const KNyxSdkManager& manager, KNyxImageConverter::EDirection direction, KString& fileName,
             ImageConverterBuffer& picture)
{
    for (int i = 0; auto* converter = KNyxGetManagerSrc<KNyxImageConverter>(&manager, i); ++i) {
        if (converter->Convert(direction, fileName, picture))
            return true;
    }
    return false;
}

} // namespace

KPackedMedia::KPackedMedia(KNyxSdkManager& manager, const KString& fileName)
    : mName(fileName), mContentFile(fileName), mOriginalName(fileName)
{
    ImageConverterBuffer picture;
    picture.SetOriginalFileName(fileName);
    if (!Convert(manager, KNyxImageConverter::eToBuffer, mName, picture))
        return;
    mIsOriginalFormat = picture.GetOriginalFormat();
    mOriginalName = picture.GetOriginalFileName();
    mContentFile = mName;
    if (picture.UseDataBuffer()) {
        // Under a name of its own: the user may have a file of the new name.
        mContentFile = GetTempName(kGetTempPath(), "nyx");
        mIsTemporary = true;
        if (!WriteToTif(mContentFile, true, picture)) {
            KFile::Remove(mContentFile);
            mContentFile.Empty();
        }
    }
}

KPackedMedia::~KPackedMedia()
{
    if (mIsTemporary && !mContentFile.IsEmpty())
        KFile::Remove(mContentFile);
}

void UnpackMedia(KNyxSdkManager& manager, KString& fileName, const KString& originalName)
{
    ImageConverterBuffer picture;
    picture.SetOriginalFileName(originalName);
    if (!ReadFromTif(fileName, picture, false))
        return;
    const bool isNamedTif = TestFileExtension(fileName, "tif") || TestFileExtension(fileName, "tiff");
    KString name = isNamedTif ? fileName : ChangeFileExtension(fileName, ".tif");
    const KString tifName = name;
    if (!Convert(manager, KNyxImageConverter::eToPicture, name, picture)) {
        name = tifName;
        if (name != fileName && !WriteToTif(name, false, picture))
            return;
    }
    if (name != fileName)
        KFile::Remove(fileName);
    fileName = name;
}

} // namespace nyxsdk_cm_infra
