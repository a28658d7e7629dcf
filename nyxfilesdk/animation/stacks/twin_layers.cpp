#include "nyxfilesdk/animation/stacks/twin_layers.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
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

bool HasSameName(const KNyxObject& a, const KNyxObject& b)
{
    return std::string_view(a.GetName()) == b.GetName();
}

bool AreTwins(const KNyxAnimStack& a, const KNyxAnimStack& b) { return HasSameName(a, b); }

/// A layer that counts for more or less, or not at all, would change the motion. So would one that is left of
/// a removed stack.
bool AreTwins(const KNyxAnimLayer& a, const KNyxAnimLayer& b)
{
    return HasSameName(a, b) && !a.GetDstObject<KNyxAnimStack>() == !b.GetDstObject<KNyxAnimStack>() &&
           a.Weight.Get() == b.Weight.Get() && a.Mute.Get() == b.Mute.Get() && a.Solo.Get() == b.Solo.Get() &&
           a.BlendMode.Get() == b.BlendMode.Get() &&
           a.RotationAccumulationMode.Get() == b.RotationAccumulationMode.Get() &&
           a.ScaleAccumulationMode.Get() == b.ScaleAccumulationMode.Get();
}

/// Of several alike, the one at the same place among them.
template <class T>
T& FindOrCreateTwin(const T& original, const KNyxObject& holder, KNyxObject& newHolder,
                    const KWasMade& wasMade)
{
    int place = 0;
    for (int i = 0; const T* other = holder.GetSrcObject<T>(i); ++i) {
        if (other == &original)
            break;
        place += AreTwins(original, *other);
    }
    for (int i = 0; T* twin = newHolder.GetSrcObject<T>(i); ++i) {
        if (AreTwins(original, *twin) && place-- == 0)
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
    if (!first || stack.GetSrcObject<KNyxAnimLayer>() != &layer)
        return nullptr;
    const bool isNamed = newStack.FindSrcObject(KNyxAnimLayer::ClassId, layer.GetName()) ||
                         stack.FindSrcObject(KNyxAnimLayer::ClassId, first->GetName());
    return !isNamed || HasSameName(layer, *first) ? first : nullptr;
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

void Lengthen(KNyxAnimStack& stack, const KTimeSpan& local, const KTimeSpan& reference)
{
    auto lengthen = [&](KTimeSpan span, const KTimeSpan& joining, auto set, auto asRead) {
        const KTimeSpan former = span;
        if (span != KTimeSpan())
            Lengthen(span, joining);
        if (span == former)
            return;
        (stack.*set)(span);
        if (stack.mAsRead && stack.mAsRead.get()->*asRead == former) // no host has changed it
            stack.mAsRead.get()->*asRead = span;
    };
    lengthen(stack.GetLocalTimeSpan(), local, &KNyxAnimStack::SetLocalTimeSpan,
             &KNyxTakeInfo::mLocalTimeSpan);
    lengthen(stack.GetReferenceTimeSpan(), reference, &KNyxAnimStack::SetReferenceTimeSpan,
             &KNyxTakeInfo::mReferenceTimeSpan);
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
    bool isNewStack = false;
    KNyxAnimStack& newStack = FindOrCreateTwin(*stack, *home, newHolder, [&](KNyxObject& made) {
        isNewStack = true;
        KTakeStacks::LeaveToTakes(static_cast<KNyxAnimStack&>(made), *stack);
        if (wasMade)
            wasMade(made);
    });
    const KNyxDocument& holder = GetHolderOfStacks(*home);
    const KNyxTakeInfo described = KTakeStacks::Describe(*stack, holder);
    const KTimeSpan &local = described.mLocalTimeSpan, &reference = described.mReferenceTimeSpan;
    Lengthen(newStack, local, reference);
    // A scene of takes goes by what it knows of them, also for the motion of stacks.
    if (KNyxTakeInfo* known = newHolder.GetTakeInfo(stack->GetName())) {
        // Files of version 7 may go by a new stack.
        if (isNewStack)
            Lengthen(newStack, known->mLocalTimeSpan, known->mReferenceTimeSpan);
        // Where takes move the objects, these have told of them.
        KTimeSpan all = known->mLocalTimeSpan;
        Lengthen(all, local);
        if (!holder.GetTakeInfo(stack->GetName()) || (all != known->mLocalTimeSpan && HasKeys(*stack))) {
            known->mLocalTimeSpan = all;
            Lengthen(known->mReferenceTimeSpan, reference);
        }
    }
    if (KNyxAnimLayer* first = FindFirstTwin(layer, *stack, newStack))
        return *first;
    // Layers are combined in their order, so a new one brings the others along.
    bool isNew = true;
    for (int i = 0; const auto* other = isNew ? newStack.GetSrcObject<KNyxAnimLayer>(i) : nullptr; ++i)
        isNew = !AreTwins(layer, *other);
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
