#include "nyxfilesdk/scene/duplicate_name_finder.h"

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/surface_material.h"
#include "nyxfilesdk/scene/texture.h"
#include "nyxfilesdk/scene/texture_channels.h"

namespace nyxsdk_cm_infra
{

template <class T>
void KNyxNodeFinderDuplicateName::KMet<T>::Begin()
{
    for (T* object : all) {
        names.insert(object->GetName());
        known.insert(object);
    }
}

template <class T>
void KNyxNodeFinderDuplicateName::KMet<T>::End()
{
    sceneNames.clear();
    names.clear();
    known.clear();
}

/// Returns whether the name was there before. Of what belongs together only one object counts as a duplicate
/// of another one; the names of the scene always count.
template <class T>
bool KNyxNodeFinderDuplicateName::KMet<T>::Add(T* object, bool isChecked, bool hasDuplicate)
{
    const std::string_view name = object->GetName();
    const bool isDuplicate =
        isChecked && (sceneNames.contains(name) || (!hasDuplicate && names.contains(name)));
    if (isDuplicate)
        duplicates.Add(object);
    if (known.insert(object).second || !isChecked)
        all.Add(object);
    names.insert(name);
    return isDuplicate;
}

void KNyxNodeFinderDuplicateName::SetState(int index, bool on)
{
    if (index >= eNodes && index <= eGenericNodes)
        mStates[index] = on;
}

bool KNyxNodeFinderDuplicateName::GetState(int index) const
{
    return index >= eNodes && index <= eGenericNodes && mStates[index];
}

void KNyxNodeFinderDuplicateName::Reset()
{
    KNyxNodeFinder::Reset();
    mNodes = {};
    mMaterials = {};
    mTextures = {};
    mGenericNodes = {};
}

void KNyxNodeFinderDuplicateName::ApplyRecursive(KNyxNode& node)
{
    mNodes.Begin();
    mMaterials.Begin();
    mTextures.Begin();
    if (KNyxNode* root = mScene ? mScene->GetRootNode() : nullptr) {
        KNyxNodeWalk walk(*root);
        walk.Next();
        while (const KNyxNode* sceneNode = walk.Next())
            mNodes.sceneNames.insert(sceneNode->GetName());
    }
    for (int i = 0; const KNyxSurfaceMaterial* material = mScene ? mScene->GetMaterial(i) : nullptr; ++i)
        mMaterials.sceneNames.insert(material->GetName());
    for (int i = 0; const KNyxTexture* texture = mScene ? mScene->GetTexture(i) : nullptr; ++i)
        mTextures.sceneNames.insert(texture->GetName());

    KNyxNodeFinder::ApplyRecursive(node);
    mNodes.End();
    mMaterials.End();
    mTextures.End();
}

bool KNyxNodeFinderDuplicateName::CheckNode(KNyxNode& node)
{
    bool hasDuplicate = CheckNodeName(node);
    if (const KNyxGeometry* geometry = node.GetGeometry()) {
        hasDuplicate |= CheckMaterialName(*geometry, node);
        hasDuplicate |= CheckTextureName(*geometry);
    }
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckNodeName(KNyxNode& node) { return mNodes.Add(&node, mStates[eNodes]); }

bool KNyxNodeFinderDuplicateName::CheckMaterialName(const KNyxGeometry& geometry, const KNyxNode& node)
{
    bool hasDuplicate = false;
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        const KNyxLayerElementMaterial* element = layer->GetMaterials();
        if (!element || !element->UsesDirectArray())
            continue;
        for (int j = 0; KNyxSurfaceMaterial* material = node.GetMaterial(j); ++j)
            hasDuplicate |= mMaterials.Add(material, mStates[eMaterials], hasDuplicate);
    }
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckTextureName(const KNyxGeometry& geometry)
{
    bool hasDuplicate = false;
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (int channel : kNodeTextureOrder) {
            const auto type = KNyxLayerElement::ELayerElementType(channel);
            const KNyxLayerElementTexture* element = layer->GetTextures(type);
            if (type == KNyxLayerElement::eNormalMapTextures || !element || !element->UsesDirectArray())
                continue;
            bool isInElement = false;
            for (KNyxTexture* texture : KNyxLockedArray<KNyxTexture* const>(element->GetDirectArray()))
                isInElement |= texture && mTextures.Add(texture, mStates[eTextures], isInElement);
            hasDuplicate |= isInElement;
        }
    }
    return hasDuplicate;
}

bool KNyxNodeFinderDuplicateName::CheckGenericNodeName(const char* name)
{
    if (!name || !mStates[eGenericNodes])
        return false;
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
