// Changes a file record by record and writes it in the form that it had. A changed byte hardly ever gets past
// the offsets, the compression and the cipher, or makes a connection between two objects.

#include "tests/fuzz/record_tree.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <map>
#include <random>

// libFuzzer supplies this. It changes the bytes in place and returns the new size, which is at
// most maximumSize.
extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maximumSize);

namespace
{

// clang-format off
constexpr long double kNumbers[] = {
    0, 1, -1, 2, -2, 3, 4, 5, 7, 16, 100, 101, 200, 255, 256, 4000, 65536, 1e6, 0.5, 1e-30, 1e30, 1e308, -1e308,
    INT32_MAX, INT32_MIN, INT32_MAX / 2, INT64_MAX, INT64_MIN, INFINITY, NAN};
// Connect goes through the letters: O, D and P each add an id, and P adds a property name after
// it. The repeated entries are weights, so "OO" comes up three times in nine.
constexpr const char* kConnections[] = {"OO", "OO", "OO", "OP", "OP", "PO", "PP", "OD", "EP"};
// clang-format on
constexpr std::string_view kCodes = "CZYILFDSRbchilfdIIDDSSid";

// The empty word is there from the start because Pick would otherwise divide by zero when no
// dictionary is given.
std::vector<std::string> gWords = {""}; // of the dictionary

// Changes a tree that it refers to but doesn't own, so the tree must outlive it. Its own choices
// come from one generator, so they repeat for the same tree, seed and words.
class KMutator
{
public:
    KMutator(KRecordTree& tree, unsigned seed) : mTree(tree), mRandom(seed) {}

    void Mutate()
    {
        // Makes one change at least and goes on with an even chance, which comes to two changes on
        // average.
        do
            ChangeOnce();
        while (IsOneOf(2));
    }

    /// Takes a record of the other tree into a block of the name that it had there.
    void TakeFrom(KRecordTree& other)
    {
        // Need adds an empty "Objects" to the other tree when it has none, which is why that tree
        // isn't const.
        const std::vector<KTreeRecord>& objects = other.GetMainSection().Need("Objects").children;
        if (!objects.empty() && IsOneOf(2)) {
            AddObject(Pick(objects));
            Connect();
        } else if (const std::vector<KPlace> places = GetPlaces(other); !places.empty()) {
            AddLike(PickPlace(places));
        }
    }

    /// Gives the size of the file, 0 when it is too large.
    size_t Store(uint8_t* data, size_t maximumSize)
    {
        // With 1 nearly any array gets compressed, with 1024 just the large ones, so that the
        // reader meets both forms.
        const std::string bytes = mTree.Write(IsOneOf(2) ? 1 : 1024);
        return bytes.size() <= maximumSize ? bytes.copy(reinterpret_cast<char*>(data), maximumSize) : 0;
    }

private:
    // Points into the child vectors of a tree. Adding or removing siblings can move those records,
    // so a place is good only until the tree changes.
    struct KPlace
    {
        KTreeRecord* parent;
        KTreeRecord* record;
    };

    // The count must be above 0. Callers that allow one position past the end pass the size plus
    // 1.
    size_t Below(size_t count) { return mRandom() % count; }
    bool IsOneOf(size_t count) { return Below(count) == 0; }
    // Returns what indexing returns. For a vector that is a reference, through which ChangeValue
    // and ExtendHead change the picked element itself.
    template <class Range>
    auto Pick(Range&& range) -> decltype(range[0])
    {
        return range[Below(std::size(range))];
    }

    static std::vector<KPlace> GetPlaces(KRecordTree& tree)
    {
        std::vector<KPlace> places;
        auto addChildren = [&](KTreeRecord& parent) {
            for (KTreeRecord& child : parent.children)
                places.push_back({&parent, &child});
        };
        // The header and the sections act as parents but never become places themselves. No change
        // can therefore remove one, and GetMainSection keeps its index.
        std::ranges::for_each(tree.parts.children, addChildren);
        // The list grows while it is walked, level by level. An index is needed because push_back
        // may move the list and would spoil an iterator.
        for (size_t i = 0; i < places.size(); ++i)
            addChildren(*places[i].record);
        return places;
    }

