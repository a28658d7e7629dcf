/*
 * Scales, exchanges and unshares the curves that animate a property, in the takes of its object
 * and in the layers of stacks. Channels of takes are changed in place through ForEachChannel.
 * Curve objects of stacks may have several users, so GetOwn first replaces shared ones by copies.
 * It has to go from the property downwards, because a copied node shares its sources with the
 * original until they are split in turn. ScaleCurves and ExchangeCurves compare or fill curves
 * with the property's value, so they are to run while it still holds the value from before the
 * change.
 */
#include "nyxfilesdk/animation/property_curves.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

#include <cmath>

namespace nyxsdk_cm_infra
{
namespace
{

const char* GetComponentName(int component) { return GetComponentNames(eVector)[size_t(component)]; }

// Takes

/// Calls the function with the property's channel in each take, and with each layer of it.
template <class Function>
void ForEachChannel(const KNyxProperty& property, Function function)
{
    const auto* container = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
    for (int i = 0; container && i < container->GetTakeNodeCount(); ++i) {
        KFCurveNode* base = container->GetTakeNode(i)->FindChannel(property);
        for (KFCurveNode* layer = base; layer; layer = layer->LayerGet())
            function(*layer, layer == base);
    }
}

/// The curves stay in their channels. One that is missing is made with the value given for it.
void Exchange(KFCurveNode& channel, const int (&sources)[3], const nyxVectorTemplate3<double>& values)
{
    KFCurve* curves[3];
    std::unique_ptr<KFCurve> old[3];
    for (int i = 0; i < 3; ++i) {
        KFCurveNode* component = channel.FindOrCreate(GetComponentName(i), false);
        if (!component->FCurveGet()) {
            component->FCurveReplace(new KFCurve);
            component->FCurveGet()->SetValue(float(values[i]));
        }
        curves[i] = component->FCurveGet();
        // The second loop overwrites curves that are still to be read, hence the copies. With
        // sources 1, 0, 2 components 0 and 1 are copied and 2 is left alone. The sources must be a
        // permutation of 0 to 2: only then is each component that is read from also one that was
        // copied.
        old[i].reset(sources[i] != i ? curves[i]->Copy() : nullptr);
    }
    for (int i = 0; i < 3; ++i) {
        if (sources[i] != i)
            curves[i]->CopyFrom(*old[sources[i]]);
    }
}

// Layers of stacks

/// Whether it is connected into more than one property or curve node.
bool IsShared(const KNyxObject& object)
{
    const KNyxProperty root = object.GetRootProperty();
    int users = 0;
    for (int i = 0; i < root.GetDstCount() && users < 2; ++i) {
        const KNyxProperty user = root.GetDst(i);
        // A link into an object as a whole, such as a layer, does not count, but one into a
        // property or a curve node does. A node that lies in a layer and animates one property
        // thus has one user.
        users += !user.IsRoot() || KNyxCast<KNyxAnimCurveNode>(user.GetNyxObject());
    }
    return users > 1;
}

void CopyContent(KNyxAnimCurveKFCurve& copy, KNyxAnimCurveKFCurve& curve)
{
    // This covers keys and value only. The extrapolation is kept by the curve object, outside its
    // KFCurve, and has to be copied separately.
    copy.CopyFrom(curve.GetKFCurve());
    copy.SetPreExtrapolation(curve.GetPreExtrapolation());
    copy.SetPreExtrapolationCount(curve.GetPreExtrapolationCount());
    copy.SetPostExtrapolation(curve.GetPostExtrapolation());
    copy.SetPostExtrapolationCount(curve.GetPostExtrapolationCount());
}

/// The two share what is below them.
void CopyContent(KNyxAnimCurveNode& copy, KNyxAnimCurveNode& node)
{
    for (KNyxObject* source : GetConnected<KNyxObject>(node))
        copy.ConnectSrcObject(source);
}

/// The curves or curve nodes that are connected into the holder, and from now on into nothing else.
template <class T>
std::vector<T*> GetOwn(KNyxProperty holder)
{
    std::vector<T*> sources;
    for (int i = 0; T* source = holder.GetSrcObject<T>(i); ++i)
        sources.push_back(source);
    if (std::ranges::none_of(sources, [](const T* source) { return IsShared(*source); }))
        return sources;

    // All are connected anew, which keeps their order.
    for (T*& source : sources) {
        T* const former = source;
        if (IsShared(*former)) {
            source = T::Create(former->GetNyxSdkManager(), former->GetName());
            // The copy joins each collection of the original, or a lookup by membership would not
            // find it.
            for (int i = 0; auto* collection = former->template GetDstObject<KNyxCollection>(i); ++i)
                collection->AddMember(source);
            CopyContent(*source, *former);
        }
        // Each source goes to the end in its turn. From A, B, C with B shared, the order becomes
        // B, C, A, then C, A, copy, then A, copy, C. Other users stay connected to the original.
        holder.DisconnectSrcObject(former);
        holder.ConnectSrcObject(source);
    }
    return sources;
}

/// Whether the node's layer lies above another one and has no modes of its own, so that it is combined with
/// that one as the layers of takes are. Any other mode replaces or adds.
bool IsCombinedAsInTakes(const KNyxAnimCurveNode& node)
{
    const auto* layer = node.GetDstObject<KNyxAnimLayer>();
    const auto* stack = layer ? layer->GetDstObject<KNyxAnimStack>() : nullptr;
    // False also for the stack's first layer and for a node without layer or stack, so ScaleCurves
    // does scale the curves of those.
    return stack && stack->GetSrcObject<KNyxAnimLayer>() != layer && layer->BlendMode.Get() == 0 &&
           layer->ScaleAccumulationMode.Get() == 0;
}

/// The curves move, since only some components may have any.
void Exchange(KNyxAnimCurveNode& node, const int (&sources)[3])
{
    KNyxAnimCurveNode* components[3] = {};
    std::vector<KNyxAnimCurve*> curves[3];
    for (KNyxAnimCurveNode* component : GetOwn<KNyxAnimCurveNode>(node.GetRootProperty())) {
        for (int i = 0; i < 3; ++i) {
            if (sources[i] == i || components[i] ||
                KString::ViewOf(component->GetName()) != GetComponentName(i))
                continue;
            components[i] = component;
            // All moving curves are taken off before any is connected again, so they do not mix
            // with those that arrive. Only links change, so curves that other nodes use too need
            // no copies.
            curves[i] = GetConnected<KNyxAnimCurve>(*component);
            component->DisconnectAllSrcObject(KNyxAnimCurve::ClassId);
        }
    }
    for (int i = 0; i < 3; ++i) {
        // With sources 1, 0, 2 and a curve on component 0 alone, component 0 ends up without one,
        // and component 1 takes it, with its node made if it is missing.
        for (KNyxAnimCurve* curve : curves[sources[i]]) {
            if (!components[i])
                components[i] = KNyxAnimCurveNode::Create(&node, GetComponentName(i));
            components[i]->ConnectSrcObject(curve);
        }
    }
}

// The fixed part keeps the test usable near zero, where the relative part vanishes. For b = 100
// and a precision of 5e-7 the limit is 1e-6 + 5e-5 = 5.1e-5.
bool IsOther(float a, double b, double precision) { return std::abs(a - b) > 1e-6 + precision * std::abs(b); }

/// Calls the function for each component's curve, with what the property has there.
template <class Function>
void ForEachValue(const KFCurveNode& channel, const KNyxProperty& property, Function function)
{
    const ENyxType type = property.GetPropertyHandle().GetType();
    const auto components = GetComponentNames(type);
    double values[16] = {};
    property.Get(values, components.empty() ? eNumber : type);
    if (components.empty() && channel.FCurveGet())
        function(*channel.FCurveGet(), values[0]);
    // Values and child channels are paired by index, so the children must lie in the order of the
    // component names.
    for (int i = 0; i < std::min(int(components.size()), channel.GetCount()); ++i) {
        if (KFCurve* curve = channel.Get(i)->FCurveGet())
            function(*curve, values[i]);
    }
}

} // namespace

std::vector<KFCurve*> FindPoses(const KFCurveNode& channel, const KNyxProperty& property, double precision)
{
    std::vector<KFCurve*> poses;
    ForEachValue(channel, property, [&](KFCurve& curve, double value) {
        if (curve.KeyGetCount() == 0 && IsOther(curve.GetValue(), value, precision))
            poses.push_back(&curve);
    });
    return poses;
}

void ScaleCurves(const KNyxProperty& property, double factor, int component)
{
    if (factor == 1)
        return;
    const KSpecialChannel* special = FindSpecialChannel(property.GetName());
    const bool layersMultiply = special && special->mLayerType == KFCurveNode::eLayerMultiplicative;
    auto scale = [factor](KFCurve& curve) { curve.KeyScaleValueAndTangeant(false, float(factor)); };

    ForEachChannel(property, [&](KFCurveNode& channel, bool isBase) {
        if (isBase) // however often a scene is converted, what shows the property must not become a pose
            ForEachValue(channel, property, [](KFCurve& curve, double value) {
                if (curve.KeyGetCount() == 0 && !IsOther(curve.GetValue(), value, kPrecisionOfCurves))
                    curve.SetValue(float(value));
            });
        const KFCurveNode* chosen =
            component < 0 ? &channel : channel.FindRecursive(GetComponentName(component));
        // Layers of factors must not be scaled as well. A base of 2 under a layer of 1.5 shows 3;
        // a factor of 100 on the base alone gives 300, but on both it would give 30000.
        if (chosen && (isBase || !layersMultiply))
            ForEachCurve(*chosen, nullptr, false, scale);
    });

    auto scaleOwn = [&](KNyxAnimCurveNode& node) {
        for (KNyxAnimCurveKFCurve* curve : GetOwn<KNyxAnimCurveKFCurve>(node.GetRootProperty()))
            scale(curve->GetKFCurve());
    };
    for (KNyxAnimCurveNode* node : GetOwn<KNyxAnimCurveNode>(property)) {
        if (layersMultiply && IsCombinedAsInTakes(*node))
            continue;
        // Curves directly on the node belong to no single component, so they are scaled only along
        // with all others.
        if (component < 0)
            scaleOwn(*node);
        for (KNyxAnimCurveNode* below : GetOwn<KNyxAnimCurveNode>(node->GetRootProperty())) {
            if (component < 0 || KString::ViewOf(below->GetName()) == GetComponentName(component))
                scaleOwn(*below);
        }
    }
}

void UnshareCurves(const KNyxProperty& property)
{
    for (KNyxAnimCurveNode* node : GetOwn<KNyxAnimCurveNode>(property)) {
        GetOwn<KNyxAnimCurveKFCurve>(node->GetRootProperty());
        for (KNyxAnimCurveNode* below : GetOwn<KNyxAnimCurveNode>(node->GetRootProperty()))
            GetOwn<KNyxAnimCurveKFCurve>(below->GetRootProperty());
    }
}

void ExchangeCurves(const KNyxProperty& property, const int (&sources)[3])
{
    // For a permutation, sorted means 0, 1, 2: nothing moves, and no shared node is copied either.
    if (std::ranges::is_sorted(sources))
        return;
    using KVector = nyxVectorTemplate3<double>;
    // The property's value stands for the base channel alone, so curves that are missing in the
    // layers above it start at 0.
    ForEachChannel(property, [&](KFCurveNode& channel, bool isBase) {
        Exchange(channel, sources, isBase ? property.Get<KVector>() : KVector(0));
    });
    for (KNyxAnimCurveNode* node : GetOwn<KNyxAnimCurveNode>(property))
        Exchange(*node, sources);
}

} // namespace nyxsdk_cm_infra
