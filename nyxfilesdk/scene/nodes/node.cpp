/*
 * Implements a scene node: its table of properties, its place in the hierarchy, its targets and
 * its links to characters and poses. Children are source connections, so AddChild and RemoveChild
 * work by connecting and disconnecting, and ConnecNotify checks the resulting events and refuses
 * cycles. Recursive counts and searches run on the node walk, which is implemented here too.
 * Destruct must detach characters and poses before the base class ends the object, because they
 * refer to the node by plain pointers.
 */
#include "nyxfilesdk/scene/nodes/node.h"

#include "nyxfilesdk/geometry/layers/layer_container.h"
#include "nyxfilesdk/geometry/layers/material_indices.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

namespace
{

// An error id is the position of its text, so the order has to agree with the error enumeration of
// the class.
constexpr const char* kErrors[] = {
    "Take node error",
    "Node name clash",
    "Material name clash",
    "Texture name clash",
    "Video name clash",
    "Target node is not a child of this object",
    "Operation with a target of the entity would generate a cyclic graph",
    "Index out of range",
    "Attribute not connected",
};

// clang-format off
#define P(Name, ...) {PropertyMember<&KNyxNode::Name>, #Name, __VA_ARGS__}
// P makes the property's name from the member's name, so renaming a member also renames the
// property. The three local transform rows are written out because their names contain a space.
// After the type come the default value, the flags and, for enumerations, the texts, whose order
// gives the numeric values. Scalings and upper scaling limits need the default 1, where a 0 would
// flatten the node.
constexpr KNyxPropertyRow kProperties[] = {
    P(QuaternionInterpolate,       &DTBool),
    P(RotationOffset,              &DTDouble3),
    P(RotationPivot,               &DTDouble3),
    P(ScalingOffset,               &DTDouble3),
    P(ScalingPivot,                &DTDouble3),
    P(TranslationActive,           &DTBool),
    P(TranslationMin,              &DTDouble3),
    P(TranslationMax,              &DTDouble3),
    P(TranslationMinX,             &DTBool),
    P(TranslationMinY,             &DTBool),
    P(TranslationMinZ,             &DTBool),
    P(TranslationMaxX,             &DTBool),
    P(TranslationMaxY,             &DTBool),
    P(TranslationMaxZ,             &DTBool),
    P(RotationOrder,               &DTEnum,            0, eFlagNone,
      "Euler XYZ|Euler XZY|Euler YZX|Euler YXZ|Euler ZXY|Euler ZYX|Spheric XYZ"),
    P(RotationSpaceForLimitOnly,   &DTBool),
    P(RotationStiffnessX,          &DTDouble),
    P(RotationStiffnessY,          &DTDouble),
    P(RotationStiffnessZ,          &DTDouble),
    P(AxisLen,                     &DTDouble,          10),
    P(PreRotation,                 &DTDouble3),
    P(PostRotation,                &DTDouble3),
    P(RotationActive,              &DTBool),
    P(RotationMin,                 &DTDouble3),
    P(RotationMax,                 &DTDouble3),
    P(RotationMinX,                &DTBool),
    P(RotationMinY,                &DTBool),
    P(RotationMinZ,                &DTBool),
    P(RotationMaxX,                &DTBool),
    P(RotationMaxY,                &DTBool),
    P(RotationMaxZ,                &DTBool),
    P(InheritType,                 &DTEnum,            0, eFlagNone, "RrSs|RSrs|Rrs"),
    P(ScalingActive,               &DTBool),
    P(ScalingMin,                  &DTDouble3),
    P(ScalingMax,                  &DTDouble3,         {1, 1, 1}),
    P(ScalingMinX,                 &DTBool),
    P(ScalingMinY,                 &DTBool),
    P(ScalingMinZ,                 &DTBool),
    P(ScalingMaxX,                 &DTBool),
    P(ScalingMaxY,                 &DTBool),
    P(ScalingMaxZ,                 &DTBool),
    P(GeometricTranslation,        &DTDouble3),
    P(GeometricRotation,           &DTDouble3),
    P(GeometricScaling,            &DTDouble3,         {1, 1, 1}),
    P(MinDampRangeX,               &DTDouble),
    P(MinDampRangeY,               &DTDouble),
    P(MinDampRangeZ,               &DTDouble),
    P(MaxDampRangeX,               &DTDouble),
    P(MaxDampRangeY,               &DTDouble),
    P(MaxDampRangeZ,               &DTDouble),
    P(MinDampStrengthX,            &DTDouble),
    P(MinDampStrengthY,            &DTDouble),
    P(MinDampStrengthZ,            &DTDouble),
    P(MaxDampStrengthX,            &DTDouble),
    P(MaxDampStrengthY,            &DTDouble),
    P(MaxDampStrengthZ,            &DTDouble),
    P(PreferedAngleX,              &DTDouble),
    P(PreferedAngleY,              &DTDouble),
    P(PreferedAngleZ,              &DTDouble),
    P(LookAtProperty,              &DTReferenceObject),
    P(UpVectorProperty,            &DTReferenceObject),
    P(Show,                        &DTBool,            true),
    P(NegativePercentShapeSupport, &DTBool,            true),
    P(DefaultAttributeIndex,       &DTInteger,         -1),
    {PropertyMember<&KNyxNode::LclTranslation>, "Lcl Translation", &DTLocalTranslation, {},        eFlagAnimatable | eFlagAnimated},
    {PropertyMember<&KNyxNode::LclRotation>,    "Lcl Rotation",    &DTLocalRotation,    {},        eFlagAnimatable | eFlagAnimated},
    {PropertyMember<&KNyxNode::LclScaling>,     "Lcl Scaling",     &DTLocalScaling,     {1, 1, 1}, eFlagAnimatable | eFlagAnimated},
    P(Visibility,                  &DTVisibility,      1, eFlagAnimatable | eFlagAnimated),
};
#undef P
// clang-format on

void SetTriple(KNumberProperty& x, KNumberProperty& y, KNumberProperty& z, const KNyxVector4& value)
{
    // The fourth component has no property to go to and is dropped. GetTriple gives 0 for it.
    x.Set(value[0]);
    y.Set(value[1]);
    z.Set(value[2]);
}

KNyxVector4 GetTriple(const KNumberProperty& x, const KNumberProperty& y, const KNumberProperty& z)
{
    return {x.Get(), y.Get(), z.Get(), 0};
}

/// Whether the object is being destroyed, or will be together with others.
bool IsEnding(KNyxObject& object)
{
    const KNyxObjectInternal& internal = KNyxObjectInternal::Of(object);
    // A place of 0 or more means that the object is waiting to be destroyed with others.
    return internal.mIsDying || internal.mPlaceInWaiting >= 0;
}

/// Lets the default attribute stay the same one when another leaves. That before it takes its place.
void PrepareLeave(KNyxNode& node, const KNyxNodeAttribute& attribute)
{
    const int defaultIndex = node.GetDefaultNodeAttributeIndex(); // a file may say anything
    // The search runs from the default index down, so an attribute behind the default one is not
    // found and changes nothing. The start is clamped to the last attribute: an index of 9 among 3
    // attributes begins at 2.
    int index = std::min(defaultIndex, node.GetNodeAttributeCount() - 1);
    while (index >= 0 && node.GetNodeAttributeByIndex(index) != &attribute)
        --index;
    // With attributes A, B, C and default 2, the leaving of B sets the default to 1, where C will
    // then be. If C itself leaves, B becomes the default. A default of 0 stays, and the next
    // attribute moves up to it.
    if (index >= 0 && defaultIndex > 0)
        node.DefaultAttributeIndex.Set(defaultIndex - 1);
}

} // namespace

