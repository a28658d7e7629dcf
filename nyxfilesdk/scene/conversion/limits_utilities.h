#pragma once

#include "nyxfilesdk/math/vector.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxNodeLimits;

/// Reads and writes a node's limits in the terms of older files, and sets up joints by themselves. It is made
/// for the moment: the node's limits must outlive it. Only the enumerated limits have values.
class NYXSDK_API KNyxLimitsUtilities
{
public:
    enum ELimitType : int { eT, eR, eS };
    enum ERotationType : int { eSpherical, eEuler };
    enum ERotationClampType : int { eRectangular, eEllipsoid };

    explicit KNyxLimitsUtilities(KNyxNodeLimits* limits) : mLimits(limits) {}

    /// Automatic limits are those that are not active.
    void SetAuto(ELimitType type, bool on);
    bool GetAuto(ELimitType type) const;
    /// Switches all bounds. They are on when one of them is.
    void SetEnable(ELimitType type, bool on);
    bool GetEnable(ELimitType type) const;
    /// The value that both bounds have; for a rotation the pre-rotation.
    void SetDefault(ELimitType type, const KNyxVector4& value);
    KNyxVector4 GetDefault(ELimitType type) const;
    void SetMin(ELimitType type, const KNyxVector4& min);
    KNyxVector4 GetMin(ELimitType type) const;
    void SetMax(ELimitType type, const KNyxVector4& max);
    KNyxVector4 GetMax(ELimitType type) const;

    void SetRotationType(ERotationType type);
    ERotationType GetRotationType() const;
    /// The clamp type follows from the rotation type: setting it does nothing.
    void SetRotationClampType(ERotationClampType type);
    ERotationClampType GetRotationClampType() const;
    /// The post-rotation.
    void SetRotationAxis(const KNyxVector4& axis);
    KNyxVector4 GetRotationAxis() const;
    void SetAxisLength(double length) { mAxisLength = length; }
    double GetAxisLength() const { return mAxisLength; }

    /// Computes all automatic limits from where the node and its children are now.
    void UpdateAutomatic(KNyxNode* node);
    /// Where the bone that begins at the node ends, in the node's own space.
    KNyxVector4 GetEndPointTranslation(KNyxNode* node) const;
    /// The farthest point of the node's geometry.
    KNyxVector4 GetEndSite(KNyxNode* node) const;

private:
    void UpdateAutomaticRotation(KNyxNode& node);

    KNyxNodeLimits* mLimits;
    double mAxisLength = 1;
};

} // namespace nyxsdk_cm_infra
