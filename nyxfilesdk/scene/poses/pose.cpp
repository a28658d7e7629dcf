/*
 * Stores the nodes and matrices of a pose, finds poses by node, and checks a bind pose against the
 * skins of its nodes. An entry lives in the map mEntries, mOrder points at it to give it an index,
 * and the node's own data lists the pose, so Add and RemoveNode must change the three together.
 * The static searches go through the poses of one scene, or of a manager's scenes in turn. The
 * validity calls meet in IsValidBindPoseCommon, whose KBindPoseCheck writes to the lists passed
 * down and to the pose's last error.
 */
#include "nyxfilesdk/scene/poses/pose.h"

#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/scene.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{

using KNyxNode_internal::KNyxNodeData;

namespace
{

// Indexed by EError from eError, which is 0, so the order must follow the enum: eMatricesDiffer is
// 6 and has the seventh text. eNoError is -1 and has none here.
constexpr const char* kErrors[] = {
    "Error",
    "This object is not a BindPose.",
    "The pRoot pointer is NULL.",
    "Not all the parents are stored in this BindPose.",
    "Not all the deformers are stored in this BindPose.",
    "Not all the deformers parents are stored in this BindPose.",
    "The relative matrices do not match.",
};

/// Whether link and geometry stand to each other in the pose as the cluster has them.
bool IsSameRelation(const KNyxCluster& cluster, const KNyxMatrix& link, const KNyxMatrix& geometry,
                    double tolerance)
{
    // Both sides are the geometry as seen from the link, inverse(link) * geometry, so where the
    // pair stands in the world does not count. With translations alone, a link at x = 2 and
    // geometry at x = 5 give 3; moved together to 12 and 15 they still give 3 and match.
    KNyxXMatrix boundLink, boundGeometry, bound, posed;
    cluster.GetTransformLinkMatrix(boundLink);
    cluster.GetTransformMatrix(boundGeometry);
    KgeAMatrixGeneralInverse(bound, boundLink);
    KgeAMatrixMult(bound, bound, boundGeometry);
    KgeAMatrixGeneralInverse(posed, link);
    KgeAMatrixMult(posed, posed, geometry);
    return KgeAMatrixCompare(bound, posed, tolerance) == 0;
}

/// Calls the function with each scene of the manager; whether any call answered true.
template <class Function>
bool AskScenes(const KNyxSdkManager& manager, Function function)
{
    // The answers are joined with |=, which does not short-circuit: later scenes are asked even
    // after one said true. The searches for poses need that to collect from all scenes. The first
    // index without a scene ends the loop.
    bool result = false;
    for (int i = 0; KNyxScene* scene = KNyxGetManagerSrc<KNyxScene>(&manager, i); ++i)
        result |= function(scene);
    return result;
}

/// Tells whether a bind pose fits the skins of its nodes.
class KBindPoseCheck
{
public:
    using EError = KNyxPose::EError;

    /// The lists are for the errors from eParentsMissing on. Without lists the first such error ends the
    /// check.
    KBindPoseCheck(KNyxPose& pose, KNyxNode& root, KNyxPose::KNodes* const* lists, double tolerance)
        : mPose(pose), mRoot(root), mLists(lists), mTolerance(tolerance)
    {
        // The first scene that the pose is connected to gives a second place where walks up may
        // end. Without one mSceneRoot stays null, and a walk ends at the given root or at a node
        // without a parent. The result of AskScenes is not needed here.
        AskScenes(*pose.GetNyxSdkManager(), [&](const KNyxScene* scene) {
            if (!mSceneRoot && pose.IsConnectedDstObject(scene))
                mSceneRoot = scene->GetRootNode();
            return false;
        });
    }

    // The order of the passes matters. The first puts the pose's nodes and what is above them into
    // mChecked, so the second does not report the same ancestors again as parents of deformers.
    // With lists the passes go on after a failure, which is why the answer comes from mIsValid.
    bool Run()
    {
        for (int i = 0; i < mPose.GetCount(); ++i) {
            if (!CheckAncestors(mPose.GetNode(i), KNyxPose::eParentsMissing))
                return false;
        }
        for (int i = 0; i < mPose.GetCount(); ++i) {
            if (!CheckSkins(*mPose.GetNode(i), mPose.GetMatrix(i)))
                return false;
        }
        return mIsValid;
    }

private:
    // Each of these answers whether to go on.

