/*
 * Turns one block of a field file, binary or text, into records grouped by name, and then serves
 * as a cursor over them. Parse fills the fields and sets the cursor to the first; Begin and End
 * choose a record, and the Take methods hand out its values one after another. Blocks inside a
 * record are noted by their place and parsed when CreateChildFieldList asks for them, and large
 * binary values may stay in the file until they are taken. Lists of all levels share one stream,
 * so each reading sets its position first. Names, copied values and loaded blocks live in the
 * list's own memory, and a child may look into the bytes of its parent, which owns it.
 */
#include "nyxfilesdk/fileio/fields/field_list.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/fileio/fields/passed_records.h"
#include "nyxfilesdk/fileio/streams/chained_file.h"
#include "nyxfilesdk/platform/memory.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>
#include <stdexcept>
#include <string>

namespace nyxsdk_cm_infra
{
namespace
{

// Smaller values are read with their record: to come back for them would cost more than it saves.
constexpr size_t kLargeValue = 256 << 10;

/// Larger lists are read in pieces, and so are the blocks inside them.
constexpr size_t kSmallBlock = 64 << 10;

// The type code of a value and the array header behind it: enough to tell what the value is
// without its elements.
constexpr uint32_t kArrayHeadSize = 1 + KFieldArrayHeader::kSize;

/// How much of the values of a record is to be read with it: all, unless they can wait in the file.
uint32_t GetHeadSize(std::string_view values, uint32_t length, uint32_t count, bool isSwapped)
{
    // The product is formed in 64 bits. A first size of 0 cannot match, since callers pass a
    // length of at least kLargeValue, so values[0] is looked at only behind a value with a size.
    // TakeWholeValue relies on this test when it computes the size of one value.
    const uint64_t firstSize = GetStoredValueSize(values, isSwapped);
    if (firstSize * count != length)
        return length;
    const bool isNumber = std::string_view("CZYIFLD").find(values[0]) != std::string_view::npos;
    return isNumber ? 1 : count == 1 ? kArrayHeadSize : length;
}

/// Whether the bytes begin with the first record of a block, which is the last one in an empty block alone.
bool BeginsList(std::string_view bytes, KFieldPlace block, bool isSwapped)
{
    KFieldRecordHeader first;
    return first.Load(bytes, isSwapped) && (!first.IsLast() || block.GetSize() == KFieldRecordHeader::kSize);
}

/// Takes the memory of the lists from the library's allocation handlers. A hostile file can need many times
/// its own size.
class KHandlerMemory : public std::pmr::memory_resource
{
    void* do_allocate(size_t size, size_t) override
    {
        // A refusal and a null pointer both become bad_alloc, which Parse turns into a plain
        // false.
        void* block = KHasMemory(size) ? NyxSdkMalloc(size) : nullptr;
        if (!block)
            throw std::bad_alloc();
        platform::AnnounceFilling(block, size);
        return block;
    }
    void do_deallocate(void* block, size_t, size_t) override { NyxSdkFree(block); }
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

// Constant initialization makes it ready before the constructors of other static objects run.
constinit KHandlerMemory gHandlerMemory;

/// A list takes some times the memory that its block has in the file.
std::pmr::monotonic_buffer_resource MakeMemory(std::span<char> first, long blockSize)
{
    // A small block uses the buffer inside the list object and turns to the handlers when that is
    // full. Otherwise the first request is four times the block, up to 64 KB: a block of 10000
    // bytes asks for 40000, one of a megabyte for 65536.
    if (blockSize < long(first.size()))
        return {first.data(), first.size(), &gHandlerMemory};
    return {size_t(std::min(blockSize, 16L << 10)) * 4, &gHandlerMemory};
}

} // namespace

/// Reads a part of the stream in pieces, since records are small and lie close together.
class KNyxFieldList::KPieceReader
{
public:
    /// The bytes are the whole part when it is in memory already.
    KPieceReader(KChainedFile& stream, long begin, long end, std::string_view bytes = {})
        : mStream(stream), mPieceEnd(begin + long(bytes.size())), mEnd(bytes.empty() ? end : mPieceEnd)
    {
        // With the bytes given, mPieceEnd equals mEnd, so Peek finds nothing to load and leaves
        // the stream alone.
        if (bytes.empty())
            mStream.SetPosition(begin);
        else
            mPiece = bytes;
    }

