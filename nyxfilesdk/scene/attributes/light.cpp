/*
 * Fills in the light class: a table ties its members to names, types, defaults and flags, and
 * ConstructProperties and Init both work from that table. The setters and getters only turn values
 * into the form the properties hold and back. Apart from its properties a light keeps no data
 * here, and its shadow texture is a connection to another object. ConstructProperties has to have
 * run before the other methods can reach a property.
 */
#include "nyxfilesdk/scene/attributes/light.h"

#include "nyxfilesdk/base/threads/thread_own.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxLight)

using Light = KNyxLight;

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    // member, name, type, default, flags, items
    {PropertyMember<&Light::LightType>,                      Light::sLightType,                      &DTEnum,   Light::sDefaultLightType,            eFlagNone, "Point Light|Infinite Light|Spot Light"},
    {PropertyMember<&Light::CastLight>,                      Light::sCastLight,                      &DTBool,   Light::sDefaultCastLight},
    {PropertyMember<&Light::DrawVolumetricLight>,            Light::sDrawVolumetricLight,            &DTBool,   Light::sDefaultDrawVolumetricLight},
    {PropertyMember<&Light::DrawGroundProjection>,           Light::sDrawGroundProjection,           &DTBool,   Light::sDefaultDrawGroundProjection},
    {PropertyMember<&Light::DrawFrontFacingVolumetricLight>, Light::sDrawFrontFacingVolumetricLight, &DTBool,   Light::sDefaultDrawFrontFacingVolumetricLight},
    {PropertyMember<&Light::Color>,                          Light::sColor,                          &DTColor3, Light::sDefaultColor,                eFlagsAnimated},
    {PropertyMember<&Light::Intensity>,                      Light::sIntensity,                      &DTDouble, Light::sDefaultIntensity,            eFlagsAnimated},
    {PropertyMember<&Light::HotSpot>,                        Light::sHotSpot,                        &DTDouble, Light::sDefaultHotSpot,              eFlagsAnimated},
    {PropertyMember<&Light::ConeAngle>,                      Light::sConeAngle,                      &DTDouble, Light::sDefaultConeAngle,            eFlagsAnimated},
    {PropertyMember<&Light::Fog>,                            Light::sFog,                            &DTDouble, Light::sDefaultFog,                  eFlagsAnimated},
    {PropertyMember<&Light::DecayType>,                      Light::sDecayType,                      &DTEnum,   Light::sDefaultDecayType,            eFlagNone, "None|Linear|Quadratic|Cubic"},
    {PropertyMember<&Light::DecayStart>,                     Light::sDecayStart,                     &DTDouble, Light::sDefaultDecayStart,           eFlagsAnimated},
    {PropertyMember<&Light::FileName>,                       Light::sFileName,                       &DTString},
    {PropertyMember<&Light::EnableNearAttenuation>,          Light::sEnableNearAttenuation,          &DTBool,   Light::sDefaultEnableNearAttenuation},
    {PropertyMember<&Light::NearAttenuationStart>,           Light::sNearAttenuationStart,           &DTDouble, Light::sDefaultNearAttenuationStart, eFlagsAnimated},
    {PropertyMember<&Light::NearAttenuationEnd>,             Light::sNearAttenuationEnd,             &DTDouble, Light::sDefaultNearAttenuationEnd,   eFlagsAnimated},
    {PropertyMember<&Light::EnableFarAttenuation>,           Light::sEnableFarAttenuation,           &DTBool,   Light::sDefaultEnableFarAttenuation},
    {PropertyMember<&Light::FarAttenuationStart>,            Light::sFarAttenuationStart,            &DTDouble, Light::sDefaultFarAttenuationStart,  eFlagsAnimated},
    {PropertyMember<&Light::FarAttenuationEnd>,              Light::sFarAttenuationEnd,              &DTDouble, Light::sDefaultFarAttenuationEnd,    eFlagsAnimated},
    {PropertyMember<&Light::CastShadows>,                    Light::sCastShadows,                    &DTBool,   Light::sDefaultCastShadows},
    {PropertyMember<&Light::ShadowColor>,                    Light::sShadowColor,                    &DTColor3, Light::sDefaultShadowColor,          eFlagsAnimated},
};
// clang-format on

bool KNyxLight::ConstructProperties(bool forceSet)
{
    // The light's row for the colour replaces the flags and the default of the base's.
    KNyxNodeAttribute::ConstructProperties(forceSet);
    // Whatever is declared as a member also needs a row in this table, or it is neither made here
    // nor reset by Init.
    return ConstructFromTable(*this, kProperties, forceSet);
}

// The table includes Color, so a light that was tinted turns white again too.
void KNyxLight::Init() { ResetFromTable(*this, kProperties); }

KNyxLight& KNyxLight::operator=(const KNyxLight& other)
{
    // The base copies the properties and checks for self-assignment. A plain field added to this
    // class would have to be copied here as well.
    KNyxNodeAttribute::operator=(other);
    return *this;
}

KNyxObject* KNyxLight::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

KNyxColor& KNyxLight::GetDefaultColor(KNyxColor& color) const
{
    // Color is declared in the base class. It is read once, so the three channels belong to the
    // same value.
    auto value = Color.Get();
    color.mRed = value[0];
    color.mGreen = value[1];
    color.mBlue = value[2];
    return color;
}

void KNyxLight::SetShadowColor(const KNyxColor& color)
{
    // The property has three channels, so the alpha is dropped: a colour set with alpha 0.5 comes
    // back from GetShadowColor with alpha 1.
    ShadowColor.Set({color.mRed, color.mGreen, color.mBlue});
}

KNyxColor KNyxLight::GetShadowColor() const
{
    auto color = ShadowColor.Get();
    // The property has no alpha to give, so the colour is reported as opaque.
    return {color[0], color[1], color[2], 1};
}

bool KNyxLight::SetFileName(const char* name)
{
    // Only the text is stored. No file is opened, so the answer true doesn't tell whether the
    // picture exists.
    FileName.Set(name);
    return true;
}

const char* KNyxLight::GetFileName() const
{
    // The pointer handed out needs a string that outlives this call, which a local one would not.
    // The string is kept for each thread and shared by all lights: after asking one light and then
    // another, the first pointer no longer stands for the first light's name.
    KString& name = GetThreadOwn<KString, KNyxLight>();
    name = FileName.Get();
    // Callers have to check for null before they use the answer as text.
    return name.IsEmpty() ? nullptr : name.Buffer();
}

// The texture is linked as a source object and not held in a field, so GetShadowTexture finds it
// by searching the connections for an object of its class.
void KNyxLight::SetShadowTexture(KNyxTexture* texture) { ConnectSrcObject(texture); }

KNyxTexture* KNyxLight::GetShadowTexture() const { return GetSrcObject<KNyxTexture>(); }

} // namespace nyxsdk_cm_infra
