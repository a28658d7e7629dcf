/*
 * Moves triangle meshes between the chunks of a database and flat meshvts records, and gives hosts
 * calls to create, size and free such records. Two field tables drive both directions: ReadFields
 * fills a record from them and PutFields builds chunks from them, with codecs for arrays, faces
 * and procedure data. Resize sets array lengths for the init and release calls. As hosts may put
 * in arrays of their own, mesh.allocated remembers the pointer and length last noted here. Counts
 * must be in the record before its arrays are initialised.
 */
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// The arrays of a record

struct KMeshArray
{
    // The offset is that of the array's pointer inside meshvts, not of the elements themselves.
    size_t mOffset, mElementSize;
    // Arrays may share a count: smoothing follows nfaces and point flags follow nvertices, so
    // changing one count calls for resizing both arrays.
    int64_t (*mGetCount)(const meshvts&);
};

// clang-format off
#define COUNT(member) [](const meshvts& mesh) -> int64_t { return mesh.member; }
/// In the order of their bits.
constexpr KMeshArray kArrays[] = {
    {offsetof(meshvts, vertexarray),    sizeof(pointvts),    COUNT(nvertices)},
    {offsetof(meshvts, textarray),      sizeof(textvertvts), COUNT(ntextverts)},
    {offsetof(meshvts, facearray),      sizeof(facevts),     COUNT(nfaces)},
    {offsetof(meshvts, matarray),       sizeof(objmatvts),   COUNT(nmats)},
    {offsetof(meshvts, smootharray),    sizeof(ulongvts),    COUNT(nfaces)},
    {offsetof(meshvts, procdata),       1,                   COUNT(procsize)},
    {offsetof(meshvts, pointflagarray), sizeof(ushortvts),   COUNT(nvertices)},
};
// clang-format on

uint32_t GetWantedCount(const meshvts& mesh, size_t array)
{
    // A negative count, possible with the signed procsize, becomes 0. Cast directly, -1 would ask
    // for 4294967295 elements.
    return uint32_t(std::max<int64_t>(kArrays[array].mGetCount(mesh), 0));
}

// Sets the length of one array, keeping the elements that fit and freeing the block for a count of
// 0. The counts in the record are not changed, so callers set those themselves.
bool Resize(meshvts& mesh, size_t array, uint32_t count)
{
    // A reference, so that assigning block below changes the pointer inside the record.
    void*& block = MemberAt<void*>(&mesh, kArrays[array].mOffset);
    auto& allocated = mesh.allocated[array];
    // An array that the host has made is as long as the record says.
    const uint32_t former = !block                     ? 0
                            : block == allocated.block ? allocated.count
                                                       : GetWantedCount(mesh, array);
    // Groups own their face lists, so the lists of groups that are cut off must go before the
    // block shrinks. Going from 5 groups to 2 frees the lists of groups 2, 3 and 4.
    for (uint32_t i = count; 1 << array == MESH_MAT_ARRAY && i < former; ++i)
        Free(mesh.matarray[i].facelist);

    const size_t size = kArrays[array].mElementSize;
    if (count == 0) {
        Free(block);
    } else if (void* resized = block ? NyxSdkRealloc(block, count * size) : NyxSdkCalloc(count, size)) {
        // Only a grown block needs clearing, and only past its former end: from 10 to 16 elements,
        // the last 6 are zeroed.
        if (block && count > former)
            std::memset(static_cast<char*>(resized) + former * size, 0, (count - former) * size);
        // Assigned only on success. A failed allocation returns before this and before the new
        // length is noted, so both still describe the former block.
        block = resized;
    } else {
        return Fail(ERR_NO_MEM);
    }
    // Added faces get three different corners instead of all zeros. Faces below the former length
    // keep their contents.
    for (uint32_t i = former; 1 << array == MESH_FACE_ARRAY && i < count; ++i)
        mesh.facearray[i] = {0, 1, 2, 0};
    // Pointer and length are noted together, because the next call trusts the length only while
    // the pointer is still the same.
    allocated = {block, count};
    return true;
}

