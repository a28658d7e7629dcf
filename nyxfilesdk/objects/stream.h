#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstddef>

namespace nyxsdk_cm_infra
{

/// A sequence of bytes that objects write their content to and read it back from. This one takes and gives
/// nothing.
class NYXSDK_API KNyxStream
{
public:
    virtual ~KNyxStream() = default;

    virtual int GetState() { return 0; }
    virtual bool Open() { return false; }
    virtual bool Close() { return false; }
    /// Closes the stream and drops its bytes.
    virtual bool Discard() { return false; }
    // Both return the count of bytes that were moved.
    virtual size_t Write(const void* /*data*/, size_t /*size*/) { return 0; }
    virtual size_t Read(void* /*data*/, size_t /*size*/) const { return 0; }
};

} // namespace nyxsdk_cm_infra
