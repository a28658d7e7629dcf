#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace nyxsdk_cm_infra::platform
{

/// Tells the system that a new block is about to be filled. It may then give it large pages, or all its
/// small ones at once: taking them one by one costs more than reading a file into them.
void AnnounceFilling(void* block, size_t size);

/// Bytes that a control group, and those around it, still let its processes take. The root is the folder that
/// holds all groups, and the name begins with "/". UINT64_MAX without a limit.
uint64_t GetMemoryOfGroup(const std::string& root, const std::string& name);

} // namespace nyxsdk_cm_infra::platform
