/*
 * Handles control points laid out as a grid, with u running fastest, and the two directions that
 * hold its counts, orders, forms and knots. KNyxNurbsGrid does the shared work, to which KNyxNurb
 * adds multiplicities and KNyxNurbsSurface connected nodes with curves. Both make their grid
 * through InitGrid. ExchangeUV reorders the points of shapes and surface, with the elements that
 * follow them, before it swaps the directions.
 */
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/shape_points.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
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

/// How many parts of a geometry the element has values for.
static int CountValues(const KNyxLayerElement& element)
{
    // Parts may share a value through their indices, so the number of indices, not of values,
    // tells how many parts are covered.
    if (element.UsesIndexArray())
        return element.GetIndexArray().GetCount();
    const auto* userData = dynamic_cast<const KNyxLayerElementUserData*>(&element);
    return userData ? userData->GetArrayCount(0) : element.GetDirectArray().GetCount();
}

/// Points behind the grid, and elements that don't fit the points, stay as they are. So does a grid that is
/// not whole.
static void Transpose(KNyxGeometryBase& geometry, int uCount, int vCount)
{
    const KLoadedContent content(geometry);
    const int count = geometry.GetControlPointsCount();
    // Multiplied in 64 bits. Past this check the product fits an int, which the loop below relies
    // on.
    if (count < int64_t(uCount) * vCount)
        return;
    KNyxVector4* points = geometry.GetControlPoints();
    const std::vector<KNyxVector4> former(points, points + count);
    std::vector<int> sources(former.size());
    for (int i = 0; i < count; ++i) {
        // New point i lies at v = i % vCount and u = i / vCount, and stood at v * uCount + u
        // before. A grid of 3 by 2 takes its points from 0, 3, 1, 4, 2, 5.
        sources[i] = i < uCount * vCount ? i % vCount * uCount + i / vCount : i;
        points[i] = former[sources[i]];
    }
    std::unordered_set<KNyxLayerElement*> done; // one may stand in several layers
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        // The insertion comes last in the condition, so just the elements that fit are noted.
        // Rearranging a shared one a second time would mix up its values.
        for (KNyxLayerElement* element : layer->GetElements()) {
            if (element->GetMappingMode() == KNyxLayerElement::eByControlPoint &&
                CountValues(*element) == count && done.insert(element).second)
                element->Rearrange(sources);
        }
    }
}

void KNyxNurbsGrid::ExchangeUV()
{
    // Shapes come first, while the surface passed along still has its points in the old order. The
    // directions are swapped last because every Transpose needs the old counts.
    for (int i = 0; i < GetShapeCount(); ++i) {
        AddPointsThatStay(*GetShape(i), *this);
        Transpose(*GetShape(i), mU.mCount, mV.mCount);
    }
    Transpose(*this, mU.mCount, mV.mCount);
    std::swap(mU, mV);
}

// Called before ExchangeUV, it gives a point's new place, the reverse of the sources in Transpose:
// in a grid of 3 by 2, point 3 goes to 3 % 3 * 2 + 3 / 3 = 1. Called afterwards, it leads back.
int KNyxNurbsGrid::GetExchangedIndex(int point) const
{
    bool isInGrid = point >= 0 && point < int64_t(mU.mCount) * mV.mCount;
    return isInGrid ? point % mU.mCount * mV.mCount + point / mU.mCount : point;
}

void KNyxNurbsGrid::CopySurface(const KNyxNurbsGrid& other)
{
    KNyxGeometry::operator=(other);
    CopyGrid(other);
    // The assignment operators below keep the form numbers as they are; here an unknown one
    // becomes eOpen.
    for (ENurbType* form : {&mU.mForm, &mV.mForm})
        *form = *form == ePeriodic || *form == eClosed ? *form : eOpen;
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
    // Each direction gets as many multiplicities as it has points, all 1: a grid of 4 by 3 gets 4
    // for u and 3 for v.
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
    // Null is skipped, which covers a failed copy in the assignment below, and a node already
    // connected isn't connected again.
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

/// Whether only documents have the node, and only it has its curves. Then nobody would miss it.
static bool IsLooseCurve(const KNyxNode& node)
{
    // Goes through what the object's root property is connected to as a source. Documents and the
    // node itself don't count as users.
    auto isUsed = [&](const KNyxObject& object) {
        const KNyxProperty& root = object.GetRootProperty();
        for (int i = 0; i < root.GetDstCount(); ++i) {
            const KNyxObject* user = root.GetDst(i).GetNyxObject();
            if (user != &node && !user->Is(KNyxDocument::ClassId))
                return true;
        }
        return false;
    };
    // Children, or an attribute other than a curve, would be lost with the node, so they keep it.
    if (isUsed(node) || node.GetChildCount() > 0)
        return false;
    for (int i = 0; i < node.GetNodeAttributeCount(); ++i) {
        const KNyxNodeAttribute& attribute = *node.GetNodeAttributeByIndex(i);
        if (!attribute.Is(KNyxNurbsCurve::ClassId) || isUsed(attribute))
            return false;
    }
    return true;
}

KNyxNurbsSurface& KNyxNurbsSurface::operator=(const KNyxNurbsSurface& other)
{
    // Assigning a surface to itself would cut off its curves before they are copied.
    if (this == &other)
        return *this;
    KNyxGeometry::operator=(other);
    CopyGrid(other);
    mFlipNormals = other.mFlipNormals;
    const std::vector<KNyxNode*> former = GetConnected<KNyxNode>(*this);
    DisconnectAllSrcObject(KNyxNode::ClassId);
    for (int i = 0; const KNyxNode* node = other.GetCurveOnSurface(i); ++i)
        AddCurveOnSurface(CopyWithCurves(*node));
    // Has to follow the disconnection, as this surface would otherwise count as a user. A node
    // that the other surface also has stays, since that one still uses it.
    for (KNyxNode* node : former) {
        if (IsLooseCurve(*node))
            node->Destroy();
    }
    return *this;
}

KNyxObject* KNyxNurbsSurface::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxNurbsSurface::Destruct(bool recursive, bool dependents)
{
    // Reset leaves control points and connected curves alone; the base class has its turn after
    // it.
    Reset();
    KNyxGeometry::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra
