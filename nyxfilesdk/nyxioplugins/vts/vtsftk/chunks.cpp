// The tree of chunks, and its way out of and into a file.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunks.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// Bounds the recursion of ReadSubChunks, whose depth the file decides. Chunks may lie 64 levels
// below the starting one; a sub-chunk of those is an ERR_INVALID_CHUNK.
constexpr int kDeepestNesting = 64;

KChunkPtr AllocateChunk()
{
    chunkvts* chunk = nullptr;
    InitRecord(&chunk);
    return KChunkPtr(chunk);
}

bool IsValueOfExtendedData(uint32_t tag) { return tag >= XDATA_APPNAME && tag <= XDATA_RFU1; }

/// What an XDATA_ENTRY holds is another application's: what is not understood there is dropped from the tree.
bool ReadSubChunks(chunkvts* parent, bool isExtendedData, int depth)
{
    KInput data = OpenChunk(parent);
    if (!SkipData(data, parent->tag))
        return false;
    const filevts* file = FileOf(parent);
    const uint64_t end = uint64_t(parent->position) + GetStoredSize(parent);
    // What is left behind the chunk's own fields is its sub-chunks. A chunk at 100 with a stored
    // size of 50 ends at 150; with 36 bytes left, the first sub-chunk is at 114.
    uint64_t position = end - data.BytesLeft();
    // New sub-chunks go behind those that the parent already has.
    chunkvts** link = &parent->children;
    while (*link)
        link = &(*link)->sibling;

    // The subtraction cannot wrap, since position never passes end. A rest too short for a header
    // is no error.
    while (end - position >= kHeaderSize) {
        KInput header(file, position, kHeaderSize);
        const uint32_t tag = header.Read<uint16_t>(), size = header.Read<uint32_t>();
        if (!header.IsGood())
            return false;
        if (isExtendedData && !IsValueOfExtendedData(tag))
            break;
        // A size that runs past the entry is not trusted here: only the header is passed over, and
        // the search goes on right behind it.
        if (isExtendedData && size > end - position) {
            parent->ispartial = true;
            position += kHeaderSize;
            continue;
        }
        // A size below that of a header must fail, as a size of 0 would keep the loop at the same
        // place for ever.
        if (size < kHeaderSize || size > end - position || depth >= kDeepestNesting)
            return Fail(ERR_INVALID_CHUNK);

        // Linked before it is filled and descended into, so that after a failure the parent owns
        // what was read so far.
        chunkvts* child = *link = AllocateChunk().release();
        if (!child)
            return false;
        *child = {.tag = tag,
                  .size = size,
                  .position = uint32_t(position),
                  .readindex = file->index,
                  .readserial = file->serial,
                  .readsize = size};
        if (LayoutOf(tag).Is(KLayout::eParent) && !ReadSubChunks(child, tag == XDATA_ENTRY, depth + 1))
            return false;
        link = &child->sibling;
        position += size;
    }
    parent->ispartial |= isExtendedData && position < end;
    return true;
}

void ReadTree(chunkvts* chunk, bool isExtendedData)
{
    if (!AreGiven(chunk))
        return;
    const filevts* file = FileOf(chunk);
    // Signed 64 bits, so that adding the position below cannot wrap. Sub-chunks are checked
    // against their parent, but the top chunk has only the file's size to be checked against.
    const int64_t size = GetStoredSize(chunk);
    if (file && (size < kHeaderSize || chunk->position + size > GetFileSize(file)))
        Fail(ERR_INVALID_CHUNK);
    if (errorpendingvts || !ReadSubChunks(chunk, isExtendedData, 0))
        Fail(ERR_READING_DATABASE);
}

/// Tells whether the sub-chunks are to follow.
bool WriteOwnData(KOutput& output, chunkvts* chunk)
{
    const KLayout& layout = LayoutOf(chunk->tag);
    const bool isTwofold = layout.Is(KLayout::eTwofold);
    // A twofold chunk is written either from its sub-chunks or from its data, not both. A partial
    // one goes by its data, since its sub-chunks would lose what the tree left out.
    const bool isFromSubChunks = isTwofold && chunk->children && !chunk->ispartial;
    const size_t lead = layout.Is(KLayout::eVerbatim) ? layout.mSize : 0;
    if (!isFromSubChunks || lead)
        ReadChunkDatavts(chunk);
    // A lead is the fixed part in front of the sub-chunks. The stored size is compared first, so
    // that a chunk too short for it is not read past its end.
    if (!isFromSubChunks)
        WriteData(output, chunk);
    else if (lead)
        output.WriteBytes(GetStoredSize(chunk) >= kHeaderSize + lead ? chunk->data : nullptr, lead);
    return isFromSubChunks || !isTwofold;
}

} // namespace

chunkvts* vtsftk::Next(chunkvts* chunk, uint32_t tag)
{
    while (chunk && chunk->tag != tag)
        chunk = chunk->sibling;
    return chunk;
}

