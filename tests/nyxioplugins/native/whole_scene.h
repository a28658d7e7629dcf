#pragma once

#include "nyxfilesdk/scene/scene.h"

#include <span>
#include <string>

namespace nyxsdk_cm_infra
{

/// Adds all that files keep of one subject to a scene, with values that differ from the defaults. The files
/// that it refers to are made in the folder, which must exist.
struct KScenePart
{
    const char* name;
    void (*add)(KNyxScene& scene, const std::string& folder);
};

/// Each stands on its own.
std::span<const KScenePart> GetSceneParts();

/// A small scene with all parts: every kind of object and of record.
KNyxScene* MakeWholeScene(KNyxSdkManager& manager, const std::string& folder);

} // namespace nyxsdk_cm_infra
