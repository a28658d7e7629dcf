/*
 * Implements the values that layers attach to the parts of a geometry: their ownership, modes,
 * conversion, comparison and form in a stream. An element has a direct array of values and an
 * index array that can refer to them; the mapping mode tells which parts the entries belong to,
 * the reference mode which arrays are in use. SetOwner keeps the owner's list and the element's
 * place in it in agreement. User data is a table whose columns own their arrays, while its direct
 * array merely points to them. Writers and readers go through the fields in the same order, so a
 * change to one needs the same change in the other.
 */
#include "nyxfilesdk/geometry/layers/layer_element.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"

#include <numeric>

namespace nyxsdk_cm_infra
{

namespace
{

size_t GetElementSize(const KNyxLayerElementArray& array)
{
    return size_t(array.GetImplementation()->GetTypeSize());
}

int64_t GetByteCount(const KNyxLayerElementArray& array)
{
    // The product is formed in 64 bits: 100,000,000 values of 32 bytes make 3,200,000,000, more
    // than an int can hold. MemorySize clamps only the final sum.
    return std::max(0, array.GetCount()) * int64_t(GetElementSize(array));
}

bool WriteArray(KNyxStream& stream, const KNyxLayerElementArray& array)
{
    // An array that somebody is writing into can't be read: its values would be lost.
    int count = array.GetCount();
    // Locking changes the state of the array but not its values, hence the cast.
    auto& lockable = const_cast<KNyxLayerElementArray&>(array);
    void* elements = count > 0 ? lockable.GetLocked(KNyxLayerElementArray::eReadLock) : nullptr;
    // An empty array is written as the number 0 and needs no lock. Otherwise a missing lock makes
    // the result false. The result is kept until after the release, so that a failed write gives
    // back the lock too.
    bool isWritten = count == 0 ? WriteNumber(stream, 0)
                                : elements && WriteElements(stream, elements, count, GetElementSize(array));
    lockable.Release(&elements);
    return isWritten;
}

bool ReadArray(const KNyxStream& stream, KNyxLayerElementArray& array)
{
    void* elements = nullptr;
    // The callback provides the memory once the count is known. It gives back a lock it may still
    // hold, resizes, and only then locks, because the pointer must refer to the resized storage.
    // If resizing fails it returns null.
    bool isRead = ReadElements(stream, GetElementSize(array), [&](int count) {
        array.Release(&elements);
        array.Resize(count);
        elements = array.GetStatus() == LockAccessStatus::eSuccess ? array.GetLocked() : nullptr;
        return elements;
    });
    // Ends the lock that the callback left in elements.
    array.Release(&elements);
    return isRead;
}

bool WriteText(KNyxStream& stream, const KString& text)
{
    return WriteElements(stream, text.Buffer(), int(text.GetLen()), 1);
}

/// An empty text leaves the old one.
bool ReadText(const KNyxStream& stream, KString& text)
{
    // The bytes go to a local buffer first, so a failed read leaves the text untouched.
    std::string bytes;
    bool isRead = ReadElements(stream, 1, [&](int count) {
        bytes.resize(size_t(count));
        return bytes.data();
    });
    if (isRead && !bytes.empty())
        text = KString(bytes);
    return isRead;
}

} // namespace

// All elements

void KNyxLayerElement::Init(KNyxLayerContainer* owner, const char* name, const KNyxDataType& type)
{
    mName = name;
    // Only the address is kept, so the type must outlive the element. ConvertDirectToIndexToDirect
    // compares this address, and a copy of the type would not be recognised.
    mType = &type;
    AllocateArrays();
    // The owner comes last, so that the element enters the container's list with its arrays in
    // place.
    SetOwner(owner);
}

void KNyxLayerElement::SetOwner(KNyxLayerContainer* owner)
{
    if (mOwner) {
        // Removes without a search or a shift by moving the last element into the gap. In {a, b,
        // c, d}, removing b takes d off the end and puts it at place 1, giving {a, d, c}. If this
        // element is itself the last, nothing is left to move.
        KNyxLayerElement* last = mOwner->mLayerElements.RemoveLast();
        if (last != this) {
            mOwner->mLayerElements[mPlaceInOwner] = last;
            last->mPlaceInOwner = mPlaceInOwner;
        }
    }
    mPlaceInOwner = owner ? owner->mLayerElements.Add(this) : -1;
    // If the list could not take the element, the owner stays null, so that place and owner agree.
    mOwner = mPlaceInOwner >= 0 ? owner : nullptr;
}

void KNyxLayerElement::Destroy()
{
    // Layers hold plain pointers, and one layer may have the element in several places, so each
    // occurrence becomes null before the element ends.
    for (KNyxLayer* layer : mLayers)
        std::ranges::replace(layer->mElements, this, nullptr);
    SetOwner(nullptr);
    Destruct();
}

bool KNyxLayerElement::ConvertDirectToIndexToDirect()
{
    const bool isAlwaysDirect = mType == &DTLayerElementSmoothing || mType == &DTLayerElementCrease;
    if (mReferenceMode != eDirect || isAlwaysDirect)
        return false;
    int count = mDirectArray->GetCount();
    // The direct array of user data has one entry per column, not per value, so the longest column
    // decides: columns of 10 and 4 values need 10 indices, not 2. Columns without an array report
    // -1, which the maximum ignores.
    if (const auto* table = dynamic_cast<const KNyxLayerElementUserData*>(this)) {
        count = 0;
        for (int i = 0; i < table->GetDirectArrayCount(); ++i)
            count = std::max(count, table->GetArrayCount(i));
    }
    SetReferenceMode(eIndexToDirect);
    mIndexArray->Resize(count);
    KNyxLockedArray<int> indices(*mIndexArray);
    // Index i refers to value i, so each part keeps the value it had.
    std::iota(indices.begin(), indices.end(), 0);
    return true;
}

bool KNyxLayerElement::Clear()
{
    mDirectArray->Clear();
    bool isCleared = mDirectArray->GetStatus() == LockAccessStatus::eSuccess;
    mIndexArray->Clear();
    // True if at least one array could be cleared; it doesn't mean that both are empty.
    return isCleared || mIndexArray->GetStatus() == LockAccessStatus::eSuccess;
}

// Returns 1 when the indices were remapped or nothing had to be done, -1 when this conversion
// isn't supported, and 0 when it failed for want of a mesh or in the array. The one real
// conversion goes from eByPolygon to eByPolygonVertex.
int KNyxLayerElement::RemapIndexTo(EMappingMode mapping)
{
    if (!UsesIndexArray())
        return -1;
    // The cast to unsigned turns negative modes into large numbers, so one comparison covers both
    // ends of the range.
    if (mapping == mMappingMode || unsigned(mMappingMode) > eAllSame)
        return 1;
    if (mMappingMode != eByPolygon)
        return -1;
    const KNyxMesh* mesh = KNyxCast<KNyxMesh>(mOwner);
    if (!mesh)
        return 0;
    if (mapping != eByPolygonVertex)
        return unsigned(mapping) > eAllSame ? 1 : -1;

    // Holds the polygon of each corner. Polygons with 3 and 4 corners give {0, 0, 0, 1, 1, 1, 1},
    // and Gather then turns the indices {5, 7} into {5, 5, 5, 7, 7, 7, 7}. If there are fewer
    // indices than polygons, the polygons behind the last index add no corners.
    std::vector<int> polygonOfCorner;
    for (int i = 0, count = std::min(mIndexArray->GetCount(), mesh->GetPolygonCount()); i < count; ++i)
        polygonOfCorner.insert(polygonOfCorner.end(), size_t(mesh->GetPolygonSize(i)), i);
    if (!mIndexArray->Gather(*mIndexArray, polygonOfCorner))
        return 0;
    // The mode changes only after Gather succeeded, so that it fits the length of the index array.
    mMappingMode = mapping;
    return 1;
}

void KNyxLayerElement::Rearrange(std::span<const int> sources)
{
    // With an index array only the indices move; the values they refer to stay where they are.
    KNyxLayerElementArray& array = UsesIndexArray() ? *mIndexArray : *mDirectArray;
    // Has to be read before Gather, which changes the length.
    const int formerCount = array.GetCount();
    if (!array.Gather(array, sources) || !UsesIndexArray() ||
        (mMappingMode != eByEdge && mMappingMode != eByPolygon))
        return;
    // New edges, and polygons behind the last index, have no value, not the first one.
    KNyxLockedArray<int> indices(*mIndexArray);
    // Gather fills in 0 where there is no source, and as an index that would mean the first value.
    // With former indices {4, 6} and sources {1, 5, 0}, Gather gives {6, 0, 4}, and this loop
    // makes it {6, -1, 4}. The casts also catch negative sources.
    for (size_t i = 0; i < indices.size(); ++i)
        indices[i] = unsigned(sources[i]) < unsigned(formerCount) ? indices[i] : -1;
}

int KNyxLayerElement::MemorySize() const
{
    return ClampToInt(GetByteCount(*mDirectArray) + GetByteCount(*mIndexArray));
}

bool KNyxLayerElement::ContentWriteTo(KNyxStream& stream) const
{
    return WriteArray(stream, *mDirectArray) && WriteIndicesAndModes(stream);
}

bool KNyxLayerElement::ContentReadFrom(const KNyxStream& stream)
{
    if (mDirectArray->GetValueType() != eReference)
        return ReadArray(stream, *mDirectArray) && ReadIndicesAndModes(stream);

    // The direct array follows the pointers that it gets, so they are checked before.
    KNyxLayerElementArrayTemplate<void*> references;
    if (!ReadArray(stream, references))
        return false;
    // The lock is a temporary that ends with this statement, before CopyFrom reads the array.
    DropLostReferences(KNyxLockedArray<void*>(references));
    return mDirectArray->CopyFrom(references) && ReadIndicesAndModes(stream);
}

bool KNyxLayerElement::WriteIndicesAndModes(KNyxStream& stream) const
{
    return WriteArray(stream, *mIndexArray) && WriteNumber(stream, int(mMappingMode)) &&
           WriteNumber(stream, int(mReferenceMode)) && WriteText(stream, mName);
}

bool KNyxLayerElement::ReadIndicesAndModes(const KNyxStream& stream)
{
    int mapping = 0;
    int reference = 0;
    if (!ReadArray(stream, *mIndexArray) || !ReadNumber(stream, mapping) || !ReadNumber(stream, reference))
        return false;
    // Both numbers were read into locals first, so the modes change together or not at all.
    mMappingMode = EMappingMode(mapping);
    mReferenceMode = EReferenceMode(reference);
    return ReadText(stream, mName);
}

bool KNyxLayerElement::operator==(const KNyxLayerElement& other) const
{
    // Values are not compared here; HasSameArrays does that.
    return mName == other.mName && mMappingMode == other.mMappingMode &&
           mReferenceMode == other.mReferenceMode;
}

KNyxLayerElement& KNyxLayerElement::operator=(const KNyxLayerElement& other)
{
    // The name isn't copied, so an element can still differ from the one assigned to it.
    mMappingMode = other.mMappingMode;
    mReferenceMode = other.mReferenceMode;
    return *this;
}

bool KNyxLayerElement::HasSameArrays(const KNyxLayerElement& other) const
{
    // The mode of the other element decides which arrays matter, so swapping the two can change
    // the result.
    return (!other.UsesDirectArray() || mDirectArray->IsEqual(*other.mDirectArray)) &&
           (!other.UsesIndexArray() || mIndexArray->IsEqual(*other.mIndexArray));
}

void KNyxLayerElement::CopyArraysFrom(const KNyxLayerElement& other)
{
    if (other.UsesIndexArray())
        mIndexArray->CopyFrom(*other.mIndexArray);
    // CopyOrigin runs only when the direct values were really copied. An array that the other
    // element doesn't use keeps its old contents here.
    if (other.UsesDirectArray() && mDirectArray->CopyFrom(*other.mDirectArray))
        CopyOrigin(other);
    KNyxLayerElement::operator=(other);
}

// The classes

#define NYX_LAYER_ELEMENT_CREATE(Class, type)                                                                \
    Class* Class::Create(KNyxLayerContainer* owner, const char* name)                                        \
    {                                                                                                        \
        return New<Class>(owner, name, type);                                                                \
    }

// clang-format off
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementNormal,       DTLayerElementNormal)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementBinormal,     DTLayerElementBinormal)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementTangent,      DTLayerElementTangent)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementMaterial,     DTLayerElementMaterial)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementPolygonGroup, DTLayerElementPolygonGroup)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementUV,           DTLayerElementUV)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementVertexColor,  DTLayerElementVertexColor)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementSmoothing,    DTLayerElementSmoothing)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementCrease,       DTLayerElementCrease)
NYX_LAYER_ELEMENT_CREATE(KNyxLayerElementVisibility,   DTLayerElementVisibility)
// clang-format on