NYX_REGISTER_CLASS(KNyxNode)

KNyxNode* KNyxNodeWalk::Next()
{
    // The children of the last node are fetched only now, so that the caller can skip them first
    // and so that changes it made to them are seen.
    if (mLast) {
        // The last entry is taken first, so the children are put in backwards to come out in their
        // own order. The whole walk gives a parent before its children and one branch after the
        // other.
        for (int i = mLast->GetChildCount() - 1; i >= 0; --i)
            mWaiting.emplace_back(mLast->GetChild(i), mDepth + 1);
        mLast = nullptr;
    }
    while (!mWaiting.empty() && !mLast) {
        auto [next, depth] = mWaiting.back();
        mWaiting.pop_back();
        mDepth = depth;
        // A waiting node may have been destroyed since it was put in, so this check has to come
        // before any call on it.
        if (KEndingGuard::HasEnded(next))
            continue;
        // A node with several parents can be reached more than once and is given only the first
        // time. Nodes with a single parent skip the set, which keeps it small.
        if (next->GetDstObjectCount<KNyxNode>() <= 1 || mShared.insert(next).second)
            mLast = next;
    }
    return mLast;
}

// The base class is constructed before mError and gets no more than its address, so it must not
// use the error object during its own construction.
KNyxNode::KNyxNode(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, int(std::size(kErrors)))
{}

