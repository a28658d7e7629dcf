#pragma once

#include "nyxfilesdk/geometry/deformers/cluster.h"

#include <span>
#include <vector>

// Applies the shapes and the skin of a mesh, as they are without animation, for formats that hold nothing but
// points. The arrays have one entry for each control point.

namespace nyxsdk_cm_infra
{

class KNyxMesh;

/// Adds each shape at its default weight, which is a percentage.
void ComputeShapeDeformation(const KNyxMesh& mesh, KNyxVector4* points);
/// Turns the normals of the corners as the polygons around them turn when the mesh gets these points. Smooth
/// places stay smooth, and hard edges hard.
void TurnWithPolygons(const KNyxMesh& mesh, const KNyxVector4* points, std::span<KNyxVector4> normals);

/// How the first skin of a mesh moves each control point. The mode of its first cluster holds for all.
class KSkinDeformation
{
public:
    /// The matrix is the global one of the mesh's node.
    KSkinDeformation(const KNyxXMatrix& global, const KNyxMesh& mesh);

    KNyxVector4 Move(int point, const KNyxVector4& position) const;
    /// For a normal at the point, which stays at right angles to the surface.
    KNyxVector4 Turn(int point, const KNyxVector4& normal) const;

private:
    struct KInfluence
    {
        KNyxXMatrix matrix;
        double weight = 0;
    };

    void Add(const KNyxCluster& cluster, const KNyxXMatrix& transform);

    KNyxCluster::ELinkMode mMode = KNyxCluster::eNormalize;
    std::vector<KInfluence> mInfluences; // empty without a skin
};

// These work on all sixteen elements.
void MatrixScale(KNyxXMatrix& matrix, double factor);
void MatrixAddToDiagonal(KNyxXMatrix& matrix, double value);
void MatrixAdd(KNyxXMatrix& destination, const KNyxXMatrix& source);

} // namespace nyxsdk_cm_infra
