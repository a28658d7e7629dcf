#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/objects/values/value_types.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// The light, fog and shadows of a scene that come from none of its lights.
class NYXSDK_API KNyxGlobalLightSettings
{
public:
    enum EError { eNoError = -1, eIndexOutOfRange };
    enum EFogMode : int {}; // only kept for files

    /// A plane that shadows fall on.
    struct KNyxShadowPlane
    {
        bool mEnable = true;
        KNyxVector4 mOrigin{0, 0, 0, 0};
        KNyxVector4 mNormal{0, 1, 0, 0};
    };

    /// Also removes the shadow planes.
    void RestoreDefaultSettings() { mValues = {}; }

    void SetAmbientColor(const KNyxColor& color) { mValues.ambientColor = color; }
    KNyxColor GetAmbientColor() const { return mValues.ambientColor; }

    void SetFogEnable(bool enable) { mValues.fogEnable = enable; }
    bool GetFogEnable() const { return mValues.fogEnable; }
    void SetFogColor(const KNyxColor& color) { mValues.fogColor = color; }
    KNyxColor GetFogColor() const { return mValues.fogColor; }
    void SetFogMode(EFogMode mode) { mValues.fogMode = mode; }
    EFogMode GetFogMode() const { return mValues.fogMode; }
    void SetFogDensity(double density) { mValues.fogDensity = density; }
    double GetFogDensity() const { return mValues.fogDensity; }
    // The start stays between 0 and the end.
    void SetFogStart(double distance);
    double GetFogStart() const { return mValues.fogStart; }
    void SetFogEnd(double distance);
    double GetFogEnd() const { return mValues.fogEnd; }

    void SetShadowEnable(bool enable) { mValues.shadowEnable = enable; }
    bool GetShadowEnable() const { return mValues.shadowEnable; }
    /// Brought into the range from 0 to 300.
    void SetShadowIntensity(double intensity);
    double GetShadowIntensity() const { return mValues.shadowIntensity; }

    int GetShadowPlaneCount() const { return int(mValues.shadowPlanes.size()); }
    /// Valid until planes are added or removed. Null when the index is out of range.
    KNyxShadowPlane* GetShadowPlane(int index);
    void AddShadowPlane(const KNyxShadowPlane& plane) { mValues.shadowPlanes.push_back(plane); }
    void RemoveAllShadowPlanes() { mValues.shadowPlanes.clear(); }

    KNyxGlobalLightSettings& operator=(const KNyxGlobalLightSettings& other)
    {
        mValues = other.mValues;
        return *this;
    }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    friend class KNyxScene;

    struct KValues
    {
        KNyxColor ambientColor{0.4, 0.4, 0.4, 0};
        bool fogEnable = false;
        KNyxColor fogColor{1, 1, 1, 0};
        EFogMode fogMode{};
        double fogStart = 0.3;
        double fogEnd = 1000;
        double fogDensity = 0.002;
        bool shadowEnable = false;
        double shadowIntensity = 0;
        std::vector<KNyxShadowPlane> shadowPlanes;
    };

    KNyxGlobalLightSettings();

    KValues mValues;
    KError mError;
};

} // namespace nyxsdk_cm_infra
