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

/// Keeps nothing.
struct KCountingStream : KNyxStream
{
    size_t Write(const void*, size_t size) override
    {
        count += int64_t(size);
        return size;
    }
    int64_t count = 0;
};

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
    mPlaces.clear();
    mEnd = 0;
    mStream.Open();
}

bool TempFilePeripheral::StoreContent(KNyxObject* object)
{
    if (!object || !object->ContentIsLoaded())
        return false;
    const auto old = mPlaces.find(object->GetUniqueID());
    bool keepsPlace = false;
    if (old != mPlaces.end()) {
        KCountingStream counter;
        keepsPlace =
            object->ContentWriteTo(counter) && counter.count + 1 == old->second.end - old->second.begin;
    }
    const int64_t begin = keepsPlace ? old->second.begin : mEnd;
    if (!mStream.Open() || !mStream.Seek(begin))
        return false;
    const bool isWritten = mStream.Write(&kUsed, 1) == 1 && object->ContentWriteTo(mStream);
    const bool isFlushed =
        mStream.Flush(); // also after a failure: what is left over would fail the next seek
    const int64_t end = mStream.GetPosition();
    if (!isWritten || !isFlushed || end > mMaxFileSize)
        return false; // the next content takes this place
    if (keepsPlace)
        return true;

    if (old != mPlaces.end() && mStream.Seek(old->second.begin)) {
        mStream.Write(&kGivenUp, 1);
        mStream.Flush();
    }
    mPlaces[object->GetUniqueID()] = {begin, end};
    mEnd = end;
    return true;
}

bool TempFilePeripheral::RestoreContent(KNyxObject* object)
{
    auto place = object ? mPlaces.find(object->GetUniqueID()) : mPlaces.end();
    unsigned char mark = 0;
    return place != mPlaces.end() && mStream.Seek(place->second.begin) && mStream.Read(&mark, 1) == 1 &&
           mark == kUsed && object->ContentReadFrom(mStream);
}

} // namespace nyxsdk_cm_infra
