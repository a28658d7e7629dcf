/*
 * Checks that mesh layer elements survive being written to a file and read again, and that
 * hand-written layer records are understood. The LayerFiles tests build a mesh in the fixture's
 * scene, fill elements with modes, values and indices, pass the scene through ThereAndBack and
 * compare the result with the source or with fixed expectations. The LayerRecords tests work one
 * level lower: a lambda writes blocks straight to a KRecordWriter, or runs the mesh body's write,
 * and the reading lambda hands the file to the mesh body's read.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/record_fixture.h"

using Element = KNyxLayerElement;

// MakeMesh has to run first in a test, since it creates the mesh and sets mNode. Fill then
// prepares elements for the layers of that mesh.
class LayerFiles : public Nyx7Test
{
protected:
    /// Two triangles over four points, in the scene.
    KNyxMesh* MakeMesh()
    {
        // The points are (0, 0.5, 0), (1, 0.5, -1), (2, 0.5, -2) and (3, 0.5, -3).
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
        mesh->InitControlPoints(4);
        for (int i = 0; i < 4; ++i)
            mesh->GetControlPoints()[i].Set(i, 0.5, -i, 0);
        // A complemented index closes a polygon, so ~2 ends the triangle 0, 1, 2 and ~3 ends the
        // triangle 2, 1, 3. By-polygon elements in these tests therefore start from two polygons,
        // and by-corner ones from six corners.
        const int corners[] = {0, 1, ~2, 2, 1, ~3};
        mesh->SetPolygons(corners);
        mNode = KNyxNode::Create(mManager, "node");
        // As the first child of the root, the node is found again with GetChild(0) in the scene
        // that was read.
        mScene->GetRootNode()->AddChild(mNode);
        mNode->SetNodeAttribute(mesh);
        return mesh;
    }

    /// Gives an element modes, values and indices.
    template <class T, class Value>
    static T* Fill(T* element, Element::EMappingMode mapping, Element::EReferenceMode reference,
                   std::initializer_list<Value> values, std::initializer_list<int> indices = {})
    {
        // Values and indices are appended, so an element that already holds some keeps them. An
        // empty braced list gives the compiler nothing to deduce Value from; such calls name both
        // template arguments.
        element->SetMappingMode(mapping);
        element->SetReferenceMode(reference);
        for (const Value& value : values)
            element->GetDirectArray().Add(value);
        for (int index : indices)
            element->GetIndexArray().Add(index);
        return element;
    }

    static void ExpectSameArrays(const KNyxLayerElementArray& array, const KNyxLayerElementArray& copy)
    {
        // IsEqual is asked only when there is something to compare, so two empty arrays pass on
        // their counts alone.
        EXPECT_EQ(array.GetCount(), copy.GetCount());
        EXPECT_TRUE(array.GetCount() == 0 || array.IsEqual(copy));
    }

    // Carries the mesh; null until MakeMesh has run. Tests use it to attach materials and
    // textures.
    KNyxNode* mNode = nullptr;
};
// Runs each TEST_P of LayerFiles once for every entry of kNyx7Formats.
INSTANTIATE_TEST_SUITE_P(Forms, LayerFiles, testing::ValuesIn(kNyx7Formats));

TEST_P(LayerFiles, BringBackWhatVariesOverAMesh)
{
    KNyxMesh* mesh = MakeMesh();
    mesh->CreateLayer(); // stays empty and is not stored
    KNyxLayer* layers[2];
    // The loop number goes into several values, such as the normal (i, 0, 0, 0) and the group i,
    // so that layers swapped or merged on the way would show up as a difference.
    for (int i = 0; i < 2; ++i) {
        KNyxLayer* layer = layers[i] = mesh->GetLayer(mesh->CreateLayer());
        layer->SetNormals(Fill(KNyxLayerElementNormal::Create(mesh, "up::and::away"),
                               Element::eByPolygonVertex, Element::eIndexToDirect,
                               {KNyxVector4(0, 1, 0, 0), KNyxVector4(i, 0, 0, 0)}, {0, 1, 0, 1, 0, 0}));
        // One colour for four control points is enough here: the test compares the stored list as
        // it stands, not what it means for the mesh.
        layer->SetVertexColors(Fill(KNyxLayerElementVertexColor::Create(mesh, "red"),
                                    Element::eByControlPoint, Element::eDirect,
                                    {KNyxColor(1, 0, 0.5, 0.25)}));
        // The layer gets two sets of coordinates, one in the default place and one for normal
        // maps. They differ in name, mapping and reference mode, so mixing them up would be
        // noticed.
        layer->SetUVs(Fill(KNyxLayerElementUV::Create(mesh, "map"), Element::eByPolygonVertex,
                           Element::eIndexToDirect, {KNyxVector2(0.5, i)}, {0, 0, 0, 0, 0, 0}));
        layer->SetUVs(Fill(KNyxLayerElementUV::Create(mesh, "bumps"), Element::eByControlPoint,
                           Element::eDirect, {KNyxVector2(i, 1)}),
                      Element::eNormalMapTextures);
        // The groups are indices without values, which is why the value list is empty and the
        // template arguments are spelled out.
        layer->SetPolygonGroups(
            Fill<KNyxLayerElementPolygonGroup, int>(KNyxLayerElementPolygonGroup::Create(mesh, ""),
                                                    Element::eByPolygon, Element::eIndex, {}, {i, 7}));
        layer->SetVisibility(Fill(KNyxLayerElementVisibility::Create(mesh, ""), Element::eByPolygon,
                                  Element::eDirect, {true, false}));
        layer->SetTangents(Fill(KNyxLayerElementTangent::Create(mesh, ""), Element::eByControlPoint,
                                Element::eDirect, {KNyxVector4(1, i, 0, 0)}));
        layer->SetEdgeCrease(
            Fill(KNyxLayerElementCrease::Create(mesh, ""), Element::eByEdge, Element::eDirect, {0.5, 1.0}));
        // Types and names run in parallel: column 0 is the integer "row", column 1 the double
        // "weight".
        KArrayTemplate<KNyxDataType> types;
        types.Add(DTInteger);
        types.Add(DTDouble);
        KArrayTemplate<const char*> names;
        names.Add("row");
        names.Add("weight");
        auto* data = KNyxLayerElementUserData::Create(mesh, "data", 12, types, names);
        // The columns need their length before SetAt can write to row 1. The cast below must agree
        // with the type given for column 1.
        data->ResizeAllDirectArrays(2);
        static_cast<KNyxLayerElementArrayTemplate<double>*>(data->GetDirectArrayVoid(1))->SetAt(1, 0.25);
        data->SetMappingMode(Element::eByPolygon);
        layer->SetUserData(data);
    }
    // Only the second layer of the file has smoothing.
    layers[1]->SetSmoothing(
        Fill(KNyxLayerElementSmoothing::Create(mesh, ""), Element::eByPolygon, Element::eDirect, {1, 4}));

    KNyxMesh* copy = ThereAndBack()->GetRootNode()->GetChild(0)->GetMesh();
    ASSERT_TRUE(copy);
    ASSERT_EQ(copy->GetLayerCount(), 2);
    // Position i means the same layer on both sides only because the empty layer was dropped from
    // the file.
    for (int i = 0; i < 2; ++i) {
        SCOPED_TRACE(i);
        KArrayTemplate<Element*> elements = layers[i]->GetElements();
        KArrayTemplate<Element*> copies = copy->GetLayer(i)->GetElements();
        // Ends the test on a mismatch, as the loop below uses one index for both lists.
        ASSERT_EQ(elements.GetCount(), copies.GetCount());
        for (int j = 0; j < elements.GetCount(); ++j) {
            SCOPED_TRACE(elements[j]->GetType()->GetName());
            EXPECT_STREQ(elements[j]->GetName(), copies[j]->GetName());
            EXPECT_EQ(elements[j]->GetMappingMode(), copies[j]->GetMappingMode());
            EXPECT_EQ(elements[j]->GetReferenceMode(), copies[j]->GetReferenceMode());
            ExpectSameArrays(elements[j]->GetIndexArray(), copies[j]->GetIndexArray());
            // User data keeps its values in one array per column, so it is left out here and its
            // "weight" column is compared after the loop.
            if (elements[j] != layers[i]->GetUserData())
                ExpectSameArrays(elements[j]->GetDirectArray(), copies[j]->GetDirectArray());
        }
        const KNyxLayerElementUserData* data = copy->GetLayer(i)->GetUserData();
        EXPECT_EQ(data->GetId(), 12);
        ASSERT_EQ(data->GetDirectArrayCount(), 2);
        EXPECT_STREQ(data->GetDataName(1), "weight");
        ExpectSameArrays(*layers[i]->GetUserData()->GetDirectArrayVoid(1), *data->GetDirectArrayVoid(1));
    }
}

TEST_P(LayerFiles, HaveAVisibilityForEachPart)
{
    KNyxMesh* mesh = MakeMesh();
    // Polygon 0 has index 1 and is visible, polygon 1 has index 0 and is hidden.
    mesh->GetLayer(mesh->CreateLayer())
        ->SetVisibility(Fill(KNyxLayerElementVisibility::Create(mesh, ""), Element::eByPolygon,
                             Element::eIndexToDirect, {false, true}, {1, 0}));
    const KNyxLayer* layer =
        ThereAndBack()->GetRootNode()->GetChild(0)->GetMesh()->GetLayer(0, Element::eVisibility);
    ASSERT_TRUE(layer);
    // The indices are resolved on the way: {false, true} with {1, 0} comes back as the plain list
    // {true, false}, one value per polygon.
    EXPECT_EQ(layer->GetVisibility()->GetReferenceMode(), Element::eDirect);
    EXPECT_TRUE(layer->GetVisibility()->GetDirectArray().GetAt(0));
    EXPECT_FALSE(layer->GetVisibility()->GetDirectArray().GetAt(1));
}

TEST_P(LayerFiles, DontLetLayersTakeTheElementsOfOthers)
{
    KNyxMesh* mesh = MakeMesh();
    // The first layer has its coordinates in the element itself, the second only claims indices to
    // values kept elsewhere.
    for (auto mode : {Element::eDirect, Element::eIndex}) {
        KNyxLayer* layer = mesh->GetLayer(mesh->CreateLayer());
        // There is no record for coordinates that lie elsewhere.
        layer->SetUVs(
            Fill(KNyxLayerElementUV::Create(mesh, ""), Element::eByPolygon, mode, {KNyxVector2(1, 0)}));
        // Normals give the second layer something to store. Without them it would be empty, and
        // empty layers are not written.
        layer->SetNormals(KNyxLayerElementNormal::Create(mesh, ""));
    }
    KNyxMesh* copy = ThereAndBack()->GetRootNode()->GetChild(0)->GetMesh();
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->GetLayerCount(), 2);
    // No textures are set, so the 1 can only count coordinates. A 2 would mean that the second
    // layer had picked up those of the first.
    EXPECT_EQ(copy->GetLayerCount(Element::eDiffuseTextures, true), 1);
}

TEST_P(LayerFiles, LeaveOutTheValuesOfPolygonsWithoutCorners)
{
    KNyxMesh* mesh = MakeMesh();
    // Polygon 2 gets no corners, because the next one begins at once. Polygon 3 gets the points 0,
    // 1 and 3.
    mesh->BeginPolygon();
    mesh->BeginPolygon();
    for (int point : {0, 1, 3})
        mesh->AddPolygon(point);
    mesh->GetLayer(0)->SetSmoothing(Fill(KNyxLayerElementSmoothing::Create(mesh, ""), Element::eByPolygon,
                                         Element::eDirect, {1, 2, 3, 4}));
    mesh->GetLayer(0)->SetMaterials(Fill(KNyxLayerElementMaterial::Create(mesh, ""), Element::eByPolygon,
                                         Element::eIndexToDirect, {KNyxSurfaceMaterial::Create(mScene, "")},
                                         {-1, -1, -1, 0}));
    KNyxMesh* copy = ThereAndBack()->GetRootNode()->GetChild(0)->GetMesh();
    // Polygon 2 is gone from the copy, so old polygon 3 is now number 2. Its smoothing 4 and
    // material index 0 must have moved with it, while the 3 and the third -1 disappear.
    ASSERT_EQ(copy->GetPolygonCount(), 3);
    EXPECT_EQ(copy->GetLayer(0)->GetSmoothing()->GetDirectArray().GetAt(2), 4);
    EXPECT_EQ(copy->GetLayer(0)->GetMaterials()->GetIndexArray().GetAt(2), 0);
    // Writing must not trim the source: its element still has the value of the empty polygon.
    EXPECT_EQ(mesh->GetLayer(0)->GetSmoothing()->GetDirectArray().GetCount(), 4);
    // The test never adds the material to the node itself; the node gains it through the element.
    EXPECT_EQ(mNode->GetMaterialCount(), 1);
}

TEST_P(LayerFiles, LeaveNodesOfOneMeshTheirOwnMaterials)
{
    KNyxMesh* mesh = MakeMesh();
    auto* element = KNyxLayerElementMaterial::Create(mesh, "");
    mesh->GetLayer(mesh->CreateLayer())->SetMaterials(element);
    // With no materials in the element, the indices count within the materials of whichever node
    // shows the mesh. Two nodes share it here, so the same {1, 0} has to mean different materials.
    Fill<KNyxLayerElementMaterial, KNyxSurfaceMaterial*>(element, Element::eByPolygon,
                                                         Element::eIndexToDirect, {}, {1, 0});
    KNyxNode* other = KNyxNode::Create(mManager, "other");
    mScene->GetRootNode()->AddChild(other);
    other->SetNodeAttribute(mesh);
    // "A" and "B" go to the first node, "C" and "D" to the other.
    for (const char* name : {"A", "B", "C", "D"})
        (*name < 'C' ? mNode : other)->AddMaterial(KNyxSurfacePhong::Create(mManager, name));

    // The second pass starts from the scene that the first one read, so a loss that only shows
    // after saving again is caught too.
    for (int pass = 0; pass < 2; ++pass) {
        mScene = ThereAndBack();
        KString shown;
        for (const char* name : {"node", "other"}) {
            const KNyxNode* node = mScene->FindNodeByName(name);
            // The temporary lock lives until the loop ends, as the range of a range-based for
            // does. A missing material adds "-" and so shows its place in the string.
            for (int index :
                 KNyxLockedArray<const int>(node->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray()))
                shown += node->GetMaterial(index) ? node->GetMaterial(index)->GetName() : "-";
        }
        // Indices 1, 0 give "BA" for the first node and "DC" for the other.
        EXPECT_STREQ(shown, "BADC");
    }
}

TEST_P(LayerFiles, BringBackTexturedPolygons)
{
    KNyxMesh* mesh = MakeMesh();
    KNyxSurfacePhong* red = KNyxSurfacePhong::Create(mManager, "red");
    KNyxSurfacePhong* blue = KNyxSurfacePhong::Create(mManager, "blue");
    KNyxTexture* wood = KNyxTexture::Create(mManager, "wood");
    KNyxTexture* stone = KNyxTexture::Create(mManager, "stone");
    // Only one of the two textures is connected to the node beforehand, so both cases are covered.
    mNode->ConnectSrcObject(stone);
    KNyxLayer* layer = mesh->GetLayer(mesh->CreateLayer());
    layer->SetMaterials(
        Fill(KNyxLayerElementMaterial::Create(mesh, ""), Element::eByPolygon, Element::eIndexToDirect,
             {static_cast<KNyxSurfaceMaterial*>(red), static_cast<KNyxSurfaceMaterial*>(blue)}, {1, 0}));
    KNyxLayerElementTexture* textures = Fill(KNyxLayerElementTexture::Create(mesh, ""), Element::eByPolygon,
                                             Element::eIndexToDirect, {wood, stone}, {0, 1});
    textures->SetAlpha(0.5);
    textures->SetBlendMode(KNyxLayerElementTexture::eModulate);
    layer->SetTextures(Element::eDiffuseTextures, textures);

    KNyxScene* scene = ThereAndBack();
    KNyxMesh* copy = scene->GetRootNode()->GetChild(0)->GetMesh();
    ASSERT_TRUE(copy);
    ASSERT_TRUE(copy->GetLayer(0));
    const KNyxLayerElementMaterial* materials = copy->GetLayer(0)->GetMaterials();
    ASSERT_TRUE(materials);
    const KNyxLayerElementTexture* readTextures = copy->GetLayer(0)->GetTextures(Element::eDiffuseTextures);
    ASSERT_TRUE(readTextures);
    EXPECT_EQ(readTextures->GetAlpha(), 0.5);
    EXPECT_EQ(readTextures->GetBlendMode(), KNyxLayerElementTexture::eModulate);
    // Expected material and texture by polygon: material indices {1, 0} over red, blue give blue
    // first, texture indices {0, 1} over wood, stone give wood first.
    const char* const names[][2] = {{"blue", "wood"}, {"red", "stone"}};
    for (int i = 0; i < 2; ++i) {
        // Going through the index leaves the reader free to order its materials and textures
        // differently.
        KNyxSurfaceMaterial* material =
            materials->GetDirectArray().GetAt(materials->GetIndexArray().GetAt(i));
        ASSERT_TRUE(material);
        EXPECT_STREQ(material->GetName(), names[i][0]);
        KNyxTexture* texture = readTextures->GetDirectArray().GetAt(readTextures->GetIndexArray().GetAt(i));
        ASSERT_TRUE(texture);
        EXPECT_STREQ(texture->GetName(), names[i][1]);
    }
}

class LayerRecords : public RecordTest
{};

TEST_F(LayerRecords, AreReadAsOtherProgramsWriteThem)
{
    auto write = [](KRecordWriter& out) {
        // The block handle lives until the lambda returns, which keeps whatever writeRest puts
        // inside the element's block.
        const auto writeElement = [&](const char* record, int number, int version, auto writeRest) {
            auto block = out.OpenBlock(record, number);
            out.Put("Version", version);
            writeRest();
        };
        const auto writeColumn = [&](const char* type, std::initializer_list<int> values) {
            auto block = out.OpenBlock("UserDataArray");
            out.Put("UserDataType", type);
            out.PutNumbers("UserData", values.begin(), values.size());
        };
        // The layers below ask for normal 1 and get "second", so here the place among records of
        // one type counts, not the repeated number.
        for (const char* name : {"first", "second"}) // both with the same number
            writeElement("LayerElementNormal", 0, 101, [&] { out.Put("Name", name); });
        const bool smooth[] = {true, false};
        writeElement("LayerElementSmoothing", 0, 101, [&] { out.PutNumbers("Smoothing", smooth, 2); });
        writeElement("LayerElementUserData", 0, 101, [&] { writeColumn("Vector3D", {1}); });
        // The columns differ in length, 4 and 2 values. The test expects column 0 to be cut to the
        // shorter length, 2.
        writeElement("LayerElementUserData", 1, 101, [&] {
            writeColumn("Integer", {1, 2, 3, 4});
            writeColumn("Integer", {1, 2});
        });
        // Layer numbers may be negative or have gaps; these two become layers 0 and 1.
        for (int layer : {-1, 5}) {
            auto block = out.OpenBlock("Layer", layer);
            for (auto [type, number] : {std::pair("LayerElementNormal", 1),
                                        {"LayerElementMaterial", 0},
                                        {"LayerElementEmissive_Textures", 1},
                                        {"LayerElementSmoothing", 0},
                                        {"LayerElementUserData", 1},
                                        {"LayerElementUV", 0},
                                        {"Other", 0}}) {
                auto entry = out.OpenBlock("LayerElement");
                out.Put("Type", type);
                out.Put("TypedIndex", number);
            }
        }
    };
    WithFile(true, write, [&](KRecordReader& in) {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
        EXPECT_TRUE(FindObjectKind("Geometry", "Mesh", eVersion7)->body->read(in, *mesh));
        // An ASSERT inside the lambda leaves only the lambda, not the whole test.
        ASSERT_EQ(mesh->GetLayerCount(), 2); // meshes always have one
        const KNyxLayer& layer = *mesh->GetLayer(1);
        // Of the seven entries, normals, materials, smoothing and user data give elements. The
        // emissive textures, the coordinates and "Other" have no record to point to and are passed
        // over.
        ASSERT_EQ(layer.GetElements().GetCount(), 4);
        EXPECT_STREQ(layer.GetNormals()->GetName(), "second");
        // No material record was written either, yet the layer gets a material element that
        // applies to the whole mesh.
        EXPECT_EQ(layer.GetMaterials()->GetMappingMode(), Element::eAllSame);
        // The smoothing was written as booleans and is read as integers, true becoming 1.
        EXPECT_EQ(layer.GetSmoothing()->GetDirectArray().GetAt(0), 1);
        EXPECT_EQ(layer.GetUserData()->GetArrayCount(0), 2);
    });
}

TEST_F(LayerRecords, DontMakeAllColumnsAsLongAsADamagedOne)
{
    auto write = [](KRecordWriter& out) {
        {
            // The inner scope ends this block before the layer's opens, so the two lie side by
            // side in the file.
            auto element = out.OpenBlock("LayerElementUserData", 0);
            const std::vector<int> values(20'000);
            // 99 columns have one value and the last has 20,000. Stretching them all to the
            // longest would take 100 * 20,000 = 2,000,000 values.
            for (int i = 0; i < 100; ++i) {
                auto column = out.OpenBlock("UserDataArray");
                out.Put("UserDataType", "Integer");
                out.PutNumbers("UserData", values.data(), i < 99 ? 1 : values.size());
            }
        }
        auto layer = out.OpenBlock("Layer", 0);
        auto entry = out.OpenBlock("LayerElement");
        out.Put("Type", "LayerElementUserData");
        out.Put("TypedIndex", 0);
    };
    WithFile(true, write, [&](KRecordReader& in) {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
        EXPECT_TRUE(FindObjectKind("Geometry", "Mesh", eVersion7)->body->read(in, *mesh));
        ASSERT_TRUE(mesh->GetLayer(0)->GetUserData());
        // Column 0 keeps its single value, so the long column does not set the length of the
        // others.
        EXPECT_EQ(mesh->GetLayer(0)->GetUserData()->GetArrayCount(0), 1);
    });
}

TEST_F(LayerRecords, FailWhileSomeoneWritesIntoAnArray)
{
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "mesh");
    mesh->InitControlPoints(3);
    mesh->InitNormals(3);
    // Holds the normals for writing until the test ends, and so throughout the WithFile call
    // below.
    KNyxLockedArray<KNyxVector4> normals(*mesh->GetNormals());
    auto write = [&](KRecordWriter& out) {
        FindObjectKind(KNyxMesh::ClassId, eVersion7)->body->write(out, *mesh);
        EXPECT_EQ(out.GetFile().GetLastErrorID(), KNyx::eInvalidData);
        // The error was wanted, so it is cleared once checked and does not stay on the file.
        out.GetFile().GetError().ClearLastError();
    };
    // Nothing is read back; the checks are in the writing lambda.
    WithFile(true, write, [](KRecordReader&) {});
}
