#include "nyxfilesdk/nyxioplugins/common/text_formats.h"

#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/common/notices.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/renaming/kept_names.h"

namespace nyxsdk_cm_infra
{

KTextFormatReader::KTextFormatReader(KNyxSdkManager& manager, int pluginId) : KNyxReader(manager, pluginId) {}
KTextFormatReader::~KTextFormatReader() = default;

bool KTextFormatReader::FileOpen(char* name)
{
    FileClose();
    auto lines = std::make_unique<KLineReader>();
    if (!name || !lines->Open(name))
        return Fail(eFileNotOpened);
    mLines = std::move(lines);
    mFileName = KFullPath(name);
    return true;
}

bool KTextFormatReader::FileClose()
{
    mFileName.Empty();
    const auto lines = std::move(mLines);
    return !lines || lines->Close();
}

bool KTextFormatReader::Read(KNyxDocument* document, KNyxStreamOptions*)
{
    KNyxScene* scene = GetSceneToRead(*this, document);
    if (!scene)
        return false;
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    mError.ClearLastError();
    ClearMessage();
    EmitDocumentEvent(*scene, KNyxEventPreImport(scene));
    if (!LoadScene(*scene))
        return false;
    EmitDocumentEvent(*scene, KNyxEventPostImport(scene));
    return true;
}

KTextFormatWriter::KTextFormatWriter(KNyxSdkManager& manager, int pluginId) : KNyxWriter(manager, pluginId) {}
KTextFormatWriter::~KTextFormatWriter() = default;

bool KTextFormatWriter::FileCreate(char* name)
{
    FileClose();
    const KString path = PrepareNewFile(name);
    mOut = std::make_unique<KTextWriter>(path);
    if (!mOut->IsGood()) {
        FileClose();
        return Fail(eFileNotOpened);
    }
    mFileName = path;
    return true;
}

bool KTextFormatWriter::FileClose()
{
    mOut.reset();
    mFileName.Empty();
    return true;
}

bool KTextFormatWriter::Write(KNyxDocument* document, KNyxStreamOptions*)
{
    KNyxScene* scene = GetSceneToWrite(*this, document);
    if (!scene)
        return false;
    EmitDocumentEvent(*scene, KNyxEventPreExport(scene));
    if (!WriteScene(*scene))
        return false;
    PostprocessScene(*scene);
    EmitDocumentEvent(*scene, KNyxEventPostExport(scene));
    return true;
}

bool KTextFormatWriter::PreprocessScene(KNyxScene& scene)
{
    KNyxSceneRenamer(&scene).RenameFor(KNyxSceneRenamer::eLettersAndDigits);
    return true;
}

bool KTextFormatWriter::WriteScene(KNyxScene& scene)
{
    if (!scene.GetRootNode())
        return Fail(eUnidentifiedError);
    const KString losses = DescribeLostNodes(scene) + DescribeLostLayers(scene) +
                           DescribeLostAttributes(scene) + DescribeLostNames(scene) + DescribeLostUnit(scene);
    const KKeptNames names(scene);
    PreprocessScene(scene);
    if (!WriteNodes(*scene.GetRootNode()))
        return false;
    mMessage += losses;
    return true;
}

} // namespace nyxsdk_cm_infra
