#pragma once

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/nyxioplugins/collada/placement.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/nyxioplugins/common/take_of_file.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <deque>
#include <map>
#include <optional>

namespace nyxsdk_cm_infra
{

class KNyxCamera;
class KNyxMesh;

/// One read of a COLLADA file. It reads the entries of libraries, then the nodes that instance them, then the
/// channels that animate nodes. A step that returns false has reported why, and ends the read.
class KColladaImport
{
public:
    KColladaImport(KNyxScene& scene, const char* fileName, KString& message);
    /// Destroys the objects that it has made and that have not joined the scene.
    ~KColladaImport();

    bool Read();
    /// Whether this library wrote the file.
    bool IsOwnFile() const { return mIsOwnFile; }

private:
    using Element = KColladaElement;
    using Text = std::string_view;

    // ---- What the entries of libraries become

    struct KImage
    {
        KString fileName, relativeFileName;
    };
    /// The coordinates of a texture.
    struct KTexcoord
    {
        Text name; // by which instances bind them
        KNyxTexture* texture;
        bool hasUVSet = false; // the texture has got the name of one
    };
    using KTexcoords = std::vector<KTexcoord>;
    struct KEffect
    {
        KNyxSurfaceMaterial* material;
        std::vector<std::pair<const char*, KNyxTexture*>> textures; // with the names of their properties
        KTexcoords texcoords;
    };
    /// Of a geometry, a camera or a light.
    struct KAttribute
    {
        KNyxNodeAttribute* object = nullptr; // null for an ambient light
        int waitingInstances = 0;            // the last one takes the object, the others a clone
        std::vector<KNyxNodeAttribute*> instancesInScene;
        std::unordered_map<Text, Text> parameters; // names by sid
        bool hasGivenNormals = false;
        std::vector<Text> symbols;                      // of a mesh's materials, by index
        std::vector<KNyxSurfaceMaterial*> placeholders; // for symbols that an instance leaves unbound
    };
    struct KJoint
    {
        Text name;
        KNyxXMatrix bindMatrix = {};
        std::vector<int> points = {};
        std::vector<double> weights = {};
    };
    struct KController
    {
        Text id;
        Element sourceOwner = nullptr; // the skin or morph
        bool isInScene = false;
        // A skin
        std::vector<KJoint> joints;
        KNyxXMatrix bindShapeMatrix;
        // A morph
        std::vector<Text> targetIds;
        Text weightSourceId;
        std::vector<double> percents;
        bool hasOffsets = false; // in place of positions
    };

    // ---- What visual scenes become

    static constexpr size_t kTop = SIZE_MAX;
    struct KNode : KColladaSurroundings
    {
        Element element;
        size_t parent;             // in the list of nodes; kTop for none
        bool isCopy;               // whether it is there for an instance_node, or below such a node
        Element carrier = nullptr; // the child from FindCarrier, which is no node of its own
        size_t end = 0;            // in the list of nodes, of those below it
        KNyxNode* node = nullptr;
    };
    struct KInstance
    {
        Element element;
        Element lookAt;   // of its node
        size_t place = 0; // of its node in the list of nodes
        KAttribute* attribute = nullptr;
        KController* controller = nullptr;
        KController* skin = nullptr;
        KController* morph = nullptr;
        KNyxNode* node = nullptr;
    };
    /// The nodes of one instance of a visual scene.
    struct KTree
    {
        bool joinsScene;
        std::deque<KNode> nodes; // each before those below it
        std::vector<KNyxNode*> topNodes;
        std::vector<KInstance> instances;
        std::vector<KNyxPose*> poses;
        // For finding joints, filled for the first skin.
        std::unordered_map<Text, std::vector<size_t>> nodesById, nodesBySid;
        std::unordered_map<Text, KNyxNode*> madeJoints;

        /// Of nodes with one name, those in the innermost node around the instance that holds any: where
        /// components are shown several times, each has its own.
        std::span<const size_t> FindNearest(const std::vector<size_t>& places,
                                            const KInstance& instance) const;
    };

