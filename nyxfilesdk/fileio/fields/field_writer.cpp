/*
 * Writes named fields with their values, and blocks of fields within them, as binary records or as
 * lines of text. Begin opens a field, the Write calls add values and End closes it; BeginBlock may
 * follow the values and opens a list whose fields run the same way until EndBlock. mLevels holds
 * the open lists, in binary files with the start and counts of their last record, and mNextValue
 * is 0 while no field takes values. Binary headers go out with zeros and are patched later, so the
 * stream must be able to seek. After an error CanWrite turns further values down.
 */
#include "nyxfilesdk/fileio/fields/field_writer.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/text/base64.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/fileio/fields/field_array_writer.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_value.h"

#include <algorithm>
#include <climits>
#include <memory>

// One writer for the binary and the text form. Records nest: a level begins with a header of a fixed size,
// which is filled in when the record ends and its length is known. Large arrays have a writer of their own
// (field_array_writer.h).

namespace nyxsdk_cm_infra
{
namespace
{

using KHeader = KFieldRecordHeader;

/// Whether readers take the character for more than a part of a name or value, unless it stands in quotes.
bool IsSpecial(char c)
{
    // Blanks, control characters and the bytes from 0x7F up count as special, besides the
    // separators listed here.
    return (unsigned char)c <= ' ' || (unsigned char)c > '~' ||
           std::string_view("@:;,{}").find(c) != std::string_view::npos;
}

void AppendName(std::string& line, std::string_view name)
{
    // Quotes that the name brings along are kept as its own, and a missing partner is added. The
    // size is checked so that a lone quote does not count as both the first and the last.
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
    // The character 0 becomes an empty pair of quotes, which ParseFieldText reads as 0. Line ends
    // need no quotes, because AppendEscaped replaces them.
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
    // 0.5 comes as 0.500000 and becomes 0.5, while 2.000000 becomes "2." and then 2. Text without
    // a point is left alone, or 100 would lose its zeros.
    if (text.find('.') != std::string_view::npos) {
        text = text.substr(0, text.find_last_not_of('0') + 1);
        text.remove_suffix(text.ends_with('.'));
    }
    line += text;
}

} // namespace

void KFieldWriter::Reset()
{
    // The topmost list has a level, too, so that mLevels.back() is valid even outside of blocks.
    mLevels.assign(1, KLevel());
    mNextValue = 0;
}

void KFieldWriter::EndList()
{
    if (mFile.IsOpened()) {
        if (!mFile.mIsBinary && mNextValue)
            Put("\n");
        // Blocks that the caller left open are closed from the innermost outwards, so that the
        // list is complete in either form.
        while (IsInBlock()) {
            CloseBlock();
            if (!mFile.mIsBinary)
                Put("\n");
        }
        if (mFile.mIsBinary) {
            // The order matters: the last record ends at the current position, before the zeros
            // that close the list.
            CompleteRecord();
            Put(KHeader::kLast, KHeader::kSize);
        }
    }
    Reset();
}

/// A file that is open for reading can often be written, too: nothing may get into its records.
bool KFieldWriter::CanWrite() const
{
    return !mFile.HasError() &&
           (mFile.mIsWritingSection || (mFile.mOpenMode == KNyxImpl::eCreated && mFile.mCurrentSection < 0));
}

bool KFieldWriter::CanWriteValue()
{
    if (!CanWrite())
        return false;
    // Reached before the first Begin, after End and right after a block begins or ends, when there
    // is no field that could take the value.
    if (mNextValue == 0)
        mFile.SetError(KNyx::eInvalidData, "Write field error : Field not opened");
    return mNextValue != 0;
}

void KFieldWriter::Put(const void* bytes, size_t count)
{
    // A stream that takes fewer bytes than it was given is treated as a full disk.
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

// Keeps the numbers that CompleteRecord stores, so only binary values come here. mNextValue grows
// by one even for a whole run: in the binary form it matters only whether it is 0.
void KFieldWriter::CountValue(size_t size, size_t count)
{
    mLevels.back().mValueCount += uint32_t(count);
    mLevels.back().mValuesLength += uint32_t(size);
    ++mNextValue;
}

// All callers share one buffer, which grows and does not shrink. The pointer and the bytes hold
// until the next call.
char* KFieldWriter::GetPiece(size_t size)
{
    if (mPiece.size() < size)
        mPiece.resize(size);
    return mPiece.data();
}

void KFieldWriter::Begin(const char* name)
{
    if (!CanWrite())
        return;
    // The forgotten field is ended and the new one is still begun, but the error stops the values
    // that would follow.
    if (mNextValue) {
        End();
        mFile.SetError(KNyx::eInvalidData, "Begin Field error last field not closed");
    }
    std::string_view text = KString::ViewOf(name);
    if (!mFile.mIsBinary) {
        std::string line = Indentation();
        AppendName(line, text);
        Put(line += ": ");
        // Lines that continue the field are indented by this many blanks, 3 * 3 + 4 = 13 at depth
        // 3. The column is counted from there, too, whatever the length of the name.
        size_t depth = mLevels.size() - 1;
        mColumn = mContinuation = depth * depth + 4;
        mNextValue = 1;
        return;
    }
    // Quotes only protect a name in the text form. Here its length is stored, so they are taken
    // off before that length is checked against the one byte it has.
    if (text.starts_with('"')) {
        text.remove_prefix(1);
        text.remove_suffix(text.ends_with('"'));
    }
    if (text.size() > KHeader::kMaximumName) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : Name too long");
        return;
    }
    // End does not complete a record, as its header is patched when the next one begins or the
    // list ends. This must happen before the level is overwritten, which holds the start and the
    // counts.
    CompleteRecord();
    mLevels.back() = KLevel{mFile.mStream->GetPosition()};
    // The three numbers stay zero until CompleteRecord knows them. The length and the name behind
    // them are final.
    char header[KHeader::kMaximumSize] = {};
    header[KHeader::kNumbersSize] = char(text.size());
    text.copy(header + KHeader::kSize, text.size());
    Put(header, KHeader::kSize + text.size());
    mNextValue = 1;
}

void KFieldWriter::End()
{
    if (!CanWrite())
        return;
    if (!mFile.mIsBinary)
        Put("\n");
    // From here on values are refused until the next Begin. The binary form needs no bytes for the
    // end of a field.
    mNextValue = 0;
}

// Headers hold positions in 32 bits, so whoever stores one asks here first.
bool KFieldWriter::CheckEnd(long end)
{
    const bool isReachable = uint64_t(end) <= mFile.mMostBytes;
    if (!isReachable)
        mFile.SetError(KNyx::eNoSpaceLeft,
                       "A binary file can't be larger than 4 GiB. Texts can, and a file needs less room in "
                       "version 7 and without its media");
    return isReachable;
}

/// Fills in the header of the level's last record, which ends here.
void KFieldWriter::CompleteRecord()
{
    const KLevel& level = mLevels.back();
    // No record has begun in this level, or those in it are complete already.
    if (level.mStart < 0)
        return;
    long end = mFile.mStream->GetPosition();
    if (!CheckEnd(end))
        return;
    // Only the 12 bytes of the numbers are replaced; the name behind them stays. A record at 100
    // with the name "Type" and the text "Cube" ends at 100 + 13 + 4 + 9 = 126, with 1 value of 9
    // bytes.
    char header[KHeader::kNumbersSize];
    KHeader{uint32_t(end), level.mValueCount, level.mValuesLength}.StoreNumbers(header, mFile.mIsSwapped);
    Patch(level.mStart, header, sizeof(header));
}

// Lets the function write into memory instead of the file and returns the bytes. Only the stream
// and the levels are exchanged, while mNextValue is shared: no field may be open before the call,
// and the function must end its own. For PutRecords it has to write exactly one record without a
// block, since that method takes the record's end for its size and does not adjust records further
// in.
std::string KFieldWriter::MakeRecord(const std::function<void()>& write)
{
    struct KDetour
    {
        explicit KDetour(KFieldWriter& records) : records(records)
        {
            stream->Open(nullptr, 0, true);
            Swap();
        }
        // Runs also when the function throws, so the file gets its stream and levels back. The
        // exchange comes first: after it, stream is the memory again, whose bytes are to be freed.
        ~KDetour()
        {
            Swap();
            unsigned long size = 0;
            NyxSdkFree(stream->GetMemoryFileInfo(size));
        }
        void Swap()
        {
            std::swap(records.mFile.mStream, stream);
            std::swap(records.mLevels, levels);
        }

        KFieldWriter& records;
        std::unique_ptr<KChainedFile> stream = std::make_unique<KChainedFile>();
        std::vector<KLevel> levels{1};
    };
    KDetour detour(*this);
    write();
    CompleteRecord();
    unsigned long size = 0;
    const void* bytes = mFile.mStream->GetMemoryFileInfo(size);
    // The string copies the bytes before the detour is destroyed and frees them.
    return {static_cast<const char*>(bytes), size};
}

// Takes results of MakeRecord, one behind the other, and turns their ends into positions in this
// file. The file must be binary, and each record must have an end above 0, or the loop would not
// move on.
void KFieldWriter::PutRecords(std::string_view records)
{
    if (records.empty() || !CanWrite())
        return;
    CompleteRecord();
    // The records that follow are complete. If the level kept its last one, the next
    // CompleteRecord would stretch that over them.
    mLevels.back() = KLevel();
    const long begin = mFile.mStream->GetPosition();
    if (!CheckEnd(begin + long(records.size())))
        return;
    // The ends are changed in a copy, because the caller's bytes are read-only and may be put
    // again elsewhere.
    char* const piece = GetPiece(records.size());
    records.copy(piece, records.size());
    for (size_t place = 0; place < records.size();) {
        const uint32_t size = LoadNumber<uint32_t>(piece + place, mFile.mIsSwapped); // its end in MakeRecord
        // Two records of 30 and 20 bytes that are put at 1000 get the ends 1000 + 0 + 30 = 1030
        // and 1000 + 30 + 20 = 1050.
        StoreNumber(piece + place, uint32_t(begin + long(place) + long(size)), mFile.mIsSwapped);
        place += size;
    }
    Put(piece, records.size());
}

void KFieldWriter::BeginBlock()
{
    if (!CanWriteValue())
        return;
    // The topmost list counts as well, so 199 blocks can lie in each other.
    if (mLevels.size() == kMaximumFieldLevels) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : Too many nested blocks");
        return;
    }
    if (!mFile.mIsBinary)
        Put(" {\n");
    mLevels.emplace_back();
    // The block starts without a field: Begin has to come before the next value.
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
        // The last record of the block ends before the closing zeros, but the record that owns the
        // block ends behind them, as it is completed later.
        CompleteRecord();
        Put(KHeader::kLast, KHeader::kSize);
    }
    mLevels.pop_back();
    if (!mFile.mIsBinary)
        Put(Indentation() + '}');
    // The outer field takes no values behind its block. Its End is still due and puts the line end
    // in the text form.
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
    // Binary files have no place for comments, so they are dropped there without an error.
    if (mFile.mIsBinary || !CanWrite())
        return;
    std::string line = Indentation();
    std::string_view comment = KString::ViewOf(text);
    // An empty comment leaves a line without the semicolon, to set off what follows.
    if (!comment.empty())
        line += ';';
    AppendEscaped(line, comment, true); // names stand in comments, and one line is all they get
    Put(line += '\n');
}

