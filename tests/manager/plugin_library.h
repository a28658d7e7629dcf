#pragma once

#include "nyxfilesdk/base/api.h"

/// How the plug-ins of the test library behave, and what they did. It lies in the test program.
struct KTestPluginLog
{
    int mFailures = 0; // how many of the library's two plug-ins refuse to start
    int mInitialized = 0;
    int mTerminated = 0;
    int mDestroyed = 0;
    int mEvents = 0;
    int mSeenAtEnd = 0; // plug-ins that the manager still knew when one of them ended
};
extern NYXSDK_API KTestPluginLog gTestPluginLog;
