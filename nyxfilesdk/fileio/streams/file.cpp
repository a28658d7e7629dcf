/*
 * Serves byte reads and writes on a disk file through a window of memory, so that changes may
 * reach the disk only at a flush. KFile keeps its position and its flags for rights, end and
 * failure in KDisk, whose Load and Store move the window's bytes from and to the file. A KDisk
 * exists only between a successful Open and Close, so the methods that need one test for it. Lines
 * and numbers are built on Read, printed text on Write. ReadLine holds the rule for line ends that
 * KFile and C streams share.
 */
#include "nyxfilesdk/fileio/streams/file.h"

#include "nyxfilesdk/base/byte_order.h"
#include "nyxfilesdk/fileio/streams/printed_text.h"
#include "nyxfilesdk/fileio/streams/window.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

/// Reads a line through two callables: one gives the next byte, -1 at the end, the other takes one back.
template <class Next, class PutBack>
char* ReadLine(char* buffer, int size, Next next, PutBack putBack)
{
    if (!buffer || size < 1)
        return nullptr;
    int length = 0;
    while (length < size - 1) {
        int byte = next();
        if (byte < 0) {
            // Bytes read before the end still make a last line; null is for an end met at once.
            if (length == 0)
                return nullptr;
            break;
        }
        buffer[length++] = char(byte);
        if (byte == '\n')
            break;
        // A carriage return ends the line too, and only the byte after it tells whether a line
        // feed belongs to it. With size 4, "ab\r\n" fills the buffer with "ab\r", so the line feed
        // goes back and the next call returns it alone.
        if (byte == '\r') {
            int follower = next();
            if (follower == '\n' && length < size - 1)
                buffer[length++] = '\n';
            else if (follower >= 0)
                putBack(follower);
            break;
        }
    }
    buffer[length] = 0;
    return buffer;
}

} // namespace

struct KFile::KDisk : KStreamWindow
{
    size_t Load(void* buffer, size_t count, int64_t position) override
    {
        int64_t loaded = mFile.Read(buffer, count, position);
        // A negative count means failure. The window gets 0 bytes then, and the flag keeps the
        // reason for GetError.
        mHasFailed |= loaded < 0;
        return size_t(std::max<int64_t>(loaded, 0));
    }

    size_t Store(const void* buffer, size_t count, int64_t position) override
    {
        size_t stored = size_t(mFile.Write(buffer, count, position));
        mHasFailed |= stored < count;
        return stored;
    }

    // Changes in memory may reach past the end on disk: with 100 bytes there and a change up to
    // 120, the size is 120.
    int64_t GetSize() const { return std::max(mFile.GetSize(), GetChangedEnd()); }

    platform::KDiskFile mFile;
    int64_t mPosition = 0;
    bool mCanRead = false;
    bool mCanWrite = false;
    bool mIsAppending = false;
    bool mIsAtEnd = false; // a read has met the end
    bool mHasFailed = false;
};

KFile::KFile() = default;
// A virtual call here could not reach an override any more, so the class is named. KDisk is
// complete at this point, which the unique_ptr needs to delete it.
KFile::~KFile() { KFile::Close(); }

bool KFile::Open(const char* name, const char* mode)
{
    Close();
    mFullFileName = name;
    std::string_view letters = KString::ViewOf(mode);
    // Only the first letter and a "+" count; "b" and "t" change nothing. An empty mode gives 0 and
    // is refused below.
    char first = letters.empty() ? 0 : letters[0];
    bool isUpdating = letters.find('+') != std::string_view::npos;
    platform::KDiskFile::EOpenMode openMode;
    if (first == 'r')
        openMode = isUpdating ? platform::KDiskFile::eUpdate : platform::KDiskFile::eRead;
    else if (first == 'w')
        openMode = isUpdating ? platform::KDiskFile::eCreateRead : platform::KDiskFile::eCreate;
    else if (first == 'a')
        openMode = isUpdating ? platform::KDiskFile::eAppendRead : platform::KDiskFile::eAppend;
    else
        return false;
    mMode = isUpdating ? eFileReadWrite : first == 'r' ? eFileRead : first == 'w' ? eFileWrite : eFileAppend;

    // The new KDisk becomes a member only after its file has opened, so a failed Open leaves the
    // object closed. Name and mode are those of the attempt all the same.
    auto disk = std::make_unique<KDisk>();
    if (!disk->mFile.Open(name, openMode))
        return false;
    disk->mCanRead = isUpdating || first == 'r';
    disk->mCanWrite = isUpdating || first != 'r';
    disk->mIsAppending = first == 'a';
    mDisk = std::move(disk);
    return true;
}

bool KFile::Open(const char* name, kFileMode mode, bool isText)
{
    static const char* const kModes[][2] = {{"rb", "rt"}, {"wb", "wt"}, {"w+b", "w+t"}, {"ab", "at"}};
    // The values of kFileMode index the rows and isText the column, so the range is tested before
    // the table is read. A mode out of range never reaches the other Open, and a file open before
    // stays open.
    bool isOpen = mode >= eFileRead && mode <= eFileAppend && Open(name, kModes[mode][isText]);
    mMode = mode;
    return isOpen;
}

bool KFile::IsOpened() { return mDisk != nullptr; }

void KFile::Close()
{
    if (mDisk)
        mDisk->Flush();
    mDisk = nullptr;
}

bool KFile::Flush() { return !mDisk || mDisk->Flush(); }

