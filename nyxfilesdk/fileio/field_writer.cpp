#include "nyxfilesdk/fileio/field_writer.h"

#include "nyxfilesdk/base/allocation.h"
#include "nyxfilesdk/base/base64.h"
#include "nyxfilesdk/base/time_value.h"
#include "nyxfilesdk/fileio/field_file_state.h"
#include "nyxfilesdk/fileio/field_value.h"
#include "nyxfilesdk/fileio/field_zlib.h"

#include <algorithm>
#include <climits>
#include <memory>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kRecordHeaderSize = 12; // three numbers; the length of the name and the name follow
constexpr char kNullRecord[kRecordHeaderSize + 1] = {};
constexpr size_t kMaximumName = 255;

constexpr size_t kArrayLineWidth = 2048;
constexpr uint64_t kMaximumArrayCount = 1 << 30;
constexpr size_t kPieceSize = 512 << 10;
constexpr size_t kPackedSize = 16 << 10;

void AppendEscaped(std::string& line, std::string_view text, const char* escaped = "\"\n\r")
{
    for (;;) {
        size_t plain = std::min(text.find_first_of(escaped), text.size());
        line += text.substr(0, plain);
        if (plain == text.size())
            return;
        line += text[plain] == '"' ? "&quot;" : text[plain] == '\n' ? "&lf;" : "&cr;";
        text.remove_prefix(plain + 1);
    }
}

/// Whether readers take the character for more than a part of a name or value, unless it stands in quotes.
bool IsSpecial(char c)
{
    return (unsigned char)c <= ' ' || (unsigned char)c > '~' ||
           std::string_view("@:;,{}").find(c) != std::string_view::npos;
}

void AppendName(std::string& line, std::string_view name)
{
    bool begins = name.starts_with('"');
    bool ends = name.size() > 1 && name.ends_with('"');
    bool isQuoted = begins || ends || std::any_of(name.begin(), name.end(), IsSpecial);
    if (isQuoted && !begins)
        line += '"';
    line += name;
    if (isQuoted && !ends)
        line += '"';
}

void AppendCharacter(std::string& line, char character)
{
    std::string_view text(&character, character ? 1 : 0);
    bool isQuoted = !character || (IsSpecial(character) && character != '\n' && character != '\r');
    if (isQuoted)
        line += '"';
    AppendEscaped(line, text);
    if (isQuoted)
        line += '"';
}

/// Six digits behind the point, without the zeros at their end.
void AppendFloat(std::string& line, float value)
{
    KNumberText number(value);
    std::string_view text = number;
    if (text.find('.') != std::string_view::npos) {
        text = text.substr(0, text.find_last_not_of('0') + 1);
        text.remove_suffix(text.ends_with('.'));
    }
    line += text;
}

/// Hands over the items of an array in the file's byte order: as they lie, or swapped copies of some at a
/// time.
template <class T, class Take>
void TakeItems(const T* values, int count, int size, long stride, bool isSwapped, Take take)
{
    if constexpr (sizeof(T) > 1) {
        if (isSwapped) {
            const char* item = reinterpret_cast<const char*>(values);
            std::vector<T> copies;
            for (int i = 0; i < count; ++i, item += stride) {
                for (int j = 0; j < size; ++j)
                    copies.push_back(LoadNumber<T>(item + j * long(sizeof(T)), true));
                if (copies.size() >= 1024 || i + 1 == count) {
                    take(copies.data(), int(copies.size() / size_t(size)), size * long(sizeof(T)));
                    copies.clear();
                }
            }
            return;
        }
    }
    take(values, count, stride);
}

} // namespace

void KFieldWriter::Reset()
{
    mLevels.assign(1, KLevel());
    mNextValue = 0;
}

void KFieldWriter::EndList()
{
    if (mFile.IsOpened()) {
        if (!mFile.mIsBinary && mNextValue)
            Put("\n");
        while (IsInBlock()) {
            CloseBlock();
            if (!mFile.mIsBinary)
                Put("\n");
        }
        if (mFile.mIsBinary) {
            CompleteRecord();
            Put(kNullRecord, sizeof(kNullRecord));
        }
    }
    Reset();
}

