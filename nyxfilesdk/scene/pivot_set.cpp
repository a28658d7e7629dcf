/*
 * Moves a node's pivots and limits between its properties, its two optional pivot sets and its
 * transform, in both directions. The tables kPivots and kLimits pair properties with members or
 * setters, so the functions loop over rows. Storage is lazy: an absent pivot set reads as
 * kDefaultPivots, and mTransform may point to a shared constant until EditTransform gives the node
 * its own copy. The source set is the one mirrored in that transform, so its setters write to both
 * places, while the destination set is loaded on request.
 */
#include "nyxfilesdk/scene/node_data.h"
#include "nyxfilesdk/scene/node_walk.h"

// The pivot sets and limits of nodes, and what carries them over from properties and back.

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

namespace
{

using KVectorMember = KVectorProperty KNyxNode::*;
using KBoolMember = KBoolProperty KNyxNode::*;

struct KPivotRow
{
    KVectorMember property;
    void (*load)(KQZTransform&, const KNyxVector4& vector); // null: concerns the attribute alone
};

// clang-format off
/// By KNyxNode::EPivot.
constexpr KPivotRow kPivots[] = {
    {&KNyxNode::RotationOffset,       [](KQZTransform& t, const KNyxVector4& v) { t.SetROffset(KgeTVector(v)); }},
    {&KNyxNode::RotationPivot,        [](KQZTransform& t, const KNyxVector4& v) { t.SetRPivot(KgeTVector(v)); }},
    {&KNyxNode::PreRotation,          [](KQZTransform& t, const KNyxVector4& v) { t.SetPreRM(KgeRVector(v)); }},
    {&KNyxNode::PostRotation,         [](KQZTransform& t, const KNyxVector4& v) { t.SetPostRM(KgeRVector(v)); }},
    {&KNyxNode::ScalingOffset,        [](KQZTransform& t, const KNyxVector4& v) { t.SetSOffset(KgeTVector(v)); }},
    {&KNyxNode::ScalingPivot,         [](KQZTransform& t, const KNyxVector4& v) { t.SetSPivot(KgeTVector(v)); }},
    {&KNyxNode::GeometricTranslation, nullptr},
    {&KNyxNode::GeometricRotation,    nullptr},
    {&KNyxNode::GeometricScaling,     nullptr},
};
// Rows, EPivot and KNyxNodePivot::mVectors share one index, so a new pivot must be added at the
// same place in each.
constexpr int kPivotCount = int(std::size(kPivots));

struct KLimitRow
{
    KNyxLimits KNyxNodeLimits::*limits;
    void (KNyxNodeLimits::*setActive)(bool);
    bool (KNyxNodeLimits::*getActive)() const;
    KBoolMember active;
    KBoolMember minSwitches[3], maxSwitches[3];
    KVectorMember min, max;
    double defaultMax; // of each component; the minimum's is 0
};

// Builds a row by pasting the kind into member names, in the field order of KLimitRow.
// KIND(Scaling, 1) yields mScalingLimits, SetScalingLimitActive, ScalingActive, ScalingMinX and so
// on, so a new kind must follow this naming throughout.
#define KIND(Kind, defaultMax)                                                                                           \
    {&KNyxNodeLimits::m##Kind##Limits,                                                                       \
     &KNyxNodeLimits::Set##Kind##LimitActive, &KNyxNodeLimits::Get##Kind##LimitActive,                       \
     &KNyxNode::Kind##Active,                                                                                \
     {&KNyxNode::Kind##MinX, &KNyxNode::Kind##MinY, &KNyxNode::Kind##MinZ},                                  \
     {&KNyxNode::Kind##MaxX, &KNyxNode::Kind##MaxY, &KNyxNode::Kind##MaxZ},                                  \
     &KNyxNode::Kind##Min, &KNyxNode::Kind##Max, defaultMax}
// A maximum of (1, 1, 1) therefore counts as unset for scaling, but as a limit that was set for
// translation and rotation.
constexpr KLimitRow kLimits[] = {KIND(Translation, 0), KIND(Rotation, 0), KIND(Scaling, 1)};
#undef KIND
// clang-format on

const KNyxNodePivot kDefaultPivots;

bool IsDefault(int pivot, const KNyxVector4& value)
{
    return KgeVectorCompare(value, kDefaultPivots.mVectors[pivot], 0) == 0;
}

/// Whether no pivot was set in the properties.
bool HasDefaultPivots(const KNyxNode& node)
{
    for (int i = 0; i < kPivotCount; ++i) {
        if (!IsDefault(i, (node.*kPivots[i].property).Get()))
            return false;
    }
    return node.RotationOrder.Get() == eEulerXYZ && !node.RotationSpaceForLimitOnly.Get() &&
           !node.QuaternionInterpolate.Get();
}

bool IsOn(const KNyxNode& node, KBoolMember property) { return (node.*property).Get(); }

/// Whether no limit was set in the properties.
bool HasDefaultLimits(const KNyxNode& node)
{
    for (const KLimitRow& row : kLimits) {
        if (IsOn(node, row.active) || (node.*row.min).Get() != nyxVectorTemplate3<double>(0) ||
            (node.*row.max).Get() != nyxVectorTemplate3<double>(row.defaultMax))
            return false;
        for (int axis = 0; axis < 3; ++axis) {
            if (IsOn(node, row.minSwitches[axis]) || IsOn(node, row.maxSwitches[axis]))
                return false;
        }
    }
    return true;
}

void SetLimitsFromProperties(KNyxNode& node)
{
    for (const KLimitRow& row : kLimits) {
        KNyxNodeLimits& all = node.GetLimits();
        KNyxLimits& limits = all.*row.limits;
        (all.*row.setActive)(IsOn(node, row.active));
        limits.SetLimitMinActive(IsOn(node, row.minSwitches[0]), IsOn(node, row.minSwitches[1]),
                                 IsOn(node, row.minSwitches[2]));
        limits.SetLimitMaxActive(IsOn(node, row.maxSwitches[0]), IsOn(node, row.maxSwitches[1]),
                                 IsOn(node, row.maxSwitches[2]));
        limits.SetLimitMin((node.*row.min).Get());
        limits.SetLimitMax((node.*row.max).Get());
    }
}

// Overwrites the pivot part of the transform with the given set, defaults included. Of the nine
// rows, the six with a loader reach the transform; the three geometric ones and mUseQuaternion
// stay in the set.
void LoadPivots(KQZTransform& transform, const KNyxNodePivot& pivots)
{
    for (int i = 0; i < kPivotCount; ++i) {
        if (kPivots[i].load)
            kPivots[i].load(transform, pivots.mVectors[i]);
    }
    transform.GetRotationSpace().GetRotationOrder().SetOrder(GetRotationOrderCode(pivots.mRotationOrder));
    transform.SetRotationSpaceForLimitOnly(pivots.mRotationSpaceForLimitOnly);
}

} // namespace

const KNodeTransform KNyxNodeData::kNewTransform(nullptr);
// A node with default limits and no transform of its own is pointed here by
// UpdatePivotsAndLimitsFromProperties. It belongs to no node, hence the null.
const KNodeTransform KNyxNodeData::kReadTransform(nullptr, KNyxVector4(0, 0, 0));

const KNyxNodePivot& KNyxNodeData::GetPivots(KNyxNode::EPivotSet set) const
{
    return mPivots[set] ? *mPivots[set] : kDefaultPivots;
}

KNyxNodePivot& KNyxNodeData::EditPivots(KNyxNode::EPivotSet set) { return Make(mPivots[set]); }

KQZTransform KNyxNodeData::GetTransform(KNyxNode::EPivotSet set) const
{
    // This copy already contains the source pivots, because the setters load them as they change;
    // another set has to be loaded over them.
    KQZTransform transform = GetTransform();
    if (set != KNyxNode::eSourceSet)
        LoadPivots(transform, GetPivots(set));
    return transform;
}

// The first call copies the transform value in use so far and redirects mTransform. Later calls
// return the same object, so references into it stay valid as long as mOwnTransform is kept.
KNodeTransform& KNyxNodeData::EditTransform(KNyxNode& node)
{
    if (!mOwnTransform) {
        mOwnTransform = std::make_unique<KNodeTransform>(&node);
        mOwnTransform->mTransform = GetTransform();
        mTransform = mOwnTransform.get();
    }
    return *mOwnTransform;
}

// Pivot sets are cloned, and one that is absent in the other node is dropped here. If neither node
// owns a transform, both point at a shared constant, so copying the pointer is enough.
void KNyxNodeData::CopyTransform(const KNyxNodeData& other, KNyxNode& node)
{
    for (int set = 0; set < 2; ++set)
        mPivots[set] = other.mPivots[set] ? std::make_unique<KNyxNodePivot>(*other.mPivots[set]) : nullptr;
    // Callers may hold the limits of this node's own transform, which so stays where it is.
    if (mOwnTransform || other.mOwnTransform)
        EditTransform(node).mTransform = other.GetTransform();
    else
        mTransform = other.mTransform;
}

const KNyxVector4& KNyxNode::GetPivot(EPivotSet set, EPivot pivot) const
{
    return mData->GetPivots(set).mVectors[pivot];
}

void KNyxNode::SetPivot(EPivotSet set, EPivot pivot, const KNyxVector4& value)
{
    // A default for an absent set changes nothing a reader could see, so it costs neither storage
    // nor an edit stamp. Once the set exists, defaults must be stored, since they may replace
    // another value.
    if (!mData->mPivots[set] && IsDefault(pivot, value))
        return;
    mData->EditPivots(set).mVectors[pivot] = value;
    if (set == eSourceSet && kPivots[pivot].load)
        kPivots[pivot].load(*GetQZTransform(), value);
    RaiseEditStamp();
}

void KNyxNode::SetRotationOrder(EPivotSet set, ERotationOrder order)
{
    if (!mData->mPivots[set] && order == eEulerXYZ)
        return;
    mData->EditPivots(set).mRotationOrder = order;
    if (set == eSourceSet)
        GetQZTransform()->GetRotationSpace().GetRotationOrder().SetOrder(GetRotationOrderCode(order));
    RaiseEditStamp();
}

void KNyxNode::GetRotationOrder(EPivotSet set, ERotationOrder& order) const
{
    order = mData->GetPivots(set).mRotationOrder;
}

void KNyxNode::SetUseRotationSpaceForLimitOnly(EPivotSet set, bool on)
{
    mData->EditPivots(set).mRotationSpaceForLimitOnly = on;
    if (set == eSourceSet)
        GetQZTransform()->SetRotationSpaceForLimitOnly(on);
    RaiseEditStamp();
}

bool KNyxNode::GetUseRotationSpaceForLimitOnly(EPivotSet set) const
{
    return mData->GetPivots(set).mRotationSpaceForLimitOnly;
}

void KNyxNode::SetUseQuaternionForInterpolation(EPivotSet set, bool on)
{
    mData->EditPivots(set).mUseQuaternion = on;
}

bool KNyxNode::GetUseQuaternionForInterpolation(EPivotSet set) const
{
    return mData->GetPivots(set).mUseQuaternion;
}

void KNyxNode::SetPivotState(EPivotSet set, EPivotState state)
{
    // Other states are ignored; Reset is what returns a set to ePivotsUnused.
    if (state == ePivotsUsed)
        mData->mSettings.mPivotStates[set] = state;
}

void KNyxNode::GetPivotState(EPivotSet set, EPivotState& state) const
{
    state = mData->mSettings.mPivotStates[set];
}

void KNyxNode::PivotSetToQZTransform(EPivotSet set)
{
    // With neither a set nor its own transform, the node has nothing to load, and GetQZTransform
    // would needlessly create one. With its own transform but no set, the defaults are loaded over
    // earlier pivots, which Reset relies on.
    if (mData->mOwnTransform || mData->mPivots[set])
        LoadPivots(*GetQZTransform(), mData->GetPivots(set));
    RaiseEditStamp();
}

void KNyxNode::Reset()
{
    for (EPivotSet set : {eSourceSet, eDestinationSet}) {
        mData->mPivots[set] = nullptr;
        mData->mSettings.mPivotStates[set] = ePivotsUnused;
    }
    // Must follow the loop: with the source set gone, the defaults are what gets loaded.
    PivotSetToQZTransform(eSourceSet);
}

void KNyxNode::ResetPivotSet(EPivotSet set)
{
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();) {
        node->mData->mPivots[set] = nullptr;
        if (set == eSourceSet)
            node->PivotSetToQZTransform(set);
    }
}

KQZTransform* KNyxNode::GetQZTransform()
{
    // The inherit type is refreshed on each call, because SetTransformationInheritType changes the
    // property alone.
    KQZTransform& transform = mData->EditTransform(*this).mTransform;
    transform.SetInheritType(InheritType.Get());
    return &transform;
}

// Const for callers, yet it may create the node's own transform, since the returned limits can be
// edited. Code that just reads can use mTransform->mLimits, as UpdatePropertiesFromPivotsAndLimits
// does.
KNyxNodeLimits& KNyxNode::GetLimits() const
{
    return mData->EditTransform(const_cast<KNyxNode&>(*this)).mLimits;
}

void KNyxNode::SetRotationActive(bool active)
{
    GetLimits().SetRotationLimitActive(active);
    RotationActive.Set(active);
}

void KNyxNode::SetTransformationInheritType(ETransformInheritType type)
{
    InheritType.Set(type); // the transform takes it from there
}

void KNyxNode::UpdatePivotsAndLimitsFromProperties()
{
    if (!HasDefaultPivots(*this)) {
        // If the node has no source set and PostRotation alone differs from its default, SetPivot
        // skips rows 0 to 2, creates the set at row 3 and then stores rows 4 to 8 as defaults.
        for (int i = 0; i < kPivotCount; ++i)
            SetPivot(eSourceSet, EPivot(i), (this->*kPivots[i].property).Get());
        SetRotationOrder(eSourceSet, RotationOrder.Get());
        SetUseRotationSpaceForLimitOnly(eSourceSet, RotationSpaceForLimitOnly.Get());
        SetUseQuaternionForInterpolation(eSourceSet, QuaternionInterpolate.Get());
        // The properties describe one set, so a destination set from before is dropped.
        mData->mPivots[eDestinationSet] = nullptr;
    }

    // Has to come after the pivots: setting those gives the node its own transform, and then the
    // limits are written even if they are defaults, because that transform may hold older ones.
    if (!mData->mOwnTransform && HasDefaultLimits(*this))
        mData->mTransform = &KNyxNodeData::kReadTransform;
    else
        SetLimitsFromProperties(*this);
}

void KNyxNode::UpdatePropertiesFromPivotsAndLimits()
{
    for (int i = 0; i < kPivotCount; ++i)
        SetVector(this->*kPivots[i].property, GetPivot(eSourceSet, EPivot(i)));
    ERotationOrder order;
    GetRotationOrder(eSourceSet, order);
    RotationOrder.Set(order);
    RotationSpaceForLimitOnly.Set(GetUseRotationSpaceForLimitOnly(eSourceSet));
    QuaternionInterpolate.Set(GetUseQuaternionForInterpolation(eSourceSet));

    for (const KLimitRow& row : kLimits) {
        const KNyxNodeLimits& all = mData->mTransform->mLimits;
        const KNyxLimits& limits = all.*row.limits;
        auto set = [this](const KBoolMember* properties, const bool* values) {
            for (int axis = 0; axis < 3; ++axis)
                (this->*properties[axis]).Set(values[axis]);
        };
        // Reused for both ends, so each reading must reach its properties before the next one.
        bool isOn[3];
        (this->*row.active).Set((all.*row.getActive)());
        limits.GetLimitMinActive(isOn[0], isOn[1], isOn[2]);
        set(row.minSwitches, isOn);
        SetVector(this->*row.min, limits.GetLimitMin());
        limits.GetLimitMaxActive(isOn[0], isOn[1], isOn[2]);
        set(row.maxSwitches, isOn);
        SetVector(this->*row.max, limits.GetLimitMax());
    }
}

} // namespace nyxsdk_cm_infra
