#include "nyxfilesdk/fileio/fields/field_file.h"

#include "nyxfilesdk/fileio/fields/field_file_state.h"

namespace nyxsdk_cm_infra
{
namespace
{

// clang-format off
constexpr const char* kErrorTexts[] = { // by KNyx::EError
    "File is corrupted",
    "File version is not supported yet",
    "File version is not supported anymore",
    "File not opened",
    "File not created",
    "Directory not created",
    "CRC check failed",
    "Section does not exist",
    "Operation canceled",
    "Count error",
    "Invalid data",
    "No space left on device",
    "Read error",
};
// clang-format on

} // namespace

KNyxImpl::KNyxImpl(KNyx& file) : mFile(file), mError(kErrorTexts, int(std::size(kErrorTexts))) {}
KNyxImpl::~KNyxImpl() = default;

long KNyxImpl::GetStreamEnd()
{
    const long position = mStream->GetPosition();
    mStream->Seek(eSeekEnd, 0);
    const long end = mStream->GetPosition();
    mStream->SetPosition(position);
    return end;
}

KNyx::KNyx() : mImpl(std::make_unique<KNyxImpl>(*this)) {}
KNyx::~KNyx()
{
    try {
        ProjectClose();
    } catch (const std::bad_alloc&) { // the write has failed for the same reason
    }
}
KNyx* KNyx::KNyxObjectCreate() { return new KNyx; }

void KNyx::ProjectReset()
{
    ProjectClose();
    mImpl->mError.ClearLastError();
    mImpl->mStream = std::make_unique<KChainedFile>();
}

bool KNyx::ProjectClose(void** buffer, unsigned long* size)
{
    if (mImpl->IsOpened()) {
        ProjectCloseSection();
        if (!mImpl->mStream->Flush())
            mImpl->SetError(eNoSpaceLeft);
        if (buffer && size)
            *buffer = GetMemoryFileInfo(*size);
        mImpl->mStream->Close();
    }
    ProjectClear();
    return true;
}

void KNyx::ProjectClear()
{
    mImpl->ClearSection();
    static_cast<KFieldFileContent&>(*mImpl) = {};
}

void* KNyx::GetMemoryFileInfo(unsigned long& size) const
{
    size = 0;
    return mImpl->mStream ? mImpl->mStream->GetMemoryFileInfo(size) : nullptr;
}

KError& KNyx::GetError() { return mImpl->mError; }
KNyx::EError KNyx::GetLastErrorID() const { return EError(mImpl->mError.GetLastErrorID()); }
const char* KNyx::GetLastErrorString() const { return mImpl->mError.GetLastErrorString(); }

bool KNyx::IsBinary() const { return mImpl->mIsBinary; }
bool KNyx::IsEncrypted() const { return mImpl->mIsEncrypted; }
int KNyx::GetFileVersionNumber() const { return mImpl->mFileVersion; }
bool KNyx::IsPasswordProtected() const { return mImpl->mIsPasswordProtected; }
const char* KNyx::GetFilename() const { return mImpl->mFileName; }
bool KNyx::GetHaveLoadedEmbededFile() const { return mImpl->mHasLoadedEmbeddedFile; }

bool KNyx::IsEmbedded() const { return mImpl->mIsEmbedded; }
void KNyx::SetEmbedded(bool isEmbedded) { mImpl->mIsEmbedded = isEmbedded; }
bool KNyx::IsBeforeVersion6() const { return mImpl->mIsBeforeVersion6; }
void KNyx::SetIsBeforeVersion6(bool isBefore) { mImpl->mIsBeforeVersion6 = isBefore; }
bool KNyx::Nyx7Support() const { return mImpl->mNyx7Support; }
void KNyx::Nyx7Support(bool isSupported) { mImpl->mNyx7Support = isSupported; }
bool KNyx::CompressArrays() const { return mImpl->mNyx7Support && mImpl->mCompressArrays; }
void KNyx::CompressArrays(bool compress) { mImpl->mCompressArrays = compress; }
int KNyx::CompressMinimumSize() const { return mImpl->mCompressMinimumSize; }
void KNyx::CompressMinimumSize(int size) { mImpl->mCompressMinimumSize = size; }
int KNyx::CompressLevel() const { return mImpl->mCompressLevel; }
void KNyx::CompressLevel(int level) { mImpl->mCompressLevel = level; }
void KNyx::ProjectSetXRefManager(const KNyxXRefManager* manager) { mImpl->mXRefManager = manager; }
const KNyxXRefManager* KNyx::ProjectGetXRefManager() const { return mImpl->mXRefManager; }

} // namespace nyxsdk_cm_infra
