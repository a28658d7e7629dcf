#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

/// Reads libraries of assets from native files, and from the archives that KNyxAssetWriter packs.
class NYXSDK_API KNyxAssetReader
{
public:
    explicit KNyxAssetReader(KNyxSdkManager& manager) : mManager(&manager) {}

    // Errors of archives only, not of the import.
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// The library of the last import, even if that failed. It ends with the next import or with the reader.
    KNyxLibrary* GetLibrary() { return mLibrary; }

    bool ReadLibrary(const char* fileName);
    /// Unpacks the archive into the file and its media folder, which are replaced, and reads the file. Former
    /// media stay if the archive has none of the same name, since scenes may name them. After a failure the
    /// disk is as before. A name that does not end in ".nyx" gets this added.
    bool ReadPackagedLibrary(const char* archiveName, const char* libraryFileName);
    bool IsPackagedLibrary(const char* archiveName) const;

private:
    bool UnpackAndRead(const char* archiveName, const KString& fileName);

    KNyxSdkManager* mManager;
    mutable KError mError;
    KNyxObjectOwner<KNyxLibrary> mLibrary;
};

} // namespace nyxsdk_cm_infra
