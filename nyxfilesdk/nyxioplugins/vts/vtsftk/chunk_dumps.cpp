// Chunks as text.

#include "nyxfilesdk/base/byte_order.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunks.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/printer.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// With dumplevelvts at 0 a dump holds headers alone. At 2 it also lists array elements and the
// names of set node flags. A value between them, such as 1, still prints the data, with the keys
// of tracks, but only the counts of arrays.
constexpr int32_t kHeadersOnly = 0, kWithElements = 2;

using KBitName = std::pair<uint16_t, const char*>;

// clang-format off
#define BIT(name) {name, #name}
constexpr KBitName kNodeFlags1[] = {
    BIT(NODE_RENDOB_HIDE), BIT(NODE_OFF), BIT(ATKEY1), BIT(ATKEY2), BIT(ATKEY3), BIT(ATKEY4), BIT(ATKEY5),
    BIT(ATKEYFLAGS), BIT(MARK_NODE), BIT(DISABLE_NODE), BIT(HIDE_NODE), BIT(FAST_NODE), BIT(PRIMARY_NODE),
    BIT(NODE_CALC_PATH)};
constexpr KBitName kNodeFlags2[] = {
    BIT(NODE_HAS_PATH), BIT(NODE_AUTO_SMOOTH), BIT(NODE_FROZEN), BIT(NODE_ANI_HIDDEN), BIT(NODE_MOTION_BLUR),
    BIT(NODE_BLUR_BRANCH), BIT(NODE_MORPH_MTL), BIT(NODE_MORPH_OB)};
constexpr KBitName kTilingFlags[] = {
    {0x001, "TEX_DECAL"}, {0x002, "TEX_MIRROR"}, {0x004, "TEX_UNUSED1"}, {0x008, "TEX_INVERT"}, {0x010, "TEX_NOWRAP"},
    {0x020, "TEX_SAT"}, {0x040, "TEX_ALPHA_SOURCE"}, {0x080, "TEX_TINT"}, {0x100, "TEX_DONT_USE_ALPHA"},
    {0x200, "TEX_RGB_TINT"}};
// clang-format on

/// The values for one text of the table of layouts.
class KValues
{
public:
    void Add(KPrinted value) { mValues[mCount++] = value; }
    // The kind comes from the caller because a field's own kind may say track or array instead of
    // how its numbers are coded. A byte 0xFF becomes -1 when signed and 255 otherwise.
    void AddNumbers(const void* numbers, const KField& field, KField::EKind kind)
    {
        const bool isSigned = kind == KField::eSigned;
        for (size_t i = 0; i < field.mCount; ++i) {
            const char* number = static_cast<const char*>(numbers) + i * field.mWidth;
            if (kind == KField::eFloats)
                Add(LoadNumber<float>(number, false));
            else if (field.mWidth == 1)
                Add(isSigned ? int8_t(*number) : uint8_t(*number));
            else if (field.mWidth == 2)
                Add(isSigned ? LoadNumber<int16_t>(number, false) : LoadNumber<uint16_t>(number, false));
            else
                Add(LoadNumber<int32_t>(number, false));
        }
    }
    operator std::span<const KPrinted>() const { return {mValues, mCount}; }

private:
    // Add does not check this room. The counts of a layout's fields, plus the index that
    // PrintArray puts in front, must come to no more than 16.
    KPrinted mValues[16];
    size_t mCount = 0;
};

// Names come out in the order of the table. A word of 0 prints nothing, which PrintNodeHeader uses
// to leave the names out.
void PrintBits(KPrinter& print, const char* format, std::span<const KBitName> names, uint16_t word)
{
    for (const auto& [bits, name] : names)
        if (word & bits)
            print(format, {name});
}

// Bit i of the flags, entry i of kKeyValues and label i belong together, so the three orders must
// match. Flags of 5 print the frame, then Tens and Bias. A value whose bit is clear is left out.
void PrintKeyHeader(KPrinter& print, const keyheadervts& key)
{
    constexpr const char* kLabels[] = {"Tens", "Cont", "Bias", "Ease to", "Ease from"};
    print("Frame %u", {key.frame});
    for (size_t bit = 0; bit < std::size(kKeyValues); ++bit)
        if (key.flags >> bit & 1)
            print(", %s %.2f", {kLabels[bit], key.*kKeyValues[bit]});
    print("\n");
}

