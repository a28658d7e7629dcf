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
        const size_t count = std::min(base.size(), size_t(shape->GetControlPointsCount()));
        for (size_t j = 0; j < count; ++j)
            points[j] += (targets[j] - base[j]) * weight;
    }
}

namespace
{

/// Three directions of length 1 that turn with a polygon; 0 for one without an area.
struct KPolygonAxes
{
    KPolygonAxes(const KNyxVector4* points, std::span<const int> corners)
        : front(ComputeAreaNormal(int(corners.size()), [&](int i) { return points[corners[size_t(i)]]; }))
    {
        front.Normalize();
        side = front.CrossProduct(points[corners[2]] - points[corners[0]]); // a side may have no length
        side.Normalize();
        along = side.CrossProduct(front);
    }
    bool AreClear() const { return along.SquareLength() > 0; }

    KNyxVector4 front, side, along;
};

uint64_t ToBits(double value) { return std::bit_cast<uint64_t>(value + 0.0); }

/// Gives all points that share their place, before and now, one number: polygons on both sides of a seam have
/// points of their own.
std::vector<int> NumberPlaces(const KNyxMesh& mesh, const KNyxVector4* points)
{
    const auto getPlaces = [&](int point) {
        const KNyxVector4 &before = mesh.GetControlPoints()[point], &now = points[point];
        return std::array{ToBits(before[0]), ToBits(before[1]), ToBits(before[2]),
                          ToBits(now[0]),    ToBits(now[1]),    ToBits(now[2])};
    };
    std::vector<int> order(size_t(mesh.GetControlPointsCount())), numbers(order.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, getPlaces);
    for (size_t i = 1; i < order.size(); ++i)
        numbers[size_t(order[i])] =
            numbers[size_t(order[i - 1])] + (getPlaces(order[i]) != getPlaces(order[i - 1]));
    return numbers;
}

} // namespace

void TurnWithPolygons(const KNyxMesh& mesh, const KNyxVector4* points, std::span<KNyxVector4> normals)
{
    const std::span vertices(mesh.GetPolygonVertices(), normals.size());
    const auto isPoint = [&](int point) { return unsigned(point) < unsigned(mesh.GetControlPointsCount()); };
    std::vector<KNyxVector4> turned(normals.begin(), normals.end());
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        const std::span corners = vertices.subspan(size_t(polygon.mIndex), size_t(polygon.mSize));
        if (corners.size() < 3 || !std::ranges::all_of(corners, isPoint))
            continue;
        const KPolygonAxes before(mesh.GetControlPoints(), corners), now(points, corners);
        if (!before.AreClear() || !now.AreClear())
            continue;
        for (KNyxVector4& normal : std::span(turned).subspan(size_t(polygon.mIndex), corners.size()))
            normal = now.front * normal.DotProduct(before.front) + now.side * normal.DotProduct(before.side) +
                     now.along * normal.DotProduct(before.along);
    }

    const std::vector<int> places = NumberPlaces(mesh, points);
    // Many programs work normals out for each corner: those of a smooth point differ in their last digits.
    const auto getKey = [&](int corner) {
        const int point = vertices[size_t(corner)];
        const KNyxVector4& normal = normals[size_t(corner)];
        const auto round = [&](int axis) { return ToBits(std::round(normal[axis] * 10000)); };
        return std::tuple(isPoint(point) ? places[size_t(point)] : -1, round(0), round(1), round(2));
    };
    std::vector<int> order(normals.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, getKey);
    for (auto begin = order.begin(), end = begin; begin != order.end(); begin = end) {
        KNyxVector4 sum(0, 0, 0, 0);
        const auto key = getKey(*begin);
        for (; end != order.end() && getKey(*end) == key; ++end)
            sum += turned[size_t(*end)];
        for (const int corner : std::span(begin, end))
            turned[size_t(corner)] = sum;
    }
    std::ranges::copy(turned, normals.begin());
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
        Add(cluster, InvertScaled(referenceNow) * linkNow * InvertScaled(linkThen) * referenceThen);
    }
}

void KSkinDeformation::Add(const KNyxCluster& cluster, const KNyxXMatrix& transform)
{
    const int* points = cluster.GetControlPointIndices();
    const double* weights = cluster.GetControlPointWeights();
    for (int i = 0, count = cluster.GetControlPointIndicesCount(); i < count; ++i) {
        if (weights[i] == 0 || size_t(points[i]) >= mInfluences.size())
            continue;
        KInfluence& influence = mInfluences[size_t(points[i])];
        KNyxXMatrix share = transform;
        MatrixScale(share, weights[i]);
        if (mMode == KNyxCluster::eAdditive) {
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
    return mMode == KNyxCluster::eNormalize ? moved / weight
           : mMode == KNyxCluster::eTotal1  ? moved + position * (1 - weight)
                                            : moved;
}

KNyxVector4 KSkinDeformation::Turn(int point, const KNyxVector4& normal) const
{
    if (size_t(point) >= mInfluences.size() || mInfluences[size_t(point)].weight == 0)
        return normal;
    auto [matrix, weight] = mInfluences[size_t(point)];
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