KNyxLayerElementTexture* KNyxLayerElementTexture::Create(KNyxLayerContainer* owner, const char* name)
{
    auto* element = New<KNyxLayerElementTexture>(owner, name, DTLayerElementTexture);
    // Unlike the classes made by the macro above, textures get their reference mode here, so
    // indices are in use from the start.
    element->SetReferenceMode(eIndexToDirect);
    return element;
}

void KNyxLayerElementTexture::SetAlpha(double alpha) { mAlpha = std::clamp(alpha, 0.0, 1.0); }

int KNyxLayerElementTexture::MemorySize() const
{
    // Widened before the addition, because the base result may already be the largest int.
    return ClampToInt(int64_t(KNyxLayerElement::MemorySize()) + int(sizeof(mBlendMode) + sizeof(mAlpha)));
}

bool KNyxLayerElementTexture::ContentWriteTo(KNyxStream& stream) const
{
    return KNyxLayerElement::ContentWriteTo(stream) && WriteNumber(stream, mBlendMode) &&
           WriteNumber(stream, mAlpha);
}

bool KNyxLayerElementTexture::ContentReadFrom(const KNyxStream& stream)
{
    return KNyxLayerElement::ContentReadFrom(stream) && ReadNumber(stream, mBlendMode) &&
           ReadNumber(stream, mAlpha);
}

