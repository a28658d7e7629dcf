#include "nyxfilesdk/animation/stacks/matching_layers.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

namespace nyxsdk_cm_infra
{
namespace
{

using KNoteCopy = std::function<void(KNyxObject&)>;

/// The document that holds the stacks for this one: the scene around it, or itself outside of scenes.
KNyxDocument& GetHolderOfStacks(KNyxDocument& document)
{
    for (KNyxDocument* outer = &document; outer; outer = outer->GetDocument()) {
        if (outer->GetClassId().Is(KNyxClassKind::eScene))
            return *outer;
    }
    return document;
}

/// Whether motion looks the same in both layers. A layer that is left of a removed stack matches only another
/// such layer.
bool DoMatch(const KNyxAnimLayer& a, const KNyxAnimLayer& b)
{
    return !a.GetDstObject<KNyxAnimStack>() == !b.GetDstObject<KNyxAnimStack>() &&
           a.Weight.Get() == b.Weight.Get() && a.Mute.Get() == b.Mute.Get() && a.Solo.Get() == b.Solo.Get() &&
           a.BlendMode.Get() == b.BlendMode.Get() &&
           a.RotationAccumulationMode.Get() == b.RotationAccumulationMode.Get() &&
           a.ScaleAccumulationMode.Get() == b.ScaleAccumulationMode.Get();
}

template <class T>
T& Copy(const T& original, KNyxObject& holder, const KNoteCopy& noteCopy)
{
    T* copy = original.TypedClone(&holder, KNyxObject::eCloneCopy);
    if (noteCopy)
        noteCopy(*copy);
    return *copy;
}

/// The holder's next layer, from the index on, that matches the given one. Moves the index to it.
KNyxAnimLayer& FindOrCopy(const KNyxAnimLayer& layer, KNyxObject& holder, int& index,
                          const KNoteCopy& noteCopy)
{
    for (; auto* other = holder.GetSrcObject<KNyxAnimLayer>(index); ++index) {
        if (DoMatch(layer, *other))
            return *other;
    }
    return Copy(layer, holder, noteCopy);
}

bool AnimatesMemberOf(const KNyxAnimCurveNode& node, const KNyxDocument& document)
{
    const KNyxProperty& root = node.GetRootProperty();
    for (int i = 0, count = root.GetDstCount(); i < count; ++i) {
        const KNyxProperty property = root.GetDst(i);
        if (!property.IsRoot() && property.GetNyxObject() &&
            property.GetNyxObject()->GetDocument() == &document)
            return true;
    }
    return false;
}

} // namespace

std::vector<KNyxAnimLayer*> GetLayers(const KNyxAnimCurveNode& node)
{
    std::vector<KNyxAnimLayer*> layers;
    for (int i = 0; auto* layer = node.GetDstObject<KNyxAnimLayer>(i); ++i)
        layers.push_back(layer);
    return layers;
}

KNyxAnimLayer& FindOrCreateMatchingLayer(KNyxAnimLayer& layer, KNyxDocument& document,
                                         const KNoteCopy& noteCopy)
{
    KNyxDocument* home = layer.GetDocument();
    KNyxDocument& newHolder = GetHolderOfStacks(document);
    if (!home || &GetHolderOfStacks(*home) == &newHolder)
        return layer;
    int index = 0;
    const auto* stack = layer.GetDstObject<KNyxAnimStack>();
    if (!stack)
        return FindOrCopy(layer, newHolder, index, noteCopy);
    const KNyxTakeInfo info = DescribeStack(*stack, GetHolderOfStacks(*home));
    auto* newStack = KNyxCast<KNyxAnimStack>(newHolder.FindSrcObject(KNyxAnimStack::ClassId, info.mName));
    if (!newStack) {
        newStack = &Copy(*stack, newHolder, noteCopy);
        SetDescription(*newStack, info);
    }
    if (!noteCopy)
        LengthenClip(newHolder, info);

    // Each call matches all layers up to this one, from the first on. So every call finds the same ones.
    const std::vector<KNyxAnimLayer*> layers = GetConnected<KNyxAnimLayer>(*stack);
    auto* first = newStack->GetSrcObject<KNyxAnimLayer>();
    KNyxAnimLayer* match = first ? first : &Copy(*layers[0], *newStack, noteCopy);
    for (size_t i = 0; layers[i] != &layer;)
        match = &FindOrCopy(*layers[++i], *newStack, ++index, noteCopy);
    return *match;
}

void MoveToMatchingLayers(KNyxAnimCurveNode& node, KNyxDocument& document)
{
    if (!AnimatesMemberOf(node, document))
        return;
    for (KNyxAnimLayer* layer : GetLayers(node)) {
        KNyxAnimLayer& match = FindOrCreateMatchingLayer(*layer, document);
        if (&match == layer)
            continue;
        if (!match.IsMember(&node))
            match.AddMember(&node);
        if (layer->GetDocument() && !AnimatesMemberOf(node, *layer->GetDocument()))
            layer->RemoveMember(&node);
    }
}

} // namespace nyxsdk_cm_infra
