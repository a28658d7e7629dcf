#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/ear_clipping.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/nyxioplugins/common/deformation.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/nyxioplugins/common/scratch_geometries.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/platform/memory.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <deque>
#include <map>
#include <optional>

// A geometry as other formats want it: points and normals in their place, plain polygons, and for each the
// look that it has, with the texture coordinates that this look needs.

namespace nyxsdk_cm_infra
{

namespace
{

using Element = KNyxLayerElement;
using Attribute = KNyxNodeAttribute;

template <class T>
void Reserve(std::vector<T>& list, size_t count)
{
    list.reserve(count);
    platform::AnnounceFilling(list.data(), count * sizeof(T));
}

// ---- Points and normals

/// The way of points and normals from a geometry into a file.
class KPlacement
{
public:
    KPlacement(const KNyxXMatrix& beforeSkin, const KSkinDeformation* skin, const KNyxXMatrix& afterSkin)
        : mFirst(skin ? beforeSkin : afterSkin * beforeSkin), mLast(afterSkin),
          mFirstInverse(InvertScaled(mFirst)), mLastInverse(InvertScaled(mLast)), mSkin(skin)
    {}

    KNyxVector4 Move(int point, const KNyxVector4& position) const
    {
        const KNyxVector4 moved = mFirst.MultT(position);
        return mSkin ? mLast.MultT(mSkin->Move(point, moved)) : moved;
    }
    KNyxVector4 Turn(int point, const KNyxVector4& normal) const
    {
        KNyxVector4 turned = MultTransposed(mFirstInverse, normal);
        if (mSkin)
            turned = MultTransposed(mLastInverse, mSkin->Turn(point, turned));
        const double length = turned.Length();
        return length > 0 && std::isfinite(length) ? turned / length : KNyxVector4(0, 0, 0, 0);
    }

private:
    static KNyxVector4 MultTransposed(const KNyxXMatrix& m, const KNyxVector4& v)
    {
        auto dot = [&](int row) {
            return m.Get(row, 0) * v[0] + m.Get(row, 1) * v[1] + m.Get(row, 2) * v[2];
        };
        return {dot(0), dot(1), dot(2), 0};
    }

    KNyxXMatrix mFirst, mLast, mFirstInverse, mLastInverse;
    const KSkinDeformation* mSkin;
};

/// Bakes the normals of a mesh, and tells which one a corner has.
class KNormals
{
public:
    KNormals(const KNyxMesh& mesh, const KPlacement& placement, KBakedMesh& baked)
    {
        const KNyxLayer* layer = mesh.GetLayer(0, Element::eNormals);
        const KNyxLayerElementNormal* element = layer ? layer->GetNormals() : nullptr;
        if (!element || element->GetDirectArray().GetCount() <= 0)
            return;
        const KNyxLockedArray<const KNyxVector4> values(element->GetDirectArray());
        const KCornerEntries& entries = mEntries.emplace(mesh, *element, int(values.size()));
        auto add = [&](int point, int entry) {
            baked.normals.push_back(entry < 0 ? KNyxVector4(0, 0, 0, 0)
                                              : placement.Turn(point, values[size_t(entry)]));
        };
        mIsByPoint = baked.hasNormalsByPoint = element->GetMappingMode() == Element::eByControlPoint;
        Reserve(baked.normals, mIsByPoint ? baked.points.size() : size_t(mesh.GetPolygonVertexCount()));
        if (mIsByPoint) {
            for (int point = 0; point < int(baked.points.size()); ++point)
                add(point, entries.FindForPart(point));
            return;
        }
        const int* points = mesh.GetPolygonVertices();
        for (int polygon = 0, vertex = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
            for (const int end = vertex + mesh.GetPolygonSize(polygon); vertex < end; ++vertex)
                add(points[vertex], entries.Find(polygon, vertex));
        }
    }

    int Find(int polygon, int vertex, int point) const
    {
        return !mEntries || mEntries->Find(polygon, vertex) < 0 ? -1 : mIsByPoint ? point : vertex;
    }

private:
    std::optional<KCornerEntries> mEntries;
    bool mIsByPoint = false;
};

// ---- Materials, textures and their coordinates

/// Which of some materials or textures each polygon has.
template <class T>
class KChoice
{
public:
    /// Without an element, and where one for all polygons names none, the last one holds.
    KChoice(const KNyxMesh& mesh, const Element* element, std::vector<T*> objects)
        : mObjects(std::move(objects))
    {
        if (mObjects.empty())
            return;
        if (element)
            mEntries.emplace(mesh, *element, int(mObjects.size()));
        if (element && element->GetMappingMode() != Element::eAllSame)
            return;
        const int entry = element ? mEntries->FindForPart(0) : -1;
        mIsNamedForAll = entry >= 0;
        mForAll = entry >= 0 ? mObjects[size_t(entry)] : mObjects.back();
        mEntries.reset();
    }

