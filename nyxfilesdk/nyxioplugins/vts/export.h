#pragma once

#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_common.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_renaming.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_writer.h"

#include <map>
#include <optional>

namespace nyxsdk_cm_infra
{

class KNyxSurfaceMaterial;
class KNyxTakeNode;
class KNyxTakeNodeContainer;

namespace vts
{

/// Where readers put a node at frame 0: they know plain matrices alone.
struct KPlace
{
    KNyxXMatrix matrix;
    KNyxXMatrix skew;               // from the node of the scene to that of readers
    KNyxVector4 mirroring{1, 1, 1}; // 1 or -1 for each axis
    bool isScaled = false;          // by any node on the way, even if all together make up for each other
    int64_t turnCount = 1;          // of the frames in which nodes on the way are turned or scaled
};

/// What the file has for a node.
struct KNodePlan
{
    enum EKind { eNothing, eMesh, eOmnilight, eSpotlight, eCamera };

    EKind kind = eNothing;
    bool hasDummy = false; // in place of an object, or beside one that can't hand its transform on
    KString name;
    KString reference; // by which children name it; empty for none
    int64_t frameCount = 1;
    KPlace place = {};
};

/// All that the steps of one export hand on to each other.
struct KExport
{
    struct KOptions
    {
        bool texture = true, material = true, animation = true, mesh = true, light = true, camera = true;
        bool ambientLight = true, referenceNode = false, rescaling = true, uvByPolygon = false;
    };

    KExport(const KString& folder, KString& message)
        : folder(folder), message(message), pictures(folder, KPictureCopies::eShortNames, message)
    {}

    /// The name that an object of the scene has in the file.
    KString TakeName(const char* name, const char* ifEmpty, int limit);
    /// Of a node that is not in the scene, it is made up.
    KNodePlan GetPlan(KNyxNode& node) const;
    /// That of its parent.
    KPlace GetPlaceAbove(const KNyxNode& node) const;
    KString GetParentReference(const KNyxNode& node) const;
    double GetMasterScale() const { return options.rescaling ? scaleFactor : 1; }
    /// The first reason counts.
    void Refuse(const KString& reason) { refusal = refusal.IsEmpty() ? reason : refusal; }
    bool IsGood() const { return refusal.IsEmpty() && !errorpendingvts; }

    KString folder;
    KString& message;
    KPictureCopies pictures;
    KOptions options;
    KNyxScene* scene = nullptr;
    KRecord<databasevts> database;
    double scaleFactor = 1;
    uint32_t length = 0; // in frames
    int meshCount = 0;
    std::optional<backgroundvts> background; // of the last camera
    KRenamingStrategyVTS names;
    std::unordered_map<const KNyxNode*, KNodePlan> plans;
    std::unordered_map<const KNyxNode*, pointvts> pivots;  // of meshes whose own points lie far out
    std::unordered_map<const KNyxNode*, bool> unevenNodes; // ever scaled so, and all below; whether at time 0
    std::unordered_map<const KNyxSurfaceMaterial*, KString> plainMaterials; // those written without maps
    KString refusal;

    KNotice changedNames{"Names that had to change"};
    KNotice inheritTypes{"Nodes of inherit type \"Rrs\" inherit their parents' scaling"};
    KNotice skewedNodes{"Skewed as they move, by a scaling above them"};
    KNotice roundedPlaces{"Meshes so far from the origin that their places are rounded"};
    KNotice lostPolygons{"Meshes with polygons left out for fewer than three corners or a missing point"};
    KNotice directionalLights{"Not written: directional lights"};
    KNotice dummyGeometries{"Geometry written as a dummy"};
    KNotice deformers{"Not written: skins and shapes"};
    KNotice lostTextures{kLostTexturesText};
    KNotice joinedTextures{"Textures with the coordinates of the one below them"};
    KNotice turnedTextures{"Textures that lie on their side, since u and v are not exchanged for them"};
    KNotice earlyKeys{"Not written: keys before time 0"};
    KNotice extrapolations{"Not written: how curves go on outside their keys"};
    KNotice otherTakes{"Not written: other takes"};
    KNotice incompleteStacks{"Stacks that are written in part at most"};
    std::map<KString, KNotice> lostKeys; // by property
};

/// Fills a record's field, and cuts what is too long.
template <size_t kSize>
void CopyName(char (&field)[kSize], std::string_view name)
{
    field[name.copy(field, kSize - 1)] = 0;
}

/// A material with its maps, and the numbers that go into its name.
struct KLook : KBakedMesh::KLook
{
    std::array<int, 3> numbers;
};

KRecord<materialvts> ConvertMaterial(KExport& state, KLook look);
/// Puts the mesh's materials into the database. The matrix leads to where the points go in the file.
KRecord<meshvts> ConvertMesh(KExport& state, KNyxNode& node, KNyxXMatrix matrix, const char* name);

/// Without its skew.
KPlace GetPlace(const KExport& state, KNyxNode& node);

/// The scene's current take or, where the object lacks that, the take that it shows instead.
const KNyxTakeNode* FindShownTake(const KNyxTakeNodeContainer& object);

/// Whether the local transform is ever more than a translation.
bool IsTurnedOrScaled(const KExport& state, KNyxNode& node);
/// At frame 0.
KNyxXMatrix GetLocalMatrix(const KExport& state, KNyxNode& node);
/// Without animation, the matrix at rest.
enum EAim { eAsTurned, eAtTarget };
KNyxXMatrix GetGlobalMatrix(const KExport& state, KNyxNode& node, KTime time = 0, EAim aim = eAsTurned);

} // namespace vts

} // namespace nyxsdk_cm_infra
