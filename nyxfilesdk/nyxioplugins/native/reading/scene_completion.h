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

// What a reader puts right around the connections of the objects, in the order of the calls.

/// In version 6, ahead of the connections: tidies the file names of textures, and gives them to the lights
/// and cameras that name the same medium.
void ResolveMediaFileNames(KNyxDocument& document, KNyx& file);
/// Documents in others store their objects with their own names in front.
void StripDocumentNames(KNyxDocument& outermost);
/// Files hold the producer cameras and the switcher as nodes. The settings of the scene take over the values
/// of the cameras, whose nodes go, and the switcher itself.
void TakeOverProducerCameras(KNyxScene& scene);
/// Layers know their textures, also in documents that are no scenes: their nodes may go into one.
void CompleteGeometries(KNyxDocument& outermost);
/// The scaling of older nodes, the numbers of switched cameras.
void CompleteScene(KNyxScene& scene);
/// The same with what version 6 has in other places: materials and backgrounds of cameras.
void CompleteOlderScene(KNyxScene& scene);
/// Before version 7, when all objects have their names: materials with textures in layers are copied.
void MoveTexturesToMaterials(KNyxScene& scene);
/// A light's video knows where its gobo is: embedded, moved with its project, or where it was.
void GiveGobosToLights(KNyxDocument& outermost);
/// What stands for a missing texture shows the picture that came with the file for its video.
void GivePicturesToMissing(KNyxDocument& outermost);

// Steps of these that records need as well

/// The files go by the names of their media.
void GiveMediaToCamerasAndLights(KNyxDocument& document, const std::unordered_map<KString, KString>& files);
/// With the switcher. Clearing the scene has removed its own.
void CreateProducerCameras(KNyxGlobalCameraSettings& settings);
/// What the switcher's list calls them: by their own names, or by those of their nodes.
std::vector<KString> ListCameraNames(const KNyxScene& scene);

} // namespace nyxsdk_cm_infra
