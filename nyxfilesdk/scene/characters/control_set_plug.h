#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/scene/characters/control_set.h"

namespace nyxsdk_cm_infra
{

/// A control set as an object of the scene. Its nodes are connected into its properties, of which there is
/// one for each part of a character and one for each effector. Connected into a character it becomes the
/// character's input, and the character takes over its nodes.
class NYXSDK_API KNyxControlSetPlug : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxControlSetPlug, KNyxTakeNodeContainer)

public:
    enum EError { eNoError = -1, eError };

    KNyxTypedProperty<KNyxControlSet::EType> ControlSetType;
    KBoolProperty UseAxis;
    KNyxProperty Character;

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KString GetTypeName() const override { return "ControlSetPlug"; }
    KStringList GetTypeFlags() const override { return {"ControlSetPlug"}; }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxControlSetPlug(KNyxSdkManager& manager, const char* name);
    /// Connects the same nodes.
    KNyxControlSetPlug& operator=(const KNyxControlSetPlug& other);
    void Construct(const KNyxObject* from) override;

private:
    friend class KNyxControlSet;

    KNyxProperty mNodes[eCharacterNodeCount];
    KNyxProperty mEffectors[eEffectorCount];
    KError mError;
};

} // namespace nyxsdk_cm_infra
