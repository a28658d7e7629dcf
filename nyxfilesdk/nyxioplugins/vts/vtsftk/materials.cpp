/*
 * Translates between MAT_ENTRY chunk trees and materialvts records, and finds, deletes and copies
 * such entries in a database's material list. Two tables pair a tag with a member and the
 * functions that read and write it, and ReadFields and PutFields work through them. Maps, their
 * extra bytes and the cubic reflection don't fit one row and have functions of their own. A new
 * entry is built apart from the database and joins the list only when it is complete. Errors are
 * kept in the shared errorpendingvts, not returned, so a null result alone doesn't tell a missing
 * material from a failure.
 */
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// What is added before the fraction is cut off. Even a value that is cut gets a little, or one that was read
// as 53 percent would be put as 52.
constexpr double kCut = 0.001, kRounded = 0.5;

// Cuts towards zero after moving the value away from zero by the addend, then limits it to the
// target type. As uint8_t, 306 becomes 255 and -25.5 becomes 0.
template <class Integer>
Integer ToInteger(float scaled, double addend)
{
    using Limits = std::numeric_limits<Integer>;
    // NaN has to go first: it would pass through the clamp, and converting it to an integer is
    // undefined. The addend takes the value's sign, so that -52.9999 becomes -53 just as 52.9999
    // becomes 53.
    const double value = std::isnan(scaled) ? 0 : scaled + std::copysign(addend, scaled);
    return Integer(std::clamp<double>(value, Limits::min(), Limits::max()));
}

void AddPercent(chunkvts* parent, uint32_t tag, float value, double addend)
{
    // The addend decides the result: 0.126 is put as 13 with kRounded but as 12 with kCut.
    // Anything above 327.67 ends at 32767.
    const auto percent = ToInteger<int16_t>(value * 100, addend);
    SetValue(Add(parent, tag), &percent);
}

// Leaves the value alone when there is no percentage to read, so callers can set a default first
// or try another chunk on false.
bool GetPercent(chunkvts* chunk, float& value)
{
    const KData<int16_t> percent(chunk);
    if (percent)
        value = *percent / 100.0f;
    return bool(percent);
}

// Drops the result of GetByteColor, which ReadColor needs, to have the form that kCodecOf takes.
void ReadByteColor(chunkvts* chunk, fcolorvts& color) { GetByteColor(chunk, color); }

void PutByteColor(chunkvts* parent, uint32_t tag, const fcolorvts& color)
{
    // Cut, not rounded: 0.5 gives 127.5 and is put as 127.
    const auto byte = [](float value) { return ToInteger<uint8_t>(value * 255, kCut); };
    const color24vts bytes = {byte(color.r), byte(color.g), byte(color.b)};
    SetValue(Add(parent, tag), &bytes);
}

// Maps

/// A member's value and its bits in the MAT_MAP_TILING word.
struct KTilingBits
{
    // Exactly one of the two member pointers is set in a row; the loops tell numbers from flags by
    // testing mFlag.
    int32_t texturemapvts::*mNumber;
    bool texturemapvts::*mFlag;
    int32_t mValue;
    // May have more bits than mRead: tiling 2 is written as 0x011, but 0x010 is enough to read it.
    uint16_t mWritten;
    uint16_t mRead; // all must be set; of two rows that fit, the later counts
};

