#pragma once

#include "nyxfilesdk/objects/stream.h"

#include <cstring>
#include <string>

/// Keeps all that is written and gives it back from the start.
struct MemoryStream : nyxsdk_cm_infra::KNyxStream
{
    size_t Write(const void* data, size_t size) override
    {
        mBytes.append(static_cast<const char*>(data), size);
        return size;
    }
    size_t Read(void* data, size_t size) const override
    {
        size = std::min(size, mBytes.size() - mPosition);
        std::memcpy(data, mBytes.data() + mPosition, size);
        mPosition += size;
        return size;
    }

    std::string mBytes;
    mutable size_t mPosition = 0;
};
