/*
 * Turns the channels of animations into keys on curves, in two passes over the same elements. The
 * first notes which members of which nodes move, and places those nodes so that their own
 * translation, rotation and scaling can follow the chain of transform elements. The second
 * resolves each target to curves, reads the sampler and fills in the keys. The order matters:
 * whether a node can follow its chain depends on all its moving members together, and the curves
 * need the placement found then. Both passes share mAnimatedNodes, and the second widens
 * mAnimationTimeSpan with every curve it fills.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"

// Channels become curves of the scene's current take.

namespace nyxsdk_cm_infra
{
namespace
{

using enum KColladaTransform::EKind;

constexpr int kWhole = -1;   // in place of a component: the property is one number
constexpr int kAll = -2;     // all three components
constexpr int kUnknown = -3; // a member that the element does not have
// Three each for translation, rotation and scaling, in the order of kLocals: column / 3 picks the
// property and column % 3 the axis.
constexpr int kMatrixCurveCount = 9;

constexpr const char* kUnknownChannel = "unknown animation channel: ";
constexpr const char* kLost = ". This animation will be lost.";
constexpr const char* kNoCurve = "could not find curve for target ";

/// By the kinds of transform elements, which is also the order of a matrix's curves.
constexpr std::pair<KVectorProperty KNyxNode::*, KNyxVector4 KColladaPlacement::*> kLocals[] = {
    {&KNyxNode::LclTranslation, &KColladaPlacement::translation},
    {&KNyxNode::LclRotation, &KColladaPlacement::rotation},
    {&KNyxNode::LclScaling, &KColladaPlacement::scaling},
};

// A row is found by its name alone, and its type is then compared with that of the attribute, so
// names have to stay unique in the table.
struct KParameterChannel
{
    std::string_view name;
    KNyxNodeAttribute::EAttributeType type;
    const char* property;
    // Taken instead of property for a camera with separate horizontal and vertical angles. The
    // rows of lights leave it null, since the choice is made only after a successful cast to a
    // camera.
    const char* propertyWithTwoAngles;
    // Applied to the sampler's values and to the changes of its tangents alike, so that slopes
    // stay in step with the keys.
    double factor;
};

// clang-format off
constexpr KParameterChannel kParameterChannels[] = {
    {"color",         KNyxNodeAttribute::eLight,  KNyxLight::sColor,     nullptr,        1},
    {"intensity",     KNyxNodeAttribute::eLight,  KNyxLight::sIntensity, nullptr,        kColladaPercent},
    {"falloff_angle", KNyxNodeAttribute::eLight,  KNyxLight::sConeAngle, nullptr,        1},
    {"xfov",          KNyxNodeAttribute::eCamera, "FieldOfView",         "FieldOfViewX", 1},
    {"yfov",          KNyxNodeAttribute::eCamera, "FieldOfView",         "FieldOfViewY", 1},
};
// clang-format on

/// The place of a member among three letters.
int FindComponent(std::string_view member, std::string_view letters)
{
    // With "XYZ", the member "Y" gives 1, while "W" or "XY" gives kUnknown. An empty member stands
    // for the whole element.
    const size_t place = member.size() == 1 ? letters.find(member[0]) : letters.npos;
    return member.empty() ? kAll : place == letters.npos ? kUnknown : int(place);
}

/// What a member of a transform element drives: an axis, all, or kWhole for a rotation about no axis.
int FindComponent(const KColladaTransform& transform, std::string_view member)
{
    // A rotation has four values but only its angle can become a curve, so a channel for the whole
    // element is unknown here, unlike one for a translation.
    if (transform.kind == eRotate)
        return member == "ANGLE" ? KColladaGetAxis(transform) : kUnknown;
    // The empty set of letters makes every member of a matrix unknown, so that only a channel for
    // the whole matrix is accepted.
    return FindComponent(member, transform.kind == eMatrix4x4 ? "" : "XYZ");
}

/// The place of the element that a sid names; -1 when there is none that a node can follow.
int FindAnimatable(const KColladaChain& chain, std::string_view sid)
{
    // A lookat is ruled out even when it is local, because kLocals has no property that could take
    // its values.
    const int place = chain.Find(sid);
    const KColladaTransform* found = place < 0 ? nullptr : &chain.transforms[size_t(place)];
    return found && found->role == KColladaTransform::eLocal && found->kind != eLookAt ? place : -1;
}

/// The place among an element's values of what drives an axis.
size_t GetValuePlace(const KColladaTransform& transform, int axis)
{
    // A rotation lists the three numbers of its axis first and then the angle, whichever axis that
    // is.
    return transform.kind == eRotate ? 3 : size_t(axis);
}

/// Calls the function with each channel and its animation, the outer ones first. When it returns false, the
/// rest of that animation is left out; the result is false when that was the outermost.
template <class Function>
bool ForEachChannel(KColladaElement outermost, Function function)
{
    // A stack in place of recursion, so that deep nesting costs no call depth.
    for (std::vector<KColladaElement> waiting{outermost}; !waiting.empty();) {
        KColladaElement animation = waiting.back();
        waiting.pop_back();
        KXmlChildren channels(animation, "channel");
        // The loop ends early only when the function returns false, and then *channels is still
        // set. The lines below use this as the sign of a failure.
        while (*channels && function(animation, *channels))
            ++channels;
        // A failure in an inner animation drops only that one and those below it. The walk goes on
        // with what is waiting.
        if (*channels && animation == outermost)
            return false;
        const auto first = ptrdiff_t(waiting.size());
        for (KColladaElement inner : KXmlChildren(*channels ? nullptr : animation, "animation"))
            waiting.push_back(inner);
        // The back is taken first, so the new entries are turned round: for inner animations B and
        // C the stack ends in C, B, and B comes next as in the document.
        std::reverse(waiting.begin() + first, waiting.end());
    }
    return true;
}

// Sorting separates a key from its position in the file, so it carries the place at which its
// values, tangents and interpolation are found.
struct KKey
{
    KTime time;
    size_t place; // in the sampler
};

// The smallest step of KTime. A jump is made of two keys this far apart.
constexpr KTime kTick = 1;

/// A time that lies on a frame of a usual rate, as near as six digits can tell, is that frame.
KTime ToTime(double seconds)
{
    // Frames of 24, 30 and 60 per second are also frames of 120, and those of 25 and 50 are frames
    // of 100, so a few rates cover them. For example 0.041667 s is frame 5 of 120, which is frame
    // 1 of 24.
    constexpr std::pair<KTime::ETimeMode, double> kRates[] = {{KTime::eFrames120, 120},
                                                              {KTime::eFrames100, 100},
                                                              {KTime::eFrames48, 48},
                                                              {KTime::eNtscFullFrame, 30 / 1.001},
                                                              {KTime::eFrames23976, 24 / 1.001}};
    // From 1000 s on, all times with six digits are frames of 100.
    const double sixthDigit = std::min(std::pow(10, std::floor(std::log10(std::abs(seconds))) - 5), 1e-3);
    // The tight bound is tried with all rates before the loose one, so that an exact frame of a
    // later rate wins over a near one of an earlier rate. For 12.3456 s the sixth digit is 1e-4
    // and the loose bound 5e-5. For 0 the digit comes out as 0, but the tight bound has matched by
    // then.
    for (const double rounding : {2e-6, sixthDigit / 2}) {
        for (const auto& [mode, rate] : kRates) {
            const double frame = std::round(seconds * rate);
            // The frame is passed as an int below, so a number beyond that range can't be tried at
            // this rate.
            if (std::abs(frame) >= 0x1p31)
                continue;
            KTime time;
            time.SetTime(0, 0, 0, int(frame), 0, mode);
            // The NTSC frames of KTime are longer than those of other programs, by a ten-millionth.
            if (std::abs(frame / rate - seconds) <= rounding ||
                std::abs(time.GetSecondDouble() - seconds) <= rounding)
                return time;
        }
    }
    // On no known frame: the time is cut to whole ticks. SortKeys has left out times that would
    // overflow the 64 bits here.
    return int64_t(seconds * double(KTime::kTicksPerSecond));
}

/// By rising time. Where several have one time the curve jumps: the first of them stands a tick before the
/// last, unless the motion begins there at 0.
std::vector<KKey> SortKeys(std::span<const double> seconds)
{
    // Times of 1, 2, 2, 3 s become keys at 1, 2 less a tick, 2 and 3, with the places 0, 1, 2, 3.
    // Of three or more keys at one time those in the middle are dropped.
    std::vector<KKey> given, keys;
    given.reserve(seconds.size());
    for (size_t i = 0; i < seconds.size(); ++i) {
        // Drops times too large for the ticks of KTime. Not-a-number fails the comparison as well.
        if (std::abs(seconds[i]) * double(KTime::kTicksPerSecond) < 0x1p63)
            given.push_back({ToTime(seconds[i]), i});
    }
    // The place breaks ties, since this sort does not keep the order of equal elements, and the
    // first and last of them must be those of the file.
    std::ranges::sort(given, {}, [](const KKey& key) { return std::pair(key.time.Get(), key.place); });
    keys.reserve(given.size());
    for (auto first = given.begin(), next = first; first != given.end(); first = next) {
        const KTime time = first->time;
        next = std::find_if(first, given.end(), [&](const KKey& key) { return key.time > time; });
        const KTime last = keys.empty() ? KTIME_MINUS_INFINITY : keys.back().time;
        const KTime before = AddTimes(time, KTime() - kTick);
        // The extra key needs a free tick after the key before it, or times would no longer rise
        // strictly. Without that room only the last of the group is kept.
        if (next - first > 1 && !(keys.empty() && time == 0) && last < before)
            keys.push_back({before, first->place});
        keys.push_back({time, std::prev(next)->place});
    }
    return keys;
}

// The place counts matrices of 16 numbers, and the caller has to make sure that it lies within the
// span.
KNyxXMatrix GetMatrix(std::span<const double> matrices, size_t place)
{
    return KColladaToMatrix(matrices.subspan(16 * place).first<16>());
}

/// Nine values for each matrix. Angles are those nearest to the key before.
std::vector<double> Decompose(std::span<const double> matrices, std::span<const KKey> keys,
                              auto makePlacement)
{
    // Rows are stored by the key's place in the sampler, not by its rank in time, so that
    // FillCurves finds them as it finds plain values. The size stays fixed from here on, which
    // keeps the pointer to the last angles valid.
    std::vector<double> values(matrices.size() / 16 * kMatrixCurveCount);
    const double* angles = nullptr;
    for (const KKey& key : keys) {
        // There can be more times than matrices. FillCurves drops the keys that have no row.
        if (key.place >= matrices.size() / 16)
            continue;
        // Keys are visited by time, because each takes its angles near those of the one before:
        // -179 degrees after 179 becomes 181, and the curve turns by 2 degrees instead of 358 the
        // other way.
        KColladaPlacement placement = makePlacement(GetMatrix(matrices, key.place));
        if (angles)
            ClosestEulerRotation(placement.rotation, KNyxVector4(placement.rotation), angles,
                                 KgeRotationAxes(0));
        // The copies below move this pointer on by three each. Rotation is the second of kLocals,
        // hence the angles at value + 3.
        double* value = &values[key.place * kMatrixCurveCount];
        angles = value + 3;
        for (const auto& local : kLocals)
            value = std::copy_n(&(placement.*local.second)[0], 3, value);
    }
    return values;
}

unsigned ToInterpolation(std::string_view name, const KColladaReport& report)
{
    if (name == "LINEAR")
        return eInterpolationLinear;
    if (name == "STEP")
        return eInterpolationConstant;
    if (name != "BEZIER")
        report.Warning("this interpolation type is not supported: ", name,
                       " It will be interpreted as BEZIER.");
    return eInterpolationCubic;
}

/// What the value changes by over that many seconds beside a key.
struct KTangent
{
    // Negative, so that it can't be mistaken for a length from the file, which is 0 or more.
    static constexpr double kUsual = -1; // the weighted part of the segment

    double change;
    double seconds = kUsual; // 0 for none
};

/// Null for none. A jump has no room for any.
void SetTangents(KFCurve& curve, int key, const KTangent* in, const KTangent* out)
{
    // Works on the segments beside the key, so both neighbours must already be in the curve with
    // their final times and values.
    auto isJump = [&](int from) { return IsJump(curve.KeyGetTime(from), curve.KeyGetTime(from + 1)); };
    auto getLength = [&](int from) {
        return GetSecondsBetween(curve.KeyGetTime(from), curve.KeyGetTime(from + 1));
    };
    // Without a length of its own, a tangent points to the next key.
    auto getSlope = [&](const KTangent& tangent, int from, float weight) {
        // A change of 6 over 2 s gives a slope of 3. At the usual length, in a segment of 4 s with
        // a weight of 0.25, the same change spans 1 s and gives 6.
        const double seconds = getLength(from);
        return float(tangent.seconds == 0
                         ? (double(curve.KeyGetValue(from + 1)) - curve.KeyGetValue(from)) / seconds
                     : tangent.seconds > 0 ? tangent.change / tangent.seconds
                                           : tangent.change / (seconds * weight));
    };
    auto setWeight = [&](const KTangent& tangent, int from, auto set) {
        // The weight is the tangent's share of the segment. It comes out negative for kUsual and 0
        // for no length, and in both cases the curve keeps the weight it has.
        const double weight = tangent.seconds / getLength(from);
        if (weight > 0 && std::abs(weight - KFCurveKey::kDefaultWeight) > 1e-3)
            (curve.*set)(key, float(weight), false);
    };
    // The in side goes first, because the out side compares its slope with the left derivative to
    // decide on a break.
    if (in && key > 0 && !isJump(key - 1)) {
        curve.KeySetLeftDerivative(key, getSlope(*in, key - 1, curve.KeyGetLeftTangeantWeight(key)));
        setWeight(*in, key - 1, &KFCurve::KeySetLeftTangeantWeight);
    }
    if (out && key + 1 < curve.KeyGetCount() && !isJump(key) &&
        curve.KeyGetInterpolation(key) == eInterpolationCubic) {
        // Where the slopes on both sides differ, the key is marked as broken so that each side
        // keeps its own. Equal slopes leave it smooth.
        const float slope = getSlope(*out, key, curve.KeyGetRightTangeantWeight(key));
        curve.KeySetRightDerivative(key, slope);
        if (key > 0 && curve.KeyGetLeftDerivative(key) != slope)
            curve.KeySetBreak(key, true);
        setWeight(*out, key, &KFCurve::KeySetRightTangeantWeight);
    }
}

/// Other animations may have moved the curve, at other times. Their later keys go out of the way. Where one
/// ends as the other begins, the curve jumps.
void MakeRoom(KFCurve& curve, std::vector<KKey>& keys, KFCurve& later, KColladaReport& report)
{
    // The keys must not be empty. On return the curve holds only keys that come before them, and
    // what comes after them has gone to later.
    const int last = curve.KeyGetCount() - 1;
    if (last > 0 && keys.size() > 1) {
        // A curve with keys from 0 to 5 s that meets new ones from 5 to 8 s gets its last key
        // moved to 5 s less a tick. This has to precede the comparisons below, which would
        // otherwise take the shared time for an overlap. Single keys are not moved.
        if (curve.KeyGetTime(last) == keys.front().time)
            curve.KeySetTime(last, AddTimes(keys.front().time, KTime() - kTick));
        // The other way round it is the new last key that moves, in the caller's list, so that the
        // caller writes the earlier time.
        if (curve.KeyGetTime(0) == keys.back().time)
            keys.back().time = AddTimes(keys.back().time, KTime() - kTick);
    }
    if (last < 0 || curve.KeyGetTime(last) < keys.front().time)
        return;
    // Keys are appended in order of time, so the later ones are set aside here and put back by
    // FillCurves once the new ones stand.
    if (keys.back().time < curve.KeyGetTime(0))
        later.CopyFrom(curve);
    else
        report.WarnOnce("several animations move the same at one time. Only the last will be read.");
    curve.KeyClear();
}

} // namespace

/// The parts of "Box/rotateY.ANGLE" or of "Box-weights(2)".
struct KColladaImport::KTarget
{
    // "Box/rotateY.ANGLE" gives the id "Box", the path "Box/rotateY", the sid "rotateY" and the
    // member "ANGLE". "Box-weights(2)" gives the path "Box-weights" and the member "2", with no
    // id, which sends the channel to the morph targets.
    explicit KTarget(Element channel) : text(KColladaGetAttribute(channel, "target")), path(text)
    {
        if (const size_t slash = text.find('/'); slash != text.npos) {
            // Searched from the slash on, so that a point within the id stays part of it. Brackets
            // after a slash stay part of the sid.
            const size_t point = text.find('.', slash);
            id = text.substr(0, slash);
            path = text.substr(0, point);
            sid = path.substr(slash + 1);
            member = point == text.npos ? "" : text.substr(point + 1);
        } else if (const size_t bracket = text.find('('); bracket != text.npos) {
            path = text.substr(0, bracket);
            // Without a closing bracket the length is larger than the rest of the text, and substr
            // stops at the end.
            member = text.substr(bracket + 1, text.find(')', bracket) - bracket - 1);
        } else if (text.find('.') == text.npos) {
            id = text;
        }
    }
    /// What messages end in.
    KString GetSuffix() const { return text.empty() ? KString() : KString(": ") + text; }

    Text text;
    Text path; // without the member
    Text id;   // empty for the weight of a shape
    std::optional<Text> sid;
    Text member;
};

/// Where the values of a channel go.
struct KColladaImport::KChannel
{
    struct KCurve
    {
        size_t column; // among the values of a key
        KNyxProperty property;
        int component;
        double offset = 0; // what other elements add to the same component
    };

    std::vector<KCurve> curves; // none when the channel is dropped
    // For a matrix this counts the nine values after decomposition, not the 16 numbers in the
    // sampler.
    size_t columnCount = 1;
    bool isMatrix = false;
    const KNode* inheritsByAxes = nullptr; // the node of a matrix, when it does
    double factor = 1;
};

// Seconds have one entry for each key and values one for each column of each key, or 16 for each
// matrix. Both must be filled, and not yet scaled, before ReadTangents takes pairs.
struct KColladaImport::KSampler
{
    std::vector<double> seconds, values;
    std::vector<KTangent> inTangents, outTangents; // empty unless they fit the keys
    std::vector<Text> interpolations;

    /// The source has one number for each value or, in pairs, the time and the value of each tangent's end.
    std::vector<KTangent> ReadTangents(const KColladaSource& source, bool hasPairs, size_t columnCount) const
    {
        const std::vector<double> numbers = source.Read();
        std::vector<KTangent> tangents;
        // In pairs, i / 2 is the place of the value, and dividing that by the columns gives the
        // key.
        for (size_t i = 0; i < numbers.size(); i += hasPairs ? 2 : 1) {
            const double length = hasPairs ? numbers[i] - seconds[i / 2 / columnCount] : 0;
            // Take a key at 2 s with the value 10. An in tangent ending at (1.5, 7) has a length
            // of -0.5 s and becomes a change of +3 over 0.5 s, as does an out tangent ending at
            // (2.5, 13). The sign makes the change run forward in time on both sides, so the slope
            // is 6 for either.
            tangents.push_back(
                hasPairs
                    ? KTangent{std::copysign(1, length) * (numbers[i + 1] - values[i / 2]), std::abs(length)}
                    : KTangent{numbers[i]});
        }
        return tangents;
    }
};

bool KColladaImport::ImportAnimations()
{
    const std::vector<Element>& animations = mEntries["animation"];
    for (const KTree& tree : mTrees) {
        if (animations.empty() || !tree.joinsScene)
            break;
        for (const KNode& node : tree.nodes) {
            // An element shown several times has a node for each copy, and all of them are
            // animated together. When different elements share an id, the first one keeps it.
            std::vector<const KNode*>& nodes = mAnimatedNodes[KColladaGetAttribute(node.element, "id")].nodes;
            if (nodes.empty() || nodes[0]->element == node.element)
                nodes.push_back(&node);
        }
    }
    for (Element animation : animations) {
        // Nothing can fail in this pass, so the result is of no use.
        ForEachChannel(animation, [this](Element, Element channel) {
            NoteAnimatedMembers(channel);
            return true;
        });
    }
    // Goes through the trees rather than the map, so that new nodes are made in a fixed order. The
    // comparison with the first node picks each element once, as PlaceMovingNode handles its
    // copies itself.
    for (const KTree& tree : mTrees) {
        for (const KNode& node : tree.nodes) {
            const auto found = mAnimatedNodes.find(KColladaGetAttribute(node.element, "id"));
            if (found != mAnimatedNodes.end() && found->second.nodes[0] == &node)
                PlaceMovingNode(found->second);
        }
    }
    // Stops at the first outermost animation that fails, and with it the read.
    return std::ranges::all_of(animations, [this](Element animation) {
        return ForEachChannel(animation, std::bind_front(&KColladaImport::ImportChannel, this));
    });
}

void KColladaImport::NoteAnimatedMembers(Element channel)
{
    const KTarget target(channel);
    const auto found = target.id.empty() ? mAnimatedNodes.end() : mAnimatedNodes.find(target.id);
    if (found == mAnimatedNodes.end() || !target.sid)
        return;
    KAnimatedNode& node = found->second;
    // Built once, by the first channel with a sid. FindCurves relies on this and uses the chain
    // without a test.
    if (!node.chain)
        node.chain.emplace(node.nodes[0]->element);
    const int place = FindAnimatable(*node.chain, *target.sid);
    const int component =
        place < 0 ? kUnknown : FindComponent(node.chain->transforms[size_t(place)], target.member);
    // An unknown member and a rotation about no axis match no axis and are not noted. A whole
    // vector or a matrix is noted as three members.
    for (int axis = 0; axis < 3; ++axis) {
        if (component == axis || component == kAll)
            node.members.emplace_back(place, axis);
    }
}

/// Whether curves on the node's properties move it as its channels move the chain. Tries other values.
bool KColladaImport::FollowsChain(KAnimatedNode& node)
{
    // The answer is kept, because each channel of the node asks again and the offsets of all
    // curves must come from one placement.
    if (node.followsChain)
        return *node.followsChain;
    const std::vector<KColladaTransform>& atRest = node.chain->transforms;
    node.placement = KColladaPlacement(atRest);
    // A lone matrix needs no trial: its keys are decomposed into the node's properties one by one.
    if (atRest.size() == 1 && atRest[0].kind == eMatrix4x4) {
        node.followsChain = true;
        return true;
    }

    // All moving members are changed at once, in the chain and in the node's properties. If both
    // still give the same matrix, curves on the properties can stand in for the channels.
    std::vector<KColladaTransform> chain = atRest;
    KColladaPlacement moved = node.placement;
    for (auto [place, axis] : node.members) {
        KColladaTransform& transform = chain[size_t(place)];
        if (transform.kind == eMatrix4x4) {
            transform.values = KColladaFromMatrix({{place + 1.0, 2, 3}, {20, 30, 40}, {2, 3, 4}});
            moved.Decompose(transform.GetMatrix());
            continue;
        }
        const size_t value = GetValuePlace(transform, axis);
        const double rest = atRest[size_t(place)].values[value];
        // The amounts differ by axis and place, so that errors are unlikely to cancel out. A Y
        // rotation at place 1 changes by 11 + 7 + 1 = 19. Outside rotations the size of the rest
        // value is added, which keeps the result at 11 or more: from -5 it goes to 11, so no
        // scaling is tried at 0.
        const double change = 11 + 7 * axis + place % 13 + (transform.kind == eRotate ? 0 : std::abs(rest));
        const auto local = kLocals[transform.kind].second;
        transform.values[value] = rest + change;
        (moved.*local)[axis] = (node.placement.*local)[axis] + change;
    }
    // The rest pose must match too, since a chain that the properties can't show at rest would
    // make the node leap when the curves take over.
    node.followsChain = KColladaIsSameMatrix(KColladaMultiply(atRest), node.placement.GetMatrix()) &&
                        KColladaIsSameMatrix(KColladaMultiply(chain), moved.GetMatrix());
    return *node.followsChain;
}

/// Some programs keep a matrix from when an object got its parent, or a turn into other axes, and move the
/// object behind it. A node has no place for both, so another node above it takes the part that stands still.
void KColladaImport::PlaceMovingNode(KAnimatedNode& animated)
{
    if (animated.members.empty() || FollowsChain(animated))
        return;
    // Work goes on in a copy. If the split doesn't help either, the original keeps its negative
    // answer, and FindTransformCurves drops the channels with a warning.
    KAnimatedNode own = animated;
    own.followsChain.reset();
    // A translation, rotations and a scaling, in this order, are the node's own.
    std::vector<KColladaTransform>& chain = own.chain->transforms;
    // Starts at the first moving element and takes in those before it while they keep that order.
    // For a matrix, a translation and a moving rotation the count goes from 2 to 1: the
    // translation stays with the node, and the matrix alone stands still.
    size_t count = size_t(std::ranges::min(own.members).first);
    while (count > 0 && chain[count].kind <= eScale && chain[count - 1].kind <= chain[count].kind)
        --count;
    const KNyxXMatrix still = KColladaMultiply(std::span(chain).first(count));
    chain.erase(chain.begin(), chain.begin() + ptrdiff_t(count));
    // The sids run parallel to the transforms, and the members hold places among them, so all
    // three have to shift together.
    own.chain->sids.erase(own.chain->sids.begin(), own.chain->sids.begin() + ptrdiff_t(count));
    for (auto& [place, axis] : own.members)
        place -= int(count);
    if (!FollowsChain(own))
        return;

    for (const KNode* made : own.nodes) {
        if (count > 0) {
            KNyxNode* above = MakeNode((KString(made->node->GetName()) + "_parent").View(),
                                       made->node->GetParent(), mTrees.front());
            AddDefaultAttribute(*above, "");
            // The new node takes over the place below the old parent, so it is the one that has to
            // deal with that parent's scaling.
            KColladaSurroundings surroundings{made->parentScaling};
            PlaceByMatrix(still, surroundings).ApplyTo(*above);
            above->AddChild(made->node);
        }
        made->node->SetTransformationInheritType(eRSrs);
        // The turn goes into a copy for each node, since the offsets of curves are later taken
        // from the placement without it.
        KColladaPlacement placement = own.placement;
        placement.Turn(made->turn);
        placement.ApplyTo(*made->node);
    }
    // From here on sids are looked up in the shortened chain, whose places fit the new members and
    // placement.
    animated = std::move(own);
}

bool KColladaImport::ImportChannel(Element animation, Element element)
{
    KMemoryReserve::Checkpoint();
    const KTarget target(element);
    KChannel channel;
    if (!target.id.empty())
        FindCurves(target, channel);
    else if (const auto morph = mMorphTargets.find(target.path); morph != mMorphTargets.end())
        FindShapeCurves(target, morph->second, channel);
    else
        return mReport.Error("shape not found for animation", target.GetSuffix());
    // The target has been reported by then. A dropped channel is no failure, and its sampler is
    // not even opened.
    if (channel.curves.empty())
        return true;

    Element source = mDocument.FindSource(animation, element, "sampler");
    if (!source) {
        mReport.Warning(kNoCurve, target.text);
        return true;
    }
    KSampler sampler;
    if (!ReadSampler(animation, source, channel, sampler))
        return false;
    // Needs all matrices of the sampler, and must come before FillCurves, which decomposes them
    // according to the result.
    if (channel.isMatrix)
        FindInheritance(mAnimatedNodes[target.id], sampler.values, channel);
    FillCurves(channel, sampler);
    return true;
}

/// A node that only moving gives shear inherits its parent's scaling along its own axes too.
void KColladaImport::FindInheritance(const KAnimatedNode& animated, std::span<const double> matrices,
                                     KChannel& channel)
{
    const KNode& first = *animated.nodes[0];
    if (!first.HasUnevenScaling())
        return;
    const KNyxXMatrix atRest = KColladaMultiply(animated.chain->transforms);
    bool hasShear = KColladaHasShear(atRest), isExplained = true;
    for (size_t i = 0; i < matrices.size() / 16; ++i) {
        const KNyxXMatrix matrix = GetMatrix(matrices, i);
        hasShear |= KColladaHasShear(matrix);
        // Shear counts as explained only if it vanishes from every matrix once the parent's
        // scaling is taken out. A single matrix that keeps its shear rules this out.
        isExplained &= !KColladaHasShear(first.TakeOutScaling(matrix));
    }
    if (first.node->InheritType.Get() != eRrSs && !(hasShear && isExplained))
        return;
    channel.inheritsByAxes = &first;
    // FindTransformCurves may have swapped the axes of the scaling for a turn. Column 7 goes back
    // to component 1 here.
    for (KChannel::KCurve& curve : channel.curves)
        curve.component = int(curve.column % 3); // also of the scaling of a turned node
    // The rest pose is set again with the same kind of decomposition as the keys will get, so that
    // both agree with the way the node inherits.
    for (const KNode* node : animated.nodes)
        KColladaPlacement(atRest, *node, mReport).ApplyTo(*node->node);
}

void KColladaImport::FindCurves(const KTarget& target, KChannel& channel)
{
    // Transform elements come first, then visibility, then the parameters of attributes with that
    // id. The rest of the work on isInScene only decides which warning is given.
    const auto node = mAnimatedNodes.find(target.id);
    bool isInScene = node != mAnimatedNodes.end();
    if (isInScene && target.sid) {
        if (const int place = FindAnimatable(*node->second.chain, *target.sid); place >= 0)
            return FindTransformCurves(target, node->second, place, channel);
    }
    if (isInScene && target.sid == "visibility") {
        for (const KNode* made : node->second.nodes)
            channel.curves.push_back({0, made->node->Visibility, kWhole});
        return;
    }
    for (Text kind : {"camera", "light", "geometry"}) {
        const KAttribute* entry = Find(mNodeAttributes, kind, target.id);
        // Entries that no instance in the scene shows have nothing to animate, even if they know
        // the parameter.
        if (!entry || entry->instancesInScene.empty())
            continue;
        isInScene = true;
        if (const auto name = entry->parameters.find(target.sid.value_or(""));
            name != entry->parameters.end())
            return FindParameterCurves(target, *entry, name->second, channel);
    }
    // A controller's id leads to no curve here, but one that is in the scene makes the target
    // known rather than missing.
    const KController* controller = Find(mControllers, "controller", target.id);
    if (isInScene || (controller && controller->isInScene))
        mReport.Warning(kUnknownChannel, target.path);
    else
        mReport.Warning("node channel not found for animation", target.GetSuffix());
}

void KColladaImport::FindTransformCurves(const KTarget& target, KAnimatedNode& node, int place,
                                         KChannel& channel)
{
    const KColladaTransform& transform = node.chain->transforms[size_t(place)];
    const int component = FindComponent(transform, target.member);
    channel.isMatrix = transform.kind == eMatrix4x4;
    if (component == kUnknown && channel.isMatrix)
        return mReport.Warning(kUnknownChannel, target.path);
    if (component == kUnknown)
        mReport.Warning("unknown target in animation channel: ", target.member);
    if (component == kUnknown || component == kWhole)
        return mReport.Warning(kNoCurve, target.text);
    if (!FollowsChain(node))
        return mReport.Warning(kUnknownChannel, target.path, kLost);

    channel.columnCount = channel.isMatrix ? kMatrixCurveCount : component == kAll ? 3 : 1;
    for (size_t column = 0; column < channel.columnCount; ++column) {
        // Column 4 of a matrix is 4 / 3 = 1, a rotation, about the axis 4 % 3 = 1, which is Y.
        const size_t kind = channel.isMatrix ? column / 3 : size_t(transform.kind);
        const int axis = component == kAll ? int(column % 3) : component;
        const auto [property, local] = kLocals[kind];
        // With translations of 1 and 5 along X, of which the second moves, the placement has 6 and
        // the offset is 6 - 5 = 1. A key of 8 is then written as 9.
        const double offset = channel.isMatrix ? 0
                                               : (node.placement.*local)[axis] -
                                                     transform.values[GetValuePlace(transform, axis)];
        for (const KNode* made : node.nodes) {
            // A turned node has its scaling along other axes of its own, so the curve goes to the
            // component that holds the one meant.
            const int ownAxis = kind == eScale ? KColladaGetTurnedAxis(made->turn, axis) : axis;
            channel.curves.push_back({column, made->node->*property, ownAxis, offset});
        }
    }
}

void KColladaImport::FindParameterCurves(const KTarget& target, const KAttribute& entry, Text name,
                                         KChannel& channel)
{
    const auto* row = std::ranges::find(kParameterChannels, name, &KParameterChannel::name);
    if (row == std::end(kParameterChannels) || row->type != entry.object->GetAttributeType())
        return mReport.Warning(kUnknownChannel, name, kLost);

    const auto* camera = KNyxCast<KNyxCamera>(entry.object);
    const bool hasTwoAngles = camera && camera->GetApertureMode() == KNyxCamera::eHorizontalAndVertical;
    const int component = name == "color" ? FindComponent(target.member, "RGB") : kWhole;
    // A member of a colour other than R, G or B is read as the whole colour. The remaining
    // parameters are single numbers, whatever the member says.
    const bool isAll = component == kAll || component == kUnknown;
    channel.columnCount = isAll ? 3 : 1;
    channel.factor = row->factor;
    // Instances hold objects of their own, so each one gets curves.
    for (KNyxNodeAttribute* attribute : entry.instancesInScene) {
        const KNyxProperty property =
            attribute->FindProperty(hasTwoAngles ? row->propertyWithTwoAngles : row->property);
        for (size_t column = 0; column < channel.columnCount; ++column)
            channel.curves.push_back({column, property, isAll ? int(column) : component});
    }
}

void KColladaImport::FindShapeCurves(const KTarget& target, const std::vector<KMorphed>& meshes,
                                     KChannel& channel)
{
    if (meshes.empty())
        return mReport.Warning("node channel not found for animation", target.GetSuffix());
    channel.factor = kColladaPercent;
    // The temporary string lives until the end of this statement, so the number has to be read
    // within it.
    const int index = KColladaValues(KString(target.member).Buffer()).NextInt();
    for (const auto& [mesh, shapes] : meshes) {
        // A negative index turns into a huge one and fails the test, like one past the end. Both
        // are then treated as a target that was left out.
        const int shape = size_t(index) < shapes.size() ? shapes[size_t(index)] : -1;
        if (shape >= 0 && mesh->GetShapeChannel(shape, true)) {
            channel.curves.push_back({0, mesh->FindProperty(mesh->GetShapeName(shape)), kWhole});
        } else {
            mReport.Warning("Could not get shape channel for shape ", index,
                            ", node: ", mesh->GetNode()->GetName());
            mReport.Warning(kNoCurve, target.text);
        }
    }
}

bool KColladaImport::ReadSampler(Element animation, Element element, const KChannel& channel,
                                 KSampler& sampler)
{
    KColladaSource times, outputs, inTangents, outTangents, names;
    const std::tuple<Text, KColladaSource*, KColladaSource::EKind> inputs[] = {
        {"INPUT", &times, KColladaSource::eNumbers},
        {"OUTPUT", &outputs, channel.isMatrix ? KColladaSource::eMatrices : KColladaSource::eNumbers},
        {"IN_TANGENT", &inTangents, KColladaSource::eNumbers},
        {"OUT_TANGENT", &outTangents, KColladaSource::eNumbers},
        {"INTERPOLATION", &names, KColladaSource::eNames},
    };
    for (Element input : KXmlChildren(element, "input")) {
        const Text semantic = KColladaGetAttribute(input, "semantic");
        const auto* row =
            std::ranges::find(inputs, semantic, [](const auto& known) { return get<0>(known); });
        if (row == std::end(inputs))
            mReport.Warning("unknown animation source: ", semantic);
        else if (!OpenSource(animation, input, get<2>(*row), *get<1>(*row)))
            return false;
    }

    // Ten keys for X, Y and Z need 30 outputs, but ten keys of a matrix need 10, since matrices
    // count as one each.
    const int64_t expected = times.GetCount() * int64_t(channel.isMatrix ? 1 : channel.columnCount);
    auto fits = [&](const KColladaSource& source) {
        return source.GetCount() == 0 || source.GetCount() == expected;
    };
    // Pairs are assumed only when the count doesn't fit single numbers and is exactly twice as
    // large.
    auto hasPairs = [&](const KColladaSource& tangents) {
        return !channel.isMatrix && outputs.GetCount() == expected && !fits(tangents) &&
               tangents.GetCount() == 2 * expected;
    };
    // A wrong count is only a warning. Tangents that don't fit are left out below, and FillCurves
    // drops keys without values.
    if (outputs.GetCount() != expected || !(fits(inTangents) || hasPairs(inTangents)) ||
        !(fits(outTangents) || hasPairs(outTangents)) ||
        !(fits(names) || names.GetCount() == times.GetCount()))
        mReport.Warning("Number of outputs (", outputs.GetCount(), "), in tangents (", inTangents.GetCount(),
                        "), out tangents (", outTangents.GetCount(), ")  or interpolation (",
                        names.GetCount(), ") not the number expected (", expected, ").");

    sampler.seconds = times.Read();
    sampler.values = outputs.Read(channel.isMatrix ? 16 : 1);
    sampler.interpolations = names.ReadNames();
    for (auto [source, tangents] :
         {std::pair(&inTangents, &sampler.inTangents), {&outTangents, &sampler.outTangents}}) {
        if (fits(*source) || hasPairs(*source))
            *tangents = sampler.ReadTangents(*source, hasPairs(*source), channel.columnCount);
    }
    // Scaling comes after the tangents have been read, because pairs are compared with the values
    // as they stand in the file.
    for (double& value : sampler.values)
        value *= channel.factor;
    for (std::vector<KTangent>* tangents : {&sampler.inTangents, &sampler.outTangents}) {
        for (KTangent& tangent : *tangents)
            tangent.change *= channel.factor;
    }
    return true;
}

void KColladaImport::FillCurves(const KChannel& channel, const KSampler& sampler)
{
    const std::vector<KKey> allKeys = SortKeys(sampler.seconds);
    auto makePlacement = [&, node = channel.inheritsByAxes](const KNyxXMatrix& matrix) {
        return node ? KColladaPlacement(matrix, *node, mReport) : KColladaPlacement(matrix, mReport);
    };
    const std::vector<double> decomposed =
        channel.isMatrix ? Decompose(sampler.values, allKeys, makePlacement) : std::vector<double>();
    const std::vector<double>& values = channel.isMatrix ? decomposed : sampler.values;
    const std::vector<Text>& names = sampler.interpolations;
    const bool hasTangents = !sampler.inTangents.empty() || !sampler.outTangents.empty();

    for (auto [column, property, component, offset] : channel.curves) {
        KMemoryReserve::Checkpoint();
        auto valuePlace = [&, column = column](const KKey& key) {
            return key.place * channel.columnCount + column;
        };
        std::vector<KKey> keys = allKeys;
        // Done for each curve, as the last key may be incomplete: of seven values in three
        // columns, the third key has an X but no Y. If no key is left, no curve is created.
        std::erase_if(keys, [&](const KKey& key) { return valuePlace(key) >= values.size(); });
        KFCurveNode* node = keys.empty() ? nullptr : property.GetKFCurveNode(true);
        if (node && component != kWhole)
            node = node->Get(component);
        KFCurve* curve = node ? node->FCurveGet() : nullptr;
        if (!curve)
            continue;

        const KFCurveModification modification(*curve);
        KFCurve later;
        MakeRoom(*curve, keys, later, mReport);
        // Counted after MakeRoom, which may have emptied the curve. The new keys start at this
        // index.
        const int first = curve->KeyGetCount();
        if (!curve->InitBuffers(first + int(keys.size()) + later.KeyGetCount()))
            throw std::bad_alloc();
        for (int i = first; const KKey& key : keys) {
            // Files give one name for each key or one for each value. A place beyond the names
            // falls back to cubic, while no names at all mean linear.
            const size_t name =
                channel.isMatrix || names.size() == sampler.seconds.size() ? key.place : valuePlace(key);
            const unsigned interpolation = names.empty()         ? eInterpolationLinear
                                           : name < names.size() ? ToInterpolation(names[name], mReport)
                                                                 : eInterpolationCubic;
            unsigned mode = hasTangents && !names.empty() ? eTangentUser : eTangentAuto;
            if (interpolation == eInterpolationConstant)
                mode = 0; // the bit of automatic tangents would stand for the next key's value
            curve->KeySet(i++, key.time, float(values[valuePlace(key)] + offset), interpolation, mode);
        }
        // A second loop, because slopes and weights depend on the next key as well. It must end
        // before the later keys are appended, since its index also runs through the new keys.
        for (int i = first; hasTangents && i < curve->KeyGetCount(); ++i) {
            const KKey& key = keys[size_t(i - first)];
            // A matrix has one tangent for each key, which serves all nine curves.
            const size_t place = channel.isMatrix ? key.place : valuePlace(key);
            SetTangents(*curve, i, sampler.inTangents.empty() ? nullptr : &sampler.inTangents[place],
                        sampler.outTangents.empty() ? nullptr : &sampler.outTangents[place]);
        }
        for (int i = 0; i < later.KeyGetCount(); ++i)
            curve->KeySet(curve->KeyGetCount(), &later, i);

        // If the first key is the one put a tick before a jump, the motion starts at the second:
        // two keys at 2 s give a start of 2 s, not a tick less.
        const KTime start = keys[keys.size() > 1 && IsJump(keys[0].time, keys[1].time)].time;
        const KTimeSpan before = mAnimationTimeSpan.value_or(KTimeSpan(start, keys.back().time));
        mAnimationTimeSpan = {std::min(before.GetStart(), start),
                              std::max(before.GetStop(), keys.back().time)};
    }
}

} // namespace nyxsdk_cm_infra
