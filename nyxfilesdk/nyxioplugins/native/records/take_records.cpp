#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/nested_channels.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/containers/sorted_pairs.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/take_time_warps.h"

#include <deque>

// The section "Takes" of versions 5 and 6. Writing first lists all takes in one walk through the document,
// since each take is a record with the objects that have keys in it. Reading takes one record after the
// other; its objects exist by then, and a channel finds its property by name. Time warps are numbered for
// the length of one take, and channels refer to them by these numbers.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kDefaultTake = "Default";
constexpr const char* kLocalTransform[] = {"Lcl Translation", "Lcl Rotation", "Lcl Scaling"};

/// Channels name their time warps by the numbers of this set while it lives.
struct KTimeWarpNumbers
{
    explicit KTimeWarpNumbers(KSet* set) { KFCurve_SetTWSet(set); }
    ~KTimeWarpNumbers() { KFCurve_SetTWSet(nullptr); }
};

bool IsAnimatable(const KNyxProperty& property)
{
    return property.IsValid() && property.GetFlag(eFlagAnimatable);
}

/// The properties of an object by their own names, at any depth.
struct KOwnProperties
{
    /// Channels also go by the names of properties that lie in others, or by the whole way to them. One that
    /// can't be animated, such as a group of that name, counts only when there is no other.
    KNyxProperty Find(const char* name)
    {
        const KNyxProperty property = mObject.FindPropertyHierarchical(name);
        if (IsAnimatable(property))
            return property;
        if (mByName.empty()) {
            for (KNyxProperty next = mObject.GetFirstProperty(); next.IsValid();
                 next = mObject.GetNextProperty(next)) {
                KNyxProperty& known = mByName[next.GetName()];
                if (!known.IsValid() || (!IsAnimatable(known) && IsAnimatable(next)))
                    known = next;
            }
        }
        const auto found = mByName.find(name);
        return found == mByName.end() ? property : found->second;
    }

    const KNyxObject& mObject;
    std::unordered_map<std::string_view, KNyxProperty> mByName = {}; // made for the first that needs it
};

/// Whether files have the values of the channel times 100, as the early layout has shininess.
bool IsInHundredths(ELayout layout, const KNyxObject& owner, const KString& channelName)
{
    return layout == eEarly5 && channelName == "Shininess" && owner.Is(KNyxSurfaceMaterial::ClassId);
}

KNyxTakeNodeContainer* GetDefaultAttribute(const KNyxObject& object)
{
    const auto* node = KNyxCast<KNyxNode>(&object);
    return node ? node->GetNodeAttribute() : nullptr;
}

/// The places of a geometry's shapes by the names of their channels: "Smile (Shape)" or else, by the number,
/// "Shape 02 (Shape)". The last one of a name counts.
std::unordered_map<KString, int> NameShapeChannels(const KNyxGeometry& geometry)
{
    std::unordered_map<KString, int> places;
    for (int i = geometry.GetShapeCount() - 1; i >= 0; --i)
        places.try_emplace(KNyxGeometry::CreateShapeChannelName(KString(geometry.GetShapeName(i))), i);
    for (int i = geometry.GetShapeCount() - 1; i >= 0; --i)
        places.try_emplace(KNyxGeometry::CreateShapeChannelName(i), i);
    return places;
}

/// Finds the properties of an object, and of a node's attribute, by the names of their channels.
class KChannelProperties
{
public:
    explicit KChannelProperties(const KNyxObject& object)
        : mAttribute(GetDefaultAttribute(object)), mOwn{object}, mOfAttribute{mAttribute ? *mAttribute
                                                                                         : object}
    {}

    /// The one that readers take a channel of that name for.
    KNyxProperty Find(const KString& name)
    {
        const KNyxObject& object = mOwn.mObject;
        KNyxProperty property = object.FindProperty(name);
        auto prefer = [&property](const KNyxProperty& other) {
            if (!property.IsValid() || IsAnimatable(other))
                property = other;
        };
        if (!IsAnimatable(property) && mAttribute)
            prefer(mAttribute->FindProperty(name));
        if (!IsAnimatable(property))
            prefer(mOwn.Find(name));
        if (!IsAnimatable(property) && mAttribute)
            prefer(mOfAttribute.Find(name));
        if (property.IsValid())
            return property;
        if (const char* local = FindLocalTransform(name.View()))
            return object.FindProperty(local);
        if (const auto* texture = KNyxCast<KNyxTexture>(&object); texture && name == "Alpha")
            return texture->TextureAlpha;

        // Older files have a remark behind the name: "Smile (Shape)".
        const std::string_view bare = name.View().substr(0, name.View().find('('));
        if (bare.size() == name.View().size())
            return property;
        if (property = FindShapeWeight(name); property.IsValid())
            return property;
        return Find(KString(bare.substr(0, bare.find_last_not_of(' ') + 1)));
    }

