/*
 * Copies the textures that feed the material channels of a node into layer elements of its
 * geometry, and can take them off again. KTextureAssigner decides for each node whether its
 * geometry can be converted, reads which material each polygon has, and hands the flattened inputs
 * of these materials to KTextureLayers. That class picks layers and UV sets for them and writes
 * the polygon indices last. The converter then disconnects the channels that layers cover wherever
 * their material is used. KTexturesInLayers instead records the UV sets first, converts, and puts
 * everything back when it is destroyed.
 */
#include "nyxfilesdk/scene/conversion/textures_in_layers.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/layer_textures.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <array>
#include <climits>
#include <deque>
#include <map>
#include <set>
#include <unordered_set>

// Textures of materials on the layers of geometries: the way back from material_converter.cpp. For hosts the
// textures move there for good. For a write they stay on their materials as well, and leave the layers again.

namespace nyxsdk_cm_infra
{

using namespace texturing;

namespace
{

/// The textures that a layered texture shows, from the bottom up. It may contain others, and by a fault in a
/// file itself.
void AddInputs(const KNyxLayeredTexture& layered, KInputs& inputs, std::vector<const KNyxTexture*>& path,
               int& patience)
{
    // The path holds just the textures around this one, so a texture inside itself ends the
    // descent, while one may still appear twice side by side. The patience is shared by the whole
    // descent: without it, textures that each contain the next one twice would double the calls at
    // every level, to over a million after 20 levels.
    if (--patience < 0 || std::ranges::find(path, &layered) != path.end())
        return;
    path.push_back(&layered);
    for (const KInput& input : GetInputs(layered)) {
        if (const auto* inner = KNyxCast<KNyxLayeredTexture>(input.texture))
            AddInputs(*inner, inputs, path, patience);
        else
            inputs.push_back(input);
    }
    path.pop_back();
}

/// What feeds a channel of a material; null for nothing.
KNyxTexture* GetTexture(const KNyxProperty& property)
{
    // A layered texture wins over a plain one that is connected as well. The converter and
    // HasMoved rely on this same choice to name the one source that moves.
    KNyxTexture* layered = property.GetSrcObject<KNyxLayeredTexture>();
    return layered ? layered : property.GetSrcObject<KNyxTexture>();
}

/// All textures that feed a channel of a material, from the bottom up.
KInputs GetInputs(const KNyxProperty& property)
{
    KNyxTexture* texture = property.IsValid() ? GetTexture(property) : nullptr;
    if (!texture)
        return {};
    const auto* layered = KNyxCast<KNyxLayeredTexture>(texture);
    // A plain texture counts as a single translucent input.
    if (!layered)
        return {{texture, KNyxTexture::eTranslucent}};
    KInputs inputs;
    std::vector<const KNyxTexture*> path;
    // Enough for 1000 visits to layered textures, repeats included; the inputs of further ones are
    // left out.
    int patience = 1000;
    AddInputs(*layered, inputs, path, patience);
    return inputs;
}

/// Fills the layers of a geometry that has no textures there yet.
class KTextureLayers
{
public:
    KTextureLayers(KNyxGeometry& geometry, size_t materialCount);
    /// Puts the textures on layers for all polygons of the material, one above the other.
    void Add(const KInputs& inputs, ELayerElementType type, size_t material);
    // To be called once, after the last Add: it writes the indices from the tables that Add fills,
    // and puts back the UV sets that no texture took.
    void Finish(const KPolygonIndices& materials);

private:
    struct KUVSet
    {
        KNyxLayerElementUV* element;
        // Once this is true, a further use of the set needs a copy of the element.
        bool isPlaced = false;
    };

    KUVSet* FindUVSet(const KNyxTexture& texture);
    int FindLayer(const KInput& input, ELayerElementType type, const KUVSet* set, size_t material,
                  int lowest);
    void PlaceUVSet(KNyxLayer& layer, ELayerElementType type, KUVSet& set);

    KNyxGeometry& mGeometry;
    size_t mMaterialCount;
    std::vector<KUVSet> mUVSets; // those of the diffuse channel, taken off their layers, then all others
    /// For each element the indices of its textures by the material of a polygon, from no material on.
    std::map<KNyxLayerElementTexture*, std::vector<int>> mTextures;
};

KTextureLayers::KTextureLayers(KNyxGeometry& geometry, size_t materialCount)
    : mGeometry(geometry), mMaterialCount(materialCount)
{
    // The diffuse sets leave their layers, so that Add can put each where its texture goes. Finish
    // returns the rest.
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        if (layer->GetUVs())
            mUVSets.push_back({layer->GetUVs()});
        layer->SetUVs(nullptr);
    }
    // The sets of other channels stay where they are and so count as placed. As this loop comes
    // second, the diffuse sets stand first in the list and win if a name occurs twice.
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (ELayerElementType channel : layer->GetUVSetChannels())
            mUVSets.push_back({layer->GetUVs(channel), true});
    }
}

