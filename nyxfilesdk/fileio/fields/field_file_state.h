#pragma once

#include "nyxfilesdk/base/time/local_time.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/fields/field_list.h"
#include "nyxfilesdk/fileio/fields/field_writer.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/streams/chained_file.h"
#include "nyxfilesdk/platform/file_system.h"

#include <exception>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{

/// What belongs to one file. ProjectClear forgets all of it.
struct KFieldFileContent
{
    // The stream, null while no file is open. The top layer owns those below.
    std::unique_ptr<KChainedFile> mStream;
    KChainedFile* mStreamBelowCipher = nullptr; // of an enciphered file

    /// While the file is written beside the one that it is to replace.
    std::unique_ptr<platform::KReplacementFile> mReplacement;

    // What the file is.
    enum EOpenMode { eReadOnly, eCreated, eReadWrite };
    EOpenMode mOpenMode = eReadOnly;
    int mFileVersion = 6100;
    bool mIsBinary = false;
    bool mIsSwapped = false; // its byte order is not the machine's
    bool mIsEncrypted = false;
    bool mIsEmbedded = false;

    // Names and folders.
    KString mProjectDirectory; // what relative paths start from
    KString mGivenName;        // as given to open or create, with its extension
    KString mFileName;         // without the folder
    KString mFullFileName;     // the file really opened
    KString mMediaDirectory;   // empty until it is made or found
    KString mPrivateDirectory; // for media that have no other place; empty until it is made
    KString mPathResult;       // the text that the path functions return

    // Sections: where the records of each begin, and its version. The main section is the first.
    struct KSection
    {
        long mStart;
        int mVersion;
    };
    std::vector<KSection> mSections;
    int mCurrentSection = -1;
    bool mIsWritingSection = false;

    // The records that are read. Those of the main section stay parsed while another section is open.
    std::unique_ptr<KNyxFieldList> mMainList;
    std::unique_ptr<KNyxFieldList> mExtensionList;
    KNyxFieldList* mBlock = nullptr; // the open one, in one of the two

    // The password of the open section, scrambled.
    bool mIsPasswordProtected = false;
    std::string mPassword;

    // Embedded files written or extracted so far: the stored path and the one in use, which is empty when
    // there was no room for the file.
    std::map<std::string, std::string> mEmbeddedFiles;
    // The paths in use, and how many more files of the same name there are.
    std::map<std::string, int> mEmbeddedPaths;
    std::set<std::string> mOlderPaths; // of files that held the same before, so that others may name them
    bool mIsOfScene = false;           // whose media others may name
    bool mHasLoadedEmbeddedFile = false;
};

/// All that a field file keeps. KNyx is the interface alone; its functions stand in one source file a
/// subject:
///   field_file.cpp          the object, its settings, closing and clearing
///   field_project.cpp       opening, creating and replacing
///   field_folders.cpp       the file's folders, and paths as seen from it
///   field_header.cpp        the file header and the extended header
///   field_section.cpp       sections, their headers and footers
///   field_provenance.cpp    password, key, source check and CRC
///   field_writer.cpp        the writer of records and KNyx's writing functions
///   field_array_writer.cpp  arrays on their way into the file
///   field_reader.cpp        KNyx's reading functions, over the lists of field_list.h
///   field_array_reader.cpp  arrays on their way out of it
///   embedded_file.cpp       embedded files on their way out
/// Steps that several of them take are functions of this structure.
struct KNyxImpl : KFieldFileContent
{
    explicit KNyxImpl(KNyx& file);
    ~KNyxImpl();
    /// The state of an object, for tests and for classes that work beside it.
    static KNyxImpl& Of(KNyx& file) { return *file.mImpl; }

    bool IsOpened() const { return mStream && mStream->IsOpened(); }
    /// 0 when no section is open.
    int GetSectionVersion() const
    {
        return mCurrentSection < 0 ? 0 : mSections[size_t(mCurrentSection)].mVersion;
    }
    /// Leaves the stream where it stands.
    long GetStreamEnd();
    /// Calls the function with the open block. Memory that runs out counts as damage, since only a corrupt
    /// file asks for too much, and so do bytes that the stream no longer gives.
    template <class Result, class Call>
    Result ReadFromBlock(Result none, Call call)
    try {
        return mBlock ? call(*mBlock) : none;
    } catch (const std::exception&) {
        SetError(KNyx::eFileCorrupted);
        return none;
    }

