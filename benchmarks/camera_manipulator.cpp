/*
 * Times framing a whole scene in which a hundred nodes share one mesh of 10,000,000 points,
 * against a single loop that sums the coordinates of as many points. Both sides get their points
 * from the same function, so they work on the same data.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/previews/camera_manipulator.h"

#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 10'000'000;

void FillPoints(KNyxVector4* points)
{
    for (int i = 0; i < kCount; ++i)
        points[i].Set(i % 1000, i % 777, i / 1000);
}

/// A hundred nodes share the mesh.
void FrameAll(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    KNyxMesh* mesh = KNyxMesh::Create(scene, "");
    mesh->InitControlPoints(kCount);
    FillPoints(mesh->GetControlPoints());
    for (int i = 0; i < 100; ++i)
        KNyxNode::Create(scene, "")->SetNodeAttribute(mesh);
    KNyxCamera* camera = KNyxCamera::Create(scene, "");
    KNyxNode::Create(scene, "")->SetNodeAttribute(camera);
    KNyxCameraManipulator* manipulator = KNyxCameraManipulator::Create(manager, "");
    manipulator->Initialize(*camera, KNyxCameraManipulator::eNoAlignment);
    Measure(state, [&] { manipulator->FrameAll(); });
    // x runs from 0 to 999, so the middle of the points is (0 + 999) / 2 = 499.5, and the camera
    // has to look there after the framing.
    Require(camera->InterestPosition.Get()[0] == 499.5);
    manager->Destroy();
}

void SumPoints(benchmark::State& state)
{
    std::vector<KNyxVector4> points(kCount);
    FillPoints(points.data());
    Measure(state, [&] {
        double sum = 0;
        for (const KNyxVector4& point : points)
            sum += point[0] + point[1] + point[2];
        // Using the sum keeps the compiler from dropping the loop.
        Require(sum > 0);
    });
}

} // namespace

NYX_BENCHMARK(FrameAllMeshes, FrameAll, SumPoints);
