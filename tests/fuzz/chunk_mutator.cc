// Changes a VTS file chunk by chunk.

#include "nyxfilesdk/base/byte_order.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"
#include "tests/nyxioplugins/vts/vtsftk/chunk_bytes.h"
#include "tests/temporary_folder.h"

#include <fstream>
#include <random>
#include <vector>

using namespace vts_bytes;

// Stores the input in a temporary file, has the VTS library load it and notes where each chunk
// lies. One chunk below the top is then replaced by a variant of itself, often built with a second
// one, and the lengths of its ancestors are corrected. An input that yields fewer than two chunks
// is replaced by a whole scene.
extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace
{

const KTemporaryFolder gFolder;
const string gPath = gFolder / "scene.vts";

// mParent is an index into the same list, or -1 for a chunk at the top.
struct KPlace
{
    size_t mStart, mSize;
    int mParent;
};

void Store(const string& bytes) { std::ofstream(gPath, std::ios::binary) << bytes; }

// A parent is listed before its children, so the first place is a top chunk. Chunks without a
// place in the file are left out together with their children.
void ListChunks(const chunkvts* chunk, int parent, std::vector<KPlace>& places)
{
    for (; chunk; chunk = chunk->sibling) {
        if (chunk->readindex != NO_FILE_INDEX) {
            places.push_back({chunk->position, chunk->size, parent});
            ListChunks(chunk->children, int(places.size()) - 1, places);
        }
    }
}

/// None when the stored file does not load.
std::vector<KPlace> FindChunks()
{
    std::vector<KPlace> places;
    databasevts* db = nullptr;
    // The error state is global, so one left by an earlier input would make this one look broken.
    ClearErrorsvts();
    InitDatabasevts(&db);
    LoadDatabasevts(OpenFilevts(gPath.c_str(), "rb"), db);
    if (!errorpendingvts)
        ListChunks(db->topchunk, -1, places);
    ReleaseDatabasevts(&db);
    CloseAllFilesvts();
    return places;
}

string Mutated(string bytes)
{
    const size_t size = bytes.size();
    bytes.resize(size + 16);
    bytes.resize(LLVMFuzzerMutate(reinterpret_cast<uint8_t*>(bytes.data()), size, bytes.size()));
    return bytes;
}

} // namespace

/// Changes one chunk and keeps the lengths around it right. It needs no seeds: what is no tree becomes a
/// scene.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed)
{
    std::minstd_rand random(seed);
    string bytes(data, data + size);
    Store(bytes);
    const std::vector<KPlace> places = FindChunks();
    if (places.size() < 2)
        return WholeScene().copy(reinterpret_cast<char*>(data), maxSize);

    // Place 0 is never chosen. Both calls may give the same chunk, which then gets doubled or
    // nested in itself.
    const auto choose = [&] { return places[1 + random() % (places.size() - 1)]; };
    const KPlace place = choose(), otherPlace = choose();
    const string chunk = bytes.substr(place.mStart, place.mSize),
                 other = bytes.substr(otherPlace.mStart, otherPlace.mSize);
    const uint32_t tag = LoadNumber<uint16_t>(chunk.data(), false);
    // A chunk starts with a 2-byte tag and a 4-byte length, hence the 2 and the 6. Changing the
    // content stands here twice to be drawn twice as often.
    const string changes[] = {"",
                              other,
                              chunk + other,
                              other + chunk,
                              other.substr(0, 2) + chunk.substr(2),
                              Chunk(tag, chunk.substr(6) + other),
                              Chunk(tag, Mutated(chunk.substr(6))),
                              Chunk(tag, Mutated(chunk.substr(6))),
                              Mutated(chunk)};
    const string& changed = changes[random() % std::size(changes)];
    bytes.replace(place.mStart, place.mSize, changed);
    // Ancestors start before the change, so their positions still hold. A parent of 100 bytes
    // whose 20-byte child grows to 50 gets 100 + 50 - 20 = 130.
    for (int parent = place.mParent; parent >= 0; parent = places[parent].mParent)
        StoreNumber(&bytes[places[parent].mStart + 2],
                    uint32_t(places[parent].mSize + changed.size() - place.mSize), false);
    return bytes.size() <= maxSize ? bytes.copy(reinterpret_cast<char*>(data), maxSize) : size;
}
