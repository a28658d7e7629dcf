/*
 * Binds the members of the single chain IK constraint to named properties, adds its pole vector
 * objects and tells whether a node is the effector of such a chain. Pole vector objects get their
 * weights through AddWeighted, in the same way as the sources of other constraints.
 */
#include "nyxfilesdk/scene/constraints/constraint_ik.h"

#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxConstraintSingleChainIK)

namespace
{

using Chain = KNyxConstraintSingleChainIK;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&Chain::Active>,            "Active",             &DTBool,    true},
    {PropertyMember<&Chain::Lock>,              "Lock",               &DTBool,    false},
    {PropertyMember<&Chain::FirstJoint>,        "First Joint",        &DTReferenceObject},
    {PropertyMember<&Chain::EndJoint>,          "End Joint",          &DTReferenceObject},
    {PropertyMember<&Chain::Effector>,          "Effector",           &DTReferenceObject},
    {PropertyMember<&Chain::PoleVectorObjects>, "Pole Vector Object", &DTReferenceObject},
    {PropertyMember<&Chain::SolverType>,        "SolverType",         &DTEnum},
    {PropertyMember<&Chain::PoleVectorType>,    "PoleVectorType",     &DTEnum},
    {PropertyMember<&Chain::EvaluateTSAnim>,    "EvaluateTSAnim",     &DTEnum},
    {PropertyMember<&Chain::PoleVector>,        "PoleVector",         &DTDouble3, {0, 1, 0}, eFlagsAnimated},
    {PropertyMember<&Chain::Twist>,             "Twist",              &DTDouble,  0,         eFlagsAnimated},
    {PropertyMember<&Chain::Weight>,            "Weight",             &DTWeight,  100,       eFlagsAnimated},
};
// clang-format on

} // namespace

bool KNyxConstraintSingleChainIK::ConstructProperties(bool forceSet)
{
    return ConstructFromTable(*this, kProperties, forceSet);
}

// Null is ignored here, whereas in the setters of the joints and the effector it takes the object
// away.
void KNyxConstraintSingleChainIK::AddPoleVectorObject(KNyxObject* object, double weight)
{
    if (object)
        AddWeighted(PoleVectorObjects, *object, weight);
}

bool KNyxConstraintUtils::IsNodeSingleChainIKEffector(KNyxNode* node)
{
    // The effector is a source of the chain's property, so the chain is found among the node's
    // destinations. Being connected is not enough: a pole vector object leads to its chain in the
    // same way, hence the comparison with the effector. A null node ends the loop at once and
    // gives false.
    for (int i = 0; node && i < node->GetDstPropertyCount(); ++i) {
        const auto* chain = KNyxCast<KNyxConstraintSingleChainIK>(node->GetDstProperty(i).GetNyxObject());
        if (chain && chain->GetEffectorObject() == node)
            return true;
    }
    return false;
}

} // namespace nyxsdk_cm_infra
