/*
 * Divides each mesh whose materials are mapped by polygon into several meshes, and carries
 * normals, colours and UVs over to them. The polygons are first sorted by material index; then
 * each group gets a new part, whose layer elements are created with the modes of the source before
 * its points, corners and values are filled in. That order matters, because the filling step
 * dereferences the target elements without a check. One table of new point numbers serves all
 * parts in turn. The source mesh itself is not removed here.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <numeric>

// One mesh for each material.

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

namespace
{

/// Calls the function with each of the source's elements that parts get, and its place as
/// CreateLayerElementOfType takes it.
template <class Function>
void ForEachCarried(const KNyxMesh& source, Function function)
{
    // Only layer 0 is read, so elements on higher layers never reach a part. Without a layer 0 the
    // function isn't called at all.
    const KNyxLayer* layer = source.GetLayer(0);
    auto visit = [&](Element::ELayerElementType type, bool isUV) {
        if (const Element* element = layer ? layer->GetLayerElementOfType(type, isUV) : nullptr)
            function(*element, type, isUV);
    };
    for (Element::ELayerElementType type : {Element::eNormals, Element::eVertexColors, Element::eUVs})
        visit(type, false);
    for (int type = Element::eDiffuseTextures + 1; type < Element::eElementTypeCount; ++type)
        visit(Element::ELayerElementType(type), true);
}

/// Where the value of a point, corner or polygon stands in the direct array; -1 for nowhere.
int FindPlace(const Element& element, int index)
{
    bool isIndexed = element.GetReferenceMode() == Element::eIndexToDirect;
    // GetAt overwrites the parameter with the entry of the index array, so what is returned is
    // already the place in the direct array. In the direct modes the index comes back unchanged.
    return !isIndexed || element.GetIndexArray().GetAt(index, &index) ? index : -1;
}

/// The target gets the values of these points, corners or polygons, each on its own.
void CopyValues(const Element& source, std::vector<int> indices, Element& target)
{
    for (int& index : indices)
        index = FindPlace(source, index);
    target.GetDirectArray().Gather(source.GetDirectArray(), indices);
    if (!target.UsesIndexArray())
        return;
    // Gather has written one value for each entry, so the k-th index is simply k. Source places 4,
    // 4, 7 become three separate values with the indices 0, 1, 2.
    target.GetIndexArray().Resize(target.GetDirectArray().GetCount());
    KNyxLockedArray<int> places(target.GetIndexArray());
    std::iota(places.begin(), places.end(), 0);
}

/// The polygons of each material, and then those without one, if there are any.
std::vector<std::vector<int>> SortPolygons(const KNyxMesh& mesh, const KNyxLayerElementMaterial& materials,
                                           const KNyxNode& node)
{
    const size_t count = GetShownMaterials(&materials, node).size();
    // The extra list at the end collects polygons whose index fits no shown material.
    std::vector<std::vector<int>> polygons(count + 1);
    const KNyxLockedArray<const int> indices(materials.GetIndexArray());
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        // An index of -1 turns into a huge size_t, which std::min brings down to the last list.
        // With two materials, the indices 0, 5 and -1 lead to the lists 0, 2 and 2.
        const int index = !materials.UsesIndexArray() ? i : size_t(i) < indices.size() ? indices[i] : -1;
        if (mesh.GetPolygonSize(i) > 0)
            polygons[std::min(size_t(index), count)].push_back(i);
    }
    // Only the last list is dropped when empty. A material without polygons keeps its empty list,
    // so that list i still belongs to material i.
    if (polygons.back().empty())
        polygons.pop_back();
    return polygons;
}

/// newPoints is -1 for each of the mesh's control points, before and after.
void FillPart(const KNyxMesh& mesh, const std::vector<int>& polygons, std::vector<int>& newPoints,
              KNyxMesh& part)
{
    // Both lists double as gather lists for the layer values, so they must keep exactly the order
    // in which the part numbers its points and corners.
    std::vector<int> corners, points; // of the mesh, in the order of the part
    KArrayTemplate<int> vertices;
    for (int polygon : polygons) {
        const KNyxPolygonRecord& record = mesh.GetPolygons()[polygon];
        for (int corner = record.mIndex, end = corner + record.mSize; corner < end; ++corner) {
            const int point = mesh.GetPolygonVertices()[corner];
            int missing = -1; // a point that the mesh lacks becomes one at the origin
            int& newPoint = size_t(point) < newPoints.size() ? newPoints[point] : missing;
            if (newPoint < 0) {
                newPoint = int(points.size());
                points.push_back(point);
            }
            corners.push_back(corner);
            // The last corner is stored as its complement, which marks the end of the polygon: a
            // triangle of the new points 0, 1, 2 becomes 0, 1, -3.
            vertices.Add(corner + 1 < end ? newPoint : ~newPoint);
        }
    }
    part.TakePolygons(std::move(vertices));
    part.InitControlPoints(int(points.size()));
    for (int i = 0; i < part.GetControlPointsCount(); ++i) {
        // Resetting just the entries that this part has used readies the table for the next part
        // without a pass over the whole mesh.
        if (size_t(points[i]) < newPoints.size()) {
            part.GetControlPoints()[i] = mesh.GetControlPoints()[points[i]];
            newPoints[points[i]] = -1;
        }
    }

    ForEachCarried(mesh, [&](const Element& source, Element::ELayerElementType type, bool isUV) {
        // CreateAndCopyLayerElement has to have run on the part, or there is no element to refer
        // to. It has also copied the eAllSame values, which is why that mode has no branch below.
        Element& target = *part.GetLayer(0)->GetLayerElementOfType(type, isUV);
        if (source.GetMappingMode() == Element::eByControlPoint)
            CopyValues(source, points, target);
        else if (source.GetMappingMode() == Element::eByPolygonVertex)
            CopyValues(source, corners, target);
        else if (source.GetMappingMode() == Element::eByPolygon)
            CopyValues(source, polygons, target);
    });
}

} // namespace

bool KNyxGeometryConverter::SplitMeshesPerMaterial(KNyxScene* scene)
{
    if (!scene)
        return false;
    bool result = true;
    // The &= doesn't short-circuit, so a mesh that fails doesn't keep the later ones from being
    // split.
    for (KNyxMesh* mesh : GetConnected<KNyxMesh>(*scene))
        result &= SplitMeshPerMaterial(mesh);
    return result;
}

bool KNyxGeometryConverter::SplitMeshPerMaterial(KNyxMesh* mesh)
{
    const KNyxNode* node = mesh ? mesh->GetNode() : nullptr;
    if (!node)
        return false;
    const KLoadedContent content(*mesh);
    if (!mesh->ContentIsLoaded() || mesh->GetLayerCount(Element::eMaterials) > 1)
        return false;
    const KNyxLayer* layer = mesh->GetLayer(0, Element::eMaterials);
    // Materials that aren't mapped by polygon leave nothing to divide, which counts as success.
    if (!layer || layer->GetMaterials()->GetMappingMode() != Element::eByPolygon)
        return true;
    const KNyxLayerElementMaterial& materials = *layer->GetMaterials();
    const auto polygons = SortPolygons(*mesh, materials, *node);
    if (polygons.size() < 2)
        return true;

    std::vector<int> newPoints(size_t(mesh->GetControlPointsCount()), -1);
    for (size_t i = 0; i < polygons.size(); ++i) {
        KNyxMesh* part =
            KNyxMesh::Create(mManager, (std::string(node->GetName()) + '_' + std::to_string(i)).c_str());
        CreateAndCopyLayerElement(part, mesh);
        // Needed even after CreateAndCopyLayerElement, which sets up materials only if layer 0 of
        // the mesh has them; here they may come from a higher layer.
        part->InitMaterialIndices(Element::eAllSame);
        part->CopyPivot(mesh);
        FillPart(*mesh, polygons[i], newPoints, *part);
        for (int j = 0; KNyxNode* carrier = mesh->GetDstObject<KNyxNode>(j); ++j)
            carrier->AddNodeAttribute(part);
    }
    return true;
}

bool KNyxGeometryConverter::CreateAndCopyLayerElement(KNyxMesh* part, KNyxMesh* reference)
{
    if (!part || !reference)
        return false;
    const KLoadedContent content(*reference);
    KNyxLayer& layer = part->NeedLayer();
    if (!reference->GetLayer(0))
        return false;
    ForEachCarried(*reference, [&](const Element& source, Element::ELayerElementType type, bool isUV) {
        Element& target = *layer.CreateLayerElementOfType(type, isUV);
        target = source; // the modes
        target.SetName(source.GetName());
        // A single value for the whole mesh doesn't depend on which polygons the part gets, so it
        // can be copied at once. The other modes get their values later.
        if (source.GetMappingMode() == Element::eAllSame)
            CopyValues(source, {0}, target);
    });
    if (const Element* materials = reference->GetLayer(0)->GetMaterials()) {
        layer.CreateLayerElementOfType(Element::eMaterials)->SetName(materials->GetName());
        part->InitMaterialIndices(Element::eAllSame);
    }
    return true;
}

bool KNyxGeometryConverter::SetLayerElements(KNyxMesh* part, KNyxMesh* source, int polygon, int corner,
                                             int polygonVertex, bool isPointCopied, bool isPolygonEnd)
{
    if (!part || !source)
        return false;
    const KLoadedContent content(*source);
    ForEachCarried(*source, [&](const Element& from, Element::ELayerElementType type, bool isUV) {
        Element* to = part->GetLayer(0) ? part->GetLayer(0)->GetLayerElementOfType(type, isUV) : nullptr;
        auto append = [&](Element::EMappingMode mapping, int index) {
            // Each call serves one mapping mode and passes over elements of any other, so the
            // three calls below never add two values to one element.
            if (!to || to->GetMappingMode() != mapping || from.GetMappingMode() != mapping)
                return;
            double value[4] = {}; // the largest type
            void* out = value;
            from.GetDirectArray().GetAt(FindPlace(from, index), &out, eUndefined);
            int place = to->GetDirectArray().Add(value, eUndefined);
            if (to->UsesIndexArray())
                to->GetIndexArray().Add(place);
        };
        // The end of a polygon is a call of its own that adds just the polygon's value; the
        // corners need separate calls with isPolygonEnd false.
        if (isPolygonEnd)
            return append(Element::eByPolygon, polygon);
        // A point shared by several corners must add its value once, or the values would no longer
        // line up with the part's points.
        if (!isPointCopied)
            append(Element::eByControlPoint, source->GetPolygonVertex(polygon, corner));
        append(Element::eByPolygonVertex, polygonVertex);
    });
    return true;
}

} // namespace nyxsdk_cm_infra