/// A file that is open for reading can often be written, too: nothing may get into its records.
bool KFieldWriter::CanWrite() const
{
    return !mFile.HasError() && mFile.IsOpened() &&
           (mFile.mIsWritingSection || (mFile.mOpenMode == KNyxImpl::eCreated && mFile.mCurrentSection < 0));
}

bool KFieldWriter::CanWriteValue()
{
    if (!CanWrite())
        return false;
    if (mNextValue == 0)
        mFile.SetError(KNyx::eInvalidData, "Write field error : Field not opened");
    return mNextValue != 0;
}

void KFieldWriter::Put(const void* bytes, size_t count)
{
    if (mFile.mStream->Write(bytes, count) < count)
        mFile.SetError(KNyx::eNoSpaceLeft);
}

/// Writes over what stands there and comes back.
void KFieldWriter::Patch(long position, const void* bytes, size_t count)
{
    long end = mFile.mStream->GetPosition();
    mFile.mStream->SetPosition(position);
    Put(bytes, count);
    mFile.mStream->SetPosition(end);
}

void KFieldWriter::CountValue(size_t size)
{
    ++mLevels.back().mValueCount;
    mLevels.back().mValuesLength += uint32_t(size);
    ++mNextValue;
}

void KFieldWriter::Begin(const char* name)
{
    if (!CanWrite())
        return;
    if (mNextValue) {
        End();
        mFile.SetError(KNyx::eInvalidData, "Begin Field error last field not closed");
    }
    std::string_view text = KString::ViewOf(name);
    if (!mFile.mIsBinary) {
        std::string line = Indentation();
        AppendName(line, text);
        Put(line += ": ");
        size_t depth = mLevels.size() - 1;
        mColumn = mContinuation = depth * depth + 4;
        mNextValue = 1;
        return;
    }
    if (text.starts_with('"')) {
        text.remove_prefix(1);
        text.remove_suffix(text.ends_with('"'));
    }
    if (text.size() > kMaximumName) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : Name too long");
        return;
    }
    CompleteRecord();
    mLevels.back() = KLevel{mFile.mStream->GetPosition()};
    char header[kRecordHeaderSize + 1 + kMaximumName] = {};
    header[kRecordHeaderSize] = char(text.size());
    text.copy(header + kRecordHeaderSize + 1, text.size());
    Put(header, kRecordHeaderSize + 1 + text.size());
    mNextValue = 1;
}

void KFieldWriter::End()
{
    if (!CanWrite())
        return;
    if (!mFile.mIsBinary)
        Put("\n");
    mNextValue = 0;
}

/// Fills in the header of the level's last record, which ends here.
void KFieldWriter::CompleteRecord()
{
    const KLevel& level = mLevels.back();
    if (level.mStart < 0)
        return;
    long end = mFile.mStream->GetPosition();
    if (end > long(UINT32_MAX)) {
        mFile.SetError(KNyx::eNoSpaceLeft);
        return;
    }
    char header[kRecordHeaderSize];
    StoreNumber(header, uint32_t(end), mFile.mIsSwapped);
    StoreNumber(header + 4, level.mValueCount, mFile.mIsSwapped);
    StoreNumber(header + 8, level.mValuesLength, mFile.mIsSwapped);
    Patch(level.mStart, header, sizeof(header));
}

void KFieldWriter::BeginBlock()
{
    if (!CanWriteValue())
        return;
    if (mLevels.size() == kMaximumFieldLevels) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : Too many nested blocks");
        return;
    }
    if (!mFile.mIsBinary)
        Put(" {\n");
    mLevels.emplace_back();
    mNextValue = 0;
}

void KFieldWriter::EndBlock()
{
    if (!CanWrite())
        return;
    if (IsInBlock())
        CloseBlock();
    else
        mFile.SetError(KNyx::eInvalidData, "Write field error : Block not opened");
}

