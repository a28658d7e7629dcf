/*
 * Builds frames and rotations from points, directions and angles, blends between two of them, fits
 * boxes, splits polygons into triangles and meets rays with a sphere. A frame is put together from
 * perpendicular unit vectors, made by cross products and written as the rows of a matrix, so the
 * axes start at elements 0, 4 and 8. Both ray functions end in HitSphere, which solves for the
 * meeting point. Nothing is kept between calls.
 */
#include "nyxfilesdk/math/geometry.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

// Writes three doubles per row. The fourth column and the translation row stay as the caller left
// them, so a frame may get its position before its axes.
void SetRows(double* m, const KgVector& row0, const KgVector& row1, const KgVector& row2)
{
    KgeVectorSet(m, row0.x, row0.y, row0.z);
    KgeVectorSet(m + 4, row1.x, row1.y, row1.z);
    KgeVectorSet(m + 8, row2.x, row2.y, row2.z);
}

/// Rounding can carry a ray that only touches the sphere past it: one that is known to hit does so anyway.
bool HitSphere(KgVector& out, const KgVector& center, double radius, const KgVector& origin,
               const KgVector& dir, bool nearRoot, bool isKnownToHit)
{
    // From the closest point of the line: with far origins the usual formula loses all digits.
    double length2 = dir ^ dir;
    // In units of dir, which need not have length 1. For radius 5 about 0, origin (-10, 3, 0) and
    // dir (2, 0, 0), middle is 5, the closest point (0, 3, 0), chord2 16 and half 2: the roots 3
    // and 7 give (-4, 3, 0) and (4, 3, 0).
    double middle = ((center - origin) ^ dir) / length2;
    KgVector closest = origin + dir * middle - center;
    double chord2 = radius * radius - (closest ^ closest);
    if (isKnownToHit && chord2 < 0)
        chord2 = 0;
    // Written this way round to turn down a NaN as well, which a dir of length 0 leads to. The
    // output is then left untouched.
    if (!(chord2 >= 0))
        return false;
    double half = std::sqrt(chord2 / length2);
    KgeVectorAdd(out, origin, dir * (nearRoot ? middle - half : middle + half));
    return true;
}

} // namespace

void KLookAtRoll2Transformation(KgeAMatrix& m, const KgeTVector& position, const KgeTVector& target,
                                double roll, const KgeTVector& up)
{
    KgVector forward = (KgVector(target) - position).GetNormalizedVector();
    // With forward along x and up along y, side is z and side * forward is y again, so the rows
    // are right-handed.
    KgVector side = (forward * KgVector(up)).GetNormalizedVector();
    KgeAMatrix frame(position);
    SetRows(frame, forward, side * forward, side);
    KgeRMatrixMult(frame, frame, KgeRMatrix(roll, 0, 0));
    KgeMatrixCopy(m, frame);
}

void KTransformation2LookAtRoll(KgeTVector& target, double* roll, KgeTVector& position, const KgeAMatrix& m)
{
    KgeRVector angles;
    KgeMatrixToEulerXYZ(angles, m);
    *roll = angles.x;
    position = KgeTVector(m);
    // The matrix passes as a pointer to its first double, which makes it row 0 here, the x axis.
    // With the identity at (2, 0, 0) the target is (3, 0, 0).
    KgeVectorAdd(target, position, m);
}

void Orthogonalize(KgeRMatrix& r)
{
    KgeVectorNormalize(r, r);
    // Row 2 is made from the old row 1 and must come before row 1 is replaced. What row 2 held
    // before is ignored. The last product needs no normalizing, since its factors are
    // perpendicular and of unit length.
    KgeVectorCross(r + 8, r, r + 4);
    KgeVectorNormalize(r + 8, r + 8);
    KgeVectorCross(r + 4, r + 8, r);
}

double ComputeAxisRM(KgeRMatrix& r, const KgeTVector& axis, const KgeTVector& up)
{
    KgVector row0(axis);
    double length = row0.Length();
    row0 /= length;
    KgVector row1 = KgVector(up) * row0;
    // For an axis of length 0 the division above has left no usable row0, so the length is tested
    // first. An axis (2, 0, 0) with up (0, 0, 1) gives the rows x, y, z and returns 2.
    if (length > 0 && row1.Length() > 0) {
        row1.Normalize();
        SetRows(r, row0, row1, row0 * row1);
    } else {
        r.Init();
    }
    return length;
}

