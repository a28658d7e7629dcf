/*
 * Carries triangles, shapes, shape animation and skin weights from one geometry over to another.
 * Where the two have different control points, a KNyxWeightedMapping relates source points to
 * destination points by weight. Shapes read it from the destination side, while clusters multiply
 * it by a second mapping that leads from clusters to source points. Converting clusters normalizes
 * the caller's mapping in place, so whatever uses that mapping afterwards works with the changed
 * weights. Functions that give a node a new geometry destroy the former one only if no node has it
 * any longer.
 */
#include "nyxfilesdk/geometry/geometry_converter.h"

#include "nyxfilesdk/animation/curve.h"
#include "nyxfilesdk/geometry/cluster.h"
#include "nyxfilesdk/geometry/mesh.h"
#include "nyxfilesdk/geometry/shape.h"
#include "nyxfilesdk/geometry/skin.h"
#include "nyxfilesdk/geometry/weighted_mapping.h"
#include "nyxfilesdk/scene/node.h"

namespace nyxsdk_cm_infra
{

using ESet = KNyxWeightedMapping::ESet;

// One geometry can serve several nodes, so it has to outlive the replacement in one of them. Call
// this after the node has taken its new geometry.
static void DestroyUnlessUsed(KNyxGeometry* geometry)
{
    if (geometry->GetDstObjectCount<KNyxNode>() == 0)
        geometry->Destroy();
}

// Triangles

KNyxMesh* KNyxGeometryConverter::TriangulateMesh(const KNyxMesh* mesh)
{
    // A null mesh gives a null result. TriangulateInPlace relies on this for a node whose geometry
    // is not a mesh.
    KNyxMesh* triangles = mesh ? KNyxMesh::Create(mManager, "") : nullptr;
    if (triangles) {
        *triangles = *mesh;
        // Works on the copy, so the source keeps its polygons.
        triangles->Triangulate();
    }
    return triangles;
}

// Other nodes that share the former mesh keep it with its polygons. On false the node is as it
// was.
bool KNyxGeometryConverter::TriangulateInPlace(KNyxNode* node)
{
    auto* mesh = KNyxCast<KNyxMesh>(node ? node->GetGeometry() : nullptr);
    KNyxMesh* triangles = TriangulateMesh(mesh);
    if (!triangles)
        return false;
    // The node has to let go of the former mesh first, or it would still count as a user and keep
    // that mesh alive.
    node->SetNodeAttribute(triangles);
    DestroyUnlessUsed(mesh);
    return true;
}

// Shapes

void KNyxGeometryConverter::ConvertShapes(const KNyxGeometry* source, KNyxGeometry* destination,
                                          KNyxWeightedMapping* mapping)
{
    // Each new point is the weighted sum of the shape's points related to it: relations to points
    // 2 and 5 with weights 0.25 and 0.75 give 0.25 * p2 + 0.75 * p5. The weights are taken as they
    // are, so a total other than 1 scales the point.
    int pointCount = destination->GetControlPointsCount();
    // The mapping may cover fewer points than the destination has. Those beyond it get no
    // relations and stay at the origin.
    int mappedCount = std::min(pointCount, mapping->GetElementCount(ESet::eDestination));
    for (int i = 0; i < source->GetShapeCount(); ++i) {
        const KNyxShape* shape = source->GetShape(i);
        KNyxShape* newShape = shape->TypedClone(nullptr, KNyxObject::eCloneCopy);
        if (!newShape)
            continue;
        // The sums below start from these zeros; the clone's own points must not be added in.
        newShape->InitControlPoints(pointCount);
        // The shape's normals are not mapped. Zero vectors with a fourth component of 1 replace
        // them, one for each new point.
        newShape->InitNormals();
        for (KNyxVector4& normal : KNyxLockedArray<KNyxVector4>(*newShape->GetNormals()))
            normal[3] = 1;

        const KNyxVector4* points = shape->GetControlPoints();
        KNyxVector4* newPoints = newShape->GetControlPoints();
        for (int j = 0; j < pointCount; ++j) {
            int relationCount = j < mappedCount ? mapping->GetRelationCount(ESet::eDestination, j) : 0;
            for (int k = 0; k < relationCount; ++k) {
                const KNyxWeightedMapping::KElement& relation =
                    mapping->GetRelation(ESet::eDestination, j, k);
                if (relation.mIndex < shape->GetControlPointsCount())
                    newPoints[j] += points[relation.mIndex] * relation.mWeight;
            }
            // Whatever the sum has left in the fourth component, the point gets weight 1.
            newPoints[j][3] = 1;
        }
        // A refused shape has no geometry to belong to, so it is destroyed here.
        if (destination->AddShape(newShape, source->GetShapeName(i)) < 0)
            newShape->Destroy();
    }
}

// Shapes are paired by index, so the new geometry must already have its shapes, in the order of
// the former one.
bool KNyxGeometryConverter::CopyAnimationCurves(KNyxNode* node, KNyxGeometry* newGeometry)
{
    KNyxGeometry* geometry = node ? node->GetGeometry() : nullptr;
    if (!geometry || !newGeometry)
        return false;
    // Going on would copy each curve onto itself.
    if (geometry == newGeometry)
        return true;
    node->SetNodeAttribute(newGeometry);
    for (int take = 1; take < node->GetTakeNodeCount(); ++take) {
        const char* takeName = node->GetTakeNodeName(take);
        for (int i = 0; i < geometry->GetShapeCount(); ++i) {
            KFCurve* newCurve = newGeometry->GetShapeChannel(i, true, takeName);
            if (!newCurve)
                continue;
            if (const KFCurve* curve = geometry->GetShapeChannel(i, false, takeName)) {
                newCurve->CopyFrom(*curve);
            } else {
                // Without a curve in this take, the former default weight of the shape becomes a
                // constant value, with no keys.
                newCurve->KeyClear();
                newCurve->SetValue(float(geometry->GetDefaultShape(i)));
            }
        }
    }
    // The loop still reads the former geometry after the node has let go of it, so this must come
    // last.
    DestroyUnlessUsed(geometry);
    return true;
}

// Clusters

void KNyxGeometryConverter::ConvertClusters(const KNyxGeometry* source, KNyxGeometry* destination,
                                            KNyxWeightedMapping* mapping)
{
    // Only the first skin is converted, and it replaces all skins of the destination. Without one,
    // the destination ends up with no skin.
    const KNyxSkin* skin = nullptr;
    if (source->GetDeformerCount(KNyxDeformer::eSkin) > 0)
        skin = static_cast<KNyxSkin*>(source->GetDeformer(0, KNyxDeformer::eSkin));
    // Source and destination must be different geometries, since the source's skin is still read
    // after this loop.
    while (destination->GetDeformerCount(KNyxDeformer::eSkin) > 0)
        destination->GetDeformer(0, KNyxDeformer::eSkin)->Destroy();
    if (!skin)
        return;

    KArrayTemplate<KNyxCluster*> clusters;
    KArrayTemplate<KNyxCluster*> newClusters;
    for (int i = 0; i < skin->GetClusterCount(); ++i)
        clusters.Add(const_cast<KNyxCluster*>(skin->GetCluster(i)));
    ConvertClusters(clusters, source->GetControlPointsCount(), newClusters,
                    destination->GetControlPointsCount(), mapping);

    // A clone of this type has the settings and no clusters.
    KNyxSkin* newSkin = KNyxCastOrDestroy<KNyxSkin>(skin->Clone(nullptr, KNyxObject::ECloneType(0)));
    if (!newSkin)
        return;
    for (KNyxCluster* cluster : newClusters)
        newSkin->AddCluster(cluster);
    destination->AddDeformer(newSkin);
}

void KNyxGeometryConverter::ConvertClusters(const KArrayTemplate<KNyxCluster*>& sourceClusters,
                                            int sourceCount,
                                            KArrayTemplate<KNyxCluster*>& destinationClusters,
                                            int /*destinationCount*/, KNyxWeightedMapping* mapping)
{
    if (sourceClusters.GetCount() == 0)
        return;
    // The first cluster's link mode decides for all of them.
    KNyxCluster::ELinkMode linkMode = sourceClusters[0]->GetLinkMode();
    bool isNormalized = linkMode == KNyxCluster::eNormalize;
    mapping->Normalize(ESet::eDestination, true);
    // Here the clusters are the source set and the source geometry's points the destination set,
    // so normalizing by destination balances the clusters that share a point.
    KNyxWeightedMapping clusterMapping(sourceClusters.GetCount(), sourceCount);
    BuildClusterToSourceMapping(sourceClusters, &clusterMapping);
    if (isNormalized)
        clusterMapping.Normalize(ESet::eDestination, true);

    for (int i = 0; i < sourceClusters.GetCount(); ++i) {
        const KNyxCluster& source = *sourceClusters[i];
        KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
        if (const KNyxNode* link = source.GetLink()) {
            cluster->SetLink(link);
            cluster->mLinkName = link->GetName();
        }
        cluster->SetAssociateModel(source.GetAssociateModel());
        cluster->SetUserData(source.GetUserDataID(), source.GetUserData());
        // The normalization is already done above, so the new weights are marked as totals of 1.
        cluster->SetLinkMode(isNormalized ? KNyxCluster::eTotal1 : linkMode);
        KNyxXMatrix matrix;
        cluster->SetTransformMatrix(source.GetTransformMatrix(matrix));
        cluster->SetTransformLinkMatrix(source.GetTransformLinkMatrix(matrix));
        cluster->SetTransformAssociateModelMatrix(source.GetTransformAssociateModelMatrix(matrix));
        ConvertCluster(i, &clusterMapping, mapping, cluster);
        destinationClusters.Add(cluster);
    }
}

void KNyxGeometryConverter::BuildClusterToSourceMapping(const KArrayTemplate<KNyxCluster*>& clusters,
                                                        KNyxWeightedMapping* clusterMapping)
{
    // Cluster i with weight 0.5 on point 7 becomes a relation from i to 7 of 0.5. Indices outside
    // the source's points are dropped, as the mapping has no element for them.
    int pointCount = clusterMapping->GetElementCount(ESet::eDestination);
    for (int i = 0; i < clusters.GetCount(); ++i) {
        const int* points = clusters[i]->GetControlPointIndices();
        const double* weights = clusters[i]->GetControlPointWeights();
        for (int j = 0; j < clusters[i]->GetControlPointIndicesCount(); ++j) {
            if (points[j] >= 0 && points[j] < pointCount)
                clusterMapping->Add(i, points[j], weights[j]);
        }
    }
}

// Multiplies the two mappings for one cluster. If it has weights 0.5 and 1 on source points 2 and
// 5, and these relate to new point 7 by 0.25 and 0.75, point 7 gets 0.125 + 0.75 = 0.875.
void KNyxGeometryConverter::ConvertCluster(int cluster, KNyxWeightedMapping* clusterMapping,
                                           KNyxWeightedMapping* mapping, KNyxCluster* newCluster)
{
    std::vector<double> weights(size_t(mapping->GetElementCount(ESet::eDestination)));
    for (int i = 0; i < clusterMapping->GetRelationCount(ESet::eSource, cluster); ++i) {
        const KNyxWeightedMapping::KElement& point = clusterMapping->GetRelation(ESet::eSource, cluster, i);
        if (point.mIndex >= mapping->GetElementCount(ESet::eSource))
            continue;
        for (int j = 0; j < mapping->GetRelationCount(ESet::eSource, point.mIndex); ++j) {
            const KNyxWeightedMapping::KElement& newPoint =
                mapping->GetRelation(ESet::eSource, point.mIndex, j);
            // Relations can have negative weights; their magnitude is added, so that they never
            // lower a sum.
            weights[newPoint.mIndex] += std::abs(point.mWeight * newPoint.mWeight);
        }
    }
    // Several source points can reach the same new point. Adding indices only after all sums are
    // complete lists each point once, in ascending order.
    for (size_t i = 0; i < weights.size(); ++i) {
        if (weights[i] != 0)
            newCluster->AddControlPointIndex(int(i), weights[i]);
    }
}

// Builds one point for each index: A, B, C with indices 0, 2, 2 become A, C, C. Points that no
// index names are lost, and each index must be valid for the former array.
void KNyxGeometryConverter::DuplicateControlPoints(KArrayTemplate<KNyxVector4>& points,
                                                   const KArrayTemplate<int>& indices)
{
    // The former values need an array of their own, since filling in place could overwrite a point
    // that a later index still needs.
    KArrayTemplate<KNyxVector4> former = std::move(points);
    points.Clear();
    points.SetCount(indices.GetCount());
    for (int i = 0; i < points.GetCount(); ++i)
        points[i] = former[indices[i]];
}

} // namespace nyxsdk_cm_infra
