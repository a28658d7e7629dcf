#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// Base of the objects that describe a dialog. All they say stands in text properties, their attributes; the
/// widgets inside one are connected into it, in their order.
class NYXSDK_API KNyxUIObject : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxUIObject, KNyxObject)

public:
    /// Copies the name and the attributes, not the widgets inside.
    KNyxUIObject& operator=(const KNyxUIObject& other);

protected:
    /// Gives a new clone, which may be null, the run-time class of this object and its container.
    KNyxObject* CompleteClone(KNyxObject* clone, KNyxObject* container) const;
};

/// A page of widgets. It may have a "Title".
class NYXSDK_API KNyxUIDefinition : public KNyxUIObject
{
    NYX_OBJECT_CLASS(KNyxUIDefinition, KNyxUIObject)

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
};

/// One widget. Its kind is its run-time class, such as "KNyxUIWidgetFloat"; its "id" is the path of the
/// property that it edits.
class NYXSDK_API KNyxUIWidgetDefinition : public KNyxUIObject
{
    NYX_OBJECT_CLASS(KNyxUIWidgetDefinition, KNyxUIObject)

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
};

} // namespace nyxsdk_cm_infra
