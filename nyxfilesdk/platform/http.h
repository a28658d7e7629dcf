#pragma once

#include <string>

namespace nyxsdk_cm_infra::platform
{

/// Fetches a document of up to 16 MB over HTTP or HTTPS, anew from its origin. False when there is none, and
/// on machines without the library "libcurl.so.4".
bool Download(const char* address, std::string& document);

} // namespace nyxsdk_cm_infra::platform
