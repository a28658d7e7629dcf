#pragma once

#include <cstddef>

namespace nyxsdk_cm_infra::platform
{

/// Tells the system that a new block is about to be filled. It may then give it large pages, or all its
/// small ones at once: taking them one by one costs more than reading a file into them.
void AnnounceFilling(void* block, size_t size);

} // namespace nyxsdk_cm_infra::platform
