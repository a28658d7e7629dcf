#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/nyxioplugins/vts/export.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <map>
#include <numeric>
#include <optional>
#include <ranges>

// A mesh in VTS has one list of points, which hold their texture coordinates, and faces with smoothing
// groups in place of normals. So points are doubled where corners differ, joined again where a file has too
// few places, and groups are chosen that give readers the same edges.

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

using Element = KNyxLayerElement;

constexpr size_t kMostParts = 65535;
constexpr uint16_t kAllEdgesVisible = 7;

/// The points of a record: the control points, then their doubles.
struct KVertices
{
    struct KVertex
    {
        int point;
        textvertvts uv = {};
        bool isUsed = false;
        int next = 0; // the next double of the same control point; 0 for none
    };

    explicit KVertices(size_t count)
    {
        list.reserve(count);
        for (int i = 0; i < int(count); ++i)
            list.push_back({i});
    }

    /// Without doubling, the last coordinates of a point hold.
    int Add(int point, textvertvts uv, bool mayDouble)
    {
        int index = point;
        while (mayDouble && list[size_t(index)].isUsed && !AreSame(list[size_t(index)].uv, uv)) {
            if (!list[size_t(index)].next) {
                list[size_t(index)].next = int(list.size());
                list.push_back({point});
            }
            index = list[size_t(index)].next;
        }
        list[size_t(index)].uv = uv;
        list[size_t(index)].isUsed = true;
        return index;
    }
    static bool AreSame(textvertvts a, textvertvts b)
    {
        return (a.u == b.u && a.v == b.v) || !std::memcmp(&a, &b, sizeof a);
    }

    std::vector<KVertex> list;
};

std::vector<facevts> MakeFaces(KExport& state, const KBakedMesh& baked, bool hasUVs, KVertices& vertices)
{
    const bool mayDouble = state.options.uvByPolygon;
    std::vector<char> swaps;
    for (const KBakedMesh::KLook& look : baked.looks) {
        const KNyxTexture* texture = look.textures[0];
        const bool isMeant = texture && texture->GetSwapUV();
        swaps.push_back(isMeant && mayDouble && baked.uvMapping == Element::eByPolygonVertex &&
                        baked.hasTexturesByPolygon);
        if (isMeant && hasUVs && !swaps.back())
            state.turnedTextures.Add(texture->GetName(), texture);
    }
    std::vector<facevts> faces;
    faces.reserve(baked.polygons.size());
    for (const KBakedMesh::KPolygon& polygon : baked.polygons) {
        const auto add = [&](size_t i) {
            const KBakedMesh::KCorner& corner = baked.corners[polygon.firstCorner + i];
            if (!hasUVs)
                return uint16_t(corner.point);
            const KNyxVector2 uv = corner.uv < 0 ? KNyxVector2(0, 0) : baked.uvs[size_t(corner.uv)];
            const int swap = swaps[size_t(polygon.look)];
            return uint16_t(vertices.Add(corner.point, {float(uv[swap]), float(uv[1 - swap])}, mayDouble));
        };
        faces.push_back({add(0), add(1), add(2), kAllEdgesVisible});
        if (vertices.list.size() > kMostParts)
            break;
    }
    return faces;
}

/// For a mesh with one coordinate for all: the picture covers its extent in x and y.
void ProjectUVs(const KBakedMesh& baked, meshvts& record)
{
    for (int axis : {0, 1}) {
        const auto [low, high] = std::ranges::minmax(
            baked.points | std::views::transform([=](const KNyxVector4& p) { return p[axis]; }));
        for (size_t i = 0; high > low && i < baked.points.size(); ++i)
            (axis ? record.textarray[i].v : record.textarray[i].u) =
                float((baked.points[i][axis] - low) / (high - low));
    }
}

void Skew(KBakedMesh& baked, const KNyxXMatrix& matrix)
{
    for (KNyxVector4& point : baked.points)
        point = matrix.MultT(point);
    KNyxXMatrix turn = InvertScaled(matrix).Transpose();
    for (KNyxVector4& normal : baked.normals) {
        normal = turn.MultT(normal) - turn.GetT();
        normal.Normalize();
    }
    if (KgeMatrixIsRightHanded(matrix))
        return;
    for (const KBakedMesh::KPolygon& polygon : baked.polygons) { // else they would show their backs
        const auto corner = baked.corners.begin() + ptrdiff_t(polygon.firstCorner);
        std::reverse(corner + 1, corner + polygon.size);
    }
}

