#include "nyxfilesdk/base/dynamic_library.h"

#include "nyxfilesdk/platform/library.h"

namespace nyxsdk_cm_infra
{

void* KLibraryOpen(const char* path) { return path && *path ? platform::LoadLibrary(path) : nullptr; }

void* KLibraryGetProc(void* library, const char* name)
{
    return library && name && *name ? platform::FindSymbol(library, name) : nullptr;
}

bool KLibraryClose(void* library) { return library && platform::ReleaseLibrary(library); }

} // namespace nyxsdk_cm_infra
