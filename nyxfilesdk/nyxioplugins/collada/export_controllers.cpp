#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"

#include <numeric>

// Skins and morphs.

namespace nyxsdk_cm_infra
{
namespace
{

/// The weights of clusters, sorted by control point. A joint without a cluster stands for the mesh's own node
/// and is the last one: it takes what the others leave.
struct KInfluences
{
    struct KInfluence
    {
        int joint;
        float weight;
    };

    KInfluences(const auto& joints, size_t pointCount)
        : starts(pointCount + 2), isNormalized(joints[0].cluster->GetLinkMode() == KNyxCluster::eNormalize)
    {
        // Of a point that a cluster has twice, the first weight counts.
        auto forEach = [&](auto function) {
            std::vector<int> lastJoints(pointCount, -1);
            sums.assign(pointCount, 0);
            for (int joint = 0; joint < int(joints.size()); ++joint) {
                const KNyxCluster* cluster = joints[size_t(joint)].cluster;
                for (size_t point = 0; !cluster && point < pointCount; ++point) {
                    if (const double left = GetLeftWeight(point); left > 0)
                        function(point, KInfluence{joint, float(left)});
                }
                const int* points = cluster ? cluster->GetControlPointIndices() : nullptr;
                const double* weights = cluster ? cluster->GetControlPointWeights() : nullptr;
                for (int i = 0, count = cluster ? cluster->GetControlPointIndicesCount() : 0; i < count;
                     ++i) {
                    const size_t point = size_t(points[i]);
                    if (point >= pointCount || std::exchange(lastJoints[point], joint) == joint)
                        continue;
                    sums[point] += weights[i];
                    function(point, KInfluence{joint, float(weights[i])});
                }
            }
        };
        forEach([&](size_t point, KInfluence) { ++starts[point + 2]; });
        std::partial_sum(starts.begin(), starts.end(), starts.begin());
        all.resize(starts.back());
        forEach([&](size_t point, KInfluence influence) { all[starts[point + 1]++] = influence; });
    }

    /// What keeps the point with its mesh.
    double GetLeftWeight(size_t point) const
    {
        constexpr double kRounding = 0.001;
        const double left = isNormalized ? double(sums[point] == 0) : 1 - sums[point];
        return left > kRounding ? left : 0;
    }

