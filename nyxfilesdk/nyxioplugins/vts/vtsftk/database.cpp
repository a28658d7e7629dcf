// A database as a whole: its life, its sections and its versions.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/lists.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// PutKfVersionvts writes this revision and GetKfVersionvts compares against it, so the two have to
// change together.
constexpr int16_t kCurrentKeyframerRevision = 5;
constexpr int32_t kCurrentRelease = 2, kUnknownRelease = 3;

// The database type serves as a bit number in kinds: shifting right by it and masking with 1 tells
// whether that type's bit is set.
bool IsOfKind(databasevts* db, EDatabaseKinds kinds) { return (kinds >> GetDatabaseTypevts(db) & 1) != 0; }

/// A former tree stays with whoever holds it.
void SetTree(databasevts* db, KChunkPtr top)
{
    // The database takes over the chunk here and the former top is not freed, so a caller that
    // still needs it must already hold it.
    db->topchunk = top.release();
    // The three name lists were made from the former tree, so each is marked for rebuilding.
    db->objlistdirty = db->matlistdirty = db->nodelistdirty = true;
}

/// Whether the database has the version chunk at all.
bool HasVersion(databasevts** db, EDatabaseKinds kinds, int32_t errorWithoutTree = ERR_INVALID_DATABASE)
{
    // The pointer and the tree are tested before the kind. A database of the wrong kind gives
    // false without raising an error, unlike in IsUsable, so version calls can be tried on kinds
    // that lack the chunk.
    return AreGiven(db) && ((*db && (*db)->topchunk) || Fail(errorWithoutTree)) && IsOfKind(*db, kinds) &&
           !errorpendingvts;
}

template <class Number>
int32_t GetRelease(chunkvts* chunk, Number current)
{
    // Callers pass null when the database has no such chunk. If nothing is read, the 0 stays and
    // ends up as kUnknownRelease.
    Number version = 0;
    GetValue(chunk, &version, sizeof(version));
    // For the keyframer, where current is 5: 5 gives 2, 1 gives 0, 2 gives 1, and 3 or 4 give
    // kUnknownRelease. Current is tested first and so wins over the other cases.
    return version == current             ? kCurrentRelease
           : version == 1 || version == 2 ? version - 1
                                          : kUnknownRelease;
}

/// Lets the nodes of a copy know the copies of their parents.
void CarryParentsOver(chunkvts* keyframer, chunkvts* copy)
{
    std::unordered_map<const chunkvts*, const chunkvts*> copies;
    // Both child lists are walked in step and only the original is tested for its end, so the copy
    // must have the same children in the same order.
    for (chunkvts *from = keyframer->children, *to = copy->children; from;
         from = from->sibling, to = to->sibling)
        copies[from] = to;
    // A copied parent record still points into the original tree. A parent that is not a child of
    // this keyframer becomes null through the map, and KParentFinder::FindParentOf then goes by
    // name.
    for (chunkvts* node = copy->children; node; node = node->sibling)
        if (const KData<parentnamevts> parent{Find(node, PARENT_NAME)})
            parent->node = copies[parent->node];
}

} // namespace

bool vtsftk::IsUsable(databasevts* db, EDatabaseKinds kinds)
{
    // Each failed test raises its own error, and the kind is only looked at once a tree is known
    // to exist. An error already pending also makes the database unusable.
    return AreGiven(db) && (db->topchunk || Fail(ERR_INVALID_DATABASE)) &&
           (IsOfKind(db, kinds) || Fail(ERR_WRONG_DATABASE)) && !errorpendingvts;
}

bool vtsftk::CanCopy(databasevts* destination, databasevts* source, EDatabaseKinds kinds)
{
    // Copying a database onto itself is refused without an error, after both have passed the other
    // tests.
    return AreGiven(destination, source) && (destination->topchunk || Fail(ERR_INVALID_DATABASE)) &&
           IsUsable(source, kinds) && IsUsable(destination, kinds) && destination != source;
}

chunkvts* vtsftk::FindSection(databasevts* db, uint32_t tag)
{
    // A direct child takes precedence, so a chunk with the same tag elsewhere in the tree is used
    // only if the top has none of its own.
    chunkvts* section = Child(db->topchunk, tag);
    return section ? section : Find(db->topchunk, tag);
}

chunkvts* vtsftk::FindOrAddSection(databasevts* db, uint32_t tag)
{
    chunkvts* section = errorpendingvts ? nullptr : FindSection(db, tag);
    return section ? section : Add(db->topchunk, tag);
}