// clang-format off
constexpr KTilingBits kTilingBits[] = {
    {&texturemapvts::tiling,    nullptr,   1, 0x000, 0x000},
    {&texturemapvts::tiling,    nullptr,   3, 0x001, 0x001},
    {&texturemapvts::tiling,    nullptr,   2, 0x011, 0x010},
    {&texturemapvts::filtering, nullptr,   0, 0x000, 0x000},
    {&texturemapvts::filtering, nullptr,   1, 0x020, 0x020},
    {&texturemapvts::source,    nullptr,   0, 0x000, 0x000},
    {&texturemapvts::source,    nullptr,   1, 0x040, 0x040},
    {&texturemapvts::source,    nullptr,   4, 0x200, 0x200},
    {&texturemapvts::source,    nullptr,   2, 0x080, 0x080},
    {&texturemapvts::source,    nullptr,   3, 0x0C0, 0x0C0},
    {nullptr, &texturemapvts::mirrored,    1, 0x002, 0x002},
    {nullptr, &texturemapvts::negative,    1, 0x008, 0x008},
    {nullptr, &texturemapvts::ignorealpha, 1, 0x100, 0x100},
};
// clang-format on

void ReadTiling(chunkvts* chunk, texturemapvts& map)
{
    // Stays 0 if no value is read, which gives tiling 1, filtering 0, source 0 and no flags.
    uint16_t word = 0;
    GetValue(chunk, &word);
    for (const KTilingBits& bits : kTilingBits) {
        // A row with mRead 0 always fits and so serves as the default, which is why it must come
        // before the others of its member. For 0x0C0, source becomes 0, 1, 2 and at last 3; with
        // the row for 3 placed earlier, it would end as 2.
        const bool isSet = (word & bits.mRead) == bits.mRead;
        if (bits.mFlag)
            map.*bits.mFlag = isSet;
        else if (isSet)
            map.*bits.mNumber = bits.mValue;
    }
}

void PutTiling(chunkvts* parent, uint32_t tag, const texturemapvts& map)
{
    uint16_t word = 0;
    // Combines the bits of all rows that match: tiling 2 with mirrored gives 0x011 | 0x002 =
    // 0x013. A number without a row adds no bits and so reads back as the member's default.
    for (const KTilingBits& bits : kTilingBits)
        if (bits.mFlag ? map.*bits.mFlag : map.*bits.mNumber == bits.mValue)
            word |= bits.mWritten;
    SetValue(Add(parent, tag), &word);
}

void PutStrength(chunkvts* parent, uint32_t tag, float value) { AddPercent(parent, tag, value, kRounded); }

// True when either scale differs from 1, so the rows for U and V share one answer: a scale of 2 by
// 1 counts for both.
bool IsScaled(const texturemapvts& map) { return map.uscale != 1 || map.vscale != 1; }
bool IsMoved(const texturemapvts& map) { return map.uoffset != 0 || map.voffset != 0; }
// The sources 2 and 3 are those with bit 0x080 in kTilingBits; source 4, tested below, has 0x200.
bool HasTwoTints(const texturemapvts& map) { return map.source == 2 || map.source == 3; }
bool HasThreeTints(const texturemapvts& map) { return map.source == 4; }

constexpr KCodec kByteColor = kCodecOf<fcolorvts, ReadByteColor, PutByteColor>;

// clang-format off
#define MEMBER(member) NYXSDK_VTS_MEMBER(texturemapvts, member)
// Two rows share percent: a float percentage is accepted when reading, but its null write function
// leaves the integer as the only form put. The tiling row gets the whole map because one word
// fills several members.
constexpr KRecordField<texturemapvts> kMapFields[] = {
    {INT_PERCENTAGE,   MEMBER(percent),  kCodecOf<float, GetPercent, PutStrength>},
    {FLOAT_PERCENTAGE, MEMBER(percent),  {kValue.mRead, nullptr}},
    {MAT_MAPNAME,      MEMBER(name),     kName},
    {MAT_MAP_TILING,   NYXSDK_VTS_WHOLE, kCodecOf<texturemapvts, ReadTiling, PutTiling>},
    {MAT_MAP_USCALE,   MEMBER(uscale),   kValue,     IsScaled},
    {MAT_MAP_VSCALE,   MEMBER(vscale),   kValue,     IsScaled},
    {MAT_MAP_UOFFSET,  MEMBER(uoffset),  kValue,     IsMoved},
    {MAT_MAP_VOFFSET,  MEMBER(voffset),  kValue,     IsMoved},
    {MAT_MAP_ANG,      MEMBER(ang),      kValue,     [](const texturemapvts& map) { return map.ang != 0; }},
    {MAT_MAP_TEXBLUR,  MEMBER(texblur),  kValue,     [](const texturemapvts& map) { return map.texblur != 0; }},
    {MAT_MAP_COL1,     MEMBER(col1),     kByteColor, HasTwoTints},
    {MAT_MAP_COL2,     MEMBER(col2),     kByteColor, HasTwoTints},
    {MAT_MAP_RCOL,     MEMBER(rcol),     kByteColor, HasThreeTints},
    {MAT_MAP_GCOL,     MEMBER(gcol),     kByteColor, HasThreeTints},
    {MAT_MAP_BCOL,     MEMBER(bcol),     kByteColor, HasThreeTints},
};
#undef MEMBER
// clang-format on