    // The stream stands at mPieceEnd, ahead of the reader by what is left: with 100 bytes left of
    // a piece that ends at 16384, the position is 16284.
    long GetPosition() const { return mPieceEnd - long(mPiece.size()); }
    // Moves forward only: a position before the current one would make the count of bytes to drop
    // wrap around.
    void SetPosition(long position)
    {
        if (position <= mPieceEnd) {
            mPiece.remove_prefix(size_t(position - GetPosition()));
            return;
        }
        mStream.SetPosition(position);
        mPieceEnd = position;
        mPiece = {mBuffer, 0};
    }

    /// The bytes that come next: at least count, up to the size of a piece, unless the end is nearer.
    std::string_view Peek(size_t count)
    {
        // What is left moves to the front, so a record that crosses the end of a piece becomes
        // contiguous. Views from an earlier Peek are invalid after this. The read goes on from
        // mPieceEnd, so nothing else may move the stream while a reader is at work.
        if (mPiece.size() < count && mPieceEnd < mEnd) {
            std::memmove(mBuffer, mPiece.data(), mPiece.size());
            size_t room = std::min(sizeof mBuffer - mPiece.size(), size_t(mEnd - mPieceEnd));
            size_t loaded = mStream.Read(mBuffer + mPiece.size(), room);
            mPiece = {mBuffer, mPiece.size() + loaded};
            mPieceEnd += long(loaded);
        }
        return mPiece;
    }

