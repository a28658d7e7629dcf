#include "nyxfilesdk/fileio/fields/passed_records.h"

#include "nyxfilesdk/fileio/fields/field_value.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kMostPlaces = 256; // more than any class has properties

std::string_view GetSubject(std::string_view record, bool isSwapped)
{
    record.remove_prefix(KFieldRecordHeader::kNumbersSize - sizeof(uint32_t));
    const size_t nameSize = 1 + size_t((unsigned char)record[0]);
    return record.substr(0, nameSize + size_t(GetStoredValueSize(record.substr(nameSize), isSwapped)));
}

} // namespace

void KPassedRecords::BeginBlock()
{
    mTaken.clear();
    mPlace = 0;
}

bool KPassedRecords::Has(std::string_view record, bool isSwapped)
{
    const size_t place = mPlace++;
    if (place < mKnown.size() && mKnown[place].record == record)
        return true;
    if (place <= mKnown.size() && place < kMostPlaces) {
        const std::string_view subject = GetSubject(record, isSwapped);
        if (place < mKnown.size() && mKnown[place].subject != subject)
            mKnown.resize(place);
        if (place == mKnown.size())
            mKnown.push_back({std::string(subject), {}});
    }
    mTaken.push_back({place, record});
    return false;
}

void KPassedRecords::Add(size_t index)
{
    const KTaken taken = index < mTaken.size() ? mTaken[index] : KTaken{mKnown.size(), {}};
    if (taken.place >= mKnown.size())
        return;
    KKnown& known = mKnown[taken.place];
    if (std::ranges::count(mKnown, known.subject, &KKnown::subject) == 1)
        known.record = taken.record;
}

} // namespace nyxsdk_cm_infra
