/*
 * Turns a node's mesh or surface into points, normals, texture coordinates and plain polygons for
 * a file. KMeshBaker::Bake creates a KSource, which takes the geometry as a mesh, moves its
 * points, lists the looks with the coordinates they need, and counts the polygons. The polygons
 * come later and in pieces: NextPolygons replaces the corners and polygons at hand, and
 * BakeNormals then adds the normals for them. The source lives on inside the baked mesh, because
 * its placement, normals and looks are needed again for the pieces.
 */
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/ear_clipping.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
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

// A geometry for other formats: points and normals in their place, and plain polygons, each with its look and
// with the texture coordinates that this look needs.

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

/// Turns the points and normals of a geometry into those of a file.
class KPlacement
{
public:
    // Without a skin both matrices become one, so a point needs a single multiplication. The right
    // factor acts first, which is the order that Move follows when a skin stands between the two.
    KPlacement(const KNyxXMatrix& beforeSkin, const KSkinDeformation* skin, const KNyxXMatrix& afterSkin)
        : mFirst(skin ? beforeSkin : afterSkin * beforeSkin), mLast(afterSkin),
          mFirstInverse(InvertScaled(mFirst)), mLastInverse(InvertScaled(mLast)), mSkin(skin)
    {}

    KNyxVector4 Move(int point, const KNyxVector4& position) const
    {
        const KNyxVector4 moved = mFirst.MultT(position);
        return mSkin ? mLast.MultT(mSkin->Move(point, moved)) : moved;
    }
    // Normals go through the transposed inverse, so that they stay at right angles to a surface
    // that is scaled unevenly. With a scaling of (2, 1, 1), the normal (1, 1, 0) becomes (0.5, 1,
    // 0) and the edge (1, -1, 0) becomes (2, -1, 0); their product is still 1 - 1 = 0. The length
    // is put right at the end.
    KNyxVector4 Turn(int point, const KNyxVector4& normal) const
    {
        KNyxVector4 turned = MultTransposed(mFirstInverse, normal);
        if (mSkin)
            turned = MultTransposed(mLastInverse, mSkin->Turn(point, turned));
        const double length = turned.Length();
        // A normal whose length is zero or not finite becomes a zero vector, so that no NaN gets
        // into the list.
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
    // Holds both arguments by reference, so the mesh and the placement must outlive it. Until Load
    // is called it has no normals, and Find gives -1 for each corner.
    KNormals(const KNyxMesh& mesh, const KPlacement& placement) : mMesh(mesh), mPlacement(placement) {}

    /// The points are those that shapes have moved.
    void Load(const KNyxVector4* points)
    {
        const KNyxLayer* layer = mMesh.GetLayer(0, Element::eNormals);
        const KNyxLayerElementNormal* element = layer ? layer->GetNormals() : nullptr;
        if (!element || element->GetDirectArray().GetCount() <= 0) {
            mOfCorners = KNyxGeometryConverter::ComputeNormalsFromSmoothing(mMesh, points);
            return;
        }
        mValues.emplace(element->GetDirectArray());
        mEntries.emplace(mMesh, *element, int(mValues->size()));
        // One normal for each point holds only while the points are the mesh's own array. This
        // compares addresses, not values, so the caller must pass that very array when shapes
        // change nothing.
        mIsByPoint =
            element->GetMappingMode() == Element::eByControlPoint && points == mMesh.GetControlPoints();
        if (points != mMesh.GetControlPoints())
            TurnWithShapes(points);
    }

    bool HasAny() const { return mEntries || !mOfCorners.empty(); }
    bool IsByPoint() const { return mIsByPoint; }
    /// Bakes the normals of these polygons of the mesh, or all where each point has one.
    void Bake(int polygon, int end, std::vector<KNyxVector4>& normals) const
    {
        // Normals that are there already belong to the polygons at hand or to all points, because
        // FillPiece clears the list where they go by corner. A second call thus adds nothing.
        if (!HasAny() || !normals.empty())
            return;
        auto add = [&](int point, int entry) {
            normals.push_back(entry < 0 ? KNyxVector4(0, 0, 0, 0)
                                        : mPlacement.Turn(point, (*mValues)[size_t(entry)]));
        };
        if (mIsByPoint) {
            const int count = mMesh.GetControlPointsCount();
            Reserve(normals, size_t(count));
            for (int point = 0; point < count; ++point)
                add(point, mEntries->FindForPart(point));
            return;
        }
        // Left-out polygons and corners without a normal take their places too, or the numbers
        // that Find works out would shift.
        for (; polygon < end; ++polygon) {
            const int first = mMesh.GetPolygonIndex(polygon);
            for (int vertex = first; vertex < first + mMesh.GetPolygonSize(polygon); ++vertex) {
                const int point = mMesh.GetPolygonVertices()[vertex];
                if (mOfCorners.empty())
                    add(point, mEntries->Find(polygon, vertex));
                else
                    normals.push_back(mPlacement.Turn(point, mOfCorners[size_t(vertex)]));
            }
        }
    }
    /// The first vertex is that of the first polygon at hand.
    int Find(int polygon, int vertex, int firstVertex, int point) const
    {
        const bool hasNormal = mEntries ? mEntries->Find(polygon, vertex) >= 0 : !mOfCorners.empty();
        // In a piece that begins at vertex 300, the corner with vertex 307 has normal 7. This
        // counts on the polygons standing one behind the other in the vertex list.
        return !hasNormal ? -1 : mIsByPoint ? point : vertex - firstVertex;
    }

private:
    void TurnWithShapes(const KNyxVector4* points)
    {
        // Spreads the stored normals over the corners and turns them there, since polygons that
        // meet in a point may turn differently. Bake prefers mOfCorners from then on, while Find
        // still asks mEntries whether a corner has a normal at all.
        mOfCorners.resize(size_t(mMesh.GetPolygonVertexCount()));
        for (int i = 0; const KNyxPolygonRecord& polygon : mMesh.GetPolygons()) {
            for (int vertex = polygon.mIndex; vertex < polygon.mIndex + polygon.mSize; ++vertex) {
                if (const int entry = mEntries->Find(i, vertex); entry >= 0)
                    mOfCorners[size_t(vertex)] = (*mValues)[size_t(entry)];
            }
            ++i;
        }
        TurnWithPolygons(mMesh, points, mOfCorners);
    }

    const KNyxMesh& mMesh;
    const KPlacement& mPlacement;
    std::optional<KNyxLockedArray<const KNyxVector4>> mValues;
    std::optional<KCornerEntries> mEntries;
    std::vector<KNyxVector4>
        mOfCorners; // of a mesh that tells smooth edges in place of normals, or has shapes
    bool mIsByPoint = false;
};

// ---- Materials, textures and their coordinates

/// Tells which of the given materials or textures each polygon has.
template <class T>
class KChoice
{
public:
    /// Without an element, and where an element for all polygons names no object, the last object holds.
    KChoice(const KNyxMesh& mesh, const Element* element, std::vector<T*> objects)
        : mObjects(std::move(objects))
    {
        if (mObjects.empty())
            return;
        if (element)
            mEntries.emplace(mesh, *element, int(mObjects.size()));
        // Here mForAll stays null, so a polygon without a valid entry has no object rather than
        // the last one.
        if (element && element->GetMappingMode() != Element::eAllSame)
            return;
        const int entry = element ? mEntries->FindForPart(0) : -1;
        // An object that has left the node leaves an index above all others.
        const bool hasLeft = entry < 0 && element && element->UsesIndexArray() &&
                             element->GetIndexArray().GetAt(0) >= int(mObjects.size());
        mIsNamedForAll = entry >= 0 || hasLeft;
        // With two objects, index 1 gives the second one, index 5 gives null because its object
        // has left, and a negative index gives the last one.
        mForAll = entry >= 0 ? mObjects[size_t(entry)] : hasLeft ? nullptr : mObjects.back();
        mEntries.reset();
    }

