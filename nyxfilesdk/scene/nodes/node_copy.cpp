/*
 * Copies nodes and answers questions that concern a node together with its attributes or its
 * descendants. Assignment and Clone both copy the properties first where needed and leave the rest
 * to DeepCopy; only assignment also clones the attributes. Animation intervals and KNyxNodeFinder
 * go through the hierarchy with KNyxNodeWalk instead of calling themselves.
 */
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/nodes/node_finder.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"

// Copies of nodes, and what is asked of a node with all that belongs to it.

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

KNyxNode& KNyxNode::operator=(const KNyxNode& other)
{
    // Without this test, DeepCopy would take off the node's own attributes before it could copy
    // them.
    if (this != &other) {
        CopyPropertiesFrom(other);
        DeepCopy(other, true);
    }
    return *this;
}

KNyxObject* KNyxNode::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxNode* clone = nullptr;
    if (type == eCloneInstance) {
        // An instance is created with this node as its source, so no properties are copied here. A
        // type other than these two gives null.
        clone = CreateForClone(GetNyxSdkManager(), GetName(), this);
    } else if (type == eCloneCopy) {
        clone = Create(GetNyxSdkManager(), GetName());
        if (clone)
            clone->CopyPropertiesFrom(*this);
    }
    if (!clone)
        return nullptr;
    KNyxClassPattern::KUnfinished unfinished{clone};
    // It joins its container first: its target would follow it there.
    if (container)
        container->ConnectSrcObject(clone);
    clone->DeepCopy(*this, false);
    // The clone is complete, so the guard must let go of it before it is returned.
    unfinished.mObject = nullptr;
    return clone;
}

/// Copies all but the properties.
void KNyxNode::DeepCopy(const KNyxNode& source, bool copyAttributes)
{
    SetTarget(source.GetTarget());

    // SetNodeAttribute destroys the unused attributes except the former default, which it hands
    // back. That one is dealt with here, unless another node uses it.
    KNyxNodeAttribute* former = SetNodeAttribute(nullptr);
    if (former && !former->GetDstObject<KNyxNode>())
        former->Destroy();
    // Each attribute is cloned, so the two nodes do not share any. Cloning in index order lets the
    // source's default index fit the copy.
    for (int i = 0; copyAttributes && i < source.GetNodeAttributeCount(); ++i)
        AddNodeAttribute(source.GetNodeAttributeByIndex(i)->TypedClone(nullptr, eCloneCopy));
    // This must follow the loop, because AddNodeAttribute may have set the default to 0. A copy
    // without attributes gets -1.
    DefaultAttributeIndex.Set(copyAttributes ? source.GetDefaultNodeAttributeIndex() : -1);

    KNyxNodeData::Copy(*this, source);
    mShadingMode = source.mShadingMode;
    mMultiLayer = source.mMultiLayer;
    mMultiTakeMode = source.mMultiTakeMode;
    mCullingType = source.mCullingType;
    KNyxTakeNodeContainer::operator=(source);
    // Global transforms kept under the former stamp are out of date now, for this node and for
    // those below it.
    RaiseEditStamp();
}

bool KNyxNode::GetAnimationInterval(KTime& start, KTime& stop)
{
    return GetAnimationIntervalRecursive(start, stop);
}

bool KNyxNode::GetAnimationIntervalRecursive(KTime& start, KTime& stop)
{
    bool found = false;
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();) {
        // The operator |= makes both calls even when something was found before, so start and stop
        // pass through each node and attribute.
        found |= node->KNyxTakeNodeContainer::GetAnimationInterval(start, stop);
        if (KNyxNodeAttribute* attribute = node->GetNodeAttribute())
            found |= attribute->GetAnimationInterval(start, stop);
    }
    return found;
}

KString KNyxNode::GetTypeName() const
{
    const KNyxNodeAttribute* attribute = GetNodeAttribute();
    return attribute ? attribute->GetTypeName() : KString("Null");
}

KStringList KNyxNode::GetTypeFlags() const
{
    if (const KNyxNodeAttribute* attribute = GetNodeAttribute())
        return attribute->GetTypeFlags();
    return {"Null"};
}

KArrayTemplate<KNyxNode*>& KNyxNodeFinder::Apply(KNyxNode& root)
{
    // This is set before the search, so that a CheckNode can tell the root from the nodes below
    // it.
    mApplyNode = &root;
    ApplyRecursive(root);
    return mNodeArray;
}

// Pure virtual in the class and still defined: a derived finder must override it and can call this
// one to empty the list.
void KNyxNodeFinder::Reset() { mNodeArray.Clear(); }

void KNyxNodeFinder::ApplyRecursive(KNyxNode& node)
{
    for (KNyxNodeWalk walk(node); KNyxNode* next = walk.Next();) {
        if (CheckNode(*next))
            mNodeArray.Add(next);
    }
}

} // namespace nyxsdk_cm_infra
