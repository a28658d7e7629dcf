#pragma once

#include "nyxfilesdk/animation/curve_node.h"
#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/node_limits.h"

#include <vector>

// What a node keeps to itself. Scenes have many nodes, and most use little of this: what is not needed by all
// is made for the first use.

namespace nyxsdk_cm_infra
{

class KNyxPose;

namespace KNyxNode_internal
{

/// Where a node is, with the parts that its children need. The rotation and the scaling are 3x3 parts.
struct KGlobalTransform
{
    /// Sets the 3x3 part of the matrix.
    void ComposeX()
    {
        double scaling[12];
        KgeMatrixScaleRows(scaling, mInheritedScaling, mScaling);
        KgeRMatrixMult(mX, mRotation, scaling);
    }

    KNyxXMatrix mX;
    double mRotation[12] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    /// What the node has from above: the whole scaling is its own one, then this. May hold shear.
    double mInheritedScaling[12] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    double mScaling[3] = {1, 1, 1};
};

/// What the last evaluation by a take gave.
struct KNyxTRSCache
{
    // The global transform knows all edits up to the stamp.
    uint64_t mStamp = 0;
    KTime mTime;
    KNyxNode::EPivotSet mSet = KNyxNode::eSourceSet;
    KGlobalTransform mGlobal;

    KNyxXMatrix mAimed;    // the global matrix of a node that is turned to its target
    KNyxVector4 mLocal[3]; // translation, rotation and scaling
    int mLastKeys[3] = {}; // where the next search in their curves begins
};

/// States that callers fill, compute and write back.
struct KNyxState
{
    static constexpr unsigned int kNoId = 0xFFFFFFFF;

    unsigned int mLocalId = kNoId;
    unsigned int mGlobalId = kNoId;
    KNyxVector4 mLocal[3] = {{0, 0, 0}, {0, 0, 0}, {1, 1, 1}};
    KGlobalTransform mGlobal;
};

/// What turns a node's values into matrices.
struct KNodeTransform
{
    explicit KNodeTransform(KNyxNode* node) : mLimits(node, &mTransform) {}
    KNodeTransform(KNyxNode* node, const KNyxVector4& scalingMin) : KNodeTransform(node)
    {
        mLimits.mScalingLimits.SetLimitMin(scalingMin);
    }

    KQZTransform mTransform; // with the pivots of the source set
    KNyxNodeLimits mLimits;
};

/// What a pivot set holds.
struct KNyxNodePivot
{
    KNyxVector4 mVectors[9] = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0},
                               {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {1, 1, 1}}; // by KNyxNode::EPivot
    ERotationOrder mRotationOrder = eEulerXYZ;
    bool mRotationSpaceForLimitOnly = false;
    bool mUseQuaternion = false;
};

struct KNyxLinkToCharacter
{
    KNyxCharacter* mCharacter;
    int mType;
    int mId;
    int mSubId;
    bool operator==(const KNyxLinkToCharacter&) const = default;
};

/// What copies of a node take over as it is.
struct KNodeSettings
{
    KNyxNode::EPivotState mPivotStates[2] = {KNyxNode::ePivotsUnused, KNyxNode::ePivotsUnused};
    KNyxNode::EShadingMode mShadingMode = KNyxNode::eShadingNone;
    KNyxNode::EMultiTakeMode mMultiTakeMode = KNyxNode::eMultiTakeOn;
    bool mMultiLayer = false;
    KNyxVector4 mPostTargetRotation{0, 0, 0, 0};
    KNyxVector4 mTargetUpVector{0, 0, 0, 0};
};

struct KNyxNodeData
{
    static KNyxNodeData& Of(const KNyxNode& node) { return *node.mData; }

    const KNyxNodePivot& GetPivots(KNyxNode::EPivotSet set) const;
    /// The same for writing: a set of defaults is not kept before.
    KNyxNodePivot& EditPivots(KNyxNode::EPivotSet set);

    const KQZTransform& GetTransform() const { return mTransform->mTransform; }
    /// A copy with the pivots of the set.
    KQZTransform GetTransform(KNyxNode::EPivotSet set) const;
    /// The node's own transform, for writing.
    KNodeTransform& EditTransform(KNyxNode& node);
    void CopyTransform(const KNyxNodeData& other, KNyxNode& node);

    KNyxTRSCache& GetCurrentTake() { return Make(mCurrentTake); }
    KNyxState& GetState() { return Make(mState); }

    // What every evaluation reads comes first.
    const KNodeTransform* mTransform = &kNewTransform; // the node's own or one that many share
    KNyxTRSCache mDefaultTake;

    KNodeSettings mSettings;
    std::unique_ptr<KNodeTransform> mOwnTransform;
    std::unique_ptr<KNyxNodePivot> mPivots[2]; // by KNyxNode::EPivotSet; null for a set of defaults
    std::unique_ptr<KNyxTRSCache> mCurrentTake;
    std::unique_ptr<KNyxState> mState;
    std::vector<KString> mChildNames;
    std::vector<KNyxLinkToCharacter> mCharacterLinks;
    std::vector<KNyxPose*> mPoses; // that contain the node

    static const KNodeTransform kNewTransform;
    /// That of a node whose properties name no limits: they begin with another minimum of the scaling.
    static const KNodeTransform kReadTransform;

private:
    template <class T>
    static T& Make(std::unique_ptr<T>& pointer)
    {
        if (!pointer)
            pointer = std::make_unique<T>();
        return *pointer;
    }
};

/// The node of the local transform's channel "T", "R" or "S" in a channel of a take. Null for none.
inline KFCurveNode* FindTransformChannel(KFCurveNode* channel, const char* name)
{
    return channel && KString::ViewOf(channel->GetName()) != name ? channel->FindRecursive(name) : channel;
}

} // namespace KNyxNode_internal
} // namespace nyxsdk_cm_infra
