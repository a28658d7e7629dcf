#pragma once

#include "nyxfilesdk/base/containers/array.h"

namespace nyxsdk_cm_infra
{

class KFCurve;
class KNyxNode;

/// Collects the nodes below another one for a conversion, with the curves that move them in the takes of
/// their scene.
class NYXSDK_API KNyxObjectsContainer
{
public:
    enum EMode : int {
        eChildren,
        eAllBelow,
        /// Leaves out the children, and in a scene all that take over their parent's scaling.
        eBelowChildrenRrs,
    };

    /// Replaces what was collected. Each node comes before those below it. Nodes whose default attribute has
    /// one of the given types are left out with all that is below them.
    void CollectChildren(KNyxNode& root, EMode mode, const KArrayTemplate<int>& typesToSkip = {});
    /// Adds one more node.
    void CollectNode(KNyxNode& node);
    void Clear();

    KNyxNode* GetRootNode() const { return mRootNode; }
    const KArrayTemplate<KNyxNode*>& GetNodes() const { return mNodes; }
    // Three curves for each take in which a node has them all: x, y and z.
    const KArrayTemplate<KFCurve*>& GetTranslationCurves() const { return mCurves[0]; }
    const KArrayTemplate<KFCurve*>& GetRotationCurves() const { return mCurves[1]; }
    const KArrayTemplate<KFCurve*>& GetScalingCurves() const { return mCurves[2]; }

private:
    KArrayTemplate<KFCurve*> mCurves[3];
    KArrayTemplate<KNyxNode*> mNodes;
    KNyxNode* mRootNode = nullptr;
};

} // namespace nyxsdk_cm_infra
