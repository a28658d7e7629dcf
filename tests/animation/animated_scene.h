#pragma once

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

/// A scene whose current take can be set by itself.
class AnimatedScene : public KNyxScene
{
    NYX_OBJECT_CLASS(AnimatedScene, KNyxScene)

public:
    static AnimatedScene* Make(KNyxSdkManager* manager)
    {
        manager->RegisterNyxClass<AnimatedScene>("AnimatedScene", KNyxScene::ClassId);
        return Create(manager, "scene");
    }
    void SetCurrentTakeName(const char* name) { mCurrentTakeName = name; }
};

} // namespace nyxsdk_cm_infra