/// Notes the lengths of arrays that were taken from chunks.
void NoteLengths(meshvts& mesh)
{
    // Point flags are counted by npointflags here, since a chunk may hold another number of them
    // than there are vertices, which is what GetWantedCount would report.
    for (size_t i = 0; i < std::size(kArrays); ++i)
        mesh.allocated[i] = {MemberAt<void*>(&mesh, kArrays[i].mOffset),
                             1 << i == MESH_POINT_FLAG_ARRAY ? mesh.npointflags : GetWantedCount(mesh, i)};
}

// Chunks

template <class Element>
void TakeArray(const KData<arraydatavts<Element>>& data, uint16_t& count, Element*& array)
{
    // The former array goes first, so a repeated chunk replaces the earlier one. Without data the
    // array ends up null and the count 0, which keeps the two in agreement.
    Free(array);
    array = data ? data.Take(data->elements, data->count * sizeof(Element)) : nullptr;
    count = array ? data->count : 0;
}

// A null array passes only with a count of 0. Otherwise Fail records the error and its false
// result skips the copy.
template <class Element>
void CopyArray(arraydatavts<Element>* data, uint16_t count, const Element* array)
{
    if (data && (array || count == 0 || Fail(ERR_INVALID_DATA)))
        *data = {count, static_cast<Element*>(Duplicate(array, count * sizeof(Element)))};
}

// Returns the chunk so that PutFaces can hang groups, smoothing and box map below the face list.
template <class Element>
chunkvts* AddArray(chunkvts* parent, uint32_t tag, uint16_t count, const Element* array)
{
    chunkvts* chunk = Add(parent, tag);
    CopyArray(NewData<arraydatavts<Element>>(chunk), count, array);
    return chunk;
}

// The members are template arguments, so one definition serves vertices, texture vertices and
// point flags. When writing, an empty or null array adds no chunk at all.
template <class Element, uint16_t meshvts::*kCount, Element* meshvts::*kArray>
constexpr KCodec kArrayCodec =
    kCodecOf<meshvts,
             [](chunkvts* chunk, meshvts& mesh) {
                 TakeArray(KData<arraydatavts<Element>>(chunk), mesh.*kCount, mesh.*kArray);
             },
             [](chunkvts* parent, uint32_t tag, const meshvts& mesh) {
                 if (mesh.*kCount && mesh.*kArray)
                     AddArray(parent, tag, mesh.*kCount, mesh.*kArray);
             }>;

// Expects nmats to be 0 and the former groups to be freed, as ReadFaces arranges, because groups
// are appended through nmats.
void ReadGroups(KSameTag groups, meshvts& mesh)
{
    const size_t count = groups.GetCount();
    if (count > UINT16_MAX)
        return PushErrorvts(ERR_INVALID_CHUNK);
    mesh.matarray = static_cast<objmatvts*>(AllocateZeroed(count, sizeof(objmatvts)));
    for (chunkvts* chunk : groups) {
        const KData<matgroupdatavts> data(chunk);
        // Leaves the loop before matarray is indexed with an error pending. As nmats grows one
        // group at a time, it then covers just the groups that were begun.
        if (!data || errorpendingvts)
            return;
        objmatvts& group = mesh.matarray[mesh.nmats++];
        SetName(group.name, data->name);
        group.facelist = data.Take(data->faces.elements, data->faces.count * sizeof(ushortvts));
        group.nfaces = group.facelist ? data->faces.count : 0;
    }
}

// Fits the masks to nfaces, which must be set already. With 10 faces, 8 masks are copied and the
// last 2 stay zero, while of 12 masks only the first 10 are kept.
void ReadSmoothing(chunkvts* chunk, meshvts& mesh)
{
    uint16_t count = 0;
    TakeArray(KData<arraydatavts<ulongvts>>(chunk), count, mesh.smootharray);
    // Without a chunk, TakeArray has already emptied smootharray, and no masks are made up.
    if (!chunk || count == mesh.nfaces)
        return;
    auto* masks = static_cast<ulongvts*>(AllocateZeroed(mesh.nfaces, sizeof(ulongvts)));
    if (masks)
        std::copy_n(mesh.smootharray, std::min(count, mesh.nfaces), masks);
    Free(mesh.smootharray);
    mesh.smootharray = masks;
}

