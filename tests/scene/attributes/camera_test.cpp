/*
 * Checks a camera's defaults, the way its setters keep linked values consistent, and the matrices
 * made from them. Setters for format, aperture and planes change more than the one value they
 * name, so tests read the neighbours as well. The last tests follow the path from the stored
 * properties through ComputePerspective and ComputeWorldToScreen to the questions whether a point
 * or a box is in view. Film sizes are in inches and focal lengths in millimetres, hence the
 * factors 25.4 and 2.54.
 */
#include "nyxfilesdk/scene/attributes/camera.h"

#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/objects/manager_test.h"

#include <cmath>

using namespace nyxsdk_cm_infra;

namespace
{

class CameraTest : public ManagerTest
{
protected:
    // This initializer runs after the constructor of ManagerTest but before SetUp, so mManager has
    // to be ready by the end of that constructor. GoogleTest builds a new fixture for each test,
    // so changes to the camera don't reach the next one.
    KNyxCamera* mCamera = KNyxCamera::Create(mManager, "camera");
};

} // namespace

TEST_F(CameraTest, AllBeginWithTheValuesOfTheirClass)
{
    // The second camera makes sure that the values belong to the class and not just to the first
    // object made of it.
    for (KNyxCamera* camera : {mCamera, KNyxCamera::Create(mManager, "another")}) {
        camera->FieldOfView.Set(10);
        camera->Color.Set({});
        camera->Reset();
        // This is 25.115 rounded to single precision, while the focal length below matches 25.115
        // in full precision. The comparisons are exact, so computing one default from the other
        // would break them.
        EXPECT_EQ(camera->FieldOfView.Get(), 25.114999771118164);
        EXPECT_EQ(camera->FieldOfViewX.Get(), 40);
        EXPECT_EQ(camera->FocalLength.Get(), 34.89327621672628);
        EXPECT_EQ(camera->FocalLength.Get(), camera->ComputeFocalLength(25.115));
        int count = 0;
        KNyxProperty last;
        for (KNyxProperty p = camera->GetFirstProperty(); p.IsValid(); p = camera->GetNextProperty(p)) {
            // Reset must leave the properties unmodified, not just equal to their defaults.
            EXPECT_FALSE(p.Modified()) << p.GetName();
            last = p;
            ++count;
        }
        // Adding or removing a camera property changes this number, and Color has to remain the
        // last in the order.
        EXPECT_EQ(count, 94);
        EXPECT_EQ(last, camera->Color);
    }
}

// The same format is stored differently depending on the aspect mode: as two pixel counts, as a
// ratio to 1, or as one pixel count and a share of it.
TEST_F(CameraTest, FormatsKeepTheMeaningOfTheAspect)
{
    using C = KNyxCamera;
    const struct
    {
        // The mode before the format is set; newMode is the one after it. Only the row from window
        // size to a fixed resolution changes it.
        C::ECameraAspectRatioMode mode;
        int format;
        C::ECameraAspectRatioMode newMode;
        double width, height;
        int newFormat;
    } cases[] = {
        {C::eWindowSize, C::eD1NTSC, C::eFixedResolution, 720, 486, C::eD1NTSC},
        {C::eFixedRatio, C::eHD, C::eFixedRatio, 0.99999999995625 * 1920 / 1080, 1, C::eHD},
        {C::eFixedWidth, C::ePAL, C::eFixedWidth, 570, 486. / 570, C::ePAL},
        {C::eFixedHeight, C::eFullscreen, C::eFixedHeight, 1280. / 1024, 1024, C::eFullscreen},
        {C::eWindowSize, C::e128x128, C::eWindowSize, 50, 60, C::eCustomFormat},
        {C::eWindowSize, 11, C::eWindowSize, 50, 60, C::eCustomFormat},
        {C::eWindowSize, -1, C::eWindowSize, 50, 60, C::eCustomFormat},
    };
    for (const auto& c : cases) {
        // Setting mode and size anew makes the rows independent. The 50 and 60 are what remains
        // when a format changes nothing, as for e128x128, 11 and -1.
        mCamera->SetAspect(c.mode, 50, 60);
        mCamera->SetFormat(C::ECameraFormat(c.format));
        EXPECT_EQ(mCamera->GetAspectRatioMode(), c.newMode) << c.format;
        EXPECT_EQ(mCamera->AspectWidth.Get(), c.width) << c.format;
        // With a fixed width, PAL gives 570 here and 486 / 570, about 0.853, as height. With a
        // fixed height, 1280 / 1024 = 1.25 is the width and 1024 the height.
        EXPECT_EQ(mCamera->AspectHeight.Get(), c.height) << c.format;
        EXPECT_EQ(mCamera->GetFormat(), c.newFormat) << c.format;
    }

    mCamera->SetFormat(C::eNTSC);
    // Writing back the same ratio must not turn a named format into a custom one. A different
    // ratio does, and 50 is cut to the upper limit of 20.
    mCamera->SetPixelRatio(mCamera->GetPixelRatio());
    EXPECT_EQ(mCamera->GetFormat(), C::eNTSC);
    mCamera->SetPixelRatio(50);
    EXPECT_EQ(mCamera->GetPixelRatio(), 20);
    EXPECT_EQ(mCamera->GetFormat(), C::eCustomFormat);
}

