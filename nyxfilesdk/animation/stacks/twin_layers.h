#pragma once

#include <functional>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxAnimCurveNode;
class KNyxAnimLayer;
class KNyxDocument;
class KNyxObject;

std::vector<KNyxAnimLayer*> GetLayers(const KNyxAnimCurveNode& node);

/// Motion that joins another scene goes on in the stack of its name: that of the first layer in the first
/// one, that of a further layer in the next one of the same weight and modes. What is missing is copied, and
/// the clip grows to hold the motion. Documents inside a scene have its layers.
///
/// A write gives a function, which hears of the copies: they go again, and the clip stays as long as it is.
KNyxAnimLayer& FindOrCreateTwinLayer(KNyxAnimLayer& layer, KNyxDocument& document,
                                     const std::function<void(KNyxObject&)>& wasMade = {});

/// Lets a curve node that has followed what it animates into the document go on there. Its former layers keep
/// it only for properties that have stayed.
void MoveToTwinLayers(KNyxAnimCurveNode& node, KNyxDocument& document);

} // namespace nyxsdk_cm_infra
