#include "nyxfilesdk/scene/conversion/material_converter.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/layer_textures.h"
#include "nyxfilesdk/scene/conversion/material_copy.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <array>
#include <deque>
#include <map>
#include <set>
#include <unordered_set>

// Textures in the layers of geometries become textures on materials. Each polygon has a look: a material and
// a texture for each channel. All nodes that share geometries get one list of materials, one for each look,
// and their polygons the numbers in that list.

namespace nyxsdk_cm_infra
{

using namespace texturing;

bool texturing::HasTextures(KNyxGeometry& geometry)
{
    bool hasTextures = false;
    ForEachChannel(geometry, [&](const KNyxLayer& layer, int channel) {
        hasTextures |= layer.GetTextures(GetType(channel)) != nullptr;
    });
    return hasTextures;
}

KInputs texturing::GetInputs(const KNyxLayeredTexture& layered)
{
    KInputs inputs;
    for (int i = 0; KNyxTexture* texture = layered.GetSrcObject<KNyxTexture>(i); ++i) {
        inputs.push_back({texture, KNyxTexture::eTranslucent});
        layered.GetTextureBlendMode(i, inputs.back().blendMode);
    }
    return inputs;
}

KNyxLayerElementMaterial* texturing::ReadMaterials(KNyxGeometry& geometry, int materialCount,
                                                   KPolygonIndices& indices)
{
    KNyxLayer* layer = geometry.GetLayer(0);
    KNyxLayerElementMaterial* element = layer ? layer->GetMaterials() : nullptr;
    // Of the unsigned numbers, -1 becomes 0 and what is below it very large.
    auto isIndex = [=](int index) { return unsigned(index) + 1 <= unsigned(materialCount); };
    const bool isGood = element && geometry.GetLayerCount(Element::eMaterials) == 1 &&
                        indices.Read(*element, KNyxCast<KNyxMesh>(&geometry)) &&
                        element->GetIndexArray().GetCount() >= int(indices.values.size()) &&
                        std::ranges::all_of(indices.values, isIndex);
    return isGood ? element : nullptr;
}

namespace
{

// ---- Texture coordinates, which textures refer to by name

/// Brings all into the places of the diffuse channel, and each set once.
void CollectUVSets(KNyxGeometry& geometry)
{
    const int layerCount = geometry.GetLayerCount();
    std::vector<KNyxLayerElementUV*> found;
    for (int channel = 0; channel < kChannelCount; ++channel) {
        for (int i = 0; i < layerCount; ++i) {
            KNyxLayer* layer = geometry.GetLayer(i);
            KNyxLayerElementUV* set = layer->GetUVs(GetType(channel));
            if (!set)
                continue;
            const auto same = std::ranges::find_if(
                found, [set](const KNyxLayerElementUV* other) { return other == set || *other == *set; });
            if (same == found.end()) {
                found.push_back(set);
                continue;
            }
            layer->SetUVs(nullptr, GetType(channel));
            if (*same != set)
                set->Destroy();
        }
    }
    for (int i = 0; i < layerCount; ++i) {
        KNyxLayer* layer = geometry.GetLayer(i);
        for (int channel = 1; channel < kChannelCount; ++channel) {
            KNyxLayerElementUV* set = layer->GetUVs(GetType(channel));
            if (!set)
                continue;
            layer->SetUVs(nullptr, GetType(channel));
            (layer->GetUVs() ? geometry.GetLayer(geometry.CreateLayer()) : layer)->SetUVs(set);
        }
    }
}

// ---- The conversion

/// The texture of each channel; null for none.
using KTextures = std::array<KNyxTexture*, kChannelCount>;

/// What polygons look like: one of the materials that their node has had, and the textures over it.
struct KLook
{
    int material;
    KTextures textures;
    auto operator<=>(const KLook&) const = default;
};

/// All looks, in the order of their first polygons. The new materials of the nodes have this order too.
class KLooks
{
public:
    int Add(const KLook& look)
    {
        const auto [place, isNew] = mPlaces.try_emplace(look, int(mLooks.size()));
        if (isNew)
            mLooks.push_back(look);
        return place->second;
    }
    auto begin() const { return mLooks.begin(); }
    auto end() const { return mLooks.end(); }

private:
    std::vector<KLook> mLooks;
    std::map<KLook, int> mPlaces;
};

/// Pairs of numbers, numbered in the order of their first use.
class KPairs
{
public:
    /// Puts the numbers of the pairs in place of their first numbers. One that is not below the count becomes
    /// -1, and no pair.
    KPairs(std::span<int> firsts, int firstCount, std::span<const int> seconds)
    {
        // Mostly a number goes with the same one as the last time.
        std::vector<std::pair<int, int>> last(size_t(firstCount), {0, -1}); // the second number, the pair's
        std::map<std::pair<int, int>, int> numbers;
        for (size_t i = 0; i < firsts.size(); ++i) {
            if (unsigned(firsts[i]) >= unsigned(firstCount)) {
                firsts[i] = -1;
                continue;
            }
            auto& [second, number] = last[size_t(firsts[i])];
            if (second != seconds[i] || number < 0) {
                const std::pair<int, int> pair(firsts[i], seconds[i]);
                const auto [place, isNew] = numbers.try_emplace(pair, GetCount());
                if (isNew)
                    mPairs.push_back(pair);
                second = seconds[i];
                number = place->second;
            }
            firsts[i] = number;
        }
    }

