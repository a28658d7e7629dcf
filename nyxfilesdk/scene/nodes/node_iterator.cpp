/*
 * Lists a hierarchy once, in the constructor, and then only moves an index along that list. Later
 * changes to the hierarchy do not show in it.
 */
#include "nyxfilesdk/scene/nodes/node_iterator.h"

#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"

#include <algorithm>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

KNyxNodeIterator::KNyxNodeIterator(KNyxNode* root, TraversalType type)
{
    if (type < eChildrenFirst || type > eParentsFirst)
        return;
    // For a null root the list holds one null entry. An unknown type leaves it empty.
    if (!root || type == eChildrenTogether)
        mNodes.push_back(root);
    if (!root)
        return;

    std::vector<KNyxNode*> above;        // nodes whose children are not complete
    std::unordered_set<KNyxNode*> known; // a node may have several parents
    // Take A with the children B and C, and D below B; the walk gives A, B, D, C. Parents first
    // keeps that order, children together gives A, B, C, D, and children first gives D, B, C, A.
    for (KNyxNodeWalk walk(*root); KNyxNode* node = walk.Next();) {
        if (type == eParentsFirst) {
            mNodes.push_back(node);
        } else if (type == eChildrenTogether) {
            for (int i = 0; KNyxNode* child = node->GetChild(i); ++i) {
                if (known.insert(child).second)
                    mNodes.push_back(child);
            }
        } else {
            // A node is complete once the walk reaches one that is not its child.
            for (; !above.empty() && !above.back()->IsConnectedSrcObject(node); above.pop_back())
                mNodes.push_back(above.back());
            above.push_back(node);
        }
    }
    mNodes.insert(mNodes.end(), above.rbegin(), above.rend());
}

KNyxNode* KNyxNodeIterator::Get() const
{
    return mCurrent >= 0 && mCurrent < GetCount() ? mNodes[size_t(mCurrent)] : nullptr;
}

KNyxNode* KNyxNodeIterator::Next()
{
    // Stopping at one past the end lets a single Prev return to the last node, however often Next
    // was called.
    mCurrent = std::min(mCurrent + 1, GetCount());
    return Get();
}

KNyxNode* KNyxNodeIterator::Prev()
{
    mCurrent = std::max(mCurrent - 1, -1);
    return Get();
}

} // namespace nyxsdk_cm_infra
