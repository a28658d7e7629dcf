// The data of a chunk: one walk over the fields of its layout each reads, skips, writes, copies and frees it.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunks.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

using enum KField::EKind;
using KArray = arraydatavts<void>;

// A lower bound for the stored bytes of a key ahead of its value. ReadTrack uses it to judge a key
// count before it allocates anything.
constexpr size_t kShortestKey = 6;

uint32_t GetContentSize(const chunkvts* chunk)
{
    // Taking the larger value first keeps the unsigned subtraction from wrapping: a stored size
    // below the header's gives 0, not a huge number.
    return std::max(GetStoredSize(chunk), kHeaderSize) - kHeaderSize;
}

// With eTargetLast the walk is rotated by one, so the first field of the layout comes last in the
// file: three fields are visited as 1, 2, 0. Reading and writing both go through here and so agree
// on the order.
template <class Visit>
void InFileOrder(const KLayout& layout, Visit visit)
{
    const std::span<const KField> fields = layout.GetFields();
    for (size_t i = 0; i < fields.size(); ++i)
        visit(fields[(i + layout.Is(KLayout::eTargetLast)) % fields.size()]);
}

/// Visits each pointer in the data, with the size of its block.
template <class Visit>
void ForEachBlock(const KLayout& layout, void* data, Visit visit)
{
    // The visitor gets each pointer by reference, so it can replace or free the block in place.
    // Plain numbers are passed over, since they lie in the structure itself.
    for (const KField& field : layout.GetFields()) {
        if (field.mKind == eName || field.mKind == eFixedName) {
            char*& name = MemberAt<char*>(data, field.mOffset);
            visit(name, TextOf(name).size() + 1);
        } else if (field.mKind == eArray || field.mKind == eMasks) {
            KArray& array = MemberAt<KArray>(data, field.mOffset);
            visit(array.elements, array.count * field.GetValueSize());
        } else if (field.mKind == eBytes) {
            bytesdatavts& bytes = MemberAt<bytesdatavts>(data, field.mOffset);
            visit(bytes.bytes, bytes.length);
        } else if (!field.IsNumbers()) {
            trackdatavts& track = MemberAt<trackdatavts>(data, field.mOffset);
            visit(track.keys, track.header.keycount * sizeof(keyheadervts));
            visit(track.values, track.header.keycount * field.GetValueSize());
        }
    }
}

size_t GetDataSize(const chunkvts* chunk)
{
    // A verbatim chunk is measured by its stored size, so readsize has to be right before this is
    // called. Other layouts are rounded up to eight bytes: 20 becomes 27 / 8 * 8 = 24.
    const KLayout& layout = LayoutOf(chunk->tag);
    // A structure is as long as a multiple of its widest member.
    return layout.Is(KLayout::eVerbatim) ? GetContentSize(chunk) : (layout.mSize + 7) / 8 * 8;
}

void* ReadBlock(KInput& input, size_t width, size_t count)
{
    // The bytes are checked before the allocation, so a damaged count cannot ask for more memory
    // than the input could fill. A null block is an error only if the count is not zero.
    void* block = input.Holds(width * count) ? Allocate(width * count) : nullptr;
    if (block)
        input.ReadNumbers(block, width, count);
    else if (count)
        input.Fail();
    return block;
}

char* ReadName(KInput& input, const KField& field)
{
    // A count of 0 means a name without a length limit, which takes the rest of the input. It must
    // contain a terminator, because later code treats it as text; an empty input therefore fails.
    if (field.mCount == 0) {
        const size_t size = input.BytesLeft();
        auto* text = static_cast<char*>(ReadBlock(input, 1, size));
        if (!text || !std::memchr(text, 0, size)) {
            Free(text);
            input.Fail();
        }
        return text;
    }
    char name[kLongestName + 1];
    const bool isRead =
        field.mKind == eName ? input.ReadName(name, field.mCount + 1) : input.ReadFixedName(name);
    char* copy = isRead ? DuplicateText(name) : nullptr;
    if (!copy)
        input.Fail();
    return copy;
}

