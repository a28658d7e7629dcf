#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyx;
class KNyxDocument;
class KNyxGlobalCameraSettings;
class KNyxScene;

// What a reader puts right before and after it connects the objects, in the order of the calls.

/// In version 6, ahead of the connections: tidies the file names of textures, and gives them to the lights
/// and cameras that name the same medium.
void ResolveMediaFileNames(KNyxDocument& document, KNyx& file);
/// Removes the name of an inner document, with which files begin the names of its objects.
void StripDocumentNames(KNyxDocument& outermost);
/// Files hold the producer cameras and the switcher as nodes. The settings of the scene take over the values
/// of the cameras, whose nodes go, and the switcher itself.
void TakeOverProducerCameras(KNyxScene& scene);
/// Lets layers know their textures, also in documents that are no scenes: their nodes may join one later.
void CompleteGeometries(KNyxDocument& outermost);
/// Puts right how older nodes inherit scaling, and the numbers of switched cameras.
void CompleteScene(KNyxScene& scene);
/// The same, and what older files have in other places: materials, animation, backgrounds of cameras.
void CompleteOlderScene(KNyxScene& scene);
/// Before version 7, when all objects have their names: connects textures in layers to copies of materials.
void MoveTexturesToMaterials(KNyxScene& scene);
/// Lets lights name the gobos of their videos, which may have been unpacked or moved with the project.
void GiveGobosToLights(KNyxDocument& outermost);
/// Gives the picture of a texture's video to the texture that stands for its missing original.
void GivePicturesToMissing(KNyxDocument& outermost);

// Steps of the functions above that records need as well

/// The map has the path of each medium by its name.
void GiveMediaToCamerasAndLights(KNyxDocument& document, const std::unordered_map<KString, KString>& files);
/// With the switcher, for a scene that has lost its own when it was cleared.
void CreateProducerCameras(KNyxGlobalCameraSettings& settings);
/// The names in the switcher's list: those of the cameras or, where these have none, of their nodes.
std::vector<KString> ListCameraNames(const KNyxScene& scene);

} // namespace nyxsdk_cm_infra
