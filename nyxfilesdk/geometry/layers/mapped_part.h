#pragma once

#include "nyxfilesdk/geometry/layers/layer_element.h"

namespace nyxsdk_cm_infra
{

/// Which of the parts that an element has one value for stands for a corner; -1 for none.
inline int GetMappedPart(KNyxLayerElement::EMappingMode mapping, int polygon, int polygonVertex,
                         int controlPoint)
{
    switch (mapping) {
    case KNyxLayerElement::eByControlPoint:
        return controlPoint;
    case KNyxLayerElement::eByPolygonVertex:
        return polygonVertex;
    case KNyxLayerElement::eByPolygon:
        return polygon;
    case KNyxLayerElement::eAllSame:
        return 0;
    default:
        return -1;
    }
}

} // namespace nyxsdk_cm_infra
