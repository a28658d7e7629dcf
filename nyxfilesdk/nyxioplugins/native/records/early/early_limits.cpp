/*
 * Writes a node's limits as a block and reads them back along with its pivots, and tells whether
 * the node holds values that need a block of properties. Writer and reader share GetLimitName and
 * GetNeutralValue, so a neutral number that WriteLimits leaves out is filled in again by
 * ReadLimits. Bounds pass through GetBounds on the way out and ReadBounds on the way in, with
 * kNoBound standing for a bound that is off. HasPropertyBlock combines the tests for pivots,
 * bounds and motion rules.
 */
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/scene/conversion/limits_utilities.h"
#include "nyxfilesdk/scene/nodes/node_data.h"

#include <algorithm>

// Limits and pivots of a node in the early layout. Pivots are only read: a node that needs them is written
// with a block of properties, if the file may have such blocks.

namespace nyxsdk_cm_infra
{
namespace
{

using KLimits = KNyxLimitsUtilities;

constexpr KLimits::ELimitType kLimitTypes[] = {KLimits::eT, KLimits::eR, KLimits::eS};

/// "TAuto" or, with an axis, "TXMin".
KString GetLimitName(KLimits::ELimitType type, const char* name, int axis = -1)
{
    // The type serves as an index, so eT, eR and eS have to stay 0, 1 and 2. For eR, "Min" and
    // axis 1 the result is "RYMin".
    KString text("TRS"[type], 1);
    return (axis < 0 ? text : text + "XYZ"[axis]) + name;
}

// PutLimit skips this value and GetLimit supplies it for a missing field, so a change here would
// alter how existing files are read.
double GetNeutralValue(KLimits::ELimitType type) { return type == KLimits::eS ? 1 : 0; }

void PutLimit(KRecordWriter& out, KLimits::ELimitType type, const char* name, const KNyxVector4& value)
{
    for (int axis = 0; axis < 3; ++axis) {
        if (value[axis] != GetNeutralValue(type))
            out.Put(GetLimitName(type, name, axis), value[axis]);
    }
}

KNyxVector4 GetLimit(KRecordReader& in, KLimits::ELimitType type, const char* name)
{
    KNyxVector4 value(0, 0, 0);
    for (int axis = 0; axis < 3; ++axis)
        value[axis] = in.GetFile().FieldReadD(GetLimitName(type, name, axis), GetNeutralValue(type));
    return value;
}

/// Whether the open block has nothing but three automatic limits, as that of a new node.
bool AreAllAutomatic(KNyx& file)
{
    auto isAutomatic = [&](const char* name) { return file.FieldReadI(name) != 0; };
    // The count is tested first, so a block with further fields isn't taken for an automatic one.
    // WriteLimits puts exactly these three fields when each limit is automatic.
    const bool areAutomatic =
        file.FieldGetCount() == 3 && isAutomatic("TAuto") && isAutomatic("RAuto") && isAutomatic("SAuto");
    file.FieldReadResetPosition();
    return areAutomatic;
}

/// Doesn't go through GetLimits, which would give the node limits if it has none.
KLimits ViewLimits(const KNyxNode& node)
{
    // KLimits takes a pointer to mutable limits, hence the cast. Callers must use the result for
    // reading alone.
    return KLimits(const_cast<KNyxNodeLimits*>(&KNyxNode_internal::KNyxNodeData::GetTransform(node).mLimits));
}

bool HasBounds(const KNyxNode& node)
{
    const KLimits limits = ViewLimits(node);
    return std::ranges::any_of(kLimitTypes, [&](auto type) { return limits.GetEnable(type); });
}

/// In files, either all bounds of a limit are on, or none. So a bound that is off lies this far away.
constexpr double kNoBound = 1e9;

auto& GetLimits(auto& limits, KLimits::ELimitType type)
{
    return type == KLimits::eT   ? limits.mTranslationLimits
           : type == KLimits::eR ? limits.mRotationLimits
                                 : limits.mScalingLimits;
}

enum class EBound { eMin, eMax };

// Once some bound of the limit is on, those that are off get the far value. With just a minimum of
// -45 on X, the minima are (-45, -1e9, -1e9) and the maxima 1e9 on each axis. If nothing is
// active, the stored numbers are returned as they are.
KNyxVector4 GetBounds(const KNyxLimits& limits, EBound bound)
{
    const bool isMin = bound == EBound::eMin;
    KNyxVector4 values = isMin ? limits.GetLimitMin() : limits.GetLimitMax();
    bool isOn[3];
    (limits.*(isMin ? &KNyxLimits::GetLimitMinActive : &KNyxLimits::GetLimitMaxActive))(isOn[0], isOn[1],
                                                                                        isOn[2]);
    for (int axis = 0; axis < 3 && limits.GetLimitSomethingActive(); ++axis)
        values[axis] = isOn[axis] ? values[axis] : isMin ? -kNoBound : kNoBound;
    return values;
}

/// Where the file has no bounds, the limit keeps its default value for both.
void ReadBounds(KRecordReader& in, KLimits::ELimitType type, KNyxLimits& limits)
{
    const KNyxVector4 min = GetLimit(in, type, "Min"), max = GetLimit(in, type, "Max");
    const double neutral = GetNeutralValue(type);
    const KNyxVector4 absent(neutral, neutral, neutral);
    // PutLimit omits neutral numbers, so fields that are all neutral look the same as missing
    // ones. One other number is enough to set both sides: with "TXMax" at 10 alone, the minima
    // become 0 and the maxima (10, 0, 0).
    if (!limits.GetLimitSomethingActive() || (min == absent && max == absent))
        return;
    limits.SetLimitMin(min);
    limits.SetLimitMax(max);
    // Reverses GetBounds: a minimum of -1e9 or less is off, while -45 is on.
    limits.SetLimitMinActive(min[0] > -kNoBound, min[1] > -kNoBound, min[2] > -kNoBound);
    limits.SetLimitMaxActive(max[0] < kNoBound, max[1] < kNoBound, max[2] < kNoBound);
}

struct KPivotRow
{
    const char* name; // null for a vector that files don't have
    const KNyxVector4& (KNyxNode::*get)(KNyxNode::EPivotSet) const;
    void (KNyxNode::*set)(KNyxNode::EPivotSet, const KNyxVector4&);
};
// HasPivots compares each row, but ReadPivotSet takes those with a name. The last row has no
// setter either, so the name must be checked before the setter is called.
constexpr KPivotRow kPivotRows[] = {
    {"TranslationOffset", &KNyxNode::GetRotationOffset, &KNyxNode::SetRotationOffset},
    {"RotationPivot", &KNyxNode::GetRotationPivot, &KNyxNode::SetRotationPivot},
    {"PreRotation", &KNyxNode::GetPreRotation, &KNyxNode::SetPreRotation},
    {"PostRotation", &KNyxNode::GetPostRotation, &KNyxNode::SetPostRotation},
    {"ScalingPivot", &KNyxNode::GetScalingPivot, &KNyxNode::SetScalingPivot},
    {nullptr, &KNyxNode::GetScalingOffset, nullptr},
};

void ReadPivotSet(KRecordReader& in, const char* name, KNyxNode& node, KNyxNode::EPivotSet set)
{
    auto block = in.OpenBlock(name);
    if (!block)
        return;
    if (in.GetFile().FieldReadI("PivotEnabled"))
        node.SetPivotState(set, KNyxNode::ePivotsUsed);
    for (const KPivotRow& row : kPivotRows) {
        // Starts from the node's present vector and calls the setter when Get succeeds, so a
        // failed read leaves the node's value alone.
        if (KNyxVector4 vector = (node.*row.get)(set);
            row.name && in.Get(row.name, vector[0], vector[1], vector[2]))
            (node.*row.set)(set, vector);
    }
}

} // namespace

// WriteLimits puts nothing but the Auto flag for an automatic limit, so bounds enabled on it need
// a block of properties to survive.
bool HasInactiveBounds(const KNyxNode& node)
{
    const KLimits limits = ViewLimits(node);
    return std::ranges::any_of(kLimitTypes,
                               [&](auto type) { return limits.GetEnable(type) && limits.GetAuto(type); });
}

bool HasOwnMotionRules(const KNyxNode& node)
{
    return node.InheritType.Get() != eRrSs || node.GetUseQuaternionForInterpolation(KNyxNode::eSourceSet);
}

bool HasPivots(const KNyxNode& node, KNyxNode::EPivotSet set)
{
    auto differs = [](const KNyxVector4& v, double value) {
        return v[0] != value || v[1] != value || v[2] != value;
    };
    ERotationOrder order;
    node.GetRotationOrder(set, order);
    return order != eEulerXYZ || differs(node.GetGeometricTranslation(set), 0) ||
           differs(node.GetGeometricRotation(set), 0) || differs(node.GetGeometricScaling(set), 1) ||
           std::ranges::any_of(kPivotRows, [&](auto& row) { return differs((node.*row.get)(set), 0); });
}

// mHasPropertyBlocks settles it for every node. Otherwise mOuter must be set and the node itself
// must need the block; with neither, the answer is false even for a node with pivots.
bool HasPropertyBlock(const KRecordWriter& out, const KNyxNode& node)
{
    return out.mHasPropertyBlocks || (out.mOuter && (HasPivots(node, KNyxNode::eSourceSet) ||
                                                     HasBounds(node) || HasOwnMotionRules(node)));
}

void WriteLimits(KRecordWriter& out, const char* name, KNyxNode& node)
{
    const KLimits limits = ViewLimits(node);
    auto block = out.OpenBlock(name);
    std::vector<KLimits::ELimitType> active;
    for (KLimits::ELimitType type : kLimitTypes) {
        out.Put(GetLimitName(type, "Auto"), limits.GetAuto(type));
        if (!limits.GetAuto(type))
            active.push_back(type);
    }
    // A separate pass for each kind of field keeps them grouped: Enable flags, defaults, minima of
    // the active limits, then maxima.
    for (KLimits::ELimitType type : active)
        out.Put(GetLimitName(type, "Enable"), limits.GetEnable(type));
    for (KLimits::ELimitType type : active)
        PutLimit(out, type, "Default", limits.GetDefault(type));
    const KNyxNodeLimits& own = KNyxNode_internal::KNyxNodeData::GetTransform(node).mLimits;
    for (auto [boundName, bound] : {std::pair("Min", EBound::eMin), std::pair("Max", EBound::eMax)}) {
        for (KLimits::ELimitType type : active)
            PutLimit(out, type, boundName, GetBounds(GetLimits(own, type), bound));
    }
    if (limits.GetAuto(KLimits::eR))
        return;
    // A missing RType is read as Euler, so that case needs no field.
    if (limits.GetRotationType() == KLimits::eSpherical) {
        out.Put("RType", limits.GetRotationType());
        out.Put("RClampType", limits.GetRotationClampType());
    }
    PutLimit(out, KLimits::eR, "Axis", limits.GetRotationAxis());
}

void ReadLimits(KRecordReader& in, const char* name, KNyxNode& node)
{
    KNyx& file = in.GetFile();
    // The block lives until the end of this if, so it is closed before Pivots is opened beside it.
    if (auto block = in.OpenBlock(name); block && !AreAllAutomatic(file)) {
        KLimits limits(&node.GetLimits());
        for (KLimits::ELimitType type : kLimitTypes) {
            limits.SetAuto(type, file.FieldReadI(GetLimitName(type, "Auto"), 1));
            limits.SetEnable(type, file.FieldReadI(GetLimitName(type, "Enable")));
            limits.SetDefault(type, GetLimit(in, type, "Default"));
            ReadBounds(in, type, GetLimits(node.GetLimits(), type));
        }
        limits.SetRotationType(file.FieldReadI("RType", 1) ? KLimits::eEuler : KLimits::eSpherical);
        limits.SetRotationAxis(GetLimit(in, KLimits::eR, "Axis"));
    }
    if (auto block = in.OpenBlock("Pivots"); block && in.mOptions.pivot) {
        ReadPivotSet(in, "Package", node, KNyxNode::eSourceSet);
        ReadPivotSet(in, "File", node, KNyxNode::eDestinationSet);
    }
    // Runs even if the file had neither block.
    node.UpdatePropertiesFromPivotsAndLimits();
}

} // namespace nyxsdk_cm_infra
