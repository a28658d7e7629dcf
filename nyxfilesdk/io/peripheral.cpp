#include "nyxfilesdk/io/peripheral.h"

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/platform/file_system.h"

namespace nyxsdk_cm_infra
{

namespace
{

// Each content in the file begins with one of these.
constexpr unsigned char kUsed = 0xFF;
constexpr unsigned char kGivenUp = 0xFE;

TempFilePeripheral gTempFilePeripheral;
NullPeripheral gNullPeripheral;

} // namespace

KNyxPeripheral* const TMPFILE_PERIPHERAL = &gTempFilePeripheral;
KNyxPeripheral* const NULL_PERIPHERAL = &gNullPeripheral;

int KNyxTempFileStream::GetState() { return mFile ? eOpen : mIsDiscarded ? eDiscarded : eNew; }

bool KNyxTempFileStream::Open()
{
    if (!mFile) {
        mFileName = platform::MakeTemporaryFile(platform::GetTemporaryFolder(), "tolp");
        if (!mFileName.IsEmpty())
            mFile = platform::OpenStream(mFileName, "wb+");
    }
    return mFile;
}

bool KNyxTempFileStream::Close()
{
    if (mFile)
        std::fclose(mFile);
    mFile = nullptr;
    return true;
}

bool KNyxTempFileStream::Discard()
{
    Close();
    if (!mFileName.IsEmpty())
        platform::RemoveFile(mFileName);
    mFileName.Empty();
    return mIsDiscarded = true;
}

size_t KNyxTempFileStream::Write(const void* data, size_t size)
{
    return mFile ? std::fwrite(data, 1, size, mFile) : 0;
}

size_t KNyxTempFileStream::Read(void* data, size_t size) const
{
    return mFile ? std::fread(data, 1, size, mFile) : 0;
}

bool KNyxTempFileStream::Seek(int64_t position) { return mFile && fseeko(mFile, position, SEEK_SET) == 0; }
bool KNyxTempFileStream::Flush() { return mFile && std::fflush(mFile) == 0; }
int64_t KNyxTempFileStream::GetPosition() const { return mFile ? ftello(mFile) : -1; }

TempFilePeripheral::~TempFilePeripheral() { mStream.Discard(); }

void TempFilePeripheral::Reset()
{
    mStream.Discard();
    mPositions.clear();
    mEnd = 0;
    mStream.Open();
}

bool TempFilePeripheral::StoreContent(KNyxObject* object)
{
    if (!object || !object->ContentIsLoaded() || !mStream.Open() || !mStream.Seek(mEnd))
        return false;
    const bool isWritten = mStream.Write(&kUsed, 1) == 1 && object->ContentWriteTo(mStream);
    const bool isFlushed =
        mStream.Flush(); // also after a failure: what is left over would fail the next seek
    const int64_t end = mStream.GetPosition();
    if (!isWritten || !isFlushed || end > mMaxFileSize)
        return false; // the next content takes this place

    auto [place, isNew] = mPositions.try_emplace(object->GetUniqueID(), mEnd);
    if (!isNew && mStream.Seek(place->second)) {
        mStream.Write(&kGivenUp, 1);
        mStream.Flush();
    }
    place->second = mEnd;
    mEnd = end;
    return true;
}

bool TempFilePeripheral::RestoreContent(KNyxObject* object)
{
    auto place = object ? mPositions.find(object->GetUniqueID()) : mPositions.end();
    unsigned char mark = 0;
    return place != mPositions.end() && mStream.Seek(place->second) && mStream.Read(&mark, 1) == 1 &&
           mark == kUsed && object->ContentReadFrom(mStream);
}

} // namespace nyxsdk_cm_infra