KNyxNode::~KNyxNode() = default;

void KNyxNode::Construct(const KNyxObject* from)
{
    KNyxTakeNodeContainer::Construct(from);
    // Only a node that is not made from another node is set to visible here.
    if (!KNyxCast<KNyxNode>(from))
        SetVisibility(true);
    mShadingMode = eShadingY;
}

bool KNyxNode::ConstructProperties(bool forceSet)
{
    KNyxTakeNodeContainer::ConstructProperties(forceSet);
    const bool result = ConstructFromTable(*this, kProperties, forceSet);
    // The node starts to listen to its property page after the table's rows are in place, so that
    // the members exist when a change is reported.
    GetPropertyHandle().GetPage()->SetListener(this);
    return result;
}

void KNyxNode::Destruct(bool recursive, bool dependents)
{
    // The slots are cleared directly and not through the node's own link methods, so the list does
    // not change while the loop runs over it.
    for (const KNyxLinkToCharacter& link : KNyxNodeData::Of(*this).mCharacterLinks)
        link.mCharacter->GetSlot(ECharacterSlot(link.mType), link.mId, link.mSubId) = nullptr;
    // The loop relies on RemoveNode to take the pose out of mPoses and would not end otherwise. It
    // asks for the last entry anew each time, because the list shrinks under it.
    while (mData && !mData->mPoses.empty())
        mData->mPoses.back()->RemoveNode(this);
    KNyxTakeNodeContainer::Destruct(recursive, dependents);
}

// Hierarchy

KNyxNode* KNyxNode::GetParent() const { return mParent; }

bool KNyxNode::AddChild(KNyxNode* child)
{
    if (!child)
        return false;
    // This comes before the child leaves its old parent, so a refused child keeps its place.
    if (IsSameOrAbove(*child, *this, ClassId)) {
        mError.SetLastErrorID(eCyclicGraph);
        return false;
    }
    const KEndingGuard guard; // one of a host may end itself, or this, when it loses its parent
    const KNyxWeakPointer<KNyxNode> kept = child;
    // A node has one parent at a time, so the old connection goes first. The child may end with
    // it, which is why the weak pointer is asked before each later use.
    if (KNyxNode* parent = child->GetParent())
        parent->RemoveChild(child);
    // This covers a child that is still connected here after it left the parent it named, so that
    // it is not connected twice.
    if (kept && IsConnectedSrcObject(child))
        RemoveChild(child);
    return kept && ConnectSrcObject(child);
}

KNyxNode* KNyxNode::RemoveChild(KNyxNode* child)
{
    if (child)
        DisconnectSrcObject(child);
    // The pointer comes back whether or not the node was a child, so the result does not tell if
    // anything was removed.
    return child;
}

int KNyxNode::GetChildCount(bool recursive) const
{
    if (!recursive)
        return GetSrcObjectCount<KNyxNode>();
    // For a node with two children, one of which has a child, the walk gives 4 nodes and the count
    // is 3. A node that is reached through several parents counts once.
    int count = -1; // the walk begins with the node itself
    for (KNyxNodeWalk walk(const_cast<KNyxNode&>(*this)); walk.Next();)
        ++count;
    return count;
}

KNyxNode* KNyxNode::GetChild(int index) const { return GetSrcObject<KNyxNode>(index); }

KNyxNode* KNyxNode::FindChild(const char* name, bool recursive, bool initialName) const
{
    KNyxNodeWalk walk(const_cast<KNyxNode&>(*this));
    // The first step gives the node itself, which is not one of its children.
    walk.Next();
    while (KNyxNode* node = walk.Next()) {
        // The first match in walk order wins. In a recursive search, a match below the first child
        // comes before a match that is the second child itself.
        if (KString::ViewOf(name) == (initialName ? node->GetInitialName() : node->GetName()))
            return node;
        // Skipping below each child keeps the search to the direct children.
        if (!recursive)
            walk.SkipChildren();
    }
    return nullptr;
}

void KNyxNode::AddChildName(const char* name) { KNyxNodeData::Edit(*this).mChildNames.push_back(name); }

