#pragma once

#include "nyxfilesdk/geometry/deformers/deformer.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxCluster;
class KNyxGeometry;
class KNyxNode;

/// Binds a geometry to nodes that move it. Each of its clusters, which are connected into it, stands for one
/// such node.
class NYXSDK_API KNyxSkin : public KNyxDeformer
{
    NYX_OBJECT_CLASS(KNyxSkin, KNyxDeformer)

public:
    void SetDeformAccuracy(double accuracy) { mDeformAccuracy = accuracy; }
    double GetDeformAccuracy() const { return mDeformAccuracy; }

    // What the skin deforms. Null takes it off.
    bool SetGeometry(KNyxGeometry* geometry);
    KNyxGeometry* GetGeometry() const;
    bool SetNode(KNyxNode* node);
    KNyxNode* GetNode() const;

    bool AddCluster(KNyxCluster* cluster);
    /// The cluster lives on. Null when it was no part of the skin.
    KNyxCluster* RemoveCluster(KNyxCluster* cluster);
    int GetClusterCount() const;
    KNyxCluster* GetCluster(int index);
    const KNyxCluster* GetCluster(int index) const;

    EDeformerType GetDeformerType() const override { return eSkin; }
    KString GetTypeName() const override { return "Skin"; }
    KStringList GetTypeFlags() const override { return {"Deformer"}; }
    static constexpr auto eCloneWithoutClusters = ECloneType(0);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies settings, properties and takes. Copies of the other skin's clusters replace those of this one.
    KNyxSkin& operator=(const KNyxSkin& other);

private:
    void CopySettingsFrom(const KNyxSkin& other);

    double mDeformAccuracy = 50.0;
};

/// The clusters of all skins of the geometry, each once.
NYXSDK_API std::vector<KNyxCluster*> GetClusters(const KNyxGeometry& geometry);

} // namespace nyxsdk_cm_infra
