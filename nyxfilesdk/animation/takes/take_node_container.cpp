/*
 * Keeps an object's takes with the index of the current one, and carries property values into the
 * curves of those takes. An empty list with index 0 stands for a default take still to be made;
 * index -1 stands for an object that is not complete. A property that is set comes in through
 * PropertyNotify, and ShowInTake passes it on to UpdateFCurveFromProperty, here and in inheriting
 * instances, where ForEachComponent pairs each component with its curve. Curves bound to the
 * default take have records in mDefaultTakeCallbacks, which point at the curves and so must be
 * dropped before those go.
 */
#include "nyxfilesdk/animation/takes/take_node_container.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curve_nodes/data_type.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/nested_channels.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/containers/name_places.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

// The takes of one object. Most objects never move, so even the default take is made when somebody asks for
// it: the list may be empty though there is one (HasOnlyNewTake). Where the channel of a property stands in a
// take, and what it is called there, is decided in channel_names.h.

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kDefaultTake = "Default";

/// Whether one of the curves at the ends of the tree has keys.
bool HasKeys(const KFCurveNode* channel)
{
    // A property without a channel in the take arrives here as null and counts as having no keys.
    if (!channel)
        return false;
    for (int i = 0; i < channel->GetCount(); ++i) {
        if (HasKeys(channel->Get(i)))
            return true;
    }
    // A channel with children is judged by them alone: if it has a curve with keys itself but its
    // three children have none, the answer is false.
    return channel->GetCount() == 0 && channel->FCurveGet() && channel->FCurveGet()->KeyGetCount() > 0;
}

KFCurveNode& GetOrCreateTransformGroup(KFCurveNode& root)
{
    // The search goes by name only, so it may hit the channel of a property that is called
    // "Transform" too; IsTransformGroup tells the two apart.
    KFCurveNode* found = root.FindRecursive("Transform");
    if (found && IsTransformGroup(*found))
        return *found;
    KFCurveNode* group = KFCurveNodeCreate("Transform", nullptr, KFCurveNode::eLayerUntyped, 0);
    // Paths lead to the first channel of a name: the group goes before that of a property.
    if (found)
        root.SortedAdd(group);
    else
        root.Add(group);
    group->SetParent(&root);
    return *group;
}

/// Creates the property's channel where it belongs in the tree.
KFCurveNode* CreateChannel(KFCurveNode& root, const char* propertyName)
{
    // A special channel brings its own name, data type and layer type, and goes into the transform
    // group if it belongs to the transform. Any other property gets an untyped channel under the
    // root, with the name that was passed in.
    const KSpecialChannel* special = FindSpecialChannel(propertyName);
    KFCurveNode* channel = special
                               ? KFCurveNodeCreate(special->mName, KDataTypeGet(special->mProperty.data()),
                                                   special->mLayerType, 0)
                               : KFCurveNodeCreate(propertyName, nullptr, KFCurveNode::eLayerUntyped, 0);
    (special && special->mIsTransform ? GetOrCreateTransformGroup(root) : root).Add(channel);
    return channel;
}

KFCurve& GetOrCreateCurve(KFCurveNode& channel)
{
    if (!channel.FCurveGet())
        channel.FCurveSet(new KFCurve);
    return *channel.FCurveGet();
}

/// Calls the function with the index, the value and the curve of each component of the property. Missing
/// curves are made.
template <class Function>
void ForEachComponent(KFCurveNode& channel, const KNyxProperty& property, Function function)
{
    // Sixteen values are enough for the largest property handled here, a matrix of four by four.
    double values[16] = {};
    ENyxType type = property.GetPropertyHandle().GetType();
    std::span<const char* const> names = GetComponentNames(type);
    // A type without component names has a single value. It is read as a number, whatever its own
    // type, and its curve sits on the channel itself instead of on a child.
    if (names.empty()) {
        property.Get(values, eNumber);
        function(0, values[0], GetOrCreateCurve(channel));
        return;
    }
    property.Get(values, type);
    for (int i = 0; i < int(names.size()); ++i) {
        // Children are matched by position, not by name. As the index rises by one, a missing
        // child is added exactly at its place: with three components and one child present, those
        // for 1 and 2 are appended.
        if (i >= channel.GetCount())
            channel.Add(KFCurveNodeCreate(names[size_t(i)], nullptr, KFCurveNode::eLayerUntyped, 0));
        function(i, values[i], GetOrCreateCurve(*channel.Get(i)));
    }
}