    /// Lets all polygons have the first object instead of the last one, where no element names any.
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

/// The textures for which the element's entries stand.
std::vector<KNyxTexture*> ListTextures(const KNyxLayerElementTexture* element, const KNyxNode& node)
{
    if (!element)
        return {};
    // An element without values of its own counts in the textures connected to the node, so their
    // order there decides what an index means.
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
    /// Adds the look of a polygon to the baked mesh, if it is new, and returns its number.
    int Add(int polygon, int firstVertex, KBakedMesh& baked)
    {
        // Where neither materials nor textures vary by polygon, the first look found holds for the
        // whole mesh and no more lookups are made.
        return mAreByPolygon || mLastNumber < 0 ? Find(polygon, firstVertex, baked) : mLastNumber;
    }
    /// Null for none.
    const KUVSet* GetUVs(int look) const { return mUVsOfLooks[size_t(look)]; }
    /// A mesh without polygons still has the look that would hold for all.
    void FinishEmptyMesh(KBakedMesh& baked);

private:
    using KKey = std::tuple<KNyxSurfaceMaterial*, KNyxTexture*, KNyxTexture*>;

    int Find(int polygon, int firstVertex, KBakedMesh& baked);
    void AddLook(const KKey& key, KBakedMesh& baked);
    const KUVSet* AddUVs(const KNyxTexture* texture, KBakedMesh& baked);

    const KNyxMesh& mMesh;
    std::optional<KChoice<KNyxSurfaceMaterial>> mMaterials;
    std::deque<KChoice<KNyxTexture>> mTextureLayers;
    bool mAreByPolygon = false;
    std::map<KKey, int> mNumbers;
    KKey mLastKey;
    int mLastNumber = -1;
    std::vector<const KNyxLayerElementUV*> mAllUVs; // those of the diffuse channel first
    // A map, because mUVsOfLooks points at its values, and these stay where they are when more are
    // added.
    std::map<const KNyxLayerElementUV*, KUVSet> mUsedUVs;
    std::vector<const KUVSet*> mUVsOfLooks;
};

KLooks::KLooks(const KNyxMesh& mesh, const KNyxNode& node, KBakedMesh& baked) : mMesh(mesh)
{
    const KNyxLayerElementMaterial* element = FindMaterials(mesh);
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
    mAreByPolygon = mMaterials->IsByPolygon() || baked.hasTexturesByPolygon;
}

int KLooks::Find(int polygon, int firstVertex, KBakedMesh& baked)
{
    KKey key(mMaterials->Find(polygon, firstVertex), nullptr, nullptr);
    auto& [material, bottom, second] = key;
    // Goes from the lowest layer up and stops at the second texture. A layer that has none for
    // this polygon is passed over: three layers that give none, A and B make A the bottom and B
    // the second.
    for (auto layer = mTextureLayers.begin(); layer != mTextureLayers.end() && !second; ++layer) {
        auto& next = bottom ? second : bottom;
        next = layer->Find(polygon, firstVertex);
    }
    if (mLastNumber >= 0 && key == mLastKey)
        return mLastNumber;
    // The size of the list is the number that a new look will get, because AddLook appends exactly
    // one.
    const auto [place, isNew] = mNumbers.try_emplace(key, int(baked.looks.size()));
    if (isNew)
        AddLook(key, baked);
    mLastKey = key;
    mLastNumber = place->second;
    return mLastNumber;
}

void KLooks::AddLook(const KKey& key, KBakedMesh& baked)
{
    const auto [material, bottom, second] = key;
    KBakedMesh::KLook look{material, {bottom, second}};
    // Textures of materials count only where no layer has any. They need no place in the key,
    // since the material determines them.
    if (mTextureLayers.empty() && material) {
        const std::vector<KNyxTexture*> textures =
            GetTexturesOf(material->FindProperty(GetMainChannel(*material)));
        std::copy_n(textures.begin(), std::min(textures.size(), std::size(look.textures)), look.textures);
        baked.hasTexturesByPolygon |=
            !textures.empty() && mMaterials->IsByPolygon() && mMesh.GetPolygonCount() > 1;
    }
    baked.looks.push_back(look);
    mUVsOfLooks.push_back(AddUVs(look.textures[0], baked));
}

const KLooks::KUVSet* KLooks::AddUVs(const KNyxTexture* texture, KBakedMesh& baked)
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
        baked.uvMapping = set->GetMappingMode();
        Reserve(baked.uvs, values.size());
    }
    KUVSet& used = mUsedUVs.try_emplace(set, mMesh, *set, int(values.size())).first->second;
    // Taken before the values are added: after a first set of 24 values the next begins at 24, and
    // its entry 5 becomes index 29. Sets are added whole, so entries need no renumbering.
    used.first = int(baked.uvs.size());
    std::ranges::transform(values, std::back_inserter(baked.uvs), [](const KNyxVector2& uv) {
        // One test of the sum finds an infinity or NaN in either part. The value is replaced and
        // not dropped, to keep the indices valid.
        return std::isfinite(uv[0] + uv[1]) ? uv : KNyxVector2(0, 0);
    });
    return &used;
}

