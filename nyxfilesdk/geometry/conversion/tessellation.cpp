/*
 * Samples patches and NURBS on a regular grid and builds triangle meshes from the samples.
 * Tessellate drives it: a KSampler sets up an evaluator, Sample writes points and normals, and
 * TriangulateContinuousSurface adds the triangles and texture coordinates. Shapes are then sampled
 * with the same evaluator, so their points match those of the mesh, and clusters are converted
 * through the weights recorded during sampling. The evaluator holds bare pointers into the surface
 * and into buffers, so these must outlive its use or be detached from it first.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/surface_evaluator.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/scene/nodes/node.h"

// Meshes from patches and NURBS.

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

namespace
{

// Relies on a vector being just its four doubles, so that an array of vectors reads as one run of
// numbers.
double* GetNumbers(KNyxVector4* points) { return reinterpret_cast<double*>(points); }

/// An evaluator that is set up for a surface, and what it points to.
class KSampler
{
public:
    /// The steps are multiplied by the factor.
    KSampler(const KNyxGeometry& surface, int factor)
    {
        // A surface that matches neither cast leaves the evaluator null, and CanSample then
        // returns false.
        if (const auto* patch = KNyxCast<KNyxPatch>(&surface)) {
            mEvaluator.reset(NYXCreateGeneralUniformSurface(patch->GetPatchUType(), patch->GetPatchVType()));
            SetGrid(*patch, patch->GetUClosed(), patch->GetVClosed(), factor);
        } else if (const auto* nurb = KNyxCast<KNyxNurb>(&surface)) {
            // Has to run before SetGrid, which dereferences the evaluator that is created here.
            SetKnots(*nurb);
            auto isClosed = [](KNyxNurb::ENurbType type) {
                return type == KNyxNurb::ePeriodic || type == KNyxNurb::eClosed;
            };
            SetGrid(*nurb, isClosed(nurb->GetNurbUType()), isClosed(nurb->GetNurbVType()), factor);
        }
    }
    bool CanSample() const { return mEvaluator && mEvaluator->GetUPointCount() > 0; }

    // Points to mWeights and to the knots and control points of the surface, so the surface must
    // outlive the sampler.
    std::unique_ptr<KNYXSurfaceEvaluator> mEvaluator;
    // Size of the control grid, not of the samples; ConvertShapes needs it to lay out the points
    // of each shape.
    int mUCount = 0, mVCount = 0;

private:
    void SetKnots(const KNyxNurb& nurb)
    {
        // Kept in its own type as well, because the calls for weights and knots below are made on
        // the NURBS evaluator.
        auto* evaluator =
            KNYXNURBSurfaceEvaluatorCreate(unsigned(nurb.GetUOrder()), unsigned(nurb.GetVOrder()));
        mEvaluator.reset(evaluator);
        if (std::max(nurb.GetUOrder(), nurb.GetVOrder()) > kMaxNurbsOrder)
            return; // knots are made when they are asked for, however many they are
        // The evaluator takes weights as an array apart from the points. All are added before
        // data() is read, since a growing vector may move its buffer.
        for (int i = 0; i < nurb.GetControlPointsCount(); ++i)
            mWeights.push_back(nurb.GetControlPoints()[i][3]);
        evaluator->SetData(KNYXNURBSurfaceEvaluator::eWeights, mWeights.data());
        evaluator->SetData(KNYXNURBSurfaceEvaluator::eUKnots, nurb.GetUKnotVector());
        evaluator->SetData(KNYXNURBSurfaceEvaluator::eVKnots, nurb.GetVKnotVector());
        evaluator->SetUKnotCount(nurb.GetUKnotCount());
        evaluator->SetVKnotCount(nurb.GetVKnotCount());
    }

    template <class Surface>
    void SetGrid(const Surface& surface, bool isUClosed, bool isVClosed, int64_t factor)
    {
        mEvaluator->SetUClosed(isUClosed);
        mEvaluator->SetVClosed(isVClosed);
        // The factor is 64 bits wide, so the product can't overflow before it is clamped: 1000000
        // times 5000 is already beyond an int.
        mEvaluator->SetUStep(ClampToInt(factor * KNYXSurfaceEvaluator::GetUsableStep(surface.GetUStep())));
        mEvaluator->SetVStep(ClampToInt(factor * KNYXSurfaceEvaluator::GetUsableStep(surface.GetVStep())));
        mUCount = surface.GetUCount();
        mVCount = surface.GetVCount();
        // The evaluator gets points only if the whole grid is there; a 4 by 3 grid needs 12. The
        // product is taken in 64 bits so that large counts can't wrap and pass the test.
        if (mUCount > 0 && mVCount > 0 && int64_t(mUCount) * mVCount <= surface.GetControlPointsCount())
            mEvaluator->SetControlPoints(GetNumbers(surface.GetControlPoints()), mUCount, mVCount);
    }

    std::vector<double> mWeights;
};

/// Removes all elements of a surface's layers that don't fit a mesh, but for the one to be filled anew.
void FitLayers(KNyxLayerContainer& geometry, const Element* kept)
{
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (Element* element : layer->GetElements()) {
            if (element == layer->GetMaterials() || dynamic_cast<KNyxLayerElementTexture*>(element)) {
                // Materials and textures are kept by reducing them to one entry for the whole
                // mesh.
                element->SetMappingMode(Element::eAllSame);
                if (element->UsesIndexArray())
                    element->GetIndexArray().SetCount(1);
            } else if (element != kept && element->GetMappingMode() != Element::eAllSame) {
                element->Destroy();
            }
        }
    }
}

/// Makes the samples the geometry's points and normals. False without the memory for them.
bool Sample(KNYXSurfaceEvaluator& evaluator, KNyxGeometryBase& geometry, KNyxWeightedMapping* mapping)
{
    // Computed in size_t; a count too large for the int below shows up as a size mismatch and
    // returns false. The geometry is then left half made, and the callers destroy it.
    const size_t count = size_t(evaluator.GetUPointCount()) * evaluator.GetVPointCount();
    geometry.InitControlPoints(int(count));
    geometry.InitNormals();
    const std::span points(geometry.GetControlPoints(), size_t(geometry.GetControlPointsCount()));
    const KNyxLockedArray<KNyxVector4> normals(*geometry.GetNormals());
    if (points.size() != count || normals.size() != count)
        return false;
    for (size_t i = 0; i < count; ++i)
        points[i][3] = normals[i][3] = 1;
    evaluator.SetPointBuffer(GetNumbers(points.data()));
    evaluator.SetNormalBuffer(GetNumbers(normals.data()));
    // Fills both buffers and, if a mapping is given, is also handed it to record the weights.
    // Shapes pass null.
    evaluator.Evaluate(mapping);
    // Detached because the buffers belong to this geometry, the lock on the normals ends on
    // return, and the evaluator is used again for the shapes.
    evaluator.SetPointBuffer(nullptr);
    evaluator.SetNormalBuffer(nullptr);
    for (KNyxVector4& normal : normals)
        normal.Normalize();
    return true;
}

/// Two triangles and four more texture coordinates for each cell of the grid. False without the memory.
bool TriangulateContinuousSurface(KNyxMesh& mesh, KNyxLayerElementUV& element,
                                  KNYXSurfaceEvaluator& evaluator)
{
    const int width = int(evaluator.GetUPointCount());
    const int height = int(evaluator.GetVPointCount());
    // An open direction has one cell fewer than points, a closed one has an extra cell back to the
    // start: 5 points give 4 columns if open and 5 if closed.
    const int columns = width - !evaluator.GetUClosed();
    const int rows = height - !evaluator.GetVClosed();
    const int cornerCount = 6 * columns * rows;
    // New coordinates go behind those already in the element. With 10 present and 8 cells the
    // array grows to 42, and the first new index is 10.
    int uv = element.GetDirectArray().GetCount();
    const int64_t uvCount = int64_t(uv) + 4 * columns * rows;

    element.SetMappingMode(Element::eByPolygonVertex);
    element.SetReferenceMode(Element::eIndexToDirect);
    element.GetDirectArray().Resize(ClampToInt(uvCount));
    element.GetIndexArray().Resize(cornerCount);
    const KNyxLockedArray<KNyxVector2> uvs(element.GetDirectArray());
    const KNyxLockedArray<int> uvIndices(element.GetIndexArray());
    KArrayTemplate<int> vertices;
    // The resizes report nothing here, so a lack of memory is noticed by comparing the sizes
    // before anything is written.
    if (!vertices.Prepare(cornerCount) || std::ssize(uvs) != uvCount || std::ssize(uvIndices) != cornerCount)
        return false;

    int* vertex = vertices;
    int* uvIndex = uvIndices.data();
    for (int row = 0; row < rows; ++row) {
        const int own = row * width;
        // Wraps to the first row after the last one. This happens only when V is closed, since an
        // open grid stops at row height - 2.
        const int next = (row + 1) % height * width;
        // Divided by cells, not points, so the closing cell ends at 1 although its vertices are
        // those of the first row. That is why coordinates are made for each cell and not shared
        // through the points.
        const double v0 = double(row) / rows, v1 = double(row + 1) / rows;
        for (int column = 0; column < columns; ++column, uv += 4) {
            // True only in the last column of a closed U, where the right-hand neighbour is column
            // 0 again.
            const bool isSeam = column + 1 == width;
            const int right = isSeam ? 0 : column + 1;
            // The closing column stores its two right-hand coordinates in exchanged slots. The
            // indices below use the same names, so each corner still gets its own coordinate.
            const int uv10 = uv + (isSeam ? 3 : 1), uv01 = uv + 2, uv11 = uv + (isSeam ? 1 : 3);
            const double u0 = double(column) / columns, u1 = double(column + 1) / columns;
            uvs[uv] = {u0, v0};
            uvs[uv10] = {u1, v0};
            uvs[uv01] = {u0, v1};
            uvs[uv11] = {u1, v1};
            // The last corner of each triangle is stored as its complement, a negative number that
            // marks the end of the polygon. With width 3, the first cell gives 0, 3, -2, 1, 3, -5,
            // which is (0, 3, 1) and (1, 3, 4).
            for (int point :
                 {own + column, next + column, ~(own + right), own + right, next + column, ~(next + right)})
                *vertex++ = point;
            // Same corner order as the vertices above, but without end marks.
            for (int index : {uv, uv01, uv10, uv10, uv01, uv11})
                *uvIndex++ = index;
        }
    }
    return mesh.TakePolygons(std::move(vertices));
}

} // namespace

KNyxMesh* KNyxGeometryConverter::TriangulatePatch(const KNyxPatch* patch) { return Tessellate(patch); }
KNyxMesh* KNyxGeometryConverter::TriangulateNurb(const KNyxNurb* nurb) { return Tessellate(nurb); }

bool KNyxGeometryConverter::AddTriangulatedMeshGeometry(KNyxNode* node, int stepFactor)
{
    // A factor below 1 gives a null surface, which Tessellate answers with null, so the method
    // returns false.
    KNyxGeometry* surface = node && stepFactor >= 1 ? node->GetGeometry() : nullptr;
    auto mapping = std::make_unique<KNyxWeightedMapping>(0, 0);
    KNyxMesh* mesh = Tessellate(surface, stepFactor, mapping.get());
    // The mapping is released only once there is a mesh; until then the unique_ptr frees it on
    // failure.
    return mesh && AddAlternateGeometry(node, surface, mesh, mapping.release(), true);
}

KNyxMesh* KNyxGeometryConverter::Tessellate(const KNyxGeometry* surface, int stepFactor,
                                            KNyxWeightedMapping* keptMapping)
{
    if (!surface)
        return nullptr;
    const KLoadedContent content(*surface);
    // Declared after the content guard and so destroyed before it, as the evaluator points into
    // that content.
    const KSampler sampler(*surface, stepFactor);
    KNyxMesh* mesh = sampler.CanSample() ? KNyxMesh::Create(mManager, "") : nullptr;
    if (!mesh)
        return nullptr;
    mesh->CopyLayers(surface);
    mesh->CopyPivot(surface);
    mesh->CopyPropertiesFrom(*surface);
    mesh->CopyTakesFrom(*surface);
    // Requested after the layers are copied and before they are fitted, so that FitLayers can be
    // told to spare this element.
    KNyxLayerElementUV* uvs = mesh->NeedUVs(KNyxMesh::kDiffuse);
    FitLayers(*mesh, uvs);

    KNYXSurfaceEvaluator& evaluator = *sampler.mEvaluator;
    KNyxWeightedMapping skinMapping(0, 0);
    // A mapping from the caller is used as it is. Without one, weights are recorded only if there
    // is a skin; otherwise the pointer stays null.
    KNyxWeightedMapping* mapping =
        !keptMapping && surface->GetSrcObject<KNyxSkin>() ? &skinMapping : keptMapping;
    if (mapping)
        mapping->Reset(surface->GetControlPointsCount(),
                       int(evaluator.GetUPointCount() * evaluator.GetVPointCount()));
    // Triangles are made only if sampling succeeded; if either step fails, the unfinished mesh is
    // destroyed.
    if (!Sample(evaluator, *mesh, mapping) || !TriangulateContinuousSurface(*mesh, *uvs, evaluator)) {
        mesh->Destroy();
        return nullptr;
    }
    // Skipped when the caller keeps the mapping. ConvertShapes points the evaluator at other
    // points, so it must come after the mesh has been sampled.
    if (!keptMapping) {
        ConvertShapes(surface, mesh, &evaluator, sampler.mUCount, sampler.mVCount);
        ConvertClusters(surface, mesh, &skinMapping);
        CopyPropertyConnections(*surface, *mesh);
    }
    return mesh;
}

void KNyxGeometryConverter::ConvertShapes(const KNyxGeometry* source, KNyxGeometry* destination,
                                          KNYXSurfaceEvaluator* evaluator, int uCount, int vCount)
{
    if (source->GetShapeCount() == 0 || uCount <= 0 || vCount <= 0)
        return;
    const KLoadedContent content(*source);
    std::vector<KNyxVector4> points(size_t(uCount) * size_t(vCount));
    auto takePoints = [&](const KNyxGeometryBase& from) {
        std::copy_n(from.GetControlPoints(), std::min(points.size(), size_t(from.GetControlPointsCount())),
                    points.begin());
    };
    // Set once for all shapes: the buffer stays in place and takePoints only refills it. Weights,
    // knots and steps remain those of the surface.
    evaluator->SetControlPoints(GetNumbers(points.data()), uCount, vCount);
    for (int i = 0; i < source->GetShapeCount(); ++i) {
        const KNyxShape* shape = source->GetShape(i);
        const KLoadedContent shapeContent(*shape);
        KNyxShape* newShape = shape->TypedClone(nullptr, KNyxObject::eCloneCopy);
        // A shape that can't be cloned is left out, so later shapes may have a lower index in the
        // destination.
        if (!newShape)
            continue;
        takePoints(*source); // for those that the shape lacks
        takePoints(*shape);
        // Must precede Sample, whose new normals are laid out by point and would be removed here.
        FitLayers(*newShape, nullptr);
        // The shape is added only after it was sampled; a negative result from AddShape counts as
        // failure, and the clone is destroyed.
        if (!Sample(*evaluator, *newShape, nullptr) ||
            destination->AddShape(newShape, source->GetShapeName(i)) < 0)
            newShape->Destroy();
        else
            newShape->mIsPartOfCopy = true;
    }
    // The evaluator must not point to the copy.
    const bool hasAll = size_t(source->GetControlPointsCount()) >= points.size();
    // The local buffer ends with this method, so the evaluator goes back to the source's points,
    // or to null if there are fewer than the grid needs.
    evaluator->SetControlPoints(hasAll ? GetNumbers(source->GetControlPoints()) : nullptr, uCount, vCount);
}

} // namespace nyxsdk_cm_infra
