#include "nyxfilesdk/animation/stacks/take_stacks.h"

#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/layer_curves.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/base/containers/name_places.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/scene.h"

// KStacksAsTakes::AddStacks goes over all stacks, AddLayers over the curve nodes in one of them, and
// AddProperty copies the keys of one property. Edit replaces a take by a copy first, and the destructor puts
// it back.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kDefaultTake = "Default";

/// Creates the property's channel in the take, but leaves the flags of the property as they are.
KFCurveNode* CreateChannel(KNyxProperty& property, const char* takeName)
{
    struct KKeptFlag
    {
        KNyxProperty& mProperty;
        const bool mValue = mProperty.GetFlag(eFlagAnimated);
        const KNyxInheritType mInheritType = mProperty.GetFlagInheritType(eFlagAnimated);
        ~KKeptFlag()
        {
            if (!mValue)
                mProperty.ModifyFlag(eFlagAnimated, false);
            if (mProperty.GetFlagInheritType(eFlagAnimated) != mInheritType)
                mProperty.SetFlagInheritType(eFlagAnimated, mInheritType);
        }
    } const flag{property};
    return property.CreateKFCurveNode(takeName);
}

/// Gives the channel the curves of a layer. Returns whether it holds all their keys.
bool CopyCurves(const KCurves& source, const KNyxProperty& property, KFCurveNode& channel)
{
    if (CountKeys(&channel) > 0)
        return false; // it has the keys of a property with the same name in another group
    // The channel's own layers and time warp would change the motion.
    channel.LayerSet(nullptr, true);
    channel.TimeWarpSet(nullptr);
    PassRotationSettings(property, channel);
    bool isWhole = true;
    const KCurves curves = GetCurves(channel, property);
    for (size_t i = 0; i < curves.size(); ++i) {
        if (source[i] && curves[i]) {
            const float value = curves[i]->GetValue(); // the property's, which counts when the keys are gone
            curves[i]->CopyFrom(*source[i]);
            curves[i]->SetValue(value);
        }
        isWhole &= CountKeys(curves[i]) == CountKeys(source[i]);
    }
    return isWhole;
}

/// The names for the takes of the stacks. Of stacks with the same name, all but the first get a number.
std::vector<KString> NameTakes(const std::vector<KNyxAnimStack*>& stacks, const KString& unnamed)
{
    std::vector<KString> names;
    std::unordered_map<KString, int> numbers = {{KString(kDefaultTake), 1}}; // the highest of each name
    for (const KNyxAnimStack* stack : stacks) {
        const KString name = *stack->GetName() ? KString(stack->GetName()) : unnamed;
        KString& given = names.emplace_back(name);
        while (!numbers.try_emplace(given, 1).second)
            given = name + " " + ++numbers[name];
    }
    return names;
}

/// The order of the node's local rotation, as channels store it.
int GetOrderOfAngles(const KNyxNode& node)
{
    const KQZTransform& transform = KNyxNode_internal::KNyxNodeData::GetTransform(node).mTransform;
    const bool isUsed = transform.IsRotationActive() && !transform.GetRotationSpaceForLimitOnly();
    return isUsed ? transform.GetRotationSpace().GetRotationOrder().GetOrder() : 0;
}

} // namespace

KAngleRules GetAngleRules(const KNyxObject& object)
{
    using namespace KNyxNode_internal;
    const auto* node = KNyxCast<KNyxNode>(&object);
    KAngleRules rules = {node ? GetOrderOfAngles(*node) : 0};
    if (node && KNyxNodeData::GetTransform(*node).mTransform.GetRotationLimit().GetSomethingEnable())
        rules.mLimit = [node](KgeRVector& angles) {
            KNyxVector4 r(angles.x, angles.y, angles.z);
            LimitRotation(r, KNyxNodeData::GetTransform(*node).mTransform,
                          node->GetUseRotationSpaceForLimitOnly(KNyxNode::eSourceSet));
            angles = KgeRVector(r);
        };
    return rules;
}

