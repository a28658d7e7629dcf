#pragma once

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"

#include <vector>

// What only some of a scene's nodes have. It is made when it is first needed.

namespace nyxsdk_cm_infra
{

class KNyxPose;

namespace KNyxNode_internal
{

/// What turns a node's values into matrices. The pivots are those of the source set.
struct KNodeTransform
{
    explicit KNodeTransform(KNyxNode* node) : mLimits(node, &mTransform) {}
    KNodeTransform(KNyxNode* node, const KNyxVector4& scalingMin) : KNodeTransform(node)
    {
        mLimits.mScalingLimits.SetLimitMin(scalingMin);
    }

    KQZTransform mTransform;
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
    bool mIsSetApart = false; // by the setters, so that the properties may not know of it
};

/// What evaluations by one of the takes gave last, as far as KNodeCache does not hold it.
struct KNyxTRSCache
{
    struct KGlobal
    {
        uint64_t mStamp = 0; // of the last edit that it knows
        KTime mTime;
        KGlobalTransform mTransform;
    };

    KNyxVector4 mLocal[3];                // translation, rotation and scaling
    int mLastKeys[3] = {};                // where the next search in their curves begins
    KNyxXMatrix mAimed;                   // the global matrix of a node that is turned to its target
    std::unique_ptr<KGlobal> mGlobals[2]; // by KNyxNode::EPivotSet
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

struct KNyxLinkToCharacter
{
    KNyxCharacter* mCharacter;
    int mType;
    int mId;
    int mSubId;
    bool operator==(const KNyxLinkToCharacter&) const = default;
};

struct KNyxNodeData
{
    /// The data of a new node, where the node has none of its own.
    static const KNyxNodeData& Of(const KNyxNode& node) { return node.mData ? *node.mData : kNone; }
    static KNyxNodeData& Edit(const KNyxNode& node);
    /// Gives the node the source's pivots, limits and target settings.
    static void Copy(KNyxNode& node, const KNyxNode& source);

    /// The node's own or one that many share.
    static const KNodeTransform& GetTransform(const KNyxNode& node);
    static KNodeTransform& EditTransform(const KNyxNode& node);
    /// The transform with the pivots of another set.
    static KQZTransform WithPivots(const KQZTransform& transform, const KNyxNode& node,
                                   KNyxNode::EPivotSet set);
    const KNyxNodePivot& GetPivots(KNyxNode::EPivotSet set) const;

    /// Makes what the pointer is to hold.
    template <class T>
    static T& Make(std::unique_ptr<T>& pointer)
    {
        if (!pointer)
            pointer = std::make_unique<T>();
        return *pointer;
    }

    std::unique_ptr<KNodeTransform> mTransform;
    std::unique_ptr<KNyxNodePivot> mPivots[2]; // by KNyxNode::EPivotSet; null for a set of defaults
    KNyxNode::EPivotState mPivotStates[2] = {KNyxNode::ePivotsUnused, KNyxNode::ePivotsUnused};
    KNyxVector4 mPostTargetRotation{0, 0, 0, 0};
    KNyxVector4 mTargetUpVector{0, 0, 0, 0};

    std::unique_ptr<KNyxTRSCache> mTakes[2]; // the default take and the current one
    std::unique_ptr<KNyxState> mState;
    std::vector<KString> mChildNames;
    std::vector<KNyxLinkToCharacter> mCharacterLinks;
    std::vector<KNyxPose*> mPoses; // that contain the node

    static const KNyxNodeData kNone;
};

/// Keeps a rotation within its limits, which hold for the angles of the rotation space.
void LimitRotation(KNyxVector4& r, const KQZTransform& transform, bool isSpaceForLimitOnly);

/// The node of the local transform's channel "T", "R" or "S" in a channel of a take. Null for none.
inline KFCurveNode* FindTransformChannel(KFCurveNode* channel, const char* name)
{
    return channel && KString::ViewOf(channel->GetName()) != name ? channel->FindRecursive(name) : channel;
}

} // namespace KNyxNode_internal
} // namespace nyxsdk_cm_infra