    // field_reader.cpp
    /// As FieldReadBlockBegin. Records that are passed are not in the list; null for none.
    bool BeginBlock(KPassedRecords* passed);

    // field_project.cpp
    void SetNames(const KString& givenName, const KString& fullFileName);
    bool OpenStream(const KString& name);
    /// A file without a header is taken for text of version 1000, unless it needs one.
    enum EHeader { eMayLackHeader, eNeedsHeader };
    struct KOpening
    {
        KNyxReader* reader = nullptr;
        bool checkCrc = false;
        bool openMainSection = true;
        KNyxFileHeaderInfo* info = nullptr;
    };
    bool FinishOpen(EHeader header, const KOpening& opening);
    void BeginCreate(KNyxWriter* writer, int version, bool isBinary, bool isEncrypted);
    enum EOldFile { eEmptyOldFile, eKeepOldFile };
    bool CreateEmpty(const KString& name, KNyxWriter* writer, int version, bool isBinary, bool isEncrypted,
                     EOldFile oldFile);

    // field_folders.cpp
    KString GetDirectory(bool create, const char* extension);
    KString MakeMediaDirectory(const char* projectFolder) const;
    /// A folder of this file alone below the temporary one, made at the first call. Empty when that fails.
    const KString& GetPrivateDirectory();
    /// Where embedded files go: the media folder or, if that is a link, can't be written or is the temporary
    /// one, which everybody shares, the private one.
    KString GetExtractionDirectory(const KString& mediaDirectory);
    /// Readers of scenes keep an older file of that name, unless such files are found by their names.
    KMediaFile::EOldFile GetOldFile(const KString& name) const;

    // embedded_file.cpp
    KString GetUnusedEmbeddedName(const KString& folder, const KString& name);
    KString ExtractEmbeddedFile(const KString& folder, const KString& name, std::string_view content,
                                bool& isCreated);

    // field_header.cpp
    /// Reads all up to the main section, and opens that if asked to.
    bool ReadHeader(EHeader header, const KOpening& opening);
    bool ReadBinaryHeader();
    bool ReadTextHeader();
    /// The position is that of the header's first record, then the one behind it.
    bool ReadExtendedHeader(long& position, KNyxFileHeaderInfo* info);

    // field_provenance.cpp
    /// Writes or reads the key and enciphers all that follows.
    bool BeginEncipheredPart(bool isWriting);

    // field_section.cpp
    /// Finds the sections; the main one begins where the stream stands.
    void FindSections();
    /// Behind the last trailer, or that of the stream when there is none.
    long GetSectionsEnd();
    /// Reads the records of the current section, up to where the next one may begin. False when they are
    /// damaged or come from elsewhere.
    bool ReadSection(KNyxFieldList& list, long sectionEnd);
    /// Begins a section for writing where the stream stands.
    bool BeginSection();
    void WriteSectionHeader();
    void WriteFooter();
    void AddSectionHeader();
    /// Forgets the open section.
    void ClearSection();

    KNyx& mFile;

    // The error, over the field file's own table of texts.
    KError mError;
    bool HasError() const { return mError.GetLastErrorID() >= 0; }
    void SetError(KNyx::EError id) { mError.SetLastErrorID(id); }
    void SetError(KNyx::EError id, const char* text) { mError.SetLastError(id, text); }

    // Readers count these bytes in 32 bits. Tests set the limits lower.
    static inline uint64_t sMostBytes = UINT32_MAX;
    static inline uint64_t sMostBytesOfArray = INT_MAX;
    uint64_t mMostBytes = sMostBytes;
    uint64_t mMostBytesOfArray = sMostBytesOfArray; // or of a medium

    // Settings and others that stay from one file to the next.
    bool mNyx7Support = false;
    bool mCompressArrays = false;
    int mCompressMinimumSize = 1024;
    int mCompressLevel = 3;
    bool mIsBeforeVersion6 = false;
    KNyxReader* mReader = nullptr; // the one that opened the file, or null
    KNyxWriter* mWriter = nullptr; // the one that created it, or null
    const KNyxXRefManager* mXRefManager = nullptr;
    kLocalTime mCreationTime;

    KFieldWriter mRecords{*this};
};

} // namespace nyxsdk_cm_infra
