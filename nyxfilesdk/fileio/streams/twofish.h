#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxsdk_cm_infra
{

/// The Twofish cipher with a key of 128 bits. Each block of 16 bytes is enciphered by itself.
///
/// Files hold a variant of it: the words of a block are stored with their most significant byte first, and
/// the bytes of a word are counted from there as well. The published form is the one that can be checked.
template <bool IsPublishedForm>
class KTwofish
{
public:
    static constexpr size_t kBlockSize = 16;

    explicit KTwofish(const unsigned char key[16]);

    // In place, for a size in whole blocks.
    void Encrypt(char* bytes, size_t size) const;
    void Decrypt(char* bytes, size_t size) const;

private:
    struct KWords
    {
        uint32_t a, b, c, d;
    };
    // A block comes in and goes out under four subkeys, from this one on. Its halves change places at the
    // end.
    KWords Load(const char* block, int subkey) const;
    void Store(char* block, KWords words, int subkey) const;

    uint32_t Substitute(uint32_t word) const;
    void EncryptRound(int round, uint32_t a, uint32_t b, uint32_t& c, uint32_t& d) const;
    void DecryptRound(int round, uint32_t a, uint32_t b, uint32_t& c, uint32_t& d) const;

    uint32_t mSubkeys[40];
    uint32_t mTables[4][256];
};

} // namespace nyxsdk_cm_infra
