// A library with two plug-ins, which the tests load.

#include "nyxfilesdk/manager/plugin.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include "tests/manager/plugin_library.h"

using namespace nyxsdk_cm_infra;

namespace
{

class TestPlugin final : public KNyxPlugin
{
public:
    TestPlugin(int index, void* library) : KNyxPlugin({"Test", index ? "2.0" : "1.0"}, library), mIndex(index)
    {}

    void Destroy() override
    {
        ++gTestPluginLog.mDestroyed;
        delete this;
    }

    bool SpecificInitialize() override
    {
        ++gTestPluginLog.mInitialized;
        Bind(*GetData().mEmitter, &TestPlugin::OnEvent);
        return mIndex >= gTestPluginLog.mFailures;
    }

    bool SpecificTerminate() override
    {
        ++gTestPluginLog.mTerminated;
        gTestPluginLog.mSeenAtEnd += GetData().mManager->GetPluginCount();
        return true;
    }

private:
    void OnEvent(const KNyxObjectPropertyChanged*) { ++gTestPluginLog.mEvents; }

    int mIndex;
};

} // namespace

extern "C" NYXSDK_API void NYXPluginRegistration(KNyxPluginContainer& container, void* library)
{
    for (int index : {0, 1})
        container.Register(*new TestPlugin(index, library));
}
