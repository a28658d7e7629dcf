#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/vts/export.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_data.h"

// Motion in VTS is sampled: a key for each frame, in the axes and units of the file. Rotations are steps
// from the last key, not angles.

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

constexpr double kTiny = 1e-5;
constexpr double kTargetDistance = 10; // of a node that has no target

/// What moves the property in the file; null for nothing.
KFCurveNode* FindChannel(const KExport& state, const KNyxProperty& property)
{
    const auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
    const KNyxTakeNode* take = state.options.animation && object ? FindShownTake(*object) : nullptr;
    KFCurveNode* channel = take ? take->FindChannel(property) : nullptr;
    return channel && channel->KeyGetCount(true) > 0 ? channel : nullptr;
}

/// A number over time.
struct KChannel
{
    KChannel(const KFCurve* curve = nullptr, double constant = 0)
        : curve(curve && curve->KeyGetCount() > 0 ? curve : nullptr), constant(constant)
    {}
    KChannel(const KExport& state, KNumberProperty& property) : KChannel(nullptr, property.Get())
    {
        if (const KFCurveNode* channel = FindChannel(state, property))
            curve = channel->FCurveGet();
    }
    double operator()(KTime time) { return curve ? curve->Evaluate(time, &lastKey) : constant; }

    const KFCurve* curve;
    double constant;
    int lastKey = 0;
};

struct KChannels
{
    KChannels(KChannel x, KChannel y, KChannel z) : channels{x, y, z} {}
    KChannels(const KExport& state, KVectorProperty& property)
        : node(FindChannel(state, property)), constant(property.Get())
    {}
    KNyxVector4 operator()(KTime time)
    {
        if (!node)
            return constant + KNyxVector4(channels[0](time), channels[1](time), channels[2](time));
        // Between the keys of a rotation, its angles depend on each other.
        KChannelValues values(*node);
        std::copy_n(&constant[0], 3, &values[0]);
        node->GeneralEvaluate(values, time, &lastKey);
        return {values[0], values[1], values[2]};
    }
    bool HasKeys() const { return node; }

    KChannel channels[3];
    KFCurveNode* node = nullptr;
    KNyxVector4 constant{0, 0, 0};
    int lastKey = 0;
};

/// A node's local transform, with its limits, pivots, offsets and further rotations worked in.
struct KSample
{
    KNyxXMatrix GetMatrix() const
    {
        KNyxXMatrix matrix;
        KgeMatrixScaleRows(matrix, rotation, scaling);
        KgeMatrixSetT(matrix, translation);
        return matrix;
    }

    KNyxVector4 translation;
    KNyxXMatrix rotation;
    KNyxVector4 scaling;
};

struct KSampler
{
    KSampler(const KExport& state, KNyxNode& node)
        : node(node), above(state.GetPlaceAbove(node)), t(state, node.LclTranslation),
          r(state, node.LclRotation), s(state, node.LclScaling)
    {}

    KSample operator()(KTime time)
    {
        const KQZTransform& transform = KNyxNode_internal::KNyxNodeData::GetTransform(node).mTransform;
        KgeTVector moved, scaled, translation;
        transform.GetTranslationLimit().Apply(moved, KgeTVector(t(time)));
        transform.GetScalingLimit().Apply(scaled, KgeTVector(s(time)));
        KNyxVector4 angles = r(time);
        KNyxNode_internal::LimitRotation(angles, transform,
                                         node.GetUseRotationSpaceForLimitOnly(KNyxNode::eSourceSet));

        KgeRMatrix rotation;
        transform.DoF2LRM(rotation, KgeRVector(angles));
        transform.DoF2LT(translation, moved, rotation, KgeSMatrix(scaled.x, scaled.y, scaled.z));
        KSample sample{above.skew.MultT({translation.x, translation.y, translation.z}),
                       {},
                       {scaled.x, scaled.y, scaled.z}};
        KgeMatrixSetR(sample.rotation, rotation);
        // Readers mirror the turn as well, so it goes the other way.
        for (int i = 0; i < 3 && node.InheritType.Get() == eRrSs; ++i) {
            for (int j = 0; j < 3; ++j)
                sample.rotation[i][j] *= above.mirroring[i] * above.mirroring[j];
        }
        return sample;
    }

