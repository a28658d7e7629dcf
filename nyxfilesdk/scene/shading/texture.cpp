/*
 * Decides which picture a texture shows and translates between its enum values and the items of
 * its properties. An instance without a name of its own borrows both file names: GetShownName
 * walks up the chain of originals and answers with a full path where the documents differ.
 * mHasOwnFileName steers that walk, so SetFileName, FollowVideo and LeavePictureToInstances set it
 * together with mFileName. Destruct hands the names down to instances before the base class takes
 * the texture apart.
 */
#include "nyxfilesdk/scene/shading/texture.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxTexture)

namespace
{

using Texture = KNyxTexture;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    // member, name, type, default, flags, items
    {PropertyMember<&Texture::TextureTypeUse>,          "TextureTypeUse",          &DTEnum,    0,                  eFlagNone, "Color|Spherical Reflection Map|Sphere Map|Shadow Map|Light Map|Bump Map (NormalMap)"},
    {PropertyMember<&Texture::TextureAlpha>,            "Texture alpha",           &DTDouble,  1,                  eFlagsAnimated},
    {PropertyMember<&Texture::CurrentMappingType>,      "CurrentMappingType",      &DTEnum,    0,                  eFlagNone, "UV|Z|X|Y|Spherical|Cylindrical|Environment|Projection|Box|Face|None"},
    {PropertyMember<&Texture::WrapModeU>,               "WrapModeU",               &DTEnum,    Texture::eRepeat,   eFlagNone, "Repeat|Clamp"},
    {PropertyMember<&Texture::WrapModeV>,               "WrapModeV",               &DTEnum,    Texture::eRepeat,   eFlagNone, "Repeat|Clamp"},
    {PropertyMember<&Texture::UVSwap>,                  "UVSwap",                  &DTBool,    false},
    {PropertyMember<&Texture::Translation>,             "Translation",             &DTDouble3, {},                 eFlagsAnimated},
    {PropertyMember<&Texture::Rotation>,                "Rotation",                &DTDouble3, {},                 eFlagsAnimated},
    {PropertyMember<&Texture::Scaling>,                 "Scaling",                 &DTDouble3, {1, 1, 1},          eFlagsAnimated},
    {PropertyMember<&Texture::TextureRotationPivot>,    "TextureRotationPivot",    &DTDouble3},
    {PropertyMember<&Texture::TextureScalingPivot>,     "TextureScalingPivot",     &DTDouble3},
    {PropertyMember<&Texture::UseMaterial>,             "UseMaterial",             &DTBool,    false},
    {PropertyMember<&Texture::UseMipMap>,               "UseMipMap",               &DTBool,    false},
    {PropertyMember<&Texture::CurrentTextureBlendMode>, "CurrentTextureBlendMode", &DTEnum,    Texture::eAdditive, eFlagNone, "Translucent|Additive|Modulate|Modulate2"},
    {PropertyMember<&Texture::UVSet>,                   "UVSet",                   &DTString,  "default"},
};
// clang-format on

// What the properties hold, by the values of EMappingType, EPlanarMappingNormal and ETextureUse. The last one
// leads back as well.
constexpr int kMappingItems[] = {10, -1, 4, 5, 8, 9, 0, 6};
constexpr int kPlanarItems[] = {2, 3, 1};
// The table is its own inverse: eShadowMap is 1 and gives item 3, and place 3 holds 1 again.
// GetTextureUse relies on that.
constexpr int kUseItems[] = {0, 3, 4, 1, 2, 5};

template <size_t count>
int Translate(const int (&items)[count], int value, int other)
{
    // A negative value turns into a huge size_t, so one comparison rejects both ends of the range.
    return size_t(value) < count ? items[value] : other;
}

/// The name without the number that makes it unique.
std::string_view GetBaseName(std::string_view name)
{
    // "Wood 12" gives "Wood", and a name of digits alone gives an empty one.
    while (!name.empty() && (IsAsciiDigit(name.back()) || IsAsciiSpace(name.back())))
        name.remove_suffix(1);
    return name;
}

} // namespace

bool KNyxTexture::ConstructProperties(bool forceSet)
{
    KNyxShadingNode::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxTexture::Construct(const KNyxObject* from)
{
    KNyxShadingNode::Construct(from);
    // File names are left out, because an instance asks its original for them whenever they are
    // read.
    if (const auto* texture = KNyxCast<KNyxTexture>(from))
        CopySettings(*texture);
}

void KNyxTexture::Destruct(bool recursive, bool dependents)
{
    // Must come first, while the names and the list of instances can still be read.
    LeavePictureToInstances();
    KNyxShadingNode::Destruct(recursive, dependents);
}

void KNyxTexture::Reset()
{
    KNyxShadingNode::Reset();
    mSettings = {};
}

KNyxTexture& KNyxTexture::operator=(const KNyxTexture& other)
{
    // SetFileName refuses an empty name and changes nothing, so in that case the old name is
    // cleared by hand.
    if (this != &other) {
        // The names come first: with the properties they are made to lead to the same files from here.
        if (!SetFileName(other.GetFileName()))
            mFileName = {};
        mRelativeFileName = other.GetRelativeURI();
        CopyPropertiesFrom(other);
        KNyxShadingNode::operator=(other);
        CopySettings(other);
    }
    return *this;
}

void KNyxTexture::CopySettings(const KNyxTexture& other)
{
    mMediaName = other.mMediaName;
    mSettings = other.mSettings;
}

KNyxObject* KNyxTexture::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxObject* clone = CloneObject(*this, container, type);
    if (auto* instance = type == eCloneInstance ? KNyxCast<KNyxTexture>(clone) : nullptr)
        instance->CopyTakesFrom(*this);
    return clone;
}

bool KNyxTexture::operator==(const KNyxTexture& other) const
{
    // Only U and V of translation and scaling count. GetURI follows the originals, so an instance
    // can equal its original.
    return GetBaseName(GetName()) == GetBaseName(other.GetName()) &&
           GetTranslationU() == other.GetTranslationU() && GetTranslationV() == other.GetTranslationV() &&
           Rotation.CompareValue(other.Rotation) && GetScaleU() == other.GetScaleU() &&
           GetScaleV() == other.GetScaleV() && TextureAlpha.CompareValue(other.TextureAlpha) &&
           UseMaterial.CompareValue(other.UseMaterial) && TextureTypeUse.CompareValue(other.TextureTypeUse) &&
           UVSwap.CompareValue(other.UVSwap) && GetURI() == other.GetURI() &&
           mMediaName == other.mMediaName && mSettings == other.mSettings;
}

bool KNyxTexture::HasNameOfItsOwn() const
{
    // A video counts only if it holds its Path itself.
    const auto* video = GetSrcObject<KNyxVideo>();
    return mHasOwnFileName || (video && KNyxXRefManager::GetHolder(video->Path) == video);
}

bool KNyxTexture::HasOwnPicture() const { return !IsAReferenceTo() || HasNameOfItsOwn(); }

nyxURI KNyxTexture::GetShownName(nyxURI KNyxTexture::*name, const KNyxTexture& user) const
{
    const KNyxTexture* shown = this;
    // Stops at the first texture with its own, non-empty file name, or at the one that refers to
    // none. mFileName decides even for the relative name, so both names come from the same
    // texture. If C is an instance of B, B of A, and B was given a file, C shows that file.
    while (const auto* original = KNyxCast<KNyxTexture>(shown->GetReferenceTo())) {
        if (shown->HasNameOfItsOwn() && shown->mFileName.GetNumberOfURIs() > 0)
            break;
        shown = original;
    }
    const nyxURI& uri = shown->*name;
    // A relative name would count from the wrong folder in another document, so there it is made
    // full, starting from the document that holds it.
    const KNyxDocument* home = shown == &user ? nullptr : shown->GetDocument();
    return !home || home == user.GetDocument()
               ? uri
               : nyxURI(GetNyxSdkManager()->GetXRefManager().GetFullUrl(uri.ConvertToFileName(), home));
}

void KNyxTexture::LeavePictureToInstances() const
{
    for (int i = 0; i < GetReferencedByCount(); ++i) {
        auto* instance = KNyxCast<KNyxTexture>(GetReferencedBy(i));
        if (!instance || instance->HasNameOfItsOwn())
            continue;
        // Both names are made to count from the instance's document. The flag stops later walks
        // here, so instances of this instance find them too.
        instance->mFileName = GetShownName(&KNyxTexture::mFileName, *instance);
        instance->mRelativeFileName = GetShownName(&KNyxTexture::mRelativeFileName, *instance);
        instance->mHasOwnFileName = true;
    }
}

