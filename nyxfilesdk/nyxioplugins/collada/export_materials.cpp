#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/layer_textures.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

#include <set>
#include <unordered_map>

// Materials, their effects, and the textures that reach these through connections or layers.

namespace nyxsdk_cm_infra
{
namespace
{

using Element = KNyxLayerElement;
using Parameter = KColladaEffectParameter;

/// In the order in which the textures of a layer are looked at.
constexpr int kLayerChannels[] = {Element::eAmbientTextures,  Element::eDiffuseTextures,
                                  Element::eEmissiveTextures, Element::eReflectionTextures,
                                  Element::eSpecularTextures, Element::eTransparentTextures};

/// Null for a channel that effects don't have.
const char* GetTextureChannelName(int channel)
{
    const auto row = std::ranges::find(kColladaEffectParameters, channel, &Parameter::channel);
    return row == kColladaEffectParameters.end() ? nullptr : row->name;
}

std::vector<KNyxTexture*> GetChannelTextures(const KNyxSurfaceMaterial& material, int channel)
{
    return GetTexturesOf(material.FindProperty(GetTextureChannel(channel).materialProperty));
}

bool HasTexture(const KNyxSurfaceMaterial* material, const KNyxTexture* texture, int channel)
{
    const std::vector<KNyxTexture*> own =
        material ? GetChannelTextures(*material, channel) : std::vector<KNyxTexture*>();
    return std::ranges::find(own, texture) != own.end();
}

/// The blend modes that layered textures give to the textures in them.
std::unordered_map<const KNyxTexture*, int> GetLayerBlendModes(const KNyxSurfaceMaterial& material,
                                                               int channel)
{
    std::unordered_map<const KNyxTexture*, int> modes;
    if (const auto* layered = material.FindProperty(GetTextureChannel(channel).materialProperty)
                                  .GetSrcObject<KNyxLayeredTexture>()) {
        for (const auto& [texture, mode] : texturing::GetInputs(*layered))
            modes[texture] = mode;
    }
    return modes;
}

/// That of the coordinates which the texture names, else of the first ones. -1 when there are none.
int FindUVLayer(const KNyxTexture& texture, const KNyxMesh& mesh)
{
    const KString name = texture.UVSet.Get();
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        if (layer->GetUVs() && name == layer->GetUVs()->GetName())
            return i;
    }
    return mesh.GetLayerIndex(0, Element::eUVs);
}

KString ToUri(KString path)
{
    path.ReplaceAll('\\', '/');
    if (path.IsEmpty())
        return path;
    if (KColladaHasDriveBar(path))
        path[1] = ':';
    KString uri = path[0] == '/'                                               ? "file://"
                  : IsAsciiLetter(path[0]) && path.View().substr(1, 2) == ":/" ? "file:///"
                  : path.Find("://") > 0 || path.View().starts_with("./")      ? ""
                                                                               : "./";
    for (const char c : path.View()) {
        constexpr const char* kDigits = "0123456789ABCDEF";
        if (IsAsciiLetter(c) || IsAsciiDigit(c) || std::strchr("/:-._~", c))
            uri += c;
        else
            uri += KColladaReport::Join('%', kDigits[uint8_t(c) >> 4], kDigits[c & 15]);
    }
    return uri;
}

/// A material as the shading element of an effect shows it.
class KShading
{
public:
    /// Without a material all is black.
    explicit KShading(const KNyxSurfaceMaterial* material) : mMaterial(material)
    {
        if (!material)
            return;
        const KString model = material->GetShadingModel().Get();
        const bool isPhong = material->Is(KNyxSurfacePhong::ClassId);
        const bool isLambert = !isPhong && material->Is(KNyxSurfaceLambert::ClassId);
        mIsPlain = !isPhong && !isLambert;
        mName = isLambert                         ? "lambert"
                : mIsPlain && model == "constant" ? "constant"
                : model == "blinn"                ? "blinn"
                                                  : "phong";
    }

