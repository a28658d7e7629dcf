/*
 * Answers questions about the host program and the machine it runs on. The host's flags and
 * project path are globals that one caller sets and the others read. Serial ports come from a list
 * in the configuration or else from the machine's settings; KLib_GetSerialDeviceCount() reads that
 * list, so it has to come before the first KLib_GetSerialDevicePortNumber(). The tool tip calls
 * are tied in the same way: a write is refused until a read has found the tips enabled.
 */
#include "nyxfilesdk/base/system_info.h"

#include "nyxfilesdk/base/registry.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/config_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/process.h"

#include <algorithm>
#include <cstdio>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

bool gIsQuitting = false;
bool gIsNew = false;
bool gIsMerging = false;
bool gIsToolTipEnabled = false; // as last read
KString gProjectPath;

constexpr char kToolTipKey[] = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Advanced";
constexpr char kToolTipName[] = "ShowInfoTip";

/// The numbers of the serial ports that the configuration lists, in their order.
struct KListedPorts
{
    bool mIsRead = false;
    bool mIsListed = false; // else the system is asked
    std::vector<int> mNumbers;
} gListedPorts;

void ReadListedPorts()
{
    constexpr const char* kSection = "Serial Ports";
    constexpr const char* kKey = "AvailablePorts";
    KConfigFile file("@Application.txt");
    file.GetOrSet(kSection, kKey, "Test", "Available option \"Test\" or list (ex: 1,3,4)");
    const std::string_view list = file.Get(kSection, kKey, "Test");
    gListedPorts.mIsRead = true;
    // "Test", in upper or lower case, leaves the choice to the system. Anything else is taken as
    // the list.
    gListedPorts.mIsListed = !EqualNoCase(list, "Test");
    KTokenWalker numbers(list, ",");
    for (std::string_view text; gListedPorts.mIsListed && numbers.Next(text);)
        ParseNumber(text, gListedPorts.mNumbers.emplace_back());
    // Indexes follow the ascending numbers, not the order in the file: "4,1,3" gives port 1 at
    // index 0.
    std::ranges::sort(gListedPorts.mNumbers);
}

std::vector<int> GetSystemPorts()
{
    KRegistryImpl settings;
    KStringList names;
    settings.Connect(KRegistryRoot::eLocalMachine);
    if (settings.OpenKey("HARDWARE\\DEVICEMAP\\SERIALCOMM"))
        settings.ReadValueNames(names);
    // One number for each name, 0 at first. An entry whose text cannot be read or has no more than
    // three characters stays in the list as 0.
    std::vector<int> numbers(size_t(names.GetCount()));
    for (int i = 0; i < names.GetCount(); ++i) {
        KString port; // "COM3"
        // The length test also keeps substr(3) within the text; "COM12" leaves "12".
        if (settings.ReadString(names.GetStringAt(i), port) && port.GetLen() > 3)
            ParseNumber(port.View().substr(3), numbers[size_t(i)]);
    }
    return numbers;
}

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
    const KString found = platform::GetHostName();
    // The size must exceed the length, for the terminating zero: a name of 8 bytes needs 9. A
    // longer name is replaced by "?", not cut.
    const bool isWhole = !found.IsEmpty() && int64_t(found.GetLen()) < size;
    std::snprintf(name, size_t(size), "%s", isWhole ? found.Buffer() : "?");
    return isWhole;
}

bool KLib_GetOSVersion(char* text, int size)
{
    int major = 0, minor = 0;
    platform::GetSystemVersion(major, minor);
    std::snprintf(text, size_t(size), "%d.%2d", major, minor);
    return true;
}

// The caller gets the global's own buffer, so the pointer should not be kept across a call that
// sets the path.
char* KLib_GetProjectFilePath() { return gProjectPath.Buffer(); }
void KLib_SetProjectFilePath(const char* path) { gProjectPath = KCleanPath(path).Left(1023); }

int KLib_GetSerialDeviceCount()
{
    if (!gListedPorts.mIsRead)
        ReadListedPorts();
    return int(gListedPorts.mIsListed ? gListedPorts.mNumbers.size() : GetSystemPorts().size());
}

int KLib_GetSerialDevicePortNumber(int index)
{
    // Without a list the system is asked again on each call, so an index holds only while the
    // ports stay the same.
    const std::vector<int> ports = gListedPorts.mIsListed ? gListedPorts.mNumbers : GetSystemPorts();
    return index >= 0 && size_t(index) < ports.size() ? ports[size_t(index)] : -1;
}

int KLib_GetProcessorCount() { return platform::GetProcessorCount(); }

bool KLib_GetToolTipsEnabled(bool& isEnabled)
{
    KRegistryImpl settings;
    uint32_t value = 0;
    settings.Connect(KRegistryRoot::eCurrentUser);
    if (!settings.OpenKey(kToolTipKey) || !settings.ReadDword(kToolTipName, value))
        return false;
    // Remembered for KLib_SetToolTipsEnabled(). When nothing is found, both this and the caller's
    // variable keep their values.
    isEnabled = gIsToolTipEnabled = value != 0;
    return true;
}

bool KLib_SetToolTipsEnabled(bool isEnabled)
{
    // The remembered value is not changed by writing, so tips that were switched off here can be
    // switched on again, unless a read in between found them off.
    if (!gIsToolTipEnabled)
        return false;
    KRegistry settings;
    settings.Connect(kToolTipKey, "", false, false, false);
    return settings.WriteInt("", kToolTipName, isEnabled);
}

} // namespace nyxsdk_cm_infra
