/*
 * Recalculates a scene for another axis system or unit, so that it looks the same in the new
 * coordinates. The interface functions at the end build a KNyxSceneConversion from the old and the
 * new system and run it only if it reports that there is something to do. For a whole scene, the
 * places come first, either on the Nyx root alone or on the children of the scene's root, then
 * attributes and clusters, then poses, and at last the settings. Places are changed one level
 * deep, since deeper nodes follow their parents; nodes that refuse their parent's scaling are the
 * exception. Turns and scalings share the same tables of sources and factors, and a mirroring is
 * carried out as one of each.
 */
#include "nyxfilesdk/scene/conversion/scene_conversion.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node_walk.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/conversion/objects_container.h"
#include "nyxfilesdk/scene/conversion/root_node_utility.h"
#include "nyxfilesdk/scene/conversion/set_alone.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <unordered_set>

// Other axes and units for a scene. ConvertPlaces sees to what places nodes, ConvertContents to what they
// carry. The curves of a value are converted with it, in takes and in stacks.

namespace nyxsdk_cm_infra
{

namespace
{

constexpr KNyxNode::EPivotSet kSet = KNyxNode::eSourceSet;

/// The properties behind the first five come from programs with photometric lights.
constexpr const char* kLightLengths[] = {"DecayStart",          "NearAttenuationStart", "NearAttenuationEnd",
                                         "FarAttenuationStart", "FarAttenuationEnd",    "illuminanceAt",
                                         "disc_radius",         "cylinder_radius",      "sphere_radius",
                                         "rectangle_width",     "rectangle_length"};

using KVector = nyxVectorTemplate3<double>;

// These two also scale the curves.

void Scale(const KNyxProperty& property, double factor)
{
    // A light or camera may lack the property; FindProperty then gives an invalid one, and callers
    // rely on it being skipped here.
    if (!property.IsValid())
        return;
    ScaleCurves(property, factor);
    SetAlone(property, property.Get<double>() * factor);
}

void ScaleVector(const KNyxProperty& property, double factor)
{
    // A factor of 1 leaves early, so a turn without mirroring and a unit without a multiplier
    // don't write to the scaling at all.
    if (!property.IsValid() || factor == 1)
        return;
    ScaleCurves(property, factor);
    KVector value = property.Get<KVector>();
    KgeVectorScale(value, value, factor);
    SetAlone(property, value);
}

// Keys can be in the channels of the takes or in the curve nodes connected to the property, so
// both places are searched.
bool HasKeys(const KNyxNode& node, const KNyxProperty& property)
{
    for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
        const KFCurveNode* channel = node.GetTakeNode(i)->FindChannel(property);
        if (channel && channel->KeyGetCount(true) > 0)
            return true;
    }
    for (int i = 0; auto* curveNode = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        if (HasKeys(*curveNode))
            return true;
    }
    return false;
}

/// Before a node gives up a rotation space that served its limits alone. The limits would hold for other
/// angles then, so they are switched off. The node keeps the rotation that they gave it.
void DropRotationLimits(KNyxNode& node)
{
    // With the order XYZ and no pre- or post-rotation, the limits already hold for the plain
    // angles. They stay valid when the rotation space is reset, so nothing is dropped.
    const auto isZero = [](const KNyxVector4& v) { return v[0] == 0 && v[1] == 0 && v[2] == 0; };
    if (!node.GetLimits().GetRotationLimitActive() ||
        (node.RotationOrder.Get() == eEulerXYZ && isZero(node.GetPreRotation(kSet)) &&
         isZero(node.GetPostRotation(kSet))))
        return;
    // This has to be read while the limits are still on and the old rotation space is still set;
    // the caller resets that space only after this function.
    const KNyxVector4 limited = node.GetLocalRFromDefaultTake(true);
    KNyxXMatrix given, shown;
    given.SetR(KNyxVector4(node.LclRotation.Get()));
    shown.SetR(limited);
    // The rotations are compared as matrices, since different angles can mean the same rotation:
    // 370 and 10 degrees match, and the property then keeps its 370.
    if (KgeAMatrixCompare(given, shown, 1e-9) != 0)
        SetAlone(node.LclRotation, KVector(limited[0], limited[1], limited[2]), true);
    node.GetLimits().mRotationLimits.SetLimitMinActive(false, false, false);
    node.GetLimits().mRotationLimits.SetLimitMaxActive(false, false, false);
    // Without keys the node has one rotation, which was kept above. With keys it may pass the
    // former limits at other times, so only then is there something to warn about.
    if (HasKeys(node, node.LclRotation))
        node.EmitMessage(KNyxLogMsg::CreateWarningLogMsg(
            "\"" + node.GetNameWithNameSpacePrefix() +
            "\" may move differently with its new axes: its rotation limits are not converted"));
}

/// Puts the converted pivots and limits into the properties. Instances keep the values that they have.
void UpdateProperties(KNyxNode& node)
{
    node.UpdatePropertiesFromPivotsAndLimits();
    for (int i = 0; i < node.GetReferencedByCount(); ++i) {
        if (auto* instance = KNyxCast<KNyxNode>(node.GetReferencedBy(i)))
            instance->UpdatePropertiesFromPivotsAndLimits();
    }
}

/// A mirrored node looks away from its target.
void TurnRound(KNyxNode& node)
{
    // For example, a post-target rotation of (0, 0, 0) becomes a half turn about z.
    KNyxXMatrix halfTurn, rotation;
    halfTurn.SetR({0, 0, 180});
    rotation.SetR(node.GetPostTargetRotation());
    node.SetPostTargetRotation((halfTurn * rotation).GetR());
}

} // namespace

