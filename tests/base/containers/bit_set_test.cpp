/*
 * Checks KBitSet through its walks and printed statistics, so that both the bits and the way they
 * are grouped into segments are covered. Set builds a set in the order given, and Bits reads it
 * back in rising order while comparing the length with the stored count. The later tests cover
 * independent copies, the bitwise operations and the walks that can stop early or be limited to a
 * range.
 */
#include "nyxfilesdk/base/containers/bit_set.h"

#include "nyxfilesdk/base/text/text.h"

#include <gtest/gtest.h>

#include <climits>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

KBitSet Set(const std::vector<int>& bits)
{
    KBitSet set;
    for (int bit : bits)
        set.SetBit(bit);
    return set;
}

// The walk ends at the first negative result, which also covers an empty set.
std::vector<int> Bits(const KBitSet& set)
{
    std::vector<int> bits;
    for (int bit = set.GetFirstSetBit(); bit >= 0; bit = set.GetNextSetBit(bit))
        bits.push_back(bit);
    EXPECT_EQ(set.GetBitsCount(), int(bits.size()));
    return bits;
}

/// The statistics without the address.
std::string Statistics(const KBitSet& set)
{
    KString text;
    set.PrintStatistics(text);
    std::string statistics(text.View());
    // Cuts off the start of the text, where the address differs from run to run.
    return statistics.substr(statistics.find("Seg"));
}

} // namespace

TEST(BitSet, KeepsBitsInSegments)
{
    const struct
    {
        // The bits are set in the first order and must come back in the second. Repeated and
        // negative ones leave no trace: 0, 5, 5, -1 gives just 0 and 5.
        std::vector<int> bits, sorted;
        const char* statistics;
    } cases[] = {
        {{}, {}, "SegmentsCount:0, BitsCount:0, MemUsage:16 bytes"},
        {{0, 5, 5, -1}, {0, 5}, "SegmentsCount:1, BitsCount:2, MemUsage:56 bytes"},
        {{0, 40}, {0, 40}, "SegmentsCount:1, BitsCount:2, MemUsage:60 bytes"},
        {{1000, 0}, {0, 1000}, "SegmentsCount:2, BitsCount:2, MemUsage:80 bytes"},
        // The third bit joins the segments of the first two; the slot stays.
        {{0, 640}, {0, 640}, "SegmentsCount:2, BitsCount:2, MemUsage:80 bytes"},
        {{0, 640, 288}, {0, 288, 640}, "SegmentsCount:2, BitsCount:3, MemUsage:144 bytes"},
        {{INT_MAX, 1 << 30, 0}, {0, 1 << 30, INT_MAX}, "SegmentsCount:4, BitsCount:3, MemUsage:112 bytes"},
    };
    for (const auto& [bits, sorted, statistics] : cases) {
        KBitSet set = Set(bits);
        EXPECT_EQ(Bits(set), sorted);
        EXPECT_EQ(Statistics(set), statistics);
        // Flipping the lowest bit gives a neighbour, such as 4 for 5 or 41 for 40, that no case
        // sets.
        for (int bit : sorted)
            EXPECT_TRUE(set.GetBit(bit) && !set.GetBit(bit ^ 1));
    }

    // Both ways of filling a set give one segment.
    KBitSet rising, falling;
    // Falling order has to extend the set at its front each time, rising order at its end.
    for (int i = 0; i < 5000; ++i) {
        rising.SetBit(i);
        falling.SetBit(4999 - i);
    }
    EXPECT_EQ(Bits(rising), Bits(falling));
    EXPECT_EQ(Statistics(rising), Statistics(falling));
}

TEST(BitSet, CopiesKeepTheirBits)
{
    KBitSet first = Set({1, 1000}), second(first);
    // A change to the copy must not reach the original, nor Clear on the original the copy.
    second.SetBit(2);
    EXPECT_EQ(Bits(first), (std::vector{1, 1000}));
    EXPECT_EQ(Bits(second), (std::vector{1, 2, 1000}));
    first.Clear();
    EXPECT_EQ(Bits(second), (std::vector{1, 2, 1000}));
}

