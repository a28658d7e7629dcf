#pragma once

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

class KNyxAnimCurve;

/// Animates a property in one layer: it is connected into both. Its sources are the curves of its own channel
/// or, for a vector or a matrix, a curve node for each component.
class NYXSDK_API KNyxAnimCurveNode : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxAnimCurveNode, KNyxObject)

public:
    /// Makes the nodes for a property, without connecting them to it. Null without a scene.
    static KNyxAnimCurveNode* CreateTypedCurveNode(const KNyxProperty& property, KNyxScene* scene);

    /// This node if the name begins with its own, else the first one of exactly that name below it.
    KNyxAnimCurveNode* Find(const char* name);
    /// A curve of the node that the name finds, else of this one.
    KNyxAnimCurve* GetCurve(const char* channelName, int index = 0);
    /// Adds a curve to the node that the name finds. Null when it finds none.
    KNyxAnimCurve* CreateCurve(const kNyxClassId& curveClass, const char* channelName);

    /// Whether the node has nothing but other nodes.
    bool IsCompound() const;
    /// The interval of all curves together. False, with nothing changed, when no curve has two keys.
    bool GetAnimationInterval(KTime& start, KTime& stop);

    /// A clone has neither curves nor nodes below it, unless they are cloned along.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
};

} // namespace nyxsdk_cm_infra
