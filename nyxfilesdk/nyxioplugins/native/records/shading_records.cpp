/*
 * Converts textures, layered textures, surface materials, videos and shader binding tables between
 * scene objects and the records of a scene file. Videos have a hand-written pair of functions, and
 * the other four kinds have tables of fields, whose rows join a record name to its writer, its
 * reader and the layouts it belongs to. The order of rows matters where one reader builds on
 * another, as with the search for moved pictures after the names. Steps that need connected
 * objects are put off with AfterConnections and look their object up again by id. On writing,
 * changed values go into a KFileValues, so that the file can differ from the scene.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/images/document_videos.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

// Textures, materials, videos (the pictures of textures) and the tables that bind shaders.

namespace nyxsdk_cm_infra
{
namespace
{

// Textures

constexpr KWord kAlphaWords[] = {{KNyxTexture::eNoAlpha, "None"},
                                 {KNyxTexture::eRGBIntensity, "RGB_Intensity"},
                                 {KNyxTexture::eBlack, "Alpha_Black"}};

// An instance whose stored name equals that of its original gets no record, and ReadTextureName
// then leaves its name alone. A texture without an original has its name written in any case.
void WriteTextureName(KRecordWriter& out, const char* name, KNyxTexture& texture)
{
    const KNyxObject* original = out.GetOriginal(texture);
    if (const KString stored = out.GetStoredName(texture);
        !original || out.GetStoredName(*original) != stored)
        out.Put(name, stored);
}

// Layouts differ in how they hold the name: eVersion7 has it behind a prefix, which is cut off,
// and the others have a stored form, which is decoded for the texture class.
void ReadTextureName(KRecordReader& in, const char* name, KNyxTexture& texture)
{
    if (KString stored; in.Get(name, stored))
        texture.SetInitialName(in.Is(eVersion7) ? KNyxObject::StripPrefix(stored)
                                                : DecodeStoredName(stored, KNyxTexture::ClassId));
}

// The texture keeps the bare name. The prefix is cut here and put back by GetMedia, so the two
// must change together.
void SetMedia(KNyxTexture& texture, const KString& name)
{
    texture.SetMediaName(KNyxObject::StripPrefix(name));
}

KString GetMedia(const KNyxTexture& texture)
{
    return KNyxSdkManager::PrefixName("Video::", texture.GetMediaName());
}

// The record has left, right, top, bottom, but the texture's setter takes left, top, right,
// bottom. A record of 1, 2, 3, 4 thus becomes SetCropping(1, 3, 2, 4). The getters in the field
// row follow the order of the record.
void SetCropping(KNyxTexture& texture, int left, int right, int top, int bottom)
{
    texture.SetCropping(left, top, right, bottom);
}

// The mapping is derived from the properties, so it can be updated no sooner than they are read.
// Plain and layered textures share this reader, hence the template.
template <class Texture>
void ReadTextureProperties(KRecordReader& in, const char* name, Texture& texture)
{
    KPropertiesHelper::Read(in, name, texture);
    texture.UpdateMappingFromProperty();
}

// The early layout has records in place of the properties.

using T = KNyxTexture;
// All layout bits but that of eEarly5. A row with this mask and a row with eEarly5 can have the
// same record name, as the two for "TextureName" and "Media" do, without both applying to one
// file.
constexpr unsigned kNotEarly = kAllLayouts & ~eEarly5;

// WriteMappingType compares a type with the number of rows here to see whether it has a word. The
// rows must therefore cover the values from zero upwards without a gap.
constexpr KWord kMappingWords[] = {{T::eNoMapping, "None"},
                                   {T::ePlanar, "Planar"},
                                   {T::eSpherical, "Spherical"},
                                   {T::eCylindrical, "Cylindrical"},
                                   {T::eBox, "Box"},
                                   {T::eFace, "Face"},
                                   {T::eUV, "UV"},
                                   {T::eEnvironment, "Environment"}};
constexpr KWord kNormalWords[] = {
    {T::ePlanarNormalX, "X"}, {T::ePlanarNormalY, "Y"}, {T::ePlanarNormalZ, "Z"}};
constexpr KWord kUseWords[] = {{T::eStandard, "Standard"},
                               {T::eShadowMap, "ShadowMap"},
                               {T::eLightMap, "LightMap"},
                               {T::eSphericalReflectionMap, "SphericalReflexionMap"},
                               {T::eSphereReflectionMap, "SphereReflexionMap"},
                               {T::eBumpNormalMap, "BumpNormalMap"}};

// A name listed for this texture in the writer goes before the texture's own. Either way the
// prefix is added, which SetMedia takes off again on reading.
void WriteMediaName(KRecordWriter& out, const char* name, T& texture)
{
    const auto listed = out.mMediaNames.find(&texture);
    out.Put(name, WithPrefix(listed != out.mMediaNames.end() ? listed->second : texture.GetMediaName()));
}

// A type outside the table is written as "UV". The cast to size_t turns a negative value into a
// huge one, so a single comparison covers both ends of the range.
void WriteMappingType(KRecordWriter& out, const char* name, T& texture)
{
    const auto type = texture.GetMappingType();
    out.Put(name, GetWord(kMappingWords, size_t(type) < std::size(kMappingWords) ? type : T::eUV));
}

void ReadMappingType(KRecordReader& in, const char* name, T& texture)
{
    texture.SetMappingType(T::EMappingType(FindWord(kMappingWords, in.GetFile().FieldReadC(name))));
}

// The last connected video counts. If it holds its own Path, the texture repeats the relative name
// that WriteVideo has set on it, so both records agree. Without a video, or with one that takes
// its Path from another object, GetWay works the name out from the texture's own names.
void WriteRelativeName(KRecordWriter& out, const char* name, KNyxTexture& texture)
{
    const auto* video = texture.GetSrcObject<KNyxVideo>(texture.GetSrcObjectCount<KNyxVideo>() - 1);
    const bool knowsWay = video && KNyxXRefManager::GetHolder(video->Path) == video; // it was written before
    out.Put(name, knowsWay ? video->GetRelativeFileName()
                           : GetWay(out, texture, texture.GetFileName(), texture.GetRelativeFileName()));
}

/// An instance without names in its record has those of its original. LeaveFormerPicture gives a missing
/// original the name of the picture that serves in its place.
bool HasNameOfOriginal(KNyxTexture& original, KNyxTexture& texture)
{
    // This is the sameness test of both the "FileName" and the "RelativeFilename" row, so the two
    // records are left out together. FindMovedPicture takes the absence of both as the sign of an
    // instance that shows its original's picture.
    return !texture.HasOwnPicture() ||
           (InheritsFromMissing(texture) && original.GetFileName() == texture.GetFileName());
}

using KFileName = KValuesHelper<&T::SetFileName, &T::GetFileName>;
using KRelativeName = KValuesHelper<&T::SetRelativeFileName, &T::GetRelativeFileName>;

/// An instance without names in its record shows the picture of its original. If its video couldn't be stored
/// as a link, since the library has two of that name, the video has the picture as it was at the save. That
/// picture serves only where the original's is missing.
void LeaveFormerPicture(KNyxTexture& texture)
{
    // For a missing original the name passes from the instance to the original, and nothing else
    // is done. Otherwise the videos of the instance are looked at below.
    auto* original = KNyxCast<KNyxTexture>(texture.GetReferenceTo());
    if (original && FindMissingOriginal(*original)) {
        original->SetFileName(texture.GetFileName());
        return;
    }
    // If the picture of the original can't be found, the function ends here and the instance keeps
    // its videos, since their picture is then the one that can serve.
    KString path;
    if (!original || !texture.GetNyxSdkManager()->GetXRefManager().GetResolvedUrl(
                         original->GetFileName(), original->GetDocument(), path))
        return;
    // The loop runs from the end because each disconnection moves the later videos down by one.
    // Counting upwards would pass over the video that follows a removed one.
    const int count = texture.GetSrcObjectCount<KNyxVideo>();
    for (int i = count - 1; i >= 0; --i) {
        KNyxVideo* video = texture.GetSrcObject<KNyxVideo>(i);
        // The holder is the object whose Path value the video shows. A video that holds its own
        // has the picture of the save, and one that follows a missing video has no present
        // original either. Both are taken off, and videos that follow a present original stay.
        const KNyxObject* holder = KNyxXRefManager::GetHolder(video->Path);
        if (holder == video || FindMissingOriginal(*holder))
            texture.DisconnectSrcObject(video);
    }
    // A new video is connected if at least one was taken off. With an unchanged count the existing
    // connections are right already.
    if (texture.GetSrcObjectCount<KNyxVideo>() < count)
        ConnectTextureVideo(texture);
}

/// Runs after the names are read. A texture with a video gets the video's names when the two are connected.
void FindMovedPicture(KRecordReader& in, const char*, T& texture)
{
    // The field row for this function has no writer. It repeats the record name "FileName" so as
    // to run behind the two rows that read the names, and it changes what they have set.
    KNyx& file = in.GetFile();
    if (texture.IsAReferenceTo() && file.FieldGetInstanceCount("FileName") == 0 &&
        file.FieldGetInstanceCount("RelativeFilename") == 0) {
        // Videos and originals are reached through connections, so the work has to wait for them.
        // The lambda keeps the id and looks the texture up again, doing nothing if the id no
        // longer leads to a texture. It also refers to the reader, which must live until the
        // lambda has run.
        in.AfterConnections([&in, id = in.mHead.id] {
            if (auto* instance = KNyxCast<KNyxTexture>(in.FindObject(id)))
                LeaveFormerPicture(*instance);
        });
        return;
    }
    // Both names are copied before either is changed. The relative name is set again at the end,
    // so it stays as the file has it whatever setting the file name or following a video does to
    // it.
    const KString name = texture.GetFileName();
    const KString relativeName = texture.GetRelativeFileName();
    // With an empty file name the relative name is taken as it stands and no search is made. With
    // both present, the search gets both.
    if (!texture.IsAReferenceTo())
        texture.SetFileName(name.IsEmpty() ? relativeName : FindMovedFile(in, name, relativeName));
    else // an instance goes on following its original, unless it gets a video with a name
        texture.FollowVideo(FindMovedFile(in, name, relativeName));
    texture.SetRelativeFileName(relativeName);
}

// Keeps values of early files in the range from 0 to 1: 1.5 becomes 1 and -0.2 becomes 0.
void SetAlpha(T& texture, double alpha) { texture.SetDefaultAlpha(std::clamp(alpha, 0.0, 1.0)); }

// clang-format off
constexpr KField<T> kTextureFields[] = {
    {"Type",                 Values<nullptr, &T::GetTextureType>(), eUnlessSame},
    {"Version",              Constant<202>()},
    {"TextureName",          {WriteTextureName, ReadTextureName}, 0, kNotEarly},
    {"TextureName",          {WriteTextureName}, 0, eEarly5},
    {kProperties,            {KPropertiesHelper::Write, ReadTextureProperties}, 0, kNotEarly},
    {"Media",                Values<SetMedia, GetMedia>(), eUnlessSame, kNotEarly},
    {"Media",                {WriteMediaName, KValuesHelper<SetMedia, GetMedia>::Read}, 0, eEarly5},
    {"FileName",             {KFileName::Write, KFileName::Read, HasNameOfOriginal}, eUnlessSame, kNotEarly},
    {"RelativeFilename",     {WriteRelativeName, KRelativeName::Read, HasNameOfOriginal}, eUnlessSame, kNotEarly},
    {"FileName",             {nullptr, FindMovedPicture}, 0, kNotEarly},
    {"Translation",          Values<&T::SetTranslation, &T::GetTranslationU, &T::GetTranslationV>(), 0, eEarly5},
    {"Scaling",              Values<&T::SetScale, &T::GetScaleU, &T::GetScaleV>(), 0, eEarly5},
    {"ModelUVTranslation",   Values<&T::SetUVTranslation, [](const T& t) { return t.GetUVTranslation(); }>(), eUnlessSame},
    {"ModelUVScaling",       Values<&T::SetUVScaling, [](const T& t) { return t.GetUVScaling(); }>(), eUnlessSame},
    {"Rotation",             Property<&T::Rotation>(), 0, eEarly5},
    {"TextureAlpha",         Values<SetAlpha, &T::GetDefaultAlpha>(), 0, eEarly5},
    {"Texture_Alpha_Source", Word<kAlphaWords, &T::SetAlphaSource, &T::GetAlphaSource>(), eUnlessSame},
    {"Cropping",             Values<SetCropping, &T::GetCroppingLeft, &T::GetCroppingRight,
                                    &T::GetCroppingTop, &T::GetCroppingBottom>(), eUnlessSame},
    {"Texture_Mapping_Type", {WriteMappingType, ReadMappingType}, 0, eEarly5},
    {"Texture_Planar_Mapping_Normal", Word<kNormalWords, &T::SetPlanarMappingNormal, &T::GetPlanarMappingNormal>(), 0, eEarly5},
    {"SwapUV",               Property<&T::UVSwap>(), 0, eEarly5},
    {"MaterialMode",         ValueOr<T::eUseMaterial, &T::SetMaterialUse, &T::GetMaterialUse>(), 0, eEarly5},
    {"TextureUse",           Word<kUseWords, &T::SetTextureUse, &T::GetTextureUse>(), 0, eEarly5},
    {"WrapU",                Property<&T::WrapModeU>(), 0, eEarly5},
    {"WrapV",                Property<&T::WrapModeV>(), 0, eEarly5},
    {"BlendMode",            ValueOr<T::eTranslucent, &T::SetBlendMode, &T::GetBlendMode>(), 0, eEarly5},
};
// clang-format on

void WriteBlendModes(KRecordWriter& out, const char* name, KNyxLayeredTexture& texture)
{
    // All modes go into one field, in the order of the layers, up to the first index for which the
    // texture has no mode. ReadBlendModes relies on the position alone to match a mode with its
    // layer.
    out.GetFile().FieldWriteBegin(name);
    KNyxTexture::EBlendMode mode;
    for (int i = 0; texture.GetTextureBlendMode(i, mode); ++i)
        out.Add(mode);
    out.GetFile().FieldWriteEnd();
}

/// Waits for the connections, since each connected texture begins with a default blend mode.
void ReadBlendModes(KRecordReader& in, const char* name, KNyxLayeredTexture&)
{
    // GetNumbers gives a view of numbers that belong to the reader. The lambda runs much later, so
    // it takes a copy in a vector and not the view.
    const std::span<const int> modes = in.GetNumbers<int>(name);
    in.AfterConnections([&in, id = in.mHead.id, modes = std::vector<int>(modes.begin(), modes.end())] {
        auto* texture = KNyxCast<KNyxLayeredTexture>(in.FindObject(id));
        for (int i = 0; texture && i < int(modes.size()); ++i) {
            // Numbers from a file needn't be valid modes. Those below 0 or above eModulate2 become
            // eTranslucent, so a damaged value costs one layer its mode and leaves the others as
            // they are.
            const bool isKnown = modes[size_t(i)] >= 0 && modes[size_t(i)] <= KNyxTexture::eModulate2;
            texture->SetTextureBlendMode(i, isKnown ? KNyxTexture::EBlendMode(modes[size_t(i)])
                                                    : KNyxTexture::eTranslucent);
        }
    });
}

// The blend modes are a record of their own because they belong to the layers by index. The rest
// of a layered texture is read like a plain one, through the same property reader.
constexpr KField<KNyxLayeredTexture> kLayeredTextureFields[] = {
    {"LayeredTexture", Constant<100>()},
    {kProperties, {KPropertiesHelper::Write, ReadTextureProperties}},
    {"BlendModes", {WriteBlendModes, ReadBlendModes}}};

// Materials

/// Older programs know a material by single values, such as the product of a colour and its factor. Files
/// have these as properties, which the material itself does not keep.
struct KChannel
{
    // Equality compares this as a pointer and not as text. Lists that are compared with each other
    // must therefore both come from GetChannels, which takes the names from literals.
    const char* name;
    int count; // 3 for a colour
    // With a count of 1 the other two are zero, as aggregate initialisation leaves them. Equality
    // and IsDerived compare all three without asking for the count, so they depend on that.
    double values[3];

    bool operator==(const KChannel&) const = default;
};

// Reduces a colour to one number for the channels that have no colour: (0.2, 0.4, 0.6) gives 0.4.
double GetAverage(const nyxVectorTemplate3<double>& color) { return (color[0] + color[1] + color[2]) / 3; }

/// None for materials of other classes.
std::vector<KChannel> GetChannels(const KNyxSurfaceMaterial* material)
{
    // A null material gives an empty list, which WriteMaterialProperties uses to write no channels
    // at all. Phong is a subclass of Lambert here, so the Lambert part below serves both, and
    // Phong adds its own channels to it.
    const bool isPhong = material && material->Is(KNyxSurfacePhong::ClassId);
    if (!isPhong && !(material && material->Is(KNyxSurfaceLambert::ClassId)))
        return {};
    // A colour of (0.8, 0.4, 0.2) with a factor of 0.5 becomes the channel (0.4, 0.2, 0.1).
    auto getColor = [](const char* name, const KVectorProperty& color, const KNumberProperty& factor) {
        const auto c = color.Get();
        const double f = factor.Get();
        return KChannel{name, 3, {c[0] * f, c[1] * f, c[2] * f}};
    };
    const auto& lambert = static_cast<const KNyxSurfaceLambert&>(*material);
    std::vector<KChannel> channels = {
        getColor("Emissive", lambert.GetEmissiveColor(), lambert.GetEmissiveFactor()),
        getColor("Ambient", lambert.GetAmbientColor(), lambert.GetAmbientFactor()),
        getColor("Diffuse", lambert.GetDiffuseColor(), lambert.GetDiffuseFactor()),
    };
    // Opacity is what transparency leaves of 1. A white transparent colour with a factor of 0.25
    // gives 1 - 1 * 0.25 = 0.75.
    const double opacity =
        1 - GetAverage(lambert.GetTransparentColor().Get()) * lambert.GetTransparencyFactor().Get();
    if (isPhong) {
        const auto& phong = static_cast<const KNyxSurfacePhong&>(lambert);
        channels.push_back(getColor("Specular", phong.GetSpecularColor(), phong.GetSpecularFactor()));
        channels.push_back({"Shininess", 1, {phong.GetShininess().Get()}});
        channels.push_back({"Opacity", 1, {opacity}});
        // The factor counts twice.
        const double factor = phong.GetReflectionFactor().Get();
        // An average reflection colour of 0.5 with a factor of 0.5 gives 0.5 * 0.5 * 0.5 = 0.125.
        channels.push_back(
            {"Reflectivity", 1, {GetAverage(phong.GetReflectionColor().Get()) * factor * factor}});
    } else {
        channels.push_back({"Opacity", 1, {opacity}});
    }
    return channels;
}

void WriteMaterialProperties(KRecordWriter& out, const char*, KNyxSurfaceMaterial& material)
{
    // For an instance, the channels of its original are known, and those with exactly the same
    // values are left out. Without an original the known list is empty and each channel counts as
    // new.
    const auto* original = KNyxCast<KNyxSurfaceMaterial>(out.GetOriginal(material));
    const std::vector<KChannel> known = GetChannels(original);
    // The values of a missing original aren't known, and older programs don't read originals.
    const bool hasNone = out.mIsOutside || (original && InheritsFromMissing(material));
    // The channels are added to what the file gets and not to the material, so writing leaves no
    // extra properties in the scene. They must be added before WriteProperties is called below.
    KFileValues values(material);
    for (const KChannel& channel : GetChannels(hasNone ? nullptr : &material)) {
        // If the host has a property of such a name, the file holds the host's.
        if (std::ranges::find(known, channel) == known.end() && !material.FindProperty(channel.name).IsValid())
            values.Add(channel.name, channel.count == 3 ? DTDouble3 : DTDouble, channel.values);
    }
    WriteProperties(out, material, values);
    WriteObjectFlags(out, material);
}

/// Sets the properties to the single values, which are all that files of older programs have.
void TakeChannels(KNyxSurfaceMaterial& material)
{
    // Other material classes have no channels, as in GetChannels, and stay as they were read.
    const bool isPhong = material.Is(KNyxSurfacePhong::ClassId);
    if (!isPhong && !material.Is(KNyxSurfaceLambert::ClassId))
        return;
    // The channel is already the product of colour and factor. It goes into the colour, and the
    // factor becomes 1, since the former factor would otherwise be applied a second time. A file
    // without the channel leaves both alone.
    auto takeColor = [&](const char* name, KVectorProperty color, KNumberProperty factor) {
        if (const KNyxProperty channel = material.FindProperty(name); channel.IsValid()) {
            color.Set(channel.Get<nyxVectorTemplate3<double>>());
            factor.Set(1);
        }
    };
    // The sign and offset turn a channel into its property. Opacity has -1 and 1, so 0.75 becomes
    // a transparency factor of 1 - 0.75 = 0.25. Shininess has 1 and 0, which takes the number over
    // unchanged.
    auto takeNumber = [&](const char* name, KNumberProperty number, double sign, double offset) {
        if (const KNyxProperty channel = material.FindProperty(name); channel.IsValid())
            number.Set(offset + sign * channel.Get<double>());
    };
    const auto& lambert = static_cast<const KNyxSurfaceLambert&>(material);
    takeColor("Emissive", lambert.GetEmissiveColor(), lambert.GetEmissiveFactor());
    takeColor("Ambient", lambert.GetAmbientColor(), lambert.GetAmbientFactor());
    takeColor("Diffuse", lambert.GetDiffuseColor(), lambert.GetDiffuseFactor());
    takeNumber("Opacity", lambert.GetTransparencyFactor(), -1, 1);
    if (isPhong) {
        const auto& phong = static_cast<const KNyxSurfacePhong&>(material);
        takeColor("Specular", phong.GetSpecularColor(), phong.GetSpecularFactor());
        takeNumber("Shininess", phong.GetShininess(), 1, 0);
        takeNumber("Reflectivity", phong.GetReflectionFactor(), 1, 0);
    }
}

// Written into each material record. ReadMaterialProperties takes any lower number as a sign that
// the single values count and the other properties don't, so raising it changes how existing files
// are read.
constexpr int kMaterialVersion = 102;

/// Whether the property has the value that follows from the others, as exactly as text files hold it.
bool IsDerived(const KNyxProperty& property, const KChannel& channel)
{
    // Zeros stand in for the values that a single number doesn't fill, to match the zeros in the
    // channel. A property that can't be read as the expected type counts as not derived. The
    // tolerance grows with the value: about 1.5e-9 at 0.5 and about 1e-7 at 100.
    double values[3] = {};
    return property.Get(values, channel.count == 3 ? eVector : eNumber) &&
           std::ranges::equal(values, channel.values,
                              [](double a, double b) { return std::abs(a - b) <= 1e-9 * (1 + std::abs(b)); });
}

void ReadMaterialProperties(KRecordReader& in, const char* name, KNyxSurfaceMaterial& material)
{
    // A record without a version counts as 100 and thus as older than kMaterialVersion.
    int version = 100;
    in.Get("Version", version);
    // The single values arrive as ordinary properties of the material. TakeChannels looks them up
    // by name, so it has to run after this and before the loop below, which destroys them.
    KPropertiesHelper::Read(in, name, material);
    const bool isOlder = version < kMaterialVersion;
    const bool isOriginalMissing = InheritsFromMissing(material);
    if (isOlder)
        TakeChannels(material);
    // The single values go, since the next change would make them wrong. A host's properties stay.
    for (const KChannel& channel : GetChannels(&material)) {
        // A property goes if it is neither user-defined nor animatable and one of three things
        // holds: TakeChannels has used it, the original is missing, or it matches what the other
        // properties give. In a current file a value that doesn't match stays, since it may carry
        // something of its own. Destroying is possible within the loop because it runs over a
        // finished list of channels and not over the properties.
        KNyxProperty property = material.FindProperty(channel.name);
        if (property.IsValid() && !property.GetFlag(eFlagUserDefined) && !property.GetFlag(eFlagAnimatable) &&
            (isOlder || isOriginalMissing || IsDerived(property, channel)))
            property.Destroy();
    }
}

// Lower case is the form in the file, as this is the getter behind the "ShadingModel" row.
// FindModelClass ignores case, so both spellings lead to the same class.
KString GetShadingModel(const KNyxSurfaceMaterial& material)
{
    return material.GetShadingModel().Get().Lower();
}

/// FindMaterialClass has left the shading model in the head.
void ReadShadingModel(KRecordReader& in, const char* name, KNyxSurfaceMaterial& material)
{
    // With kVersion5 the record itself is read, and "phong" serves if there is none. Otherwise the
    // name from the head is set, but not for an instance, which goes on following its original,
    // and not if the two differ in case alone, which keeps the spelling that the property has.
    KStringProperty shadingModel = material.GetShadingModel();
    if (in.Is(kVersion5))
        shadingModel.Set(KString(in.GetFile().FieldReadC(name, "phong")).Lower());
    else if (!in.mHead.original && !EqualNoCase(shadingModel.Get(), in.mHead.subtype))
        shadingModel.Set(in.mHead.subtype);
}

void SetMultiLayer(KNyxSurfaceMaterial& material, bool isOn) { material.GetMultiLayer().Set(isOn); }
bool GetMultiLayer(const KNyxSurfaceMaterial& material) { return material.GetMultiLayer().Get(); }

using KModel = KValuesHelper<nullptr, GetShadingModel>;

constexpr KField<KNyxSurfaceMaterial> kMaterialFields[] = {
    {"Version", Constant<kMaterialVersion>()},
    {"ShadingModel", {KModel::Write, ReadShadingModel, KModel::IsSame}, eReadEarly | eUnlessSame},
    {"MultiLayer", Values<SetMultiLayer, GetMultiLayer>(), eReadEarly | eUnlessSame},
    {kProperties, {WriteMaterialProperties, ReadMaterialProperties}},
};

/// Invalid for a shading model without a class of its own.
kNyxClassId FindModelClass(const KString& model)
{
    // Blinn has no class of its own and shares that of Phong. The property with the shading model
    // still tells the two apart.
    if (EqualNoCase(model, "Phong") || EqualNoCase(model, "Blinn"))
        return KNyxSurfacePhong::ClassId;
    return EqualNoCase(model, "Lambert") ? KNyxSurfaceLambert::ClassId : kNyxClassId();
}

/// The subtype names the shading model or a host's class. Without a subtype, a record names the model.
kNyxClassId FindMaterialClass(KRecordReader& in)
{
    if (in.Is(kVersion5))
        return KNyxSurfacePhong::ClassId; // whatever it says
    // An instance must be of the same class as its original, so this comes before anything that
    // the record says about the model.
    if (const auto* original = KNyxCast<KNyxSurfaceMaterial>(in.mHead.original))
        return original->GetRuntimeClassId();
    // A reference and not a copy: whatever is found below is stored in the head, where
    // ReadShadingModel picks it up. A record with neither a subtype nor a model thus becomes
    // "Phong" in both places.
    KString& model = in.mHead.subtype;
    const bool hasSubtype = !model.IsEmpty();
    if (!hasSubtype && !in.Get("ShadingModel", model))
        model = "Phong";
    if (const kNyxClassId classId = FindModelClass(model); classId.IsValid())
        return classId;
    // If the manager has a class of this name that derives from the surface material, it takes all
    // models without a class of their own, ahead of a class named by the subtype.
    const kNyxClassId definition = in.GetManager().FindClass("HLVRSurfaceMaterialDefinition");
    if (definition.Is(KNyxSurfaceMaterial::ClassId))
        return definition;
    // A class is looked up or registered for a real subtype alone. A name that came from the
    // "ShadingModel" record is a model and mustn't create a class. If nothing suitable results,
    // the plain surface material is used, and its shading model keeps the name.
    const kNyxClassId named =
        hasSubtype ? FindOrRegisterClass(in.GetManager(), "Material", model, &in.GetFile()) : kNyxClassId();
    return named.Is(KNyxSurfaceMaterial::ClassId) ? named : KNyxSurfaceMaterial::ClassId;
}

/// Names the class if readers would find another class by the shading model, which lacks its properties.
KString GetMaterialSubtype(const KNyxObject& object)
{
    const kNyxClassId named =
        FindModelClass(GetShadingModel(static_cast<const KNyxSurfaceMaterial&>(object)));
    for (const char* model : {"Phong", "Lambert"}) {
        if (const kNyxClassId classId = FindModelClass(model); object.Is(classId) && classId != named)
            return model;
    }
    return object.GetTypeName();
}

// Videos

void WriteVideo(KRecordWriter& out, KNyxObject& object)
{
    auto& video = static_cast<KNyxVideo&>(object);
    // An instance with a picture of its own needs all records, or readers wouldn't find the moved picture.
    if (out.GetOriginal(video) && KNyxXRefManager::GetHolder(video.Path) != &video) {
        WriteProperties(out, video);
        WriteObjectFlags(out, video);
        return;
    }
    // From here on the video has a picture of its own. Instances that share the original's picture
    // have returned above without a "Type" record, and ReadVideo knows them by that.
    KNyx& file = out.GetFile();
    // A video can have a relative name and no other. Outside eVersion7 that name then serves as
    // its own name, so that the picture can still be found and packed.
    const bool isRelativeAlone =
        !out.Is(eVersion7) && video.GetFileName().IsEmpty() && !video.GetRelativeFileName().IsEmpty();
    const KString ownName = isRelativeAlone ? video.GetRelativeFileName() : video.GetFileName();
    // The name of an instance may be relative to the file of its original.
    const KString path =
        video.GetNyxSdkManager()->GetXRefManager().GetFullUrl(ownName, KNyxXRefManager::GetHome(video.Path));
    // Empty if there is nothing to embed. The name of the packed medium then gives way to the
    // video's own name or path.
    const std::optional<KPackedMedia> media = PackMedia(out, video, path);
    // A relative name that leads to this path stays.
    const KString name = KString(file.GetFullFilePath(ownName)) == path ? ownName : path;
    // For example, the own name "wood.png" stays if the full path that the written file makes of
    // it equals the path found above. If it leads elsewhere, the full path is stored.
    const KString storedName = media ? media->mName : name;
    const KString relativeName = GetWay(out, video, path, video.GetRelativeFileName());
    // This changes the video in the scene and not just the record. WriteRelativeName reads it back
    // for the textures of this video, which is why videos have to be written before textures.
    video.SetRelativeFileName(relativeName);

    // ReadVideo looks for this record to tell whether an instance has more than properties, so it
    // must be written even where the type seems plain.
    out.Put("Type", video.GetTypeName());
    KFileValues values(video);
    // The file names the picture that it embeds, and the scene goes on naming the original picture.
    if (storedName != video.GetFileName())
        values.Set(video.Path, nyxURI(storedName));
    WriteProperties(out, video, values);
    WriteObjectFlags(out, video);
    out.Put("UseMipMap", video.ImageTextureGetMipMap());
    if (WriteMediaFile(out, media, storedName, relativeName) && !out.Is(eVersion7))
        NoteMediumInFile(out.GetDocument(), file, storedName, path);
}

bool ReadVideo(KRecordReader& in, KNyxObject& object)
{
    // The file name is stored among the properties, so they are read before GetFileName is asked
    // below.
    auto& video = static_cast<KNyxVideo&>(object);
    ReadProperties(in, video);
    ReadObjectFlags(in, video);
    // Most instances have no further records.
    if (KNyxCast<KNyxVideo>(video.GetReferenceTo()) && in.GetFile().FieldGetInstanceCount("Type") == 0)
        return true;

    // These are the values for a record that lacks the fields. Up to version 100 the picture
    // counts as being in its original format.
    bool useMipMap = false, isOriginalFormat = true;
    int version = 0;
    KString originalName, relativeName;
    in.Get("UseMipMap", useMipMap);
    in.Get("Version", version);
    // Above version 100 the default turns round: without an "OriginalFormat" record the picture
    // counts as converted.
    if (version > 100) {
        isOriginalFormat = false;
        in.Get("OriginalFormat", isOriginalFormat);
        in.Get("OriginalFilename", originalName);
    }
    // Both ways of finding the picture below need the relative name, so it is read first. Embedded
    // content goes before the search, which is made if the record has no usable content.
    in.Get("RelativeFilename", relativeName);
    KString name = video.GetFileName();
    if (!ReadMediaContent(in, name, relativeName, isOriginalFormat, originalName))
        name = FindMovedFile(in, name, relativeName);
    video.ImageTextureSetMipMap(useMipMap);
    video.SetOriginalFormat(isOriginalFormat);
    video.SetOriginalFilename(originalName);
    // The new name may differ from the stored one in case alone.
    if (!name.IsEmpty() && name != video.GetFileName())
        video.Path.Set(nyxURI(name), false);
    video.SetRelativeFileName(relativeName);
    return true;
}

// Bindings

void WriteEntries(KRecordWriter& out, const char* name, KNyxBindingTableBase& table)
{
    // Each entry is one record of four strings: source, its type, destination, its type. The flag
    // of GetEntryType picks the side, true for the source. ReadEntries depends on this order.
    for (size_t i = 0; i < table.GetEntryCount(); ++i) {
        const KNyxBindingTableEntry& entry = table.GetEntry(i);
        out.Put(name, entry.GetSource(), entry.GetEntryType(true), entry.GetDestination(),
                entry.GetEntryType(false));
    }
}

void ReadEntries(KRecordReader& in, const char* name, KNyxBindingTableBase& table)
{
    KString source, sourceType, destination, destinationType;
    // Each call takes the next record of that name, and the loop ends when none is left. Entries
    // are added to those that the table already has.
    while (in.Get(name, source, sourceType, destination, destinationType)) {
        KNyxBindingTableEntry& entry = table.AddNewEntry();
        entry.SetSource(source);
        entry.SetEntryType(sourceType, true);
        entry.SetDestination(destination);
        entry.SetEntryType(destinationType, false);
    }
}

/// The files of a shader, each named twice.
struct KShaderFiles
{
    // Pointers to members let the writer and the reader treat the description files and the code
    // files in one loop. Another kind of file needs just another row in kShaderFiles.
    KNyxTypedProperty<nyxURI> KNyxBindingTable::*relative;
    KNyxTypedProperty<nyxURI> KNyxBindingTable::*absolute;
};
constexpr KShaderFiles kShaderFiles[] = {
    {&KNyxBindingTable::DescRelativeURL, &KNyxBindingTable::DescAbsoluteURL},
    {&KNyxBindingTable::CodeRelativeURL, &KNyxBindingTable::CodeAbsoluteURL},
};

// Returns one entry for each URL in the property, in the same order. A URL that can't be resolved
// stays as it is and isn't dropped, so positions still match those in the property.
std::vector<KString> FindFiles(const KNyxProperty& urls)
{
    const KNyxXRefManager& xrefs = urls.GetNyxObject()->GetNyxSdkManager()->GetXRefManager();
    std::vector<KString> files = KNyxXRefManager::GetUrls(urls);
    for (size_t i = 0; i < files.size(); ++i) {
        if (KString found; xrefs.GetResolvedUrl(urls, int(i), found))
            files[i] = found;
    }
    return files;
}

/// Names the files as seen from the written one, unless the relative name is all that leads there.
void NameShaderFiles(KRecordWriter& out, KFileValues& values, const KNyxProperty& relative,
                     const KNyxProperty& absolute)
{
    // Both properties are resolved first, so that they can be compared as files and not as
    // spellings.
    const std::vector<KString> named = FindFiles(relative);
    std::vector<KString> files = FindFiles(absolute);
    const bool isAlone = files.empty();
    if (isAlone)
        files = named;
    // Nothing is set, and the relative property is written as it stands, in two cases: there are
    // no files, or the relative names lead to other files while one of the absolute ones doesn't
    // exist. In the second case the relative names may be the ones that work.
    if (files.empty() || (!named.empty() && named != files && !std::ranges::all_of(files, FileExist)))
        return;
    KNyx& sceneFile = out.GetFile();
    // The folder has the scene's name with another extension: /work/car.abc gives /work/car.qmd.
    const KString mediaFolder =
        ChangeFileExtension(sceneFile.GetFullFilePath(sceneFile.GetFilename()), ".qmd");
    for (size_t i = 0; i < files.size(); ++i) {
        const KString name = isAlone ? KNyxXRefManager::GetUrl(relative, int(i)) : KString();
        // A file found in that folder through its relative name keeps this short name. Other local
        // files with a full path are made relative to the scene file, while URLs with "://" and
        // names that are relative already stay unchanged.
        if (isAlone && files[i] == GetPathInFolder(mediaFolder, name))
            files[i] = name; // readers look there too
        else if (files[i].Find("://") < 0 && !GetIsRelativePath(files[i]))
            files[i] = sceneFile.GetRelativeFilePath(files[i]);
    }
    values.Set(relative, nyxURI(KNyxXRefManager::JoinUrls(files)));
}

void WriteTableProperties(KRecordWriter& out, const char*, KNyxBindingTableBase& base)
{
    // For a table of another class the cast gives null and the loop doesn't run, so just its own
    // properties are written. The names must be in the values before WriteProperties uses them.
    KFileValues values(base);
    const auto* table = KNyxCast<KNyxBindingTable>(&base);
    for (size_t i = 0; table && i < std::size(kShaderFiles); ++i)
        NameShaderFiles(out, values, table->*kShaderFiles[i].relative, table->*kShaderFiles[i].absolute);
    WriteProperties(out, base, values);
    WriteObjectFlags(out, base);
}

void ReadTableProperties(KRecordReader& in, const char* name, KNyxBindingTableBase& base)
{
    // The URLs are among the properties, so they have to be read before files can be searched for.
    KPropertiesHelper::Read(in, name, base);
    auto* table = KNyxCast<KNyxBindingTable>(&base);
    for (size_t i = 0; table && i < std::size(kShaderFiles); ++i) {
        const std::vector<KString> relative = KNyxXRefManager::GetUrls(table->*kShaderFiles[i].relative);
        const std::vector<KString> absolute = KNyxXRefManager::GetUrls(table->*kShaderFiles[i].absolute);
        // Absolute and relative names are paired by position. With three absolute and two relative
        // names, the first two are searched for and the third stays as it was read. The property
        // is set just if a file has moved.
        std::vector<KString> found = absolute;
        for (size_t j = 0; j < std::min(relative.size(), found.size()); ++j)
            found[j] = FindMovedFile(in, found[j], relative[j]);
        if (found != absolute)
            (table->*kShaderFiles[i].absolute).Set(nyxURI(KNyxXRefManager::JoinUrls(found)));
    }
}

void WriteDescriptions(KRecordWriter& out, const char* name, KNyxBindingTableBase& base)
{
    KNyx& file = out.GetFile();
    const auto* table = KNyxCast<KNyxBindingTable>(&base);
    // Shader files are embedded in binary files alone, and just if the options ask for media.
    if (!table || !file.IsBinary() || !out.mOptions.embedsMedia)
        return;
    // A host that skips either of the two URL properties gets no embedded files, since reading
    // them sets both.
    const KSet2<KString>& skipped = out.mOptions.skippedProperties;
    if (skipped.Find(table->sDescAbsoluteURL) || skipped.Find(table->sDescRelativeURL))
        return;
    // The relative names serve if the table has no absolute ones, so each file is embedded once
    // although it is named twice.
    const bool hasAbsolute = KNyxXRefManager::GetUrlCount(table->DescAbsoluteURL) > 0;
    for (const KString& url :
         KNyxXRefManager::GetUrls(hasAbsolute ? table->DescAbsoluteURL : table->DescRelativeURL)) {
        // The block is opened before the URL is resolved. If that fails it stays empty, and
        // ReadDescriptions passes over it for lack of a "Content" record.
        auto block = out.OpenBlock(name);
        if (KString path;
            table->GetNyxSdkManager()->GetXRefManager().GetResolvedUrl(url, table->GetDocument(), path)) {
            out.Put("Filename", path);
            out.Put("RelativeFilename", KString(file.GetRelativeFilePath(path)));
            out.PutContent(*table, url, path);
        }
    }
}

void ReadDescriptions(KRecordReader& in, const char* name, KNyxBindingTableBase& base)
{
    auto* table = KNyxCast<KNyxBindingTable>(&base);
    if (!table)
        return;
    // The two lists grow together, so the same position in both means the same file, which
    // ReadTableProperties needs for its pairs.
    std::vector<KString> paths, relativePaths;
    while (auto block = in.OpenBlock(name)) {
        KString path, relativePath;
        in.Get("Filename", path);
        in.Get("RelativeFilename", relativePath);
        // A block without content names a file that wasn't embedded, so it adds nothing to the
        // lists.
        if (auto content = in.Open("Content")) {
            ExtractMedia(in, path, relativePath);
            paths.push_back(path);
            relativePaths.push_back(relativePath);
        }
    }
    // The names of the extracted files replace those that came with the properties. If no block
    // had content, the properties stay as ReadTableProperties left them.
    if (const KString urls = KNyxXRefManager::JoinUrls(paths); !urls.IsEmpty()) {
        table->DescAbsoluteURL.Set(nyxURI(urls));
        table->DescRelativeURL.Set(nyxURI(KNyxXRefManager::JoinUrls(relativePaths)));
    }
}

// The "File" row must stay behind the properties, since ReadDescriptions overwrites URLs that they
// set. In the opposite order the stored names would win over the extracted files.
constexpr KField<KNyxBindingTableBase> kBindingTableFields[] = {
    {"Version", Constant<100>()},
    {kProperties, {WriteTableProperties, ReadTableProperties}},
    {"Entry", {WriteEntries, ReadEntries}},
    {"File", {WriteDescriptions, ReadDescriptions}, 0, eVersion6},
};

} // namespace

// The class of a material depends on its record, so this body alone brings functions that find the
// class and name the subtype. As constinit objects, all five are ready before any dynamic
// initialisation runs.
constinit const KRecordBody kMaterialBody =
    BodyOf<kMaterialFields>({.findClass = FindMaterialClass, .getSubtype = GetMaterialSubtype});
constinit const KRecordBody kTextureBody = BodyOf<kTextureFields>();
constinit const KRecordBody kLayeredTextureBody = BodyOf<kLayeredTextureFields>();
constinit const KRecordBody kVideoBody = {WriteVideo, ReadVideo};
constinit const KRecordBody kBindingTableBody = BodyOf<kBindingTableFields>();

} // namespace nyxsdk_cm_infra
