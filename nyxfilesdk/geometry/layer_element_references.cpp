/*
 * Keeps the pointers in material and texture elements in line with the objects that still exist.
 * The material array gets an implementation whose Lock and Unlock work with the container's first
 * node: Lock fills an empty array from the node's materials, and Unlock connects the array's
 * materials to the node in the array's order. Both go through Update first, which compares the
 * node with a remembered list and sets lost entries to null. Without a container or a node,
 * nothing is matched and the entries stay as they are.
 */
#include "nyxfilesdk/geometry/layer_container.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connected_objects.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/surface_material.h"
#include "nyxfilesdk/scene/texture.h"

// Elements whose values are materials and textures. They don't own them, so each pointer may be out of date.

namespace nyxsdk_cm_infra
{

namespace
{

using KMaterials = std::vector<KNyxSurfaceMaterial*>;

/// Sets those pointers to null that lead to no object of class T.
template <class T>
void DropLost(const KNyxLayerContainer* container, std::span<T*> references)
{
    // The references may dangle, so they are compared by address and never followed. One pass over
    // the manager's objects collects the wanted ones, and whatever isn't among them becomes null.
    // Positions don't change, so indices into the array keep their meaning.
    std::vector<T*> found;
    std::vector<T*> wanted(references.begin(), references.end());
    std::sort(wanted.begin(), wanted.end());
    const KNyxSdkManager* manager = container ? container->GetNyxSdkManager() : nullptr;
    for (int i = 0, count = KNyxGetManagerSrcCount<T>(manager); i < count; ++i) {
        T* object = KNyxGetManagerSrc<T>(manager, i);
        if (std::binary_search(wanted.begin(), wanted.end(), object))
            found.push_back(object);
    }
    std::sort(found.begin(), found.end());
    for (T*& reference : references) {
        if (!std::binary_search(found.begin(), found.end(), reference))
            reference = nullptr;
    }
}

bool Contains(const KMaterials& sorted, KNyxSurfaceMaterial* material)
{
    return std::binary_search(sorted.begin(), sorted.end(), material);
}

/// Keeps an array of materials and those of the container's first node in step.
class LayerElementArrayProxyImp : public LayerElementArrayImp
{
public:
    LayerElementArrayProxyImp() : LayerElementArrayImp(sizeof(KNyxSurfaceMaterial*)) {}
    void SetContainer(const KNyxLayerContainer* container) { mContainer = container; }

    void Lock() override
    {
        KNyxNode* node = Update();
        // An array that has entries, even if all are null, isn't filled again.
        if (!node || GetArrayCount() > 0)
            return;
        KMaterials materials = GetConnected<KNyxSurfaceMaterial>(*node);
        if (Prepare(int(materials.size())))
            std::copy(materials.begin(), materials.end(), GetEntries().begin());
    }

    void Unlock() override
    {
        // The node may have changed while the array was locked, so lost entries are dropped again
        // before any is connected.
        KNyxNode* node = Update();
        if (!node)
            return;

        // The array's come first, then the others that the node had.
        KMaterials current = GetConnected<KNyxSurfaceMaterial>(*node);
        KMaterials wanted;
        // Null counts as added from the start, so empty entries are passed over like duplicates.
        // With the array [A, C, C, null] and the node's [A, B, C], wanted becomes [A, C, B].
        KMaterials added = {nullptr}; // sorted
        auto add = [&](KNyxSurfaceMaterial* material) {
            auto place = std::lower_bound(added.begin(), added.end(), material);
            if (place != added.end() && *place == material)
                return;
            added.insert(place, material);
            wanted.push_back(material);
        };
        std::ranges::for_each(GetEntries(), add);
        std::ranges::for_each(current, add);

        // The common start stays connected. The rest is taken off and connected anew, which relies
        // on new connections going to the end. For [A, B, C] and [A, C, B], kept is 1: B and C go,
        // then C and B come.
        size_t kept = size_t(std::ranges::mismatch(current, wanted).in1 - current.begin());
        for (size_t i = kept; i < current.size(); ++i)
            node->DisconnectSrcObject(current[i]);
        for (size_t i = kept; i < wanted.size(); ++i)
            node->ConnectSrcObject(wanted[i]);
        // Without this, the next Update would compare the node with the list from before these
        // connections.
        if (kept < wanted.size())
            Remember(*node);
    }

private:
    std::span<KNyxSurfaceMaterial*> GetEntries() const
    {
        return {static_cast<KNyxSurfaceMaterial**>(GetArray()), size_t(GetArrayCount())};
    }