    /// Half of the time each name has the same chance, or properties would take nearly all.
    KPlace PickPlace(const std::vector<KPlace>& places)
    {
        if (IsOneOf(2))
            return Pick(places);
        // With one "Objects" and 99 records "P", the plain choice hits "Objects" once in 100
        // times, while the choice by name hits it every second time. The list must not be empty.
        std::map<std::string_view, std::vector<KPlace>> byName;
        for (const KPlace& place : places)
            byName[place.record->name].push_back(place);
        return Pick(std::next(byName.begin(), long(Below(byName.size())))->second);
    }

    /// Null when there is no record of that name.
    KTreeRecord* PickNamed(const std::string& name)
    {
        std::vector<KPlace> places = GetPlaces(mTree);
        std::erase_if(places, [&](const KPlace& place) { return place.record->name != name; });
        return places.empty() ? nullptr : Pick(places).record;
    }

    const char* GetConnectionName() const { return mTree.version < 7000 ? "Connect" : "C"; }

    // Before version 7000 an object is known by its first value and the root by a text. From 7000
    // on ids are numbers, with 0 for the root. The root is also what comes out when the picked
    // section is missing or empty.
    KTreeValue PickId()
    {
        const KTreeRecord* section = PickNamed(IsOneOf(8) ? "Documents" : "Objects");
        const bool isRoot = !section || section->children.empty() || IsOneOf(12);
        const KTreeRecord* record = isRoot ? nullptr : &Pick(section->children);
        if (mTree.version < 7000)
            return record && !record->values.empty() ? record->values[0] : KTreeValue::Text("Model::Scene");
        // An earlier change may have put a text or an empty array where the id was, and then 0 is
        // taken.
        const bool hasId = record && !record->values.empty() && !record->values[0].numbers.empty();
        return KTreeValue::Number('L', hasId ? record->values[0].numbers[0] : 0);
    }

    KTreeValue PickPropertyName()
    {
        const char* property = mTree.version < 7000 ? "Property" : "P";
        const KTreeRecord* record =
            IsOneOf(4) ? nullptr : PickNamed(IsOneOf(3) ? GetConnectionName() : property);
        if (!record || record->values.empty())
            return KTreeValue::Text(Pick(gWords));
        // A property has its name as first value, while a connection that ends in a property has
        // it as last. Other connections give whatever stands last, such as an id.
        return record->name == property ? record->values.front() : record->values.back();
    }

    KTreeValue MakeValue()
    {
        // Text and number are both filled, whatever the code, so that a later change of the code
        // alone still finds something to write.
        KTreeValue value = {Pick(kCodes), Pick(gWords), {Pick(kNumbers)}};
        // Makes 0 to 19 elements. The picked number stays the first, and the others all get the
        // same 0, 1 or 2.
        if (value.IsArray())
            value.numbers.resize(Below(20), Below(3));
        return value;
    }

    // Picks a place and makes one of twenty choices there. Seven of them, 13 to 19, end in the
    // default, so changing a single value is the most frequent step.
    void ChangeOnce()
    {
        mTree.GetMainSection().Need("Objects"); // so that there is a record
        const KPlace place = PickPlace(GetPlaces(mTree));
        KTreeRecord& record = *place.record;
        std::vector<KTreeRecord>& siblings = place.parent->children;
        std::vector<KTreeValue>& values = record.values;
        switch (Below(20)) {
        case 0:
        case 1:
            // The distance from the start of the vector is the index of the record, which goes
            // with all of its children.
            siblings.erase(siblings.begin() + (&record - siblings.data()));
            break;
        case 2:
            AddLike(place);
            break;
        case 3:
            // The push may move the siblings, after which record and values point nowhere. The
            // next lines therefore use only siblings.back().
            siblings.push_back(KTreeRecord(record));
            if (!siblings.back().values.empty())
                ChangeValue(siblings.back(), 0);
            break;
        case 4:
            record.name = Pick(gWords);
            break;
        case 5:
            siblings.push_back({Pick(gWords), {MakeValue()}});
            break;
        case 6:
            values.insert(values.begin() + long(Below(values.size() + 1)), MakeValue());
            break;
        case 7:
            values.resize(Below(values.size() + 1));
            break;
        case 8:
        case 9:
            Connect();
            break;
        case 10:
            for (size_t count = Below(16); count > 0; --count)
                Connect();
            break;
        case 11:
            ExtendHead();
            break;
        case 12:
            // Starts at the parent, so the siblings and all below them change too. A last argument
            // of 1 replaces all numbers except ids, 4 about a quarter.
            ChangeNumbers(*place.parent, Pick(kNumbers), 1 + Below(4));
            break;
        default:
            if (!values.empty())
                ChangeValue(record, Below(values.size()));
        }
    }