void KLooks::FinishEmptyMesh(KBakedMesh& baked)
{
    // Where looks vary by polygon there is no polygon to take one from, so just the coordinates
    // are added. Otherwise Add reads the choice for all, and polygon 0 need not exist.
    if (mMaterials->IsByPolygon() || baked.hasTexturesByPolygon)
        AddUVs(nullptr, baked);
    else
        Add(0, 0, baked);
}

// Gives string literals, which is what LeaveOut needs: its set keeps views of them and not copies.
const char* GetUnwrittenKind(Attribute::EAttributeType type)
{
    switch (type) {
    case Attribute::eTrimNurbsSurface:
        return "trimmed surfaces";
    case Attribute::eSubdiv:
        return "subdivision surfaces";
    case Attribute::eNurbsCurve:
    case Attribute::eBoundary:
        return "curves";
    default:
        return "geometry of other kinds";
    }
}

} // namespace

// ---- Polygons

/// Has the mesh at hand for as long as its polygons are asked for.
class KBakedMesh::KSource
{
public:
    KSource(KNyxGeometry& geometry, const KMeshBaker::KSettings& settings)
        : mSettings(settings), mContent(geometry), mMesh(mScratch.GetMesh(geometry))
    {}

    /// Null for a surface that can't be sampled.
    const KNyxMesh* GetMesh() const { return mMesh; }
    /// Fills in all but the polygons. Returns the count of those that are left out.
    int Bake(KNyxNode& node, const KNyxXMatrix& matrix, KBakedMesh& baked);
    bool NextPolygons(KBakedMesh& baked);
    bool HasPolygonsAtAllPoints() const;
    void BakeNormals(KBakedMesh& baked) const { mNormals->Bake(mFirst, mEnd, baked.normals); }

private:
    /// Whether it has three corners and all its points.
    bool IsWhole(const KNyxPolygonRecord& polygon) const;
    bool IsLeftOut(const KNyxPolygonRecord& polygon) const { return !mAreAllWhole && !IsWhole(polygon); }
    /// How many triangles it is cut into; 0 for one that stays as it is.
    int CountTriangles(const KNyxPolygonRecord& polygon) const
    {
        return polygon.mSize > mSettings.mostCorners ? polygon.mSize - 2 : 0;
    }
    void FillPiece(KBakedMesh& baked);

