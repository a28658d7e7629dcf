#pragma once

#include "nyxfilesdk/scene/attributes/node_attribute.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Makes a node the switch between the scene's cameras.
class NYXSDK_API KNyxCameraSwitcher : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxCameraSwitcher, KNyxNodeAttribute)

public:
    KIntegerProperty CameraIndex; // of the active camera

    int GetDefaultCameraIndex() const { return CameraIndex.Get(); }
    void SetDefaultCameraIndex(int index) { CameraIndex.Set(index); }

    // The camera for which each index stands in older files.
    void AddCameraName(const char* name)
    {
        mCameraNames.emplace_back(name);
        mCountsSceneCameras = false;
    }
    /// Null when the index is out of range.
    const char* GetCameraName(unsigned int index) const;
    unsigned int GetCameraNameCount() const { return unsigned(mCameraNames.size()); }
    void ClearCameraNames()
    {
        mCameraNames.clear();
        mCountsSceneCameras = false;
    }
    /// For readers, once the list names all cameras of the scene. Files then get the names that the cameras
    /// have when they are written.
    void SetCountsSceneCameras() { mCountsSceneCameras = true; }
    bool CountsSceneCameras() const { return mCountsSceneCameras; }

    /// Adds the camera names of the other switcher and copies nothing else.
    KNyxCameraSwitcher& operator=(const KNyxCameraSwitcher& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eCameraSwitcher; }
    KString GetTypeName() const override { return "CameraSwitcher"; }

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    std::vector<KString> mCameraNames;
    bool mCountsSceneCameras = false;
};

} // namespace nyxsdk_cm_infra
