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

/// What the place of a node depends on besides its local matrix.
struct KColladaSurroundings
{
    KNyxVector4 parentScaling{1, 1, 1}; // of all nodes above, along the axes of its parent
    KNyxVector4 turn{0, 0, 0};          // from KColladaGetTurn
    KNyxVector4 scaling{1, 1, 1};       // its own with that above

    /// Below an uneven scaling, a turned node that inherits this along its own axes ("RrSs") has shear in its
    /// matrix. This returns the matrix without the inherited scaling, and so without the shear.
    KNyxXMatrix TakeOutScaling(const KNyxXMatrix& matrix) const;
    /// Whether TakeOutScaling makes a difference, and is possible.
    bool HasUnevenScaling() const
    {
        const KNyxVector4& s = parentScaling;
        return s[0] * s[1] * s[2] != 0 && (s[0] != s[1] || s[1] != s[2]);
    }
};

/// What gives a node its local matrix.
struct KColladaPlacement
{
    KColladaPlacement() = default;
    /// Takes each element for what its sid says, such as a pivot. GetMatrix is the matrix of the chain only
    /// if this has the usual order.
    explicit KColladaPlacement(std::span<const KColladaTransform> chain);
    /// Without the shear.
    explicit KColladaPlacement(const KNyxXMatrix& matrix);
    /// The same, with a warning for a shear that shows.
    KColladaPlacement(const KNyxXMatrix& matrix, KColladaReport& report);
    /// For a node that inherits the scaling above it along its own axes. It is turned already, and its
    /// scaling keeps its signs, since nodes below rely on them.
    KColladaPlacement(const KNyxXMatrix& matrix, const KColladaSurroundings& node, KColladaReport& report);

    /// Whether it was made from this matrix, and lacks its shear.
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
