// A library with two plug-ins and a file format, which the tests load.

#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/plugin.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include "tests/io/host_format.h"
#include "tests/manager/plugin_library.h"

using namespace nyxsdk_cm_infra;

namespace
{

// Both plug-ins report through gTestPluginLog, which the test program owns, so what they did can
// still be read after they are deleted.
class TestPlugin final : public KNyxPlugin
{
public:
    // Both are named "Test", so the version tells them apart: index 0 is "1.0" and index 1 is
    // "2.0".
    TestPlugin(int index, void* library) : KNyxPlugin({"Test", index ? "2.0" : "1.0"}, library), mIndex(index)
    {}

    void Destroy() override
    {
        ++gTestPluginLog.mDestroyed;
        delete this;
    }

    // The counter and the bindings come before the result, so a plug-in that refuses has been
    // counted and bound as well. With mFailures at 1, index 0 refuses because 0 >= 1 is false, and
    // index 1 starts.
    bool SpecificInitialize() override
    {
        ++gTestPluginLog.mInitialized;
        Bind(*GetData().mEmitter, &TestPlugin::OnEvent);
        Bind(*GetData().mEmitter, &TestPlugin::OnFile<KNyxEventPreExport>);
        Bind(*GetData().mEmitter, &TestPlugin::OnFile<KNyxEventPostImport>);
        Bind(*GetData().mEmitter, &TestPlugin::OnSystemLibrary);
        return mIndex >= gTestPluginLog.mFailures;
    }

    bool SpecificTerminate() override
    {
        ++gTestPluginLog.mTerminated;
        // Adds up over the plug-ins that end, so the sum shows how many were still registered at
        // those moments.
        gTestPluginLog.mSeenAtEnd += GetData().mManager->GetPluginCount();
        return true;
    }

    // Each keeps its version in a file.
    void WriteBegin(KNyxScene&) override { gTestPluginLog.mCalls += "writing "; }
    void WriteParameters(KNyxObject& parameters) override
    {
        // The property is filled in before the callback runs, so the callback can already look at
        // it.
        KNyxProperty::Create(&parameters, "Kept", DTString).Set(GetDefinition().mVersion);
        gTestPluginLog.mOnParameters();
    }
    void WriteEnd(KNyxScene&) override { gTestPluginLog.mCalls += "written "; }
    void ReadBegin(KNyxScene&) override
    {
        gTestPluginLog.mCalls += "reading ";
        SetOption(false);
    }
    void ReadParameters(KNyxObject& parameters) override
    {
        // The option is on before the callback runs, while ReadBegin switched it off.
        SetOption(true);
        gTestPluginLog.mCalls += parameters.FindProperty("Kept").Get<KString>() + " ";
        gTestPluginLog.mOnParameters();
    }
    void ReadEnd(KNyxScene&) override
    {
        gTestPluginLog.mCalls += "read ";
        if (!gTestPluginLog.mEndAfterRead)
            return;
        // The container has to let go of the plug-in before Destroy deletes it. Nothing may touch
        // a member after that call.
        GetData().mContainer->Unregister(*this);
        Destroy();
    }

private:
    void SetOption(bool value)
    {
        // A null name leaves the settings alone.
        if (gTestPluginLog.mOption)
            KNyxIOSettings::IOSettingsRef().SetBoolProp(gTestPluginLog.mOption, value);
    }
    void OnEvent(const KNyxObjectPropertyChanged*) { ++gTestPluginLog.mEvents; }
    template <class Event>
    void OnFile(const Event*)
    {
        gTestPluginLog.mCalls += KString(Event::NyxEventName()) + " ";
    }
    void OnSystemLibrary(const KNyxEventPopulateSystemLibrary* event)
    {
        gTestPluginLog.mCalls += KString(event->GetLibrary()->GetName()) + " ";
    }

    int mIndex;
};

} // namespace

// C linkage keeps the exported name unmangled. The plug-ins are made with new because Destroy
// deletes them, and they are registered in the order of their versions.
extern "C" NYXSDK_API void NYXPluginRegistration(KNyxPluginContainer& container, void* library)
{
    for (int index : {0, 1})
        container.Register(*new TestPlugin(index, library));
}

// The library is a file format too, and the reader itself comes from host_format.
extern "C" NYXSDK_API KNyxReader* CreateReader(KNyxSdkManager& manager, KNyxImporter& importer, int subId,
                                               int pluginId)
{
    return host_format::CreateReader(manager, importer, subId, pluginId);
}

extern "C" NYXSDK_API void* GetInfoReader(KNyxReader::KInfoRequest request, int index)
{
    return host_format::GetInfo(request, index);
}
