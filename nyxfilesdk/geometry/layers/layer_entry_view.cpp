/*
 * Stores a layer index, an element type and a UV flag as text in the entry's name, and parses that
 * name again to find the element in a container.
 */
#include "nyxfilesdk/geometry/layers/layer_entry_view.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/geometry/layers/layer.h"
#include "nyxfilesdk/geometry/layers/layer_container.h"

namespace nyxsdk_cm_infra
{

using ELayerElementType = KNyxLayerElement::ELayerElementType;

void KNyxLayerEntryView::SetLayerElement(int layerIndex, ELayerElementType type, bool isUV)
{
    SetName(KString(layerIndex) + sDelimiter + int(type) + sDelimiter + isUV);
}

void KNyxLayerEntryView::GetLayerElement(int& layerIndex, ELayerElementType& type, bool& isUV) const
{
    int numbers[3] = {};
    size_t count = 0;
    KTokenWalker tokens(GetName(), sDelimiter);
    for (std::string_view token; tokens.Next(token); ++count) {
        // Tokens past the third are counted but not parsed, so "2,6,1,0" ends with a count of 4
        // and is rejected below.
        if (count < std::size(numbers))
            ParseNumber(token, numbers[count]);
    }
    // The type is checked before it is cast to the enum, and nothing is assigned until all checks
    // have passed.
    if (count != std::size(numbers) || numbers[1] < 0 || numbers[1] >= KNyxLayerElement::eElementTypeCount)
        return;
    layerIndex = numbers[0];
    type = ELayerElementType(numbers[1]);
    isUV = numbers[2] != 0;
}

KNyxLayerElement* KNyxLayerEntryView::GetLayerElement(KNyxLayerContainer* container) const
{
    // These values stay when the name can't be parsed; the lookup then asks layer 0 for
    // eNoElement.
    int index = 0;
    ELayerElementType type = KNyxLayerElement::eNoElement;
    bool isUV = false;
    GetLayerElement(index, type, isUV);
    KNyxLayer* layer = container ? container->GetLayer(index) : nullptr;
    return layer ? layer->GetLayerElementOfType(type, isUV) : nullptr;
}

} // namespace nyxsdk_cm_infra
