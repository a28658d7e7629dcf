#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"

#include <optional>

// All around the content, for formats of plain lines that hold a scene. Their options stand in the IO
// settings.

namespace nyxsdk_cm_infra
{

class KTextFormatReader : public KNyxReader
{
public:
    using KNyxReader::KNyxReader;

    using KNyxReader::FileOpen;
    bool FileOpen(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mLines.IsOpen(); }
    KNyxStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override;

protected:
    virtual bool LoadScene(KNyxScene& scene) = 0;

    KLineReader mLines;
    KString mFileName;
};

class KTextFormatWriter : public KNyxWriter
{
public:
    using KNyxWriter::KNyxWriter;

    using KNyxWriter::FileCreate;
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mOut.has_value(); }
    KNyxStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    /// Gives the objects names that the formats take. Write undoes that.
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

protected:
    /// Also finishes the file.
    virtual bool WriteNodes(KNyxNode& root) = 0;

    std::optional<KTextWriter> mOut;
    KString mFileName;

private:
    bool WriteScene(KNyxScene& scene);
};

} // namespace nyxsdk_cm_infra