KNyxSceneConversion::KNyxSceneConversion(const KNyxAxisSystem& source, const KNyxAxisSystem& target)
    : mIsNeeded(source != target && source.IsValid() && target.IsValid()), mIsTurn(true)
{
    // Entry i of both systems describes the same direction, so the target's axis takes its
    // coordinate from the source's axis. If an entry has axis 1 with sign 1 in the source and axis
    // 2 with sign -1 in the target, the new coordinate 2 is the old coordinate 1 times -1. When no
    // conversion is needed, the tables keep their defaults and change nothing.
    for (int i = 0; mIsNeeded && i < 3; ++i) {
        const auto [axis, sign] = target.mAxes[i];
        mSources[axis] = source.mAxes[i].mAxis;
        mFactors[axis] = source.mAxes[i].mSign * sign;
    }
}

KNyxSceneConversion::KNyxSceneConversion(const KNyxSystemUnit& source, const KNyxSystemUnit& target,
                                         const KNyxSystemUnit::KNyxUnitConversionOptions& options)
    : mScale(target.GetConversionFactorFrom(source)), mMultiplier(target.GetMultiplier()), mOptions(options)
{
    // A factor that is zero, negative, infinite or not a number makes the conversion count as not
    // needed. This also protects the later divisions by mScale.
    mIsNeeded = source != target && source.GetScaleFactor() > 0 && mScale > 0 && std::isfinite(mScale) &&
                std::isfinite(mMultiplier);
    // The sources stay 0, 1, 2, so ConvertVector and the translation limits work for units without
    // a case of their own.
    std::ranges::fill(mFactors, mScale);
}

KNyxSceneConversion::KNyxSceneConversion(const KNyxXMatrix& turn) : mIsTurn(true)
{
    // The first row gives the scaling for the whole matrix. If another row has a different length,
    // its factors miss 1 and the matrix is refused below. A first row of zeros is refused too,
    // because no quotient then comes near 1.
    const double scale = KgeVectorLength(turn[0]);
    unsigned found = 0; // a bit for each old axis and each new one
    for (int from = 0; from < 3; ++from) {
        for (int to = 0; to < 3; ++to) {
            const double factor = turn[from][to] / scale;
            // Rows are old axes and columns are new ones. With the rows (0, 2, 0), (-2, 0, 0) and
            // (0, 0, 2), the scale is 2, the new x is the old y times -1, and the new y is the old
            // x.
            if (std::abs(std::abs(factor) - 1) < 1e-12) {
                mSources[to] = from;
                mFactors[to] = std::round(factor);
                found |= 1u << from | 8u << to;
            }
        }
    }
    // The sorted sources mean 0, 1, 2 only together with the six bits, which prove that no axis is
    // missing or used twice.
    const bool isIdentity = std::ranges::is_sorted(mSources) && std::ranges::min(mFactors) > 0;
    mIsNeeded = found == 0b111'111 && !isIdentity;
}

