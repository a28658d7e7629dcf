/*
 * Defines the camera attribute: its properties with their defaults, and the setters that keep
 * properties which depend on each other in step. One table serves both construction and reset. Two
 * more tables hold picture and film formats, found by enumeration value. Changing a size or ratio
 * by hand makes the format a custom one, so SetFormat has to set its format after everything else.
 * Angle of view and focal length are computed from each other over the film size, which depends on
 * the aperture mode and the squeeze ratio.
 */
#include "nyxfilesdk/scene/attributes/camera.h"

#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCamera)

namespace
{

using Camera = KNyxCamera;

// In inches, as the conversion in GetFilmSize shows. These are also the measures of row 4 in
// kFilmFormats. Their ratio, 0.816 / 0.612 or about 1.333, is the default of FilmAspectRatio, and
// the default focal length was worked out for this height, so the values belong together.
constexpr double kFilmWidth = 0.816;
constexpr double kFilmHeight = 0.612;

// The items of enumerations
constexpr const char* kPictureFormatNames =
    "Custom Format|D1 NTSC|NTSC|PAL|D1 PAL|HD|640 x 480|320 x 200|320 x 240|128 x 128|Full Screen";
// The mode decides what AspectWidth and AspectHeight mean. With a fixed ratio they are a width to
// a height of 1, with a fixed resolution both are pixels. With a fixed width the height is a
// fraction of the width, and with a fixed height the width is a multiple of the height.
constexpr const char* kAspectModes = "Window Size|Fixed Ratio|Fixed Resolution|Fixed Width|Fixed Height";
// In the order of the rows in kFilmFormats: item 3, "35mm Academy", belongs to the row of 0.864 by
// 0.630. An item added here needs its row there at the same place.
constexpr const char* kFilmFormatNames =
    "Aperture Format|16mm Theatrical|Super 16mm|35mm Academy|35mm TV Projection|35mm Full Aperture|"
    "35mm 185 Projection|35mm Anamorphic|70mm Projection|VistaVision|DynaVision|IMax";
constexpr const char* kApertureModes = "Horizontal And Vertical|Horizontal|Vertical|Focal Length";
constexpr const char* kGateFits = "No Fit|Vertical Fit|Horizontal Fit|Fill Fit|Overscan Fit|Stretch Fit";
// This list and the next one serve the back plane as well as the front plane, so a change to their
// items affects two properties each.
constexpr const char* kPlaneModes = "Disabled|Always|When Media";
constexpr const char* kPlaneDistances = "Relative To Interest|Absolute From Camera";
constexpr const char* kFocusSources = "Camera Interest|Specific Distance";

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    // member, name, type, default, flags, items, limits
    {PropertyMember<&Camera::Position>,                  "Position",                  &DTDouble3,        {0, 0, -50},                 eFlagsAnimated},
    {PropertyMember<&Camera::UpVector>,                  "UpVector",                  &DTDouble3,        {0, 1, 0},                   eFlagsAnimated},
    {PropertyMember<&Camera::InterestPosition>,          "InterestPosition",          &DTDouble3,        {},                          eFlagsAnimated},
    {PropertyMember<&Camera::Roll>,                      "Roll",                      &DTRoll,           {},                          eFlagsAnimated},
    {PropertyMember<&Camera::OpticalCenterX>,            "OpticalCenterX",            &DTOpticalCenterX, {},                          eFlagsAnimated},
    {PropertyMember<&Camera::OpticalCenterY>,            "OpticalCenterY",            &DTOpticalCenterY, {},                          eFlagsAnimated},
    {PropertyMember<&Camera::BackgroundColor>,           "BackgroundColor",           &DTColor3,         {0.63, 0.63, 0.63},          eFlagsAnimated},
    {PropertyMember<&Camera::TurnTable>,                 "TurnTable",                 &DTDouble,         {},                          eFlagsAnimated},
    {PropertyMember<&Camera::DisplayTurnTableIcon>,      "DisplayTurnTableIcon",      &DTBool,           false},
    {PropertyMember<&Camera::UseMotionBlur>,             "UseMotionBlur",             &DTBool,           false},
    {PropertyMember<&Camera::UseRealTimeMotionBlur>,     "UseRealTimeMotionBlur",     &DTBool,           true},
    {PropertyMember<&Camera::MotionBlurIntensity>,       "Motion Blur Intensity",     &DTDouble,         1,                           eFlagsAnimated},
    {PropertyMember<&Camera::AspectRatioMode>,           "AspectRatioMode",           &DTEnum,           Camera::eWindowSize,         eFlagNone,      kAspectModes},
    {PropertyMember<&Camera::AspectWidth>,               "AspectWidth",               &DTDouble,         320},
    {PropertyMember<&Camera::AspectHeight>,              "AspectHeight",              &DTDouble,         200},
    {PropertyMember<&Camera::PixelAspectRatio>,          "PixelAspectRatio",          &DTDouble,         1,                           eFlagNone,      nullptr, {0.05, 20}},
    {PropertyMember<&Camera::FilmOffset>,                "FilmOffset",                &DTDouble2},
    {PropertyMember<&Camera::FilmWidth>,                 "FilmWidth",                 &DTDouble,         kFilmWidth},
    {PropertyMember<&Camera::FilmHeight>,                "FilmHeight",                &DTDouble,         kFilmHeight},
    {PropertyMember<&Camera::FilmAspectRatio>,           "FilmAspectRatio",           &DTDouble,         kFilmWidth / kFilmHeight},
    {PropertyMember<&Camera::FilmSqueezeRatio>,          "FilmSqueezeRatio",          &DTDouble,         1},
    {PropertyMember<&Camera::FilmFormatIndex>,           "FilmFormatIndex",           &DTEnum,           Camera::eCustomAperture,     eFlagNone,      kFilmFormatNames},
    {PropertyMember<&Camera::ApertureMode>,              "ApertureMode",              &DTEnum,           Camera::eVertical,           eFlagNone,      kApertureModes},
    {PropertyMember<&Camera::GateFit>,                   "GateFit",                   &DTEnum,           0,                           eFlagNone,      kGateFits},
    {PropertyMember<&Camera::FieldOfView>,               "FieldOfView",               &DTFieldOfView,    25.115f,                     eFlagsAnimated, nullptr, {1, 179}}, // a float, always
    {PropertyMember<&Camera::FieldOfViewX>,              "FieldOfViewX",              &DTFieldOfViewX,   40,                          eFlagsAnimated, nullptr, {1, 179}},
    {PropertyMember<&Camera::FieldOfViewY>,              "FieldOfViewY",              &DTFieldOfViewY,   40,                          eFlagsAnimated, nullptr, {1, 179}},
    {PropertyMember<&Camera::FocalLength>,               "FocalLength",               &DTDouble,         34.89327621672628,           eFlagsAnimated}, // of 25.115 degrees over the film's height
    {PropertyMember<&Camera::CameraFormat>,              "CameraFormat",              &DTEnum,           Camera::eCustomFormat,       eFlagNone,      kPictureFormatNames},
    {PropertyMember<&Camera::UseFrameColor>,             "UseFrameColor",             &DTBool,           false},
    {PropertyMember<&Camera::FrameColor>,                "FrameColor",                &DTColor3,         {0.3, 0.3, 0.3}},
    {PropertyMember<&Camera::ShowName>,                  "ShowName",                  &DTBool,           true},
    {PropertyMember<&Camera::ShowInfoOnMoving>,          "ShowInfoOnMoving",          &DTBool,           true},
    {PropertyMember<&Camera::ShowGrid>,                  "ShowGrid",                  &DTBool,           true},
    {PropertyMember<&Camera::ShowOpticalCenter>,         "ShowOpticalCenter",         &DTBool,           false},
    {PropertyMember<&Camera::ShowAzimut>,                "ShowAzimut",                &DTBool,           true},
    {PropertyMember<&Camera::ShowTimeCode>,              "ShowTimeCode",              &DTBool,           false},
    {PropertyMember<&Camera::ShowAudio>,                 "ShowAudio",                 &DTBool,           false},
    {PropertyMember<&Camera::AudioColor>,                "AudioColor",                &DTVector3D,       {0, 1, 0}},
    {PropertyMember<&Camera::NearPlane>,                 "NearPlane",                 &DTDouble,         10,                          eFlagNone,      nullptr, {0.001, 600000}},
    {PropertyMember<&Camera::FarPlane>,                  "FarPlane",                  &DTDouble,         4000,                        eFlagNone,      nullptr, {0.001, 600000}},
    {PropertyMember<&Camera::AutoComputeClipPanes>,      "AutoComputeClipPanes",      &DTBool,           false},
    {PropertyMember<&Camera::ViewCameraToLookAt>,        "ViewCameraToLookAt",        &DTBool,           true},
    {PropertyMember<&Camera::ViewFrustumNearFarPlane>,   "ViewFrustumNearFarPlane",   &DTBool,           false},
    {PropertyMember<&Camera::ViewFrustumBackPlaneMode>,  "ViewFrustumBackPlaneMode",  &DTEnum,           Camera::ePlaneWhenMedia,     eFlagNone,      kPlaneModes},
    {PropertyMember<&Camera::BackPlaneDistance>,         "BackPlaneDistance",         &DTDouble,         4000},
    {PropertyMember<&Camera::BackPlaneDistanceMode>,     "BackPlaneDistanceMode",     &DTEnum,           Camera::eAbsoluteFromCamera, eFlagNone,      kPlaneDistances},
    {PropertyMember<&Camera::ViewFrustumFrontPlaneMode>, "ViewFrustumFrontPlaneMode", &DTEnum,           Camera::ePlaneWhenMedia,     eFlagNone,      kPlaneModes},
    {PropertyMember<&Camera::FrontPlaneDistance>,        "FrontPlaneDistance",        &DTDouble,         10},
    {PropertyMember<&Camera::FrontPlaneDistanceMode>,    "FrontPlaneDistanceMode",    &DTEnum,           Camera::eAbsoluteFromCamera, eFlagNone,      kPlaneDistances},
    {PropertyMember<&Camera::LockMode>,                  "LockMode",                  &DTBool,           false},
    {PropertyMember<&Camera::LockInterestNavigation>,    "LockInterestNavigation",    &DTBool,           false},
    {PropertyMember<&Camera::FitImage>,                  "FitImage",                  &DTBool,           false},
    {PropertyMember<&Camera::Crop>,                      "Crop",                      &DTBool,           false},
    {PropertyMember<&Camera::Center>,                    "Center",                    &DTBool,           true},
    {PropertyMember<&Camera::KeepRatio>,                 "KeepRatio",                 &DTBool,           true},
    {PropertyMember<&Camera::BackgroundAlphaTreshold>,   "BackgroundAlphaTreshold",   &DTDouble,         0.5},
    {PropertyMember<&Camera::ShowBackplate>,             "ShowBackplate",             &DTBool,           true},
    {PropertyMember<&Camera::BackPlaneOffset>,           "BackPlaneOffset",           &DTDouble2},
    {PropertyMember<&Camera::BackPlaneRotation>,         "BackPlaneRotation",         &DTDouble},
    {PropertyMember<&Camera::BackPlaneScale>,            "BackPlaneScale",            &DTDouble2,        {1, 1}},
    {PropertyMember<&Camera::BackgroundTexture>,         "Background Texture",        &DTReferenceObject},
    {PropertyMember<&Camera::FrontPlateFitImage>,        "FrontPlateFitImage",        &DTBool,           true},
    {PropertyMember<&Camera::FrontPlateCrop>,            "FrontPlateCrop",            &DTBool,           false},
    {PropertyMember<&Camera::FrontPlateCenter>,          "FrontPlateCenter",          &DTBool,           true},
    {PropertyMember<&Camera::FrontPlateKeepRatio>,       "FrontPlateKeepRatio",       &DTBool,           true},
    {PropertyMember<&Camera::ForegroundOpacity>,         "Foreground Opacity",        &DTDouble,         1},
    {PropertyMember<&Camera::ShowFrontplate>,            "ShowFrontplate",            &DTBool,           true},
    {PropertyMember<&Camera::FrontPlaneOffset>,          "FrontPlaneOffset",          &DTDouble2},
    {PropertyMember<&Camera::FrontPlaneRotation>,        "FrontPlaneRotation",        &DTDouble},
    {PropertyMember<&Camera::FrontPlaneScale>,           "FrontPlaneScale",           &DTDouble2,        {1, 1}},
    {PropertyMember<&Camera::ForegroundTexture>,         "Foreground Texture",        &DTReferenceObject},
    {PropertyMember<&Camera::DisplaySafeArea>,           "DisplaySafeArea",           &DTBool,           false},
    {PropertyMember<&Camera::DisplaySafeAreaOnRender>,   "DisplaySafeAreaOnRender",   &DTBool,           false},
    {PropertyMember<&Camera::SafeAreaDisplayStyle>,      "SafeAreaDisplayStyle",      &DTEnum,           1,                           eFlagNone,      "Round|Square"},
    {PropertyMember<&Camera::SafeAreaAspectRatio>,       "SafeAreaAspectRatio",       &DTDouble,         1.33333333333333},
    {PropertyMember<&Camera::Use2DMagnifierZoom>,        "Use2DMagnifierZoom",        &DTBool,           false},
    {PropertyMember<&Camera::MagnifierZoom>,             "2D Magnifier Zoom",         &DTDouble,         100,                         eFlagsAnimated},
    {PropertyMember<&Camera::MagnifierX>,                "2D Magnifier X",            &DTDouble,         50,                          eFlagsAnimated},
    {PropertyMember<&Camera::MagnifierY>,                "2D Magnifier Y",            &DTDouble,         50,                          eFlagsAnimated},
    {PropertyMember<&Camera::CameraProjectionType>,      "CameraProjectionType",      &DTEnum,           Camera::ePerspective,        eFlagNone,      "Perspective|Orthogonal"},
    {PropertyMember<&Camera::OrthoZoom>,                 "OrthoZoom",                 &DTDouble,         1},
    {PropertyMember<&Camera::UseRealTimeDOFAndAA>,       "UseRealTimeDOFAndAA",       &DTBool,           false},
    {PropertyMember<&Camera::UseDepthOfField>,           "UseDepthOfField",           &DTBool,           false},
    {PropertyMember<&Camera::FocusSource>,               "FocusSource",               &DTEnum,           0,                           eFlagNone,      kFocusSources},
    {PropertyMember<&Camera::FocusAngle>,                "FocusAngle",                &DTDouble,         3.5},
    {PropertyMember<&Camera::FocusDistance>,             "FocusDistance",             &DTDouble,         200},
    {PropertyMember<&Camera::UseAntialiasing>,           "UseAntialiasing",           &DTBool,           false},
    {PropertyMember<&Camera::AntialiasingIntensity>,     "AntialiasingIntensity",     &DTDouble,         0.77777},
    {PropertyMember<&Camera::AntialiasingMethod>,        "AntialiasingMethod",        &DTEnum,           0,                           eFlagNone,      kFocusSources},
    {PropertyMember<&Camera::UseAccumulationBuffer>,     "UseAccumulationBuffer",     &DTBool,           false},
    {PropertyMember<&Camera::FrameSamplingCount>,        "FrameSamplingCount",        &DTInteger,        7},
    {PropertyMember<&Camera::FrameSamplingType>,         "FrameSamplingType",         &DTEnum,           1,                           eFlagNone,      "Uniform|Stochastic"},
};

