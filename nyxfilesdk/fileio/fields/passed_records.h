#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Most objects of a class repeat the records of the one before. For a reader of such blocks this knows the
/// records that changed nothing, by their places in the block, and the next list leaves out those that come
/// again.
///
/// Records tell by their first value what they are about. Nothing is left out behind one that is about
/// something else than usual at its place: it may be what a later one takes back.
class KPassedRecords
{
public:
    // For the list. A record comes without its first number, the position of its end.

    void BeginBlock();
    /// False for a record that the list has to take.
    bool Has(std::string_view record, bool isSwapped);

    /// For the reader: the one that the list has at this index changed nothing.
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
