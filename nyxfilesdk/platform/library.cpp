#include "nyxfilesdk/platform/library.h"

#include <dlfcn.h>

namespace nyxsdk_cm_infra::platform
{

void* LoadLibrary(const char* path) { return dlopen(path, RTLD_NOW | RTLD_LOCAL); }
void* FindSymbol(void* library, const char* name) { return dlsym(library, name); }
bool ReleaseLibrary(void* library) { return dlclose(library) == 0; }

} // namespace nyxsdk_cm_infra::platform