    const KMeshBaker::KSettings mSettings;
    const KLoadedContent mContent;
    KScratchGeometries mScratch;
    const KNyxMesh* mMesh;
    // The placement points to the skin, and the normals refer to the placement. Bake therefore
    // fills these in the order in which they stand, and the source must stay at one address.
    std::optional<KSkinDeformation> mSkin;
    std::optional<KPlacement> mPlacement;
    std::optional<KNormals> mNormals;
    std::optional<KLooks> mLooks;
    std::vector<int> mLostPoints; // have no place, and stay for the numbers of the others; sorted
    bool mAreAllWhole = false;
    bool mIsMirrored = false;
    KEarClipper mClipper;
    int mFirst = 0, mEnd = 0; // the polygons of the mesh that are at hand
    size_t mGivenCount = 0;
};

int KBakedMesh::KSource::Bake(KNyxNode& node, const KNyxXMatrix& matrix, KBakedMesh& baked)
{
    const int pointCount = mMesh->GetControlPointsCount();
    const KNyxVector4* points = mMesh->GetControlPoints();
    std::vector<KNyxVector4> shapedPoints;
    if (mSettings.deformation == KMeshBaker::eDeformed && mMesh->GetShapeCount() > 0) {
        shapedPoints.assign(points, points + pointCount);
        ComputeShapeDeformation(*mMesh, shapedPoints.data());
        // If the shapes move nothing, the mesh's own array stays in use, which lets KNormals keep
        // one normal for each point.
        if (!std::ranges::equal(shapedPoints, std::span(points, shapedPoints.size())))
            points = shapedPoints.data();
    }
    if (mSettings.deformation != KMeshBaker::eUndeformed && mMesh->GetDeformerCount(KNyxDeformer::eSkin) > 0)
        mSkin.emplace(KNyxXMatrix(node.GetGlobalFromDefaultTake()), *mMesh);
    KNyxXMatrix pivot;
    const KNyxXMatrix geometric(node.GetGeometricTranslation(KNyxNode::eSourceSet),
                                node.GetGeometricRotation(KNyxNode::eSourceSet),
                                node.GetGeometricScaling(KNyxNode::eSourceSet));
    const KNyxXMatrix ownPlace = geometric * node.GetGeometry()->GetPivot(pivot);
    // Two mirrorings cancel each other, so only differing handedness counts. A geometric scaling
    // of (-1, 1, 1) under a matrix without mirroring turns the winding around; if the matrix
    // mirrors as well, it stays.
    mIsMirrored = KgeMatrixIsRightHanded(ownPlace) != KgeMatrixIsRightHanded(matrix);
    mPlacement.emplace(ownPlace, mSkin ? &*mSkin : nullptr, matrix);
    Reserve(baked.points, size_t(pointCount));
    for (int i = 0; i < pointCount; ++i) {
        KNyxVector4& point = baked.points.emplace_back(mPlacement->Move(i, points[i]));
        if (!std::isfinite(point[0] + point[1] + point[2])) {
            point = {0, 0, 0};
            mLostPoints.push_back(i);
        }
    }

    mNormals.emplace(*mMesh, *mPlacement);
    if (mSettings.hasNormals)
        mNormals->Load(points);
    baked.hasNormalsByPoint = mNormals->IsByPoint();
    mLooks.emplace(*mMesh, node, baked);
    // Has to come before the first Add, which fixes the look that a mesh without choices by
    // polygon keeps.
    if (mSettings.prefersFirstMaterial)
        mLooks->PreferFirstMaterial();
    int leftOut = 0;
    // Goes over all polygons before any is handed out, so that looks, coordinates and the total
    // count are complete before the first piece. With a limit of 4 corners, a triangle, a quad and
    // a hexagon count as 1 + 1 + 4 = 6.
    for (int i = 0; const KNyxPolygonRecord& polygon : mMesh->GetPolygons()) {
        if (IsWhole(polygon)) {
            mLooks->Add(i, polygon.mIndex, baked);
            baked.polygonCount += size_t(std::max(CountTriangles(polygon), 1));
        } else {
            ++leftOut;
        }
        ++i;
    }
    mAreAllWhole = leftOut == 0;
    if (baked.polygonCount == 0)
        mLooks->FinishEmptyMesh(baked);
    return leftOut;
}

