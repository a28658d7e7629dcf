#pragma once

#include "nyxfilesdk/fileio/streams/chained_file.h"

#include <memory>

namespace nyxsdk_cm_infra
{

/// Enciphers what is written through it and deciphers what is read, from its offset to the end of the stream
/// below, in blocks of 16 bytes. The last block is stored whole: a reader meets up to 15 bytes more than were
/// written. What was written since the last Flush is lost without Close.
class NYXSDK_API KEncryptedFile : public KChainedFile
{
public:
    /// The key has 16 bytes.
    KEncryptedFile(const void* key, long offset, KChainedFile* below, EMode mode, bool ownsBelow);
    ~KEncryptedFile() override;

    using KChainedFile::Open;
    bool Open(const char* name, const char* mode) override;
    /// Every mode but eFileRead begins with an empty file, which can be read too.
    bool Open(const char* name, kFileMode mode, bool isText = false) override;
    void Close() override;
    bool Flush() override;

    size_t Read(void* buffer, size_t count) override;
    size_t Write(const void* buffer, size_t count) override;
    /// A line ends at a line feed alone. Null also for a last line without one.
    char* ReadString(char* buffer, int size) override;
    /// Writes the final zero, too.
    void Format(const char* format, ...) override __attribute__((format(printf, 2, 3)));

    // Positions are those of the stream below.
    void Seek(kSeekPos origin, long offset) override;
    long GetPosition() const override;
    void SetPosition(long position) override;
    bool EndOfFile() const override;
    int Truncate(size_t size) override;

private:
    struct KBlocks;
    std::unique_ptr<KBlocks> mBlocks;
    long mPosition;
};

} // namespace nyxsdk_cm_infra
