#pragma once

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/manager/sdk_manager.h"

namespace nyxsdk_cm_infra
{

/// A scene as far as animation needs one.
class AnimatedScene : public KNyxDocument
{
    NYX_OBJECT_CLASS(AnimatedScene, KNyxDocument)

public:
    static AnimatedScene* Make(KNyxSdkManager* manager)
    {
        manager->RegisterNyxClass<AnimatedScene>("AnimatedScene", manager->FindClass("KNyxScene"));
        return Create(manager, "scene");
    }
    void SetCurrentTakeName(const char* name) { mCurrentTakeName = name; }
};

} // namespace nyxsdk_cm_infra