template <class Last>
bool IsAnimatedBesidesDefault(const std::vector<std::unique_ptr<KNyxTakeNode>>& takes, const char* node,
                              const char* channel, Last last)
{
    auto isAnimated = [&](const auto& take) { return take->IsChannelAnimated(node, channel, last); };
    // The default take is the first in the list, so the search starts at the second. The test for
    // an empty list must come first, because begin() + 1 is not valid there.
    return !takes.empty() && std::any_of(takes.begin() + 1, takes.end(), isAnimated);
}

} // namespace

NYX_REGISTER_CLASS(KNyxTakeNodeContainer)

KNyxTakeNodeContainer::KNyxTakeNodeContainer(KNyxSdkManager& manager, const char* name, KError* error)
    : KNyxObject(manager, name), mError(error)
{}

KNyxTakeNodeContainer::~KNyxTakeNodeContainer() = default;

KNyxTakeNodeContainer& KNyxTakeNodeContainer::operator=(const KNyxTakeNodeContainer& other)
{
    KNyxObject::operator=(other);
    // Only the takes and the current index are copied. The error record and the curve bindings
    // stay those of this object.
    CopyTakesFrom(other);
    return *this;
}

void KNyxTakeNodeContainer::CopyTakesFrom(const KNyxTakeNodeContainer& other)
{
    // Clearing the list would otherwise destroy the takes that are about to be copied.
    if (this == &other)
        return;
    mTakes.clear();
    for (const auto& take : other.mTakes)
        mTakes.push_back(std::make_unique<KNyxTakeNode>(*take));
    mCurrentTake = other.mCurrentTake;
    // As with what joins a document: a copy there shows the take that the others do.
    const KNyxDocument* document = GetDocument();
    const char* name = document ? document->GetCurrentTakeName() : "";
    // With no takes copied, the index stays as the other object had it, so -1 still marks an
    // incomplete object. Otherwise a name that is not found gives -1, which becomes 0, the default
    // take.
    if (*name && !mTakes.empty())
        mCurrentTake = std::max(FindTake(name), 0);
}

void KNyxTakeNodeContainer::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    Init();
}

void KNyxTakeNodeContainer::Destruct(bool recursive, bool dependents)
{
    // The records hold plain pointers to curves, so they must be taken off while the takes that
    // hold those curves still exist.
    UnregisterAllDefaultTakeCallback();
    if (!KEndingGuard::IsActive()) // somebody may be reading or writing them
        mTakes.clear();
    // With 0 here the empty list would count as a new default take, and the next GetTakeNode would
    // make one again.
    mCurrentTake = -1;
    KNyxObject::Destruct(recursive, dependents);
}

void KNyxTakeNodeContainer::Init()
{
    // On a new object the index is still -1 and the count 0, so no take is made here. Setting the
    // index to 0 then leaves the default take to be made on demand.
    if (GetTakeNodeCount() > 0)
        CreateTakeNode(kDefaultTake);
    mCurrentTake = 0;
    RaiseEditStamp();
}

void KNyxTakeNodeContainer::Reset()
{
    mTakes.clear();
    // An empty list and index 0 together are the state that HasOnlyNewTake looks for, so the next
    // request makes a fresh default take.
    mCurrentTake = 0;
    RaiseEditStamp();
}

void KNyxTakeNodeContainer::MakeDefaultTake() const
{
    // Const getters call this, which is why the list is mutable. It does nothing while the index
    // is -1 or once the list has a take.
    if (HasOnlyNewTake())
        mTakes.push_back(std::make_unique<KNyxTakeNode>(kDefaultTake));
}