TEST(BitSet, CombinesSets)
{
    // The sets share 3 and 5000. The rest covers neighbours (3 and 4), bits far from any in the
    // other set, and one past the end of a.
    const std::vector<int> a = {0, 3, 700, 5000}, b = {3, 4, 1100, 5000, 9000};
    const struct
    {
        kBitwiseOperation operation;
        std::vector<int> withB, withNone, withItself;
    } cases[] = {{kBitwiseAnd, {3, 5000}, {}, a},
                 {kBitwiseAndNot, {0, 700}, a, {}},
                 {kBitwiseOr, {0, 3, 4, 700, 1100, 5000, 9000}, a, a},
                 {kBitwiseXor, {0, 4, 700, 1100, 9000}, a, {}}};
    for (const auto& [operation, withB, withNone, withItself] : cases) {
        SCOPED_TRACE(operation);
        KBitSet set = Set(a), other = Set(b);
        // ApplyOp changes the left set in place, so it is refilled from a before each operand.
        set.ApplyOp(operation, other);
        EXPECT_EQ(Bits(set), withB);
        EXPECT_EQ(Bits(other), b);
        set = Set(a);
        set.ApplyOp(operation, KBitSet());
        EXPECT_EQ(Bits(set), withNone);
        set = Set(a);
        // The operand is a copy: equal in content, but a different object.
        set.ApplyOp(operation, KBitSet(set));
        EXPECT_EQ(Bits(set), withItself);
    }
}

TEST(BitSet, WalksOverBits)
{
    const KBitSet set = Set({0, 1, 2, 40, 1000});
    const bool on = true, off = false;
    const int start = 500, end = 35;
    int found = 0;
    // A walk returns false when it was stopped early, here by finding 1000, and true when it ran
    // to its end.
    EXPECT_FALSE(set.ForEachBit_FindNextSetBit(found, nullptr, &start, nullptr, &on));
    EXPECT_EQ(found, 1000);
    // Without the filter, unset bits are visited too, so the walk stops at 500 itself.
    EXPECT_FALSE(set.ForEachBit_FindNextSetBit(found, nullptr, &start, nullptr, nullptr));
    EXPECT_EQ(found, 500);
    // The start lies behind the end, so nothing is visited and found becomes -1.
    EXPECT_TRUE(set.ForEachBit_FindNextSetBit(found, nullptr, &start, &end, &on));
    EXPECT_EQ(found, -1);
    EXPECT_FALSE(set.ForEachBit_FindFirstUnsetBit(&found, nullptr, nullptr, nullptr));
    EXPECT_EQ(found, 3);

    KString text;
    EXPECT_TRUE(set.ForEachBit_PrintBit(&text, nullptr, &end, nullptr));
    // The end is rounded up to a whole 32-bit word: 35 lies in the second one, so 3 + 37 + 1 + 23
    // = 64 digits appear, with bit 40 among them.
    EXPECT_STREQ(text, (KString("111") + KString('0', 37) + "1" + KString('0', 23)));
    text.Empty();
    set.ForEachBit_PrintBit(&text, nullptr, nullptr, &off);
    // Bit 1000 lies in the word that ends at 1023, so 1024 bits are walked and the five set ones
    // are left out.
    EXPECT_EQ(text.GetLen(), 1024u - 5);

    KString empty, full;
    KBitSet().Print(empty);
    EXPECT_TRUE(empty.View().ends_with("MemUsage:16 bytes {\n\n}"));
    KBitSet ones;
    for (int i = 0; i < 64; ++i)
        ones.SetBit(i);
    ones.Print(full);
    EXPECT_TRUE(full.View().ends_with(" {\n" + std::string(64, '1') + "\n}"));
    // All 64 bits are set and the walk does not go past the stored words, so it finishes without
    // finding one.
    EXPECT_TRUE(ones.ForEachBit_FindFirstUnsetBit(&found, nullptr, nullptr, nullptr));
}