    bool Fail(EError error, KNyxNode* node)
    {
        // The four lists stand in the order of the errors: eParentsMissing is 3 and uses list 0,
        // eMatricesDiffer is 6 and uses list 3. A missing node is listed once, but a link is added
        // again for each cluster whose matrices differ. With lists, the last error is the latest
        // one found.
        mIsValid = false;
        mPose.GetError().SetLastErrorID(error);
        KNyxPose::KNodes* list = mLists[error - KNyxPose::eParentsMissing];
        if (list && (error == KNyxPose::eMatricesDiffer || list->Find(node) < 0))
            list->Add(node);
        return list != nullptr;
    }

    bool CheckAncestors(KNyxNode* node, EError error)
    {
        // The node passed in is marked but not tested itself; the tests begin with its parent. For
        // root > A > B > C with A and C in the pose, C leads to B, which is reported, then to A,
        // and ends at the root. A walk from A afterwards ends at once, as A is marked.
        while (mChecked.insert(node).second) {
            node = node->GetParent();
            if (!node || node == &mRoot || node == mSceneRoot)
                break;
            bool isMissing = mPose.Find(node) < 0 && !mChecked.contains(node);
            // In the first pass a missing node directly below the given root counts as a fault
            // only when the root carries geometry or a skeleton. The walks from deformers make no
            // such exception.
            if (isMissing && error == KNyxPose::eParentsMissing && node->GetParent() == &mRoot)
                isMissing = mRoot.GetGeometry() || mRoot.GetSkeleton();
            if (isMissing && !Fail(error, node))
                return false;
        }
        return true;
    }

    bool CheckSkins(KNyxNode& node, const KNyxMatrix& matrix)
    {
        // Nodes without geometry have no clusters to compare and pass.
        const KNyxGeometry* geometry = node.GetGeometry();
        if (!geometry)
            return true;
        for (const KNyxCluster* cluster : GetClusters(*geometry)) {
            if (!CheckCluster(*cluster, matrix))
                return false;
        }
        return true;
    }

    bool CheckCluster(const KNyxCluster& cluster, const KNyxMatrix& geometryMatrix)
    {
        // A cluster without a link has nothing to check. The const_cast is for the lists, which
        // hold non-const nodes.
        auto* link = const_cast<KNyxNode*>(cluster.GetLink());
        if (!link)
            return true;
        const int entry = mPose.Find(link);
        if (entry < 0 && !Fail(KNyxPose::eDeformersMissing, link))
            return false;
        // A link that is in the pose was marked by the first pass, so this returns at once for it.
        // The walk matters for links that the pose lacks and that were reported just before.
        if (!CheckAncestors(link, KNyxPose::eDeformerParentsMissing))
            return false;
        // A missing link has no matrix in the pose to compare, so it passes here, having failed
        // above.
        return entry < 0 || IsSameRelation(cluster, mPose.GetMatrix(entry), geometryMatrix, mTolerance) ||
               Fail(KNyxPose::eMatricesDiffer, link);
    }

    KNyxPose& mPose;
    KNyxNode& mRoot;
    const KNyxNode* mSceneRoot = nullptr;
    // Four places, of which each may be null; the array itself must be there, because Fail reads
    // from it.
    KNyxPose::KNodes* const* mLists;
    double mTolerance;
    std::unordered_set<const KNyxNode*> mChecked; // what is above one of these was checked with it
    bool mIsValid = true;
};

} // namespace

NYX_REGISTER_CLASS(KNyxPose)

KNyxPose::KNyxPose(KNyxSdkManager& manager, const char* name)
    : KNyxObject(manager, name), mError(kErrors, int(std::size(kErrors)))
{}

KNyxPose::~KNyxPose() = default;

KNyxPose& KNyxPose::operator=(const KNyxPose& other)
{
    // Entries are not taken over. Each is also recorded with its node, so copying the map alone
    // would leave nodes that do not know of this pose.
    mIsBindPose = other.mIsBindPose;
    return *this;
}

KNyxObject* KNyxPose::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxPose::Destruct(bool recursive, bool dependents)
{
    // Goes through RemoveNode so that the nodes drop this pose from their own lists. The loop
    // takes begin() anew each time because the erase ends the iterator.
    while (!mEntries.empty())
        RemoveNode(mEntries.begin()->second.mNode);
    KNyxObject::Destruct(recursive, dependents);
}

KString KNyxPose::GetTypeName() const { return mIsBindPose ? "BindPose" : "RestPose"; }