void KFieldWriter::CloseBlock()
{
    if (mFile.mIsBinary) {
        CompleteRecord();
        Put(kNullRecord, sizeof(kNullRecord));
    }
    mLevels.pop_back();
    if (!mFile.mIsBinary)
        Put(Indentation() + '}');
    mNextValue = 0;
}

void KFieldWriter::WriteComment(const char* text)
{
    if (mFile.HasError())
        return;
    if (!mFile.IsOpened()) {
        mFile.SetError(KNyx::eFileNotOpened);
        return;
    }
    if (mFile.mIsBinary || !CanWrite())
        return;
    std::string line = Indentation();
    std::string_view comment = KString::ViewOf(text);
    if (!comment.empty())
        line += ';';
    AppendEscaped(line, comment, "\n\r"); // names stand in comments, and one line is all they get
    Put(line += '\n');
}

/// Writes a value of the text form, and a line end when the line is long enough.
void KFieldWriter::PutTextValue(std::string& text, size_t width)
{
    mColumn += width;
    if (mColumn > (mFile.mNyx7Support ? 256 : 120)) {
        text += '\n';
        text.append(mContinuation, ' ');
        mColumn = mContinuation;
    }
    Put(text);
    ++mNextValue;
}

template <class Number>
requires std::is_arithmetic_v<Number>
void KFieldWriter::Write(Number value)
{
    if (!CanWriteValue())
        return;
    if (mFile.mIsBinary) {
        char bytes[1 + sizeof(Number)] = {KFieldType<Number>::kCode};
        StoreNumber(bytes + 1, value, mFile.mIsSwapped);
        Put(bytes, sizeof(bytes));
        CountValue(sizeof(bytes));
        return;
    }
    mText = mNextValue > 1 ? "," : "";
    if constexpr (std::is_same_v<Number, char>)
        AppendCharacter(mText, value);
    else if constexpr (std::is_same_v<Number, float>)
        AppendFloat(mText, value);
    else
        mText += FieldText(value);
    PutTextValue(mText, mText.size());
}

void KFieldWriter::Write(const char* text)
{
    if (!CanWriteValue())
        return;
    if (!text) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : NULL value");
        return;
    }
    std::string_view value(text);
    if (!mFile.mIsBinary) {
        mText = mNextValue > 1 ? ", \"" : "\"";
        size_t width = mText.size() + value.size() + 1;
        AppendEscaped(mText, value);
        PutTextValue(mText += '"', width);
        return;
    }
    // "Class::Name" is stored as the name, two marks and the class.
    size_t mark = value.find("::");
    if (mark == std::string_view::npos)
        WriteStoredText(value);
    else
        WriteStoredText(std::string(value.substr(mark + 2)).append("\0\1", 2).append(value, 0, mark));
}

void KFieldWriter::WriteStoredText(std::string_view text)
{
    if (!CanWriteValue())
        return;
    mText.assign(5, 'S');
    StoreNumber(&mText[1], uint32_t(text.size()), mFile.mIsSwapped);
    Put(mText += text);
    CountValue(mText.size());
}

void KFieldWriter::Write(KTime time)
{
    if (mFile.GetSectionVersion() >= 2001)
        Write((long long)(time.Get()));
    else
        Write(time.GetSecondDouble());
}

int KFieldWriter::GetRawMaximum() const
{
    return mFile.mIsBinary ? INT_MAX : mFile.mNyx7Support ? 2688 : 762;
}

