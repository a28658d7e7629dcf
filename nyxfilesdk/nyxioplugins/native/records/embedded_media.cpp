#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/utilities/images/image_converter.h"
#include "nyxfilesdk/utilities/images/tiff_file.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Offers the picture to the converters, one after the other.
bool AskConverters(const KNyxSdkManager& manager, KNyxImageConverter::EDirection direction, KString& fileName,
                   ImageConverterBuffer& picture)
{
    for (int i = 0; auto* converter = KNyxGetManagerSrc<KNyxImageConverter>(&manager, i); ++i) {
        if (converter->Convert(direction, fileName, picture))
            return true;
    }
    return false;
}

} // namespace

KPackedMedia::KPackedMedia(KNyxSdkManager& manager, const KString& fileName, KSources& sources)
    : mName(fileName), mContentFile(fileName), mOriginalName(fileName)
{
    Convert(manager);
    const KString stem = ChangeFileExtension(mName, "");
    const KString ending = mName.Mid(stem.GetLen());
    for (int number = 1; sources.try_emplace(mName, fileName).first->second != fileName; ++number)
        mName = stem + "_" + number + ending;
}

void KPackedMedia::Convert(const KNyxSdkManager& manager)
{
    ImageConverterBuffer picture;
    picture.SetOriginalFileName(mOriginalName);
    if (!AskConverters(manager, KNyxImageConverter::eToBuffer, mName, picture)) {
        mName = mOriginalName;
        return;
    }
    mIsOriginalFormat = picture.GetOriginalFormat();
    mOriginalName = picture.GetOriginalFileName();
    mContentFile = mName;
    if (picture.UseDataBuffer()) {
        // Under a name of its own: the user may have a file of the new name.
        mContentFile = GetTempNameInDir(kGetTempPath(), "nyx");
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

KString UnpackMedia(KNyx& file, KNyxSdkManager& manager, const KString& storedName, const KString& path,
                    const KString& originalName)
{
    ImageConverterBuffer picture;
    picture.SetOriginalFileName(originalName);
    if (!ReadFromTif(path, picture, false))
        return path;
    KNyxImpl& state = KNyxImpl::Of(file);
    KString tifPath = path;
    if (!TestFileExtension(path, "tif") && !TestFileExtension(path, "tiff"))
        tifPath = state.GetUnusedEmbeddedName(MakeFullPathNoClean(ExtractDirectoryFromFilePath(path), ""),
                                              ExtractFileName(path, false) + ".tif");
    KString newPath = tifPath;
    if (!AskConverters(manager, KNyxImageConverter::eToPicture, newPath, picture)) {
        newPath = tifPath;
        if (newPath != path && !WriteToTif(newPath, false, picture))
            return path;
    }
    if (newPath != path)
        KFile::Remove(path);
    state.mEmbeddedFiles[storedName.Buffer()] = newPath.Buffer();
    state.mEmbeddedPaths.try_emplace(newPath.Buffer(), 0);
    return newPath;
}

} // namespace nyxsdk_cm_infra
