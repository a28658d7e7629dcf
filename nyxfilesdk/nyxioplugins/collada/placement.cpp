/*
 * Turns a node's transform elements, or a matrix, into the translation, rotation, scaling and
 * pivots of a node. KColladaChain reads the elements and gives each a role by its sid;
 * KColladaPlacement sorts them into its fields or decomposes a matrix into them. Turn adjusts the
 * fields to a turned node, so it has to come before ApplyTo hands them over. GetMatrix puts the
 * fields together again, which also serves to find shear. In products the right matrix applies
 * first.
 */
#include "nyxfilesdk/nyxioplugins/collada/placement.h"

#include "nyxfilesdk/math/exact_angles.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

using enum KColladaTransform::EKind;
using enum KColladaTransform::ERole;

KColladaTransform::ERole FindRole(KColladaTransform::EKind kind, std::string_view sid)
{
    for (const KColladaTransformSid& row : kColladaTransformSids) {
        if (row.kind == kind && row.sid == sid)
            return row.role;
    }
    return eLocal;
}

/// Older files of this library hold a post-rotation itself, where a node applies its inverse.
void InvertOldPostRotation(KColladaChain& chain)
{
    auto isOld = [](const KColladaTransform& t) {
        return t.role == ePostRotation && KColladaGetAxis(t) >= 0;
    };
    // Takes each run of neighbours as one product. Its inverse has the factors in reverse, so Z,
    // Y, X becomes X, Y, Z, each about the negated axis that ReadRotate expects.
    for (auto end = chain.transforms.begin(); end != chain.transforms.end();) {
        const auto begin = std::find_if(end, chain.transforms.end(), isOld);
        end = std::find_if_not(begin, chain.transforms.end(), isOld);
        std::ranges::sort(begin, end, {}, [](const auto& t) { return KColladaGetAxis(t); });
        std::for_each(begin, end, [](auto& t) { KgeVectorNegate(t.values.data(), t.values.data()); });
    }
}

/// Sets the angle of its axis or, for another axis, all three.
void ReadRotate(const KColladaTransform& rotation, KNyxVector4& angles)
{
    // The file holds the inverse of a post-rotation: 30 degrees about -Z there are 30 about Z in
    // the node.
    const int axis = KColladaGetAxis(rotation, rotation.role == ePostRotation ? -1 : 1);
    if (axis >= 0)
        angles[axis] = rotation.values[3];
    else
        angles = GetExactR(rotation.GetMatrix());
}

/// By the places of the axes among that many rotations; -1 for an axis without one.
ERotationOrder GetRotationOrder(std::array<int, 3> places, int count)
{
    // These agree with the default order already. Z before X gives the places (1, -1, 0), which
    // the code below would needlessly make YXZ.
    if (count < 2 || (count == 2 && (places[0] == 1 || (places[0] == -1 && places[1] == 1))))
        return eEulerXYZ;
    // An axis without a rotation gets a place after the others: X before Y gives (0, 1, 2) and so
    // ZYX, where Y still applies before X.
    for (int& place : places)
        place = place < 0 ? count++ : place;
    // The last in the file applies first.
    const auto [x, y, z] = places;
    if (x > y && x > z)
        return y > z ? eEulerXYZ : eEulerXZY;
    if (y > z)
        return z > x ? eEulerYZX : eEulerYXZ;
    return x > y ? eEulerZXY : eEulerZYX;
}

KNyxXMatrix MakeRotation(const KNyxVector4& angles, ERotationOrder order = eEulerXYZ)
{
    KNyxXMatrix matrix;
    if (angles.SquareLength() != 0)
        KNyxXMatrix::V2M(matrix, angles, order);
    return matrix;
}

} // namespace

KColladaChain::KColladaChain(KColladaElement node)
{
    for (KColladaElement child : KXmlChildren(node)) {
        const auto* row = std::ranges::find(kColladaTransformElements, KColladaGetName(child),
                                            &KColladaTransformElement::name);
        if (row == std::end(kColladaTransformElements))
            continue;
        // The index in the table is the kind, so its rows have to follow the order of EKind.
        const auto kind = KColladaTransform::EKind(row - kColladaTransformElements);
        sids.push_back(KColladaGetAttribute(child, "sid"));
        transforms.push_back({kind, FindRole(kind, sids.back())});
        KColladaValues values(child);
        std::generate_n(transforms.back().values.begin(), row->valueCount,
                        [&] { return values.NextNumber(); });
    }
    InvertOldPostRotation(*this);
}

int KColladaChain::Find(std::string_view sid) const
{
    const auto found = std::ranges::find(sids, sid);
    return found == sids.end() ? -1 : int(found - sids.begin());
}

int KColladaGetAxis(const KColladaTransform& rotation, double sign)
{
    for (int axis = 0; axis < 3; ++axis) {
        auto fits = [&](int i) {
            // Each component may be off by 1e-6 only, so the axis needs unit length: (0, 0, 2) is
            // no Z axis here.
            return std::abs(rotation.values[size_t(i)] - (i == axis ? sign : 0)) <= 1e-6;
        };
        if (fits(0) && fits(1) && fits(2))
            return axis;
    }
    return -1;
}