    // ---- What channels animate

    struct KAnimatedNode
    {
        std::vector<const KNode*> nodes; // of one element
        std::optional<KColladaChain> chain;
        std::vector<std::pair<int, int>> members; // that have channels: places in the chain, and axes
        std::optional<bool> followsChain;
        KColladaPlacement placement; // before the turn; known with followsChain
    };
    struct KMorphed
    {
        KNyxMesh* mesh;
        std::vector<int> shapes; // by target; -1 for one that was left out
    };
    struct KTarget;
    struct KChannel;
    struct KSampler;

    // import.cpp
    void SetTimes();
    bool ImportMainStructure();
    bool CheckColladaVersion(Text version);
    void ImportAsset(Element asset);
    bool FindLibraries(Element& scene);
    bool AddLibrary(Element library);
    bool ImportLibraries();
    /// In files of this library the element's name, without the ending that it has there. Else the id.
    KString GetName(Element element, Text ownEnding = "") const
    {
        Text name = mIsOwnFile ? KColladaGetAttribute(element, "name") : Text();
        if (name.ends_with(ownEnding))
            name.remove_suffix(ownEnding.size());
        return KString(name.empty() ? KColladaGetAttribute(element, "id") : name);
    }
    bool OpenSource(Element owner, Element input, KColladaSource::EKind kind, KColladaSource& source);

    // import_materials.cpp
    bool ImportImage(Element image);
    bool ImportEffect(Element effect);
    using KParameters = std::unordered_map<Text, Element>;
    KNyxTexture* LayTextures(const std::vector<KNyxTexture*>& textures);
    KNyxTexture* ImportTexture(Element texture, const KParameters& parameters);
    void ImportTextureExtra(Element technique, KNyxTexture& texture);
    bool ImportMaterial(Element material);
    int FindUVLayer(Text texcoord, Element binding);
    struct KBinding
    {
        KNyxSurfaceMaterial* material = nullptr;
        Element element = nullptr;
    };
    using KBindings = std::unordered_map<Text, KBinding>;
    /// By the symbols of the mesh; none when the instance binds nothing. False after an error.
    bool FindBindings(const KInstance& instance, KBindings& bound);
    void BindUVSets(const std::vector<Text>& symbols, KBindings& bound, KNyxMesh& mesh);
    bool BindMaterials(const KInstance& instance, KNyxMesh* mesh);

    // import_meshes.cpp
    class KMeshImport;
    bool ImportGeometry(Element geometry);

    // import_cameras_lights.cpp
    bool ImportCamera(Element camera);
    void ImportProjection(Element projection, KNyxCamera& camera, KAttribute& entry);
    bool ImportLight(Element light);

    // import_controllers.cpp
    bool ImportController(Element controller);
    struct KSkinWeights;
    bool ImportSkinWeights(Element skin, KSkinWeights& weights);
    bool ImportSkinJoints(Element skin, KSkinWeights& weights, KController& controller);
    bool ImportMorphTargets(Element morph, KController& controller);
    bool BindSkin(const KInstance& instance, KNyxMesh& mesh, KTree& tree);
    std::vector<size_t> FindSkeletons(const KInstance& instance, KTree& tree);
    KNyxNode* FindJoint(const KJoint& joint, const KInstance& instance, const std::vector<size_t>& skeletons,
                        KTree& tree);
    void ImportMorphShapes(const KInstance& instance, KNyxMesh& mesh, const KTree& tree);

