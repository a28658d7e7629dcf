#pragma once

#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/io/error_table.h"

namespace nyxsdk_cm_infra
{

class KFile;
class KNyxAxisSystem;
class KNyxDocument;
class KNyxIOSettings;
class KNyxImporter;
class KNyxNode;
class KNyxObject;
class KNyxScene;
class KNyxSdkManager;
class KNyxStatistics;
class KNyxStreamOptions;
class KNyxSystemUnit;

/// Base of what reads a file format. The importer makes a reader through the registry of formats, opens a
/// file with it, asks for what the file says about itself, reads it into a document and deletes the reader.
class NYXSDK_API KNyxReader
{
public:
    using EError = KNyxReaderErrors::EError;
    using enum KNyxReaderErrors::EError;

    /// What opening a file finds out beside the version. Both take time.
    enum EFileOpenSpecialFlags : int {
        eParseForGlobalSettings = 1, // for GetAxisInfo
        eParseForStatistics = 2,     // for GetStatistics
    };

    // A format registers with two functions and, if it has options, a third.

    /// Makes the reader for one of the format's entries, which subId counts from 0. The plug-in id is the
    /// entry's number in the registry.
    using KCreateFunction = KNyxReader* (*)(KNyxSdkManager& manager, KNyxImporter& importer, int subId,
                                            int pluginId);
    enum KInfoRequest : int {
        eInfoExtensions,     // one text for each entry, then null: const char* const*
        eInfoDescriptions,   // the same
        eInfoIsNyx = 0xE3E3, // for the entry of that index: const char*, not 0 for the native format
    };
    /// Answers null to what it does not know. The texts are not copied.
    using KInfoFunction = void* (*)(KInfoRequest request, int index);
    /// Adds the format's options.
    using KFillSettingsFunction = void (*)(KNyxIOSettings& settings);

    KNyxReader(KNyxSdkManager& manager, int pluginId);
    KNyxReader(const KNyxReader&) = delete;
    KNyxReader& operator=(const KNyxReader&) = delete;
    /// Derived classes close their file in their own destructor.
    virtual ~KNyxReader();

    /// 0, 0, 0 for formats without versions.
    virtual void GetVersion(int& major, int& minor, int& revision);
    // Hosts' readers are written for names that are not const, but leave them as they are.
    virtual bool FileOpen(char* name, EFileOpenSpecialFlags flags);
    /// The stream stays the caller's. Readers that need a name read a copy, which ends with the reader.
    virtual bool FileOpen(KFile* stream);
    virtual bool FileOpen(char* name) = 0;
    bool FileOpen(const char* name) { return FileOpen(const_cast<char*>(name)); }
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;

    /// New options with what the file says about its content; the caller destroys them. Null for a format
    /// without options.
    virtual KNyxStreamOptions* GetReadOptions(bool parseFile) = 0;
    /// Sends KNyxEventPreImport and KNyxEventPostImport on the document.
    virtual bool Read(KNyxDocument* document, KNyxStreamOptions* options) = 0;

    /// Fills the object from the open record of a plug-in's parameters.
    virtual void PluginReadParameters(KNyxObject& parameters);
    // False when the file was opened without the flag.
    virtual bool GetAxisInfo(KNyxAxisSystem* axisSystem, KNyxSystemUnit* systemUnit);
    virtual bool GetStatistics(KNyxStatistics* statistics);
    /// Appends a line to the report for each name that several nodes below the root have; true for none.
    virtual bool CheckDuplicateNodeNames(KNyxNode* root, KString& report);

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }
    /// Notices for the user.
    KString& GetMessage() { return mMessage; }
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage.Empty(); }

    /// Whether the format came with the library.
    bool IsGenuine() const;
    /// False, with the arguments unchanged, when the file has none.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                    double& height) const;

protected:
    bool Fail(EError error, const KString& text = "") { return RecordFailure(mError, error, text); }
    /// Only the first call counts.
    void SetDefaultRenderResolution(const char* cameraName, const char* resolutionMode, double width,
                                    double height);

    // For formats that carry the parameters of plug-ins: the first and the last around the read, the other
    // one for each record of parameters, while it is open.
    void PluginsReadBegin(KNyxScene& scene);
    void PluginsRead(const char* name, const char* version);
    void PluginsReadEnd(KNyxScene& scene);

    KNyxSdkManager& mManager;
    KError mError = MakeErrorRecord<KNyxReaderErrors>();
    KString mMessage;
    int mPluginId;

private:
    void RemoveStagedFile();

    KDefaultRenderResolution mDefaultRenderResolution;
    KString mStagedFile; // the copy of a stream
};

} // namespace nyxsdk_cm_infra
