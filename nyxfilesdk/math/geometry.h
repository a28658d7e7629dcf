#pragma once

#include "nyxfilesdk/math/kge.h"

namespace nyxsdk_cm_infra
{

/// A point or direction with arithmetic on x, y and z: "*" of two vectors is their cross product, "^" their
/// dot product. New vectors have a w of 1; assignment copies w, other changes keep it.
struct NYXSDK_API KgVector : KgeDoubles
{
    double x = 0, y = 0, z = 0, w = 1;

    KgVector() = default;
    KgVector(double x, double y, double z, double w = 1) : x(x), y(y), z(z), w(w) {}
    KgVector(const double (&v)[3]) : KgVector(v[0], v[1], v[2]) {}
    KgVector(const KgeTVector& t) : KgVector(t.x, t.y, t.z) {}
    KgVector(const KgVector& v) : KgVector(v.x, v.y, v.z) {}
    KgVector& operator=(const KgVector&) = default;
    KgVector& operator=(const double* v)
    {
        KgeVectorSet(*this, v[0], v[1], v[2]);
        return *this;
    }

    double (&Vector3())[3] { return reinterpret_cast<double(&)[3]>(*this); }
    double (&Vector4())[4] { return reinterpret_cast<double(&)[4]>(*this); }

    KgVector operator+(const KgVector& b) const { return {x + b.x, y + b.y, z + b.z}; }
    KgVector operator-(const KgVector& b) const { return {x - b.x, y - b.y, z - b.z}; }
    KgVector operator*(const KgVector& b) const
    {
        return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x};
    }
    double operator^(const KgVector& b) const { return KgeVectorDot(*this, b); }
    KgVector operator*(double s) const { return {x * s, y * s, z * s}; }
    KgVector operator/(double s) const { return {x / s, y / s, z / s}; }
    KgVector& operator+=(const KgVector& b) { return SetXYZ(*this + b); }
    KgVector& operator-=(const KgVector& b) { return SetXYZ(*this - b); }
    KgVector& operator*=(const KgVector& b) { return SetXYZ(*this * b); }
    KgVector& operator*=(double s) { return SetXYZ(*this * s); }
    KgVector& operator/=(double s) { return SetXYZ(*this / s); }
    // Exact, on x, y and z.
    int operator==(const KgVector& b) const { return x == b.x && y == b.y && z == b.z; }
    int operator!=(const KgVector& b) const { return !(*this == b); }

    double Length() const { return KgeVectorLength(*this); }
    // A vector of length 0 stays as it is.
    void Normalize() { SetXYZ(GetNormalizedVector()); }
    KgVector GetNormalizedVector() const
    {
        double length = Length();
        return length == 0 ? *this : *this / length;
    }

private:
    KgVector& SetXYZ(const KgVector& v) { return *this = static_cast<const double*>(v); }
};

// Frames. The x axis of a camera points at its target; roll turns its y axis, which is up, towards z.

NYXSDK_API void KLookAtRoll2Transformation(KgeAMatrix& m, const KgeTVector& position,
                                           const KgeTVector& target, double roll, const KgeTVector& up);
/// The target lies one unit along the x axis.
NYXSDK_API void KTransformation2LookAtRoll(KgeTVector& target, double* roll, KgeTVector& position,
                                           const KgeAMatrix& m);
/// Makes the rows of a rotation perpendicular and of unit length; row 0 keeps its direction.
NYXSDK_API void Orthogonalize(KgeRMatrix& r);
/// The frame with x along the axis and z close to up. Returns the length of the axis; the frame is the
/// identity when the axis is 0 or parallel to up.
NYXSDK_API double ComputeAxisRM(KgeRMatrix& r, const KgeTVector& axis, const KgeTVector& up);
/// A turn by degrees about an axis; about an axis of length 0 it is the identity.
NYXSDK_API KgeRMatrix KgeMatrixRotation(double angle, const KgeTVector& axis);
/// Turns the direction from the origin to a onto that from the origin to b. Opposite ones give the identity.
NYXSDK_API KgeRMatrix GetRotMatrixWith2Points(const KgVector& origin, const KgVector& a, const KgVector& b);
/// The frame in the middle of a triangle, with x along its normal and y along the median from p1. Also gives
/// twice the triangle's area and the sine of the angle at p1.
NYXSDK_API void ThreePointsTransform(KgeAMatrix& m, double& area2, double& sinAngle, const KgeTVector& p1,
                                     const KgeTVector& p2, const KgeTVector& p3);
/// The turn about one point that swings another to the height h (y is up), with its heading and distance
/// kept.
NYXSDK_API void GetRToH(KgeRMatrix& r, const KgeTVector& from, const KgeTVector& to, double h);

/// Blends from a (t = 0) to b (t = 1) and stays at the ends beyond. Rotations take the shorter way.
NYXSDK_API void KgeLinearInterpolation(KgeTVector& out, const KgeTVector& a, const KgeTVector& b, double t);
NYXSDK_API void KgeLinearInterpolation(KgeRMatrix& out, const KgeRMatrix& a, const KgeRMatrix& b, double t);

/// The angle in radians between the sides b and c of a triangle, whose third side a is cut to a possible
/// length.
NYXSDK_API double TriangleBaseAngle(double a, double b, double c);
/// Places a box of w x h, at an offset of x and y, in one of outerW x outerH. With the ratio kept, a resized
/// box fits inside, or covers the whole outer one when it fills.
NYXSDK_API void KFitBoxInBox(double w, double h, double x, double y, double outerW, double outerH,
                             bool center, bool resize, bool keepRatio, bool fill, bool unused, double* outX,
                             double* outY, double* outW, double* outH);
/// Writes the 3 * (n - 2) corner numbers of the triangles of a convex polygon; none for fewer than 3 corners.
NYXSDK_API void KTriangulation(int* indices, int n);

/// Finds where the line of a ray meets a sphere: the first or the second time along its direction.
NYXSDK_API bool IntersectRayWithSphere(KgVector& out, const KgVector& center, double radius,
                                       const KgVector& origin, const KgVector& dir, bool nearRoot);
/// Bends a ray that misses onto the sphere: the farther it passes, the farther round the point lies, so that
/// a dragged pointer wraps around the sphere.
NYXSDK_API bool IntersectRayWithWrapSphere(KgVector& out, const KgVector& center, double radius,
                                           const KgVector& origin, const KgVector& dir);

inline double KgeClamp(double v, double lo, double hi) { return lo > v ? lo : v > hi ? hi : v; }
inline double KgeMin(double a, double b) { return b > a ? a : b; }
inline double KgePow(double x, double y) { return std::exp(y * std::log(x)); }
inline double KgeDegToRad(double degrees) { return degrees * kDegToRad; }
inline double KgeRadToDeg(double radians) { return radians * kRadToDeg; }

} // namespace nyxsdk_cm_infra
