/*
 * Inverts affine transforms after measuring the determinant against the lengths of the rows, so
 * that a small scaling alone does not count as flat.
 */
#include "nyxfilesdk/math/scaled_inverse.h"

namespace nyxsdk_cm_infra
{

bool Flattens(const KNyxXMatrix& matrix)
{
    constexpr double kLimit = 1e-10; // for the determinant of axes of length 1
    double lengths[3];
    KgeMatrixRowLengths(lengths, matrix);
    // A uniform scaling of 0.0001 compares 1e-12 with 1e-22 and passes. The negated test makes a
    // row of zeros or a NaN count as flat.
    return !(std::fabs(KgeRMatrixDeterminant(matrix)) > kLimit * lengths[0] * lengths[1] * lengths[2]);
}

KNyxXMatrix InvertScaled(const KNyxXMatrix& matrix)
{
    KNyxXMatrix inverse;
    if (!Flattens(matrix))
        KgeAMatrixGeneralInverse(inverse, matrix);
    return inverse;
}

} // namespace nyxsdk_cm_infra
