#pragma once

#include "nyxfilesdk/scene/nodes/node_finder.h"

#include <string_view>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

class KNyxGenericNode;
class KNyxGeometry;
class KNyxLayerElementTexture;
class KNyxScene;
class KNyxSurfaceMaterial;
class KNyxTexture;
class KNyxVideo;

/// Finds the nodes whose name, or the name of an object on them, is taken: by an earlier node, or in a scene
/// that they are to join. All names that were met stay known until Reset.
class NYXSDK_API KNyxNodeFinderDuplicateName : public KNyxNodeFinder
{
public:
    /// Whose names are compared. At first those of nodes and generic nodes.
    enum EState : int { eNodes, eMaterials, eTextures, eVideos, eGenericNodes };

    /// The scene may be null.
    explicit KNyxNodeFinderDuplicateName(KNyxScene* scene) : mScene(scene) {}

    void SetState(int index, bool on);
    /// False for an index out of range.
    bool GetState(int index) const;

    // Everything that was met, and what had a name from before.
    KArrayTemplate<KNyxNode*>& GetNodeArray() { return mNodes.all; }
    KArrayTemplate<KNyxNode*>& GetDuplicateNodeArray() { return mNodes.duplicates; }
    KArrayTemplate<KNyxSurfaceMaterial*>& GetMaterialArray() { return mMaterials.all; }
    KArrayTemplate<KNyxSurfaceMaterial*>& GetDuplicateMaterialArray() { return mMaterials.duplicates; }
    KArrayTemplate<KNyxTexture*>& GetTextureArray() { return mTextures.all; }
    KArrayTemplate<KNyxTexture*>& GetDuplicateTextureArray() { return mTextures.duplicates; }
    KArrayTemplate<KNyxVideo*>& GetVideoArray() { return mVideos.all; }
    KArrayTemplate<KNyxVideo*>& GetDuplicateVideoArray() { return mVideos.duplicates; }
    /// Generic nodes are on no node: the caller adds them.
    KArrayTemplate<KNyxGenericNode*>& GetGenericNodeArray() { return mGenericNodes.all; }
    KArrayTemplate<KNyxGenericNode*>& GetDuplicateGenericNodeArray() { return mGenericNodes.duplicates; }

    void Reset() override;

protected:
    void ApplyRecursive(KNyxNode& node) override;
    bool CheckNode(KNyxNode& node) override;
    // Whether there is a duplicate.
    bool CheckNodeName(KNyxNode& node);
    bool CheckMaterialName(const KNyxGeometry& geometry, const KNyxNode& node);
    bool CheckTextureName(const KNyxGeometry& geometry);
    bool CheckLayerElementTextureName(const KNyxLayerElementTexture* element);
    bool CheckVideoName(const KNyxGeometry& geometry);
    bool CheckLayerElementVideoName(const KNyxLayerElementTexture* element);
    bool CheckGenericNodeName(const char* name);

private:
    /// The objects of one kind.
    template <class T>
    struct KMet
    {
        KArrayTemplate<T*> all;
        KArrayTemplate<T*> duplicates;

        // Filled for the time of a search
        std::unordered_set<std::string_view> sceneNames;
        std::unordered_set<std::string_view> names;
        std::unordered_set<const T*> known;

        /// Takes the names of the scene's objects of that kind; the scene may be null.
        void Begin(const KNyxScene* scene);
        void End();
        bool Add(T* object, bool isChecked, bool hasDuplicate = false);
    };

    KNyxScene* mScene;
    bool mStates[eGenericNodes + 1] = {true, false, false, false, true};
    KMet<KNyxNode> mNodes;
    KMet<KNyxSurfaceMaterial> mMaterials;
    KMet<KNyxTexture> mTextures;
    KMet<KNyxVideo> mVideos;
    KMet<KNyxGenericNode> mGenericNodes;
};

} // namespace nyxsdk_cm_infra
