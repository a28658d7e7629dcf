#pragma once

#include "nyxfilesdk/platform/memory.h"

#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Pointers by 64-bit ids, for all objects of a scene: one flat table, so that a look-up waits for memory
/// once. An id that was never set has null.
template <class T>
class KIdMap
{
public:
    T* Find(uint64_t id) const { return id == 0 ? mOfZero : mSlots[FindSlot(id)].pointer; }

    /// Valid until the next call.
    T*& operator[](uint64_t id)
    {
        if (id == 0)
            return mOfZero;
        Reserve(mCount + 1);
        KSlot& slot = mSlots[FindSlot(id)];
        mCount += std::exchange(slot.id, id) == 0;
        return slot.pointer;
    }

    void Reserve(size_t count)
    {
        if (count + count / 2 < mSlots.size())
            return;
        const size_t size = std::bit_ceil(count + count / 2 + 1);
        std::vector<KSlot> slots;
        slots.reserve(size);
        platform::AnnounceFilling(slots.data(), size * sizeof(KSlot));
        slots.resize(size);
        for (const KSlot& slot : std::exchange(mSlots, std::move(slots))) {
            if (slot.id != 0)
                mSlots[FindSlot(slot.id)] = slot;
        }
    }

private:
    struct KSlot
    {
        uint64_t id = 0; // 0 in a free one
        T* pointer = nullptr;
    };

    /// The one with the id, or the free one where it belongs.
    size_t FindSlot(uint64_t id) const
    {
        // Ids are often addresses or follow each other. The high bits of the product depend on all of theirs.
        const uint64_t mixed = (id ^ id >> 29) * 0x9E3779B97F4A7C15;
        size_t slot = size_t(mixed >> (64 - std::countr_zero(mSlots.size())));
        while (mSlots[slot].id != id && mSlots[slot].id != 0)
            slot = (slot + 1) & (mSlots.size() - 1);
        return slot;
    }

    std::vector<KSlot> mSlots = std::vector<KSlot>(16); // a power of two
    size_t mCount = 0;
    T* mOfZero = nullptr;
};

} // namespace nyxsdk_cm_infra
