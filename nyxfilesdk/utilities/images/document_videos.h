#pragma once

#include <span>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// KNyxDocument::ConnectVideos, also for the documents inside: a file holds the pictures of all.
void ConnectAllVideos(KNyxDocument& document);

/// For the videos among the objects, whose names textures and lights take over.
void GiveVideosFullPaths(std::span<KNyxObject* const> objects);

} // namespace nyxsdk_cm_infra
