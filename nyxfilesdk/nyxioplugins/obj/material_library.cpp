#include "nyxfilesdk/nyxioplugins/obj/material_library.h"

#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_text.h"
#include "nyxfilesdk/scene/scene.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

namespace
{

/// Pictures that scenes of OBJ files have no place for, like all of "map_" but the diffuse one
constexpr std::string_view kOtherMaps[] = {"bump", "decal", "disp", "norm", "refl"};

/// Takes off the options that may stand before the name of a picture: "-s 2 2 1 my wood.png".
std::string_view TakeOptions(std::string_view text, KObjPlacement& placement)
{
    while (text.starts_with('-')) {
        std::string_view rest = text;
        const std::string_view option = TakeWord(rest);
        const bool isPlacement = option == "-o" || option == "-s" || option == "-t"; // up to three numbers
        double ignored[3];
        double* numbers = option == "-s" ? placement.scale : option == "-o" ? placement.offset : ignored;
        for (int count = isPlacement ? 3 : option == "-mm" ? 2 : 1; count > 0; --count) {
            std::string_view next = rest;
            const std::string_view word = TakeWord(next);
            double number;
            if (Trimmed(next).empty() || (isPlacement && ParseNumber(word, number) != word.size()))
                break;
            if (isPlacement && std::isfinite(number))
                *numbers++ = number;
            rest = next;
        }
        rest = Trimmed(rest);
        if (rest.empty())
            break; // the name itself begins like that
        text = rest;
    }
    return text;
}

} // namespace

KObjMaterials::KObjMaterials(KNyxScene& scene, const KString& objFile)
    : mScene(scene), mManager(*scene.GetNyxSdkManager()), mFolder(ExtractDirectoryFromFilePath(objFile)),
      mOwnLibrary(ChangeFileExtension(ExtractFileName(objFile, true), ".mtl"))
{}

KObjMaterials::~KObjMaterials()
{
    for (KDefinition& definition : mDefinitions) {
        if (definition.material && definition.material->GetDstObjectCount() == 0)
            definition.material->Destroy();
    }
}

bool KObjMaterials::OpenLibrary(std::string_view names)
{
    if (names.empty() || Open(names))
        return !names.empty();
    bool areAllOpen = true;
    for (std::string name; !(name = TakeFileName(names)).empty() && name[0] != '#';)
        areAllOpen &= Open(name);
    // Both files may have been renamed together.
    const size_t count = mLibraries.size();
    return areAllOpen || (Read(mFiles.FindAsNamed(mFolder, mOwnLibrary)) && mLibraries.size() > count);
}

bool KObjMaterials::Open(std::string_view name) { return Read(mFiles.Find(mFolder, KString(name))); }

bool KObjMaterials::Read(const KString& path)
{
    platform::KFileStatus status;
    KLineReader lines;
    if (!platform::GetStatus(path, status) || !status.mIsFile || !lines.Open(path))
        return false;
    if (!mLibraries.insert({status.mDevice, status.mIndex}).second)
        return true;

    const KString folder = ExtractDirectoryFromFilePath(KFullPath(path));
    KDefinition* definition = nullptr;
    for (std::string_view line; lines.Next(line);) {
        const std::string_view keyword = TakeWord(line);
        line = Trimmed(line);
        if (keyword == "newmtl") {
            const int number = int(mDefinitions.size());
            definition = &mDefinitions.emplace_back();
            definition->folder = folder;
            mWholeNames.Add(line, number);
            mFirstWords.Add(TakeWord(line), number);
        } else if (definition) {
            definition->Read(keyword, line);
        }
    }
    return !lines.HasFailed();
}

void KObjMaterials::KDefinition::Read(std::string_view keyword, std::string_view rest)
{
    double numbers[3] = {};
    const size_t count = ParseNumbers(rest, numbers);
    if (count == 3 && keyword == "Ka") {
        ambient = {numbers[0], numbers[1], numbers[2]};
    } else if (count == 3 && keyword == "Kd") {
        diffuse = {numbers[0], numbers[1], numbers[2]};
    } else if (count == 3 && keyword == "Ks") {
        specular = {numbers[0], numbers[1], numbers[2]};
    } else if (keyword == "illum") {
        ParseNumber(rest, illumination);
    } else if (count > 0 && keyword == "Ns") {
        shininess = numbers[0];
    } else if (count > 0 && keyword == "d") {
        opacity = dissolve = numbers[0];
    } else if (count > 0 && keyword == "Tr") {
        // Some programs mean the same by both lines, others the opposite.
        const bool isOpposite = dissolve && std::fabs(*dissolve + numbers[0] - 1) < 1e-4;
        opacity = isOpposite ? *dissolve : numbers[0];
    } else if (keyword == "map_Kd" && !rest.empty()) {
        placement = {};
        picture = GetPlainName(TakeOptions(rest, placement));
    } else if (keyword.starts_with("map_") || std::ranges::count(kOtherMaps, keyword) > 0 ||
               (keyword == "Ke" && std::ranges::any_of(numbers, std::identity()))) {
        passedOver.emplace(keyword);
    }
}