/// Far out, the 32 bits of a number have no room for the shape of a mesh. There its points leave the place of
/// the node to the keys, and their own to the pivot.
void BringNear(KExport& state, KNyxNode& node, KBakedMesh& baked, KNyxXMatrix& matrix)
{
    KNyxVector4 low = baked.points[size_t(baked.corners[0].point)], high = low;
    for (const KBakedMesh::KCorner& corner : baked.corners) {
        for (const int axis : {0, 1, 2}) {
            low[axis] = std::min(low[axis], baked.points[size_t(corner.point)][axis]);
            high[axis] = std::max(high[axis], baked.points[size_t(corner.point)][axis]);
        }
    }
    const auto isFar = [](const KNyxVector4& place, const KNyxVector4& extent) {
        constexpr double kFar = 10'000;
        return extent.Length() > 0 && place.Length() > kFar * extent.Length();
    };
    const auto isFarBy = [&](const KNyxXMatrix& m) { return isFar(m.GetT(), m.MultT(high) - m.MultT(low)); };
    if (isFarBy(matrix)) {
        matrix.SetT({0, 0, 0});
        if (isFarBy(GetLocalMatrix(state, node))) // else the keys are exact
            state.roundedPlaces.Add(node.GetName());
    }
    if (isFar(low, high - low) && state.plans.contains(&node)) {
        const pointvts pivot = state.pivots[&node] = ToFile(-low);
        for (KNyxVector4& point : baked.points)
            point += ToScene(pivot);
    }
}

KNyxVector4 GetNormal(const KBakedMesh& baked, const KBakedMesh::KPolygon& triangle)
{
    const auto corners = baked.GetCorners(triangle);
    const KNyxVector4& middle = baked.points[size_t(corners[1].point)];
    KNyxVector4 a, b, normal;
    KgeVectorSub(a, baked.points[size_t(corners[2].point)], middle);
    KgeVectorSub(b, baked.points[size_t(corners[0].point)], middle);
    KgeVectorCross(normal, a, b);
    KgeVectorNormalize(normal, normal);
    return normal;
}

/// Whether all corners have the normal of the face itself.
bool IsFlat(const KBakedMesh& baked, const KBakedMesh::KPolygon& triangle, const KNyxVector4& own)
{
    return std::ranges::all_of(baked.GetCorners(triangle), [&](const KBakedMesh::KCorner& corner) {
        return corner.normal >= 0 && !KgeVectorCompare(baked.normals[size_t(corner.normal)], own, 1e-6);
    });
}

/// Corners without one get the mean of the faces at their point.
void AddMissingNormals(KBakedMesh& baked)
{
    const auto lacksNormal = [](const KBakedMesh::KCorner& corner) { return corner.normal < 0; };
    if (std::ranges::none_of(baked.corners, lacksNormal))
        return;
    const size_t first = baked.normals.size();
    baked.normals.resize(first + baked.points.size(), {0, 0, 0, 0});
    const std::span means = std::span(baked.normals).subspan(first);
    for (const KBakedMesh::KPolygon& polygon : baked.polygons) {
        const KNyxVector4 own = GetNormal(baked, polygon);
        for (const KBakedMesh::KCorner& corner : baked.GetCorners(polygon))
            means[size_t(corner.point)] += own;
    }
    for (KNyxVector4& mean : means)
        mean.Normalize();
    for (KBakedMesh::KCorner& corner : baked.corners) {
        if (lacksNormal(corner))
            corner.normal = int(first) + corner.point;
    }
}