// A size in pixels, and the ratio of a pixel's width to its height. The shown picture has the
// aspect width * pixelRatio / height: 720 * 0.9 / 486 is about 1.333, and so is 720 * 1.0667 /
// 576, while 1920 * 1 / 1080 is about 1.778.
struct KPictureFormat
{
    double width, height, pixelRatio;
};
/// By their values; one without a size is no format to set. Files have these very ratios.
constexpr KPictureFormat kPictureFormats[] = {
    {},
    {720,  486,  0.8999999999775},
    {640,  480,  0.999999999975},
    {570,  486,  1.1368421052347366},
    {720,  576,  1.06666666664},
    {1920, 1080, 0.99999999995625},
    {640,  480,  0.999999999975},
    {320,  200,  0.8333333333124999},
    {320,  240,  0.999999999975},
    {},
    {1280, 1024, 1.06666666664},
};

// Width and height in inches. The squeeze ratio applies to the width alone and is 1 for film that
// is not squeezed.
struct KFilmFormat
{
    double width, height, squeezeRatio;
};
// Found by value like the picture formats, so the order of the rows must not change. The empty
// first row stands for the custom format.
constexpr KFilmFormat kFilmFormats[] = {
    {},
    {0.404, 0.295, 1},
    {0.493, 0.292, 1},
    {0.864, 0.630, 1},
    {0.816, 0.612, 1},
    {0.980, 0.735, 1},
    {0.825, 0.446, 1},
    {0.864, 0.732, 2},
    {2.066, 0.906, 1},
    {1.485, 0.991, 1},
    {2.080, 1.480, 1},
    {2.772, 2.072, 1},
};
// clang-format on