    /// The one that has the channel of that name in the object's own takes.
    KNyxProperty FindOwn(const KString& name)
    {
        const KNyxProperty owner = FindChannelOwner(mOwn.mObject, name);
        const KNyxProperty own = owner.IsValid() ? owner : mOwn.Find(name);
        return IsAnimatable(own) ? own : Find(name);
    }

private:
    KNyxProperty FindShapeWeight(const KString& channelName)
    {
        const KNyxObject& object = mOwn.mObject;
        const auto* geometry = KNyxCast<KNyxGeometry>(object.Is(KNyxNode::ClassId) ? mAttribute : &object);
        if (!geometry)
            return {};
        if (mShapes.empty())
            mShapes = NameShapeChannels(*geometry);
        const auto found = mShapes.find(channelName);
        return found == mShapes.end() ? KNyxProperty()
                                      : geometry->FindProperty(geometry->GetShapeName(found->second));
    }

    const KNyxObject* mAttribute;
    KOwnProperties mOwn, mOfAttribute;
    std::unordered_map<KString, int> mShapes;
};

// ---- Writing

/// The objects of a take stand in groups.
struct KGroup
{
    const char* record; // null: that of each object's kind
    const kNyxClassId* classId;
    const char* title;
    unsigned layouts = kAllLayouts; // that write it
};

// clang-format off
constexpr KGroup kGroups[] = {
    {"Model",       &KNyxNode::ClassId,              "Models animation"},
    {"GenericNode", &KNyxGenericNode::ClassId,       "Generic nodes animation", eVersion6},
    {"Texture",     &KNyxTexture::ClassId,           "Textures animation"},
    {"Material",    &KNyxSurfaceMaterial::ClassId,   "Materials animation"},
    {"Constraint",  &KNyxConstraint::ClassId,        "Constraints animation", eVersion6},
    {nullptr,       &KNyxTakeNodeContainer::ClassId, nullptr, eVersion6},
};
// clang-format on

/// The roots of the channels that go into the record of an object; each may be null.
struct KAnimatedObject
{
    const KNyxObject* object;
    const KFCurveNode* own;
    const KFCurveNode* ofAttribute;
};

struct KTake
{
    /// Notes the time warps of a tree, and returns whether it has keys.
    bool Survey(const KFCurveNode* channel)
    {
        bool hasKeys = false;
        for (; channel; channel = channel->LayerGet()) {
            if (KFCurveNode* warp = channel->TimeWarpGet(); warp && knownWarps.insert(warp).second)
                warps.push_back(warp);
            hasKeys |= channel->FCurveGet() && channel->FCurveGet()->KeyGetCount() > 0;
            for (int i = 0; i < channel->GetCount(); ++i)
                hasKeys |= Survey(channel->Get(i));
        }
        return hasKeys;
    }

    KString name;
    std::vector<KAnimatedObject> groups[std::size(kGroups)] = {};
    std::unordered_set<const KFCurveNode*> inModels = {}; // the roots of attributes that need no record
    std::vector<KFCurveNode*> warps = {};
    std::unordered_set<const KFCurveNode*> knownWarps = {};
};

const KFCurveNode* FindRoot(const KNyxTakeNodeContainer* object, const char* takeName)
{
    const KNyxTakeNode* take = object ? object->FindTakeNode(takeName) : nullptr;
    return take ? take->FindKFCurveNode() : nullptr;
}

/// Whether readers would take one of the attribute's channels for the node's.
bool HidesChannel(const KNyxObject& node, const KFCurveNode& attributeRoot)
{
    KOwnProperties properties{node};
    for (int i = 0; i < attributeRoot.GetCount(); ++i) {
        if (properties.Find(attributeRoot.Get(i)->GetName()).IsValid())
            return true;
    }
    return false;
}

/// The takes of a document in the order in which they come up, found in one walk through its members.
class KTakeList : public std::deque<KTake>
{
public:
    explicit KTakeList(KRecordWriter& out) : mOut(out), mDocument(out.GetDocument())
    {
        if (out.Is(eEarly5))
            AddEarlyModels(*out.GetScene());
        mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
            if (const auto* object = KNyxCast<KNyxTakeNodeContainer>(&member);
                object && !mEarlyModels.contains(object))
                Add(*object);
            else if (auto* stack = KNyxCast<KNyxAnimStack>(&member))
                CheckStack(*stack);
        });
        if (mHasDefaultKeys)
            WarnOfLoss(mDocument, "files don't hold the keys of the default take");
    }

