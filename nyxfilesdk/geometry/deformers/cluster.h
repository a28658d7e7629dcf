#pragma once

#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/math/matrix.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Control points that follow one node, its link, each with a weight. Matrices record where everything stood
/// when they were bound.
class NYXSDK_API KNyxCluster : public KNyxSubDeformer
{
    NYX_OBJECT_CLASS(KNyxCluster, KNyxSubDeformer)

public:
    /// What becomes of the weights of a point that several clusters have.
    enum ELinkMode : int {
        eNormalize, // brought to a sum of 1
        eAdditive,  // added to how the point moves otherwise
        eTotal1,    // they are to have a sum of 1
    };

    void SetLinkMode(ELinkMode mode) { mLinkMode = mode; }
    ELinkMode GetLinkMode() const { return mLinkMode; }

    /// An earlier link stays connected and goes on counting. Null changes nothing.
    void SetLink(const KNyxNode* node);
    KNyxNode* GetLink();
    const KNyxNode* GetLink() const;
    /// A node that the link moves the points relative to. Null changes nothing.
    void SetAssociateModel(KNyxNode* node);
    KNyxNode* GetAssociateModel() const;
    KNyxProperty SrcModel;          // only kept for files
    KNyxProperty SrcModelReference; // the associate model is its source
    // The names of both nodes, for readers that have yet to find them.
    KString mLinkName;
    KString mAssociateModelName;

    // Control points and their weights: two arrays of one length. The pointers are null at first and valid
    // until points are added.
    void AddControlPointIndex(int index, double weight);
    int GetControlPointIndicesCount() const { return mControlPointIndices.GetCount(); }
    int* GetControlPointIndices() const { return mControlPointIndices.GetArray(); }
    double* GetControlPointWeights() const { return mControlPointWeights.GetArray(); }
    /// New ones are zero.
    void SetControlPointIWCount(int count);

    // Global matrices at the time of binding: of the geometry, the link, the associate model and the link's
    // parent. They come back as translation, rotation and scaling, without shear.
    void SetTransformMatrix(const KNyxXMatrix& matrix) { mMatrices[eGeometry] = matrix; }
    KNyxXMatrix& GetTransformMatrix(KNyxXMatrix& matrix) const { return GetMatrix(eGeometry, matrix); }
    void SetTransformLinkMatrix(const KNyxXMatrix& matrix) { mMatrices[eLink] = matrix; }
    KNyxXMatrix& GetTransformLinkMatrix(KNyxXMatrix& matrix) const { return GetMatrix(eLink, matrix); }
    void SetTransformAssociateModelMatrix(const KNyxXMatrix& matrix) { mMatrices[eAssociateModel] = matrix; }
    KNyxXMatrix& GetTransformAssociateModelMatrix(KNyxXMatrix& matrix) const
    {
        return GetMatrix(eAssociateModel, matrix);
    }
    void SetTransformParentMatrix(const KNyxXMatrix& matrix);
    KNyxXMatrix& GetTransformParentMatrix(KNyxXMatrix& matrix) const { return GetMatrix(eParent, matrix); }
    bool IsTransformParentSet() const { return mIsTransformParentSet; }

    // A text of the host's, with an id to know it by. Case does not count in the id.
    void SetUserData(const KString& id, const KString& data);
    KString GetUserDataID() const { return mUserDataId; }
    KString GetUserData() const { return mUserData; }
    /// Empty for another id.
    KString GetUserData(const KString& id) const;

    /// Also lets go of the link and the associate model.
    void Reset();

    ESubDeformerType GetSubDeformerType() const override { return eCluster; }
    KString GetTypeName() const override { return "Cluster"; }
    KStringList GetTypeFlags() const override { return {"SubDeformer"}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies all but the name. Both have the same link and associate model.
    KNyxCluster& operator=(const KNyxCluster& other);

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    enum EMatrix { eGeometry, eLink, eAssociateModel, eParent, eMatrixCount };

    KNyxXMatrix& GetMatrix(EMatrix which, KNyxXMatrix& matrix) const;

    ELinkMode mLinkMode = eAdditive;
    bool mIsTransformParentSet = false;
    KString mUserDataId;
    KString mUserData;
    KArrayTemplate<int> mControlPointIndices;
    KArrayTemplate<double> mControlPointWeights;
    KNyxXMatrix mMatrices[eMatrixCount];
};

} // namespace nyxsdk_cm_infra