// User data

namespace
{

/// Null for a type that columns can't have.
KNyxLayerElementArray* NewColumn(ENyxType type)
{
    switch (type) {
    case eBool:
        return new KNyxLayerElementArrayTemplate<bool>;
    case eInteger:
        return new KNyxLayerElementArrayTemplate<int>;
    case eFloat:
        return new KNyxLayerElementArrayTemplate<float>;
    case eNumber:
        return new KNyxLayerElementArrayTemplate<double>;
    default:
        return nullptr;
    }
}

/// Data types are stored by their places in the table of all, and by their value types for those that have
/// none.
bool WriteDataType(KNyxStream& stream, const KNyxDataType& type)
{
    // Searches from the end, so a type that isn't in the table leaves the index at -1, which is
    // written as it is.
    int index = GetNyxDataTypeCount() - 1;
    while (index >= 0 && GetNyxDataTypeAt(index) != type)
        --index;
    return WriteNumber(stream, index) && WriteNumber(stream, int(type.GetType()));
}

bool ReadDataType(const KNyxStream& stream, KNyxDataType& type)
{
    int index = 0;
    int valueType = 0;
    if (!ReadNumber(stream, index) || !ReadNumber(stream, valueType))
        return false;
    // The place counts only if the type found there has the stored value type. Otherwise, as with
    // -1, the general type for that value type is used. Either way the value type is preserved,
    // and with it the kind of array that AddColumn creates.
    bool isKnown = index >= 0 && index < GetNyxDataTypeCount() &&
                   GetNyxDataTypeAt(index).GetType() == ENyxType(valueType);
    type = isKnown ? GetNyxDataTypeAt(index) : GetNyxDataType(ENyxType(valueType));
    return true;
}

} // namespace