const char* KNyxNode::GetChildName(unsigned int index) const
{
    // The text belongs to the stored name and must not be used after the list of names has
    // changed. An index past the end gives null.
    return index < GetChildNameCount() ? KNyxNodeData::Of(*this).mChildNames[index].Buffer() : nullptr;
}

unsigned int KNyxNode::GetChildNameCount() const
{
    return unsigned(KNyxNodeData::Of(*this).mChildNames.size());
}

bool KNyxNode::ConnecNotify(const KNyxConnectEvent& event)
{
    // Only connections between whole objects count here. If a single property is involved on
    // either side, the source stays null and the casts below find nothing.
    KNyxObject* source = event.GetDst() == GetRootProperty() && event.GetSrc().IsRoot()
                             ? event.GetSrc().GetNyxObject()
                             : nullptr;
    // A request comes before the connection is made and can still be refused. The check repeats
    // the one in AddChild, because objects can also be connected without it.
    if (event.GetType() == eConnectRequest) {
        const KNyxNode* child = KNyxCast<KNyxNode>(source);
        if (child && IsSameOrAbove(*child, *this, ClassId)) {
            mError.SetLastErrorID(eCyclicGraph);
            return false;
        }
    } else if (KNyxCast<KNyxSurfaceMaterial>(source)) {
        // A node that is about to go needs no record of its material changes.
        if (!IsEnding(*this))
            NoteMaterialChange(*this, *source, event.GetType());
    } else if (event.GetType() == eConnecting || event.GetType() == eDisconnecting) {
        const auto* attribute = KNyxCast<KNyxNodeAttribute>(source);
        // Material indices are settled before the geometry's connection to the node changes.
        if (const auto* geometry = KNyxCast<KNyxLayerContainer>(source); geometry && !IsEnding(*source))
            ForEachMaterialIndices(*geometry, &KMaterialIndices::Settle);
        // The attribute must still be in the node's list at this point, since PrepareLeave looks
        // up its index there.
        if (attribute && event.GetType() == eDisconnecting)
            PrepareLeave(*this, *attribute);
    }
    return KNyxTakeNodeContainer::ConnecNotify(event);
}

int KNyxNode::GetUpdateId(eNyxUpdateIdType type) const
{
    unsigned int sum = unsigned(KNyxTakeNodeContainer::GetUpdateId(type)); // may wrap around
    if (type == eUpdateIdDependency) {
        // Each ancestor's own id is added through the base class. Calling the override would add
        // the ancestors' ancestors again: own ids of 3, 5 and 7 from the node upwards give 15
        // here, but would give 22 that way.
        for (const KNyxNode* node = GetParent(); node; node = node->GetParent())
            sum += unsigned(node->KNyxTakeNodeContainer::GetUpdateId(type));
    }
    return int(sum);
}

// Targets

void KNyxNode::SetTarget(KNyxNode* target) { LookAtProperty.SetSrcObject(target); }

KNyxNode* KNyxNode::GetTarget() const { return LookAtProperty.GetSrcObject<KNyxNode>(); }

void KNyxNode::SetTargetUp(KNyxNode* target) { UpVectorProperty.SetSrcObject(target); }

KNyxNode* KNyxNode::GetTargetUp() const { return UpVectorProperty.GetSrcObject<KNyxNode>(); }

void KNyxNode::SetPostTargetRotation(const KNyxVector4& rotation)
{
    KNyxNodeData::Edit(*this).mPostTargetRotation = rotation;
    // The rotation is not a property, so the stamp is raised here by hand to outdate what was
    // evaluated with the old value.
    RaiseEditStamp();
}

const KNyxVector4& KNyxNode::GetPostTargetRotation() const
{
    return KNyxNodeData::Of(*this).mPostTargetRotation;
}

void KNyxNode::SetTargetUpVector(const KNyxVector4& vector)
{
    KNyxNodeData::Edit(*this).mTargetUpVector = vector;
}

const KNyxVector4& KNyxNode::GetTargetUpVector() const { return KNyxNodeData::Of(*this).mTargetUpVector; }

// Display

void KNyxNode::SetVisibility(bool visible)
{
    // Two properties hold the visibility, a number that can be animated and a plain switch.
    // SetDefaultVisibility changes just the number.
    Visibility.Set(visible ? 1 : 0);
    Show.Set(visible);
}

void KNyxNode::SetDefaultVisibility(double visibility) { Visibility.Set(visibility); }

// Values in the forms that callers want

void KNyxNode::SetVector(KVectorProperty& property, const KNyxVector4& value)
{
    property.Set({value[0], value[1], value[2]});
}

