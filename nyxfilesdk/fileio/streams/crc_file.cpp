#include "nyxfilesdk/fileio/streams/crc_file.h"

#include <array>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

// What the checksum of a stream with its own checksum at the end gives.
constexpr uint32_t kResidue = 0xC704DD7B;

constexpr auto kTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t entry = i << 24;
        for (int bit = 0; bit < 8; ++bit)
            entry = entry << 1 ^ (entry >> 31 ? 0x04C11DB7 : 0);
        table[i] = entry;
    }
    return table;
}();

} // namespace

/// Covers the stream below from its first byte, whatever the offset, and comes back.
uint32_t KCrcFile::ReadCrc()
{
    long position = GetPosition();
    SetPosition(0);
    uint32_t crc = ~0u;
    std::vector<unsigned char> bytes(64 << 10);
    while (size_t count = Read(bytes.data(), bytes.size()))
        for (size_t i = 0; i < count; ++i)
            crc = kTable[crc >> 24 ^ bytes[i]] ^ crc << 8;
    SetPosition(position);
    return crc;
}

bool KCrcFile::CheckCrc() { return mMode == eRead && ReadCrc() == kResidue; }

void KCrcFile::Close()
{
    if (mMode == eWrite) {
        uint32_t crc = ~ReadCrc();
        for (int shift = 24; shift >= 0; shift -= 8) {
            char byte = char(crc >> shift);
            Write(&byte, 1);
        }
    }
    KChainedFile::Close();
}

} // namespace nyxsdk_cm_infra
