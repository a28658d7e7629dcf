#pragma once

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/geometry/layers/layer_element.h"

namespace nyxsdk_cm_infra
{

/// An element in the layers of the geometry that is shaded, as in "2,6,1": the layer, the element's type, and
/// whether it holds texture coordinates.
class NYXSDK_API KNyxLayerEntryView : public KNyxTypedEntryView<KNyxLayerEntryView>
{
public:
    static constexpr const char* sEntryType = "NyxLayerEntry";
    static constexpr const char* sDelimiter = ",";
    using KNyxTypedEntryView::KNyxTypedEntryView;

    void SetLayerElement(int layerIndex, KNyxLayerElement::ELayerElementType type, bool isUV);
    /// Leaves all three alone when the entry holds no such text.
    void GetLayerElement(int& layerIndex, KNyxLayerElement::ELayerElementType& type, bool& isUV) const;
    /// Null when the container has no such element.
    KNyxLayerElement* GetLayerElement(KNyxLayerContainer* container) const;
};

} // namespace nyxsdk_cm_infra
