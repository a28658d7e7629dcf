#include "nyxfilesdk/math/exact_angles.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/scene/nodes/node_data.h"

#include <numbers>
#include <set>

// The visual scene: nodes, their transforms, and what they instance.

namespace nyxsdk_cm_infra
{
namespace
{

using Transform = KColladaTransform;
constexpr auto kSource = KNyxNode::eSourceSet;

bool IsNotZero(double value) { return !(std::abs(value) < 1e-6); }
bool DiffersFrom3(const KNyxVector4& v, double value)
{
    return IsNotZero(v[0] - value) || IsNotZero(v[1] - value) || IsNotZero(v[2] - value);
}
bool IsNotZero3(const KNyxVector4& v) { return DiffersFrom3(v, 0); }

KNyxXMatrix MakeRotation(const KNyxVector4& angles) { return {{0, 0, 0}, angles, {1, 1, 1}}; }

/// Translation, rotation and scaling, by the kinds of transform elements.
std::array<KNyxVector4, 3> GetLocalValues(KNyxNode& node, std::optional<KTime> time, bool applyLimits)
{
    if (time)
        return {node.GetLocalTFromCurrentTake(*time, applyLimits),
                node.GetLocalRFromCurrentTake(*time, applyLimits),
                node.GetLocalSFromCurrentTake(*time, applyLimits)};
    return {node.GetLocalTFromDefaultTake(applyLimits), node.GetLocalRFromDefaultTake(applyLimits),
            node.GetLocalSFromDefaultTake(applyLimits)};
}

/// What the node does to its parent's matrix when it inherits that as it is.
KNyxXMatrix GetOwnMatrix(KNyxNode& node, std::optional<KTime> time)
{
    const auto [t, r, s] = GetLocalValues(node, time, true);
    const KQZTransform& transform = KNyxNode_internal::KNyxNodeData::GetTransform(node).mTransform;
    KgeRMatrix rotation;
    transform.DoF2LRM(rotation, KgeRVector(r));
    KgeTVector translation;
    transform.DoF2LT(translation, KgeTVector(t), rotation, KgeSMatrix(s[0], s[1], s[2]));
    KNyxXMatrix matrix;
    KgeMatrixScaleRows(matrix, rotation, s);
    KgeMatrixSetT(matrix, translation.x, translation.y, translation.z);
    return matrix;
}

KNyxXMatrix GetGlobalMatrix(KNyxNode& node, std::optional<KTime> time, bool applyTarget = false)
{
    return time ? node.GetGlobalFromCurrentTake(*time, kSource, applyTarget)
                : node.GetGlobalFromDefaultTake(kSource, applyTarget);
}

KNyxXMatrix GetGeometryPivot(const KNyxNode& node)
{
    KNyxXMatrix pivot;
    const KNyxGeometry* geometry = node.GetGeometry();
    return geometry ? geometry->GetPivot(pivot) : pivot;
}

bool IsIdentity(const KNyxXMatrix& matrix) { return KColladaIsSameMatrix(matrix, {}, 1e-6); }

bool HasGeometricTransform(const KNyxNode& node)
{
    return IsNotZero3(node.GetGeometricTranslation(kSource)) ||
           IsNotZero3(node.GetGeometricRotation(kSource)) ||
           DiffersFrom3(node.GetGeometricScaling(kSource), 1) || !IsIdentity(GetGeometryPivot(node));
}

/// With a negative sign it turns about the negative axis.
Transform MakeRotate(int axis, double degrees, double sign = 1)
{
    Transform rotate{Transform::eRotate};
    rotate.values[size_t(axis)] = sign;
    rotate.values[3] = degrees;
    return rotate;
}

void WriteTransform(KColladaOutput& out, const Transform& transform, const char* sid)
{
    const auto [name, count] = kColladaTransformElements[transform.kind];
    std::span values(transform.values.data(), size_t(count));
    out.Open(name);
    if (sid)
        out.Set("sid", sid);
    if (transform.kind == Transform::eRotate) {
        for (const double component : values.first(3))
            out.Content() << int(component) << ' ';
        values = values.last(1);
    }
    out.Numbers(values).Close();
}

} // namespace

// Transforms

KNyxXMatrix KColladaExport::GetGeometricMatrix(const KNyxNode& node)
{
    return KNyxXMatrix(node.GetGeometricTranslation(kSource), node.GetGeometricRotation(kSource),
                       node.GetGeometricScaling(kSource)) *
           GetGeometryPivot(node);
}

KNyxVector4 KColladaExport::GetOwnTurn(const KNode& node)
{
    const KNyxVector4 turn = KColladaGetTurn(node.node->GetNodeAttribute());
    return IsNotZero3(turn) && !node.carriesOthers && !HasGeometricTransform(*node.node) ? turn
                                                                                         : KNyxVector4();
}

KNyxXMatrix KColladaExport::GetLocalMatrix(const KNode& node, std::optional<KTime> time) const
{
    KNyxXMatrix local;
    const KNyxXMatrix parent =
        node.frame == KNode::eBothGlobals ? GetGlobalMatrix(*mNodes[node.parent].node, time) : KNyxXMatrix();
    if (node.frame == KNode::eOwnValues || KgeRMatrixDeterminant(parent) == 0)
        local = GetOwnMatrix(*node.node, time);
    else
        local = InvertScaled(parent) * GetGlobalMatrix(*node.node, time, node.IsAimed());
    const KNyxVector4 turn = GetOwnTurn(node);
    return IsNotZero3(turn) ? local * MakeRotation(turn) : local;
}

KColladaExport::Chain KColladaExport::MakeChain(const KNode& entry, std::optional<KTime> time)
{
    KNyxNode& node = *entry.node;
    const std::array<KNyxVector4, 3> locals = GetLocalValues(node, time, false);
    const KNyxProperty* properties[] = {&node.LclTranslation, &node.LclRotation, &node.LclScaling};
    ERotationOrder order = eEulerXYZ;
    KNyxVector4 pre, post;
    if (node.GetRotationActive() && !node.GetUseRotationSpaceForLimitOnly(kSource)) {
        node.GetRotationOrder(kSource, order);
        pre = node.GetPreRotation(kSource);
        post = node.GetPostRotation(kSource);
    }
    if (const KNyxVector4 turn = GetOwnTurn(entry); IsNotZero3(turn))
        post = IsNotZero3(post) ? GetExactR(MakeRotation(-turn) * MakeRotation(post)) : -turn;

    // By role. The first one stands for the locals.
    const KNyxVector4 rotationPivot = node.GetRotationPivot(kSource),
                      scalingPivot = node.GetScalingPivot(kSource);
    const KNyxVector4 pivots[] = {{},
                                  node.GetRotationOffset(kSource),
                                  rotationPivot,
                                  pre,
                                  post,
                                  -rotationPivot,
                                  node.GetScalingOffset(kSource),
                                  scalingPivot,
                                  -scalingPivot};
    // By rotation order, the axis that stands in place of X, Y and Z.
    constexpr int kAxes[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}};
    constexpr const char* kRotationSids[] = {"rotateX", "rotateY", "rotateZ"};

