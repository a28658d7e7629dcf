/*
 * Brings a document that has been read into its final state. For a scene, Complete first lets the
 * scene settle its texture layers and inherit types, then hands the producer cameras in mNodes to
 * the settings, renumbers the keys of the camera switcher and rebuilds trimmed surfaces. The
 * producer cameras must precede the renumbering, which works on the switcher that the settings
 * hold by then. Removing document names from object names comes last.
 */
#include "nyxfilesdk/animation/anim_curve.h"
#include "nyxfilesdk/animation/anim_curve_node.h"
#include "nyxfilesdk/animation/curve_node.h"
#include "nyxfilesdk/animation/take_node.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/trim_nurbs_surface.h"
#include "nyxfilesdk/nyxioplugins/native/document_reader.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/camera.h"
#include "nyxfilesdk/scene/camera_switcher.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

/// Gives each value that is the number of a name, from 1 on, its new number. -1 leaves it.
class KCameraNumbers
{
public:
    explicit KCameraNumbers(std::vector<int> newNumbers) : mNewNumbers(std::move(newNumbers)) {}

    template <class Curve>
    void ReplaceIn(Curve& curve) const
    {
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            curve.KeySetValue(i, GetNew(curve.KeyGetValue(i)));
    }

    float GetNew(float value) const
    {
        // The range is checked before the cast, as converting a negative or huge float to size_t
        // is undefined. With three names, 3.5 counts as number 3, while 0.5 and 4 stay as they
        // are.
        const bool isNumber = value >= 1 && double(value) < double(mNewNumbers.size()) + 1;
        const int newNumber = isNumber ? mNewNumbers[size_t(value) - 1] : -1;
        return newNumber == -1 ? value : float(newNumber);
    }

private:
    std::vector<int> mNewNumbers;
};

/// The curves of a switcher count cameras by its list of names. From now on both follow the scene.
void RenumberCameras(KNyxScene& scene)
{
    KNyxCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    KNyxNode* node = switcher ? switcher->GetNode() : nullptr;
    if (!node || switcher->GetCameraNameCount() == 0)
        return;
    KArrayTemplate<KNyxNode*> cameras;
    scene.FillNodeArrayRecursive(cameras, KNyxCamera::ClassId, scene.GetRootNode());
    std::vector<KString> names;
    for (const KNyxNode* camera : cameras) {
        const KNyxNodeAttribute* attribute = camera->GetNodeAttribute();
        // A camera without an attribute still takes a place, so that positions here match those in
        // the scene.
        names.push_back(attribute ? attribute->GetName() : "");
    }
    std::vector<int> newNumbers;
    for (unsigned i = 0; i < switcher->GetCameraNameCount(); ++i) {
        // If the old list is A, B and the scene has B, A, the new numbers are 2, 1, and a key of 1
        // becomes 2. Among cameras of the same name the first one wins; a name that no camera has
        // gives -1.
        auto found = std::ranges::find(names, KString(switcher->GetCameraName(i)));
        newNumbers.push_back(found != names.end() ? int(found - names.begin()) + 1 : -1);
    }
    const KCameraNumbers numbers(std::move(newNumbers));
    for (int i = 0; i < switcher->GetTakeNodeCount(); ++i) {
        KFCurveNode* channel = switcher->GetTakeNode(i)->FindChannel(switcher->CameraIndex.GetName());
        if (KFCurve* curve = channel ? channel->FCurveGet() : nullptr) {
            // The curve has a value of its own besides its keys, which needs the new number too.
            curve->SetValue(numbers.GetNew(curve->GetValue()));
            numbers.ReplaceIn(*curve);
        }
    }
    // Curves connected to the property are reached through their curve nodes, not through the
    // takes above.
    for (int i = 0; auto* curveNode = switcher->CameraIndex.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        for (KNyxProperty channel = curveNode->GetFirstProperty(); channel.IsValid();
             channel = curveNode->GetNextProperty(channel)) {
            for (int j = 0; auto* curve = channel.GetSrcObject<KNyxAnimCurveKFCurve>(j); ++j)
                numbers.ReplaceIn(*curve);
        }
    }
    // The old names had to last until the mapping was made. From here on, entry i names camera i
    // of the scene, as the new numbers expect.
    switcher->ClearCameraNames();
    for (const KString& name : names)
        switcher->AddCameraName(name);
}

