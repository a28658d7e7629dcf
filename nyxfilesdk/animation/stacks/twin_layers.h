#pragma once

#include <functional>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxAnimCurveNode;
class KNyxAnimLayer;
class KNyxAnimStack;
class KNyxDocument;
class KNyxObject;
class KTimeSpan;

std::vector<KNyxAnimLayer*> GetLayers(const KNyxAnimCurveNode& node);

/// The layer that does for a document what the given one does in its own scene: the one of the same name in
/// the stack of the same name, if it also has its weight, mode and the like. For a first layer it is the
/// first one there, unless their names tell otherwise. Both are made when they are missing, and the function
/// hears of each. Documents inside a scene have its layers.
KNyxAnimLayer& FindOrCreateTwinLayer(KNyxAnimLayer& layer, KNyxDocument& document,
                                     const std::function<void(KNyxObject&)>& wasMade = {});

/// For motion that joins the stack from one with these spans. A stack without spans is as long as its keys.
void Lengthen(KNyxAnimStack& stack, const KTimeSpan& local, const KTimeSpan& reference);

/// Lets a curve node that has followed what it animates into the document go on there. Its former layers keep
/// it only for properties that have stayed.
void MoveToTwinLayers(KNyxAnimCurveNode& node, KNyxDocument& document);

} // namespace nyxsdk_cm_infra
