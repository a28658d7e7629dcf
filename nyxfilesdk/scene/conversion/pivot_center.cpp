#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/own_geometry.h"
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

/// Moves where the node was when skins were bound to it, and when its own geometry was bound.
void MoveBoundPlaces(KNyxNode& node, const KNyxVector4& shift)
{
    KNyxXMatrix back;
    back.SetT(ToPoint(-shift));
    auto move = [&](KNyxCluster& cluster, auto get, auto set) {
        KNyxXMatrix place;
        (cluster.*get)(place);
        (cluster.*set)(place * back);
    };
    const KNyxProperty root = node.GetRootProperty();
    for (int i = 0; i < root.GetDstCount(); ++i) {
        const KNyxProperty user = root.GetDst(i);
        auto* cluster = KNyxCast<KNyxCluster>(user.GetNyxObject());
        if (cluster && user.IsRoot())
            move(*cluster, &KNyxCluster::GetTransformLinkMatrix, &KNyxCluster::SetTransformLinkMatrix);
        else if (cluster && user == cluster->SrcModelReference)
            move(*cluster, &KNyxCluster::GetTransformAssociateModelMatrix,
                 &KNyxCluster::SetTransformAssociateModelMatrix);
    }
    for (KNyxGeometry* geometry : GetConnected<KNyxGeometry>(node)) {
        // Each node that shares a skin moves it by another shift.
        const bool isMoved = shift.SquareLength() != 0 && !GetClusters(*geometry).empty();
        KNyxGeometry* own = isMoved ? GetOwnGeometry(node, *geometry) : nullptr;
        for (KNyxCluster* cluster : own ? GetClusters(*own) : std::vector<KNyxCluster*>())
            move(*cluster, &KNyxCluster::GetTransformMatrix, &KNyxCluster::SetTransformMatrix);
    }

    KNyxPose::KPoses poses;
    KNyxPose::KIndices indices;
    KNyxPose::GetBindPoseContaining(node.GetScene(), &node, poses, indices);
    for (int i = 0; i < poses.GetCount(); ++i) {
        KNyxMatrix& matrix = poses[i]->GetMatrix(indices[i]);
        matrix *= back;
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
    MoveBoundPlaces(node, shift);
}

} // namespace

void KNyxNode::SetRotationPivotAsCenterRecursive(const KNyxVector4& offset)
{
    const KEndingGuard guard;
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