KNyxLayerElementUserData* KNyxLayerElementUserData::Create(KNyxLayerContainer* owner, const char* name,
                                                           int id,
                                                           const KArrayTemplate<KNyxDataType>& dataTypes,
                                                           const KArrayTemplate<const char*>& dataNames)
{
    auto* element = New<KNyxLayerElementUserData>(owner, name, DTLayerElementUserData);
    element->mId = id;
    for (int i = 0; i < dataTypes.GetCount(); ++i)
        element->AddColumn(dataTypes[i], i < dataNames.GetCount() ? dataNames[i] : "");
    return element;
}

KNyxLayerElementUserData* KNyxLayerElementUserData::Create(KNyxLayerContainer* owner,
                                                           const KNyxLayerElementUserData& other)
{
    auto* element = New<KNyxLayerElementUserData>(owner, "", DTLayerElementUserData);
    // The modes must be set first, because the assignment of the table copies the index array only
    // if this element uses one.
    element->KNyxLayerElement::operator=(other);
    *element = other;
    return element;
}

KNyxLayerElementArray* KNyxLayerElementUserData::AddColumn(const KNyxDataType& type, const KString& name)
{
    // A type that NewColumn doesn't support still gets a column, with a null array. That keeps the
    // numbering of the columns intact, but users of the values have to test for null.
    mColumns.push_back({type, name, std::unique_ptr<KNyxLayerElementArray>(NewColumn(type.GetType()))});
    // The pointer stays valid when the vector of columns grows, since only the owning pointers
    // move and not the arrays.
    GetDirectArray().Add(mColumns.back().values.get());
    return mColumns.back().values.get();
}