kfhdrdatavts* vtsftk::EditKeyframerHeader(databasevts* db)
{
    chunkvts* keyframer = FindOrAddSection(db, KFDATA);
    // An existing header is handed out as it is, with its name and length kept.
    if (chunkvts* header = Find(keyframer, KFHDR))
        return Edit<kfhdrdatavts>(header);
    // A new header is filled before it goes into the tree. If an error comes up on the way,
    // KChunkPtr still holds the chunk and the tree gets no half-filled KFHDR.
    KChunkPtr header = NewChunk(KFHDR);
    if (auto* data = NewData<kfhdrdatavts>(header.get()))
        *data = {kCurrentKeyframerRevision, DuplicateText(""), int32_t(kfanimvts().length)};
    return errorpendingvts ? nullptr : Edit<kfhdrdatavts>(Insert(keyframer, std::move(header)));
}

void GetOrAddMDatavts(databasevts* db, chunkvts** mdata)
{
    if (!AreGiven(db, mdata))
        return;
    *mdata = Child(db->topchunk, MDATA);
    // Only direct children of the top count here, so an MDATA deeper in the tree does not prevent
    // a new one, unlike in FindOrAddSection.
    if (!*mdata)
        *mdata = NewChildChunkvts(MDATA, db->topchunk);
}

chunkvts* GetOrAddKfDatavts(chunkvts* top, chunkvts** kfdata)
{
    if (!AreGiven(top, kfdata))
        return nullptr;
    *kfdata = Child(top, KFDATA);
    if (!*kfdata)
        *kfdata = Add(top, KFDATA);
    return *kfdata;
}

void InitDatabasevts(databasevts** db) { InitRecord(db); }

void ReleaseDatabasevts(databasevts** db)
{
    if (!db || !*db)
        return;
    // The tree and the lists are reached through the record, so the record itself goes last.
    ReleaseChunkvts(&(*db)->topchunk);
    ReleaseLists(*db);
    Free(*db);
}

dbtypevts GetDatabaseTypevts(databasevts* db)
{
    // A null database or one without a tree counts as NULL_CHUNK and so as UNKNOWN_DB, which lets
    // IsOfKind be asked before the tree is checked.
    const uint32_t tag = db && db->topchunk ? db->topchunk->tag : NULL_CHUNK;
    return tag == M3DMAGIC ? M3D_DB : tag == CMAGIC ? CMAGIC_DB : tag == MLIBMAGIC ? MLIB_DB : UNKNOWN_DB;
}

void CreateNewDatabasevts(databasevts* db)
{
    if (!AreGiven(db))
        return;
    // The new top is made before the database is touched, so a failure leaves the former tree in
    // place.
    KChunkPtr top = NewChunk(M3DMAGIC);
    if (!top)
        return PushErrorvts(ERR_CREATING_DATABASE);
    SetTree(db, std::move(top));
    PutDatabaseVersionsvts(&db);
}

void LoadDatabasevts(filevts* file, databasevts* db)
{
    if (!AreGiven(file, db))
        return;
    if (!(file->state & FILE_STATE_READ))
        return PushErrorvts(ERR_READING_DATABASE);
    // The tag is a placeholder until ReadHeadervts overwrites it with what the file starts with.
    if (KChunkPtr top = NewChunk(NULL_CHUNK)) {
        SetCurrentFilevts(file);
        SetFilePositionvts(0);
        ReadHeadervts(&top->tag, &top->size);
        // Slots in the file table are reused after a close, so the serial is kept beside the index
        // to tell one file from a later one in the same slot.
        top->readindex = file->index;
        top->readserial = file->serial;
        top->readsize = top->size;
        SetTree(db, std::move(top));
    }
    // A file that starts with an unknown tag raises no error here. Its database keeps just the top
    // chunk, and GetDatabaseTypevts reports UNKNOWN_DB.
    if (!errorpendingvts && GetDatabaseTypevts(db) != UNKNOWN_DB) {
        ReadChunkTreevts(db->topchunk);
        // Parent numbers can refer to nodes further on, so they are turned into names only after
        // the whole tree is read.
        ResolveParentNamesvts(db);
    }
    if (errorpendingvts)
        Fail(ERR_CREATING_DATABASE);
}

