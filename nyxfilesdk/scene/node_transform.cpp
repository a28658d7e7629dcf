/*
 * Works out local and global transforms of nodes along two paths. The take path reads the local
 * properties, applies limits, places each node below its parent and keeps the result per node
 * until the edit stamp changes. The state path works on values that callers fill in, and tells by
 * ids instead of the stamp what is already computed. Both use Place, so pivots, rotation and
 * inherited scaling combine alike. Parents are computed before their children, since a global
 * transform is built from the parent's one.
 */
#include "nyxfilesdk/math/transform.h"
#include "nyxfilesdk/scene/node_data.h"
#include "nyxfilesdk/scene/node_walk.h"

#include <algorithm>

// Where nodes are.

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

namespace
{

// These values index kLocals and the mLocal arrays of the take stores and states, so all of them
// must keep the order translation, rotation, scaling.
enum ELocalPart { eT, eR, eS };

struct KLocalRow
{
    KVectorProperty KNyxNode::*property;
    const char* propertyName;
    const char* channel;
};
constexpr KLocalRow kLocals[] = {
    {&KNyxNode::LclTranslation, "Lcl Translation", "T"},
    {&KNyxNode::LclRotation, "Lcl Rotation", "R"},
    {&KNyxNode::LclScaling, "Lcl Scaling", "S"},
};

/// What an evaluation goes by.
struct KSource
{
    const KTime* time = nullptr; // in the current take; null for the default take
    KNyxNode::EPivotSet set = KNyxNode::eSourceSet;

