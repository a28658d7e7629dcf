/*
 * Turns patches into NURBS, converts between the two classes of NURBS, and makes NURBS copies with
 * U and V exchanged. Patches go through CreateFromPatch, which takes order, closed type and knots
 * from a table and returns null for a type that the table lacks. NURBS go through CreateFromNurbs,
 * which copies the surface and then may flip the copy. The in-place methods fetch a node's
 * geometry, run the matching converter and hand its result to PutInPlace.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/scene/nodes/node.h"

// From patches to NURBS, between the two classes of NURBS, and NURBS that are turned over.

namespace nyxsdk_cm_infra
{

namespace
{

/// A basis of patches that a NURBS can express.
struct KExactBasis
{
    KNyxPatch::EPatchType type;
    unsigned order;
    KNyxNurb::ENurbType closedType;
    // Gives knot i of count. Bezier with 8 knots yields 0,0,0,0,1,1,1,1: integer division takes
    // -1/3 to 0 at the start, and the min holds the last knot at its neighbour's value. Linear
    // with 5 knots yields 0,0,1,2,2.
    int (*getKnot)(int i, int count);
};

// clang-format off
constexpr KExactBasis kExactBases[] = {
    {KNyxPatch::eBezier,  4, KNyxNurb::eClosed,   [](int i, int count) { return (std::min(i, count - 2) - 1) / 3; }},
    {KNyxPatch::eBSpline, 4, KNyxNurb::ePeriodic, [](int i, int) { return i; }},
    {KNyxPatch::eLinear,  2, KNyxNurb::eClosed,   [](int i, int count) { return std::max(0, std::min(i - 1, count - 3)); }},
};
// clang-format on

const KExactBasis* FindExactBasis(KNyxPatch::EPatchType type)
{
    // The search compares the type member; the end of the table becomes null, which
    // CreateFromPatch takes as a refusal.
    const KExactBasis* basis = std::ranges::find(kExactBases, type, &KExactBasis::type);
    return basis != std::end(kExactBases) ? basis : nullptr;
}

void FillKnots(const KExactBasis& basis, double* knots, int count)
{
    // A null knot vector ends the loop before the first write.
    for (int i = 0; knots && i < count; ++i)
        knots[i] = basis.getKnot(i, count);
}

/// Weights of points and normals that are not positive become 1.
void CheckForZeroWeightInShape(KNyxGeometry& geometry)
{
    auto mend = [](std::span<KNyxVector4> vectors) {
        for (KNyxVector4& vector : vectors)
            vector[3] = vector[3] <= 0 ? 1 : vector[3];
    };
    for (int i = 0; i < geometry.GetShapeCount(); ++i) {
        KNyxShape& shape = *geometry.GetShape(i);
        mend({shape.GetControlPoints(), size_t(shape.GetControlPointsCount())});
        // The locked array is a temporary that lives until mend returns, so the span stays valid
        // while the weights are changed.
        for (int j = 0; KNyxLayer* layer = shape.GetLayer(j, KNyxLayerElement::eNormals); ++j)
            mend(KNyxLockedArray<KNyxVector4>(layer->GetNormals()->GetDirectArray()));
    }
}

template <class Nurbs>
Nurbs* CreateFromPatch(KNyxSdkManager* manager, const KNyxPatch* patch)
{
    if (!patch)
        return nullptr;
    // Taken before ContentIsLoaded is asked below, and held until the copy is done.
    const KLoadedContent content(*patch);
    const KExactBasis* u = FindExactBasis(patch->GetPatchUType());
    const KExactBasis* v = FindExactBasis(patch->GetPatchVType());
    // Both directions need an exact basis, but not the same one: Bezier in U with linear in V
    // gives orders 4 and 2.
    Nurbs* nurbs = u && v && patch->ContentIsLoaded() ? Nurbs::Create(manager, "") : nullptr;
    if (!nurbs)
        return nullptr;
    // Order and point counts come first because the number of knots, which FillKnots relies on,
    // follows from them.
    nurbs->SetOrder(u->order, v->order);
    nurbs->InitControlPoints(patch->GetUCount(), patch->GetUClosed() ? u->closedType : Nurbs::eOpen,
                             patch->GetVCount(), patch->GetVClosed() ? v->closedType : Nurbs::eOpen);
    nurbs->SetStep(patch->GetUStep(), patch->GetVStep());
    nurbs->SetSurfaceMode(patch->GetSurfaceMode());
    FillKnots(*u, nurbs->GetUKnotVector(), nurbs->GetUKnotCount());
    FillKnots(*v, nurbs->GetVKnotVector(), nurbs->GetVKnotCount());
    // Assigns only the KNyxGeometry part, since a patch is not a NURBS; what the NURBS class
    // itself holds has to be set separately.
    nurbs->KNyxGeometry::operator=(*patch);
    CopyPropertyConnections(*patch, *nurbs);
    // Must follow the assignment, which brings the patch's own fourth components. With equal
    // weights of 1 the rational surface is the plain polynomial one of the patch.
    for (int i = 0; i < nurbs->GetControlPointsCount(); ++i)
        nurbs->GetControlPoints()[i][3] = 1;
    CheckForZeroWeightInShape(*nurbs);
    return nurbs;
}

// The two flags are independent. Cluster indices are translated before ExchangeUV, while the grid
// still has the layout that they refer to.
void Flip(KNyxNurbsGrid& grid, bool swapUV, bool swapLinks)
{
    for (KNyxCluster* cluster : swapLinks ? GetClusters(grid) : std::vector<KNyxCluster*>()) {
        for (int& point :
             std::span(cluster->GetControlPointIndices(), size_t(cluster->GetControlPointIndicesCount())))
            point = grid.GetExchangedIndex(point);
    }
    if (swapUV)
        grid.ExchangeUV();
}

/// A curve in the parameters of a surface follows when these are exchanged.
void FlipNurbsCurve(KNyxNurbsCurve* curve)
{
    // Only a 2D curve holds U and V as its first two coordinates, so (0.2, 0.7) becomes (0.7,
    // 0.2). Null is accepted, as a curve on a surface may have no NURBS curve.
    if (!curve || curve->GetDimension() != KNyxNurbsCurve::e2D)
        return;
    for (KNyxVector4& point : std::span(curve->GetControlPoints(), size_t(curve->GetControlPointsCount())))
        std::swap(point[0], point[1]);
}

/// The copy may be of either class.
template <class Nurbs>
Nurbs* CreateFromNurbs(KNyxSdkManager* manager, const KNyxNurbsGrid* source, bool flips)
{
    Nurbs* nurbs = source ? Nurbs::Create(manager, source->GetName()) : nullptr;
    if (!nurbs)
        return nullptr;
    // Makes what only one class has.
    nurbs->InitControlPoints(source->GetUCount(), Nurbs::eOpen, source->GetVCount(), Nurbs::eOpen);
    nurbs->CopySurface(*source);
    CopyPropertyConnections(*source, *nurbs);
    // Comes last, since it reorders the points that were just copied and rewrites the clusters
    // reached from the copy.
    Flip(*nurbs, flips, flips);
    return nurbs;
}

// Null for a null node or for geometry of another class. The converters return null for that in
// turn, so the in-place methods need no checks of their own.
template <class Geometry>
Geometry* GetGeometryAs(const KNyxNode* node)
{
    return KNyxCast<Geometry>(node ? node->GetGeometry() : nullptr);
}

} // namespace

KNyxNurb* KNyxGeometryConverter::ConvertPatchToNurb(const KNyxPatch* patch)
{
    return CreateFromPatch<KNyxNurb>(mManager, patch);
}

KNyxNurbsSurface* KNyxGeometryConverter::ConvertPatchToNurbsSurface(const KNyxPatch* patch)
{
    KNyxNurbsSurface* surface = CreateFromPatch<KNyxNurbsSurface>(mManager, patch);
    if (surface)
        surface->SetFlipNormals(true); // with the same points it faces the other way than a patch
    return surface;
}

// Exchanging U and V reverses the cross product of the two tangents and so turns the side that the
// surface faces. The cluster links are exchanged along with the points.
KNyxNurbsSurface* KNyxGeometryConverter::ConvertNurbToNurbsSurface(const KNyxNurb* nurb)
{
    return CreateFromNurbs<KNyxNurbsSurface>(mManager, nurb, true);
}

KNyxNurb* KNyxGeometryConverter::ConvertNurbsSurfaceToNurb(const KNyxNurbsSurface* surface)
{
    // A surface with flipped normals keeps its point order, which undoes
    // ConvertPatchToNurbsSurface without moving a point. The null test is needed because this
    // argument is evaluated before CreateFromNurbs checks its source.
    return CreateFromNurbs<KNyxNurb>(mManager, surface, surface && !surface->GetFlipNormals());
}

bool KNyxGeometryConverter::ConvertPatchToNurbInPlace(KNyxNode* node)
{
    return PutInPlace(node, ConvertPatchToNurb(GetGeometryAs<KNyxPatch>(node)));
}

bool KNyxGeometryConverter::ConvertPatchToNurbsSurfaceInPlace(KNyxNode* node)
{
    return PutInPlace(node, ConvertPatchToNurbsSurface(GetGeometryAs<KNyxPatch>(node)));
}

bool KNyxGeometryConverter::ConvertNurbToNurbsSurfaceInPlace(KNyxNode* node)
{
    return PutInPlace(node, ConvertNurbToNurbsSurface(GetGeometryAs<KNyxNurb>(node)));
}

bool KNyxGeometryConverter::ConvertNurbsSurfaceToNurbInPlace(KNyxNode* node)
{
    return PutInPlace(node, ConvertNurbsSurfaceToNurb(GetGeometryAs<KNyxNurbsSurface>(node)));
}

KNyxNurb* KNyxGeometryConverter::FlipNurb(const KNyxNurb* nurb, bool swapUV, bool swapLinks)
{
    KNyxNurb* copy = nurb ? KNyxNurb::Create(mManager, "") : nullptr;
    if (copy) {
        // The assignment yields the copy, so Flip changes the copy and leaves the source as it
        // was.
        Flip(*copy = *nurb, swapUV, swapLinks);
        CopyPropertyConnections(*nurb, *copy);
    }
    return copy;
}

KNyxNurbsSurface* KNyxGeometryConverter::FlipNurbsSurface(const KNyxNurbsSurface* surface, bool swapUV,
                                                          bool swapLinks)
{
    KNyxNurbsSurface* copy = surface ? KNyxNurbsSurface::Create(mManager, surface->GetName()) : nullptr;
    if (!copy)
        return nullptr;
    Flip(*copy = *surface, swapUV, swapLinks);
    CopyPropertyConnections(*surface, *copy);
    // Curves on the surface are given in its parameters, so they are exchanged exactly when U and
    // V are; swapLinks alone leaves them as they are.
    for (int i = 0; swapUV && i < copy->GetCurveOnSurfaceCount(); ++i)
        FlipNurbsCurve(copy->GetCurveOnSurface(i)->GetNurbsCurve());
    // Unlike FlipNurb, this also sets the copy on the node of the source.
    if (KNyxNode* node = surface->GetNode())
        copy->SetNode(*node);
    return copy;
}

} // namespace nyxsdk_cm_infra