/// For a mesh with more points than a file holds: joins points with the same place in the file and the same
/// texture coordinates, and drops points without polygons. Smooth faces share points only where they have one
/// normal; flat faces have no smoothing group, which tells them apart.
void JoinPoints(KBakedMesh& baked, const KNyxXMatrix& matrix, bool hasUVs)
{
    AddMissingNormals(baked);
    const auto toBits = [](double value) { return std::bit_cast<uint32_t>(float(value) + 0.0f); };
    std::map<std::array<uint32_t, 8>, int> places;
    std::vector<KNyxVector4> points;
    for (const KBakedMesh::KPolygon& polygon : baked.polygons) {
        const bool isFlat = IsFlat(baked, polygon, GetNormal(baked, polygon));
        for (KBakedMesh::KCorner& corner :
             std::span(baked.corners).subspan(polygon.firstCorner, size_t(polygon.size))) {
            const KNyxVector4 point = baked.points[size_t(corner.point)], place = matrix.MultT(point);
            const KNyxVector2 uv =
                hasUVs && corner.uv >= 0 ? baked.uvs[size_t(corner.uv)] : KNyxVector2(0, 0);
            const KNyxVector4 normal =
                isFlat ? KNyxVector4(0, 0, 0, 0) : baked.normals[size_t(corner.normal)];
            const auto round = [&](int axis) { return toBits(std::round(normal[axis] * 1000)); };
            const auto [known, isNew] =
                places.try_emplace({toBits(place[0]), toBits(place[1]), toBits(place[2]), toBits(uv[0]),
                                    toBits(uv[1]), round(0), round(1), round(2)},
                                   int(points.size()));
            if (isNew)
                points.push_back(point);
            corner.point = known->second;
        }
    }
    baked.points = std::move(points);
}

/// Gives each of these faces the number of the smooth surface that it belongs to. Neighbours belong to
/// different ones when their normals clearly differ at both ends of the side between them.
std::vector<size_t> FindSurfaces(const KBakedMesh& baked, std::span<const size_t> faces)
{
    constexpr double kClear = 0.1;
    struct KSide
    {
        std::pair<int, int> points, normals;
        size_t face;
    };
    std::vector<KSide> sides;
    std::vector<size_t> surfaces(baked.polygons.size());
    std::iota(surfaces.begin(), surfaces.end(), size_t(0));
    for (const size_t face : faces) {
        const auto corners = baked.GetCorners(baked.polygons[face]);
        for (size_t i = 0; i < corners.size(); ++i) {
            const auto [a, b] = std::ranges::minmax(corners[i], corners[(i + 1) % corners.size()], {},
                                                    &KBakedMesh::KCorner::point);
            sides.push_back({{a.point, b.point}, {a.normal, b.normal}, face});
        }
    }
    std::ranges::sort(sides, {}, [](const KSide& side) { return std::pair(side.points, side.face); });
    const auto agree = [&](int a, int b) {
        return a < 0 || b < 0 ||
               !KgeVectorCompare(baked.normals[size_t(a)], baked.normals[size_t(b)], kClear);
    };
    const auto find = [&](size_t face) {
        while (surfaces[face] != face)
            face = surfaces[face] = surfaces[surfaces[face]];
        return face;
    };
    for (size_t i = 1; i < sides.size(); ++i) {
        const KSide &a = sides[i - 1], &b = sides[i];
        if (a.points == b.points &&
            (agree(a.normals.first, b.normals.first) || agree(a.normals.second, b.normals.second)))
            surfaces[find(b.face)] = find(a.face);
    }
    for (const size_t face : faces)
        surfaces[face] = find(face);
    return surfaces;
}

/// Surfaces that share a point get groups of their own, as long as there are any.
void GroupSurfaces(const KBakedMesh& baked, std::vector<size_t> faces, meshvts& record)
{
    const std::vector<size_t> surfaces = FindSurfaces(baked, faces);
    std::ranges::stable_sort(faces, {}, [&](size_t face) { return surfaces[face]; });
    std::vector<uint32_t> groupsAtPoints(baked.points.size()); // of other surfaces
    for (auto begin = faces.begin(), end = begin; begin != faces.end(); begin = end) {
        end =
            std::find_if(begin, faces.end(), [&](size_t face) { return surfaces[face] != surfaces[*begin]; });
        const auto forEachPoint = [&](auto function) {
            for (const size_t face : std::span(begin, end)) {
                for (const KBakedMesh::KCorner& corner : baked.GetCorners(baked.polygons[face]))
                    function(groupsAtPoints[size_t(corner.point)]);
            }
        };
        uint32_t taken = 0;
        forEachPoint([&](uint32_t groups) { taken |= groups; });
        uint32_t own = 1;
        for (uint32_t other = 2; (own & taken) && other; other <<= 2) // flat faces have those between
            own = other;
        forEachPoint([&](uint32_t& groups) { groups |= own; });
        for (const size_t face : std::span(begin, end))
            record.smootharray[face] = own;
    }
}

