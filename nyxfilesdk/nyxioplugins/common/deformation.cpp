/*
 * Bakes the deformers of a mesh into plain arrays. The shapes add weighted offsets to the points
 * in place. For the skin, the constructor folds the clusters into one matrix and one weight for
 * each control point, and Move and Turn then only read that table. Normals can also be turned
 * without a skin, by comparing the polygons under the mesh's own control points with those under
 * the given ones, so the mesh must still hold its former points at that time.
 */
#include "nyxfilesdk/nyxioplugins/common/deformation.h"

#include "nyxfilesdk/geometry/area_normal.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/vector_turn.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <array>
#include <bit>
#include <cmath>
#include <numeric>

namespace nyxsdk_cm_infra
{

void ComputeShapeDeformation(const KNyxMesh& mesh, KNyxVector4* points)
{
    // The points from before the first shape. Each offset is measured from them, so shapes add up
    // in any order and don't build on each other.
    std::vector<KNyxVector4> base;
    for (int i = 0; i < mesh.GetShapeCount(); ++i) {
        const KNyxShape* shape = mesh.GetShape(i);
        const double weight = mesh.GetDefaultShape(mesh.GetShapeName(i)) / 100;
        if (!shape || weight == 0)
            continue;
        if (base.empty())
            base.assign(points, points + mesh.GetControlPointsCount());
        const KLoadedContent content(*shape);
        const KNyxVector4* targets = shape->GetControlPoints();
        // A shape with fewer points than the mesh leaves the rest where they are, and surplus ones
        // are ignored.
        const size_t count = std::min(base.size(), size_t(shape->GetControlPointsCount()));
        // With a default weight of 50, a point at 2 whose target is 6 moves by (6 - 2) * 0.5 = 2.
        for (size_t j = 0; j < count; ++j)
            points[j] += (targets[j] - base[j]) * weight;
    }
}

namespace
{

// Adding 0.0 turns -0.0 into 0.0, so that the two equal zeros also get equal bits. As integers,
// even NaN has a firm place in the order, which sorting needs.
uint64_t ToBits(double value) { return std::bit_cast<uint64_t>(value + 0.0); }

} // namespace

void TurnWithPolygons(const KNyxMesh& mesh, const KNyxVector4* points, std::span<KNyxVector4> normals)
{
    const KNyxVector4* const formerPoints = mesh.GetControlPoints();
    // There must be one normal for each polygon vertex of the mesh, as their number is taken for
    // the length of the vertex list.
    const std::span vertices(mesh.GetPolygonVertices(), normals.size());
    const auto isPoint = [&](int point) { return unsigned(point) < unsigned(mesh.GetControlPointsCount()); };
    std::vector<std::pair<KNyxVector4, KNyxVector4>> areas; // of each polygon, before and now
    std::vector<int> polygons(normals.size());              // by corner
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        const std::span corners = vertices.subspan(size_t(polygon.mIndex), size_t(polygon.mSize));
        // A single index outside the control points makes the whole polygon count as one without
        // corners, so getArea never reads beyond the points.
        const int count = std::ranges::all_of(corners, isPoint) ? polygon.mSize : 0;
        const auto getArea = [&](const KNyxVector4* from) {
            return ComputeAreaNormal(count, [&](int i) { return from[corners[size_t(i)]]; });
        };
        // This is the index of the entry that the next line appends, so it must come first.
        std::fill_n(polygons.begin() + polygon.mIndex, polygon.mSize, int(areas.size()));
        areas.emplace_back(getArea(formerPoints), getArea(points));
    }

    // Polygons on both sides of a seam have points of their own. Many programs work normals out for each
    // corner: those of a smooth point differ in their last digits.
    const auto getKey = [&](int corner) {
        const int point = vertices[size_t(corner)];
        const KNyxVector4 place = isPoint(point) ? formerPoints[point] : KNyxVector4();
        const KNyxVector4& normal = normals[size_t(corner)];
        const auto round = [&](int axis) { return ToBits(std::round(normal[axis] * 1000)); };
        // Corners belong together if they had the same place and the same normal to a thousandth:
        // 0.70711 and 0.70708 both round to 707. The two sides of a hard edge have different
        // normals and so stay apart.
        return std::array{ToBits(place[0]), ToBits(place[1]), ToBits(place[2]), round(0), round(1), round(2)};
    };
    std::vector<int> order(normals.size());
    std::iota(order.begin(), order.end(), 0);
    // Puts corners with equal keys next to each other, so that each group is one run in the order.
    std::ranges::sort(order, {}, getKey);
    for (auto begin = order.begin(), end = begin; begin != order.end(); begin = end) {
        KNyxVector4 before(0, 0, 0, 0), now(0, 0, 0, 0);
        for (const auto key = getKey(*begin); end != order.end() && getKey(*end) == key; ++end) {
            const auto& [areaBefore, areaNow] = areas[size_t(polygons[size_t(*end)])];
            before += areaBefore;
            now += areaNow;
        }
        // Without a direction before or now, as when the areas cancel out, no turn can be told and
        // the normals stay. The negated form also catches NaN.
        if (!(before.SquareLength() > 0 && now.SquareLength() > 0))
            continue;
        before.Normalize();
        now.Normalize();
        const KNyxVector4 middle = before + now;
        const double whole = 1 + before.DotProduct(now); // 0 for half a turn, which has no middle
        for (const int corner : std::span(begin, end)) {
            KNyxVector4& normal = normals[size_t(corner)];
            // The shortest turn that takes the one direction to the other, without angles. From
            // (0, 0, 1) to (1, 0, 0), the middle is (1, 0, 1) and the whole 1: a normal (0, 0, 1)
            // becomes (-1, 0, 0) and, with twice the new direction added, (1, 0, 0).
            normal = whole > 1e-12 ? normal - middle * (middle.DotProduct(normal) / whole) +
                                         now * (2 * before.DotProduct(normal))
                                   : -normal;
        }
    }
}

KSkinDeformation::KSkinDeformation(const KNyxXMatrix& global, const KNyxMesh& mesh)
{
    if (mesh.GetDeformerCount(KNyxDeformer::eSkin) == 0)
        return;
    auto* skin = KNyxCast<KNyxSkin>(mesh.GetDeformer(0, KNyxDeformer::eSkin));
    const int clusterCount = skin ? skin->GetClusterCount() : 0;
    if (clusterCount == 0)
        return;
    mMode = skin->GetCluster(0)->GetLinkMode();
    mInfluences.resize(size_t(mesh.GetControlPointsCount()));
    // The other modes sum up weighted matrices and must start from zero. The additive mode
    // multiplies, and would never get away from zero.
    if (mMode != KNyxCluster::eAdditive) {
        for (KInfluence& influence : mInfluences)
            MatrixScale(influence.matrix, 0);
    }

    for (int i = 0; i < clusterCount; ++i) {
        KNyxCluster& cluster = *skin->GetCluster(i);
        if (!cluster.GetLink())
            continue;
        KNyxXMatrix referenceThen, referenceNow = global, linkThen;
        if (KNyxNode* model = mMode == KNyxCluster::eAdditive ? cluster.GetAssociateModel() : nullptr) {
            cluster.GetTransformAssociateModelMatrix(referenceThen);
            referenceNow = model->GetGlobalFromDefaultTake();
        } else {
            cluster.GetTransformMatrix(referenceThen);
        }
        cluster.GetTransformLinkMatrix(linkThen);
        const KNyxXMatrix linkNow = cluster.GetLink()->GetGlobalFromDefaultTake();
        // Read from right to left: from the reference to the world at binding time, into the
        // link's space, out to the world with the link where it is now, and back into the
        // reference's space.
        Add(cluster, InvertScaled(referenceNow) * linkNow * InvertScaled(linkThen) * referenceThen);
    }
}

void KSkinDeformation::Add(const KNyxCluster& cluster, const KNyxXMatrix& transform)
{
    const int* points = cluster.GetControlPointIndices();
    const double* weights = cluster.GetControlPointWeights();
    for (int i = 0, count = cluster.GetControlPointIndicesCount(); i < count; ++i) {
        // The cast makes a negative index huge, so one comparison rejects both ends.
        if (weights[i] == 0 || size_t(points[i]) >= mInfluences.size())
            continue;
        KInfluence& influence = mInfluences[size_t(points[i])];
        KNyxXMatrix share = transform;
        MatrixScale(share, weights[i]);
        if (mMode == KNyxCluster::eAdditive) {
            // With a weight of 0.25, a quarter of the transform and three quarters of the
            // identity. It is multiplied from the left and so acts after the earlier clusters,
            // which makes their order matter. The weight of 1 only marks the point as influenced.
            MatrixAddToDiagonal(share, 1 - weights[i]);
            influence = {share * influence.matrix, 1};
        } else {
            MatrixAdd(influence.matrix, share);
            influence.weight += weights[i];
        }
    }
}

KNyxVector4 KSkinDeformation::Move(int point, const KNyxVector4& position) const
{
    if (size_t(point) >= mInfluences.size() || mInfluences[size_t(point)].weight == 0)
        return position;
    const auto& [matrix, weight] = mInfluences[size_t(point)];
    const KNyxVector4 moved = matrix.MultT(position);
    // With weights of 0.5 and 0.25, the sum is divided by 0.75 in the normalizing mode, while the
    // total-one mode fills the missing 0.25 with the point's old position.
    return mMode == KNyxCluster::eNormalize ? moved / weight
           : mMode == KNyxCluster::eTotal1  ? moved + position * (1 - weight)
                                            : moved;
}

KNyxVector4 KSkinDeformation::Turn(int point, const KNyxVector4& normal) const
{
    if (size_t(point) >= mInfluences.size() || mInfluences[size_t(point)].weight == 0)
        return normal;
    auto [matrix, weight] = mInfluences[size_t(point)];
    // The same filling as in Move, done on the matrix. The division of the normalizing mode is
    // left out, as a positive factor on the whole matrix doesn't change a normal's direction.
    if (mMode == KNyxCluster::eTotal1)
        MatrixAddToDiagonal(matrix, 1 - weight);
    return KVectorTurn(matrix, KVectorTurn::eNormals)(normal);
}

void MatrixScale(KNyxXMatrix& matrix, double factor)
{
    double* elements = matrix;
    for (int i = 0; i < 16; ++i)
        elements[i] *= factor;
}

void MatrixAddToDiagonal(KNyxXMatrix& matrix, double value)
{
    // The last element belongs to it too: for a sum of affine matrices it holds the sum of the
    // weights, and so comes back to 1.
    for (int i = 0; i < 4; ++i)
        matrix[i][i] += value;
}

void MatrixAdd(KNyxXMatrix& destination, const KNyxXMatrix& source)
{
    double* sums = destination;
    const double* added = source;
    for (int i = 0; i < 16; ++i)
        sums[i] += added[i];
}

} // namespace nyxsdk_cm_infra