    // The default take and the current take have separate stores, so evaluating one does not
    // outdate the other. The store of the current take is created when it is first asked for.
    KNyxTRSCache& GetCache(const KNyxNode& node) const
    {
        KNyxNodeData& data = KNyxNodeData::Of(node);
        return time ? data.GetCurrentTake() : data.mDefaultTake;
    }
    bool IsValid(const KNyxTRSCache& cache, uint64_t stamp) const
    {
        // The store holds one result, so another pivot set or another time means computing again.
        // The time counts only for the current take.
        return cache.mStamp == stamp && cache.mSet == set && (!time || cache.mTime == *time);
    }
};

void Limit(KNyxVector4& value, const KQZLimit& limit)
{
    KgeTVector limited;
    limit.Apply(limited, KgeTVector(value));
    value = KNyxVector4(limited.x, limited.y, limited.z);
}

/// Keeps a rotation within its limits, which hold for the angles of the rotation space.
void LimitRotation(KNyxVector4& r, const KQZTransform& transform, bool isSpaceForLimitOnly)
{
    // Without the flag the limits hold for the angles as they are, and no conversion is needed.
    if (!isSpaceForLimitOnly)
        return Limit(r, transform.GetRotationLimit());
    KgeRMatrix matrix;
    KgeRVector angles(r);
    // The angles become a matrix, then the angles that the argument true selects. Those are
    // limited and go back the same way. The two calls with true belong together: with only one of
    // them the rotation would change even when no limit is reached.
    transform.DoF2LRM(matrix, angles);
    transform.LRM2DoF(angles, matrix, true);
    KNyxVector4 limited(angles.x, angles.y, angles.z);
    Limit(limited, transform.GetRotationLimit());
    transform.DoF2LRM(matrix, KgeRVector(limited), true);
    transform.LRM2DoF(angles, matrix);
    r = KNyxVector4(angles.x, angles.y, angles.z);
}

// The limits come from the transform handed in, which lets EvaluateBelow pass one made for another
// pivot set. Nothing is stored here, so a global evaluation leaves the values that KeepLocal
// stored untouched.
KNyxVector4 EvaluateLocal(KNyxNode& node, ELocalPart part, const KSource&, bool applyLimits,
                          const KQZTransform& transform)
{
    const KLocalRow& row = kLocals[part];
    KNyxVector4 value = (node.*row.property).Get();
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
    // The caller gets a reference into the store. The next call for the same part and the same
    // kind of take overwrites it, with or without limits.
    KNyxVector4& value = source.GetCache(node).mLocal[part];
    value = EvaluateLocal(node, part, source, applyLimits, KNyxNodeData::Of(node).GetTransform());
    return value;
}

/// The parent's scaling as it acts on a node with the local rotation r.
void InheritScaling(double* out, const KGlobalTransform& parent, ETransformInheritType inheritType,
                    const KgeRMatrix& r)
{
    const double* s = parent.mScaling;
    const double* inherited = parent.mInheritedScaling;
    // The matrices are 3x4 with the diagonal at 0, 5 and 10. A parent scaled by (2, 3, 4) that
    // inherits nothing gives the diagonal 2, 3, 4 whatever the node's rotation is, so no shear
    // arises here.
    if (inheritType != eRSrs && inheritType != eRrs) {
        // Each of the parent's axes scales the node's own one.
        const double diagonal[] = {s[0] * inherited[0],  0, 0, 0, 0, s[1] * inherited[5], 0, 0, 0, 0,
                                   s[2] * inherited[10], 0};
        std::ranges::copy(diagonal, out);
        return;
    }
    // With eRSrs the parent's own scaling joins what it inherited. With eRrs the parent's own
    // scaling is left out and only the inherited part is passed on.
    if (inheritType == eRSrs)
        KgeMatrixScaleRows(out, inherited, s);
    else
        KgeMatrixSetR(out, inherited);
    // This forms the inverse of r, times the scaling, times r, which expresses the parent's
    // scaling in the node's turned axes. With a turn of 90 degrees about z, the diagonal (2, 1, 1)
    // becomes (1, 2, 1). Other angles with uneven scaling give entries off the diagonal, which is
    // the shear.
    KgeRMatrixMult(out, out, r);
    KgeRMatrixDiv(out, r, out);
}

/// Above a node without a parent.
const KGlobalTransform kWorld;

/// Gives a node its place below its parent.
void Place(KGlobalTransform& out, const KGlobalTransform& parent, const KNyxVector4& t, const KNyxVector4& r,
           const KNyxVector4& s, const KQZTransform& transform, ETransformInheritType inheritType)
{
    // The rotation matrix comes first, because both the translation with its pivots and the
    // inherited scaling depend on it.
    KgeRMatrix rotation;
    transform.DoF2LRM(rotation, KgeRVector(r));
    KgeTVector translation;
    transform.DoF2LT(translation, KgeTVector(t), rotation, KgeSMatrix(s[0], s[1], s[2]));
    KgeRMatrixMult(out.mRotation, parent.mRotation, rotation);
    InheritScaling(out.mInheritedScaling, parent, inheritType, rotation);
    KgeVectorSet(out.mScaling, s[0], s[1], s[2]);
    // ComposeX reads the rotation and both scalings, so these have to be set before it.
    out.ComposeX();
    // The translation goes through the parent's whole matrix and is therefore turned, scaled and
    // sheared with it. ComposeX fills just the 3x3 part, so the translation is set separately.
    KgeMatrixSetT(out.mX, parent.mX.MultT(KNyxVector4(translation)));
}

/// Turns the x axis to the node's target, and the y axis towards the other one or upwards. False when there
/// is no target or when it sits on the node. getX gives the targets' matrices.
template <class GetX>
bool Aim(KGlobalTransform& global, const KNyxNode& node, GetX getX)
{
    // Nothing in the global transform is written before the search for axes is done, so a result
    // of false leaves it unchanged.
    KNyxNode* target = node.GetTarget();
    if (!target)
        return false;
    const KNyxVector4 t = global.mX.GetT();
    KNyxVector4 x = getX(*target).GetT() - t;
    x.Normalize();
    if (x.SquareLength() == 0)
        return false;

    KNyxNode* upTarget = node.GetTargetUp();
    KNyxVector4 up = upTarget ? getX(*upTarget).GetT() - t : KNyxVector4(0, 1, 0);
    KNyxVector4 z;
    // An up direction along x gives no z axis, so others are tried. With x = (0, 1, 0) and no
    // second target, the first up is parallel, (0, 0, 1) is next, and z becomes (1, 0, 0). As x
    // can't be parallel to both replacements, the third try succeeds at the latest.
    for (const KNyxVector4& instead : {KNyxVector4(0, 0, 1), KNyxVector4(0, 1, 0), KNyxVector4()}) {
        up.Normalize();
        z = x.CrossProduct(up);
        // Both vectors have length 1, so this is the squared sine of their angle: directions
        // closer than about a millionth of a radian count as parallel.
        if (z.SquareLength() > 1e-12)
            break;
        up = instead; // the last one only ends the search
    }
    z.Normalize();
    // Both factors are perpendicular unit vectors, so y needs no normalizing.
    const KNyxVector4 y = z.CrossProduct(x);
    const double axes[4][4] = {{x[0], x[1], x[2]}, {y[0], y[1], y[2]}, {z[0], z[1], z[2]}};
    // The new rotation replaces the old one altogether, and the post target rotation is applied
    // within the aimed axes. ComposeX then renews the 3x3 part with the scalings as they were, and
    // the position stays.
    KgeRMatrixMult(global.mRotation, KgeRMatrix(axes), KgeRMatrix(KgeRVector(node.GetPostTargetRotation())));
    global.ComposeX();
    return true;
}

/// Computes the node's global transform from its parent's.
const KGlobalTransform& EvaluateBelow(KNyxNode& node, const KGlobalTransform& parent, const KSource& source,
                                      uint64_t stamp)
{
    KNyxNodeData& data = KNyxNodeData::Of(node);
    KNyxTRSCache& cache = source.GetCache(node);
    // Limits are always applied here, whatever a caller of the local getters asked for, because
    // the children are placed by the limited result.
    auto place = [&](const KQZTransform& transform) {
        Place(cache.mGlobal, parent, EvaluateLocal(node, eT, source, true, transform),
              EvaluateLocal(node, eR, source, true, transform),
              EvaluateLocal(node, eS, source, true, transform), transform, node.InheritType.Get());
    };
    // The source set can use the node's transform directly. Another set needs a copy with its
    // pivots, which lives until the call of place ends.
    if (source.set == KNyxNode::eSourceSet)
        place(data.GetTransform());
    else
        place(data.GetTransform(source.set));
    // The stamp is the one read before the evaluation began. If an edit raises it in the meantime,
    // this result no longer matches and is computed again at the next request.
    cache.mStamp = stamp;
    cache.mSet = source.set;
    cache.mTime = source.time ? *source.time : KTime();
    return cache.mGlobal;
}

/// Where the node is when it is not turned to its target. Computes only what an edit may have changed.
const KGlobalTransform& EvaluateGlobal(KNyxNode& node, const KSource& source)
{
    const uint64_t stamp = GetEditStamp();
    const KNyxTRSCache& cache = source.GetCache(node);
    if (source.IsValid(cache, stamp))
        return cache.mGlobal;

    // What is read on the way may call for other evaluations: each uses the end of the list.
    static thread_local std::vector<KNyxNode*> path;
    // Entries before this index belong to evaluations still running further up the call stack and
    // must not be touched.
    const size_t begin = path.size();
    path.push_back(&node);
    const KGlobalTransform* parent = &kWorld;
    // The climb ends at the first ancestor with a valid result, or at the root. For C below B
    // below A with only A valid, the list holds C and B, then B is computed from A and C from B.
    while (KNyxNode* next = path.back()->GetParent()) {
        const KNyxTRSCache& above = source.GetCache(*next);
        if (source.IsValid(above, stamp)) {
            parent = &above.mGlobal;
            break;
        }
        path.push_back(next);
    }
    while (path.size() > begin) {
        KNyxNode& next = *path.back();
        // The entry is removed before it is evaluated, so that a nested evaluation starts with a
        // clean end of the list. The reference is to the node and not to the list's element, so it
        // survives the list growing.
        path.pop_back();
        parent = &EvaluateBelow(next, *parent, source, stamp);
    }
    return cache.mGlobal;
}

bool AimNode(KNyxNode& node, KNyxTRSCache& cache, const KSource& source)
{
    // The turn is made on a copy. Children are placed by mGlobal, so they do not follow a node
    // that is turned to its target in a take.
    KGlobalTransform aimed = cache.mGlobal;
    // Targets are evaluated without their own turning, so two nodes may be each other's target
    // without an endless recursion.
    auto getX = [&](KNyxNode& target) -> const KNyxXMatrix& { return EvaluateGlobal(target, source).mX; };
    if (!Aim(aimed, node, getX))
        return false;
    cache.mAimed = aimed.mX;
    return true;
}

KNyxXMatrix& EvaluateGlobal(KNyxNode& node, const KSource& source, bool applyTarget)
{
    EvaluateGlobal(node, source);
    KNyxTRSCache& cache = source.GetCache(node);
    // The turned matrix has no stamp of its own and is made anew on each request. Without a usable
    // target the unturned matrix is the result.
    return applyTarget && AimNode(node, cache, source) ? cache.mAimed : cache.mGlobal.mX;
}

/// Computes the node's global state from its local one and its parent's global state, which comes first.
/// False when it has the id already.
bool ComputeGlobal(KNyxNode& node, unsigned int id, KNyxNode::EPivotSet set)
{
    std::vector<KNyxNode*> path;
    const KGlobalTransform* parent = &kWorld;
    for (KNyxNode* next = &node; next; next = next->GetParent()) {
        // A global state that already has the id is taken as it stands, without a look at its
        // local state. After a local state was changed, a new id is needed for the change to show.
        const KNyxState& state = KNyxNodeData::Of(*next).GetState();
        if (state.mGlobalId == id) {
            parent = &state.mGlobal;
            break;
        }
        path.push_back(next);
    }
    // The list runs from the node upwards, so it is read backwards to have each parent ready
    // before its child. The local states are used as they are, without limits.
    for (auto next = path.rbegin(); next != path.rend(); ++next) {
        KNyxNodeData& data = KNyxNodeData::Of(**next);
        KNyxState& state = data.GetState();
        Place(state.mGlobal, *parent, state.mLocal[eT], state.mLocal[eR], state.mLocal[eS],
              data.GetTransform(set), (*next)->InheritType.Get());
        state.mGlobalId = id;
        parent = &state.mGlobal;
    }
    return !path.empty();
}

/// Computes the node's local state from its global one and its parent's. What can't be told below a parent
/// that is scaled to nothing stays as it is.
void ComputeLocal(KNyxNode& node)
{
    const KNyxNode* above = node.GetParent();
    const KGlobalTransform& parent = above ? KNyxNodeData::Of(*above).GetState().mGlobal : kWorld;
    const KQZTransform& transform = KNyxNodeData::Of(node).GetTransform();
    KNyxState& state = KNyxNodeData::Of(node).GetState();
    KGlobalTransform& global = state.mGlobal;

    KgeRMatrix r;
    // In Place the global rotation is the parent's times the local one, so dividing by the
    // parent's gives the local one back.
    KgeRMatrixDiv(r, parent.mRotation, global.mRotation);
    KgeRVector angles;
    transform.LRM2DoF(angles, r);
    state.mLocal[eR] = KNyxVector4(angles.x, angles.y, angles.z);

    // The whole scaling is the node's own one, then the inherited one.
    KgeSMatrix s, inverseScaling;
    // This has to be taken before the next step overwrites the inherited scaling.
    KgeMatrixScaleRows(s, global.mInheritedScaling, global.mScaling);
    InheritScaling(global.mInheritedScaling, parent, node.InheritType.Get(), r);
    KgeRMatrixInverse(inverseScaling, global.mInheritedScaling);
    // Removing the inherited part from the whole leaves the node's own scaling: a whole of 6 below
    // a parent that passes on 2 gives 3.
    KgeRMatrixMult(s, inverseScaling, s);
    for (int i = 0; i < 3; ++i) {
        // A row of zeros means that the parent leaves nothing of this axis, so the former local
        // value is kept.
        if (KgeVectorLength2(global.mInheritedScaling + 4 * i) != 0)
            state.mLocal[eS][i] = s[5 * i];
        // The global parts are brought in line with the local result, because the children of this
        // node read them when their own local states are computed.
        global.mScaling[i] = state.mLocal[eS][i];
    }

    // A determinant of 0 has no inverse, so the translation keeps its former value.
    if (KgeRMatrixDeterminant(parent.mX) != 0) {
        KNyxXMatrix inverse;
        // The parent's matrix may hold shear, which an inverse for plain rotation and scaling
        // would not undo.
        KgeAMatrixGeneralInverse(inverse, parent.mX);
        KgeTVector t(inverse.MultT(global.mX.GetT()));
        // The pivots and offsets shift the position depending on rotation and scaling, so both
        // must be known before the translation can be told.
        transform.LT2DoF(t, t, r, s);
        state.mLocal[eT] = KNyxVector4(t.x, t.y, t.z);
    }
}

/// Calls the function for the node or, with recursive, also for all below it.
template <class Function>
void Visit(KNyxNode& root, bool recursive, Function function)
{
    // The walk gives the root first, so stopping after one step handles just that node.
    for (KNyxNodeWalk walk(root); KNyxNode* node = walk.Next();) {
        function(*node);
        if (!recursive)
            return;
    }
}

} // namespace

