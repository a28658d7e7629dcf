/*
 * Gives plain arrays of doubles a type each: translations, Euler angles, scalings, quaternions,
 * colours and the kinds of matrices. All but KgeVertex convert to a pointer to their first double,
 * and through it the functions of kge_functions.h read and fill them; the types themselves add the
 * default values and the choice of which elements are copied or compared. A conversion from one
 * kind to another is a constructor that calls the matching function. Since the pointer conversion
 * is implicit, an overload that is missing often still compiles and reads the first elements
 * instead.
 */
#pragma once

#include "nyxfilesdk/math/kge_functions.h"

// The values and matrices of the transform arithmetic, as the functions of kge_functions.h take them. Where
// storage is also handed out as another type, may_alias keeps the compiler from taking the two apart.

namespace nyxsdk_cm_infra
{

// The vectors name these in constructors before the classes are complete, so those bodies stand at
// the end.
class KgeAMatrix;
class KgeTMatrix;
class KgeRMatrix;
class KgeSMatrix;
struct KgeQuaternion;

/// What converts to a pointer to its first double.
struct KgeDoubles
{
    // Holds only while the doubles of a derived type start at its own address. This base must stay
    // without members and virtual functions, and no derived type may put anything before its
    // doubles.
    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }
    // A type with its own comparison hides this one. Quaternions and matrices have none, so
    // comparing two of them does not compile.
    bool operator==(const KgeDoubles&) const = delete; // would compare the pointers
};

// Four floats. It does not derive from KgeDoubles, since a pointer to double could not stand for
// them.
struct KgeVertex
{
    float x = 0, y = 0, z = 0, w = 1;

    KgeVertex() = default;
    KgeVertex(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
};

// The w takes no part, here or in the length. The sum is formed as a float and widened on return,
// so it has no more than float precision.
inline double KgeVertexDot(const KgeVertex& a, const KgeVertex& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline double KgeVertexLength(const KgeVertex& v) { return std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z); }

/// A translation. Its w is neither copied nor compared.
struct __attribute__((may_alias)) KgeTVector : KgeDoubles
{
    double x = 0, y = 0, z = 0, w = 1;

    KgeTVector() = default;
    KgeTVector(double x, double y, double z) : x(x), y(y), z(z) {}
    // Reads three doubles; w comes from its initializer.
    KgeTVector(const double* v) : x(v[0]), y(v[1]), z(v[2]) {}
    KgeTVector(const float* v) : x(v[0]), y(v[1]), z(v[2]) {}
    // Written out because the default would copy w. A copy always starts with a w of 1, while an
    // assignment leaves the target's w alone.
    KgeTVector(const KgeTVector& t) : x(t.x), y(t.y), z(t.z) {}
    // Takes the translation. Without this overload the matrix would pass as a pointer and give its
    // row 0. Assigning a matrix directly does just that, so write t = KgeTVector(m) and not t = m.
    inline explicit KgeTVector(const KgeAMatrix& m);
    inline explicit KgeTVector(const KgeTMatrix& m);

    KgeTVector& operator=(const KgeTVector& t) { return Set(t.x, t.y, t.z); }
    KgeTVector& operator=(const double* v) { return Set(v[0], v[1], v[2]); }
    KgeTVector& operator=(const float* v) { return Set(v[0], v[1], v[2]); }
    // Keeps w, unlike the Init of the other types, which restores every member.
    void Init() { Set(0, 0, 0); }

    // Equality within a tolerance does not carry over: a == b and b == c do not prove a == c, so
    // this is no basis for sorting or hashing.
    bool operator==(const KgeTVector& t) const { return KgeVectorCompare(*this, t, 1e-6) == 0; }

private:
    KgeTVector& Set(double newX, double newY, double newZ)
    {
        KgeVectorSet(*this, newX, newY, newZ);
        return *this;
    }
};

/// Euler angles, in the order XYZ unless an order is named.
struct KgeRVector : KgeDoubles
{
    // Three doubles and no w: a function that reads four must not be given one of these.
    double x = 0, y = 0, z = 0;

    KgeRVector() = default;
    KgeRVector(double x, double y, double z) : x(x), y(y), z(z) {}
    KgeRVector(const double* v) : x(v[0]), y(v[1]), z(v[2]) {}
    // The static type of the argument picks the function: an affine matrix and a rotation matrix
    // are taken apart by different ones.
    inline explicit KgeRVector(const KgeAMatrix& m);
    inline explicit KgeRVector(const KgeRMatrix& m);
    inline KgeRVector(const KgeRMatrix& m, int order);
    inline explicit KgeRVector(const KgeQuaternion& q);
    inline KgeRVector(const KgeQuaternion& q, int order);

