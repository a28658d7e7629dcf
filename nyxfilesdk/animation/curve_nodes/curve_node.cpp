/*
 * Implements a tree of channels, each with an optional curve, a chain of layers, a time warp and
 * callbacks. A node owns its curve and, unless it is a container, its children; a container refers
 * to children that live elsewhere. Layers and time warps are counted references. PrepareChild
 * keeps the tree free of cycles, and Remove cuts the links that layers hold into a removed branch.
 * Edits raise the edit stamp, and some also go through CallbackAddEvent, which gathers events for
 * the callbacks.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curve_nodes/data_type.h"
#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <utility>

namespace nyxsdk_cm_infra
{

namespace
{

/// Makes the channels of a layer stand alone whose base nodes are the given channel or below it.
void ForgetBase(KFCurveNode* layer, const KFCurveNode& channel)
{
    for (; layer; layer = layer->LayerGet()) {
        // A layer node that is its own base stands alone. Without this it would keep a pointer to
        // a channel that may soon be deleted.
        if (layer->ObjectLayerGet() == &channel || channel.IsChild(layer->ObjectLayerGet(), true))
            layer->ObjectLayerSet(layer);
        for (int i = 0; i < layer->GetCount(); ++i)
            ForgetBase(layer->Get(i), channel);
    }
}

} // namespace

// ---- Creation

KFCurveNode::KFCurveNode(const char* name, const char* timeWarpName, KDataType* dataType, int layerType,
                         int layerId)
    : mNames(std::allocate_shared<NameInfo>(KSmallBlockAllocator<NameInfo>(),
                                            NameInfo{name, timeWarpName, dataType})),
      mLayerType(layerType), mLayerId(layerId)
{}

// Shares the template's name record instead of copying it. Curve and children are not taken over
// here; CloneTemplate adds them.
KFCurveNode::KFCurveNode(KFCurveNode* templateNode)
    : mNames(templateNode->mNames), mTemplate(templateNode), mUseQuaternion(templateNode->mUseQuaternion),
      mRotationOrder(templateNode->mRotationOrder), mLayerType(templateNode->mLayerType)
{
    CopyCandidates(*templateNode);
}

KFCurveNode::~KFCurveNode()
{
    // The callbacks hear of the end while curve, children and parent are still in place. They are
    // dropped next, so that the teardown can't call them.
    CallbackAddEvent(eDestroyed);
    mCallbacks.reset();
    Clear();
    // Still needed for a node deleted directly. Delete removes the node from its parent first, so
    // then there is usually nothing left to do.
    if (mParent)
        mParent->Remove(mParent->Find(this));
}

KFCurveNode* KFCurveNodeCreate(const char* name, const char* timeWarpName, const char* dataTypeName,
                               int layerType, int layerId)
{
    return new KFCurveNode(name, timeWarpName, KDataTypeGet(dataTypeName), layerType, layerId);
}

KFCurveNode* KFCurveNodeCreate(const char* name, KDataType* dataType, int layerType, int layerId)
{
    const char* timeWarpName = dataType == KDataTypeTimeWarp::DataType ? "" : name;
    return new KFCurveNode(name, timeWarpName, dataType, layerType, layerId);
}

KFCurveNode* KFCurveNodeCreate(KFCurveNode* templateNode) { return new KFCurveNode(templateNode); }

KFCurveNode* FCurveNodeCreateFromDataType(KDataType* dataType, const char* name)
{
    auto isOneOf = [dataType](std::initializer_list<KDataType*> types) {
        return std::find(types.begin(), types.end(), dataType) != types.end();
    };
    int layerType = KFCurveNode::eLayerAdditive;
    // Types not listed here or below, and a null type, stay additive.
    if (isOneOf(
            {KDataTypeRotation::DataType, KDataTypeLclRotation::DataType, KDataTypeMatrixRotation::DataType}))
        layerType = KFCurveNode::eLayerEuler;
    if (isOneOf({KDataTypeScaling::DataType, KDataTypeLclScaling::DataType, KDataTypeMatrixScaling::DataType,
                 KDataTypeScalingUV::DataType}))
        layerType = KFCurveNode::eLayerMultiplicative;

    KFCurveNode* node = KFCurveNodeCreate(name, dataType, layerType, 0);
    constexpr const char* kNames[] = {"X", "Y", "Z"};
    int count = dataType ? dataType->GetMemberCount() : 0;
    // A type with a single member gets no children, as the node itself can hold the curve. Four
    // members give "X", "Y", "Z" and " ".
    for (int i = 0; count > 1 && i < count; ++i)
        node->Add(KFCurveNodeCreate(i < 3 ? kNames[i] : " ", nullptr, 0, 0));
    return node;
}

// ---- The tree

void KFCurveNode::Clear()
{
    // One by one: a long chain of layers must not go as deep.
    for (KFCurveNode* layer = std::exchange(mLayer, nullptr); layer && layer->DecReferenceCount() < 1;) {
        // Unlinked before the delete, or the destructor's own Clear would follow the chain. The
        // loop stops at a layer that someone else still holds, and that one keeps the rest of its
        // chain.
        KFCurveNode* next = std::exchange(layer->mLayer, nullptr);
        delete layer;
        layer = next;
    }
    // Going backwards keeps the remaining indices right as children leave.
    for (int i = GetCount() - 1; i >= 0; --i) {
        if (GetContainerType())
            Remove(i);
        else
            Delete(i);
    }
    mChildren.Clear();
    mCurve.reset();
    mObjectLayer = this;
    DropTimeWarp();
    RaiseEditStamp();
}

/// False for what can't be a child. One that this node is to own leaves its old parent.
bool KFCurveNode::PrepareChild(KFCurveNode* child)
{
    // Refuses a node that holds this one somewhere below it, which would close a cycle and make
    // the recursive walks endless.
    if (!child || child == this || child->IsChild(this, true))
        return false;
    // This applies to the same parent too: adding a child again moves it to the end instead of
    // listing it twice.
    if (KFCurveNode* parent = child->mParent; parent && !GetContainerType())
        parent->Remove(parent->Find(child));
    RaiseEditStamp();
    return true;
}

int KFCurveNode::Add(KFCurveNode* child)
{
    if (!PrepareChild(child))
        return -1;
    // In a container the child keeps its real parent, which goes on owning it.
    if (!GetContainerType())
        child->SetParent(this);
    return mChildren.Add(child);
}

int KFCurveNode::SortedAdd(KFCurveNode* child)
{
    if (!PrepareChild(child))
        return -1;
    int index = 0;
    // Stops at the first name that is not smaller, so an equal name goes in front: "B" added to
    // "a", "b", "c" gets index 1.
    while (index < GetCount() && CompareNoCase(Get(index)->GetName(), child->GetName()) < 0)
        ++index;
    return mChildren.InsertAt(index, child);
}

// Takes the child out without deleting it; the caller then has to see to it. An index out of range
// does nothing.
void KFCurveNode::Remove(int index)
{
    if (!Get(index))
        return;
    if (!GetContainerType()) {
        Get(index)->SetParent(nullptr);
        // Layers of this node or of any ancestor may have base nodes in the branch that leaves, so
        // the whole way up is searched. This must come before RemoveAt, while the index still
        // means the child.
        for (KFCurveNode* node = this; node; node = node->mParent)
            ForgetBase(node->mLayer, *Get(index));
    }
    mChildren.RemoveAt(index);
    RaiseEditStamp();
}

void KFCurveNode::Delete(int index)
{
    // Fetched first, because after Remove the index stands for the next child. For a bad index
    // both steps do nothing.
    KFCurveNode* child = Get(index);
    Remove(index);
    delete child;
}

void KFCurveNode::Delete(KFCurveNode* child)
{
    // A node that is not a child here is deleted all the same; its destructor then takes it out of
    // its own parent.
    Remove(Find(child));
    delete child;
}

KFCurveNode* KFCurveNode::Get(int index) const
{
    return index >= 0 && index < GetCount() ? mChildren[index] : nullptr;
}

// Compares pointers only and doesn't look into layers. The node itself does not count as its own
// child.
bool KFCurveNode::IsChild(KFCurveNode* node, bool recursive) const
{
    return Find(node) >= 0 ||
           (recursive && std::any_of(mChildren.begin(), mChildren.end(),
                                     [&](KFCurveNode* child) { return child->IsChild(node, true); }));
}

KFCurveNode* KFCurveNode::Find(KDataType* dataType) const
{
    for (KFCurveNode* child : mChildren) {
        if (child->GetDataType() == dataType)
            return child;
    }
    return nullptr;
}

int KFCurveNode::Find(KFCurveNode* child) const { return mChildren.Find(child); }

int KFCurveNode::Find(const char* name) const
{
    for (int i = 0; i < GetCount(); ++i) {
        if (EqualNoCase(Get(i)->GetName(), KString::ViewOf(name)))
            return i;
    }
    return -1;
}

KDataType* GetTransformType(std::string_view letter)
{
    return letter == "T"   ? KDataTypeLclTranslation::DataType
           : letter == "R" ? KDataTypeLclRotation::DataType
           : letter == "S" ? KDataTypeLclScaling::DataType
                           : nullptr;
}

/// Finds a node below by one step of a path.
KFCurveNode* KFCurveNode::FindStep(std::string_view name) const
{
    // With "T", "R" or "S" a child also matches by data type, so "T" finds a node of the type
    // KDataTypeLclTranslation whatever its name is. These letters must be upper case, while names
    // match in any case.
    KDataType* dataType = GetTransformType(name);
    for (KFCurveNode* child : mChildren) {
        if (EqualNoCase(child->mNames->mName.View(), name) || (dataType && child->GetDataType() == dataType))
            return child;
        // Depth first: a match deep below an earlier child wins over a later direct child.
        if (KFCurveNode* found = child->mChildren.GetCount() > 0 ? child->FindStep(name) : nullptr)
            return found;
    }
    return nullptr;
}

KFCurveNode* KFCurveNode::FindRecursive(const char* path) const
{
    std::string_view rest = KString::ViewOf(path);
    const KFCurveNode* node = this;
    for (;;) {
        size_t end = rest.find('/');
        // Each step may skip levels, so "T/X" finds the first "T" at any depth and then an "X" at
        // any depth below it. There is no way back: if that "T" has no "X", the result is null
        // even if another "T" has one.
        KFCurveNode* found = node->FindStep(rest.substr(0, end));
        if (!found || end == std::string_view::npos)
            return found;
        node = found;
        rest.remove_prefix(end + 1);
    }
}

KFCurveNode* KFCurveNode::FindRecursive(KDataType* dataType) const
{
    for (KFCurveNode* child : mChildren) {
        if (child->GetDataType() == dataType)
            return child;
        if (KFCurveNode* found = child->FindRecursive(dataType))
            return found;
    }
    return nullptr;
}

KFCurveNode* KFCurveNode::FindOrCreate(const char* name, bool createCurve)
{
    KFCurveNode* node = Get(Find(name));
    if (!node) {
        node = new KFCurveNode(name, name, nullptr, eLayerUntyped, 0);
        Add(node);
    }
    // An existing node without a curve gets one as well.
    if (createCurve && !node->mCurve)
        node->FCurveReplace(new KFCurve);
    return node;
}

bool KFCurveNode::GetTransformCurves(KFCurve* translation[3], KFCurve* rotation[3], KFCurve* scaling[3]) const
{
    const std::pair<const char*, KFCurve**> parts[] = {{"T", translation}, {"R", rotation}, {"S", scaling}};
    constexpr const char* kAxes[] = {"X", "Y", "Z"};
    for (auto [name, curves] : parts) {
        KFCurveNode* node = FindRecursive(name);
        for (int i = 0; i < 3; ++i) {
            KFCurveNode* channel = node ? node->FindRecursive(kAxes[i]) : nullptr;
            curves[i] = channel ? channel->FCurveGet() : nullptr;
            // Leaves at the first gap, with null in that entry and later entries unwritten. If R
            // has no Y curve, the translation is complete, rotation[0] is set, rotation[1] is null
            // and the rest is untouched. Callers should use the arrays only on true.
            if (!curves[i])
                return false;
        }
    }
    return true;
}

// ---- Names and settings

void KFCurveNode::SetNameInfo(std::shared_ptr<NameInfo> names)
{
    // The record must not be null, because FindStep and others read through it without a check.
    mNames = names ? std::move(names) : std::make_shared<NameInfo>();
    RaiseEditStamp();
}

const char* KFCurveNode::GetTypeName() const { return GetDataType() ? GetDataType()->GetName() : ""; }

// With a child index other than -1 only that child changes, and this node's own flag stays. The
// event is raised here in either case, even if there is no such child.
void KFCurveNode::SetVisibility(bool visible, bool recursive, bool withLayers, int childIndex)
{
    if (withLayers && mLayer)
        mLayer->SetVisibility(visible, recursive, true, childIndex);
    if (childIndex != -1) {
        if (KFCurveNode* child = Get(childIndex))
            child->SetVisibility(visible, recursive, withLayers);
    } else {
        SetFlag(eVisible, visible);
        for (int i = 0; recursive && i < GetCount(); ++i)
            Get(i)->SetVisibility(visible, true, withLayers);
    }
    CallbackAddEvent(eVisibilityChanged);
}

// Locks are counted, so nested ones add up and a negative count takes them back. The recursion
// reaches the layers of the children through this same loop.
void KFCurveNode::AddUserLocks(int count)
{
    for (KFCurveNode* layer = this; layer; layer = layer->mLayer) {
        layer->mUserLocks += count;
        for (KFCurveNode* child : layer->mChildren)
            child->AddUserLocks(count);
    }
}

// ---- The curve

KFCurve* KFCurveNode::FCurveSet(KFCurve* curve, bool destroyOld)
{
    // Setting the present curve again must do nothing: taking it as new would give it two owners.
    if (curve == mCurve.get())
        return nullptr;
    // The node now owns the new curve. The old one goes to the caller, who must delete it, unless
    // destroyOld is set; then the result is null.
    std::unique_ptr<KFCurve> old = std::exchange(mCurve, std::unique_ptr<KFCurve>(curve));
    if (destroyOld)
        old.reset();
    CallbackAddEvent(eCurveChanged);
    return old.release();
}

void KFCurveNode::CreateFCurve()
{
    for (KFCurveNode* child : mChildren)
        child->CreateFCurve();
    // Only nodes without children get a curve, which is also what FCurveCreated looks for.
    if (GetCount() == 0 && !mCurve)
        FCurveReplace(new KFCurve);
}

bool KFCurveNode::FCurveCreated() const
{
    return GetCount() == 0 ? mCurve != nullptr
                           : std::all_of(mChildren.begin(), mChildren.end(),
                                         [](KFCurveNode* child) { return child->FCurveCreated(); });
}

// Null for a missing curve as well as a locked one, so the setters below return false for both.
KFCurve* KFCurveNode::GetUnlockedCurve(bool respectLock) const
{
    return respectLock && IsUserLocked() ? nullptr : mCurve.get();
}

bool KFCurveNode::SetPreExtrapolation(unsigned mode, bool respectLock)
{
    KFCurve* curve = GetUnlockedCurve(respectLock);
    if (curve)
        curve->SetPreExtrapolation(mode);
    return curve;
}

bool KFCurveNode::SetPreExtrapolationCount(unsigned count, bool respectLock)
{
    KFCurve* curve = GetUnlockedCurve(respectLock);
    if (curve)
        curve->SetPreExtrapolationCount(count);
    return curve;
}

bool KFCurveNode::SetPostExtrapolation(unsigned mode, bool respectLock)
{
    KFCurve* curve = GetUnlockedCurve(respectLock);
    if (curve)
        curve->SetPostExtrapolation(mode);
    return curve;
}

bool KFCurveNode::SetPostExtrapolationCount(unsigned count, bool respectLock)
{
    KFCurve* curve = GetUnlockedCurve(respectLock);
    if (curve)
        curve->SetPostExtrapolationCount(count);
    return curve;
}

void KFCurveNode::SetColor(const float* rgb)
{
    if (mCurve)
        mCurve->SetColor(rgb);
}

// ---- Clones, templates and data nodes

KFCurveNode* KFCurveNode::CloneTemplate(bool asInstance, bool copyCurves, bool createCurves,
                                        int layerId) const
{
    KFCurveNode* clone;
    // The id is settled at the top and handed down, so with -1 the nodes below get this node's id
    // and not their own.
    if (layerId == -1)
        layerId = mLayerId;
    if (asInstance) {
        clone = new KFCurveNode(const_cast<KFCurveNode*>(this));
    } else {
        clone = new KFCurveNode(GetName(), GetTimeWarpName(), GetDataType(), mLayerType, layerId);
        clone->mUserLocks = mUserLocks;
        clone->mUseQuaternion = mUseQuaternion;
        clone->mRotationOrder = mRotationOrder;
        clone->SetFlag(eVisible, GetVisibility());
        // A clone for a layer keeps the same base node as the original; one with id 0 is not tied
        // to it.
        if (layerId != 0)
            clone->mObjectLayer = mObjectLayer;
    }
    // With createCurves alone the clone gets a new curve without the original's keys. Layers, time
    // warps and callbacks are not cloned.
    if (mCurve && (copyCurves || createCurves)) {
        clone->mCurve = std::make_unique<KFCurve>();
        if (copyCurves)
            clone->mCurve->CopyFrom(*mCurve);
    }
    for (const KFCurveNode* child : mChildren)
        clone->Add(child->CloneTemplate(asInstance, copyCurves, createCurves, layerId));
    return clone;
}

void KFCurveNode::TemplateSet(KFCurveNode* templateNode)
{
    if (templateNode == this)
        return;
    mTemplate = templateNode;
    // Null drops only this node's template; the names stay, and the children keep their templates.
    if (!templateNode)
        return;
    SetNameInfo(templateNode->mNames);
    for (int i = 0; i < std::min(GetCount(), templateNode->GetCount()); ++i)
        Get(i)->TemplateSet(templateNode->Get(i));
}

void KFCurveNode::DataNodeSet(KFCurveNode* node, bool recursive)
{
    bool leadsBack = false;
    // Looks for this node along the chain. If A leads to B, then giving B the node A stores null,
    // or DataNodeGet would never end.
    for (KFCurveNode* next = node; next; next = next->mDataNode)
        leadsBack = leadsBack || next == this;
    mDataNode = leadsBack ? nullptr : node;
    for (int i = 0; recursive && node && i < std::min(GetCount(), node->GetCount()); ++i)
        Get(i)->DataNodeSet(node->Get(i), true);
}

KFCurveNode* KFCurveNode::DataNodeGet()
{
    KFCurveNode* node = this;
    while (node->mDataNode)
        node = node->mDataNode;
    return node;
}

// ---- Time warp

void KFCurveNode::TimeWarpSet(KFCurveNode* node)
{
    // Refuses a warp that would have to wait for this node's own value.
    for (KFCurveNode* warp = node; warp; warp = warp->mTimeWarp) {
        if (warp == this || warp->IsChild(this, true))
            return;
    }
    if (node == mTimeWarp)
        return;
    // Counted before the old warp is dropped: the new one may be held only by the old one, and
    // would be deleted with it.
    if (node)
        node->IncReferenceCount();
    DropTimeWarp();
    mTimeWarp = node;
    CallbackAddEvent(eTimeWarpChanged);
}

void KFCurveNode::DropTimeWarp()
{
    KFCurveNode* warp = std::exchange(mTimeWarp, nullptr);
    if (warp && warp->DecReferenceCount() < 1)
        delete warp;
}

// ---- Changes

struct KFCurveNode::KCallbacks
{
    KCurveCallbacks<KFCurveNode, KFCurveNodeEvent> mList;
    KFCurveNodeEvent mEvent; // what the callbacks have not heard of yet
    bool mIsEnabled = true;
};

void KFCurveNode::CallbackRegister(KFCurveNodeCallback callback, void* data)
{
    if (!mCallbacks)
        mCallbacks = std::make_unique<KCallbacks>();
    mCallbacks->mList.Add(callback, data);
}

void KFCurveNode::CallbackUnregister(KFCurveNodeCallback callback, void* data)
{
    if (mCallbacks && !mCallbacks->mList.Remove(callback, data) && mCallbacks->mList.IsEmpty())
        mCallbacks.reset();
}

bool KFCurveNode::CallbackEnable(bool enable)
{
    if (!mCallbacks || mCallbacks->mIsEnabled == enable)
        return true;
    // What gathered while callbacks were off is delivered in one run. They count as disabled until
    // it is over, so an event added meanwhile starts no nested run.
    if (enable && mCallbacks->mEvent.GetEventCount() > 0)
        RunCallbacks(false);
    mCallbacks->mIsEnabled = enable;
    return true;
}

bool KFCurveNode::CallbackIsEnable() const { return !mCallbacks || mCallbacks->mIsEnabled; }

void KFCurveNode::CallbackClear()
{
    // Drops waiting events without delivering them; the callbacks stay registered.
    if (mCallbacks)
        mCallbacks->mEvent.Clear();
}

void KFCurveNode::CallbackAddEvent(int type)
{
    // The stamp rises even without callbacks, so edits stay noticeable for those who only compare
    // stamps.
    RaiseEditStamp();
    if (!mCallbacks)
        return;
    mCallbacks->mEvent.Add(type);
    ++mNodeUpdateId;
    if (mCallbacks->mIsEnabled)
        RunCallbacks(true);
}

void KFCurveNode::RunCallbacks(bool lastFirst)
{
    mCallbacks->mList.Run(this, &mCallbacks->mEvent, lastFirst);
    // Cleared only after the run, since the callbacks read this very event object.
    mCallbacks->mEvent.Clear();
}

int KFCurveNode::GetUpdateId() const
{
    // Unsigned, so that a large sum wraps instead of overflowing. The sum only serves to notice
    // change: ids 3 and 5 give 8, and 9 once the second is 6.
    unsigned sum = 0;
    ForEachCurve(*this, nullptr, false, [&](KFCurve& curve) { sum += unsigned(curve.GetUpdateId()); });
    return int(sum);
}

int KFCurveNode::GetValuesUpdateId() const
{
    unsigned sum = 0;
    ForEachCurve(*this, nullptr, true, [&](KFCurve& curve) { sum += curve.GetValuesUpdateId(); });
    return int(sum);
}

} // namespace nyxsdk_cm_infra
