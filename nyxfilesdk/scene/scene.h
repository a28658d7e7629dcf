#pragma once

#include "nyxfilesdk/base/containers/sorted_pairs.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/settings/global_camera_settings.h"
#include "nyxfilesdk/scene/settings/global_light_settings.h"
#include "nyxfilesdk/scene/settings/global_time_settings.h"

#include <map>

namespace nyxsdk_cm_infra
{

class KNyxCharacter;
class KNyxCharacterPose;
class KNyxControlSetPlug;
class KNyxGenericNode;
class KNyxGeometry;
class KNyxGlobalSettings;
class KNyxPose;
class KNyxSurfaceMaterial;
class KNyxTexture;
class KNyxVideo;

/// The document that holds a 3-D scene: the nodes below its root node, and everything that goes with them.
/// What is connected into the scene belongs to it.
class NYXSDK_API KNyxScene : public KNyxDocument
{
    NYX_OBJECT_CLASS(KNyxScene, KNyxDocument)

public:
    using EAttributeType = KNyxNodeAttribute::EAttributeType;

    /// Null when a host has destroyed it.
    /// Native files hold what is below it, but neither its place nor its properties.
    KNyxNode* GetRootNode() const;
    KNyxGlobalSettings& GetGlobalSettings() const;
    KNyxGlobalLightSettings& GetGlobalLightSettings() { return mGlobalLightSettings; }
    KNyxGlobalCameraSettings& GetGlobalCameraSettings() { return mGlobalCameraSettings; }
    KNyxGlobalTimeSettings& GetGlobalTimeSettings() { return mGlobalTimeSettings; }
    KNyxDocumentInfo* GetSceneInfo() const { return GetDocumentInfo(); }
    void SetSceneInfo(KNyxDocumentInfo* info) { SetDocumentInfo(info); }

    /// Leaves a scene like a new one, but with the same root node and without scene information.
    void Clear() override;

    // ---- What the scene holds, by its class and in the order in which it joined. Out of range and for an
    // unknown name the answer is null. Adding and removing fails for null and when nothing changes. A removed
    // object stays where it is used, such as a node below its parent, and so in files: Destroy ends it.

    int GetMaterialCount() const;
    KNyxSurfaceMaterial* GetMaterial(int index) const;
    KNyxSurfaceMaterial* GetMaterial(const char* name) const;
    bool AddMaterial(KNyxSurfaceMaterial* material);
    bool RemoveMaterial(KNyxSurfaceMaterial* material);

    int GetTextureCount() const;
    KNyxTexture* GetTexture(int index) const;
    KNyxTexture* GetTexture(const char* name) const;
    bool AddTexture(KNyxTexture* texture);
    bool RemoveTexture(KNyxTexture* texture);

    int GetVideoCount() const;
    KNyxVideo* GetVideo(int index) const;
    bool AddVideo(KNyxVideo* video);
    bool RemoveVideo(KNyxVideo* video);

    /// Also those that are not below the root node, and the root node itself.
    int GetNodeCount() const;
    KNyxNode* GetNode(int index) const;
    bool AddNode(KNyxNode* node);
    bool RemoveNode(KNyxNode* node); // its meshes and materials stay, until AddChild takes it elsewhere
    /// Goes through all nodes: who looks for many makes a map first.
    KNyxNode* FindNodeByName(const KString& name) const;

    int GetGeometryCount() const;
    KNyxGeometry* GetGeometry(int index) const;
    bool AddGeometry(KNyxGeometry* geometry);
    bool RemoveGeometry(KNyxGeometry* geometry);

    int GetGenericNodeCount() const;
    KNyxGenericNode* GetGenericNode(int index) const;
    KNyxGenericNode* GetGenericNode(const char* name) const;
    bool AddGenericNode(KNyxGenericNode* node);
    bool RemoveGenericNode(KNyxGenericNode* node);

    int GetPoseCount() const;
    KNyxPose* GetPose(int index) const;
    bool AddPose(KNyxPose* pose);
    bool RemovePose(KNyxPose* pose);
    bool RemovePose(int index);

    // These are made in the scene. Create returns the index.

    int GetCharacterCount() const;
    KNyxCharacter* GetCharacter(int index) const;
    int CreateCharacter(const char* name);
    void DestroyCharacter(int index);

    int GetControlSetPlugCount() const;
    KNyxControlSetPlug* GetControlSetPlug(int index) const;
    int CreateControlSetPlug(const char* name);
    void DestroyControlSetPlug(int index);

    int GetCharacterPoseCount() const;
    KNyxCharacterPose* GetCharacterPose(int index) const;
    int CreateCharacterPose(const char* name);
    void DestroyCharacterPose(int index);