    const KNyxNode& node;
    const KPlace above;
    KChannels t, r, s;
};

/// From a node's parent to a point along one of the node's axes. As that point scales with the parent, it may
/// lie in another direction there.
KNyxVector4 GetPointAhead(const KExport& state, KNyxNode& node, KTime time, const KSample& sample, int axis,
                          double distance)
{
    KNyxVector4 direction = sample.rotation.GetRow(axis);
    if (KNyxNode* parent = node.GetParent()) {
        KNyxXMatrix above =
            GetGlobalMatrix(state, *parent, time) * InvertScaled(state.GetPlaceAbove(node).skew);
        KgeMatrixSetT(above, 0, 0, 0);
        KNyxVector4 seen = InvertScaled(above).MultT(GetGlobalMatrix(state, node, time).GetRow(axis));
        seen.Normalize();
        if (!Flattens(above) && seen.SquareLength() > 0)
            direction = seen;
    }
    return sample.translation + direction * distance;
}

/// The loop of all tracks: sets the headers, and calls the function with each frame and its time.
template <class Function>
bool ForEachFrame(uint32_t count, std::initializer_list<keyheadervts*> tracks, Function function)
{
    for (uint32_t frame = 0; frame < count; ++frame) {
        for (keyheadervts* keys : tracks)
            keys[frame] = {frame, eHasTension | eHasContinuity | eHasBias, 0, 0, 0, 0, 0};
        function(frame, GetFrameTime(int(frame)));
    }
    return true;
}

/// No key is (0, 0, 0), which readers could not undo. The last value takes its place.
pointvts ToScaleKey(const KNyxVector4& s, float ifNothing)
{
    const bool isNothing = std::fabs(s[0]) < kTiny && std::fabs(s[1]) < kTiny && std::fabs(s[2]) < kTiny;
    return isNothing ? pointvts{ifNothing, ifNothing, ifNothing}
                     : pointvts{float(s[0]), float(s[2]), float(s[1])};
}

/// In degrees, from the up direction that a camera gets when it is aimed to its own.
double GetBank(const KNyxXMatrix& global)
{
    const KNyxVector4 ahead = global.GetRow(0), up = global.GetRow(1);
    KNyxVector4 side = ahead.CrossProduct({0, 1, 0});
    if (side.SquareLength() <= 1e-12 * ahead.SquareLength()) // looks straight up or down
        side = ahead.CrossProduct({0, 0, 1});
    KNyxVector4 aimedUp = side.CrossProduct(ahead);
    side.Normalize();
    aimedUp.Normalize();
    return Atan2Deg(-up.DotProduct(side), up.DotProduct(aimedUp));
}

/// Turns rotations into the steps between them.
class KRotationSteps
{
public:
    kfrotkeyvts operator()(const KNyxXMatrix& rotation)
    {
        KNyxXMatrix step;
        KgeRMatrixTranspose(step, std::exchange(mLast, rotation));
        double q[4];
        KgeMatrixToQuaternion(q, rotation * step);
        KgeQuaternionScale(q, q, q[3] < 0 ? -1 : 1); // the short way
        const double sine = KgeVectorLength(q);
        if (sine < 1e-12)
            return {0, -1, 0, 0};
        const pointvts axis = ToFile({q[0] / sine, q[1] / sine, q[2] / sine});
        return {float(-2 * std::atan2(sine, q[3])), axis.x, axis.y, axis.z};
    }

private:
    KNyxXMatrix mLast;
};

