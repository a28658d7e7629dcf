/*
 * Cuts a polygon into triangles by taking off ears, convex corners whose triangle no other corner
 * blocks. The corners form a ring linked by index; a cut relinks the neighbours and moves no
 * element, so corner numbers stay valid. Corners that are not convex are listed as blockers, the
 * only ones an ear test looks at, and a long list gets a tree of boxes. Triangles name corners of
 * the polygon, not control points, and the returned span lasts until the next call.
 */
#include "nyxfilesdk/geometry/conversion/ear_clipping.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"

#include <bit>

namespace nyxsdk_cm_infra
{

namespace
{

KgVector GetXYZ(const KNyxVector4& v) { return {v[0], v[1], v[2]}; }

/// Whether the way turns right from the first direction to the second, by more than an angle of that sine.
bool TurnsRight(const KgVector& normal, const KgVector& first, const KgVector& second, double sine)
{
    // For these vectors * is the cross product and ^ the dot product. normal * first points to the
    // left of first, so a negative turn is a right one: with normal z, first x and second -y it is
    // -1. Comparing squares saves the roots, and a direction of length 0 never counts as a turn.
    double turn = (normal * first) ^ second;
    return turn < 0 && turn * turn >= sine * sine * (first ^ first) * (second ^ second);
}

constexpr size_t kManyBlockers = 50;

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
    // A given normal that is zero or points against the polygon's own is not used. A convex
    // polygon then skips the clipping, and ZigZagRest cuts it whole.
    if ((GetXYZ(normal) ^ own) > 0)
        Clip(GetXYZ(normal).GetNormalizedVector());
    else if (!IsConvex(own))
        Clip(own);
    if (mLeftCount > 0) {
        // The order of the two tests matters: IsConvex follows the links, which describe the whole
        // polygon only while no ear has been cut off.
        if (!mTriangles.empty() || !IsConvex(own))
            mWereAllSound = false;
        ZigZagRest();
    }
    return mTriangles;
}

std::span<const int> KEarClipper::ClipEars(const KNyxVector4* points, std::span<const int> vertices,
                                           const KNyxVector4& normal)
{
    // Nothing is checked here: there have to be at least three vertices, all valid in points. Clip
    // may stop early, and then the triangles cover only a part.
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

/// Straight corners count as convex, and sides without a length hide no turn. The tip of a slit is no
/// straight corner, but for a polygon without an area.
bool KEarClipper::IsConvex(const KgVector& normal) const
{
    KgVector before;
    for (auto corner = mCorners.rbegin(); corner != mCorners.rend() && before == KgVector(); ++corner)
        before = mCorners[corner->next].position - corner->position;
    bool hasLeftTurn = false, hasTip = false;
    for (const KCorner& corner : mCorners) {
        const KgVector side = mCorners[corner.next].position - corner.position;
        if (TurnsRight(normal, before, side, 1e-9))
            return false;
        const bool turnsLeft = TurnsRight(normal, side, before, 1e-9);
        hasLeftTurn |= turnsLeft;
        hasTip |= !turnsLeft && (before ^ side) < 0;
        if (side != KgVector())
            before = side;
    }
    return !hasLeftTurn || !hasTip;
}

/// Leaves corners when it has gone once round them without finding an ear.
void KEarClipper::Clip(const KgVector& normal)
{
    mNormal = normal;
    // Has to be empty before the first Classify, which would otherwise update the tree of an
    // earlier polygon. Planting after the classification also saves an update for each blocker.
    mTree.clear();
    for (int i = 0; i < mLeftCount; ++i)
        Classify(i);
    auto isModest = [](const KgVector& v) { return (v ^ v) < 1e100; };
    if (mBlockers.size() > kManyBlockers && isModest(normal) &&
        std::ranges::all_of(mCorners, isModest, &KCorner::position))
        PlantTree();
    bool wasFront = false;
    for (int misses = 0; mLeftCount > 3;) {
        const int back = mCorners[mFront].previous;
        const bool isFrontEar = IsEar(mFront);
        const bool isBackEar = misses == 0 && IsEar(back); // else it has just been tried
        if (!isFrontEar && !isBackEar) {
            mFront = mCorners[mFront].next;
            // Each miss moves the front on by one, so this count means that all corners left were
            // tried since the last cut.
            if (++misses == mLeftCount)
                return;
            continue;
        }
        misses = 0;
        wasFront = isFrontEar && (!isBackEar || PrefersFront(wasFront));
        CutOff(wasFront ? std::exchange(mFront, mCorners[mFront].next) : back);
    }
    // The last three corners are not tested. Five corners give two cuts in the loop and this one,
    // three triangles. The count of 0 tells Cut that nothing is left.
    CutOff(mFront);
    mLeftCount = 0;
}

void KEarClipper::Classify(int index)
{
    KCorner& corner = mCorners[index];
    const KgVector& next = mCorners[corner.next].position;
    const KgVector base = mCorners[corner.previous].position - next;
    const double height = (mNormal * base) ^ (corner.position - next); // times the length of the base
    // The height is the corner's distance from the base times the base's length, so for a normal
    // of length 1 the squares compare that distance with DBL_EPSILON. For (0, 0), (1, 0), (1, 1)
    // height is 1 and base ^ base is 2: convex. A straight corner has height 0 and becomes a
    // blocker.
    const bool isConvex = height > 0 && height * height > DBL_EPSILON * DBL_EPSILON * (base ^ base);
    if (!isConvex && corner.place < 0) {
        corner.place = int(mBlockers.size());
        mBlockers.push_back(index);
    } else if (isConvex && corner.place >= 0) {
        // The last blocker fills the gap, and its place has to follow it. The corner's own place
        // is reset afterwards, since it may be that last one.
        mBlockers[corner.place] = mBlockers.back();
        mCorners[mBlockers.back()].place = corner.place;
        mBlockers.pop_back();
        corner.place = -1;
    } else {
        return;
    }
    if (!mTree.empty())
        UpdateTree(index);
}

bool KEarClipper::IsEar(int index) const
{
    const KCorner& corner = mCorners[index];
    if (corner.place >= 0)
        return false;
    const KgVector& a = mCorners[corner.previous].position;
    const KgVector& b = corner.position;
    const KgVector& c = mCorners[corner.next].position;
    auto blocks = [&](int blocker) {
        const KgVector& point = mCorners[blocker].position;
        auto isOutside = [&](const KgVector& from, const KgVector& to) {
            return TurnsRight(mNormal, to - from, point - from, DBL_EPSILON);
        };
        // The bridge to a hole passes twice through each of its ends.
        return !isOutside(c, a) && !isOutside(a, b) && !isOutside(b, c) && point != a && point != b &&
               point != c;
    };
    return mTree.empty() ? std::ranges::none_of(mBlockers, blocks) : !AnyBlockerNear(index, blocks);
}

// The tree of blockers

void KEarClipper::KBox::Add(const KBox& other)
{
    for (int axis = 0; axis < 2; ++axis) {
        low[axis] = std::min(low[axis], other.low[axis]);
        high[axis] = std::max(high[axis], other.high[axis]);
    }
}

bool KEarClipper::KBox::IsApartFrom(const KBox& other) const
{
    return low[0] > other.high[0] || high[0] < other.low[0] || low[1] > other.high[1] ||
           high[1] < other.low[1];
}

void KEarClipper::PlantTree()
{
    // Crossing with x or y, whichever the normal extends less along, keeps the result from
    // vanishing. The two axes and the normal are right-handed, so left turns stay left in the
    // plane and AnyBlockerNear can expect a positive area.
    const KgVector away = std::abs(mNormal.x) < std::abs(mNormal.y) ? KgVector(1, 0, 0) : KgVector(0, 1, 0);
    mAxes[0] = (mNormal * away).GetNormalizedVector();
    mAxes[1] = (mNormal * mAxes[0]).GetNormalizedVector();
    // Node n has the children 2n and 2n + 1, and each corner has its own leaf: 100 corners give
    // 256 nodes, with corner 5 at 133. Leaves of other corners than blockers keep the default box.
    mTree.assign(2 * std::bit_ceil(mCorners.size()), {});
    const size_t firstLeaf = mTree.size() / 2;
    for (int blocker : mBlockers)
        mTree[firstLeaf + size_t(blocker)] = Flatten(blocker);
    for (size_t node = firstLeaf - 1; node > 0; --node)
        JoinChildren(node);
}

void KEarClipper::JoinChildren(size_t node)
{
    mTree[node] = mTree[2 * node];
    mTree[node].Add(mTree[2 * node + 1]);
}

void KEarClipper::UpdateTree(int corner)
{
    size_t node = mTree.size() / 2 + size_t(corner);
    mTree[node] = mCorners[corner].place >= 0 ? Flatten(corner) : KBox();
    while ((node /= 2) > 0)
        JoinChildren(node);
}

KEarClipper::KBox KEarClipper::Flatten(int corner) const
{
    const KgVector place = mCorners[corner].position - mCorners[0].position;
    const double x = place ^ mAxes[0], y = place ^ mAxes[1];
    return {{x, y}, {x, y}};
}

/// Whether the function is true for a blocker in the ear at this corner. It is asked for those nearby.
template <class Function>
bool KEarClipper::AnyBlockerNear(int corner, Function blocks) const
{
    const KBox ear[] = {Flatten(mCorners[corner].previous), Flatten(corner), Flatten(mCorners[corner].next)};
    KBox region;
    for (const KBox& point : ear)
        region.Add(point);
    const double margin = region.high[0] - region.low[0] + region.high[1] - region.low[1];
    const double area = (ear[1].low[0] - ear[0].low[0]) * (ear[2].low[1] - ear[0].low[1]) -
                        (ear[1].low[1] - ear[0].low[1]) * (ear[2].low[0] - ear[0].low[0]);
    if (!(area > 1e-12 * margin * margin)) // rounding lets so thin an ear reach beyond its ends
        return std::ranges::any_of(mBlockers, blocks);
    for (int axis = 0; axis < 2; ++axis) {
        region.low[axis] -= margin;
        region.high[axis] += margin;
    }
    auto isBeyondSide = [&](const KBox& box, const double* from, const double* to) {
        // Takes the box corner that lies farthest to the left of the side. If even that is on the
        // right, the whole box is outside the ear, which runs counter-clockwise.
        const double x = to[0] - from[0], y = to[1] - from[1];
        const double a = x * ((x > 0 ? box.high : box.low)[1] - from[1]);
        const double b = y * ((y > 0 ? box.low : box.high)[0] - from[0]);
        return a - b < -1e-9 * margin * margin; // by more than rounding
    };
    auto isApart = [&](const KBox& box) {
        return box.IsApartFrom(region) || isBeyondSide(box, ear[0].low, ear[1].low) ||
               isBeyondSide(box, ear[1].low, ear[2].low) || isBeyondSide(box, ear[2].low, ear[0].low);
    };
    const size_t firstLeaf = mTree.size() / 2;
    for (size_t node = 1; node > 0;) {
        const bool isNear = !isApart(mTree[node]);
        if (isNear && node < firstLeaf) {
            node *= 2;
            continue;
        }
        if (isNear && blocks(int(node - firstLeaf)))
            return true;
        // Each trailing one bit is a step up from a right child; adding 1 then leads from a left
        // child to its sibling, so no stack is needed. With 8 nodes, 5 (101) becomes 2 and then 3,
        // while 7 (111) becomes 0, which ends the walk.
        node >>= std::countr_one(node); // up from a right child
        node += node > 0;
    }
    return false;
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
    // Cutting off the front leaves the back corner between back.previous and front.next, so that
    // angle is measured at the back. With 90 degrees there and 60 at the front the difference is 0
    // - 0.5, and the front goes.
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
    // Both neighbours have a new angle and may enter or leave the blockers. With three corners
    // left nothing is tested any more.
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
    // KTriangulation numbers the corners within mRest, so its results are turned into corner
    // numbers of the polygon. With four ears cut from ten corners, the six left add four
    // triangles, which makes the full 8.
    for (int& corner : std::span(mTriangles).subspan(begin))
        corner = mRest[corner];
}

} // namespace nyxsdk_cm_infra
