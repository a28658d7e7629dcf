// What other applications keep in a file. The values in an entry are not looked at.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/lists.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// Callers count on an empty range when the holder has no section or the section has no entries.
KSameTag EntriesIn(chunkvts* holder) { return {Find(Find(holder, XDATA_SECTION), XDATA_ENTRY)}; }

char* CopyApplicationName(chunkvts* entry)
{
    const KData<namedatavts> data(Find(entry, XDATA_APPNAME));
    return DuplicateText(TextOf(data ? data->name : nullptr));
}

chunkvts* FindEntry(chunkvts* holder, std::string_view application)
{
    // Entries without a name chunk are passed over, and if two entries carry the same name the
    // first one wins.
    for (chunkvts* entry : EntriesIn(holder))
        if (const KData<namedatavts> data(Find(entry, XDATA_APPNAME));
            data && TextOf(data->name) == application)
            return entry;
    return nullptr;
}

chunkvts* FindEntry(chunkvts* holder, uint32_t index)
{
    // The index is counted down: with 2, two entries are passed over and the third is returned. An
    // index past the last entry ends in null.
    for (chunkvts* entry : EntriesIn(holder))
        if (index-- == 0)
            return entry;
    return nullptr;
}

/// Into memory, as a save would write it. Tells the size, also when the room is too small.
size_t WriteInto(std::span<char> room, chunkvts* entry)
{
    // An empty room makes this a pure measurement, which CopyOut uses to learn how much to
    // allocate.
    KOutput output(room);
    // The tree goes into memory and not into a slot of the file table, hence NO_FILE_INDEX.
    WriteTree(output, entry, NO_FILE_INDEX);
    return output.GetSize();
}

xdatablobvts* CopyOut(chunkvts* original)
{
    const KChunkPtr entry = CopyOf(original);
    // The first pass writes nowhere and only tells the size, the second fills a buffer of exactly
    // that size.
    const size_t size = entry ? WriteInto({}, entry.get()) : 0;
    KMemoryPtr<char> bytes(static_cast<char*>(errorpendingvts ? nullptr : Allocate(size)));
    xdatablobvts* blob = nullptr;
    // The order matters: the buffer is tested before it is written to, and the blob is made only
    // after the second pass gave the same size. On failure the smart pointers free the buffer and
    // the copy.
    if (!bytes || WriteInto({bytes.get(), size}, entry.get()) != size || errorpendingvts ||
        !InitRecord(&blob))
        return nullptr;
    // The blob holds the entry's content without its own chunk header. The two ranges overlap, so
    // memmove is needed. The allocation stays size bytes long while the blob reports kHeaderSize
    // less.
    std::memmove(bytes.get(), bytes.get() + kHeaderSize, size - kHeaderSize);
    *blob = {uint32_t(size - kHeaderSize), bytes.release()};
    return blob;
}

chunkvts* FindMesh(databasevts* db, const char* name)
{
    // The name is looked up among objects only, and the extended data hangs on the mesh chunk
    // inside the object. The result is null if either is not there.
    return AreGiven(db, name) ? Find(FindByName(db, {eObjects}, name), N_TRI_OBJECT) : nullptr;
}

} // namespace

uint32_t CountXDataEntriesvts(chunkvts* holder)
{
    return AreGiven(holder) ? uint32_t(EntriesIn(holder).GetCount()) : 0;
}

void GetXDataEntryListvts(chunkvts* holder, chunklistvts** list)
{
    if (!AreGiven(holder, list) || !InitChunkList(list, EntriesIn(holder).GetCount()))
        return;
    chunklistentryvts* listed = (*list)->list;
    // The list was sized from this same range, so the write position stays inside it. The names
    // are copies, but the entry pointers lead into the tree and are good only as long as it
    // stands.
    for (chunkvts* entry : EntriesIn(holder))
        *listed++ = {CopyApplicationName(entry), entry};
}

void GetXDataAppNamesvts(chunkvts* holder, namelistvts** list)
{
    if (!AreGiven(holder, list))
        return;
    InitNameListvts(list, CountXDataEntriesvts(holder));
    KSameTag entries = EntriesIn(holder);
    // The list is tested in each round because InitNameListvts may have made none, and its own
    // count sets the limit.
    for (uint32_t i = 0; *list && i < (*list)->count; ++i, ++entries)
        (*list)->names[i] = CopyApplicationName(*entries);
}

void FindXDataEntryByAppNamevts(chunkvts* holder, const char* application, chunkvts** entry)
{
    if (AreGiven(holder, application, entry))
        *entry = FindEntry(holder, application);
}

void GetXDataEntryByIndexvts(chunkvts* holder, uint32_t index, chunkvts** entry)
{
    // The entry handed out is the one in the tree and not a copy. An index out of range sets it to
    // null.
    if (AreGiven(holder, entry))
        *entry = FindEntry(holder, index);
}

void CopyXDataByAppNamevts(chunkvts* holder, const char* application, xdatablobvts** blob)
{
    if (AreGiven(holder, application, blob))
        *blob = CopyOut(FindEntry(holder, application));
}

void CopyXDataByIndexvts(chunkvts* holder, uint32_t index, xdatablobvts** blob)
{
    if (AreGiven(holder, blob))
        *blob = CopyOut(FindEntry(holder, index));
}

void PutXDataEntryvts(chunkvts* holder, const char* application, chunkvts* entry)
{
    if (!AreGiven(holder, application, entry))
        return;
    // The application name only picks the entry to be replaced. It is not written into the copy,
    // so the entry must already carry that name to be found under it later.
    chunkvts* former = FindEntry(holder, application);
    // A copy goes into the tree and the caller keeps the entry. It replaces the application's
    // former entry, joins an existing section, or goes into a new section under the holder's
    // N_TRI_OBJECT.
    KChunkPtr copy = CopyOf(entry);
    if (copy && former)
        Replace(former, std::move(copy));
    else if (chunkvts* section = Find(holder, XDATA_SECTION))
        Insert(section, std::move(copy));
    else
        Insert(NewChildChunkvts(XDATA_SECTION, Find(holder, N_TRI_OBJECT)), std::move(copy));
    // This is raised on top of the error that caused the failure.
    if (errorpendingvts)
        Fail(ERR_CODE_21);
}

uint32_t CountObjectXDatavts(databasevts* db, const char* object)
{
    return uint32_t(EntriesIn(FindMesh(db, object)).GetCount());
}

void GetObjectXDataByIndexvts(databasevts* db, const char* object, uint32_t index, xdatablobvts** blob)
{
    // The blob pointer is checked before the search. If the mesh is not found, the caller's blob
    // stays untouched.
    if (chunkvts* mesh = AreGiven(blob) ? FindMesh(db, object) : nullptr)
        CopyXDataByIndexvts(mesh, index, blob);
}

void GetObjectXDataByAppNamevts(databasevts* db, const char* object, const char* application,
                                xdatablobvts** blob)
{
    if (chunkvts* mesh = AreGiven(application, blob) ? FindMesh(db, object) : nullptr)
        CopyXDataByAppNamevts(mesh, application, blob);
}

void GetNodeXDatavts(databasevts* db, const char* node, uint32_t tag, chunkvts** section)
{
    // The caller gets a copy of the whole section, not a pointer into the tree. If the node or its
    // section is missing, the caller's pointer is not changed.
    if (chunkvts* found = AreGiven(section) ? Find(FindNodeByNamevts(db, node, tag), XDATA_SECTION) : nullptr)
        CopyChunkvts(found, section);
}

} // namespace nyxsdk_cm_infra
