/*
 * Carries animation between two forms: takes, whose channels hang on an object's properties, and
 * stacks, whose layers hold curve nodes connected to those properties. Towards stacks, AddTakes
 * runs CopyTake for each named take that has a channel tree; the channels are baked where needed,
 * and CopyChannel writes their keys into the first layer of the stack of that name. Towards takes,
 * the KStackTakes constructor bakes, names the unnamed take, lets AddStacks fill takes from layers
 * and finally keys poses. Its take changes go through Edit, whose records the destructor replays
 * backwards, so a new step that changes a take must call Edit first. In both directions a channel
 * with keys, or with lost ones, wins over the stack, and keys that find no place mark the result
 * as incomplete.
 */
#include "nyxfilesdk/animation/stacks/take_stacks.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node_walk.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/containers/name_places.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/scene.h"

#include <array>
#include <unordered_map>

// How a scene gets the form of motion that it lacks for the time of a write. KTakeStacks adds objects, and
// destroys them in the end. KStackTakes changes takes in place: it keeps what was there, and puts it back
// last first. So neither may lose track of a change when memory runs out halfway.

namespace nyxsdk_cm_infra
{
namespace
{

// NameTakes treats this name as already given, and AddStacks does not count a current take of this
// name as a chosen one.
constexpr std::string_view kDefaultTake = "Default";

// ---- The curves of one property in both forms

/// By component; a single number has place 0.
using KCurves = std::array<KFCurve*, 16>;

int CountKeys(const KFCurve* curve) { return curve ? curve->KeyGetCount() : 0; }
int CountKeys(const KFCurveNode* channel) { return channel ? channel->KeyGetCount(true) : 0; }
// True as soon as one place is filled; the keys themselves are not looked at. That suits
// KLayerCurves, which stores just curves with keys, but not the result of GetCurves, where a curve
// without keys fills its place too.
bool HasKeys(const KCurves& curves) { return curves != KCurves{}; }

std::span<const char* const> GetComponents(const KNyxProperty& property)
{
    return GetComponentNames(property.GetPropertyHandle().GetType());
}

// A type without component names takes the channel's own curve at place 0. Otherwise place i
// belongs to component name i, and stays null where the channel lacks that component. The array
// has no bounds check, so a type may have at most 16 components.
KCurves GetCurves(const KFCurveNode& channel, const KNyxProperty& property)
{
    const auto components = GetComponents(property);
    KCurves curves = {components.empty() ? channel.FCurveGet() : nullptr};
    for (size_t i = 0; i < components.size(); ++i) {
        const KFCurveNode* component = channel.FindRecursive(components[i]);
        curves[i] = component ? component->FCurveGet() : nullptr;
    }
    return curves;
}

/// Whether the channel of a take counts for its property, and not what the stack of the take's name has: it
/// has keys, or has lost them.
bool ComesBeforeStack(const KFCurveNode* channel)
{
    bool comesFirst = false;
    if (channel)
        ForEachCurve(*channel, nullptr, true, [&](const KFCurve& curve) {
            // A curve that has lost its keys counts as well: the take then says that the property
            // stands still, and the stack's old motion must not come back.
            comesFirst |= curve.KeyGetCount() > 0 || curve.HasLostKeys();
        });
    return comesFirst;
}

/// The curves with keys that a layer has for a property.
struct KLayerCurves
{
    // Goes through the property's curve nodes in the order of their connection, and skips those of
    // other layers. If several nodes offer a curve for the same place, the first one gets it and
    // the rest set mHasOthers.
    KLayerCurves(const KNyxAnimLayer& layer, const KNyxProperty& property)
    {
        const auto components = GetComponents(property);
        for (int i = 0; auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
            if (!layer.IsMember(node))
                continue;
            // Kept even if the node has no keys, so that CopyChannel can fill it instead of making
            // another.
            mFirstNode = mFirstNode ? mFirstNode : node;
            Add(*node, components.empty() ? &mCurves[0] : nullptr, components);
        }
    }

    // The place is where a curve directly below this node belongs. It is null at the top of a
    // property with components, because a curve there belongs to none of them. Example: a curve
    // below the node of the second component name lands in mCurves[1], and a second curve below
    // that same node sets mHasOthers.
    void Add(const KNyxAnimCurveNode& node, KFCurve** place, std::span<const char* const> components)
    {
        for (int i = 0; KNyxObject* source = node.GetSrcObject(i); ++i) {
            if (auto* curve = KNyxCast<KNyxAnimCurve>(source); curve && curve->KeyGetCount() > 0) {
                // Null for curves of another kind. Their keys cannot be handed out as a KFCurve,
                // so they count among the others.
                auto* known = KNyxCast<KNyxAnimCurveKFCurve>(curve);
                if (known && place && !*place)
                    *place = &known->GetKFCurve();
                else
                    mHasOthers = true;
            } else if (auto* below = KNyxCast<KNyxAnimCurveNode>(source)) {
                // The recursive call passes no component names, so names are matched one level
                // deep; a node further down that has keys sets mHasOthers.
                const auto component = std::ranges::find(components, std::string_view(below->GetName()));
                if (component != components.end())
                    Add(*below, &mCurves[size_t(component - components.begin())], {});
                else
                    mHasOthers |= HasKeys(*below);
            }
        }
    }

