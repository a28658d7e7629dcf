#include "nyxfilesdk/nyxioplugins/vts/import.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

void SetColors(KNyxSurfacePhong& material, const materialvts& record)
{
    material.GetAmbientColor().Set(ToTriple(ToScene(record.ambient)));
    material.GetDiffuseColor().Set(ToTriple(ToScene(record.diffuse)));
    material.GetSpecularColor().Set(ToTriple(ToScene(record.specular)));
    material.GetSpecularFactor().Set(record.shin2pct / 0.75);
    material.GetShininess().Set(std::exp2(10.0 * std::min(2 * record.shininess, 1.0f)));
    if (record.selfilpct != 0) {
        material.GetEmissiveColor().Set(ToTriple(ToScene(record.diffuse)));
        material.GetEmissiveFactor().Set(double(record.selfilpct));
    }
    material.GetTransparencyFactor().Set(double(record.transparency));
    material.GetTransparentColor().Set({1, 1, 1});
}

void SetMap(KNyxTexture& texture, const texturemapvts& map, KImport& import)
{
    const KString name = import.GetName(map.name);
    const KString path = import.files.Find(import.folder, name);
    if (!KNamedFiles::IsFound(path))
        import.missingPictures.AddOnce(name);
    texture.SetFileName(path);
    texture.SetRelativeFileName(name);
    texture.SetDefaultAlpha(map.percent);
    texture.SetBlendMode(KNyxTexture::eTranslucent);

    // A map is scaled and turned about its middle.
    const double u = -map.uscale * (map.uoffset + 0.5), v = -map.vscale * (0.5 - map.voffset);
    double cosine;
    const double sine = SinCosDeg(map.ang, cosine);
    texture.SetTranslation(u * cosine + v * sine + 0.5, -u * sine + v * cosine + 0.5);
    if (map.ang != 0)
        texture.SetRotation(0, 0, -map.ang);
    texture.SetScale(map.uscale, map.vscale);
    const auto wrap = map.tiling == eTile ? KNyxTexture::eRepeat : KNyxTexture::eClamp;
    texture.SetWrapMode(wrap, wrap);
}

bool HasOtherMaps(const materialvts& record)
{
    return std::ranges::any_of(std::array{&record.texmask, &record.tex2mask, &record.opacmap, &record.bumpmap,
                                          &record.specmap, &record.shinmap, &record.selfimap,
                                          &record.reflmap},
                               [](const texturemapvts* map) { return map->name[0] != 0; });
}

} // namespace

void vts::ConnectMapsOfUnusedMaterials(const KImport& import)
{
    for (const KImport::KMaterial& entry : import.materialsOfFile) {
        const auto [first, second] = entry.maps;
        if (!first || entry.material->GetDstObject<KNyxNode>())
            continue;
        KNyxTexture* texture = first;
        if (second) {
            KNyxLayeredTexture* layered = KNyxLayeredTexture::Create(import.scene, entry.material->GetName());
            layered->ConnectSrcObject(first);
            layered->ConnectSrcObject(second);
            layered->SetTextureBlendMode(0, KNyxTexture::eTranslucent);
            layered->SetTextureBlendMode(1, KNyxTexture::eAdditive);
            texture = layered;
        }
        entry.material->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(texture);
    }
}

bool KNyxReaderVTS::ImportMaterials()
{
    KImport& import = *mImport;
    if (!import.database || !import.scene)
        return true;
    std::unordered_set<KString> textureNames;
    const auto makeTexture = [&](const texturemapvts& map, const KString& suffix) {
        const KString file = import.GetName(map.name),
                      name = textureNames.insert(file).second ? file : file + suffix;
        KNyxTexture* texture = KNyxTexture::Create(import.scene, name);
        if (texture)
            SetMap(*texture, map, import);
        else
            mMessage += KString("Unable to load texture file: ") + file + " .\n";
        return texture;
    };

    for (uint32_t i = 0, count = GetMaterialCountvts(import.database); i < count; ++i) {
        KRecord<materialvts> record;
        GetMaterialByIndexvts(import.database, i, record.Out());
        if (!record || errorpendingvts)
            return false;
        const KString name = import.GetName(record->name);
        KNyxSurfacePhong* material = KNyxSurfacePhong::Create(import.scene, name);
        if (!material)
            return false;
        SetColors(*material, *record);
        KImport::KMaterial entry{material};
        if (import.options.texture && HasOtherMaps(*record))
            import.otherMaps.Add(name);
        if (import.options.texture && record->texmap.name[0]) {
            const KString suffix = KString("-") + int(i);
            if ((entry.maps[0] = makeTexture(record->texmap, suffix)))
                entry.maps[0]->SetMaterialUse(record->texmap.percent >= 1 ? KNyxTexture::eIgnoreMaterial
                                                                          : KNyxTexture::eUseMaterial);
            if (record->tex2map.name[0])
                entry.maps[1] = makeTexture(record->tex2map, suffix + ".2");
        }
        import.materials.emplace(name, import.materialsOfFile.emplace_back(entry));
    }

    // A mesh may name a material that the file lacks and the scene has.
    KArrayTemplate<KNyxSurfaceMaterial*> materials;
    import.scene->FillMaterialArray(materials);
    for (KNyxSurfaceMaterial* material : materials)
        import.materials.emplace(material->GetName(), KImport::KMaterial{material});
    return !errorpendingvts;
}

} // namespace nyxsdk_cm_infra