bool KBakedMesh::KSource::IsWhole(const KNyxPolygonRecord& polygon) const
{
    if (polygon.mSize < 3)
        return false;
    const std::span points(mMesh->GetPolygonVertices() + polygon.mIndex, size_t(polygon.mSize));
    // As unsigned, a negative index becomes a huge one: -1 turns into 4294967295. The one
    // comparison with the point count thus finds indices that are too low as well as too high.
    unsigned highest = 0;
    for (const int point : points)
        highest = std::max(highest, unsigned(point));
    return highest < unsigned(mMesh->GetControlPointsCount()) &&
           (mLostPoints.empty() || std::ranges::none_of(points, [this](int point) {
                return std::ranges::binary_search(mLostPoints, point);
            }));
}

bool KBakedMesh::KSource::NextPolygons(KBakedMesh& baked)
{
    if (mGivenCount == baked.polygonCount) {
        mGivenCount = 0;
        return false;
    }
    // A mesh of one piece is filled once and used again in later rounds. One of 150000 triangles
    // comes as 65536, 65536 and 18928, and then the call gives false.
    if (baked.polygons.size() < baked.polygonCount) // else all are at hand
        FillPiece(baked);
    mGivenCount += baked.polygons.size();
    return true;
}

void KBakedMesh::KSource::FillPiece(KBakedMesh& baked)
{
    if (!baked.hasNormalsByPoint)
        baked.normals.clear();
    const std::span records = mMesh->GetPolygons();
    const int* points = mMesh->GetPolygonVertices();
    size_t polygonCount = 0, cornerCount = 0;
    mFirst = mGivenCount > 0 ? mEnd : 0;
    // Counts first, so that both lists get their final size before pointers into them are used.
    // The limit is tested between polygons: with 65535 counted, a decagon cut into 8 triangles
    // still goes in, for 65543 in all.
    for (mEnd = mFirst; mEnd < int(records.size()) && polygonCount < kPieceSize; ++mEnd) {
        const KNyxPolygonRecord& record = records[size_t(mEnd)];
        if (IsLeftOut(record))
            continue;
        const int triangles = CountTriangles(record);
        polygonCount += size_t(std::max(triangles, 1));
        cornerCount += triangles > 0 ? 3 * size_t(triangles) : size_t(record.mSize);
    }
    baked.polygons.resize(polygonCount);
    baked.corners.resize(cornerCount);

    KPolygon* nextPolygon = baked.polygons.data();
    KCorner* nextCorner = baked.corners.data();
    // Taken from the first polygon of the range even if that one is left out, because the normals
    // are counted from there too.
    const int firstVertex = records[size_t(mFirst)].mIndex;
    for (int i = mFirst; i < mEnd; ++i) {
        const KNyxPolygonRecord& record = records[size_t(i)];
        if (IsLeftOut(record))
            continue;
        const int look = mLooks->Add(i, record.mIndex, baked);
        const KLooks::KUVSet* uvs = mLooks->GetUVs(look);
        const bool isShaded = uvs || mNormals->HasAny();
        // Writes one polygon, whole or a triangle. getCorner turns its corners into those of the
        // mesh's polygon, so a triangle takes its normals and coordinates from the original
        // vertices.
        auto add = [&](int size, auto getCorner) {
            KCorner* const first = nextCorner;
            *nextPolygon++ = {size_t(first - baked.corners.data()), size, look};
            for (int j = 0; j < size; ++j) {
                const int vertex = record.mIndex + getCorner(j), point = points[vertex];
                *nextCorner = {point, -1, -1};
                if (isShaded) {
                    const int uv = uvs ? uvs->Find(i, vertex) : -1;
                    nextCorner->normal = mNormals->Find(i, vertex, firstVertex, point);
                    nextCorner->uv = uv < 0 ? -1 : uvs->first + uv;
                }
                ++nextCorner;
            }
            // The first corner stays and the others swap ends: 0 1 2 3 becomes 0 3 2 1. Each
            // corner takes its normal and coordinates along.
            if (mIsMirrored) // it would show its back
                std::reverse(first + 1, nextCorner);
        };
        if (CountTriangles(record) == 0) {
            add(record.mSize, [](int corner) { return corner; });
            continue;
        }
        // The clipper's list holds three corners for each triangle. It has to give as many
        // triangles as CountTriangles says, since the lists were sized by that.
        for (std::span<const int> rest = mClipper.Cut(*mMesh, i); !rest.empty(); rest = rest.subspan(3))
            add(3, [&](int corner) { return rest[size_t(corner)]; });
    }
}

bool KBakedMesh::KSource::HasPolygonsAtAllPoints() const
{
    std::vector<char> hasPolygon(size_t(mMesh->GetControlPointsCount()));
    const int* points = mMesh->GetPolygonVertices();
    for (const KNyxPolygonRecord& record : mMesh->GetPolygons()) {
        // For a left-out polygon the loop starts at its end, so its points don't count as used.
        // Its indices may be out of range and must not be looked up.
        for (int i = IsLeftOut(record) ? record.mSize : 0; i < record.mSize; ++i)
            hasPolygon[size_t(points[record.mIndex + i])] = true;
    }
    return std::ranges::find(hasPolygon, false) == hasPolygon.end();
}

bool KBakedMesh::HasPolygonsAtAllPoints() const { return !source || source->HasPolygonsAtAllPoints(); }
// The place in the round is kept in the source, so copies of a baked mesh that share it also move
// on together.
bool KBakedMesh::NextPolygons() { return source && source->NextPolygons(*this); }

void KBakedMesh::BakeNormals()
{
    if (source)
        source->BakeNormals(*this);
}

// ---- The baker

bool KMeshBaker::Bake(KNyxNode& node, KNyxXMatrix matrix, KBakedMesh& baked)
{
    baked = {};
    KNyxGeometry* geometry = KNyxCast<KNyxGeometry>(node.GetNodeAttribute());
    if (!geometry)
        return false;
    if (!GivesPolygons(*geometry))
        return LeaveOut(GetUnwrittenKind(geometry->GetAttributeType()));
    baked.source = std::make_shared<KBakedMesh::KSource>(*geometry, mSettings);
    if (!baked.source->GetMesh())
        return LeaveOut("surfaces that can't be sampled");

    // Left-out polygons are reported but don't make the node fail, even if none remain.
    if (const int leftOut = baked.source->Bake(node, matrix, baked))
        mMessage += KString("Not written: ") + leftOut + " polygon(s) of \"" + node.GetName() +
                    "\" with fewer than three corners or a missing point\n";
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
    // The layers are read while the content is loaded, which lasts until the return.
    const KLoadedContent content(*geometry);
    for (int i = 0; const KNyxLayer* layer = geometry->GetLayer(i); ++i) {
        const auto materials = GetShownMaterials(layer->GetMaterials(), node); // of the geometry alone
        if (!ListTextures(layer->GetDiffuseTextures(), node).empty() ||
            std::ranges::any_of(materials, std::identity()))
            return true;
    }
    return false;
}

bool KMeshBaker::LeaveOut(const char* kind)
{
    // insert tells whether the kind is new, so ten curves give one line. The false serves as the
    // result of Bake.
    if (mKindsLeftOut.insert(kind).second)
        mMessage += KString("Not written: ") + kind + "\n";
    return false;
}

} // namespace nyxsdk_cm_infra
