#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/values/system_unit.h"
#include "nyxfilesdk/scene/settings/axis_system.h"

namespace nyxsdk_cm_infra
{

class KNyxCluster;
class KNyxLight;
class KNyxNodeAttribute;
class KNyxProperty;

/// Converts the content of a scene into the coordinates of another axis system, where axes are exchanged and
/// mirrored, or of another unit, where they are scaled.
class KNyxSceneConversion
{
public:
    KNyxSceneConversion(const KNyxAxisSystem& source, const KNyxAxisSystem& target);
    KNyxSceneConversion(const KNyxSystemUnit& source, const KNyxSystemUnit& target,
                        const KNyxSystemUnit::KNyxUnitConversionOptions& options);
    /// The turn of a matrix that lays axes on axes, without its even scaling. Not needed for any other
    /// matrix.
    explicit KNyxSceneConversion(const KNyxXMatrix& turn);

    /// False when both are the same, or when one of them has no sense: then nothing is to be done.
    explicit operator bool() const { return mIsNeeded; }
    /// Whether one of the two systems is right-handed and the other one left-handed.
    bool Mirrors() const;

    /// Everything but the settings. With a Nyx root, that node alone takes the nodes to their new places.
    void ConvertScene(KNyxScene& scene, KNyxNode* nyxRoot) const;
    /// Converts the places of a node's children, which take all below them along.
    void ConvertPlaces(KNyxNode& parent) const;
    /// For the nodes below a Nyx root that don't take over its scaling, when it gets or loses one.
    void ScaleRrsNodes(KNyxNode& nyxRoot, double factor) const;
    /// Converts what the nodes below keep in the coordinates of the scene.
    void ConvertContents(KNyxNode& top) const;

private:
    // A mirroring is a turn and then a scaling by -1, which changes nothing below the nodes that get it.
    KNyxSceneConversion GetTurn() const;
    KNyxSceneConversion GetInversion() const;

    void ConvertRoot(KNyxNode& nyxRoot) const;
    void ConvertVector(double* v) const;
    template <class Matrix>
    Matrix ConvertMatrix(Matrix matrix) const;
    void ConvertProperty(const KNyxProperty& vector) const;
    void ConvertRotation(KNyxNode& node) const;
    void ConvertPivots(KNyxNode& node) const;
    void ConvertTranslationLimits(KNyxNode& node) const;
    void ConvertScaling(KNyxNode& node) const;
    void ConvertRrsDescendants(KNyxNode& parent, const KArrayTemplate<KNyxNode*>& children) const;
    void ConvertCluster(KNyxCluster& cluster) const;
    void ConvertAttribute(KNyxNodeAttribute& attribute) const;
    void ConvertLight(KNyxLight& light) const;
    void ConvertPoses(KNyxScene& scene) const;

    bool mIsNeeded;
    bool mIsTurn = false; // to another axis system
    // Each coordinate comes from one of the old ones.
    int mSources[3] = {0, 1, 2};
    double mFactors[3] = {1, 1, 1};
    // For units
    double mScale = 1;
    double mMultiplier = 1;
    KNyxSystemUnit::KNyxUnitConversionOptions mOptions{};
};

} // namespace nyxsdk_cm_infra
