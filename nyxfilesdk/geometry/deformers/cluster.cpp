/*
 * Keeps what binds a group of control points to a node: connections to the link and the associate
 * model, parallel arrays of indices and weights, and the matrices of the time of binding. The two
 * nodes are looked up among the connections whenever they are asked for, while their names are
 * stored once, on connecting. Assignment uses the same setters, after Reset has dropped the former
 * state.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/math/exact_angles.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCluster)

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxCluster::SrcModel>, "SrcModel", &DTReferenceObject},
    {PropertyMember<&KNyxCluster::SrcModelReference>, "SrcModelReference", &DTReferenceObject},
};

bool KNyxCluster::ConstructProperties(bool forceSet)
{
    KNyxSubDeformer::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxCluster::SetLink(const KNyxNode* node)
{
    if (!node)
        return;
    // Connecting needs a node that is not const. The name is a copy taken now and does not follow
    // a later renaming of the node.
    ConnectSrcObject(const_cast<KNyxNode*>(node));
    mLinkName = node->GetName();
}

KNyxNode* KNyxCluster::GetLink() { return GetSrcObject<KNyxNode>(); }
const KNyxNode* KNyxCluster::GetLink() const { return GetSrcObject<KNyxNode>(); }

void KNyxCluster::SetAssociateModel(KNyxNode* node)
{
    if (!node || !SrcModelReference.IsValid())
        return;
    // The former model goes first, so that the property has one source and GetAssociateModel finds
    // the new node. SetLink has no such step.
    SrcModelReference.DisconnectSrcObject(GetAssociateModel());
    SrcModelReference.ConnectSrcObject(node);
    mAssociateModelName = node->GetName();
}

KNyxNode* KNyxCluster::GetAssociateModel() const { return SrcModelReference.GetSrcObject<KNyxNode>(); }

void KNyxCluster::AddControlPointIndex(int index, double weight)
{
    if (index < 0)
        return;
    // Index and weight are added together to keep the arrays parallel. An index given twice gets
    // two entries.
    mControlPointIndices.Add(index);
    mControlPointWeights.Add(weight);
}

void KNyxCluster::SetControlPointIWCount(int count)
{
    mControlPointIndices.SetCount(count);
    mControlPointWeights.SetCount(count);
    // Where memory was short for one of them, both stay at what there is.
    const int common = std::min(mControlPointIndices.GetCount(), mControlPointWeights.GetCount());
    // If 100 are asked for and the arrays reach 100 and 60, both end at 60, so each index still
    // has its weight.
    mControlPointIndices.SetCount(common);
    mControlPointWeights.SetCount(common);
}

void KNyxCluster::SetTransformParentMatrix(const KNyxXMatrix& matrix)
{
    mMatrices[eParent] = matrix;
    // Tells a parent matrix that was given from the identity that Reset leaves.
    mIsTransformParentSet = true;
}

KNyxXMatrix& KNyxCluster::GetMatrix(EMatrix which, KNyxXMatrix& matrix) const
{
    const KNyxXMatrix& stored = mMatrices[which];
    // The stored matrix stays as it was given; only the caller's is rebuilt from the three parts,
    // and it is also what is returned.
    return matrix = KNyxXMatrix(stored.GetT(), GetExactR(stored), stored.GetS());
}

void KNyxCluster::SetUserData(const KString& id, const KString& data)
{
    mUserDataId = id;
    mUserData = data;
}

KString KNyxCluster::GetUserData(const KString& id) const
{
    return EqualNoCase(id, mUserDataId) ? mUserData : KString();
}

void KNyxCluster::Reset()
{
    SetUserData("", "");
    mLinkMode = eAdditive;
    for (KNyxXMatrix& matrix : mMatrices)
        matrix.SetIdentity();
    mIsTransformParentSet = false;
    mControlPointIndices.Clear();
    mControlPointWeights.Clear();
    mLinkName = "";
    mAssociateModelName = "";
    DisconnectSrcObject(GetLink());
    SrcModelReference.DisconnectSrcObject(GetAssociateModel());
}

KNyxCluster& KNyxCluster::operator=(const KNyxCluster& other)
{
    if (this == &other)
        return *this;
    CopyPropertiesFrom(other);
    CopyTakesFrom(other);
    // Must run before the setters below, as it would undo them. It leaves takes and the
    // multi-layer flag alone, so those are copied by steps of their own.
    Reset();
    DisconnectAllSrcObject(KNyxNode::ClassId); // a second link would count before the new one
    SetLink(other.GetLink());
    SetAssociateModel(other.GetAssociateModel());
    SetUserData(other.mUserDataId, other.mUserData);
    mLinkMode = other.mLinkMode;
    std::copy(std::begin(other.mMatrices), std::end(other.mMatrices), mMatrices);
    mIsTransformParentSet = other.mIsTransformParentSet;
    mControlPointIndices = other.mControlPointIndices;
    mControlPointWeights = other.mControlPointWeights;
    SetMultiLayer(other.GetMultiLayer());
    return *this;
}

KNyxObject* KNyxCluster::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxCluster* clone = CloneObject(*this, container, type, EInstanceData::eAssigned);
    // An instance refers to the properties of the original, and so to its associate model.
    if (clone && type == eCloneInstance)
        clone->SrcModelReference.DisconnectAllSrc();
    return clone;
}

} // namespace nyxsdk_cm_infra
