/*
 * Saves and restores the global light, time and camera settings of a scene, each group in a named
 * block that is driven by a field table. Several names appear twice in a table, once with only a
 * getter for writing and once with only a reader, because reading them needs other fields or
 * corrections as well. WriteSceneSettings and ReadSceneSettings run the tables, and the reader
 * first puts light and time back to their defaults. Frame rates take the most care, since files
 * hold them as a rate, a mode's name or an old mode number.
 */
#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_tables.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

using KLight = KNyxGlobalLightSettings;
using KTimes = KNyxGlobalTimeSettings;
using KCameras = KNyxGlobalCameraSettings;

// Light

/// Each of the two limits the other, so both are needed at once.
void ReadFogRange(KRecordReader& in, const char* name, KLight& light)
{
    // Fields that the file lacks count as 0.
    double start = 0, end = 0;
    in.Get(name, start);
    in.Get("FogEnd", end);
    // With a present range of 50 to 100 and a stored one of 200 to 500, setting the start first
    // would run into the old end of 100. Lowering the start to 0 and raising the end to 500 makes
    // room for 200. A stored end below the start is lifted to it, so 300 and 100 give an end of
    // 300.
    light.SetFogStart(0);
    light.SetFogEnd(std::max(start, end));
    light.SetFogStart(start);
}

// Files get an alpha of 1 whatever the light has. The copy is changed, not the light.
KNyxColor GetOpaqueFogColor(KLight& light)
{
    KNyxColor color = light.GetFogColor();
    color.mAlpha = 1;
    return color;
}

// The stored alpha is ignored, which matches what GetOpaqueFogColor writes.
void SetOpaqueFogColor(KLight& light, const KNyxColor& color)
{
    light.SetFogColor({color.mRed, color.mGreen, color.mBlue, 1});
}

void WriteShadowPlanes(KRecordWriter& out, const char* name, KLight& light)
{
    // The planes end at the first index for which there is none, so no count is needed here.
    for (int i = 0; const KLight::KNyxShadowPlane* plane = light.GetShadowPlane(i); ++i) {
        const KNyxVector4& origin = plane->mOrigin;
        const KNyxVector4& normal = plane->mNormal;
        // Seven values and more in one record: three of the origin, three of the normal and the
        // switch. ReadShadowPlanes takes them in the same order as two vectors and a bool.
        out.Put(name, origin[0], origin[1], origin[2], normal[0], normal[1], normal[2], plane->mEnable);
    }
}

void ReadShadowPlanes(KRecordReader& in, const char* name, KLight& light)
{
    // The count is read here because its entry in the table has no setter.
    int count = 0;
    in.Get("Count", count);
    nyxVectorTemplate3<double> origin, normal;
    bool isEnabled = false;
    // Ends at the count or at the first record that is missing, whichever comes first, so a count
    // that is too high adds no empty planes.
    for (; count > 0 && in.Get(name, origin, normal, isEnabled); --count)
        light.AddShadowPlane(
            {isEnabled, {origin[0], origin[1], origin[2], 0}, {normal[0], normal[1], normal[2], 0}});
}

// Time

/// What files without a number for it were written with.
constexpr double kFirstCustomRate = 12.5;

/// The mode's own text, or the rate of the custom mode.
KString GetFrameRate(KTimes& times)
{
    // Custom rates are written as numbers with up to 15 digits, so that 12.5 is stored as "12.5"
    // and can be parsed again.
    const KTime::ETimeMode mode = times.GetTimeMode();
    return mode == KTime::eCustom ? KString(KNumberText::General(times.GetFrameRate(), 15))
                                  : KString(KTime_GetGlobalFrameRateString(mode));
}

// ReadTimeMode turns this number back into a mode with the opposite conversion.
int GetOldTimeMode(KTimes& times) { return KTime_GetOldTimeModeCorrespondance(times.GetTimeMode()); }

