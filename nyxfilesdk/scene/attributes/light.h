/*
 * Declares the light attribute, whose state lives wholly in properties that can be reached in
 * three ways: through the public members, by name, or through the setters and getters. These lead
 * to the same stored value, so a change made one way is seen by the others. The constants beside
 * the members give the names and first values, and the table in light.cpp joins the two. Init goes
 * back to those first values.
 */
#pragma once

#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

// A declaration is enough here, as the class only passes pointers to textures. Code that searches
// for one by class, as light.cpp does, needs the full header.
class KNyxTexture;

/// Makes a node a light. It shines along the node's negative y axis: a node with a target, which its x axis
/// points at, also needs SetPostTargetRotation({0, 0, 90}). The intensity is in percent.
class NYXSDK_API KNyxLight : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxLight, KNyxNodeAttribute)

public:
    // The order has to match the items "Point Light|Infinite Light|Spot Light" in the property
    // table, as the number picks the item: eSpot is 2, the third one.
    enum ELightType : int { ePoint, eInfinite, eSpot };
    // Matches "None|Linear|Quadratic|Cubic" in the table by position, so a new kind of decay goes
    // at the end of both.
    enum EDecayType : int { eNoDecay, eLinear, eQuadratic, eCubic };

    // ---- Properties. The light's colour is the Color of all attributes, white at first.

    KNyxTypedProperty<ELightType> LightType;
    // Its property is called "CastLightOnObject", not by the member's name.
    KBoolProperty CastLight;
    // The accessors for these go by other names, which end in Projection.
    KBoolProperty DrawVolumetricLight, DrawGroundProjection, DrawFrontFacingVolumetricLight;
    // These four are animated. HotSpot has no setter or getter of its own and is used through the
    // member.
    KNumberProperty Intensity, HotSpot, ConeAngle, Fog;
    // Unlike DecayStart, this is not flagged as animated.
    KNyxTypedProperty<EDecayType> DecayType;
    KNumberProperty DecayStart;
    KStringProperty FileName; // of a picture
    // The near and far ranges have no accessors, so callers use the members. Each range starts
    // switched off and with both distances at 0, so whoever switches one on should set its
    // distances too.
    KBoolProperty EnableNearAttenuation;
    KNumberProperty NearAttenuationStart, NearAttenuationEnd;
    KBoolProperty EnableFarAttenuation;
    KNumberProperty FarAttenuationStart, FarAttenuationEnd;
    KBoolProperty CastShadows;
    // Holds three channels. SetShadowColor and GetShadowColor convert from and to a colour with
    // alpha.
    KVectorProperty ShadowColor;

    // clang-format off
    // Their names and defaults
    using KName = const char*;
    using KColorValue = nyxVectorTemplate3<double>;
    // The text is what a property is found by, so changing it cuts off code that looks for the old
    // name.
    static constexpr KName sLightType                      = "LightType";                      static constexpr ELightType  sDefaultLightType                      = ePoint;
    static constexpr KName sCastLight                      = "CastLightOnObject";              static constexpr bool        sDefaultCastLight                      = true;
    static constexpr KName sDrawVolumetricLight            = "DrawVolumetricLight";            static constexpr bool        sDefaultDrawVolumetricLight            = true;
    static constexpr KName sDrawGroundProjection           = "DrawGroundProjection";           static constexpr bool        sDefaultDrawGroundProjection           = true;
    static constexpr KName sDrawFrontFacingVolumetricLight = "DrawFrontFacingVolumetricLight"; static constexpr bool        sDefaultDrawFrontFacingVolumetricLight = false;
    // Hides the constant of the same name in the base class: KNyxLight::sColor and
    // KNyxLight::sDefaultColor mean the ones on this line.
    static constexpr KName sColor                          = "Color";                          static constexpr KColorValue sDefaultColor{1, 1, 1};
    // In percent, 100 is a factor of 1.
    static constexpr KName sIntensity                      = "Intensity";                      static constexpr double      sDefaultIntensity                      = 100;
    static constexpr KName sHotSpot                        = "HotSpot";                        static constexpr double      sDefaultHotSpot                        = 0;
    // The name has a space and a small a, unlike the member. A search by text has to use this
    // spelling.
    static constexpr KName sConeAngle                      = "Cone angle";                     static constexpr double      sDefaultConeAngle                      = 45;
    static constexpr KName sFog                            = "Fog";                            static constexpr double      sDefaultFog                            = 50;
    static constexpr KName sDecayType                      = "DecayType";                      static constexpr EDecayType  sDefaultDecayType                      = eNoDecay;
    static constexpr KName sDecayStart                     = "DecayStart";                     static constexpr double      sDefaultDecayStart                     = 0;
    // Being inline, this is one object for the whole program even though many files include the
    // header. Other static objects should not read it while they are being set up, as the order
    // between files is not fixed.
    static constexpr KName sFileName                       = "FileName";                       static inline const KString  sDefaultFileName;
    static constexpr KName sEnableNearAttenuation          = "EnableNearAttenuation";          static constexpr bool        sDefaultEnableNearAttenuation          = false;
    static constexpr KName sNearAttenuationStart           = "NearAttenuationStart";           static constexpr double      sDefaultNearAttenuationStart           = 0;
    static constexpr KName sNearAttenuationEnd             = "NearAttenuationEnd";             static constexpr double      sDefaultNearAttenuationEnd             = 0;
    static constexpr KName sEnableFarAttenuation           = "EnableFarAttenuation";           static constexpr bool        sDefaultEnableFarAttenuation           = false;
    static constexpr KName sFarAttenuationStart            = "FarAttenuationStart";            static constexpr double      sDefaultFarAttenuationStart            = 0;
    static constexpr KName sFarAttenuationEnd              = "FarAttenuationEnd";              static constexpr double      sDefaultFarAttenuationEnd              = 0;
    static constexpr KName sCastShadows                    = "CastShadows";                    static constexpr bool        sDefaultCastShadows                    = false;
    static constexpr KName sShadowColor                    = "ShadowColor";                    static constexpr KColorValue sDefaultShadowColor{};

    void SetLightType(ELightType type)             { LightType.Set(type); }
    ELightType GetLightType() const                { return LightType.Get(); }
    void SetCastLight(bool on)                     { CastLight.Set(on); }
    bool GetCastLight() const                      { return CastLight.Get(); }
    // Switches DrawVolumetricLight. The ground and front pairs below likewise go to
    // DrawGroundProjection and DrawFrontFacingVolumetricLight.
    void SetVolumetricProjection(bool on)          { DrawVolumetricLight.Set(on); }
    bool GetVolumetricProjection() const           { return DrawVolumetricLight.Get(); }
    void SetGroundProjection(bool on)              { DrawGroundProjection.Set(on); }
    bool GetGroundProjection() const               { return DrawGroundProjection.Get(); }
    void SetFrontVolumetricProjection(bool on)     { DrawFrontFacingVolumetricLight.Set(on); }
    bool GetFrontVolumetricProjection() const      { return DrawFrontFacingVolumetricLight.Get(); }
    // Default here means the value stored in the property, not the constant: after setting 150,
    // sDefaultIntensity is still 100 and Init returns to it. The same goes for the cone angle and
    // the fog.
    void SetDefaultIntensity(double intensity)     { Intensity.Set(intensity); }
    double GetDefaultIntensity() const             { return Intensity.Get(); }
    void SetDefaultConeAngle(double angle)         { ConeAngle.Set(angle); }
    double GetDefaultConeAngle() const             { return ConeAngle.Get(); }
    void SetDefaultFog(double fog)                 { Fog.Set(fog); }
    double GetDefaultFog() const                   { return Fog.Get(); }
    void SetDecayType(EDecayType type)             { DecayType.Set(type); }
    EDecayType GetDecayType() const                { return DecayType.Get(); }
    void SetDecayStart(double distance)            { DecayStart.Set(distance); }
    double GetDecayStart() const                   { return DecayStart.Get(); }
    void SetCastShadows(bool on)                   { CastShadows.Set(on); }
    bool GetCastShadows() const                    { return CastShadows.Get(); }
    // clang-format on

    // Alpha is not kept.
    void SetDefaultColor(const KNyxColor& color) { SetColor(color); }
    /// Returns the given colour, whose alpha stays.
    KNyxColor& GetDefaultColor(KNyxColor& color) const;
    // The alpha is dropped.
    void SetShadowColor(const KNyxColor& color);
    // The alpha is 1, whatever was set.
    KNyxColor GetShadowColor() const;

    /// Returns true.
    bool SetFileName(const char* name);
    /// Null when empty. The text is good until the thread's next call on any light.
    const char* GetFileName() const;

    /// Null changes nothing.
    void SetShadowTexture(KNyxTexture* texture);
    KNyxTexture* GetShadowTexture() const;

    /// Gives all properties their defaults back.
    virtual void Init();

    KNyxLight& operator=(const KNyxLight& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    // Lets callers tell a light from other attributes without a cast.
    EAttributeType GetAttributeType() const override { return eLight; }
    KString GetTypeName() const override { return "Light"; }
    KStringList GetTypeFlags() const override { return {"Light"}; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra
