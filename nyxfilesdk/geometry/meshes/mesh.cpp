/*
 * Stores a mesh as polygon records over one flat array of control point indices, and keeps entries
 * for them in the elements of its first layer. Polygons are built by BeginPolygon and then
 * AddPolygon for each corner, or all at once through SetPolygons and TakePolygons. Where indices
 * are wanted, the Init methods have to come before the building calls, because these write an
 * index only if the element already has the fitting mapping. Adding or replacing records drops the
 * topology, which points into them.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"

#include <utility>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxMesh)

using Element = KNyxLayerElement;

// The object

void KNyxMesh::Reset()
{
    ClearPolygons();
    mControlPoints.Clear();
    ClearLayers();
    mSmoothness = {};
    mPreviewDivisionLevels = 0;
}

void KNyxMesh::ClearPolygons()
{
    // The topology goes first, as it points into the records. Layers stay, so their elements can
    // still have entries for the former polygons.
    mTopology.reset();
    mPolygons.Clear();
    mPolygonVertices.Clear();
    mEdges.Clear();
}

KNyxMesh& KNyxMesh::operator=(const KNyxMesh& other)
{
    if (this == &other)
        return *this;
    KNyxGeometry::operator=(other);
    mTopology.reset();
    mPolygons = other.mPolygons;
    mPolygonVertices = other.mPolygonVertices;
    mEdges = other.mEdges;
    mSmoothness = other.mSmoothness;
    mPreviewDivisionLevels = other.mPreviewDivisionLevels;
    return *this;
}

KNyxObject* KNyxMesh::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxMesh::Destruct(bool recursive, bool dependents)
{
    Reset();
    KNyxGeometry::Destruct(recursive, dependents);
}

// Elements of the first layer

namespace
{

/// Sets the index of the newest part, where the element has one for each.
void SetLastIndex(Element* element, Element::EMappingMode mapping, int count, int index)
{
    if (!element || element->GetMappingMode() != mapping || !element->UsesIndexArray())
        return;
    // The count is brought up first, since earlier parts may have left the array short. For the
    // third polygon it becomes 3, and the index goes to place 2.
    element->GetIndexArray().SetCount(count);
    element->GetIndexArray().SetAt(count - 1, index);
}

/// Makes an element use indices, one for each part or a single one for all.
void InitIndices(Element* element, Element::EMappingMode mapping, int count)
{
    element->SetMappingMode(mapping);
    element->GetIndexArray().SetCount(mapping == Element::eAllSame ? 1 : count);
}

// The getters are const but hand out arrays for writing, hence the cast. Without indices the
// caller's pointer becomes null, so no old one is left in it.
bool HandOutIndices(KNyxLayerElementArrayTemplate<int>** array, const Element* element)
{
    if (!array)
        return false;
    bool hasIndices = element && element->UsesIndexArray();
    *array = hasIndices ? &const_cast<Element*>(element)->GetIndexArray() : nullptr;
    return hasIndices;
}

} // namespace

KNyxLayer& KNyxMesh::NeedLayer()
{
    KNyxLayer* layer = GetLayer(0);
    return layer ? *layer : *GetLayer(CreateLayer());
}

KNyxLayerElementMaterial* KNyxMesh::NeedMaterials()
{
    KNyxLayer& layer = NeedLayer();
    if (!layer.GetMaterials())
        layer.SetMaterials(KNyxLayerElementMaterial::Create(this, ""));
    return layer.GetMaterials();
}

KNyxLayerElementTexture* KNyxMesh::NeedTextures(ELayerElementType type)
{
    KNyxLayer& layer = NeedLayer();
    if (!layer.GetTextures(type) && Element::IsTextureChannel(type))
        layer.SetTextures(type, KNyxLayerElementTexture::Create(this, ""));
    return layer.GetTextures(type);
}

KNyxLayerElementUV* KNyxMesh::NeedUVs(ELayerElementType type)
{
    KNyxLayer& layer = NeedLayer();
    if (!layer.GetUVs(type) && Element::IsTextureChannel(type))
        layer.SetUVs(KNyxLayerElementUV::Create(this, ""), type);
    return layer.GetUVs(type);
}

// By polygon gives an index for each, and by control point one for each point. Any other mapping
// falls back to a single index for all. Without control points, the latter of the two keeps the
// former mapping mode and leaves the array empty.
void KNyxMesh::InitMaterialIndices(EMappingMode mapping)
{
    Element* materials = NeedMaterials();
    materials->SetReferenceMode(Element::eIndexToDirect);
    materials->GetIndexArray().Clear();
    if (mapping == Element::eByPolygon)
        InitIndices(materials, mapping, mPolygons.GetCount());
    else if (mapping != Element::eByControlPoint)
        InitIndices(materials, Element::eAllSame, 1);
    else if (GetControlPointsCount() > 0)
        InitIndices(materials, mapping, GetControlPointsCount());
}

void KNyxMesh::InitTextureIndices(EMappingMode mapping, ELayerElementType type)
{
    Element* textures = NeedTextures(type);
    if (!textures)
        return;
    textures->SetReferenceMode(Element::eIndexToDirect);
    textures->GetIndexArray().Clear();
    InitIndices(textures, mapping == Element::eByPolygon ? mapping : Element::eAllSame, mPolygons.GetCount());
}

bool KNyxMesh::GetMaterialIndices(KIndexArray** array) const
{
    return HandOutIndices(array, GetLayer(0) ? GetLayer(0)->GetMaterials() : nullptr);
}

bool KNyxMesh::GetTextureIndices(KIndexArray** array, ELayerElementType type) const
{
    return HandOutIndices(array, GetLayer(0) ? GetLayer(0)->GetTextures(type) : nullptr);
}

void KNyxMesh::InitTextureUV(int count, ELayerElementType type)
{
    if (KNyxLayerElementUV* uvs = NeedUVs(type)) {
        uvs->GetDirectArray().Clear();
        uvs->GetDirectArray().SetCount(count);
    }
}

void KNyxMesh::InitTextureUVIndices(EMappingMode mapping, ELayerElementType type)
{
    KNyxLayerElementUV* uvs = NeedUVs(type);
    if (!uvs)
        return;
    uvs->Clear();
    // Only UVs by corner go through indices. By control point or with one for all they are direct,
    // and any other mapping is stored as none.
    bool isByCorner = mapping == Element::eByPolygonVertex;
    bool isKnown = isByCorner || mapping == Element::eByControlPoint || mapping == Element::eAllSame;
    uvs->SetMappingMode(isKnown ? mapping : Element::eNoMapping);
    uvs->SetReferenceMode(isByCorner ? Element::eIndexToDirect : Element::eDirect);
}

bool KNyxMesh::GetTextureUV(KUVArray** array, ELayerElementType type) const
{
    if (!array)
        return false;
    const KNyxLayerElementUV* uvs = GetLayer(0) ? GetLayer(0)->GetUVs(type) : nullptr;
    *array = uvs ? &const_cast<KNyxLayerElementUV*>(uvs)->GetDirectArray() : nullptr;
    return uvs;
}

int KNyxMesh::GetTextureUVCount(ELayerElementType type) const
{
    KUVArray* uvs = nullptr;
    return GetTextureUV(&uvs, type) ? uvs->GetCount() : 0;
}

void KNyxMesh::AddTextureUV(KNyxVector2 uv, ELayerElementType type)
{
    KUVArray* uvs = nullptr;
    if (GetTextureUV(&uvs, type))
        uvs->Add(uv);
}

KNyxMesh::KIndexArray* KNyxMesh::GetUVIndices(ELayerElementType type) const
{
    const KNyxLayerElementUV* uvs = GetLayer(0) ? GetLayer(0)->GetUVs(type) : nullptr;
    // Indices by corner exist only in this combination, so the methods below read -1 or write
    // nothing for any other.
    if (!uvs || uvs->GetMappingMode() != Element::eByPolygonVertex ||
        uvs->GetReferenceMode() != Element::eIndexToDirect)
        return nullptr;
    return &const_cast<KNyxLayerElementUV*>(uvs)->GetIndexArray();
}

int KNyxMesh::GetTextureUVIndex(int polygon, int corner, ELayerElementType type) const
{
    int index = -1;
    const KIndexArray* indices = HasCorner(polygon, corner) ? GetUVIndices(type) : nullptr;
    // Corners of all polygons lie in one row: for a polygon that starts at 4, corner 2 has entry
    // 6. A missing entry gives -1.
    return indices && indices->GetAt(mPolygons[polygon].mIndex + corner, &index) ? index : -1;
}

void KNyxMesh::SetTextureUVIndex(int polygon, int corner, int uvIndex, ELayerElementType type)
{
    KIndexArray* indices = HasCorner(polygon, corner) ? GetUVIndices(type) : nullptr;
    if (!indices)
        return;
    // Entries may lag behind the corners, as AddPolygon writes none for an index of -1.
    if (indices->GetCount() < mPolygonVertices.GetCount())
        indices->SetCount(mPolygonVertices.GetCount());
    indices->SetAt(mPolygons[polygon].mIndex + corner, uvIndex);
}

KArrayTemplate<KNyxMesh::ELayerElementType> KNyxMesh::GetAllChannelUV(int layer) const
{
    return GetLayer(layer) ? GetLayer(layer)->GetUVSetChannels() : KArrayTemplate<ELayerElementType>();
}

int KNyxMesh::GetUVLayerCount() const
{
    int count = 0;
    for (int i = 0; i < GetLayerCount(); ++i)
        count += GetLayer(i)->GetUVSetCount() > 0;
    return count;
}

// Polygons

void KNyxMesh::BeginPolygon(int material, int texture, int group, bool isLegacy)
{
    // The record starts at the present end of the corners with size 0. With 4 corners so far it is
    // {4, 0}, and three calls of AddPolygon make it {4, 3}.
    if (mPolygons.Add({mPolygonVertices.GetCount(), 0, group}) < 0)
        return;
    mTopology.reset();
    // A missing element is only made with the first polygon, since a later one would lack indices
    // for those before. An existing one that maps by polygon also gets -1, so that its entries
    // stay in step.
    bool isNeeded = material != -1 && mPolygons.GetCount() == 1;
    SetLastIndex(isNeeded ? NeedMaterials() : NeedLayer().GetMaterials(), Element::eByPolygon,
                 mPolygons.GetCount(), material);
    if (isLegacy)
        SetLastTexture(kDiffuse, texture);
}

void KNyxMesh::BeginPolygonExt(int material, const int* textures)
{
    BeginPolygon(material, -1, -1, false);
    // The array is indexed by the type itself, so it needs eElementTypeCount entries, and those
    // before the first texture channel are not read.
    for (int type = Element::eFirstTextureChannel; type < Element::eElementTypeCount; ++type)
        SetLastTexture(ELayerElementType(type), textures[type]);
}

void KNyxMesh::SetLastTexture(ELayerElementType type, int texture)
{
    bool isNeeded = texture != -1 && mPolygons.GetCount() == 1;
    SetLastIndex(isNeeded ? NeedTextures(type) : NeedLayer().GetTextures(type), Element::eByPolygon,
                 mPolygons.GetCount(), texture);
}

void KNyxMesh::AddPolygon(int controlPoint, int textureUVIndex)
{
    if (mPolygons.GetCount() == 0 || mPolygonVertices.Add(controlPoint) < 0)
        return;
    mTopology.reset();
    ++mPolygons[mPolygons.GetCount() - 1].mSize;
    // Makes a UV element if there is none, but the index is kept only if that maps by corner
    // through indices.
    if (textureUVIndex != -1 && NeedUVs(kDiffuse)->GetReferenceMode() == Element::eIndexToDirect)
        SetLastIndex(NeedUVs(kDiffuse), Element::eByPolygonVertex, mPolygonVertices.GetCount(),
                     textureUVIndex);
}

void KNyxMesh::ReservePolygonCount(int count)
{
    if (count <= mPolygons.GetCount())
        return;
    mTopology.reset(); // points into the polygons
    mPolygons.Reserve(count);
}

void KNyxMesh::ReservePolygonVertexCount(int count)
{
    if (count > mPolygonVertices.GetCount())
        mPolygonVertices.Reserve(count);
}

void KNyxMesh::SetPolygons(std::span<const int> vertices)
{
    KArrayTemplate<int> copy;
    // TakePolygons changes its array in place, so the caller's corners are copied. More than
    // INT_MAX of them leave the copy empty, and the mesh without polygons.
    if (vertices.size() <= size_t(INT_MAX) && copy.Prepare(int(vertices.size())))
        std::ranges::copy(vertices, copy.begin());
    TakePolygons(std::move(copy));
}

namespace
{

/// The size of all polygons, whose last corners are negative; 0 when they differ.
int FindCommonSize(std::span<const int> corners, int polygonCount)
{
    const size_t size = corners.size() / size_t(polygonCount);
    if (size * size_t(polygonCount) != corners.size())
        return 0;
    int lastCorners = -1;
    // The sign bit survives the & only if each expected last corner is negative. In {0, 1, -3, 3,
    // 4, -6} both are, which gives 3; in {0, 1, 2, -4, 4, -6} the third isn't, which gives 0.
    for (size_t i = size - 1; i < corners.size(); i += size)
        lastCorners &= corners[i];
    return lastCorners < 0 ? int(size) : 0;
}

} // namespace

// A polygon's last corner comes as ~index, which is negative even for 0, as -1. The former
// polygons are gone also when this fails.
bool KNyxMesh::TakePolygons(KArrayTemplate<int> vertices)
{
    ClearPolygons();
    NeedLayer();
    const std::span<int> corners(vertices.begin(), vertices.end());
    if (corners.empty())
        return true;
    if (corners.back() >= 0)
        corners.back() = ~corners.back(); // the last polygon was left open
    const int count = int(std::ranges::count_if(corners, [](int vertex) { return vertex < 0; }));
    if (!mPolygons.Prepare(count))
        return false;

    KNyxPolygonRecord* polygon = mPolygons;
    if (const int size = FindCommonSize(corners, count)) {
        for (int i = 0; i < count; ++i) {
            polygon[i] = {i * size, size};
            int& last = corners[size_t(i) * size_t(size) + size_t(size) - 1];
            last = ~last;
        }
    } else {
        int begin = 0;
        int end = 0;
        // Each negative corner closes a polygon: {0, 1, 2, -4, 3, 2, -6} gives {0, 4} and {4, 3},
        // with -4 turned into 3 and -6 into 5.
        for (int& vertex : corners) {
            ++end;
            if (vertex < 0) {
                vertex = ~vertex;
                *polygon++ = {begin, end - begin};
                begin = end;
            }
        }
    }
    mPolygonVertices = std::move(vertices);
    return true;
}

void KNyxMesh::SetPolygonGroup(int polygon, int group) const
{
    if (!HasPolygon(polygon))
        return;
    const int former = std::exchange(mPolygons[polygon].mGroup, group);
    // Files have the groups in an element. What was the same there stays the same.
    KNyxLayer* layer = const_cast<KNyxMesh*>(this)->GetLayer(0, Element::ePolygonGroups);
    KNyxLayerElementPolygonGroup* element = layer ? layer->GetPolygonGroups() : nullptr;
    int own = 0;
    // With a former group of 2 and a new one of 5, an entry of 2 becomes 5, while an entry of 7
    // differs already and stays.
    if (element && element->GetMappingMode() == Element::eByPolygon &&
        element->GetReferenceMode() == Element::eIndex && element->GetIndexArray().GetAt(polygon, &own) &&
        own == former)
        element->GetIndexArray().SetAt(polygon, group);
}

bool KNyxMesh::IsTriangleMesh() const
{
    // True also for a mesh without polygons.
    return std::ranges::all_of(GetPolygons(), [](auto& polygon) { return polygon.mSize == 3; });
}

} // namespace nyxsdk_cm_infra
