#pragma once

#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

/// Makes a node the reference of a set of optical markers.
class NYXSDK_API KNyxOpticalReference : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxOpticalReference, KNyxNodeAttribute)

public:
    /// Copies nothing.
    KNyxOpticalReference& operator=(const KNyxOpticalReference&) { return *this; }
    /// A copy is a new object without a name.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eOpticalReference; }
    KString GetTypeName() const override { return "Optical"; }
    KStringList GetTypeFlags() const override { return {"Marker"}; }
};

} // namespace nyxsdk_cm_infra