void PrintTrack(KPrinter& print, const KLayout& layout, const trackdatavts& track)
{
    const KField& field = layout.mFields[0];
    const size_t size = field.GetValueSize();
    print("%u Keys, %x Flags.\n", {track.header.keycount, track.header.flags});
    // Values may be null only where a value takes no bytes, as in a hide track; its keys are then
    // still listed. If values are missing although they have a size, only the line with the count
    // is printed.
    for (size_t i = 0; i < track.header.keycount && track.keys && (track.values || !size); ++i) {
        PrintKeyHeader(print, track.keys[i]);
        const char* value = static_cast<const char*>(track.values) + i * size;
        KValues values;
        // An eTrack value is a row of floats. Any later kind is taken as a name that lies within
        // the value itself, not behind a pointer.
        field.mKind == KField::eTrack ? values.AddNumbers(value, field, KField::eFloats)
                                      : values.Add(NameIn(value, size));
        print.Print(layout.mDump, values);
    }
}

void PrintArray(KPrinter& print, uint32_t tag, const char* plural, KField::EKind kind, const void* data)
{
    const KField& field = LayoutOf(tag).mFields[0];
    // The element type does not matter for reading the count and the pointer, so one view serves
    // all arrays. The step from element to element comes from the field's value size instead.
    const auto& array = MemberAt<arraydatavts<void>>(data, 0);
    print("%u %s\n", {array.count, plural});
    for (size_t i = 0; dumplevelvts == kWithElements && array.elements && i < array.count; ++i) {
        KValues values;
        // The index goes first, so the layout's text must begin with a place for it.
        values.Add(i);
        values.AddNumbers(static_cast<const char*>(array.elements) + i * field.GetValueSize(), field, kind);
        print.Print(LayoutOf(tag).mDump, values);
    }
}

void PrintNodeHeader(KPrinter& print, const nodehdrdatavts& header)
{
    const bool namesBits = dumplevelvts == kWithElements;
    print("Object name: %s\nFlags 1: %x\n", {header.name, header.flags1});
    PrintBits(print, "%s\n", kNodeFlags1, namesBits ? header.flags1 : 0);
    print("Flags 2: %x\n", {header.flags2});
    PrintBits(print, "%s\n", kNodeFlags2, namesBits ? header.flags2 : 0);
    // The index is signed in the record but printed unsigned: -1 gives "No Parent", while a stored
    // -25536 appears as 40000.
    print(header.parentindex == -1 ? "No Parent\n" : "Parent %i\n", {uint16_t(header.parentindex)});
}

void PrintTiling(KPrinter& print, uint16_t word)
{
    print("Map flags of");
    PrintBits(print, " %s", kTilingFlags, word);
    // NONE depends on the whole word, not on the names found. 0x011 prints TEX_DECAL and
    // TEX_NOWRAP; a word with only bits outside the table prints no name and no NONE.
    print(word ? "\n" : " NONE\n");
}

void PrintFields(KPrinter& print, const KLayout& layout, const void* data)
{
    // This relies on the order of the enumeration: eTrack and whatever follows it are kinds of
    // track.
    if (layout.mFields[0].mKind >= KField::eTrack)
        return PrintTrack(print, layout, MemberAt<trackdatavts>(data, 0));
    if (!*layout.mDump)
        return;
    KValues values;
    // Values are added in the order of the fields, so the layout's text must use them in that
    // order. An array gives only its count, and what is neither numbers nor an array is read as a
    // pointer to a name.
    for (const KField& field : layout.GetFields()) {
        if (field.IsNumbers())
            values.AddNumbers(&MemberAt<char>(data, field.mOffset), field, field.mKind);
        else if (field.mKind == KField::eArray)
            values.Add(MemberAt<arraydatavts<void>>(data, field.mOffset).count);
        else
            values.Add(MemberAt<const char*>(data, field.mOffset));
    }
    print.Print(layout.mDump, values);
}