/// Returns false.
bool KNyxTakeNodeContainer::Fail(const char* text) const
{
    // Without an error record the text is dropped. The fixed result lets callers write "return
    // exists || Fail(...)".
    if (mError)
        mError->SetLastError(0, text);
    return false;
}

int KNyxTakeNodeContainer::FindTake(const char* name) const
{
    constexpr size_t kFew = 16;
    const std::string_view wanted = KString::ViewOf(name);
    // The default take can be found by its name before it is made, and looking for it does not
    // make it.
    if (HasOnlyNewTake())
        return wanted == kDefaultTake ? 0 : -1;
    // Short lists are searched directly. The table is used only when there are more than 16 takes
    // and the name is not among the first 16.
    for (size_t i = 0; i < std::min(mTakes.size(), kFew); ++i) {
        if (wanted == mTakes[i]->GetName())
            return int(i);
    }
    if (mTakes.size() <= kFew)
        return -1;
    // The table hangs on the first take, so it costs objects with few takes nothing here. The
    // rename stamp is passed along because takes can change their names without this list being
    // told.
    std::unique_ptr<KNamePlaces>& places = mTakes[0]->mPlaces;
    if (!places)
        places = std::make_unique<KNamePlaces>();
    return places->Find(KString(wanted), mTakes.size(), KNyxTakeNode::GetRenameStamp(),
                        [this](size_t place) { return mTakes[place]->GetName(); });
}

KNyxTakeNode* KNyxTakeNodeContainer::CreateTakeNode(const char* name)
{
    if (FindTake(name) >= 0) {
        Fail("Take node already exists");
        return nullptr;
    }
    // The default take must exist before the copy: on an object with only a new take, creating
    // "Walk" leaves "Default" and "Walk", in that order. The list is still empty afterwards only
    // if the index is not 0, and then the new take starts blank.
    MakeDefaultTake();
    mTakes.push_back(mTakes.empty() ? std::make_unique<KNyxTakeNode>()
                                    : std::make_unique<KNyxTakeNode>(*mTakes[0]));
    mTakes.back()->mName = name;
    return mTakes.back().get();
}

bool KNyxTakeNodeContainer::RemoveTakeNode(int index)
{
    if (index == 0)
        return Fail("Cannot remove default take node");
    if (index < 0 || index >= GetTakeNodeCount())
        return Fail("Index out of range");
    // Takes behind the removed one move down by one. With take 3 current, removing 1 makes the
    // index 2, which is still the same take; removing 3 makes it 2, the take before.
    if (mCurrentTake >= index)
        --mCurrentTake;
    RaiseEditStamp();
    mTakes.erase(mTakes.begin() + index);
    // The places in the table no longer fit after the move. The first take is sure to exist, since
    // index 0 was refused above.
    mTakes[0]->mPlaces = nullptr;
    return true;
}

bool KNyxTakeNodeContainer::RemoveTakeNode(const char* name)
{
    // FindTake would make its table anew for each that is removed.
    const std::string_view wanted = KString::ViewOf(name);
    // The first take of that name is removed. Finding the default take leads to index 0, which the
    // other overload refuses.
    int index = 0;
    while (index < GetTakeNodeCount() && wanted != GetTakeNodeName(index))
        ++index;
    return index == GetTakeNodeCount() ? Fail("Unknown take node name") : RemoveTakeNode(index);
}

KNyxTakeNode* KNyxTakeNodeContainer::GetTakeNode(int index) const
{
    if (index >= 0 && index < GetTakeNodeCount()) {
        // The count is 1 even before the default take is made, so it has to be made before the
        // list is indexed. Each take is allocated on its own, so the pointer stays good when the
        // list grows.
        MakeDefaultTake();
        return mTakes[size_t(index)].get();
    }
    Fail("Take node does not exist");
    return nullptr;
}

