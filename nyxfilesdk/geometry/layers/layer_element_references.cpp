#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/geometry/layers/layer_container.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <unordered_map>
#include <unordered_set>

// Elements whose values are materials and textures. They don't own them: others may destroy them at any time.

namespace nyxsdk_cm_infra
{

namespace
{

using KMaterials = std::vector<KNyxSurfaceMaterial*>;

/// Sets those pointers to null that lead to no object of class T. It follows none of them.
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

/// Pointers to objects of class T. Those of destroyed objects are null by the next access.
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

        const uint64_t stamp = GetEditStamp();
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

bool Contains(const KMaterials& sorted, KNyxSurfaceMaterial* material)
{
    return std::binary_search(sorted.begin(), sorted.end(), material);
}

/// Keeps an array of materials and those of the container's first node in step.
class LayerElementArrayProxyImp : public KWatchedPointers<KNyxSurfaceMaterial>
{
public:
    explicit LayerElementArrayProxyImp(const KNyxLayerElementArray& array) : mArray(array) {}

    void Lock() override
    {
        if (ShowsFormerNode())
            SetArrayCount(0);
        KWatchedPointers::Lock();
        KNyxNode* node = Update();
        if (GetArrayCount() > 0)
            return;
        mShown = node ? GetConnected<KNyxSurfaceMaterial>(*node) : KMaterials();
        if (!node || !Prepare(int(mShown.size())))
            return;
        mShownNodeId = node->GetUniqueID();
        std::ranges::copy(mShown, GetEntries().begin());
        Watch(GetEntries());
    }

    /// Whether the entries are others than those taken from the node. A write access alone doesn't tell:
    /// hosts also read through operator[].
    bool IsGiven() const { return GetArrayCount() > 0 && !std::ranges::equal(GetEntries(), mShown); }

    void ShowAs(const LayerElementArrayProxyImp& source)
    {
        mShown = source.mShown;
        mShownNodeId = source.mShownNodeId;
    }

    void Unlock() override
    {
        KNyxNode* node = Update();
        if (node && ConnectFirst<KNyxSurfaceMaterial>(*node, GetEntries()))
            Remember(*node);
    }

private:
    KNyxNode* GetNode() const { return mContainer ? mContainer->GetDstObject<KNyxNode>() : nullptr; }

    /// What was only taken from another node gives way to the materials of the present one.
    bool ShowsFormerNode() const
    {
        const KNyxNode* node = GetNode();
        return node && node->GetUniqueID() != mShownNodeId && !IsGiven() && node->GetMaterialCount() > 0 &&
               !mArray.IsInUse();
    }

    void Remember(const KNyxNode& node)
    {
        mNodeId = node.GetUniqueID();
        mNodeUpdateId = node.GetUpdateId();
        mNodeMaterials = GetConnected<KNyxSurfaceMaterial>(node);
        std::sort(mNodeMaterials.begin(), mNodeMaterials.end());
    }

    /// Drops materials that have left the node since the last time. Returns the node.
    KNyxNode* Update()
    {
        KNyxNode* node = GetNode();
        if (!node)
            return nullptr;
        if (mNodeId != node->GetUniqueID()) {
            Remember(*node);
        } else if (mNodeUpdateId != node->GetUpdateId()) {
            KMaterials old = std::move(mNodeMaterials);
            Remember(*node);
            for (KNyxSurfaceMaterial*& entry : GetEntries()) {
                if (Contains(old, entry) && !Contains(mNodeMaterials, entry))
                    entry = nullptr;
            }
        }
        return node;
    }

    const KNyxLayerElementArray& mArray;
    // What the entries were filled with, and from which node
    KMaterials mShown;
    uint64_t mShownNodeId = UINT64_MAX;
    // The node as it was at the last access
    uint64_t mNodeId = UINT64_MAX;
    int mNodeUpdateId = 0;
    KMaterials mNodeMaterials; // sorted by address
};

} // namespace

void CopyShownMaterials(KNyxLayerElementArray& copy, const KNyxLayerElementArray& source)
{
    auto* to = dynamic_cast<LayerElementArrayProxyImp*>(copy.GetImplementation());
    auto* from = dynamic_cast<const LayerElementArrayProxyImp*>(source.GetImplementation());
    if (to && from && !from->IsGiven())
        to->ShowAs(*from);
}

KNyxLayerElementMaterial::LayerElementArrayProxy::LayerElementArrayProxy(ENyxType type)
    : KNyxLayerElementArrayTemplate<KNyxSurfaceMaterial*>(type)
{
    SetImplementation(new LayerElementArrayProxyImp(*this));
}

void KNyxLayerElementMaterial::LayerElementArrayProxy::SetContainer(KNyxLayerContainer* container)
{
    if (auto* materials = dynamic_cast<LayerElementArrayProxyImp*>(GetImplementation()))
        materials->SetContainer(container);
}

bool KNyxLayerElementMaterial::WasGivenMaterials() const
{
    const auto* materials = dynamic_cast<const LayerElementArrayProxyImp*>(mDirectArray->GetImplementation());
    return !materials || materials->IsGiven();
}

void KNyxLayerElementMaterial::AllocateArrays()
{
    KNyxLayerElementTemplate::AllocateArrays();
    mDirectArray = std::make_unique<LayerElementArrayProxy>(mDirectArray->GetValueType());
}

void KNyxLayerElementMaterial::SetOwner(KNyxLayerContainer* owner)
{
    KNyxLayerElementTemplate::SetOwner(owner);
    static_cast<LayerElementArrayProxy&>(*mDirectArray).SetContainer(owner);
}

void KNyxLayerElementMaterial::DropLostReferences(std::span<void*> references) const
{
    DropLost<KNyxSurfaceMaterial>(
        GetOwner(), {reinterpret_cast<KNyxSurfaceMaterial**>(references.data()), references.size()});
}

void KNyxLayerElementTexture::AllocateArrays()
{
    KNyxLayerElementTemplate::AllocateArrays();
    mDirectArray->SetImplementation(new KWatchedPointers<KNyxTexture>);
}

void KNyxLayerElementTexture::SetOwner(KNyxLayerContainer* owner)
{
    KNyxLayerElementTemplate::SetOwner(owner);
    if (auto* textures = dynamic_cast<KWatchedPointers<KNyxTexture>*>(mDirectArray->GetImplementation()))
        textures->SetContainer(owner);
}

void KNyxLayerElementTexture::DropLostReferences(std::span<void*> references) const
{
    DropLost<KNyxTexture>(GetOwner(),
                          {reinterpret_cast<KNyxTexture**>(references.data()), references.size()});
}

} // namespace nyxsdk_cm_infra