bool KColladaHasShear(const KNyxXMatrix& matrix) { return KColladaPlacement(matrix).LosesShearOf(matrix); }

KNyxXMatrix KColladaSurroundings::TakeOutScaling(const KNyxXMatrix& matrix) const
{
    KNyxXMatrix result = matrix * MakeRotation(turn).Inverse();
    // Scales along the parent's axes, which cancels the inverse of its scaling in the local
    // matrix. The translation in row 3 is left alone.
    for (int row = 0; row < 3; ++row) {
        for (int axis = 0; axis < 3; ++axis)
            result[row][axis] *= parentScaling[axis];
    }
    return result;
}

KColladaPlacement::KColladaPlacement(std::span<const KColladaTransform> chain)
{
    std::array<int, 3> places = {-1, -1, -1};
    int count = 0;
    for (const KColladaTransform& transform : chain) {
        const KNyxVector4 vector(transform.values[0], transform.values[1], transform.values[2]);
        isRotationActive |= transform.kind == eRotate || transform.kind == eMatrix4x4;
        // clang-format off
        switch (transform.role) {
        // Each continue goes on to the next element, so only those with the role eLocal reach the
        // code below the switch.
        case eRotationOffset: rotationOffset = vector;             continue;
        case eRotationPivot:  rotationPivot = vector;              continue;
        case eScalingOffset:  scalingOffset = vector;              continue;
        case eScalingPivot:   scalingPivot = vector;               continue;
        case ePreRotation:    ReadRotate(transform, preRotation);  continue;
        case ePostRotation:   ReadRotate(transform, postRotation); continue;
        case eLocal:          break;
        default:              continue;
        }
        // clang-format on
        if (transform.kind == eTranslate) {
            translation += vector;
        } else if (transform.kind == eScale) {
            scaling *= vector;
        } else if (transform.kind == eMatrix4x4) {
            // Replaces what earlier elements have added up, while later ones still add to it.
            Decompose(transform.GetMatrix());
        } else if (transform.kind == eRotate) {
            KNyxVector4 angles(0, 0, 0, 0);
            ReadRotate(transform, angles);
            rotation += angles;
            if (const int axis = KColladaGetAxis(transform); axis >= 0)
                places[size_t(axis)] = count++;
        }
    }
    order = GetRotationOrder(places, count);
}

KColladaPlacement::KColladaPlacement(const KNyxXMatrix& matrix) : isRotationActive(true)
{
    Decompose(matrix);
}

KColladaPlacement::KColladaPlacement(const KNyxXMatrix& matrix, KColladaReport& report)
    : KColladaPlacement(matrix)
{
    if (LosesShearOf(matrix))
        report.WarnOnce(kColladaNoSkew);
}

KColladaPlacement::KColladaPlacement(const KNyxXMatrix& matrix, const KColladaSurroundings& node,
                                     KColladaReport& report)
{
    KNyxVector4 signs;
    // Mirrored axes are flipped before the decomposition and get their signs back after it, or a
    // scaling of (-1, -1, 1) could come out as a half turn about Z.
    for (int axis = 0; axis < 3; ++axis)
        signs[axis] = std::copysign(1, node.scaling[axis]);
    KNyxXMatrix turned = node.TakeOutScaling(matrix);
    KgeMatrixScaleRows(turned, turned, signs);
    *this = KColladaPlacement(turned, report);
    // The decomposed scaling includes the parent's, so 6 below a parent with 2 leaves 3. No
    // component of parentScaling may be 0.
    for (int axis = 0; axis < 3; ++axis)
        scaling[axis] *= signs[axis] / node.parentScaling[axis];
    inheritType = eRrSs;
    if (node.turn.SquareLength() != 0) {
        // GetRotation takes the post-rotation off again, so the node still has the rotation that
        // was decomposed.
        rotation = GetExactR(MakeRotation(rotation) * MakeRotation(node.turn));
        postRotation = node.turn;
    }
}

void KColladaPlacement::Decompose(const KNyxXMatrix& matrix)
{
    translation = matrix.GetT();
    scaling = matrix.GetS();
    // An axis that is scaled to nothing has its direction from the other two.
    KNyxXMatrix whole = matrix;
    for (int row = 0; row < 3; ++row) {
        if (scaling[row] == 0) {
            // The cyclic order keeps the axes right-handed: Y x Z gives X. If two rows are zero,
            // so is the product, and the row stays zero.
            const KNyxVector4 axis = matrix.GetRow((row + 1) % 3).CrossProduct(matrix.GetRow((row + 2) % 3));
            KgeVectorSet(&whole[row][0], axis[0], axis[1], axis[2]);
        }
    }
    rotation = GetExactR(whole);
}