TEST_F(CameraTest, SizesStayAboveTheirLimits)
{
    // What 0 becomes depends on the meaning of the number: a pixel count is raised to 1, a ratio
    // to 0.001, and a window size stays 0.
    const struct
    {
        KNyxCamera::ECameraAspectRatioMode mode;
        double width, height;
    } aspects[] = {
        {KNyxCamera::eWindowSize, 0, 0},      {KNyxCamera::eFixedRatio, 0.001, 1},
        {KNyxCamera::eFixedResolution, 1, 1}, {KNyxCamera::eFixedWidth, 1, 0.001},
        {KNyxCamera::eFixedHeight, 0.001, 1},
    };
    for (const auto& aspect : aspects) {
        mCamera->SetAspect(aspect.mode, 0, 0);
        EXPECT_EQ(mCamera->AspectWidth.Get(), aspect.width) << aspect.mode;
        EXPECT_EQ(mCamera->AspectHeight.Get(), aspect.height) << aspect.mode;
    }

    mCamera->SetNearPlane(5000);
    // The planes push each other so that near never passes far: 5000 moves the far plane out, and
    // -1 pulls the near plane down to its least value, 0.001.
    EXPECT_EQ(mCamera->GetFarPlane(), 5000);
    mCamera->SetFarPlane(-1);
    EXPECT_EQ(mCamera->GetNearPlane(), 0.001);

    mCamera->SetApertureFormat(KNyxCamera::e35mmAnamorphic);
    EXPECT_EQ(mCamera->GetSqueezeRatio(), 2);
    EXPECT_EQ(mCamera->FilmAspectRatio.Get(), 0.864 / 0.732);
    mCamera->SetApertureWidth(0);
    EXPECT_EQ(mCamera->GetApertureWidth(), 0.0001);
    // A width of its own no longer fits the named aperture, so the format becomes custom.
    EXPECT_EQ(mCamera->GetApertureFormat(), KNyxCamera::eCustomAperture);
}