void ReadMap(chunkvts* chunk, const KMaterialMap& row, texturemapvts& map)
{
    // Called for every pair of child chunk and map row, so most calls match neither tag and do
    // nothing. A map's extra bytes are in a sibling of its chunk, not in a child, hence the second
    // tag.
    if (chunk->tag == row.mTag) {
        ReadFields(chunk, kMapFields, map);
        // Comes after ReadFields so that the bump's own percentage replaces the general one.
        // PutMap writes 0.126 as 13 in the general chunk and 12 in this one, and 0.12 is read
        // back.
        if (row.mTag == MAT_BUMPMAP)
            GetPercent(Find(chunk, MAT_BUMP_PERCENT), map.percent);
    } else if (const KData<bytesdatavts> data{chunk->tag == row.mDataTag && row.mDataTag ? chunk : nullptr}) {
        // Frees the bytes of an earlier data chunk, so a repeated one replaces them without a
        // leak. The size is 0 whenever the pointer is null, and PutMap relies on both being set.
        Free(map.sxpdata);
        map.sxpdata = data.Take(data->bytes, data->length);
        map.sxpsize = map.sxpdata ? data->length : 0;
    }
}

void PutMap(chunkvts* entry, const KMaterialMap& row, const materialvts& material)
{
    const texturemapvts& map = material.*row.mMember;
    // A map without a name counts as absent. The reflection map is the exception: with a cubic
    // reflection it is put even when unnamed, for its percentage.
    if (!map.name[0] && !(row.mTag == MAT_REFLMAP && material.useacubic))
        return;
    chunkvts* chunk = Add(entry, row.mTag);
    // The reflection map gets only a percentage, cut instead of rounded, and a name; tiling,
    // scale, tints and extra bytes are not put for it.
    if (row.mTag == MAT_REFLMAP) {
        AddPercent(chunk, INT_PERCENTAGE, map.percent, kCut);
        SetText(Add(chunk, MAT_MAPNAME), NameIn(map.name));
        return;
    }
    PutFields(chunk, kMapFields, map);
    if (row.mTag == MAT_BUMPMAP)
        AddPercent(chunk, MAT_BUMP_PERCENT, map.percent, kCut);
    if (map.sxpdata && map.sxpsize)
        SetBytes(Add(entry, row.mDataTag), map.sxpdata, map.sxpsize);
}

// The material

void ReadColor(chunkvts* chunk, fcolorvts& color)
{
    // The linear color is read last and wins over the other two when it is there. With neither
    // COLOR_24 nor COLOR_F, an ambient chunk goes straight on to it, while other colors report an
    // error first and go on only if Fail returns true.
    if (GetByteColor(Find(chunk, COLOR_24), color) || GetValue(Find(chunk, COLOR_F), &color) ||
        chunk->tag == MAT_AMBIENT || Fail(ERR_UNFOUND_CHUNK))
        GetByteColor(Find(chunk, LIN_COLOR_24), color);
}

