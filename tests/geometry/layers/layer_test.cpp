/*
 * Checks layers and their elements: which slot an element fills, what copying and comparing look
 * at, how indices are spread, stored and converted, and what happens when elements, textures or
 * materials are destroyed. LayerTest makes a geometry with one layer, a node and three materials
 * through the manager. The node stays apart from the geometry until a test connects them, which
 * matters because the material array behaves differently with a node: it mirrors the node's list,
 * whereas without one it keeps its own entries and sets those that die to null.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/geometry/memory_stream.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using Element = KNyxLayerElement;
using testing::ElementsAre;

namespace
{

// The parameter is the untyped base array, so T can't be deduced and the caller names it.
template <class T>
std::vector<T> Values(const KNyxLayerElementArray& array)
{
    KNyxLockedArray<const T> values(array);
    return {values.begin(), values.end()};
}

// A braced list can't be deduced as Range, so the default is what lets callers write the values in
// braces.
template <class T, class Range = std::initializer_list<T>>
void Fill(KNyxLayerElementArrayTemplate<T>& array, Range values)
{
    array.Clear();
    for (T value : values)
        array.Add(value);
}

} // namespace

class LayerTest : public ManagerTest
{
protected:
    // Callers keep the reference while they add more layers, so a layer has to stay where it is in
    // memory.
    KNyxLayer& AddLayer(KNyxLayerContainer& geometry) { return *geometry.GetLayer(geometry.CreateLayer()); }

    // Makes a table with the columns a, b and c. The middle one holds texts, which have no array,
    // so that functions working on all columns meet one they must pass over.
    KNyxLayerElementUserData* MakeUserData(KNyxLayerContainer& geometry)
    {
        KArrayTemplate<KNyxDataType> types;
        KArrayTemplate<const char*> names;
        for (auto [type, name] : {std::pair(&DTFloat, "a"), {&DTString, "b"}, {&DTInteger, "c"}}) {
            types.Add(*type);
            names.Add(name);
        }
        return KNyxLayerElementUserData::Create(&geometry, "table", 7, types, names);
    }

    KNyxGeometryBase* mGeometry = KNyxGeometryBase::Create(mManager, "geometry");
    // Has to stay below mGeometry, because members are initialised in the order of their
    // declaration.
    KNyxLayer& mLayer = AddLayer(*mGeometry);
    KNyxNode* mNode = KNyxNode::Create(mManager, "node");
    KNyxSurfaceMaterial* mRed = KNyxSurfaceMaterial::Create(mManager, "red");
    KNyxSurfaceMaterial* mGreen = KNyxSurfaceMaterial::Create(mManager, "green");
    KNyxSurfaceMaterial* mBlue = KNyxSurfaceMaterial::Create(mManager, "blue");
};

TEST_F(LayerTest, ShowsTexturesAndCoordinatesByChannel)
{
    auto* textures = KNyxLayerElementTexture::Create(mGeometry, "");
    EXPECT_EQ(textures->GetReferenceMode(), Element::eIndexToDirect);
    mLayer.SetDiffuseTextures(textures);
    EXPECT_EQ(mLayer.GetLayerElementOfType(Element::eDiffuseTextures), textures);
    // The element takes its type from the slot it was put in; nothing was said about it at
    // creation.
    EXPECT_EQ(textures->GetType(), &DTMaterialDiffuse);

    for (auto type : {Element::eNormalMapTextures, Element::eBumpTextures, Element::eEmissiveTextures})
        mLayer.CreateLayerElementOfType(type, true);
    // Diffuse textures have no coordinates under their own type. Those made as eUVs serve them, as
    // the next checks show.
    EXPECT_EQ(mLayer.CreateLayerElementOfType(Element::eDiffuseTextures, true), nullptr);
    Element* coordinates = mLayer.CreateLayerElementOfType(Element::eUVs);
    EXPECT_EQ(mLayer.GetDiffuseUV(), coordinates);
    EXPECT_EQ(mLayer.GetUVs(Element::eUVs), nullptr);
    auto channels = mLayer.GetUVSetChannels();
    EXPECT_THAT(std::vector<int>(channels.begin(), channels.end()), ElementsAre(14, 13, 20, 23));
    // The sets have an order of their own: the diffuse coordinates were made last and stand
    // second.
    EXPECT_EQ(mLayer.GetUVSets()[1], coordinates);
    // User data needs its columns when it is created, and a type alone doesn't tell them.
    EXPECT_EQ(mLayer.CreateLayerElementOfType(Element::eUserData), nullptr);
}

TEST_F(LayerTest, CopiesAndComparesWhatTheReferenceModeUses)
{
    auto* a = KNyxLayerElementUV::Create(mGeometry, "a");
    auto* b = KNyxLayerElementUV::Create(mGeometry, "b");
    Fill(a->GetDirectArray(), {KNyxVector2(1, 2)});
    Fill(a->GetIndexArray(), {0, 0});
    Fill(b->GetIndexArray(), {5});
    *b = *a;
    // The indices aren't used in the mode these elements have, so copying leaves the 5 alone.
    // Comparing passes over them too, and just the name still sets the two apart.
    EXPECT_THAT(Values<int>(b->GetIndexArray()), ElementsAre(5));
    EXPECT_FALSE(*a == *b);
    b->SetName("a");
    EXPECT_TRUE(*a == *b);
    // The memory counts what is stored, used or not: one vector of 16 bytes and two indices of 4.
    EXPECT_EQ(a->MemorySize(), 16 + 2 * 4);

    KNyxLayerElementTexture* texture = KNyxLayerElementTexture::Create(mGeometry, "");
    // Alpha is cut to its upper limit of 1.
    texture->SetAlpha(1.5);
    EXPECT_EQ(texture->GetAlpha(), 1);
    KNyxLayerElementSmoothing* smoothing = KNyxLayerElementSmoothing::Create(mGeometry, "");
    // Smoothing has no mode with indices. The request is ignored and the element stays direct.
    smoothing->SetReferenceMode(Element::eIndex);
    EXPECT_EQ(smoothing->GetReferenceMode(), Element::eDirect);
}

TEST_F(LayerTest, SpreadsIndicesOverTheCornersOfPolygons)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    // A triangle and a quad, so seven corners in all.
    for (int size : {3, 4}) {
        mesh->BeginPolygon();
        for (int i = 0; i < size; ++i)
            mesh->AddPolygon(i);
    }
    auto* materials = KNyxLayerElementPolygonGroup::Create(mesh, "");
    EXPECT_EQ(materials->RemapIndexTo(Element::eByPolygonVertex), -1); // direct
    materials->SetReferenceMode(Element::eIndex);
    EXPECT_EQ(materials->RemapIndexTo(Element::eByPolygonVertex), -1); // no mapping
    materials->SetMappingMode(Element::eByPolygon);
    // One index for each polygon. Spreading repeats it for each corner, the 5 three times and the
    // 7 four times.
    Fill(materials->GetIndexArray(), {5, 7});
    EXPECT_EQ(materials->RemapIndexTo(Element::eByEdge), -1);
    EXPECT_EQ(materials->RemapIndexTo(Element::eByPolygonVertex), 1);
    EXPECT_THAT(Values<int>(materials->GetIndexArray()), ElementsAre(5, 5, 5, 7, 7, 7, 7));
    // Asking for the mapping the element already has counts as success.
    EXPECT_EQ(materials->RemapIndexTo(Element::eByPolygonVertex), 1);
}

TEST_F(LayerTest, HoldsTablesOfUserData)
{
    KNyxLayerElementUserData* table = MakeUserData(*mGeometry);
    bool ok = false;
    // Null has two meanings here, and ok tells them apart: column 1 exists but has no array, while
    // column 3 doesn't exist.
    EXPECT_EQ(table->GetDirectArrayVoid("b", &ok), nullptr); // texts have no column
    EXPECT_TRUE(ok);
    EXPECT_EQ(table->GetArrayCount(1), -1);
    EXPECT_EQ(table->GetDirectArrayVoid(3, &ok), nullptr);
    EXPECT_FALSE(ok);
    EXPECT_EQ(table->GetDataType(7), DTNone);
    table->ResizeAllDirectArrays(3);
    // The cast has to fit the column's type, which is DTInteger for c.
    auto& numbers = static_cast<KNyxLayerElementArrayTemplate<int>&>(*table->GetDirectArrayVoid("c"));
    Fill(numbers, {1, 2, 3});
    // Takes the first row out of the columns: c goes from 1, 2, 3 to 2, 3, and a shrinks along
    // with it.
    table->RemoveFromAllDirectArrays(0);
    EXPECT_EQ(table->GetArrayCount(0), 2);

    table->SetMappingMode(Element::eByEdge);
    table->SetReferenceMode(Element::eIndexToDirect);
    Fill(table->GetIndexArray(), {1, 0});
    // The copy takes over values, indices and modes but not the name. It has to be named before
    // the two can be equal.
    auto* copy = KNyxLayerElementUserData::Create(mGeometry, *table);
    EXPECT_THAT(Values<int>(*copy->GetDirectArrayVoid("c")), ElementsAre(2, 3));
    EXPECT_THAT(Values<int>(copy->GetIndexArray()), ElementsAre(1, 0));
    EXPECT_EQ(copy->GetMappingMode(), Element::eByEdge);
    EXPECT_STREQ(copy->GetName(), "");
    copy->SetName("table");
    EXPECT_TRUE(*copy == *table);
    // The copy has arrays of its own, so this 9 doesn't reach it.
    numbers.SetAt(0, 9);
    EXPECT_FALSE(*copy == *table);

    // Changes to the geometry go to every column.
    copy->SetReferenceMode(Element::eDirect);
    // Each number names an old row: 2, 3 becomes 3, 3, 2. The first column grows to three rows as
    // well.
    const int order[] = {1, 1, 0};
    copy->Rearrange(order);
    EXPECT_THAT(Values<int>(*copy->GetDirectArrayVoid("c")), ElementsAre(3, 3, 2));
    EXPECT_EQ(copy->GetArrayCount(0), 3);
}

TEST_F(LayerTest, GivesIndicesToEachValueThatCanHaveThem)
{
    KNyxLayerElementUserData* table = MakeUserData(*mGeometry);
    table->ResizeAllDirectArrays(4);
    EXPECT_TRUE(table->ConvertDirectToIndexToDirect());
    // Each place gets its own number as index, so it reads the same row as before.
    EXPECT_THAT(Values<int>(table->GetIndexArray()), ElementsAre(0, 1, 2, 3));
    // These kinds can't have indices. A refused conversion must not leave them in a mode they
    // don't support.
    Element* const alwaysDirect[] = {KNyxLayerElementSmoothing::Create(mGeometry, ""),
                                     KNyxLayerElementCrease::Create(mGeometry, "")};
    for (Element* element : alwaysDirect) {
        EXPECT_FALSE(element->ConvertDirectToIndexToDirect());
        EXPECT_EQ(element->GetReferenceMode(), Element::eDirect);
    }
}

TEST_F(LayerTest, ClonesAndStoresAllElements)
{
    KNyxTexture* texture = KNyxTexture::Create(mManager, "texture");
    // Tries each type both plainly and as coordinates. Pairs that don't exist give null, which is
    // of no concern here.
    for (int type = 1; type < Element::eElementTypeCount; ++type) {
        for (bool isUV : {false, true})
            mLayer.CreateLayerElementOfType(Element::ELayerElementType(type), isUV);
    }
    // The loop above can't make this one from a type.
    mLayer.SetUserData(MakeUserData(*mGeometry));
    for (Element* element : mLayer.GetElements()) {
        element->SetName(KString(element->GetOwner()->GetLayerCount()));
        element->SetMappingMode(Element::eByPolygonVertex);
        element->SetReferenceMode(Element::eIndexToDirect);
        element->GetIndexArray().Add(3);
        // Arrays of references get real objects further down, and the table is resized by columns,
        // so both are left out.
        if (element != mLayer.GetUserData() && element->GetDirectArray().GetValueType() != eReference)
            element->GetDirectArray().AddMultiple(2);
    }
    mLayer.GetMaterials()->GetDirectArray().Add(mRed);
    mLayer.GetBumpTextures()->GetDirectArray().Add(texture);
    mLayer.GetBumpTextures()->SetBlendMode(KNyxLayerElementTexture::eModulate);
    mLayer.GetBumpTextures()->SetAlpha(0.5);
    mLayer.GetUserData()->ResizeAllDirectArrays(2);

    // Comparing bytes covers all that is stored without naming it, so a new stored property is
    // checked without a change here.
    MemoryStream stored, ofClone, ofCopy;
    ASSERT_TRUE(mLayer.ContentWriteTo(stored));
    KNyxLayer& clone = AddLayer(*mGeometry);
    clone.Clone(mLayer);
    // A clone has elements of its own. If it shared them, the comparison of bytes below would
    // prove nothing.
    EXPECT_NE(clone.GetBumpTextures(), mLayer.GetBumpTextures());
    EXPECT_TRUE(clone.ContentWriteTo(ofClone));
    EXPECT_TRUE(ofClone.mBytes == stored.mBytes);

    KNyxLayer& copy = AddLayer(*mGeometry);
    // Writing doesn't move the reading position of the stream, so this starts at the front.
    EXPECT_TRUE(copy.ContentReadFrom(stored));
    EXPECT_TRUE(copy.ContentWriteTo(ofCopy));
    EXPECT_TRUE(ofCopy.mBytes == stored.mBytes);

    // A texture that is gone by now is not brought back.
    texture->Destroy();
    // The stream was read to its end, so it has to be set back before the second pass.
    stored.mPosition = 0;
    EXPECT_TRUE(copy.ContentReadFrom(stored));
    EXPECT_EQ(copy.GetBumpTextures()->GetDirectArray().GetAt(0), nullptr);
    EXPECT_EQ(copy.GetMaterials()->GetDirectArray().GetAt(0), mRed);

    // Cuts the data at every seventh byte. Wherever it ends, reading has to report failure instead
    // of taking a part for the whole.
    for (size_t length = 0; length < stored.mBytes.size(); length += 7) {
        MemoryStream cut;
        cut.mBytes = stored.mBytes.substr(0, length);
        EXPECT_FALSE(copy.ContentReadFrom(cut)) << length;
    }
    MemoryStream huge;
    for (int number : {1, INT_MAX})
        huge.Write(&number, sizeof(number));
    // The stream is now nine bytes long: the number 1, a single byte of value 1 and INT_MAX, with
    // nothing behind it. Reading has to give up.
    huge.mBytes.insert(4, 1, 1);
    EXPECT_FALSE(copy.ContentReadFrom(huge));
}

TEST_F(LayerTest, MirrorsTheMaterialsOfTheNode)
{
    auto* element = KNyxLayerElementMaterial::Create(mGeometry, "");
    element->SetReferenceMode(Element::eIndexToDirect);
    mLayer.SetMaterials(element);
    auto& materials = element->GetDirectArray();
    // Red is on the node before the geometry is, so connecting them has to bring over what is
    // already there.
    mNode->AddMaterial(mRed);
    mNode->SetNodeAttribute(mGeometry);
    {
        // A change of the node can't go into an array that somebody reads. It has to wait until
        // this view is gone, and mGreen must not get lost meanwhile.
        const KNyxLockedArray<KNyxSurfaceMaterial* const> held(materials);
        mNode->AddMaterial(mGreen);
        EXPECT_EQ(materials.GetCount(), 1); // until then
    }
    EXPECT_THAT(Values<KNyxSurfaceMaterial*>(materials), ElementsAre(mRed, mGreen));

    // Looking changes nothing, not even the node's update id.
    int updateId = mNode->GetUpdateId();
    // Writing the value that is already there must not count as a change of the node.
    materials.SetAt(0, mRed);
    EXPECT_EQ(mNode->GetUpdateId(), updateId);

    KNyxLayerElementArrayTemplate<KNyxSurfaceMaterial*> list;
    Fill(list, {mBlue});
    // Writing to the array goes on to the node. Blue comes first as the list says, while red and
    // green, which it doesn't name, stay connected behind it.
    materials = list;
    EXPECT_EQ(SourceNames(*mNode), "geometry blue red green");
    // What leaves the node or dies is no longer there.
    Fill(list, {mRed, mBlue, mGreen});
    materials = list;
    EXPECT_EQ(SourceNames(*mNode), "geometry red blue green");
    // With a node, entries disappear and the later ones move up, instead of becoming null.
    mNode->RemoveMaterial(mRed);
    mBlue->Destroy();
    EXPECT_THAT(Values<KNyxSurfaceMaterial*>(materials), ElementsAre(mGreen));
    // Green is connected already and must not be connected a second time.
    materials.SetAt(0, mGreen);
    EXPECT_EQ(SourceNames(*mNode), "geometry green");
}

TEST_F(LayerTest, ForgetsTexturesAndMaterialsThatAreDestroyed)
{
    using Array = KNyxLayerElementArrayTemplate<KNyxTexture*>;
    // Each of these puts a texture into the array in another way, and after each the array has to
    // notice when the texture dies. The index operator and the locked view are the hard ones: the
    // value is written through a reference, after the call that could have looked at it.
    void (*const waysIn[])(Array&, KNyxTexture*) = {
        [](Array& array, KNyxTexture* texture) { array.SetAt(1, texture); },
        [](Array& array, KNyxTexture* texture) { array.InsertAt(1, texture); },
        [](Array& array, KNyxTexture* texture) { array[1] = texture; },
        [](Array& array, KNyxTexture* texture) { KNyxLockedArray<KNyxTexture*>{array}[1] = texture; },
        [](Array& array, KNyxTexture* texture) {
            Array other;
            // Takes the first entry along, because the checks after each round expect it at index
            // 0.
            Fill(other, {array.GetAt(0), texture});
            array = other;
        }};
    KNyxTexture* stays = KNyxTexture::Create(mManager, "stays");
    mGeometry->AT(stays, 0, Element::eBumpTextures);
    Array& textures = mLayer.GetBumpTextures()->GetDirectArray();
    for (auto put : waysIn) {
        // Inserting leaves three entries, so the count is set again for each round.
        textures.SetCount(2);
        KNyxTexture* texture = KNyxTexture::Create(mManager, "goes");
        put(textures, texture);
        texture->Destroy();
        EXPECT_EQ(mGeometry->GT(1, 0, Element::eBumpTextures), nullptr);
        EXPECT_EQ(mGeometry->GTI("goes", 0, Element::eBumpTextures), -1);
        // The dead entry becomes null in its place, so the others keep their index.
        EXPECT_EQ(textures.GetAt(0), stays);
    }
    textures[1] = KNyxTexture::Create(mManager, "lives");
    EXPECT_EQ(mGeometry->GTI("lives", 0, Element::eBumpTextures), 1);

    // No node tells of this one.
    mGeometry->AM(mRed, 0, nullptr, true);
    mGeometry->AM(mGreen, 0, nullptr, true);
    mRed->Destroy();
    // The null keeps green at index 1, where indices of polygons may name it.
    EXPECT_THAT(Values<KNyxSurfaceMaterial*>(mLayer.GetMaterials()->GetDirectArray()),
                ElementsAre(nullptr, mGreen));
}

TEST_F(LayerTest, FindsLayersByTheirElements)
{
    // Layer 1 stays empty, while layers 0 and 2 get normals.
    AddLayer(*mGeometry);
    AddLayer(*mGeometry).CreateLayerElementOfType(Element::eNormals);
    mLayer.CreateLayerElementOfType(Element::eNormals);
    EXPECT_EQ(mGeometry->GetLayerCount(Element::eNormals), 2);
    // Counts among the layers that have normals: number 1 of those is layer 2. GetLayerTypedIndex
    // goes the other way.
    EXPECT_EQ(mGeometry->GetLayerIndex(1, Element::eNormals), 2);
    EXPECT_EQ(mGeometry->GetLayerIndex(2, Element::eNormals), -1);
    EXPECT_EQ(mGeometry->GetLayerTypedIndex(2, Element::eNormals), 1);
    // Layer 1 has no normals itself and gets the number of the last layer before it that has some.
    EXPECT_EQ(mGeometry->GetLayerTypedIndex(1, Element::eNormals), 0);
    EXPECT_EQ(mGeometry->GetLayerTypedIndex(3, Element::eNormals), -1);
    EXPECT_EQ(mGeometry->GetLayer(-1), nullptr);
}

TEST_F(LayerTest, AddsTexturesAndMaterialsByChannel)
{
    auto* scene = KNyxScene::Create(mManager, "");
    // The scene is there for its counts at the end of the test.
    scene->ConnectSrcObject(mGeometry);
    KNyxTexture* texture = KNyxTexture::Create(mManager, "wood");
    EXPECT_EQ(mGeometry->AT(texture, 2, Element::eDiffuseTextures), 0);
    EXPECT_EQ(mGeometry->AT(texture, 2, Element::eDiffuseTextures), 0);
    EXPECT_EQ(mGeometry->AT(texture, -1, Element::eDiffuseTextures), -1);
    EXPECT_EQ(mGeometry->AT(texture, 0, Element::eNormals), -1);
    // Channel 2 needs the layers 0 to 2, so two were added to the one of the fixture.
    EXPECT_EQ(mGeometry->GetLayerCount(), 3);
    EXPECT_EQ(mGeometry->GTC(2, Element::eDiffuseTextures), 1);
    EXPECT_EQ(mGeometry->GT(0, 2, Element::eDiffuseTextures), texture);
    EXPECT_EQ(mGeometry->GTI("wood", 2, Element::eDiffuseTextures), 0);
    EXPECT_EQ(mGeometry->GTI("Wood", 2, Element::eDiffuseTextures), -1);

    EXPECT_EQ(mGeometry->AM(mRed, 0, nullptr, true), 0);
    EXPECT_EQ(mGeometry->AM(mRed, 0, nullptr, true), -1);
    mGeometry->AM(mGreen, 0, nullptr, true);
    EXPECT_TRUE(mGeometry->ConvertDirectToIndexToDirect(0));
    // Nothing on the layer is direct any more, which is reported as false.
    EXPECT_FALSE(mGeometry->ConvertDirectToIndexToDirect(0));
    EXPECT_THAT(Values<int>(mLayer.GetMaterials()->GetIndexArray()), ElementsAre(0, 1));
    EXPECT_EQ(mGeometry->AM(mBlue, 0), -1); // no node
    EXPECT_EQ(mGeometry->AM(mBlue, 0, mNode), 0);
    EXPECT_EQ(mGeometry->GMI("blue", Element::eMaterials, mNode), 0);
    EXPECT_EQ(scene->GetTextureCount(), 1);
    // Red and green. The node that blue was given with was never connected to the scene.
    EXPECT_EQ(scene->GetMaterialCount(), 2);
}

TEST_F(LayerTest, OwnsItsElementsOnce)
{
    auto* other = KNyxGeometryBase::Create(mManager, "other");
    // One element in three slots, two of them in the same layer.
    auto* shared = KNyxLayerElementCrease::Create(mGeometry, "");
    mLayer.SetVertexCrease(shared);
    mLayer.SetEdgeCrease(shared);
    mLayer.SetNormals(KNyxLayerElementNormal::Create(other, "foreign"));
    KNyxLayer& layer = AddLayer(*mGeometry);
    layer.SetEdgeCrease(shared);
    // The crease is listed once although it fills two slots; the normals are the other one.
    EXPECT_EQ(mLayer.GetElements().GetCount(), 2);
    shared->Destroy();
    // Destroying an element has to clear each slot that names it, in all layers.
    EXPECT_EQ(mLayer.GetVertexCrease(), nullptr);
    EXPECT_EQ(layer.GetEdgeCrease(), nullptr);

    // Layers also lose elements without an owner, and those that end with another one.
    mGeometry->AM(mRed, 0, nullptr, true);
    mLayer.GetMaterials()->Destroy();
    EXPECT_EQ(mLayer.GetMaterials(), nullptr);
    auto* third = KNyxGeometryBase::Create(mManager, "third");
    mLayer.SetTangents(KNyxLayerElementTangent::Create(third, ""));
    // The tangents belong to this geometry and go with it, though a layer of another one uses
    // them.
    third->Destroy();
    EXPECT_EQ(mLayer.GetTangents(), nullptr);
    // Belongs to no geometry but is in two layers, so destroying mGeometry below meets it twice.
    auto* ownerless = KNyxLayerElementSmoothing::Create(nullptr, "");
    mLayer.SetSmoothing(ownerless);
    layer.SetSmoothing(ownerless);
    auto* adopted = KNyxLayerElementSmoothing::Create(nullptr, "");
    EXPECT_GE(mGeometry->AddToLayerElementsList(adopted), 0);
    EXPECT_EQ(adopted->GetOwner(), mGeometry);

    // Fetched now because mLayer goes with the geometry. The normals belong to another one and
    // have to outlive it.
    KNyxLayerElementNormal* foreign = mLayer.GetNormals();
    mGeometry->Destroy();
    EXPECT_STREQ(foreign->GetName(), "foreign");
}