void ReadTrack(KInput& input, const KField& field, trackdatavts& track)
{
    track.header = input.ReadTrackHeader();
    const size_t count = track.header.keycount, size = field.GetValueSize();
    // A value in an eTrack has a known size, while a name takes at least one byte, its terminator.
    // Ten keys with values of 12 bytes thus need at least 10 * (6 + 12) = 180 bytes.
    if (!input.Holds(count * (kShortestKey + (field.mKind == eTrack ? size : 1))) || count == 0)
        return;
    track.keys = static_cast<keyheadervts*>(AllocateZeroed(count, sizeof(keyheadervts)));
    track.values = AllocateZeroed(count, size);
    // Keys may carry no value at all; then size is 0 and missing values are no error.
    if (!track.keys || (size && !track.values))
        input.Fail();
    for (size_t i = 0; i < count && input.IsGood(); ++i) {
        track.keys[i] = input.ReadKeyHeader();
        // Values lie in slots of equal size, for names too, so key i is found at i * size however
        // short its name is.
        char* value = static_cast<char*>(track.values) + i * size;
        field.mKind == eTrack ? input.ReadNumbers(value, field.mWidth, field.mCount)
                              : input.ReadName(value, size);
    }
}

void ReadField(KInput& input, const KField& field, void* data)
{
    if (field.IsNumbers()) {
        input.ReadNumbers(&MemberAt<char>(data, field.mOffset), field.mWidth, field.mCount);
    } else if (field.mKind == eName || field.mKind == eFixedName) {
        MemberAt<char*>(data, field.mOffset) = ReadName(input, field);
    } else if (field.mKind == eArray || field.mKind == eMasks) {
        KArray& array = MemberAt<KArray>(data, field.mOffset);
        // Masks have no count in the file, so it follows from the bytes left: 10 bytes with values
        // of 4 give 2 elements. The cap keeps the result within the 16 bits of count.
        const uint64_t fitting = std::min<uint64_t>(input.BytesLeft() / field.GetValueSize(), UINT16_MAX);
        array.count = field.mKind == eArray ? input.Read<uint16_t>() : uint16_t(fitting);
        array.elements = ReadBlock(input, field.mWidth, size_t(array.count) * field.mCount);
    } else if (field.mKind == eBytes) {
        const auto length = uint32_t(input.BytesLeft());
        MemberAt<bytesdatavts>(data, field.mOffset) = {length, ReadBlock(input, 1, length)};
    } else {
        ReadTrack(input, field, MemberAt<trackdatavts>(data, field.mOffset));
    }
}

/// A name that could not be read again is not written.
void WriteName(KOutput& output, const KField& field, std::string_view name, size_t longest)
{
    // A limit of 0 means none, matching the unlimited names in ReadName.
    if (longest && name.size() > longest)
        return output.Fail(ERR_STRING_TOO_LONG);
    field.mKind == eFixedName ? output.WriteFixedName(name) : output.WriteName(name);
}

void WriteTrack(KOutput& output, const KField& field, const trackdatavts& track)
{
    const size_t size = field.GetValueSize();
    // Checked before the header goes out, since the header announces keys that the loop would then
    // have to take from null arrays.
    if (track.header.keycount && (!track.keys || (size && !track.values)))
        return output.Fail(ERR_INVALID_DATA);
    output.WriteTrackHeader(track.header);
    for (size_t i = 0; i < track.header.keycount; ++i) {
        output.WriteKeyHeader(track.keys[i]);
        const char* value = static_cast<const char*>(track.values) + i * size;
        // The longest name is one less than the slot, which leaves room for the terminator when it
        // is read back.
        if (field.mKind == eTrack)
            output.WriteNumbers(value, field.mWidth, field.mCount);
        else
            WriteName(output, field, NameIn(value, size), size - 1);
    }
}

void WriteField(KOutput& output, const KField& field, const void* data)
{
    if (field.IsNumbers()) {
        output.WriteNumbers(&MemberAt<char>(data, field.mOffset), field.mWidth, field.mCount);
    } else if (field.mKind == eName || field.mKind == eFixedName) {
        WriteName(output, field, TextOf(MemberAt<char*>(data, field.mOffset)), field.mCount);
    } else if (field.mKind == eArray || field.mKind == eMasks) {
        const KArray& array = MemberAt<KArray>(data, field.mOffset);
        // Masks go out without a count, as ReadField works it out from the size of the chunk.
        if (field.mKind == eArray)
            output.Write(array.count);
        output.WriteNumbers(array.elements, field.mWidth, size_t(array.count) * field.mCount);
    } else if (field.mKind == eBytes) {
        const bytesdatavts& bytes = MemberAt<bytesdatavts>(data, field.mOffset);
        output.WriteBytes(bytes.bytes, bytes.length);
    } else {
        WriteTrack(output, field, MemberAt<trackdatavts>(data, field.mOffset));
    }
}

} // namespace

