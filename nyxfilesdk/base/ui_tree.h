#pragma once

#include "nyxfilesdk/base/array.h"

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
        for (int i = 0; i < mChildren.GetCount(); ++i) {
            mChildren[i]->RecursiveDelete();
            mChildren[i]->Destroy();
        }
        mChildren.Empty();
    }

protected:
    KNyxUITree() = default;
    virtual ~KNyxUITree() { RecursiveDelete(); }

private:
    KArrayTemplate<T*> mChildren;
};

} // namespace nyxsdk_cm_infra
