#include "nyxfilesdk/nyxioplugins/obj/obj_geometry.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/nyxioplugins/obj/material_library.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

namespace
{

using Element = KNyxLayerElement;

// Each mesh gets a whole list of the file while the copies together have no more entries than this. Writers
// store them all, so with more a file would grow manyfold from one conversion to the next.
constexpr int64_t kSpareEntries = 10'000;

int64_t CountCopies(const KObjContent& content, int count)
{
    return (int64_t(content.groups.size()) - 1) * count;
}

/// Gives the array of a new element that many values, for the caller to fill in.
template <class T>
T* Prepare(KNyxLayerElementArrayTemplate<T>& array, int count)
{
    if (!array.GetImplementation()->Prepare(count))
        throw std::bad_alloc();
    return static_cast<T*>(array.GetImplementation()->GetArray());
}

void MapAllSame(Element& element)
{
    element.SetMappingMode(Element::eAllSame);
    element.SetReferenceMode(Element::eIndexToDirect);
    element.GetIndexArray().Add(0);
}

} // namespace

// ---- Meshes

KObjMeshBuilder::KSelection::KSelection(int count, bool isAll)
    : mCount(count), mIsAll(isAll), mPlaces(isAll ? 0 : size_t(count), -1)
{}

template <class Function>
void KObjMeshBuilder::KSelection::Select(const KObjMesh& group, Function getEntry)
{
    if (mIsAll)
        return;
    for (int entry : mEntries)
        mPlaces[size_t(entry)] = -1;
    mEntries.clear();
    group.ForEachCorner([&](int corner) {
        const int entry = getEntry(corner);
        if (entry >= 0 && std::exchange(mPlaces[size_t(entry)], 0) < 0)
            mEntries.push_back(entry);
    });
    std::ranges::stable_sort(mEntries); // the other sort is slow for interleaved rows of a grid
    for (size_t i = 0; i < mEntries.size(); ++i)
        mPlaces[size_t(mEntries[i])] = int(i);
}

template <class T>
void KObjMeshBuilder::KSelection::Copy(const KGrowingArray<T>& list, T* target) const
{
    if (mIsAll)
        std::ranges::copy(list.View(), target);
    else
        std::ranges::transform(mEntries, target, [&](int entry) { return list[entry]; });
}

KObjMeshBuilder::KObjMeshBuilder(KObjContent& content, KObjMaterials& materials)
    : mContent(content), mMaterials(materials), mIsOnlyGroup(content.groups.size() == 1),
      mPoints(content.points.GetCount(), CountCopies(content, content.points.GetCount()) <= kSpareEntries),
      mUVs(content.uvs.GetCount(),
           mPoints.IsAll() && CountCopies(content, content.uvs.GetCount()) <= kSpareEntries)
{}

bool KObjMeshBuilder::Build(KObjMesh& group, KNyxNode& node)
{
    KNyxMesh* mesh = KNyxMesh::Create(node.GetNyxSdkManager(), "");
    if (!mesh)
        return false;
    node.SetNodeAttribute(mesh);
    group.SortRuns();
    int cornerCount = 0;
    for (const KObjRun& run : group.runs)
        cornerCount += run.end - run.begin;

    // In this order, and with each list freed when it has served, a large file needs little more memory than
    // its mesh.
    mPoints.Select(group, [&](int corner) { return mContent.GetPoint(corner); });
    AddNormals(group, cornerCount, *mesh);
    if (mIsOnlyGroup) {
        mContent.normals.Take();
        mContent.cornerNormals.Clear();
    }
    AddUVs(group, cornerCount, *mesh);
    if (mIsOnlyGroup) {
        mContent.uvs.Take();
        mContent.cornerUVs.Clear();
    }
    AddPolygons(group, cornerCount, *mesh);
    AddMaterials(group, *mesh, node);
    return true;
}

void KObjMeshBuilder::AddNormals(const KObjMesh& group, int cornerCount, KNyxMesh& mesh)
{
    const KObjContent& file = mContent;
    if (file.normals.GetCount() == 0)
        return;
    bool hasAny = false, hasAll = true, isByPoint = file.normals.GetCount() == file.points.GetCount();
    group.ForEachCorner([&](int corner) {
        hasAny |= file.cornerNormals[corner] >= 0;
        hasAll &= file.cornerNormals[corner] >= 0;
        isByPoint &= file.cornerNormals[corner] == file.GetPoint(corner);
    });
    if ((!hasAny && !hasAll) || (!isByPoint && cornerCount == 0))
        return;
    const int count = file.normals.GetCount();
    if (!hasAll)
        mContent.FillNormals(group);

    mesh.InitNormals();
    KNyxLayerElementNormal& element = *mesh.GetLayer(0)->GetNormals();
    element.SetMappingMode(isByPoint ? Element::eByControlPoint : Element::eByPolygonVertex);
    KNyxVector4* next = Prepare(element.GetDirectArray(), isByPoint ? mPoints.GetCount() : cornerCount);
    if (isByPoint)
        mPoints.Copy(file.normals, next);
    else
        group.ForEachCorner([&](int corner) { *next++ = file.normals[file.cornerNormals[corner]]; });
    mContent.normals.Cut(count); // the others are this group's own
}

void KObjMeshBuilder::AddUVs(const KObjMesh& group, int cornerCount, KNyxMesh& mesh)
{
    if (mContent.uvs.GetCount() == 0)
        return;
    mUVs.Select(group, [&](int corner) { return mContent.cornerUVs[corner]; });
    mesh.InitTextureUVIndices(Element::eByPolygonVertex);
    KNyxLayerElementUV& element = *mesh.GetLayer(0)->GetUVs();
    mUVs.Copy(mContent.uvs, Prepare(element.GetDirectArray(), mUVs.GetCount()));
    int* next = Prepare(element.GetIndexArray(), cornerCount);
    group.ForEachCorner([&](int corner) { *next++ = mUVs.GetPlace(mContent.cornerUVs[corner]); });
}

