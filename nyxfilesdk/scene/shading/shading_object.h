#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/values/uri.h"

namespace nyxsdk_cm_infra
{

/// Base of all that takes part in shading: materials and textures.
class NYXSDK_API KNyxShadingObject : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxShadingObject, KNyxTakeNodeContainer)
};

/// Base of textures.
class NYXSDK_API KNyxShadingNode : public KNyxShadingObject
{
    NYX_OBJECT_CLASS(KNyxShadingNode, KNyxShadingObject)
};

/// What surrounds a scene and may light it.
class NYXSDK_API KNyxEnvironment : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxEnvironment, KNyxObject)

public:
    /// The property of that name. Whoever describes the environment adds it; false without it.
    bool ProvidesLighting() const;

    KNyxEnvironment& operator=(const KNyxEnvironment& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
};

/// A scene that shows assets of one type, such as materials, as small pictures.
class NYXSDK_API KNyxSwatchScene : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxSwatchScene, KNyxObject)

public:
    enum ESwatchSceneComptability {
        eNotCompatible,
        eCompatible,
        eNotRendered, // the asset's type fits, but the scene is for others
    };

    KNyxTypedProperty<nyxURI> Scene, Settings;
    KStringProperty Description;
    KStringProperty AssetType;   // what the assets have as their "InternalType"
    KStringProperty AssetRender; // the names of the assets that it is for, separated by ":"; empty for all

    /// Looks at the topmost object that the asset was made from.
    ESwatchSceneComptability CanRenderAsset(const KNyxObject* asset) const;

    KNyxSwatchScene& operator=(const KNyxSwatchScene& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra
