#pragma once

#include <span>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxLight;
class KNyxObject;
class KNyxTexture;
class KNyxVideo;

/// KNyxDocument::ConnectVideos, also for the documents inside: a file holds the pictures of all.
void ConnectAllVideos(KNyxDocument& document);

/// KNyxDocument::ConnectVideos for one texture. An instance that shows the picture of its original has an
/// instance of the video there.
void ConnectTextureVideo(KNyxTexture& texture);

/// The one that shows the video as its gobo: the video is connected to it or, as in files, to its node.
KNyxLight* FindLight(const KNyxVideo& video);

/// For the videos among the objects, whose names textures and lights take over.
void GiveVideosFullPaths(std::span<KNyxObject* const> objects);

} // namespace nyxsdk_cm_infra