KgeRMatrix KgeMatrixRotation(double angle, const KgeTVector& axis)
{
    KgeRMatrix result;
    KgVector a(axis);
    if (!(a.Length() > 0))
        return result;
    a.Normalize();
    double c, s = SinCosDeg(angle, c);
    KgVector part = a * (1 - c);
    // Each row is the image of one axis. For 90 degrees about z, c is 0 and s is 1, which makes
    // row 0 (0, 1, 0): x turns to y.
    SetRows(result, a * part.x + KgVector(c, s * a.z, -s * a.y), a * part.y + KgVector(-s * a.z, c, s * a.x),
            a * part.z + KgVector(s * a.y, -s * a.x, c));
    return result;
}

KgeRMatrix GetRotMatrixWith2Points(const KgVector& origin, const KgVector& a, const KgVector& b)
{
    KgVector from = a - origin, to = b - origin;
    double cosine = (from ^ to) / from.Length() / to.Length();
    // Rounding can push the cosine out of the range of acos, and a point equal to the origin makes
    // it NaN. The negated test sends NaN to -1 too; the cross product is then no usable axis, and
    // the identity results.
    cosine = !(cosine > -1) ? -1 : std::min(cosine, 1.0);
    return KgeMatrixRotation(KgeRadToDeg(std::acos(cosine)), KgeTVector(from * to));
}

void ThreePointsTransform(KgeAMatrix& m, double& area2, double& sinAngle, const KgeTVector& p1,
                          const KgeTVector& p2, const KgeTVector& p3)
{
    // For (0, 0, 0), (3, 0, 0) and (0, 4, 0) the normal is (0, 0, 12), so area2 is 12 and sinAngle
    // 12 / 3 / 4 = 1. The sum of the sides is twice the median, here (3, 4, 0), and row 1 becomes
    // (0.6, 0.8, 0).
    KgVector side2 = KgVector(p2) - p1, side3 = KgVector(p3) - p1;
    KgVector normal = side2 * side3;
    KgeMatrixSetT(m, (KgVector(p1) + p2 + p3) / 3);
    area2 = normal.Length();
    if (area2 > 0) {
        sinAngle = area2 / side2.Length() / side3.Length();
        normal /= area2;
        KgVector row2 = (normal * (side2 + side3)).GetNormalizedVector();
        SetRows(m, normal, row2 * normal, row2);
    } else {
        sinAngle = 0;
        KgeMatrixSetR(m, KgeRMatrix());
    }
}

void GetRToH(KgeRMatrix& r, const KgeTVector& from, const KgeTVector& to, double h)
{
    KgVector now = KgVector(to) - from;
    KgeQuaternion q;
    if (double distance2 = now ^ now; distance2 > 0) {
        // The point at height h; where none is at this distance, the one straight above or below.
        double rise = h - from.y;
        // From the origin, the point (3, 4, 0) at h = 3 has distance 5 and rise 3, so reach is 4
        // and wanted (4, 3, 0). The maximum keeps the root real when the height is out of reach.
        double reach = std::sqrt(std::max(0.0, distance2 - rise * rise));
        double level = std::hypot(now.x, now.z);
        KgVector wanted(reach, rise, 0);
        // A point straight above or below has no heading; the x direction set before then serves.
        // Where both points coincide, q stays the identity.
        if (level > 0)
            wanted = KgVector(now.x / level * reach, rise, now.z / level * reach);
        KgeDirectionsToQuaternion(q, now, wanted);
    }
    KgeQuaternionToMatrix(r, q);
}

void KgeLinearInterpolation(KgeTVector& out, const KgeTVector& a, const KgeTVector& b, double t)
{
    if (t <= 0)
        out = a;
    else if (t >= 1)
        out = b;
    else
        out = KgeTVector(KgVector(a) * (1 - t) + KgVector(b) * t);
}

