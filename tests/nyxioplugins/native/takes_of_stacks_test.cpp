// What moves in a file of version 7, once a program has made takes of its stacks.

#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

namespace
{

// Checks that takes made under the names of animation stacks bring the stacks' curves to the
// nodes. The constructor leaves in mScene a scene that has been through a file of version 7; the
// tests then call MakeTakes, sample with GetHeights, and may send mScene through ThereAndBack
// again, in the format of the test's parameter.
class TakesOfStacks : public Nyx7Test
{
protected:
    TakesOfStacks()
    {
        for (const char* name : {"cabin", "door"}) {
            KNyxNode* node = KNyxNode::Create(mScene, name);
            mScene->GetRootNode()->AddChild(node);
            for (const char* clip : {"lift", "drop"}) {
                node->LclTranslation.GetKFCurveNode(true, clip);
                KFCurve& height = *node->LclTranslation.GetKFCurve("Y", clip);
                height.KeyAppendFast(KTime(0), 5);
                height.KeyAppendFast(KTime(KTime::kTicksPerSecond), *clip == 'l' ? 20 : -20);
            }
        }
        // The first trip is in version 7 whatever the parameter is; GetParam counts for the later
        // trips.
        mFormat = kNyx7Formats[0];
        mScene = ThereAndBack();
        mFormat = GetParam();
    }

    static void MakeTakes(KNyxScene& scene)
    {
        for (int i = 0; const auto* stack = scene.GetSrcObject<KNyxAnimStack>(i); ++i)
            scene.CreateTake(stack->GetName());
    }

    /// The heights of both nodes after a second.
    std::pair<double, double> GetHeights(const char* clip)
    {
        // The lambda below reads from the current take, so this comes first, and the take stays
        // current after the call.
        mScene->SetCurrentTake(clip);
        auto getHeight = [&](const char* name) {
            return mScene->FindNodeByName(name)->GetLocalTFromCurrentTake(KTime::kTicksPerSecond)[1];
        };
        return {getHeight("cabin"), getHeight("door")};
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, TakesOfStacks, testing::Values(kNyx7Formats[0], kNyx6Formats[0]));

} // namespace

TEST_P(TakesOfStacks, MoveTheirNodes)
{
    mScene->FindNodeByName("door")->LclTranslation.GetKFCurveNode(true, "lift"); // somebody looks
    EXPECT_EQ(GetHeights("lift"), std::pair(0., 0.));
    for (const bool isSaved : {false, true}) {
        if (isSaved)
            mScene = ThereAndBack();
        MakeTakes(*mScene);
        EXPECT_EQ(GetHeights("lift"), std::pair(20., 20.)) << isSaved;
        EXPECT_EQ(GetHeights("drop"), std::pair(-20., -20.)) << isSaved;
    }
}

TEST_P(TakesOfStacks, KeepTheKeysThatTheyHave)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    mScene = ThereAndBack();
    // In version 7 the first takes come before the description, so it is the second MakeTakes that
    // must change nothing. In version 6 it is the first one after loading.
    if (!IsVersion6())
        MakeTakes(*mScene);
    const KDescription before = Describe(*mScene);
    MakeTakes(*mScene);
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
}

TEST_P(TakesOfStacks, GetNoKeysBackThatWereRemoved)
{
    MakeTakes(*mScene);
    mScene->FindNodeByName("door")->LclTranslation.GetKFCurve("Y", "lift")->KeyClear();
    const auto expected = GetHeights("lift");
    // Without its keys the door no longer gets to 20, and neither a save nor new takes may bring
    // them back.
    EXPECT_NE(expected.second, 20);
    for (const bool isSaved : {false, true}) {
        if (isSaved)
            mScene = ThereAndBack();
        MakeTakes(*mScene);
        EXPECT_EQ(GetHeights("lift"), expected) << isSaved;
        EXPECT_EQ(GetHeights("drop"), std::pair(-20., -20.)) << isSaved;
    }
}

TEST_P(TakesOfStacks, ComeBackAsLongAsTheStackIsThere)
{
    // The round that destroys the stack has to be the last: with the stack a new take gives 20
    // again, without it 0.
    for (const bool isThere : {true, false}) {
        MakeTakes(*mScene);
        EXPECT_TRUE(mScene->RemoveTake("lift"));
        if (!isThere)
            mScene->FindSrcObject(KNyxAnimStack::ClassId, "lift")->Destroy();
        EXPECT_TRUE(mScene->CreateTake("lift"));
        EXPECT_EQ(GetHeights("lift").first, isThere ? 20 : 0);
    }
}