private:
    /// The switcher, then the hierarchy.
    void AddEarlyModels(KNyxScene& scene)
    {
        auto add = [&](const KNyxNode* node) {
            if (node && node != scene.GetRootNode() && mEarlyModels.insert(node).second)
                Add(*node);
        };
        if (const KNyxNodeAttribute* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher())
            add(switcher->GetNode());
        if (!scene.GetRootNode())
            return;
        for (KNyxNodeWalk walk(*scene.GetRootNode()); const KNyxNode* node = walk.Next();)
            add(node);
    }

    void CheckStack(KNyxAnimStack& stack) const
    {
        if (!mDocument.IsMember(&stack) && HasKeys(stack))
            WarnOfLoss(stack, "only the stacks of the written document become takes");
    }

    void Add(const KNyxTakeNodeContainer& object)
    {
        const KNyxTakeNodeContainer* attribute = GetDefaultAttribute(object);
        for (int i = 0; !object.HasOnlyNewTake() && i < object.GetTakeNodeCount(); ++i) {
            const KNyxTakeNode& take = *object.GetTakeNode(i);
            const KFCurveNode* root = take.FindKFCurveNode();
            if (take.GetName() == kDefaultTake)
                mHasDefaultKeys |= root && root->KeyGetCount(true) > 0;
            else
                Add(take.GetName(), {&object, root, FindRoot(attribute, take.GetName())});
        }
        for (int i = 1; attribute && i < attribute->GetTakeNodeCount(); ++i) {
            const KNyxTakeNode& take = *attribute->GetTakeNode(i);
            if (!object.FindTakeNode(take.GetName()))
                Add(take.GetName(), {&object, nullptr, take.FindKFCurveNode()});
        }
    }

    void Add(const char* takeName, KAnimatedObject animated)
    {
        auto known = mByName.find(takeName);
        if (known == mByName.end()) {
            KTake& take = emplace_back(KTake{takeName});
            known = mByName.emplace(take.name.View(), &take).first;
        }
        KTake& take = *known->second;
        if (animated.ofAttribute && HidesChannel(*animated.object, *animated.ofAttribute))
            animated.ofAttribute = nullptr;
        const bool hasOwnKeys = take.Survey(animated.own);
        const bool hasKeys = take.Survey(animated.ofAttribute) || hasOwnKeys;
        if (!hasKeys && !mOut.Is(eEarly5))
            return;
        if (animated.ofAttribute)
            take.inModels.insert(animated.ofAttribute);
        size_t group = 0;
        while (!animated.object->Is(*kGroups[group].classId))
            ++group;
        if (!mOut.Is(eEarly5) ||
            (group == 0 ? mEarlyModels.contains(animated.object) : mOut.Is(kGroups[group].layouts)))
            take.groups[group].push_back(animated);
        else if (hasKeys && !take.inModels.contains(animated.own))
            mOut.WarnOnce(*animated.object, "version 5 has only the keys of models, textures and materials");
    }

    KRecordWriter& mOut;
    const KNyxDocument& mDocument;
    std::unordered_map<std::string_view, KTake*> mByName;
    std::unordered_set<const KNyxObject*> mEarlyModels;
    bool mHasDefaultKeys = false;
};

void WriteChannel(KRecordWriter& out, KFCurveNode& channel, const char* record = "Channel")
{
    channel.NyxStore(&out.GetFile(), false, true, true, record, true, out.Is(eEarly5));
}

/// What a node that holds the channels of properties has itself.
void WriteLayersAndTimeWarp(KRecordWriter& out, const KFCurveNode& group)
{
    if (int number; KFCurve_FindNickNumberFromTW(number, group.TimeWarpGet()))
        out.Put("TimeWarpID", number);
    if (group.LayerGet())
        WriteChannel(out, *group.LayerGet(), "LayerChannel");
}

void WriteChannelAs(KRecordWriter& out, KFCurveNode& channel, const KString& name, bool isScaled)
{
    if (!isScaled && name == channel.GetName())
        return WriteChannel(out, channel);

    auto block = out.OpenBlock("Channel", name);
    if (const KFCurve* own = channel.FCurveGet()) {
        KFCurve curve;
        curve.CopyFrom(*own);
        if (isScaled)
            curve.KeyScaleValueAndTangeant(false, 100);
        curve.NyxStore(&out.GetFile(), false, true, out.Is(eEarly5));
    }
    for (int i = 0; i < channel.GetCount(); ++i)
        WriteChannel(out, *channel.Get(i));
    if (channel.GetLayerType() != KFCurveNode::eLayerUntyped)
        out.Put("LayerType", channel.GetLayerType());
    WriteLayersAndTimeWarp(out, channel);
}

