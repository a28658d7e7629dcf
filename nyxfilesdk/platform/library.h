#pragma once

/// Dynamic libraries.
namespace nyxsdk_cm_infra::platform
{

// Each returns null, or false, on failure.
void* LoadLibrary(const char* path);
void* FindSymbol(void* library, const char* name);
bool ReleaseLibrary(void* library);

/// The library with this address stays in memory until the process ends, whoever releases it. The program
/// itself and this library need no such care.
void KeepLibraryOf(const void* address);

} // namespace nyxsdk_cm_infra::platform