bool KNyxSceneConversion::Mirrors() const
{
    // The sources keep the handedness when they are a cyclic exchange: 0, 1, 2 or 1, 2, 0 or 2, 0,
    // 1. An odd number of negative factors reverses it. So the sources 0, 2, 1 mirror with the
    // factors 1, 1, 1, but not with 1, -1, 1. Units don't count as mirroring, which ends the
    // recursion in ConvertPlaces after one step.
    const bool isCyclic = mSources[1] == (mSources[0] + 1) % 3;
    return mIsTurn && (mFactors[0] * mFactors[1] * mFactors[2] > 0) != isCyclic;
}

KNyxSceneConversion KNyxSceneConversion::GetTurn() const
{
    KNyxSceneConversion turn = *this;
    // Three changes of sign reverse the handedness, so the result is a pure rotation. The
    // inversion that follows takes the signs back: factors 1, 1, 1 become -1, -1, -1 here and 1,
    // 1, 1 again after it.
    if (Mirrors())
        std::ranges::transform(mFactors, turn.mFactors, std::negate());
    return turn;
}

KNyxSceneConversion KNyxSceneConversion::GetInversion() const
{
    KNyxSceneConversion inversion = *this;
    // From here on it behaves like a conversion of units with the scale -1. The descendants have
    // to be included whatever the options say, or nodes that don't take over their parent's
    // scaling would stay unmirrored.
    inversion.mIsTurn = false;
    std::iota(inversion.mSources, inversion.mSources + 3, 0);
    std::ranges::fill(inversion.mFactors, -1);
    inversion.mScale = -1;
    inversion.mOptions.mConvertRrsDescendants = true;
    return inversion;
}

void KNyxSceneConversion::ConvertScene(KNyxScene& scene, KNyxNode* nyxRoot) const
{
    KNyxNode* root = scene.GetRootNode();
    if (nyxRoot) {
        // The nodes below keep their local values and move with the Nyx root. Their attributes and
        // the poses still need the conversion, as these hold scene coordinates and lengths of
        // their own.
        root = nyxRoot;
        ConvertRoot(*nyxRoot);
    } else if (root) {
        // The multiplier goes into the scaling of the top nodes only; their descendants get it
        // through them. For an axis system it is 1, and nothing happens.
        for (int i = 0; KNyxNode* child = root->GetChild(i); ++i)
            ScaleVector(child->LclScaling, mMultiplier);
        ConvertPlaces(*root);
    }
    if (root)
        ConvertContents(*root);
    ConvertPoses(scene);
}

/// The node may have been converted before.
void KNyxSceneConversion::ConvertRoot(KNyxNode& nyxRoot) const
{
    if (mIsTurn) {
        KNyxXMatrix rotation;
        rotation.SetR(KNyxVector4(nyxRoot.LclRotation.Get()));
        // A rotation can't hold a mirroring, so the Nyx root gets only the turn here and the -1
        // goes into its scaling below. Starting from the present rotation lets several conversions
        // add up.
        nyxRoot.SetDefaultR(GetTurn().ConvertMatrix(rotation).GetR());
    }
    const double factor = mIsTurn ? (Mirrors() ? -1 : 1) : mScale * mMultiplier;
    ScaleVector(nyxRoot.LclScaling, factor);
    if (Mirrors() || mOptions.mConvertRrsDescendants)
        ScaleRrsNodes(nyxRoot, factor);
}

/// A vector, or a row of a matrix.
void KNyxSceneConversion::ConvertVector(double* v) const
{
    // The copy is needed because the axes change places. With the sources 0, 2, 1 and the factors
    // 1, 1, -1, (1, 2, 3) becomes (1, 3, -2); without the copy, the last step would read a value
    // that was already replaced. A fourth component is left alone.
    const double old[] = {v[0], v[1], v[2]};
    for (int i = 0; i < 3; ++i)
        v[i] = old[mSources[i]] * mFactors[i];
}

/// A matrix that leads to the coordinates of the scene.
template <class Matrix>
Matrix KNyxSceneConversion::ConvertMatrix(Matrix matrix) const
{
    // The rows hold the axes and the translation, so converting them puts the conversion after
    // whatever the matrix did before. For a unit the rows of the axes are scaled as well, not just
    // the translation.
    for (int row = 0; row < 4; ++row)
        ConvertVector(matrix[row]);
    return matrix;
}