void KNyxTexture::SetMappingType(EMappingType type)
{
    mSettings.mappingType = type;
    // Planar mapping has an item for each normal: X gives 2, Y gives 3, Z gives 1. An unknown
    // normal gives -1 and leaves the property alone; an unknown type becomes item 10, "None".
    int item = type == ePlanar ? Translate(kPlanarItems, mSettings.planarNormal, -1)
                               : Translate(kMappingItems, type, kMappingItems[eNoMapping]);
    if (item >= 0)
        CurrentMappingType.Set(item);
}

void KNyxTexture::SetPlanarMappingNormal(EPlanarMappingNormal normal)
{
    mSettings.planarNormal = normal;
    // One item holds both type and normal, so it is written again. For other types the normal just
    // waits in mSettings.
    if (GetMappingType() == ePlanar)
        SetMappingType(ePlanar);
}

void KNyxTexture::UpdateMappingFromProperty()
{
    const int item = CurrentMappingType.Get();
    // The place in the table is the enum value: item 3 stands at place 1, which gives ePlanar with
    // ePlanarNormalY. Item 7, "Projection", is in neither table and leaves both settings as they
    // were.
    if (auto normal = std::ranges::find(kPlanarItems, item); normal != std::end(kPlanarItems)) {
        mSettings.mappingType = ePlanar;
        mSettings.planarNormal = EPlanarMappingNormal(normal - kPlanarItems);
    } else if (auto type = std::ranges::find(kMappingItems, item); type != std::end(kMappingItems)) {
        mSettings.mappingType = EMappingType(type - kMappingItems);
    }
}

void KNyxTexture::SetWrapMode(EWrapMode u, EWrapMode v)
{
    WrapModeU.Set(u);
    WrapModeV.Set(v);
}

void KNyxTexture::SetCropping(int left, int top, int right, int bottom)
{
    mSettings.left = left;
    mSettings.top = top;
    mSettings.right = right;
    mSettings.bottom = bottom;
}

void KNyxTexture::SetTextureUse(ETextureUse use) { TextureTypeUse.Set(Translate(kUseItems, use, 0)); }

KNyxTexture::ETextureUse KNyxTexture::GetTextureUse() const
{
    return ETextureUse(Translate(kUseItems, TextureTypeUse.Get(), 0));
}

bool KNyxTexture::SetFileName(const char* name)
{
    if (KString::ViewOf(name).empty())
        return false;
    const nyxURI uri(name);
    const auto* original = KNyxCast<KNyxTexture>(GetReferenceTo());
    if (!original) {
        // Needs the old name, so it runs before mFileName changes. Once set, the flag survives a
        // repeated call with the same name.
        mHasOwnFileName |= uri.ConvertToFileName() != mFileName.ConvertToFileName();
    } else {
        const nyxURI inherited = original->GetShownName(&KNyxTexture::mFileName, *this);
        // Here the flag can also go back to false: an instance given the inherited name shows its
        // original again.
        mHasOwnFileName = uri.ConvertToFileName() != inherited.ConvertToFileName();
        // An undo may bring back the name of the original. Then a video with another one is in the way.
        for (int i = mHasOwnFileName ? 0 : GetSrcObjectCount<KNyxVideo>(); i-- > 0;) {
            // Counts down, since disconnecting a video shortens the list. A video without its own
            // path may stay.
            auto* video = GetSrcObject<KNyxVideo>(i);
            if (KNyxXRefManager::GetHolder(video->Path) == video)
                DisconnectSrcObject(video);
        }
    }
    mFileName = uri;
    return true;
}

bool KNyxTexture::SetRelativeFileName(const char* name)
{
    if (KString::ViewOf(name).empty())
        return false;
    // An instance without a picture of its own stores this, but GetRelativeURI still answers with
    // the name of its original.
    mRelativeFileName = name;
    return true;
}

void KNyxTexture::FollowVideo(const char* fileName)
{
    if (KString::ViewOf(fileName).empty())
        return;
    mFileName = fileName;
    // From here on HasNameOfItsOwn depends on the video alone.
    mHasOwnFileName = false;
}

} // namespace nyxsdk_cm_infra
