#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <set>

// Images, effects and materials, and how instances bind them.

namespace nyxsdk_cm_infra
{
namespace
{

using Parameter = KColladaEffectParameter;

/// "%20" becomes a blank.
KString DecodeEscapes(std::string_view text)
{
    KString decoded;
    for (const char *at = text.data(), *end = at + text.size(); at < end; ++at) {
        unsigned char code = 0;
        const bool isEscape = *at == '%' && end - at > 2 &&
                              std::from_chars(at + 1, at + 3, code, 16).ptr == at + 3 && code != 0;
        decoded += isEscape ? char(code) : *at;
        at += isEscape ? 2 : 0;
    }
    return decoded;
}

KString ToPath(std::string_view uri)
{
    const bool isFile = uri.starts_with("file://");
    if (isFile || uri.starts_with("./"))
        uri.remove_prefix(isFile ? 7 : 2);
    if (isFile && uri.starts_with("localhost/"))
        uri.remove_prefix(uri.find('/'));
    KString path(uri);
    if (const size_t drive = isFile && path[0] == '/' ? 1 : 0; KColladaHasDriveBar(path.View().substr(drive)))
        path[drive + 1] = ':';
    const bool hasDrive = isFile && path[0] == '/' && IsAsciiLetter(path[1]) && path[2] == ':';
    return hasDrive ? path.Mid(1) : path;
}

/// A plain material gets the property.
void SetNumber(KNyxSurfaceMaterial& material, const char* name, double value)
{
    KNyxProperty::Create(&material, name, DTDouble).Set(value);
}

void SetColor(KNyxSurfaceMaterial& material, const char* name, const KNyxSurfaceMaterial::KColorValue& value)
{
    KNyxProperty::Create(&material, name, DTColor3).Set(value);
}

/// Whether alpha tells how opaque the surface is, as it does from version 1.4.1 on unless the file says
/// otherwise.
bool GoesByAlpha(KColladaElement transparent, std::string_view version)
{
    const std::string_view mode = KColladaGetAttribute(transparent, "opaque");
    return mode.empty() ? version >= "1.4.1" : mode == "A_ONE";
}

/// Where alpha tells how opaque the surface is. False where it does not. Of "transparent" and "transparency"
/// many files have only one: the other is white, or 1.
bool ReadOpacity(KColladaElement shading, std::string_view version, KNyxSurfaceMaterial& material)
{
    KColladaElement transparent = KColladaFindChildElement(shading, "transparent");
    KColladaValues amount(
        KColladaFindChildElement(KColladaFindChildElement(shading, "transparency"), "float"));
    const std::string_view mode = KColladaGetAttribute(transparent, "opaque");
    const bool goesByAlpha = GoesByAlpha(transparent, version);
    if ((mode.empty() && !goesByAlpha) || (!transparent && amount.AtEnd()))
        return false;
    if (!goesByAlpha || KColladaFindChildElement(transparent, "texture")) {
        if (amount.AtEnd())
            SetNumber(material, KNyxSurfaceMaterial::sTransparencyFactor, 1);
        return false;
    }
    KColladaValues values(KColladaFindChildElement(transparent, "color"));
    const KNyxSurfaceMaterial::KColorValue color = KColladaNextColor(values);
    const double alpha = values.AtEnd() ? 1 : values.NextNumber();
    const double opacity = alpha * (amount.AtEnd() ? 1 : amount.NextNumber());
    if (mode.empty() && opacity == 0) // means that nothing is transparent
        return false;
    SetColor(material, KNyxSurfaceMaterial::sTransparentColor,
             opacity == 1 ? color : KNyxSurfaceMaterial::KColorValue(1, 1, 1));
    SetNumber(material, KNyxSurfaceMaterial::sTransparencyFactor, 1 - opacity);
    return true;
}

/// A colour under a picture keeps what the class has: some formats multiply the two.
void BlackenMissingColors(KColladaElement shading, KNyxSurfaceMaterial& material)
{
    for (const Parameter& parameter : kColladaEffectParameters) {
        KColladaElement element = KColladaFindChildElement(shading, parameter.name);
        const bool hasPicture = KColladaFindChildElement(element, "texture");
        if (parameter.IsColor() && !KColladaFindChildElement(element, "color") &&
            !(hasPicture && std::string_view(parameter.name) == "diffuse"))
            SetColor(material, parameter.property, {0, 0, 0});
    }
}

void ReportUnknownSymbol(const KColladaReport& report, std::string_view symbol, const KNyxNode& node)
{
    constexpr int kMissingMaterial = 7;
    const KString text =
        KColladaReport::Join("Material named ", symbol, " not found for node ", node.GetName());
    report.AddLine(text);
    if (KNyxUserNotification* notification = node.GetNyxSdkManager()->GetUserNotification()) {
        notification->AddEntry(
            kMissingMaterial, "Missing material/texture",
            "The plug-in has detected the following problems while reading or writing the file: ",
            AccumulatorEntry::eAE_WARNING);
        notification->AddDetail(kMissingMaterial, text);
    }
}

/// Names the textures, as those of bumps, that other programs put into the extras of an effect.
void WarnOfExtraTextures(KColladaElement scope, KColladaReport& report)
{
    for (KColladaElement extra : KXmlChildren(scope, "extra")) {
        for (KColladaElement technique : KXmlChildren(extra, "technique")) {
            for (KColladaElement parameter : KXmlChildren(technique)) {
                if (KColladaFindChildElement(parameter, "texture"))
                    report.WarnOnce("Material parameter not supported: ", KColladaGetName(parameter));
            }
        }
    }
}

void ReadWrapping(KColladaElement sampler, KNyxTexture& texture, KColladaReport& report)
{
    for (auto [name, mode] :
         {std::pair("wrap_s", &KNyxTexture::WrapModeU), {"wrap_t", &KNyxTexture::WrapModeV}}) {
        const std::string_view word = KColladaValues(KColladaFindChildElement(sampler, name)).NextWord();
        if (word == "CLAMP")
            (texture.*mode).Set(KNyxTexture::eClamp);
        else if (!KColladaIsOneOf(word, {"", "WRAP"}))
            report.WarnOnce("this texture parameter not supported: ", name);
    }
}

} // namespace

bool KColladaImport::ImportImage(Element image)
{
    Element file = KColladaFindChildElement(image, "init_from");
    if (!file)
        return mReport.Error("Image ", KColladaGetAttribute(image, "id"), " has no input file.");
    const KString text = XmlHelper::getText(file);
    const std::string_view uri = Trimmed(text);
    if (!uri.starts_with("file://") && !uri.starts_with("./"))
        mReport.Warning(
            "Image file path ", uri,
            R"( does not begin with "./", "file://" or "file:///". Some textures might not be loaded.)");
    const KString folder = ExtractDirectoryFromFilePath(KFullPath(mFileName)) + "/";
    KString path = ToPath(DecodeEscapes(uri).View());
    KString found;
    // Files of this library have a relative and a full name. The relative one counts first, unless they end
    // differently: then another program has changed "init_from", which counts alone.
    Element own = KColladaFindTechnique(KColladaFindChildElement(image, "extra"), kColladaOwnProfile);
    const bool isRelative = GetIsRelativePath(path);
    if (Element other = KColladaFindChildElement(own, isRelative ? kColladaFullPath : kColladaRelativePath)) {
        KString way = path, full = ToPath(DecodeEscapes(XmlHelper::getText(other)).View());
        if (!isRelative)
            std::swap(way, full);
        const size_t up = way.View().rfind("../");
        if (full.View().ends_with(("/" + way.Mid(up == std::string_view::npos ? 0 : up + 3)).View())) {
            found = mFiles.FindAsNamed(folder, way);
            path = full;
        }
    }
    if (found.IsEmpty())
        found = mFiles.Find(folder, path);
    // Many programs write names as they are, also one that has "%20" on the disk.
    if (const KString plain = ToPath(uri); !KNamedFiles::IsFound(found) && plain != path) {
        if (const KString other = mFiles.Find(folder, plain); KNamedFiles::IsFound(other)) {
            path = plain;
            found = other;
        }
    }
    if (!path.IsEmpty() && !KNamedFiles::IsFound(found))
        mReport.Warning("Unable to locate texture file \"", path, "\".");
    mImages[image] = {found, path};
    return true;
}

bool KColladaImport::ImportEffect(Element effect)
{
    const Text id = KColladaGetAttribute(effect, "id");
    Element profile = KColladaFindChildElement(effect, "profile_COMMON");
    if (!profile) { // it is for shaders alone
        mReport.Error("no common profile found for library ", id);
        mEffects[effect].material = Make<KNyxSurfacePhong>(id);
        return true;
    }

    Element technique = KColladaFindChildElement(profile, "technique");
    KParameters parameters;
    for (Element scope : {technique, profile, effect}) {
        for (Element parameter : KXmlChildren(scope, "newparam"))
            parameters.try_emplace(KColladaGetAttribute(parameter, "sid"), parameter);
    }
    KXmlChildren children(technique);
    while (KColladaIsOneOf(KColladaGetName(*children), {"asset", "image", "newparam"}))
        ++children;
    Element shading = *children;
    if (!shading)
        return false;

    KEffect& entry = mEffects[effect];
    const Text modelName = KColladaGetName(shading);
    Parameter::EModel model = Parameter::eOtherModel;
    if (EqualNoCase(modelName, "phong")) {
        model = Parameter::ePhong;
        entry.material = Make<KNyxSurfacePhong>(id);
        SetNumber(*entry.material, KNyxSurfaceMaterial::sReflectionFactor, 0);
    } else if (EqualNoCase(modelName, "lambert")) {
        model = Parameter::eLambert;
        entry.material = Make<KNyxSurfaceLambert>(id);
    } else if (modelName == "blinn") {
        model = Parameter::ePhong;
        entry.material = Make<KNyxSurfacePhong>(id);
        entry.material->GetShadingModel().Set(KString(modelName));
        SetNumber(*entry.material, KNyxSurfaceMaterial::sReflectionFactor, 0);
        BlackenMissingColors(shading, *entry.material);
    } else {
        entry.material = Make<KNyxSurfaceMaterial>(id);
        entry.material->GetShadingModel().Set(KString(modelName));
    }

    std::map<const Parameter*, std::vector<KNyxTexture*>> textures;
    const Text version = KColladaGetAttribute(mDocument.GetRoot(), "version");
    const bool hasOpacity = ReadOpacity(shading, version, *entry.material);
    for (Element child : KXmlChildren(shading)) {
        const Text name = KColladaGetName(child);
        const auto row = std::ranges::find(kColladaEffectParameters, name, &Parameter::name);
        if (row == kColladaEffectParameters.end() || row->use[model] == Parameter::eSkip)
            continue;
        const bool isDone = hasOpacity && (name == "transparent" || name == "transparency");
        if (row->use[model] == Parameter::eWarn && !isDone) {
            mReport.WarnOnce("Material parameter not supported: ", name);
            continue;
        }
        if (KColladaFindChildElement(child, "param"))
            mReport.WarnOnce("structure param is not supported.");
        // The factors of colours are 1 as they are.
        if (Element value = KColladaFindChildElement(child, row->IsColor() ? "color" : "float");
            value && !isDone) {
            if (KColladaValues values(value); row->IsColor())
                SetColor(*entry.material, row->property, KColladaNextColor(values));
            else
                SetNumber(*entry.material, row->property, values.NextNumber());
        }
        for (Element element : KXmlChildren(row->IsColor() ? child : nullptr, "texture")) {
            if (KNyxTexture* texture = ImportTexture(element, parameters)) {
                if (name == "transparent" && GoesByAlpha(child, version))
                    KNyxProperty::Create(texture, kColladaCutsByAlpha, DTBool).Set(true);
                textures[&*row].push_back(texture);
                entry.texcoords.push_back({KColladaGetAttribute(element, "texcoord"), texture});
            }
        }
    }
    for (Element scope : {shading, technique, profile, effect})
        WarnOfExtraTextures(scope, mReport);
    // All materials of the effect share them.
    for (const auto& [parameter, layers] : textures)
        entry.textures.emplace_back(parameter->property, LayTextures(layers));
    return true;
}

/// Null for none, a layered one for several.
KNyxTexture* KColladaImport::LayTextures(const std::vector<KNyxTexture*>& textures)
{
    if (textures.size() < 2)
        return textures.empty() ? nullptr : textures[0];
    auto* layered = Make<KNyxLayeredTexture>(KString(textures[0]->GetName()) + "_layers");
    for (int i = 0; KNyxTexture * texture : textures) {
        layered->ConnectSrcObject(texture);
        layered->SetTextureBlendMode(i++, texture->GetBlendMode());
    }
    return layered;
}

KNyxTexture* KColladaImport::ImportTexture(Element texture, const KParameters& parameters)
{
    // The way leads over a sampler and a surface, or straight to the image.
    const Text name = KColladaGetAttribute(texture, "texture");
    KString imageId(name);
    Element sampler2D = nullptr;
    if (const auto sampler = parameters.find(name); sampler != parameters.end()) {
        sampler2D = KColladaFindChildElement(sampler->second, "sampler2D");
        const auto surface =
            parameters.find(KColladaValues(KColladaFindChildElement(sampler2D, "source")).NextWord());
        Element image =
            surface == parameters.end()
                ? nullptr
                : KColladaFindChildElement(KColladaFindChildElement(surface->second, "surface"), "init_from");
        if (image)
            imageId = Trimmed(XmlHelper::getText(image));
    }
    // Effects may hold images of their own.
    Element image = mDocument.Find("image", imageId);
    if (!mImages.contains(image) && !(image && ImportImage(image))) {
        mReport.Error("Image not found: ", imageId);
        return nullptr;
    }

    auto* result = Make<KNyxTexture>(mIsOwnFile ? GetName(image) : KString(name));
    result->SetFileName(mImages[image].fileName);
    result->SetRelativeFileName(mImages[image].relativeFileName);
    ReadWrapping(sampler2D, *result, mReport);
    if (Element own = KColladaFindTechnique(KColladaFindChildElement(texture, "extra"), kColladaOwnProfile))
        ImportTextureExtra(own, *result);
    return result;
}

void KColladaImport::ImportTextureExtra(Element technique, KNyxTexture& texture)
{
    texture.SetWrapMode(KNyxTexture::eRepeat, KNyxTexture::eRepeat);
    texture.SetBlendMode(KNyxTexture::eTranslucent);
    texture.SetMaterialUse(KNyxTexture::eUseMaterial);
    for (Element child : KXmlChildren(technique)) {
        const Text name = KColladaGetName(child);
        const KString text = XmlHelper::getText(child);
        if (name == "wrapU" || name == "wrapV") {
            (name == "wrapU" ? texture.WrapModeU : texture.WrapModeV)
                .Set(EqualNoCase(text, "FALSE") ? KNyxTexture::eClamp : KNyxTexture::eRepeat);
        } else if (name == "blend_mode") {
            const bool isNone = EqualNoCase(text, "NONE");
            texture.SetBlendMode(isNone ? KNyxTexture::eTranslucent : KNyxTexture::eAdditive);
            if (!isNone && !EqualNoCase(text, "ADD") && mReport.IsFirst("blend_mode"))
                mReport.Warning("texture blend mode not recognized: ", text);
        } else {
            mReport.WarnOnce("this texture parameter not supported: ", name);
        }
    }
}

bool KColladaImport::ImportMaterial(Element material)
{
    const Text id = KColladaGetAttribute(material, "id");
    Element instance = KColladaFindChildElement(material, "instance_effect");
    if (!instance)
        return mReport.Error("no instance effect found for library ", id);
    KEffect* effect = Find(mEffects, "effect", KColladaGetReference(instance, "url"));
    if (!effect)
        return mReport.Error("Effect not found: ", KColladaGetAttribute(instance, "url"));

    KNyxSurfaceMaterial* clone = Keep(effect->material->TypedClone(nullptr, KNyxObject::eCloneCopy));
    clone->SetName(GetName(material));
    // Where a plain material lacks the colour, a property without a value holds the texture.
    for (auto [property, texture] : effect->textures)
        KNyxProperty::Create(clone, property, DTReferenceObject).ConnectSrcObject(texture);
    if (!effect->textures.empty())
        mTexcoords[clone] = &effect->texcoords;
    mMaterials[material] = clone;
    return true;
}

/// Each instance tells the layer of the coordinates. In older files of this library their name does.
int KColladaImport::FindUVLayer(Text texcoord, Element binding)
{
    for (Element input : KXmlChildren(binding, "bind_vertex_input")) {
        if (KColladaGetAttribute(input, "semantic") == texcoord)
            return KColladaGetInt(input, "input_set");
    }
    return mIsOwnFile ? KColladaValues(texcoord.data()).NextInt() : 0;
}

bool KColladaImport::FindBindings(const KInstance& instance, KBindings& bound)
{
    // A symbol that nothing binds may be the id of its material.
    bool hasBinding = false;
    for (Text symbol : instance.attribute->symbols) {
        KNyxSurfaceMaterial** material = Find(mMaterials, "material", symbol);
        bound[symbol].material = material ? *material : nullptr;
        hasBinding |= material != nullptr;
    }

    for (Element binding : KXmlChildren(instance.element, "bind_material")) {
        Element technique = KColladaFindChildElement(binding, "technique_common");
        if (!technique)
            mReport.Error("no <technique_common> node found for bind_material node ");
        hasBinding |= technique != nullptr;
        for (Element element : KXmlChildren(technique, "instance_material")) {
            const Text symbol = KColladaGetAttribute(element, "symbol");
            const Text id = KColladaGetReference(element, "target");
            if (!bound.contains(symbol))
                ReportUnknownSymbol(mReport, symbol, *instance.node);
            else if (KNyxSurfaceMaterial** material = Find(mMaterials, "material", id))
                bound[symbol] = {*material, element};
            else
                return mReport.Error("Library not found: ", id);
        }
    }
    if (!hasBinding)
        bound.clear();
    return true;
}

/// The rule stands in reader.h. It holds for all materials of a mesh together.
void KColladaImport::BindUVSets(const std::vector<Text>& symbols, KBindings& bound, KNyxMesh& mesh)
{
    NameUVSets(mesh);
    using KSet = std::pair<int, KNyxLayerElementUV*>; // with its layer
    std::vector<KSet> sets;
    std::set<KString> names; // each set has one of its own
    for (int i = 0; KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        KNyxLayerElementUV* set = layer->GetUVs();
        if (!set)
            continue;
        const KString given = set->GetName();
        for (int number = 1; !names.insert(set->GetName()).second; ++number)
            set->SetName(given + "_" + number);
        sets.emplace_back(i, set);
    }

    std::vector<std::pair<KNyxTexture*, KNyxLayerElementUV*>> shown;
    for (Text symbol : symbols) {
        const auto texcoords = mTexcoords.find(bound[symbol].material);
        if (texcoords == mTexcoords.end())
            continue;
        for (auto& [name, texture, hasUVSet] : *texcoords->second) {
            const auto found =
                std::ranges::find(sets, FindUVLayer(name, bound[symbol].element), &KSet::first);
            const auto [layer, set] = found == sets.end() ? sets.front() : *found;
            if (!std::exchange(hasUVSet, true))
                texture->UVSet.Set(mUVNames.try_emplace(layer, set->GetName()).first->second);
            shown.emplace_back(texture, set);
        }
    }
    // One name can't lead to two sets.
    std::map<KString, std::set<KNyxLayerElementUV*>> setsByName;
    for (auto [texture, set] : shown)
        setsByName[texture->UVSet.Get()].insert(set);
    for (auto [texture, set] : shown) {
        if (setsByName[texture->UVSet.Get()].size() > 1)
            texture->UVSet.Set(set->GetName());
    }
    for (auto [texture, set] : shown) {
        const KString name = texture->UVSet.Get(), former = set->GetName();
        const auto named =
            std::ranges::find_if(sets, [&](KSet other) { return name == other.second->GetName(); });
        if ((named == sets.end() ? sets.front() : *named).second == set)
            continue;
        if (named != sets.end())
            named->second->SetName(former);
        set->SetName(name);
    }
}

bool KColladaImport::BindMaterials(const KInstance& instance, KNyxMesh* mesh)
{
    KAttribute& entry = *instance.attribute;
    KBindings bound;
    if (!FindBindings(instance, bound))
        return false;
    if (bound.empty())
        return true;

    if (mesh->GetLayerCount(KNyxLayerElement::eUVs) > 0)
        BindUVSets(entry.symbols, bound, *mesh);

    // A node holds a material once, so symbols may come to share an index.
    std::unordered_map<KNyxSurfaceMaterial*, int> places;
    std::vector<int> indices;
    entry.placeholders.resize(entry.symbols.size());
    for (size_t i = 0; i < entry.symbols.size(); ++i) {
        KNyxSurfaceMaterial* material = bound[entry.symbols[i]].material;
        if (!material && !entry.placeholders[i])
            entry.placeholders[i] = Make<KNyxSurfaceMaterial>(entry.symbols[i]);
        material = material ? material : entry.placeholders[i];
        indices.push_back(places.try_emplace(material, int(places.size())).first->second);
        instance.node->AddMaterial(material);
    }
    if (places.size() < indices.size()) {
        for (int& index : KNyxLockedArray<int>(mesh->GetLayer(0)->GetMaterials()->GetIndexArray()))
            index = index < 0 ? index : indices[size_t(index)];
    }
    return true;
}

} // namespace nyxsdk_cm_infra
