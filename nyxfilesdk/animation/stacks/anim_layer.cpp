#include "nyxfilesdk/animation/stacks/anim_layer.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxAnimLayer)

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    // member                                                   name                        type       default
    {PropertyMember<&KNyxAnimLayer::Label>,                    "Label",                    &DTString, "Layer"},
    {PropertyMember<&KNyxAnimLayer::Weight>,                   "Weight",                   &DTDouble, 1.0},
    {PropertyMember<&KNyxAnimLayer::Mute>,                     "Mute",                     &DTBool,   false},
    {PropertyMember<&KNyxAnimLayer::Solo>,                     "Solo",                     &DTBool,   false},
    {PropertyMember<&KNyxAnimLayer::Lock>,                     "Lock",                     &DTBool,   false},
    {PropertyMember<&KNyxAnimLayer::Color>,                    "Color",                    &DTColor3, {0.8, 0.8, 0.8}},
    {PropertyMember<&KNyxAnimLayer::BlendMode>,                "BlendMode",                &DTEnum,   0},
    {PropertyMember<&KNyxAnimLayer::RotationAccumulationMode>, "RotationAccumulationMode", &DTEnum,   0},
    {PropertyMember<&KNyxAnimLayer::ScaleAccumulationMode>,    "ScaleAccumulationMode",    &DTEnum,   0},
};
// clang-format on

bool KNyxAnimLayer::ConstructProperties(bool forceSet)
{
    KNyxCollection::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxAnimLayer& KNyxAnimLayer::operator=(const KNyxAnimLayer& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxAnimLayer::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

void KNyxAnimLayer::Reset() { ResetFromTable(*this, kProperties); }

KNyxAnimCurveNode* KNyxAnimLayer::CreateCurveNode(KNyxProperty* property)
{
    if (!property || !property->GetFlag(eFlagAnimatable))
        return nullptr;
    KNyxAnimCurveNode* node = KNyxAnimCurveNode::CreateTypedCurveNode(*property, GetScene());
    if (node) {
        AddMember(node);
        property->ModifyFlag(eFlagAnimated, true);
        property->ConnectSrcObject(node);
    }
    return node;
}

} // namespace nyxsdk_cm_infra
