#pragma once

#include "nyxfilesdk/base/api.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Steps through a node and all below it, as they are when the iterator is made.
class NYXSDK_API KNyxNodeIterator
{
public:
    enum TraversalType : int {
        eChildrenFirst,
        eChildrenTogether, // all children of a node before those of the first child
        eParentsFirst,
    };

    KNyxNodeIterator(KNyxNode* root, TraversalType type);
    virtual ~KNyxNodeIterator() = default;

    /// The node where the iterator stands: the first one at first. Null before the first and after the last.
    virtual KNyxNode* Get() const;
    // These move on and return the node there.
    virtual KNyxNode* Next();
    virtual KNyxNode* Prev();
    virtual void Reset() { mCurrent = 0; }

private:
    int GetCount() const { return int(mNodes.size()); }

    std::vector<KNyxNode*> mNodes;
    int mCurrent = 0;
};

} // namespace nyxsdk_cm_infra
