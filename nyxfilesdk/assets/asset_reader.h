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

    // These tell of archives alone, not of the import.
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// That of the last import, even when it failed. It lasts until the next one or the reader's end.
    KNyxLibrary* GetLibrary() { return mLibrary; }

    bool ReadLibrary(const char* fileName);
    /// Unpacks into that file and its media folder, which replace what was there, and reads the file. Media
    /// of the former file that have no newer one of their name stay, since scenes may name them. After a
    /// failure the disk is as before. A name that does not end in ".nyx" gets this added.
    bool ReadPackagedLibrary(const char* archiveName, const char* libraryFileName);
    bool IsPackagedLibrary(const char* archiveName) const;

private:
    bool UnpackAndRead(const char* archiveName, const KString& fileName);

    KNyxSdkManager* mManager;
    mutable KError mError;
    KNyxObjectOwner<KNyxLibrary> mLibrary;
};

} // namespace nyxsdk_cm_infra
