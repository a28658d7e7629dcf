#pragma once

#include "nyxfilesdk/base/containers/array.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Base of classes that collect the nodes of a hierarchy that they are looking for.
class NYXSDK_API KNyxNodeFinder
{
public:
    virtual ~KNyxNodeFinder() = default;

    /// Searches the node and all below it, each node before its children. What was found before stays in the
    /// list, until Reset.
    KArrayTemplate<KNyxNode*>& Apply(KNyxNode& root);
    virtual void Reset() = 0;

protected:
    virtual void ApplyRecursive(KNyxNode& node);
    /// Whether the finder looks for this node.
    virtual bool CheckNode(KNyxNode& node) = 0;

    KNyxNode* mApplyNode = nullptr;
    KArrayTemplate<KNyxNode*> mNodeArray;
};

} // namespace nyxsdk_cm_infra