    KCurves mCurves = {};
    KNyxAnimCurveNode* mFirstNode = nullptr;
    bool mHasOthers = false; // keys that have no place among the curves
};

// Compares exactly, without tolerance, so a tiny difference makes CopyChannel write a new curve.
bool AreEqual(const KFCurveKey& a, const KFCurveKey& b)
{
    if (a.GetTime() != b.GetTime() || a.GetValue() != b.GetValue() ||
        a.GetInterpolation() != b.GetInterpolation())
        return false;
    // Slopes, weights and velocities matter for cubic keys alone. Of the rest, constant keys have
    // one more setting, their mode, and for others time, value and interpolation are enough.
    if (!a.IsCubic())
        return a.GetInterpolation() != eInterpolationConstant || a.GetConstantMode() == b.GetConstantMode();
    auto isEqual = [&](EKFCurveDataIndex data) { return a.GetDataDouble(data) == b.GetDataDouble(data); };
    return a.GetTangeantMode(true) == b.GetTangeantMode(true) &&
           std::ranges::all_of(std::array{eDataRightSlope, eDataNextLeftSlope, eDataRightWeight,
                                          eDataNextLeftWeight, eDataRightVelocity, eDataNextLeftVelocity},
                               isEqual);
}

/// A curve without keys is as good as none.
bool AreEqual(const KFCurve* a, const KFCurve* b)
{
    // A null curve counts zero keys. Equal counts above zero therefore mean that neither pointer
    // is null, which the loop below relies on.
    const int count = CountKeys(a);
    if (CountKeys(b) != count)
        return false;
    for (int i = 0; i < count; ++i) {
        if (!AreEqual(a->KeyGet(i), b->KeyGet(i)))
            return false;
    }
    auto getEnds = [](const KFCurve& curve) {
        return std::array{curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount(),
                          curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount()};
    };
    // The test for zero comes first, because either pointer may be null then.
    return count == 0 || getEnds(*a) == getEnds(*b);
}

// ---- From a take into a layer

KNyxAnimCurveNode& FindOrCreateComponent(KNyxAnimCurveNode& node, const char* name)
{
    // Reuse matters when CopyChannel fills a node that was there before: it may have its component
    // nodes already, and a second one of the same name would split the component.
    for (int i = 0; auto* component = node.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        if (std::string_view(component->GetName()) == name)
            return *component;
    }
    return *KNyxAnimCurveNode::Create(&node, name);
}

/// What has keys for the property in any layer of the stack.
std::vector<KNyxAnimCurveNode*> FindKeys(const KNyxProperty& property, const KNyxAnimLayer& first)
{
    std::vector<KNyxAnimCurveNode*> nodes;
    // May be null, as a layer need not be in a stack. Then just the nodes of the given layer
    // count.
    const auto* stack = first.GetDstObject<KNyxAnimStack>();
    for (int i = 0; auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        auto* layer = node->GetDstObject<KNyxAnimLayer>();
        if ((layer == &first || (layer && stack && stack->IsMember(layer))) && HasKeys(*node))
            nodes.push_back(node);
    }
    return nodes;
}

// Records the nodes and changes nothing on them; they stay connected beside whatever CopyChannel
// adds.
void Replace(const KNyxProperty& property, const KNyxAnimLayer& first, KReplacedCurves& replaced)
{
    for (KNyxAnimCurveNode* node : FindKeys(property, first))
        replaced.Add(property, *node);
}

/// Layers make nodes in scenes alone, but libraries hold motion as well.
KNyxAnimCurveNode* CreateCurveNode(KNyxAnimLayer& layer, KNyxProperty& property)
{
    // Null is expected outside a scene, and the branch below then makes both connections itself:
    // to the layer as parent and to the property. Null inside a scene goes back to CopyChannel,
    // which reports the copy as not whole.
    KNyxAnimCurveNode* node = layer.CreateCurveNode(&property);
    if (!node && !layer.GetScene()) {
        node = KNyxAnimCurveNode::Create(&layer, PropertyNameToChannelName(property.GetName()));
        property.ConnectSrcObject(node);
    }
    return node;
}

/// Gives the layer the channel's keys, and one at the start for each pose. What the layer has already stays,
/// and with it the further layers. Returns whether the layer holds all keys.
bool CopyChannel(const KFCurveNode& channel, const std::vector<KFCurve*>& poses, KNyxProperty& property,
                 KNyxAnimLayer& layer, KTime start, KReplacedCurves& replaced)
{
    const KCurves curves = GetCurves(channel, property);
    int count = 0;
    for (const KFCurve* curve : curves)
        count += CountKeys(curve);
    // Keys that sit in the channel but in none of its component curves show up here as a
    // difference. Example: three components with 5 keys each give 15; if the channel counts 20,
    // the other 5 cannot be copied and the result is false.
    const bool isWhole = count == CountKeys(&channel);

    const KLayerCurves own(layer, property);
    // The layer has the same motion already, so its curves stay in use and are not recorded as
    // replaced. A pose rules this out, since it needs a key that has yet to be made.
    if (poses.empty() &&
        std::ranges::equal(curves, own.mCurves, [](auto* a, auto* b) { return AreEqual(a, b); }))
        return isWhole;
    // Must come before the new curves are made: FindKeys looks for nodes with keys, and would
    // otherwise list the new node as replaced too.
    Replace(property, layer, replaced);
    const bool hasOwn = HasKeys(own.mCurves) || own.mHasOthers;
    // An existing node is filled just when the layer has no keys at all for the property.
    // Otherwise a new node is made, and the old one keeps its curves unchanged.
    KNyxAnimCurveNode* node = own.mFirstNode && !hasOwn ? own.mFirstNode : CreateCurveNode(layer, property);
    const auto components = GetComponents(property);
    for (size_t i = 0; node && i < curves.size(); ++i) {
        // Poses are recognised by address, so they must have been looked up in this very channel.
        // This is why CopyTake gives the same plain channel, baked or not, to FindPoses and to
        // this function.
        const bool isPose = std::ranges::find(poses, curves[i]) != poses.end();
        if (!isPose && CountKeys(curves[i]) == 0)
            continue;
        KNyxAnimCurveNode& holder = components.empty() ? *node : FindOrCreateComponent(*node, components[i]);
        KNyxAnimCurveKFCurve* curve = KNyxAnimCurveKFCurve::Create(&holder, "");
        curve->CopyFrom(*curves[i]);
        // The copied curve has no keys yet, so a plain append keeps the keys in order. The key
        // takes the value at which the curve rests.
        if (isPose)
            curve->GetKFCurve().KeyAppendFast(start, curves[i]->GetValue());
    }
    return node && isWhole;
}

KNyxAnimLayer* FindOrCreateLayer(KNyxDocument& document, const char* takeName)
{
    // Stacks are matched by name. Of a stack with several layers the first is taken, which is also
    // the one that AddLayers and TakeOverMotion read.
    auto* stack = KNyxCast<KNyxAnimStack>(document.FindSrcObject(KNyxAnimStack::ClassId, takeName));
    if (!stack)
        stack = KNyxAnimStack::Create(&document, takeName);
    auto* layer = stack->GetSrcObject<KNyxAnimLayer>();
    return layer ? layer : KNyxAnimLayer::Create(stack, "Base");
}

std::vector<KNyxProperty> ListProperties(const KNyxObject& object, eNyxPropertyFlags flag)
{
    std::vector<KNyxProperty> properties;
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage();
    for (int id = 0; (id = page->GetMinimumPropertyId(id, false)) != -1;) {
        if (page->GetFlags(id) & flag)
            properties.push_back(KNyxPropertyHandle(page, id));
    }
    return properties;
}

/// Returns whether the layer, which is made when something needs it, holds all keys of the take.
bool CopyTake(const KNyxTakeNode& take, const std::vector<KNyxProperty>& properties, KNyxDocument& document,
              KNyxAnimLayer*& layer, KTime start, KReplacedCurves& replaced)
{
    // Sums the keys of the channels that were copied whole. The end compares this with the count
    // of the take's whole tree, so keys in a channel of no listed property, or in one copied in
    // part, make the result false.
    int count = 0;
    for (KNyxProperty property : properties) {
        KFCurveNode* channel = take.FindChannel(property);
        if (!channel)
            continue;
        // Must live as long as the plain channel and the poses, which both point into it.
        const std::unique_ptr<KFCurveNode> baked =
            NeedsBaking(*channel) ? BakeChannel(*channel, GetAngleRules(*property.GetNyxObject())) : nullptr;
        const KFCurveNode& plain = baked ? *baked : *channel;
        const std::vector<KFCurve*> poses = FindPoses(plain, property, kPrecisionOfCurves);
        const bool comesFirst = ComesBeforeStack(channel);
        if (!comesFirst && poses.empty())
            continue;
        // The pointer belongs to the caller. A layer made here is thus found again for the next
        // property and the next object with a take of this name.
        layer = layer ? layer : FindOrCreateLayer(document, take.GetName());
        if (!comesFirst && !FindKeys(property, *layer).empty())
            continue; // a pose alone replaces no keys
        // The channel has lost its keys and holds no pose: the stack's curves are recorded as
        // replaced, with nothing put in their place.
        if (CountKeys(channel) == 0 && poses.empty())
            Replace(property, *layer, replaced);
        else if (CopyChannel(plain, poses, property, *layer, start, replaced))
            count += CountKeys(channel);
    }
    return count == CountKeys(take.FindKFCurveNode());
}

/// The document and those inside, but for scenes: these have stacks of their own.
std::vector<const KNyxDocument*> FindAnimatedDocuments(const KNyxDocument& outer)
{
    // The list grows while it is walked, so documents at any depth are reached. It has to be
    // walked by index, as push_back may move the elements.
    std::vector<const KNyxDocument*> documents = {&outer};
    for (size_t i = 0; i < documents.size(); ++i) {
        for (int j = 0; const auto* inner = documents[i]->GetSrcObject<KNyxDocument>(j); ++j) {
            // A document that is merely connected here but belongs to another one is passed over.
            if (!KNyxCast<KNyxScene>(inner) && inner->GetDocument() == documents[i])
                documents.push_back(inner);
        }
    }
    return documents;
}

std::vector<KNyxTakeNodeContainer*> FindObjectsWithTakes(const KNyxDocument& outer)
{
    // Gathered in full before any copying, since new curves and nodes join the very documents that
    // are walked here.
    std::vector<KNyxTakeNodeContainer*> objects;
    for (const KNyxDocument* document : FindAnimatedDocuments(outer)) {
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i) {
            if (auto* object = KNyxCast<KNyxTakeNodeContainer>(member); object && !object->HasOnlyNewTake())
                objects.push_back(object);
        }
    }
    return objects;
}

// ---- From a layer into a take

/// Leaves the property's flags as they are.
KFCurveNode* CreateChannel(KNyxProperty& property, const char* takeName)
{
    // Works through its destructor, which runs after the channel has been made and also when that
    // throws. mProperty has to stay the first member, because the initialisers of the other two
    // read it.
    struct KKeptFlag
    {
        KNyxProperty& mProperty;
        const bool mValue = mProperty.GetFlag(eFlagAnimated);
        const KNyxInheritType mInheritType = mProperty.GetFlagInheritType(eFlagAnimated);
        ~KKeptFlag()
        {
            if (!mValue)
                mProperty.ModifyFlag(eFlagAnimated, false);
            // Looked at after the value has been put back, so that a change of the inheritance
            // caused by ModifyFlag is undone as well.
            if (mProperty.GetFlagInheritType(eFlagAnimated) != mInheritType)
                mProperty.SetFlagInheritType(eFlagAnimated, mInheritType);
        }
    } const flag{property};
    return property.CreateKFCurveNode(takeName);
}

/// Gives a channel the curves of a layer. Returns whether it holds all their keys.
bool CopyCurves(const KCurves& source, const KNyxProperty& property, KFCurveNode& channel)
{
    if (CountKeys(&channel) > 0)
        return false; // those of a property of the same name in another group
    // What the channel has without keys would change the curves.
    channel.LayerSet(nullptr, true);
    channel.TimeWarpSet(nullptr);
    PassRotationSettings(property, channel);
    bool isWhole = true;
    const KCurves curves = GetCurves(channel, property);
    for (size_t i = 0; i < curves.size(); ++i) {
        if (source[i] && curves[i]) {
            const float value = curves[i]->GetValue(); // the property's, which shows when the keys go
            // CopyFrom can bring along the source's resting value, so the property's own is saved
            // before and set again after.
            curves[i]->CopyFrom(*source[i]);
            curves[i]->SetValue(value);
        }
        // This also catches curves without a counterpart: if the source has 4 keys for a component
        // that the channel lacks, 0 is compared with 4 and the result is false.
        isWhole &= CountKeys(curves[i]) == CountKeys(source[i]);
    }
    return isWhole;
}

/// The names of the takes of the stacks: first come, first served, and numbers tell those of one name apart.
std::vector<KString> NameTakes(const std::vector<KNyxAnimStack*>& stacks, const KString& unnamed)
{
    std::vector<KString> names;
    std::unordered_map<KString, int> numbers = {{KString(kDefaultTake), 1}}; // the last one of each name
    for (const KNyxAnimStack* stack : stacks) {
        // Example: stacks named Walk, Walk and Default become Walk, "Walk 2" and "Default 2". The
        // loop goes on counting while a numbered name is taken too, so with an earlier stack
        // called "Walk 2" the second Walk becomes "Walk 3".
        const KString name = *stack->GetName() ? KString(stack->GetName()) : unnamed;
        KString& given = names.emplace_back(name);
        while (!numbers.try_emplace(given, 1).second)
            given = name + " " + ++numbers[name];
    }
    return names;
}

// Starts reversed, from plus to minus infinity, so that the first key found sets both ends and
// later ones widen the span. A start after the stop means that there are no keys.
struct KKeySpan : KTimeSpan
{
    KKeySpan() : KTimeSpan(KTIME_PLUS_INFINITY, KTIME_MINUS_INFINITY) {}
    bool HasKeys() const { return GetStart() <= GetStop(); }
    /// Where a pose gets its key.
    KTime GetStartOfPoses() const { return HasKeys() ? GetStart() : KTime(); }
};
using KKeySpans = std::unordered_map<KString, KKeySpan>; // by take

// Adds to whatever the spans hold already, so calling it for one object after another gives the
// span of a take over all of them. The default take at index 0 is included.
void AddKeys(KKeySpans& spans, const KNyxTakeNodeContainer& object)
{
    for (int i = 0; !object.HasOnlyNewTake() && i < object.GetTakeNodeCount(); ++i) {
        KKeySpan& span = spans[object.GetTakeNodeName(i)];
        object.GetTakeNode(i)->GetAnimationInterval(span.GetStart(), span.GetStop());
    }
}

/// Where nobody has set a span, it is that of the keys.
KTimeSpan OrKeys(const KTimeSpan& span, const KKeySpan& keys)
{
    // A span equal to a default KTimeSpan counts as not set. Without keys it is returned
    // unchanged, so the reversed infinities of an empty KKeySpan do not reach a take info.
    return span == KTimeSpan() && keys.HasKeys() ? keys : span;
}

void FillSpans(KNyxTakeInfo& info, const KKeySpan& keys)
{
    info.mLocalTimeSpan = OrKeys(info.mLocalTimeSpan, keys);
    info.mReferenceTimeSpan = OrKeys(info.mReferenceTimeSpan, keys);
}

/// The code of the order in which a node reads the angles of its local rotation; XYZ for other objects.
int GetOrderOfAngles(const KNyxObject& object)
{
    const auto* node = KNyxCast<KNyxNode>(&object);
    if (!node)
        return 0;
    using KNyxNode_internal::KNyxNodeData;
    const KQZTransform& transform = KNyxNodeData::GetTransform(*node).mTransform;
    // A rotation order that is switched off, or that serves the limits alone, does not affect how
    // the angles are read; the result is then 0, as for objects that are not nodes.
    const bool isUsed = transform.IsRotationActive() && !transform.GetRotationSpaceForLimitOnly();
    return isUsed ? transform.GetRotationSpace().GetRotationOrder().GetOrder() : 0;
}

} // namespace

