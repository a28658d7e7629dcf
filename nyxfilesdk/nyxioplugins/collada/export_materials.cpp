#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

#include <set>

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

/// In a layered texture, the mode that this gives it.
KNyxTexture::EBlendMode GetBlendMode(const KNyxTexture& texture, const KNyxSurfaceMaterial& material,
                                     int channel)
{
    KNyxTexture::EBlendMode mode = texture.GetBlendMode();
    const auto* layered =
        material.FindProperty(GetTextureChannel(channel).materialProperty).GetSrcObject<KNyxLayeredTexture>();
    for (int i = 0; const KNyxTexture* layer = layered ? layered->GetSrcObject<KNyxTexture>(i) : nullptr;
         ++i) {
        if (layer == &texture)
            layered->GetTextureBlendMode(i, mode);
    }
    return mode;
}

/// That of the coordinates which the texture names, else of the first ones.
int FindUVLayer(const KNyxTexture& texture, const KNyxMesh& mesh)
{
    const KString name = texture.UVSet.Get();
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        if (layer->GetUVs() && name == layer->GetUVs()->GetName())
            return i;
    }
    return std::max(mesh.GetLayerIndex(0, Element::eUVs), 0);
}

KString ToUri(KString path)
{
    if (const int bar = path.Find('|'); bar >= 0)
        path[size_t(bar)] = ':';
    path.ReplaceAll('\\', '/');
    if (path.IsEmpty())
        return path;
    KString uri = path[0] == '/'                                          ? "file://"
                  : IsAsciiLetter(path[0]) && path[1] == ':'              ? "file:///"
                  : path.Find("://") > 0 || path.View().starts_with("./") ? ""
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
                : mIsPlain && model == "blinn"    ? "blinn"
                                                  : "phong";
    }

    const char* GetName() const { return mName.data(); }
    bool TakesTextures() const { return mName != "constant"; }
    /// Whether the schema has a place for it.
    bool Knows(const Parameter& parameter) const
    {
        return mName != "lambert" || parameter.use[Parameter::eLambert] != Parameter::eSkip;
    }
    /// A number stands in the first component.
    std::optional<KNyxVector4> GetValue(const Parameter& parameter) const
    {
        const std::string_view name = parameter.name;
        const bool isShown = mName == "lambert"    ? parameter.use[Parameter::eLambert] == Parameter::eRead
                             : mName == "constant" ? name == "emission" || name == "reflectivity" ||
                                                         name.starts_with("transparen")
                                                   : true;
        if (!isShown || !parameter.property)
            return {};
        const KNyxProperty value = Find(parameter.property, parameter.IsColor() ? DTColor3 : DTDouble);
        const KNyxProperty factor = parameter.factor ? Find(parameter.factor, DTDouble) : KNyxProperty();
        if (!value.IsValid() && !parameter.factor)
            return {};
        if (!parameter.IsColor())
            return KNyxVector4(value.Get<double>(), 0, 0);
        const KNyxVector4 color = value.IsValid() ? KNyxVector4(value.Get<KNyxSurfaceMaterial::KColorValue>())
                                                  : KNyxVector4(1, 1, 1);
        return color * (factor.IsValid() ? factor.Get<double>() : value.IsValid() ? 1 : 0);
    }

private:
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

/// The pairs of a texture and a material that meet on some polygon, as entries of their elements. A direct
/// element's textures all lie on every polygon: -1 stands for them.
std::set<std::pair<int, int>> ListPairs(const KNyxMesh& mesh, const Element& textures, int textureCount,
                                        const KCornerEntries& materials)
{
    const KCornerEntries entries(mesh, textures, textureCount);
    std::set<std::pair<int, int>> pairs;
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int texture = textures.UsesIndexArray() ? entries.FindForPart(polygon) : -1;
        const int material = materials.FindForPart(polygon);
        if (material >= 0 && (texture >= 0 || !textures.UsesIndexArray()))
            pairs.insert({texture, material});
    }
    return pairs;
}

/// The textures that the entries of an element stand for; null for one that is lost or not used.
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

} // namespace

/// What a layer of a mesh has for one channel.
struct KColladaExport::KLayerTextures
{
    /// Whether polygons without a material are told apart by these textures.
    bool DividesPolygons() const { return layer == 0 && channel == Element::eDiffuseTextures; }

    int layer, channel;
    const KNyxLayerElementTexture& element;
    std::vector<KNyxTexture*> textures;
};

// The plan