const char* KNyxTakeNodeContainer::GetTakeNodeName(int index) const
{
    // Answering here avoids making the take just to read its name.
    if (index == 0 && HasOnlyNewTake())
        return kDefaultTake;
    const KNyxTakeNode* take = GetTakeNode(index);
    return take ? take->GetName() : nullptr;
}

bool KNyxTakeNodeContainer::SetCurrentTakeNode(const char* name)
{
    int index = FindTake(name);
    // The fallback to the default take is in place before the failure is reported, so the index is
    // valid in both cases.
    mCurrentTake = std::max(index, 0);
    RaiseEditStamp();
    return index >= 0 || Fail("Unknown take node name");
}

bool KNyxTakeNodeContainer::SetCurrentTakeNode(int index)
{
    bool exists = index >= 0 && index < GetTakeNodeCount();
    mCurrentTake = exists ? index : 0;
    RaiseEditStamp();
    return exists || Fail("Index out of range");
}

bool KNyxTakeNodeContainer::GetAnimationInterval(KTime& start, KTime& stop)
{
    // A default take that nobody has asked for has no keys, so it is not made just to find that
    // out.
    const KNyxTakeNode* take = HasOnlyNewTake() ? nullptr : GetCurrentTakeNode();
    return take && take->GetAnimationInterval(start, stop);
}

const char* KNyxTakeNodeContainer::GetSceneTakeName() const
{
    const KNyxScene* scene = GetScene();
    return scene ? scene->GetCurrentTakeName() : nullptr;
}

KNyxTakeNode* KNyxTakeNodeContainer::FindTakeNode(const char* name) const
{
    if (!name)
        name = GetSceneTakeName();
    // An unknown name, or no name outside a scene, gives null without an entry in the error
    // record, because GetTakeNode is not reached.
    int index = name ? FindTake(name) : -1;
    return index >= 0 ? GetTakeNode(index) : nullptr;
}

bool KNyxTakeNodeContainer::IsAnimated() const
{
    // This goes by the scene's take, which may differ from the object's own current take. Without
    // a channel tree there are no keys, and the walk through the properties is spared.
    const KNyxTakeNode* take = FindTakeNode(nullptr);
    if (!take || !take->FindKFCurveNode())
        return false;
    for (KNyxProperty property = GetFirstProperty(); property.IsValid();
         property = GetNextProperty(property)) {
        if (HasKeys(take->FindChannel(property)))
            return true;
    }
    return false;
}

bool KNyxTakeNodeContainer::IsChannelAnimated(const char* node, const char* channel,
                                              const char* subChannel) const
{
    return IsAnimatedBesidesDefault(mTakes, node, channel, subChannel);
}

bool KNyxTakeNodeContainer::IsChannelAnimated(const char* node, const char* channel,
                                              KDataType* dataType) const
{
    return IsAnimatedBesidesDefault(mTakes, node, channel, dataType);
}

// ---- Properties and their channels

void KNyxTakeNodeContainer::CreateChannelsForProperty(KNyxProperty& property, KNyxTakeNode* take)
{
    // The take is passed on by name, so the property finds it again through FindTakeNode.
    if (property.IsValid() && take && !take->FindChannel(property))
        property.CreateKFCurveNode(take->GetName());
}

void KNyxTakeNodeContainer::CreateKFCurveNodeProperty(KNyxProperty* property, const char* takeName)
{
    // A null name does nothing here, although FindTakeNode would take it for the scene's current
    // take. An unknown name gives a null take, which the other overload ignores.
    if (property && takeName)
        CreateKFCurveNodeProperty(*property, FindTakeNode(takeName));
}

