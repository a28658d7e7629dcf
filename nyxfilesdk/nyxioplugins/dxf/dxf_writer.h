#pragma once

#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"

#include <optional>

namespace nyxsdk_cm_infra
{

/// Writes each mesh and surface of a scene as a layer and a polyface mesh of a DXF drawing, in its place in
/// the world. The scene stays as it is.
class KNyxWriterDxf : public KNyxWriter
{
public:
    using KNyxWriter::KNyxWriter;

    bool FileCreate(const char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override { return mOut.has_value(); }
    /// Null: the options stand in the IO settings.
    KNyxStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(KNyxDocument* document, KNyxStreamOptions* options) override;
    /// Gives the objects names that the format takes. Write undoes that.
    bool PreprocessScene(KNyxScene& scene) override;
    bool PostprocessScene(KNyxScene&) override { return false; }

private:
    bool WriteScene(KNyxScene& scene);
    bool Fail(EError error);

    std::optional<KTextWriter> mOut;
};

} // namespace nyxsdk_cm_infra
