#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdint>
#include <memory>

namespace nyxsdk_cm_infra
{

class KString;

enum kBitwiseOperation { kBitwiseAnd, kBitwiseAndNot, kBitwiseOr, kBitwiseXor };

/// A sparse set of numbers from 0 on, negative ones are ignored. It holds runs of words, called segments;
/// numbers close to a segment make it grow. Copies share their bits until one of them changes.
class NYXSDK_API KBitSet
{
public:
    static constexpr int kUnitPowerOf2 = 5; // a word has 2^5 bits

    KBitSet() = default;
    KBitSet(const KBitSet&) = default;
    KBitSet& operator=(const KBitSet&) = default;

    void SetBit(int bit);
    bool GetBit(int bit) const;
    // Each returns -1 when there is none.
    int GetFirstSetBit() const { return GetNextSetBit(-1); }
    int GetNextSetBit(int bit) const;
    int GetBitsCount() const;
    void Clear();
    void ApplyOp(kBitwiseOperation operation, const KBitSet& other);

    // Walks over the bits from start to end that have the given value; null stands for the first bit, the
    // last segment's last bit and either value. The end takes in its whole word.

    /// Returns false when a bit is found.
    bool ForEachBit_FindNextSetBit(int& result, void* unused, const int* start, const int* end,
                                   const bool* value) const;
    /// Returns false when a clear bit is found, and writes it to the int at result.
    bool ForEachBit_FindFirstUnsetBit(void* result, const int* start, const int* end,
                                      const bool* value) const;
    /// Appends a "1" or "0" for each bit to the KString at text.
    bool ForEachBit_PrintBit(void* text, const int* start, const int* end, const bool* value) const;

    void PrintStatistics(KString& out) const;
    void Print(KString& out) const;

private:
    struct Segment;
    struct Table;

    Table& OwnTable();
    Segment& FindOrCreateSegment(int start, int end);
    template <class Visit>
    bool ForEachBit(int64_t start, const int* end, const bool* value, Visit visit) const;

    std::shared_ptr<Table> mTable;
    mutable int mBitsCount = -1; // -1 while not counted
};

} // namespace nyxsdk_cm_infra