    /// The first one holds where none is named for all.
    void PreferFirst()
    {
        if (!mObjects.empty() && !mIsNamedForAll && !mEntries)
            mForAll = mObjects.front();
    }
    bool IsByPolygon() const { return mEntries.has_value(); }
    T* Find(int polygon, int firstVertex) const
    {
        const int entry = mEntries ? mEntries->Find(polygon, firstVertex) : -1;
        return entry >= 0 ? mObjects[size_t(entry)] : mForAll;
    }

private:
    std::vector<T*> mObjects;
    std::optional<KCornerEntries> mEntries;
    T* mForAll = nullptr;
    bool mIsNamedForAll = false;
};

template <class T>
std::vector<T*> ListValues(const KNyxLayerElementTemplate<T*>& element)
{
    const KNyxLockedArray<T* const> values(element.GetDirectArray());
    return {values.begin(), values.end()};
}

/// Those that the element's entries stand for.
std::vector<KNyxTexture*> ListTextures(const KNyxLayerElementTexture* element, const KNyxNode& node)
{
    if (!element)
        return {};
    return element->UsesDirectArray() ? ListValues(*element) : GetConnected<KNyxTexture>(node);
}

/// Lists the looks of a mesh and the texture coordinates that they need.
class KLooks
{
public:
    struct KUVSet : KCornerEntries
    {
        using KCornerEntries::KCornerEntries;
        int first = 0; // in the baked list
    };

    KLooks(const KNyxMesh& mesh, const KNyxNode& node, KBakedMesh& baked);
    void PreferFirstMaterial() { mMaterials->PreferFirst(); }
    /// The number of a polygon's look.
    int Add(int polygon, int firstVertex);
    /// Null for none.
    const KUVSet* GetUVs(int look) const { return mUVsOfLooks[size_t(look)]; }
    /// A mesh without polygons still shows what holds for all of them.
    void FinishEmptyMesh();

private:
    using KKey = std::tuple<KNyxSurfaceMaterial*, KNyxTexture*, KNyxTexture*>;

    void AddLook(const KKey& key);
    const KUVSet* AddUVs(const KNyxTexture* texture);

