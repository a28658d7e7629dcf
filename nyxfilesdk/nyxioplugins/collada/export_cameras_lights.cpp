#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"

namespace nyxsdk_cm_infra
{
namespace
{

void WriteNumber(KColladaOutput& out, const char* name, double value, const char* sid = nullptr)
{
    out.Open(name);
    if (sid)
        out.Set("sid", sid);
    out.Numbers({value}).Close();
}

/// Cut to five decimals.
double ToCentimetres(double inches) { return std::floor(inches * kColladaCentimetresPerInch * 1e5) / 1e5; }

/// That of the window where it was set, else that of the film.
double GetAspectRatio(const KNyxCamera& camera)
{
    const double width = camera.AspectWidth.Get(), height = camera.AspectHeight.Get();
    const auto mode = camera.GetAspectRatioMode();
    const double ratio = mode == KNyxCamera::eFixedWidth    ? 1 / height
                         : mode == KNyxCamera::eFixedHeight ? width
                                                            : width / height;
    const bool isGiven = camera.AspectWidth.Modified() || camera.AspectHeight.Modified();
    return isGiven && ratio > 0 && std::isfinite(ratio) ? ratio
                                                        : camera.FilmWidth.Get() / camera.FilmHeight.Get();
}

} // namespace

void KColladaExport::ExportCamera(const KNode& node)
{
    const KNyxCamera* camera = node.node->GetCamera();
    if (!camera)
        return;
    const bool isPerspective = camera->CameraProjectionType.Get() != KNyxCamera::eOrthogonal;
    const auto mode = camera->GetApertureMode();
    auto write = [this](const char* name, double value) { WriteNumber(mOut, name, value, name); };

    mOut.Open("camera").Set("id", node.id, "-lib").Set("name", node.id, "Mesh");
    mOut.Open("optics").Open("technique_common").Open(isPerspective ? "perspective" : "orthographic");
    if (!isPerspective) {
        write("xmag", camera->OrthoZoom.Get());
    } else if (mode == KNyxCamera::eHorizontalAndVertical) {
        write("xfov", camera->FieldOfViewX.Get());
        write("yfov", camera->FieldOfViewY.Get());
    } else if (mode == KNyxCamera::eFocalLength) {
        write("xfov", camera->ComputeFieldOfView(camera->FocalLength.Get()));
    } else {
        if (mode != KNyxCamera::eHorizontal && mode != KNyxCamera::eVertical)
            mReport.Warning("unknown camera aperture mode for camera: ", node.id);
        write(mode == KNyxCamera::eVertical ? "yfov" : "xfov", camera->FieldOfView.Get());
    }
    if (HasAspectRatio(*camera))
        WriteNumber(mOut, "aspect_ratio", GetAspectRatio(*camera));
    write("znear", camera->NearPlane.Get());
    write("zfar", camera->FarPlane.Get());
    mOut.Close(2);

    mOut.Open("technique").Set("profile", kColladaOwnProfile);
    WriteNumber(mOut, "vertical_aperture", ToCentimetres(camera->FilmHeight.Get()));
    WriteNumber(mOut, "horizontal_aperture", ToCentimetres(camera->FilmWidth.Get()), "haperture");
    WriteNumber(mOut, "lens_squeeze", camera->FilmSqueezeRatio.Get(), "lenssqueeze");
    mOut.Close(3);
}

/// Two angles tell it already.
bool KColladaExport::HasAspectRatio(const KNyxCamera& camera)
{
    return camera.CameraProjectionType.Get() == KNyxCamera::eOrthogonal ||
           camera.GetApertureMode() != KNyxCamera::eHorizontalAndVertical;
}

bool KColladaExport::HasKnownLight(const KNyxNode& node)
{
    return node.GetLight() && size_t(node.GetLight()->GetLightType()) < std::size(kColladaLightTypes);
}

void KColladaExport::ExportLight(const KNode& node)
{
    const KNyxLight* light = node.node->GetLight();
    if (!light)
        return;
    if (!HasKnownLight(*node.node))
        return void(mReport.Error("Unknown light type: ", int(light->GetLightType())));
    const KNyxVector4 color = light->Color.Get();
    mOut.Open("light").Set("id", node.id, "-lib").Set("name", node.id, "Mesh");
    mOut.Open("technique_common").Open(kColladaLightTypes[light->GetLightType()].data());
    mOut.Open("color").Set("sid", "color").Numbers({color[0], color[1], color[2]}).Close();
    if (light->GetLightType() == KNyxLight::eSpot)
        WriteNumber(mOut, "falloff_angle", light->ConeAngle.Get(), "angle");
    mOut.Close(2);
    mOut.Open("technique").Set("profile", kColladaOwnProfile);
    WriteNumber(mOut, "intensity", light->Intensity.Get() / kColladaPercent, "intensity");
    mOut.Close(2);
}

void KColladaExport::ExportSceneAmbient()
{
    const KNyxColor color = mScene.GetGlobalLightSettings().GetAmbientColor();
    if (color.mRed == 0 && color.mGreen == 0 && color.mBlue == 0)
        return;
    const KString name = TakeId("SceneAmbient");
    mOut.Open("light").Set("id", name, "-lib").Set("name", name, "Mesh");
    mOut.Open("technique_common").Open("ambient").Open("color");
    mOut.Numbers({color.mRed, color.mGreen, color.mBlue}).Close(4);
}

} // namespace nyxsdk_cm_infra