KNyxVector4& KNyxNode::GetVector(const KVectorProperty& property, KNyxVector4& value)
{
    // With an invalid property the caller's value stays as it was, so it can be filled with a
    // default beforehand.
    if (property.IsValid())
        value = property.Get();
    return value;
}

// clang-format off
void KNyxNode::SetRotationStiffness(const KNyxVector4& v) { SetTriple(RotationStiffnessX, RotationStiffnessY, RotationStiffnessZ, v); }
void KNyxNode::SetMinDampRange(const KNyxVector4& v)      { SetTriple(MinDampRangeX, MinDampRangeY, MinDampRangeZ, v); }
void KNyxNode::SetMaxDampRange(const KNyxVector4& v)      { SetTriple(MaxDampRangeX, MaxDampRangeY, MaxDampRangeZ, v); }
void KNyxNode::SetMinDampStrength(const KNyxVector4& v)   { SetTriple(MinDampStrengthX, MinDampStrengthY, MinDampStrengthZ, v); }
void KNyxNode::SetMaxDampStrength(const KNyxVector4& v)   { SetTriple(MaxDampStrengthX, MaxDampStrengthY, MaxDampStrengthZ, v); }
void KNyxNode::SetPreferedAngle(const KNyxVector4& v)     { SetTriple(PreferedAngleX, PreferedAngleY, PreferedAngleZ, v); }
KNyxVector4 KNyxNode::GetRotationStiffness() const { return GetTriple(RotationStiffnessX, RotationStiffnessY, RotationStiffnessZ); }
KNyxVector4 KNyxNode::GetMinDampRange() const      { return GetTriple(MinDampRangeX, MinDampRangeY, MinDampRangeZ); }
KNyxVector4 KNyxNode::GetMaxDampRange() const      { return GetTriple(MaxDampRangeX, MaxDampRangeY, MaxDampRangeZ); }
KNyxVector4 KNyxNode::GetMinDampStrength() const   { return GetTriple(MinDampStrengthX, MinDampStrengthY, MinDampStrengthZ); }
KNyxVector4 KNyxNode::GetMaxDampStrength() const   { return GetTriple(MaxDampStrengthX, MaxDampStrengthY, MaxDampStrengthZ); }
KNyxVector4 KNyxNode::GetPreferedAngle() const     { return GetTriple(PreferedAngleX, PreferedAngleY, PreferedAngleZ); }
// clang-format on

// Characters

int KNyxNode::GetCharacterLinkCount() const { return int(KNyxNodeData::Of(*this).mCharacterLinks.size()); }

bool KNyxNode::GetCharacterLink(int index, KNyxCharacter** character, int* type, int* id, int* subId) const
{
    // When this fails, none of the outputs has been written.
    if (index < 0 || index >= GetCharacterLinkCount() || !character || !type || !id || !subId)
        return false;
    const KNyxLinkToCharacter& link = KNyxNodeData::Of(*this).mCharacterLinks[size_t(index)];
    *character = link.mCharacter;
    *type = link.mType;
    *id = link.mId;
    *subId = link.mSubId;
    return true;
}

int KNyxNode::FindCharacterLink(KNyxCharacter* character, int type, int id, int subId) const
{
    const std::vector<KNyxLinkToCharacter>& links = KNyxNodeData::Of(*this).mCharacterLinks;
    // All four fields have to match, and the first match counts. A null character gives -1 in any
    // case.
    auto found = std::find(links.begin(), links.end(), KNyxLinkToCharacter{character, type, id, subId});
    return character && found != links.end() ? int(found - links.begin()) : -1;
}

int KNyxNode::AddCharacterLink(KNyxCharacter* character, int type, int id, int subId)
{
    // There is no check for an equal link, so adding the same one twice gives two entries.
    KNyxNodeData::Edit(*this).mCharacterLinks.push_back({character, type, id, subId});
    return GetCharacterLinkCount() - 1;
}

int KNyxNode::RemoveCharacterLink(KNyxCharacter* character, int type, int id, int subId)
{
    // Removes one entry at most and returns the index it had, or -1. Links behind it move down by
    // one, so indices kept by a caller are outdated. The character's slot is not changed.
    int index = FindCharacterLink(character, type, id, subId);
    if (index >= 0)
        mData->mCharacterLinks.erase(mData->mCharacterLinks.begin() + index);
    return index;
}

} // namespace nyxsdk_cm_infra
