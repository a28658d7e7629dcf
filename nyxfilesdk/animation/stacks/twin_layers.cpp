/*
 * Finds or creates the counterpart of an animation layer in another scene or library, and moves
 * curve nodes there along with the objects that they animate. Stacks are paired by name and their
 * layers in order, by the settings that affect the motion, while layers without a stack are paired
 * by those settings alone. MoveToTwinLayers asks for the twin of each layer of a node and joins
 * the node to it. The node leaves its old layer only when nothing in that layer's document needs
 * it.
 */
#include "nyxfilesdk/animation/stacks/twin_layers.h"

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

using KWasMade = std::function<void(KNyxObject&)>;

/// The document that holds the stacks for this one: the scene around it, or itself outside of scenes.
KNyxDocument& GetHolderOfStacks(KNyxDocument& document)
{
    // The search starts with the document itself, so a scene is its own holder and the innermost
    // scene wins.
    for (KNyxDocument* outer = &document; outer; outer = outer->GetDocument()) {
        if (outer->GetClassId().Is(KNyxClassKind::eScene))
            return *outer;
    }
    return document;
}

/// One that counts for more or less, or not at all, would change the motion. So would one that is left of a
/// removed stack.
bool CountAlike(const KNyxAnimLayer& a, const KNyxAnimLayer& b)
{
    // The negations compare only whether each layer has a stack, not which one.
    return !a.GetDstObject<KNyxAnimStack>() == !b.GetDstObject<KNyxAnimStack>() &&
           a.Weight.Get() == b.Weight.Get() && a.Mute.Get() == b.Mute.Get() && a.Solo.Get() == b.Solo.Get() &&
           a.BlendMode.Get() == b.BlendMode.Get() &&
           a.RotationAccumulationMode.Get() == b.RotationAccumulationMode.Get() &&
           a.ScaleAccumulationMode.Get() == b.ScaleAccumulationMode.Get();
}

template <class T>
T& Copy(const T& original, KNyxObject& holder, const KWasMade& wasMade)
{
    T* copy = original.TypedClone(&holder, KNyxObject::eCloneCopy);
    // The callback is optional, and calling an empty std::function would throw.
    if (wasMade)
        wasMade(*copy);
    return *copy;
}

/// The holder's next layer from the place on that counts as the given one does. Moves the place to it.
KNyxAnimLayer& FindOrCopy(const KNyxAnimLayer& layer, KNyxObject& holder, int& place, const KWasMade& wasMade)
{
    // If no layer matches, the place ends at the number of layers, which is the index that the
    // appended copy gets.
    for (; auto* other = holder.GetSrcObject<KNyxAnimLayer>(place); ++place) {
        if (CountAlike(layer, *other))
            return *other;
    }
    return Copy(layer, holder, wasMade);
}

bool AnimatesMemberOf(const KNyxAnimCurveNode& node, const KNyxDocument& document)
{
    const KNyxProperty& root = node.GetRootProperty();
    for (int i = 0, count = root.GetDstCount(); i < count; ++i) {
        const KNyxProperty property = root.GetDst(i);
        // The root property is also connected to layers. Those connections say nothing about what
        // is animated, so they are skipped.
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
    // Both documents share their stacks, or the layer lives in no document, so it serves as its
    // own twin.
    if (!home || &GetHolderOfStacks(*home) == &newHolder)
        return layer;
    int place = 0;
    const auto* stack = layer.GetDstObject<KNyxAnimStack>();
    if (!stack)
        return FindOrCopy(layer, newHolder, place, wasMade);
    const KNyxTakeInfo info = DescribeStack(*stack, GetHolderOfStacks(*home));
    auto* newStack = KNyxCast<KNyxAnimStack>(newHolder.FindSrcObject(KNyxAnimStack::ClassId, info.mName));
    if (!newStack) {
        newStack = &Copy(*stack, newHolder, wasMade);
        SetDescription(*newStack, info);
    }
    if (!wasMade)
        LengthenClip(newHolder, info);

    // Every call goes this way, and so finds the same layers.
    const std::vector<KNyxAnimLayer*> layers = GetConnected<KNyxAnimLayer>(*stack);
    auto* first = newStack->GetSrcObject<KNyxAnimLayer>();
    KNyxAnimLayer* twin = first ? first : &Copy(*layers[0], *newStack, wasMade);
    // First layers are paired whatever their settings, later ones from the place after the
    // previous twin. Say the old weights are 100, 50, 100 and the new ones 100, 100, all else
    // equal. For the third layer, the 50 is copied to place 2 and the 100 to place 3. A later call
    // for the second layer finds place 2 again.
    for (size_t i = 0; layers[i] != &layer;)
        twin = &FindOrCopy(*layers[++i], *newStack, ++place, wasMade);
    return *twin;
}

void MoveToTwinLayers(KNyxAnimCurveNode& node, KNyxDocument& document)
{
    if (!AnimatesMemberOf(node, document))
        return;
    // GetLayers returns a separate list, so adding and removing the node doesn't disturb the loop.
    for (KNyxAnimLayer* layer : GetLayers(node)) {
        KNyxAnimLayer& twin = FindOrCreateTwinLayer(*layer, document);
        if (&twin == layer)
            continue;
        if (!twin.IsMember(&node))
            twin.AddMember(&node);
        // A node that also animates something in the old document stays in both layers.
        if (layer->GetDocument() && !AnimatesMemberOf(node, *layer->GetDocument()))
            layer->RemoveMember(&node);
    }
}

} // namespace nyxsdk_cm_infra
