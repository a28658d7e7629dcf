/*
 * Keeps the two pivot sets and the limits of a node in step with its properties and its transform.
 * Nodes that were never written to own nothing: reads then answer from shared default pivots and
 * one of two shared transforms, and the first write makes a copy for the node. Writing to the
 * source set also updates that transform where the value concerns it, while the destination set is
 * only stored until PivotSetToQZTransform loads it. Two update methods copy between properties and
 * source set, driven by the row tables. The flag mIsSetApart tells them whether a setter has
 * changed the source set since both sides last agreed.
 */
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"

// The pivot sets and limits of nodes, and what carries them over from properties and back.

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

namespace
{

using KVectorMember = KVectorProperty KNyxNode::*;
using KBoolMember = KBoolProperty KNyxNode::*;

// Ties one pivot vector to its property and to the transform's setter for it. The row number is
// the EPivot value and also the index into mVectors, so the table must keep the order of the enum.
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
constexpr int kPivotCount = int(std::size(kPivots));

// Ties one kind of limits to the properties that mirror it, so that reading, writing and testing
// for defaults can share one loop. The switches are in the order X, Y, Z.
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

// Builds a row by pasting the kind into member names: KIND(Scaling, 1) takes mScalingLimits,
// SetScalingLimitActive, ScalingMinX and so on. A new kind therefore needs members named by the
// same pattern.
#define KIND(Kind, defaultMax)                                                                                           \
    {&KNyxNodeLimits::m##Kind##Limits,                                                                       \
     &KNyxNodeLimits::Set##Kind##LimitActive, &KNyxNodeLimits::Get##Kind##LimitActive,                       \
     &KNyxNode::Kind##Active,                                                                                \
     {&KNyxNode::Kind##MinX, &KNyxNode::Kind##MinY, &KNyxNode::Kind##MinZ},                                  \
     {&KNyxNode::Kind##MaxX, &KNyxNode::Kind##MaxY, &KNyxNode::Kind##MaxZ},                                  \
     &KNyxNode::Kind##Min, &KNyxNode::Kind##Max, defaultMax}
constexpr KLimitRow kLimits[] = {KIND(Translation, 0), KIND(Rotation, 0), KIND(Scaling, 1)};
#undef KIND
// clang-format on

const KNyxNodePivot kDefaultPivots;

// The comparison has a tolerance of 0, so even a tiny deviation counts as a set pivot.
bool IsDefault(int pivot, const KNyxVector4& value)
{
    return KgeVectorCompare(value, kDefaultPivots.mVectors[pivot], 0) == 0;
}

/// The set for writing: one of defaults is not kept before.
KNyxNodePivot& EditPivots(const KNyxNode& node, KNyxNode::EPivotSet set)
{
    KNyxNodePivot& pivots = KNyxNodeData::Make(KNyxNodeData::Edit(node).mPivots[set]);
    // Marks the set as changed by a setter, which keeps UpdatePivotsAndLimitsFromProperties from
    // replacing it while the properties hold defaults. Code that copies from the properties has to
    // call NoteAgreement afterwards.
    pivots.mIsSetApart = true;
    return pivots;
}

/// The source set agrees with the properties now.
void NoteAgreement(const KNyxNode& node)
{
    if (const auto& pivots = KNyxNodeData::Of(node).mPivots[KNyxNode::eSourceSet])
        pivots->mIsSetApart = false;
}

/// Whether the node holds none of these properties itself. They stand in one row.
bool SetsNone(const KNyxNode& node)
{
    // Relies on the ids from QuaternionInterpolate to GeometricScaling being contiguous. With ids
    // 10 to 49, say, the search starts after 9: a hit at 30 means that one is set, while a hit at
    // 50 or -1 means that none is.
    const int first = node.QuaternionInterpolate.GetPropertyHandle().GetId();
    const int last = node.GeometricScaling.GetPropertyHandle().GetId();
    const int next = node.GetPropertyHandle().GetPage()->GetNextWithOwnValue(first - 1);
    return next == -1 || next > last;
}

// A node that refers to another may get other values from there, so having none of its own is not
// enough to take the class defaults for granted.
bool HasUnsetProperties(const KNyxNode& node) { return !node.GetReferenceTo() && SetsNone(node); }

/// Asks a node for its forty values. Each node that is read is asked, and most have set none: then it is the
/// class that tells them.
class KQuickValues
{
public:
    // Leaves mPage null for derived classes and for nodes whose LclRotation belongs to another
    // object; Get then asks the property in the ordinary way.
    explicit KQuickValues(const KNyxNode& node)
    {
        // Only a class of a host can care for the requests.
        if (typeid(node) != typeid(KNyxNode) || node.LclRotation.GetNyxObject() != &node)
            return;
        mPage = node.GetPropertyHandle().GetPage();
        // With no value of its own in the row, the node would pass each lookup on to the page it
        // is an instance of, so the lookups start there.
        if (mPage->GetInstanceOf() && SetsNone(node))
            mPage = mPage->GetInstanceOf();
    }

    template <class T>
    T Get(const KNyxTypedProperty<T>& property) const
    {
        const KNyxPropertyValue* value =
            mPage ? mPage->FindPropertyValue(property.GetPropertyHandle().GetId()) : nullptr;
        // The stored type is checked before the cast, as a value of another type must not be read
        // as T. A missing value or another type falls back to the property itself.
        return value && value->GetType() == GetValueType<T>() ? *static_cast<const T*>(value->GetData())
                                                              : property.Get();
    }

private:
    const KNyxPropertyPage* mPage = nullptr;
};

/// Whether no pivot was set in the properties.
bool HasDefaultPivots(const KNyxNode& node)
{
    const KQuickValues values(node);
    for (int i = 0; i < kPivotCount; ++i) {
        if (!IsDefault(i, values.Get(node.*kPivots[i].property)))
            return false;
    }
    return node.RotationOrder.Get() == eEulerXYZ && !values.Get(node.RotationSpaceForLimitOnly) &&
           !values.Get(node.QuaternionInterpolate);
}

bool IsOn(const KNyxNode& node, KBoolMember property) { return (node.*property).Get(); }

/// Whether no limit was set in the properties.
bool HasDefaultLimits(const KNyxNode& node)
{
    // The lambda owns the KQuickValues, so the page is looked up once and not for each property.
    auto get = [&, values = KQuickValues(node)](auto property) { return values.Get(node.*property); };
    for (const KLimitRow& row : kLimits) {
        // The minimum must be 0 for each kind, but the maximum depends on the row: (1, 1, 1) is
        // the default for scaling and counts as a set limit for translation.
        if (get(row.active) || get(row.min) != nyxVectorTemplate3<double>(0) ||
            get(row.max) != nyxVectorTemplate3<double>(row.defaultMax))
            return false;
        for (int axis = 0; axis < 3; ++axis) {
            if (get(row.minSwitches[axis]) || get(row.maxSwitches[axis]))
                return false;
        }
    }
    return true;
}

// GetLimits gives the node a transform of its own, so callers first check whether the shared one
// would do.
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

/// Called when the angles of the source set are read in another way than before.
void PassRotationSettingsToTakes(KNyxNode& node)
{
    // Nodes that have only the new take are skipped, and so are takes without a channel for
    // LclRotation.
    for (int i = 0; !node.HasOnlyNewTake() && i < node.GetTakeNodeCount(); ++i) {
        if (KFCurveNode* channel = node.GetTakeNode(i)->FindChannel(node.LclRotation))
            PassRotationSettings(node.LclRotation, *channel);
    }
}

// Overwrites all pivots of the transform, defaults included, so nothing of an earlier set remains.
// The three geometric rows have no loader and are passed over.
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

const KNyxNodeData KNyxNodeData::kNone;

/// What nodes without limits and pivots share. Those that took their limits over from properties have another
/// minimum of the scaling.
static const KNodeTransform kNewTransform(nullptr);
static const KNodeTransform kReadTransform(nullptr, KNyxVector4(0, 0, 0));

// Takes a const node because const methods such as GetLimits also create data on demand.
KNyxNodeData& KNyxNodeData::Edit(const KNyxNode& node) { return Make(const_cast<KNyxNode&>(node).mData); }

void KNyxNodeData::Copy(KNyxNode& node, const KNyxNode& source)
{
    const KNyxNodeData& from = Of(source);
    // Two nodes without data need no copying, and the target is not given any.
    if (node.mData || source.mData) {
        KNyxNodeData& to = Edit(node);
        for (int set = 0; set < 2; ++set) {
            const KNyxNodePivot* pivots = from.mPivots[set].get();
            // Each node owns its sets, so they are cloned; a set missing in the source also
            // removes the target's.
            to.mPivots[set] = pivots ? std::make_unique<KNyxNodePivot>(*pivots) : nullptr;
            to.mPivotStates[set] = from.mPivotStates[set];
        }
        to.mPostTargetRotation = from.mPostTargetRotation;
        to.mTargetUpVector = from.mTargetUpVector;
        to.mState = nullptr;
    }
    if (from.mTransform || Of(node).mTransform)
        EditTransform(node).mTransform = GetTransform(source).mTransform;
    // Without a transform of its own, the target must choose the same shared one as the source.
    node.mHasReadLimits = source.mHasReadLimits;
}

const KNodeTransform& KNyxNodeData::GetTransform(const KNyxNode& node)
{
    const KNodeTransform* own = Of(node).mTransform.get();
    // The flag matters only until the node has its own transform.
    return own ? *own : node.mHasReadLimits ? kReadTransform : kNewTransform;
}

KNodeTransform& KNyxNodeData::EditTransform(const KNyxNode& node)
{
    std::unique_ptr<KNodeTransform>& own = Edit(node).mTransform;
    if (!own) {
        auto transform = std::make_unique<KNodeTransform>(const_cast<KNyxNode*>(&node));
        // GetTransform still finds the shared transform here, because own is assigned only
        // afterwards. Assigned earlier, the new transform would be copied onto itself and the
        // shared values lost.
        transform->mTransform = GetTransform(node).mTransform;
        own = std::move(transform);
    }
    return *own;
}

// Works on a copy, so neither the node nor the given transform changes. A set that does not exist
// loads as defaults.
KQZTransform KNyxNodeData::WithPivots(const KQZTransform& transform, const KNyxNode& node,
                                      KNyxNode::EPivotSet set)
{
    KQZTransform result = transform;
    LoadPivots(result, Of(node).GetPivots(set));
    return result;
}

const KNyxNodePivot& KNyxNodeData::GetPivots(KNyxNode::EPivotSet set) const
{
    return mPivots[set] ? *mPivots[set] : kDefaultPivots;
}

const KNyxVector4& KNyxNode::GetPivot(EPivotSet set, EPivot pivot) const
{
    return KNyxNodeData::Of(*this).GetPivots(set).mVectors[pivot];
}

void KNyxNode::SetPivot(EPivotSet set, EPivot pivot, const KNyxVector4& value)
{
    // A default written to a missing set changes nothing, so no set is made and no edit stamp
    // raised. Once the set exists, defaults are written like other values.
    if (!KNyxNodeData::Of(*this).mPivots[set] && IsDefault(pivot, value))
        return;
    EditPivots(*this, set).mVectors[pivot] = value;
    if (set == eSourceSet && kPivots[pivot].load)
        kPivots[pivot].load(*GetQZTransform(), value);
    RaiseEditStamp();
}

void KNyxNode::SetRotationOrder(EPivotSet set, ERotationOrder order)
{
    if (!KNyxNodeData::Of(*this).mPivots[set] && order == eEulerXYZ)
        return;
    EditPivots(*this, set).mRotationOrder = order;
    if (set == eSourceSet)
        GetQZTransform()->GetRotationSpace().GetRotationOrder().SetOrder(GetRotationOrderCode(order));
    RaiseEditStamp();
    PassRotationSettingsToTakes(*this);
}

void KNyxNode::GetRotationOrder(EPivotSet set, ERotationOrder& order) const
{
    order = KNyxNodeData::Of(*this).GetPivots(set).mRotationOrder;
}

// Creates the set even when switching off, unlike SetPivot, which leaves a missing set alone for a
// default.
void KNyxNode::SetUseRotationSpaceForLimitOnly(EPivotSet set, bool on)
{
    EditPivots(*this, set).mRotationSpaceForLimitOnly = on;
    if (set == eSourceSet)
        GetQZTransform()->SetRotationSpaceForLimitOnly(on);
    RaiseEditStamp();
    PassRotationSettingsToTakes(*this);
}

bool KNyxNode::GetUseRotationSpaceForLimitOnly(EPivotSet set) const
{
    return KNyxNodeData::Of(*this).GetPivots(set).mRotationSpaceForLimitOnly;
}

// The transform has no part in this setting, so only the take channels are told.
void KNyxNode::SetUseQuaternionForInterpolation(EPivotSet set, bool on)
{
    EditPivots(*this, set).mUseQuaternion = on;
    PassRotationSettingsToTakes(*this);
}

bool KNyxNode::GetUseQuaternionForInterpolation(EPivotSet set) const
{
    return KNyxNodeData::Of(*this).GetPivots(set).mUseQuaternion;
}

void KNyxNode::SetPivotState(EPivotSet set, EPivotState state)
{
    // Other states are ignored; Reset is what returns both sets to ePivotsUnused.
    if (state == ePivotsUsed)
        KNyxNodeData::Edit(*this).mPivotStates[set] = state;
}

void KNyxNode::GetPivotState(EPivotSet set, EPivotState& state) const
{
    state = KNyxNodeData::Of(*this).mPivotStates[set];
}

void KNyxNode::PivotSetToQZTransform(EPivotSet set)
{
    const KNyxNodeData& data = KNyxNodeData::Of(*this);
    // With neither an own transform nor a set, the shared transform already stands for default
    // pivots, so none is created.
    if (data.mTransform || data.mPivots[set])
        LoadPivots(*GetQZTransform(), data.GetPivots(set));
    RaiseEditStamp();
    PassRotationSettingsToTakes(*this);
}

// Clears both sets and their states, then loads the resulting defaults into the transform if the
// node has one. Properties are left as they are.
void KNyxNode::Reset()
{
    if (mData) {
        for (EPivotSet set : {eSourceSet, eDestinationSet}) {
            mData->mPivots[set] = nullptr;
            mData->mPivotStates[set] = ePivotsUnused;
        }
    }
    PivotSetToQZTransform(eSourceSet);
}

void KNyxNode::ResetPivotSet(EPivotSet set)
{
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();) {
        // Tests mData directly so that nodes without data are not given any.
        if (node->mData)
            node->mData->mPivots[set] = nullptr;
        // Must follow the removal, so that the defaults are what gets loaded.
        if (set == eSourceSet)
            node->PivotSetToQZTransform(set);
    }
}

KQZTransform* KNyxNode::GetQZTransform()
{
    KQZTransform& transform = KNyxNodeData::EditTransform(*this).mTransform;
    // Refreshed on each call, since SetTransformationInheritType changes only the property. A
    // pointer kept from an earlier call does not follow a later change by itself.
    transform.SetInheritType(InheritType.Get());
    return &transform;
}

// Even a mere look gives the node its own transform; code that only reads should use
// KNyxNodeData::GetTransform.
KNyxNodeLimits& KNyxNode::GetLimits() const { return KNyxNodeData::EditTransform(*this).mLimits; }

void KNyxNode::SetRotationActive(bool active)
{
    GetLimits().SetRotationLimitActive(active);
    RotationActive.Set(active);
    PassRotationSettingsToTakes(*this);
}

void KNyxNode::SetTransformationInheritType(ETransformInheritType type)
{
    InheritType.Set(type); // the transform takes it from there
}

void KNyxNode::UpdatePivotsAndLimitsFromProperties()
{
    // A list of pending nodes instead of recursion, so long chains of instances do not use up the
    // call stack.
    std::vector<KNyxNode*> nodes = {this};
    while (!nodes.empty()) {
        KNyxNode& node = *nodes.back();
        nodes.pop_back();
        // Where no pivot is set in the properties, one that came from there goes. One of the setters stays.
        const auto& pivots = KNyxNodeData::Of(node).mPivots[eSourceSet];
        // A set that came from the properties is read again even if they are back at defaults. For
        // example, a PreRotation of 90 was read and then reset to 0: the set still holds 90 and
        // must be overwritten.
        if ((pivots && !pivots->mIsSetApart) || !HasDefaultPivots(node)) {
            for (int i = 0; i < kPivotCount; ++i)
                node.SetPivot(eSourceSet, EPivot(i), (node.*kPivots[i].property).Get());
            node.SetRotationOrder(eSourceSet, node.RotationOrder.Get());
            node.SetUseRotationSpaceForLimitOnly(eSourceSet, node.RotationSpaceForLimitOnly.Get());
            node.SetUseQuaternionForInterpolation(eSourceSet, node.QuaternionInterpolate.Get());
            KNyxNodeData::Edit(node).mPivots[eDestinationSet] = nullptr;
            // Has to come after the setters, as each write through EditPivots marks the set as
            // apart again.
            NoteAgreement(node);
        }

        // The shortcut is for nodes whose pivots were left alone: the setters above create a
        // transform, and then the limits are written out even if they are defaults.
        if (!KNyxNodeData::Of(node).mTransform && HasDefaultLimits(node))
            node.mHasReadLimits = true;
        else
            SetLimitsFromProperties(node);
        // Needed again because the limits were settled after the pivot setters told the takes, and
        // those setters may not have run at all.
        PassRotationSettingsToTakes(node);

        for (int i = 0, count = node.GetReferencedByCount(); i < count; ++i) {
            auto* instance = KNyxCast<KNyxNode>(node.GetReferencedBy(i));
            const KNyxNodePivot* own =
                instance ? KNyxNodeData::Of(*instance).mPivots[eSourceSet].get() : nullptr;
            // Instances take values from this node, so they are updated too, except those whose
            // source set was changed by a setter. Their own instances are then not reached through
            // them either.
            if (instance && !(own && own->mIsSetApart))
                nodes.push_back(instance);
        }
    }
}

void KNyxNode::UpdatePropertiesFromPivotsAndLimits()
{
    const KNyxNodeData& data = KNyxNodeData::Of(*this);
    // All values are then the class defaults on both sides, and writing them would only give the
    // node values of its own.
    if (!data.mPivots[eSourceSet] && !data.mTransform && HasUnsetProperties(*this))
        return;
    for (int i = 0; i < kPivotCount; ++i)
        SetVector(this->*kPivots[i].property, GetPivot(eSourceSet, EPivot(i)));
    ERotationOrder order;
    GetRotationOrder(eSourceSet, order);
    RotationOrder.Set(order);
    RotationSpaceForLimitOnly.Set(GetUseRotationSpaceForLimitOnly(eSourceSet));
    QuaternionInterpolate.Set(GetUseQuaternionForInterpolation(eSourceSet));
    // From here on the properties count as the origin of the set, so a later update from them may
    // replace it.
    NoteAgreement(*this);

    for (const KLimitRow& row : kLimits) {
        // Read through GetTransform, not GetLimits, so that writing the properties does not create
        // a transform.
        const KNyxNodeLimits& all = KNyxNodeData::GetTransform(*this).mLimits;
        const KNyxLimits& limits = all.*row.limits;
        auto set = [this](const KBoolMember* properties, const bool* values) {
            for (int axis = 0; axis < 3; ++axis)
                (this->*properties[axis]).Set(values[axis]);
        };
        bool isOn[3];
        (this->*row.active).Set((all.*row.getActive)());
        limits.GetLimitMinActive(isOn[0], isOn[1], isOn[2]);
        set(row.minSwitches, isOn);
        // A new node's minimum of the scaling is 1, but the property's is 0.
        const KNyxVector4 min = limits.GetLimitMin();
        // With the scaling switches off, a minimum of 1 and a property of 0, the property stays 0.
        // If the property held 0.5, it would be overwritten with 1.
        const bool isUnset = !isOn[0] && !isOn[1] && !isOn[2] &&
                             min == (kNewTransform.mLimits.*row.limits).GetLimitMin() &&
                             (this->*row.min).Get() == nyxVectorTemplate3<double>(0);
        if (!isUnset)
            SetVector(this->*row.min, min);
        limits.GetLimitMaxActive(isOn[0], isOn[1], isOn[2]);
        set(row.maxSwitches, isOn);
        SetVector(this->*row.max, limits.GetLimitMax());
    }
}

} // namespace nyxsdk_cm_infra