void KTextureLayers::Add(const KInputs& inputs, ELayerElementType type, size_t material)
{
    // Each input must lie above the one before, or the order of blending would change. If the
    // first goes to layer 0, the search for the second starts at layer 1, even if layer 0 would
    // suit it.
    int lowest = 0;
    for (const KInput& input : inputs) {
        KUVSet* set = FindUVSet(*input.texture);
        const int index = FindLayer(input, type, set, material, lowest);
        lowest = index + 1;
        KNyxLayer& layer = *mGeometry.GetLayer(index);
        // If the layer already has coordinates for this channel, they bear the name of the set, as
        // FindLayer accepts no others.
        if (set && !layer.GetUVs(type))
            PlaceUVSet(layer, type, *set);
        KNyxLayerElementTexture* element = layer.GetTextures(type);
        if (!element) {
            element = KNyxLayerElementTexture::Create(&mGeometry, "");
            element->SetReferenceMode(Element::eIndexToDirect);
            element->SetBlendMode(KNyxLayerElementTexture::EBlendMode(input.blendMode));
            layer.SetTextures(type, element);
            // Slot 0 stands for polygons without a material, and -1 for no texture. With two
            // materials the table starts as {-1, -1, -1}, and the first texture of material 1
            // makes it {-1, -1, 0}.
            mTextures[element].assign(mMaterialCount + 1, -1);
        }
        auto& textures = element->GetDirectArray();
        // Materials with the same texture share one entry of the direct array.
        const int known = textures.Find(input.texture);
        mTextures[element][material + 1] = known >= 0 ? known : textures.Add(input.texture);
    }
}

/// A name that no set has stands for the first set.
KTextureLayers::KUVSet* KTextureLayers::FindUVSet(const KNyxTexture& texture)
{
    const KString name = texture.UVSet.Get();
    for (KUVSet& set : mUVSets) {
        if (name == set.element->GetName())
            return &set;
    }
    // Null only if the geometry has no sets at all; the texture then goes to a layer without
    // coordinates for its channel.
    return mUVSets.empty() ? nullptr : &mUVSets.front();
}

/// The first layer, from the lowest on, with room for the texture and no other coordinates than its set.
int KTextureLayers::FindLayer(const KInput& input, ELayerElementType type, const KUVSet* set, size_t material,
                              int lowest)
{
    // The blend mode belongs to the whole element, so only materials whose textures blend alike
    // can share it, each with its own slot. Textures of materials 0 and 1 with equal modes and
    // sets fit on one layer; with different modes they need two. The lookup in mTextures relies on
    // the geometry having had no texture elements before: Add has made a table for each one found
    // here.
    for (int i = lowest; KNyxLayer* layer = mGeometry.GetLayer(i); ++i) {
        const KNyxLayerElementUV* placed = layer->GetUVs(type);
        KNyxLayerElementTexture* element = layer->GetTextures(type);
        if ((!placed || (set && KString::ViewOf(set->element->GetName()) == placed->GetName())) &&
            (!element || (mTextures[element][material + 1] == -1 &&
                          int(element->GetBlendMode()) == int(input.blendMode))))
            return i;
    }
    return mGeometry.CreateLayer();
}

// The original element is placed once, for a diffuse texture. Further uses get copies under the
// same name, by which FindLayer knows the set again.
void KTextureLayers::PlaceUVSet(KNyxLayer& layer, ELayerElementType type, KUVSet& set)
{
    KNyxLayerElementUV* element = set.element;
    // Other channels get copies: some files hold the diffuse one alone.
    if (set.isPlaced || type != Element::eDiffuseTextures) {
        element = KNyxLayerElementUV::Create(&mGeometry, element->GetName());
        *element = *set.element;
    } else {
        set.isPlaced = true;
    }
    layer.SetUVs(element, type);
}