void ReadFaces(chunkvts* faces, meshvts& mesh)
{
    // Of two lists of faces the later counts, with what belongs to it.
    ReleaseMeshArraysvts(&mesh, MESH_MAT_ARRAY);
    // Releasing the groups leaves their count alone, so it is reset here before ReadGroups
    // appends.
    mesh.nmats = 0;
    TakeArray(KData<arraydatavts<facevts>>(faces), mesh.nfaces, mesh.facearray);
    ReadGroups({Find(faces, MSH_MAT_GROUP)}, mesh);
    ReadSmoothing(Child(faces, SMOOTH_GROUP), mesh);
    if (const KData<boxmapdatavts> box{Child(faces, MSH_BOXMAP)}) {
        mesh.useboxmap = 1;
        for (size_t i = 0; i < std::size(mesh.boxmap); ++i)
            SetName(mesh.boxmap[i], box->names[i]);
    }
}

void PutFaces(chunkvts* parent, uint32_t tag, const meshvts& mesh)
{
    chunkvts* faces = AddArray(parent, tag, mesh.nfaces, mesh.facearray);
    chunkvts* last = nullptr;
    // The span is empty when matarray is null, whatever nmats says.
    for (const objmatvts& group : std::span(mesh.matarray, mesh.matarray ? mesh.nmats : 0)) {
        last = Insert(faces, NewChunk(MSH_MAT_GROUP), last);
        if (auto* data = NewData<matgroupdatavts>(last)) {
            data->name = DuplicateText(NameIn(group.name));
            CopyArray(&data->faces, group.nfaces, group.facelist);
        }
    }
    if (mesh.smootharray)
        AddArray(faces, SMOOTH_GROUP, mesh.nfaces, mesh.smootharray);
    // box stays null when no box map is used or its data can't be made, and the loop below then
    // does not run.
    auto* box = mesh.useboxmap ? NewData<boxmapdatavts>(Add(faces, MSH_BOXMAP)) : nullptr;
    for (size_t i = 0; box && i < std::size(mesh.boxmap); ++i)
        box->names[i] = DuplicateText(NameIn(mesh.boxmap[i]));
}

void ReadProcedure(chunkvts* chunk, meshvts& mesh)
{
    const KData<bytesdatavts> data(chunk);
    // procsize is signed, so a longer block can't be counted. It raises an error and leaves the
    // former data in place.
    if (!data || (data->length > INT32_MAX && !Fail(ERR_INVALID_CHUNK)))
        return;
    Free(mesh.procdata);
    mesh.procdata = data.Take(data->bytes, data->length);
    mesh.procsize = mesh.procdata ? int32_t(data->length) : 0;
}

void PutProcedure(chunkvts* parent, uint32_t tag, const meshvts& mesh)
{
    // Checked before the cast, which would turn a negative size into a huge unsigned one.
    if (mesh.procsize >= 0 || Fail(ERR_INVALID_DATA))
        SetBytes(Add(parent, tag), mesh.procdata, uint32_t(mesh.procsize));
}

bool HasProcedure(const meshvts& mesh) { return mesh.procdata != nullptr; }

// clang-format off
#define MEMBER(member) NYXSDK_VTS_MEMBER(meshvts, member)
// MESH_TEXTURE_INFO has two rows: the first only reads, setting usemapinfo when the chunk is
// there, and the second carries the map and writes it only if usemapinfo is set. Fields with a
// condition are left out of the file when it is false.
constexpr KRecordField<meshvts> kGeometryFields[] = {
    {POINT_ARRAY,       NYXSDK_VTS_WHOLE,   kArrayCodec<pointvts, &meshvts::nvertices, &meshvts::vertexarray>},
    {TEX_VERTS,         NYXSDK_VTS_WHOLE,   kArrayCodec<textvertvts, &meshvts::ntextverts, &meshvts::textarray>},
    {MESH_TEXTURE_INFO, MEMBER(usemapinfo), {kFlag.mRead, nullptr}},
    {MESH_TEXTURE_INFO, MEMBER(map),        kValue, [](const meshvts& mesh) { return mesh.usemapinfo != 0; }},
    {POINT_FLAG_ARRAY,  NYXSDK_VTS_WHOLE,   kArrayCodec<ushortvts, &meshvts::npointflags, &meshvts::pointflagarray>},
    {MESH_MATRIX,       MEMBER(locmatrix),  kValue},
    {MESH_COLOR,        MEMBER(meshcolor),  kValue},
    {FACE_ARRAY,        NYXSDK_VTS_WHOLE,   kCodecOf<meshvts, ReadFaces, PutFaces>,
     [](const meshvts& mesh) { return mesh.nfaces != 0; }},
    {PROC_NAME,         MEMBER(procname),   kName, HasProcedure},
    {PROC_DATA,         NYXSDK_VTS_WHOLE,   kCodecOf<meshvts, ReadProcedure, PutProcedure>, HasProcedure},
};

