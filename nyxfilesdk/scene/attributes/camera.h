#pragma once

#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

class KNyxTexture;

/// Makes a node a camera. It looks along the node's x axis. Film sizes are in inches, the focal length in
/// millimetres, angles in degrees.
///
/// The properties stand on their own: field of view, focal length and film size don't follow each other. The
/// setters below keep formats, sizes and planes in step.
class NYXSDK_API KNyxCamera : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxCamera, KNyxNodeAttribute)

public:
    /// Picture formats.
    enum ECameraFormat : int {
        eCustomFormat,
        eD1NTSC,
        eNTSC,
        ePAL,
        eD1PAL,
        eHD,
        e640x480,
        e320x200,
        e320x240,
        e128x128, // has no size of its own: setting it gives a custom format
        eFullscreen,
    };
    /// What width and height of the aspect mean: pixels, or for one of them the ratio to the other.
    enum ECameraAspectRatioMode : int {
        eWindowSize,
        eFixedRatio,      // the width is the ratio, the height is 1
        eFixedResolution, // both are pixels
        eFixedWidth,      // the height is a part of the width
        eFixedHeight,     // the width is a part of the height
    };
    /// Film formats.
    enum ECameraApertureFormat : int {
        eCustomAperture,
        e16mmTheatrical,
        eSuper16mm,
        e35mmAcademy,
        e35mmTVProjection,
        e35mmFullAperture,
        e35mm185Projection,
        e35mmAnamorphic,
        e70mmProjection,
        eVistaVision,
        eDynaVision,
        eIMax,
    };
    /// Which of its angles of view the focal length goes with. Only eVertical takes the film's height.
    enum ECameraApertureMode : int { eHorizontalAndVertical, eHorizontal, eVertical, eFocalLength };
    enum ECameraFrontBackPlaneDisplayMode : int { ePlaneDisabled, ePlaneAlways, ePlaneWhenMedia };
    enum ECameraFrontBackPlaneDistanceMode : int { eRelativeToInterest, eAbsoluteFromCamera };
    enum ECameraProjectionType : int { ePerspective, eOrthogonal };

    // ---- Properties. The values of those without a type of their own are told by the properties' items.

    KVectorProperty Position, UpVector, InterestPosition;
    KNumberProperty Roll, OpticalCenterX, OpticalCenterY;
    KNumberProperty TurnTable;
    KBoolProperty DisplayTurnTableIcon;

    KBoolProperty UseMotionBlur, UseRealTimeMotionBlur;
    KNumberProperty MotionBlurIntensity;

    KNyxTypedProperty<ECameraFormat> CameraFormat;
    KNyxTypedProperty<ECameraAspectRatioMode> AspectRatioMode;
    KNumberProperty AspectWidth, AspectHeight, PixelAspectRatio;

    KNyxTypedProperty<ECameraApertureFormat> FilmFormatIndex;
    KNumberProperty FilmWidth, FilmHeight, FilmAspectRatio, FilmSqueezeRatio;
    KVector2Property FilmOffset;
    KNyxTypedProperty<int> GateFit;
    KNyxTypedProperty<ECameraApertureMode> ApertureMode;
    KNumberProperty FieldOfView, FieldOfViewX, FieldOfViewY, FocalLength;

    KNyxTypedProperty<ECameraProjectionType> CameraProjectionType;
    KNumberProperty OrthoZoom;
    KNumberProperty NearPlane, FarPlane;
    KBoolProperty AutoComputeClipPanes;

    KBoolProperty UseFrameColor;
    KVectorProperty FrameColor, BackgroundColor;
    KBoolProperty ShowName, ShowInfoOnMoving, ShowGrid, ShowOpticalCenter, ShowAzimut, ShowTimeCode;
    KBoolProperty ShowAudio;
    KVectorProperty AudioColor;
    KBoolProperty DisplaySafeArea, DisplaySafeAreaOnRender;
    KNyxTypedProperty<int> SafeAreaDisplayStyle;
    KNumberProperty SafeAreaAspectRatio;
    KBoolProperty Use2DMagnifierZoom;
    KNumberProperty MagnifierZoom, MagnifierX, MagnifierY;
    KBoolProperty ViewCameraToLookAt, ViewFrustumNearFarPlane;
    KBoolProperty LockMode, LockInterestNavigation;

    // The plate behind the scene
    KBoolProperty ShowBackplate, FitImage, Crop, Center, KeepRatio;
    KNumberProperty BackgroundAlphaTreshold;
    KNyxTypedProperty<ECameraFrontBackPlaneDisplayMode> ViewFrustumBackPlaneMode;
    KNumberProperty BackPlaneDistance;
    KNyxTypedProperty<ECameraFrontBackPlaneDistanceMode> BackPlaneDistanceMode;
    KVector2Property BackPlaneOffset, BackPlaneScale;
    KNumberProperty BackPlaneRotation;
    KNyxProperty BackgroundTexture; // the texture is its source

    // The plate before it
    KBoolProperty ShowFrontplate, FrontPlateFitImage, FrontPlateCrop, FrontPlateCenter, FrontPlateKeepRatio;
    KNumberProperty ForegroundOpacity;
    KNyxTypedProperty<ECameraFrontBackPlaneDisplayMode> ViewFrustumFrontPlaneMode;
    KNumberProperty FrontPlaneDistance;
    KNyxTypedProperty<ECameraFrontBackPlaneDistanceMode> FrontPlaneDistanceMode;
    KVector2Property FrontPlaneOffset, FrontPlaneScale;
    KNumberProperty FrontPlaneRotation;
    KNyxProperty ForegroundTexture; // the texture is its source

    KBoolProperty UseRealTimeDOFAndAA, UseDepthOfField;
    KNyxTypedProperty<int> FocusSource;
    KNumberProperty FocusAngle, FocusDistance;
    KBoolProperty UseAntialiasing;
    KNumberProperty AntialiasingIntensity;
    KNyxTypedProperty<int> AntialiasingMethod;
    KBoolProperty UseAccumulationBuffer;
    KIntegerProperty FrameSamplingCount;
    KNyxTypedProperty<int> FrameSamplingType;

    /// Gives all properties their defaults back.
    void Reset();

    // ---- The picture. Setting the aspect or the pixel ratio makes the format a custom one.

    /// Sets the aspect and the pixel ratio as well. The aspect mode stays, except that a window's size
    /// becomes a fixed resolution.
    void SetFormat(ECameraFormat format);
    ECameraFormat GetFormat() const { return CameraFormat.Get(); }
    void SetAspect(ECameraAspectRatioMode mode, double width, double height);
    ECameraAspectRatioMode GetAspectRatioMode() const { return AspectRatioMode.Get(); }
    /// Width over height of one pixel, held to the property's limits.
    void SetPixelRatio(double ratio);
    double GetPixelRatio() const { return PixelAspectRatio.Get(); }

    // ---- The film. Setting a size makes the format a custom one. The aspect ratio follows both.

    void SetApertureFormat(ECameraApertureFormat format);
    ECameraApertureFormat GetApertureFormat() const { return FilmFormatIndex.Get(); }
    void SetApertureMode(ECameraApertureMode mode) { ApertureMode.Set(mode); }
    ECameraApertureMode GetApertureMode() const { return ApertureMode.Get(); }
    void SetApertureWidth(double inches) { SetFilmValue(FilmWidth, inches); }
    double GetApertureWidth() const { return FilmWidth.Get(); }
    void SetApertureHeight(double inches) { SetFilmValue(FilmHeight, inches); }
    double GetApertureHeight() const { return FilmHeight.Get(); }
    void SetSqueezeRatio(double ratio) { SetFilmValue(FilmSqueezeRatio, ratio); }
    double GetSqueezeRatio() const { return FilmSqueezeRatio.Get(); }

    // One from the other, by the camera's film. Both change nothing, and 0 gives 0.
    double ComputeFieldOfView(double focalLength) const;
    double ComputeFocalLength(double fieldOfView) const;

    // ---- The planes that cut off the view, held to the properties' limits. Each moves the other one along.

    void SetNearPlane(double distance);
    double GetNearPlane() const { return NearPlane.Get(); }
    void SetFarPlane(double distance);
    double GetFarPlane() const { return FarPlane.Get(); }

    // ---- What is seen. The focal length decides how much: for an angle of view that a program has set, or a
    // VTS file, set it to ComputeFocalLength of the angle first. For a vertical angle, also from a COLLADA
    // file, first give the film the ratio of the picture by SetApertureHeight. Both matrices are the identity
    // when the camera's or the picture's values give none.

    KNyxMatrix ComputePerspective(int pixelWidth, int pixelHeight, bool includePostPerspective) const;
    /// The screen reaches from -1 to 1.
    KNyxMatrix ComputeWorldToScreen(int pixelWidth, int pixelHeight, const KNyxXMatrix& worldToCamera) const;
    bool IsPointInView(const KNyxMatrix& worldToScreen, const KNyxMatrix& worldToCamera,
                       const KNyxVector4& point) const;
    /// False only for a box that lies beyond one border with all its eight corners.
    bool IsBoundingBoxInView(const KNyxMatrix& worldToScreen, const KNyxMatrix& worldToCamera,
                             const KNyxVector4* corners) const;

    // ---- Plates

    // Kept for files. Null when empty.
    void SetBackgroundFileName(const char* name)
    {
        mBackgroundFileName = name;
        mHasOwnBackground = true;
    }
    /// For readers: the name still follows the background texture.
    void FollowBackgroundTexture(const char* fileName)
    {
        mBackgroundFileName = fileName;
        mHasOwnBackground = false;
    }
    bool HasOwnBackground() const { return mHasOwnBackground; }
    const char* GetBackgroundFileName() const { return GetText(mBackgroundFileName); }
    void SetBackgroundMediaName(const char* name) { mBackgroundMediaName = name; }
    const char* GetBackgroundMediaName() const { return GetText(mBackgroundMediaName); }

    void SetForegroundTexture(KNyxTexture* texture);
    KNyxTexture* GetForegroundTexture() const;

    enum EPlacementOption : unsigned { eFit = 1, eCenter = 2, eKeepRatio = 4, eCrop = 8 };
    unsigned int GetBackgroundPlacementOptions() const;

    // ---- Properties by other names

    // clang-format off
    void SetViewCameraInterest(bool on)  { ViewCameraToLookAt.Set(on); }
    bool GetViewCameraInterest() const   { return ViewCameraToLookAt.Get(); }
    void SetViewNearFarPlanes(bool on)   { ViewFrustumNearFarPlane.Set(on); }
    bool GetViewNearFarPlanes() const    { return ViewFrustumNearFarPlane.Get(); }
    void SetViewFrustum(bool on)         { ViewFrustumNearFarPlane.Set(on); }
    bool GetViewFrustum() const          { return ViewFrustumNearFarPlane.Get(); }

    void SetFitImage(bool on)            { FitImage.Set(on); }
    bool GetFitImage() const             { return FitImage.Get(); }
    void SetCrop(bool on)                { Crop.Set(on); }
    bool GetCrop() const                 { return Crop.Get(); }
    void SetCenter(bool on)              { Center.Set(on); }
    bool GetCenter() const               { return Center.Get(); }
    void SetKeepRatio(bool on)           { KeepRatio.Set(on); }
    bool GetKeepRatio() const            { return KeepRatio.Get(); }
    void SetBackgroundAlphaTreshold(double alpha) { BackgroundAlphaTreshold.Set(alpha); }
    double GetBackgroundAlphaTreshold() const     { return BackgroundAlphaTreshold.Get(); }
    void SetViewFrustumBackPlaneMode(ECameraFrontBackPlaneDisplayMode mode) { ViewFrustumBackPlaneMode.Set(mode); }
    ECameraFrontBackPlaneDisplayMode GetViewFrustumBackPlaneMode() const    { return ViewFrustumBackPlaneMode.Get(); }
    void SetBackPlaneDistanceMode(ECameraFrontBackPlaneDistanceMode mode)   { BackPlaneDistanceMode.Set(mode); }
    ECameraFrontBackPlaneDistanceMode GetBackPlaneDistanceMode() const      { return BackPlaneDistanceMode.Get(); }

    void SetShowFrontPlate(bool on)       { ShowFrontplate.Set(on); }
    bool GetShowFrontPlate() const        { return ShowFrontplate.Get(); }
    void SetFrontPlateFitImage(bool on)   { FrontPlateFitImage.Set(on); }
    bool GetFrontPlateFitImage() const    { return FrontPlateFitImage.Get(); }
    void SetFrontPlateCrop(bool on)       { FrontPlateCrop.Set(on); }
    bool GetFrontPlateCrop() const        { return FrontPlateCrop.Get(); }
    void SetFrontPlateCenter(bool on)     { FrontPlateCenter.Set(on); }
    bool GetFrontPlateCenter() const      { return FrontPlateCenter.Get(); }
    void SetFrontPlateKeepRatio(bool on)  { FrontPlateKeepRatio.Set(on); }
    bool GetFrontPlateKeepRatio() const   { return FrontPlateKeepRatio.Get(); }
    void SetForegroundOpacity(double opacity) { ForegroundOpacity.Set(opacity); }
    double GetForegroundOpacity() const       { return ForegroundOpacity.Get(); }
    void SetFrontPlaneDistance(double distance) { FrontPlaneDistance.Set(distance); }
    double GetFrontPlaneDistance() const        { return FrontPlaneDistance.Get(); }
    void SetViewFrustumFrontPlaneMode(ECameraFrontBackPlaneDisplayMode mode) { ViewFrustumFrontPlaneMode.Set(mode); }
    ECameraFrontBackPlaneDisplayMode GetViewFrustumFrontPlaneMode() const    { return ViewFrustumFrontPlaneMode.Get(); }
    void SetFrontPlaneDistanceMode(ECameraFrontBackPlaneDistanceMode mode)   { FrontPlaneDistanceMode.Set(mode); }
    ECameraFrontBackPlaneDistanceMode GetFrontPlaneDistanceMode() const      { return FrontPlaneDistanceMode.Get(); }
    // clang-format on

    // ---- The object

    KNyxCamera& operator=(const KNyxCamera& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eCamera; }
    KString GetTypeName() const override { return "Camera"; }
    KStringList GetTypeFlags() const override { return {"Camera"}; }

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    void SetFilmValue(KNumberProperty& property, double value);
    static const char* GetText(const KString& text) { return text.IsEmpty() ? nullptr : text.Buffer(); }

    KString mBackgroundMediaName;
    KString mBackgroundFileName;
    bool mHasOwnBackground = false;
};

} // namespace nyxsdk_cm_infra