/// A channel follows a property that has another name in the file. The early layout has names of its own for
/// some more.
void WritePropertyChannel(KRecordWriter& out, const KNyxObject& owner, KChannelProperties& properties,
                          KFCurveNode& channel)
{
    KString name = channel.GetName();
    const bool isScaled = IsInHundredths(out.GetLayout(), owner, name);
    const auto* geometry = KNyxCast<KNyxGeometry>(&owner);
    if (const KNyxProperty property = properties.FindOwn(name); property.IsValid()) {
        if (!out.Is(eEarly5)) {
            if (IsNested(property) && properties.Find(name) != property)
                name = property.GetHierarchicalName();
            for (const KString& stored : out.GetNames(property, name))
                WriteChannelAs(out, channel, stored, isScaled);
            return;
        }
        if (owner.Is(KNyxNode::ClassId) && property.GetFlag(eFlagUserDefined))
            name = GetEarlyChannelName(property);
        else if (const auto* texture = KNyxCast<KNyxTexture>(&owner);
                 texture && property == texture->TextureAlpha)
            name = "Alpha";
        for (int i = 0; geometry && i < geometry->GetShapeCount(); ++i) {
            if (name == geometry->GetShapeName(i)) {
                name = KNyxGeometry::CreateShapeChannelName(name);
                break;
            }
        }
    }
    WriteChannelAs(out, channel, name, isScaled);
}

/// The local transform, then the others in the order of their properties.
void WriteChannels(KRecordWriter& out, const KNyxObject& owner, const KFCurveNode& root)
{
    KFCurveNode* transform[std::size(kLocalTransform)] = {};
    const KFCurveNode* group = nullptr;
    std::vector<std::pair<int, KFCurveNode*>> others;
    KChannelProperties properties(owner);
    auto sort = [&](KFCurveNode& channel) {
        const auto part = std::ranges::find(kLocalTransform, std::string_view(channel.GetTypeName()));
        const char* letter = channel.GetParent() == group ? FindLocalTransform(channel.GetName()) : nullptr;
        if (letter || part != std::end(kLocalTransform))
            transform[(letter ? std::ranges::find(kLocalTransform, letter) : part) - kLocalTransform] =
                &channel;
        else if (const KNyxProperty property = properties.FindOwn(channel.GetName()); property.IsValid())
            others.emplace_back(property.GetPropertyHandle().GetId(), &channel);
        else if (out.Is(eEarly5))
            others.emplace_back(INT_MAX, &channel);
        else if (channel.KeyGetCount(true) > 0)
            WarnOfLoss(owner, "a channel with keys belongs to no property");
    };
    for (int i = 0; KFCurveNode* channel = root.Get(i); ++i) {
        if (group || !IsTransformGroup(*channel)) {
            sort(*channel);
            continue;
        }
        group = channel;
        for (int j = 0; j < group->GetCount(); ++j)
            sort(*group->Get(j));
    }

    if (std::ranges::any_of(transform, std::identity())) {
        auto block = out.OpenBlock("Channel", "Transform");
        for (KFCurveNode* channel : transform) {
            if (channel)
                WriteChannel(out, *channel);
        }
        if (group)
            WriteLayersAndTimeWarp(out, *group);
    }
    std::ranges::stable_sort(others, {}, &std::pair<int, KFCurveNode*>::first);
    for (auto [id, channel] : others)
        WritePropertyChannel(out, owner, properties, *channel);
}

void WriteObjects(KRecordWriter& out, const KTake& take)
{
    for (size_t i = 0; i < std::size(kGroups); ++i) {
        const KGroup& group = kGroups[i];
        if (!out.Is(group.layouts))
            continue;
        if (out.Is(eEarly5)) {
            for (const KString& line : {KString(group.title), KString('-', 52), KString()})
                out.GetFile().WriteComments(line);
        } else if (group.title) {
            for (const KString& line : {KString(), KString(group.title), KString('-', 52)})
                out.GetFile().WriteComments(line);
            if (group.classId == &KNyxSurfaceMaterial::ClassId)
                out.GetFile().WriteComments("");
        }
        for (const auto& [object, own, ofAttribute] : take.groups[i]) {
            if (!group.record && take.inModels.contains(own))
                continue;
            const kNyxClassId classId = object->GetRuntimeClassId();
            auto block =
                out.OpenBlock(group.record ? group.record
                                           : GetRecordName(FindObjectKind(classId, out.GetLayout()), classId),
                              object);
            out.Put("Version", 1.1);
            if (own) {
                WriteChannels(out, *object, *own);
                WriteLayersAndTimeWarp(out, *own);
            }
            auto* attribute = ofAttribute ? GetDefaultAttribute(*object) : nullptr;
            if (attribute) // unless a host has ended it
                WriteChannels(out, *attribute, *ofAttribute);
        }
    }
}

/// That of the keys of the models, else the first second.
KTimeSpan FindSpan(const KTake& take)
{
    KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
    for (const KAnimatedObject& model : take.groups[0]) {
        for (const KFCurveNode* root : {model.own, model.ofAttribute}) {
            if (root)
                root->GetAnimationInterval(start, stop);
        }
    }
    return start <= stop ? KTimeSpan(start, stop) : KTimeSpan(0, KTime::kTicksPerSecond);
}