/// Writes a value of the text form, and a line end when the line is long enough.
void KFieldWriter::PutTextValue(std::string& text, size_t width)
{
    mColumn += width;
    // The break comes behind the value that crosses the limit, so a line can be longer than the
    // limit. With a limit of 120, a value of width 8 at column 115 gives 123: it is still written
    // on this line, and the next one goes to a new line.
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
        // The code and the number go out as one piece: an int takes 1 + 4 = 5 bytes.
        char bytes[1 + sizeof(Number)] = {KFieldType<Number>::kCode};
        StoreNumber(bytes + 1, value, mFile.mIsSwapped);
        Put(bytes, sizeof(bytes));
        CountValue(sizeof(bytes));
        return;
    }
    // mNextValue is 1 for the first value of a field, which has no comma before it.
    mText = mNextValue > 1 ? "," : "";
    if constexpr (std::is_same_v<Number, char>) {
        AppendCharacter(mText, value);
    } else if constexpr (std::is_same_v<Number, float>) {
        AppendFloat(mText, value);
    } else {
        char number[kLongestFieldNumber];
        mText.append(number, size_t(PrintFieldText(number, value) - number));
    }
    PutTextValue(mText, mText.size());
}

// Writes count items of size elements each as single values with a code of their own. The stride
// is the distance in bytes from one item to the next. The size must be above 0 even when count is
// 0, because it is divided by below.
template <class T>
void KFieldWriter::WriteRun(const T* items, size_t count, size_t size, size_t stride)
{
    using Stored = std::conditional_t<sizeof(T) == 1, int, T>;
    constexpr size_t kValueSize = 1 + sizeof(Stored);
    // The error also keeps the loop below from running, so the null pointer is not read.
    if (count > 0 && !items && CanWriteValue())
        mFile.SetError(KNyx::eInvalidData, "Write field error : NULL value");
    auto forEachOfNext = [&](size_t itemCount, auto function) {
        // Items without gaps are one long one.
        const bool isDense = stride == size * sizeof(T);
        // 1000 items of 3 floats with a stride of 12 run as one item of 3000 elements. With a
        // stride of 16 the inner loop takes 3 at a time and the step skips the gap of 4 bytes.
        const size_t length = isDense ? itemCount * size : size, step = isDense ? itemCount * stride : stride;
        const char* item = reinterpret_cast<const char*>(items);
        for (size_t left = isDense ? 1 : itemCount; left > 0; --left, item += step) {
            for (size_t i = 0; i < length; ++i)
                function(Stored(reinterpret_cast<const T*>(item)[i]));
        }
        // The next call goes on where this one stopped.
        items = reinterpret_cast<const T*>(item);
    };
    // Items are not split between pieces. Three doubles take 3 * 9 = 27 bytes, so 262144 / 27
    // gives 9709 items a piece. An item larger than a piece is taken alone, and the buffer grows
    // for it.
    const size_t step = std::max<size_t>(kFieldPieceSize / (size * kValueSize), 1);
    // The check is repeated for each piece, so a write error ends a long run early.
    for (size_t taken; count > 0 && CanWriteValue(); count -= taken) {
        taken = std::min(count, step);
        if (!mFile.mIsBinary) {
            forEachOfNext(taken, [&](Stored value) { Write(value); });
            continue;
        }
        const size_t length = taken * size * kValueSize;
        char* const piece = GetPiece(length);
        forEachOfNext(taken, [next = piece, isSwapped = mFile.mIsSwapped](Stored value) mutable {
            *next = KFieldType<Stored>::kCode;
            StoreNumber(next + 1, value, isSwapped);
            next += kValueSize;
        });
        Put(piece, length);
        CountValue(length, taken * size);
    }
}