// By takes

KNyxVector4& KNyxNode::GetLocalTFromDefaultTake(bool applyLimits)
{
    // The empty source stands for the default take with the source pivot set.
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

KNyxXMatrix& KNyxNode::GetGlobalFromDefaultTake(EPivotSet set, bool applyTarget)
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
    // The stores remember a time but not which take it belongs to. Without a new stamp, a result
    // of the former take at the same time would still count as valid.
    RaiseEditStamp();
    return name && KNyxTakeNodeContainer::SetCurrentTakeNode(name);
}

bool KNyxNode::SetCurrentTakeNode(int index)
{
    RaiseEditStamp();
    return KNyxTakeNodeContainer::SetCurrentTakeNode(index);
}

// By states

void KNyxNode::SetLocalStateFromDefaultTake(bool recursive, bool applyLimits)
{
    Visit(*this, recursive, [&](KNyxNode& node) {
        // Limits apply to the node this was called for, and not to those below it, even when the
        // call is recursive.
        node.ComputeTRSLocalFromDefaultTake(applyLimits && &node == this);
        std::ranges::copy(node.mData->mDefaultTake.mLocal, node.mData->GetState().mLocal);
    });
}

void KNyxNode::SetLocalStateFromCurrentTake(KTime time, bool recursive, bool applyLimits)
{
    Visit(*this, recursive, [&](KNyxNode& node) {
        bool limit = applyLimits && &node == this;
        // Index 0 is treated as the default take. The inner call is not recursive, since Visit
        // already goes through the nodes below.
        if (node.GetCurrentTakeNodeIndex() == 0)
            return node.SetLocalStateFromDefaultTake(false, limit);
        node.ComputeTRSLocalFromCurrentTake(time, limit);
        // The store of the current take can be read directly, as the call above has created it.
        std::ranges::copy(node.mData->mCurrentTake->mLocal, node.mData->GetState().mLocal);
    });
}