void PassRotationSettings(const KNyxProperty& property, KFCurveNode& channel)
{
    const auto* node = KNyxCast<KNyxNode>(property.GetNyxObject());
    KFCurveNode* rotation = node && property == node->LclRotation
                                ? KNyxNode_internal::FindTransformChannel(&channel, "R")
                                : nullptr;
    if (!rotation)
        return;
    rotation->SetRotationOrder(GetOrderOfAngles(*node));
    // SetUseQuaternion drops the channel's candidates, so it is called only for a new setting.
    const bool usesQuaternion = node->GetUseQuaternionForInterpolation(KNyxNode::eSourceSet);
    if (rotation->GetUseQuaternion() != usesQuaternion)
        rotation->SetUseQuaternion(usesQuaternion);
}

void TakeOverMotion(const KNyxAnimStack& stack)
{
    const auto* layer = stack.GetSrcObject<KNyxAnimLayer>();
    for (int i = 0; const auto* node = layer ? layer->GetSrcObject<KNyxAnimCurveNode>(i) : nullptr; ++i) {
        for (int j = 0; j < node->GetDstPropertyCount(); ++j) {
            KNyxProperty property = node->GetDstProperty(j);
            const KLayerCurves source(*layer, property);
            const auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
            if (!object || !property.GetFlag(eFlagAnimatable) || !HasKeys(source.mCurves))
                continue;
            const KNyxTakeNode* take = object->FindTakeNode(stack.GetName());
            if (take && HasOrHadKeys(take->FindChannel(property)))
                continue;
            if (KFCurveNode* channel = property.CreateKFCurveNode(stack.GetName()))
                CopyCurves(source.mCurves, property, *channel);
        }
    }
}

void DestroyWithMotion(KNyxAnimStack& stack)
{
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

struct KStacksAsTakes::KFormerTake
{
    KNyxWeakPointer<KNyxTakeNodeContainer> mObject;
    size_t mIndex;
    std::unique_ptr<KNyxTakeNode> mTake; // null if the object had none of the name
};

/// The take that gets the keys of a stack, in all objects.
struct KStacksAsTakes::KTake
{
    KString mName;
    KKeySpan& mKeys;
    std::unordered_set<KNyxTakeNodeContainer*> mEdited = {}; // objects that have a copy by now
};

/// The times of the keys in all takes. Most writes never ask for them, so they are gathered at the first use.
struct KStacksAsTakes::KSpans
{
    KKeySpan& operator[](const KString& takeName)
    {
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

KStacksAsTakes::KStacksAsTakes(KNyxDocument* document)
    : mDocument(*document), mCurrentName(document->mCurrentTakeName), mError(document->mError)
{
    for (const auto& info : mDocument.mTakeInfos)
        mInfos.push_back(std::make_unique<KNyxTakeInfo>(*info));
    mInfos.swap(mDocument.mTakeInfos);
}

KStacksAsTakes::KStacksAsTakes(KNyxDocument& document, ETakes takes) : KStacksAsTakes(&document)
{
    const KMemoryWatch watch;
    KSpans spans{&mDocument};
    mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        auto* object = KNyxCast<KNyxTakeNodeContainer>(&member);
        if (!object)
            return;
        if (object->GetTakeNodeCount() > 1)
            mCurrentTakes.emplace_back(object, object->mCurrentTake);
        if (takes == eBakeTakes)
            BakeTakes(*object);
        if (object->GetTakeNodeCount() > 1)
            NameUnnamedTake(*object);
    });
    AddStacks(spans);
    mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        if (auto* object = KNyxCast<KNyxTakeNodeContainer>(&member))
            KeyPoses(*object, spans); // last: a keyed pose would keep the keys of a stack out
    });
}

