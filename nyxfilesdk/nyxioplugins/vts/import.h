#pragma once

#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_common.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_reader.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/streams.h"

#include <deque>
#include <map>
#include <optional>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxNodeAttribute;
class KNyxSurfaceMaterial;
class KNyxTexture;

namespace vts
{

/// All that the steps of one import hand on to each other. Kinds go by the tags of their keyframer nodes.
struct KImport
{
    struct KOptions
    {
        bool texture = true, material = true, animation = true, mesh = true, light = true, camera = true;
        bool filter = false, ambientLight = true, smoothGroup = true, referenceNode = false, rescaling = true;
    };
    struct KMaterial
    {
        KNyxSurfaceMaterial* material;
        KNyxTexture* maps[2] = {};
    };
    /// A mesh, light or camera.
    struct KObject
    {
        uint32_t kind;
        KString name;
        KNyxNodeAttribute *attribute = nullptr, *targetMarker = nullptr;
        KRecord<lightvts> light{};
        KRecord<cameravts> camera{};
        std::optional<KNyxVector4> pivot = {}; // by which the points were shifted
    };
    /// Of the records it has that of its kind.
    struct KNode
    {
        uint32_t kind;
        chunkvts *chunk, *targetChunk; // null where the file has none
        KString name = {};
        KRecord<kfmeshvts> mesh{};
        KRecord<kfomnivts> omni{};
        KRecord<kfspotvts> spot{};
        KRecord<kfcameravts> camera{};
        KObject* object = nullptr;
        KNode* dummy = nullptr; // has the same node
        KNyxNode *node = nullptr, *target = nullptr;
    };
    using KKey = std::pair<uint32_t, KString>; // kind and name

    /// The reference node scales all below it; without one, each length is scaled.
    double GetLengthFactor() const { return options.referenceNode ? 1 : scaleFactor; }
    /// As the file has it. Records hold long names in another form.
    KString GetName(const char* name) const { return longNames.GetWhole(name); }

    KOptions options;
    double scaleFactor = 1;
    bool isOwnOldFile = false;
    fcolorvts ambientColor = {}, backgroundColor = {};
    KString folder;
    KNamedFiles files;
    vtsftk::KLongNames longNames;
    KRecord<databasevts> database;

    KNyxScene* scene = nullptr;
    KNyxNode* top = nullptr; // the scene's root, or the reference node below it
    std::vector<KMaterial> materialsOfFile;
    std::unordered_map<KString, KMaterial> materials; // with those that the scene had
    std::unordered_map<const KNyxMesh*, std::vector<KNyxSurfaceMaterial*>> materialsOfMeshes;
    std::deque<KObject> objects;
    std::deque<KNode> nodes;
    std::unordered_map<const chunkvts*, KNyxNode*> nodesOfChunks;

    KNotice missingPictures{kMissingPicturesText};
    KNotice damagedMeshes{"Meshes that name a vertex or a face that they lack"};
    KNotice hiddenMeshes{"Shown: meshes that the file hides"};
    KNotice otherMaps{"Not read: pictures for other than the color, of materials"};
    KNotice morphTracks{"Not read: morph tracks"}, hideTracks{"Not read: hide tracks"};
    KNotice wideTurns{"Turns of more than half a circle from one key to the next go the short way"};
};

/// Textures reach their materials by way of the meshes. This gives theirs to the materials that no mesh has.
void ConnectMapsOfUnusedMaterials(const KImport& import);

} // namespace vts

} // namespace nyxsdk_cm_infra
