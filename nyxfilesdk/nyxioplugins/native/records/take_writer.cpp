#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/nested_channels.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/containers/sorted_pairs.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_channels.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

#include <deque>

// Writes the section "Takes" of versions 5 and 6. A take there holds the objects that it moves, but in a
// scene each object has its own takes. So KTakeList first gathers the takes in one walk through the document:
//
//     Take: "walk" { TimeWarps: {...} Model: "Model::arm" { Channel: "Transform" { Channel: "T" {...} } } }

namespace nyxsdk_cm_infra
{
namespace
{

/// An object in a take, with the roots of its channels and of its default attribute's. Both may be null.
struct KAnimatedObject
{
    const KNyxObject* object;
    const KFCurveNode* own;
    const KFCurveNode* ofAttribute;
};

struct KTake
{
    /// Notes the time warps of the channel and those below it, and returns whether any of them has keys.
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
    std::vector<KAnimatedObject> groups[std::size(kTakeGroups)] = {};
    std::unordered_set<const KFCurveNode*> attributesInModels = {}; // which need no record of their own
    std::vector<KFCurveNode*> warps = {};
    std::unordered_set<const KFCurveNode*> knownWarps = {};
};

/// Whether readers would give a channel of the attribute to a property of the node. The attribute then needs
/// a record of its own.
bool HidesChannel(const KNyxObject& node, const KFCurveNode& attributeRoot)
{
    KNestedProperties properties{node};
    for (int i = 0; i < attributeRoot.GetCount(); ++i) {
        if (properties.Find(attributeRoot.Get(i)->GetName()).IsValid())
            return true;
    }
    return false;
}

/// The takes of a document, in the order in which its objects name them.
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
                AddTakesOf(*object);
            else if (auto* stack = KNyxCast<KNyxAnimStack>(&member);
                     stack && !mDocument.IsMember(stack) && HasKeys(*stack))
                WarnOfLoss(*stack, "only the stacks of the written document become takes");
        });
        if (mHasDefaultKeys)
            WarnOfLoss(mDocument, "files don't hold the keys of the default take");
    }

private:
    /// The camera switcher, then the nodes below the root.
    void AddEarlyModels(KNyxScene& scene)
    {
        auto add = [&](const KNyxNode* node) {
            if (node && node != scene.GetRootNode() && mEarlyModels.insert(node).second)
                AddTakesOf(*node);
        };
        if (const KNyxNodeAttribute* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher())
            add(switcher->GetNode());
        if (!scene.GetRootNode())
            return;
        for (KNyxNodeWalk walk(*scene.GetRootNode()); const KNyxNode* node = walk.Next();)
            add(node);
    }

    /// A node also stands in the takes that only its default attribute has.
    void AddTakesOf(const KNyxTakeNodeContainer& object)
    {
        const KNyxTakeNodeContainer* attribute = GetDefaultAttribute(object);
        for (int i = 0; !object.HasOnlyNewTake() && i < object.GetTakeNodeCount(); ++i) {
            const KNyxTakeNode& take = *object.GetTakeNode(i);
            const KFCurveNode* root = take.FindKFCurveNode();
            if (take.GetName() == kDefaultTake) {
                mHasDefaultKeys |= root && root->KeyGetCount(true) > 0;
                continue;
            }
            const KNyxTakeNode* same = attribute ? attribute->FindTakeNode(take.GetName()) : nullptr;
            Add(take.GetName(), {&object, root, same ? same->FindKFCurveNode() : nullptr});
        }
        for (int i = 1; attribute && i < attribute->GetTakeNodeCount(); ++i) { // 0 is the default take
            const KNyxTakeNode& take = *attribute->GetTakeNode(i);
            if (!object.FindTakeNode(take.GetName()))
                Add(take.GetName(), {&object, nullptr, take.FindKFCurveNode()});
        }
    }

    /// Adds the object to the take if it has keys there. The early layout has all objects of its groups, but
    /// of the nodes only the camera switcher and what lies below the root.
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
            take.attributesInModels.insert(animated.ofAttribute);
        size_t group = 0;
        while (!animated.object->Is(*kTakeGroups[group].classId))
            ++group;
        const bool isLeftOut = mOut.Is(eEarly5) && group == 0 && !mEarlyModels.contains(animated.object);
        if (mOut.Is(kTakeGroups[group].layouts) && !isLeftOut)
            take.groups[group].push_back(animated);
        else if (hasKeys && !take.attributesInModels.contains(animated.own))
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

/// The layers and the time warp of a channel that only groups others.
void WriteLayersAndTimeWarp(KRecordWriter& out, const KFCurveNode& group)
{
    if (int number; KFCurve_FindNickNumberFromTW(number, group.TimeWarpGet()))
        out.Put("TimeWarpID", number);
    if (group.LayerGet())
        WriteChannel(out, *group.LayerGet(), "LayerChannel");
}

/// Gives the channel another name in the file, and 100 times its values if it is scaled.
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