void WriteDatabasevts(filevts* file, databasevts* db)
{
    if (!AreGiven(file, db))
        return;
    // The versions go in before the file's state is checked, so the database may change even when
    // the write is refused.
    PutDatabaseVersionsvts(&db);
    if (file->state != FILE_STATE_WRITE)
        return PushErrorvts(ERR_WRITING_DATABASE);
    // Node headers carry the parent's number, which must be brought up to date from the names
    // before the tree is written.
    ResolveParentIndicesvts(db);
    SetCurrentFilevts(file);
    SetFilePositionvts(0);
    WriteChunkTreevts(db->topchunk, file->index);
    // A full disk shows here and not only when the file is closed.
    if (!errorpendingvts && std::fflush(file->stream) != 0)
        Fail(ERR_WRITING_FILE);
    if (errorpendingvts) {
        // With this mark CloseStream drops the new content and leaves the old file as it was.
        file->hasfailed = true;
        Fail(ERR_WRITING_DATABASE);
    }
}

void CopyDatabasevts(databasevts* source, databasevts* destination)
{
    if (!AreGiven(source, destination) || !AreGiven(source->topchunk) || source == destination)
        return;
    // The copy is complete before the destination changes, so the destination keeps its tree if
    // copying fails.
    KChunkPtr top = CopyOf(source->topchunk);
    if (!top)
        return;
    SetTree(destination, std::move(top));
    if (chunkvts* keyframer = FindSection(source, KFDATA))
        WhileMemoryLasts([&] { CarryParentsOver(keyframer, FindSection(destination, KFDATA)); });
}

void DisconnectDatabasevts(databasevts* db)
{
    if (AreGiven(db) && (db->topchunk || Fail(ERR_INVALID_DATABASE)))
        DetachChunkTreevts(db->topchunk);
}

int32_t GetM3dVersionvts(databasevts** db)
{
    return GetRelease(HasVersion(db, eM3dOnly) ? Find((*db)->topchunk, M3D_VERSION) : nullptr,
                      kCurrentVersion);
}

int32_t GetMeshVersionvts(databasevts** db)
{
    return GetRelease(HasVersion(db, eScenes) ? Find((*db)->topchunk, MESH_VERSION) : nullptr,
                      kCurrentVersion);
}

int32_t GetKfVersionvts(databasevts** db)
{
    // The revision is the first field of the header, so reading the leading 16 bits of KFHDR is
    // enough.
    return GetRelease(HasVersion(db, eScenes) ? Find(FindSection(*db, KFDATA), KFHDR) : nullptr,
                      kCurrentKeyframerRevision);
}

int32_t GetDatabaseVersionvts(databasevts** db)
{
    // An empty database behind a valid pointer is answered without an error, while a null db still
    // goes through AreGiven.
    if ((db && !*db) || !HasVersion(db, eScenesAndLibraries))
        return kUnknownRelease;
    const dbtypevts type = GetDatabaseTypevts(*db);
    // Past the checks above, a type that is neither of these two has no version chunk to ask for
    // and counts as current.
    return type == M3D_DB      ? GetM3dVersionvts(db)
           : type == CMAGIC_DB ? GetMeshVersionvts(db)
                               : kCurrentRelease;
}

void PutM3dVersionvts(databasevts** db)
{
    if (HasVersion(db, eM3dOnly, ERR_INVALID_DATA))
        SetValue(Renew((*db)->topchunk, M3D_VERSION), &kCurrentVersion);
}

void PutMeshVersionvts(databasevts** db)
{
    // MESH_VERSION belongs in MDATA, which is added first if the database has none.
    if (HasVersion(db, eScenes, ERR_INVALID_DATA))
        SetValue(Renew(FindOrAddSection(*db, MDATA), MESH_VERSION), &kCurrentVersion);
}

void PutKfVersionvts(databasevts** db)
{
    if (kfhdrdatavts* header = HasVersion(db, eScenes) ? EditKeyframerHeader(*db) : nullptr)
        header->revision = kCurrentKeyframerRevision;
}

void PutDatabaseVersionsvts(databasevts** db)
{
    if (!AreGiven(db) || !IsOfKind(*db, eScenes))
        return;
    // If the database is not of the eM3dOnly kind, this call does nothing and raises no error, and
    // the other two still run.
    PutM3dVersionvts(db);
    PutMeshVersionvts(db);
    PutKfVersionvts(db);
}

} // namespace nyxsdk_cm_infra
