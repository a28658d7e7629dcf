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

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kDefaultTake = "Default";

/// Leaves the property's flags as they are.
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
            curves[i]->CopyFrom(*source[i]);
            curves[i]->SetValue(value);
        }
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
        const KString name = *stack->GetName() ? KString(stack->GetName()) : unnamed;
        KString& given = names.emplace_back(name);
        while (!numbers.try_emplace(given, 1).second)
            given = name + " " + ++numbers[name];
    }
    return names;
}

/// The code of the order in which a node reads the angles of its local rotation; XYZ for other objects.
int GetOrderOfAngles(const KNyxObject& object)
{
    const auto* node = KNyxCast<KNyxNode>(&object);
    if (!node)
        return 0;
    using KNyxNode_internal::KNyxNodeData;
    const KQZTransform& transform = KNyxNodeData::GetTransform(*node).mTransform;
    const bool isUsed = transform.IsRotationActive() && !transform.GetRotationSpaceForLimitOnly();
    return isUsed ? transform.GetRotationSpace().GetRotationOrder().GetOrder() : 0;
}

} // namespace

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
            if (take && ComesBeforeStack(take->FindChannel(property)))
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

struct KStackTakes::KFormerCurrent
{
    KNyxWeakPointer<KNyxTakeNodeContainer> mObject;
    int mIndex;
};

struct KStackTakes::KFormerTake
{
    KNyxWeakPointer<KNyxTakeNodeContainer> mObject;
    size_t mIndex;
    std::unique_ptr<KNyxTakeNode> mTake; // null where the object had none
};

/// The take of a stack, while it is filled.
struct KStackTakes::KTake
{
    KString mName;
    KKeySpan& mKeys;
    std::unordered_set<KNyxTakeNodeContainer*> mEdited = {}; // the objects whose take is the guard's
};

/// Gathers them when it is first asked: most writes need none.
struct KStackTakes::KSpans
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

KStackTakes::KStackTakes(KNyxDocument* document)
    : mDocument(*document), mCurrentName(document->mCurrentTakeName), mError(document->mError)
{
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
        if (object->GetTakeNodeCount() > 1)
            mCurrents.push_back({object, object->mCurrentTake});
        if (takes == eBakeTakes)
            BakeTakes(*object);
        if (object->GetTakeNodeCount() > 1)
            NameUnnamedTake(*object);
    });
    AddStacks(spans);
    mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        if (auto* object = KNyxCast<KNyxTakeNodeContainer>(&member))
            KeyPoses(*object, spans); // last, so that none hides the keys of a stack
    });
}

KStackTakes::~KStackTakes()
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
    object.MakeDefaultTake();
    const int index = object.FindTake(takeName);
    if (index < 0) {
        mCurrents.push_back({&object, object.mCurrentTake});
        mTakes.push_back({&object, object.mTakes.size(), nullptr});
        return *object.mTakes.emplace_back(std::make_unique<KNyxTakeNode>(takeName));
    }
    std::unique_ptr<KNyxTakeNode>& place = object.mTakes[size_t(index)];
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
        BakeInPlace(*Edit(object, take->GetName()).GetKFCurveNode(), GetAngleRules(object));
    }
}

/// Hosts that never choose a current take have their keys in one without a name, which readers pass over.
void KStackTakes::NameUnnamedTake(KNyxTakeNodeContainer& object)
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

void KStackTakes::AddStacks(KSpans& keys)
{
    std::vector<KNyxAnimStack*> stacks;
    std::vector<KString> names;
    // Libraries inside may have stacks of the same names.
    for (KNyxDocument* document : ListDocuments(mDocument)) {
        const std::vector<KNyxAnimStack*> own = GetConnected<KNyxAnimStack>(*document);
        stacks.insert(stacks.end(), own.begin(), own.end());
        std::ranges::copy(NameTakes(own, mUnnamed), std::back_inserter(names));
    }
    if (stacks.empty())
        return;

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
            if (take.mName == stacks[i]->GetName())
                *known = DescribeStack(*stacks[i], mDocument);
            continue;
        }
        KNyxTakeInfo info = DescribeStack(*stacks[i]);
        info.mName = info.mImportName = take.mName;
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
    if (take.mEdited.insert(object).second)
        Edit(*object, take.mName);
    KFCurveNode& channel = *CreateChannel(property, take.mName);
    const bool isWhole = CopyCurves(source.mCurves, property, channel);
    channel.GetAnimationInterval(take.mKeys.GetStart(), take.mKeys.GetStop());
    return isWhole && !source.mHasOthers;
}

} // namespace nyxsdk_cm_infra