void WriteTakeInfo(KRecordWriter& out, const KNyxTakeInfo& info)
{
    // No "FileName": readers would prefer what another program has left, or leaves later, in a file of that
    // name.
    out.Put("LocalTime", info.mLocalTimeSpan.GetStart(), info.mLocalTimeSpan.GetStop());
    out.Put("ReferenceTime", info.mReferenceTimeSpan.GetStart(), info.mReferenceTimeSpan.GetStop());
    if (!info.mDescription.IsEmpty())
        out.Put("Comments", info.mDescription);
    WriteThumbnail(out, info.GetTakeThumbnail());
    if (info.mLayers.GetCount() == 0)
        return;
    auto block = out.OpenBlock("LayerNames");
    out.Put("Version", 100);
    for (const KNyxTakeInfoLayer* layer : info.mLayers)
        out.Put("LN", layer->mId, layer->mName);
    out.Put("CurrentLayer", info.mCurrentLayer);
}

/// Numbers them from 1 on.
void WriteTimeWarps(KRecordWriter& out, const KTake& take, KSet& numbers)
{
    if (take.warps.empty())
        return;
    auto block = out.OpenBlock("TimeWarps");
    out.Put("Version", 100);
    for (KFCurveNode* warp : take.warps) {
        const int number = numbers.GetCount() + 1;
        if (!numbers.Add(uint64_t(number), reinterpret_cast<uint64_t>(warp)))
            throw std::bad_alloc();
        auto record = out.OpenBlock("TW", number);
        warp->NyxStore(&out.GetFile(), false, false, false, "Channel", false, out.Is(eEarly5));
    }
}

void WriteTake(KRecordWriter& out, const KTake& take)
{
    const KNyxTakeInfo* known = out.GetDocument().GetTakeInfo(take.name);
    KNyxTakeInfo info = known ? *known : KNyxTakeInfo();
    if (!info.mSelect || take.name.IsEmpty())
        return;
    info.mName = take.name;
    if (info.mLocalTimeSpan == KTimeSpan() || info.mReferenceTimeSpan == KTimeSpan()) {
        const KTimeSpan keys = FindSpan(take);
        for (KTimeSpan* span : {&info.mLocalTimeSpan, &info.mReferenceTimeSpan})
            *span = *span == KTimeSpan() ? keys : *span;
    }
    // Readers go by the summary, which lists the takes that the document knows of.
    const bool isListed = out.GetDocument().SetTakeInfo(info);
    if (!isListed && !std::ranges::all_of(take.groups, &std::vector<KAnimatedObject>::empty))
        WarnOfLoss(out.GetDocument(), "the take \"" + take.name + "\" is not one of its own");

    auto block = out.OpenBlock("Take", take.name);
    WriteTakeInfo(out, info);
    KSet numbers;
    WriteTimeWarps(out, take, numbers);
    const KTimeWarpNumbers inUse(&numbers);
    WriteObjects(out, take);
}

// ---- Reading

/// A time warp in a set, which it leaves when it ends: with the last channel that holds it.
struct KTimeWarpEntry
{
    static void Follow(KFCurveNode* warp, KFCurveNodeEvent* event, void* data)
    {
        if (!(event->GetType() & KFCurveNode::eDestroyed))
            return;
        const std::unique_ptr<KTimeWarpEntry> entry(static_cast<KTimeWarpEntry*>(data));
        entry->set->RemoveItem(reinterpret_cast<uint64_t>(warp));
    }

    std::shared_ptr<KSet> set;
};

/// The time warps of a take while it is read. Those that no channel holds in the end go.
class KTimeWarps
{
public:
    explicit KTimeWarps(const std::shared_ptr<KSet>& set) : mSet(set) {}
    ~KTimeWarps()
    {
        for (KFCurveNode* warp : mWarps) {
            if (warp->DecReferenceCount() < 1)
                delete warp;
        }
    }

    void Read(KRecordReader& in)
    {
        auto section = in.OpenBlock("TimeWarps");
        for (int number; section;) {
            auto block = in.OpenBlock("TW", number);
            if (!block)
                break;
            std::unique_ptr<KFCurveNode> warp(KFCurveNodeCreate(&in.GetFile(), false, false));
            if (!warp)
                continue;
            mWarps.push_back(warp.get());
            warp->IncReferenceCount();
            warp->CallbackRegister(KTimeWarpEntry::Follow, new KTimeWarpEntry{mSet});
            mSet->Add(uint64_t(number), reinterpret_cast<uint64_t>(warp.release()));
        }
    }

    /// They lead from moved times to moved times.
    void Shift(KFCurveFilterTimeShiftAndScale& filter)
    {
        for (KFCurveNode* warp : mWarps) {
            filter.Apply(*warp);
            if (warp->FCurveGet())
                warp->FCurveGet()->KeyMoveOf(false, 0, float(filter.GetShift().GetSecondDouble()));
        }
    }

private:
    std::shared_ptr<KSet> mSet;
    std::vector<KFCurveNode*> mWarps;
};

