#pragma once

#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/scene/shading/shading_object.h"

namespace nyxsdk_cm_infra
{

/// A picture on a surface: which file it is, how it lies there and what it is for. It is connected into the
/// properties of materials that it feeds.
class NYXSDK_API KNyxTexture : public KNyxShadingNode
{
    NYX_OBJECT_CLASS(KNyxTexture, KNyxShadingNode)

public:
    enum EMappingType : int {
        eNoMapping,
        ePlanar,
        eSpherical,
        eCylindrical,
        eBox,
        eFace,
        eUV,
        eEnvironment,
    };
    enum EPlanarMappingNormal : int { ePlanarNormalX, ePlanarNormalY, ePlanarNormalZ };
    enum ETextureUse : int {
        eStandard,
        eShadowMap,
        eLightMap,
        eSphericalReflectionMap,
        eSphereReflectionMap,
        eBumpNormalMap,
    };
    enum EMaterialUse : int { eUseMaterial, eIgnoreMaterial };
    enum EWrapMode : int { eRepeat, eClamp };
    enum EBlendMode : int { eTranslucent, eAdditive, eModulate, eModulate2 };
    enum EAlphaSource : int { eNoAlpha, eRGBIntensity, eBlack };

    // ---- Properties

    KIntegerProperty TextureTypeUse;     // the items stand in another order than ETextureUse
    KIntegerProperty CurrentMappingType; // and these than EMappingType
    KNumberProperty TextureAlpha;
    KNyxTypedProperty<EWrapMode> WrapModeU, WrapModeV;
    KBoolProperty UVSwap;
    KVectorProperty Translation, Rotation, Scaling;
    KVectorProperty TextureRotationPivot, TextureScalingPivot;
    KBoolProperty UseMaterial, UseMipMap;
    KNyxTypedProperty<EBlendMode> CurrentTextureBlendMode;
    KStringProperty UVSet; // the name of the texture coordinates

    // ---- Files. Without a name the first two change nothing and return false. A relative one counts from
    // the folder of the document's file, in a document that has none yet from the working folder. A new file
    // looks for it beside itself: write pictures first, or give full names.
    // An instance without a picture of its own answers with that of its original, and with the full path
    // where a relative name counts from another document. For that it may look at the disk: a viewer asks
    // once, and not for each frame.

    /// An instance has its own picture from now on, unless the original answers with the very same name.
    bool SetFileName(const char* name);
    /// For the name of the texture's video, which the texture goes on to follow.
    void FollowVideo(const char* fileName);
    /// Whether the texture was given another name since.
    bool HasOwnFileName() const { return mHasOwnFileName; }
    /// False for an instance that was given no name, nor its video.
    bool HasOwnPicture() const;
    /// Before this texture ends: gives its names to the instances that take them from it.
    void LeavePictureToInstances() const;
    /// Relative names have "\" between their parts.
    KString GetFileName() const { return GetURI().ConvertToFileName(); }
    nyxURI GetURI() const { return GetShownName(&KNyxTexture::mFileName, *this); }
    bool SetRelativeFileName(const char* name);
    KString GetRelativeFileName() const { return GetRelativeURI().ConvertToFileName(); }
    nyxURI GetRelativeURI() const { return GetShownName(&KNyxTexture::mRelativeFileName, *this); }
    void SetMediaName(const char* name) { mMediaName = name; }
    KString GetMediaName() const { return mMediaName.ConvertToFileName(); }
    const nyxURI& GetMediaURI() const { return mMediaName; }
    const char* GetTextureType() const { return "TextureVideoClip"; }

    // ---- How the texture lies on the surface

    void SetMappingType(EMappingType type);
    EMappingType GetMappingType() const { return mSettings.mappingType; }
    /// Counts for planar mapping.
    void SetPlanarMappingNormal(EPlanarMappingNormal normal);
    EPlanarMappingNormal GetPlanarMappingNormal() const { return mSettings.planarNormal; }
    /// Sets both to what "CurrentMappingType" says, which is all that files keep of them.
    void UpdateMappingFromProperty();
    void SetWrapMode(EWrapMode u, EWrapMode v);
    EWrapMode GetWrapModeU() const { return WrapModeU.Get(); }
    EWrapMode GetWrapModeV() const { return WrapModeV.Get(); }
    void SetSwapUV(bool on) { UVSwap.Set(on); }
    bool GetSwapUV() const { return UVSwap.Get(); }
    void SetCropping(int left, int top, int right, int bottom);
    int GetCroppingLeft() const { return mSettings.left; }
    int GetCroppingTop() const { return mSettings.top; }
    int GetCroppingRight() const { return mSettings.right; }
    int GetCroppingBottom() const { return mSettings.bottom; }

