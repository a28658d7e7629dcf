// Changes an archive entry by entry, and the library in it record by record. Sizes, checksums and directory
// stay right but for single numbers: a changed byte hardly ever gets past them.

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include <zlib.h>

// Takes a Zip archive apart into a list of entries, changes that list in one or more random steps
// and writes a new archive from it. ReadEntries fills the list from the directory, and
// WriteArchive works out offsets, packed sizes and end records anew, so a step can add, drop or
// swap entries without care for them. Steps that need unpacked data go through GetContent and
// SetContent. The first entry is taken for the library, whose content goes to MutateRecords.
extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maximumSize);
size_t MutateRecords(uint8_t* data, size_t size, size_t maximumSize, unsigned seed); // of record_mutator.cc

namespace
{

// WriteArchive keeps the low 32 bits of a size unless the entry is Zip64, so 1 << 40 then becomes
// 0.
constexpr uint64_t kNumbers[] = {0, 1, 8, 0xFFFF, INT32_MAX, UINT32_MAX, 1ull << 40, INT64_MAX, UINT64_MAX};
constexpr const char* kNameParts[] = {"/",    "\\",      "./",    "../",  "..\\", "../../../", "a/b\\c/",
                                      ".nyx", "library", "media", ".old", ".qmd", "%s",        "\xC3\xA9"};

// mSize is the unpacked size that the archive states and may disagree with mPacked, whose own
// length becomes the packed size.
struct KEntry
{
    std::string mName, mPacked;
    uint16_t mMethod = 0;
    uint32_t mChecksum = 0;
    uint64_t mSize = 0;
    bool mIsZip64 = false;
};

// The type of each argument sets its width, hence the casts at the callers: on a little-endian
// machine uint16_t(45) gives the bytes 2D 00.
template <class... Numbers>
std::string Bytes(Numbers... numbers)
{
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof(numbers)), ...);
    return bytes;
}

// Gives 0 for a number that does not lie wholly inside, so ReadEntries can follow any offset. The
// first test keeps the subtraction from wrapping.
template <class Number>
Number Get(const std::string& bytes, size_t at)
{
    Number number = 0;
    if (at < bytes.size() && bytes.size() - at >= sizeof(Number))
        std::memcpy(&number, &bytes[at], sizeof(Number));
    return number;
}

std::vector<KEntry> ReadEntries(const std::string& bytes)
{
    std::vector<KEntry> entries;
    // Searches for directory signatures instead of following the end record, so a damaged archive
    // can still yield entries. The fixed part of a directory entry has 46 bytes.
    for (size_t at = 0; (at = bytes.find("PK\1\2", at)) != bytes.npos && bytes.size() - at >= 46; at += 46) {
        KEntry& entry = entries.emplace_back();
        entry.mName = bytes.substr(at + 46, Get<uint16_t>(bytes, at + 28));
        entry.mMethod = Get<uint16_t>(bytes, at + 10);
        entry.mChecksum = Get<uint32_t>(bytes, at + 16);
        entry.mSize = Get<uint32_t>(bytes, at + 24);
        uint64_t packedSize = Get<uint32_t>(bytes, at + 20), offset = Get<uint32_t>(bytes, at + 42);
        entry.mIsZip64 = offset == UINT32_MAX;
        if (entry.mIsZip64) {
            // The 4 skips the field's tag and length. Size, packed size and offset follow with 8
            // bytes each, in the order in which WriteArchive puts them.
            const size_t field = at + 46 + entry.mName.size() + 4;
            entry.mSize = Get<uint64_t>(bytes, field);
            packedSize = Get<uint64_t>(bytes, field + 8);
            offset = Get<uint64_t>(bytes, field + 16);
        }
        // The lengths come from the local header, whose extra field may differ from the
        // directory's. A name of 8 bytes and a field of 28 put the data 30 + 8 + 28 = 66 bytes
        // behind offset.
        const uint64_t start = 30 + Get<uint16_t>(bytes, offset + 26) + Get<uint16_t>(bytes, offset + 28);
        if (offset < bytes.size() && start < bytes.size() - offset)
            entry.mPacked = bytes.substr(offset + start, packedSize);
    }
    return entries;
}