    int GetCount() const { return int(mPairs.size()); }
    auto begin() const { return mPairs.begin(); }
    auto end() const { return mPairs.end(); }

private:
    std::vector<std::pair<int, int>> mPairs;
};

/// A texture element of a layer, as it was read.
struct KTextureElement
{
    bool HasTexture(int index) const { return size_t(index) < textures.size() && textures[size_t(index)]; }

    int channel;
    KNyxTexture::EBlendMode blendMode;
    const KNyxLayerElementUV* uvSet;         // null for none
    std::vector<KNyxTexture*> textures = {}; // null for one that is lost
    KPolygonIndices indices = {};
};

struct KGeometryLayers
{
    KNyxGeometry* geometry;
    bool isTextured;
    KNyxLayerElementMaterial* materialElement = nullptr; // null when the geometry is not converted
    KPolygonIndices materials = {};
    std::vector<KTextureElement> textureElements = {};
    /// What the numbers in the materials stand for: each element has paired them with its indices.
    std::vector<KPairs> pairs = {};
    /// On polygons without a material.
    bool hasBareTextures = false;
};

class KTextureConnector
{
public:
    explicit KTextureConnector(KNyxSdkManager& manager) : mManager(manager) {}
    /// The objects with that id and higher ones.
    bool Convert(KNyxScene& scene, uint64_t firstId);

private:
    bool ConvertGroup(KNyxNode& first);
    KNyxSurfaceMaterial* MakeMaterial(const KNyxNode& node) const;
    void AddMaterials(std::span<KNyxNode* const> nodes, std::span<const KGeometryLayers> geometries);
    bool Read(KGeometryLayers& layers, int materialCount) const;
    void Convert(KGeometryLayers& layers, int materialCount, KLooks& looks);
    void BindUVSets(KGeometryLayers& layers);
    KNyxTexture* GetCopyFor(KNyxTexture& texture, const KString& uvSet);
    void ReplaceByLooks(std::span<int> numbers, std::span<const KPairs> pairs,
                        std::span<const KTextureElement> textureElements, KLooks& looks);
    KTextures GetTextures(std::span<const KTextureElement> elements, std::span<const int> indices);
    KNyxTexture* GetTexture(KInputs inputs);
    KNyxSurfaceMaterial* GetMaterial(KNyxSurfaceMaterial& material, const KTextures& textures);
    void SetMaterials(KNyxNode& node, const KLooks& looks, const KMaterials& materialsOfGroup);