/// The channels of its name may be those of a property in a group, which keeps them under its whole path.
static void FreeChannelName(const KNyxTakeNodeContainer& object, const KNyxProperty& property)
{
    // If the plain name now leads to a nested property, its channels are renamed to that
    // property's whole path in every take, so that the name is free for the new channel.
    const KNyxProperty owner = FindChannelOwner(object, property.GetName());
    for (int i = 0; IsNested(owner) && i < object.GetTakeNodeCount(); ++i) {
        const KFCurveNode* root = object.GetTakeNode(i)->FindKFCurveNode();
        for (int j = 0; KFCurveNode* channel = root ? root->Get(j) : nullptr; ++j) {
            if (KString::ViewOf(channel->GetName()) != property.GetName() || IsTransformGroup(*channel))
                continue;
            // Only the name changes; the time warp name and the data type are carried over. All
            // layers of the channel share the new record, so they keep one name.
            const auto names = std::make_shared<KFCurveNode::NameInfo>(KFCurveNode::NameInfo{
                owner.GetHierarchicalName(), channel->GetTimeWarpName(), channel->GetDataType()});
            for (KFCurveNode* layer = channel; layer; layer = layer->LayerGet())
                layer->SetNameInfo(names);
        }
    }
}

void KNyxTakeNodeContainer::CreateKFCurveNodeProperty(KNyxProperty& property, KNyxTakeNode* take)
{
    if (!take || !property.GetFlag(eFlagAnimatable))
        return;
    // This must come before FindChannel, which could otherwise hit the nested property's channel.
    // It is done only until the animated flag is set, just below.
    if (!IsNested(property) && !property.GetFlag(eFlagAnimated))
        FreeChannelName(*this, property);
    property.ModifyFlag(eFlagAnimated, true);
    KFCurveNode* channel = take->FindChannel(property);
    if (!channel) {
        // Rotation settings are passed only to a channel made here; one that existed keeps what it
        // has. The values are written in both cases.
        channel = CreateChannel(*take->GetKFCurveNode(), GetNewChannelName(property));
        PassRotationSettings(property, *channel);
    }
    ForEachComponent(*channel, property, [&](int component, double value, KFCurve& curve) {
        curve.SetValue(float(value));
        // Only curves of the default take are bound to the property. Repeated calls do no harm, as
        // a curve that has a record is not registered again.
        if (take == GetDefaultTakeNode())
            RegisterDefaultTakeCallback(property, component, &curve);
    });
}

void KNyxTakeNodeContainer::UpdateFCurveFromProperty(KNyxProperty& property, KNyxTakeNode* take)
{
    // FindKFCurveNode may give null, and then nothing is made: a take without channels stays
    // without them.
    KFCurveNode* root = take ? take->FindKFCurveNode() : nullptr;
    if (!root || !property.IsValid())
        return;
    KFCurveNode* channel = take->FindChannel(property);
    // The root itself may be the property's channel, if it has the name that the property's
    // channel would have.
    if (!channel && EqualNoCase(root->GetName(), PropertyNameToChannelName(property.GetName())))
        channel = root;
    if (channel)
        ForEachComponent(*channel, property,
                         [](int, double value, KFCurve& curve) { curve.SetValue(float(value)); });
}

/// An instance shows what it inherits, so this reaches the same takes of all instances, and of theirs.
static void ShowInTake(const KNyxProperty& changed, const char* takeName)
{
    // A list of work replaces recursion. If B inherits from A and C from B, setting A updates B
    // and then C; if B has a value of its own, the walk stops there and C is not reached through
    // B.
    std::vector<KNyxProperty> properties = {changed};
    while (!properties.empty()) {
        KNyxProperty property = properties.back();
        properties.pop_back();
        auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
        if (!object)
            continue;
        // Without this test, asking for the default take would make one in each instance that has
        // none yet.
        if (!object->HasOnlyNewTake()) {
            object->UpdateFCurveFromProperty(property, object->GetDefaultTakeNode());
            // Instances are matched by the name of the take, as the same index may be another take
            // there.
            object->UpdateFCurveFromProperty(property, object->FindTakeNode(takeName));
        }
        for (int i = 0, count = object->GetReferencedByCount(); i < count; ++i) {
            // The instance's property is found by the same id in its own page, and counts only
            // while it inherits its value.
            const KNyxProperty own(
                KNyxPropertyHandle(object->GetReferencedBy(i)->GetPropertyHandle().GetPage(),
                                   property.GetPropertyHandle().GetId()));
            if (own.GetValueInheritType() == eInherit)
                properties.push_back(own);
        }
    }
}