size_t KFile::Read(void* buffer, size_t count)
{
    if (!mDisk || !buffer)
        return 0;
    if (!mDisk->mCanRead) {
        mDisk->mHasFailed = true;
        return 0;
    }
    size_t done = mDisk->Read(buffer, count, mDisk->mPosition);
    mDisk->mPosition += int64_t(done);
    // Only a read that comes up short sets the end: reading exactly the last 10 bytes does not,
    // the next read does.
    mDisk->mIsAtEnd |= done < count;
    return done;
}

size_t KFile::Write(const void* buffer, size_t count)
{
    if (!mDisk || !buffer)
        return 0;
    if (!mDisk->mCanWrite) {
        mDisk->mHasFailed = true;
        return 0;
    }
    // Reads and seeks may have moved the position, so each write that appends goes back to the
    // end, counting bytes still in memory.
    if (mDisk->mIsAppending)
        mDisk->mPosition = mDisk->GetSize();
    size_t done = mDisk->Write(buffer, count, mDisk->mPosition);
    mDisk->mPosition += int64_t(done);
    mDisk->mHasFailed |= done < count;
    return done;
}

char* KFile::ReadString(char* buffer, int size)
{
    // An unsigned byte keeps 0xFF apart from the -1 for the end. Putting back needs only a step of
    // the position, since the byte stays in the file.
    return ReadLine(
        buffer, size,
        [this] {
            unsigned char byte;
            return KFile::Read(&byte, 1) ? int(byte) : -1;
        },
        [this](int) { --mDisk->mPosition; });
}

void KFile::Format(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    KPrintedText text(format, arguments);
    va_end(arguments);
    // The text has its own copy of the characters, so the arguments may end before. Its final zero
    // is not written.
    Write(text.Buffer(), text.GetLen());
}

template <class Number>
Number KFile::ReadNumber(Number* value, bool swap)
{
    Number number;
    long start = GetPosition();
    if (!value)
        return 0;
    // The number is read into a local, so a short read leaves the caller's value alone. With 3
    // bytes left, ReadInt32 returns 0 and goes back, and ReadInt16 can still read two of them.
    // SetPosition clears the end flag, so it is set after that. A derived class may get here
    // without a KDisk.
    if (Read(&number, sizeof(number)) < sizeof(number)) {
        SetPosition(start);
        if (mDisk)
            mDisk->mIsAtEnd = true;
        return 0;
    }
    *value = swap ? Swapped(number) : number;
    return *value;
}

int KFile::ReadInt32(int* value, bool swap) { return ReadNumber(value, swap); }
unsigned int KFile::ReadUInt32(unsigned int* value, bool swap) { return ReadNumber(value, swap); }
short KFile::ReadInt16(short* value, bool swap) { return ReadNumber(value, swap); }
unsigned short KFile::ReadUInt16(unsigned short* value, bool swap) { return ReadNumber(value, swap); }
char KFile::ReadChar(char* value) { return ReadNumber(value, false); }
unsigned char KFile::ReadUChar(unsigned char* value) { return ReadNumber(value, false); }

void KFile::Seek(kSeekPos origin, long offset)
{
    if (!mDisk)
        return;
    // The offset is added for each origin: from the end of 100 bytes, -10 leads to 90. SetPosition
    // ignores a target below 0 but accepts one past the end.
    int64_t start = origin == eSeekEnd ? mDisk->GetSize() : origin == eSeekCurrent ? mDisk->mPosition : 0;
    SetPosition(start + offset);
}

long KFile::GetPosition() { return mDisk ? mDisk->mPosition : 0; }

void KFile::SetPosition(long position)
{
    if (!mDisk || position < 0)
        return;
    mDisk->mPosition = position;
    mDisk->mIsAtEnd = false;
}

bool KFile::EndOfFile() { return mDisk && mDisk->mIsAtEnd; }

int KFile::Truncate(size_t size)
{
    if (!mDisk)
        return -1;
    // The flush comes before the cut, so that SetSize has the last word on the length; if it
    // fails, the length is left alone. The position does not move and may then lie past the new
    // end.
    mDisk->DropBehind(int64_t(size));
    if (!mDisk->Flush())
        return -1;
    mDisk->Drop();
    return mDisk->mFile.SetSize(int64_t(size)) ? 0 : -1;
}

int KFile::GetError() { return mDisk && mDisk->mHasFailed; }

void KFile::ClearError()
{
    if (mDisk)
        mDisk->mHasFailed = mDisk->mIsAtEnd = false;
}

void* KFile::GetMemoryFileInfo(unsigned long& size)
{
    size = 0;
    return nullptr;
}

int KFile::Remove(const KString& name) { return platform::RemoveFile(name) ? 0 : -1; }

int KFile::Rename(const KString& name, const KString& newName)
{
    return platform::Rename(name, newName, false) ? 0 : -1;
}

char* KFgets(char* buffer, int size, std::FILE* stream)
{
    // At most one byte goes back per line, which is as much as ungetc guarantees.
    return ReadLine(
        buffer, size, [stream] { return std::getc(stream); },
        [stream](int byte) { std::ungetc(byte, stream); });
}

bool WideCharFileOpen(std::FILE** stream, const char* name, const char* mode)
{
    *stream = platform::OpenStream(name, mode);
    return *stream != nullptr;
}

} // namespace nyxsdk_cm_infra