    // import_nodes.cpp
    bool ImportScene(Element scene);
    bool IsDefaultCamera(Element node) const;
    bool ImportVisualScene(Element visualScene, KTree& tree);
    bool ListNodes(Element visualScene, KTree& tree);
    bool ListInstances(Element element, KTree& tree);
    bool ImportNode(size_t place, KTree& tree);
    Element FindCarrier(Element node);
    void SetGeometricTransform(const KNode& node, const KNyxNodeAttribute* attribute);
    KColladaPlacement ImportNodeTransforms(KNode& node);
    KColladaPlacement PlaceByMatrix(const KNyxXMatrix& matrix, KColladaSurroundings& node);
    bool ResolveInstance(KInstance& instance);
    KNyxNode* MakeNode(Text name, KNyxNode* parent, KTree& tree);
    void AddDefaultAttribute(KNyxNode& node, Text type);
    bool ImportNodeAttribute(const KInstance& instance, KTree& tree);

    // import_animation.cpp
    bool ImportAnimations();
    void NoteAnimatedMembers(Element channel);
    bool FollowsChain(KAnimatedNode& node);
    void PlaceMovingNode(KAnimatedNode& animated);
    bool ImportChannel(Element animation, Element element);
    void FindCurves(const KTarget& target, KChannel& channel);
    void FindTransformCurves(const KTarget& target, KAnimatedNode& node, int place, KChannel& channel);
    void FindParameterCurves(const KTarget& target, const KAttribute& entry, Text name, KChannel& channel);
    void FindShapeCurves(const KTarget& target, const std::vector<KMorphed>& meshes, KChannel& channel);
    void FindInheritance(const KAnimatedNode& node, std::span<const double> matrices, KChannel& channel);
    bool ReadSampler(Element animation, Element element, const KChannel& channel, KSampler& sampler);
    void FillCurves(const KChannel& channel, const KSampler& sampler);

    /// The read owns it until it joins the scene.
    template <class T>
    T* Keep(T* object)
    {
        if (!object)
            throw std::bad_alloc();
        mMade.push_back(object);
        KMemoryReserve::Checkpoint();
        return object;
    }
    template <class T>
    T* Make(Text name = "")
    {
        return Keep(T::Create(&mManager, KString(name)));
    }
    /// What the first element of that name and id has become; null for none.
    template <class Entry>
    Entry* Find(std::unordered_map<Element, Entry>& entries, Text name, Text id)
    {
        const auto found = entries.find(mDocument.Find(name, id));
        return found == entries.end() ? nullptr : &found->second;
    }
    bool FailSource(Element input) const
    {
        return mReport.Error("reading array in <source>: ", KColladaGetAttribute(input, "source"));
    }

    KNyxScene& mScene;
    KTakeOfFile mTake;
    KNyxSdkManager& mManager;
    KString mFileName;
    KNamedFiles mFiles;
    KColladaReport mReport;
    KColladaDocument mDocument;
    std::deque<KNyxWeakPointer<KNyxObject>> mMade; // some end with others

    KNyxObjectOwner<KNyxDocumentInfo> mInfo;
    bool mIsOwnFile = false;
    std::unordered_map<Text, std::vector<Element>> mEntries; // of all libraries, by their names

    std::unordered_map<Element, KImage> mImages;
    std::unordered_map<Element, KEffect> mEffects;
    std::unordered_map<Element, KNyxSurfaceMaterial*> mMaterials;
    std::unordered_map<Element, KAttribute> mNodeAttributes;
    std::unordered_map<Element, KController> mControllers;

    std::deque<KTree> mTrees;
    int mCopyCount = 0; // of the nodes in all trees

    std::unordered_map<Text, KNyxNode*> mFormerNodes; // of the scene, by name; made when it is first needed
    std::unordered_map<const KNyxSurfaceMaterial*, KTexcoords*> mTexcoords; // of their effects
    std::map<int, KString> mUVNames; // by layer, for all textures: meshes may show several on one set

    std::unordered_map<Text, KAnimatedNode> mAnimatedNodes;        // all in the scene, by id
    std::unordered_map<Text, std::vector<KMorphed>> mMorphTargets; // by the id of the weights
    std::unordered_set<KString> mOwnShapeIds; // their geometries, in a file of this library
    std::optional<KTimeSpan> mAnimationTimeSpan;
};

} // namespace nyxsdk_cm_infra