void KNyxNode::SetDefaultTakeFromLocalState(bool recursive)
{
    Visit(*this, recursive, [](KNyxNode& node) {
        for (ELocalPart part : {eT, eR, eS})
            SetVector(node.*kLocals[part].property, node.mData->GetState().mLocal[part]);
    });
}

void KNyxNode::ComputeGlobalState(unsigned int id, bool recursive, EPivotSet set, bool applyTarget)
{
    // A node that already has the id ends the call, also for the nodes below it when recursive is
    // set.
    if (!ComputeGlobal(*this, id, set))
        return;
    // The targets' global states are read as they are stored and not computed here, so they have
    // to be up to date before. Unlike in a take, the turn changes the state itself, and the nodes
    // below follow it.
    if (applyTarget)
        Aim(mData->GetState().mGlobal, *this,
            [](KNyxNode& target) -> const KNyxXMatrix& { return target.GetGlobalState(); });
    KNyxNodeWalk walk(*this);
    // The first step gives the node itself, which is done.
    walk.Next();
    while (KNyxNode* node = recursive ? walk.Next() : nullptr) {
        if (!ComputeGlobal(*node, id, set))
            walk.SkipChildren();
    }
}

void KNyxNode::ComputeLocalState(unsigned int id, bool recursive)
{
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();) {
        KNyxState& state = node->mData->GetState();
        if (state.mLocalId == id) {
            walk.SkipChildren();
            continue;
        }
        // Setting the id first marks the node as handled. One that had it already was skipped
        // above together with all below it.
        state.mLocalId = id;
        // ComputeLocal reads the parent's global state. A parent whose global state was set by
        // hand must carry this id, or it is placed anew from its local state here.
        if (KNyxNode* parent = node->GetParent())
            ComputeGlobal(*parent, id, eSourceSet);
        ComputeLocal(*node);
        if (!recursive)
            return;
    }
}

