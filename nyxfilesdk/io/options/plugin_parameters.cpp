#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/io/writer.h"
#include "nyxfilesdk/manager/plugin.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/user_notification.h"

namespace nyxsdk_cm_infra
{

// What a plug-in keeps in a file is a record with its name, its version and the properties of an object.

namespace
{

KNyxObject* CreateParameters(KNyxSdkManager& manager, const char* pluginName)
{
    return KNyxObject::Create(&manager, KString(pluginName) + " Parameters");
}

} // namespace

void KNyxWriter::PluginsWriteBegin(KNyxScene& scene)
{
    mManager.ForEachPlugin([&](KNyxPlugin& plugin) { plugin.WriteBegin(scene); });
}

void KNyxWriter::PluginsWrite(KNyx& fieldFile)
{
    mManager.ForEachPlugin([&](KNyxPlugin& plugin) {
        const KNyxPluginDefinition definition = plugin.GetDefinition(); // the plug-in may end itself
        const KNyxObjectOwner<KNyxObject> owner = CreateParameters(mManager, definition.mName);
        KNyxObject& parameters = *owner; // also when the plug-in ends them
        plugin.WriteParameters(parameters);
        fieldFile.FieldWriteBegin("PluginParameters");
        fieldFile.FieldWriteC(definition.mName);
        fieldFile.FieldWriteC(definition.mVersion);
        fieldFile.FieldWriteBlockBegin();
        PluginWriteParameters(parameters);
        fieldFile.FieldWriteBlockEnd();
        fieldFile.FieldWriteEnd();
    });
}

void KNyxWriter::PluginsWriteEnd(KNyxScene& scene)
{
    mManager.ForEachPlugin([&](KNyxPlugin& plugin) { plugin.WriteEnd(scene); });
}

void KNyxReader::PluginsReadBegin(KNyxScene& scene)
{
    mManager.ForEachPlugin([&](KNyxPlugin& plugin) { plugin.ReadBegin(scene); });
}

void KNyxReader::PluginsRead(const char* name, const char* version)
{
    if (KNyxPlugin* plugin = mManager.FindPlugin(name, version)) {
        const KNyxObjectOwner<KNyxObject> parameters = CreateParameters(mManager, name);
        PluginReadParameters(*parameters);
        plugin->ReadParameters(*parameters);
        return;
    }
    const KString text =
        KString("Plug-in ") + name + " version " + version + " is missing, unexpected results might occur.";
    mManager.GetMessageEmitter().LogMessage(KNyxLogMsg::CreateWarningLogMsg(text));
    if (KNyxUserNotification* notification = mManager.GetUserNotification()) {
        const int entry = notification->AddEntry(
            KNyxUserNotification::eReadWriteFile, "Missing Plug-in",
            "A plug-in is missing while reading the file, unexpected results might occur.",
            AccumulatorEntry::eAE_INFO);
        notification->AddDetail(entry, text);
    }
}

void KNyxReader::PluginsReadEnd(KNyxScene& scene)
{
    mManager.ForEachPlugin([&](KNyxPlugin& plugin) { plugin.ReadEnd(scene); });
}

} // namespace nyxsdk_cm_infra
