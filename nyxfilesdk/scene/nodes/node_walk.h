#pragma once

#include "nyxfilesdk/objects/ending_guard.h"

#include <unordered_set>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Visits a node and all below it, each node once and before its children, however deep they are:
///
///     for (KNyxNodeWalk walk(root); KNyxNode* node = walk.Next();)
///         node->SetVisibility(true);
///
/// Listeners that hear of such a change may destroy any of the nodes.
class KNyxNodeWalk
{
public:
    explicit KNyxNodeWalk(KNyxNode& root) : mWaiting{{&root, 0}} {}

    /// Null after the last one.
    KNyxNode* Next();
    /// Leaves out what is below the node that Next returned.
    void SkipChildren() { mLast = nullptr; }
    /// How far below the first node the last returned one lies.
    int GetDepth() const { return mDepth; }

private:
    const KEndingGuard mGuard;
    std::vector<std::pair<KNyxNode*, int>> mWaiting; // with their depths, the next one last
    KNyxNode* mLast = nullptr;
    int mDepth = 0;
    std::unordered_set<KNyxNode*> mShared; // visited nodes that have several parents
};

} // namespace nyxsdk_cm_infra