    KNyxSdkManager& mManager;
    std::unordered_set<const KNyxObject*> mSeen;  // nodes and geometries
    std::unordered_set<const KNyxObject*> mBound; // textures that have the name of their coordinates
    // What was made, for all nodes to share
    std::map<std::pair<KNyxTexture*, KString>, KNyxTexture*> mCopies; // for other coordinates
    std::map<KInputs, KNyxTexture*> mLayeredTextures;
    std::map<std::pair<KNyxSurfaceMaterial*, KTextures>, KNyxSurfaceMaterial*> mMaterials;
    std::vector<KNyxObjectPtr<KNyxSurfaceMaterial>> mBareMaterials; // whose copies polygons without one get
    int mLayeredTextureNumber = 0;
};

bool KTextureConnector::Convert(KNyxScene& scene, uint64_t firstId)
{
    for (int i = 0; KNyxGeometry* geometry = scene.GetGeometry(i); ++i) {
        if (geometry->GetUniqueID() >= firstId)
            ConnectMaterials(*geometry);
    }
    KArrayTemplate<KNyxNode*> nodes;
    scene.FillNodeArray(nodes);
    bool isGood = true;
    for (KNyxNode* node : nodes) {
        if (node->GetUniqueID() >= firstId && node->GetGeometry() && mSeen.insert(node).second)
            isGood &= ConvertGroup(*node);
    }
    return isGood;
}

/// Nodes may share geometries, and a node may have several: one list of materials has to suit them all.
bool KTextureConnector::ConvertGroup(KNyxNode& first)
{
    std::vector<KNyxNode*> nodes = {&first};
    std::vector<KGeometryLayers> geometries;
    std::deque<KLoadedContent> contents;
    bool isTextured = false;
    for (size_t i = 0; i < nodes.size(); ++i) {
        for (int j = 0; KNyxGeometry* geometry = nodes[i]->GetSrcObject<KNyxGeometry>(j); ++j) {
            if (!mSeen.insert(geometry).second)
                continue;
            contents.emplace_back(*geometry);
            const bool isSubdiv = geometry->GetAttributeType() == KNyxNodeAttribute::eSubdiv;
            geometries.push_back({geometry, !isSubdiv && HasTextures(*geometry)});
            isTextured |= geometries.back().isTextured;
            for (int k = 0; KNyxNode* node = geometry->GetDstObject<KNyxNode>(k); ++k) {
                if (mSeen.insert(node).second)
                    nodes.push_back(node);
            }
        }
    }
    if (!isTextured)
        return true;

    KMaterials materials;
    for (const KNyxNode* node : nodes) {
        if (node->GetMaterialCount() > int(materials.size()))
            materials = GetConnected<KNyxSurfaceMaterial>(*node);
    }
    if (materials.empty()) {
        AddMaterials(nodes, geometries);
        materials = GetConnected<KNyxSurfaceMaterial>(first);
    }

    const int materialCount = int(materials.size());
    int goodCount = 0;
    int badCount = 0;
    for (KGeometryLayers& layers : geometries) {
        if (!layers.isTextured)
            continue;
        if (Read(layers, materialCount))
            ++goodCount;
        else
            ++badCount;
    }
    if (std::ranges::any_of(geometries, &KGeometryLayers::hasBareTextures))
        materials.push_back(mBareMaterials.emplace_back(MakeMaterial(first)).get());
    if (goodCount > 0) {
        KLooks looks;
        for (KGeometryLayers& layers : geometries)
            Convert(layers, materialCount, looks);
        for (KNyxNode* node : nodes)
            SetMaterials(*node, looks, materials);
        for (const KGeometryLayers& layers : geometries) {
            for (int i = 0; KNyxLayer* layer = layers.geometry->GetLayer(i); ++i) {
                if (layer->GetMaterials()) // an empty array takes over the materials of the node
                    layer->GetMaterials()->GetDirectArray().Clear();
            }
        }
    }
    return badCount == 0;
}

/// Something to hold textures.
KNyxSurfaceMaterial* KTextureConnector::MakeMaterial(const KNyxNode& node) const
{
    return KNyxSurfacePhong::Create(&mManager, KString(node.GetName()) + "Mat");
}

/// For nodes without any.
void KTextureConnector::AddMaterials(std::span<KNyxNode* const> nodes,
                                     std::span<const KGeometryLayers> geometries)
{
    for (KNyxNode* node : nodes)
        node->AddMaterial(MakeMaterial(*node));
    for (const KGeometryLayers& layers : geometries) {
        if (!layers.isTextured)
            continue;
        KNyxLayer& layer = *layers.geometry->GetLayer(0);
        if (!layer.GetMaterials())
            layer.SetMaterials(KNyxLayerElementMaterial::Create(layers.geometry, ""));
        layer.GetMaterials()->SetReferenceMode(Element::eIndexToDirect);
        KPolygonIndices{{0}}.Write(*layer.GetMaterials());
    }
}

/// False when the layers are not laid out for a conversion.
bool KTextureConnector::Read(KGeometryLayers& layers, int materialCount) const
{
    const KNyxMesh* mesh = KNyxCast<KNyxMesh>(layers.geometry);
    KNyxLayerElementMaterial* materialElement =
        ReadMaterials(*layers.geometry, materialCount, layers.materials);
    bool isGood = materialElement;
    bool isByPolygon = layers.materials.isByPolygon;
    ForEachChannel(*layers.geometry, [&](const KNyxLayer& layer, int channel) {
        const KNyxLayerElementTexture* element = layer.GetTextures(GetType(channel));
        if (!element || element->GetDirectArray().GetCount() == 0)
            return;
        const int blendMode = element->GetBlendMode();
        const KNyxLayerElementUV* own = layer.GetUVs(GetType(channel));
        KTextureElement read = {channel,
                                KNyxTexture::EBlendMode(blendMode <= KNyxTexture::eModulate2 ? blendMode : 0),
                                own ? own : layer.GetUVs()};
        for (KNyxTexture* texture : KNyxLockedArray<KNyxTexture* const>(element->GetDirectArray()))
            read.textures.push_back(texture);
        isGood = isGood && read.indices.Read(*element, mesh);
        isByPolygon |= read.indices.isByPolygon;
        layers.textureElements.push_back(std::move(read));
    });
    if (!isGood)
        return false;

    auto spread = [&](KPolygonIndices& indices) {
        if (isByPolygon && !indices.isByPolygon)
            indices = {std::vector<int>(size_t(mesh->GetPolygonCount()), indices.values[0]), true};
    };
    spread(layers.materials);
    for (KTextureElement& element : layers.textureElements) {
        spread(element.indices);
        for (size_t i = 0; i < element.indices.values.size(); ++i) {
            if (layers.materials.values[i] == -1 && element.HasTexture(element.indices.values[i]))
                layers.materials.values[i] = materialCount; // the place behind those that there are
        }
    }
    layers.hasBareTextures = std::ranges::count(layers.materials.values, materialCount) > 0;
    materialCount += layers.hasBareTextures;
    for (KTextureElement& element : layers.textureElements) {
        const KPairs& pairs =
            layers.pairs.emplace_back(layers.materials.values, materialCount, element.indices.values);
        materialCount = pairs.GetCount();
        for (const auto& [number, index] : pairs) {
            if (index != -1 && !element.HasTexture(index))
                return false;
        }
    }
    if (layers.pairs.empty()) // no element has any texture
        layers.pairs.emplace_back(layers.materials.values, materialCount, layers.materials.values);
    layers.materialElement = materialElement;
    return true;
}

void KTextureConnector::Convert(KGeometryLayers& layers, int materialCount, KLooks& looks)
{
    KNyxGeometry& geometry = *layers.geometry;
    if (!layers.materialElement) {
        // Its textures stay where they are, but its node gets other materials.
        for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
            KNyxLayerElementMaterial* element = layer->GetMaterials();
            if (!element || !element->UsesIndexArray())
                continue;
            const KNyxLockedArray<int> indices(element->GetIndexArray());
            const KPairs pairs[] = {KPairs(indices, materialCount, indices)};
            ReplaceByLooks(indices, pairs, {}, looks);
        }
        return;
    }

