/*
 * Evaluates local and global transforms of nodes and converts between takes, matrices and states.
 * A KSource says which take, time and pivot set count; EvaluateLocal and Compose make the local
 * transform, and Place puts it below the parent's. EvaluateGlobal climbs to the nearest ancestor
 * whose kept result carries the current edit stamp, then computes downwards and keeps each result.
 * The state methods use the same Compose and Place, but decide by ids given by the caller what is
 * already done. Many results are returned as references into a node's store, which a later
 * evaluation overwrites.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/threads/thread_own.h"
#include "nyxfilesdk/math/transform.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <algorithm>

// Where nodes are. The local values come from the properties or, at a time, from the curves of the current
// take. Limits and pivots make a matrix of them, and the parent's place makes that the node's own one.
// Results are kept until the edit stamp rises. States are apart from this: hosts fill them, and have the rest
// computed.

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

namespace
{

// The values index kLocals and the arrays mLocal and mLastKeys, so the order must be the same in
// all of them.
enum ELocalPart { eT, eR, eS };

struct KLocalRow
{
    KVectorProperty KNyxNode::*property;
    const char* channel;
};
constexpr KLocalRow kLocals[] = {
    {&KNyxNode::LclTranslation, "T"},
    {&KNyxNode::LclRotation, "R"},
    {&KNyxNode::LclScaling, "S"},
};

// Makes the state on first use, even for a const node. A node whose state was never filled
// therefore reads as no translation, no rotation, scaling 1 and the id kNoId.
KNyxState& GetState(const KNyxNode& node) { return KNyxNodeData::Make(KNyxNodeData::Edit(node).mState); }

/// What an evaluation goes by.
struct KSource
{
    // Points to the caller's time, so a source must not outlive the call that made it.
    const KTime* time = nullptr; // in the current take; null for the default take
    KNyxNode::EPivotSet set = KNyxNode::eSourceSet;

    /// Whether nodes keep the results in their KNodeCache.
    bool IsUsual() const { return !time && set == KNyxNode::eSourceSet; }
    KNyxTRSCache& GetTake(const KNyxNode& node) const
    {
        // Slot 0 belongs to the default take and slot 1 to the current one, so evaluating one does
        // not disturb the other.
        return KNyxNodeData::Make(KNyxNodeData::Edit(node).mTakes[time ? 1 : 0]);
    }
};

/// Sets the value to that of the curves, where there are any.
void EvaluateCurves(KNyxNode& node, const KLocalRow& row, KTime time, KNyxVector4& value, int& lastKey)
{
    // On each early return the value stays as the caller passed it, which is the property's own
    // value.
    const KNyxTakeNode* take = node.HasOnlyNewTake() ? nullptr : node.GetCurrentTakeNode();
    if (!take || !take->FindKFCurveNode())
        return;
    KFCurveNode* channel = FindTransformChannel(take->FindChannel(node.*row.property), row.channel);
    if (!channel)
        return;
    time = WarpFromAbove(*channel, time);
    KChannelValues values(*channel);
    // The evaluation starts from the property's three values. The last key goes in and out by
    // pointer, so that the next evaluation can search from there.
    std::copy_n(&value[0], 3, static_cast<double*>(values));
    channel->GeneralEvaluate(values, time, &lastKey, channel->HasProposalAt(time));
    value = KNyxVector4(values[0], values[1], values[2]);
}

void Limit(KNyxVector4& value, const KQZLimit& limit)
{
    KgeTVector limited;
    limit.Apply(limited, KgeTVector(value));
    value = KNyxVector4(limited.x, limited.y, limited.z);
}

KNyxVector4 EvaluateLocal(KNyxNode& node, ELocalPart part, const KSource& source, bool applyLimits,
                          const KQZTransform& transform)
{
    const KLocalRow& row = kLocals[part];
    // The property's value comes first, the curves replace it where there are any, and the limits
    // act last, so they hold for animated values too.
    KNyxVector4 value = (node.*row.property).Get();
    if (source.time)
        EvaluateCurves(node, row, *source.time, value, source.GetTake(node).mLastKeys[part]);
    if (!applyLimits)
        return value;
    if (part == eT)
        Limit(value, transform.GetTranslationLimit());
    else if (part == eR)
        LimitRotation(value, transform, node.GetUseRotationSpaceForLimitOnly(KNyxNode::eSourceSet));
    else
        Limit(value, transform.GetScalingLimit());
    return value;
}

/// Evaluates into the node's own store.
KNyxVector4& KeepLocal(KNyxNode& node, ELocalPart part, const KSource& source, bool applyLimits)
{
    // There is one slot for each part and take. Asking again with another time or without limits
    // overwrites what an earlier reference shows.
    KNyxVector4& value = source.GetTake(node).mLocal[part];
    value = EvaluateLocal(node, part, source, applyLimits, KNyxNodeData::GetTransform(node).mTransform);
    return value;
}

void Compose(KLocalTransform& out, const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s,
             const KQZTransform& transform, ETransformInheritType inheritType)
{
    // The rotation has to be ready before the translation, because DoF2LT takes rotation and
    // scaling to work out where the pivots move the node.
    KgeRMatrix rotation;
    transform.DoF2LRM(rotation, KgeRVector(r));
    KgeMatrixSetR(out.mR, rotation);
    KgeTVector translation;
    transform.DoF2LT(translation, KgeTVector(t), rotation, KgeSMatrix(s[0], s[1], s[2]));
    KgeVectorSet(out.mT, translation.x, translation.y, translation.z);
    KgeVectorSet(out.mS, s[0], s[1], s[2]);
    out.mInheritType = inheritType;
}

void EvaluateLocal(KLocalTransform& out, KNyxNode& node, const KSource& source, const KQZTransform& transform)
{
    // Limits are applied here in any case. Only the calls for single local values can leave them
    // out.
    Compose(out, EvaluateLocal(node, eT, source, true, transform),
            EvaluateLocal(node, eR, source, true, transform),
            EvaluateLocal(node, eS, source, true, transform), transform, node.InheritType.Get());
}

/// A node without limits and pivots keeps its local transform at hand.
const KLocalTransform& GetLocal(KNyxNode& node, const KSource& source, KLocalTransform& scratch)
{
    // A node with a KNodeTransform may have limits or pivots, which the kept local transform does
    // not contain, so it is computed anew into the caller's scratch. The result may refer to that
    // scratch and must not outlive it.
    if (source.IsUsual() && !KNyxNodeData::Of(node).mTransform)
        return KNodeCache::Make(node).mLocal;
    const KQZTransform& transform = KNyxNodeData::GetTransform(node).mTransform;
    if (source.set == KNyxNode::eSourceSet)
        EvaluateLocal(scratch, node, source, transform);
    else
        EvaluateLocal(scratch, node, source, KNyxNodeData::WithPivots(transform, node, source.set));
    return scratch;
}

/// The parent's scaling as it acts on a node.
void InheritScaling(double* out, const KGlobalTransform& parent, ETransformInheritType inheritType,
                    const double* rotation)
{
    const double* s = parent.mS;
    const double* inherited = parent.mInheritedS;
    // Take a node turned by 90 degrees about z, below a parent scaled by (2, 1, 1) that inherits
    // nothing. This branch gives (2, 1, 1) whatever the rotation, eRSrs gives (1, 2, 1) because
    // the node's y axis lies along the parent's x axis, and eRrs gives (1, 1, 1).
    if (inheritType != eRSrs && inheritType != eRrs) {
        // Each of the parent's axes scales the node's own one.
        const double diagonal[] = {s[0] * inherited[0], 0, 0, 0, 0, s[1] * inherited[5], 0, 0, 0, 0,
                                   s[2] * inherited[10]};
        KgeMatrixSetR(out, diagonal);
        return;
    }
    // With eRrs the parent's own scaling is left out, and only what the parent itself has
    // inherited is passed on.
    if (inheritType == eRSrs)
        KgeMatrixScaleRows(out, inherited, s);
    else
        KgeMatrixSetR(out, inherited);
    // Brings the scaling from the parent's axes to the node's: rotate, scale, rotate back. An
    // uneven scaling under a slanted rotation becomes shear here.
    KgeRMatrixMult(out, out, rotation);
    KgeRMatrixDiv(out, rotation, out);
}

void ComposeX(KGlobalTransform& global)
{
    // Own scaling acts first, then the inherited one, then the rotation. Call this whenever one of
    // the three parts has changed, or mX no longer fits them.
    double scaling[12];
    KgeMatrixScaleRows(scaling, global.mInheritedS, global.mS);
    KgeRMatrixMult(global.mX, global.mR, scaling);
}

/// Above a node without a parent.
const KGlobalTransform kWorld;

/// Gives a node its place below its parent.
void Place(KGlobalTransform& out, const KGlobalTransform& parent, const KLocalTransform& local)
{
    // The parts must be complete before ComposeX joins them. Rotation and scaling stay apart,
    // because the children need them separately for their inherit types.
    KgeRMatrixMult(out.mR, parent.mR, local.mR);
    InheritScaling(out.mInheritedS, parent, local.mInheritType, local.mR);
    KgeVectorSet(out.mS, local.mS[0], local.mS[1], local.mS[2]);
    ComposeX(out);
    double t[3];
    // The offset goes through the parent's whole matrix, whatever the inherit type. Below a parent
    // at (10, 0, 0) with scaling 2, a local (1, 0, 0) lands at (12, 0, 0).
    KgeVectorMultMatrix(t, local.mT, parent.mX);
    KgeMatrixSetT(out.mX, t[0] + parent.mX[3][0], t[1] + parent.mX[3][1], t[2] + parent.mX[3][2]);
}

/// The way up or to the front in the node's scene.
KNyxVector4 GetWorldAxis(const KNyxNode& node, KIntegerProperty KNyxGlobalSettings::*axis,
                         KIntegerProperty KNyxGlobalSettings::*sign, int usual)
{
    // Without a scene the usual axis counts, with a positive sign. An axis of 2 with a negative
    // sign gives (0, 0, -1), and an axis outside 0 to 2 falls back on the usual one.
    const KNyxGlobalSettings* settings = node.GetScene() ? &node.GetScene()->GetGlobalSettings() : nullptr;
    const int chosen = settings ? (settings->*axis).Get() : usual;
    KNyxVector4 way(0, 0, 0);
    way[chosen >= 0 && chosen <= 2 ? chosen : usual] = settings && (settings->*sign).Get() < 0 ? -1 : 1;
    return way;
}

/// Turns the x axis to the node's target, and the y axis towards its up target or upwards. False when there
/// is no target or when it sits on the node. getX gives the targets' matrices.
template <class GetX>
bool Aim(KGlobalTransform& global, const KNyxNode& node, GetX getX)
{
    KNyxNode* target = node.GetTarget();
    if (!target)
        return false;
    const KNyxVector4 t = global.mX.GetT();
    KNyxVector4 x = getX(*target).GetT() - t;
    x.Normalize();
    if (x.SquareLength() == 0)
        return false;

    KNyxNode* upTarget = node.GetTargetUp();
    using Settings = KNyxGlobalSettings;
    const KNyxVector4 worldUp = GetWorldAxis(node, &Settings::UpAxis, &Settings::UpAxisSign, 1);
    const KNyxVector4 front = GetWorldAxis(node, &Settings::FrontAxis, &Settings::FrontAxisSign, 2);
    // Shifting the components by one place gives a vector at right angles to the up axis: (0, 1,
    // 0) becomes (0, 0, 1).
    const KNyxVector4 other(worldUp[2], worldUp[0], worldUp[1]); // for settings that name one axis twice
    KNyxVector4 up = upTarget ? getX(*upTarget).GetT() - t : worldUp;
    KNyxVector4 z;
    // Tries up, front, worldUp and other in turn until one is not in line with x. For a target
    // straight above, x and up are both (0, 1, 0) and their product is 0, so the front axis (0, 0,
    // 1) steps in and z becomes (1, 0, 0). As x cannot be in line with both worldUp and other, the
    // search finds an axis.
    for (const KNyxVector4& instead : {front, worldUp, other, KNyxVector4()}) {
        // With unit vectors the squared length of the product is the squared sine of their angle,
        // so the bound below does not depend on how far away the up target is.
        up.Normalize();
        z = x.CrossProduct(up);
        if (z.SquareLength() > 1e-12)
            break;
        up = instead; // the last one only ends the search
    }
    z.Normalize();
    const KNyxVector4 y = z.CrossProduct(x);
    const double axes[4][4] = {{x[0], x[1], x[2]}, {y[0], y[1], y[2]}, {z[0], z[1], z[2]}};
    // The post-target rotation acts first, in the node's own axes, and then the aim. The scalings
    // are kept, so ComposeX can rebuild the matrix from them.
    KgeRMatrixMult(global.mR, KgeRMatrix(axes), KgeRMatrix(KgeRVector(node.GetPostTargetRotation())));
    ComposeX(global);
    return true;
}

/// The node's global transform; null when an edit may have changed it.
const KGlobalTransform* FindGlobal(const KNyxNode& node, const KSource& source, uint64_t stamp)
{
    if (source.IsUsual())
        return KNodeCache::FindGlobal(node, stamp);
    const KNyxTRSCache::KGlobal* kept = source.GetTake(node).mGlobals[source.set].get();
    // One result is kept for each take and pivot set, so evaluations that alternate between two
    // times compute anew each time. For the default take the time does not matter.
    bool isValid = kept && kept->mStamp == stamp && (!source.time || kept->mTime == *source.time);
    return isValid ? &kept->mTransform : nullptr;
}

/// Computes the node's global transform from its parent's.
const KGlobalTransform& EvaluateBelow(KNyxNode& node, const KGlobalTransform& parent, const KSource& source,
                                      uint64_t stamp)
{
    // Declared here because the local transform may refer to it until the parent's place has been
    // applied.
    KLocalTransform scratch;
    const KLocalTransform& local = GetLocal(node, source, scratch);
    if (source.IsUsual())
        return KNodeCache::SetGlobal(node, parent, local, stamp);
    KNyxTRSCache::KGlobal& kept = KNyxNodeData::Make(source.GetTake(node).mGlobals[source.set]);
    Place(kept.mTransform, parent, local);
    // The stamp marks the result as valid, so it is set only after Place has filled it.
    kept.mStamp = stamp;
    kept.mTime = source.time ? *source.time : KTime();
    return kept.mTransform;
}

/// Where the node is when it is not turned to its target.
const KGlobalTransform& EvaluateGlobal(KNyxNode& node, const KSource& source)
{
    // Read once, so that all nodes on the path are compared with and marked by the same stamp.
    const uint64_t stamp = GetEditStamp();
    const KGlobalTransform* global = FindGlobal(node, source, stamp);
    if (global)
        return *global;
    KNyxNode* parent = node.GetParent();
    // The common case when a scene is evaluated from the top: the parent is valid, and one step is
    // enough without a list.
    global = parent ? FindGlobal(*parent, source, stamp) : &kWorld;
    if (global)
        return EvaluateBelow(node, *global, source, stamp);

    // What is read on the way may call for other evaluations: each uses the end of the list.
    auto& path = GetThreadOwn<std::vector<KNyxNode*>, KSource>();
    const size_t begin = path.size();
    // Climbs until a valid ancestor is found. For D below C below B below A, with only A valid,
    // the list gets D, C, B. A loop also spares the stack in deep hierarchies.
    for (path.push_back(&node); parent && !global; parent = parent->GetParent()) {
        global = FindGlobal(*parent, source, stamp);
        if (!global)
            path.push_back(parent);
    }
    if (!global)
        global = &kWorld;
    // Takes the nodes from the back, so that each parent is ready before its child. Each is
    // removed before it is evaluated, because a nested evaluation appends to the same list;
    // comparing sizes instead of iterators survives its growth.
    while (path.size() > begin) {
        KNyxNode& next = *path.back();
        path.pop_back();
        global = &EvaluateBelow(next, *global, source, stamp);
    }
    return *global;
}

KNyxXMatrix& EvaluateGlobal(KNyxNode& node, const KSource& source, bool applyTarget)
{
    const KGlobalTransform& global = EvaluateGlobal(node, source);
    if (applyTarget) {
        // Aims a copy: the kept transform stays unturned, and so do the nodes below, which are
        // placed by it.
        KGlobalTransform aimed = global;
        auto evaluate = [&](KNyxNode& other) -> const KNyxXMatrix& {
            // Targets are taken where they are without being aimed themselves, so two nodes that
            // target each other do not call one another without end.
            return EvaluateGlobal(other, source).mX;
        };
        if (Aim(aimed, node, evaluate)) {
            // There is one such matrix for each take, whichever pivot set was asked for, and the
            // next aimed evaluation overwrites it.
            KNyxXMatrix& result = source.GetTake(node).mAimed;
            result = aimed.mX;
            return result;
        }
    }
    // This is the kept matrix itself and not a copy, so callers should only read it.
    return const_cast<KNyxXMatrix&>(global.mX);
}

/// Computes the node's global state from its local one and its parent's global state, which comes first.
/// False when it has the id already.
bool ComputeGlobal(KNyxNode& node, unsigned int id, KNyxNode::EPivotSet set)
{
    std::vector<KNyxNode*> path;
    const KGlobalTransform* parent = &kWorld;
    for (KNyxNode* next = &node; next; next = next->GetParent()) {
        const KNyxState& state = GetState(*next);
        // A state with the id counts as done, whether it was computed or filled by a host. A new
        // state carries kNoId, so that value cannot serve as an id.
        if (state.mGlobalId == id) {
            parent = &state.mGlobal;
            break;
        }
        path.push_back(next);
    }
    // From the topmost unfinished node down, so that the parent's state is complete when it is
    // used. Limits are not applied: the local states count as they are.
    for (auto next = path.rbegin(); next != path.rend(); ++next) {
        KNyxState& state = GetState(**next);
        KQZTransform transform = KNyxNodeData::GetTransform(**next).mTransform;
        if (set != KNyxNode::eSourceSet)
            transform = KNyxNodeData::WithPivots(transform, **next, set);
        KLocalTransform local;
        Compose(local, state.mLocal[eT], state.mLocal[eR], state.mLocal[eS], transform,
                (*next)->InheritType.Get());
        Place(state.mGlobal, *parent, local);
        state.mGlobalId = id;
        parent = &state.mGlobal;
    }
    // The path is empty just when the node itself had the id, and then nothing was computed.
    return !path.empty();
}

/// Computes the node's local state from its global one and its parent's. What can't be told below a parent
/// that is scaled to nothing stays as it is.
void ComputeLocal(KNyxNode& node)
{
    const KNyxNode* above = node.GetParent();
    // The parent's global state must be up to date by now; ComputeLocalState sees to that.
    const KGlobalTransform& parent = above ? GetState(*above).mGlobal : kWorld;
    const KQZTransform& transform = KNyxNodeData::GetTransform(node).mTransform;
    KNyxState& state = GetState(node);
    KGlobalTransform& global = state.mGlobal;

    KgeRMatrix r;
    // The local rotation is what remains when the parent's rotation is taken off the global one
    // from the left, the reverse of the product in Place.
    KgeRMatrixDiv(r, parent.mR, global.mR);
    KgeRVector angles;
    transform.LRM2DoF(angles, r);
    state.mLocal[eR] = KNyxVector4(angles.x, angles.y, angles.z);

    // The whole scaling is the node's own one, then the inherited one.
    KgeSMatrix s, inverseScaling;
    // The whole scaling must be read before the next call overwrites mInheritedS with what the
    // present parent passes on.
    KgeMatrixScaleRows(s, global.mInheritedS, global.mS);
    InheritScaling(global.mInheritedS, parent, node.InheritType.Get(), r);
    KgeRMatrixInverse(inverseScaling, global.mInheritedS);
    // Takes the inherited part off again. A whole scaling of 6 below a parent that passes on 2
    // leaves 3 as the node's own.
    KgeRMatrixMult(s, inverseScaling, s);
    for (int i = 0; i < 3; ++i) {
        // The diagonal of the 3x3 part lies at 0, 5 and 10. Where the inherited scaling is nothing
        // along an axis, the former local value stays.
        if (KgeVectorLength2(global.mInheritedS + 4 * i) != 0)
            state.mLocal[eS][i] = s[5 * i];
        global.mS[i] = state.mLocal[eS][i];
    }

    if (KgeRMatrixDeterminant(parent.mX) != 0) {
        KNyxXMatrix inverse;
        KgeAMatrixGeneralInverse(inverse, parent.mX);
        KgeTVector t(inverse.MultT(global.mX.GetT()));
        // Removes the pivots' share from the translation, so it needs the rotation and scaling
        // found above.
        transform.LT2DoF(t, t, r, s);
        state.mLocal[eT] = KNyxVector4(t.x, t.y, t.z);
    }
}

/// Calls the function for the node or, with recursive, also for all below it.
template <class Function>
void Visit(KNyxNode& root, bool recursive, Function function)
{
    // The walk gives the root first, so returning after one call visits just that node.
    for (KNyxNodeWalk walk(root); KNyxNode* node = walk.Next();) {
        function(*node);
        if (!recursive)
            return;
    }
}

} // namespace

void KNyxNode_internal::LimitRotation(KNyxVector4& r, const KQZTransform& transform, bool isSpaceForLimitOnly)
{
    // Here the node's own angles are the ones that the limits mean, so no conversion is needed.
    if (!isSpaceForLimitOnly)
        return Limit(r, transform.GetRotationLimit());
    KgeRMatrix matrix;
    KgeRVector angles(r);
    transform.DoF2LRM(matrix, angles);
    transform.LRM2DoF(angles, matrix, true);
    // Of the triples for one rotation, the limits are meant for the one that the user has set.
    const KQZRotationOrder order =
        transform.IsRotationActive() ? transform.GetRotationSpace().GetRotationOrder() : KQZRotationOrder();
    // A rotation of 190 degrees may come back from the matrix as -170. With a maximum of 180 that
    // would pass unlimited; the triple closest to the given one is 190 again and is cut to 180.
    KgeRVector closest;
    order.V2VRef(closest, angles, KgeRVector(r));
    KNyxVector4 limited(closest.x, closest.y, closest.z);
    Limit(limited, transform.GetRotationLimit());
    // Goes back the same way: the limited angles are read in the rotation space, then expressed as
    // the node's own in the default order, again closest to what was given.
    transform.DoF2LRM(matrix, KgeRVector(limited), true);
    transform.LRM2DoF(angles, matrix);
    KQZRotationOrder().V2VRef(closest, angles, KgeRVector(r));
    r = KNyxVector4(closest.x, closest.y, closest.z);
}

KNodeCache& KNodeCache::Make(KNyxNode& node)
{
    // The cache must be in place before ValueChanged is called, which does nothing without one.
    // These four calls fill mLocal for the first time, and later changes arrive by the same
    // method.
    if (!node.mCache) {
        node.mCache = std::make_unique<KNodeCache>();
        const KNyxProperty* const kept[] = {&node.LclTranslation, &node.LclRotation, &node.LclScaling,
                                            &node.InheritType};
        for (const KNyxProperty* property : kept)
            node.ValueChanged(property->GetPropertyHandle().GetId());
    }
    return *node.mCache;
}

const KGlobalTransform* KNodeCache::FindGlobal(const KNyxNode& node, uint64_t stamp)
{
    // The cache may be read here because SetGlobal makes it before it sets the stamp.
    return node.mGlobalStamp == stamp ? &node.mCache->mGlobal : nullptr;
}

const KGlobalTransform& KNodeCache::SetGlobal(KNyxNode& node, const KGlobalTransform& parent,
                                              const KLocalTransform& local, uint64_t stamp)
{
    KGlobalTransform& global = Make(node).mGlobal;
    Place(global, parent, local);
    node.mGlobalStamp = stamp;
    return global;
}

void KNyxNode::ValueChanged(int id)
{
    // Without a cache there is nothing to keep up to date; Make reads the values when one is
    // needed.
    if (!mCache)
        return;
    // The value is at hand now. Later, when many nodes are evaluated, finding it would take most of the time.
    KLocalTransform& local = mCache->mLocal;
    auto read = [id](const KNyxProperty& property, void* value, ENyxType type) {
        return property.GetPropertyHandle().GetId() == id && property.GetPropertyHandle().Get(value, type);
    };
    KgeRVector r;
    // A property with another id makes read return false without touching its target, so the chain
    // goes on until the changed one is found.
    if (read(LclTranslation, local.mT, eVector) || read(LclScaling, local.mS, eVector) ||
        read(InheritType, &local.mInheritType, eEnum))
        return;
    // The plain order XYZ is enough, because mLocal is used only for nodes without a transform of
    // their own.
    if (read(LclRotation, &r, eVector))
        KgeEulerXYZToMatrix(local.mR, r.x, r.y, r.z);
}

void KNyxNode::LinksChanged(int id)
{
    // The parent is looked up anew rather than adjusted, so it is null when the node is no longer
    // connected to another one.
    if (id == 0)
        mParent = GetDstObject<KNyxNode>();
}

// By takes

KNyxVector4& KNyxNode::GetLocalTFromDefaultTake(bool applyLimits)
{
    return KeepLocal(*this, eT, {}, applyLimits);
}

KNyxVector4& KNyxNode::GetLocalRFromDefaultTake(bool applyLimits)
{
    return KeepLocal(*this, eR, {}, applyLimits);
}

KNyxVector4& KNyxNode::GetLocalSFromDefaultTake(bool applyLimits)
{
    return KeepLocal(*this, eS, {}, applyLimits);
}

KNyxVector4& KNyxNode::GetLocalTFromCurrentTake(KTime time, bool applyLimits)
{
    // The time is this method's own copy, and the source that points to it is used only within the
    // call.
    return KeepLocal(*this, eT, {&time}, applyLimits);
}

KNyxVector4& KNyxNode::GetLocalRFromCurrentTake(KTime time, bool applyLimits)
{
    return KeepLocal(*this, eR, {&time}, applyLimits);
}

KNyxVector4& KNyxNode::GetLocalSFromCurrentTake(KTime time, bool applyLimits)
{
    return KeepLocal(*this, eS, {&time}, applyLimits);
}

KNyxXMatrix& KNyxNode::EvaluateGlobalFromDefaultTake(EPivotSet set, bool applyTarget)
{
    return EvaluateGlobal(*this, {nullptr, set}, applyTarget);
}

KNyxXMatrix& KNyxNode::GetGlobalFromCurrentTake(KTime time, EPivotSet set, bool applyTarget)
{
    return EvaluateGlobal(*this, {&time, set}, applyTarget);
}

void KNyxNode::ComputeTRSLocalFromDefaultTake(bool applyLimits)
{
    for (ELocalPart part : {eT, eR, eS})
        KeepLocal(*this, part, {}, applyLimits);
}

void KNyxNode::ComputeTRSLocalFromCurrentTake(KTime time, bool applyLimits)
{
    for (ELocalPart part : {eT, eR, eS})
        KeepLocal(*this, part, {&time}, applyLimits);
}

bool KNyxNode::SetCurrentTakeNode(const char* name)
{
    return name && KNyxTakeNodeContainer::SetCurrentTakeNode(name);
}

// By states

void KNyxNode::SetLocalStateFromDefaultTake(bool recursive, bool applyLimits)
{
    Visit(*this, recursive, [&](KNyxNode& node) {
        // Limits apply only to the node that the call was made for; those below it get their
        // values unlimited.
        node.ComputeTRSLocalFromDefaultTake(applyLimits && &node == this);
        std::ranges::copy(KSource().GetTake(node).mLocal, GetState(node).mLocal);
    });
}

void KNyxNode::SetLocalStateFromCurrentTake(KTime time, bool recursive, bool applyLimits)
{
    Visit(*this, recursive, [&](KNyxNode& node) {
        bool limit = applyLimits && &node == this;
        // At index 0 the values come from the properties, through the default take's slot. All
        // others are evaluated at the time.
        if (node.GetCurrentTakeNodeIndex() == 0)
            return node.SetLocalStateFromDefaultTake(false, limit);
        node.ComputeTRSLocalFromCurrentTake(time, limit);
        std::ranges::copy(KSource{&time}.GetTake(node).mLocal, GetState(node).mLocal);
    });
}

void KNyxNode::SetDefaultTakeFromLocalState(bool recursive)
{
    Visit(*this, recursive, [](KNyxNode& node) {
        // A node whose state was never filled gets the defaults of a new state, so with recursive
        // the states of all nodes below should be set first.
        for (ELocalPart part : {eT, eR, eS})
            SetVector(node.*kLocals[part].property, GetState(node).mLocal[part]);
    });
}

void KNyxNode::SetCurrentTakeFromLocalState(KTime time, bool recursive)
{
    Visit(*this, recursive, [time](KNyxNode& node) {
        // The properties receive the values too, so the default take changes along with the
        // curves.
        node.SetDefaultTakeFromLocalState(false);
        for (ELocalPart part : {eT, eR, eS}) {
            KFCurveNode* channel = (node.*kLocals[part].property).GetKFCurveNode(true);
            // A copy, so that working out the share of this layer leaves the state as it is.
            KNyxVector4 values = GetState(node).mLocal[part];
            // Other layers keep their share of what is to show.
            if (channel && channel->LayerGet() && channel->GetValueCount() == 3)
                channel->ComputeCandidateForLayer(&values[0], &GetState(node).mLocal[part][0], time, 0);
            for (int axis = 0; axis < 3; ++axis) {
                static constexpr const char* kAxes[] = {"X", "Y", "Z"};
                // An axis without a curve gets no key; its value is then only in the property.
                if (KFCurve* curve = (node.*kLocals[part].property).GetKFCurve(kAxes[axis]))
                    curve->KeySetValue(curve->KeyInsert(time), float(values[axis]));
            }
        }
    });
}

void KNyxNode::ComputeGlobalState(unsigned int id, bool recursive, EPivotSet set, bool applyTarget)
{
    // When the node has the id already, the nodes below it are not visited either, even with
    // recursive.
    if (!ComputeGlobal(*this, id, set))
        return;
    // Unlike in the evaluation by takes, the state itself is turned before the children are
    // computed, so they follow the aim. The targets' states are read as they stand and are not
    // computed here.
    if (applyTarget)
        Aim(GetState(*this).mGlobal, *this,
            [](KNyxNode& target) -> const KNyxXMatrix& { return target.GetGlobalState(); });
    KNyxNodeWalk walk(*this);
    // Steps over the node itself, which is done.
    walk.Next();
    while (KNyxNode* node = recursive ? walk.Next() : nullptr) {
        // What lies below a node that has the id is taken as done as well.
        if (!ComputeGlobal(*node, id, set))
            walk.SkipChildren();
    }
}

void KNyxNode::ComputeLocalState(unsigned int id, bool recursive)
{
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();) {
        KNyxState& state = GetState(*node);
        if (state.mLocalId == id) {
            walk.SkipChildren();
            continue;
        }
        state.mLocalId = id;
        // Parents without this id are computed from their local states, which replaces global
        // states set by a host. To keep those, give them the id by SetGlobalStateId first.
        if (KNyxNode* parent = node->GetParent())
            ComputeGlobal(*parent, id, eSourceSet);
        ComputeLocal(*node);
        if (!recursive)
            return;
    }
}

void KNyxNode::SetGlobalState(const KNyxXMatrix& matrix)
{
    KNyxState& state = GetState(*this);
    KgeTVector t;
    KgeRMatrix r;
    KgeSVector s;
    // The matrix is taken apart, because children and ComputeLocal need rotation and scaling
    // separately. The state's id is not changed here.
    KgeSetRightHandTRMS(t, r, s, matrix);
    state.mGlobal.mX = matrix;
    KgeMatrixSetR(state.mGlobal.mR, r);
    KgeMatrixSetR(state.mGlobal.mInheritedS, KgeSMatrix());
    for (int i = 0; i < 3; ++i) {
        // What is not the node's own scaling came from above.
        double own = state.mLocal[eS][i] == 0 ? s[i] : state.mLocal[eS][i];
        state.mGlobal.mS[i] = own;
        if (own != 0)
            state.mGlobal.mInheritedS[5 * i] = s[i] / own;
    }
}

// Only the matrix is reached this way. SetGlobalState is needed to bring the separate rotation and
// scalings in line with a new one.
KNyxXMatrix& KNyxNode::GetGlobalState() { return GetState(*this).mGlobal.mX; }

void KNyxNode::SetLocalState(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s)
{
    KNyxVector4* local = GetState(*this).mLocal;
    local[eT] = t;
    local[eR] = r;
    local[eS] = s;
}

void KNyxNode::GetLocalState(KNyxVector4& t, KNyxVector4& r, KNyxVector4& s) const
{
    const KNyxVector4* local = GetState(*this).mLocal;
    t = local[eT];
    r = local[eR];
    s = local[eS];
}

void KNyxNode::SetGlobalStateId(unsigned int id, bool recursive)
{
    // Computes nothing: it declares the states done under the id, so that ComputeGlobal starts
    // from them.
    Visit(*this, recursive, [id](KNyxNode& node) { GetState(node).mGlobalId = id; });
}

unsigned int KNyxNode::GetGlobalStateId() const { return GetState(*this).mGlobalId; }

void KNyxNode::SetLocalStateId(unsigned int id, bool recursive)
{
    Visit(*this, recursive, [id](KNyxNode& node) { GetState(node).mLocalId = id; });
}

unsigned int KNyxNode::GetLocalStateId() const { return GetState(*this).mLocalId; }

KNyxXMatrix KNyxNode::GetLXFromLocalState(bool translation, bool rotation, bool scaling,
                                          bool scalingOffset) const
{
    const KNyxVector4* local = GetState(*this).mLocal;
    auto move = [](const KNyxVector4& by) {
        KNyxXMatrix matrix;
        matrix.SetT(by);
        return matrix;
    };
    // The last factor applies first.
    KNyxXMatrix result;
    // A part that is left out counts as the identity. Limits play no role, as the local state is
    // used as it is.
    if (translation)
        result = move(local[eT]);
    if (rotation) {
        KgeRMatrix matrix;
        KNyxNodeData::GetTransform(*this).mTransform.DoF2LRM(matrix, KgeRVector(local[eR]));
        KNyxXMatrix r;
        KgeMatrixSetR(r, matrix);
        const KNyxVector4& pivot = GetRotationPivot(eSourceSet);
        // The pivot is moved to the origin, the node is turned there and moved back, so the pivot
        // itself shifts only by the offset.
        result = result * move(GetRotationOffset(eSourceSet) + pivot) * r * move(-pivot);
    }
    if (scaling) {
        KNyxXMatrix s;
        s.SetS(local[eS]);
        const KNyxVector4& pivot = GetScalingPivot(eSourceSet);
        KNyxVector4 offset = scalingOffset ? GetScalingOffset(eSourceSet) : KNyxVector4();
        // With a pivot at 1, a scaling of 2 and no offset, a point at 3 goes to 2, then 4, then 5,
        // while the pivot stays at 1. The scalingOffset switch drops the offset but not the pivot.
        result = result * move(offset + pivot) * s * move(-pivot);
    }
    return result;
}

} // namespace nyxsdk_cm_infra
