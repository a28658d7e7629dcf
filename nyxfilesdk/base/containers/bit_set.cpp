#include "nyxfilesdk/base/containers/bit_set.h"

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/text.h"

#include <bit>
#include <climits>
#include <cstdio>
#include <new>

namespace nyxsdk_cm_infra
{

/// The words from mStart to before mEnd.
struct KBitSet::Segment
{
    int mStart = 0;
    int mEnd = 0;
    int mRoomStart = 0;
    KArrayTemplate<uint32_t> mRoom; // the words, with zeros around them to grow into

    uint32_t& operator[](int word) const { return mRoom[word - mRoomStart]; }

    void Grow(int start, int end)
    {
        int count = mEnd - mStart;
        if (count == 0)
            mStart = mEnd = mRoomStart = start;
        start = std::min(start, mStart);
        end = std::max(end, mEnd);
        if (start < mRoomStart || end > mRoomStart + mRoom.GetCount()) {
            // Spare room on the side that grows, else a set filled word by word would copy them all each
            // time.
            int roomStart = start < mStart ? start - count : start;
            int roomEnd = end > mEnd ? end + count : end;
            KArrayTemplate<uint32_t> room;
            room.SetCount(roomEnd - roomStart);
            if (!room.GetArray())
                throw std::bad_alloc();
            std::copy_n(mRoom.GetArray() + (mStart - mRoomStart), count,
                        room.GetArray() + (mStart - roomStart));
            mRoom = std::move(room);
            mRoomStart = roomStart;
        }
        mStart = start;
        mEnd = end;
    }
};

struct KBitSet::Table
{
    KArrayTemplate<Segment> mSegments; // in ascending order, at least ten words apart
    int mSlots = 0;                    // doubles as segments come; only the statistics show it

