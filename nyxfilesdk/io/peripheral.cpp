/*
 * Moves the content of objects out to one temporary file and back, with places looked up by unique
 * id. Storing runs the object's writer twice, first into a stream that only counts, so that a
 * place of sufficient size is known before a byte reaches the file. Restoring seeks to that place
 * and reads. The process id noted when the file is opened decides who may write to it and who may
 * delete it.
 */
#include "nyxfilesdk/io/peripheral.h"

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/platform/process.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Keeps nothing.
struct KCountingStream : KNyxStream
{
    int GetState() override { return KNyxTempFileStream::eOpen; }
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

// The open file is asked about first, because mIsDiscarded stays set when a discarded stream is
// opened again.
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
    // Close keeps the name, so a stream that was closed earlier still loses its file here.
    if (!mFileName.IsEmpty())
        platform::RemoveFile(mFileName);
    mFileName.Empty();
    mIsDiscarded = true;
    return true;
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

void TempFilePeripheral::Reset()
{
    LeaveFile();
    mPlaces.clear();
    mEnd = 0;
    OpenOwnFile();
}

bool TempFilePeripheral::OpenOwnFile()
{
    // The owner changes only while no file is open. A forked process inherits the open stream with
    // its parent's id, so the comparison below fails there until Reset has closed that stream.
    if (mStream.GetState() != KNyxTempFileStream::eOpen)
        mProcess = platform::GetProcessId();
    return mProcess == platform::GetProcessId() && mStream.Open();
}

void TempFilePeripheral::LeaveFile()
{
    // A forked process only closes its handle, since removing the file would take it from the
    // parent.
    mProcess == platform::GetProcessId() ? mStream.Discard() : mStream.Close();
}

bool TempFilePeripheral::StoreContent(KNyxObject* object)
{
    if (!object || !object->ContentIsLoaded())
        return false;
    KPlace& place = mPlaces[object->GetUniqueID()];
    // The flag is cleared on failure even if older bytes are intact, as they no longer match the
    // object.
    place.mIsStored = OpenOwnFile() && Write(*object, place);
    return place.mIsStored;
}

bool TempFilePeripheral::Write(KNyxObject& object, KPlace& place)
{
    KCountingStream counter;
    if (!object.ContentWriteTo(counter))
        return false;
    // With 100 bytes stored at 0 and mEnd at 100, content of 150 bytes moves to 100 and mEnd
    // becomes 250; the old place is not used again before Reset. Content of 60 bytes stays at 0,
    // and mSize stays 100.
    if (counter.count > place.mSize) {
        // Subtracting keeps the test from overflowing, which mEnd plus a huge count could do.
        if (counter.count > mMaxFileSize - mEnd)
            return false;
        place = {mEnd, counter.count};
        mEnd += counter.count;
    }
    const bool isWritten = mStream.Seek(place.mBegin) && object.ContentWriteTo(mStream);
    return mStream.Flush() && isWritten; // also after a failure: what is left over would fail the next seek
}

bool TempFilePeripheral::RestoreContent(KNyxObject* object)
{
    const auto place = object ? mPlaces.find(object->GetUniqueID()) : mPlaces.end();
    if (place == mPlaces.end() || !place->second.mIsStored)
        return false;
    const bool isRead = mStream.Seek(place->second.mBegin) && object->ContentReadFrom(mStream);
    mStream.Flush(); // forked processes share the place where a file is read, but not what was read ahead
    return isRead;
}

} // namespace nyxsdk_cm_infra
