/*
 * Puts converted motion and geometry into the nodes of a scene and takes them out again at the
 * end. Convert makes a twin for each node that needs one; TakeOver converts a clone and then
 * exchanges values, take curves and limits with it, so the scene keeps its own nodes. The
 * destructor runs the same exchange again, which is its own reverse. Undoing goes backwards:
 * geometry and default index, motion, the objects of the copy, and last the values held for
 * instances.
 */
#include "nyxfilesdk/nyxioplugins/native/writing/converted_nodes.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KVectorProperty KNyxNode::*kTransform[] = {&KNyxNode::LclTranslation, &KNyxNode::LclRotation,
                                                     &KNyxNode::LclScaling};

bool IsNurbsSurface(const KNyxGeometry* geometry)
{
    return geometry && geometry->GetAttributeType() == KNyxNodeAttribute::eNurbsSurface;
}

// Without geometry only the pivots of the node and its quaternion interpolation count. A geometry
// adds two reasons: it is a NURBS surface, or its pivot differs from a default matrix.
bool NeedsConversion(const KNyxNode& node)
{
    const KNyxGeometry* geometry = node.GetGeometry();
    KNyxXMatrix pivot;
    return HasPivots(node, KNyxNode::eSourceSet) || HasPivots(node, KNyxNode::eDestinationSet) ||
           node.GetUseQuaternionForInterpolation(KNyxNode::eSourceSet) || IsNurbsSurface(geometry) ||
           (geometry && geometry->GetPivot(pivot) != KNyxXMatrix());
}

void ExchangeChannels(KFCurveNode& a, KFCurveNode& b)
{
    // The counts are taken first because b grows in the first loop. Add is relied on to take a
    // child from its old parent, so that Get(0) yields the next one: with 2 in a and 3 in b, the
    // first loop leaves 0 and 5, and the second moves the front 3 into a.
    const int ofA = a.GetCount(), ofB = b.GetCount();
    for (int i = 0; i < ofA; ++i)
        b.Add(a.Get(0));
    for (int i = 0; i < ofB; ++i)
        a.Add(b.Get(0));
}

/// Those of a scaling are never converted.
void ExchangeLimits(KNyxNode& a, KNyxNode& b)
{
    using Data = KNyxNode_internal::KNyxNodeData;
    auto hasBounds = [](const KNyxNode& node) {
        const KQZTransform& transform = Data::GetTransform(node).mTransform;
        return transform.GetTranslationLimit().GetSomethingEnable() ||
               transform.GetRotationLimit().GetSomethingEnable();
    };
    if (!hasBounds(a) && !hasBounds(b))
        return;
    KQZTransform &ofA = Data::EditTransform(a).mTransform, &ofB = Data::EditTransform(b).mTransform;
    std::swap(ofA.GetTranslationLimit(), ofB.GetTranslationLimit());
    std::swap(ofA.GetRotationLimit(), ofB.GetRotationLimit());
}

} // namespace

void KConvertedNodes::Convert(KNyxScene& scene, double frameRate)
{
    if (!scene.GetRootNode())
        return;
    KNyxNodeWalk walk(*scene.GetRootNode());
    for (walk.Next(); KNyxNode* node = walk.Next();) {
        if (NeedsConversion(*node))
            mTwins.emplace_back(*node).TakeOver(frameRate);
    }
}

/// Instances come behind their originals.
KConvertedNodes::~KConvertedNodes()
{
    // The standard does not fix the order in which a deque destroys its elements, so the latest
    // twin is removed first by hand.
    while (!mTwins.empty())
        mTwins.pop_back();
}

KConvertedNodes::KTwin::KHeldValue::KHeldValue(KNyxNode& instance, int id) : mInstance(&instance), mId(id)
{
    instance.GetPropertyHandle().GetPage()->SetValueInherit(id, eOverride);
}

KConvertedNodes::KTwin::KHeldValue::~KHeldValue()
{
    if (mInstance)
        mInstance->GetPropertyHandle().GetPage()->SetValueInherit(mId, eInherit);
}

void KConvertedNodes::KTwin::HoldInstances()
{
    for (int i = 0; i < mNode.GetReferencedByCount(); ++i) {
        auto* instance = KNyxCast<KNyxNode>(mNode.GetReferencedBy(i));
        if (!instance)
            continue;
        for (const KNyxProperty& property :
             std::initializer_list<KNyxProperty>{instance->LclTranslation, instance->LclRotation,
                                                 instance->LclScaling, instance->DefaultAttributeIndex}) {
            // An override that the instance already had is not held, or the end would turn it into
            // an inherited value.
            if (property.GetValueInheritType() == eInherit)
                mHeldValues.emplace_back(*instance, property.GetPropertyHandle().GetId());
        }
    }
}

