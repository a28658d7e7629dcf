/*
 * Carries materials, textures, pictures and the projections of lights to and from the early
 * layout. Material and texture records are read through ReadOnce, which folds repeated records
 * with equal values into one object. WriteEarlyMedia gives each picture path one name and leaves
 * the names in the writer's mMediaNames, keyed by the texture or camera that uses it. On reading,
 * textures and cameras carry only such a name until ReadEarlyMedia swaps it for a path, so it must
 * run once they are in the scene. ReadGobos likewise needs the nodes of the lights to be there
 * already.
 */
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

#include <array>
#include <ranges>

// In the early layout each geometry tells its materials and textures anew. Pictures are listed once, in a
// section for media and in one for what lights project.

namespace nyxsdk_cm_infra
{
namespace
{

using KVector = nyxVectorTemplate3<double>;
using M = KNyxSurfaceMaterial;

// Materials and textures

struct KAnimatedName
{
    const char* name;
    const char* property = nullptr; // if its channel has another name
};

// Writes the same names into two lists, or nothing at all if no row has keys. A row counts if
// either of its names has keys, but it is listed under the first: keys on "Texture alpha" list
// "Alpha".
void WriteAnimated(KRecordWriter& out, const KNyxTakeNodeContainer& object,
                   std::initializer_list<KAnimatedName> rows)
{
    std::vector<const char*> names;
    for (const auto [name, property] : rows) {
        if (HasKeys(object, name) || (property && HasKeys(object, property)))
            names.push_back(name);
    }
    if (names.empty())
        return;
    for (const char* list : {"AnimatedProperty", "Animated"}) {
        out.GetFile().FieldWriteBegin(list);
        for (const char* name : names)
            out.Add(name);
        out.GetFile().FieldWriteEnd();
    }
}

// The order of the rows is also the index into KMaterialValues::colors, so reading, writing and
// digests all follow this table.
struct KColorRow
{
    const char* record;
    const char* color;
    const char* factor;
};
constexpr KColorRow kColorRows[] = {{"Ambient", M::sAmbient, M::sAmbientFactor},
                                    {"Diffuse", M::sDiffuse, M::sDiffuseFactor},
                                    {"Specular", M::sSpecular, M::sSpecularFactor},
                                    {"Emissive", M::sEmissive, M::sEmissiveFactor}};

/// All that the layout keeps of a material of any class.
struct KMaterialValues
{
    explicit KMaterialValues(const M& material)
    {
        // Phong is asked first, so isLambert means a material that is Lambert but not Phong. Such
        // a material gets black for the specular colour and zero for shininess and reflectivity,
        // whatever it holds under those names.
        const bool isPhong = material.Is(KNyxSurfacePhong::ClassId);
        const bool isLambert = !isPhong && material.Is(KNyxSurfaceLambert::ClassId);
        // Materials of other classes may use these names for values of other types. They are asked
        // for name and type together, because the value is then read as a double or a vector.
        auto find = [&](const char* name, const KNyxDataType& type) {
            return isPhong || isLambert ? material.FindProperty(name)
                                        : material.FindProperty(name, type, false);
        };
        auto getNumber = [&](const char* name, double absent) {
            const KNyxProperty property = find(name, DTDouble);
            return property.IsValid() ? property.Get<double>() : absent;
        };
        for (size_t i = 0; const KColorRow& row : kColorRows) {
            const KNyxProperty color = find(row.color, DTColor3);
            // The names are compared as pointers, which is enough because the table holds the
            // constant M::sSpecular itself.
            const bool isGiven = color.IsValid() && !(isLambert && row.color == M::sSpecular);
            // The layout has no field for the factor, so it is multiplied in: the colour (0.8,
            // 0.4, 0.2) with the factor 0.5 is kept as (0.4, 0.2, 0.1). A missing colour gives
            // black even if there is a factor.
            for (int j = 0; j < 3; ++j)
                colors[i][j] = isGiven ? color.Get<KVector>()[j] * getNumber(row.factor, 1) : 0;
            ++i;
        }
        // A colour has the factor 1 if there is none, and the factor counts alone if there is no colour.
        auto getStrength = [&](const char* colorName, const char* factorName) {
            const KNyxProperty color = find(colorName, DTColor3);
            if (!color.IsValid())
                return getNumber(factorName, 0);
            // A colour becomes one number by the mean of its parts: (1, 0.5, 0) with the factor
            // 0.5 gives 0.5 * 0.5 = 0.25.
            const KVector parts = color.Get<KVector>();
            return getNumber(factorName, 1) * ((parts[0] + parts[1] + parts[2]) / 3);
        };
        // White transparency with the factor 0.3 gives the alpha 0.7. With neither colour nor
        // factor the strength is 0, and the material is opaque with the alpha 1.
        alpha = 1 - getStrength(M::sTransparentColor, M::sTransparencyFactor);
        shininess = isLambert ? 0 : getNumber(M::sShininess, 0);
        reflectivity = isLambert ? 0 : getStrength(M::sReflection, M::sReflectionFactor);
    }