/// The horizontal angle, whatever the camera's mode goes by.
auto SampleFieldOfView(const KExport& state, KNyxCamera& camera)
{
    const auto mode = camera.GetApertureMode();
    KChannel channel(state, mode == KNyxCamera::eHorizontalAndVertical ? camera.FieldOfViewX
                            : mode == KNyxCamera::eFocalLength         ? camera.FocalLength
                                                                       : camera.FieldOfView);
    const double aspect = camera.FilmWidth.Get() / camera.FilmHeight.Get() * camera.FilmSqueezeRatio.Get();
    return [=, &camera](KTime time) mutable {
        const double value = channel(time);
        if (mode == KNyxCamera::eHorizontal || mode == KNyxCamera::eHorizontalAndVertical)
            return value;
        return mode == KNyxCamera::eFocalLength
                   ? camera.ComputeFieldOfView(value)
                   : 2 * std::atan(std::tan(value * kDegToRad / 2) * aspect) * kRadToDeg;
    };
}

uint32_t CountFrames(const KExport& state, KNyxNode& node)
{
    return state.options.animation ? uint32_t(state.GetPlan(node).frameCount) : 1;
}

uint32_t CountTargetFrames(const KExport& state, KNyxNode& node)
{
    KNyxNode* target = node.GetTarget();
    return CountFrames(state, target ? *target : node);
}

/// Readers scale a node by those above after it is turned, the scene usually before. The points of a mesh
/// make up for that as it is at time 0. So turns at that time count only where the scaling comes later.
void NoteTurns(KExport& state, const KNyxNode& node, const kfmeshvts& motion)
{
    const auto above = state.unevenNodes.find(&node);
    const auto isTurn = [](const kfrotkeyvts& step) { return step.angle != 0; };
    const auto isUneven = [first = motion.scales[0]](const pointvts& s) { // or mirrored later than at time 0
        return IsUneven({s.x * first.x, s.y * first.y, s.z * first.z});
    };
    if (above == state.unevenNodes.end()) {
        if (std::any_of(motion.scales, motion.scales + motion.nsclkeys, isUneven))
            state.unevenNodes.emplace(&node, isUneven(motion.scales[0]));
    } else if (node.InheritType.Get() == eRrSs &&
               std::any_of(motion.rotations + above->second, motion.rotations + motion.nrotkeys, isTurn)) {
        state.skewedNodes.Add(node.GetName(), &node);
    }
}

/// False for a record that could not be made.
template <class Motion>
bool SetNames(const KExport& state, KNyxNode& node, const KRecord<Motion>& motion)
{
    if (!motion || errorpendingvts)
        return false;
    CopyName(motion->name, state.GetPlan(node).name.View());
    CopyName(motion->parent, state.GetParentReference(node).View());
    return true;
}

/// The positions of a node without a target are left to the caller.
template <class Motion>
void SetTarget(const KExport& state, KNyxNode& node, Motion& motion)
{
    KNyxNode* const target = node.GetTarget();
    CopyName(motion.tparent, state.GetParentReference(target ? *target : node).View());
    KSampler sample(state, target ? *target : node);
    ForEachFrame(motion.ntposkeys, {motion.tposkeys}, [&](uint32_t i, KTime time) {
        if (target)
            motion.tpositions[i] = ToFile(sample(time).translation);
    });
}

} // namespace

const KNyxTakeNode* vts::FindShownTake(const KNyxTakeNodeContainer& object)
{
    if (object.HasOnlyNewTake())
        return nullptr;
    const KNyxTakeNode* take = object.FindTakeNode(nullptr);
    return take ? take : object.GetCurrentTakeNode();
}

KPlace vts::GetPlace(const KExport& state, KNyxNode& node)
{
    KSampler sampler(state, node);
    const KSample sample = sampler(0);
    KPlace place = sampler.above;
    place.matrix = place.matrix * sample.GetMatrix();
    place.skew.SetIdentity();
    place.isScaled |= !(sample.scaling == KNyxVector4(1, 1, 1));
    for (int i = 0; i < 3; ++i)
        place.mirroring[i] *= sample.scaling[i] < 0 ? -1 : 1;
    if (sampler.r.HasKeys() || sampler.s.HasKeys())
        place.turnCount = std::max(place.turnCount, state.GetPlan(node).frameCount);
    return place;
}