    Chain chain;
    for (auto [sid, kind, role, axis] : kColladaTransformSids) {
        const bool isLocal = role == Transform::eLocal;
        const KNyxVector4& v = isLocal ? locals[kind] : pivots[role];
        auto isAnimated = [&, kind = kind](int i) {
            return isLocal && entry.moves && KColladaFindKeys(*properties[kind], i);
        };
        if (kind != Transform::eRotate) {
            if (DiffersFrom3(v, kind == Transform::eScale ? 1 : 0) || isAnimated(0) || isAnimated(1) ||
                isAnimated(2))
                chain.emplace_back(sid, Transform{kind, role, {v[0], v[1], v[2]}});
            continue;
        }
        if (isLocal) {
            axis = kAxes[size_t(order) < std::size(kAxes) ? order : eEulerXYZ][axis];
            sid = kRotationSids[axis];
        }
        if (IsNotZero(v[axis]) || isAnimated(axis))
            chain.emplace_back(sid, MakeRotate(axis, v[axis], role == Transform::ePostRotation ? -1 : 1));
    }
    return chain;
}

bool KColladaExport::IsChainRight(const KNode& node, std::optional<KTime> time) const
{
    KNyxXMatrix product;
    for (const auto& [sid, transform] : MakeChain(node, time))
        product *= transform.GetMatrix();
    return KColladaIsSameMatrix(product, GetLocalMatrix(node, time));
}

// Elements

void KColladaExport::ExportVisualScene()
{
    mOut.Open("visual_scene").Set("id", mNodes[0].id).Set("name", mNodes[0].id);
    size_t open = 0; // the innermost node
    auto endNodesBelow = [&](size_t parent) {
        for (; open != parent; open = mNodes[open].parent)
            EndNode(mNodes[open]);
    };
    ForEachNode([&](auto, const KNode& node) {
        endNodesBelow(node.parent);
        BeginNode(node);
        open = size_t(&node - mNodes.data());
    });
    endNodesBelow(0);
    mOut.Close();
}

