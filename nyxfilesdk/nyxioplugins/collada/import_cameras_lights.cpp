/*
 * Turns COLLADA camera and light elements into objects of the scene and files the result under its
 * element in mNodeAttributes, together with the sids of its parameters. Both importers read the
 * common technique first and then the library's own technique, which refines the same object.
 * Camera parameters go through tables that pair a name with a setter; those that depend on one
 * another wait in a KLens until the projection has been read. The focal length is set last, since
 * it follows from the angle and the aperture.
 */
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

/// A camera, and what takes effect only when all parameters are read.
struct KLens
{
    KNyxCamera& camera;
    // An angle below zero means not given, so an angle of 0 in the file still counts. Width and
    // height start at 0 because the window edges are added up in them, in whatever order they
    // come.
    double xfov = -1, yfov = -1, width = 0, height = 0;
};

// One row of a parameter table. A setter either writes straight into the camera or leaves its
// number in the lens, for ImportProjection to apply.
struct KCameraParameter
{
    std::string_view name;
    void (*set)(KLens& lens, double value);
};

void SetAspectRatio(KLens& lens, double ratio)
{
    // Put this way round, the test also refuses a ratio that is not a number, besides 0 and
    // negative ones, before anything is divided by it.
    if (!(ratio > 0))
        return;
    // The size that a new camera has would not count as given.
    double width = lens.camera.AspectWidth.Get();
    // With a camera of 320 by 200 and a ratio of 1.6 the height would come out as 200 again. The
    // width is doubled then, and 640 by 400 is set: another size with the same ratio.
    if (std::abs(width / ratio - lens.camera.AspectHeight.Get()) < 1e-3)
        width *= 2;
    lens.camera.SetAspect(KNyxCamera::eWindowSize, width, width / ratio);
}

/// To five decimals. The writer cuts the centimetres there, so cutting again would make a film smaller each
/// time.
double ToInches(double centimetres)
{
    // An aperture of 1.41732 inches is 3.5999928 cm and is written as 3.59999. Divided back that
    // is 1.417319, which rounds to 1.41732 but would be cut to 1.41731.
    return std::round(centimetres / kColladaCentimetresPerInch * 1e5) / 1e5;
}

// clang-format off
constexpr KCameraParameter kCommonParameters[] = {
    {"xfov",         [](KLens& lens, double value) { lens.xfov = value; }},
    {"yfov",         [](KLens& lens, double value) { lens.yfov = value; }},
    {"znear",        [](KLens& lens, double value) { lens.camera.SetNearPlane(value); }},
    {"zfar",         [](KLens& lens, double value) { lens.camera.SetFarPlane(value); }},
    {"xmag",         [](KLens& lens, double value) { lens.camera.OrthoZoom.Set(value); }},
    {"ymag",         [](KLens& lens, double value) { lens.camera.OrthoZoom.Set(value); }},
    {"aspect_ratio", SetAspectRatio},
    {"BOTTOM",       [](KLens& lens, double value) { lens.height += value; }},
    {"TOP",          [](KLens& lens, double value) { lens.height -= value; }},
    {"LEFT",         [](KLens& lens, double value) { lens.width -= value; }},
    {"RIGHT",        [](KLens& lens, double value) { lens.width += value; }},
};

// The apertures are centimetres in the file and inches in the camera, so 2.54 becomes 1.
constexpr KCameraParameter kOwnParameters[] = {
    {"vertical_aperture",   [](KLens& lens, double value) { lens.camera.SetApertureHeight(ToInches(value)); }},
    {"horizontal_aperture", [](KLens& lens, double value) { lens.camera.SetApertureWidth(ToInches(value)); }},
    {"lens_squeeze",        [](KLens& lens, double value) { lens.camera.SetSqueezeRatio(value); }},
};
// clang-format on

/// Calls the function with the name and the values of each child, and keeps the names by their sids.
template <class Function>
void ForEachParameter(KColladaElement parent, std::unordered_map<std::string_view, std::string_view>& names,
                      Function function)
{
    for (KColladaElement child : KXmlChildren(parent)) {
        function(KColladaGetName(child), KColladaValues(child));
        // When two children share a sid the first one keeps it. The callers pass the same map for
        // the common and the own technique, so a sid of the common one also wins over the own one.
        if (const std::string_view sid = KColladaGetAttribute(child, "sid"); !sid.empty())
            names.try_emplace(sid, KColladaGetName(child));
    }
}

/// False when the table lacks it.
bool Set(std::span<const KCameraParameter> table, std::string_view name, KLens& lens, double value)
{
    const auto row = std::ranges::find(table, name, &KCameraParameter::name);
    if (row != table.end())
        row->set(lens, value);
    return row != table.end();
}

} // namespace

bool KColladaImport::ImportCamera(Element element)
{
    const Text id = KColladaGetAttribute(element, "id");
    Element optics = KColladaFindChildElement(element, "optics");
    if (!optics)
        return mReport.Error("Camera node ", id, " has no <optics> node.");
    Element common = KColladaFindChildElement(optics, "technique_common");
    if (!common)
        return mReport.Error("no <technique> node found for camera node ", id);

    // Made after both required elements are found, so a refused element adds neither a camera nor
    // an entry.
    KNyxCamera& camera = *Make<KNyxCamera>();
    KAttribute& entry = mNodeAttributes[element];
    entry.object = &camera;
    for (Element projection : KXmlChildren(common))
        ImportProjection(projection, camera, entry);

    if (Element own = KColladaFindTechnique(optics, kColladaOwnProfile)) {
        camera.InterestPosition.Set({0, 0, -1});
        camera.FocusDistance.Set(5);
        // The own parameters write straight into the camera, so nothing in this lens has to be
        // applied afterwards.
        KLens lens{camera};
        ForEachParameter(own, entry.parameters, [&](Text name, KColladaValues values) {
            if (!Set(kOwnParameters, name, lens, values.NextNumber()))
                mReport.WarnOnce("Unrecognized ", kColladaOwnProfile, " camera parameter: ", name);
        });
    }
    // What a camera sees is computed from its focal length.
    const bool hasTwoAngles = camera.GetApertureMode() == KNyxCamera::eHorizontalAndVertical;
    // Read after the own parameters, so that the focal length is computed with the aperture they
    // may have set.
    const double angle = (hasTwoAngles ? camera.FieldOfViewX : camera.FieldOfView).Get();
    // An angle of 0 or 180 degrees has no usable focal length, so the camera then keeps the one it
    // has.
    if (angle > 0 && angle < 180)
        camera.FocalLength.Set(camera.ComputeFocalLength(angle));
    return true;
}

