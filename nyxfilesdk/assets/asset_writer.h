#pragma once

#include "nyxfilesdk/base/error_record.h"

namespace nyxsdk_cm_infra
{

class KNyxLibrary;
class KNyxProcessorXRefCopy;
class KNyxSdkManager;

/// Writes libraries of assets into native files, alone or with their media. A library that uses other
/// libraries should be saved by a KNyxExporter, or it may lose its links to them.
class NYXSDK_API KNyxAssetWriter
{
public:
    explicit KNyxAssetWriter(KNyxSdkManager& manager) : mManager(&manager) {}

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// Copies the media into the folder beside the file. The library itself still uses its own media.
    bool WriteStandaloneLibrary(KNyxLibrary& library, const char* fileName);
    /// The file alone.
    bool WriteReferenceLibrary(KNyxLibrary& library, const char* fileName);
    /// Packs the file and the media into one archive. The library stays as it is.
    bool WritePackagedReferenceLibrary(KNyxLibrary& library, const char* archiveName);
    /// Packs a file that is there, and its media folder. A name without an extension gets ".nyz".
    bool PackageReferenceLibrary(const char* libraryFileName, const char* archiveName);

    void UseASCIIFormat(bool use) { mUseASCIIFormat = use; }
    bool UseASCIIFormat() const { return mUseASCIIFormat; }
    /// Whether a file that can't be found is worth a warning.
    void ReportMissingAssets(bool report) { mReportMissingAssets = report; }
    bool ReportMissingAssets() const { return mReportMissingAssets; }
    void UseNyx6Format(bool use) { mUseNyx6Format = use; }
    bool UseNyx6Format() const { return mUseNyx6Format; }

private:
    enum EMedia { eMayStayBehind, eGoAlong };
    bool ExportLibrary(KNyxLibrary& library, const KString& fileName, KNyxProcessorXRefCopy* copier,
                       EMedia media = eMayStayBehind);

    KError mError;
    bool mUseASCIIFormat = false;
    bool mReportMissingAssets = true;
    bool mUseNyx6Format = false;
    KNyxSdkManager* mManager;
};

} // namespace nyxsdk_cm_infra