/// A vector in the coordinates of the scene, with its curves.
void KNyxSceneConversion::ConvertProperty(const KNyxProperty& vector) const
{
    // The factors belong to the new coordinates, so the curves have to change places before they
    // are scaled. In the other order a sign would land on the wrong axis.
    ExchangeCurves(vector, mSources);
    for (int i = 0; i < 3; ++i)
        ScaleCurves(vector, mFactors[i], i);
    KVector value = vector.Get<KVector>();
    ConvertVector(value);
    SetAlone(vector, value);
}

// What places nodes

void KNyxSceneConversion::ConvertPlaces(KNyxNode& parent) const
{
    // Local rotations can't express a mirroring either. Neither of the two parts mirrors, so each
    // call passes this branch.
    if (Mirrors()) {
        GetTurn().ConvertPlaces(parent);
        return GetInversion().ConvertPlaces(parent);
    }
    KNyxObjectsContainer children;
    children.CollectChildren(parent, KNyxObjectsContainer::eChildren);
    for (KNyxNode* node : children.GetNodes()) {
        // The steps build on each other: ConvertPivots needs the rotation space as ConvertRotation
        // leaves it, and UpdateProperties has to come last to carry over the pivots and limits.
        ConvertProperty(node->LclTranslation);
        if (mIsTurn)
            ConvertRotation(*node);
        else
            ConvertScaling(*node);
        ConvertPivots(*node);
        ConvertTranslationLimits(*node);
        UpdateProperties(*node);
    }
    if (!mIsTurn && mOptions.mConvertRrsDescendants)
        ConvertRrsDescendants(parent, children.GetNodes());
}

/// The conversion comes after the node's rotation, as the pre-rotation does.
void KNyxSceneConversion::ConvertRotation(KNyxNode& node) const
{
    // What had no effect before must not get one now.
    if (!node.GetLimits().GetRotationLimitActive() || node.GetUseRotationSpaceForLimitOnly(kSet)) {
        // The old order and the pre- and post-rotation decide whether the limits can stay, so this
        // must run before they are reset.
        DropRotationLimits(node);
        node.SetRotationOrder(kSet, eEulerXYZ);
        node.SetPreRotation(kSet, {0, 0, 0});
        node.SetPostRotation(kSet, {0, 0, 0});
        if (node.GetUseRotationSpaceForLimitOnly(kSet))
            node.SetUseRotationSpaceForLimitOnly(kSet, false);
    }
    // The pre-rotation that is set below needs an active rotation space to have an effect.
    node.SetRotationActive(true);

    KNyxVector4 angles = node.GetPreRotation(kSet);
    KNyxXMatrix rotation;
    KgeEulerXYZToMatrix(rotation, angles[0], angles[1], angles[2]);
    // The matrix has to remain a pure rotation, or no quaternion could hold it; ConvertPlaces has
    // split mirroring conversions before. With the sources 0, 2, 1 and the factors 1, -1, 1, no
    // pre-rotation at all becomes (90, 0, 0): the old y axis now points along z.
    rotation = ConvertMatrix(rotation);
    KNyxQuaternion quaternion;
    KgeMatrixToQuaternion(quaternion, rotation);
    KgeQuaternionToMatrix(rotation, quaternion);
    KgeMatrixToEulerXYZ(angles, rotation);
    node.SetPreRotation(kSet, angles);
}

