/*
 * Collects the nodes of a search with their materials, textures and videos, and picks out those
 * whose names are already taken. ApplyRecursive loads the names of the scene and of earlier finds,
 * runs the search of the base class, and drops the names again. CheckNode passes a node and the
 * objects on its geometry to one KMet for each kind, where Add makes the decision. The arrays of
 * finds last from one search to the next, until Reset. Generic nodes are compared separately, by
 * name alone.
 */
#include "nyxfilesdk/scene/duplicate_name_finder.h"

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"
#include "nyxfilesdk/utilities/images/video.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Calls the function with the element of each channel but the normal maps; whether any call answered true.
template <class Function>
bool AskTextureElements(const KNyxGeometry& geometry, Function function)
{
    // The calls go on after a true answer, because the function also records what it meets. It
    // gets null for a channel without textures and has to cope with that.
    bool result = false;
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (int channel : kNodeTextureOrder) {
            if (channel != KNyxLayerElement::eNormalMapTextures)
                result |= function(layer->GetTextures(KNyxLayerElement::ELayerElementType(channel)));
        }
    }
    return result;
}

/// Those that the element holds itself.
std::vector<KNyxTexture*> GetTextures(const KNyxLayerElementTexture* element)
{
    // An element that is missing or does not use its direct array gives an empty list, and null
    // entries are dropped, so callers can use each pointer as it is.
    if (!element || !element->UsesDirectArray())
        return {};
    const KNyxLockedArray<KNyxTexture* const> all(element->GetDirectArray());
    std::vector<KNyxTexture*> textures(all.begin(), all.end());
    std::erase(textures, nullptr);
    return textures;
}

} // namespace

// The names are taken anew from the objects found earlier, so one that was renamed between two
// searches counts under its new name.
template <class T>
void KNyxNodeFinderDuplicateName::KMet<T>::Begin(const KNyxScene* scene)
{
    for (int i = 0; const T* member = scene ? scene->GetSrcObject<T>(i) : nullptr; ++i)
        sceneNames.insert(member->GetName());
    for (T* object : all) {
        names.insert(object->GetName());
        known.insert(object);
    }
}

// The sets hold views of names, not copies, so they must not outlast the search: objects may be
// renamed or deleted after it.
template <class T>
void KNyxNodeFinderDuplicateName::KMet<T>::End()
{
    sceneNames.clear();
    names.clear();
    known.clear();
}

/// Returns whether the name was there before. Of objects that belong together only one counts as a duplicate
/// of another object; the names of the scene always count.
template <class T>
bool KNyxNodeFinderDuplicateName::KMet<T>::Add(T* object, bool isChecked, bool hasDuplicate)
{
    // If "Red" and "Blue" on one node were both met before, "Red" is a duplicate and "Blue", with
    // hasDuplicate now true, is not. If the scene has a "Blue", it counts as well.
    const std::string_view name = object->GetName();
    const bool isDuplicate =
        isChecked && (sceneNames.contains(name) || (!hasDuplicate && names.contains(name)));
    if (isDuplicate)
        duplicates.Add(object);
    // With the check on, an object is listed once; with it off, each time it is met.
    if (known.insert(object).second || !isChecked)
        all.Add(object);
    // Comes after the comparison, or each object would be a duplicate of itself.
    names.insert(name);
    return isDuplicate;
}

void KNyxNodeFinderDuplicateName::SetState(int index, bool on)
{
    // Any other index is ignored, as it would lie outside mStates.
    if (index >= eNodes && index <= eGenericNodes)
        mStates[index] = on;
}

bool KNyxNodeFinderDuplicateName::GetState(int index) const
{
    return index >= eNodes && index <= eGenericNodes && mStates[index];
}

// The scene and the states stay as they are; only the finds are forgotten.
void KNyxNodeFinderDuplicateName::Reset()
{
    KNyxNodeFinder::Reset();
    mNodes = {};
    mMaterials = {};
    mTextures = {};
    mVideos = {};
    mGenericNodes = {};
}