void KNyxNode::SetGlobalState(const KNyxXMatrix& matrix)
{
    KNyxState& state = mData->GetState();
    KgeTVector t;
    KgeRMatrix r;
    KgeSVector s;
    // The matrix holds just the product of all scalings, while the state keeps the node's own and
    // the inherited one apart, so it has to be split below.
    KgeSetRightHandTRMS(t, r, s, matrix);
    state.mGlobal.mX = matrix;
    KgeMatrixSetR(state.mGlobal.mRotation, r);
    KgeMatrixSetR(state.mGlobal.mInheritedScaling, KgeSMatrix());
    for (int i = 0; i < 3; ++i) {
        // What is not the node's own scaling came from above.
        double own = state.mLocal[eS][i] == 0 ? s[i] : state.mLocal[eS][i];
        state.mGlobal.mScaling[i] = own;
        if (own != 0)
            state.mGlobal.mInheritedScaling[5 * i] = s[i] / own;
    }
}

// Gives what was last computed or set and starts no computation. The reference leads into the
// state itself.
KNyxXMatrix& KNyxNode::GetGlobalState() { return mData->GetState().mGlobal.mX; }

void KNyxNode::SetLocalState(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s)
{
    // The ids stay as they are, so ComputeGlobalState takes up these values only with an id that
    // the global state does not have yet.
    KNyxVector4* local = mData->GetState().mLocal;
    local[eT] = t;
    local[eR] = r;
    local[eS] = s;
}

