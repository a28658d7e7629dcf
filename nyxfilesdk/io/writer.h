#pragma once

#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"

namespace nyxsdk_cm_infra
{

class KNyx;
class KNyxDocument;
class KNyxExporter;
class KNyxIOSettings;
class KNyxNode;
class KNyxObject;
class KNyxScene;
class KNyxSdkManager;
class KNyxStreamOptions;

/// Base of what writes a file format. The exporter makes a writer through the registry of formats for each
/// file, creates the file with it, writes a document and deletes the writer.
class NYXSDK_API KNyxWriter
{
public:
    using EError = KNyxWriterErrors::EError;
    using enum KNyxWriterErrors::EError;

    // A format registers with the same functions as one that is read: see KNyxReader.

    using KCreateFunction = KNyxWriter* (*)(KNyxSdkManager& manager, KNyxExporter& exporter, int subId,
                                            int pluginId);
    enum KInfoRequest : int {
        eInfoExtensions,
        eInfoDescriptions,
        eInfoVersions, // for the entry of that index: the names of its versions, then null; or null for none
        eInfoIsNyx = 0xE3E3,
    };
    using KInfoFunction = void* (*)(KInfoRequest request, int index);
    using KFillSettingsFunction = void (*)(KNyxIOSettings& settings);

    KNyxWriter(KNyxSdkManager& manager, int pluginId);
    KNyxWriter(const KNyxWriter&) = delete;
    KNyxWriter& operator=(const KNyxWriter&) = delete;
    /// Derived classes close their file in their own destructor.
    virtual ~KNyxWriter();

    /// Hosts' writers are written for a name that is not const, but leave it as it is.
    virtual bool FileCreate(char* name) = 0;
    bool FileCreate(const char* name) { return FileCreate(const_cast<char*>(name)); }
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;
    /// New options; the caller destroys them. Null for a format without options.
    virtual KNyxStreamOptions* GetWriteOptions() = 0;
    /// Sends KNyxEventPreExport and KNyxEventPostExport on the document. False when anything is missing in
    /// the file, but for media that could not be embedded: they leave an error only.
    virtual bool Write(KNyxDocument* document, KNyxStreamOptions* options) = 0;
    // Before and after the sections of a scene are written.
    virtual bool PreprocessScene(KNyxScene& scene) = 0;
    virtual bool PostprocessScene(KNyxScene& scene) = 0;

    /// The selected node on the way from the root node down over only children; null for none.
    virtual KNyxNode* FindRootNode(KNyxScene& scene);
    /// Appends a line to the report for each node, from this one down, whose name has a blank; true for none.
    virtual bool CheckSpaceInNodeNameRecursive(KNyxNode* node, KString& report);
    /// Writes the object into the open record of a plug-in's parameters.
    virtual void PluginWriteParameters(KNyxObject& parameters);

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }
    /// Notices for the user.
    KString& GetMessage() { return mMessage; }
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage.Empty(); }

    /// Whether the format came with the library.
    virtual bool IsGenuine() const;
    /// One of the names that the format's entry lists.
    bool SetFileExportVersion(const KString& version);
    void SetRenamingMode(KNyxSceneRenamer::ERenamingMode mode) { mRenamingMode = mode; }
    void SetResamplingRate(double rate) { mResamplingRate = rate; }

protected:
    bool Fail(EError error, const KString& text = "") { return RecordFailure(mError, error, text); }

    // For formats that carry the parameters of plug-ins: the first and the last around the write, the other
    // one where the records belong.
    void PluginsWriteBegin(KNyxScene& scene);
    void PluginsWrite(KNyx& fieldFile);
    void PluginsWriteEnd(KNyxScene& scene);

    KNyxSdkManager& mManager;
    KString mExportVersion;
    double mResamplingRate = 0;
    KNyxSceneRenamer::ERenamingMode mRenamingMode = {};
    KError mError = MakeErrorRecord<KNyxWriterErrors>();
    KString mMessage;
    int mPluginId;
};

} // namespace nyxsdk_cm_infra
