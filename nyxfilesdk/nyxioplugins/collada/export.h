#pragma once

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/collada/common.h"
#include "nyxfilesdk/nyxioplugins/collada/output.h"
#include "nyxfilesdk/nyxioplugins/common/scratch_geometries.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/renaming/renaming_strategy.h"

#include <deque>
#include <map>
#include <optional>
#include <set>

namespace nyxsdk_cm_infra
{

class KFCurve;
class KNyxCamera;
class KNyxCluster;
class KNyxTexture;

/// The curve of a property, or of its X, Y or Z, in the scene's current take. Null unless it has keys.
const KFCurve* KColladaFindKeys(KNyxProperty property, int axis = -1);

/// One write of a scene. It first plans: lists what the file will hold and gives out the ids. Then it writes
/// one library after the other. The steps of each subject are in its export_*.cpp.
class KColladaExport
{
public:
    KColladaExport(KNyxScene& scene, KTextWriter& file, KString& message);
    /// Doesn't check whether the file could take it all: the caller does.
    bool Run();
    const KString& GetFailure() const { return mFailure; }

private:
    using Chain = std::vector<std::pair<const char*, KColladaTransform>>; // with their sids

    struct KImage
    {
        const KNyxTexture* texture;
        KString name = {};
    };

    /// A texture in a layer of a mesh.
    struct KPicture
    {
        const KNyxTexture* texture;
        int channel;
        int layer;
        auto operator<=>(const KPicture&) const = default;
    };

    struct KMaterial
    {
        struct KTexture
        {
            const KImage* image;
            int channel;
            int layer;     // of the meshes that have it there; -1 for one of the material
            int blendMode; // a KNyxTexture::EBlendMode
            int number;    // of the coordinates in the effect, which each mesh binds to one of its sets
        };

        const KNyxSurfaceMaterial* material; // null for one that is made for its textures
        std::vector<KTexture> textures = {};
        std::set<KPicture> pictures = {}; // the same
        KString id = {};
    };

    /// A material on a mesh.
    struct KMaterialUse
    {
        const KMaterial* material;
        std::vector<int> uvLayers; // of the coordinates for its textures; -1 for none
    };

    struct KJoint
    {
        const KNyxCluster* cluster; // null for the mesh's own node, which is the last one
        size_t node;
    };

    /// What a node instances. Nodes that share a mesh have a KGeometry each.
    struct KGeometry
    {
        KNyxGeometry* source; // of the scene
        const KNyxMesh* mesh; // the same, or made from it
        std::vector<KMaterialUse> materials = {};
        /// The place of each polygon's material in the list, or -1. Empty where the mesh itself tells it.
        std::vector<int> materialPlaces = {};
        std::vector<KJoint> joints = {};
        KString skinId = {};
        std::vector<KString> targetNames = {};

        /// How many of the textures that use the layer's coordinates want u and v exchanged.
        enum ESwap { eNone, eSome, eAll };
        ESwap GetSwap(int layer) const;
    };

    /// From the first key to the last one.
    struct KInterval
    {
        KTime start = INT64_MAX, stop = -INT64_MAX;

        bool IsEmpty() const { return start > stop; }
        void Add(const KInterval& other)
        {
            *this = {std::min(start, other.start), std::max(stop, other.stop)};
        }
        /// Of X, Y and Z.
        void AddKeys(const KNyxProperty& property);
    };

    struct KNode
    {
        /// What the local matrix comes from.
        enum EFrame { eOwnValues, eBothGlobals, eGlobal };

        KNyxNode* node;
        size_t parent;
        KString id;
        size_t end = 0;      // of the nodes below it, which follow it in the list
        bool isLink = false; // of a skin
        bool carriesOthers = false;
        std::optional<KGeometry> geometry = {};

        EFrame frame = eOwnValues;
        bool scalesOthers = false;  // it or one above it is scaled at some time
        bool isUneven = false;      // its own scaling is, or it changes
        bool isStretched = false;   // by such a scaling above it
        KInterval scalingKeys = {}; // its own and those above, and of turns that skew others
        KInterval placeKeys = {};   // of any kind, its own and those above
        KInterval keys = {};        // that it is sampled over
        bool moves = false;
        bool hasMatrix = false; // in place of a chain

        bool IsSkinned() const { return geometry && !geometry->joints.empty(); }
        /// A camera or light keeps looking where its target lies, unless that would turn others with it.
        bool IsAimed() const
        {
            return node->GetTarget() && (node->GetCamera() || node->GetLight()) && !carriesOthers;
        }
        /// As it turns, an uneven scaling above it changes for those below it.
        bool SkewsOthers() const { return isStretched && node->InheritType.Get() != eRrSs; }
        bool HasTransform() const { return !IsSkinned() || carriesOthers; }
    };

    class KMeshWriter;

    // export.cpp
    void ReadOptions();
    bool Plan();
    void ListNodes();
    bool PlanAttribute(KNode& node);
    void GiveOutIds();
    KString TakeId(const char* name);
    void ExportAsset();
    /// Calls the function for all nodes but the root, until the file fails.
    template <class Function>
    void ForEachNode(Function function)
    {
        for (size_t i = 1; i < mNodes.size() && mFile.IsGood(); ++i)
            std::invoke(function, this, mNodes[i]);
    }
    bool Fail(const auto&... parts) { return mReport.Refuse(mFailure = KColladaReport::Join(parts...)); }