    /// Everything that takes can animate.
    using KNyxDocument::GetTakeNodeContainer;
    int GetTakeNodeContainerCount() const;
    KNyxTakeNodeContainer* GetTakeNodeContainer(int index) const;
    bool AddTakeNodeContainer(KNyxTakeNodeContainer* container);
    bool RemoveTakeNodeContainer(KNyxTakeNodeContainer* container);

    /// The count of nodes that are connected into the scene's NURBS surfaces.
    int GetCurveOnSurfaceCount() const;

    // These replace what the array holds.

    void FillMaterialArray(KArrayTemplate<KNyxSurfaceMaterial*>& materials) const;
    void FillTextureArray(KArrayTemplate<KNyxTexture*>& textures) const;
    void FillPoseArray(KArrayTemplate<KNyxPose*>& poses) const;
    void FillNodeArray(KArrayTemplate<KNyxNode*>& nodes) const;
    /// The nodes with an attribute of the class. Attributes without a name get that of their node, except in
    /// the order of the hierarchy, which leaves out what is not below the root node.
    void FillNodeArray(KArrayTemplate<KNyxNode*>& nodes, const kNyxClassId& attributeClass,
                       bool hierarchical) const;
    /// The nodes with an attribute of the type; in the order of the hierarchy, of the type's class.
    void FillNodeArray(KArrayTemplate<KNyxNode*>& nodes, EAttributeType type, bool hierarchical) const;

    // These add the node and those below it, each before its children.

    void FillNodeArrayRecursive(KArrayTemplate<KNyxNode*>& nodes, const kNyxClassId& attributeClass,
                                KNyxNode* node) const;
    void FillNodeArrayRecursive(KArrayTemplate<KNyxNode*>& nodes, EAttributeType type, KNyxNode* node) const;

    /// The class of all attributes for a type that has none of its own.
    static kNyxClassId ConvertAttributeTypeToClassID(EAttributeType type);

    // ---- What readers leave with the scene

    /// Makes a map for the time warps of a take. Case does not count in the names of takes.
    KSet* AddTakeTimeWarpSet(const char* takeName);
    /// Null when there is none.
    KSet* GetTakeTimeWarpSet(const char* takeName) const;

    /// Destroys the object together with the scene.
    void AddAssetInstances(KNyxObject* object);

    // ---- Materials and textures of geometries stand in two forms. In the layer form, elements of the
    // geometry's layers hold them. In the connection form they are connected into the node, and the elements
    // refer to their places there. Files have the connection form: writers call the first two functions,
    // readers the others.

    /// Nodes that share a geometry all get the materials of its elements, in one order. Only where the
    /// elements were never given any, as after reading, each node keeps those that it has. Also destroys the
    /// materials' elements of geometries without a node.
    void ConnectMaterials();
    /// Connects the elements' textures. Also destroys those elements of geometries without a node.
    void ConnectTextures();
    /// For elements that refer to the node's materials.
    void ReindexMaterialConnections();
    void BuildMaterialLayersDirectArray();
    void BuildTextureLayersDirectArray();

    /// Lets skeletons from old files scale as they did there.
    void FixInheritType(KNyxNode* node);

    // ---- Conversions of all nodes

    /// Replaces NURBS surfaces by the older class.
    void ConvertNurbsSurfaceToNurb();
    /// Computes the normals of meshes that have them by polygon vertex.
    void ConvertMeshNormals();
    /// Takes NURBS curves off their nodes.
    void ConvertNurbCurvesToNulls();

    // ---- The object

    /// The clone has the settings and no members but its own root node.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    KNyxScene(KNyxSdkManager& manager, const char* name);
    ~KNyxScene() override;
    /// Copies the settings; the time warps are shared.
    KNyxScene& operator=(const KNyxScene& other);
    void Construct(const KNyxObject* from) override;
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KSceneCopy;

    void CopySettingsFrom(const KNyxScene& other);
    /// With withAll also what hangs on them.
    void DestroyMembers(const KNyxCriteria& which, bool withAll);

    KNyxWeakPointer<KNyxNode> mRootNode;
    KNyxGlobalLightSettings mGlobalLightSettings;
    KNyxGlobalCameraSettings mGlobalCameraSettings;
    KNyxGlobalTimeSettings mGlobalTimeSettings;
    std::multimap<KString, std::shared_ptr<KSet>, KTextOrder> mTakeTimeWarpSets;
    std::map<uint64_t, KNyxWeakPointer<KNyxObject>> mAssetInstances; // by the objects' unique ids
};

} // namespace nyxsdk_cm_infra