template <class T>
void WriteFieldValues(KNyx& file, const T* items, size_t count, int size, int stride)
{
    // A stride of 0 means that the items lie next to each other.
    KNyxImpl::Of(file).mRecords.WriteRun(items, count, size_t(size),
                                         stride ? size_t(stride) : size_t(size) * sizeof(T));
}

// The template is defined in this source file, so the types that others may use have to be
// instantiated here.
#define NYX_INSTANTIATE(T) template void WriteFieldValues(KNyx&, const T*, size_t, int, int);
NYX_FOR_EACH_ARRAY_TYPE(NYX_INSTANTIATE)
#undef NYX_INSTANTIATE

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
        // The width is that of the text before escaping: "Cube" as a second value counts 3 + 4 + 1
        // = 8, and a quote within a text counts as one column although its escape is longer.
        size_t width = mText.size() + value.size() + 1;
        AppendEscaped(mText, value);
        PutTextValue(mText += '"', width);
        return;
    }
    PutBinaryText([&] { AppendStoredText(mText, value); });
}

// For text that already has the stored order of name and class. It writes the binary form without
// asking, so the file must be binary.
void KFieldWriter::WriteStoredText(std::string_view text)
{
    if (CanWriteValue())
        PutBinaryText([&] { mText += text; });
}