    const char* GetName() const { return mName.data(); }
    bool IsUnlit() const { return mName == "constant"; }
    bool TakesTextures(const Parameter& parameter) const { return !IsUnlit() || IsShownUnlit(parameter); }
    /// Whether the schema has a place for it.
    bool Knows(const Parameter& parameter) const
    {
        return mName != "lambert" || parameter.use[Parameter::eLambert] != Parameter::eSkip;
    }
    /// A number stands in the first component.
    std::optional<KNyxVector4> GetValue(const Parameter& parameter) const
    {
        const bool isShown = mName == "lambert" ? parameter.use[Parameter::eLambert] == Parameter::eRead
                                                : TakesTextures(parameter);
        return isShown ? FindValue(parameter) : std::nullopt;
    }
    /// Whether or not the element shows it.
    std::optional<KNyxVector4> FindValue(const Parameter& parameter) const
    {
        if (!parameter.property)
            return {};
        const KNyxProperty value = Find(parameter.property, parameter.IsColor() ? DTColor3 : DTDouble);
        const KNyxProperty factor = parameter.factor ? Find(parameter.factor, DTDouble) : KNyxProperty();
        if (!value.IsValid() && !factor.IsValid() && (mMaterial || !parameter.factor))
            return {};
        if (!parameter.IsColor())
            return KNyxVector4(value.Get<double>(), 0, 0);
        const KNyxVector4 color = value.IsValid() ? KNyxVector4(value.Get<KNyxSurfaceMaterial::KColorValue>())
                                                  : KNyxVector4(1, 1, 1);
        return color * (factor.IsValid() ? factor.Get<double>() : value.IsValid() ? 1 : 0);
    }

private:
    static bool IsShownUnlit(const Parameter& parameter)
    {
        const std::string_view name = parameter.name;
        return name == "emission" || name.starts_with("reflect") || name.starts_with("transparen");
    }
    KNyxProperty Find(const char* name, const KNyxDataType& type) const
    {
        return !mMaterial ? KNyxProperty()
               : mIsPlain ? mMaterial->FindProperty(name, type)
                          : mMaterial->FindProperty(name);
    }

    const KNyxSurfaceMaterial* mMaterial;
    std::string_view mName = "phong";
    bool mIsPlain = true;
};

/// The textures for which the entries of an element stand; null for a texture that is lost or not used.
std::vector<KNyxTexture*> ListTextures(const KNyxLayerElementTexture& element, const KNyxScene& scene)
{
    if (element.UsesDirectArray()) {
        const KNyxLockedArray<KNyxTexture* const> values(element.GetDirectArray());
        return {values.begin(), values.end()};
    }
    // Of all the scene's textures, those that an index names.
    KArrayTemplate<KNyxTexture*> all;
    scene.FillTextureArray(all);
    std::vector<KNyxTexture*> textures(size_t(all.GetCount()));
    for (const int index : KNyxLockedArray<const int>(element.GetIndexArray())) {
        if (size_t(index) < textures.size())
            textures[size_t(index)] = all[index];
    }
    return textures;
}

/// The entries that polygons have, each with the places of their materials, or -1 for none.
std::set<std::pair<int, int>> ListUses(const KNyxMesh& mesh, const KCornerEntries& entries, int materialCount)
{
    std::optional<KCornerEntries> materials;
    if (const Element* element = mesh.GetLayer(0)->GetMaterials())
        materials.emplace(mesh, *element, materialCount);
    std::set<std::pair<int, int>> uses;
    std::pair<int, int> last = {-1, -1};
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int vertex = mesh.GetPolygonIndex(polygon);
        if (mesh.GetPolygonSize(polygon) == 0)
            continue;
        const int material = materials ? materials->Find(polygon, vertex) : std::min(materialCount, 1) - 1;
        const std::pair use(entries.Find(polygon, vertex), material);
        if (use.first >= 0 && std::exchange(last, use) != use)
            uses.insert(use);
    }
    return uses;
}

} // namespace

/// What a layer of a mesh has for one channel.
struct KColladaExport::KLayerTextures
{
    enum EUse { eNotSeen, eOnMaterial, eInPlaceOfMaterial };