/// Keeps everything in its place, whatever the rotation and the scaling are at any time.
void KNyxSceneConversion::ConvertPivots(KNyxNode& node) const
{
    const KNyxVector4 rotationPivot = node.GetRotationPivot(kSet);
    KNyxVector4 center = node.GetRotationOffset(kSet);
    const double w = center[3];
    // Offset and pivot together are the centre of the rotation as the parent sees it. That sum has
    // to be converted, while the pivot alone counts in the node's own, unturned coordinates.
    KgeVectorAdd(center, center, rotationPivot);

    KNyxVector4 newRotationPivot = rotationPivot;
    if (!mIsTurn) {
        KNyxXMatrix pre, rotation, post;
        pre.SetR(node.GetPreRotation(kSet));
        rotation.SetR(KNyxVector4(node.LclRotation.Get()));
        post.SetR(node.GetPostRotation(kSet));
        const KNyxVector4 moved = (pre * rotation * post).Transpose().MultT(center);
        // The offsets below make up for whatever pivot is chosen here. This choice keeps them
        // small: with the scale 0.01, a pivot of 100 and no rotation or offsets, the pivot becomes
        // 1 and both offsets stay 0.
        for (int i = 0; i < 3; ++i)
            newRotationPivot[i] += (mScale - 1) * moved[i];
        node.SetRotationPivot(kSet, newRotationPivot);

        KNyxVector4 scalingOffset = node.GetScalingOffset(kSet);
        const KNyxVector4& scalingPivot = node.GetScalingPivot(kSet);
        // The way from the rotation pivot to the scaling pivot becomes mScale times as long, while
        // the scaling pivot itself stays. In the example with the pivot 100 this gives 0.01 * (0 +
        // 0 - 100) + 1 - 0 = 0.
        for (int i = 0; i < 3; ++i)
            scalingOffset[i] = mScale * (scalingPivot[i] + scalingOffset[i] - rotationPivot[i]) +
                               newRotationPivot[i] - scalingPivot[i];
        node.SetScalingOffset(kSet, scalingOffset);
    }
    ConvertVector(center);
    // The new offset and the new pivot add up to the converted centre again, for turns and for
    // units. The fourth component is put back afterwards, so the sums leave no trace in it.
    KgeVectorSub(center, center, newRotationPivot);
    center[3] = w;
    node.SetRotationOffset(kSet, center);
}

void KNyxSceneConversion::ConvertTranslationLimits(KNyxNode& node) const
{
    KNyxLimits& limits = node.GetLimits().mTranslationLimits;
    KNyxVector4 values[] = {limits.GetLimitMin(), limits.GetLimitMax()};
    bool isOn[2][3];
    limits.GetLimitMinActive(isOn[0][0], isOn[0][1], isOn[0][2]);
    limits.GetLimitMaxActive(isOn[1][0], isOn[1][1], isOn[1][2]);

    KNyxVector4 newValues[2];
    bool newIsOn[2][3];
    for (int bound = 0; bound < 2; ++bound) {
        for (int i = 0; i < 3; ++i) {
            // The switches move with their values. A range from -2 to 5 with the factor -1 becomes
            // -5 to 2, and if only the minimum was on, only the maximum is on afterwards.
            int from = mFactors[i] < 0 ? 1 - bound : bound; // a mirrored minimum is a maximum
            newValues[bound][i] = values[from][mSources[i]] * mFactors[i];
            newIsOn[bound][i] = isOn[from][mSources[i]];
        }
    }
    limits.SetLimitMin(newValues[0]);
    limits.SetLimitMax(newValues[1]);
    limits.SetLimitMinActive(newIsOn[0][0], newIsOn[0][1], newIsOn[0][2]);
    limits.SetLimitMaxActive(newIsOn[1][0], newIsOn[1][1], newIsOn[1][2]);
}

void KNyxSceneConversion::ConvertScaling(KNyxNode& node) const
{
    ScaleVector(node.LclScaling, mScale);
    KNyxLimits& limits = node.GetLimits().mScalingLimits;
    const KNyxVector4 bounds[] = {limits.GetLimitMin() * mScale, limits.GetLimitMax() * mScale};
    bool hasMin[3], hasMax[3];
    limits.GetLimitMinActive(hasMin[0], hasMin[1], hasMin[2]);
    limits.GetLimitMaxActive(hasMax[0], hasMax[1], hasMax[2]);
    // A scale of -1 turns the range 1 to 3 into -3 to -1, so the bounds and their switches change
    // places together.
    if (mScale < 0)
        std::ranges::swap(hasMin, hasMax);
    limits.SetLimitMin(bounds[mScale < 0]);
    limits.SetLimitMax(bounds[mScale >= 0]);
    limits.SetLimitMinActive(hasMin[0], hasMin[1], hasMin[2]);
    limits.SetLimitMaxActive(hasMax[0], hasMax[1], hasMax[2]);
}