    void Init() { *this = KgeRVector(); }
    /// Also true for the two forms of one rotation.
    bool operator==(const KgeRVector& r) const { return KgeEulerCompare(*this, r, 1e-6) == 0; }
};

struct KgeSVector : KgeDoubles
{
    // Ones, because a scaling of 1 changes nothing. Like KgeRVector it has no fourth double.
    double x = 1, y = 1, z = 1;

    KgeSVector() = default;
    // Explicit, so that a bare number is not taken for a scaling by accident.
    explicit KgeSVector(double s) : x(s), y(s), z(s) {}
    KgeSVector(double x, double y, double z) : x(x), y(y), z(z) {}
    KgeSVector(const double* v) : x(v[0]), y(v[1]), z(v[2]) {}
    inline explicit KgeSVector(const KgeAMatrix& m);
    inline explicit KgeSVector(const KgeSMatrix& m);

    void Init() { *this = KgeSVector(); }
    bool operator==(const KgeSVector& s) const { return KgeVectorCompare(*this, s, 1e-6) == 0; }
};

struct KgeQuaternion : KgeDoubles
{
    double x = 0, y = 0, z = 0, w = 1;

    KgeQuaternion() = default;
    KgeQuaternion(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
    // The array must hold four doubles, with w last. A KgeSVector would compile here through its
    // pointer but has only three.
    KgeQuaternion(const double* q) : x(q[0]), y(q[1]), z(q[2]), w(q[3]) {}
    // Without this overload, angles would pass as a pointer and be read as four doubles, one more
    // than they have.
    explicit KgeQuaternion(const KgeRVector& r) { KgeEulerXYZToQuaternion(*this, r); }
    KgeQuaternion(const KgeRVector& r, int order) { KgeEulerToQuaternion(*this, r, order); }
    // The matrix must have no scaling.
    inline explicit KgeQuaternion(const KgeAMatrix& m);
    inline explicit KgeQuaternion(const KgeRMatrix& m);

    void Init() { *this = KgeQuaternion(); }
};

/// Colours have no arithmetic; without this, their conversion to a pointer would give them one.
struct KgeNoArithmetic
{
    // Because of the pointer conversion, colour + 1 would otherwise be the address of the second
    // component, and the difference of two colours a distance in memory. As templates these take
    // any right operand.
    template <class T>
    void operator+(const T&) const = delete;
    template <class T>
    void operator-(const T&) const = delete;
    template <class T>
    void operator*(const T&) const = delete;
    template <class T>
    void operator/(const T&) const = delete;
    template <class T>
    void operator^(const T&) const = delete;
};

struct KgeRGBAVector : KgeDoubles, KgeNoArithmetic
{
    double r = 0, g = 0, b = 0, a = 0;

    KgeRGBAVector() = default;
    KgeRGBAVector(double r, double g, double b, double a) : r(r), g(g), b(b), a(a) {}
    // Reads four doubles. Given a KgeRGBVector, it takes that one's fourth double for a, which is
    // 1 unless someone has written to it.
    KgeRGBAVector(const double* v) : r(v[0]), g(v[1]), b(v[2]), a(v[3]) {}

    void Init() { *this = KgeRGBAVector(); }
    // Compares by value: 0.0 equals -0.0, and a NaN equals nothing, unlike in KgeRGBVector.
    bool operator==(const KgeRGBAVector& c) const { return r == c.r && g == c.g && b == c.b && a == c.a; }
};

/// A colour with a fourth double, which is neither copied nor compared.
struct KgeRGBVector : KgeDoubles, KgeNoArithmetic
{
    double r = 0, g = 0, b = 0, unused = 1;

    KgeRGBVector() = default;
    KgeRGBVector(double r, double g, double b) : r(r), g(g), b(b) {}
    KgeRGBVector(const double* v) : r(v[0]), g(v[1]), b(v[2]) {}
    KgeRGBVector(const KgeRGBVector& c) : r(c.r), g(c.g), b(c.b) {}
    explicit KgeRGBVector(const KgeRGBAVector& c) : r(c.r), g(c.g), b(c.b) {}

    // The other two assignments end here through a pointer, so each writes three doubles and
    // leaves the fourth alone.
    KgeRGBVector& operator=(const double* v)
    {
        KgeVectorSet(*this, v[0], v[1], v[2]);
        return *this;
    }
    KgeRGBVector& operator=(const KgeRGBVector& c) { return *this = static_cast<const double*>(c); }
    KgeRGBVector& operator=(const KgeRGBAVector& c) { return *this = static_cast<const double*>(c); }
    void Init()
    {
        *this = KgeRGBVector();
        // The assignment above does not copy this member, so it has to be set separately.
        unused = 1;
    }
    /// Compares the bytes: 0.0 and -0.0 differ.
    bool operator==(const KgeRGBVector& c) const { return KgeVectorCompare(*this, c, 0) == 0; }
};

/// The 16 doubles of every matrix, the identity at first. The kinds differ in the elements that they copy.
class __attribute__((may_alias)) KgeMatrixBase : public KgeDoubles
{
public:
    void Init() { KgeMatrixIdentity(mM); }

protected:
    // Runs before the body of every derived constructor that does not copy or delegate. Those
    // bodies rely on it and write only the elements that their kind needs.
    KgeMatrixBase() { Init(); }