    KLayerTextures(const KNyxMesh& mesh, const Element& element, size_t count)
        : entries(mesh, element, int(count))
    {}

    KCornerEntries entries;
    std::vector<std::pair<KPicture, EUse>> pictures; // by entry
    /// Entries with the places of materials that have the texture too.
    std::set<std::pair<int, int>> onMaterials;
};

// The plan

void KColladaExport::PlanMaterials(KNode& node)
{
    KGeometry& geometry = *node.geometry;
    const KNyxMesh& mesh = *geometry.mesh;
    const KNyxLayerElementMaterial* element = mesh.GetLayer(0) ? mesh.GetLayer(0)->GetMaterials() : nullptr;
    Materials own = GetShownMaterials(element, *node.node);
    if (own.size() > 1 && !element) {
        Lose("materials that no polygons have", *own[1]);
        own.resize(1);
    }
    const bool isPlain =
        std::set(own.begin(), own.end()).size() == own.size() && std::ranges::count(own, nullptr) == 0;
    if (const std::deque<KLayerTextures> layers = ListLayerTextures(node); !layers.empty() || !isPlain)
        return PlanLooks(geometry, own, layers);
    for (const KNyxSurfaceMaterial* material : own)
        geometry.materials.push_back(UseMaterial(material, {}, mesh));
}

/// Lists the textures in layers that make a difference to polygons.
std::deque<KColladaExport::KLayerTextures> KColladaExport::ListLayerTextures(const KNode& node)
{
    const KNyxMesh& mesh = *node.geometry->mesh;
    const Materials materials = GetConnected<KNyxSurfaceMaterial>(*node.node);
    std::deque<KLayerTextures> layers;
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        for (const int channel : kLayerChannels) {
            const KNyxLayerElementTexture* element = layer->GetTextures(Element::ELayerElementType(channel));
            if (!element)
                continue;
            const std::vector<KNyxTexture*> textures = ListTextures(*element, mScene);
            std::set<const KNyxTexture*> connected; // these have found materials
            for (const KNyxSurfaceMaterial* material : materials) {
                for (const KNyxTexture* texture : GetChannelTextures(*material, channel))
                    connected.insert(texture);
            }

            KLayerTextures& own = layers.emplace_back(mesh, *element, textures.size());
            std::vector<bool> areMissing(textures.size()); // on the material of any polygon
            const Materials shown = GetShownMaterials(mesh.GetLayer(0)->GetMaterials(), *node.node);
            for (const auto& use : connected.empty() ? std::set<std::pair<int, int>>()
                                                     : ListUses(mesh, own.entries, int(shown.size()))) {
                const auto [entry, place] = use;
                if (HasTexture(place < 0 ? nullptr : shown[size_t(place)], textures[size_t(entry)], channel))
                    own.onMaterials.insert(use);
                else
                    areMissing[size_t(entry)] = true;
            }
            bool isSeen = false;
            for (KNyxTexture* texture : textures) {
                auto& [picture, use] =
                    own.pictures.emplace_back(KPicture{texture, channel, i}, KLayerTextures::eNotSeen);
                if (!texture && element->UsesDirectArray())
                    mReport.Warning("Could not find texture ", int(own.pictures.size()) - 1, " of layer ", i,
                                    " in mesh for node ", node.id, ".");
                if (!texture || (connected.contains(texture) && !areMissing[own.pictures.size() - 1]))
                    continue;
                AddImage(*texture);
                // The file has the texture's own mode. At the bottom there is nothing to blend with.
                const int mode = element->GetBlendMode();
                if (element->GetAlpha() != 1 || (mode != texture->GetBlendMode() &&
                                                 (i > 0 || mode != KNyxLayerElementTexture::eTranslucent)))
                    Lose("blending of texture layers", *node.node);
                if (texture->UseMaterial.Get()) {
                    use = KLayerTextures::eOnMaterial;
                } else if (i == 0 && channel == Element::eDiffuseTextures) {
                    use = KLayerTextures::eInPlaceOfMaterial;
                } else {
                    UseMaterial(nullptr, {picture}, mesh);
                    Lose("the polygons of a texture without a material", *texture);
                }
                isSeen |= use != KLayerTextures::eNotSeen;
            }
            if (!isSeen)
                layers.pop_back();
        }
    }
    return layers;
}