void KObjMeshBuilder::AddPolygons(const KObjMesh& group, int cornerCount, KNyxMesh& mesh)
{
    KArrayTemplate<KNyxVector4> points;
    if (mIsOnlyGroup)
        points = mContent.points.Take();
    else if (points.Prepare(mPoints.GetCount()))
        mPoints.Copy(mContent.points, points.GetArray());
    else
        throw std::bad_alloc();
    mesh.TakeControlPoints(std::move(points));

    KArrayTemplate<int> corners;
    if (mIsOnlyGroup && std::ranges::is_sorted(group.runs, {}, &KObjRun::begin)) {
        corners = mContent.corners.Take();
    } else if (corners.Prepare(cornerCount)) {
        int* next = corners.GetArray();
        group.ForEachCorner([&](int corner) {
            const int point = mPoints.GetPlace(mContent.GetPoint(corner));
            *next++ = mContent.corners[corner] < 0 ? ~point : point;
        });
    }
    if (corners.GetCount() != cornerCount || !mesh.TakePolygons(std::move(corners)))
        throw std::bad_alloc();
}

void KObjMeshBuilder::AddMaterials(const KObjMesh& group, KNyxMesh& mesh, KNyxNode& node)
{
    mesh.InitMaterialIndices(mMaterials.HasLibrary() ? Element::eByPolygon : Element::eAllSame);
    if (!mMaterials.HasLibrary())
        return;

    struct KPlaces
    {
        int material = -1, texture = -1;
    };
    std::unordered_map<int, KPlaces> places = {{-1, {}}}; // in the node and the mesh, by the file's number
    std::vector<KNyxTexture*> textures;                   // each material has one of its own
    for (const KObjRun& run : group.runs) {
        if (const auto [place, isNew] = places.try_emplace(run.material); isNew) {
            place->second.material = node.AddMaterial(mMaterials.GetMaterial(run.material));
            if (KNyxTexture* texture = mMaterials.GetTexture(run.material, KObjMaterials::eMesh)) {
                place->second.texture = int(textures.size());
                textures.push_back(texture);
            }
        }
    }
    // AT looks for each texture among all that there are.
    for (KNyxTexture* texture : textures) {
        KNyxLayerElementTexture* element = mesh.GetLayer(0)->GetDiffuseTextures();
        element ? element->GetDirectArray().Add(texture) : mesh.AT(texture, 0, KNyxMesh::kDiffuse);
    }
    auto fill = [&](Element& element, int KPlaces::*place) {
        int* next = Prepare(element.GetIndexArray(), mesh.GetPolygonCount());
        for (const KObjRun& run : group.runs)
            next = std::fill_n(next, run.faceCount, places[run.material].*place);
    };
    KNyxLayer& layer = *mesh.GetLayer(0);
    fill(*layer.GetMaterials(), &KPlaces::material);
    if (layer.GetDiffuseTextures()) {
        mesh.InitTextureIndices(Element::eByPolygon, KNyxMesh::kDiffuse);
        fill(*layer.GetDiffuseTextures(), &KPlaces::texture);
    }
}

// ---- Surfaces

bool KObjSurf::IsComplete() const
{
    return degrees[0] >= 0 && degrees[1] >= 0 && GetCount(0) >= 1 && GetCount(1) >= 1 &&
           GetCount(0) <= int64_t(points.size()) / GetCount(1);
}

bool KObjSurf::Build(const KObjContent& content, KObjMaterials& materials, KNyxNode& node) const
{
    constexpr int kStep = 3;
    KNyxNurb* nurb = KNyxNurb::Create(node.GetNyxSdkManager(), "");
    if (!nurb)
        return false;
    node.SetNodeAttribute(nurb);

    // The file's v is our U. So the surface faces the same way.
    const int uCount = int(GetCount(0)), vCount = int(GetCount(1));
    nurb->SetOrder(unsigned(degrees[1]) + 1, unsigned(degrees[0]) + 1);
    nurb->InitControlPoints(vCount, KNyxNurb::eOpen, uCount, KNyxNurb::eOpen);
    nurb->SetStep(kStep, kStep);
    if (nurb->GetControlPointsCount() != uCount * vCount || !nurb->GetUKnotVector() ||
        !nurb->GetVKnotVector())
        throw std::bad_alloc();
    std::ranges::copy(knots[1], nurb->GetUKnotVector());
    std::ranges::copy(knots[0], nurb->GetVKnotVector());
    KNyxVector4* grid = nurb->GetControlPoints();
    for (int i = 0; i < uCount * vCount; ++i)
        grid[i % uCount * vCount + i / uCount] = content.points[points[size_t(i)]];

    if (material < 0)
        return true;
    node.AddMaterial(materials.GetMaterial(material));
    KNyxLayer& layer = *nurb->GetLayer(nurb->GetLayerCount() > 0 ? 0 : nurb->CreateLayer());
    layer.SetMaterials(KNyxLayerElementMaterial::Create(nurb, ""));
    MapAllSame(*layer.GetMaterials());
    if (nurb->AT(materials.GetTexture(material, KObjMaterials::eSurface), 0, Element::eDiffuseTextures) >= 0)
        MapAllSame(*layer.GetDiffuseTextures());
    return true;
}

} // namespace nyxsdk_cm_infra
