#pragma once

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/geometry/layers/layer_container.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

/// Sets pointers that lead to no object of class T to null. Compares addresses only.
template <class T>
void DropLost(const KNyxLayerContainer* container, std::span<T*> references)
{
    std::unordered_set<const T*> lost(references.begin(), references.end());
    lost.erase(nullptr);
    // Mostly the node has them all, and the manager's long list needs no search.
    const KNyxNode* node = container ? container->GetNode() : nullptr;
    for (int i = 0, count = node ? node->GetSrcObjectCount<T>() : 0; i < count && !lost.empty(); ++i)
        lost.erase(node->GetSrcObject<T>(i));
    const KNyxSdkManager* manager = container ? container->GetNyxSdkManager() : nullptr;
    for (int i = 0, count = KNyxGetManagerSrcCount<T>(manager); i < count && !lost.empty(); ++i)
        lost.erase(KNyxGetManagerSrc<T>(manager, i));
    std::ranges::replace_if(
        references, [&](const T* entry) { return lost.contains(entry); }, nullptr);
}

/// Pointers to objects of class T. When an object was destroyed, its pointer is null at the next access.
template <class T>
class KWatchedPointers : public LayerElementArrayImp
{
public:
    KWatchedPointers() : LayerElementArrayImp(sizeof(T*)) {}
    void SetContainer(const KNyxLayerContainer* container) { mContainer = container; }

    void Lock() override { DropDestroyed(); }

    void Written(int first, int end) override
    {
        DropDestroyed();
        Watch(GetEntries().subspan(first, end - first));
        mLent = end == first + 1 ? first : -1;
    }

protected:
    std::span<T*> GetEntries() const { return {static_cast<T**>(GetArray()), size_t(GetArrayCount())}; }

    void Watch(std::span<T*> entries)
    {
        for (T*& entry : entries) {
            if (!entry)
                continue;
            KNyxWeakPointer<T>& watch = mWatches[entry];
            watch = entry;
            entry = watch; // null for one that is ending
        }
    }

    const KNyxLayerContainer* mContainer = nullptr;

private:
    void DropDestroyed()
    {
        if (int lent = std::exchange(mLent, -1); size_t(lent) < GetEntries().size()) {
            std::span<T*> entry = GetEntries().subspan(lent, 1);
            if (entry[0] && !mWatches.contains(entry[0])) {
                if (mContainer)
                    DropLost(mContainer, entry);
                Watch(entry);
            }
        }

        const uint64_t stamp = GetEndStamp();
        auto isDestroyed = [](const auto& watch) { return !watch.second; };
        if (std::exchange(mStamp, stamp) == stamp || std::ranges::none_of(mWatches, isDestroyed))
            return;
        for (T*& entry : GetEntries()) {
            if (auto watch = mWatches.find(entry); watch != mWatches.end())
                entry = watch->second;
        }
        std::erase_if(mWatches, isDestroyed);
    }

    std::unordered_map<const T*, KNyxWeakPointer<T>> mWatches; // by the addresses that they had
    uint64_t mStamp = 0;
    int mLent = -1; // operator[] hands out an entry that is only written after the access
};

} // namespace nyxsdk_cm_infra