/// These don't take over the scaling of their parent, so that they need it themselves.
void KNyxSceneConversion::ConvertRrsDescendants(KNyxNode& parent,
                                                const KArrayTemplate<KNyxNode*>& children) const
{
    // The set holds the nodes whose own scaling was changed. A node of type eRrs below one of them
    // lacks that change and joins the set, so its own children are looked at in turn. A node of
    // another type inherits the change and stays out, which ends the chain there. The walk has to
    // reach parents before their children for this.
    std::unordered_set<const KNyxNode*> scaled(children.begin(), children.end());
    for (KNyxNodeWalk walk(parent); KNyxNode* node = walk.Next();) {
        if (node->InheritType.Get() != eRrs || !scaled.contains(node->GetParent()) ||
            !scaled.insert(node).second)
            continue;
        ConvertScaling(*node);
        // The parent moves what the node's own scaling moved before.
        KNyxVector4 pivot = node->GetScalingPivot(kSet);
        KNyxVector4 offset = node->GetScalingOffset(kSet);
        // The offset needs the old pivot, so it comes first. With the scale 0.01, a pivot of 10
        // becomes 1000 and the offset changes by -990: their sum is still 10, and the larger pivot
        // cancels the smaller scaling.
        for (int i = 0; i < 3; ++i) {
            offset[i] += pivot[i] - pivot[i] / mScale;
            pivot[i] /= mScale;
        }
        node->SetScalingOffset(kSet, offset);
        node->SetScalingPivot(kSet, pivot);
        UpdateProperties(*node);
    }
}

void KNyxSceneConversion::ScaleRrsNodes(KNyxNode& nyxRoot, double factor) const
{
    // The copy is needed because mScale is 1 for an axis system and lacks the multiplier for a
    // unit. The factor must not be 0, as pivots are divided by it. With the Nyx root as the only
    // scaled node, the chain starts at its direct children.
    KNyxSceneConversion scaling = *this;
    scaling.mScale = factor;
    KArrayTemplate<KNyxNode*> scaled;
    scaled.Add(&nyxRoot);
    scaling.ConvertRrsDescendants(nyxRoot, scaled);
}

// What nodes carry

void KNyxSceneConversion::ConvertContents(KNyxNode& top) const
{
    std::unordered_set<const KNyxObject*> converted; // nodes share attributes, and geometries skins
    KNyxNodeWalk walk(top);
    // Skips the top node itself, whose own attributes are not converted.
    walk.Next();
    while (KNyxNode* node = walk.Next()) {
        if (Mirrors() && node->GetTarget())
            TurnRound(*node);
        for (int i = 0; KNyxNodeAttribute* attribute = node->GetNodeAttributeByIndex(i); ++i) {
            // A second pass over a shared attribute would convert it twice, for example scale a
            // camera's planes by 0.0001 instead of 0.01.
            if (!converted.insert(attribute).second)
                continue;
            ConvertAttribute(*attribute);
            const auto* geometry = KNyxCast<KNyxGeometry>(attribute);
            if (!geometry)
                continue;
            for (KNyxCluster* cluster : GetClusters(*geometry)) {
                if (converted.insert(cluster).second)
                    ConvertCluster(*cluster);
            }
        }
    }
}

void KNyxSceneConversion::ConvertCluster(KNyxCluster& cluster) const
{
    // The three matrices lead to the same scene coordinates. Converted alike, they keep the
    // geometry's place relative to the link as it was at the time of binding, since the conversion
    // cancels out between them.
    KNyxXMatrix matrix;
    cluster.SetTransformMatrix(ConvertMatrix(cluster.GetTransformMatrix(matrix)));
    cluster.SetTransformLinkMatrix(ConvertMatrix(cluster.GetTransformLinkMatrix(matrix)));
    cluster.SetTransformAssociateModelMatrix(ConvertMatrix(cluster.GetTransformAssociateModelMatrix(matrix)));
}

void KNyxSceneConversion::ConvertAttribute(KNyxNodeAttribute& attribute) const
{
    if (auto* camera = KNyxCast<KNyxCamera>(&attribute)) {
        if (mIsTurn) {
            ConvertProperty(camera->UpVector);
        } else {
            Scale(camera->NearPlane, mScale);
            Scale(camera->FarPlane, mScale);
            Scale(camera->OrthoZoom, mScale); // else the view would show another part of the scene
            Scale(camera->FocusDistance, mScale);
        }
    } else if (auto* light = KNyxCast<KNyxLight>(&attribute); light && !mIsTurn) {
        ConvertLight(*light);
    }
}

void KNyxSceneConversion::ConvertLight(KNyxLight& light) const
{
    const int decay = light.DecayType.Get(); // the power of the distance that dims the light
    if (mOptions.mAdjustLightIntensity && decay >= KNyxLight::eLinear && decay <= KNyxLight::eCubic)
        ScaleCurves(light.Intensity, std::pow(mScale, decay));
    for (const char* name : kLightLengths)
        Scale(light.FindProperty(name), mScale);
    ScaleVector(light.FindProperty("cylinder_axis"), mScale);
}