    const KNyxMesh& mMesh;
    KBakedMesh& mBaked;
    std::optional<KChoice<KNyxSurfaceMaterial>> mMaterials;
    std::deque<KChoice<KNyxTexture>> mTextureLayers;
    std::map<KKey, int> mNumbers;
    KKey mLastKey;
    int mLastNumber = -1;
    std::vector<const KNyxLayerElementUV*> mAllUVs; // those of the diffuse channel first
    std::map<const KNyxLayerElementUV*, KUVSet> mUsedUVs;
    std::vector<const KUVSet*> mUVsOfLooks;
};

KLooks::KLooks(const KNyxMesh& mesh, const KNyxNode& node, KBakedMesh& baked) : mMesh(mesh), mBaked(baked)
{
    const KNyxLayer* first = mesh.GetLayer(0, Element::eMaterials);
    const KNyxLayerElementMaterial* element = first ? first->GetMaterials() : nullptr;
    mMaterials.emplace(mesh, element, GetShownMaterials(element, node));

    std::vector<const KNyxLayerElementUV*> otherUVs;
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        if (auto textures = ListTextures(layer->GetDiffuseTextures(), node); !textures.empty())
            baked.hasTexturesByPolygon |=
                mTextureLayers.emplace_back(mesh, layer->GetDiffuseTextures(), std::move(textures))
                    .IsByPolygon();
        for (const KNyxLayerElementUV* set : layer->GetUVSets())
            (set == layer->GetUVs() ? mAllUVs : otherUVs).push_back(set);
    }
    mAllUVs.insert(mAllUVs.end(), otherUVs.begin(), otherUVs.end());
}

int KLooks::Add(int polygon, int firstVertex)
{
    KKey key(mMaterials->Find(polygon, firstVertex), nullptr, nullptr);
    auto& [material, bottom, second] = key;
    for (auto layer = mTextureLayers.begin(); layer != mTextureLayers.end() && !second; ++layer)
        (bottom ? second : bottom) = layer->Find(polygon, firstVertex);
    if (mLastNumber >= 0 && key == mLastKey)
        return mLastNumber;
    const auto [place, isNew] = mNumbers.try_emplace(key, int(mBaked.looks.size()));
    if (isNew)
        AddLook(key);
    mLastKey = key;
    return mLastNumber = place->second;
}

void KLooks::AddLook(const KKey& key)
{
    const auto [material, bottom, second] = key;
    KBakedMesh::KLook look{material, {bottom, second}};
    if (mTextureLayers.empty() && material) {
        const std::vector<KNyxTexture*> textures =
            GetTexturesOf(material->FindProperty(GetMainChannel(*material)));
        std::copy_n(textures.begin(), std::min(textures.size(), std::size(look.textures)), look.textures);
        mBaked.hasTexturesByPolygon |=
            !textures.empty() && mMaterials->IsByPolygon() && mMesh.GetPolygonCount() > 1;
    }
    mBaked.looks.push_back(look);
    mUVsOfLooks.push_back(AddUVs(look.textures[0]));
}

const KLooks::KUVSet* KLooks::AddUVs(const KNyxTexture* texture)
{
    if (mAllUVs.empty())
        return nullptr;
    const auto named = std::ranges::find_if(mAllUVs, [&](const KNyxLayerElementUV* set) {
        return texture && texture->UVSet.Get() == set->GetName();
    });
    const KNyxLayerElementUV* set = named != mAllUVs.end() ? *named : mAllUVs.front();
    if (const auto used = mUsedUVs.find(set); used != mUsedUVs.end())
        return &used->second;
    const KNyxLockedArray<const KNyxVector2> values(set->GetDirectArray());
    if (mUsedUVs.empty()) {
        mBaked.uvMapping = set->GetMappingMode();
        Reserve(mBaked.uvs, values.size());
    }
    KUVSet& used = mUsedUVs.try_emplace(set, mMesh, *set, int(values.size())).first->second;
    used.first = int(mBaked.uvs.size());
    std::ranges::transform(values, std::back_inserter(mBaked.uvs), [](const KNyxVector2& uv) {
        return std::isfinite(uv[0] + uv[1]) ? uv : KNyxVector2(0, 0);
    });
    return &used;
}

void KLooks::FinishEmptyMesh()
{
    if (mMaterials->IsByPolygon() || mBaked.hasTexturesByPolygon)
        AddUVs(nullptr);
    else
        Add(0, 0);
}

// ---- Polygons

/// Returns the count of those that are left out. The lost points are sorted.
int AddPolygons(const KNyxMesh& mesh, int mostCorners, const KNormals& normals, KLooks& looks,
                std::span<const int> lostPoints, KBakedMesh& baked)
{
    size_t polygonCount = 0, cornerCount = 0;
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        const bool isCut = polygon.mSize > mostCorners;
        polygonCount += isCut ? size_t(polygon.mSize - 2) : 1;
        cornerCount += isCut ? 3 * size_t(polygon.mSize - 2) : size_t(polygon.mSize);
    }
    Reserve(baked.polygons, polygonCount);
    Reserve(baked.corners, cornerCount);

    KEarClipper clipper;
    const int* points = mesh.GetPolygonVertices();
    auto isPoint = [&](int point) {
        return size_t(point) < baked.points.size() &&
               (lostPoints.empty() || !std::ranges::binary_search(lostPoints, point));
    };
    int leftOut = 0;
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int first = mesh.GetPolygonIndex(polygon), size = mesh.GetPolygonSize(polygon);
        if (size < 3 || !std::all_of(points + first, points + first + size, isPoint)) {
            ++leftOut;
            continue;
        }
        const int look = looks.Add(polygon, first);
        const KLooks::KUVSet* uvs = looks.GetUVs(look);
        auto addCorner = [&](int vertex) {
            const int uv = uvs ? uvs->Find(polygon, vertex) : -1;
            baked.corners.push_back({points[vertex], normals.Find(polygon, vertex, points[vertex]),
                                     uv < 0 ? -1 : uvs->first + uv});
        };
        if (size <= mostCorners) {
            baked.polygons.push_back({baked.corners.size(), size, look});
            for (int vertex = first; vertex < first + size; ++vertex)
                addCorner(vertex);
            continue;
        }
        const std::span<const int> triangles = clipper.Cut(mesh, polygon);
        for (size_t i = 0; i < triangles.size(); ++i) {
            if (i % 3 == 0)
                baked.polygons.push_back({baked.corners.size(), 3, look});
            addCorner(first + triangles[i]);
        }
    }
    if (baked.polygons.empty())
        looks.FinishEmptyMesh();
    return leftOut;
}

