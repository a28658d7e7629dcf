// A library with a class of objects and, where its plug-in starts, a second class and a file format.

#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/plugin.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"

using namespace nyxsdk_cm_infra;

class Shelf : public KNyxNode
{
    NYX_OBJECT_CLASS(Shelf, KNyxNode)

public:
    KString GetTypeName() const override { return "Shelf"; }
};
NYX_REGISTER_CLASS(Shelf)

namespace
{

// Only extensions and descriptions have an answer; other requests get null. The lists are static
// because the caller uses them after the return, and a null entry marks their end.
void* GetInfo(KNyxWriter::KInfoRequest request, int)
{
    static const char* extensions[] = {"shelf", nullptr};
    static const char* descriptions[] = {"Shelves (*.shelf)", nullptr};
    return request == KNyxWriter::eInfoExtensions     ? extensions
           : request == KNyxWriter::eInfoDescriptions ? descriptions
                                                      : nullptr;
}

class Shelves final : public KNyxPlugin
{
public:
    explicit Shelves(void* library) : KNyxPlugin({"Shelves", "1.0"}, library) {}
    // Matches the new in NYXPluginRegistration, so a plug-in of this class must not live on the
    // stack.
    void Destroy() override { delete this; }
    bool SpecificInitialize() override
    {
        KNyxSdkManager& manager = *GetData().mManager;
        // Makes the class known by name, with KNyxNode as its parent and "Model" and "Shelf" as
        // its type in files.
        manager.RegisterNyxClass<Shelf>("Shelf", KNyxNode::ClassId, "Model", "Shelf");
        int firstId, count;
        // The two numbers are filled in by the call; they are needed as arguments but not used
        // afterwards.
        manager.GetIOPluginRegistry()->RegisterWriter(nullptr, GetInfo, firstId, count);
        return true;
    }
    bool SpecificTerminate() override { return true; }
};

} // namespace

// C linkage keeps the name unmangled, so that it can be looked up in the loaded library.
extern "C" NYXSDK_API void NYXPluginRegistration(KNyxPluginContainer& container, void* library)
{
    container.Register(*new Shelves(library));
}
