#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/io/writer.h"

#include <memory>

// The frame of readers and writers of text formats. Their options stand in the IO settings.

namespace nyxsdk_cm_infra
{

class KLineReader;
class KTextWriter;

/// Opens the file and checks the document; a format loads the scene.
class NYXSDK_API KTextFormatReader : public KNyxReader
{
public:
    KTextFormatReader(KNyxSdkManager& manager, int pluginId);
    ~KTextFormatReader() override;

    using KNyxReader::FileOpen;
    bool FileOpen(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mLines != nullptr; }
    KNyxStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;

protected:
    virtual bool LoadScene(KNyxScene& scene) = 0;

    std::unique_ptr<KLineReader> mLines; // null while no file is open
    KString mFileName;
};

/// Makes the file and the names; a format writes the nodes.
class NYXSDK_API KTextFormatWriter : public KNyxWriter
{
public:
    KTextFormatWriter(KNyxSdkManager& manager, int pluginId);
    ~KTextFormatWriter() override;

    using KNyxWriter::FileCreate;
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mOut != nullptr; }
    KNyxStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    /// Gives the objects names that the formats take. Write undoes that.
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

protected:
    /// Also finishes the file.
    virtual bool WriteNodes(KNyxNode& root) = 0;

    std::unique_ptr<KTextWriter> mOut; // null while no file is open
    KString mFileName;

private:
    bool WriteScene(KNyxScene& scene);
};

} // namespace nyxsdk_cm_infra