void ReadLayerNames(KRecordReader& in, KNyxTakeInfo& info)
{
    auto block = in.OpenBlock("LayerNames");
    if (!block)
        return;
    for (KNyxTakeInfoLayer layer; in.Get("LN", layer.mId, layer.mName);)
        info.mLayers.Add(new KNyxTakeInfoLayer(layer));
    info.mCurrentLayer = in.GetFile().FieldReadI("CurrentLayer", -1);
}

/// Fills the channel from the open record.
void ReadCurves(KRecordReader& in, KFCurveNode& channel)
{
    KNyx* file = &in.GetFile();
    if (channel.GetCount() == 0) {
        channel.NyxInternalRetrieve(file);
    } else if (auto block = in.OpenBlock()) {
        // Ahead of the components: the type of the layer may add one.
        channel.NyxTimeWarpNameRetrieve(file);
        channel.NyxLayerAndTimeWarpRetrieve(file);
        for (int place = 0; auto record = in.Open("Channel"); ++place) {
            const int named = channel.Find(file->FieldReadC());
            if (KFCurveNode* component = channel.Get(named >= 0 ? named : place))
                component->NyxInternalRetrieve(file);
        }
    }
}

void ReadLayersAndTimeWarp(KRecordReader& in, KFCurveNode* group)
{
    KNyx& file = in.GetFile();
    if (group && file.FieldGetInstanceCount("TimeWarpID") + file.FieldGetInstanceCount("LayerChannel") > 0)
        group->NyxLayerAndTimeWarpRetrieve(&file);
}

/// Leaves plain curves, without the keys that they don't need.
void MergeLayersAndTimeWarps(KFCurveNode& root, const KAngleRules& angles)
{
    BakeInPlace(root, angles, [&](KFCurveNode& channel) {
        if (channel.GetLayerType() == KFCurveNode::eLayerEuler) {
            channel.SetRotationOrder(angles.mOrder);
            if (!angles.mLimit) // which may not let other angles for the same rotation through
                KFCURVE_ApplyRotationFilter(&channel, KTIME_MINUS_INFINITY, KTIME_PLUS_INFINITY);
        }
        // Without a key, a pose that is held would not be saved again.
        KFCurveFilterConstantKeyReducer reducer;
        reducer.SetKeepOneKey(true);
        if (KFCURVE_GetUseConstantKeyReducer())
            reducer.Apply(channel);
    });
}

/// Reads one take into the document.
class KTakeReader
{
public:
    /// The content is the reader of the block that holds the curves, which may lie in a file of its own.
    KTakeReader(KRecordReader& in, KRecordReader& content, const KNyxTakeInfo& info)
        : mIn(in), mContent(content), mInfo(info)
    {
        if (!mInfo.mImportName.IsEmpty())
            mInfo.mName = mInfo.mImportName;
    }

    void Read()
    {
        KNyxScene* scene = mIn.GetScene();
        mInfo.SetTakeThumbnail(ReadThumbnail(mIn));
        ReadLayerNames(mContent, mInfo);
        const std::shared_ptr<KTakeTimeWarps> numbers =
            scene ? static_cast<KTakeTimeWarps*>(scene->AddTakeTimeWarpSet(mInfo.mName))->shared_from_this()
                  : std::make_shared<KTakeTimeWarps>();
        KTimeWarps warps(numbers);
        warps.Read(mContent);
        // The scene knows only of takes that some object has.
        AddTake(scene ? scene->GetRootNode() : nullptr);

        const KTimeWarpNumbers inUse(numbers.get());
        for (int i = 0; i < mContent.GetFile().FieldGetCount(); ++i) {
            const KString record = mContent.GetFile().FieldGetName(i);
            for (KString name; auto block = mContent.OpenBlock(record, name);) {
                if (auto* object = KNyxCast<KNyxTakeNodeContainer>(FindObject(record, name)))
                    ReadObject(*object);
                mContent.CheckFile("Take");
            }
        }
        Shift(warps);
        mIn.GetDocument()->SetTakeInfo(mInfo);
    }

private:
    /// In version 5 the record tells the kind, and a name needs no prefix.
    KNyxObject* FindObject(const KString& record, const KString& name)
    {
        if (mIn.Is(kSince6))
            return mIn.FindObject(mIn.GetId(name.View()));
        const KString bare = KNyxObject::StripPrefix(name);
        for (const KString& stored : {record + "::" + bare, bare, name}) {
            for (const KGroup& group : kGroups) {
                KNyxObject* object = group.record && record == group.record
                                         ? mIn.FindObject(mIn.GetId(stored.View()))
                                         : nullptr;
                if (object && object->Is(*group.classId))
                    return object;
            }
        }
        return nullptr;
    }

