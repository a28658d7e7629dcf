#pragma once

#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/fileio/field_scanner.h"

#include <bit>
#include <cstdint>
#include <map>
#include <memory>
#include <memory_resource>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

class KChainedFile;

/// Where the elements of an array stand in the text form.
struct KTextArrayPlace
{
    long mBegin = 0;
    long mEnd = 0;
};

/// One record: its values as they were stored, and where its block lies.
struct KNyxFieldInstance
{
    // In the text form each value is a text with its final zero. Behind one that begins with "*", an array,
    // stands a KTextArrayPlace.
    const char* mValues = nullptr;
    uint32_t mValuesLength = 0; // of the binary form
    int mValueCount = 0;
    long mBlockBegin = 0; // 0 without a block
    long mBlockEnd = 0;
};

/// The records of one name, in the order of the file.
class KNyxField
{
public:
    KNyxField(std::string_view name, std::pmr::memory_resource* memory) : mName(name), mBlocks(memory) {}

    int GetInstanceCount() const { return int(mCount); }
    KNyxFieldInstance* GetInstance(size_t index) const
    {
        return index < mCount ? &mBlocks[std::bit_width(index)][index - std::bit_floor(index)] : nullptr;
    }
    KNyxFieldInstance& AddInstance();

    const std::string_view mName; // of the first record; ends with a zero
    size_t mReadInstance = 0;

private:
    // Each block is as large as all before it together, so that no record ever moves.
    std::pmr::vector<KNyxFieldInstance*> mBlocks;
    size_t mCount = 0;
};

/// The records of one block of a field file, and the place up to which they are read. Blocks inside it are
/// read when they are entered.
///
/// All that it gives out lives as long as the list. Reading throws std::bad_alloc when memory runs out.
class KNyxFieldList
{
public:
    /// The block lies between the two positions.
    KNyxFieldList(KChainedFile& stream, long begin, long end, bool isBinary, bool isSwapped);

    /// False when the block is corrupt or too large for the memory.
    bool Parse();
    /// Behind the list in a binary file.
    long GetEnd() const { return mEnd; }
    /// Before Parse: narrows the list to the block of its first record. False when that has another name or
    /// no block. The position is then the one behind the record in a binary file.
    bool SetPositionToFirstBlock(std::string_view name, long& afterPosition);

    // The blocks inside: one at a time.

    /// Reads the block of the current record. Null when it has none or is corrupt.
    KNyxFieldList* CreateChildFieldList();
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

    // The current record and its next value. A missing value reads as 0.

    const KNyxFieldInstance* GetCurrent() const { return mRecord; }
    int GetRemainingCount() const { return mRemainingCount; }
    char GetValueType() const;
    template <class Number>
    Number Read();
    const char* ReadText();
    /// Null for other values than texts and raw bytes.
    void* ReadRaw(int& size);
    /// Null for no array. One of another type stays the next value.
    template <class T>
    const T* ReadArray(int& count);

private:
    /// A value without its code and length. The file may end before the value does.
    struct KValue
    {
        char mCode = 0;
        std::string_view mData;
    };

    bool BinaryParse();
    bool AsciiParse();
    KNyxFieldInstance& AddRecord(std::string_view name);
    bool AreValuesSound(const KNyxFieldInstance& record) const;
    void SetCurrent(KNyxField* field);
    KFieldScanner Scan(long begin, long end);
    KValue PeekValue() const;
    KValue TakeValue();
    char* Allocate(size_t size, size_t alignment = 1);
    template <class T>
    const T* LoadArray(std::string_view data, int& count);
    template <class T>
    const T* ParseArray(std::string_view text, int& count);

    KChainedFile& mStream;
    long mBegin;
    long mEnd;
    const bool mIsBinary;
    const bool mIsSwapped;
    KNyxFieldList* mParent = nullptr;
    size_t mLevel = 1;
    std::unique_ptr<KNyxFieldList> mChild;

    std::pmr::monotonic_buffer_resource mMemory;
    std::pmr::map<std::string_view, KNyxField, KNoCaseOrder> mFields{&mMemory};
    std::pmr::vector<KNyxField*> mOrder{&mMemory};
    KNyxField* mLastAdded = nullptr;
    std::shared_ptr<KFieldBlockEnds> mBlockEnds; // of the whole text

    KNyxField* mCurrent = nullptr;
    const KNyxFieldInstance* mRecord = nullptr; // the current field's, while one is left
    const char* mNextValue = nullptr;
    int mRemainingCount = 0; // values of the record
};

} // namespace nyxsdk_cm_infra
