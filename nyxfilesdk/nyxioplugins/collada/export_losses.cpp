#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/shading/texture.h"

// What a scene holds and the file has no place for.

namespace nyxsdk_cm_infra
{
namespace
{

using Element = KNyxLayerElement;
using Names = std::span<const std::string_view>;

// The properties that the file holds, or that follow from those and from the node.
// clang-format off
constexpr std::string_view kOfCameras[] = {
    "AspectWidth", "AspectHeight", // in the ratio
    "CameraProjectionType", "ApertureMode", "FieldOfView", "FieldOfViewX", "FieldOfViewY", "FocalLength", "OrthoZoom",
    "FilmWidth", "FilmHeight", "FilmAspectRatio", "FilmSqueezeRatio", "FilmFormatIndex", "NearPlane", "FarPlane",
    "Position", "UpVector", "InterestPosition"};
constexpr size_t kAspectCount = 2; // of those, without a ratio in the file
constexpr std::string_view kOfLights[] = {"LightType", KNyxLight::sColor, KNyxLight::sIntensity, KNyxLight::sConeAngle};
constexpr std::string_view kOfTextures[] = {"WrapModeU", "WrapModeV", "CurrentTextureBlendMode", "UseMaterial", "UVSet", "UVSwap",
    kColladaCutsByAlpha};

/// Members of a scene that are written, that are named where they are left out, or that only serve others.
constexpr const char* kKnownClasses[] = {
    "KNyxNodeAttribute", "KNyxSkin", "KNyxCluster", "KNyxLayeredTexture", "KNyxVideo", "KNyxGlobalSettings",
    "KNyxDocumentInfo", "KNyxAnimStack", "KNyxAnimLayer", "KNyxAnimCurveNode", "KNyxAnimCurve"};

constexpr std::pair<Element::ELayerElementType, const char*> kLostElements[] = {
    {Element::eBinormals,    "binormals"},
    {Element::eTangents,     "tangents"},
    {Element::eSmoothing,    "smoothing"},
    {Element::eVertexCrease, "creases"},
    {Element::eEdgeCrease,   "creases"},
    {Element::eUserData,     "user data of layers"},
    {Element::eVisibility,   "visibility of edges"},
};
// clang-format on

bool IsKnownClass(const KNyxObject& object)
{
    for (kNyxClassId id = object.GetClassId(); id.IsValid(); id = id.GetParent()) {
        if (std::ranges::count(kKnownClasses, std::string_view(id.GetName())))
            return true;
    }
    return false;
}

/// Channels may hold copies of the diffuse channel's coordinates, under their name.
bool IsWritten(const KNyxLayerElementUV& set, const KNyxMesh& mesh)
{
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        const KNyxLayerElementUV* written = layer->GetUVs();
        if (written == &set || (written && *set.GetName() && KString(set.GetName()) == written->GetName()))
            return true;
    }
    return false;
}

} // namespace

void KColladaExport::Lose(const KString& what, const KNyxObject& object)
{
    if (mReport.IsFirst(what))
        mReport.Warning("Not exported: ", what, " (first found on ", object.GetName(), ").");
}

void KColladaExport::WarnOfLosses()
{
    for (const KNyxAnimStack* stack : mTakes.GetIncompleteStacks())
        mReport.Warning("Not all keys of animation stack ", stack->GetName(), " can be exported.");

    // What a new object has is no loss.
    KNyxSdkManager* manager = mScene.GetNyxSdkManager();
    const KNyxObjectOwner<KNyxCamera> newCamera = KNyxCamera::Create(manager, "");
    const KNyxObjectOwner<KNyxLight> newLight = KNyxLight::Create(manager, "");
    const KNyxObjectOwner<KNyxTexture> newTexture = KNyxTexture::Create(manager, "");
    const KNyxObjectOwner<KNyxSurfacePhong> newMaterial = KNyxSurfacePhong::Create(manager, "");

    auto warnOfName = [this](const KNyxObject& object) {
        if (!KColladaOutput::IsName(object.GetNameWithoutNameSpacePrefix()))
            Lose("names with blanks or signs, or that begin with a digit", object);
    };
    if (mNodes[0].node->GetNodeAttribute())
        Lose("the attribute of the root node", *mNodes[0].node);
    for (const KNode& node : mNodes) {
        const bool isRoot = &node == mNodes.data();
        if (!isRoot)
            warnOfName(*node.node);
        if (node.node->Visibility.Get() != 1 && (isRoot || !KColladaFindKeys(node.node->Visibility)))
            Lose("visibility without keys", *node.node);
        if (node.node->GetMaterialCount() > 0 && !node.geometry)
            Lose("materials of a node without a mesh", *node.node);
        WarnOfProperties(*node.node, *node.node);
        WarnOfKeys(*node.node, *node.node);

        const KNyxNodeAttribute* attribute = node.node->GetNodeAttribute();
        if (!attribute || isRoot)
            continue;
        if (const KNyxCamera* camera = node.node->GetCamera())
            WarnOfProperties(*attribute, *node.node, &*newCamera,
                             std::span(kOfCameras).subspan(HasAspectRatio(*camera) ? 0 : kAspectCount));
        else if (node.node->GetLight())
            WarnOfProperties(*attribute, *node.node, &*newLight, kOfLights);
        else
            WarnOfProperties(*attribute, *node.node);
        WarnOfKeys(*attribute, *node.node);
    }

    std::vector<std::string_view> ofMaterials = {"ShadingModel"};
    for (const KColladaEffectParameter& parameter : kColladaEffectParameters) {
        for (const char* name : {parameter.property, parameter.factor})
            ofMaterials.push_back(name ? name : "");
    }
    for (const KMaterial& entry : mMaterials) {
        if (const KNyxSurfaceMaterial* material = entry.material) {
            warnOfName(*material);
            WarnOfProperties(*material, *material, &*newMaterial, ofMaterials);
            WarnOfKeys(*material, *material);
        }
    }
    for (const KImage& image : mImages) {
        const KNyxTexture& texture = *image.texture;
        if (texture.GetCroppingLeft() || texture.GetCroppingTop() || texture.GetCroppingRight() ||
            texture.GetCroppingBottom() || texture.GetAlphaSource() != KNyxTexture::eNoAlpha)
            Lose("cropping and alpha source of textures", texture);
        WarnOfProperties(texture, texture, &*newTexture, kOfTextures);
        WarnOfKeys(texture, texture);
    }
    WarnOfMembers();
}