    // GetDigest takes the raw bytes of this struct. That works because it holds nothing but
    // doubles, without padding between them, and the constructor sets each one; a new member must
    // keep to this.
    double colors[std::size(kColorRows)][3];
    double shininess, alpha, reflectivity;
};

void WarnOfLostValues(KRecordWriter& out, const M& material)
{
    // True if the property is missing or still has the default of a new Lambert material, so that
    // the warning comes only when a value really gets lost.
    auto isNew = [&]<class T>(const char* name, const T& value) {
        const KNyxProperty property = material.FindProperty(name);
        return !property.IsValid() || property.Get<T>() == value;
    };
    using Lambert = KNyxSurfaceLambert;
    if (!isNew(M::sBump, Lambert::sBumpDefault) || !isNew(M::sBumpFactor, Lambert::sBumpFactorDefault) ||
        !isNew(M::sDisplacementColor, Lambert::sDisplacementDefault) ||
        !isNew(M::sDisplacementFactor, Lambert::sDisplacementFactorDefault) ||
        !isNew(M::sNormalMap, Lambert::sNormalMapDefault))
        out.WarnOnce(material, "version 5 has no values for bumps, normal maps and displacements");
}

void WarnOfLostValues(KRecordWriter& out, const KNyxTexture& texture)
{
    if (texture.TextureRotationPivot.Get() != KVector() || texture.TextureScalingPivot.Get() != KVector())
        out.WarnOnce(texture, "version 5 has no pivots of textures");
}

void WarnOfLostValues(KRecordWriter& out, const KNyxVideo& video)
{
    if (video.GetStartFrame() || video.GetStopFrame() || video.GetPlaySpeed() || video.GetOffset() != 0 ||
        video.GetFreeRunning() || video.GetLoop() || video.GetInterlaceMode())
        out.WarnOnce(video, "version 5 has nothing of how a film plays");
}

// A field that is missing in the record leaves the new material's own default in place.
void ReadMaterialValues(KRecordReader& in, KNyxSurfacePhong& material)
{
    material.GetShadingModel().Set(KString(in.GetFile().FieldReadC("ShadingModel", "phong")).Lower());
    for (const KColorRow& row : kColorRows) {
        if (KVector color; in.Get(row.record, color))
            material.FindProperty(row.color).Set(color); // its factor is 1
    }
    // Sections older than 3000 hold shininess on a scale that is larger by 1.28, so a stored 64
    // becomes 50.
    if (double shininess; in.Get("Shininess", shininess))
        material.GetShininess().Set(in.GetFile().ProjectGetCurrentSectionVersion() < 3000 ? shininess / 1.28
                                                                                          : shininess);
    // One number has to fill a colour and a factor. With white as the colour, the mean in
    // KMaterialValues is 1 and writing gives the same number back.
    if (double reflectivity; in.Get("Reflectivity", reflectivity)) {
        material.GetReflectionColor().Set({1, 1, 1});
        material.GetReflectionFactor().Set(reflectivity);
    }
    // The reverse of the step in KMaterialValues: the alpha 0.7 becomes white with the factor 0.3,
    // which is written as 0.7 again.
    if (double alpha; in.Get("Alpha", alpha)) {
        material.GetTransparentColor().Set({1, 1, 1});
        material.GetTransparencyFactor().Set(1 - alpha);
    }
}

// The view points into the given object and is valid only as long as that lives. It suits flat
// values without padding or pointers, since equal values must give equal bytes.
template <class T>
std::string_view GetBytes(const T& values)
{
    return {reinterpret_cast<const char*>(&values), sizeof values};
}

// Digests tell objects of one name apart, so that each is compared with at most one earlier object.

std::string GetDigest(const KNyxSurfacePhong& material)
{
    // The temporary values live until the end of this statement, by when the string has copied
    // their bytes.
    std::string digest(GetBytes(KMaterialValues(material)));
    digest += material.GetShadingModel().Get().View();
    return digest;
}

// The digest covers only some of the texture's values. That is enough, since it merely picks a
// candidate and ReadOnce compares the whole objects afterwards.
std::string GetDigest(const KNyxTexture& t)
{
    const double numbers[] = {t.GetTranslationU(), t.GetTranslationV(), t.GetScaleU(),
                              t.GetScaleV(),       t.GetRotationU(),    t.GetRotationV(),
                              t.GetRotationW(),    t.GetDefaultAlpha()};
    const int modes[] = {t.GetWrapModeU(), t.GetWrapModeV(), t.GetBlendMode(), t.GetMappingType(),
                         t.GetTextureUse()};
    std::string digest(GetBytes(numbers));
    digest += GetBytes(modes);
    digest += t.GetMediaName().View();
    return digest;
}

/// The object of the open record, or an earlier object with the same name and the same values.
template <class T, class Read>
KNyxObject* ReadOnce(KRecordReader& in, const char* prefix, Read read)
{
    const KString stored = in.Next<KString>();
    // The pointer owns the object until the release at the end, so each early return leaves it
    // behind without handing it to the caller.
    KNyxObjectPtr<T> object(T::Create(&in.GetManager(), DecodeStoredName(stored, T::ClassId)));
    if (!object)
        throw std::bad_alloc();
    if (auto block = in.OpenBlock())
        read(in, *object);
    const std::string name = std::string(prefix) + KNyxObject::StripPrefix(stored.Buffer());
    // The zero character keeps name and digest apart, and makes this id differ from that of the
    // bare name, which is used below.
    const long long id = in.GetId(name + '\0' + GetDigest(*object));
    // Three records "Red", where the third repeats the values of the first, give two objects: the
    // third finds the first by its digest and returns it, before anything is connected to the
    // document.
    if (T* earlier = KNyxCast<T>(in.FindObject(id)); earlier && *earlier == *object)
        return earlier;
    in.GetDocument()->ConnectSrcObject(object.get());
    if (!object->GetDocument())
        return nullptr; // there was no memory
    in.AddObject(id, *object);
    // Later objects of the same name are found only by their digest ids; the bare name stays with
    // the first.
    if (const long long named = in.GetId(name); !in.FindObject(named))
        in.AddObject(named, *object); // takes mean the first object of a name
    return object.release();
}

// Media

struct KMedium
{
    KString name;
    KString path;
    // Not owned. It is the first object that asked for this path; later users of the same picture
    // are not noted.
    const KNyxObject* user;
    KString fileName; // as the user has it
};

/// The pictures of a scene, each under a name that no other has.
class KMediaList : public std::vector<KMedium>
{
public:
    // Returns the name under which the picture is listed, or an empty one, with nothing added, if
    // the path has no file name. The extension matters only for the first user of a path: a camera
    // that shows the picture of a texture gets the texture's name, without extension.
    KString Add(const KNyxObject& user, const KString& fileName, bool withExtension)
    {
        const KString path = KCleanPath(FindMedia(user, fileName));
        KString name = ExtractFileName(path, withExtension);
        if (name.IsEmpty())
            return name;
        // The index is that of the entry appended below. Nothing between here and there may add to
        // the list or return early, or the map would point at the wrong picture.
        const auto [place, isNew] = mPlaces.try_emplace(path, size());
        if (!isNew)
            return at(place->second).name;
        // Different paths can end in the same file name: "a/wood.png" and "b/wood.png" both give
        // "wood", so the second gets a number.
        if (mNames.Find(name, KUniqueNames::eExactCase))
            name = mNames.AddNumbered(name, "", KUniqueNames::eExactCase);
        mNames.Add(name);
        return emplace_back(name, path, &user, fileName).name;
    }

private:
    std::unordered_map<KString, size_t> mPlaces; // by paths
    KUniqueNames mNames;
};

/// The path of the picture that the open block tells. Empty for none.
KString ReadVideo(KRecordReader& in)
{
    KNyx& file = in.GetFile();
    bool isOriginalFormat = true;
    KString originalName, name, relativeName;
    // A record without a version counts as 100, and then the fields on the original file are not
    // asked for.
    if (file.FieldReadI("Version", 100) > 100) {
        in.Get("OriginalFormat", isOriginalFormat);
        in.Get("OriginalFilename", originalName);
    }
    in.Get("Filename", name);
    in.Get("RelativeFilename", relativeName);
    if (ReadMediaContent(in, name, relativeName, isOriginalFormat, originalName))
        return name;
    // The relative name stands in only if there is no full one; otherwise both go into the search
    // for a file that has moved.
    name = name.IsEmpty() ? relativeName : FindMovedFile(in, name, relativeName);
    return name.IsEmpty() ? name : KString(file.GetFullFilePath(name));
}

// Gobos

struct KGobo
{
    KString name, path;
    std::array<bool, 3> switches = {}; // on the ground, as a volume, as one that faces the front
};

} // namespace

void WriteEarlyMaterial(KRecordWriter& out, KNyxSurfaceMaterial& material)
{
    const KMaterialValues values(material);
    WarnOfLostValues(out, material);
    auto block = out.OpenBlock("Material", &material);
    out.Put("Version", 100);
    out.Put("ShadingModel", material.GetShadingModel().Get().Lower());
    for (size_t i = 0; i < std::size(kColorRows); ++i)
        out.PutNumbers(kColorRows[i].record, values.colors[i], 3);
    out.Put("Shininess", values.shininess);
    out.Put("Alpha", values.alpha);
    out.Put("Reflectivity", values.reflectivity);
    WriteAnimated(
        out, material,
        {{"Emissive"}, {"Ambient"}, {"Diffuse"}, {"Specular"}, {"Opacity"}, {"Reflectivity"}, {"Shininess"}});
}

void WriteEarlyTexture(KRecordWriter& out, KNyxTexture& texture)
{
    WarnOfLostValues(out, texture);
    auto block = out.OpenBlock("Texture", &texture);
    kTextureBody.write(out, texture);
    WriteAnimated(out, texture, {{"Translation"}, {"Rotation"}, {"Scaling"}, {"Alpha", "Texture alpha"}});
}

// Each material comes back as Phong, whatever its shading model says; the model is kept only as
// text.
KNyxObject* ReadEarlyMaterial(KRecordReader& in)
{
    return ReadOnce<KNyxSurfacePhong>(in, "Material::", ReadMaterialValues);
}

KNyxObject* ReadEarlyTexture(KRecordReader& in)
{
    return ReadOnce<KNyxTexture>(in, "Texture::", kTextureBody.read);
}

void WriteEarlyMedia(KRecordWriter& out)
{
    KNyxScene& scene = *out.GetScene();
    // The film objects are visited just for their warnings. The records below come from the paths
    // that textures and cameras use.
    for (int i = 0; const auto* video = scene.GetSrcObject<KNyxVideo>(i); ++i)
        WarnOfLostValues(out, *video);
    KMediaList media;
    // Textures come before cameras, so a picture that both use is listed under the texture's name.
    for (int i = 0; const auto* texture = scene.GetSrcObject<KNyxTexture>(i); ++i)
        out.mMediaNames[texture] = media.Add(*texture, texture->GetFileName(), false);
    for (int i = 0; const KNyxNode* node = scene.GetNode(i); ++i) {
        const KNyxCamera* camera = node->GetCamera();
        if (!camera)
            continue;
        const auto* texture = camera->BackgroundTexture.GetSrcObject<KNyxTexture>();
        const KString name = camera->HasOwnBackground() ? camera->GetBackgroundFileName() : "";
        // The camera's own background file goes before the texture. If the texture supplies the
        // file, it is also passed as the user, so that the search for the file is made on its
        // behalf.
        out.mMediaNames[camera] = name.IsEmpty() && texture
                                      ? media.Add(*texture, texture->GetFileName(), true)
                                      : media.Add(*camera, name, true);
    }
    out.mMediaCount = int(media.size());

    auto section = out.OpenBlock("Media");
    auto list = out.OpenBlock("Video");
    for (const auto& [name, path, user, fileName] : media) {
        auto block = out.OpenBlock("Video", WithPrefix(name));
        out.Put("Type", "Clip");
        const std::optional<KPackedMedia> packed = PackMedia(out, *user, path);
        // The packed medium is dereferenced after a true result, so WriteMediaFile may return true
        // only if it was given one.
        if (WriteMediaFile(out, packed, path, out.GetFile().GetRelativeFilePath(path)))
            NoteMediumInFile(scene, out.GetFile(), packed->mName, path);
    }
}

void ReadEarlyMedia(KRecordReader& in)
{
    std::unordered_map<KString, KString> files; // by their names
    if (auto section = in.OpenBlock("Media")) {
        if (auto list = in.OpenBlock("Video")) {
            for (KString name; auto block = in.OpenBlock("Video", name);) {
                name = KNyxObject::StripPrefix(KString(name));
                // The first clip of a name wins. A clip without a path is not stored, so a later
                // one of the same name can still take its place.
                if (name.IsEmpty() || files.contains(name) ||
                    KString::ViewOf(in.GetFile().FieldReadC("Type")) != "Clip")
                    continue;
                if (const KString path = ReadVideo(in); !path.IsEmpty())
                    files.emplace(name, KCleanPath(path));
            }
        }
    }
    in.CheckFile("Media");
    KNyxScene& scene = *in.GetScene();
    for (int i = 0; auto* texture = scene.GetSrcObject<KNyxTexture>(i); ++i) {
        if (const auto found = files.find(texture->GetMediaName()); found != files.end()) {
            texture->SetFileName(found->second);
            texture->SetRelativeFileName(in.GetFile().GetRelativeFilePath(found->second));
        }
    }
    GiveMediaToCamerasAndLights(scene, files);
    // Other versions know the picture behind a camera by its texture alone.
    for (int i = 0; auto* camera = scene.GetSrcObject<KNyxCamera>(i); ++i) {
        const auto found = files.find(camera->GetBackgroundMediaName());
        // A camera that already has a background texture keeps it; only the others get a new one,
        // made from the clip's path.
        if (found == files.end() || camera->BackgroundTexture.GetSrcObject<KNyxTexture>())
            continue;
        auto* texture = KNyxTexture::Create(&scene, ExtractFileName(found->second, false));
        texture->SetFileName(found->second);
        texture->SetRelativeFileName(in.GetFile().GetRelativeFilePath(found->second));
        camera->BackgroundTexture.ConnectSrcObject(texture);
    }
}

// Lights with the same path and the same switches share one gobo. A light without a picture gets a
// gobo too, which is what carries its switches.
void WriteGobos(KRecordWriter& out)
{
    KNyxScene& scene = *out.GetScene();
    std::vector<KGobo> gobos;
    std::unordered_map<std::string, size_t> places; // by all but their names
    std::vector<std::pair<const KNyxNode*, size_t>> links;
    // Counting down keeps the index valid if nodes go away during the walk; the null test below
    // covers an index that is past the end by then.
    for (int i = scene.GetNodeCount(); i-- > 0;) {
        const KNyxNode* node = scene.GetNode(i);
        const KNyxLight* light = node ? node->GetLight() : nullptr; // a host may end several meanwhile
        if (!light)
            continue;
        // The number counts the lights seen so far, not the gobos. If the first two of three
        // lights share a gobo, the names are gobo-0 and gobo-2: unique, but with gaps.
        const KGobo gobo = {KString("gobo-") + int(links.size()),
                            FindMedia(*light, light->FileName.Get()),
                            {light->GetGroundProjection(), light->GetVolumetricProjection(),
                             light->GetFrontVolumetricProjection()}};
        // The switches take a fixed number of bytes at the front, so they can't be confused with
        // the start of the path.
        const auto [place, isNew] =
            places.try_emplace(std::string(GetBytes(gobo.switches)) += gobo.path.View(), gobos.size());
        if (isNew)
            gobos.push_back(gobo);
        if (isNew && out.mOptions.embedsMedia && FileExist(gobo.path))
            TellLeftBehind(out, gobo.path, "can't be embedded, since version 5 holds no pictures of lights,");
        // An index is kept rather than a pointer, since the vector of gobos may still grow and
        // move.
        links.emplace_back(node, place->second);
    }

    auto section = out.OpenBlock("GoboManager");
    // The nodes were walked from last to first, so turning the list round puts the gobos in the
    // order of the scene. The links below stay in the order of the walk.
    for (const auto& [name, path, switches] : std::views::reverse(gobos)) {
        auto block = out.OpenBlock("Gobo");
        out.Put("Version", 250);
        out.Put("GoboName", name);
        out.Put("GoboPath", path);
        out.Put("DrawComponent", switches[0], switches[1], switches[2]);
    }
    for (const auto& [node, place] : links)
        out.Put("LightGobo", node, gobos[place].name);
}

void ReadGobos(KRecordReader& in)
{
    auto section = in.OpenBlock("GoboManager");
    if (!section)
        return;
    std::unordered_map<KString, KGobo> gobos;
    while (auto block = in.OpenBlock("Gobo")) {
        KGobo gobo;
        in.Get("GoboName", gobo.name);
        in.Get("GoboPath", gobo.path);
        in.Get("DrawComponent", gobo.switches[0], gobo.switches[1], gobo.switches[2]);
        // If a name occurs twice, the first gobo stays.
        gobos.try_emplace(KNyxObject::StripPrefix(gobo.name), gobo);
    }
    // The links are read after all gobos, and one gobo may serve several lights. A link whose
    // light or gobo isn't found is passed over.
    for (KString nodeName, goboName; in.Get("LightGobo", nodeName, goboName);) {
        const auto* node = KNyxCast<KNyxNode>(in.FindObject(in.GetNodeId(nodeName)));
        KNyxLight* light = node ? node->GetLight() : nullptr;
        const auto found = gobos.find(KNyxObject::StripPrefix(goboName));
        if (!light || found == gobos.end())
            continue;
        const KGobo& gobo = found->second;
        light->FileName.Set(gobo.path);
        light->SetGroundProjection(gobo.switches[0]);
        light->SetVolumetricProjection(gobo.switches[1]);
        light->SetFrontVolumetricProjection(gobo.switches[2]);
    }
}

} // namespace nyxsdk_cm_infra