    void Remember(const KNyxNode& node)
    {
        mNodeId = node.GetUniqueID();
        mNodeUpdateId = node.GetUpdateId();
        mNodeMaterials = GetConnected<KNyxSurfaceMaterial>(node);
        std::sort(mNodeMaterials.begin(), mNodeMaterials.end());
    }

    /// Drops materials that have left the node or died since the last time. Returns the node.
    KNyxNode* Update()
    {
        KNyxNode* node = mContainer ? mContainer->GetDstObject<KNyxNode>() : nullptr;
        if (!node)
            return nullptr;
        if (mNodeId != node->GetUniqueID()) {
            // Nobody has watched over the entries so far.
            Remember(*node);
            auto isUnknown = [this](KNyxSurfaceMaterial* entry) {
                return entry && !Contains(mNodeMaterials, entry);
            };
            // Entries that are connected to the node must exist, so the search through all of the
            // manager's objects is needed only if some other entry is there.
            if (std::ranges::any_of(GetEntries(), isUnknown))
                DropLost(mContainer, GetEntries());
        } else if (mNodeUpdateId != node->GetUpdateId()) {
            // Remember overwrites the list, so the old one is moved out first. With old {A, B} and
            // new {A}, the entries [B, C, A] become [null, C, A]: C wasn't on the node before, so
            // its absence says nothing.
            KMaterials old = std::move(mNodeMaterials);
            Remember(*node);
            for (KNyxSurfaceMaterial*& entry : GetEntries()) {
                if (Contains(old, entry) && !Contains(mNodeMaterials, entry))
                    entry = nullptr;
            }
        }
        return node;
    }

    const KNyxLayerContainer* mContainer = nullptr;
    // The node as it was at the last access
    uint64_t mNodeId = UINT64_MAX;
    int mNodeUpdateId = 0;
    KMaterials mNodeMaterials; // sorted by address
};

} // namespace

KNyxLayerElementMaterial::LayerElementArrayProxy::LayerElementArrayProxy(ENyxType type)
    : KNyxLayerElementArrayTemplate<KNyxSurfaceMaterial*>(type)
{
    SetImplementation(new LayerElementArrayProxyImp);
}

void KNyxLayerElementMaterial::LayerElementArrayProxy::SetContainer(KNyxLayerContainer* container)
{
    // The cast relies on the constructor having set this implementation.
    static_cast<LayerElementArrayProxyImp*>(GetImplementation())->SetContainer(container);
}

void KNyxLayerElementMaterial::AllocateArrays()
{
    KNyxLayerElementTemplate::AllocateArrays();
    // The base class has to make its array first, because the value type is taken from it before
    // the proxy replaces it.
    mDirectArray = std::make_unique<LayerElementArrayProxy>(mDirectArray->GetValueType());
}

void KNyxLayerElementMaterial::SetOwner(KNyxLayerContainer* owner)
{
    KNyxLayerElementTemplate::SetOwner(owner);
    // AllocateArrays must have run before, or the array isn't a proxy and the cast is wrong.
    static_cast<LayerElementArrayProxy&>(*mDirectArray).SetContainer(owner);
}

void KNyxLayerElementMaterial::DropLostReferences(std::span<void*> references) const
{
    // The span is only viewed as typed pointers, not copied, so the caller's own entries become
    // null.
    DropLost<KNyxSurfaceMaterial>(
        GetOwner(), {reinterpret_cast<KNyxSurfaceMaterial**>(references.data()), references.size()});
}

void KNyxLayerElementTexture::DropLostReferences(std::span<void*> references) const
{
    DropLost<KNyxTexture>(GetOwner(),
                          {reinterpret_cast<KNyxTexture**>(references.data()), references.size()});
}

} // namespace nyxsdk_cm_infra
