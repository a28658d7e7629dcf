#include "nyxfilesdk/io/widgets/ui_instance.h"

#include "nyxfilesdk/io/widgets/widget_tools.h"

namespace nyxsdk_cm_infra
{

KNyxUIInstance::~KNyxUIInstance()
{
    if (mList)
        std::erase(*mList, this);
}

KNyxUINode* KNyxUIInstance::FindNode(const KString& name) const
{
    KNyxUINode* found = nullptr;
    if (mRoot) {
        ForEachUINode(*mRoot, [&](KNyxUINode& node) {
            if (!found && node.GetName() == name && CanFind(node))
                found = &node;
        });
    }
    return found;
}

bool KNyxUIInstance::CanFind(const KNyxUINode& node) const
{
    return &node != mRoot && GetWidgetKind(node) != "StackPanel";
}

} // namespace nyxsdk_cm_infra