    // An 'L' is mostly an id, so choices 1 to 5 of the twelve give it another id, while other
    // codes get one for choice 1 alone. The index must be that of an existing value.
    void ChangeValue(KTreeRecord& record, size_t index)
    {
        KTreeValue& value = record.values[index];
        const size_t choice = Below(12);
        if (choice == 0) {
            value = MakeValue();
        } else if (choice == 1 || (choice < 6 && value.code == 'L')) {
            value = PickId();
        } else if (choice == 2) {
            value.code = Pick(kCodes);
        } else if (choice < 5) {
            // The other record may be this very one or have fewer values. Too few leave the value
            // as it is.
            if (const KTreeRecord* other = PickNamed(record.name); other && index < other->values.size())
                value = KTreeValue(other->values[index]);
        } else if (value.IsText()) {
            ChangeText(value.text);
        } else if (value.numbers.empty() || (value.IsArray() && IsOneOf(3))) {
            const size_t count = value.numbers.size();
            // Half of the time the new count is anything from 0 to twice the old plus 1, otherwise
            // it lies within 3 of the old. With 10 elements that is 7 to 13, and with 1 it is 0 to
            // 4, since the maximum keeps the subtraction from going below zero.
            value.numbers.resize(IsOneOf(2) ? Below(2 * count + 2)
                                            : std::max<size_t>(count + Below(7), 3) - 3);
        } else {
            long double& number = Pick(value.numbers);
            number = IsOneOf(2) ? Pick(kNumbers) : number + Below(9) - 4;
        }
    }

    /// One in so many, at any depth. Ids stay.
    void ChangeNumbers(KTreeRecord& record, long double newNumber, size_t oneIn)
    {
        for (KTreeValue& value : record.values) {
            for (long double& number : value.numbers)
                number = value.code != 'L' && IsOneOf(oneIn) ? newNumber : number;
        }
        for (KTreeRecord& child : record.children)
            ChangeNumbers(child, newNumber, oneIn);
    }

    void ChangeText(std::string& text)
    {
        if (IsOneOf(2)) {
            text = Pick(gWords);
            return;
        }
        const size_t size = text.size();
        // Gives the text room to grow by 32 bytes. The second resize then cuts it to the length
        // that the mutator returned.
        text.resize(size + 32);
        text.resize(LLVMFuzzerMutate(reinterpret_cast<uint8_t*>(text.data()), size, text.size()));
    }

    // Looks the parent up by name in the own tree, so the place may come from another tree.
    // Without such a parent the copy goes to the main section.
    void AddLike(const KPlace& place)
    {
        KTreeRecord* parent = PickNamed(place.parent->name);
        (parent ? *parent : mTree.GetMainSection()).children.push_back(KTreeRecord(*place.record));
    }

    // Adds the type to "Definitions" along with the object. The reference to the main section
    // stays good, because Need adds below it and not beside it.
    void AddObject(const KTreeRecord& object)
    {
        KTreeRecord& main = mTree.GetMainSection();
        main.Need("Definitions").children.push_back({"ObjectType", {KTreeValue::Text(object.name)}});
        main.Need("Objects").children.push_back(object);
    }