    // clang-format off
    void SetDefaultT(const KNyxVector4& t) { Translation.Set({t[0], t[1], t[2]}); }
    KNyxVector4& GetDefaultT(KNyxVector4& t) const { return t = Translation.Get(); }
    void SetDefaultR(const KNyxVector4& r) { Rotation.Set({r[0], r[1], r[2]}); }
    KNyxVector4& GetDefaultR(KNyxVector4& r) const { return r = Rotation.Get(); }
    void SetDefaultS(const KNyxVector4& s) { Scaling.Set({s[0], s[1], s[2]}); }
    KNyxVector4& GetDefaultS(KNyxVector4& s) const { return s = Scaling.Get(); }

    void SetTranslation(double u, double v) { Translation.Set({u, v, 0}); }
    double GetTranslationU() const { return Translation.Get()[0]; }
    double GetTranslationV() const { return Translation.Get()[1]; }
    void SetRotation(double u, double v, double w = 0) { Rotation.Set({u, v, w}); }
    double GetRotationU() const { return Rotation.Get()[0]; }
    double GetRotationV() const { return Rotation.Get()[1]; }
    double GetRotationW() const { return Rotation.Get()[2]; }
    void SetScale(double u, double v) { Scaling.Set({u, v, 1}); }
    double GetScaleU() const { return Scaling.Get()[0]; }
    double GetScaleV() const { return Scaling.Get()[1]; }
    // clang-format on

    // Kept apart from the properties above, for files.
    void SetUVTranslation(const KNyxVector2& translation) { mSettings.uvTranslation = translation; }
    KNyxVector2& GetUVTranslation() { return mSettings.uvTranslation; }
    const KNyxVector2& GetUVTranslation() const { return mSettings.uvTranslation; }
    void SetUVScaling(const KNyxVector2& scaling) { mSettings.uvScaling = scaling; }
    KNyxVector2& GetUVScaling() { return mSettings.uvScaling; }
    const KNyxVector2& GetUVScaling() const { return mSettings.uvScaling; }

    // ---- What the texture does to the surface

    void SetTextureUse(ETextureUse use);
    ETextureUse GetTextureUse() const;
    void SetMaterialUse(EMaterialUse use) { UseMaterial.Set(use == eUseMaterial); }
    EMaterialUse GetMaterialUse() const { return UseMaterial.Get() ? eUseMaterial : eIgnoreMaterial; }
    void SetBlendMode(EBlendMode mode) { CurrentTextureBlendMode.Set(mode); }
    EBlendMode GetBlendMode() const { return CurrentTextureBlendMode.Get(); }
    void SetDefaultAlpha(double alpha) { TextureAlpha.Set(alpha); }
    double GetDefaultAlpha() const { return TextureAlpha.Get(); }
    void SetAlphaSource(EAlphaSource source) { mSettings.alphaSource = source; }
    EAlphaSource GetAlphaSource() const { return mSettings.alphaSource; }

    // ---- The object

    /// Gives all that is neither a property nor a file name its default back and leaves nothing but a new
    /// default take.
    void Reset();
    /// Whether both show the same picture in the same way. Digits and blanks at the end of the names don't
    /// count, nor do wrapping, blending, pivots and the relative file name.
    bool operator==(const KNyxTexture& other) const;
    KNyxTexture& operator=(const KNyxTexture& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;
    void Destruct(bool recursive, bool dependents) override;

private:
    struct KSettings
    {
        bool operator==(const KSettings&) const = default;

        int left = 0, top = 0, right = 0, bottom = 0;
        EAlphaSource alphaSource = eNoAlpha;
        EMappingType mappingType = eUV;
        EPlanarMappingNormal planarNormal = ePlanarNormalX;
        KNyxVector2 uvScaling{1, 1};
        KNyxVector2 uvTranslation;
    };

    /// One of the two names, as it counts from the document of the user.
    nyxURI GetShownName(nyxURI KNyxTexture::*name, const KNyxTexture& user) const;
    bool HasNameOfItsOwn() const;
    void CopySettings(const KNyxTexture& other);

    nyxURI mFileName;
    bool mHasOwnFileName = false;
    nyxURI mRelativeFileName;
    nyxURI mMediaName;
    KSettings mSettings;
};

} // namespace nyxsdk_cm_infra
