#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/math/vector.h"

#include <map>
#include <span>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{

/// An array that a mesh can take over. It grows without a copy and without touching its spare room, which so
/// costs no memory. Throws std::bad_alloc.
template <class T>
class KGrowingArray
{
public:
    int GetCount() const { return mCount; }
    T& operator[](int index) const { return mArray[index]; }
    std::span<T> View() const { return {mArray.GetArray(), size_t(mCount)}; }

    void Add(const T& value)
    {
        if (mCount == mCapacity)
            Reserve(std::clamp<int64_t>(2 * int64_t(mCount), 64, INT_MAX - 4));
        new (&mArray[mCount++]) T(value);
    }
    void Reserve(int64_t capacity)
    {
        if (capacity <= mCount || !mArray.Prepare(int(capacity)))
            throw std::bad_alloc();
        mCapacity = int(capacity);
    }
    /// Drops those from this count on.
    void Cut(int count) { mCount = std::min(mCount, count); }
    /// Leaves this one empty.
    KArrayTemplate<T> Take()
    {
        mArray.SetCount(mCount);
        mArray.Resize(mCount);
        mCount = mCapacity = 0;
        return std::move(mArray);
    }

private:
    KArrayTemplate<T> mArray;
    int mCount = 0, mCapacity = 0;
};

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
    /// point within the group. False for a mesh without faces. An import leaves such meshes without normals.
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