void KColladaExport::WarnOfMembers()
{
    for (KNyxObject* member : GetConnected<KNyxObject>(mScene)) {
        if (IsKnownClass(*member))
            continue;
        if (const auto* texture = KNyxCast<KNyxTexture>(member)) {
            if (!mImagesByTexture.contains(texture))
                mReport.WarnOnce("Could not export texture ", texture->GetName(), ".");
        } else if (const auto* material = KNyxCast<KNyxSurfaceMaterial>(member)) {
            const auto look = mMaterialsByLook.lower_bound({material, {}});
            if (look == mMaterialsByLook.end() || look->first.first != material)
                Lose("materials that no polygons have", *material);
        } else if (const auto* node = KNyxCast<KNyxNode>(member)) {
            if (!mNodePlaces.contains(node))
                Lose("nodes outside the scene's tree", *node);
        } else if (const auto* pose = KNyxCast<KNyxPose>(member); !pose || !pose->IsBindPose()) {
            Lose(KString("objects of class ") + member->GetClassId().GetName(), *member);
        }
    }
}

void KColladaExport::WarnOfProperties(const KNyxObject& object, const KNyxObject& named,
                                      const KNyxObject* fresh, Names written)
{
    for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
         property = object.GetNextProperty(property)) {
        if (!property.GetFlag(eFlagUserDefined) && !(fresh && property.Modified()))
            continue;
        const KString name(property.GetName());
        const KNyxProperty usual = fresh ? fresh->FindProperty(name) : KNyxProperty();
        if (!std::ranges::count(written, name.View()) && !(usual.IsValid() && usual.CompareValue(property)))
            Lose("property " + name, named);
    }
}

void KColladaExport::WarnOfKeys(const KNyxTakeNodeContainer& object, const KNyxObject& named)
{
    const KNyxTakeNode* current = object.FindTakeNode(nullptr);
    for (int i = 0; i < object.GetTakeNodeCount(); ++i) {
        const KNyxTakeNode* take = object.GetTakeNode(i);
        if (KInterval keys; take != current && take->GetAnimationInterval(keys.start, keys.stop))
            mReport.WarnOnce("Only the current take is exported. Take ", take->GetName(), " will be lost.");
    }

    const KFCurveNode* root = current ? current->FindKFCurveNode() : nullptr;
    for (int i = 0; root && i < root->GetCount(); ++i) {
        for (std::vector<const KFCurveNode*> waiting{root->Get(i)}; !waiting.empty();) {
            const KFCurveNode& channel = *waiting.back();
            waiting.pop_back();
            for (int child = 0; child < channel.GetCount(); ++child)
                waiting.push_back(channel.Get(child));
            const KFCurve* curve = channel.FCurveGet();
            if (!curve || curve->KeyGetCount() == 0)
                continue;
            if (!mWrittenCurves.contains(curve))
                Lose(KString("keys of ") + root->Get(i)->GetName(), named);
            else if (curve->GetPreExtrapolation() != eExtrapolationConstant ||
                     curve->GetPostExtrapolation() != eExtrapolationConstant)
                Lose("extrapolation of curves", named);
        }
    }
}

void KColladaExport::WarnOfKeyShapes(const KFCurve& curve, const KNyxNode& node)
{
    auto isOwn = [](float weight) { return std::abs(weight - 1 / 3.0) > 1e-3; };
    for (int key = 0; key + 1 < curve.KeyGetCount(); ++key) {
        const unsigned kind = curve.KeyGetInterpolation(key);
        if (kind == eInterpolationConstant && curve.KeyGetConstantMode(key) == eConstantNext)
            Lose("steps to the next key's value", node);
        if (kind != eInterpolationCubic)
            continue;
        if (curve.KeyIsRightTangeantVelocity(key) || curve.KeyIsLeftTangeantVelocity(key + 1))
            Lose("velocities of tangents", node);
        if (isOwn(curve.KeyGetRightTangeantWeight(key)) || isOwn(curve.KeyGetLeftTangeantWeight(key + 1)))
            Lose("weights of tangents", node);
    }
}

void KColladaExport::WarnOfLayers(const KNode& node)
{
    const KNyxMesh& mesh = *node.geometry->mesh;
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        if (layer->GetPolygonGroups())
            mReport.Warning("Polygon groups are not supported (node ", node.id, ")");
        if (i > 0 && layer->GetMaterials())
            Lose("materials above the first layer", *node.node);
        if (node.geometry->GetSwap(i) == KGeometry::eSome)
            Lose("the exchange of u and v for some of the textures that share them", *node.node);
        for (const auto& [type, name] : kLostElements) {
            if (layer->GetLayerElementOfType(type))
                Lose(name, *node.node);
        }
        for (const KNyxLayerElementUV* set : layer->GetUVSets()) {
            if (!IsWritten(*set, mesh))
                Lose("UV sets outside the diffuse channel", *node.node);
        }
    }
}

} // namespace nyxsdk_cm_infra
