#pragma once

#include "nyxfilesdk/base/event.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

// A plug-in hears of scenes that are read or written in version 6, and may keep parameters of its own in
// their files. It comes from a dynamic library that exports one function, which makes the library's plug-ins:
//
//     class Remarks final : public KNyxPlugin
//     {
//     public:
//         explicit Remarks(void* library) : KNyxPlugin({"Remarks", "1.0"}, library) {}
//         void Destroy() override { delete this; }
//         bool SpecificInitialize() override { return true; }
//         bool SpecificTerminate() override { return true; }
//         void ReadEnd(KNyxScene& scene) override { ShowRemarks(scene); }
//     };
//
//     extern "C" NYXSDK_API void NYXPluginRegistration(KNyxPluginContainer& container, void* library)
//     {
//         container.Register(*new Remarks(library));
//     }
//
// When plug-ins are unloaded, their libraries are freed, so that they can be replaced. A library that has
// registered a class of objects, a file format or a function for bindings stays in memory until the process
// ends: scenes may still have such objects.

class KNyxPluginContainer;
class KNyxScene;
class KNyxSdkManager;

struct KNyxPluginDefinition
{
    KString mName = "Unknown Name";
    KString mVersion = "Unknown Version";
};

/// What a plug-in works with.
struct KNyxPluginData
{
    KNyxSdkManager* mManager = nullptr;
    KNyxPluginContainer* mContainer = nullptr;   // where the plug-ins are registered
    knyxevents::KNyxEmitter* mEmitter = nullptr; // sends the events of the manager
};

/// Base of all plug-ins.
class NYXSDK_API KNyxPlugin : public knyxevents::KNyxListener, public KIntrusiveListItem<KNyxPlugin>
{
public:
    /// Deletes the plug-in, where it was made: its memory belongs to its library.
    virtual void Destroy() = 0;
    // The start and the end, both true for success. A plug-in that can't start is destroyed.
    virtual bool SpecificInitialize() = 0;
    virtual bool SpecificTerminate() = 0;

    // Around the writing and the reading of a scene. What a plug-in puts into the parameters when a file is
    // written, it finds there when the file is read.
    virtual void WriteBegin(KNyxScene&) {}
    virtual void WriteParameters(KNyxObject&) {}
    virtual void WriteEnd(KNyxScene&) {}
    virtual void ReadBegin(KNyxScene&) {}
    virtual void ReadParameters(KNyxObject&) {}
    virtual void ReadEnd(KNyxScene&) {}

    const KNyxPluginDefinition& GetDefinition() const { return mDefinition; }
    void* GetLibraryHandle() const { return mLibrary; }
    /// An object for the plug-in's own properties. Null before the start and after the end.
    KNyxObject* GetPluginSettings() { return mSettings; }
    const KNyxObject* GetPluginSettings() const { return mSettings; }

protected:
    KNyxPlugin(const KNyxPluginDefinition& definition, void* library)
        : mDefinition(definition), mLibrary(library)
    {}
    KNyxPlugin(const KNyxPlugin&) = delete;
    KNyxPlugin& operator=(const KNyxPlugin&) = delete;
    ~KNyxPlugin();

    /// Empty before the start.
    const KNyxPluginData& GetData() const { return mData; }

private:
    friend class KNyxLoadingStrategy;

    bool Initialize(const KNyxPluginData& data);
    bool Terminate();

    bool mIsInitialized = false;
    KNyxPluginData mData;
    KNyxPluginDefinition mDefinition;
    void* mLibrary;
    KNyxWeakPointer<KNyxObject> mSettings;
};

/// Plug-ins in the order of their registration. Those that are left at its end are destroyed.
class NYXSDK_API KNyxPluginContainer : public knyxevents::KNyxEmitter
{
public:
    KNyxPluginContainer() = default;
    virtual ~KNyxPluginContainer();

    void Register(KNyxPlugin& plugin);
    /// Changes nothing when the plug-in stands elsewhere.
    void Unregister(KNyxPlugin& plugin);
    KIntrusiveList<KNyxPlugin>& GetPlugins() { return mPlugins; }
    const KIntrusiveList<KNyxPlugin>& GetPlugins() const { return mPlugins; }

private:
    KIntrusiveList<KNyxPlugin> mPlugins;
};

} // namespace nyxsdk_cm_infra