bool HasKeys(const KNyxAnimStack& stack)
{
    for (int i = 0; const auto* layer = stack.GetSrcObject<KNyxAnimLayer>(i); ++i) {
        for (int j = 0; auto* node = layer->GetSrcObject<KNyxAnimCurveNode>(j); ++j) {
            if (HasKeys(*node))
                return true;
        }
    }
    return false;
}

// The limit function holds a plain pointer to the object, so the rules must not outlive it. It
// reads the transform anew at each call and changes the angles in place. Where no limit is enabled
// it stays unset.
KAngleRules GetAngleRules(const KNyxObject& object)
{
    using namespace KNyxNode_internal;
    KAngleRules rules = {GetOrderOfAngles(object)};
    const auto* node = KNyxCast<KNyxNode>(&object);
    if (node && KNyxNodeData::GetTransform(*node).mTransform.GetRotationLimit().GetSomethingEnable())
        rules.mLimit = [node](KgeRVector& angles) {
            KNyxVector4 r(angles.x, angles.y, angles.z);
            LimitRotation(r, KNyxNodeData::GetTransform(*node).mTransform,
                          node->GetUseRotationSpaceForLimitOnly(KNyxNode::eSourceSet));
            angles = KgeRVector(r);
        };
    return rules;
}

// Does something just for the local rotation of a node; for other properties the channel stays as
// it is. CopyCurves calls this before it asks for the curves that it fills.
void PassRotationSettings(const KNyxProperty& property, KFCurveNode& channel)
{
    const auto* node = KNyxCast<KNyxNode>(property.GetNyxObject());
    KFCurveNode* rotation = node && property == node->LclRotation
                                ? KNyxNode_internal::FindTransformChannel(&channel, "R")
                                : nullptr;
    if (!rotation)
        return;
    rotation->SetRotationOrder(GetOrderOfAngles(*node));
    // This drops candidates.
    const bool usesQuaternion = node->GetUseQuaternionForInterpolation(KNyxNode::eSourceSet);
    if (rotation->GetUseQuaternion() != usesQuaternion)
        rotation->SetUseQuaternion(usesQuaternion);
}

