#pragma once

#include <cstdint>
#include <thread>

/// What the standard threads lack.
namespace nyxsdk_cm_infra::platform
{

/// The system's number of the calling thread.
int GetThreadId();

// The priority is a nice value, from -20, the most urgent, to 19. Most users may not raise it.
bool SetThreadNice(int thread, int nice);
bool GetThreadNice(int thread, int& nice);

/// Bit n lets the thread run on processor n.
bool SetThreadProcessors(int thread, uint64_t mask);

/// Asks a thread that was not joined to end where it waits next. Its stack unwinds as for an exception.
void CancelThread(std::thread& thread);

} // namespace nyxsdk_cm_infra::platform
