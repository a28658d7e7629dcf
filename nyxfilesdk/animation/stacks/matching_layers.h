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

/// The layer that continues this one's motion in the scene of another document. It is in the stack of the
/// same name: the first layer for the first, and for a further one the next of the same weight and modes. A
/// missing stack or layer is copied, and the clip grows to hold the motion.
///
/// A write passes a function that gets each copy, to remove it afterwards. Then the clip keeps its length.
KNyxAnimLayer& FindOrCreateMatchingLayer(KNyxAnimLayer& layer, KNyxDocument& document,
                                         const std::function<void(KNyxObject&)>& noteCopy = {});

/// For a curve node that has followed what it animates into the document: adds it to the matching layers
/// there. Its former layers keep it only while it also animates an object of their document.
void MoveToMatchingLayers(KNyxAnimCurveNode& node, KNyxDocument& document);

} // namespace nyxsdk_cm_infra
