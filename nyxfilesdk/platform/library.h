#pragma once

/// Dynamic libraries.
namespace nyxsdk_cm_infra::platform
{

// Each returns null, or false, on failure.
void* LoadLibrary(const char* path);
void* FindSymbol(void* library, const char* name);
bool ReleaseLibrary(void* library);

} // namespace nyxsdk_cm_infra::platform
