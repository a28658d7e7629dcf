#pragma once

#include "nyxfilesdk/io/io.h"

#include <memory>

namespace halvoran::platform::core
{
/// Finds files for a host, and so is told where the media of an imported file are.
class NYXSDK_API IPathResolver
{
public:
    virtual ~IPathResolver() = default;
    virtual void AddSearchPath(const nyxsdk_cm_infra::KString& folder) = 0;
};
} // namespace halvoran::platform::core

namespace nyxsdk_cm_infra
{

class KFile;
class KNyx;
class KNyxAxisSystem;
class KNyxDocument;
class KNyxReader;
class KNyxDocumentInfo;
class KNyxFileHeaderInfo;
class KNyxStatistics;
class KNyxSystemUnit;
class KNyxTakeInfo;

/// Reads a file of any format into a document:
///
///     KNyxImporter* importer = KNyxImporter::Create(manager, "");
///     if (int format = 0; manager->GetIOPluginRegistry()->DetectFileFormat(file, format))
///         importer->SetFileFormat(format); // without this it reads native files alone
///     if (!importer->Initialize(file) || !importer->Import(scene))
///         std::puts(importer->GetLastErrorString());
///     importer->Destroy();
///
/// Initialize opens the file, which can then be asked about its content. It stays open until the next
/// Initialize or the importer's end.
///
/// When memory runs out, the call fails with "Out of memory". An old file stays. A scene that was being read
/// holds a part of the new one, as after any failure.
class NYXSDK_API KNyxImporter : public KNyxIO
{
    NYX_OBJECT_CLASS(KNyxImporter, KNyxIO)

public:
    /// Where the options for an import take the content of the file from.
    enum EStreamOptionsGeneration : int {
        eParseFile, // from the whole file, when it has no summary
        eDoNotParse,
    };
    using IPathResolver = halvoran::platform::core::IPathResolver;

    /// The number of the format in the registry of formats. The native format at first.
    int GetFileFormat() const;
    void SetFileFormat(int format);
    bool IsNYX() const;
    // What Initialize finds out beside the version. Both take time and are off at first.
    void ParseForGlobalSettings(bool parse);
    void ParseForStatistics(bool parse);

    bool Initialize(const char* fileName) override;
    /// The importer owns the stream from now on, also when this fails. An existing file is opened by its name
    /// instead, for native formats only if it ends in ".nyx". Pictures inside any other stream are unpacked
    /// into the temporary folder and stay there, where later scenes may find them: a service gives its
    /// process a TMPDIR of its own, and removes it whole.
    virtual bool Initialize(KFile* stream);
    /// The stream that was given; null for none.
    virtual KFile* GetFile() const;

    // What the open file says about itself.

    void GetFileVersion(int& major, int& minor, int& revision) const;
    /// The system and the unit of a native file, with ParseForGlobalSettings. Other formats give the
    /// defaults: there the settings of the scene tell them after Import.
    bool GetAxisInfo(KNyxAxisSystem* axisSystem, KNyxSystemUnit* systemUnit) const;
    /// With ParseForStatistics.
    bool GetStatistics(KNyxStatistics* statistics) const;
    /// False, with the arguments unchanged, when the file has none.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                    double& height) const;
    KNyxFileHeaderInfo* GetFileHeaderInfo() const;

    // The takes and the description of a native file. Others have none.

    int GetTakeCount();
    /// The importer's own. Import heeds changes, except in version 7. Null when the index is out of range.
    KNyxTakeInfo* GetTakeInfo(int index);
    KString GetCurrentTakeName();
    KNyxDocumentInfo* GetSceneInfo();

    // Reading. Native files replace what a scene holds, other formats add to it. After a failure, such as a
    // wrong password, the former content may be gone all the same: editors read into a new scene.

    /// The resolver and the manager's external references learn the folder of the file's media.
    bool Import(KNyxDocument* document, KNyxStreamOptions* options = nullptr,
                IPathResolver* resolver = nullptr);
    /// Reads from the open block of a file that the caller has open.
    bool Import(KNyxDocument* document, KNyxStreamOptions* options, KNyx* fieldFile);

    /// New options for the open file; null after a failure and for formats without options.
    KNyxStreamOptions* GetImportOptions(EStreamOptionsGeneration generation = eParseFile);
    KNyxStreamOptions* GetImportOptions(KNyx* fieldFile);
    void ReleaseImportOptions(KNyxStreamOptions* options);
    /// Writes the options back into the summary of the open file. Only version 5 of the native format allows
    /// it.
    bool UpdateImportOptions(KNyxStreamOptions* options);

protected:
    KNyxImporter(KNyxSdkManager& manager, const char* name);
    ~KNyxImporter() override;
    void Destruct(bool recursive, bool dependents) override;

    virtual void Reset();
    virtual bool FileOpen(KFile* stream);
    virtual void FileClose();
    /// Whether the file's name has the extension of the native format.
    bool IsNativeExtension() const;

private:
    struct KState;
    bool RefuseVersion();
    bool FailAs(const KNyxReader& reader);
    /// Does the work of a call, and fails when memory runs out.
    template <class Work>
    auto Run(Work work);
    bool FillOptionsInfo();
    KNyxStreamOptions* ReadOptions(EStreamOptionsGeneration generation);
    bool Read(KNyxDocument* document, KNyxStreamOptions* options, IPathResolver* resolver);
    void TakeMediaFolder(KNyxDocument& document, IPathResolver* resolver);
    void CompleteDocumentInfo(KNyxDocument& document);

    std::unique_ptr<KState> mState;
};

} // namespace nyxsdk_cm_infra