void PutColor(chunkvts* parent, uint32_t tag, const fcolorvts& color)
{
    chunkvts* chunk = Add(parent, tag);
    // The same bytes go under both tags, so ReadColor's preference for the linear one makes no
    // difference to entries put here.
    PutByteColor(chunk, COLOR_24, color);
    PutByteColor(chunk, LIN_COLOR_24, color);
}

void ReadPercentage(chunkvts* chunk, float& value) { value = ReadPercentageChunkvts(chunk); }
void PutPercentage(chunkvts* parent, uint32_t tag, float value)
{
    AddPercent(Add(parent, tag), INT_PERCENTAGE, value, kCut);
}

// The falloff's sign is a chunk of its own.
void PutFalloff(chunkvts* parent, uint32_t tag, float value)
{
    AddPercent(Add(parent, tag), INT_PERCENTAGE, std::abs(value), kRounded);
}
// Flips what MAT_XPFALL has already supplied: 0.3 becomes -0.3. Read the other way round, the
// amount would overwrite the sign.
void ReadInwards(chunkvts*, float& falloff) { falloff = -falloff; }

void PutInwards(chunkvts* parent, uint32_t tag, float falloff)
{
    // The chunk has no content; its presence is the sign. A falloff of -0.3 gives 30 in MAT_XPFALL
    // plus this chunk, and 0 or more gives no chunk here.
    if (falloff < 0)
        Add(parent, tag);
}

void ReadShading(chunkvts* chunk, int32_t& shading)
{
    if (const KData<int16_t> value{chunk})
        shading = *value;
}

void PutShading(chunkvts* parent, uint32_t tag, int32_t shading)
{
    // Narrowed without the limits of ToInteger, so the shading must fit in 16 bits.
    const auto value = int16_t(shading);
    SetValue(Add(parent, tag), &value);
}

/// The chunk is read as the shading "wire".
void ReadWire(chunkvts*, materialvts& material) { material.shading = 0; }

void PutWire(chunkvts* parent, uint32_t tag, const materialvts& material)
{
    // Depends on the wire flag alone; shading 0 without it adds no chunk.
    if (material.wire)
        Add(parent, tag);
}

// The two options include the cubic bit, so reading must compare with the full mask: a nonzero
// test would find both options in a plain 0x01.
constexpr int16_t kCubic = 0x01, kFirstFrameOnly = 0x09, kFlatMirror = 0x11;

void ReadCubic(chunkvts* chunk, materialvts& material)
{
    if (const KData<acubicdatavts> data{chunk}) {
        // Set by the presence of readable data, whatever the flags say.
        material.useacubic = true;
        material.firstframeonly = (data->flags & kFirstFrameOnly) == kFirstFrameOnly;
        material.flatmirror = (data->flags & kFlatMirror) == kFlatMirror;
        material.mapsize = int32_t(data->mapsize);
        material.nthframe = int32_t(data->nthframe);
    }
}

void PutCubic(chunkvts* entry, const materialvts& material)
{
    // Both options together give 0x01 | 0x09 | 0x11 = 0x19.
    const int flags =
        kCubic | (material.firstframeonly ? kFirstFrameOnly : 0) | (material.flatmirror ? kFlatMirror : 0);
    const acubicdatavts data = {0, 0, int16_t(flags), uint32_t(material.mapsize),
                                uint32_t(material.nthframe)};
    SetValue(Add(entry, MAT_ACUBIC), &data);
}

constexpr KCodec kColor = kCodecOf<fcolorvts, ReadColor, PutColor>;
constexpr KCodec kPercentage = kCodecOf<float, ReadPercentage, PutPercentage>;