/// The format of that value; the first one, which is custom, for any other.
template <class Format, size_t count>
const Format& GetFormatAt(const Format (&formats)[count], int value)
{
    // The cast turns a negative value into a huge one, so the one comparison refuses both ends:
    // for the 12 film formats, -1 and 12 both give row 0. The result refers to the table itself
    // and stays valid.
    return formats[size_t(value) < count ? value : 0];
}

// A property without limits lets any value pass. PixelAspectRatio has the limits 0.05 and 20, so 0
// becomes 0.05, 30 becomes 20 and 1.5 stays.
double HoldToLimits(const KNyxProperty& property, double value)
{
    if (property.HasMinLimit())
        value = std::max(property.GetMinLimit(), value);
    if (property.HasMaxLimit())
        value = std::min(property.GetMaxLimit(), value);
    return value;
}

/// In millimetres, along the side that the angle of view belongs to.
double GetFilmSize(const KNyxCamera& camera)
{
    constexpr double kInch = 25.4;
    // Only the vertical mode goes by the height; all others, the focal length mode included, go by
    // the width. The default film is 0.612 * 25.4 = 15.5448 mm high and 0.816 * 25.4 = 20.7264 mm
    // wide.
    if (camera.GetApertureMode() == KNyxCamera::eVertical)
        return camera.GetApertureHeight() * kInch;
    // Squeezed film holds a picture wider than itself, so the width is stretched before it is
    // used: row 7 with its ratio of 2 gives 2 * 0.864 * 25.4 = 43.8912 mm.
    return camera.GetSqueezeRatio() * (camera.GetApertureWidth() * kInch);
}

} // namespace

