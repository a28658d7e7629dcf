/*
 * Registers the base classes of shading together with environments and swatch scenes, and decides
 * whether a swatch scene can show a given asset. That decision compares the scene's AssetType and
 * AssetRender properties with the type and name of the asset's original. Assignment and cloning of
 * both concrete classes go through the generic property and object helpers.
 */
#include "nyxfilesdk/scene/shading/shading_object.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxShadingObject)
NYX_REGISTER_CLASS(KNyxShadingNode)
NYX_REGISTER_CLASS(KNyxEnvironment)
NYX_REGISTER_CLASS(KNyxSwatchScene)

bool KNyxEnvironment::ProvidesLighting() const { return FindProperty("ProvidesLighting").Get<bool>(); }

KNyxEnvironment& KNyxEnvironment::operator=(const KNyxEnvironment& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxEnvironment::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

// The property names don't all follow the member names: AssetType, for example, is stored as
// "asset_type". Code that looks a property up by name needs the spelling in this table. No row
// gives a default.
static constexpr KNyxPropertyRow kSwatchProperties[] = {
    {PropertyMember<&KNyxSwatchScene::Scene>, "Scene", &DTXRefUri},
    {PropertyMember<&KNyxSwatchScene::Settings>, "Settings", &DTXRefUri},
    {PropertyMember<&KNyxSwatchScene::Description>, "description", &DTString},
    {PropertyMember<&KNyxSwatchScene::AssetType>, "asset_type", &DTString},
    {PropertyMember<&KNyxSwatchScene::AssetRender>, "asset_render", &DTString},
};

bool KNyxSwatchScene::ConstructProperties(bool forceSet)
{
    ConstructFromTable(*this, kSwatchProperties, forceSet);
    return false;
}

KNyxSwatchScene& KNyxSwatchScene::operator=(const KNyxSwatchScene& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxSwatchScene::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

KNyxSwatchScene::ESwatchSceneComptability KNyxSwatchScene::CanRenderAsset(const KNyxObject* asset) const
{
    if (!asset)
        return eNotCompatible;
    // Follows the references up to the object that refers to nothing else. Both the type and the
    // name checked below are that object's, so an instance with a name of its own is judged by the
    // name of its original.
    while (const KNyxObject* original = asset->GetReferenceTo())
        asset = original;
    KString type = AssetType.Get();
    // An empty AssetType matches no asset, not even one whose "InternalType" is empty too.
    if (type.IsEmpty() || asset->FindProperty("InternalType").Get<KString>() != type)
        return eNotCompatible;

    KString names = AssetRender.Get();
    // With "Wood:Glass", an asset named Glass is eCompatible and one named Stone ends as
    // eNotRendered.
    KTokenWalker walker(names, ":");
    for (std::string_view name; walker.Next(name);) {
        if (name == asset->GetName())
            return eCompatible;
    }
    // Reached when no name matched. An empty list sets no limit, so the matching type alone is
    // enough.
    return names.IsEmpty() ? eCompatible : eNotRendered;
}

} // namespace nyxsdk_cm_infra