void KTextureLayers::Finish(const KPolygonIndices& materials)
{
    for (const auto& [element, textures] : mTextures) {
        // A single value holds for the whole geometry; otherwise there is one for each polygon.
        element->SetMappingMode(materials.values.size() > 1 ? Element::eByPolygon : Element::eAllSame);
        element->GetIndexArray().Resize(int(materials.values.size()));
        // Material -1 falls on slot 0 and gets no texture: the materials {0, 1, -1} with the table
        // {-1, 0, 2} give the indices {0, 2, -1}. The array needs its full size beforehand, as the
        // results are written in place.
        std::ranges::transform(materials.values, KNyxLockedArray<int>(element->GetIndexArray()).begin(),
                               [&](int material) { return textures[size_t(material + 1)]; });
    }
    for (const auto& [element, isPlaced] : mUVSets) {
        if (isPlaced)
            continue;
        // A diffuse set that no texture used goes to the lowest layer without one, or to a new
        // layer, so that its coordinates are not lost.
        int i = 0;
        while (mGeometry.GetLayer(i) && mGeometry.GetLayer(i)->GetUVs())
            ++i;
        if (!mGeometry.GetLayer(i))
            mGeometry.CreateLayer();
        mGeometry.GetLayer(i)->SetUVs(element);
    }
}

// Layers belong to the geometry, so textures put there show on all nodes that share it. Hence each
// of these nodes must have the same materials.
bool HaveAllNodes(const KNyxGeometry& geometry, const KMaterials& materials)
{
    for (int i = 0; const KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i) {
        if (GetConnected<KNyxSurfaceMaterial>(*node) != materials)
            return false;
    }
    return true;
}

bool HasTexture(const KNyxSurfaceMaterial& material)
{
    for (int channel = 0; channel < kChannelCount; ++channel) {
        if (!GetInputs(FindChannel(material, channel)).empty())
            return true;
    }
    return false;
}

// Converts geometries node by node and notes which materials the layers cover. One node that shows
// a material without such layers is enough to keep its textures in place, so ListMovedChannels
// gives the final answer only after the last Convert.
class KTextureAssigner
{
public:
    /// Layers can show the textures of only one of the nodes that share a geometry.
    enum EShared { eAsInFirstNode, eOnlyIfAlike };

    explicit KTextureAssigner(EShared shared = eAsInFirstNode) : mShared(shared) {}
    /// Leaves the materials as they are.
    bool Convert(KNyxScene& scene);
    bool Convert(const KNyxNode& node, bool isForItAlone = false);
    /// The channels of materials whose textures only the layers need to have.
    std::vector<KNyxProperty> ListMovedChannels() const;

private:
    EShared mShared;
    std::set<std::pair<KNyxSurfaceMaterial*, int>> mPlaced; // with the channels whose textures are on layers
    std::set<KNyxSurfaceMaterial*> mStillUsed;              // where no layers show their textures
    std::map<const KNyxGeometry*, KMaterials> mConverted;   // with the materials that it was done for
};

bool KTextureAssigner::Convert(KNyxScene& scene)
{
    KArrayTemplate<KNyxNode*> nodes;
    scene.FillNodeArray(nodes);
    bool isGood = true;
    for (const KNyxNode* node : nodes) {
        // A failure does not end the loop: the other geometries are converted all the same.
        if (node->GetGeometry())
            isGood &= Convert(*node);
    }
    return isGood;
}

std::vector<KNyxProperty> KTextureAssigner::ListMovedChannels() const
{
    std::vector<KNyxProperty> channels;
    for (const auto& [material, channel] : mPlaced) {
        if (!mStillUsed.contains(material))
            channels.push_back(FindChannel(*material, channel));
    }
    return channels;
}

bool KTextureAssigner::Convert(const KNyxNode& node, bool isForItAlone)
{
    KNyxGeometry& geometry = *node.GetGeometry();
    const KLoadedContent content(geometry);
    const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(node);
    const int materialCount = int(materials.size());
    const bool hasTextures = HasTextures(geometry);
    // Stands for the last material on the whole geometry: with three materials it is the index 2,
    // with none it is -1, for no material. It is used as it is when a node is converted alone and
    // its geometry has no material elements, since ReadMaterials is then not called.
    KPolygonIndices indices = {{materialCount - 1}};
    // In this mode the second node of a geometry leaves it as the first one made it, and nodes
    // that differ in their materials keep it from being converted.
    const bool isLeftAlone =
        mShared == eOnlyIfAlike && (mConverted.contains(&geometry) || !HaveAllNodes(geometry, materials));
    const bool isConvertible = !hasTextures && !isLeftAlone &&
                               ((isForItAlone && geometry.GetLayerCount(Element::eMaterials) == 0) ||
                                ReadMaterials(geometry, isForItAlone ? INT_MAX : materialCount, indices));
    // Some materials may have left the node, and others with the geometry may have more.
    std::ranges::replace_if(
        indices.values, [=](int index) { return index >= materialCount; }, -1);
    if (isConvertible)
        mConverted[&geometry] = materials;
    // For a geometry that was not converted, the lookup adds an empty list, which differs from
    // that of a node with materials, so these count as still used. They do so too if the node has
    // several geometries, because only the one from GetGeometry is converted.
    if (mConverted[&geometry] != materials || node.GetSrcObjectCount<KNyxGeometry>() > 1)
        mStillUsed.insert(materials.begin(), materials.end());
    // Leaving the geometry as it is counts as success if it had textures before, has no material
    // elements, was converted for the same materials, or if none of the materials has a texture.
    if (!isConvertible) {
        return hasTextures || geometry.GetLayerCount(Element::eMaterials) == 0 ||
               mConverted[&geometry] == materials ||
               std::ranges::none_of(materials, [](auto* material) { return HasTexture(*material); });
    }

    KTextureLayers layers(geometry, materials.size());
    std::vector<char> isDone(materials.size() + 1); // from no material on
    isDone[0] = true;
    // Each material that a polygon uses is added once, in the order of the polygons: {1, 1, -1, 0}
    // adds material 1, then 0. Slot 0 is marked beforehand, so that -1 never serves as an index
    // into the materials.
    for (int index : indices.values) {
        if (isDone[size_t(index + 1)])
            continue;
        isDone[size_t(index + 1)] = true;
        KNyxSurfaceMaterial* material = materials[size_t(index)];
        for (int channel = 0; channel < kChannelCount; ++channel) {
            const KInputs inputs = GetInputs(FindChannel(*material, channel));
            layers.Add(inputs, GetType(channel), size_t(index));
            // Materials that no polygon uses do not get here, so they are not listed as moved and
            // keep their textures.
            if (!inputs.empty())
                mPlaced.insert({material, channel});
        }
    }
    layers.Finish(indices);
    return true;
}

} // namespace

bool KNyxMaterialConverter::AssignTexturesToLayerElements(KNyxScene& scene)
{
    KTextureAssigner assigner(KTextureAssigner::eOnlyIfAlike);
    const bool isGood = assigner.Convert(scene);
    // Which materials are still used is known only after the whole scene. The textures are listed
    // before the property is disconnected, since it no longer leads to them afterwards.
    for (KNyxProperty& property : assigner.ListMovedChannels()) {
        // On a layer, a texture that ignores the material takes its place.
        for (KNyxTexture* texture : GetTexturesOf(property))
            texture->UseMaterial.Set(true);
        property.DisconnectSrcObject(GetTexture(property));
    }
    scene.BuildMaterialLayersDirectArray();
    return isGood;
}

/// Undoes itself.
struct KTexturesInLayers::KChanges
{
    using KUVSets = std::array<KNyxLayerElementUV*, kChannelCount>;

    // The body runs before the members are destroyed, so the entries of contents still exist while
    // the layers are restored.
    ~KChanges()
    {
        for (const auto& [geometry, layers] : uvSets)
            Restore(*geometry, layers);
        for (const auto& [node, count] : textureCounts) {
            // The textures connected since the count come last. Going down from the end keeps the
            // remaining indices valid: with a count of 2 and four textures now, those at 3 and 2
            // go.
            for (int i = node->GetSrcObjectCount<KNyxTexture>(); i > count; --i)
                node->DisconnectSrcObject(node->GetSrcObject<KNyxTexture>(i - 1));
        }
    }

    // Must run before the conversion, which takes the diffuse sets off their layers. Only pointers
    // are kept, so the elements themselves have to live until Restore.
    void Remember(KNyxGeometry& geometry)
    {
        std::vector<KUVSets> layers(size_t(geometry.GetLayerCount()));
        for (size_t i = 0; i < layers.size(); ++i) {
            for (int channel = 0; channel < kChannelCount; ++channel)
                layers[i][size_t(channel)] = geometry.GetLayer(int(i))->GetUVs(GetType(channel));
        }
        uvSets.emplace_back(&geometry, std::move(layers));
    }

