/*
 * Triangulates meshes, swaps the geometry of a node, and carries shapes, skins and shape animation
 * from one geometry to another. Triangulation works on a copy of the mesh, for which a KEarClipper
 * supplies the corners polygon by polygon. ConvertGeometryAnimation starts from the weighted map
 * that joins two geometries; it makes the shapes and clusters first and copies curves afterwards,
 * since the curves go to the channels of those shapes. Clusters pass through two mappings in a
 * row, from cluster to old point and from old point to new point. A replaced geometry is destroyed
 * only when IsUsed finds nothing that still holds it, which is asked after the node has let go of
 * it.
 */
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/ear_clipping.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/nodes/node.h"

// One geometry in place of another. The new one is made first, whole, and only then the node gets it. Where
// their points differ, a weighted mapping tells which old points a new one comes from: shapes and clusters
// are carried over by it.

namespace nyxsdk_cm_infra
{

using ESet = KNyxWeightedMapping::ESet;

namespace
{

/// Whether a node carries it, or a trimmed surface.
bool IsUsed(const KNyxGeometry& geometry)
{
    return geometry.GetDstObject<KNyxNode>() || geometry.GetDstObject<KNyxGeometry>();
}

/// The node's other attributes stay, in their order. A geometry without a name gets that of the former one.
void ReplaceGeometry(KNyxNode& node, KNyxGeometry& former, KNyxGeometry& geometry)
{
    if (*geometry.GetName() == '\0')
        geometry.SetName(former.GetName());
    // The list is taken before everything is disconnected, because afterwards the order could no
    // longer be read from the node.
    std::vector<KNyxNodeAttribute*> attributes = GetConnected<KNyxNodeAttribute>(node);
    node.DisconnectAllSrcObject(KNyxNodeAttribute::ClassId);
    // The new geometry may already be an attribute of this node, as an alternate one. It leaves
    // the list so that it isn't added twice: {A, former, new} shrinks to {A, former} and is added
    // back as A, new.
    std::erase(attributes, &geometry);
    for (KNyxNodeAttribute* attribute : attributes)
        node.AddNodeAttribute(attribute == &former ? &geometry : attribute);
    // All attributes were disconnected and added again, so the default is set anew, by the index
    // that the geometry has now.
    node.SetDefaultNodeAttributeIndex(node.GetNodeAttributeIndex(&geometry));
    CopyPropertyConnections(former, geometry);
}

/// All but the first. A geometry has a take that its node lacks when nothing but shapes move in it.
KArrayTemplate<KString> ListTakes(const KNyxNode& node, const KNyxGeometry& geometry)
{
    KArrayTemplate<KString> names;
    for (const auto* owner : std::initializer_list<const KNyxTakeNodeContainer*>{&node, &geometry}) {
        // A take name that both owners have is entered once, so its curves are copied only once.
        for (int take = 1; take < owner->GetTakeNodeCount(); ++take)
            names.AddUnique(owner->GetTakeNodeName(take));
    }
    return names;
}

/// Takes the curves of stacks off a shape's channel, for it to get those of another geometry.
void DropCurves(KNyxProperty channel)
{
    std::vector<KNyxAnimCurveNode*> former;
    // The number of curve nodes found so far is the index of the next one. Nothing is disconnected
    // until the list is complete, since that would shift the indices.
    while (auto* curves = channel.GetSrcObject<KNyxAnimCurveNode>(int(former.size())))
        former.push_back(curves);
    for (KNyxAnimCurveNode* curves : former) {
        channel.DisconnectSrcObject(curves);
        // A curve node that still drives another property must live on; only one without any
        // target left is destroyed.
        if (curves->GetDstPropertyCount() == 0)
            curves->Destroy();
    }
}

/// Moves deformers and weighted maps to a new mesh with the same control points, before the former one ends.
/// So the deformers keep their names and connections, which their copies lack.
void HandOver(KNyxGeometry& former, KNyxGeometry& geometry)
{
    // These deformers came with the copying of the mesh. They go before the originals move in, or
    // the new mesh would be deformed by both.
    for (KNyxDeformer* copy : GetConnected<KNyxDeformer>(geometry))
        copy->Destroy();
    for (KNyxDeformer* deformer : GetConnected<KNyxDeformer>(former)) {
        former.DisconnectSrcObject(deformer);
        geometry.AddDeformer(deformer);
    }
    // These maps lead to the former geometry, which is their destination. The loop after this one
    // handles those that start from it.
    for (KNyxGeometryWeightedMap* map : GetConnected<KNyxGeometryWeightedMap>(former)) {
        former.DisconnectSrcObject(map);
        geometry.ConnectSrcObject(map);
    }
    // The former geometry stays connected to each map here, so index i keeps its meaning while the
    // loop runs.
    for (int i = 0; KNyxGeometryWeightedMap* map = former.GetDestinationGeometryWeightedMap(i); ++i)
        map->ConnectSrcObject(&geometry);
}

/// Null without a mesh, or without its content.
KNyxMesh* CopyMesh(KNyxSdkManager* manager, const KNyxMesh* mesh)
{
    if (!mesh)
        return nullptr;
    const KLoadedContent content(*mesh);
    // Asked only after the attempt to load the content, so a mesh whose content can't be had
    // yields null and not an empty copy.
    KNyxMesh* copy = mesh->ContentIsLoaded() ? KNyxMesh::Create(manager, "") : nullptr;
    if (copy) {
        *copy = *mesh;
        CopyPropertyConnections(*mesh, *copy);
    }
    return copy;
}

} // namespace

// Triangles

KNyxMesh* KNyxGeometryConverter::TriangulateMesh(const KNyxMesh* mesh)
{
    KNyxMesh* triangles = CopyMesh(mManager, mesh);
    if (!triangles)
        return nullptr;
    KEarClipper clipper;
    // The clipper reads the same copy that is being cut. Each span lasts only until the next Cut,
    // so a polygon's result has to be used up before the next polygon is asked for.
    triangles->Triangulate([&](int polygon) { return clipper.Cut(*triangles, polygon); });
    return triangles;
}

KNyxMesh* KNyxGeometryConverter::TriangulateMesh2(const KNyxMesh* mesh, bool& status)
{
    KNyxMesh* triangles = CopyMesh(mManager, mesh);
    if (!triangles) {
        status = false;
        return nullptr;
    }
    KEarClipper clipper;
    triangles->Triangulate([&](int polygon) {
        // Zero is what Cut takes for no normal. The result of the next call isn't checked, so the
        // vector needs this value beforehand.
        KNyxVector4 normal(0, 0, 0);
        triangles->GetPolygonVertexNormal(polygon, 0, normal);
        return clipper.Cut(*triangles, polygon, normal);
    });
    // A false that the caller passes in survives, so one status can gather the outcome of several
    // meshes. The caller has to set it to true before the first.
    status = status && clipper.WereAllSound();
    return triangles;
}

int KNyxGeometryConverter::TriangulatePolygon(KNyxMesh* mesh, const KNyxVector4* points, const int* vertices,
                                              int* triangles, int start, const KNyxVector4& normal,
                                              int material, int size, int /*polygon*/)
{
    if (size < 3)
        return 0;
    KEarClipper clipper;
    // The corners that come back count from the polygon's first one, not from the start of the
    // vertices.
    const std::span<const int> corners = clipper.ClipEars(points, {vertices + start, size_t(size)}, normal);
    for (size_t i = 0; i < corners.size(); ++i) {
        if (i % 3 == 0)
            mesh->BeginPolygon(material, -1, -1, false);
        // With start 4, corner 2 is vertices[6]. The output is filled from index 0 whatever the
        // start is, and needs room for three entries per triangle: up to 9 for a polygon of five
        // corners.
        triangles[i] = vertices[start + corners[i]];
        mesh->AddPolygon(triangles[i]);
    }
    return int(corners.size() / 3);
}

bool KNyxGeometryConverter::TriangulateInPlace(KNyxNode* node)
{
    const KEndingGuard guard; // an object of a host may end meanwhile
    KNyxGeometry* geometry = node ? node->GetGeometry() : nullptr;
    if (!geometry)
        return false;
    const auto* mesh = KNyxCast<KNyxMesh>(geometry);
    // Tessellate takes only a patch or a KNyxNurb, so a KNyxNurbsSurface goes through a temporary
    // nurb, which is discarded once it has been sampled.
    KNyxNurb* nurb = ConvertNurbsSurfaceToNurb(KNyxCast<KNyxNurbsSurface>(geometry));
    KNyxMesh* triangles = mesh ? TriangulateMesh(mesh) : Tessellate(nurb ? nurb : geometry);
    Discard(nurb);
    if (!triangles)
        return false;
    // Nothing has touched the node up to here, which is why the failures above leave it as it was.
    ReplaceGeometry(*node, *geometry, *triangles);
    if (!IsUsed(*geometry)) {
        // Cutting a mesh keeps its control points, so the original deformers still fit. A sampled
        // surface has other points, and its deformers can't simply move. If the former mesh is
        // still used elsewhere, it keeps its deformers and the new mesh keeps the copies.
        if (mesh)
            HandOver(*geometry, *triangles);
        Discard(geometry);
    }
    return true;
}

// Geometries that stand for others

bool KNyxGeometryConverter::PutInPlace(KNyxNode* node, KNyxGeometry* converted)
{
    return converted && CopyAnimationCurves(node, converted);
}

void KNyxGeometryConverter::Discard(KNyxGeometry* copy)
{
    if (!copy)
        return;
    // The shapes are ended while the geometry can still reach them.
    copy->EndShapes(KNyxGeometry::eAllShapes);
    copy->Destroy();
}

bool KNyxGeometryConverter::AddAlternateGeometry(KNyxNode* node, KNyxGeometry* source,
                                                 KNyxGeometry* destination, KNyxWeightedMapping* mapping,
                                                 bool convertAnimation)
{
    // Adding the attribute is the last condition, so the node is unchanged if an earlier one
    // fails.
    if (!node || !source || node->GetNodeAttributeIndex(source) < 0 || !node->AddNodeAttribute(destination))
        return false;
    // Without a mapping nothing joins the two geometries, and convertAnimation has no effect.
    if (!mapping)
        return true;
    KNyxGeometryWeightedMap* map = KNyxGeometryWeightedMap::Create(mManager, "");
    map->SetValues(mapping);
    // The chain runs from source to map to destination. Both links must stand before the animation
    // is converted, because that looks the map up from the destination.
    return map->ConnectSrcObject(source) && map->ConnectDstObject(destination) &&
           (!convertAnimation || ConvertGeometryAnimation(node, source, destination));
}

bool KNyxGeometryConverter::ConvertGeometryAnimation(KNyxNode* node, KNyxGeometry* source,
                                                     KNyxGeometry* destination)
{
    if (!node || !source || !destination || node->GetNodeAttributeIndex(source) < 0 ||
        node->GetNodeAttributeIndex(destination) < 0)
        return false;
    const KNyxGeometryWeightedMap* map = destination->GetSourceGeometryWeightedMap();
    if (!map || map->GetSourceGeometry() != source || !map->GetValues())
        return false;
    // The mapping is passed by value, so the normalizing done inside leaves the stored one as it
    // is.
    ConvertShapesAndClusters(*source, *destination, *map->GetValues());
    const KArrayTemplate<KString> takeNames = ListTakes(*node, *source);
    for (int i = 0; i < source->GetShapeCount(); ++i) {
        const char* name = source->GetShapeName(i);
        destination->SetDefaultShape(name, source->GetDefaultShape(i));
        // Curves that the channel already has would otherwise remain in takes for which the source
        // has none.
        DropCurves(destination->FindProperty(name));
        for (const KString& takeName : takeNames) {
            const KFCurve* curve = source->GetShapeChannel(i, false, takeName);
            // Shapes are matched by name here, as the destination may have others of its own at
            // these indices. A curve is created only where the source has one.
            if (KFCurve* newCurve = curve ? destination->GetShapeChannel(name, true, takeName) : nullptr)
                newCurve->CopyFrom(*curve);
        }
    }
    CopyPropertyConnections(*source, *destination);
    return true;
}

void KNyxGeometryConverter::ConvertShapesAndClusters(const KNyxGeometry& source, KNyxGeometry& destination,
                                                     KNyxWeightedMapping mapping)
{
    const KLoadedContent content(destination);
    // Each new point is a weighted sum of old ones, so weights that don't add up to 1 would scale
    // the shape. Weights of 0.5 and 1.5 become 0.25 and 0.75.
    mapping.Normalize(ESet::eDestination, false);
    ConvertShapes(&source, &destination, &mapping);
    ConvertClusters(&source, &destination, &mapping); // last: it drops the signs
}

// Shapes

void KNyxGeometryConverter::ConvertShapes(const KNyxGeometry* source, KNyxGeometry* destination,
                                          KNyxWeightedMapping* mapping)
{
    if (source->GetShapeCount() == 0)
        return;
    const KLoadedContent sourceContent(*source), destinationContent(*destination);
    int pointCount = destination->GetControlPointsCount();
    for (int i = 0; i < source->GetShapeCount(); ++i) {
        const KNyxShape* shape = source->GetShape(i);
        const KLoadedContent content(*shape);
        KNyxShape* newShape = shape->TypedClone(nullptr, KNyxObject::eCloneCopy);
        if (!newShape)
            continue;
        // The clone still has the old shape's points. It gets as many as the destination has, to
        // be filled by the sums below.
        newShape->InitControlPoints(pointCount);
        newShape->InitNormals();
        for (KNyxVector4& normal : KNyxLockedArray<KNyxVector4>(*newShape->GetNormals()))
            normal[3] = 1;

        KNyxVector4* newPoints = newShape->GetControlPoints();
        for (int j = 0; j < newShape->GetControlPointsCount(); ++j) {
            // If new point j takes 0.25 of a point at x = 0 and 0.75 of one at x = 8, it lands at
            // x = 6.
            for (const auto& relation : mapping->GetRelations(ESet::eDestination, j)) {
                // Points that a shape lacks don't move.
                const KNyxGeometryBase* from = shape;
                if (relation.mIndex >= shape->GetControlPointsCount())
                    from = source;
                // An index that lies outside the source as well adds nothing.
                if (relation.mIndex >= 0 && relation.mIndex < from->GetControlPointsCount())
                    newPoints[j] += from->GetControlPoints()[relation.mIndex] * relation.mWeight;
            }
            // Sets the fourth component whatever the sum has left in it.
            newPoints[j][3] = 1;
        }
        // A shape that the destination refuses would be left without an owner, so it is destroyed.
        if (destination->AddShape(newShape, source->GetShapeName(i)) < 0)
            newShape->Destroy();
        else
            newShape->mIsPartOfCopy = true;
    }
}

bool KNyxGeometryConverter::CopyAnimationCurves(KNyxNode* node, KNyxGeometry* newGeometry)
{
    KNyxGeometry* geometry = node ? node->GetGeometry() : nullptr;
    if (!geometry || !newGeometry)
        return false;
    // Going on would take the geometry off the node and then discard it, since ReplaceGeometry
    // drops the new one from its list.
    if (geometry == newGeometry)
        return true;
    ReplaceGeometry(*node, *geometry, *newGeometry);
    for (const KString& takeName : ListTakes(*node, *geometry)) {
        for (int i = 0; i < geometry->GetShapeCount(); ++i) {
            // Shapes are paired by index, so the new geometry must have them in the same order as
            // the old one. Where it has no such channel, the shape is skipped.
            KFCurve* newCurve = newGeometry->GetShapeChannel(i, true, takeName);
            if (!newCurve)
                continue;
            if (const KFCurve* curve = geometry->GetShapeChannel(i, false, takeName)) {
                newCurve->CopyFrom(*curve);
            } else {
                // Without a curve in this take the old shape rested at its default, so the new
                // curve gets no keys and that constant value.
                newCurve->KeyClear();
                newCurve->SetValue(float(geometry->GetDefaultShape(i)));
            }
        }
    }
    if (!IsUsed(*geometry))
        Discard(geometry);
    return true;
}

// Clusters

void KNyxGeometryConverter::ConvertClusters(const KNyxGeometry* source, KNyxGeometry* destination,
                                            KNyxWeightedMapping* mapping)
{
    // The new skin comes first: the source's may be one of those that it replaces.
    const KNyxSkin* skin = source->GetSrcObject<KNyxSkin>();
    // The clusters are left out because their indices refer to the source's points; converted ones
    // are added below.
    KNyxSkin* newSkin = skin ? skin->TypedClone(nullptr, KNyxSkin::eCloneWithoutClusters) : nullptr;
    if (newSkin) {
        const KLoadedContent content(*source), destinationContent(*destination);
        KArrayTemplate<KNyxCluster*> clusters;
        KArrayTemplate<KNyxCluster*> newClusters;
        for (KNyxCluster* cluster : GetConnected<KNyxCluster>(*skin))
            clusters.Add(cluster);
        ConvertClusters(clusters, source->GetControlPointsCount(), newClusters,
                        destination->GetControlPointsCount(), mapping);
        for (KNyxCluster* cluster : newClusters)
            newSkin->AddCluster(cluster);
    }
    for (KNyxSkin* former : GetConnected<KNyxSkin>(*destination)) {
        destination->DisconnectSrcObject(former);
        // A skin that still belongs to another geometry is only disconnected.
        if (!former->GetGeometry())
            former->Destroy();
    }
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
    // The clusters are the source side of this mapping and the old control points its destination
    // side.
    KNyxWeightedMapping clusterMapping(sourceClusters.GetCount(), sourceCount);
    BuildClusterToSourceMapping(sourceClusters, &clusterMapping);
    // The weights of each old point over all clusters are made to add up to 1, so 2 and 6 become
    // 0.25 and 0.75. The new clusters can then be eTotal1.
    if (isNormalized)
        clusterMapping.Normalize(ESet::eDestination, true);

    for (int i = 0; i < sourceClusters.GetCount(); ++i) {
        KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
        *cluster = *sourceClusters[i];
        // The assignment brought the old points and weights along. They are dropped, as
        // ConvertCluster only appends.
        cluster->SetControlPointIWCount(0);
        cluster->SetLinkMode(isNormalized ? KNyxCluster::eTotal1 : linkMode);
        ConvertCluster(i, &clusterMapping, mapping, cluster);
        destinationClusters.Add(cluster);
    }
}

void KNyxGeometryConverter::BuildClusterToSourceMapping(const KArrayTemplate<KNyxCluster*>& clusters,
                                                        KNyxWeightedMapping* clusterMapping)
{
    for (int i = 0; i < clusters.GetCount(); ++i) {
        const int* points = clusters[i]->GetControlPointIndices();
        const double* weights = clusters[i]->GetControlPointWeights();
        for (int j = 0; j < clusters[i]->GetControlPointIndicesCount(); ++j)
            clusterMapping->Add(i, points[j], weights[j]);
    }
}

void KNyxGeometryConverter::ConvertCluster(int cluster, KNyxWeightedMapping* clusterMapping,
                                           KNyxWeightedMapping* mapping, KNyxCluster* newCluster)
{
    // One sum for each new point, since several old points of a cluster may contribute to the same
    // one. It also lets each point be added just once, in rising order.
    std::vector<double> weights(size_t(mapping->GetElementCount(ESet::eDestination)));
    for (const auto& point : clusterMapping->GetRelations(ESet::eSource, cluster)) {
        for (const auto& newPoint : mapping->GetRelations(ESet::eSource, point.mIndex)) {
            // An old point with weight 0.5 in the cluster that makes up 0.4 of a new point adds
            // 0.2 to it. A negative index turns into a huge one by the cast and fails this test.
            if (size_t(newPoint.mIndex) < weights.size())
                weights[size_t(newPoint.mIndex)] += std::abs(point.mWeight * newPoint.mWeight);
        }
    }
    for (size_t i = 0; i < weights.size(); ++i) {
        if (weights[i] != 0)
            newCluster->AddControlPointIndex(int(i), weights[i]);
    }
}

void KNyxGeometryConverter::DuplicateControlPoints(KArrayTemplate<KNyxVector4>& points,
                                                   const KArrayTemplate<int>& indices)
{
    KArrayTemplate<KNyxVector4> former = std::move(points);
    points.Clear();
    points.SetCount(indices.GetCount());
    // Indices may repeat: {2, 0, 2} gives the third, first and third of the former points. One
    // that is out of range leaves its point as SetCount made it.
    for (int i = 0; i < points.GetCount(); ++i) {
        if (indices[i] >= 0 && indices[i] < former.GetCount())
            points[i] = former[indices[i]];
    }
}

} // namespace nyxsdk_cm_infra
