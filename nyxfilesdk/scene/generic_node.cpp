/*
 * Makes the node that stands in for objects of unsupported types, adding to its take container
 * base only a type name, cloning and an error state of its own.
 */
#include "nyxfilesdk/scene/generic_node.h"

namespace nyxsdk_cm_infra
{

namespace
{

// The error id is the position here, so this text belongs to eError, 0.
constexpr const char* kErrors[] = {"Error"};

} // namespace

NYX_REGISTER_CLASS(KNyxGenericNode)

KNyxGenericNode::KNyxGenericNode(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, int(std::size(kErrors)))
{}

KNyxGenericNode& KNyxGenericNode::operator=(const KNyxGenericNode& other)
{
    CopyPropertiesFrom(other);
    KNyxTakeNodeContainer::operator=(other);
    mError = other.mError;
    return *this;
}

KNyxObject* KNyxGenericNode::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

KString KNyxGenericNode::GetTypeName() const { return "GenericNode"; }

KStringList KNyxGenericNode::GetTypeFlags() const { return {"GenericNode"}; }

} // namespace nyxsdk_cm_infra
