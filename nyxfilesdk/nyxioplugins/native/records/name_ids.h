#pragma once

#include <cstdint>
#include <memory_resource>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Ids by names. Files name their objects in about the same order each time, so the names lie in that of the
/// first time, and only the slots of their hashes are spread over the memory.
class KNameIds
{
public:
    /// 0 for a new name, whose id is to be set. Valid until the next call.
    long long& operator[](std::string_view name)
    {
        if (2 * mNames.size() >= mSlots.size())
            Grow();
        const auto hash = uint32_t(std::hash<std::string_view>()(name));
        size_t slot = FindSlot(hash);
        for (; mSlots[slot].number != 0; slot = GetNext(slot)) {
            KName& known = mNames[mSlots[slot].number - 1];
            if (mSlots[slot].hash == hash && known.text == name)
                return known.id;
        }
        char* text = static_cast<char*>(mTexts.allocate(name.size() + 1, 1));
        name.copy(text, name.size());
        mNames.push_back({{text, name.size()}, 0});
        mSlots[slot] = {hash, uint32_t(mNames.size())};
        return mNames.back().id;
    }

private:
    struct KName
    {
        std::string_view text;
        long long id;
    };
    struct KSlot
    {
        uint32_t hash = 0;
        uint32_t number = 0; // of the name, from 1; 0 in a free one
    };

    size_t FindSlot(uint32_t hash) const { return hash & (mSlots.size() - 1); }
    size_t GetNext(size_t slot) const { return (slot + 1) & (mSlots.size() - 1); }

    void Grow()
    {
        std::vector<KSlot> former(2 * mSlots.size());
        former.swap(mSlots);
        for (const KSlot& moved : former) {
            size_t slot = FindSlot(moved.hash);
            while (moved.number != 0 && mSlots[slot].number != 0)
                slot = GetNext(slot);
            if (moved.number != 0)
                mSlots[slot] = moved;
        }
    }

    std::vector<KName> mNames;
    std::vector<KSlot> mSlots = std::vector<KSlot>(1024); // a power of two
    std::pmr::monotonic_buffer_resource mTexts;
};

} // namespace nyxsdk_cm_infra