bool KNyxCamera::ConstructProperties(bool forceSet)
{
    const bool result =
        ConstructFromTable(*this, kProperties, forceSet); // a camera's own come first in files
    // The base class stands on the left of the operator so that its call runs in any case. The
    // other way round, a true result from the table would skip it and leave its properties out.
    return KNyxNodeAttribute::ConstructProperties(forceSet) || result;
}

void KNyxCamera::Reset()
{
    ResetFromTable(*this, kProperties);
    // The color has no row in the table, so its default for cameras is set by hand.
    Color.Set(sDefaultColor);
}

KNyxCamera& KNyxCamera::operator=(const KNyxCamera& other)
{
    // The base class takes its share first. The three members below are not in the property table
    // and are copied one by one, so another plain member of the camera would need its line here as
    // well.
    KNyxNodeAttribute::operator=(other);
    mBackgroundMediaName = other.mBackgroundMediaName;
    mBackgroundFileName = other.mBackgroundFileName;
    mHasOwnBackground = other.mHasOwnBackground;
    return *this;
}

KNyxObject* KNyxCamera::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

// Sets size, pixel ratio and format together and keeps the aspect mode, except that a window size
// becomes a fixed resolution. A value without a row, or with an empty one such as 0 or 9, only
// marks the format as custom and leaves size and pixel ratio alone.
void KNyxCamera::SetFormat(ECameraFormat format)
{
    const KPictureFormat& picture = GetFormatAt(kPictureFormats, format);
    if (picture.width == 0) {
        CameraFormat.Set(eCustomFormat);
        return;
    }
    // Read first, since SetAspect replaces the mode.
    ECameraAspectRatioMode mode = GetAspectRatioMode();
    SetAspect(eFixedResolution, picture.width, picture.height);
    SetPixelRatio(picture.pixelRatio);
    CameraFormat.Set(format); // last: setting the others makes it a custom one

    // The size in the terms of the mode that was there.
    if (mode == eFixedRatio) {
        // The ratio of the shown picture, with the shape of its pixels included: 1.0667 * 720 /
        // 576 is about 1.333. The properties are set directly here, because SetAspect would make
        // the format custom again.
        AspectWidth.Set(GetPixelRatio() * picture.width / picture.height);
        AspectHeight.Set(1);
    } else if (mode == eFixedWidth) {
        // AspectWidth keeps the pixels from above, and the height becomes a fraction of it: for
        // 1920 by 1080 that is 0.5625. The shape of the pixels does not enter.
        AspectHeight.Set(picture.height / picture.width);
    } else if (mode == eFixedHeight) {
        // The reverse case: AspectHeight keeps its 1080 pixels, and the width becomes about 1.778
        // times that.
        AspectWidth.Set(picture.width / picture.height);
    } else {
        // For a window size or a fixed resolution, the pixels and the mode that SetAspect has set
        // are already the result.
        return;
    }
    AspectRatioMode.Set(mode);
}

