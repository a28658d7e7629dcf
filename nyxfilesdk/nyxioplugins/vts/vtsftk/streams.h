#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/support.h"

#include <span>
#include <string>
#include <unordered_map>

// Reading values from a file and writing them. Both classes push one error, at their first failure, and do
// nothing from then on.
namespace nyxsdk_cm_infra::vtsftk
{

constexpr uint32_t kHeaderSize = 6;
constexpr uint32_t kFixedNameSize = 11;
constexpr size_t kLongestName = 512;

/// -1 on failure. The stream stays where it is.
int64_t GetFileSize(const filevts* file);

/// The names of a file that are too long for records, as other programs write them, and the short ones that
/// records hold in their place.
class KLongNames
{
public:
    /// The size is that of the record's field. A name that fits stands for itself.
    const char* GetShort(const char* name, size_t size);
    /// The name that the file has for one in a record.
    const char* GetWhole(const char* name) const;

private:
    std::unordered_map<std::string, std::string> mShortNames, mWholeNames;
};

/// Reads a part of a file. What cannot be read is zero.
class KInput
{
public:
    static constexpr uint64_t kToTheEnd = UINT64_MAX;

    /// From where the file stands.
    explicit KInput(const filevts* file = GetCurrentFilevts(), uint64_t size = kToTheEnd);
    KInput(const filevts* file, uint64_t position, uint64_t size);

    bool IsGood() const { return mStream != nullptr; }
    uint64_t BytesLeft() const { return mLeft; }
    /// Fails when there is less: to be asked before anything is allocated for a count from the file.
    bool Holds(uint64_t size);
    bool Fail(int32_t code = ERR_READING_FILE);

    bool ReadBytes(void* bytes, size_t size);
    bool ReadNumbers(void* numbers, size_t width, size_t count);
    template <class Number>
    Number Read()
    {
        Number value;
        ReadNumbers(&value, sizeof(value), 1);
        return value;
    }
    /// The size counts the zero byte.
    bool ReadText(char* text, size_t size);
    /// The same for a name in a chunk; a long one comes in its short form where the file has a list of these.
    bool ReadName(char* name, size_t size);
    bool ReadFixedName(char* name);
    keyheadervts ReadKeyHeader();
    trackheadervts ReadTrackHeader();
    bool Skip(uint64_t size);

private:
    std::FILE* mStream;
    KLongNames* mLongNames;
    uint64_t mLeft;
};

/// Writes through a buffer, in which the lengths of small chunks are completed without a move in the file.
class KOutput
{
public:
    /// From where the file stands. A failure is noted in the file.
    KOutput(filevts* file, std::span<char> buffer);
    /// Into the buffer alone. What does not fit is counted, and the buffer's content is of no use then.
    explicit KOutput(std::span<char> buffer) : mBuffer(buffer) {}
    ~KOutput() { Flush(); }
    KOutput(const KOutput&) = delete;
    KOutput& operator=(const KOutput&) = delete;

    bool IsGood() const { return mIsGood; }
    /// Of what was written here.
    uint64_t GetSize() const { return mFlushed + mUsed; }
    void Fail(int32_t code = ERR_WRITING_FILE);

    void WriteBytes(const void* bytes, size_t size);
    void WriteNumbers(const void* numbers, size_t width, size_t count);
    template <class Number>
    void Write(Number value)
    {
        WriteNumbers(&value, sizeof(value), 1);
    }
    void WriteName(std::string_view name);
    void WriteFixedName(std::string_view name);
    void WriteKeyHeader(const keyheadervts& key);
    void WriteTrackHeader(const trackheadervts& header);
    /// Replaces a number that was written when the size was the one given.
    void Overwrite(uint64_t place, uint32_t value);

private:
    void Flush();
    void PassOn(const void* bytes, size_t size);

    filevts* mFile = nullptr;
    std::span<char> mBuffer;
    size_t mUsed = 0;
    uint64_t mFlushed = 0;
    bool mIsGood = true;
};

/// The five values that a key may carry, in the order of their bits.
constexpr float keyheadervts::*kKeyValues[] = {&keyheadervts::tension, &keyheadervts::continuity,
                                               &keyheadervts::bias, &keyheadervts::easeto,
                                               &keyheadervts::easefrom};

} // namespace nyxsdk_cm_infra::vtsftk