/// Smooth faces share group 1, but for surfaces that meet another one in an edge. So do flat faces where all
/// around them is flat. Other flat ones get a group each while there are any, and then none: readers give
/// each of these points of its own. With joined points no flat face has a group.
void SetSmoothing(const KBakedMesh& baked, bool isJoined, meshvts& record)
{
    struct KPoint
    {
        int face = -1; // the first that has it
        bool isOnEdge = false;
    };
    std::vector<KPoint> points(baked.points.size());
    std::vector<KNyxVector4> normals;
    for (const KBakedMesh::KPolygon& polygon : baked.polygons) {
        normals.push_back(GetNormal(baked, polygon));
        if (normals.back().SquareLength() == 0)
            continue;
        for (const KBakedMesh::KCorner& corner : baked.GetCorners(polygon)) {
            KPoint& point = points[size_t(corner.point)];
            if (point.face < 0)
                point.face = int(normals.size()) - 1;
            point.isOnEdge |= KgeVectorCompare(normals[size_t(point.face)], normals.back(), 1e-3) != 0;
        }
    }
    uint32_t group = 1;
    std::vector<size_t> smoothFaces;
    for (size_t face = 0; face < normals.size(); ++face) {
        const auto corners = baked.GetCorners(baked.polygons[face]);
        const bool isFlat = IsFlat(baked, baked.polygons[face], normals[face]);
        const bool isOnEdge = normals[face].SquareLength() > 0 &&
                              std::ranges::any_of(corners, [&](const KBakedMesh::KCorner& corner) {
                                  return points[size_t(corner.point)].isOnEdge;
                              });
        const bool isApart = isFlat && (isOnEdge || isJoined);
        if (isApart)
            group = isJoined ? 0 : group << 2;
        record.smootharray[face] = isApart ? group : 1;
        if (!isApart)
            smoothFaces.push_back(face);
    }
    if (!isJoined)
        GroupSurfaces(baked, std::move(smoothFaces), record);
}

void SetMatrix(const KNyxXMatrix& matrix, meshvts& record)
{
    const KNyxVector4 rows[] = {matrix.GetRow(0), -matrix.GetRow(2), matrix.GetRow(1), matrix.GetRow(3)};
    for (int i = 0; i < 4; ++i) {
        const auto [x, y, z] = ToFile(rows[i]);
        std::ranges::copy(std::array{x, y, z}, record.locmatrix + 3 * i);
    }
}

/// The set that the texture names, else the first.
const KNyxLayerElementUV* FindUVs(const KNyxGeometry& geometry, const KNyxTexture& texture)
{
    const KString name = texture.UVSet.Get();
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (const KNyxLayerElementUV* set : layer->GetUVSets()) {
            if (name == set->GetName())
                return set;
        }
    }
    const KNyxLayer* first = geometry.GetLayer(0, Element::eUVs);
    return first ? first->GetUVs() : nullptr;
}

void AddGroups(KExport& state, const KNyxNode& node, const KBakedMesh& baked, bool hasTextures,
               meshvts& record)
{
    struct KGroup
    {
        KLook look;
        std::vector<uint16_t> faces = {};
    };
    constexpr int kNoTexture = INT_MAX;
    std::unordered_map<const void*, int> numbers;
    for (KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(node))
        numbers.emplace(material, int(numbers.size()));
    int textureCount = 0;
    const auto number = [&](const void* object, int& count) {
        const auto [place, isNew] = numbers.try_emplace(object, count);
        count += isNew;
        return place->second;
    };

    std::map<std::array<int, 3>, KGroup> groups;
    std::vector<KGroup*> groupsOfLooks;
    int materialCount = int(numbers.size());
    bool hasLook = false;
    for (const KBakedMesh::KLook& given : baked.looks) {
        KLook look = {hasTextures ? given : KBakedMesh::KLook{given.material},
                      {number(given.material, materialCount)}};
        for (size_t i : {0u, 1u})
            look.numbers[i + 1] = look.textures[i] ? number(look.textures[i], textureCount) : kNoTexture;
        hasLook |= given.material || given.textures[0];
        const auto& [bottom, second] = look.textures;
        if (second && FindUVs(*node.GetGeometry(), *bottom) != FindUVs(*node.GetGeometry(), *second))
            state.joinedTextures.Add(second->GetName(), second);
        groupsOfLooks.push_back(&groups.try_emplace(look.numbers, KGroup{look}).first->second);
    }
    if (!hasLook)
        return;
    for (size_t face = 0; face < baked.polygons.size(); ++face)
        groupsOfLooks[size_t(baked.polygons[face].look)]->faces.push_back(uint16_t(face));

    record.nmats = uint16_t(groups.size());
    InitMeshArraysvts(&record, MESH_MAT_ARRAY);
    uint16_t index = 0;
    for (const KGroup& group : groups | std::views::values) {
        InitMeshMatGroupvts(&record, index, uint16_t(group.faces.size()));
        const KRecord<materialvts> material = ConvertMaterial(state, group.look);
        if (errorpendingvts)
            return;
        objmatvts& entry = record.matarray[index++];
        entry.nfaces = uint16_t(group.faces.size());
        std::ranges::copy(group.faces, entry.facelist);
        CopyName(entry.name, material->name);
        if (state.database)
            PutMaterialvts(state.database, material);
    }
}