// Takes width and height in the terms of the given mode and raises those that are too small.
// Nothing is converted from the mode before, so a caller that changes the mode has to pass values
// that fit the new one.
void KNyxCamera::SetAspect(ECameraAspectRatioMode mode, double width, double height)
{
    constexpr double kLeastPixels = 1;
    constexpr double kLeastRatio = 0.001;
    // A fixed ratio is stored over a height of 1, whatever height was given: 1.5 and 7 become 1.5
    // and 1. The caller has to divide beforehand.
    if (mode == eFixedRatio)
        height = 1;
    // A size in pixels is at least 1, a ratio at least 0.001. Two zeros thus become 1 and 0.001
    // with a fixed width, 0.001 and 1 with a fixed height, and 1 and 1 with a fixed resolution.
    // For a window size the values are stored as they come.
    if (mode != eWindowSize) {
        width = std::max(mode == eFixedRatio || mode == eFixedHeight ? kLeastRatio : kLeastPixels, width);
        height = std::max(mode == eFixedWidth ? kLeastRatio : kLeastPixels, height);
    }
    // Relies on the modes being consecutive values, with eWindowSize as the first and eFixedHeight
    // as the last.
    if (mode >= eWindowSize && mode <= eFixedHeight) {
        AspectWidth.Set(width);
        AspectHeight.Set(height);
    }
    CameraFormat.Set(eCustomFormat);
    AspectRatioMode.Set(mode);
}

