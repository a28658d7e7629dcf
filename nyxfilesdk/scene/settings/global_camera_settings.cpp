/*
 * Manages seven built-in viewing cameras with hidden nodes, a camera switcher and the name of the
 * default camera. The rows of kProducers line up with mProducerCameras, so one index finds the
 * node name, the defaults and the live camera. CreateProducerCameras has to run before anything
 * can be copied into a producer camera; until then the slots are empty and get skipped. The
 * cameras are made with the manager and the switcher with the scene, but both are destroyed
 * through their nodes.
 */
#include "nyxfilesdk/scene/settings/global_camera_settings.h"

#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kErrors[] = {"Null parameter.", "Unknown camera name."};

constexpr const char* kSwitcherNode = "Camera Switcher";
constexpr double kFieldOfView = 40;

// The position serves twice: as the camera's Position property and, except for the perspective
// view, as the translation of its node.
struct KProducerRow
{
    const char* node;
    KNyxCamera::ECameraProjectionType projection;
    double nearPlane, farPlane;
    nyxVectorTemplate3<double> position, upVector;
};

// clang-format off
/// By EProducerCamera.
constexpr KProducerRow kProducers[] = {
    // node                  projection               planes      position            up
    {"Producer Perspective", KNyxCamera::ePerspective, 10, 4000,  {0, 71.3, 287.5},   {0, 1, 0}},
    {"Producer Top",         KNyxCamera::eOrthogonal,  1,  30000, {0, 4000, 0},       {0, 0, -1}},
    {"Producer Bottom",      KNyxCamera::eOrthogonal,  1,  30000, {0, -4000, 0},      {0, 0, -1}},
    {"Producer Front",       KNyxCamera::eOrthogonal,  1,  30000, {0, 0, 4000},       {0, 1, 0}},
    {"Producer Back",        KNyxCamera::eOrthogonal,  1,  30000, {0, 0, -4000},      {0, 1, 0}},
    {"Producer Right",       KNyxCamera::eOrthogonal,  1,  30000, {4000, 0, 0},       {0, 1, 0}},
    {"Producer Left",        KNyxCamera::eOrthogonal,  1,  30000, {-4000, 0, 0},      {0, 1, 0}},
};
// clang-format on

/// The index of the producer camera whose node has the name; -1 for none.
int FindProducer(std::string_view name)
{
    for (size_t i = 0; i < std::size(kProducers); ++i) {
        if (name == kProducers[i].node)
            return int(i);
    }
    return -1;
}

void DestroyNode(const KNyxNodeAttribute* attribute)
{
    KNyxNode* node = attribute ? attribute->GetNode() : nullptr;
    if (node)
        node->Destroy();
}

/// Gives the attribute a hidden node.
void MakeNode(KNyxNode* node, KNyxNodeAttribute* attribute)
{
    node->SetNodeAttribute(attribute);
    node->SetVisibility(false);
}

void RestoreDefaults(KNyxCamera& camera, const KProducerRow& row)
{
    // Reset has to come first: after the other calls it would wipe out what they set.
    camera.Reset();
    camera.FieldOfView.Set(kFieldOfView);
    camera.FocalLength.Set(camera.ComputeFocalLength(kFieldOfView));
    camera.CameraProjectionType.Set(row.projection);
    camera.SetNearPlane(row.nearPlane);
    camera.SetFarPlane(row.farPlane);
    camera.Position.Set(row.position);
    camera.UpVector.Set(row.upVector);
}

} // namespace

KNyxGlobalCameraSettings::KNyxGlobalCameraSettings(KNyxScene& scene)
    : mScene(scene), mError(kErrors, int(std::size(kErrors)))
{}

KNyxGlobalCameraSettings& KNyxGlobalCameraSettings::operator=(const KNyxGlobalCameraSettings& other)
{
    mDefaultCamera = other.mDefaultCamera;
    mDefaultViewingMode = other.mDefaultViewingMode;
    // Copies into cameras that exist on both sides and creates none, so an empty slot stays empty.
    // The scene, the switcher and the last error are left as they are.
    for (int i = 0; i < eProducerCameraCount; ++i) {
        if (mProducerCameras[i] && other.mProducerCameras[i] && this != &other)
            *mProducerCameras[i] = *other.mProducerCameras[i];
    }
    return *this;
}