/// Up to its children.
void KColladaExport::BeginNode(const KNode& node)
{
    mOut.Open("node").Set("id", node.id).SetName(node.node->GetNameWithoutNameSpacePrefix(), node.id);
    if (node.isLink)
        mOut.Set("sid", node.id);
    if (node.node->GetSkeleton())
        mOut.Set("type", "JOINT");
    if (node.HasTransform())
        ExportTransform(node);
    if (node.IsSkinned()) {
        if (!node.HasTransform())
            ExportNodeAttribute(node);
        return;
    }

    const KNyxVector4 turn = KColladaGetTurn(node.node->GetNodeAttribute()) - GetOwnTurn(node);
    const bool hasPivot = IsNotZero3(turn) || HasGeometricTransform(*node.node);
    if (hasPivot) {
        mOut.Open("node").Set("id", node.id, "-Pivot").Set("name", node.id, "-Pivot");
        ExportPivot(*node.node, turn);
    }
    ExportNodeAttribute(node);
    if (hasPivot)
        mOut.Close();
}

void KColladaExport::EndNode(const KNode& node)
{
    if (KColladaFindKeys(node.node->Visibility)) {
        mOut.Open("extra").Open("technique").Set("profile", kColladaOwnProfile);
        mOut.Open("visibility").Set("sid", "visibility").Numbers({node.node->Visibility.Get()}).Close(3);
    }
    mOut.Close();
    if (node.IsSkinned() && node.HasTransform()) {
        mOut.Open("node").Set("id", node.id, "-Skin").Set("name", node.id, "-Skin");
        ExportNodeAttribute(node);
        mOut.Close();
    }
}

void KColladaExport::ExportTransform(const KNode& node)
{
    if (node.hasMatrix)
        return mOut.Open("matrix")
            .Set("sid", "matrix")
            .Numbers(KColladaFromMatrix(GetLocalMatrix(node, KTime(0))))
            .Close();
    for (const auto& [sid, transform] : MakeChain(node, {}))
        WriteTransform(mOut, transform, sid);
}

void KColladaExport::ExportPivot(const KNyxNode& node, const KNyxVector4& turn)
{
    const KNyxVector4 t = node.GetGeometricTranslation(kSource), s = node.GetGeometricScaling(kSource);
    KNyxQuaternion q;
    KgeMatrixToQuaternion(q, MakeRotation(node.GetGeometricRotation(kSource)));
    const double sine = std::sqrt(q[0] * q[0] + q[1] * q[1] + q[2] * q[2]);
    auto axis = [&](int i) { return sine > 1e-6f ? double(float(q[i] / sine)) : 0; };
    const double degrees = 2 * std::acos(std::clamp(q[3], -1.0, 1.0)) * 180 / std::numbers::pi;

    mOut.Open("translate").Numbers({t[0], t[1], t[2]}).Close();
    mOut.Open("rotate").Numbers({axis(0), axis(1), axis(2), degrees}).Close();
    mOut.Open("scale").Numbers({s[0], s[1], s[2]}).Close();
    if (const KNyxXMatrix pivot = GetGeometryPivot(node); !IsIdentity(pivot))
        mOut.Open("matrix").Numbers(KColladaFromMatrix(pivot)).Close();
    for (int i = 0; i < 3; ++i) {
        if (turn[i] != 0)
            WriteTransform(mOut, MakeRotate(i, turn[i]), nullptr);
    }
}

void KColladaExport::ExportNodeAttribute(const KNode& node)
{
    if (node.node->GetCamera() || HasKnownLight(*node.node))
        mOut.Open(node.node->GetCamera() ? "instance_camera" : "instance_light")
            .Set("url", '#', node.id, "-lib")
            .Close();
    if (!node.geometry)
        return;
    const KGeometry& geometry = *node.geometry;
    if (node.IsSkinned())
        mOut.Open("instance_controller").Set("url", '#', geometry.skinId);
    else if (!geometry.targetNames.empty())
        mOut.Open("instance_controller").Set("url", '#', node.id, "-lib-morph");
    else
        mOut.Open("instance_geometry").Set("url", '#', node.id, "-lib");

    std::vector<KJoint> joints = geometry.joints;
    std::ranges::sort(joints, {}, &KJoint::node);
    for (size_t end = 0; const KJoint& joint : joints) {
        if (joint.node < end) // below the last one
            continue;
        mOut.Open("skeleton").Text("#" + mNodes[joint.node].id).Close();
        end = mNodes[joint.node].end;
    }

    mOut.OpenIfUsed("bind_material");
    mOut.OpenIfUsed("technique_common");
    for (const auto& [material, uvLayers] : geometry.materials) {
        mOut.Open("instance_material").Set("symbol", material->id).Set("target", '#', material->id);
        std::set<int> numbers;
        for (size_t i = 0; i < uvLayers.size(); ++i) {
            if (const int number = material->textures[i].number;
                uvLayers[i] >= 0 && numbers.insert(number).second)
                mOut.Open("bind_vertex_input")
                    .Set("semantic", "CHANNEL", number)
                    .Set("input_semantic", "TEXCOORD")
                    .Set("input_set", uvLayers[i])
                    .Close();
        }
        mOut.Close();
    }
    mOut.Close(3);
}

} // namespace nyxsdk_cm_infra