std::string WriteArchive(const std::vector<KEntry>& entries)
{
    std::string bytes, directory;
    for (const KEntry& entry : entries) {
        const uint64_t offset = bytes.size(), packedSize = entry.mPacked.size();
        const auto fit = [&](uint64_t number) { return entry.mIsZip64 ? UINT32_MAX : uint32_t(number); };
        const std::string field =
            entry.mIsZip64 ? Bytes(uint16_t(1), uint16_t(24), entry.mSize, packedSize, offset) : "";
        // These 26 bytes are the same in both headers. The 32-bit 45 covers the version and the
        // zero flags after it.
        const std::string header =
            Bytes(uint32_t(45), entry.mMethod, uint32_t(0), entry.mChecksum, fit(packedSize),
                  fit(entry.mSize), uint16_t(entry.mName.size()), uint16_t(field.size()));
        bytes += "PK\3\4" + header + entry.mName + field + entry.mPacked;
        directory += "PK\1\2" + Bytes(uint16_t(45)) + header + std::string(10, '\0') + Bytes(fit(offset)) +
                     entry.mName + field;
    }
    const uint64_t start = bytes.size(), size = directory.size(), end = start + size, count = entries.size();
    bytes += directory;
    // 44 is the length of the Zip64 end record without its first 12 bytes: 56 - 12. The locator
    // after it holds end, where that record starts.
    if (std::ranges::any_of(entries, &KEntry::mIsZip64))
        bytes += "PK\6\6" + Bytes(uint64_t(44), uint32_t(0x2D002D), uint64_t(0), count, count, size, start) +
                 "PK\6\7" + Bytes(uint32_t(0), end, uint32_t(1));
    return bytes + "PK\5\6" +
           Bytes(uint32_t(0), uint16_t(count), uint16_t(count), uint32_t(size), uint32_t(start), uint16_t(0));
}

// zlib's own format has two bytes before what an archive holds, and four behind.

std::string GetContent(const KEntry& entry)
{
    if (entry.mMethod == 0)
        return entry.mPacked;
    const std::string packed = "\x78\x9C" + entry.mPacked;
    std::string content(1 << 18, '\0');
    uLongf size = content.size();
    // The four checksum bytes are absent, so uncompress reports an error even for whole data. Its
    // result is ignored: size tells how much came out, at most 256 KiB.
    uncompress(reinterpret_cast<Bytef*>(content.data()), &size, reinterpret_cast<const Bytef*>(packed.data()),
               packed.size());
    content.resize(size);
    return content;
}

// content must not be entry.mPacked itself, because bytes points into it while mPacked is resized.
void SetContent(KEntry& entry, const std::string& content, bool isDeflated)
{
    const auto* bytes = reinterpret_cast<const Bytef*>(content.data());
    entry.mMethod = isDeflated ? Z_DEFLATED : 0;
    entry.mChecksum = uint32_t(crc32(0, bytes, uInt(content.size())));
    entry.mSize = content.size();
    entry.mPacked = content;
    if (isDeflated) {
        uLongf size = compressBound(content.size());
        entry.mPacked.resize(size);
        compress(reinterpret_cast<Bytef*>(entry.mPacked.data()), &size, bytes, content.size());
        // Empty content compresses to 8 bytes, of which the middle two stay.
        entry.mPacked = entry.mPacked.substr(2, size - 6);
    }
}

template <class Mutator>
void Change(std::string& text, Mutator mutate)
{
    const size_t size = text.size();
    text.resize(size + 1024);
    text.resize(mutate(reinterpret_cast<uint8_t*>(text.data()), size, text.size()));
}

} // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maximumSize, unsigned seed)
{
    std::mt19937 random(seed);
    std::vector<KEntry> entries = ReadEntries({data, data + size});
    if (entries.empty() || random() % 16 == 0)
        return LLVMFuzzerMutate(data, size, maximumSize);

    // Half of the runs end after one step, a quarter after two. The entry is picked anew each
    // time, since erasing and adding make the reference stale.
    do {
        KEntry& entry = entries[random() % entries.size()];
        switch (random() % 16) {
        case 0:
            // One entry has to stay, or the next remainder would divide by zero.
            if (entries.size() > 1)
                entries.erase(entries.begin() + (&entry - entries.data()));
            break;
        case 1:
            entries.push_back(KEntry(entry));
            break;
        case 2:
            std::swap(entry, entries[0]);
            break;
        case 3:
            entry.mIsZip64 = !entry.mIsZip64;
            break;
        case 4:
            SetContent(entry, GetContent(entry), entry.mMethod == 0);
            break;
        case 5:
            // The shift runs from -4 to 4 and wraps below zero.
            entry.mSize =
                random() % 2 ? entry.mSize + random() % 9 - 4 : kNumbers[random() % std::size(kNumbers)];
            break;
        case 6:
            entry.mMethod = uint16_t(random() % 16);
            break;
        case 7:
            Change(entry.mPacked, LLVMFuzzerMutate);
            break;
        case 8:
            Change(entry.mName, LLVMFuzzerMutate);
            break;
        case 9:
        case 10:
            entry.mName.insert(random() % (entry.mName.size() + 1),
                               kNameParts[random() % std::size(kNameParts)]);
            break;
        // Five of the sixteen numbers, 11 to 15, lead here.
        default: {
            std::string library = GetContent(entries[0]);
            Change(library, [&](auto... text) { return MutateRecords(text..., unsigned(random())); });
            SetContent(entries[0], library, entries[0].mMethod != 0);
        }
        }
    } while (random() % 2);
    const std::string bytes = WriteArchive(entries);
    // A result that is too long is dropped; data still holds the input then.
    return bytes.size() <= maximumSize ? bytes.copy(reinterpret_cast<char*>(data), maximumSize) : size;
}