// A slot can be taken over by another file. A chunk with serial 3 whose slot now holds serial 5
// gets null, so it is never read from the wrong file.
filevts* vtsftk::FileOf(const chunkvts* chunk)
{
    filevts* file = GetFileByIndexvts(chunk->readindex);
    // A chunk that a host has tied to a slot by hand has no serial number.
    return file && (chunk->readserial == 0 || chunk->readserial == file->serial) ? file : nullptr;
}

uint32_t vtsftk::GetStoredSize(const chunkvts* chunk)
{
    return chunk->readsize ? chunk->readsize : chunk->size;
}

KInput vtsftk::OpenChunk(const chunkvts* chunk, uint32_t offset)
{
    filevts* file = FileOf(chunk);
    if (file)
        SetCurrentFilevts(file);
    const uint32_t size = GetStoredSize(chunk);
    // An offset beyond the end gives an empty input instead of wrapping: size 20 leaves 14 bytes
    // at offset 6 and 0 at offset 30. The position is added in 64 bits for the same reason.
    KInput input(file, uint64_t(chunk->position) + offset, size - std::min(size, offset));
    // Every chunk was found to lie within its parent; the top one has only the file around it.
    if (chunk->position == 0 && GetFileSize(file) < size)
        input.Fail();
    return input;
}

bool vtsftk::SkipData(KInput& input, uint32_t tag)
{
    const KLayout& layout = LayoutOf(tag);
    // Only a parent has to stop right behind its own data, where its children begin, so its fields
    // are walked one by one. For other tags the data fills the rest of the chunk.
    if (!layout.Is(KLayout::eParent))
        return input.Skip(input.BytesLeft());
    char name[kLongestName + 1];
    for (const KField& field : layout.GetFields()) {
        if (field.IsNumbers())
            input.Skip(field.GetValueSize());
        else if (field.mKind == eName)
            input.ReadName(name, field.mCount + 1);
        else if (field.mKind == eArray)
            input.Skip(input.Read<uint16_t>() * field.GetValueSize());
    }
    return input.IsGood();
}

void vtsftk::WriteData(KOutput& output, const chunkvts* chunk)
{
    const KLayout& layout = LayoutOf(chunk->tag);
    if (!chunk->data || chunk->tag == NULL_CHUNK || layout.Is(KLayout::eNeverInFile))
        return;
    if (layout.Is(KLayout::eVerbatim))
        return output.WriteBytes(chunk->data, GetContentSize(chunk));
    InFileOrder(layout, [&](const KField& field) { WriteField(output, field, chunk->data); });
}

bool vtsftk::GetValue(chunkvts* chunk, void* value, size_t room)
{
    const KData<char> data(chunk);
    // At most room bytes are copied, and value stays untouched when there is no data. Pointers
    // within the data are copied as pointers, without their blocks.
    if (data)
        std::memcpy(value, &*data, std::min(LayoutOf(chunk->tag).mSize, room));
    return bool(data);
}

void* vtsftk::Edit(chunkvts* chunk)
{
    if (!chunk || errorpendingvts || !ReadChunkDatavts(chunk))
        return nullptr;
    // Detaches the data from the file once it has been read. The order matters: with NO_FILE_INDEX
    // set first, ReadChunkDatavts would not load anything.
    chunk->readindex = NO_FILE_INDEX;
    return chunk->data;
}

chunkvts* vtsftk::SetValue(chunkvts* chunk, const void* value)
{
    // The copy is shallow: pointers in value pass to the chunk, and FreeChunkDatavts frees their
    // blocks later.
    if (void* data = NewData<void>(chunk))
        std::memcpy(data, value, LayoutOf(chunk->tag).mSize);
    return chunk;
}

chunkvts* vtsftk::SetText(chunkvts* chunk, std::string_view name)
{
    if (auto* data = NewData<namedatavts>(chunk))
        data->name = DuplicateText(name);
    return chunk;
}

chunkvts* vtsftk::SetBytes(chunkvts* chunk, const void* bytes, uint32_t size)
{
    if (auto* data = NewData<bytesdatavts>(chunk))
        *data = {size, Duplicate(bytes, size)};
    return chunk;
}

