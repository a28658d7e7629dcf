#pragma once

#include "nyxfilesdk/animation/transform_algebra.h"
#include "nyxfilesdk/nyxioplugins/collada/common.h"
#include "nyxfilesdk/nyxioplugins/collada/document.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

inline constexpr const char* kColladaNoSkew = "transform is not supported by NYX: skew";

/// The transform elements of a "node" element, without those that the library has no use for.
struct KColladaChain
{
    explicit KColladaChain(KColladaElement node);

    /// The place of the first with that sid; -1 for none.
    int Find(std::string_view sid) const;

    std::vector<KColladaTransform> transforms;
    std::vector<std::string_view> sids;
};

/// 0 to 2 for a rotation about that axis, else -1.
int KColladaGetAxis(const KColladaTransform& rotation, double sign = 1);

/// Whether translation, rotation and scaling alone can't give the matrix.
bool KColladaHasShear(const KNyxXMatrix& matrix);
/// The matrix as it is without the scaling of the nodes above. A turned node that inherits this along its own
/// axes, as "RrSs" says, has shear in its matrix and none in this one.
KNyxXMatrix KColladaTakeOutScaling(const KNyxXMatrix& matrix, const KNyxVector4& parentScaling);

/// What gives a node its local matrix.
struct KColladaPlacement
{
    KColladaPlacement() = default;
    /// Takes each element for what its sid says. The matrix is that of the chain when this has the usual
    /// order.
    explicit KColladaPlacement(std::span<const KColladaTransform> chain);
    /// Without the shear.
    explicit KColladaPlacement(const KNyxXMatrix& matrix);
    /// The same, with a warning for a shear that shows.
    KColladaPlacement(const KNyxXMatrix& matrix, KColladaReport& report);
    /// The same for a node that inherits the scaling above it along its own axes. Of the whole scaling only the
    /// signs count: nodes below may rely on them.
    KColladaPlacement(const KNyxXMatrix& matrix, const KNyxVector4& parentScaling,
                      const KNyxVector4& wholeScaling, KColladaReport& report);

    /// Whether it was made from that matrix and has not all of it.
    bool LosesShearOf(const KNyxXMatrix& matrix) const;
    /// Sets translation, rotation and scaling.
    void Decompose(const KNyxXMatrix& matrix);
    KNyxXMatrix GetMatrix() const;
    /// Multiplies the matrix with the inverse of a turn from KColladaGetTurn.
    void Turn(const KNyxVector4& turn);
    void ApplyTo(KNyxNode& node) const;
    /// What the nodes below may inherit along their axes.
    KNyxVector4 GetWholeScaling(const KNyxVector4& parentScaling) const;

    KNyxVector4 translation{0, 0, 0}, rotation{0, 0, 0}, scaling{1, 1, 1};
    KNyxVector4 preRotation{0, 0, 0}, postRotation{0, 0, 0};
    KNyxVector4 rotationOffset{0, 0, 0}, rotationPivot{0, 0, 0}, scalingOffset{0, 0, 0},
        scalingPivot{0, 0, 0};
    ERotationOrder order = eEulerXYZ;
    ETransformInheritType inheritType = eRSrs;
    bool isRotationActive = false;

private:
    KNyxXMatrix GetRotation() const;
};

/// The axis of a turned node that lies along an axis of the file's node.
int KColladaGetTurnedAxis(const KNyxVector4& turn, int axis);

} // namespace nyxsdk_cm_infra
