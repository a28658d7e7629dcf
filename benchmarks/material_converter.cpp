/*
 * Times a round trip of KNyxMaterialConverter on one mesh with a million triangles and four
 * materials. The scene is built once; each run moves the textures to the layer elements and then
 * back to the materials, so that the next run starts with the same task. The yardstick copies
 * three index arrays of the same length.
 */
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include "bench.h"

using namespace nyxsdk_cm_infra;

namespace
{

constexpr size_t kPolygonCount = 1'000'000;
constexpr int kMaterialCount = 4;

/// The textures of two channels move from the materials to the layers and back.
void ConvertMaterials(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    KNyxNode* node = KNyxNode::Create(scene, "");
    for (int i = 0; i < kMaterialCount; ++i) {
        KNyxSurfaceMaterial* material = KNyxSurfacePhong::Create(manager, "");
        // Each material gets a texture of its own in both channels, eight in all.
        for (const char* channel : {KNyxSurfaceMaterial::sDiffuse, KNyxSurfaceMaterial::sBump})
            material->FindProperty(channel).ConnectSrcObject(KNyxTexture::Create(manager, ""));
        node->AddMaterial(material);
    }

    KNyxMesh* mesh = KNyxMesh::Create(manager, "");
    mesh->InitControlPoints(3);
    std::vector<int> corners;
    // All triangles share the same three points. ~2 is -3, the complement that marks the last
    // corner of a polygon.
    for (size_t i = 0; i < kPolygonCount; ++i)
        corners.insert(corners.end(), {0, 1, ~2});
    mesh->SetPolygons(corners);
    node->SetNodeAttribute(mesh);
    KNyxLayerElementMaterial* element = KNyxLayerElementMaterial::Create(mesh, "");
    // Layer 0 is used if there is one; otherwise CreateLayer makes it and supplies its index.
    mesh->GetLayer(mesh->GetLayerCount() > 0 ? 0 : mesh->CreateLayer())->SetMaterials(element);
    element->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    element->SetMappingMode(KNyxLayerElement::eByPolygon);
    element->GetIndexArray().Resize(kPolygonCount);
    // The materials take turns: polygon 5 gets index 1. The locked array is a temporary that lives
    // until the loop ends.
    for (int i = 0; int& index : KNyxLockedArray<int>(element->GetIndexArray()))
        index = i++ % kMaterialCount;

    KNyxMaterialConverter converter(*manager);
    bool isGood = true;
    Measure(state, [&] {
        // With &= both conversions run whatever came before, and one failure in any run stays
        // recorded until the check after Measure.
        isGood &= converter.AssignTexturesToLayerElements(*scene);
        isGood &= converter.ConnectTexturesToMaterials(*scene);
    });
    if (!isGood)
        state.SkipWithError("The mesh was not converted");
    manager->Destroy();
}

/// Copies the indices of the materials and of both channels.
void CopyIndices(benchmark::State& state)
{
    const std::vector<int> indices(kPolygonCount);
    const std::vector<int> arrays[] = {indices, indices, indices};
    Measure(state, [&] {
        const std::vector<int> copies[] = {arrays[0], arrays[1], arrays[2]};
        benchmark::DoNotOptimize(copies);
    });
}

NYX_BENCHMARK(ConvertMaterials, ConvertMaterials, CopyIndices);

} // namespace