KStringList KNyxPose::GetTypeFlags() const { return {}; }

int KNyxPose::Add(KNyxNode* node, const KNyxMatrix& matrix, bool isLocalMatrix, bool skipCheck)
{
    // skipCheck leaves out CanAdd alone; a null node or the guard still gives -1.
    if (!node || (!skipCheck && !CanAdd(*node, matrix)) || KEndingGuard::HasEither(this, node))
        return -1;
    // try_emplace leaves an existing entry as it is: adding a node again with another matrix and
    // skipCheck keeps the first matrix and returns the old index. The order list can point into
    // the map because unordered_map does not move its elements when it grows.
    auto [entry, isNew] = mEntries.try_emplace(node, KNyxPoseInfo{matrix, isLocalMatrix, node, -1});
    if (isNew) {
        mOrder.Add(&entry->second);
        KNyxNodeData::Edit(*node).mPoses.push_back(this);
        return GetCount() - 1;
    }
    return Find(node);
}

/// Whether the node has no other matrix, neither here nor, for a bind pose, in the bind poses of scenes.
bool KNyxPose::CanAdd(const KNyxNode& node, const KNyxMatrix& matrix) const
{
    // Relies on the node's list being exact: at() throws for a pose that is listed but has no
    // entry for the node. Other poses count only when both are bind poses and the other is in a
    // scene.
    for (const KNyxPose* pose : KNyxNodeData::Of(node).mPoses) {
        bool counts = pose == this || (mIsBindPose && pose->mIsBindPose && pose->GetScene());
        if (counts && pose->mEntries.at(&node).mMatrix != matrix)
            return false;
    }
    return true;
}

void KNyxPose::Remove(int index)
{
    if (KNyxNode* node = GetNode(index))
        RemoveNode(node);
}

void KNyxPose::RemoveNode(KNyxNode* node)
{
    // The node must have an entry, as the iterator is used unchecked. The order list lets go of
    // the info before the map frees it.
    auto entry = mEntries.find(node);
    mOrder.Remove(&entry->second);
    mEntries.erase(entry);
    std::erase(KNyxNodeData::Edit(*node).mPoses, this);
}

KNyxNode* KNyxPose::GetNode(int index) const
{
    const KNyxPoseInfo* entry = GetItem(index);
    return entry ? entry->mNode : nullptr;
}

KNyxMatrix& KNyxPose::GetMatrix(int index) const
{
    if (KNyxPoseInfo* entry = GetItem(index))
        return entry->mMatrix;
    // One matrix serves all indices out of range, so the reference stays valid, but what a caller
    // writes to it is lost at the next such call.
    static KNyxMatrix none;
    none.SetIdentity(); // a caller may have changed it
    return none;
}

bool KNyxPose::IsLocalMatrix(int index) const
{
    const KNyxPoseInfo* entry = GetItem(index);
    return entry && entry->mIsLocalMatrix;
}

KName KNyxPose::GetNodeName(int index) const
{
    KName name;
    if (const KNyxNode* node = GetNode(index)) {
        name.SetInitialName(node->GetInitialName());
        name.SetCurrentName(node->GetName());
        name.SetNameSpace(node->GetNameSpaceOnly());
    }
    return name;
}

int KNyxPose::Find(const KNyxNode* node) const
{
    auto entry = mEntries.find(node);
    return entry == mEntries.end() ? -1 : mOrder.GetIndex(&entry->second);
}

int KNyxPose::Find(const KName& name, char components) const
{
    auto isSame = [](const char* a, const char* b) {
        return KString::ViewOf(StripPrefix(a)) == KString::ViewOf(StripPrefix(b));
    };
    // The first entry in order wins, whichever of its names matched. The components are bits, so 3
    // accepts either the initial or the current name.
    for (int i = 0; i < GetCount(); ++i) {
        const KNyxNode* node = GetNode(i);
        if ((components & eInitialName && isSame(node->GetInitialName(), name.GetInitialName())) ||
            (components & eCurrentName && isSame(node->GetName(), name.GetCurrentName())))
            return i;
    }
    return -1;
}

// Searches