    /// The first segment that ends behind a word.
    int Find(int64_t word) const
    {
        auto isBefore = [word](const Segment& segment) { return segment.mEnd <= word; };
        return int(std::partition_point(mSegments.begin(), mSegments.end(), isBefore) - mSegments.begin());
    }
};

KBitSet::Table& KBitSet::OwnTable()
{
    if (!mTable)
        mTable = std::make_shared<Table>();
    else if (mTable.use_count() > 1)
        mTable = std::make_shared<Table>(*mTable);
    return *mTable;
}

KBitSet::Segment& KBitSet::FindOrCreateSegment(int start, int end)
{
    // Segments that come this close to the range become one with it.
    constexpr int kMargin = 9;
    auto isNear = [](const Segment& segment, int start, int end) {
        int windowStart = std::max(start - kMargin, 0);
        return segment.mEnd > windowStart && segment.mStart < windowStart + end - start + 2 * kMargin;
    };

    Table& table = OwnTable();
    KArrayTemplate<Segment>& segments = table.mSegments;
    int index = table.Find(start - kMargin);
    if (index == segments.GetCount() || !isNear(segments[index], start, end)) {
        if (segments.InsertAt(index, Segment()) < 0)
            throw std::bad_alloc();
        if (segments.GetCount() > table.mSlots)
            table.mSlots = std::max(1, 2 * table.mSlots);
        segments[index].Grow(start, end);
        return segments[index];
    }

    Segment& grown = segments[index];
    if (start >= grown.mStart && end <= grown.mEnd)
        return grown;
    grown.Grow(start, end);
    while (index + 1 < segments.GetCount() && isNear(segments[index + 1], grown.mStart, grown.mEnd)) {
        const Segment next = segments.RemoveAt(index + 1);
        grown.Grow(next.mStart, next.mEnd);
        for (int word = next.mStart; word < next.mEnd; ++word)
            grown[word] |= next[word];
    }
    return grown;
}

void KBitSet::SetBit(int bit)
{
    if (bit < 0 || GetBit(bit))
        return;
    int word = bit >> kUnitPowerOf2;
    FindOrCreateSegment(word, word + 1)[word] |= 1u << (bit & 31);
    mBitsCount = -1;
}

bool KBitSet::GetBit(int bit) const
{
    if (!mTable || bit < 0)
        return false;
    int word = bit >> kUnitPowerOf2;
    int index = mTable->Find(word);
    if (index == mTable->mSegments.GetCount() || word < mTable->mSegments[index].mStart)
        return false;
    return mTable->mSegments[index][word] >> (bit & 31) & 1;
}

int KBitSet::GetBitsCount() const
{
    if (mBitsCount < 0) {
        mBitsCount = 0;
        if (mTable) {
            for (const Segment& segment : mTable->mSegments) {
                for (int word = segment.mStart; word < segment.mEnd; ++word)
                    mBitsCount += std::popcount(segment[word]);
            }
        }
    }
    return mBitsCount;
}

void KBitSet::Clear()
{
    mTable.reset();
    mBitsCount = -1;
}

void KBitSet::ApplyOp(kBitwiseOperation operation, const KBitSet& other)
{
    auto apply = [&](auto combine) {
        int index = 0;
        const KArrayTemplate<Segment>& others = other.mTable->mSegments;
        for (Segment& segment : OwnTable().mSegments) {
            for (int word = segment.mStart; word < segment.mEnd; ++word) {
                while (index < others.GetCount() && others[index].mEnd <= word)
                    ++index;
                bool isCovered = index < others.GetCount() && others[index].mStart <= word;
                segment[word] = combine(segment[word], isCovered ? others[index][word] : 0);
            }
        }
        mBitsCount = -1;
    };
    auto cover = [&] {
        for (const Segment& segment : other.mTable->mSegments)
            FindOrCreateSegment(segment.mStart, segment.mEnd);
    };

    bool isSame = mTable == other.mTable;
    bool isEmpty = GetBitsCount() == 0, isOtherEmpty = other.GetBitsCount() == 0;
    switch (operation) {
    case kBitwiseAnd:
        if (isSame || isEmpty)
            return;
        if (isOtherEmpty)
            return Clear();
        return apply([](uint32_t a, uint32_t b) { return a & b; });
    case kBitwiseAndNot:
        if (isSame)
            return Clear();
        if (!isEmpty && !isOtherEmpty)
            apply([](uint32_t a, uint32_t b) { return a & ~b; });
        return;
    case kBitwiseOr:
        if (isSame || isOtherEmpty)
            return;
        cover();
        return apply([](uint32_t a, uint32_t b) { return a | b; });
    case kBitwiseXor:
        if (isSame)
            return Clear();
        if (isOtherEmpty)
            return;
        cover();
        return apply([](uint32_t a, uint32_t b) { return a ^ b; });
    }
}

/// Calls visit (bit, value) until it returns false; returns whether it never did.
template <class Visit>
bool KBitSet::ForEachBit(int64_t start, const int* end, const bool* value, Visit visit) const
{
    if (!mTable)
        return true;
    const int64_t endWord = end ? (*end >> kUnitPowerOf2) + 1 : INT_MAX;
    const KArrayTemplate<Segment>& segments = mTable->mSegments;
    start = std::max<int64_t>(start, 0);
    for (int i = mTable->Find(start >> kUnitPowerOf2); i < segments.GetCount(); ++i) {
        const Segment& segment = segments[i];
        // Between the segments all bits are clear.
        int word = int(start >> kUnitPowerOf2);
        if (value && *value)
            word = std::max(word, segment.mStart);
        for (; word < std::min<int64_t>(segment.mEnd, endWord); ++word) {
            uint32_t bits = word < segment.mStart ? 0 : segment[word];
            uint32_t matches = !value ? ~0u : *value ? bits : ~bits;
            if (word == start >> kUnitPowerOf2)
                matches &= ~0u << (start & 31);
            for (; matches; matches &= matches - 1) {
                int bit = std::countr_zero(matches);
                if (!visit((word << kUnitPowerOf2) + bit, bool(bits >> bit & 1)))
                    return false;
            }
        }
        start = int64_t(segment.mEnd) << kUnitPowerOf2;
        if (end && start >= *end)
            break;
    }
    return true;
}

int KBitSet::GetNextSetBit(int bit) const
{
    int result = -1;
    const bool isSet = true;
    ForEachBit(int64_t(bit) + 1, nullptr, &isSet, [&result](int found, bool) {
        result = found;
        return false;
    });
    return result;
}

bool KBitSet::ForEachBit_FindNextSetBit(int& result, void*, const int* start, const int* end,
                                        const bool* value) const
{
    result = -1;
    return ForEachBit(start ? *start : 0, end, value, [&result](int bit, bool) {
        result = bit;
        return false;
    });
}

bool KBitSet::ForEachBit_FindFirstUnsetBit(void* result, const int* start, const int* end,
                                           const bool* value) const
{
    return ForEachBit(start ? *start : 0, end, value, [result](int bit, bool isSet) {
        if (!isSet)
            *static_cast<int*>(result) = bit;
        return isSet;
    });
}

bool KBitSet::ForEachBit_PrintBit(void* text, const int* start, const int* end, const bool* value) const
{
    return ForEachBit(start ? *start : 0, end, value, [text](int, bool isSet) {
        *static_cast<KString*>(text) += isSet ? '1' : '0';
        return true;
    });
}

void KBitSet::PrintStatistics(KString& out) const
{
    int64_t memory = 16;
    if (mTable) {
        memory += 16 + 8 * int64_t(mTable->mSlots);
        for (const Segment& segment : mTable->mSegments)
            memory += 12 + 4 * int64_t(segment.mEnd - segment.mStart);
    }
    char line[160];
    std::snprintf(line, sizeof(line), "this:%p, SegmentsCount:%d, BitsCount:%d, MemUsage:%lld bytes",
                  static_cast<const void*>(this), mTable ? mTable->mSlots : 0, GetBitsCount(),
                  static_cast<long long>(memory));
    out += line;
}

void KBitSet::Print(KString& out) const
{
    PrintStatistics(out);
    out += " {\n";
    ForEachBit_PrintBit(&out, nullptr, nullptr, nullptr);
    out += "\n}";
}

} // namespace nyxsdk_cm_infra
