#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Most objects of a class repeat the records of the object before. This notes which records of a block have
/// changed nothing, by their places, so that the list of the next block leaves out equal ones.
///
/// The first value of a record tells its subject. Behind a record with another subject than usual at its
/// place nothing is left out: a later record may undo what it has changed.
class KPassedRecords
{
public:
    // For the list. A record comes without its first number, the position of its end.

    void BeginBlock();
    /// False for a record that the list has to take.
    bool Has(std::string_view record, bool isSwapped);

    /// For the reader: the record at this index of the list has changed nothing.
    void Add(size_t index);

private:
    struct KKnown
    {
        std::string subject; // the name of the record and its first value
        std::string record;  // empty when it is to be read
    };
    struct KTaken
    {
        size_t place;
        std::string_view record; // in the memory of the list
    };

    std::vector<KKnown> mKnown; // by place
    std::vector<KTaken> mTaken; // from the open block
    size_t mPlace = 0;
};

} // namespace nyxsdk_cm_infra