// These flags sit on the object itself, not below its N_TRI_OBJECT chunk. The procedural flag is
// written only when it is exactly 1 and there is procedure data to go with it.
constexpr KRecordField<meshvts> kObjectFields[] = {
    {OBJ_HIDDEN,         MEMBER(ishidden),     kFlag},
    {OBJ_VIS_LOFTER,     MEMBER(isvislofter),  kFlag},
    {OBJ_MATTE,          MEMBER(ismatte),      kFlag},
    {OBJ_DOESNT_CAST,    MEMBER(isnocast),     kFlag},
    {OBJ_FAST,           MEMBER(isfast),       kFlag},
    {OBJ_DONT_RCVSHADOW, MEMBER(isnorcvshad),  kFlag},
    {OBJ_FROZEN,         MEMBER(isfrozen),     kFlag},
    {OBJ_PROCEDURAL,     MEMBER(isprocedural), kFlag,
     [](const meshvts& mesh) { return mesh.isprocedural == 1 && HasProcedure(mesh); }},
};
// clang-format on

bool GetBounds(const meshvts& mesh, pointvts& low, pointvts& high)
{
    if (!mesh.nvertices || !mesh.vertexarray)
        return Fail(ERR_INVALID_DATA);
    // Starting from a real vertex avoids made-up limits. Vertices (1, 5, 0) and (3, 2, 0) give low
    // (1, 2, 0) and high (3, 5, 0).
    low = high = mesh.vertexarray[0];
    for (const pointvts& point : std::span(mesh.vertexarray, mesh.nvertices)) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y), std::min(low.z, point.z)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y), std::max(high.z, point.z)};
    }
    return true;
}

} // namespace

void InitMeshvts(meshvts** record, uint16_t nvertices, uint16_t nfaces, uint16_t initflags)
{
    // Copied before InitRecord so that the array pointers of a reused record can be put back
    // afterwards.
    const meshvts former = record && *record ? **record : meshvts();
    if (!InitRecord(record))
        return;
    meshvts& mesh = **record;
    for (size_t i = 0; i < std::size(kArrays); ++i) {
        void* block = MemberAt<void*>(&mesh, kArrays[i].mOffset) =
            MemberAt<void*>(&former, kArrays[i].mOffset);
        mesh.allocated[i] = former.allocated[i];
        // A pointer that differs from the noted one was set by the host. Its length comes from the
        // former counts, as those in the record are about to change.
        if (block != former.allocated[i].block)
            mesh.allocated[i] = {block, GetWantedCount(former, i)};
    }
    // The counts come before InitMeshArraysvts, which takes the lengths from them.
    mesh.nvertices = nvertices;
    mesh.nfaces = nfaces;
    mesh.ntextverts = initflags & MESH_TEXT_ARRAY ? nvertices : 0;
    mesh.npointflags = initflags & MESH_POINT_FLAG_ARRAY ? nvertices : 0;
    // Smoothing has no count of its own: where it is kept, it must follow the faces.
    const uint16_t chosen = initflags & (MESH_TEXT_ARRAY | MESH_POINT_FLAG_ARRAY | MESH_SMOOTH_ARRAY);
    InitMeshArraysvts(&mesh, MESH_VERTEX_ARRAY | MESH_FACE_ARRAY | chosen |
                                 (mesh.smootharray ? MESH_SMOOTH_ARRAY : 0));
}

void InitMeshArraysvts(meshvts* mesh, uint16_t arrays)
{
    if (!AreGiven(mesh))
        return;
    // Bit i selects kArrays[i], so a value of 5 means vertices and faces. The first failure ends
    // the loop, and arrays handled before it keep their new length.
    for (size_t i = 0; i < std::size(kArrays); ++i)
        if (arrays >> i & 1 && !Resize(*mesh, i, GetWantedCount(*mesh, i)))
            return;
}

