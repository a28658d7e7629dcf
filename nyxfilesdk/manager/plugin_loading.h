#pragma once

#include "nyxfilesdk/manager/plugin.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Loads libraries, starts the plug-ins that they register, and ends both. KNyxSdkManager::LoadPlugin and
/// LoadPluginsDirectory are the simple way to all this.
class NYXSDK_API KNyxLoadingStrategy : public KNyxPluginContainer
{
public:
    enum kPluginsLoadedState {
        eAllInitialized,
        eNoPlugin,
        eNoneInitialized,
        eSomeInitialized,
    };

    /// Where the data names no container or no emitter, the strategy serves as one.
    kPluginsLoadedState Load(KNyxPluginData& data);
    /// Does nothing when all plug-ins failed to start. Destructors of derived classes call it.
    void Unload();

protected:
    /// Loads the libraries and calls what they export. False when there is none.
    virtual bool SpecificLoad(KNyxPluginData& data) = 0;
    /// Frees the libraries.
    virtual void SpecificUnload() = 0;

private:
    kPluginsLoadedState mState = eNoPlugin;
    KNyxPluginData mData; // of the last Load
};

/// Loads all libraries of a folder that have an extension.
class NYXSDK_API KNyxScopedLoadingDirectory : public KNyxLoadingStrategy
{
public:
    /// The extension comes without its dot. Case counts.
    KNyxScopedLoadingDirectory(const char* folder, const char* extension);
    ~KNyxScopedLoadingDirectory() override;

protected:
    bool SpecificLoad(KNyxPluginData& data) override;
    void SpecificUnload() override;

private:
    KString mFolder;
    KString mExtension;
    std::vector<void*> mLibraries;
};

/// Loads one library.
class NYXSDK_API KNyxScopedLoadingFileName : public KNyxLoadingStrategy
{
public:
    explicit KNyxScopedLoadingFileName(const char* fileName);
    ~KNyxScopedLoadingFileName() override;

protected:
    bool SpecificLoad(KNyxPluginData& data) override;
    void SpecificUnload() override;

private:
    KString mFileName;
    void* mLibrary = nullptr;
};

} // namespace nyxsdk_cm_infra