    // Row by row, with the axes in rows 0 to 2 and the translation in elements 12 to 14. As a
    // pointer a matrix takes one flat index: m[4] is the first element of row 1.
    double mM[16];
};

/// Any matrix.
class KgeMatrix : public KgeMatrixBase
{
public:
    KgeMatrix() = default;
    KgeMatrix(const double m[4][4]) { KgeMatrixCopy(mM, m[0]); }
};

/// An affine matrix. Assignment keeps the first three elements of the fourth column.
class __attribute__((may_alias)) KgeAMatrix : public KgeMatrixBase
{
public:
    KgeAMatrix() = default;
    // Copies all 16 doubles, while the assignment below leaves elements 3, 7 and 11 of the target
    // alone.
    KgeAMatrix(const KgeAMatrix&) = default;
    // Elements 3, 7 and 11 keep the zeros of the identity, whatever the array holds there.
    KgeAMatrix(const double m[4][4]) { KgeAMatrixCopy(mM, m[0]); }
    explicit KgeAMatrix(const KgeTVector& t) { KgeMatrixSetT(mM, t); }
    explicit KgeAMatrix(const KgeRVector& r) { KgeEulerXYZToMatrix(mM, r.x, r.y, r.z); }
    KgeAMatrix(const KgeRVector& r, int order) { KgeEulerToMatrix(mM, r.x, r.y, r.z, order); }
    explicit KgeAMatrix(const KgeSVector& s) { KgeMatrixSetDiagonal(mM, s); }
    // The rotation is made first and the translation written into it afterwards.
    KgeAMatrix(const KgeTVector& t, const KgeRVector& r) : KgeAMatrix(r) { KgeMatrixSetT(mM, t); }
    KgeAMatrix(const KgeTVector& t, const KgeRVector& r, int order) : KgeAMatrix(r, order)
    {
        KgeMatrixSetT(mM, t);
    }
    // The other way round: this relies on KgeQuaternionToMatrix leaving the translation row as it
    // is.
    KgeAMatrix(const KgeTVector& t, const KgeQuaternion& q) : KgeAMatrix(t) { KgeQuaternionToMatrix(mM, q); }
    KgeAMatrix(const KgeTVector& t, const KgeRVector& r, const KgeSVector& s)
    {
        KgeTRSXYZToMatrix(mM, t, r, s);
    }
    KgeAMatrix(const KgeTVector& t, const KgeRVector& r, const KgeSVector& s, int order)
    {
        KgeTRSToMatrix(mM, t, r, s, order);
    }
    KgeAMatrix(const KgeTVector& t, const KgeQuaternion& q, const KgeSVector& s) : KgeAMatrix(t, q)
    {
        // Scales the finished rotation's rows, so a scaling of (2, 1, 1) doubles the x axis and
        // leaves the translation alone. The scaling therefore acts along the turned axes.
        KgeMatrixScaleRows(mM, mM, s);
    }

    KgeAMatrix& operator=(const KgeAMatrix& m)
    {
        KgeAMatrixCopy(mM, m);
        return *this;
    }
    KgeAMatrix& operator=(const double m[4][4])
    {
        KgeAMatrixCopy(mM, m[0]);
        return *this;
    }
};

/// A translation matrix. Assignment copies the translation alone.
class KgeTMatrix : public KgeMatrixBase
{
public:
    KgeTMatrix() = default;
    // Making a copy takes all 16 doubles; only assignment is limited to the translation.
    KgeTMatrix(const KgeTMatrix&) = default;
    KgeTMatrix(double x, double y, double z) { KgeMatrixSetT(mM, x, y, z); }
    KgeTMatrix(const double m[4][4]) { KgeMatrixSetT(mM, m[3]); }

    KgeTMatrix& operator=(const KgeTMatrix& m)
    {
        // Element 12 starts the translation row, so the three doubles land straight in place.
        KgeMatrixGetT(mM + 12, m);
        return *this;
    }
    KgeTMatrix& operator=(const double m[4][4])
    {
        KgeMatrixSetT(mM, m[3]);
        return *this;
    }
};

/// A rotation matrix. Assignment copies the 3x3 part alone.
class KgeRMatrix : public KgeMatrixBase
{
public:
    KgeRMatrix() = default;
    // Takes over all 16 doubles, a translation too if one has been written there; assignment would
    // leave it behind.
    KgeRMatrix(const KgeRMatrix&) = default;
    KgeRMatrix(const double m[4][4]) { KgeMatrixSetR(mM, m[0]); }
    KgeRMatrix(double x, double y, double z) { KgeEulerXYZToMatrix(mM, x, y, z); }
    KgeRMatrix(double a0, double a1, double a2, int order) { KgeEulerToMatrix(mM, a0, a1, a2, order); }
    explicit KgeRMatrix(const KgeRVector& r) : KgeRMatrix(r.x, r.y, r.z) {}
    KgeRMatrix(const KgeRVector& r, int order) : KgeRMatrix(r.x, r.y, r.z, order) {}
    explicit KgeRMatrix(const KgeQuaternion& q) { KgeQuaternionToMatrix(mM, q); }

