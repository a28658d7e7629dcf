#pragma once

#include "nyxfilesdk/math/kge.h"
#include "nyxfilesdk/math/rotation_order.h"
#include "nyxfilesdk/math/vector.h"

namespace nyxsdk_cm_infra
{

/// What the two matrices share: four rows of four doubles, the identity at first.
class KNyxMatrixRows : public nyxVectorTemplate4<nyxVectorTemplate4<double>>
{
public:
    KNyxMatrixRows() { SetIdentity(); }
    void SetIdentity() { KgeMatrixIdentity(*this); }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }
    double Get(int row, int column) const { return (*this)[row][column]; }
    KNyxVector4 GetRow(int i) const { return (*this)[i]; }
    KNyxVector4 GetColumn(int i) const { return {Get(0, i), Get(1, i), Get(2, i), Get(3, i)}; }
};

/// The affine matrix of nodes, poses and links. Rows 0 to 2 are the images of the axes, row 3 is the
/// translation; a * b applies b first. Angles are Euler angles in degrees, in the order XYZ. Assignment and
/// comparison leave out the fourth column, but for its last element, which assignment copies.
class NYXSDK_API KNyxXMatrix : public KNyxMatrixRows
{
public:
    KNyxXMatrix() = default;
    KNyxXMatrix(const KNyxXMatrix& m) : KNyxMatrixRows() { KgeAMatrixCopy(*this, m); }
    KNyxXMatrix(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s) { SetTRS(t, r, s); }
    KNyxXMatrix& operator=(const KNyxXMatrix& m)
    {
        KgeAMatrixCopy(*this, m);
        return *this;
    }
    KNyxXMatrix& operator=(const KgeAMatrix& m)
    {
        KgeAMatrixCopy(*this, m);
        return *this;
    }
    /// Sets the rotation alone.
    void CreateKNyxXMatrixRotation(double x, double y, double z);

    operator KgeAMatrix&() { return reinterpret_cast<KgeAMatrix&>(*this); }
    operator const KgeAMatrix&() const { return reinterpret_cast<const KgeAMatrix&>(*this); }

    KNyxVector4 GetT() const { return {Get(3, 0), Get(3, 1), Get(3, 2), 0}; }
    KNyxVector4 GetR() const;
    /// The lengths of the rows, all three negative for a mirrored matrix.
    KNyxVector4 GetS() const;
    KNyxQuaternion GetQ() const;

    // These keep the other two parts, but no shear.
    void SetT(const KNyxVector4& t);
    void SetR(const KNyxVector4& r);
    void SetQ(const KNyxQuaternion& q);
    void SetS(const KNyxVector4& s);
    void SetTRS(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s);
    void SetTQS(const KNyxVector4& t, const KNyxQuaternion& q, const KNyxVector4& s);

    /// Unlike *=, the product with a number has no translation.
    KNyxXMatrix operator*(double s) const;
    KNyxXMatrix operator/(double s) const { return *this * (1 / s); }
    KNyxXMatrix& operator*=(double s);
    KNyxXMatrix& operator/=(double s) { return *this *= 1 / s; }
    KNyxXMatrix operator-() const;
    KNyxXMatrix operator*(const KNyxXMatrix& b) const
    {
        KNyxXMatrix product;
        KgeAMatrixMult(product, *this, b);
        return product;
    }
    KNyxXMatrix& operator*=(const KNyxXMatrix& b)
    {
        KgeAMatrixMult(*this, *this, b);
        return *this;
    }
    /// Equal within 1e-6.
    bool operator==(const KNyxXMatrix& b) const { return KgeAMatrixCompare(*this, b, 1e-6) == 0; }
    bool operator!=(const KNyxXMatrix& b) const { return !(*this == b); }