/// A positive number, or the name of a mode.
bool IsFrameRate(const KString& text)
{
    double rate = 0;
    ParseNumber(text, rate);
    // The names are tried only if no positive number was found. Writing the test as !(rate > 0)
    // also sends a NaN this way, which rate <= 0 would not.
    for (int mode = 1; !(rate > 0) && mode < KTime::eCustom; ++mode) {
        if (text == KTime_GetTimeModeName(mode))
            return true;
    }
    return rate > 0;
}

/// For a rate that is not possible: the nearest one. Frames are left out of the count only by name.
void SetNearestFrameRate(KTimes& times, double frameRate)
{
    double nearest = 0;
    KTime::ETimeMode nearestMode = KTime::eCustom;
    // The nearest custom rate is the one to beat, and it stays if no named mode comes at least as
    // close.
    KTime_GetNearestCustomFramerate(frameRate, nearest);
    for (int mode = 1; mode < KTime::eCustom; ++mode) {
        const double rate = KTime_GetFrameRate(KTime::ETimeMode(mode));
        // Because of <=, a mode wins over a custom rate at the same distance: if both are off by
        // 0.5, the mode is taken. Among modes that are equally near, the last one is kept.
        if (mode != KTime::eNtscDropFrame && mode != KTime::eFrames30Drop &&
            std::abs(rate - frameRate) <= std::abs(nearest - frameRate)) {
            nearest = rate;
            nearestMode = KTime::ETimeMode(mode);
        }
    }
    if (nearestMode == KTime::eCustom)
        times.SetCustomFrameRate(nearest);
    else
        times.SetTimeMode(nearestMode);
}

/// Older files have the number of a mode instead of a rate.
void ReadTimeMode(KRecordReader& in, const char* name, KTimes& times)
{
    // These values stand for absent fields: "0.0" means that there is no rate, and the old number
    // then decides.
    KString frameRate = "0.0";
    int oldMode = 6;
    in.Get(name, frameRate);
    in.Get("TimeMode", oldMode);
    // In version 5 any text that is neither a positive number nor a mode's name falls back to the
    // old number. In other versions only the exact text "0.0" does.
    if (in.Is(kVersion5) ? !IsFrameRate(frameRate) : frameRate == "0.0")
        return times.SetTimeMode(KTime_GetTimeModeFromOldValue(oldMode));
    const KTime::ETimeMode mode = KTime_GetTimeModeFromFrameRate(frameRate); // hosts find a custom rate there
    if (mode != KTime::eCustom)
        return times.SetTimeMode(mode);
    double rate = 0;
    ParseNumber(frameRate, rate);
    // Text that is neither known as a mode nor a positive number ends here, because the rate is
    // still 0.
    if (!(rate > 0))
        return times.SetCustomFrameRate(kFirstCustomRate);
    if (KTime_IsValidCustomFramerate(rate))
        return times.SetCustomFrameRate(rate);
    // Only a positive rate that custom mode does not allow gets this far. The notice asks the
    // settings for the rate afterwards, so it names the one really chosen.
    SetNearestFrameRate(times, rate);
    in.AddNotice("Scenes can't have the frame rate " + frameRate + ", so this one has " +
                 KNumberText::General(times.GetFrameRate(), 6));
}

void WriteMarkers(KRecordWriter& out, const char* name, KTimes& times)
{
    // A null marker ends the list, and each marker gets a block of its own with its prefixed name.
    for (int i = 0; const KTimes::KNyxTimeMarker* marker = times.GetTimeMarker(i); ++i) {
        auto block = out.OpenBlock(name, WithPrefix(marker->mName));
        out.Put("Time", marker->mTime);
        out.Put("Loop", marker->mLoop);
    }
}

