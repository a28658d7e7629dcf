#pragma once

#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxLight;
class KNyxObject;
class KNyxTexture;
class KNyxVideo;

/// KNyxDocument::ConnectVideos, also for the documents inside: a file holds the pictures of all.
void ConnectAllVideos(KNyxDocument& document);

/// KNyxDocument::ConnectVideos for one texture. An instance that shows the picture of another document gets
/// an instance of the video there, by which its file may hold the picture.
void ConnectTextureVideo(KNyxTexture& texture);

/// Those that show the video as their gobo: it is connected to them or, as in files, to their nodes.
std::vector<KNyxLight*> FindLights(const KNyxVideo& video);

/// For the videos among the objects, whose names textures and lights take over.
void GiveVideosFullPaths(std::span<KNyxObject* const> objects);

} // namespace nyxsdk_cm_infra
