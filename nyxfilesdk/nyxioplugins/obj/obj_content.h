#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/nyxioplugins/common/growing_array.h"

#include <map>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{

/// An index for each corner, or -1. It takes no room for the corners behind the last one that has any.
class KCornerIndices
{
public:
    int operator[](int corner) const { return corner < mIndices.GetCount() ? mIndices[corner] : -1; }
    void Set(int corner, int index)
    {
        while (mIndices.GetCount() < corner)
            mIndices.Add(-1);
        if (corner == mIndices.GetCount())
            mIndices.Add(index);
        else
            mIndices[corner] = index;
    }
    void Cut(int count) { mIndices.Cut(count); }
    void Clear() { mIndices.Take(); }

private:
    KGrowingArray<int> mIndices;
};

/// Faces that follow each other in the file, and share their group, smoothing group and material.
struct KObjRun
{
    int smoothingGroup;
    int material;   // of KObjMaterials, or -1
    int begin, end; // corners
    int faceCount;
};

/// The faces of one group.
struct KObjMesh
{
    /// By their smoothing groups, the negative ones last.
    void SortRuns();
    /// Calls the function with the number of each corner.
    template <class Function>
    void ForEachCorner(Function function) const
    {
        for (const KObjRun& run : runs) {
            for (int corner = run.begin; corner < run.end; ++corner)
                function(corner);
        }
    }

    std::vector<KObjRun> runs;
};

/// The polygons of an OBJ file as it holds them. All indices count from 0 and lie in their lists.
struct KObjContent
{
    int GetPoint(int corner) const { return corners[corner] < 0 ? ~corners[corner] : corners[corner]; }

    /// Gives normals to the corners that lack one: their face's in smoothing group 0, else the mean at their
    /// point within the group. False for a mesh without faces.
    bool FillNormals(const KObjMesh& mesh);
    /// Of the face that begins at this corner; zero with fewer than three corners.
    KNyxVector4 ComputeDefaultNormal(int firstCorner) const;

    KGrowingArray<KNyxVector4> points, normals;
    KGrowingArray<KNyxVector2> uvs;
    KGrowingArray<int> corners; // their points; the one that ends a face as its complement
    KCornerIndices cornerUVs, cornerNormals;
    std::map<std::string, KObjMesh, KNoCaseOrder> groups;
};

} // namespace nyxsdk_cm_infra
