/*
 * Resolves the time settings of a scene into values that callers can use directly, and guards
 * access to its markers by index. Mode and protocol fall back from the scene to the process-wide
 * setting and then to a fixed choice, and the frame rate builds on the resolved mode.
 */
#include "nyxfilesdk/scene/settings/global_time_settings.h"

namespace nyxsdk_cm_infra
{

static constexpr const char* kErrors[] = {"Index out of range."};

KNyxGlobalTimeSettings::KNyxGlobalTimeSettings() : mError(kErrors, int(std::size(kErrors))) {}

KTime::ETimeMode KNyxGlobalTimeSettings::GetTimeMode() const
{
    KTime::ETimeMode mode = mValues.timeMode;
    if (mode == KTime::eDefaultMode)
        mode = KTime::GetGlobalTimeMode();
    // The global mode may itself be the default one; then 30 frames is the answer, so callers
    // don't get eDefaultMode back.
    return mode == KTime::eDefaultMode ? KTime::eFrames30 : mode;
}

double KNyxGlobalTimeSettings::GetFrameRate() const
{
    return mValues.customFrameRate > 0 ? mValues.customFrameRate : KTime_GetFrameRate(GetTimeMode());
}

KTime::ETimeProtocol KNyxGlobalTimeSettings::GetTimeProtocol() const
{
    KTime::ETimeProtocol protocol = mValues.timeProtocol;
    if (protocol == KTime::eDefaultProtocol)
        protocol = KTime::GetGlobalTimeProtocol();
    return protocol == KTime::eDefaultProtocol ? KTime::eFrameCount : protocol;
}

KNyxGlobalTimeSettings::KNyxTimeMarker* KNyxGlobalTimeSettings::GetTimeMarker(int index)
{
    if (index >= 0 && index < GetTimeMarkerCount())
        return &mValues.timeMarkers[size_t(index)];
    mError.SetLastErrorID(eIndexOutOfRange);
    return nullptr;
}

bool KNyxGlobalTimeSettings::SetCurrentTimeMarker(int index)
{
    // GetTimeMarker does the range check and also records eIndexOutOfRange, so a failed call
    // leaves an error behind. An index of -1 fails too: only RemoveAllTimeMarkers and the
    // wholesale resets or copies of mValues can bring back "none".
    if (!GetTimeMarker(index))
        return false;
    mValues.currentTimeMarker = index;
    return true;
}

void KNyxGlobalTimeSettings::RemoveAllTimeMarkers()
{
    mValues.timeMarkers.clear();
    // Without this the current index would point into an empty list.
    mValues.currentTimeMarker = -1;
}

} // namespace nyxsdk_cm_infra