    BindUVSets(layers);
    mLayeredTextureNumber = 0;
    ReplaceByLooks(layers.materials.values, layers.pairs, layers.textureElements, looks);
    layers.materials.Write(*layers.materialElement);

    ForEachChannel(geometry, [](KNyxLayer& layer, int channel) {
        if (KNyxLayerElementTexture* element = layer.GetTextures(GetType(channel))) {
            layer.SetTextures(GetType(channel), nullptr);
            element->Destroy();
        }
    });
    CollectUVSets(geometry);
}

/// A texture names one set of coordinates only, and keeps the first name. Another mesh gives its set that
/// name, if it can. Else the texture gets a copy there.
void KTextureConnector::BindUVSets(KGeometryLayers& layers)
{
    KNyxGeometry& geometry = *layers.geometry;
    NameUVSets(geometry);
    std::set<KString> names, used; // of the sets, and of those that a texture has named here
    auto forEachSet = [&](auto function) {
        ForEachChannel(geometry, [&](KNyxLayer& layer, int channel) {
            if (KNyxLayerElementUV* set = layer.GetUVs(GetType(channel)))
                function(*set);
        });
    };
    forEachSet([&](const KNyxLayerElementUV& set) { names.insert(set.GetName()); });

    auto bind = [&](KNyxTexture& texture, const KString& setName) {
        if (mBound.insert(&texture).second)
            texture.UVSet.Set(setName);
        const KString name = texture.UVSet.Get();
        if (name != setName && (names.contains(name) || used.contains(setName))) {
            used.insert(setName);
            return GetCopyFor(texture, setName);
        }
        if (name != setName) {
            forEachSet([&, former = setName](KNyxLayerElementUV& set) {
                if (former == set.GetName())
                    set.SetName(name);
            });
            names.erase(setName);
            names.insert(name);
        }
        used.insert(name);
        return &texture;
    };
    // Textures that already name coordinates come first, so that a picture on many meshes stays one texture.
    std::vector<std::pair<KNyxTexture**, const KNyxLayerElementUV*>> places;
    for (KTextureElement& element : layers.textureElements) {
        for (KNyxTexture*& texture : element.textures) {
            if (texture && element.uvSet)
                places.emplace_back(&texture, element.uvSet);
        }
    }
    std::ranges::stable_partition(places, [&](auto place) { return mBound.contains(*place.first); });
    for (auto [texture, set] : places)
        *texture = bind(**texture, set->GetName());
}

/// It has all that is connected to the texture.
KNyxTexture* KTextureConnector::GetCopyFor(KNyxTexture& texture, const KString& uvSet)
{
    KNyxTexture*& copy = mCopies[{&texture, uvSet}];
    if (copy)
        return copy;
    copy = texture.TypedClone(nullptr, KNyxObject::eCloneCopy);
    if (!copy) {
        copy = &texture;
        return copy;
    }
    CloneSources(texture.GetRootProperty(), copy->GetRootProperty(), {}, [](const KNyxProperty&) {
        return KCloneSource{{}, true}; // unless Clone has connected it
    });
    CopyPropertyConnections(texture, *copy);
    copy->UVSet.Set(uvSet);
    mBound.insert(copy);
    return copy;
}

/// Replaces the number of each polygon, which the last pairs have given it, by that of its look.
void KTextureConnector::ReplaceByLooks(std::span<int> numbers, std::span<const KPairs> pairs,
                                       std::span<const KTextureElement> textureElements, KLooks& looks)
{
    std::vector<int> lookNumbers = {-1}; // from no material on
    std::vector<int> indices(pairs.size());
    for (int number = 0; number < pairs.back().GetCount(); ++number) {
        int material = number;
        for (size_t i = pairs.size(); i-- > 0;)
            std::tie(material, indices[i]) = pairs[i].begin()[material];
        lookNumbers.push_back(looks.Add({material, GetTextures(textureElements, indices)}));
    }
    for (int& number : numbers)
        number = lookNumbers[size_t(number + 1)];
}

KTextures KTextureConnector::GetTextures(std::span<const KTextureElement> elements,
                                         std::span<const int> indices)
{
    std::array<KInputs, kChannelCount> inputs;
    for (size_t i = 0; i < elements.size(); ++i) {
        const auto& [channel, blendMode, uvSet, textures, values] = elements[i];
        if (const int index = indices[i]; index >= 0)
            inputs[size_t(channel)].push_back({textures[size_t(index)], blendMode});
    }
    KTextures textures = {};
    for (size_t channel = 0; channel < inputs.size(); ++channel) {
        if (!inputs[channel].empty())
            textures[channel] = GetTexture(std::move(inputs[channel]));
    }
    return textures;
}

/// One texture that stands for all. Equal stacks of textures give the same.
KNyxTexture* KTextureConnector::GetTexture(KInputs inputs)
{
    KNyxTexture* bottom = inputs.front().texture;
    const auto* layered = KNyxCast<KNyxLayeredTexture>(bottom);
    const bool isAlone = inputs.size() == 1;
    if (isAlone && !layered)
        return bottom;
    if (layered) {
        const KInputs own = GetInputs(*layered);
        inputs.erase(inputs.begin());
        inputs.insert(inputs.begin(), own.begin(), own.end());
    }
    KNyxTexture*& texture = mLayeredTextures[inputs];
    if (texture)
        return texture;
    if (isAlone) {
        texture = bottom;
        return texture;
    }

    const KString name = KString("NewLayeredTexture") + mLayeredTextureNumber++;
    KNyxLayeredTexture* made = KNyxLayeredTexture::Create(&mManager, name);
    for (int i = 0; i < int(inputs.size()); ++i) {
        made->ConnectSrcObject(inputs[size_t(i)].texture);
        made->SetTextureBlendMode(i, inputs[size_t(i)].blendMode);
    }
    texture = made;
    return texture;
}

/// A copy with all that is connected to the material, in which the textures replace those of their channels.
KNyxSurfaceMaterial* CopyMaterial(const KNyxSurfaceMaterial& material, const KTextures& textures)
{
    KNyxSurfaceMaterial* copy = CopyMaterial(material, nullptr);
    for (int channel = 0; copy && channel < kChannelCount; ++channel) {
        if (KNyxTexture* texture = textures[size_t(channel)]) {
            // Where the class lacks the channel, a property without a value holds the texture.
            const char* name = GetTextureChannel(GetType(channel)).materialProperty;
            KNyxProperty property = KNyxProperty::Create(copy, name, DTReferenceObject);
            property.DisconnectAllSrcObject(KNyxTexture::ClassId);
            property.ConnectSrcObject(texture);
        }
    }
    return copy;
}

/// The material itself when there are no textures, else a copy of it.
KNyxSurfaceMaterial* KTextureConnector::GetMaterial(KNyxSurfaceMaterial& material, const KTextures& textures)
{
    if (textures == KTextures())
        return &material;
    KNyxSurfaceMaterial*& copy = mMaterials[{&material, textures}];
    if (!copy)
        copy = CopyMaterial(material, textures);
    return copy ? copy : &material;
}

void KTextureConnector::SetMaterials(KNyxNode& node, const KLooks& looks, const KMaterials& materialsOfGroup)
{
    const KMaterials former = GetConnected<KNyxSurfaceMaterial>(node);
    KMaterials materials;
    for (const KLook& look : looks) {
        const size_t index = size_t(look.material);
        materials.push_back(
            GetMaterial(index < former.size() ? *former[index] : *materialsOfGroup[index], look.textures));
    }
    node.RemoveAllMaterials();
    node.DisconnectAllSrcObject(KNyxTexture::ClassId);
    for (KNyxSurfaceMaterial* material : materials) {
        if (node.AddMaterial(material) < 0) // a node has each only once, and the indices count on all
            node.AddMaterial(CopyMaterial(*material, {}));
    }
    for (KNyxSurfaceMaterial* material : former) {
        // One that no polygon had stays in the scene: no copy has taken its place.
        const auto copy = mMaterials.lower_bound({material, {}});
        const bool isReplaced = copy != mMaterials.end() && copy->first.first == material;
        KNyxScene* scene = material->GetScene();
        if (!scene || !isReplaced || material->GetDstObject<KNyxNode>())
            continue;
        // Sets and properties that have named it get the copy.
        const KNyxProperty root = material->GetRootProperty();
        for (int i = 0; copy->second && i < root.GetDstCount(); ++i) {
            if (KNyxProperty user = root.GetDst(i);
                (!user.IsRoot() || !KNyxCast<KNyxDocument>(user.GetNyxObject())) &&
                !user.IsConnectedSrcObject(copy->second)) // as its shaders are
                user.ConnectSrcObject(copy->second);
        }
        scene->RemoveMaterial(material);
    }
}

} // namespace