void NoteLostTextures(KExport& state, const KNyxGeometry& geometry, const KBakedMesh& baked, bool hasTextures)
{
    if (!state.options.texture)
        return;
    for (const KBakedMesh::KLook& look : baked.looks) {
        if (!hasTextures && look.textures[0])
            state.lostTextures.Add(look.textures[0]->GetName(), look.textures[0]);
    }
    NoteLayerTextures(geometry, &baked, state.lostTextures);
}

struct KFaces
{
    KVertices vertices;
    std::vector<facevts> faces;
    bool isJoined;

    bool Fit() const { return vertices.list.size() <= kMostParts; }
};

/// With joined points if there are too many otherwise.
KFaces MakeFewFaces(KExport& state, KBakedMesh& baked, const KNyxXMatrix& matrix, bool hasUVs)
{
    const auto make = [&](bool isJoined) {
        KFaces result = {KVertices(baked.points.size()), {}, isJoined};
        result.faces = MakeFaces(state, baked, hasUVs, result.vertices);
        return result;
    };
    KFaces result = make(false);
    if (result.Fit())
        return result;
    JoinPoints(baked, matrix, hasUVs);
    return make(true);
}

} // namespace

KRecord<meshvts> vts::ConvertMesh(KExport& state, KNyxNode& node, KNyxXMatrix matrix, const char* name)
{
    KRecord<meshvts> record;
    KBakedMesh baked;
    KString losses;
    KMeshBaker baker(KMeshBaker::eSkinAlone, 3, losses); // a skin says where its mesh is
    baker.PreferFirstMaterial();
    if (!baker.Bake(node, {}, baked)) {
        state.dummyGeometries.Add(node.GetName());
        return record;
    }
    if (!losses.IsEmpty())
        state.lostPolygons.Add(node.GetName());
    const KNyxGeometry& geometry = *node.GetGeometry();
    if (geometry.GetShapeCount() > 0 || geometry.GetDeformerCount(KNyxDeformer::eSkin) > 0)
        state.deformers.Add(node.GetName());
    if (baked.polygonCount == 0)
        return record;
    const bool mayFit = baked.polygonCount <= kMostParts; // then all come at once
    if (mayFit && baked.NextPolygons())
        baked.BakeNormals();
    if (const KNyxXMatrix skew = state.GetPlan(node).place.skew; !(skew == KNyxXMatrix()))
        Skew(baked, skew);

    const bool hasTextures = state.options.texture && geometry.GetAttributeType() == KNyxNodeAttribute::eMesh;
    NoteLostTextures(state, geometry, baked, hasTextures);
    const bool isProjected = hasTextures && baked.uvMapping == Element::eAllSame;
    const bool hasUVs = hasTextures && !isProjected && !baked.uvs.empty();
    double lengths[3];
    KgeMatrixRowLengths(lengths, matrix);
    const double size = std::clamp(std::ranges::max(lengths), 0.01, 1.0); // what is small is not flat
    const double determinant = KgeRMatrixDeterminant(matrix);
    if (!(std::fabs(determinant) > 1e-6 * size * size * size)) // no reader could bring the points back
        matrix.SetIdentity();
    else if (determinant < 0) // for such a one, readers mirror the points
        KgeVectorScale(matrix[0], matrix[0], -1);
    for (double& value : std::span(&matrix[0][0], 16))
        value = float(value); // as readers have it, or the points would wander with each save
    std::optional<KFaces> made;
    if (mayFit) {
        BringNear(state, node, baked, matrix);
        made = MakeFewFaces(state, baked, matrix, hasUVs);
    }
    if (!made || !made->Fit()) {
        state.Refuse(KString("The mesh of \"") + node.GetName() +
                     "\" has more than 65,535 points or triangles");
        return record;
    }

    const auto& [vertices, faces, isJoined] = *made;
    ++state.meshCount;
    InitMeshvts(record.Out(), uint16_t(vertices.list.size()), uint16_t(faces.size()), UINT16_MAX);
    if (errorpendingvts)
        return KRecord<meshvts>();
    CopyName(record->name, KString::ViewOf(name));
    record->isfast = 1;
    SetMatrix(matrix, *record);
    for (size_t i = 0; i < vertices.list.size(); ++i) {
        record->vertexarray[i] = ToFile(matrix.MultT(baked.points[size_t(vertices.list[i].point)]));
        record->textarray[i] = vertices.list[i].uv;
    }
    if (isProjected)
        ProjectUVs(baked, *record);
    std::ranges::copy(faces, record->facearray);
    SetSmoothing(baked, isJoined, *record);
    if (state.options.material)
        AddGroups(state, node, baked, hasTextures, *record);
    return record;
}

