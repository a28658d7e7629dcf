#pragma once

#include <cstddef>

namespace nyxsdk_cm_infra::platform
{

/// Tells the system that a new block is about to be filled. It may then give it large pages: taking small
/// ones one by one costs more than reading a file into them. Does nothing for blocks of a few megabytes.
void AnnounceFilling(void* block, size_t size);

} // namespace nyxsdk_cm_infra::platform