/// The function appends the bytes behind the code and the length.
template <class Append>
void KFieldWriter::PutBinaryText(Append append)
{
    constexpr size_t kHeadSize = 5;
    // Fills the place of the code and the length with the code. The length overwrites the last
    // four bytes once the text is there: "Cube" gives the length 4 and 9 bytes in all.
    mText.assign(kHeadSize, 'S');
    append();
    StoreNumber(&mText[1], uint32_t(mText.size() - kHeadSize), mFile.mIsSwapped);
    Put(mText);
    CountValue(mText.size());
}

void KFieldWriter::Write(KTime time)
{
    // In the binary form the value is an 'L' or a 'D', depending on the version of the section,
    // and takes nine bytes either way.
    if (mFile.GetSectionVersion() >= 2001)
        Write((long long)(time.Get()));
    else
        Write(time.GetSecondDouble());
}

// The largest size that WriteRaw accepts in one call. Base64 makes 4 characters of 3 bytes, so 762
// bytes become 1016 characters and 2688 become 3584.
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
    // Null is an error even when the size is 0.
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
    // Longer data comes in several calls within one field. Every chunk after the first starts a
    // new line as another quoted value.
    Put(mNextValue > 1 ? ",\n \"" : "\"");
    Put(encoded);
    Put("\"");
    mColumn += (mNextValue > 1 ? 3 : 1) + encoded.GetLen() + 1;
    ++mNextValue;
}

