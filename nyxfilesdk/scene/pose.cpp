/*
 * Keeps the nodes of a pose with one matrix each. An entry is known in three places that must
 * agree: mEntries finds it by node, mOrder gives it an index, and the node's own data lists the
 * pose in mPoses. Add and RemoveNode change all three together, and the functions that take an
 * index go through mOrder.
 */
#include "nyxfilesdk/scene/pose.h"

#include "nyxfilesdk/scene/node_data.h"

namespace nyxsdk_cm_infra
{

using KNyxNode_internal::KNyxNodeData;

namespace
{

constexpr const char* kErrors[] = {
    "Error",
    "This object is not a BindPose.",
    "The pRoot pointer is NULL.",
    "Not all the parents are stored in this BindPose.",
    "Not all the deformers are stored in this BindPose.",
    "Not all the deformers parents are stored in this BindPose.",
    "The relative matrices do not match.",
};

} // namespace

NYX_REGISTER_CLASS(KNyxPose)

KNyxPose::KNyxPose(KNyxSdkManager& manager, const char* name)
    : KNyxObject(manager, name), mError(kErrors, int(std::size(kErrors)))
{}

KNyxPose::~KNyxPose() = default;

KNyxPose& KNyxPose::operator=(const KNyxPose& other)
{
    mIsBindPose = other.mIsBindPose;
    return *this;
}

KNyxObject* KNyxPose::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, true);
}

void KNyxPose::Destruct(bool recursive, bool dependents)
{
    // Goes through RemoveNode so that no node keeps a pointer to this pose in mPoses once it is
    // gone.
    while (!mEntries.empty())
        RemoveNode(mEntries.begin()->second.mNode);
    KNyxObject::Destruct(recursive, dependents);
}

KString KNyxPose::GetTypeName() const { return mIsBindPose ? "BindPose" : "RestPose"; }

KStringList KNyxPose::GetTypeFlags() const { return {}; }

int KNyxPose::Add(KNyxNode* node, const KNyxMatrix& matrix, bool isLocalMatrix, bool skipCheck)
{
    if (!node || (!skipCheck && !CanAdd(*node, matrix)))
        return -1;
    // For a node already present, try_emplace changes nothing: the first matrix stays and the
    // existing index is returned, even with skipCheck.
    auto [entry, isNew] = mEntries.try_emplace(node, KNyxPoseInfo{matrix, isLocalMatrix, node, -1});
    if (isNew) {
        // mOrder holds the entry's address, so mEntries must be a container that does not move its
        // values.
        mOrder.Add(&entry->second);
        KNyxNodeData::Edit(*node).mPoses.push_back(this);
        return GetCount() - 1;
    }
    return Find(node);
}

/// Whether the node has no other matrix, neither here nor, for a bind pose, in the bind poses of scenes.
bool KNyxPose::CanAdd(const KNyxNode& node, const KNyxMatrix& matrix) const
{
    // The lookup with at() relies on mPoses listing just the poses that have an entry for the
    // node. Bind poses outside a scene do not count, unless it is this one.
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
    // The node must be in the pose. mOrder has to let go first, because erasing the entry ends the
    // life of the object it points to.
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
    // One object serves all failed lookups, so what a caller writes to it is lost at the next one.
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
    // components is a mask: with both bits set, either name is enough. The first match in index
    // order wins.
    for (int i = 0; i < GetCount(); ++i) {
        const KNyxNode* node = GetNode(i);
        if ((components & eInitialName && isSame(node->GetInitialName(), name.GetInitialName())) ||
            (components & eCurrentName && isSame(node->GetName(), name.GetCurrentName())))
            return i;
    }
    return -1;
}

} // namespace nyxsdk_cm_infra
