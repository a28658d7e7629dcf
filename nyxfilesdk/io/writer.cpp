/*
 * Gives writers of file formats their shared defaults: a search for a selected node near the root,
 * a check of node names for blanks, and small fallbacks.
 */
#include "nyxfilesdk/io/writer.h"

#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

KNyxWriter::KNyxWriter(KNyxSdkManager& manager, int pluginId) : mManager(manager), mPluginId(pluginId) {}
KNyxWriter::~KNyxWriter() = default;

KNyxNode* KNyxWriter::FindRootNode(KNyxScene& scene)
{
    KNyxNode* node = scene.GetRootNode();
    // The root node itself is not tested. A node with no child or several ends the descent, but is
    // still returned if it is a selected only child.
    while (node && node->GetChildCount() == 1) {
        node = node->GetChild(0);
        if (node->GetSelected())
            return node;
    }
    return nullptr;
}

bool KNyxWriter::CheckSpaceInNodeNameRecursive(KNyxNode* node, KString& report)
{
    if (!node)
        return true;
    bool isClean = true;
    for (KNyxNodeWalk walk(*node); KNyxNode* next = walk.Next();) {
        if (std::string_view(next->GetName()).find_first_of(" \t\r\n") != std::string_view::npos) {
            (report += "\n    ") += next->GetName();
            // The walk goes on after a hit, so that the report names each such node and not just
            // the first.
            isClean = false;
        }
    }
    return isClean;
}

void KNyxWriter::PluginWriteParameters(KNyxObject&) {}
bool KNyxWriter::IsGenuine() const { return mManager.GetIOPluginRegistry()->WriterIsGenuine(mPluginId); }

bool KNyxWriter::SetFileExportVersion(const KString& version)
{
    mExportVersion = version;
    return true;
}

} // namespace nyxsdk_cm_infra
