/*
 * Checks the converter that moves textures between the layers of a mesh and the materials of its
 * nodes. ConnectTexturesToMaterials gives each combination of material and textures that a polygon
 * shows a material of its own, and AssignTexturesToLayerElements goes the other way. Both work on
 * a whole scene and report whether everything could be converted. The fixture builds meshes of
 * identical triangles whose materials and textures are given as lists of indices, and prints the
 * result as text. The tests cover shared meshes and materials, blend modes, sets of coordinates,
 * and damaged input that has to stay as it was.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

using Element = KNyxLayerElement;

namespace
{

class MaterialConverter : public SceneTest
{
protected:
    /// A mesh of triangles, each with one of the node's materials.
    KNyxMesh* MakeMesh(std::initializer_list<KNyxNode*> nodes, std::initializer_list<int> materials)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, "mesh");
        mesh->InitControlPoints(3);
        std::vector<int> corners;
        // Each triangle uses the same three points. The complement marks the last corner of a
        // polygon, so ~2 stands for point 2 and the end.
        for (size_t i = 0; i < materials.size(); ++i)
            corners.insert(corners.end(), {0, 1, ~2});
        mesh->SetPolygons(corners);
        if (mesh->GetLayerCount() == 0)
            mesh->CreateLayer();
        // With several nodes they all share this one mesh, which many of the tests depend on.
        for (KNyxNode* node : nodes)
            node->AddNodeAttribute(mesh);
        mesh->GetLayer(0)->SetMaterials(KNyxLayerElementMaterial::Create(mesh, ""));
        SetIndices(*mesh->GetLayer(0)->GetMaterials(), materials);
        return mesh;
    }

    // A single index applies to the whole mesh, and several apply to one polygon each. So {0}
    // covers a mesh of any size, while {0, 0} is stored per polygon. The old indices are cleared
    // first, which lets a test call this again to restore an element.
    static void SetIndices(Element& element, std::initializer_list<int> indices)
    {
        element.SetReferenceMode(Element::eIndexToDirect);
        element.SetMappingMode(indices.size() == 1 ? Element::eAllSame : Element::eByPolygon);
        element.GetIndexArray().Clear();
        for (int index : indices)
            element.GetIndexArray().Add(index);
    }

    // Creates the layers up to the wanted one if they are missing. The indices refer to positions
    // in the list of textures, and -1 stands for none. The element is returned so that a test can
    // change its blend mode or damage it.
    KNyxLayerElementTexture* AddTextures(KNyxMesh* mesh, int layer, Element::ELayerElementType type,
                                         std::initializer_list<KNyxTexture*> textures,
                                         std::initializer_list<int> indices)
    {
        while (!mesh->GetLayer(layer))
            mesh->CreateLayer();
        KNyxLayerElementTexture* element = KNyxLayerElementTexture::Create(mesh, "");
        for (KNyxTexture* texture : textures)
            element->GetDirectArray().Add(texture);
        SetIndices(*element, indices);
        mesh->GetLayer(layer)->SetTextures(type, element);
        return element;
    }

    // The layer must exist already; only AddTextures creates it. The one coordinate is made of the
    // value, so sets that are given different values differ in content even under the same name.
    static KNyxLayerElementUV* AddUVSet(KNyxMesh* mesh, int layer, const char* name, double value)
    {
        KNyxLayerElementUV* set = KNyxLayerElementUV::Create(mesh, name);
        set->GetDirectArray().Add({value, value});
        mesh->GetLayer(layer)->SetUVs(set);
        return set;
    }

    /// The material of each polygon with its diffuse textures: "wood(grain dirt) -".
    static KString Print(const KNyxNode* node, const KNyxMesh* mesh)
    {
        KString text;
        // Goes through the stored indices, not the polygons: a mesh with one material for all
        // prints one entry. The material comes from the node and not from the mesh, so two nodes
        // can print different looks for the same mesh.
        for (int index : KNyxLockedArray<const int>(mesh->GetLayer(0)->GetMaterials()->GetIndexArray())) {
            const KNyxSurfaceMaterial* material = node->GetMaterial(index);
            text += text.IsEmpty() ? "" : " ";
            text += material ? material->GetName() : "-";
            const KNyxProperty diffuse =
                material ? material->FindProperty(KNyxSurfaceMaterial::sDiffuse) : KNyxProperty();
            const KNyxTexture* texture = material ? diffuse.GetSrcObject<KNyxTexture>() : nullptr;
            if (!texture)
                continue;
            text += KString("(") + texture->GetName();
            // A layered texture lists its inputs here in their order. For a plain one the loop
            // ends at once.
            for (int i = 0; const auto* input = texture->GetSrcObject<KNyxTexture>(i); ++i)
                text += KString(" ") + input->GetName();
            text += ")";
        }
        return text;
    }

    // The members are initialized in this order. The scene has to come first, since the nodes,
    // materials and textures below are created in it.
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mNode = Make("node", mScene->GetRootNode());
    KNyxNode* mOther = Make("other", mScene->GetRootNode());
    KNyxSurfaceMaterial* mWood = KNyxSurfacePhong::Create(mScene, "wood");
    KNyxSurfaceMaterial* mIron = KNyxSurfacePhong::Create(mScene, "iron");
    KNyxTexture* mGrain = KNyxTexture::Create(mScene, "grain");
    KNyxTexture* mDirt = KNyxTexture::Create(mScene, "dirt");
    KNyxMaterialConverter mConverter{*mManager};
};

} // namespace

TEST_F(MaterialConverter, GivesEachLookAMaterial)
{
    // Both nodes have wood in slot 0 and iron in slot 1, so the indices of the shared mesh mean
    // the same for both.
    for (KNyxNode* node : {mNode, mOther}) {
        node->AddMaterial(mWood);
        node->AddMaterial(mIron);
    }
    KNyxMesh* mesh = MakeMesh({mNode, mOther}, {1, 0, 0, -1, 0, 0, -1});
    constexpr int kLost = 9; // names no texture
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain, mDirt}, {-1, 0, 1, 0, 0, -1, kLost});
    // This list is shorter than the mesh: the last two triangles have no entry and thus no texture
    // from this layer.
    AddTextures(mesh, 1, Element::eDiffuseTextures, {mDirt}, {-1, -1, -1, 0, 0})
        ->SetBlendMode(KNyxLayerElementTexture::eAdd);

    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    // Triangle by triangle: the first has iron and no texture, the next two have wood with one
    // texture each. The fourth has no material but two textures, so one is made and named after
    // the node. The fifth has the same textures on wood, the sixth has plain wood, and the last
    // has neither a material nor a texture that exists.
    const char* expected = "iron wood(grain) wood(dirt) nodeMat(NewLayeredTexture0 grain dirt) "
                           "wood(NewLayeredTexture0 grain dirt) wood -";
    EXPECT_STREQ(Print(mNode, mesh), expected);
    EXPECT_STREQ(Print(mOther, mesh), expected);
    // The slots follow the order in which the looks first appear, so iron moves from 1 to 0. It is
    // the same object as before, because nothing had to be connected to it.
    EXPECT_EQ(mOther->GetMaterial(0), mIron);
    EXPECT_EQ(mOther->GetMaterial(1), mNode->GetMaterial(1));
    // The mesh lists the materials too, and its list has to agree with that of the node.
    EXPECT_EQ(mesh->GetLayer(0)->GetMaterials()->GetDirectArray().GetAt(2), mNode->GetMaterial(2));
    EXPECT_EQ(mesh->GetLayer(0)->GetDiffuseTextures(), nullptr);

    const KNyxProperty diffuse = mNode->GetMaterial(3)->FindProperty(KNyxSurfaceMaterial::sDiffuse);
    auto* layered = diffuse.GetSrcObject<KNyxLayeredTexture>();
    // Begins with a mode other than the expected one, so that the check below fails if the call
    // doesn't write it.
    KNyxTexture::EBlendMode mode = KNyxTexture::eModulate;
    EXPECT_TRUE(layered && layered->GetTextureBlendMode(1, mode));
    EXPECT_EQ(mode, KNyxTexture::eAdditive);
    EXPECT_EQ(layered->GetScene(), mScene);
}

TEST_F(MaterialConverter, NodesOfOneMeshKeepTheirOwnLooks)
{
    // One node shows a texture through its material and the other shows none. A layer of the
    // shared mesh would show it on both, so the converter has to refuse and leave everything in
    // place.
    mWood->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mGrain);
    mNode->AddMaterial(mWood);
    mOther->AddMaterial(mIron);
    KNyxMesh* mesh = MakeMesh({mNode, mOther}, {0});
    auto expectLooks = [&] {
        EXPECT_STREQ(Print(mNode, mNode->GetMesh()), "wood(grain)");
        EXPECT_STREQ(Print(mOther, mOther->GetMesh()), "iron");
    };
    EXPECT_FALSE(mConverter.AssignTexturesToLayerElements(*mScene));
    expectLooks();

    // The copy knows the materials of the node that the original shows.
    EXPECT_EQ(mesh->GetLayer(0)->GetMaterials()->GetDirectArray().GetAt(0), mWood);
    // The copied mesh still names wood in its own list, while its node has iron. Connecting the
    // materials must go by the node.
    mOther->SetNodeAttribute(mesh->TypedClone(mScene, KNyxObject::eCloneCopy));
    mScene->ConnectMaterials();
    expectLooks();
}

TEST_F(MaterialConverter, LeavesMaterialsToOtherNodes)
{
    for (KNyxNode* node : {mNode, mOther})
        node->AddMaterial(mWood);
    // Iron belongs to this node alone, while wood is used by the other one too.
    mNode->AddMaterial(mIron);
    KNyxMesh* mesh = MakeMesh({mNode}, {0, 1});
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain}, {0});
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(Print(mNode, mesh), "wood(grain) iron(grain)");
    EXPECT_EQ(mOther->GetMaterial(0), mWood);
    // Both were replaced on this node by copies with the texture. Wood stays in the scene for the
    // other node; iron has no user left and is taken out.
    EXPECT_EQ(mWood->GetScene(), mScene);
    EXPECT_EQ(mIron->GetScene(), nullptr);

    // Indices into an empty list count as no texture: the call succeeds and the materials keep
    // what they have.
    AddTextures(mesh, 0, Element::eDiffuseTextures, {}, {0, 0}); // refers to nothing
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(Print(mNode, mesh), "wood(grain) iron(grain)");
}

TEST_F(MaterialConverter, KeepsWhatIsConnectedToAMaterial)
{
    mNode->AddMaterial(mWood);
    // The layer below has a texture for the diffuse channel only. There it replaces the dirt, and
    // the bump channel has to keep it.
    for (const char* name : {KNyxSurfaceMaterial::sDiffuse, KNyxSurfaceMaterial::sBump})
        mWood->FindProperty(name).ConnectSrcObject(mDirt);
    KNyxImplementation* shader = KNyxImplementation::Create(mScene, "shader");
    mWood->AddImplementation(shader);
    mWood->SetDefaultImplementation(shader);
    KNyxMesh* mesh = MakeMesh({mNode}, {0});
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain}, {0});

    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(Print(mNode, mesh), "wood(grain)");
    // The material with the new texture is a copy, so whatever was connected to the original has
    // to be connected to it as well, shaders included.
    const KNyxSurfaceMaterial* copy = mNode->GetMaterial(0);
    EXPECT_EQ(copy->FindProperty(KNyxSurfaceMaterial::sBump).GetSrcObject(), mDirt);
    EXPECT_EQ(copy->GetDefaultImplementation(), shader);
    // It lost its place in the diffuse channel but is still used for bumps.
    EXPECT_EQ(mDirt->GetScene(), mScene);
}

TEST_F(MaterialConverter, LosesNoUnusedMaterialAndNoTextureWithoutAChannel)
{
    mNode->AddMaterial(mIron);
    // Made from the base class and not as a Phong material like the others. The texture has to end
    // up in its diffuse channel all the same.
    mNode->AddMaterial(KNyxSurfaceMaterial::Create(mScene, "plain"));
    KNyxMesh* mesh = MakeMesh({mNode}, {1});
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain}, {0});
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(Print(mNode, mesh), "plain(grain)");
    // No triangle shows iron. Unlike a material that was replaced by a copy, it must not be taken
    // out of the scene.
    EXPECT_EQ(mIron->GetScene(), mScene);
}

TEST_F(MaterialConverter, GivesEachLookASlotOnANodeThatLacksMaterials)
{
    mNode->AddMaterial(mWood);
    mNode->AddMaterial(mIron);
    mOther->AddMaterial(mIron);
    // The mesh refers to slots 0 and 1, but the other node has only slot 0.
    KNyxMesh* mesh = MakeMesh({mNode, mOther}, {0, 1, 0});
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain}, {-1, -1, 0});
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    // The three looks need three slots on every node of the mesh. Where this node has no material
    // for an index, it shows iron again, and the texture goes to the third slot alone.
    EXPECT_STREQ(Print(mOther, mesh), "iron iron iron(grain)");
}

TEST_F(MaterialConverter, LeavesTexturesOnMaterialsWhereNoLayerShowsThem)
{
    mWood->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mGrain);
    for (KNyxNode* node : {mNode, mOther})
        node->AddMaterial(mWood);
    MakeMesh({mNode}, {0});
    KNyxMesh* untouched = MakeMesh({mOther}, {0});
    // This mesh already has a texture element, for bumps and not for diffuse. The wood that its
    // node shares with the first mesh must still show the grain there after the call.
    AddTextures(untouched, 0, Element::eBumpTextures, {mDirt}, {0});
    EXPECT_TRUE(mConverter.AssignTexturesToLayerElements(*mScene));
    EXPECT_STREQ(Print(mOther, untouched), "wood(grain)");
}

TEST_F(MaterialConverter, GivesEachTextureCoordinatesThatItsMeshHas)
{
    for (KNyxNode* node : {mNode, mOther})
        node->AddMaterial(mWood);
    KNyxMesh *first = MakeMesh({mNode}, {0}), *second = MakeMesh({mOther}, {0});
    KNyxNode* third = Make("third", mScene->GetRootNode());
    third->AddMaterial(mWood);
    KNyxMesh* layered = MakeMesh({third}, {0});
    mGrain->ConnectSrcObject(mIron); // stands for its video
    // Every layer shows the same texture, but with sets of different names. A texture can name
    // only one set, so either the sets have to agree on a name or the texture has to be copied.
    // The third mesh has it in two layers, with two sets.
    for (auto [mesh, layer, name] :
         {std::tuple(first, 0, "uvA"), {second, 0, "uvB"}, {layered, 0, "uvA"}, {layered, 1, "uvC"}}) {
        // Comes before the coordinates because it creates the layer that they are put into.
        AddTextures(mesh, layer, Element::eDiffuseTextures, {mGrain}, {0});
        AddUVSet(mesh, layer, name, layer);
    }
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    // One picture on two meshes stays one, and so does the material.
    EXPECT_EQ(mNode->GetMaterial(0), mOther->GetMaterial(0));
    EXPECT_STREQ(mGrain->UVSet.Get(), "uvA");
    // Renamed from "uvB" to fit the texture, which saves a copy of it.
    EXPECT_STREQ(second->GetLayer(0)->GetUVs()->GetName(), "uvA");
    // Over itself it needs a copy.
    const KNyxProperty diffuse = third->GetMaterial(0)->FindProperty(KNyxSurfaceMaterial::sDiffuse);
    const auto* inputs = diffuse.GetSrcObject<KNyxLayeredTexture>();
    ASSERT_TRUE(inputs && inputs->GetSrcObjectCount<KNyxTexture>() == 2);
    EXPECT_EQ(inputs->GetSrcObject<KNyxTexture>(0), mGrain);
    const auto* copy = inputs->GetSrcObject<KNyxTexture>(1);
    EXPECT_STREQ(copy->UVSet.Get(), "uvC");
    // The copy has the connection of the original and nothing beyond it.
    EXPECT_TRUE(copy->IsConnectedSrcObject(mIron) && copy->GetSrcObjectCount() == 1);
}

TEST_F(MaterialConverter, TellsSetsOfOneNameApart)
{
    mNode->AddMaterial(mWood);
    KNyxMesh* mesh = MakeMesh({mNode}, {0});
    for (auto [layer, texture] : {std::pair(0, mGrain), {1, mDirt}}) {
        AddTextures(mesh, layer, Element::eDiffuseTextures, {texture}, {0});
        // The layer number is also the value of the coordinates, so the two sets differ in content
        // and can't be merged into one.
        AddUVSet(mesh, layer, "map", layer);
    }
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(mGrain->UVSet.Get(), "map");
    EXPECT_STREQ(mesh->GetLayer(0)->GetUVs()->GetName(), "map");
    // A texture finds its coordinates by name. With two sets called "map" the second texture would
    // get those of the first, so its set is renamed, and the texture has to name it in the same
    // way.
    EXPECT_STRNE(mDirt->UVSet.Get(), "map");
    EXPECT_STREQ(mesh->GetLayer(1)->GetUVs()->GetName(), mDirt->UVSet.Get());
}

TEST_F(MaterialConverter, GivesTexturesWithoutASetTheFirst)
{
    mNode->AddMaterial(mWood);
    mNode->AddMaterial(mIron);
    KNyxMesh* mesh = MakeMesh({mNode}, {0, 1});
    AddUVSet(mesh, 0, "uvA", 1);
    mesh->CreateLayer();
    AddUVSet(mesh, 1, "uvB", 2);
    KNyxTexture* bumps = KNyxTexture::Create(mScene, "bumps");
    // Of the three textures only the grain names a set. The others are to get "uvA", the first of
    // the mesh, and not "uvB", which the grain uses on the same material.
    mWood->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mGrain);
    mWood->FindProperty(KNyxSurfaceMaterial::sBump).ConnectSrcObject(bumps);
    mIron->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mDirt);
    mGrain->UVSet.Set("uvB");
    // There and back again: the textures must return to the materials they came from, now with the
    // names of their sets.
    EXPECT_TRUE(mConverter.AssignTexturesToLayerElements(*mScene));
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(Print(mNode, mesh), "wood(grain) iron(dirt)");
    EXPECT_STREQ(mGrain->UVSet.Get(), "uvB");
    EXPECT_STREQ(mDirt->UVSet.Get(), "uvA");
    EXPECT_STREQ(bumps->UVSet.Get(), "uvA");
}

TEST_F(MaterialConverter, FindsCoordinatesInAllChannels)
{
    mNode->AddMaterial(mWood);
    KNyxMesh* mesh = MakeMesh({mNode}, {0});
    KNyxLayer& layer = *mesh->GetLayer(0);
    // The inner call first puts the set into the standard channel, and the outer one into that for
    // bumps. The next line replaces it in the standard channel, so "ofBumps" is left in the bump
    // channel alone.
    layer.SetUVs(AddUVSet(mesh, 0, "ofBumps", 2), Element::eBumpTextures);
    AddUVSet(mesh, 0, "main", 1);
    KNyxTexture* glow = KNyxTexture::Create(mScene, "glow");
    // The diffuse texture names the set that only the bump channel has. A search in the channel of
    // the texture would not find it.
    for (const auto& [channel, texture, set] : {std::tuple(KNyxSurfaceMaterial::sDiffuse, mGrain, "ofBumps"),
                                                {KNyxSurfaceMaterial::sBump, mDirt, "ofBumps"},
                                                {KNyxSurfaceMaterial::sEmissive, glow, "main"}}) {
        mWood->FindProperty(channel).ConnectSrcObject(texture);
        texture->UVSet.Set(set);
    }
    EXPECT_TRUE(mConverter.AssignTexturesToLayerElements(*mScene));
    // No set leaves the channel that all files have.
    EXPECT_STREQ(mesh->GetLayer(1)->GetUVs()->GetName(), "main");
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    EXPECT_STREQ(mGrain->UVSet.Get(), "ofBumps");
    EXPECT_STREQ(mDirt->UVSet.Get(), "ofBumps");
    EXPECT_STREQ(glow->UVSet.Get(), "main");
    // Two sets went in and two come out: the way there and back leaves no duplicates.
    EXPECT_EQ(mesh->GetLayerCount(Element::eUVs), 2);
}

TEST_F(MaterialConverter, SucceedsForNodesThatShareAMesh)
{
    KNyxSurfaceMaterial* plain = KNyxSurfacePhong::Create(mScene, "plain");
    mWood->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mGrain);
    const struct
    {
        KNyxSurfaceMaterial *first, *second;
        bool result;
    } cases[] = {{mWood, mWood, true}, {plain, mIron, true}, {mWood, mIron, false}};
    // The same material on both nodes can be converted, and so can two different ones without
    // textures. With a texture on only one of them, the shared mesh can't show both looks.
    for (const auto& [first, second, result] : cases) {
        mNode->RemoveAllMaterials();
        mOther->RemoveAllMaterials();
        mNode->AddMaterial(first);
        mOther->AddMaterial(second);
        KNyxMesh* mesh = MakeMesh({mNode, mOther}, {0, 0});
        EXPECT_EQ(mConverter.AssignTexturesToLayerElements(*mScene), result) << second->GetName();
        // The next case begins with a new mesh, without the layers that this one may have been
        // given.
        mesh->Destroy();
        // A successful conversion took the grain off the wood, and the last case needs it there
        // again. After a refusal it is still in place.
        if (first == mWood && result)
            mWood->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mGrain);
    }
}

TEST_F(MaterialConverter, MakesAMaterialForTexturesWithoutOne)
{
    KNyxMesh* mesh = MakeMesh({mNode}, {0, 0});
    // Now there are neither materials on the node nor indices for them on the mesh, only textures.
    mesh->GetLayer(0)->GetMaterials()->Destroy();
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain, mDirt}, {1, 0});
    EXPECT_TRUE(mConverter.ConnectTexturesToMaterials(*mScene));
    // One material for each look, in the order of the triangles: the first shows texture 1, the
    // dirt.
    EXPECT_STREQ(Print(mNode, mesh), "nodeMat(dirt) nodeMat(grain)");
}

TEST_F(MaterialConverter, KeepsWhatItCannotConvert)
{
    for (KNyxNode* node : {mNode, mOther})
        node->AddMaterial(mWood);
    KNyxMesh* good = MakeMesh({mOther}, {0});
    AddTextures(good, 0, Element::eDiffuseTextures, {mGrain}, {0});
    KNyxMesh* bad = MakeMesh({mNode}, {0, 0});
    KNyxLayerElementTexture* element = AddTextures(bad, 0, Element::eDiffuseTextures, {mGrain}, {0, 0});

    KNyxTexture* lost = KNyxTexture::Create(mManager, "lost");
    // Each entry damages one thing: the mapping, the reference mode, an index beyond the one
    // texture, an index below the -1 that stands for none, the same for the whole mesh, a null
    // texture, a destroyed one, and a list of materials that is shorter than the mesh. The last
    // one has to stay last, because the loop below repairs the texture element but not the
    // materials.
    const std::function<void()> faults[] = {
        [&] { element->SetMappingMode(Element::eByControlPoint); },
        [&] { element->SetReferenceMode(Element::eIndex); },
        [&] { element->GetIndexArray().SetAt(1, 1); },
        [&] { element->GetIndexArray().SetAt(1, -2); },
        [&] { SetIndices(*element, {-2}); },
        [&] { element->GetDirectArray().SetAt(0, nullptr); },
        [&] {
            // Put into the list before it is destroyed, so that the element refers to an object
            // that is gone.
            element->GetDirectArray().SetAt(0, lost);
            lost->Destroy();
        },
        [&] { bad->GetLayer(0)->GetMaterials()->GetIndexArray().RemoveAt(1); },
    };
    for (const auto& damage : faults) {
        SetIndices(*element, {0, 0});
        element->GetDirectArray().SetAt(0, mGrain);
        damage();
        // The difference of the addresses gives the number of the fault in a failure message.
        EXPECT_FALSE(mConverter.ConnectTexturesToMaterials(*mScene)) << &damage - faults;
        // The mesh keeps the very same element and its node the same material: nothing may be half
        // converted.
        EXPECT_EQ(bad->GetLayer(0)->GetDiffuseTextures(), element);
        EXPECT_EQ(mNode->GetMaterial(0), mWood);
    }
    // The failure of one mesh doesn't keep the others from being converted.
    EXPECT_STREQ(Print(mOther, good), "wood(grain)");
}

TEST_F(MaterialConverter, ConvertsContentThatIsStoredAway)
{
    TempFilePeripheral peripheral;
    mScene->SetPeripheral(&peripheral);
    mNode->AddMaterial(mWood);
    KNyxMesh* mesh = MakeMesh({mNode}, {0});
    AddTextures(mesh, 0, Element::eDiffuseTextures, {mGrain}, {0});
    // The second conversion starts from the result of the first and moves the grain back to a
    // layer, which leaves plain wood.
    for (auto [convert, look] : {std::pair(&KNyxMaterialConverter::ConnectTexturesToMaterials, "wood(grain)"),
                                 {&KNyxMaterialConverter::AssignTexturesToLayerElements, "wood"}}) {
        ASSERT_EQ(mesh->ContentUnload(), 1);
        EXPECT_TRUE((mConverter.*convert)(*mScene));
        // Printing reads the materials of the mesh, so its content has to be back by then.
        mesh->ContentLoad();
        EXPECT_STREQ(Print(mNode, mesh), look);
    }
    // The scene refers to the peripheral, a local of this test. It has to go before the peripheral
    // does.
    mScene->Destroy();
}

TEST_F(MaterialConverter, MovesTexturesToLayersAndBack)
{
    mNode->AddMaterial(mIron);
    mNode->AddMaterial(mWood);
    // Wood, nothing, iron and wood again, as slot 0 is iron here.
    KNyxMesh* mesh = MakeMesh({mNode}, {1, -1, 0, 1});
    AddUVSet(mesh, 0, "map1", 1);
    mesh->CreateLayer();
    AddUVSet(mesh, 1, "map2", 2);
    AddUVSet(mesh, mesh->CreateLayer(), "unused", 3);

    // A layered texture that contains itself
    auto* layered = KNyxLayeredTexture::Create(mScene, "layered");
    auto* inner = KNyxLayeredTexture::Create(mScene, "inner");
    // The inner texture has the outer one as its input, and the outer one gets the inner one just
    // below. A walk through the inputs that doesn't watch for this would never end.
    inner->ConnectSrcObject(layered);
    for (KNyxTexture* texture : {mGrain, static_cast<KNyxTexture*>(inner), mDirt})
        layered->ConnectSrcObject(texture);
    // Input 2 is the dirt, after the grain and the inner texture. Its mode differs from that of
    // the dirt on iron, so the two can't share a layer.
    layered->SetTextureBlendMode(2, KNyxTexture::eModulate);
    mGrain->UVSet.Set("map1");
    mDirt->UVSet.Set("map2");
    KNyxTexture* bumps = KNyxTexture::Create(mScene, "bumps");
    bumps->UVSet.Set("map1");
    mWood->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(layered);
    mWood->FindProperty(KNyxSurfaceMaterial::sBump).ConnectSrcObject(bumps);
    mIron->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mDirt);

    // This one can't be converted, so its material keeps the texture.
    KNyxSurfaceMaterial* glass = KNyxSurfacePhong::Create(mScene, "glass");
    glass->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(mDirt);
    mOther->AddMaterial(glass);
    KNyxMesh* bad = MakeMesh({mOther}, {0, 0});
    // With a material for each corner, a triangle has no single look to convert.
    bad->GetLayer(0)->GetMaterials()->SetMappingMode(Element::eByPolygonVertex);

    // False because of the other mesh alone. This one is converted, as the lines below show.
    EXPECT_FALSE(mConverter.AssignTexturesToLayerElements(*mScene));
    EXPECT_STREQ(Print(mOther, bad), "glass(dirt) glass(dirt)");
    EXPECT_STREQ(Print(mNode, mesh), "wood - iron wood");
    // One row for each expected element, with a texture or "-" per triangle. The wood has its
    // grain in layer 0 and its dirt in layer 1, on the first and last triangle. The dirt of the
    // iron is in layer 2, on the third. The texture that contains itself adds nothing.
    const struct
    {
        int layer;
        Element::ELayerElementType type;
        const char* uvs;
        const char* textures;
    } elements[] = {
        {0, Element::eDiffuseTextures, "map1", "grain - - grain"},
        {0, Element::eBumpTextures, "map1", "bumps - - bumps"},
        {1, Element::eDiffuseTextures, "map2", "dirt - - dirt"},
        {2, Element::eDiffuseTextures, "map2", "- - dirt -"}, // with another blend mode
    };
    for (const auto& [layer, type, uvs, textures] : elements) {
        SCOPED_TRACE(layer);
        const KNyxLayerElementTexture* element = mesh->GetLayer(layer)->GetTextures(type);
        ASSERT_TRUE(element && mesh->GetLayer(layer)->GetUVs(type));
        EXPECT_STREQ(mesh->GetLayer(layer)->GetUVs(type)->GetName(), uvs);
        KString names;
        // A negative index means that the triangle has no texture in this layer, so it must not be
        // looked up in the list.
        for (int index : KNyxLockedArray<const int>(element->GetIndexArray()))
            names += KString(names.IsEmpty() ? "" : " ") +
                     (index < 0 ? "-" : element->GetDirectArray().GetAt(index)->GetName());
        EXPECT_STREQ(names, textures);
    }
    // It was in layer 2, whose texture needs "map2", and has moved up by one instead of being
    // lost.
    EXPECT_STREQ(mesh->GetLayer(3)->GetUVs()->GetName(), "unused");

    mConverter.ConnectTexturesToMaterials(*mScene);
    // The layers of the wood become one layered texture again, now without the inner one.
    EXPECT_STREQ(Print(mNode, mesh),
                 "wood(NewLayeredTexture0 grain dirt) - iron(dirt) wood(NewLayeredTexture0 "
                 "grain dirt)");
    EXPECT_STREQ(bumps->UVSet.Get(), "map1");
    // Each set of coordinates is there once.
    KString sets;
    for (int i = 0; i < mesh->GetLayerCount(); ++i)
        sets += mesh->GetLayer(i)->GetUVs() ? KString(mesh->GetLayer(i)->GetUVs()->GetName()) + " " : "- ";
    // Layer 2 had a second "map2" for the dirt of the iron. It is gone again, and that layer is
    // left without coordinates.
    EXPECT_STREQ(sets, "map1 map2 - unused ");
}
