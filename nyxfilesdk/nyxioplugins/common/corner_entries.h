#pragma once

#include "nyxfilesdk/geometry/layers/mapped_part.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"

namespace nyxsdk_cm_infra
{

/// Tells which entry of a layer element holds for a corner of a mesh, whatever the element's modes are. The
/// element's indices can't be changed while this lives.
class KCornerEntries
{
public:
    /// The entries are those of the element's direct array.
    KCornerEntries(const KNyxMesh& mesh, const KNyxLayerElement& element)
        : KCornerEntries(mesh, element, element.GetDirectArray().GetCount())
    {}
    /// For entries that stand elsewhere, such as the materials of a node.
    KCornerEntries(const KNyxMesh& mesh, const KNyxLayerElement& element, int entryCount)
        : mPoints(mesh.GetPolygonVertices()), mMapping(element.GetMappingMode()),
          mUsesIndices(element.UsesIndexArray()), mIndices(element.GetIndexArray()),
          mEntryCount(unsigned(std::max(entryCount, 0)))
    {
        // In an element without a mapping mode, a single entry holds for all.
        if (mMapping == KNyxLayerElement::eNoMapping && mEntryCount == 1) {
            mMapping = KNyxLayerElement::eAllSame;
            mUsesIndices = false;
        }
    }

    /// The polygon vertex counts over the whole mesh, and must exist. -1 when the corner has no entry.
    int Find(int polygon, int polygonVertex) const
    {
        return FindForPart(GetMappedPart(mMapping, polygon, polygonVertex, mPoints[polygonVertex]));
    }
    /// For a control point, polygon vertex or polygon, by the mapping mode of the element.
    int FindForPart(int part) const
    {
        const int entry = !mUsesIndices ? part : size_t(part) < mIndices.size() ? mIndices[size_t(part)] : -1;
        return unsigned(entry) < mEntryCount ? entry : -1;
    }

private:
    const int* mPoints;
    KNyxLayerElement::EMappingMode mMapping;
    bool mUsesIndices;
    KNyxLockedArray<const int> mIndices;
    unsigned mEntryCount;
};

} // namespace nyxsdk_cm_infra