    static void Restore(KNyxGeometry& geometry, const std::vector<KUVSets>& layers)
    {
        // All sets come off the layers, but only those not remembered are destroyed, such as the
        // copies from PlaceUVSet. An original that had moved to an added layer is thus detached
        // before that layer is removed.
        ForEachChannel(geometry, [&](KNyxLayer& layer, int channel) {
            if (KNyxLayerElementTexture* textures = layer.GetTextures(GetType(channel)))
                textures->Destroy();
            KNyxLayerElementUV* set = layer.GetUVs(GetType(channel));
            auto hasSet = [&](const KUVSets& sets) { return std::ranges::find(sets, set) != sets.end(); };
            layer.SetUVs(nullptr, GetType(channel));
            if (set && std::ranges::none_of(layers, hasSet))
                set->Destroy();
        });
        // The layers left are as many as were remembered, so each row of sets finds its layer by
        // the index.
        geometry.RemoveLayersFrom(int(layers.size()));
        for (size_t i = 0; i < layers.size(); ++i) {
            for (int channel = 0; channel < kChannelCount; ++channel)
                geometry.GetLayer(int(i))->SetUVs(layers[i][size_t(channel)], GetType(channel));
        }
    }

    // A deque does not move its elements when more are added at the end.
    std::deque<KLoadedContent> contents;
    std::vector<std::pair<KNyxGeometry*, std::vector<KUVSets>>> uvSets; // by layer
    std::vector<std::pair<KNyxNode*, int>> textureCounts;
    std::set<std::pair<const KNyxObject*, int>> movedChannels; // materials with the ids of properties
};

KTexturesInLayers::KTexturesInLayers(KNyxScene& scene) : mChanges(std::make_unique<KChanges>())
{
    KArrayTemplate<KNyxNode*> nodes;
    scene.FillNodeArray(nodes);
    std::unordered_set<const KNyxGeometry*> known;
    for (KNyxNode* node : nodes) {
        KNyxGeometry* geometry = node->GetGeometry();
        if (!geometry || !known.insert(geometry).second)
            continue;
        mChanges->contents.emplace_back(*geometry);
        // The assigner leaves such a geometry alone, so there is nothing to undo. If it were
        // remembered, Restore would destroy the textures it had from the start.
        if (HasTextures(*geometry))
            continue;
        mChanges->Remember(*geometry);
        // Each node of the geometry is counted before ConnectTexturesOfNodes runs, or the
        // destructor could not tell the new textures from the old.
        for (int i = 0; KNyxNode* user = geometry->GetDstObject<KNyxNode>(i); ++i)
            mChanges->textureCounts.emplace_back(user, user->GetSrcObjectCount<KNyxTexture>());
    }
    KTextureAssigner assigner(KTextureAssigner::eOnlyIfAlike);
    assigner.Convert(scene);
    // The channels stay connected; HasMoved answers from this list instead.
    for (const KNyxProperty& property : assigner.ListMovedChannels())
        mChanges->movedChannels.emplace(property.GetNyxObject(), property.GetPropertyHandle().GetId());
    ConnectTexturesOfNodes(scene);
}

// Only the layers change here. No channels are noted as moved, so HasMoved is false for every
// property, and without a geometry there is nothing to undo.
KTexturesInLayers::KTexturesInLayers(const KNyxNode& node) : mChanges(std::make_unique<KChanges>())
{
    KNyxGeometry* geometry = node.GetGeometry();
    if (!geometry)
        return;
    mChanges->contents.emplace_back(*geometry);
    if (HasTextures(*geometry))
        return;
    mChanges->Remember(*geometry);
    KTextureAssigner().Convert(node, true);
}

// Defined here, where KChanges is complete, as the unique_ptr needs that to delete it.
KTexturesInLayers::~KTexturesInLayers() = default;

// Only the source that the converter would disconnect counts: for a textures stack that is the
// layered texture, not one of its inputs.
bool KTexturesInLayers::HasMoved(const KNyxProperty& property, const KNyxObject& source) const
{
    return mChanges->movedChannels.contains(
               {property.GetNyxObject(), property.GetPropertyHandle().GetId()}) &&
           GetTexture(property) == &source;
}

// Layered textures are replaced by the plain ones in them, from the bottom up; one that is used
// twice is listed twice.
std::vector<KNyxTexture*> GetTexturesOf(const KNyxProperty& property)
{
    std::vector<KNyxTexture*> textures;
    for (const KInput& input : GetInputs(property))
        textures.push_back(input.texture);
    return textures;
}

} // namespace nyxsdk_cm_infra