/// Finds all looks that polygons have: a place among the node's materials, and an entry of each layer, or -1
/// for none. Gives each polygon the number of its look.
std::map<std::vector<int>, int> KColladaExport::SortByLook(const KNyxMesh& mesh,
                                                           const std::vector<int>& materialPlaces,
                                                           const std::deque<KLayerTextures>& layers,
                                                           std::vector<int>& numbers)
{
    std::optional<KCornerEntries> materials;
    if (const Element* element = mesh.GetLayer(0)->GetMaterials())
        materials.emplace(mesh, *element, int(materialPlaces.size()));
    std::map<std::vector<int>, int> looks;
    std::vector<int> look(layers.size() + 1);
    auto last = looks.end();
    numbers.assign(size_t(mesh.GetPolygonCount()), -1);
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int vertex = mesh.GetPolygonIndex(polygon);
        if (mesh.GetPolygonSize(polygon) == 0)
            continue;
        const int own = materials ? materials->Find(polygon, vertex) : int(materialPlaces.size()) - 1;
        look[0] = own < 0 ? -1 : materialPlaces[size_t(own)];
        for (size_t i = 0; i < layers.size(); ++i) {
            const int entry = layers[i].entries.Find(polygon, vertex);
            const bool isSeen = entry >= 0 && !layers[i].onMaterials.contains({entry, own});
            const auto use = isSeen ? layers[i].pictures[size_t(entry)].second : KLayerTextures::eNotSeen;
            if (use == KLayerTextures::eInPlaceOfMaterial) {
                std::ranges::fill(look, -1);
                look[i + 1] = entry;
                break;
            }
            look[i + 1] = use == KLayerTextures::eNotSeen ? -1 : entry;
        }
        if (last == looks.end() || last->first != look)
            last = looks.try_emplace(look, int(looks.size())).first;
        numbers[size_t(polygon)] = last->second;
    }
    return looks;
}

/// Gives the geometry a material for each look, in the order of the node's materials. Materials that are made
/// for textures alone come first.
void KColladaExport::PlanLooks(KGeometry& geometry, const Materials& own,
                               const std::deque<KLayerTextures>& layers)
{
    const KNyxMesh& mesh = *geometry.mesh;
    std::vector<int>& places = geometry.materialPlaces;
    // That of the first entry with the same material; -1 for none
    std::vector<int> materialPlaces;
    std::unordered_map<const KNyxSurfaceMaterial*, int> known = {{nullptr, -1}};
    for (const KNyxSurfaceMaterial* material : own)
        materialPlaces.push_back(known.try_emplace(material, int(materialPlaces.size())).first->second);
    const std::map<std::vector<int>, int> looks = SortByLook(mesh, materialPlaces, layers, places);
    std::vector<std::tuple<int, int, const std::vector<int>*>> order;
    for (const auto& [look, number] : looks)
        order.emplace_back(look[0], number, &look);
    std::ranges::sort(order);

    std::vector<int> placesOfLooks(looks.size(), -1);
    int next = 0; // of the node's materials
    auto addUnused = [&](int end) {
        for (; next < end; ++next) {
            if (materialPlaces[size_t(next)] == next)
                geometry.materials.push_back(UseMaterial(own[size_t(next)], {}, mesh));
        }
    };
    for (const auto& [material, number, look] : order) {
        std::vector<KPicture> pictures;
        for (size_t i = 0; i < layers.size(); ++i) {
            if (const int entry = (*look)[i + 1]; entry >= 0)
                pictures.push_back(layers[i].pictures[size_t(entry)].first);
        }
        if (material < 0 && pictures.empty())
            continue;
        addUnused(material);
        next = material + 1;
        const KMaterialUse use =
            UseMaterial(material < 0 ? nullptr : own[size_t(material)], std::move(pictures), mesh);
        // A texture may have several entries.
        const auto same = std::ranges::find(geometry.materials, use.material, &KMaterialUse::material);
        placesOfLooks[size_t(number)] = int(same - geometry.materials.begin());
        if (same == geometry.materials.end())
            geometry.materials.push_back(use);
    }
    addUnused(int(own.size()));
    for (int& place : places)
        place = place < 0 ? -1 : placesOfLooks[size_t(place)];
}

