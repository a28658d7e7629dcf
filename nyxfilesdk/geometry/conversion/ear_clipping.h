#pragma once

#include "nyxfilesdk/math/geometry.h"
#include "nyxfilesdk/math/vector.h"

#include <cfloat>
#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxMesh;

/// Cuts polygons into triangles that cover them, also concave ones and those with a bridge to a hole. The
/// results are corners, counted within the polygon, three for each triangle; they last until the next call.
/// Keep one clipper for all polygons: it reuses its memory.
class KEarClipper
{
public:
    /// Always gives two triangles fewer than there are corners, or none. Without a normal that sides with the
    /// polygon's own one, a convex polygon is cut in zig-zag. So is one with a point that the mesh lacks.
    std::span<const int> Cut(const KNyxMesh& mesh, int polygon, const KNyxVector4& normal = {0, 0, 0});
    /// False once Cut has found no ear where one was needed, and has cut the rest in zig-zag.
    bool WereAllSound() const { return mWereAllSound; }

    /// Only the triangles that are found about this normal, of a polygon of three or more control points.
    std::span<const int> ClipEars(const KNyxVector4* points, std::span<const int> vertices,
                                  const KNyxVector4& normal);

private:
    struct KCorner
    {
        KgVector position;
        int previous, next; // of those that are left
        int place;          // among the blockers; -1 for a convex corner
    };

    /// In the plane of the polygon; empty at first.
    struct KBox
    {
        void Add(const KBox& other);
        bool IsApartFrom(const KBox& other) const;

        double low[2] = {DBL_MAX, DBL_MAX}, high[2] = {-DBL_MAX, -DBL_MAX};
    };

    void Begin(const KNyxVector4* points, std::span<const int> vertices);
    KgVector GetOwnNormal() const;
    bool IsConvex(const KgVector& normal) const;
    void Clip(const KgVector& normal);
    void Classify(int corner);
    bool IsEar(int corner) const;
    void PlantTree();
    void JoinChildren(size_t node);
    void UpdateTree(int corner);
    template <class Function>
    bool AnyBlockerNear(int corner, Function blocks) const;
    KBox Flatten(int corner) const;
    bool PrefersFront(bool wasFront) const;
    void CutOff(int corner);
    void ZigZagRest();

    std::vector<KCorner> mCorners;
    std::vector<int> mBlockers; // the corners that are not convex: no others can lie in an ear
    // Among many blockers, an ear looks for those around it in a tree over all corners. Node i has the
    // children 2i and 2i + 1; its box holds the blockers below it.
    std::vector<KBox> mTree;
    KgVector mAxes[2]; // of its boxes
    std::vector<int> mTriangles;
    std::vector<int> mRest;
    KgVector mNormal;
    int mFront = 0; // the candidates are this corner and the one before it
    int mLeftCount = 0;
    bool mWereAllSound = true;
};

} // namespace nyxsdk_cm_infra