void KNyxCamera::SetPixelRatio(double ratio)
{
    // The same ratio again does not cost the camera its named format. The value is compared before
    // it is held to the limits: with 20 stored, a call with 25 stores 20 again but makes the
    // format custom.
    if (ratio == GetPixelRatio())
        return;
    PixelAspectRatio.Set(HoldToLimits(PixelAspectRatio, ratio));
    CameraFormat.Set(eCustomFormat);
}

// A known format brings its width, height and squeeze ratio. The custom one, and any value without
// a row, keeps the three as they are. The aspect ratio is computed anew in both cases, which
// SetFilmValue relies on.
void KNyxCamera::SetApertureFormat(ECameraApertureFormat format)
{
    const KFilmFormat& film = GetFormatAt(kFilmFormats, format);
    FilmFormatIndex.Set(film.width == 0 ? eCustomAperture : format);
    if (film.width != 0) {
        // Set directly, because SetFilmValue would call back into this method and turn the format
        // into a custom one.
        FilmWidth.Set(film.width);
        FilmHeight.Set(film.height);
        FilmSqueezeRatio.Set(film.squeezeRatio);
    }
    // Taken from the properties and not from the row, which has no size for a custom format. For
    // row 1 it is 0.404 / 0.295, about 1.369; the squeeze ratio is left out. SetFilmValue keeps a
    // height set through it above 0, so that it can be divided by.
    FilmAspectRatio.Set(FilmWidth.Get() / FilmHeight.Get());
}

