#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

/// Null for an empty path and for a library that does not load.
NYXSDK_API void* KLibraryOpen(const char* path);
/// The address of an exported name; null when the library lacks it.
NYXSDK_API void* KLibraryGetProc(void* library, const char* name);
NYXSDK_API bool KLibraryClose(void* library);

namespace qv
{

/// Base of objects that count who uses them.
class NYXSDK_API ReferenceCount
{
public:
    virtual ~ReferenceCount() = default;

protected:
    int mReferenceCount = 0;
};

} // namespace qv

} // namespace nyxsdk_cm_infra