bool KNyxPose::GetSpecificPoseContaining(int kind, KNyxScene* scene, KNyxNode* node, KPoses& poses,
                                         KIndices& indices)
{
    // Appends without clearing, so results of several scenes add up and the same place in both
    // arrays belongs together. A null scene finds nothing.
    bool isFound = false;
    for (int i = 0; scene && i < scene->GetPoseCount(); ++i) {
        KNyxPose* pose = scene->GetPose(i);
        bool isOfKind = kind == eAllPoses || kind == (pose->IsBindPose() ? eBindPoses : eRestPoses);
        int index = isOfKind ? pose->Find(node) : -1;
        if (index < 0)
            continue;
        poses.Add(pose);
        indices.Add(index);
        isFound = true;
    }
    return isFound;
}

bool KNyxPose::GetPosesContaining(KNyxScene* scene, KNyxNode* node, KPoses& poses, KIndices& indices)
{
    return GetSpecificPoseContaining(eAllPoses, scene, node, poses, indices);
}

bool KNyxPose::GetPosesContaining(KNyxSdkManager& manager, KNyxNode* node, KPoses& poses, KIndices& indices)
{
    return AskScenes(manager, [&](auto* scene) { return GetPosesContaining(scene, node, poses, indices); });
}

bool KNyxPose::GetBindPoseContaining(KNyxScene* scene, KNyxNode* node, KPoses& poses, KIndices& indices)
{
    return GetSpecificPoseContaining(eBindPoses, scene, node, poses, indices);
}

bool KNyxPose::GetBindPoseContaining(KNyxSdkManager& manager, KNyxNode* node, KPoses& poses,
                                     KIndices& indices)
{
    return AskScenes(manager,
                     [&](auto* scene) { return GetBindPoseContaining(scene, node, poses, indices); });
}

bool KNyxPose::GetRestPoseContaining(KNyxScene* scene, KNyxNode* node, KPoses& poses, KIndices& indices)
{
    return GetSpecificPoseContaining(eRestPoses, scene, node, poses, indices);
}

bool KNyxPose::GetRestPoseContaining(KNyxSdkManager& manager, KNyxNode* node, KPoses& poses,
                                     KIndices& indices)
{
    return AskScenes(manager,
                     [&](auto* scene) { return GetRestPoseContaining(scene, node, poses, indices); });
}

// Validity

bool KNyxPose::IsValidBindPose(KNyxNode* root, double tolerance)
{
    // Four null lists make Fail answer false, which ends the check at the first error.
    KNodes* const none[4] = {};
    return IsValidBindPoseCommon(root, none, tolerance);
}

bool KNyxPose::IsValidBindPoseVerbose(KNyxNode* root, KNodes& missingAncestors, KNodes& missingDeformers,
                                      KNodes& missingDeformerAncestors, KNodes& wrongMatrices,
                                      double tolerance)
{
    // The order must be that of EError from eParentsMissing on, since Fail computes the place from
    // the error.
    KNodes* const lists[] = {&missingAncestors, &missingDeformers, &missingDeformerAncestors, &wrongMatrices};
    return IsValidBindPoseCommon(root, lists, tolerance);
}

bool KNyxPose::IsValidBindPoseVerbose(KNyxNode* root, KNyxUserNotification* notification, double tolerance)
{
    if (!notification)
        return IsValidBindPose(root, tolerance);
    KNodes nodes[4];
    if (IsValidBindPoseVerbose(root, nodes[0], nodes[1], nodes[2], nodes[3], tolerance))
        return true;
    if (!mIsBindPose)
        notification->AddDetail(KNyxUserNotification::eBindPoseInvalid, GetName());
    else if (!root)
        notification->AddDetail(KNyxUserNotification::eBindPoseInvalidArgument);
    // Needs the notification's ids to follow each other in the order of the lists. After a wrong
    // kind of pose or a null root the lists are empty and this adds nothing. A node Hip in the
    // pose Bind gives "Hip (Bind)".
    for (int list = 0; list < 4; ++list) {
        for (int i = 0; i < nodes[list].GetCount(); ++i)
            notification->AddDetail(KNyxUserNotification::eBindPoseIncompleteParents + list,
                                    KString(nodes[list][i]->GetName()) + " (" + GetName() + ")");
    }
    return false;
}

bool KNyxPose::IsValidBindPoseCommon(KNyxNode* root, KNodes* const* lists, double tolerance)
{
    if (!mIsBindPose || !root) {
        // When both are wrong, the kind of pose is the error reported. The last error is written
        // on failure, not reset on success, so callers should go by the returned value.
        mError.SetLastErrorID(mIsBindPose ? eNoRoot : eNotABindPose);
        return false;
    }
    return KBindPoseCheck(*this, *root, lists, tolerance).Run();
}

} // namespace nyxsdk_cm_infra
