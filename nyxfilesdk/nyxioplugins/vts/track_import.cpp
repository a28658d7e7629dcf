#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/filters/rotation_filters.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/math/exact_angles.h"
#include "nyxfilesdk/nyxioplugins/vts/import.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <numbers>

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

/// How a kind of track is treated.
struct KTrackKind
{
    int channelCount;
    double defaultValue;
    bool isRotation = false;
};
constexpr KTrackKind kPosition = {3, 0}, kRotation = {3, 0, true}, kFactors = {3, 1}, kOpening = {1, 45},
                     kRoll = {1, 0};

/// For the filter: a ten-thousandth of the widest channel, as far as its numbers tell values apart.
double GetPrecision(std::span<KFCurve* const> curves)
{
    constexpr double kMost = 1, kShare = 1e-4, kNoise = 1e-6;
    double precision = 0;
    for (const KFCurve* curve : curves) {
        float low = curve->KeyGetValue(0), high = low;
        for (int i = 1; i < curve->KeyGetCount(); ++i) {
            low = std::min(low, curve->KeyGetValue(i));
            high = std::max(high, curve->KeyGetValue(i));
        }
        precision = std::max(
            {precision, (double(high) - low) * kShare, std::max(std::fabs(low), std::fabs(high)) * kNoise});
    }
    return std::min(precision, kMost);
}

void Filter(const KImport& import, const KTrackKind& kind, KFCurve** curves)
{
    if (kind.isRotation) {
        KFCurveFilterUnroll unroll;
        unroll.SetQualityTolerance(0.25);
        unroll.SetTestForPath(true);
        unroll.Apply(curves, kind.channelCount);
    }
    if (import.options.filter) {
        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(GetPrecision({curves, size_t(kind.channelCount)}));
        reducer.Apply(curves, kind.channelCount);
    }
}

/// The function is called once for each key that is kept, in order, and gives its channels.
template <class Value, class Function>
bool ImportTrack(const KImport& import, KNyxProperty& property, const KTrackKind& kind, uint32_t count,
                 const keyheadervts* keys, const Value* values, Function getChannels)
{
    const double fill = kind.defaultValue;
    KNyxVector4 value = values ? getChannels(values[0]) : KNyxVector4(fill, fill, fill);
    kind.channelCount == 1 ? property.Set(value[0]) : property.Set(ToTriple(value));
    if (count == 0 || !keys || !values || !import.options.animation || !property.GetKFCurveNode(true))
        return true;

    KFCurve* curves[3] = {};
    std::optional<KFCurveModification> modifications[3];
    for (int i = 0; i < kind.channelCount; ++i) {
        curves[i] = property.GetKFCurve(kind.channelCount == 1 ? nullptr : kAxes[i]);
        if (!curves[i])
            return true;
        modifications[i].emplace(*curves[i]);
        curves[i]->KeyClear(); // two nodes of one name share their light or camera
        if (!curves[i]->InitBuffers(int(count)))
            throw std::bad_alloc();
    }
    bool isFinite = true;
    for (int k = 0, slot = 0, last = INT_MIN; k < int(count); ++k) {
        const keyheadervts& key = keys[k];
        if (int(key.frame) <= last)
            continue;
        last = int(key.frame);
        if (k > 0)
            value = getChannels(values[k]);
        const float tension = key.flags & eHasTension ? key.tension : 0;
        const float continuity = key.flags & eHasContinuity ? key.continuity : 0;
        const float bias = key.flags & eHasBias ? key.bias : 0;
        for (int i = 0; i < kind.channelCount; ++i) {
            curves[i]->KeySetTCB(slot, GetFrameTime(last), float(value[i]), tension, continuity, bias);
            isFinite &= std::isfinite(float(value[i]) + tension + continuity + bias);
        }
        ++slot;
    }
    for (auto& modification : modifications)
        modification.reset();
    if (isFinite)
        Filter(import, kind, curves);
    return true;
}

KNyxVector4 AsChannel(float value) { return {value, 0, 0}; }

/// Calls the function with each node of the kind.
template <class Function>
bool ForEachNode(const KImport& import, uint32_t kind, Function function)
{
    for (const KImport::KNode& entry : import.nodes) {
        KMemoryReserve::Checkpoint();
        if (entry.kind == kind && entry.node)
            function(entry);
    }
    return true;
}

/// A track without keys takes the value of the object's record.
template <class Value, class Record>
const Value* ValuesOr(const Value* values, const Record* record, Value Record::*member)
{
    return values || !record ? values : &(record->*member);
}

template <class Motion>
const lightvts* ImportLight(KNyxReaderVTS& reader, const KImport::KNode& entry, const Motion& m)
{
    const lightvts* light = entry.object ? entry.object->light.Get() : nullptr;
    reader.CreateTransDataFromVTSAnim(entry.node, m.nposkeys, m.poskeys,
                                      ValuesOr(m.positions, light, &lightvts::pos));
    reader.CreateColorDataFromVTSAnim(entry.node, m.ncolkeys, m.colkeys,
                                      ValuesOr(m.colors, light, &lightvts::color));
    if (KNyxLight* attribute = entry.node->GetLight(); attribute && light) { // unless a host has ended it
        attribute->Intensity.Set(100.0 * light->multiplier);
        attribute->CastLight.Set(!light->dloff);
    }
    return light;
}

} // namespace

bool KNyxReaderVTS::CreateTransDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                               const pointvts* values)
{
    return !node || ImportTrack(*mImport, node->LclTranslation, kPosition, count, keys, values,
                                [&](const pointvts& p) { return ToScene(p) * mImport->GetLengthFactor(); });
}

