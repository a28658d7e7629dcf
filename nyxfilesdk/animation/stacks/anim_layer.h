#pragma once

#include "nyxfilesdk/documents/collection.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

namespace nyxsdk_cm_infra
{

class KNyxAnimCurveNode;

/// One layer of an animation: its members are the curve nodes of the properties that it animates.
class NYXSDK_API KNyxAnimLayer : public KNyxCollection
{
    NYX_OBJECT_CLASS(KNyxAnimLayer, KNyxCollection)

public:
    KNyxTypedProperty<KString> Label;
    KNyxTypedProperty<double> Weight;
    KNyxTypedProperty<bool> Mute;
    KNyxTypedProperty<bool> Solo;
    KNyxTypedProperty<bool> Lock;
    KNyxTypedProperty<nyxVectorTemplate3<double>> Color;
    // How the layer is combined with those below it. The library gives these numbers no meaning.
    KNyxTypedProperty<int> BlendMode;
    KNyxTypedProperty<int> RotationAccumulationMode;
    KNyxTypedProperty<int> ScaleAccumulationMode;

    /// Brings the defaults of all properties back.
    void Reset();
    /// Makes the nodes that animate the property in this layer. Null for a property that is not animatable
    /// and for a layer that is not itself connected into a scene.
    KNyxAnimCurveNode* CreateCurveNode(KNyxProperty* property);

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    virtual KNyxAnimLayer* GetAnimLayer() { return this; }

protected:
    KNyxAnimLayer& operator=(const KNyxAnimLayer& other);
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra
