#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

class KNyxCamera;
class KNyxCameraSwitcher;
class KNyxScene;

/// The cameras through which a scene is looked at. Beside those in the scene there are seven producer
/// cameras: the views that programs open with. They belong to the settings and not to the scene.
class NYXSDK_API KNyxGlobalCameraSettings
{
public:
    enum EError { eNoError = -1, eNullParameter, eUnknownCameraName };
    enum EViewingMode : int {}; // only kept for files

    /// Makes them with their defaults, and a camera switcher in the scene.
    void CreateProducerCameras();
    /// Destroys the switcher as well.
    void DestroyProducerCameras();
    void RestoreDefaultSettings();

    int GetProducerCamerasCount() const { return eProducerCameraCount; }
    bool IsProducerCamera(const KNyxCamera* camera) const { return FindProducerCamera(camera) >= 0; }
    // Null before they are made and after they are destroyed.
    KNyxCamera* GetCameraProducerPerspective() const { return GetProducerCamera(ePerspective); }
    KNyxCamera* GetCameraProducerTop() const { return GetProducerCamera(eTop); }
    KNyxCamera* GetCameraProducerBottom() const { return GetProducerCamera(eBottom); }
    KNyxCamera* GetCameraProducerFront() const { return GetProducerCamera(eFront); }
    KNyxCamera* GetCameraProducerBack() const { return GetProducerCamera(eBack); }
    KNyxCamera* GetCameraProducerRight() const { return GetProducerCamera(eRight); }
    KNyxCamera* GetCameraProducerLeft() const { return GetProducerCamera(eLeft); }
    /// Whether the producer camera is no longer as RestoreDefaultSettings leaves it.
    bool IsChanged(const KNyxCamera& producerCamera) const;
    /// Whether a producer camera's node has that name, such as "Producer Top".
    static bool IsProducerName(const KString& name);
    /// Copies a camera's settings to the producer camera whose node has the name: "Producer Top".
    bool CopyProducerCamera(const KString& name, const KNyxCamera* camera);

    /// The name of a producer camera's node, "Camera Switcher" or the name of a node in the scene. Another
    /// name is refused.
    bool SetDefaultCamera(const char* name);
    const char* GetDefaultCamera() const { return mDefaultCamera; }
    void SetDefaultViewingMode(EViewingMode mode) { mDefaultViewingMode = mode; }
    EViewingMode GetDefaultViewingMode() const { return mDefaultViewingMode; }

    KNyxCameraSwitcher* GetCameraSwitcher() const;
    /// Destroys a former switcher with its node.
    void SetCameraSwitcher(KNyxCameraSwitcher* switcher);

    /// Copies the defaults, and each producer camera that both have.
    KNyxGlobalCameraSettings& operator=(const KNyxGlobalCameraSettings& other);

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    friend class KNyxScene;

    enum EProducerCamera {
        ePerspective,
        eTop,
        eBottom,
        eFront,
        eBack,
        eRight,
        eLeft,
        eProducerCameraCount,
    };

    explicit KNyxGlobalCameraSettings(KNyxScene& scene);
    KNyxCamera* GetProducerCamera(EProducerCamera which) const;
    int FindProducerCamera(const KNyxCamera* camera) const;

    KNyxScene& mScene;
    KString mDefaultCamera;
    EViewingMode mDefaultViewingMode{};
    KNyxWeakPointer<KNyxCamera> mProducerCameras[eProducerCameraCount];
    KNyxWeakPointer<KNyxCameraSwitcher> mCameraSwitcher;
    KError mError;
};

} // namespace nyxsdk_cm_infra
