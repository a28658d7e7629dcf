#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"

#include <algorithm>
#include <charconv>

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

KString ToPath(std::string_view uri, const KColladaReport& report)
{
    const bool isFile = uri.starts_with("file://");
    if (isFile || uri.starts_with("./"))
        uri.remove_prefix(isFile ? 7 : 2);
    else
        report.Warning(
            "Image file path ", uri,
            R"( does not begin with "./", "file://" or "file:///". Some textures might not be loaded.)");
    KString path = DecodeEscapes(uri);
    path.FindAndReplace("|", ":");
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

/// Where the file says that alpha tells how opaque the surface is. False when it does not.
bool ReadOpacity(KColladaElement shading, KNyxSurfaceMaterial& material)
{
    KColladaElement transparent = KColladaFindChildElement(shading, "transparent");
    KColladaElement color = KColladaFindChildElement(transparent, "color");
    if (!color || KColladaGetAttribute(transparent, "opaque") != "A_ONE")
        return false;
    KColladaValues values(color);
    KColladaNextColor(values);
    KColladaValues amount(
        KColladaFindChildElement(KColladaFindChildElement(shading, "transparency"), "float"));
    const double alpha = values.AtEnd() ? 1 : values.NextNumber();
    SetColor(material, KNyxSurfaceMaterial::sTransparentColor, {1, 1, 1});
    SetNumber(material, KNyxSurfaceMaterial::sTransparencyFactor,
              1 - alpha * (amount.AtEnd() ? 1 : amount.NextNumber()));
    return true;
}

void ReportUnknownSymbol(KNyxSdkManager& manager, std::string_view symbol, const KNyxNode& node)
{
    constexpr int kMissingMaterial = 7;
    if (KNyxUserNotification* notification = manager.GetUserNotification()) {
        notification->AddEntry(
            kMissingMaterial, "Missing material/texture",
            "The plug-in has detected the following problems while reading or writing the file: ",
            AccumulatorEntry::eAE_WARNING);
        notification->AddDetail(
            kMissingMaterial,
            KColladaReport::Join("Material named ", symbol, " not found for node ", node.GetName()));
    }
}

/// Says where a sampler does not simply repeat its image.
void WarnOfWrapping(KColladaElement sampler, KColladaReport& report)
{
    for (const char* name : {"wrap_s", "wrap_t"}) {
        if (!KColladaIsOneOf(KColladaValues(KColladaFindChildElement(sampler, name)).NextWord(),
                             {"", "WRAP"}))
            report.WarnOnce("this texture parameter not supported: ", name);
    }
}

/// Has a texture that asks for the name take this set of the mesh. Where none has the name, it takes the
/// first.
void NameForTexture(KNyxLayerElementUV& set, const KString& name, KNyxMesh& mesh)
{
    KNyxLayerElementUV *first = nullptr, *named = nullptr;
    for (int i = mesh.GetLayerCount(); i-- > 0;) {
        if (KNyxLayerElementUV* other = mesh.GetLayer(i)->GetUVs()) {
            first = other;
            named = name == other->GetName() ? other : named;
        }
    }
    if ((named ? named : first) == &set)
        return;
    if (named)
        named->SetName(set.GetName());
    set.SetName(name);
}

} // namespace

bool KColladaImport::ImportImage(Element image)
{
    Element file = KColladaFindChildElement(image, "init_from");
    if (!file)
        return mReport.Error("Image ", KColladaGetAttribute(image, "id"), " has no input file.");
    const KString path = ToPath(Trimmed(XmlHelper::getText(file)), mReport);
    mImages[image] = {FindNamedFile(ExtractDirectoryFromFilePath(KFullPath(mFileName)) + "/", path), path};
    return true;
}

bool KColladaImport::ImportEffect(Element effect)
{
    const Text id = KColladaGetAttribute(effect, "id");
    Element profile = KColladaFindChildElement(effect, "profile_COMMON");
    if (!profile)
        return mReport.Error("no common profile found for library ", id);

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
    } else {
        entry.material = Make<KNyxSurfaceMaterial>(id);
        entry.material->GetShadingModel().Set(KString(modelName));
    }

    const bool hasOpacity = ReadOpacity(shading, *entry.material);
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
        if (KNyxTexture* texture = row->IsColor() ? ImportTextures(child, parameters) : nullptr)
            entry.textures.emplace_back(row->property, texture);
    }
    return true;
}