bool vts::IsTurnedOrScaled(const KExport& state, KNyxNode& node)
{
    KSampler sampler(state, node);
    const KSample first = sampler(0);
    return sampler.r.HasKeys() || sampler.s.HasKeys() ||
           KgeAMatrixCompare(first.rotation, KNyxXMatrix(), 1e-9) ||
           KgeVectorCompare(first.scaling, KNyxVector4(1, 1, 1), 1e-9);
}

KNyxXMatrix vts::GetLocalMatrix(const KExport& state, KNyxNode& node)
{
    return KSampler(state, node)(0).GetMatrix();
}

KNyxXMatrix vts::GetGlobalMatrix(const KExport& state, KNyxNode& node, KTime time, EAim aim)
{
    return state.options.animation
               ? node.GetGlobalFromCurrentTake(time, KNyxNode::eSourceSet, aim == eAtTarget)
               : node.GetGlobalFromDefaultTake(KNyxNode::eSourceSet, aim == eAtTarget);
}

kfmeshvts* KNyxWriterVTS::ConvMeshNodeNYtoVTS(KNyxNode* node)
{
    if (!node)
        return nullptr;
    const uint32_t count = CountFrames(*mExport, *node);
    KRecord<kfmeshvts> m;
    InitObjectMotionvts(m.Out(), count, count, count);
    if (!SetNames(*mExport, *node, m))
        return nullptr;
    if (const auto pivot = mExport->pivots.find(node); pivot != mExport->pivots.end())
        m->pivot = pivot->second;
    KSampler sampler(*mExport, *node);
    KRotationSteps step;
    ForEachFrame(count, {m->poskeys, m->rotkeys, m->sclkeys}, [&](uint32_t i, KTime time) {
        const KSample sample = sampler(time);
        m->positions[i] = ToFile(sample.translation);
        m->rotations[i] = step(sample.rotation);
        m->scales[i] = ToScaleKey(sample.scaling, float(kTiny));
    });
    NoteTurns(*mExport, *node, *m);
    return m.Take();
}

kfomnivts* KNyxWriterVTS::ConvOmnilightNodeNYtoVTS(KNyxNode* node)
{
    KNyxLight* light = node ? node->GetLight() : nullptr; // a host may end it meanwhile
    if (!light)
        return nullptr;
    const uint32_t count = CountFrames(*mExport, *node);
    KRecord<kfomnivts> m;
    InitOmnilightMotionvts(m.Out(), count, count);
    if (!SetNames(*mExport, *node, m))
        return nullptr;
    KSampler sampler(*mExport, *node);
    KChannels color(*mExport, light->Color);
    ForEachFrame(count, {m->poskeys, m->colkeys}, [&](uint32_t i, KTime time) {
        m->positions[i] = ToFile(sampler(time).translation);
        m->colors[i] = ToColor(color(time));
    });
    return m.Take();
}

kfspotvts* KNyxWriterVTS::ConvSpotlightNodeNYtoVTS(KNyxNode* node)
{
    KNyxLight* light = node ? node->GetLight() : nullptr; // a host may end it meanwhile
    if (!light)
        return nullptr;
    const uint32_t count = CountFrames(*mExport, *node);
    KRecord<kfspotvts> m;
    InitSpotlightMotionvts(m.Out(), count, count, count, count, 1, CountTargetFrames(*mExport, *node));
    if (!SetNames(*mExport, *node, m))
        return nullptr;
    SetTarget(*mExport, *node, *m);
    CreateVTSScalarDataFromTCB(m->rollkeys, m->rolls, nullptr, 1);
    KSampler sampler(*mExport, *node);
    KChannels color(*mExport, light->Color);
    KChannel cone(*mExport, light->ConeAngle);
    const bool isFree = !node->GetTarget();
    ForEachFrame(count, {m->poskeys, m->colkeys, m->hotkeys, m->fallkeys}, [&](uint32_t i, KTime time) {
        const KSample sample = sampler(time);
        m->positions[i] = ToFile(sample.translation);
        m->colors[i] = ToColor(color(time));
        m->hotspots[i] = m->falloffs[i] = float(cone(time));
        if (isFree)
            m->tpositions[i] = ToFile(GetPointAhead(*mExport, *node, time, sample, 1, -kTargetDistance));
    });
    return m.Take();
}