KStacksAsTakes::~KStacksAsTakes()
{
    for (; !mTakes.empty(); mTakes.pop_back()) {
        auto& [object, index, take] = mTakes.back();
        if (!object || index >= object->mTakes.size())
            continue;
        if (take)
            object->mTakes[index] = std::move(take);
        else
            object->RemoveTakeNode(int(index));
        object->mTakes[0]->mPlaces = nullptr; // names may be others
    }
    for (; !mCurrentTakes.empty(); mCurrentTakes.pop_back()) {
        if (const auto& [object, index] = mCurrentTakes.back(); object)
            object->mCurrentTake = index;
    }
    mDocument.mCurrentTakeName = std::move(mCurrentName);
    mDocument.mError = std::move(mError);
    mDocument.mTakeInfos = std::move(mInfos);
    RaiseEditStamp();
}

/// Gives the object a take of this name that may be changed: a copy of its own one, or an empty one.
KNyxTakeNode& KStacksAsTakes::Edit(KNyxTakeNodeContainer& object, const char* takeName)
{
    RaiseEditStamp();
    object.MakeDefaultTake();
    const int index = object.FindTake(takeName);
    if (index < 0) {
        mCurrentTakes.emplace_back(&object, object.mCurrentTake);
        mTakes.push_back({&object, object.mTakes.size(), nullptr});
        return *object.mTakes.emplace_back(std::make_unique<KNyxTakeNode>(takeName));
    }
    std::unique_ptr<KNyxTakeNode>& place = object.mTakes[size_t(index)];
    mTakes.push_back({&object, size_t(index), std::make_unique<KNyxTakeNode>(*place)});
    place.swap(mTakes.back().mTake);
    return *place;
}

void KStacksAsTakes::KeyPoses(KNyxTakeNodeContainer& object, KSpans& spans)
{
    if (object.GetTakeNodeCount() == 1)
        return;
    const std::vector<KNyxProperty> properties = ListProperties(object, eFlagAnimated);
    for (const auto& take : object.mTakes) {
        auto find = [&] {
            std::vector<KFCurve*> poses;
            for (const KNyxProperty& property : properties) {
                if (const KFCurveNode* channel = take->FindChannel(property))
                    std::ranges::copy(FindPoses(*channel, property, kPrecisionOfCurves),
                                      std::back_inserter(poses));
            }
            return poses;
        };
        bool mayHavePose = false; // most takes have keys in all curves, so the slower search is rare
        if (const KFCurveNode* root = take->FindKFCurveNode())
            ForEachCurve(*root, nullptr, false,
                         [&](const KFCurve& curve) { mayHavePose |= curve.KeyGetCount() == 0; });
        if (take == object.mTakes[0] || !mayHavePose || find().empty())
            continue;
        Edit(object, take->GetName());
        for (KFCurve* pose : find())
            pose->KeyAppendFast(spans[take->GetName()].GetStartOfPoses(), pose->GetValue());
    }
}

void KStacksAsTakes::BakeTakes(KNyxTakeNodeContainer& object)
{
    for (const auto& take : object.mTakes) {
        if (!take->FindKFCurveNode() || !NeedsBaking(*take->FindKFCurveNode()))
            continue;
        BakeInPlace(*Edit(object, take->GetName()).GetKFCurveNode(), GetAngleRules(object));
    }
}

/// Keys that were set without a current take are in a take without a name, which readers of files ignore.
void KStacksAsTakes::NameUnnamedTake(KNyxTakeNodeContainer& object)
{
    const KNyxTakeNode* take = object.FindTakeNode("");
    if (!take || CountKeys(take->FindKFCurveNode()) == 0)
        return;
    if (!std::exchange(mHasUnnamed, true)) {
        for (int number = 2; mDocument.FindTakeName(mUnnamed); ++number)
            mUnnamed = KString("Unnamed ") + number;
        if (KNyxTakeInfo* info = mDocument.GetTakeInfo(""))
            info->mName = mUnnamed;
        if (mCurrentName.IsEmpty())
            mDocument.mCurrentTakeName = mUnnamed;
    }
    Edit(object, "").SetName(mUnnamed);
}

