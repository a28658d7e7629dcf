#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"

// The current take: curves key by key, and the matrices of nodes frame by frame.

namespace nyxsdk_cm_infra
{
namespace
{

using Output = KColladaOutput;

constexpr uint64_t kMostSamples = 10'000'000;
constexpr uint64_t kMostChecks = 10'000;                       // of one chain
constexpr uint64_t kBlur = KTime::kTicksPerSecond / 1'000'000; // of times in a file
constexpr KTime kStepTime = KTime::kTicksPerSecond / 50'000;
constexpr int kWhole = -1;

/// What a node must have for a channel's target to exist.
enum ENeed { eChain, eNode, eLight, eSpot, eTwoAngles, eHorizontal, eVertical, eFocalLength };

struct KChannel
{
    ENeed need;
    const char* property; // of the node, and from eLight on of its attribute
    int axis;
    const char* sid;
    const char* member;
    double divisor;
};

// clang-format off
constexpr KChannel kChannels[] = {
    {eChain,       "Lcl Translation",     0,      "translate",  "X",     1},
    {eChain,       "Lcl Translation",     1,      "translate",  "Y",     1},
    {eChain,       "Lcl Translation",     2,      "translate",  "Z",     1},
    {eChain,       "Lcl Rotation",        0,      "rotateX",    "ANGLE", 1},
    {eChain,       "Lcl Rotation",        1,      "rotateY",    "ANGLE", 1},
    {eChain,       "Lcl Rotation",        2,      "rotateZ",    "ANGLE", 1},
    {eChain,       "Lcl Scaling",         0,      "scale",      "X",     1},
    {eChain,       "Lcl Scaling",         1,      "scale",      "Y",     1},
    {eChain,       "Lcl Scaling",         2,      "scale",      "Z",     1},
    {eNode,        "Visibility",          kWhole, "visibility", "",      1},
    {eLight,       KNyxLight::sColor,     0,      "color",      "R",     1},
    {eLight,       KNyxLight::sColor,     1,      "color",      "G",     1},
    {eLight,       KNyxLight::sColor,     2,      "color",      "B",     1},
    {eLight,       KNyxLight::sIntensity, kWhole, "intensity",  "",      kColladaPercent},
    {eSpot,        KNyxLight::sConeAngle, kWhole, "angle",      "",      1},
    {eTwoAngles,   "FieldOfViewX",        kWhole, "xfov",       "",      1},
    {eTwoAngles,   "FieldOfViewY",        kWhole, "yfov",       "",      1},
    {eHorizontal,  "FieldOfView",         kWhole, "xfov",       "",      1},
    {eVertical,    "FieldOfView",         kWhole, "yfov",       "",      1},
    {eFocalLength, "FocalLength",         kWhole, "xfov",       "",      1},
};
// clang-format on

std::optional<ENeed> GetAngles(const KNyxCamera* camera)
{
    if (!camera || camera->CameraProjectionType.Get() == KNyxCamera::eOrthogonal)
        return {};
    switch (camera->GetApertureMode()) {
    case KNyxCamera::eHorizontalAndVertical:
        return eTwoAngles;
    case KNyxCamera::eVertical:
        return eVertical;
    case KNyxCamera::eFocalLength:
        return eFocalLength;
    default:
        return eHorizontal;
    }
}

// The seconds that a key's tangents reach over.

double GetLeftReach(const KFCurve& curve, int key)
{
    return curve.KeyGetLeftTangeantWeight(key) *
           GetSecondsBetween(curve.KeyGetTime(key - 1), curve.KeyGetTime(key));
}

double GetRightReach(const KFCurve& curve, int key)
{
    return curve.KeyGetRightTangeantWeight(key) *
           GetSecondsBetween(curve.KeyGetTime(key), curve.KeyGetTime(key + 1));
}

/// Then the angles between its keys are not those of the curves.
bool TurnsByQuaternions(const KNyxNode& node)
{
    const KFCurveNode* rotation = KNyxProperty(node.LclRotation).GetKFCurveNode();
    return rotation && (node.QuaternionInterpolate.Get() || rotation->GetUseQuaternion()) &&
           (KColladaFindKeys(node.LclRotation, 0) || KColladaFindKeys(node.LclRotation, 1) ||
            KColladaFindKeys(node.LclRotation, 2));
}

void ConvertFocalLengthCurve(KFCurve& angles, const KFCurve& lengths, const KNyxCamera& camera)
{
    const int count = lengths.KeyGetCount();
    if (!angles.InitBuffers(count))
        throw std::bad_alloc();
    auto isGiven = [&](int key) {
        return lengths.KeyGetInterpolation(key) == eInterpolationCubic &&
               (lengths.KeyGetTangeantMode(key) & eTangentUser);
    };
    for (int key = 0; key < count; ++key)
        angles.KeySet(key, lengths.KeyGetTime(key),
                      float(camera.ComputeFieldOfView(lengths.KeyGetValue(key))),
                      lengths.KeyGetInterpolation(key), isGiven(key) ? eTangentUser : eTangentAuto);
    for (int key = 0; key < count; ++key) {
        if (!isGiven(key))
            continue;
        auto convert = [&, value = double(lengths.KeyGetValue(key))](double slope, double reach) {
            return float(
                (camera.ComputeFieldOfView(value + slope * reach) - camera.ComputeFieldOfView(value)) /
                reach);
        };
        angles.KeySetBreak(key, true);
        if (key + 1 < count)
            angles.KeySetRightDerivative(
                key, convert(lengths.KeyGetRightDerivative(key), GetRightReach(lengths, key)));
        if (key > 0)
            angles.KeySetLeftDerivative(
                key, convert(lengths.KeyGetLeftDerivative(key), -GetLeftReach(lengths, key)));
    }
}

bool IsUneven(const KNyxVector4& scaling)
{
    const auto [low, high] = std::minmax({scaling[0], scaling[1], scaling[2]});
    return high - low > 1e-4 * std::abs(high); // files round it
}

} // namespace

const KFCurve* KColladaFindKeys(KNyxProperty property, int axis)
{
    constexpr const char* kAxes[] = {"X", "Y", "Z"};
    const KFCurve* curve = property.GetKFCurve(axis < 0 ? nullptr : kAxes[axis]);
    return curve && curve->KeyGetCount() > 0 ? curve : nullptr;
}

void KColladaExport::KInterval::AddKeys(const KNyxProperty& property)
{
    for (int axis = 0; axis < 3; ++axis) {
        if (const KFCurve* curve = KColladaFindKeys(property, axis))
            Add({curve->KeyGetTime(0), curve->KeyGetTime(curve->KeyGetCount() - 1)});
    }
}

uint64_t KColladaExport::GetTicks(const KInterval& interval)
{
    return uint64_t(interval.stop.Get()) - uint64_t(interval.start.Get());
}

/// Of the keys that the node's local matrix depends on.
std::vector<KTime> KColladaExport::ListKeyTimes(const KNode& node) const
{
    std::vector<KTime> times;
    auto add = [&](const KNyxProperty& property) {
        for (int axis = 0; axis < 3; ++axis) {
            const KFCurve* curve = KColladaFindKeys(property, axis);
            for (int key = 0; curve && key < curve->KeyGetCount(); ++key) {
                const KTime time = curve->KeyGetTime(key);
                // The file leads from sample to sample: one stands on each side of a step or a jump, but none
                // before 0 for the pose that nobody sees.
                const KTime before = AddTimes(time, KTime() - kStepTime);
                if (key > 0 && GetTicks({curve->KeyGetTime(key - 1), time}) <= kBlur)
                    times.back() = key > 1 || before > 0 || time < 0 ? before : time;
                else if (key > 0 && curve->KeyGetInterpolation(key - 1) == eInterpolationConstant)
                    times.push_back(curve->KeyGetConstantMode(key - 1) == eConstantNext
                                        ? AddTimes(curve->KeyGetTime(key - 1), kStepTime)
                                        : before);
                times.push_back(time);
            }
        }
    };
    auto addPlace = [&](const KNode& from) {
        add(from.node->LclTranslation);
        add(from.node->LclRotation);
        add(from.node->LclScaling);
    };
    addPlace(node);
    if (node.frame == KNode::eGlobal)
        addPlace(mNodes[0]);
    for (size_t i = node.parent; node.frame == KNode::eBothGlobals && !mNodes[i].scalingKeys.IsEmpty();
         i = mNodes[i].parent) {
        add(mNodes[i].node->LclScaling);
        if (mNodes[i].SkewsOthers())
            add(mNodes[i].node->LclRotation);
        if (i == 0)
            break;
    }
    for (KNyxNode* end : {node.node, node.node->GetTarget(), node.node->GetTargetUp()}) {
        const auto place = node.IsAimed() ? mNodePlaces.find(end) : mNodePlaces.end();
        for (size_t i = place == mNodePlaces.end() ? 0 : place->second; i != 0; i = mNodes[i].parent)
            addPlace(mNodes[i]);
    }
    return times;
}

/// One for each period, and the keys between them.
std::vector<KTime> KColladaExport::ListSampleTimes(const KNode& node, uint64_t period) const
{
    // Of two that the file could not tell apart, one is left out: never a key but for a later one.
    const uint64_t blur = std::min(kBlur, period / 2);
    auto isSame = [blur](KTime a, KTime b) { return GetTicks({std::min(a, b), std::max(a, b)}) <= blur; };
    std::vector<KTime> keys = ListKeyTimes(node);
    keys.push_back(node.keys.start);
    keys.push_back(node.keys.stop);
    std::ranges::sort(keys);
    keys.erase(keys.begin(), std::unique(keys.rbegin(), keys.rend(), isSame).base());

    std::vector<KTime> times;
    auto key = keys.begin();
    for (uint64_t i = 0; i <= GetTicks(node.keys) / period; ++i) {
        const KTime time(int64_t(uint64_t(node.keys.start.Get()) + i * period));
        while (key != keys.end() && (*key <= time || isSame(time, *key)))
            times.push_back(*key++);
        if (times.back() < time && !isSame(times.back(), time))
            times.push_back(time);
    }
    times.insert(times.end(), key, keys.end());
    return times;
}

// The plan

bool KColladaExport::PlanMotion()
{
    for (KNode& node : mNodes) {
        node.node->KNyxTakeNodeContainer::GetAnimationInterval(node.keys.start, node.keys.stop);
        node.placeKeys = node.keys;
        node.placeKeys.Add(mNodes[node.parent].placeKeys);
    }
    // A node is sampled over its own keys, its attribute's, and all those below it.
    for (auto node = mNodes.rbegin(); node != mNodes.rend(); ++node) {
        if (KNyxNodeAttribute* attribute = node->node->GetNodeAttribute())
            attribute->GetAnimationInterval(node->keys.start, node->keys.stop);
        mNodes[node->parent].keys.Add(node->keys);
    }
    for (KNode& node : mNodes) {
        InheritMotion(node);
        if (&node == mNodes.data())
            continue;
        PlanOwnJoint(node);
        if (!node.HasTransform())
            continue;
        node.hasMatrix =
            mSingleMatrix || !IsChainRight(node, {}) || (node.moves && !ChainFollowsMotion(node));
        if (node.hasMatrix && node.moves && GetTicks(node.keys) / mSamplingPeriod >= kMostSamples)
            return Fail("The animation of node ", node.node->GetName(), " needs more than ",
                        int(kMostSamples), " samples.");
    }
    return true;
}

/// Finds what the node's local matrix depends on. Its parent has been here.
void KColladaExport::InheritMotion(KNode& node)
{
    KNyxNode& object = *node.node;
    KInterval own;
    if (!node.keys.IsEmpty()) {
        node.scalingKeys.AddKeys(object.LclScaling);
        own = node.scalingKeys;
        own.AddKeys(object.LclTranslation);
        own.AddKeys(object.LclRotation);
        // These all go into the file in some form; a skin says where its mesh is.
        for (const KChannel& channel : kChannels) {
            if (channel.need == eChain)
                mWrittenCurves.insert(KColladaFindKeys(object.FindProperty(channel.property), channel.axis));
        }
    }
    const KNyxVector4 scaling = object.GetLocalSFromDefaultTake(true);
    node.scalesOthers = !node.scalingKeys.IsEmpty() || scaling[0] != 1 || scaling[1] != 1 || scaling[2] != 1;
    node.isUneven =
        node.scalingKeys.start < node.scalingKeys.stop || IsUneven(object.GetLocalSFromCurrentTake(0, true));
    if (&node == mNodes.data()) {
        // The root is not written: its children take over what it does.
        node.keys = own;
        const bool isPlain = own.IsEmpty() && KColladaIsSameMatrix(object.GetGlobalFromDefaultTake(), {}, 0);
        node.frame = isPlain ? KNode::eOwnValues : KNode::eGlobal;
        return;
    }

    const KNode& parent = mNodes[node.parent];
    if (node.parent == 0 && parent.frame == KNode::eGlobal) {
        node.frame = KNode::eGlobal;
        own.Add(parent.keys);
    } else if (node.IsAimed() || object.GetParent() != parent.node ||
               (parent.scalesOthers && object.InheritType.Get() != eRSrs)) {
        node.frame = KNode::eBothGlobals;
        own.Add(parent.scalingKeys);
    }
    if (node.IsAimed()) {
        for (KNyxNode* end : {&object, object.GetTarget(), object.GetTargetUp()}) {
            if (const auto place = mNodePlaces.find(end); place != mNodePlaces.end())
                own.Add(mNodes[place->second].placeKeys);
        }
    }
    node.scalesOthers |= parent.scalesOthers;
    node.scalingKeys.Add(parent.scalingKeys);
    node.isStretched = parent.isStretched || (parent.isUneven && object.InheritType.Get() != eRrs);
    if (node.SkewsOthers())
        node.scalingKeys.AddKeys(object.LclRotation);
    node.moves = !own.IsEmpty();
    node.keys.Add(own);
}

/// Limits, inheritance and the turn of a camera may agree with the chain at rest and not later.
bool KColladaExport::ChainFollowsMotion(const KNode& node) const
{
    if (TurnsByQuaternions(*node.node))
        return false;
    const std::vector<KTime> times =
        ListSampleTimes(node, std::max(mSamplingPeriod, GetTicks(node.keys) / kMostChecks));
    const size_t step = times.size() / kMostChecks + 1;
    for (size_t left = times.size(); left > 0; left -= std::min(left, step)) {
        if (!IsChainRight(node, times[left - 1]))
            return false;
    }
    return true;
}

// The library

void KColladaExport::ExportNodeAnimation(const KNode& node)
{
    if (node.keys.IsEmpty())
        return;
    mOut.OpenIfUsed("animation", KColladaReport::Join(" id=\"", node.id, "-anim\" name=\"", node.id, '"'));
    if (node.hasMatrix && node.moves)
        ExportSamples(node);

    const KNyxLight* light = HasKnownLight(*node.node) ? node.node->GetLight() : nullptr;
    const KNyxCamera* camera = node.node->GetCamera();
    auto has = [&, angles = GetAngles(camera)](ENeed need) {
        switch (need) {
        case eChain:
            return node.HasTransform() && !node.hasMatrix;
        case eNode:
            return true;
        case eLight:
            return light != nullptr;
        case eSpot:
            return light && light->GetLightType() == KNyxLight::eSpot;
        default:
            return need == angles;
        }
    };
    for (const auto& [need, property, axis, sid, member, divisor] : kChannels) {
        if (!has(need))
            continue;
        const bool isOfNode = need < eLight;
        const KNyxObject& owner =
            isOfNode ? static_cast<KNyxObject&>(*node.node) : *node.node->GetNodeAttribute();
        const KFCurve* curve = KColladaFindKeys(owner.FindProperty(property), axis);
        if (!curve)
            continue;
        mWrittenCurves.insert(curve);
        WarnOfKeyShapes(*curve, *node.node);
        std::optional<KFCurve> converted;
        if (need == eFocalLength) {
            ConvertFocalLengthCurve(converted.emplace(), *curve, *camera);
            mReport.Warning("Camera Focal Length converted to Field Of View");
        }
        const KString id = isOfNode ? node.id : node.id + "-lib";
        ExportCurveAnimation(converted ? *converted : *curve, id + "-" + sid, member,
                             KColladaReport::Join(id, '/', sid, *member ? "." : "", member), divisor);
    }

    for (int i = 0; node.geometry && i < int(node.geometry->targetNames.size()); ++i) {
        const KFCurve* curve = node.geometry->source->GetShapeChannel(node.geometry->mesh->GetShapeName(i));
        if (!curve || curve->KeyGetCount() == 0)
            continue;
        mWrittenCurves.insert(curve);
        WarnOfKeyShapes(*curve, *node.node);
        const KString weights = node.id + "-lib-morph-weights";
        ExportCurveAnimation(*curve, weights, KString("Weight") + i, weights + "(" + i + ")",
                             kColladaPercent);
    }
    mOut.Close();
}

void KColladaExport::ExportSamples(const KNode& node)
{
    const std::vector<KTime> times = ListSampleTimes(node, mSamplingPeriod);
    const KString stem = node.id + "-Matrix-animation-";
    const KString input = stem + "input", output = stem + "output-transform",
                  names = node.id + "-Interpolations";
    mOut.Open("animation");
    mOut.Source(
        input, Output::eNumbers, times.size(), [&](size_t i) { return times[i].GetSecondDouble(); }, "TIME");
    mOut.Source(output, Output::eMatrices, times.size(),
                [&](size_t i) { return KColladaFromMatrix(GetLocalMatrix(node, times[i])); });
    mOut.Source(names, Output::eNames, times.size(), [](size_t) { return "LINEAR"; });
    ExportSampler(stem + "transform", {{"INPUT", input}, {"OUTPUT", output}, {"INTERPOLATION", names}},
                  node.id + "/matrix");
    mOut.Close();
}

/// A tangent is what the value changes by over its reach.
void KColladaExport::ExportCurveAnimation(const KFCurve& curve, const KString& stem, const char* member,
                                          const KString& target, double divisor)
{
    const int count = curve.KeyGetCount();
    auto source = [&](const char* part, Output::EArray kind, const char* parameter, auto get) {
        const KString id = stem + "-animation-" + part + member;
        mOut.Source(
            id, kind, size_t(count), [&](size_t key) { return get(int(key)); }, parameter);
        return id;
    };
    auto time = [&](int key) { return curve.KeyGetTime(key).GetSecondDouble(); };
    auto value = [&](int key) { return curve.KeyGetValue(key) / divisor; };
    auto in = [&](int key) {
        return key == 0 ? 0 : curve.KeyGetLeftDerivative(key) * GetLeftReach(curve, key) / divisor;
    };
    auto out = [&](int key) {
        return key + 1 == count ? 0 : curve.KeyGetRightDerivative(key) * GetRightReach(curve, key) / divisor;
    };
    auto name = [&](int key) {
        switch (curve.KeyGetInterpolation(key)) {
        case eInterpolationConstant:
            return "STEP";
        case eInterpolationLinear:
            return "LINEAR";
        default:
            return "BEZIER";
        }
    };
    mOut.Open("animation");
    ExportSampler(stem + "-animation" + member,
                  {{"INPUT", source("input", Output::eNumbers, "TIME", time)},
                   {"OUTPUT", source("output", Output::eNumbers, member, value)},
                   {"IN_TANGENT", source("intan", Output::eNumbers, member, in)},
                   {"OUT_TANGENT", source("outtan", Output::eNumbers, member, out)},
                   {"INTERPOLATION", source("interpolation", Output::eNames, "", name)}},
                  target);
    mOut.Close();
}

/// With its channel.
void KColladaExport::ExportSampler(const KString& id,
                                   std::initializer_list<std::pair<const char*, KString>> inputs,
                                   const KString& target)
{
    mOut.Open("sampler").Set("id", id);
    for (const auto& [semantic, source] : inputs)
        mOut.Input(semantic, source);
    mOut.Close();
    mOut.Open("channel").Set("source", '#', id).Set("target", target).Close();
}

} // namespace nyxsdk_cm_infra