void KObjMaterials::KNames::Add(std::string_view name, int number)
{
    exact.try_emplace(KString(name), number);
    folded.try_emplace(KString(name).Lower(), number);
}

int KObjMaterials::KNames::Find(std::string_view name) const
{
    if (const auto found = exact.find(KString(name)); found != exact.end())
        return found->second;
    const auto found = folded.find(KString(name).Lower());
    return found != folded.end() ? found->second : -1;
}

int KObjMaterials::Find(std::string_view name)
{
    int number = mWholeNames.Find(name);
    if (number < 0) {
        std::string_view rest = name;
        name = TakeWord(rest);
        number = mWholeNames.Find(name);
    }
    if (number < 0)
        number = mFirstWords.Find(name);
    if (number >= 0) {
        KDefinition& definition = mDefinitions[size_t(number)];
        if (definition.name.IsEmpty()) {
            definition.name = name;
            for (const std::string& keyword : definition.passedOver)
                mNotices.try_emplace(keyword, "Not read: " + KString(keyword.c_str()))
                    .first->second.Add(definition.name);
        }
        mHasFoundTexture |= !definition.picture.IsEmpty();
    }
    return number;
}

KString KObjMaterials::DescribeLosses() const
{
    KString text = mMissingPictures.GetLine();
    for (const auto& [keyword, notice] : mNotices)
        text += notice.GetLine();
    return text;
}

KNyxSurfaceMaterial* KObjMaterials::GetMaterial(int number)
{
    KDefinition& definition = mDefinitions[size_t(number)];
    if (definition.material)
        return definition.material;
    KNyxSurfacePhong* phong =
        definition.illumination > 1 ? KNyxSurfacePhong::Create(&mManager, definition.name) : nullptr;
    KNyxSurfaceLambert* material = phong ? phong : KNyxSurfaceLambert::Create(&mManager, definition.name);
    if (!material)
        return nullptr;

    auto set = [](auto color, auto factor, const std::optional<KColor>& value, double share = 1) {
        if (value) {
            color.Set(*value);
            factor.Set(share);
        }
    };
    set(material->GetAmbientColor(), material->GetAmbientFactor(), definition.ambient);
    set(material->GetDiffuseColor(), material->GetDiffuseFactor(), definition.diffuse);
    if (definition.opacity)
        set(material->GetTransparentColor(), material->GetTransparencyFactor(), KColor{1, 1, 1},
            1 - *definition.opacity);
    if (phong)
        set(phong->GetSpecularColor(), phong->GetSpecularFactor(), definition.specular);
    if (phong && definition.shininess)
        phong->GetShininess().Set(*definition.shininess);
    definition.material = material;
    return material;
}

KNyxTexture* KObjMaterials::GetTexture(int number, ETextureFor user)
{
    KDefinition& definition = mDefinitions[size_t(number)];
    KNyxWeakPointer<KNyxTexture>& texture = definition.textures[user];
    if (texture || definition.picture.IsEmpty())
        return texture;
    texture = KNyxTexture::Create(&mScene, definition.name);
    if (!texture)
        return nullptr;
    // A comment may follow the name, which may hold the same characters itself.
    if (const int comment = definition.picture.Find(" #"); comment > 0) {
        const KString name = definition.picture.Left(size_t(comment)).UnPad(KString::eRight);
        if (IsRegularFile(MakeFullPath(definition.folder, name)) &&
            !IsRegularFile(MakeFullPath(definition.folder, definition.picture)))
            definition.picture = name;
    }
    const KString path = mFiles.Find(definition.folder, definition.picture);
    if (!KNamedFiles::IsFound(path))
        mMissingPictures.AddOnce(definition.picture);
    texture->SetFileName(path);
    texture->SetRelativeFileName(definition.picture);
    const auto& [scale, offset] = definition.placement;
    texture->SetScale(scale[0], scale[1]);
    texture->SetTranslation(offset[0], offset[1]);
    if (user == eSurface)
        texture->SetSwapUV(true);
    return texture;
}

} // namespace nyxsdk_cm_infra