// ---- Takes as stacks

void KReplacedCurves::Add(const KNyxProperty& property, KNyxAnimCurveNode& node)
{
    // One node may drive several properties, so each pair is kept. The node itself joins mObjects
    // once nothing else uses it. Example: a node drives A and B. After the call for A, B is still
    // a user without a record, and the node stays out; after the call for B it goes in, and its
    // sources are examined next.
    mProperties.emplace(&node, property);
    std::vector<KNyxObject*> pending = {&node};
    while (!pending.empty()) {
        KNyxObject* object = pending.back();
        pending.pop_back();
        const KNyxProperty root = object->GetRootProperty();
        bool isNeeded = false;
        for (int i = 0; i < root.GetDstCount(); ++i) {
            const KNyxProperty user = root.GetDst(i);
            // A parent curve node counts as a user until it is in mObjects itself, and a property
            // until its link is recorded. Other objects that hold this one, such as its layer, do
            // not keep it in use.
            isNeeded |= user.IsRoot() ? KNyxCast<KNyxAnimCurveNode>(user.GetNyxObject()) &&
                                            !mObjects.contains(user.GetNyxObject())
                                      : !Has(user, *object);
        }
        // The failed insertion ends the walk at objects met before. Sources are queued after their
        // parent is in mObjects, as they would otherwise still look used by it.
        if (isNeeded || !mObjects.insert(object).second)
            continue;
        for (int i = 0; KNyxObject* source = object->GetSrcObject(i); ++i)
            pending.push_back(source);
    }
}