    KNyxTakeNode* AddTake(KNyxTakeNodeContainer* object)
    {
        if (!object)
            return nullptr;
        KNyxTakeNode* take = object->FindTakeNode(mInfo.mName);
        return mTakes.emplace_back(take ? take : object->CreateTakeNode(mInfo.mName));
    }

    void ReadObject(KNyxTakeNodeContainer& object)
    {
        KMemoryReserve::Checkpoint();
        KNyxTakeNode* own = AddTake(&object);
        KNyxTakeNode* ofAttribute = AddTake(GetDefaultAttribute(object));
        KChannelProperties properties(object);
        while (auto record = mContent.Open("Channel")) {
            const KString name = mContent.Next<KString>();
            if (name == "Transform" && ReadTransform(object, properties))
                continue;
            if (ReadChannel(properties.Find(name)) || mIn.Is(kSince6) || name == "Transform")
                continue;
            // Materials of version 5 have channels that no property follows.
            KFCurveNode* channel = own->GetKFCurveNode()->FindOrCreate(name, false);
            if (!channel)
                continue;
            channel->NyxInternalRetrieve(&mContent.GetFile(), false, true);
            if (KFCurve* curve =
                    IsInHundredths(mIn.GetLayout(), object, name) ? channel->FCurveGet() : nullptr)
                curve->KeyScaleValueAndTangeant(false, 0.01f);
        }
        ReadLayersAndTimeWarp(mContent, own->FindKFCurveNode());
        DropRepeatedValues();
        for (const KNyxTakeNode* take : {own, ofAttribute}) {
            if (mIn.mOptions.mergesLayers && take && take->FindKFCurveNode())
                MergeLayersAndTimeWarps(*take->FindKFCurveNode(), GetAngleRules(object));
        }
    }

    /// False for the channel of a property that is called "Transform".
    bool ReadTransform(KNyxTakeNodeContainer& object, KChannelProperties& properties)
    {
        auto block = mContent.OpenBlock();
        if (!block)
            return true;
        KFCurveNode* group = nullptr;
        while (auto record = mContent.Open("Channel")) {
            const KString name = mContent.Next<KString>();
            const char* local = FindLocalTransform(name.View());
            if (!local && properties.Find("Transform").IsValid())
                continue;
            KFCurveNode* channel = ReadChannel(properties.Find(local ? KString(local) : name));
            if (!channel || !local)
                continue;
            group = channel->GetParent();
            PassRotationSettings(object.FindProperty(local),
                                 *channel); // to the layers that were read as well
        }
        ReadLayersAndTimeWarp(mContent, group);
        return group;
    }

    KFCurveNode* ReadChannel(KNyxProperty property)
    {
        KFCurveNode* channel = property.IsValid() ? property.GetKFCurveNode(true, mInfo.mName) : nullptr;
        if (!channel)
            return nullptr;
        ReadCurves(mContent, *channel);
        mRead[channel] = property;
        return channel;
    }

    /// A clip shows the property wherever it has neither keys nor a value of its own, and an instance shows
    /// what it inherits. Files hold all channels of an object as long as one has keys.
    void DropRepeatedValues()
    {
        for (const auto& [channel, property] : mRead) {
            if (channel->KeyGetCount(true) > 0)
                continue;
            const KNyxObject* object = property.GetNyxObject();
            const bool isInherited =
                object && object->IsAReferenceTo() && property.GetValueInheritType() == eInherit;
            if (isInherited ||
                (!channel->LayerGet() && FindPoses(*channel, property, kPrecisionOfTexts).empty()))
                channel->Destroy();
        }
        mRead.clear();
    }

    /// By the offset that the host has asked for, or so that the first key comes to lie there.
    void Shift(KTimeWarps& warps)
    {
        constexpr int kRelative = 1;
        if ((mInfo.mMode == kRelative && mInfo.mTime == 0) || mInfo.mName.View() == kDefaultTake)
            return;
        std::ranges::sort(mTakes);
        mTakes.erase(std::unique(mTakes.begin(), mTakes.end()), mTakes.end());
        KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
        for (const KNyxTakeNode* take : mTakes)
            take->GetAnimationInterval(start, stop);
        if (start > stop)
            return;

        KFCurveFilterTimeShiftAndScale filter;
        start = std::max(start, KTime(KTIME_MINUS_INFINITY));
        filter.SetShift(mInfo.mMode == kRelative ? mInfo.mTime : AddTimes(mInfo.mTime, KTime() - start));
        for (const KNyxTakeNode* take : mTakes) {
            if (take->FindKFCurveNode())
                filter.Apply(*take->FindKFCurveNode());
        }
        warps.Shift(filter);
        KTimeSpan& span = mInfo.mLocalTimeSpan;
        span.Set(AddTimes(span.GetStart(), filter.GetShift()), AddTimes(span.GetStop(), filter.GetShift()));
    }

