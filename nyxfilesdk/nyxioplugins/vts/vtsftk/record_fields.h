#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/lists.h"

#include <cstddef>

// A record's members as sub-chunks: one table in the order of the file serves both directions.
namespace nyxsdk_cm_infra::vtsftk
{

/// How one kind of member is read and put. Either may be null.
struct KCodec
{
    void (*mRead)(chunkvts* chunk, void* member, size_t size);
    void (*mPut)(chunkvts* parent, uint32_t tag, const void* member, size_t size);
};

/// From functions that know the member's type: (chunk, member) and (parent, tag, member).
template <class Member, auto kRead, auto kPut>
constexpr KCodec kCodecOf = {
    [](chunkvts* chunk, void* member, size_t) { kRead(chunk, *static_cast<Member*>(member)); },
    [](chunkvts* parent, uint32_t tag, const void* member, size_t) {
        kPut(parent, tag, *static_cast<const Member*>(member));
    }};

/// The chunk's numbers as they are; they may go on into the members that follow.
inline constexpr KCodec kValue = {
    [](chunkvts* chunk, void* member, size_t) { GetValue(chunk, member); },
    [](chunkvts* parent, uint32_t tag, const void* member, size_t) { SetValue(Add(parent, tag), member); }};

/// A byte or 32 bits, set where the chunk is there.
inline constexpr KCodec kFlag = {
    [](chunkvts*, void* member, size_t size) {
        size == 1 ? void(MemberAt<uint8_t>(member, 0) = 1) : void(MemberAt<int32_t>(member, 0) = 1);
    },
    [](chunkvts* parent, uint32_t tag, const void* member, size_t size) {
        if (size == 1 ? MemberAt<uint8_t>(member, 0) : MemberAt<int32_t>(member, 0))
            Add(parent, tag);
    }};

/// An array of characters.
inline constexpr KCodec kName = {[](chunkvts* chunk, void* member, size_t size) {
                                     if (const KData<namedatavts> data{chunk})
                                         SetName(static_cast<char*>(member), size, data->name);
                                 },
                                 [](chunkvts* parent, uint32_t tag, const void* member, size_t size) {
                                     SetText(Add(parent, tag),
                                             NameIn(static_cast<const char*>(member), size));
                                 }};

template <class Record>
struct KRecordField
{
    uint32_t mTag;
    size_t mOffset, mSize;
    KCodec mCodec;
    bool (*mIsWritten)(const Record&) = nullptr; // null: always
};

// The offset and size in a row: of a member, or of the whole record for a codec that needs several.
#define NYXSDK_VTS_MEMBER(Record, member) offsetof(Record, member), sizeof(Record::member)
#define NYXSDK_VTS_WHOLE 0, 0

/// Goes through the sub-chunks in their order; those without a row are passed over.
template <class Record, size_t kCount>
void ReadFields(chunkvts* parent, const KRecordField<Record> (&fields)[kCount], Record& record)
{
    for (chunkvts* chunk = parent ? parent->children : nullptr; chunk && !errorpendingvts;
         chunk = chunk->sibling)
        for (const KRecordField<Record>& field : fields)
            if (field.mTag == chunk->tag && field.mCodec.mRead)
                field.mCodec.mRead(chunk, &MemberAt<char>(&record, field.mOffset), field.mSize);
}

template <class Record, size_t kCount>
void PutFields(chunkvts* parent, const KRecordField<Record> (&fields)[kCount], const Record& record)
{
    for (const KRecordField<Record>& field : fields)
        if (field.mCodec.mPut && (!field.mIsWritten || field.mIsWritten(record)))
            field.mCodec.mPut(parent, field.mTag, &MemberAt<char>(&record, field.mOffset), field.mSize);
}

/// The read of a get: nothing for a chunk that was not found.
template <class Record>
void ReadIfFound(void (*read)(chunkvts*, Record**), chunkvts* chunk, Record** record)
{
    if (chunk && !errorpendingvts)
        read(chunk, record);
}

/// A NAMED_OBJECT, still empty.
template <size_t kSize>
KChunkPtr NewObject(const char (&name)[kSize])
{
    KChunkPtr object = NewChunk(NAMED_OBJECT);
    SetText(object.get(), NameIn(name));
    return object;
}

/// Whether an object can be read as one that has the sub-chunk.
inline bool IsObjectWith(chunkvts* object, uint32_t tag)
{
    return ((object->tag == NAMED_OBJECT && Child(object, tag)) || Fail(ERR_WRONG_OBJECT)) &&
           !errorpendingvts;
}

/// Three bytes, where the divisor stands for 1. False leaves the colour as it was.
inline bool GetByteColor(chunkvts* chunk, fcolorvts& color, float divisor = 255)
{
    const KData<color24vts> bytes(chunk);
    if (bytes)
        color = {bytes->r / divisor, bytes->g / divisor, bytes->b / divisor};
    return bool(bytes);
}

/// Replaces the destination's chunks of the tags by copies of those in a section of the source, which may be
/// null.
void CopyChildren(databasevts* destination, chunkvts* section, std::initializer_list<uint32_t> tags);

struct KMaterialMap
{
    texturemapvts materialvts::*mMember;
    uint32_t mTag, mDataTag;
    int mPlaceInDump;
    const char* mHeading;
};

// clang-format off
inline constexpr KMaterialMap kMaterialMaps[] = {
    {&materialvts::texmap,    MAT_TEXMAP,    MAT_SXP_TEXT_DATA,      0,  "Texture map"},
    {&materialvts::texmask,   MAT_TEXMASK,   MAT_SXP_TEXT_MASKDATA,  1,  "Texture mask"},
    {&materialvts::tex2map,   MAT_TEX2MAP,   MAT_SXP_TEXT2_DATA,     2,  "Texture map two"},
    {&materialvts::tex2mask,  MAT_TEX2MASK,  MAT_SXP_TEXT2_MASKDATA, 3,  "Texture mask two"},
    {&materialvts::opacmap,   MAT_OPACMAP,   MAT_SXP_OPAC_DATA,      4,  "Opacity map"},
    {&materialvts::opacmask,  MAT_OPACMASK,  MAT_SXP_OPAC_MASKDATA,  5,  "Opacity mask"},
    {&materialvts::bumpmap,   MAT_BUMPMAP,   MAT_SXP_BUMP_DATA,      8,  "Bump map"},
    {&materialvts::bumpmask,  MAT_BUMPMASK,  MAT_SXP_BUMP_MASKDATA,  9,  "Bump mask"},
    {&materialvts::specmap,   MAT_SPECMAP,   MAT_SXP_SPEC_DATA,      10, "Specular map"},
    {&materialvts::specmask,  MAT_SPECMASK,  MAT_SXP_SPEC_MASKDATA,  11, "Specular mask"},
    {&materialvts::shinmap,   MAT_SHINMAP,   MAT_SXP_SHIN_DATA,      12, "Shininess map"},
    {&materialvts::shinmask,  MAT_SHINMASK,  MAT_SXP_SHIN_MASKDATA,  13, "Shininess mask"},
    {&materialvts::selfimap,  MAT_SELFIMAP,  MAT_SXP_SELFI_DATA,     14, "Illumination map"},
    {&materialvts::selfimask, MAT_SELFIMASK, MAT_SXP_SELFI_MASKDATA, 15, "Illummap mask"},
    {&materialvts::reflmap,   MAT_REFLMAP,   NULL_CHUNK,             6,  "Reflection map"},
    {&materialvts::reflmask,  MAT_REFLMASK,  MAT_SXP_REFL_MASKDATA,  7,  "Reflection mask"},
};
// clang-format on

} // namespace nyxsdk_cm_infra::vtsftk
