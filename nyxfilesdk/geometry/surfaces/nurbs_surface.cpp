#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"

#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxNurb)
NYX_REGISTER_CLASS(KNyxNurbsSurface)

// Both classes

void KNyxNurbsGrid::SetOrder(unsigned int uOrder, unsigned int vOrder)
{
    mU.mOrder = int(uOrder);
    mV.mOrder = int(vOrder);
}

void KNyxNurbsGrid::SetStep(int uStep, int vStep)
{
    mU.mStep = uStep;
    mV.mStep = vStep;
}

void KNyxNurbsGrid::ExchangeUV()
{
    const auto transpose = [this](KNyxGeometryBase& geometry) {
        const size_t uCount = size_t(mU.mCount);
        const size_t vCount = size_t(mV.mCount);
        if (size_t(geometry.GetControlPointsCount()) != uCount * vCount)
            return;
        KNyxVector4* points = geometry.GetControlPoints();
        const std::vector<KNyxVector4> former(points, points + uCount * vCount);
        for (size_t u = 0; u < uCount; ++u) {
            for (size_t v = 0; v < vCount; ++v)
                points[u * vCount + v] = former[v * uCount + u];
        }
    };
    transpose(*this);
    for (int i = 0; i < GetShapeCount(); ++i)
        transpose(*GetShape(i));
    std::swap(mU, mV);
}

int KNyxNurbsGrid::GetUSpanCount() const
{
    return GetControlPointsCount() > 0 ? mU.GetSpanCount(mU.mCount) : -1;
}

int KNyxNurbsGrid::GetVSpanCount() const
{
    return GetControlPointsCount() > 0 ? mV.GetSpanCount(mV.mCount) : -1;
}

void KNyxNurbsGrid::InitGrid(int uCount, ENurbType uType, int vCount, ENurbType vType)
{
    mU.mCount = uCount;
    mV.mCount = vCount;
    InitControlPointGrid(mU.mCount, mV.mCount);
    mU.Init(uType);
    mV.Init(vType);
}

void KNyxNurbsGrid::ResetGrid()
{
    mU = {};
    mV = {};
    mSurfaceMode = eDefaultSurfaceMode;
    mApplyFlipUV = false;
    mApplyFlipLinks = false;
}

void KNyxNurbsGrid::CopyGrid(const KNyxNurbsGrid& other)
{
    mU = other.mU;
    mV = other.mV;
    mSurfaceMode = other.mSurfaceMode;
    mApplyFlipUV = other.mApplyFlipUV;
    mApplyFlipLinks = other.mApplyFlipLinks;
}

// The older class

void KNyxNurb::InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType)
{
    InitGrid(uCount, uType, vCount, vType);
    auto init = [](KArrayTemplate<int>& multiplicities, int count) {
        multiplicities.Clear();
        multiplicities.SetCount(count);
        std::ranges::fill(multiplicities, 1);
    };
    init(mUMultiplicities, GetUCount());
    init(mVMultiplicities, GetVCount());
}

void KNyxNurb::ExchangeUV()
{
    KNyxNurbsGrid::ExchangeUV();
    std::swap(mUMultiplicities, mVMultiplicities);
}

void KNyxNurb::Reset()
{
    ResetGrid();
    mUMultiplicities.Clear();
    mVMultiplicities.Clear();
}

KNyxNurb& KNyxNurb::operator=(const KNyxNurb& other)
{
    KNyxGeometry::operator=(other);
    CopyGrid(other);
    mUMultiplicities = other.mUMultiplicities;
    mVMultiplicities = other.mVMultiplicities;
    return *this;
}

KNyxObject* KNyxNurb::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxNurb::Destruct(bool recursive, bool dependents)
{
    Reset();
    KNyxGeometry::Destruct(recursive, dependents);
}

// The newer class

void KNyxNurbsSurface::InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType)
{
    InitGrid(uCount, uType, vCount, vType);
}

void KNyxNurbsSurface::Reset()
{
    ResetGrid();
    mFlipNormals = false;
}

void KNyxNurbsSurface::AddCurveOnSurface(KNyxNode* node)
{
    if (node && !IsConnectedSrcObject(node))
        ConnectSrcObject(node);
}

int KNyxNurbsSurface::GetCurveOnSurfaceCount() const { return GetSrcObjectCount<KNyxNode>(); }

KNyxNode* KNyxNurbsSurface::GetCurveOnSurface(int index) { return GetSrcObject<KNyxNode>(index); }

const KNyxNode* KNyxNurbsSurface::GetCurveOnSurface(int index) const { return GetSrcObject<KNyxNode>(index); }

bool KNyxNurbsSurface::RemoveCurveOnSurface(KNyxNode* node) { return node && DisconnectSrcObject(node); }

/// The clone of a node has no attributes. Others than curves stay behind: the surface itself may be one.
static KNyxNode* CopyWithCurves(const KNyxNode& node)
{
    KNyxNode* copy = node.TypedClone(nullptr, KNyxObject::eCloneCopy);
    for (int i = 0; copy && i < node.GetSrcObjectCount<KNyxNurbsCurve>(); ++i)
        copy->AddNodeAttribute(
            node.GetSrcObject<KNyxNurbsCurve>(i)->TypedClone(nullptr, KNyxObject::eCloneCopy));
    return copy;
}

KNyxNurbsSurface& KNyxNurbsSurface::operator=(const KNyxNurbsSurface& other)
{
    if (this == &other)
        return *this;
    KNyxGeometry::operator=(other);
    CopyGrid(other);
    mFlipNormals = other.mFlipNormals;
    DisconnectAllSrcObject(KNyxNode::ClassId);
    for (int i = 0; const KNyxNode* node = other.GetCurveOnSurface(i); ++i)
        AddCurveOnSurface(CopyWithCurves(*node));
    return *this;
}

KNyxObject* KNyxNurbsSurface::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxNurbsSurface::Destruct(bool recursive, bool dependents)
{
    Reset();
    KNyxGeometry::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra
