#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

using WholeScene = Nyx7Test;
INSTANTIATE_TEST_SUITE_P(Forms, WholeScene, testing::ValuesIn(kNyx7Formats));

TEST_P(WholeScene, ComesBack)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    EXPECT_EQ(ThereAndBack()->GetNodeCount(), mScene->GetNodeCount());
}
