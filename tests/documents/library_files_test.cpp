#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/documents/bindings/binding_operator.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <fstream>

using LibraryFiles = Nyx7Test;
INSTANTIATE_TEST_SUITE_P(Forms, LibraryFiles, testing::ValuesIn(kNyx7Formats));

TEST_P(LibraryFiles, KeepShadersThatStillCompute)
{
    const std::string description = mFolder / "shader.xml";
    std::ofstream(description) << R"(<shader render="Metal"><api name="Tessane"/>
        <constants><float name="Gain" val="3"/></constants>
        <operator name="Gloss" function="MultiplyOp">
            <map_interface source="Shine" destination="X"/><map_constant source="Gain" destination="Y"/>
        </operator>
        <operator name="Result" function="AssignOp"><map_operator source="Gloss" destination="X"/></operator>
    </shader>)";
    KNyxLibrary* library = KNyxLibrary::Create(mManager, "metals");
    library->SystemLibrary(true);
    library->LocalizationBaseNamePrefix("names");
    KNyxObject* material = KNyxSurfaceMaterial::Create(library, "steel");
    KNyxProperty::Create(material, "Shine", DTDouble).Set(0.5);
    KNyxProperty::Create(material, "ImplementationGeneric", DTString).Set(KString(description.c_str()));
    ASSERT_NE(GetImplementation(material, "ImplementationGeneric"), nullptr);
    material->FindProperty("ImplementationGeneric").Set(KString()); // nobody can read it again
    Export(library);

    KNyxLibrary* read = KNyxLibrary::Create(mManager, "");
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(read))
        << importer->GetLastErrorString();
    EXPECT_TRUE(read->IsSystemLibrary());
    EXPECT_EQ(read->LocalizationBaseNamePrefix(), "names");

    // From there into another library, and as a clone into a scene.
    KNyxLibrary* own = mManager->GetUserLibraries();
    EXPECT_TRUE(own->ImportAssets(read));
    read->Destroy();
    KNyxObject* clone = own->CloneAsset(own->GetShadingObject(0), mScene);
    const KNyxImplementation* implementation = GetImplementation(clone, "ImplementationGeneric");
    ASSERT_NE(implementation, nullptr);
    const KNyxBindingOperator* result = implementation->GetOperatorByTargetName("Result");
    float gloss = 0;
    EXPECT_TRUE(result && result->EvaluateEntry(clone, "X", &gloss));
    EXPECT_EQ(gloss, 1.5f);
}

TEST_P(LibraryFiles, KeepTakes)
{
    KNyxLibrary* library = KNyxLibrary::Create(mManager, "waters");
    KNyxProperty place = KNyxTexture::Create(library, "river")->FindProperty("Translation");
    place.GetKFCurveNode(true, "flow")->FindRecursive("X")->FCurveGet()->KeyInsert(0);
    Export(library);
    KNyxLibrary* read = KNyxLibrary::Create(mManager, "");
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(read));
    place = read->GetSrcObject<KNyxTexture>()->FindProperty("Translation");
    EXPECT_NE(place.GetSrcObject<KNyxAnimCurveNode>(), nullptr);
}

TEST_P(LibraryFiles, KeepTexturesInTheLayersOfMeshes)
{
    KNyxLibrary* library = KNyxLibrary::Create(mManager, "walls");
    KNyxNode* wall = KNyxNode::Create(library, "wall");
    KNyxMesh* mesh = KNyxMesh::Create(library, "");
    wall->SetNodeAttribute(mesh);
    mesh->InitControlPoints(3);
    mesh->BeginPolygon();
    for (int point : {0, 1, 2})
        mesh->AddPolygon(point);
    mesh->EndPolygon();
    auto* textures = KNyxLayerElementTexture::Create(mesh, "");
    textures->SetMappingMode(KNyxLayerElement::eAllSame);
    textures->GetDirectArray().Add(KNyxTexture::Create(library, "brick"));
    textures->GetIndexArray().Add(0);
    mesh->GetLayer(mesh->CreateLayer())->SetTextures(KNyxLayerElement::eDiffuseTextures, textures);
    Export(library);

    library = KNyxLibrary::Create(mManager, "");
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(library));
    mScene->GetRootNode()->AddChild(library->GetSrcObject<KNyxNode>());
    mesh = ThereAndBack()->FindNodeByName("wall")->GetMesh();
    textures = mesh->GetLayer(0)->GetTextures(KNyxLayerElement::eDiffuseTextures);
    ASSERT_TRUE(textures && textures->GetDirectArray().GetCount() == 1);
    EXPECT_STREQ(textures->GetDirectArray().GetAt(0)->GetName(), "brick");
    EXPECT_EQ(textures->GetIndexArray().GetAt(0), 0);
}
