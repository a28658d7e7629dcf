#pragma once

#include "nyxfilesdk/base/memory/small_blocks.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/fields/field_scanner.h"

#include <bit>
#include <cstdint>
#include <map>
#include <memory>
#include <memory_resource>
#include <span>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

class KChainedFile;
class KPassedRecords;

/// A part of the file.
struct KFieldPlace
{
    long mBegin = 0;
    long mEnd = 0;
    size_t GetSize() const { return size_t(mEnd - mBegin); }
};

/// One record: its values as they were stored, and where its block lies.
struct KNyxFieldInstance
{
    // In the text form each value is a text with its final zero. Behind one that begins with "*", an array,
    // stands the KFieldPlace of its elements.
    const char* mValues = nullptr;
    uint32_t mValuesLength = 0; // of the binary form
    int mValueCount = 0;
    /// A large array or a long list of numbers of one type stays in the file until someone asks for it, when
    /// a binary record holds nothing else. The values then are only its head, and this is the place of the
    /// rest.
    KFieldPlace* mRest = nullptr;
    KFieldPlace mBlock; // begins at 0 when there is none
};

/// The records of one name, in the order of the file.
class KNyxField
{
public:
    KNyxField(std::string_view name, std::pmr::memory_resource* memory) : mName(name), mBlocks(memory) {}

    int GetInstanceCount() const { return int(mCount); }
    KNyxFieldInstance* GetInstance(size_t index) const
    {
        if (index >= mCount)
            return nullptr;
        return index == 0 ? &mFirst : &mBlocks[std::bit_width(index) - 1][index - std::bit_floor(index)];
    }
    KNyxFieldInstance& AddInstance();

    const std::string_view mName; // of the first record; ends with a zero
    size_t mReadInstance = 0;

private:
    // Most names have one record. Each block is as large as all before it together, so that no record ever
    // moves.
    mutable KNyxFieldInstance mFirst;
    std::pmr::vector<KNyxFieldInstance*> mBlocks;
    size_t mCount = 0;
};

/// The records of one block of a field file, and the place up to which they are read. Blocks inside it are
/// read when they are entered.
///
/// All that it gives out lives as long as the list. Reading throws when memory runs out or the file does not
/// give what it had before: see KNyxImpl::ReadFromBlock.
class KNyxFieldList : public KSmallBlock
{
public:
    /// The block lies between the two positions.
    KNyxFieldList(KChainedFile& stream, long begin, long end, bool isBinary, bool isSwapped);

    /// False when the block is corrupt or too large for the memory. Small binary ones leave out what is
    /// passed.
    bool Parse(KPassedRecords* passed = nullptr);
    /// What the last record of a text is like. Nothing else tells where a text was cut off.
    enum EEnding {
        eEndsAfterLine,
        eEndsInsideLine,
        eEndsInsideBlock,
        eEndsAfterBlock,
        eEndsAtBrace, // one that ends no block: records lie outside of their own, or nothing is wrong
        eEndsTooEarly // more follows such a brace, or a part was lost in the middle
    };
    EEnding GetEnding() const { return mEnding; }
    /// Behind the list in a binary file.
    long GetEnd() const { return mEnd; }
    /// Before Parse: narrows the list to the block of its first record. False when that has another name or
    /// no block. The position is then the one behind the record in a binary file.
    bool SetPositionToFirstBlock(std::string_view name, long& afterPosition);

    // The blocks inside: one at a time.

    /// Reads the block of the current record. Null when it has none or is corrupt.
    KNyxFieldList* CreateChildFieldList(KPassedRecords* passed);
    void DeleteChildFieldList() { mChild.reset(); }
    KNyxFieldList* GetParentFieldList() const { return mParent; }

    // The records. Fields are in the order of their names, which ignore the case of ASCII letters.

    int GetFieldCount() const { return int(mOrder.size()); }
    KNyxField* GetField(int index) const;
    KNyxField* FindField(std::string_view name);
    /// Makes it the current field, and this or the next instance that was not read its current one. False
    /// when there is none.
    bool Begin(KNyxField* field);
    bool Begin(KNyxField* field, int instance);
    void End();
    void ResetPosition();

    // The current record and its next value. A missing value reads as 0. The conversions stand in
    // field_reader.cpp.

    const KNyxFieldInstance* GetCurrent() const { return mRecord; }
    int GetRemainingCount() const { return mRemainingCount; }
    char GetValueType() const;
    template <class Number>
    Number Read();
    /// See ReadFieldValues.
    template <class T>
    void ReadRun(T* items, size_t count, int size, int width);
    const char* ReadText();
    /// Null for other values than texts and raw bytes.
    void* ReadRaw(int& size);

    // For the reader of arrays.

    /// An array behind its code: what is in memory of it, and what is still in the file.
    struct KArray
    {
        std::string_view mData;
        KFieldPlace mRest;
    };
    /// The next value must be one.
    KArray TakeArray();
    bool IsSwapped() const { return mIsSwapped; }
    /// Reads the first bytes of the place, which then begins behind them.
    void Load(KFieldPlace& place, std::span<char> bytes);
    KFieldScanner Scan(KFieldPlace place);
    char* Allocate(size_t size, size_t alignment = 1)
    {
        return static_cast<char*>(mMemory.allocate(size, alignment));
    }

private:
    /// A value without its code and length. The file may end before the value does.
    struct KValue
    {
        char mCode = 0;
        std::string_view mData;
    };

    class KPieceReader;
    bool BinaryParse(KPassedRecords* passed);
    bool ParseValues(KPieceReader& reader, uint32_t length, KNyxFieldInstance& record);
    bool AsciiParse();
    EEnding FindEnding(KFieldScanner& scanner, KFieldScanner::EToken token) const;
    KNyxFieldInstance& AddRecord(std::string_view name);
    bool AreValuesSound(const KNyxFieldInstance& record) const;
    void SetCurrent(KNyxField* field);
    KValue PeekValue() const;
    KValue TakeValue();
    KValue TakeWholeValue();
    template <class T>
    size_t ReadPlain(const char* values, T* items, size_t count, int size, int width) const;

    KChainedFile& mStream;
    long mBegin;
    long mEnd;
    const bool mIsBinary;
    const bool mIsSwapped;
    KNyxFieldList* mParent = nullptr;
    size_t mLevel = 1;
    std::unique_ptr<KNyxFieldList> mChild;
    /// A small binary list is read at once, with the blocks inside it, and its records point into these
    /// bytes.
    std::string_view mBytes;

    alignas(std::max_align_t) char mFirstMemory[1536]; // all that most blocks need
    std::pmr::monotonic_buffer_resource mMemory;
    std::pmr::map<std::string_view, KNyxField, KNoCaseOrder> mFields{&mMemory};
    std::pmr::vector<KNyxField*> mOrder{&mMemory};
    KNyxField* mLastAdded = nullptr;
    std::shared_ptr<KFieldBlockEnds> mBlockEnds; // of the whole text

    EEnding mEnding = eEndsAfterLine;

    KNyxField* mCurrent = nullptr;
    KNyxFieldInstance* mRecord = nullptr; // the current field's, while one is left
    const char* mNextValue = nullptr;
    int mRemainingCount = 0; // values of the record
};

} // namespace nyxsdk_cm_infra