/// Under the name that the property has in the file. The early layout also has other names for shapes, for
/// the alpha of textures and for the user's properties.
void WritePropertyChannel(KRecordWriter& out, const KNyxObject& owner, KChannelProperties& properties,
                          KFCurveNode& channel)
{
    KString name = channel.GetName();
    const bool isScaled = IsInHundredths(out.GetLayout(), owner, name);
    const auto* geometry = KNyxCast<KNyxGeometry>(&owner);
    if (const KNyxProperty property = properties.FindByNameInTake(name); property.IsValid()) {
        if (!out.Is(eEarly5)) {
            if (IsNested(property) && properties.FindByNameInFile(name) != property)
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
            if (name == geometry->GetShapeName(i))
                return WriteChannelAs(out, channel, KNyxGeometry::CreateShapeChannelName(name), isScaled);
        }
    }
    WriteChannelAs(out, channel, name, isScaled);
}

/// 0 for the translation of the node, 1 for its rotation, 2 for its scaling, and -1 for any other channel.
int FindTransformPart(const KFCurveNode& channel, const KFCurveNode* transform)
{
    const char* property = channel.GetParent() == transform ? FindLocalTransform(channel.GetName()) : nullptr;
    const auto found =
        std::ranges::find(kLocalTransform, std::string_view(property ? property : channel.GetTypeName()));
    return found != std::end(kLocalTransform) ? int(found - kLocalTransform) : -1;
}

/// The local transform, then the other channels in the order of their properties.
void WriteChannels(KRecordWriter& out, const KNyxObject& owner, const KFCurveNode& root)
{
    const KFCurveNode* transform = nullptr;
    KFCurveNode* parts[std::size(kLocalTransform)] = {};
    std::vector<std::pair<int, KFCurveNode*>> others; // with the ids of their properties
    KChannelProperties properties(owner);
    auto sort = [&](KFCurveNode& channel) {
        if (const int part = FindTransformPart(channel, transform); part != -1)
            parts[part] = &channel;
        else if (const KNyxProperty property = properties.FindByNameInTake(channel.GetName());
                 property.IsValid())
            others.emplace_back(property.GetPropertyHandle().GetId(), &channel);
        else if (out.Is(eEarly5))
            others.emplace_back(INT_MAX, &channel);
        else if (channel.KeyGetCount(true) > 0)
            WarnOfLoss(owner, "a channel with keys belongs to no property");
    };
    for (int i = 0; KFCurveNode* channel = root.Get(i); ++i) {
        if (transform || !IsTransformGroup(*channel)) {
            sort(*channel);
            continue;
        }
        transform = channel;
        for (int j = 0; j < transform->GetCount(); ++j)
            sort(*transform->Get(j));
    }

    if (std::ranges::any_of(parts, std::identity())) {
        auto block = out.OpenBlock("Channel", "Transform");
        for (KFCurveNode* part : parts) {
            if (part)
                WriteChannel(out, *part);
        }
        if (transform)
            WriteLayersAndTimeWarp(out, *transform);
    }
    std::ranges::stable_sort(others, {}, &std::pair<int, KFCurveNode*>::first);
    for (auto [id, channel] : others)
        WritePropertyChannel(out, owner, properties, *channel);
}

void WriteObjects(KRecordWriter& out, const KTake& take)
{
    for (size_t i = 0; i < std::size(kTakeGroups); ++i) {
        const KTakeGroup& group = kTakeGroups[i];
        if (!out.Is(group.layouts))
            continue;
        if (group.title) {
            if (!out.Is(eEarly5))
                out.GetFile().WriteComments("");
            out.GetFile().WriteComments(group.title);
            out.GetFile().WriteComments(KString('-', 52));
            if (out.Is(eEarly5) || group.classId == &KNyxSurfaceMaterial::ClassId)
                out.GetFile().WriteComments("");
        }
        for (const auto& [object, own, ofAttribute] : take.groups[i]) {
            if (!group.record && take.attributesInModels.contains(own))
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

/// From the first to the last key of the models; the first second for a take without keys.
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
    // No "FileName": readers would prefer a file of that name, which another program may have left there.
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

/// Gives the time warps of the take their numbers, from 1 on.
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
    // Readers find a take by the summary, which lists the infos of the document.
    const bool isListed = out.GetDocument().SetTakeInfo(info);
    if (!isListed && !std::ranges::all_of(take.groups, &std::vector<KAnimatedObject>::empty))
        WarnOfLoss(out.GetDocument(), "the take \"" + take.name + "\" is not one of its own");

    auto block = out.OpenBlock("Take", take.name);
    WriteTakeInfo(out, info);
    KSet numbers;
    WriteTimeWarps(out, take, numbers);
    const KTimeWarpScope scope(&numbers);
    WriteObjects(out, take);
}

} // namespace

void WriteTakes(KRecordWriter& out)
{
    for (const KString& line : {KString("Takes and animation section"), KString('-', 52), KString()})
        out.GetFile().WriteComments(line);
    auto section = out.OpenBlock("Takes");
    out.Put("Current", out.GetDocument().GetCurrentTakeName());
    for (const KTake& take : KTakeList(out))
        WriteTake(out, take);
}

} // namespace nyxsdk_cm_infra