void KFieldWriter::WriteRaw(const void* data, int size)
{
    if (size < 0 || size > GetRawMaximum()) {
        mFile.SetError(KNyx::eInvalidData, "Raw data size too large for current file mode");
        return;
    }
    if (!CanWriteValue())
        return;
    if (!data) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : NULL value");
        return;
    }
    if (mFile.mIsBinary) {
        char header[5] = {'R'};
        StoreNumber(header + 1, uint32_t(size), mFile.mIsSwapped);
        Put(header, sizeof(header));
        Put(data, size_t(size));
        CountValue(sizeof(header) + size_t(size));
        return;
    }
    KString encoded;
    KNyxBase64Encoder().Encode(data, size, encoded);
    Put(mNextValue > 1 ? ",\n \"" : "\"");
    Put(encoded);
    Put("\"");
    mColumn += (mNextValue > 1 ? 3 : 1) + encoded.GetLen() + 1;
    ++mNextValue;
}

template <class T>
void KFieldWriter::WriteArray(int count, const T* values, int size, int stride)
{
    if (!CanWriteValue())
        return;
    uint64_t total = uint64_t(count) * uint64_t(size);
    const char* error = nullptr;
    if (count < 0)
        error = "Write Array Count : negative count";
    else if (count > 0 && !values)
        error = "Write Field Error : NULL pointer received";
    else if (!mFile.mNyx7Support)
        error = "Write field error : Arrays are not supported in NYX files versions prior to 7.0";
    else if (size < 1)
        error = "Write Array Error : Size must be at least one.";
    else if (total > kMaximumArrayCount || total * sizeof(T) > INT_MAX)
        error = "Write Array Error : Attempt to write too many entries in the array.";
    if (error) {
        mFile.SetError(KNyx::eInvalidData, error);
        return;
    }
    long step = stride ? stride : size * long(sizeof(T));
    if (mFile.mIsBinary)
        WriteArrayData(count, values, size, step);
    else
        WriteArrayText(count, values, size, step);
}

/// Writes items with gaps between them, many at a time.
void KFieldWriter::PutItems(const char* items, int count, size_t size, long step)
{
    mText.clear();
    for (int i = 0; i < count; ++i, items += step) {
        mText.append(items, size);
        if (mText.size() >= kPackedSize || i + 1 == count) {
            Put(mText);
            mText.clear();
        }
    }
}

template <class T>
void KFieldWriter::WriteArrayData(int count, const T* values, int size, long stride)
{
    const long itemSize = size * long(sizeof(T));
    const long length = count * itemSize;
    KNyxFieldZlib zlib;
    KNyxFieldZlib::KNyxCookie* compression = nullptr;
    if (mFile.mCompressArrays && length >= mFile.mCompressMinimumSize &&
        zlib.IsCompressionRecommended(values, count, size, int(stride), sizeof(T))) {
        zlib.CompressionLevel(mFile.mCompressLevel);
        compression = zlib.StartCompressBuffer();
        if (!compression) {
            mFile.SetError(KNyx::eNoSpaceLeft, mFile.mIsSwapped ? "Unable to initialize array compressor"
                                                                : "Error writing compressed array data");
            return;
        }
    }

    const long start = mFile.mStream->GetPosition();
    KFieldArrayHeader header{uint32_t(count) * uint32_t(size),
                             compression ? KFieldArrayHeader::eDeflated : KFieldArrayHeader::eRaw,
                             uint32_t(length)};
    char bytes[1 + KFieldArrayHeader::kSize] = {KFieldType<T>::kArrayCode};
    header.Store(bytes + 1, mFile.mIsSwapped);
    Put(bytes, sizeof(bytes));

    KNyxFieldZlibFileConsumer stream(mFile.mStream.get());
    bool isWritten = true;
    TakeItems(values, count, size, stride, mFile.mIsSwapped, [&](const T* items, int itemCount, long step) {
        if (compression)
            isWritten &= zlib.CompressBufferChunk(compression, stream, items, itemCount, size, int(step),
                                                  sizeof(T)) >= 0;
        else if (step == itemSize)
            Put(items, size_t(itemCount * itemSize));
        else
            PutItems(reinterpret_cast<const char*>(items), itemCount, size_t(itemSize), step);
    });
    if (compression) {
        isWritten &= zlib.EndCompressBuffer(compression, stream) > 0;
        header.mLength = uint32_t(mFile.mStream->GetPosition() - start) - sizeof(bytes);
        header.Store(bytes + 1, mFile.mIsSwapped);
        Patch(start, bytes, sizeof(bytes));
        if (!isWritten)
            mFile.SetError(KNyx::eNoSpaceLeft, "Error writing compressed array data");
    }
    CountValue(sizeof(bytes) + header.mLength);
}