void SkipChunkDatavts(chunkvts* chunk)
{
    if (!AreGiven(chunk))
        return;
    // Unlike OpenChunk this passes no position, only the size without the header, so the current
    // file must already stand behind the header.
    KInput input(GetCurrentFilevts(), GetContentSize(chunk));
    SkipData(input, chunk->tag);
}

void* InitChunkDatavts(chunkvts* chunk)
{
    if (!AreGiven(chunk))
        return nullptr;
    FreeChunkDatavts(chunk);
    chunk->readindex = NO_FILE_INDEX;
    // Must precede GetDataSize, which prefers readsize: a verbatim chunk read with 40 bytes and
    // resized to 100 would otherwise get a block for the old size.
    chunk->readsize = LayoutOf(chunk->tag).Is(KLayout::eVerbatim) ? chunk->size : 0;
    chunk->data = AllocateZeroed(1, GetDataSize(chunk));
    return chunk->data;
}

void* ReadChunkDatavts(chunkvts* chunk)
{
    if (!AreGiven(chunk))
        return nullptr;
    const KLayout& layout = LayoutOf(chunk->tag);
    // Data already in memory is returned as it is, so repeated calls neither read again nor
    // overwrite changes.
    if (chunk->data || chunk->readindex == NO_FILE_INDEX || layout.Is(KLayout::eNeverInFile) ||
        !GetDataSize(chunk))
        return chunk->data;
    KInput input = OpenChunk(chunk);
    if (layout.Is(KLayout::eVerbatim))
        chunk->data = ReadBlock(input, 1, input.BytesLeft());
    else if (input.IsGood() && (chunk->data = AllocateZeroed(1, GetDataSize(chunk))))
        InFileOrder(layout, [&](const KField& field) { ReadField(input, field, chunk->data); });
    if (!input.IsGood())
        FreeChunkDatavts(chunk);
    return chunk->data;
}

void WriteChunkDatavts(chunkvts* chunk)
{
    // Data that is not loaded is not fetched here; the chunk then writes nothing.
    if (!AreGiven(chunk) || !chunk->data)
        return;
    SetCurrentFileByIndexvts(chunk->writeindex);
    KOutput output(GetFileByIndexvts(chunk->writeindex), {});
    WriteData(output, chunk);
}

void CopyChunkDatavts(chunkvts* source, chunkvts* target)
{
    if (!AreGiven(source, target) || source == target)
        return;
    FreeChunkDatavts(target);
    if (!source->data)
        return;
    // The data is that of the source's tag, whatever the target was.
    const KLayout& layout = LayoutOf(source->tag);
    // Tags that share one layout may differ, and the target then keeps its own.
    if (&LayoutOf(target->tag) != &layout)
        target->tag = source->tag;
    // The length of a verbatim block is known only from the stored size, so it has to travel with
    // the data.
    if (layout.Is(KLayout::eVerbatim))
        target->readsize = GetStoredSize(source);
    target->readindex = NO_FILE_INDEX;
    // At this point the pointers in the copy still lead to the source's blocks; the walk below
    // replaces them.
    target->data = Duplicate(source->data, GetDataSize(source));
    if (!target->data)
        return;
    bool isWhole = true;
    ForEachBlock(layout, target->data, [&]<class T>(T*& block, size_t size) {
        const bool isThere = block && size;
        // The walk goes on after a failed allocation, and the failed pointer becomes null.
        // Stopping early would leave pointers to the source's blocks, which FreeChunkDatavts would
        // then free.
        block = static_cast<T*>(Duplicate(block, size));
        isWhole &= !isThere || block;
    });
    if (!isWhole)
        FreeChunkDatavts(target);
}

void FreeChunkDatavts(chunkvts* chunk)
{
    if (!chunk || !chunk->data)
        return;
    // The blocks go first, because their pointers lie in the structure freed next. The tag selects
    // the layout, so it must not change while the chunk holds data.
    ForEachBlock(LayoutOf(chunk->tag), chunk->data, [](auto*& block, size_t) { Free(block); });
    Free(chunk->data);
}

void FreeFileChunkDatavts(chunkvts* chunk)
{
    // Data is dropped only while the file it came from is still open, since ReadChunkDatavts can
    // then load it again.
    if (chunk && FileOf(chunk))
        FreeChunkDatavts(chunk);
}

} // namespace nyxsdk_cm_infra