// clang-format off
#define MEMBER(member) NYXSDK_VTS_MEMBER(materialvts, member)
/// The maps and the cubic reflection follow.
constexpr KRecordField<materialvts> kMaterialFields[] = {
    {MAT_NAME,         MEMBER(name),         kName},
    {MAT_AMBIENT,      MEMBER(ambient),      kColor},
    {MAT_DIFFUSE,      MEMBER(diffuse),      kColor},
    {MAT_SPECULAR,     MEMBER(specular),     kColor},
    {MAT_SHININESS,    MEMBER(shininess),    kPercentage},
    {MAT_SHIN2PCT,     MEMBER(shin2pct),     kPercentage},
    {MAT_TRANSPARENCY, MEMBER(transparency), kPercentage},
    {MAT_XPFALL,       MEMBER(xpfall),       kCodecOf<float, ReadPercentage, PutFalloff>},
    {MAT_XPFALLIN,     MEMBER(xpfall),       kCodecOf<float, ReadInwards, PutInwards>},
    {MAT_REFBLUR,      MEMBER(refblur),      kPercentage},
    {MAT_SHADING,      MEMBER(shading),      kCodecOf<int32_t, ReadShading, PutShading>},
    {MAT_SELF_ILPCT,   MEMBER(selfilpct),    kPercentage},
    {MAT_TWO_SIDE,     MEMBER(twoside),      kFlag},
    {MAT_WIRESIZE,     MEMBER(wiresize),     kValue},
    {MAT_USE_REFBLUR,  MEMBER(userefblur),   kFlag},
    {MAT_USE_XPFALL,   MEMBER(usexpfall),    kFlag},
    {MAT_SELF_ILLUM,   MEMBER(selfillum),    kFlag},
    {MAT_ADDITIVE,     MEMBER(additive),     kFlag},
    {MAT_WIRE,         NYXSDK_VTS_WHOLE,     kCodecOf<materialvts, ReadWire, PutWire>},
    {MAT_WIREABS,      MEMBER(wireabs),      kFlag},
    {MAT_FACEMAP,      MEMBER(facemap),      kFlag},
    {MAT_PHONGSOFT,    MEMBER(phongsoft),    kFlag},
};
// clang-format on

chunkvts* FindMaterial(databasevts* db, const char* name)
{
    // The name is tested before it is turned into a string_view, which must not be made from null.
    // Null comes back for an unknown name as well as after an error; callers that must tell them
    // apart look at errorpendingvts.
    return AreGiven(name) && IsUsable(db, eScenesAndLibraries) ? FindByName(db, {eMaterials}, name) : nullptr;
}

} // namespace

void InitMaterialvts(materialvts** material) { InitRecord(material); }

void InitTextureMapvts(texturemapvts* map)
{
    // Overwrites sxpdata without freeing it, so the map must not own any bytes at this point.
    if (AreGiven(map))
        *map = {};
}

void ReleaseMaterialvts(materialvts** material)
{
    if (!AreGiven(material) || !*material)
        return;
    // The bytes of the maps are reached through the record and so must be freed before it. A null
    // record is accepted quietly.
    for (const KMaterialMap& row : kMaterialMaps)
        Free((*material->*row.mMember).sxpdata);
    Free(*material);
}

float ReadPercentageChunkvts(chunkvts* chunk)
{
    float value = 0;
    // The integer percentage wins and is divided by 100, while the float is taken as it stands.
    // With neither, the result is 0.
    if (!GetPercent(Find(chunk, INT_PERCENTAGE), value))
        GetValue(Find(chunk, FLOAT_PERCENTAGE), &value);
    return value;
}

// Covers only what lies in the map's own table; the bump percentage and the extra bytes are read
// by ReadMap as part of a material.
void ReadTextureMapChunkvts(chunkvts* chunk, texturemapvts* map)
{
    if (AreGiven(chunk, map))
        ReadFields(chunk, kMapFields, *map);
}

void PutTextureMapChunkvts(chunkvts* chunk, const texturemapvts* map)
{
    // An unnamed map puts nothing and leaves the chunk as it was.
    if (AreGiven(chunk, map) && map->name[0])
        PutFields(chunk, kMapFields, *map);
}

