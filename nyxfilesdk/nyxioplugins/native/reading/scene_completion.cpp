#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/document_videos.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <queue>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

// The switcher

std::vector<const KNyxNode*> ListCameras(const KNyxScene& scene)
{
    KArrayTemplate<KNyxNode*> cameras;
    scene.FillNodeArrayRecursive(cameras, KNyxCamera::ClassId, scene.GetRootNode());
    return {cameras.begin(), cameras.end()};
}

/// Cameras are numbered from 1 on: in the file by the switcher's list of names, in the scene by their nodes.
/// A name means the first camera that shows it, by its attribute or, where that has none, by its node. Only
/// if no camera does, any attribute or node of that name will do. The next time a name means the next camera.
class KCameraNumbers
{
public:
    KCameraNumbers(const KNyxCameraSwitcher& switcher, const KNyxScene& scene)
    {
        std::vector<KString> attributeNames, nodeNames;
        for (const KNyxNode* camera : ListCameras(scene)) {
            attributeNames.push_back(camera->GetNodeAttribute() ? camera->GetNodeAttribute()->GetName() : "");
            nodeNames.push_back(camera->GetName());
        }
        std::unordered_map<KString, std::queue<int>> numbers;
        for (const std::vector<KString>& names : {ListCameraNames(scene), attributeNames, nodeNames}) {
            std::unordered_map<KString, std::queue<int>> more;
            for (int number = 1; const KString& name : names)
                more[name].push(number++);
            numbers.merge(more); // leaves out the names that are there
        }
        for (unsigned i = 0; i < switcher.GetCameraNameCount(); ++i) {
            const auto found = numbers.find(switcher.GetCameraName(i));
            mSceneNumbers.push_back(found != numbers.end() ? found->second.front() : 0);
            if (found != numbers.end() && found->second.size() > 1)
                found->second.pop();
        }
    }

    /// Whether any name has led to a camera.
    bool AreKnown() const { return std::ranges::any_of(mSceneNumbers, std::identity()); }

    /// Any other value, and the number of a camera that the scene lacks, stays.
    double ToScene(double value) const
    {
        const bool isNumber = value >= 1 && value < double(mSceneNumbers.size()) + 1;
        const int number = isNumber ? mSceneNumbers[size_t(value) - 1] : 0;
        return number ? number : value;
    }

    template <class Curve>
    void ReplaceKeys(Curve& curve) const
    {
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            curve.KeySetValue(i, float(ToScene(curve.KeyGetValue(i))));
    }

private:
    std::vector<int> mSceneNumbers; // 0 for a camera that was not found
};

void RenumberTakes(KNyxCameraSwitcher& switcher, const KCameraNumbers& numbers)
{
    for (int i = 0; i < switcher.GetTakeNodeCount(); ++i) {
        KFCurveNode* channel = switcher.GetTakeNode(i)->FindChannel(switcher.CameraIndex);
        if (KFCurve* curve = channel ? channel->FCurveGet() : nullptr) {
            curve->SetValue(float(numbers.ToScene(curve->GetValue())));
            numbers.ReplaceKeys(*curve);
        }
    }
}

void RenumberLayers(KNyxCameraSwitcher& switcher, const KCameraNumbers& numbers)
{
    std::unordered_set<KNyxAnimCurveKFCurve*> curves; // layers may share one
    for (int i = 0; auto* curveNode = switcher.CameraIndex.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        for (int j = 0; auto* curve = curveNode->GetSrcObject<KNyxAnimCurveKFCurve>(j); ++j)
            curves.insert(curve);
        for (KNyxProperty channel = curveNode->GetFirstProperty(); channel.IsValid();
             channel = curveNode->GetNextProperty(channel)) {
            const ENyxType type = channel.GetPropertyDataType().GetType();
            if (type == eInteger || type == eNumber)
                channel.Set(numbers.ToScene(channel.Get<double>()));
            for (int j = 0; auto* curve = channel.GetSrcObject<KNyxAnimCurveKFCurve>(j); ++j)
                curves.insert(curve);
        }
    }
    for (KNyxAnimCurveKFCurve* curve : curves)
        numbers.ReplaceKeys(*curve);
}

/// From now on the values of the switcher and its list of names follow the scene.
void RenumberCameras(KNyxScene& scene)
{
    KNyxCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    if (!switcher || !switcher->GetNode() || switcher->GetCameraNameCount() == 0)
        return;
    const KCameraNumbers numbers(*switcher, scene);
    if (!numbers.AreKnown())
        return;
    const int index = int(numbers.ToScene(switcher->CameraIndex.Get()));
    RenumberTakes(*switcher, numbers);
    RenumberLayers(*switcher, numbers);
    switcher->CameraIndex.Set(index);
    switcher->ClearCameraNames();
    for (const KString& name : ListCameraNames(scene))
        switcher->AddCameraName(name);
    switcher->SetCountsSceneCameras();
}

