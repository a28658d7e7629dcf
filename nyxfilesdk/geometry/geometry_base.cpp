/*
 * Stores the control points of a geometry, fills vector elements such as the normals of its first
 * layer, and writes and reads points and layers as one content. The vector methods reach their
 * element through FindVectors, or through GetOrCreateVectors when it may have to be made.
 * ComputeBBox and assignment hold a KLoadedContent while they read points. ContentWriteTo and
 * ContentReadFrom must keep the same order: points, number of layers, then each layer.
 */
#include "nyxfilesdk/geometry/geometry_base.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/objects/properties/property_table.h"

#include <cfloat>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxGeometryBase)

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxGeometryBase::BBoxMin>, "BBoxMin", &DTDouble3},
    {PropertyMember<&KNyxGeometryBase::BBoxMax>, "BBoxMax", &DTDouble3},
};

bool KNyxGeometryBase::ConstructProperties(bool forceSet)
{
    KNyxLayerContainer::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxGeometryBase& KNyxGeometryBase::operator=(const KNyxGeometryBase& other)
{
    const KLoadedContent content(other);
    // This object's own content is about to be replaced, so it is marked as loaded instead of
    // being read back first.
    if (!ContentIsLoaded()) { // what is stored away must not come back
        SetObjectFlags(eContentLoaded, true);
        ContentIncrementLockCount();
    }
    CopyLayers(&other);
    mControlPoints = other.mControlPoints;
    return *this;
}

KNyxObject* KNyxGeometryBase::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

// Control points

void KNyxGeometryBase::ComputeBBox()
{
    const KLoadedContent content(*this);
    // The limits start the wrong way round so that the first point replaces both. Points (1, 5, 0)
    // and (3, -2, 0) give low (1, -2, 0) and high (3, 5, 0). The fourth component plays no part.
    nyxVectorTemplate3<double> low(FLT_MAX);
    nyxVectorTemplate3<double> high(-FLT_MAX);
    const size_t count = size_t(GetControlPointsCount());
    for (const KNyxVector4& point : std::span(count > 0 ? GetControlPoints() : nullptr, count)) {
        for (int i = 0; i < 3; ++i) {
            low[i] = std::min(low[i], point[i]);
            high[i] = std::max(high[i], point[i]);
        }
    }
    // Without points the limits would still be the wrong way round, so the box becomes zero.
    if (count == 0)
        low = high = 0.0;
    BBoxMin.Set(low);
    BBoxMax.Set(high);
}

void KNyxGeometryBase::InitControlPoints(int count)
{
    // Cleared first, so that no former point survives into the new list.
    mControlPoints.Clear();
    mControlPoints.SetCount(count);
}

void KNyxGeometryBase::InitControlPointGrid(int& uCount, int& vCount)
{
    // Multiplied in 64 bits, because 50000 by 50000 is 2500000000 and doesn't fit an int. Such a
    // grid gets no points, and both counts come back as 0.
    int64_t count = int64_t(uCount) * vCount;
    InitControlPoints(uCount > 0 && vCount > 0 && count <= INT32_MAX ? int(count) : 0);
    // Tests the real count, so a list that couldn't grow also reports an empty grid to the caller.
    if (GetControlPointsCount() == 0)
        uCount = vCount = 0;
}

void KNyxGeometryBase::SetControlPointCount(int count) { mControlPoints.SetCount(count); }

void KNyxGeometryBase::SetControlPointAt(const KNyxVector4& point, int index)
{
    if (index < 0)
        return;
    KNyxVector4 copy = point; // the point may be one of these
    // With 3 points and index 5, the list grows to 5 and Add puts the point at place 5. If growing
    // fails, the count fits neither branch below and nothing is written.
    if (index > mControlPoints.GetCount())
        mControlPoints.SetCount(index);
    if (index < mControlPoints.GetCount())
        mControlPoints[index] = copy;
    else if (index == mControlPoints.GetCount())
        mControlPoints.Add(copy);
}

void KNyxGeometryBase::SetControlPointAt(const KNyxVector4& point, const KNyxVector4& normal, int index,
                                         bool search)
{
    // Without normals the point isn't set either: both are written or neither is.
    if (!FindVectors(KNyxLayerElement::eNormals))
        return;
    const KNyxVector4 copy = normal; // it may be one of the points
    SetControlPointAt(point, index);
    SetControlPointNormalAt(copy, index, search);
}

void KNyxGeometryBase::SetControlPointNormalAt(const KNyxVector4& normal, int index, bool search)
{
    KVectorElement* normals = FindVectors(KNyxLayerElement::eNormals);
    // INT_MAX is refused because the array would need index + 1 entries, which overflows.
    if (!normals || index < 0 || index == INT_MAX)
        return;
    auto setAt = [index](auto& array, auto value) { // a copy: it may be one of the array
        if (index >= array.GetCount())
            array.SetCount(index + 1);
        array.SetAt(index, value);
    };
    if (!normals->UsesIndexArray())
        return setAt(normals->GetDirectArray(), normal);
    // With an index array the normal goes into the direct array and its place there into the index
    // array. Say the direct array holds n0 and n1: setting n1 at 4 with search stores index 1, and
    // without search it adds n1 again and stores 2.
    int place = search ? normals->GetDirectArray().Find(normal) : -1;
    setAt(normals->GetIndexArray(), place < 0 ? normals->GetDirectArray().Add(normal) : place);
}

// Vectors of the first layer

KNyxGeometryBase::KVectorElement* KNyxGeometryBase::FindVectors(ELayerElementType type) const
{
    // Gives null when there is no layer or no such element. The type must be one whose element
    // holds vectors, because the cast isn't checked.
    KNyxLayer* layer = const_cast<KNyxGeometryBase*>(this)->GetLayer(0);
    return layer ? static_cast<KVectorElement*>(layer->GetLayerElementOfType(type)) : nullptr;
}

KNyxGeometryBase::KVectorElement* KNyxGeometryBase::GetOrCreateVectors(ELayerElementType type)
{
    if (GetLayerCount() == 0)
        CreateLayer();
    KVectorElement* vectors = FindVectors(type);
    return vectors ? vectors : static_cast<KVectorElement*>(GetLayer(0)->CreateLayerElementOfType(type));
}

void KNyxGeometryBase::InitVectors(ELayerElementType type, int count)
{
    KVectorElement* vectors = GetOrCreateVectors(type);
    // A count that differs from the number of points means one vector per polygon corner. For a
    // cube with 8 points, 24 gives 24 vectors by polygon vertex, while 8 or 0 gives 8 by control
    // point.
    bool isByPolygonVertex = count >= 1 && count != GetControlPointsCount();
    vectors->SetMappingMode(isByPolygonVertex ? KNyxLayerElement::eByPolygonVertex
                                              : KNyxLayerElement::eByControlPoint);
    // The indexes are cleared while the element still uses them, before the mode turns to direct.
    if (vectors->UsesIndexArray())
        vectors->GetIndexArray().Clear();
    vectors->SetReferenceMode(KNyxLayerElement::eDirect);
    // Going through 0 drops the former vectors instead of keeping them in the resized array.
    vectors->GetDirectArray().SetCount(0);
    vectors->GetDirectArray().SetCount(isByPolygonVertex ? count : GetControlPointsCount());
}

void KNyxGeometryBase::CopyVectors(ELayerElementType type, const KNyxGeometryBase* source)
{
    // A null source, or one without such vectors, leaves the present ones as they are.
    if (const KVectorElement* vectors = source ? source->FindVectors(type) : nullptr)
        *GetOrCreateVectors(type) = *vectors;
}

bool KNyxGeometryBase::GetVectors(ELayerElementType type, KVectorArray** array) const
{
    KVectorElement* vectors = FindVectors(type);
    if (array)
        *array = vectors ? &vectors->GetDirectArray() : nullptr;
    // True needs both a place for the result and vectors to put there; a null argument gives false
    // even when vectors exist.
    return array && *array;
}

bool KNyxGeometryBase::GetIndices(ELayerElementType type, KIndexArray** array) const
{
    KVectorElement* vectors = FindVectors(type);
    // Vectors in direct mode have no indexes in use, so the result is null, as when there are no
    // vectors.
    if (array)
        *array = vectors && vectors->UsesIndexArray() ? &vectors->GetIndexArray() : nullptr;
    return array && *array;
}

KNyxGeometryBase::KVectorArray* KNyxGeometryBase::GetNormals() const
{
    KVectorArray* normals = nullptr;
    GetNormals(&normals);
    return normals;
}

// Content

int KNyxGeometryBase::MemoryUsage() const
{
    // Summed in 64 bits, so large geometries don't overflow before the total is clamped to int.
    int64_t size = (mControlPoints.GetCount() + int64_t(6)) * int64_t(sizeof(KNyxVector4));
    for (int i = 0; i < GetLayerCount(); ++i)
        size += GetLayer(i)->MemoryUsage();
    return ClampToInt(size);
}

void KNyxGeometryBase::ContentClear()
{
    mControlPoints.Clear();
    ClearLayers();
}

bool KNyxGeometryBase::ContentWriteTo(KNyxStream& stream) const
{
    bool isWritten =
        WriteElements(stream, mControlPoints.GetArray(), mControlPoints.GetCount(), sizeof(KNyxVector4)) &&
        WriteNumber(stream, GetLayerCount());
    for (int i = 0; isWritten && i < GetLayerCount(); ++i)
        isWritten = GetLayer(i)->ContentWriteTo(stream);
    return isWritten;
}

bool KNyxGeometryBase::ContentReadFrom(const KNyxStream& stream)
{
    bool isRead = ReadElements(stream, sizeof(KNyxVector4), [this](int count) {
        mControlPoints.SetCount(count);
        // Null tells the reader that there isn't room for all the points.
        return mControlPoints.GetCount() == count ? mControlPoints.GetArray() : nullptr;
    });
    int layerCount = 0;
    isRead = isRead && ReadNumber(stream, layerCount);
    for (int i = 0; isRead && i < layerCount; ++i) {
        // Layers already present are filled again, and new ones are made only when they run out. A
        // failure stops the loop and keeps what was read up to then.
        if (i == GetLayerCount())
            CreateLayer();
        isRead = GetLayer(i)->ContentReadFrom(stream);
    }
    return isRead;
}

} // namespace nyxsdk_cm_infra