kfcameravts* KNyxWriterVTS::ConvCameraNodeNYtoVTS(KNyxNode* node)
{
    KNyxCamera* camera = node ? node->GetCamera() : nullptr;
    if (!camera)
        return nullptr;
    const uint32_t count = CountFrames(*mExport, *node);
    KRecord<kfcameravts> m;
    InitCameraMotionvts(m.Out(), count, count, count, CountTargetFrames(*mExport, *node));
    if (!SetNames(*mExport, *node, m))
        return nullptr;
    SetTarget(*mExport, *node, *m);
    KSampler sampler(*mExport, *node);
    auto fieldOfView = SampleFieldOfView(*mExport, *camera);
    KChannel roll(*mExport, camera->Roll);
    const bool isFree = !node->GetTarget();
    const bool isMirrored = !isFree && !(sampler.above.mirroring == KNyxVector4(1, 1, 1));
    ForEachFrame(count, {m->poskeys, m->fovkeys, m->rollkeys}, [&](uint32_t i, KTime time) {
        const KSample sample = sampler(time);
        m->positions[i] = ToFile(sample.translation);
        m->fovs[i] = float(fieldOfView(time));
        const double bank = GetBank(GetGlobalMatrix(*mExport, *node, time, eAtTarget));
        // What mirrors the axes of a camera that looks at a target does not turn it over.
        m->rolls[i] = float((isMirrored ? std::remainder(bank, 180) : bank) + roll(time));
        if (isFree)
            m->tpositions[i] = ToFile(GetPointAhead(*mExport, *node, time, sample, 0, kTargetDistance));
    });
    return m.Take();
}

bool KNyxWriterVTS::CreateVTSTransDataFromTCB(keyheadervts* keys, pointvts* values, KFCurve* x, KFCurve* y,
                                              KFCurve* z, uint32_t count)
{
    KChannels t(x, y, z);
    return ForEachFrame(count, {keys}, [&](uint32_t i, KTime time) { values[i] = ToFile(t(time)); });
}

bool KNyxWriterVTS::CreateVTSRotDataFromTCB(keyheadervts* keys, kfrotkeyvts* values, KFCurve* x, KFCurve* y,
                                            KFCurve* z, uint32_t count)
{
    KChannels r(x, y, z);
    KRotationSteps step;
    return ForEachFrame(count, {keys}, [&](uint32_t i, KTime time) {
        values[i] = step(KNyxXMatrix({0, 0, 0}, r(time), {1, 1, 1}));
    });
}

bool KNyxWriterVTS::CreateVTSScaleDataFromTCB(keyheadervts* keys, pointvts* values, KFCurve* x, KFCurve* y,
                                              KFCurve* z, uint32_t count)
{
    KChannels s(x, y, z);
    return ForEachFrame(count, {keys}, [&](uint32_t i, KTime time) { values[i] = ToScaleKey(s(time), 1); });
}

bool KNyxWriterVTS::CreateVTSColorDataFromTCB(keyheadervts* keys, fcolorvts* values, KFCurve* r, KFCurve* g,
                                              KFCurve* b, uint32_t count)
{
    KChannels color(r, g, b);
    return ForEachFrame(count, {keys}, [&](uint32_t i, KTime time) { values[i] = ToColor(color(time)); });
}

bool KNyxWriterVTS::CreateVTSScalarDataFromTCB(keyheadervts* keys, float* values, KFCurve* curve,
                                               uint32_t count)
{
    KChannel channel(curve);
    return ForEachFrame(count, {keys}, [&](uint32_t i, KTime time) { values[i] = float(channel(time)); });
}

} // namespace nyxsdk_cm_infra
