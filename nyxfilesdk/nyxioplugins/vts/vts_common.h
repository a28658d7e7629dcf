#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/nyxioplugins/common/notices.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

// What the reader and the writer of VTS files share.
namespace vts
{

constexpr double kCentimetresPerInch = 2.54;
constexpr const char* kReferenceNodeName = "Nyx_Root";
constexpr const char* kDummyName = "$$$DUMMY"; // each node without an object is an instance of this
constexpr const char* kTargetSuffix = ".Target";
/// In the header of the keyframer. In our older files, which lack it, nodes inherit scaling as they usually
/// do in a scene.
constexpr const char* kFileMark = "Nyx";
constexpr int kShadowMapSize = 500, kRayBias = 3; // in all of our files
constexpr const char* kAxes[] = {"X", "Y", "Z"};
enum ETiling : int32_t { eTile = 1, eDecal = 2 };
enum EKeyFlags : uint16_t { eHasTension = 1, eHasContinuity = 2, eHasBias = 4 };

/// Keys count thirty frames a second, whatever the time mode is.
inline KTime GetFrameTime(int frame)
{
    KTime time;
    time.SetTime(0, 0, 0, frame, 0, KTime::eFrames30);
    return time;
}

/// Or mirrored. Below such a scaling, plain matrices differ from how nodes usually inherit.
inline bool IsUneven(const pointvts& scaling)
{
    const auto [low, high] = std::minmax({scaling.x, scaling.y, scaling.z});
    return !(high - low <= 1e-5 * low); // the numbers of a file are rounded
}

// In a scene y is up, in a file z.
inline KNyxVector4 ToScene(const pointvts& p) { return {p.x, p.z, -p.y, 0}; }
inline pointvts ToFile(const KNyxVector4& p) { return {float(p[0]), float(-p[2]), float(p[1])}; }
inline KNyxVector4 ToScene(const fcolorvts& color) { return {color.r, color.g, color.b}; }
inline fcolorvts ToColor(const KNyxVector4& c) { return {float(c[0]), float(c[1]), float(c[2])}; }
inline nyxVectorTemplate3<double> ToTriple(const KNyxVector4& v) { return {v[0], v[1], v[2]}; }

// clang-format off
inline void Release(databasevts** record)   { ReleaseDatabasevts(record); }
inline void Release(meshsetvts** record)    { ReleaseMeshSetvts(record); }
inline void Release(backgroundvts** record) { ReleaseBackgroundvts(record); }
inline void Release(materialvts** record)   { ReleaseMaterialvts(record); }
inline void Release(meshvts** record)       { ReleaseMeshvts(record); }
inline void Release(lightvts** record)      { ReleaseLightvts(record); }
inline void Release(cameravts** record)     { ReleaseCameravts(record); }
inline void Release(kfmeshvts** record)     { ReleaseObjectMotionvts(record); }
inline void Release(kfomnivts** record)     { ReleaseOmnilightMotionvts(record); }
inline void Release(kfspotvts** record)     { ReleaseSpotlightMotionvts(record); }
inline void Release(kfcameravts** record)   { ReleaseCameraMotionvts(record); }
// clang-format on

/// Owns a record of the toolkit.
template <class Record>
class KRecord
{
public:
    explicit KRecord(Record* record = nullptr) : mRecord(record) {}
    KRecord(KRecord&& other) noexcept : mRecord(other.Take()) {}
    ~KRecord() { Reset(); }

    Record* Get() const { return mRecord; }
    operator Record*() const { return mRecord; }
    Record* operator->() const { return mRecord; }
    /// For the toolkit to fill.
    Record** Out() { return &mRecord; }
    Record* Take() { return std::exchange(mRecord, nullptr); }
    void Reset()
    {
        if (Record* record = Take())
            Release(&record);
    }

private:
    Record* mRecord;
};

} // namespace vts

} // namespace nyxsdk_cm_infra