bool KNyxTakeNodeContainer::PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property)
{
    if (!property)
        return kind != ePropertySet;
    bool accepted = KNyxObject::PropertyNotify(kind, property);
    // As an unsigned number -1 is larger than any list, so this one test also covers an object
    // that is not complete, and guards the indexing below.
    if (kind != ePropertySet || size_t(mCurrentTake) >= mTakes.size())
        return accepted;
    // Most objects have no channels: their properties are to be set fast.
    const KNyxTakeNode& current = *mTakes[size_t(mCurrentTake)];
    // Instances count as well: this object may have no channels while theirs show the value it
    // hands down.
    if ((current.FindKFCurveNode() || mTakes[0]->FindKFCurveNode() || GetReferencedByCount() > 0) &&
        property->GetFlag(eFlagAnimatable))
        ShowInTake(*property, current.GetName());
    return accepted;
}

void KNyxTakeNodeContainer::PropertyRemoved(KNyxProperty* property)
{
    // The list is walked directly, so no default take is made just to remove a channel from it.
    // The property must not be null.
    for (const auto& take : mTakes) {
        KFCurveNode* channel = take->FindChannel(*property);
        // The local transform's channels have other names: they stay.
        if (channel && (EqualNoCase(channel->GetName(), property->GetName()) ||
                        property->GetHierarchicalName() == channel->GetName()))
            channel->Destroy();
    }
}

void KNyxTakeNodeContainer::RegisterDefaultTakeCallback(KNyxProperty& property, int channel, KFCurve* curve)
{
    // One curve has at most one record, so a second registration is ignored, even for another
    // property or component.
    auto hasCurve = [curve](const auto& callback) { return callback->mCurve == curve; };
    if (!property.IsValid() || !curve ||
        std::any_of(mDefaultTakeCallbacks.begin(), mDefaultTakeCallbacks.end(), hasCurve))
        return;
    // The record is allocated on its own because the curve keeps its address: growth of the list
    // must not move it.
    mDefaultTakeCallbacks.emplace_back(new KNyxDefaultTakeCallback{property, channel, curve, this});
    curve->CallbackRegister(DefaultTakeCurveCallback, mDefaultTakeCallbacks.back().get());
}

void KNyxTakeNodeContainer::UnregisterDefaultTakeCallback(KNyxDefaultTakeCallback*& callback)
{
    // The pointer is compared before it is followed, so null or another object's record changes
    // nothing.
    auto isCallback = [callback](const auto& other) { return other.get() == callback; };
    auto found = std::find_if(mDefaultTakeCallbacks.begin(), mDefaultTakeCallbacks.end(), isCallback);
    if (found == mDefaultTakeCallbacks.end())
        return;
    // The curve must let go of the record before the erase deletes it.
    callback->mCurve->CallbackUnregister(DefaultTakeCurveCallback, callback);
    mDefaultTakeCallbacks.erase(found);
    callback = nullptr;
}

void KNyxTakeNodeContainer::UnregisterAllDefaultTakeCallback()
{
    // UnregisterDefaultTakeCallback is not used here, since it erases from the list that this loop
    // walks. All curves in the records must still exist.
    for (const auto& callback : mDefaultTakeCallbacks)
        callback->mCurve->CallbackUnregister(DefaultTakeCurveCallback, callback.get());
    mDefaultTakeCallbacks.clear();
}

void KNyxTakeNodeContainer::DefaultTakeCurveCallback(KFCurve* curve, KFCurveEvent* event, void* data)
{
    // The data is the record that was passed at registration, and it leads back to the object. The
    // type is tested as a bit, so other bits may be set along with it. The call sets only the
    // local pointer to null, and the record is gone afterwards.
    auto* callback = static_cast<KNyxDefaultTakeCallback*>(data);
    if (curve && event && callback && (event->GetType() & eEventDestroy))
        callback->mContainer->UnregisterDefaultTakeCallback(callback);
}

} // namespace nyxsdk_cm_infra