void ReadMarkers(KRecordReader& in, const char* name, KTimes& times)
{
    KString markerName;
    // There is no count for markers: blocks are read until no further one of this name is found.
    while (auto block = in.OpenBlock(name, markerName)) {
        KTimes::KNyxTimeMarker marker;
        marker.mName = KNyxObject::StripPrefix(markerName);
        in.Get("Time", marker.mTime);
        in.Get("Loop", marker.mLoop);
        times.AddTimeMarker(marker);
    }
    int current = -1;
    // The index refers to the markers, so it is applied only after all of them have been added.
    // That is why its entry in the table has no setter although it stands before them. A negative
    // index selects none.
    if (in.Get("ReferenceTimeIndex", current) && current >= 0)
        times.SetCurrentTimeMarker(current);
}

void WriteTimeline(KRecordWriter& out, const char* name, KTimes& times)
{
    KTimeSpan span;
    times.GetTimelineDefautTimeSpan(span);
    // Both times are stored as whole ticks, which keeps them exact.
    out.Put(name, (long long)(span.GetStart().Get()));
    out.Put("TimeLineStopTime", (long long)(span.GetStop().Get()));
}

void ReadTimeline(KRecordReader& in, const char* name, KTimes& times)
{
    // A file without these fields gets a time line from 0 to one second.
    long long start = 0, stop = KTime::kTicksPerSecond;
    in.Get(name, start);
    in.Get("TimeLineStopTime", stop);
    times.SetTimelineDefautTimeSpan({start, stop});
}

// Cameras

/// Some files have the names of the producer cameras with their prefix twice, and others have no prefix.
void ReadDefaultCamera(KRecordReader& in, const char* name, KCameras& cameras)
{
    KString stored;
    if (!in.Get(name, stored) || stored.IsEmpty())
        return;
    // One prefix is taken off for the camera's name and a second for the bare one. A name without
    // a prefix comes out the same both times.
    const KString camera = KNyxObject::StripPrefix(stored);
    const KString bare = KNyxObject::StripPrefix(camera);
    // The twice stripped name is used only if it is that of a producer camera or of the switcher.
    // For other cameras the remainder after the first prefix is kept whole.
    const bool isProducer = cameras.IsProducerName(bare) || bare == "Camera Switcher";
    // If the settings refuse the cleaned name, the text is tried just as the file has it.
    if (!cameras.SetDefaultCamera(isProducer ? bare : camera))
        cameras.SetDefaultCamera(stored);
}

// clang-format off
constexpr KField<KLight> kAmbientFields[] = {
    {"Version",            Constant<101>()},
    {"AmbientLightColor",  Values<&KLight::SetAmbientColor, &KLight::GetAmbientColor>()},
};

// ReadFogRange handles both ends of the range, so the getters of FogStart and FogEnd have no
// setters beside them. Giving them some would set the two ends one by one again.
constexpr KField<KLight> kFogFields[] = {
    {"FlogEnable",         ValueOr<false, &KLight::SetFogEnable, &KLight::GetFogEnable>()}, // spelt so
    {"FogMode",            Values<&KLight::SetFogMode, &KLight::GetFogMode>()},
    {"FogDensity",         ValueOr<0.0, &KLight::SetFogDensity, &KLight::GetFogDensity>()},
    {"FogStart",           Values<nullptr, &KLight::GetFogStart>()},
    {"FogStart",           {nullptr, ReadFogRange}},
    {"FogEnd",             Values<nullptr, &KLight::GetFogEnd>()},
    {"FogColor",           Values<SetOpaqueFogColor, GetOpaqueFogColor>()},
};

// Count has to be written although the planes could be counted, since ReadShadowPlanes adds none
// without it.
constexpr KField<KLight> kShadowFields[] = {
    {"Version",            Constant<108>()},
    {"Count",              Values<nullptr, &KLight::GetShadowPlaneCount>()},
    {"Plane",              {WriteShadowPlanes, ReadShadowPlanes}},
    {"UseShadow",          Values<&KLight::SetShadowEnable, &KLight::GetShadowEnable>()},
    {"ShadowIntensity",    Values<&KLight::SetShadowIntensity, &KLight::GetShadowIntensity>()},
};