void KConvertedNodes::KTwin::TakeOver(double frameRate)
{
    // If no clone comes back, the node is still unchanged and the destructor has nothing to undo.
    mCopy = mNode.TypedClone(nullptr, KNyxObject::eCloneCopy);
    if (!mCopy)
        return;
    if (const KNyxGeometry* geometry = mNode.GetGeometry())
        mCopy->AddNodeAttribute(KNyxCast<KNyxGeometry>(geometry->Clone(nullptr, KNyxObject::eCloneCopy)));
    // The curves of stacks are the host's.
    for (auto property : kTransform)
        (mCopy->*property).DisconnectAllSrcObject();
    mCopy->SetPivotState(KNyxNode::eSourceSet, KNyxNode::ePivotsUsed);
    mCopy->SetPivotState(KNyxNode::eDestinationSet, KNyxNode::ePivotsUsed);
    mCopy->ConvertPivotAnimationRecursive(KNyxNode::eDestinationSet, frameRate);
    if (IsNurbsSurface(mCopy->GetGeometry()))
        KNyxGeometryConverter(mNode.GetNyxSdkManager()).ConvertNurbsSurfaceToNurbInPlace(mCopy);

    // This must come before the exchange, or instances would inherit the converted values and the
    // new default index.
    HoldInstances();
    ExchangeMotion();
    mDefaultIndex = mNode.GetDefaultNodeAttributeIndex();
    if (KNyxGeometry* geometry = mCopy->GetGeometry(); mNode.AddNodeAttribute(geometry)) {
        mGeometry = geometry;
        mNode.SetDefaultNodeAttributeIndex(mNode.GetNodeAttributeIndex(geometry));
    }
}

/// Past the notices of the nodes, which would change the curves.
void KConvertedNodes::KTwin::ExchangeMotion()
{
    mIsExchanged = !mIsExchanged;
    for (auto property : kTransform) {
        // Both values are read before either is written. The takes below are paired by name, and
        // one that the node lacks is passed over.
        const auto own = (mNode.*property).Get(), other = (mCopy->*property).Get();
        if (own == other)
            continue;
        KNyxPropertyHandle((mNode.*property).GetPropertyHandle()).Set(&other, eVector, true);
        KNyxPropertyHandle((mCopy->*property).GetPropertyHandle()).Set(&own, eVector, true);
    }
    for (int i = 0; i < mCopy->GetTakeNodeCount(); ++i) {
        KNyxTakeNode *other = mCopy->GetTakeNode(i), *own = mNode.FindTakeNode(other->GetName());
        if (own && other->FindKFCurveNode())
            ExchangeChannels(*own->GetKFCurveNode(), *other->GetKFCurveNode());
    }
    ExchangeLimits(mNode, *mCopy);
    RaiseEditStamp();
}

KConvertedNodes::KTwin::~KTwin()
{
    if (!mCopy)
        return;
    // Set only if the node accepted the geometry, which has to leave the node before it is
    // destroyed below.
    if (mGeometry) {
        mNode.DisconnectSrcObject(mGeometry);
        mNode.DefaultAttributeIndex.Set(mDefaultIndex);
    }
    if (mIsExchanged)
        ExchangeMotion();
    // All that was made with the copy is younger than it: attributes, their skins, clusters and shapes.
    const uint64_t first = mCopy->GetUniqueID();
    std::deque<KNyxWeakPointer<KNyxObject>> made = {KNyxWeakPointer<KNyxObject>(mCopy)};
    auto add = [&](KNyxObject& object) {
        if (object.GetUniqueID() > first && !object.Is(KNyxNode::ClassId))
            made.emplace_back(&object);
    };
    // The list grows while it is walked, so its size is read anew each time; references to
    // elements of a deque survive additions at its back.
    for (size_t i = 0; i < made.size(); ++i) {
        ForEachSourceObject(*made[i], add);
        auto* geometry = KNyxCast<KNyxGeometry>(made[i]);
        for (int j = 0; geometry && j < geometry->GetShapeCount(); ++j)
            add(*geometry->GetShape(j));
    }
    for (KNyxObject* object : made) {
        // An object reached in two ways is listed twice. Its weak pointer is null after the first
        // destruction, so the second entry is skipped.
        if (object)
            object->Destroy();
    }
}

} // namespace nyxsdk_cm_infra
