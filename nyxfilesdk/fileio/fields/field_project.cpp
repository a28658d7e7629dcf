#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/base/threads/thread_own.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/file_system.h"

#include <iterator>

namespace nyxsdk_cm_infra
{
namespace
{

KString WithExtension(const char* name)
{
    return TestQZFileExtension(name) ? KString(name) : KString(name) + ".nyx";
}

/// A backup such as "house.nyx~" is a project too, where no other one has the completed name.
KString FindProject(const char* name)
{
    const KString fullName = WithExtension(name);
    return !FileExist(fullName) && FileExist(name) ? KString(name) : fullName;
}

/// The folder of data belongs to the file that was there before.
void RemoveData(const KString& fileName)
{
    if (TestQZFileExtension(fileName))
        KDir().Delete(ChangeFileExtension(fileName, ".nyd"));
}

int GetWritableVersion(int version) { return version == 5800 || version == 7000 ? version : 6100; }

} // namespace

/// Takes the names of the file that is opened or created: its folder is what relative paths start from.
void KNyxImpl::SetNames(const KString& givenName, const KString& fullFileName)
{
    mGivenName = givenName;
    mFullFileName = fullFileName;
    mProjectDirectory = ExtractDirectoryFromFilePath(fullFileName);
    mFileName = ExtractFileName(fullFileName, true);
}

/// Opens for reading and writing, or else for reading.
bool KNyxImpl::OpenStream(const KString& name)
{
    mOpenMode = mStream->Open(name, "r+b") ? eReadWrite : eReadOnly;
    return mOpenMode == eReadWrite || mStream->Open(name, "rb");
}

/// The end of every way to open a file.
bool KNyxImpl::FinishOpen(EHeader header, const KOpening& opening)
{
    mReader = opening.reader;
    mWriter = nullptr;
    if (!IsOpened()) {
        SetError(KNyx::eFileNotOpened, KString("Unable to open file ") + mFullFileName);
        return false;
    }
    if (ReadHeader(header, opening))
        return true;
    mStream->Close();
    return false;
}

// A name may be one that this object gave out: all ways to open and create copy it before the reset.

bool KNyx::ProjectOpen(const char* name, KNyxReader* reader, bool checkCrc, bool openMainSection,
                       KNyxFileHeaderInfo* info)
{
    const KString fullName = FindProject(name);
    ProjectReset();
    mImpl->SetNames(fullName, fullName);
    // Very old projects are folders.
    const KString folder = TestQZFileExtension(fullName) ? GetDataDirectory(false) : KString();
    for (const char* project : {"Project.txt", "Project.bin"}) {
        if (!folder.IsEmpty() && mImpl->OpenStream(folder + project)) {
            mImpl->SetNames(fullName, folder + project);
            mImpl->mFileName = "Project";
            return mImpl->FinishOpen(KNyxImpl::eNeedsHeader, {reader, checkCrc, openMainSection, info});
        }
    }
    mImpl->OpenStream(fullName);
    return mImpl->FinishOpen(KNyxImpl::eNeedsHeader, {reader, checkCrc, openMainSection, info});
}

bool KNyx::ProjectOpen(KFile* file, KNyxReader* reader, bool checkCrc, bool openMainSection,
                       KNyxFileHeaderInfo* info)
{
    constexpr KNyxImpl::EOpenMode kModes[] = {KNyxImpl::eReadOnly, KNyxImpl::eCreated, KNyxImpl::eReadWrite,
                                              KNyxImpl::eCreated}; // by kFileMode
    ProjectReset();
    if (!file || file->GetFileMode() < 0 || file->GetFileMode() >= int(std::size(kModes)))
        return false;
    const KString& name = file->GetFullFileName();
    const KString fullName = name.IsEmpty() ? name : WithExtension(name);
    mImpl->SetNames(fullName, fullName);
    mImpl->mOpenMode = kModes[file->GetFileMode()];
    mImpl->mStream->Open(file);
    return mImpl->FinishOpen(KNyxImpl::eNeedsHeader, {reader, checkCrc, openMainSection, info});
}

bool KNyx::ProjectOpen(void* buffer, unsigned long size, KNyxReader* reader, bool checkCrc,
                       bool openMainSection, KNyxFileHeaderInfo* info)
{
    ProjectReset();
    mImpl->mOpenMode = KNyxImpl::eReadWrite;
    mImpl->mStream->Open(buffer, size, false);
    return mImpl->FinishOpen(KNyxImpl::eNeedsHeader, {reader, checkCrc, openMainSection, info});
}

bool KNyx::ProjectOpenDirect(const char* name, KNyxReader* reader, bool checkCrc, bool openMainSection,
                             KNyxFileHeaderInfo* info)
{
    const KString fullName = name;
    ProjectReset();
    mImpl->SetNames(fullName, fullName);
    mImpl->OpenStream(fullName);
    return mImpl->FinishOpen(KNyxImpl::eMayLackHeader, {reader, checkCrc, openMainSection, info});
}

bool KNyx::ProjectOpenDirectReadOnly(const char* name)
{
    const KString fullName = name;
    ProjectReset();
    mImpl->SetNames(fullName, fullName);
    mImpl->mOpenMode = KNyxImpl::eReadOnly;
    mImpl->mStream->Open(fullName, "rb");
    return mImpl->FinishOpen(KNyxImpl::eMayLackHeader, {});
}

/// The beginning of every way to create a file.
void KNyxImpl::BeginCreate(KNyxWriter* writer, int version, bool isBinary, bool isEncrypted)
{
    mFile.ProjectReset();
    mReader = nullptr;
    mWriter = writer;
    mOpenMode = eCreated;
    mIsBinary = isBinary;
    mIsEncrypted = isBinary && isEncrypted;
    mFileVersion = GetWritableVersion(version);
}

bool KNyxImpl::CreateEmpty(const KString& name, KNyxWriter* writer, int version, bool isBinary,
                           bool isEncrypted, EOldFile oldFile)
{
    const bool keepOld = oldFile == eKeepOldFile;
    BeginCreate(writer, version, isBinary, isEncrypted);
    KLib_GetCurrentLocalTime(mCreationTime);
    const KString fullName = TestFileExtension(name, "tmp") ? name : WithExtension(name);
    SetNames(fullName, fullName);
    mFileName = ExtractFileName(name, true);
    if (keepOld)
        mReplacement = std::make_unique<platform::KReplacementFile>(fullName);
    // The replacement is there, and empty. If it were emptied again, some file systems would make the close
    // wait.
    const bool isOpen = keepOld ? mStream->Open(mReplacement->GetName(), isBinary ? "r+b" : "r+t")
                                : mStream->Open(fullName, isBinary ? "w+b" : "w+t");
    if (!isOpen) {
        SetError(KNyx::eFileNotCreated, KString("Unable to create file ") + fullName);
        return false;
    }
    if (!keepOld)
        RemoveData(fullName);
    return true;
}

bool KNyx::ProjectCreateEmpty(const char* name, KNyxWriter* writer, int version, bool isBinary,
                              bool isEncrypted)
{
    return mImpl->CreateEmpty(name, writer, version, isBinary, isEncrypted, KNyxImpl::eEmptyOldFile);
}

bool KNyx::ProjectCreateBesideOld(const char* name, KNyxWriter* writer, int version, bool isBinary,
                                  bool isEncrypted)
{
    return mImpl->CreateEmpty(name, writer, version, isBinary, isEncrypted, KNyxImpl::eKeepOldFile);
}

bool KNyx::ProjectReplaceOld()
{
    if (!mImpl->mReplacement)
        return false;
    KMemoryReserve::Checkpoint(); // something may be missing in the new file
    if (!mImpl->HasError() && (!mImpl->mStream->Flush() || !mImpl->mReplacement->Finish())) {
        const char* refusal = mImpl->mReplacement->GetRefusal();
        *refusal ? mImpl->SetError(eFileNotCreated, refusal) : mImpl->SetError(eNoSpaceLeft);
    }
    mImpl->mReplacement.reset();
    if (mImpl->HasError())
        return false;
    RemoveData(mImpl->mFullFileName);
    return true;
}

bool KNyx::ProjectCreate(const char* name, KNyxWriter* writer, bool isBinary, bool isEncrypted,
                         KNyxFileHeaderInfo* info)
{
    return ProjectCreateEmpty(name, writer, info ? info->mFileVersion : 0, isBinary, isEncrypted) &&
           ProjectWriteHeader(info);
}

bool KNyx::ProjectCreate(void* buffer, unsigned int size, KNyxWriter* writer, bool isBinary, bool isEncrypted,
                         KNyxFileHeaderInfo* info)
{
    mImpl->BeginCreate(writer, info ? info->mFileVersion : 0, isBinary, isEncrypted);
    if (info)
        info->mFileVersion = mImpl->mFileVersion;
    KLib_GetCurrentLocalTime(mImpl->mCreationTime);
    mImpl->mStream->Open(buffer, size, true);
    return ProjectWriteHeader(info);
}

bool KNyx::ProjectCreateDirect(const char* name, KNyxWriter* writer, bool isBinary, bool isEncrypted,
                               KNyxFileHeaderInfo* info)
{
    const KString fullName = name;
    mImpl->BeginCreate(writer, info ? info->mFileVersion : 0, isBinary, isEncrypted);
    if (info)
        info->mFileVersion = mImpl->mFileVersion;
    mImpl->SetNames(fullName, fullName);
    mImpl->mStream->Open(fullName, isBinary ? "w+b" : "w+t");
    return ProjectWriteHeader(info);
}

char* KNyx::GetTmpProjectName(const char* name)
{
    KString& result = GetThreadOwn<KString, KNyx>();
    result = ChangeFileExtension(WithExtension(name), ".tmp");
    return result.Buffer();
}

bool KNyx::SwapFromTmpProject(const char* name, KString* errorText)
{
    const KString fullName = WithExtension(name);
    const KString temporary = GetTmpProjectName(name);
    auto fail = [&](const KString& text) {
        if (errorText)
            *errorText = text;
        return false;
    };
    const bool isReplacing = FileExist(fullName);
    if ((isReplacing && FileIsReadOnly(fullName)) || !platform::Rename(temporary, fullName, true)) {
        return fail(isReplacing ? KString("Can't overwrite ") + fullName + ". File is read-only."
                                : KString("Failed at renaming the new saved ") + temporary + " file to " +
                                      fullName + "   Current saved file will be named " + temporary);
    }
    const KString data = ChangeFileExtension(fullName, ".nyd");
    if (isReplacing && KDirectoryExist(data) && !KDirectoryRemove(data, true))
        return fail(KString("Failed at remove the older version of the file ") + data +
                    ". File will remain on disk");
    return true;
}

} // namespace nyxsdk_cm_infra
