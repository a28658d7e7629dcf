#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/nyxioplugins/vts/export.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

using Material = KNyxSurfaceMaterial;

constexpr size_t kLongestMapName = 12, kLongestStem = 8;

void SetColors(materialvts& record, const Material& material)
{
    const Material::KColorValue black(0, 0, 0);
    record.ambient =
        ToColor(FindColor(material, Material::sAmbient, Material::sAmbientFactor).value_or(black));
    record.diffuse = ToColor(FindMainColor(material).value_or(black));
    record.specular =
        ToColor(FindValue<Material::KColorValue>(material, Material::sSpecular).value_or(black));
    record.shin2pct = float(FindValue<double>(material, Material::sSpecularFactor).value_or(0) * 0.75);
    if (const double exponent = FindValue<double>(material, Material::sShininess).value_or(1); exponent > 1)
        record.shininess = float(std::min(std::log2(exponent) / 20, 1.0)); // readers double it
    record.transparency =
        float(FindShare(material, Material::sTransparentColor, Material::sTransparencyFactor).value_or(0));

    // A file has a share of the diffuse colour alone.
    const fcolorvts glow =
        ToColor(FindValue<Material::KColorValue>(material, Material::sEmissive).value_or(black));
    const bool isOwnColor = KgeVectorCompare(ToScene(glow), ToScene(record.diffuse), 1e-5) == 0 &&
                            KgeVectorCompare(ToScene(glow), KNyxVector4(0, 0, 0), 1e-5) != 0;
    record.selfilpct =
        float(isOwnColor ? FindValue<double>(material, Material::sEmissiveFactor).value_or(1)
                         : FindShare(material, Material::sEmissive, Material::sEmissiveFactor).value_or(0));
}

void SetMap(KExport& state, texturemapvts& map, const KNyxTexture& texture, const KString& copy,
            const char* material)
{
    CopyName(map.name, copy.View());
    const KString path = texture.GetFileName(), name = ExtractFileName(path, true);
    if (name.GetLen() > kLongestMapName)
        state.message += KString("Texture filename: \"") + name +
                         "\" is too long.\nTexture filename changed to: \"" + copy + "\" in material \"" +
                         material + "\" by \"" + path + "\" in order to function properly.\n\n";

    const auto finite = [](double value) { return std::isfinite(float(value)) ? float(value) : 0; };
    const auto [su, sv] = std::pair(texture.GetScaleU(), texture.GetScaleV());
    const double u = 0.5 - texture.GetTranslationU(), v = 0.5 - texture.GetTranslationV();
    const double angle = texture.GetRotationW() != 0 ? -texture.GetRotationW() : 0;
    double cosine;
    const double sine = SinCosDeg(angle, cosine);
    map.uoffset = finite((u * cosine - v * sine) / su - 0.5);
    map.voffset = finite(0.5 - (u * sine + v * cosine) / sv);
    map.ang = float(angle);
    map.uscale = float(su);
    map.vscale = float(sv);
    // Both directions go together. One in which the picture repeats would else be bare.
    map.tiling =
        texture.GetWrapModeU() == KNyxTexture::eRepeat || texture.GetWrapModeV() == KNyxTexture::eRepeat
            ? eTile
            : eDecal;
}

} // namespace

KRecord<materialvts> vts::ConvertMaterial(KExport& state, KLook look)
{
    auto& [first, second] = look.textures;
    KString copies[2];
    for (int i : {1, 0}) {
        KNyxTexture*& texture = look.textures[i];
        if (texture && texture->GetMappingType() == KNyxTexture::eUV &&
            texture->GetTextureUse() == KNyxTexture::eStandard)
            copies[i] = state.pictures.Add(*texture);
        if (!texture || !copies[i].IsEmpty())
            continue;
        state.lostTextures.Add(texture->GetName(), texture);
        texture = i == 0 ? second : nullptr;
        copies[i] = copies[1];
    }

    KRecord<materialvts> record;
    InitMaterialvts(record.Out());
    if (!record)
        return record;
    record->twoside = true;
    if (look.material)
        SetColors(*record, *look.material);
    else
        record->ambient = record->diffuse = {0.588f, 0.588f, 0.588f};

    constexpr int kLimit = KRenamingStrategyVTS::kMaterialLimit;
    KString generated;
    KString& name = first ? generated : state.plainMaterials[look.material];
    if (name.IsEmpty() && look.material && state.options.texture)
        NoteOtherTextures(*look.material, std::size(look.textures), state.lostTextures);
    if (first) {
        const auto [m, t1, t2] = look.numbers;
        name = KString(state.meshCount) + ".Mat" + m +
               (second ? KString("T") + t1 + "T" + t2 : KString("Tex") + t1);
        state.names.RenameWithLimit(&name, kLimit);
    } else if (name.IsEmpty()) {
        name = state.TakeName(look.material ? look.material->GetName() : "Default", "Material", kLimit);
    }
    CopyName(record->name, name.View());

    if (first) {
        SetMap(state, record->texmap, *first, copies[0], name);
        record->texmap.percent = 1;
    }
    if (second) {
        SetMap(state, record->tex2map, *second, copies[1], name);
        record->tex2map.percent =
            float(second->GetDefaultAlpha() / (second->GetBlendMode() == KNyxTexture::eAdditive ? 2 : 1));
    }
    return record;
}

materialvts* KNyxWriterVTS::ConvMaterialNYtoVTS(KNyxMesh* mesh, int material, int firstTexture,
                                                int secondTexture)
{
    if (!mesh)
        return nullptr;
    const auto texture = [&](int index) { return mesh->GT(index, 0, KNyxMesh::kDiffuse); };
    const KLook look = {{mesh->GetNode() ? mesh->GetNode()->GetMaterial(material) : nullptr,
                         {texture(firstTexture), texture(secondTexture)}},
                        {material, firstTexture, secondTexture}};
    return ConvertMaterial(*mExport, look).Take();
}

bool KNyxWriterVTS::CopyTextureFile(const char* path)
{
    const KString name = path && mFile ? mExport->pictures.Add(KString(path)) : KString();
    platform::KFileStatus status;
    return !name.IsEmpty() && platform::GetStatus(MakeFullPathNoClean(mExport->folder, name), status);
}

void KNyxWriterVTS::ShortenTextureFileName(KString* name)
{
    if (!name || name->GetLen() <= kLongestMapName)
        return;
    const std::string_view text = name->View();
    const size_t dot = std::min(text.find('.'), text.size());
    *name = KString(text.substr(0, std::min(dot, kLongestStem))) + text.substr(dot);
}

} // namespace nyxsdk_cm_infra
