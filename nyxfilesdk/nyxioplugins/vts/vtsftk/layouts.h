#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"

#include <algorithm>
#include <initializer_list>
#include <span>

namespace nyxsdk_cm_infra::vtsftk
{

/// One part of a chunk's data. In memory the fields lie as a structure of them would.
struct KField
{
    enum EKind : uint8_t {
        eFloats,
        eSigned,
        eUnsigned,
        eName,      // a pointer; the count is the most characters, or 0 for as many as the chunk holds
        eFixedName, // a pointer; 11 bytes in the file
        eArray,     // an arraydatavts; an element is count numbers
        eMasks,     // the same without the count in the file
        eBytes,     // a bytesdatavts: all up to the chunk's end
        eTrack,     // a trackdatavts; a value is count numbers
        eNameTrack  // the same; a value is a name in count bytes
    };

    EKind mKind = eFloats;
    uint8_t mWidth = 0; // of a number
    uint16_t mCount = 0;
    uint16_t mOffset = 0;

    constexpr bool IsNumbers() const { return mKind <= eUnsigned; }
    /// Of the numbers; of one element of an array or one value of a track.
    constexpr size_t GetValueSize() const { return size_t(mWidth) * mCount; }
    constexpr size_t GetSizeInMemory() const
    {
        return IsNumbers()           ? GetValueSize()
               : mKind <= eFixedName ? sizeof(char*)
               : mKind <= eMasks     ? sizeof(arraydatavts<void>)
               : mKind == eBytes     ? sizeof(bytesdatavts)
                                     : sizeof(trackdatavts);
    }
};

/// What the chunks of some tags hold.
struct KLayout
{
    enum EForm {
        eLeaf = 0,
        eParent = 1,     // sub-chunks follow the fields
        eTargetLast = 2, // in the file the first field is the last
        eVerbatim = 4,   // the data is all of the chunk's bytes; the fields are those before the sub-chunks
        eTwofold = 8,    // the data holds the sub-chunks too, so only one of the two is written
        eNeverInFile = 16
    };

    constexpr KLayout(std::initializer_list<uint32_t> tags, std::initializer_list<KField> fields, int form,
                      const char* dump = "")
        : mTagCount(tags.size()), mFieldCount(fields.size()), mForm(form), mDump(dump)
    {
        std::ranges::copy(tags, mTags);
        KField* placed = mFields;
        for (KField field : fields) {
            const size_t alignment = field.IsNumbers() ? field.mWidth : alignof(void*);
            field.mOffset = uint16_t((mSize + alignment - 1) / alignment * alignment);
            mSize = field.mOffset + field.GetSizeInMemory();
            *placed++ = field;
        }
    }

    constexpr bool Is(EForm form) const { return (mForm & form) != 0; }
    constexpr std::span<const uint16_t> GetTags() const { return {mTags, mTagCount}; }
    constexpr std::span<const KField> GetFields() const { return {mFields, mFieldCount}; }

    uint16_t mTags[18] = {};
    KField mFields[6] = {};
    size_t mTagCount, mFieldCount;
    size_t mSize = 0; // in memory, to the end of the last field
    int mForm;
    const char* mDump; // takes the values in their order; of an array or a track, those of one element
};

const KLayout& LayoutOf(uint32_t tag);

/// The member of a record or of a chunk's data that lies at an offset.
template <class Member>
Member& MemberAt(void* record, size_t offset)
{
    return *reinterpret_cast<Member*>(static_cast<char*>(record) + offset);
}

template <class Member>
const Member& MemberAt(const void* record, size_t offset)
{
    return MemberAt<Member>(const_cast<void*>(record), offset);
}

} // namespace nyxsdk_cm_infra::vtsftk