/// What is mirrored would show its back.
void TurnPolygons(KBakedMesh& baked)
{
    for (const KBakedMesh::KPolygon& polygon : baked.polygons) {
        const auto first = baked.corners.begin() + ptrdiff_t(polygon.firstCorner);
        std::reverse(first + 1, first + polygon.size);
    }
}

} // namespace

bool KMeshBaker::Bake(KNyxNode& node, KNyxXMatrix matrix, KBakedMesh& baked)
{
    KMemoryReserve::Checkpoint();
    baked = {};
    KNyxGeometry* geometry = KNyxCast<KNyxGeometry>(node.GetNodeAttribute());
    if (!geometry)
        return false;
    if (const auto type = geometry->GetAttributeType(); !GivesPolygons(*geometry))
        return LeaveOut(type == Attribute::eTrimNurbsSurface ? "trimmed surfaces"
                        : type == Attribute::eSubdiv         ? "subdivision surfaces"
                        : type == Attribute::eNurbsCurve || type == Attribute::eBoundary
                            ? "curves"
                            : "geometry of other kinds");
    const KLoadedContent content(*geometry);
    KScratchGeometries scratch;
    const KNyxMesh* mesh = scratch.GetMesh(*geometry);
    if (!mesh)
        return LeaveOut("surfaces that can't be sampled");

    Reserve(baked.points, size_t(mesh->GetControlPointsCount()));
    baked.points.assign(mesh->GetControlPoints(), mesh->GetControlPoints() + mesh->GetControlPointsCount());
    std::optional<KSkinDeformation> skin;
    if (mDeformation == eDeformed)
        ComputeShapeDeformation(*mesh, baked.points.data());
    if (mDeformation != eUndeformed && mesh->GetDeformerCount(KNyxDeformer::eSkin) > 0)
        skin.emplace(KNyxXMatrix(node.GetGlobalFromDefaultTake()), *mesh);
    KNyxXMatrix pivot;
    const KNyxXMatrix geometric(node.GetGeometricTranslation(KNyxNode::eSourceSet),
                                node.GetGeometricRotation(KNyxNode::eSourceSet),
                                node.GetGeometricScaling(KNyxNode::eSourceSet));
    const KNyxXMatrix ownPlace = geometric * geometry->GetPivot(pivot);
    const KPlacement placement(ownPlace, skin ? &*skin : nullptr, matrix);
    std::vector<int> lostPoints; // have no place, and stay for the numbers of the others
    for (size_t i = 0; i < baked.points.size(); ++i) {
        KNyxVector4& point = baked.points[i];
        point = placement.Move(int(i), point);
        if (!std::isfinite(point[0] + point[1] + point[2])) {
            point = {0, 0, 0};
            lostPoints.push_back(int(i));
        }
    }

    const KNormals normals(*mesh, placement, baked);
    KLooks looks(*mesh, node, baked);
    if (mPrefersFirstMaterial)
        looks.PreferFirstMaterial();
    if (const int leftOut = AddPolygons(*mesh, mMostCorners, normals, looks, lostPoints, baked))
        mMessage += KString("Not written: ") + leftOut + " polygon(s) of \"" + node.GetName() +
                    "\" with fewer than three corners or a missing point\n";
    if (KgeMatrixIsRightHanded(ownPlace) != KgeMatrixIsRightHanded(matrix))
        TurnPolygons(baked);
    return true;
}

bool KMeshBaker::GivesPolygons(const KNyxGeometry& geometry)
{
    const Attribute::EAttributeType type = geometry.GetAttributeType();
    return type == Attribute::eMesh || type == Attribute::eNurb || type == Attribute::eNurbsSurface ||
           type == Attribute::ePatch;
}

bool KMeshBaker::HasLook(const KNyxNode& node)
{
    const KNyxGeometry* geometry = KNyxCast<KNyxGeometry>(node.GetNodeAttribute());
    if (!geometry || !GivesPolygons(*geometry))
        return false;
    if (node.GetMaterialCount() > 0)
        return true;
    const KLoadedContent content(*geometry);
    for (int i = 0; const KNyxLayer* layer = geometry->GetLayer(i); ++i) {
        if (!ListTextures(layer->GetDiffuseTextures(), node).empty())
            return true;
    }
    return false;
}

bool KMeshBaker::LeaveOut(const char* kind)
{
    if (mKindsLeftOut.insert(kind).second)
        mMessage += KString("Not written: ") + kind + "\n";
    return false;
}

} // namespace nyxsdk_cm_infra
