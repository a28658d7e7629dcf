/*
 * Cuts a file into lines within one buffer that Next refills through ReadBlock when no complete
 * line is left. The unread bytes lie between mBegin and mEnd, and the remembered positions of line
 * ends and zero bytes equal mEnd when there are none.
 */
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{

bool KLineReader::Open(const char* name)
{
    Rewind();
    return mFile.Open(name, platform::KDiskFile::eRead);
}

bool KLineReader::Close()
{
    Rewind();
    mBuffer = std::vector<char>();
    return !mFile.IsOpen() || mFile.Close();
}

void KLineReader::Rewind()
{
    mFilePosition = mLineNumber = 0;
    mIsAllRead = mHasFailed = false;
    mBegin = mEnd = mLineFeed = mReturn = mZero = 0;
}

bool KLineReader::Next(std::string_view& line)
{
    if (mHasFailed)
        return false;
    if (mLineFeed < mBegin)
        mLineFeed = Find('\n');
    if (mReturn < mBegin)
        mReturn = Find('\r');
    // The byte behind the line's end must be there too: it may be the second half of it.
    while (std::min(mLineFeed, mReturn) + 1 >= mEnd && mZero == mEnd && !mIsAllRead)
        ReadBlock();
    // After a failed read it goes on, so that the line number counts the line that failed.
    if (mBegin == mEnd && !mHasFailed)
        return false;

    ++mLineNumber;
    const size_t end = std::min(mLineFeed, mReturn);
    // Only a zero byte inside this line fails it; the lines before it have been given.
    mHasFailed |= mZero < end;
    line = {mBuffer.data() + mBegin, end - mBegin};
    // In "a\r\nb" the return is at 1 and the line feed at 2, so the next line begins at 3. The
    // last line may lack an end, hence the limit.
    mBegin = std::min(end + (mLineFeed == end + 1 ? 2 : 1), mEnd);
    return !mHasFailed;
}

void KLineReader::ReadBlock()
{
    const size_t kept = mEnd - mBegin;
    if (mBegin > 0)
        std::memmove(mBuffer.data(), mBuffer.data() + mBegin, kept);
    // Keeps more than half of the buffer free for the read, however long a line gets.
    if (mBuffer.size() <= 2 * kept)
        mBuffer.resize(std::max(kBlockSize, 2 * mBuffer.size()));
    const int64_t count = mFile.Read(mBuffer.data() + kept, mBuffer.size() - kept, mFilePosition);
    mHasFailed = count < 0;
    mIsAllRead = count <= 0;
    mEnd = kept + size_t(std::max<int64_t>(count, 0));
    const bool hasMark = mFilePosition == 0 && std::string_view(mBuffer.data(), mEnd).starts_with(kUtf8Mark);
    mBegin = hasMark ? kUtf8Mark.size() : 0;
    mFilePosition += int64_t(mEnd - kept);
    mLineFeed = Find('\n');
    mReturn = Find('\r');
    mZero = Find('\0');
}

size_t KLineReader::Find(char byte) const
{
    return std::min(std::string_view(mBuffer.data(), mEnd).find(byte, mBegin), mEnd);
}

} // namespace nyxsdk_cm_infra
