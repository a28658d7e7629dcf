#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>

/// This process and the machine it runs on.
namespace nyxsdk_cm_infra::platform
{

/// Bit n stands for processor n, of the first 64, on which this process may run.
uint64_t GetProcessorMask();
/// The processors of the machine.
int GetProcessorCount();

int GetProcessId();
KString GetHostName();
/// The first two numbers of the system's version; zeros when it has none.
void GetSystemVersion(int& major, int& minor);

/// Ends this process at once, without its destructors.
[[noreturn]] void EndProcess(int exitCode);

} // namespace nyxsdk_cm_infra::platform
