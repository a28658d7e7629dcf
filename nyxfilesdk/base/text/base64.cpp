/*
 * Converts between bytes and base64 text with tables that are built at compile time. The encoder
 * splits three bytes into two 12-bit numbers and looks up a pair of characters for each. The
 * decoder combines one table word for each of four characters, which yields three bytes and a mark
 * for foreign characters in a single test. The forms that take a KString or a plain text settle
 * the length and then use the same routines as the others.
 */
#include "nyxfilesdk/base/text/base64.h"

#include <array>
#include <bit>
#include <climits>
#include <cstdint>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

static_assert(std::endian::native == std::endian::little, "The decoder's words hold their first byte lowest");

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
// Lies above the 24 bits of data, so it survives when the four words of a group are combined.
constexpr uint32_t kForeign = 1u << 31;

/// The two characters of every 12-bit value.
constexpr auto kPairs = [] {
    std::array<std::array<char, 2>, 4096> pairs = {};
    for (size_t i = 0; i < pairs.size(); ++i)
        pairs[i] = {kAlphabet[i >> 6], kAlphabet[i & 63]};
    return pairs;
}();

/// What a character adds to its group's three bytes, for each of its four places.
constexpr auto kWords = [] {
    std::array<std::array<uint32_t, 256>, 4> words = {};
    for (int place = 0; place < 4; ++place) {
        words[place].fill(kForeign);
        for (uint32_t i = 0; i < 64; ++i) {
            // The group's first byte is in the highest of the 24 bits, but memory takes a word's
            // lowest byte first, so the outer bytes change places: "T" (19) in place 0 is 0x4C0000
            // and is stored as 0x4C.
            uint32_t bits = i << (18 - 6 * place);
            words[place][(unsigned char)kAlphabet[i]] = bits >> 16 | (bits & 0xFF00) | (bits & 0xFF) << 16;
        }
    }
    return words;
}();

uint32_t DecodeGroup(const unsigned char* text)
{
    return kWords[0][text[0]] | kWords[1][text[1]] | kWords[2][text[2]] | kWords[3][text[3]];
}

// Rounds up to whole groups, so 4 bytes give 8 characters. In 64 bits, as the result can exceed an
// int.
constexpr int64_t EncodedLength(int size) { return (int64_t(size) + 2) / 3 * 4; }

void EncodeBytes(const unsigned char* source, int size, char* text)
{
    for (; size >= 3; size -= 3, source += 3, text += 4) {
        // "Man" is 0x4D616E: 0x4D6 gives "TW" and 0x16E gives "Fu".
        uint32_t bits = uint32_t(source[0]) << 16 | uint32_t(source[1]) << 8 | source[2];
        std::memcpy(text, kPairs[bits >> 12].data(), 2);
        std::memcpy(text + 2, kPairs[bits & 0xFFF].data(), 2);
    }
    // One byte left gives two characters and two pads, "M" to "TQ=="; two bytes give three and one
    // pad, "Ma" to "TWE=".
    if (size > 0) {
        uint32_t bits = uint32_t(source[0]) << 16 | (size == 2 ? uint32_t(source[1]) << 8 : 0);
        std::memcpy(text, kPairs[bits >> 12].data(), 2);
        text[2] = size == 2 ? kPairs[bits & 0xFFF][0] : '=';
        text[3] = '=';
    }
}

} // namespace

int KNyxBase64Encoder::Encode(const void* source, int size, void* destination, int destinationSize)
{
    if (!source)
        return size == 0 ? 0 : -1;
    if (size < 1)
        return 0;
    // Never less than the encoded length, at times more: 3 bytes ask for room for 6 and fill 4. As
    // destinationSize is an int, the length returned fits one too.
    if (!destination || destinationSize < (4 * int64_t(size) + 8) / 3)
        return -1;
    EncodeBytes(static_cast<const unsigned char*>(source), size, static_cast<char*>(destination));
    return int(EncodedLength(size));
}

int KNyxBase64Encoder::Encode(const void* source, int size, KString& text)
{
    int64_t length = size > 0 ? EncodedLength(size) : 0;
    if (!source || length == 0 || length > INT_MAX) {
        text.Empty();
        return length == 0 && (source || size == 0) ? 0 : -1;
    }
    KString encoded('=', size_t(length)); // the text may hold the source
    EncodeBytes(static_cast<const unsigned char*>(source), size, encoded.Buffer());
    text.Swap(encoded);
    return int(length);
}

int KNyxBase64Decoder::Decode(const void* text, int length, void* destination, int destinationSize)
{
    if (length < 1)
        return 0;
    // Pads count towards the room needed: "TQ==" asks for 3 bytes though it yields one.
    if (!text || !destination || length % 4 != 0 || destinationSize < int64_t(length) * 3 / 4)
        return -1;

    auto* group = static_cast<const unsigned char*>(text);
    auto* last = group + length - 4;
    auto* bytes = static_cast<unsigned char*>(destination);
    auto* start = bytes;
    // Before the last group there is room for a fourth byte, which the next group overwrites.
    for (; group < last; group += 4, bytes += 3) {
        uint32_t word = DecodeGroup(group);
        // A pad is foreign to the table as well, so an early "=" also leads to the code below.
        if (word & kForeign)
            break;
        std::memcpy(bytes, &word, 4);
    }

    // The last group, or the first that holds something else than the alphabet: a pad ends the text.
    unsigned char padded[4] = {'A', 'A', 'A', 'A'};
    int count = 0;
    // Places from the pad on keep their "A", which stands for 0 and adds no bits.
    while (count < 4 && group[count] != '=') {
        padded[count] = group[count];
        ++count;
    }
    uint32_t word = DecodeGroup(padded);
    if (word & kForeign)
        return -1;
    // Each character after the first completes one more byte: "TQ==" has two and yields one byte.
    // A single character completes none and is dropped.
    int rest = count > 0 ? count - 1 : 0;
    std::memcpy(bytes, &word, size_t(rest));
    return int(bytes - start) + rest;
}

int KNyxBase64Decoder::Decode(const char* text, void* destination, int destinationSize)
{
    size_t length = KString::ViewOf(text).size();
    return length > INT_MAX ? -1 : Decode(text, int(length), destination, destinationSize);
}

} // namespace nyxsdk_cm_infra
