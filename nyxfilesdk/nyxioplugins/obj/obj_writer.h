#pragma once

#include "nyxfilesdk/nyxioplugins/common/text_formats.h"

namespace nyxsdk_cm_infra
{

/// Writes the meshes and surfaces of a scene as the groups of an OBJ file, each in its place in the world,
/// and their materials into a library beside it, which replaces one that other files may use. The scene stays
/// as it is.
class NYXSDK_API KNyxWriterObj : public KTextFormatWriter
{
public:
    using KTextFormatWriter::KTextFormatWriter;

    /// What the library beside a file of that path is called.
    static KString GetMaterialLibraryName(const char* path);

private:
    bool WriteNodes(KNyxNode& root) override;
};

} // namespace nyxsdk_cm_infra
