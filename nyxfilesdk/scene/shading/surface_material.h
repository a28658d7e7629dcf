/*
 * Defines the material classes as a chain in which each adds properties to those of its parent:
 * the shading model and the layer flag, then the matte terms, then the shiny ones. The property
 * names are constants of the base class, while the defaults stand in the class that has the
 * property; both feed the tables in the ConstructProperties overrides. Getters hand out property
 * objects, to which textures can be connected, and code that has only a KNyxSurfaceMaterial can
 * look the same properties up by the name constants.
 */
#pragma once

#include "nyxfilesdk/scene/shading/shading_object.h"

namespace nyxsdk_cm_infra
{

/// What a surface is made of, as far as all shading models have it in common. Textures are connected into the
/// properties that they feed. All materials know the names of the properties; the classes below have them.
class NYXSDK_API KNyxSurfaceMaterial : public KNyxShadingObject
{
    NYX_OBJECT_CLASS(KNyxSurfaceMaterial, KNyxShadingObject)

public:
    using KColorValue = nyxVectorTemplate3<double>;

    // clang-format off
    static constexpr const char* sShadingModel       = "ShadingModel";
    // Names and defaults are constexpr because the property tables that use them are constexpr as
    // well.
    static constexpr const char* sMultiLayer         = "MultiLayer";
    static constexpr const char* sEmissive           = "EmissiveColor";
    static constexpr const char* sEmissiveFactor     = "EmissiveFactor";
    static constexpr const char* sAmbient            = "AmbientColor";
    static constexpr const char* sAmbientFactor      = "AmbientFactor";
    static constexpr const char* sDiffuse            = "DiffuseColor";
    static constexpr const char* sDiffuseFactor      = "DiffuseFactor";
    static constexpr const char* sBump               = "Bump";
    // No class here has a getter for this one, so the name is the way to reach it. Lambert's table
    // creates it next to Bump.
    static constexpr const char* sNormalMap          = "NormalMap";
    static constexpr const char* sBumpFactor         = "BumpFactor";
    // The default that belongs to this name is called sTransparentDefault, without "Color". The
    // same goes for the other colours: the name constants and the default constants don't match
    // letter for letter.
    static constexpr const char* sTransparentColor   = "TransparentColor";
    static constexpr const char* sTransparencyFactor = "TransparencyFactor";
    static constexpr const char* sDisplacementColor  = "DisplacementColor";
    static constexpr const char* sDisplacementFactor = "DisplacementFactor";
    static constexpr const char* sSpecular           = "SpecularColor";
    static constexpr const char* sSpecularFactor     = "SpecularFactor";
    // The property is called "ShininessExponent", although the member and the getter say just
    // Shininess. Use the constant rather than a literal made from the getter's name.
    static constexpr const char* sShininess          = "ShininessExponent";
    static constexpr const char* sReflection         = "ReflectionColor";
    static constexpr const char* sReflectionFactor   = "ReflectionFactor";

    // Seen on a plain KNyxSurfaceMaterial. Lambert and Phong list the property again with
    // "Lambert" and "Phong" as the default.
    static constexpr const char* sShadingModelDefault = "Unknown";
    static constexpr bool        sMultiLayerDefault   = false;
    // clang-format on

    KStringProperty GetShadingModel() const { return mShadingModel; }
    // Returns the property, not a bool; the value takes a further Get().
    KBoolProperty GetMultiLayer() const { return mMultiLayer; }

    using KNyxTakeNodeContainer::Reset;

    /// Whether the other material has all properties of this one with the same values. Names and pictures
    /// don't count.
    bool operator==(const KNyxSurfaceMaterial& other) const;
    // Copies whatever properties the other material has, through the property list, so the derived
    // classes can forward to it.
    KNyxSurfaceMaterial& operator=(const KNyxSurfaceMaterial& other);
    // Also copies the takes to the clone, for instances too. Null when no clone could be made.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    // An empty string, whatever the shading model is. The model is told by the ShadingModel
    // property.
    KString GetTypeName() const override { return {}; }

protected:
    // An override must call its parent's version before its own table, so that its ShadingModel
    // default comes last.
    bool ConstructProperties(bool forceSet) override;

    // For the properties of a host's own materials. Alpha is neither kept nor changed.
    static bool SetColorParameter(KNyxProperty property, const KNyxColor& color);
    static bool GetColorParameter(const KNyxProperty& property, KNyxColor& color);
    // Passes on the result of Set, unlike GetDoubleParameter, which returns true in every case.
    static bool SetDoubleParameter(KNyxProperty property, double value) { return property.Set(value); }
    static bool GetDoubleParameter(const KNyxProperty& property, double& value);

private:
    friend class KNyxSurfaceLambert;
    friend class KNyxSurfacePhong;