chunkvts* vtsftk::Find(chunkvts* chunk, uint32_t tag)
{
    if (!chunk || chunk->tag == tag)
        return chunk;
    // Depth goes before nearness: a match deep below the first child is found before the second
    // child itself.
    for (chunkvts* child = chunk->children; child; child = child->sibling)
        if (chunkvts* found = Find(child, tag))
            return found;
    return nullptr;
}

size_t KSameTag::GetCount() const
{
    size_t count = 0;
    for (KSameTag walk = *this; walk.mChunk; ++walk)
        ++count;
    return count;
}

KChunkPtr vtsftk::NewChunk(uint32_t tag)
{
    KChunkPtr chunk = errorpendingvts ? nullptr : AllocateChunk();
    if (chunk)
        chunk->tag = tag;
    return chunk;
}

KChunkPtr vtsftk::CopyOf(chunkvts* chunk)
{
    KChunkPtr copy = chunk ? NewChunk(chunk->tag) : nullptr;
    if (!copy)
        return nullptr;
    *copy = *chunk;
    // Must come before anything that can fail: releasing the copy would otherwise free the
    // source's data, sub-chunks and siblings.
    copy->data = copy->sibling = copy->children = nullptr;
    // A source with an open file can read its data again, so the copy takes the block over instead
    // of duplicating it.
    if (FileOf(chunk))
        copy->data = std::exchange(chunk->data, nullptr);
    else
        CopyChunkDatavts(chunk, copy.get());
    chunkvts** link = &copy->children;
    for (chunkvts* child = chunk->children; child && (*link = CopyOf(child).release());
         child = child->sibling)
        link = &(*link)->sibling;
    return errorpendingvts ? nullptr : std::move(copy);
}

chunkvts* vtsftk::Insert(chunkvts* parent, KChunkPtr child, chunkvts* known)
{
    if (!parent || !child)
        return nullptr;
    const int rank = GetChunkOrdervts(child->tag);
    chunkvts** link = known ? &known->sibling : &parent->children;
    // Higher ranks come first, and equal ones keep the order of insertion. With ranks 9, 5, 5, 2,
    // a new 5 goes in front of the 2.
    while (*link && GetChunkOrdervts((*link)->tag) >= rank)
        link = &(*link)->sibling;
    child->sibling = *link;
    *link = child.release();
    return *link;
}

chunkvts* vtsftk::Renew(chunkvts* parent, uint32_t tag)
{
    chunkvts* child = errorpendingvts ? nullptr : Child(parent, tag);
    if (!child)
        return Add(parent, tag);
    // Clearing keeps the place among the siblings but resets the tag, which is therefore set
    // again.
    ClearChunkvts(child);
    child->tag = tag;
    return child;
}

void vtsftk::Replace(chunkvts* old, KChunkPtr replacement)
{
    std::swap(*old, *replacement);
    // The siblings are swapped back, so the old chunk stays in its list. Without this, releasing
    // the replacement would free all that follows the old chunk.
    std::swap(old->sibling, replacement->sibling);
}

void vtsftk::WriteTree(KOutput& output, chunkvts* chunk, uint8_t slot)
{
    if (chunk->tag == NULL_CHUNK || chunk->tag == PARENT_NAME)
        return;
    chunk->writeindex = slot;
    const uint64_t start = output.GetSize();
    output.Write(uint16_t(chunk->tag));
    // Provisional: the true size is known only after the sub-chunks are written, and is put in
    // below if it differs.
    output.Write(chunk->size);
    const bool hasSubChunks = WriteOwnData(output, chunk);
    if (!errorpendingvts)
        FreeFileChunkDatavts(chunk);
    for (chunkvts* child = chunk->children; hasSubChunks && child && !errorpendingvts; child = child->sibling)
        WriteTree(output, child, slot);

    const uint64_t size = output.GetSize() - start;
    if (size > UINT32_MAX)
        output.Fail();
    if (errorpendingvts || size == chunk->size)
        return;
    // The size lies behind the two bytes of the tag: for a chunk that starts at 100, bytes 102 to
    // 105 are overwritten.
    output.Overwrite(start + sizeof(uint16_t), uint32_t(size));
    // Taken before size changes, so that the chunk can still be read with the length it has in its
    // old file.
    chunk->readsize = GetStoredSize(chunk);
    chunk->size = uint32_t(size);
}

void InitChunkvts(chunkvts** chunk)
{
    if (AreGiven(chunk))
        *chunk = AllocateChunk().release();
}

void InitChunkAsvts(chunkvts** chunk, uint32_t tag)
{
    InitChunkvts(chunk);
    if (!errorpendingvts)
        (*chunk)->tag = tag;
}

void* InitChunkWithDatavts(chunkvts** chunk, uint32_t tag)
{
    InitChunkAsvts(chunk, tag);
    return errorpendingvts ? nullptr : InitChunkDatavts(*chunk);
}

