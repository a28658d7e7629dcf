#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/objects/values/system_unit.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/statistics.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyx;
class KNyxDocumentInfo;

/// Reads native files of version 7 into any document.
class KNyxReaderNyx7 : public KNyxReader
{
public:
    KNyxReaderNyx7(KNyxSdkManager& manager, KNyxImporter& importer, int pluginId);
    ~KNyxReaderNyx7() override;

    void GetVersion(int& major, int& minor, int& revision) override;
    bool FileOpen(const char* name, EFileOpenSpecialFlags flags) override;
    bool FileOpen(const char* name) override;
    using KNyxReader::FileOpen;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }
    bool GetAxisInfo(KNyxAxisSystem* axisSystem, KNyxSystemUnit* systemUnit) override;
    bool GetStatistics(KNyxStatistics* statistics) override;

    /// With parseFile, files without a summary tell what their sections hold.
    KNyxStreamOptions* GetReadOptions(bool parseFile) override;
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;
    // The same from a file that the caller has open.
    KNyxStreamOptions* GetReadOptions(KNyx* file, bool parseFile);
    bool Read(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file);

private:
    class KStatistics : public KNyxStatistics
    {
    public:
        bool AddItem(const KString& name, int count) override
        {
            mItems.push_back({name, count});
            return true;
        }
    };

    bool Fail(EError error);
    void ReadOpenSettings();
    void ReadOpenStatistics();
    bool OpenForReading(KNyx& file);

    std::unique_ptr<KNyx> mFile;
    KNyxImporter& mImporter;
    int mOpenFlags = 0;
    KNyxObjectOwner<KNyxDocumentInfo> mSceneInfo; // of the header
    KNyxAxisSystem mAxisSystem = KNyxAxisSystem::ZarnYUp;
    KNyxSystemUnit mSystemUnit = KNyxSystemUnit::cm;
    std::unique_ptr<KStatistics> mStatistics;
};

} // namespace nyxsdk_cm_infra