void KNyxGlobalCameraSettings::CreateProducerCameras()
{
    KNyxSdkManager* manager = mScene.GetNyxSdkManager();
    for (int i = 0; i < eProducerCameraCount; ++i) {
        // An existing camera keeps its object and node, so a repeated call makes only what is
        // missing; RestoreDefaultSettings at the end still puts the settings of all of them back.
        if (mProducerCameras[i])
            continue;
        mProducerCameras[i] = KNyxCamera::Create(manager, "");
        MakeNode(KNyxNode::Create(manager, kProducers[i].node), mProducerCameras[i]);
    }
    if (!mCameraSwitcher) {
        mCameraSwitcher = KNyxCameraSwitcher::Create(&mScene, "");
        mCameraSwitcher->SetDefaultCameraIndex(0);
        KNyxNode* node = KNyxNode::Create(&mScene, kSwitcherNode);
        MakeNode(node, mCameraSwitcher);
        node->SetShadingMode(KNyxNode::eShadingW);
    }
    RestoreDefaultSettings();
}

void KNyxGlobalCameraSettings::DestroyProducerCameras()
{
    for (KNyxWeakPointer<KNyxCamera>& camera : mProducerCameras) {
        DestroyNode(camera);
        // Emptying the slot lets a later CreateProducerCameras make a new camera here.
        camera = nullptr;
    }
    SetCameraSwitcher(nullptr);
}

void KNyxGlobalCameraSettings::RestoreDefaultSettings()
{
    mDefaultCamera = kProducers[ePerspective].node;
    mDefaultViewingMode = {};
    for (int i = 0; i < eProducerCameraCount; ++i) {
        KNyxCamera* camera = mProducerCameras[i];
        if (!camera)
            continue;
        RestoreDefaults(*camera, kProducers[i]);
        // Only the six orthogonal views have their nodes moved, that of Producer Top to (0, 4000,
        // 0). The node of the perspective view keeps its translation.
        if (KNyxNode* node = i != ePerspective ? camera->GetNode() : nullptr)
            node->LclTranslation.Set(kProducers[i].position);
    }
}

bool KNyxGlobalCameraSettings::IsChanged(const KNyxCamera& producerCamera) const
{
    const int index = FindProducerCamera(&producerCamera);
    if (index < 0)
        return false;
    // The comparison is with a new camera brought to the same defaults, so a change to the table
    // or to RestoreDefaults takes effect here too. Only properties of the camera count; moving its
    // node goes unnoticed.
    KNyxObjectPtr<KNyxCamera> model(KNyxCamera::Create(mScene.GetNyxSdkManager(), ""));
    RestoreDefaults(*model, kProducers[index]);
    for (KNyxProperty property = producerCamera.GetFirstProperty(); property.IsValid();
         property = producerCamera.GetNextProperty(property)) {
        const bool hasValue = property.GetPropertyHandle().GetType() != eReference;
        if (hasValue &&
            !property.CompareValue(model->FindPropertyHierarchical(property.GetHierarchicalName())))
            return true;
    }
    return false;
}

/// -1 for another camera.
int KNyxGlobalCameraSettings::FindProducerCamera(const KNyxCamera* camera) const
{
    // Without the test for null, a null camera would match the first empty slot and pass for a
    // producer camera.
    for (int i = 0; camera && i < eProducerCameraCount; ++i) {
        if (mProducerCameras[i] == camera)
            return i;
    }
    return -1;
}

KNyxCamera* KNyxGlobalCameraSettings::GetProducerCamera(EProducerCamera which) const
{
    return mProducerCameras[which];
}

bool KNyxGlobalCameraSettings::IsProducerName(const KString& name) { return FindProducer(name) >= 0; }

bool KNyxGlobalCameraSettings::CopyProducerCamera(const KString& name, const KNyxCamera* camera)
{
    const int index = FindProducer(name.View());
    if (index < 0 || !camera || !mProducerCameras[index])
        return false;
    *mProducerCameras[index] = *camera;
    return true;
}

bool KNyxGlobalCameraSettings::SetDefaultCamera(const char* name)
{
    if (!name) {
        mError.SetLastErrorID(eNullParameter);
        return false;
    }
    // The short comparisons come first because FindNodeByName goes through all nodes. Producer
    // names pass even before their cameras are made, and a refused name leaves the former default
    // in place.
    if (FindProducer(name) < 0 && std::string_view(name) != kSwitcherNode && !mScene.FindNodeByName(name)) {
        mError.SetLastErrorID(eUnknownCameraName);
        return false;
    }
    mDefaultCamera = name;
    return true;
}

KNyxCameraSwitcher* KNyxGlobalCameraSettings::GetCameraSwitcher() const { return mCameraSwitcher; }

void KNyxGlobalCameraSettings::SetCameraSwitcher(KNyxCameraSwitcher* switcher)
{
    // Setting the current switcher again must not destroy its node, or the switcher just passed in
    // would be lost with it.
    if (mCameraSwitcher != switcher)
        DestroyNode(mCameraSwitcher);
    mCameraSwitcher = switcher;
}

} // namespace nyxsdk_cm_infra
