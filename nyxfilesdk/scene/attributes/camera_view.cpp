/*
 * Builds the matrices that take points from the world to a camera's screen, and tests whether
 * points and boxes are in view. ComputeWorldToScreen puts the step into camera space before the
 * projection from ComputePerspective. The caller hands its result to the view tests together with
 * the world-to-camera matrix, since depth is judged in camera space and the sides on the screen.
 */
#include "nyxfilesdk/scene/attributes/camera.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KNyxMatrix KNyxCamera::ComputePerspective(int pixelWidth, int pixelHeight, bool includePostPerspective) const
{
    constexpr double kCentimetresPerInch = 2.54;
    ECameraProjectionType type = CameraProjectionType.Get();
    double zoom = type == eOrthogonal ? OrthoZoom.Get() : 1;
    // All lengths are brought to centimetres: apertures come in inches, the focal length in
    // millimetres. Zoom widens the aperture of an orthogonal camera only.
    double width = GetApertureWidth() * kCentimetresPerInch * zoom;
    double height = GetApertureHeight() * kCentimetresPerInch * zoom;
    double focalLength = FocalLength.Get() / 10;
    double nearPlane = GetNearPlane();
    double farPlane = GetFarPlane();

    KNyxMatrix matrix;
    // Not-a-number is above nothing.
    bool isValid = pixelWidth > 0 && pixelHeight > 0 && zoom > 0 && width > 0 && height > 0 &&
                   focalLength > 0 && nearPlane > 0 && nearPlane < farPlane;
    // A camera that can't be projected gives the default matrix, which ComputeWorldToScreen takes
    // as the sign of failure.
    if (!isValid || (type != ePerspective && type != eOrthogonal))
        return matrix;

    double depth = nearPlane - farPlane;
    if (type == ePerspective) {
        // An aperture 1 inch wide and a focal length of 25.4 give 2 * 2.54 / 2.54 = 2. At 1920 by
        // 1080 pixels the vertical scale is then about 3.56.
        double scale = 2 * focalLength / width;
        matrix.Set(0, 0, scale);
        matrix.Set(1, 1, scale * pixelWidth / pixelHeight);
        matrix.Set(2, 2, (farPlane + nearPlane) / depth);
        matrix.Set(2, 3, -1);
        matrix.Set(3, 2, 2 * farPlane * nearPlane / depth);
    } else {
        matrix.Set(0, 0, 2 / width);
        matrix.Set(1, 1, 2 / height);
        matrix.Set(2, 2, 2 / depth);
        matrix.Set(3, 2, (farPlane + nearPlane) / depth);
    }
    if (!includePostPerspective)
        return matrix;

    nyxVectorTemplate2<double> offset = FilmOffset.Get();
    double perInch = 2 * kCentimetresPerInch * zoom;
    KNyxXMatrix shift;
    // An offset of 0.25 inches on an aperture of 1 inch moves the picture by -0.5, a quarter of
    // the screen's width of 2. Zoom cancels out.
    shift.SetT({-offset[0] * perInch / width, -offset[1] * perInch / height, 0});
    return KNyxMatrix(shift) * matrix;
}

KNyxMatrix KNyxCamera::ComputeWorldToScreen(int pixelWidth, int pixelHeight,
                                            const KNyxXMatrix& worldToCamera) const
{
    KNyxMatrix perspective = ComputePerspective(pixelWidth, pixelHeight, true);
    if (perspective == KNyxMatrix())
        return KNyxMatrix();
    // The camera looks along x, the projection along -z.
    KNyxXMatrix turn;
    // A quarter turn about y takes (1, 0, 0) to (0, 0, -1).
    turn.SetR({0, 90, 0});
    return perspective * turn * worldToCamera;
}

bool KNyxCamera::IsPointInView(const KNyxMatrix& worldToScreen, const KNyxMatrix& worldToCamera,
                               const KNyxVector4& point) const
{
    auto isBetween = [](double value, double low, double high) { return low <= value && value <= high; };
    if (!isBetween(worldToCamera.MultNormalize(point)[0], GetNearPlane(), GetFarPlane()))
        return false;
    KNyxVector4 onScreen = worldToScreen.MultNormalize(point);
    return isBetween(onScreen[0], -1, 1) && isBetween(onScreen[1], -1, 1);
}

bool KNyxCamera::IsBoundingBoxInView(const KNyxMatrix& worldToScreen, const KNyxMatrix& worldToCamera,
                                     const KNyxVector4* corners) const
{
    auto isAll = [corners](const KNyxMatrix& matrix, auto condition) {
        return std::all_of(corners, corners + 8, [&](const KNyxVector4& corner) {
            return condition(matrix.MultNormalize(corner));
        });
    };
    double nearPlane = GetNearPlane();
    double farPlane = GetFarPlane();
    // A box is out only when all eight corners lie beyond the same limit. One reaching from -5 to
    // 5 on the screen counts as in view though no corner is.
    return !isAll(worldToCamera, [=](const KNyxVector4& p) { return p[0] < nearPlane; }) &&
           !isAll(worldToCamera, [=](const KNyxVector4& p) { return p[0] > farPlane; }) &&
           !isAll(worldToScreen, [](const KNyxVector4& p) { return p[0] <= -1; }) &&
           !isAll(worldToScreen, [](const KNyxVector4& p) { return p[0] >= 1; }) &&
           !isAll(worldToScreen, [](const KNyxVector4& p) { return p[1] >= 1; }) &&
           !isAll(worldToScreen, [](const KNyxVector4& p) { return p[1] <= -1; });
}

} // namespace nyxsdk_cm_infra
