#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/time/time_value.h"

#include <deque>

namespace nyxsdk_cm_infra
{

/// How a scene counts its time, and the marks on its time line.
class NYXSDK_API KNyxGlobalTimeSettings
{
public:
    enum EError { eNoError = -1, eIndexOutOfRange };
    enum ESnapOnFrameMode : int { eNoSnap, eSnapOnFrame }; // files may carry other numbers, which also snap

    struct KNyxTimeMarker
    {
        KString mName;
        KTime mTime;
        bool mLoop = false;
    };

    /// Also removes the markers. The span of the time line stays.
    void RestoreDefaultSettings() { mValues = {}; }

    void SetTimeMode(KTime::ETimeMode mode)
    {
        mValues.timeMode = mode;
        mValues.customFrameRate = 0;
    }
    /// For the default mode, the global one.
    KTime::ETimeMode GetTimeMode() const;
    /// Sets the custom mode with a rate of the scene's own.
    void SetCustomFrameRate(double frameRate)
    {
        mValues.timeMode = KTime::eCustom;
        mValues.customFrameRate = frameRate;
    }
    /// Of the time mode. The custom mode has the rate of the process, unless the scene has its own.
    double GetFrameRate() const;
    void SetTimeProtocol(KTime::ETimeProtocol protocol) { mValues.timeProtocol = protocol; }
    /// For the default protocol, the global one.
    KTime::ETimeProtocol GetTimeProtocol() const;

    void SetSnapOnFrameMode(ESnapOnFrameMode mode) { mValues.snapOnFrameMode = mode; }
    ESnapOnFrameMode GetSnapOnFrameMode() const { return mValues.snapOnFrameMode; }
    void SetSnapOnFrame(bool snap) { mValues.snapOnFrameMode = snap ? eSnapOnFrame : eNoSnap; }
    bool GetSnapOnFrame() const { return mValues.snapOnFrameMode != eNoSnap; }

    void SetTimelineDefautTimeSpan(const KTimeSpan& span) { mTimelineSpan = span; }
    void GetTimelineDefautTimeSpan(KTimeSpan& span) const { span = mTimelineSpan; }

    int GetTimeMarkerCount() const { return int(mValues.timeMarkers.size()); }
    void AddTimeMarker(const KNyxTimeMarker& marker) { mValues.timeMarkers.push_back(marker); }
    /// Valid until the markers are removed. Null when the index is out of range.
    KNyxTimeMarker* GetTimeMarker(int index);
    /// False, with the current one unchanged, when the index is out of range.
    bool SetCurrentTimeMarker(int index);
    /// -1 for none.
    int GetCurrentTimeMarker() const { return mValues.currentTimeMarker; }
    void RemoveAllTimeMarkers();

    /// Copies all but the span of the time line.
    KNyxGlobalTimeSettings& operator=(const KNyxGlobalTimeSettings& other)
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
        KTime::ETimeMode timeMode = KTime::eFrames30;
        double customFrameRate = 0; // 0 for none of its own
        KTime::ETimeProtocol timeProtocol = KTime::eFrameCount;
        ESnapOnFrameMode snapOnFrameMode = eNoSnap;
        std::deque<KNyxTimeMarker> timeMarkers;
        int currentTimeMarker = -1;
    };

    KNyxGlobalTimeSettings();

    KValues mValues;
    KTimeSpan mTimelineSpan{0, KTime::kTicksPerSecond};
    KError mError;
};

} // namespace nyxsdk_cm_infra