void KgeLinearInterpolation(KgeRMatrix& out, const KgeRMatrix& a, const KgeRMatrix& b, double t)
{
    if (t <= 0) {
        out = a;
    } else if (t >= 1) {
        out = b;
    } else {
        KgeQuaternion q;
        // Blending the elements of the matrices would bend the rows out of square, so the way
        // between goes through quaternions.
        KgeQuaternionBlend(q, KgeQuaternion(a), 1 - t, KgeQuaternion(b), t);
        KgeQuaternionToMatrix(out, q);
    }
}

double TriangleBaseAngle(double a, double b, double c)
{
    // The law of cosines. Sides 5, 3, 4 give a cosine of 0, a right angle. A side a of 10 is cut
    // to 7 and gives pi; one too short, such as 0, gives 25 / 24, which the clamp turns into an
    // angle of 0. Neither b nor c may be 0.
    a = KgeMin(a, b + c);
    double cosine = (b * b + c * c - a * a) / (2 * c) / b;
    return std::acos(KgeClamp(cosine, -1, 1));
}

void KFitBoxInBox(double w, double h, double x, double y, double outerW, double outerH, bool center,
                  bool resize, bool keepRatio, bool fill, bool, double* outX, double* outY, double* outW,
                  double* outH)
{
    if (resize && keepRatio) {
        double ratio = w / h, outerRatio = outerW / outerH;
        // A box of 200 x 100 in one of 100 x 100 has ratio 2 against 1. Fitting binds the width:
        // factor 0.5, 100 x 50. Filling binds the height: factor 1, 200 x 100, centred at -50.
        bool isWidthBinding = fill ? outerRatio > ratio : ratio > outerRatio;
        double factor = isWidthBinding ? outerW / w : outerH / h;
        w *= factor;
        h *= factor;
    } else if (resize) {
        w = outerW;
        h = outerH;
    }
    *outW = w;
    *outH = h;
    *outX = center ? (outerW - w) / 2 + x : x;
    *outY = center ? (outerH - h) / 2 + y : y;
}

void KTriangulation(int* indices, int n)
{
    if (n < 3)
        return;
    auto add = [&indices](int a, int b, int c) {
        *indices++ = a;
        *indices++ = b;
        *indices++ = c;
    };
    // Zigzags between the two ends of the polygon.
    add(0, 1, 2);
    // Each round moves one corner on at the front and one at the back, and keeps the polygon's
    // winding. For n = 6 the triangles are 0 1 2, 2 3 0, 0 3 5 and 3 4 5. When front meets back,
    // one triangle is left, so the second is skipped.
    for (int previous = 2, front = 3, shared = 0, back = n - 1; front <= back;
         previous = front++, shared = back--) {
        add(previous, front, shared);
        if (front < back)
            add(shared, front, back);
    }
}

bool IntersectRayWithSphere(KgVector& out, const KgVector& center, double radius, const KgVector& origin,
                            const KgVector& dir, bool nearRoot)
{
    return HitSphere(out, center, radius, origin, dir, nearRoot, false);
}

bool IntersectRayWithWrapSphere(KgVector& out, const KgVector& center, double radius, const KgVector& origin,
                                const KgVector& dir)
{
    if (!(radius > 0))
        return false;
    KgVector direction = dir.GetNormalizedVector();
    KgVector closest = origin + direction * (((center - origin) ^ direction) / (direction ^ direction));
    KgVector outward = closest - center;
    double miss = outward.Length() - radius;
    if (miss <= 0)
        return HitSphere(out, center, radius, origin, direction, true, true);

    // The point aimed at travels over the diameter, to the far edge and back, as the miss grows.
    double periods = std::trunc(miss / (2 * radius));
    // Even periods take the far side and odd ones the near side, so the point runs on without a
    // jump. With radius 1, a miss of 0.5 aims at +0.5 and takes the back; a miss of 2.5 aims at
    // -0.5 and takes the front.
    bool isOdd = std::fmod(periods, 2) == 1;
    double way = radius - std::fmod(miss, 2 * radius);
    KgVector aim = center + outward.GetNormalizedVector() * (isOdd ? -way : way);
    // The aim is never farther from the center than the radius, so the new ray must hit; at the
    // very edge only the last argument guards that against rounding.
    return HitSphere(out, center, radius, origin, (aim - origin).GetNormalizedVector(), isOdd, true);
}

} // namespace nyxsdk_cm_infra