void KReplacedCurves::Add(const KReplacedCurves& others)
{
    mObjects.insert(others.mObjects.begin(), others.mObjects.end());
    mProperties.insert(others.mProperties.begin(), others.mProperties.end());
}

bool KReplacedCurves::Has(const KNyxProperty& property, const KNyxObject& source) const
{
    const auto [first, last] = mProperties.equal_range(&source);
    return std::any_of(first, last, [&](const auto& replaced) { return replaced.second == property; });
}

// Both guards are complete before their work begins: when it fails, their destructors undo it.

KTakeStacks::KTakeStacks(KNyxDocument& document) : KTakeStacks()
{
    // What is made for an object joins its document.
    std::vector<std::pair<const KNyxDocument*, int>> memberCounts;
    // The counts are taken before anything is made. Example: with 40 members before and 47 after,
    // those at 40 to 46 are new and become owned. This relies on new members being added at the
    // end.
    for (const KNyxDocument* home : FindAnimatedDocuments(document))
        memberCounts.emplace_back(home, home->GetMemberCount());
    auto ownNewMembers = [&] {
        for (const auto& [home, firstNew] : memberCounts) {
            for (int i = firstNew; KNyxObject* object = home->GetMember(i); ++i)
                mObjects.emplace_back(object);
        }
    };
    try {
        AddTakes(document);
    } catch (...) {
        // The destructor frees just what is in mObjects, so what was made before the failure has
        // to be handed over before the exception goes on.
        ownNewMembers();
        throw;
    }
    ownNewMembers();
}

KTakeStacks::~KTakeStacks()
{
    // The last one first: no list of members has to close a gap then.
    while (!mObjects.empty())
        mObjects.pop_back();
}

void KTakeStacks::AddTakes(KNyxDocument& document)
{
    const KMemoryWatch watch;
    // Names missing from the take infos start with a null layer here, which CopyTake fills in when
    // it needs one.
    std::unordered_map<KString, KNyxAnimLayer*> layers;
    for (const KNyxTakeInfo& info : ListTakeInfos(document)) // also of those without keys
        layers[info.mName] = FindOrCreateLayer(document, info.mName);
    const std::vector<KNyxTakeNodeContainer*> objects = FindObjectsWithTakes(document);
    // The spans must cover all objects before the first copy, because a pose gets its key where
    // the whole take starts. If one object has keys from second 10 and another from second 2, the
    // pose goes to second 2.
    KKeySpans spans;
    for (const KNyxTakeNodeContainer* object : objects)
        AddKeys(spans, *object);
    for (const KNyxTakeNodeContainer* object : objects) {
        // Keys of the default take are noted but not copied: the loop below begins with take 1.
        mHasDefaultKeys |= CountKeys(object->GetDefaultTakeNode()->FindKFCurveNode()) > 0;
        if (object->GetTakeNodeCount() == 1)
            continue;
        const std::vector<KNyxProperty> animatable = ListProperties(*object, eFlagAnimatable);
        const std::vector<KNyxProperty> animated = ListProperties(*object, eFlagAnimated);
        for (int i = 1; i < object->GetTakeNodeCount(); ++i) {
            const KNyxTakeNode& take = *object->GetTakeNode(i);
            if (!take.FindKFCurveNode())
                continue;
            KMemoryReserve::Checkpoint();
            // A take with keys is searched through all animatable properties, so keys under a
            // property that is not flagged as animated are found too. One without keys can
            // contribute just poses or lost keys, and the animated properties are enough.
            const bool hasKeys = CountKeys(take.FindKFCurveNode()) > 0;
            if (!CopyTake(take, hasKeys ? animatable : animated, document, layers[take.GetName()],
                          spans[take.GetName()].GetStartOfPoses(), mReplaced))
                mIncompleteTakes.insert(take.GetName());
        }
    }
    for (const auto& [node, property] : mReplaced.mProperties) {
        const auto* layer = node->GetDstObject<KNyxAnimLayer>();
        const auto* stack = layer ? layer->GetDstObject<KNyxAnimStack>() : nullptr;
        // The new keys went into the first layer. A replaced node in a later one means that the
        // single layer now stands for motion that was spread over several.
        if (stack && stack->GetSrcObject<KNyxAnimLayer>() != layer)
            mFlattenedTakes.insert(stack->GetName());
    }
    for (int i = 0; auto* stack = document.GetSrcObject<KNyxAnimStack>(i); ++i) {
        KNyxTakeInfo info = DescribeStack(*stack, document);
        FillSpans(info, spans[stack->GetName()]);
        mDescribedStacks.Describe(*stack, info);
    }
}

