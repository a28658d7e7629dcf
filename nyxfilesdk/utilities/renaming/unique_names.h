#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Names that are taken, each with the number that was last put behind it.
class NYXSDK_API KUniqueNames
{
public:
    enum ECase { eExactCase, eAnyCase };

    /// The taken name that is the same or, with any case, else one that differs in case alone; null for none.
    /// It is valid until a name is added.
    const char* Find(const KString& name, ECase comparison) const;
    /// A name that is taken stays once.
    void Add(const KString& name) { FindOrAdd(name); }
    /// Adds and returns the name with the mark and the next number that makes it a new one: "Arm_ncl1_3".
    KString AddNumbered(const KString& name, const char* mark, ECase comparison);
    void Clear() { *this = {}; }

private:
    struct KRecord
    {
        size_t begin; // in the texts
        uint32_t length;
        int number;
    };
    struct KSlot
    {
        uint32_t hash; // the same in any case
        int record = -1;
    };

    std::string_view GetText(const KRecord& record) const { return {&mTexts[record.begin], record.length}; }
    /// The slot of this very name, or the free one where it belongs. Notes the first record in another case.
    size_t Probe(std::string_view name, uint32_t hash, int& otherCase) const;
    KRecord& FindOrAdd(std::string_view name);
    void Grow();

    std::string mTexts; // each with a zero behind it
    std::vector<KRecord> mRecords;
    std::vector<KSlot> mSlots; // a power of two, at most half of them used
};

} // namespace nyxsdk_cm_infra
