#pragma once

#include "nyxfilesdk/nyxioplugins/obj/obj_content.h"

// Turns the content of an OBJ file into geometries of nodes.

namespace nyxsdk_cm_infra
{

class KNyxMesh;
class KNyxNode;
class KObjMaterials;

/// Makes the meshes of a file's groups. A file of one group gives its arrays away.
class KObjMeshBuilder
{
public:
    KObjMeshBuilder(KObjContent& content, KObjMaterials& materials);

    /// Gives the node its mesh and materials. False when the mesh can't be made.
    bool Build(KObjMesh& group, KNyxNode& node);

private:
    /// The entries of one of the file's lists that a mesh gets: all, or those that its corners use.
    class KSelection
    {
    public:
        KSelection(int count, bool isAll);
        /// The function gives the entry of a corner, or -1.
        template <class Function>
        void Select(const KObjMesh& group, Function getEntry);

        bool IsAll() const { return mIsAll; }
        int GetCount() const { return mIsAll ? mCount : int(mEntries.size()); }
        /// The place of an entry in the mesh; -1 stays so.
        int GetPlace(int entry) const { return mIsAll || entry < 0 ? entry : mPlaces[size_t(entry)]; }
        template <class T>
        void Copy(const KGrowingArray<T>& list, T* target) const;

    private:
        int mCount;
        bool mIsAll;
        std::vector<int> mEntries, mPlaces;
    };

    /// A group that has none at all stays without them.
    void AddNormals(const KObjMesh& group, int cornerCount, KNyxMesh& mesh);
    void AddUVs(const KObjMesh& group, int cornerCount, KNyxMesh& mesh);
    void AddPolygons(const KObjMesh& group, int cornerCount, KNyxMesh& mesh);
    void AddMaterials(const KObjMesh& group, KNyxMesh& mesh, KNyxNode& node);

    KObjContent& mContent;
    KObjMaterials& mMaterials;
    bool mIsOnlyGroup;
    KSelection mPoints, mUVs;
};

/// A rational B-spline surface, from its "surf" line to its "end" line.
struct KObjSurf
{
    int64_t GetCount(int direction) const
    {
        return int64_t(knots[direction].size()) - degrees[direction] - 1;
    }
    /// Whether it has the knots and points that its degrees ask for.
    bool IsComplete() const;
    /// Gives the node the surface, which must be complete, and its material. False when it can't be made.
    bool Build(const KObjContent& content, KObjMaterials& materials, KNyxNode& node) const;

    int degrees[2]; // u, v
    int material;   // or -1
    std::vector<int> points = {};
    std::vector<double> knots[2] = {};
};

} // namespace nyxsdk_cm_infra
