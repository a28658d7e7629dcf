#include "nyxfilesdk/animation/take_node_container.h"

#include "nyxfilesdk/animation/curve_node.h"
#include "nyxfilesdk/animation/take_node.h"

namespace nyxsdk_cm_infra
{

// Takes come with the channels that they are made of. Until then an object has none, and this file gives
// derived classes what they link against.

NYX_REGISTER_CLASS(KNyxTakeNodeContainer)

KNyxTakeNode::~KNyxTakeNode() = default;

KNyxTakeNodeContainer::KNyxTakeNodeContainer(KNyxSdkManager& manager, const char* name, KError* error)
    : KNyxObject(manager, name), mError(error)
{}

KNyxTakeNodeContainer::~KNyxTakeNodeContainer() = default;

KNyxTakeNodeContainer& KNyxTakeNodeContainer::operator=(const KNyxTakeNodeContainer& other)
{
    KNyxObject::operator=(other);
    return *this;
}

void KNyxTakeNodeContainer::Construct(const KNyxObject* from) { KNyxObject::Construct(from); }

void KNyxTakeNodeContainer::Destruct(bool recursive, bool dependents)
{
    KNyxObject::Destruct(recursive, dependents);
}

bool KNyxTakeNodeContainer::SetCurrentTakeNode(const char*) { return false; }

bool KNyxTakeNodeContainer::SetCurrentTakeNode(int) { return false; }

bool KNyxTakeNodeContainer::GetAnimationInterval(KTime&, KTime&) { return false; }

bool KNyxTakeNodeContainer::PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property)
{
    return KNyxObject::PropertyNotify(kind, property);
}

void KNyxTakeNodeContainer::PropertyRemoved(KNyxProperty*) {}

} // namespace nyxsdk_cm_infra
