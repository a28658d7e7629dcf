/*
 * Builds, copies, clones and compares surface materials through their property lists. Each class
 * has a table that ties property names to its members and defaults, and its ConstructProperties
 * runs the parent's before its own. Copying and comparing work on the properties rather than on
 * the members, so the code for them sits in the base class and serves Lambert and Phong as well.
 * Only cloning is written out for each class.
 */
#include "nyxfilesdk/scene/shading/surface_material.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

// All three classes are registered, so each can be known by a class id of its own.
NYX_REGISTER_CLASS(KNyxSurfaceMaterial)
NYX_REGISTER_CLASS(KNyxSurfaceLambert)
NYX_REGISTER_CLASS(KNyxSurfacePhong)

// Each class gives the shading model's name a default of its own.

bool KNyxSurfaceMaterial::ConstructProperties(bool forceSet)
{
    static constexpr KNyxPropertyRow kProperties[] = {
        {PropertyMember<&KNyxSurfaceMaterial::mShadingModel>, sShadingModel, &DTString, sShadingModelDefault},
        {PropertyMember<&KNyxSurfaceMaterial::mMultiLayer>, sMultiLayer, &DTBool, sMultiLayerDefault},
    };
    // The parent's properties come first, as in the two overrides below. For a Phong material the
    // ShadingModel name is therefore handled three times, with the defaults "Unknown", "Lambert"
    // and "Phong" in that order.
    KNyxShadingObject::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

// Rows with nullptr have no member in this class to bind. NormalMap is reached by name only, and
// ShadingModel already has its member in the base class, so its row is here just for the default
// "Lambert".
bool KNyxSurfaceLambert::ConstructProperties(bool forceSet)
{
    using Lambert = KNyxSurfaceLambert;
    // clang-format off
    static constexpr KNyxPropertyRow kProperties[] = {
        {PropertyMember<&Lambert::mEmissiveColor>,      sEmissive,           &DTColor3,  sEmissiveDefault},
        {PropertyMember<&Lambert::mEmissiveFactor>,     sEmissiveFactor,     &DTDouble,  sEmissiveFactorDefault},
        {PropertyMember<&Lambert::mAmbientColor>,       sAmbient,            &DTColor3,  sAmbientDefault},
        {PropertyMember<&Lambert::mAmbientFactor>,      sAmbientFactor,      &DTDouble,  sAmbientFactorDefault},
        {PropertyMember<&Lambert::mDiffuseColor>,       sDiffuse,            &DTColor3,  sDiffuseDefault},
        {PropertyMember<&Lambert::mDiffuseFactor>,      sDiffuseFactor,      &DTDouble,  sDiffuseFactorDefault},
        {PropertyMember<&Lambert::mBump>,               sBump,               &DTDouble3, sBumpDefault},
        {nullptr,                                       sNormalMap,          &DTDouble3, sNormalMapDefault},
        {PropertyMember<&Lambert::mBumpFactor>,         sBumpFactor,         &DTDouble,  sBumpFactorDefault},
        {PropertyMember<&Lambert::mTransparentColor>,   sTransparentColor,   &DTColor3,  sTransparentDefault},
        {PropertyMember<&Lambert::mTransparencyFactor>, sTransparencyFactor, &DTDouble,  sTransparencyFactorDefault},
        {PropertyMember<&Lambert::mDisplacementColor>,  sDisplacementColor,  &DTColor3,  sDisplacementDefault},
        {PropertyMember<&Lambert::mDisplacementFactor>, sDisplacementFactor, &DTDouble,  sDisplacementFactorDefault},
        {nullptr,                                       sShadingModel,       &DTString,  "Lambert"},
    };
    // clang-format on
    KNyxSurfaceMaterial::ConstructProperties(forceSet);
    // Has to follow the parent's call, or the "Unknown" row of the base table would come after
    // "Lambert".
    return ConstructFromTable(*this, kProperties, forceSet);
}

// Adds the specular and reflection properties to those of Lambert. Its last row names ShadingModel
// again, without a member, to bring in the default "Phong".
bool KNyxSurfacePhong::ConstructProperties(bool forceSet)
{
    using Phong = KNyxSurfacePhong;
    // clang-format off
    static constexpr KNyxPropertyRow kProperties[] = {
        {PropertyMember<&Phong::mSpecularColor>,    sSpecular,         &DTColor3, sSpecularDefault},
        {PropertyMember<&Phong::mSpecularFactor>,   sSpecularFactor,   &DTDouble, sSpecularFactorDefault},
        {PropertyMember<&Phong::mShininess>,        sShininess,        &DTDouble, sShininessDefault},
        {PropertyMember<&Phong::mReflectionColor>,  sReflection,       &DTColor3, sReflectionDefault},
        {PropertyMember<&Phong::mReflectionFactor>, sReflectionFactor, &DTDouble, sReflectionFactorDefault},
        {nullptr,                                   sShadingModel,     &DTString, "Phong"},
    };
    // clang-format on
    KNyxSurfaceLambert::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxSurfaceMaterial& KNyxSurfaceMaterial::operator=(const KNyxSurfaceMaterial& other)
{
    // Assigning a material to itself does nothing. Otherwise the properties are copied first and
    // the base class's own assignment follows.
    if (this != &other) {
        CopyPropertiesFrom(other);
        KNyxShadingObject::operator=(other);
    }
    return *this;
}

KNyxSurfaceLambert& KNyxSurfaceLambert::operator=(const KNyxSurfaceLambert& other)
{
    // There is nothing to add for the Lambert members: their values live in properties, which the
    // base operator copies.
    KNyxSurfaceMaterial::operator=(other);
    return *this;
}

KNyxSurfacePhong& KNyxSurfacePhong::operator=(const KNyxSurfacePhong& other)
{
    // Goes straight to KNyxSurfaceMaterial. Lambert's operator does no more than forward to the
    // same place, so leaving it out changes nothing; if it ever gains work of its own, this call
    // has to change too.
    KNyxSurfaceMaterial::operator=(other);
    return *this;
}

KNyxObject* KNyxSurfaceMaterial::Clone(KNyxObject* container, ECloneType type) const
{
    auto* clone = CloneObject(*this, container, type);
    // CloneObject can return null, and then there are no takes to copy and null goes back to the
    // caller.
    if (clone)
        clone->CopyTakesFrom(*this); // which instances have as well
    return clone;
}

KNyxObject* KNyxSurfaceLambert::Clone(KNyxObject* container, ECloneType type) const
{
    // The same steps as in the base class, repeated because *this has the type KNyxSurfaceLambert
    // here, and CloneObject works from the object it is handed.
    auto* clone = CloneObject(*this, container, type);
    if (clone)
        clone->CopyTakesFrom(*this); // which instances have as well
    return clone;
}

KNyxObject* KNyxSurfacePhong::Clone(KNyxObject* container, ECloneType type) const
{
    // Without an override here, a Phong material would be cloned through Lambert's, which hands
    // *this on as a KNyxSurfaceLambert.
    auto* clone = CloneObject(*this, container, type);
    if (clone)
        clone->CopyTakesFrom(*this); // which instances have as well
    return clone;
}

bool KNyxSurfaceMaterial::operator==(const KNyxSurfaceMaterial& other) const
{
    // Walks the properties of this material only. If the other one has an additional property, a
    // == b can hold while b == a doesn't.
    for (KNyxProperty mine = GetFirstProperty(); mine.IsValid(); mine = GetNextProperty(mine)) {
        // The hierarchical name includes the parents, so a nested property is matched with the one
        // at the same place in the other material.
        KNyxProperty theirs = other.FindPropertyHierarchical(mine.GetHierarchicalName());
        // Properties of type eUndefined carry no value. For them it is enough that the other
        // material has one of the same data type.
        bool hasValue = mine.GetPropertyHandle().GetType() != eUndefined;
        // The order matters: theirs must be known to be valid before its type is read, and the
        // types must agree before the values are compared.
        if (!theirs.IsValid() || mine.GetPropertyDataType() != theirs.GetPropertyDataType() ||
            (hasValue && !mine.CompareValue(theirs)))
            return false;
    }
    return true;
}

bool KNyxSurfaceMaterial::SetColorParameter(KNyxProperty property, const KNyxColor& color)
{
    // The result is that of Set, so a caller can see when the value was not taken.
    return property.Set(KColorValue{color.mRed, color.mGreen, color.mBlue});
}

bool KNyxSurfaceMaterial::GetColorParameter(const KNyxProperty& property, KNyxColor& color)
{
    // Reads all three components at once. A colour passed in as (1, 1, 1, 0.5) and read from a
    // property with 0.2, 0.4, 0.6 comes back as (0.2, 0.4, 0.6, 0.5). The function returns true in
    // every case.
    auto value = property.Get<KColorValue>();
    color.mRed = value[0];
    color.mGreen = value[1];
    color.mBlue = value[2];
    return true;
}

bool KNyxSurfaceMaterial::GetDoubleParameter(const KNyxProperty& property, double& value)
{
    value = property.Get<double>();
    return true;
}

} // namespace nyxsdk_cm_infra
