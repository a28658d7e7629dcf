#include "nyxfilesdk/geometry/conversion/ear_clipping.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"

#include <cfloat>

namespace nyxsdk_cm_infra
{

namespace
{

KgVector GetXYZ(const KNyxVector4& v) { return {v[0], v[1], v[2]}; }

/// Whether the way turns right from the first direction to the second, by more than an angle of that sine.
bool TurnsRight(const KgVector& normal, const KgVector& first, const KgVector& second, double sine)
{
    double turn = (normal * first) ^ second;
    return turn < 0 && turn * turn >= sine * sine * (first ^ first) * (second ^ second);
}

} // namespace

std::span<const int> KEarClipper::Cut(const KNyxMesh& mesh, int polygon, const KNyxVector4& normal)
{
    int size = mesh.GetPolygonSize(polygon);
    if (size < 3)
        return {};
    const std::span vertices(mesh.GetPolygonVertices() + mesh.GetPolygonIndex(polygon), size_t(size));
    auto isMissing = [count = unsigned(mesh.GetControlPointsCount())](int i) { return unsigned(i) >= count; };
    if (size == 3 || std::ranges::any_of(vertices, isMissing)) {
        mTriangles.resize(3 * size_t(size - 2));
        KTriangulation(mTriangles.data(), size);
        return mTriangles;
    }

    Begin(mesh.GetControlPoints(), vertices);
    const KgVector own = GetOwnNormal();
    if ((GetXYZ(normal) ^ own) > 0)
        Clip(GetXYZ(normal).GetNormalizedVector());
    else if (!IsConvex(own))
        Clip(own);
    if (mLeftCount > 0) {
        if (!mTriangles.empty() || !IsConvex(own))
            mWereAllSound = false;
        ZigZagRest();
    }
    return mTriangles;
}

std::span<const int> KEarClipper::ClipEars(const KNyxVector4* points, std::span<const int> vertices,
                                           const KNyxVector4& normal)
{
    Begin(points, vertices);
    Clip(GetXYZ(normal));
    return mTriangles;
}

void KEarClipper::Begin(const KNyxVector4* points, std::span<const int> vertices)
{
    mLeftCount = int(vertices.size());
    mCorners.resize(vertices.size());
    for (int i = 0; i < mLeftCount; ++i)
        mCorners[i] = {GetXYZ(points[vertices[i]]), i - 1, i + 1, -1};
    mCorners.front().previous = mLeftCount - 1;
    mCorners.back().next = 0;
    mBlockers.clear();
    mTriangles.clear();
    mFront = 0;
}

/// Newell's sum, about the first corner so that a polygon far from the origin loses no digits.
KgVector KEarClipper::GetOwnNormal() const
{
    const KgVector& origin = mCorners[0].position;
    KgVector sum;
    for (size_t i = 2; i < mCorners.size(); ++i)
        sum += (mCorners[i - 1].position - origin) * (mCorners[i].position - origin);
    return sum.GetNormalizedVector();
}

/// Straight corners count as convex, and sides without a length hide no turn.
bool KEarClipper::IsConvex(const KgVector& normal) const
{
    KgVector before;
    for (auto corner = mCorners.rbegin(); corner != mCorners.rend() && before == KgVector(); ++corner)
        before = mCorners[corner->next].position - corner->position;
    for (const KCorner& corner : mCorners) {
        const KgVector side = mCorners[corner.next].position - corner.position;
        if (TurnsRight(normal, before, side, 1e-9))
            return false;
        if (side != KgVector())
            before = side;
    }
    return true;
}

/// Leaves corners when it has gone once round them without finding an ear.
void KEarClipper::Clip(const KgVector& normal)
{
    mNormal = normal;
    for (int i = 0; i < mLeftCount; ++i)
        Classify(i);
    bool wasFront = false;
    for (int misses = 0; mLeftCount > 3;) {
        const int back = mCorners[mFront].previous;
        const bool isFrontEar = IsEar(mFront);
        const bool isBackEar = misses == 0 && IsEar(back); // else it has just been tried
        if (!isFrontEar && !isBackEar) {
            mFront = mCorners[mFront].next;
            if (++misses == mLeftCount)
                return;
            continue;
        }
        misses = 0;
        wasFront = isFrontEar && (!isBackEar || PrefersFront(wasFront));
        CutOff(wasFront ? std::exchange(mFront, mCorners[mFront].next) : back);
    }
    CutOff(mFront);
    mLeftCount = 0;
}

void KEarClipper::Classify(int index)
{
    KCorner& corner = mCorners[index];
    const KgVector& next = mCorners[corner.next].position;
    const KgVector base = mCorners[corner.previous].position - next;
    const double height = (mNormal * base) ^ (corner.position - next); // times the length of the base
    const bool isConvex = height > 0 && height * height > DBL_EPSILON * DBL_EPSILON * (base ^ base);
    if (!isConvex && corner.place < 0) {
        corner.place = int(mBlockers.size());
        mBlockers.push_back(index);
    } else if (isConvex && corner.place >= 0) {
        mBlockers[corner.place] = mBlockers.back();
        mCorners[mBlockers.back()].place = corner.place;
        mBlockers.pop_back();
        corner.place = -1;
    }
}

bool KEarClipper::IsEar(int index) const
{
    const KCorner& corner = mCorners[index];
    if (corner.place >= 0)
        return false;
    const KgVector& a = mCorners[corner.previous].position;
    const KgVector& b = corner.position;
    const KgVector& c = mCorners[corner.next].position;
    return std::ranges::none_of(mBlockers, [&](int blocker) {
        const KgVector& point = mCorners[blocker].position;
        auto isOutside = [&](const KgVector& from, const KgVector& to) {
            return TurnsRight(mNormal, to - from, point - from, DBL_EPSILON);
        };
        // The bridge to a hole passes twice through each of its ends.
        return !isOutside(c, a) && !isOutside(a, b) && !isOutside(b, c) && point != a && point != b &&
               point != c;
    });
}

/// Of two ears, the one that leaves the wider angle; of equal ones, each in turn.
bool KEarClipper::PrefersFront(bool wasFront) const
{
    const KCorner& front = mCorners[mFront];
    const KCorner& back = mCorners[front.previous];
    auto getCosine = [&](const KgVector& at) {
        return (mCorners[front.next].position - at).GetNormalizedVector() ^
               (mCorners[back.previous].position - at).GetNormalizedVector();
    };
    const double difference = getCosine(back.position) - getCosine(front.position);
    return std::abs(difference) >= DBL_EPSILON ? difference < 0 : !wasFront;
}

void KEarClipper::CutOff(int corner)
{
    const int previous = mCorners[corner].previous;
    const int next = mCorners[corner].next;
    for (int each : {previous, corner, next})
        mTriangles.push_back(each);
    mCorners[previous].next = next;
    mCorners[next].previous = previous;
    if (--mLeftCount > 3) {
        Classify(previous);
        Classify(next);
    }
}

void KEarClipper::ZigZagRest()
{
    mRest.clear();
    for (int corner = mFront; int(mRest.size()) < mLeftCount; corner = mCorners[corner].next)
        mRest.push_back(corner);
    const size_t begin = mTriangles.size();
    mTriangles.resize(begin + 3 * (mRest.size() - 2));
    KTriangulation(&mTriangles[begin], mLeftCount);
    for (int& corner : std::span(mTriangles).subspan(begin))
        corner = mRest[corner];
}

} // namespace nyxsdk_cm_infra