// Changes one measure of the film by hand. The property must be one of this camera's own, as the
// aspect ratio is then computed from this camera's width and height.
void KNyxCamera::SetFilmValue(KNumberProperty& property, double value)
{
    // Setting the value that is already there keeps a named film format.
    if (value == property.Get())
        return;
    // Zero and negative values become 0.0001. This has to come before the call below, which
    // divides the new width by the new height.
    property.Set(std::max(0.0001, value));
    SetApertureFormat(eCustomAperture);
}

// Half the film size and the focal length are the two short sides of a right triangle, whose angle
// at the lens is half the angle of view. With the default film and vertical aperture, 15.5448 /
// 34.8933 * 0.5 is about 0.22275, its arc tangent about 12.5575 degrees, and twice that gives
// 25.115. A focal length of 0 gives 0 and avoids the division.
double KNyxCamera::ComputeFieldOfView(double focalLength) const
{
    return focalLength == 0 ? 0 : std::atan(GetFilmSize(*this) / focalLength * 0.5) * 2 * kRadToDeg;
}

// The inverse of ComputeFieldOfView, in millimetres, as long as aperture mode and film stay the
// same. Over the width of the default film, 40 degrees give 20.7264 / tan(20 degrees) * 0.5, about
// 28.47. An angle of 0, whose tangent would be a divisor of 0, gives 0. Both methods only return
// their result and set no property.
double KNyxCamera::ComputeFocalLength(double fieldOfView) const
{
    return fieldOfView == 0 ? 0 : GetFilmSize(*this) / std::tan(fieldOfView * kDegToRad * 0.5) * 0.5;
}

// The near plane wins over the far one: with the far plane at 4000, a distance of 5000 moves both
// to 5000. The two may be equal but do not cross. As both have the limits 0.001 and 600000, the
// plane that is pushed along stays within its own.
void KNyxCamera::SetNearPlane(double distance)
{
    NearPlane.Set(HoldToLimits(NearPlane, distance));
    FarPlane.Set(std::max(GetNearPlane(), GetFarPlane()));
}

// Here the far plane wins: with the near plane at 10, a distance of 5 pulls that to 5 as well. A
// distance of 0 is first raised to 0.001, and the near plane follows to that value. The order
// matters, as the second line has to see the far plane after it was held to its limits.
void KNyxCamera::SetFarPlane(double distance)
{
    FarPlane.Set(HoldToLimits(FarPlane, distance));
    NearPlane.Set(std::min(GetNearPlane(), GetFarPlane()));
}

// The texture is connected to the property as its source object; the camera has no pointer of its
// own to keep in step.
void KNyxCamera::SetForegroundTexture(KNyxTexture* texture) { ForegroundTexture.ConnectSrcObject(texture); }

KNyxTexture* KNyxCamera::GetForegroundTexture() const
{
    // Looks through the property's connections for an object of the texture class, so the answer
    // follows any change made to them elsewhere.
    return ForegroundTexture.GetSrcObject<KNyxTexture>();
}

// Packs four separate properties into one set of bits, anew at each call. With the defaults of the
// table, centering and keeping the ratio are on, fitting and cropping off, so the result is
// eCenter | eKeepRatio. The properties of the front plate do not enter.
unsigned int KNyxCamera::GetBackgroundPlacementOptions() const
{
    return (GetFitImage() ? eFit : 0u) | (GetCenter() ? eCenter : 0u) | (GetKeepRatio() ? eKeepRatio : 0u) |
           (GetCrop() ? eCrop : 0u);
}

} // namespace nyxsdk_cm_infra