int KNyxLayerElementUserData::FindColumn(const char* name) const
{
    auto found = std::ranges::find(mColumns, KString(name), &KColumn::name);
    return found != mColumns.end() ? int(found - mColumns.begin()) : -1;
}

void KNyxLayerElementUserData::Clear()
{
    // This deletes the arrays that the direct array still points to, so the clearing of the base
    // must follow at once.
    mColumns.clear();
    KNyxLayerElement::Clear();
}

KNyxLayerElementUserData& KNyxLayerElementUserData::operator=(const KNyxLayerElementUserData& other)
{
    // Clear would destroy the source as well.
    if (this == &other)
        return *this;
    Clear();
    mId = other.mId;
    for (const KColumn& column : other.mColumns) {
        // Null here means that the type has no array, in which case the source column has none
        // either.
        if (KNyxLayerElementArray* values = AddColumn(column.type, column.name))
            values->CopyFrom(*column.values);
    }
    // The modes are not copied by this operator, so the indices are taken over only if both
    // elements use them.
    if (UsesIndexArray() && other.UsesIndexArray())
        GetIndexArray() = other.GetIndexArray();
    return *this;
}

bool KNyxLayerElementUserData::operator==(const KNyxLayerElementUserData& other) const
{
    auto isSame = [](const KNyxLayerElementArray& a, const KNyxLayerElementArray& b) {
        // Two empty arrays count as equal whatever IsEqual says about them.
        return a.IsEqual(b) || (a.GetCount() == 0 && b.GetCount() == 0);
    };
    auto isSameColumn = [&](const KColumn& a, const KColumn& b) {
        // Columns of equal type either both have an array or both lack one, so testing one of them
        // is enough.
        return a.type == b.type && a.name == b.name && (!a.values || isSame(*a.values, *b.values));
    };
    return KNyxLayerElement::operator==(other) && mId == other.mId &&
           std::ranges::equal(mColumns, other.mColumns, isSameColumn) &&
           (!UsesIndexArray() || isSame(GetIndexArray(), other.GetIndexArray()));
}