template <class T>
void KFieldWriter::WriteArrayText(int count, const T* values, int size, long stride)
{
    // A bool may hold any byte, and elements may lie anywhere.
    using Stored = std::conditional_t<std::is_same_v<T, bool>, unsigned char, T>;
    std::string text;
    size_t column = mColumn;
    auto add = [&](std::string_view piece) {
        text += piece;
        column += piece.size();
    };
    auto wrap = [&] {
        if (column > kArrayLineWidth) {
            text += '\n';
            column = 0;
        }
    };

    if (mNextValue > 1)
        text += ',';
    add("*");
    add(KNumberText(long(count) * size));
    add(" {\na: ");
    wrap();
    const char* item = reinterpret_cast<const char*>(values);
    for (int i = 0; i < count; ++i, item += stride) {
        for (int j = 0; j < size; ++j) {
            add(FieldText(LoadNumber<Stored>(item + j * long(sizeof(T)), false)));
            if (i + 1 < count || j + 1 < size)
                add(",");
        }
        wrap();
        if (text.size() >= kPieceSize) {
            Put(text);
            text.clear();
        }
    }
    Put(text += column ? "\n} " : "} ");
    mColumn = 2;
    ++mNextValue;
}

bool KFieldWriter::WriteFile(const KString& name, const KString& otherName)
{
    KFile file;
    if (!mFile.mIsBinary || (!file.Open(name, "rb") && !file.Open(otherName, "rb")))
        return false;
    if (mFile.mEmbeddedFiles.contains(name.Buffer()))
        return true;
    file.Seek(eSeekEnd, 0);
    const long size = file.GetPosition();
    file.SetPosition(0);
    if (size > INT_MAX || !CanWriteValue())
        return false;

    std::unique_ptr<void, decltype(&NyxSdkFree)> piece(NyxSdkMalloc(kPieceSize), NyxSdkFree);
    if (!piece) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : NULL value");
        return false;
    }
    const long start = mFile.mStream->GetPosition();
    char header[5] = {'R'};
    StoreNumber(header + 1, uint32_t(size), mFile.mIsSwapped);
    Put(header, sizeof(header));
    long copied = 0;
    while (copied < size && !mFile.HasError()) {
        size_t count = file.Read(piece.get(), std::min(kPieceSize, size_t(size - copied)));
        if (count == 0) {
            // The file has shrunk or cannot be read on.
            mFile.SetError(KNyx::eReadError);
            StoreNumber(header + 1, uint32_t(copied), mFile.mIsSwapped);
            Patch(start, header, sizeof(header));
            break;
        }
        Put(piece.get(), count);
        copied += long(count);
    }
    CountValue(sizeof(header) + size_t(copied));
    if (mFile.HasError())
        return false;
    mFile.mEmbeddedFiles.emplace(name, name);
    return true;
}

// The interface.

void KNyx::FieldWriteBegin(const char* name) { mImpl->mRecords.Begin(name); }
void KNyx::FieldWriteEnd() { mImpl->mRecords.End(); }
void KNyx::FieldWriteBlockBegin() { mImpl->mRecords.BeginBlock(); }
void KNyx::FieldWriteBlockEnd() { mImpl->mRecords.EndBlock(); }
void KNyx::WriteComments(const char* text) { mImpl->mRecords.WriteComment(text); }

void KNyx::FieldWriteObjectBegin(const char* name, const char* objectName, const char* type)
{
    FieldWriteBegin(name);
    FieldWriteC(objectName);
    FieldWriteBlockBegin();
    if (type)
        FieldWriteC("Type", type);
}