    std::vector<size_t> starts; // of each point's influences, and their end
    std::vector<KInfluence> all;
    std::vector<double> sums; // of the weights of clusters
    bool isNormalized;
};

} // namespace

void KColladaExport::PlanSkin(KNode& node)
{
    bool hasWarned = false;
    for (const KNyxCluster* cluster : GetClusters(*node.geometry->mesh)) {
        // The root has no element that a joint could name.
        const auto link = mNodePlaces.find(cluster->GetLink());
        if (link == mNodePlaces.end() || link->second == 0) {
            if (!std::exchange(hasWarned, true))
                mReport.Warning("Not able to export all links for mesh ", node.id);
            continue;
        }
        if (cluster->GetLinkMode() != KNyxCluster::eNormalize &&
            cluster->GetLinkMode() != KNyxCluster::eTotal1) {
            mReport.Warning("link ", mNodes[link->second].id,
                            "'s mode is not supported. It will be treated as mode eTOTAL1.");
            hasWarned = true;
        }
        mNodes[link->second].isLink = true;
        node.geometry->joints.push_back({cluster, link->second});
    }
}

/// A skinned mesh has no transform in the file. Points that stay with it need its node as a joint. Where the
/// node has none either, only points with further joints need it: readers would leave them to these.
void KColladaExport::PlanOwnJoint(KNode& node)
{
    if (!node.IsSkinned())
        return;
    const KNyxXMatrix place = GetLocalMatrix(node, {}) * GetGeometricMatrix(*node.node);
    const bool isInPlace = !node.moves && KColladaIsSameMatrix(place, {}, 1e-6);
    if (isInPlace && node.geometry->joints[0].cluster->GetLinkMode() == KNyxCluster::eNormalize)
        return;
    const KNyxMesh& mesh = *node.geometry->mesh;
    const KLoadedContent content(mesh);
    const auto pointCount = size_t(mesh.GetControlPointsCount());
    const KInfluences influences(node.geometry->joints, pointCount);
    for (size_t point = 0; point < pointCount; ++point) {
        if (influences.GetLeftWeight(point) > 0 && !(isInPlace && influences.sums[point] == 0)) {
            node.geometry->joints.push_back({nullptr, size_t(&node - mNodes.data())});
            node.isLink = node.carriesOthers = true;
            return;
        }
    }
}

void KColladaExport::ExportSkin(const KNode& node)
{
    if (!node.IsSkinned())
        return;
    const KGeometry& geometry = *node.geometry;
    const std::vector<KJoint>& joints = geometry.joints;
    const KLoadedContent content(*geometry.mesh);
    const size_t pointCount = size_t(geometry.mesh->GetControlPointsCount());
    const KInfluences influences(joints, pointCount);
    const KString names = geometry.skinId + "-Joints", matrices = geometry.skinId + "-Matrices",
                  weights = geometry.skinId + "-Weights";

    mOut.Open("controller").Set("id", geometry.skinId);
    mOut.Open("skin").Set("source", '#', node.id, geometry.targetNames.empty() ? "-lib" : "-lib-morph");
    // A skin has one matrix for its mesh. What a cluster's own differs by goes into its joint's.
    KNyxXMatrix shape;
    joints[0].cluster->GetTransformMatrix(shape);
    auto hasSameShape = [&](const KJoint& joint) {
        KNyxXMatrix own;
        return joint.cluster && KColladaIsSameMatrix(joint.cluster->GetTransformMatrix(own), shape, 0);
    };
    if (KgeRMatrixDeterminant(shape) == 0 && !std::ranges::all_of(joints, hasSameShape))
        shape.SetIdentity();
    mOut.Open("bind_shape_matrix")
            .Numbers(KColladaFromMatrix(shape * GetGeometricMatrix(*node.node)))
            .Content()
        << '\n';
    mOut.Close();
    mOut.Source(names, KColladaOutput::eNames, joints.size(),
                [&](size_t i) { return mNodes[joints[i].node].id.View(); });
    mOut.Source(matrices, KColladaOutput::eMatrices, joints.size(), [&](size_t i) {
        if (!joints[i].cluster)
            return KColladaFromMatrix(InvertScaled(shape));
        KNyxXMatrix link, own;
        const KNyxXMatrix inverse = InvertScaled(joints[i].cluster->GetTransformLinkMatrix(link));
        if (hasSameShape(joints[i]))
            return KColladaFromMatrix(inverse);
        joints[i].cluster->GetTransformMatrix(own);
        return KColladaFromMatrix(inverse * own * InvertScaled(shape));
    });
    // No point uses the first weight.
    mOut.Source(weights, KColladaOutput::eNumbers, influences.all.size() + 1,
                [&](size_t i) { return i == 0 ? 1.0 : double(influences.all[i - 1].weight); });

    mOut.Open("joints").Input("JOINT", names);
    mOut.Input("INV_BIND_MATRIX", matrices);
    mOut.Close();
    mOut.Open("vertex_weights").Set("count", pointCount).Input("JOINT", names, 0);
    mOut.Input("WEIGHT", weights, 1);
    mOut.Open("vcount");
    for (size_t i = 0; i < pointCount; ++i)
        mOut.ListNumber(influences.starts[i + 1] - influences.starts[i]);
    mOut.Close();
    mOut.Open("v");
    for (size_t i = 0; i < influences.all.size(); ++i) {
        mOut.ListNumber(influences.all[i].joint);
        mOut.ListNumber(i + 1);
    }
    mOut.Close(4);
}

void KColladaExport::ExportMorph(const KNode& node)
{
    if (!node.geometry || node.geometry->targetNames.empty())
        return;
    const KGeometry& geometry = *node.geometry;
    const KString id = node.id + "-lib-morph";
    mOut.Open("controller").Set("id", id);
    mOut.Open("morph").Set("source", '#', node.id, "-lib").Set("method", "NORMALIZED");
    mOut.Source(id + "-targets", KColladaOutput::eIds, geometry.targetNames.size(),
                [&](size_t i) { return geometry.targetNames[i] + "-lib"; });
    auto getWeight = [&](size_t i) {
        return geometry.source->GetDefaultShape(geometry.mesh->GetShapeName(int(i))) / kColladaPercent;
    };
    mOut.Source(id + "-weights", KColladaOutput::eNumbers, geometry.targetNames.size(), getWeight, "WEIGHT");
    mOut.Open("targets").Input("MORPH_TARGET", id + "-targets");
    mOut.Input("MORPH_WEIGHT", id + "-weights");
    mOut.Close(3);
}

} // namespace nyxsdk_cm_infra