/// Without a material of the scene, one is made for the textures.
KColladaExport::KMaterialUse KColladaExport::UseMaterial(const KNyxSurfaceMaterial* material,
                                                         const std::vector<KPicture>& pictures,
                                                         const KNyxMesh& mesh)
{
    KMaterial*& entry = mMaterialsByLook[{material, pictures}];
    if (!entry) {
        entry = &mMaterials.emplace_back(KMaterial{material});
        for (const KTextureChannel& channel : kTextureChannels) {
            if (!material)
                break;
            const int type = channel.layerElementType;
            const auto modes = GetLayerBlendModes(*material, type);
            for (const KNyxTexture* texture : GetChannelTextures(*material, type)) {
                const auto mode = modes.find(texture);
                if (GetTextureChannelName(type))
                    AddTextureToEffect(*entry, {texture, type, -1}, std::max(FindUVLayer(*texture, mesh), 0),
                                       mode == modes.end() ? texture->GetBlendMode() : mode->second);
                else
                    mReport.WarnOnce("Could not export texture ", texture->GetName(), ".");
            }
        }
        for (const KPicture& picture : pictures)
            AddTextureToEffect(*entry, picture, picture.layer, picture.texture->GetBlendMode());
    }

    KMaterialUse use{entry, {}};
    for (const KMaterial::KTexture& has : entry->textures) {
        const bool isInLayer = has.layer >= 0 && mesh.GetLayer(has.layer)->GetUVs();
        use.uvLayers.push_back(isInLayer ? has.layer : FindUVLayer(*has.image->texture, mesh));
    }

    // Textures that share a number, but not their coordinates on this mesh, get different ones.
    std::map<int, std::map<int, int>> numbers; // by the old number and the layer
    int highest = 0;
    for (const KMaterial::KTexture& texture : entry->textures)
        highest = std::max(highest, texture.number);
    for (size_t i = 0; i < entry->textures.size(); ++i) {
        int& number = entry->textures[i].number;
        std::map<int, int>& byLayer = numbers[number];
        if (!byLayer.contains(use.uvLayers[i]))
            byLayer[use.uvLayers[i]] = byLayer.empty() ? number : ++highest;
        number = byLayer[use.uvLayers[i]];
    }
    return use;
}

const KColladaExport::KImage& KColladaExport::AddImage(const KNyxTexture& texture)
{
    const KImage*& image = mImagesByTexture[&texture];
    if (!image)
        image = &mImages.emplace_back(KImage{&texture});
    return *image;
}

void KColladaExport::AddTextureToEffect(KMaterial& material, const KPicture& picture, int number,
                                        int blendMode)
{
    const auto& [texture, channel, layer] = picture;
    const KImage* image = &AddImage(*texture);
    if (blendMode > KNyxTexture::eAdditive)
        Lose("modulation by textures, which becomes addition", *texture);
    if (material.pictures.insert(picture).second)
        material.textures.push_back({image, channel, layer, blendMode, number});
}

void KColladaExport::NameMaterials()
{
    for (KMaterial& material : mMaterials) {
        if (material.material)
            material.id = TakeId(material.material->GetNameWithoutNameSpacePrefix());
    }
    for (KImage& image : mImages)
        image.name = TakeId(image.texture->GetNameWithoutNameSpacePrefix());
    for (const auto& [look, made] : mMaterialsByLook) {
        for (const auto& [texture, channel, layer] : look.first ? std::vector<KPicture>() : look.second) {
            made->id += mImagesByTexture[texture]->name + "-" + GetTextureChannelName(channel);
            if (layer > 0)
                made->id += layer;
            made->id += "-";
        }
        made->id += look.first ? "" : "Material";
    }
}

