#pragma once

#include "nyxfilesdk/fileio/streams/chained_file.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// Guards a whole stream with a checksum in its last four bytes. It is written when the layer is closed after
/// writing, for which the stream below must be readable, too.
class NYXSDK_API KCrcFile : public KChainedFile
{
public:
    using KChainedFile::KChainedFile;

    void Close() override;
    /// Whether a stream that is open for reading still has its checksum.
    bool CheckCrc();

private:
    uint32_t ReadCrc();
};

} // namespace nyxsdk_cm_infra
