#include "nyxfilesdk/scene/conversion/objects_container.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"

namespace nyxsdk_cm_infra
{

void KNyxObjectsContainer::Clear()
{
    for (KArrayTemplate<KFCurve*>& curves : mCurves)
        curves.Clear();
    mNodes.Clear();
    mRootNode = nullptr;
}

void KNyxObjectsContainer::CollectChildren(KNyxNode& root, EMode mode, const KArrayTemplate<int>& typesToSkip)
{
    Clear();
    mRootNode = &root;
    KNyxNodeWalk walk(root);
    walk.Next();
    while (KNyxNode* node = walk.Next()) {
        if (mode == eBelowChildrenRrs && node->GetParent() == &root)
            continue;
        const KNyxNodeAttribute* attribute = node->GetNodeAttribute();
        if (attribute && typesToSkip.Find(attribute->GetAttributeType()) >= 0) {
            walk.SkipChildren();
            continue;
        }
        if (mode != eBelowChildrenRrs || node->InheritType.Get() == eRrs || !node->GetScene())
            CollectNode(*node);
        if (mode == eChildren)
            walk.SkipChildren();
    }
}

void KNyxObjectsContainer::CollectNode(KNyxNode& node)
{
    mNodes.Add(&node);
    const KVectorProperty* const properties[] = {&node.LclTranslation, &node.LclRotation, &node.LclScaling};
    for (int i = 0; node.GetScene() && i < node.GetTakeNodeCount(); ++i) {
        for (int part = 0; part < 3; ++part) {
            const KFCurveNode* channel = node.GetTakeNode(i)->FindChannel(*properties[part]);
            KFCurve* xyz[3] = {};
            for (int axis = 0; channel && axis < 3; ++axis) {
                constexpr const char* kAxes[] = {"X", "Y", "Z"};
                const KFCurveNode* component = channel->FindRecursive(kAxes[axis]);
                xyz[axis] = component ? component->FCurveGet() : nullptr;
            }
            if (xyz[0] && xyz[1] && xyz[2]) {
                for (KFCurve* curve : xyz)
                    mCurves[part].Add(curve);
            }
        }
    }
}

} // namespace nyxsdk_cm_infra
