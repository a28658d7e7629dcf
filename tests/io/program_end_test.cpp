#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

KNyxScene* gScene = nullptr;

bool UseScene()
{
    const KTemporaryFolder folder;
    KNyxNode* node = gScene->GetRootNode();
    for (int i = 0; i < 9; ++i)
        node = KNyxNode::Create(node, "node");
    node->GetGlobalFromDefaultTake();
    KNyxLight* light = KNyxLight::Create(node, "light");
    light->FileName.Set("gobo.png");
    KNyxExporter* exporter = KNyxExporter::Create(gScene->GetNyxSdkManager(), "");
    exporter->SetFileFormat(kNyx7Formats[0]);
    return KString(light->GetFileName()) == "gobo.png" &&
           exporter->Initialize((folder / "scene.nyx").c_str()) && exporter->Export(gScene);
}

/// What is registered first runs last: after the end of all that the library has made on the way.
void SaveAtTheEnd()
{
    std::atexit([] {
        const bool isSaved = UseScene();
        gScene->GetNyxSdkManager()->Destroy();
        std::_Exit(isSaved ? 0 : 1);
    });
    gScene = KNyxScene::Create(KNyxSdkManager::Create(), "scene");
    if (!UseScene())
        std::_Exit(3);
    std::exit(2);
}

} // namespace

TEST(ProgramEnd, LeavesALivingManagerAllThatItNeeds)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a new process, in which nothing was used yet
    EXPECT_EXIT(SaveAtTheEnd(), testing::ExitedWithCode(0), "");
}