// The libraries

void KColladaExport::ExportImages()
{
    const KString folder = ExtractDirectoryFromFilePath(KFullPath(mFile.GetName()));
    KString problems;
    KPictureCopies copies(folder, KPictureCopies::eAnyLength, problems);
    copies.Reserve(ExtractFileName(mFile.GetName(), true));
    for (const auto& [texture, id] : mImages) {
        mOut.Open("image").Set("id", id, "-image").SetName(texture->GetNameWithoutNameSpacePrefix(), id);
        // A relative name stays where it also leads to the picture from here.
        const auto [picture, path] = FindPicture(*texture);
        const bool isHere = GetIsRelativePath(picture) && MakeFullPath(folder, picture) == path;
        // Private copies of embedded media go with the session.
        const KString copy = IsPrivateCopy(path) ? copies.Add(*texture) : KString();
        const KString name = !copy.IsEmpty() ? copy : isHere ? picture : path;
        // Many programs know no full names, and these lead nowhere once the whole project was moved.
        const KString way = FindWayInside(folder, name, GetRelativePath(folder + "/", name));
        const KString full = ToUri(name), relative = ToUri(way);
        const bool hasBoth = !GetIsRelativePath(name) && GetIsRelativePath(way);
        const bool isBelow = hasBoth && !relative.View().starts_with("./../");
        mOut.Open("init_from").Text(isBelow ? relative : full).Close();
        if (hasBoth) {
            mOut.Open("extra").Open("technique").Set("profile", kColladaOwnProfile);
            mOut.Open(isBelow ? kColladaFullPath : kColladaRelativePath).Text(isBelow ? full : relative);
            mOut.Close(3);
        }
        mOut.Close();
    }
    if (!problems.IsEmpty())
        mReport.Warning(problems);
}

void KColladaExport::ExportMaterials()
{
    for (const KMaterial& material : mMaterials) {
        const KString name =
            material.material ? KString(material.material->GetNameWithoutNameSpacePrefix()) : material.id;
        mOut.Open("material").Set("id", material.id).SetName(name, material.id);
        mOut.Open("instance_effect").Set("url", '#', material.id, "-fx").Close(2);
    }
}

