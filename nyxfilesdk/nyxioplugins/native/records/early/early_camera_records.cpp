/*
 * Translates cameras between the scene and the named records of version 5. A table pairs records
 * with their writers and readers, while values whose form depends on the version of the camera go
 * through one common reader. Ordinary and producer cameras share that table; the producer ones are
 * found by fixed names and fetched from the global settings. Backgrounds known by name only are
 * joined to textures in a separate pass over the scene. The switcher is created after a look ahead
 * into its section, which leaves the reading position where it was.
 */
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <algorithm>

// Cameras of version 5, which have a record for each of their values. Where it is missing, most values are
// set all the same.

namespace nyxsdk_cm_infra
{
namespace
{

using C = KNyxCamera;
using KSettings = KNyxGlobalCameraSettings;

// Reading sets the property even without a record, so a value that the object had before does not
// survive. The template arguments go to the constructor of the value: 0.3, 0.3, 0.3 make a grey
// colour, and an empty list makes a zero or false value. Writing is inherited unchanged.
template <auto Member, auto... absent>
struct KPropertyOrHelper : KPropertyHelper<Member>
{
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& object)
    {
        using Value = decltype((object.*Member).Get());
        // This has to hold the fallback before the read, since a missing record leaves the
        // variable as it is.
        auto value = Value(absent...);
        in.Get(name, value);
        (object.*Member).Set(value);
    }
};
template <auto Member, auto... absent>
constexpr KAccessMaker<KPropertyOrHelper<Member, absent...>> PropertyOr()
{
    return {};
}

// clang-format off
constexpr KWord kFormats[] = {
    {C::eCustomFormat, "Custom"}, {C::eD1NTSC, "D1 NTSC"}, {C::eNTSC, "NTSC"}, {C::ePAL, "PAL"}, {C::eD1PAL, "D1 PAL"},
    {C::eHD, "HD"}, {C::e640x480, "640x480"}, {C::e320x200, "320x200"}, {C::e320x240, "320x240"}, {C::eFullscreen, "Full Screen"},
};
constexpr KWord kApertures[] = {
    {C::eCustomAperture, "Custom"}, {C::e16mmTheatrical, "16mm Theatrical"}, {C::eSuper16mm, "Super 16mm"},
    {C::e35mmAcademy, "35mm Academy"}, {C::e35mmTVProjection, "35mm TV Projection"}, {C::e35mmFullAperture, "35mm Full Aperture"},
    {C::e35mm185Projection, "35mm 1.85 Projection"}, {C::e35mmAnamorphic, "35mm Anamorphic"}, {C::e70mmProjection, "70mm Projection"},
    {C::eVistaVision, "VistaVision"}, {C::eDynaVision, "Dynavision"}, {C::eIMax, "Imax"},
};
// clang-format on

void WriteName(KRecordWriter& out, const char* name, C&) { out.Put(name, out.mInside.node); }

// Goes through the same table of words as the reader, so a format added there works in both
// directions.
void WriteApertureFormat(KRecordWriter& out, const char* name, C& camera)
{
    out.Put(name, GetWord(kApertures, camera.GetApertureFormat()));
}

void ReadApertureFormat(KRecordReader& in, const char* name, C& camera)
{
    // The word may carry an object prefix, which has to go before the lookup, as the table holds
    // bare words.
    const KString word = KNyxObject::StripPrefix(in.GetFile().FieldReadC(name));
    // An empty word has a default of its own and does not reach the table.
    camera.SetApertureFormat(word.IsEmpty() ? C::e35mmTVProjection
                                            : C::ECameraApertureFormat(FindWord(kApertures, word)));
}

// Both sizes stand in one record, and the table entry needs a single function that takes them
// together.
void SetApertureSize(C& camera, double width, double height)
{
    camera.SetApertureWidth(width);
    camera.SetApertureHeight(height);
}

void WriteMedia(KRecordWriter& out, const char* name, C& camera)
{
    // A name listed for this camera by the writer takes precedence over the one that the camera
    // itself holds.
    const auto listed = out.mMediaNames.find(&camera);
    const char* media =
        listed != out.mMediaNames.end() ? listed->second.Buffer() : camera.GetBackgroundMediaName();
    // Without a name there is no record at all, rather than an empty one.
    if (!KString::ViewOf(media).empty())
        out.Put(name, media);
}

int GetPlacement(const C& camera) { return int(camera.GetBackgroundPlacementOptions()); }

// Spreads the bits of one number over four properties. The default in the table, eCenter |
// eKeepRatio, turns these two on and the fitting and cropping off. All four are set each time, so
// no earlier state is left over.
void SetPlacement(C& camera, int options)
{
    camera.FitImage.Set(options & C::eFit);
    camera.Center.Set(options & C::eCenter);
    camera.KeepRatio.Set(options & C::eKeepRatio);
    camera.Crop.Set(options & C::eCrop);
}

/// The oldest cameras name the texture behind them.
void ReadBackgroundTexture(KRecordReader& in, C& camera)
{
    KString name;
    // Both records are read into the same variable. If a camera has both, the second one wins; if
    // it has only the first, that name stays.
    in.Get("BackgroundTexture", name);
    in.Get("VideoClipTexture", name);
    camera.FollowBackgroundTexture(name);
}

/// All whose meaning depends on the version.
void ReadVersion(KRecordReader& in, const char* name, C& camera)
{
    KNyx& file = in.GetFile();
    // Zero remains if there is no such record, and the camera is then read like the oldest ones.
    int version = 0;
    // Each successful read overwrites the number, so the last one found counts. The failing read
    // that ends the loop leaves it alone.
    while (in.Get(name, version)) // a producer camera has that of its node first
        ;
    // Below 117 the sides are stored as integers and have to be read as such. Both branches yield
    // a double, the common type of the two.
    auto getAspect = [&](const char* side) {
        return version < 117 ? file.FieldReadI(side) : file.FieldReadD(side);
    };
    // The aspect is set here and not by table entries of its own, because the type of its numbers
    // is known only once the version is.
    camera.SetAspect(C::ECameraAspectRatioMode(file.FieldReadI("AspectType")), getAspect("AspectW"),
                     getAspect("AspectH"));
    // Below 210 the lens is told by its angle, from then on by its focal length, with 35 if that
    // is missing. A camera of version 205 thus takes its angle from "Aperture" but its background
    // already from "Media".
    if (version < 210)
        camera.FieldOfView.Set(file.FieldReadD("Aperture"));
    else
        camera.FocalLength.Set(file.FieldReadD("FocalLength", 35));
    if (version < 200)
        ReadBackgroundTexture(in, camera);
    else
        camera.SetBackgroundMediaName(file.FieldReadC("Media"));
}

/// Several properties in one record.
template <auto... Members>
constexpr KFieldAccess<C> Together()
{
    // The order of the template arguments is the order of the values in the record, for writing
    // and reading alike. Swapping two of them changes the file layout.
    return {
        [](KRecordWriter& out, const char* name, C& camera) { out.Put(name, (camera.*Members).Get()...); },
        [](KRecordReader& in, const char* name, C& camera) {
            // Without the record all these properties keep what they have, unlike those made with
            // PropertyOr. The fold over the comma runs from left to right, which makes each Next
            // meet its own member.
            if (auto record = in.Open(name))
                ((camera.*Members).Set(in.Next<decltype((camera.*Members).Get())>()), ...);
        }};
}

// For records that the table only writes, because ReadVersion picks them up where the version
// calls for them. A reader here as well would set the property a second time.
template <auto Member>
constexpr KFieldAccess<C> WriteOnly()
{
    return {KPropertyHelper<Member>::template Write<C>};
}

// The record says the opposite of the property, so both directions negate. With the default of
// true for a missing record, UseRealTimeDOFAndAA becomes false.
void SetOverSamplingTime(C& camera, bool isOn) { camera.UseRealTimeDOFAndAA.Set(!isOn); }
bool GetOverSamplingTime(const C& camera) { return !camera.UseRealTimeDOFAndAA.Get(); }

// clang-format off
constexpr KField<C> kLensFields[] = {
    {"DepthOfField",        Together<&C::UseDepthOfField, &C::FocusSource, &C::FocusAngle, &C::FocusDistance>()},
    {"Antialiasing",        Together<&C::UseAntialiasing, &C::AntialiasingMethod, &C::AntialiasingIntensity>()},
    {"OverSampling",        Together<&C::FrameSamplingCount, &C::FrameSamplingType, &C::UseAccumulationBuffer>()},
    {"UseOverSamplingTime", ValueOr<true, SetOverSamplingTime, GetOverSamplingTime>()},
};

/// A named format of the picture or the film wins over the sizes, which are read early.
constexpr KField<C> kCameraFields[] = {
    {"TypeFlags",                    Values<nullptr, &C::GetTypeName>()},
    {"Version",                      Constant<220>()},
    {"Version",                      {nullptr, ReadVersion},                                       eReadEarly, eEarly5},
    {"Name",                         {WriteName}},
    {"Position",                     Property<&C::Position>()},
    {"Up",                           Property<&C::UpVector>()},
    {"LookAt",                       Property<&C::InterestPosition>()},
    {"Roll",                         PropertyOr<&C::Roll>(),                                       0,          eEarly5},
    {"TurnTable",                    Property<&C::TurnTable>(),                                    0,          eEarly5},
    {"Type",                         PropertyOr<&C::CameraProjectionType>(),                       0,          eEarly5},
    {"FormatName",                   Word<kFormats, &C::SetFormat, &C::GetFormat>(),               0,          eEarly5},
    {"AspectType",                   WriteOnly<&C::AspectRatioMode>()},
    {"AspectW",                      WriteOnly<&C::AspectWidth>()},
    {"AspectH",                      WriteOnly<&C::AspectHeight>()},
    {"PixelRatio",                   ValueOr<1, &C::SetPixelRatio, &C::GetPixelRatio>(),           eReadEarly, eEarly5},
    {"NearPlane",                    ValueOr<10, &C::SetNearPlane, &C::GetNearPlane>(),            0,          eEarly5},
    {"FarPlane",                     ValueOr<4000, &C::SetFarPlane, &C::GetFarPlane>(),            0,          eEarly5},
    {"CameraLock",                   PropertyOr<&C::LockMode>(),                                   0,          eEarly5},
    {"ApertureFormat",               {WriteApertureFormat, ReadApertureFormat},                    0,          eEarly5},
    {"ApertureMode",                 PropertyOr<&C::ApertureMode>(),                               0,          eEarly5},
    {"CameraAperture",               Values<SetApertureSize, &C::GetApertureWidth, &C::GetApertureHeight>(), eReadEarly, eEarly5},
    {"SqueezeRatio",                 ValueOr<0, &C::SetSqueezeRatio, &C::GetSqueezeRatio>(),       eReadEarly, eEarly5},
    {"FocalLength",                  WriteOnly<&C::FocalLength>()},
    {"Aperture",                     WriteOnly<&C::FieldOfView>()},
    {"FieldOfViewXProperty",         Property<&C::FieldOfViewX>(),                                 0,          eEarly5},
    {"FieldOfViewYProperty",         Property<&C::FieldOfViewY>(),                                 0,          eEarly5},
    {"OpticalCenterXProperty",       Property<&C::OpticalCenterX>(),                               0,          eEarly5},
    {"OpticalCenterYProperty",       Property<&C::OpticalCenterY>(),                               0,          eEarly5},
    {"Media",                        {WriteMedia}},
    {"ViewFrustumPlane",             PropertyOr<&C::ViewFrustumBackPlaneMode, C::ePlaneWhenMedia>(), 0,        eEarly5},
    {"ForegroundTransparent",        PropertyOr<&C::ShowFrontplate, true>(),                       0,          eEarly5},
    {"BackgroundTreshold",           PropertyOr<&C::BackgroundAlphaTreshold, 0.5>(),               0,          eEarly5},
    {"DisplayMode",                  ValueOr<C::eCenter | C::eKeepRatio, SetPlacement, GetPlacement>(), 0,     eEarly5},
    {"ViewFrustumPlaneDistance",     PropertyOr<&C::BackPlaneDistance, 100>(),                     0,          eEarly5},
    {"ViewFrustumPlaneDistanceMode", PropertyOr<&C::BackPlaneDistanceMode>(),                      0,          eEarly5},
    {"ViewLookAt",                   PropertyOr<&C::ViewCameraToLookAt, true>(),                   0,          eEarly5},
    {"ViewFrustum",                  PropertyOr<&C::ViewFrustumNearFarPlane>(),                    0,          eEarly5},
    {"ShowGrid",                     PropertyOr<&C::ShowGrid, true>(),                             0,          eEarly5},
    {"ShowAzimut",                   PropertyOr<&C::ShowAzimut, true>(),                           0,          eEarly5},
    {"ShowName",                     PropertyOr<&C::ShowName, true>(),                             0,          eEarly5},
    {"ShowInfoOnMoving",             PropertyOr<&C::ShowInfoOnMoving, true>()},
    {"ShowTimeCode",                 PropertyOr<&C::ShowTimeCode>(),                               0,          eEarly5},
    {"DisplaySafeArea",              PropertyOr<&C::DisplaySafeArea>(),                            0,          eEarly5},
    {"SafeAreaStyle",                PropertyOr<&C::SafeAreaDisplayStyle, 1>(),                    0,          eEarly5},
    {"DisplaySafeAreaOnRender",      PropertyOr<&C::DisplaySafeAreaOnRender>(),                    0,          eEarly5},
    {"ShowAudio",                    PropertyOr<&C::ShowAudio>()},
    {"BackGroundColor",              PropertyOr<&C::BackgroundColor, 0.0, 0.0, 0.0>(),             0,          eEarly5},
    {"AudioColor",                   PropertyOr<&C::AudioColor, 0.0, 1.0, 0.0>()},
    {"CameraOrthoZoom",              PropertyOr<&C::OrthoZoom, 1>()},
    {"UseFrameColor",                PropertyOr<&C::UseFrameColor>(),                              0,          eEarly5},
    {"FrameColor",                   PropertyOr<&C::FrameColor, 0.3, 0.3, 0.3>(),                  0,          eEarly5},
    {"CameraAndLens",                Block<kLensFields>(),                                         0,          eEarly5},
};

// Ties the name of a block in the file to the function that fetches the camera from the global
// settings. That function may give null.
struct KProducer
{
    const char* name;
    C* (KSettings::*get)() const;
};
// Names are compared in full and without prefix on reading; on writing, the blocks follow the
// order of this list.
constexpr KProducer kProducers[] = {
    {"Producer Perspective", &KSettings::GetCameraProducerPerspective},
    {"Producer Top",         &KSettings::GetCameraProducerTop},
    {"Producer Front",       &KSettings::GetCameraProducerFront},
    {"Producer Right",       &KSettings::GetCameraProducerRight},
    {"Producer Left",        &KSettings::GetCameraProducerLeft},
    {"Producer Back",        &KSettings::GetCameraProducerBack},
    {"Producer Bottom",      &KSettings::GetCameraProducerBottom},
};
// clang-format on

} // namespace

