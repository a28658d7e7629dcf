#pragma once

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/io/error_table.h"

#include <new>

namespace nyxsdk_cm_infra
{

/// Does the work of one call of an importer or an exporter, and gives its result. When memory runs out before
/// it is complete, the result is false or null, the file is closed, and the error says so.
template <class Close, class Work>
auto RunWithMemoryReserve(KError& error, Close close, Work work) -> decltype(work())
{
    const KMemoryReserve reserve;
    try {
        KMemoryReserve::Checkpoint();
        const auto result = work();
        if (result ? !KMemoryReserve::HasFailed() : !KMemoryReserve::IsSpent())
            return result;
        if constexpr (std::is_pointer_v<decltype(result)>) {
            if (result)
                result->Destroy();
        }
    } catch (const std::bad_alloc&) {
    }
    try {
        close();
    } catch (const std::bad_alloc&) { // all but the last of it is done
    }
    try {
        error.SetLastError(KNyxIOErrors::eUnidentifiedError, "Out of memory");
    } catch (const std::bad_alloc&) { // not even for the text
    }
    return {};
}

} // namespace nyxsdk_cm_infra
