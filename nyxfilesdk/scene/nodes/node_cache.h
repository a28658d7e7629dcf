#pragma once

#include "nyxfilesdk/animation/transform_algebra.h"
#include "nyxfilesdk/base/memory/small_blocks.h"
#include "nyxfilesdk/math/matrix.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

namespace KNyxNode_internal
{

/// Where a node is below its parent.
struct KLocalTransform
{
    double mT[3];
    double mS[3];
    double mR[12]; // the 3x3 part
    ETransformInheritType mInheritType;
};

/// Where a node is, with the parts that its children need. The rotation and the scaling are 3x3 parts.
struct KGlobalTransform
{
    KNyxXMatrix mX;
    double mR[12] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    /// What the node has from above: the whole scaling is its own one, then this. May hold shear.
    double mInheritedS[12] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    double mS[3] = {1, 1, 1};
};

/// What a node keeps at hand for evaluations by the default take, from the first one on.
struct KNodeCache : KSmallBlock
{
    static KNodeCache& Make(KNyxNode& node);
    /// The global transform; null when an edit may have changed it.
    static const KGlobalTransform* FindGlobal(const KNyxNode& node, uint64_t stamp);
    /// Gives the node its place below its parent.
    static const KGlobalTransform& SetGlobal(KNyxNode& node, const KGlobalTransform& parent,
                                             const KLocalTransform& local, uint64_t stamp);

    KLocalTransform mLocal; // of a node without limits and pivots
    KGlobalTransform mGlobal;
};

} // namespace KNyxNode_internal
} // namespace nyxsdk_cm_infra