    void Connect()
    {
        const std::string kind = Pick(kConnections);
        KTreeRecord connection = {GetConnectionName(), {KTreeValue::Text(kind)}};
        for (char end : kind) {
            // From version 7000 on an E adds no id: "EP" then gives the kind, one id and a
            // property name, and "PP" an id and a name twice.
            if (end != 'E' || mTree.version < 7000)
                connection.values.push_back(PickId());
            if (end == 'P')
                connection.values.push_back(PickPropertyName());
        }
        auto& connections = mTree.GetMainSection().Need("Connections").children;
        connections.insert(connections.begin() + long(Below(connections.size() + 1)), connection);
    }

    /// Has an object made from another one, or in another document.
    void ExtendHead()
    {
        const KTreeValue id = PickId(), name = KTreeValue::Text(std::to_string(Below(100)));
        auto& objects = mTree.GetMainSection().Need("Objects").children;
        if (objects.empty())
            return;
        std::vector<KTreeValue>& head = Pick(objects).values;
        // Cuts the head to its usual length, or fills it with empty texts, so that the added
        // values always start at the same position.
        head.resize(mTree.version < 7000 ? 2 : 3);
        if (IsOneOf(2)) {
            head.insert(head.end(), {KTreeValue::Text("Doc"), id});
            return;
        }
        head.insert(head.end(), {KTreeValue::Text("ReferenceTo"), name});
        // The number text in name ties the two together: it stands in the head of the object and
        // again as first value of the reference, whose child "Object" holds the id.
        const KTreeRecord reference = {"Reference", {name, KTreeValue::Text("Internal")}, {{"Object", {id}}}};
        mTree.GetMainSection().Need("References").children.push_back(reference);
    }

    KRecordTree& mTree;
    std::mt19937 mRandom;
};

std::optional<KRecordTree> ReadTree(const uint8_t* data, size_t size)
{
    return KRecordTree::Read({reinterpret_cast<const char*>(data), size});
}

} // namespace

/// The lines of the dictionary are words in quotes.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments)
{
    for (std::string_view argument : std::vector<std::string_view>(*arguments, *arguments + *count)) {
        if (!argument.starts_with("-dict="))
            continue;
        // The 6 is the length of "-dict=".
        std::ifstream dictionary(std::string(argument.substr(6)));
        // Cuts the first and the last character, so "Objects" in quotes gives the bare word.
        // Reading ends at the first line of two characters or fewer, an empty one included.
        for (std::string line; std::getline(dictionary, line) && line.size() > 2;)
            gWords.push_back(line.substr(1, line.size() - 2));
    }
    return 0;
}

// Falls back to changing bytes when the seed is a multiple of 8, the file can't be read or the
// result is too large. Store writes to data only when all fits, so the fallback still finds the
// old bytes.
size_t MutateRecords(uint8_t* data, size_t size, size_t maximumSize, unsigned seed)
{
    // Some of the time the bytes themselves change, for the layers below the records.
    if (auto tree = seed % 8 ? ReadTree(data, size) : std::nullopt) {
        KMutator mutator(*tree, seed);
        mutator.Mutate();
        if (const size_t newSize = mutator.Store(data, maximumSize))
            return newSize;
    }
    return LLVMFuzzerMutate(data, size, maximumSize);
}

/// Weak, so that another mutator can use this one for a part of its files.
extern "C" __attribute__((weak)) size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size,
                                                                size_t maximumSize, unsigned seed)
{
    return MutateRecords(data, size, maximumSize, seed);
}

// Both files must open as trees, otherwise 0 tells that there is no result. The result keeps the
// form and the version of the first.
extern "C" size_t LLVMFuzzerCustomCrossOver(const uint8_t* data, size_t size, const uint8_t* otherData,
                                            size_t otherSize, uint8_t* result, size_t maximumSize,
                                            unsigned seed)
{
    auto tree = ReadTree(data, size), other = ReadTree(otherData, otherSize);
    if (!tree || !other)
        return 0;
    KMutator mutator(*tree, seed);
    mutator.TakeFrom(*other);
    return mutator.Store(result, maximumSize);
}
