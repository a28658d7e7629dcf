#pragma once

#include "nyxfilesdk/geometry/layers/layer_container.h"

namespace nyxsdk_cm_infra
{

/// What geometries and their shapes share: control points, with normals, tangents and binormals in the first
/// layer.
class NYXSDK_API KNyxGeometryBase : public KNyxLayerContainer
{
    NYX_OBJECT_CLASS(KNyxGeometryBase, KNyxLayerContainer)

public:
    // The box around the control points, as of the last ComputeBBox.
    KNyxTypedProperty<nyxVectorTemplate3<double>> BBoxMin, BBoxMax;
    void ComputeBBox();

    /// Makes new control points, all zero, also their weights.
    virtual void InitControlPoints(int count);
    // An index beyond the last point makes points up to it.
    virtual void SetControlPointAt(const KNyxVector4& point, int index);
    /// Changes nothing unless the first layer has normals.
    virtual void SetControlPointAt(const KNyxVector4& point, const KNyxVector4& normal, int index,
                                   bool search = false);
    /// With search, an indexed element uses an equal normal that it has already.
    virtual void SetControlPointNormalAt(const KNyxVector4& normal, int index, bool search = false);
    virtual int GetControlPointsCount() const { return mControlPoints.GetCount(); }
    /// x, y, z and the weight of rational geometry. Null when there are none.
    virtual KNyxVector4* GetControlPoints() const { return mControlPoints.GetArray(); }
    /// Keeps the points; new ones are zero.
    virtual void SetControlPointCount(int count);
    /// Replaces the points without a copy.
    void TakeControlPoints(KArrayTemplate<KNyxVector4> points) { mControlPoints = std::move(points); }

    // Vectors of the first layer, which is made as needed. Init gives one zero vector for each control point
    // or, with a count that is neither 0 nor theirs, for each polygon vertex; or it copies the source's, if
    // it has any.

    void InitNormals(int count = 0) { InitVectors(KNyxLayerElement::eNormals, count); }
    void InitTangents(int count = 0) { InitVectors(KNyxLayerElement::eTangents, count); }
    void InitBinormals(int count = 0) { InitVectors(KNyxLayerElement::eBinormals, count); }
    void InitNormals(const KNyxGeometryBase* source) { CopyVectors(KNyxLayerElement::eNormals, source); }
    void InitTangents(const KNyxGeometryBase* source) { CopyVectors(KNyxLayerElement::eTangents, source); }
    void InitBinormals(const KNyxGeometryBase* source) { CopyVectors(KNyxLayerElement::eBinormals, source); }

    using KVectorArray = KNyxLayerElementArrayTemplate<KNyxVector4>;
    using KIndexArray = KNyxLayerElementArrayTemplate<int>;
    /// Null without normals.
    KVectorArray* GetNormals() const;
    // False, with a null array, when there is none.
    bool GetNormals(KVectorArray** array) const { return GetVectors(KNyxLayerElement::eNormals, array); }
    bool GetTangents(KVectorArray** array) const { return GetVectors(KNyxLayerElement::eTangents, array); }
    bool GetBinormals(KVectorArray** array) const { return GetVectors(KNyxLayerElement::eBinormals, array); }
    // Only elements that use indices have them.
    bool GetNormalsIndices(KIndexArray** array) const
    {
        return GetIndices(KNyxLayerElement::eNormals, array);
    }
    bool GetTangentsIndices(KIndexArray** array) const
    {
        return GetIndices(KNyxLayerElement::eTangents, array);
    }
    bool GetBinormalsIndices(KIndexArray** array) const
    {
        return GetIndices(KNyxLayerElement::eBinormals, array);
    }

    virtual int MemoryUsage() const;
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies the layers and the control points.
    KNyxGeometryBase& operator=(const KNyxGeometryBase& other);
    void ContentClear() override;
    bool ContentWriteTo(KNyxStream& stream) const override;
    bool ContentReadFrom(const KNyxStream& stream) override;

protected:
    bool ConstructProperties(bool forceSet) override;
    /// Makes new control points for all of a grid. When there can't be so many, the counts become 0.
    void InitControlPointGrid(int& uCount, int& vCount);

    KArrayTemplate<KNyxVector4> mControlPoints;

private:
    using KVectorElement = KNyxLayerElementTemplate<KNyxVector4>;
    KVectorElement* FindVectors(ELayerElementType type) const;
    KVectorElement* GetOrCreateVectors(ELayerElementType type);
    void InitVectors(ELayerElementType type, int count);
    void CopyVectors(ELayerElementType type, const KNyxGeometryBase* source);
    bool GetVectors(ELayerElementType type, KVectorArray** array) const;
    bool GetIndices(ELayerElementType type, KIndexArray** array) const;
};

} // namespace nyxsdk_cm_infra