bool KColladaExport::PlanMaterials(KNode& node)
{
    KGeometry& geometry = *node.geometry;
    const KNyxMesh& mesh = *geometry.mesh;
    std::vector<KNyxSurfaceMaterial*> own = GetConnected<KNyxSurfaceMaterial>(*node.node);
    if (own.size() > 1 && !(mesh.GetLayer(0) && mesh.GetLayer(0)->GetMaterials())) {
        Lose("materials that no polygons have", *own[1]);
        own.resize(1);
    }
    for (const KNyxSurfaceMaterial* material : own)
        geometry.materials.push_back(&AddMaterial(*material, mesh));

    const Element* first = nullptr;
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        const Element* materials = layer->GetMaterials() ? layer->GetMaterials() : first;
        first = first ? first : materials;
        for (const int channel : kLayerChannels) {
            if (!PlanLayerTextures(node, i, channel, materials))
                return false;
        }
    }
    return true;
}

KColladaExport::KMaterial& KColladaExport::AddMaterial(const KNyxSurfaceMaterial& material,
                                                       const KNyxMesh& mesh)
{
    KMaterial*& entry = mMaterialsByObject[&material];
    if (entry)
        return *entry;
    entry = &mMaterials.emplace_back(KMaterial{&material});
    for (const KTextureChannel& channel : kTextureChannels) {
        for (const KNyxTexture* texture : GetChannelTextures(material, channel.layerElementType)) {
            if (GetTextureChannelName(channel.layerElementType))
                AddTextureToEffect(*entry, *texture, channel.layerElementType, FindUVLayer(*texture, mesh),
                                   GetBlendMode(*texture, material, channel.layerElementType));
            else
                mReport.WarnOnce("Could not export texture ", texture->GetName(), ".");
        }
    }
    return *entry;
}

bool KColladaExport::PlanLayerTextures(KNode& node, int layer, int channel, const Element* materials)
{
    KGeometry& geometry = *node.geometry;
    const KNyxLayerElementTexture* element =
        geometry.mesh->GetLayer(layer)->GetTextures(Element::ELayerElementType(channel));
    if (!element)
        return true;
    const KLayerTextures own{layer, channel, *element, ListTextures(*element, mScene)};
    std::set<const KNyxTexture*> connected; // these have found their materials
    for (const KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(*node.node)) {
        for (const KNyxTexture* texture : GetChannelTextures(*material, channel))
            connected.insert(texture);
    }

    if (own.DividesPolygons())
        geometry.madeByTexture.assign(own.textures.size(), -1);
    std::vector<int> waiting; // for materials of the node
    for (size_t i = 0; i < own.textures.size(); ++i) {
        const KNyxTexture* texture = own.textures[i];
        if (!texture && element->UsesDirectArray())
            mReport.Warning("Could not find texture ", int(i), " of layer ", layer, " in mesh for node ",
                            node.id, ".");
        if (!texture || connected.contains(texture))
            continue;
        AddImage(*texture);
        // The file has the texture's own mode. At the bottom there is nothing to blend with.
        const int mode = element->GetBlendMode();
        if (element->GetAlpha() != 1 ||
            (mode != texture->GetBlendMode() && (layer > 0 || mode != KNyxLayerElementTexture::eTranslucent)))
            Lose("blending of texture layers", *node.node);
        if (texture->UseMaterial.Get() && materials)
            waiting.push_back(int(i));
        else
            MakeMaterial(geometry, own, i);
    }
    return waiting.empty() || AddTexturesToMaterials(node, own, waiting, *materials);
}

/// For a texture that lies on polygons without one.
void KColladaExport::MakeMaterial(KGeometry& geometry, const KLayerTextures& own, size_t index)
{
    const KNyxTexture& texture = *own.textures[index];
    KMaterial*& made = mMadeMaterials[{&texture, own.channel}];
    if (!made)
        AddTextureToEffect(*(made = &mMaterials.emplace_back()), texture, own.channel, own.layer,
                           texture.GetBlendMode());
    if (!own.DividesPolygons())
        return Lose("the polygons of a texture without a material", texture);
    const auto madeEnd = geometry.materials.begin() + geometry.madeCount;
    int& number = geometry.madeByTexture[index];
    number = int(std::find(geometry.materials.begin(), madeEnd, made) - geometry.materials.begin());
    if (number == geometry.madeCount) {
        geometry.materials.insert(madeEnd, made);
        ++geometry.madeCount;
    }
}

/// Adds the textures of these indices to the materials that they meet on polygons.
bool KColladaExport::AddTexturesToMaterials(const KNode& node, const KLayerTextures& own,
                                            const std::vector<int>& indices, const Element& materialElement)
{
    const KNyxMesh& mesh = *node.geometry->mesh;
    const std::vector<KNyxSurfaceMaterial*> materials = GetConnected<KNyxSurfaceMaterial>(*node.node);
    const KCornerEntries entries(mesh, materialElement, int(materials.size()));
    const auto mapping = own.element.GetMappingMode(), materialMapping = materialElement.GetMappingMode();
    std::set<std::pair<int, int>> pairs;
    if (materialMapping == Element::eByPolygon) {
        pairs = ListPairs(mesh, own.element, int(own.textures.size()), entries);
    } else if (mapping == Element::eAllSame || materialMapping == Element::eAllSame) {
        if (const int material = entries.FindForPart(0); material >= 0)
            pairs = {{-1, material}};
    } else {
        mReport.Warning("Mapping mode not supported for textures: ", int(mapping));
        if (materials.empty())
            return Fail("Could not find a material to export the texture ", indices[0], " of layer ",
                        own.layer, " in mesh ", node.id, ".");
        pairs = {{-1, 0}};
    }
    for (const auto& [texture, material] : pairs) {
        const auto [begin, end] = texture < 0 ? std::pair(indices.begin(), indices.end())
                                              : std::equal_range(indices.begin(), indices.end(), texture);
        for (const int i : std::span(begin, end))
            AddTextureToEffect(AddMaterial(*materials[size_t(material)], mesh), *own.textures[size_t(i)],
                               own.channel, own.layer, own.textures[size_t(i)]->GetBlendMode());
    }
    return true;
}

