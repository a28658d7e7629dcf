/*
 * Lends the keys of takes to the first layers of stacks for as long as a KTakesAsStacks lives. The
 * constructor notes how many members each document has, lets AddTakes create the stacks, layers,
 * curve nodes and curves that are needed, and then owns the members past the old counts, so that
 * the destructor can destroy them again. Keys already in the scene's own stacks are not
 * overwritten. The curve nodes that hold them are gathered in mReplaced instead, which also shows
 * at the end which stacks had replaced keys in further layers.
 */
#include "nyxfilesdk/animation/stacks/take_stacks.h"

#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/layer_curves.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/scene/scene.h"

// KTakesAsStacks::AddTakes goes over the takes of all objects, CopyTake over the properties in a take.
// CopyChannel gives the first layer of the stack the keys of one property.

namespace nyxsdk_cm_infra
{
namespace
{

bool AreEqual(const KFCurveKey& a, const KFCurveKey& b)
{
    if (a.GetTime() != b.GetTime() || a.GetValue() != b.GetValue() ||
        a.GetInterpolation() != b.GetInterpolation())
        return false;
    // Slopes, weights and velocities are compared for cubic keys only. Two linear keys at the same
    // time with the same value are equal, whatever tangent data they carry. The constant mode
    // matters for constant keys alone.
    if (!a.IsCubic())
        return a.GetInterpolation() != eInterpolationConstant || a.GetConstantMode() == b.GetConstantMode();
    auto isEqual = [&](EKFCurveDataIndex data) { return a.GetDataDouble(data) == b.GetDataDouble(data); };
    return a.GetTangeantMode(true) == b.GetTangeantMode(true) &&
           std::ranges::all_of(std::array{eDataRightSlope, eDataNextLeftSlope, eDataRightWeight,
                                          eDataNextLeftWeight, eDataRightVelocity, eDataNextLeftVelocity},
                               isEqual);
}

/// Null counts as a curve without keys.
bool AreEqual(const KFCurve* a, const KFCurve* b)
{
    // Once the counts agree, the loop can use the same index for both curves. With a count of 0,
    // neither the loop nor the comparison of the ends touches the pointers, so either may be null.
    const int count = CountKeys(a);
    if (CountKeys(b) != count)
        return false;
    for (int i = 0; i < count; ++i) {
        if (!AreEqual(a->KeyGet(i), b->KeyGet(i)))
            return false;
    }
    // Equal keys still give different motion before the first and after the last key if the
    // extrapolation differs.
    auto getEnds = [](const KFCurve& curve) {
        return std::array{curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount(),
                          curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount()};
    };
    return count == 0 || getEnds(*a) == getEnds(*b);
}

KNyxAnimCurveNode& FindOrCreateComponent(KNyxAnimCurveNode& node, const char* name)
{
    for (int i = 0; auto* component = node.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        if (std::string_view(component->GetName()) == name)
            return *component;
    }
    return *KNyxAnimCurveNode::Create(&node, name);
}

/// The curve nodes with keys for the property, in all layers of the stack that has this first layer.
std::vector<KNyxAnimCurveNode*> FindNodesWithKeys(const KNyxProperty& property, const KNyxAnimLayer& first)
{
    std::vector<KNyxAnimCurveNode*> nodes;
    const auto* stack = first.GetDstObject<KNyxAnimStack>();
    for (int i = 0; auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        // Only the first layer of a node is considered. If the given layer belongs to no stack,
        // just the nodes of that layer itself count.
        auto* layer = node->GetDstObject<KNyxAnimLayer>();
        if ((layer == &first || (layer && stack && stack->IsMember(layer))) && HasKeys(*node))
            nodes.push_back(node);
    }
    return nodes;
}

void NoteReplaced(const KNyxProperty& property, const KNyxAnimLayer& first, KReplacedCurves& replaced)
{
    for (KNyxAnimCurveNode* node : FindNodesWithKeys(property, first))
        replaced.Add(property, *node);
}

/// KNyxAnimLayer creates curve nodes only in scenes, but libraries hold motion, too.
KNyxAnimCurveNode* CreateCurveNode(KNyxAnimLayer& layer, KNyxProperty& property)
{
    KNyxAnimCurveNode* node = layer.CreateCurveNode(&property);
    // In a scene, a null result stays null, and CopyChannel then reports that keys are lacking.
    // Outside of scenes, the node is put into the layer and connected to the property by hand.
    if (!node && !layer.GetScene()) {
        node = KNyxAnimCurveNode::Create(&layer, PropertyNameToChannelName(property.GetName()));
        property.ConnectSrcObject(node);
    }
    return node;
}

/// Gives the layer the channel's keys, and one at the start for each pose. If the layer has the same curves
/// already, nothing changes. Returns whether the layer holds all keys.
bool CopyChannel(const KFCurveNode& channel, const std::vector<KFCurve*>& poses, KNyxProperty& property,
                 KNyxAnimLayer& layer, KTime start, KReplacedCurves& replaced)
{
    // The channel may hold keys that none of the property's curves reach. If the curves have 4 and
    // 4 keys but the whole channel has 12, isWhole is false and the take ends up among the
    // incomplete ones.
    const KCurves curves = GetCurves(channel, property);
    int count = 0;
    for (const KFCurve* curve : curves)
        count += CountKeys(curve);
    const bool isWhole = count == CountKeys(&channel);

    const KLayerCurves own(layer, property);
    // Poses rule out this shortcut, because the comparison sees the curves as they are, without
    // the keys that are added for poses further down.
    if (poses.empty() &&
        std::ranges::equal(curves, own.mCurves, [](auto* a, auto* b) { return AreEqual(a, b); }))
        return isWhole;
    // This has to come before the new curves are made. Afterwards the search would also find the
    // node with the copied keys and leave it out of the file.
    NoteReplaced(property, layer, replaced);
    const bool hasOwn = HasKeys(own.mCurves) || own.mHasFurtherKeys;
    // A first node without keys can be filled. If the layer has keys for the property, they must
    // survive the write, so the copy goes into a separate node beside them.
    KNyxAnimCurveNode* node = own.mFirstNode && !hasOwn ? own.mFirstNode : CreateCurveNode(layer, property);
    const auto components = GetComponents(property);
    for (size_t i = 0; node && i < curves.size(); ++i) {
        const bool isPose = std::ranges::find(poses, curves[i]) != poses.end();
        if (!isPose && CountKeys(curves[i]) == 0)
            continue;
        // The component names are read with the index of the curve, so both lists must have the
        // same order. Without components, the curve hangs directly on the node.
        KNyxAnimCurveNode& holder = components.empty() ? *node : FindOrCreateComponent(*node, components[i]);
        KNyxAnimCurveKFCurve* curve = KNyxAnimCurveKFCurve::Create(&holder, "");
        curve->CopyFrom(*curves[i]);
        // The key goes into the copy, so the curve in the take stays as it was.
        if (isPose)
            curve->GetKFCurve().KeyAppendFast(start, curves[i]->GetValue());
    }
    return node && isWhole;
}

KNyxAnimLayer* FindOrCreateLayer(KNyxDocument& document, const char* takeName)
{
    // The stack is matched by its name alone. An existing stack without layers gets one, too.
    auto* stack = KNyxCast<KNyxAnimStack>(document.FindSrcObject(KNyxAnimStack::ClassId, takeName));
    if (!stack)
        stack = KNyxAnimStack::Create(&document, takeName);
    auto* layer = stack->GetSrcObject<KNyxAnimLayer>();
    return layer ? layer : KNyxAnimLayer::Create(stack, "Base");
}

/// Creates the layer when a property needs it. Returns whether it holds all keys of the take.
bool CopyTake(const KNyxTakeNode& take, const std::vector<KNyxProperty>& properties, KNyxDocument& document,
              KNyxAnimLayer*& layer, KTime start, KReplacedCurves& replaced)
{
    int count = 0;
    for (KNyxProperty property : properties) {
        KFCurveNode* channel = take.FindChannel(property);
        if (!channel)
            continue;
        const std::unique_ptr<KFCurveNode> baked =
            NeedsBaking(*channel) ? BakeChannel(*channel, GetAngleRules(*property.GetNyxObject())) : nullptr;
        // This refers to the baked copy if there is one, and the poses point to curves in it, so
        // the copy has to live until the end of the loop body.
        const KFCurveNode& plain = baked ? *baked : *channel;
        const std::vector<KFCurve*> poses = FindPoses(plain, property, kPrecisionOfCurves);
        // This asks the original channel, as do the key counts below, so that baking can't change
        // which keys count as present.
        const bool isKeyed = HasOrHadKeys(channel);
        if (!isKeyed && poses.empty())
            continue;
        // The pointer is the caller's entry for this take name, so the objects that follow reuse
        // the layer.
        layer = layer ? layer : FindOrCreateLayer(document, take.GetName());
        if (!isKeyed && !FindNodesWithKeys(property, *layer).empty())
            continue; // a pose alone replaces no keys
        // The channel had keys, but all were removed. The stack's keys are left out of the file
        // and nothing takes their place.
        if (CountKeys(channel) == 0 && poses.empty())
            NoteReplaced(property, *layer, replaced);
        else if (CopyChannel(plain, poses, property, *layer, start, replaced))
            count += CountKeys(channel);
    }
    // Keys in channels that no listed property leads to were never added up. With 10 keys in the
    // take and 6 of them copied, the result is false.
    return count == CountKeys(take.FindKFCurveNode());
}

/// The document and all documents inside it except scenes, which have stacks of their own.
std::vector<const KNyxDocument*> FindAnimatedDocuments(const KNyxDocument& outer)
{
    std::vector<const KNyxDocument*> documents = {&outer};
    // The list grows during the loop, so it is read by index. Only documents that live directly in
    // the current one are added, not those merely connected to it, so none is reached through two
    // others.
    for (size_t i = 0; i < documents.size(); ++i) {
        for (int j = 0; const auto* inner = documents[i]->GetSrcObject<KNyxDocument>(j); ++j) {
            if (!KNyxCast<KNyxScene>(inner) && inner->GetDocument() == documents[i])
                documents.push_back(inner);
        }
    }
    return documents;
}

std::vector<KNyxTakeNodeContainer*> FindObjectsWithTakes(const KNyxDocument& outer)
{
    std::vector<KNyxTakeNodeContainer*> objects;
    for (const KNyxDocument* document : FindAnimatedDocuments(outer)) {
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i) {
            if (auto* object = KNyxCast<KNyxTakeNodeContainer>(member); object && !object->HasOnlyNewTake())
                objects.push_back(object);
        }
    }
    return objects;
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

void KReplacedCurves::Add(const KNyxProperty& property, KNyxAnimCurveNode& node)
{
    // The pair must be stored first. The loop asks Has for each property that uses the node, and
    // without this entry the property just replaced would keep the node needed.
    mProperties.emplace(&node, property);
    std::vector<KNyxObject*> pending = {&node};
    while (!pending.empty()) {
        KNyxObject* object = pending.back();
        pending.pop_back();
        const KNyxProperty root = object->GetRootProperty();
        bool isNeeded = false;
        for (int i = 0; i < root.GetDstCount(); ++i) {
            const KNyxProperty user = root.GetDst(i);
            // Connections to layers and other objects that aren't curve nodes don't keep an
            // object. A node that animates two properties stays after the first Add, and goes with
            // the second one, when both pairs are known.
            isNeeded |= user.IsRoot() ? KNyxCast<KNyxAnimCurveNode>(user.GetNyxObject()) &&
                                            !mObjects.contains(user.GetNyxObject())
                                      : !Has(user, *object);
        }
        // An object that is in the set already isn't expanded again, which also ends the walk if
        // connections form a circle. A curve shared by two nodes is kept until the second node is
        // dropped and brings it up again.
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

// The object is complete when AddTakes begins, so the destructor runs even if that throws.
KTakesAsStacks::KTakesAsStacks(KNyxDocument& document) : KTakesAsStacks()
{
    // New curve nodes and curves join the document of the object that they animate.
    std::vector<std::pair<const KNyxDocument*, int>> memberCounts;
    for (const KNyxDocument* home : FindAnimatedDocuments(document))
        memberCounts.emplace_back(home, home->GetMemberCount());
    // Relies on new members being appended. If a document had 40 members and now has 46, those
    // from 40 to 45 are owned.
    auto ownNewMembers = [&] {
        for (const auto& [home, firstNew] : memberCounts) {
            for (int i = firstNew; KNyxObject* object = home->GetMember(i); ++i)
                mObjects.emplace_back(object);
        }
    };
    try {
        AddTakes(document);
    } catch (...) {
        // The destructor removes only what mObjects holds, so objects made before the exception
        // would otherwise stay in the document.
        ownNewMembers();
        throw;
    }
    ownNewMembers();
}

KTakesAsStacks::~KTakesAsStacks()
{
    // From the last to the first, which leaves no gaps in the lists of members.
    while (!mObjects.empty())
        mObjects.pop_back();
}

void KTakesAsStacks::AddTakes(KNyxDocument& document)
{
    const KMemoryWatch watch;
    std::unordered_map<KString, KNyxAnimLayer*> layers;
    for (const KNyxTakeInfo& info : ListTakeInfos(document)) // also of takes without keys
        layers[info.mName] = FindOrCreateLayer(document, info.mName);
    const std::vector<KNyxTakeNodeContainer*> objects = FindObjectsWithTakes(document);
    // The start of the poses is asked per take name while copying, so the spans must already cover
    // all objects, not just those handled so far.
    KKeySpans spans;
    for (const KNyxTakeNodeContainer* object : objects)
        AddKeys(spans, *object);
    for (const KNyxTakeNodeContainer* object : objects) {
        mHasDefaultKeys |= CountKeys(object->GetDefaultTakeNode()->FindKFCurveNode()) > 0;
        if (object->GetTakeNodeCount() == 1)
            continue;
        const std::vector<KNyxProperty> animatable = ListProperties(*object, eFlagAnimatable);
        const std::vector<KNyxProperty> animated = ListProperties(*object, eFlagAnimated);
        // Index 0 is the default take. Its keys are only noted above, not copied.
        for (int i = 1; i < object->GetTakeNodeCount(); ++i) {
            const KNyxTakeNode& take = *object->GetTakeNode(i);
            if (!take.FindKFCurveNode())
                continue;
            KMemoryReserve::Checkpoint();
            const bool hasKeys = CountKeys(take.FindKFCurveNode()) > 0;
            // A take without a take info has no layer yet. The lookup then adds a null entry,
            // which CopyTake fills when it needs the layer.
            if (!CopyTake(take, hasKeys ? animatable : animated, document, layers[take.GetName()],
                          spans[take.GetName()].GetStartOfPoses(), mReplaced))
                mIncompleteTakes.insert(take.GetName());
        }
    }
    for (const auto& [node, property] : mReplaced.mProperties) {
        const auto* layer = node->GetDstObject<KNyxAnimLayer>();
        const auto* stack = layer ? layer->GetDstObject<KNyxAnimStack>() : nullptr;
        if (stack && stack->GetSrcObject<KNyxAnimLayer>() != layer)
            mFlattenedTakes.insert(stack->GetName());
    }
    // Runs after the copying, so that stacks created there are described as well.
    for (int i = 0; auto* stack = document.GetSrcObject<KNyxAnimStack>(i); ++i) {
        KNyxTakeInfo info = DescribeStack(*stack, document);
        FillSpans(info, spans[stack->GetName()]);
        mDescribedStacks.Describe(*stack, info);
    }
}

} // namespace nyxsdk_cm_infra
