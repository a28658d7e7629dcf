#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/time/local_time.h"

namespace nyxsdk_cm_infra
{

// What the host program is about to do, for all who ask.
NYXSDK_API bool KLib_GetApplicationQuit();
NYXSDK_API void KLib_SetApplicationQuit(bool isQuitting);
NYXSDK_API bool KLib_GetApplicationNew();
NYXSDK_API void KLib_SetApplicationNew(bool isNew);
NYXSDK_API bool KLib_GetApplicationMerge();
NYXSDK_API void KLib_SetApplicationMerge(bool isMerging);
/// Whether the scene goes, for a new one or for good.
NYXSDK_API bool KLib_GetApplicationClearModel();
// Setting the lock only ever ends it, so there never is one.
NYXSDK_API bool KLib_GetApplicationLock();
NYXSDK_API void KLib_SetApplicationLock(bool isLocked);

/// Where the host keeps its project: a cleaned path of at most 1023 bytes, empty at first.
NYXSDK_API char* KLib_GetProjectFilePath();
NYXSDK_API void KLib_SetProjectFilePath(const char* path);

/// False, with the name "?", when the system has none or the buffer is too small for it.
NYXSDK_API bool KLib_GetComputerName(char* name, int size);
/// Major and minor number; a minor one of one digit follows a blank: "6. 1".
NYXSDK_API bool KLib_GetOSVersion(char* text, int size);
NYXSDK_API int KLib_GetProcessorCount();

// The serial ports: those that the system has or, when the configuration lists any, only those. The count
// reads the configuration once.
NYXSDK_API int KLib_GetSerialDeviceCount();
/// -1 when there is no such port.
NYXSDK_API int KLib_GetSerialDevicePortNumber(int index);

/// False when the user never chose.
NYXSDK_API bool KLib_GetToolTipsEnabled(bool& isEnabled);
/// Only after the tool tips were found enabled.
NYXSDK_API bool KLib_SetToolTipsEnabled(bool isEnabled);

} // namespace nyxsdk_cm_infra