    /// The point transformed.
    KNyxVector4 MultT(const KNyxVector4& p) const
    {
        const double* m = *this;
        return {p[0] * m[0] + p[1] * m[4] + p[2] * m[8] + m[12],
                p[0] * m[1] + p[1] * m[5] + p[2] * m[9] + m[13],
                p[0] * m[2] + p[1] * m[6] + p[2] * m[10] + m[14], 0};
    }
    /// The Euler angles of the rotation r followed by this matrix.
    KNyxVector4 MultR(const KNyxVector4& r) const;
    KNyxQuaternion MultQ(const KNyxQuaternion& q) const;
    KNyxVector4 MultS(const KNyxVector4& s) const;

    /// A determinant within 1e-10 counts as singular, and gives the identity: that of a bone whose scale is
    /// below 0.00047, for example.
    KNyxXMatrix Inverse() const;
    KNyxXMatrix Transpose() const;

    /// Makes m the rotation of the angles in the given order.
    static void V2M(KNyxXMatrix& m, const KNyxVector4& r, ERotationOrder order);
    /// Gives the angles of m in the given order.
    static void M2V(KNyxVector4& r, const KNyxXMatrix& m, ERotationOrder order);
};

/// Any matrix of four by four. All 16 elements count.
class NYXSDK_API KNyxMatrix : public KNyxMatrixRows
{
public:
    KNyxMatrix() = default;
    KNyxMatrix(const KNyxXMatrix& m) : KNyxMatrixRows(m) {}
    KNyxMatrix(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s) { SetTRS(t, r, s); }
    KNyxMatrix(const KNyxVector4& t, const KNyxQuaternion& q, const KNyxVector4& s) { SetTQS(t, q, s); }
    void SetTRS(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s)
    {
        *this = KNyxXMatrix(t, r, s);
    }
    void SetTQS(const KNyxVector4& t, const KNyxQuaternion& q, const KNyxVector4& s);

    void Set(int row, int column, double value) { (*this)[row][column] = value; }
    void SetRow(int i, const KNyxVector4& v) { (*this)[i] = v; }
    void SetColumn(int i, const KNyxVector4& v);

    KNyxMatrix operator-() const;
    KNyxMatrix operator+(const KNyxMatrix& b) const { return KNyxMatrix(*this) += b; }
    KNyxMatrix operator-(const KNyxMatrix& b) const { return KNyxMatrix(*this) -= b; }
    KNyxMatrix operator*(const KNyxMatrix& b) const { return KNyxMatrix(*this) *= b; }
    KNyxMatrix& operator+=(const KNyxMatrix& b);
    KNyxMatrix& operator-=(const KNyxMatrix& b);
    KNyxMatrix& operator*=(const KNyxMatrix& b);
    // Equal within 1e-6.
    bool operator==(const KNyxMatrix& b) const { return KgeMatrixCompare(*this, b, 1e-6) == 0; }
    bool operator!=(const KNyxMatrix& b) const { return !(*this == b); }
    bool operator==(const KNyxXMatrix& b) const { return KgeMatrixCompare(*this, b, 1e-6) == 0; }
    bool operator!=(const KNyxXMatrix& b) const { return !(*this == b); }

    /// The point transformed and divided by its fourth component.
    KNyxVector4 MultNormalize(const KNyxVector4& p) const
    {
        const double* m = *this;
        double w = p[0] * m[3] + p[1] * m[7] + p[2] * m[11] + m[15];
        return {(p[0] * m[0] + p[1] * m[4] + p[2] * m[8] + m[12]) / w,
                (p[0] * m[1] + p[1] * m[5] + p[2] * m[9] + m[13]) / w,
                (p[0] * m[2] + p[1] * m[6] + p[2] * m[10] + m[14]) / w, 1};
    }
    /// A singular matrix gives the identity.
    KNyxMatrix Inverse() const;
    KNyxMatrix Transpose() const;
    /// Splits the matrix. The sign is -1 for a mirrored one, whose rotation is that of the negated matrix; a
    /// matrix without volume leaves the sign as it was.
    void GetElements(KNyxVector4& t, KNyxQuaternion& q, KNyxVector4& shear, KNyxVector4& scale,
                     double& sign) const;
};

} // namespace nyxsdk_cm_infra
