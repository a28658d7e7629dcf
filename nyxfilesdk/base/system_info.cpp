#include "nyxfilesdk/base/system_info.h"

#include "nyxfilesdk/base/registry.h"
#include "nyxfilesdk/platform/process.h"

#include <cstdio>

namespace nyxsdk_cm_infra
{
namespace
{

bool gIsQuitting = false;
bool gIsNew = false;
bool gIsMerging = false;
bool gIsToolTipEnabled = false; // as last read

constexpr char kToolTipKey[] = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Advanced";
constexpr char kToolTipName[] = "ShowInfoTip";

} // namespace

bool KLib_GetApplicationQuit() { return gIsQuitting; }
void KLib_SetApplicationQuit(bool isQuitting) { gIsQuitting = isQuitting; }
bool KLib_GetApplicationNew() { return gIsNew; }
void KLib_SetApplicationNew(bool isNew) { gIsNew = isNew; }
bool KLib_GetApplicationMerge() { return gIsMerging; }
void KLib_SetApplicationMerge(bool isMerging) { gIsMerging = isMerging; }
bool KLib_GetApplicationClearModel() { return gIsNew || gIsQuitting; }
bool KLib_GetApplicationLock() { return false; }
void KLib_SetApplicationLock(bool) {}

bool KLib_GetComputerName(char* name, int size)
{
    KString found = platform::GetHostName();
    std::snprintf(name, size_t(size), "%s", found.IsEmpty() ? "?" : found.Buffer());
    return !found.IsEmpty();
}

bool KLib_GetOSVersion(char* text, int size)
{
    int major = 0, minor = 0;
    platform::GetSystemVersion(major, minor);
    std::snprintf(text, size_t(size), "%d.%2d", major, minor);
    return true;
}

int KLib_GetProcessorCount() { return platform::GetProcessorCount(); }

bool KLib_GetToolTipsEnabled(bool& isEnabled)
{
    KRegistryImpl settings;
    uint32_t value = 0;
    settings.Connect(KRegistryRoot::eCurrentUser);
    if (!settings.OpenKey(kToolTipKey) || !settings.ReadDword(kToolTipName, value))
        return false;
    isEnabled = gIsToolTipEnabled = value != 0;
    return true;
}

bool KLib_SetToolTipsEnabled(bool isEnabled)
{
    if (!gIsToolTipEnabled)
        return false;
    KRegistry settings;
    settings.Connect(kToolTipKey, "", false, false, false);
    return settings.WriteInt("", kToolTipName, isEnabled);
}

} // namespace nyxsdk_cm_infra