TEST_F(CameraTest, FocalLengthAndFieldOfViewBelongTogether)
{
    mCamera->SetApertureFormat(KNyxCamera::e35mmAnamorphic);
    // The four aperture modes are run by number. Only the vertical one measures by the height; the
    // others use the width times the squeeze ratio of 2.
    for (int mode = 0; mode < 4; ++mode) {
        mCamera->SetApertureMode(KNyxCamera::ECameraApertureMode(mode));
        EXPECT_NEAR(mCamera->ComputeFieldOfView(mCamera->ComputeFocalLength(50)), 50, 1e-12);
        // At 90 degrees the tangent of the half angle is 1, so the focal length is half the film
        // size: 1.728 * 25.4 / 2 = 21.9456 mm across and 0.732 * 25.4 / 2 = 9.2964 mm vertically.
        double size = mode == KNyxCamera::eVertical ? 0.732 : 2 * 0.864;
        EXPECT_NEAR(mCamera->ComputeFocalLength(90), size * 25.4 / 2, 1e-12);
    }
    // Zero has no meaningful counterpart, so both directions give 0 for it rather than an infinite
    // value or a straight angle.
    EXPECT_EQ(mCamera->ComputeFieldOfView(0), 0);
    EXPECT_EQ(mCamera->ComputeFocalLength(0), 0);
}

TEST_F(CameraTest, CopiesSeeTheSame)
{
    EXPECT_EQ(mCamera->GetBackgroundFileName(), nullptr);
    mCamera->SetBackgroundFileName("sky.tif");
    mCamera->FieldOfView.Set(70);
    mCamera->FilmOffset.Set({0.1, 0.2});
    mCamera->SetColor({0.1, 0.2, 0.3, 1});
    // A curve node shows that clones take the animation along and not just the plain value.
    mCamera->Roll.CreateKFCurveNode("Default");
    KNyxCamera* copy = mCamera->TypedClone(nullptr, KNyxObject::eCloneCopy);
    KNyxCamera* instance = mCamera->TypedClone();
    for (KNyxCamera* clone : {copy, instance}) {
        EXPECT_STREQ(clone->GetBackgroundFileName(), "sky.tif");
        EXPECT_EQ(clone->FieldOfView.Get(), 70);
        EXPECT_EQ(clone->FilmOffset.Get()[1], 0.2);
        EXPECT_EQ(clone->GetColor(), mCamera->GetColor());
        EXPECT_NE(clone->Roll.GetKFCurveNode(false, "Default"), nullptr);
    }
    // The copy has its own values. The instance looks up what it has not set itself in its source,
    // so it follows the change to 80.
    mCamera->FieldOfView.Set(80);
    EXPECT_EQ(copy->FieldOfView.Get(), 70);
    EXPECT_EQ(instance->FieldOfView.Get(), 80);
    // The copy is read once more without its source, which would fail if it still referred to it.
    mCamera->Destroy();
    EXPECT_EQ(copy->FieldOfView.Get(), 70);
}

TEST_F(CameraTest, PlatesAreTexturesAndOptions)
{
    mCamera->SetForegroundTexture(nullptr);
    EXPECT_EQ(mCamera->GetForegroundTexture(), nullptr);
    KNyxTexture* texture = KNyxTexture::Create(mManager, "frame");
    mCamera->SetForegroundTexture(texture);
    EXPECT_EQ(mCamera->GetForegroundTexture(), texture);
    mCamera->SetCrop(true);
    // The options come as one bit mask, so this is 14.
    EXPECT_EQ(mCamera->GetBackgroundPlacementOptions(), 2u + 4u + 8u);
}

