#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

// Rotation pivots become the centres of their nodes. What a node carries then moves within it, so that it
// stays where it is.

namespace nyxsdk_cm_infra
{

namespace
{

constexpr auto kSource = KNyxNode::eSourceSet;

KNyxVector4 ToPoint(const KNyxVector4& v) { return {v[0], v[1], v[2]}; }

/// How far the node's contents and children move in its space.
KNyxVector4 GetShift(const KNyxNode& node)
{
    return node.GetParent() ? node.GetScalingOffset(kSource) - node.GetRotationPivot(kSource)
                            : KNyxVector4(0, 0, 0, 0);
}

/// Moves where the node was when it was bound to the geometry of others.
void MoveLinks(KNyxNode& node, const KNyxVector4& offset)
{
    for (int i = 0; auto* cluster = node.GetDstObject<KNyxCluster>(i); ++i) {
        KNyxXMatrix link;
        cluster->GetTransformLinkMatrix(link);
        link.SetT(link.GetT() + offset);
        cluster->SetTransformLinkMatrix(link);
    }
}

/// Moves where the node was when its own geometry was bound.
void MoveBoundGeometry(KNyxNode& node, const KNyxVector4& shift)
{
    const KNyxGeometry* geometry = node.GetGeometry();
    if (!geometry || geometry->GetDeformerCount(KNyxDeformer::eSkin) == 0)
        return;

    KNyxPose::KPoses poses;
    KNyxPose::KIndices indices;
    KNyxPose::GetBindPoseContaining(node.GetScene(), &node, poses, indices);
    for (int i = 0; i < poses.GetCount(); ++i) {
        KNyxMatrix& matrix = poses[i]->GetMatrix(indices[i]);
        for (int axis = 0; axis < 3; ++axis)
            matrix[3][axis] -= shift[axis];
    }

    for (KNyxCluster* cluster : GetClusters(*geometry)) {
        KNyxXMatrix bound;
        cluster->GetTransformMatrix(bound);
        bound.SetT(bound.GetT() - shift);
        cluster->SetTransformMatrix(bound);
    }
}

void SetRotationPivotAsCenter(KNyxNode& node, const KNyxVector4& inherited)
{
    const KNyxVector4 shift = GetShift(node);
    const KNyxVector4 offset =
        ToPoint(node.GetRotationOffset(kSource) + node.GetRotationPivot(kSource) + inherited);
    node.SetRotationOffset(kSource, offset);
    node.SetRotationPivot(kSource, {0, 0, 0});
    node.SetScalingPivot(kSource, ToPoint(node.GetScalingPivot(kSource) + shift));
    node.SetScalingOffset(kSource, {0, 0, 0});
    node.SetGeometricTranslation(kSource, ToPoint(node.GetGeometricTranslation(kSource) + shift));
    if (!node.GetSkeleton())
        MoveLinks(node, offset);
    MoveBoundGeometry(node, shift);
}

} // namespace

void KNyxNode::SetRotationPivotAsCenterRecursive(const KNyxVector4& offset)
{
    // What a parent hands on comes from its pivots as they are now.
    std::vector<std::pair<KNyxNode*, KNyxVector4>> nodes;
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();) {
        if (node->GetParent())
            nodes.emplace_back(node, node == this ? offset : GetShift(*node->GetParent()));
    }
    for (const auto& [node, inherited] : nodes)
        SetRotationPivotAsCenter(*node, inherited);
}

} // namespace nyxsdk_cm_infra