// ---- Stacks as takes

void TakeOverMotion(const KNyxAnimStack& stack)
{
    // Only the first layer is read, and a stack without layers ends the loop at once.
    const auto* layer = stack.GetSrcObject<KNyxAnimLayer>();
    for (int i = 0; const auto* node = layer ? layer->GetSrcObject<KNyxAnimCurveNode>(i) : nullptr; ++i) {
        for (int j = 0; j < node->GetDstPropertyCount(); ++j) {
            KNyxProperty property = node->GetDstProperty(j);
            const KLayerCurves source(*layer, property);
            const auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
            if (!object || !property.GetFlag(eFlagAnimatable) || !HasKeys(source.mCurves))
                continue;
            const KNyxTakeNode* take = object->FindTakeNode(stack.GetName());
            // The take has its own say on this property, so the stack's curves are left out.
            if (take && ComesBeforeStack(take->FindChannel(property)))
                continue;
            // Made directly and not through CreateChannel, so whatever this does to the property's
            // animated flag stays.
            if (KFCurveNode* channel = property.CreateKFCurveNode(stack.GetName()))
                CopyCurves(source.mCurves, property, *channel);
        }
    }
}

void DestroyWithMotion(KNyxAnimStack& stack)
{
    // Everything is gathered before an owner takes hold of it, because the walk needs the
    // connections intact. KReplacedCurves leaves out curves and nodes that something else still
    // uses, so they survive the stack.
    KReplacedCurves motion;
    const std::vector<KNyxAnimLayer*> layers = GetConnected<KNyxAnimLayer>(stack);
    for (const KNyxAnimLayer* layer : layers) {
        for (int i = 0; auto* node = layer->GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
            for (int j = 0; j < node->GetDstPropertyCount(); ++j)
                motion.Add(node->GetDstProperty(j), *node);
        }
    }
    std::deque<KNyxObjectOwner<KNyxObject>> ending(layers.begin(), layers.end());
    for (const KNyxObject* object : motion.mObjects)
        ending.emplace_back(const_cast<KNyxObject*>(object));
    ending.emplace_back(&stack);
}

// The pointer is weak because the object may be destroyed while the guard lives.
struct KStackTakes::KFormerCurrent
{
    KNyxWeakPointer<KNyxTakeNodeContainer> mObject;
    int mIndex;
};

struct KStackTakes::KFormerTake
{
    KNyxWeakPointer<KNyxTakeNodeContainer> mObject;
    // The place in the object's list of takes. It stays right as long as changes are undone last
    // first.
    size_t mIndex;
    std::unique_ptr<KNyxTakeNode> mTake; // null where the object had none
};

/// The take of a stack, while it is filled.
struct KStackTakes::KTake
{
    KString mName;
    // Refers into the map of KSpans. References into an unordered_map survive its growth, so
    // asking for further takes does no harm.
    KKeySpan& mKeys;
    std::unordered_set<KNyxTakeNodeContainer*> mEdited = {}; // the objects whose take is the guard's
};

/// Gathers them when it is first asked: most writes need none.
struct KStackTakes::KSpans
{
    KKeySpan& operator[](const KString& takeName)
    {
        // The exchange leaves null behind, so the gathering happens once. Keys that enter a take
        // later are not seen by it; AddProperty therefore widens the span itself. The first
        // request comes after NameUnnamedTake has run, so the new name is the one found.
        if (KNyxDocument* document = std::exchange(mDocument, nullptr)) {
            document->ForEachHeld<KNyxDocument>([&](const KNyxObject& member) {
                if (const auto* object = KNyxCast<KNyxTakeNodeContainer>(&member))
                    AddKeys(mSpans, *object);
            });
        }
        return mSpans[takeName];
    }

    KNyxDocument* mDocument;
    KKeySpans mSpans = {};
};

KStackTakes::KStackTakes(KNyxDocument* document)
    : mDocument(*document), mCurrentName(document->mCurrentTakeName), mError(document->mError)
{
    // Copies first and swaps last: if a copy fails, the document has not been touched. After the
    // swap the document works on the copies while mInfos holds the originals, and these very
    // objects return in the destructor.
    for (const auto& info : mDocument.mTakeInfos)
        mInfos.push_back(std::make_unique<KNyxTakeInfo>(*info));
    mInfos.swap(mDocument.mTakeInfos);
}

KStackTakes::KStackTakes(KNyxDocument& document, ETakes takes) : KStackTakes(&document)
{
    const KMemoryWatch watch;
    KSpans spans{&mDocument};
    mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        auto* object = KNyxCast<KNyxTakeNodeContainer>(&member);
        if (!object)
            return;
        // Noted before anything changes. An object with the default take alone gets its record in
        // Edit, when it first receives another take.
        if (object->GetTakeNodeCount() > 1)
            mCurrents.push_back({object, object->mCurrentTake});
        if (takes == eBakeTakes)
            BakeTakes(*object);
        if (object->GetTakeNodeCount() > 1)
            NameUnnamedTake(*object);
    });
    // Has to precede AddStacks, which appends infos for further stacks; those would otherwise be
    // matched here too.
    for (const auto& info : mDocument.mTakeInfos) {
        if (auto* stack =
                KNyxCast<KNyxAnimStack>(mDocument.FindSrcObject(KNyxAnimStack::ClassId, info->mName)))
            mDescribedStacks.Describe(*stack, DescribeStack(*stack, mDocument));
    }
    AddStacks(spans);
    mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        if (auto* object = KNyxCast<KNyxTakeNodeContainer>(&member))
            KeyPoses(*object, spans); // last, so that none hides the keys of a stack
    });
}