TEST_F(CameraTest, ViewsHaveAMatrixOnlyWithSoundValues)
{
    // A picture as wide as high shows as much above as beside.
    KNyxMatrix square = mCamera->ComputePerspective(480, 480, false);
    // The focal length of 34.893 mm is 3.4893 cm and the film is 0.816 * 2.54 = 2.0726 cm wide, so
    // the scale is about 3.367.
    EXPECT_NEAR(square.Get(0, 0), 2 * 3.489327621672628 / (0.816 * 2.54), 1e-12);
    EXPECT_EQ(square.Get(0, 0), square.Get(1, 1));
    EXPECT_EQ(square.Get(2, 3), -1);
    EXPECT_EQ(square.Get(3, 3), 1);

    mCamera->CameraProjectionType.Set(KNyxCamera::eOrthogonal);
    // A near plane of 4000 equals the far plane and leaves no depth. NaN is listed because it
    // fails every ordered comparison, so a check written as "value <= 0" would let it through.
    const std::pair<KNyxProperty, double> wrong[] = {
        {mCamera->FilmWidth, 0},    {mCamera->FilmHeight, -1},
        {mCamera->FocalLength, 0},  {mCamera->NearPlane, 4000},
        {mCamera->OrthoZoom, 0},    {mCamera->FarPlane, std::nan("")},
        {mCamera->FilmHeight, NAN}, {mCamera->CameraProjectionType, 2},
    };
    // The binding copies only the property handle; Set still reaches the camera. The good value is
    // put back at the end, so that each round has a single wrong value.
    for (auto [property, value] : wrong) {
        auto good = property.Get<double>();
        EXPECT_FALSE(mCamera->ComputePerspective(640, 480, true) == KNyxMatrix());
        property.Set(value);
        // A default-made KNyxMatrix is the sign of failure, and ComputeWorldToScreen has to pass
        // it on instead of multiplying it with the camera's position.
        EXPECT_TRUE(mCamera->ComputePerspective(640, 480, true) == KNyxMatrix()) << property.GetName();
        EXPECT_TRUE(mCamera->ComputeWorldToScreen(640, 480, {}) == KNyxMatrix()) << property.GetName();
        property.Set(good);
    }
    EXPECT_TRUE(mCamera->ComputePerspective(0, 480, true) == KNyxMatrix());
    EXPECT_TRUE(mCamera->ComputePerspective(640, 0, true) == KNyxMatrix());
}

TEST_F(CameraTest, SeesAlongItsXAxis)
{
    KNyxXMatrix worldToCamera;
    worldToCamera.SetT({-100, 0, 0}); // the camera stands at x = 100
    for (auto type : {KNyxCamera::ePerspective, KNyxCamera::eOrthogonal}) {
        mCamera->CameraProjectionType.Set(type);
        // The matrix depends on the projection type and has to be computed after it is set. The
        // lambdas below take it by reference, so they test the one of this round.
        KNyxMatrix toScreen = mCamera->ComputeWorldToScreen(640, 480, worldToCamera);
        auto sees = [&](double x, double y, double z) {
            return mCamera->IsPointInView(toScreen, worldToCamera, {x, y, z});
        };
        EXPECT_TRUE(sees(200, 0, 0));
        // Near and far plane are 10 and 4000 from the camera, and both belong to the view: 100 +
        // 10 = 110 and 100 + 4000 = 4100. One unit further, at 4101, the point is out.
        EXPECT_TRUE(sees(110, 0, 0)) << "on the near plane";
        EXPECT_TRUE(sees(4100, 0, 0)) << "on the far plane";
        EXPECT_FALSE(sees(0, 0, 0)) << "behind the camera";
        EXPECT_FALSE(sees(4101, 0, 0));
        EXPECT_FALSE(sees(200, 90, 0));
        EXPECT_FALSE(sees(200, 0, -90));

        auto seesBox = [&](double x, double y, double size) {
            KNyxVector4 corners[8];
            // The three bits of i pick the low or high end in x, y and z. For i = 6 the corner is
            // x, y + size, size. The box starts at z = 0.
            for (int i = 0; i < 8; ++i)
                corners[i] = {x + (i & 1) * size, y + (i & 2) / 2 * size, (i & 4) / 4 * size};
            return mCamera->IsBoundingBoxInView(toScreen, worldToCamera, corners);
        };
        // The corners lie outside the picture although the box covers it, so testing the corners
        // one by one would give the wrong answer.
        EXPECT_TRUE(seesBox(150, -500, 1000)) << "around all that is seen";
        // The box ends at x = 105, which is 5 from the camera and short of the near plane at 10.
        EXPECT_FALSE(seesBox(-100, -100, 205)) << "before the near plane";
        EXPECT_FALSE(seesBox(200, 90, 10)) << "above the screen";
    }
}
