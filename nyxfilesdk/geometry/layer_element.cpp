/*
 * Creates, copies, rearranges and streams layer elements, which hold values in a direct array and,
 * depending on the reference mode, an index array that picks from them. Array memory is reached
 * through locks, which are released before an array is resized. The stream has no tags, so each
 * reading function must take its parts in exactly the order in which its counterpart writes them.
 * User data differs from the rest: its direct array holds pointers to typed columns, which it
 * creates and deletes itself, and it therefore has its own versions of copying, clearing,
 * rearranging and streaming.
 */
#include "nyxfilesdk/geometry/layer_element.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/mesh.h"

#include <numeric>

namespace nyxsdk_cm_infra
{

namespace
{

size_t GetElementSize(const KNyxLayerElementArray& array)
{
    return size_t(array.GetImplementation()->GetTypeSize());
}

// A negative count adds nothing. The product is made in 64 bits, so that a large array overflows
// neither here nor in the sum that MemorySize clamps.
int64_t GetByteCount(const KNyxLayerElementArray& array)
{
    return std::max(0, array.GetCount()) * int64_t(GetElementSize(array));
}

// An empty array is stored as the number 0 alone. With a negative count, or when the read lock is
// refused, nothing is written and the result is false.
bool WriteArray(KNyxStream& stream, const KNyxLayerElementArray& array)
{
    // An array that somebody is writing into can't be read: its values would be lost.
    int count = array.GetCount();
    // Locking needs a non-const array, although the elements are only read.
    auto& lockable = const_cast<KNyxLayerElementArray&>(array);
    void* elements = count > 0 ? lockable.GetLocked(KNyxLayerElementArray::eReadLock) : nullptr;
    bool isWritten = count == 0 ? WriteNumber(stream, 0)
                                : elements && WriteElements(stream, elements, count, GetElementSize(array));
    lockable.Release(&elements);
    return isWritten;
}

// Reads straight into the array's memory: ReadElements passes a count to the lambda and fills the
// memory that it returns. The check gets the elements while they are still locked.
template <class Check>
bool ReadArray(const KNyxStream& stream, KNyxLayerElementArray& array, Check check)
{
    void* elements = nullptr;
    int count = 0;
    bool isRead = ReadElements(stream, GetElementSize(array), [&](int newCount) {
        // Allows for repeated calls: the lock of the previous one has to go before the array is
        // resized, and elements and count describe the latest.
        array.Release(&elements);
        count = newCount;
        array.Resize(count);
        // A failed Resize shows only in the status. Null then tells ReadElements that there is no
        // memory to fill.
        elements = array.GetStatus() == LockAccessStatus::eSuccess ? array.GetLocked() : nullptr;
        return elements;
    });
    // Also runs when reading has failed part of the way, because the array keeps its elements in
    // that case too.
    if (elements)
        check(elements, size_t(count));
    array.Release(&elements);
    return isRead;
}

bool ReadArray(const KNyxStream& stream, KNyxLayerElementArray& array)
{
    return ReadArray(stream, array, [](void*, size_t) {});
}

bool WriteText(KNyxStream& stream, const KString& text)
{
    return WriteElements(stream, text.Buffer(), int(text.GetLen()), 1);
}

/// An empty text leaves the old one.
bool ReadText(const KNyxStream& stream, KString& text)
{
    // The bytes are collected here first, so a failed read leaves the text unchanged.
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
    // Only the address of the type is kept, so it must outlive the element. The owner comes last
    // and thus lists an element that already has its arrays.
    mName = name;
    mType = &type;
    AllocateArrays();
    SetOwner(owner);
}

// Keeps the element in the list of exactly the container it points to. A null owner just detaches
// it.
void KNyxLayerElement::SetOwner(KNyxLayerContainer* owner)
{
    if (mOwner)
        mOwner->RemoveFromLayerElementsList(this);
    mOwner = owner;
    if (mOwner)
        mOwner->AddToLayerElementsList(this);
}

// The container has to forget the element first, or it would keep a pointer to a destroyed one.
void KNyxLayerElement::Destroy()
{
    if (mOwner)
        mOwner->ForgetElement(this);
    Destruct();
}

// Three values get the indices 0, 1, 2, so each place still leads to the value it had. Elements in
// another reference mode are left alone, with false.
bool KNyxLayerElement::ConvertDirectToIndexToDirect()
{
    if (mReferenceMode != eDirect)
        return false;
    SetReferenceMode(eIndexToDirect);
    mIndexArray->Resize(mDirectArray->GetCount());
    KNyxLockedArray<int> indices(*mIndexArray);
    std::iota(indices.begin(), indices.end(), 0);
    return true;
}

// Tries both arrays even if the first can't be cleared; true means that at least one was.
bool KNyxLayerElement::Clear()
{
    mDirectArray->Clear();
    bool isCleared = mDirectArray->GetStatus() == LockAccessStatus::eSuccess;
    mIndexArray->Clear();
    return isCleared || mIndexArray->GetStatus() == LockAccessStatus::eSuccess;
}

// Returns 1 when done or when there is nothing to do, 0 on failure and -1 for a conversion that is
// not supported. The only one carried out is from polygons to polygon vertices.
int KNyxLayerElement::RemapIndexTo(EMappingMode mapping)
{
    if (!UsesIndexArray())
        return -1;
    // As unsigned, a negative mode becomes a large number, so one comparison catches modes below 0
    // as well as those above eAllSame.
    if (mapping == mMappingMode || unsigned(mMappingMode) > eAllSame)
        return 1;
    if (mMappingMode != eByPolygon)
        return -1;
    const KNyxMesh* mesh = KNyxCast<KNyxMesh>(mOwner);
    if (!mesh)
        return 0;
    if (mapping != eByPolygonVertex)
        return unsigned(mapping) > eAllSame ? 1 : -1;

    // Names each polygon once for each of its corners: sizes 3 and 4 give 0, 0, 0, 1, 1, 1, 1.
    // Gathering the indices 5, 2 by this list gives 5, 5, 5, 2, 2, 2, 2.
    std::vector<int> polygonOfCorner;
    for (int i = 0, count = std::min(mIndexArray->GetCount(), mesh->GetPolygonCount()); i < count; ++i)
        polygonOfCorner.insert(polygonOfCorner.end(), size_t(mesh->GetPolygonSize(i)), i);
    if (!mIndexArray->Gather(*mIndexArray, polygonOfCorner))
        return 0;
    // Changed only after the indices fit the new mode, so a failure leaves the former one in
    // force.
    mMappingMode = mapping;
    return 1;
}

// With indices, only these move and the values they share stay in place. Otherwise the values
// themselves move.
void KNyxLayerElement::Rearrange(std::span<const int> sources)
{
    KNyxLayerElementArray& array = UsesIndexArray() ? *mIndexArray : *mDirectArray;
    array.Gather(array, sources);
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
    bool isRead = ReadArray(stream, *mDirectArray, [this](void* elements, size_t count) {
        // References are pointers, stored as they were in memory. DropLostReferences goes over
        // them before the lock is released.
        if (mDirectArray->GetValueType() == eReference)
            DropLostReferences({static_cast<void**>(elements), count});
    });
    return isRead && ReadIndicesAndModes(stream);
}

// Shared with user data, which stores its values differently but ends with the same parts.
bool KNyxLayerElement::WriteIndicesAndModes(KNyxStream& stream) const
{
    return WriteArray(stream, *mIndexArray) && WriteNumber(stream, int(mMappingMode)) &&
           WriteNumber(stream, int(mReferenceMode)) && WriteText(stream, mName);
}

bool KNyxLayerElement::ReadIndicesAndModes(const KNyxStream& stream)
{
    // The modes change only once both numbers have been read; by then the index array has already
    // been replaced.
    int mapping = 0;
    int reference = 0;
    if (!ReadArray(stream, *mIndexArray) || !ReadNumber(stream, mapping) || !ReadNumber(stream, reference))
        return false;
    mMappingMode = EMappingMode(mapping);
    mReferenceMode = EReferenceMode(reference);
    return ReadText(stream, mName);
}

// Compares names and modes only. HasSameArrays compares the values.
bool KNyxLayerElement::operator==(const KNyxLayerElement& other) const
{
    return mName == other.mName && mMappingMode == other.mMappingMode &&
           mReferenceMode == other.mReferenceMode;
}

// Copies the two modes and nothing else: name, owner and arrays stay. CopyArraysFrom adds the
// values.
KNyxLayerElement& KNyxLayerElement::operator=(const KNyxLayerElement& other)
{
    mMappingMode = other.mMappingMode;
    mReferenceMode = other.mReferenceMode;
    return *this;
}

// The other element's mode decides which arrays count, so an array that it doesn't use can differ.
// With different modes, swapping the two elements can change the answer.
bool KNyxLayerElement::HasSameArrays(const KNyxLayerElement& other) const
{
    return (!other.UsesDirectArray() || mDirectArray->IsEqual(*other.mDirectArray)) &&
           (!other.UsesIndexArray() || mIndexArray->IsEqual(*other.mIndexArray));
}

// An array that the other element doesn't use keeps its contents here.
void KNyxLayerElement::CopyArraysFrom(const KNyxLayerElement& other)
{
    if (other.UsesDirectArray())
        mDirectArray->CopyFrom(*other.mDirectArray);
    if (other.UsesIndexArray())
        mIndexArray->CopyFrom(*other.mIndexArray);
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
    // The macro above sets no reference mode; textures are switched to indices from the start.
    auto* element = New<KNyxLayerElementTexture>(owner, name, DTLayerElementTexture);
    element->SetReferenceMode(eIndexToDirect);
    return element;
}

void KNyxLayerElementTexture::SetAlpha(double alpha) { mAlpha = std::clamp(alpha, 0.0, 1.0); }

int KNyxLayerElementTexture::MemorySize() const
{
    // The base size may already be clamped to the largest int, so the addition needs 64 bits.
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
    // No type may need more room than a double, because RemoveFromAllDirectArrays takes each
    // removed value into one.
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
    // Searching from the end leaves -1 for a type that is not in the table, which ReadDataType
    // recognizes.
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
    // The value type is checked too, since a table with other entries could have a different type
    // at this place. The plain type for the value type then steps in, so the column still has
    // elements of the right size.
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
    element->mDataTypes = dataTypes;
    // The types set the number of columns. With three types and two names the third column gets an
    // empty name, and surplus names are ignored.
    for (int i = 0; i < dataTypes.GetCount(); ++i)
        element->mDataNames.Add(i < dataNames.GetCount() ? dataNames[i] : "");
    element->CreateColumns();
    return element;
}

KNyxLayerElementUserData* KNyxLayerElementUserData::Create(KNyxLayerContainer* owner,
                                                           const KNyxLayerElementUserData& other)
{
    auto* element = New<KNyxLayerElementUserData>(owner, "", DTLayerElementUserData);
    // The modes have to come first: the assignment below doesn't copy them, and it takes over the
    // indices only if both elements use them.
    element->KNyxLayerElement::operator=(other);
    *element = other;
    return element;
}

// A type without a column type gets a null entry, which keeps column numbers in step with types
// and names. Existing columns must be deleted before, as their pointers are overwritten.
void KNyxLayerElementUserData::CreateColumns()
{
    GetDirectArray().Resize(mDataTypes.GetCount());
    for (int i = 0; i < mDataTypes.GetCount(); ++i)
        GetDirectArray().SetAt(i, NewColumn(mDataTypes[i].GetType()));
}

void KNyxLayerElementUserData::Clear()
{
    // Columns go first: GetDirectArrayVoid checks against the number of types, so with the types
    // gone it would return null and the columns would leak.
    for (int i = 0; i < mDataTypes.GetCount(); ++i)
        delete GetDirectArrayVoid(i);
    mDataTypes.Clear();
    mDataNames.Clear();
    KNyxLayerElement::Clear();
}

KNyxLayerElementUserData& KNyxLayerElementUserData::operator=(const KNyxLayerElementUserData& other)
{
    // Clearing would otherwise destroy the very columns that are to be copied.
    if (this == &other)
        return *this;
    Clear();
    mId = other.mId;
    mDataTypes = other.mDataTypes;
    mDataNames = other.mDataNames;
    CreateColumns();
    for (int i = 0; i < mDataTypes.GetCount(); ++i) {
        // Both elements now have the same types, so a column that exists here exists in the other
        // one too.
        if (KNyxLayerElementArray* column = GetDirectArrayVoid(i))
            column->CopyFrom(*other.GetDirectArrayVoid(i));
    }
    if (UsesIndexArray() && other.UsesIndexArray())
        GetIndexArray() = other.GetIndexArray();
    return *this;
}

// The flag only says that the column number is valid. The result can still be null when NewColumn
// has no array for the type. The element keeps ownership of the column.
KNyxLayerElementArray* KNyxLayerElementUserData::GetDirectArrayVoid(int index, bool* ok) const
{
    bool exists = index >= 0 && index < mDataTypes.GetCount();
    if (ok)
        *ok = exists;
    return exists ? static_cast<KNyxLayerElementArray*>(GetDirectArray().GetAt(index)) : nullptr;
}

KNyxLayerElementArray* KNyxLayerElementUserData::GetDirectArrayVoid(const char* name, bool* ok) const
{
    return GetDirectArrayVoid(mDataNames.Find(name), ok);
}

KNyxDataType KNyxLayerElementUserData::GetDataType(int index) const
{
    return index >= 0 && index < mDataTypes.GetCount() ? mDataTypes[index] : DTNone;
}

KNyxDataType KNyxLayerElementUserData::GetDataType(const char* name) const
{
    return GetDataType(mDataNames.Find(name));
}

const char* KNyxLayerElementUserData::GetDataName(int index) const
{
    return index >= 0 && index < mDataNames.GetCount() ? mDataNames[index].Buffer() : nullptr;
}

// Gives -1 where there is no column, to tell this from an empty one.
int KNyxLayerElementUserData::GetArrayCount(int column) const
{
    const KNyxLayerElementArray* values = GetDirectArrayVoid(column);
    return values ? values->GetCount() : -1;
}

void KNyxLayerElementUserData::ResizeAllDirectArrays(int count)
{
    for (int i = 0; i < mDataTypes.GetCount(); ++i) {
        if (KNyxLayerElementArray* column = GetDirectArrayVoid(i))
            column->Resize(count);
    }
}

void KNyxLayerElementUserData::RemoveFromAllDirectArrays(int index)
{
    for (int i = 0; i < mDataTypes.GetCount(); ++i) {
        // RemoveAt hands the removed value back through a pointer. A double has room for each of
        // the four column types, and the value is then discarded.
        double value;
        void* removed = &value;
        if (KNyxLayerElementArray* column = GetDirectArrayVoid(i))
            column->RemoveAt(index, &removed, eUndefined);
    }
}

void KNyxLayerElementUserData::Rearrange(std::span<const int> sources)
{
    // Without indices the values are in the columns. The base version would shuffle the pointers
    // to the columns instead.
    if (UsesIndexArray())
        return KNyxLayerElement::Rearrange(sources);
    for (int i = 0; i < mDataTypes.GetCount(); ++i) {
        if (KNyxLayerElementArray* column = GetDirectArrayVoid(i))
            column->Gather(*column, sources);
    }
}

int KNyxLayerElementUserData::MemorySize() const
{
    return ClampToInt(int64_t(KNyxLayerElement::MemorySize()) + int(sizeof(mId)));
}

// Stores the id and the column count, then type, name and values of each column. The base version
// would write the pointers in the direct array. A null column leaves only its type and name.
bool KNyxLayerElementUserData::ContentWriteTo(KNyxStream& stream) const
{
    if (!WriteNumber(stream, mId) || !WriteNumber(stream, mDataTypes.GetCount()))
        return false;
    for (int i = 0; i < mDataTypes.GetCount(); ++i) {
        const KNyxLayerElementArray* column = GetDirectArrayVoid(i);
        if (!WriteDataType(stream, mDataTypes[i]) || !WriteText(stream, mDataNames[i]) ||
            (column && !WriteArray(stream, *column)))
            return false;
    }
    return WriteIndicesAndModes(stream);
}

bool KNyxLayerElementUserData::ContentReadFrom(const KNyxStream& stream)
{
    Clear();
    int columnCount = 0;
    if (!ReadNumber(stream, mId) || !ReadNumber(stream, columnCount))
        return false;
    for (int i = 0; i < columnCount; ++i) {
        KNyxDataType type;
        KString name;
        if (!ReadDataType(stream, type) || !ReadText(stream, name))
            return false;
        KNyxLayerElementArray* column = NewColumn(type.GetType());
        // The column joins the element before its values are read, so that after a failure Clear
        // still finds and deletes it.
        mDataTypes.Add(type);
        mDataNames.Add(name);
        GetDirectArray().Add(column);
        // Skips the values for a null column, just as the writer does; otherwise the next column's
        // data would be taken for them.
        if (column && !ReadArray(stream, *column))
            return false;
    }
    return ReadIndicesAndModes(stream);
}

} // namespace nyxsdk_cm_infra