void KNyxNodeFinderDuplicateName::ApplyRecursive(KNyxNode& node)
{
    mMaterials.Begin(mScene);
    mTextures.Begin(mScene);
    mVideos.Begin(mScene);
    mNodes.Begin(nullptr); // only those below the root node count
    if (KNyxNode* root = mScene ? mScene->GetRootNode() : nullptr) {
        KNyxNodeWalk walk(*root);
        // Steps over the root node, so its name is not taken.
        walk.Next();
        while (const KNyxNode* sceneNode = walk.Next())
            mNodes.sceneNames.insert(sceneNode->GetName());
    }

    KNyxNodeFinder::ApplyRecursive(node);
    mNodes.End();
    mMaterials.End();
    mTextures.End();
    mVideos.End();
}

// All checks run even after a duplicate, as each fills the arrays of its own kind. A node without
// a geometry is compared by its name alone.
bool KNyxNodeFinderDuplicateName::CheckNode(KNyxNode& node)
{
    bool hasDuplicate = CheckNodeName(node);
    if (const KNyxGeometry* geometry = node.GetGeometry()) {
        hasDuplicate |= CheckMaterialName(*geometry, node);
        hasDuplicate |= CheckTextureName(*geometry);
        hasDuplicate |= CheckVideoName(*geometry);
    }
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckNodeName(KNyxNode& node) { return mNodes.Add(&node, mStates[eNodes]); }

// The layers only decide whether to look: the materials come from the node, and only if an element
// uses its direct array. One duplicate by an earlier name counts for all layers together.
bool KNyxNodeFinderDuplicateName::CheckMaterialName(const KNyxGeometry& geometry, const KNyxNode& node)
{
    bool hasDuplicate = false;
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        const KNyxLayerElementMaterial* element = layer->GetMaterials();
        if (!element || !element->UsesDirectArray())
            continue;
        for (int j = 0; auto* material = node.GetSrcObject<KNyxSurfaceMaterial>(j); ++j)
            hasDuplicate |= mMaterials.Add(material, mStates[eMaterials], hasDuplicate);
    }
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckTextureName(const KNyxGeometry& geometry)
{
    return AskTextureElements(geometry,
                              [this](auto* element) { return CheckLayerElementTextureName(element); });
}

// Each element starts without a duplicate, so two channels of one geometry can each report one.
bool KNyxNodeFinderDuplicateName::CheckLayerElementTextureName(const KNyxLayerElementTexture* element)
{
    bool hasDuplicate = false;
    for (KNyxTexture* texture : GetTextures(element))
        hasDuplicate |= mTextures.Add(texture, mStates[eTextures], hasDuplicate);
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckVideoName(const KNyxGeometry& geometry)
{
    return AskTextureElements(geometry,
                              [this](auto* element) { return CheckLayerElementVideoName(element); });
}

bool KNyxNodeFinderDuplicateName::CheckLayerElementVideoName(const KNyxLayerElementTexture* element)
{
    bool hasDuplicate = false;
    for (const KNyxTexture* texture : GetTextures(element)) {
        // A texture without a video is passed over; of several videos the first one counts.
        if (auto* video = texture->GetSrcObject<KNyxVideo>())
            hasDuplicate |= mVideos.Add(video, mStates[eVideos], hasDuplicate);
    }
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckGenericNodeName(const char* name)
{
    if (!name || !mStates[eGenericNodes])
        return false;
    // A node of the scene takes precedence over those that the caller added. What goes to the
    // duplicates is the node that already has the name. With a null name or the state off, nothing
    // is looked up.
    KNyxGenericNode* found = mScene ? mScene->GetGenericNode(name) : nullptr;
    for (KNyxGenericNode* node : mGenericNodes.all) {
        if (!found && KString::ViewOf(name) == node->GetName())
            found = node;
    }
    if (found)
        mGenericNodes.duplicates.Add(found);
    return found;
}

} // namespace nyxsdk_cm_infra
