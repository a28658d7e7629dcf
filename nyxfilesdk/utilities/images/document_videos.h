#pragma once

namespace nyxsdk_cm_infra
{

class KNyxDocument;

/// KNyxDocument::ConnectVideos, also for the documents inside: a file holds the pictures of all.
void ConnectAllVideos(KNyxDocument& document);

} // namespace nyxsdk_cm_infra
