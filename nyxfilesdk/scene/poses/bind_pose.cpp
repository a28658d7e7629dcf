/*
 * Builds the bind pose a scene lacks from the matrices stored in skin clusters.
 * CreateMissingBindPoses goes through the manager's nodes and hands skinned ones that no earlier
 * bind pose holds to AddToPose, which adds a node and its links. Where the clusters hold relative
 * matrices, these are first turned into global ones.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

namespace
{

bool Differ(const KNyxXMatrix& a, const KNyxXMatrix& b) { return KgeAMatrixCompare(a, b, 0.5) != 0; }

bool IsInBindPose(KNyxSdkManager& manager, KNyxNode& node)
{
    KNyxPose::KPoses poses;
    KNyxPose::KIndices indices;
    return KNyxPose::GetBindPoseContaining(manager, &node, poses, indices);
}

/// Whether the clusters only tell where the links were relative to the geometry: what stands above the
/// geometry is missing in their matrices, or its matrices hold the places of the links too.
bool HasRelativeMatrices(KNyxNode& node, const KNyxSkin& skin)
{
    const KNyxXMatrix identity;
    KNyxNode* parent = node.GetParent();
    if (parent && Differ(parent->GetGlobalFromCurrentTake(0), identity))
        return true;

    bool hasOneGeometry = true;
    KNyxXMatrix link, geometry, first;
    for (int i = 0; const KNyxCluster* cluster = skin.GetCluster(i); ++i) {
        if (Differ(cluster->GetTransformLinkMatrix(link), identity))
            return false;
        cluster->GetTransformMatrix(geometry);
        if (i == 0)
            first = geometry;
        // With all links at identity, geometry matrices A, A, B lead to true: they differ, so they
        // must contain the places of the links.
        hasOneGeometry &= !Differ(geometry, first);
    }
    return !hasOneGeometry;
}

/// Adds the node and the links of its skin as they stood when they were bound.
void AddToPose(KNyxPose& pose, KNyxNode& node, KNyxSkin& skin)
{
    const bool isRelative = HasRelativeMatrices(node, skin);
    const KNyxXMatrix global = node.GetGlobalFromCurrentTake(0);
    for (int i = 0; KNyxCluster* cluster = skin.GetCluster(i); ++i) {
        KNyxNode* linkNode = cluster->GetLink();
        if (!linkNode)
            continue;
        KNyxXMatrix link, geometry;
        cluster->GetTransformLinkMatrix(link);
        cluster->GetTransformMatrix(geometry);
        if (isRelative) {
            // Equals global * inverse(geometry) * link, which keeps the link's place relative to
            // the geometry. With shifts along one axis, link 0, geometry 3 and global 10 give 10 -
            // 3 + 0 = 7, still 3 below the geometry, which now stands at 10.
            link = InvertScaled(InvertScaled(link) * geometry * InvertScaled(global));
            geometry = global;
        }
        if (i == 0)
            pose.Add(&node, geometry, false, true);
        // A link shared by several skins keeps the matrix it was first added with, since Add does
        // not replace one.
        pose.Add(linkNode, link, false, true);
    }
}

} // namespace

void KNyxSdkManager::CreateMissingBindPoses(KNyxScene* scene)
{
    if (!scene)
        return;
    KNyxPose* pose = nullptr;
    for (int i = 0; KNyxNode* node = KNyxGetManagerSrc<KNyxNode>(this, i); ++i) {
        if (const KNyxScene* home = node->GetScene(); home && home != scene)
            continue;
        const KNyxGeometry* geometry = node->GetGeometry();
        auto* skin = KNyxCast<KNyxSkin>(geometry ? geometry->GetDeformer(0, KNyxDeformer::eSkin) : nullptr);
        if (!skin)
            continue;
        // A node that came into this pose as a link may have a skin of its own, whose links still
        // have to be added.
        const bool isInThisPose = pose && pose->Find(node) >= 0;
        if (!isInThisPose && IsInBindPose(*this, *node))
            continue;
        // Made on first need, so a scene that lacks nothing gets no empty pose.
        if (!pose) {
            pose = KNyxPose::Create(this, "NyxSDKBindPose");
            pose->SetIsBindPose(true);
            scene->AddPose(pose);
        }
        AddToPose(*pose, *node, *skin);
    }
}

int KNyxSdkManager::GetBindPoseCount(KNyxScene* scene) const
{
    int count = 0;
    for (int i = 0; const KNyxPose* pose = scene ? scene->GetPose(i) : nullptr; ++i)
        count += pose->IsBindPose();
    return count;
}

} // namespace nyxsdk_cm_infra
