#pragma once

#include "nyxfilesdk/io/io.h"
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyx;
class KNyxDocument;
class KNyxFileHeaderInfo;

/// Writes a document into a file of any format:
///
///     KNyxExporter* exporter = KNyxExporter::Create(manager, "");
///     exporter->SetFileFormat(registry->FindWriterIDByDescription("NYX 7.0 binary (*.nyx)"));
///     exporter->Initialize("house.nyx");
///     if (!exporter->Export(scene))
///         std::puts(exporter->GetLastErrorString());
///     exporter->Destroy();
///
/// When memory runs out, the call fails with "Out of memory". An old file stays. A scene that was being read
/// holds a part of the new one, as after any failure.
class NYXSDK_API KNyxExporter : public KNyxIO
{
    NYX_OBJECT_CLASS(KNyxExporter, KNyxIO)

public:
    /// The number of the format in the registry of formats. At first the native format's first one.
    int GetFileFormat() const;
    void SetFileFormat(int format);
    bool IsNYX() const;
    /// The versions that the format can be written in, then null; null when there is no choice.
    const char* const* GetCurrentWritableVersions() const;
    bool SetFileExportVersion(const KString& version, KNyxSceneRenamer::ERenamingMode mode = {});
    void SetResamplingRate(double rate);
    /// Goes into the header of native files. Nothing happens without a mode or a size.
    void SetDefaultRenderResolution(const KString& cameraName, const KString& resolutionMode, double width,
                                    double height);
    KNyxFileHeaderInfo* GetFileHeaderInfo() const;

    /// Keeps all set above but the render resolution. Native files get ".nyx" behind any other ending.
    bool Initialize(const char* fileName) override;

    /// True with the error eEmbeddedOutOfSpace when only media are missing in the file. Every failure after
    /// the file was begun counts as eOutOfDiskSpace; the error's text says what it was.
    bool Export(KNyxDocument* document, KNyxStreamOptions* options = nullptr);
    /// Writes into the open block of a file that the caller has open.
    bool Export(KNyxDocument* document, KNyxStreamOptions* options, KNyx* fieldFile);

    /// New options; null after a failure and for formats without options. For version 7 this switches the
    /// embedding of media on, in the settings of the whole process.
    KNyxStreamOptions* GetExportOptions();
    KNyxStreamOptions* GetExportOptions(KNyx* fieldFile);
    void ReleaseExportOptions(KNyxStreamOptions* options);

protected:
    KNyxExporter(KNyxSdkManager& manager, const char* name);
    ~KNyxExporter() override;
    void Destruct(bool recursive, bool dependents) override;

    virtual void Reset();
    virtual bool FileCreate();
    virtual void FileClose();

private:
    struct KState;
    /// Does the work of a call, and fails when memory runs out.
    template <class Work>
    auto Run(Work work);
    bool Write(KNyxDocument* document, KNyxStreamOptions* options);
    bool MakeWriter();
    /// Hands over what the host has chosen.
    bool PrepareWriter();

    std::unique_ptr<KState> mState;
};

} // namespace nyxsdk_cm_infra