    KRecordReader& mIn;
    KRecordReader& mContent;
    KNyxTakeInfo mInfo;
    std::vector<KNyxTakeNode*> mTakes;                    // of the objects; some more than once
    std::unordered_map<KFCurveNode*, KNyxProperty> mRead; // of the present object; a file may have one twice
};

/// The open block holds the take, unless it names a file that is there.
bool ReadTake(KRecordReader& in, const KNyxTakeInfo& info, KTakeFiles& files)
{
    if (KString fileName; in.Get("FileName", fileName)) {
        KNyx file;
        if (files.Open(in, fileName, file)) {
            KRecordReader content(file, in.GetLayout(), in.GetManager(), nullptr, in.GetError());
            KTakeReader(in, content, info).Read();
            const KNyxFieldList::EEnding ending = KNyxImpl::Of(file).mMainList->GetEnding();
            if (content.IsDamaged() || ending == KNyxFieldList::eEndsInsideBlock ||
                ending == KNyxFieldList::eEndsTooEarly)
                in.ReportDamage("Take");
            return true;
        }
        if (in.GetFile().IsEmbedded()) {
            // The block holds the take as well.
        } else if (files.WasOpenedBefore()) {
            in.AddNotice(KString("The file \"") + fileName + "\" was read for another take than \"" +
                         info.mName + "\"");
        } else {
            const KNyx::EError error = file.GetLastErrorID();
            in.GetError().SetLastError(error == KNyx::eFileCorrupted   ? KNyxReaderErrors::eFileCorrupted
                                       : error == KNyx::eFileNotOpened ? KNyxReaderErrors::eFileNotOpened
                                                                       : KNyxReaderErrors::eFieldFileError,
                                       file.GetLastErrorString());
            return false;
        }
    }
    KTakeReader(in, in, info).Read();
    return true;
}

} // namespace

bool KTakeFiles::Open(KRecordReader& in, const KString& name, KNyx& file)
{
    const KString folder = in.GetFile().GetFullFilePath("");
    KString path = GetPathInFolder(folder, name);
    if (path.IsEmpty())
        path = GetPathInFolder(folder, ExtractFileName(name, true));
    // A stranger's link may lead to the motion of others.
    const KString realFolder = MakeFullPathNoClean(platform::GetRealFolder(folder), "");
    if (!platform::GetRealPath(path).View().starts_with(realFolder.View())) {
        if (in.GetScene() && FileExist(path)) // there is none while the options are read
            in.GetScene()->EmitMessage(KNyxLogMsg::CreateWarningLogMsg(
                "\"" + path + "\" leads to another folder, so its motion is not read"));
        path.Empty();
    }
    platform::KFileStatus status;
    const bool isThere = !path.IsEmpty() && platform::GetStatus(path, status);
    mWasOpenedBefore = isThere && !mOpened.emplace(status.mDevice, status.mIndex).second;
    return !mWasOpenedBefore && file.ProjectOpenDirectReadOnly(path);
}

const char* FindLocalTransform(std::string_view channelName)
{
    const auto found = std::ranges::find(kLocalTransform, channelName, PropertyNameToChannelName);
    return found != std::end(kLocalTransform) ? *found : nullptr;
}

KNyxProperty FindChannelProperty(const KNyxObject& object, const KString& channelName)
{
    return KChannelProperties(object).Find(channelName);
}

void WriteTakes(KRecordWriter& out)
{
    for (const KString& line : {KString("Takes and animation section"), KString('-', 52), KString()})
        out.GetFile().WriteComments(line);
    auto section = out.OpenBlock("Takes");
    out.Put("Current", out.GetDocument().GetCurrentTakeName());
    for (const KTake& take : KTakeList(out))
        WriteTake(out, take);
}

bool ReadTakes(KRecordReader& in, const KNyxStreamOptionsNyxReader& options, KString& currentTake)
{
    std::unordered_map<KString, const KNyxTakeInfo*> infos;
    for (int i = 0; i < options.GetTakeInfoCount(); ++i)
        infos.try_emplace(options.GetTakeInfo(i)->mName, options.GetTakeInfo(i));

    bool isRead = true;
    KTakeFiles files;
    if (auto section = in.OpenBlock("Takes")) {
        for (KString name; auto block = in.OpenBlock("Take", name);) {
            const auto info = infos.find(name);
            if (!name.IsEmpty() && info != infos.end() && info->second->mSelect)
                isRead &= ReadTake(in, *info->second, files);
        }
    }
    in.CheckFile("Takes");
    const auto current = infos.find(currentTake);
    if (current != infos.end() && !in.GetDocument()->GetTakeInfo(currentTake))
        currentTake = current->second->mImportName;
    return isRead;
}

} // namespace nyxsdk_cm_infra