void KNyxNode::GetLocalState(KNyxVector4& t, KNyxVector4& r, KNyxVector4& s) const
{
    // A state that was never filled gives no translation, no rotation and a scaling of 1.
    const KNyxVector4* local = mData->GetState().mLocal;
    t = local[eT];
    r = local[eR];
    s = local[eS];
}

void KNyxNode::SetGlobalStateId(unsigned int id, bool recursive)
{
    Visit(*this, recursive, [id](KNyxNode& node) { node.mData->GetState().mGlobalId = id; });
}

unsigned int KNyxNode::GetGlobalStateId() const { return mData->GetState().mGlobalId; }

void KNyxNode::SetLocalStateId(unsigned int id, bool recursive)
{
    Visit(*this, recursive, [id](KNyxNode& node) { node.mData->GetState().mLocalId = id; });
}

unsigned int KNyxNode::GetLocalStateId() const { return mData->GetState().mLocalId; }

KNyxXMatrix KNyxNode::GetLXFromLocalState(bool translation, bool rotation, bool scaling,
                                          bool scalingOffset) const
{
    const KNyxVector4* local = mData->GetState().mLocal;
    auto move = [](const KNyxVector4& by) {
        KNyxXMatrix matrix;
        matrix.SetT(by);
        return matrix;
    };
    // The last factor applies first.
    KNyxXMatrix result;
    // A part that is left out adds no factor, and its pivots and offsets are left out with it.
    if (translation)
        result = move(local[eT]);
    if (rotation) {
        KgeRMatrix matrix;
        mData->GetTransform().DoF2LRM(matrix, KgeRVector(local[eR]));
        KNyxXMatrix r;
        KgeMatrixSetR(r, matrix);
        const KNyxVector4& pivot = GetRotationPivot(eSourceSet);
        // The pivot is moved to the origin, the rotation is applied, and the pivot is moved back
        // together with the offset.
        result = result * move(GetRotationOffset(eSourceSet) + pivot) * r * move(-pivot);
    }
    if (scaling) {
        KNyxXMatrix s;
        s.SetS(local[eS]);
        const KNyxVector4& pivot = GetScalingPivot(eSourceSet);
        KNyxVector4 offset = scalingOffset ? GetScalingOffset(eSourceSet) : KNyxVector4();
        // With a scaling of 2 about the pivot x = 1 and no offset, the point 1 stays where it is
        // and 3 moves to 5: 3 - 1 = 2, doubled to 4, plus 1.
        result = result * move(offset + pivot) * s * move(-pivot);
    }
    return result;
}

} // namespace nyxsdk_cm_infra
