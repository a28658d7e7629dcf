#pragma once

#include "nyxfilesdk/base/containers/array.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Gives the class T that derives from it child nodes, which it owns. They end through T's own Destroy.
template <class T>
class KNyxUITree
{
public:
    /// A copy has no children.
    KNyxUITree(const KNyxUITree&) {}
    /// Both keep their own children.
    KNyxUITree& operator=(const KNyxUITree&) { return *this; }

    void AdoptChildNode(T* child) { mChildren.Add(child); }
    const KArrayTemplate<T*>& GetChildren() const { return mChildren; }
    /// Destroys the children in their order, each after its own ones.
    void RecursiveDelete()
    {
        std::vector<T*> waiting; // the next one last
        for (TakeChildren(waiting); !waiting.empty();) {
            T* node = waiting.back();
            if (node->TakeChildren(waiting))
                continue;
            waiting.pop_back();
            node->Destroy();
        }
    }

protected:
    KNyxUITree() = default;
    virtual ~KNyxUITree() { RecursiveDelete(); }

private:
    /// Moves the children to the end of the list, the first one last. False when there are none.
    bool TakeChildren(std::vector<T*>& list)
    {
        const int count = mChildren.GetCount();
        for (int i = count - 1; i >= 0; --i)
            list.push_back(mChildren[i]);
        mChildren.Empty();
        return count > 0;
    }

    KArrayTemplate<T*> mChildren;
};

} // namespace nyxsdk_cm_infra
