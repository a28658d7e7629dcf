#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace nyxsdk_cm_infra
{

class KString;
class KTime;
struct KNyxImpl;

/// Puts records into the stream of a field file, in its form. While the file has an error it writes nothing,
/// so that nobody needs to check on the way.
///
/// In the binary form a record begins with its own size, which is known only when the next record of its
/// level begins or the level ends. Until then the header is zeros.
class KFieldWriter
{
public:
    explicit KFieldWriter(KNyxImpl& file) : mFile(file) {}

    /// Begins a list of records where the stream stands.
    void Reset();
    /// Ends the list with all that is still open in it, also after an error. Then as Reset.
    void EndList();
    bool IsInBlock() const { return mLevels.size() > 1; }

    void Begin(const char* name);
    void End();
    void BeginBlock();
    void EndBlock();
    void WriteComment(const char* text);

    // Each adds a value to the open record. A bool is written as an int. For arrays see KFieldArrayWriter.
    template <class Number>
    requires std::is_arithmetic_v<Number>
    void Write(Number value);
    /// See WriteFieldValues.
    template <class T>
    void WriteRun(const T* items, size_t count, size_t size, size_t stride);
    void Write(const char* text);
    /// Takes the bytes of the binary form as they are.
    void WriteStoredText(std::string_view text);
    void Write(KTime time);
    void WriteRaw(const void* data, int size);
    int GetRawMaximum() const;
    bool WriteFile(const KString& name, const KString& otherName);

    /// Returns the binary record that the function writes, which does not get into the file. It has no block.
    std::string MakeRecord(const std::function<void()>& write);
    /// Adds any number of such records.
    void PutRecords(std::string_view records);

    /// Writes a record with one value.
    template <class Value>
    void WriteRecord(const char* name, Value value)
    {
        Begin(name);
        Write(value);
        End();
    }

private:
    template <class T>
    friend class KFieldArrayWriter;

    /// The last record of a level, whose header is not complete yet.
    struct KLevel
    {
        long mStart = -1; // none
        uint32_t mValueCount = 0;
        uint32_t mValuesLength = 0;
    };

    bool CanWrite() const;
    bool CanWriteValue();
    void Put(const void* bytes, size_t count);
    void Put(std::string_view text) { Put(text.data(), text.size()); }
    void Patch(long position, const void* bytes, size_t count);
    void CountValue(size_t size, size_t count = 1);
    template <class Append>
    void PutBinaryText(Append append);
    /// Room to convert a value in, until the next one.
    char* GetPiece(size_t size);

    /// Records can't end anywhere: false, with an error, when this is too far.
    bool CheckEnd(long end);
    void CompleteRecord();
    void CloseBlock();
    std::string Indentation() const { return std::string(4 * (mLevels.size() - 1), ' '); }
    void PutTextValue(std::string& text, size_t width);

    KNyxImpl& mFile;
    std::vector<KLevel> mLevels{1};
    int mNextValue = 0; // from 1; 0 when no record is open
    std::string mText;  // the value being written
    std::vector<char> mPiece;
    // Of the text form: where the line stands, and where it goes on when it is too long.
    size_t mColumn = 0;
    size_t mContinuation = 0;
};

} // namespace nyxsdk_cm_infra