// A take may be recorded more than once, for instance when it is baked and later gets stack
// curves: undoing the last change first brings back the baked copy, then the original. Takes that
// were added leave in reverse as well, so earlier indices still fit. The current takes follow
// afterwards, because removing a take may shift them.
KStackTakes::~KStackTakes()
{
    for (; !mTakes.empty(); mTakes.pop_back()) {
        auto& [object, index, take] = mTakes.back();
        // The object may be gone, or the place may not exist, as when Edit failed between its
        // record and the new take.
        if (!object || index >= object->mTakes.size())
            continue;
        if (take)
            object->mTakes[index] = std::move(take);
        else
            object->RemoveTakeNode(int(index));
        object->mTakes[0]->mPlaces = nullptr; // names may be others
    }
    for (; !mCurrents.empty(); mCurrents.pop_back()) {
        if (const auto& [object, index] = mCurrents.back(); object)
            object->mCurrentTake = index;
    }
    mDocument.mCurrentTakeName = std::move(mCurrentName);
    mDocument.mError = std::move(mError);
    mDocument.mTakeInfos = std::move(mInfos);
    RaiseEditStamp();
}

/// Gives the object a take that may be changed: an empty one, or a copy of the one that it has.
KNyxTakeNode& KStackTakes::Edit(KNyxTakeNodeContainer& object, const char* takeName)
{
    RaiseEditStamp();
    // Index 0 is the default take throughout, so it has to exist before another take is appended.
    object.MakeDefaultTake();
    const int index = object.FindTake(takeName);
    if (index < 0) {
        // Both records are made before the take is appended. If that fails, the destructor finds
        // an index past the end and passes over it; the other way round, a take could stay behind
        // without a record.
        mCurrents.push_back({&object, object.mCurrentTake});
        mTakes.push_back({&object, object.mTakes.size(), nullptr});
        return *object.mTakes.emplace_back(std::make_unique<KNyxTakeNode>(takeName));
    }
    std::unique_ptr<KNyxTakeNode>& place = object.mTakes[size_t(index)];
    // The copy is made first and then swapped in, so a failure leaves the object as it was. The
    // record keeps the original itself, and thus pointers to it are valid again after the undoing.
    mTakes.push_back({&object, size_t(index), std::make_unique<KNyxTakeNode>(*place)});
    place.swap(mTakes.back().mTake);
    return *place;
}

void KStackTakes::KeyPoses(KNyxTakeNodeContainer& object, KSpans& spans)
{
    if (object.GetTakeNodeCount() == 1)
        return;
    const std::vector<KNyxProperty> properties = ListProperties(object, eFlagAnimated);
    for (const auto& take : object.mTakes) {
        // Reads the take through the object's list at each call. After Edit has swapped a copy in,
        // a second call therefore finds the curves of the copy, while the first result would point
        // into the original.
        auto find = [&] {
            std::vector<KFCurve*> poses;
            for (const KNyxProperty& property : properties) {
                if (const KFCurveNode* channel = take->FindChannel(property))
                    std::ranges::copy(FindPoses(*channel, property, kPrecisionOfCurves),
                                      std::back_inserter(poses));
            }
            return poses;
        };
        bool mayHavePose = false; // most takes have keys in all curves, and need no look at each property
        if (const KFCurveNode* root = take->FindKFCurveNode())
            ForEachCurve(*root, nullptr, false,
                         [&](const KFCurve& curve) { mayHavePose |= curve.KeyGetCount() == 0; });
        // The default take gets no keys for its poses.
        if (take == object.mTakes[0] || !mayHavePose || find().empty())
            continue;
        Edit(object, take->GetName());
        for (KFCurve* pose : find())
            pose->KeyAppendFast(spans[take->GetName()].GetStartOfPoses(), pose->GetValue());
    }
}

void KStackTakes::BakeTakes(KNyxTakeNodeContainer& object)
{
    for (const auto& take : object.mTakes) {
        if (!take->FindKFCurveNode() || !NeedsBaking(*take->FindKFCurveNode()))
            continue;
        // Edit replaces the take with a copy, so the baking leaves the original curves alone. Its
        // place in the list is the same, and the loop can go on.
        BakeInPlace(*Edit(object, take->GetName()).GetKFCurveNode(), GetAngleRules(object));
    }
}

/// Hosts that never choose a current take have their keys in one without a name, which readers pass over.
void KStackTakes::NameUnnamedTake(KNyxTakeNodeContainer& object)
{
    const KNyxTakeNode* take = object.FindTakeNode("");
    if (!take || CountKeys(take->FindKFCurveNode()) == 0)
        return;
    // The name is chosen once for the guard, so the unnamed takes of all objects end up under the
    // same one. The numbers begin at 2 and rise until no take has the name.
    if (!std::exchange(mHasUnnamed, true)) {
        for (int number = 2; mDocument.FindTakeName(mUnnamed); ++number)
            mUnnamed = KString("Unnamed ") + number;
        if (KNyxTakeInfo* info = mDocument.GetTakeInfo(""))
            info->mName = mUnnamed;
        if (mCurrentName.IsEmpty())
            mDocument.mCurrentTakeName = mUnnamed;
    }
    // The new name goes to the copy; the original keeps its own for the destructor to put back.
    Edit(object, "").SetName(mUnnamed);
}

