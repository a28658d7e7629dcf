#pragma once

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_knots.h"

namespace nyxsdk_cm_infra
{

/// What both classes of NURBS surfaces share: a grid of control points with weights, row after row in the U
/// direction, and knots for each direction. Set the orders first, then make the control points, then fill in
/// points and knots.
class NYXSDK_API KNyxNurbsGrid : public KNyxGeometry
{
public:
    using ENurbType = KNurbsKnots::EForm;
    using enum KNurbsKnots::EForm;

    /// The degree + 1 of each direction.
    void SetOrder(unsigned int uOrder, unsigned int vOrder);
    int GetUOrder() const { return mU.mOrder; }
    int GetVOrder() const { return mV.mOrder; }
    int GetUCount() const { return mU.mCount; }
    int GetVCount() const { return mV.mCount; }
    ENurbType GetNurbUType() const { return mU.mForm; }
    ENurbType GetNurbVType() const { return mV.mForm; }

    int GetUKnotCount() const { return mU.GetCount(mU.mCount); }
    int GetVKnotCount() const { return mV.GetCount(mV.mCount); }
    // Null without control points. Ask again after a change of the order.
    double* GetUKnotVector() const { return mU.GetArray(mU.mCount); }
    double* GetVKnotVector() const { return mV.GetArray(mV.mCount); }
    // -1 without control points
    int GetUSpanCount() const;
    int GetVSpanCount() const;

    /// How many steps a span takes in a mesh.
    void SetStep(int uStep, int vStep);
    int GetUStep() const { return mU.mStep; }
    int GetVStep() const { return mV.mStep; }
    void SetSurfaceMode(ESurfaceMode mode) { mSurfaceMode = mode; }
    ESurfaceMode GetSurfaceMode() const { return mSurfaceMode; }

    /// Exchanges both directions: for the control points, those of the shapes, and what layers hold for each
    /// point. Twice changes nothing.
    virtual void ExchangeUV();
    /// The index that a control point has after that. One outside the grid stays.
    int GetExchangedIndex(int point) const;
    /// Copies all that both classes have.
    void CopySurface(const KNyxNurbsGrid& other);
    // Requests to writers, which turn the surface over
    void SetApplyFlipUV(bool flip) { mApplyFlipUV = flip; }
    bool GetApplyFlipUV() const { return mApplyFlipUV; }
    void SetApplyFlipLinks(bool flip) { mApplyFlipLinks = flip; }
    bool GetApplyFlipLinks() const { return mApplyFlipLinks; }
    bool GetApplyFlip() const { return mApplyFlipUV || mApplyFlipLinks; }

    KStringList GetTypeFlags() const override { return {}; }

protected:
    struct KDirection : KNurbsKnots
    {
        int mCount = 0;
        int mStep = 0;
    };

    using KNyxGeometry::KNyxGeometry;
    /// A grid too large to hold leaves no control points.
    void InitGrid(int uCount, ENurbType uType, int vCount, ENurbType vType);
    void ResetGrid();
    /// Copies what is declared here.
    void CopyGrid(const KNyxNurbsGrid& other);

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile

    KDirection mU, mV;
    ESurfaceMode mSurfaceMode = eDefaultSurfaceMode;
    bool mApplyFlipUV = false;
    bool mApplyFlipLinks = false;
};

/// The older class of NURBS surfaces, which also keeps how often each knot counts.
class NYXSDK_API KNyxNurb : public KNyxNurbsGrid
{
    NYX_OBJECT_CLASS(KNyxNurb, KNyxNurbsGrid)

public:
    void InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType);
    using KNyxGeometry::InitControlPoints;
    /// Back to no orders, counts and knots; the control points stay.
    void Reset();

    // One number for each row or column of control points, 1 at first. Null without control points.
    int* GetUMultiplicityVector() const { return mUMultiplicities.GetArray(); }
    int* GetVMultiplicityVector() const { return mVMultiplicities.GetArray(); }
    void ExchangeUV() override;

    EAttributeType GetAttributeType() const override { return eNurb; }
    KString GetTypeName() const override { return "Nurb"; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KNyxNurb& operator=(const KNyxNurb& other);

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    KArrayTemplate<int> mUMultiplicities;
    KArrayTemplate<int> mVMultiplicities;
};

/// A NURBS surface. Curves can lie on it: nodes that are connected into it.
class NYXSDK_API KNyxNurbsSurface : public KNyxNurbsGrid
{
    NYX_OBJECT_CLASS(KNyxNurbsSurface, KNyxNurbsGrid)

public:
    void InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType);
    using KNyxGeometry::InitControlPoints;
    /// Back to no orders, counts and knots; the control points stay.
    void Reset();

    void SetFlipNormals(bool flip) { mFlipNormals = flip; }
    bool GetFlipNormals() const { return mFlipNormals; }
    /// Whether any weight differs from 1.
    bool IsRational() const { return HasWeights(*this); }

    /// Changes nothing when the node is there already.
    void AddCurveOnSurface(KNyxNode* node);
    int GetCurveOnSurfaceCount() const;
    /// Null when the index is out of range.
    KNyxNode* GetCurveOnSurface(int index);
    const KNyxNode* GetCurveOnSurface(int index) const;
    bool RemoveCurveOnSurface(KNyxNode* node);

    EAttributeType GetAttributeType() const override { return eNurbsSurface; }
    KString GetTypeName() const override { return "NurbsSurface"; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// The curves and their nodes are copied as well. Former ones end unless something else uses them.
    KNyxNurbsSurface& operator=(const KNyxNurbsSurface& other);

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    bool mFlipNormals = false;
};

} // namespace nyxsdk_cm_infra
