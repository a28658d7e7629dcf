#pragma once

#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"

#include <optional>

namespace nyxsdk_cm_infra
{

/// Writes the meshes and surfaces of a scene as the groups of an OBJ file, each in its place in the world,
/// and their materials into a library beside it. The scene stays as it is.
class KNyxWriterObj : public KNyxWriter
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
    KString mFileName;
};

} // namespace nyxsdk_cm_infra
