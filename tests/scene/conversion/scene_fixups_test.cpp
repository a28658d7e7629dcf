/*
 * Checks the passes of a scene that prepare layer elements for writers, complete them after
 * reading, or convert old node data. The fixture supplies a scene, two nodes, materials and
 * textures, with helpers that build a mesh and its elements. A typical test wires nodes, mesh and
 * element together, runs a pass on the scene and resolves the element's indices to names. The same
 * index may be looked up in the element's direct array or among the objects connected to a node,
 * and the tests compare both.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

using Element = KNyxLayerElement;

#include <functional>

namespace
{

class SceneFixups : public SceneTest
{
protected:
    // Layer 0 is created here, so tests may use GetLayer(0) at once. The nodes share one mesh; an
    // empty list gives a mesh that hangs on no node.
    KNyxMesh* MakeMesh(std::initializer_list<KNyxNode*> nodes)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, "mesh");
        mesh->CreateLayer();
        for (KNyxNode* node : nodes)
            node->AddNodeAttribute(mesh);
        return mesh;
    }

    // The element is in no layer until the caller sets it there. T cannot be deduced from an empty
    // braced list, so such callers name T or pass a typed list.
    template <class ElementClass, class T>
    ElementClass* MakeElement(KNyxMesh* mesh, Element::EReferenceMode mode, std::initializer_list<T*> values,
                              std::initializer_list<int> indices)
    {
        ElementClass* element = ElementClass::Create(mesh, "");
        element->SetReferenceMode(mode);
        // The size comes first, because the copy writes through an iterator and cannot make the
        // array grow.
        element->GetDirectArray().SetCount(int(values.size()));
        std::ranges::copy(values, KNyxLockedArray<T*>(element->GetDirectArray()).begin());
        for (int index : indices)
            element->GetIndexArray().Add(index);
        return element;
    }

    /// What the indices lead to: in the element's own array or among what is connected into a node.
    template <class T>
    static KString GetNames(const KNyxLayerElementTemplate<T*>& element, const KNyxNode* node = nullptr)
    {
        // Only indices are walked. An element with direct values but no indices gives an empty
        // string, so a result such as AB also proves that indices were added.
        KString names;
        for (int index : KNyxLockedArray<const int>(element.GetIndexArray())) {
            // A negative index is not looked up, and one past the end is expected to find nothing:
            // 1, 0, 9 over B and C gives CB-.
            const T* object = index < 0 ? nullptr
                              : node    ? node->GetSrcObject<T>(index)
                                        : element.GetDirectArray().GetAt(index);
            names += object ? object->GetName() : "-";
        }
        return names;
    }

    // Initialisers run in the order of declaration. The nodes ask mScene for its root, so mScene
    // has to stay in front of them.
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mNode = Make("node", mScene->GetRootNode());
    KNyxNode* mOther = Make("other", mScene->GetRootNode());
    KNyxSurfaceMaterial* mA = KNyxSurfacePhong::Create(mManager, "A");
    KNyxSurfaceMaterial* mB = KNyxSurfacePhong::Create(mManager, "B");
    KNyxSurfaceMaterial* mC = KNyxSurfacePhong::Create(mManager, "C");
    KNyxTexture* mX = KNyxTexture::Create(mManager, "X");
    KNyxTexture* mY = KNyxTexture::Create(mManager, "Y");
};

} // namespace

TEST_F(SceneFixups, ConnectMaterialsForWriters)
{
    // C before B is the reverse of the indexed element's array, while mNode starts with no
    // materials; one set of indices still has to suit both nodes.
    mOther->AddMaterial(mC);
    mOther->AddMaterial(mB);
    KNyxMesh* mesh = MakeMesh({mNode, mOther});
    auto* direct = MakeElement<KNyxLayerElementMaterial>(mesh, Element::eDirect, {mA, mB}, {});
    mesh->GetLayer(0)->SetMaterials(direct);
    auto* indexed = MakeElement<KNyxLayerElementMaterial>(mesh, Element::eIndexToDirect, {mB, mC}, {1, 0, 9});
    mesh->GetLayer(mesh->CreateLayer())->SetMaterials(indexed);

    // The second time finds what the first one has left.
    for (int pass = 0; pass < 2; ++pass) {
        mScene->ConnectMaterials();
        for (const KNyxNode* node : {mNode, mOther}) {
            EXPECT_STREQ(GetNames(*direct, node), "AB") << node->GetName();
            EXPECT_STREQ(GetNames(*indexed, node), "CB-") << node->GetName();
        }
        EXPECT_STREQ(GetNames(*direct), "AB");
        EXPECT_STREQ(GetNames(*indexed), "CB-");
    }

    // For a node with another order the indices have to change, but not while somebody reads the element.
    KNyxNode* third = Make("third");
    // C is at slot 0 of the first two nodes, as mOther had it first. This node has B there, so C
    // has to move to slot 1.
    third->AddMaterial(mB);
    third->AddNodeAttribute(mesh);
    // While this lock is held the pass must leave the index at 0; the same call after the unlock
    // makes it 1.
    indexed->GetDirectArray().ReadLock();
    mScene->ConnectMaterials();
    EXPECT_EQ(indexed->GetIndexArray().GetAt(0), 0);
    indexed->GetDirectArray().ReadUnlock();
    mScene->ConnectMaterials();
    EXPECT_EQ(indexed->GetIndexArray().GetAt(0), 1);
    for (const KNyxNode* node : {mNode, mOther, third}) {
        EXPECT_STREQ(GetNames(*direct, node), "AB") << node->GetName();
        EXPECT_STREQ(GetNames(*indexed, node), "CB-") << node->GetName();
    }
}

TEST_F(SceneFixups, LeaveNodesOfOneMeshTheirOwnMaterials)
{
    // As readers build it: the element has indices alone, and the nodes get their materials one by one.
    KNyxMesh* mesh = MakeMesh({});
    auto* element = KNyxLayerElementMaterial::Create(mesh, "");
    element->SetReferenceMode(Element::eIndexToDirect);
    for (int index : {1, 0, 2})
        element->GetIndexArray().Add(index);
    mesh->GetLayer(0)->SetMaterials(element);
    KNyxNode* bare = Make("bare");
    mNode->AddMaterial(mA);
    for (KNyxNode* node : {mNode, mOther, bare})
        node->AddNodeAttribute(mesh);
    mNode->AddMaterial(mB);
    // With C in slot 0 and A in slot 1, the indices 1, 0, 2 read AC- here, but BA- on mNode, which
    // has A and B.
    mOther->AddMaterial(mC);
    mOther->AddMaterial(mA);

    for (int pass = 0; pass < 2; ++pass) {
        mScene->ConnectMaterials();
        // The direct array ends up matching mNode, and the node without materials receives the
        // same ones. mOther keeps its own order although the array disagrees with it.
        EXPECT_STREQ(GetNames(*element), "BA-");
        EXPECT_STREQ(GetNames(*element, mNode), "BA-");
        EXPECT_STREQ(GetNames(*element, mOther), "AC-");
        EXPECT_STREQ(GetNames(*element, bare), "BA-");
    }
}

TEST_F(SceneFixups, ConnectTexturesForWriters)
{
    KNyxTexture* lost = KNyxTexture::Create(mManager, "lost");
    KNyxMesh* mesh = MakeMesh({mNode});
    KNyxLayer* layer = mesh->GetLayer(0);
    auto* diffuse = MakeElement<KNyxLayerElementTexture>(mesh, Element::eDirect, {mX, lost}, {});
    layer->SetDiffuseTextures(diffuse);
    layer->SetEmissiveTextures(
        MakeElement<KNyxLayerElementTexture>(mesh, Element::eIndexToDirect, {mY}, {0, 1}));
    // Destroyed while the diffuse element still lists it. It must not be connected, so the node
    // ends with Y and X, not three textures.
    lost->Destroy();

    mScene->ConnectTextures();
    EXPECT_EQ(mNode->GetSrcObjectCount<KNyxTexture>(), 2);
    EXPECT_EQ(mNode->GetSrcObject<KNyxTexture>(0), mY) << "emissive textures come first";
    // The direct element now works through indices, and the place of the destroyed texture keeps
    // its index 1 instead of dropping out.
    EXPECT_EQ(diffuse->GetReferenceMode(), Element::eIndexToDirect);
    EXPECT_EQ(diffuse->GetIndexArray().GetAt(1), 1);
    EXPECT_STREQ(GetNames(*layer->GetEmissiveTextures()), "Y-");
}

TEST_F(SceneFixups, DropElementsOfGeometriesWithoutANode)
{
    // With no node on the mesh there is nothing to connect to, so the two passes take their
    // elements out of the layer.
    KNyxMesh* mesh = MakeMesh({});
    KNyxLayer* layer = mesh->GetLayer(0);
    layer->SetMaterials(MakeElement<KNyxLayerElementMaterial>(mesh, Element::eDirect, {mA}, {}));
    layer->SetDisplacementTextures(MakeElement<KNyxLayerElementTexture>(mesh, Element::eDirect, {mX}, {}));
    mScene->ConnectMaterials();
    mScene->ConnectTextures();
    EXPECT_EQ(layer->GetElements().GetCount(), 0);
}

TEST_F(SceneFixups, TakeOverWhatReadersConnected)
{
    for (KNyxSurfaceMaterial* material : {mA, mB})
        mNode->AddMaterial(material);
    for (KNyxTexture* texture : {mX, mY})
        mNode->ConnectSrcObject(texture);
    KNyxMesh* mesh = MakeMesh({mNode});
    KNyxLayer* layer = mesh->GetLayer(0);
    const std::initializer_list<KNyxSurfaceMaterial*> noMaterials;
    const std::initializer_list<KNyxTexture*> noTextures;
    // Against A and B in the node's slots, 1 is B and 0 is A, while 7 and -1 lead nowhere but keep
    // their places: B-A-.
    auto* materials =
        MakeElement<KNyxLayerElementMaterial>(mesh, Element::eIndex, noMaterials, {1, 7, 0, -1});
    layer->SetMaterials(materials);
    auto* textures = MakeElement<KNyxLayerElementTexture>(mesh, Element::eIndex, noTextures, {1, 2, 1});
    layer->SetBumpTextures(textures);
    layer->SetDiffuseTextures(MakeElement<KNyxLayerElementTexture>(mesh, Element::eDirect, {mX}, {}));
    layer->SetEmissiveTextures(MakeElement<KNyxLayerElementTexture>(mesh, Element::eDirect, {mX}, {}));

    mScene->ReindexMaterialConnections();
    EXPECT_EQ(materials->GetReferenceMode(), Element::eIndexToDirect);
    EXPECT_STREQ(GetNames(*materials), "B-A-");
    mScene->BuildMaterialLayersDirectArray();
    EXPECT_STREQ(GetNames(*materials), "B-A-");

    mScene->BuildTextureLayersDirectArray();
    // Index 1 is Y, and 2 is past the two connected textures. Y is stored once for both its uses,
    // and X, which no index names, is left out.
    EXPECT_STREQ(GetNames(*textures), "Y-Y");
    EXPECT_EQ(textures->GetDirectArray().GetCount(), 1);
    // The diffuse array began with X alone and now ends in Y, whereas the emissive one, built
    // alike, still has one entry.
    EXPECT_EQ(layer->GetDiffuseTextures()->GetDirectArray().GetLast(), mY);
    EXPECT_EQ(layer->GetEmissiveTextures()->GetDirectArray().GetCount(), 1);
}

TEST_F(SceneFixups, LeaveEachNodeOfASharedMeshItsMaterials)
{
    KNyxMesh* mesh = MakeMesh({mNode, mOther});
    auto* materials =
        MakeElement<KNyxLayerElementMaterial, KNyxSurfaceMaterial>(mesh, Element::eIndex, {}, {0, 1, 2});
    mesh->GetLayer(0)->SetMaterials(materials);
    mNode->AddMaterial(mA);
    mOther->AddMaterial(mB);
    mOther->AddMaterial(mC);
    // The passes run in turn on the same scene, so the later ones have to cope with what the
    // earlier ones left. mNode must not be given B or C to fill its open slots.
    for (auto fixUp : {&KNyxScene::ReindexMaterialConnections, &KNyxScene::BuildMaterialLayersDirectArray,
                       &KNyxScene::ConnectMaterials}) {
        std::invoke(fixUp, mScene);
        EXPECT_STREQ(GetNames(*materials, mNode), "A--");
        EXPECT_STREQ(GetNames(*materials, mOther), "BC-");
    }
}

TEST_F(SceneFixups, CorrectTheScalingOfOldSkeletons)
{
    KNyxNode* joint = Make("joint", mNode);
    KNyxNode* below = Make("below", joint);
    KNyxNode* recent = Make("recent", mNode);
    for (KNyxNode* node : {joint, below, recent}) {
        node->SetNodeAttribute(KNyxSkeleton::Create(mManager, ""));
        node->InheritType.Set(eRrs);
        node->mNeedsInheritTypeFix = node != recent;
    }
    mScene->FixInheritType(mScene->GetRootNode());
    EXPECT_EQ(joint->InheritType.Get(), eRSrs);
    // This node is flagged like joint, but its parent carries a skeleton, and it keeps its type.
    EXPECT_EQ(below->InheritType.Get(), eRrs);
    EXPECT_EQ(recent->InheritType.Get(), eRrs);
}

TEST_F(SceneFixups, ConvertAttributesOfAllNodes)
{
    KNyxNurbsCurve* curve = KNyxNurbsCurve::Create(mManager, "curve");
    mNode->SetNodeAttribute(curve);
    KNyxMesh* mesh = MakeMesh({mOther});
    // With point 0 at the origin, the edges (1, 0, 0) and (0, 1, 0) have the cross product (0, 0,
    // 1), which is the normal expected below.
    mesh->InitControlPoints(3);
    mesh->SetControlPointAt({1, 0, 0}, 1);
    mesh->SetControlPointAt({0, 1, 0}, 2);
    mesh->BeginPolygon();
    for (int i : {0, 1, 2})
        mesh->AddPolygon(i);
    mesh->EndPolygon();
    // Four normals do not fit a mapping by polygon vertex on a single triangle, which has three
    // corners.
    mesh->InitNormals(4);
    mesh->GetLayer(0)->GetNormals()->SetMappingMode(Element::eByPolygonVertex);

    mScene->ConvertNurbCurvesToNulls();
    EXPECT_EQ(mNode->GetNodeAttributeCount(), 0);
    // The curve has left its node but was not destroyed, so its name can still be read.
    EXPECT_STREQ(curve->GetName(), "curve");
    mScene->ConvertMeshNormals();
    EXPECT_EQ(mesh->GetNormals()->GetAt(0), KNyxVector4(0, 0, 1));
}