void KStacksAsTakes::AddStacks(KSpans& keys)
{
    std::vector<KNyxAnimStack*> stacks;
    std::vector<KString> names;
    // Each document inside has its own numbering, since it may have stacks of the same names.
    for (KNyxDocument* document : ListDocuments(mDocument)) {
        const std::vector<KNyxAnimStack*> own = GetConnected<KNyxAnimStack>(*document);
        stacks.insert(stacks.end(), own.begin(), own.end());
        std::ranges::copy(NameTakes(own, mUnnamed), std::back_inserter(names));
    }
    if (stacks.empty())
        return;

    // A current take that doesn't exist, or the default one without keys, gives way to the take of a stack:
    // of the stack with its name, or else of the first.
    KString current = mDocument.mCurrentTakeName;
    const bool isTake = !current.IsEmpty() && current != kDefaultTake && mDocument.FindTakeName(current);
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
        if (root && !root->FindTakeNode(take.mName))
            Edit(*root, take.mName);
        if (!AddLayers(take, *stacks[i]))
            mIncompleteStacks.push_back(stacks[i]);
        if (KNyxTakeInfo* known = mDocument.FindTakeInfo(take.mName)) {
            if (take.mName == stacks[i]->GetName()) {
                *known = DescribeStack(*stacks[i], mDocument);
                KNyxTakeInfo own = DescribeStack(*stacks[i]); // keeps its description and thumbnail
                own.mLocalTimeSpan = known->mLocalTimeSpan;
                own.mReferenceTimeSpan = known->mReferenceTimeSpan;
                mDescribedStacks.Describe(*stacks[i], own);
            }
            continue;
        }
        KNyxTakeInfo info = DescribeStack(*stacks[i]);
        info.mName = info.mImportName = take.mName;
        FillSpans(info, take.mKeys);
        mDocument.mTakeInfos.push_back(std::make_unique<KNyxTakeInfo>(info));
    }

    // Objects that only have the default take keep it.
    mDocument.mCurrentTakeName = current;
    for (const auto& [object, index] : mCurrentTakes) {
        if (object) // null if the host has destroyed it
            object->mCurrentTake = std::max(object->FindTake(current), 0);
    }
    RaiseEditStamp();
}

// The next two functions return whether the take holds all keys of the stack, or of the property.

bool KStacksAsTakes::AddLayers(KTake& take, KNyxAnimStack& stack)
{
    bool isWhole = true; // only the first layer goes into the take, so keys in others make it incomplete
    for (int i = 0; auto* layer = stack.GetSrcObject<KNyxAnimLayer>(i); ++i) {
        for (int j = 0; auto* node = layer->GetSrcObject<KNyxAnimCurveNode>(j); ++j) {
            KMemoryReserve::Checkpoint();
            bool isUsed = false;
            const KNyxProperty root = node->GetRootProperty();
            for (int k = 0; i == 0 && k < root.GetDstCount(); ++k) {
                KNyxProperty user = root.GetDst(k);
                isUsed |= !user.IsRoot() || KNyxCast<KNyxAnimCurveNode>(user.GetNyxObject());
                if (!user.IsRoot())
                    isWhole &= AddProperty(take, user, *layer, *node);
            }
            isWhole = isWhole && (isUsed || !HasKeys(*node) || IsLeftBehind(*node));
        }
    }
    return isWhole;
}

bool KStacksAsTakes::AddProperty(KTake& take, KNyxProperty& property, const KNyxAnimLayer& layer,
                                 const KNyxAnimCurveNode& node)
{
    const KLayerCurves source(layer, property);
    if (source.mFirstNode != &node || !HasKeys(source.mCurves))
        return !source.mHasFurtherKeys;
    auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
    if (!object || !property.GetFlag(eFlagAnimatable))
        return false;

    const KNyxTakeNode* own = object->FindTakeNode(take.mName);
    if (own && HasOrHadKeys(own->FindChannel(property)))
        return !source.mHasFurtherKeys;
    if (take.mEdited.insert(object).second)
        Edit(*object, take.mName);
    KFCurveNode& channel = *CreateChannel(property, take.mName);
    const bool isWhole = CopyCurves(source.mCurves, property, channel);
    channel.GetAnimationInterval(take.mKeys.GetStart(), take.mKeys.GetStop());
    return isWhole && !source.mHasFurtherKeys;
}

} // namespace nyxsdk_cm_infra
