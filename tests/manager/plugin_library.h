#pragma once

#include "nyxfilesdk/base/api.h"

#include <filesystem>
#include <functional>
#include <string>

#include <dlfcn.h>
#include <zlib.h>

/// How the plug-ins of the test library behave, and what they did. It lies in the test program.
struct KTestPluginLog
{
    int mFailures = 0; // how many of the library's two plug-ins refuse to start
    int mInitialized = 0;
    int mTerminated = 0;
    int mDestroyed = 0;
    int mEvents = 0;
    int mSeenAtEnd = 0;         // plug-ins that the manager still knew when one of them ended
    bool mEndAfterRead = false; // whether they end themselves when a scene was read
    std::string mCalls = {};    // around the writing and reading of scenes
    /// An option that they switch off when a read begins, and on when they get their parameters.
    const char* mOption = nullptr;
    std::function<void()> mOnParameters = [] {}; // called when they write or read these
};
extern NYXSDK_API KTestPluginLog gTestPluginLog;

/// The libraries lie beside the test program.
inline std::string GetTestLibrary(const char* name = "nyxsdk_test_plugin.so")
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / name;
}

/// A library that has nothing to do with plug-ins.
inline std::string GetOtherLibrary()
{
    Dl_info info;
    return dladdr(reinterpret_cast<void*>(&crc32), &info) ? info.dli_fname : "";
}