    // export_materials.cpp
    using Materials = std::vector<KNyxSurfaceMaterial*>;
    void PlanMaterials(KNode& node);
    struct KLayerTextures;
    std::deque<KLayerTextures> ListLayerTextures(const KNode& node);
    static std::map<std::vector<int>, int> SortByLook(const KNyxMesh& mesh,
                                                      const std::vector<int>& materialPlaces,
                                                      const std::deque<KLayerTextures>& layers,
                                                      std::vector<int>& numbers);
    void PlanLooks(KGeometry& geometry, const Materials& own, const std::deque<KLayerTextures>& layers);
    KMaterialUse UseMaterial(const KNyxSurfaceMaterial* material, const std::vector<KPicture>& pictures,
                             const KNyxMesh& mesh);
    const KImage& AddImage(const KNyxTexture& texture);
    void AddTextureToEffect(KMaterial& material, const KPicture& picture, int number, int blendMode);
    void NameMaterials();
    void ExportImages();
    void ExportMaterials();
    void ExportEffect(const KMaterial& material);
    void ExportSampler(const KImage& image);
    void ExportTexture(const KMaterial::KTexture& texture);

    // export_meshes.cpp
    bool PlanGeometry(KNode& node);
    void ExportGeometry(const KNode& node);
    void ExportMorphTargets(const KNode& node);

    // export_controllers.cpp
    void PlanSkin(KNode& node);
    void PlanOwnJoint(KNode& node);
    void ExportSkin(const KNode& node);
    void ExportMorph(const KNode& node);

    // export_cameras_lights.cpp
    static bool HasAspectRatio(const KNyxCamera& camera);
    static bool HasKnownLight(const KNyxNode& node);
    void ExportCamera(const KNode& node);
    void ExportLight(const KNode& node);
    void ExportSceneAmbient();

    // export_nodes.cpp
    static KNyxXMatrix GetGeometricMatrix(const KNyxNode& node);
    /// The part of a camera's or light's turn that goes into the node's own transform.
    static KNyxVector4 GetOwnTurn(const KNode& node);
    // Without a time these go by the values of the properties.
    KNyxXMatrix GetLocalMatrix(const KNode& node, std::optional<KTime> time) const;
    static Chain MakeChain(const KNode& node, std::optional<KTime> time);
    bool IsChainRight(const KNode& node, std::optional<KTime> time) const;
    void ExportVisualScene();
    void BeginNode(const KNode& node);
    void EndNode(const KNode& node);
    void ExportTransform(const KNode& node);
    void ExportPivot(const KNyxNode& node, const KNyxVector4& turn);
    void ExportNodeAttribute(const KNode& node);

    // export_animation.cpp
    bool PlanMotion();
    void InheritMotion(KNode& node);
    static uint64_t GetTicks(const KInterval& interval);
    std::vector<KTime> ListKeyTimes(const KNode& node) const;
    std::vector<KTime> ListSampleTimes(const KNode& node, uint64_t period) const;
    bool ChainFollowsMotion(const KNode& node) const;
    void ExportNodeAnimation(const KNode& node);
    void ExportSamples(const KNode& node);
    void ExportCurveAnimation(const KFCurve& curve, const KString& stem, const char* member,
                              const KString& target, double divisor);
    void ExportSampler(const KString& id, std::initializer_list<std::pair<const char*, KString>> inputs,
                       const KString& target);

    // export_losses.cpp
    /// Warns once for each kind of loss.
    void Lose(const KString& what, const KNyxObject& object);
    /// When all is written.
    void WarnOfLosses();
    void WarnOfMembers();
    /// Warns of the user's properties and, given a new object of the class, of all that differ from that.
    void WarnOfProperties(const KNyxObject& object, const KNyxObject& named,
                          const KNyxObject* fresh = nullptr, std::span<const std::string_view> written = {});
    void WarnOfKeys(const KNyxTakeNodeContainer& object, const KNyxObject& named);
    /// For a curve that is written key by key.
    void WarnOfKeyShapes(const KFCurve& curve, const KNyxNode& node);
    void WarnOfLayers(const KNode& node);

    KNyxScene& mScene;
    KTextWriter& mFile;
    KColladaOutput mOut;
    KColladaReport mReport;
    KString mFailure;
    const KTemporaryMembers mBelongings; // whose motion may lie in another scene
    KStacksAsTakes mTakes;
    KScratchGeometries mScratch;

    bool mTriangulate = true;
    bool mSingleMatrix = true;
    uint64_t mSamplingPeriod = 0; // in ticks

    KNyxRenamingStrategy mIds{KNyxRenamingStrategy::eToNYX};
    std::vector<KNode> mNodes; // in the order of the tree, from the root on
    std::unordered_map<const KNyxNode*, size_t> mNodePlaces;
    std::deque<KMaterial> mMaterials;
    std::map<std::pair<const KNyxSurfaceMaterial*, std::vector<KPicture>>, KMaterial*> mMaterialsByLook;
    std::deque<KImage> mImages;
    std::unordered_map<const KNyxTexture*, const KImage*> mImagesByTexture;
    std::unordered_set<const KFCurve*> mWrittenCurves; // key by key or in samples
};

} // namespace nyxsdk_cm_infra