// Producer cameras

void TakeOverProducerCamera(KNyxGlobalCameraSettings& settings, KNyxNode& node)
{
    const KNyxWeakPointer<KNyxCamera> camera = node.GetCamera();
    if (camera && !settings.GetCameraProducerPerspective())
        CreateProducerCameras(settings);
    settings.CopyProducerCamera(node.GetNameOnly(), camera);
    if (node.GetParent() || node.GetChildCount() > 0 || node.GetNodeAttributeCount() > (camera ? 1 : 0))
        return; // the scene uses it
    node.Destroy();
    if (camera && !camera->GetNode())
        camera->Destroy();
}

// Older files

/// Indices stay places among the materials of each node that shares the geometry.
void ReindexMaterials(KNyxScene& scene)
{
    scene.ReindexMaterialConnections();
    for (int i = 0; auto* geometry = scene.GetSrcObject<KNyxGeometry>(i); ++i) {
        for (int j = 0; KNyxLayer* layer = geometry->GetLayer(j); ++j) {
            if (KNyxLayerElementMaterial* element = layer->GetMaterials();
                element && element->UsesIndexArray())
                element->GetDirectArray().Clear(); // fills itself
        }
    }
}

/// Older files have the keys in takes, one curve for each property. So the properties can't go on sharing the
/// nodes that a stack had for them.
void SeparateAnimatedProperties(KNyxScene& scene)
{
    std::vector<KNyxProperty> properties;
    for (int i = 0; const auto* node = scene.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        for (int j = 1; j < node->GetDstPropertyCount(); ++j)
            properties.push_back(node->GetDstProperty(j));
    }
    for (const KNyxProperty& property : properties)
        UnshareCurves(property);
}

void ConnectCameraBackgroundTextures(KNyxScene& scene)
{
    for (int i = 0; auto* camera = scene.GetSrcObject<KNyxCamera>(i); ++i) {
        auto* texture = camera->GetSrcObject<KNyxTexture>();
        if (texture && !camera->BackgroundTexture.GetSrcObject<KNyxTexture>()) {
            camera->DisconnectSrcObject(texture);
            camera->BackgroundTexture.ConnectSrcObject(texture);
        }
    }
}

/// The object from which the property has its value: its own, or one that stands for a missing original. Null
/// for an original in another document.
KNyxObject* FindHolderInFile(const KNyxProperty& property)
{
    KNyxObject* holder = KNyxXRefManager::GetHolder(property);
    const bool isInFile = holder && (holder == property.GetNyxObject() || FindMissingOriginal(*holder));
    return isInFile ? holder : nullptr;
}

} // namespace

std::vector<KString> ListCameraNames(const KNyxScene& scene)
{
    std::vector<KString> names;
    for (const KNyxNode* camera : ListCameras(scene)) {
        const KNyxNodeAttribute* attribute = camera->GetNodeAttribute();
        const KString name = attribute ? attribute->GetName() : "";
        names.push_back(name.IsEmpty() ? KString(camera->GetName()) : name);
    }
    return names;
}

void ResolveMediaFileNames(KNyxDocument& document, KNyx& file)
{
    std::unordered_map<KString, KString> files; // by the names of their media
    for (int i = 0; auto* texture = document.GetSrcObject<KNyxTexture>(i); ++i) {
        const KString path = *texture->GetFileName() ? KCleanPath(texture->GetFileName()) : KString();
        if (path != texture->GetFileName())
            texture->FollowVideo(path);
        if (!path.IsEmpty() && !*texture->GetRelativeFileName())
            texture->SetRelativeFileName(file.GetRelativeFilePath(path));
        files.try_emplace(texture->GetMediaName(), path);
    }
    files.erase("");
    if (!files.empty() && document.Is(KNyxScene::ClassId))
        GiveMediaToCamerasAndLights(document, files);
}

void GiveMediaToCamerasAndLights(KNyxDocument& document, const std::unordered_map<KString, KString>& files)
{
    for (int i = 0; auto* camera = document.GetSrcObject<KNyxCamera>(i); ++i) {
        if (const auto found = files.find(camera->GetBackgroundMediaName()); found != files.end())
            camera->FollowBackgroundTexture(found->second);
    }
    for (int i = 0; auto* light = document.GetSrcObject<KNyxLight>(i); ++i) {
        if (const auto found = files.find(light->FileName.Get()); found != files.end())
            light->FileName.Set(found->second);
    }
}