    bool Read(char* buffer, size_t count)
    {
        // What the piece holds is copied, and the remainder goes from the stream straight into the
        // caller's buffer, so long values do not pass through the piece.
        size_t present = mPiece.copy(buffer, count);
        mPiece.remove_prefix(present);
        size_t loaded = present < count ? mStream.Read(buffer + present, count - present) : 0;
        mPieceEnd += long(loaded);
        return present + loaded == count;
    }

private:
    KChainedFile& mStream;
    char mBuffer[16 << 10];
    std::string_view mPiece{mBuffer, 0}; // what is left of it
    long mPieceEnd;
    const long mEnd;
};

KNyxFieldInstance& KNyxField::AddInstance()
{
    // Blocks double: at counts of 1, 2 and 4 it adds room for 1, 2 and 4 more. Instances never
    // move, so pointers to them such as mRecord stay valid. A count of 0 is not a single bit, so
    // the first instance gets no block here.
    if (std::has_single_bit(mCount)) {
        const size_t size = mCount * sizeof(KNyxFieldInstance);
        mBlocks.push_back(
            static_cast<KNyxFieldInstance*>(mBlocks.get_allocator().resource()->allocate(size)));
    }
    ++mCount;
    return *new (GetInstance(mCount - 1)) KNyxFieldInstance;
}

// Nothing is read yet. SetPositionToFirstBlock may still narrow the range before Parse.
KNyxFieldList::KNyxFieldList(KChainedFile& stream, long begin, long end, bool isBinary, bool isSwapped)
    : mStream(stream), mBegin(begin), mEnd(end), mIsBinary(isBinary), mIsSwapped(isSwapped),
      mMemory(MakeMemory(mFirstMemory, end - begin))
{}

bool KNyxFieldList::Parse(KPassedRecords* passed)
{
    try {
        if (mIsBinary ? !BinaryParse(passed) : !AsciiParse())
            return false;
        // The pointers are taken when no more fields will be added. They follow the order of the
        // map, so an index counts fields by name and not by their place in the file.
        mOrder.reserve(mFields.size());
        for (auto& [name, field] : mFields)
            mOrder.push_back(&field);
    } catch (const std::bad_alloc&) {
        return false;
    }
    ResetPosition();
    return true;
}

bool KNyxFieldList::BinaryParse(KPassedRecords* passed)
{
    // A child list of a loaded block has its bytes already. A short read leaves fewer bytes than
    // the range, and the loop then fails at the first record that it cannot load.
    if (const size_t size = size_t(mEnd - mBegin); mBytes.empty() && size <= kSmallBlock) {
        char* bytes = Allocate(size);
        mStream.SetPosition(mBegin);
        mBytes = {bytes, mStream.Read(bytes, size)};
    }
    for (KPieceReader reader(mStream, mBegin, mEnd, mBytes);;) {
        KFieldRecordHeader header;
        const long position = reader.GetPosition();
        if (!header.Load(reader.Peek(KFieldRecordHeader::kMaximumSize), mIsSwapped))
            return false;
        if (header.IsLast()) {
            // At the top level the range may reach beyond the list, so its end is corrected here.
            // An inner list has to end exactly where its record does.
            const long end = position + long(KFieldRecordHeader::kSize);
            if (mLevel > 1 && end != mEnd) // a part of the file was lost, and is zeros
                return false;
            mEnd = end;
            return true;
        }
        // The record must lie inside the list, and its values and block inside the record: nothing is read
        // twice, and no count makes more memory than the file has bytes.
        const long valuesBegin = position + header.GetSize();
        const long valuesEnd = valuesBegin + long(header.mValuesLength);
        // A value takes at least two bytes, its code and some data: 10 bytes can hold 5 values but
        // not 6. Half of a 32-bit length also fits the int that keeps the count, and a record with
        // values has at least two bytes for the look at the last one below.
        if (valuesEnd > header.mEnd || header.mEnd > mEnd || header.mValueCount > header.mValuesLength / 2)
            return false;
        // The comparison leaves out the record's first field, its end position, since equal
        // records at different places differ there. A record that was passed gets no instance.
        if (passed && !mBytes.empty()) {
            const std::string_view record = reader.Peek(0).substr(0, size_t(header.mEnd - position));
            if (passed->Has(record.substr(sizeof header.mEnd), mIsSwapped)) {
                reader.SetPosition(header.mEnd);
                continue;
            }
        }
        KNyxFieldInstance& record = AddRecord(header.mName);
        record.mValueCount = int(header.mValueCount);
        bool endsWithZero = header.mName.empty() || header.mName.back() == 0;
        reader.SetPosition(valuesBegin);
        if (header.mValueCount > 0) {
            if (!ParseValues(reader, header.mValuesLength, record))
                return false;
            // When a part was left in the file, the last byte is not known and counts as not zero.
            endsWithZero = !record.mRest && record.mValues[record.mValuesLength - 1] == 0;
        }
        if (valuesEnd < header.mEnd) {
            // The block is only noted; the jump to the record's end below passes over it.
            record.mBlock = {valuesEnd, header.mEnd};
            if (endsWithZero) {
                // The zeros of a lost part may begin here. Then nobody enters the block, since the record has
                // lost its name or a value.
                reader.SetPosition(valuesEnd);
                if (!BeginsList(reader.Peek(KFieldRecordHeader::kMaximumSize), record.mBlock, mIsSwapped))
                    return false;
            }
        }
        reader.SetPosition(header.mEnd);
    }
}

bool KNyxFieldList::ParseValues(KPieceReader& reader, uint32_t length, KNyxFieldInstance& record)
{
    // Values of a loaded block are not copied: the record points into mBytes, which live as long
    // as the list that loaded them.
    if (!mBytes.empty()) {
        const std::string_view values = reader.Peek(length).substr(0, length);
        record.mValues = values.data();
        record.mValuesLength = length;
        return values.size() == length && AreValuesSound(record);
    }
    const uint32_t headSize = length < kLargeValue ? length
                                                   : GetHeadSize(reader.Peek(kArrayHeadSize), length,
                                                                 uint32_t(record.mValueCount), mIsSwapped);
    // The head goes into memory and the place of the remainder is kept. The reader stands in the
    // middle of the values afterwards, and BinaryParse moves it on to the end of the record.
    if (headSize < length) {
        const long begin = reader.GetPosition();
        record.mRest = new (Allocate(sizeof(KFieldPlace), alignof(KFieldPlace)))
            KFieldPlace{begin + headSize, begin + length};
    }
    char* values = Allocate(headSize);
    if (headSize >= kLargeValue)
        platform::AnnounceFilling(values, headSize);
    record.mValues = values;
    record.mValuesLength = headSize;
    // Values that are partly in the file cannot be checked yet; TakeWholeValue does it after
    // loading them.
    return reader.Read(values, headSize) && (record.mRest || AreValuesSound(record));
}

/// Whether each value begins inside the record. The last one may be cut off.
bool KNyxFieldList::AreValuesSound(const KNyxFieldInstance& record) const
{
    std::string_view rest(record.mValues, record.mValuesLength);
    for (int i = 0; i < record.mValueCount; ++i) {
        uint64_t size = GetStoredValueSize(rest, mIsSwapped);
        if (size == 0)
            return false;
        // Older files hold long runs of numbers of one type.
        const char code = rest[0];
        // Passes a run without asking for the size again. With three values of code D the inner
        // loop drops two and raises i to 2, and the line behind it drops the third.
        if (code == 'D' || code == 'I') {
            for (; rest.size() > size && rest[size] == code && i + 1 < record.mValueCount; ++i)
                rest.remove_prefix(size);
        }
        rest.remove_prefix(size_t(std::min<uint64_t>(size, rest.size())));
    }
    return true;
}

/// Text is never corrupt: damage shows in what is found.
bool KNyxFieldList::AsciiParse()
{
    KFieldScanner scanner = Scan({mBegin, mEnd});
    KNyxFieldInstance* record = nullptr;
    // It grows with each value, so it takes its memory from the handlers, which get the old
    // buffers back. The list's memory receives one copy of the final size per record.
    std::pmr::string values(&gHandlerMemory);
    bool isArrayOpen = false; // the last value is an array, whose elements are the next block
    std::string_view text;
    for (;;) {
        const KFieldScanner::EToken token = scanner.Next(text);
        const bool isLast = token == KFieldScanner::eBlockEnd || token == KFieldScanner::eEnd;
        // A record is complete when the next name or the end is met, so its values are stored one
        // token late.
        if (record && (token == KFieldScanner::eName || isLast)) {
            char* copy = Allocate(values.size());
            std::memcpy(copy, values.data(), values.size());
            record->mValues = copy;
            values.clear();
            isArrayOpen = false;
        }
        if (isLast) {
            if (mLevel == 1)
                mEnding = FindEnding(scanner, token);
            return true;
        }
        mEnding = eEndsAfterLine;
        // A value or block before any name goes to a record with an empty name.
        if (token == KFieldScanner::eName || !record)
            record = &AddRecord(token == KFieldScanner::eName ? text : "");
        if (token == KFieldScanner::eValue && record->mValueCount < INT_MAX) {
            // Each value is kept with a zero behind it. An array such as "*3" also gets room for a
            // KFieldPlace, which is filled when its block follows and stays zero otherwise.
            const size_t start = values.size();
            AppendUnescaped(values, text);
            values += '\0';
            isArrayOpen = values[start] == '*';
            if (isArrayOpen)
                values.append(sizeof(KFieldPlace), '\0');
            ++record->mValueCount;
        } else if (token == KFieldScanner::eBlock) {
            KFieldPlace place{scanner.GetPosition()};
            // The scanner passes the whole block, so its records are not parsed until a child list
            // is made.
            place.mEnd = scanner.PassBlock();
            mEnding = scanner.IsBlockCutOff() ? eEndsInsideBlock : eEndsAfterBlock;
            record->mBlock = place;
            // Nothing was appended since the array, so its place is still the last thing in the
            // text. It may lie at any address there, hence the copy by bytes.
            if (isArrayOpen)
                std::memcpy(values.data() + values.size() - sizeof place, &place, sizeof place);
            isArrayOpen = false;
        }
    }
}

/// Of a whole text, behind its last record.
KNyxFieldList::EEnding KNyxFieldList::FindEnding(KFieldScanner& scanner, KFieldScanner::EToken token) const
{
    const bool isAtBrace = token == KFieldScanner::eBlockEnd;
    // This has to be asked before the loop below moves the scanner on.
    const bool isLineCutOff = mEnding == eEndsAfterLine && scanner.IsLineCutOff();
    std::string_view text;
    // Closing braces without a block are passed to see whether more follows: "A: 1 }" ends at a
    // brace, while "A: 1 } B: 2" ends too early.
    while (token == KFieldScanner::eBlockEnd)
        token = scanner.Next(text);
    return token != KFieldScanner::eEnd || scanner.HasGap() ? eEndsTooEarly
           : isAtBrace                                      ? eEndsAtBrace
           : isLineCutOff                                   ? eEndsInsideLine
                                                            : mEnding;
}

KFieldScanner KNyxFieldList::Scan(KFieldPlace place)
{
    // Made at the first scan and handed on to child lists, so one object serves the scanners of
    // all levels.
    if (!mBlockEnds)
        mBlockEnds = std::make_shared<KFieldBlockEnds>();
    return KFieldScanner(mStream, place.mBegin, place.mEnd, *mBlockEnds);
}

KNyxFieldInstance& KNyxFieldList::AddRecord(std::string_view name)
{
    // Records of one name often follow each other; then the search in the map is skipped.
    if (!mLastAdded || mLastAdded->mName != name) {
        name = name.substr(0, name.find('\0'));
        auto field = mFields.lower_bound(name);
        // Names that differ only in case share one field, which keeps the spelling met first. The
        // place found also serves as the hint for inserting.
        if (field == mFields.end() || !EqualNoCase(field->first, name)) {
            // The key and the field both view this copy, since the caller's text does not last as
            // long as the list.
            char* copy = Allocate(name.size() + 1);
            name.copy(copy, name.size());
            copy[name.size()] = 0;
            name = {copy, name.size()};
            field = mFields.try_emplace(field, name, name, &mMemory);
        }
        mLastAdded = &field->second;
    }
    return mLastAdded->AddInstance();
}

// To be called before Parse, which then reads the inside of the block instead of the whole range.
// The block has to belong to the first record, and its name has to match in case too.
bool KNyxFieldList::SetPositionToFirstBlock(std::string_view name, long& afterPosition)
try {
    if (!mIsBinary) {
        KFieldScanner scanner = Scan({mBegin, mEnd});
        std::string_view text;
        if (scanner.Next(text) != KFieldScanner::eName || text != name)
            return false;
        KFieldScanner::EToken token;
        do
            token = scanner.Next(text);
        while (token == KFieldScanner::eValue);
        // The end stays as it was, because the closing brace ends the parsing of a text block.
        // afterPosition is left alone for text.
        mBegin = scanner.GetPosition();
        mLevel = 2;
        return token == KFieldScanner::eBlock;
    }

    KPieceReader reader(mStream, mBegin, mEnd);
    KFieldRecordHeader header;
    if (!header.Load(reader.Peek(KFieldRecordHeader::kMaximumSize), mIsSwapped) || header.mName != name)
        return false;
    const long blockBegin = mBegin + header.GetSize() + long(header.mValuesLength);
    // A record without a block, or one that reaches beyond the range, is not the one that was
    // sought.
    if (blockBegin >= header.mEnd || header.mEnd > mEnd)
        return false;
    mBegin = blockBegin;
    mEnd = header.mEnd;
    mLevel = 2;

    // In an enciphered file the list ends here.
    reader.SetPosition(mEnd);
    bool isLast = header.Load(reader.Peek(KFieldRecordHeader::kMaximumSize), mIsSwapped) && header.IsLast();
    afterPosition = mEnd + (isLast ? long(KFieldRecordHeader::kSize) : 0);
    return true;
} catch (const std::bad_alloc&) {
    return false; // as Parse will find
}

KNyxFieldList* KNyxFieldList::CreateChildFieldList(KPassedRecords* passed)
{
    // A block that begins at 0 stands for none. The limit on levels keeps nested blocks from
    // growing the chain of lists without end.
    if (!mRecord || !mRecord->mBlock.mBegin || mLevel == kMaximumFieldLevels)
        return nullptr;
    // Replaces the former child together with the lists below it, so pointers to them or their
    // values end here.
    mChild.reset(
        new KNyxFieldList(mStream, mRecord->mBlock.mBegin, mRecord->mBlock.mEnd, mIsBinary, mIsSwapped));
    mChild->mParent = this;
    mChild->mLevel = mLevel + 1;
    mChild->mBlockEnds = mBlockEnds;
    // mBytes starts at mBegin: in a list from 1000, a block from 1040 to 1100 is the 60 bytes at
    // 40.
    if (!mBytes.empty())
        mChild->mBytes = mBytes.substr(size_t(mRecord->mBlock.mBegin - mBegin), mRecord->mBlock.GetSize());
    // A block that cannot be parsed looks to the caller like one that is not there.
    if (!mChild->Parse(passed))
        mChild.reset();
    return mChild.get();
}

KNyxField* KNyxFieldList::GetField(int index) const
{
    return index >= 0 && index < GetFieldCount() ? mOrder[size_t(index)] : nullptr;
}

KNyxField* KNyxFieldList::FindField(std::string_view name)
{
    if (mCurrent && mCurrent->mName == name)
        return mCurrent;
    // Few names are told apart sooner by their lengths.
    if (mOrder.size() <= 16) {
        const auto found =
            std::ranges::find_if(mOrder, [&](KNyxField* field) { return EqualNoCase(field->mName, name); });
        return found != mOrder.end() ? *found : nullptr;
    }
    auto field = mFields.find(name);
    return field == mFields.end() ? nullptr : &field->second;
}

void KNyxFieldList::SetCurrent(KNyxField* field)
{
    // Each field remembers its own instance, so returning to a field goes on where it was left,
    // but at the first value of that record. Behind the last record mRecord is null and no values
    // remain.
    mCurrent = field;
    mRecord = field ? field->GetInstance(field->mReadInstance) : nullptr;
    mNextValue = mRecord ? mRecord->mValues : nullptr;
    mRemainingCount = mRecord ? mRecord->mValueCount : 0;
}

bool KNyxFieldList::Begin(KNyxField* field)
{
    // Without a field the cursor stays where it is.
    if (field)
        SetCurrent(field);
    return field && mRecord;
}

bool KNyxFieldList::Begin(KNyxField* field, int instance)
{
    const bool isThere = field && instance >= 0 && instance < field->GetInstanceCount();
    if (isThere)
        field->mReadInstance = size_t(instance);
    // With an index out of range the cursor still moves to the field, at the instance it had, but
    // the result is false.
    return Begin(field) && isThere;
}

void KNyxFieldList::End()
{
    if (mCurrent) {
        // The next Begin with the same field finds its next record, which is how repeated names
        // are walked through.
        ++mCurrent->mReadInstance;
        SetCurrent(mCurrent);
    }
}

void KNyxFieldList::ResetPosition()
{
    mChild.reset();
    for (KNyxField* field : mOrder)
        field->mReadInstance = 0;
    SetCurrent(GetField(0));
}

char KNyxFieldList::GetValueType() const
{
    // The code is taken directly, without working out the size of the value. Text has arrays and
    // strings only, and a value that is not there counts as a string.
    if (mIsBinary && mRemainingCount > 0)
        return *mNextValue;
    char code = PeekValue().mCode;
    return code ? code : 'S';
}

KNyxFieldList::KValue KNyxFieldList::PeekValue() const
{
    if (mRemainingCount == 0)
        return {};
    if (!mIsBinary)
        return {*mNextValue == '*' ? 'a' : 'S', mNextValue};
    std::string_view stored(mNextValue, size_t(mRecord->mValues + mRecord->mValuesLength - mNextValue));
    stored = stored.substr(0, size_t(GetStoredValueSize(stored, mIsSwapped)));
    // Codes S and R have four bytes of length behind the code, so their data begins at 5. The
    // minimum covers a last value that is cut off inside that length.
    size_t begin = stored[0] == 'S' || stored[0] == 'R' ? 5 : 1;
    return {stored[0], stored.substr(std::min(begin, stored.size()))};
}

KNyxFieldList::KValue KNyxFieldList::TakeValue()
{
    KValue value = PeekValue();
    if (mRemainingCount > 0) {
        --mRemainingCount;
        // In text the zero comes next, and behind an array also its KFieldPlace.
        mNextValue = value.mData.data() + value.mData.size();
        if (!mIsBinary)
            mNextValue += 1 + (value.mCode == 'a' ? sizeof(KFieldPlace) : 0);
    }
    return value;
}

/// Brings a value that was left in the file into memory first, for good.
KNyxFieldList::KValue KNyxFieldList::TakeWholeValue()
{
    if (mRemainingCount > 0 && mRecord->mRest) {
        // Load moves the place it is given, so it gets a copy. If it throws, the record is still
        // as it was and can be tried again.
        KFieldPlace rest = *mRecord->mRest;
        const size_t headSize = mRecord->mValuesLength, size = headSize + rest.GetSize();
        char* value = Allocate(size);
        std::memcpy(value, mRecord->mValues, headSize);
        Load(rest, {value + headSize, rest.GetSize()});
        const KNyxFieldInstance whole{value, uint32_t(size), mRecord->mValueCount, nullptr, mRecord->mBlock};
        if (!AreValuesSound(whole))
            throw std::runtime_error("A list of numbers is damaged");
        const int takenCount = whole.mValueCount - mRemainingCount;
        // Values taken before are not handed out twice. They are of equal size, as GetHeadSize
        // made sure: 360000 bytes for 40000 values are 9 each, so with 3 taken the next one begins
        // at 27.
        mNextValue = value + size_t(takenCount) * (size / size_t(whole.mValueCount));
        *mRecord = whole;
    }
    return TakeValue();
}

KNyxFieldList::KArray KNyxFieldList::TakeArray()
{
    KArray array{TakeValue().mData, {}};
    // In text TakeValue has just passed the KFieldPlace, so it lies right before mNextValue; this
    // holds only if the value taken was an array. In a binary file the place is set when elements
    // were left in the file.
    if (!mIsBinary)
        std::memcpy(&array.mRest, mNextValue - sizeof array.mRest, sizeof array.mRest);
    else if (mRecord->mRest)
        array.mRest = *mRecord->mRest;
    return array;
}

void KNyxFieldList::Load(KFieldPlace& place, std::span<char> bytes)
{
    mStream.SetPosition(place.mBegin);
    if (mStream.GetPosition() != place.mBegin || mStream.Read(bytes.data(), bytes.size()) < bytes.size())
        throw std::runtime_error("The file has shrunk or cannot be read");
    // The place shrinks from the front, so repeated calls read it piece by piece: after 4096 bytes
    // a place from 1000 begins at 5096. It does not move when reading fails.
    place.mBegin += long(bytes.size());
}

} // namespace nyxsdk_cm_infra