// Copies a file into the open field as one raw value. False without an error means that nothing
// was embedded: the file form is text, neither name can be opened or the file is too large.
bool KFieldWriter::WriteFile(const KString& name, const KString& otherName)
{
    KFile file;
    if (!mFile.mIsBinary || (!file.Open(name, "rb") && !file.Open(otherName, "rb")))
        return false;
    // The contents are stored once for each name. A repeated call succeeds but adds no value to
    // the field.
    if (mFile.mEmbeddedFiles.contains(name.Buffer()))
        return true;
    file.Seek(eSeekEnd, 0);
    const long size = file.GetPosition();
    file.SetPosition(0);
    if (uint64_t(size) > mFile.mMostBytesOfArray || !CanWriteValue())
        return false;

    const KMemoryPtr<char> piece(static_cast<char*>(NyxSdkMalloc(kFieldPieceSize)));
    if (!piece) {
        mFile.SetError(KNyx::eInvalidData, "Write field error : NULL value");
        return false;
    }
    // Kept so that the length can be corrected if fewer bytes come than expected.
    const long start = mFile.mStream->GetPosition();
    char header[5] = {'R'};
    StoreNumber(header + 1, uint32_t(size), mFile.mIsSwapped);
    Put(header, sizeof(header));
    long copied = 0;
    while (copied < size && !mFile.HasError()) {
        size_t count = file.Read(piece.get(), std::min(kFieldPieceSize, size_t(size - copied)));
        if (count == 0) {
            // The file has shrunk or cannot be read on.
            mFile.SetError(KNyx::eReadError);
            // The stored length must match the bytes that follow, or the end of this value would
            // be misread.
            StoreNumber(header + 1, uint32_t(copied), mFile.mIsSwapped);
            Patch(start, header, sizeof(header));
            break;
        }
        Put(piece.get(), count);
        copied += long(count);
    }
    // Counted after an error, too, so that the numbers of the record agree with what stands in the
    // file.
    CountValue(sizeof(header) + size_t(copied));
    if (mFile.HasError())
        return false;
    // Noted only after a full copy, since a noted name is answered with true and nothing is
    // written.
    mFile.mEmbeddedFiles.emplace(name, name);
    return true;
}

// The interface.

void KNyx::FieldWriteBegin(const char* name) { mImpl->mRecords.Begin(name); }
void KNyx::FieldWriteEnd() { mImpl->mRecords.End(); }
void KNyx::FieldWriteBlockBegin() { mImpl->mRecords.BeginBlock(); }
void KNyx::FieldWriteBlockEnd() { mImpl->mRecords.EndBlock(); }
void KNyx::WriteComments(const char* text) { mImpl->mRecords.WriteComment(text); }

// Leaves the field and its block open for the object's own fields; FieldWriteObjectEnd closes
// both. The object's name comes before the block because no value can follow one. It must not be
// null, while the type may be.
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
    // The block has to go first, as it lies within the field.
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
// A bool has no code of its own as a single value, so it is stored as an int, here and in the form
// with a name.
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

void KNyx::FieldWriteArrayB(int count, const bool* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArraySBytes(int count, const signed char* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayBytes(int count, const unsigned char* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayShort(int count, const short* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayUShort(int count, const unsigned short* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayI(int count, const int* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayUI(int count, const unsigned int* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayLL(int count, const long long* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayULL(int count, const unsigned long long* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayF(int count, const float* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
void KNyx::FieldWriteArrayD(int count, const double* values, int size, int stride) { WriteFieldArray(*this, count, values, size, stride); }
// clang-format on

void KNyx::FieldWriteR(const char* name, const void* data, int size)
{
    FieldWriteBegin(name);
    FieldWriteR(data, size);
    FieldWriteEnd();
}

// In the text form, larger data has to be cut into chunks of at most this size, each passed to
// FieldWriteR between one FieldWriteBegin and its FieldWriteEnd.
int KNyx::GetFieldRMaxChunkSize() const { return mImpl->mRecords.GetRawMaximum(); }

void KNyx::FieldWriteTS(KTimeSpan value)
{
    // A span is two values of one field, and readers have to take the start first.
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
    // Each number is a value with its own code, not part of an array: 4 floats take 4 * 5 = 20
    // bytes in the binary form and count as 4 values.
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
    // With a count of 0 the field is still written, without values.
    FieldWriteBegin(name);
    FieldWriteDn(values, count);
    FieldWriteEnd();
}

bool KNyx::FieldWriteEmbeddedFile(const KString& fileName, const KString& otherName)
{
    // A field must be open, as for any other value.
    return mImpl->mRecords.WriteFile(fileName, otherName);
}

} // namespace nyxsdk_cm_infra