bool KColladaPlacement::LosesShearOf(const KNyxXMatrix& matrix) const
{
    return !KColladaIsSameMatrix(matrix, GetMatrix(), 0.001);
}

KNyxXMatrix KColladaPlacement::GetRotation() const
{
    return MakeRotation(preRotation) * MakeRotation(rotation, order) * MakeRotation(postRotation).Inverse();
}

KNyxXMatrix KColladaPlacement::GetMatrix() const
{
    KNyxXMatrix matrix = GetRotation();
    // Where the origin goes before the rotation. A scaling pivot at 1 with a scaling of 3 gives 1
    // - 3 = -2, so the point 1 lands on 3 - 2 = 1 and stays in place.
    const KNyxVector4 pivots = scalingPivot - scalingPivot * scaling + scalingOffset - rotationPivot;
    const KNyxVector4 place = matrix.MultT(pivots) + rotationPivot + rotationOffset + translation;
    // Has to follow MultT, which needs the bare rotation: the pivots have the scaling in them
    // already.
    KgeMatrixScaleRows(matrix, matrix, scaling);
    KgeMatrixSetT(matrix, place);
    return matrix;
}

KNyxVector4 KColladaPlacement::GetWholeScaling(const KNyxVector4& parentScaling) const
{
    if (inheritType == eRrSs)
        return scaling * parentScaling;
    KNyxVector4 whole = scaling;
    if (parentScaling != KNyxVector4(1, 1, 1)) {
        const KNyxXMatrix turn = GetRotation();
        // Weighs the parent's scaling by how far the axis points along each parent axis. Below (2,
        // 1, 1), an axis halfway between X and Y gets 0.5 * 2 + 0.5 * 1 = 1.5.
        for (int axis = 0; axis < 3; ++axis)
            whole[axis] *= turn.GetRow(axis).DotProduct(turn.GetRow(axis) * parentScaling);
    }
    return whole;
}

void KColladaPlacement::Turn(const KNyxVector4& turn)
{
    if (turn.SquareLength() == 0 || inheritType == eRrSs)
        return;
    const KNyxXMatrix matrix = MakeRotation(turn);
    // The inverse of this product is the old inverse times that of the turn, which puts the new
    // factor on the right.
    postRotation = postRotation.SquareLength() == 0 ? turn : GetExactR(matrix * MakeRotation(postRotation));
    isRotationActive = true;

    // What applies before the post-rotation has to be given along the turned axes.
    const KNyxVector4 oldScaling = scaling;
    // A turn about Z makes (2, 3, 4) into (3, 2, 4). Without the copy, a value would be
    // overwritten before it is read.
    for (int axis = 0; axis < 3; ++axis)
        scaling[KColladaGetTurnedAxis(turn, axis)] = oldScaling[axis];
    // GetMatrix adds offset and pivot after the rotation, so their sum must not change: a pivot of
    // (1, 0, 0), turned by 90 degrees about Z to (0, 1, 0), adds (1, -1, 0) to the offset.
    rotationOffset += rotationPivot;
    for (KNyxVector4* vector : {&rotationPivot, &scalingOffset, &scalingPivot})
        *vector = matrix.MultT(*vector);
    rotationOffset -= rotationPivot;
}

int KColladaGetTurnedAxis(const KNyxVector4& turn, int axis)
{
    for (int about = 0; about < 3; ++about) {
        // The three indices add up to 3, so this is the remaining axis: about Z, X gives 3 - 2 - 0
        // = 1. It fits quarter turns about one axis, and tells nothing of the direction.
        if (turn[about] != 0 && about != axis)
            return 3 - about - axis;
    }
    return axis;
}

void KColladaPlacement::ApplyTo(KNyxNode& node) const
{
    node.SetDefaultT(translation);
    node.SetDefaultR(rotation);
    node.SetDefaultS(scaling);
    if (isRotationActive)
        node.SetRotationActive(true);
    node.SetRotationOrder(KNyxNode::eSourceSet, order);
    if (inheritType != eRSrs) // as new nodes have it
        node.SetTransformationInheritType(inheritType);

    // A node without pivots is smaller, and faster to evaluate.
    bool hasPivots = order != eEulerXYZ;
    for (auto [set, value] : {std::pair(&KNyxNode::SetPreRotation, &preRotation),
                              {&KNyxNode::SetPostRotation, &postRotation},
                              {&KNyxNode::SetRotationOffset, &rotationOffset},
                              {&KNyxNode::SetRotationPivot, &rotationPivot},
                              {&KNyxNode::SetScalingOffset, &scalingOffset},
                              {&KNyxNode::SetScalingPivot, &scalingPivot}}) {
        // Zeros are not set, which relies on the node still having its defaults.
        if (value->SquareLength() != 0) {
            (node.*set)(KNyxNode::eSourceSet, KNyxVector4((*value)[0], (*value)[1], (*value)[2]));
            hasPivots = true;
        }
    }
    if (hasPivots)
        node.UpdatePropertiesFromPivotsAndLimits();
}

} // namespace nyxsdk_cm_infra
