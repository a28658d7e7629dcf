/*
 * Holds read locks on the index arrays of materials and textures in geometries that hang on no
 * node, for as long as the object lives. The constructor passes the layer elements to Keep, which
 * notes the arrays it could lock, and the destructor unlocks just those.
 */
#include "nyxfilesdk/nyxioplugins/native/writing/prepared_document.h"

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

KUnusedGeometries::KUnusedGeometries(const KNyxScene& scene)
{
    for (int i = 0; auto* geometry = scene.GetSrcObject<KNyxGeometry>(i); ++i) {
        // A geometry with a node gets a null layer at once, so its loop ends before the first
        // step.
        for (int j = 0; KNyxLayer* layer = geometry->GetNode() ? nullptr : geometry->GetLayer(j); ++j) {
            Keep(layer->GetMaterials());
            for (int type = KNyxLayerElement::eFirstTextureChannel;
                 type < KNyxLayerElement::eElementTypeCount; ++type)
                Keep(layer->GetTextures(KNyxLayerElement::ELayerElementType(type)));
        }
    }
}

KUnusedGeometries::~KUnusedGeometries()
{
    for (const KNyxLayerElementArray* indices : mLocked)
        indices->ReadUnlock();
}

void KUnusedGeometries::Keep(KNyxLayerElement* element)
{
    if (element && element->GetIndexArray().ReadLock() > 0)
        mLocked.push_back(&element->GetIndexArray());
}

} // namespace nyxsdk_cm_infra