void KColladaImport::ImportProjection(Element projection, KNyxCamera& camera, KAttribute& entry)
{
    const Text type = KColladaGetName(projection);
    if (type != "perspective" && type != "orthographic")
        mReport.Warning("unknown camera type: ", type, ". Camera type will be set to Perspective.");
    camera.CameraProjectionType.Set(type == "orthographic" ? KNyxCamera::eOrthogonal
                                                           : KNyxCamera::ePerspective);

    KLens lens{camera};
    ForEachParameter(projection, entry.parameters, [&](Text name, KColladaValues values) {
        if (!Set(kCommonParameters, name, lens, values.NextNumber()))
            mReport.WarnOnce("Unrecognized camera parameter: ", name);
    });
    // Comes after all parameters, so window edges override an aspect_ratio. LEFT 0, RIGHT 800, TOP
    // 0 and BOTTOM 600 give 800 by 600; a window without width or height is ignored.
    if (lens.width != 0 && lens.height != 0)
        camera.SetAspect(KNyxCamera::eWindowSize, lens.width, lens.height);
    if (lens.xfov >= 0 && lens.yfov >= 0) {
        // ImportCamera reads this mode back to tell which property holds the angle.
        camera.SetApertureMode(KNyxCamera::eHorizontalAndVertical);
        camera.FieldOfViewX.Set(lens.xfov);
        camera.FieldOfViewY.Set(lens.yfov);
    } else if (lens.xfov >= 0 || lens.yfov >= 0) {
        camera.SetApertureMode(lens.xfov >= 0 ? KNyxCamera::eHorizontal : KNyxCamera::eVertical);
        // The angle that was not given is still -1, so the larger one is the given one: a yfov of
        // 40 alone gives max(-1, 40) = 40.
        camera.FieldOfView.Set(std::max(lens.xfov, lens.yfov));
    }
}

bool KColladaImport::ImportLight(Element element)
{
    KAttribute& entry = mNodeAttributes[element];
    // Null while no known kind has been read, and again for ambient light, which goes into the
    // global settings instead of an object.
    KNyxLight* light = nullptr;
    auto warnOfUnsupported = [&](Text name) {
        mReport.WarnOnce("light parameter not supported by NYX: <", name, ">");
    };
    auto addAmbient = [&](const KNyxSurfaceMaterial::KColorValue& color) {
        if (mTake.HadContent()) // whose light it would change
            return;
        KNyxGlobalLightSettings& settings = mScene.GetGlobalLightSettings();
        // Ambient lights add up: 0.2 on top of 0.3 gives 0.5 in that channel. The sum is not
        // limited here.
        const KNyxColor old = settings.GetAmbientColor(), added(color[0], color[1], color[2], 1);
        settings.SetAmbientColor(
            {old.mRed + added.mRed, old.mGreen + added.mGreen, old.mBlue + added.mBlue, 1});
    };

    for (Element kind : KXmlChildren(KColladaFindChildElement(element, "technique_common"))) {
        const Text* type = std::ranges::find(kColladaLightTypes, KColladaGetName(kind));
        if (type != std::end(kColladaLightTypes)) {
            light = Make<KNyxLight>();
            // The place in kColladaLightTypes is used as the enum's number, so the table must keep
            // the order of ELightType.
            light->SetLightType(KNyxLight::ELightType(type - kColladaLightTypes));
        } else if (KColladaGetName(kind) == "ambient") {
            light = nullptr;
        } else {
            mReport.Warning("Unknown light type: ", KColladaGetName(kind));
            continue;
        }
        // A falloff_angle on an ambient light matches none of these branches and is passed over in
        // silence.
        ForEachParameter(kind, entry.parameters, [&](Text name, KColladaValues values) {
            if (name == "color" && light)
                light->Color.Set(KColladaNextColor(values));
            else if (name == "color")
                addAmbient(KColladaNextColor(values));
            else if (name == "falloff_angle" && light)
                light->ConeAngle.Set(values.NextNumber());
            else if (KColladaIsOneOf(name, {"constant_attenuation", "linear_attenuation",
                                            "quadratic_attenuation", "falloff_exponent"}))
                warnOfUnsupported(name);
            else if (name != "falloff_angle")
                mReport.Warning("Unknown light parameter <", name, "> on light \"",
                                KColladaGetAttribute(element, "id"), "\"");
        });
    }
    // Read after the common technique, because the intensity needs the light made there. Without a
    // light the intensity is dropped.
    Element own = KColladaFindTechnique(element, kColladaOwnProfile);
    ForEachParameter(own, entry.parameters, [&](Text name, KColladaValues values) {
        if (name != "intensity")
            warnOfUnsupported(name);
        else if (light)
            light->Intensity.Set(values.NextNumber() * kColladaPercent);
    });
    entry.object = light;
    return true;
}

} // namespace nyxsdk_cm_infra