/// Documents in others store their objects with their own names in front.
void StripDocumentNames(KNyxDocument& outermost)
{
    // The list grows while it is walked, hence the index instead of an iterator. Each document
    // lands behind the one that led to it.
    std::vector<KNyxDocument*> documents = {&outermost};
    for (size_t i = 0; i < documents.size(); ++i) {
        for (int j = 0; auto* inner = documents[i]->GetSrcObject<KNyxDocument>(j); ++j)
            documents.push_back(inner);
    }
    // Inner documents go first, while their names still carry the outer one. If "A::B" holds
    // "A::B::x", the member becomes "x", and only then does "A::B" become "B". The other way
    // round, the prefix "B::" would no longer match.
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

} // namespace

/// Files hold the producer cameras as nodes of no document. The settings of the scene have their own, which
/// take over the values.
void KDocumentReader::TakeOverProducerCameras()
{
    KNyxGlobalCameraSettings& settings = mIn.GetScene()->GetGlobalCameraSettings();
    std::erase_if(mNodes, [&](const KNyxNode* node) {
        return !node->GetCameraSwitcher() && !settings.IsProducerName(node->GetNameOnly());
    });
    // The projection returns a KString because bare character pointers would be compared by
    // address. Nodes of equal name keep their order.
    std::ranges::stable_sort(mNodes, {}, [](const KNyxNode* node) { return KString(node->GetName()); });
    // Some may go with the switcher that another one replaces.
    const std::vector<KNyxWeakPointer<KNyxNode>> nodes(mNodes.begin(), mNodes.end());
    mNodes.clear();
    for (KNyxNode* node : nodes) {
        if (!node)
            continue;
        if (KNyxCameraSwitcher* switcher = node->GetCameraSwitcher()) {
            const KNyxCameraSwitcher* former = settings.GetCameraSwitcher();
            if (!former || former->GetNode() != node)
                settings.SetCameraSwitcher(switcher); // destroys the former one with its node
            continue;
        }
        KNyxCamera* camera = node->GetCamera();
        if (camera && !settings.GetCameraProducerPerspective()) {
            // Set aside and put back, so that creating the cameras can't change what the settings
            // already say.
            const KString defaultCamera = settings.GetDefaultCamera();
            const auto viewingMode = settings.GetDefaultViewingMode();
            settings.CreateProducerCameras();
            settings.SetDefaultCamera(defaultCamera);
            settings.SetDefaultViewingMode(viewingMode);
        }
        settings.CopyProducerCamera(node->GetNameOnly(), camera);
        // Only a node that nothing else needs is destroyed. One with a parent, a child or an
        // attribute besides its camera stays.
        const bool isLeftOver = !node->GetParent() && node->GetChildCount() == 0 &&
                                node->GetNodeAttributeCount() == (camera ? 1 : 0);
        if (!isLeftOver)
            continue;
        if (camera)
            camera->Destroy();
        node->Destroy();
    }
}

void KDocumentReader::Complete()
{
    if (KNyxScene* scene = mIn.GetScene()) {
        scene->BuildTextureLayersDirectArray();
        scene->FixInheritType(scene->GetRootNode());
        TakeOverProducerCameras();
        RenumberCameras(*scene);
        for (int i = 0; auto* surface = scene->GetSrcObject<KNyxTrimNurbsSurface>(i); ++i)
            surface->RebuildRegions();
    }
    // Applies to documents that are no scenes as well.
    StripDocumentNames(mDocument);
}

} // namespace nyxsdk_cm_infra