void ReadMaterialChunkvts(chunkvts* entry, materialvts** record)
{
    // A wrong tag is reported, and reading goes on only if Fail allows it. The record is set up
    // last, so a refused call doesn't touch it.
    if (!AreGiven(entry, record) || (entry->tag != MAT_ENTRY && !Fail(ERR_INVALID_CHUNK)) ||
        !InitRecord(record))
        return;
    materialvts& material = **record;
    ReadFields(entry, kMaterialFields, material);
    // Stops at the first error; the record then keeps what was read so far and still has to be
    // released.
    for (chunkvts* chunk = entry->children; chunk && !errorpendingvts; chunk = chunk->sibling) {
        if (chunk->tag == MAT_ACUBIC)
            ReadCubic(chunk, material);
        for (const KMaterialMap& row : kMaterialMaps)
            ReadMap(chunk, row, material.*row.mMember);
    }
}

void PutMaterialvts(databasevts* db, const materialvts* record)
{
    if (!AreGiven(record) || !IsUsable(db, eScenesAndLibraries))
        return;
    KChunkPtr owner = NewChunk(MAT_ENTRY);
    // Kept because owner gives up the entry in the call to PutEntry, which also needs it as the
    // holder: extended data of a replaced namesake moves under the new entry.
    chunkvts* entry = owner.get();
    PutFields(entry, kMaterialFields, *record);
    for (const KMaterialMap& row : kMaterialMaps)
        PutMap(entry, row, *record);
    if (record->useacubic)
        PutCubic(entry, *record);
    PutEntry(db, std::move(owner), entry);
}

// Only the count and the names come from a macro. The deletes and copies of
// NYXSDK_VTS_OBJECT_FAMILY work on named objects, so materials have their own below.
NYXSDK_VTS_COUNT_AND_NAMES(Material, eMaterials)

void FindMaterialChunkByNamevts(databasevts* db, const char* name, chunkvts** entry)
{
    // An unknown name sets the result to null, while a pending error leaves it unchanged.
    if (chunkvts* found = AreGiven(entry) ? FindMaterial(db, name) : nullptr; !errorpendingvts)
        *entry = found;
}

chunkvts* GetMaterialChunkByIndexvts(databasevts* db, uint32_t index)
{
    return IsUsable(db, eScenesAndLibraries) ? FindByIndex(db, {eMaterials}, index) : nullptr;
}

void GetMaterialByIndexvts(databasevts* db, uint32_t index, materialvts** record)
{
    if (AreGiven(record))
        ReadIfFound(ReadMaterialChunkvts, GetMaterialChunkByIndexvts(db, index), record);
}

void GetMaterialByNamevts(databasevts* db, const char* name, materialvts** record)
{
    if (AreGiven(record))
        ReadIfFound(ReadMaterialChunkvts, FindMaterial(db, name), record);
}

void DeleteMaterialByIndexvts(databasevts* db, uint32_t index)
{
    DeleteEntry(db, GetMaterialChunkByIndexvts(db, index));
}
void DeleteMaterialByNamevts(databasevts* db, const char* name) { DeleteEntry(db, FindMaterial(db, name)); }

void CopyMaterialByIndexvts(databasevts* destination, databasevts* source, uint32_t index)
{
    // Copying a database to itself ends here without an error. Otherwise a material of the same
    // name in the destination is replaced.
    if (CanCopy(destination, source, eScenesAndLibraries))
        CopyEntry(destination, GetMaterialChunkByIndexvts(source, index));
}

void CopyMaterialByNamevts(databasevts* destination, databasevts* source, const char* name)
{
    // A name that the source doesn't have gives null, for which CopyEntry copies nothing.
    if (AreGiven(name) && CanCopy(destination, source, eScenesAndLibraries))
        CopyEntry(destination, FindMaterial(source, name));
}

} // namespace nyxsdk_cm_infra
