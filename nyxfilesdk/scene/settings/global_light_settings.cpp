/*
 * Keeps fog distances and shadow intensity in range by adjusting values instead of refusing them,
 * and hands out shadow planes by checked index.
 */
#include "nyxfilesdk/scene/settings/global_light_settings.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

static constexpr const char* kErrors[] = {"Index out of range."};

KNyxGlobalLightSettings::KNyxGlobalLightSettings() : mError(kErrors, int(std::size(kErrors))) {}

void KNyxGlobalLightSettings::SetFogStart(double distance)
{
    // Start and end limit each other: with fog from 0 to 50, moving it to 100 and 200 needs the
    // end set first, or the start is cut to 50.
    mValues.fogStart = std::max(std::min(distance, mValues.fogEnd), 0.0);
}

void KNyxGlobalLightSettings::SetFogEnd(double distance)
{
    mValues.fogEnd = std::max(distance, mValues.fogStart);
}

void KNyxGlobalLightSettings::SetShadowIntensity(double intensity)
{
    mValues.shadowIntensity = std::clamp(intensity, 0.0, 300.0);
}

KNyxGlobalLightSettings::KNyxShadowPlane* KNyxGlobalLightSettings::GetShadowPlane(int index)
{
    if (index >= 0 && index < GetShadowPlaneCount())
        return &mValues.shadowPlanes[size_t(index)];
    mError.SetLastErrorID(eIndexOutOfRange);
    return nullptr;
}

} // namespace nyxsdk_cm_infra