/// Null for none, a layered one for several.
KNyxTexture* KColladaImport::ImportTextures(Element parameter, const KParameters& parameters)
{
    std::vector<KNyxTexture*> textures;
    for (Element element : KXmlChildren(parameter, "texture")) {
        if (KNyxTexture* texture = ImportTexture(element, parameters))
            textures.push_back(texture);
    }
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
    if (const auto sampler = parameters.find(name); sampler != parameters.end()) {
        Element sampler2D = KColladaFindChildElement(sampler->second, "sampler2D");
        WarnOfWrapping(sampler2D, mReport);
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

    auto* result = Make<KNyxTexture>(GetName(name, "-image"));
    result->SetFileName(mImages[image].fileName);
    result->SetRelativeFileName(mImages[image].relativeFileName);
    mTexcoords[result].name = KColladaGetAttribute(texture, "texcoord");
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
    const KEffect* effect = Find(mEffects, "effect", KColladaGetReference(instance, "url"));
    if (!effect)
        return mReport.Error("Effect not found: ", KColladaGetAttribute(instance, "url"));

    KNyxSurfaceMaterial* clone = Keep(effect->material->TypedClone(nullptr, KNyxObject::eCloneCopy));
    clone->SetName(KString(id));
    // Where a plain material lacks the colour, a property without a value holds the texture.
    for (auto [property, texture] : effect->textures)
        KNyxProperty::Create(clone, property, DTReferenceObject).ConnectSrcObject(texture);
    mMaterials[material] = clone;
    return true;
}

/// Files of this library name the layer of the coordinates. In others each instance does.
int KColladaImport::FindUVLayer(Text texcoord, Element binding)
{
    if (mIsOwnFile)
        return KColladaValues(texcoord.data()).NextInt();
    for (Element input : KXmlChildren(binding, "bind_vertex_input")) {
        if (KColladaGetAttribute(input, "semantic") == texcoord)
            return KColladaGetInt(input, "input_set");
    }
    return 0;
}

/// The first mesh that has coordinates gives a texture the name of its set. In others the set gets that name.
void KColladaImport::BindUVSets(const KNyxSurfaceMaterial& material, Element binding, KNyxMesh& mesh)
{
    KNyxLayer* first = mesh.GetLayer(0, KNyxLayerElement::eUVs);
    for (const Parameter& parameter : kColladaEffectParameters) {
        if (!first || !parameter.IsColor())
            continue;
        for (KNyxTexture* texture : GetTexturesOf(material.FindProperty(parameter.property))) {
            NameUVSets(mesh);
            KTexcoord& texcoord = mTexcoords[texture];
            KNyxLayer* named = mesh.GetLayer(FindUVLayer(texcoord.name, binding));
            KNyxLayerElementUV* set = (named && named->GetUVs() ? named : first)->GetUVs();
            if (!std::exchange(texcoord.hasUVSet, true))
                texture->UVSet.Set(set->GetName());
            else
                NameForTexture(*set, texture->UVSet.Get(), mesh);
        }
    }
}

bool KColladaImport::BindMaterials(const KInstance& instance, KNyxMesh* mesh)
{
    struct KBinding
    {
        KNyxSurfaceMaterial* material = nullptr;
        Element element = nullptr;
    };
    // A symbol that nothing binds may be the id of its material.
    KAttribute& entry = *instance.attribute;
    std::unordered_map<Text, KBinding> bound;
    bool hasBinding = false;
    for (Text symbol : entry.symbols) {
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
                ReportUnknownSymbol(mManager, symbol, *instance.node);
            else if (KNyxSurfaceMaterial** material = Find(mMaterials, "material", id))
                bound[symbol] = {*material, element};
            else
                return mReport.Error("Library not found: ", id);
        }
    }
    if (!hasBinding || entry.symbols.empty())
        return true;

    // A node holds a material once, so symbols may come to share an index.
    std::unordered_map<KNyxSurfaceMaterial*, int> places;
    std::vector<int> indices;
    entry.placeholders.resize(entry.symbols.size());
    for (size_t i = 0; i < entry.symbols.size(); ++i) {
        auto [material, element] = bound[entry.symbols[i]];
        if (!material && !entry.placeholders[i])
            entry.placeholders[i] = Make<KNyxSurfaceMaterial>(entry.symbols[i]);
        material = material ? material : entry.placeholders[i];
        indices.push_back(places.try_emplace(material, int(places.size())).first->second);
        instance.node->AddMaterial(material);
        BindUVSets(*material, element, *mesh);
    }
    if (places.size() < indices.size()) {
        for (int& index : KNyxLockedArray<int>(mesh->GetLayer(0)->GetMaterials()->GetIndexArray()))
            index = index < 0 ? index : indices[size_t(index)];
    }
    return true;
}

} // namespace nyxsdk_cm_infra