void KNyxSceneConversion::ConvertPoses(KNyxScene& scene) const
{
    for (int i = 0; KNyxPose* pose = scene.GetPose(i); ++i) {
        // Each converted entry is removed and added again, so the loop runs backwards: the entries
        // still to come keep their places, and those added at the end are not visited a second
        // time.
        for (int entry = pose->GetCount() - 1; entry >= 0; --entry) {
            KNyxNode* node = pose->GetNode(entry);
            // A local matrix counts from the parent and needs no change, except directly below the
            // scene's root. The first test keeps a node without a parent from passing as top-level
            // in a scene without a root.
            const bool isTopLevel = node->GetParent() && node->GetParent() == scene.GetRootNode();
            if (pose->IsLocalMatrix(entry) && !isTopLevel)
                continue;
            const KNyxMatrix matrix = ConvertMatrix(pose->GetMatrix(entry));
            pose->Remove(entry);
            pose->Add(node, matrix, false, true);
        }
    }
}

// The interfaces

static void ConvertScene(KNyxScene& scene, KNyxNode* nyxRoot, const KNyxAxisSystem& target)
{
    const KEndingGuard guard; // an object of a host may end meanwhile
    KNyxGlobalSettings& settings = scene.GetGlobalSettings();
    if (KNyxSceneConversion conversion{settings.GetAxisSystem(), target}) {
        conversion.ConvertScene(scene, nyxRoot);
        // The source is read from the settings, so they change last and only after a conversion. A
        // second call with the same target then finds nothing to do.
        settings.SetAxisSystem(target);
    }
}

void KNyxAxisSystem::ConvertScene(KNyxScene* scene) const
{
    if (scene)
        nyxsdk_cm_infra::ConvertScene(*scene, nullptr, *this);
}

void KNyxAxisSystem::ConvertScene(KNyxScene* scene, KNyxNode* nyxRoot) const
{
    // A node that is not a Nyx root stops the call; it does not fall back to converting the nodes
    // themselves.
    if (scene && KNyxRootNodeUtility::IsNyxRootNode(nyxRoot))
        nyxsdk_cm_infra::ConvertScene(*scene, nyxRoot, *this);
}

void KNyxAxisSystem::ConvertChildren(KNyxNode* node, const KNyxAxisSystem& source) const
{
    const KEndingGuard guard;
    KNyxSceneConversion conversion(source, *this);
    if (node && conversion) {
        // The caller names the source here because the settings are neither read nor changed.
        // Poses are left as they are, too.
        conversion.ConvertPlaces(*node);
        conversion.ConvertContents(*node);
    }
}

static void ConvertScene(KNyxScene& scene, KNyxNode* nyxRoot, const KNyxSystemUnit& target,
                         const KNyxSystemUnit::KNyxUnitConversionOptions& options)
{
    const KEndingGuard guard;
    KNyxGlobalSettings& settings = scene.GetGlobalSettings();
    if (KNyxSceneConversion conversion{settings.GetSystemUnit(), target, options}) {
        conversion.ConvertScene(scene, nyxRoot);
        // As for axes, the new unit is stored only after a conversion, so that repeated calls
        // don't scale the scene again.
        settings.SetSystemUnit(target);
    }
}

void KNyxSystemUnit::ConvertScene(KNyxScene* scene, const KNyxUnitConversionOptions& options) const
{
    if (scene)
        nyxsdk_cm_infra::ConvertScene(*scene, nullptr, *this, options);
}

void KNyxSystemUnit::ConvertScene(KNyxScene* scene, KNyxNode* nyxRoot,
                                  const KNyxUnitConversionOptions& options) const
{
    if (scene && KNyxRootNodeUtility::IsNyxRootNode(nyxRoot))
        nyxsdk_cm_infra::ConvertScene(*scene, nyxRoot, *this, options);
}

void KNyxSystemUnit::ConvertChildren(KNyxNode* node, const KNyxSystemUnit& source,
                                     const KNyxUnitConversionOptions& options) const
{
    KNyxSceneConversion conversion(source, *this, options);
    if (node && conversion) {
        conversion.ConvertPlaces(*node);
        conversion.ConvertContents(*node);
    }
}

} // namespace nyxsdk_cm_infra
