#include "nyxfilesdk/animation/stacks/twin_layers.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

namespace nyxsdk_cm_infra
{
namespace
{

using KWasMade = std::function<void(KNyxObject&)>;

/// The document that holds the stacks for this one: the scene around it, or itself outside of scenes.
KNyxDocument& GetHolderOfStacks(KNyxDocument& document)
{
    for (KNyxDocument* outer = &document; outer; outer = outer->GetDocument()) {
        if (outer->GetClassId().Is(KNyxClassKind::eScene))
            return *outer;
    }
    return document;
}

/// Of several with one name, the one at the same place among them.
template <class T>
T& FindOrCreateTwin(const T& original, const KNyxObject& holder, KNyxObject& newHolder,
                    const KWasMade& wasMade)
{
    const std::string_view name = original.GetName();
    int place = 0;
    for (int i = 0; const T* other = holder.GetSrcObject<T>(i); ++i) {
        if (other == &original)
            break;
        place += name == other->GetName();
    }
    for (int i = 0; T* twin = newHolder.GetSrcObject<T>(i); ++i) {
        if (name == twin->GetName() && place-- == 0)
            return *twin;
    }
    T* twin = nullptr;
    for (; place >= 0; --place) {
        twin = original.TypedClone(&newHolder, KNyxObject::eCloneCopy);
        if (wasMade)
            wasMade(*twin);
    }
    return *twin;
}

/// First layers hold the motion that all formats know, and each program has its own name for them.
KNyxAnimLayer* FindFirstTwin(const KNyxAnimLayer& layer, const KNyxAnimStack& stack,
                             const KNyxAnimStack& newStack)
{
    auto* first = newStack.GetSrcObject<KNyxAnimLayer>();
    const bool isNamed = !first || newStack.FindSrcObject(KNyxAnimLayer::ClassId, layer.GetName()) ||
                         stack.FindSrcObject(KNyxAnimLayer::ClassId, first->GetName());
    return !isNamed && stack.GetSrcObject<KNyxAnimLayer>() == &layer ? first : nullptr;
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

KNyxAnimLayer& FindOrCreateTwinLayer(KNyxAnimLayer& layer, KNyxDocument& document, const KWasMade& wasMade)
{
    KNyxDocument* home = layer.GetDocument();
    KNyxDocument& newHolder = GetHolderOfStacks(document);
    if (!home || &GetHolderOfStacks(*home) == &newHolder)
        return layer;
    const auto* stack = layer.GetDstObject<KNyxAnimStack>();
    if (!stack)
        return FindOrCreateTwin(layer, *home, newHolder, wasMade);
    KNyxAnimStack& newStack = FindOrCreateTwin(*stack, *home, newHolder, wasMade);
    if (KNyxAnimLayer* first = FindFirstTwin(layer, *stack, newStack))
        return *first;
    // Layers are combined in their order, so a new one brings the others along.
    const bool isNew = !newStack.FindSrcObject(KNyxAnimLayer::ClassId, layer.GetName());
    for (int i = 0; const auto* other = isNew ? stack->GetSrcObject<KNyxAnimLayer>(i) : nullptr; ++i) {
        if (!FindFirstTwin(*other, *stack, newStack))
            FindOrCreateTwin(*other, *stack, newStack, wasMade);
    }
    return FindOrCreateTwin(layer, *stack, newStack, wasMade);
}

void MoveToTwinLayers(KNyxAnimCurveNode& node, KNyxDocument& document)
{
    if (!AnimatesMemberOf(node, document))
        return;
    for (KNyxAnimLayer* layer : GetLayers(node)) {
        KNyxAnimLayer& twin = FindOrCreateTwinLayer(*layer, document);
        if (&twin == layer)
            continue;
        if (!twin.IsMember(&node))
            twin.AddMember(&node);
        if (layer->GetDocument() && !AnimatesMemberOf(node, *layer->GetDocument()))
            layer->RemoveMember(&node);
    }
}

} // namespace nyxsdk_cm_infra