bool KNyxReaderVTS::CreateRotDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                             const kfrotkeyvts* values)
{
    // Each key is the step from the one before it.
    KNyxQuaternion sum(0, 0, 0, 1);
    const auto addStep = [&](const kfrotkeyvts& key) {
        double step[4];
        KgeVectorNormalize(step, ToScene(pointvts{key.x, key.y, key.z}));
        KgeVectorScale(step, step, SinCos(-0.5 * key.angle, step[3]));
        KgeQuaternionMult(sum, step, sum);
        KgeQuaternionNormalize(sum, sum);
        KNyxXMatrix matrix;
        matrix.SetQ(sum);
        return GetExactR(matrix);
    };
    return !node || ImportTrack(*mImport, node->LclRotation, kRotation, count, keys, values, addStep);
}

bool KNyxReaderVTS::CreateScaleDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                               const pointvts* values)
{
    return !node || ImportTrack(*mImport, node->LclScaling, kFactors, count, keys, values,
                                [](const pointvts& s) { return KNyxVector4(s.x, s.z, s.y); });
}

bool KNyxReaderVTS::CreateColorDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                               const fcolorvts* values)
{
    return node && (node->GetLight() || node->GetMarker()) &&
           ImportTrack(*mImport, node->GetNodeAttribute()->Color, kFactors, count, keys, values,
                       [](const fcolorvts& color) { return ToScene(color); });
}

bool KNyxReaderVTS::CreateScalarDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                                const float* values)
{
    return !node || !node->GetLight() ||
           ImportTrack(*mImport, node->GetLight()->ConeAngle, kOpening, count, keys, values, AsChannel);
}

bool KNyxReaderVTS::CreateFOVDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                             const float* values)
{
    return !node || !node->GetCamera() ||
           ImportTrack(*mImport, node->GetCamera()->FieldOfView, kOpening, count, keys, values, AsChannel);
}

bool KNyxReaderVTS::CreateRollDataFromVTSAnim(KNyxNode* node, uint32_t count, const keyheadervts* keys,
                                              const float* values)
{
    return !node || !node->GetCamera() ||
           ImportTrack(*mImport, node->GetCamera()->Roll, kRoll, count, keys, values, AsChannel);
}

bool KNyxReaderVTS::ImportMeshAnim()
{
    return ForEachNode(*mImport, OBJECT_NODE_TAG, [&](const KImport::KNode& entry) {
        const kfmeshvts& m = *entry.mesh;
        CreateTransDataFromVTSAnim(entry.node, m.nposkeys, m.poskeys, m.positions);
        CreateRotDataFromVTSAnim(entry.node, m.nrotkeys, m.rotkeys, m.rotations);
        CreateScaleDataFromVTSAnim(entry.node, m.nsclkeys, m.sclkeys, m.scales);
        if (!mImport->options.animation)
            return;
        if (m.nmorphkeys > 0)
            mImport->morphTracks.Add(entry.node->GetName());
        if (m.nhidekeys > 0)
            mImport->hideTracks.Add(entry.node->GetName());
        const auto isWide = [](const kfrotkeyvts& key) {
            return std::fabs(key.angle) > std::numbers::pi + 1e-5;
        };
        if (m.nrotkeys > 1 && std::any_of(m.rotations + 1, m.rotations + m.nrotkeys, isWide))
            mImport->wideTurns.Add(entry.node->GetName());
    });
}

bool KNyxReaderVTS::ImportOmnilightAnim()
{
    return ForEachNode(*mImport, LIGHT_NODE_TAG,
                       [&](const KImport::KNode& entry) { ImportLight(*this, entry, *entry.omni); });
}

bool KNyxReaderVTS::ImportSpotlightAnim()
{
    return ForEachNode(*mImport, SPOTLIGHT_NODE_TAG, [&](const KImport::KNode& entry) {
        const kfspotvts& m = *entry.spot;
        const lightvts* light = ImportLight(*this, entry, m);
        const spotlightvts* spot = light ? light->spot : nullptr;
        CreateScalarDataFromVTSAnim(entry.node, m.nhotkeys, m.hotkeys,
                                    ValuesOr(m.hotspots, spot, &spotlightvts::hotspot));
        CreateTransDataFromVTSAnim(entry.target, m.ntposkeys, m.tposkeys,
                                   ValuesOr(m.tpositions, spot, &spotlightvts::target));
    });
}

bool KNyxReaderVTS::ImportCameraAnim()
{
    return ForEachNode(*mImport, CAMERA_NODE_TAG, [&](const KImport::KNode& entry) {
        const kfcameravts& m = *entry.camera;
        const cameravts* camera = entry.object ? entry.object->camera.Get() : nullptr;
        CreateTransDataFromVTSAnim(entry.node, m.nposkeys, m.poskeys,
                                   ValuesOr(m.positions, camera, &cameravts::pos));
        CreateFOVDataFromVTSAnim(entry.node, m.nfovkeys, m.fovkeys,
                                 ValuesOr(m.fovs, camera, &cameravts::fov));
        CreateRollDataFromVTSAnim(entry.node, m.nrollkeys, m.rollkeys,
                                  ValuesOr(m.rolls, camera, &cameravts::roll));
        CreateTransDataFromVTSAnim(entry.target, m.ntposkeys, m.tposkeys,
                                   ValuesOr(m.tpositions, camera, &cameravts::target));
    });
}

} // namespace nyxsdk_cm_infra
