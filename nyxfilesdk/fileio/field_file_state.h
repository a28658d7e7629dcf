#pragma once

#include "nyxfilesdk/base/local_time.h"
#include "nyxfilesdk/fileio/chained_file.h"
#include "nyxfilesdk/fileio/field_file.h"
#include "nyxfilesdk/fileio/field_writer.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{

/// What belongs to one file. ProjectClear forgets all of it.
struct KFieldFileContent
{
    // The stream, null while no file is open. The top layer owns those below.
    std::unique_ptr<KChainedFile> mStream;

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

    // The password of the open section, scrambled.
    bool mIsPasswordProtected = false;
    KString mPassword;

    // Embedded files written or extracted so far: the stored path and the one in use.
    std::map<std::string, std::string> mEmbeddedFiles;
    bool mHasLoadedEmbeddedFile = false;
};

/// All that a field file keeps. KNyx is the interface alone; its functions stand in one source file a
/// subject:
///   field_file.cpp        the object, its settings, closing and clearing
///   field_project.cpp     opening and creating; folders and paths
///   field_header.cpp      the file header and the extended header
///   field_section.cpp     sections, their headers and footers
///   field_provenance.cpp  password, key, source check and CRC
///   field_writer.cpp      the writer of records and KNyx's writing functions
///   field_reader.cpp      KNyx's reading functions, over the lists of field_list.h
///   embedded_file.cpp     embedded files on their way out
/// Steps that several of them take are functions of this structure.
struct KNyxImpl : KFieldFileContent
{
    KNyxImpl();
    ~KNyxImpl();
    /// The state of an object, for tests and for classes that work beside it.
    static KNyxImpl& Of(KNyx& file) { return *file.mImpl; }

    bool IsOpened() const { return mStream && mStream->IsOpened(); }
    /// 0 when no section is open.
    int GetSectionVersion() const
    {
        return mCurrentSection < 0 ? 0 : mSections[size_t(mCurrentSection)].mVersion;
    }
    /// Forgets the open section. (field_section.cpp)
    void ClearSection();

    // The error, over the field file's own table of texts.
    KError mError;
    bool HasError() const { return mError.GetLastErrorID() >= 0; }
    void SetError(KNyx::EError id) { mError.SetLastErrorID(id); }
    void SetError(KNyx::EError id, const char* text) { mError.SetLastError(id, text); }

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