void KNyx::FieldWriteObjectEnd()
{
    FieldWriteBlockEnd();
    FieldWriteEnd();
}

// clang-format off
void KNyx::FieldWriteCH(char value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteByte(signed char value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteUByte(unsigned char value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteShort(short value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteUShort(unsigned short value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteI(int value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteUI(unsigned int value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteLL(long long value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteULL(unsigned long long value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteF(float value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteD(double value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteB(bool value) { mImpl->mRecords.Write(int(value)); }
void KNyx::FieldWriteC(const char* value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteS(const char* value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteS(const KString& value) { mImpl->mRecords.Write(value.Buffer()); }
void KNyx::FieldWriteObjectReference(const char* value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteT(KTime value) { mImpl->mRecords.Write(value); }
void KNyx::FieldWriteR(const void* data, int size) { mImpl->mRecords.WriteRaw(data, size); }

void KNyx::FieldWriteCH(const char* name, char value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteByte(const char* name, signed char value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteUByte(const char* name, unsigned char value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteShort(const char* name, short value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteUShort(const char* name, unsigned short value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteI(const char* name, int value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteUI(const char* name, unsigned int value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteLL(const char* name, long long value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteULL(const char* name, unsigned long long value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteF(const char* name, float value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteD(const char* name, double value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteB(const char* name, bool value) { mImpl->mRecords.WriteRecord(name, int(value)); }
void KNyx::FieldWriteC(const char* name, const char* value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteS(const char* name, const char* value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteS(const char* name, const KString& value) { mImpl->mRecords.WriteRecord(name, value.Buffer()); }
void KNyx::FieldWriteObjectReference(const char* name, const char* value) { mImpl->mRecords.WriteRecord(name, value); }
void KNyx::FieldWriteT(const char* name, KTime value) { mImpl->mRecords.WriteRecord(name, value); }

void KNyx::FieldWriteArrayB(int count, const bool* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArraySBytes(int count, const signed char* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayBytes(int count, const unsigned char* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayShort(int count, const short* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayUShort(int count, const unsigned short* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayI(int count, const int* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayUI(int count, const unsigned int* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayLL(int count, const long long* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayULL(int count, const unsigned long long* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayF(int count, const float* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
void KNyx::FieldWriteArrayD(int count, const double* values, int size, int stride) { mImpl->mRecords.WriteArray(count, values, size, stride); }
// clang-format on

void KNyx::FieldWriteR(const char* name, const void* data, int size)
{
    FieldWriteBegin(name);
    FieldWriteR(data, size);
    FieldWriteEnd();
}

int KNyx::GetFieldRMaxChunkSize() const { return mImpl->mRecords.GetRawMaximum(); }

void KNyx::FieldWriteTS(KTimeSpan value)
{
    FieldWriteT(value.GetStart());
    FieldWriteT(value.GetStop());
}

void KNyx::FieldWriteTS(const char* name, KTimeSpan value)
{
    FieldWriteBegin(name);
    FieldWriteTS(value);
    FieldWriteEnd();
}

void KNyx::FieldWriteFn(const float* values, unsigned int count)
{
    for (unsigned int i = 0; i < count; ++i)
        FieldWriteF(values[i]);
}

void KNyx::FieldWriteFn(const char* name, const float* values, unsigned int count)
{
    FieldWriteBegin(name);
    FieldWriteFn(values, count);
    FieldWriteEnd();
}

void KNyx::FieldWriteDn(const double* values, unsigned int count)
{
    for (unsigned int i = 0; i < count; ++i)
        FieldWriteD(values[i]);
}

void KNyx::FieldWriteDn(const char* name, const double* values, unsigned int count)
{
    FieldWriteBegin(name);
    FieldWriteDn(values, count);
    FieldWriteEnd();
}

bool KNyx::FieldWriteEmbeddedFile(const KString& fileName, const KString& otherName)
{
    return mImpl->mRecords.WriteFile(fileName, otherName);
}

} // namespace nyxsdk_cm_infra