// Releases the siblings behind the chunk too, so a single chunk must be unlinked first. Siblings
// are taken in a loop; only levels of children cost recursion.
void ReleaseChunkvts(chunkvts** chunk)
{
    for (chunkvts* next = chunk ? std::exchange(*chunk, nullptr) : nullptr; next;) {
        chunkvts* released = std::exchange(next, next->sibling);
        ClearChunkvts(released);
        Free(released);
    }
}

void ClearChunkvts(chunkvts* chunk)
{
    if (!chunk)
        return;
    FreeChunkDatavts(chunk);
    ReleaseChunkvts(&chunk->children);
    *chunk = {.sibling = chunk->sibling};
}

// Appends without regard to rank, and siblings behind the child come along.
void AddChildChunkvts(chunkvts* parent, chunkvts* child)
{
    if (!AreGiven(parent, child))
        return;
    chunkvts** link = &parent->children;
    while (*link)
        link = &(*link)->sibling;
    *link = child;
}

// The parent takes ownership. The child must have no siblings, as Insert overwrites that link.
void AddChildOrderedvts(chunkvts* parent, chunkvts* child)
{
    if (AreGiven(parent, child))
        Insert(parent, KChunkPtr(child));
}

chunkvts* NewChildChunkvts(uint32_t tag, chunkvts* parent)
{
    return !errorpendingvts && AreGiven(parent) ? Add(parent, tag) : nullptr;
}

void AddValueChunkvts(chunkvts* parent, uint32_t tag, const void* value)
{
    const KLayout& layout = LayoutOf(tag);
    // Only plain numbers of one to four bytes are taken; a point of three floats gives
    // ERR_INVALID_ARG.
    const bool fits = layout.mSize && layout.mSize <= sizeof(uint32_t) && !layout.Is(KLayout::eVerbatim);
    if (AreGiven(value) && (fits || Fail(ERR_INVALID_ARG)))
        SetValue(NewChildChunkvts(tag, parent), value);
}

void ReplaceOrAddChildvts(chunkvts* parent, uint32_t tag, chunkvts** child)
{
    if (AreGiven(parent, child))
        *child = Renew(parent, tag);
}

void FindChunkvts(chunkvts* chunk, uint32_t tag, chunkvts** found)
{
    if (AreGiven(found))
        *found = Find(chunk, tag);
}

// The search begins at the chunk itself, so to go on from a match pass its sibling.
void FindNextChunkvts(chunkvts* chunk, uint32_t tag, chunkvts** found)
{
    if (AreGiven(found))
        *found = Next(chunk, tag);
}

void CopyChunkvts(chunkvts* source, chunkvts** copy)
{
    if (AreGiven(source, copy))
        *copy = CopyOf(source).release();
}

void DetachChunkTreevts(chunkvts* chunk)
{
    if (!AreGiven(chunk) || errorpendingvts)
        return;
    // The data must be in memory before the indices are reset, for afterwards no file is known to
    // read it from.
    ReadChunkDatavts(chunk);
    if (errorpendingvts)
        return;
    chunk->readindex = chunk->writeindex = NO_FILE_INDEX;
    for (chunkvts* child = chunk->children; child; child = child->sibling)
        DetachChunkTreevts(child);
}

uint32_t ChunkChecksumvts(chunkvts* chunk)
{
    if (!AreGiven(chunk) || chunk->readindex == NO_FILE_INDEX)
        return 0;
    KInput input = OpenChunk(chunk, 0);
    uint32_t sum = 0;
    // The size must stay even, so that i has the same parity as the offset in the chunk in every
    // round. Bytes at odd offsets count 256 times: 1, 2, 3 give 1 + 512 + 3 = 516.
    uint8_t bytes[4096];
    while (input.IsGood() && input.BytesLeft()) {
        const size_t count = std::min<uint64_t>(input.BytesLeft(), sizeof(bytes));
        input.ReadBytes(bytes, count);
        for (size_t i = 0; i < count; ++i)
            sum += bytes[i] << (i % 2 * 8);
    }
    return input.IsGood() ? sum : 0;
}

void ReadChunkTreevts(chunkvts* chunk) { ReadTree(chunk, false); }
void ReadXDataTreevts(chunkvts* entry) { ReadTree(entry, true); }

void WriteChunkTreevts(chunkvts* chunk, uint8_t slot)
{
    filevts* file = GetFileByIndexvts(slot);
    if (AreGiven(chunk) && !errorpendingvts) {
        char buffer[32 * 1024];
        KOutput output(file, buffer);
        WriteTree(output, chunk, slot);
    }
    // Reading chunks during the write may have made another file current, so this comes
    // afterwards.
    SetCurrentFileByIndexvts(slot);
    // An error that was pending on entry marks the file as well, since nothing was written.
    if (file && errorpendingvts)
        file->hasfailed = true;
}

} // namespace nyxsdk_cm_infra
