#include "nyxfilesdk/nyxioplugins/collada/common.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/scene/attributes/light.h"

#include <numbers>

namespace nyxsdk_cm_infra
{
namespace
{

KNyxXMatrix MakeRotation(KNyxVector4 axis, double degrees)
{
    KNyxXMatrix matrix;
    if (axis.SquareLength() > 0) {
        const double half = degrees * std::numbers::pi / 360;
        axis *= std::sin(half) / axis.Length();
        KgeQuaternionToMatrix(matrix, KNyxQuaternion(axis[0], axis[1], axis[2], std::cos(half)));
    }
    return matrix;
}

/// Stands at the eye, and is not turned when the directions say nothing.
KNyxXMatrix MakeLookAt(const KNyxVector4& eye, const KNyxVector4& interest, const KNyxVector4& up)
{
    KNyxVector4 back = eye - interest;
    back.Normalize();
    KNyxVector4 side = up.CrossProduct(back);
    side.Normalize();
    const KNyxVector4 axes[] = {side, back.CrossProduct(side), back};

    KNyxXMatrix matrix;
    for (int row = 0; row < 3 && side.SquareLength() > 0; ++row)
        KgeVectorSet(&matrix[row][0], axes[row][0], axes[row][1], axes[row][2]);
    KgeMatrixSetT(matrix, eye);
    return matrix;
}

} // namespace

void KColladaReport::Notify(const KString& detail) const
{
    if (KNyxUserNotification* notification = mManager.GetUserNotification())
        notification->AddDetail(KNyxUserNotification::eReadWriteFile, detail);
}

KNyxXMatrix KColladaTransform::GetMatrix() const
{
    auto triple = [this](size_t first) {
        return KNyxVector4(values[first], values[first + 1], values[first + 2]);
    };
    KNyxXMatrix matrix;
    switch (kind) {
    case eTranslate:
        KgeMatrixSetT(matrix, triple(0));
        break;
    case eRotate:
        return MakeRotation(triple(0), values[3]);
    case eScale:
        KgeMatrixScaleRows(matrix, matrix, triple(0));
        break;
    case eMatrix4x4:
        return KColladaToMatrix(values);
    case eLookAt:
        return MakeLookAt(triple(0), triple(3), triple(6));
    }
    return matrix;
}

KNyxXMatrix KColladaMultiply(std::span<const KColladaTransform> chain)
{
    KNyxXMatrix product;
    for (const KColladaTransform& transform : chain)
        product *= transform.GetMatrix();
    return product;
}

bool KColladaIsSameMatrix(const KNyxXMatrix& a, const KNyxXMatrix& b, double tolerance)
{
    for (int row = 0; row < 4; ++row) {
        const double length = std::max(a.GetRow(row).Length(), row == 3 ? 1 : 1e-12);
        if (!(a.GetRow(row).Distance(b.GetRow(row)) <= tolerance * length))
            return false;
    }
    return true;
}

KNyxXMatrix KColladaToMatrix(std::span<const double, 16> values)
{
    KNyxXMatrix matrix;
    for (int i = 0; i < 12; ++i)
        matrix[i % 4][i / 4] = values[size_t(i)];
    return matrix;
}

std::array<double, 16> KColladaFromMatrix(const KNyxXMatrix& matrix)
{
    std::array<double, 16> values{};
    for (int i = 0; i < 12; ++i)
        values[size_t(i)] = matrix.Get(i % 4, i / 4);
    values[15] = 1;
    return values;
}

KNyxVector4 KColladaGetTurn(const KNyxNodeAttribute* attribute)
{
    if (attribute && attribute->GetAttributeType() == KNyxNodeAttribute::eCamera)
        return {0, -90, 0};
    const auto* light = dynamic_cast<const KNyxLight*>(attribute);
    return {light && light->GetLightType() != KNyxLight::ePoint ? -90.0 : 0.0, 0, 0};
}

} // namespace nyxsdk_cm_infra
