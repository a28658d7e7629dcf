#pragma once

#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KRecordWriter;
struct KPreparedDocument;

/// What the writers of all versions of the native format do around their sections: the options, the events,
/// the header, the summary. The new file takes the place of an older one of that name when it is complete.
class NYXSDK_API KNativeWriter : public KNyxWriter
{
public:
    enum ESubFormat { eBinary, eText, eEncrypted };

    ~KNativeWriter() override;

    using KNyxWriter::FileCreate;
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mFile != nullptr; }
    KNyxStreamOptions* GetWriteOptions() override { return CreateWriteOptions(); }
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

    /// As GetWriteOptions, but never changes a setting.
    virtual KNyxStreamOptions* CreateWriteOptions();
    /// The file alone, without events and without the preparation of a scene. A field file of the caller gets
    /// the records of the main section, which stays open; null stands for the writer's own.
    virtual bool WriteToFieldFile(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file,
                                  KPreparedDocument* prepared = nullptr);

protected:
    /// The exporter may be null.
    KNativeWriter(KNyxSdkManager& manager, KNyxExporter* exporter, ELayout layout, ESubFormat subFormat,
                  int pluginId);

    /// From the exporter's information. A field file of the caller has its header already.
    virtual void WriteHeader(KRecordWriter& out);
    /// The sections, and then EndWithSummary. After an error the field file writes nothing more.
    virtual void WriteContent(KRecordWriter& out, KPreparedDocument& prepared) = 0;
    /// Once the document has all that goes into the file: unpacks the media that only the old file holds.
    /// Where that fails, the new file gets an error and does not replace the old one.
    void KeepMedia(KRecordWriter& out);
    /// Closes the main section and adds the summary of a scene. Does nothing to a field file of the caller.
    void EndWithSummary(KRecordWriter& out);

    ESubFormat mSubFormat;

private:
    bool FailAs(const KNyx& file);

    std::unique_ptr<KNyx> mFile;
    bool mIsWritten = false;
    KNyxExporter* mExporter;
    ELayout mLayout;
};

} // namespace nyxsdk_cm_infra