meshvts* KNyxWriterVTS::ConvMeshNYtoVTS(KNyxMesh* mesh, KNyxVector4 t, KNyxVector4 r, KNyxVector4 s,
                                        const char* name)
{
    if (!mesh)
        return nullptr;
    KNyxNode* const node = mesh->GetNode();
    if (node && node->GetNodeAttribute() == mesh)
        return ConvertMesh(*mExport, *node, {t, r, s}, name).Take();

    const KNyxObjectOwner<KNyxNode> carrier = KNyxNode::Create(&mManager, name);
    carrier->SetNodeAttribute(mesh);
    for (int i = 0; node && i < node->GetMaterialCount(); ++i)
        carrier->AddMaterial(node->GetSrcObject<KNyxSurfaceMaterial>(i));
    KRecord<meshvts> record = ConvertMesh(*mExport, *carrier, {t, r, s}, name);
    carrier->RemoveNodeAttribute(mesh);
    carrier->RemoveAllMaterials();
    return record.Take();
}

KNyxMesh* KNyxWriterVTS::VertexToPoint(KNyxMesh* mesh)
{
    auto* copy = mesh ? KNyxCast<KNyxMesh>(mesh->Clone(mesh->GetNode(), KNyxObject::eCloneCopy)) : nullptr;
    if (!copy)
        return nullptr;
    const int count = mesh->GetPolygonVertexCount();
    const std::span<const int> points(mesh->GetPolygonVertices(), size_t(count));
    std::vector<int> corners;
    std::vector<KNyxVector2> uvs(points.size());
    const KNyxLayer* layer = mesh->GetLayer(0);
    const KNyxLayerElementUV* set = layer ? layer->GetUVs() : nullptr;
    const KNyxLayerElementTexture* textures = layer ? layer->GetDiffuseTextures() : nullptr;
    for (int polygon = 0; polygon < mesh->GetPolygonCount(); ++polygon) {
        const KNyxTexture* texture = nullptr;
        if (textures && textures->GetMappingMode() == Element::eByPolygon)
            texture = mesh->GT(textures->UsesIndexArray() ? textures->GetIndexArray().GetAt(polygon) : 0, 0,
                               KNyxMesh::kDiffuse);
        for (int left = mesh->GetPolygonSize(polygon); left > 0; --left) {
            const int corner = int(corners.size());
            corners.push_back(left > 1 ? corner : ~corner);
            KNyxVector2& uv = uvs[size_t(corner)];
            if (set)
                uv = set->GetDirectArray().GetAt(KCornerEntries(*mesh, *set).Find(polygon, corner));
            if (texture && texture->GetSwapUV())
                std::swap(uv[0], uv[1]);
        }
    }
    copy->RearrangeElements(Element::eByControlPoint, points);
    copy->SetPolygons(corners);
    copy->InitControlPoints(count);
    for (int i = 0; i < copy->GetControlPointsCount(); ++i) {
        if (unsigned(points[size_t(i)]) < unsigned(mesh->GetControlPointsCount()))
            copy->GetControlPoints()[i] = mesh->GetControlPoints()[points[size_t(i)]];
    }
    copy->InitTextureUVIndices(Element::eByControlPoint);
    copy->InitTextureUV(0);
    for (const KNyxVector2& uv : uvs)
        copy->AddTextureUV(uv);
    return copy;
}

} // namespace nyxsdk_cm_infra