void PrintData(KPrinter print, chunkvts* chunk)
{
    const void* data = ReadChunkDatavts(chunk);
    // Handled before the switch, because a PARENT_NAME without data still prints a line, whereas
    // other chunks without data print nothing.
    if (chunk->tag == PARENT_NAME) {
        const std::string_view name = TextOf(data ? MemberAt<parentnamevts>(data, 0).name : nullptr);
        return print(name.empty() ? "No Parent\n" : "Parent name: %s\n", {name});
    }
    // clang-format off
    switch (data ? chunk->tag : NULL_CHUNK) {
    // Missing data is turned into this tag above, so the cases below can use data without a test.
    case NULL_CHUNK:        return;
    case POINT_ARRAY:
    case TEX_VERTS:         return PrintArray(print, chunk->tag, "Vertices", KField::eFloats, data);
    case POINT_FLAG_ARRAY:  return PrintArray(print, chunk->tag, "Flags", KField::eSigned, data);
    case FACE_ARRAY:        return PrintArray(print, chunk->tag, "Faces", KField::eUnsigned, data);
    case MESH_MATRIX:       return print.PrintMatrix(static_cast<const float*>(data));
    case MESH_TEXTURE_INFO: return print.PrintMapInfo(MemberAt<meshmapvts>(data, 0));
    case MAT_MAP_TILING:    return PrintTiling(print, MemberAt<uint16_t>(data, 0));
    case NODE_HDR:          return PrintNodeHeader(print, MemberAt<nodehdrdatavts>(data, 0));
    default:                return PrintFields(print, LayoutOf(chunk->tag), data);
    }
    // clang-format on
}

} // namespace

int32_t dumplevelvts = kWithElements;

void SetDumpLevelvts(int32_t level) { dumplevelvts = level; }

// Returns the tail of one constant string, three characters for each level: depth 2 gives its last
// six. Nothing is to be freed, and two results can be used in one call. A negative depth gives an
// empty indent, and one beyond the string gives all of it.
const char* GetIndentvts(int16_t depth)
{
    constexpr std::string_view kDeepest = "|  |  |  |  |  |  |  |  |  |  |  |  |  |  ";
    return kDeepest.data() + kDeepest.size() - std::clamp(3 * depth, 0, int(kDeepest.size()));
}

void DumpChunkHeadervts(std::FILE* stream, const chunkvts* chunk, int16_t depth)
{
    if (AreGiven(stream, chunk))
        std::fprintf(stream, "\n%sChunk %s (%xH) \n%sLength is %u (%xH) \n", GetIndentvts(depth),
                     ChunkTagNamevts(chunk->tag), chunk->tag, GetIndentvts(depth), chunk->size, chunk->size);
}

void DumpKeyHeadervts(std::FILE* stream, const keyheadervts* key, int16_t depth)
{
    if (KPrinter print(stream, GetIndentvts(depth)); AreGiven(stream, key))
        PrintKeyHeader(print, *key);
}

// Prints the chunk and all below it, parents first, but not the siblings of the chunk it is given.
void DumpChunkvts(std::FILE* stream, chunkvts* chunk, int16_t depth)
{
    if (!AreGiven(stream, chunk))
        return;
    DumpChunkHeadervts(stream, chunk, depth);
    if (dumplevelvts != kHeadersOnly)
        PrintData(KPrinter(stream, GetIndentvts(depth)), chunk);
    // Printing reads data from the file and may fail, so the walk stops at the first pending
    // error.
    for (chunkvts* child = chunk->children; child && !errorpendingvts; child = child->sibling)
        DumpChunkvts(stream, child, int16_t(depth + 1));
}

// Unlike DumpChunkvts, this also walks the siblings behind the first chunk, which is why the
// recursion passes just the first child. A null child ends it.
void DumpChunkChecksumsvts(std::FILE* stream, chunkvts* first, int16_t depth)
{
    for (chunkvts* chunk = AreGiven(stream) ? first : nullptr; chunk; chunk = chunk->sibling) {
        DumpChunkHeadervts(stream, chunk, depth);
        std::fprintf(stream, "%sChecksum Of %u\n", GetIndentvts(depth), ChunkChecksumvts(chunk));
        DumpChunkChecksumsvts(stream, chunk->children, int16_t(depth + 1));
    }
}

} // namespace nyxsdk_cm_infra
