#include "nyxfilesdk/io/peripheral.h"

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/platform/process.h"

#include <algorithm>
#include <iterator>

namespace nyxsdk_cm_infra
{

namespace
{

// Each content in the file begins with this.
constexpr unsigned char kUsed = 0xFF;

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

TempFilePeripheral::~TempFilePeripheral()
{
    if (mProcess == platform::GetProcessId())
        mStream->Discard();
}

void TempFilePeripheral::Reset()
{
    BeginOwnFile();
    mStream->Discard();
    mPlaces.clear();
    mFree = {{0, mMaxFileSize}};
    mStream->Open();
}

void TempFilePeripheral::BeginOwnFile()
{
    if (const int process = platform::GetProcessId(); mProcess != process) {
        mStream = std::make_shared<KNyxTempFileStream>();
        mProcess = process;
        mFree = {{0, mMaxFileSize}};
    }
}

bool TempFilePeripheral::StoreContent(KNyxObject* object)
{
    KCountingStream counter;
    if (!object || !object->ContentIsLoaded() || !object->ContentWriteTo(counter))
        return false;
    BeginOwnFile();
    const int64_t size = counter.count + 1;
    const auto findFree = [&] {
        return std::ranges::find_if(mFree,
                                    [&](const auto& place) { return place.second - place.first >= size; });
    };
    auto free = findFree();
    if (free == mFree.end()) {
        ReleaseEndedObjects();
        free = findFree();
    }
    const uint64_t id = object->GetUniqueID();
    const auto old = mPlaces.find(id);
    if (free == mFree.end() && old != mPlaces.end() && old->second.mEnd - old->second.mBegin >= size) {
        Release(old);
        free = findFree();
    }
    if (free == mFree.end())
        return false;

    const auto [begin, end] = *free;
    if (!mStream->Open() || !mStream->Seek(begin))
        return false;
    const bool isWritten = mStream->Write(&kUsed, 1) == 1 && object->ContentWriteTo(*mStream);
    // Also after a failure: what is left over would fail the next seek.
    if (!mStream->Flush() || !isWritten)
        return false;
    mFree.erase(free);
    if (begin + size < end)
        mFree.emplace(begin + size, end);
    if (const auto former = mPlaces.find(id); former != mPlaces.end())
        Release(former);
    mPlaces[id] = {begin, begin + size, object, mStream};
    return true;
}

void TempFilePeripheral::ReleaseEndedObjects()
{
    for (auto place = mPlaces.begin(); place != mPlaces.end();) {
        const auto next = std::next(place);
        if (!place->second.mObject)
            Release(place);
        place = next;
    }
}

void TempFilePeripheral::Release(KPlaces::iterator place)
{
    const int64_t begin = place->second.mBegin;
    int64_t end = place->second.mEnd;
    const bool isOwn = place->second.mStream == mStream;
    mPlaces.erase(place);
    if (!isOwn)
        return;
    if (const auto next = mFree.find(end); next != mFree.end()) {
        end = next->second;
        mFree.erase(next);
    }
    const auto previous = mFree.lower_bound(begin);
    if (previous != mFree.begin() && std::prev(previous)->second == begin)
        std::prev(previous)->second = end;
    else
        mFree.emplace(begin, end);
}

bool TempFilePeripheral::RestoreContent(KNyxObject* object)
{
    auto place = object ? mPlaces.find(object->GetUniqueID()) : mPlaces.end();
    if (place == mPlaces.end())
        return false;
    const std::shared_ptr<KNyxTempFileStream> stream = place->second.mStream;
    unsigned char mark = 0;
    const bool isRead = stream->Seek(place->second.mBegin) && stream->Read(&mark, 1) == 1 && mark == kUsed &&
                        object->ContentReadFrom(*stream);
    stream->Flush(); // forked processes share the place where a file is read, but not what was read ahead
    return isRead;
}

} // namespace nyxsdk_cm_infra