void GiveGobosToLights(KNyxDocument& outermost)
{
    for (const KNyxDocument* document : ListDocuments(outermost)) {
        for (int i = 0; auto* video = document->GetSrcObject<KNyxVideo>(i); ++i) {
            const KString path = video->GetFileName();
            // An instance may have the video of its original, and a gobo of its own.
            if (path.IsEmpty() || !FindHolderInFile(video->Path))
                continue;
            for (KNyxLight* light : FindLights(*video)) {
                const KString gobo = ExtractFileName(light->FileName.Get(), true);
                auto* holder = KNyxCast<KNyxLight>(FindHolderInFile(light->FileName));
                if (gobo.IsEmpty() || !holder)
                    continue;
                // Some programs leave a light the video of its former gobo, and some name the video in place
                // of the file.
                if (gobo == video->GetName() || gobo == ExtractFileName(path, true) ||
                    gobo == ExtractFileName(video->GetOriginalFilename(), true))
                    holder->FileName.Set(path);
            }
        }
    }
}

void GivePicturesToMissing(KNyxDocument& outermost)
{
    for (const KNyxDocument* document : ListDocuments(outermost)) {
        for (int i = 0; const auto* texture = document->GetSrcObject<KNyxTexture>(i); ++i) {
            auto* original = KNyxCast<KNyxTexture>(texture->GetReferenceTo());
            const auto* video = texture->GetSrcObject<KNyxVideo>();
            if (original && video && FindMissingOriginal(*original) && !texture->HasOwnPicture())
                original->SetFileName(video->GetFileName());
        }
    }
}

void TakeOverProducerCameras(KNyxScene& scene)
{
    KNyxGlobalCameraSettings& settings = scene.GetGlobalCameraSettings();
    std::vector<KNyxNode*> found;
    for (int i = 0; KNyxNode* node = scene.GetNode(i); ++i) {
        if (node != scene.GetRootNode() &&
            (node->GetCameraSwitcher() || settings.IsProducerName(node->GetNameOnly())))
            found.push_back(node);
    }
    std::ranges::stable_sort(found, {},
                             [](const KNyxNode* node) { return KString::ViewOf(node->GetName()); });
    // Some nodes may end with the switcher that a later one replaces.
    for (KNyxNode* node : std::vector<KNyxWeakPointer<KNyxNode>>(found.begin(), found.end())) {
        KNyxCameraSwitcher* switcher = node ? node->GetCameraSwitcher() : nullptr;
        const KNyxCameraSwitcher* former = settings.GetCameraSwitcher();
        if (node && !switcher) {
            TakeOverProducerCamera(settings, *node);
        } else if (switcher && (!former || former->GetNode() != node)) {
            KNyxNode* formerNode = former ? former->GetNode() : nullptr;
            while (formerNode && formerNode->GetParent() && formerNode->GetChildCount() > 0)
                formerNode->GetParent()->AddChild(formerNode->GetChild(0));
            settings.SetCameraSwitcher(switcher); // destroys the former one with its node
        }
    }
}

void CreateProducerCameras(KNyxGlobalCameraSettings& settings)
{
    const KString defaultCamera = settings.GetDefaultCamera();
    const auto viewingMode = settings.GetDefaultViewingMode();
    settings.CreateProducerCameras();
    settings.SetDefaultCamera(defaultCamera);
    settings.SetDefaultViewingMode(viewingMode);
}

void CompleteGeometries(KNyxDocument& outermost)
{
    for (const KNyxDocument* document : ListDocuments(outermost)) {
        for (int i = 0; auto* geometry = document->GetSrcObject<KNyxGeometry>(i); ++i)
            BuildTextureLayersDirectArray(*geometry);
    }
}

void CompleteScene(KNyxScene& scene)
{
    scene.FixInheritType(scene.GetRootNode());
    RenumberCameras(scene);
}

void CompleteOlderScene(KNyxScene& scene)
{
    ReindexMaterials(scene);
    CompleteScene(scene);
    SeparateAnimatedProperties(scene);
    ConnectCameraBackgroundTextures(scene);
}

void MoveTexturesToMaterials(KNyxScene& scene)
{
    // Copies take the places of materials that get textures. Nobody else would end the replaced ones.
    std::vector<KNyxWeakPointer<KNyxObject>> materials;
    for (int i = 0; auto* material = scene.GetSrcObject<KNyxSurfaceMaterial>(i); ++i)
        materials.emplace_back(material);
    KNyxMaterialConverter(*scene.GetNyxSdkManager()).ConnectTexturesToMaterials(scene);
    for (KNyxObject* material : materials) {
        if (material && !material->GetDocument())
            material->Destroy();
    }
}

void StripDocumentNames(KNyxDocument& outermost)
{
    const std::vector<KNyxDocument*> documents = ListDocuments(outermost);
    // The inner ones first: their own names may lose a part, too.
    for (size_t i = documents.size(); i-- > 0;) {
        if (documents[i]->IsARootDocument())
            continue;
        const KString prefix = documents[i]->GetNameOnly() + "::";
        for (int j = 0; KNyxObject* member = documents[i]->GetSrcObject(j); ++j) {
            const KString name = member->GetNameOnly();
            if (name.View().starts_with(prefix.View()))
                member->SetInitialName(name.Mid(prefix.GetLen()));
        }
    }
}

} // namespace nyxsdk_cm_infra