void KColladaExport::ExportEffect(const KMaterial& material)
{
    const KShading shading(material.material);
    auto isShown = [&](const KMaterial::KTexture& texture) {
        return shading.TakesTextures(
            *std::ranges::find(kColladaEffectParameters, texture.channel, &Parameter::channel));
    };
    // A picture cuts out the surface by its alpha, not by its colours, if it also colours the surface, or if
    // the file from which it came said so.
    auto isCutByAlpha = [&] {
        std::set<KString> cuts, others;
        bool isKnown = false;
        for (const KMaterial::KTexture& use : material.textures) {
            const KNyxTexture& texture = *use.image->texture;
            const bool isCut = use.channel == Element::eTransparentTextures;
            (isCut ? cuts : others).insert(texture.GetFileName());
            isKnown |= isCut && texture.FindProperty(kColladaCutsByAlpha).Get<bool>();
        }
        const auto* amount =
            std::ranges::find(kColladaEffectParameters, std::string_view("transparency"), &Parameter::name);
        return shading.FindValue(*amount).value_or(KNyxVector4(1, 0, 0))[0] != 0 &&
               (isKnown ||
                std::ranges::any_of(cuts, [&](const KString& name) { return others.contains(name); }));
    };
    auto exportParameter = [&](const Parameter& parameter) {
        const std::string_view name = parameter.name;
        auto isHere = [&](const KMaterial::KTexture& texture) {
            return texture.channel == parameter.channel && isShown(texture);
        };
        const std::optional<KNyxVector4> value = shading.GetValue(parameter);
        const bool hasTextures = std::ranges::any_of(material.textures, isHere);
        if (!value && !hasTextures)
            return;
        mOut.Open(parameter.name);
        if (name == "transparent")
            mOut.Set("opaque", isCutByAlpha() ? "A_ONE" : "RGB_ZERO");
        if (hasTextures) {
            for (const KMaterial::KTexture& texture : material.textures) {
                if (isHere(texture))
                    ExportTexture(texture);
            }
        } else if (const KNyxVector4& v = *value; parameter.IsColor()) {
            mOut.Open("color").Set("sid", name).Numbers({v[0]}).Content() << "  ";
            mOut.Numbers({v[1], v[2], 1}).Close();
        } else {
            mOut.Open("float").Set("sid", name).Numbers({v[0]}).Close();
        }
        mOut.Close();
    };

    mOut.Open("effect").Set("id", material.id, "-fx").Set("name", material.id);
    mOut.Open("profile_COMMON");
    std::set<const KImage*> images;
    for (const KMaterial::KTexture& texture : material.textures) {
        if (isShown(texture) && images.insert(texture.image).second)
            ExportSampler(*texture.image);
    }
    mOut.Open("technique").Set("sid", "standard").Open(shading.GetName());
    for (const bool isKnown : {true, false}) {
        for (const Parameter& parameter : kColladaEffectParameters) {
            if (shading.Knows(parameter) == isKnown)
                exportParameter(parameter);
        }
    }
    mOut.Close(4);
    KString unshown;
    for (const Parameter& parameter : kColladaEffectParameters) {
        const bool isLost = shading.IsUnlit() && parameter.IsColor() && !shading.TakesTextures(parameter);
        if (isLost && shading.FindValue(parameter).value_or(KNyxVector4(0, 0, 0)).SquareLength() > 0)
            unshown += (unshown.IsEmpty() ? KString() : KString(", ")) + parameter.property;
    }
    if (!unshown.IsEmpty())
        Lose(unshown + " of a material with constant shading", *material.material);
    for (const KMaterial::KTexture& texture : material.textures) {
        if (!isShown(texture))
            mReport.Warning("Could not find phong node in library effect #", material.id,
                            "-fx. Could not export texture ", texture.image->name, "-",
                            GetTextureChannelName(texture.channel), ".");
    }
}

/// Each name has an ending of its own, since some programs follow them from one to the next as long as they
/// can.
void KColladaExport::ExportSampler(const KImage& image)
{
    mOut.Open("newparam").Set("sid", image.name, "-surface").Open("surface").Set("type", "2D");
    mOut.Open("init_from").Text(image.name + "-image").Close(3);
    mOut.Open("newparam").Set("sid", image.name, "-sampler").Open("sampler2D");
    mOut.Open("source").Text(image.name + "-surface").Close();
    for (const auto& [name, mode] :
         {std::pair("wrap_s", image.texture->GetWrapModeU()), {"wrap_t", image.texture->GetWrapModeV()}}) {
        if (mode == KNyxTexture::eClamp)
            mOut.Open(name).Text("CLAMP").Close();
    }
    mOut.Close(2);
}

void KColladaExport::ExportTexture(const KMaterial::KTexture& use)
{
    const KNyxTexture& texture = *use.image->texture;
    mOut.Open("texture").Set("texture", use.image->name, "-sampler").Set("texcoord", "CHANNEL", use.number);
    mOut.Open("extra").Open("technique").Set("profile", kColladaOwnProfile);
    for (const auto& [name, mode] :
         {std::pair("wrapU", texture.GetWrapModeU()), {"wrapV", texture.GetWrapModeV()}})
        mOut.Open(name)
            .Set("sid", name, use.number)
            .Text(mode == KNyxTexture::eClamp ? "FALSE" : "TRUE")
            .Close();
    mOut.Open("blend_mode").Text(use.blendMode == KNyxTexture::eTranslucent ? "NONE" : "ADD").Close(4);
}

} // namespace nyxsdk_cm_infra
