#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <deque>

namespace nyxsdk_cm_infra
{

class KNyxGeometry;
class KNyxMesh;

/// Meshes that stand for surfaces while a file is written. They end with this, with their skins and shapes.
class KScratchGeometries
{
public:
    /// A mesh itself, or one made from a patch or NURBS. Null for others, and when it can't be sampled.
    const KNyxMesh* GetMesh(KNyxGeometry& geometry);

private:
    template <class T>
    T* Keep(T* geometry);

    std::deque<KNyxObjectOwner<KNyxObject>> mObjects;
};

} // namespace nyxsdk_cm_infra
