#pragma once

#include "nyxfilesdk/base/api.h"

#include <cmath>
#include <cstring>

namespace nyxsdk_cm_infra
{

// Transform arithmetic on plain doubles. The result is the first argument; it may also be an operand.
//
// A vector is x, y, z, a quaternion x, y, z, w. A matrix is 16 doubles row by row: rows 0 to 2 are the images
// of the axes (the 3x3 part), row 3 is the translation, and points are row vectors. A product "a * b" applies
// b first. Angles are in degrees. A function that writes a part of a matrix leaves the rest as it was.

inline constexpr double kDegToRad = 0.017453292519943295;
inline constexpr double kRadToDeg = 57.29577951308232;

inline double Atan2Deg(double y, double x) { return std::atan2(y, x) * kRadToDeg; }
inline double AsinDeg(double x) { return std::asin(x) * kRadToDeg; }
/// Returns the sine of an angle in radians.
inline double SinCos(double angle, double& cosine)
{
    cosine = std::cos(angle);
    return std::sin(angle);
}
inline double SinCosDeg(double angle, double& cosine) { return SinCos(angle * kDegToRad, cosine); }

// Vectors

inline void KgeVectorSet(double* v, double x, double y, double z)
{
    v[0] = x;
    v[1] = y;
    v[2] = z;
}
inline double KgeVectorDot(const double* a, const double* b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
inline double KgeVectorLength2(const double* v) { return KgeVectorDot(v, v); }
inline double KgeVectorLength(const double* v) { return std::sqrt(KgeVectorLength2(v)); }
inline void KgeVectorCross(double* out, const double* a, const double* b)
{
    KgeVectorSet(out, a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]);
}
inline void KgeVectorAdd(double* out, const double* a, const double* b)
{
    KgeVectorSet(out, a[0] + b[0], a[1] + b[1], a[2] + b[2]);
}
inline void KgeVectorSub(double* out, const double* a, const double* b)
{
    KgeVectorSet(out, a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}
inline void KgeVectorScale(double* out, const double* v, double s)
{
    KgeVectorSet(out, v[0] * s, v[1] * s, v[2] * s);
}
inline void KgeVectorNegate(double* out, const double* v) { KgeVectorSet(out, -v[0], -v[1], -v[2]); }
/// A vector of length 0 stays (0, 0, 0).
inline void KgeVectorNormalize(double* out, const double* v)
{
    double length = KgeVectorLength(v);
    KgeVectorScale(out, v, length == 0 ? 0 : 1 / length);
}
/// The row vector times the 3x3 part.
inline void KgeVectorMultMatrix(double* out, const double* v, const double* m)
{
    KgeVectorSet(out, v[0] * m[0] + v[1] * m[4] + v[2] * m[8], v[0] * m[1] + v[1] * m[5] + v[2] * m[9],
                 v[0] * m[2] + v[1] * m[6] + v[2] * m[10]);
}

/// 0 when each of the doubles differs by at most the tolerance. A tolerance of 0 compares their bytes.
inline int KgeCompare(const double* a, const double* b, int count, double tolerance)
{
    if (tolerance == 0)
        return std::memcmp(a, b, size_t(count) * sizeof(double));
    for (int i = 0; i < count; ++i) {
        if (!(std::fabs(a[i] - b[i]) <= tolerance))
            return 1;
    }
    return 0;
}
inline int KgeVectorCompare(const double* a, const double* b, double tolerance)
{
    return KgeCompare(a, b, 3, tolerance);
}

// Quaternions. They need not be of unit length unless a function says so.

inline void KgeQuaternionSet(double* q, double x, double y, double z, double w)
{
    KgeVectorSet(q, x, y, z);
    q[3] = w;
}
inline double KgeQuaternionDot(const double* a, const double* b) { return KgeVectorDot(a, b) + a[3] * b[3]; }
inline double KgeQuaternionNorm2(const double* q) { return KgeQuaternionDot(q, q); }
inline void KgeQuaternionAdd(double* out, const double* a, const double* b)
{
    KgeQuaternionSet(out, a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3]);
}
inline void KgeQuaternionScale(double* out, const double* q, double s)
{
    KgeQuaternionSet(out, q[0] * s, q[1] * s, q[2] * s, q[3] * s);
}
inline void KgeQuaternionNormalize(double* out, const double* q)
{
    double length = std::sqrt(KgeQuaternionNorm2(q));
    KgeQuaternionSet(out, q[0] / length, q[1] / length, q[2] / length, q[3] / length);
}
inline void KgeQuaternionMult(double* out, const double* a, const double* b)
{
    KgeQuaternionSet(out, a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
                     a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
                     a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
                     a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2]);
}
/// The sum of two rotations by their weights, the shorter way round.
inline void KgeQuaternionBlend(double* out, const double* a, double weightA, const double* b, double weightB)
{
    double other[4];
    KgeQuaternionScale(other, b, weightB);
    KgeQuaternionScale(out, a, weightA);
    if (KgeQuaternionDot(out, other) < 0)
        KgeQuaternionScale(other, other, -1);
    KgeQuaternionAdd(out, out, other);
}
/// The shortest turn of direction a onto direction b. Opposite ones give zeros.
inline void KgeDirectionsToQuaternion(double* q, const double* a, const double* b)
{
    double w = KgeVectorLength(a) * KgeVectorLength(b) + KgeVectorDot(a, b);
    KgeVectorCross(q, a, b);
    q[3] = w;
}
/// Reads the 3x3 part, whose rows must be of unit length.
NYXSDK_API void KgeMatrixToQuaternion(double* q, const double* m);
/// Writes the 3x3 part. The zero quaternion gives the identity.
NYXSDK_API void KgeQuaternionToMatrix(double* m, const double* q);