const KColladaExport::KImage& KColladaExport::AddImage(const KNyxTexture& texture)
{
    const KImage*& image = mImagesByTexture[&texture];
    if (!image)
        image = &mImages.emplace_back(KImage{&texture});
    return *image;
}

void KColladaExport::AddTextureToEffect(KMaterial& material, const KNyxTexture& texture, int channel,
                                        int layer, int blendMode)
{
    const KImage* image = &AddImage(texture);
    if (blendMode > KNyxTexture::eAdditive)
        Lose("modulation by textures, which becomes addition", texture);
    if (std::ranges::none_of(material.textures,
                             [&](const auto& has) { return has.image == image && has.channel == channel; }))
        material.textures.push_back({image, channel, layer, blendMode});
}

void KColladaExport::NameMaterials()
{
    for (KMaterial& material : mMaterials) {
        KMemoryReserve::Checkpoint();
        if (material.material)
            material.id = TakeId(material.material->GetNameWithoutNameSpacePrefix());
    }
    for (KImage& image : mImages)
        image.name = TakeId(image.texture->GetNameWithoutNameSpacePrefix());
    for (const auto& [key, made] : mMadeMaterials)
        made->id = made->textures[0].image->name + "-" + GetTextureChannelName(key.second) + "-Material";
}

// The libraries

void KColladaExport::ExportImages()
{
    for (const auto& [texture, name] : mImages) {
        mOut.Open("image").Set("id", name, "-image").Set("name", name);
        mOut.Open("init_from").Text(ToUri(GetPictureName(*texture))).Close(2);
    }
}

void KColladaExport::ExportMaterials()
{
    for (const KMaterial& material : mMaterials) {
        mOut.Open("material").Set("id", material.id).Set("name", material.id);
        mOut.Open("instance_effect").Set("url", '#', material.id, "-fx").Close(2);
    }
}

void KColladaExport::ExportEffect(const KMaterial& material)
{
    const KShading shading(material.material);
    auto exportParameter = [&](const Parameter& parameter) {
        const std::string_view name = parameter.name;
        auto isHere = [&](const KMaterial::KTexture& texture) {
            return texture.channel == parameter.channel && shading.TakesTextures();
        };
        const std::optional<KNyxVector4> value = shading.GetValue(parameter);
        const bool hasTextures = std::ranges::any_of(material.textures, isHere);
        if (!value && !hasTextures)
            return;
        mOut.Open(parameter.name);
        if (name == "transparent")
            mOut.Set("opaque", "RGB_ZERO");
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
    mOut.Open("profile_COMMON").Open("technique").Set("sid", "standard").Open(shading.GetName());
    for (const bool isKnown : {true, false}) {
        for (const Parameter& parameter : kColladaEffectParameters) {
            if (shading.Knows(parameter) == isKnown)
                exportParameter(parameter);
        }
    }
    mOut.Close(4);
    for (const KMaterial::KTexture& texture : material.textures) {
        if (!shading.TakesTextures())
            mReport.Warning("Could not find phong node in library effect #", material.id,
                            "-fx. Could not export texture ", texture.image->name, "-",
                            GetTextureChannelName(texture.channel), ".");
    }
}

void KColladaExport::ExportTexture(const KMaterial::KTexture& use)
{
    const KNyxTexture& texture = *use.image->texture;
    mOut.Open("texture").Set("texture", use.image->name, "-image").Set("texcoord", "CHANNEL", use.layer);
    mOut.Open("extra").Open("technique").Set("profile", kColladaOwnProfile);
    for (const auto& [name, mode] :
         {std::pair("wrapU", texture.GetWrapModeU()), {"wrapV", texture.GetWrapModeV()}})
        mOut.Open(name)
            .Set("sid", name, use.layer)
            .Text(mode == KNyxTexture::eClamp ? "FALSE" : "TRUE")
            .Close();
    mOut.Open("blend_mode").Text(use.blendMode == KNyxTexture::eTranslucent ? "NONE" : "ADD").Close(4);
}

} // namespace nyxsdk_cm_infra