void KStackTakes::AddStacks(KSpans& keys)
{
    std::vector<KNyxAnimStack*> stacks;
    std::vector<KString> names;
    // Libraries inside may have stacks of the same names.
    for (KNyxDocument* document : ListDocuments(mDocument)) {
        const std::vector<KNyxAnimStack*> own = GetConnected<KNyxAnimStack>(*document);
        stacks.insert(stacks.end(), own.begin(), own.end());
        // Names are told apart within one document only. Stacks of the same name in two documents
        // therefore fill the same take. Both lists grow in step: names[i] belongs to stacks[i].
        std::ranges::copy(NameTakes(own, mUnnamed), std::back_inserter(names));
    }
    if (stacks.empty())
        return;

    KString current = mDocument.mCurrentTakeName;
    const bool isTake = !current.IsEmpty() && current != kDefaultTake && mDocument.FindTakeName(current);
    // The current take stays if it exists, has keys or is the take of a stack. Otherwise a stack
    // of that name decides, or else the first one. Example: the current take is Default without
    // keys, and the stacks are Default and Walk. Their takes are "Default 2" and Walk, so "Default
    // 2" becomes current.
    if (!isTake && !keys[current].HasKeys() && std::ranges::find(names, current) == names.end()) {
        const auto named = std::ranges::find(stacks, current.View(), &KNyxAnimStack::GetName);
        current = names[named == stacks.end() ? 0 : size_t(named - stacks.begin())];
    }
    const auto* scene = KNyxCast<KNyxScene>(&mDocument);
    KNyxNode* root = scene ? scene->GetRootNode() : nullptr;
    for (size_t i = 0; i < stacks.size(); ++i) {
        KTake take{names[i], keys[names[i]]};
        if (take.mName != stacks[i]->GetName())
            mNewNames.emplace_back(stacks[i], take.mName);
        // The root node gets the take even without motion of its own, so a stack without keys
        // still has a take in the scene.
        if (root && !root->FindTakeNode(take.mName))
            Edit(*root, take.mName);
        if (!AddLayers(take, *stacks[i]))
            mIncompleteStacks.push_back(stacks[i]);
        if (KNyxTakeInfo* known = mDocument.FindTakeInfo(take.mName)) {
            // A renamed stack has met an info that belongs to something else, so that one is left
            // as it is.
            if (take.mName == stacks[i]->GetName())
                *known = DescribeStack(*stacks[i], mDocument);
            continue;
        }
        KNyxTakeInfo info = DescribeStack(*stacks[i]);
        info.mName = info.mImportName = take.mName;
        // Must follow AddLayers, which widens the span by the keys that it copies.
        FillSpans(info, take.mKeys);
        mDocument.mTakeInfos.push_back(std::make_unique<KNyxTakeInfo>(info));
    }

    // Objects with the default take alone stay with it.
    mDocument.mCurrentTakeName = current;
    for (const KFormerCurrent& former : mCurrents) {
        if (former.mObject) // unless a host has ended it
            former.mObject->mCurrentTake = std::max(former.mObject->FindTake(current), 0);
    }
    RaiseEditStamp();
}

// These two return whether the take holds all the keys.

bool KStackTakes::AddLayers(KTake& take, KNyxAnimStack& stack)
{
    bool isWhole = true;
    for (int i = 0; auto* layer = stack.GetSrcObject<KNyxAnimLayer>(i); ++i) {
        for (int j = 0; auto* node = layer->GetSrcObject<KNyxAnimCurveNode>(j); ++j) {
            KMemoryReserve::Checkpoint();
            bool isUsed = false;
            const KNyxProperty root = node->GetRootProperty();
            // Users are looked up for the first layer alone. Nodes of later layers thus count as
            // unused, and if they have keys the take is not whole, unless IsLeftBehind accepts
            // them.
            for (int k = 0; i == 0 && k < root.GetDstCount(); ++k) {
                KNyxProperty user = root.GetDst(k);
                isUsed |= !user.IsRoot() || KNyxCast<KNyxAnimCurveNode>(user.GetNyxObject());
                // The compound assignment calls AddProperty even when isWhole is false already;
                // with && the remaining properties would be skipped after the first loss.
                if (!user.IsRoot())
                    isWhole &= AddProperty(take, user, *layer, *node);
            }
            isWhole = isWhole && (isUsed || !HasKeys(*node) || IsLeftBehind(*node));
        }
    }
    return isWhole;
}

// KLayerCurves joins all nodes that the layer has for the property, and just the call for the
// first of them copies. The later ones merely report whether something was left over, so no
// property is filled twice.
bool KStackTakes::AddProperty(KTake& take, KNyxProperty& property, const KNyxAnimLayer& layer,
                              const KNyxAnimCurveNode& node)
{
    const KLayerCurves source(layer, property);
    if (source.mFirstNode != &node || !HasKeys(source.mCurves))
        return !source.mHasOthers;
    auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
    if (!object || !property.GetFlag(eFlagAnimatable))
        return false;

    const KNyxTakeNode* own = object->FindTakeNode(take.mName);
    if (own && ComesBeforeStack(own->FindChannel(property)))
        return !source.mHasOthers;
    // Comes before the channel is made, so that the channel goes into the guard's take and not
    // into the original. One record per object and take is enough for undoing it.
    if (take.mEdited.insert(object).second)
        Edit(*object, take.mName);
    KFCurveNode& channel = *CreateChannel(property, take.mName);
    const bool isWhole = CopyCurves(source.mCurves, property, channel);
    // Widens the take's span in KSpans, from which AddStacks fills the take info and KeyPoses gets
    // its starting time.
    channel.GetAnimationInterval(take.mKeys.GetStart(), take.mKeys.GetStop());
    return isWhole && !source.mHasOthers;
}

} // namespace nyxsdk_cm_infra