void InitMeshMatGroupvts(meshvts* mesh, uint16_t group, uint16_t count)
{
    if (!mesh || count == 0)
        return PushErrorvts(ERR_INVALID_ARG);
    if (mesh->nfaces == 0 || group >= mesh->nmats || !mesh->matarray)
        return PushErrorvts(ERR_INVALID_DATA);
    Free(mesh->matarray[group].facelist);
    // The group's nfaces is not touched. The host must keep it within count, because PutFaces
    // copies as many entries as it says.
    mesh->matarray[group].facelist = static_cast<ushortvts*>(AllocateZeroed(count, sizeof(ushortvts)));
}

void ReleaseMeshArraysvts(meshvts* mesh, uint16_t arrays)
{
    if (!AreGiven(mesh))
        return;
    // Only the blocks go. The counts in the record keep their values.
    for (size_t i = 0; i < std::size(kArrays); ++i)
        if (arrays >> i & 1)
            Resize(*mesh, i, 0);
}

void ReleaseMeshvts(meshvts** mesh)
{
    if (AreGiven(mesh) && *mesh) {
        // The arrays go first, as the record holds the pointers to them.
        ReleaseMeshArraysvts(*mesh, MESH_ALL_ARRAYS);
        Free(*mesh);
    }
}

void ReadMeshEntryvts(chunkvts* object, meshvts** record)
{
    if (!AreGiven(object, record) || !IsObjectWith(object, N_TRI_OBJECT))
        return;
    // A reused record must give up its arrays while it still points to them, before InitRecord
    // sets it up again.
    if (*record)
        ReleaseMeshArraysvts(*record, MESH_ALL_ARRAYS);
    if (!InitRecord(record))
        return;
    meshvts& mesh = **record;
    kName.mRead(object, mesh.name, sizeof(mesh.name));
    ReadFields(Child(object, N_TRI_OBJECT), kGeometryFields, mesh);
    ReadFields(object, kObjectFields, mesh);
    // Comes last, because the lengths noted are those of the arrays and counts just read.
    NoteLengths(mesh);
}

void GetMeshByIndexvts(databasevts* db, uint32_t index, meshvts** record)
{
    if (AreGiven(record) && IsUsable(db))
        ReadIfFound(ReadMeshEntryvts, FindByIndex(db, {eObjects, N_TRI_OBJECT}, index), record);
}

void GetMeshByNamevts(databasevts* db, const char* name, meshvts** record)
{
    if (!AreGiven(name, record) || !IsUsable(db))
        return;
    // The name may belong to an object that is no mesh, such as a light. Then the record is left
    // as it is.
    if (chunkvts* object = FindByName(db, {eObjects}, name); Find(object, N_TRI_OBJECT))
        ReadMeshEntryvts(object, record);
}

void PutMeshvts(databasevts* db, const meshvts* record)
{
    if (!AreGiven(record) || !IsUsable(db))
        return;
    // The object is built whole outside the database, and the KChunkPtr owns it until PutEntry
    // takes it over.
    KChunkPtr object = NewObject(record->name);
    chunkvts* geometry = Add(object.get(), N_TRI_OBJECT);
    PutFields(geometry, kGeometryFields, *record);
    PutFields(object.get(), kObjectFields, *record);
    PutEntry(db, std::move(object), geometry);
    if (errorpendingvts)
        Fail(ERR_CODE_21);
}

NYXSDK_VTS_OBJECT_FAMILY(Mesh, N_TRI_OBJECT)

void ComputeMeshMatrixvts(meshvts* mesh)
{
    pointvts low, high;
    if (!AreGiven(mesh) || !GetBounds(*mesh, low, high))
        return;
    // Three unit axes followed by the middle of the bounds: x from 2 to 6 gives 4. The vertices
    // are not changed.
    const float matrix[] = {
        1, 0, 0, 0, 1, 0, 0, 0, 1, (low.x + high.x) / 2, (low.y + high.y) / 2, (low.z + high.z) / 2};
    std::ranges::copy(matrix, mesh->locmatrix);
}

void ComputeMeshBoundsvts(const meshvts* mesh, kfmeshvts* motion)
{
    // A mesh without vertices raises an error and leaves the bounds in motion as they were.
    if (AreGiven(mesh, motion))
        GetBounds(*mesh, motion->boundmin, motion->boundmax);
}

} // namespace nyxsdk_cm_infra