// Parts of matrices

inline void KgeMatrixSetR(double* out, const double* m)
{
    for (int row = 0; row < 12; row += 4)
        KgeVectorSet(out + row, m[row], m[row + 1], m[row + 2]);
}
inline void KgeMatrixSetT(double* m, double x, double y, double z) { KgeVectorSet(m + 12, x, y, z); }
inline void KgeMatrixSetT(double* m, const double* t) { KgeMatrixSetT(m, t[0], t[1], t[2]); }
inline void KgeMatrixGetT(double* t, const double* m) { KgeVectorSet(t, m[12], m[13], m[14]); }
inline void KgeMatrixSetDiagonal(double* m, const double* s)
{
    m[0] = s[0];
    m[5] = s[1];
    m[10] = s[2];
}
inline void KgeMatrixGetDiagonal(double* s, const double* m) { KgeVectorSet(s, m[0], m[5], m[10]); }
/// Makes the fourth column that of an affine matrix.
inline void KgeMatrixSetAffine(double* m)
{
    m[3] = m[7] = m[11] = 0;
    m[15] = 1;
}
inline void KgeMatrixCopy(double* out, const double* m) { std::memmove(out, m, 16 * sizeof(double)); }
inline void KgeMatrixIdentity(double* m)
{
    static constexpr double kIdentity[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    KgeMatrixCopy(m, kIdentity);
}

/// The determinant of the 3x3 part.
inline double KgeRMatrixDeterminant(const double* m)
{
    return m[8] * (m[1] * m[6] - m[2] * m[5]) + m[9] * (m[4] * m[2] - m[0] * m[6]) +
           m[10] * (m[0] * m[5] - m[4] * m[1]);
}
inline bool KgeMatrixIsRightHanded(const double* m) { return KgeRMatrixDeterminant(m) >= 0; }
inline void KgeMatrixRowLengths(double* s, const double* m)
{
    KgeVectorSet(s, KgeVectorLength(m), KgeVectorLength(m + 4), KgeVectorLength(m + 8));
}
/// The lengths of the rows, all three negated for a mirrored matrix.
inline void KgeAMatrixToScaling(double* s, const double* m)
{
    KgeMatrixRowLengths(s, m);
    if (!KgeMatrixIsRightHanded(m))
        KgeVectorNegate(s, s);
}
/// Multiplies each row of the 3x3 part by its component.
inline void KgeMatrixScaleRows(double* out, const double* m, const double* s)
{
    for (int i = 0; i < 3; ++i)
        KgeVectorScale(out + 4 * i, m + 4 * i, s[i]);
}
/// Divides each row of the 3x3 part by its length, which leaves the rotation. Rows of length 0 are made up
/// from the others: a node scaled to nothing along an axis keeps its rotation.
NYXSDK_API void KgeMatrixDivideRows(double* out, const double* m, const double* lengths);

// Arithmetic on all 16 elements

inline void KgeMatrixAdd(double* out, const double* a, const double* b)
{
    for (int i = 0; i < 16; ++i)
        out[i] = a[i] + b[i];
}
inline void KgeMatrixSub(double* out, const double* a, const double* b)
{
    for (int i = 0; i < 16; ++i)
        out[i] = a[i] - b[i];
}
inline void KgeMatrixScale(double* out, const double* m, double s)
{
    for (int i = 0; i < 16; ++i)
        out[i] = m[i] * s;
}
inline int KgeMatrixCompare(const double* a, const double* b, double tolerance)
{
    return KgeCompare(a, b, 16, tolerance);
}
NYXSDK_API void KgeTranspose(double* out, const double* m);
/// The whole product a * b.
NYXSDK_API void KgeMult(double* out, const double* a, const double* b);
/// Factorises in place 16 elements, which the pivot order follows as four doubles. Returns null for a
/// singular matrix.
NYXSDK_API double* KgeLUDecompose(double* lu);

// Arithmetic on the 3x3 part

inline void KgeRMatrixMult(double* out, const double* a, const double* b)
{
    double result[12];
    for (int row = 0; row < 12; row += 4)
        KgeVectorMultMatrix(result + row, b + row, a);
    KgeMatrixSetR(out, result);
}
/// The inverse of the rotation a, times b.
inline void KgeRMatrixDiv(double* out, const double* a, const double* b)
{
    double result[12];
    for (int row = 0; row < 12; row += 4)
        KgeVectorSet(result + row, KgeVectorDot(b + row, a), KgeVectorDot(b + row, a + 4),
                     KgeVectorDot(b + row, a + 8));
    KgeMatrixSetR(out, result);
}
/// The inverse of any 3x3 part. Of a singular one it inverts the rows that are not 0, as if at right angles.
NYXSDK_API void KgeRMatrixInverse(double* out, const double* m);
inline void KgeRMatrixTranspose(double* out, const double* m)
{
    const double result[] = {m[0], m[4], m[8], 0, m[1], m[5], m[9], 0, m[2], m[6], m[10]};
    KgeMatrixSetR(out, result);
}

// Arithmetic on the affine part: the 3x3 part and the translation

/// Copies the whole last row with it.
inline void KgeAMatrixCopy(double* out, const double* m)
{
    KgeMatrixSetR(out, m);
    KgeMatrixSetT(out, m + 12);
    out[15] = m[15];
}

/// A tolerance of 0 compares the bytes of the first 15 elements.
inline int KgeAMatrixCompare(const double* a, const double* b, double tolerance)
{
    if (tolerance == 0)
        return KgeCompare(a, b, 15, 0);
    for (int row = 0; row < 16; row += 4) {
        if (KgeVectorCompare(a + row, b + row, tolerance))
            return 1;
    }
    return 0;
}
inline void KgeAMatrixMult(double* out, const double* a, const double* b)
{
    double translation[3];
    KgeVectorMultMatrix(translation, b + 12, a);
    KgeVectorAdd(translation, translation, a + 12);
    KgeRMatrixMult(out, a, b);
    KgeMatrixSetT(out, translation);
}
/// The inverse of a matrix whose rows are at right angles: a rotation with scaling. A row of length 0 gives
/// zeros.
NYXSDK_API void KgeAMatrixInverse(double* out, const double* m);
/// The inverse of any affine matrix, with a singular one as in KgeRMatrixInverse.
NYXSDK_API void KgeAMatrixGeneralInverse(double* out, const double* m);
/// The inverse of a, whose rows are at right angles, times b.
NYXSDK_API void KgeAMatrixDiv(double* out, const double* a, const double* b);

// Euler angles. A rotation-order code c stands for the three axes of row c / 2: XYZ, XZY, YZX, YXZ, ZXY, ZYX.
// An odd code turns about the first axis again in place of the third. The angles of an order come in the
// order in which they apply, not by axis.

/// The axes (0 for x) of a code; those of XYZ for a code outside 0 to 11.
NYXSDK_API const int* KgeRotationAxes(int code);

NYXSDK_API void KgeEulerXYZToMatrix(double* m, double x, double y, double z);
NYXSDK_API void KgeEulerToMatrix(double* m, double a0, double a1, double a2, int code);
// The rows of the 3x3 part must be of unit length. Near a gimbal lock the XYZ form puts the whole turn into
// x, and begins to do so earlier than the general form.
NYXSDK_API void KgeMatrixToEulerXYZ(double* r, const double* m);
NYXSDK_API void KgeMatrixToEuler(double* r, const double* m, int code);
/// Of a matrix with scaling.
NYXSDK_API void KgeAMatrixToEulerXYZ(double* r, const double* m);

NYXSDK_API void KgeEulerXYZToQuaternion(double* q, double x, double y, double z);
inline void KgeEulerXYZToQuaternion(double* q, const double r[3])
{
    KgeEulerXYZToQuaternion(q, r[0], r[1], r[2]);
}
NYXSDK_API void KgeEulerToQuaternion(double* q, double a0, double a1, double a2, int code);
inline void KgeEulerToQuaternion(double* q, const double r[3], int code)
{
    KgeEulerToQuaternion(q, r[0], r[1], r[2], code);
}
NYXSDK_API void KgeQuaternionToEulerXYZ(double* r, const double* q);
NYXSDK_API void KgeQuaternionToEuler(double* r, const double* q, int code);

/// 0 when two triples are equal within the tolerance, or are the two XYZ forms of one rotation.
NYXSDK_API int KgeEulerCompare(const double* a, const double* b, double tolerance);

// Spherical angles: a twist by x about the x axis, then a swing by y and z.

NYXSDK_API void KgeSphericalToQuaternion(double* q, const double* r);
/// All three angles are 180 when the x axis is turned onto its opposite, where the swing is undefined.
NYXSDK_API void KgeMatrixToSpherical(double* r, const double* m);

// Translation, rotation and scaling into the affine part, the scaling applied first

inline void KgeTRSXYZToMatrix(double* m, const double* t, const double* r, const double* s)
{
    KgeMatrixSetT(m, t);
    KgeEulerXYZToMatrix(m, r[0], r[1], r[2]);
    KgeMatrixScaleRows(m, m, s);
}
inline void KgeTRSToMatrix(double* m, const double* t, const double* r, const double* s, int code)
{
    KgeMatrixSetT(m, t);
    KgeEulerToMatrix(m, r[0], r[1], r[2], code);
    KgeMatrixScaleRows(m, m, s);
}

} // namespace nyxsdk_cm_infra