    KgeRMatrix& operator=(const KgeRMatrix& m)
    {
        KgeMatrixSetR(mM, m);
        return *this;
    }
    KgeRMatrix& operator=(const double m[4][4])
    {
        KgeMatrixSetR(mM, m[0]);
        return *this;
    }
};

/// A scaling matrix. From an array it takes the lengths of the rows when made, the diagonal when assigned.
class KgeSMatrix : public KgeMatrixBase
{
public:
    KgeSMatrix() = default;
    KgeSMatrix(const KgeSMatrix&) = default;
    explicit KgeSMatrix(double s) : KgeSMatrix(s, s, s) {}
    KgeSMatrix(double x, double y, double z) { KgeMatrixSetDiagonal(mM, KgeSVector(x, y, z)); }
    KgeSMatrix(const double m[4][4])
    {
        KgeSVector lengths;
        // For the rows (0, 2, 0), (-3, 0, 0) and (0, 0, 4) this gives 2, 3 and 4, where an
        // assignment would take 0, 0 and 4. Signs are lost, as lengths have none.
        KgeMatrixRowLengths(lengths, m[0]);
        KgeMatrixSetDiagonal(mM, lengths);
    }

    KgeSMatrix& operator=(const KgeSMatrix&) = default;
    // The diagonal of a translation matrix is all ones as its constructors make it, so this resets
    // to no scaling.
    KgeSMatrix& operator=(const KgeTMatrix& m) { return SetDiagonalOf(m); }
    KgeSMatrix& operator=(const double m[4][4]) { return SetDiagonalOf(m[0]); }

private:
    KgeSMatrix& SetDiagonalOf(const double* m)
    {
        // Read into a local first, so the source may be this matrix itself.
        KgeSVector diagonal;
        KgeMatrixGetDiagonal(diagonal, m);
        KgeMatrixSetDiagonal(mM, diagonal);
        return *this;
    }
};

/// The factors of a matrix, with the pivot order behind them.
class KgeLUMatrix : public KgeMatrixBase
{
public:
    KgeLUMatrix() = default;
    explicit KgeLUMatrix(const KgeMatrix& m)
    {
        // The decomposition works in place, so the matrix is copied and the original stays intact.
        KgeMatrixCopy(mM, m);
        KgeLUDecompose(*this);
    }

    // Must stay directly behind the 16 doubles, as elements 16 to 19 seen from the first. All 0 in
    // a default object, which holds the identity and no decomposition.
    double mPivots[4] = {};
};

// These need the complete matrix classes, because passing a matrix on uses its conversion to a
// pointer.
inline KgeTVector::KgeTVector(const KgeAMatrix& m) { KgeMatrixGetT(*this, m); }
inline KgeTVector::KgeTVector(const KgeTMatrix& m) { KgeMatrixGetT(*this, m); }
inline KgeRVector::KgeRVector(const KgeAMatrix& m) { KgeAMatrixToEulerXYZ(*this, m); }
inline KgeRVector::KgeRVector(const KgeRMatrix& m) { KgeMatrixToEulerXYZ(*this, m); }
inline KgeRVector::KgeRVector(const KgeRMatrix& m, int order) { KgeMatrixToEuler(*this, m, order); }
inline KgeRVector::KgeRVector(const KgeQuaternion& q) { KgeQuaternionToEulerXYZ(*this, q); }
inline KgeRVector::KgeRVector(const KgeQuaternion& q, int order) { KgeQuaternionToEuler(*this, q, order); }
inline KgeSVector::KgeSVector(const KgeAMatrix& m) { KgeAMatrixToScaling(*this, m); }
// A scaling matrix has its factors on the diagonal, so they are just read; from an affine matrix,
// where a rotation is mixed in, they have to be worked out.
inline KgeSVector::KgeSVector(const KgeSMatrix& m) { KgeMatrixGetDiagonal(*this, m); }
inline KgeQuaternion::KgeQuaternion(const KgeAMatrix& m) { KgeMatrixToQuaternion(*this, m); }
inline KgeQuaternion::KgeQuaternion(const KgeRMatrix& m) { KgeMatrixToQuaternion(*this, m); }

} // namespace nyxsdk_cm_infra