// TimeMode is written for early files only, yet ReadTimeMode looks for it in every file. The entry
// for the start of the time line also covers its stop time.
constexpr KField<KTimes> kTimeFields[] = {
    {"Camera",             {[](KRecordWriter& out, const char*, KTimes&) { WriteProducerCameras(out); },
                            [](KRecordReader& in, const char*, KTimes&) { ReadProducerCameras(in); }}, 0, eEarly5},
    {"TimeMode",           Values<nullptr, GetOldTimeMode>(), 0, eEarly5},
    {"FrameRate",          Values<nullptr, GetFrameRate>()},
    {"FrameRate",          {nullptr, ReadTimeMode}},
    {"TimeFormat",         ValueOr<KTime::eFrameCount, &KTimes::SetTimeProtocol, &KTimes::GetTimeProtocol>()},
    {"SnapOnFrames",       ValueOr<KTimes::eNoSnap, &KTimes::SetSnapOnFrameMode, &KTimes::GetSnapOnFrameMode>()},
    {"ReferenceTimeIndex", Values<nullptr, &KTimes::GetCurrentTimeMarker>()},
    {"TimeMarker",         {WriteMarkers, ReadMarkers}},
    {"TimeLineStartTime",  {WriteTimeline, ReadTimeline}, 0, kSince6},
};

// The name is written as the settings have it, and only reading goes through the repair of
// prefixes.
constexpr KField<KCameras> kCameraFields[] = {
    {"DefaultCamera",      Values<nullptr, &KCameras::GetDefaultCamera>()},
    {"DefaultCamera",      {nullptr, ReadDefaultCamera}},
    {"DefaultViewingMode", Values<&KCameras::SetDefaultViewingMode, &KCameras::GetDefaultViewingMode>()},
};
// clang-format on

} // namespace

void WriteSceneSettings(KRecordWriter& out, KNyxScene& scene)
{
    KLight& light = scene.GetGlobalLightSettings();
    Block<kAmbientFields>().write(out, "AmbientRenderSettings", light);
    Block<kFogFields>().write(out, "FogOptions", light);
    // This block is opened by hand, unlike the others, because two comment lines have to come
    // before its fields.
    if (light.GetShadowPlaneCount() > 0) {
        auto block = out.OpenBlock("ShadowPlanes");
        out.GetFile().WriteComments("Shadow Planes Section ");
        out.GetFile().WriteComments(KString('-', 52));
        WriteFields(out, kShadowFields, light);
    }
    // Exactly one of the two tests for early files holds, so the time settings are written once:
    // before the camera block in later files and after it in early ones.
    if (!out.Is(eEarly5))
        Block<kTimeFields>().write(out, "Settings", scene.GetGlobalTimeSettings());
    Block<kCameraFields>().write(out, "RendererSetting", scene.GetGlobalCameraSettings());
    if (out.Is(eEarly5))
        Block<kTimeFields>().write(out, "Settings", scene.GetGlobalTimeSettings());
}

void ReadSceneSettings(KRecordReader& in, KNyxScene& scene)
{
    KLight& light = scene.GetGlobalLightSettings();
    // The readers of planes and markers add to what is there, and many fields are set only if
    // present. Starting from the defaults keeps values of an earlier scene from showing through.
    light.RestoreDefaultSettings();
    scene.GetGlobalTimeSettings().RestoreDefaultSettings();
    Block<kAmbientFields>().read(in, "AmbientRenderSettings", light);
    Block<kFogFields>().read(in, "FogOptions", light);
    Block<kShadowFields>().read(in, "ShadowPlanes", light);
    Block<kTimeFields>().read(in, "Settings", scene.GetGlobalTimeSettings());
    Block<kCameraFields>().read(in, "RendererSetting", scene.GetGlobalCameraSettings());
}

} // namespace nyxsdk_cm_infra
