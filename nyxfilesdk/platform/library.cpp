/*
 * Wraps the system's dynamic loader and can pin the library that holds a given address. For that,
 * KeepLibraryOf walks the loaded modules with FindModule as its callback, which leaves the path of
 * the matching module in a KModuleSearch. The module is then opened once more by that path, with a
 * flag that forbids unloading it.
 */
#include "nyxfilesdk/platform/library.h"

#include <cstdint>
#include <string>

#include <dlfcn.h>
#include <link.h>

namespace nyxsdk_cm_infra::platform
{

namespace
{

struct KModuleSearch
{
    const void* address;
    std::string path; // empty for the program and for this library
};

bool HasAddress(const dl_phdr_info& module, const void* address)
{
    for (int i = 0; i < module.dlpi_phnum; ++i) {
        const auto& segment = module.dlpi_phdr[i];
        // In unsigned arithmetic an address below the segment wraps to a huge offset, so the one
        // comparison with the segment's size checks both ends.
        const uintptr_t offset = reinterpret_cast<uintptr_t>(address) - module.dlpi_addr - segment.p_vaddr;
        if (segment.p_type == PT_LOAD && offset < segment.p_memsz)
            return true;
    }
    return false;
}

int FindModule(dl_phdr_info* module, size_t, void* data)
{
    // Its address lies in the module that contains this code, which is how that module is
    // recognized.
    static const char ours = 0;
    auto& search = *static_cast<KModuleSearch*>(data);
    if (!HasAddress(*module, search.address))
        return 0;
    if (!HasAddress(*module, &ours))
        search.path = module->dlpi_name;
    // Anything but 0 ends the walk, as an address belongs to one module only.
    return 1;
}

} // namespace

void* LoadLibrary(const char* path) { return dlopen(path, RTLD_NOW | RTLD_LOCAL); }
void* FindSymbol(void* library, const char* name) { return dlsym(library, name); }
bool ReleaseLibrary(void* library) { return dlclose(library) == 0; }

void KeepLibraryOf(const void* address)
{
    KModuleSearch search{address, {}};
    dl_iterate_phdr(FindModule, &search);
    // RTLD_NOLOAD finds the module that is there and loads nothing. The handle is dropped on
    // purpose, since nobody is to release it.
    if (!search.path.empty())
        dlopen(search.path.c_str(), RTLD_NOW | RTLD_NOLOAD | RTLD_NODELETE);
}

} // namespace nyxsdk_cm_infra::platform
