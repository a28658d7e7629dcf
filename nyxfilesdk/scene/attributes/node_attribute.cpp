/*
 * Gives all attributes a colour and ties them to the node they belong to. Derived classes call
 * these methods before adding their own part, and the node follows from the connections as they
 * change.
 */
#include "nyxfilesdk/scene/attributes/node_attribute.h"

#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxNodeAttribute)

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxNodeAttribute::Color>, KNyxNodeAttribute::sColor, &DTColor3,
     KNyxNodeAttribute::sDefaultColor},
};

bool KNyxNodeAttribute::ConstructProperties(bool forceSet)
{
    KNyxTakeNodeContainer::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxNodeAttribute& KNyxNodeAttribute::operator=(const KNyxNodeAttribute& other)
{
    // Keeps an object from being copied onto itself, which derived classes rely on.
    if (this != &other) {
        CopyPropertiesFrom(other);
        KNyxTakeNodeContainer::operator=(other);
    }
    return *this;
}

KNyxObject* KNyxNodeAttribute::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxNodeAttribute::SetColor(const KNyxColor& color)
{
    Color.Set({color.mRed, color.mGreen, color.mBlue});
}

KNyxColor KNyxNodeAttribute::GetColor() const
{
    auto color = Color.Get();
    return {color[0], color[1], color[2], 1};
}

bool KNyxNodeAttribute::ConnecNotify(const KNyxConnectEvent& event)
{
    bool isChanged = event.GetType() == eConnected || event.GetType() == eDisconnected;
    // Counts only links from the attribute as a whole to a node as a whole, not those between
    // single properties.
    if (isChanged && event.GetSrc() == GetRootProperty() && event.GetDst().IsRoot() &&
        KNyxCast<KNyxNode>(event.GetDst().GetNyxObject())) {
        // The node last in the list wins: with three, index 2. If it goes, the one before it takes
        // over, and with none left the node is unset.
        if (KNyxNode* node = GetDstObject<KNyxNode>(GetDstObjectCount<KNyxNode>() - 1))
            SetNode(*node);
        else
            UnsetNode();
    }
    return KNyxTakeNodeContainer::ConnecNotify(event);
}

KString KNyxNodeAttribute::GetTypeName() const { return "NodeAttribute"; }

KStringList KNyxNodeAttribute::GetTypeFlags() const { return {}; }

} // namespace nyxsdk_cm_infra
