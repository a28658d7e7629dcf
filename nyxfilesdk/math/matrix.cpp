/*
 * Builds and takes apart the affine and the general matrix on top of the Kge functions. A setter
 * of one part reads the others back from the matrix and composes it anew, so the reading has to
 * come before the writing. The products of a matrix with angles or a scaling go through a
 * temporary matrix and read the answer off the product. Both inverses start from an identity
 * result and return it untouched when they give up. GetElements is the full split, with shear and
 * mirror kept apart from the scaling.
 */
#include "nyxfilesdk/math/matrix.h"

#include "nyxfilesdk/math/exact_angles.h"

namespace nyxsdk_cm_infra
{

void KNyxXMatrix::CreateKNyxXMatrixRotation(double x, double y, double z)
{
    // The way through a matrix gives the angles the form that GetR will return.
    KgeRVector angles{KgeRMatrix(x, y, z)};
    KgeEulerXYZToMatrix(*this, angles.x, angles.y, angles.z);
}

KNyxVector4 KNyxXMatrix::GetR() const
{
    KNyxVector4 r;
    KgeAMatrixToEulerXYZ(r, *this);
    return r;
}

KNyxVector4 KNyxXMatrix::GetS() const
{
    KNyxVector4 s;
    KgeAMatrixToScaling(s, *this);
    return s;
}

KNyxQuaternion KNyxXMatrix::GetQ() const
{
    KNyxQuaternion q;
    KgeEulerXYZToQuaternion(q, GetExactR(*this));
    return q;
}

// In these setters the kept parts are arguments, so they are computed from the old matrix before
// the call writes to it.
void KNyxXMatrix::SetT(const KNyxVector4& t) { KgeTRSXYZToMatrix(*this, t, GetExactR(*this), GetS()); }
void KNyxXMatrix::SetR(const KNyxVector4& r) { KgeTRSXYZToMatrix(*this, GetT(), r, GetS()); }
void KNyxXMatrix::SetS(const KNyxVector4& s) { KgeTRSXYZToMatrix(*this, GetT(), GetExactR(*this), s); }
void KNyxXMatrix::SetQ(const KNyxQuaternion& q)
{
    // The scaling has to be read first, because the quaternion's matrix overwrites the rows that
    // hold it. Row 3 takes no part, so the translation stays.
    KNyxVector4 s = GetS();
    KgeQuaternionToMatrix(*this, q);
    KgeMatrixScaleRows(*this, *this, s);
}

void KNyxXMatrix::SetTRS(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s)
{
    KgeMatrixSetAffine(*this);
    KgeTRSXYZToMatrix(*this, t, r, s);
}

void KNyxXMatrix::SetTQS(const KNyxVector4& t, const KNyxQuaternion& q, const KNyxVector4& s)
{
    KgeMatrixSetAffine(*this);
    // The translation goes in first, so the two steps after it must leave row 3 alone.
    KgeMatrixSetT(*this, t);
    KgeQuaternionToMatrix(*this, q);
    KgeMatrixScaleRows(*this, *this, s);
}

KNyxXMatrix& KNyxXMatrix::operator*=(double s)
{
    KgeMatrixScaleRows(*this, *this, KNyxVector4(s, s, s));
    return *this;
}

KNyxXMatrix KNyxXMatrix::operator*(double s) const
{
    // The result begins as the identity and only its first three rows are written, which is why
    // its translation is zero.
    KNyxXMatrix result;
    KgeMatrixScaleRows(result, *this, KNyxVector4(s, s, s));
    return result;
}

KNyxXMatrix KNyxXMatrix::operator-() const
{
    KNyxXMatrix result(*this);
    KgeMatrixScale(result, result, -1);
    return result;
}

KNyxVector4 KNyxXMatrix::MultR(const KNyxVector4& r) const
{
    KNyxXMatrix rotation;
    KgeEulerXYZToMatrix(rotation, r[0], r[1], r[2]);
    return (*this * rotation).GetR();
}

KNyxQuaternion KNyxXMatrix::MultQ(const KNyxQuaternion& q) const
{
    KNyxQuaternion rotation;
    KgeMatrixToQuaternion(rotation, *this);
    return rotation.Product(q);
}

KNyxVector4 KNyxXMatrix::MultS(const KNyxVector4& s) const
{
    KNyxXMatrix scaling;
    // A diagonal matrix that applies first multiplies row i of this one by s[i]. Rows of lengths
    // 2, 3 and 4 with s = (5, 1, 1) give (10, 3, 4) when nothing is mirrored.
    KgeMatrixSetDiagonal(scaling, s);
    return (*this * scaling).GetS();
}

KNyxXMatrix KNyxXMatrix::Inverse() const
{
    KNyxXMatrix result;
    if (std::fabs(KgeRMatrixDeterminant(*this)) > 1e-10)
        KgeAMatrixGeneralInverse(result, *this);
    return result;
}

KNyxXMatrix KNyxXMatrix::Transpose() const
{
    KNyxXMatrix result;
    KgeTranspose(result, *this);
    return result;
}

void KNyxXMatrix::V2M(KNyxXMatrix& m, const KNyxVector4& r, ERotationOrder order)
{
    KgeRMatrix rotation;
    KQZRotationOrder(GetRotationOrderCode(order)).V2M(rotation, KgeRVector(r));
    // The copy takes in row 3 too, so m loses the translation it had.
    KgeAMatrixCopy(m, rotation);
}

void KNyxXMatrix::M2V(KNyxVector4& r, const KNyxXMatrix& m, ERotationOrder order)
{
    KgeRVector angles;
    // Going through the XYZ angles of m leaves its scaling behind, so the conversion to the other
    // order sees a pure rotation.
    KQZRotationOrder(GetRotationOrderCode(order)).M2V(angles, KgeRMatrix(KgeRVector(m.GetR())));
    KgeVectorSet(r, angles.x, angles.y, angles.z);
}

void KNyxMatrix::SetTQS(const KNyxVector4& t, const KNyxQuaternion& q, const KNyxVector4& s)
{
    // A fresh affine matrix supplies the fourth column, and the assignment replaces all 16
    // elements, whatever this matrix held before.
    KNyxXMatrix m;
    m.SetTQS(t, q, s);
    *this = m;
}

void KNyxMatrix::SetColumn(int i, const KNyxVector4& v)
{
    for (int row = 0; row < 4; ++row)
        Set(row, i, v[row]);
}

KNyxMatrix KNyxMatrix::operator-() const
{
    KNyxMatrix result;
    KgeMatrixScale(result, *this, -1);
    return result;
}

KNyxMatrix& KNyxMatrix::operator+=(const KNyxMatrix& b)
{
    KgeMatrixAdd(*this, *this, b);
    return *this;
}

KNyxMatrix& KNyxMatrix::operator-=(const KNyxMatrix& b)
{
    KgeMatrixSub(*this, *this, b);
    return *this;
}

KNyxMatrix& KNyxMatrix::operator*=(const KNyxMatrix& b)
{
    KgeMult(*this, *this, b);
    return *this;
}

KNyxMatrix KNyxMatrix::Inverse() const
{
    KNyxMatrix result;
    // Sixteen places for the matrix, which the factors then replace, and four for the pivot order,
    // stored as doubles.
    double lu[20];
    KgeMatrixCopy(lu, *this);
    if (!KgeLUDecompose(lu))
        return result;

    // Row k solves x * matrix = row k of the identity; p is the order of the pivots.
    const double* a[] = {lu, lu + 4, lu + 8, lu + 12};
    const int p[] = {int(lu[16]), int(lu[17]), int(lu[18]), int(lu[19])};
    for (int k = 0; k < 4; ++k) {
        double b[4] = {}, x[4];
        b[k] = 1;
        // Forward elimination: the factors right of the pivot in row i clear the later unknowns.
        // There is no division here, as this triangle counts as having ones on its diagonal.
        for (int i = 0; i < 3; ++i) {
            for (int j = i + 1; j < 4; ++j)
                b[p[j]] -= a[i][p[j]] * b[p[i]];
        }
        // Back substitution from the last unknown, dividing by the pivots. For a diagonal matrix
        // of 2, 4, 5, 1 in plain pivot order, k = 1 gives x = (0, 0.25, 0, 0).
        for (int i = 3; i >= 0; --i) {
            x[i] = b[p[i]];
            for (int j = i + 1; j < 4; ++j)
                x[i] -= a[j][p[i]] * x[j];
            x[i] /= a[i][p[i]];
        }
        result.SetRow(k, x);
    }
    return result;
}

KNyxMatrix KNyxMatrix::Transpose() const
{
    KNyxMatrix result;
    KgeTranspose(result, *this);
    return result;
}

void KNyxMatrix::GetElements(KNyxVector4& t, KNyxQuaternion& q, KNyxVector4& shear, KNyxVector4& scale,
                             double& sign) const
{
    t = KNyxVector4(Get(3, 0), Get(3, 1), Get(3, 2));

    // Each row loses its parts along the rows before it; these parts are the shear.
    KNyxMatrix rotation(*this);
    // These point into the copy, so each step below changes the rotation in place.
    double* r0 = rotation[0];
    double* r1 = rotation[1];
    double* r2 = rotation[2];
    // Needs a unit vector to remove along, since the dot product is taken as the length of the
    // part. The row (3, 4, 0) along (1, 0, 0) returns 3 and leaves (0, 4, 0).
    auto removePart = [](double* row, const double* along) {
        double part = KgeVectorDot(row, along), product[3];
        KgeVectorScale(product, along, part);
        KgeVectorSub(row, row, product);
        return part;
    };
    scale[0] = KgeVectorLength(r0);
    KgeVectorNormalize(r0, r0);
    double xy = removePart(r1, r0);
    // Measured only after the part along row 0 is gone. The row (3, 4, 0) from above thus has
    // scale 4, and its shear is 3 / 4 = 0.75.
    scale[1] = KgeVectorLength(r1);
    KgeVectorNormalize(r1, r1);
    double xz = removePart(r2, r0);
    double yz = removePart(r2, r1);
    scale[2] = KgeVectorLength(r2);
    KgeVectorNormalize(r2, r2);
    KgeVectorSet(shear, xy / scale[1], xz / scale[2], yz / scale[2]);

    double volume = KgeRMatrixDeterminant(rotation);
    if (volume > 0)
        sign = 1;
    if (volume < 0) {
        sign = -1;
        // Negating three rows turns the sign of the determinant, which leaves a proper rotation
        // for the quaternion. The scale values stay lengths, so the mirror is in the sign alone.
        KgeMatrixScale(rotation, rotation, -1);
    }
    // A flat matrix keeps its rotation: this makes up the rows of length 0.
    double lengths[3];
    KgeMatrixRowLengths(lengths, rotation);
    KgeMatrixDivideRows(rotation, rotation, lengths);
    KgeMatrixToQuaternion(q, rotation);
}

} // namespace nyxsdk_cm_infra
