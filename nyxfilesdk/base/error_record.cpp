#include "nyxfilesdk/base/error_record.h"

#include <cerrno>
#include <cstdio>
#include <system_error>

namespace nyxsdk_cm_infra
{

void ShowLastError(const char* name)
{
    int error = errno;
    std::fprintf(stderr, "GetLastError (%s): %s\n", name ? name : "",
                 std::generic_category().message(error).c_str());
}

} // namespace nyxsdk_cm_infra
