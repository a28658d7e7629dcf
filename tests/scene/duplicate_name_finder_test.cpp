/*
 * Checks the search for nodes, materials, textures and videos whose names were met before. A
 * finder walks the hierarchy given to Apply, returns the nodes it accepts, and gathers what it saw
 * and what was a duplicate in separate arrays. These grow over several calls until Reset. A finder
 * made with a scene also compares with the names in that scene.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/duplicate_name_finder.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

using DuplicateNameFinder = SceneTest;
using Finder = KNyxNodeFinderDuplicateName;

// Names are joined in array order without a separator. Entries must not be null.
template <class T>
static KString NamesOf(const KArrayTemplate<T*>& objects)
{
    KString names;
    for (const T* object : objects)
        names += object->GetName();
    return names;
}

TEST_F(DuplicateNameFinder, FindsNodesWithTheNamesOfOthers)
{
    KNyxNode* root = Make("R");
    Make("a", root);
    KNyxNode* second = Make("a", root);
    Make("b", root);

    Finder finder(nullptr);
    const KArrayTemplate<KNyxNode*>& found = finder.Apply(*root);
    ASSERT_EQ(found.GetCount(), 1);
    // The first holder of a name is no duplicate; the later one is.
    EXPECT_EQ(found[0], second);
    EXPECT_STREQ(NamesOf(finder.GetNodeArray()), "Raab");
    finder.Apply(*root);
    // The a in front is left from the first search. The second adds all four nodes, since even R
    // is now a known name.
    EXPECT_STREQ(NamesOf(finder.GetDuplicateNodeArray()), "aRaab") << "all were met before";

    finder.Reset();
    finder.SetState(Finder::eNodes, false);
    EXPECT_EQ(finder.Apply(*root).GetCount(), 0);
    EXPECT_FALSE(finder.GetState(-1) || finder.GetState(5));

    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    Make("b", scene->GetRootNode());
    Finder joining(scene);
    joining.Apply(*root);
    // The second a repeats a name within the hierarchy, while b is unique there and clashes with
    // the scene's node.
    EXPECT_STREQ(NamesOf(joining.GetDuplicateNodeArray()), "ab");
}

TEST_F(DuplicateNameFinder, LooksAtWhatMeshesWear)
{
    KNyxNode* root = Make("R");
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    root->SetNodeAttribute(mesh);
    for (const char* name : {"red", "red", "blue", "red"})
        root->AddMaterial(KNyxSurfacePhong::Create(mManager, name));
    KNyxLayer* layer = mesh->GetLayer(mesh->CreateLayer());
    layer->SetMaterials(KNyxLayerElementMaterial::Create(mesh, ""));
    KNyxLayerElementTexture* textures = KNyxLayerElementTexture::Create(mesh, "");
    layer->SetDiffuseTextures(textures);
    textures->GetDirectArray().Add(KNyxTexture::Create(mManager, "wood"));
    // An empty slot between the two textures must be passed over.
    textures->GetDirectArray().Add(nullptr);
    textures->GetDirectArray().Add(KNyxTexture::Create(mManager, "wood"));

    Finder finder(nullptr);
    EXPECT_EQ(finder.Apply(*root).GetCount(), 0) << "neither kind is asked for";
    // Without this, R would be known from the search above and the node could be found for its own
    // name.
    finder.Reset();
    finder.SetState(Finder::eMaterials, true);
    finder.SetState(Finder::eTextures, true);
    // What Apply returns are nodes, so the count is one although both a material and a texture are
    // repeated.
    EXPECT_EQ(finder.Apply(*root).GetCount(), 1);
    EXPECT_STREQ(NamesOf(finder.GetDuplicateMaterialArray()), "red") << "one for each node";
    EXPECT_STREQ(NamesOf(finder.GetDuplicateTextureArray()), "wood");

    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    EXPECT_TRUE(scene->AddVideo(KNyxVideo::Create(mManager, "oak")));
    textures->GetDirectArray().GetAt(0)->ConnectSrcObject(KNyxVideo::Create(mManager, "ash"));
    textures->GetDirectArray().GetAt(2)->ConnectSrcObject(KNyxVideo::Create(mManager, "oak"));
    Finder joining(scene);
    joining.SetState(Finder::eVideos, true);
    EXPECT_EQ(joining.Apply(*root).GetCount(), 1);
    // The scene's own oak is compared with but not listed among the videos met.
    EXPECT_STREQ(NamesOf(joining.GetVideoArray()), "ashoak");
    EXPECT_STREQ(NamesOf(joining.GetDuplicateVideoArray()), "oak");
    EXPECT_TRUE(scene->RemoveVideo(scene->GetVideo(0)));
    EXPECT_EQ(scene->GetVideoCount(), 0);
}
