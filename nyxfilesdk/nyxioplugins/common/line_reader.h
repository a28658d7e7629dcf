#pragma once

#include "nyxfilesdk/platform/file_system.h"

namespace nyxsdk_cm_infra
{

/// The lines of a text file. They may have any length and end in LF, CR, both, or with the file. A UTF-8 mark
/// at the start is passed over.
class KLineReader
{
public:
    bool Open(const char* name);
    bool IsOpen() const { return mFile.IsOpen(); }
    bool Close();
    /// Begins again at the first line.
    void Rewind();

    /// Gives the next line without its end; it is valid until the next call. False behind the last one, and
    /// at a failure.
    bool Next(std::string_view& line);
    /// Of the line that was given last or has failed, from 1.
    int64_t GetLineNumber() const { return mLineNumber; }
    /// Whether the disk failed, or a line held a zero byte and so was no text.
    bool HasFailed() const { return mHasFailed; }

private:
    static constexpr size_t kBlockSize = 256 << 10; // stays in the processor's cache

    void ReadBlock();
    /// The position of the next such byte in the buffer; the buffer's end for none.
    size_t Find(char byte) const;

    platform::KDiskFile mFile;
    int64_t mFilePosition = 0;
    int64_t mLineNumber = 0;
    bool mIsAllRead = false;
    bool mHasFailed = false;
    std::vector<char> mBuffer;
    size_t mBegin = 0, mEnd = 0; // of what is not given yet
    // Where the next ones are. Each is searched for again only when it was passed: most files lack two.
    size_t mLineFeed = 0, mReturn = 0, mZero = 0;
};

} // namespace nyxsdk_cm_infra