KNyxLayerElementArray* KNyxLayerElementUserData::GetDirectArrayVoid(int index, bool* ok) const
{
    if (ok)
        *ok = HasColumn(index);
    return HasColumn(index) ? mColumns[index].values.get() : nullptr;
}

KNyxLayerElementArray* KNyxLayerElementUserData::GetDirectArrayVoid(const char* name, bool* ok) const
{
    return GetDirectArrayVoid(FindColumn(name), ok);
}

KNyxDataType KNyxLayerElementUserData::GetDataType(int index) const
{
    return HasColumn(index) ? mColumns[index].type : DTNone;
}

KNyxDataType KNyxLayerElementUserData::GetDataType(const char* name) const
{
    return GetDataType(FindColumn(name));
}

const char* KNyxLayerElementUserData::GetDataName(int index) const
{
    // The text belongs to the column, so the pointer can become invalid when columns are added or
    // cleared.
    return HasColumn(index) ? mColumns[index].name.Buffer() : nullptr;
}

int KNyxLayerElementUserData::GetArrayCount(int column) const
{
    const KNyxLayerElementArray* values = GetDirectArrayVoid(column);
    // An empty column gives 0, while -1 means that the column or its array doesn't exist.
    return values ? values->GetCount() : -1;
}

void KNyxLayerElementUserData::ResizeAllDirectArrays(int count)
{
    for (const KColumn& column : mColumns) {
        if (column.values)
            column.values->Resize(count);
    }
}

void KNyxLayerElementUserData::RemoveFromAllDirectArrays(int index)
{
    // RemoveAt puts the removed value here, and it is then dropped. The buffer must be able to
    // hold a value of each type in NewColumn, so a larger type there needs a larger buffer here.
    double value; // the largest type
    void* removed = &value;
    for (const KColumn& column : mColumns) {
        if (column.values)
            column.values->RemoveAt(index, &removed, eUndefined);
    }
}

void KNyxLayerElementUserData::Rearrange(std::span<const int> sources)
{
    // Indices can be moved by the base. Without them the base would gather the direct array and so
    // reorder columns instead of rows, which is why each column gathers its own values below.
    if (UsesIndexArray())
        return KNyxLayerElement::Rearrange(sources);
    for (const KColumn& column : mColumns) {
        if (column.values)
            column.values->Gather(*column.values, sources);
    }
}

int KNyxLayerElementUserData::MemorySize() const
{
    return ClampToInt(int64_t(KNyxLayerElement::MemorySize()) + int(sizeof(mId)));
}

bool KNyxLayerElementUserData::ContentWriteTo(KNyxStream& stream) const
{
    if (!WriteNumber(stream, mId) || !WriteNumber(stream, GetDirectArrayCount()))
        return false;
    // A column without an array is written as type and name alone. The reader recognises it by the
    // null that AddColumn returns and expects no values.
    for (const KColumn& column : mColumns) {
        if (!WriteDataType(stream, column.type) || !WriteText(stream, column.name) ||
            (column.values && !WriteArray(stream, *column.values)))
            return false;
    }
    return WriteIndicesAndModes(stream);
}

bool KNyxLayerElementUserData::ContentReadFrom(const KNyxStream& stream)
{
    // AddColumn appends, so former columns must go before the stored ones are read.
    Clear();
    int columnCount = 0;
    if (!ReadNumber(stream, mId) || !ReadNumber(stream, columnCount))
        return false;
    for (int i = 0; i < columnCount; ++i) {
        KNyxDataType type;
        KString name;
        if (!ReadDataType(stream, type) || !ReadText(stream, name))
            return false;
        KNyxLayerElementArray* values = AddColumn(type, name);
        if (values && !ReadArray(stream, *values))
            return false;
    }
    return ReadIndicesAndModes(stream);
}

} // namespace nyxsdk_cm_infra