// With constinit the table is ready before any dynamic initialisation, so static objects elsewhere
// may refer to it in whatever order they are made.
constinit const KRecordBody kEarlyCameraBody = BodyOf<kCameraFields>();

// Collects the cameras by the name of their background first and then walks the textures once,
// instead of searching all textures for each camera. Cameras without such a name are left out.
void ConnectNamedBackgrounds(KNyxScene& scene)
{
    // Several cameras may name the same texture, hence the multimap. The keys are views into
    // strings held elsewhere, so these names must not change until the textures have been walked.
    std::unordered_multimap<std::string_view, C*> cameras;
    for (int i = 0; C* camera = scene.GetSrcObject<C>(i); ++i) {
        if (const std::string_view name = KString::ViewOf(camera->GetBackgroundFileName()); !name.empty())
            cameras.emplace(name, camera);
    }
    // If no camera has a name, the condition is null at once and no texture is looked at.
    for (int i = 0; KNyxTexture* texture = cameras.empty() ? nullptr : scene.GetTexture(i); ++i) {
        for (auto [next, end] = cameras.equal_range(texture->GetName()); next != end; ++next)
            next->second->BackgroundTexture.ConnectSrcObject(texture);
    }
}

void WriteSwitcherSection(KRecordWriter& out)
{
    KNyxScene& scene = *out.GetScene();
    KArrayTemplate<KNyxNode*> cameras;
    scene.FillNodeArrayRecursive(cameras, C::ClassId, scene.GetRootNode());
    // A scene without camera nodes gets no section, even if it has a switcher.
    if (cameras.GetCount() == 0)
        return;
    auto section = out.OpenBlock("Switcher");
    const KNyxCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    // The switcher or its node may be missing; the list of camera names below is written all the
    // same.
    if (KNyxNode* node = switcher ? switcher->GetNode() : nullptr)
        kNodeBody.write(out, *node);
    // Those of the nodes: attributes come back without names.
    out.GetFile().FieldWriteBegin("CameraIndexName");
    for (const KNyxNode* camera : cameras)
        out.Add(camera);
    out.GetFile().FieldWriteEnd();
}

