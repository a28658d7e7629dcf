#pragma once

#include "nyxfilesdk/math/matrix.h"

namespace nyxsdk_cm_infra
{

/// What becomes of the vectors of a geometry when a matrix moves its points. They keep their lengths.
class KVectorTurn
{
public:
    enum EKind {
        eNormals, // stay at right angles to the surface, and on their side of it
        eTangents
    };

    KVectorTurn(const KNyxXMatrix& matrix, EKind kind)
        : mAxes{matrix.GetRow(0), matrix.GetRow(1), matrix.GetRow(2)}
    {
        if (kind == eTangents)
            return;
        const KNyxVector4 x = mAxes[0], y = mAxes[1], z = mAxes[2];
        const double side = KgeMatrixIsRightHanded(matrix) ? 1 : -1;
        mAxes[0] = y.CrossProduct(z) * side;
        mAxes[1] = z.CrossProduct(x) * side;
        mAxes[2] = x.CrossProduct(y) * side;
    }

    KNyxVector4 operator()(const KNyxVector4& vector) const
    {
        const KNyxVector4 turned = mAxes[0] * vector[0] + mAxes[1] * vector[1] + mAxes[2] * vector[2];
        const double scale = vector.Length() / turned.Length();
        return std::isfinite(scale)
                   ? KNyxVector4(turned[0] * scale, turned[1] * scale, turned[2] * scale, vector[3])
                   : vector;
    }

private:
    KNyxVector4 mAxes[3];
};

} // namespace nyxsdk_cm_infra