void NameUVSets(KNyxGeometry& geometry)
{
    std::map<KString, const KNyxLayerElementUV*> names;
    std::vector<KNyxLayerElementUV*> unnamed;
    std::vector<std::pair<KNyxLayerElementUV*, const KNyxLayerElementUV*>> copies; // of these
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (ELayerElementType type : layer->GetUVSetChannels()) {
            KNyxLayerElementUV* set = layer->GetUVs(type);
            if (*set->GetName()) {
                const auto [first, isNew] = names.try_emplace(set->GetName(), set);
                if (isNew || *first->second == *set)
                    continue;
            }
            const auto same = std::ranges::find_if(
                unnamed, [set](const KNyxLayerElementUV* other) { return other == set || *other == *set; });
            if (same == unnamed.end())
                unnamed.push_back(set);
            else
                copies.emplace_back(set, *same);
        }
    }
    int number = 0;
    for (KNyxLayerElementUV* set : unnamed) {
        while (names.contains(KString("UVSet") + number))
            ++number;
        set->SetName(KString("UVSet") + number++);
    }
    for (const auto& [copy, set] : copies)
        copy->SetName(KString(set->GetName()));
}

KNyxMaterialConverter::KNyxMaterialConverter(KNyxSdkManager& manager, KNyxSurfaceMaterial*)
    : mManager(manager)
{}

bool KNyxMaterialConverter::ConnectTexturesToMaterials(KNyxScene& scene)
{
    return KTextureConnector(mManager).Convert(scene, 0);
}

bool ConnectNewTexturesToMaterials(KNyxScene& scene, uint64_t firstId)
{
    return KTextureConnector(*scene.GetNyxSdkManager()).Convert(scene, firstId);
}

} // namespace nyxsdk_cm_infra
