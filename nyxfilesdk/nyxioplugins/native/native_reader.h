#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"
#include "nyxfilesdk/objects/values/system_unit.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/statistics.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyx;
class KNyxDocumentInfo;
class KNyxStreamOptionsNyxReader;
class KRecordReader;

/// What the readers of all versions of the native format do around their sections: they open the file, tell
/// what it holds, check the password, send the events and hand the media folder over.
class KNativeReader : public KNyxReader
{
public:
    KNativeReader(KNyxSdkManager& manager, KNyxImporter& importer, int pluginId);
    ~KNativeReader() override;

    void GetVersion(int& major, int& minor, int& revision) override;
    bool FileOpen(char* name, EFileOpenSpecialFlags flags) override;
    bool FileOpen(char* name) override;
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

protected:
    /// Of the open block or, when none is open, of the main section.
    virtual ELayout GetLayout(KNyx& file) const = 0;
    /// Reads the open block into the reader's document. False for a damaged one.
    virtual bool ReadContent(KRecordReader& in, KNyxStreamOptionsNyxReader& options) = 0;

    /// Null while none is open.
    KNyx* GetOwnFile() const { return mFile.get(); }

private:
    class KStatistics : public KNyxStatistics
    {
    public:
        bool AddItem(KString& name, int count) override
        {
            mItems.push_back({name, count});
            return true;
        }
    };

    void ReadOpenSettings();
    void ReadOpenStatistics();
    bool OpenForReading(KNyx& file);
    bool ReadDocument(KNyxDocument& document, KNyxStreamOptionsNyxReader& options, KNyx& file);

    std::unique_ptr<KNyx> mFile;
    KNyxImporter& mImporter;
    int mOpenFlags = 0;
    KNyxObjectOwner<KNyxDocumentInfo> mSceneInfo; // of the header
    KNyxAxisSystem mAxisSystem = KNyxAxisSystem::ZarnYUp;
    KNyxSystemUnit mSystemUnit = KNyxSystemUnit::cm;
    std::unique_ptr<KStatistics> mStatistics;
};

} // namespace nyxsdk_cm_infra