    // Tied to their properties by the table in KNyxSurfaceMaterial::ConstructProperties. The
    // derived classes don't bind them again.
    KStringProperty mShadingModel;
    KBoolProperty mMultiLayer;
};

/// A matte surface. It lets light through by its transparent colour times the factor: both are 0 at first.
class NYXSDK_API KNyxSurfaceLambert : public KNyxSurfaceMaterial
{
    NYX_OBJECT_CLASS(KNyxSurfaceLambert, KNyxSurfaceMaterial)

public:
    // clang-format off
    static constexpr KColorValue sEmissiveDefault{};
    // The factors of this class start at 1, except for the transparency factor.
    static constexpr double      sEmissiveFactorDefault = 1;
    static constexpr KColorValue sAmbientDefault{0.2, 0.2, 0.2};
    static constexpr double      sAmbientFactorDefault = 1;
    static constexpr KColorValue sDiffuseDefault{0.8, 0.8, 0.8};
    static constexpr double      sDiffuseFactorDefault = 1;
    static constexpr KColorValue sBumpDefault{};
    // Used only for the NormalMap row, which has no member behind it.
    static constexpr KColorValue sNormalMapDefault{};
    static constexpr double      sBumpFactorDefault = 1;
    static constexpr KColorValue sTransparentDefault{};
    // With the factor at 0, setting the transparent colour alone has no effect: 0.5 times 0 is
    // still 0. Both have to be raised before light comes through; 0.5 with a factor of 1 gives
    // 0.5.
    static constexpr double      sTransparencyFactorDefault = 0;
    static constexpr KColorValue sDisplacementDefault{};
    static constexpr double      sDisplacementFactorDefault = 1;

    // As the property itself is returned, one getter serves for reading, writing and connecting a
    // texture. The colour and its factor are separate properties, so a change to one leaves the
    // other as it is.
    KVectorProperty GetEmissiveColor() const      { return mEmissiveColor; }
    KNumberProperty GetEmissiveFactor() const     { return mEmissiveFactor; }
    KVectorProperty GetAmbientColor() const       { return mAmbientColor; }
    KNumberProperty GetAmbientFactor() const      { return mAmbientFactor; }
    KVectorProperty GetDiffuseColor() const       { return mDiffuseColor; }
    KNumberProperty GetDiffuseFactor() const      { return mDiffuseFactor; }
    // A vector property like the colours, but its data type is DTDouble3 rather than DTColor3.
    // Code that compares or creates properties by type has to keep the two apart.
    KVectorProperty GetBump() const               { return mBump; }
    KNumberProperty GetBumpFactor() const         { return mBumpFactor; }
    KVectorProperty GetTransparentColor() const   { return mTransparentColor; }
    KNumberProperty GetTransparencyFactor() const { return mTransparencyFactor; }
    KVectorProperty GetDisplacementColor() const  { return mDisplacementColor; }
    KNumberProperty GetDisplacementFactor() const { return mDisplacementFactor; }
    // clang-format on

    KNyxSurfaceLambert& operator=(const KNyxSurfaceLambert& other);
    // Needed although the base class has the same steps: it makes the clone from a
    // KNyxSurfaceLambert.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    // Creates the base properties first and then the ones declared below, plus NormalMap.
    bool ConstructProperties(bool forceSet) override;

private:
    // A member gets its property only through a row in the table of ConstructProperties. One that
    // is added here without a row would stay unbound, and its getter would lead to no property.
    KVectorProperty mEmissiveColor, mAmbientColor, mDiffuseColor, mBump, mTransparentColor,
        mDisplacementColor;
    // One factor for each of the six vectors above; mBumpFactor goes with mBump.
    KNumberProperty mEmissiveFactor, mAmbientFactor, mDiffuseFactor, mBumpFactor, mTransparencyFactor,
        mDisplacementFactor;
};

/// A shiny surface. By its class id it is no KNyxSurfaceLambert: code that means both asks for both.
class NYXSDK_API KNyxSurfacePhong : public KNyxSurfaceLambert
{
    NYX_OBJECT_CLASS(KNyxSurfacePhong, KNyxSurfaceLambert)

public:
    // clang-format off
    static constexpr KColorValue sSpecularDefault{0.2, 0.2, 0.2};
    static constexpr double      sSpecularFactorDefault = 1;
    // An exponent, not a share like the factors, so it isn't limited to the range from 0 to 1.
    static constexpr double      sShininessDefault = 20;
    // Black, so the factor of 1 below brings in no reflection until a colour is set.
    static constexpr KColorValue sReflectionDefault{};
    static constexpr double      sReflectionFactorDefault = 1;

    KVectorProperty GetSpecularColor() const    { return mSpecularColor; }
    KNumberProperty GetSpecularFactor() const   { return mSpecularFactor; }
    // Stands alone: no colour or factor is paired with it.
    KNumberProperty GetShininess() const        { return mShininess; }
    KVectorProperty GetReflectionColor() const  { return mReflectionColor; }
    KNumberProperty GetReflectionFactor() const { return mReflectionFactor; }
    // clang-format on

    KNyxSurfacePhong& operator=(const KNyxSurfacePhong& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    // Runs Lambert's version first, so a Phong material has all the matte properties too.
    bool ConstructProperties(bool forceSet) override;

private:
    // These five members match the first five rows of Phong's table. The sixth row is for
    // ShadingModel, whose member is private to the base class.
    KVectorProperty mSpecularColor, mReflectionColor;
    KNumberProperty mSpecularFactor, mShininess, mReflectionFactor;
};

} // namespace nyxsdk_cm_infra
