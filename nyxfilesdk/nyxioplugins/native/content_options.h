#pragma once

namespace nyxsdk_cm_infra
{

/// Which parts of a scene go into a native file, or are taken from one. Writers and readers ask the settings
/// once, when listeners have set them for this file.
struct KContentOptions
{
    /// From this group of the settings. What they lack is on.
    explicit KContentOptions(const char* group);
    /// Leaves out what nodes carry, and the settings of the scene.
    void KeepMotionAndRigs();

    bool model, material, texture, gobo, shape, link, pivot;
    bool animation, character, constraint;
    bool globalSettings;
};

} // namespace nyxsdk_cm_infra
