/*
 * Enciphers and deciphers whole 16-byte blocks in place with Twofish, in either of two byte
 * orders. Permutations and matrix columns worked out at compile time are mixed with the key in the
 * constructor, which leaves 40 subkeys and four tables of 256 words; after that the const methods
 * only read them. A block is XORed with four subkeys on its way in, goes through 16 rounds that
 * change its halves by turns, and is XORed with four others on its way out. Decryption takes
 * rounds and subkeys backwards.
 */
#include "nyxfilesdk/fileio/streams/twofish.h"

#include "nyxfilesdk/base/byte_order.h"

#include <algorithm>
#include <array>
#include <bit>

namespace nyxsdk_cm_infra
{
namespace
{

/// A product in the field of 256 elements that the polynomial gives.
constexpr unsigned Multiply(unsigned a, unsigned b, unsigned polynomial)
{
    // Adds up, by XOR, the doublings of a that the bits of b select. When a doubling passes 8
    // bits, bit 8 of the polynomial clears the overflow, so a stays below 256: 0x80 times 2 under
    // 0x169 gives 0x100 ^ 0x169 = 0x69.
    unsigned product = 0;
    for (; b; b >>= 1) {
        product ^= b & 1 ? a : 0;
        a = a & 0x80 ? a << 1 ^ polynomial : a << 1;
    }
    return product;
}

/// The two fixed permutations of a byte, each made from four of half a byte.
constexpr auto kPermutations = [] {
    constexpr unsigned char kHalves[2][4][16] = {{{8, 1, 7, 13, 6, 15, 3, 2, 0, 11, 5, 9, 14, 12, 10, 4},
                                                  {14, 12, 11, 8, 1, 2, 3, 5, 15, 4, 10, 6, 7, 0, 9, 13},
                                                  {11, 10, 5, 14, 6, 13, 9, 0, 12, 8, 15, 3, 2, 4, 7, 1},
                                                  {13, 7, 15, 4, 1, 2, 6, 14, 9, 11, 3, 0, 8, 5, 12, 10}},
                                                 {{2, 8, 11, 13, 15, 7, 6, 14, 3, 1, 9, 4, 0, 10, 12, 5},
                                                  {1, 14, 2, 11, 4, 12, 3, 7, 6, 13, 10, 5, 15, 9, 0, 8},
                                                  {4, 12, 7, 5, 1, 6, 9, 10, 0, 14, 13, 8, 2, 11, 3, 15},
                                                  {11, 9, 5, 1, 12, 3, 13, 14, 6, 4, 7, 15, 2, 0, 8, 10}}};
    std::array<std::array<unsigned char, 256>, 2> permutations{};
    for (unsigned i = 0; i < 2; ++i) {
        for (unsigned byte = 0; byte < 256; ++byte) {
            unsigned a = byte >> 4, b = byte & 15;
            for (unsigned step = 0; step < 4; step += 2) {
                // Only the low four bits count: b turned right by one within its half byte, and
                // the lowest bit of a as bit 3. It has to be computed before a is replaced. For
                // byte 0 of the first permutation, the first pass gives a = 8 and b = 14; the
                // second looks up 6 and 15 and gives 9 and 10, so the result is 0xA9.
                unsigned mixed = a ^ (b >> 1 | b << 3) ^ a << 3;
                a = kHalves[i][step][a ^ b];
                b = kHalves[i][step + 1][mixed & 15];
            }
            permutations[i][byte] = (unsigned char)(b << 4 | a);
        }
    }
    return permutations;
}();

/// What each byte of a word adds to the result word.
constexpr auto kColumns = [] {
    constexpr unsigned char kMatrix[4][4] = {{0x01, 0xEF, 0x5B, 0x5B},
                                             {0x5B, 0xEF, 0xEF, 0x01},
                                             {0xEF, 0x5B, 0x01, 0xEF},
                                             {0xEF, 0x01, 0xEF, 0x5B}};
    // With these a matrix product takes four lookups and XORs. Each row fills its own byte of an
    // entry, row 0 the lowest, so OR can join them.
    std::array<std::array<uint32_t, 256>, 4> columns{};
    for (unsigned column = 0; column < 4; ++column)
        for (unsigned byte = 0; byte < 256; ++byte)
            for (unsigned row = 0; row < 4; ++row)
                columns[column][byte] |= Multiply(byte, kMatrix[row][column], 0x169) << 8 * row;
    return columns;
}();

/// Half of the key, reduced to the word that the tables are made with.
uint32_t GetTableKey(const unsigned char half[8])
{
    constexpr unsigned char kMatrix[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                                             {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                                             {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                                             {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};
    uint32_t word = 0;
    for (unsigned row = 0; row < 4; ++row)
        for (unsigned column = 0; column < 8; ++column)
            word ^= Multiply(half[column], kMatrix[row][column], 0x14D) << 8 * row;
    return word;
}

/// Whether the words of a block lie in the other order than the machine's.
template <bool IsPublishedForm>
constexpr bool kIsSwapped = IsPublishedForm != (std::endian::native == std::endian::little);

template <bool IsPublishedForm>
constexpr unsigned GetByte(uint32_t word, unsigned index)
{
    // For the word 0x11223344, index 0 is 0x44 in the published form and 0x11 in the other.
    return word >> 8 * (IsPublishedForm ? index : 3 - index) & 0xFF;
}

/// What the byte at an index adds to the result, under two words of the key.
template <bool IsPublishedForm>
uint32_t Mix(unsigned index, unsigned byte, uint32_t firstKey, uint32_t secondKey)
{
    // Which permutation comes first, second and third.
    constexpr unsigned char kOrder[4][3] = {{0, 0, 1}, {1, 0, 0}, {0, 1, 1}, {1, 1, 0}};
    const unsigned char* order = kOrder[index];
    // The second key word is used first, and callers depend on that: for the tables the
    // constructor passes the word from the key's later half as the first one.
    byte = kPermutations[order[0]][byte] ^ GetByte<IsPublishedForm>(secondKey, index);
    byte = kPermutations[order[1]][byte] ^ GetByte<IsPublishedForm>(firstKey, index);
    return kColumns[index][kPermutations[order[2]][byte]];
}

} // namespace

template <bool IsPublishedForm>
KTwofish<IsPublishedForm>::KTwofish(const unsigned char key[16])
{
    uint32_t words[4];
    // The key's words are read with the lowest byte first in both forms; the form decides only
    // which byte of a word an index means.
    for (int i = 0; i < 4; ++i)
        words[i] = LoadNumber<uint32_t>(key + 4 * i, std::endian::native != std::endian::little);
    for (uint32_t i = 0; i < 40; i += 2) {
        uint32_t a = 0, b = 0;
        for (unsigned index = 0; index < 4; ++index) {
            a ^= Mix<IsPublishedForm>(index, i, words[0], words[2]);
            b ^= Mix<IsPublishedForm>(index, i + 1, words[1], words[3]);
        }
        // Sums wrap at 32 bits, which the cipher needs. Subkeys 0 to 7 serve the two ends of a
        // block and 8 to 39 the rounds, two each: round 15 takes 38 and 39.
        b = std::rotl(b, 8);
        mSubkeys[i] = a + b;
        mSubkeys[i + 1] = std::rotl(a + 2 * b, 9);
    }
    uint32_t firstKey = GetTableKey(key + 8), secondKey = GetTableKey(key);
    for (unsigned index = 0; index < 4; ++index)
        for (unsigned byte = 0; byte < 256; ++byte)
            mTables[index][byte] = Mix<IsPublishedForm>(index, byte, firstKey, secondKey);
}

template <bool IsPublishedForm>
uint32_t KTwofish<IsPublishedForm>::Substitute(uint32_t word) const
{
    return mTables[0][GetByte<IsPublishedForm>(word, 0)] ^ mTables[1][GetByte<IsPublishedForm>(word, 1)] ^
           mTables[2][GetByte<IsPublishedForm>(word, 2)] ^ mTables[3][GetByte<IsPublishedForm>(word, 3)];
}

// A round changes one half of the block by the other half.

template <bool IsPublishedForm>
inline void KTwofish<IsPublishedForm>::EncryptRound(int round, uint32_t a, uint32_t b, uint32_t& c,
                                                    uint32_t& d) const
{
    // a and b are copies, so the half they come from stays as it is and DecryptRound can compute
    // the same sums from it. c is XORed before it is turned and d after, which DecryptRound undoes
    // in the opposite order.
    a = Substitute(a);
    b = Substitute(std::rotl(b, 8));
    c = std::rotr(c ^ (a + b + mSubkeys[8 + 2 * round]), 1);
    d = std::rotl(d, 1) ^ (a + 2 * b + mSubkeys[9 + 2 * round]);
}

template <bool IsPublishedForm>
inline void KTwofish<IsPublishedForm>::DecryptRound(int round, uint32_t a, uint32_t b, uint32_t& c,
                                                    uint32_t& d) const
{
    a = Substitute(a);
    b = Substitute(std::rotl(b, 8));
    c = std::rotl(c, 1) ^ (a + b + mSubkeys[8 + 2 * round]);
    d = std::rotr(d ^ (a + 2 * b + mSubkeys[9 + 2 * round]), 1);
}

// Each round waits for the one before. With two blocks side by side the processor has work meanwhile. A last
// block that is alone stands for both.

template <bool IsPublishedForm>
inline auto KTwofish<IsPublishedForm>::Load(const char* block, int subkey) const -> KWords
{
    auto load = [&](int i) {
        return LoadNumber<uint32_t>(block + 4 * i, kIsSwapped<IsPublishedForm>) ^ mSubkeys[subkey + i];
    };
    return {load(0), load(1), load(2), load(3)};
}

template <bool IsPublishedForm>
inline void KTwofish<IsPublishedForm>::Store(char* block, KWords words, int subkey) const
{
    // Rounds swap the roles of the halves without moving them, so the halves are exchanged once
    // here. Load then gives the first round of the opposite direction, as a and b, the half that
    // the last round only read.
    const uint32_t result[4] = {words.c, words.d, words.a, words.b};
    for (int i = 0; i < 4; ++i)
        StoreNumber(block + 4 * i, result[i] ^ mSubkeys[subkey + i], kIsSwapped<IsPublishedForm>);
}

template <bool IsPublishedForm>
void KTwofish<IsPublishedForm>::Encrypt(char* bytes, size_t size) const
{
    for (size_t first = 0; first < size; first += 2 * kBlockSize) {
        // For 48 bytes the pairs start at 0 and 16, then at 32 and 32. Both blocks have to be
        // loaded before either is stored, or a lone last block would be enciphered twice.
        const size_t second = std::min(first + kBlockSize, size - kBlockSize);
        KWords x = Load(bytes + first, 0), y = Load(bytes + second, 0);
        for (int round = 0; round < 16; round += 2) {
            EncryptRound(round, x.a, x.b, x.c, x.d);
            EncryptRound(round, y.a, y.b, y.c, y.d);
            EncryptRound(round + 1, x.c, x.d, x.a, x.b);
            EncryptRound(round + 1, y.c, y.d, y.a, y.b);
        }
        Store(bytes + first, x, 4);
        Store(bytes + second, y, 4);
    }
}

template <bool IsPublishedForm>
void KTwofish<IsPublishedForm>::Decrypt(char* bytes, size_t size) const
{
    for (size_t first = 0; first < size; first += 2 * kBlockSize) {
        const size_t second = std::min(first + kBlockSize, size - kBlockSize);
        KWords x = Load(bytes + first, 4), y = Load(bytes + second, 4);
        // The odd round of each pair comes first here. Subkeys 4 to 7, which went on last, come
        // off on loading, and 0 to 3 on storing.
        for (int round = 15; round > 0; round -= 2) {
            DecryptRound(round, x.a, x.b, x.c, x.d);
            DecryptRound(round, y.a, y.b, y.c, y.d);
            DecryptRound(round - 1, x.c, x.d, x.a, x.b);
            DecryptRound(round - 1, y.c, y.d, y.a, y.b);
        }
        Store(bytes + first, x, 0);
        Store(bytes + second, y, 0);
    }
}

// The members are defined in this source file, so other files can link only the forms instantiated
// here.
template class KTwofish<true>;
template class KTwofish<false>;

} // namespace nyxsdk_cm_infra