// Only looks into the section to decide whether a switcher is needed, and makes its node known
// under its id so that later references can find it.
void CreateSwitcher(KRecordReader& in)
{
    KNyx& file = in.GetFile();
    if (!file.FieldReadBegin("Switcher", 0))
        return;
    bool isTold = false;
    // The block lives only as long as this statement and is closed before the field around it is
    // ended. That nesting has to be kept.
    if (auto block = in.OpenBlock())
        isTold = file.FieldGetInstanceCount("CameraId") > 0;
    file.FieldReadEnd();
    // Puts the position back, so that the sections can be read again from the start by whoever
    // needs them.
    file.FieldReadResetPosition();
    if (!isTold)
        return;
    KSettings& settings = in.GetScene()->GetGlobalCameraSettings();
    // Has to come before the lookup below, which takes the switcher from the settings without
    // testing for null.
    CreateProducerCameras(settings);
    // An object that already has this id stays, and the switcher is then not added.
    if (const long long id = in.GetNodeId("Camera Switcher"); !in.FindObject(id))
        in.AddObject(id, *settings.GetCameraSwitcher()->GetNode());
}

void WriteProducerCameras(KRecordWriter& out)
{
    for (const KProducer& producer : kProducers) {
        C* camera = (out.GetScene()->GetGlobalCameraSettings().*producer.get)();
        if (KNyxNode* node = camera ? camera->GetNode() : nullptr) {
            auto block = out.OpenBlock("Camera", producer.name);
            WriteProducerNode(out, *node);
            // Field writers such as WriteName take the node from here, so it must be set before
            // the fields are written. It is cleared afterwards so that nothing later is taken to
            // belong to this camera.
            out.mInside = {node, camera};
            WriteFields(out, kCameraFields, *camera);
            out.mInside = {};
        }
    }
}

// Goes through the "Camera" blocks, matches each by name and fills the camera that the settings
// already own, so no new object is made per block.
void ReadProducerCameras(KRecordReader& in)
{
    KSettings& settings = in.GetScene()->GetGlobalCameraSettings();
    // OpenBlock fills the name for each round, and the block is closed at the end of the round,
    // also after a continue.
    for (KString name; auto block = in.OpenBlock("Camera", name);) {
        name = KString(
            KNyxObject::StripPrefix(KNyxObject::StripPrefix(name))); // some files have the prefix twice
        const auto producer = std::ranges::find(kProducers, name.View(), &KProducer::name);
        // Blocks with other names are passed over without touching the scene.
        if (producer == std::end(kProducers))
            continue;
        // The producer cameras are made only when the file describes one that is not there yet.
        if (!(settings.*producer->get)())
            CreateProducerCameras(settings);
        C& camera = *(settings.*producer->get)();
        ReadFields(in, kCameraFields, camera);
        KPropertyHelper<&C::FieldOfView>::Read(in, "Aperture", camera); // other cameras have a channel for it
    }
}

} // namespace nyxsdk_cm_infra
