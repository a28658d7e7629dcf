#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/vts/import.h"

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

using Element = KNyxLayerElement;

std::array<int, 3> GetCorners(const facevts& face) { return {face.vert0, face.vert1, face.vert2}; }

bool IsSound(const meshvts& record)
{
    const auto hasVertices = [&](const facevts& face) {
        return std::ranges::max(GetCorners(face)) < record.nvertices;
    };
    const auto hasFaces = [&](const objmatvts& group) {
        return std::all_of(group.facelist, group.facelist + group.nfaces,
                           [&](int face) { return face < record.nfaces; });
    };
    return std::all_of(record.facearray, record.facearray + record.nfaces, hasVertices) &&
           std::all_of(record.matarray, record.matarray + record.nmats, hasFaces);
}

/// Exactly that many elements, all zero.
template <class Array>
void Size(Array& array, size_t count)
{
    array.Resize(int(count));
    if (size_t(array.GetCount()) != count)
        throw std::bad_alloc();
}

/// Gives each corner its control point: faces share one where their smoothing groups meet. Returns the
/// vertices of the control points that follow those of the record.
std::vector<int> SplitVertices(const meshvts& record, const ulongvts* masks, int* corners)
{
    for (int face = 0; face < record.nfaces; ++face)
        std::ranges::copy(GetCorners(record.facearray[face]), corners + 3 * face);
    if (!masks)
        return {};

    // The entries with a mask are chained from that of their vertex, and end with 0.
    struct KEntry
    {
        uint32_t mask = 0;
        int next = 0;
        bool isUsed = false;
    };
    std::vector<KEntry> entries(record.nvertices);
    std::vector<int> sources;
    const auto find = [&](int entry, uint32_t mask) {
        while (!(entries[size_t(entry)].mask & mask) && entries[size_t(entry)].next)
            entry = entries[size_t(entry)].next;
        return entry;
    };
    const int cornerCount = 3 * record.nfaces;
    for (int i = 0; i < cornerCount; ++i) {
        const uint32_t mask = masks[i / 3];
        const int vertex = corners[i];
        KEntry& found = entries[size_t(mask ? find(vertex, mask) : vertex)];
        if (!std::exchange(found.isUsed, true) || (found.mask & mask)) {
            found.mask |= mask;
            continue;
        }
        int& user = mask ? found.next : corners[i];
        user = int(entries.size());
        entries.push_back({mask, 0, true});
        sources.push_back(vertex);
    }
    for (int i = 0; i < cornerCount; ++i) { // the masks have grown meanwhile
        if (masks[i / 3])
            corners[i] = find(corners[i], masks[i / 3]);
    }
    return sources;
}

/// From the file's world into the mesh's own space.
KNyxXMatrix GetInverseMatrix(const meshvts& record)
{
    KNyxXMatrix matrix, inverse;
    double* m = matrix;
    for (int i = 0; i < 12; ++i)
        m[i / 3 * 4 + i % 3] = record.locmatrix[i];
    double lengths[3];
    KgeMatrixRowLengths(lengths, m);
    const double limit = 1e-6 * lengths[0] * lengths[1] * lengths[2];
    if (limit > 0 && std::isfinite(limit + KgeVectorLength2(m + 12)) &&
        std::fabs(KgeRMatrixDeterminant(m)) >= limit)
        KgeAMatrixGeneralInverse(inverse, m);
    return inverse;
}

void SetPolygons(const KImport& import, const meshvts& record, KNyxMesh& mesh)
{
    KArrayTemplate<int> corners;
    Size(corners, 3 * size_t(record.nfaces));
    const std::vector<int> sources =
        SplitVertices(record, import.options.smoothGroup ? record.smootharray : nullptr, corners.GetArray());

    KArrayTemplate<KNyxVector4> pointArray;
    Size(pointArray, record.nvertices + sources.size());
    KNyxVector4* const points = pointArray.GetArray();
    const KNyxXMatrix inverse = GetInverseMatrix(record);
    const double factor = import.GetLengthFactor();
    for (int i = 0; i < record.nvertices; ++i) {
        const auto [x, y, z] = record.vertexarray[i];
        const KNyxVector4 p = inverse.MultT({x, y, z});
        points[i] = KNyxVector4(p[0] * factor, p[2] * factor, -p[1] * factor, 0);
    }
    std::ranges::transform(sources, points + record.nvertices, [&](int vertex) { return points[vertex]; });
    mesh.TakeControlPoints(std::move(pointArray));

    mesh.InitNormals();
    if (!mesh.GetNormals() || mesh.GetNormals()->GetCount() != mesh.GetControlPointsCount())
        throw std::bad_alloc();
    const KNyxLockedArray<KNyxVector4> normals(*mesh.GetNormals());
    for (int* face = corners.begin(); face != corners.end(); face += 3) {
        double a[3], b[3], normal[3];
        KgeVectorSub(a, points[face[2]], points[face[1]]);
        KgeVectorSub(b, points[face[0]], points[face[1]]);
        KgeVectorCross(normal, a, b);
        for (int point : std::span(face, 3))
            KgeVectorAdd(normals[size_t(point)], normals[size_t(point)], normal);
        face[2] = ~face[2];
    }
    for (KNyxVector4& normal : normals)
        KgeVectorNormalize(normal, normal);
    if (!mesh.TakePolygons(std::move(corners)))
        throw std::bad_alloc();
}

