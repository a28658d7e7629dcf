#include "nyxfilesdk/nyxioplugins/obj/material_writer.h"

#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{

namespace
{

using Material = KNyxSurfaceMaterial;

constexpr const char* kDefaultName = "default";

/// Whether the picture lies elsewhere than the coordinates say.
bool IsPlaced(const KNyxTexture& texture)
{
    using KVector = nyxVectorTemplate3<double>;
    return texture.Translation.Get() != KVector() || texture.Rotation.Get() != KVector() ||
           texture.GetScaleU() != 1 || texture.GetScaleV() != 1;
}

} // namespace

/// Blanks separate the names of libraries. Without them "my scene.obj" would share the one of "my_scene.obj".
KString GetLibraryName(const KString& objPath)
{
    KString name = ExtractFileName(objPath, true).Lower();
    name.ReplaceAll('\n', '_');
    name.ReplaceAll('\r', '_');
    if (std::ranges::any_of(name.View(), IsAsciiSpace))
        return MakeObjWord(name) + ".mtl";
    return (name.View().ends_with(".obj") ? name.Left(name.GetLen() - 4) : name) + ".mtl";
}

KString MakeObjWord(const char* name)
{
    KString word(name);
    std::replace_if(
        word.Buffer(), word.Buffer() + word.GetLen(), [](char c) { return IsAsciiSpace(c) || c == '\\'; },
        '_');
    return word;
}

KObjMaterialWriter::KObjMaterialWriter(const KString& objPath, KString& message)
    : mFileName(GetLibraryName(objPath)),
      mOut(MakeFullPathNoClean(ExtractDirectoryFromFilePath(objPath), mFileName)),
      mPictures(ExtractDirectoryFromFilePath(objPath), KPictureCopies::eAnyLength, message)
{
    mPictures.Reserve(ExtractFileName(objPath, true));
    mPictures.Reserve(mFileName);
    mNames.Add(kDefaultName);
    mOut << "# \n# Corvalent material file\n# Created with Morvane NYX\n# \n";
}

const KString& KObjMaterialWriter::Use(const Material* material, const KNyxTexture* texture,
                                       const KNyxTexture* second)
{
    if (second)
        mLostTextures.Add(second->GetName(), second);
    KString& name = mPairs[{material, texture}];
    if (!name.IsEmpty())
        return name;
    name = MakeObjWord(material && *material->GetName() ? material->GetName() : kDefaultName);
    if (mNames.Find(name, KUniqueNames::eExactCase))
        name = mNames.AddNumbered(name, "", KUniqueNames::eExactCase);
    mNames.Add(name);

    mOut << "\nnewmtl " << name << '\n';
    if (texture && texture->GetTextureUse() != KNyxTexture::eStandard) {
        mLostTextures.Add(texture->GetName(), texture);
    } else if (texture) {
        if (const KString picture = mPictures.Add(*texture); !picture.IsEmpty())
            mOut << "map_Kd " << picture << '\n';
        if (IsPlaced(*texture))
            mLostPlaces.Add(texture->GetName(), texture);
    }
    if (material && mMaterials.insert(material).second)
        NoteOtherTextures(*material, 1, mLostTextures);
    if (material)
        WriteValues(*material);
    else
        mOut << "illum 2\n";
    return name;
}

void KObjMaterialWriter::WriteValues(const Material& material)
{
    const bool isPhong = KNyxCast<KNyxSurfacePhong>(&material);
    const bool isMatte = !isPhong && KNyxCast<KNyxSurfaceLambert>(&material);
    auto writeColor = [&](const char* keyword, const std::optional<Material::KColorValue>& color) {
        if (color)
            mOut << keyword << ' ' << (*color)[0] << ' ' << (*color)[1] << ' ' << (*color)[2] << '\n';
    };
    writeColor("Ka", FindColor(material, Material::sAmbient, Material::sAmbientFactor));
    writeColor("Kd", FindMainColor(material));
    const auto glow = FindColor(material, Material::sEmissive, Material::sEmissiveFactor);
    if (glow && *glow != Material::KColorValue() &&
        GetMainChannel(material) == std::string_view(Material::sDiffuse))
        mLostGlow.Add(material.GetName(), &material);
    if (!isMatte)
        writeColor("Ks", FindColor(material, Material::sSpecular, Material::sSpecularFactor));
    mOut << (isMatte ? "illum 1\n" : "illum 2\n");
    if (const auto shininess = FindValue<double>(material, Material::sShininess); shininess && !isMatte)
        mOut << "Ns " << (isPhong ? *shininess : *shininess * 100) << '\n';

    if (const auto share = FindShare(material, Material::sTransparentColor, Material::sTransparencyFactor)) {
        const double opacity = 1 - *share;
        // Other programs take "Tr" for the opposite, and prefer "d" unless that is 1 in the file.
        if (opacity < 0.9999995)
            mOut << "Tr " << opacity << '\n';
        mOut << "d " << opacity << '\n';
    }
}

} // namespace nyxsdk_cm_infra