/// Returns the indices, which are to be filled.
KNyxLockedArray<int> MapByIndices(Element& element, Element::EMappingMode mapping, size_t count)
{
    element.SetMappingMode(mapping);
    element.SetReferenceMode(Element::eIndexToDirect);
    Size(element.GetIndexArray(), count);
    return KNyxLockedArray<int>(element.GetIndexArray());
}

void AddUVs(const meshvts& record, KNyxMesh& mesh, KNyxLayer& layer)
{
    KNyxLayerElementUV* element = KNyxLayerElementUV::Create(&mesh, "");
    layer.SetUVs(element);
    const auto indices = MapByIndices(*element, Element::eByPolygonVertex, 3 * size_t(record.nfaces));
    for (int face = 0; face < record.nfaces; ++face)
        std::ranges::copy(GetCorners(record.facearray[face]), indices.begin() + 3 * face);
    Size(element->GetDirectArray(), record.nvertices);
    const KNyxLockedArray<KNyxVector2> uvs(element->GetDirectArray());
    for (size_t i = 0; i < std::min(record.nvertices, record.ntextverts); ++i)
        uvs[i] = KNyxVector2(record.textarray[i].u, record.textarray[i].v);
}

/// Gives each face its place in the list that it returns. A face in no group has the first material.
std::vector<const KImport::KMaterial*> AddMaterials(const KImport& import, const meshvts& record,
                                                    KNyxMesh& mesh)
{
    KNyxLayerElementMaterial* element = KNyxLayerElementMaterial::Create(&mesh, "");
    mesh.GetLayer(0)->SetMaterials(element);
    const auto indices = MapByIndices(*element, Element::eByPolygon, record.nfaces);
    std::vector<const KImport::KMaterial*> materials;
    std::unordered_map<const KImport::KMaterial*, int> places;
    for (const objmatvts& group : std::span(record.matarray, record.nmats)) {
        int index = 0;
        if (const auto found = import.materials.find(import.GetName(group.name));
            found != import.materials.end()) {
            const auto [place, isNew] = places.try_emplace(&found->second, int(materials.size()));
            if (isNew)
                materials.push_back(&found->second);
            index = place->second;
        }
        for (size_t face : std::span(group.facelist, group.nfaces))
            indices[face] = index;
    }
    return materials;
}

/// The first maps of the materials lie in the first layer, the second ones in the second.
void AddTextures(const meshvts& record, KNyxMesh& mesh, std::span<const KImport::KMaterial* const> materials,
                 int map)
{
    if (std::ranges::none_of(materials,
                             [&](const KImport::KMaterial* material) { return material->maps[map]; }))
        return;
    KNyxLayer& layer = *mesh.GetLayer(map == 0 ? 0 : mesh.CreateLayer());
    KNyxLayerElementTexture* element = KNyxLayerElementTexture::Create(&mesh, "");
    layer.SetTextures(KNyxMesh::kDiffuse, element);
    if (map > 0) {
        element->SetBlendMode(KNyxLayerElementTexture::eAdd);
        AddUVs(record, mesh, layer);
    }
    const auto indices = MapByIndices(*element, Element::eByPolygon, record.nfaces);
    std::vector<int> places;
    for (const KImport::KMaterial* material : materials)
        places.push_back(material->maps[map] ? element->GetDirectArray().Add(material->maps[map]) : -1);
    std::ranges::transform(KNyxLockedArray<const int>(mesh.GetLayer(0)->GetMaterials()->GetIndexArray()),
                           indices.begin(), [&](int material) { return places[size_t(material)]; });
}

} // namespace

bool KNyxReaderVTS::ConvertMeshVTStoNY(meshvts* record, KNyxMesh* mesh)
{
    KImport& import = *mImport;
    if (!record || !mesh || record->nfaces == 0)
        return true;
    if (!IsSound(*record)) {
        import.damagedMeshes.Add(import.GetName(record->name));
        return true;
    }
    SetPolygons(import, *record, *mesh);
    AddUVs(*record, *mesh, *mesh->GetLayer(0));
    const auto materials = AddMaterials(import, *record, *mesh);
    for (const KImport::KMaterial* material : materials)
        import.materialsOfMeshes[mesh].push_back(material->material);
    if (record->ntextverts > 0) {
        for (int map : {0, 1})
            AddTextures(*record, *mesh, materials, map);
    }
    return true;
}

} // namespace nyxsdk_cm_infra
